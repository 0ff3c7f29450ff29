// A whole window from one script, with all that can drive it, and scripts that nobody should have written.
#include "../script/script_fixture.h"
#include "base/net/tvk_inet.h"
#include "gui/dialog/register.h"
#include "gui/fields/register.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/widget.h"

#include <gdk/gdkkeysyms.h>

using namespace ktl::test;

namespace {

// The ids, the remote names and the short signals "load", "store" and "reset" are what the tests
// use to reach this window. The program of the button "both" scans, waits for an answer, scans
// again and stores last, so a stored title tells that all its steps are over.
constexpr const char *window_script = R"(
variable "ktl-cfg-t" "book";
item top window { title = "Book"; width = 640; height = 360; init_accel_group = 1; item vbox {
    item menu_bar { add = box; item menu_item { label = "_Job"; item menu {
        item menu_image_item delete { label = "_Delete"; signal = "signal-ktl-job-delete"; } } } }
    item toolbar { add = box;
        item tool_button scan { tooltip = "Scan"; signal = "signal-ktl-single-scan"; }
        item tool_button { tooltip = "Stop"; signal = "signal-stop"; }
        item separator_tool_item {}
        item tool_toggle_button rescan { icon = rescan; tooltip = "Rescan"; signal = "signal-ktl-toggle-rescan"; } }
    item hbox { add = box; expand = 1; fill = 1; padding = 12;
        item cfg_box { add = box; expand = 1; fill = 1; padding = 12; ktl_cfg = book;
            signal_get_cfg = load; signal_set_cfg = store; signal_default = reset;
            item cfg_entry { label = "Title"; var = title; default_value = "Untitled"; remote = title; }
            item cfg_check { label = "Read the text"; var = ocr; typ = int; remote = ocr; } }
        item vbox { add = box; padding = 12; spacing = 6;
            item button { add = box; label = "Scan both sides"; remote = both; signal = "signal-state-ready-viewer";
                signal_prg = "signal \"signal-ktl-single-scan\"; pause \"Turn the page\";"
                             "signal \"signal-ktl-single-scan\"; signal \"store\";"; } } }
    item status { add = box; } } })";

// One configuration serves both sides: the script gets it as "book", and the tests look at it
// directly or read its file anew.
class ScriptWindow : public script_fixture {
protected:
    ScriptWindow() {
        ktl::register_dialog();
        ktl::register_fields();
    }

    // The scan signal gets a handler that plays the scanner, while the two other signals are
    // merely recorded. The configuration is set before the script runs because the box refers to
    // it, and an error in the script ends the opening before anything is loaded.
    void open() {
        listen("signal-ktl-job-delete");
        listen("signal-ktl-toggle-rescan");
        ktl_script_signal_add(top(), "signal-ktl-single-scan", [this] { scan(); });
        loaded = ktl_script_load_from_mem(window_script);
        ktl_script_var_set(loaded.get(), "ktl-cfg-t", "book", cfg.get());
        window = ktl_script_exec(*loaded, "window", nullptr);
        ASSERT_EQ(loaded->error_list, lines());
        ktl_script_signal_send("load");
        gtk_widget_hide(top());
        gtk_widget_show_all(window);
        settle();
    }

    // As a scanner's thread does it: the state tells when it is over.
    void scan() {
        // A second scan may begin only when the first is over, so this also checks that a program
        // of several scans waits for each of them.
        EXPECT_EQ(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_SCAN_READY);
        ktl_script_change_state("state-scan-active");
        EXPECT_FALSE(is_usable("scan"));
        // The page is counted and announced before the state returns to ready, so whoever waits
        // for that state finds the page already there.
        scanner.start(150, [this] {
            ktl_script_signal_send("signal-ktl-status-put",
                                   "msg=Page " + std::to_string(++pages) + "&flags=17");
            ktl_script_change_state("state-scan-ready");
            return false;
        });
    }

    bool is_usable(cstr id) { return gtk_widget_is_sensitive(ktl_script_search_widget_by_id(*loaded, id)); }
    // Reads the file again on each try, as the storing may happen later than the call that asked
    // for it.
    bool stores(cstr title) {
        return wait_until(
            [&] { return title == ktl_cfg_id_get_str(&ktl_cfg_open_read(file)->item, "title", ""); });
    }
    // Only prepares the answer, so it has to be called before the step that brings up the pause.
    void answer_pause(const char *button) {
        when_shown("HotkeyPause", [button](GtkWidget *pause) { real_click(find(pause, button)); });
    }

    std::string file = env.home / "book";
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    std::unique_ptr<ktl_script_t> loaded;
    GtkWidget *window = nullptr;
    ktl::timer scanner;
    int pages = 0;
};

