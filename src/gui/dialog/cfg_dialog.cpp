/*
 * Builds a dialog for editing a configuration, with fields that come from a script. Dialog and
 * fields talk through signals named after the root: "get-cfg" is sent when the dialog is shown,
 * "set-cfg" on OK, and "changed" comes back from the fields. The configuration reaches the script
 * as a variable, so it should be set before the dialog is shown: setting it later sends no
 * "get-cfg".
 */
#include "gui/dialog/cfg_dialog.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"

namespace {

// Freed with the dialog's last reference, and so after the fields that use it.
struct binding_t {
    std::string root;
    // Keeps the configuration alive, since the script is handed a plain pointer.
    std::shared_ptr<ktl_cfg_t> ktl_cfg;
    std::unique_ptr<ktl_script_t> script;

    // With the root "net", signal("changed") is "signal-net-changed".
    std::string signal(const char *action) const { return "signal-" + root + "-" + action; }
};
constexpr const char *BINDING = "ktl-cfg-binding";

GtkWidget *new_cfg_dialog(std::unique_ptr<ktl_script_t> script, cstr root) {
    TvkDialog *dialog = TVK_DIALOG(tvk_dialog_new());
    auto *binding = new binding_t{root.none() ? "dialog-root" : root.str(), nullptr, std::move(script)};
    g_object_set_data_full(G_OBJECT(dialog), BINDING, binding,
                           [](gpointer data) { delete static_cast<binding_t *>(data); });

    GtkWidget *fields =
        binding->script ? ktl_script_exec(*binding->script, "script-" + binding->root, dialog->m.user_area)
                        : nullptr;
    // The script may have placed its fields already, and a GTK widget can have only one parent.
    if (fields && !gtk_widget_get_parent(fields))
        gtk_container_add(GTK_CONTAINER(dialog->m.user_area), fields);
    ktl_script_signal_add(
        dialog, binding->signal("changed"), [dialog] { tvk_dialog_set_changed(dialog, true); },
        binding->script.get());
    // The mark is cleared after "get-cfg", so a "changed" sent while the fields are being filled
    // does not count as the user's edit.
    ktl::connect(dialog, "show", dialog, [dialog, binding] {
        ktl_script_signal_send(binding->signal("get-cfg"));
        tvk_dialog_set_changed(dialog, false);
    });

    GtkWidget *ok =
        tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Ok"), nullptr, [dialog, binding] {
            if (ktl_script_signal_send(binding->signal("set-cfg")) == 0) // else the fields have said why
                tvk_dialog_quit(dialog, TVK_DIALOG_OK);
        });
    gtk_widget_set_sensitive(ok, fields != nullptr); // a broken script stores nothing
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"), nullptr,
                          [dialog] { tvk_dialog_cancel(dialog); });
    return GTK_WIDGET(dialog);
}

} // namespace

GtkWidget *tvk_dialog_new_from_cfg_script_data(cstr text, cstr root) {
    return new_cfg_dialog(ktl_script_load_from_mem(text), root);
}

GtkWidget *tvk_dialog_new_from_cfg_script_file(cstr file, cstr root) {
    return new_cfg_dialog(ktl_script_load_from_file(file), root);
}

void tvk_dialog_set_cfg_var(TvkDialog *dialog, std::shared_ptr<ktl_cfg_t> cfg) {
    // Null for a dialog that was not made here; the call then logs a critical message and changes
    // nothing.
    auto *binding = static_cast<binding_t *>(g_object_get_data(G_OBJECT(dialog), BINDING));
    g_return_if_fail(binding != nullptr);
    // The variable is set before the move, which empties `cfg`. The old configuration is thus
    // released only after the variable has been given the new pointer.
    ktl_script_var_set(binding->script.get(), "ktl-cfg-t", "cfg-" + binding->root, cfg.get());
    binding->ktl_cfg = std::move(cfg);
    tvk_dialog_set_changed(dialog, false);
}

void tvk_dialog_set_cfg_file(TvkDialog *dialog, cstr file) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    // Copied now, because `cfg` may be empty after the next call. On an error the dialog is given
    // no configuration at all, and one set earlier is dropped.
    int error = cfg->error;
    tvk_dialog_set_cfg_var(dialog, error ? nullptr : std::move(cfg));
    if (error) {
        LogPrint(1, "tvk_dialog_set_cfg_file: ERROR(%d)  >%s<\n", error, file.c_str());
        tvk_status_msg(GTK_WIDGET(dialog), icon_get("dlg_error"),
                       lingo_get_string("dialog", "ERROR: open cfg file"));
    }
}
