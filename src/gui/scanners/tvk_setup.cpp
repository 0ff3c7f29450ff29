/*
 * Shows one dialog for the program's basic settings and stores them in three places: the
 * environment, the definition file of the first scanner and the main configuration. A table gives
 * each field its label, the symbol that keeps its value and its default, and the functions that
 * build, fill and save the dialog walk it by index. The language is handled by an embedded script,
 * which is told by signals when to read, reset or write its value. show_settings() has to run
 * before save(), as it keeps the scanner's values against which changes are compared.
 */
#include "gui/scanners/tvk_setup.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/cfg_keys.h"
#include "common/ktl_scanner_cfg.h"
#include "common/shared_files.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tvk_index_entry.h"
#include "gui/scanners/scanner_device.h"
#include "gui/scanners/skv_connect.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

#include <array>

namespace {

// The order groups the fields: NAME to PROXY also go to the scanner's file and have no default
// symbol, while the loops over the rest start at CAPTURE. FIELDS is the count, so a new field goes
// before it.
enum field_t { NAME, HOST, PROXY, CAPTURE, FINALIZE, VIEWER, WORKSTATION, FIELDS };

} // namespace

struct TvkSetup {
    TvkDialog parent;
    struct {
        ktl_env_t *ktl_env;
        GtkWidget *script_box, *button_cancel;
        std::array<GtkWidget *, FIELDS> entries;
        // What the file held when the dialog was filled, not the fallbacks in the fields, so that
        // save() can tell the operator's changes from those made elsewhere in the meantime.
        ktl::shared_values scanner; // as shown
    } m;
};

namespace {

// Both the name of the definition file in path_cfg_scanner and the scanner id stored in the main
// configuration, so the two agree.
constexpr const char *FIRST_SCANNER = "0000000000";

// The signals for set, get and default are sent by tell_language_box(), the fourth comes back when
// the choice changes. Their names, and "script-ktl-setup" which add_fields() asks for, have to
// match the strings in the code.
constexpr const char *language_script = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-ktl-setup";

item vbox "script-ktl-setup" {
  add = "box";
  item cfg_box ktl_setup_box {
    ktl_cfg = "cfg-ktl-setup";
    signal_set_cfg = "signal-ktl-setup-set-cfg";
    signal_get_cfg = "signal-ktl-setup-get-cfg";
    signal_default = "signal-ktl-setup-default";
    signal_changed = "signal-ktl-setup-changed";

    item cfg_share_combo ktl_setup_icon_combo {
      label = lingo_get_string("setup", "Language");
      typ = "str";
      var = "LANGUAGE_FILE";
      ktl_env_var = 1;
      default_value = "english";
      share = "languages";
      padding = 2;
      sensitive = 1;
      label_x = 236; // in line with the rows below
      entry_x = 240;
    }
  }
}
)script";

// In the order of field_t.
constexpr struct {
    lingo_text label;
    const char *symbol; // keeps the value
    int typ;
    // Null for NAME, HOST and PROXY; show_defaults() sets those three by hand and starts its loop
    // after them.
    const char *default_symbol; // of a field that does not belong to the scanner
} fields[FIELDS] = {
    {lingo_text("setup", "Scanner name"), "DEFAULT_SCANNER_NAME", SYM_IP},
    {lingo_text("setup", "Scanner address"), "DEFAULT_SCANNER", SYM_IP},
    {lingo_text("setup", "Proxy address"), "DEFAULT_PROXY", SYM_IP},
    {lingo_text("setup", "Capture directory top"), "DEFAULT_IMAGE_PATH", SYM_PATH, "KTL_PATH_IMAGE"},
    {lingo_text("setup", "Finalize path"), "DEFAULT_FINALIZED_IMAGES_PATH", SYM_PATH,
     "KTL_PATH_FINALIZED_IMAGES"},
    {lingo_text("setup", "Image viewer"), "USER_IMAGE_VIEWER", SYM_PATH, "SYSTEM_IMAGE_VIEWER"},
    {lingo_text("setup", "Workstation id"), "WORKSTATION_ID", SYM_STRING, "DEFAULT_WORKSTATION_ID"},
};

