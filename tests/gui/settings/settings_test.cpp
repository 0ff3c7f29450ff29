/*
 * Binds parameter sets to a settings bar, works its controls and checks the values that end up in
 * the set, the text made from it, the files or the scanner. bind() keeps the set in par, and
 * value() reads it there. Some sets are read from a scanner server that the test starts, others
 * are described in a few lines. Windows opened from the bar are found by their titles, and a
 * when_shown() handler that answers a dialog is set up before the step that opens it.
 */
#include "../parameters/par_fixture.h"
#include "../signals/recorded.h"
#include "gui/script/exec.h"
#include "gui/script/register.h"
#include "gui/settings/register.h"
#include "gui/settings/settings_main.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/tvk_settings.h"
#include "gui/settings/tvk_user_format.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"
#include "gui/view/view.h"
#include "test-images/images.h"
#include "test-job/sample_job.h"

#include <filesystem>

using namespace ktl::test;

namespace {

class Settings : public par_fixture {
protected:
    // Makes the bar on the first call only, so a test can show one in a narrower window beforehand
    // and still bind through here. A null set is allowed and takes the bar off the set it had.
    void bind(std::shared_ptr<skv_par_t> set) {
        if (!bar)
            show(ktl::column({bar = tvk_settings_new(0)}), 1280, 200);
        tvk_settings_set(bar, par = std::move(set));
        settle();
    }
    // The order of these lines is also the order in the text of the set:
    // dpi:300+colormode:lineart+sharpen:0.
    void bind_small() {
        bind(described({"dpi: 300 [enum] 200 300 600", "colormode: lineart [enum] grayscale lineart",
                        "sharpen: 0 [range] -7 7"}));
    }
    // Goes through the combo box and so counts as a choice of the operator, unlike
    // tvk_settings_merge_par_str(), which changes the set directly.
    void choose(cstr tooltip, cstr choice) { tvk_par_combo_set_active_par(find(bar, tooltip), choice); }

