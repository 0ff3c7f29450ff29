// Pages coming and going through the image manager, and what it tells of the current one.
#include "gui/img-mng/img_mng_parts.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/slow_work.h"
#include "gui/view/view.h"
#include "img-list/page_info.h"

#include <limits>

using namespace ktl::img_mng;
using namespace std::chrono_literals;

namespace {

using auto_pop = decltype(decltype(TvkImgMng::m)::auto_pop);

// Runs a step where the store lives. False when it fails, or the program ends first.
bool on_main(const std::function<bool()> &step) {
    return ktl::on_main_thread(step).value_or(false);
}

// Once for a transaction.
void report_lost_page(TvkImgMng &self) {
    if (!std::exchange(self.m.failure_reported, true))
        alert_unwritten(
            self, lingo_get_string(
                      "img_mng", "ERROR: The image was not stored. Possible disk full or permission denied"));
}

// A mode that was pushed for one scan lasts for all its pages.
void pop_when_due(TvkImgMng &self) {
    if (self.m.auto_pop == auto_pop::due && !self.m.locked)
        pop_mode(self);
}

void end_transaction(TvkImgMng &self) {
    if (self.m.auto_pop == auto_pop::after_next)
        self.m.auto_pop = auto_pop::due;
    self.m.transaction.release();
    pop_when_due(self);
}

bool begin_in_store(TvkImgMng &self) {
    auto &m = self.m;
    if (replaces(self) && m.behind_scanned)
        return m.store->begin(IMG_MODE_BEHIND, *m.behind_scanned);
    if (m.mode == IMG_MODE_REPLACE && !m.current) // all pages were deleted
        return m.store->begin(IMG_MODE_APPEND, 0);
    return m.store->begin(m.mode, replaces(self) ? m.current : place_to_insert(self));
}

bool begin(TvkImgMng &self) {
    auto &m = self.m;
    if (!m.store || m.transaction.is_taken()) {
        LogPrint(1, "tvk_img_mng_begin: Image manager busy\n");
        say(self, lingo_get_string("img_mng", "Image manager busy"));
        return false;
    }
    flush_edits(self);
    m.failure_reported = false;
    if (m.mode == IMG_MODE_VIRTUAL_RESCAN && !m.current) {
        say(self, lingo_get_string("img_mng", "Nothing to replace"));
        return false;
    }
    return written(self, begin_in_store(self)) && m.transaction.try_take();
}

// The windows go on being drawn, but take no input: the caller is in the middle of something.
bool stage_beside_main_loop(const std::string &capture, img_data_t &data) {
    bool staged = false;
    ktl::run_beside_main_loop([&] { staged = img_store_stage(capture, data); });
    return staged;
}

std::optional<std::string> current_file(GtkWidget *widget, int typ) {
    const auto &m = manager(widget).m;
    return m.current ? std::optional(m.store->file(m.current, typ)) : std::nullopt;
}

std::optional<std::string> existing(std::optional<std::string> file) {
    return file && check_file_exist_read(file) == 0 ? file : std::nullopt;
}

// Keeps the toggles of menus and bars in step.
void show_mode(int mode) {
    for (const char *signal : {"signal-img-mng-set-insert-mode", "signal-img-mng-toggle-insert-mode"})
        ktl_script_signal_update(signal, mode == IMG_MODE_INSERT ? "1" : "0");
    for (const char *signal : {"signal-img-mng-set-replace-mode", "signal-img-mng-toggle-replace-mode"})
        ktl_script_signal_update(signal, mode == IMG_MODE_REPLACE ? "1" : "0");
}

// Switching off a mode that is not on changes nothing.
bool switch_mode(GtkWidget *widget, int mode, bool on) {
    return on || tvk_img_mng_get_mode(widget) == mode
               ? tvk_img_mng_set_mode(widget, on ? mode : IMG_MODE_APPEND)
               : true;
}

} // namespace

