/*
 * Builds view, template and scanner combos from script text and compares their rows with folders
 * and files written into a temporary directory. A choice goes two ways: out as a signal and a
 * setting, and across to the other combos of the same kind, which must follow without sending
 * anything themselves. listen() collects the signals in "sent", so an exact comparison also shows
 * that no further one was sent. Where the popup itself matters, the real pointer and keyboard are
 * used instead of GTK calls.
 */
#include "../signals/recorded.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "gui/script/scr_combo.h"
#include "gui/toolkit/widget.h"
#include "script_fixture.h"

#include <algorithm>

using namespace ktl::test;

namespace {

class ScriptCombos : public script_fixture {
protected:
    // The directory is a member and so exists before this body runs. The paths below it do not
    // exist yet; a test makes those it needs.
    ScriptCombos() {
        KTL_ENV->path_view_custom = dir / "custom";
        KTL_ENV->path_view_system = dir / "system";
        KTL_ENV->path_job_templates = dir / "templates";
        KTL_ENV->path_cfg_scanner = dir / "scanners";
        KTL_ENV->file_scanner_list = dir / "scanner-list";
    }

    // Adds one value to the file, making its folder first, so several calls can fill the same
    // file. Whole numbers have to be given as std::int64_t to be taken as such. A failed ASSERT
    // leaves only this helper, not the test.
    void store(const std::string &file, cstr id, const ktl_cfg_value_t &value) {
        ASSERT_EQ(cre_dir(nullptr, tvk_split_path(dir / file)), 0);
        auto cfg = ktl_cfg_new(dir / file, 0);
        ktl_cfg_id_set(&cfg->item, id,
                       std::holds_alternative<std::string>(value) ? KTL_CFG_TYP_STRING : KTL_CFG_TYP_INT,
                       value);
        ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    }

    // The script's widget is a container around a bin, and the combo sits in that bin. Only the
    // list is freed here, not the children in it.
    GtkComboBox *combo(cstr id) {
        g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(widget(id)));
        return GTK_COMBO_BOX(gtk_bin_get_child(GTK_BIN(children->data)));
    }
    // The chosen one has a star.
    lines rows(cstr id) {
        lines names;
        GtkTreeModel *model = gtk_combo_box_get_model(combo(id));
        GtkTreeIter row;
        // Ends when there is no row with that number. If nothing is chosen, the active index is -1
        // and no name gets a star.
        for (int i = 0; gtk_tree_model_iter_nth_child(model, &row, nullptr, i); i++) {
            // The model hands out a copy of the text, which is freed at the end of each round.
            g_autofree char *name = nullptr;
            gtk_tree_model_get(model, &row, 0, &name, -1);
            names.push_back(name + std::string(i == gtk_combo_box_get_active(combo(id)) ? "*" : ""));
        }
        return names;
    }
    std::string setting(cstr id) { return ktl_env_cfg_get_str(nullptr, id, ""); }

    temp_dir dir;
};

TEST_F(ScriptCombos, ViewsAreListedChosenAndFollowed) {
    // Of these only default and mine may be offered: CVS and names with a leading dot are skipped,
    // and so is the plain file below. "mine" exists in the system and the custom folder, yet gives
    // a single row, with the name Atlas from the custom job file.
    for (const char *folder : {"system/default", "system/mine", "system/CVS", "custom/.hidden"})
        ASSERT_EQ(cre_dir(dir.path(), folder), 0);
    store("custom/mine/job", "Info.Name", "Atlas");
    write_file(dir / "custom/notes", "");
    global_prop.path_user_view = "default";
    listen("signal-ktl-load-user-view");
    build("item view_combo a {} item view_combo b { sensitive = 0; }");
    EXPECT_EQ(rows("a"), (lines{"Atlas", "default*"}));
    EXPECT_EQ(sent, lines());

    // Row 0 is Atlas. The custom folder has to win as the active path, and the insensitive combo b
    // has to show the new choice too, with one signal in all.
    gtk_combo_box_set_active(combo("a"), 0);
    EXPECT_EQ(sent, lines{"signal-ktl-load-user-view"});
    EXPECT_EQ(KTL_ENV->path_view_active, dir / "custom/mine");
    EXPECT_EQ(rows("b"), (lines{"Atlas*", "default"}));
}

TEST_F(ScriptCombos, TheViewsStayOfferedInEveryState) {
    build("item view_combo a {} item view_combo b { sensitive = 0; } item view_combo c {}");
    // Hidden by the program, which the change of state, the update and show_all below must not
    // undo. The same goes for the insensitivity of b that the script asks for.
    scr_view_combo_set_visible(widget("c"), 0);
    ktl_script_change_state("state-viewer");
    ktl_script_signal_update_active();
    gtk_widget_show_all(top());
    EXPECT_TRUE(visible("a") && sensitive("a"));
    EXPECT_FALSE(sensitive("b"));
    EXPECT_FALSE(visible("c"));
}

TEST_F(ScriptCombos, AChoiceMayRebuildTheBar) {
    for (const char *folder : {"system/default", "system/other"})
        ASSERT_EQ(cre_dir(dir.path(), folder), 0);
    global_prop.path_user_view = "default";
    build("item view_combo a {}");
    // box is set to null before the widget is destroyed, so nothing touches the old pointer
    // meanwhile. The combo thus goes away while its own choice is still being handled, and a real
    // click is needed to get into that situation.
    ktl_script_signal_add(top(), "signal-ktl-load-user-view",
                          [&] { gtk_widget_destroy(std::exchange(box, nullptr)); });
    real_click(GTK_WIDGET(combo("a")));
    // The popup takes a grab when it opens. Keys sent earlier would not reach its list, where End
    // goes to the last row, "other".
    ASSERT_TRUE(wait_until([] { return gtk_grab_get_current(); }));
    xdotool({"key", "End", "Return"});
    ASSERT_TRUE(wait_until([&] { return !box; }));
    EXPECT_EQ(global_prop.path_user_view, "other");
}

