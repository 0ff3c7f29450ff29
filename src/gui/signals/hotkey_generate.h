// Makes other forms of a hotkey list, the file of a user's views, keys and commands.
//
// Each replaces its output as a whole. 0; 1, with a log line and the old output untouched, when the list
// cannot be read or the output not be written.
#pragma once

#include "base/core/cstr.h"

// A GUI script: a notebook page for each view, a button for each key.
int tvk_hotkey_sidebar_generate(cstr list_file, cstr output);
// A link for each key, to the remote-control page of the scanner service.
int tvk_hotkey_html_generate(cstr list_file, cstr output);
// A hotkey file.
int tvk_hotkey_generate(cstr list_file, cstr output);
