/*
 * Puts a job and its pages on the screen and gives the tests short ways to work them. The helpers
 * find a widget by name below a given root, and a name that is not there ends the test with an
 * exception. Text, choices and selections are set directly on the widgets, while the drag goes
 * through the X server and so has to wait for each effect.
 */
#include "page_test.h"

#include "base/files/dir.h"
#include "gui/dialog/tvk_index_text.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/toolkit/layout.h"

#include <gmock/gmock.h>

namespace ktl::test {

namespace {

GtkWidget *require(GtkWidget *root, cstr name) {
    GtkWidget *widget = find(root, name);
    // The callers cast and use the result at once, so a missing widget must not get through to
    // them as null.
    if (!widget)
        throw std::runtime_error("missing: " + name.str());
    return widget;
}

// The iter is meant for immediate use, before the model changes.
std::optional<GtkTreeIter> row_with(GtkTreeModel *model, cstr text) {
    GtkTreeIter row;
    for (bool more = gtk_tree_model_get_iter_first(model, &row); more;
         more = gtk_tree_model_iter_next(model, &row))
        for (int column = 0; column < gtk_tree_model_get_n_columns(model); column++) {
            g_autofree char *cell = nullptr;
            // Other column types would write something that is not a string into `cell`. Strings
            // are copies, freed at the end of each round.
            if (gtk_tree_model_get_column_type(model, column) == G_TYPE_STRING)
                gtk_tree_model_get(model, &row, column, &cell, -1);
            if (text == cell)
                return row;
        }
    return std::nullopt;
}

} // namespace

page_test::page_test(const std::string &templ_id) : job(env.home.path(), templ_id) {
    register_script();
    register_fields();
    // Each message ends with a line feed, so `told` may hold several; tests look for a part of it.
    ui_port.message = [this](cstr text, auto...) { told += text.str() + '\n'; };
}

GtkWidget *page_test::show_page(GtkWidget *page) {
    show(padded(page, 12, 12), 1100, 560);
    return page;
}

// Built anew at each call, so a page keeps the list it was given when the definition changes
// later.
std::shared_ptr<index_list_t> page_test::index_list() const {
    return std::make_shared<index_list_t>(tvk_job_get_index_list(job.definition));
}

std::map<std::string, std::string> page_test::files() const {
    std::map<std::string, std::string> contents;
    const std::vector<std::string> names = dir_list_stored(job.dir).value();
    // Directories such as image-formats are passed over, so comparing two results says nothing
    // about what is in them.
    for (const std::string &name : names)
        if (name != "num-script" && !g_file_test((job.dir + "/" + name).c_str(), G_FILE_TEST_IS_DIR))
            contents[name] = read_file(job.dir + "/" + name);
    return contents;
}

void type(GtkWidget *root, cstr field, cstr text) {
    GtkWidget *widget = require(root, field);
    // GTK would set the text of a disabled entry too, so this catches a field the operator could
    // not use.
    EXPECT_TRUE(gtk_widget_is_sensitive(widget)) << field.c_str();
    if (GTK_IS_ENTRY(widget))
        gtk_entry_set_text(GTK_ENTRY(widget), text.c_str());
    else
        tvk_index_text_set_text(TVK_INDEX_TEXT(widget), text);
}

std::string typed(GtkWidget *root, cstr field) {
    GtkWidget *widget = require(root, field);
    return GTK_IS_ENTRY(widget) ? gtk_entry_get_text(GTK_ENTRY(widget))
                                : tvk_index_text_get_text(TVK_INDEX_TEXT(widget));
}

void choose(GtkWidget *root, cstr combo, cstr text) {
    GtkComboBox *box = GTK_COMBO_BOX(require(root, combo));
    std::optional<GtkTreeIter> row = row_with(gtk_combo_box_get_model(box), text);
    // A failed assertion leaves only this function; the calling test goes on.
    ASSERT_TRUE(row) << "not offered: " << text.c_str();
    gtk_combo_box_set_active_iter(box, &*row);
}

bool is_sensitive(GtkWidget *root, cstr name) {
    // Also false when the widget itself is enabled but a parent is not.
    return gtk_widget_is_sensitive(require(root, name));
}

bool select_row(GtkWidget *root, cstr view, cstr text) {
    GtkTreeView *tree = GTK_TREE_VIEW(require(root, view));
    std::optional<GtkTreeIter> row = row_with(gtk_tree_view_get_model(tree), text);
    if (row)
        gtk_tree_selection_select_iter(gtk_tree_view_get_selection(tree), &*row);
    return row.has_value();
}

void drag_first_row_down(GtkWidget *page, int rows) {
    // Or a second drag, soon after the first, would begin with a double click.
    g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 0, nullptr);
    settle();
    GtkWidget *list = find(page, "list");
    GdkRectangle row;
    GtkTreePath *first = gtk_tree_path_new_first();
    gtk_tree_view_get_background_area(GTK_TREE_VIEW(list), first, nullptr, &row);
    gtk_tree_path_free(first);
    // The first row starts at the top of the bin window, so converting that origin gives the row's
    // top in widget coordinates. This overwrites `x` and `y` but leaves the height.
    gtk_tree_view_convert_bin_window_to_widget_coords(GTK_TREE_VIEW(list), 0, 0, &row.x, &row.y);
    xdotool(pointer_to(list, 40, row.y + row.height / 2));
    xdotool({"mousedown", "1"});
    // The selection shows that the press has arrived; the pointer must not move off the row before
    // that.
    ASSERT_TRUE(wait_until([&] {
        return gtk_tree_selection_count_selected_rows(gtk_tree_view_get_selection(GTK_TREE_VIEW(list))) == 1;
    }));
    int step = 0;
    ASSERT_TRUE(wait_until([&] {
        // The x position alternates between 40 and 41 so that each round is a real movement. The y
        // position is 3 pixels above the lower edge of the target row, to drop behind it: with
        // `rows` 2 and a height of 24 it is 69, within the third row, 48 to 72.
        xdotool(pointer_to(list, 40 + step++ % 2, row.y + row.height * (rows + 1) - 3));
        settle();
        GtkTreePath *target = nullptr;
        gtk_tree_view_get_drag_dest_row(GTK_TREE_VIEW(list), &target, nullptr);
        // At least four moves are made, even if a target shows up sooner.
        const bool may_drop = target && step > 3;
        gtk_tree_path_free(target);
        return may_drop;
    }));
    xdotool({"mouseup", "1"});
}

void expect_message(const std::string &text) {
    // The text is captured by value, as the box may appear after the caller's string is gone.
    when_shown("TvkMsg", [text](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), testing::HasSubstr(text));
        keep_screenshot(box, "message");
        close_window(box);
    });
}

} // namespace ktl::test
