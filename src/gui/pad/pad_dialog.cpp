/*
 * One dialog with two uses: editing the pad's session together with its scanner, and choosing
 * names and destination right before a save. The embedded script describes the fields, which work
 * on a copy of the session file; new_dialog fills in names and a default folder, and OK stores the
 * fields before the dialog ends. The scanner is not one of these fields: it is kept in the
 * dialog's record and handed back by edit_session, while choose_names returns the session read
 * from the copy. Both callers hold a reference, so that they can read the record after the dialog
 * has run.
 */
#include "gui/pad/pad_dialog.h"

#include "base/core/format.h"
#include "base/text/lingo.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/shared_fields.h"
#include "gui/scanners/device_finder.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

struct TvkPadDialog {
    TvkDialog parent;
    struct {
        GtkWidget *scanner_select_box, *entry_name, *entry_host, *entry_proxy, *widget_pad_dialog;
        ktl::shared_fields fields;
        bool saves_images = false; // whose names are nobody else's business
        pad_scanner_t scanner;
    } m;
};

namespace {

// The same numbers as label_x, entry_x and button_x in the script; they have to change together,
// or the scanner rows no longer line up with the fields below.
constexpr int label_width = 250, entry_width = 380, button_width = 120;
constexpr unsigned all_fields = 0x7f; // the lowest four bits are those of the names

constexpr const char *script = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-pad-dialog";

item vbox script_pad_dialog {
  add = "box";
  item cfg_box pad_dialog_box {
    add = "box";
    ktl_cfg = "cfg-pad-dialog";
    signal_set_cfg = "signal-pad-dialog-set-cfg";
    signal_get_cfg = "signal-pad-dialog-get-cfg";
    signal_focus = "signal-pad-dialog-focus";
    signal_visible = "signal-pad-dialog-visible";
    label_x = 250;
    entry_x = 380;
    button_x = 120;

    item cfg_entry_browser image_viewer {
      label = lingo_get_string("pad-dialog", "External image viewer directory");
      var = "pad.image_viewer"; typ = "string"; browse = "file"; visible_mask = 0x20;
    }
    item cfg_entry_browser capture_path {
      label = lingo_get_string("pad-dialog", "Destination directory");
      var = "pad.image_path"; typ = "string"; browse = "directory";
    }
    item cfg_check capture_to_image_path {
      label = lingo_get_string("pad-dialog", "Copy with tmp file");
      var = "pad.capture_to_image_path"; typ = "int"; default_value = "0"; entry_x = 60; visible_mask = 0x40;
    }
    item cfg_combo display_direction {
      label = lingo_get_string("pad-dialog", "Display direction");
      var = "pad.display_direction"; typ = "int"; default_value = "0"; entry_x = 160; visible_mask = 0x10;
      item cfg_combo_entry { label = lingo_get_string("pad-dialog", "Standard"); value = "0"; }
      item cfg_combo_entry { label = lingo_get_string("pad-dialog", "Reverse"); value = "1"; }
    }
    item cfg_separator { padding = 2; }
    item cfg_entry image_01 {
      label = lingo_get_string("pad-dialog", "Image 1");
      var = "ImageNames.image_01.name"; typ = "string"; default_value = "Image01"; visible_mask = 0x01; focus = 1;
    }
    item cfg_entry image_02 {
      label = lingo_get_string("pad-dialog", "Image 2");
      var = "ImageNames.image_02.name"; typ = "string"; default_value = "Image02"; visible_mask = 0x02;
    }
    item cfg_entry image_03 {
      label = lingo_get_string("pad-dialog", "Image 3");
      var = "ImageNames.image_03.name"; typ = "string"; default_value = "Image03"; visible_mask = 0x04;
    }
    item cfg_entry image_04 {
      label = lingo_get_string("pad-dialog", "Image 4");
      var = "ImageNames.image_04.name"; typ = "string"; default_value = "Image04"; visible_mask = 0x08;
    }
  }
}
)script";

