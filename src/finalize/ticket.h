// The files by which a job travels through the finalize queue.
//
// A request leaves a ticket, named after the job id, in the environment's finalize folder. From there on the
// file only changes its extension: it is the marker of the job's state, for every program that looks.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <initializer_list>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

enum class finalize_marker {
    ticket, // waits to be picked up
    job,    // in the queue
    paused,
    ready,
    modified,
    error,
    deleted,
    deleted2 // finalized, then deleted
};

enum : int { FINALIZE_KEEP_JOB = 0, FINALIZE_THEN_DELETE = 1, FINALIZE_ONLY_DELETE = 2 };

// Which pages are finalized.
enum : int {
    FINALIZE_ALL_IMAGES = 0,
    FINALIZE_MARKED_IMAGES = 4,
    FINALIZE_MARKED_IMAGES_NORMAL = 5, // the others keep their numbers, as placeholders
    FINALIZE_WITHOUT_PLACEHOLDER = 6
};

// Whose outputs must be new. Those of a job are its images with all that lies beside them, and its texts
// where they have a folder of their own.
enum : int { FINALIZE_MERGE_ALL = 1, FINALIZE_MERGE_IMAGES = 2, FINALIZE_MERGE_TEXTS = 3 };

// What the operator saw when he answered the questions of a request. His answers hold for that only.
struct finalize_shown_t {
    std::string images; // the folder; empty where nobody was asked, and then nothing is looked at again
    std::string texts;  // theirs, where a question was about that too
    int files = 0;      // in the folder of the images, if they were counted
    // finalize_moment() of each folder before the look at it. Tickets of older versions have none.
    std::int64_t images_moment = 0, texts_moment = 0, trace_moment = 0;
};

struct finalize_ticket_t {
    std::string jobid;
    std::string capture_path;
    std::string ktl_job_file;
    int flags = 0; // for the numbering script
    int selection = FINALIZE_ALL_IMAGES;
    int delete_job = FINALIZE_KEEP_JOB;
    int del_dst_dir = 0;     // empty the destination first
    int merge = 0;           // FINALIZE_MERGE_, or 0 where files may be overwritten
    int delete_previous = 0; // first delete what the last run made
    int create_time = 0;
    std::string user, ktl_user; // of the system, and of the workstation
    finalize_shown_t shown;

    // Added on the way
    std::string image_path;
    std::string image_folder; // which folder that was when a run began to write, see delivery.h
    std::string machine;      // which computer wrote last, and since which start of it
    int safe_position = 0;    // in the command file: what was made up to there outlasts a power cut
    int output_complete = 0;  // everything is made and on disk, and the deletion of the job has begun
    int outcome = 0;          // the state in which a run has ended well; the queue may not have heard of it
    int leftovers = 0;        // files of earlier runs that this one has neither made nor removed
    int uploads = 0;          // the files may yet fail to reach their server
    int gone = 0;             // a file has vanished since it was delivered

    // Then the rest of the job's pages are in its captures or in an earlier delivery only.
    bool takes_marked_pages() const {
        return selection == FINALIZE_MARKED_IMAGES || selection == FINALIZE_MARKED_IMAGES_NORMAL;
    }
    // What it was to write is there, if there was anything.
    bool only_deletes() const { return delete_job == FINALIZE_ONLY_DELETE || output_complete; }
    // Whether no text, or nothing else, may replace a file.
    bool must_be_new(bool is_text) const {
        return merge == FINALIZE_MERGE_ALL
               || merge == (is_text ? FINALIZE_MERGE_TEXTS : FINALIZE_MERGE_IMAGES);
    }
    void merge_only(bool images, bool texts) {
        merge = images && texts ? FINALIZE_MERGE_ALL
                : images        ? FINALIZE_MERGE_IMAGES
                : texts         ? FINALIZE_MERGE_TEXTS
                                : 0;
    }
};

inline constexpr const char *FINALIZE_KEY_IMAGE_PATH = "FinalizeJob.ImagePath";
inline constexpr const char *FINALIZE_KEY_IMAGE_FOLDER = "FinalizeJob.ImageFolder";
inline constexpr const char *FINALIZE_KEY_MACHINE = "FinalizeJob.Machine";
inline constexpr const char *FINALIZE_KEY_SAFE_POSITION = "FinalizeJob.SafePosition";
inline constexpr const char *FINALIZE_KEY_OUTPUT_COMPLETE = "FinalizeJob.OutputComplete";
inline constexpr const char *FINALIZE_KEY_OUTCOME = "FinalizeJob.Outcome";
inline constexpr const char *FINALIZE_KEY_LEFTOVERS = "FinalizeJob.Leftovers";
inline constexpr const char *FINALIZE_KEY_UPLOADS = "FinalizeJob.Uploads";
inline constexpr const char *FINALIZE_KEY_GONE = "FinalizeJob.Gone";

std::string finalize_marker_path(cstr jobid, finalize_marker marker);
bool finalize_marker_exists(cstr jobid, finalize_marker marker);
// The ids of the jobs that have this marker, the oldest file first.
std::vector<std::string> finalize_marked_jobs(finalize_marker marker);
// Failures are logged.
bool finalize_marker_move(cstr jobid, finalize_marker from, finalize_marker to);
void finalize_marker_remove(cstr jobid, std::initializer_list<finalize_marker> markers);
// Where a run keeps its command file and its logs: the job's capture folder, unless that is to be deleted and
// holds no job of that id, or none any more.
std::string finalize_run_folder(cstr jobid, const finalize_ticket_t &ticket);
// A finalized job counts as edited from here on: what was delivered may lack something of it.
void finalize_mark_modified(cstr jobid);

// A state of status.h, by the first marker that exists; 0 for none, and for a job finalized and deleted.
int finalize_get_status(cstr jobid);
// The same by a marker's path, with or without its extension.
int finalize_file_get_status(cstr finalize_file);
// Of all jobs that have a marker, by id, from one look at the folder. Finalized and deleted is told here.
std::unordered_map<std::string, int> finalize_all_statuses();
// Not 0 while the job is in a queue: it must then be neither opened nor changed.
int finalize_active(cstr jobid);

// What a marker holds; missing keys are empty or 0.
finalize_ticket_t finalize_read_ticket(ktl_cfg_t &marker);
// Changes that of a job in the queue.
using finalize_notes_t = std::initializer_list<std::pair<const char *, ktl_cfg_value_t>>;
[[nodiscard]] bool finalize_note_in_ticket(cstr jobid, finalize_notes_t numbers_and_texts);
// None when the file is missing or damaged.
std::optional<finalize_ticket_t> finalize_read_ticket(cstr jobid, finalize_marker marker);

enum class finalize_submitted { queued, already_queued, not_written, not_renamed };

// Hands a job to the queue, as of now and in the name of the current user. What an earlier run left to be
// resumed is dropped.
[[nodiscard]] finalize_submitted finalize_submit(const finalize_ticket_t &ticket);
