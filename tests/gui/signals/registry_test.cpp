/*
 * Checks the table that connects signal names with handlers, widgets and button ids. Handlers
 * belong to an owner widget and go when it goes; tied widgets become usable or not with the
 * handlers, the state and the sensitivity of their signal. Several tests change the table while a
 * signal is being delivered, or send from other threads, whose signals the main loop has to
 * handle. The rest covers workspace signals and the file and list of known signals.
 */
#include "fixture.h"

#include "cfg/ktl_cfg.h"
#include "common/global_prop.h"
#include "gui/signals/button_id.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <thread>

using Registry = signals_test;

TEST_F(Registry, CallsAllHandlersInOrderAndGivesTheLastResult) {
    GtkWidget *first = widget(), *src = widget();
    int data = 0;
    ktl_script_signal_add(first, "x", [&](const script_signal_call_t &call) {
        EXPECT_TRUE(call.dst == first && call.src == src && call.user_data == &data && call.flags == 1);
        heard.push_back(call.msg);
        return 5;
    });
    ktl_script_signal_add(widget(), "x", [&] { return heard.push_back("second"), 7; });
    // The result is that of the last handler, 7, and neither the first one's 5 nor a sum.
    EXPECT_EQ(ktl_script_signal_send("x", "hello", {.src = src, .user_data = &data, .flags = 1}), 7);
    EXPECT_EQ(heard, (texts{"hello", "second"}));
    EXPECT_EQ(ktl_script_signal_send("unknown"), 0);
    EXPECT_EQ(ktl_script_signal_send(nullptr), 1);
}

TEST_F(Registry, RefusesDuplicates) {
    GtkWidget *a = widget(), *b = widget();
    // The steps build on each other, so their order matters. One owner may take a name once and
    // another owner may share it, but "signal-ktl-single-scan" allows a single handler in all. No
    // owner is refused here because "x" already has handlers.
    const struct {
        GtkWidget *dst;
        const char *signal;
        int result;
    } steps[] = {{a, "x", 0},
                 {a, "x", 1},
                 {b, "x", 0},
                 {nullptr, "x", 1},
                 {a, "", 1},
                 {a, "signal-ktl-single-scan", 0},
                 {b, "signal-ktl-single-scan", 1},
                 {a, "signal-stop", 0}};
    for (const auto &step : steps)
        EXPECT_EQ(ktl_script_signal_add(step.dst, step.signal, [] {}), step.result) << &step - steps;
}

TEST_F(Registry, AScriptReachesOnlyItsOwnHandlers) {
    // The two pointers serve only as distinct identities. No script stands behind them, so nothing
    // may look into them.
    auto *one = reinterpret_cast<ktl_script_t *>(&heard), *other = reinterpret_cast<ktl_script_t *>(&env);
    ktl_script_signal_add(
        widget(), "x", [&] { heard.push_back("one"); }, one);
    ktl_script_signal_add(
        widget(), "x", [&] { heard.push_back("other"); }, other);
    ktl_script_signal_send("x", nullptr, {.script = other});
    ktl_script_signal_send("x");
    EXPECT_EQ(heard, (texts{"other", "one", "other"}));
}

TEST_F(Registry, AHandlerMayDestroyItsOwnerTheNextOneAndTheSendersTexts) {
    GtkWidget *first = widget(), *second = widget();
    // The text is too long for the string's internal buffer, so the reset below really frees the
    // memory that the sender passed as name and message.
    auto name = std::make_unique<std::string>("a name too long for the string's own buffer");
    // Destroying the owner removes this handler while it runs, yet its captured string has to stay
    // valid until it returns. The second handler is gone before its turn, while the one added here
    // is still called in the same send, with the message intact: "a name".
    ktl_script_signal_add(first, *name, [&, mine = std::string(100, 'm')] {
        gtk_widget_destroy(first);
        gtk_widget_destroy(second);
        ktl_script_signal_add(widget(), *name, [&](cstr msg) { heard.push_back(msg.str().substr(0, 6)); });
        name.reset();
        heard.push_back(mine.substr(0, 1));
    });
    ktl_script_signal_add(second, *name, [&] { heard.push_back("gone"); });
    ktl_script_signal_send(*name, *name);
    EXPECT_EQ(heard, (texts{"m", "a name"}));
}

