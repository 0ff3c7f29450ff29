/*
 * Drives three pieces of the interface through real widgets: the form for job variables, the
 * dialog that names a job template, and the combo box for capture and finalize folders. The first
 * two share a fixture that registers the widget types before a form is built, and the combo box
 * has a fixture of its own. Results are read back from the widgets and from the configuration
 * files they write below the test's home folder. Calls that open a modal window block, so the
 * answer to that window is arranged before the call.
 */
#include "base/files/dir.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/templates/file_name_select.h"
#include "gui/templates/job_usr_var.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/register.h"
#include "test-gui/list_rows.h"

#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

constexpr const char *BOOK_SCRIPT = KTL_ROOT_DIR "/job-templates/book/job-index-script";

struct Forms : gui_test {
    Forms() {
        ktl::register_toolkit();
        ktl::register_script();
        ktl::register_fields();
    }
    static GtkEntry *first_entry(GtkWidget *form) { return GTK_ENTRY(find(form, "GtkEntry")); }
};

TEST_F(Forms, AScriptThatIsOfNoUseGivesTheBuiltInForm) {
    write_file(env.home / "other", "version 1\nitem vbox other { }\n");
    write_file(env.home / "broken", "version 1\nitem vbox job_usr_var_vbox { = }");
    GtkWidget *form = show(tvk_job_usr_var_new());
    // The three cases fail differently: "other" is well formed but has an item of another name,
    // "broken" has the name but does not parse, and "missing" has no file at all.
    for (const char *name : {"other", "broken", "missing"}) {
        // Loading a good script first in each round puts "Author" on the form. Without it, the
        // second and third rounds would pass on the built-in form left over from the round before.
        ASSERT_TRUE(tvk_job_usr_var_set_script(form, BOOK_SCRIPT, JOB_USR_VAR_CREATE));
        EXPECT_THAT(visible_texts(form), HasSubstr("Author"));
        // Falling back to the built-in form still counts as success, so the result does not tell
        // the caller that the script was unusable.
        EXPECT_TRUE(tvk_job_usr_var_set_script(form, env.home / name, JOB_USR_VAR_CREATE));
        EXPECT_EQ(visible_texts(form), "Job name\n") << name;
    }
}

TEST_F(Forms, TwoFormsKeepTheirValuesApart) {
    GtkWidget *form = tvk_job_usr_var_new(), *other = tvk_job_usr_var_new();
    show(ktl::column({form, other}));
    std::vector<int> length_ok;
    ktl::connect(form, "usr-var-length-ok", form, [&length_ok](int ok) { length_ok.push_back(ok); });
    for (GtkWidget *each : {form, other})
        ASSERT_TRUE(tvk_job_usr_var_set_script(each, nullptr, JOB_USR_VAR_CREATE));
    // A field that has not been filled in gives no value at all, not an empty text.
    EXPECT_EQ(tvk_job_usr_var_get_var_val(form, "job_name"), std::nullopt);

    gtk_entry_set_text(first_entry(form), " Atlas ");
    gtk_entry_set_text(first_entry(other), "Other");
    // One entry for the whole sequence: loading the script reports nothing, and typing into the
    // other form does not reach this handler.
    EXPECT_THAT(length_ok, testing::ElementsAre(1));
    // The blanks around the typed " Atlas " are cut off when the value is read.
    EXPECT_EQ(tvk_job_usr_var_get_var_val(form, "job_name"), "Atlas");
    EXPECT_EQ(tvk_job_usr_var_get_val(other), "Other");

    // The direction is seen from the configuration: set_cfg stores the form's values in the file,
    // and get_cfg fills the form from it, here replacing "Other" with "Atlas".
    EXPECT_TRUE(tvk_job_usr_var_set_cfg(form, ktl_cfg_new(env.home / "job-index", 0).get()));
    tvk_job_usr_var_get_cfg(other, ktl_cfg_open_read(env.home / "job-index").get());
    EXPECT_EQ(tvk_job_usr_var_get_val(other), "Atlas");

    answer_when_shown("TvkMsg", "Ok");
    EXPECT_FALSE(tvk_job_usr_var_set_cfg(form, ktl_cfg_new(env.home / "missing/job-index", 0).get()));
}

struct TemplateName : Forms {
    // Base classes are constructed before members, so the widget types are already registered when
    // this initialiser runs.
    GtkWidget *dialog = tvk_file_name_select_new();

