/*
 * Wraps the GTK calls that editors share for tables, searchable lists, key fields and small
 * dialogs. A searched table stacks a filter and a sort model on one list store: the view deals in
 * rows of the topmost model, and `in_store` leads them back down for writing. A plain row iterator
 * cannot tell whether its row still exists, so `kept_row` is the form to hold across a dialog. A
 * prompt runs its own dialog and calls back only when it was accepted and its content is still
 * alive.
 */
#include "gui/editors/parts.h"

#include "base/text/lingo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

#include <gdk/gdkkeysyms.h>

namespace ktl::editors {

namespace {

GtkTreeModel *model_of(GtkWidget *view) {
    return gtk_tree_view_get_model(GTK_TREE_VIEW(view));
}

std::string lower_case(cstr text) {
    // GLib returns a new string here. It is copied into the result before `g_autofree` releases
    // it.
    g_autofree char *lower = g_utf8_strdown(valid_utf8(text.view()).c_str(), -1);
    return lower;
}

// GDK numbers left, up, right and down in a row, so the range covers all four arrows.
bool moves_focus(const GdkEventKey *event) {
    return event->keyval == GDK_Tab || (event->keyval >= GDK_Left && event->keyval <= GDK_Down);
}

void tell(GtkWidget *parent, const char *what, cstr file) {
    // The brackets matter: `what + '\n'` on its own would move the pointer by the value of the
    // character instead of joining text.
    tvk_status_msg(parent, icon_get("dlg_error"), what + ('\n' + file.str()));
}

} // namespace

std::vector<GtkTreeIter> rows_of(gpointer model, GtkTreeIter *parent) {
    std::vector<GtkTreeIter> rows;
    GtkTreeIter row;
    // A null parent asks for the top level. The call is false when there is no row, so the loop
    // body starts only with a valid one.
    if (model && gtk_tree_model_iter_children(GTK_TREE_MODEL(model), &row, parent))
        do
            rows.push_back(row);
        while (gtk_tree_model_iter_next(GTK_TREE_MODEL(model), &row));
    return rows;
}

ref<GtkListStore> list_store(std::initializer_list<GType> columns) {
    // GTK wants an array it could write to, which an initializer list does not offer, hence the
    // copy.
    std::vector<GType> types = columns;
    return ref<GtkListStore>::adopt(gtk_list_store_newv(int(types.size()), types.data()));
}

GtkWidget *table(cstr name, gpointer model) {
    GtkWidget *view = gtk_tree_view_new_with_model(GTK_TREE_MODEL(model));
    gtk_widget_set_name(view, name.c_str());
    gtk_tree_view_set_grid_lines(GTK_TREE_VIEW(view), GTK_TREE_VIEW_GRID_LINES_BOTH);
    return view;
}

std::optional<GtkTreeIter> selected_row(GtkWidget *view) {
    GtkTreeIter row;
    GtkTreeSelection *selection = gtk_tree_view_get_selection(GTK_TREE_VIEW(view));
    // GTK answers this only for a selection that allows a single row, not for one in multiple
    // mode.
    return gtk_tree_selection_get_selected(selection, nullptr, &row) ? std::optional(row) : std::nullopt;
}

// The row has to belong to the view's own model; for a searched table that is a shown row, not one
// of the store. Setting the cursor selects the row and also scrolls to it.
void select_row(GtkWidget *view, GtkTreeIter row) {
    GtkTreePath *path = gtk_tree_model_get_path(model_of(view), &row);
    gtk_tree_view_set_cursor(GTK_TREE_VIEW(view), path, nullptr, FALSE);
    gtk_tree_path_free(path);
}

void on_selection(GtkWidget *view, gpointer owner, std::function<void()> changed) {
    connect(gtk_tree_view_get_selection(GTK_TREE_VIEW(view)), "changed", owner, std::move(changed));
}

GtkCellRenderer *add_column(GtkWidget *view, cstr title, int column, bool sorts, shown_as kind) {
    GtkCellRenderer *cell = kind == shown_as::text    ? gtk_cell_renderer_text_new()
                            : kind == shown_as::check ? gtk_cell_renderer_toggle_new()
                                                      : gtk_cell_renderer_pixbuf_new();
    GtkTreeViewColumn *heading = gtk_tree_view_column_new_with_attributes(title.c_str(), cell, nullptr);
    if (kind == shown_as::text)
        g_object_set(cell, "single-paragraph-mode", TRUE, "xpad", 4, nullptr);
    // The view needs its model before this, as the column's type is read from it. Strings are
    // drawn through `fill_text`; other values are bound to a property picked by the order of
    // `shown_as`, so `picture`, which is 2, gives "pixbuf".
    if (kind == shown_as::text && gtk_tree_model_get_column_type(model_of(view), column) == G_TYPE_STRING)
        gtk_tree_view_column_set_cell_data_func(heading, cell, fill_text, GINT_TO_POINTER(column), nullptr);
    else
        gtk_tree_view_column_add_attribute(heading, cell, std::array{"text", "active", "pixbuf"}[int(kind)],
                                           column);
    gtk_tree_view_column_set_resizable(heading, TRUE);
    if (sorts)
        gtk_tree_view_column_set_sort_column_id(heading, column);
    gtk_tree_view_append_column(GTK_TREE_VIEW(view), heading);
    return cell;
}

void on_edit(GtkWidget *view, GtkCellRenderer *cell, std::function<void(GtkTreeIter, cstr)> edited) {
    g_object_set(cell, "editable", TRUE, nullptr);
    // GTK does not store the new text itself, so `edited` has to. The row comes as a path in text
    // form, and if it no longer leads to a row the edit is dropped.
    connect(cell, "edited", view, [view, edited](const char *path, const char *text) {
        if (GtkTreeIter row; gtk_tree_model_get_iter_from_string(model_of(view), &row, path))
            edited(row, text);
    });
    // GTK drops what was typed when the focus leaves the cell, such as for a click on Save.
    connect(cell, "editing-started", view, [view](GtkCellEditable *entry) {
        // A cancelled edit, as after Escape, stays cancelled. Otherwise the edit is finished as if
        // Enter had been pressed, which leads to "edited". The event is passed on, so GTK can
        // still do its own work for the lost focus.
        connect(entry, "focus-out-event", view, [entry] {
            if (!GTK_ENTRY(entry)->editing_canceled)
                gtk_cell_editable_editing_done(entry);
            return false;
        });
    });
}

// A row reference follows its row when others are inserted, removed or reordered, and turns
// invalid when the row itself goes. It makes its own copy of the path, so this one is freed.
kept_row::kept_row(gpointer store, GtkTreeIter row) : place_(nullptr, gtk_tree_row_reference_free) {
    GtkTreePath *path = gtk_tree_model_get_path(GTK_TREE_MODEL(store), &row);
    place_.reset(gtk_tree_row_reference_new(GTK_TREE_MODEL(store), path));
    gtk_tree_path_free(path);
}

std::optional<GtkTreeIter> kept_row::get() const {
    GtkTreeIter row;
    // The path is null once the row is gone; the result is then empty, and freeing a null path
    // does nothing.
    GtkTreePath *path = gtk_tree_row_reference_get_path(place_.get());
    bool found = path && gtk_tree_model_get_iter(GTK_TREE_MODEL(store()), &row, path);
    gtk_tree_path_free(path);
    return found ? std::optional(row) : std::nullopt;
}

void searched_table::create(gpointer owner, cstr caption, std::initializer_list<GType> columns,
                            std::function<bool(GtkTreeIter)> visible) {
    // Set before the filter exists, because the filter calls it. The filter also keeps `this`, so
    // the object must stay at its address while the filter is in use.
    visible_ = std::move(visible);
    store = list_store(columns);
    filtered_ = ref<GtkTreeModel>::adopt(gtk_tree_model_filter_new(GTK_TREE_MODEL(store.get()), nullptr));
    gtk_tree_model_filter_set_visible_func(
        GTK_TREE_MODEL_FILTER(filtered_.get()),
        [](GtkTreeModel *, GtkTreeIter *row, gpointer self) -> gboolean {
            return static_cast<searched_table *>(self)->visible_(*row);
        },
        this, nullptr);
    // The filter model cannot sort, and clickable headings need a model that can, so the sort
    // model goes on top and sees only the rows that passed.
    sorted_ = ref<GtkTreeModel>::adopt(gtk_tree_model_sort_new_with_model(filtered_.get()));
    view = table("signals", sorted_.get());

    entry_ = gtk_entry_new();
    gtk_widget_set_name(entry_, "search");
    gtk_widget_set_size_request(entry_, 160, -1);
    // Lowering the search text once here leaves `matches` with only the row's text to lower. The
    // search takes effect only if `visible` asks `matches`.
    connect(entry_, "changed", owner, [this] {
        search_ = lower_case(entry_text(entry_));
        refilter();
    });
    GtkWidget *clear = gtk_button_new();
    g_object_set(clear, "image", gtk_image_new_from_stock(GTK_STOCK_CANCEL, GTK_ICON_SIZE_SMALL_TOOLBAR),
                 "relief", GTK_RELIEF_NONE, "tooltip-text", lingo_get_string("common", "Clear search string"),
                 nullptr);
    connect(clear, "clicked", owner, [this] { clear_search(); });
    search_line = row({label(caption), grow(own_height(entry_)), clear});
}

// An empty search matches everything. Otherwise a part is enough: searching for "PAD" finds
// "Keypad".
bool searched_table::matches(cstr text) const {
    return search_.empty() || lower_case(text).find(search_) != std::string::npos;
}

// The filter does not notice when something outside the store changes the answer of `visible`;
// this makes it ask again for the rows.
void searched_table::refilter() {
    gtk_tree_model_filter_refilter(GTK_TREE_MODEL_FILTER(filtered_.get()));
}

// Emptying the entry emits "changed", whose handler resets the search and filters again, so that
// is not repeated here.
void searched_table::clear_search() {
    gtk_entry_set_text(GTK_ENTRY(entry_), "");
    gtk_widget_grab_focus(entry_);
}

// Undoes the layers from the top: sort first, then filter. The first shown row might be row 2 of
// the filter and row 5 of the store. An iterator that already belongs to the store must not be
// passed in.
GtkTreeIter searched_table::in_store(GtkTreeIter shown_row) const {
    GtkTreeIter unsorted, stored;
    gtk_tree_model_sort_convert_iter_to_child_iter(GTK_TREE_MODEL_SORT(sorted_.get()), &unsorted, &shown_row);
    gtk_tree_model_filter_convert_iter_to_child_iter(GTK_TREE_MODEL_FILTER(filtered_.get()), &stored,
                                                     &unsorted);
    return stored;
}

GtkWidget *button(gpointer owner, cstr caption, cstr tooltip, std::function<void()> clicked) {
    GtkWidget *widget = gtk_button_new_with_mnemonic(caption.c_str());
    set_min_width(widget, 80);
    if (!tooltip.empty())
        gtk_widget_set_tooltip_text(widget, tooltip.c_str());
    connect(widget, "clicked", owner, std::move(clicked));
    return widget;
}

void capture_keys(GtkWidget *entry, std::function<void(key_press)> pressed,
                  std::function<std::string()> text) {
    connect(entry, "key-press-event", entry, [entry, pressed](GdkEventKey *event) {
        if (!moves_focus(event)) {
            pressed(key_press{event->keyval, event->state}.plain());
            // The event goes on to the entry, which may still type a character. Emptying it at
            // each press keeps a held key from piling up letters, and the release then puts the
            // proper text in place.
            gtk_entry_set_text(GTK_ENTRY(entry), "");
        }
        return false;
    });
    connect(entry, "key-release-event", entry, [entry, text](GdkEventKey *event) {
        if (!moves_focus(event))
            gtk_entry_set_text(GTK_ENTRY(entry), text().c_str());
        return false;
    });
}

void run_prompt(GtkWidget *parent, cstr title, GtkWidget *content, const std::function<void()> &accepted) {
    // The held reference keeps the dialog object valid until the end, even if its parent is
    // destroyed while it runs.
    ref held(gtk_dialog_new());
    GtkDialog *dialog = GTK_DIALOG(held.get());
    GtkWindow *window = GTK_WINDOW(dialog);
    gtk_window_set_transient_for(window, window_of(parent));
    gtk_window_set_destroy_with_parent(window, TRUE);
    gtk_dialog_add_button(dialog, lingo_get_string("common", "Ok"), GTK_RESPONSE_ACCEPT);
    gtk_dialog_set_default_response(dialog, GTK_RESPONSE_ACCEPT);
    if (title.none()) {
        gtk_window_set_position(window, GTK_WIN_POS_CENTER);
        gtk_window_set_default_size(window, 400, -1);
        set_decorations(held.get(), GDK_DECOR_BORDER);
    } else {
        gtk_window_set_position(window, GTK_WIN_POS_MOUSE);
        gtk_window_set_title(window, title.c_str());
        gtk_dialog_add_button(dialog, lingo_get_string("common", "Cancel"), GTK_RESPONSE_CANCEL);
    }
    gtk_container_set_border_width(GTK_CONTAINER(dialog), 6);
    pack(gtk_dialog_get_content_area(dialog), {grow(padded(content, 6, 6))});
    // The dialog goes down with its parent window and takes the content with it. `accepted` would
    // then read destroyed entries, so it is skipped.
    weak alive(content);
    if (run_gtk_dialog(held.get(), nullptr) == GTK_RESPONSE_ACCEPT && alive)
        accepted();
    gtk_widget_destroy(held.get());
}

GtkWidget *prompt_entry(cstr text, int width) {
    GtkWidget *entry = gtk_entry_new();
    gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(text.view()).c_str());
    // Enter in the entry presses the default button, which is Ok in `run_prompt`.
    gtk_entry_set_activates_default(GTK_ENTRY(entry), TRUE);
    gtk_widget_set_size_request(entry, width, -1);
    gtk_widget_set_name(entry, "value");
    return entry;
}

