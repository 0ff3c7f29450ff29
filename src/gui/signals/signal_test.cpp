/*
 * Drives the program with signals from timers, either picked at random from the property table or
 * read from a signal file. The file test handles at most one line per tick and waits while a scan
 * or other work keeps the program from being idle. Its state lives in one object that the timer,
 * the message hook and the public functions share; an open file means that a test runs. When a
 * file with a signal-exit line is played without questions, the run counts as unattended, and the
 * first failure is printed and ends the program. ktl_script_signal_file_test_prepare decides this
 * and has to run before the test.
 */
#include "gui/signals/signal_test.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/min_lex.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

#include <filesystem>
#include <random>

namespace {

constexpr unsigned tick_ms = 100;

void note(const std::string &line) {
    dbg_printf("%s\n", line.c_str());
    LogPrint(1, "%s\n", line.c_str());
}

// Sends one signal per tick until the program exits.
gboolean random_tick(gpointer) {
    static std::minstd_rand chance; // never seeded, so that a run can be repeated
    if (global_prop.ktl_exit)
        return G_SOURCE_REMOVE;
    auto table = script_signal_get_properties_table();
    std::size_t index;
    // The table needs at least one row with this flag, or the search does not end.
    do
        index = chance() % table.size();
    while (!(table[index].flags & SIGNAL_FLAG_RANDOM_TEST));
    // Written before and after the sending: a "send" without its "return" names the signal whose
    // handler did not come back.
    auto trace = [&](const char *step) {
        dbg_printf("_script_signal_random_test: %s %zu >%s<\n", step, index, table[index].signal);
        LogPrint(1, "_script_signal_random_test: %s >%s<\n", step, table[index].signal);
    };
    trace("send  ");
    ktl_script_signal_send(table[index].signal);
    trace("return");
    return G_SOURCE_CONTINUE;
}

constexpr const char *end_signal = "signal-exit";

bool is_end(std::string_view line) {
    std::string word;
    return tvk_min_lex_get_str(line, word) == MIN_LEX_READ && word == end_signal;
}

// The steps answer whether the test goes on.
struct file_test_t {
    ktl::unique_file file; // null while no test runs
    bool stop = false, sending = false, failed = false, has_ended = false;
    std::string reason, hint; // the last one while a signal was handled
    std::optional<std::string> next_line;
    int loops = 0; // the passes left, plus 1
    long long pause = 0;
    int line_count = 0, line_in_pass = 0;

    // The order matters: a reason to end comes first, then waiting for idle, then the pause, and
    // only then the next line. Pause ticks therefore count only while idle.
    bool tick() {
        const bool is_idle = ktl_script_signal_state_is_idle(ktl_script_signal_get_current_state());
        const bool may_stop = is_idle || !global_prop.unattended; // a scan first tells what failed
        if (failed || (stop && may_stop) || global_prop.ktl_exit) {
            note("SCRIPT_SIGNAL_TEST(0.1): exit");
            return false;
        }
        if (!is_idle)
            return true;
        if (pause > 0) {
            note(ktl::format("SCRIPT_SIGNAL_TEST(1):  pause %lld", --pause));
            return true;
        }
        // Has to be asked before the read moves the position. "again" rewinds as well, so
        // line_in_pass restarts there, while line_count goes on.
        const bool is_new_pass = !next_line && std::ftell(file.get()) == 0;
        if (!next_line && (next_line = tvk_get_line(file.get()))) {
            line_count++;
            line_in_pass = is_new_pass ? 1 : line_in_pass + 1;
        }
        const bool ends = next_line && global_prop.unattended && is_end(*next_line);
        // In earlier passes the end line falls through to the rewind, and lines behind it are not
        // reached.
        if (next_line && !(ends && loops >= 3)) { // the end counts in the last pass
            // next_line is kept, so the following tick tries the same line without reading.
            if (ends && signal_file_work_goes_on && signal_file_work_goes_on())
                return true;
            has_ended = ends;
            // Emptying next_line first lets the next tick read on. The temporary that holds the
            // text lives until play returns.
            return play(*std::exchange(next_line, std::nullopt));
        }
        trace(2, ktl::format("EOF loop %d", loops));
        next_line.reset();
        std::rewind(file.get());
        // "loops 3" sets 4. The passes end with 4, 3 and 2, and the last comparison fails, so
        // three passes are played. Without a "loops" line the value is 0 and one pass is played.
        return loops-- >= 3;
    }

    bool play(std::string_view line) {
        std::string first, second;
        if (line.empty())
            trace(3, "buffer <= 0 exit");
        if (tvk_min_lex_get_str(line, first) != MIN_LEX_READ)
            return true;
        // Keywords are compared as prefixes and come before signal names, so a signal whose name
        // begins with one cannot be played.
        if (first.starts_with("exit")) {
            trace(4, "normal exit");
            return false;
        }
        bool has_second = tvk_min_lex_get_str(line, second) == MIN_LEX_READ;
        // Text that is no number counts as 0, and the upper limit leaves room for the plus 1 of
        // "loops".
        int number = std::min(ktl::read_c_int(second, 10).value_or(0), INT_MAX - 1);
        if (first.starts_with("again")) {
            std::rewind(file.get());
            trace(5, "again");
        } else if (!has_second) {
            trace(10, '>' + first + '<');
            send(first, nullptr);
        } else if (first.starts_with("loops")) {
            // The line comes by again in each pass; a count that is already set must not restart.
            if (loops == 0)
                trace(6, ktl::format("loops %d", loops = std::max(number, 0) + 1));
        } else if (first.starts_with("pause")) {
            // Ten ticks of 100 ms make a second, so "pause 3" waits 30 ticks.
            trace(7, ktl::format("pause %lld", pause = number * 10LL));
        } else if (first.starts_with("wait")) {
            // Nothing to do here, as tick waits for the idle state before each line anyway.
            trace(8, "wait " + second);
        } else {
            trace(9, '>' + first + "<>" + second + '<');
            send(first, second);
        }
        return true;
    }

