/*
 * Shows the workstation's jobs in a dialog and lets the user open, edit, finalize, delete, locate
 * or convert them. Buttons, menu items and double clicks lead to act(), which checks the rights,
 * holds the update lock and hands the selected rows to delete_jobs(), locate(), convert() or
 * use_job(). The job worked on is remembered, so that the getters can still name it after the run.
 * Which buttons are shown and enabled follows from masks over the same bits: the caller's policy,
 * the user's rights and the state of the selected row. Showing the dialog fills the table by the
 * policy, so the policy belongs before the run; a timer then keeps rows and buttons up to date.
 */
#include "gui/jobs/job_browser.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "common/last_job.h"
#include "finalize/status.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_pages.h"
#include "gui/jobs/job_table.h"
#include "gui/queue/request.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-list/img_list.h"
#include "job/convert.h"
#include "job/job_definition.h"
#include "job/job_files.h"

#include <map>

struct TvkJobBrowser {
    // Has to stay the first member: GObject casts between the instance and its parent type rely on
    // both starting at the same address.
    TvkDialog parent;
    struct {
        std::uint32_t policy = 0;
        ktl::job_table table;
        std::map<std::uint32_t, GtkWidget *> buttons; // by their bit of the policy
        GtkWidget *status_line;
        // Cleared at the start of an action and set again by remember() once a job is taken up, so
        // after an action that came to nothing they can be empty.
        std::optional<std::string> job_file, job_capture_path;
        int page = JOB_PAGE_JOB;
        ktl::timer update_timer;
        bool update_lock = false; // an action waits for an answer: its rows must stay
    } m;
};

namespace {

using job = ktl::job_table::job;

// Short names for the public bits, so one value can be tested against policy, rights and job state
// alike. SHOW_ALL shares its bit with CLICK_SELECT: a policy that lets a double click open a job
// also shows the "Show all" button.
enum : std::uint32_t {
    CLOSE = TVK_JOB_BROWSER_BUTTON_CANCEL,
    OPEN = TVK_JOB_BROWSER_BUTTON_OPEN,
    EDIT = TVK_JOB_BROWSER_BUTTON_EDIT,
    FINALIZE = TVK_JOB_BROWSER_BUTTON_FINALIZE,
    FINALIZE_DELETE = TVK_JOB_BROWSER_BUTTON_FINALIZE_DELETE,
    DELETE = TVK_JOB_BROWSER_BUTTON_DELETE,
    CONVERT = TVK_JOB_BROWSER_BUTTON_CONVERT_500,
    LOCATE = TVK_JOB_BROWSER_BUTTON_SEARCH_CAPTURE,
    SHOW_ALL = TVK_JOB_BROWSER_CLICK_SELECT,

