/*
 * Puts the button bars one under another in a window of 1280 by 300, drives them with clicks,
 * script signals and state changes, and compares what they show and send. Handlers from listen()
 * hang on the column and append to one string, which take_sent() empties, so an expectation covers
 * just the signals since the last one. A set given to a bar directly is kept in par, where a click
 * writes its value and the test reads it; after a change made without the bar, update() passes it
 * on.
 */
#include "../parameters/par_fixture.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

using namespace ktl::test;

namespace {

class Ctrl : public par_fixture {
protected:
    Ctrl() { show(box, 1280, 300); }

    GtkWidget *add(GtkWidget *bar) {
        ktl::pack(box, {bar});
        gtk_widget_show_all(top());
        return bar;
    }
    GtkWidget *add_all_three() {
        GtkWidget *ctrl = add(tvk_ctrl_new());
        tvk_ctrl_set_ctrl_visible(ctrl, TVK_CTRL_SCAN, true);
        tvk_ctrl_set_ctrl_visible(ctrl, TVK_CTRL_IMG, true);
        tvk_ctrl_set_flags(ctrl, TVK_CTRL_SCAN, true, TVK_SCAN_CTRL_RESCAN | TVK_SCAN_CTRL_SCAN_STOP);
        return ctrl;
    }
    void listen(std::initializer_list<const char *> names) {
        for (std::string name : names)
            ktl_script_signal_add(box, "signal-" + name, [this, name](cstr msg) {
                // The message is optional: ktl-finalize without one is noted as "ktl-finalize ",
                // tool-change with 1 as "tool-change=1 ".
                sent += msg.none() ? name + ' ' : name + '=' + msg.str() + ' ';
            });
    }
    std::string take_sent() { return std::exchange(sent, ""); }

