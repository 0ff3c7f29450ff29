/*
 * Runs the form fields as real widgets. A test describes a box of fields as script text, build()
 * turns it into a shown window, and named signals then drive it: "get" loads the fields from the
 * configuration, "set" writes them to disk, "mode" tells a new job from an edited one. stored()
 * and stored_int() open the file afresh, so they show what reached the disk and not what the
 * widgets hold. Until a mode is sent, a load counts as that of a new job, and this includes the
 * load that build() itself makes.
 */
#include "base/core/format.h"
#include "common/shared_files.h"
#include "gui/fields/register.h"
#include "gui/fields/scr_cfg.h"
#include "gui/script/register.h"
#include "gui/toolkit/layout.h"
#include "test-gui/gui_test.h"

#include <filesystem>
#include <future>
#include <set>

using namespace ktl::test;

// The order of the members matters: cfg is created from file, so file must be declared before it.
class Fields : public gui_test {
protected:
    // The item types must be registered before build() loads a script that uses them. Messages are
    // gathered as text, so that a test can look for them after the call that caused them.
    Fields() {
        ktl::register_script();
        ktl::register_fields();
        ktl::ui_port.message = [this](cstr text, unsigned) { messages += text.str(); };
    }

    // A box of these items, loaded. False when it cannot be built.
    bool build(const std::string &items) {
        // The items are pasted inside the braces of the box, so a test may begin its text with
        // attributes of the box itself, as "of_page = 1;" does. The short signal names given here
        // are the ones that send() takes.
        script = ktl_script_load_from_mem(R"(
            item cfg_box "box" {
                ktl_cfg = "cfg"; signal_get_cfg = "get"; signal_set_cfg = "set"; signal_length_ok = "complete";
                signal_set_value = "mode"; signal_set_group0 = "group"; signal_visible = "visible";
                signal_confirm = "confirm"; signal_default = "default";
                )" + items + "}");
        // The box refers to this variable by name, so it is declared and filled before the script
        // is executed.
        ktl_script_var_add(*script, "ktl-cfg-t", "cfg");
        ktl_script_var_set(script.get(), "ktl-cfg-t", "cfg", cfg.get());
        GtkWidget *holder = ktl::column({});
        gtk_container_set_border_width(GTK_CONTAINER(holder), 12);
        // Keeps the last number that the box reported. While complete is still -1, no report has
        // come.
        ktl_script_signal_add(
            holder, "complete",
            [this](const script_signal_call_t &call) { complete = *static_cast<int *>(call.user_data); },
            script.get());
        bool built = ktl_script_exec(*script, "box", holder);
        box = ktl_script_search_widget_by_id(*script, "box");
        show(holder, 520, 520);
        // The group comes before the load because it is the front part of each key: with "T", the
        // variable "title" is read from "T.title", or from "T.g.title" when its item has the group
        // "g".
        send("group", "T");
        send("get");
        return built;
    }
    // The script is passed along so that the signal is sent for the box under test. The result
    // matters for "set": 0 when the values were written, 1 when the file could not be.
    int send(cstr signal, cstr msg = nullptr) {
        return ktl_script_signal_send(signal, msg, {.script = script.get()});
    }
    // The cast is unchecked, so the id must belong to a field of the box that was built last.
    ScrCfg *field(cstr id) { return reinterpret_cast<ScrCfg *>(ktl_script_search_widget_by_id(*script, id)); }
    // Replaces the whole text. GTK reports no change when the new text equals the old one, so a
    // test that wants a retyped value noticed has to set another text in between.
    void type(cstr id, cstr text) { gtk_entry_set_text(GTK_ENTRY(field(id)->m.entry), text.c_str()); }
    // The configuration opened here is a temporary. The text is copied into the returned string
    // before it goes away.
    std::string stored(cstr key) {
        return ktl_cfg_id_get_str(&ktl_cfg_open_read(file)->item, key, "missing");
    }
    int stored_int(cstr key) { return ktl_cfg_id_get_int(&ktl_cfg_open_read(file)->item, key, -1); }

