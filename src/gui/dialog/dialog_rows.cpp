/*
 * Builds dialog rows, each a horizontal box with an optional label and a field, and packs them
 * into a given box or one of the dialog's two standard areas. The tvk_box_ functions do the
 * building; most tvk_dialog_ functions pick the area, call them and then have the dialog watch the
 * field's change signal. The widths all derive from one scale factor, read anew at each call, so a
 * later change of the scale does not reach widgets that exist already. The file choosers at the
 * end write their result back into an entry only if it still exists.
 */
#include "gui/dialog/dialog_rows.h"

#include "base/files/path.h"
#include "common/global_prop.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/tvk_index_entry.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

namespace {

// The fraction is cut off, not rounded: at a scale of 1.25 a label gets 300 pixels and an entry
// 475, while at 0.99 the label's 237.6 becomes 237.
int scaled(int width) {
    return int(width * global_prop.dialog_scale);
}

GtkWidget *or_user_area(TvkDialog *dialog, GtkWidget *box) {
    return box ? box : dialog->m.user_area;
}

GtkWidget *or_button_area(TvkDialog *dialog, GtkWidget *box) {
    return box ? box : dialog->m.button_area;
}

// Without expand and fill a child keeps the size it asks for, so the minimum widths set here line
// up the fields of successive rows.
void append(GtkWidget *box, GtkWidget *child) {
    gtk_box_pack_start(GTK_BOX(box), child, FALSE, FALSE, 2);
}

GtkWidget *entry_wide(GtkWidget *widget) {
    ktl::set_min_width(widget, dialog_get_entry_x_size());
    return widget;
}

GtkWidget *with_tip(GtkWidget *widget, cstr tip) {
    if (!tip.empty())
        gtk_widget_set_tooltip_text(widget, tip.c_str());
    return widget;
}

GtkWidget *append_button(GtkWidget *box, GtkWidget *button, cstr tip) {
    gtk_button_set_use_underline(GTK_BUTTON(button), TRUE);
    ktl::set_min_width(button, dialog_get_button_x_size());
    append(box, with_tip(button, tip));
    return button;
}

// The signal has to be one that the field's widget type emits, which is why each caller names its
// own: "changed" for entries and combos, "value-changed" for spin buttons, "toggled" for check
// buttons.
dialog_row_t watched(TvkDialog *dialog, dialog_row_t row, const char *signal) {
    tvk_dialog_watch(dialog, row.field, signal);
    return row;
}

// The entry may be gone when its chooser is closed.
void set_text(const ktl::weak<> &entry, cstr text) {
    if (entry && !text.none())
        gtk_entry_set_text(GTK_ENTRY(entry.get()), text.c_str());
}

} // namespace

int dialog_get_label_x_size() {
    return scaled(240);
}

int dialog_get_entry_x_size() {
    return scaled(380);
}

int dialog_get_combo_x_size() {
    return scaled(120);
}

int dialog_get_button_x_size() {
    return dialog_get_combo_x_size();
}

// The label is packed before the widget and so stands to its left. Without a name `label` is null
// in the result, and the widget moves to the left edge of the row.
dialog_row_t tvk_box_add_widget(GtkWidget *box, GtkWidget *widget, cstr name) {
    dialog_row_t row = {gtk_hbox_new(FALSE, 2), name.none() ? nullptr : ktl::label(name), widget};
    if (row.label) {
        ktl::set_min_width(row.label, dialog_get_label_x_size());
        append(row.row, row.label);
    }
    append(row.row, widget);
    append(box, row.row);
    return row;
}

dialog_row_t tvk_box_add_index_entry(GtkWidget *box, cstr name, unsigned policy) {
    GtkWidget *entry = tvk_index_entry_new();
    tvk_index_entry_set_policy(TVK_INDEX_ENTRY(entry), policy);
    return tvk_box_add_widget(box, entry_wide(entry), name);
}

dialog_row_t tvk_box_add_spin_button(GtkWidget *box, cstr name, double val, double min, double max,
                                     int digits) {
    // The step is 1. The page size has to be 0, because an adjustment ends at its maximum minus
    // the page size: with 10 here, a range up to 100 would stop at 90.
    GtkAdjustment *range = GTK_ADJUSTMENT(gtk_adjustment_new(val, min, max, 1, 0, 0));
    return tvk_box_add_widget(box, gtk_spin_button_new(range, 1, digits), name);
}

// The check button has no text of its own; the name goes into the row's label, so the boxes line
// up with the other fields.
dialog_row_t tvk_box_add_check_button(GtkWidget *box, cstr name, cstr tip) {
    return tvk_box_add_widget(box, with_tip(gtk_check_button_new(), tip), name);
}

GtkWidget *tvk_box_add_button(GtkWidget *box, cstr name, cstr tip, std::function<void()> clicked) {
    GtkWidget *button = append_button(box, gtk_button_new_with_label(name.c_str()), tip);
    // An empty function is not connected, since calling it would throw std::bad_function_call.
    if (clicked)
        ktl::connect(button, "clicked", button, [button, clicked] {
            ktl::ref window(gtk_widget_get_toplevel(button)); // its state outlasts a question that is asked
            clicked();
        });
    return button;
}

