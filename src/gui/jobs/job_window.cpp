#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/min_lex.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/templates/job_usr_var.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-name/index/index_builtin.h"

using namespace ktl::job_window;

namespace {

constexpr char return_signal[] = "job-cr-create";

// The lists and the rows of formats do not tell of their edits.
void notice_edits(TvkJob *job) {
    const job_definition_t &loaded = job->m.as_loaded, shown = definition_shown(job);
    auto unmarked = [](index_list_entry_t variable) { return variable.used = 0, variable; };
    auto choice = [](const image_files_info_t &format) { return std::pair(format.active, format.name); };
    if (tvk_function_is_changed(job->m.win_function_list)
        || !std::ranges::equal(loaded.job_index, shown.job_index, {}, unmarked, unmarked)
        || !std::ranges::equal(loaded.page_index, shown.page_index, {}, unmarked, unmarked)
        || !std::ranges::equal(loaded.formats, shown.formats, {}, choice, choice)
        || loaded.trace_log != shown.trace_log
        || (job->m.job_state == job_state_t::loaded
            && job->m.finalize_path_as_loaded != tvk_path_combo_get_path(job->m.entry_finalize_path)))
        tvk_dialog_set_changed(&job->parent, true);
}

void add_buttons(TvkJob *job) {
    auto &m = job->m;
    TvkDialog *dialog = &job->parent;
    GtkWidget *row = dialog->m.button_area;
    auto add = [&](cstr label, cstr tooltip, std::function<void()> clicked) {
        return tvk_dialog_add_button(dialog, row, label, tooltip, std::move(clicked));
    };
    auto ending = [job](int response) { return [job, response] { finish(job, response); }; };
    m.button_open =
        add(lingo_get_string("job", "_Open"), lingo_get_string("job", "Open job"), ending(JOB_EXIT_SELECT));
    m.button_create = add(lingo_get_string("job", "_Create"),
                          lingo_get_string("job", "Save and open the new job"), [job] { create(job); });
    m.button_finalize = add(lingo_get_string("job", "_Finalize"),
                            lingo_get_string("job", "Start finalize job"), ending(JOB_EXIT_FINALIZE));
    m.button_finalize_delete =
        add(lingo_get_string("job", "_Finalize/Delete"),
            lingo_get_string("job", "Start finalize and delete job"), ending(JOB_EXIT_FINALIZE_DELETE));
    m.button_delete = add(lingo_get_string("job", "_Delete"), lingo_get_string("job", "Delete complete job"),
                          ending(JOB_EXIT_DELETE));
    m.button_viewer = add(lingo_get_string("job", "_Viewer"), lingo_get_string("job", "View images only"),
                          ending(JOB_EXIT_VIEWER));
    m.button_save_as_template =
        add(lingo_get_string("job", "Save as _templ."), lingo_get_string("job", "Save as job template"),
            [job] { save_as_templ(job); });
    add(lingo_get_string("job", "_Cancel"), lingo_get_string("job", "Close this window"), [job] {
        notice_edits(job);
        tvk_dialog_cancel(&job->parent);
    });
    if (global_prop.tvk_mode & MODE_EXPORT) {
        row = dialog->m.button_area2;
        m.button_export = add(lingo_get_string("job", "_Export job"),
                              lingo_get_string("job", "Export KTL job"), [job] { export_loaded_job(job); });
        add(lingo_get_string("job", "_Import job"), lingo_get_string("job", "Import KTL job"),
            [job] { import_chosen_job(job); });
    }
    if (global_prop.tvk_mode & MODE_VAR_LIST) {
        row = dialog->m.button_area3;
        add(lingo_get_string("job", "Var list"), nullptr,
            [job] { tvk_index_list_print_var_docu(tvk_job_get_index_list(definition_shown(job)), stdout); });
    }
}

void on_name(TvkJob *job, int valid) {
    auto &m = job->m;
    m.name_ok = valid;
    m.str_job_name = valid ? ktl::job_name_of(m.job_indexe) : "";
    if (!m.filling)
        tvk_dialog_set_changed(&job->parent, true);
    update_buttons(job);
}

void on_show(TvkJob *job) {
    g_signal_emit_by_name(job, "job_open", nullptr);
    show_scanner(job, ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, "0000000000"));
    load_templ(job, ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default"));
}

void on_destroy(TvkJob *job) {
    job->m.filling = true;
    job->m.lock.reset(); // whoever ran the window goes on with the job
    g_signal_emit_by_name(job, "job_close", nullptr);
    ktl_env_cfg_set_str(nullptr, "TvkJob.JobFile", tvk_job_get_job_file(job).value_or(""));
    store_page_order(job);
    if (ktl_env_cfg_write(nullptr) != 0)
        LogPrint(1, "tvk_job_destroy: WARNING write settings\n");
}

} // namespace

