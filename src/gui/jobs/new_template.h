// A new job template from the definition of a job.
#pragma once

#include "gui/templates/folder_browser.h"

#include <functional>

namespace ktl {

// Asks for its name, its comment and the values that it proposes, starting from `name`, `comment` and the
// job's values, and copies the definition in `dir`, which is one of the template `origin_id` and stays as it
// is. After the answer `prepare` may still write there, or refuse. A template of that name is replaced as a
// whole, or not at all; who would replace a newer one than the templates in `seen` is told. Whether it was
// saved, and `seen` knows it then.
bool save_as_template(GtkWidget *parent, cstr dir, cstr origin_id, cstr name, cstr comment,
                      folder_states &seen, const std::function<bool()> &prepare = {});

} // namespace ktl
