/*
 * Builds push, toggle and radio buttons, both as GTK subclasses and as elements of the script
 * language. Push and toggle buttons leave sending to the signal_control of their widget, while a
 * radio button sends from its own toggled handler, because one click there changes two members. A
 * script builder first lets build_button attach and dress the widget, then binds the signal and
 * the remote or group settings. The setters further down reach the same signal_control for code
 * that makes its buttons by hand.
 */
#include "gui/script/scr_button.h"

#include "gui/script/builder_helpers.h"
#include "gui/script/signal_control.h"
#include "gui/signals/button_id.h"
#include "gui/signals/signal_help.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/widget.h"

using ktl::signal_control;

// What the first two know is in their signal_control.
struct ScrButton {
    // Must stay first: GObject treats a pointer to the instance as a pointer to its parent, here
    // and in the two structs below.
    GtkButton parent;
    struct {
    } m;
};
struct ScrToggleButton {
    GtkToggleButton parent;
    struct {
    } m;
};
struct ScrRadioButton {
    GtkRadioButton parent;
    struct {
        // While this is empty, toggling is noted in active but sent to nobody.
        std::string signal;
        bool active = false; // as its signal was last told
        // Set while a send and its possible undoing run, so that the toggles these cause are not
        // sent in turn.
        bool locked = false;
        ktl::weak<GtkToggleButton> before; // the member that was on until this one was chosen
    } m;
};

namespace {

// The container is not known during instance init, so the toolbar check waits for parent-set. GTK
// emits that on removal as well; the parent is then null and the type check simply fails.
GtkWidget *init_button(gpointer self) {
    GtkWidget *widget = GTK_WIDGET(self);
    ktl::connect(widget, "parent-set", widget, [widget] {
        if (GTK_IS_TOOL_ITEM(gtk_widget_get_parent(widget)))
            g_object_set(widget, "relief", GTK_RELIEF_NONE, "focus-on-click", FALSE, nullptr);
    });
    return widget;
}

// An underscore in the label marks the mnemonic: "_Save" shows as Save and answers to Alt+S. The
// new widget carries a floating reference, which the container it is packed into takes over.
GtkWidget *new_button(GType type) {
    return GTK_WIDGET(g_object_new(type, "use-underline", TRUE, nullptr));
}

// Null leaves the button with the picture it has.
void set_image(GtkWidget *button, GtkWidget *image) {
    if (!image)
        return;
    gtk_button_set_image_position(GTK_BUTTON(button), GTK_POS_TOP);
    gtk_button_set_image(GTK_BUTTON(button), image);
    gtk_widget_show(image); // also where the desktop's settings ask for buttons without pictures
}

// Emits "clicked", so a remote request takes the same path as the mouse. The requested value is
// ignored: "on" and "off" both give one click.
void click_for_peer(GtkWidget *button, int) {
    std::puts("scr_button_set: entry");
    gtk_button_clicked(GTK_BUTTON(button));
    std::puts("scr_button_set: exit");
}

// The cast only warns about a wrong type and hands the pointer on, so a member of unknown type has
// to be checked first, as radio_toggled does.
ScrRadioButton *as_radio(gpointer widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, scr_radio_button_get_type(), ScrRadioButton);
}

// GTK toggles two members a click, first the one that goes off. A handler that fails undoes the click.
void radio_toggled(ScrRadioButton *self) {
    // Suppose A is on and B is clicked. A's handler runs first, finds B already active and notes A
    // in B's before; then it sends "0". B's handler follows and sends "1". If that fails, B's
    // before leads back to A, which is switched on again.
    auto &m = self->m;
    auto *toggle = GTK_TOGGLE_BUTTON(self);
    bool on = gtk_toggle_button_get_active(toggle);
    // Runs only for the member that goes off. The group is GTK's and may hold plain radio buttons,
    // which have no place for before.
    for (GSList *member = gtk_radio_button_get_group(&self->parent); member && !on; member = member->next)
        if (gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(member->data))
            && G_TYPE_CHECK_INSTANCE_TYPE(member->data, scr_radio_button_get_type()))
            as_radio(member->data)->m.before = toggle;
    // The new state is noted even when nothing is sent. If A's "0" fails and A is switched on
    // again, B's handler still runs, but finds B off as it was last told, and sends nothing.
    if (std::exchange(m.active, on) == on || m.locked || m.signal.empty())
        return;

    m.locked = true;
    // A failed "1" goes back to the earlier member, a failed "0" to this button itself. The
    // reference is weak because the handlers of the signal may destroy the button; without one
    // there is nothing to undo.
    ktl::weak back(on ? m.before.get() : toggle);
    if (ktl_script_signal_send(m.signal, on ? "1" : "0",
                               {.src = GTK_WIDGET(self), .user_data = GINT_TO_POINTER(on)})
        && back)
        gtk_toggle_button_set_active(back.get(), TRUE);
    m.locked = false;
}

