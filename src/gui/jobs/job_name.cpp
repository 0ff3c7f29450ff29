/*
 * Asks for the name and start values of a new job in a dialog with a job form, a page form and
 * optional rows for numbering and paths. The scripts have to be set before the values, the order
 * that job_name_dialog follows. The functions named get_..._cfg move values from a configuration
 * into the fields, and set_..._cfg move them back. The job form's validity signal drives the rest:
 * it refreshes the stored name and decides whether OK can be used, by mouse or by Return.
 */
#include "gui/jobs/job_name.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/jobs/job_forms.h"
#include "gui/signals/modes_check.h"
#include "gui/templates/job_usr_var.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/layout.h"

struct TvkJobName {
    // Has to stay the first member, since GObject treats a pointer to this struct as a pointer to
    // its parent.
    TvkDialog parent;
    struct {
        GtkWidget *button_ok;
        GtkWidget *job_name_area, *page_indexe_area, *page_separator;
        GtkWidget *spin_numbering_offset, *entry_finalize_path; // null when they are switched off
        // Follows the job form's signal and is empty while the form is not valid.
        std::string job_name;
    } m;
};

namespace {

constexpr char return_signal[] = "job-name-cr-create";
constexpr int least_field_height = 16;

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_job_name_get_type(), TvkJobName)->m;
}

GtkWidget *add_path_combo(GtkWidget *box, GtkWidget *combo) {
    // The combo is shown in any case, but can be used only if the "Directorys" mode is on.
    modes_set_sensitive(combo, true, modes_check("Directorys") != 0);
    ktl::pack(box, {combo});
    return combo;
}

void add_fields(TvkJobName *self) {
    auto &m = self->m;
    GtkWidget *area = tvk_dialog_get_user_area(&self->parent);
    gtk_box_set_homogeneous(GTK_BOX(area), FALSE);
    m.job_name_area = ktl::job_index_form_new();
    m.page_separator = gtk_hseparator_new();
    m.page_indexe_area = ktl::page_index_form_new(GTK_WIDGET(self));
    ktl::pack(area, {m.job_name_area, m.page_separator, m.page_indexe_area});
    // Hidden until a page script turns out to have fields.
    ktl::set_shown(m.page_separator, false);
    if (global_prop.numbering_offset_in_job_name) {
        ktl::pack(area, {gtk_hseparator_new()});
        m.spin_numbering_offset = ktl::add_numbering_start(area);
    }
    ktl::pack(area, {gtk_hseparator_new()});
    // This combo is not kept in the state, as no function here reads it back; the finalize combo
    // below is.
    if (global_prop.capture_path_in_job_name)
        add_path_combo(area, create_capture_path_combo());
    if (global_prop.finalize_path_in_job_name)
        m.entry_finalize_path = add_path_combo(area, create_finalize_path_combo());
}

} // namespace

static void tvk_job_name_init(TvkJobName *self) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    add_fields(self);

    auto ok = [dialog] {
        LogPrint(1, "tvk_job_name_ok_cb: exit = JOB_NAME_EXIT_OK\n");
        tvk_dialog_quit(dialog, JOB_NAME_EXIT_OK);
    };
    m.button_ok = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("job-name", "_Ok"),
                                        lingo_get_string("job-name", "Select job name"), ok);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("job-name", "_Cancel"),
                          lingo_get_string("job-name", "Close this window"), [dialog] {
                              LogPrint(1, "tvk_job_name_cancel_cb: exit = JOB_NAME_EXIT_CANCEL\n");
                              tvk_dialog_quit(dialog, JOB_NAME_EXIT_CANCEL);
                          });
    // Off until the job form reports valid input. The handler is connected during construction,
    // before a script can be set, so the first report is not missed.
    gtk_widget_set_sensitive(m.button_ok, FALSE);

    ktl::connect(m.job_name_area, "usr-var-length-ok", self, [&m](int valid) {
        m.job_name = valid ? ktl::job_name_of(m.job_name_area) : "";
        gtk_widget_set_sensitive(m.button_ok, valid != 0);
    });
    ktl::emit_on_return(GTK_WIDGET(self), return_signal);
    // Return gets past a disabled OK button only as far as this check. `ok` is copied into the
    // handler, because the local one ends with this function.
    ktl::connect(self, return_signal, self, [&m, ok] {
        if (gtk_widget_is_sensitive(m.button_ok))
            ok();
    });
}

