/*
 * Shows the finalize queue as a list with buttons, a popup menu and a status line, and drives it
 * by a timer that ticks once a second. A tick first opens the job list on another thread, then
 * looks for new jobs and starts them on the main thread. The queue reports back through the
 * observer calls, which update the widgets at once or post their work to the main loop. While the
 * queue runs on another computer, watched_place_ names it and steering is refused, except for
 * taking the queue over. Work that may outlast the widget tests a weak pointer before it touches
 * the view.
 */
#include "gui/queue/tvk_finalize.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/tvk_execute.h"
#include "common/ktl_env.h"
#include "finalize/queue.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/dialog/tvk_show_file.h"
#include "gui/queue/after_queue.h"
#include "gui/queue/finalize_prop.h"
#include "gui/queue/queue_list.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/command.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/slow_work.h"
#include "gui/toolkit/window_habits.h"

#include <array>
#include <fcntl.h>
#include <map>
#include <set>

namespace {

// Lives from the widget's making to its "destroy".
class queue_view final : public finalize_observer {
public:
    explicit queue_view(GtkWidget *widget);

    void set_menu(cstr file);
    void look();
    void set_after_queue(int mode);
    void clear_status() { tvk_status_put(status, " ", TVK_STATUS_DISPLAY | TVK_STATUS_IDLE); }

    GtkWidget *const status = tvk_status_new();
    ktl::after_queue after_queue;
    std::function<void(const finalize_row_t &)> on_news;
    std::vector<finalize_row_t> troubled() const;
    // Empty while the queue is loaded in this program, so an empty answer means that it can be
    // steered from here.
    std::string other_place() const { return queue.is_loaded() ? "" : queue.other_place(); }
    std::set<std::string> own_jobs; // that this program has handed over
    bool works_on_own_jobs();

private:
    // What the buttons and the popup menu offer.
    struct action {
        lingo_text button, item;
        int states; // of the selected job in which it applies; 0: it needs none
        void (queue_view::*run)(const std::string &jobid);
    };
    // These index actions, buttons_ and popup_items_, so their order must be that of the table
    // below. ACTIONS is the count and stays last.
    enum : int { PAUSE, START, ABORT, REMOVE, CLEAR_LIST, SHOW_LOG, OPEN, ACTIONS };
    static const action actions[ACTIONS];

    void reports_waiting() override;
    void row_changed(const finalize_row_t &row) override;
    void row_removed(const std::string &jobid) override;
    void ran_dry() override;
    void notice(const char *text, bool is_error) override;

    void add_signals();
    void tick();
    void tick_when_home_answers();
    void start_waiting();
    bool refuse_to_steer();
    void tell_of(const finalize_row_t &row);
    void present();
    void later(void (*f)(queue_view &));
    bool applies(int id) const;
    void update_actions();
    void run(int id);
    void pop_up(guint button, guint32 time);

    void pause(const std::string &jobid) { queue.pause_job(jobid); }
    void start(const std::string &jobid) { queue.start_job(jobid); }
    void abort(const std::string &jobid);
    void clear_list(const std::string &) { queue.clear_list(); }
    void remove(const std::string &jobid);
    void tell_that_deletion_has_begun();
    std::optional<bool> exists(const std::string &path);
    void show_log(const std::string &jobid);
    void open(const std::string &jobid);
    void show_folder(const std::string &folder);