    GtkWidget *bar = nullptr;
};

TEST_F(Settings, WhatTheOperatorChoosesReachesTheScanner) {
    skv_srv scanner;
    bind(settings_of(scanner));
    real_click(find(bar, "Gray scale mode"));
    // Choosing the gray mode brings up this window by itself; the file format is then picked in
    // it.
    ASSERT_TRUE(wait_until([] { return window_titled("File Format Parameters"); }));
    GtkWidget *formats = window_titled("File Format Parameters");
    keep_screenshot(formats, "format-window");
    tvk_par_combo_set_active_par(combo_in(find(formats, "row-fileformat")), "jpeg");
    click(formats, "Close");
    choose("DPI", "400");
    choose("Document size", "a3l");
    gtk_adjustment_set_value(slider_in(find(bar, "Contrast")->parent), 140);
    EXPECT_TRUE(is_pressed(bar, "Gray scale mode"));
    EXPECT_FALSE(is_pressed(bar, "True color mode"));

    // A session of the test's own sends the text of the bar to the scanner. Reading everything
    // back into par replaces what the controls wrote there, so the values compared below are the
    // ones the scanner accepted.
    auto session = skv_new_req();
    skv_set_host(session.get(), scanner.host());
    ASSERT_EQ(skv_open(session.get()), 0);
    EXPECT_EQ(skv_par_set(session.get(), tvk_settings_get_par_str(bar)), 0);
    ASSERT_EQ(skv_par_get_all(session.get(), par, 0), 0);
    skv_close(session.get());
    for (auto [setting, chosen] : {std::pair("colormode", "grayscale"),
                                   {"fileformat", "jpeg"},
                                   {"dpi", "400"},
                                   {"docsize", "a3l"},
                                   {"contr", "140"}})
        EXPECT_EQ(value(setting), chosen);
}

TEST_F(Settings, WhatDoesNotFitIsInTheMenuOfTheArrow) {
    // Shown before bind(), which would otherwise make the window 1280 wide and leave room for
    // everything.
    show(ktl::column({bar = tvk_settings_new(0)}), 330, 200);
    bind(described({"docsize: a4p [enum] a4p a3p", "dpi: 300 [enum] 200 300 600",
                    "docoutput: hold [enum] hold eject", "bright: 5 [range] 0 9", "sharpen: 0 [range] -7 7",
                    "gamma: 3 [range] 0 9"}));
    real_click(arrow_of(find(bar, "Document size")));
    settle();
    // The second entry of the menu is the document output. Right opens its submenu with the first
    // choice, hold, selected; Down moves on to eject and Return takes it.
    xdotool({"key", "Down", "Down", "Right", "Down", "Return"});
    EXPECT_TRUE(wait_until([&] { return value("docoutput") == "eject"; }));

    // A setting with a range has no choices to list in a submenu, so its entry opens a dialog for
    // the number. The 8 lies within the 0 to 9 of gamma.
    when_shown("GtkDialog", [](GtkWidget *dialog) {
        gtk_entry_set_text(GTK_ENTRY(find(dialog, "slider-value")), "8");
        click(dialog, "Ok");
    });
    real_click(arrow_of(find(bar, "Brightness")));
    settle();
    xdotool({"key", "Down", "Down", "Return"});
    EXPECT_TRUE(wait_until([&] { return value("gamma") == "8"; }));
}

TEST_F(Settings, ShowsOnlyWhatTheScannerOffers) {
    bind_small();
    // Showing the whole window must not bring up controls for settings or choices that the set
    // lacks: colormode lists no truecolor here, and there is no splitting or bright.
    gtk_widget_show_all(top());
    EXPECT_TRUE(find(bar, "Gray scale mode") && find(bar, "Sharpen"));
    EXPECT_FALSE(find(bar, "True color mode") || find(bar, "Single page") || find(bar, "Brightness"));

    // Keeps the set alive after bind(nullptr), to see that the bar has taken itself off its update
    // list.
    auto old = par;
    bind(nullptr);
    gtk_widget_show_all(top());
    EXPECT_FALSE(gtk_widget_get_visible(bar));
    EXPECT_TRUE(old->update_list.empty());
    // Without a set there is no text, which is different from an empty one, and a merge reports 1
    // for failure.
    EXPECT_EQ(tvk_settings_get_par_str(bar), std::nullopt);
    EXPECT_EQ(tvk_settings_merge_par_str(bar, "dpi:200"), 1);
}

TEST_F(Settings, ButtonsWriteTheirSettings) {
    // The first set knows crop_deskew as a document size, so Crop & deskew writes just that and
    // leaves the skew at 7. The second does not, and the same button writes docsize auto with a
    // skew of 40, the top of its range, while Auto format writes auto with 0.
    const char *by_size = "docsize: a4p [enum] a4p auto crop_deskew",
               *by_skew = "docsize: a4p [enum] a4p auto";
    const struct {
        // The setting under test, which joins docmode 2 and autoformat_maxskew 7 in a new set for
        // each case.
        const char *line;
        std::vector<const char *> clicks;
        // The text of the set after "docmode:". A start of 2+autoformat_maxskew:7 means that the
        // buttons left these two alone.
        const char *result;
        bool pressed; // the last one
    } cases[] = {
        {"rotation: 0 [enum] 0 90 180",
         {"Scan 90 rotated", "Scan 180 rotated"},
         "2+autoformat_maxskew:7+rotation:180",
         true},
        {"rotation: 90 [enum] 0 90", {"Scan 90 rotated"}, "2+autoformat_maxskew:7+rotation:0", false},
        {"dpi_mode: flexible [enum] fixed flexible",
         {"Dpi mode flexible"},
         "2+autoformat_maxskew:7+dpi_mode:fixed",
         false},
        {"splitting: off [enum] off left", {"Single page"}, "2+autoformat_maxskew:7+splitting:off", true},
        {by_size, {"Auto format", "Crop & deskew"}, "2+autoformat_maxskew:7+docsize:crop_deskew", true},
        {by_skew, {"Crop & deskew"}, "0+autoformat_maxskew:40+docsize:auto", true},
        {by_skew, {"Auto format", "Auto format"}, "0+autoformat_maxskew:0+docsize:auto", true},
        {by_skew, {"Book fold correction"}, "1+autoformat_maxskew:0+docsize:a4p", true},
        {by_skew,
         {"Book fold correction", "Flat mode", "Book fold correction"}, // its window is still open
         "1+autoformat_maxskew:0+docsize:a4p",
         true},
        {"splitting: off [enum] off auto",
         {"Split page automatically", "Single page", "Split page automatically"},
         "2+autoformat_maxskew:7+splitting:auto",
         true},
    };
    for (const auto &each : cases) {
        bind(described({"docmode: 2 [enum] 0 1 2", "autoformat_maxskew: 7 [range] 0 40", each.line}));
        // Binding the new set has closed the window that a book fold case before it left open.
        EXPECT_FALSE(window_titled("Bookfold Parameters"));
        for (const char *button : each.clicks)
            click(bar, button);
        EXPECT_EQ(tvk_settings_get_par_str(bar), std::string("docmode:") + each.result);
        // Checks the look of the button apart from the value: a second click on Auto format leaves
        // it pressed, while one on Scan 90 rotated at 90 releases it and writes 0.
        EXPECT_EQ(is_pressed(bar, each.clicks.back()), each.pressed) << each.result;
    }

    // With a range instead of a list of angles, a slider takes the place of the rotation buttons
    // and reaches values between them, such as 45.
    bind(described({"rotation: 0 [range] 0 359"}));
    EXPECT_FALSE(find(bar, "Scan 90 rotated"));
    gtk_adjustment_set_value(slider_in(find(bar, "Rotate")), 45);
    EXPECT_EQ(value("rotation"), "45");
}

TEST_F(Settings, ALockedSettingStaysWhatItIsUntilItIsUnlocked) {
    bind(described({"colormode: truecolor [enum] truecolor grayscale", "docmode: 0 [enum] 0 2",
                    "dpi: 300 [enum] 300 600"}));
    // As when the job is opened again.
    skv_par_merge_par_str_fixed(par.get(), "colormode:truecolor+docmode:0+dpi:300", 2);
    update();
    EXPECT_FALSE(gtk_widget_is_sensitive(find(bar, "Gray scale mode")));
    EXPECT_FALSE(gtk_widget_is_sensitive(find(bar, "Document type: Folder")));
    // Emits the signal directly, which GTK does for an insensitive button too, so the lock has to
    // hold in the settings and not just in the look of the button.
    gtk_button_clicked(GTK_BUTTON(find(bar, "Gray scale mode")));
    choose("DPI", "600");
    EXPECT_EQ(tvk_settings_get_par_str(bar), "colormode:truecolor+docmode:0+dpi:300");

    tvk_settings_parbox(bar, nullptr, true);
    settle();
    GtkWidget *window = window_titled("Scanner Settings");
    ASSERT_TRUE(window);
    // The window first leaves out what the bar already shows; the rows to unlock appear after
    // this.
    click(window, "All settings");
    settle();
    // The lock is taken off row by row, here for the three settings that were merged as fixed.
    for (const char *row : {"row-colormode", "row-docmode", "row-dpi"})
        click(find(window, row), "Locked by selected numbering script");
    // The window and the bar work on one set: dpi is changed in the window, the other two with the
    // buttons of the bar, and the text has all three.
    tvk_par_combo_set_active_par(combo_in(find(window, "row-dpi")), "600");
    click(bar, "Gray scale mode");
    click(bar, "Document type: Folder");
    EXPECT_EQ(tvk_settings_get_par_str(bar), "colormode:grayscale+docmode:2+dpi:600");
}

TEST_F(Settings, TheWheelOverTheBarsChangesNothing) {
    bind_small();
    for (GtkWidget *control :
         {find(bar, "DPI"), child_of_type(find(bar, "Sharpen")->parent, GTK_TYPE_SCALE)}) {
        auto words = pointer_to(control, 10, 8);
        // Buttons 4 and 5 are the wheel up and down. One step up and three down cannot cancel out,
        // so a control that followed the wheel would end at another value.
        words.insert(words.end(), {"click", "4", "click", "5", "click", "5", "click", "5"});
        xdotool(words);
        settle();
    }
    EXPECT_EQ(tvk_settings_get_par_str(bar), "dpi:300+colormode:lineart+sharpen:0");
}

TEST_F(Settings, AScanGetsWhatTheOpenWindowShows) {
    bind(described({"dpi: 300 [enum] 200 300 600", "lamp_warmth: 2 [range] 0 7"}));
    skv_par_entry_clr_flags_all(par.get(), 1); // nothing but what the bar shows
    // The bar has no control for lamp_warmth, so the setting stays out of the text until a window
    // with a row for it is open.
    EXPECT_EQ(tvk_settings_get_par_str(bar).value().find("lamp_warmth"), std::string::npos);
    tvk_settings_parbox(bar, nullptr, true);
    bind(par); // the settings of the next scanner come into the open window
    EXPECT_NE(tvk_settings_get_par_str(bar).value().find("lamp_warmth:2"), std::string::npos);
}

TEST_F(Settings, ItsWindowsFitTheScreenAndEndWithIt) {
    skv_srv scanner;
    bind(settings_of(scanner));
    click(bar, "Book fold correction");
    tvk_settings_parbox(bar, nullptr, true);
    // A weak pointer becomes empty when its window is destroyed, so it can still be tested after
    // the bar is gone.
    ktl::weak list = window_titled("Scanner Settings"), book = window_titled("Bookfold Parameters");
    // Asked for again while the window is open; a second window would still be found by its title
    // at the end.
    tvk_settings_parbox(bar, nullptr, true);
    settle();
    keep_screenshot(list.get(), "settings-window");
    EXPECT_LE(book->allocation.height, 700);
    for (GtkWidget *window : {list.get(), book.get()}) {
        int left = 0;
        gtk_window_get_position(GTK_WINDOW(window), &left, nullptr);
        EXPECT_GT(left, 300); // clear of the buttons that scan and stop
    }
    EXPECT_TRUE(find(list.get(), "row-mirror"));
    // dpi has its control in the bar, so the list leaves it out, while mirror is found in the
    // list.
    EXPECT_FALSE(find(list.get(), "row-dpi"));
    // The windows belong to the bar and go with it, and so does its place in the update list of
    // the set, which lives on in par.
    gtk_widget_destroy(bar);
    EXPECT_FALSE(list || book || window_titled("Scanner Settings"));
    EXPECT_TRUE(par->update_list.empty());
}

TEST_F(Settings, AGroupWithoutRoomIsInTheMenu) {
    bind_small();
    auto *group = GTK_TOOL_ITEM(gtk_widget_get_ancestor(find(bar, "Binary mode"), GTK_TYPE_TOOL_ITEM));
    // The proxy item is what a toolbar puts into its arrow menu for a group without room. Asking
    // the group for it does without a narrow window.
    GtkWidget *menu = gtk_menu_item_get_submenu(GTK_MENU_ITEM(gtk_tool_item_retrieve_proxy_menu_item(group)));
    gtk_widget_show_all(menu); // its entries only
    gtk_widget_show(menu);
    gtk_menu_item_activate(GTK_MENU_ITEM(child_of_type(menu, GTK_TYPE_MENU_ITEM)));
    EXPECT_EQ(value("colormode"), "grayscale");
}

TEST_F(Settings, SignalsSetPushPopAndRecord) {
    bind_small();
    // Sets are pushed on a stack. After two pushes, the pops bring back 200 and then 300, and a
    // third finds the stack empty and changes nothing. pop-all empties the stack without
    // restoring, so 600 stays and the next pop has no effect. A file that cannot be read and a
    // missing message also leave the values alone.
    const struct {
        const char *signal, *msg, *result;
    } steps[] = {{"push", nullptr, "300 lineart"},  {"set", "dpi:200", "200 lineart"},
                 {"push", nullptr, "200 lineart"},  {"set", "colormode:grayscale", "200 grayscale"},
                 {"pop", nullptr, "200 lineart"},   {"pop", nullptr, "300 lineart"},
                 {"pop", nullptr, "300 lineart"},   {"push", nullptr, "300 lineart"},
                 {"set", "dpi:600", "600 lineart"}, {"pop-all", nullptr, "600 lineart"},
                 {"pop", nullptr, "600 lineart"},   {"file", "/nowhere", "600 lineart"},
                 {"set", nullptr, "600 lineart"},   {"file", nullptr, "600 lineart"}};
    for (const auto &step : steps) {
        ktl_script_signal_send(std::string("signal-script-settings-") + step.signal, step.msg);
        // dpi is read from the combo box and colormode from the set, so a signal has to reach
        // both.
        EXPECT_EQ(*tvk_par_combo_get_active_par(find(bar, "DPI")) + ' ' + value("colormode"), step.result);
    }
    // The name contains a backslash followed by n, which must not turn into a line feed on its way
    // through the signal.
    const std::string file = env.home / "a\\new";
    ASSERT_TRUE(settings_template_write(file, "dpi:200"));
    ktl_script_signal_send("signal-script-settings-file", file);
    EXPECT_EQ(value("dpi"), "200");
    const auto restore = [] { ktl_script_signal_send("signal-script-settings-record-restore"); };
    // The recording has the values from before, 300 and lineart, and not the 200 just loaded from
    // the file.
    EXPECT_NE(recorded(bar, restore).find("dpi:300+colormode:lineart"), std::string::npos);
}

TEST_F(Settings, EachBarFollowsItsSlot) {
    // Both registrations come before the script is loaded, since its item of type settings has to
    // be known.
    ktl::register_script();
    ktl::register_settings();
    auto script = ktl_script_load_from_mem("item settings bar { slot = 2; }");
    GtkWidget *pad = tvk_settings_new(TVK_SETTINGS_NO_FILE_BUTTONS), *box = show(ktl::column({pad}));
    GtkWidget *tool = ktl_script_exec(*script, "bar", box);
    tvk_settings_set_app(pad, TVK_SETTINGS_APP_PAD);
    // Each slot gets a set of its own, so comparing the pointers tells which slot a bar took. The
    // script's slot 2 is the tool.
    for (int slot : {SCRIPT_SLOT_KTL, SCRIPT_SLOT_PAD, SCRIPT_SLOT_TOOL})
        script_module_set_skv_par(described({"dpi: 300 [enum] 300"}), slot);
    ktl_script_signal_send("signal-script-settings-init");
    EXPECT_EQ(tvk_settings_get(pad), script_module_get_skv_par(SCRIPT_SLOT_PAD));
    EXPECT_EQ(tvk_settings_get(tool), script_module_get_skv_par(SCRIPT_SLOT_TOOL));
    EXPECT_FALSE(find(pad, "Load settings file"));
    gtk_widget_destroy(box);
}

TEST_F(Settings, FilesKeepEveryCharacterAndAdmitFailure) {
    // A quote, a variable, a backslash and a length of more than 20000 characters have to come
    // back unchanged.
    std::string odd = "note:\"$(HOME)\\n+long:" + std::string(20000, 'x');
    ASSERT_TRUE(settings_template_write(env.home / "t", odd));
    EXPECT_EQ(settings_template_read(env.home / "t").settings, odd);
    EXPECT_FALSE(settings_template_write(env.home / "no/folder/t", odd));
    write_file(env.home / "t", "string OTHER = \"x\"");
    // A file without SETTINGS counts as readable but has no settings, so callers can tell it from
    // one that cannot be opened.
    EXPECT_TRUE(settings_template_read(env.home / "t").readable);
    EXPECT_FALSE(settings_template_read(env.home / "t").settings);

    sample_job job(env.home.path(), "default");
    std::string capture = std::filesystem::path(job.dir).parent_path().parent_path();
    // Saved twice, to see that the second text replaces the first.
    for (const char *str : {"dpi:200", "dpi:300"})
        EXPECT_EQ(settings_misc_save_settings(capture, "default", str, SETTINGS_MISC_KTL), 0);
    EXPECT_EQ(settings_misc_load_settings(capture, "default", SETTINGS_MISC_KTL), "dpi:300");
    EXPECT_EQ(settings_misc_load_settings(capture, "default", SETTINGS_MISC_PAD), std::nullopt);
    EXPECT_EQ(settings_misc_load_settings(capture, "other", SETTINGS_MISC_KTL), std::nullopt);
    // A folder where the pad's settings file would go makes writing it fail.
    std::filesystem::create_directory(job.dir + "/pad-settings");
    EXPECT_EQ(settings_misc_save_settings(capture, "default", "dpi:200", SETTINGS_MISC_PAD), 1);
    EXPECT_FALSE(settings_job_template_write(env.home.path(), "dpi:200"));
}

TEST_F(Settings, FileButtonsSaveAndLoadATemplate) {
    bind_small();
    std::string file = env.home / "mine.skv-set-templ";
    write_file(file, "older");
    // The name is chosen without its ending. Saving adds the ending before it looks for an
    // existing file, hence the question about overwriting.
    choose_when_asked(env.home / "mine");
    when_shown("TvkAsk", [](GtkWidget *question) { click(question, "Overwrite"); });
    click(bar, "Save settings as ...");
    EXPECT_EQ(read_file(file), "string SETTINGS = \"dpi:300+colormode:lineart+sharpen:0\"");

    // Moves dpi away from the saved 300, so that loading has something to bring back.
    choose("DPI", "200");
    choose_when_asked(file);
    click(bar, "Load settings file");
    EXPECT_EQ(value("dpi"), "300");
}

TEST_F(Settings, GoIntoAJobTemplateAndBack) {
    bind_small();
    tvk_settings_set_app(bar, TVK_SETTINGS_APP_KTL);
    tvk_settings_set_templ_id(bar, "book");
    when_shown("TvkJobTemplBrowser", [](GtkWidget *browser) { click(browser, "Save"); });
    ktl_script_signal_send("signal-ktl-save-template-settings");
    // The template was saved with 300, so after this change the final 300 can only come from
    // Select.
    choose("DPI", "200");
    for (const char *button : {"Cancel", "Select"}) { // the first does not ask
        when_shown("TvkJobTemplBrowser", [button](GtkWidget *browser) { click(browser, button); });
        ktl_script_signal_send("signal-ktl-load-template-settings");
    }
    EXPECT_EQ(value("dpi"), "300");
}

TEST_F(Settings, TheUserFormatIsDrawnOnAScan) {
    skv_srv scanner;
    // The test waits for this image in the view before it draws.
    write_tiff(scanner.folder() / "image.tif", {.width = 1200, .height = 900, .bits = 8});
    write_jpeg(scanner.folder() / "preview.jpg");
    bind(settings_of(scanner));
    tvk_user_format_open(bar, par);
    ktl::weak window = window_titled("User format");
    GtkWidget *view = child_of_type(window.get(), tvk_view_get_type());
    // The scan to draw on is made at the largest size, whatever was chosen before.
    EXPECT_EQ(tvk_par_combo_get_active_par(find(bar, "Document size")), "maxl");
    // The drag needs the image in place: its name has to be there and the view must have finished
    // with it.
    ASSERT_TRUE(wait_until([&] {
        return tvk_view_get_image_name(view).find("image") != std::string::npos && !tvk_view_busy(view);
    }));
    auto drag = pointer_to(view, 330, 200), to = pointer_to(view, 460, 380);
    drag.insert(drag.end(), {"mousedown", "1"});
    drag.insert(drag.end(), to.begin(), to.end());
    drag.insert(drag.end(), {"mouseup", "1"});
    // Press, move and release go out in one call, so the button stays down between the two points.
    xdotool(drag);
    EXPECT_TRUE(wait_until([&] { return value("docsize") == "user"; }));
    keep_screenshot(window.get(), "user-format");

    tvk_user_format_open(bar, par); // and closed in the middle of that scan
    // Changing another setting closes the window. The size must then go back from maxl to the user
    // format drawn before.
    click(bar, "Scan 90 rotated");
    EXPECT_FALSE(window);
    settle();
    EXPECT_EQ(value("docsize"), "user");
}

TEST_F(Settings, TheUserFormatOpensForTheOperatorOnlyAndLeavesTheSizeUndrawn) {
    skv_srv scanner;
    write_jpeg(scanner.folder() / "preview.jpg");
    bind(settings_of(scanner));
    auto window = [] { return window_titled("User format"); };
    // Neither merge opens the window, and neither does the choice made further down while a scan
    // is active.
    tvk_settings_merge_par_str(bar, "docsize:user"); // as a key or an opened job does
    tvk_settings_merge_par_str(bar, "docsize:a5p");
    ktl_script_change_state("state-scan-active");
    choose("Document size", "user");
    EXPECT_FALSE(window());
    ktl_script_change_state("state-scan-ready");
    choose("Document size", "a5p");
    choose("Document size", "user");
    ASSERT_TRUE(window());
    EXPECT_EQ(value("docsize"), "maxl");
    // A second choice finds maxl in the set, but that must not become the size to go back to:
    // closing without drawing restores a5p.
    choose("Document size", "user"); // again, while the first scan still runs
    tvk_user_format_close(bar);
    EXPECT_EQ(value("docsize"), "a5p");
}

TEST_F(Settings, TheHarnessSendsBackWhatItRead) {
    skv_srv scanner;
    // The harness takes its scanner from the configuration, so this has to be set before
    // main_settings() runs.
    ktl_env_cfg_set_str(nullptr, "url", scanner.host());
    // Declared outside the handler because it goes on ticking after the handler has returned.
    ktl::timer operate;
    when_shown("TvkParBoxTop", [&](GtkWidget *window) {
        operate.start(20, [window] {
            GtkWidget *row = find(window, "row-bright");
            // Tries again on the next tick until the settings have their rows and a main loop is
            // running, which closing the window is to end.
            if (!row || gtk_main_level() == 0)
                return true;
            keep_screenshot(window, "harness");
            gtk_adjustment_set_value(slider_in(row), 33);
            click(window, "set");
            close_window(window);
            return false;
        });
    });
    EXPECT_EQ(main_settings(0, nullptr), 0);
    // Reads the settings anew from the scanner, so 33 shows that the set button sent it there.
    par = settings_of(scanner);
    EXPECT_EQ(value("bright"), "33");
}

} // namespace
