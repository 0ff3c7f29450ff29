/*
 * Reads and writes a page's info file, a configuration of named texts and numbers. Some functions
 * work on the file and write it themselves, while page_info_complete() and page_info_set_picture()
 * change an open configuration that their caller has to write. These two can run in either order,
 * since the first fills in only what is missing and the second overwrites.
 */
#include "img-list/page_info.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "image/tvk_img_check.h"

#include <climits>

// Nothing means that the file or the key is missing; a key with an empty text gives an empty
// string.
std::optional<std::string> page_info_get(cstr file, cstr key) {
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(file);
    if (!info || !ktl_cfg_search_item(&info->item, key))
        return std::nullopt;
    return ktl_cfg_id_get_str(&info->item, key, "");
}

// The file is written only if the text could be set. Each step that fails ends in the same log
// line.
bool page_info_set(cstr file, cstr key, cstr value) {
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open(file, 0);
    if (info && ktl_cfg_id_set_str(&info->item, key, value.c_str()) == 0 && ktl_cfg_write(info.get()) == 0)
        return true;
    LogPrint(1, "page_info_set: ERROR write %s into >%s<\n", key.c_str(), file.c_str());
    return false;
}

std::shared_ptr<ktl_cfg_t> page_info_open(cstr file) {
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_new(file, 0);
    if (info->error == 0)
        return info;
    LogPrint(1, "page_info_open: WARNING >%s< cannot be read (%d) and is made anew\n", file.c_str(),
             info->error);
    // What the unreadable file held is given up, so that the page can get a new one. The second
    // configuration is returned with whatever `error` it has.
    tvk_unlink(file);
    return ktl_cfg_new(file, 0);
}

void page_info_complete(ktl_cfg_t &info, const img_list_entry_t &entry) {
    // Old files name their resolution in the settings only, and their version tells readers so.
    if (!ktl_cfg_search_item(&info.item, "settings"))
        info.version = 2;
    const std::pair<const char *, std::string> texts[] = {
        {"user_name", ""},
        {"masking_name", ""},
        {"format", tvk_get_img_ext(entry.format)},
        {"side_str", entry.side ? "back" : "front"},
        {"capture_user", ktl::user_name()},
        {"ktl_capture_user", modes_get_user()},
        {"workstation_id", ktl_env_get(nullptr, "WORKSTATION_ID")},
        {"scanner_id", ""},
        {"settings", ""},
        {"user_text", ""}};
    // Must come after the test for "settings" above: this loop adds that key, and an old file
    // could no longer be told by its absence.
    for (const auto &[key, value] : texts)
        if (!ktl_cfg_search_item(&info.item, key))
            ktl_cfg_id_set_str(&info.item, key, value);

    auto add = [&](const std::string &key, int value) {
        if (!ktl_cfg_search_item(&info.item, key))
            ktl_cfg_id_set_int(&info.item, key, value);
    };
    add("format_id", entry.format);
    add("scan_time", int(entry.scan_time));
    add("side", entry.side);
    add("split_page", entry.split_page);
    add("split_mode", 0);
    add("pdf_colormode", 1);
    add("pdf_compr", 1);
    // These zeros hold the place until page_info_set_picture() enters real numbers. The separate x
    // and y resolutions are not added here.
    for (const std::string which : {"image", "preview"})
        for (const char *key : {"_size", "_width", "_height", "_dpi", "_ppi", "_pwidth", "_pheight"})
            add(which + key, 0);
}

// A missing file or key gives 0. page_info_set_picture() stores at least 1, so a 0 does not come
// from there.
page_dpi_t page_info_get_dpi(cstr file) {
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(file);
    auto get = [&](const char *key) { return info ? ktl_cfg_id_get_int(&info->item, key, 0) : 0; };
    return {get("image_x_dpi"), get("image_y_dpi")};
}

void page_info_set_picture(ktl_cfg_t &info, const std::string &which, cstr file, int width, int height,
                           page_dpi_t dpi) {
    // Zeroed first, so that the size is 0 if tvk_stat() fills nothing in.
    struct stat st {};
    tvk_stat(file, st);
    // An unknown resolution of 0 would be a division by zero below, so it becomes 1.
    dpi = {std::max(dpi.x, 1), std::max(dpi.y, 1)};
    // The last two are the size in points, 72 to the inch, rounded down: 2480 pixels at 300 dpi
    // give 178560 / 300 = 595. The product is taken in 64 bits because it leaves the range of int
    // from 29826162 pixels on.
    const std::pair<const char *, std::int64_t> numbers[] = {{"_size", st.st_size},
                                                             {"_width", width},
                                                             {"_height", height},
                                                             {"_dpi", dpi.x},
                                                             {"_x_dpi", dpi.x},
                                                             {"_y_dpi", dpi.y},
                                                             {"_ppi", dpi.x},
                                                             {"_pwidth", std::int64_t(width) * 72 / dpi.x},
                                                             {"_pheight", std::int64_t(height) * 72 / dpi.y}};
    // Larger values are capped and not wrapped: a file of 3 GB is noted with 2147483647 bytes.
    for (auto [key, value] : numbers)
        ktl_cfg_id_set_int(&info.item, which + key, int(std::min<std::int64_t>(value, INT_MAX)));
}
