/*
 * Runs the browsers for job templates and views as modal dialogs over folders written for each
 * test. A test hands over its actions first; they are carried out once the dialog appears, and the
 * run returns when one of them closes it. The results are then read from the browser, which is
 * kept alive by a reference. Several tests change the folders while the dialog is open, to check
 * that it neither deletes, restores nor chooses anything on the strength of an outdated list.
 */
#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/templates/job_templ_browser.h"
#include "gui/templates/view_browser.h"
#include "test-gui/list_rows.h"

#include <gmock/gmock.h>
#include <unistd.h>

using namespace ktl::test;
using testing::ElementsAre, testing::HasSubstr, testing::StartsWith;

namespace {

// Writes settings into a file and creates its folder if needed. Entries that are not named keep
// their value when the file exists: writing only Job.ShortInfo later leaves the name "Maps" in
// place. A failed ASSERT leaves only this function, and the calling test goes on.
void write_cfg(cstr folder, cstr file, std::initializer_list<std::pair<const char *, const char *>> texts,
               std::initializer_list<std::pair<const char *, int>> numbers = {}) {
    ASSERT_EQ(cre_dir(nullptr, folder), 0);
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(gen_path({folder, file}), 0);
    for (auto [id, text] : texts)
        ktl_cfg_id_set_str(&cfg->item, id, text);
    for (auto [id, number] : numbers)
        ktl_cfg_id_set_int(&cfg->item, id, number);
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
}

// Provides three templates: the default one, one with an additional page-index file, and a folder
// without any settings. The counter reloads tells how often the browser has announced a changed
// list.
struct TemplateBrowser : gui_test {
    TemplateBrowser() {
        KTL_ENV->path_job_templates = env.home / "templates";
        write_cfg(folder("default"), "job", {{"Job.JobTemplateName", "Plain"}}, {{"Job.DefaultTemplate", 1}});
        write_cfg(folder("maps"), "job",
                  {{"Job.JobTemplateName", "Maps"}, {"Job.ShortInfo", "Large sheets"}});
        write_cfg(folder("maps"), "page-index", {{"maps.sheet", "7"}});
        EXPECT_EQ(cre_dir(nullptr, folder("ruin")), 0);
        ktl_script_signal_add(top(), "signal-script-templ-list-changed", [this] { reloads++; });
    }
    // Reads the path anew on each call, so it follows a test that changes path_job_templates.
    static std::string folder(cstr id) { return gen_path({KTL_ENV->path_job_templates, id}); }

    // Opens a new browser and blocks until act has closed it, so act has to end with a button that
    // does so. The handler is registered before the dialog runs, since nothing after that line is
    // reached while it is open. The browser stays referenced afterwards for the getters.
    int run(int mode, cstr preset, const std::function<void()> &act) {
        browser = ktl::ref(tvk_job_templ_browser_new());
        tvk_job_templ_browser_set_mode(browser.get(), mode);
        tvk_job_templ_browser_set_templ_id(browser.get(), preset);
        when_shown("TvkJobTemplBrowser", [act](GtkWidget *) { act(); });
        return tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), top(), true);
    }
    void press(cstr button) { click(browser.get(), button); }
    bool is_usable(cstr button) { return gtk_widget_is_sensitive(find(browser.get(), button)); }
    // The answer is registered before the press, which does not return until the question is
    // closed.
    void remove(const std::string &name) {
        select_row(browser.get(), name);
        answer_when_shown("TvkYesNo", "Yes");
        press("Remove");
    }
    // The browser is released while the toolkit's fixture is still set up, not later with the
    // members.
    void TearDown() override {
        browser = {};
        gui_test::TearDown();
    }

    ktl::ref<GtkWidget> browser;
    int reloads = 0;
};

