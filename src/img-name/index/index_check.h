// What keeps a job's script sound while an operator edits it: the check of a new name, and a trial
// compilation.
#pragma once

#include "img-name/index/index_list.h"

enum : int {
    INDEX_NAME_OK = 0, // or empty
    INDEX_NAME_DEFINED = 1,
    INDEX_NAME_RESERVED = 2,
    INDEX_NAME_ILLEGAL_CHAR = 3,
    INDEX_NAME_JOB_COUNTER = 4
};

struct index_name_check_t {
    std::string name; // as it would be stored
    int error = INDEX_NAME_OK;
    char illegal_char = 0;

    // For the operator; empty for INDEX_NAME_OK.
    std::string text() const;
};
// Of a typed name for a new variable or function. `list` may be null.
index_name_check_t index_check_name(cstr typed, const index_list_t *list,
                                    const std::vector<std::string> &job_counters = {});

// What the compiler objects to in the script of a complete index list, a line each; empty when nothing.
std::string index_check_script(index_list_t list);