    GtkWidget *const widget_;
    // Turns empty when the widget goes. Callbacks carry a copy, and methods that let the main loop
    // run take a local one, because this member goes with the view.
    const ktl::weak<> alive_ = widget_;
    GtkWidget *const menu_box_ = gtk_hbox_new(FALSE, 2);
    const ktl::ref<GtkAccelGroup> accel_group_ = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    ktl::queue_list list_;
    std::array<GtkWidget *, ACTIONS> buttons_{};
    // Weak, since a popup menu is destroyed after use. update_actions skips the empty ones.
    std::array<ktl::weak<>, ACTIONS> popup_items_;
    ktl::weak<> log_window_;
    ktl::timer timer_;
    // The latest question to the home. While it is unanswered no other is sent.
    std::future<void> asked_home_;
    std::string told_job_;                          // that the status line tells of
    std::map<std::string, std::string> unfinished_; // jobs, and the paths that they are known to wait for
    // Set by tell_of and used up by the next tick, so that several troubled jobs raise the window
    // once.
    bool wants_attention_ = false;
    // Not reset, so jobs that lack a path get one retry in the life of the view.
    bool has_tried_again_ = false;
    std::string watched_place_; // whose queue this only shows; empty for its own

public:
    finalize_queue queue{*this}; // last, since it reports to the rest until it has gone
};

// The end states in which Open leads to the job's image folder. FINALIZE_ERROR is left out, and
// there open() shows the log.
constexpr int ended_with_files = FINALIZE_READY | FINALIZE_MODIFIED | FINALIZE_FINALIZED_DELETED;

// In the order of the enum. The states are a bit mask, tested with & against the selected job: one
// in FINALIZE_WAIT matches Start, Abort, Remove and Show log, but not Pause or Open.
const queue_view::action queue_view::actions[] = {
    {lingo_text("finalize", "Pause job"), lingo_text("finalize", "Pause"), FINALIZE_RUNNING,
     &queue_view::pause},
    {lingo_text("finalize", "Start job"), lingo_text("finalize", "Start"), FINALIZE_WAIT | FINALIZE_PAUSE,
     &queue_view::start},
    {lingo_text("finalize", "Abort job"), lingo_text("finalize", "Abort"), ~FINALIZE_ENDED,
     &queue_view::abort},
    {lingo_text("finalize", "Remove job"), lingo_text("finalize", "Remove"), FINALIZE_WAIT | FINALIZE_ENDED,
     &queue_view::remove},
    {lingo_text("finalize", "Clear list"), lingo_text("finalize", "Clear list"), 0, &queue_view::clear_list},
    {lingo_text("finalize", "Show log"), lingo_text("finalize", "Show log"),
     FINALIZE_WAIT | FINALIZE_PAUSE | FINALIZE_ENDED, &queue_view::show_log},
    {lingo_text("finalize", "Open"), lingo_text("finalize", "Open"), ended_with_files, &queue_view::open},
};

} // namespace

// The parent instance comes first, as GObject demands, so that a pointer to this is also one to
// the GtkVBox. The view is made in tvk_finalize_init and freed at "destroy", which can come before
// the memory of the widget itself is released.
struct TvkFinalize {
    GtkVBox parent;
    struct {
        std::unique_ptr<queue_view> view;
    } m;
};

namespace {

// The pointer is empty once the widget has been destroyed. Callers need a living widget, and
// deferred callbacks therefore test their weak pointer first.
std::unique_ptr<queue_view> &view_of(gpointer widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_finalize_get_type(), TvkFinalize)->m.view;
}

queue_view::queue_view(GtkWidget *widget) : widget_(widget) {
    GtkWidget *button_row = gtk_hbox_new(FALSE, 3);
    for (int id = 0; id < ACTIONS; id++) {
        buttons_[id] = gtk_button_new_with_label(actions[id].button.str());
        ktl::set_min_width(buttons_[id], 120);
        ktl::connect(buttons_[id], "clicked", widget_, [this, id] { run(id); });
        ktl::pack(button_row, {buttons_[id]});
    }
    GtkWidget *body = ktl::column({ktl::grow(ktl::scrolled(list_.view())), button_row});
    gtk_container_set_border_width(GTK_CONTAINER(body), 6);
    tvk_status_set_app(status, SIGNAL_APP_FINALIZE);
    ktl::pack(widget_, {menu_box_, ktl::grow(body), status});
    // With no job selected, only Clear list is left enabled.
    update_actions();

    GtkWidget *view = list_.view();
    // What applies depends on the selected job, so a new selection has to be judged anew.
    ktl::connect(gtk_tree_view_get_selection(GTK_TREE_VIEW(view)), "changed", widget_,
                 [this] { update_actions(); });
    // A double click gets here whatever the job's state is, since run() does not ask applies().
    // open() sorts the states out itself.
    ktl::connect(view, "row-activated", widget_, [this] { run(OPEN); });
    ktl::connect(view, "popup-menu", widget_, [this] {
        pop_up(0, gtk_get_current_event_time());
        return true;
    });
    // The row under the pointer is selected first, so that the menu acts on the job that was
    // clicked and not on the one selected before. Other buttons and double clicks are left to the
    // tree view.
    ktl::connect(view, "button-press-event", widget_, [this](GdkEventButton *event) {
        if (event->type != GDK_BUTTON_PRESS || event->button != 3)
            return false;
        list_.select_at(int(event->x), int(event->y));
        pop_up(event->button, event->time);
        return true;
    });
    // The accelerators need the window, which is looked up when the widget is realized. The timer
    // starts here too, so a widget that was never realized does not poll.
    ktl::connect(widget_, "realize", widget_, [this] {
        if (GtkWindow *window = ktl::window_of(widget_))
            gtk_window_add_accel_group(window, accel_group_.get());
        gtk_widget_grab_focus(list_.view());
        ktl_env_cfg_get_int(nullptr, "Finalize.MaxThreads",
                            1); // kept in the file, though one job runs at a time
        finalize_read_properties(widget_);
        // Fills the list now instead of one second later.
        look();
        timer_.start(1000, [this] {
            tick_when_home_answers();
            return true;
        });
    });
    add_signals();
}