    TemplateName() {
        EXPECT_EQ(cre_dir(env.home.path(), "templates/maps"), 0);
        tvk_file_name_select_set_path(dialog, env.home / "templates");
        tvk_file_name_select_set_script(dialog, BOOK_SCRIPT);
    }
};

TEST_F(TemplateName, MustBeSafeAndNotBuiltIn) {
    // Names are judged without their outer blanks, so "book " is still the built-in one and " . "
    // is still a dot. An existing folder such as "maps" only warns, because the question about
    // overwriting comes later, on Save.
    struct {
        const char *name;
        bool may_save;
        const char *status;
    } cases[] = {
        {"atlas", true, ""},           {" ", false, ""},           {"maps", true, "WARNING: File exist!"},
        {"book ", false, "Builtin"},   {"..", false, "Invalid"},   {" . ", false, "Invalid"},
        {"../maps", false, "Invalid"}, {"/etc", false, "Invalid"}, {"a\\b", false, "Invalid"},
    };
    gtk_widget_show_all(dialog);
    for (const auto &each : cases) {
        type_into(dialog, "name", each.name);
        EXPECT_EQ(gtk_widget_is_sensitive(find(dialog, "Save")), each.may_save) << each.name;
        EXPECT_THAT(visible_texts(dialog), HasSubstr(each.status)) << each.name;
    }
    keep_screenshot(dialog, "template-name");
    // In this mode a built-in name may be saved. The name is typed after the switch, so that it is
    // judged under the new mode.
    global_prop.tvk_mode = 8;
    type_into(dialog, "name", "book");
    EXPECT_TRUE(gtk_widget_is_sensitive(find(dialog, "Save")));
}

TEST_F(TemplateName, AsksBeforeItOverwritesAndWritesTheJobFile) {
    tvk_file_name_select_set_name(dialog, " maps ");
    tvk_file_name_select_set_short_comment(dialog, "Large sheets");
    when_shown("TvkFileNameSelect", [this](GtkWidget *window) {
        // "Back" must leave the dialog open, since the second click on "Save" below needs it.
        answer_when_shown("TvkAsk", "Back");
        click(window, "Save");
        // Set up only after the first question has been answered, so that each handler meets its
        // own question.
        when_shown("TvkAsk", [this](GtkWidget *question) {
            // The folder changes while the question is open, so the consent given for its earlier
            // state is not enough and a second question must follow.
            write_file(env.home / "templates/maps/job-local", "version=0"); // by a colleague
            when_shown("TvkAsk", [](GtkWidget *again) {
                EXPECT_THAT(visible_texts(again), HasSubstr("Somebody else"));
                click(again, "Overwrite");
            });
            click(question, "Overwrite");
        });
        click(window, "Save");
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog), top(), false), TVK_DIALOG_OK);
    EXPECT_EQ(tvk_file_name_select_get_name(dialog), "maps");

    std::string folder = env.home / "templates/maps";
    // Gives 0 on success and 1 on failure. Name and id come from the arguments, but the short
    // comment is taken from the dialog, where it was set above.
    EXPECT_EQ(tvk_file_name_select_save_job_file(dialog, folder, "Maps", "maps", 1), 0);
    EXPECT_EQ(ktl_cfg_get_str_from_file(folder, "job", "Job.JobTemplateId", ""), "maps");
    EXPECT_EQ(ktl_cfg_get_str_from_file(folder, "job", "Job.JobTemplateName", ""), "Maps");
    EXPECT_EQ(ktl_cfg_get_str_from_file(folder, "job", "Job.ShortInfo", ""), "Large sheets");
    EXPECT_EQ(ktl_cfg_id_get_int(&ktl_cfg_open_read(folder + "/job")->item, "Job.DefaultTemplate", 0), 1);
    answer_when_shown("TvkMsg", "Ok");
    EXPECT_EQ(tvk_file_name_select_save_job_file(dialog, env.home / "missing", "Maps", "maps", 0), 1);
}

struct PathCombo : gui_test {
    static std::string setting() { return ktl_env_cfg_get_str(nullptr, "KtlProperties.CapturePath", ""); }
    static int rows(GtkWidget *combo) {
        // With a null iterator GTK counts the rows at the top level, which is the whole list here.
        return gtk_tree_model_iter_n_children(
            gtk_combo_box_get_model(GTK_COMBO_BOX(find(combo, "capture-path-list"))), nullptr);
    }
};

