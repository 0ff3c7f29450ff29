// What the operator's answers mean for each file that a job is to write.
#pragma once

#include "finalize/job_log.h"
#include "finalize/removal_list.h"
#include "finalize/ticket.h"

namespace ktl::finalize {

class answers {
public:
    answers() = default;
    // The paths are those that the job's script names now.
    answers(const finalize_ticket_t &ticket, cstr images, cstr texts, cstr trace_log);

    bool must_be_new(const std::string &file) const { return ticket_.must_be_new(is_text(file)); }
    // Fail when a file that may be replaced has come or changed since the question, and is not as this job
    // has delivered it. The second is for all that lies in the folder of the images.
    void check(const removal_list &outputs, const job_log &log) const;
    void check_folder(const job_log &log) const;

private:
    bool is_text(const std::string &file) const;
    [[noreturn]] static void fail(const std::string &file, const job_log &log);

    finalize_ticket_t ticket_;
    std::string images_, texts_, trace_log_;
};

} // namespace ktl::finalize