TEST_F(TemplateBrowser, ChoosesATemplateButNoEmptyFolder) {
    EXPECT_EQ(run(JOB_TEMPL_BROWSER_CHOOSE, nullptr,
                  [this] {
                      // The third column is matched by its length of 16 characters only, since its
                      // contents vary from run to run. The empty folder is listed with its error.
                      EXPECT_THAT(list_rows(browser.get()),
                                  ElementsAre(StartsWith("Plain|"),
                                              testing::MatchesRegex("Maps\\|Large sheets\\|.{16}\\|\\[x\\]"),
                                              "ruin|ERROR: Empty template directory"));
                      select_row(browser.get(), "ruin");
                      // Neither button may be usable, so the test fails if one of the two is.
                      EXPECT_FALSE(is_usable("Select") || is_usable("Remove"));
                      select_row(browser.get(), "Maps");
                      keep_screenshot(browser.get(), "templates");
                      real_click(find(browser.get(), "Select"));
                  }),
              TVK_DIALOG_OK);
    EXPECT_EQ(tvk_job_templ_browser_get_templ_id(browser.get()), "maps");
    EXPECT_EQ(tvk_job_templ_browser_get_templ_name(browser.get()), "Maps");
    EXPECT_EQ(tvk_job_templ_browser_get_templ_path(browser.get()), folder("maps"));
    EXPECT_EQ(reloads, 0);
}

TEST_F(TemplateBrowser, SettingsAreNotSavedIntoTheDefaultTemplate) {
    EXPECT_EQ(run(JOB_TEMPL_BROWSER_SAVE, "maps",
                  [this] {
                      // In this mode the default template is missing from the list, although its
                      // folder exists.
                      EXPECT_THAT(list_rows(browser.get()),
                                  ElementsAre(StartsWith("Maps"), StartsWith("ruin")));
                      EXPECT_FALSE(is_usable("Select"));
                      // Cancel asks first, and No keeps the dialog open; otherwise the Save after
                      // it would have no dialog to act on.
                      answer_when_shown("TvkYesNo", "No");
                      press("Cancel");
                      press("Save");
                  }),
              TVK_DIALOG_OK);
    EXPECT_EQ(tvk_job_templ_browser_get_templ_id(browser.get()), "maps");
}

TEST_F(TemplateBrowser, AMarkIsStoredAlsoAfterCancel) {
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        // A click at the end of the row changes its mark, and Save becoming usable shows that the
        // click has arrived. Real clicks are handled by the main loop, so the result has to be
        // awaited.
        real_click_row_end(browser.get(), "Maps");
        EXPECT_TRUE(wait_until([this] { return is_usable("Save"); }));
        press("Cancel");
    });
    EXPECT_EQ(reloads, 1);
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        // Row 1 is Maps, after Plain. The mark is gone although the first run ended with Cancel,
        // and this run changes nothing, so the counter stays at 1.
        EXPECT_THAT(list_rows(browser.get())[1], testing::Not(HasSubstr("[x]")));
        press("Cancel");
    });
    EXPECT_EQ(reloads, 1);
}

TEST_F(TemplateBrowser, TheContextMenuActsOnTheRowUnderThePointer) {
    run(JOB_TEMPL_BROWSER_CHOOSE, "default", [this] {
        // Button 3 opens the menu over Maps while "default" is preselected, so the id at the end
        // tells which of the two rows was used.
        real_click_row_end(browser.get(), "Maps", 3);
        EXPECT_TRUE(wait_until([] { return GTK_IS_MENU(gtk_grab_get_current()); }));
        GtkWidget *menu = gtk_grab_get_current();
        // Nothing has been removed yet in this dialog, so there is nothing to undo.
        EXPECT_FALSE(gtk_widget_is_sensitive(find(menu, "Undo")));
        gtk_menu_shell_activate_item(GTK_MENU_SHELL(menu), find(menu, "Select"), TRUE);
    });
    EXPECT_EQ(tvk_job_templ_browser_get_templ_id(browser.get()), "maps");
}

