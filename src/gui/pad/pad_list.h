// The pages of the capture pad's last scan, and saving them under their names. Free of GTK.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct pad_list_entry_t {
    int format = 0;
    int side = 0, split_page = 0, split_count = 0;
    std::uint32_t scan_time = 0;
    std::string text;                                     // the name typed in its view
    std::string thumbnail, preview, image, info, special; // captured files; empty where there is none
    int image_width = 0, image_height = 0;
    bool saved = false;
};
using pad_list_t = std::vector<pad_list_entry_t>;

namespace ktl::pad {

// The file that a page is saved as: its name in the folder, with the extension of what was captured.
std::string target_of(const pad_list_entry_t &page, const std::string &folder, const std::string &name);

// The target, or the next numbered name beside it, such as "Map-2": one that `is_free`.
std::string free_target(const std::string &target, const std::function<bool(const std::string &)> &is_free);
// The same for one that no file had and that is taken now: other pads may save there too.
std::string take_free_target(const std::string &target);

// What stands in the way of saving under these paths. Each is a list of them, a line each.
struct obstacles {
    std::string repeated, unwritable, existing;
};
obstacles check_targets(const std::vector<std::string> &targets);

enum class save_result { saved, no_folder, failed };
// A file that is there is replaced as a whole or not at all. With `move` the captured file itself becomes the
// target, and the page follows it. For any thread.
save_result save_page(pad_list_entry_t &page, const std::string &target, bool move);

} // namespace ktl::pad
