// The files that a run delivers: whether their folder is still there, whose file stands under each name, and
// what becomes of it.
//
// A file that a program or a page script may replace waits beside the new one, as ".NAME.old", until that is
// whole; when the run is broken off it comes back. After an end in order the removal list tells by size and
// time which files are the job's own. After a kill or a power cut all that stand under its names are.
#pragma once

#include "finalize/answers.h"
#include "finalize/command_file.h"
#include "finalize/progress.h"

#include <map>
#include <optional>
#include <set>
#include <unordered_map>

namespace ktl::finalize {

// Every step throws a failure when it cannot be done.
class delivery {
public:
    // The head may be read later, but before open(), which notes in the ticket which folder that is.
    delivery(finalize_ticket_t &ticket, const head_t &head, progress &progress, const job_log &log)
        : ticket_(ticket),
          head_(head),
          resumes_(!ticket.image_folder.empty()),
          owns_all_(resumes_ && !ticket.machine.empty()),
          progress_(progress),
          log_(log) {}

    // A run that has not begun looks whether the answers hold still.
    void open();
    const answers &answered() const { return answers_; }
    bool resumes() const { return resumes_; }
    // Disks are unplugged, and shares go away.
    void check_folder() const;
    // Other files are only steps on the way.
    bool contains(const std::string &file) const { return names_.contains(file); }

    // The statement at this position comes to a file, which belongs to the step at hand from here on. Fails
    // when the name must be new and somebody has taken it, or when the file has changed during a pause.
    void begin(const std::string &file, int position, bool is_page);
    bool is_in_step(const std::string &file) const { return step_.contains(file); }
    // The files of the step are made. While scripts still run, these may carry them off.
    void end_step(bool scripts_run);

    // Before an outside program makes a file. It may destroy the one that stands there, and then fail.
    void keep_old(const std::string &file);
    void restore_old(const std::string &file);
    void restore_all();

    // The script of the last page may carry off all that are there before it.
    std::vector<std::string> files_there() const;
    void allow_to_miss(const std::vector<std::string> &files, bool scripts_run);

    // The last look at the files, which a later program, or the server that holds them, may have damaged.
    // False when one has gone that no batch script has carried off.
    bool check(bool captures_go, bool has_errors);
    // By this the next run of the job tells its own files from those that others have put there since.
    void note(bool is_complete);
    // Some mounts confirm each write, and their server may refuse it afterwards: nobody hears of that.
    bool uploads_later() const;

private:
    struct output {
        int position;           // of the statement that began it
        bool is_page;           // it holds no other
        bool is_there;          // when its step had ended, with nothing left running that may carry it off
        bool is_filled = false; // when its step had ended
    };
    using files_by_number = std::map<std::pair<dev_t, ino_t>, std::string>;

    void check_places() const;
    void give_to_group_of_folder(const std::string &file, gid_t group);
    void name_leftovers(const files_by_number &outputs) const;

    finalize_ticket_t &ticket_;
    const head_t &head_;
    const bool resumes_, owns_all_; // an earlier run has begun; and was killed
    progress &progress_;
    const job_log &log_;
    answers answers_;
    std::vector<std::string> places_;         // finalize_output_folders()
    unique_fd folder_;                        // of the images, until all is complete
    std::map<std::string, unique_fd> mounts_; // of all outputs, for as long
    bool is_renumbered_ = false; // that is another folder, or its share gives new numbers when it is mounted
    removal_list list_;
    std::unordered_map<std::string, removal_list::file *> names_;
    std::map<std::string, output> outputs_; // that the run has come to
    std::set<std::string> output_folders_;
    std::map<std::string, bool> step_; // its files, and whether another stood in their place
    bool has_told_of_group_ = false;
};

} // namespace ktl::finalize
