// A job on disk.
//
//   <jobs folder>/<id>.ktl-job             the job file, which points to
//   <capture root>/<id>/                   the capture folder, with the pages and
//       job/job-info                       who made the job, where and when
//       job/job-dir-info                   the active template (ktl_cfg_tools.h)
//       job/<template id>/                 the definition files (job_definition.h)
//
// A template is a folder of definition files in the job templates folder. Unless said otherwise a call gives
// 0, or 1 after it has told the operator; a file that cannot be written stays as it was.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <functional>
#include <optional>
#include <string>

// The time of creation as ten characters. A process never gets the same one twice, nor one that the finalize
// queue knows.
std::string tvk_ktl_create_job_id();
// The last part of a path without its extension; none when that part has fewer than three characters.
std::optional<std::string> tvk_ktl_extract_job_id(cstr path);
// The id of a job file; none for a path without a file part.
std::optional<std::string> ktl_job_split_job_id(cstr job_file);

namespace ktl {

// Tells the operator, and gives 1.
int tell_failure(cstr text);

// <jobs folder>/<id>.ktl-job
std::string job_file_path(cstr job_id);

// Whether the finalize queue has a marker of that id, which would count for another job with it, and may hide
// that.
bool is_known_to_queue(cstr job_id);

struct job_place {
    std::string job_id, job_file, capture_path;
};
// Whether the folder of all captures is missing, or holds none of the jobs that were captured there: its disk
// or share is not connected, and pages would go into a folder of the same name on this computer.
bool is_capture_root_off(cstr capture_root);
// Claims a new id by making its capture folder, with "job" in it, and an empty job file. No other program or
// workstation gets the same. None, and nothing is left, when they cannot be made; the operator is not told.
std::optional<job_place> reserve_job(cstr capture_root);
// Takes back a reservation, with all that was put into its folder, when the job could not be completed.
void abandon_job(const job_place &place);

// The capture folder that a job file points to; none when it cannot be read. Takes no lock, tells nobody.
std::optional<std::string> job_capture_path(cstr job_file);

// Whether a job file names another place by now, where a colleague has found the pages. The job then stays in
// the list.
bool was_found_elsewhere(cstr job_file, cstr capture_path);
// For a program that has the job open: a colleague whose computer does not see the pages may have taken it
// off the list.
void keep_job_listed(cstr job_file, cstr capture_path);

// What is a job's own, by the capture folder that its job file names. A deletion takes no more than that.
enum class job_extent {
    folder, // that folder, with all in it, and the job file
    file,   // the job file: the folder has another name than the job, or files of others lie in it
    away    // nothing for now: the folder is missing, or holds nothing of a job. Its disk or share may be off
};
job_extent job_extent_of(cstr job_id, cstr capture_path);
// Older versions captured into any folder, also beside other files. A folder without the list of such a job
// is the job's own, whatever lies in it.
bool holds_files_of_others(cstr folder);

// Whether a name from outside may name a template's folder: no path, no "." or "..".
bool is_template_id(cstr id);
// Whether a job could not keep a definition of that name, since it has such a file beside it.
bool is_reserved_template_id(cstr id);
// Its folder, which may not exist; none for a name that is no template id.
std::optional<std::string> job_template_path(cstr templ_id);

// Read and change a configuration among the definition files; a missing one counts as empty. When that fails
// the operator is told `failure`, and the first gives null.
std::shared_ptr<ktl_cfg_t> read_definition_file(cstr dir, cstr name, cstr failure);
[[nodiscard]] int update_definition_file(cstr dir, cstr name, cstr failure,
                                         const std::function<void(ktl_cfg_handle_t root)> &change);

} // namespace ktl

// Other symbols of an existing job file stay.
[[nodiscard]] int tvk_job_write_ktl_job(cstr capture_path, cstr job_file);
[[nodiscard]] int tvk_job_create_job_info_file(cstr job_id, cstr capture_path);

// Set keys of the definition file "job" in `dir`; without that file they do nothing. A text that is none is
// left as it is.
[[nodiscard]] int tvk_job_update_job_file(cstr dir, cstr job_id, cstr name, cstr info);
[[nodiscard]] int tvk_job_update_job_file_indexe(cstr dir, bool job_index_present, bool page_index_present);
// Whether the main window offers the template for quick creation; `file` is "job-local".
[[nodiscard]] int tvk_job_update_job_file_quick_select(cstr dir, cstr file, int value);

// Both make `dst` and copy into it. The second gives 2 when the template cannot be copied.
[[nodiscard]] int tvk_job_copy_files(cstr src, cstr dst);
[[nodiscard]] int ktl_job_copy_template(cstr templ_id, cstr dst);
// Makes the copy of a template in `dst_dir` that of `templ_id`: `store_values` fills its "job-index", and the
// values of its "page-index" move to the new name: those of `previous_id`, else its first group.
[[nodiscard]] int tvk_job_adapt_templ_files(cstr dst_dir, cstr previous_id, cstr templ_id,
                                            const std::function<void(ktl_cfg_t &job_index)> &store_values);