void queue_view::add_signals() {
    after_queue.attach(widget_, status, [this] { return refuse_to_steer(); });
    const status_func_t say = tvk_default_status_func(status);
    ktl::add_command(widget_, say, "signal-finalize-present", [this] { present(); });
    ktl::add_command(widget_, say, "signal-finalize-start", [this] { start_waiting(); });
    ktl_script_signal_add(widget_, "signal-finalize-properties-changed",
                          [this] { finalize_read_properties(widget_); });
    ktl::add_command(widget_, say, "signal-finalize-properties", [this] {
        // The dialog runs a main loop of its own, in which the window can be closed. After it,
        // `this` may be gone and only the local copy can tell.
        ktl::weak<> alive = alive_;
        tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_finalize_prop_new()), widget_, true);
        if (!alive)
            return;
        finalize_read_properties(widget_);
        clear_status();
    });
}

void queue_view::set_menu(cstr file) {
    // A menu set earlier is replaced, not added to.
    ktl::destroy_children(menu_box_);
    GtkWidget *menu =
        tvk_script_from_file(gen_path({KTL_ENV->path_scripte, file}), "finalize-menu", accel_group_.get());
    ktl::pack(menu_box_, {ktl::grow(menu)});
    // New widgets start hidden. If the view is not visible yet, they are left to whoever shows it.
    if (gtk_widget_get_visible(widget_))
        gtk_widget_show_all(menu_box_);
}

void queue_view::look() {
    // Comes before other_place(), because looking for jobs can change where the queue is found to
    // run.
    queue.check_new_jobs();
    const std::string place = other_place();
    // Goes on only when the place has changed. Otherwise the tick of each second would overwrite
    // whatever the status line tells. From a host back to this program, refuse_to_steer() answers
    // false and the old notice is cleared.
    if (std::exchange(watched_place_, place) == place)
        return;
    update_actions();
    if (!refuse_to_steer())
        clear_status();
}

// What one can only do where the queue runs. True when that is elsewhere, and the status line then says so.
bool queue_view::refuse_to_steer() {
    if (watched_place_.empty())
        return false;
    tvk_status_put(status,
                   lingo_sym_get_str({{"HOST", watched_place_}}, "finalize",
                                     "INFO: The finalize queue runs on the computer %HOST%."),
                   TVK_STATUS_DISPLAY | TVK_STATUS_INFO);
    return true;
}

void queue_view::start_waiting() {
    if (refuse_to_steer()) {
        const ktl::weak<> alive = alive_;
        // The order matters. Without a known host there is nobody to take over from, and the
        // notice in the status line is the whole answer. The question starts on No, and since the
        // window can be closed while it is open, `alive` is tested after it and before the queue
        // is touched.
        if (queue.other_host().empty()
            || tvk_status_yes_no(
                   widget_, icon_get("dlg_ask"),
                   lingo_sym_get_str(
                       {{"HOST", watched_place_}}, "finalize",
                       "The finalize queue runs on the computer %HOST%. Take it over? Jobs whose pages lie on that computer's own disk then wait until it takes the queue back."),
                   TVK_ANSWER_NO, TVK_ANSWER_NO)
                   != TVK_ANSWER_YES
            || !alive)
            return;
        queue.take_over();
    }
    // From now on waiting jobs start by themselves, the first at once through the direct tick.
    queue.start_auto = true;
    tick();
}

