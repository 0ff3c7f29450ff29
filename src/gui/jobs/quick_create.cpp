/*
 * Builds a job in a work folder from a copy of a template and makes a real job of it at the end.
 * The index values are opened from the copy, changed by the dialog or by a form that is not shown,
 * and written back before the script is generated from the folder. Then create_job() gets the
 * folder together with identify(), which puts the new id, times and name into the definition. The
 * steps build on each other's files, so their order is fixed.
 */
#include "gui/jobs/quick_create.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/last_job.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_name.h"
#include "gui/templates/job_usr_var.h"
#include "gui/toolkit/layout.h"
#include "job/job_definition.h"
#include "job/job_work.h"

#include <ctime>

namespace {

// The setting, which takes the default folder while it is empty.
std::string capture_root() {
    // When neither the setting nor DEFAULT_IMAGE_PATH has a folder, the result is empty and run()
    // gives up. If the settings cannot be written, the default is returned all the same.
    std::string root = ktl_env_cfg_get_str(nullptr, cfg_key::capture_path, "");
    if (root.empty() && !(root = ktl_env_get(nullptr, "DEFAULT_IMAGE_PATH")).empty()) {
        ktl_env_cfg_set_str(nullptr, cfg_key::capture_path, root);
        if (ktl_env_cfg_write(nullptr) != 0)
            LogPrint(1, "tvk_job_create_job_quick: WARNING write settings\n");
    }
    return root;
}

// Holds what one run needs. Members are destroyed in reverse order, so the dialog goes before the
// values and the work folder that it was made from.
class quick_creation {
public:
    quick_creation(GtkWidget *parent, cstr templ_id) : parent_(parent), templ_id_(templ_id.str()) {}

    int run(bool debug) {
        if (!copy_template())
            return 1;
        // Evaluated from left to right: the values are read from the copied files, changed in
        // memory and written back. A cancelled dialog ends here too, so ERROR(5) in the log need
        // not mean a failure.
        if (!values_.open(parent_.get(), work_.path()) || !name_job(debug) || !values_.write(parent_.get())) {
            LogPrint(1, "tvk_job_create_job_quick: ERROR(5)\n");
            return 1;
        }
        // A template may have the script of an older version.
        if (job_definition_generate(work_.path()) != 0) {
            // The template's own script will do if it has all formats; otherwise the run ends
            // here.
            if (!job_script_has_all_formats(work_.path())) // the operator has been told
                return 1;
            LogPrint(1, "tvk_job_create_job_quick: WARNING the template's script is kept\n");
        }
        std::string root = capture_root(); // only now: the dialog changes it
        if (root.empty()) {
            LogPrint(1, "tvk_job_create_job_quick: ERROR(7)\n");
            return ktl::job_error(parent_.get(), lingo_get_string("job", "ERROR: get job capture path"));
        }
        if (!debug && !ktl::may_capture_in(parent_.get(), root))
            return 1;
        // The callback holds a plain `this`, which outlives the call. Without a job the result is
        // empty and the run ends with 1.
        std::optional<ktl::job_place> job =
            ktl::create_job(work_.path(), templ_id_, root, std::bind_front(&quick_creation::identify, this));
        if (!job)
            return 1;
        // Confirmed only when the job exists, so a failure before this point leaves the dialog's
        // values unconfirmed. In debug mode, or with the dialog switched off, there is none to
        // confirm.
        if (dialog_)
            tvk_job_name_confirm(dialog_->get());
        LogPrint(1, "tvk_job_create_job_quick: READY\n");
        ktl::set_last_job(ktl::last_made_quickly, job->job_file);
        return 0;
    }

private:
    // Clears the work folder first, so that no file of an earlier job gets into this one. The
    // properties are read only to see that they can be; their content is dropped.
    bool copy_template() {
        const char *dir = work_.path().c_str();
        if (!work_.clear()) {
            LogPrint(1, "tvk_job_create_job_quick: ERROR delete dir >%s<\n", dir);
            return !ktl::job_error(parent_.get(), lingo_get_string("job", "ERROR: delete job tmp dir"));
        }
        if (ktl_job_copy_template(templ_id_, dir) != 0) {
            LogPrint(1, "tvk_job_create_job_quick: ERROR(2) copy >%s<>%s<\n", templ_id_.c_str(), dir);
            return false;
        }
        if (ktl::read_definition_file(dir, "job-properties",
                                      lingo_get_string("job", "ERROR: open job-properties file")))
            return true;
        LogPrint(1, "tvk_job_create_job_quick: ERROR(3) open >%s<\n",
                 gen_path({dir, "job-properties"}).c_str());
        return false;
    }

