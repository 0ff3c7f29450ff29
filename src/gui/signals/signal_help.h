// For the tool that writes the signal file.
#pragma once

#include <string>

// What a signal of the table does, in English, for the group "ktl-signals"; null for one that lacks a text.
const char *signal_help(std::string signal);
