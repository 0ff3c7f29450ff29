#include "finalize/destination.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "finalize/command_file.h"
#include "finalize/job_script.h"
#include "job/job_files.h"

#include <algorithm>
#include <filesystem>
#include <tuple>

namespace {

namespace fs = std::filesystem;

std::vector<std::string> finalize_paths(cstr capture_path) {
    std::vector<std::string> paths{ktl_env_get_global_finalize_path()};
    if (std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(capture_path))
        if (auto index = ktl_cfg_open_read(gen_path({*job_files, "job-index"})); index && !index->error)
            paths.insert(paths.begin(), ktl_cfg_id_get_str(&index->item, "finalize_path", ""));
    std::erase(paths, "");
    return paths;
}

// The builder notes it in the ticket; before that only the job's script tells.
std::string destination_of(const finalize_ticket_t &ticket) {
    if (!ticket.image_path.empty())
        return ticket.image_path;
    std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(ticket.capture_path);
    std::optional<finalize_outputs_t> outputs =
        job_files ? finalize_get_outputs(ticket.capture_path, *job_files) : std::nullopt;
    return outputs ? outputs->image_path.value_or("") : "";
}

// Those that deliver something.
std::vector<finalize_ticket_t> other_jobs(cstr own_jobid) {
    std::vector<finalize_ticket_t> jobs;
    for (finalize_marker marker : {finalize_marker::ticket, finalize_marker::job, finalize_marker::paused})
        for (const std::string &jobid : finalize_marked_jobs(marker)) {
            std::optional<finalize_ticket_t> job = finalize_read_ticket(jobid, marker);
            if (!job || jobid == own_jobid.view() || job->delete_job == FINALIZE_ONLY_DELETE)
                continue;
            job->image_path = destination_of(*job);
            if (!job->image_path.empty())
                jobs.push_back(std::move(*job));
        }
    return jobs;
}

} // namespace

std::string finalize_real_folder(cstr path) {
    std::error_code error;
    fs::path real = fs::weakly_canonical(fs::absolute(tvk_path_to_unix(path), error), error);
    return ((error ? fs::path(path.str()) : real) / "").string();
}

bool finalize_lies_in(cstr folder, cstr outer) {
    const std::string inner = finalize_real_folder(folder), outer_folder = finalize_real_folder(outer);
    if (inner.starts_with(outer_folder))
        return true;
    for (fs::path above = fs::path(inner).parent_path(); above != above.parent_path();
         above = above.parent_path())
        if (tvk_same_file(above.string(), outer_folder))
            return true;
    return false;
}

std::string finalize_path_above(cstr capture_path, cstr destination) {
    for (const std::string &path : finalize_paths(capture_path))
        if (finalize_lies_in(destination, path))
            return path;
    return fs::path(finalize_real_folder(destination)).parent_path().parent_path().string();
}

std::string finalize_missing_path(cstr jobid) {
    const auto ticket = finalize_read_ticket(jobid, finalize_marker::job);
    if (!ticket) // without the home every job would seem to be damaged
        return tvk_exists(KTL_ENV->path_finalize_jobs) ? "" : KTL_ENV->path_finalize_jobs;
    if (ticket->output_complete)
        return "";
    if (ktl::job_extent_of(jobid, ticket->capture_path) == ktl::job_extent::away)
        return ticket->capture_path;
    if (ticket->delete_job == FINALIZE_ONLY_DELETE)
        return "";
    const std::string destination = destination_of(*ticket),
                      path =
                          destination.empty() ? "" : finalize_path_above(ticket->capture_path, destination);
    return tvk_exists(path) ? "" : path;
}

bool finalize_holds_all_books(cstr capture_path, cstr folder) {
    return std::ranges::any_of(finalize_paths(capture_path),
                               [&](const std::string &path) { return finalize_lies_in(path, folder); });
}

std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid) {
    std::vector<finalize_ticket_t> jobs = other_jobs(own_jobid);
    std::erase_if(jobs,
                  [&](const finalize_ticket_t &job) { return !finalize_lies_in(job.image_path, folder); });
    return jobs;
}

std::vector<finalize_ticket_t> finalize_earlier_jobs(const finalize_ticket_t &ticket, cstr folder) {
    std::vector<finalize_ticket_t> jobs = other_jobs(ticket.jobid);
    std::erase_if(jobs, [&](const finalize_ticket_t &job) {
        return (std::tie(job.create_time, job.jobid) > std::tie(ticket.create_time, ticket.jobid)
                && !tvk_exists(ktl::finalize::command_file_path(job.capture_path)))
               || !(finalize_lies_in(job.image_path, folder)
                    || (job.del_dst_dir && finalize_lies_in(folder, job.image_path)));
    });
    return jobs;
}

finalize_contents_t finalize_contents(cstr folder) {
    finalize_contents_t contents;
    std::error_code error;
    for (fs::recursive_directory_iterator
             entry(finalize_real_folder(folder), fs::directory_options::skip_permission_denied, error),
         end;
         !error && entry != end; entry.increment(error)) {
        if (!entry->is_directory(error) || entry->is_symlink(error))
            contents.files++;
        else if (entry.depth() == 0)
            contents.folders.push_back(entry->path().filename());
    }
    std::ranges::sort(contents.folders);
    return contents;
}
