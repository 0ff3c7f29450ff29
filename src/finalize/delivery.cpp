#include "finalize/delivery.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "finalize/exec.h"
#include "finalize/status.h"
#include "image/whole_file.h"

#include <algorithm>
#include <climits>
#include <filesystem>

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

void delivery::open(const answers &answered) {
    answers_ = answered;
    list_ = read_removal_list(capture_path_);
    for (removal_list::file &file : list_.files)
        names_.emplace(file.path, &file);
    if (!resumes_)
        answers_.check(list_, log_);
}

void delivery::begin(const std::string &file, int position, bool is_page, bool is_done) {
    const removal_list::file &noted = *names_.at(file);
    // The build has looked for it, but another workstation may have been faster.
    if (!outputs_.contains(file) && answers_.must_be_new(file) && tvk_exists(file)
        && !(owns_all_ || (resumes_ && is_as_delivered(noted))))
        log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: File >%s< exist", file.c_str());
    // What became of it before a kill is not known.
    outputs_.emplace(file, output{position, is_page, is_done && (owns_all_ || !noted.stamp.empty())});
}

void delivery::remove_broken_copies(const std::string &folder) const {
    if (!tvk_exists(folder))
        return;
    for (const std::string &name : dir_list(folder, ".tmp").value_or(std::vector<std::string>()))
        if (std::string target = atomic_file_target(name);
            !target.empty() && contains(gen_path({folder, target})))
            tvk_unlink(gen_path({folder, name}));
}

void delivery::end_step(bool scripts_run) {
    for (const std::string &file : step_) {
        remove_old(file); // also that of another job, which would come back later
        const auto made = outputs_.find(file);
        if (struct stat status{}; made != outputs_.end() && tvk_stat(file, status) == 0) {
            made->second.is_there |= !scripts_run;
            made->second.is_filled = status.st_size > 0;
        }
    }
    step_.clear();
    kept_.clear();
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
    kept_.push_back(file);
}

void delivery::restore_old(const std::string &file) {
    outputs_.erase(file); // what stands there is not this run's
    step_.erase(file);
    if (std::erase(kept_, file) && tvk_rename(old_path(file), file) != 0)
        log_.line("WARNING: move file back >%s<", file.c_str());
}

void delivery::restore_all() {
    for (const std::string &file : std::vector(kept_))
        restore_old(file);
}

void delivery::remove_old(const std::string &file) {
    tvk_unlink(old_path(file));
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

delivery::findings delivery::check(bool may_miss) const {
    findings found;
    std::map<std::string, std::string> by_name;
    for (const auto &[file, made] : outputs_) {
        struct stat status {};
        if (tvk_stat(file, status) != 0) {
            if (!may_miss)
                log_.fail(FINALIZE_ERR_MISSING_FILES, "ERROR: missing output >%s<", file.c_str());
            if (made.is_there)
                log_.line("WARNING: missing output >%s<", file.c_str());
            found.has_lost |= made.is_there;
            found.is_complete = false;
            continue;
        }
        auto [same_number, new_number] = found.files.try_emplace({status.st_dev, status.st_ino}, file);
        auto [same_name, new_name] = by_name.try_emplace(to_lower(file), file);
        if (!new_number || (!new_name && is_one_file_by_case(file, same_name->second)))
            log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: one file for two outputs >%s<>%s<",
                      (new_number ? same_name->second : same_number->second).c_str(), file.c_str());
        if (is_damaged_as(file, file, made.is_page) || (status.st_size == 0 && made.is_filled)) {
            log_.line("ERROR: damaged since it was made >%s<", file.c_str());
            found.first_damaged = std::min(made.position, found.first_damaged.value_or(made.position));
        }
    }
    return found;
}

void delivery::note(bool is_complete) {
    for (removal_list::file &file : list_.files) {
        const auto made = outputs_.find(file.path);
        if (is_complete || made != outputs_.end() || (owns_all_ && answers_.must_be_new(file.path)))
            file.stamp = file_stamp(file.path);
        if (file.stamp.empty() && made != outputs_.end() && made->second.is_there)
            file.stamp = "gone"; // which no script has carried off
    }
    if (tvk_copy_mem_to_file(list_.statements(), removal_list_path(capture_path_), 0) != 0)
        log_.line("WARNING: write >%s<", removal_list_path(capture_path_).c_str());
}

int delivery::name_leftovers(const files_by_number &outputs, const std::string &images,
                             const std::set<std::string> &folders) const {
    return int(std::ranges::count_if(list_.leftovers, [&](const removal_list::file &file) {
        struct stat status {};
        const bool is_beside =
            file.path.starts_with(images + '/') || folders.contains(fs::path(file.path).parent_path());
        if (!is_beside || !is_as_delivered(file) || tvk_stat(file.path, status) != 0
            || outputs.contains({status.st_dev, status.st_ino})) // by another spelling
            return false;
        log_.line("INFO: still there from an earlier run >%s<", file.path.c_str());
        return true;
    }));
}

} // namespace ktl::finalize

void finalize_restore_old_files(cstr capture_path) {
    for (const auto &file : ktl::finalize::read_removal_list(capture_path).files)
        if (const std::string old = ktl::finalize::old_path(file.path);
            tvk_exists(old) && !ktl::finalize::is_written_by_other(file.path, capture_path)
            && tvk_rename(old, file.path) != 0)
            LogPrint(1, "finalize_restore_old_files: ERROR move back >%s<\n", file.path.c_str());
}
