// The road of a scan: from its command to the engine, and from the engine's steps to the pages of the job.
#include "gui/ktl/commands.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "common/status_str.h"
#include "gui/img-mng/img_mng.h"
#include "gui/ktl/page_writer.h"
#include "gui/script/messages.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "img-list/img_store.h"
#include "skv-client/parameters/skv_par.h"

#include <array>
#include <ranges>

namespace ktl::main_window {

namespace {

using placeholder = scan_cb_t::placeholder;

constexpr int job_is_full = 10017; // a status code
constexpr const char *pause_signal = "signal-ktl-scan-pause";

// Turns a result of 0 into true, so that push_store_mode can chain its two signals with &&.
bool send(cstr signal, cstr msg = nullptr) {
    return ktl_script_signal_send(signal, msg) == 0;
}

// --- The engine's steps, on its thread. False ends the scan.

// As far as the settings tell: the scanner may find that there are more.
int images_to_come(const tvk_skv_scan_t &scan) {
    // Areas for the whole sheet take precedence; without them the front list is counted, at least
    // as one, and doubled for two sides. Two front areas with double_side 1 and split_count 0 give
    // 2 * 2 * 1 = 4 images; three whole-sheet areas with split_count 2 give 3 * 2 = 6.
    const auto &by_side = scan.par_image_front.par_list, &by_area = scan.par_image.par_list;
    const int areas =
        by_area.empty() ? std::max(int(by_side.size()), 1) * (1 + scan.double_side) : int(by_area.size());
    return areas * std::max(scan.split_count, 1);
}

// Decides before each sheet whether its pages still fit into the job. The first check is cheap and
// counts the pages on their way as if each added to the job. Only when that fails does the
// engine's thread wait for them and ask again with exact figures.
bool begin_sheet(TvkKtl *ktl, page_writer &pages, const tvk_skv_scan_t &scan) {
    auto &m = ktl->m;
    // With a placeholder for each image the number doubles: two images make more = 2 * 2 - 1 = 3,
    // and 2 * 1 - 1 = 1 without placeholders.
    const int images = images_to_come(scan),
              more = images * (1 + (m.scan_cb.place_holder != placeholder::none)) - 1;
    if (!tvk_img_mng_max_images(m.img_mng, pages.on_their_way() + more))
        return true;
    if (!pages.catch_up()) // they may be in the job already, or replace others
        return false;
    // Pages on their way are not added again, since catch_up has dealt with them. Images that
    // replace old ones take no new room: with more = 1 and two pages replaced, the check is made
    // for -1.
    if (!tvk_img_mng_max_images(m.img_mng, more - tvk_img_mng_replaced(m.img_mng, images)))
        return true;
    m.scanner->tell(status_text(job_is_full), TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
    on_main_thread([&m] { m.scanner->soft_stop(); }); // a hotkey program must not go on scanning
    return false;
}

// The pointers lead into the scan itself, so drop_names changes the engine's own lists through
// them. They must not outlive the scan.
std::array<tvk_skv_scan_par_t *, 3> area_lists(tvk_skv_scan_t &scan) {
    return {&scan.par_image, &scan.par_image_front, &scan.par_image_back};
}

// Those of the scan tool.
int areas_of(tvk_skv_scan_t &scan) {
    // Zero means that the scan tool has no part in this scan: ktl_settings_set empties all three
    // lists, and its call of the tool's add_areas fills them again.
    int areas = 0;
    for (const tvk_skv_scan_par_t *list : area_lists(scan))
        areas += int(list->par_list.size());
    return areas;
}

// The names that were typed in the scan tool do not belong to the further sheets of a batch.
void drop_names(TvkKtl *ktl, tvk_skv_scan_t &scan) {
    // Each text is cut from its user_name line to the end, so whatever follows that line goes too.
    // Where the line is missing, find returns npos, the minimum is the present size and the text
    // stays whole. Entries without a text are passed over.
    for (tvk_skv_scan_par_t *list : area_lists(scan))
        for (std::optional<std::string> &lines :
             list->par_list | std::views::transform(&tvk_skv_scan_par_entry_t::par_info))
            if (lines)
                lines->resize(std::min(lines->size(), lines->find("\nstring user_name ")));
    // The tool is made of widgets, so it is told on the main thread. Whether it is still open is
    // asked there as well, because it may be closed while the engine is working.
    on_main_thread([&tool = ktl->m.scan_cb] {
        if (tool.scantoolWin)
            tool.tool.sheet_scanned();
    });
}

// Connects the engine to the job through one page_writer. For each sheet begin_sheet checks the
// room, the sequence callbacks add the image and its placeholder, the file callbacks add what was
// produced for it, and end_sheet commits; finish_work closes the run. The callbacks share
// ownership of the writer, which therefore lives as long as the last of them.
void set_engine_callbacks(TvkKtl *ktl) {
    auto &m = ktl->m;
    tvk_skv_scan_t *engine = m.scanner->engine();
    const auto pages = std::make_shared<page_writer>(*m.scanner);
    m.scanner->finish_work = [pages] { return pages->end_run(); };
    m.scanner->begin_sheet = [=](tvk_skv_scan_t &scan) { return begin_sheet(ktl, *pages, scan); };
    m.scanner->end_sheet = [=](tvk_skv_scan_t &scan) {
        // The typed names are dropped at the end of a sheet, so the first sheet of a batch is
        // still scanned with them.
        if (areas_of(scan) > 0)
            drop_names(ktl, scan);
        return pages->commit();
    };
    // The callbacks are set once per window but the placeholder mode changes with each scan, so it
    // is read from scan_cb at call time. Before and after differ only in the callback that adds
    // the placeholder: ahead of add_image here, or at the end of the sequence.
    skv_scan_set_callback(engine, SKV_SEQ_START_FUNC, [&m, pages](tvk_skv_scan_t &scan) {
        if (m.scan_cb.place_holder == placeholder::before)
            pages->add_placeholder(scan);
        pages->add_image(scan);
        return 0;
    });
    skv_scan_set_callback(engine, SKV_SEQ_END_FUNC, [&m, pages](tvk_skv_scan_t &scan) {
        if (m.scan_cb.place_holder == placeholder::after)
            pages->add_placeholder(scan);
        return 0;
    });
    // Static, because the callbacks below keep references to these entries and run long after this
    // function has returned.
    static constexpr struct {
        int slot, typ;
        std::string tvk_skv_scan_t::*file;
    } files[] = {{SKV_AFTER_IMAGE_FUNC, IMG_DATA_IMAGE, &tvk_skv_scan_t::tmp_image},
                 {SKV_AFTER_PREVIEW_FUNC, IMG_DATA_PREVIEW, &tvk_skv_scan_t::tmp_preview},
                 {SKV_AFTER_THUMBNAIL_FUNC, IMG_DATA_THUMBNAIL, &tvk_skv_scan_t::tmp_thumbnail},
                 {SKV_AFTER_SPECIAL_FUNC, IMG_DATA_SPECIAL, &tvk_skv_scan_t::tmp_special},
                 {SKV_INFO_FUNC, IMG_DATA_INFO, &tvk_skv_scan_t::tmp_info}};
    for (const auto &kind : files)
        skv_scan_set_callback(engine, kind.slot, [pages, &kind](tvk_skv_scan_t &scan) {
            // The member pointer picks the file name out of the scan at hand, so each call sees
            // the name that is set at that moment.
            pages->add_file(scan, scan.*kind.file, kind.typ);
            return 0;
        });
    // The stop command can be used just between these two callbacks. They come on the engine's
    // thread, so the change is posted to the main one.
    for (int slot : {SKV_SCAN_BEFORE_SCAN, SKV_SCAN_AFTER_SCAN})
        skv_scan_set_callback(engine, slot, [slot](tvk_skv_scan_t &) {
            post_to_main_thread([slot] {
                ktl_script_signal_set_sensitive("signal-ktl-scan-stop", slot == SKV_SCAN_BEFORE_SCAN);
            });
            return 0;
        });
}

// --- On the main thread

void scan_started(TvkKtl *ktl) {
    // The lock is taken off again in scan_stopped.
    tvk_img_mng_set_lock(ktl->m.img_mng, true, ktl->m.scan_cb.batch);
    send("signal-img-mng-abort");
}

void scan_stopped(TvkKtl *ktl) {
    auto &m = ktl->m;
    // The signals below run handlers that may close the window; the reference keeps the object
    // valid until the last line.
    const ref alive(ktl);
    send("signal-img-mng-abort");
    // Puts the pause button back, so that it does not show a pause into the next scan.
    ktl_script_signal_update(pause_signal, "0");
    tvk_img_mng_set_lock(m.img_mng, false);
    // start_engine hides the settings for a batch; this is where they come back.
    tvk_settings_show(m.settingsWin);
    if (m.scan_cb.scantoolWin)
        m.scan_cb.tool.scan_ended();
    // Undoes what prepare_and_start set up. A scan that never started does not come through here
    // and is tidied up there.
    end_scan_preparations(ktl);
}

// Fills the engine's lists. False, and the operator is told, when the scan must not start.
bool ktl_settings_set(TvkKtl *ktl, bool with_scantool) {
    auto &m = ktl->m;
    scan_cb_t &scan = m.scan_cb;
    tvk_skv_scan_t *engine = m.scanner->engine();
    m.scanner->set_page_info("Ketterly");
    if (const auto name = tvk_img_mng_get_next_user_name(m.img_mng))
        skv_scan_set_info(engine, "user_name", name);
    // The calls below append to these lists, so areas and settings left from an earlier scan would
    // otherwise be used once more.
    for (auto empty : {skv_scan_del_par_scan, skv_scan_del_par_image, skv_scan_del_par_image_front,
                       skv_scan_del_par_image_back})
        empty(engine);
    const bool uses_tool = with_scantool && scan.scantoolWin; // whose areas make the pages
    // The rectangle in the settings is overridden with zeros for this scan only; the changed text
    // goes to the engine and the settings window keeps its own. When the tool's areas make the
    // pages, splitting is switched off too, as it would cut them again.
    std::string changes = "image_x:0+image_y:0+image_w:0+image_h:0";
    if (uses_tool)
        changes += "+splitting:off";
    skv_scan_add_par_scan(engine,
                          skv_par_str_change_settings(tvk_settings_get_par_str(m.settingsWin), changes));
    // add_areas has already told the operator why when it returns false.
    if (uses_tool && !scan.tool.add_areas(engine))
        return false;
    // A failed save does not hold up the scan.
    if (tvk_ktl_save_settings(ktl, false) != 0)
        LogPrint(1, "ktl_settings_set: the settings are not saved, the close tries again\n");
    return true;
}

// Signals come in every state, also from programs and peers.
bool may_scan(TvkKtl *ktl, std::uint32_t flags) {
    const auto &m = ktl->m;
    // An open capture pad is brought to the front as the answer, and no message is shown.
    if (m.scan_cb.capturepad) {
        gtk_window_present(GTK_WINDOW(m.scan_cb.capturepad.get()));
        return false;
    }
    // A job that is just being changed refuses the scan without a word, since it is over without
    // the operator's help.
    if (is_busy(ktl, flags) || m.job_changing)
        return false;
    // The hint tells a job open in viewer mode, which has no scanner settings, from no job at all.
    if (m.mode != KTL_MODE_SCAN)
        show_hint(ktl, m.job_aktive ? lingo_get_string("common", "Can't get scanner settings. viewer modus")
                                    : lingo_get_string("ktl", "INFO: no job loaded"));
    return m.mode == KTL_MODE_SCAN;
}

// In rescan mode it would deliver the same sheet for ever.
bool allows_batch(bool rescan) {
    return !rescan || global_prop.batch_scan_test;
}

// The delay for this scan alone, else the job's.
int take_delay(int &once, int usual) {
    // With once = 500 and usual = 200 the first call gives 500 and sets once to 0, and the next
    // gives 200. A delay of 0 for one scan can't be asked for, because 0 stands for none set.
    return once ? std::exchange(once, 0) : usual;
}

bool start_engine(TvkKtl *ktl, const scan_request &request) {
    auto &m = ktl->m;
    tvk_skv_scan_t *engine = m.scanner->engine();
    // Without SKV_MODE_SCAN no new sheet is drawn in and the one the scanner holds is delivered
    // again. That is so in rescan mode and for requests that are not physical, such as saving from
    // the scan tool.
    const unsigned mode =
        SCAN_MODE_PAGE | (request.physical && !m.scan_cb.rescan ? unsigned(SKV_MODE_SCAN) : 0);
    // Set before the start, since scan_started and the engine's callbacks read them as soon as the
    // scan runs.
    m.scan_cb.place_holder = request.place_holder;
    m.scan_cb.batch = request.batch;
    skv_scan_set_image_wait(engine, take_delay(m.pause_image, m.image_pause));
    // A single scan leaves here, so batch delays set for one scan wait for the next batch.
    if (!request.batch)
        return m.scanner->start(mode | SKV_MODE_CONTINUOUS, SCAN_COUNT_SINGLE);
    skv_scan_set_batch_wait(engine, take_delay(m.pause_batch, m.batch_delay));
    skv_scan_set_batch_start_wait(engine, take_delay(m.pause_batch_start, m.batch_start_delay));
    if (!m.scanner->start(mode, SCAN_COUNT_BATCH))
        return false;
    // Hidden only once the batch runs; after a failed start nothing would show the settings again.
    tvk_settings_hide(m.settingsWin);
    return true;
}

// Moves to the first placeholder and starts a replacing scan there. The result is 1 only when a
// single scan finds no placeholder; a batch gets 0 then, since having filled the last one is its
// normal end.
int scan_into_first_placeholder(TvkKtl *ktl, bool batch, std::uint32_t flags) {
    auto &m = ktl->m;
    if (!may_scan(ktl, flags))
        return 0;
    if (batch)
        show_notice(ktl, lingo_get_string("img_mng", "TODO: batch scan into placeholder doesn't work"));
    // The window may have been closed or the mode changed while the notice was up, so both are
    // asked again.
    if (m.destroyed || m.mode != KTL_MODE_SCAN)
        return 0;
    if (!tvk_img_mng_move_to_first_place_holder(m.img_mng)) {
        show_notice(ktl, batch ? lingo_get_string("img_mng", "No more placeholder present")
                               : lingo_get_string("img_mng", "No placeholder present"));
        return !batch;
    }
    // One placeholder takes one image.
    const auto par = tvk_settings_get(m.settingsWin);
    // Remembers just the settings that were really changed, so that a value that was off before,
    // or refused the change, is not switched on afterwards.
    std::vector<std::pair<const char *, const char *>> switched_off;
    for (auto [name, value] : {std::pair{"duplex", "on"}, {"splitting", "auto"}})
        if (skv_par_enum_is_set(par.get(), name, value) && skv_par_set_par(par.get(), name, "off") == 0)
            switched_off.emplace_back(name, value);
    // start_scan hands the settings to the engine before it returns, so they can be put back right
    // after it, while the scan may still be running.
    start_scan(ktl, {.batch = batch, .store_mode = "replace"}, flags);
    for (auto [name, value] : switched_off)
        skv_par_set_par(par.get(), name, value);
    return 0;
}

void add_start_commands(TvkKtl *ktl) {
    using call_t = const script_signal_call_t &;
    // Both passes build the same commands under different names; the batch pass, for example,
    // enters "signal-ktl-batch-scan-with-placeholder".
    for (const bool batch : {false, true}) {
        const std::string scan = batch ? "signal-ktl-batch-scan" : "signal-ktl-single-scan";
        add_command(ktl, scan, [=](call_t call) {
            // The scan tool takes part unless the message says scantool 0.
            const bool with_scantool = min_lex_split_msg_get_int(min_lex_split_msg(call.msg), "scantool", 1);
            start_scan(ktl, {.batch = batch, .with_scantool = with_scantool}, call.flags);
        });
        add_command(ktl, scan + "-with-placeholder", [=](call_t call) {
            // The placeholder goes in front only for the two spellings tested here, in upper or
            // lower case. Anything else, an empty message included, puts it after the image.
            const std::string_view msg = cstr(call.msg).view();
            const bool before =
                equal_ignoring_case(msg, "before") || equal_ignoring_case(msg, "placeholder=before");
            start_scan(ktl,
                       {.batch = batch, .place_holder = before ? placeholder::before : placeholder::after},
                       call.flags);
        });
        add_command(ktl,
                    batch ? "signal-ktl-batch-scan-into-first-placeholder"
                          : "signal-ktl-scan-into-first-placeholder",
                    [=](call_t call) { return scan_into_first_placeholder(ktl, batch, call.flags); });
    }
    // The lambda keeps only the pointer, which stays valid because it leads to a string literal. A
    // text built at run time would have to be copied.
    for (const char *mode : {"replace", "insert"})
        add_command(ktl, format("signal-ktl-%s-scan", mode),
                    [=](call_t call) { start_scan(ktl, {.store_mode = mode}, call.flags); });
}

void add_steering_commands(TvkKtl *ktl) {
    auto &m = ktl->m;
    add_command(ktl, "signal-stop", [&m] {
        global_prop.lua_stop = 1;
        m.scanner->stop();
        ktl_script_signal_file_test_stop();
    });
    // Hotkeys still waiting are dropped, because one of them could start the next scan as soon as
    // this batch ends.
    add_command(ktl, "signal-batch-stop", [&m] {
        m.scanner->batch_stop();
        signal_hotkey_drop_waiting();
        ktl_script_signal_file_test_stop();
    });
    add_command(ktl, "signal-ktl-scan-stop", [&m] { m.scanner->soft_stop(); });
    // Nothing runs yet; the engine's callback enables the command when a scan begins.
    ktl_script_signal_set_sensitive("signal-ktl-scan-stop", false);
    add_command(ktl, pause_signal, [&m](cstr msg) {
        if (msg.none() || !m.scanner->is_running()) // it would hold up the next scan
            return;
        // Text that is no number counts as 0 and resumes the scan; any number but 0 pauses it.
        const bool paused = read_c_int(msg, 10).value_or(0);
        m.scanner->set_paused(paused);
        ktl_script_signal_update(pause_signal, paused ? "1" : "0");
        tvk_status_put(m.status, paused ? lingo_get_string("scan_status", "Pause scan") : "",
                       TVK_STATUS_DISPLAY | TVK_STATUS_INFO);
    });
    add_command(ktl, "signal-ktl-toggle-rescan",
                [ktl](cstr msg) { set_rescan(ktl, script_signal_check_on_off(msg)); });
    // A key missing from the message keeps its old value, so several messages can each set a part.
    // The three delays hold for one scan, as take_delay sets them back to 0.
    add_command(ktl, "signal-set-variable", [&m](cstr msg) {
        const min_lex_msg_t fields = min_lex_split_msg(msg);
        for (auto [key, value] : {std::pair{"batch_delay", &m.pause_batch},
                                  {"batch_start_delay", &m.pause_batch_start},
                                  {"image_delay", &m.pause_image},
                                  {"finalize_flags", &m.finalize_flags}})
            *value = min_lex_split_msg_get_int(fields, key, *value);
    });
    ktl_remote_ctrl_add_obj(
        "remote-ktl-scan-next", REMOTE_BUTTON, ktl,
        [](void *, int, cstr) {
            std::puts("remote_next: entry");
            return std::optional<std::string>();
        },
        nullptr);
    // The remote object was entered for this window and must not outlast it.
    connect(ktl, "destroy", ktl, [ktl] { ktl_remote_ctrl_rem_obj_all(ktl); });
}

// Behind the guard. Null when it can.
const char *why_not_to_start(TvkKtl *ktl, const scan_request &request, std::uint32_t flags) {
    const auto &m = ktl->m;
    if (request.batch && !allows_batch(m.scan_cb.rescan)) // a key does not follow the buttons
        return lingo_get_string("ktl", "No batch scan in rescan mode");
    if (flags & SIGNAL_TYPED_AHEAD && tvk_img_mng_get_mode(m.img_mng) == IMG_MODE_REPLACE)
        return lingo_get_string("ktl", "Not scanned: in replace mode, press the key after the scan");
    // Only requests that would deliver the held sheet as a new page are refused. The scan tool
    // saves with physical = false, so its own sheet passes.
    if (request.physical && m.scan_cb.rescan && !m.scanner->held_sheet()->is_for_job)
        return lingo_get_string("ktl",
                                "Not stored: the last sheet was scanned in the capture pad or the scan tool");
    return nullptr;
}

bool prepare_and_start(TvkKtl *ktl, const scan_request &request, std::uint32_t flags) {
    auto &m = ktl->m;
    if (const char *reason = why_not_to_start(ktl, request, flags)) {
        // Nothing has been pushed or filled yet, so there is nothing to undo on this way out.
        show_warning(ktl, reason);
        return false;
    }
    // The order matters: the store mode is pushed first, then the lists are filled, and the engine
    // starts last. The first step that fails skips the rest, and end_scan_preparations below takes
    // back what was done.
    const bool started = (!request.store_mode || push_store_mode(ktl, request.store_mode))
                         && ktl_settings_set(ktl, request.with_scantool) && start_engine(ktl, request);
    // One page would then be there twice, and another gone.
    if (const int areas = areas_of(*m.scanner->engine());
        started && areas > 0 && tvk_img_mng_spare_larger_sheet(m.img_mng, areas))
        m.scanner->remark = lingo_get_string("ktl", "Nothing was replaced: the old sheet has more pages");
    // While the operator read why not, another scan may have started.
    if (!started && !ktl->m.destroyed && !ktl->m.scanner->is_running())
        end_scan_preparations(ktl);
    return started;
}

} // namespace

// The start commands and the scan tool's save all come through here, so the checks of may_scan
// hold for each of them. True means that the engine has started, not that a page is in the job.
bool start_scan(TvkKtl *ktl, const scan_request &request, std::uint32_t flags) {
    const bool started = may_scan(ktl, flags) && prepare_and_start(ktl, request, flags);
    if (!started && ktl_script_signal_file_test_sending()) // what follows counts on its page
        ktl_script_signal_file_test_stop("no scan has begun");
    return started;
}

bool push_store_mode(TvkKtl *ktl, const char *mode) {
    // At most one push is open at a time, however often a mode is set, so that one pop brings the
    // operator's mode back. The flag stays set when setting the mode fails, because the push still
    // has to be undone.
    bool &pushed = ktl->m.scan_cb.mode_pushed;
    pushed = pushed || send("signal-img-mng-cmd", "push-mode");
    return pushed && send("signal-img-mng-cmd", format("set-mode-str=%s", mode));
}

// May be called more than once: the exchange clears the flag, so the store mode is popped only for
// a push that is still open.
void end_scan_preparations(TvkKtl *ktl) {
    scan_cb_t &scan = ktl->m.scan_cb;
    scan.place_holder = placeholder::none;
    skv_scan_del_par_list(ktl->m.scanner->engine());
    skv_scan_set_rescan_image(ktl->m.scanner->engine(), nullptr);
    if (scan.scanner_pushed)
        send("signal-cmd", "record-catch");
    if (std::exchange(scan.mode_pushed, false))
        send("signal-img-mng-cmd", "pop-mode");
    end_virtual_rescan(ktl);
}

void set_rescan(TvkKtl *ktl, bool on) {
    auto &m = ktl->m;
    // Told before the early return, so the button is right even when the mode stays as it was.
    ktl_script_signal_update("signal-ktl-toggle-rescan", on ? "1" : "0");
    ktl_script_signal_set_sensitive("signal-ktl-batch-scan", allows_batch(on));
    const auto par = tvk_settings_get(m.settingsWin);
    // The new state is stored even without settings; only the change of the settings' mode is left
    // out then.
    if (std::exchange(m.scan_cb.rescan, on) == on || !par)
        return;
    skv_par_set_active_mode(par.get(), on ? RESCAN_SETTINGS : SCAN_SETTINGS);
    skv_par_do_update_with_dirty_flags(par.get(), 1, SKV_DIRTY_VISIBLE);
    tvk_settings_refresh(m.settingsWin);
}

// The scanner object must exist already, since its hooks are set here and its engine is asked for.
void add_scan_commands(TvkKtl *ktl) {
    ktl->m.scanner->started = [ktl] { scan_started(ktl); };
    ktl->m.scanner->stopped = [ktl] { scan_stopped(ktl); };
    set_engine_callbacks(ktl);
    add_start_commands(ktl);
    add_steering_commands(ktl);
}

} // namespace ktl::main_window
