#include "gui/pad/pad_list.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "image/tvk_img_check.h"

#include <fcntl.h>
#include <filesystem>
#include <set>
#include <unistd.h>

namespace ktl::pad {

std::string target_of(const pad_list_entry_t &page, const std::string &folder, const std::string &name) {
    return gen_path({folder, name + "." + tvk_get_img_ext(tvk_read_img_format(page.image))});
}

std::string take_free_target(const std::string &target) {
    const std::filesystem::path path(target);
    for (int n = 1;; n++) {
        const std::string number = n == 1 ? "" : '-' + std::to_string(n),
                          name = path.parent_path()
                                 / (path.stem().string() + number + path.extension().string());
        // Any other error is for the one who writes there.
        if (cre_dir(nullptr, tvk_split_path(target)) != 0
            || unique_fd(tvk_open(name, O_WRONLY | O_CREAT | O_EXCL, own_file_mode())) || errno != EEXIST)
            return name;
    }
}

obstacles check_targets(const std::vector<std::string> &targets) {
    obstacles found;
    std::set<std::filesystem::path> seen;
    for (std::size_t n = 0; n < targets.size(); n++) {
        const std::string &target = targets[n], line = target + '\n';
        if (!seen.insert(std::filesystem::path(target).lexically_normal()).second)
            found.repeated += line;
        if (!tvk_exists(target))
            continue;
        LogPrint(1, "tvk_capture_pad_copy: exist %02zu >%s<\n", n + 1, target.c_str());
        (tvk_access(target, R_OK | W_OK) == 0 ? found.existing : found.unwritable) += line;
    }
    return found;
}

save_result save_page(pad_list_entry_t &page, const std::string &target, bool move) {
    if (cre_dir(nullptr, tvk_split_path(target)) != 0)
        return save_result::no_folder;
    move = move && !page.saved; // what was saved under one name stays there
    if ((move ? tvk_move_file(page.image, target) : tvk_copy_file(page.image, target, 0)) != 0) {
        LogPrint(1, "tvk_capture_pad_copy: Error rename >%s< to >%s<\n", page.image.c_str(), target.c_str());
        return save_result::failed;
    }
    if (move)
        page.image = target;
    page.saved = true;
    return save_result::saved;
}

} // namespace ktl::pad
