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
        std::string stamp; // size and time as delivered; empty before that. See also mark_as_known()
    };
    std::vector<file> files;     // which the last command file makes
    std::vector<file> leftovers; // which only earlier ones made
    // Of the images, of the texts, and finalize_ways_elsewhere() in them.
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

// For a file that is not the job's own, such as one that a run has put back when it was paused: the next run
// knows it, although its change is later than the operator's answer.
void mark_as_known(removal_list::file &file);
// Whether it is as it was delivered or marked.
bool is_as_left(const removal_list::file &file);

} // namespace ktl::finalize
