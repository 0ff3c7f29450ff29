/*
 * Runs a dialog with one line for each choice, made of a label and a value, and returns the edited
 * choices. The two mode flags have to be set before build() and add_child() run, because both lay
 * out their widgets by them. Removing a line only marks it, so that it can be undone, and
 * entry_list() leaves marked lines out once the dialog is left with OK.
 */
#include "gui/job-pages/variables/tvk_index_combo_entry.h"

#include "base/core/numbers.h"
#include "base/text/tvk_text.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/page_parts.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <deque>

// A removed row stays in the container with its mark set, so its widgets remain valid for Undo.
struct choice_row_t {
    GtkWidget *label, *value, *button;
    bool deleted = false;
};

struct TvkIndexComboEntry {
    TvkDialog parent;
    struct {
        GtkWidget *child_box;
        // The button callbacks hold references to these rows. Appending to a deque leaves such
        // references valid, while a vector could move its elements as it grows.
        std::deque<choice_row_t> children;
        bool is_int, path_browser;
        // The folder chosen last, where browsing starts for a row that is still empty.
        std::string last_path;
    } m;
};

namespace {

constexpr int longest_typed_value = 131; // characters

std::string text_of(GtkWidget *entry) {
    return gtk_entry_get_text(GTK_ENTRY(entry));
}

GtkWidget *entry_with(cstr text) {
    return GTK_WIDGET(g_object_new(GTK_TYPE_ENTRY, "text", ktl::valid_utf8(text.view()).c_str(), nullptr));
}

GtkWidget *value_field(TvkIndexComboEntry *self, const std::string &value) {
    if (self->m.is_int) {
        GtkWidget *spin = gtk_spin_button_new_with_range(-G_MAXINT, G_MAXINT, 1);
        // A value that cannot be read as an integer starts as 0.
        gtk_spin_button_set_value(GTK_SPIN_BUTTON(spin), ktl::read_c_int(value, 10).value_or(0));
        return spin;
    }
    GtkWidget *entry = entry_with(value);
    // With folders the entry is closed to typing and changes only through browse(). Otherwise the
    // limit grows with the stored value: 20 bytes give 131, 200 bytes give 200.
    if (self->m.path_browser)
        gtk_widget_set_sensitive(entry, FALSE);
    else // what is stored is never cut
        gtk_entry_set_max_length(GTK_ENTRY(entry), std::max<int>(longest_typed_value, value.size()));
    return entry;
}

// Starts at the row's own folder, or at the last one chosen if the row is empty. Without a choice
// both stay as they were.
void browse(TvkIndexComboEntry *self, GtkWidget *value) {
    std::string start = cstr(text_of(value)).not_empty().value_or(self->m.last_path);
    if (auto folder = dir_sel(value, lingo_get_string("common", "Select Folder"), start)) {
        self->m.last_path = *folder;
        gtk_entry_set_text(GTK_ENTRY(value), ktl::valid_utf8(*folder).c_str());
    }
}

void toggle_removal(TvkIndexComboEntry *self, choice_row_t &row) {
    row.deleted = !row.deleted;
    gtk_widget_set_sensitive(row.label, !row.deleted);
    // With folders the value stays insensitive even after Undo, because it was never open to
    // typing.
    gtk_widget_set_sensitive(row.value, !row.deleted && !self->m.path_browser);
    gtk_button_set_label(GTK_BUTTON(row.button), row.deleted ? lingo_get_string("common", "Undo")
                                                             : lingo_get_string("common", "Remove"));
    // The dialog watches only the two fields for changes, so a press of this button has to be
    // reported by hand.
    tvk_dialog_set_changed(TVK_DIALOG(self), true);
}

// Used for the heading and for the lines, so that both split their width in equal halves and the
// columns stay aligned.
GtkWidget *two_columns(GtkWidget *left, GtkWidget *right) {
    GtkWidget *columns = ktl::row({ktl::grow(left), ktl::grow(right)});
    gtk_box_set_homogeneous(GTK_BOX(columns), TRUE);
    return ktl::row({ktl::grow(columns)}, 2);
}

choice_row_t &add_child(TvkIndexComboEntry *self, const index_combo_entry_t &choice) {
    choice_row_t &row =
        self->m.children.emplace_back(entry_with(choice.label), value_field(self, choice.value));
    // Taken after the row was appended, so the first line gets "label-1" and "value-1". Removed
    // lines still count, which keeps the names distinct.
    const std::string number = std::to_string(self->m.children.size());
    for (auto [field, name] : {std::pair(row.label, "label-"), std::pair(row.value, "value-")}) {
        gtk_widget_set_name(field, (name + number).c_str());
        tvk_dialog_watch(TVK_DIALOG(self), field, "changed");
    }
    GtkWidget *line = two_columns(row.label, row.value);
    if (self->m.path_browser)
        tvk_box_add_button(line, lingo_get_string("common", "Browse"), nullptr,
                           [self, &row] { browse(self, row.value); });
    row.button = tvk_box_add_button(line, lingo_get_string("common", "Remove"), nullptr,
                                    [self, &row] { toggle_removal(self, row); });
    ktl::pack(self->m.child_box, {line});
    gtk_widget_show_all(line);
    return row;
}

std::vector<index_combo_entry_t> entry_list(TvkIndexComboEntry *self) {
    std::vector<index_combo_entry_t> choices;
    for (const choice_row_t &row : self->m.children) {
        // Takes over a number that was typed but not yet committed; otherwise the text read next
        // might not be a valid number.
        if (self->m.is_int)
            gtk_spin_button_update(GTK_SPIN_BUTTON(row.value));
        std::string label = text_of(row.label), value = tvk_str_trim(text_of(row.value));
        // An empty half is filled from the other: label "A4" without a value gives "A4" for both.
        // Lines with both halves empty are dropped.
        if (!row.deleted && !(label.empty() && value.empty()))
            choices.push_back({label.empty() ? value : label, value.empty() ? label : value});
    }
    return choices;
}

void build(TvkIndexComboEntry *self) {
    TvkDialog *dialog = TVK_DIALOG(self);
    GtkWidget *header = two_columns(ktl::label(lingo_get_string("index-combo-entry", "Label"), "heading"),
                                    ktl::label(lingo_get_string("index-combo-entry", "Value"), "heading"));
    GtkWidget *above_buttons = ktl::label("");
    // Reserves the width of the buttons at the end of each line, two with folders and one
    // otherwise. Without it the headings would be wider than the columns below them.
    gtk_widget_set_size_request(above_buttons,
                                (dialog_get_button_x_size() + 5) * (self->m.path_browser ? 2 : 1), -1);
    ktl::pack(header, {above_buttons});
    self->m.child_box = ktl::column({header});
    GtkWidget *viewport = gtk_viewport_new(nullptr, nullptr);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(viewport), ktl::padded(self->m.child_box, 6, 6));
    GtkWidget *scrolled = ktl::scrolled(viewport);
    // Lets the view scroll along when the keyboard focus moves to a line that is out of sight.
    gtk_container_set_focus_vadjustment(GTK_CONTAINER(self->m.child_box),
                                        gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(scrolled)));
    ktl::pack(ktl::prepare_large_dialog(
                  dialog, lingo_get_string("index-combo-entry", "Add Combo/Radio Box entrys"), 660, 260),
              {ktl::grow(scrolled)});
    tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Ok"), lingo_get_string("common", "Ok"),
                                  [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Add"),
                          lingo_get_string("index-combo-entry", "Add a new entry"),
                          [self] { gtk_widget_grab_focus(add_child(self, {}).label); });
}

} // namespace

GType tvk_index_combo_entry_get_type() {
    return ktl::widget_type<TvkIndexComboEntry>(TVK_TYPE_DIALOG, "TvkIndexComboEntry");
}

std::optional<std::vector<index_combo_entry_t>>
tvk_index_combo_entry_run(GtkWidget *parent, const std::vector<index_combo_entry_t> &choices, int data_typ,
                          bool path_browser) {
    ktl::ref dialog(
        static_cast<TvkIndexComboEntry *>(g_object_new(tvk_index_combo_entry_get_type(), nullptr)));
    dialog->m.is_int = data_typ == INDEX_DATA_INT;
    dialog->m.path_browser = path_browser;
    build(dialog.get());
    for (const index_combo_entry_t &choice : choices)
        add_child(dialog.get(), choice);
    // Stays empty unless the dialog is left with OK. That differs from an empty list, which means
    // that no choices are left.
    std::optional<std::vector<index_combo_entry_t>> edited;
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog.get()), parent, false) == TVK_DIALOG_OK)
        edited = entry_list(dialog.get());
    // Comes after entry_list(), which still reads the widgets.
    gtk_widget_destroy(GTK_WIDGET(dialog.get()));
    return edited;
}
