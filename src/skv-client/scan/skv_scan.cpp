/*
 * Controls a scan engine, which is set up, started on a thread of its own, stopped and finally
 * freed. Two guards share the work. activeMutex is a flag taken by a start, by skv_scan_lock and
 * by each setter that goes through change(), so these answer SKV_SCAN_BUSY when it is taken.
 * activeScanMutex is a lock held briefly by starts, stops and the final join, so a stop cannot
 * fall into the middle of a start. The thread holds its own reference to the engine, which
 * therefore outlives the caller's while a scan runs.
 */
#include "skv-client/scan/skv_scan.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "skv-client/scan/skv_scan_run.h"

#include <algorithm>
#include <system_error>
#include <type_traits>

using namespace std::chrono_literals;

namespace {

// Lets skv_scan_free notice that it was called from the engine's own scan thread, where waiting
// for the end would never finish.
thread_local const tvk_skv_scan_t *own_engine = nullptr; // of a scan thread

int null_engine(const char *name) {
    LogPrint(1, "%s: ERROR: skv_scan NULL pointer\n", name);
    return SKV_SCAN_NULL;
}

// Runs `change` while no scan can start. Its result, if it has one, is the call's.
template <class F>
int change(tvk_skv_scan_t *scan, F change, const char *caller = __builtin_FUNCTION()) {
    // `caller` names the public function in the log, because __builtin_FUNCTION() as a default
    // argument is evaluated where change() is called.
    if (!scan)
        return null_engine(caller);
    // A taken flag is reported at once and not waited for, so a setter never blocks its caller
    // during a scan.
    if (!scan->activeMutex.try_take()) {
        LogPrint(1, "%s: thread ist running\n", caller);
        return SKV_SCAN_BUSY;
    }
    // Gives the flag back on every way out, even if `change` throws. Without that the engine would
    // stay busy for good.
    const std::unique_ptr<ktl::busy_flag, void (*)(ktl::busy_flag *)> taken(
        &scan->activeMutex, [](ktl::busy_flag *flag) { flag->release(); });
    // Changes that cannot fail return nothing and count as SKV_SCAN_OK.
    if constexpr (std::is_void_v<std::invoke_result_t<F>>) {
        change();
        return SKV_SCAN_OK;
    } else {
        return change();
    }
}

// A missing `dir` is an error and leaves the field alone. If not_empty() yields nothing, the field
// is cleared, no directory is made and the result is SKV_SCAN_OK.
int set_dir(std::optional<std::string> &field, cstr dir) {
    if (dir.none())
        return SKV_SCAN_NO_DIR;
    field = dir.not_empty();
    return field && cre_dir(nullptr, dir) != 0 ? SKV_SCAN_NO_DIR : SKV_SCAN_OK;
}

// `side` is 1 for the list of the back and 0 for the others.
int add_par(tvk_skv_scan_par_t &list, cstr str, int side) {
    return str.none() ? SKV_SCAN_NULL : skv_scan_par_add_par_str(&list, str, side);
}

void del_all_par(tvk_skv_scan_t &scan) {
    for (auto *list :
         {&scan.par_scan, &scan.par_list, &scan.par_image, &scan.par_image_front, &scan.par_image_back})
        skv_scan_par_del_par_strings(list);
}

// Stops belong to one run. Any left over from the last would otherwise still be set when the next
// one starts.
void reset_stops(tvk_skv_scan_t &scan) {
    scan.stop.clear();
    scan.soft_stop = scan.batch_stop = false;
    scan.error = scan.error_stop = 0;
}

} // namespace

// --- Life -------------------------------------------------------------------------------------------------

tvk_skv_scan_t::~tvk_skv_scan_t() {
    // The run itself may hold the last reference.
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach();
}

std::shared_ptr<tvk_skv_scan_t> skv_scan_new(cstr host, cstr proxy, std::shared_ptr<tvk_skv_t> skv) {
    auto scan = std::make_shared<tvk_skv_scan_t>();
    // Must be noted before the next line moves `skv` away, after which it would look as if none
    // had been given.
    scan->open_close = !skv;
    scan->skv = skv ? std::move(skv) : skv_new_req();
    // Host and proxy are used only for a session made here. One that was passed in keeps its own.
    if (scan->open_close) {
        skv_set_host(scan->skv.get(), host);
        skv_set_proxy(scan->skv.get(), proxy);
    }
    return scan;
}

