// The editor of the outside programs, with the real fields.
#include "gui/dialog/small_dialogs.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "test-gui/gui_test.h"

using namespace ktl::test;

namespace {

// Opens the real editor of the program paths, works it like a user and then compares the settings
// in KTL_ENV. The dialog holds up its caller until a button closes it, so the actions are given to
// when_shown first and run while it is open. What one window stores is what the next one shows.
class GlobalSymbols : public gui_test {
protected:
    GlobalSymbols() {
        ktl::register_script();
        ktl::register_fields();
    }

    // Types a path for ImageMagick, presses the buttons and gives the path that was shown at first.
    std::string edit(const char *path, std::vector<const char *> buttons) {
        std::string shown;
        when_shown("TvkGlobalSymbols", [&](GtkWidget *window) {
            keep_screenshot(window, "global-symbols");
            GtkEntry *entry = GTK_ENTRY(find(window, "Path to Image Magick executable"));
            shown = gtk_entry_get_text(entry);
            gtk_entry_set_text(entry, path);
            // The path is typed before any button is pressed, so Default can overwrite it. The
            // last button has to close the window, or the run below does not return.
            for (const char *button : buttons)
                click(window, button);
        });
        tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_global_symbols_new()), top(), true);
        return shown;
    }
};

TEST_F(GlobalSymbols, OkStoresCancelDoesNotAndDefaultRestores) {
    EXPECT_EQ(edit("/opt/convert", {"Ok"}), "convert");
    EXPECT_EQ(KTL_ENV->path_image_magick_exe, "/opt/convert");
    EXPECT_EQ(edit("/not/this", {"Cancel"}), "/opt/convert");
    // The window still shows /opt/convert, so Cancel really dropped /not/this.
    EXPECT_EQ(edit("/nor/this", {"Default", "Ok"}), "/opt/convert");
    EXPECT_EQ(KTL_ENV->path_image_magick_exe, "convert");
}

TEST_F(GlobalSymbols, WhatAColleagueChangedMeanwhileStays) {
    when_shown("TvkGlobalSymbols", [](GtkWidget *window) {
        // The file changes while the window is already open with the older pdftk path. Ok must
        // store the edited field without putting that older value back.
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(KTL_ENV->file_global_symbols, 0);
        ktl_cfg_id_set_str(&cfg->item, "GlobalSymbols.pdftk_exe", "/opt/join");
        ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
        gtk_entry_set_text(GTK_ENTRY(find(window, "Path to Image Magick executable")), "/opt/convert");
        click(window, "Ok");
    });
    tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_global_symbols_new()), top(), true);
    EXPECT_EQ(KTL_ENV->path_pdftk_exe, "/opt/join");
    EXPECT_EQ(KTL_ENV->path_image_magick_exe, "/opt/convert");
}

TEST_F(GlobalSymbols, NamesTheOcrDataOfThisMachine) {
    when_shown("TvkGlobalSymbols", [](GtkWidget *window) {
        click(window, "Default");
        GtkWidget *entry = find(window, "Path to Tesseract languages (tesseract_tessdata)");
        EXPECT_EQ(access(gtk_entry_get_text(GTK_ENTRY(entry)), R_OK), 0);
        click(window, "Cancel");
    });
    tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_global_symbols_new()), top(), true);
}

} // namespace
