// Tests of windows: a fixture with a screen and an environment, and the calls that work widgets as a user
// does. GTK's warnings are fatal, and every window that is shown has to pass window_check.h.
#pragma once

#include "base/core/cstr.h"
#include "test-env/environment.h"
#include "test-gui/screen.h"
#include "test-gui/window_check.h"
#include "test-support/wait.h"

#include <functional>
#include <gtest/gtest.h>
#include <gtk/gtk.h>

namespace ktl::test {

// The screen, gtk_init and the theme, once a process. The fixture does it.
void start_gtk();

// Ends by destroying the windows that are left. Fails when a when_shown was never used or a widget of our
// classes is still alive.
class gui_test : public testing::Test {
protected:
    gui_test();
    void TearDown() override;

    // A window on the screen, made at the first call.
    GtkWidget *top();
    // Puts the widget into that window and waits until it is drawn.
    GtkWidget *show(GtkWidget *widget, int width = 800, int height = 600);

    environment env;

private:
    GtkWidget *top_ = nullptr;
};

// The first visible widget with that name, tooltip or label; a label gives its button or menu item. Null when
// there is none.
GtkWidget *find(GtkWidget *root, cstr text);
// Presses that button or menu item; fails when it is missing or insensitive.
void click(GtkWidget *root, cstr text);
// What the visible labels say, a line each.
std::string visible_texts(GtkWidget *root);

// Runs `act` once, from the main loop, when a window of that name is next mapped. Say it before the call that
// blocks; it nests.
void when_shown(cstr name, std::function<void(GtkWidget *window)> act);
// Answers the next chooser, of any kind, with that file or folder, and ignores its leaks.
void choose_when_asked(const std::string &path);
// Until the windows have nothing left to lay out or draw.
void settle();

// As its close button does.
void close_window(GtkWidget *window);
// With the real pointer, in its middle.
void real_click(GtkWidget *widget);
// The words for xdotool that put the pointer on a place of a widget.
std::vector<std::string> pointer_to(GtkWidget *widget, int x, int y);

// A PNG file, for looking at.
void screenshot(GtkWidget *window, cstr file);
// The same as NAME.png in the folder that KTL_SCREENSHOTS names; nothing without that variable.
void keep_screenshot(GtkWidget *window, cstr name);

// GTK's file chooser leaks by itself: a test that opens it says so.
void ignore_leaks();

} // namespace ktl::test