    std::string file = env.home / "values", messages;
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    std::unique_ptr<ktl_script_t> script;
    GtkWidget *box = nullptr;
    int complete = -1;
};

TEST_F(Fields, EveryKindIsLoadedAndStored) {
    // "gone" is none of the values in the combo below, so the load has to fall back to the default
    // "a4".
    ktl_cfg_id_set_str(&cfg->item, "T.paper", "gone");
    ASSERT_TRUE(build(R"(
        item cfg_entry "title" { label = "Title"; var = "title"; group = "g"; default_value = "none"; }
        item cfg_entry "secret" { label = "Password"; var = "secret"; typ = "crypt"; }
        item cfg_entry_browser "path" { label = "Folder"; var = "path"; browse = "directory"; }
        item cfg_separator "line" {}
        item cfg_combo "paper" { label = "Paper"; var = "paper"; default_value = "a4";
            item cfg_combo_entry "1" { label = "A3"; value = "a3"; data = "-size %s 100%%"; }
            item cfg_combo_entry "2" { label = "A4"; value = "a4"; } }
        item cfg_radio "side" { label = "Side"; var = "side";
            item cfg_radio_entry "f" { label = "Front"; value = "f"; }
            item cfg_radio_entry "b" { label = "Back"; value = "b"; } }
        item cfg_check "ocr" { label = "Read the text"; var = "ocr"; typ = "int"; }
        item cfg_spin "count" { label = "Copies"; var = "count"; typ = "range"; min = 1; max = 9; }
        item cfg_counter "sheet" { label = "Sheet"; var = "sheet"; typ = "counter"; element = 13; group_on = "on"; }
        item cfg_job_counter "job" { label = "Job"; var = "job"; typ = "job_counter"; }
        item cfg_color "ink" { label = "Colour"; var = "ink"; default_value = "#ff0000"; }
        item cfg_tesseract "language" { label = "Language"; var = "language"; default_value = "eng"; })"));
    keep_screenshot(box, "fields");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "paper"), "a4");
    EXPECT_FALSE(gtk_entry_get_visibility(GTK_ENTRY(field("secret")->m.entry)));

    // The tab and the line feed inside the text each become one space and the line end after it is
    // dropped, which leaves "L'été à Rome".
    type("title", "L'été\tà\nRome\r\n"); // as a table's cells are pasted
    type("secret", "sesame");
    type("path", "C:\\books");
    gtk_combo_box_set_active(GTK_COMBO_BOX(field("paper")->m.entry), 0);
    click(box, "Back");
    gtk_button_clicked(GTK_BUTTON(field("ocr")->m.entry));
    click(box, "Counter on/off");
    // The cursor stays in the start value while "set" is sent, so storing has to take a number
    // from an entry that has not been left. The second "set" checks the same for the spin field.
    gtk_widget_grab_focus(find(box, "Counter start value"));
    gtk_entry_set_text(GTK_ENTRY(find(box, "Counter start value")), "12");
    ASSERT_EQ(send("set"), 0);
    EXPECT_EQ(stored_int("T.local.__sheet_start__"), 12);
    gtk_widget_grab_focus(field("count")->m.entry);
    type("count", "7");
    ASSERT_EQ(send("set"), 0);

    // The first two rows come from one entry: its value goes under its own group and once more
    // under "previous", with a suffix to the name. The path is stored with forward slashes.
    const std::pair<const char *, const char *> texts[] = {{"T.g.title", "L'été à Rome"},
                                                           {"T.previous.title_previous", "L'été à Rome"},
                                                           {"T.path", "C:/books"},
                                                           {"T.paper", "a3"},
                                                           {"T.side", "b"},
                                                           {"T.ink", "#ff0000"},
                                                           {"T.language", "eng"}};
    for (auto [key, text] : texts)
        EXPECT_EQ(stored(key), text) << key;
    for (auto [key, number] :
         {std::pair{"T.ocr", 1}, {"T.count", 7}, {"T.on.__sheet_on__", 1}, {"T.local.__sheet_start__", 12}})
        EXPECT_EQ(stored_int(key), number) << key;
    // The password must not stand in the file as it was typed.
    EXPECT_EQ(read_file(file).find("sesame"), std::string::npos);
    // The data of the chosen paper is a format for its value: "-size %s 100%%" with "a3" gives
    // "-size a3 100%". The language follows directly with "eng".
    EXPECT_EQ(scr_cfg_box_get_data(box), "-size a3 100%eng");
    send("default");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "title"), "none");
}