    // Also the mark of a job in an ordinary state: possible_actions() compares with exactly this
    // set to decide whether the queue's state matters.
    JOB_ACTIONS = OPEN | EDIT | FINALIZE | FINALIZE_DELETE | DELETE,
    REPAIRS = CONVERT | LOCATE
};

// The states in which the queue has a job, or has deleted it.
constexpr int out_of_hand = FINALIZE_RUNNING | FINALIZE_PAUSE | FINALIZE_DELETED;

constexpr lingo_text show_all_label = lingo_text("job-browser", "Show _all");

// The dialog's buttons in the order in which they are added. The click handlers keep references to
// these entries, which works because the array has static storage.
constexpr struct {
    std::uint32_t action;
    lingo_text label, tooltip;
    const char *log;
} buttons[] = {
    {OPEN, lingo_text("job-browser", "_Open"), lingo_text("job-browser", "Open job"),
     "open_cb: exit = TVK_JOB_BROWSER_BUTTON_OPEN"},
    {SHOW_ALL, show_all_label, lingo_text("job-browser", "Show all jobs/Show finalized jobs"), "show_all_cb"},
    {EDIT, lingo_text("job-browser", "_Edit"), lingo_text("job-browser", "Edit job"),
     "edit_cb: exit = TVK_JOB_BROWSER_BUTTON_EDIT"},
    {CONVERT, lingo_text("job-browser", "Co_nvert"),
     lingo_text("job-browser", "Convert old KTL job to KTL 5"),
     "convert_500_cb: exit = TVK_JOB_BROWSER_BUTTON_CONVERT_500"},
    {LOCATE, lingo_text("job-browser", "_Locate"), lingo_text("job-browser", "Locate capture directory"),
     "locate_cb: exit = TVK_JOB_BROWSER_BUTTON_SEARCH_CAPTURE"},
    {FINALIZE, lingo_text("job-browser", "_Finalize"), lingo_text("job-browser", "Finalize job"),
     "finalize_cb: exit = TVK_JOB_BROWSER_BUTTON_FINALIZE"},
    {FINALIZE_DELETE, lingo_text("job-browser", "_Finalize/Delete"),
     lingo_text("job-browser", "Finalize and delete job"),
     "finalize_delete_cb: exit = TVK_JOB_BROWSER_BUTTON_FINALIZE_DELETE"},
    {DELETE, lingo_text("job-browser", "_Delete"), lingo_text("job-browser", "Delete job"),
     "delete_cb: exit = TVK_JOB_BROWSER_BUTTON_DELETE"},
    {CLOSE, lingo_text("job-browser", "_Close"), lingo_text("job-browser", "Close this window"),
     "cancel_cb: exit = JOB_BROWSER_EXIT_CANCEL"}};

// One without a text is a separator, which is there for the sake of those actions.
constexpr std::pair<std::uint32_t, lingo_text> menu_items[] = {
    {OPEN, lingo_text("job-browser", "Open")},
    {EDIT, lingo_text("job-browser", "Edit")},
    {FINALIZE, lingo_text("job-browser", "Finalize")},
    {FINALIZE_DELETE | DELETE, {}},
    {FINALIZE_DELETE, lingo_text("job-browser", "Finalize and delete")},
    {DELETE, lingo_text("job-browser", "Delete")},
    {REPAIRS, {}},
    {CONVERT, lingo_text("job-browser", "Convert")},
    {LOCATE, lingo_text("job-browser", "Locate")}};

TvkJobBrowser *browser(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_job_browser_get_type(), TvkJobBrowser);
}

// Worked out anew on each call, so a change of modes counts from the next click or refresh.
// Opening and the repairs need no mode. FINALIZE_DELETE goes with the right to delete, not with
// the one to finalize.
std::uint32_t rights() {
    std::uint32_t allowed = OPEN | REPAIRS;
    if (modes_check("signal-ktl-job-edit"))
        allowed |= EDIT;
    if (modes_check("Finalize") && modes_may_send("signal-ktl-finalize"))
        allowed |= FINALIZE;
    if (modes_check("DeleteJob") && modes_may_send("signal-ktl-job-browser-delete"))
        allowed |= FINALIZE_DELETE | DELETE;
    return allowed;
}

// What can be done with a job in this state, unless the queue has it.
std::uint32_t actions_for(const job &chosen) {
    switch (chosen.status) {
    case JOB_STATUS_NEEDS_CONVERT:
        return CONVERT;
    case JOB_STATUS_NOT_FOUND:
        return DELETE | LOCATE;
    case JOB_STATUS_NEWER:
    case JOB_STATUS_NO_JOB_DIR:
        return DELETE;
    default:
        return JOB_ACTIONS;
    }
}

// What the present selection allows this user. No row gives 0 and several rows give at most
// DELETE, whatever their states; delete_jobs() then passes over those that cannot be deleted.
std::uint32_t possible_actions(TvkJobBrowser *self) {
    std::vector<job *> chosen = self->m.table.selected();
    if (chosen.size() != 1)
        return chosen.empty() ? 0 : DELETE & rights();
    std::uint32_t actions = actions_for(*chosen[0]);
    // Only ordinary jobs are held back by the queue's state here. A job that needs converting or
    // locating keeps its repair button even if a finalize bit is set in its row.
    if (actions == JOB_ACTIONS && chosen[0]->finalize_status & out_of_hand)
        return 0;
    return actions & rights();
}