GtkWidget *tvk_box_add_link_button(GtkWidget *box, cstr name, cstr uri, cstr tip) {
    return append_button(box, ktl::link_button(uri, name), tip);
}

dialog_row_t tvk_dialog_add_widget(TvkDialog *dialog, GtkWidget *box, GtkWidget *widget, cstr name) {
    return tvk_box_add_widget(or_user_area(dialog, box), entry_wide(widget), name);
}

dialog_row_t tvk_dialog_add_label(TvkDialog *dialog, GtkWidget *box, cstr name, cstr text,
                                  GtkJustification justify) {
    GtkWidget *label = ktl::label(ktl::valid_utf8(text.view()));
    // Justification only arranges the lines of a text against each other. The alignment below
    // moves the text as a whole within the label, which is made as wide as an entry.
    gtk_label_set_justify(GTK_LABEL(label), justify);
    if (justify == GTK_JUSTIFY_CENTER || justify == GTK_JUSTIFY_RIGHT)
        gtk_misc_set_alignment(GTK_MISC(label), justify == GTK_JUSTIFY_CENTER ? 0.5 : 1, 0.5);
    return tvk_dialog_add_widget(dialog, box, label, name);
}

dialog_row_t tvk_dialog_add_entry(TvkDialog *dialog, GtkWidget *box, cstr name, bool visibility) {
    GtkWidget *entry = gtk_entry_new();
    gtk_entry_set_visibility(GTK_ENTRY(entry), visibility);
    return watched(dialog, tvk_dialog_add_widget(dialog, box, entry, name), "changed");
}

dialog_row_t tvk_dialog_add_index_entry(TvkDialog *dialog, GtkWidget *box, cstr name, unsigned policy) {
    return watched(dialog, tvk_box_add_index_entry(or_user_area(dialog, box), name, policy), "changed");
}

// Goes to tvk_box_add_widget directly, not through tvk_dialog_add_widget, so the combo is not
// widened to the entry width.
dialog_row_t tvk_dialog_add_combo_box(TvkDialog *dialog, GtkWidget *box, cstr name) {
    return watched(dialog, tvk_box_add_widget(or_user_area(dialog, box), tvk_dialog_combo_new(), name),
                   "changed");
}

dialog_row_t tvk_dialog_add_spin_button(TvkDialog *dialog, GtkWidget *box, cstr name, double val, double min,
                                        double max, int digits) {
    return watched(dialog, tvk_box_add_spin_button(or_button_area(dialog, box), name, val, min, max, digits),
                   "value-changed");
}

dialog_row_t tvk_dialog_add_check_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr tip) {
    return watched(dialog, tvk_box_add_check_button(or_button_area(dialog, box), name, tip), "toggled");
}

GtkWidget *tvk_dialog_add_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr tip,
                                 std::function<void()> clicked) {
    return tvk_box_add_button(or_button_area(dialog, box), name, tip, std::move(clicked));
}

GtkWidget *tvk_dialog_add_default_button(TvkDialog *dialog, cstr name, cstr tip,
                                         std::function<void()> clicked) {
    // The null box puts the button into the dialog's button area.
    GtkWidget *button = tvk_dialog_add_button(dialog, nullptr, name, tip, std::move(clicked));
    // Has to come first: GTK refuses to make a widget the default one while it cannot be a
    // default.
    gtk_widget_set_can_default(button, TRUE);
    gtk_widget_grab_default(button);
    return button;
}

GtkWidget *tvk_dialog_add_link_button(TvkDialog *dialog, GtkWidget *box, cstr name, cstr uri, cstr tip) {
    return tvk_box_add_link_button(or_button_area(dialog, box), name, uri, tip);
}

int ktl::typed_number(GtkWidget *spin) {
    // Takes over text that is still being typed, which otherwise happens only on Return or when
    // the focus leaves. With GTK's default update policy the number is also brought into range:
    // 250 typed into a field of 0 to 100 gives 100.
    gtk_spin_button_update(GTK_SPIN_BUTTON(spin));
    return gtk_spin_button_get_value_as_int(GTK_SPIN_BUTTON(spin));
}

void tvk_dialog_read_file_sel(GtkWidget *entry, cstr path, cstr file, cstr title, bool cut_path) {
    // The chooser runs while the dialog lives on, so the entry is held weakly and looked at again
    // afterwards. If nothing is chosen, its text stays.
    ktl::weak target(entry);
    if (std::optional<std::string> chosen = file_sel_read(entry, title, path, file))
        set_text(target, cut_path ? tvk_split_file_part(chosen) : chosen);
}

std::optional<std::string> tvk_dialog_entry_file_sel_write(GtkWidget *entry, cstr title, cstr path,
                                                           cstr ext) {
    ktl::weak target(entry);
    // A null entry is allowed: then no name is proposed and none written back. The caller gets the
    // choice as it was made; path and extension are cut only from the text that goes into the
    // entry.
    std::optional<std::string> file =
        file_sel_write_ext(entry, title, path, entry ? gtk_entry_get_text(GTK_ENTRY(entry)) : nullptr, ext);
    if (file)
        set_text(target, tvk_split_file_part(tvk_del_cmp_file_ext(file, ext)));
    return file;
}
