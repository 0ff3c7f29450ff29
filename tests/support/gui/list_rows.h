// Working the list of a browser, the tree view named "list" or the one given, and the boxes that such
// dialogs open.
#pragma once

#include "test-gui/gui_test.h"

#include <memory>

namespace ktl::test {

// Each row as its cells that are not empty, joined by "|"; a check box that is on reads "[x]".
std::vector<std::string> list_rows(GtkWidget *window);
// Adds the first row that contains `text` to the selection.
void select_row(GtkWidget *window, const std::string &text);
// With the real pointer, on that row's last cell, where its check box is.
void real_click_row_end(GtkWidget *window, const std::string &text, int button = 1);

// Presses this button in the next window of that name. The result then holds what the window said.
std::shared_ptr<std::string> answer_when_shown(cstr name, const std::string &button);
void type_into(GtkWidget *window, cstr entry, cstr text);

} // namespace ktl::test
