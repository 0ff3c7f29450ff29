// What holds for every window of the suite, in every language. The fixture checks it whenever a test shows
// one.
#pragma once

#include <gtk/gtk.h>
#include <string>
#include <vector>

namespace ktl::test {

// The widget and all that is shown in it, with the items of its menus and every page of its notebooks.
std::vector<GtkWidget *> visible_widgets(GtkWidget *root);

// What is wrong with the window when its labels are in that language, a line each:
// - it does not fit a screen of 1366 x 768 beside a title bar and a panel;
// - a text is wider than the fixed size that it was given;
// - a button has neither a text nor a tooltip;
// - two different labels that are seen together have the same mnemonic;
// - a mnemonic takes the key of a command;
// - Tab does not get past a text that cannot be edited.
// Labels that are put together from several texts stay as they are.
std::vector<std::string> window_faults(GtkWidget *window, const std::string &language);

// For a test that makes odd windows on purpose. It holds until the test ends.
void skip_window_checks();

// Fails the test for each fault in English and German. With KTL_SCREENSHOTS it leaves a picture of each page
// there, below "english" and "german".
void check_window(GtkWidget *window);

} // namespace ktl::test
