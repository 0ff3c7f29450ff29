/*
 * Drives the setup dialog as a user would and then looks at what reached the disk, the environment
 * and the scanner definitions. run() arranges the clicks and opens the dialog, which blocks until
 * one of them closes it, so the checks after run() see the finished result. Besides plain saving,
 * the tests cover folders that cannot be made, the language, the first start without any
 * configuration, and a configuration held by someone else. The scanner entered is stored under the
 * id 0000000000, which is where the tests look it up.
 */
#include "fixture.h"

#include "gui/dialog/tvk_dialog.h"
#include "gui/scanners/tvk_setup.h"

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

using namespace ktl::test;

namespace {

struct Setup : scanner_test {
    // Reads the file from disk and not the configuration held in memory, so a value that was set
    // but not written is noticed. "no file" keeps a missing file apart from an empty setting.
    static std::string stored_setting(cstr id) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(ktl_env_get(nullptr, "KTL_CFG_FILE"));
        return cfg ? ktl_cfg_id_get_str(&cfg->item, id, "") : "no file";
    }
    // The action is arranged first, since running the dialog blocks. It has to end with a click
    // that closes the dialog, or this does not return.
    void run(const std::function<void(GtkWidget *)> &act) {
        when_shown("TvkSetup", act);
        tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_setup_new(nullptr, false)), nullptr, true);
    }
};

TEST_F(Setup, SavesIntoTheMainConfigurationThatTheProgramHolds) {
    // Root may give a folder to a group it is not in, so there the check uses group 100. Another
    // user can only hand it to a group of their own. The user id of -1 in the chown leaves the
    // owner as it is.
    const gid_t group = ::geteuid() == 0 ? 100 : ::getegid(); // of all who finalize
    std::filesystem::create_directory(env.home / "server");
    ASSERT_EQ(::chown((env.home / "server").c_str(), uid_t(-1), group), 0);
    run([this](GtkWidget *dialog) {
        type_into(dialog, "DEFAULT_SCANNER", scanner.host());
        // The backslash is on purpose: the path is stored, and the folder made, as books/new.
        type_into(dialog, "DEFAULT_IMAGE_PATH", env.home / "books\\new");
        type_into(dialog, "DEFAULT_FINALIZED_IMAGES_PATH", env.home / "server/books");
        type_into(dialog, "WORKSTATION_ID", "desk 7");
        EXPECT_THAT(visible_texts(dialog), HasSubstr("Language"));
        keep_screenshot(dialog, "setup");
        click(dialog, "Save");
    });
    EXPECT_EQ(stored_setting("KtlProperties.ScannerId"), "0000000000");
    EXPECT_EQ(stored_setting("KtlProperties.CapturePath"), env.home / "books/new");
    EXPECT_TRUE(file_exists(env.home / "books/new"));
    // The new folder must have the group of "server", in which it was made; otherwise the others
    // in that group could not share it.
    struct stat finalize_path {};
    ASSERT_EQ(::stat((env.home / "server/books").c_str(), &finalize_path), 0);
    EXPECT_EQ(finalize_path.st_gid, group);
    EXPECT_EQ(ktl_env_get(nullptr, "LANGUAGE_FILE"), "english");
    EXPECT_EQ(ktl_env_get(nullptr, "WORKSTATION_ID"), "desk 7");
    EXPECT_EQ(defined("0000000000").mac, "0a1b2c3d4e5f");

    // The second dialog has to find the scanner just saved. Default then changes the fields only,
    // which is why Cancel asks first and the stored host is still the old one at the end.
    run([this](GtkWidget *dialog) {
        auto text = [dialog](cstr field) { return gtk_entry_get_text(GTK_ENTRY(find(dialog, field))); };
        EXPECT_EQ(text("DEFAULT_SCANNER"), scanner.host());
        click(dialog, "Default");
        EXPECT_STREQ(text("DEFAULT_SCANNER"), KTL_DEFAULT_SCANNER);
        EXPECT_EQ(text("DEFAULT_IMAGE_PATH"), ktl_env_get(nullptr, "KTL_PATH_IMAGE"));
        answer_when_shown("TvkYesNo", "Yes");
        click(dialog, "Cancel");
    });
    EXPECT_EQ(defined("0000000000").host, scanner.host());
}

