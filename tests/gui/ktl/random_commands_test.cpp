// Commands at random, also those that no button offers in a state: keys, peers and programs send them anyway.
//
// KTL_RANDOM_COMMANDS sets their number for a long run.
#include "test-ktl/workstation.h"

#include "gui/signals/register.h"
#include "gui/signals/signal_properties.h"
#include "gui/toolkit/main_thread.h"
#include "test-gui/gui_test.h"

#include <random>
#include <regex>

using namespace ktl::test;

namespace {

enum class state { no_job, viewer, ready, in_batch };

// But for those that end the program, or reach other programs and machines.
std::vector<const char *> harmless_signals() {
    const std::regex harmful(
        "signal-(ktl-)?exit|shutdown|hibernation|scanner-select|setup|external|open-url");
    std::vector<const char *> signals;
    for (const auto &row : script_signal_get_properties_table())
        if (!std::regex_search(row.signal, harmful))
            signals.push_back(row.signal);
    return signals;
}

class RandomCommands : public gui_test, public testing::WithParamInterface<state> {
protected:
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    void enter(state wanted) {
        for (const char *signal : {"signal-pad-exit", "signal-tool-exit"})
            ktl_script_signal_send(signal);
        if (wanted == state::no_job) {
            tvk_ktl_close_job(ktl);
            return;
        }
        const int mode = wanted == state::viewer ? KTL_MODE_VIEWER : KTL_MODE_SCAN;
        if (ktl->m.job_file != job || ktl->m.mode != mode)
            if (tvk_ktl_open_job(ktl, job, mode) != 0) // it went to the queue
                tvk_ktl_open_job(ktl, job = station->new_job(), mode);
        if (wanted == state::ready)
            ktl->m.scanner->stop_and_wait();
        if (wanted == state::in_batch && !ktl->m.scanner->is_running()) {
            ktl_script_signal_send("signal-ktl-toggle-rescan", "off");
            ktl_script_signal_send("signal-ktl-batch-scan");
        }
    }

    std::optional<workstation> station{env.home.path()};
    TvkKtl *ktl = station->ktl.get();
    std::string job = ktl->m.job_file.value();
};

TEST_P(RandomCommands, LeaveAWindowThatScans) {
    ignore_leaks();
    station->scan(1);
    station->scan(2);
    ktl::timer closes_dialogs;
    auto close_one = [] {
        if (GtkWidget *modal = gtk_grab_get_current(); modal && GTK_IS_WINDOW(modal))
            close_window(modal);
    };
    closes_dialogs.start(30, [&] {
        ktl::post_to_main_thread(close_one); // which may ask again, in a loop of its own
        return true;
    });

    const char *wanted = std::getenv("KTL_RANDOM_COMMANDS");
    const std::vector<const char *> signals = harmless_signals();
    const char *const messages[] = {nullptr, nullptr, "on", "off", "pos=2"};
    std::minstd_rand chance(unsigned(GetParam()) + 1);
    for (int left = wanted ? std::atoi(wanted) : 15; left > 0; left--) {
        enter(GetParam());
        const char *signal = signals[chance() % signals.size()];
        ktl_script_signal_send(signal, messages[chance() % std::size(messages)]);
        ktl::iterate_until([] { return !gtk_events_pending(); }, std::chrono::milliseconds(100));
    }

    enter(state::no_job);
    station->new_job();
    station->scan(7);
    EXPECT_EQ(station->pages(), "7");
}

INSTANTIATE_TEST_SUITE_P(InEveryState, RandomCommands,
                         testing::Values(state::no_job, state::viewer, state::ready, state::in_batch));

} // namespace
