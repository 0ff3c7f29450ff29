/*
 * Merges the sub-folders of two parents into one list of choices, each with a name to show. A
 * parent that cannot be listed adds nothing.
 */
#include "common/share_folders.h"

#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

std::vector<ktl::share_folder> ktl::share_folders(cstr custom, cstr system, cstr info_file) {
    std::vector<share_folder> found;
    // The custom parent comes first, so its folder is already in the list when the system's of the
    // same name is met and skipped.
    for (cstr parent : {custom, system})
        for (const std::string &entry : dir_list(parent).value_or(std::vector<std::string>())) {
            std::error_code unreadable;
            bool is_folder = std::filesystem::is_directory(gen_path({parent, entry}), unreadable);
            // An entry that could not be examined is kept; only a known non-folder is dropped.
            if (entry.starts_with("CVS") || entry.starts_with('.') || (!is_folder && !unreadable)
                || std::ranges::count(found, entry, &share_folder::folder))
                continue;
            auto info = ktl_cfg_open_read(gen_path({parent, entry, info_file}));
            found.push_back({info ? ktl_cfg_id_get_str(&info->item, "Info.Name", entry) : entry, entry});
        }
    std::ranges::stable_sort(found, [](const share_folder &a, const share_folder &b) {
        return std::strcoll(a.name.c_str(), b.name.c_str()) < 0;
    });
    return found;
}
