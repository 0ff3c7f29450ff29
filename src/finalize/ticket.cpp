/*
 * Keeps the state of finalize jobs in the names of files in one folder, so that a change of state
 * is a rename. finalize_submit() writes the ticket, finalize_marker_move() carries it on, and the
 * status functions work out a state from the files that exist, by the order of the markers table.
 * The content is a config file with the request, to which finalize_note_in_ticket() adds;
 * finalize_read_ticket() turns it back into a struct. Nothing is cached between calls, so each one
 * looks at the files anew.
 */
#include "finalize/ticket.h"

#include "base/core/file_io.h"
#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "finalize/command_file.h"
#include "finalize/status.h"
#include "job/job_files.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

using enum finalize_marker;

namespace {

// In the order of finalize_marker, which is also that of their precedence.
constexpr struct {
    // The leading dot is the only one in each extension; finalize_file_get_status() counts on that
    // when it cuts at the last dot.
    const char *extension;
    // The 0 of deleted2 makes such a job look as if it had no marker; finalize_all_statuses()
    // replaces it.
    int status;
} markers[] = {
    {".finalize-new", FINALIZE_RUNNING},       {".finalize-job", FINALIZE_RUNNING},
    {".finalize-pause", FINALIZE_PAUSE},       {".finalize-ready", FINALIZE_READY},
    {".finalize-modified", FINALIZE_MODIFIED}, {".finalize-error", FINALIZE_ERROR},
    {".finalize-deleted", FINALIZE_DELETED},   {".finalize-deleted2", 0},
};

// Writes the request only. What is added on the way, such as SafePosition or OutputComplete, is
// left out, so a ticket read from an old marker and submitted again starts without it. Time and
// users are those of the moment, not the ones in the request.
bool write_ticket(const std::string &path, const finalize_ticket_t &request) {
    ktl_cfg_t cfg;
    ktl_cfg_handle_t group = ktl_cfg_get_add_group(&cfg.item, "FinalizeJob");
    ktl_cfg_id_set_str(group, "JobId", request.jobid);
    ktl_cfg_id_set_str(group, "JobCapturePath", request.capture_path);
    ktl_cfg_id_set_str(group, "KtlJobFile", request.ktl_job_file);
    ktl_cfg_id_set_int(group, "FinalizeFlags", request.flags);
    ktl_cfg_id_set_int(group, "FinalizeFlags03", request.selection);
    ktl_cfg_id_set_int(group, "DeleteJob", request.delete_job);
    ktl_cfg_id_set_int(group, "DelDstDir", request.del_dst_dir);
    ktl_cfg_id_set_int(group, "Merge", request.merge);
    ktl_cfg_id_set_int(group, "DeletePrevious", request.delete_previous);
    ktl_cfg_id_set_int(group, "CreateTime", int(std::time(nullptr)));
    ktl_cfg_id_set_str(group, "FinalizeUser", ktl::user_name());
    ktl_cfg_id_set_str(group, "KtlFinalizeUser", modes_get_user());
    ktl_cfg_id_set_int(group, "FinalizeFlags02", 0);
    // Without a folder of images the whole group is left out, and reading then gives empty texts
    // and 0, which stands for nobody having been asked.
    if (const finalize_shown_t &shown = request.shown; !shown.images.empty()) {
        ktl_cfg_id_set_str(group, "ShownPath", shown.images);
        ktl_cfg_id_set_str(group, "ShownTextPath", shown.texts);
        ktl_cfg_id_set_int(group, "ShownFiles", shown.files);
        ktl_cfg_id_set_int64(group, "ShownMoment", shown.images_moment);
        ktl_cfg_id_set_int64(group, "ShownTextMoment", shown.texts_moment);
        ktl_cfg_id_set_int64(group, "ShownTraceMoment", shown.trace_moment);
    }
    return ktl::replace_cfg_file(cfg, path) == 0;
}

} // namespace

// The marker's value is its row in the table, so the enum and the table must keep the same order.
std::string finalize_marker_path(cstr jobid, finalize_marker marker) {
    return KTL_ENV->path_finalize_jobs + '/' + jobid.c_str() + markers[int(marker)].extension;
}

bool finalize_marker_exists(cstr jobid, finalize_marker marker) {
    return tvk_exists(finalize_marker_path(jobid, marker));
}

