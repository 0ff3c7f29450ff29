/*
 * Keeps one slot for each signal name, with the handlers that act on it and the widgets that show
 * it, and connects the two. A send goes to the GTK thread, is traced, recorded at its first
 * handler and passed from handler to handler; the last result goes back to the sender. What the
 * widgets show depends on three things: whether the signal is sensitive, whether the user is
 * allowed to send it and whether its properties fit `current_state`. Adding and removing handlers
 * changes the first, a change of user the second and a change of state the third, and each of them
 * ends in a walk over the bindings. Adding a handler or a widget creates the slot, and losing the
 * last of both removes it.
 */
#include "gui/signals/ktl_script_signal.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lex_text.h"
#include "gui/signals/built_in.h"
#include "gui/signals/key_press.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_record.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <map>
#include <memory>
#include <vector>

// Whoever is called may change the registry. So its records are shared, walks go over copies of the lists,
// and what was removed meanwhile is marked.
namespace {

struct handler {
    // A send uses it as its place in the list, so it must never be given out twice.
    std::uint64_t number; // rises with every handler added
    ktl_script_t *script;
    GtkWidget *dst;
    script_signal_func_t func;
};

struct binding {
    // A walk that still has this record in its copy skips it by the null.
    GtkWidget *src; // null once it is removed
    std::uint32_t update_flags;
    script_signal_update_func_t func;
    bool hidden = false; // by us, since the signal is not active
};

// Exists as long as it has a handler or a binding.
struct slot : script_signal_entry_t {
    std::vector<std::shared_ptr<handler>> handlers;
    std::vector<std::shared_ptr<binding>> bindings;
    bool is_on = false; // by the last value that was pushed
};
using slot_ptr = std::shared_ptr<slot>;

struct registry_t {
    // False makes the next get_slot() add the built-in signals first.
    bool init = false;
    std::uint64_t handlers_added = 0;
    std::map<std::string, slot_ptr, std::less<>> slots;
};

// Set on the GTK thread but read from others without a hand-over, hence atomic.
std::atomic<std::uint32_t> current_state = SCRIPT_SIGNAL_STATE_NONE;

// Never destroyed: widgets may go after the static objects.
registry_t &registry() {
    static registry_t &one = *new registry_t;
    return one;
}

bool means_on(cstr value) {
    // Text without a readable number counts as off, like "0".
    return ktl::read_c_int(value, 10).value_or(0) != 0;
}

slot_ptr find_slot(cstr signal) {
    auto found = registry().slots.find(signal.view());
    return found == registry().slots.end() ? nullptr : found->second;
}

slot_ptr get_slot(cstr signal) {
    ktl::create_signal_registry();
    slot_ptr &place = registry().slots[signal.str()];
    // A new slot starts insensitive, since nobody handles the signal yet. The permission is asked
    // for again at each call, also for a slot that exists.
    if (!place) {
        place = std::make_shared<slot>();
        place->signal = signal.str();
    }
    place->allowed = modes_may_send(signal);
    return place;
}

std::vector<slot_ptr> all_slots() {
    // The copies keep the slots alive, so a caller may remove slots from the registry while it
    // walks.
    std::vector<slot_ptr> slots;
    for (const auto &[name, each] : registry().slots)
        slots.push_back(each);
    return slots;
}

// A widget may be bound before it is packed, so its floating reference has to stay what it is.
ktl::ref<GtkWidget> hold(GtkWidget *widget) {
    return ktl::ref<GtkWidget>::adopt(widget ? static_cast<GtkWidget *>(g_object_ref(widget)) : nullptr);
}

template <typename F>
void for_each_binding(const slot &of, F f) {
    // The null test comes just before each call, because an earlier `f` may have removed this
    // binding. The reference keeps the widget's memory valid even if `f` destroys the widget.
    for (const auto &each : std::vector(of.bindings))
        if (each->src) {
            auto held = hold(each->src);
            f(*each);
        }
}

// A binding with its own function decides for itself how to show the change; it can ask
// entry.usable() or only a part of it. Needs a binding whose `src` is not null.
void apply_sensitivity(const slot &of, const binding &bound) {
    modes_show_right(bound.src, of.allowed);
    if (bound.func)
        bound.func({bound.src, of, SIGNAL_UPDATE_SENSITIVE, "nil", nullptr});
    else
        gtk_widget_set_sensitive(bound.src, of.usable());
}

void update_sensitive(const slot &of) {
    for_each_binding(of, [&](const binding &bound) {
        if (bound.update_flags & SIGNAL_UPDATE_SENSITIVE)
            apply_sensitivity(of, bound);
    });
}

// The state has its say too, or a signal that comes back would be offered in the middle of a scan. A name
// without properties is meant for no state, so there the value alone counts.
void set_sensitive(slot &of, bool sensitive) {
    of.sensitive = sensitive;
    // This first pass takes no account of the flags, so bindings that want only values follow the
    // plain sensitivity too. For a signal with properties the second pass then corrects the
    // others: if it turns sensitive during a scan but is not meant for that state, its button is
    // switched on here and off again below.
    for_each_binding(of, [&](const binding &bound) { gtk_widget_set_sensitive(bound.src, sensitive); });
    if (script_signal_has_properties(of.signal))
        update_sensitive(of);
}

// Takes the records out of the list before they go: their captures may call back into the registry.
template <typename T, typename F>
std::vector<T> take_if(std::vector<T> &list, F matches) {
    // The order of those that stay must not change, since next_handler() relies on rising numbers.
    // Taking b from a, b, c leaves a, c and returns b.
    auto taken = std::ranges::stable_partition(list, std::not_fn(matches));
    std::vector<T> result(taken.begin(), taken.end());
    list.erase(taken.begin(), taken.end());
    return result;
}

void release_if_unused(const slot_ptr &each) {
    // The last test guards against a newer slot of the same name, which may have been created
    // after this one left the registry. Callers pass a pointer of their own, so the slot outlives
    // the erase.
    if (each->handlers.empty() && each->bindings.empty() && find_slot(each->signal) == each)
        registry().slots.erase(each->signal);
}

void remove_handler(const slot_ptr &from, gpointer dst) {
    auto taken = take_if(from->handlers, [dst](const auto &each) { return each->dst == dst; });
    // Only a real loss switches the signal off; a `dst` that had no handler here changes nothing.
    // A null `dst` removes the handler that was added without a widget.
    if (!taken.empty() && from->handlers.empty())
        set_sensitive(*from, false);
    release_if_unused(from);
}

void remove_bindings(const slot_ptr &from, GtkWidget *src) {
    // All bindings of the widget go, whatever their flags. The sensitivity stays as it is, since
    // it depends on the handlers.
    for (const auto &bound : take_if(from->bindings, [src](const auto &each) { return each->src == src; }))
        bound->src = nullptr;
    release_if_unused(from);
}

// After the widget's own "destroy" handlers, which may still send to it, and before its children go.
void forget_on_destroy(gpointer widget, cstr signal) {
    // Keeps the name and not the slot, which may be gone or replaced by the time the widget ends.
    // Finding nothing is normal then, for instance after an explicit removal.
    auto forget = [widget = GTK_WIDGET(widget), signal = signal.str()] {
        if (slot_ptr found = find_slot(signal)) {
            // Bindings go first: removing the last handler makes the signal insensitive, and that
            // walk should no longer reach the dying widget.
            remove_bindings(found, widget);
            remove_handler(found, widget);
        }
    };
    ktl::connect(widget, "destroy", widget, forget, true);
}

void trace_send(cstr signal, cstr msg) {
    std::string line = "SCRIPT_SIGNAL_SEND: \"" + signal.str() + '"';
    if (!msg.none())
        line += "  \"" + lex_esc_str(msg) + '"';
    if (LogGetFd())
        LogPrint(0, "%s\n", line.c_str());
    else
        std::puts(line.c_str());
}

// Looked up anew for each one, so that a send sees what its handlers add and remove.
std::shared_ptr<handler> next_handler(cstr signal, ktl_script_t *script, std::uint64_t after) {
    if (slot_ptr found = find_slot(signal))
        for (const auto &each : found->handlers)
            if (each->number > after && (!script || script == each->script))
                return each;
    return nullptr;
}

void record(cstr signal, cstr msg) {
    std::uint32_t flags = script_signal_get_properties(signal).flags;
    // The wait is written only after the signal itself was recorded, so a replay pauses for the
    // scan that it has just started.
    if (flags & SIGNAL_FLAG_RECORD && ktl_script_signal_record_add(signal, msg) == 0
        && flags & SIGNAL_FLAG_WAIT)
        ktl_script_signal_record_add("wait scan_ready", nullptr, true);
}

// The texts are copies, since a handler may destroy the widget that they belong to.
int send(const std::string &signal, const std::optional<std::string> &msg, script_signal_sender_t from) {
    trace_send(signal, msg);
    // A held key must not start one scan after another. The sender gets 0, as for a success, and
    // no handler runs. Hotkey programs are exempt, since their sends do not stand for the key
    // event that GTK may be handling.
    if (!(from.flags & SIGNAL_FROM_HOTKEY) && script_signal_starts_scan(signal) && ktl::key_repeats()) {
        LogPrint(1, "INFO: signal_send: the key of >%s< is only held down\n", signal.c_str());
        return 0;
    }
    const char *text = msg ? msg->c_str() : nullptr;
    // Handlers get these pointers one after another, and an earlier one may destroy the widgets.
    auto src = hold(from.src), parent = hold(from.parent);
    int count = 0, result = 0;
    // Numbers start at 1, so 0 lies before the first handler.
    std::uint64_t last = 0;
    while (std::shared_ptr<handler> next = next_handler(signal, from.script, last)) {
        last = next->number;
        LogPrint(1, "ktl_script_signal_send(%d) >%s<\n", ++count, signal.c_str());
        dbg_printf("ktl_script_signal_send(%d) >%s<\n", count, signal.c_str());
        // Recorded once however many handlers there are, before the first one runs, and not at all
        // when there is none.
        if (count == 1)
            record(signal, msg);
        auto held = hold(next->dst);
        result =
            next->func({next->script, from.src, from.parent, next->dst, text, from.flags, from.user_data});
        // A failure does not stop the walk, and only the last result is returned: 1 followed by 0
        // gives 0.
        if (result != 0)
            LogPrint(1, "ktl_script_signal_send: FAILED: signal_send >%s<\n", signal.c_str());
    }
    if (count == 0)
        LogPrint(1, "INFO: signal_send: signal >%s< not send %p %p %p %s\n", signal.c_str(), from.script,
                 from.parent, from.user_data, text ? text : "null");
    return result;
}

// `failed` when the program ends before the main loop gets to it.
template <typename F>
int hand_over(const char *function, int failed, F f) {
    std::optional<int> result = ktl::on_main_thread(f);
    if (!result)
        LogPrint(1, "%s: ktl_exit=1\n", function);
    return result.value_or(failed);
}

} // namespace

