#include "finalize/delivery.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "finalize/exec.h"
#include "finalize/finalize_path.h"
#include "finalize/status.h"
#include "image/whole_file.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sys/sysmacros.h>

namespace ktl::finalize {

namespace {

namespace fs = std::filesystem;

// ".NAME.old" beside the file. Of a name that is too long the end stays, in which the pages of a book differ.
std::string old_path(const std::string &file) {
    constexpr std::size_t longest = NAME_MAX - std::string_view("..old").size();
    const std::size_t start = file.rfind('/') + 1; // npos + 1 is 0
    std::string name = file.substr(start);
    while (name.size() > longest || (name[0] & 0xc0) == 0x80) // the rest of a letter
        name.erase(0, 1);
    return file.substr(0, start) + '.' + name + ".old";
}

// Two paths that differ in case only are two files where every folder lists both spellings. The numbers of
// the files do not always tell.
bool is_one_file_by_case(fs::path a, fs::path b) {
    auto is_listed = [](const fs::path &path) {
        std::optional<std::vector<std::string>> names = dir_list(path.parent_path().string());
        return !names || std::ranges::count(*names, path.filename().string()) > 0;
    };
    for (; a != b; a = a.parent_path(), b = b.parent_path())
        if (a.filename() != b.filename() && is_listed(a) && is_listed(b))
            return false;
    return true;
}

// A run that has begun since brings back itself what it has set aside.
bool is_written_by_other(const std::string &file, cstr capture_path) {
    return std::ranges::any_of(finalize_marked_jobs(finalize_marker::job), [&](const std::string &jobid) {
        const auto job = finalize_read_ticket(jobid, finalize_marker::job);
        return job && !job->image_folder.empty() && job->capture_path != capture_path.view()
               && std::ranges::count(read_removal_list(job->capture_path).files, file,
                                     &removal_list::file::path);
    });
}

} // namespace

// Only a first run makes the folder, and never the finalize path above it: that of a share which is not
// mounted would come to lie on the local disk.
void delivery::open() {
    const std::string &folder = *head_.image_path;
    places_ = finalize_output_folders(ticket_);
    check_places();
    if (resumes_ && !tvk_exists(folder))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", folder.c_str());
    answers_ = answers(ticket_, folder, head_.text_path.value_or(folder), head_.index_file);
    list_ = read_removal_list(ticket_.capture_path);
    for (removal_list::file &file : list_.files)
        names_.emplace(file.path, &file);
    if (!resumes_) {
        answers_.check(list_, log_);
        if (!ticket_.shown.images.empty()) // a backup may touch them during a pause
            std::ranges::for_each(list_.files, mark_as_known);
    }
    if (!progress_.make_folder(folder)) // the statement that needs it fails
        return;
    folder_.reset(tvk_open(folder, O_PATH | O_DIRECTORY));
    for (const std::string &mount : finalize_mounts_of(places_))
        mounts_[mount].reset(tvk_open(mount, O_PATH | O_DIRECTORY));
    struct stat status {};
    ::fstat(folder_.get(), &status);
    // Not the number of the device, which changes when a share is mounted again.
    const std::string number = std::to_string(status.st_ino);
    if (!resumes_) {
        ticket_.image_folder = number;
        return sync_folder(folder); // else it could be missing after a power cut
    }
    is_renumbered_ = !(ticket_.image_folder + ' ').starts_with(number + ' '); // older versions add a path
}

void delivery::check_folder() const {
    if (folder_ && !is_still_at(folder_.get(), head_.image_path))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the folder of the outputs has gone >%s<",
                  head_.image_path->c_str());
    for (const auto &[mount, folder] : mounts_) // some outputs may have a server of their own
        if (!is_still_at(folder.get(), mount))
            log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: what was mounted has gone >%s<", mount.c_str());
}

// The texts and the trace log may have a server of their own.
void delivery::check_places() const {
    check_folder();
    if (const std::string missing = finalize_missing_folder(ticket_.capture_path, places_); !missing.empty())
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", missing.c_str());
}

