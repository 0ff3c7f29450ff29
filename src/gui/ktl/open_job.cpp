// Opening and closing the window's job.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_read_env.h"
#include "common/last_job.h"
#include "common/option.h"
#include "finalize/ticket.h"
#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/img-mng/img_mng.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/script/module.h"
#include "gui/settings/tvk_settings.h"
#include "gui/settings/tvk_user_format.h"
#include "gui/signals/menu_keys.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "job/job_files.h"

#include <algorithm>
#include <unistd.h>

using namespace ktl::main_window;

namespace {

constexpr int ktl_version_id = 600;

// An empty one when it cannot be read: every value then has its default.
std::shared_ptr<ktl_cfg_t> read_job_cfg(TvkKtl *ktl, cstr name) {
    // Never null, so open_job can use the items without a test.
    auto cfg = ktl_cfg_open_read(gen_path({ktl->m.job_files_path, name}));
    return cfg ? cfg : std::make_shared<ktl_cfg_t>();
}

// Sets the job's folders. What is wrong, if anything.
std::optional<std::string> find_folders(TvkKtl *ktl) {
    // Each step needs the one before: the job file names the capture path, and the files path is
    // derived from that. On a failure the members set so far remain; the close_job that follows a
    // failed open clears them.
    auto &m = ktl->m;
    const std::unique_ptr<ktl_sym_t> sym = ktl_sym_open(m.job_file, 255);
    if (!sym)
        return lingo_get_string("ktl", "ERROR: Open job file");
    if (sym->error)
        return lingo_get_string("ktl", "ERROR: open job-file");
    m.job_capture_path = ktl_sym_get(sym.get(), "JOB_PATH");
    if (!m.job_capture_path)
        return lingo_get_string("ktl", "ERROR: Read job file");
    if (!tvk_exists(m.job_capture_path))
        return lingo_sym_get_str({{"CAPTURE_PATH", *m.job_capture_path}}, "ktl",
                                 "ERROR: Job capture path %CAPTURE_PATH% does't exist");
    m.job_files_path = ktl_cfg_gen_job_files_path(m.job_capture_path);
    if (!m.job_files_path)
        return lingo_get_string("ktl", "ERROR: Read job dir info file");
    return std::nullopt;
}

// Needs job_files_path from find_folders, and has to come before load_hotkeys, which is given
// m.hotkey_file.
void name_hotkey_files(TvkKtl *ktl) {
    auto &m = ktl->m;
    m.hotkey_file = gen_path({m.job_files_path, "ktl-hotkeys"});
    m.scan_cb.pad_hotkey_file = gen_path({m.job_files_path, "pad-hotkeys"});
    m.scan_cb.tool_hotkey_file = gen_path({m.job_files_path, "tool-hotkeys"});
}

// Gives nonzero for success, unlike its neighbours, where 0 is success.
bool load_pages(TvkKtl *ktl) {
    auto &m = ktl->m;
    tvk_img_mng_refresh_viewer(m.img_mng);
    tvk_status_put(m.status, lingo_get_string("scan_status", "Load scan job"),
                   TVK_STATUS_DISPLAY | TVK_STATUS_WORK);
    // The script module must know the path before "signal-ktl-job-changed" goes out. A handler of
    // that signal reports back through the pointer to `loaded`, a local variable, so the signal
    // has to be dealt with before the send returns; if nobody sets it, the load counts as failed.
    script_module_set_job_capture_path(m.job_capture_path, SCRIPT_SLOT_KTL);
    int loaded = 0;
    ktl_script_signal_send("signal-ktl-job-changed", nullptr, {.src = GTK_WIDGET(ktl), .user_data = &loaded});
    show_ready(ktl);
    if (!loaded)
        LogPrint(1, "tvk_ktl_open_job: failed set file list\n");
    return loaded;
}

// A failed write is only logged; the job opens all the same.
void write_configuration() {
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "tvk_ktl_open_job: ERROR %d write configuration\n", error);
}

