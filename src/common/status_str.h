// Every status of the system as a text for the operator: codes of scanners, of the scanner client, of
// programs, and the progress of a scan.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <source_location>
#include <string>

// Classes of a status.
enum : int { STATUS_MESSAGE = 0, STATUS_ERROR = 1, STATUS_WARNING = 2 };

// Codes whose texts hold the place of a number of seconds: see status_format.
enum : int { STATUS_BATCH_DELAY = 20021, STATUS_BATCH_START_DELAY = 20029 };

// Gives the class and the text of a code. An unknown code is a warning.
int status_get_str(int code, std::string &text);
std::string status_text(int code); // the text alone
// Puts a number into a text that may come from a translation. One without exactly one place for it stays.
std::string status_format(cstr text, int number);
// All codes with their texts.
int status_print_msg(std::FILE *fp);

// The status code for a state of the scan engine.
int tvk_skv_scan_to_ktl_stat(int state);
// The result of an image check.
std::string ktl_get_img_err_str(int err);
// Reports an error in this program itself: 1 for missing memory.
int ktl_prg_error(int code, std::source_location at = std::source_location::current());
