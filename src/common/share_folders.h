// The views, icon sets, themes or languages that a user can choose from.
#pragma once

#include "base/core/cstr.h"

#include <vector>

namespace ktl {

struct share_folder {
    std::string name;   // for the operator
    std::string folder; // without its path
};

// The sub-folders of both, sorted by name; a custom one hides the system's of the same folder name. The name
// is "Info.Name" in the sub-folder's `info_file`, else the folder's own.
std::vector<share_folder> share_folders(cstr custom, cstr system, cstr info_file = "info.ktl-cfg");

} // namespace ktl
