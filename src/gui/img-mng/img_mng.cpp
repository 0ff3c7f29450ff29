// The image manager's widgets, and moving through the pages.
#include "gui/img-mng/img_mng_parts.h"

#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/img-mng/img_status.h"
#include "gui/img-mng/img_view.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/view/view.h"
#include "img-name/image_info.h"

#include <cmath>
#include <fcntl.h>

using namespace ktl::img_mng;
using namespace std::chrono_literals;

namespace {

// The order matters: the values index m.scroll_bars, `side < left` picks the horizontal bars, and
// ScrollbarGravity of the environment is clamped to this range.
enum gravity : int { top, bottom, left, right };
// The values index both `wanted` in find() and m.found, so the two tables have to keep this order.
enum search : int { images, marks, placeholders, messages };

int count(const TvkImgMng &self) {
    return self.m.store ? self.m.store->count() : 0;
}

int views(const TvkImgMng &self) {
    return int(self.m.cells.size());
}

// With 4 views from page 5 and 6 pages this is 6, not 8; without pages it is 0.
int last_shown(const TvkImgMng &self) {
    return std::min(self.m.first + views(self) - 1, count(self));
}

// The operator's own choice of a page.
bool go_to(TvkImgMng &self, int place) {
    if (refuses(self) || !count(self))
        return false;
    self.m.behind_inserted = self.m.behind_scanned = nullptr;
    show_page(self, place);
    return true;
}

// `direction` is 1 or -1. For a whole screen m.first moves along, so that the current page keeps
// its cell: with 4 views, 10 pages, first 1 and current 2, a step forward gives first 5 and
// current 6. If m.first stayed, refresh() would scroll just far enough and show 3 to 6. A target
// beyond the ends is clamped there too.
bool move_by(TvkImgMng &self, int steps, int direction) {
    auto &m = self.m;
    if (refuses(self) || !m.store || !m.store->has(m.current + direction))
        return false;
    if (steps < 1)
        m.first += direction * views(self);
    // Limiting the steps to the page count keeps the sum from overflowing when a caller passes a
    // huge number to get to the end.
    return go_to(self, m.current + direction * std::min(steps < 1 ? views(self) : steps, count(self)));
}

bool find(GtkWidget *widget, search kind, bool from_start) {
    static constexpr std::pair<std::uint32_t img_list_entry_t::*, std::uint32_t> wanted[] = {
        {&img_list_entry_t::flag, IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW},
        {&img_list_entry_t::uflags, IMG_UFLAG_MARKED},
        {&img_list_entry_t::flag, IMG_FLAG_PLACEHOLDER},
        {&img_list_entry_t::flag, IMG_FLAG_MESSAGE}};
    TvkImgMng &self = manager(widget);
    if (refuses(self))
        return false;
    // A reference, so the loop itself records the place for the next search of this kind. With
    // marks on pages 3 and 7, repeated calls find 3 and 7, then return false with the place back
    // at 0, and then find 3 again.
    int &place = self.m.found[kind];
    for (place = from_start ? 1 : place + 1; place <= count(self); place++)
        if (self.m.store->entry(place).*wanted[kind].first & wanted[kind].second)
            return go_to(self, place);
    place = 0;
    return false;
}

// Else the job would fail in the queue.
void check_name(TvkImgMng &self, int place) {
    const std::string name = self.m.names->display_name(place), id = self.m.store->entry(place).image.str();
    if (!tvk_path_fits_command(name)) {
        // Remembers by id which page the error is about, as its place can change. The message is
        // then taken back when this page gets a usable name, and not when another page is edited.
        self.m.misnamed = id;
        say(self,
            lingo_sym_get_str({{"NAME", name}}, "img_mng",
                              "A quotation mark, backslash or line end cannot stand in a file name: %NAME%"),
            TVK_STATUS_ERROR);
    } else if (self.m.misnamed == id) {
        self.m.misnamed = "";
        say_ready(self);
    }
}

// Applies an edit of the operator; when that is not possible the page shows again what it has.
void edit(TvkImgMng &self, int place, const std::function<bool()> &change) {
    // Does not use refuses(), which would flush the fields while one of them is just delivering
    // its text, and would also turn down typing that `may_type` allows during a scan. Place 0
    // means that the page has gone: nothing is written, but the views are still refreshed.
    if (self.m.transaction.is_taken() || (self.m.locked && !self.m.may_type))
        say(self, lingo_get_string("img_mng", "Image manager busy"));
    else if (place && !written(self, change())) // a field keeps its text while the cursor is there
        gtk_window_set_focus(ktl::window_of(widget_of(self)), nullptr);
    refresh(self);
    if (place)
        check_name(self, place);
}

img_view_events_t events_of_cell(TvkImgMng &self, int index) {
    auto &m = self.m;
    // Edits name their page by id, since the cell may show another page by the time they arrive. A
    // click goes by the cell's position instead, because it means what is on the screen now.
    auto place_of = [&m](cstr id) { return m.store ? m.store->place_of(id) : 0; };
    auto clicked = [&self, &m, index] {
        // A view behind the last page has nothing to go to, and a click on the current page must
        // not drop what go_to() resets.
        if (m.first + index != m.current && m.first + index <= count(self))
            go_to(self, m.first + index);
    };
    auto text_edited = [&self, &m, place_of](cstr id, cstr text) {
        const int place = place_of(id);
        edit(self, place, [&] { return m.store->set_text(place, "user_text", text); });
    };
    auto index_edited = [&self, &m, place_of](cstr id, GtkWidget *form) {
        const int place = place_of(id);
        edit(self, place, [&] {
            // The store calls back with a configuration, and the form writes what was typed into
            // it.
            return m.store->set_values(place, m.names->active_template(),
                                       [&](ktl_cfg_t &typed) { tvk_img_cmd_set_cfg(form, &typed); });
        });
    };
    return {clicked, text_edited, index_edited};
}

// Without a job or a page index both strings stay empty. The store is used only with a template
// name, which comes from m.names, and that exists only along with a store.
void set_forms(TvkImgMng &self) {
    auto &m = self.m;
    const std::string templ = m.names && m.names->has_page_index() ? m.names->active_template() : "";
    const std::string script =
        templ.empty() ? "" : gen_path({m.store->capture(), "job", templ, "page-index-script"});
    for (GtkWidget *cell : m.cells)
        tvk_img_view_set_form(cell, script, templ);
}

void build_grid(TvkImgMng &self) {
    auto &m = self.m;
    // The cells are about to be destroyed, and with them any text that was typed but not yet
    // stored.
    flush_edits(self);
    // Emptied before the widgets go, so that nothing that runs during their destruction finds a
    // pointer to a dead cell. The table is resized after that, as GTK does not shrink it below the
    // cells its children occupy.
    m.cells.clear();
    ktl::destroy_children(m.grid);
    gtk_table_resize(GTK_TABLE(m.grid), guint(m.y), guint(m.x));
    for (int index = 0; index < m.x * m.y; index++) {
        GtkWidget *cell = m.cells.emplace_back(tvk_img_view_new(events_of_cell(self, index)));
        GtkWidget *view = tvk_img_view_get_view(cell);
        tvk_view_set_status_func(view, m.status_func);
        tvk_view_set_direction(view, m.direction);
        // With the direction set, a row fills from the right: for 3 columns, index 3 goes to
        // column 3 - 1 - 0 = 2 of row 1, else to column 0.
        const guint column = guint(m.direction ? m.x - 1 - index % m.x : index % m.x),
                    row = guint(index / m.x);
        gtk_table_attach_defaults(GTK_TABLE(m.grid), cell, column, column + 1, row, row + 1);
        gtk_widget_show_all(cell);
    }
    set_forms(self);
    refresh(self);
}

void show_line(TvkImgMng &self) {
    auto &m = self.m;
    img_status_t line{.place = m.current, .count = count(self)};
    if (m.current) {
        line.marked = m.store->entry(m.current).uflags & IMG_UFLAG_MARKED;
        if (auto info = image_info_read(m.store->file(m.current, IMG_DATA_INFO))) {
            line.user_name = info->user_name;
            line.masking_name = info->masking_name;
        }
    }
    tvk_img_status_set(m.status, line);
    // GTK limits the value to upper minus page size, so with 10 pages the upper bound is 11 and
    // the highest value 10. If this emits "value-changed", the handler finds the current page
    // already there and does nothing.
    gtk_adjustment_configure(m.position.get(), std::max(m.current, 1), 1, std::max(count(self), 1) + 1, 1,
                             views(self), 1);
}

bool can_undo(const TvkImgMng &self, int place) {
    const img_list_entry_t &page = self.m.store->entry(place);
    return page.image_version > 0 || self.m.work.changes(page.image.str());
}

// The system reads them while the operator looks at these pages.
void read_neighbours_ahead(const TvkImgMng &self) {
    const auto &m = self.m;
    // Starts with the nearest pages: for 4 views showing 5 to 8 it asks for 4 and 9 first, and for
    // 1 and 12 last. The advice merely has the kernel fill its cache, so the file can be closed at
    // once.
    for (int distance = 1; distance <= views(self); distance++)
        for (int place : {m.first - distance, last_shown(self) + distance})
            if (m.store->has(place))
                if (ktl::unique_fd preview{tvk_open(m.store->file(place, IMG_DATA_PREVIEW), O_RDONLY)})
                    ::posix_fadvise(preview.get(), 0, 0, POSIX_FADV_WILLNEED);
}

// A change near the start of a long job takes seconds to reach its end: that is done in slices.
void compute_page_index(TvkImgMng &self) {
    // Only the pages up to the last one shown are needed here. The end is worked out anew for each
    // slice, so that the work follows an operator who moves on meanwhile. The refresh after the
    // last slice shows the results.
    if (self.m.names->catch_up(last_shown(self), 15ms))
        return self.m.indexing.stop();
    self.m.indexing.start(0, [&self] {
        if (!self.m.names->catch_up(last_shown(self), 15ms))
            return true;
        refresh(self);
        return false;
    });
}

std::string grid_key(const char *axis) {
    return ktl::format("workspace-%s.ImgMngViews%s", global_prop.workspace.c_str(), axis);
}

// Such a list comes from a backup, or the program was killed before it had a scan in its list.
void offer_rebuild(TvkImgMng &self) {
    // Posted, because open_job() is still at work when it calls this, and the question lets the
    // main loop run. By the time it is asked, the manager may be gone or have another job open,
    // hence the weak pointer and the comparison of the capture path.
    ktl::post_to_main_thread([manager = ktl::weak<TvkImgMng>(&self), capture = self.m.store->capture()] {
        auto is_open = [&] { return manager && manager->m.store && manager->m.store->capture() == capture; };
        if (!is_open())
            return;
        const std::string question = lingo_sym_get_str(
            {{"COUNT", std::to_string(manager->m.store->newer_images())}}, "img_mng",
            "This job has images that its page list does not know: %COUNT%. The program was stopped while it stored them, or the list comes from a backup. Rebuild the list? They are then the last pages, also those that were scanned to be inserted.");
        // Keeps the manager's memory while the question is open. Whether the same job is still
        // open and idle has to be checked again after the answer, since anything may have happened
        // in between.
        const ktl::ref alive(manager.get());
        if (tvk_status_yes_no(GTK_WIDGET(alive.get()), tvk_status_get_icon(TVK_STATUS_QUESTION), question)
                == TVK_ANSWER_YES
            && is_open() && !refuses(*alive.get()))
            open_job(*alive.get(), capture, true);
    });
}

} // namespace

