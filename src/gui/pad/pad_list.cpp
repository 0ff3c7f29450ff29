/*
 * Puts captured pages into files under their final names. A path is built from folder, name and
 * the format found in the captured image, and can be moved on to a free number. A whole batch can
 * be checked for clashes before anything is written. Saving then copies or moves one page and
 * records the outcome in its entry, so that a later save knows where the image is now.
 */
#include "gui/pad/pad_list.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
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

// A trailing number counts on only if the plain name exists: beside "Map.tif", a taken "Map-2.tif"
// leads to "Map-3.tif". Without "Map.tif" the 2 belongs to the name, and "Map-2-2.tif" comes next.
std::string free_target(const std::string &target, const std::function<bool(const std::string &)> &is_free) {
    const std::filesystem::path path(target);
    const auto numbered = [&](const std::string &stem, int n) -> std::string {
        return path.parent_path()
               / (stem + (n > 1 ? '-' + std::to_string(n) : "") + path.extension().string());
    };
    std::string stem = path.stem();
    int n = 1;
    // One that got its number here counts on.
    if (const std::size_t dash = stem.rfind('-'); dash != stem.npos)
        if (const int number = read_c_int(stem.substr(dash + 1), 10).value_or(0);
            number > 1 && tvk_exists(numbered(stem.substr(0, dash), 1))) {
            n = number;
            stem.resize(dash);
        }
    while (!is_free(numbered(stem, n)))
        n++;
    return numbered(stem, n);
}

std::string take_free_target(const std::string &target) {
    // The test itself creates the file: with O_EXCL only one process can win a name, and the empty
    // file stays as its claim. Only EEXIST leads to the next number, as another error could recur
    // for every number and the loop would not end.
    return free_target(target, [folder = tvk_split_path(target)](const std::string &name) {
        // Any other error is for the one who writes there.
        return cre_dir(nullptr, folder) != 0
               || unique_fd(tvk_open(name, O_WRONLY | O_CREAT | O_EXCL, own_file_mode())) || errno != EEXIST;
    });
}

obstacles check_targets(const std::vector<std::string> &targets) {
    obstacles found;
    std::set<std::filesystem::path> seen;
    for (std::size_t n = 0; n < targets.size(); n++) {
        const std::string &target = targets[n], line = target + '\n';
        // Compared as normalized paths, so "/a/./b.tif" repeats "/a/b.tif". A repeated target
        // still goes through the tests below and can stand in a second list.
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
        if (struct stat st{}; tvk_stat(target, st) == 0 && st.st_size == 0)
            tvk_unlink(target); // the name was only taken
        return save_result::failed;
    }
    // After a move the old path is gone. Later saves, which copy because the page is marked as
    // saved, read from the new place.
    if (move)
        page.image = target;
    page.saved = true;
    return save_result::saved;
}

} // namespace ktl::pad
