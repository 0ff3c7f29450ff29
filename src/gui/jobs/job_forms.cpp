/*
 * Supplies what job dialogs share: the question before capturing into a missing folder, the two
 * index files and their forms, and the handling of Return. index_values holds both files in memory
 * from open until write, and sends the two steps through one helper, so they report failures
 * alike. Every failure there ends in job_error, whose constant 1 is turned into false.
 */
#include "gui/jobs/job_forms.h"

#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/templates/job_usr_var.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "job/job_files.h"

#include <gdk/gdkkeysyms.h>

namespace {

constexpr int form_entry_width = 200;

// A form leaves a little more room around its labels than a dialog's row.
int form_label_width() {
    return dialog_get_label_x_size() - 3;
}

// Applies `step` to both files, and names the one for which it fails.
bool for_both(GtkWidget *parent, const ktl::index_values &values, int (*step)(ktl_cfg_t *)) {
    // The first failure ends the run. On writing, a failing job-index leaves page-index untouched,
    // while a failing page-index comes after job-index has already been stored.
    if (step(values.job.get()) != 0)
        return !ktl::job_error(parent, lingo_get_string("job", "ERROR: open job-index file"));
    if (step(values.page.get()) != 0)
        return !ktl::job_error(parent, lingo_get_string("job", "ERROR: open page-index file"));
    return true;
}

} // namespace

int ktl::job_error(GtkWidget *parent, cstr text) {
    tvk_status_msg(parent, icon_get("dlg_error"), text);
    return 1;
}

bool ktl::may_capture_in(GtkWidget *parent, cstr capture_root) {
    if (capture_root.empty() || global_prop.no_ask || !is_capture_root_off(capture_root))
        return true;
    constexpr int create = 1, cancel = 2;
    const std::string question = lingo_sym_get_str(
        {{"PATH", capture_root.str()}}, "job",
        "The capture directory %PATH% is missing or empty. Is its disk or network share connected?");
    // Only the answer `create` gives true; whatever else comes back counts as a refusal.
    return tvk_status_ask(parent, icon_get("dlg_warning"), question,
                          {{lingo_get_string("finalize", "Create job"), create},
                           {lingo_get_string("finalize", "Cancel"), cancel}},
                          cancel)
           == create;
}

bool ktl::index_values::open(GtkWidget *parent, cstr dir) {
    job = ktl_cfg_new(gen_path({dir, "job-index"}), 0);
    page = ktl_cfg_new(gen_path({dir, "page-index"}), 0);
    // The files were opened above, so this step merely hands their error codes to for_both, where
    // anything but 0 is a failure.
    return for_both(parent, *this, [](ktl_cfg_t *cfg) { return cfg->error; });
}

bool ktl::index_values::write(GtkWidget *parent) const {
    return for_both(parent, *this, ktl_cfg_write);
}

std::string ktl::job_name_of(GtkWidget *job_index_form) {
    std::optional<std::string> name = tvk_job_usr_var_get_var_val(job_index_form, "job_name");
    // A job_name variable that exists but is empty still wins: the result is then "", not the
    // joined values.
    return name ? *name : tvk_job_usr_var_get_val(job_index_form).value_or("");
}

GtkWidget *ktl::job_index_form_new() {
    GtkWidget *form = tvk_job_usr_var_new();
    tvk_job_usr_var_set_label_entry_x(form, form_label_width(), form_entry_width);
    return form;
}

GtkWidget *ktl::page_index_form_new(GtkWidget *window) {
    GtkWidget *form = tvk_img_cmd_new();
    tvk_img_cmd_set_parent(form, window);
    tvk_img_cmd_set_orientation(form, 1);
    tvk_img_cmd_set_init(form, IMG_CMD_NEW_JOB);
    tvk_img_cmd_set_label_entry_x(form, form_label_width(), form_entry_width);
    return form;
}

GtkWidget *ktl::add_numbering_start(GtkWidget *box) {
    GtkWidget *spin =
        tvk_box_add_spin_button(box, lingo_get_string("job", "Numbering start"), 0, -1000000, 1000000, 0)
            .field;
    gtk_widget_set_name(spin, "numbering-start");
    gtk_widget_set_tooltip_text(spin, lingo_get_string("job", "Numbering start (variable image_offset)"));
    return spin;
}

int ktl::scoped_dialog::run(GtkWidget *parent) const {
    int response = tvk_dialog_run_with_toplevel(TVK_DIALOG(get()), parent, false);
    // Hidden but not destroyed, because callers still read the dialog's fields after the answer.
    gtk_widget_hide(get());
    return response;
}

void ktl::emit_on_return(GtkWidget *window, const char *signal) {
    // The handler keeps the bare `signal` pointer, so the string has to outlive the window, as a
    // constant does.
    connect(window, "key-press-event", window, [window, signal](GdkEventKey *key) {
        GtkWidget *focus = gtk_window_get_focus(GTK_WINDOW(window));
        // False passes the key on to the focused widget. Ctrl+Return goes on too, as Ctrl is in
        // the modifier mask; Caps Lock is not in it and changes nothing.
        if ((key->keyval != GDK_Return && key->keyval != GDK_KP_Enter)
            || key->state & gtk_accelerator_get_default_mod_mask() || GTK_IS_TREE_VIEW(focus)
            || GTK_IS_TEXT_VIEW(focus) || GTK_IS_BUTTON(focus))
            return false;
        g_signal_emit_by_name(window, signal);
        return true;
    });
}