static void tvk_img_mng_init(TvkImgMng *self) {
    auto &m = self->m;
    m.grid = gtk_table_new(1, 1, TRUE);
    g_object_set(m.grid, "column-spacing", 6, "row-spacing", 6, nullptr);

    m.status = tvk_img_status_new();
    // These edits go to the current page, as the line has no page id of its own. That is right as
    // long as typed text is flushed before the current page changes, which refuses() does for the
    // operator's moves.
    auto text_edited = [self, &m](cstr key, cstr text) {
        edit(*self, m.current, [&] { return m.store->set_text(m.current, key, text); });
    };
    auto marked = [self, &m](bool on) {
        edit(*self, m.current, [&] { return m.store->set_marked(m.current, on); });
    };
    tvk_img_status_on_edit(m.status, {text_edited, marked});

    m.position = ktl::ref(GTK_ADJUSTMENT(gtk_adjustment_new(1, 1, 2, 1, 1, 1)));
    // Dragging gives fractions, so 3.6 counts as page 4. When the move is refused, show_line()
    // puts the bar back to the page that is still current.
    ktl::connect(m.position.get(), "value-changed", self, [self, &m] {
        const int place = int(std::lround(gtk_adjustment_get_value(m.position.get())));
        if (m.current && place != m.current && !go_to(*self, place))
            show_line(*self);
    });
    // The four bars share one adjustment and so stay in step; tvk_img_mng_refresh_viewer() decides
    // which one is seen.
    auto &bars = m.scroll_bars;
    for (gravity side : {top, bottom, left, right})
        bars[side] = (side < left ? gtk_hscrollbar_new : gtk_vscrollbar_new)(m.position.get());

    GtkWidget *pages =
        ktl::column({bars[top], ktl::grow(ktl::row({bars[left], ktl::grow(m.grid), bars[right]}))});
    GtkWidget *line = ktl::row({m.status, ktl::grow(ktl::own_height(bars[bottom]))}, 18);
    ktl::pack(GTK_WIDGET(self),
              {ktl::grow(ktl::padded(pages, 6, 0)), gtk_hseparator_new(), ktl::padded(line, 10, 4)});
    // Shows the children but not the manager itself, which is left to whoever places it.
    gtk_container_foreach(
        GTK_CONTAINER(self), [](GtkWidget *child, gpointer) { gtk_widget_show_all(child); }, nullptr);

    // GTK can emit "destroy" more than once, hence the flag. It is set after the job is closed,
    // because flush_edits() does nothing once it is set and the text typed last would be lost. The
    // child widgets still exist here: GTK runs its own handler, which destroys them, after the
    // connected ones.
    ktl::connect(self, "destroy", nullptr, [self, &m] {
        if (!m.destroyed)
            close_job(*self);
        m.destroyed = true;
    });
    add_signals(*self);
}