TEST_F(Registry, WidgetsFollowHandlerStateAndSensitivity) {
    const char *scan = "signal-ktl-insert-scan";
    GtkWidget *button = widget(), *owner = widget(), *second_owner = widget();
    auto usable = [&] { return gtk_widget_get_sensitive(button); };
    listen({"signal-script-state-changed"});
    ktl_script_change_state("state-scan-ready");
    ktl_script_signal_add_widget(button, scan);
    EXPECT_FALSE(usable());
    ktl_script_signal_add(owner, scan, [] {});
    ktl_script_signal_add(second_owner, scan, [] {});
    EXPECT_TRUE(usable());

    ktl_script_signal_send("signal-script-change-state", "state-scan-active");
    EXPECT_FALSE(usable());
    // Sensitivity and state both have to allow the signal. Switching it on does not override the
    // active scan, and switched off it stays off when the scan is over.
    ktl_script_signal_set_sensitive(scan, true);
    EXPECT_FALSE(usable());
    ktl_script_signal_set_sensitive(scan, false);
    ktl_script_change_state("state-scan-ready");
    EXPECT_FALSE(usable());
    ktl_script_signal_set_sensitive(scan, true);
    gtk_widget_destroy(owner);
    EXPECT_TRUE(usable());
    ktl_script_signal_rem_dst(second_owner);
    EXPECT_FALSE(usable());

    ktl_script_change_state("no such state");
    EXPECT_EQ(ktl_script_signal_get_current_state(), SCRIPT_SIGNAL_STATE_NONE);
    // Four changes were announced: ready, active, ready and the unknown state, which is taken as
    // none instead of being refused.
    EXPECT_EQ(heard.size(), 4u);
}

TEST_F(Registry, OnlyANameWithPropertiesOutlastsAChangeOfState) {
    GtkWidget *plain = widget(), *installed = widget();
    ktl_script_signal_add_widget(plain, "plain");
    ktl_script_signal_add_widget(installed, "installed");
    ktl_script_signal_add(nullptr, "plain", [] {});
    ktl_script_signal_add_install(nullptr, std::string("installed"), [] {}, {});
    EXPECT_TRUE(gtk_widget_get_sensitive(plain));
    ktl_script_change_state("state-viewer");
    EXPECT_FALSE(gtk_widget_get_sensitive(plain));
    EXPECT_TRUE(gtk_widget_get_sensitive(installed));
    EXPECT_STREQ(script_signal_get_properties("installed").signal, "installed");
}

TEST_F(Registry, ValuesGoToTheOtherLivingWidgetsOfASensitiveSignal) {
    GtkWidget *source = widget(), *killer = widget(), *victim = widget();
    listen({"x"});
    // The source does not hear its own value. The killer is tied twice but called once, and as it
    // destroys the victim, the victim's turn must not come. A signal that is not sensitive passes
    // no value on but still returns 1.
    for (GtkWidget *each : {source, killer, killer, victim})
        ktl_script_signal_add_widget(
            each, "x", SIGNAL_UPDATE_VALUE, [&](const script_signal_update_t &update) {
                heard.push_back(update.widget != killer ? "wrong" : update.on() ? "on" : "off");
                gtk_widget_destroy(victim);
            });
    EXPECT_EQ(ktl_script_signal_update("x", "1", source), 1);
    ktl_script_signal_set_sensitive("x", false);
    EXPECT_EQ(ktl_script_signal_update("x", "0", source), 1);
    EXPECT_EQ(heard, texts{"on"});
    EXPECT_EQ(ktl_script_signal_update("unknown", "1"), 0);
}

TEST_F(Registry, AModelsCheckFileHidesWidgetsAndSparesThoseThatTheirOwnerHid) {
    skip_window_checks();
    GtkWidget *tool = widget(), *denied = widget();
    ktl_script_signal_add_widget(tool, "signal-ktl-scantool");
    ktl_script_signal_add_widget(denied, "signal-ktl-scantool");
    ktl::set_shown(denied, false);
    write_file(env.home / "check",
               "group \"signal-check\" { disable \"signal-ktl-scantool\" enable \"what\" }");
    ktl_script_signal_check_config_file(env.home / "check");
    // Showing everything must not bring back what the check file hides. Lifting the check later
    // restores the tool, but not the widget its owner had hidden.
    gtk_widget_show_all(top());
    EXPECT_FALSE(gtk_widget_get_visible(tool));
    ktl_script_signal_check_config_file(nullptr);
    EXPECT_TRUE(gtk_widget_get_visible(tool));
    EXPECT_FALSE(gtk_widget_get_visible(denied));
}

TEST_F(Registry, WorkspaceSignalsLoadTheNamedWorkspace) {
    ktl_script_signal_add(nullptr, "signal-workspace-load", [&] { heard.push_back(global_prop.workspace); });
    ktl_script_signal_send("signal-workspace-change-03");
    // Without a "name=" nothing is loaded, so only "03" and "01" are noted.
    ktl_script_signal_send("signal-workspace-change", "other=1");
    ktl_script_signal_send("signal-workspace-change", "name=01");
    EXPECT_EQ(heard, (texts{"03", "01"}));
}