TEST_F(Fields, ACounterHasRoomForBothOfItsNumbers) {
    ASSERT_TRUE(build(R"(orientation = 2; label_x = 140; entry_x = 100; // as beside a page
        item cfg_counter "chapter" { label = "Chapter"; var = "a"; typ = "counter"; element = 13; }
        item cfg_counter "sheet" { label = "Sheet"; var = "b"; typ = "counter"; element = 5; })"));
    // The box is moved into a row and denied the spare width there, so the counters are measured
    // at the width they ask for and not at that of the wide window. The expand property belongs to
    // the box's place in the row, so it can be set only after the move.
    GtkWidget *narrow = ktl::row({});
    ktl::pack(gtk_widget_get_parent(box), {narrow});
    gtk_widget_show(narrow);
    gtk_widget_reparent(box, narrow);
    gtk_container_child_set(GTK_CONTAINER(narrow), box, "expand", FALSE, nullptr);
    settle();
    keep_screenshot(top(), "counters");
    GtkWidget *chapter = GTK_WIDGET(field("chapter")), *sheet = GTK_WIDGET(field("sheet"));
    // What the button leaves of the 100 pixels of entry_x. Integer division rounds the demands
    // down: with 77 left, the start value needs 77 / 3 * 2 = 50, the value beside it 77 / 2 * 2 =
    // 76, and the value of the other counter the full 77.
    const int rest = 100 - find(chapter, "Counter on/off")->requisition.width;
    for (auto [widget, width] : {std::pair{find(chapter, "Counter start value"), rest / 3 * 2},
                                 {find(chapter, "Counter value"), rest / 2 * 2},
                                 {find(sheet, "Counter value"), rest}})
        EXPECT_GE(widget->allocation.width, width);
}

TEST_F(Fields, ACompleteFieldPassesTheFocusOn) {
    ASSERT_TRUE(build(R"(item cfg_entry "code" { var = "a"; length = 4; } item cfg_separator "line" {}
                         item cfg_entry "name" { var = "b"; min = 2; })"));
    gtk_widget_grab_focus(field("code")->m.entry);
    // The length counts characters and not bytes: these three take six bytes in UTF-8, yet the
    // field of length 4 is not full. The fourth moves the focus past the separator to the next
    // entry.
    type("code", "äöü");
    EXPECT_TRUE(gtk_widget_is_focus(field("code")->m.entry));
    type("code", "äöüß");
    EXPECT_TRUE(gtk_widget_is_focus(field("name")->m.entry));
    // Filling the first field reports nothing yet, as the second is still empty and needs two
    // characters. After that, each change that crosses this minimum is reported, with 1 on the way
    // up and 0 on the way down.
    EXPECT_EQ(complete, -1);
    type("name", "ab");
    EXPECT_EQ(complete, 1);
    type("name", "a");
    EXPECT_EQ(complete, 0);
}

TEST_F(Fields, NoJobNumberIsGivenTwice) {
    // Three threads draw four numbers each from one counter. The twelve results must differ, and
    // since counting starts at 0 they use up 0 to 11, so the form built afterwards gets 12.
    std::vector<std::future<std::vector<std::string>>> takers;
    for (int i = 0; i < 3; i++)
        takers.push_back(std::async([&] {
            std::vector<std::string> numbers;
            // Each load of the same value object draws a further number.
            for (field_value_t counter{SCR_CFG_TYP_JOB_COUNTER, "T.", "", "", "job"}; numbers.size() < 4;) {
                field_value_load(counter, cfg.get(), false);
                numbers.push_back(*counter.value);
            }
            return numbers;
        }));
    std::set<std::string> taken;
    for (auto &taker : takers)
        for (const std::string &number : taker.get())
            EXPECT_TRUE(taken.insert(number).second) << number;

    // The second name climbs out of the counters' directory by its dots. The last check of this
    // test is that no such file came of it.
    ASSERT_TRUE(build(R"(item cfg_job_counter "job" { var = "job"; typ = "job_counter"; }
                         item cfg_job_counter "out" { var = "/../../out"; typ = "job_counter"; })"));
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "job"), "12");
    // Stands for another job that draws 13 while the form still shows 12. If the unchanged 12 were
    // written back to the counter, the next load would give 13 a second time instead of 14.
    field_value_t other{SCR_CFG_TYP_JOB_COUNTER, "T.", "", "", "job"};
    field_value_load(other, cfg.get(), false);
    send("set"); // unchanged, so it must not take the other's 13 back
    send("get");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "job"), "14");
    // A typed number above the count moves the counter on. In edit mode the load shows the stored
    // 100 again, while after a mode without "edit" it draws the next one, 101.
    type("job", "100");
    send("set");
    send("mode", "mode=edit");
    send("get");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "job"), "100");
    send("mode", "x=1");
    send("get");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "job"), "101");
    field_value_load(other, cfg.get(), false);
    // A number below the count is stored for the job but does not turn the counter back: the next
    // load gives 103.
    type("job", "90"); // for this job alone, now that another has 102
    send("set");
    EXPECT_EQ(stored_int("T.job"), 90);
    send("get");
    EXPECT_EQ(scr_cfg_box_get_var_val(box, "job"), "103");
    EXPECT_FALSE(file_exists(KTL_ENV->path_all_cfg + "/out"));
}