void set_entry(TvkSetup *self, int field, cstr text) {
    LogPrint(1, "_set_entry:  ->%s<-\n", text.c_str());
    gtk_entry_set_text(GTK_ENTRY(self->m.entries[field]), ktl::valid_utf8(text.view()).c_str());
}

int tell_language_box(TvkSetup *self, cstr signal) {
    return ktl_script_signal_send(signal, nullptr, {.script = tvk_script_get_script(self->m.script_box)});
}

void show_defaults(TvkSetup *self) {
    tell_language_box(self, "signal-ktl-setup-default");
    set_entry(self, NAME, "default");
    set_entry(self, HOST, KTL_DEFAULT_SCANNER);
    set_entry(self, PROXY, "");
    for (int field = CAPTURE; field < FIELDS; field++)
        set_entry(self, field, ktl_env_get(self->m.ktl_env, fields[field].default_symbol));
}

void show_settings(TvkSetup *self) {
    ktl_env_t *env = self->m.ktl_env;
    tell_language_box(self, "signal-ktl-setup-get-cfg");
    ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(env->path_cfg_scanner, FIRST_SCANNER);
    self->m.scanner = {{"name", scanner.name}, {"host", scanner.host}, {"proxy", scanner.proxy}};
    set_entry(self, NAME, scanner.name.empty() ? "default" : scanner.name);
    set_entry(self, HOST, scanner.host.empty() ? ktl_env_get(env, "DEFAULT_SCANNER") : scanner.host);
    set_entry(self, PROXY, scanner.proxy);
    for (int field = CAPTURE; field < FIELDS; field++) {
        std::string value = ktl_env_get(env, fields[field].symbol);
        // An unset workstation id is shown as its default and is stored as such on Save. The other
        // fields of this loop stay empty when they have no value.
        set_entry(self, field,
                  value.empty() && field == WORKSTATION ? ktl_env_get(env, fields[field].default_symbol)
                                                        : value);
    }
    // After all the fields are filled, so that filling them does not count as a change by the
    // operator.
    tvk_dialog_set_changed(&self->parent, false);
}

using values_t = std::array<std::string, FIELDS>;

// The program has that file open and locked, except at the first start.
bool store_main_cfg(ktl_env_t *env, const values_t &values) {
    const std::pair<const char *, std::string> items[] = {{cfg_key::scanner_id, FIRST_SCANNER},
                                                          {cfg_key::capture_path, values[CAPTURE]},
                                                          {cfg_key::finalize_path, values[FINALIZE]}};
    std::string file = ktl_env_get(env, "KTL_CFG_FILE");
    std::printf("KTL-PROPERTIES %s \n", file.c_str());
    // The file names are compared because `env` may have another configuration open. Writing
    // through the open one keeps its values in memory in step with the file.
    if (ktl_cfg_t *own = ktl_env_get_cfg_ptr(env); own && own->cfg->cfg == file) {
        for (const auto &[id, value] : items)
            ktl_env_cfg_set_str(env, id, value);
        return ktl_env_cfg_write(env) == 0;
    }
    // Here the callback opens the file in the mode it is handed, sets the three items and returns
    // the configuration; the rest is left to update_shared_cfg(), where 0 means success.
    return ktl::update_shared_cfg([&](int mode) {
               std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, mode);
               for (const auto &[id, value] : items)
                   ktl_cfg_id_set_str(&cfg->item, id, value);
               return cfg;
           })
           == 0;
}

