#include "gui/scanners/scanner_edit.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg.h"
#include "common/global_prop.h"
#include "common/ktl_scanner_cfg.h"
#include "common/shared_files.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/scanners/scanner_device.h"
#include "gui/scanners/skv_connect.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"

struct TvkScannerEdit {
    TvkDialog parent;
    struct {
        std::map<std::string, GtkEntry *> entries; // by the key that each stands for
        GtkWidget *button_save;
        TvkStatusLine *status;
        std::string file;
        ktl::shared_values shown; // as they were in the file
        bool had_file = false;
        int mode = SCANNER_EDIT_NEW;
    } m;
};

namespace {

TvkScannerEdit *editor(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_scanner_edit_get_type(), TvkScannerEdit);
}

void report_file_error(TvkScannerEdit *self) {
    tvk_status_msg_box(GTK_WIDGET(self), TVK_STATUS_ERROR,
                       lingo_get_string("scanner-edit", "ERROR: open scanner definition file"));
}

void check_name(TvkScannerEdit *self) {
    auto &m = self->m;
    std::string name = gtk_entry_get_text(m.entries["name"]);
    bool is_new = m.mode == SCANNER_EDIT_NEW;
    bool is_taken =
        is_new && !name.empty()
        && g_file_test(ktl::scanner_file(tvk_add_file_ext(name, "skv-scanner")).c_str(), G_FILE_TEST_EXISTS);
    tvk_status_line_set_text(m.status, is_taken ? STATUS_LINE_ERROR : STATUS_LINE_NONE,
                             is_taken ? lingo_get_string("scanner-edit", "Scanner exist") : "");
    gtk_widget_set_sensitive(m.button_save, !is_new || (!name.empty() && !is_taken));
}

// What the scanner tells about itself, if it can be reached.
ktl::scanner_items ask_scanner(TvkScannerEdit *self, cstr host, cstr proxy, cstr known_mac) {
    ktl::scanner_items items;
    std::optional<std::string> mac = tvk_try_skv_connect(GTK_WIDGET(self), host, proxy, known_mac);
    if (!mac || self->parent.m.destroyed)
        return items;
    if (!mac->empty())
        items["mac"] = *mac;

    std::shared_ptr<tvk_skv_t> session = ktl::scanner_session(host, proxy);
    std::optional<ktl::scanner_items> reported;
    ktl::wait_for_scanner(GTK_WIDGET(self), *session, [&] { reported = ktl::describe_scanner(*session); });
    for (const auto &[key, value] : reported.value_or(ktl::scanner_items()))
        if (key != "gateway" && key != "netmask") // they come with the finder's Refresh
            items[key] = value;
    return items;
}

void save(TvkScannerEdit *self) {
    auto &m = self->m;
    ktl::shared_values typed;
    for (const auto &[key, entry] : m.entries)
        typed[key] = tvk_str_trim(gtk_entry_get_text(entry));
    const std::string file =
        m.mode == SCANNER_EDIT_FILE ? m.file : ktl::scanner_file(ktl::unused_scanner_id());
    const std::string folder = tvk_split_path(file).value_or("");
    if (m.had_file && !tvk_exists(file) && tvk_exists(folder))
        return tvk_error_box(self,
                             lingo_get_string("scanner-edit", "Somebody else has removed this scanner"));
    std::vector<std::string> theirs;
    if (ktl::change_shared_values(file, m.shown, typed, theirs) != 0) {
        if (m.mode == SCANNER_EDIT_NEW)
            std::remove(file.c_str()); // opening made it, and the empty file would be listed as a scanner
        return report_file_error(self);
    }
    if (!theirs.empty())
        return ktl::tell_changed_meanwhile(self, theirs);

    // The address may be a colleague's by now.
    const ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(folder, tvk_split_file_part(file));
    tvk_status_line_set_text(m.status, STATUS_LINE_INFO,
                             lingo_get_string("scanner-edit", "Connecting scanner"));
    const ktl::scanner_items told = ask_scanner(self, scanner.host, scanner.proxy, scanner.mac);
    if (self->parent.m.destroyed)
        return;
    tvk_status_line_set_text(m.status, STATUS_LINE_NONE, "");
    if (!ktl::store_scanner_items(file, scanner.host, told))
        report_file_error(self);
    tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
}

void add_entry(TvkScannerEdit *self, const char *key, const char *label) {
    GtkWidget *entry = tvk_dialog_add_entry(&self->parent, nullptr, label).field;
    gtk_widget_set_name(entry, key);
    self->m.entries[key] = GTK_ENTRY(entry);
}

} // namespace

static void tvk_scanner_edit_init(TvkScannerEdit *self) {
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("scanner-edit", "Scanner Edit"));
    add_entry(self, "name", lingo_get_string("scanner-edit", "Name"));
    add_entry(self, "host", lingo_get_string("scanner-edit", "Scanner address"));
    add_entry(self, "proxy", lingo_get_string("scanner-edit", "Proxy address"));
    self->m.status = TVK_STATUS_LINE(tvk_status_line_new());
    gtk_box_pack_end(GTK_BOX(dialog->m.user_area), GTK_WIDGET(self->m.status), FALSE, FALSE, 2);

    gtk_box_set_homogeneous(GTK_BOX(dialog->m.button_area), FALSE);
    self->m.button_save = tvk_dialog_add_default_button(
        dialog, lingo_get_string("scanner-edit", "S_ave"),
        lingo_get_string("scanner-edit", "Saves scanner_edit definition"), [self] { save(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("scanner-edit", "_Cancel"),
                          lingo_get_string("scanner-edit", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    ktl::connect(self->m.entries["name"], "changed", self, [self] { check_name(self); });
    check_name(self);
}

GType tvk_scanner_edit_get_type() {
    return ktl::widget_type<TvkScannerEdit, tvk_scanner_edit_init>(TVK_TYPE_DIALOG, "TvkScannerEdit");
}

GtkWidget *tvk_scanner_edit_new(bool standalone) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_scanner_edit_get_type(), nullptr));
    if (standalone || global_prop.tvk_mode & 1)
        add_entry(editor(widget), "mac", lingo_get_string("scanner-edit", "Mac address (Optional)"));
    return widget;
}

void tvk_scanner_edit_set_mode(GtkWidget *widget, int mode) {
    editor(widget)->m.mode = mode;
    check_name(editor(widget));
}

void tvk_scanner_edit_set_file(GtkWidget *widget, cstr file) {
    TvkScannerEdit *self = editor(widget);
    self->m.file = file.str();
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(file);
    if (cfg && cfg->error)
        return report_file_error(self);
    self->m.had_file = bool(cfg);
    for (const auto &[key, entry] : self->m.entries) {
        const std::string text = cfg ? ktl_cfg_id_get_str(&cfg->item, key, "") : "";
        self->m.shown[key] = text;
        gtk_entry_set_text(entry, ktl::valid_utf8(text).c_str());
    }
    tvk_dialog_set_changed(&self->parent, false);
}

void tvk_scanner_edit_set_name(GtkWidget *widget, cstr name) {
    gtk_entry_set_text(editor(widget)->m.entries["name"], ktl::valid_utf8(name.view()).c_str());
    tvk_dialog_set_changed(TVK_DIALOG(widget), false); // it is only proposed
}
