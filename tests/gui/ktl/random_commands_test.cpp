// Commands at random, also those that no button offers in a state: keys, peers and programs send them anyway.
// And real keys at random, many of them during a scan.
//
// KTL_RANDOM_COMMANDS sets their number for a long run.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_properties.h"
#include "gui/toolkit/main_thread.h"
#include "image/tvk_img_check.h"
#include "test-gui/gui_test.h"
#include "test-gui/screen.h"

#include <random>
#include <regex>
#include <set>

using namespace ktl::test;

namespace {

// What the workstation is doing when a random command arrives. The value also selects the series
// of random numbers.
enum class state { no_job, viewer, ready, in_batch };

// But for those that end the program, or reach other programs and machines.
std::vector<const char *> harmless_signals() {
    // The expression is searched for anywhere in the name, so one word excludes a whole group of
    // signals. "signal-pad-exit" stays in, because "exit" must follow "signal-" or "signal-ktl-"
    // directly.
    const std::regex harmful(
        "signal-(ktl-)?exit|shutdown|hibernation|scanner-select|setup|external|open-url");
    std::vector<const char *> signals;
    for (const auto &row : script_signal_get_properties_table())
        if (!std::regex_search(row.signal, harmful))
            signals.push_back(row.signal);
    return signals;
}

// A value that is not a number becomes 0, and then the loops run no command.
int wanted_count(int usual) {
    const char *wanted = std::getenv("KTL_RANDOM_COMMANDS");
    return wanted ? std::atoi(wanted) : usual;
}

// Keeps a workstation for random input and a timer that answers the dialogs this input opens.
class WithWorkstation : public gui_test {
protected:
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // Whenever one is open, `answer` gets it.
    void answer_dialogs(std::function<void(GtkWidget *dialog)> answer) {
        // The timer runs beside the test, because a dialog can hold up the very call that opened
        // it.
        answers_dialogs.start(30, [answer] {
            ktl::post_to_main_thread([answer] { // which may ask again, in a loop of its own
                // A modal dialog holds the grab. There may be none, or it may belong to a widget
                // that is not a window, such as a pressed button.
                if (GtkWidget *modal = gtk_grab_get_current(); modal && GTK_IS_WINDOW(modal))
                    answer(modal);
            });
            return true;
        });
    }

    std::optional<workstation> station{env.home.path()};
    // Taken from the station, so it must be declared after it, and it is of no use once TearDown
    // has destroyed the station.
    TvkKtl *ktl = station->ktl.get();
    ktl::timer answers_dialogs;
};

class RandomCommands : public WithWorkstation, public testing::WithParamInterface<state> {
protected:
    // Brings the window into the wanted state whatever the last command left behind, since that
    // may have closed the job, changed the mode or started a scan. The pad and the tool are ended
    // first.
    void enter(state wanted) {
        for (const char *signal : {"signal-pad-exit", "signal-tool-exit"})
            ktl_script_signal_send(signal);
        if (wanted == state::no_job) {
            tvk_ktl_close_job(ktl);
            return;
        }
        const int mode = wanted == state::viewer ? KTL_MODE_VIEWER : KTL_MODE_SCAN;
        // Opens the job again only if it or its mode has changed. If that fails, a new job takes
        // its place and is remembered for the following rounds.
        if (ktl->m.job_file != job || ktl->m.mode != mode)
            if (tvk_ktl_open_job(ktl, job, mode) != 0) // it went to the queue
                tvk_ktl_open_job(ktl, job = station->new_job(), mode);
        if (wanted == state::ready)
            ktl->m.scanner->stop_and_wait();
        // A batch that is still running is left to run; otherwise the rescan is switched off
        // before a new batch starts.
        if (wanted == state::in_batch && !ktl->m.scanner->is_running()) {
            ktl_script_signal_send("signal-ktl-toggle-rescan", "off");
            ktl_script_signal_send("signal-ktl-batch-scan");
        }
    }

    std::string job = ktl->m.job_file.value();
};

TEST_P(RandomCommands, LeaveAWindowThatScans) {
    ignore_leaks();
    station->scan(1);
    station->scan(2);
    // Dialogs are closed without a choice, so no command gets a confirmation.
    answer_dialogs(close_window);
    const std::vector<const char *> signals = harmless_signals();
    // The null stands twice, so two of five commands on average go without a message.
    const char *const messages[] = {nullptr, nullptr, "on", "off", "pos=2"};
    // A fixed seed for each state makes a failure repeatable. The 1 is added because this
    // generator treats a seed of 0 like 1, and two states would then share a series.
    std::minstd_rand chance(unsigned(GetParam()) + 1);
    for (int left = wanted_count(15); left > 0; left--) {
        enter(GetParam());
        const char *signal = signals[chance() % signals.size()];
        ktl_script_signal_send(signal, messages[chance() % std::size(messages)]);
        // Lets the command take effect. The limit is needed since a running batch can keep events
        // coming.
        ktl::iterate_until([] { return !gtk_events_pending(); }, std::chrono::milliseconds(100));
    }

    // Whatever has happened, a new job must take a scan and contain that one page and nothing
    // else.
    enter(state::no_job);
    station->new_job();
    station->scan(7);
    EXPECT_EQ(station->pages(), "7");
}

using scans = std::set<std::string>;

class RandomKeys : public WithWorkstation {
protected:
    // The file of a page; "" for a placeholder, which a scan may fill.
    std::string current() {
        return tvk_img_mng_get_current_image_format(pages) == IMG_TYPE_PLACEHOLDER
                   ? ""
                   : tvk_img_mng_get_current_image_file_name(pages).value_or("");
    }
    // Collects the files by visiting the pages one by one, then returns to where it was. The
    // manager counts places from 1 and the goto from 0, hence the minus 1.
    scans all() {
        const int place = ktl::img_mng::manager(pages).m.current;
        scans found;
        for (int pos = 0; pos < station->page_count(); pos++) {
            tvk_img_mng_move_goto(pages, pos);
            found.insert(current());
        }
        tvk_img_mng_move_goto(pages, place - 1);
        return found;
    }