void delivery::begin(const std::string &file, int position, bool is_page) {
    step_.emplace(file, false);
    if (!contains(file))
        return;
    const removal_list::file &noted = *names_.at(file);
    // The build has looked for it, but another workstation may have been faster.
    if (!outputs_.contains(file) && answers_.must_be_new(file) && tvk_exists(file)
        && !(owns_all_ || (resumes_ && is_as_delivered(noted))))
        log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: File >%s< exist", file.c_str());
    const bool is_done = position <= progress_.done();
    if (resumes_ && !owns_all_ && !is_done && !outputs_.contains(file)) // others have worked there meanwhile
        answers_.check({.files = {noted}}, log_);
    // What became of it before a kill is not known.
    outputs_.emplace(file, output{position, is_page, is_done && (owns_all_ || !noted.stamp.empty())});

    // A folder that holds outputs already is never made again, since they would be missing in it.
    const std::string folder = fs::path(file).parent_path();
    const bool is_first = output_folders_.insert(folder).second, is_there = tvk_exists(folder);
    if (((!is_first || is_done) && !is_there) || (is_done && is_renumbered_ && !tvk_exists(file)))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the outputs have gone from >%s<", folder.c_str());
    if (!is_first || !is_there)
        return;
    // What copies left there that were broken off with their share, or killed: nobody else removes it.
    for (const std::string &name : dir_list(folder, ".tmp").value_or(std::vector<std::string>()))
        if (std::string target = atomic_file_target(name);
            !target.empty() && contains(gen_path({folder, target})))
            tvk_unlink(gen_path({folder, name}));
}

void delivery::end_step(bool scripts_run) {
    for (const auto &[file, has_old] : step_) {
        tvk_unlink(old_path(file)); // also that of another job, which would come back later
        const auto made = outputs_.find(file);
        if (struct stat status{}; made != outputs_.end() && tvk_stat(file, status) == 0) {
            made->second.is_there |= !scripts_run;
            made->second.is_filled = status.st_size > 0;
            give_to_group_of_folder(file, status.st_gid);
        }
    }
    step_.clear();
}

// Whoever has asked for the file may have another account than the queue, with only that group in common.
void delivery::give_to_group_of_folder(const std::string &file, gid_t group) {
    struct stat folder {};
    if (tvk_stat(fs::path(file).parent_path().string(), folder) != 0 || folder.st_gid == group
        || ::lchown(file.c_str(), uid_t(-1), folder.st_gid) == 0 || std::exchange(has_told_of_group_, true))
        return;
    log_.line("INFO: >%s< keeps the account's own group", file.c_str());
}

void delivery::keep_old(const std::string &file) {
    if (contains(file) && answers_.must_be_new(file)) { // half of one that was its own
        tvk_unlink(file);
        return;
    }
    struct stat status {};
    const std::string old = old_path(file);
    // One that waits there already is what a killed run has put there: in its place stands half a file.
    if (::lstat(old.c_str(), &status) != 0) {
        if (::lstat(file.c_str(), &status) != 0 || S_ISDIR(status.st_mode))
            return;
        if (tvk_rename(file, old) != 0)
            log_.fail(FINALIZE_ERR_MOVE, "ERROR: move file >%s<->%s<", file.c_str(), old.c_str());
    }
    step_[file] = true;
}

void delivery::restore_old(const std::string &file) {
    outputs_.erase(file); // what stands there is not this run's
    const auto left = step_.extract(file);
    if (!left || !left.mapped()) {
        if (contains(file)) // and nothing stands there
            names_[file]->stamp.clear();
        return;
    }
    if (tvk_rename(old_path(file), file) != 0)
        log_.line("WARNING: move file back >%s<", file.c_str());
    else if (contains(file))
        mark_as_known(*names_[file]);
}

void delivery::restore_all() {
    for (const auto &[file, has_old] : std::map(step_))
        if (has_old)
            restore_old(file);
}

std::vector<std::string> delivery::files_there() const {
    std::vector<std::string> files;
    for (const auto &[file, made] : outputs_)
        if (made.is_there && tvk_exists(file))
            files.push_back(file);
    return files;
}

void delivery::allow_to_miss(const std::vector<std::string> &files, bool scripts_run) {
    for (const std::string &file : files)
        outputs_.at(file).is_there = !scripts_run && tvk_exists(file);
}