// Matches visibility and sensitivity of the buttons to policy, rights and selection. It is also
// called after actions that have waited for an answer, during which the dialog may have been
// destroyed, hence the early return.
void update_buttons(TvkJobBrowser *self) {
    auto &m = self->m;
    if (self->parent.m.destroyed)
        return;
    const std::uint32_t allowed = rights();
    // The repairs ignore the policy and appear only for a job that needs them. With policy 0x1bf
    // and a row that needs converting, possible is 0x80, so shown is 0x3f | 0x80 = 0xbf: "Convert"
    // is there and "Locate" is not.
    std::uint32_t possible = possible_actions(self), shown = (m.policy & ~REPAIRS) | (possible & REPAIRS);
    if (m.policy & TVK_JOB_BROWSER_MULTIPLE)
        shown &= CLOSE | DELETE | SHOW_ALL;
    for (auto [action, button] : m.buttons) {
        ktl::set_shown(button, shown & action);
        // CLOSE and SHOW_ALL are added to both masks because neither rights() nor actions_for()
        // ever contains them; without that they would be disabled all the time.
        modes_set_sensitive(button, ((possible | CLOSE | SHOW_ALL) & action) != 0,
                            ((allowed | CLOSE | SHOW_ALL) & action) != 0);
    }
}

void remember(TvkJobBrowser *self, const job &chosen) {
    self->m.job_file = chosen.job_file;
    self->m.job_capture_path = cstr(chosen.capture_path).not_empty();
}

// Ends the run as if "Edit" had been chosen, with the page at which the job window is to open. The
// caller must have remembered the job before.
void end_with_edit(TvkJobBrowser *self, int page) {
    self->m.page = page;
    tvk_dialog_quit(&self->parent, EDIT);
}

// Asks the queue itself, since the row may be a second old.
bool is_at_hand(TvkJobBrowser *self, const job &chosen) {
    // Besides answering, this remembers the job when it is free, so callers need no remember() of
    // their own. The status is a set of bits: any bit of out_of_hand refuses the job, while the
    // text about deletion needs exactly FINALIZE_DELETED.
    int status = finalize_get_status(chosen.job_id);
    if (status & out_of_hand)
        tvk_status_msg(GTK_WIDGET(self), icon_get("dlg_info"),
                       status == FINALIZE_DELETED
                           ? lingo_get_string("job-browser", "INFO: Job is deleted")
                           : lingo_get_string("job-browser", "INFO: Finalize is running"));
    else
        remember(self, chosen);
    return !(status & out_of_hand);
}