// The script of this dialog goes with the signal, to address its own fields.
int tell_fields(TvkPadDialog *self, cstr signal, cstr msg = nullptr) {
    return ktl_script_signal_send(signal, msg, {.script = tvk_script_get_script(self->m.widget_pad_dialog)});
}

// Record and entries are set together here, so that what OK returns is what the operator saw. Only
// the shown text is turned into valid UTF-8, which GTK requires; the record keeps the strings as
// they came.
void show_scanner(TvkPadDialog *self, const pad_scanner_t &scanner) {
    auto &m = self->m;
    m.scanner = scanner;
    for (auto [entry, text] : {std::pair{m.entry_name, scanner.name},
                               {m.entry_host, scanner.host},
                               {m.entry_proxy, scanner.proxy}})
        gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(text).c_str());
}

void select_scanner(TvkPadDialog *self) {
    // The chooser runs while this dialog is open, and the dialog may be gone when it returns.
    const ktl::weak<> alive(GTK_WIDGET(self));
    const auto id = ktl::choose_scanner(GTK_WIDGET(self));
    // Without a choice the present scanner is looked up again, so that a change to its entry in
    // the list shows up.
    if (alive)
        show_scanner(self, ktl::pad::as_listed(id ? pad_scanner_t{.id = *id} : self->m.scanner));
}

// In line with the fields of the script.
GtkWidget *scanner_row(cstr name, GtkWidget *&entry, GtkWidget *button = nullptr) {
    auto sized = [](GtkWidget *widget, int width) {
        ktl::set_min_width(widget, width);
        return widget;
    };
    entry = sized(gtk_entry_new(), entry_width);
    // For reading only: a scanner is changed as a whole through the button, never by typing an
    // address.
    gtk_widget_set_sensitive(entry, FALSE);
    GtkWidget *row = ktl::row({sized(ktl::label(name), label_width), ktl::grow(entry),
                               button ? sized(button, button_width) : nullptr},
                              8);
    return ktl::padded(row, 2, 0);
}

// Null when the operator was told that the session cannot be read.
ktl::ref<TvkPadDialog> new_dialog(GtkWidget *parent, cstr session,
                                  const std::vector<std::string> &names = {}) {
    ktl::ref self(static_cast<TvkPadDialog *>(g_object_new(tvk_pad_dialog_get_type(), nullptr)));
    // Runs on the copy before it is shown. The counter is raised before its use, so the first name
    // goes to image_01. An empty destination becomes the pictures folder, and one that is set
    // stays.
    auto offer = [&names](ktl_cfg_handle_t copy) {
        for (int n = 0; const std::string &name : names)
            ktl_cfg_id_set_str(copy, ktl::format("ImageNames.image_%02d.name", ++n), name);
        if (ktl_cfg_id_get_str(copy, "pad.image_path", "").empty())
            ktl_cfg_id_set_str(copy, "pad.image_path", ktl::pad::pictures_folder());
    };
    if (!self->m.fields.show(self->m.widget_pad_dialog, "pad-dialog",
                             ktl::pad::session_file(session, "pad-session"), offer)) {
        // Dropping the reference would not be enough, since GTK itself holds on to a top-level
        // window until it is destroyed.
        gtk_widget_destroy(GTK_WIDGET(self.get()));
        ktl::pad::report_broken_session(parent);
        return {};
    }
    tell_fields(self.get(), "signal-pad-dialog-focus"); // selects the first name, so that typing replaces it
    return self;
}

// Any end other than OK, such as closing the window, counts as Cancel.
bool run(const ktl::ref<TvkPadDialog> &self, GtkWidget *parent) {
    return tvk_dialog_run_with_toplevel(TVK_DIALOG(self.get()), parent, true) == TVK_DIALOG_OK;
}

} // namespace

