#include "gui/signals/signal_hotkey_thread.h"

#include "base/core/flags.h"
#include "base/core/format.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "gui/signals/key_press.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <deque>
#include <gdk/gdkkeysyms.h>
#include <mutex>
#include <set>
#include <thread>

signal_hotkey_pause_t signal_hotkey_pause_dialog;

namespace {

// After a signal it covers the gap until a scan that was started has reported its state. Without it the next
// signal would meet a starting scan, be refused, and a page would be missing.
constexpr std::chrono::milliseconds pace(100);

// A stopped run hands its signals over without waiting. A longer loop is one that the stop was meant to end.
constexpr int most_passes_after_stop = 100;

const char *state_name(std::uint32_t state) {
    constexpr const char *names[] = {"NONE",     "TEST",   "SCAN_READY", "SCAN_ACTIVE",
                                     "JOB_MODE", "VIEWER", "HOTKEY"};
    for (unsigned bit = 0; bit < std::size(names); bit++)
        if (state == 1u << bit)
            return names[bit];
    return nullptr;
}

bool scan_runs() {
    return !ktl_script_signal_state_is_idle(ktl_script_signal_get_current_state());
}

// These are meant for a running scan, and would come too late after it.
bool ends_scan(const signal_hotkey_instr_t &instr) {
    constexpr std::string_view signals[] = {"signal-stop", "signal-batch-stop", "signal-ktl-scan-stop",
                                            "signal-tool-scan-stop", "signal-pad-scan-stop"};
    return instr.cmd == SIGNAL_HOTKEY_CMD_SIGNAL && std::ranges::count(signals, instr.signal);
}

// The signal of a program that is nothing else; else empty.
std::string_view only_signal(const signal_hotkey_t &program) {
    // The other three statements are the compiler's own.
    return program.instr.size() == 4 && program.instr[1].cmd == SIGNAL_HOTKEY_CMD_SIGNAL
               ? std::string_view(program.instr[1].signal)
               : std::string_view();
}

// The scans that need not be refused meanwhile, since they cost no page.
bool may_wait_for_scan(std::string_view signal) {
    constexpr std::string_view signals[] = {"signal-ktl-single-scan",
                                            "signal-ktl-single-scan-with-placeholder",
                                            "signal-pad-single-scan", "signal-tool-single-scan"};
    return std::ranges::count(signals, signal);
}

// Shared by every statement that the main loop still has to run, or is running.
const auto handed_over = std::make_shared<char>();

// A running scan would refuse a statement: one that is just being stopped, before a catch section, or one
// that has begun since the program looked. Such statements wait here, on the main thread, and those of later
// programs behind them. They are told whether they had to.
void run_in_turn(std::function<void(bool waited)> statement) {
    static std::deque<std::function<void(bool)>> waiting;
    if (waiting.empty() && !scan_runs())
        return statement(false);
    auto release = [](gpointer) -> gboolean {
        if (global_prop.ktl_exit)
            waiting.clear();
        while (!waiting.empty() && !scan_runs()) {
            const auto next = std::move(waiting.front());
            waiting.pop_front();
            next(true);
        }
        return !waiting.empty();
    };
    if (waiting.empty())
        g_timeout_add(10, release, nullptr);
    waiting.push_back(std::move(statement));
}

// Notes Escape in the dialog that a handler has opened. It spares open lists, and what the operator has
// opened from that dialog: there the key only closes them.
class escape_watch {
public:
    escape_watch() : snooper_(gtk_key_snooper_install(note, this)) {}
    ~escape_watch() { gtk_key_snooper_remove(snooper_); }
    escape_watch(const escape_watch &) = delete;

    bool was_pressed = false;

private:
    static gint note(GtkWidget *widget, GdkEventKey *event, gpointer self) {
        auto &watch = *static_cast<escape_watch *>(self);
        GtkWidget *window = gtk_widget_get_toplevel(widget);
        const bool in_list =
            GTK_IS_WINDOW(window) && gtk_window_get_window_type(GTK_WINDOW(window)) == GTK_WINDOW_POPUP;
        watch.was_pressed |= event->type == GDK_KEY_PRESS && event->keyval == GDK_KEY_Escape && !in_list
                             && ktl::modal_loop::running() == watch.loops_ + 1;
        return FALSE;
    }

