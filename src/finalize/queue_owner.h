// Which program runs the finalize queue: one of all that share it.
//
// Programs of one machine tell by a lock. Between machines locks may not hold, so a file also names the
// machine.
#pragma once

#include "base/core/file_io.h"

#include <string>

class finalize_queue_owner {
public:
    ~finalize_queue_owner() { release(); }

    // Unless another program has the queue. After a kill, programs of the same machine get it again.
    bool take();
    // From another machine, which then lets go of it.
    bool take_over();
    void release();

    // Whether it has the queue and nobody has taken it over.
    bool holds() const;
    // The machine that had it at the last try; empty for this one.
    const std::string &other_host() const { return other_host_; }
    // The same for an operator, with the account of the program: "desk-a (anna)". Never empty after a try
    // that failed.
    const std::string &other_place() const { return other_place_; }

private:
    ktl::unique_fd lock_; // while it has the queue
    std::string other_host_, other_place_;
};

// Whether this machine still runs the queue, for a run that is about to delete something. True where no
// program has taken the queue. From any thread.
bool finalize_queue_is_own();

// The place of the program that runs the queue, as above; empty when none does.
std::string finalize_queue_place();