// The script of an older version's job, for somebody who may not see the job window, which else makes it.
bool renew_script(TvkJobBrowser *self, const job &older) {
    // Held in a local until the return, so that the script is generated under the lock.
    const std::unique_ptr<tvk_lock_t> lock = img_list_lock(older.capture_path);
    if (lock->error == LOCK_ERR_LOCKED)
        return !ktl::job_error(GTK_WIDGET(self),
                               lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    const std::optional<std::string> dir = ktl_cfg_gen_job_files_path(older.capture_path);
    return dir && job_definition_generate(dir) == 0;
}

// Opens, edits or finalizes one job. Opening and editing end the run and leave the work to the
// caller; finalizing is requested from here, and the dialog stays open if the request succeeds.
void use_job(TvkJobBrowser *self, const job &chosen, std::uint32_t action) {
    if (!is_at_hand(self, chosen))
        return;
    finalize_mark_modified(chosen.job_id);
    GtkWidget *window = GTK_WIDGET(self);
    if (chosen.status == JOB_STATUS_OLDER) {
        if (tvk_status_yes_no(
                window, icon_get("dlg_ask"),
                lingo_get_string("job-browser", "Created with an older KTL Version. - Convert?"))
            != TVK_ANSWER_YES)
            return;
        // Whoever may edit is sent to the job window whatever the action was, so "Finalize" on an
        // older job ends the run with EDIT. Only without that right is the script renewed here and
        // the chosen action carried on.
        if (rights() & EDIT)
            return end_with_edit(self, JOB_PAGE_JOB);
        if (!renew_script(self, chosen))
            return;
    }
    // The bit itself is the response, 2 for OPEN and 4 for EDIT, neither of which can be taken for
    // JOB_BROWSER_EXIT_CANCEL, which is 1.
    if (action == OPEN || action == EDIT)
        return tvk_dialog_quit(&self->parent, int(action));
    const int result = action == FINALIZE ? tvk_finalize_job(window, chosen.job_file, 0, false)
                                          : tvk_finalize_delete_job(window, chosen.job_file, 0);
    // A request that went through clears the last opened job. Any other result leads a user with
    // the edit right to the image names page; without that right this happens only for
    // FINALIZE_REQUEST_EDIT and if the job may be created by signal.
    if (result == FINALIZE_REQUEST_OK)
        ktl::set_last_job(ktl::last_opened, "");
    else if (rights() & EDIT || (result == FINALIZE_REQUEST_EDIT && modes_may_send("signal-ktl-job-create")))
        end_with_edit(self, JOB_PAGE_IMAGE_NAMES);
}

// Deletes those of the selected jobs whose state allows it and which the queue does not have. The
// paths are copied first, and one request is made for all of them.
void delete_jobs(TvkJobBrowser *self, const std::vector<job *> &jobs) {
    std::vector<std::string> at_hand;
    // is_at_hand() may put up a message for each refused job, and the dialog can be destroyed
    // while one is open. The destroyed flag is therefore tested before each job and once more
    // after the loop.
    for (const job *chosen : jobs)
        if (actions_for(*chosen) & DELETE && !self->parent.m.destroyed && is_at_hand(self, *chosen))
            at_hand.push_back(chosen->job_file);
    if (at_hand.empty() || self->parent.m.destroyed)
        return;
    if (tvk_delete_jobs(GTK_WIDGET(self), at_hand) == FINALIZE_REQUEST_OK)
        ktl::set_last_job(ktl::last_opened, "");
    finalize_mark_modified(ktl_job_split_job_id(at_hand[0])); // after a No, too
}

// Lets the user point out the folder of a job whose files were not found, and replaces its row
// when the folder passes. The tests run in order and the first failure is the one reported: name,
// contents, lock, then the relocation itself.
void locate(TvkJobBrowser *self, job &lost) {
    GtkWidget *window = GTK_WIDGET(self);
    remember(self, lost);
    std::string title = ktl::format("%s (%s)", lingo_get_string("job-browser", "Search Capture Directory"),
                                    lost.job_id.c_str());
    std::optional<std::string> folder = dir_sel(window, title, lost.capture_path);
    if (!folder)
        return;
    // The last part of the chosen path must equal the job id: for a job "1234", a folder
    // "/data/1234" goes on to the next test and "/data/1234/images" does not.
    std::string name = tvk_split_file_part(folder).value_or("");
    if (name != lost.job_id) {
        LogPrint(1, "locate_cb: ERROR job_id doesn't match >%s:%s<\n", name.c_str(), lost.job_id.c_str());
        ktl::job_error(window, lingo_get_string("job-browser", "ERROR:Job id doesn't match"));
    } else if (int fault = ktl_check_job_files(folder)) {
        // Such as the folder of its finalized images, which would then be deleted with the job.
        bool is_denied = fault == JOB_CHECK_CAPTURE_DIR_DENIED || fault == JOB_CHECK_JOB_DIR_DENIED
                         || fault == JOB_CHECK_DIR_INFO_DENIED;
        ktl::job_error(window,
                       is_denied ? lingo_get_string("job-browser", "Permission denied")
                                 : lingo_get_string("job-browser", "ERROR: This is not the folder of a job"));
    } else if (img_list_lock(folder)->error == LOCK_ERR_LOCKED) {
        // The lock object was a temporary of the condition, so it is already gone here and also
        // when job_relocate() runs in the next branch.
        ktl::job_error(window, lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    } else if (std::optional<job_summary_t> found = job_relocate(lost.job_file, tvk_path_to_unix(folder))) {
        self->m.table.replace(lost, std::move(*found));
    } else {
        ktl::job_error(window, lingo_get_string("job-browser", "ERROR: Open job file"));
    }
}

// Converts a job and goes on with the new file. With the edit right the run ends with EDIT;
// without it the table is read again, after which `old` must not be used, as it refers to a row of
// that table.
void convert(TvkJobBrowser *self, const job &old) {
    remember(self, old);
    if (convert_job(old.job_file) == 0) {
        // Replaces the name that remember() stored, so that the caller gets the converted file:
        // "a.old" becomes "a.ktl-job". The capture path stays the same.
        self->m.job_file = tvk_del_file_ext(old.job_file) + ".ktl-job";
        if (rights() & EDIT)
            tvk_dialog_quit(&self->parent, EDIT);
        else
            self->m.table.read(false);
        return;
    }
    dbg_printf("ERROR: convert job file >%s<\n", old.job_file.c_str());
    tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line), STATUS_LINE_ERROR,
                             lingo_get_string("job-browser", "ERROR: convert job file"));
}

