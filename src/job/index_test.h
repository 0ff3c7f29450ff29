// A dry run of a job's script over a few imagined pages: the names and texts that finalize would give them.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>

struct index_test_t {
    std::optional<std::string> compile_error; // the compiler's lines; nothing else is filled then

    std::string image_path, image_names, mpage_names; // the names are whole paths, a line each

    bool trace_on = false;     // the job writes a trace log
    bool active_trace = false; // it has a name for one, so that its text can be shown
    std::string trace_file, trace;

    bool text_on = false, active_text = false;
    std::string text_path, texts; // each file's path, then its contents

    std::optional<std::string> double_name; // the first path that two files would have,
    std::string double_for;                 // and the extension of the scans that it takes; empty for any
};

// Runs the "num-script" in `dir`, with the values of the two index forms there. What fails is told on
// standard output and gives a placeholder. Changes a switch of `global_prop` meanwhile, so it is for the main
// thread.
index_test_t job_index_test(cstr dir);
