// The rows of the finalize queue, and the file in which they outlast the program.
#pragma once

#include "finalize/status.h"

#include <optional>
#include <string>
#include <vector>

struct finalize_row_t {
    std::string jobid;
    int rank = 0; // its place in the queue, from 1; 0 when it has ended
    int status = FINALIZE_WAIT;
    int action = 0; // the worker's last phase, as its report code
    int create_time = 0;
    std::string capture_path, image_path;
    int progress = 0; // percent
    // Not kept
    std::string image_total; // the same in pages, as "7/120"
    std::string waits_for;   // why a waiting job cannot start, for the operator

    bool operator==(const finalize_row_t &) const = default;
};

// None when the file is damaged; a missing one has no rows.
std::optional<std::vector<finalize_row_t>> finalize_read_job_list();
// The same as another program sees it, which has not loaded the queue: with the running job, and with the
// states that the markers tell.
std::vector<finalize_row_t> finalize_watch_job_list();
// A running job is written as waiting. On failure the file stays as it was.
[[nodiscard]] bool finalize_write_job_list(const std::vector<finalize_row_t> &rows);

// The log that tells about the job's end; empty while it has not ended.
std::string finalize_log_path(const finalize_row_t &row);