TEST_F(Fields, AProgramThatKeepsTheJobCountersLockedIsToldAndDoesNotFreezeThisOne) {
    // Held to the end of the test, so both the direct store and the load in build() meet a locked
    // directory. The store must return false instead of waiting for good, and the form must still
    // be built.
    const auto other = ktl::wait_for_lock(KTL_ENV->path_cfg_job_counter + "/.");
    field_value_t counter{SCR_CFG_TYP_JOB_COUNTER, "T.", "", "", "job"};
    counter.value = "7";
    EXPECT_FALSE(field_value_store(counter, cfg.get(), false));
    ASSERT_TRUE(build(R"(item cfg_job_counter "job" { var = "job"; typ = "job_counter"; })"));
    EXPECT_NE(messages.find("gives no number now"), messages.npos) << messages;
    EXPECT_FALSE(file_exists(KTL_ENV->path_cfg_job_counter + "/T.job"));
}

TEST_F(Fields, ASymbolIsStoredOnlyWhenItWasChanged) {
    // The directory has to exist before the box is built, because the icon combo finds its entries
    // there; "mine" is then the one at index 1.
    std::filesystem::create_directories(KTL_ENV->path_icon_custom + "/mine");
    ktl_env_set(nullptr, SYM_PATH, "PLACE", "$(KTL_HOME)/x");
    ASSERT_TRUE(build(R"(item cfg_entry "place" { var = "PLACE"; ktl_env_var = 1; }
                         item cfg_icon_combo "icons" { var = "USER_ICON"; ktl_env_var = 1; })"));
    gtk_combo_box_set_active(GTK_COMBO_BOX(field("icons")->m.entry), 1);
    ASSERT_EQ(send("set"), 0);
    // The place was not edited, so its reference must survive as written and not be replaced by
    // the directory it stands for.
    EXPECT_EQ(ktl_sym_get_raw(KTL_ENV->ktl_sym.get(), "PLACE"), "$(KTL_HOME)/x");
    EXPECT_EQ(ktl_env_get(nullptr, "USER_ICON"), "mine");
    EXPECT_EQ(ktl_cfg_id_get_uint(&cfg->item, "KtlProperties.KtlPropFlags", 0), SCR_CFG_NEEDS_RESTART);
}

// The parameter is the timer attribute of the field, so each test runs once with 0 and once with
// 1.
class CommandFile : public Fields, public testing::WithParamInterface<int> {
protected:
    // Writes a whole new file each time, so a second call replaces the number of the first.
    std::string order(const char *number) {
        auto written = ktl_cfg_new(env.home / "command", 0);
        ktl_cfg_id_set_str(&written->item, "T.order", number);
        EXPECT_EQ(ktl_cfg_write(written.get()), 0);
        return env.home / "command";
    }
    // As a job's form is: shown, told its mode, then loaded.
    void open_form(const char *mode) {
        // A value unlike any order number, so that the form shows whether the command file or the
        // configuration filled it.
        ktl_cfg_id_set_str(&cfg->item, "T.order", "stored");
        ASSERT_TRUE(
            build(ktl::format(R"(item cfg_cmd_file "order" { var = "order"; timer = %d; file = "%s"; })",
                              GetParam(), (env.home / "command").c_str())));
        send("mode", mode);
        send("get");
    }
};

TEST_P(CommandFile, FillsTheFormOfANewJobAndIsUsedUp) {
    const std::string command = order("4711");
    open_form("mode=create");
    ASSERT_TRUE(wait_until([&] { return scr_cfg_box_get_val(box) == "4711"; }));
    // The form still holds 4711 while the file already says 4712. Confirming must leave the file,
    // or the second order would be lost; it is removed once 4712 itself was loaded and confirmed.
    order("4712"); // the next one comes before this one is confirmed
    send("confirm");
    ASSERT_TRUE(file_exists(command));
    send("get");
    ASSERT_TRUE(wait_until([&] { return scr_cfg_box_get_val(box) == "4712"; }));
    send("set");
    EXPECT_EQ(stored("T.order"), "4712");
    send("confirm");
    EXPECT_FALSE(file_exists(command));
}

TEST_P(CommandFile, LeavesAnExistingJobAlone) {
    open_form("mode=edit");
    // Written after the form is open, since build() loads once before the mode is told and would
    // take the number as for a new job. The wait below gives the variant with a timer the chance
    // to read it.
    const std::string command = order("4711");
    bool waited = false;
    ktl::timer wait;
    wait.start(600, [&] { return !(waited = true); });
    ASSERT_TRUE(wait_until([&] { return waited; }));
    EXPECT_EQ(scr_cfg_box_get_val(box), "stored");
    send("confirm");
    EXPECT_TRUE(file_exists(command));
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutTimer, CommandFile, testing::Values(0, 1));

TEST_F(Fields, ValuesTravelAsOneText) {
    ASSERT_TRUE(build(R"(item cfg_entry "a" { var = "a"; on_off = 1; visible_mask = 2; }
                         item cfg_entry "b" { var = "b"; on_off = 1; } item cfg_entry "c" { var = "c"; })"));
    // The space before the 1 is dropped and the unknown x is ignored. In the answer b is missing
    // because it can be switched off and was not named, while c has no such switch and is listed
    // even when empty.
    scr_cfg_box_set_var_val_str(box, "a=%201&x=2");
    EXPECT_EQ(scr_cfg_box_get_var_val_str(box), "a=1&c=");
    // The first equals sign ends the name and the second belongs to the value. As this text does
    // not name a, it leaves the answer, yet its 1 still stands in the joined value of the box.
    scr_cfg_box_set_var_val_str(box, "c=A%26B=100%25");
    EXPECT_EQ(scr_cfg_box_get_val(box), "1A&B=100%");
    EXPECT_EQ(scr_cfg_box_get_var_val_str(box), "c=A%26B%3D100%25");
    // Takes away the bit that a has as its visible_mask. Showing the whole window afterwards must
    // not bring the field back.
    send("visible", "clr=2");
    gtk_widget_show_all(top());
    EXPECT_FALSE(gtk_widget_get_visible(GTK_WIDGET(field("a"))));
}

TEST_F(Fields, APageGetsWhatWasTypedAndNothingElse) {
    ktl_cfg_id_set_str(&cfg->item, "T.cleared", "");
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    cfg = ktl_cfg_open_read(file);
    ASSERT_TRUE(build(R"(of_page = 1; edit_mode = 1;
        item cfg_entry "cleared" { var = "cleared"; default_value = "Front"; }
        item cfg_entry "untouched" { var = "untouched"; default_value = "Front"; }
        item cfg_entry "retyped" { var = "retyped"; default_value = "Front"; }
        item cfg_spin "leaf" { var = "leaf"; typ = "int"; })"));
    // The stored empty value wins over its default here, so "cleared" adds nothing; the two
    // defaults and the 0 of the number make up the text.
    EXPECT_EQ(scr_cfg_box_get_val(box), "FrontFront0");
    // Emptied first, because setting "Front" over "Front" would be no change. Retyping the default
    // must count as input, while a default that is merely shown must not be passed on.
    type("retyped", "");
    type("retyped", "Front");
    gtk_widget_grab_focus(field("leaf")->m.entry);
    type("leaf", "12");
    ktl_cfg_t typed;
    ASSERT_EQ(scr_cfg_box_cfg_set(box, &typed), 1);
    EXPECT_EQ(ktl_cfg_id_get_str(&typed.item, "T.retyped", ""), "Front");
    EXPECT_EQ(ktl_cfg_id_get_int(&typed.item, "T.leaf", 0), 12);
    EXPECT_FALSE(ktl_cfg_search_item(&typed.item, "T.untouched"));
    EXPECT_FALSE(ktl_cfg_search_item(&typed.item, "T.cleared"));
}

TEST_F(Fields, ANewJobHasTheDefaultsWhateverItsTemplateStoredEmpty) {
    ktl_cfg_id_set_str(&cfg->item, "T.a", "");
    ASSERT_TRUE(build(R"(item cfg_entry "a" { var = "a"; default_value = "Front"; })"));
    EXPECT_EQ(scr_cfg_box_get_val(box), "Front");
    type("a", "");
    send("set");
    send("mode", "mode=edit");
    send("get");
    // After the edit mode is set, the stored empty value is respected, and a box without any text
    // gives no value at all rather than an empty one.
    EXPECT_EQ(scr_cfg_box_get_val(box), std::nullopt);
}

TEST_F(Fields, AWheelAndALongTextChangeNothing) {
    ASSERT_TRUE(build(R"(item cfg_entry "title" { var = "title"; }
        item cfg_spin "count" { var = "count"; typ = "int"; value = 5; }
        item cfg_combo "paper" { var = "paper"; default_value = "a4";
            item cfg_combo_entry "1" { label = "A4"; value = "a4"; }
            item cfg_combo_entry "2" { label = "A3"; value = "a3"; } })"));
    const std::string before = scr_cfg_box_get_var_val_str(box).value();
    int scrolled = 0;
    // Counts the wheel events that the fields let through to the box: two fields with three clicks
    // each make 6.
    ktl::connect(box, "scroll-event", box, [&] { return ++scrolled > 0; });
    for (const char *id : {"count", "paper"}) {
        xdotool(pointer_to(field(id)->m.entry, 10, 10));
        // X reports the wheel as button 4 for up and 5 for down. One up and two down would leave a
        // trace if a field reacted: the 5 would become 4, and the paper would move on to A3.
        for (const char *button : {"4", "5", "5"})
            xdotool({"click", button});
    }
    EXPECT_TRUE(wait_until([&] { return scrolled == 6; }));
    EXPECT_EQ(scr_cfg_box_get_var_val_str(box), before);
    const std::string abstract(3000, 'x');
    type("title", abstract);
    send("set");
    EXPECT_EQ(stored("T.title"), abstract);
}

TEST_F(Fields, AFailedWriteIsReported) {
    ASSERT_TRUE(build(R"(item cfg_entry "a" { var = "a"; })"));
    std::filesystem::remove(file);
    // A directory with something in it takes the place of the file, so the values can neither be
    // written there nor replace it.
    std::filesystem::create_directories(file + "/in the way");
    EXPECT_EQ(send("set"), 1);
    EXPECT_NE(messages, "");
}

TEST_F(Fields, ANewJobGetsTheDateOfTodayAndAnEditedOneKeepsItsOwn) {
    ktl_cfg_id_set_str(&cfg->item, "T.day", "past");
    // The format holds no conversions, so the result is the same on each day: "today at noon", cut
    // to five characters.
    ASSERT_TRUE(build(R"(item cfg_date "day" { var = "day"; format = "today at noon"; length = 5; })"));
    EXPECT_EQ(scr_cfg_box_get_val(box), "today");
    send("mode", "mode=edit");
    send("get");
    EXPECT_EQ(scr_cfg_box_get_val(box), "past");
}

TEST_F(Fields, ARunningDateStandsStillInAnExistingJob) {
    ktl_cfg_id_set_str(&cfg->item, "T.day", "past");
    ASSERT_TRUE(build(R"(item cfg_date "day" { var = "day"; format = "today"; timer = 1; })"));
    // Waits until the running date has replaced "past", which proves that the timer works before
    // the edit mode has to hold it still.
    ASSERT_TRUE(wait_until([&] { return scr_cfg_box_get_val(box) == "today"; }));
    send("mode", "mode=edit");
    send("get");
    bool waited = false;
    ktl::timer wait;
    wait.start(600, [&] { return !(waited = true); });
    ASSERT_TRUE(wait_until([&] { return waited; }));
    EXPECT_EQ(scr_cfg_box_get_val(box), "past");
}

TEST_F(Fields, ANewJobCounterBeginsWithItsStartNumber) {
    // Each round uses its own variable and so a counter of its own. A default of 100 gives 100 and
    // then 101; a default of "0" and a missing one both begin at 0.
    for (auto [var, start, numbers] : {std::tuple{"a", "default_value = 100;", std::pair{"100", "101"}},
                                       {"b", "default_value = \"0\";", {"0", "1"}},
                                       {"c", "", {"0", "1"}}}) {
        ASSERT_TRUE(build(ktl::format(R"(item cfg_job_counter "job" { var = "%s"; typ = "job_counter"; %s })",
                                      var, start)));
        EXPECT_EQ(scr_cfg_box_get_var_val(box, var), numbers.first); // the load of build()
        send("get");
        EXPECT_EQ(scr_cfg_box_get_var_val(box, var), numbers.second);
        // Removes the old window before build() replaces the script that it came from.
        gtk_widget_destroy(gtk_widget_get_parent(box));
    }
}

TEST_F(Fields, ANumberCountsWhileTheCursorIsStillInIt) {
    ASSERT_TRUE(build(R"(item cfg_spin "count" { var = "count"; typ = "int"; focus = 1; })"));
    // Nothing moves the focus away in this test, so both the text of the box and the stored value
    // must come from an entry that is still being edited.
    type("count", "12");
    EXPECT_EQ(scr_cfg_box_get_var_val_str(box), "count=12");
    type("count", "34");
    send("set");
    EXPECT_EQ(stored_int("T.count"), 34);
}