GtkWidget *prompt_spin(int value, int max) {
    // The range is 0 to `max`, in steps of 1 or 10. A value outside it is clamped below: 12 with a
    // `max` of 9 shows 9.
    GtkWidget *spin = gtk_spin_button_new(GTK_ADJUSTMENT(gtk_adjustment_new(0, 0, max, 1, 10, 0)), 1, 0);
    gtk_spin_button_set_value(GTK_SPIN_BUTTON(spin), value);
    gtk_entry_set_activates_default(GTK_ENTRY(spin), TRUE);
    gtk_widget_set_name(spin, "value");
    return spin;
}

std::string entry_text(GtkWidget *entry) {
    // A spin button is an entry as well, but its typed text is not yet checked. With a maximum of
    // 50, a typed 80 is read as 50.
    if (GTK_IS_SPIN_BUTTON(entry))
        gtk_spin_button_update(GTK_SPIN_BUTTON(entry)); // what was typed may be out of range
    return gtk_entry_get_text(GTK_ENTRY(entry));
}

bool confirm_discard(GtkWidget *parent) {
    // Only a yes gives true; any other result keeps the edits.
    return tvk_status_yes_no(parent, icon_get("dlg_warning"),
                             lingo_get_string("common", "Discard changes Y/N ?"), TVK_ANSWER_NO,
                             TVK_ANSWER_NO)
           == TVK_ANSWER_YES;
}

void ask_before_closing(GtkWidget *editor, std::function<bool()> may_close) {
    // An editor is usually not in a window yet when this is called, so the window is looked up
    // once it has been put into one. Returning true from "delete-event" stops the closing; a
    // direct `gtk_widget_destroy` does not ask.
    connect(editor, "hierarchy-changed", editor, [=] {
        if (GtkWindow *window = window_of(editor))
            connect(window, "delete-event", editor, [=] { return !may_close(); });
    });
}

void tell_not_read(GtkWidget *parent, cstr file) {
    tell(parent, lingo_get_string("common", "ERROR: The file could not be read."), file);
}

void tell_not_written(GtkWidget *parent, cstr file) {
    tell(parent, lingo_get_string("common", "ERROR: The file could not be written."), file);
}

} // namespace ktl::editors