const script_signal_properties_t &script_signal_entry_t::properties() const {
    return script_signal_get_properties(signal);
}

bool script_signal_entry_t::fits() const {
    // Both are bit masks, so one common state is enough.
    return allowed && properties().states & current_state;
}

bool script_signal_entry_t::usable() const {
    return sensitive && fits();
}

bool script_signal_entry_t::barred_by_recording() const {
    return ktl_script_signal_get_record()
           && !(properties().flags & (SIGNAL_FLAG_RECORD | SIGNAL_FLAG_WHILE_RECORDING));
}

bool script_signal_update_t::on() const {
    return means_on(msg);
}

bool ktl_script_signal_is_on(cstr signal) {
    const slot_ptr found = find_slot(signal);
    // The value lives in the slot, so it is forgotten once the signal has lost its last handler
    // and its last widget.
    return found && found->is_on;
}

int ktl_script_signal_add(gpointer dst, cstr signal, script_signal_func_t func, ktl_script_t *script) {
    if (signal.empty()) {
        LogPrint(1, "ktl_script_signal_add: WARNUNG signal %s\n",
                 signal.none() ? "null ptr" : "name to short len=0");
        return 1;
    }
    slot_ptr to = get_slot(signal);
    // Without a widget the handler has to be the only one when it is added, so any existing
    // handler refuses it. Otherwise only one with the same `dst` does, unless the properties allow
    // a single handler.
    bool only_one = !dst || to->properties().flags & SIGNAL_FLAG_ONE_HANDLER;
    if (std::ranges::any_of(to->handlers, [&](const auto &each) { return only_one || each->dst == dst; })) {
        LogPrint(1, "INFO: ktl_script_signal_add: duplicate signal >%s<\n", signal.c_str());
        return 1;
    }
    LogPrint(1, "ktl_script_signal_add: %p:%p >%s<\n", dst, to.get(), signal.c_str());
    to->handlers.push_back(std::make_shared<handler>(
        handler{++registry().handlers_added, script, static_cast<GtkWidget *>(dst), std::move(func)}));
    if (dst)
        forget_on_destroy(dst, signal);
    // Comes last because it calls the functions of the bindings, which may send the signal or
    // change the registry; by then the handler is complete.
    set_sensitive(*to, true);
    return 0;
}

