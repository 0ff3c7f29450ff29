// The rows of the finalize queue, and the file in which they outlast the program.
#pragma once

#include "finalize/status.h"
#include "finalize/ticket.h"

#include <optional>
#include <string>
#include <vector>

struct finalize_row_t {
    std::string jobid;
    int rank = 0; // in the queue, from 1; 0 when it has ended
    int status = FINALIZE_WAIT;
    int action = 0; // the worker's last phase, as its report code
    int create_time = 0;
    std::string capture_path, image_path;
    int progress = 0;      // percent
    int result = 0;        // of one that has failed; 0 where only its log tells
    int leftovers = 0;     // files of its earlier runs that are still beside those of the last
    int uploads = 0;       // its files may yet fail to reach their server
    int gone = 0;          // a file has vanished since it was delivered
    std::string waits_for; // the path that a waiting job misses, or FINALIZE_NO_ANSWER
    std::string failed_at; // the place of the queue then
    // Not kept
    std::string image_total; // the progress in pages, as "7/120"

    bool operator==(const finalize_row_t &) const = default;
};

inline constexpr const char *FINALIZE_NO_ANSWER = "?"; // the server of its pages or finalize path is silent

finalize_row_t finalize_row_of(cstr jobid, const finalize_ticket_t &request);
// Why a job has failed or cannot start, for the operator. With the place of the queue, if one is given, or
// that where it has failed, if the queue has gone elsewhere since.
std::string finalize_reason(const finalize_row_t &row, const std::string &place = "");
// Those that have failed or cannot start, until somebody removes or repeats them.
std::vector<finalize_row_t> finalize_troubled(std::vector<finalize_row_t> rows);
// What he has to know of one that has ended well; empty as a rule.
std::string finalize_remark(const finalize_row_t &row);

// None when the file is damaged; a missing one has no rows.
std::optional<std::vector<finalize_row_t>> finalize_read_job_list();
// The same as another program sees it, which has not loaded the queue: with the running job, with the states
// that the markers tell, and with the jobs that nobody has picked up yet.
std::vector<finalize_row_t> finalize_watch_job_list();
// A running job is written as waiting. On failure the file stays as it was.
[[nodiscard]] bool finalize_write_job_list(const std::vector<finalize_row_t> &rows);

// The log that tells about the job's end; empty while it has not ended.
std::string finalize_log_path(const finalize_row_t &row);
