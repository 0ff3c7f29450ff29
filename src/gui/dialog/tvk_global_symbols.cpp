/*
 * Lets the operator set the paths of Tesseract, its language data, PDFtk and ImageMagick. The
 * fields are not built by hand: init has them made from a script kept in the source, packs them
 * into the user area and then has the shared fields show the values of the settings file in them.
 * OK stores the fields, writes the configuration and reads the settings again before it ends the
 * run; Cancel ends the run without storing.
 */
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "common/tesseract.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/shared_fields.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"

struct TvkGlobalSymbols {
    // Has to stay the first member, because GObject uses one address for both the dialog and this
    // type.
    TvkDialog parent;
    struct {
        ktl::shared_fields fields;
    } m;
};

namespace {

// This is a format string: its one conversion, in the default of tesseract_tessdata, takes the
// folder from find_tessdata. A literal percent sign added here must therefore be doubled. The name
// of the outer vbox is the one init asks for, and the signal for defaults is the one the Default
// button sends, so each has to be changed in both places.
constexpr const char *SCRIPT = R"script(
variable "ktl-cfg-t" "cfg-global-symbols";

item vbox "script-global-symbols" {
    item cfg_box "global_symbols_box" {
        ktl_cfg = "cfg-global-symbols";
        signal_set_cfg = "signal-global-symbols-set-cfg";
        signal_get_cfg = "signal-global-symbols-get-cfg";
        signal_default = "signal-global-symbols-default";
        signal_changed = "signal-global-symbols-changed";
        label_x = 240;
        entry_x = 420;

        item cfg_entry_browser "tesseract_exe" {
            label = lingo_get_string("global-symbols", "Path to Tesseract");
            entry_tooltip = lingo_get_string("global-symbols", "Path to Tesseract executable (tesseract_exe)");
            group = "GlobalSymbols"; var = "tesseract_exe"; remote = "tesseract_exe";
            typ = "string"; browse = "file"; default_value = "/usr/bin/tesseract";
        }
        item cfg_entry_browser "tesseract_tessdata" {
            label = lingo_get_string("global-symbols", "Path to Tessdata");
            entry_tooltip = lingo_get_string("global-symbols", "Path to Tesseract languages (tesseract_tessdata)");
            group = "GlobalSymbols"; var = "tesseract_tessdata"; remote = "tesseract_tessdata";
            typ = "string"; browse = "directory"; default_value = "%s";
        }
        item cfg_entry_browser "pdftk_exe" {
            label = lingo_get_string("global-symbols", "Path to PDFtk");
            entry_tooltip = lingo_get_string("global-symbols", "Path to PDFtk executable (pdftk_exe)");
            group = "GlobalSymbols"; var = "pdftk_exe"; remote = "pdftk_exe";
            typ = "string"; browse = "file"; default_value = "/usr/bin/pdftk";
        }
        item cfg_entry_browser "image_magick_exe" {
            label = lingo_get_string("global-symbols", "Path to Image Magick");
            entry_tooltip = lingo_get_string("global-symbols", "Path to Image Magick executable");
            group = "GlobalSymbols"; var = "image_magick_exe"; remote = "image_magick_exe";
            typ = "string"; browse = "file"; default_value = "convert";
        }
    }
}
)script";

// Goes on only if the fields could be stored; otherwise it returns early and the dialog stays open
// with the edits in it.
void store(TvkGlobalSymbols *self) {
    TvkDialog *dialog = &self->parent;
    LogPrint(1, "tvk_global_symbols_ok_cb: exit = GLOBAL_SYMBOLS_EXIT_OK\n");
    if (!self->m.fields.store(GTK_WIDGET(dialog)))
        return;
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "tvk_global_symbols_ok_cb: ERROR %d write configuration\n", error);
    // Both reads come after the store, since before it they would still find the old values.
    ktl_env_read_properties(nullptr);
    ktl_env_read_global_symbols(nullptr);
    tvk_dialog_quit(dialog, TVK_DIALOG_OK);
}

} // namespace

static void tvk_global_symbols_init(TvkGlobalSymbols *self) {
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("global-symbols", "Global Symbols"));
    // The string from find_tessdata is a temporary, but it lives until the whole expression ends,
    // so its characters are still there while the format is filled in.
    GtkWidget *fields =
        tvk_script_from_mem(ktl::format(SCRIPT, find_tessdata().c_str()), "script-global-symbols", nullptr);
    // In a homogeneous box the fields and the error heading below would get equal heights, however
    // short the heading is.
    gtk_box_set_homogeneous(GTK_BOX(dialog->m.user_area), FALSE);
    gtk_box_pack_start(GTK_BOX(dialog->m.user_area), fields, TRUE, TRUE, 5);

    GtkWidget *ok = tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Ok"),
                                                  lingo_get_string("common", "Ok"), [self] { store(self); });
    // Changes only what the fields show, by way of the script's own signal; nothing is stored
    // until OK.
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Default"),
                          lingo_get_string("common", "Set default values"), [] {
                              LogPrint(1, "tvk_global_symbols_default_cb:\n");
                              ktl_script_signal_send("signal-global-symbols-default");
                          });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window without changes"), [dialog] {
                              LogPrint(1,
                                       "tvk_global_symbols_cancel_cb: exit = GLOBAL_SYMBOLS_EXIT_CANCEL\n");
                              tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL);
                          });

    // KTL_ENV is tested first because the right side reads through it. In either failing case the
    // dialog still opens, with a heading that tells of the error, and OK is greyed so that fields
    // which were never filled cannot be stored with it.
    if (!KTL_ENV || !self->m.fields.show(fields, "global-symbols", KTL_ENV->file_global_symbols)) {
        ktl::pack(dialog->m.user_area,
                  {ktl::label(lingo_get_string("dialog", "ERROR: open cfg file"), "heading")});
        gtk_widget_set_sensitive(ok, FALSE);
    }
}

GType tvk_global_symbols_get_type() {
    // GObject runs the init of the parent type first, so the user area and the rows of buttons
    // exist by the time this init uses them.
    return ktl::widget_type<TvkGlobalSymbols, tvk_global_symbols_init>(TVK_TYPE_DIALOG, "TvkGlobalSymbols");
}

GtkWidget *tvk_global_symbols_new() {
    return GTK_WIDGET(g_object_new(tvk_global_symbols_get_type(), nullptr));
}
