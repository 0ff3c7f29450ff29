// The rows of the job browser: every job with its state in the finalize queue, which is kept current.
#pragma once

#include "base/files/dir.h"
#include "gui/dialog/list_view.h"
#include "job/job_list.h"

#include <future>

namespace ktl {

class job_table {
public:
    struct job : job_summary_t {
        int finalize_status = 0;
        bool removed = false;
        std::optional<list_view::row> row; // while it is shown
    };

    list_view list;

    GtkWidget *create(gpointer owner);
    // With `finalized_only` no other job is listed at first. Pointers to jobs last until the next call.
    void read(bool finalized_only);
    void show_all(bool all);
    bool shows_all() const { return all_; }

    std::vector<job *> selected();
    void replace(job &old, job_summary_t summary);
    void remove(job &gone);
    // Takes over what happened in the queue, and drops the jobs that were deleted. True when a row changed.
    bool update();
    // The same for a timer: a worker reads the folders, and a later call takes over what it found.
    bool poll();

private:
    // The new finalize states, by the index of the job. One whose file is gone counts as deleted.
    using changes = std::vector<std::pair<std::size_t, int>>;

    // Shares nothing with the table, so that it can look while the rows are in use.
    struct queue_watch {
        struct watched {
            std::string id, file;
            int status;
            bool gone = false;
        };
        changes look();

        std::vector<watched> jobs;
        folder_watch markers, job_files;
    };

    void show(job &listed);
    bool take_over(const changes &found);

    std::vector<job> jobs_;
    bool all_ = false;
    queue_watch watch_;
    std::future<changes> look_; // has `watch_` to itself while it is valid
};

} // namespace ktl