TEST_F(Registry, EightThreadsAndTheMainLoopLoseNoSignal) {
    const int each = std::getenv("KTL_SOAK") ? 10000 : 300;
    int handled = 0, own = 0;
    std::atomic<int> wrong = 0, finished = 0;
    ktl_script_signal_add(nullptr, "count", [&](cstr msg) {
        // The counter is a plain int because handlers run on the main thread alone; a call from
        // elsewhere counts as wrong. The returned number lets each sender see that it got the
        // answer to its own signal.
        wrong += !ktl::is_main_thread();
        handled++;
        return std::atoi(msg.c_str());
    });
    std::vector<std::jthread> threads;
    for (int number = 0; number < 8; number++)
        threads.emplace_back([&] {
            for (int i = 0; i < each; i++)
                wrong += ktl_script_signal_send("count", std::to_string(i)) != i;
            finished++;
        });
    // The senders wait for this thread, so it has to keep iterating, and it sends a signal of its
    // own each time. With 300 each, 8 * 300 + own calls are due.
    ktl::iterate_until([&] { return ktl_script_signal_send("count", "0"), own++, finished == 8; });
    EXPECT_EQ(handled, 8 * each + own);
    EXPECT_EQ(wrong, 0);
}

TEST_F(Registry, TheEndOfTheProgramReleasesAWaitingSenderAndDropsItsSignal) {
    listen({"x"});
    std::jthread sender([] { EXPECT_EQ(ktl_script_signal_send_thread("x"), 1); });
    ktl::end_main_loops();
    // The main loop does not run during the join, so this would hang if the end of the loops did
    // not release the sender.
    sender.join();
    ktl::reopen_main_loops();
    settle();
    EXPECT_EQ(heard, texts{});
}

TEST_F(Registry, PressesButtonsByIdWhileTheyLive) {
    GtkWidget *button = widget();
    ktl::connect(button, "clicked", button, [&] { heard.push_back("clicked"); });
    EXPECT_EQ(ktl_script_button_id_add("id-1", button), 0);
    EXPECT_EQ(ktl_script_button_id_add("id-1", widget()), 1);
    std::jthread peer(ktl_script_script_remote_thread, "id-1");
    ASSERT_TRUE(wait_until([&] { return !heard.empty(); }));
    gtk_widget_destroy(button);
    // The id of a destroyed button presses nothing, and it may be given to another button
    // afterwards.
    ktl_script_rem_button_id_call("id-1");
    EXPECT_EQ(heard.size(), 1u);
    EXPECT_EQ(ktl_script_button_id_add("id-1", widget()), 0);
    EXPECT_NE(ktl_script_gen_button_id(), ktl_script_gen_button_id());
}

TEST_F(Registry, TheSignalFileTakesTheTableAndKeepsTheEditorsItems) {
    std::string file = env.home / "signals";
    EXPECT_EQ(script_signal_cfg_write(file), 1);
    // Writing merges into a file that exists, which is why the first attempt gave 1. The flags are
    // replaced from the table, while the messages entered by hand stay.
    write_file(file, "group \"signal-tool-entire-image\" { int flags 0 string messages \"mine\" }");
    ASSERT_EQ(script_signal_cfg_write(file), 0);
    auto cfg = ktl_cfg_open_read(file);
    EXPECT_EQ(ktl_cfg_id_get_uint(&cfg->item, "signal-tool-entire-image.flags", 0), 0x15u);
    EXPECT_EQ(ktl_cfg_id_get_str(&cfg->item, "signal-tool-entire-image.messages", ""), "mine");
    EXPECT_EQ(script_signal_get_properties("signal-tool-entire-image").flags, 0x16u);
}

TEST_F(Registry, TheShippedSignalFileLabelsEverySignal) {
    auto cfg = ktl_cfg_open_read(KTL_ENV->path_scripte + "/ktl.ktl-signals");
    ASSERT_TRUE(cfg);
    for (const auto &row : script_signal_get_properties_table()) {
        auto label = ktl_cfg_id_get_lingo(ktl_cfg_search_child(&cfg->item, row.signal), "button_text");
        EXPECT_TRUE(label && !label->string.empty()) << row.signal;
    }
}

TEST_F(Registry, ListsTheDefaultKeys) {
    std::string list = printed(ktl_script_print_signal_list);
    // Names are set flush right in a column of 48: 37 spaces and the 11 characters of
    // "signal-test".
    EXPECT_TRUE(list.starts_with(std::string(37, ' ') + "signal-test  ; ;\n"));
    EXPECT_NE(list.find(" signal-ktl-job-browser-delete  ;Ctrl Alt d;\n"), list.npos);
}