// The label names what the next click will show, not what is shown now.
void toggle_show_all(TvkJobBrowser *self) {
    auto &m = self->m;
    m.table.show_all(!m.table.shows_all());
    gtk_button_set_label(GTK_BUTTON(m.buttons[SHOW_ALL]),
                         m.table.shows_all() ? lingo_get_string("job-browser", "Show _finalized")
                                             : show_all_label.str());
}

// The single way into every action, also for double clicks, which bypass the sensitivity of the
// buttons. CLOSE and SHOW_ALL are dealt with first because they are no part of rights() and would
// be refused below.
void act(TvkJobBrowser *self, std::uint32_t action) {
    auto &m = self->m;
    if (action == CLOSE)
        return tvk_dialog_cancel(&self->parent);
    if (action == SHOW_ALL)
        return toggle_show_all(self);
    LogPrint(1, "select_edit_finalize_delete: ret = %d\n", int(action));
    m.job_file = m.job_capture_path = std::nullopt;
    std::vector<job *> chosen = m.table.selected();
    // The rights are tested first, so a refused action does not take the lock. The exchange sets
    // the lock and tells whether it was already held, which turns away a second action while the
    // first still waits for an answer.
    if (!(action & rights()) || std::exchange(m.update_lock, true))
        return;
    if (action == DELETE) {
        // Only deletion takes several rows. The other actions need exactly one, and its state must
        // offer them: a double click with OPEN (0x2) on a row that needs converting (0x80) gives 0
        // and does nothing.
        delete_jobs(self, chosen);
    } else if (chosen.size() == 1 && action & actions_for(*chosen[0])) {
        if (action == LOCATE)
            locate(self, *chosen[0]);
        else if (action == CONVERT)
            convert(self, *chosen[0]);
        else
            use_job(self, *chosen[0], action);
    }
    // Released before the table is updated, as the chosen rows are no longer used from here on. A
    // dialog that the action has hidden is not updated.
    m.update_lock = false;
    if (gtk_widget_get_visible(GTK_WIDGET(self)))
        m.table.update();
    update_buttons(self);
}

// Builds the buttons and the context menu from the two tables. A menu item clicks its button
// instead of calling act(), so both take the same path and write the same log line.
void add_buttons(TvkJobBrowser *self) {
    auto &m = self->m;
    for (const auto &button : buttons)
        m.buttons[button.action] = tvk_dialog_add_button(&self->parent, nullptr, button.label.str(),
                                                         button.tooltip.str(), [self, &button] {
                                                             LogPrint(1, "%s\n", button.log);
                                                             act(self, button.action);
                                                         });
    std::vector<ktl::list_view::menu_item> menu;
    for (auto [action, label] : menu_items) {
        // Says whether an item is offered: repairs by the selected job, the others by the policy.
        // A separator carries the bits of its group and is offered as long as one of them is.
        auto offered = [self, bits = action] {
            return (bits & REPAIRS ? possible_actions(self) : self->m.policy) & bits;
        };
        // Separators are recognized by finding no button: their bits are combined, such as 0x30 or
        // 0x180, while each button is filed under a single bit.
        if (auto found = m.buttons.find(action); found != m.buttons.end())
            menu.push_back({label.str(), found->second,
                            [button = found->second] { gtk_button_clicked(GTK_BUTTON(button)); }, offered});
        else
            menu.push_back({.offered = offered});
    }
    m.table.list.set_menu(std::move(menu));
}