// New folders that cannot be made are to be corrected first. Then what can be saved is saved, whatever else
// fails.
void save(TvkSetup *self) {
    ktl_env_t *env = self->m.ktl_env;
    // Message boxes and the connect dialog run the main loop, so this window may be gone after one
    // of them; later boxes then get a null parent.
    ktl::weak window(GTK_WIDGET(self));
    auto check = [&window](bool is_saved, cstr failure) {
        if (!is_saved)
            tvk_status_msg_box(window.get(), TVK_STATUS_ERROR, failure);
    };

    values_t values;
    for (int field = 0; field < FIELDS; field++) {
        values[field] = tvk_str_trim(gtk_entry_get_text(GTK_ENTRY(self->m.entries[field])));
        if (field == CAPTURE || field == FINALIZE)
            values[field] = tvk_path_to_unix(values[field]);
    }
    // No setting has been changed up to here, so returning leaves the dialog open with the stored
    // values as they were.
    if (!ktl::may_use_folder(GTK_WIDGET(self), values[CAPTURE])
        || !ktl::may_use_folder(GTK_WIDGET(self), values[FINALIZE]))
        return;
    // One that is already set may lie on a disk or share that is off now.
    for (const auto &[field, failure] :
         {std::pair(CAPTURE, lingo_get_string("setup", "ERROR: The capture directory cannot be created")),
          {FINALIZE, lingo_get_string("setup", "ERROR: The finalize path cannot be created")}})
        if (!values[field].empty()
            && (field == FINALIZE ? ktl::make_shared_folder(values[field]) : cre_dir(nullptr, values[field]))
                   != 0
            && values[field] != ktl_env_get(env, fields[field].symbol)) {
            // Reached when a folder cannot be made and differs from the stored one. With
            // "/mnt/scans" already set and its share off, creation fails but the value is
            // unchanged, and saving goes on.
            check(false, failure);
            if (window)
                gtk_widget_grab_focus(self->m.entries[field]);
            return;
        }
    // Has to follow the folder test, which compares with the old values in the environment.
    for (int field = 0; field < FIELDS; field++)
        ktl_env_set(env, fields[field].typ, fields[field].symbol, cstr(values[field]).not_empty());
    bool has_folders =
        cre_dir(nullptr, env->path_user_cfg) == 0 && cre_dir(nullptr, env->path_cfg_scanner) == 0;
    // A failure of the language box skips writing the environment, not the steps below.
    if (tell_language_box(self, "signal-ktl-setup-set-cfg") == 0) // else it has said that it cannot write
        check(has_folders && ktl_write_env(env) == 0, lingo_get_string("setup", "ERROR: write settings"));

    const std::string file = gen_path({env->path_cfg_scanner, FIRST_SCANNER});
    const char *not_stored = lingo_get_string("scanner-edit", "ERROR: open scanner definition file");
    std::vector<std::string> theirs;
    // Passes the values as read and the values as wanted. `theirs` comes back with what someone
    // else changed in between, and the operator is told.
    check(ktl::change_shared_values(
              file, self->m.scanner,
              {{"name", values[NAME]}, {"host", values[HOST]}, {"proxy", values[PROXY]}}, theirs)
              == 0,
          not_stored);
    if (!theirs.empty())
        ktl::tell_changed_meanwhile(window.get(), theirs);
    // Read after the change above, so it is the address now in the file. The dialog can wake the
    // scanner with it, and returns it when the scanner's host name is too short to hold one.
    const std::string known_mac = ktl_scanner_cfg_read_file(env->path_cfg_scanner, FIRST_SCANNER).mac;
    // When the scanner is not reached, or its address is empty, nothing is stored here and the
    // file keeps the MAC address it has.
    if (auto mac = tvk_try_skv_connect(
            window.get(), values[HOST], values[PROXY], known_mac, nullptr,
            lingo_get_string(
                "setup",
                "All else is saved. To correct the address, choose Scan > Choose scanner in the main window."));
        !cstr(mac).empty())
        check(ktl::store_scanner_items(file, values[HOST], {{"mac", *mac}}), not_stored);
    // Done whether or not the scanner was reached.
    check(store_main_cfg(env, values), lingo_get_string("setup", "ERROR: open ktl cfg"));

    tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
}

GtkWidget *add_field(TvkSetup *self, field_t field) {
    const char *label = fields[field].label.str();
    dialog_row_t row = field == CAPTURE || field == FINALIZE
                           ? tvk_dialog_add_index_entry(&self->parent, nullptr, label, TVK_INDEX_ENTRY_PATH)
                           : tvk_dialog_add_entry(&self->parent, nullptr, label);
    gtk_widget_set_name(row.field, fields[field].symbol);
    self->m.entries[field] = row.field;
    ktl::connect(row.field, "activate", self, [self] { save(self); });
    return row.row;
}

void add_folder_field(TvkSetup *self, field_t field, const char *tip, const char *title) {
    tvk_box_add_button(
        add_field(self, field), lingo_get_string("setup", "Browse"), tip, [self, field, title] {
            std::optional<std::string> folder =
                dir_sel(GTK_WIDGET(self), title, gtk_entry_get_text(GTK_ENTRY(self->m.entries[field])));
            // The folder dialog runs the main loop, so the setup window may have been closed
            // before it returns; none means that nothing was chosen.
            if (folder && !self->parent.m.destroyed)
                set_entry(self, field, folder);
        });
}

