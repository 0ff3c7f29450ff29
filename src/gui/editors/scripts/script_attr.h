// The rows in which the script editor shows an item: its id, and each attribute in a field that suits it.
//
// A row writes into the item as it is edited, and only then: an attribute that the operator leaves alone
// stays as it was, or absent, so that its builder's default still holds.
#pragma once

#include "gui/script/item.h"

#include <gtk/gtk.h>

namespace ktl::editors {

// The item has to outlast the panel. `prototype` is that of its element and may be null; `file_name` stands
// in for the group of a translated text that has none.
GtkWidget *script_item_panel(ktl_script_item_t &item, const ktl_script_item_t *prototype, cstr file_name,
                             std::function<void()> changed);

} // namespace ktl::editors
