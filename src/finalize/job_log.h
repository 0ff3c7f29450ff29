// The log of one build or run in the job's capture folder, and the way both give up.
#pragma once

#include "base/core/log.h"

namespace ktl::finalize {

// Ends a build or a run with a result of status.h. The reason is in the log already.
struct failure {
    int code;
};

class job_log {
public:
    // capture/log/name; the log before it is kept. Without success nothing is logged.
    bool open(cstr capture_path, cstr name, unsigned long flags);
    // Goes on at the end of a copy of the log in another folder.
    void continue_in(cstr folder);
    void close() { log_.reset(); }
    tvk_log_t *get() const { return log_.get(); }

    // One line; the line feed is added.
    [[gnu::format(printf, 2, 3)]] void line(const char *format, ...) const;
    // The same, and throws a failure.
    [[noreturn, gnu::format(printf, 3, 4)]] void fail(int code, const char *format, ...) const;

private:
    std::unique_ptr<tvk_log_t> log_;
};

} // namespace ktl::finalize
