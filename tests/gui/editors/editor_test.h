// What the tests of the editors share.
#pragma once

#include "gui/dialog/register.h"
#include "gui/editors/parts.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/signals/ktl_script_signal.h"
#include "test-gui/list_rows.h"

#include <gmock/gmock.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Gives the tests of the editors a fixture with the script, dialog and field types registered, and
// helpers that work an editor from outside. Menus are used through the signal of the menu key,
// prompts are answered by a function set up beforehand, and tree cells are reached with the real
// pointer. The script signals are freed after the base class's teardown.
class editor_test : public gui_test {
protected:
    editor_test() {
        ignore_leaks(); // of GTK's stock icons and choosers
        ktl::register_script();
        ktl::register_dialog();
        ktl::register_fields();
    }
    void TearDown() override {
        gui_test::TearDown();
        ktl_script_signal_all_free();
    }
};

inline GtkWidget *menu_of(GtkWidget *view) {
    // This list belongs to GTK and must not be freed, unlike the lists in the helpers below.
    GList *menus = gtk_menu_get_for_attach_widget(view);
    return menus ? GTK_WIDGET(menus->data) : nullptr;
}

// From the context menu, as with the menu key.
inline void choose(GtkWidget *view, cstr entry) {
    gboolean handled = FALSE;
    g_signal_emit_by_name(view, "popup-menu", &handled);
    // An open menu grabs the pointer and keyboard, so it is closed before the entry's action can
    // open a window of its own.
    gtk_menu_popdown(GTK_MENU(menu_of(view)));
    g_autoptr(GList) items = gtk_container_get_children(GTK_CONTAINER(menu_of(view)));
    // Only the menu's direct entries are searched, not those of submenus; the first match is
    // activated.
    for (GList *item = items; item; item = item->next)
        if (!GTK_IS_SEPARATOR_MENU_ITEM(item->data)
            && entry == gtk_menu_item_get_label(GTK_MENU_ITEM(item->data)))
            return gtk_menu_item_activate(GTK_MENU_ITEM(item->data));
    ADD_FAILURE() << "not in the menu: " << entry.c_str();
}

inline std::string text_in(GtkWidget *window, cstr entry) {
    return gtk_entry_get_text(GTK_ENTRY(find(window, entry)));
}

// Types into the next prompt and presses the button. The result then holds what it showed at first.
inline std::shared_ptr<std::string> answer_prompt(std::string text, std::string button = "Ok") {
    // The prompt appears after this function has returned, so the text is shared with the
    // callback. Call this before the action that opens the prompt, and read the result after it.
    auto shown = std::make_shared<std::string>();
    when_shown("GtkDialog", [=](GtkWidget *prompt) {
        *shown = text_in(prompt, "value");
        type_into(prompt, "value", text);
        keep_screenshot(prompt, "prompt-" + cstr(gtk_window_get_title(GTK_WINDOW(prompt))).str());
        click(prompt, button);
    });
    return shown;
}

inline GtkWidget *window_named(cstr name) {
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    // The end of the name is enough; the first match counts.
    for (GList *window = windows; window; window = window->next)
        if (cstr(gtk_widget_get_name(GTK_WIDGET(window->data))).view().ends_with(name.view()))
            return GTK_WIDGET(window->data);
    return nullptr;
}

// The words for xdotool that put the pointer on a cell; `path` is as "0:2".
inline std::vector<std::string> pointer_to_cell(GtkWidget *view, const char *path, int column = 0) {
    settle();
    GtkTreeView *tree = GTK_TREE_VIEW(view);
    GtkTreePath *row = gtk_tree_path_new_from_string(path);
    GdkRectangle cell;
    gtk_tree_view_get_cell_area(tree, row, gtk_tree_view_get_column(tree, column), &cell);
    gtk_tree_path_free(row);
    // The cell area is relative to the rows' own window, which starts below the column headers,
    // while the pointer needs widget coordinates.
    gtk_tree_view_convert_bin_window_to_widget_coords(tree, cell.x + 14, cell.y + 2, &cell.x, &cell.y);
    return pointer_to(view, cell.x, cell.y);
}

inline void pointer_does(std::vector<std::string> place, std::initializer_list<std::string> words) {
    // Movement and action go out in one call: a cell's words followed by click and 3 make a right
    // click there.
    place.insert(place.end(), words);
    xdotool(place);
}
