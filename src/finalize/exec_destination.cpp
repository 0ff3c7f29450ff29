// Whether what a run has written is still there: disks are unplugged, shares go away, and people tidy up.
#include "base/core/ascii.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "finalize/destination.h"
#include "finalize/run.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>

namespace ktl::finalize {

namespace {

namespace fs = std::filesystem;

bool is_same(const struct stat &a, const struct stat &b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// Where the file system of a folder is mounted.
std::string mount_point_of(cstr folder) {
    fs::path place = fs::path(finalize_real_folder(folder)).parent_path();
    struct stat status {
    }, above{};
    if (tvk_stat(place.string(), status) == 0)
        while (place.has_relative_path() && tvk_stat(place.parent_path().string(), above) == 0
               && above.st_dev == status.st_dev)
            place = place.parent_path();
    return place.string();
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
    const bool resumes = crash_pos_ >= 0 && !noted_folder_.empty();
    const std::string finalize_path = finalize_path_above(capture_path_, folder);
    for (const std::string &needed : {finalize_path, resumes ? folder : ""})
        if (!needed.empty() && !tvk_exists(needed))
            log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", needed.c_str());
    if (!make_folder(folder)) // the statement that needs it fails
        return;

    final_outputs_ = listed_outputs(capture_path_);
    destination_.reset(tvk_open(folder, O_PATH | O_DIRECTORY));
    struct stat status {};
    ::fstat(destination_.get(), &status);
    // Not the number of the device, which changes when a share is mounted again.
    const std::string mount_point = mount_point_of(folder),
                      identity = std::to_string(status.st_ino) + ' ' + mount_point;
    if (resumes) {
        if (!noted_folder_.ends_with(' ' + mount_point))
            log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: not mounted any more >%s<", folder.c_str());
        is_renumbered_ = identity != noted_folder_;
        return;
    }
    sync_folder(folder); // else it could be missing after a power cut
    if (!note_in_ticket([&](ktl_cfg_handle_t ticket) {
            return ktl_cfg_id_set_str(ticket, FINALIZE_KEY_IMAGE_FOLDER, identity);
        }))
        log_.fail(FINALIZE_ERR_OPEN_TICKET, "ERROR: write finalize job file");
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

// A folder that holds outputs already is never made again, since they would be missing in it.
void run::begin_output(const std::string &file, const std::string &folder, bool is_text) {
    // The build has looked for it, but another workstation may have been faster. An earlier run may have made
    // it, even if it was killed before it could note that.
    const bool must_be_new =
        merge_ == FINALIZE_MERGE_ALL || merge_ == (is_text ? FINALIZE_MERGE_TEXTS : FINALIZE_MERGE_IMAGES);
    if (outputs_.insert(file).second && must_be_new && noted_folder_.empty() && tvk_exists(file))
        log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: File >%s< exist", file.c_str());
    bool was_written = !output_folders_.insert(folder).second || (recovered() && !after_power_cut());
    if ((was_written && !tvk_exists(folder)) || (recovered() && is_renumbered_ && !tvk_exists(file)))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the outputs have gone from >%s<", folder.c_str());
}

// The last look at the outputs. A batch script may have carried them off, and so may others where the
// captures stay.
void run::check_outputs(bool captures_go) {
    const bool may_miss = !captures_go || !cstr(head_.batch_file).empty();
    std::map<std::pair<dev_t, ino_t>, std::string> by_number;
    std::map<std::string, std::string> by_name;
    for (const std::string &file : outputs_) {
        struct stat status {};
        if (tvk_stat(file, status) != 0) {
            if (!may_miss)
                log_.fail(FINALIZE_ERR_MISSING_FILES, "ERROR: missing output >%s<", file.c_str());
            continue;
        }
        auto [same_number, new_number] = by_number.try_emplace({status.st_dev, status.st_ino}, file);
        auto [same_name, new_name] = by_name.try_emplace(to_lower(file), file);
        if (!new_number || (!new_name && is_one_file_by_case(file, same_name->second)))
            log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR: one file for two outputs >%s<>%s<",
                      (new_number ? same_name->second : same_number->second).c_str(), file.c_str());
    }
    outputs_.clear();
    destination_.reset();
}

} // namespace ktl::finalize
