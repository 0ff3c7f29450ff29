/*
 * Writes a job's log into its capture folder and turns fatal errors into exceptions. Once open has
 * succeeded, line and fail write through the same log object, even after continue_in has switched
 * it to another file.
 */
#include "finalize/job_log.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_env.h"

namespace ktl::finalize {

bool job_log::open(cstr capture_path, cstr name, unsigned long flags) {
    std::string folder = gen_path({capture_path, "log"});
    if (cre_dir(nullptr, folder) == 0)
        log_ = tvk_log_open(gen_path({folder, name}), KTL_ENV->version, flags);
    return log_ != nullptr;
}

void job_log::continue_in(cstr folder) {
    if (!log_)
        return;
    std::string file = gen_path({folder, tvk_split_file_part(log_->file)});
    // The copy is opened before the old stream is closed, so when that fails, logging goes on in
    // the old file.
    if (std::FILE *stream = tvk_fopen(file, "a")) {
        std::fclose(std::exchange(log_->fp, stream));
        log_->file = file;
    }
}

void job_log::line(const char *format, ...) const {
    va_list args;
    va_start(args, format);
    tvk_log_print(get(), "%s\n", vformat(format, args).c_str());
    va_end(args);
}

void job_log::fail(int code, const char *format, ...) const {
    va_list args;
    va_start(args, format);
    std::string reason = vformat(format, args);
    va_end(args);
    line("%s", reason.c_str());
    throw failure{code};
}

} // namespace ktl::finalize
