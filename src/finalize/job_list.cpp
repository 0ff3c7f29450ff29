/*
 * Stores the rows of the finalize queue in one config file and words their state for the operator.
 * Reading puts the rows in order and writing replaces the whole file. A running job is stored as
 * waiting, so finalize_watch_job_list() works out what is running from the live statuses and adds
 * the tickets not yet taken into the list, without writing anything. The functions for remarks and
 * reasons only look at a row's fields.
 */
#include "finalize/job_list.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "finalize/queue_owner.h"
#include "finalize/worker.h"

#include <algorithm>

namespace {

std::string job_list_path() {
    return gen_path({KTL_ENV->path_finalize_jobs, "job-list"});
}

// A missing key gives 0 or "", which is what write_row() relies on when it leaves keys out.
finalize_row_t read_row(ktl_cfg_handle_t group) {
    finalize_row_t row{.jobid = ktl_cfg_id_get_str(group, "JobId", ""),
                       .rank = ktl_cfg_id_get_int(group, "Rank", 0),
                       .status = ktl_cfg_id_get_int(group, "Status", 0),
                       .action = ktl_cfg_id_get_int(group, "action_id", 0),
                       .create_time = ktl_cfg_id_get_int(group, "create_time", 0),
                       .capture_path = ktl_cfg_id_get_str(group, "capture_path", ""),
                       .image_path = tvk_path_to_unix(ktl_cfg_id_get_str(group, "image_path", "")),
                       .progress = ktl_cfg_id_get_int(group, "ProgressCreate", 0),
                       .result = ktl_cfg_id_get_int(group, "result", 0),
                       .leftovers = ktl_cfg_id_get_int(group, "leftovers", 0),
                       .uploads = ktl_cfg_id_get_int(group, "uploads", 0),
                       .gone = ktl_cfg_id_get_int(group, "gone", 0),
                       .waits_for = ktl_cfg_id_get_str(group, "waits_for", ""),
                       .failed_at = ktl_cfg_id_get_str(group, "failed_at", "")};
    // The file cannot tell whether a job still runs, so a row without a status and one stored as
    // running both start as waiting.
    if (row.status == 0 || row.status == FINALIZE_RUNNING)
        row.status = FINALIZE_WAIT;
    // FINALIZE_ENDED is a mask of several states. Rank 0 means not queued, and
    // finalize_watch_job_list() counts only ranks above 0.
    if (row.status & FINALIZE_ENDED)
        row.rank = 0;
    if (row.status & (FINALIZE_DELETED | FINALIZE_FINALIZED_DELETED))
        row.progress = 100;
    return row;
}

void write_row(ktl_cfg_handle_t list, const finalize_row_t &row) {
    ktl_cfg_handle_t group = ktl_cfg_add_child(list, "JobId" + row.jobid, KTL_CFG_TYP_GROUP);
    ktl_cfg_id_set_int(group, "Rank", row.rank);
    ktl_cfg_id_set_int(group, "ProgressCreate", row.progress);
    ktl_cfg_id_set_int(group, "create_time", row.create_time);
    ktl_cfg_id_set_int(group, "action_id", row.action);
    ktl_cfg_id_set_str(group, "JobId", row.jobid);
    ktl_cfg_id_set_str(group, "capture_path", row.capture_path);
    ktl_cfg_id_set_str(group, "image_path", row.image_path);
    ktl_cfg_id_set_int(group, "Status", row.status == FINALIZE_RUNNING ? FINALIZE_WAIT : row.status);
    // Zeros are left out, as are the empty texts below; read_row() brings both back as defaults.
    for (auto [key, number] : {std::pair("result", row.result),
                               {"leftovers", row.leftovers},
                               {"uploads", row.uploads},
                               {"gone", row.gone}})
        if (number)
            ktl_cfg_id_set_int(group, key, number);
    if (!row.waits_for.empty())
        ktl_cfg_id_set_str(group, "waits_for", row.waits_for);
    if (!row.failed_at.empty())
        ktl_cfg_id_set_str(group, "failed_at", row.failed_at);
}

// The order decides which reason is shown: what the job waits for now goes before how it ended.
std::string reason_alone(const finalize_row_t &row) {
    // This value is a marker and not a path, so it has to be caught before the text that names
    // waits_for as a missing path.
    if (row.waits_for == FINALIZE_NO_ANSWER)
        return lingo_get_string("finalize", "The server of its pages or finalize path does not answer.");
    // Without the first test a row in which both fields are empty would be reported as lacking its
    // captures.
    if (!row.waits_for.empty() && row.waits_for == row.capture_path)
        return finalize_err_str(FINALIZE_ERR_NO_CAPTURES);
    if (!row.waits_for.empty())
        return lingo_sym_get_str(
            {{"PATH", row.waits_for}}, "finalize",
            "The finalize path %PATH% is missing. Is its disk or network share connected?");
    if (row.status == FINALIZE_ABORTED)
        return finalize_get_status_str(row.status);
    // These three results name no closer cause, so they go on to the general text that points to
    // the log.
    if (row.result != FINALIZE_OK && row.result != FINALIZE_ERR_PROGRAM_FAILED
        && row.result != FINALIZE_ERR_OUTSIDE_PROGRAM)
        return finalize_err_str(row.result);
    return std::string(finalize_err_str(FINALIZE_ERR_OUTSIDE_PROGRAM)) + ". "
           + lingo_get_string("finalize", "Its log tells why. Is there room on the destination's disk?");
}

} // namespace

