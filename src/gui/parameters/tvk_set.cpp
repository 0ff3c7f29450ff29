/*
 * Shows one setting of a parameter set in the control that suits its type, and writes back what
 * the operator does with it. tvk_set_update looks up the entry, show_entry picks and fills the
 * control, and the control's signals end in choose, which writes, updates the set and shows the
 * result again. Filling a control raises the same signals, so a flag in the shared state tells the
 * two directions apart. Controls are built when first needed and then kept, so a setting whose
 * type changes switches between them.
 */
#include "gui/parameters/tvk_set.h"

#include "base/core/numbers.h"
#include "gui/parameters/par_binding.h"
#include "gui/parameters/settings_lingo.h"
#include "gui/parameters/tvk_par_combo.h"
#include "gui/parameters/value_dialog.h"
#include "gui/script/module.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <cmath>
#include <gdk/gdkkeysyms.h>

struct TvkSet {
    GtkHBox parent;
    struct state {
        tvk_set_options_t options;
        ktl::par_binding par;
        // Made at their first need; one of them is `current`.
        GtkWidget *slider, *combo, *text, *toggle, *current;
        std::vector<std::string> offered; // the values in the combo
        ktl::weak<> hide_parent;
        // Empty until the first update, so that this update applies the visibility whichever it
        // is.
        std::optional<bool> shown;
        bool showing;                // the controls are being set from the setting
        double slider_at;            // GTK tells of a value again that was set inside its signal
        std::optional<int> moved_to; // while a move of the slider goes through the update
    } m;
};

namespace {

TvkSet *as_set(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_set_get_type(), TvkSet);
}

// Callers must be ready for null, which they take as the setting not being there.
skv_par_entry_t *entry_of(const TvkSet *self) {
    return self->m.par.entry(self->m.options.setting, self->m.options.par_mode);
}

// A slider shows `value * factor + offset`.
struct slider_scale {
    double factor, offset;

    slider_scale(const tvk_set_options_t &options, const skv_par_entry_t &entry) {
        // Zero, infinity and NaN become 1, so that a missing or odd divisor neither divides by
        // zero here nor spoils the way back in value().
        auto usable = [](double number) { return std::isnormal(number) ? number : 1; };
        // Rests on the order of the enum: plain, divided and multiplied sliders have an offset,
        // percent and unit sliders do not.
        offset = options.mode <= TVK_SET_MULTIPLIED ? options.offset : 0;
        switch (options.mode) {
        case TVK_SET_DIVIDED:
            factor = 1 / usable(options.div);
            break;
        case TVK_SET_MULTIPLIED:
            factor = usable(options.multi);
            break;
        case TVK_SET_PERCENT:
            // Widened to double before the subtraction, so that a very wide range cannot overflow.
            // A range of a single value gives 0, for which usable() puts 1.
            factor = 100 / usable(double(entry.r.max) - entry.r.min);
            break;
        case TVK_SET_UNIT:
            factor = usable(calc_unit_to_unit(options.base_unit, options.unit, options.dpi, 1));
            break;
        default:
            factor = 1;
        }
    }
    double shown(double value) const { return value * factor + offset; }
    // The way back drops fractions. With a range of 0 to 255 in percent, 50 gives 50 * 255 / 100 =
    // 127.5 and so 127.
    double value(double shown) const { return whole((shown - offset) / factor); }

    // 0.29 * 100 is a little below 29.
    static double whole(double number) { return std::trunc(number + std::copysign(1e-6, number)); }
};

// Writes the operator's choice. The controls then show what the set holds, which may be something else.
void choose(TvkSet *self, GtkWidget *control, const std::string &value) {
    auto &m = self->m;
    if (m.showing || control != m.current)
        return;
    // Keeps the control alive through the update, whose observers may destroy it while its own
    // signal is still running.
    ktl::ref held(control);
    const skv_par_entry_t *entry = entry_of(self);
    // Copied before the write, because `picked` gets the old value after the entry has changed.
    const std::string before = entry ? entry->par : "";
    m.par.write(m.options.setting, value, m.options.par_mode);
    m.par.update();
    if (!m.par) // an observer may have destroyed the control, with which GTK is not done yet
        return ktl::post_to_main_thread([held] {});
    tvk_set_update(GTK_WIDGET(self));
    if (control != m.toggle)
        g_signal_emit_by_name(self, "parameter_changed", nullptr);
    // A value picked in the menu of tvk_set_new_menu_entry counts as well, since that passes the
    // combo as its control.
    if (control == m.combo && m.options.picked)
        m.options.picked(before);
}