// Expects that close_job has run. Anything but 0 means that the job is not open, and
// tvk_ktl_open_job then clears up with another close_job, so the early returns here undo nothing
// themselves.
int open_job(TvkKtl *ktl, const std::string &job_file, int mode) {
    auto &m = ktl->m;
    if (m.finalizeWin)
        tvk_finalize_check_new_jobs(m.finalizeWin.get());
    // Set before find_folders, which reads the name from here.
    m.job_file = job_file;
    if (const auto failure = find_folders(ktl)) {
        show_error(ktl, failure);
        return 1;
    }
    // From there a page is only renamed into the job.
    skv_scan_set_tmp_dir(m.scanner->engine(), gen_path({m.job_capture_path, "tmp"}));
    name_hotkey_files(ktl);
    // Unreadable keys are reported but do not stop the job from opening; load_hotkeys has then
    // emptied the list, so the last job's keys do not stay in force.
    if (load_hotkeys(ktl, m.hotkey_file) != 0)
        show_error(ktl, lingo_get_string("ktl", "ERROR: open hotkey-file"));
    if (m.destroyed)
        return 1;

    const auto job = read_job_cfg(ktl, "job"), properties = read_job_cfg(ktl, "job-properties");
    // A property that is missing, or a file that cannot be read, counts as 0.
    auto property = [&](const char *name) {
        return ktl_cfg_id_get_int(&properties->item, ktl_cfg_build_name({"JobProperties", name}), 0);
    };
    m.image_pause = property("ImageDelayTime");
    m.batch_delay = property("BatchDelayTime");
    m.batch_start_delay = property("BatchStartDelayTime");
    m.job_id = ktl_cfg_id_get_str(&job->item, cfg_key::job_id, " ");
    m.job_name = ktl_cfg_id_get_str(&job->item, cfg_key::job_name, " ");
    tvk_settings_set_templ_id(m.settingsWin, ktl_cfg_id_get_str(&job->item, cfg_key::job_template_id, ""));
    if (!load_pages(ktl) || m.destroyed)
        return 1;
    const std::string id = ktl_job_split_job_id(job_file).value_or("");
    // Asked again, now that this program has the job's lock: who hands it to the queue holds that meanwhile.
    if (finalize_active(id)) {
        show_hint(ktl, lingo_get_string("ktl", "The job is being finalized"));
        return 1;
    }
    tvk_img_mng_set_user_name_copy(m.img_mng, property("CopyUserName"));
    // Or it would be offered for deletion as finalized, with pages that no output holds.
    if (mode == KTL_MODE_SCAN)
        finalize_mark_modified(id);
    // The callback outlives this call, so it holds copies of the id and the file name.
    tvk_img_mng_on_change(m.img_mng, [id, job_file] {
        finalize_mark_modified(id); // in viewer mode
        // Somebody else may have logged in, and goes on in this book.
        if (ktl::last_job(ktl::last_opened) != job_file)
            ktl::set_last_job(ktl::last_opened, job_file);
    });

    // The last scanner becomes the current one in the configuration before set_up_scanner runs
    // below.
    ktl_env_cfg_set_str(nullptr, cfg_key::scanner_id,
                        ktl_env_cfg_get_str(nullptr, cfg_key::last_scanner_id, "0000000000"));
    write_configuration();
    // From here on the job counts as open. Every failure further up leaves this false, so the
    // close_job that follows it writes neither summary nor settings into a job that was only half
    // loaded.
    m.job_aktive = true;
    ktl::set_last_job(ktl::last_opened, job_file); // not sooner: a colleague may have it open
    m.mode = mode;
    // set_up_scanner is not called for a job opened as viewer. If it fails for a scan job, the job
    // stays open, but in viewer mode, and the open still succeeds.
    if (mode != KTL_MODE_SCAN || set_up_scanner(ktl, true) != 0)
        enter_mode(ktl, KTL_MODE_VIEWER);
    if (m.destroyed)
        return 1;
    if (m.mainWin) // no button has the focus, where the space bar would press it
        gtk_window_set_focus(GTK_WINDOW(m.mainWin.get()), nullptr);
    // Tests m.mode, not the parameter: the job may have been asked for in scan mode and have ended
    // in viewer mode just above.
    if (m.mode == KTL_MODE_SCAN) {
        tvk_settings_parbox(m.settingsWin, m.parbox_order, option.parBoxActive);
        if (property("ScantoolOpenMode") == 1)
            ktl_script_signal_send("signal-ktl-scantool", nullptr, {.flags = SIGNAL_FROM_HOTKEY});
    }
    return 0;
}