// Sets no rank: the place in the queue depends on the other rows, so the caller has to give it.
finalize_row_t finalize_row_of(cstr jobid, const finalize_ticket_t &request) {
    return {.jobid = jobid.str(),
            .create_time = request.create_time,
            .capture_path = request.capture_path,
            .image_path = tvk_path_to_unix(request.image_path),
            .leftovers = request.leftovers,
            .uploads = request.uploads,
            .gone = request.gone};
}

// Gives one remark at most, the weightiest first. With gone = 1 and leftovers = 3 only the missing
// file is mentioned. A single leftover has a sentence of its own, and with all three at 0 the text
// is empty.
std::string finalize_remark(const finalize_row_t &row) {
    if (row.gone) // first: that page may be in the job only
        return lingo_get_string("finalize", "A delivered file has gone. The log names it");
    if (row.uploads)
        return lingo_get_string("finalize",
                                "Its files are uploaded later. Delete the job once they are on the server");
    if (row.leftovers == 1)
        return lingo_get_string("finalize", "1 file of an earlier run is still there");
    return row.leftovers ? lingo_sym_get_str({{"FILES", std::to_string(row.leftovers)}}, "finalize",
                                             "%FILES% files of an earlier run are still there")
                         : "";
}

// Puts the place in front of the reason, as in "hostA: ...". The case of no access returns early,
// since its sentence already names the host.
std::string finalize_reason(const finalize_row_t &row, const std::string &place) {
    if (row.result == FINALIZE_ERR_NO_ACCESS)
        return lingo_sym_get_str({{"HOST", row.failed_at}, {"PATH", row.image_path}}, "finalize",
                                 "%HOST% may not write to the folder %PATH%");
    // If the job failed somewhere other than where the queue is now, that place is named instead
    // of the caller's. With failed_at "hostA" and the queue on "hostB" the text starts with
    // "hostA: "; if both are the same, the caller's place is used, and an empty one adds no
    // prefix.
    const bool has_moved = !row.failed_at.empty() && row.failed_at != finalize_queue_place();
    const std::string &where = has_moved ? row.failed_at : place;
    return (where.empty() ? "" : where + ": ") + reason_alone(row);
}

std::vector<finalize_row_t> finalize_troubled(std::vector<finalize_row_t> rows) {
    std::erase_if(rows, [](const finalize_row_t &row) {
        return row.status != FINALIZE_ERROR && row.waits_for.empty();
    });
    return rows;
}