TEST_F(TemplateBrowser, UndoBringsTheLastOneBackUnderANewId) {
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobTemplateId", "maps");
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        // Two are removed, but only the last can come back: after one Undo the button is disabled
        // and Plain stays away.
        remove("Plain");
        remove("Maps");
        EXPECT_FALSE(file_exists(folder("maps")));
        press("Undo");
        EXPECT_FALSE(is_usable("Undo"));
        EXPECT_THAT(list_rows(browser.get()),
                    ElementsAre(StartsWith("ruin"), StartsWith("Maps|Large sheets")));
        select_row(browser.get(), "Maps");
        press("Select");
    });
    std::string id = tvk_job_templ_browser_get_templ_id(browser.get()).value();
    // The restored template has a new id of ten characters instead of "maps". Everything that
    // carried the old id has to follow: the setting in the environment, the key maps.sheet in
    // page-index, which becomes the new id with .sheet, and the id stored in the job file.
    EXPECT_EQ(id.size(), 10u);
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "TvkJob.JobTemplateId", ""), id); // quick creation takes it
    EXPECT_EQ(ktl_cfg_get_str_from_file(folder(id), "page-index", id + ".sheet", ""), "7");
    EXPECT_EQ(ktl_cfg_get_str_from_file(folder(id), "job", "Job.JobTemplateId", ""), id);
    // Two removals and an undo in one run are announced once.
    EXPECT_EQ(reloads, 1);
}

TEST_F(TemplateBrowser, WhatAColleagueHasSavedMeanwhileStays) {
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        select_row(browser.get(), "Maps");
        // The colleague saves while the question is open, so a comparison made before the question
        // would miss the change.
        when_shown("TvkYesNo", [](GtkWidget *question) {
            write_cfg(folder("maps"), "job", {{"Job.JobTemplateName", "Maps"}, {"Job.ShortInfo", "Charts"}});
            click(question, "Yes");
        });
        auto said = answer_when_shown("TvkMsg", "Ok");
        press("Remove");
        EXPECT_THAT(*said, HasSubstr("somebody else has changed"));
        // After the refusal the list shows the new text, and the folder is still there.
        EXPECT_THAT(list_rows(browser.get()), testing::Contains(StartsWith("Maps|Charts")));
        EXPECT_TRUE(file_exists(folder("maps")));

        // A mark that is saved here does not show what he has changed before.
        real_click_row_end(browser.get(), "Maps");
        EXPECT_TRUE(wait_until([this] { return is_usable("Save"); }));
        // Only the short text is written, and the list on the screen still says "Charts" when Save
        // is pressed.
        write_cfg(folder("maps"), "job", {{"Job.ShortInfo", "Atlases"}});
        press("Save");
        // Prepared for the refusal: saving the mark must not count as having seen "Atlases".
        said = answer_when_shown("TvkMsg", "Ok");
        remove("Maps");
        EXPECT_THAT(list_rows(browser.get()), testing::Contains(StartsWith("Maps|Atlases")));
        EXPECT_TRUE(file_exists(folder("maps")));
        remove("Maps"); // now it was shown
        EXPECT_FALSE(file_exists(folder("maps")));
        press("Cancel");
    });
}

TEST_F(TemplateBrowser, WhatAColleagueHasRemovedMeanwhileIsNotChosen) {
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        real_click_row_end(browser.get(), "Maps"); // its mark
        EXPECT_TRUE(wait_until([this] { return is_usable("Save"); }));
        // The mark is still unsaved when the folder disappears. Saving it must not create the
        // folder again, which the last check of this test makes sure of.
        std::filesystem::remove_all(folder("maps"));
        press("Save");
        select_row(browser.get(), "Maps");
        auto said = answer_when_shown("TvkMsg", "Ok");
        press("Select");
        EXPECT_THAT(*said, HasSubstr("\"maps\" is no longer there"));
        // The refused choice also takes the row out of the list, and the dialog stays open until
        // Cancel.
        EXPECT_THAT(list_rows(browser.get()), testing::Not(testing::Contains(StartsWith("Maps"))));
        press("Cancel");
    });
    EXPECT_FALSE(file_exists(folder("maps")));
}

