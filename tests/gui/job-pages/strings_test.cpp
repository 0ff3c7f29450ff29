/*
 * Works the editor that puts an index string together from literal text and variables. `edited`
 * fills an entry, runs the editor on it with the steps a test supplies, and returns what the entry
 * holds afterwards: the new string after a selection, the old one after a cancel. The tests cover
 * lossless parsing, the buttons and cells that build parts, the keyboard and pointer, and faulty
 * strings.
 */
#include "gui/dialog/tvk_dialog.h"
#include "gui/job-pages/strings/tvk_index_select.h"
#include "page_test.h"

#include <gmock/gmock.h>

using namespace ktl::test;

namespace {

class StringEditor : public page_test {
protected:
    // The text after the editor was worked.
    std::string edited(cstr text, index_wise_t wise, std::function<void(GtkWidget *)> act) {
        GtkWidget *entry = show(tvk_index_entry_new());
        tvk_index_entry_set_text(TVK_INDEX_ENTRY(entry), text);
        // Has to come before the call below, which returns only when the editor has ended; the
        // entry is read straight after it.
        when_shown("GtkWindow.TvkIndexListEdit", std::move(act));
        tvk_index_select_edit(entry, TVK_INDEX_ENTRY(entry), index_list(),
                              INDEX_LIST_CHARS | INDEX_LIST_ESCAPE, wise);
        std::string result = gtk_entry_get_text(GTK_ENTRY(entry));
        gtk_widget_destroy(entry);
        return result;
    }
    // As the operator's editing of the first row, or that of `path`, does.
    template <class... Text>
    static void edit_cell(GtkWidget *view, int column, const char *signal, const char *path, Text... text) {
        // Takes the first renderer of the column and emits its signal without opening a cell
        // editor. `edited` carries the new text after the path, `toggled` only the path, hence the
        // parameter pack.
        g_autoptr(GList) cells =
            gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(gtk_tree_view_get_column(GTK_TREE_VIEW(view), column)));
        g_signal_emit_by_name(cells->data, signal, path, text...);
    }
};

TEST_F(StringEditor, SelectingWithoutAChangeKeepsTheString) {
    // The editor splits this into parts and joins them again, so escape mode, doubled percent
    // sign, width, backslash, trailing blank and great length must all survive.
    const std::string text =
        "%:xml:s(job_name) 100%% %R(page_number) %04x(images) a\\b " + std::string(700, 'x');
    EXPECT_EQ(edited(text, INDEX_FOR_TRACE_ENTRY, [](GtkWidget *editor) { click(editor, "Select"); }), text);
}

TEST_F(StringEditor, AStringIsPutTogetherFromParts) {
    auto compose = [](GtkWidget *editor) {
        select_row(editor, "variables", "page_number");
        click(editor, "Replace"); // no part is selected
        EXPECT_EQ(typed(editor, "index-string"), "old");
        click(editor, "Prepend");
        // Columns 5 and 6 of the first part together give the `04` in `%04d`.
        edit_cell(find(editor, "list"), 5, "edited", "0", "4");
        edit_cell(find(editor, "list"), 6, "toggled", "0");
        select_row(editor, "list", "old");
        // The literal goes in before the selected part, its backslash turned into a slash and its
        // percent sign doubled: `/5%%`. `old` stays selected, so Replace then exchanges it for the
        // title.
        type(editor, "literal", "\\5%");
        click(editor, "Insert");
        select_row(editor, "variables", "title");
        click(editor, "Replace");
        keep_screenshot(editor, "string-editor");
        click(editor, "Select");
    };
    EXPECT_EQ(edited("old", INDEX_FOR_IMAGE_NAME, compose), "%04d(page_number)/5%%%s(title)");
}

TEST_F(StringEditor, ReturnInTheStringSelectsItUnlessItIsFaulty) {
    auto after_return = [this](const char *text) {
        return edited("old", INDEX_FOR_IMAGE_NAME, [text](GtkWidget *editor) {
            type(editor, "index-string", text);
            gtk_widget_activate(find(editor, "index-string"));
            // A faulty string gives no response on Return, so without this the editor would stay
            // open and the second case would not end.
            tvk_dialog_quit(TVK_DIALOG(editor), TVK_DIALOG_CANCEL); // the first response counts
        });
    };
    EXPECT_EQ(after_return("%s(title)"), "%s(title)");
    EXPECT_EQ(after_return("%s(no_such_variable)"), "old");
}

TEST_F(StringEditor, ThePointerAppendsByDoubleClickAndPrependsFromTheMenu) {
    auto work = [](GtkWidget *editor) {
        settle();
        xdotool(pointer_to(find(editor, "variables"), 30, 40));
        // A busy machine may need longer from one click to the next than a hand.
        g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 10000, nullptr);
        xdotool({"click", "--repeat", "2", "--delay", "1", "1"});
        // Waiting for the text shows that the double click was taken as one, before the right
        // button is pressed on the same row.
        EXPECT_TRUE(wait_until([editor] { return typed(editor, "index-string") == "-%s(job_name)"; }));
        xdotool({"click", "3"});
        // An open menu holds the grab, which both tells that it is there and gives access to it.
        EXPECT_TRUE(wait_until([] { return GTK_IS_MENU(gtk_grab_get_current()); }));
        GtkWidget *menu = gtk_grab_get_current();
        click(menu, "Prepend");
        gtk_menu_popdown(GTK_MENU(menu));
        click(editor, "Select");
    };
    EXPECT_EQ(edited("-", INDEX_FOR_IMAGE_NAME, work), "%s(job_name)-%s(job_name)");
}

TEST_F(StringEditor, AnEscapeModeServesOneUse) {
    auto twice = [](GtkWidget *editor) {
        select_row(editor, "variables", "job_name");
        // The mode goes with the first Append and is then reset, so the second one adds the plain
        // `%s(job_name)`.
        edit_cell(find(editor, "variables"), 3, "edited", "0", "xml");
        click(editor, "Append");
        click(editor, "Append");
        click(editor, "Select");
    };
    EXPECT_EQ(edited("", INDEX_FOR_TRACE_ENTRY, twice), "%:xml:s(job_name)%s(job_name)");
}

TEST_F(StringEditor, AFaultyStringCannotBeSelectedUntilItIsMended) {
    auto mend = [](GtkWidget *editor) {
        EXPECT_THAT(visible_texts(editor), testing::HasSubstr("unknown variable"));
        EXPECT_FALSE(is_sensitive(editor, "Select"));
        EXPECT_FALSE(select_row(editor, "variables", "page_number")); // a job has one image path
        // Removing the faulty part joins its neighbours `a` and `b`, and the string can be
        // selected again.
        select_row(editor, "list", "nothing");
        click(editor, "Remove");
        click(editor, "Select");
    };
    EXPECT_EQ(edited("a%s(nothing)b", INDEX_FOR_IMAGE_PATH, mend), "ab");

    auto cancel = [](GtkWidget *editor) {
        // A string that cannot be split is still shown whole for mending. Cancel gives back the
        // original, whatever was typed.
        EXPECT_EQ(typed(editor, "index-string"), "a%q rest");
        type(editor, "index-string", "other");
        click(editor, "Cancel");
    };
    EXPECT_EQ(edited("a%q rest", INDEX_FOR_IMAGE_PATH, cancel), "a%q rest");
}

} // namespace