static void tvk_pad_dialog_init(TvkPadDialog *self) {
    auto &m = self->m;
    TvkDialog *dialog = TVK_DIALOG(self);
    tvk_dialog_set_title(dialog, lingo_get_string("pad-dialog", "Capture Pad Save"));

    GtkWidget *select = gtk_button_new_with_mnemonic(lingo_get_string("job", "S_elect/Add"));
    gtk_widget_set_tooltip_text(select, lingo_get_string("job", "Select/Add scanner"));
    // The button follows the mode of the signal for choosing a scanner, so the dialog is no way
    // round a mode that forbids it.
    modes_set_sensitive(select, true, modes_may_send("signal-ktl-scanner-select"));
    ktl::connect(select, "clicked", self, [self] { select_scanner(self); });
    // The rows have a box of their own, which choose_names hides in one go.
    m.scanner_select_box = ktl::column(
        {scanner_row(lingo_get_string("job", "Scanner name"), m.entry_name, select),
         scanner_row(lingo_get_string("job", "Scanner address"), m.entry_host),
         scanner_row(lingo_get_string("job", "Proxy address"), m.entry_proxy), gtk_hseparator_new()});
    m.widget_pad_dialog = tvk_script_from_mem(script, "script_pad_dialog", nullptr);
    ktl::pack(tvk_dialog_get_user_area(dialog), {ktl::column({m.scanner_select_box, m.widget_pad_dialog})});

    tvk_dialog_add_default_button(
        dialog, lingo_get_string("common", "_Ok"), lingo_get_string("common", "Ok"), [self, dialog] {
            // The dialog stays open when storing fails, so nothing typed is lost. `saves_images`
            // is read at the click, which is why choose_names can set it after the dialog was
            // built.
            if (self->m.fields.store(self->m.saves_images ? nullptr : GTK_WIDGET(dialog)))
                tvk_dialog_quit(dialog, TVK_DIALOG_OK);
        });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); });
}

GType tvk_pad_dialog_get_type() {
    return ktl::widget_type<TvkPadDialog, tvk_pad_dialog_init>(TVK_TYPE_DIALOG, "TvkPadDialog");
}

namespace ktl::pad {

// Takes name and addresses from the scanner list and keeps the id. A scanner that is not listed
// comes back unchanged, so what the caller knew about it is still shown.
pad_scanner_t as_listed(const pad_scanner_t &scanner) {
    const ktl_scanner_cfg_t listed = ktl_scanner_cfg_read_file(nullptr, scanner.id);
    return listed.scanner_id.empty() ? scanner
                                     : pad_scanner_t{listed.name, listed.host, listed.proxy, scanner.id};
}

// The session's fields are already stored by OK when this returns; only the scanner is left to
// hand over. Empty after Cancel or for a session that can't be read.
std::optional<pad_scanner_t> edit_session(GtkWidget *parent, cstr session, const pad_scanner_t &scanner) {
    const ref self = new_dialog(parent, session);
    if (!self)
        return std::nullopt;
    tvk_dialog_set_title(TVK_DIALOG(self.get()), lingo_get_string("pad-dialog", "Capture Pad Setup"));
    show_scanner(self.get(), as_listed(scanner));
    return run(self, parent) ? std::optional(self->m.scanner) : std::nullopt;
}

// `names` holds one name for each page to be saved, at most four, as the script has no more fields
// for them.
std::optional<pad_session_t> choose_names(GtkWidget *parent, cstr session,
                                          const std::vector<std::string> &names) {
    const ref self = new_dialog(parent, session, names);
    if (!self)
        return std::nullopt;
    self->m.saves_images = true;
    set_shown(self->m.scanner_select_box, false);
    // Hides the name fields without a page and all that belongs to the set-up. For two names the
    // shift clears the lowest two bits, 0x7f becomes 0x7c, and "clr=124" goes out: Image 3 and 4,
    // viewer, direction and the tmp file switch disappear. The destination has no mask and is not
    // affected.
    tell_fields(self.get(), "signal-pad-dialog-visible", format("clr=%u", all_fields & ~0U << names.size()));
    return run(self, parent) ? std::optional(session_in(self->m.fields.copy())) : std::nullopt;
}

void report_broken_session(GtkWidget *parent) {
    tvk_status_msg(parent, icon_get("dlg_error"),
                   lingo_get_string("pad-dialog", "ERROR: open pad dialog file"));
}

} // namespace ktl::pad
