// What ties a button, a tool button or a menu entry to its signal. Private to this folder.
//
// A signal may well destroy the widget that sent it. The record therefore ends only with the widget's last
// reference, and every handler holds one.
#pragma once

#include "base/net/remote_ctrl.h"
#include "gui/script/item.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey.h"

namespace ktl {

class signal_control {
public:
    // The widget's record, made at the first call.
    static signal_control &of(GtkWidget *widget);

    // The widget stands for this signal from now on, in place of an earlier one: it follows its sensitivity,
    // and stays hidden while the signal is switched off. Nothing happens without a name.
    void set_signal(cstr signal);
    // False hides it, whoever shows it later.
    void set_visible(bool visible);

    // For a click: runs the program, else sends the signal with the message.
    void fire();
    // Takes "msg" and "signal_prg".
    void read_action(const ktl_script_item_t &item);

    // For a widget with an "active" property, before set_signal: it sends "1" and "0" when it is toggled and
    // takes them as value updates, which it logs under that name.
    void make_toggle(const char *update_name);

    // Offers the widget to remote control, in place of an earlier id; none withdraws it. The peer is answered
    // at once, and `set` runs afterwards from the main loop, since it may wait in a dialog.
    using remote_func = void (*)(GtkWidget *widget, int request);
    void set_remote(cstr id, int typ, remote_func set, const char *get_line = nullptr);
    // A peer's request for on or off, which is not told back to it.
    void toggle_for_peer(int request);

    bool radio = false; // a click never switches it off
    bool hide_instead_insensitive = false;

private:
    explicit signal_control(GtkWidget *widget);

    bool has_right() const;
    bool must_stay_hidden() const;
    void follow(const script_signal_entry_t &entry);
    void apply_sensitivity();
    bool is_on() const;
    void switch_to(bool on);
    void toggled();
    void take_value(const script_signal_update_t &update);
    void show_value(bool on);

    GtkWidget *widget_;
    std::string signal_, remote_;
    std::optional<std::string> msg_, program_text_;
    std::shared_ptr<signal_hotkey_t> program_; // compiled at the first click
    const char *update_name_ = nullptr;        // set for a toggle
    bool visible_ = true;
    bool usable_ = true, barred_ = false; // as the registry last said
    bool locked_ = false;                 // it changes its own state: no echo
    bool remote_locked_ = false;          // the peer changes it
};

} // namespace ktl
