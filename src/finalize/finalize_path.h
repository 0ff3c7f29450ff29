// The folders to which a job delivers, and whether they are there.
//
// Where a disk or share is mounted there is a folder also while it is off. A book that went there would be
// hidden once it is back. So the home notes, for each host, the mount points on which jobs have delivered:
// while this host finds no mount there, the folder is missing.
#pragma once

#include "finalize/removal_list.h"
#include "finalize/ticket.h"

#include <filesystem>
#include <set>

// Whether a job may deliver into a folder of this name: 0, or FINALIZE_ERR_INVALID_PATH with a log line. What
// somebody has chosen, such as a share that the desktop has mounted, may be called as it likes.
int finalize_check_finalize_path(cstr capture_path, cstr path);

// The finalize path of a job, or that of the set-up: the folder under which the books of all jobs go. It is
// the one of them in which the destination lies. A job that names a folder of its own has the folder above
// it.
std::string finalize_path_above(cstr capture_path, cstr destination);
// Whether a folder is such a finalize path or lies above one: whoever empties it takes the books of other
// jobs.
bool finalize_holds_all_books(cstr capture_path, cstr folder);

// What a request has to know before it hands a job over. Folders and files that the job lacks are empty.
struct finalize_outputs_t {
    bool has_formats = true;
    bool has_texts = false; // a trace log, or a text file for each page
    bool needs_ocr = false, needs_mpage_ocr = false;
    std::optional<std::string> image_path; // none when the script has no function for it
    std::string text_path;
    std::string trace_path, trace_file;
};

// None when the job has no script that compiles.
std::optional<finalize_outputs_t> finalize_get_outputs(cstr capture_path);

// The other jobs that wait, run or are paused, and deliver into this folder or one below it. Their tickets
// name the destination as `image_path`.
std::vector<finalize_ticket_t> finalize_other_jobs_in(cstr folder, cstr own_jobid);

// The folders of a job's images, its texts and its trace log, as far as it has them. Once it is built, also
// those in them that may lead to a server of their own, such as one for the masters.
std::vector<std::string> finalize_output_folders(const finalize_ticket_t &ticket);
// The build finds the latter, since it may ask the server about each page: on the way from the known folders
// to the files, all that are links or mount points, or called like one that is noted.
std::vector<std::string> finalize_ways_elsewhere(const std::vector<ktl::finalize::removal_list::file> &files,
                                                 std::set<std::filesystem::path> known);

// What is missing for these folders of one job, of which the first is that of the images: a mount point on
// the way to one of them, or the finalize path above it. Elsewhere the texts and the trace log may have new
// folders for each book: there it is the first that this account cannot make. Empty when all are there, and
// then their mounts are noted.
std::string finalize_missing_folder(cstr capture_path, const std::vector<std::string> &folders);
// The mount points on which they lie, but for "/".
std::set<std::string> finalize_mounts_of(const std::vector<std::string> &folders);
// A noted mount point on the way to a folder, or also inside it, at which nothing is mounted: the folder must
// then not be made. Empty for none.
std::string finalize_missing_mount(cstr folder, bool or_inside = false);
// The operator knows that it has gone for good.
void finalize_forget_mount(cstr mount);

// What a queued job needs and cannot find: its captures, a folder as above or the home. Else empty, also for
// a job whose deletion has begun.
std::string finalize_missing_path(cstr jobid);