// What the three elements have alike. Null when it cannot be added.
GtkWidget *build_button(ktl_script_item_t &item, GtkWidget *parent, GtkWidget *button, cstr icon_of_signal) {
    // Comes before all else, so a button that cannot be added gets no tooltip, label or picture,
    // and the builders return before they bind a signal.
    if (!ktl_script_attach(*item.script, item, parent, button, item.element))
        return nullptr;
    ktl_script_check_set_tooltip(item);
    if (auto label = ktl::shown_text(item, "label"))
        scr_button_set_label(button, label);
    set_image(button, ktl_script_get_icon_image(item, icon_of_signal));
    return button;
}

// Works on item.widget, so it has to follow build_button. The control is returned so that the push
// button can add its action and remote id, and the toggle button its radio flag.
signal_control &bind_button(const ktl_script_item_t &item, cstr signal) {
    auto &control = signal_control::of(item.widget);
    control.hide_instead_insensitive = ktl_script_get_int(item, "hide_instead_insensitive", 0);
    control.set_signal(signal);
    ktl_script_check_add_key(item, signal);
    return control;
}

GtkWidget *tvk_button_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *button = build_button(item, parent, scr_button_new(), nullptr);
    if (!button)
        return nullptr;
    const auto signal = ktl_script_get_str(item, "signal");
    // build_button has already applied a tooltip from the script. The signal's own tip only fills
    // the gap and never replaces it.
    if (!gtk_widget_get_has_tooltip(button))
        if (const std::string tip = signal_tip(nullptr, signal); !tip.empty())
            gtk_widget_set_tooltip_text(button, tip.c_str());
    auto &control = bind_button(item, signal);
    control.read_action(item);
    control.set_remote(ktl_script_get_str(item, "remote"), REMOTE_BUTTON, click_for_peer, "scr_button_get");
    // Only a button with a non-empty id is entered.
    if (std::string id = ktl_script_get_str(item, "button_id", ""); !id.empty())
        ktl_script_button_id_add(id, button);
    return button;
}

GtkWidget *tvk_toggle_button_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    std::string signal = ktl_script_get_str(item, "signal", "");
    GtkWidget *button = build_button(item, parent, scr_toggle_button_new(), signal);
    if (!button)
        return nullptr;
    // Either source is enough: with "radio" 0 or absent, a signal of type SIGNAL_TYP_RADIO still
    // makes the button one choice of a group.
    bind_button(item, signal).radio =
        ktl_script_get_int(item, "radio", 0) || script_signal_get_properties(signal).typ == SIGNAL_TYP_RADIO;
    scr_toggle_button_set_remote(button, ktl_script_get_str(item, "remote"));
    return button;
}

// The variable leads to the group's latest member rather than to GTK's list, which goes with the buttons
// while the script stays and may be built again.
void join_group(ktl_script_t &script, ktl_script_item_t &item, const std::string &group) {
    using member = ktl::weak<GtkRadioButton>;
    constexpr const char *type = "radio-group-t";
    auto *button = GTK_RADIO_BUTTON(item.widget);
    // The first member finds no variable and keeps the group GTK gave it. The second finds the
    // first and joins it, the third finds the second. After a rebuild the weak reference is empty,
    // so a new group begins.
    if (auto *latest = static_cast<member *>(ktl_script_var_get(&script, type, group)); latest && *latest)
        gtk_radio_button_set_group(button, gtk_radio_button_get_group(latest->get()));
    if (ktl_script_var_check(script, type, group))
        ktl_script_var_add(script, type, group);
    // The item owns the reference and the variable only points to it. The lookup above must come
    // first, because in a rebuilt group of one the variable still points to the object that this
    // line frees.
    item.data = std::make_shared<member>(button);
    ktl_script_var_set(&script, type, group, item.data.get());
}