void queue_view::set_after_queue(int mode) {
    // Set first and then called off, so that with the queue elsewhere no action stays planned
    // here, and the status line says why.
    after_queue.set(mode);
    if (refuse_to_steer())
        after_queue.call_off();
}

void queue_view::tick() {
    // New jobs are picked up before jobs are started, so one that has just arrived can start in
    // the same tick.
    look();
    queue.start_jobs();
    if (std::exchange(wants_attention_, false))
        present();
}

// The queue lies in the home, whose server may be dead. Another thread finds that out, not the one that owns
// the windows.
void queue_view::tick_when_home_answers() {
    // With a dead server the open may hang for long. Without this test another blocked thread
    // would be added every second.
    if (asked_home_.valid() && !ktl::is_done(asked_home_))
        return;
    asked_home_ =
        ktl::run_aside([alive = alive_, file = gen_path({KTL_ENV->path_finalize_jobs, "job-list"})] {
            // The descriptor is closed again at once and its value ignored. It only matters that
            // the open came back, even if the file is missing.
            ktl::unique_fd(tvk_open(file, O_RDONLY)); // which always asks the server
            ktl::post_to_main_thread([alive] {
                if (alive)
                    view_of(alive.get())->tick();
            });
        });
}

void queue_view::present() {
    if (GtkWindow *window = ktl::window_of(widget_))
        ktl::bring_here(window);
}

// From any thread.
void queue_view::later(void (*f)(queue_view &)) {
    // The test and the call both happen on the main thread, so the widget cannot go between them.
    // `f` is a plain function pointer and can capture nothing, which makes it use the view it is
    // given.
    ktl::post_to_main_thread([alive = alive_, f] {
        if (alive)
            f(*view_of(alive.get()));
    });
}

void queue_view::reports_waiting() {
    // Only posts, so the reports are applied on the main thread whichever thread calls this.
    later([](queue_view &view) { view.queue.apply_reports(); });
}

// Not at once: it may end the program, and the queue is in the middle of a call.
void queue_view::ran_dry() {
    later([](queue_view &view) {
        // Asked again, because a job may have started between the report and this call.
        if (!view.queue.is_running())
            view.after_queue.carry_out();
    });
}

// Decides which changes are news. A job is told of when it begins to lack a path, or when it ends
// after having been seen unfinished. Jobs that had already ended when they were first seen stay
// silent.
void queue_view::row_changed(const finalize_row_t &row) {
    list_.show(row);
    if (!(row.status & FINALIZE_ENDED)) {
        // The exchange stores the new path and returns the old one. If waits_for goes from empty
        // to "/a", the job is told of. A second report with "/a" is silent, and so is the return
        // to empty.
        if (std::exchange(unfinished_[row.jobid], row.waits_for) != row.waits_for && !row.waits_for.empty())
            tell_of(row);
    } else if (unfinished_.erase(row.jobid)
               && (row.status & (ended_with_files | FINALIZE_ERROR)
                   || (row.status == FINALIZE_ABORTED && !watched_place_.empty()))) { // not by this operator
        tell_of(row);
    }
    // Once the job runs, the message about it is out of date.
    if (row.jobid == told_job_ && row.status == FINALIZE_RUNNING) {
        told_job_.clear();
        clear_status();
    }
    update_actions();
}

void queue_view::row_removed(const std::string &jobid) {
    list_.remove(jobid);
    if (jobid == told_job_)
        clear_status();
}

// Jobs that lack their path are tried once more. What is still missing then ends the run.
bool queue_view::works_on_own_jobs() {
    // A queue that is elsewhere, or that does not start jobs by itself, will not bring the jobs
    // forward from here, so there is nothing to wait for.
    if (!queue.is_loaded() || !queue.start_auto)
        return false;
    std::string missing;
    for (const std::string &id : own_jobs) {
        const finalize_row_t *row = queue.find(id); // none until it is picked up
        // One job that is not picked up yet, or that is neither ended nor paused and lacks
        // nothing, is enough for a yes. The shortages gathered so far are then dropped.
        if (!row || (!(row->status & (FINALIZE_ENDED | FINALIZE_PAUSE)) && row->waits_for.empty()))
            return true;
        if (!row->waits_for.empty())
            missing += (missing.empty() ? "" : "\n") + id + ": " + finalize_reason(*row);
    }
    // What is left has ended or is paused.
    if (missing.empty())
        return false;
    // The first call that finds a shortage sets the flag and has the queue try again. A later one
    // hands the gathered lines, one for each job, to on_message. Both still answer true.
    if (std::exchange(has_tried_again_, true))
        ktl::on_message(missing, 0);
    else
        queue.try_again();
    return true;
}