void slider_moved(TvkSet *self) {
    auto &m = self->m;
    const skv_par_entry_t *entry = entry_of(self);
    double shown = gtk_range_get_value(GTK_RANGE(m.slider));
    // slider_at changes only when the move is a real one. During filling the test ends earlier,
    // and show_range stores the position itself.
    if (m.showing || !entry || std::exchange(m.slider_at, shown) == shown)
        return;
    double wanted = slider_scale(m.options, *entry).value(shown);
    // The slider's upper end lies beyond the maximum, so a typed number can give more than the
    // setting allows. It is clamped as a double, before the cast to int.
    int value = int(std::max<double>(std::min<double>(wanted, entry->r.max), entry->r.min));
    // A clamped value is not remembered, so show_range then puts the slider back to what the
    // setting holds.
    if (value == wanted)
        m.moved_to = value;
    choose(self, m.slider, std::to_string(value));
    m.moved_to.reset();
}

// `digit` is the key that asked for it, or -1.
void type_value(TvkSet *self, int digit) {
    auto &m = self->m;
    // The dialog runs its own loop, in which the slider may be destroyed, hence the weak pointer
    // and the test after it.
    ktl::weak slider(GTK_RANGE(m.slider));
    std::string text = digit >= 0 ? std::to_string(digit)
                                  : ktl::format_double(gtk_range_get_value(slider.get()), m.options.digits);
    auto number = ktl::ask_slider_value(GTK_WIDGET(self), m.options.setting, text, digit >= 0);
    // With values 0 to 1000 divided by 10 and a step of 1, the upper end is 100.1. The range would
    // stop at 99.1, but the adjustment takes a typed 100, which becomes 1000.
    if (number && slider) // not through the range, which stops a page short of the end
        gtk_adjustment_set_value(gtk_range_get_adjustment(slider.get()), *number);
}

GtkWidget *new_slider(TvkSet *self) {
    GtkWidget *slider = gtk_hscale_new(nullptr);
    gtk_range_set_update_policy(GTK_RANGE(slider), self->m.options.update_policy);
    gtk_scale_set_value_pos(GTK_SCALE(slider), GTK_POS_BOTTOM);
    ktl::connect(gtk_range_get_adjustment(GTK_RANGE(slider)), "value-changed", self,
                 [self] { slider_moved(self); });
    ktl::connect(slider, "button-press-event", self, [self](GdkEventButton *event) {
        // A double click also sends an event of type GDK_2BUTTON_PRESS, which must not ask again.
        // It is still swallowed below, like the other presses of this button.
        if (event->button == 3 && event->type == GDK_BUTTON_PRESS)
            type_value(self, -1);
        return event->button == 3;
    });
    ktl::connect(slider, "key-press-event", self, [self](GdkEventKey *event) {
        // This is -1 for a key that is no digit, so Return opens the dialog with the present value
        // and a digit opens it with that digit. Other keys, such as the arrows, go on to the
        // slider.
        int digit = g_unichar_digit_value(gdk_keyval_to_unicode(event->keyval));
        bool asks = digit >= 0 || event->keyval == GDK_Return;
        if (asks)
            type_value(self, digit);
        return asks;
    });
    return slider;
}

GtkWidget *new_combo(TvkSet *self) {
    GtkWidget *combo = tvk_par_combo_new();
    ktl::connect(combo, "par-changed", self, [self, combo] {
        if (auto value = tvk_par_combo_get_active_par(combo))
            choose(self, combo, *value);
    });
    return combo;
}

