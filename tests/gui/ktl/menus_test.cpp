// No entry of a shipped menu, view or hotkey file leads nowhere, and no signal of the table loses its
// handler.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/queue/finalize_window.h"
#include "gui/signals/register.h"
#include "test-gui/gui_test.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <regex>
#include <set>

using namespace ktl::test;
using testing::IsEmpty;

namespace {

using names = std::set<std::string>;

names matches(const std::string &text, const char *pattern) {
    const std::regex expression(pattern);
    names found;
    for (std::sregex_iterator each(text.begin(), text.end(), expression), end; each != end; ++each)
        found.insert(each->str(1));
    return found;
}

// A main window with the capture pad, the scan tool and the queue open beside it.
class AllWindows : public gui_test {
protected:
    AllWindows() {
        for (const char *opener : {"signal-ktl-capturepad", "signal-ktl-scantool"})
            ktl_script_signal_send(opener);
        queue_window = gtk_widget_get_toplevel(finalize_open_window());
        settle();
        const std::string list = env.home.path() + "/handlers";
        std::FILE *stream = std::fopen(list.c_str(), "w");
        ktl_script_print_signals(stream);
        std::fclose(stream);
        handled = matches(read_file(list), "signal: (\\S+) +0x");
    }
    void TearDown() override {
        global_prop.ktl_exit_quick = 1;
        gtk_widget_destroy(queue_window);
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    names without_handler(names signals) const {
        std::erase_if(signals, [this](const std::string &signal) { return handled.contains(signal); });
        return signals;
    }

    std::optional<workstation> station{env.home.path()};
    GtkWidget *queue_window;
    names handled;
};

TEST_F(AllWindows, EveryEntryButtonAndKeyHasItsHandler) {
    const auto signals_in = [](const std::string &file) {
        return matches(read_file(file), "\"(signal-[a-z0-9-]+)");
    };
    const std::string menus = KTL_ENV->path_scripte + "/";
    const std::string keys = KTL_ENV->path_ktl_root + "/job-templates/";
    for (const std::string &file :
         {menus + "ktl-menu.ktl-scr", menus + "pad-menu.ktl-scr", menus + "tool-menu.ktl-scr",
          menus + "finalize-menu.ktl-scr", KTL_ENV->path_view_system + "/default/scripte/ktl-sidebar.ktl-scr",
          keys + "default/ktl-hotkeys", keys + "book/ktl-hotkeys"}) {
        const names used = signals_in(file);
        EXPECT_FALSE(used.empty()) << file;
        EXPECT_THAT(without_handler(used), IsEmpty()) << file;
    }
    // The pad as a program of its own has no main window to answer for it.
    for (const std::string &signal : signals_in(menus + "pad-standalone-menu.ktl-scr"))
        EXPECT_TRUE(handled.contains(signal)
                    && (signal.starts_with("signal-pad-") || signal == "signal-stop"))
            << signal;
}

TEST_F(AllWindows, OnlyTheKnownRowsOfTheTableLackAHandler) {
    names rows;
    for (const script_signal_properties_t &row : script_signal_get_properties_table())
        rows.insert(row.signal);
    // Nothing serves these rows; stored hotkey programs and signal files may still name them.
    names expected = {"signal-test",
                      "signal-open-url",
                      "signal-pad-setup-scanner",
                      "signal-tool-setup-scanner",
                      "signal-tool-save-image",
                      "signal-tool-set-one-rectangle",
                      "signal-tool-set-one-hsplit",
                      "signal-tool-set-one-vsplit",
                      "signal-tool-set-one-ext-hsplit",
                      "signal-tool-set-one-ext-vsplit"};
    // These belong to the job window and the script editor.
    expected.insert({"signal-job-exit", "signal-ktl-setup-scanner"});
    EXPECT_EQ(without_handler(rows), expected);
}

} // namespace