GtkWidget *tvk_radio_button_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    std::string signal = ktl_script_get_str(item, "signal", "");
    GtkWidget *button = build_button(item, parent, scr_radio_button_new(), signal);
    if (!button)
        return nullptr;
    auto *toggle = GTK_TOGGLE_BUTTON(button);
    // Draws it as an ordinary button that stays pressed, without the round indicator.
    gtk_toggle_button_set_mode(toggle, FALSE);
    if (std::string group = ktl_script_get_str(item, "group", ""); !group.empty())
        join_group(script, item, group);
    gtk_toggle_button_set_active(toggle, ktl_script_get_int(item, "active", 0) != 0);
    // Read back instead of taken from the script: a lone radio button starts active and GTK
    // refuses to switch off the only active member. With "active" 0, the first of a group
    // therefore stays on.
    as_radio(button)->m.active = gtk_toggle_button_get_active(toggle);
    // Set only after the initial state, so that radio_toggled finds no signal and this button does
    // not send the state it was built with.
    as_radio(button)->m.signal = signal;
    signal_control::of(button).set_signal(signal);
    return button;
}

} // namespace

// The handler keeps a reference to the control, which therefore has to last as long as the button.
static void scr_button_init(ScrButton *self) {
    auto &control = signal_control::of(init_button(self));
    ktl::connect(self, "clicked", self, [&control] { control.fire(); });
}

GType scr_button_get_type() {
    return ktl::widget_type<ScrButton, scr_button_init>(GTK_TYPE_BUTTON, "ScrButton");
}

static void scr_toggle_button_init(ScrToggleButton *self) {
    signal_control::of(init_button(self)).make_toggle("scr_toggle_button_update");
}

GType scr_toggle_button_get_type() {
    return ktl::widget_type<ScrToggleButton, scr_toggle_button_init>(GTK_TYPE_TOGGLE_BUTTON,
                                                                     "ScrToggleButton");
}

// Connected before any signal is known; radio_toggled stays silent until the builder enters one.
static void scr_radio_button_init(ScrRadioButton *self) {
    init_button(self);
    ktl::connect(self, "toggled", self, [self] { radio_toggled(self); });
}

GType scr_radio_button_get_type() {
    return ktl::widget_type<ScrRadioButton, scr_radio_button_init>(GTK_TYPE_RADIO_BUTTON, "ScrRadioButton");
}

GtkWidget *scr_button_new() {
    return new_button(scr_button_get_type());
}

void scr_button_set_signal(GtkWidget *button, cstr signal) {
    signal_control::of(button).set_signal(signal);
}

void scr_button_set_remote(GtkWidget *button, cstr remote) {
    // As a toggle: the scanners' panels send "on" or "off", and either one clicks it.
    signal_control::of(button).set_remote(remote, REMOTE_TOGGLE, click_for_peer, "scr_button_get");
}

void scr_button_set_icon(GtkWidget *button, cstr icon) {
    set_image(button, icon_get(icon));
}

// Null instead of an empty text, so that GTK makes no label at all and a picture stands alone.
void scr_button_set_label(GtkWidget *button, cstr label) {
    gtk_button_set_label(GTK_BUTTON(button), label.empty() ? nullptr : label.c_str());
}

void scr_button_set_visible(GtkWidget *button, int visible) {
    signal_control::of(button).set_visible(visible);
}

GtkWidget *scr_toggle_button_new() {
    return new_button(scr_toggle_button_get_type());
}

// Unlike the push button, the toggle passes the requested value on, so the control can compare it
// with the present state.
void scr_toggle_button_set_remote(GtkWidget *button, cstr remote) {
    signal_control::of(button).set_remote(remote, REMOTE_TOGGLE, [](GtkWidget *toggle, int request) {
        signal_control::of(toggle).toggle_for_peer(request);
    });
}

void scr_toggle_button_set_radio(GtkWidget *button, int radio) {
    signal_control::of(button).radio = radio;
}

GtkWidget *scr_radio_button_new() {
    return new_button(scr_radio_button_get_type());
}

// The builders are local to this file, so scripts reach them only through these entries.
void ktl::register_button_elements() {
    ktl_script_register_element("button", tvk_button_script, "scr_button_script");
    ktl_script_register_element("toggle_button", tvk_toggle_button_script);
    ktl_script_register_element("radio_button", tvk_radio_button_script);
}