namespace ktl::img_mng {

void take_mode(TvkImgMng &self, int mode) {
    if (std::exchange(self.m.mode, mode) != mode)
        self.m.behind_scanned.reset();
    show_mode(mode);
}

bool replaces(const TvkImgMng &self) {
    return self.m.mode == IMG_MODE_REPLACE || self.m.mode == IMG_MODE_VIRTUAL_RESCAN;
}

int place_to_insert(const TvkImgMng &self) {
    return self.m.behind_inserted ? *self.m.behind_inserted : self.m.current;
}

bool pop_mode(TvkImgMng &self) {
    auto &m = self.m;
    m.auto_pop = auto_pop::never;
    if (m.pushed_modes.empty())
        return false;
    const int mode = m.pushed_modes.back();
    m.pushed_modes.pop_back();
    take_mode(self, mode);
    return true;
}

} // namespace ktl::img_mng

bool tvk_img_mng_begin(GtkWidget *widget) {
    TvkImgMng &self = manager(widget);
    if (ktl::is_main_thread())
        return begin(self);
    enum class answer { refused, begun, taken }; // by another one, since this thread looked
    auto result = answer::taken;
    while (result == answer::taken && !global_prop.ktl_exit)
        if (self.m.transaction.wait_free(10ms))
            result = ktl::on_main_thread([&] {
                         return self.m.transaction.is_taken() ? answer::taken
                                : begin(self)                 ? answer::begun
                                                              : answer::refused;
                     }).value_or(answer::refused);
    return result == answer::begun;
}

bool tvk_img_mng_new_image(GtkWidget *widget, int format) {
    auto &m = manager(widget).m;
    return on_main([&] { return m.store && m.store->new_image(format); });
}

bool tvk_img_mng_put_data(GtkWidget *widget, img_data_t data) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    const ktl::ref alive(ktl::is_main_thread() ? widget : nullptr);
    auto open_capture = [&] { return m.store && m.store->in_transaction() ? m.store->capture() : ""; };
    const std::string capture = ktl::on_main_thread(open_capture).value_or("");
    if (capture.empty()) {
        LogPrint(1, "tvk_img_mng_put_data: ERROR no transaction\n");
        return false;
    }
    m.storing++;
    const bool staged = !ktl::is_main_thread()             ? img_store_stage(capture, data)
                        : img_store_is_slow(capture, data) ? stage_beside_main_loop(capture, data)
                                                           : true;
    const bool stored = on_main([&] {
        const bool done = staged && open_capture() == capture && m.store->put_data(data);
        if (!done && !m.destroyed)
            report_lost_page(self);
        return done;
    });
    m.storing--;
    return stored;
}

bool tvk_img_mng_commit(GtkWidget *widget, bool of_scan) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    return on_main([&] {
        if (!m.store || !m.store->in_transaction())
            return false;
        const int first = m.store->replaced().first, last = m.store->commit();
        // A sheet that took the place of another can be scanned again at once.
        const int shown = !last ? m.current : replaces(self) ? first : last;
        if (last) {
            m.behind_scanned = m.locked || of_scan ? m.store->keep_place(last + 1) : nullptr;
            if (!replaces(self))
                m.behind_inserted = m.mode == IMG_MODE_APPEND ? nullptr : m.store->keep_place(last + 1);
        } else {
            report_lost_page(self);
        }
        m.page_came |= last > 0;
        end_transaction(self);
        // The pages of a batch leave the window where somebody is typing.
        if (!(m.may_type && field_in_use(self) && stay(self)))
            show_page(self, shown);
        return last > 0;
    });
}

void tvk_img_mng_abort(GtkWidget *widget) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    ktl::on_main_thread([&] {
        m.behind_scanned.reset(); // every scan begins with an abort
        if (m.store && m.store->in_transaction()) {
            m.store->abort();
            end_transaction(self);
        }
    });
}

bool tvk_img_mng_trans_aktiv(GtkWidget *widget) {
    return manager(widget).m.transaction.is_taken();
}

bool tvk_img_mng_img_busy(GtkWidget *widget) {
    return manager(widget).m.storing > 0;
}