static void tvk_job_init(TvkJob *job) {
    auto &m = job->m;
    TvkDialog *dialog = &job->parent;
    gtk_window_set_resizable(GTK_WINDOW(job), TRUE);
    tvk_dialog_set_policy(dialog, TVK_DIALOG_ASK_ON_DELETE);
    ktl_env_check_tesseract(nullptr);

    m.filling = true;
    m.notebook = gtk_notebook_new();
    m.job_status = tvk_status_line_new();
    GtkWidget *area = tvk_dialog_get_user_area(dialog);
    gtk_box_set_homogeneous(GTK_BOX(area), FALSE);
    ktl::pack(area, {ktl::grow(m.notebook), m.job_status});
    add_buttons(job);
    add_pages(job);
    gtk_widget_show_all(dialog->m.vbox);
    m.filling = false;
    apply_page_rights(job);
    update_buttons(job);
    set_title(job);

    // The second is not sent for a form that starts out incomplete.
    for (const char *signal : {"usr-var-changed", "usr-var-length-ok"})
        ktl::connect(m.job_indexe, signal, job, [job](int valid) { on_name(job, valid); });
    ktl::connect(job, "show", job, [job] { on_show(job); });
    ktl::connect(job, "destroy", nullptr, [job] { on_destroy(job); });
    ktl::emit_on_return(GTK_WIDGET(job), return_signal);
    ktl::connect(job, return_signal, job, [job] {
        if (gtk_widget_is_sensitive(job->m.button_create))
            create(job);
        else
            LogPrint(1, "job_cr_create_cb: Exit\n");
    });
    ktl_script_signal_add(job, "signal-job-show-view-page", [job](cstr msg) {
        tvk_job_show_page(job,
                          tvk_job_page_str_to_id(min_lex_split_msg_get_str(min_lex_split_msg(msg), "tab")));
    });
    ktl_script_signal_add(job, "signal-job-exit", [dialog] { tvk_dialog_quit(dialog, JOB_EXIT_CANCEL); });
}

GType tvk_job_get_type() {
    return ktl::widget_type<TvkJob, tvk_job_init>(TVK_TYPE_DIALOG, "TvkJob", [](gpointer klass) {
        ktl::add_signals(klass, {"job_open", "job_close"}, GTK_TYPE_WIDGET);
        ktl::add_signals(klass, {return_signal});
        // Escape and the close button ask as "Cancel" does.
        static const auto close = TVK_DIALOG_CLASS(klass)->close;
        TVK_DIALOG_CLASS(klass)->close = [](TvkDialog *dialog) {
            notice_edits(TVK_JOB(dialog));
            close(dialog);
        };
        GTK_WIDGET_CLASS(klass)->event = [](GtkWidget *widget, GdkEvent *event) -> gboolean {
            if (event->type == GDK_DELETE)
                notice_edits(TVK_JOB(widget));
            return FALSE;
        };
    });
}

void ktl::job_window::update_buttons(TvkJob *job) {
    auto &m = job->m;
    if (is_gone(job))
        return;
    bool loaded = m.job_state == job_state_t::loaded, defined = m.job_state != job_state_t::no_job;
    const bool sound = defined && !m.index_error, named = sound && m.name_ok;
    const bool may_finalize = modes_may_send("signal-ktl-finalize"),
               may_delete = modes_may_send("signal-ktl-job-browser-delete");
    const struct {
        GtkWidget *widget;
        bool sensitive, has_right = true;
    } states[] = {
        {m.button_open, loaded && named},
        {m.button_create, named && !(loaded && tvk_job_usr_var_is_disable_create_button(m.job_indexe)),
         modes_check("signal-ktl-job-create") != 0},
        {m.button_finalize, loaded && named, may_finalize},
        {m.button_finalize_delete, loaded && named, may_delete},
        {m.button_delete, loaded, may_delete},
        {m.button_viewer, loaded && sound},
        {m.button_save_as_template, sound, modes_check("SaveAsTemplate") != 0},
        {m.button_export, loaded},
        {m.button_job_templ_change, true, modes_check("ChangeTemplate") != 0},
        {m.button_test_text_file, sound},
        {m.box_text_file, gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.check_enable_text_file)) != 0},
        {m.page_indexe, !loaded},
        {m.entry_capture_path, !loaded}};
    for (auto [widget, sensitive, has_right] : states)
        if (widget)
            modes_set_sensitive(widget, sensitive, has_right);
}

void ktl::job_window::set_title(TvkJob *job) {
    std::string address = text_of(job->m.entry_ip);
    tvk_dialog_set_title(
        &job->parent, format("%s - %s",
                             job->m.job_state == job_state_t::loaded ? lingo_get_string("job", "Load Job")
                                                                     : lingo_get_string("job", "Create Job"),
                             address.empty() ? lingo_get_string("job", "Select Scanner!") : address.c_str()));
}

bool ktl::job_window::may_discard(TvkJob *job) {
    notice_edits(job);
    return tvk_dialog_check_discard(&job->parent) && !is_gone(job);
}

bool ktl::job_window::fail(TvkJob *job, cstr text) {
    if (!is_gone(job))
        job_error(GTK_WIDGET(job), text);
    return false;
}

std::string ktl::job_window::text_of(GtkWidget *entry) {
    return line_in(entry);
}

void ktl::job_window::set_text(GtkWidget *entry, cstr text) {
    gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(text.view()).c_str());
}

GtkWidget *tvk_job_new() {
    return GTK_WIDGET(g_object_new(tvk_job_get_type(), nullptr));
}

std::optional<std::string> tvk_job_get_job_file(TvkJob *job) {
    return job->m.place ? std::optional(job->m.place->job_file) : std::nullopt;
}

std::optional<std::string> tvk_job_get_job_capture_path(TvkJob *job) {
    return job->m.place ? std::optional(job->m.place->capture_path) : std::nullopt;
}

void tvk_job_set_job_page_focus(TvkJob *job) {
    if (!is_gone(job) && job->m.page_shown == JOB_PAGE_JOB)
        tvk_job_usr_var_set_focus(job->m.job_indexe);
}