// Has to run before close_job drops the capture path and announces the change of job, because it
// needs both the path and the image manager's count. A failed write is only logged.
void write_summary(TvkKtl *ktl) {
    const std::string file = gen_path({ktl->m.job_capture_path, "job", "job"});
    const auto cfg = ktl_cfg_new(file, 0);
    ktl_cfg_id_set_int(&cfg->item, cfg_key::job_images, tvk_img_mng_get_images(ktl->m.img_mng));
    ktl_cfg_id_set_int(&cfg->item, cfg_key::job_modified, int(std::time(nullptr)));
    ktl_cfg_id_set_int(&cfg->item, cfg_key::job_version, ktl_version_id);
    ktl_cfg_id_set_str(&cfg->item, "Job.ModifiedWithKtlVersion", KTL_ENV->version);
    if (ktl_cfg_write(cfg.get()) != 0)
        LogPrint(1, "tvk_ktl_close_job: WARNING open >%s<\n", file.c_str());
}

// The state is stored before the window goes, since the weak pointer would be empty afterwards. An
// open window stores 1 and a closed one 0.
void close_window(TvkKtl *ktl, const ktl::weak<> &window, cstr name) {
    ktl_env_cfg_set_int(nullptr, ktl_cfg_build_name_with_toplevel(GTK_WIDGET(ktl), {name, "open"}),
                        bool(window));
    if (window)
        gtk_widget_destroy(window.get());
}

// Takes the window to KTL_MODE_NO_JOB, also when no job is open or one is half loaded. Work is
// stopped first, then the side windows are closed, then files are written, and only then are the
// paths dropped. The steps can end with the main window destroyed, hence the repeated tests.
void close_job(TvkKtl *ktl) {
    auto &m = ktl->m;
    auto &scan = m.scan_cb;
    // Cleared at once, so that whatever runs during the close no longer sees an open job;
    // `was_open` remembers whether there is something to save.
    const bool was_open = std::exchange(m.job_aktive, false);
    m.scanner->stop();
    m.scanner->stop_and_wait();
    if (!m.destroyed)
        tvk_img_mng_finish_work(m.img_mng);
    if (m.hotkeyWin)
        gtk_widget_destroy(m.hotkeyWin.get());
    // Before the settings are saved: all may still hand theirs over.
    if (!m.destroyed)
        tvk_user_format_close(m.settingsWin);
    if (!m.destroyed)
        close_window(ktl, scan.capturepad, "CapturePad");
    if (!m.destroyed)
        close_window(ktl, scan.scantoolWin, "ScanTool");
    // With the window gone nothing is saved and the members keep their values; callers have to
    // test m.destroyed, because close_job returns nothing.
    if (m.destroyed)
        return;
    ktl_script_change_state("state-job-mode");
    if (global_prop.edip_user_script && !StartRemoteCtrlServer)
        ktl_remote_ctrl_stop();

    if (was_open) {
        write_summary(ktl);
        ktl::keep_job_listed(m.job_file, m.job_capture_path);
    }
    // Saved while the paths are still set. A failure is kept and shown only at the very end, when
    // the window is already in its state without a job.
    const bool saved = !was_open || tvk_ktl_save_settings(ktl, false) == 0;
    // A reference to m.job_file is worthless from here on, which is why callers copy the name
    // before they close.
    m.job_file = m.job_capture_path = m.job_files_path = std::nullopt;
    m.job_id = m.job_name = "";
    m.mode = KTL_MODE_NO_JOB;
    m.pause_batch = m.pause_batch_start = 0;
    m.scanner_stack.clear();
    scan.tool_par_front = scan.tool_par_back = std::nullopt;
    scan.tool_duplex = 0;

    // The path and, below, the scan parameters are taken from the script module before each signal
    // goes out, so that handlers find no trace of the old job.
    script_module_set_job_capture_path(nullptr, SCRIPT_SLOT_KTL);
    ktl_script_signal_send("signal-ktl-job-changed");
    script_module_set_skv_par(nullptr, SCRIPT_SLOT_KTL);
    ktl_script_signal_send("signal-script-settings-init");
    enter_mode(ktl, KTL_MODE_NO_JOB);
    if (!saved)
        show_error(ktl, lingo_get_string("common",
                                         "ERROR: Write job file. Possible disk full or permission denied"));
}