// News of a job that has ended or cannot start.
void queue_view::tell_of(const finalize_row_t &row) {
    // Only failures and aborts of jobs that this program handed over go to on_message. Jobs of
    // others appear in the status line alone.
    if (ktl::on_message && own_jobs.contains(row.jobid) && row.status & (FINALIZE_ERROR | FINALIZE_ABORTED))
        ktl::on_message(row.jobid + ": " + finalize_reason(row, other_place()), 0);
    // Waiting, failed and aborted jobs come here, and only a failure is shown as an error. The
    // window is to come forward only if the queue runs in this program.
    if (!(row.status & ended_with_files)) {
        tvk_status_put(status, row.jobid + ": " + finalize_reason(row, other_place()),
                       TVK_STATUS_DISPLAY
                           | (row.status == FINALIZE_ERROR ? TVK_STATUS_ERROR : TVK_STATUS_WARNING));
        told_job_ = row.jobid;
        // The window is not raised here, in the middle of a report from the queue, but by the next
        // tick.
        wants_attention_ = other_place().empty();
    } else if (const std::string remark = finalize_remark(row); !remark.empty()) {
        tvk_status_put(status, row.jobid + ": " + finalize_get_status_str(row.status) + ". " + remark,
                       TVK_STATUS_DISPLAY | TVK_STATUS_INFO);
        told_job_ = row.jobid;
    }
    // Also reached by a job that ended well and has no remark, of which the status line says
    // nothing.
    if (on_news)
        on_news(row);
}

std::vector<finalize_row_t> queue_view::troubled() const {
    std::vector<finalize_row_t> jobs = finalize_troubled(queue.rows());
    // Moves the job that the status line tells of to the end and keeps the others in order: with
    // told_job_ "b", the jobs a, b, c become a, c, b.
    std::ranges::stable_partition(jobs, [&](const finalize_row_t &row) { return row.jobid != told_job_; });
    return jobs;
}

// Without a parent the box does not wait, and the queue goes on unattended.
void queue_view::notice(const char *text, bool is_error) {
    tvk_status_msg(nullptr, icon_get(is_error ? "dlg_error" : "dlg_info"), text);
}

bool queue_view::applies(int id) const {
    const finalize_row_t *row = queue.find(list_.selected());
    // While the queue runs elsewhere, Show log and Open follow the job's state as usual. Start is
    // offered if there is a host to take over from, and needs no selected job. The rest is off.
    if (!watched_place_.empty() && id != SHOW_LOG && id != OPEN)
        return id == START && !queue.other_host().empty();
    return !actions[id].states || (row && row->status & actions[id].states);
}

void queue_view::update_actions() {
    for (int id = 0; id < ACTIONS; id++)
        for (GtkWidget *control : {buttons_[id], popup_items_[id].get()})
            if (control)
                gtk_widget_set_sensitive(control, applies(id));
}

void queue_view::run(int id) {
    // An operator at work here calls off what was to follow the end of the queue. Clearing the
    // list does not count as that.
    if (id != CLEAR_LIST)
        after_queue.call_off();
    std::string jobid = list_.selected();
    // Here Start means taking over the whole queue, so it comes before the test for a selected
    // job.
    if (id == START && !watched_place_.empty())
        return start_waiting();
    // The actions for a single job use the result of queue.find() without a test, so this one has
    // to stay in front of them. The job may have left the queue since the control was enabled.
    if (id == CLEAR_LIST || queue.find(jobid))
        std::invoke(actions[id].run, this, jobid);
}

