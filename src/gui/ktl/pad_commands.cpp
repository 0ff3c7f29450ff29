// The capture pad beside the main window: opening it, taking its pages into the job, and what its end brings.
#include "gui/ktl/commands.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng.h"
#include "gui/pad/capture_pad_top.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"

namespace ktl::main_window {

namespace {

bool put_page(TvkKtl *ktl, const pad_list_entry_t &page) {
    GtkWidget *pages = ktl->m.img_mng;
    auto put = [&](const std::string &data, int typ) {
        return data.empty()
               || (!ktl->m.destroyed
                   && tvk_img_mng_put_data(pages, {data, typ, IMG_ACTION_COPY, page.format, page.split_count,
                                                   page.split_page, page.side, page.scan_time}));
    };
    return tvk_img_mng_new_image(pages, page.format) && put(page.preview, IMG_DATA_PREVIEW)
           && put(page.thumbnail, IMG_DATA_THUMBNAIL) && put(page.image, IMG_DATA_IMAGE)
           && put(page.text, IMG_DATA_USER_NAME) && put(page.special, IMG_DATA_SPECIAL)
           && put(page.info, IMG_DATA_INFO) && !ktl->m.destroyed;
}

// The image manager tells the operator what went wrong.
bool store_sheet(TvkKtl *ktl, std::span<const pad_list_entry_t> sheet) {
    GtkWidget *pages = ktl->m.img_mng;
    const int images = int(sheet.size());
    return !tvk_img_mng_max_images(pages, images - 1 - tvk_img_mng_replaced(pages, images))
           && tvk_img_mng_begin(pages) && std::ranges::all_of(sheet, std::bind_front(put_page, ktl))
           && tvk_img_mng_commit(pages);
}

// In their order, up to the first sheet that fails; those that are in the job are marked as saved. 0, or 1.
int store_pages(TvkKtl *ktl, pad_list_t &list) {
    const auto &m = ktl->m;
    tvk_img_mng_set_lock(m.img_mng, true); // as for a scan, so that they stay together in every mode
    tvk_img_mng_abort(m.img_mng);
    bool stored = true;
    for (auto first = list.begin(), end = first; stored && first != list.end(); first = end) {
        end = std::adjacent_find(first, list.end(), std::not_fn(follows_in_sheet<pad_list_entry_t>));
        end += end != list.end();
        stored = !m.destroyed && store_sheet(ktl, {first, end});
        std::for_each(first, end, [stored](pad_list_entry_t &page) { page.saved = stored; });
    }
    if (!m.destroyed) {
        tvk_img_mng_abort(m.img_mng);
        tvk_img_mng_set_lock(m.img_mng, false);
    }
    return !stored;
}

// Their files lie in a folder that goes with the pad, so they move to one of the operator's, who is told.
void set_aside(TvkKtl *ktl, pad_list_t &pages) {
    const auto now = static_cast<long long>(std::time(nullptr));
    std::string text = lingo_get_string("capture_pad", "These images are not in the job");
    for (int n = 0; pad_list_entry_t & page : pages) {
        if (page.saved)
            continue;
        const std::string name = format("not-in-job-%lld-%d", now, ++n);
        for (const std::string &folder : {pad::pictures_folder(), KTL_ENV->path_tmp})
            if (!page.saved) // a full disk still takes a new name
                pad::save_page(page, pad::target_of(page, folder, name), true);
        text += '\n' + page.image;
    }
    if (global_prop.ktl_exit_quick)
        LogPrint(1, "%s\n", text.c_str());
    else
        show_error(ktl, text);
}

int take_pages(TvkKtl *ktl, TvkCapturePad *pad) {
    const ref alive(ktl);
    pad_list_t &list = tvk_capture_pad_get_img_list(pad);
    if (list.empty())
        return tvk_status_put(pad->m.status, lingo_get_string("scan_status", "No images available"),
                              TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
    // A close of the job has to wait for the copies.
    const int failed = change_job(ktl, [&] { return store_pages(ktl, list); });
    if (!failed && pad->m.last_sheet)
        pad->m.last_sheet->is_for_job = true;
    if (failed && pad->m.destroyed)
        set_aside(ktl, list);
    tvk_capture_pad_del_saved_images(pad); // the folder of a closed pad goes with the last one
    if (pad->m.destroyed)
        return failed;
    tvk_status_put(pad->m.status,
                   failed ? lingo_get_string("capture_pad", "These images are not in the job")
                          : lingo_get_string("capture_pad", "The images are in the job"),
                   TVK_STATUS_DISPLAY | (failed ? TVK_STATUS_ERROR : TVK_STATUS_IDLE));
    return failed;
}

// The job's close takes the pad with it. Only a plain no costs its pages.
void rescue_pages(TvkKtl *ktl, pad_list_t &pages) {
    const bool unwanted =
        !global_prop.ktl_exit_quick
        && tvk_status_ask(
               GTK_WIDGET(ktl), icon_get("dlg_question"),
               lingo_get_string("capture_pad",
                                "The capture pad has images that are not in the job. Add them? Y/N"),
               {{lingo_get_string("common", "_Yes"), TVK_ANSWER_YES},
                {lingo_get_string("common", "_No"), TVK_ANSWER_NO}})
               == TVK_ANSWER_NO;
    if (unwanted)
        return pages.clear();
    if (!ktl->m.destroyed) // to add is not to replace
        tvk_img_mng_replace(ktl->m.img_mng, false);
    if (ktl->m.destroyed || store_pages(ktl, pages) != 0)
        set_aside(ktl, pages);
}

void pad_closes(TvkKtl *ktl, TvkCapturePad *pad) {
    auto &m = ktl->m;
    const ref alive(ktl);
    pad->m.busy = true; // for good: nothing starts while the questions wait
    pad->m.scanner->stop_and_wait();
    pad_list_t pages = pad->m.given_up ? pad_list_t() : tvk_capture_pad_get_img_list(pad);
    std::erase_if(pages, [](const pad_list_entry_t &page) { return page.saved; });
    const auto settings = tvk_settings_get_par_str(pad->m.settingsWin);
    m.scan_cb.capturepad = nullptr;
    if (m.destroyed)
        return;
    tvk_settings_show(m.settingsWin);
    enter_mode(ktl, m.mode); // the pad has had its own say in the program's state
    if (!pages.empty() && !tvk_img_mng_trans_aktiv(m.img_mng)) { // else they are on their way
        rescue_pages(ktl, pages);
        pad->m.pad_list = std::move(pages); // what could not be moved keeps its folder
    }
    if (settings && !m.destroyed && !global_prop.ktl_exit_quick
        && tvk_status_yes_no(GTK_WIDGET(ktl), icon_get("dlg_question"),
                             lingo_get_string("ktl", "Copy capturepad settings to KTL? Y/N"))
               == TVK_ANSWER_YES)
        apply_settings(ktl, settings);
}

void open_pad(TvkKtl *ktl) {
    auto &m = ktl->m;
    scan_cb_t &scan = m.scan_cb;
    tvk_settings_hide(m.settingsWin);
    GtkWidget *top = tvk_capture_pad_top_new();
    TvkCapturePad *pad = tvk_capture_pad_top_get_capture_pad_win(top);
    const ref alive(pad);
    connect(top, "destroy", nullptr, [window = ref(ktl), pad = weak<TvkCapturePad>(pad)] {
        if (pad)
            pad_closes(window.get(), pad.get());
    });
    scan.capturepad = top;

    tvk_capture_pad_add_ctrl_cb(pad, "send_to_ktl", lingo_get_string("capture_pad", "Save image to KTL"),
                                "signal-pad-save-images-to-ktl");
    for (const char *signal : {"signal-pad-save-images-to-ktl", "signal-pad-save-image"})
        tvk_capture_pad_add_command(pad, signal, [ktl, pad] { return take_pages(ktl, pad); });
    tvk_capture_pad_set_menu(pad, "pad-menu.ktl-scr");
    tvk_ktl_ctrl_set_flags(pad->m.ktl_ctrl, false, TVK_KTL_CTRL_JOB_CREATE);
    tvk_ktl_ctrl_set_flags(pad->m.ktl_ctrl, true, TVK_KTL_CTRL_HOTKEY);
    tvk_capture_pad_set_scan_ctrl_flag(pad, true, TVK_SCAN_CTRL_KTL);
    pad->m.displayFileName = true;
    pad->m.status_func = tvk_default_status_func(m.status);
    tvk_capture_pad_set_displays(pad, 1, 1);
    tvk_capture_pad_set_scanner(pad, {.host = skv_scan_get_host(m.scanner->engine()).value_or(""),
                                      .proxy = skv_scan_get_proxy(m.scanner->engine()).value_or("")});
    tvk_capture_pad_init_hotkey(pad, hotkey_init(top));
    pad->m.hotkeys->set_file(scan.pad_hotkey_file);

    gtk_widget_show_all(top);
    tvk_capture_pad_setup(pad);
    if (!pad->m.destroyed)
        tvk_settings_merge_par_str(pad->m.settingsWin,
                                   tvk_settings_get_par_str_ext(m.settingsWin, TVK_SETTINGS_ANY_FLAG));
}

} // namespace

void add_pad_commands(TvkKtl *ktl) {
    add_guarded_command(ktl, "signal-ktl-capturepad", [ktl] {
        const auto &m = ktl->m;
        if (m.scan_cb.capturepad)
            gtk_window_present(GTK_WINDOW(m.scan_cb.capturepad.get()));
        else if (!m.job_aktive)
            show_info(ktl, lingo_get_string("ktl", "INFO: no job loaded"));
        else if (!m.job_changing)
            open_pad(ktl);
    });
}

} // namespace ktl::main_window