    GtkWidget *box = ktl::column({}, 0);
    std::string sent;
};

TEST_F(Ctrl, AllBarsFitANarrowScreen) {
    skv_srv scanner({"-dpi_mode"});
    // The slot is filled before the init signal below goes out, because the bars look for their
    // set when that signal comes.
    script_module_set_skv_par(par = settings_of(scanner), SCRIPT_SLOT_KTL);
    GtkWidget *ctrl = add_all_three();
    add(gtk_hseparator_new());
    GtkWidget *settings = add(tvk_settings_new(0));
    add(gtk_hseparator_new());
    tvk_tool_ctrl_set_skv_par(add(tvk_tool_ctrl_new(0x1bffff)), par);
    listen({"ktl-batch-scan", "ktl-single-scan", "ktl-toggle-rescan", "stop", "ktl-help", "ktl-exit"});
    ktl_script_change_state("state-idle");
    ktl_script_signal_send("signal-script-settings-init");
    settle();
    keep_screenshot(top(), "bars");
    // GTK widens a window to what its contents request, so a width still at 1280 means that
    // nothing asked for more.
    EXPECT_EQ(top()->allocation.width, 1280);
    EXPECT_LE(ctrl->requisition.width, 1280);
    // A toolbar unmaps the items it has no room for, so being mapped proves that these are in the
    // bar itself and not in the menu of its arrow.
    for (const char *last : {"Document output (Eject/Rewind/Hold)", "DynBright On/Off"})
        EXPECT_TRUE(gtk_widget_get_mapped(find(settings, last))) << last;
    // The state belongs to the process and would carry over into the next test.
    ktl_script_change_state("state-none");
}

TEST_F(Ctrl, WhatLacksRoomIsInTheMenuOfTheArrow) {
    listen({"ktl-finalize", "img-mng-external-viewer"});
    GtkWidget *ctrl = add_all_three();
    ktl_script_change_state("state-scan-ready");
    // Without leave to shrink, the window would stop at the width its bars request.
    gtk_window_set_policy(GTK_WINDOW(top()), TRUE, TRUE, FALSE);
    auto choose = [&](int width, int bar, const char *name) {
        gtk_window_resize(GTK_WINDOW(top()), width, 300);
        ASSERT_TRUE(wait_until([&] { return ctrl->allocation.width == width; }));
        settle();
        real_click(arrow_of(find(tvk_ctrl_get_bar(ctrl, bar), name)));
        // The open menu holds the GTK grab, so the entry is looked up there and not in the bar,
        // which has a button of the same name. A failed assertion leaves only this lambda, and the
        // test goes on.
        ASSERT_TRUE(wait_until([] { return GTK_IS_MENU(gtk_grab_get_current()); })) << name;
        keep_screenshot(top(), "bars-" + std::to_string(width));
        real_click(find(gtk_grab_get_current(), name));
        settle();
    };
    choose(900, TVK_CTRL_KTL, "Finalize job");
    EXPECT_EQ(take_sent(), "ktl-finalize ");
    choose(500, TVK_CTRL_IMG, "External image viewer"); // which leaves the last bar its arrow
    EXPECT_EQ(take_sent(), "img-mng-external-viewer ");
    choose(500, TVK_CTRL_KTL, "Finalize job");
    EXPECT_EQ(take_sent(), "ktl-finalize ");
}

TEST_F(Ctrl, WhatIsSwitchedOffStaysHidden) {
    GtkWidget *ctrl = add(tvk_ctrl_new());
    listen({"ktl-finalize", "ktl-finalize-and-delete"});
    tvk_ctrl_set_flags(ctrl, TVK_CTRL_KTL, false, TVK_KTL_CTRL_HELP);
    log_in(worker);
    // The scan and image bars were not switched on and the help button was switched off; showing
    // the whole window must not bring them up.
    gtk_widget_show_all(top());
    ktl_script_signal_update_active();
    EXPECT_TRUE(find(ctrl, "Open job"));
    for (const char *tip :
         {"Single scan", "Delete image", "Help", "Edit hotkey file", "Finalize job", "Scan settings"})
        EXPECT_FALSE(find(ctrl, tip)) << tip;

    log_in(officer);
    EXPECT_TRUE(find(ctrl, "Scan settings"));
}

TEST_F(Ctrl, DuplexAndScanModeFollowTheSet) {
    GtkWidget *bar = add(tvk_scan_ctrl_new(TVK_SCAN_CTRL_SCAN_MODE));
    EXPECT_FALSE(find(bar, "Duplex scan on/off") || find(bar, "Scanmodes"));
    tvk_scan_ctrl_set_skv_par(
        bar, par = described({"duplex: on [enum] off on", "scanmode: direct [enum] direct wait"}));
    EXPECT_TRUE(is_pressed(bar, "Duplex scan on/off"));
    click(bar, "Duplex scan on/off");
    EXPECT_EQ(value("duplex"), "off");
    skv_par_merge_par_str(par.get(), "duplex:on+scanmode:wait");
    update();
    EXPECT_TRUE(is_pressed(bar, "Duplex scan on/off"));
    EXPECT_EQ(tvk_par_combo_get_active_par(find(bar, "Scanmodes")), "wait");
}

TEST_F(Ctrl, ARescanHandlerMayRebindEverythingInsideTheUpdate) {
    par = described({"dpi: 300 [enum] 300", "bright: 1 [range] 0 9"});
    // A bit mask: 3 is 1 | 2, so brightness stays in both modes while dpi is gone in mode 2.
    entry("bright").modes = 3;
    GtkWidget *bar = add(tvk_scan_ctrl_new(TVK_SCAN_CTRL_RESCAN)), *settings = add(tvk_settings_new(0));
    tvk_scan_ctrl_set_skv_par(bar, par);
    tvk_settings_set(settings, par);
    ktl_script_signal_add(box, "signal-ktl-toggle-rescan", [&](cstr on) {
        sent += on.view();
        // Both calls change who listens to the set while update() is still telling its listeners.
        tvk_settings_set(settings, nullptr);
        tvk_settings_set(settings, par);
    });
    for (unsigned mode : {2, 1}) {
        skv_par_set_active_mode(par.get(), mode);
        update();
        EXPECT_EQ(is_pressed(bar, "Rescan"), mode == 2);
        EXPECT_EQ(bool(find(settings, "DPI")), mode == 1);
        EXPECT_TRUE(find(settings, "Brightness"));
    }
    // Mode 2 sent 1 and mode 1 sent 0, one signal for each change.
    EXPECT_EQ(take_sent(), "10");
}

TEST_F(Ctrl, InThePadButtonsSendItsSignalsAndFollowItsSlot) {
    GtkWidget *scan = add(tvk_scan_ctrl_new(~0U)), *program = add(tvk_ktl_ctrl_new(~0U));
    listen({"pad-batch-scan", "pad-setup", "ktl-batch-scan", "ktl-job-create"});
    auto press = [](GtkWidget *bar, const char *tip) { gtk_button_clicked(GTK_BUTTON(find(bar, tip))); };
    tvk_scan_ctrl_set_app(scan, TVK_CTRL_APP_PAD);
    tvk_ktl_ctrl_set_app(program, TVK_CTRL_APP_PAD);
    press(scan, "Batch scan");
    press(program, "Session Dialog");
    tvk_ktl_ctrl_set_app(program, TVK_CTRL_APP_KTL);
    press(program, "Job dialog");
    EXPECT_EQ(take_sent(), "pad-batch-scan pad-setup ktl-job-create ");

    // The scan bar is still set to the pad, so it takes its duplex button from this slot.
    script_module_set_skv_par(described({"duplex: on [enum] off on"}), SCRIPT_SLOT_PAD);
    ktl_script_signal_send("signal-script-settings-init");
    EXPECT_TRUE(find(scan, "Duplex scan on/off"));
}

TEST_F(Ctrl, TheScanToolTouchesButtonsInOrder) {
    listen({"tool-change", "tool-asplit", "tool-entire-image", "tool-exit"});
    std::uint32_t buttons = TVK_TOOL_CTRL_CHANGE | TVK_TOOL_CTRL_ASPLIT | TVK_TOOL_CTRL_ENTIRE_IMAGE;
    tvk_tool_ctrl_touch_button(add(tvk_tool_ctrl_new(0)), buttons);
    // The split button is passed over until global_prop.asplit is set, although its bit was given.
    EXPECT_EQ(take_sent(), "tool-change=1 tool-entire-image=1 ");
    global_prop.asplit = 1;
    tvk_tool_ctrl_touch_button(add(tvk_tool_ctrl_new(0)), buttons | TVK_TOOL_CTRL_EXIT);
    EXPECT_EQ(take_sent(), "tool-change=1 tool-asplit=1 tool-entire-image=1 tool-exit ");
}

} // namespace
