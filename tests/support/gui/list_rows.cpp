/*
 * Reads the rows of a tree view as text and works them by that text. cell_text lets a column set
 * up its renderer for a row and reads the result back, so the tests see what is drawn and not what
 * the model stores. Selecting and clicking go through path_of, which searches the lines of
 * list_rows. The boxes that open meanwhile are answered by actions left with when_shown.
 */
#include "test-gui/list_rows.h"

#include <algorithm>

namespace ktl::test {

namespace {

using tree_path = std::unique_ptr<GtkTreePath, decltype(&gtk_tree_path_free)>;

GtkTreeView *list_of(GtkWidget *window) {
    return GTK_TREE_VIEW(GTK_IS_TREE_VIEW(window) ? window : find(window, "list"));
}

// Reads the first renderer of the column, which must have at least one. A renderer that is neither
// a toggle nor a text gives an empty string.
std::string cell_text(GtkTreeViewColumn *column, GtkTreeModel *model, GtkTreeIter &row) {
    gtk_tree_view_column_cell_set_cell_data(column, model, &row, FALSE, FALSE);
    g_autoptr(GList) cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(column));
    if (GTK_IS_CELL_RENDERER_TOGGLE(cells->data))
        return gtk_cell_renderer_toggle_get_active(GTK_CELL_RENDERER_TOGGLE(cells->data)) ? "[x]" : "";
    g_autofree char *text = nullptr;
    if (GTK_IS_CELL_RENDERER_TEXT(cells->data))
        g_object_get(cells->data, "text", &text, nullptr);
    return cstr(text).str();
}

// The index in list_rows serves as the path, which holds because that function walks the top level
// only. The text may span cells, as in "name|[x]".
tree_path path_of(GtkWidget *window, const std::string &text) {
    std::vector<std::string> rows = list_rows(window);
    auto row =
        std::ranges::find_if(rows, [&text](const std::string &each) { return each.find(text) != each.npos; });
    EXPECT_NE(row, rows.end()) << "no row with " << text;
    // Without a match the test has failed and the path points one past the last row.
    return {gtk_tree_path_new_from_indices(int(row - rows.begin()), -1), gtk_tree_path_free};
}

} // namespace

std::vector<std::string> list_rows(GtkWidget *window) {
    GtkTreeModel *model = gtk_tree_view_get_model(list_of(window));
    g_autoptr(GList) columns = gtk_tree_view_get_columns(list_of(window));
    std::vector<std::string> rows;
    GtkTreeIter row;
    for (bool more = gtk_tree_model_get_iter_first(model, &row); more;
         more = gtk_tree_model_iter_next(model, &row)) {
        std::string &line = rows.emplace_back();
        for (GList *column = columns; column; column = column->next)
            if (std::string text = cell_text(GTK_TREE_VIEW_COLUMN(column->data), model, row); !text.empty())
                line += line.empty() ? text : '|' + text;
    }
    return rows;
}

void select_row(GtkWidget *window, const std::string &text) {
    gtk_tree_selection_select_path(gtk_tree_view_get_selection(list_of(window)), path_of(window, text).get());
}

void real_click_row_end(GtkWidget *window, const std::string &text, int button) {
    settle();
    GtkTreeView *list = list_of(window);
    g_autoptr(GList) columns = gtk_tree_view_get_columns(list);
    GdkRectangle cell;
    gtk_tree_view_get_cell_area(list, path_of(window, text).get(),
                                GTK_TREE_VIEW_COLUMN(g_list_last(columns)->data), &cell);
    int x = 0, y = 0;
    // The cell's area is relative to the window of the rows, which excludes the headers, while
    // pointer_to counts from the widget's corner.
    gtk_tree_view_convert_bin_window_to_widget_coords(list, cell.x + 12, cell.y + cell.height / 2, &x, &y);
    std::vector<std::string> words = pointer_to(GTK_WIDGET(list), x, y);
    words.insert(words.end(), {"click", std::to_string(button)});
    xdotool(words);
}

// The string is shared with the action, which may run after the caller has gone on, and it is
// empty until then. The texts are read before the click, which may destroy the window.
std::shared_ptr<std::string> answer_when_shown(cstr name, const std::string &button) {
    auto said = std::make_shared<std::string>();
    when_shown(name, [said, button](GtkWidget *window) {
        *said = visible_texts(window);
        click(window, button);
    });
    return said;
}

void type_into(GtkWidget *window, cstr entry, cstr text) {
    GtkWidget *field = find(window, entry);
    ASSERT_TRUE(field) << "missing: " << entry.c_str();
    gtk_entry_set_text(GTK_ENTRY(field), text.c_str());
}

} // namespace ktl::test