// Sorts pairs of time and id, so equal times fall back on the order of the ids. The time is that
// of the last write, so a marker changed by finalize_note_in_ticket() counts as new again. A
// folder that cannot be listed gives an empty result, as if no job had the marker.
std::vector<std::string> finalize_marked_jobs(finalize_marker marker) {
    std::string extension = markers[int(marker)].extension;
    std::vector<std::pair<std::filesystem::file_time_type, std::string>> found;
    for (std::string name :
         dir_list(KTL_ENV->path_finalize_jobs, extension).value_or(std::vector<std::string>())) {
        name.resize(name.size() - extension.size());
        // Another program may rename a marker after the folder was listed. The error code keeps
        // that from throwing; the time is then the smallest there is, and the id stays in the
        // result, at the front.
        std::error_code gone;
        if (!name.empty())
            found.emplace_back(std::filesystem::last_write_time(finalize_marker_path(name, marker), gone),
                               name);
    }
    std::ranges::sort(found);
    std::vector<std::string> ids;
    for (auto &[time, id] : found)
        ids.push_back(std::move(id));
    return ids;
}

bool finalize_marker_move(cstr jobid, finalize_marker from, finalize_marker to) {
    std::string path = finalize_marker_path(jobid, from);
    if (tvk_rename(path, finalize_marker_path(jobid, to)) == 0)
        return true;
    LogPrint(1, "finalize: ERROR %d rename >%s< to %s\n", errno, path.c_str(), markers[int(to)].extension);
    return false;
}

void finalize_marker_remove(cstr jobid, std::initializer_list<finalize_marker> which) {
    for (finalize_marker marker : which)
        tvk_unlink(finalize_marker_path(jobid, marker));
}

// The disk is looked at only for a ticket that just deletes. The answer can change once
// OutputComplete is noted and the captures are gone, so whoever needs one folder throughout has to
// keep the first answer.
std::string finalize_run_folder(cstr jobid, const finalize_ticket_t &ticket) {
    return ticket.only_deletes() && ktl::job_extent_of(jobid, ticket.capture_path) != ktl::job_extent::folder
               ? gen_path({KTL_ENV->path_tmp, jobid})
               : ticket.capture_path;
}

// A job without a ready marker, such as one that has failed, is left as it is.
void finalize_mark_modified(cstr jobid) {
    if (finalize_marker_exists(jobid, ready))
        finalize_marker_move(jobid, ready, modified);
}

int finalize_get_status(cstr jobid) {
    return jobid.empty() ? 0 : finalize_file_get_status(finalize_marker_path(jobid, ticket));
}

// Cuts off a known extension, then tries each in turn: /q/a.b.finalize-pause becomes /q/a.b, and
// the dot in the id stays. With both a ready and an error marker the answer is FINALIZE_READY,
// whose row comes first.
int finalize_file_get_status(cstr finalize_file) {
    std::string base = finalize_file.str();
    if (std::ranges::any_of(markers, [&](auto marker) { return base.ends_with(marker.extension); }))
        base.erase(base.rfind('.'));
    for (auto [extension, status] : markers)
        if (tvk_exists(base + extension))
            return status;
    return 0;
}

std::unordered_map<std::string, int> finalize_all_statuses() {
    const auto names = dir_list(KTL_ENV->path_finalize_jobs).value_or(std::vector<std::string>());
    std::unordered_map<std::string, int> statuses;
    // The markers are the outer loop because emplace() keeps the first entry of an id: thus the
    // earlier row wins, as in finalize_file_get_status(). A draft, whose name ends in -tmp,
    // matches no row.
    for (auto [extension, status] : markers)
        for (const std::string &name : names)
            if (name.ends_with(extension))
                statuses.emplace(tvk_del_file_ext(name), status ? status : FINALIZE_FINALIZED_DELETED);
    return statuses;
}

int finalize_active(cstr jobid) {
    return finalize_marker_exists(jobid, ticket) + finalize_marker_exists(jobid, job)
           + finalize_marker_exists(jobid, paused);
}

