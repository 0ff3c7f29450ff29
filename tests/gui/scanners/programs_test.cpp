// The real programs, worked with the real pointer.
#include "fixture.h"

#include "gui/scanners/tvk_setup.h"
#include "gui/toolkit/widget.h"
#include "test-support/run_tool.h"

#include <future>

using namespace ktl::test;

namespace {

// A running program. Its controls are where they are in the same window built here.
class program {
public:
    // The twin is shown only to be measured. The point kept for a control lies 20 right of and 10
    // below its corner, 42 below for "list", counted from the twin's own corner. The title is
    // copied before the twin is destroyed, and the real program starts after that, so a search by
    // title cannot hit the twin.
    program(const std::string &name, GtkWidget *twin, std::initializer_list<const char *> controls)
        : title_(gtk_window_get_title(GTK_WINDOW(twin))) {
        gtk_widget_show_all(twin);
        settle();
        for (const char *control : controls)
            gtk_widget_translate_coordinates(find(twin, control), twin, 20, control == cstr("list") ? 42 : 10,
                                             &places_[control].x, &places_[control].y);
        gtk_widget_destroy(twin);
        settle();
        // run_tool hands back the exit status and the output, so it runs on a thread of its own
        // while the test goes on clicking. A program that hangs is ended by timeout after 120
        // seconds and then fails expect_clean_end with a status other than 0.
        result_ = std::async(std::launch::async, [name] {
            return run_tool({"/usr/bin/timeout", "120", KTL_BIN_DIR "/" + name});
        });
    }

    // With --sync the search waits until a visible window has the title, so a click may directly
    // follow the start. A control not named in the constructor makes at() throw.
    void click(const std::string &control) {
        GdkPoint place = places_.at(control);
        xdotool({"search", "--sync", "--onlyvisible", "--name", title_, "mousemove", "--window", "%1",
                 std::to_string(place.x), std::to_string(place.y), "click", "1"});
    }
    // Blocks until the program has ended. The future gives its result up once, so this can be
    // called a single time per program.
    void expect_clean_end() {
        tool_result result = result_.get();
        EXPECT_TRUE(result.status == 0 && !result.says("Gtk-") && !result.says("ERROR")) << result.output;
    }

private:
    std::string title_;
    std::map<std::string, GdkPoint> places_;
    std::future<tool_result> result_;
};

using Programs = scanner_test;

TEST_F(Programs, AScannerEnteredInSetupIsFoundByTheDeviceFinder) {
    skv_srv simulated;
    // The setup program must be able to hold the main configuration itself, so this process lets
    // go of it first.
    ktl_env_cfg_close(nullptr);

    program setup("setup", tvk_setup_new(nullptr, false), {"DEFAULT_SCANNER", "Save"});
    setup.click("DEFAULT_SCANNER");
    xdotool({"key", "ctrl+a", "type", simulated.host()});
    setup.click("Save");
    setup.expect_clean_end();
    EXPECT_EQ(defined("0000000000").mac, "020000000001");
    EXPECT_THAT(read_file(ktl_env_get(nullptr, "KTL_CFG_FILE")), HasSubstr("\"0000000000\""));

    tvk_device_finder_set_standalone(true);
    program finder("device-finder", tvk_device_finder_new(), {"list", "Refresh", "Close"});
    finder.click("list");
    finder.click("Refresh");
    // The name is written by another process, which causes no event in this one. The timer keeps
    // the main loop waking up, so that the condition is looked at again.
    ktl::timer look_again;
    look_again.start(50, [] { return true; });
    EXPECT_TRUE(wait_until([] { return defined("0000000000").device_name == "VirtualRescan"; }));
    finder.click("Close");
    finder.expect_clean_end();
}

} // namespace
