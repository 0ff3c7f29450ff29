/*
 * Lets the keys of a widget run hotkey programs. A press goes from the GTK handler through
 * find_binding to hotkey_execute, which starts the compiled program; compiling happens at first
 * use and its result is kept in the binding. A click from a remote peer becomes a queued key event
 * and takes the same path. Two guards work side by side: a flag for the press being handled, and
 * GLOBAL_HOTKEY for a running program. The remote control has to be set before the keys, since a
 * key gets its button only while it is being added.
 */
#include "gui/signals/hotkey.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/signals/key_press.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/tvk_status.h"

#include <algorithm>
#include <ctime>
#include <gdk/gdkkeysyms.h>

namespace {

// A plain flag without a lock, so it can turn away a second press only within one thread.
bool press_in_progress = false;

bool program_runs() {
    return global_flags.flags & GLOBAL_HOTKEY;
}

// A peer's press names its binding exactly.
std::shared_ptr<hotkey_key_t> find_binding(const hotkey_t &hotkey, const GdkEventKey &event) {
    // In the order of list_key, so an index found here fits there.
    std::vector<ktl::key_press> presses;
    for (const auto &each : hotkey.list_key)
        presses.push_back({each->key, each->state});
    const ktl::key_press pressed{event.keyval, event.state};
    // Events from hotkey_remote_ctrl_set have the hardware code 0, since that field is left out
    // there. Other presses, and those of a peer without an exact match, go to binding_of.
    if (auto exact = std::ranges::find(presses, pressed); !event.hardware_keycode && exact != presses.end())
        return hotkey.list_key[exact - presses.begin()];
    const auto found = ktl::binding_of(presses, pressed);
    return found ? hotkey.list_key[*found] : nullptr;
}

void run_binding(hotkey_t &hotkey, hotkey_key_t &key) {
    hotkey_title(hotkey, true);
    hotkey_printf(hotkey, "test hotkey stop execute start\n");
    hotkey_execute(hotkey, key);
    hotkey_printf(hotkey, "test hotkey stop execute end\n");
    hotkey_title(hotkey, false);
}

// The program is made once for each binding, so a later change of key.str has no effect on it.
// key.unknown is filled along with it and stays for later runs.
void compile(const hotkey_t &hotkey, hotkey_key_t &key) {
    if (key.signal_hotkey)
        return;
    key.signal_hotkey = signal_hotkey_new(key.name);
    std::vector<std::string> statements = convert_hotkey_to_signal(key.str, hotkey.app, &key.unknown);
    convert_hotkey_print_list(stdout, statements, key.name);
    signal_hotkey_parse_str(*key.signal_hotkey, convert_hotkey_gen_str(statements));
}

bool scans_again(const hotkey_t &hotkey, hotkey_key_t &key) {
    compile(hotkey, key);
    return signal_hotkey_scans_again(*key.signal_hotkey);
}

gboolean hotkey_key_press_event(GtkWidget *, GdkEventKey *event, hotkey_t *table) {
    std::shared_ptr<hotkey_t> hotkey = table->shared_from_this(); // its owner may drop it in a callback
    // Comes before the lock and the bindings, so Escape also works while another press is handled,
    // and a binding on plain Escape is not reached. FALSE lets GTK pass the key on.
    if (event->keyval == GDK_KEY_Escape) {
        hotkey_printf(*hotkey, "\nEscape pressed\n");
        if (hotkey->esc_func)
            hotkey->esc_func();
        ktl_script_signal_send("signal-stop");
        return FALSE;
    }
    const std::shared_ptr<hotkey_key_t> key = find_binding(*hotkey, *event);
    // Asked before the lock: after a yes the press counts as handled, and no program is started.
    if (key && scans_again(*hotkey, *key))
        return TRUE;
    if (!hotkey_trylock()) {
        if (hotkey->msg_func)
            hotkey->msg_func(HOTKEY_MSG_CONFIRM, lingo_get_string("hotkey", "Hotkey script active"));
        return FALSE;
    }
    LogPrint(1, "%s: entry active = %d\n", __func__, global_flags.flags & GLOBAL_HOTKEY);
    if (key)
        run_binding(*hotkey, *key);
    LogPrint(1, "%s: exit  active = %d\n", __func__, global_flags.flags & GLOBAL_HOTKEY);
    // Every way on from a successful hotkey_trylock must pass here, or all later presses would be
    // refused.
    hotkey_unlock();
    // TRUE keeps a bound key from further GTK handling; an unbound one goes on.
    return key != nullptr;
}

// Queues the key press and answers at once: the peer must not wait for what the key opens.
std::optional<std::string> hotkey_remote_ctrl_set(const hotkey_t &hotkey, const hotkey_key_t &key, int akt) {
    if (program_runs()) {
        LogPrint(1, "%s: hotkey active\n", __func__);
        return std::nullopt;
    }
    if (akt != REMOTE_SET_CLICK) {
        LogPrint(1, "%s: no button on cmd\n", __func__);
        return "ERROR \"no button\"";
    }
    // There is no window before the widget is realized, nor after unbind has cleared the widget.
    GdkWindow *window = hotkey.widget ? gtk_widget_get_window(hotkey.widget) : nullptr;
    if (key.str.empty() || !window) {
        LogPrint(1, "%s: ERROR no %s found\n", __func__, key.str.empty() ? "str" : "window");
        return std::nullopt;
    }
    LogPrint(1, "%s: execute >%s<\n", __func__, key.str.c_str());
    GdkEvent event{.key = {.type = GDK_KEY_PRESS,
                           .window = window,
                           .send_event = TRUE,
                           .time = guint32(std::time(nullptr)),
                           .state = key.state,
                           .keyval = key.key}};
    // GDK queues a copy, so the local event may end with this function.
    gdk_event_put(&event);
    LogPrint(1, "%s: after signal\n", __func__);
    return std::nullopt;
}

// The buttons are filed under the address of their binding, so this has to happen while the
// bindings still exist.
void withdraw_buttons(const hotkey_t &hotkey) {
    if (hotkey.remote_ctrl)
        for (const auto &key : hotkey.list_key)
            remote_ctrl_rem_obj_all(*hotkey.remote_ctrl, key.get());
}

// Removes both handlers of hotkey_init, as both carry this pointer. It runs at the widget's
// "destroy" and from the destructor; the exchange leaves nothing to do for whichever comes second.
void unbind(hotkey_t *hotkey) {
    if (hotkey->widget)
        g_signal_handlers_disconnect_by_data(std::exchange(hotkey->widget, nullptr), hotkey);
}

} // namespace

