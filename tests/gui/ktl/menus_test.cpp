// No entry of a shipped menu, view or hotkey file leads nowhere, and no signal of the table loses its
// handler.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng.h"
#include "gui/queue/finalize_window.h"
#include "gui/signals/register.h"
#include "gui/toolkit/widget.h"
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

// A send to a misspelt name succeeds, so nobody would notice it.
TEST_F(AllWindows, EverySignalOfTheSourcesIsHandledOrDeclared) {
    // Files, options, groups of texts, and what one part of a window tells another.
    names others = {"signal-cfg",    "signal-cfg-write", "signal-check",  "signal-edit",
                    "signal-hotkey", "signal-list",      "signal-append", "signal-insert"};
    // Handled under a name that is put together, or by nobody as a rule.
    others.insert({"signal-img-mng-insert", "signal-usr-var-clear", "signal-script-scanner-list-changed",
                   "signal-script-state-changed"});
    names known = handled, used;
    for (const script_signal_properties_t &row : script_signal_get_properties_table())
        known.insert(row.signal);
    for (const char *folder : {"/src", "/share"})
        for (const auto &entry :
             std::filesystem::recursive_directory_iterator(KTL_SOURCE_DIR + std::string(folder))) {
            if (!entry.is_regular_file())
                continue;
            const std::string text = read_file(entry.path());
            used.merge(matches(text, R"re("(signal-(?!R-)[\w-]+)\\?")re"));
            // Windows and forms that are not open here.
            known.merge(matches(
                text, R"re((?:signal_add|signal_new|_handler)\(\s*(?:[\w.()[\]]+,\s+)?"(signal-[\w-]+)")re"));
            known.merge(matches(text, R"re(signal_\w+(?: += +|", )"(signal-[\w-]+)")re"));
        }
    EXPECT_GT(used.size(), 200u);
    std::erase_if(used, [&](const std::string &signal) {
        const auto next = known.lower_bound(signal); // a name, or the beginning of some
        return others.contains(signal)
               || (next != known.end()
                   && (*next == signal || (signal.ends_with('-') && next->starts_with(signal))));
    });
    EXPECT_THAT(used, IsEmpty());
}

class MainMenu : public gui_test {
protected:
    void SetUp() override {
        w.scan(1);
        settle();
        xdotool(pointer_to(w.ktl->m.status, 5, 5)); // where keys reach the window
    }
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    // Where the corner of the current page is that was scanned as its top left one.
    std::string top_left_is_now() {
        const auto file = tvk_img_mng_get_current_image_file_name(w.ktl->m.img_mng);
        const auto page = ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new_from_file(file->c_str(), nullptr));
        const int right = gdk_pixbuf_get_width(page.get()) - 4,
                  bottom = gdk_pixbuf_get_height(page.get()) - 4;
        auto brightness = [&page](std::pair<const char *, std::pair<int, int>> corner) {
            const auto [x, y] = corner.second;
            return gdk_pixbuf_get_pixels(page.get())[y * gdk_pixbuf_get_rowstride(page.get())
                                                     + x * gdk_pixbuf_get_n_channels(page.get())];
        };
        const std::pair<const char *, std::pair<int, int>> corners[] = {{"top left", {3, 3}},
                                                                        {"top right", {right, 3}},
                                                                        {"bottom right", {right, bottom}},
                                                                        {"bottom left", {3, bottom}}};
        return std::ranges::min(corners, {}, brightness).first;
    }

    std::optional<workstation> station{env.home.path()};
    workstation &w = *station;
};

TEST_F(MainMenu, TurnsThePage) {
    ignore_leaks(); // GTK loses a list node for each letter typed into an open menu
    const struct {
        std::vector<std::string> keys;
        const char *corner;
    } turns[] = {{{"alt+i", "e"}, "bottom left"},    {{"alt+i", "h"}, "top right"},
                 {{"alt+i", "1"}, "bottom right"},   {{"shift+alt+Left"}, "bottom left"},
                 {{"shift+alt+Right"}, "top right"}, {{"shift+alt+Down"}, "bottom right"}};
    for (const auto &[keys, corner] : turns) {
        ASSERT_EQ(top_left_is_now(), "top left");
        std::vector<std::string> words = {"key"};
        words.insert(words.end(), keys.begin(), keys.end());
        xdotool(words);
        EXPECT_TRUE(wait_until([&] { return top_left_is_now() == corner; })) << keys.back();
        EXPECT_TRUE(tvk_img_mng_get_current_display_name(w.ktl->m.img_mng)->ends_with(".jpg"));
        ktl_script_signal_send("signal-ktl-virtual-rescan-undo");
    }
}

TEST_F(MainMenu, ThePropertiesTellWhetherNamesShowTheirExtension) {
    auto name = [this] { return tvk_img_mng_get_current_display_name(w.ktl->m.img_mng).value(); };
    const std::string before = name();
    EXPECT_TRUE(before.ends_with(".jpg")) << before;
    when_shown("TvkKtlProp", [](GtkWidget *dialog) {
        GtkWidget *row = gtk_widget_get_parent(find(dialog, "Display image extensions"));
        gtk_button_clicked(GTK_BUTTON(find(row, "GtkCheckButton")));
        click(dialog, "Ok");
    });
    click(w.window, "Properties...");
    EXPECT_EQ(name() + ".jpg", before);
}

} // namespace