int ktl_script_signal_add_install(gpointer dst, cstr signal, script_signal_func_t func,
                                  script_signal_properties_t properties, ktl_script_t *script) {
    properties.signal = signal.c_str();
    // Has to come before the handler is added, which reads the properties for the limit to one
    // handler and for the sensitivity.
    ktl_script_signal_properties_list_add(properties);
    return ktl_script_signal_add(dst, signal, std::move(func), script);
}

void ktl_script_signal_rem(gpointer dst, cstr signal) {
    if (slot_ptr found = find_slot(signal))
        remove_handler(found, dst);
}

void ktl_script_signal_rem_dst(gpointer dst) {
    for (const slot_ptr &each : all_slots())
        remove_handler(each, dst);
}

int ktl_script_signal_send(cstr signal, cstr msg, const script_signal_sender_t &from) {
    if (signal.none()) {
        LogPrint(1, "INFO: ktl_script_signal_send: no signal ptr\n");
        return 1;
    }
    // The lambda may refer to the arguments because the calling thread waits for the result. The
    // texts are copied on the GTK thread before the first handler runs.
    return hand_over("ktl_script_signal_send_thread", 1,
                     [&] { return send(signal.str(), msg.optional(), from); });
}

bool ktl_script_signal_is_handled(cstr signal) {
    const slot_ptr found = find_slot(signal);
    // A slot that only has widgets does not count.
    return found && !found->handlers.empty();
}