// Runs on every "show". Multiple selection is decided here, so setting TVK_JOB_BROWSER_MULTIPLE on
// a dialog already on screen changes its buttons but not its list.
void fill(TvkJobBrowser *self) {
    auto &m = self->m;
    if (m.policy & TVK_JOB_BROWSER_MULTIPLE)
        m.table.list.allow_several();
    m.table.read(m.policy & TVK_JOB_BROWSER_MULTIPLE);
    m.table.list.grab_focus();
    update_buttons(self);
}

} // namespace

static void tvk_job_browser_init(TvkJobBrowser *self) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("job-browser", "Job Browser"));
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    GtkWidget *area = tvk_dialog_get_user_area(dialog), *list = m.table.create(self);
    gtk_widget_set_size_request(list, 1160, 300); // up to the finalize state
    m.status_line = tvk_status_line_new();
    gtk_box_set_homogeneous(GTK_BOX(area), FALSE);
    ktl::pack(area, {ktl::grow(list), m.status_line});
    add_buttons(self);
    gtk_widget_show_all(area);

    m.table.list.on_selection([self] { update_buttons(self); });
    // Without one of the CLICK bits a double click does nothing; with both, editing wins.
    m.table.list.on_activation([self] {
        if (self->m.policy & (TVK_JOB_BROWSER_CLICK_EDIT | TVK_JOB_BROWSER_CLICK_SELECT))
            act(self, self->m.policy & TVK_JOB_BROWSER_CLICK_EDIT ? EDIT : OPEN);
    });
    ktl::connect(self, "show", self, [self] { fill(self); });
    // The timer's callback uses the dialog, so it must not fire once the dialog is destroyed.
    ktl::connect(self, "destroy", nullptr, [&m] { m.update_timer.stop(); });
    // Twice a second, but not while an action holds references to rows or the dialog is hidden.
    // Returning true keeps the timer going through those pauses.
    m.update_timer.start(500, [self] {
        if (!self->m.update_lock && gtk_widget_get_visible(GTK_WIDGET(self)) && self->m.table.poll())
            update_buttons(self);
        return true;
    });
}

GType tvk_job_browser_get_type() {
    return ktl::widget_type<TvkJobBrowser, tvk_job_browser_init>(TVK_TYPE_DIALOG, "TvkJobBrowser");
}

GtkWidget *tvk_job_browser_new() {
    return GTK_WIDGET(g_object_new(tvk_job_browser_get_type(), nullptr));
}

void tvk_job_browser_set_policy(GtkWidget *widget, std::uint32_t policy) {
    browser(widget)->m.policy |= policy;
    update_buttons(browser(widget));
}

// Leaves the buttons as they are until the next update.
void tvk_job_browser_clr_policy(GtkWidget *widget, std::uint32_t policy) {
    browser(widget)->m.policy &= ~policy;
}

void tvk_job_browser_set_page(GtkWidget *widget, int page) {
    browser(widget)->m.page = page;
}

int tvk_job_browser_get_page(GtkWidget *widget) {
    return browser(widget)->m.page;
}

std::optional<std::string> tvk_job_browser_get_job_file(GtkWidget *widget) {
    return browser(widget)->m.job_file;
}

std::optional<std::string> tvk_job_browser_get_job_capture_path(GtkWidget *widget) {
    return browser(widget)->m.job_capture_path;
}

// Policy and page are set before the run because showing the dialog fills it. On cancel the job
// file is left out even if a job was remembered, for instance by a finalize request made before
// closing.
ktl::job_choice ktl::choose_job(GtkWidget *parent, std::uint32_t policy, int page) {
    scoped_dialog dialog(tvk_job_browser_new());
    tvk_job_browser_set_policy(dialog.get(), policy);
    tvk_job_browser_set_page(dialog.get(), page);
    int response = dialog.run(parent);
    return {response,
            response == JOB_BROWSER_EXIT_CANCEL ? std::nullopt : tvk_job_browser_get_job_file(dialog.get()),
            tvk_job_browser_get_page(dialog.get())};
}
