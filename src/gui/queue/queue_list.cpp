/*
 * Keeps one line of a GTK list store for each job id and shows it in a sortable tree view. show()
 * finds the line through a map from job id to iterator, or appends it, and then rewrites all its
 * cells; remove() drops both the map entry and the line. Selection and tooltip go the other way,
 * from a place in the view to the text in the store.
 */
#include "gui/queue/queue_list.h"

#include "base/core/tvk_time.h"
#include "base/text/lingo.h"
#include "finalize/worker.h"
#include "gui/dialog/tree_view.h"
#include "gui/toolkit/misc.h"

namespace ktl {

namespace {

// `rgba` is packed as 0xRRGGBBAA, so 0x00ff00ff is opaque green. The pixbuf has no alpha channel,
// so the last byte has no effect. The result takes over the reference that gdk_pixbuf_new()
// returns.
ref<GdkPixbuf> square(guint32 rgba) {
    GdkPixbuf *pixbuf = gdk_pixbuf_new(GDK_COLORSPACE_RGB, FALSE, 8, 12, 12);
    gdk_pixbuf_fill(pixbuf, rgba);
    return ref<GdkPixbuf>::adopt(pixbuf);
}

// The first case that applies wins, so their order is their priority. A missing path is told in
// any state, while the leftovers are told once the job has ended: a running job with 3 old files
// still shows what it is doing.
std::string action_text(const finalize_row_t &row) {
    if (!row.waits_for.empty())
        return lingo_get_string("finalize", "Path missing");
    if (row.gone && row.status & FINALIZE_ENDED_WELL)
        return lingo_get_string("finalize", "File gone");
    if (row.uploads && row.status & FINALIZE_ENDED_WELL)
        return lingo_get_string("finalize", "Delete when uploaded");
    if (row.leftovers && row.status & FINALIZE_ENDED)
        return lingo_sym_get_str({{"FILES", std::to_string(row.leftovers)}}, "finalize",
                                 "Old files: %FILES%");
    if (row.status != FINALIZE_RUNNING || !row.action)
        return "";
    return row.action == FINALIZE_REPORT_EXEC ? lingo_get_string("finalize", "Execute job")
                                              : lingo_get_string("finalize", "Create job");
}

} // namespace

// The types are matched to the COL_ values by position. A new column needs its type at the same
// place here, and its value in show().
queue_list::queue_list()
    : store_(ref<GtkListStore>::adopt(
        gtk_list_store_new(NUM_COLS, G_TYPE_INT, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT, G_TYPE_STRING,
                           GDK_TYPE_PIXBUF, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT))),
      view_(gtk_tree_view_new_with_model(GTK_TREE_MODEL(store_.get()))),
      pixbuf_ready_(square(0x00ff00ff)),
      pixbuf_error_(square(0xff0000ff)) {
    gtk_widget_set_name(view_, "finalize-list");
    gtk_tree_view_set_grid_lines(GTK_TREE_VIEW(view_), GTK_TREE_VIEW_GRID_LINES_BOTH);
    // GTK does not emit "query-tooltip" for a widget without this.
    gtk_widget_set_has_tooltip(view_, TRUE);
    connect(view_, "query-tooltip", view_, [this](int x, int y, gboolean by_key, GtkTooltip *tooltip) {
        return show_path(x, y, by_key, tooltip);
    });
    add_column(lingo_get_string("finalize", "Rank"), COL_RANK, COL_RANK);
    add_column(lingo_get_string("finalize", "Job id"), COL_JOBID, COL_JOBID);
    // Shows the text but sorts by the number behind it, so jobs created within the same minute
    // still have an order.
    add_column(lingo_get_string("finalize", "Create date"), COL_FINALIZE_CREATE_DATE,
               COL_FINALIZE_CREATE_TIME);
    add_column(lingo_get_string("finalize", "Status"), COL_STATUS_STR, COL_STATUS_STR);
    add_column("", COL_STATUS_COLOR);
    add_column(lingo_get_string("finalize", "Process"), COL_ACTION_STR);
    add_column(lingo_get_string("finalize", "Image path"), COL_IMAGE_PATH);
    add_column(lingo_get_string("finalize", "Image/Total"), COL_IMAGE_TOTAL);
    add_column(lingo_get_string("finalize", "Progress"), COL_PROGRESS);
}

void queue_list::add_column(const char *title, int column, int sort_column) {
    // The property has to fit both the renderer and the type of the store column: a pixbuf, an
    // integer for the progress bar, or text.
    auto [cell, property] = column == COL_STATUS_COLOR ? std::pair(gtk_cell_renderer_pixbuf_new(), "pixbuf")
                            : column == COL_PROGRESS   ? std::pair(gtk_cell_renderer_progress_new(), "value")
                                                       : std::pair(gtk_cell_renderer_text_new(), "text");
    GtkTreeViewColumn *made =
        gtk_tree_view_column_new_with_attributes(title, cell, property, column, nullptr);
    // Columns added without a sort column have -1 here, and a click on their header does not sort.
    if (sort_column >= 0)
        gtk_tree_view_column_set_sort_column_id(made, sort_column);
    if (column == COL_IMAGE_PATH) { // its end tells the jobs apart
        g_object_set(cell, "ellipsize", PANGO_ELLIPSIZE_START, nullptr);
        gtk_tree_view_column_set_expand(made, TRUE);
        gtk_tree_view_column_set_resizable(made, TRUE);
    }
    if (column == COL_PROGRESS || column == COL_ACTION_STR) // so that the columns do not jump at a start
        gtk_tree_view_column_set_min_width(made, 90);
    gtk_tree_view_append_column(GTK_TREE_VIEW(view_), made);
}

bool queue_list::show_path(int x, int y, bool by_key, GtkTooltip *tooltip) {
    GtkTreePath *place = nullptr;
    GtkTreeIter line;
    // Converts x and y in place. On false no path has been allocated, so there is nothing to free.
    if (!gtk_tree_view_get_tooltip_context(GTK_TREE_VIEW(view_), &x, &y, by_key, nullptr, &place, &line))
        return false;
    const std::string path = text_at(store_.get(), line, COL_IMAGE_PATH);
    gtk_tooltip_set_text(tooltip, path.c_str());
    gtk_tree_view_set_tooltip_row(GTK_TREE_VIEW(view_), tooltip, place);
    gtk_tree_path_free(place);
    // False for an empty path, so that no empty tooltip pops up.
    return !path.empty();
}

void queue_list::show(const finalize_row_t &row) {
    // A new entry starts with a blank iterator, which the append below fills. For a known job the
    // iterator already points at its line, and no second line appears.
    auto [line, is_new] = lines_.try_emplace(row.jobid);
    if (is_new)
        gtk_list_store_append(store_.get(), &line->second);
    // An exact comparison: every other state leaves the cell without a square.
    GdkPixbuf *colour = row.status == FINALIZE_READY   ? pixbuf_ready_.get()
                        : row.status == FINALIZE_ERROR ? pixbuf_error_.get()
                                                       : nullptr;
    // clang-format off
    gtk_list_store_set(store_.get(), &line->second,
                       COL_RANK, row.rank,
                       COL_JOBID, row.jobid.c_str(),
                       COL_FINALIZE_CREATE_DATE, sprintf_date("%Y-%m-%d %H:%M", row.create_time).c_str(),
                       COL_FINALIZE_CREATE_TIME, row.create_time,
                       COL_STATUS_STR, finalize_get_status_str(row.status),
                       COL_STATUS_COLOR, colour,
                       COL_ACTION_STR, action_text(row).c_str(),
                       COL_IMAGE_PATH, valid_utf8(row.image_path).c_str(),
                       COL_IMAGE_TOTAL, row.image_total.c_str(),
                       COL_PROGRESS, std::clamp(row.progress, 0, 100), -1);
    // clang-format on
}

void queue_list::remove(const std::string &jobid) {
    // An unknown job id gives an empty node and nothing happens. Otherwise the extracted node
    // keeps the iterator alive until its line is removed.
    if (auto line = lines_.extract(jobid))
        gtk_list_store_remove(store_.get(), &line.mapped());
}

std::string queue_list::selected() const {
    GtkTreeIter line;
    if (!gtk_tree_selection_get_selected(gtk_tree_view_get_selection(GTK_TREE_VIEW(view_)), nullptr, &line))
        return "";
    return text_at(store_.get(), line, COL_JOBID);
}

void queue_list::select_at(int x, int y) {
    GtkTreePath *path = nullptr;
    // Beside the lines the selection stays as it was and `path` stays null, which
    // gtk_tree_path_free() accepts.
    if (gtk_tree_view_get_path_at_pos(GTK_TREE_VIEW(view_), x, y, &path, nullptr, nullptr, nullptr))
        gtk_tree_view_set_cursor(GTK_TREE_VIEW(view_), path, nullptr, FALSE);
    gtk_tree_path_free(path);
}

} // namespace ktl
