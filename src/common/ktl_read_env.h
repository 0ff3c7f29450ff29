// The start of every program: finds its folders and makes them, opens its log, and gathers all of that in its
// environment.
#pragma once

#include "common/ktl_env.h"

// What a program may set before.
extern int StartRemoteCtrlServer;       // 1: other programs can control this one
extern std::string ktl_env_script_name; // of the script that it runs

// Marker files beside "bin" tell that an installation carries its data with it, on a stick for example. Sets
// the places that they fix, as ktl_read_env does. True when the root of the program is among them.
bool ktl_read_markers();

// Once a process, on the main thread, before any window. `version` stands in the log, whose file the symbol
// `log_id` names; without it none is opened. With `check_first` a new user is led through the set-up. When a
// folder cannot be used the user is told and the program ends, with status 0.
//
// Programs may start together, and nothing that a user changed is lost.
std::unique_ptr<ktl_env_t> ktl_read_env(cstr version, cstr log_id, bool check_first, bool log_stdout);