void ktl_script_signal_add_widget(GtkWidget *src, cstr signal, std::uint32_t update_flags,
                                  script_signal_update_func_t func) {
    if (!src || signal.empty()) {
        LogPrint(1, "script_signal_add_widget: NULL ptr %p:%s\n", src, signal.c_str());
        return;
    }
    slot_ptr to = get_slot(signal);
    // The flags belong to the comparison, so one widget may have a binding for the value and
    // another for the sensitivity.
    auto same = [&](const auto &each) { return each->src == src && each->update_flags == update_flags; };
    if (std::ranges::any_of(to->bindings, same)) {
        LogPrint(1, "script_signal_add_widget: INFO %p exist\n", src);
        return;
    }
    LogPrint(1, "script_signal_add_widget: %p add %p >%s<\n", to.get(), src, signal.c_str());
    auto bound = std::make_shared<binding>(binding{src, update_flags, std::move(func)});
    to->bindings.push_back(bound);
    forget_on_destroy(src, signal);
    // Without properties the widget stays as its owner made it until the sensitivity of the signal
    // is next set.
    if (update_flags & SIGNAL_UPDATE_SENSITIVE && script_signal_has_properties(signal))
        apply_sensitivity(*to, *bound);
}

void ktl_script_signal_rem_widget(GtkWidget *src, cstr signal) {
    if (slot_ptr found = find_slot(signal))
        remove_bindings(found, src);
}

std::vector<GtkWidget *> ktl_script_signal_get_widgets(cstr signal) {
    std::vector<GtkWidget *> widgets;
    if (const slot_ptr found = find_slot(signal))
        for (const auto &bound : found->bindings)
            if (std::ranges::find(widgets, bound->src) == widgets.end())
                widgets.push_back(bound->src);
    return widgets;
}

int ktl_script_signal_update(cstr signal, cstr msg, GtkWidget *src, std::uint32_t update_flags,
                             void *user_data) {
    return hand_over(__func__, 0, [&] {
        slot_ptr found = find_slot(signal);
        if (!found) {
            dbg_printf("INFO: signal_update: signal >%s< not exist %p %p\n", signal.c_str(), src, user_data);
            return 0;
        }
        // Stored even while the signal is insensitive, when no widget is told, so that
        // ktl_script_signal_is_on() still gives the latest value.
        if (update_flags & SIGNAL_UPDATE_VALUE)
            found->is_on = means_on(msg);
        if (found->sensitive)
            for_each_binding(*found, [&](const binding &bound) {
                // Leaving out the source keeps a widget from being set again by its own change.
                // One shared flag is enough for an update to reach a binding.
                if (bound.func && bound.src != src && bound.update_flags & update_flags)
                    bound.func(
                        {bound.src, *found, update_flags, msg.none() ? nullptr : msg.c_str(), user_data});
            });
        return 1;
    });
}

void ktl_script_signal_set_sensitive(cstr signal, bool sensitive) {
    ktl::on_main_thread([&] {
        if (slot_ptr found = find_slot(signal))
            set_sensitive(*found, sensitive);
    });
}

// Works on the widgets directly, without handing over, so it has to be called on the GTK thread.
void ktl_script_signal_update_sensitive() {
    for (const slot_ptr &each : all_slots())
        update_sensitive(*each);
}

void script_signal_user_changed() {
    // All permissions are renewed before any widget is updated, since the update only reads the
    // stored ones.
    for (const slot_ptr &each : all_slots())
        each->allowed = modes_may_send(each->signal);
    if (ktl_script_signal_get_record() && !modes_may_send("signal-script-record"))
        ktl_script_signal_set_record(false); // this user could neither end nor keep it
    ktl_script_signal_update_sensitive();
}