// Returns 1 if the run has not ended after about ten seconds, or if a callback in the scan thread
// makes the call. The engine then lives on through the thread's reference.
int skv_scan_free(std::shared_ptr<tvk_skv_scan_t> scan) {
    if (!scan)
        return SKV_SCAN_OK;
    for (int turn = 0; scan->runs > 0; turn++) {
        // Once more every second: a callback may have started the next run, and a scanner may have fallen
        // silent when the session was closed.
        if (turn % 100 == 0)
            skv_scan_stop(scan.get());
        // Tested after the stop above, so that a call from the scan thread still asks its own run
        // to end. 1002 turns of 10 ms make about ten seconds.
        if (turn == 1002 || own_engine == scan.get())
            return 1;
        std::this_thread::sleep_for(10ms);
    }
    const std::lock_guard lock(scan->activeScanMutex);
    // runs at 0 says that the run is over, but the thread itself may still be returning.
    if (scan->thread.joinable())
        scan->thread.join();
    return SKV_SCAN_OK;
}

// Returns as soon as the thread exists, so the result tells nothing about the scan itself.
int skv_scan_start(tvk_skv_scan_t *scan, int image_nr, unsigned mode) {
    if (!scan)
        return null_engine(__func__);
    const auto self = scan->shared_from_this(); // a callback may drop the caller's reference meanwhile
    const std::lock_guard lock(scan->activeScanMutex);
    // Released below only if the start fails. On success the flag passes to the run.
    if (!scan->activeMutex.try_take())
        return SKV_SCAN_BUSY;
    if (!scan->skv) {
        scan->activeMutex.release();
        return SKV_SCAN_NULL;
    }
    // Done under the lock, so that a stop comes either before this, and is dropped with the old
    // run, or after `active` is set, and counts for the new one.
    reset_stops(*scan);
    skv_set_stop(scan->skv.get(), 0);
    scan->mode = mode;
    scan->active = 1;
    // Counted before the thread exists, so that skv_scan_free cannot miss a run that is just
    // starting.
    scan->runs++;
    // Assigning to a joinable std::jthread joins it first. A callback may start the next run from
    // the old thread, which would then wait for itself, so the old handle is moved aside.
    scan->previous = std::move(scan->thread);
    try {
        // The captured `self` keeps the engine alive until the run has returned.
        scan->thread = std::jthread([self, image_nr] {
            // Set inside the new thread, because the variable is thread_local.
            own_engine = self.get();
            skv_scan_run(*self, image_nr);
        });
    } catch (const std::system_error &error) {
        LogPrint(1, "skv_scan_start: create thread FAILED ret=%d\n", error.code().value());
        // Undoes the steps above, so that the engine is idle again and can be started anew.
        scan->thread = std::move(scan->previous);
        scan->runs--;
        scan->active = 0;
        scan->activeMutex.release();
        return 1;
    }
    scan->starts++;
    return SKV_SCAN_OK;
}

// --- Stops ------------------------------------------------------------------------------------------------

int skv_scan_stop(tvk_skv_scan_t *scan) {
    if (!scan)
        return null_engine(__func__);
    const std::lock_guard lock(scan->activeScanMutex);
    if (scan->active) {
        scan->stop.set();
        // Recorded before the session is told, so the reason is in place when the request breaks
        // off.
        scan->error_stop = SKV_API_ERR_INTERUPTED;
        skv_stop(scan->skv.get());
    }
    return SKV_SCAN_OK;
}

int skv_scan_soft_stop(tvk_skv_scan_t *scan) {
    if (!scan)
        return null_engine(__func__);
    const std::lock_guard lock(scan->activeScanMutex);
    // Also sets batch_stop, whereas skv_scan_batch_stop leaves soft_stop alone. Neither one
    // touches the session.
    if (scan->active)
        scan->batch_stop = scan->soft_stop = true;
    return SKV_SCAN_OK;
}

int skv_scan_batch_stop(tvk_skv_scan_t *scan) {
    if (!scan)
        return null_engine(__func__);
    const std::lock_guard lock(scan->activeScanMutex);
    if (scan->active)
        scan->batch_stop = true;
    return SKV_SCAN_OK;
}

// Also true while skv_scan_lock or a setter holds the flag, so busy need not mean that a scan
// runs. The answer can be out of date at once; to act on it, take the lock.
int skv_scan_busy(const tvk_skv_scan_t *scan) {
    return scan && scan->activeMutex.is_taken();
}

// Keeps scans from starting until skv_scan_unlock. The setters built on change() are refused too,
// even for the caller that holds the lock.
int skv_scan_lock(tvk_skv_scan_t *scan) {
    if (!scan)
        return null_engine(__func__);
    return scan->activeMutex.try_take() ? SKV_SCAN_OK : SKV_SCAN_BUSY;
}

// Does not check who took the flag, so call it only after skv_scan_lock returned SKV_SCAN_OK.
// Otherwise it would release the flag of a running scan.
int skv_scan_unlock(tvk_skv_scan_t *scan) {
    if (!scan)
        return null_engine(__func__);
    scan->activeMutex.release();
    return SKV_SCAN_OK;
}

// --- Settings ---------------------------------------------------------------------------------------------

