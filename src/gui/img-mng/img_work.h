// The image manager's worker: slow tasks are prepared one after the other beside the main loop, and finished
// on it. The thread never waits for the main loop, so that one may always wait for the thread.
#pragma once

#include "gui/toolkit/widget.h"
#include "img-list/page_work.h"

#include <atomic>
#include <deque>
#include <thread>

class img_work {
public:
    using preparation = std::function<prepared_pages(const ktl::stop_flag &stop)>;
    struct task {
        // Looks at the job when the task's turn has come, and gives the work for the thread.
        std::function<preparation()> start;
        // False when it cannot be finished now; it is asked again a moment later.
        std::function<bool(const prepared_pages &result)> finish;
        std::string changes{}; // the id of the page whose picture it changes
    };

    ~img_work() { cancel(); }

    void add(task next);
    // Also while the thread still ends a step of a stopped task.
    bool is_running() const { return !tasks_.empty() || preparing_; }
    bool changes(cstr page) const;
    // Drops the task for this page that was added last, also one that runs. False when there is none.
    bool take_back(cstr page);
    // No task is finished after this.
    void stop();
    // The same, and the thread has ended.
    void cancel();

private:
    void start_next();
    void interrupt();
    void finish(const std::shared_ptr<prepared_pages> &result);

    std::deque<task> tasks_; // the first one runs
    std::shared_ptr<ktl::stop_flag> stop_ = std::make_shared<ktl::stop_flag>();
    std::atomic<int> preparing_ = 0;
    std::jthread thread_;
    ktl::timer retry_;
};