void ktl_script_signal_update_active() {
    for (const slot_ptr &each : all_slots()) {
        bool active = each->properties().active & 1;
        for_each_binding(*each, [active](binding &bound) {
            GtkWidget *widget = bound.src;
            // True for a widget that its owner keeps hidden, but also for one that was hidden
            // here, which is why `hidden` is asked first below. A visible widget of an inactive
            // signal is hidden and marked; a second call finds it switched off and leaves it. When
            // the signal becomes active the mark is cleared and the widget shown. One that the
            // owner hid never gets the mark and stays hidden.
            bool switched_off = gtk_widget_get_no_show_all(widget) && !gtk_widget_get_visible(widget);
            if (active && std::exchange(bound.hidden, false)) {
                gtk_widget_set_no_show_all(widget, FALSE);
                gtk_widget_show_all(widget); // it may have missed the first one
            } else if (active && !switched_off) {
                gtk_widget_show(widget);
            } else if (!active && !switched_off) {
                bound.hidden = true;
                gtk_widget_set_no_show_all(widget, TRUE);
                gtk_widget_hide(widget);
            }
        });
    }
}

std::uint32_t ktl_script_signal_get_current_state() {
    return current_state;
}

bool ktl_script_signal_state_is_idle(std::uint32_t state) {
    // Exactly one state must be set: neither an empty mask nor a combination of states is idle.
    return std::has_single_bit(state) && state <= SCRIPT_SIGNAL_STATE_HOTKEY
           && state != SCRIPT_SIGNAL_STATE_SCAN_ACTIVE;
}

void ktl_script_change_state(cstr name, ktl_script_t *script) {
    constexpr std::pair<const char *, std::uint32_t> states[] = {
        {"state-test", SCRIPT_SIGNAL_STATE_TEST},
        {"state-scan-ready", SCRIPT_SIGNAL_STATE_SCAN_READY},
        {"state-scan-active", SCRIPT_SIGNAL_STATE_SCAN_ACTIVE},
        {"state-job-mode", SCRIPT_SIGNAL_STATE_JOB_MODE},
        {"state-viewer", SCRIPT_SIGNAL_STATE_VIEWER}};
    // The start value is what remains when no name in the table matches.
    std::uint32_t state = name.none() ? current_state.load() : SCRIPT_SIGNAL_STATE_NONE;
    for (auto [its_name, its_state] : states)
        if (name == its_name)
            state = its_state;
    ktl_script_change_state_by_id(state, script);
}

void ktl_script_change_state_by_id(std::uint32_t state, ktl_script_t *script) {
    dbg_printf("INFO: %s:%d state=%d\n", __func__, __LINE__, state);
    ktl::on_main_thread([&] {
        // The order matters: the widgets are judged by the new state, and the handlers of the
        // signal sent last find both the state and the widgets up to date.
        current_state = state;
        ktl_script_signal_update_sensitive();
        ktl_script_signal_send("signal-script-state-changed", nullptr, {.script = script});
    });
}

void ktl_script_signal_all_free() {
    registry().init = false;
    // The registry is emptied before the records go, so captures that call back into it while they
    // are destroyed find no old slots. The count of handlers goes on, so numbers stay unique.
    // Widgets destroyed later find no slot and do nothing.
    for (const auto &[name, each] : std::exchange(registry().slots, {}))
        for (const auto &bound : each->bindings)
            bound->src = nullptr;
}

void ktl_script_print_signals(std::FILE *stream) {
    for (const auto &[name, each] : registry().slots) {
        // Such a slot exists for its widgets alone.
        if (each->handlers.empty())
            std::fprintf(stream, "signal: %-48sdummy signal func\n", name.c_str());
        for (const auto &one : each->handlers)
            std::fprintf(stream, "signal: %-48s%16p\n", name.c_str(), one.get());
    }
}

void ktl_script_signal_print(std::FILE *stream) {
    for (const auto &[name, each] : registry().slots)
        for (const auto &bound : each->bindings)
            std::fprintf(stream, "  widget >%p<\n", bound->src);
}

void ktl::print_added_signals() {
    for (const auto &[name, each] : registry().slots)
        for (const auto &one : each->handlers)
            dbg_printf("Signal added: >%-46s< %p\n", name.c_str(), one.get());
}

void ktl::create_signal_registry() {
    // The mark is set before the signals are added, so that a call that comes back here meanwhile
    // returns at once and does not add them again.
    if (!std::exchange(registry().init, true))
        add_built_in_signals();
}