    GtkWidget *pages = ktl->m.img_mng;
};

TEST_F(RandomKeys, CostNoScanButTheOneThatWasMeant) {
    // What a key may do to the current page. In replace mode a key that adds counts as one that
    // replaces.
    enum effect { adds, replaces, other };
    constexpr std::pair<const char *, effect> keys[] = {
        // One of the first four in every second case.
        {"F5", adds},          {"F6", adds},          {"F7", other},       {"F8", replaces},
        {"alt+1", adds},       {"alt+b", adds},       {"ctrl+i", other},   {"ctrl+r", replaces},
        {"ctrl+p", adds},      {"ctrl+alt+p", other}, {"alt+a", other},    {"ctrl+alt+r", replaces},
        {"alt+Left", other},   {"alt+Right", other},  {"alt+Home", other}, {"alt+End", other},
        {"alt+Delete", other}, {"alt+Insert", other}, {"alt+q", other},    {"Escape", other}};
    for (int sheet : {1, 2, 3, 4})
        station->scan(sheet);
    settle();
    xdotool(pointer_to(ktl->m.status, 5, 5));

    std::minstd_rand chance(1);
    // "stored" holds the scans that must still be there after a round, "meant" those that a key or
    // an answer was allowed to remove.
    scans stored = all(), meant;
    // A page committed during the round is protected from then on, not just from the next round.
    ktl_script_signal_add(station->window, "signal-img-mng-commit", [&] { stored.insert(current()); });
    answer_dialogs([&](GtkWidget *dialog) {
        // About half of the questions with a "Yes" are confirmed. The page is noted before the
        // click, because afterwards another one is current.
        const bool deletes = chance() % 2 && find(dialog, "Yes");
        if (deletes)
            meant.insert(current());
        deletes ? click(dialog, "Yes") : close_window(dialog);
    });
    for (int left = wanted_count(12); left > 0; left--) {
        const bool replace_mode = chance() % 4 == 0;
        ktl_script_signal_send("signal-img-mng-set-replace-mode", replace_mode ? "on" : "off");
        // The scanner takes its time: until all keys are pressed, when it is held.
        ktl->m.scanner->set_paused(chance() % 2);
        std::string pressed = replace_mode ? "in replace mode" : "";
        for (int count = 0; count < 4; count++) {
            // Half of the draws are limited to the first four keys; the other half take from the
            // whole table, which includes them again.
            const std::size_t choice = chance() % 2 ? 4 : std::size(keys);
            const auto [key, effect] = keys[chance() % choice];
            // Must come before the key is pressed, while the page that it will replace is still
            // the current one.
            if (effect == replaces || (effect == adds && replace_mode))
                meant.insert(current());
            xdotool({"key", key});
            settle();
            pressed.append(" ").append(key);
            const std::chrono::milliseconds until_next(chance() % 3 * 100);
            // The condition is never true, so this keeps the main loop going for 0, 100 or 200
            // milliseconds and the next key falls into different moments of a scan.
            ktl::iterate_until([] { return false; }, until_next);
        }
        // The scanner must be released before the wait, or a held scan would keep the flags set.
        // The stop ends a batch that one of the keys may have started.
        ktl->m.scanner->set_paused(false);
        settle();
        ktl_script_signal_send("signal-batch-stop");
        ASSERT_TRUE(wait_until([] { return global_flags.flags == 0; })) << pressed;
        const scans now = all();
        // Placeholders are skipped. Any other scan must still be there or have been noted as
        // meant.
        for (const std::string &scan : stored)
            EXPECT_TRUE(scan.empty() || now.contains(scan) || meant.contains(scan)) << pressed;
        // The result is the starting point of the next round, so a loss is reported once, with the
        // keys that caused it.
        stored = now;
        meant.clear();
    }
}

INSTANTIATE_TEST_SUITE_P(InEveryState, RandomCommands,
                         testing::Values(state::no_job, state::viewer, state::ready, state::in_batch));

} // namespace
