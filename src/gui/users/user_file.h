// The users of the workstation as their file keeps them, and the rules for passwords. Free of GTK.
#pragma once

#include "cfg/ktl_cfg.h"

enum : mask_t { USER_SUPERVISOR = 1, USER_OFFICER = 2, USER_OPERATOR = 4 };

struct user_t {
    std::string name;
    mask_t mode = USER_OPERATOR;
    int enabled = 1;
    std::string passwd; // the hash; empty for none
    bool operator==(const user_t &) const = default;
};

// In the order of the file. What a user lacks is taken from `otherwise`, and added to the file in memory.
std::vector<user_t> user_file_read(ktl_cfg_t &file, const user_t &otherwise);
// In memory: a new user, or in place of the one of that name. A name may hold dots.
void user_file_put(ktl_cfg_t &file, const user_t &user);
void user_file_remove(ktl_cfg_t &file, cstr name);
// The same for what a dialog has shown and changed: none is a user who is not there. False, and nothing
// changes, when somebody else has done something to that user meanwhile that does not go with it.
bool user_file_change(ktl_cfg_t &file, const std::optional<user_t> &shown,
                      const std::optional<user_t> &changed);

// Who may log in: nobody when the file cannot be read.
std::vector<user_t> user_file_enabled(cstr path);
// The same, but a missing file is made with the one user "SuperVisor", who needs no password: that is the way
// back after a lock-out.
std::vector<user_t> user_file_login_candidates(cstr path);

// Whether anybody could still manage the users.
bool has_enabled_supervisor(const std::vector<user_t> &users);

std::string user_password_hash(cstr password);
// Anything is right for a user without one.
bool user_password_matches(const user_t &user, cstr typed);
// Why a new password, typed twice, is refused, for the operator; null when it is fine or both are empty.
const char *user_password_problem(const std::string &first, const std::string &second);