hotkey_t::~hotkey_t() {
    unbind(this);
    hotkey_free_key_list(*this);
}

std::shared_ptr<hotkey_t> hotkey_new() {
    return std::make_shared<hotkey_t>();
}

// The widget gets a bare pointer and no share, so the caller must keep the result for as long as
// the keys are to work.
std::shared_ptr<hotkey_t> hotkey_init(GtkWidget *widget) {
    auto hotkey = hotkey_new();
    hotkey->widget = widget;
    g_signal_connect(widget, "key-press-event", G_CALLBACK(hotkey_key_press_event), hotkey.get());
    g_signal_connect_swapped(widget, "destroy", G_CALLBACK(unbind), hotkey.get());
    LogPrint(1, "hotkey_init: %p\n", hotkey.get());
    return hotkey;
}

void hotkey_set_key(hotkey_t &hotkey, unsigned key, unsigned state, cstr str, cstr name,
                    cstr remote_ctrl_id) {
    auto binding = std::make_shared<hotkey_key_t>(
        hotkey_key_t{key, state, name.optional(), remote_ctrl_id.optional(), str.str()});
    std::ranges::replace_if(
        binding->str, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    hotkey.list_key.push_back(binding);
    // The callback refers to the table and to the binding, so withdraw_buttons has to run before
    // either goes.
    if (!remote_ctrl_id.none() && hotkey.remote_ctrl)
        remote_ctrl_add_obj(
            *hotkey.remote_ctrl, remote_ctrl_id, REMOTE_BUTTON, binding.get(),
            [&hotkey, &key = *binding](void *, int akt, cstr) {
                return hotkey_remote_ctrl_set(hotkey, key, akt);
            },
            nullptr);
}

void hotkey_free_key_list(hotkey_t &hotkey) {
    withdraw_buttons(hotkey);
    for (const auto &key : std::exchange(hotkey.list_key, {}))
        signal_hotkey_free(key->signal_hotkey);
}

void hotkey_set_remote_ctrl(hotkey_t &hotkey, std::shared_ptr<remote_ctrl_t> ctrl) {
    if (ctrl != hotkey.remote_ctrl)
        withdraw_buttons(hotkey); // nobody could remove them from the old one later
    hotkey.remote_ctrl = std::move(ctrl);
}

// Returns 1 for a key without commands, otherwise 0. Unknown commands bring a hint at each run,
// but the rest of the program is started all the same.
int hotkey_execute(hotkey_t &hotkey, hotkey_key_t &key) {
    LogPrint(1, "hotkey_execute: entry\n");
    hotkey_printf(hotkey, "hotkey_execute: entry\n");
    if (key.str.empty())
        return 1;
    LogPrint(1, "hotkey_execute: execute ->%s<-\n", key.str.c_str());
    compile(hotkey, key);
    if (!key.unknown.empty() && hotkey.msg_func)
        hotkey.msg_func(HOTKEY_MSG_HINT,
                        ktl::format(lingo_get_string_fmt("message;formater=%s;", "hotkey",
                                                         "This key has an unknown command: %s")
                                        .c_str(),
                                    key.unknown.c_str()));
    signal_hotkey_print_cmd(*key.signal_hotkey, stdout);
    signal_hotkey_thread_start(key.signal_hotkey);
    return 0;
}

bool hotkey_acts_now(const hotkey_t &hotkey, hotkey_key_t &key) {
    compile(hotkey, key);
    return signal_hotkey_acts_now(*key.signal_hotkey);
}

// True means busy, and the user has been told why. A signal from the running program itself passes
// the first test but is still held up by an active scan.
bool misc_check_scan_hotkey_active(GtkWidget *status, bool scan, std::uint32_t flags) {
    const char *reason = nullptr;
    if (program_runs() && !(flags & SIGNAL_FROM_HOTKEY))
        reason = lingo_get_string("hotkey", "Hotkey script active");
    else if (scan)
        reason = lingo_get_string("scan_status", "Scan active");
    if (reason)
        tvk_status_put(status, reason, TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
    return reason;
}

bool hotkey_trylock() {
    return !std::exchange(press_in_progress, true);
}

void hotkey_unlock() {
    press_in_progress = false;
}

void hotkey_printf(hotkey_t &hotkey, const char *format, ...) {
    va_list args;
    va_start(args, format);
    if (hotkey.print_func)
        hotkey.print_func(ktl::vformat(format, args));
    va_end(args);
}

void hotkey_debug_printf(hotkey_t &hotkey, std::uint32_t mask, const char *format, ...) {
    va_list args;
    va_start(args, format);
    // One bit in common with debug_flags is enough.
    if (hotkey.debug_print_func && hotkey.debug_flags & mask)
        hotkey.debug_print_func(ktl::vformat(format, args));
    va_end(args);
}

void hotkey_start(hotkey_t &hotkey) {
    if (hotkey.start_func)
        hotkey.start_func();
}

void hotkey_title(hotkey_t &hotkey, bool on) {
    if (hotkey.title_func)
        hotkey.title_func(on);
}

// The order of the table is the order in the text: state 5 with F1 gives "Ctrl+Shift+F1". Bits
// that it does not list are dropped, and a key without a name appears as a hex number. Remote ids
// are built from this text, so a change here changes them too.
static std::string key_text(unsigned state, unsigned key) {
    constexpr std::pair<unsigned, const char *> modifiers[] = {
        {4, "Ctrl+"},        {8, "Alt+"},         {16, "Alt-Gr+"},    {1, "Shift+"},      {32, "Mod-3+"},
        {64, "Mod-4+"},      {128, "Mod-5+"},     {2, "Lock+"},       {256, "Button-1+"}, {512, "Button-2+"},
        {1024, "Button-3+"}, {2048, "Button-4+"}, {4096, "Button-5+"}};
    std::string text;
    for (auto [bit, prefix] : modifiers)
        if (state & bit)
            text += prefix;
    const char *name = gdk_keyval_name(key);
    return text + (name ? ktl::format("%.31s", name) : ktl::format("%04x", key));
}

std::string hotkey_gen_text(unsigned state, unsigned key) {
    const ktl::key_press press = ktl::key_press{key, state}.plain();
    return key_text(press.state, press.key);
}

// An `app` outside the list gets no prefix. For the pad, state 4 with the key "a" gives
// "pad-hotkey-Ctrl+a".
std::string hotkey_gen_remote_ctrl_id(int app, unsigned state, unsigned key) {
    constexpr const char *prefixes[] = {"", "ktl-hotkey-", "tool-hotkey-", "pad-hotkey-"};
    return prefixes[app > 0 && app <= HOTKEY_APP_PAD ? app : 0] + key_text(state, key);
}