TEST_F(ScriptCombos, TemplatesFollowTheirSignalsAndTheUsersRight) {
    store("templates/1/job", "Job.JobTemplateName", "Book");
    store("templates/2/job", "Job.JobTemplateName", "Not offered");
    // A 0 here keeps the template out of the combo, so only Book is listed at first.
    store("templates/2/job-local", "JobLocal.QuickSelectCombo", std::int64_t(0));
    // The combo is as sensitive as this signal: choosing a template is of use only to someone who
    // may create jobs.
    restrict_to_supervisor("signal-ktl-job-create");
    log_in(MODES_STORAGE_OPERATOR);
    listen("signal-script-templ-changed");
    listen("signal-ktl-login-temp");
    build("item templ_combo a {}");
    EXPECT_EQ(rows("a"), lines{"Book*"});
    EXPECT_FALSE(sensitive("a"));
    log_in(MODES_STORAGE_SUPERVISOR);
    EXPECT_TRUE(sensitive("a"));

    // Written after the combo was built, so Map can be chosen only once the list signal has made
    // the combo read the folders again.
    store("templates/3/job", "Job.JobTemplateName", "Map");
    ktl_script_signal_send("signal-script-templ-list-changed");
    for (std::string name : {"Book", "Map"}) {
        ktl_script_signal_send("signal-script-set-templ", name);
        // Exactly one row may have the name and the star: none would mean that the name was not
        // found, two that a row was listed twice.
        EXPECT_EQ(std::ranges::count(rows("a"), name + '*'), 1);
    }
    const auto choose = [&] {
        // Switches between rows 0 and 1. Map is chosen last in the loop, so this goes from 1 to 0,
        // which is Book in folder 1.
        gtk_combo_box_set_active(combo("a"), 1 - gtk_combo_box_get_active(combo("a")));
    };
    EXPECT_NE(recorded(top(), choose).find("\"1\""), std::string::npos);
    EXPECT_EQ(setting("TvkJob.JobTemplateId"), "1"); // its folder, by which jobs are made
    // Two templates set by name and one chosen by hand make three. signal-ktl-login-temp is
    // collected as well and would appear here if it were sent.
    EXPECT_EQ(sent, lines(3, "signal-script-templ-changed"));

    ktl_script_signal_send("signal-script-set-templ");
    EXPECT_EQ(setting("TvkJob.JobTemplateId"), "default");
}

TEST_F(ScriptCombos, OffersWhatAColleagueHasMadeMeanwhile) {
    store("templates/1/job", "Job.JobTemplateName", "Book");
    build("item templ_combo a {}");
    // No signal announces this one. Opening the popup has to read the folders again, or End would
    // go to Book and there would be one row instead of two.
    store("templates/2/job", "Job.JobTemplateName", "Map");
    real_click(GTK_WIDGET(combo("a")));
    ASSERT_TRUE(wait_until([] { return gtk_grab_get_current(); }));
    xdotool({"key", "End", "Return"});
    ASSERT_TRUE(wait_until([] { return !gtk_grab_get_current(); }));
    EXPECT_EQ(rows("a").size(), 2u);
    EXPECT_NE(rows("a").back().find('*'), std::string::npos);
}

TEST_F(ScriptCombos, ThePseudoScannerIsNeverTheLastOne) {
    int place = 0;
    // The empty id and "gone" have no file among the scanners and give no row. The others are
    // sorted by name, not by their place in the list.
    for (const char *id : {"4711", "", "gone", "0000000001", "0815"})
        store("scanner-list", "ScannerList.s" + std::to_string(place++), id);
    store("scanners/4711", "name", "Cellar");
    store("scanners/0815", "name", "Attic");
    store("scanners/0000000001", "name", "Virtual");
    listen("signal-script-scanner-changed");
    build("item scanner_combo a {} item scanner_combo b {}");
    EXPECT_EQ(rows("a"), (lines{"Attic*", "Cellar", "Virtual"}));

    gtk_combo_box_set_active(combo("a"), 1);
    gtk_combo_box_set_active(combo("a"), 2);
    // Two choices, two signals: combo b follows both times without sending one itself.
    EXPECT_EQ(sent, lines(2, "signal-script-scanner-changed connect=yes"));
    EXPECT_EQ(setting("KtlProperties.ScannerId"), "0000000001");
    EXPECT_EQ(rows("b"), (lines{"Attic", "Cellar", "Virtual*"}));
    // When the list is read again, the choice falls back on the scanner used last. That is Cellar,
    // chosen before Virtual, as the pseudo scanner does not count.
    ktl_script_signal_send("signal-script-scanner-list-changed");
    EXPECT_EQ(rows("b"), (lines{"Attic", "Cellar*", "Virtual"}));

    // A scan needs the scanner that it has.
    sent.clear();
    ktl_script_change_state("state-scan-active");
    // The refusal is a dialog that runs inside the choice below, so its answer is arranged first.
    // Afterwards no signal was sent and the row is back at Virtual, the scanner that the setting
    // still names.
    when_shown("TvkEdit", [](GtkWidget *box) { click(box, "Ok"); });
    gtk_combo_box_set_active(combo("a"), 0);
    EXPECT_EQ(sent, lines());
    EXPECT_EQ(setting("KtlProperties.ScannerId"), "0000000001");
    EXPECT_EQ(rows("a"), (lines{"Attic", "Cellar", "Virtual*"}));
}

} // namespace
