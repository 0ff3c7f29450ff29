/*
 * Wraps the system's calls on paths, treats renames and removals that came to the wanted end as
 * done, and prints errors with the caller's place. The plain wrappers pass on the result and errno
 * as they are; tvk_rename() and tvk_unlink() put errno back after further calls, so that the
 * caller sees the first cause. Existence is tested with access(), so a link that leads nowhere
 * counts as missing.
 */
#include "base/files/misc_io.h"

#include "base/core/format.h"
#include "base/core/log.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <unistd.h>

namespace {

const char *file_name(const std::source_location &at) {
    const char *slash = std::strrchr(at.file_name(), '/');
    return slash ? slash + 1 : at.file_name();
}

void report(const std::string &line) {
    std::fputs(line.c_str(), stderr);
    l_print(line);
}

int report_text(const char *kind, cstr text, const std::source_location &at) {
    report(ktl::format("%s: %s:%u %s\n", kind, file_name(at), unsigned(at.line()), text.c_str()));
    return 0;
}

} // namespace

int tvk_open(cstr path, int flags, unsigned mode) {
    // Set within the open itself: with a later fcntl(), another thread could start a program in
    // between that inherits the descriptor.
    return ::open(path.c_str(), flags | O_CLOEXEC, mode);
}

std::FILE *tvk_fopen(cstr path, const char *mode) {
    return std::fopen(path.c_str(), (std::string(mode) + "e").c_str());
}

int tvk_mkdir(cstr path, unsigned mode) {
    return ::mkdir(path.c_str(), mode);
}

int tvk_rmdir(cstr path) {
    return ::rmdir(path.c_str());
}

int tvk_stat(cstr path, struct stat &st) {
    return ::stat(path.c_str(), &st);
}

int tvk_access(cstr path, int mode) {
    // Judges by the real user and group, not the effective ones, so an open may still turn out
    // differently.
    return ::access(path.c_str(), mode);
}

bool tvk_exists(cstr path) {
    return tvk_access(path, F_OK) == 0;
}

bool tvk_same_file(cstr a, cstr b) {
    struct stat first {
    }, second{};
    // Inode numbers repeat between file systems, so the device has to match too.
    return tvk_stat(a, first) == 0 && tvk_stat(b, second) == 0 && first.st_dev == second.st_dev
           && first.st_ino == second.st_ino;
}

int tvk_rename(cstr from, cstr to) {
    // Has to be known before the attempt: later, a source that was moved looks like one that never
    // existed.
    const bool was_there = tvk_exists(from);
    if (std::rename(from.c_str(), to.c_str()) == 0)
        return 0;
    const int error = errno;
    // This errno comes from the tvk_exists(from) just before it, not from the rename. ENOENT shows
    // that the source is gone and not merely out of reach, as it would be with EACCES.
    if (was_there && !tvk_exists(from) && errno == ENOENT && tvk_exists(to))
        return 0;
    errno = error;
    return -1;
}

int tvk_unlink(cstr path, std::source_location at) {
    // ENOTDIR means that a part above the name is no folder, so the file cannot exist either.
    if (::unlink(path.c_str()) == 0 || errno == ENOENT || errno == ENOTDIR)
        return 0;
    int error = errno;
    report(ktl::format("tvk_unlink: %s:%u ERROR  errno %d >%s<>%s<\n", file_name(at), unsigned(at.line()),
                       error, path.c_str(), std::strerror(error)));
    errno = error;
    return -1;
}

int tvk_is_path_valid(cstr path, int *pos) {
    if (path.none())
        return 0;
    std::string_view text = path.view();
    for (std::size_t i = 0; i < text.size(); i++) {
        // A colon passes as the second character: "C:/a" is valid, "ab:c" fails with position 3.
        // Separators of both kinds pass, and so does an empty path.
        bool drive = text[i] == ':' && i == 1;
        if (!drive && std::string_view("\n\r\"'*<>?:").find(text[i]) != std::string_view::npos) {
            if (pos)
                *pos = int(i) + 1;
            return 0;
        }
    }
    return 1;
}

bool tvk_path_fits_command(cstr path) {
    return path.view().find_first_of("\"\\\n\r") == std::string_view::npos;
}

void misc_io_print_access(cstr path) {
    if (tvk_access(path, F_OK) != 0) {
        LogPrint(1, "misc_io_print_access: %s F_OK failed\n", path.c_str());
        return;
    }
    LogPrint(1, "misc_io_print_access: %s F_OK\n", path.c_str());
    LogPrint(1, "misc_io_print_access: %s W_OK%s\n", path.c_str(), tvk_access(path, W_OK) ? " failed" : "");
    LogPrint(1, "misc_io_print_access: %s R_OK%s\n", path.c_str(), tvk_access(path, R_OK) ? " failed" : "");
}

// 0 also stands for a null path and for a file with both rights, so it does not show that the file
// exists. A file with neither right gives 2.
int tvk_file_check(cstr prefix, cstr path) {
    const char *start = prefix.none() ? "tvk_file_check:" : prefix.c_str();
    if (path.none()) {
        LogPrint(1, "%s: ERROR: null ptr\n", start);
        return 0;
    }
    if (tvk_access(path, F_OK) != 0)
        return 0;
    LogPrint(1, "%s: file: >%s< exist\n", start, path.c_str());
    int missing = 0;
    if (tvk_access(path, W_OK) != 0) {
        LogPrint(1, "%s: file: >%s< no write access\n", start, path.c_str());
        missing++;
    }
    bool readable = tvk_access(path, R_OK) == 0;
    LogPrint(1, "%s: file: >%s< %s\n", start, path.c_str(), readable ? "read access" : "no read access");
    return missing + !readable;
}

int tvk_fatal(cstr text, std::source_location at) {
    return report_text("FATAL", text, at);
}

int tvk_error(cstr text, std::source_location at) {
    return report_text("ERROR", text, at);
}
