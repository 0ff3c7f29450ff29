// The road of a scan: from its command to the engine, and from the engine's steps to the list and the views.
#include "gui/pad/pad_parts.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/script/messages.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/main_thread.h"
#include "gui/view/view.h"

namespace ktl::pad {

namespace {

constexpr unsigned all_but_the_image = 0x2 | 0x4 | 0x8; // kinds of file: preview, thumbnail and info

// --- The engine's steps, on the main thread

void show_coming_page(TvkCapturePad *pad) {
    // The coming page is not in the list until its sequence ends, so the list's size is its index.
    // With two views and three pages in the list, 3 % 2 gives the second view. Longer scans thus
    // go round the views, each page replacing an older one.
    const auto &m = pad->m;
    if (m.views.empty())
        return;
    GtkWidget *view = m.views[m.pad_list.size() % m.views.size()];
    show_page(view, m.pad_list_entry);
    set_focus(pad, view);
}

void image_came(TvkCapturePad *pad, const tvk_skv_scan_t &scan) {
    pad_list_entry_t &page = pad->m.pad_list_entry;
    LogPrint(1, "after_image_func: Image capture >%s<\n", page.image.c_str());
    // From here on there is an image that nobody has saved, though its page is not in the list
    // yet.
    keep_scans(pad, true);
    page.format = scan.format;
    page.split_count = scan.split_count;
    page.split_page = scan.split_page;
    page.side = scan.side;
    page.scan_time = scan.time;
    page.image_width = scan.image_width;
    page.image_height = scan.image_height;
}

// Ends a scan, whether it ran out or was stopped. The half-filled entry is dropped first, then the
// pages of a sheet that was not completed: with five pages listed and whole_sheets at 4, the fifth
// goes. Only then are the views filled and, in a stand-alone pad with auto_save, the pages saved.
// The reference keeps the pad's memory valid until the end, even if one of these steps destroys
// the window.
void scan_stopped(TvkCapturePad *pad) {
    auto &m = pad->m;
    const ref alive(pad);
    m.pad_list_entry = {};
    m.pad_list.resize(m.whole_sheets);
    if (m.destroyed || !m.mainWin) // a window that is going must not be given a focus again
        return;
    show_first_pages(pad);
    // Changes of the grid that were held back while the scanner was running are made up for here.
    capture_pad_viewer_update(pad);
    if (!m.standalone || !m.session.auto_save)
        return;
    ktl_script_change_state("state-scan-active"); // a hotkey program waits with its next scan
    tvk_capture_pad_copy(pad, false, false);
    ktl_script_change_state("state-scan-ready");
}

void set_engine_callbacks(TvkCapturePad *pad) {
    auto &m = pad->m;
    // Must be static: the callbacks below hold references to these rows and run long after this
    // function has returned.
    static constexpr struct {
        int slot;
        std::string tvk_skv_scan_t::*captured;
        std::string pad_list_entry_t::*kept;
    } files[] = {{SKV_AFTER_IMAGE_FUNC, &tvk_skv_scan_t::tmp_image, &pad_list_entry_t::image},
                 {SKV_AFTER_PREVIEW_FUNC, &tvk_skv_scan_t::tmp_preview, &pad_list_entry_t::preview},
                 {SKV_AFTER_THUMBNAIL_FUNC, &tvk_skv_scan_t::tmp_thumbnail, &pad_list_entry_t::thumbnail},
                 {SKV_AFTER_SPECIAL_FUNC, &tvk_skv_scan_t::tmp_special, &pad_list_entry_t::special},
                 {SKV_INFO_FUNC, &tvk_skv_scan_t::tmp_info, &pad_list_entry_t::info}};
    for (const auto &kind : files)
        m.scanner->on_main(kind.slot, [pad, &kind](tvk_skv_scan_t &scan) {
            // The path is stored before image_came and show_coming_page, which both read it from
            // the entry. Image and preview each refresh the view, so it shows whichever comes
            // first and is completed by the other.
            pad->m.pad_list_entry.*kind.kept = scan.*kind.captured;
            if (kind.slot == SKV_AFTER_IMAGE_FUNC)
                image_came(pad, scan);
            if (kind.slot == SKV_AFTER_IMAGE_FUNC || kind.slot == SKV_AFTER_PREVIEW_FUNC)
                show_coming_page(pad);
            return 0;
        });
    m.scanner->on_main(SKV_SEQ_END_FUNC, [&m](tvk_skv_scan_t &) {
        // The exchange leaves an empty entry for the next page. Otherwise a page without a special
        // file, for example, would inherit the path of the page before.
        m.pad_list.push_back(std::exchange(m.pad_list_entry, {}));
        return 0;
    });
    m.scanner->end_sheet = [&m](tvk_skv_scan_t &) {
        // The count and the held sheet are set together on the main thread, where the list also
        // grows, so that scan_stopped finds a count that matches a sheet's end.
        return on_main_thread([&m] {
                   m.whole_sheets = m.pad_list.size();
                   m.last_sheet = m.scanner->held_sheet();
               })
            .has_value();
    };
    // The number names the page's files, and no later scan may take it again.
    skv_scan_set_callback(m.scanner->engine(), SKV_SEQ_START_FUNC, [&m](tvk_skv_scan_t &scan) {
        // The clock gives the number unless it has not moved past the last one: after 1000, a page
        // in second 1000 gets 1001 and one in second 1005 gets 1005. Numbers therefore rise even
        // when several pages come within a second or the clock is set back.
        if (m.enable_batch)
            scan.image_nr = m.last_image_nr = std::max(int(std::time(nullptr)), m.last_image_nr + 1);
        return 0;
    });
}

// Other pads scan under the same names, perhaps for the same destination. The files of the scan before go.
bool set_folders(TvkCapturePad *pad) {
    // The first folder takes previews, thumbnails and info files, the second the images. The
    // second lies in the destination if the session captures there, so that saving can rename
    // within that folder tree.
    auto &m = pad->m;
    tvk_skv_scan_t *engine = m.scanner->engine();
    std::vector<std::unique_ptr<work_folder>> folders;
    for (const std::string &parent :
         {m.capture_path, m.session.capture_to_image_path ? m.session.image_path : m.capture_path}) {
        folders.push_back(std::make_unique<work_folder>(parent));
        if (!tvk_exists(folders.back()->path())) {
            show_message(pad, "dlg_error", no_folder_text(parent));
            return false;
        }
    }
    if (skv_scan_set_capture_dir(engine, folders[0]->path(), all_but_the_image) != 0
        || skv_scan_set_tmp_dir(engine, folders[1]->path()) != 0)
        return false; // the engine is at work
    // Reached only after both folders exist and the engine has taken them. Until then a failure
    // leaves the pad with the folders of the scan before.
    keep_scans(pad, false);
    m.scan_folders = std::move(folders);
    return true;
}

// Gives 1 when no scanner is connected or the start fails, and 0 when the scan has begun or was
// called off before it.
int start_scan(TvkCapturePad *pad, int scan_count) {
    auto &m = pad->m;
    LogPrint(1, "pad: scan_ctrl_cb: entry\n");
    if (!m.skv_par) {
        show_message(
            pad, "dlg_info",
            m.standalone
                ? lingo_get_string(
                    "capture_pad",
                    "No scanner is connected. To scan, choose one with File > Scanner and session")
                : lingo_get_string(
                    "capture_pad",
                    "No scanner is connected. To scan, choose one in the main window with Scan > Choose scanner"));
        return 1;
    }
    const bool writes_there = m.standalone || m.session.capture_to_image_path;
    // The order matters: the destination is settled first, then the operator may keep unsaved
    // pages, and only then does set_folders give up their files. The first two can wait in a box
    // while the pad is destroyed, hence the test after each.
    if ((writes_there && !has_destination(pad)) || m.destroyed || !may_drop_pages(pad) || m.destroyed
        || !set_folders(pad)) {
        LogPrint(1, "scan_ctrl_cb: exit(2)\n");
        return 0;
    }
    m.scanner->set_page_info("Capturepad");
    // The scanner may still hold the crop of an earlier scan.
    const std::string settings = skv_par_str_change_settings(tvk_settings_get_par_str(m.settingsWin),
                                                             "image_x:0+image_y:0+image_w:0+image_h:0");
    LogPrint(1, "scan_cb: settings_set: single >%s<\n", settings.c_str());
    // The parameters of the scan before are taken out first, so that the engine holds one set, the
    // one just built.
    skv_scan_del_par_scan(m.scanner->engine());
    skv_scan_add_par_scan(m.scanner->engine(), settings);
    m.pad_list.clear();
    // Starting from zero, a scan that stops before its first complete sheet leaves an empty list.
    m.whole_sheets = 0;
    show_first_pages(pad);
    return !m.scanner->start(SCAN_MODE_PAGE | (m.rescan ? 0 : unsigned(SKV_MODE_SCAN)), scan_count);
}

} // namespace

void set_rescan(TvkCapturePad *pad, bool on) {
    auto &m = pad->m;
    // The flag changes before the signal is updated, so a call that comes back with the same state
    // ends here.
    if (std::exchange(m.rescan, on) == on)
        return;
    LogPrint(1, "pad: scan_ctrl_cb_rescan_%1$s: rescan modus %1$s\n", on ? "on" : "off");
    ktl_script_signal_update("signal-pad-toggle-rescan", on ? "1" : "0");
    // A batch would deliver the same sheet for ever.
    ktl_script_signal_set_sensitive("signal-pad-batch-scan", !on || global_prop.batch_scan_test);
    // Without a scanner there are no settings to switch; the flag still counts for the next
    // start_scan.
    if (!m.skv_par)
        return;
    skv_par_set_active_mode(m.skv_par.get(), on ? RESCAN_SETTINGS : SCAN_SETTINGS);
    skv_par_do_update_with_dirty_flags(m.skv_par.get(), 1, SKV_DIRTY_VISIBLE);
    tvk_settings_refresh(m.settingsWin);
}

void add_scan_commands(TvkCapturePad *pad) {
    auto &m = pad->m;
    m.scanner->stopped = [pad] { scan_stopped(pad); };
    set_engine_callbacks(pad);
    tvk_capture_pad_add_command(pad, "signal-pad-single-scan",
                                [pad] { return start_scan(pad, SCAN_COUNT_SINGLE); });
    tvk_capture_pad_add_command(pad, "signal-pad-batch-scan",
                                [pad] { return start_scan(pad, SCAN_COUNT_BATCH); });
    // The stop commands are added without being kept apart from others, since they have to get
    // through while a scan is under way.
    add_command(pad, "signal-pad-scan-stop", [&m] { m.scanner->soft_stop(); });
    add_command(pad, "signal-batch-stop", [&m] { m.scanner->batch_stop(); });
    add_command(pad, "signal-stop", [&m] { m.scanner->stop(); });
    add_command(pad, "signal-pad-toggle-rescan", [pad](cstr msg) { // keys say it in words
        // "1", which set_rescan itself sends, is read as a number; text that yields neither a word
        // for on nor a number switches rescan off.
        set_rescan(pad, script_signal_check_on_off(msg) || read_c_int(msg, 10).value_or(0));
    });
}

} // namespace ktl::pad