void queue_view::pop_up(guint button, guint32 time) {
    GtkWidget *menu = gtk_menu_new();
    gtk_widget_set_name(menu, "finalize-popup");
    for (int id : {START, PAUSE, ABORT, REMOVE, CLEAR_LIST, SHOW_LOG, OPEN}) {
        if (id == ABORT || id == OPEN)
            gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_separator_menu_item_new());
        GtkWidget *item = gtk_menu_item_new_with_label(actions[id].item.str());
        ktl::connect(item, "activate", widget_, [this, id] { run(id); });
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
        // Kept so that update_actions can grey the item out if the job changes while the menu is
        // open.
        popup_items_[id] = item;
    }
    update_actions();
    gtk_menu_attach_to_widget(GTK_MENU(menu), list_.view(), nullptr);
    // The menu is made anew for each click and goes when the operator is done with it.
    g_signal_connect(menu, "selection-done", G_CALLBACK(gtk_widget_destroy), nullptr);
    // A menu that is still open when the widget goes is taken along.
    ktl::connect(widget_, "destroy", menu, [menu] { gtk_widget_destroy(menu); });
    gtk_widget_show_all(menu);
    gtk_menu_popup(GTK_MENU(menu), nullptr, nullptr, nullptr, nullptr, button, time);
}

void queue_view::tell_that_deletion_has_begun() {
    tvk_status_msg(
        widget_, icon_get("dlg_error"),
        lingo_get_string("finalize", "The deletion of this job has begun and can only be finished."));
}

void queue_view::abort(const std::string &jobid) {
    // The queue refuses an abort only by returning false, which is told as a deletion already
    // under way.
    if (!queue.abort_job(jobid))
        tell_that_deletion_has_begun();
}

void queue_view::remove(const std::string &jobid) {
    // Read before remove_job(), after which the row may be gone. It also picks the message if the
    // removal is refused: a waiting job then has its deletion under way, while one in another
    // state has to be aborted first.
    const int state = queue.find(jobid)->status;
    if (state == FINALIZE_DELETE_JOB)
        tvk_status_msg(widget_, icon_get("dlg_info"),
                       lingo_get_string("finalize", "INFO: ktl delete job, nothing to remove."));
    else if (queue.remove_job(jobid))
        return;
    else if (state == FINALIZE_WAIT)
        tell_that_deletion_has_begun();
    else
        tvk_status_msg(
            widget_, icon_get("dlg_error"),
            lingo_get_string("finalize",
                             "ERROR: Can't remove finalize job.\nPlease abort finalize job before."));
}

// None when the operator has been told that its server does not answer, or when he has closed the window.
std::optional<bool> queue_view::exists(const std::string &path) {
    const ktl::weak<> alive = alive_;
    // The lambda holds its own copy of the path, so it does not depend on the caller's string if
    // the server keeps it waiting.
    const std::optional<bool> found = ktl::ask_beside_main_loop([=] { return tvk_exists(path); });
    // The main loop goes on during the question, so the window may have been closed. `status` must
    // not be touched before this test.
    if (!alive)
        return std::nullopt;
    if (!found)
        tvk_status_put(
            status, lingo_sym_get_str({{"PATH", path}}, "finalize", "The server of %PATH% does not answer."),
            TVK_STATUS_DISPLAY | TVK_STATUS_ERROR);
    return found;
}

void queue_view::show_log(const std::string &jobid) {
    std::string file = finalize_log_path(*queue.find(jobid));
    // The test is whether there was an answer, not what it was. A log that is missing still goes
    // to the viewer, while a silent server or a closed window ends it here.
    if (file.empty() || !exists(file)) // else the log viewer tells what is wrong
        return;
    // One log window at a time. The pointer is empty if the operator has closed the last one.
    if (log_window_)
        gtk_widget_destroy(log_window_.get());
    log_window_ = tvk_show_file(file, nullptr, TVK_SHOW_FILE_LOG);
}

void queue_view::open(const std::string &jobid) {
    int state = queue.find(jobid)->status;
    // Reached by a double click, since the Open control is greyed out for a failed job.
    if (state == FINALIZE_ERROR)
        return show_log(jobid);
    // Needed for the double click, which comes in any state.
    if (!(state & ended_with_files))
        return;
    // The marker has to fit the state, because the ticket is read from that marker's file. After
    // the test above, the last case can only be FINALIZE_FINALIZED_DELETED.
    finalize_marker marker = state == FINALIZE_READY      ? finalize_marker::ready
                             : state == FINALIZE_MODIFIED ? finalize_marker::modified
                                                          : finalize_marker::deleted2;
    std::optional<finalize_ticket_t> ticket = finalize_read_ticket(jobid, marker);
    std::string folder = ticket ? tvk_path_to_unix(ticket->image_path) : "";
    // A ticket that cannot be read, or one without a folder, is only logged. If exists() gives no
    // answer nothing is added here, since it has already told the operator or the window is gone.
    if (!ticket)
        LogPrint(1, "tvk_finalize_open_cb: error open >%s<\n", finalize_marker_path(jobid, marker).c_str());
    else if (folder.empty())
        LogPrint(1, "tvk_finalize_open_cb: error read >FinalizeJob.ImagePath<\n");
    else if (const std::optional<bool> is_there = exists(folder); !is_there)
        return;
    else if (!*is_there)
        tvk_status_msg(widget_, icon_get("dlg_error"),
                       lingo_get_string("finalize", "ERROR: path does not exist."));
    else
        show_folder(folder);
}