    // Asks the operator, or settles the values without him. In debug mode the template "A4" gives
    // its name to the job and, with the global path D:/out, the finalize folder A4 below it. With
    // only the dialog switched off, the template's own finalize path has precedence, the global
    // one fills in an empty one, and name_ stays unset.
    bool name_job(bool debug) {
        if (!debug && !global_prop.no_job_index_dialog)
            return ask();
        ktl_cfg_handle_t job_index = &values_.job->item;
        std::string finalize_path = ktl_env_get_global_finalize_path();
        if (debug) {
            LogPrint(1, "tvk_job_create_job_quick: Debug/Test Mode\n");
            name_ = templ_id_;
            ktl_cfg_id_set_str(
                job_index, "finalize_path",
                gen_path({finalize_path.empty() ? "C:/Skarvel/images" : finalize_path, templ_id_}));
        } else if (ktl_cfg_id_get_str(job_index, "finalize_path", "").empty()) {
            ktl_cfg_id_set_str(job_index, "finalize_path", finalize_path);
        }
        return fill_in_form();
    }

    // Nobody sees it, but it draws from the job counters: two jobs with one number would have the same files.
    bool fill_in_form() {
        // The script creates the form's fields and must come first. Then get_cfg takes the values
        // into the form and set_cfg puts them back, with what the form has filled in.
        const ktl::scoped_dialog form(ktl::job_index_form_new());
        if (!tvk_job_usr_var_set_script(form.get(), gen_path({work_.path(), "job-index-script"}),
                                        JOB_USR_VAR_CREATE))
            return false;
        tvk_job_usr_var_get_cfg(form.get(), values_.job.get());
        return tvk_job_usr_var_set_cfg(form.get(), values_.job.get());
    }

    bool ask() {
        std::string title = ktl::format(
            "%s  \"%s\"", lingo_get_string("job-name", "Create job with template"), templ_id_.c_str());
        dialog_.emplace(ktl::job_name_dialog(title, work_.path(), templ_id_, *values_.job, *values_.page));
        show_template_info();
        if (dialog_->run(parent_.get()) != JOB_NAME_EXIT_OK)
            return false;
        // Read only after OK, so a cancelled dialog changes no values. The job name is set last
        // and so wins over one that the index fields may have stored.
        name_ = tvk_job_name_get_job_name(dialog_->get());
        tvk_job_name_set_page_index_cfg(dialog_->get(), *values_.page);
        bool stored = tvk_job_name_set_job_index_cfg(dialog_->get(), *values_.job);
        ktl_cfg_id_set_str(&values_.job->item, "job_name", name_);
        return stored;
    }

    // Which files the job will make, for whoever does not know the template by its name.
    void show_template_info() {
        const auto definition =
            ktl::read_definition_file(work_.path(), "job", lingo_get_string("job", "ERROR: open job file"));
        // A definition that cannot be read and one without a text are treated alike: the dialog
        // opens without the label.
        const std::string info =
            definition ? ktl_cfg_id_get_str(&definition->item, cfg_key::job_info, "") : "";
        if (info.empty())
            return;
        GtkWidget *area = tvk_dialog_get_user_area(TVK_DIALOG(dialog_->get())),
                  *label = ktl::label(info, "dim");
        ktl::pack(area, {label});
        gtk_box_reorder_child(GTK_BOX(area), label, 0);
    }

    // Has the definition file updated through `stamp` and returns 0 on success. The time is taken
    // once, so a new job has the same time as created and as modified.
    int identify(cstr job_id, cstr definition) {
        auto stamp = [&](ktl_cfg_handle_t root) {
            const int now = int(std::time(nullptr)); // the file is the template's, with its times
            ktl_cfg_id_set_int(root, cfg_key::job_created, now);
            ktl_cfg_id_set_int(root, cfg_key::job_modified, now);
            ktl_cfg_id_set_str(root, cfg_key::job_id, job_id);
            if (name_)
                ktl_cfg_id_set_str(root, cfg_key::job_name, *name_);
        };
        if (ktl::update_definition_file(definition, "job", lingo_get_string("job", "ERROR: update file"),
                                        stamp)
            == 0)
            return 0;
        LogPrint(1, "tvk_job_create_job_quick: ERROR(6) >%s<\n", definition.c_str());
        return 1;
    }

    ktl::weak<> parent_;
    std::string templ_id_;
    ktl::work_folder work_;
    ktl::index_values values_;
    std::optional<ktl::scoped_dialog> dialog_; // stays to learn that its values were used
    std::optional<std::string> name_;          // none keeps that of the template
};

} // namespace

int tvk_job_create_job_quick(GtkWidget *widget, cstr templ_id, int debug) {
    return quick_creation(widget, templ_id).run(debug);
}