GtkWidget *new_text(TvkSet *self) {
    GtkWidget *text = gtk_entry_new();
    gtk_entry_set_width_chars(GTK_ENTRY(text), 4);
    // Refuses the whole insertion, so pasting "a+b" adds nothing. Text that comes from the set
    // passes unchecked, since it has to be shown as it is. A negative length means that the text
    // ends at its null.
    ktl::connect(text, "insert-text", self, [self, text](const char *inserted, int length) {
        std::string_view added(inserted, length < 0 ? std::strlen(inserted) : length);
        // These would begin another setting in a parameter string.
        if (!self->m.showing && added.find_first_of("+\r\n") != added.npos)
            g_signal_stop_emission_by_name(text, "insert-text");
    });
    ktl::connect(text, "changed", self,
                 [self, text] { choose(self, text, gtk_entry_get_text(GTK_ENTRY(text))); });
    return text;
}

GtkWidget *new_toggle(TvkSet *self) {
    const auto &options = self->m.options;
    GtkWidget *toggle = ktl::tool_toggle(options.icon, options.tip);
    // `options` refers to the widget's own state and not to a local, so the handler may use it
    // after this function has returned. The two values are read at the click.
    ktl::connect(toggle, "toggled", self, [self, toggle, &options] {
        bool on = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(toggle));
        choose(self, toggle, on ? options.toggle_on : options.toggle_off);
    });
    return toggle;
}

// Makes this control the one that is shown.
GtkWidget *use(TvkSet *self, GtkWidget *&control, GtkWidget *(*make)(TvkSet *)) {
    auto &m = self->m;
    if (!control) {
        control = make(self);
        ktl::ignore_wheel(control);
        if (!m.options.tip.empty())
            gtk_widget_set_tooltip_text(control, m.options.tip.c_str());
        ktl::pack(GTK_WIDGET(self), {ktl::grow(ktl::own_height(control))});
    }
    if (control != m.current) {
        if (m.current)
            ktl::set_shown(gtk_widget_get_parent(m.current), false);
        ktl::set_shown(gtk_widget_get_parent(control), true);
        m.current = control;
    }
    return control;
}

void show_range(TvkSet *self, const skv_par_entry_t &entry) {
    auto &m = self->m;
    GtkWidget *slider = use(self, m.slider, new_slider);
    GtkAdjustment *adjustment = gtk_range_get_adjustment(GTK_RANGE(slider));
    slider_scale scale(m.options, entry);
    bool percent = m.options.mode == TVK_SET_PERCENT;
    double lower = percent ? 0 : scale.shown(entry.r.min);
    // A GTK range stops one page before its upper end, and the page is one step here. A plain
    // range of 0 to 100 thus ends at 101 for the slider to reach 100.
    double upper = percent ? 101 : scale.shown(entry.r.max + 1.0);
    double value = percent ? scale.whole(scale.shown(entry.r.val)) : scale.shown(entry.r.val);
    double step = m.options.step;

    gtk_scale_set_digits(GTK_SCALE(slider), m.options.digits);
    // Bounds and value are set together, since the old bounds could cut off the new value.
    if (lower != gtk_adjustment_get_lower(adjustment) || upper != gtk_adjustment_get_upper(adjustment)
        || step != gtk_adjustment_get_page_size(adjustment))
        gtk_adjustment_configure(adjustment, value, lower, upper, step, step, step);
    // In percent of 0 to 255, a move to 50 writes 127, which would be shown as 49. While that move
    // is being handled the slider stays at 50.
    if (m.moved_to != entry.r.val) // else it would jump under the pointer
        gtk_adjustment_set_value(adjustment, value);
    // Read back rather than taken from `value`, because the slider may have been left where the
    // operator put it.
    m.slider_at = gtk_adjustment_get_value(adjustment);
}

std::string shown_value(const TvkSet *self, const std::string &value) {
    const tvk_set_options_t &options = self->m.options;
    return options.native ? value : settings_lingo_get_short(options.setting, value);
}