    // Nobody would read it on the screen.
    void tell(const std::string &text) const {
        std::fprintf(stderr, "%s\n", text.c_str());
        LogPrint(1, "%s\n", text.c_str());
    }

    // Only the first failure is told; later ones often follow from it. The exit signal is posted,
    // so it is not sent from inside the handler that failed.
    void fail(cstr text) {
        if (std::exchange(failed, true))
            return;
        tell(ktl::format("line %d of the signal file: %s", line_in_pass, text.c_str()));
        ktl::post_to_main_thread([] { ktl_script_signal_send(end_signal); });
    }

    // Receives the program's messages in an unattended run. Information is only remembered, as
    // send needs it to judge a result; anything else fails a test that has begun.
    void hear(cstr text, unsigned flags) {
        if (flags & TVK_STATUS_INFO) {
            hint = text.str();
            return;
        }
        if (file || line_count > 0)
            return fail(text);
        tell(text.str()); // from the start, which holds no job yet
        // Before the test, a plain message only has the open dialogs cancelled, but a question
        // ends the process at once with status 1.
        if (!(flags & TVK_STATUS_QUESTION))
            return ktl::post_to_main_thread(ktl::modal_loop::cancel_all);
        LogClose();
        std::_Exit(1);
    }

    void send(cstr signal, cstr msg) {
        if (signal.view().starts_with('#')) // a comment
            return;
        if (global_prop.unattended && !ktl_script_signal_is_handled(signal))
            return fail("there is no signal " + signal.str());
        if (global_prop.unattended && signal.view().find("-batch-scan") != std::string_view::npos)
            return fail("a batch goes on until an operator ends it: scan each page by itself");
        sending = true;
        // Cleared first, so that a hint left afterwards comes from this signal's handler.
        hint.clear();
        const int result = ktl_script_signal_send(signal, msg, {.flags = SIGNAL_FROM_HOTKEY});
        sending = false;
        if (global_prop.unattended && result != 0 && !hint.empty()) // a move answers so too, and says nothing
            fail(hint);
    }

    void trace(int step, const std::string &text) const {
        note(ktl::format("SCRIPT_SIGNAL_TEST(%d): %d %s", step, line_count, text.c_str()));
    }
} file_test;

// Closing the file marks the test as over, and the return value then removes the timer. An
// unattended run that stops before its signal-exit becomes a failure here.
gboolean file_tick(gpointer) {
    if (!file_test.tick()) {
        file_test.file.reset();
        if (global_prop.unattended && !file_test.has_ended)
            file_test.fail(file_test.stop ? file_test.reason : "the playing ends before its signal-exit");
    }
    return ktl_script_signal_file_test_active();
}

} // namespace

std::function<bool()> signal_file_work_goes_on;

int ktl_script_signal_random_test() {
    g_timeout_add(tick_ms, random_tick, nullptr);
    return 0;
}

void ktl_script_signal_file_test_prepare(cstr file) {
    if (!global_prop.no_ask || !std::filesystem::is_regular_file(file.str())) // a pipe is read only once
        return;
    const ktl::unique_file lines(tvk_fopen(file, "r"));
    // Stops at the first end line. The file is opened again for playing, so this reading does not
    // move the test's position.
    for (std::optional<std::string> line;
         lines && !global_prop.unattended && (line = tvk_get_line(lines.get()));)
        global_prop.unattended = is_end(*line);
    if (global_prop.unattended)
        ktl::on_message = [](cstr text, unsigned flags) { file_test.hear(text, flags); };
}

int ktl_script_signal_file_test(cstr file) {
    if (ktl_script_signal_file_test_active())
        return 0;
    // Resets everything, including an earlier stop or failure, except line_count, by which hear
    // knows that a test has begun.
    file_test = {.file = ktl::unique_file(tvk_fopen(file, "r")), .line_count = file_test.line_count};
    if (!file_test.file) {
        note("_script_signal_file_test: ERROR open >" + file.str() + '<');
        file_test.failed = global_prop.no_ask;
        return 1;
    }
    g_timeout_add(tick_ms, file_tick, nullptr);
    return 0;
}

// Takes effect at the next tick; an unattended run first waits until the program is idle.
void ktl_script_signal_file_test_stop(cstr reason) {
    file_test.stop = true;
    file_test.reason = reason.str();
}

// Asked at the end of the program: 1 after a failure, also when an unattended run has not reached
// its signal-exit.
int ktl_script_signal_file_test_status() {
    if (global_prop.unattended && !file_test.has_ended)
        file_test.fail("the program ends before its signal-exit");
    return file_test.failed;
}

bool ktl_script_signal_file_test_sending() {
    return file_test.sending;
}

bool ktl_script_signal_file_test_active() {
    return file_test.file != nullptr;
}
