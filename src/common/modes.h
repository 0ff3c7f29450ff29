// Who works at this workstation: the current user and the mode, the mask of bits that rights are given to.
// Any thread may ask.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <string>

enum : int { // numbers of the mode bits; 3 to 31 are free for other classes of users
    MODES_STORAGE_SUPERVISOR = 0,
    MODES_STORAGE_OFFICER = 1,
    MODES_STORAGE_OPERATOR = 2,
    MODES_STORAGE_LAST = 32
};

mask_t modes_get_mode();
mask_t modes_get_prev_mode();
// The mode until now becomes the previous one.
void modes_set_mode(mask_t mode);

// "None" as long as nobody is logged in.
std::string modes_get_user();
// None stands for the account that the program runs under.
void modes_set_user(cstr user);
