/*
 * Writes a job's deliveries as delete statements, reads them back, and compares files on disk with
 * their noted stamps. The order of the statements carries meaning: files, folders, leftovers. A
 * stamp is plain for a delivered file and has a mark in front for one that is merely known, and
 * the checks at the end depend on that difference.
 */
#include "finalize/removal_list.h"

#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "finalize/command_file.h"

#include <cstdio>
#include <cstdlib>

namespace ktl::finalize {

namespace {

// No number, so a marked stamp fails the parsing in is_as_delivered(); only is_as_left() strips it
// first.
constexpr std::string_view known_mark = "known ";

void append(std::string &text, const std::vector<removal_list::file> &files) {
    for (const auto &[path, stamp] : files) {
        text += statement_line("delete_file", {path});
        if (!stamp.empty())
            text += statement_line("info", {stamp});
    }
}

} // namespace

std::string removal_list::statements() const {
    // Folders alone give no statements.
    if (files.empty() && leftovers.empty())
        return "";
    std::string text = "\n";
    append(text, files);
    text += '\n';
    for (const std::string &folder : folders)
        text += statement_line("delete_empty_dir", {folder});
    append(text, leftovers);
    return text + '\n';
}

std::string removal_list_path(cstr capture_path) {
    return gen_path({capture_path, "log", "finalize-rem.job-pre"});
}

removal_list read_removal_list(cstr capture_path) {
    removal_list list;
    if (!tvk_exists(removal_list_path(capture_path)))
        return list;
    try {
        const job_log no_log;
        command_reader reader(removal_list_path(capture_path), no_log);
        for (statement_t statement; (statement = reader.next()).id != key("eof");) {
            // The first folder statement divides the list: files before it are current, those
            // after it leftovers.
            std::vector<removal_list::file> &files = list.folders.empty() ? list.files : list.leftovers;
            if (statement.id == key("delete_file"))
                files.push_back({statement.texts[0], ""});
            else if (statement.id == key("info") && !files.empty())
                files.back().stamp = statement.texts[0];
            else if (statement.id == key("delete_empty_dir"))
                list.folders.push_back(statement.texts[0]);
        }
    } catch (const failure &) {
    }
    return list;
}

std::string file_stamp(cstr path) {
    struct stat status {};
    return tvk_stat(path, status) == 0
               ? format("%lld %lld", (long long)status.st_size, (long long)status.st_mtime)
               : "";
}

bool is_as_delivered(const removal_list::file &file) {
    constexpr long long coarsest = 2; // seconds: some sticks keep no others
    long long size = 0, time = 0, size_now = 0, time_now = 0;
    // A missing file has an empty stamp, which yields no two numbers, so the result is false. With
    // equal sizes, times 100 and 102 match, 100 and 103 do not.
    return std::sscanf(file.stamp.c_str(), "%lld %lld", &size, &time) == 2
           && std::sscanf(file_stamp(file.path).c_str(), "%lld %lld", &size_now, &time_now) == 2
           && size == size_now && std::llabs(time - time_now) <= coarsest;
}

void mark_as_known(removal_list::file &file) {
    // A delivered file keeps its plain stamp. One marked earlier gets past this and is stamped
    // afresh; a missing one keeps what it had.
    if (is_as_delivered(file))
        return;
    if (const std::string now = file_stamp(file.path); !now.empty())
        file.stamp = std::string(known_mark) + now;
}

bool is_as_left(const removal_list::file &file) {
    const bool is_marked = file.stamp.starts_with(known_mark);
    return is_as_delivered({file.path, file.stamp.substr(is_marked ? known_mark.size() : 0)});
}

} // namespace ktl::finalize