// Scan mode keeps both texts with the key. Without a job only the first is replaced, and in viewer
// mode both become the advice to connect a scanner.
void say_what_comes_next(TvkKtl *ktl) {
    const lingo_sym_t key = {{"KEY", ktl::key_in_menus("signal-ktl-single-scan")}};
    std::string first = lingo_sym_get_str(key, "ktl", "%KEY% scans the first page"),
                next = lingo_sym_get_str(key, "ktl", "%KEY% scans the next page");
    if (ktl->m.mode == KTL_MODE_NO_JOB)
        first = lingo_get_string("ktl", "Job > New begins a book");
    else if (ktl->m.mode == KTL_MODE_VIEWER)
        first = next = lingo_get_string("ktl", "To scan, connect a scanner with Scan > Choose scanner");
    tvk_img_mng_set_hints(ktl->m.img_mng, first, next);
}

// What a signal does with the open job.
enum class job_change { none, another, named, closed };

// Matches by prefix, and the first entry wins. "signal-ktl-job-create-template" must stay before
// "signal-ktl-job-create", or making a template would count as a change of job.
// "signal-ktl-job-load-last-quick" falls under job-load and is `named`, and
// "signal-ktl-finalize-marked" is `closed`. A signal not listed, such as "signal-ktl-job-edit", is
// `none`.
job_change change_by(std::string_view signal) {
    constexpr std::pair<std::string_view, job_change> changes[] = {
        {"signal-ktl-job-create-template", job_change::none}, {"signal-ktl-job-create", job_change::another},
        {"signal-ktl-job-select", job_change::another},       {"signal-ktl-job-load", job_change::named},
        {"signal-ktl-finalize", job_change::closed},          {"signal-ktl-job-delete", job_change::closed}};
    const auto found =
        std::ranges::find_if(changes, [&](const auto &each) { return signal.starts_with(each.first); });
    return found == std::end(changes) ? job_change::none : found->second;
}

} // namespace

// Wraps a command so that the remaining steps of a hotkey are given up when the job did not change
// as the signal promises; otherwise they would go on in the wrong job. Signals that change no job
// get their function back as it is.
script_signal_func_t ktl::main_window::check_job_after(TvkKtl *ktl, cstr signal, script_signal_func_t func) {
    const job_change change = change_by(signal.view());
    if (change == job_change::none)
        return func;
    const char *kind = signal == "signal-ktl-job-load-last-quick" ? ktl::last_made_quickly
                       : signal == "signal-ktl-job-load-last"     ? ktl::last_opened
                                                                  : nullptr;
    return [=, func = std::move(func)](const script_signal_call_t &call) {
        const ref alive(ktl);
        const auto &m = ktl->m;
        // Both names are taken before `func` runs, since opening a job changes the window's job
        // and the last opened entry. For a plain load the name is the message itself.
        const std::optional<std::string> before = m.job_file;
        const std::string named = kind ? ktl::last_job(kind).value_or("") : cstr(call.msg).str();
        const int result = func(call);
        const bool is_other = m.job_file != before;
        // A finalize that was refused, or that ended with the same job opened again, leaves an
        // active job with the same file, and the steps stop.
        if (change == job_change::closed && m.job_aktive && !is_other)
            signal_hotkey_give_up(lingo_get_string("hotkey", "The steps end here: the job is still open"));
        // Another job must be active now. Only for `named` is the same job good enough: loading A
        // while A is open goes on, but choosing A again in the browser gives up.
        if (change != job_change::closed
            && !(m.job_aktive && (is_other || (change == job_change::named && m.job_file == named))))
            signal_hotkey_give_up(lingo_get_string("hotkey", "The steps end here: no other job is open"));
        return result;
    };
}

// The mode is set even for a destroyed window, and before the rest, because say_what_comes_next
// reads it from the members.
void ktl::main_window::enter_mode(TvkKtl *ktl, int mode) {
    ktl->m.mode = mode;
    if (ktl->m.destroyed)
        return;
    ktl_script_change_state(mode == KTL_MODE_SCAN     ? "state-scan-ready"
                            : mode == KTL_MODE_VIEWER ? "state-viewer"
                                                      : "state-job-mode");
    update_bars(ktl);
    say_what_comes_next(ktl);
    ktl_script_signal_send("signal-workspace-load");
}

