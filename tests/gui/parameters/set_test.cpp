/*
 * Checks the single control that is bound to one scanner setting: how it converts between the
 * stored and the shown value, which widget it chooses, and when it is hidden, locked or refuses
 * input. bound() makes such a control in a shared window and attaches it to the set of the
 * fixture; a test then moves the slider, combo or text and compares what the set holds. The value
 * dialog and the cancel button are worked with real input from xdotool. Two cases destroy the
 * control in the middle of its own work, and one runs a rule against a scanner that does not
 * answer.
 */
#include "gui/dialog/register.h"
#include "gui/parameters/settings_lingo.h"
#include "gui/parameters/tvk_set.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"
#include "par_fixture.h"
#include "test-support/scripted_scanner.h"

using namespace ktl::test;

namespace {

class Set : public par_fixture {
protected:
    // The window is made at the first call and then shared, so that several controls can follow
    // each other in one test. The options are moved on, so a caller's table keeps its own copy.
    GtkWidget *bound(tvk_set_options_t options) {
        if (!box)
            show(box = ktl::column({}), 400, 300);
        GtkWidget *set = tvk_set_new(std::move(options));
        ktl::pack(box, {set});
        tvk_set_skv_par(set, par);
        return set;
    }

    // Right-clicks the slider with the real pointer and waits until `act` has had the dialog.
    static void in_value_dialog(GtkWidget *set, const std::function<void(GtkWidget *, GtkEntry *)> &act) {
        bool done = false;
        // The handler has to be in place before the click, since the dialog appears while
        // wait_until runs. The locals it refers to live until then.
        when_shown("GtkDialog", [&](GtkWidget *dialog) {
            act(dialog, GTK_ENTRY(find(dialog, "slider-value")));
            done = true;
        });
        settle();
        auto words = pointer_to(child_of_type(set, GTK_TYPE_SCALE), 30, 6);
        words.insert(words.end(), {"click", "3"});
        xdotool(words);
        ASSERT_TRUE(wait_until([&] { return done; }));
    }

