// Whether what a run has written is still there: disks are unplugged, shares go away, and people tidy up.
#include "base/files/misc_io.h"
#include "finalize/finalize_path.h"
#include "finalize/run.h"

#include <fcntl.h>

namespace ktl::finalize {

// Only a first run makes the folder, and never the finalize path above it: that of a share which is not
// mounted would come to lie on the local disk.
void run::open_destination() {
    const std::string &folder = *head_.image_path;
    places_ = finalize_output_folders(ticket_);
    check_places();
    if (resumes_ && !tvk_exists(folder))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", folder.c_str());
    delivery_.open(answers(ticket_, folder, head_.text_path.value_or(folder), head_.index_file));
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

// The texts and the trace log may have a server of their own.
void run::check_places() const {
    if (const std::string missing = finalize_missing_folder(capture_path_, places_); !missing.empty())
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: missing folder >%s<", missing.c_str());
}

void run::check_destination() const {
    struct stat opened {
    }, found{};
    if (destination_
        && (::fstat(destination_.get(), &opened) != 0 || tvk_stat(*head_.image_path, found) != 0
            || opened.st_dev != found.st_dev || opened.st_ino != found.st_ino))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the folder of the outputs has gone >%s<",
                  head_.image_path->c_str());
}

// A folder that holds outputs already is never made again, since they would be missing in it.
void run::begin_output(const std::string &file, const std::string &folder) {
    delivery_.begin(file, cur_pos_, !srcid_.empty(), recovered());
    const bool is_first = output_folders_.insert(folder).second;
    if (((!is_first || recovered()) && !tvk_exists(folder))
        || (recovered() && is_renumbered_ && !tvk_exists(file)))
        log_.fail(FINALIZE_ERR_NO_DESTINATION, "ERROR: the outputs have gone from >%s<", folder.c_str());
    if (is_first)
        delivery_.remove_broken_copies(folder);
}

// The last look at the outputs, which a later program, or the server that holds them, may have damaged. False
// when one has gone that no batch script has carried off.
bool run::check_outputs(bool captures_go) {
    check_places();
    const bool has_batch = !cstr(head_.batch_file).empty();
    const delivery::findings found = delivery_.check(!captures_go || has_batch);
    if (found.first_damaged) {
        progress_.step_back(*found.first_damaged);
        throw failure{FINALIZE_ERR_DAMAGED_OUTPUT};
    }
    const bool is_complete = errors_ == 0 && (found.is_complete || has_batch);
    note_delivery(is_complete);
    if (is_complete && !ticket_.merge && !ticket_.takes_marked_pages())
        if (const int count = delivery_.name_leftovers(found.files, *head_.image_path, output_folders_))
            note(FINALIZE_KEY_LEFTOVERS, count);
    delivery_.close();
    destination_.reset();
    return !found.has_lost;
}

// By this the next run of the job tells its own files from those that others have put there since.
void run::note_delivery(bool is_complete) {
    if (!progress_.has_begun() || !destination_)
        return;
    check_destination();
    check_places();
    delivery_.note(is_complete);
}

} // namespace ktl::finalize