void add_fields(TvkSetup *self) {
    auto &m = self->m;
    GtkWidget *area = self->parent.m.user_area;
    m.script_box = tvk_script_from_mem(language_script, "script-ktl-setup", nullptr);
    ktl::pack(area, {m.script_box});
    for (field_t field : {NAME, HOST, PROXY})
        add_field(self, field);
    // Shown for information: it cannot be edited, yet save() writes its text with the rest.
    gtk_widget_set_sensitive(m.entries[NAME], FALSE);
    ktl::pack(area, {gtk_hseparator_new()});
    add_folder_field(self, CAPTURE, lingo_get_string("setup", "Browse capture directory"),
                     lingo_get_string("setup", "Select image directory"));
    add_folder_field(self, FINALIZE, lingo_get_string("setup", "Browse finalized images path"),
                     lingo_get_string("setup", "Select finalized images directory"));
    ktl::pack(area, {gtk_hseparator_new()});
    tvk_box_add_button(add_field(self, VIEWER), lingo_get_string("setup", "Browse"),
                       lingo_get_string("setup", "Select image viewer"), [&m] {
                           tvk_dialog_read_file_sel(m.entries[VIEWER], ktl_env_get(m.ktl_env, "EXE_DIR"),
                                                    nullptr, lingo_get_string("setup", "Select image Viewer"),
                                                    false);
                       });
    ktl::pack(area, {gtk_hseparator_new()});
    add_field(self, WORKSTATION);
}

} // namespace

static void tvk_setup_init(TvkSetup *self) {
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("setup", "Default Settings"));
    tvk_dialog_set_policy(dialog, TVK_DIALOG_CENTER);
    ktl::set_decorations(GTK_WIDGET(self), GdkWMDecoration(GDK_DECOR_BORDER | GDK_DECOR_TITLE));
    for (GtkWidget *box : {dialog->m.user_area, dialog->m.button_area})
        gtk_box_set_homogeneous(GTK_BOX(box), FALSE);
    add_fields(self);
    // Bound to this dialog's script, so add_fields() has to have made script_box by now.
    ktl_script_signal_add(
        self, "signal-ktl-setup-changed", [dialog] { tvk_dialog_set_changed(dialog, true); },
        tvk_script_get_script(self->m.script_box));

    self->m.button_cancel = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("setup", "Cancel"),
                                                  lingo_get_string("setup", "Close this window"),
                                                  [dialog] { tvk_dialog_cancel(dialog); });
    tvk_dialog_add_default_button(dialog, lingo_get_string("setup", "Save"),
                                  lingo_get_string("setup", "Save"), [self] { save(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("setup", "Default"),
                          lingo_get_string("setup", "Set all entrys to default"),
                          [self] { show_defaults(self); });
    gtk_widget_grab_focus(self->m.entries[HOST]);
}

GType tvk_setup_get_type() {
    return ktl::widget_type<TvkSetup, tvk_setup_init>(TVK_TYPE_DIALOG, "TvkSetup");
}

GtkWidget *tvk_setup_new(ktl_env_t *env, bool first) {
    auto *self = static_cast<TvkSetup *>(g_object_new(tvk_setup_get_type(), nullptr));
    // Set after g_object_new() has run tvk_setup_init(), so nothing there may read ktl_env right
    // away; the button callbacks read it later, and show_settings() has to wait until here.
    self->m.ktl_env = env ? env : KTL_ENV;
    ktl::set_shown(self->m.button_cancel, !first);
    if (first) {
        GtkWidget *area = self->parent.m.user_area;
        GtkWidget *what_to_do = ktl::label(lingo_get_string(
            "setup",
            "Choose the language of all further windows, and enter the scanner's address. The rest can stay."));
        ktl::pack(area, {what_to_do});
        gtk_box_reorder_child(GTK_BOX(area), what_to_do, 0);
    }
    show_settings(self);
    return GTK_WIDGET(self);
}

void dialog_setup(ktl_env_t *env) {
    // The first start: no parent window, no Cancel button, and the response is not looked at.
    tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_setup_new(env, true)), nullptr, true);
}
