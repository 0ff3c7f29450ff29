// The pages of a job that one run works on.
#pragma once

#include "finalize/job_log.h"
#include "img-list/img_list.h"

namespace ktl::finalize {

inline constexpr const char *selection_list_name = "file-list-dup";

struct selection_t {
    std::unique_ptr<file_list_t> list; // beside the job's own, and marked as being finalized
    img_list_head_t head;
    std::vector<img_list_page_t> pages;
    int images = 0;                // the pages that were asked for
    int scans = 0;                 // those that hold an image
    std::vector<std::string> book; // the ids of all pages of the job
};

// Keeps other programs out of the job, whose new pages would be left out or deleted. Throws a failure when
// one has it open.
std::unique_ptr<tvk_lock_t> lock_job(cstr capture_path, const job_log &log);

// Copies the pages that a ticket's selection names into a list of their own. Throws a failure.
selection_t select_pages(cstr capture_path, int selection, const job_log &log);

// Whether `selected` holds every image that the job has now, in its present version.
bool covers_job(file_list_t &selected, cstr capture_path);

} // namespace ktl::finalize