// A list that does not exist yet is an empty one, but a list that cannot be read gives no value.
// Callers can so tell a new queue from a damaged file.
std::optional<std::vector<finalize_row_t>> finalize_read_job_list() {
    std::vector<finalize_row_t> rows;
    if (!tvk_exists(job_list_path()))
        return rows;
    std::shared_ptr<ktl_cfg_t> list = ktl_cfg_open_read(job_list_path());
    if (!list || list->error)
        return std::nullopt;
    ktl_cfg_group_foreach(&list->item, "JobList", [&](ktl_cfg_handle_t group) {
        // The id names the folder that goes when the row is removed.
        finalize_row_t row = read_row(group);
        // The first test refuses an empty id and those made of dots only, such as "..", the second
        // any with a "/". As part of a path they would lead to a folder other than the job's own.
        if (row.jobid.find_first_not_of('.') != row.jobid.npos && row.jobid.find('/') == row.jobid.npos)
            rows.push_back(std::move(row));
        else
            LogPrint(1, "read_job_group_foreach: WARNING: id null\n");
    });
    return rows;
}

std::vector<finalize_row_t> finalize_watch_job_list() {
    // An unreadable list is shown as an empty one here, so tickets still appear.
    std::vector<finalize_row_t> rows = finalize_read_job_list().value_or(std::vector<finalize_row_t>());
    const std::unordered_map<std::string, int> states = finalize_all_statuses();
    for (finalize_row_t &row : rows) {
        const auto state = states.find(row.jobid);
        // A live status replaces the stored one, except for FINALIZE_RUNNING. Running is worked
        // out from the row instead: it waits, has an action and lacks nothing.
        if (state != states.end() && state->second != FINALIZE_RUNNING)
            row.status = state->second;
        else if (row.status == FINALIZE_WAIT && row.action
                 && row.waits_for.empty()) // only a job that has been started has one
            row.status = FINALIZE_RUNNING;
        // read_row() did this for the stored status, but the live one may have ended the job
        // since.
        if (row.status & FINALIZE_ENDED)
            row.rank = 0;
    }
    for (const std::string &jobid : finalize_marked_jobs(finalize_marker::ticket))
        if (const auto request = finalize_read_ticket(jobid, finalize_marker::ticket)) {
            // A job that is handed over again may still have a row from its earlier run. It goes
            // first, so that the job is neither listed nor counted twice.
            std::erase_if(rows, [&](const finalize_row_t &row) { return row.jobid == jobid; });
            const auto queued =
                std::ranges::count_if(rows, [](const finalize_row_t &row) { return row.rank > 0; });
            rows.push_back(finalize_row_of(jobid, *request));
            // The ticket goes to the end of the queue. With ranks 1, 2 and 0 in the list two rows
            // are queued, so it gets 3; the next ticket counts this row too and gets 4.
            rows.back().rank = int(queued) + 1;
        }
    return rows;
}

// The former file is copied first, as the replacement would leave nothing to go back to. A failed
// copy is only logged; the result tells whether the new list was put in place.
bool finalize_write_job_list(const std::vector<finalize_row_t> &rows) {
    const std::string path = job_list_path();
    if (tvk_exists(path) && tvk_copy_file(path, gen_path({KTL_ENV->path_tmp, "job-list-undo"}), COPY_LAZY))
        LogPrint(1, "tvk_finalize_write_jobs: WARNING no undo file\n");
    // The list is built from nothing, so rows that are not passed in and keys that write_row()
    // does not know are gone afterwards.
    ktl_cfg_t list;
    ktl_cfg_handle_t group = ktl_cfg_get_add_group(&list.item, "JobList");
    for (const finalize_row_t &row : rows)
        write_row(group, row);
    return ktl::replace_cfg_file(list, path) == 0;
}

// The log of a deleted job is looked for under path_tmp by its id, so this case comes before the
// test that needs a capture path.
std::string finalize_log_path(const finalize_row_t &row) {
    if (row.status & (FINALIZE_DELETED | FINALIZE_FINALIZED_DELETED))
        return gen_path({KTL_ENV->path_tmp, row.jobid, "log", "exec.log"});
    // A job that has not ended, or has no capture path, gives an empty string, which callers must
    // take as no log.
    if (!(row.status & FINALIZE_ENDED) || row.capture_path.empty())
        return "";
    return gen_path(
        {row.capture_path, "log", row.action == FINALIZE_REPORT_EXEC ? "exec.log" : "create.log"});
}
