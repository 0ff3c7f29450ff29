// Small readers for what signals carry. Free of GTK.
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <string_view>

// 1 for "1", "on" and "state=on" in any case, else 0.
int script_signal_check_on_off(cstr msg);

// Takes the next pair from a message such as "a=1&b=2". 0 at its end, also when that follows a key.
int script_msg_get_next(std::string_view &cursor, std::string &key, std::string &val);

// The name of one bit of a signal's mask of applications.
const char *ktl_script_app_id_to_str(unsigned app);