TEST_F(ScriptWindow, FollowsRightsAndThePointer) {
    restrict_to_supervisor("DeleteJob");
    open();
    // Scanning must work for both users, but deleting only for the supervisor. One scan in each
    // round makes the "Page 2" that is looked for afterwards.
    for (int mode : {MODES_STORAGE_OPERATOR, MODES_STORAGE_SUPERVISOR}) {
        log_in(mode);
        real_click(find(window, "Scan"));
        ASSERT_TRUE(wait_until([&, before = pages] { return pages > before; }));
        EXPECT_EQ(is_usable("delete"), mode == MODES_STORAGE_SUPERVISOR);
    }
    EXPECT_TRUE(find(window, "Page 2"));
    keep_screenshot(window, "book-window");
}

TEST_F(ScriptWindow, IsDrivenByAPeerAKeyAndLua) {
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    ktl_remote_ctrl_server_init(0);
    ASSERT_EQ(ktl_remote_ctrl_start(), 0);
    open();
    // The port is known only once the server is running, so it is waited for before the peer
    // connects.
    ASSERT_TRUE(wait_until([] { return remote_ctrl_get_port(*remote_ctrl) != 0; }));
    tvk_inet_t peer{"127.0.0.1", remote_ctrl_get_port(*remote_ctrl)};
    ASSERT_EQ(tvk_inet_connect(peer), INET_OK);
    answer_pause("Continue");
    // The peer fills two fields by their remote names and then presses the button, whose program
    // makes two pages. The escaped quotes must arrive in the title as plain ones.
    tvk_inet_snd(peer, R"(set entry "title" "The \"Atlas\""; set toggle "ocr" on; set button "both";)");
    ASSERT_TRUE(stores("The \"Atlas\""));
    EXPECT_EQ(ktl_cfg_id_get_int(&cfg->item, "ocr", 0), 1);
    EXPECT_EQ(pages, 2);

    auto keys = hotkey_init(window);
    // The loop has no end of its own. "Abort" at the first pause leads to the part after "catch",
    // so exactly one page is added to the two before and the rescan signal follows with "off".
    hotkey_set_key(*keys, GDK_KEY_F5, 0, "try; repeat; ctrl scan single; pause; catch; ctrl scan rescan off;",
                   nullptr, nullptr);
    answer_pause("Abort");
    // Puts the focus into the window, so that the key pressed next reaches it.
    real_click(find(window, "Title"));
    xdotool({"key", "F5"});
    ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
    EXPECT_EQ(take_sent(), lines{"signal-ktl-toggle-rescan off"});
    EXPECT_EQ(pages, 3);

    write_file(env.home / "a.lua", R"(lua_signal_send("reset", ""); lua_signal_send("store", ""))");
    // The answer to the file dialog is prepared first, because loading the Lua script asks for the
    // file. The script resets the title to its default and then stores it.
    choose_when_asked(env.home / "a.lua");
    ASSERT_EQ(lua_ktl_load(window), LUA_KTL_OK);
    EXPECT_TRUE(stores("Untitled"));
}

TEST_F(ScriptWindow, HostileItemsGiveNoWarningAndDoNotOutliveTheirScript) {
    skip_window_checks();
    // The byte 0xff occurs in no valid UTF-8 text, the minimum lies above the maximum, and the
    // sizes are negative or huge. Both the outer and the inner item get all of this.
    const std::string attributes =
        "label = \"\xff\"; title = \"\xff\"; spacing = -5; padding = 2000000000; add = box;"
        "min = 9; max = -9; entry_x = -99; format = \"%n\"; default_value = \"\xff\";";
    // Several pairs put an item where it does not belong, such as an assistant's page in a plain
    // hbox or an entry inside a radio field.
    const std::pair<std::string, std::string> cases[] = {
        {"top", "cfg_box"},         {"dialog", "cfg_box"},     {"assistant", "assistant_page"},
        {"hbox", "assistant_page"}, {"hbox", "tool_button"},   {"cfg_box", "cfg_spin"},
        {"cfg_box", "cfg_date"},    {"cfg_radio", "cfg_entry"}};
    ignore_leaks(); // GTK's assistant
    for (const auto &[outer, inner] : cases) {
        const std::string text = "item cfg_box main { item " + outer + " {" + attributes + " item " + inner
                                 + " {" + attributes + "} } }";
        GtkWidget *built = tvk_script_from_mem(text, "main", nullptr);
        ASSERT_TRUE(tvk_script_get_script(built)) << text;
        gtk_widget_destroy(show(built));
        // These boxes name no load signal, so they would listen to this default one. Sent after
        // the window is destroyed, it must find no handler that still points to a freed widget.
        EXPECT_EQ(ktl_script_signal_send("cfg-box-signal-get-cfg"), 0);
    }
}

} // namespace
