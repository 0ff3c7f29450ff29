// The finalize queue of this home in a program of its own, which works until the test says stop: between any
// two of its changes on disk it can be stopped, steered, killed, or lose its power.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"

#include <string>
#include <sys/types.h>
#include <vector>

namespace ktl::test {

class queue_process {
public:
    // `boot` names the start of the computer. With a folder for `remains` the power can be cut.
    explicit queue_process(const std::string &boot, const std::string &remains = "");
    // Closes the program as an operator does, also in the midst of a job.
    ~queue_process();
    queue_process(const queue_process &) = delete;

    // Lets it work until it stands before that change from now on, or has nothing left to do: then false.
    // Starting a program is a change too, and that one runs on. 0 lets it come to its end.
    [[nodiscard]] bool stands_before(int change);
    // Whether it stands there with an outside program, which runs on.
    bool runs_program() const { return runs_program_; }
    // "pause", "start", "abort" or "remove", also while it stands. A job that it works on hears of it before
    // its next change.
    void tell(const std::string &order, const std::string &jobid);

    // While it stands: from then on its own writes find no room on the disk of the home.
    void fill_disk() { answer_ = 'f'; }
    // With the outside program that it waits for; what scripts have left running goes on.
    void kill();
    // Everything ends, and the home is as the disk then holds it. Gives the files that the program had
    // removed and that are back: the time of their last change is not theirs any more.
    std::vector<std::string> cut_power();

private:
    void go_on(char order, int change);

    const std::string remains_, mark_;
    unique_fd orders_, changes_;
    pid_t pid_ = 0;
    char answer_ = 'g'; // to the change before which it stands
    bool stands_ = false, may_listen_ = true, runs_program_ = false;
    bool is_idle_ = false; // although a thread beside the queue stands: it needs an order to go on
};

} // namespace ktl::test
