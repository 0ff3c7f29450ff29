/*
 * Keeps a widget and its named signal in step, in both directions. A click sends the signal or
 * runs a program, if the user has the right; updates from the signal's registry make the widget
 * insensitive, hide it or switch it. In a toggle both directions meet in the "active" property, so
 * `locked_` marks the changes made from here and keeps them from being sent again. A peer's
 * request takes the same path as a click, but later, from the main loop.
 */
#include "gui/script/signal_control.h"

#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

namespace ktl {

// The record hangs on the widget as object data and is deleted when the widget is finalized. That
// comes after "destroy", so the handlers below can still use it.
signal_control &signal_control::of(GtkWidget *widget) {
    static const GQuark key = g_quark_from_static_string("ktl-signal-control");
    if (gpointer known = g_object_get_qdata(G_OBJECT(widget), key))
        return *static_cast<signal_control *>(known);
    auto *control = new signal_control(widget);
    g_object_set_qdata_full(G_OBJECT(widget), key, control,
                            [](gpointer ended) { delete static_cast<signal_control *>(ended); });
    return *control;
}

signal_control::signal_control(GtkWidget *widget) : widget_(widget) {
    // Showing a parent with all its children would bring a hidden widget back, so each "show" is
    // checked and undone where needed.
    connect(widget, "show", widget, [this] {
        if (must_stay_hidden())
            gtk_widget_hide(widget_);
    });
    // Others may hold references long after this, so the remote id and the program are given up
    // here and not at the record's end.
    connect(widget, "destroy", widget, [this] {
        set_remote(nullptr, 0, nullptr);
        if (program_)
            signal_hotkey_free(program_);
    });
}

void signal_control::set_signal(cstr signal) {
    if (signal.empty())
        return;
    // Needs the old name, so it comes before `signal_` is overwritten.
    if (!signal_.empty())
        ktl_script_signal_rem_widget(widget_, signal_);
    signal_ = signal.str();
    usable_ = false; // a name without properties gets no first update
    apply_sensitivity();
    ktl_script_signal_add_widget(widget_, signal_, SIGNAL_UPDATE_SENSITIVE,
                                 [this](const script_signal_update_t &update) { follow(update.entry); });
    // The name is set by make_toggle, which therefore has to run first; otherwise the widget would
    // never follow the signal's value.
    if (update_name_) {
        ktl_script_signal_add_widget(widget_, signal_, SIGNAL_UPDATE_VALUE,
                                     [this](const script_signal_update_t &update) { take_value(update); });
        if (ktl_script_signal_is_on(signal_)) // a mode outlasts the menu that shows it
            show_value(true);
    }
    if (must_stay_hidden())
        gtk_widget_hide(widget_);
}

// True only lifts the ban: the widget appears at the next show or, with hide_instead_insensitive,
// at the next update.
void signal_control::set_visible(bool visible) {
    visible_ = visible;
    if (!visible)
        gtk_widget_hide(widget_);
}

// A widget without a signal needs no right, so a button that has just a program can run it.
bool signal_control::has_right() const {
    return signal_.empty() || modes_may_send(signal_);
}

// A recording bars the widget without hiding it: with usable_ and barred_ both true it stays
// visible, but insensitive.
bool signal_control::must_stay_hidden() const {
    bool switched_off = !signal_.empty() && !script_signal_get_properties(signal_).active;
    return !visible_ || switched_off || (hide_instead_insensitive && !usable_);
}

void signal_control::follow(const script_signal_entry_t &entry) {
    usable_ = entry.usable();
    barred_ = entry.barred_by_recording();
    apply_sensitivity();
    if (hide_instead_insensitive)
        gtk_widget_set_visible(widget_, !must_stay_hidden());
}

void signal_control::apply_sensitivity() {
    gtk_widget_set_sensitive(widget_, usable_ && !barred_);
}

void signal_control::read_action(const ktl_script_item_t &item) {
    msg_ = cstr(ktl_script_get_str(item, "msg")).not_empty();
    program_text_ = cstr(ktl_script_get_str(item, "signal_prg")).not_empty();
}

// A program takes precedence over the signal, whose name then still decides about right and
// sensitivity.
void signal_control::fire() {
    if (!has_right()) {
        LogPrint(1, "INFO: no right to send >%s<\n", signal_.c_str());
    } else if (program_text_) {
        if (!program_) {
            program_ = signal_hotkey_new("Hotkey");
            signal_hotkey_parse_str(*program_, program_text_);
        }
        if (!signal_hotkey_scans_again(*program_))
            signal_hotkey_thread_start(program_);
    } else if (!signal_.empty()) {
        ktl_script_signal_send(signal_, msg_, {.src = widget_});
    }
}

// The pointer is kept, not the text, so pass a string literal.
void signal_control::make_toggle(const char *update_name) {
    update_name_ = update_name;
    connect(widget_, "toggled", widget_, [this] { toggled(); });
}

bool signal_control::is_on() const {
    gboolean on = FALSE;
    g_object_get(widget_, "active", &on, nullptr);
    return on;
}

void signal_control::switch_to(bool on) {
    g_object_set(widget_, "active", gboolean(on), nullptr);
}

void signal_control::toggled() {
    if (signal_.empty() || locked_)
        return;
    // switch_to() raises "toggled" again; the lock ends that inner call at once.
    locked_ = true;
    if (!has_right()) {
        switch_to(!is_on());
    } else {
        // A click on an active radio button has just switched it off. It is switched on again and
        // sends "1", so a radio button repeats "1" and sends no "0".
        if (radio)
            switch_to(true);
        bool on = is_on();
        LogPrint(1, "scr_button_toggled: >%s< %s\n", signal_.c_str(), on ? "on" : "off");
        ktl_script_signal_send(signal_, on ? "1" : "0", {.src = widget_});
        // A handler may have changed the state during the send, so it is read again. If the peer
        // asked for on and a handler refused, `on` is true but is_on() is false, and the peer is
        // told "off".
        const bool peer_knows = remote_locked_ && is_on() == on;
        if (!radio && !peer_knows && !remote_.empty())
            remote_send("set toggle \"" + lex_esc_str(remote_) + (is_on() ? "\" on;" : "\" off;"));
    }
    locked_ = false;
}

// Also in the middle of its own click: a handler that refuses the click answers with the value that holds.
void signal_control::take_value(const script_signal_update_t &update) {
    LogPrint(1, "%s: %s\n", update_name_, update.on() ? "on" : "off");
    show_value(update.on());
    follow(update.entry);
}

// Without sending the signal.
void signal_control::show_value(bool on) {
    // An update can arrive while toggled() is still sending. Restoring the earlier value, instead
    // of false, keeps the outer lock in force.
    const bool was_locked = std::exchange(locked_, true);
    switch_to(on);
    locked_ = was_locked;
}

void signal_control::set_remote(cstr id, int typ, remote_func set, const char *get_line) {
    if (!remote_.empty())
        ktl_remote_ctrl_rem_obj(widget_);
    remote_ = id.str();
    if (remote_.empty())
        return;
    // The widget may be gone when the main loop gets to the request, hence the weak pointer. The
    // reference taken there keeps it alive while `set` runs, even if a dialog in it ends with the
    // widget's destruction.
    auto queue = [set, widget = weak(widget_)](void *, int request, cstr) {
        post_to_main_thread([=] {
            if (widget)
                set(ref<GtkWidget>::adopt(GTK_WIDGET(g_object_ref(widget.get()))).get(), request);
        });
        return std::optional<std::string>();
    };
    // Holds `get_line` as a bare pointer, which has to stay valid as long as the widget is
    // registered.
    auto get = [get_line](void *, int) {
        if (get_line)
            std::puts(get_line);
        return std::optional<std::string>();
    };
    ktl_remote_ctrl_add_obj(remote_, typ, widget_, queue, get);
}

// Other requests are ignored. If the widget already has the wanted state, GTK raises no "toggled"
// and nothing is sent.
void signal_control::toggle_for_peer(int request) {
    if (request != REMOTE_SET_ON && request != REMOTE_SET_OFF)
        return;
    remote_locked_ = true;
    switch_to(request == REMOTE_SET_ON);
    remote_locked_ = false;
}

} // namespace ktl