void show_values(TvkSet *self, const skv_par_entry_t &entry) {
    auto &m = self->m;
    GtkWidget *combo = use(self, m.combo, new_combo);
    std::vector<std::string> offered;
    for (const skv_par_enum_t &value : entry.e.list)
        if (value.visible)
            offered.push_back(value.par);
    // An unchanged list keeps its entries, so the update that follows a choice only sets the
    // active one.
    if (offered != m.offered) {
        m.offered = std::move(offered);
        tvk_par_combo_clear(combo);
        for (const std::string &value : m.offered)
            tvk_par_combo_add(combo, shown_value(self, value), value);
    }
    tvk_par_combo_set_active_par(combo, entry.par);
}

void show_toggle(TvkSet *self, const skv_par_entry_t &entry) {
    auto &m = self->m;
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(use(self, m.toggle, new_toggle)),
                                 entry.par == m.options.toggle_on);
}

void show_text(TvkSet *self, const skv_par_entry_t &entry) {
    // GTK accepts only UTF-8 here. It leaves an entry alone whose text is the same already, so the
    // cursor stays in place while the operator types.
    gtk_entry_set_text(GTK_ENTRY(use(self, self->m.text, new_text)), ktl::valid_utf8(entry.par).c_str());
}

void show_entry(TvkSet *self, skv_par_entry_t &entry) {
    constexpr int HAS_CONTROL = 0x10; // makes it one of the settings that templates store
    static constexpr std::pair<std::string_view, int> units[] = {
        {"pixel", UNIT_PIXEL}, {"inch", UNIT_INCH}, {"mil", UNIT_MIL}, {"cm", UNIT_CM}, {"mm", UNIT_MM}};
    auto &m = self->m;
    // Up while the controls are filled, so that the signals this raises write nothing back.
    ktl::raised showing(m.showing);
    entry.flags |= HAS_CONTROL;
    // A setting whose value names a unit, such as "mm", switches the slider to it. This has to
    // precede show_range, which takes scale, digits and step from the options.
    for (auto [name, unit] : units)
        if (m.options.mode == TVK_SET_UNIT && entry.par == name)
            tvk_set_set_unit(GTK_WIDGET(self), unit);

    // The order decides when several types are active: a range wins over a list, and a list over a
    // text.
    if (entry.typ_active & SKV_PAR_RANGE)
        show_range(self, entry);
    else if (entry.typ_active & SKV_PAR_ENUM && !m.options.icon.empty() && entry.e.list.size() == 2)
        show_toggle(self, entry);
    else if (entry.typ_active & SKV_PAR_ENUM)
        show_values(self, entry);
    else if (entry.typ_active & SKV_PAR_STRING)
        show_text(self, entry);

    // With no value on offer there is nothing to choose, whatever the entry would permit.
    if (m.current && m.current == m.combo && m.offered.empty())
        gtk_widget_set_sensitive(m.current, FALSE);
    else if (m.current)
        tvk_settings_check_sensitive(m.current, entry);
}

// Inches get 2 digits and a step of 0.01, centimetres 1 digit and 0.1, the others whole steps of
// 1.
void take_steps_from_unit(tvk_set_options_t &options) {
    options.digits = options.unit == UNIT_INCH ? 2 : options.unit == UNIT_CM ? 1 : 0;
    options.step = std::pow(10, -options.digits);
}

} // namespace

static void tvk_set_init(TvkSet *self) {
    GtkWidget *widget = GTK_WIDGET(self);
    gtk_box_set_homogeneous(GTK_BOX(self), TRUE); // the control fills the least width too
    self->m.par.attach(widget, [widget] { tvk_set_update(widget); });
}

GType tvk_set_get_type() {
    return ktl::widget_type<TvkSet, tvk_set_init>(GTK_TYPE_HBOX, "TvkSet", [](gpointer klass) {
        ktl::add_signals(klass, {"parameter_changed"}, G_TYPE_POINTER);
    });
}

