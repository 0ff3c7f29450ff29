// What lies in the destination when the operator is asked, and what his answers mean later for each file that
// the job is to write.
#pragma once

#include "finalize/job_log.h"
#include "finalize/removal_list.h"
#include "finalize/ticket.h"

// When a file or folder has come or was last changed, by the clock of its disk in nanoseconds; 0 for none.
std::int64_t finalize_change_time(cstr path);
// The time in a folder now, by the same clock. 1 without the folder: all that is there later has come since.
// 0 where no file can be made.
std::int64_t finalize_moment(cstr folder);

struct finalize_contents_t {
    int files = 0;                    // at any depth
    std::int64_t newest = 0;          // finalize_change_time() of the last that has come or changed by now
    std::string newest_file;          // its path
    std::vector<std::string> folders; // the names of those that lie directly in it
};
finalize_contents_t finalize_contents(cstr folder);

namespace ktl::finalize {

class answers {
public:
    answers() = default;
    // The paths are those that the job's script names now.
    answers(const finalize_ticket_t &ticket, cstr images, cstr texts, cstr trace_log);

    bool must_be_new(const std::string &file) const { return ticket_.must_be_new(is_text(file)); }
    // Whether a file that may be replaced has come or changed since the question, and is not as a run of this
    // job has left it.
    bool has_changed(const removal_list::file &output) const;
    // Fail when one has. The second is for all that lies in the folder of the images.
    void check(const removal_list &outputs, const job_log &log) const;
    void check_folder(const job_log &log) const;

private:
    bool is_text(const std::string &file) const;
    [[noreturn]] static void fail(const std::string &file, const job_log &log);

    finalize_ticket_t ticket_;
    std::string images_, texts_, trace_log_;
};

} // namespace ktl::finalize