GType tvk_img_mng_get_type() {
    return ktl::widget_type<TvkImgMng, tvk_img_mng_init>(GTK_TYPE_VBOX, "TvkImgMng");
}

namespace ktl::img_mng {

TvkImgMng &manager(GtkWidget *widget) {
    return *G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_img_mng_get_type(), TvkImgMng);
}

void say(TvkImgMng &self, cstr text, unsigned kind) {
    // Without a status line a mere note would come as a box.
    if (self.m.status_func)
        tvk_status_func_call(self.m.status_func, text, TVK_STATUS_DISPLAY | kind);
}

void say_ready(TvkImgMng &self) {
    say(self, lingo_get_string("scan_status", "Ready"), TVK_STATUS_IDLE);
}

// The box comes up from the main loop, after the caller has finished, so the text is copied. The
// status function is copied as well: it could be replaced, or the manager destroyed, while the box
// is open.
void alert(TvkImgMng &self, cstr text, unsigned kind) {
    post_to_main_thread([alive = weak<TvkImgMng>(&self), text = text.str(), kind] {
        if (alive)
            tvk_status_func_call(status_func_t(alive->m.status_func), text,
                                 TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | kind);
    });
}

// When the store no longer holds the job, that is the cause the operator has to know, so it
// replaces the caller's text.
void alert_unwritten(TvkImgMng &self, const char *text) {
    const auto &store = self.m.store;
    alert(
        self,
        store && !store->is_held() ? lingo_get_string(
            "img_mng",
            "ERROR: The disk of this job is off, or another program has changed the job since it was. Open the job again")
                                   : text);
}

