// The files that a run delivers: whose file stands under each name, and what becomes of it.
//
// A file that may be replaced waits beside the new one, as ".NAME.old", until that is whole; when the run is
// broken off it comes back. After an end in order the removal list tells by size and time which files are the
// job's own. After a kill or a power cut all that stand under its names are.
#pragma once

#include "finalize/answers.h"

#include <map>
#include <optional>
#include <set>
#include <unordered_map>

namespace ktl::finalize {

// Every step throws a failure when it cannot be done.
class delivery {
public:
    delivery(std::string capture_path, const finalize_ticket_t &ticket, const job_log &log)
        : capture_path_(std::move(capture_path)),
          resumes_(!ticket.image_folder.empty()),
          owns_all_(resumes_ && !ticket.machine.empty()),
          log_(log) {}

    // A run that has not begun looks whether the answers hold still.
    void open(const answers &answered);
    const answers &answered() const { return answers_; }
    // Other files are only steps on the way.
    bool contains(const std::string &file) const { return names_.contains(file); }

    // The run comes to a file at this position, where an earlier run may have done the work. Fails when the
    // name must be new and somebody has taken it.
    void begin(const std::string &file, int position, bool is_page, bool is_done);
    // What copies into the folder left that were broken off with their share, or killed: nobody else removes
    // it.
    void remove_broken_copies(const std::string &folder) const;

    // The files of the step at hand.
    void add_to_step(const std::string &file) { step_.insert(file); }
    bool is_in_step(const std::string &file) const { return step_.contains(file); }
    void leave_step() { step_.clear(); }
    // They are made. While scripts still run, these may carry them off.
    void end_step(bool scripts_run);

    // Before an outside program makes a file. It may destroy the one that stands there, and then fail.
    void keep_old(const std::string &file);
    void restore_old(const std::string &file);
    void restore_all();
    static void remove_old(const std::string &file);

    // The script of the last page may carry off all that are there before it.
    std::vector<std::string> files_there() const;
    void allow_to_miss(const std::vector<std::string> &files, bool scripts_run);

    using files_by_number = std::map<std::pair<dev_t, ino_t>, std::string>;
    struct findings {
        files_by_number files;
        bool is_complete = true, has_lost = false; // the second: one that no script has carried off
        std::optional<int> first_damaged;          // position
    };
    // Fails for a missing file unless `may_miss`.
    findings check(bool may_miss) const;
    void note(bool is_complete);
    // The files that earlier runs have made in these folders and this one has not. They may be the last pages
    // of a book that has lost some, or all that there is of the masters: only the operator knows.
    int name_leftovers(const files_by_number &outputs, const std::string &images,
                       const std::set<std::string> &folders) const;
    void close() { outputs_.clear(); }

private:
    struct output {
        int position;           // of the statement that began it
        bool is_page;           // it holds no other
        bool is_there;          // when its step had ended, with nothing left running that may carry it off
        bool is_filled = false; // when its step had ended
    };

    const std::string capture_path_;
    const bool resumes_, owns_all_; // an earlier run has begun; and was killed
    const job_log &log_;
    answers answers_;
    removal_list list_;
    std::unordered_map<std::string, removal_list::file *> names_;
    std::map<std::string, output> outputs_; // that the run has come to
    std::set<std::string> step_;
    std::vector<std::string> kept_; // those in whose place another stood
};

} // namespace ktl::finalize
