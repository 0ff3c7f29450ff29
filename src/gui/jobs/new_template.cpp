/*
 * Fills a file-name dialog from a job's definition folder, runs it and turns the answer into a
 * template folder. All fields are loaded before the dialog runs, and its answer is read only after
 * OK and the consent of `prepare`. The dialog has to stay alive until the folder is replaced,
 * because the copy is adapted from its fields.
 */
#include "gui/jobs/new_template.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/jobs/job_forms.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/templates/file_name_select.h"
#include "job/job_work.h"

bool ktl::save_as_template(GtkWidget *parent, cstr dir, cstr origin_id, cstr name, cstr comment,
                           folder_states &seen, const std::function<bool()> &prepare) {
    weak over(parent);
    const std::string folder = dir.str(), origin = origin_id.str(), &templates = KTL_ENV->path_job_templates;
    scoped_dialog scope(tvk_file_name_select_new());
    GtkWidget *dialog = scope.get();
    tvk_dialog_set_policy(TVK_DIALOG(dialog), TVK_DIALOG_CENTER);
    tvk_file_name_select_set_title(dialog, lingo_get_string("job", "Create Job template"));
    tvk_file_name_select_set_path(dialog, templates);
    tvk_file_name_select_set_seen(dialog, seen);
    tvk_file_name_select_set_name(dialog, name);
    tvk_file_name_select_set_short_comment(dialog, comment);
    tvk_file_name_select_set_script(dialog, gen_path({folder, "job-index-script"}));
    tvk_file_name_select_get_cfg(
        dialog,
        read_definition_file(folder, "job-index", lingo_get_string("job", "ERROR: open job-index file"))
            .get());
    // Comes after the last setter, so that filling in the fields does not count as a change by the
    // operator.
    tvk_dialog_set_changed(TVK_DIALOG(dialog), false);
    if (scope.run(over.get()) != TVK_DIALOG_OK) {
        dbg_printf("file_name_select CANCEL\n");
        return false;
    }
    if (prepare && !prepare())
        return false;

    std::optional<std::string> templ_id = tvk_file_name_select_get_name(dialog),
                               target = job_template_path(templ_id);
    // Captures by reference, so it may run only during this call. The values are adapted only when
    // the job file was saved, and both must return 0.
    auto adapt = [&](cstr copy) {
        auto store_values = [dialog](ktl_cfg_t &values) { tvk_file_name_select_set_cfg(dialog, &values); };
        return tvk_file_name_select_save_job_file(dialog, copy, templ_id, templ_id, 0) == 0
               && tvk_job_adapt_templ_files(copy, origin, templ_id, store_values) == 0;
    };
    if (!target || cre_dir(nullptr, templates) != 0)
        return !job_error(over.get(), lingo_get_string("job", "ERROR: create template dir"));
    if (!replace_folder(folder, target, adapt))
        return !job_error(over.get(), lingo_get_string("job", "ERROR: copy job template"));
    // Recorded only after the replacement, so that the next save under this name compares with the
    // template just written.
    seen[*templ_id] = folder_state(target);
    ktl_script_signal_send("signal-script-templ-list-changed", nullptr, {.src = over.get()});
    return true;
}
