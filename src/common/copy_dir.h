// Whole folders: copying, deleting, pruning empty ones.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "base/files/copy.h"

enum : unsigned {
    DEL_DIR_WARN = 1, // a folder that cannot be removed is only a warning
    DEL_DIR_SELF = 2  // the folder itself goes too
};

// Copies everything in `src` into `dst`, which must be there; `flags` are those of tvk_copy_file, and a link
// counts as what it points to. 0 only when every file arrived. 1 when anything below failed, or when `dst`
// lies in `src`: the source must then be kept. A file that cannot be opened ends the copy of its folder.
// `stop` ends it before the next file, with 1. errno tells why the first thing failed, or is 0.
[[nodiscard]] int copy_dir(cstr src, cstr dst, int flags, const ktl::stop_flag *stop = nullptr);

// Everything below a folder; links in it are removed, never followed. Ends at the first file that stays.
// Where the folder itself is to go and the path is a link, only the link goes.
int del_dir_files(cstr path); // 0, or 1
int del_dir(cstr path);       // and the folder itself: 0, 1, or -1 when only that stays
int del_dir_ext(cstr path, unsigned flags);
// Removes the folders below that hold no files at any depth. Always 0.
int del_dir_empty(cstr path);
