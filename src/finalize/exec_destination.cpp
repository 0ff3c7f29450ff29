// Whether what a run has written is still there: disks are unplugged, shares go away, and people tidy up.
#include "base/core/ascii.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "finalize/destination.h"
#include "finalize/finalize_path.h"
#include "finalize/run.h"
#include "image/whole_file.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>

namespace ktl::finalize {

namespace {

namespace fs = std::filesystem;

bool is_same(const struct stat &a, const struct stat &b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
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

} // namespace

// Only a first run makes the folder, and never the finalize path above it: that of a share which is not
// mounted would come to lie on the local disk.
void run::open_destination() {
    const std::string &folder = *head_.image_path;
    std::string missing = finalize_missing_place(capture_path_, finalize_output_folders(ticket_));
    if (missing.empty() && resumes_ && !tvk_exists(folder))
        missing = folder;
    if (!missing.empty())
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", missing.c_str());
    answers_ = answers(ticket_, folder, head_.text_path.value_or(folder), head_.index_file);
    delivery_ = read_removal_list(capture_path_);
    for (removal_list::file &file : delivery_.files)
        final_outputs_.emplace(file.path, &file);
    if (!resumes_)
        answers_.check(delivery_, log_);
    if (!make_folder(folder)) // the statement that needs it fails
        return;
    destination_.reset(tvk_open(folder, O_PATH | O_DIRECTORY));
    struct stat status {};
    ::fstat(destination_.get(), &status);
    // Not the number of the device, which changes when a share is mounted again.
    const std::string number = std::to_string(status.st_ino);
    if (!resumes_) {
        ticket_.image_folder = number;
        return sync_folder(folder); // else it could be missing after a power cut
    }
    is_renumbered_ = !(ticket_.image_folder + ' ').starts_with(number + ' '); // older versions add a path
}

void run::check_destination() const {
    struct stat opened {
    }, found{};
    if (destination_
        && (::fstat(destination_.get(), &opened) != 0 || tvk_stat(*head_.image_path, found) != 0
            || !is_same(opened, found)))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the folder of the outputs has gone >%s<",
                  head_.image_path->c_str());
}

// Whether an earlier run of this command file has made what stands there. One that ended in order has noted
// each file.
bool run::is_own_output(const std::string &file) const {
    return owns_all_ || (resumes_ && is_as_delivered(*final_outputs_.at(file)));
}

// A folder that holds outputs already is never made again, since they would be missing in it.
void run::begin_output(const std::string &file, const std::string &folder) {
    // The build has looked for it, but another workstation may have been faster.
    if (!outputs_.contains(file) && answers_.must_be_new(file) && tvk_exists(file) && !is_own_output(file))
        log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: File >%s< exist", file.c_str());
    // What became of it before a kill is not known.
    const bool was_there = recovered() && (owns_all_ || !final_outputs_.at(file)->stamp.empty());
    outputs_.emplace(file, output{cur_pos_, !srcid_.empty(), was_there});
    const bool is_first = output_folders_.insert(folder).second;
    if (((!is_first || recovered()) && !tvk_exists(folder))
        || (recovered() && is_renumbered_ && !tvk_exists(file)))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the outputs have gone from >%s<", folder.c_str());
    if (is_first)
        remove_broken_copies(folder);
}

// What copies left that were broken off with their share, or killed: nobody else removes it.
void run::remove_broken_copies(const std::string &folder) const {
    if (!tvk_exists(folder))
        return;
    for (const std::string &name : dir_list(folder, ".tmp").value_or(std::vector<std::string>()))
        if (std::string target = atomic_file_target(name);
            !target.empty() && final_outputs_.contains(gen_path({folder, target})))
            tvk_unlink(gen_path({folder, name}));
}

// The last look at the outputs, which a later program, or the server that holds them, may have damaged. False
// when one has gone that no batch script has carried off.
bool run::check_outputs(bool captures_go) {
    const bool has_batch = !cstr(head_.batch_file).empty();
    bool is_complete = errors_ == 0, has_all = true;
    std::optional<int> first_damaged;
    files_by_number by_number;
    std::map<std::string, std::string> by_name;
    for (const auto &[file, made] : outputs_) {
        struct stat status {};
        if (tvk_stat(file, status) != 0) {
            if (captures_go && !has_batch)
                log_.fail(FINALIZE_ERR_MISSING_FILES, "ERROR: missing output >%s<", file.c_str());
            if (made.is_there) {
                log_.line("WARNING: missing output >%s<", file.c_str());
                has_all = false;
            }
            is_complete = is_complete && has_batch;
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
        step_back(*first_damaged);
        throw failure{FINALIZE_ERR_DAMAGED_OUTPUT};
    }
    note_delivery(is_complete);
    if (is_complete)
        name_leftovers(by_number);
    outputs_.clear();
    destination_.reset();
    return has_all;
}

// By this the next run of the job tells its own files from those that others have put there since.
void run::note_delivery(bool is_complete) {
    if (!writes_ || !destination_)
        return;
    check_destination();
    for (removal_list::file &file : delivery_.files) {
        const auto made = outputs_.find(file.path);
        if (is_complete || made != outputs_.end() || (owns_all_ && answers_.must_be_new(file.path)))
            file.stamp = file_stamp(file.path);
        if (file.stamp.empty() && made != outputs_.end() && made->second.is_there)
            file.stamp = "gone"; // which no script has carried off
    }
    if (tvk_copy_mem_to_file(delivery_.statements(), removal_list_path(capture_path_), 0) != 0)
        log_.line("WARNING: write >%s<", removal_list_path(capture_path_).c_str());
}

// The files that earlier runs have made beside these and this one has not. They may be the last pages of a
// book that has lost some, or all that there is of the masters: only the operator knows.
void run::name_leftovers(const files_by_number &outputs) {
    if (ticket_.merge || ticket_.takes_marked_pages())
        return;
    const int count = int(std::ranges::count_if(delivery_.leftovers, [&](const removal_list::file &file) {
        struct stat status {};
        const bool is_beside = file.path.starts_with(*head_.image_path + '/')
                               || output_folders_.contains(fs::path(file.path).parent_path());
        if (!is_beside || !is_as_delivered(file) || tvk_stat(file.path, status) != 0
            || outputs.contains({status.st_dev, status.st_ino})) // by another spelling
            return false;
        log_.line("INFO: still there from an earlier run >%s<", file.path.c_str());
        return true;
    }));
    if (count && !note_in_ticket([&](ktl_cfg_handle_t ticket) {
            return ktl_cfg_id_set_int(ticket, FINALIZE_KEY_LEFTOVERS, count);
        }))
        log_.line("WARNING: write finalize job file");
}

} // namespace ktl::finalize
