// The settings bar's commands that load and save the settings of a job template.
#include "base/text/lingo.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/settings_state.h"
#include "gui/signals/command.h"
#include "gui/templates/job_templ_browser.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "job/job_files.h"

namespace {

// None also when the bar has lost its set, or was destroyed, meanwhile; the caller holds it.
std::optional<std::string> choose_template(GtkWidget *settings, int mode) {
    auto &m = settings_state(settings);
    if (!m.par)
        return std::nullopt;
    // The reference keeps the browser alive after the dialog has run, so that the chosen id can
    // still be read. It does not close the window; that takes the destroy below.
    ktl::ref browser(tvk_job_templ_browser_new());
    tvk_job_templ_browser_set_mode(browser.get(), mode);
    tvk_job_templ_browser_set_templ_id(browser.get(), cstr(m.templ_id).not_empty());
    tvk_dialog_set_changed(TVK_DIALOG(browser.get()), false); // Cancel has nothing to discard
    bool chosen = tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), settings, false) == TVK_DIALOG_OK;
    // Asked again because the dialog ran the main loop, in which the bar can lose its set.
    auto id = chosen && m.par ? tvk_job_templ_browser_get_templ_id(browser.get()) : std::nullopt;
    gtk_widget_destroy(browser.get());
    return id;
}

void load_template_settings(GtkWidget *settings) {
    // Keeps the bar's memory valid while the dialog runs, since choose_template reads the state
    // afterwards even if the widget was destroyed.
    ktl::ref held(settings);
    auto id = choose_template(settings, JOB_TEMPL_BROWSER_LOAD);
    // A cancelled choice has no id and so no folder, and neither the settings nor the remembered
    // template change.
    if (auto folder = ktl::job_template_path(id)) {
        // The next choose_template starts its browser with the remembered id.
        tvk_settings_set_templ_id(settings, id);
        tvk_settings_merge_par_str(settings, settings_job_template_read(folder));
    }
}

void save_template_settings(GtkWidget *settings) {
    ktl::ref held(settings);
    auto folder = ktl::job_template_path(choose_template(settings, JOB_TEMPL_BROWSER_SAVE));
    // The write also fails for a template without a settings file, so the message appears in that
    // case too.
    if (folder
        && !settings_job_template_write(folder,
                                        tvk_settings_get_par_str_ext(settings, TVK_SETTINGS_ANY_FLAG)))
        tvk_status_msg(settings, icon_get("dlg_error"),
                       lingo_get_string("common", "ERROR: write setting file") + ('\n' + *folder));
}

} // namespace

void tvk_settings_add_template_signals(GtkWidget *settings) {
    // The first pair is spelled out to fix the element type, which the braced pair after it then
    // takes on.
    for (auto [signal, command] : {std::pair{"signal-ktl-save-template-settings", &save_template_settings},
                                   {"signal-ktl-load-template-settings", load_template_settings}})
        ktl::add_command(settings, tvk_default_status_func(nullptr), signal,
                         [settings, command = command] { command(settings); });
}
