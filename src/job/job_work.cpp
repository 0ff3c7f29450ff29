/*
 * Builds folders under a hidden name, swaps them in once they are complete, and creates jobs on
 * top of that. create_job reserves a place; complete then stores the definition, has the caller
 * identify it, and writes the job info and the job file. If one of these steps fails, the place is
 * given up again. store_definition uses replace_folder for the copy of the template and only then
 * makes it the active one.
 */
#include "job/job_work.h"

#include "base/core/report.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/aside.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "common/ui_port.h"

#include <cerrno>
#include <fcntl.h>

using ktl::tell_failure;

namespace {

// A folder that is not there counts as removed.
bool remove_folder(cstr path) {
    return !tvk_exists(path) || del_dir(path) == 0;
}

// Afterwards `fresh` is gone or holds the old contents.
bool swap_in(const std::string &fresh, const std::string &dst) {
    // Both have to lie on one file system for the renames, which holds because replace_folder
    // makes `fresh` beside `dst`. After a failure `fresh` may still hold the new copy; the caller
    // removes it either way.
    if (!tvk_exists(dst))
        return tvk_rename(fresh, dst) == 0;
    // Both names change over in one step, so `dst` is there at every moment.
    if (::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, dst.c_str(), RENAME_EXCHANGE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // Network file systems cannot exchange: there the old folder steps aside for a moment.
    std::string aside = fresh + ".old";
    // What an earlier run left under this name can go, since `dst` still exists at this point.
    if (!remove_folder(aside) || tvk_rename(dst, aside) != 0)
        return false;
    bool swapped = tvk_rename(fresh, dst) == 0;
    // After a swap the old contents go to `fresh`, where the caller deletes them; otherwise they
    // go back to their place.
    if (tvk_rename(aside, swapped ? fresh : dst) != 0)
        ktl::report("replace_folder: ERROR rename >%s<\n", aside.c_str());
    return swapped;
}

// Only below that of the set-up. Any other that is missing lies on a disk or share that is not there just
// now, and a folder in its place would take the book.
void make_finalize_path(cstr definition) {
    std::string path = ktl_cfg_get_str_from_file(definition, "job-index", "finalize_path", "").value_or("");
    std::string top = ktl_env_get_global_finalize_path();
    // The slash keeps out a mere common beginning: with /fin as the top, /fin/a passes, but
    // /final/a and /fin itself do not.
    if (top.empty() || !path.starts_with(top + '/'))
        return;
    // No value means that no answer came, false that the folder could not be made. A missing top
    // gives true, and nothing is made. The caller is not told of any of these, so the definition
    // counts as stored.
    const auto made = ktl::ask_aside([=] { return !tvk_exists(top) || ktl::make_shared_folder(path) == 0; });
    if (!made)
        ktl::ui_port.status(
            lingo_sym_get_str({{"PATH", path}}, "finalize", "The server of %PATH% does not answer."),
            TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
    if (!made.value_or(false))
        ktl::report("store_definition: WARNING make >%s<\n", path.c_str());
}

// The job file comes last: from then on others see the job.
int complete(const ktl::job_place &place, cstr dir, cstr templ_id, const ktl::job_identifier &identify) {
    // identify gets the copy in the capture folder, so it can run only after store_definition has
    // put it there.
    if (ktl::store_definition(dir, place.capture_path, templ_id) != 0
        || identify(place.job_id, gen_path({place.capture_path, "job", templ_id})) != 0)
        return 1;
    if (tvk_job_create_job_info_file(place.job_id, place.capture_path) != 0) {
        ktl::report("job_create_cb:ERROR write *.job-info\n");
        return 1;
    }
    if (tvk_job_write_ktl_job(place.capture_path, place.job_file) != 0) {
        ktl::report("job_create_cb:ERROR write *.ktl-job >%s<\n", place.job_file.c_str());
        return tell_failure(lingo_get_string("job", "ERROR: write job file"));
    }
    return 0;
}

} // namespace

bool ktl::replace_folder(cstr src, cstr dst, const std::function<bool(cstr copy)> &adapt,
                         const stop_flag *stop) {
    // Hidden, so that it cannot be taken for a template, or be one.
    std::string fresh =
        gen_path({tvk_split_path(dst).value_or("."), '.' + tvk_split_file_part(dst).value_or("") + ".new"});
    // What an interrupted run left goes first, and `adapt` changes the copy before it comes into
    // view. For job/T the copy is job/.T.new. `stop` reaches only copy_dir, so the swap is not cut
    // short.
    bool replaced = remove_folder(fresh) && cre_dir(nullptr, fresh) == 0 && copy_dir(src, fresh, 0, stop) == 0
                    && (!adapt || adapt(fresh)) && swap_in(fresh, dst.str());
    // The clean-up below may change errno, and copy_job shows it to the operator.
    const int cause = errno;
    if (replaced)
        sync_folder(dst);
    remove_folder(fresh);
    errno = cause;
    return replaced;
}

int ktl::store_definition(cstr dir, cstr capture_path, cstr templ_id) {
    std::string job_dir = gen_path({capture_path, "job"});
    if (!tvk_exists(job_dir))
        return tell_failure(lingo_sym_get_str({{"CAPTURE_PATH", capture_path.str()}}, "ktl",
                                              "ERROR: Job capture path %CAPTURE_PATH% does't exist"));
    if (!is_template_id(templ_id))
        return tell_failure(lingo_get_string("job", "ERROR: create capture job"));
    if (!replace_folder(dir, gen_path({job_dir, templ_id})))
        return tell_failure(lingo_get_string("job", "ERROR: copy job templates to capture dir"));
    // Comes after the copy, so a failed copy leaves the former choice of template in force.
    if (ktl_cfg_set_active_template(capture_path, templ_id) != 0) {
        report("job_create_cb:ERROR write ktl_job\n");
        return tell_failure(lingo_get_string("job", "ERROR: write job-dir-info file"));
    }
    make_finalize_path(dir);
    return 0;
}

std::optional<ktl::job_place> ktl::create_job(cstr dir, cstr templ_id, cstr capture_root,
                                              const job_identifier &identify) {
    std::optional<job_place> place = reserve_job(capture_root);
    if (!place) {
        tell_failure(lingo_get_string("job", "ERROR: create capture job"));
    } else if (complete(*place, dir, templ_id, identify) != 0) {
        // complete has already dealt with the messages; what remains is to give back the reserved
        // place and return none.
        abandon_job(*place);
        place.reset();
    }
    return place;
}