void tvk_img_mng_set_lock(GtkWidget *widget, bool on, bool may_type) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    ktl::on_main_thread([&] {
        if (!is_busy(self) || m.may_type)
            flush_edits(self);
        m.may_type = on && may_type;
        m.behind_scanned.reset();
        // Also a scan that brought no page is over.
        if (m.locked.exchange(on) && !on && m.auto_pop == auto_pop::after_next)
            m.auto_pop = auto_pop::due;
        pop_when_due(self);
        refresh(self);
        if (on && !may_type)
            hold_keys(self);
        else
            play_keys(self, m.page_came);
        m.page_came = false;
    });
}

int tvk_img_mng_get_images(GtkWidget *widget) {
    return manager(widget).m.images;
}

bool tvk_img_mng_max_images(GtkWidget *widget, int more) {
    const auto &m = manager(widget).m;
    return m.max_images > 0 && m.images + more >= m.max_images;
}

int tvk_img_mng_replaced(GtkWidget *widget, int images) {
    TvkImgMng &self = manager(widget);
    const auto &m = self.m;
    return ktl::on_main_thread([&] {
               return m.current && m.mode == IMG_MODE_REPLACE && !m.behind_scanned
                          ? m.store->replaced(m.current, images).count
                          : 0;
           })
        .value_or(0);
}

bool tvk_img_mng_spare_larger_sheet(GtkWidget *widget, int images) {
    auto &m = manager(widget).m;
    if (m.mode != IMG_MODE_REPLACE || !m.current)
        return false;
    const img_store::range sheet = m.store->replaced(m.current, std::numeric_limits<int>::max());
    if (sheet.count > images)
        m.behind_scanned = m.store->keep_place(sheet.first + sheet.count);
    return sheet.count > images;
}

bool tvk_img_mng_set_mode(GtkWidget *widget, int mode) {
    TvkImgMng &self = manager(widget);
    bool allowed = mode >= IMG_MODE_APPEND && mode <= IMG_MODE_VIRTUAL_RESCAN && !refuses(self);
    if (allowed && (mode == IMG_MODE_REPLACE || mode == IMG_MODE_VIRTUAL_RESCAN) && !self.m.current) {
        say(self, lingo_get_string("img_mng", "Nothing to replace"));
        allowed = false;
    }
    take_mode(self, allowed ? mode : self.m.mode);
    return allowed;
}

int tvk_img_mng_get_mode(GtkWidget *widget) {
    return manager(widget).m.mode;
}

bool tvk_img_mng_insert(GtkWidget *widget, bool on) {
    return switch_mode(widget, IMG_MODE_INSERT, on);
}

bool tvk_img_mng_replace(GtkWidget *widget, bool on) {
    return switch_mode(widget, IMG_MODE_REPLACE, on);
}

bool tvk_img_mng_del(GtkWidget *widget, bool ask) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    const ktl::ref alive(widget);
    if (refuses(self) || !m.current)
        return false;
    m.shown_import = nullptr;
    const std::string capture = m.store->capture(), id = m.store->entry(m.current).image.str();
    if (ask) {
        const std::string question = lingo_sym_get_str({{"NAME", m.names->display_name(m.current)}},
                                                       "img_mng", "Delete image %NAME%?");
        if (tvk_status_yes_no(widget, tvk_status_get_icon(TVK_STATUS_QUESTION), question) != TVK_ANSWER_YES
            || refuses(self))
            return false;
    }
    // Hotkey programs, scans and imports went on while the question was open.
    const int place = m.store && m.store->capture() == capture ? m.store->place_of(id) : 0;
    if (!place) {
        say(self, page_is_gone());
        return false;
    }
    const bool removed = written(self, m.store->remove(place));
    // The next search must not skip the page that moves up.
    for (int &found : m.found)
        found -= removed && found >= place;
    m.current -= removed && place < m.current;
    refresh(self);
    return removed;
}