GtkWidget *tvk_set_new(tvk_set_options_t options) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_set_get_type(), nullptr));
    // For pixels the caller's own step and digits stay in force.
    if (options.unit != UNIT_PIXEL)
        take_steps_from_unit(options);
    ktl::set_min_width(widget, options.width);
    gtk_widget_set_size_request(widget, -1, std::max(options.height, -1));
    as_set(widget)->m.options = std::move(options);
    // Nothing is bound yet, so this hides the control until a set that has the setting arrives.
    tvk_set_update(widget);
    return widget;
}

void tvk_set_set_unit(GtkWidget *set, int unit) {
    auto &options = as_set(set)->m.options;
    if (std::exchange(options.unit, unit) != unit)
        take_steps_from_unit(options);
}

void tvk_set_set_dpi(GtkWidget *set, int dpi) {
    as_set(set)->m.options.dpi = dpi;
}

void tvk_set_set_hide_parent(GtkWidget *set, GtkWidget *parent) {
    auto &m = as_set(set)->m;
    m.hide_parent = parent;
    // Forgets the last visibility, so that the update applies it to the new parent even if it has
    // not changed.
    m.shown.reset();
    tvk_set_update(set);
}

void tvk_set_signal_settings_init(GtkWidget *set, int slot) {
    ktl_script_signal_add(set, "signal-script-settings-init",
                          [set, slot] { tvk_set_skv_par(set, script_module_get_skv_par(slot)); });
}

void tvk_set_skv_par(GtkWidget *set, std::shared_ptr<skv_par_t> par) {
    as_set(set)->m.par.bind(std::move(par));
    tvk_set_update(set);
}

void tvk_set_update(GtkWidget *set) {
    TvkSet *self = as_set(set);
    auto &m = self->m;
    if (skv_par_entry_t *entry = entry_of(self))
        show_entry(self, *entry);
    bool shown = tvk_set_get_visible(set);
    // Touches the visibility only when it changes. Between changes, widgets that other code has
    // hidden or shown stay as they are.
    if (std::exchange(m.shown, shown) == shown)
        return;
    ktl::set_shown(set, shown);
    if (m.hide_parent)
        ktl::set_shown(m.hide_parent.get(), shown);
}

// The item is a snapshot: the label, the values and the mark are those of this moment. A setting
// shown as a toggle or a text gets an item that cannot be used.
GtkWidget *tvk_set_new_menu_entry(GtkWidget *set) {
    TvkSet *self = as_set(set);
    auto &m = self->m;
    std::string name = settings_lingo_get_short(m.options.setting, nullptr);
    const bool is_slider = m.current && m.current == m.slider, is_combo = m.current && m.current == m.combo;
    if (is_slider)
        name +=
            ": " + ktl::format_double(gtk_range_get_value(GTK_RANGE(m.slider)), m.options.digits) + " ...";
    GtkWidget *item = gtk_menu_item_new_with_label(name.c_str());
    gtk_widget_set_sensitive(item, (is_slider || is_combo) && gtk_widget_get_sensitive(m.current));
    if (is_slider)
        ktl::connect(item, "activate", set, [self] { type_value(self, -1); });
    if (!is_combo)
        return item;

    GtkWidget *menu = gtk_menu_new();
    const std::optional<std::string> now = tvk_par_combo_get_active_par(m.combo);
    for (const std::string &value : m.offered) {
        GtkWidget *choice = gtk_check_menu_item_new_with_label(shown_value(self, value).c_str());
        gtk_check_menu_item_set_draw_as_radio(GTK_CHECK_MENU_ITEM(choice), TRUE);
        // Must come before the connection below, because setting the mark emits "activate" and
        // would write the value.
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(choice), value == now);
        ktl::connect(choice, "activate", set, [self, value] { choose(self, self->m.combo, value); });
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), choice);
    }
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), menu);
    return item;
}

bool tvk_set_get_visible(GtkWidget *set) {
    const skv_par_entry_t *entry = entry_of(as_set(set));
    return entry && entry->modes & as_set(set)->m.par.get()->mode_active;
}

// Only a combo that is in use can match; sliders, toggles and texts give false.
bool tvk_set_search(GtkWidget *set, cstr text) {
    auto &m = as_set(set)->m;
    return m.combo && m.current == m.combo && tvk_par_combo_search(m.combo, text);
}