void queue_view::show_folder(const std::string &folder) {
    // Holds copies of the folder and the weak pointer, because it may run from the main loop long
    // after this method has returned.
    auto tell = [alive = alive_, folder] {
        if (alive)
            tvk_status_put(
                view_of(alive.get())->status,
                lingo_sym_get_str({{"PATH", folder}}, "finalize", "No file manager opens the folder %PATH%"),
                TVK_STATUS_DISPLAY | TVK_STATUS_ERROR);
    };
    // The "./" keeps a relative folder from being read as an option: "-old" is passed as "./-old".
    // If tvk_execute returns an error the message comes at once. Its callback posts the message to
    // the main thread instead.
    if (tvk_execute({"xdg-open", folder.starts_with('/') ? folder : "./" + folder},
                    [tell] { ktl::post_to_main_thread(tell); })
        != 0)
        tell();
}

} // namespace

static void tvk_finalize_init(TvkFinalize *self) {
    self->m.view = std::make_unique<queue_view>(GTK_WIDGET(self));
    auto end = [self] {
        // GTK can emit "destroy" more than once, and the view exists only the first time. KTL_ENV
        // may be gone already when the program ends.
        if (self->m.view && KTL_ENV)
            finalize_read_properties(GTK_WIDGET(self)); // another program may have changed them
        self->m.view.reset();
    };
    ktl::connect(self, "destroy", self, end, true);
}

GType tvk_finalize_get_type() {
    return ktl::widget_type<TvkFinalize, tvk_finalize_init>(GTK_TYPE_VBOX, "TvkFinalize");
}

GtkWidget *tvk_finalize_new() {
    return GTK_WIDGET(g_object_new(tvk_finalize_get_type(), nullptr));
}

void tvk_finalize_set_menu(GtkWidget *finalize, cstr menu_file) {
    view_of(finalize)->set_menu(menu_file);
}

void tvk_finalize_set_start_auto(GtkWidget *finalize, bool on) {
    // Only sets the flag. Jobs start with the next start_jobs(), from a tick or from
    // tvk_finalize_start_jobs.
    view_of(finalize)->queue.start_auto = on;
}

void tvk_finalize_set_shutdown(GtkWidget *finalize, int mode) {
    view_of(finalize)->set_after_queue(mode);
}

GtkWidget *tvk_finalize_get_status(GtkWidget *finalize) {
    return view_of(finalize)->status;
}

void tvk_finalize_on_news(GtkWidget *finalize, std::function<void(const finalize_row_t &job)> told) {
    // Replaces the listener set before. There is one at a time.
    view_of(finalize)->on_news = std::move(told);
}

std::vector<finalize_row_t> tvk_finalize_troubled(GtkWidget *finalize) {
    return view_of(finalize)->troubled();
}

void tvk_finalize_add_own_job(GtkWidget *finalize, cstr jobid) {
    // A set, so handing over the same job twice changes nothing.
    view_of(finalize)->own_jobs.insert(jobid.str());
}

bool tvk_finalize_works_on_own_jobs(GtkWidget *finalize) {
    // More than a question: the first call that finds a path missing makes the queue try again,
    // and later ones report it.
    return view_of(finalize)->works_on_own_jobs();
}

std::string tvk_finalize_other_place(GtkWidget *finalize) {
    return view_of(finalize)->other_place();
}

void tvk_finalize_check_new_jobs(GtkWidget *finalize) {
    // Looks at once on the calling thread, without the question to the home that the timer sends
    // ahead.
    view_of(finalize)->look();
}

void tvk_finalize_start_jobs(GtkWidget *finalize) {
    // Does not look for new jobs first. Those come in through tvk_finalize_check_new_jobs or a
    // tick.
    view_of(finalize)->queue.start_jobs();
}