int skv_scan_set_capture_dir(tvk_skv_scan_t *scan, cstr dir, unsigned flags) {
    return change(scan, [&] {
        // The flags belong to the directory, so a refused call must leave the old pair together.
        if (!dir.none())
            scan->capture_dir_flags = flags;
        return set_dir(scan->capture_dir, dir);
    });
}

int skv_scan_set_tmp_dir(tvk_skv_scan_t *scan, cstr dir) {
    return change(scan, [&] { return set_dir(scan->tmp_dir, dir); });
}

int skv_scan_set_prefix(tvk_skv_scan_t *scan, cstr prefix) {
    return change(scan, [&] { scan->tmp_prefix = prefix.not_empty(); });
}

int skv_scan_set_rescan_image(tvk_skv_scan_t *scan, cstr file) {
    return change(scan, [&] { scan->rescan_image = file.not_empty(); });
}

int skv_scan_set_image_wait(tvk_skv_scan_t *scan, int seconds) {
    return change(scan, [&] { scan->image_wait = seconds; });
}

int skv_scan_set_batch_wait(tvk_skv_scan_t *scan, int seconds) {
    return change(scan, [&] { scan->batch_wait = seconds; });
}

int skv_scan_set_batch_start_wait(tvk_skv_scan_t *scan, int seconds) {
    return change(scan, [&] { scan->batch_start_wait = seconds; });
}

int skv_scan_set_http_verbose(tvk_skv_scan_t *scan, int on) {
    return change(scan, [&] { scan->http_verbose = on; });
}

int skv_scan_set_pedantic(tvk_skv_scan_t *scan, int on) {
    return change(scan, [&] { scan->pedantic = on; });
}

// Adds bits and keeps the rest: 1 with mask 4 gives 5. skv_scan_clr_flags takes them away again.
int skv_scan_set_flags(tvk_skv_scan_t *scan, unsigned mask) {
    return change(scan, [&] { scan->flags |= mask; });
}

int skv_scan_clr_flags(tvk_skv_scan_t *scan, unsigned mask) {
    return change(scan, [&] { scan->flags &= ~mask; });
}

int skv_scan_set_customer_flags(tvk_skv_scan_t *scan, unsigned flags) {
    // Kept in the session, not in the engine, and only ever added to here.
    return change(scan, [&] { scan->skv->customer_flags |= flags; });
}

int skv_scan_set_double_side(tvk_skv_scan_t *scan, int on) {
    return change(scan, [&] { scan->double_side = on; });
}

int skv_scan_set_host(tvk_skv_scan_t *scan, cstr host) {
    return change(scan, [&]() -> int {
        if (host.none())
            return SKV_SCAN_NO_HOST;
        // Raised whenever the host, the proxy or the slot changes, as what is known about the
        // scanner may then no longer fit.
        scan->get_info = 1;
        return skv_set_host(scan->skv.get(), host);
    });
}

int skv_scan_set_proxy(tvk_skv_scan_t *scan, cstr proxy) {
    return change(scan, [&]() -> int {
        if (proxy.none())
            return SKV_SCAN_NO_HOST;
        scan->get_info = 1;
        return skv_set_proxy(scan->skv.get(), proxy);
    });
}

int skv_scan_add_host(tvk_skv_scan_t *scan, cstr host, cstr proxy, int slot) {
    return change(scan, [&]() -> int {
        if (host.none())
            return SKV_SCAN_NO_HOST;
        scan->get_info = 1;
        return skv_add_host(scan->skv.get(), host, proxy, slot);
    });
}

int skv_scan_change_host(tvk_skv_scan_t *scan, int slot) {
    return change(scan, [&] {
        scan->get_info = 1;
        return skv_change_host(scan->skv.get(), slot);
    });
}

int skv_scan_set_skv(tvk_skv_scan_t *scan, std::shared_ptr<tvk_skv_t> skv) {
    return change(scan, [&] {
        if (!skv)
            return SKV_SCAN_NO_HOST;
        scan->skv = std::move(skv);
        // As in skv_scan_new, a session handed in from outside clears open_close.
        scan->open_close = 0;
        return SKV_SCAN_OK;
    });
}

int skv_scan_set_hardware(tvk_skv_scan_t *scan, std::vector<std::string> addresses) {
    return change(scan, [&] { scan->hardware = std::move(addresses); });
}

int skv_scan_set_callback(tvk_skv_scan_t *scan, int id, skv_scan_callback_t callback) {
    return change(scan, [&] {
        // Valid ids run from 0 to SKV_CALLBACKS - 1. Others are refused before the array is
        // touched.
        if (id < 0 || id >= SKV_CALLBACKS)
            return SKV_SCAN_NO_SLOT;
        scan->callback[id] = std::move(callback);
        return SKV_SCAN_OK;
    });
}

