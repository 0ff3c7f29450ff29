// What the signals of the table do, in words.
#pragma once

#include "base/core/cstr.h"

#include <string>

// In English, for the group "ktl-signals"; null for a signal that lacks a text.
const char *signal_help(std::string signal);
// The tooltip of a button: its name, unless it shows that itself, and below it what the signal does.
std::string signal_tip(cstr name, cstr signal);