// Hands `done` through, so that a call that changes the store can be wrapped in it.
bool written(TvkImgMng &self, bool done) {
    if (!done)
        alert_unwritten(
            self,
            lingo_get_string("img_mng",
                             "ERROR: The job cannot be changed. Possible disk full or permission denied"));
    return done;
}

bool is_busy(const TvkImgMng &self) {
    return self.m.locked || self.m.transaction.is_taken();
}

// More than a test: when the manager is idle, it first stores what is still being typed, so that
// the text reaches its page before the caller moves or changes anything. The state is read again
// afterwards, because the flush runs the edit handlers.
bool refuses(TvkImgMng &self) {
    if (is_busy(self))
        say(self, lingo_get_string("img_mng", "Image manager busy"));
    else
        flush_edits(self);
    return is_busy(self);
}

void flush_edits(TvkImgMng &self) {
    if (self.m.destroyed)
        return;
    tvk_img_status_flush(self.m.status);
    for (GtkWidget *cell : self.m.cells)
        tvk_img_view_flush(cell);
}

// The old job is closed first, whatever becomes of the new one. An empty path just closes and
// counts as success; when a job cannot be opened, the manager is left without one and returns
// false.
bool open_job(TvkImgMng &self, cstr capture, bool rebuild) {
    auto &m = self.m;
    close_job(self);
    img_store::open_error why{};
    if (!capture.empty())
        m.store = img_store::open(capture, &why, rebuild);
    if (m.store) {
        m.names = std::make_unique<page_names>(*m.store);
        m.store->on_change = [&self](int place) { pages_changed(self, place); };
        if (m.store->was_rebuilt())
            alert(
                self,
                lingo_get_string(
                    "img_mng",
                    "The image list of this job was damaged and has been rebuilt. Please check the order of the pages."),
                TVK_STATUS_WARNING);
        else if (m.store->newer_images() > 0)
            offer_rebuild(self);
    } else if (!capture.empty()) {
        alert(self, why == img_store::open_error::in_use
                        ? lingo_get_string("img_mng", "ERROR: This job is open in another program")
                        : lingo_get_string("img_mng", "ERROR: The image list of this job cannot be opened"));
    }
    // Skipped when a job is merely closed, so that the count of the last job can still be asked
    // for. After a failed open it becomes 0.
    if (!capture.empty())
        m.images = count(self);
    // Page 1 of the new job must not pass for page 1 of the old one. The forms follow, since their
    // script belongs to the job, and then the last page is shown.
    for (GtkWidget *cell : m.cells)
        tvk_img_view_clear(cell);
    set_forms(self);
    take_mode(self, IMG_MODE_APPEND);
    show_page(self, count(self));
    return m.store || capture.empty();
}