    const int loops_ = ktl::modal_loop::running();
    const guint snooper_;
};

// One run of a program. What it has handed to the main loop shares it, and so the program, and may come after
// its thread has ended.
class hotkey_run : public std::enable_shared_from_this<hotkey_run> {
public:
    hotkey_run(std::shared_ptr<const signal_hotkey_t> program, std::uint32_t signal_flags)
        : program_(std::move(program)),
          instr_(program_->instr),
          signal_flags_(signal_flags),
          passes_(instr_.size()) {}

    static inline const hotkey_run *sending = nullptr; // on the main thread: its signal is being handled
    ktl::stop_flag stop;
    std::atomic<bool> has_begun = false; // with its first statement
    bool has_more() const { return !has_begun || only_signal(*program_).empty(); }

    // Sends the only signal of the program here and now, on the main thread. execute() does the rest.
    void begin_at_once() {
        const auto statement = handed_over;
        has_begun = true;
        step(instr_[pc_++]);
        trace("  SIGNAL " + describe(instr_[pc_]));
        send(instr_[pc_++]);
    }

    void execute() {
        trace("Start --------------");
        if (instr_.empty()) {
            trace("ERROR: No Hotkey Prg");
            return tell(
                lingo_get_string("hotkey", "ERROR: An \"until\" has no \"repeat\", or blocks lie too deep."));
        }
        // The first instruction is the compiler's own.
        const auto leading_stops =
            std::find_if_not(instr_.begin() + 1, instr_.end(), ends_scan) - instr_.begin() - 1;
        for (; pc_ < int(instr_.size()); pc_++) {
            if (leading_stops == 0 || pc_ > leading_stops)
                wait_for_idle_state();
            if (is_leaving() && !unwinding_)
                divert();
            signal_hotkey_trace(HOTKEY_TRACE_PC, "INFO: Hotkey Execute:pc=%d \n", pc_);
            if (instr_[pc_].cmd == SIGNAL_HOTKEY_CMD_EXIT)
                return trace("EXIT(1) --------------");
            if (!step(instr_[pc_]))
                break;
        }
        signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: ERROR Hotkey Execute:pc=%d EXIT(2)\n", pc_);
    }

private:
    bool is_stopped() const { return stop.is_set() || global_prop.ktl_exit; }
    bool is_leaving() const { return is_stopped() || break_; }

    void trace(const std::string &text) const {
        signal_hotkey_trace(HOTKEY_TRACE_STEP, "INFO: Hotkey Execute:pc=%d %s\n", pc_, text.c_str());
    }

    static void tell(const char *fault) {
        tvk_status_put(nullptr, fault, TVK_STATUS_DISPLAY | TVK_STATUS_ERROR);
    }

    // A break does not end this wait: its catch section would meet the running scan and be refused.
    void wait_for_idle_state() {
        for (std::uint32_t state, traced = 0; !is_stopped(); stop.wait_for(pace)) {
            state = ktl_script_signal_get_current_state();
            bool idle = ktl_script_signal_state_is_idle(state);
            if (std::exchange(traced, state) != state) {
                const char *name = state_name(state);
                if (signal_hotkey_debug & HOTKEY_TRACE_STEP)
                    std::printf("INFO: state: %s%s pc%d\n", name ? "SCRIPT_SIGNAL_STATE_" : "",
                                name ? name : "default", pc_);
                signal_hotkey_trace(HOTKEY_TRACE_WAIT, "INFO: Hotkey Execute:pc=%d wait_loop=%d state=%d\n",
                                    pc_, !idle, state);
            }
            if (idle)
                return;
        }
    }

    int pop_catch() {
        int address = int(instr_.size()) - 1;
        if (catches_.empty()) {
            signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: %s:%d ERROR Stack underflow\n", __func__, __LINE__);
        } else {
            // 0 stands in a try that has no catch.
            address = catches_.back() ? catches_.back() : address;
            catches_.pop_back();
        }
        return address;
    }

