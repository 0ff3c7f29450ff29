// The word "job" of the test harness: the job windows one by one, the conversion of older jobs, a printing
// test.
#pragma once

#include "base/process/argv.h"

// Works through the options after argv[0], in an environment that is read. 0, also when an option lacks its
// value; 1 after the usage for anything else.
int main_ktl_job(int argc, char **argv);
// Whether one of these options needs a display.
bool ktl_job_opens_window(argv_t args);

// Prints one image, scaled down to the page, with the printer settings that were used last.
int print_test();
