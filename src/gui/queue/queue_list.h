// The table of the queue window: a line for each job, sorted as the operator likes.
#pragma once

#include "finalize/job_list.h"
#include "gui/toolkit/widget.h"

#include <map>

enum : int {
    COL_RANK,
    COL_JOBID,
    COL_FINALIZE_CREATE_DATE,
    COL_FINALIZE_CREATE_TIME,
    COL_STATUS_STR,
    COL_STATUS_COLOR,
    COL_ACTION_STR,
    COL_IMAGE_PATH,
    COL_IMAGE_TOTAL,
    COL_PROGRESS,
    NUM_COLS
};

namespace ktl {

class queue_list {
public:
    queue_list();
    // A tree view, for the caller to pack. The calls below need it alive.
    GtkWidget *view() const { return view_; }

    void show(const finalize_row_t &row); // adds it, or brings it up to date
    void remove(const std::string &jobid);
    // Empty when no job is selected.
    std::string selected() const;
    void select_at(int x, int y);

private:
    void add_column(const char *title, int column, int sort_column = -1);
    bool show_path(int x, int y, bool by_key, GtkTooltip *tooltip);

    ref<GtkListStore> store_;
    GtkWidget *view_;
    ref<GdkPixbuf> pixbuf_ready_, pixbuf_error_;
    std::map<std::string, GtkTreeIter> lines_; // those of a list store last as long as their line
};

} // namespace ktl
