// The command bus: modules handle named signals, anybody sends them, and the widgets that stand for a signal
// follow its sensitivity, its value and the state of the program.
//
//     ktl_script_signal_add(self, "signal-ktl-exit", [self] { close_job(self); });
//     ktl_script_signal_add(self, "signal-open-url", [](cstr msg) { return open_url(msg); });
//     ktl_script_signal_add_widget(button, "signal-ktl-single-scan");
//     ktl_script_signal_send("signal-img-mng-goto-image", "pos=12", {.src = button});
//
// The registry belongs to the GTK thread, where all handlers run, so it has no lock that could be waited for.
// Sending, updating and setting the sensitivity work from any thread: they hand over and wait. Handlers and
// bindings end by themselves when their widget is destroyed, and may change the registry as they like.
#pragma once

#include "base/core/cstr.h"
#include "gui/signals/signal_properties.h"

#include <concepts>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <gtk/gtk.h>
#include <string>
#include <type_traits>
#include <vector>

// A GUI script. Here it is only an address that narrows a send down to the handlers added with it.
struct ktl_script_t;

enum : std::uint32_t {
    SIGNAL_FROM_HOTKEY = 1, // sent by a hotkey program or a signal file
    SIGNAL_TYPED_AHEAD = 2  // a single scan, whose key was pressed while another one ran
};

// What a sender may pass besides the message.
struct script_signal_sender_t {
    ktl_script_t *script = nullptr; // null reaches the handlers of all scripts
    GtkWidget *src = nullptr;
    GtkWidget *parent = nullptr; // for dialogs
    void *user_data = nullptr;   // hotkeys, scripts and peers send every name without: test it
    std::uint32_t flags = 0;
};

// What a handler gets.
struct script_signal_call_t {
    ktl_script_t *script; // as it was added
    GtkWidget *src, *parent;
    GtkWidget *dst;  // as it was added
    const char *msg; // may be null
    std::uint32_t flags;
    void *user_data;
};

// Made from anything that takes (), (cstr msg) or (const script_signal_call_t &) and returns nothing or an
// int: 0 for success; anything else is logged as a failure and given to the sender.
class script_signal_func_t {
public:
    template <typename F>
    requires std::invocable<F &> || std::invocable<F &, const script_signal_call_t &> || std::invocable<F &,
                                                                                                        cstr>
    script_signal_func_t(F f)
        : call_([f = std::move(f)]([[maybe_unused]] const script_signal_call_t &call) mutable {
              if constexpr (std::invocable<F &, const script_signal_call_t &>)
                  return result_of(f, call);
              else if constexpr (std::invocable<F &, cstr>)
                  return result_of(f, cstr(call.msg));
              else
                  return result_of(f);
          }) {}

    int operator()(const script_signal_call_t &call) const { return call_(call); }

private:
    template <typename F, typename... Args>
    static int result_of(F &f, const Args &...args) {
        if constexpr (std::is_void_v<decltype(f(args...))>)
            return f(args...), 0;
        else
            return f(args...);
    }

    std::function<int(const script_signal_call_t &)> call_;
};

// Adds a handler for as long as the widget `dst` lives, or with null for good, and makes the signal
// sensitive. A signal has one handler for each `dst`. 0; 1 for an empty name, for a second handler of this
// `dst`, and when the signal has a handler already and `dst` is null or its properties allow only one.
int ktl_script_signal_add(gpointer dst, cstr signal, script_signal_func_t func,
                          ktl_script_t *script = nullptr);
// The same for a name outside the table, which gets these properties.
int ktl_script_signal_add_install(gpointer dst, cstr signal, script_signal_func_t func,
                                  script_signal_properties_t properties, ktl_script_t *script = nullptr);
// Remove handlers before their time. A signal that loses its last one becomes insensitive.
void ktl_script_signal_rem(gpointer dst, cstr signal);
void ktl_script_signal_rem_dst(gpointer dst);