    void divert() {
        for (int end = pc_; end < int(instr_.size()); end++)
            if (instr_[end].cmd == SIGNAL_HOTKEY_CMD_UNTIL && instr_[end].addr <= pc_)
                left_loops_.insert(instr_[end].addr);
        unwinding_ = true;
        pc_ = pop_catch();
        trace("CATCH");
    }

    // Passes over the catch sections that lie before the instruction `from`.
    void unwind_further(int from = 0) {
        int address = pop_catch();
        while (address < from)
            address = pop_catch();
        trace(ktl::format("TRY catch addr = %d", address));
        pc_ = address - 1;
    }

    bool step(const signal_hotkey_instr_t &instr) {
        switch (instr.cmd) {
        case SIGNAL_HOTKEY_CMD_SIGNAL:
            trace("  SIGNAL " + describe(instr));
            hand_over(&hotkey_run::send);
            break;
        case SIGNAL_HOTKEY_CMD_PAUSE:
            trace(instr.msg ? "  PAUSE " + *instr.msg : "  PAUSE");
            if (bool awaited = !is_stopped(); !hand_over(&hotkey_run::pause) && awaited)
                ktl::post_to_main_thread([] {
                    if (signal_hotkey_pause_dialog.close)
                        signal_hotkey_pause_dialog.close();
                });
            break;
        case SIGNAL_HOTKEY_CMD_REPEAT:
            trace("  REPEAT");
            // A catch section before the loop that was stopped must not lead into that loop again.
            if (left_loops_.contains(pc_))
                unwind_further();
            break;
        case SIGNAL_HOTKEY_CMD_UNTIL:
            trace(ktl::format("  UNTIL %d:%d", instr.iVal1 - passes_[pc_], instr.addr));
            if (is_stopped() && left_loops_.contains(instr.addr)) // reached from a catch section inside it
                unwind_further(pc_);
            else if (++passes_[pc_] < instr.iVal1 && !(is_stopped() && instr.iVal1 > most_passes_after_stop))
                pc_ = instr.addr;
            else
                passes_[pc_] = 0;
            break;
        case SIGNAL_HOTKEY_CMD_TRY:
            trace(ktl::format("TRY addr = %d", instr.iVal1));
            if (unwinding_) {
                unwind_further();
            } else if (catches_.size() == SIGNAL_HOTKEY_STACK) {
                signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: %s:%d ERROR Stack overflow\n", __func__,
                                    __LINE__);
                // The rest is missing, perhaps pages.
                tell(lingo_get_string(
                    "hotkey", "The hotkey program broke off: it came to a \"try\" more than 7 times"));
                return false;
            } else {
                trace(ktl::format("TRY push addr = %d", instr.iVal1));
                catches_.push_back(instr.iVal1);
            }
            break;
        case SIGNAL_HOTKEY_CMD_CATCH_BREAK:
            trace("CATCH_BREAK");
            break_ = true;
            break;
        }
        return true;
    }

    // False when a stop ended the wait first. Whoever stops waits for this thread, perhaps on the main one.
    bool hand_over(void (hotkey_run::*action)(const signal_hotkey_instr_t &)) {
        using clock = std::chrono::steady_clock;
        constexpr clock::time_point not_yet = clock::time_point::max();
        auto done = std::make_shared<std::atomic<clock::time_point>>(not_yet);
        auto statement = [run = shared_from_this(), action, index = pc_, done, counted = handed_over,
                          after_stop = is_stopped()](bool waited) {
            run->has_begun = true;
            if (!waited || after_stop || !run->is_stopped()) // else it was stopped before its turn came
                (*run.*action)(run->instr_[index]);
            *done = clock::now();
        };
        if (ends_scan(instr_[pc_]))
            ktl::post_to_main_thread(std::bind(std::move(statement), false));
        else
            ktl::post_to_main_thread(std::bind(run_in_turn, std::move(statement)));
        while (!is_stopped() && done->load() == not_yet)
            stop.wait_for(pace);
        if (done->load() == not_yet)
            return false;
        // From the handler's end: a slow one starts its scan last.
        if (!is_stopped())
            stop.wait_for(std::chrono::ceil<std::chrono::milliseconds>(done->load() + pace - clock::now()));
        return true;
    }