TEST_F(PathCombo, RemembersFoldersAndFollowsTheSetting) {
    std::string standard = ktl_env_get(nullptr, "KTL_PATH_IMAGE");
    GtkWidget *combo = show(create_capture_path_combo(), 900, 20);
    keep_screenshot(top(), "path-combo");
    EXPECT_EQ(tvk_path_combo_get_path(combo), standard);
    EXPECT_EQ(setting(), standard);
    tvk_path_combo_add_entry(combo, "\\books", 5);
    tvk_path_combo_add_entry(combo, "/books", 6);
    gtk_widget_destroy(combo);
    // If destroying this one stored its list, the history saved by the combo box before it would
    // be lost and the row count below would be too small.
    gtk_widget_destroy(ktl::ref(create_capture_path_combo()).get()); // never shown, so it knows no history

    ktl_env_cfg_set_str(nullptr, "KtlProperties.CapturePath", "/from/setup");
    combo = show(create_capture_path_combo(), 900, 20);
    // The rows are the standard folder, "/books" and "/from/setup"; "\books" and "/books" count as
    // one folder.
    EXPECT_EQ(rows(combo), 3);
    EXPECT_EQ(tvk_path_combo_get_path(combo), "/from/setup");
    click(combo, "Default");
    EXPECT_EQ(setting(), standard);
    EXPECT_EQ(rows(combo), 3);
}

TEST_F(PathCombo, RefusesAFolderThatNoFinalizeCouldName) {
    GtkWidget *combo = show(create_finalize_path_combo(), 900, 20);
    const auto before = tvk_path_combo_get_path(combo);
    // Only the double quotation mark is refused; the equals sign, comma and apostrophe in the
    // second name must pass.
    const std::string quoted = env.home / "the \"good\" disk", share = env.home / "server=nas,share=Anna's";
    for (const std::string &folder : {quoted, share})
        ASSERT_EQ(cre_dir(nullptr, folder), 0);
    choose_when_asked(quoted);
    // The text is there only once the box has been shown, so it is read after the click.
    const auto said = answer_when_shown("TvkMsg", "Ok");
    click(combo, "Browse");
    EXPECT_THAT(*said, HasSubstr("quotation mark"));
    EXPECT_EQ(tvk_path_combo_get_path(combo), before);
    choose_when_asked(share);
    click(combo, "Browse");
    EXPECT_EQ(tvk_path_combo_get_path(combo), share);
}

TEST_F(PathCombo, KeepsWhatAnotherProgramHasAddedMeanwhile) {
    GtkWidget *combo = show(create_capture_path_combo(), 900, 20);
    tvk_path_combo_add_entry(combo, "/mine", 5);
    // The list file is written while the combo box is still open. Destroying the combo box must
    // therefore merge its own entries into the file: the standard folder, "/mine" and "/of
    // another" make three rows.
    auto history = ktl_cfg_new(KTL_ENV->path_all_cfg + "/capture-path-list", 0);
    ktl_cfg_id_set_str(&history->item, "path00.path", "/of another");
    ktl_cfg_id_set_int(&history->item, "path00.time", 6);
    ASSERT_EQ(ktl_cfg_write(history.get()), 0);
    gtk_widget_destroy(combo);
    EXPECT_EQ(rows(show(create_capture_path_combo(), 900, 20)), 3);
}

TEST_F(PathCombo, AFullHistoryDropsItsOldestFolderButNotTheActiveOne) {
    GtkWidget *combo = show(create_capture_path_combo(), 900, 20);
    std::string active = setting();
    for (int i = 1; i <= 20; i++)
        tvk_path_combo_add_entry(combo, "/folder" + std::to_string(100 + i), std::time(nullptr) + i);
    // Twenty folders were added, and the oldest four, 101 to 104, are dropped. The sixteen from
    // 105 to 120 and the active one make 17.
    EXPECT_EQ(rows(combo), 17);
    EXPECT_EQ(tvk_path_combo_get_path(combo), active);
    gtk_widget_destroy(combo);
    EXPECT_EQ(ktl_cfg_get_str_from_file(KTL_ENV->path_all_cfg, "capture-path-list", "path01.path", ""),
              "/folder105");
}

} // namespace
