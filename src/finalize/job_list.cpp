#include "finalize/job_list.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "finalize/ticket.h"
#include "finalize/worker.h"

namespace {

std::string job_list_path() {
    return gen_path({KTL_ENV->path_finalize_jobs, "job-list"});
}

finalize_row_t read_row(ktl_cfg_handle_t group) {
    finalize_row_t row{.jobid = ktl_cfg_id_get_str(group, "JobId", ""),
                       .rank = ktl_cfg_id_get_int(group, "Rank", 0),
                       .status = ktl_cfg_id_get_int(group, "Status", 0),
                       .action = ktl_cfg_id_get_int(group, "action_id", 0),
                       .create_time = ktl_cfg_id_get_int(group, "create_time", 0),
                       .capture_path = ktl_cfg_id_get_str(group, "capture_path", ""),
                       .image_path = tvk_path_to_unix(ktl_cfg_id_get_str(group, "image_path", "")),
                       .progress = ktl_cfg_id_get_int(group, "ProgressCreate", 0)};
    if (row.status == 0 || row.status == FINALIZE_RUNNING)
        row.status = FINALIZE_WAIT;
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
}

} // namespace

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
        if (row.jobid.find_first_not_of('.') != row.jobid.npos && row.jobid.find('/') == row.jobid.npos)
            rows.push_back(std::move(row));
        else
            LogPrint(1, "read_job_group_foreach: WARNING: id null\n");
    });
    return rows;
}

std::vector<finalize_row_t> finalize_watch_job_list() {
    std::vector<finalize_row_t> rows = finalize_read_job_list().value_or(std::vector<finalize_row_t>());
    const std::unordered_map<std::string, int> states = finalize_all_statuses();
    for (finalize_row_t &row : rows) {
        const auto state = states.find(row.jobid);
        if (state != states.end() && state->second != FINALIZE_RUNNING)
            row.status = state->second;
        else if (row.status == FINALIZE_WAIT && row.action) // only a job that has been started has one
            row.status = FINALIZE_RUNNING;
        if (row.status & FINALIZE_ENDED)
            row.rank = 0;
    }
    return rows;
}

bool finalize_write_job_list(const std::vector<finalize_row_t> &rows) {
    std::string path = job_list_path(), draft = path + "-tmp";
    if (tvk_exists(path) && tvk_copy_file(path, gen_path({KTL_ENV->path_tmp, "job-list-undo"}), COPY_LAZY))
        LogPrint(1, "tvk_finalize_write_jobs: WARNING no undo file\n");
    // Under another name, since a configuration refuses to replace a damaged file.
    tvk_unlink(draft);
    std::shared_ptr<ktl_cfg_t> list = ktl_cfg_new(draft, 0);
    ktl_cfg_handle_t group = ktl_cfg_get_add_group(&list->item, "JobList");
    for (const finalize_row_t &row : rows)
        write_row(group, row);
    if (ktl_cfg_write(list.get()) == 0 && tvk_rename(draft, path) == 0)
        return true;
    tvk_unlink(draft);
    return false;
}

std::string finalize_log_path(const finalize_row_t &row) {
    if (row.status & (FINALIZE_DELETED | FINALIZE_FINALIZED_DELETED))
        return gen_path({KTL_ENV->path_tmp, row.jobid, "log", "exec.log"});
    if (!(row.status & FINALIZE_ENDED) || row.capture_path.empty())
        return "";
    return gen_path(
        {row.capture_path, "log", row.action == FINALIZE_REPORT_EXEC ? "exec.log" : "create.log"});
}
