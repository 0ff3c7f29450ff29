/*
 * Reads switches as words from a text file and keeps some of them in `option`. The user's own file
 * counts alone when it is readable; otherwise the one in /tmp is used, under stricter checks.
 * init_default_option fixes its values when it is called, whereas checkOption reads the file anew
 * each time and so sees later changes.
 */
#include "common/option.h"

#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>

option_t option;

namespace ktl {

std::vector<std::string> read_options(cstr file, bool in_shared_folder) {
    constexpr std::size_t longest_file = 1 << 16;
    // Others could have put anything there, a pipe or a link to another file included.
    unique_fd fd(tvk_open(file, O_RDONLY | O_NONBLOCK | (in_shared_folder ? O_NOFOLLOW : 0)));
    // fstat asks about the open file, so the checks hold for what is read below, even if the name
    // has come to mean another file.
    struct stat status {};
    if (!fd || ::fstat(fd.get(), &status) != 0)
        return {};
    bool own = status.st_uid == ::geteuid() || status.st_uid == 0;
    // Mode 0644 passes and 0664 does not. Outside a shared folder only the kind of file matters.
    bool safe = own && !(status.st_mode & (S_IWGRP | S_IWOTH));
    if (!S_ISREG(status.st_mode) || (in_shared_folder && !safe)) {
        LogPrint(1, "checkOption: WARNING others can write >%s<\n", file.c_str());
        return {};
    }
    std::string text(longest_file, '\0');
    // A negative result counts as nothing read, and what lies beyond 65536 bytes is ignored.
    text.resize(std::size_t(std::max<ssize_t>(read_all(fd.get(), text.data(), text.size()), 0)));
    std::vector<std::string> words;
    for (auto start = text.begin(); start != text.end();) {
        start = std::find_if_not(start, text.end(), is_space);
        auto end = std::find_if(start, text.end(), is_space);
        // Blanks at the end of the text leave both at its end, which must not yield an empty word.
        if (start != end)
            words.emplace_back(start, end);
        start = end;
    }
    return words;
}

} // namespace ktl

namespace {

std::vector<std::string> options() {
    const char *home = std::getenv("HOME");
    std::string own = std::string(home ? home : "") + "/.ktl_options";
    if (tvk_access(own, R_OK) == 0)
        return ktl::read_options(own, false);
    return ktl::read_options("/tmp/.ktl_options", true);
}

} // namespace

int checkOption(cstr word) {
    return std::ranges::count(options(), word.view()) > 0;
}

void init_default_option() {
    std::vector<std::string> words = options();
    auto is_set = [&](const char *word) { return int(std::ranges::count(words, word) > 0); };
    option = {.parBoxActive = is_set("parBoxActive"),
              .getParFromScanner = is_set("getParameterFromScanner"),
              .getParFromInfo = is_set("getParameterFromInfo"),
              .allwaysReady = is_set("allwaysReady"),
              .abbyy_finereader = is_set("abbyy_finereader")};
    if (is_set("DbgPrintf"))
        dbg_printf_on(1);
}
