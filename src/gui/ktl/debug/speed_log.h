// Reads the speed lines of a log: how long each request to the scanner took, the pauses between them, and the
// average of each kind.
#pragma once

#include "base/core/cstr.h"

// Writes the report to the file `out`. A line that makes no sense ends the reading,
// which the report says. 0; 1 when the log cannot be read or the report cannot be written.
int main_speed_log(cstr log, cstr out);
