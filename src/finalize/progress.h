// How far a run of a command file has come, and what of it outlasts a kill or a power cut.
//
// The position file tells how far a run came. That holds while the same machine has not been started anew,
// since only the program ended then. After a power cut, or on another workstation, all outputs since the safe
// position are made again, since neither times nor sizes tell which of them are whole.
#pragma once

#include "base/core/file_io.h"
#include "finalize/job_log.h"
#include "finalize/ticket.h"

#include <chrono>
#include <map>

namespace ktl::finalize {

// Positions are those of statements. Every step throws a failure when it cannot be done.
class progress {
public:
    progress(std::string jobid, finalize_ticket_t &ticket, std::string run_folder, const job_log &log)
        : jobid_(std::move(jobid)), run_folder_(std::move(run_folder)), ticket_(ticket), log_(log) {}

    // What an earlier run has left.
    void read();
    int done() const { return done_; }       // the last whose work is there
    int reached() const { return reached_; } // the last that was completed, whatever became of its work

    // All outputs that follow may be there after a kill; what cleared the way for them is never done again.
    void begin_outputs(int position, bool has_cleared);
    bool has_begun() const { return writes_; }

    // That one and all before it are done.
    void save(int position);
    // That one, and all behind it, has to be done again.
    void step_back(int position);
    // Whoever resumes then knows what the run has made, on any machine.
    void end_in_order(int position);

    // Makes a folder to which the run writes; false when it cannot be. Also called for work that is done
    // already: the run that did it may have been killed before it was on disk.
    bool make_folder(const std::string &folder);
    // Waits until all that was written to such folders is on disk.
    void sync();

    // Notes something in the job's ticket. The second is for what the run does not depend on: false, and a
    // warning, when it cannot.
    void note(finalize_notes_t notes) const;
    bool try_to_note(finalize_notes_t notes) const;

private:
    void write(int position);
    void make_safe(int position);

    const std::string jobid_, run_folder_;
    finalize_ticket_t &ticket_;
    const job_log &log_;
    int done_ = -1, reached_ = -1;
    int noted_ = -1; // in the position file
    bool writes_ = false;
    std::chrono::steady_clock::time_point next_sync_;
    std::map<dev_t, unique_fd> unsynced_; // a folder on each file system that was written to
};

} // namespace ktl::finalize
