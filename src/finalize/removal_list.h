// What a job has delivered, as the statements that delete it again: the removal list in its log folder.
//
// The builder writes it before a run, and the run adds to each file its size and time, by which the job tells
// later whether the file is still its own.
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <vector>

namespace ktl::finalize {

struct removal_list {
    struct file {
        std::string path;
        std::string stamp; // size and time as delivered; empty before that
    };
    std::vector<file> files;     // which the last command file makes
    std::vector<file> leftovers; // which only earlier ones made
    std::vector<std::string> folders;

    std::string statements() const;
};

std::string removal_list_path(cstr capture_path);
// Ends at the first thing in it that cannot be read.
removal_list read_removal_list(cstr capture_path);

// Of a file as it is now; empty when it is missing.
std::string file_stamp(cstr path);
// False also for a file without a stamp.
bool is_as_delivered(const removal_list::file &file);

} // namespace ktl::finalize
