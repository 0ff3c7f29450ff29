// The main window's layout, its title, its end, and what all its commands share.
#include "gui/ktl/commands.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "common/modes.h"
#include "finalize/queue_owner.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/editors/keys/hotkey_dialog.h"
#include "gui/img-mng/img_mng.h"
#include "gui/queue/finalize_window.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/command.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_test.h"
#include "gui/signals/tvk_var_box.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/users/user_commands.h"

using namespace ktl::main_window;

namespace ktl::main_window {

// Builds the main window and ends it, and gives the commands their shared helpers for
// registration, messages and visible bars. tvk_ktl_new sets off tvk_ktl_init, which lays out the
// widgets, makes the scanner on the status line and only then adds commands, since these rely on
// both. News from the finalize queue goes through queue_news and tell_of_queue to the status line.
// An exit runs from tvk_ktl_exit through tvk_ktl_close_job to the destroy handler, where the
// destroyed flag makes is_busy, update_bars, show_error and show_info hold back.
void add_command(TvkKtl *ktl, cstr signal, script_signal_func_t func) {
    auto command = behind_right(ktl, tvk_default_status_func(ktl->m.status), signal, std::move(func));
    ktl_script_signal_add(ktl, signal, check_job_after(ktl, signal, std::move(command)));
}

// A refused call returns 0, so the sender sees no failure. The flags of the call are passed on, so
// the answer can differ from call to call.
void add_guarded_command(TvkKtl *ktl, cstr signal, script_signal_func_t func) {
    add_command(ktl, signal, [ktl, func = std::move(func)](const script_signal_call_t &call) {
        return is_busy(ktl, call.flags) ? 0 : func(call);
    });
}

// A destroyed window counts as busy whatever the flags are; otherwise the scanner decides by them.
bool is_busy(TvkKtl *ktl, std::uint32_t flags) {
    return ktl->m.destroyed || ktl->m.scanner->refuses(flags);
}

// The log line is written even when the window is gone and the status line can no longer be used.
void show_error(TvkKtl *ktl, cstr text) {
    LogPrint(1, "%s\n", text.c_str());
    if (!ktl->m.destroyed)
        tvk_status_msg(GTK_WIDGET(ktl), icon_get("dlg_error"), text);
}

void show_info(TvkKtl *ktl, cstr text) {
    if (!ktl->m.destroyed)
        tvk_status_msg(GTK_WIDGET(ktl), icon_get("dlg_info"), text);
}

// Differs from show_hint only in the popup flag.
void show_notice(TvkKtl *ktl, cstr text) {
    tvk_status_put(ktl->m.status, text, TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_INFO);
}

void show_hint(TvkKtl *ktl, cstr text) {
    tvk_status_put(ktl->m.status, text, TVK_STATUS_DISPLAY | TVK_STATUS_INFO);
}

void show_warning(TvkKtl *ktl, cstr text) {
    tvk_status_put(ktl->m.status, text, TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
}

void show_ready(TvkKtl *ktl) {
    tvk_status_put(ktl->m.status, lingo_get_string("scan_status", "Ready"),
                   TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
}

// Derives what is visible from the job, the mode and the disable flags, so it has to be called
// again when one of them changes. In viewer mode with a job, has_job is true and scans false: the
// scan and image bars may show, while the settings box and the key row are hidden.
void update_bars(TvkKtl *ktl) {
    const auto &m = ktl->m;
    if (m.destroyed)
        return;
    const bool has_job = m.job_aktive, scans = has_job && m.mode == KTL_MODE_SCAN;
    const bool has_bars = !m.tool_widget && !(global_prop.disable & KTL_DISABLE_CTRL);
    tvk_ctrl_set_flags(m.ctrl, TVK_CTRL_KTL, has_job,
                       TVK_KTL_CTRL_FINALIZE | TVK_KTL_CTRL_JOB_CREATE_TEMPLATE);
    tvk_ctrl_set_flags(m.ctrl, TVK_CTRL_KTL, scans, TVK_KTL_CTRL_PROPERTIES | TVK_KTL_CTRL_HOTKEY);
    tvk_ctrl_set_ctrl_visible(m.ctrl, TVK_CTRL_SCAN, has_bars && has_job);
    tvk_ctrl_set_ctrl_visible(m.ctrl, TVK_CTRL_IMG, has_bars && has_job);
    // Stays without a job too, as it carries the buttons to create or select one, unless settings
    // are disabled.
    tvk_ctrl_set_ctrl_visible(m.ctrl, TVK_CTRL_KTL,
                              has_bars && (has_job || !(global_prop.disable & KTL_DISABLE_SETTINGS)));
    // Unlike the bars above, this box does not depend on tool_widget.
    gtk_widget_set_visible(m.settingsBox,
                           scans && !(global_prop.disable & (KTL_DISABLE_SETTINGS | KTL_DISABLE_CTRL)));
    gtk_widget_set_visible(m.key_hbox, scans);
}

} // namespace ktl::main_window

namespace {

// Sends any signal by hand.
GtkWidget *new_test_row(TvkKtl *self) {
    auto entry_for = [](const char *id) {
        GtkWidget *entry = gtk_entry_new();
        gtk_widget_set_name(entry, id);
        gtk_widget_set_size_request(entry, 240, -1);
        // The id is both the widget's name and the key of the stored text. GTK entries take only
        // UTF-8, so the text is made valid first.
        gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(ktl_env_cfg_get_str(nullptr, id, "")).c_str());
        return entry;
    };
    auto button = [self](const char *label, auto clicked) {
        GtkWidget *made = gtk_button_new_with_label(label);
        ktl::connect(made, "clicked", self, clicked);
        return made;
    };
    GtkWidget *signal_entry = entry_for("TestProperties.Signal"),
              *msg_entry = entry_for("TestProperties.SignalMsg");
    auto send = [signal_entry, msg_entry] {
        // Copied, because GTK's text belongs to the entry, and the signal sent below may close the
        // window with it.
        const std::string signal = gtk_entry_get_text(GTK_ENTRY(signal_entry));
        const std::string msg = gtk_entry_get_text(GTK_ENTRY(msg_entry));
        std::printf("send >%s< >%s<\n", signal.c_str(), msg.c_str());
        ktl_env_cfg_set_str(nullptr, "TestProperties.Signal", signal);
        ktl_env_cfg_set_str(nullptr, "TestProperties.SignalMsg", msg);
        ktl_script_signal_send(signal, msg);
    };
    return ktl::row({signal_entry, msg_entry, button("Send", send), button("Load", ktl_signal_entry_load),
                     button("Lua", [self] { lua_ktl_load(GTK_WIDGET(self)); })});
}

// Shown and hidden by update_bars only; what it holds keeps its own visibility.
GtkWidget *switched(GtkWidget *box) {
    // The order matters: on a widget with no-show-all set, gtk_widget_show_all does nothing.
    gtk_widget_show_all(box);
    gtk_widget_set_no_show_all(box, TRUE);
    return box;
}

// The status line is made before the image view, which reports through it. Making the widgets here
// fills the fields that the add_ functions and update_bars use later.
void lay_out(TvkKtl *self) {
    auto &m = self->m;
    m.sidebarBox = tvk_var_hbox_new();
    tvk_var_box_set_cfg_name(m.sidebarBox, "SideBar");
    tvk_var_box_set_first_open(m.sidebarBox);
    tvk_var_box_set_tooltip(m.sidebarBox, lingo_get_string("ktl", "Open/Close Sidebar"));
    gtk_widget_set_no_show_all(m.sidebarBox, TRUE);
    m.menuBox = ktl::row({});
    m.toolbarBox = ktl::row({});

    m.ctrl = tvk_ctrl_new();
    tvk_ctrl_set_flags(m.ctrl, TVK_CTRL_KTL, true,
                       TVK_KTL_CTRL_JOB_CREATE | TVK_KTL_CTRL_JOB_CREATE_QUICK | TVK_KTL_CTRL_JOB_SELECT
                           | TVK_KTL_CTRL_HELP | TVK_KTL_CTRL_EXIT);
    tvk_ctrl_set_flags(m.ctrl, TVK_CTRL_SCAN, true, TVK_SCAN_CTRL_RESCAN | TVK_SCAN_CTRL_SCAN_STOP);
    tvk_ctrl_set_app(m.ctrl, TVK_CTRL_APP_KTL);

    m.settingsWin = tvk_settings_new(0);
    m.settingsBox = switched(ktl::column({m.settingsWin}));
    tvk_settings_set_app(m.settingsWin, TVK_SETTINGS_APP_KTL);
    tvk_settings_set(m.settingsWin, nullptr);

    m.status = tvk_status_new();
    m.img_mng = tvk_img_mng_new(2, 1);
    tvk_img_mng_set_status_func(m.img_mng, tvk_default_status_func(m.status));
    m.key_hbox = switched(gtk_hbox_new(TRUE, 0));

    // Null outside the signal test mode, so the bottom row then holds just the status line.
    GtkWidget *test_row = global_prop.tvk_mode & MODE_SIGNAL_TEST ? new_test_row(self) : nullptr;
    // The sidebar stands beside the pages only: the bars need the whole width.
    ktl::pack(GTK_WIDGET(self), {m.menuBox, m.toolbarBox, m.ctrl, m.settingsBox,
                                 ktl::grow(ktl::row({m.sidebarBox, ktl::grow(m.img_mng)}, 0)), m.key_hbox,
                                 ktl::row({test_row, ktl::grow(m.status)})});
}

// Gives one of three sentences: the job waits, it ended without being finalized, or its files are
// in place. An ended job with the error or aborted bit gets the second, one that has not ended the
// first, and both carry a reason.
std::string news_of(const finalize_row_t &job, const std::string &place) {
    lingo_sym_t facts = {{"JOB", job.jobid}, {"PATH", job.image_path}};
    if (!(job.status & FINALIZE_ENDED) || job.status & (FINALIZE_ERROR | FINALIZE_ABORTED)) {
        facts["REASON"] = finalize_reason(job, place);
        return job.status & FINALIZE_ENDED
                   ? lingo_sym_get_str(facts, "ktl", "Job %JOB% is not finalized. %REASON%")
                   : lingo_sym_get_str(facts, "ktl", "Job %JOB% waits in the queue. %REASON%");
    }
    const std::string remark = finalize_remark(job);
    // The full stop is added only before a remark, so a text without one ends with the path.
    return lingo_sym_get_str(facts, "ktl", "The files of job %JOB% are in %PATH%")
           + (remark.empty() ? "" : ". ") + remark;
}

void destroy(TvkKtl *self) {
    auto &m = self->m;
    // Closing the job and the sidebar may drop other references; this one keeps self and m usable
    // to the end.
    const ktl::ref alive(self);
    // GTK may emit "destroy" more than once for a widget; later rounds stop here.
    if (m.destroyed)
        return;
    // Timers and script signals go first, since their callbacks use members that are taken down
    // below.
    m.after_finalize.stop();
    m.telling_news.stop();
    ktl_script_signal_rem_dst(self);
    // The scan has to be over before the job it belongs to is closed.
    m.scanner->stop_and_wait();
    m.job_changing = false; // whoever changes it finds the window gone, and leaves the rest to this close
    tvk_ktl_close_job(self);
    // Set only after the job is closed, so that until then show_error can still put a failure on
    // the status line.
    m.destroyed = true;
    m.scanner->hotkey = m.hotkey = nullptr;
    tvk_ktl_set_sidebar(self, nullptr);
    if (m.finalizeWin)
        gtk_widget_destroy(gtk_widget_get_toplevel(m.finalizeWin.get()));
}

} // namespace

// A scan's steps would hide it at once.
void ktl::main_window::tell_of_queue(TvkKtl *ktl) {
    // Can be called for each piece of news; the text is put together only when the timer runs,
    // from what is in the queue by then.
    auto &m = ktl->m;
    if (on_message) // these are no failures of this run
        return;
    m.telling_news.start(200, [&m] {
        // Returning true keeps the timer going, so the news waits until the scan or the job change
        // is over; false ends it.
        if (m.scanner->is_running() || m.job_changing)
            return true;
        GtkWidget *queue = m.finalizeWin.get(); // without one another program has the jobs
        const std::string place = queue ? tvk_finalize_other_place(queue) : finalize_queue_place();
        const std::vector<finalize_row_t> troubled =
            queue ? tvk_finalize_troubled(queue) : finalize_troubled(finalize_watch_job_list());
        std::string text;
        unsigned flags = TVK_STATUS_DISPLAY;
        auto add = [&](const std::string &news, unsigned level) {
            text += (text.empty() ? "" : "   ") + news;
            // Levels add up, so one line with several news carries the flags of all of them.
            flags |= level;
        };
        // The exchange empties queue_news, so no news is told twice.
        for (const finalize_row_t &job : std::exchange(m.queue_news, {}))
            add(news_of(job, place), job.status == FINALIZE_ABORTED ? TVK_STATUS_WARNING : TVK_STATUS_IDLE);
        // With three troubled jobs the line says "Jobs with a problem: 3" and then describes the
        // last of them. A single one is described without the count.
        if (troubled.size() > 1)
            add(lingo_sym_get_str({{"JOBS", std::to_string(troubled.size())}}, "ktl",
                                  "Jobs with a problem: %JOBS%"),
                0);
        if (!troubled.empty())
            add(news_of(troubled.back(), place),
                troubled.back().status == FINALIZE_ERROR ? TVK_STATUS_ERROR : TVK_STATUS_WARNING);
        if (!text.empty())
            tvk_status_put(m.status, text, flags);
        return false;
    });
}

// Runs inside g_object_new, when mainWin is not yet set; what needs it is done in tvk_ktl_new.
static void tvk_ktl_init(TvkKtl *self) {
    auto &m = self->m;
    m.accel_group = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    m.finalizeWin = finalize_init(); // first, since the status line that is made last is the program's
    lay_out(self);
    // Needs the status line from lay_out, and must exist before any command can ask is_busy.
    m.scanner.emplace(m.status, GLOBAL_SCAN_KTL, "ktl-");
    if (m.finalizeWin)
        tvk_finalize_on_news(m.finalizeWin.get(), [self](const finalize_row_t &job) {
            // A troubled job is not kept here, since tell_of_queue looks those up itself and would
            // otherwise tell of it twice.
            if (finalize_troubled({job}).empty())
                self->m.queue_news.push_back(job);
            tell_of_queue(self);
        });
    // Holds its own copy of the queue window and not self, so it does not depend on this widget's
    // life.
    signal_file_work_goes_on = [queue = m.finalizeWin] {
        return queue && tvk_finalize_works_on_own_jobs(queue.get());
    };
    ktl::connect(self, "destroy", nullptr, [self] { destroy(self); });

    add_view_commands(self);
    add_scan_commands(self);
    add_virtual_rescan_commands(self);
    add_scanner_commands(self);
    add_settings_commands(self);
    add_scan_tool_commands(self);
    add_page_commands(self);
    add_pad_commands(self);
    add_job_commands(self);
    add_job_window_commands(self);
    add_program_commands(self);
    ktl::register_user_commands(
        GTK_WIDGET(self), [self] { tvk_ktl_exit(self); },
        [self](std::function<void()> step) { after_job_commands(self, std::move(step)); });
    // Sets the starting visibility, which lay_out leaves open for the switched boxes.
    update_bars(self);
}

GType tvk_ktl_get_type() {
    return ktl::widget_type<TvkKtl, tvk_ktl_init>(GTK_TYPE_VBOX, "TvkKtl");
}

GtkWidget *tvk_ktl_new(GtkWidget *mainWin) {
    TvkKtl *self = TVK_KTL(g_object_new(tvk_ktl_get_type(), nullptr));
    auto &m = self->m;
    // Has to be set before tvk_ktl_set_title, which does nothing without it.
    m.mainWin = mainWin;
    if (mainWin) {
        tvk_ktl_set_title(self, false);
        m.hotkey = hotkey_init(mainWin);
        bind_keys(self);
        gtk_window_add_accel_group(GTK_WINDOW(mainWin), m.accel_group.get());
    } else {
        LogPrint(1, "tvk_ktl_new: WARNING not mainWin given\n");
    }
    add_editor_commands(self);
    return GTK_WIDGET(self);
}

// Appends the parts with " - " between them, and has to be called again when the job, the mode or
// the hotkey state changes.
void tvk_ktl_set_title(TvkKtl *ktl, bool hotkey_active) {
    const auto &m = ktl->m;
    if (!m.mainWin)
        return;
    std::string title =
        m.mode == KTL_MODE_VIEWER ? lingo_get_string("ktl", "Viewer") : lingo_get_string("ktl", "Ketterly");
    auto add = [&](std::initializer_list<cstr> parts) {
        // An empty part becomes a blank, so the separators keep their places.
        for (cstr part : parts)
            title.append(" - ").append(part.empty() ? " " : part.view());
    };
    if (m.mode != KTL_MODE_NO_JOB) {
        const std::string workspace =
            ktl::format("%s %s", lingo_get_string("ktl", "Workspace"), global_prop.workspace.c_str());
        add({lingo_get_string("ktl", "Job"), m.job_id});
        // With id 17, name "test" and workspace "A" a scan job adds "Job - 17 - Jobname - test -
        // Workspace A"; the viewer without a hotkey puts the workspace before the name.
        if (m.mode == KTL_MODE_VIEWER && !hotkey_active)
            add({workspace, lingo_get_string("ktl", "Jobname"), m.job_name});
        else
            add({lingo_get_string("ktl", "Jobname"), m.job_name, workspace});
    }
    // An active hotkey takes the place of the scanner's name.
    if (hotkey_active)
        add({lingo_get_string("ktl", "Hotkey active")});
    else if (m.mode == KTL_MODE_SCAN)
        add({ktl::format("%s %s", lingo_get_string("ktl", "Scanner"),
                         skv_scan_get_host(m.scanner->engine()).value_or("").c_str())});
    if (modes_check_enabled())
        add({modes_get_user()});
    gtk_window_set_title(GTK_WINDOW(m.mainWin.get()), ktl::valid_utf8(title).c_str());
}

// Returns 1 when the user or an open hotkey editor keeps the program going, and 0 when it ends now
// or will end after the running job commands.
int tvk_ktl_exit(TvkKtl *ktl) {
    auto &m = ktl->m;
    const ktl::ref alive(ktl);
    // exit_pending means the question was already answered, so the postponed call does not ask
    // again.
    if (!global_prop.ktl_exit_quick && !m.exit_pending
        && tvk_status_put(m.status, lingo_get_string("common", "Exit Y/N ?"),
                          TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION)
               != TVK_ANSWER_YES)
        return 1;
    if (global_prop.ktl_exit_quick)
        ktl::modal_loop::cancel_all(); // one of them may keep the job from closing
    if (m.job_commands) {
        // The exchange makes sure that only one postponed exit is queued, however often the user
        // asks meanwhile.
        if (!std::exchange(m.exit_pending, true))
            after_job_commands(ktl, [ktl] { tvk_ktl_exit(ktl); });
        return 0;
    }
    // Cleared before the editors are asked, so that after a refusal the next exit starts with the
    // question again.
    m.exit_pending = false;
    if (!global_prop.ktl_exit_quick && !ktl::close_hotkey_editors())
        return 1;
    global_prop.exit_confirmed = 1;
    tvk_ktl_close_job(ktl);
    global_prop.ktl_exit = 1;
    // Sets off the destroy handler, which does the rest of the teardown; alive keeps the object's
    // memory until this function returns.
    gtk_widget_destroy(GTK_WIDGET(ktl));
    ktl::end_main_loops();
    return 0;
}