// The order matters. The open transaction is dropped and the lock lifted before the flush, or
// edit() would turn down the last typed text as busy, and the store has to be there still to take
// it. Indexing uses the names, and the names were built on the store, so they go in that order.
void close_job(TvkImgMng &self) {
    auto &m = self.m;
    m.work.cancel();
    if (m.store)
        m.store->abort();
    m.transaction.release();
    m.locked = false;
    flush_edits(self);
    m.indexing.stop();
    m.names.reset();
    m.store.reset();
    m.current = 0;
    m.behind_inserted = m.behind_scanned = nullptr;
    m.found = {};
    m.pushed_modes.clear();
    m.auto_pop = decltype(m.auto_pop)::never;
}

// Brings the whole display in line with the store, and first the current page and the first one
// shown into range, so callers may set either roughly. With `reload` the views are emptied first,
// even where the page stays the same.
void refresh(TvkImgMng &self, bool reload) {
    auto &m = self.m;
    if (m.destroyed)
        return;
    // Gives 0 without pages, else 1 up to the count.
    m.current = std::clamp(m.current, std::min(count(self), 1), count(self));
    // Scrolls just far enough to have the current page in view; the next line then avoids empty
    // views at the end while there are pages before them. With 4 views, 6 pages, first 5 and
    // current 6, this line leaves 5 and the next makes it 3, so 3 to 6 are shown. With fewer pages
    // than views it is 1.
    m.first = std::clamp(m.first, m.current - views(self) + 1, m.current);
    m.first = std::max(std::min(m.first, count(self) - views(self) + 1), 1);
    if (m.store) {
        m.images = count(self);
        m.max_images = m.names->max_images();
        compute_page_index(self);
        read_neighbours_ahead(self);
    }
    for (int place = m.first; GtkWidget * cell : m.cells) {
        if (reload || place > count(self))
            tvk_img_view_clear(cell, count(self) ? m.next_page_hint : m.first_page_hint);
        if (place <= count(self)) {
            const std::string name = m.names->display_name(place);
            tvk_img_view_show(cell, {m.store->capture(), m.store->entry(place), name, !m.locked,
                                     can_undo(self, place), m.names->has_caught_up(place)});
        }
        // The loop moves on to the next page here. Without pages m.current is 0 while the places
        // start at 1, so no view becomes active.
        tvk_view_set_active(tvk_img_view_get_view(cell), place++ == m.current);
    }
    m.current_id = m.current ? m.store->entry(m.current).image.str() : "";
    show_line(self);
    ktl_script_signal_set_sensitive("signal-img-mng-insert-deleted", m.store && m.store->has_deleted());
    for (const char *undo : {"signal-ktl-virtual-rescan-undo", "signal-ktl-virtual-rescan-undo-all"})
        ktl_script_signal_set_sensitive(undo, m.current && can_undo(self, m.current));
}