    static std::string describe(const signal_hotkey_instr_t &instr) {
        return '>' + instr.signal + (instr.msg ? "< >" + *instr.msg : "") + '<';
    }

    // These two run on the main thread.
    void send(const signal_hotkey_instr_t &instr) {
        const hotkey_run *outer = std::exchange(sending, this);
        signal_hotkey_trace(HOTKEY_TRACE_HAND_OVER, "INFO: Hotkey Invoke entry:%d    SIGNAL %s\n", __LINE__,
                            describe(instr).c_str());
        const escape_watch escape;
        ktl_script_signal_send(instr.signal, instr.msg, {.flags = signal_flags_});
        if (escape.was_pressed && !is_stopped())
            signal_hotkey_give_up(lingo_get_string("hotkey", "The steps end here: Escape was pressed"));
        sending = outer;
        signal_hotkey_trace(HOTKEY_TRACE_HAND_OVER, "INFO: Hotkey Invoke exit :%d    SIGNAL >%s<\n", __LINE__,
                            instr.signal.c_str());
    }

    void pause(const signal_hotkey_instr_t &instr) {
        bool abort = !signal_hotkey_pause_dialog.run || signal_hotkey_pause_dialog.run(instr.msg) != 0;
        // Once this run is stopped, the signal would hit whatever came after it.
        if (abort && !is_stopped())
            ktl_script_signal_send("signal-stop");
    }

    const std::shared_ptr<const signal_hotkey_t> program_;
    const std::vector<signal_hotkey_instr_t> &instr_;
    const std::uint32_t signal_flags_;
    int pc_ = 0;
    bool unwinding_ = false, break_ = false;
    std::vector<int> catches_; // only leaving takes one off
    std::vector<int> passes_;  // made so far, by the index of the UNTIL
    std::set<int> left_loops_; // by the index of their REPEAT
};

struct worker_t {
    std::mutex mutex; // of starters and stoppers; the thread never takes it
    std::shared_ptr<hotkey_run> run;
    std::jthread thread;
    std::atomic<bool> running = false;

    void stop() {
        if (!thread.joinable())
            return;
        if (running)
            run->stop.set();
        thread.join();
        run.reset();
    }
    // On the main thread: a program has something left to do.
    bool is_busy() {
        std::lock_guard lock(mutex);
        return (running && run->has_more()) || handed_over.use_count() > 1;
    }
    ~worker_t() { stop(); }
};

worker_t &worker() {
    static worker_t one;
    return one;
}

void tell_busy() {
    const char *reason =
        scan_runs() ? lingo_get_string("hotkey", "A scan is still running. Press again when it has ended.")
                    : lingo_get_string("hotkey", "Hotkey script active");
    tvk_status_put(nullptr, reason, TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
}

std::shared_ptr<signal_hotkey_t> compile_and_print(cstr name, cstr text) {
    auto program = signal_hotkey_new(name);
    signal_hotkey_parse_str(*program, text);
    signal_hotkey_print_cmd(*program, stdout);
    return program;
}

} // namespace

void signal_hotkey_thread_start(std::shared_ptr<const signal_hotkey_t> program) {
    if (!program)
        return signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: ERROR Hotkey thread entry\n");
    worker_t &w = worker();
    const bool acts_now = signal_hotkey_acts_now(*program), busy = scan_runs() || w.is_busy(),
               is_scan = acts_now || may_wait_for_scan(only_signal(*program));
    if (busy && acts_now)
        return tell_busy();
    if (w.running)
        signal_hotkey_trace(HOTKEY_TRACE_LOCK, "INFO: Hotkey thread stop thread\n");
    signal_hotkey_set_stop();
    std::uint32_t signal_flags = SIGNAL_FROM_HOTKEY;
    if (is_scan && busy)
        signal_flags |= SIGNAL_TYPED_AHEAD;
    auto run = std::make_shared<hotkey_run>(std::move(program), signal_flags);
    if (is_scan && !busy)
        run->begin_at_once(); // without the lock: its handler may stop programs
    std::lock_guard lock(w.mutex);
    w.stop();
    w.run = std::move(run);
    w.running = true;
    global_flags.flags |= GLOBAL_HOTKEY;
    w.thread = std::jthread([&w, run = w.run] {
        pthread_setname_np(pthread_self(), "signal-hotkey");
        run->execute();
        global_flags.flags &= ~GLOBAL_HOTKEY;
        w.running = false;
    });
}

