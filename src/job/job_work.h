// A definition is never edited where it lies. It is copied into a working folder, and that folder takes its
// place as a whole.
//
// Every call that gives a code gives 0, or 1 after it has told the operator.
#pragma once

#include "base/core/file_io.h"
#include "base/core/flags.h"
#include "job/job_files.h"

namespace ktl {

// Nobody else works in it as long as this object lives.
class work_folder {
public:
    enum class kind {
        shared, // the environment's temporary job folder, unless that is taken
        own     // one that is removed afterwards
    };

    explicit work_folder(kind wanted);
    ~work_folder();
    work_folder(const work_folder &) = delete;

    const std::string &path() const { return path_; }
    // Makes it an empty folder; false when that fails.
    [[nodiscard]] bool clear() const;

private:
    std::string path_;
    unique_fd lock_; // on the shared one
};

// Makes `dst` a copy of `src`, which `adapt` may change before anybody sees it. When anything fails, and when
// it is stopped or the program is killed, `dst` is as it was. False then; the operator is not told.
[[nodiscard]] bool replace_folder(cstr src, cstr dst, const std::function<bool(cstr copy)> &adapt = {},
                                  const stop_flag *stop = nullptr);

// Makes the definition in `dir` the active one of a capture folder, and its finalize path below that of the
// set-up.
[[nodiscard]] int store_definition(cstr dir, cstr capture_path, cstr templ_id);

// Writes what belongs to this one job into its copy of the definition.
using job_identifier = std::function<int(cstr job_id, cstr definition)>;
// Makes a job of the definition in `dir`, which stays as it is, below `capture_root`. None, the
// operator is told, and nothing of the job is left, when a step fails.
std::optional<job_place> create_job(cstr dir, cstr templ_id, cstr capture_root,
                                    const job_identifier &identify);

} // namespace ktl
