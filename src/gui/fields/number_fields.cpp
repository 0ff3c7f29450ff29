// Fields whose value is a number or a switch: check mark, spin button, page counter, job counter.
#include "base/core/format.h"
#include "base/net/remote_ctrl.h"
#include "base/text/lingo.h"
#include "gui/dialog/key_entries.h"
#include "gui/fields/scr_cfg.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

namespace {

// The limit where a script sets none; its negative fits in an int too.
constexpr int largest = 1'000'000'000;

// A max below min is raised to min, which leaves a single possible value. The adjustment is
// created floating and the spin button takes it over, so it needs no freeing here.
GtkSpinButton *spin_button(const ktl_script_item_t &item, int min, int max) {
    GtkObject *range = gtk_adjustment_new(ktl_script_get_int(item, "value", 0), min, std::max(min, max),
                                          ktl_script_get_int(item, "steps", 1), 0, 0);
    GtkSpinButton *spin = GTK_SPIN_BUTTON(gtk_spin_button_new(GTK_ADJUSTMENT(range), 1.0, 0));
    gtk_spin_button_set_numeric(spin, TRUE);
    scr_cfg_let_wheel_pass(GTK_WIDGET(spin));
    return spin;
}

// A new value reaches the button through "cfg_value_changed", and a click goes back through
// scr_cfg_set_val, which emits that signal again. The circle ends there, because a toggle button
// set to the state it already has emits nothing. The text "1" is on, any other is off.
bool fill_check(ScrCfg *field, ktl_script_item_t &item) {
    GtkToggleButton *check = GTK_TOGGLE_BUTTON(scr_cfg_add(field, gtk_check_button_new()));
    gtk_widget_set_sensitive(field->m.entry, field->m.editable);
    scr_cfg_on_value(
        field, [check](const std::string &value) { gtk_toggle_button_set_active(check, value == "1"); });
    ktl::connect(check, "toggled", field, [field, check] {
        scr_cfg_set_val(field, gtk_toggle_button_get_active(check) ? "1" : "0");
        scr_cfg_changed(field);
    });
    // Works through the button, so that its "toggled" handler stores the value. For an unknown
    // action false is returned, which scr_cfg_on_remote logs.
    scr_cfg_on_remote(field, item, REMOTE_TOGGLE, [check](int akt, cstr) {
        const bool is_known = akt == REMOTE_SET_ON || akt == REMOTE_SET_OFF;
        if (is_known)
            gtk_toggle_button_set_active(check, akt == REMOTE_SET_ON);
        return is_known;
    });
    return true;
}

bool fill_spin(ScrCfg *field, ktl_script_item_t &item) {
    const int min = ktl_script_get_int(item, "min", 0), given_max = ktl_script_get_int(item, "max", 0);
    // A "max" of 0 counts as none given.
    const int max = given_max ? given_max : largest;
    GtkSpinButton *spin = spin_button(item, min, max);
    // A typed number outside the limits is dropped in favour of the last valid one, not moved to
    // the nearest limit.
    gtk_spin_button_set_update_policy(spin, GTK_UPDATE_IF_VALID);
    scr_cfg_add(field, GTK_WIDGET(spin));
    gtk_widget_set_sensitive(field->m.entry, field->m.editable);
    gtk_widget_set_tooltip_text(
        field->m.entry,
        ktl::format("%s %d/%d", lingo_get_string("scr_cfg", "Spin button, min/max ="), min, max).c_str());
    // The spin button cuts a number to its limits: with max 100, "150" becomes 100. If it stood at
    // 100 already, no "value-changed" follows, so the value is read back here; otherwise the field
    // would keep "150".
    auto show = [field, spin](cstr text) {
        gtk_spin_button_set_value(spin, field_number(text));
        field->m.value = std::to_string(gtk_spin_button_get_value_as_int(spin)); // within its limits
    };
    scr_cfg_on_value(field, show);
    scr_cfg_on_remote(field, item, show);
    ktl::connect(spin, "value-changed", field, [field, spin] {
        scr_cfg_set_val(field, std::to_string(gtk_spin_button_get_value_as_int(spin)));
        scr_cfg_changed(field);
    });
    return true;
}

// Elements 11 and 12 add it to the counter; for 13 and 14 it is where the counter begins.
GtkWidget *start_spin(ScrCfg *field, const ktl_script_item_t &item) {
    const int element = ktl_script_get_int(item, "element", 0);
    // Other elements have no start number, and fill_counter has to cope with the null.
    if (element < 11 || element > 14)
        return nullptr;
    GtkSpinButton *spin = spin_button(item, -largest, largest);
    gtk_entry_set_width_chars(GTK_ENTRY(spin), 5);
    gtk_widget_set_tooltip_text(GTK_WIDGET(spin), element <= 12
                                                      ? lingo_get_string("scr_cfg", "Add to counter value")
                                                      : lingo_get_string("scr_cfg", "Counter start value"));
    // Bypasses scr_cfg_set_val, because value_start is kept apart from the counter's value.
    ktl::connect(spin, "value-changed", field, [field, spin] {
        field->m.value_start = gtk_spin_button_get_value_as_int(spin);
        scr_cfg_changed(field);
    });
    return GTK_WIDGET(spin);
}

// Shows three members of the field: value_on in the check mark, value_start in the spin button
// where there is one, and the value in an entry that the operator can't type in.
bool fill_counter(ScrCfg *field, ktl_script_item_t &item) {
    GtkWidget *on = gtk_check_button_new(), *start = start_spin(field, item), *number = gtk_entry_new();
    gtk_widget_set_tooltip_text(on, lingo_get_string("scr_cfg", "Counter on/off"));
    gtk_widget_set_tooltip_text(number, lingo_get_string("scr_cfg", "Counter value"));
    gtk_widget_set_sensitive(number, FALSE);
    gtk_entry_set_width_chars(GTK_ENTRY(number), 4);
    scr_cfg_add(field, ktl::row({on, start, ktl::grow(number)}));
    GtkRequisition check;
    gtk_widget_size_request(on, &check);
    // The check mark's width comes off "entry_x": 120 with a mark of 20 leaves 100. When nothing
    // is left, as with an "entry_x" of -1, the widgets keep their natural sizes.
    if (const int width = scr_cfg_size(field, item, "entry_x") - check.width; width > 0) {
        gtk_widget_set_size_request(number, start ? width / 2 * 2 : width, -1);
        if (start)
            gtk_widget_set_size_request(start, width / 3 * 2, -1);
    }

    // GTK needs valid UTF-8, which a text from a configuration or a remote command need not be.
    auto show_number = [number](cstr text) {
        gtk_entry_set_text(GTK_ENTRY(number), ktl::valid_utf8(text.view()).c_str());
    };
    // Setting the check mark can fire "toggled", whose handler calls this again. The second run
    // finds the mark in the wanted state, so it goes no deeper.
    auto show = [field, on, start, show_number] {
        show_number(field->m.value);
        if (start) {
            gtk_spin_button_set_value(GTK_SPIN_BUTTON(start), field->m.value_start);
            gtk_widget_set_sensitive(start, field->m.value_on);
        }
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(on), field->m.value_on);
    };
    ktl::connect(field, "cfg_value_changed", field, show);
    // A remote text is only displayed; the field's value stays, and the next show brings it back.
    scr_cfg_on_remote(field, item, show_number);
    ktl::connect(on, "toggled", field, [field, on, show] {
        field->m.value_on = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(on));
        // Run for the start number, which is sensitive only while the counter is on.
        show();
        scr_cfg_changed(field);
    });
    return true;
}

