// What the sources of the image manager share; for nobody else.
#pragma once

#include "base/text/lingo.h"
#include "common/work_folder.h"
#include "gui/img-mng/img_mng.h"
#include "gui/img-mng/img_work.h"
#include "gui/toolkit/widget.h"
#include "img-list/page_names.h"

#include <array>
#include <atomic>

struct TvkImgMng {
    GtkVBox parent;
    struct {
        std::unique_ptr<img_store> store;  // null without a job
        std::unique_ptr<page_names> names; // as long as there is a store
        ktl::timer indexing;               // computes the page index while there is nothing else to do
        img_work work;
        std::unique_ptr<ktl::work_folder> viewer_folder; // copies for the external viewer
        status_func_t status_func;
        bool destroyed = false;

        // The screen
        GtkWidget *grid, *status;
        std::array<GtkWidget *, 4> scroll_bars; // by their gravity; one is shown
        ktl::ref<GtkAdjustment> position;
        std::vector<GtkWidget *> cells; // in the order of their pages
        int x = 0, y = 0, direction = 0;
        int first = 1;              // the place in the first cell
        int current = 0;            // 0 without pages
        std::string current_id;     // of its page, also when that has moved since
        std::string misnamed;       // the id of the page whose name was refused last
        std::array<int, 4> found{}; // where each kind of search stands
        std::string first_page_hint, next_page_hint;

        // Storing
        int mode = IMG_MODE_APPEND;
        std::vector<int> pushed_modes;
        enum class pop { never, after_next, due } auto_pop = pop::never;
        // Behind the page that was inserted last, where the next one goes, until the operator moves; else
        // null.
        img_store::mark behind_inserted;
        // Behind the sheet that the running scan stored last; else null. The next one must not replace it.
        img_store::mark behind_scanned;
        const void *shown_import = nullptr; // the operator follows its pages, until he does something else
        std::function<void()> on_change;
        bool failure_reported = false;
        bool user_name_copy = false;

        // While a single scan runs: what is typed for its page
        struct held_key {
            std::unique_ptr<GdkEvent, void (*)(GdkEvent *)> event;
            bool is_text = false;
        };
        std::vector<held_key> held_keys;
        bool sees_keys = false, holds_keys = false, page_came = false;

        // Read by other threads
        std::atomic<bool> locked = false;
        bool may_type = false; // although it is locked
        ktl::busy_flag transaction;
        std::atomic<int> storing = 0, images = 0, max_images = 0;
    } m;
};

namespace ktl::img_mng {

inline constexpr int max_views = 4; // in each direction

TvkImgMng &manager(GtkWidget *widget);
inline GtkWidget *widget_of(TvkImgMng &self) {
    return GTK_WIDGET(&self);
}

// Into the status line.
void say(TvkImgMng &self, cstr text, unsigned kind = TVK_STATUS_INFO);
void say_ready(TvkImgMng &self);
// The same with a box, which opens when the caller has returned: a scan goes on to its end meanwhile.
void alert(TvkImgMng &self, cstr text, unsigned kind = TVK_STATUS_ERROR);
// The job could not be written to: with `text`, unless the store knows why.
void alert_unwritten(TvkImgMng &self, const char *text);
// Passes on the result of a change to the job, and tells the operator of a failure.
bool written(TvkImgMng &self, bool done);
bool is_busy(const TvkImgMng &self);
// True, and the operator is told, when busy. Else what he is typing is stored, as the page may change now.
bool refuses(TvkImgMng &self);
void flush_edits(TvkImgMng &self);

// Null closes the job. False when it cannot be opened; the operator is told why. With `rebuild` its list is
// made anew, and has the images that it lacked.
bool open_job(TvkImgMng &self, cstr capture, bool rebuild = false);
void close_job(TvkImgMng &self);

// Brings views, line and signals up to date; with `reload` the pictures too.
void refresh(TvkImgMng &self, bool reload = false);
// After a change of the pages from `place` on.
void pages_changed(TvkImgMng &self, int place);
// Makes the page nearest to `place` the current one.
void show_page(TvkImgMng &self, int place);
void set_grid(TvkImgMng &self, int x, int y);
void load_grid(TvkImgMng &self); // of the workspace
void store_grid(const TvkImgMng &self);

// The field in which the cursor stands; null when nobody can be typing for a page.
GtkWidget *field_in_use(const TvkImgMng &self);
// Moves the cursor to the same field of the current page.
void keep_cursor_in(TvkImgMng &self, GtkWidget *field);
// After pages came or went: the current one stays where it is on the screen. False when it has gone.
bool stay(TvkImgMng &self);
// What is typed from now on waits for the page that a scan brings. When none came it is dropped.
void hold_keys(TvkImgMng &self);
void play_keys(TvkImgMng &self, bool page_came);

GtkWidget *current_cell(const TvkImgMng &self);
GtkWidget *current_view(const TvkImgMng &self); // null without a current page

const char *page_is_gone();           // the words for it
bool replaces(const TvkImgMng &self); // in its present mode
// Where a page goes that is inserted now.
int place_to_insert(const TvkImgMng &self);

// Without any checks.
void take_mode(TvkImgMng &self, int mode);
bool pop_mode(TvkImgMng &self);

void add_signals(TvkImgMng &self);

// The work for the thread of img_work. Each gives 0 when it is begun or waits for its turn, else 1.
int import_files(TvkImgMng &self, const std::vector<std::string> &files);
int duplicate_page(TvkImgMng &self);
// With `crop` to the areas drawn on the current page.
int rescan_page(TvkImgMng &self, bool crop, double degrees);
int purge_versions(TvkImgMng &self); // of all pages
int open_in_external_viewer(TvkImgMng &self);

} // namespace ktl::img_mng