bool delivery::check(bool captures_go, bool has_errors) {
    check_places();
    const bool has_batch = !cstr(head_.batch_file).empty();
    bool has_all = true, has_lost = false;
    std::optional<int> first_damaged; // position
    files_by_number by_number;
    std::map<std::string, std::string> by_name;
    for (const auto &[file, made] : outputs_) {
        struct stat status {};
        if (tvk_stat(file, status) != 0) {
            if (captures_go && !has_batch)
                log_.fail(FINALIZE_ERR_MISSING_FILES, "ERROR: missing output >%s<", file.c_str());
            if (made.is_there)
                log_.line("WARNING: missing output >%s<", file.c_str());
            has_lost |= made.is_there;
            has_all = false;
            continue;
        }
        auto [same_number, new_number] = by_number.try_emplace({status.st_dev, status.st_ino}, file);
        auto [same_name, new_name] = by_name.try_emplace(to_lower(file), file);
        if (!new_number || (!new_name && is_one_file_by_case(file, same_name->second)))
            log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: one file for two outputs >%s<>%s<",
                      (new_number ? same_name->second : same_number->second).c_str(), file.c_str());
        if (is_damaged_as(file, file, made.is_page) || (status.st_size == 0 && made.is_filled)) {
            log_.line("ERROR: damaged since it was made >%s<", file.c_str());
            first_damaged = std::min(made.position, first_damaged.value_or(made.position));
        }
    }
    if (first_damaged) {
        progress_.step_back(*first_damaged);
        throw failure{FINALIZE_ERR_DAMAGED_OUTPUT};
    }
    const bool is_complete = !has_errors && (has_all || has_batch);
    note(is_complete);
    if (is_complete && !ticket_.merge && !ticket_.takes_marked_pages())
        name_leftovers(by_number);
    folder_.reset();
    mounts_.clear();
    return !has_lost;
}

void delivery::note(bool is_complete) {
    if (!progress_.has_begun() || !folder_)
        return;
    check_places();
    for (removal_list::file &file : list_.files) {
        const auto made = outputs_.find(file.path);
        if (is_complete || made != outputs_.end() || (owns_all_ && answers_.must_be_new(file.path)))
            file.stamp = file_stamp(file.path);
        else if (owns_all_ && answers_.has_changed(file)) // before the kill
            mark_as_known(file);
        if (file.stamp.empty() && made != outputs_.end() && made->second.is_there)
            file.stamp = "gone"; // which no script has carried off
    }
    if (tvk_copy_mem_to_file(list_.statements(), removal_list_path(ticket_.capture_path), 0) != 0)
        log_.line("WARNING: write >%s<", removal_list_path(ticket_.capture_path).c_str());
}

// The files that earlier runs have made in these folders and this one has not. They may be the last pages of
// a book that has lost some, or all that there is of the masters: only the operator knows.
void delivery::name_leftovers(const files_by_number &outputs) const {
    int count = 0;
    for (const removal_list::file &file : list_.leftovers) {
        struct stat status {};
        const bool is_beside = file.path.starts_with(*head_.image_path + '/')
                               || output_folders_.contains(fs::path(file.path).parent_path());
        if (!is_beside || !is_as_delivered(file) || tvk_stat(file.path, status) != 0
            || outputs.contains({status.st_dev, status.st_ino})) // by another spelling
            continue;
        log_.line("INFO: still there from an earlier run >%s<", file.path.c_str());
        count++;
    }
    if (count)
        progress_.try_to_note({{FINALIZE_KEY_LEFTOVERS, count}});
}

bool delivery::uploads_later() const {
    static const std::regex later(" - fuse(\\.rclone | [a-z]{1,7}://)");
    std::set<std::string> devices, folders = output_folders_;
    folders.insert(*head_.image_path);
    for (const std::string &folder : folders)
        if (struct stat status{}; tvk_stat(folder, status) == 0)
            devices.insert(format(" %u:%u ", ::major(status.st_dev), ::minor(status.st_dev)));
    std::ifstream mounts("/proc/self/mountinfo");
    for (std::string mount; std::getline(mounts, mount);)
        if (std::regex_search(mount, later) && std::ranges::any_of(devices, [&](const auto &device) {
                return mount.find(device) != mount.npos;
            }))
            return true;
    return false;
}

} // namespace ktl::finalize

void finalize_restore_old_files(cstr capture_path) {
    for (const auto &file : ktl::finalize::read_removal_list(capture_path).files)
        if (const std::string old = ktl::finalize::old_path(file.path);
            tvk_exists(old) && !ktl::finalize::is_written_by_other(file.path, capture_path)
            && tvk_rename(old, file.path) != 0)
            LogPrint(1, "finalize_restore_old_files: ERROR move back >%s<\n", file.path.c_str());
}
