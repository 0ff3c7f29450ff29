/*
 * Finds out whether something in the destination has come or changed since the operator was asked.
 * The times compared are change times set by the disk that holds the files, and finalize_moment
 * gets "now" from the same clock by making a file there. finalize_contents sums up a folder, and
 * the class answers holds such findings against the moments in the ticket: single outputs in
 * check, the whole image folder in check_folder. Both end through fail at the first difference.
 */
#include "finalize/answers.h"

#include "base/files/atomic_file.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "finalize/status.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <map>

namespace {

// The change time and not the time of modification, which a copying program can set back. 2 s and
// 5 ns give 2000000005.
std::int64_t change_time(const struct stat &status) {
    return status.st_ctim.tv_sec * std::int64_t(1'000'000'000) + status.st_ctim.tv_nsec;
}

// Until when changes count by now. A file that came while the clock of its disk was ahead has a later time.
std::int64_t last_moment(cstr folder) {
    // When the time cannot be found, no change is too late to count.
    const std::int64_t now = finalize_moment(folder);
    return now ? now : std::numeric_limits<std::int64_t>::max();
}

} // namespace

std::int64_t finalize_change_time(cstr path) {
    struct stat status {};
    // lstat looks at a link itself, so a link put in place of a file shows up by its own time.
    return ::lstat(path.c_str(), &status) == 0 ? change_time(status) : 0;
}

std::int64_t finalize_moment(cstr folder) {
    if (!tvk_exists(folder))
        return 1;
    const atomic_file in_passing(gen_path({folder, "question"}));
    struct stat status {};
    return ::fstat(in_passing.fd(), &status) == 0 ? change_time(status) : 0;
}

finalize_contents_t finalize_contents(cstr folder) {
    finalize_contents_t contents;
    std::map<std::int64_t, std::string> by_time;
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator entry(
             tvk_real_folder(folder), std::filesystem::directory_options::skip_permission_denied, error),
         end;
         !error && entry != end; entry.increment(error)) {
        if (atomic_file_target(entry->path().filename().string()) == "question")
            continue; // of a finalize_moment() that was killed
        // is_directory follows links, hence the second test: a link to a folder counts as a file,
        // and the iterator does not go into it.
        if (!entry->is_directory(error) || entry->is_symlink(error)) {
            contents.files++;
            // Files with the same time share one entry, of which the last name stays; `files` has
            // counted them singly.
            by_time[finalize_change_time(entry->path().string())] = entry->path();
        } else if (entry.depth() == 0)
            contents.folders.push_back(entry->path().filename());
    }
    // With the times 10, 20 and 90 and the last moment 50, `later` is 90 and the newest is 20.
    // When no time is early enough, newest stays 0.
    if (const auto later = by_time.upper_bound(last_moment(folder)); later != by_time.begin())
        std::tie(contents.newest, contents.newest_file) = *std::prev(later);
    std::ranges::sort(contents.folders);
    return contents;
}

namespace ktl::finalize {

// The closing "/" keeps "/data/img" from matching "/data/img2/a.tif".
answers::answers(const finalize_ticket_t &ticket, cstr images, cstr texts, cstr trace_log)
    : ticket_(ticket),
      images_(gen_path({images}) + '/'),
      texts_(gen_path({texts}) + '/'),
      trace_log_(trace_log.str()) {}

// One of the two folders may lie in the other.
bool answers::is_text(const std::string &file) const {
    // The inner folder wins: with images in "/d/" and texts in "/d/txt/", "/d/txt/a" is a text
    // because 3 < 7. When both are the same folder its files count as images.
    return file.starts_with(texts_) && !(file.starts_with(images_) && images_.size() >= texts_.size());
}

bool answers::has_changed(const removal_list::file &output) const {
    const finalize_shown_t &shown = ticket_.shown;
    const std::int64_t moment = output.path == trace_log_                      ? shown.trace_moment
                                : is_text(output.path) && !shown.texts.empty() ? shown.texts_moment
                                                                               : shown.images_moment;
    // A moment of 0 gives nothing to compare with, and files that must be new are not judged by
    // their time.
    if (!moment || must_be_new(output.path))
        return false;
    const std::int64_t changed = finalize_change_time(output.path);
    // With the moment 50 and the last moment 80, a change at 60 counts, one at 50 or 90 does not.
    // last_moment comes last because it makes a file in the folder.
    return changed > moment && !is_as_left(output) && changed <= last_moment(tvk_split_path(output.path));
}

void answers::check(const removal_list &outputs, const job_log &log) const {
    for (const removal_list::file &file : outputs.files)
        if (has_changed(file))
            fail(file.path, log);
}

void answers::check_folder(const job_log &log) const {
    const finalize_shown_t &shown = ticket_.shown;
    if (!shown.images_moment)
        return;
    const finalize_contents_t found = finalize_contents(images_);
    // A file with a time ahead of the disk's clock is missing from `newest` but is counted in
    // `files`. Fewer files than shown are no reason to fail.
    if (found.files > shown.files || found.newest > shown.images_moment)
        fail(found.newest_file, log);
}

void answers::fail(const std::string &file, const job_log &log) {
    log.fail(FINALIZE_ERR_DELIVERED_SINCE, "ERROR: Came or changed since the question >%s<", file.c_str());
}

} // namespace ktl::finalize
