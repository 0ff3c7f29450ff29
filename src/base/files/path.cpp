/*
 * Takes paths apart and joins them as text, and picks the configuration file that fits a device
 * best. Most functions look at characters alone; tvk_split_file(), check_file_exist_read() and
 * gen_check_cfg_file_name() also ask the file system. The functions that remove or add an
 * extension share find_extension() and so agree on where it starts, while tvk_if_ext() has its own
 * rule for bare names.
 */
#include "base/files/path.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// "C:/" has to keep its separator, since "C:" alone means the current folder of that drive.
bool is_drive_root(std::string_view path) {
    return path.size() == 3 && path[1] == ':' && ktl::is_path_separator(path[2]);
}

// Where the dot of the extension stands, or npos.
std::size_t find_extension(std::string_view path) {
    std::size_t before_name = path.find_last_of("/\\:");
    std::size_t name = before_name == std::string_view::npos ? 0 : before_name + 1;
    std::size_t dot = path.rfind('.');
    // The dot must lie behind the first character of the name: "/a.b/c" and "/a/.profile" have no
    // extension, and "a.tar.gz" has "gz".
    return dot != std::string_view::npos && dot > name ? dot : std::string_view::npos;
}

} // namespace

std::string gen_path(std::initializer_list<cstr> parts) {
    std::string path;
    for (cstr part : parts) {
        if (part.empty())
            break;
        std::string_view text = part.view();
        if (path.empty()) {
            path = text;
            if (ktl::is_path_separator(path.front()))
                path.front() = '/';
        } else {
            if (ktl::is_path_separator(text.front()))
                text.remove_prefix(1);
            // A part that was a lone "/" is empty by now and adds nothing. The path ends with a
            // separator at this point, so the text can follow directly.
            if (!text.empty() && ktl::is_path_separator(text.back()))
                text.remove_suffix(1);
            path += text;
        }
        if (!ktl::is_path_separator(path.back()))
            path += '/';
    }
    // Each round leaves a separator at the end, and the last one goes here: "/srv/", "/a/" and "b"
    // give "/srv/a/b". A lone "/" stays, as it is the root.
    if (path.size() > 1 && !is_drive_root(path))
        path.pop_back();
    return path;
}

std::optional<std::string> tvk_split_path(cstr path) {
    std::size_t separator = path.view().find_last_of(ktl::path_separators);
    if (separator == std::string_view::npos)
        return std::nullopt;
    // For "/a" this is an empty text, not "/"; a caller has to tell it from none.
    return std::string(path.view().substr(0, separator));
}

std::optional<std::string> tvk_split_file_part(cstr path) {
    std::string_view file = path.view();
    file.remove_prefix(file.find_last_of(ktl::path_separators) + 1); // npos + 1 is 0
    return file.empty() ? std::nullopt : std::optional<std::string>(file);
}

std::optional<std::string> tvk_split_file(cstr path) {
    struct stat status {};
    // A path that does not exist, or cannot be examined, is treated as that of a file.
    if (tvk_stat(path, status) == 0 && S_ISDIR(status.st_mode)) {
        LogPrint(1, "tvk_split_file(0): dir >%s<\n", path.c_str());
        return std::nullopt;
    }
    return tvk_split_file_part(path);
}

std::string tvk_del_file_ext(cstr path) {
    return std::string(path.view().substr(0, find_extension(path.view())));
}

std::string tvk_del_cmp_file_ext(cstr path, cstr ext) {
    std::size_t dot = find_extension(path.view());
    // `ext` comes without its dot, and case counts.
    bool same = dot != std::string_view::npos && path.view().substr(dot + 1) == ext.view();
    return same ? tvk_del_file_ext(path) : path.str();
}

std::string tvk_add_file_ext(cstr path, cstr ext) {
    // "a.ps" with "ps" stays "a.ps"; "a.txt" becomes "a.txt.ps", since another extension is kept.
    return tvk_del_cmp_file_ext(path, ext) + "." + ext.c_str();
}

