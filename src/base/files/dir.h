// Folders: making them and listing what they hold.
#pragma once

#include "base/core/cstr.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Makes a folder, relative to `base` when given, with every missing one above it. 0, also when it is there
// already; else the code of what went wrong, which is logged.
[[nodiscard]] int cre_dir(cstr base, cstr path);

// The names in a folder, of files and folders alike, that end with the suffix. Nothing, with a log line, when
// it cannot be read.
std::optional<std::vector<std::string>> dir_list(cstr dir, cstr suffix = nullptr);
// The same without the locks and temporary files that lie beside stored files.
std::optional<std::vector<std::string>> dir_list_stored(cstr dir, cstr suffix = nullptr);
bool tvk_is_lock_or_temp_file(cstr name);
// 1 when anything is in the folder.
int if_files_in_dir(cstr dir);

// The full path of a folder, which need not exist, with links and ".." followed, and a final "/": one folder
// lies in another when it begins with it.
std::string tvk_real_folder(cstr path);
// Whether a folder is the other one or lies below it, also by another spelling on a disk that ignores case.
bool tvk_lies_in(cstr folder, cstr outer);

namespace ktl {

// Makes a folder to which jobs deliver, with all that are missing above it. They belong to the group of the
// folder above them, since another account may run the queue. 0 or a code of cre_dir().
[[nodiscard]] int make_shared_folder(cstr folder);

// Tells whether names may have come or gone in a folder since the last call, without reading it.
class folder_watch {
public:
    bool changed(cstr folder);

private:
    std::optional<std::filesystem::file_time_type> seen_;
};

} // namespace ktl