void pages_changed(TvkImgMng &self, int place) {
    // The names have to know first, since a listener may ask for them.
    self.m.names->changed(place);
    if (self.m.on_change)
        self.m.on_change();
}

void show_page(TvkImgMng &self, int place) {
    // The field with the cursor is looked up before the views change, and gets it back afterwards
    // if that is possible.
    GtkWidget *field = field_in_use(self);
    self.m.shown_import = nullptr;
    self.m.current = place;
    refresh(self);
    keep_cursor_in(self, field);
}

// An unchanged size returns early, which spares rebuilding the cells and loading their pages
// again. A size of 0 counts as 1.
void set_grid(TvkImgMng &self, int x, int y) {
    const std::pair size(std::clamp(x, 1, max_views), std::clamp(y, 1, max_views));
    if (size == std::pair(self.m.x, self.m.y))
        return;
    std::tie(self.m.x, self.m.y) = size;
    build_grid(self);
}

void load_grid(TvkImgMng &self) {
    // The present size is the default, so a workspace without stored values keeps the grid as it
    // is.
    set_grid(self, ktl_env_cfg_get_int(nullptr, grid_key("X"), self.m.x),
             ktl_env_cfg_get_int(nullptr, grid_key("Y"), self.m.y));
}

void store_grid(const TvkImgMng &self) {
    ktl_env_cfg_set_int(nullptr, grid_key("X"), self.m.x);
    ktl_env_cfg_set_int(nullptr, grid_key("Y"), self.m.y);
}

GtkWidget *current_cell(const TvkImgMng &self) {
    // Without pages m.current is 0 and m.first is 1; the difference of -1 is raised to 0, which
    // gives the first, empty cell.
    return self.m.cells.at(std::size_t(std::max(self.m.current - self.m.first, 0)));
}

GtkWidget *current_view(const TvkImgMng &self) {
    return self.m.current ? tvk_img_view_get_view(current_cell(self)) : nullptr;
}

} // namespace ktl::img_mng

GtkWidget *tvk_img_mng_new(int x, int y) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_img_mng_get_type(), nullptr));
    set_grid(manager(widget), x, y);
    tvk_img_mng_refresh_viewer(widget);
    return widget;
}

void tvk_img_mng_on_change(GtkWidget *widget, std::function<void()> changed) {
    manager(widget).m.on_change = std::move(changed);
}

void tvk_img_mng_set_hints(GtkWidget *widget, cstr first_page, cstr next_page) {
    auto &m = manager(widget).m;
    m.first_page_hint = first_page.str();
    m.next_page_hint = next_page.str();
    // Without `reload` this still reaches the views behind the last page, as they are emptied with
    // their hint each time.
    refresh(manager(widget));
}

void tvk_img_mng_set_status_func(GtkWidget *widget, status_func_t func) {
    auto &m = manager(widget).m;
    m.status_func = std::move(func);
    // For the cells that exist already; build_grid() hands the function to later ones.
    for (GtkWidget *cell : m.cells)
        tvk_view_set_status_func(tvk_img_view_get_view(cell), m.status_func);
}

void tvk_img_mng_refresh_viewer(GtkWidget *widget) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    // Without an environment the pages run from left to right and the bar is at the bottom.
    const int direction = KTL_ENV && KTL_ENV->DisplayDirection;
    const int shown = KTL_ENV ? std::clamp<int>(KTL_ENV->ScrollbarGravity, top, right) : bottom;
    for (gravity side : {top, bottom, left, right}) {
        ktl::set_shown(m.scroll_bars[side], side == shown);
        // Only the horizontal bars are turned round, since the direction does not change the order
        // of the rows.
        gtk_range_set_inverted(GTK_RANGE(m.scroll_bars[side]), direction && side < left);
    }
    // The direction is stored before the rebuild, which reads it to place the cells in their
    // columns.
    if (std::exchange(m.direction, direction) != direction)
        build_grid(self);
}