int tvk_if_ext(std::span<const std::string> list, cstr name) {
    if (list.empty() || name.none())
        return 1;
    std::size_t dot = name.view().rfind('.');
    if (dot == std::string_view::npos || dot == 0)
        return 0;
    // Entries of the list need their dot, as in ".tif", and have to match in case.
    return std::ranges::find(list, name.view().substr(dot)) != list.end();
}

std::optional<std::string> tvk_path_get_drive(cstr path) {
    std::string_view text = path.view();
    if (text.size() < 2) {
        LogPrint(1, "tvk_path_get_drive: path to short\n");
        return std::nullopt;
    }
    if (text[1] == ':')
        return std::string(text.substr(0, 2));
    // "//srv/x" gives "//srv"; without a further separator the whole text is the server.
    if (ktl::is_path_separator(text[0]) && ktl::is_path_separator(text[1]))
        return std::string(text.substr(0, text.find_first_of(ktl::path_separators, 2)));
    return std::nullopt;
}

std::string tvk_path_to_unix(cstr path) {
    std::string text = path.str();
    std::ranges::replace(text, '\\', '/');
    return text;
}

std::string tvk_path_to_dos(cstr path) {
    std::string text = path.str();
    std::ranges::replace(text, '/', '\\');
    return text;
}

int check_file_exist_read(cstr path) {
    if (!tvk_exists(path))
        return 1;
    return tvk_access(path, R_OK) != 0 ? 2 : 0;
}

std::optional<std::string> gen_check_cfg_file_name(cstr base, cstr sub, int major, int minor, int dev1,
                                                   int dev2, int dev3, cstr name) {
    if (name.empty()) {
        LogPrint(1, "gen_check_cfg_file_name: WARNING no file name\n");
        return std::nullopt;
    }
    LogPrint(1, "gen_check_cfg_file_name: entry\n");
    std::string folder = base.str() + "/" + sub.c_str();
    if (!tvk_exists(folder)) {
        LogPrint(1, "gen_check_cfg_file_name: WARNING path >%s< does not exist\n", folder.c_str());
        return std::nullopt;
    }
    // A folder that cannot be read is treated like an empty one.
    std::vector<std::string> versions = dir_list(folder).value_or(std::vector<std::string>());
    if (versions.empty()) {
        LogPrint(1, "gen_check_cfg_file_name: WARNING >%s< no entrys\n", folder.c_str());
        return std::nullopt;
    }
    // Newest first. Names are compared as text, which agrees with the order of the numbers as long
    // as each has three digits.
    std::ranges::sort(versions, std::greater());
    std::string newest = ktl::format("%03d-%03d", major, minor);
    // From the exact device to any: 7, 2, 5 gives "007-002-05-", "007-002-00-", "007-000-00-" and
    // "000-000-00-".
    const std::string prefixes[] = {ktl::format("%03d-%03d-%02d-", dev1, dev2, dev3),
                                    ktl::format("%03d-%03d-00-", dev1, dev2),
                                    ktl::format("%03d-000-00-", dev1), "000-000-00-"};
    for (const std::string &version : versions) {
        // Firmware 3.12 gives "003-012": "004-000" is passed over and "003-010" is tried. A longer
        // name such as "003-012b" sorts as newer and is passed over too.
        if (version > newest)
            continue;
        int step = 0;
        // The version outranks the device: a general file in a newer folder wins over an exact one
        // in an older folder.
        for (const std::string &prefix : prefixes) {
            std::string file = folder + "/" + version + "/" + prefix + name.c_str();
            LogPrint(1, "gen_check_cfg_file_name: (%d) %s\n", ++step, file.c_str());
            if (tvk_exists(file)) {
                LogPrint(1, "gen_check_cfg_file_name: cfg file found >%s<\n", file.c_str());
                return file;
            }
        }
    }
    LogPrint(1, "gen_check_cfg_file_name: WARNING no cfg file found\n");
    return std::nullopt;
}