GType tvk_job_name_get_type() {
    // The signal must be registered with the class, or it could be neither connected nor emitted
    // by name.
    return ktl::widget_type<TvkJobName, tvk_job_name_init>(
        TVK_TYPE_DIALOG, "TvkJobName", [](gpointer klass) { ktl::add_signals(klass, {return_signal}); });
}

GtkWidget *tvk_job_name_new() {
    return GTK_WIDGET(g_object_new(tvk_job_name_get_type(), nullptr));
}

void tvk_job_name_set_title(GtkWidget *widget, cstr title) {
    tvk_dialog_set_title(TVK_DIALOG(widget), title);
}

void tvk_job_name_set_job_index_script(GtkWidget *widget, cstr script) {
    tvk_job_usr_var_set_script(state(widget).job_name_area, script, JOB_USR_VAR_CREATE);
}

void tvk_job_name_set_page_index_script(GtkWidget *widget, cstr script, cstr group) {
    auto &m = state(widget);
    tvk_img_cmd_set_script(m.page_indexe_area, script, group);
    GtkRequisition needed;
    // Measured after the script is set, so the height reflects the fields it produced. A request
    // of 10 is below 16 and hides form and separator; 16 shows both.
    gtk_widget_size_request(m.page_indexe_area, &needed);
    bool has_fields = needed.height >= least_field_height;
    for (GtkWidget *part : {m.page_separator, m.page_indexe_area})
        ktl::set_shown(part, has_fields);
}

void tvk_job_name_get_job_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg, bool numbered) {
    auto &m = state(widget);
    // Null when the row is switched off. The row itself starts at 0, but a configuration without
    // the entry sets it to 1.
    if (m.spin_numbering_offset)
        gtk_spin_button_set_value(GTK_SPIN_BUTTON(m.spin_numbering_offset),
                                  ktl_cfg_id_get_int(&cfg.item, "numbering_offset", 1));
    if (numbered)
        tvk_job_usr_var_take_over(m.job_name_area, cfg);
    else
        tvk_job_usr_var_get_cfg(m.job_name_area, &cfg);
    tvk_job_usr_var_set_focus(m.job_name_area); // now that it is there, the proposed name is selected
}

void tvk_job_name_get_page_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg) {
    tvk_img_cmd_get_cfg(state(widget).page_indexe_area, &cfg);
}

bool tvk_job_name_set_job_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg) {
    auto &m = state(widget);
    if (m.spin_numbering_offset)
        ktl_cfg_id_set_int(&cfg.item, "numbering_offset", ktl::typed_number(m.spin_numbering_offset));
    // Left empty when the row is switched off, which leads to the global path below.
    std::optional<std::string> chosen;
    if (m.entry_finalize_path)
        chosen = tvk_path_combo_get_path(m.entry_finalize_path);
    // The global path replaces a missing choice, not an empty one. An empty string, whether chosen
    // or global, becomes the fixed path in the next statement.
    std::string path = chosen ? *chosen : ktl_env_get_global_finalize_path();
    ktl_cfg_id_set_str(&cfg.item, "finalize_path", path.empty() ? "/Skarvel/images" : path);
    // The number and the path are already stored in cfg by now, even if this returns false.
    return tvk_job_usr_var_set_cfg(m.job_name_area, &cfg);
}

void tvk_job_name_set_page_index_cfg(GtkWidget *widget, ktl_cfg_t &cfg) {
    tvk_img_cmd_set_cfg(state(widget).page_indexe_area, &cfg);
}

std::string tvk_job_name_get_job_name(GtkWidget *widget) {
    return state(widget).job_name;
}

void tvk_job_name_confirm(GtkWidget *widget) {
    // The form goes with a destroyed window, so there is nothing left to confirm.
    if (!TVK_DIALOG(widget)->m.destroyed)
        tvk_job_usr_var_confirm(state(widget).job_name_area);
}

GtkWidget *ktl::job_name_dialog(cstr title, cstr dir, cstr templ_id, ktl_cfg_t &job_index,
                                ktl_cfg_t &page_index, bool numbered) {
    GtkWidget *dialog = tvk_job_name_new();
    tvk_job_name_set_title(dialog, title);
    // Scripts come first because they create the fields that the values below are put into. The
    // dialog is returned without being run, and the caller has to destroy it, for instance through
    // scoped_dialog.
    tvk_job_name_set_job_index_script(dialog, gen_path({dir, "job-index-script"}));
    tvk_job_name_set_page_index_script(dialog, gen_path({dir, "page-index-script"}), templ_id);
    tvk_job_name_get_job_index_cfg(dialog, job_index, numbered);
    tvk_job_name_get_page_index_cfg(dialog, page_index);
    return dialog;
}
