// The operator's options file: a list of words that switch a few behaviours on without any dialog.
//
// It is .ktl_options in the home folder, else in /tmp. Whatever cannot be read counts as an empty file.
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <vector>

struct option_t {
    int parBoxActive = 0;      // open the parameter window with a job
    int getParFromScanner = 0; // recorded only
    int getParFromInfo = 0;    // recorded only
    int allwaysReady = 0;      // begin as supervisor under the account's name
    int abbyy_finereader = 0;  // recorded only
};
extern option_t option;

// 1 when the file, read anew, holds the word.
int checkOption(cstr word);
// Fills `option`; the word DbgPrintf switches debug lines on.
void init_default_option();

namespace ktl {

// The words of one options file. In a folder that every account can write only a regular file counts that
// belongs to this user or root and that nobody else can change.
std::vector<std::string> read_options(cstr file, bool in_shared_folder);

} // namespace ktl