// Commands nest, and only the end of the outermost one releases the steps put off. They are posted
// rather than run, because the code around this object has not returned yet. The exchange empties
// the list first, so each step is posted once.
ktl::main_window::job_command::~job_command() {
    auto &m = ktl_->m;
    if (--m.job_commands > 0)
        return;
    for (auto &step : std::exchange(m.after_job_commands, {}))
        post_to_main_thread([window = weak<TvkKtl>(ktl_.get()), step = std::move(step)] {
            // If the window has gone, the step is dropped. Otherwise it goes through
            // after_job_commands again, which puts it off once more if a command is under way by
            // then.
            if (window) // where another command may have begun
                after_job_commands(window.get(), step);
        });
}

// Runs `step` at once when no command is at work, so a caller must not count on it being delayed.
void ktl::main_window::after_job_commands(TvkKtl *ktl, std::function<void()> step) {
    if (ktl->m.job_commands)
        ktl->m.after_job_commands.push_back(std::move(step));
    else
        step();
}

// Lets one change of job run at a time. A handler that asks for another job while close_job or
// open_job is sending signals gets 1, and the change under way is not disturbed.
int ktl::main_window::change_job(TvkKtl *ktl, const std::function<int()> &change) {
    auto &m = ktl->m;
    if (m.job_changing || m.destroyed) {
        LogPrint(1, "tvk_ktl: the job is changing, command refused\n");
        return 1;
    }
    // Made before the flag is set and destroyed after it is cleared, so the steps it releases do
    // not meet a change still marked as running.
    const job_command at_work(ktl);
    m.job_changing = true;
    const int result = change();
    m.job_changing = false;
    return result;
}

// Nonzero means that the caller must stop: the hotkey editors stayed open, the close was refused,
// or the window is gone. The editors come first, so keeping them open leaves the job open too.
int ktl::main_window::leave_job(TvkKtl *ktl) {
    const ref alive(ktl);
    return !close_hotkey_editors() || tvk_ktl_close_job(ktl) != 0 || ktl->m.destroyed;
}

// Closes the current job and opens `job_file`. Without a name, or when the file does not exist,
// the result is still 0, though the old job is closed and none is open; callers that need to know
// must look at job_aktive.
int tvk_ktl_open_job(TvkKtl *ktl, cstr job_file, int mode) {
    const std::optional<std::string> file =
        job_file.optional(); // it may be the window's own, which the close drops
    // Asked before anything is closed, so the current job survives the refusal. open_job asks
    // again later, once the job is loaded.
    if (file && finalize_active(ktl_job_split_job_id(file))) {
        LogPrint(1, "tvk_ktl_open_job: INFO >%s< finalize active\n", file->c_str());
        show_hint(ktl, lingo_get_string("ktl", "The job is being finalized"));
        return 1;
    }
    const ktl::ref alive(ktl);
    if (!ktl::close_hotkey_editors())
        return 1;
    return change_job(ktl, [&] {
        close_job(ktl);
        if (ktl->m.destroyed)
            return 1;
        if (!file) {
            LogPrint(1, "tvk_ktl_open_job: WARNING no job_file\n");
            return 0;
        }
        if (!tvk_exists(file)) {
            LogPrint(1, "tvk_ktl_open_job: WARNING job_file does not exist\n");
            show_warning(ktl, lingo_get_string("ktl", "The job file does not exist"));
            return 0;
        }
        const int failed = open_job(ktl, *file, mode);
        if (failed && !ktl->m.destroyed)
            close_job(ktl); // so that no command takes it for the open one
        return failed;
    });
}

// Does not ask the hotkey editors to close, as leave_job does first. The close itself always gives
// 0, so a 1 comes from change_job's refusal; a window destroyed on the way shows only in
// m.destroyed.
int tvk_ktl_close_job(TvkKtl *ktl) {
    return change_job(ktl, [ktl] {
        close_job(ktl);
        return 0;
    });
}