bool signal_hotkey_acts_now(const signal_hotkey_t &program) {
    constexpr std::string_view signals[] = {"signal-ktl-insert-scan",
                                            "signal-ktl-replace-scan",
                                            "signal-ktl-batch-scan",
                                            "signal-ktl-batch-scan-with-placeholder",
                                            "signal-ktl-batch-scan-into-first-placeholder",
                                            "signal-img-mng-replace-with-placeholder",
                                            "signal-pad-batch-scan"};
    const std::string_view signal = only_signal(program);
    // The scan tool's own scan is waited for. But its sheet must not enter the job twice.
    return std::ranges::count(signals, signal)
           || (signal == "signal-tool-save-images-to-ktl" && !(global_flags.flags & GLOBAL_SCAN_TOOL));
}

bool signal_hotkey_scans_again(const signal_hotkey_t &program) {
    return ktl::key_repeats() && std::ranges::any_of(program.instr, [](const signal_hotkey_instr_t &instr) {
               return instr.cmd == SIGNAL_HOTKEY_CMD_SIGNAL && script_signal_starts_scan(instr.signal);
           });
}

void signal_hotkey_set_stop() {
    std::lock_guard lock(worker().mutex);
    worker().stop();
}

void signal_hotkey_stop_others() {
    std::lock_guard lock(worker().mutex);
    if (!hotkey_run::sending || worker().run.get() != hotkey_run::sending)
        worker().stop();
}

void signal_hotkey_give_up(const char *reason) {
    if (hotkey_run::sending) {
        std::lock_guard lock(worker().mutex);
        if (worker().run.get() != hotkey_run::sending)
            return;
        worker().stop();
    } else if (ktl_script_signal_file_test_sending()) {
        ktl_script_signal_file_test_stop(reason);
    } else {
        return;
    }
    tvk_status_put(nullptr, reason, TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
}

void signal_hotkey_drop_waiting() {
    std::lock_guard lock(worker().mutex);
    if (worker().running && !worker().run->has_begun)
        worker().stop();
}

bool signal_hotkey_running() {
    return worker().running;
}

bool signal_hotkey_is_busy() {
    return worker().is_busy();
}

void signal_hotkey_free(std::shared_ptr<signal_hotkey_t> &program) {
    if (std::exchange(program, nullptr))
        signal_hotkey_stop_others();
}

int signal_hotkey_execute_str(cstr text) {
    auto program = compile_and_print("Execute String", text);
    if (program->instr.empty())
        return 1;
    signal_hotkey_thread_start(program);
    return 0;
}

int signal_hotkey_test(cstr file, bool wait, bool execute) {
    auto text = tvk_read_file_to_mem(file);
    if (!text) {
        signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: %s:%d ERROR read file >%s<\n", __func__, __LINE__,
                            file.c_str());
        return 1;
    }
    auto program = compile_and_print("Test", text);
    if (execute)
        signal_hotkey_thread_start(program);
    if (execute && wait) {
        ktl::iterate_until([] { return !signal_hotkey_running(); });
        while (g_main_context_iteration(nullptr, FALSE)) { // what it told last
        }
    }
    return program->instr.empty();
}

int main_hotkey_parse(int argc, char **argv) {
    if (argc < 1) {
        std::printf("INFO: %s:%d ERROR no file name given\n", __func__, __LINE__);
        return 1;
    }
    signal_hotkey_debug = HOTKEY_TRACE_STEP | HOTKEY_TRACE_HAND_OVER | HOTKEY_TRACE_LOCK;
    int result = signal_hotkey_test(argv[0], true, true);
    signal_hotkey_debug = 0;
    return result;
}