TEST_F(Setup, StaysOpenUntilItsFoldersCanBeMade) {
    std::shared_ptr<std::string> said;
    run([&](GtkWidget *dialog) {
        type_into(dialog, "DEFAULT_SCANNER", scanner.host());
        // /dev/null is a device and not a folder, so nothing can be created below it, not even by
        // root. A failed Save must store nothing, which the host shows. The field is mended before
        // the next round, so that only one folder is wrong at a time and the last Save succeeds.
        for (const char *field : {"DEFAULT_IMAGE_PATH", "DEFAULT_FINALIZED_IMAGES_PATH"}) {
            type_into(dialog, field, "/dev/null/books");
            said = answer_when_shown("TvkMsg", "Ok");
            click(dialog, "Save");
            EXPECT_THAT(*said, HasSubstr("cannot be created"));
            EXPECT_NE(defined("0000000000").host, scanner.host());
            type_into(dialog, field, env.home / "books");
        }
        click(dialog, "Save");
    });
    EXPECT_EQ(stored_setting("KtlProperties.CapturePath"), env.home / "books");
}

TEST_F(Setup, SavesTheRestWhileTheDiskOfAFolderIsOff) {
    // The same impossible folder as above, but already set and not typed in. A folder the user has
    // not touched must not keep the rest from being saved.
    ktl_env_set(nullptr, SYM_PATH, "DEFAULT_IMAGE_PATH", "/dev/null/books");
    run([&](GtkWidget *dialog) {
        type_into(dialog, "DEFAULT_SCANNER", scanner.host());
        click(dialog, "Save");
    });
    EXPECT_EQ(defined("0000000000").host, scanner.host());
}

TEST_F(Setup, TheLanguageChosenIsKeptForTheNextStart) {
    auto languages = [](GtkWidget *dialog) { return GTK_COMBO_BOX(find(dialog, "GtkComboBoxText")); };
    run([&](GtkWidget *dialog) {
        type_into(dialog, "DEFAULT_SCANNER", scanner.host());
        gtk_combo_box_set_active(languages(dialog), 0); // Deutsch
        click(dialog, "Save");
    });
    // The choice has to be in the symbols' own file, since the next start reads it from there. Any
    // number of blanks around the equals sign is accepted.
    EXPECT_THAT(read_file(KTL_ENV->ktl_sym->file), testing::ContainsRegex("LANGUAGE_FILE *= *\"german\""));
    run([&](GtkWidget *dialog) {
        EXPECT_EQ(gtk_combo_box_get_active(languages(dialog)), 0);
        click(dialog, "Cancel");
    });
}

TEST_F(Setup, AtTheFirstStartSavesAllButTheMacOfAnAbsentScanner) {
    // Nothing is held at a first start, so the configuration that the fixture opened is closed
    // again.
    ktl_env_cfg_close(nullptr);
    tvk_skv_connect_set_auto_close(true);
    std::string host = absent_host();
    // first_setup opens the dialog itself, so run() is not used. There is no Cancel, and the
    // dialog can be left by Save.
    when_shown("TvkSetup", [&host](GtkWidget *dialog) {
        EXPECT_FALSE(find(dialog, "Cancel"));
        type_into(dialog, "DEFAULT_SCANNER", host);
        click(dialog, "Save");
    });
    ktl::ui_port.first_setup();
    EXPECT_EQ(stored_setting("KtlProperties.ScannerId"), "0000000000");
    EXPECT_EQ(defined("0000000000").host, host);
    // An address is learnt from the scanner's answer. Without one the entry is left out, not
    // written empty.
    EXPECT_THAT(read_file(gen_path({KTL_ENV->path_cfg_scanner, "0000000000"})), Not(HasSubstr("mac")));
}

TEST_F(Setup, SaysSoWhenAnotherProgramHoldsTheMainConfiguration) {
    ktl_env_cfg_close(nullptr);
    // Must live until run() has returned, because the file is held only as long as this object
    // exists.
    std::shared_ptr<ktl_cfg_t> held = ktl_cfg_new(ktl_env_get(nullptr, "KTL_CFG_FILE"), 255);
    std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
    run([this](GtkWidget *dialog) {
        type_into(dialog, "DEFAULT_SCANNER", scanner.host());
        click(dialog, "Save");
    });
    EXPECT_THAT(*said, HasSubstr("ERROR: open ktl cfg"));
    // The definition of the scanner is a file of its own, so it is saved even though the main
    // configuration could not be opened.
    EXPECT_EQ(defined("0000000000").host, scanner.host());
}

} // namespace
