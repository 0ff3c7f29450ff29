/*
 * Runs a window that scans the whole bed and shows the result, so that the user can draw the area
 * for later scans. tvk_user_format_open creates the window or reuses the one in the bar's state;
 * tvk_user_format_set_skv_par then switches the set to the whole bed, starts the scan and updates
 * the set. The engine's callbacks post texts and image files to the main thread, where the status
 * line and the view show them. When the window is destroyed the scan is freed first, and then the
 * set gets its former document size back if nothing replaced the whole bed.
 */
#include "gui/settings/tvk_user_format.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/status_str.h"
#include "common/work_folder.h"
#include "gui/settings/settings_state.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/view/view.h"
#include "skv-client/scan/skv_scan.h"

struct TvkUserFormat {
    // Has to be the first member: GObject treats the address of the object as that of its parent
    // type.
    TvkTop parent;
    struct {
        GtkWidget *view, *status;
        std::shared_ptr<tvk_skv_scan_t> skv_scan;
        ktl::work_folder folder; // of its scans
        std::shared_ptr<skv_par_t> par;
        // The "docsize" to return to; it belongs to the set in `par` and is replaced along with
        // it.
        std::string size_before;
    } m;
};

namespace {

// It also serves as the sign that nothing was chosen yet: give_size_back acts only while the set
// still has this value.
constexpr const char *whole_bed = "maxl"; // a document size

// Unless something was drawn or chosen since.
void give_size_back(TvkUserFormat *self) {
    auto &m = self->m;
    // The member is emptied before the update below, so that a reaction that leads back here does
    // not restore the size a second time.
    const auto par = std::exchange(m.par, nullptr);
    // If the size was "a4" before the window opened and is still "maxl", it becomes "a4" again; if
    // a drawing has made it "user", that stays.
    if (!skv_par_enum_is_set(par.get(), "docsize", whole_bed))
        return;
    skv_par_set_par(par.get(), "docsize", m.size_before);
    skv_par_do_update(par.get(), 1);
}

// The scan thread only posts: it never waits for a window that may be waiting for its end.
void follow_scan(tvk_skv_scan_t *engine, ktl::weak<TvkUserFormat> window) {
    auto report = [window](std::string text, unsigned flags) {
        ktl::post_to_main_thread([=] {
            // Tested on the main thread, when the posted call runs: the window may have been
            // destroyed since the scan thread posted it. The text is a copy, so it does not depend
            // on the engine any more.
            if (window)
                tvk_status_put(window->m.status, cstr(text).not_empty(), flags);
        });
        return 0;
    };
    auto show = [window](std::string file) {
        ktl::post_to_main_thread([=] {
            if (!window)
                return;
            tvk_view_show(window->m.view, {.image = file});
            tvk_view_set_active(window->m.view, true);
        });
        return 0;
    };
    auto on = [engine](int slot, skv_scan_callback_t callback) {
        skv_scan_set_callback(engine, slot, std::move(callback));
    };
    // The callbacks outlive this function, so they hold copies of `report` and `show`, and with
    // them only a weak pointer to the window.
    on(SKV_START_FUNC, [=](tvk_skv_scan_t &) { return report("", TVK_STATUS_ANIMATE_ON); });
    on(SKV_STOP_FUNC, [=](tvk_skv_scan_t &scan) {
        // After an error only the animation ends, so that the invitation to draw does not follow a
        // failed scan; the text comes from the error callback.
        if (scan.error)
            return report("", TVK_STATUS_ANIMATE_OFF | TVK_STATUS_NONE);
        return report(lingo_get_string("setting", "Draw the area that the next scans are to have"),
                      TVK_STATUS_ANIMATE_OFF | TVK_STATUS_DISPLAY);
    });
    on(SKV_STATUS_FUNC, [=](tvk_skv_scan_t &scan) {
        return report(status_text(tvk_skv_scan_to_ktl_stat(scan.status)), TVK_STATUS_DISPLAY);
    });
    on(SKV_ERROR_FUNC, [=](tvk_skv_scan_t &scan) {
        std::string text = status_text(scan.error);
        LogPrint(1, "scan_error_func: code %d %s\n", scan.error.load(), text.c_str());
        return report(text, TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_WARNING);
    });
    on(SKV_AFTER_PREVIEW_FUNC, [=](tvk_skv_scan_t &scan) { return show(scan.tmp_preview); });
    on(SKV_AFTER_IMAGE_FUNC, [=](tvk_skv_scan_t &scan) { return show(scan.tmp_image); });
}

bool stays_open(TvkUserFormat *self) {
    // Weak, because the window can be destroyed while the question is open, for instance by
    // tvk_user_format_close; the status line is then gone when the answer arrives.
    ktl::weak status(self->m.status);
    // This guards only the user's closing. tvk_user_format_close destroys the window without a
    // "delete-event" and so ends a running scan without asking.
    if (self->m.skv_scan->active) {
        tvk_status_put(status.get(), lingo_get_string("common", "Scan active"),
                       TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
        return true;
    }
    const std::string question = std::string(lingo_get_string("common", "Exit Y/N ?")) + " "
                                 + lingo_get_string("setting", "This closes this window only.");
    if (tvk_status_put(status.get(), question,
                       TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION)
        == TVK_ANSWER_YES)
        return false;
    if (status)
        tvk_status_put(status.get(), "", TVK_STATUS_NONE);
    return true;
}

} // namespace

static void tvk_user_format_init(TvkUserFormat *self) {
    auto &m = self->m;
    self->parent.m.geometry.size_w = 800;
    self->parent.m.geometry.size_h = 600;
    gtk_window_set_title(GTK_WINDOW(self), lingo_get_string("setting", "User format"));

    m.view = tvk_view_new("TvkUserFormatView", TOOL_FORMAT);
    tvk_view_create_toolbar_top(m.view, VIEW_APP_PAD);
    tvk_view_edit_del(m.view);
    tvk_view_set_active_tool(m.view, TOOL_NORMAL, true);
    m.status = tvk_status_new();
    tvk_status_set_app(m.status, 4); // of no program: their messages stay in their own windows
    gtk_container_set_border_width(GTK_CONTAINER(self), 6);
    gtk_container_add(GTK_CONTAINER(self), ktl::column({ktl::grow(m.view), m.status}));

    m.skv_scan = skv_scan_new(nullptr, nullptr, nullptr);
    skv_scan_set_customer_flags(m.skv_scan.get(), KTL_ENV->skv_customer_flags);
    skv_scan_set_pedantic(m.skv_scan.get(), global_prop.pedantic);
    skv_scan_set_tmp_dir(m.skv_scan.get(), m.folder.path());
    skv_scan_set_prefix(m.skv_scan.get(), "user-format-");
    skv_scan_clr_flags(m.skv_scan.get(), 1); // the scanner's own screen is not to show this scan
    follow_scan(m.skv_scan.get(), self);

    ktl::connect(self, "delete-event", self, [self] { return stays_open(self); });
    ktl::connect(self, "destroy", self, [self, &m] {
        // The scan has to end before the size is given back, so that the update finds no scan of
        // this window still at work.
        skv_scan_free(std::move(m.skv_scan));
        give_size_back(self);
    });
}

GType tvk_user_format_get_type() {
    return ktl::widget_type<TvkUserFormat, tvk_user_format_init>(TVK_TYPE_TOP, "TvkUserFormat");
}

GtkWidget *tvk_user_format_new() {
    return GTK_WIDGET(g_object_new(tvk_user_format_get_type(), nullptr));
}

void tvk_user_format_set_skv_par(GtkWidget *window, std::shared_ptr<skv_par_t> par, cstr size_before) {
    auto *self = G_TYPE_CHECK_INSTANCE_CAST(window, tvk_user_format_get_type(), TvkUserFormat);
    auto &m = self->m;
    // A different set, or null, releases the old one with its size restored. For the same set
    // nothing is given back, as the window goes on using it.
    if (par != m.par)
        give_size_back(self);
    const std::string size =
        size_before.none() ? skv_par_get_par(par.get(), "docsize").value_or("") : size_before.str();
    // Binding the same set again reads back "maxl", which this window wrote; the older "a4", say,
    // must survive that. A new set that has "maxl" itself does get it stored.
    if (par != m.par || size != whole_bed) // else it is the one that this window has set
        m.size_before = size;
    m.par = par;
    tvk_view_set_fit(m.view, VIEW_FIT_WHOLE);
    tvk_view_set_display_preview(m.view, false);
    tvk_view_set_skv_par(m.view, par);
    tvk_skv_scan_t *engine = m.skv_scan.get();
    if (!par)
        return;
    // Set before the parameter string is generated below, so that the scan covers the whole bed
    // and not the former size.
    skv_par_set_par_enum(par.get(), "docsize", whole_bed);
    // A running scan is left to finish and no second one starts; the set is still switched and
    // updated.
    if (!engine->active) {
        skv_scan_set_host(engine, par->host);
        skv_scan_set_proxy(engine, par->proxy);
        // The engine is reused from scan to scan, so the parameters of the previous one are
        // removed before the new string is added.
        skv_scan_del_par_scan(engine);
        skv_scan_add_par_scan(engine, skv_par_gen_str(par.get()));
        skv_scan_start(engine, 0, SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_PREVIEW);
    }
    skv_par_do_update(par.get(), 1);
}

void tvk_user_format_open(GtkWidget *settings, std::shared_ptr<skv_par_t> par, cstr size_before) {
    ktl::weak<> &window = settings_state(settings).user_format;
    if (!window) {
        window = tvk_user_format_new();
        gtk_widget_set_name(window.get(),
                            ktl_cfg_build_name_with_toplevel(settings, {"TvkUserFormatTop"}).c_str());
        gtk_widget_show_all(window.get());
    }
    gtk_window_present(GTK_WINDOW(window.get()));
    // Also for a window that was already open: choosing the entry again scans again, unless a scan
    // is running.
    tvk_user_format_set_skv_par(window.get(), std::move(par), size_before);
}

void tvk_user_format_close(GtkWidget *settings) {
    // The pointer is taken out of the state before the window is destroyed, so that updates set
    // off by the destruction cannot reach the dying window through tvk_settings_set.
    if (ktl::weak<> window = std::exchange(settings_state(settings).user_format, {}))
        gtk_widget_destroy(window.get());
}
