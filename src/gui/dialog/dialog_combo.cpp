/*
 * Keeps the rows of a combo box in a list store and shows them through a filter model laid over
 * it. Entries are added to and cleared from the store, while the active row is read and chosen
 * through the filter, so the setters never pick a hidden row. Iterators of the two models must not
 * be mixed. The mask that decides what is shown hangs on the store as object data, where the
 * filter's callback finds it.
 */
#include "gui/dialog/dialog_combo.h"

#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

namespace {

// The order must match the types given to gtk_list_store_new.
enum { DISPLAY, VALUE, HELP, ID, MASK, DATA, COLUMNS };

constexpr const char *FILTER_MASK = "filter_mask"; // on the store, from the first refilter on

GtkTreeModel *visible_rows(GtkWidget *combo) {
    return gtk_combo_box_get_model(GTK_COMBO_BOX(combo));
}

GtkListStore *all_rows(GtkWidget *combo) {
    return GTK_LIST_STORE(gtk_tree_model_filter_get_model(GTK_TREE_MODEL_FILTER(visible_rows(combo))));
}

// T must be the column's own type, as GTK writes a value of that type through the pointer. A text
// comes back as a new copy, which the caller has to free.
template <class T>
T cell(GtkTreeModel *model, GtkTreeIter &row, int column) {
    T value{};
    gtk_tree_model_get(model, &row, column, &value, -1);
    return value;
}

template <class T>
T active_cell(GtkWidget *combo, int column, T otherwise) {
    GtkTreeIter row;
    return gtk_combo_box_get_active_iter(GTK_COMBO_BOX(combo), &row)
               ? cell<T>(visible_rows(combo), row, column)
               : otherwise;
}

std::optional<std::string> active_text(GtkWidget *combo, int column) {
    g_autofree char *text = active_cell<char *>(combo, column, nullptr);
    return cstr(text).not_empty();
}

// Before the first refilter there is no stored mask and each row shows. With 2 stored, a row of
// mask 3 stays (3 & 2 is 2) and one of mask 4 goes (4 & 2 is 0).
gboolean is_visible(GtkTreeModel *store, GtkTreeIter *row, gpointer) {
    auto *filter = static_cast<const unsigned *>(g_object_get_data(G_OBJECT(store), FILTER_MASK));
    unsigned mask = cell<unsigned>(store, *row, MASK);
    return !filter || mask == 0 || (mask & *filter);
}

// Without a match the first visible row becomes active; if no row is visible, the combo is left as
// it is.
void activate_first(GtkWidget *combo, const std::function<bool(GtkTreeModel *, GtkTreeIter &)> &matches) {
    GtkTreeModel *model = visible_rows(combo);
    GtkTreeIter row;
    if (!gtk_tree_model_get_iter_first(model, &row))
        return;
    do {
        if (matches(model, row))
            return gtk_combo_box_set_active_iter(GTK_COMBO_BOX(combo), &row);
    } while (gtk_tree_model_iter_next(model, &row));
    gtk_combo_box_set_active(GTK_COMBO_BOX(combo), 0);
}

} // namespace

GtkWidget *tvk_dialog_combo_new() {
    // The combo holds the filter and the filter holds the store, so both local references may end
    // with this function.
    auto store = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(
        COLUMNS, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT, G_TYPE_UINT, G_TYPE_POINTER));
    auto filter =
        ktl::ref<GtkTreeModel>::adopt(gtk_tree_model_filter_new(GTK_TREE_MODEL(store.get()), nullptr));
    gtk_tree_model_filter_set_visible_func(GTK_TREE_MODEL_FILTER(filter.get()), is_visible, nullptr, nullptr);
    GtkWidget *combo = gtk_combo_box_new_with_model(filter.get());
    GtkCellRenderer *text = gtk_cell_renderer_text_new();
    gtk_cell_layout_pack_start(GTK_CELL_LAYOUT(combo), text, TRUE);
    gtk_cell_layout_add_attribute(GTK_CELL_LAYOUT(combo), text, "text", DISPLAY);
    return combo;
}

void tvk_dialog_combo_add_entry(GtkWidget *combo, cstr display, cstr value, cstr help, int id,
                                unsigned filter, void *data) {
    // Row and values go in together, so the filter can already read the mask when it hears of the
    // row. G_MAXINT lies past the last row and thus appends. A missing value stays null, which the
    // search by string never matches.
    gtk_list_store_insert_with_values(
        all_rows(combo), nullptr, G_MAXINT, DISPLAY, ktl::valid_utf8(display.view()).c_str(), VALUE,
        value.none() ? nullptr : value.c_str(), HELP, help.c_str(), ID, id, MASK, filter, DATA, data, -1);
}

void tvk_dialog_combo_clr(GtkWidget *combo) {
    gtk_list_store_clear(all_rows(combo));
}

void tvk_dialog_combo_box_refilter(GtkWidget *combo, unsigned mask) {
    // The filter reads the mask long after this call, so the store gets its own copy, freed when
    // the next one replaces it. It has to be in place before the refilter, which tests the rows
    // against it.
    g_object_set_data_full(G_OBJECT(all_rows(combo)), FILTER_MASK, g_memdup2(&mask, sizeof mask), g_free);
    gtk_tree_model_filter_refilter(GTK_TREE_MODEL_FILTER(visible_rows(combo)));
}

std::optional<std::string> tvk_dialog_combo_get_display_string(GtkWidget *combo) {
    return active_text(combo, DISPLAY);
}

std::optional<std::string> tvk_dialog_combo_get_string(GtkWidget *combo) {
    return active_text(combo, VALUE);
}

std::optional<std::string> tvk_dialog_combo_get_help(GtkWidget *combo) {
    return active_text(combo, HELP);
}

int tvk_dialog_combo_get_id(GtkWidget *combo) {
    return active_cell(combo, ID, -1);
}

void *tvk_dialog_combo_get_data(GtkWidget *combo) {
    return active_cell<void *>(combo, DATA, nullptr);
}

void tvk_dialog_combo_set_entry_by_string(GtkWidget *combo, cstr value) {
    activate_first(combo, [&](GtkTreeModel *model, GtkTreeIter &row) {
        g_autofree char *text = cell<char *>(model, row, VALUE);
        return text && value == text;
    });
}

void tvk_dialog_combo_set_entry_by_id(GtkWidget *combo, int id) {
    activate_first(combo,
                   [id](GtkTreeModel *model, GtkTreeIter &row) { return cell<int>(model, row, ID) == id; });
}