// The entry's editable flag is the state of the lock, and the click handler reads it back from
// there. The button is labelled with what the next click will do. A null colour restores that of
// the theme.
void lock_number(ScrCfg *field, bool locked) {
    GtkWidget *entry = field->m.entry;
    gtk_editable_set_editable(GTK_EDITABLE(entry), !locked);
    gtk_widget_modify_base(entry, GTK_STATE_NORMAL,
                           locked ? &gtk_rc_get_style(entry)->base[GTK_STATE_INSENSITIVE] : nullptr);
    gtk_button_set_label(GTK_BUTTON(field->m.button),
                         locked ? lingo_get_string("common", "Edit") : lingo_get_string("common", "Lock"));
}

// The entry and the button must both exist before lock_number, which uses them. The number begins
// locked, since a corrected one can change the shared counter when field_value_store runs, and so
// affect other jobs.
bool fill_job_counter(ScrCfg *field, ktl_script_item_t &item) {
    auto &m = field->m;
    scr_cfg_add_entry(field, item, tvk_int_str_entry_new(), [field](std::string text) {
        scr_cfg_set_val(field, text);
        scr_cfg_changed(field, false);
    });
    tvk_int_str_entry_set_policy(TVK_INT_STR_ENTRY(m.entry), TVK_INT_STR_ENTRY_DIGITS);
    m.button = scr_cfg_add(field, gtk_button_new());
    lock_number(field, true);
    // The present editable flag is passed as the new lock: an open entry is locked, a locked one
    // opened.
    ktl::connect(m.button, "clicked", field,
                 [field] { lock_number(field, gtk_editable_get_editable(GTK_EDITABLE(field->m.entry))); });
    gtk_widget_set_sensitive(m.entry, m.editable);
    // Where the field is not editable, the lock can't be opened either.
    gtk_widget_set_sensitive(m.button, m.editable);
    return true;
}

} // namespace

// read_attributes compares the element names "cfg_counter" and "cfg_job_counter", so renaming one
// here means changing it there too.
void ktl::register_number_fields() {
    scr_cfg_register<fill_check>("cfg_check", "ScrCfgCheck");
    scr_cfg_register<fill_spin>("cfg_spin", "ScrCfgSpin");
    scr_cfg_register<fill_counter>("cfg_counter", "ScrCfgCounter");
    scr_cfg_register<fill_job_counter>("cfg_job_counter", "ScrCfgJobCounter");
}