finalize_ticket_t finalize_read_ticket(ktl_cfg_t &marker) {
    // Asked before, since reading would add the missing keys to a marker that is written again.
    auto has = [&](cstr id) { return ktl_cfg_search_item(&marker.item, id) != nullptr; };
    auto text = [&](cstr id) { return has(id) ? ktl_cfg_id_get_str(&marker.item, id, "") : ""; };
    auto number = [&](cstr id) { return has(id) ? ktl_cfg_id_get_int(&marker.item, id, 0) : 0; };
    auto moment = [&](cstr id) { return has(id) ? ktl_cfg_id_get_int64(&marker.item, id, 0) : 0; };
    std::string job_file = text("FinalizeJob.KtlJobFile");
    // The recorded file is given up only if it is missing and the one built from the id exists;
    // with neither, the recorded path stays.
    if (std::string here = ktl::job_file_path(text("FinalizeJob.JobId"));
        !tvk_exists(job_file) && tvk_exists(here))
        job_file = std::move(here); // the home has moved
    return {.jobid = text("FinalizeJob.JobId"),
            // The operator may have shown where it lies by now.
            .capture_path = ktl::job_capture_path(job_file).value_or(text("FinalizeJob.JobCapturePath")),
            .ktl_job_file = job_file,
            .flags = number("FinalizeJob.FinalizeFlags"),
            .selection = number("FinalizeJob.FinalizeFlags03"),
            .delete_job = number("FinalizeJob.DeleteJob"),
            .del_dst_dir = number("FinalizeJob.DelDstDir"),
            .merge = number("FinalizeJob.Merge"),
            .delete_previous = number("FinalizeJob.DeletePrevious"),
            .create_time = number("FinalizeJob.CreateTime"),
            .user = text("FinalizeJob.FinalizeUser"),
            .ktl_user = text("FinalizeJob.KtlFinalizeUser"),
            .shown = {.images = text("FinalizeJob.ShownPath"),
                      .texts = text("FinalizeJob.ShownTextPath"),
                      .files = number("FinalizeJob.ShownFiles"),
                      .images_moment = moment("FinalizeJob.ShownMoment"),
                      .texts_moment = moment("FinalizeJob.ShownTextMoment"),
                      .trace_moment = moment("FinalizeJob.ShownTraceMoment")},
            .image_path = text(FINALIZE_KEY_IMAGE_PATH),
            .image_folder = text(FINALIZE_KEY_IMAGE_FOLDER),
            .machine = text(FINALIZE_KEY_MACHINE),
            .safe_position = number(FINALIZE_KEY_SAFE_POSITION),
            .output_complete = number(FINALIZE_KEY_OUTPUT_COMPLETE),
            .outcome = number(FINALIZE_KEY_OUTCOME),
            .leftovers = number(FINALIZE_KEY_LEFTOVERS),
            .uploads = number(FINALIZE_KEY_UPLOADS),
            .gone = number(FINALIZE_KEY_GONE)};
}

bool finalize_note_in_ticket(cstr jobid, finalize_notes_t notes) {
    std::shared_ptr<ktl_cfg_t> marker = ktl_cfg_open(finalize_marker_path(jobid, job), 0);
    if (!marker)
        return false;
    // The changes stay in memory until the write at the end, so a key that cannot be set leaves
    // the file as it was. A value that is not a string is stored as a number.
    for (const auto &[key, value] : notes) {
        const bool is_text = std::holds_alternative<std::string>(value);
        if (ktl_cfg_id_set(&marker->item, key, is_text ? KTL_CFG_TYP_STRING : KTL_CFG_TYP_INT, value) != 0)
            return false;
    }
    return ktl_cfg_write(marker.get()) == 0;
}

std::optional<finalize_ticket_t> finalize_read_ticket(cstr jobid, finalize_marker marker) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(finalize_marker_path(jobid, marker));
    return cfg && !cfg->error ? std::optional(finalize_read_ticket(*cfg)) : std::nullopt;
}

finalize_submitted finalize_submit(const finalize_ticket_t &request) {
    const std::string &id = request.jobid;
    if (finalize_marker_exists(id, ticket) || finalize_marker_exists(id, job))
        return finalize_submitted::already_queued;
    // Written under a name that is no marker and renamed at the end, so that a program looking for
    // tickets finds this one complete or not at all.
    std::string path = finalize_marker_path(id, ticket), draft = path + "-tmp";
    if (!write_ticket(draft, request))
        return finalize_submitted::not_written;
    // Before the ticket shows: the queue of another program may start on it at once.
    finalize_marker_remove(id, {ready, error, modified, deleted});
    tvk_unlink(ktl::finalize::command_file_path(request.capture_path));
    if (tvk_rename(draft, path) != 0) {
        tvk_unlink(draft);
        return finalize_submitted::not_renamed;
    }
    ktl::sync_folder(path);
    return finalize_submitted::queued;
}