    GtkWidget *box = nullptr;
};

// A value without a label of its own is returned as it is, and so is an unknown name. A value
// alone is enough to find a label, and names match in any case.
TEST(SettingLabels, FallBackFromValueToName) {
    const struct {
        const char *set, *par, *label;
    } cases[] = {{"colormode", "lineart", "Binary"}, {"docsize", "a4p", "A4 portrait"},
                 {"DPI", nullptr, "Resolution"},     {nullptr, "usbpl", "US B portrait left"},
                 {"colormode", "sepia", "sepia"},    {"unheard_of", nullptr, "unheard_of"}};
    for (const auto &each : cases)
        EXPECT_EQ(settings_lingo_get_short(each.set, each.par), each.label);
    const char *tip = nullptr;
    EXPECT_EQ(settings_lingo_get_short("docsize", nullptr, &tip), "Document format");
    EXPECT_STREQ(tip, "Document size");
}

TEST_F(Set, SliderShowsAndWritesInItsMode) {
    // shown is computed from the stored value and written from the shown one. With an offset of
    // 20, 5 appears as 25 and moving to 10 stores -10. With multi 3 and offset 1, 5 appears as 16
    // and 22 stores (22 - 1) / 3 = 7. A div of 0 counts as 1. In inches 300 steps make one unit,
    // so 8.27 stores 2481. The 0.29 case needs rounding, as 0.29 * 100 is slightly below 29 in
    // floating point. Percent relates the value to the width of the range: 150 of 200 is 75, and
    // 10 would be 20, so the minimum 100 is stored and 50 shown.
    const struct {
        const char *line;
        tvk_set_options_t options;
        double shown, moved_to;
        const char *written;
        double shown_after;
    } cases[] = {
        {"x: 300 [range] 100 600", {}, 300, 450, "450", 450},
        {"x: 300 [range] 100 600", {}, 300, 9999, "600", 600},
        {"x: 600 [range] 100 600", {}, 600, 601, "600", 600},
        {"x: 5 [range] -20 20", {.offset = 20}, 25, 10, "-10", 10},
        {"x: 250 [range] 0 1000", {.mode = TVK_SET_DIVIDED, .div = 10}, 25, 30, "300", 30},
        {"x: 50 [range] 0 100", {.mode = TVK_SET_DIVIDED, .div = 100}, 0.5, 0.29, "29", 0.29},
        {"x: 50 [range] 0 100", {.mode = TVK_SET_DIVIDED, .div = 0}, 50, 7, "7", 7},
        {"x: 5 [range] 0 10", {.mode = TVK_SET_MULTIPLIED, .multi = 3, .offset = 1}, 16, 22, "7", 22},
        {"x: 150 [range] 100 300", {.mode = TVK_SET_PERCENT}, 75, 10, "100", 50},
        {"x: 600 [range] 0 3000", {.mode = TVK_SET_UNIT, .unit = UNIT_INCH}, 2, 8.27, "2481", 8.27},
    };
    // A copy, because the setting's name is filled in below and the table is const.
    for (auto each : cases) {
        SCOPED_TRACE(testing::Message() << each.line << " to " << each.moved_to);
        par = described({each.line});
        each.options.setting = "x";
        GtkWidget *set = bound(each.options);
        int changes = 0;
        ktl::connect(set, "parameter_changed", set, [&] { changes++; });
        EXPECT_NEAR(gtk_adjustment_get_value(slider_in(set)), each.shown, 1e-9);
        gtk_adjustment_set_value(slider_in(set), each.moved_to);
        EXPECT_EQ(value("x"), each.written);
        EXPECT_NEAR(gtk_adjustment_get_value(slider_in(set)), each.shown_after, 1e-9);
        // One move gives one signal, even where the value is corrected on the way or, as with 601,
        // ends up where it was.
        EXPECT_EQ(changes, 1);
        gtk_widget_destroy(set);
    }

    // An empty range has no width to divide by, and the slider then shows 0.
    entry("x").r = {};
    EXPECT_EQ(gtk_adjustment_get_value(slider_in(bound({.setting = "x", .mode = TVK_SET_PERCENT}))), 0);
}

TEST_F(Set, ValueDialogTakesOnlyUsableNumbers) {
    par = described({"x: 2481 [range] 0 6000"});
    GtkWidget *set = bound({.setting = "x", .mode = TVK_SET_UNIT, .unit = UNIT_INCH});
    // The first case accepts the text as the dialog offers it, so 2481 must survive the way to
    // 8.27 inches and back. A comma works as decimal point, 1,5 gives 450. What is not a number or
    // is far too large changes nothing, while 99 inches, 29700, is limited to the maximum of 6000.
    const struct {
        const char *typed;
        int response;
        const char *written;
    } cases[] = {{nullptr, GTK_RESPONSE_OK, "2481"}, {"1,5", GTK_RESPONSE_OK, "450"},
                 {"3", GTK_RESPONSE_CANCEL, "450"},  {"nan", GTK_RESPONSE_OK, "450"},
                 {"1e300", GTK_RESPONSE_OK, "450"},  {"99", GTK_RESPONSE_OK, "6000"}};
    for (const auto &each : cases) {
        in_value_dialog(set, [&](GtkWidget *dialog, GtkEntry *text) {
            keep_screenshot(dialog, "value-dialog");
            if (each.typed)
                gtk_entry_set_text(text, each.typed);
            gtk_dialog_response(GTK_DIALOG(dialog), each.response);
        });
        EXPECT_EQ(value("x"), each.written);
    }
    in_value_dialog(set, [&](GtkWidget *dialog, GtkEntry *text) {
        // The control goes while its dialog is open. The answer that follows has no control to
        // write to, and the 6000 stays.
        gtk_widget_destroy(set);
        gtk_entry_set_text(text, "1");
        gtk_dialog_response(GTK_DIALOG(dialog), GTK_RESPONSE_OK);
    });
    EXPECT_EQ(value("x"), "6000");
}

TEST_F(Set, ADigitOnTheSliderBeginsANumberAndLettersAreRefused) {
    par = described({"x: 1 [range] 0 600"});
    GtkWidget *slider = child_of_type(bound({.setting = "x"}), GTK_TYPE_SCALE);
    gtk_widget_grab_focus(slider);
    settle();
    // The 7 pressed on the slider opens the dialog and is its first digit. The e is refused there,
    // the 2 is appended and Return accepts, which gives 72.
    when_shown("GtkDialog", [](GtkWidget *dialog) {
        auto words = pointer_to(find(dialog, "slider-value"), 5, 5);
        words.insert(words.end(), {"key", "e", "2", "Return"});
        xdotool(words);
    });
    auto words = pointer_to(slider, 30, 6);
    words.insert(words.end(), {"key", "7"});
    xdotool(words);
    ASSERT_TRUE(wait_until([&] { return value("x") != "1"; }));
    EXPECT_EQ(value("x"), "72");
}

TEST_F(Set, ChangesItsControlWithTheSetting) {
    par = described({"duplex: off [enum] off on"});
    GtkWidget *set = bound({.setting = "duplex", .tip = "Both sides", .icon = "duplex"});
    // With two values and an icon the control is a button that changes to the other value, found
    // here by its tip.
    click(set, "Both sides");
    EXPECT_EQ(value("duplex"), "on");

    // A third value is too much for a button. After the update a combo box takes its place, with
    // the same tip and the current value.
    entry("duplex").e.list.push_back({.par = "auto"});
    update();
    gtk_widget_show_all(top());
    EXPECT_EQ(find(set, "Both sides"), combo_in(set));
    EXPECT_EQ(tvk_par_combo_get_active_par(combo_in(set)), "on");
    // The setting gets the spelling of the list, not the one that was asked for.
    tvk_par_combo_set_active_par(combo_in(set), "AUTO");
    EXPECT_EQ(value("duplex"), "auto");

    skv_par_entry_disable_all_enum(&entry("duplex"));
    update();
    EXPECT_FALSE(gtk_widget_get_sensitive(combo_in(set)));
}

TEST_F(Set, IsHiddenWithItsLabelOutsideItsMode) {
    par = described({"bright: 1 [range] 0 9"});
    GtkWidget *set = bound({.setting = "bright"}), *label = ktl::label("Brightness");
    ktl::pack(box, {label});
    // The label stands beside the control, not above it: hide_parent may be any widget that should
    // come and go with it.
    tvk_set_set_hide_parent(set, label);
    for (unsigned mode : {2, 1}) {
        skv_par_set_active_mode(par.get(), mode);
        update();
        // Showing the whole window must not bring back what the mode hides.
        gtk_widget_show_all(top());
        EXPECT_EQ(gtk_widget_get_visible(set), mode == 1);
        EXPECT_EQ(gtk_widget_get_visible(label), mode == 1);
    }
    skv_par_list_remove_setting(par.get(), "bright");
    update();
    EXPECT_FALSE(gtk_widget_get_visible(set));
}

TEST_F(Set, ATextCannotBeginAnotherSetting) {
    par = described({"note: a [enum] a"});
    entry("note").typ_active = SKV_PAR_STRING;
    auto *text = GTK_EDITABLE(child_of_type(bound({.setting = "note"}), GTK_TYPE_ENTRY));
    int end = 1;
    // A plus sign separates the settings in the generated string, so this text would add a dpi of
    // its own. It is refused as a whole, and end stays at 1 for the next insertion.
    gtk_editable_insert_text(text, "+dpi:75", -1, &end);
    gtk_editable_insert_text(text, "b", -1, &end);
    EXPECT_EQ(skv_par_gen_str(par.get()), "note:ab");
}

TEST_F(Set, ALockHoldsForAllButThoseWhoMayPassIt) {
    // An officer may pass a lock of level 2, a worker may not. Level 1 holds for the officer, too,
    // also when it is combined with 2 to 3.
    const struct {
        mask_t user;
        unsigned fixed;
        bool usable;
    } cases[] = {{officer, 2, true}, {worker, 2, false}, {officer, 1, false}, {officer, 3, false}};
    for (const auto &each : cases) {
        par = described({"bright: 1 [range] 0 9"});
        entry("bright").fixed = each.fixed;
        log_in(each.user);
        GtkWidget *set = bound({.setting = "bright"});
        EXPECT_EQ(gtk_widget_is_sensitive(child_of_type(set, GTK_TYPE_SCALE)), each.usable);
        gtk_adjustment_set_value(slider_in(set), 5);
        EXPECT_EQ(value("bright"), each.usable ? "5" : "1");
        // Without the right, the slider has to return to the stored value instead of showing one
        // that was not accepted.
        EXPECT_EQ(gtk_adjustment_get_value(slider_in(set)), each.usable ? 5 : 1);
        EXPECT_EQ(entry("bright").fixed, each.fixed);
    }
}

TEST_F(Set, ARuleThatWaitsForASilentScannerCanBeCancelledAndNothingElseRunsMeanwhile) {
    ktl::register_dialog();
    skv_init("test");
    scripted_scanner scanner;
    // The first open gets no reply, so the rule hangs there; the second one gets a session, with
    // which dpi can be read.
    scanner.on("/cgi/skvopen", {{.end = scripted_reply::hold}, text_reply("ID: 7\nStatus: OK\n")});
    scanner.on("/cgi/skvclose", text_reply("Status: OK\n"));
    scanner.on("/cgi/get?7+dpi", text_reply("dpi: 200 [range] 100 200\nStatus: OK\n"));
    par = described({"colormode: photo [enum] photo lineart", "dpi: 300 [range] 50 600"});
    par->skv = skv_new_req();
    par->host = scanner.host();
    skv_set_host(par->skv.get(), scanner.host());
    par->par_check_file = env.home / "rules";
    // Choosing lineart makes the rule ask the scanner for dpi, and it does so inside the call that
    // sets the value.
    write_file(*par->par_check_file, "parameter_check if colormode == lineart { refresh dpi }");
    ASSERT_EQ(skv_par_check_parse_main(par.get()), 0);
    par->check_par = 1;
    GtkWidget *set = bound({.setting = "colormode"});
    settle();

    // The popup appears while the test is still inside that call, so a hook on drawing is used to
    // find its button. TRUE keeps the hook for the next widget, FALSE removes it after the click.
    auto cancel = [](GSignalInvocationHint *, guint, const GValue *values, gpointer asked) -> gboolean {
        GtkWidget *drawn = GTK_WIDGET(g_value_get_object(values));
        if (!GTK_IS_BUTTON(drawn) || !TVK_IS_POPUP(gtk_widget_get_toplevel(drawn)))
            return TRUE;
        auto words = pointer_to(drawn, 10, 10);
        words.insert(words.end(), {"click", "1"});
        xdotool(words);
        *static_cast<bool *>(asked) = true;
        return FALSE;
    };
    static bool asked, posted_ran;
    // Static variables outlive the test, so a second run in the same process needs them reset.
    asked = posted_ran = false;
    g_signal_add_emission_hook(g_signal_lookup("expose-event", GTK_TYPE_WIDGET), 0, cancel, &asked, nullptr);
    ktl::post_to_main_thread([] { posted_ran = true; });
    const auto began = std::chrono::steady_clock::now();
    tvk_par_combo_set_active_par(combo_in(set), "lineart");
    EXPECT_TRUE(asked);
    // Less than the reply limit, so that it was the click that ended the wait and not the timeout.
    EXPECT_LT(std::chrono::steady_clock::now() - began, par->skv->reply_limit);
    // Posted work must wait until the call is over, or it could change the settings while the rule
    // is using them.
    EXPECT_FALSE(posted_ran);
    EXPECT_EQ(value("colormode"), "lineart");
    EXPECT_EQ(value("dpi"), "300");

    ASSERT_TRUE(wait_until([] { return posted_ran; }));
    update(); // now it answers
    EXPECT_EQ(value("dpi"), "200");
}

TEST_F(Set, SurvivesAnObserverThatDestroysIt) {
    par = described({"dpi: 300 [enum] 200 300"});
    GtkWidget *set = bound({.setting = "dpi"});
    // The observer destroys the control while the control is still announcing its change.
    skv_par_set_update_func(
        par.get(), [](skv_par_t *, void *widget) { return gtk_widget_destroy(GTK_WIDGET(widget)), 0; }, set);
    tvk_par_combo_set_active_par(combo_in(set), "200");
    EXPECT_EQ(value("dpi"), "200");
    // The one that is left belongs to the test; the control has removed its own.
    EXPECT_EQ(par->update_list.size(), 1u);
    // Gives work that the control may have left for later a chance to run, now that it is
    // destroyed.
    settle();
}

} // namespace
