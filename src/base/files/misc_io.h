// Access to the file system and the error lines that go with it.
//
// Files are opened through tvk_open and tvk_fopen everywhere: they keep descriptors out of child processes.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <source_location>
#include <sys/stat.h>

// The calls of the system by these names, with close-on-exec added to both opens.
int tvk_open(cstr path, int flags, unsigned mode = 0);
std::FILE *tvk_fopen(cstr path, const char *mode);
int tvk_mkdir(cstr path, unsigned mode);
int tvk_rmdir(cstr path);
int tvk_stat(cstr path, struct stat &st);
int tvk_access(cstr path, int mode);
// A network may repeat a request that was carried out, and answer that there is no such file, or lose the
// answer: that counts as done.
[[nodiscard]] int tvk_rename(cstr from, cstr to);

bool tvk_exists(cstr path);
// Whether two paths lead to one file or folder that exists.
bool tvk_same_file(cstr a, cstr b);

// A missing file is no failure. Any other failure is logged and printed with the caller's place.
int tvk_unlink(cstr path, std::source_location at = std::source_location::current());

// 1 when no character stands in the path that file systems or shells trip over; else 0 and the 1-based
// position of the first such character.
int tvk_is_path_valid(cstr path, int *pos = nullptr);
// Whether a path can stand in the command file of a job: between quotes that nothing in it ends or escapes.
bool tvk_path_fits_command(cstr path);

// Log what can be done with a path.
void misc_io_print_access(cstr path);
// The number of missing rights (write, read) of an existing file; 0 for a missing one.
int tvk_file_check(cstr prefix, cstr path);

// "FATAL: " or "ERROR: ", the caller's place and the text, to standard error and the log. The process goes
// on.
int tvk_fatal(cstr text, std::source_location at = std::source_location::current());
int tvk_error(cstr text, std::source_location at = std::source_location::current());