bool tvk_img_mng_insert_deleted(GtkWidget *widget, int pos) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    if (refuses(self) || !m.store || !m.store->has_deleted())
        return false;
    const int home = m.store->deleted_place();
    const int wanted = pos > 0 ? pos : m.mode == IMG_MODE_INSERT && m.current ? m.current : home;
    if (!written(self, m.store->insert_deleted(wanted)))
        return false;
    if (wanted != home) // it was inserted there
        m.behind_inserted = m.store->keep_place(wanted + 1);
    else if (m.behind_inserted && *m.behind_inserted != wanted + 1)
        m.behind_inserted.reset();
    show_page(self, wanted);
    return true;
}

bool tvk_img_mng_delete_all_messages(GtkWidget *widget) {
    TvkImgMng &self = manager(widget);
    if (refuses(self) || (self.m.store && !written(self, self.m.store->delete_all_messages())))
        return false;
    refresh(self);
    return true;
}

void tvk_img_mng_finish_work(GtkWidget *widget) {
    const ktl::ref self(&manager(widget));
    // No work is finished while the manager is busy.
    ktl::iterate_until(
        [&] { return !self->m.work.is_running() || is_busy(*self.get()) || global_prop.ktl_exit; });
}

int tvk_img_mng_get_current_image_format(GtkWidget *widget) {
    const auto &m = manager(widget).m;
    return m.current ? m.store->entry(m.current).format : 0;
}

std::optional<std::string> tvk_img_mng_get_current_image_file_name(GtkWidget *widget) {
    return existing(current_file(widget, IMG_DATA_IMAGE));
}

std::optional<std::string> tvk_img_mng_get_current_special_file_name(GtkWidget *widget) {
    return existing(current_file(widget, IMG_DATA_SPECIAL));
}

std::optional<std::string> tvk_img_mng_get_current_display_name(GtkWidget *widget) {
    const auto &m = manager(widget).m;
    return m.current ? std::optional(m.names->display_name(m.current)) : std::nullopt;
}

std::optional<std::string> tvk_img_mng_get_image_settings(GtkWidget *widget) {
    const auto info = current_file(widget, IMG_DATA_INFO);
    return info ? cstr(page_info_get(info, "settings")).not_empty() : std::nullopt;
}

std::optional<std::string> tvk_img_mng_get_tmp_dir(GtkWidget *widget) {
    const auto &m = manager(widget).m;
    return m.store ? std::optional(gen_path({m.store->capture(), "tmp"})) : std::nullopt;
}

std::optional<std::string> tvk_img_mng_get_next_user_name(GtkWidget *widget) {
    TvkImgMng &self = manager(widget);
    auto &m = self.m;
    if (!is_busy(self))
        flush_edits(self);
    if (!m.current || !m.user_name_copy || replaces(self)) // each page that is replaced hands on its own
        return std::nullopt;
    const int place = m.mode == IMG_MODE_INSERT ? m.current : m.store->count();
    return page_info_get(m.store->file(place, IMG_DATA_INFO), "user_name");
}

void tvk_img_mng_set_user_name_copy(GtkWidget *widget, bool on) {
    manager(widget).m.user_name_copy = on;
}

bool tvk_img_mng_tools_present(GtkWidget *widget) {
    return tvk_img_mng_get_save_str(widget).has_value();
}

std::vector<std::string> tvk_img_mng_get_parlist(GtkWidget *widget, unsigned flags) {
    GtkWidget *view = current_view(manager(widget));
    return view ? tvk_view_gen_parlist(view, false, 0, nullptr, flags) : std::vector<std::string>();
}

std::optional<std::string> tvk_img_mng_get_save_str(GtkWidget *widget) {
    GtkWidget *view = current_view(manager(widget));
    return view ? tvk_view_get_save_str(view) : std::nullopt;
}

void tvk_img_mng_set_save_str(GtkWidget *widget, cstr text, bool destroy) {
    if (GtkWidget *view = current_view(manager(widget)))
        tvk_view_set_save_str(view, text, destroy ? 0 : 1);
}