bool ktl_script_signal_is_handled(cstr signal);
// Calls the handlers in the order in which they were added, whatever the state and the sensitivity. The
// result of the last one; 0 when there is none; 1 without a name, and on another thread when the program is
// ending.
int ktl_script_signal_send(cstr signal, cstr msg = nullptr, const script_signal_sender_t &from = {});
// The same, for code that wants to say that it waits for the main loop.
inline int ktl_script_signal_send_thread(cstr signal, cstr msg = nullptr,
                                         const script_signal_sender_t &from = {}) {
    return ktl_script_signal_send(signal, msg, from);
}

// A signal as its widgets see it.
struct script_signal_entry_t {
    std::string signal;
    bool sensitive = false;
    bool allowed = true; // to the user; as of the last change of user, since a check writes to the log

    const script_signal_properties_t &properties() const;
    // Allowed, and meant for the current state. There may be nothing that it could act on.
    bool fits() const;
    // That, and sensitive.
    bool usable() const;
    // A recording runs, which could not replay this signal.
    bool barred_by_recording() const;
};

enum : std::uint32_t { SIGNAL_UPDATE_VALUE = 1, SIGNAL_UPDATE_SENSITIVE = 2 };

struct script_signal_update_t {
    GtkWidget *widget;
    const script_signal_entry_t &entry;
    std::uint32_t update_flags;
    const char *msg; // the value, may be null; "nil" when the sensitivity is meant
    void *user_data;

    // The value begins with a number other than 0.
    bool on() const;
};
using script_signal_update_func_t = std::function<void(const script_signal_update_t &)>;

// Binds a widget to a signal, for as long as it lives; a second binding with the same flags is ignored.
// `func` gets the updates of these kinds; without one the widget is sensitive while the signal is usable().
// For a signal that has properties the first update of the sensitivity comes before this returns.
void ktl_script_signal_add_widget(GtkWidget *src, cstr signal,
                                  std::uint32_t update_flags = SIGNAL_UPDATE_SENSITIVE,
                                  script_signal_update_func_t func = {});
void ktl_script_signal_rem_widget(GtkWidget *src, cstr signal);
// Those that stand for the signal now.
std::vector<GtkWidget *> ktl_script_signal_get_widgets(cstr signal);

// Pushes a value, "1" or "0" as a rule, to the widgets of a sensitive signal, except `src`, which it came
// from. 1; 0 when nobody handles or shows the signal.
int ktl_script_signal_update(cstr signal, cstr msg, GtkWidget *src = nullptr,
                             std::uint32_t update_flags = SIGNAL_UPDATE_VALUE, void *user_data = nullptr);
// Whether the last value that was pushed means so, for a widget that comes later.
bool ktl_script_signal_is_on(cstr signal);
// Nothing happens when nobody handles or shows the signal.
void ktl_script_signal_set_sensitive(cstr signal, bool sensitive);
// Brings the sensitivity of all bound widgets up to date.
void ktl_script_signal_update_sensitive();
// The same after a change of user or of his rights. The first handler of "signal-script-user-changed".
void script_signal_user_changed();
// Hides the widgets of signals that are not active, also from a show-all, and shows the others, unless their
// owner keeps them from a show-all itself.
void ktl_script_signal_update_active();

// From any thread.
std::uint32_t ktl_script_signal_get_current_state();
// False in the states in which hotkey programs and signal files have to wait, above all during a scan.
bool ktl_script_signal_state_is_idle(std::uint32_t state);
// Set the state, update the widgets and send "signal-script-state-changed"; from any thread. An unknown name
// means "state-none"; none applies the current state again.
void ktl_script_change_state(cstr name, ktl_script_t *script = nullptr);
void ktl_script_change_state_by_id(std::uint32_t state, ktl_script_t *script = nullptr);

// Forgets all handlers and bindings, at the end of the program. Whoever comes later finds the built-in
// signals only.
void ktl_script_signal_all_free();

// Listings for debugging: the handlers; the bound widgets.
void ktl_script_print_signals(std::FILE *stream);
void ktl_script_signal_print(std::FILE *stream);