int skv_scan_set_info(tvk_skv_scan_t *scan, cstr name, int value) {
    return change(scan, [&] {
        if (name.none())
            return SKV_SCAN_NULL;
        // Appended without looking for the name, so setting one twice leaves two entries until
        // skv_scan_clr_info.
        scan->info.push_back({name.str(), value});
        return SKV_SCAN_OK;
    });
}

int skv_scan_set_info(tvk_skv_scan_t *scan, cstr name, cstr value) {
    return change(scan, [&] {
        if (name.none() || value.none())
            return SKV_SCAN_NULL;
        scan->info.push_back({name.str(), value.str()});
        return SKV_SCAN_OK;
    });
}

int skv_scan_clr_info(tvk_skv_scan_t *scan) {
    return change(scan, [&] { scan->info.clear(); });
}

// Resets stops and counters but keeps directories, parameter lists and callbacks.
int skv_scan_init(tvk_skv_scan_t *scan) {
    return change(scan, [&] {
        reset_stops(*scan);
        skv_scan_reset_counters(*scan);
    });
}

int skv_scan_reset(tvk_skv_scan_t *scan) {
    return change(scan, [&] {
        // The engine's own lists are emptied first and stay empty even if the session's reset,
        // whose result is returned, fails.
        del_all_par(*scan);
        return skv_reset(scan->skv.get(), "settings");
    });
}

// Does not go through change(), so the count can also be set while a scan runs. Negative numbers
// become 0.
int skv_scan_set_scan_count(tvk_skv_scan_t *scan, int n) {
    if (!scan)
        return null_engine(__func__);
    scan->scan_count = std::max(n, 0);
    return SKV_SCAN_OK;
}

std::optional<std::string> skv_scan_get_host(const tvk_skv_scan_t *scan) {
    return scan ? skv_get_host(scan->skv.get()) : std::nullopt;
}

std::optional<std::string> skv_scan_get_proxy(const tvk_skv_scan_t *scan) {
    return scan ? skv_get_proxy(scan->skv.get()) : std::nullopt;
}

std::string skv_scan_build_status_text(const tvk_skv_scan_t *scan, cstr title) {
    const tvk_skv_t *skv = scan ? scan->skv.get() : nullptr;
    return title.str() + ":\n" + skv_get_status1(skv) + "\n" + skv_get_status2(skv);
}

// `title` supplies the wording for each code. Two warnings, the first with details, read
// "A:\nx\n\nB", so a blank line parts them. No warnings give an empty text.
std::string skv_scan_warnings_text(const tvk_skv_scan_t &scan, std::string (*title)(int code)) {
    std::string text;
    for (const skv_scan_warning_t &warning : scan.warnings)
        text += (text.empty() ? "" : "\n\n") + title(warning.code)
                + (warning.details.empty() ? "" : ":\n" + warning.details);
    return text;
}

// --- Parameter lists --------------------------------------------------------------------------------------

int skv_scan_add_par_scan(tvk_skv_scan_t *scan, cstr str) {
    return change(scan, [&] { return add_par(scan->par_scan, str, 0); });
}

int skv_scan_add_par_list(tvk_skv_scan_t *scan, cstr str) {
    return change(scan, [&] { return add_par(scan->par_list, str, 0); });
}

int skv_scan_add_par_image(tvk_skv_scan_t *scan, cstr str) {
    return change(scan, [&] { return add_par(scan->par_image, str, 0); });
}

int skv_scan_add_par_image_front(tvk_skv_scan_t *scan, cstr str) {
    return change(scan, [&] { return add_par(scan->par_image_front, str, 0); });
}

int skv_scan_add_par_image_back(tvk_skv_scan_t *scan, cstr str) {
    return change(scan, [&] { return add_par(scan->par_image_back, str, 1); });
}

int skv_scan_del_par_scan(tvk_skv_scan_t *scan) {
    return change(scan, [&] { skv_scan_par_del_par_strings(&scan->par_scan); });
}

int skv_scan_del_par_list(tvk_skv_scan_t *scan) {
    return change(scan, [&] { skv_scan_par_del_par_strings(&scan->par_list); });
}

int skv_scan_del_par_image(tvk_skv_scan_t *scan) {
    return change(scan, [&] { skv_scan_par_del_par_strings(&scan->par_image); });
}

int skv_scan_del_par_image_front(tvk_skv_scan_t *scan) {
    return change(scan, [&] { skv_scan_par_del_par_strings(&scan->par_image_front); });
}

int skv_scan_del_par_image_back(tvk_skv_scan_t *scan) {
    return change(scan, [&] { skv_scan_par_del_par_strings(&scan->par_image_back); });
}

// Empties the five lists under a single hold of the flag, so no scan can start with only some of
// them cleared.
int skv_scan_del_par_all(tvk_skv_scan_t *scan) {
    return change(scan, [&] { del_all_par(*scan); });
}