TEST_F(TemplateBrowser, NothingIsDeletedUnlessItsCopyIsWhole) {
    // A link to a missing target cannot be read, so the copy made before the removal fails. The
    // template must then stay complete, and no Undo may be offered for it.
    ASSERT_EQ(::symlink("nowhere", (folder("maps") + "/unreadable").c_str()), 0);
    run(JOB_TEMPL_BROWSER_CHOOSE, nullptr, [this] {
        std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
        remove("Maps");
        EXPECT_THAT(*said, HasSubstr("ERROR: remove job template"));
        EXPECT_TRUE(file_exists(folder("maps") + "/page-index"));
        EXPECT_FALSE(is_usable("Undo"));

        remove("Plain");
        // The path now leads to a file, below which no folder can be created, so the restoring
        // fails. The argument is worked out before the exchange takes place and still uses the old
        // path.
        std::string templates = std::exchange(KTL_ENV->path_job_templates, folder("maps") + "/job");
        said = answer_when_shown("TvkMsg", "Ok");
        press("Undo");
        EXPECT_THAT(*said, HasSubstr("ERROR: restore job template"));
        KTL_ENV->path_job_templates = templates;
        // The failed attempt has not used up the copy: with the path put back, the same Undo
        // succeeds.
        press("Undo");
        EXPECT_THAT(list_rows(browser.get()), testing::Contains(StartsWith("Plain")));
        press("Cancel");
    });
}

using ViewBrowser = gui_test;

TEST_F(ViewBrowser, ListsCustomViewsFirstAndSortsOnRequest) {
    KTL_ENV->path_view_custom = env.home / "custom";
    KTL_ENV->path_view_system = env.home / "system";
    write_cfg(env.home / "custom/wide", "job", {{"KTL.Name", "Wide"}, {"KTL.ShortInfo", "mine"}});
    write_cfg(env.home / "system/wide", "job", {{"KTL.Name", "Wide"}, {"KTL.ShortInfo", "as shipped"}});
    // Of these three only "bare" is listed, under the name of its folder because it has no
    // settings. CVS, the hidden folder and the plain file are left out.
    for (const char *name : {"bare", "CVS", ".hidden"})
        ASSERT_EQ(cre_dir(KTL_ENV->path_view_system, name), 0);
    write_file(env.home / "system/file", "");

    ktl::ref browser(tvk_view_browser_new());
    tvk_view_browser_set_view_name(browser.get(), "Wide");
    when_shown("TvkViewBrowser", [](GtkWidget *dialog) {
        // Both folders hold a view called Wide, and the text "As installed: " tells the shipped
        // one from the custom one.
        EXPECT_THAT(list_rows(dialog), ElementsAre("Wide|mine", "bare", "Wide|As installed: as shipped"));
        click(dialog, "Info");
        // Sorted by the info column: an empty text comes first, then "As installed", then "mine".
        EXPECT_THAT(list_rows(dialog), ElementsAre("bare", "Wide|As installed: as shipped", "Wide|mine"));
        keep_screenshot(dialog, "views");
        click(dialog, "Select");
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), top(), true), TVK_DIALOG_OK);
    EXPECT_EQ(tvk_view_browser_get_view_name(browser.get()), "Wide");
    // The name alone fits two rows, and the custom one is preselected. The sorting in between has
    // not moved the selection to another row.
    EXPECT_EQ(tvk_view_browser_get_view_path(browser.get()), env.home / "custom/wide");

    browser = ktl::ref(tvk_view_browser_new());
    tvk_view_browser_set_view_name(browser.get(), env.home / "custom/wide"); // as the program knows it
    when_shown("TvkViewBrowser", [](GtkWidget *dialog) { click(dialog, "Select"); });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), top(), true), TVK_DIALOG_OK);
    EXPECT_EQ(tvk_view_browser_get_view_path(browser.get()), env.home / "custom/wide");
}

TEST_F(ViewBrowser, WhatAColleagueHasRemovedMeanwhileIsNotChosen) {
    KTL_ENV->path_view_custom = env.home / "custom";
    write_cfg(env.home / "custom/wide", "job", {{"KTL.Name", "Wide"}});
    ktl::ref browser(tvk_view_browser_new());
    when_shown("TvkViewBrowser", [](GtkWidget *dialog) {
        select_row(dialog, "Wide");
        // The folder goes after the row was selected, so the check has to be made when Select is
        // pressed. The dialog then stays open, which is why Cancel is still needed and decides the
        // result.
        std::filesystem::remove_all(KTL_ENV->path_view_custom + "/wide");
        auto said = answer_when_shown("TvkMsg", "Ok");
        click(dialog, "Select");
        EXPECT_THAT(*said, HasSubstr("\"Wide\" is no longer there"));
        click(dialog, "Cancel");
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), top(), true), TVK_DIALOG_CANCEL);
}

} // namespace