bool tvk_img_mng_change_windows(GtkWidget *widget) {
    // The dialog runs the main loop, in which the window can be closed. The reference keeps the
    // manager's memory, so that m.destroyed can be read afterwards.
    const ktl::ref self(&manager(widget));
    const ktl::ref dialog(TVK_DIALOG(tvk_dialog_new()));
    tvk_dialog_set_title(dialog.get(), lingo_get_string("img_mng", "Change Window Count"));
    tvk_dialog_clr_policy(dialog.get(), TVK_DIALOG_NO_RETURN);
    auto spin = [&](const char *name, cstr label, int value) {
        GtkWidget *field =
            tvk_box_add_spin_button(tvk_dialog_get_user_area(dialog.get()), label, value, 1, max_views, 0)
                .field;
        gtk_widget_set_name(field, name);
        return field;
    };
    GtkWidget *x = spin("views-x", lingo_get_string("img_mng", "Side by side"), self->m.x);
    GtkWidget *y = spin("views-y", lingo_get_string("img_mng", "One below the other"), self->m.y);
    tvk_dialog_add_default_button(dialog.get(), lingo_get_string("common", "_Ok"), nullptr,
                                  [&] { tvk_dialog_quit(dialog.get(), TVK_DIALOG_OK); });
    tvk_dialog_add_button(dialog.get(), nullptr, lingo_get_string("common", "_Cancel"), nullptr,
                          [&] { tvk_dialog_cancel(dialog.get()); });
    const bool chosen =
        tvk_dialog_run_with_toplevel(dialog.get(), widget, false) == TVK_DIALOG_OK && !self->m.destroyed;
    if (chosen) {
        // The fields belong to the dialog, so they are read before it is destroyed below.
        set_grid(*self.get(), ktl::typed_number(x), ktl::typed_number(y));
        store_grid(*self.get());
    }
    gtk_widget_destroy(GTK_WIDGET(dialog.get()));
    return chosen;
}

bool tvk_img_mng_move_forward(GtkWidget *widget, int steps) {
    return move_by(manager(widget), steps, 1);
}

bool tvk_img_mng_move_back(GtkWidget *widget, int steps) {
    return move_by(manager(widget), steps, -1);
}

bool tvk_img_mng_move_pos1(GtkWidget *widget) {
    return go_to(manager(widget), 1);
}

bool tvk_img_mng_move_end(GtkWidget *widget) {
    return go_to(manager(widget), count(manager(widget)));
}

bool tvk_img_mng_move_goto(GtkWidget *widget, int pos) {
    // The minimum comes before the + 1, so that the largest int does not overflow. With 10 pages,
    // pos 0 gives page 1, and pos 20 gives 11, which refresh() brings down to 10.
    return go_to(manager(widget), std::min(pos, count(manager(widget))) + 1);
}

bool tvk_img_mng_move_to_first_image(GtkWidget *widget) {
    return find(widget, images, true);
}

bool tvk_img_mng_move_to_next_image(GtkWidget *widget) {
    return find(widget, images, false);
}

// Looks without moving: it leaves the place of the search for marks alone, and it answers while
// the manager is busy too.
bool tvk_img_mng_has_marked_image(GtkWidget *widget) {
    const TvkImgMng &self = manager(widget);
    for (int pos = 1; pos <= count(self); pos++)
        if (self.m.store->entry(pos).uflags & IMG_UFLAG_MARKED)
            return true;
    return false;
}

bool tvk_img_mng_move_to_first_marked_image(GtkWidget *widget) {
    return find(widget, marks, true);
}

// Marks have their own place in m.found, so a walk through them does not disturb one through
// images, placeholders or messages.
bool tvk_img_mng_move_to_next_marked_image(GtkWidget *widget) {
    return find(widget, marks, false);
}

bool tvk_img_mng_move_to_first_place_holder(GtkWidget *widget) {
    return find(widget, placeholders, true);
}

bool tvk_img_mng_move_to_next_place_holder(GtkWidget *widget) {
    return find(widget, placeholders, false);
}

bool tvk_img_mng_move_to_first_message(GtkWidget *widget) {
    return find(widget, messages, true);
}

bool tvk_img_mng_move_to_next_message(GtkWidget *widget) {
    return find(widget, messages, false);
}
