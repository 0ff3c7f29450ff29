/*
 * Gathers the pages of a sheet as a list of image manager signals and stores each committed sheet
 * on a thread of its own while the next one is being filled. A commit first waits for the sheet
 * before it, so one at most is being stored and sheets arrive in order. After a loss, commits are
 * refused until the run is ended. An image has to be added before its files.
 */
#include "gui/ktl/page_writer.h"

#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "img-list/img_store.h"

#include <algorithm>

namespace ktl::main_window {

namespace {

// The image manager reports a failure of the last two itself.
constexpr const char *begin = "signal-img-mng-begin", *new_image = "signal-img-mng-new-image",
                     *put_data = "signal-img-mng-put-data", *end = "signal-img-mng-commit";

void remove(const std::vector<std::string> &files) {
    for (const std::string &file : files)
        tvk_unlink(file);
}

} // namespace

void page_writer::add_image(const tvk_skv_scan_t &scan) {
    // The first image opens the sheet: a front and a back give one begin, two new-image steps and,
    // at the commit, one end.
    if (open_.images++ == 0)
        open_.steps.push_back({begin, ""});
    open_.steps.push_back({new_image, format("format=%d", scan.format)});
}

void page_writer::add_placeholder(const tvk_skv_scan_t &scan) {
    add_image(scan);
    open_.steps.push_back({put_data, format("typ=%d&file=placeholder", IMG_DATA_PLACEHOLDER)});
}

// From here the file belongs to the sheet: the manager moves it away, or it is deleted if the
// sheet fails or is dropped. The name is escaped because the message is split at its separators.
void page_writer::add_file(const tvk_skv_scan_t &scan, const std::string &file, int typ) {
    open_.files.push_back(file);
    open_.steps.push_back(
        {put_data,
         format("file=%s&format=%d&split_count=%d&split_page=%d&side=%d&scan_time=%d&typ=%d&action=%d",
                escape_value(file).c_str(), scan.format, scan.split_count, scan.split_page, scan.side,
                int(scan.time), typ, IMG_ACTION_MOVE_SYNCED)});
}

bool page_writer::commit() {
    if (!catch_up())
        return false;
    if (open_.images == 0) // a feeder that has run empty brings no page
        return true;
    open_.steps.push_back({end, ""});
    on_their_way_ = open_.images;
    // The exchange leaves an empty sheet to fill, and the thread gets its own copy.
    storing_ = std::async(std::launch::async, &page_writer::store, this, std::exchange(open_, {}));
    return true;
}

// Blocks until the store is done, and the store needs the main thread, so this must be called from
// another one. With no store under way, an earlier loss stays in force.
bool page_writer::catch_up() {
    if (storing_.valid())
        lost_ = !storing_.get();
    on_their_way_ = 0;
    return !lost_;
}

// Drops the sheet that was not committed, files included, and clears the loss for the next run
// after its result has been taken.
bool page_writer::end_run() {
    const bool stored = catch_up();
    remove(std::exchange(open_, {}).files);
    lost_ = false;
    return stored;
}

bool page_writer::store(const sheet &pages) {
    const char *failed = nullptr;
    const auto send = [&](const sheet::step &step) {
        if (ktl_script_signal_send(step.signal, step.msg.empty() ? nullptr : step.msg.c_str()) != 0)
            failed = step.signal;
        return !failed;
    };
    // The files are synced before the first signal, while the main thread is still free. No answer
    // from the main thread counts as a failure.
    if (std::ranges::all_of(pages.files, img_store_sync_file)
        && on_main_thread([&] { return std::ranges::all_of(pages.steps, send); }).value_or(false)) {
        on_main_thread([this] { scanner_.held_sheet()->is_for_job = true; }); // also that of the scan tool
        return true;
    }
    on_main_thread([this] { scanner_.soft_stop(); }); // also a hotkey program, which would scan on
    remove(pages.files);
    // Comparing pointers is enough, as the steps carry these same constants. A failed sync leaves
    // failed null and is told here as well.
    if (failed != put_data && failed != end)
        scanner_.tell(
            lingo_get_string("img_mng",
                             "ERROR: The image was not stored. Possible disk full or permission denied"),
            TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_ERROR);
    return false;
}

} // namespace ktl::main_window
