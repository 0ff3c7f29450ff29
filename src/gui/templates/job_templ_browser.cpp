/*
 * Lists the job templates and lets the operator choose, remove, restore or mark them. Showing the
 * dialog fills the list, and choose copies the selected row into the fields that the getters read
 * before it ends the dialog. Each template's row carries the folder state found when it was read,
 * and remove deletes nothing when the disk says otherwise. A removed template survives as a copy
 * in a work folder, from which undo brings it back under a new id. Changed marks are written by
 * store_changes, which the Save button and the destruction of the dialog both reach.
 */
#include "gui/templates/job_templ_browser.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/templates/folder_browser.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "job/job_work.h"

#include <ctime>

struct TvkJobTemplBrowser {
    TvkDialog parent;
    struct {
        int mode = JOB_TEMPL_BROWSER_CHOOSE;
        ktl::list_view list;
        GtkWidget *select_button, *delete_button, *undo_button, *save_button;
        // The id has two uses: at first it names the row to select, and choose replaces it with
        // the chosen one. Path and name stay empty until then.
        std::string templ_path, templ_name, templ_id;
        bool list_changed;        // templates came or went
        ktl::work_folder removed; // the last template, for "Undo"
        // Its former id, which undo looks for in the settings and in templ_id.
        std::string removed_id;
    } m;
};

namespace {

using row_t = ktl::list_view::row;

// COLUMNS is the number of columns the list is created with, so it has to stay last.
enum {
    COL_JOB_TEMPL_NAME,
    COL_SHORT_INFO,
    COL_CREAT_TIME,
    COL_JOB_TEMPL_PATH, // empty, as the id is, for a folder that holds no template
    COL_JOB_TEMPL_ID,
    COL_JOB_QUICK_SELECT,
    COL_JOB_QUICK_SELECT_ORG, // as it was read
    COL_FOLDER_STATE,         // what the operator sees is of this one
    COLUMNS
};

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_job_templ_browser_get_type(), TvkJobTemplBrowser)->m;
}

// The buffer is read only up to the length strftime gives, for example 16 for "2024-03-05 09:07".
// When the time cannot be converted the length is 0, and the uninitialised buffer is not read.
std::string date_text(std::time_t time) {
    std::tm local{};
    char text[32];
    return {text,
            ::localtime_r(&time, &local) ? std::strftime(text, sizeof text, "%Y-%m-%d %H:%M", &local) : 0};
}

void add_template(TvkJobTemplBrowser *self, const std::string &id) {
    ktl::list_view &list = self->m.list;
    std::string path = gen_path({KTL_ENV->path_job_templates, id});
    // The state is taken before the files are read. If somebody saves in between, the row holds
    // the older state and a later comparison notices; in the other order that save would go
    // unseen.
    const std::string state_read = ktl::folder_state(path);
    std::shared_ptr<ktl_cfg_t> job = ktl::read_folder_file(path, "job");
    // The row shows the folder's name, but has neither path nor id, so selected_template refuses
    // it and it can be neither chosen nor removed.
    if (!job) {
        list.append({{COL_JOB_TEMPL_NAME, id},
                     {COL_SHORT_INFO, lingo_get_string("job-browser", "ERROR: Empty template directory")}});
        return;
    }
    // A template without this key counts as an ordinary one, since the fallback is 0.
    if (self->m.mode != JOB_TEMPL_BROWSER_CHOOSE && ktl_cfg_id_get_int(&job->item, "Job.DefaultTemplate", 0))
        return;
    // A job file without a creation time shows the present time.
    row_t row =
        list.append({{COL_JOB_TEMPL_NAME, ktl_cfg_id_get_str(&job->item, cfg_key::job_template_name, "")},
                     {COL_SHORT_INFO, ktl_cfg_id_get_str(&job->item, cfg_key::job_info, "")},
                     {COL_CREAT_TIME,
                      date_text(ktl_cfg_id_get_int(&job->item, cfg_key::job_created, std::time(nullptr)))},
                     {COL_JOB_TEMPL_PATH, path},
                     {COL_JOB_TEMPL_ID, id},
                     {COL_FOLDER_STATE, state_read}});
    std::shared_ptr<ktl_cfg_t> local = ktl::read_folder_file(path, "job-local");
    // Both columns start with the same value, so that a later difference means the operator has
    // changed the mark. Without the file, or without the key in it, the template is marked.
    for (int column : {COL_JOB_QUICK_SELECT, COL_JOB_QUICK_SELECT_ORG})
        list.set_flag(row, column,
                      !local || ktl_cfg_id_get_int(&local->item, "JobLocal.QuickSelectCombo", 1));
}

void fill(TvkJobTemplBrowser *self) {
    auto &m = self->m;
    if (!m.list.rows().empty()) // shown again: the marks are not stored yet
        return;
    for (const std::string &id : ktl::folders_in(KTL_ENV->path_job_templates))
        add_template(self, id);
    // Folders without a template have rows with an empty id, which an empty templ_id could match.
    // The test for an empty one keeps such a row from being selected.
    if (std::optional<row_t> row = m.list.find(COL_JOB_TEMPL_ID, m.templ_id); row && !m.templ_id.empty())
        m.list.select(*row);
}

// None both when nothing is selected and when the row is that of a folder without a template, so
// callers may rely on a path and an id.
std::optional<row_t> selected_template(TvkJobTemplBrowser *self) {
    std::optional<row_t> row = self->m.list.first_selected();
    return row && !self->m.list.text(*row, COL_JOB_TEMPL_PATH).empty() ? row : std::nullopt;
}

// In save mode the Save button takes the part of Select and follows the selection. In the other
// modes the selection leaves Save alone, which then waits for a changed mark.
void follow_selection(TvkJobTemplBrowser *self) {
    auto &m = self->m;
    bool has_one = selected_template(self).has_value();
    gtk_widget_set_sensitive(m.delete_button, has_one);
    gtk_widget_set_sensitive(m.mode == JOB_TEMPL_BROWSER_SAVE ? m.save_button : m.select_button, has_one);
}

void choose(TvkJobTemplBrowser *self) {
    auto &m = self->m;
    if (std::optional<row_t> row = selected_template(self)) {
        // The folder may have gone since the list was filled. The operator has been told by then,
        // so the row is dropped and the dialog stays open for another choice.
        if (!ktl::has_template(GTK_WIDGET(self), m.list.text(*row, COL_JOB_TEMPL_ID)))
            return m.list.remove(*row);
        m.templ_path = m.list.text(*row, COL_JOB_TEMPL_PATH);
        m.templ_name = m.list.text(*row, COL_JOB_TEMPL_NAME);
        m.templ_id = m.list.text(*row, COL_JOB_TEMPL_ID);
        tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
    }
}

// Stores the marks that were changed, and tells the combos that offer templates.
void store_changes(TvkJobTemplBrowser *self) {
    ktl::list_view &list = self->m.list;
    // Taking the flag and resetting it at once keeps a removal from being announced twice, first
    // by Save and again at the destruction.
    bool changed = std::exchange(self->m.list_changed, false);
    for (row_t row : list.rows()) {
        std::string path = list.text(row, COL_JOB_TEMPL_PATH);
        bool is_marked = list.flag(row, COL_JOB_QUICK_SELECT);
        // Read before the mark is written, because the writing can itself change the folder's
        // state.
        const std::string found = path.empty() ? "" : ktl::folder_state(path);
        const bool is_as_seen = found == list.text(row, COL_FOLDER_STATE);
        // A template that has gone is skipped, and so is one whose mark equals what was read. If
        // the write fails, the original mark stays as it was, so a later call tries again.
        if (!found.empty() && is_marked != list.flag(row, COL_JOB_QUICK_SELECT_ORG)
            && tvk_job_update_job_file_quick_select(path, "job-local", is_marked) == 0) {
            list.set_flag(row, COL_JOB_QUICK_SELECT_ORG, is_marked);
            // The row takes the state after our own write only if it was up to date before.
            // Otherwise somebody else's change would pass for seen, and remove would delete it
            // without notice.
            if (is_as_seen)
                list.set(row, COL_FOLDER_STATE, ktl::folder_state(path));
            changed = true;
        }
    }
    // One signal is enough for all rows together.
    if (changed)
        ktl_script_signal_send("signal-script-templ-list-changed");
}

// In save mode the button chooses the template to save into and ends the dialog. In the others it
// stores the marks, and stays insensitive until the next one is toggled.
void save(TvkJobTemplBrowser *self) {
    if (self->m.mode == JOB_TEMPL_BROWSER_SAVE)
        return choose(self);
    gtk_widget_set_sensitive(self->m.save_button, FALSE);
    store_changes(self);
}

void remove(TvkJobTemplBrowser *self) {
    auto &m = self->m;
    int answer = tvk_status_yes_no(GTK_WIDGET(self), icon_get("dlg_ask"),
                                   lingo_get_string("job-template-browser", "Remove job template?"));
    // Looked up after the question, so it is the row selected when the answer comes.
    std::optional<row_t> row = selected_template(self);
    if (answer != TVK_ANSWER_YES || !row)
        return;
    std::string path = m.list.text(*row, COL_JOB_TEMPL_PATH), id = m.list.text(*row, COL_JOB_TEMPL_ID);
    // What the operator agreed to remove is not what is on the disk. The row is read anew, or just
    // dropped if the folder has gone, so a second attempt is judged by the new state.
    if (const std::string found = ktl::folder_state(path); found != m.list.text(*row, COL_FOLDER_STATE)) {
        m.list.remove(*row);
        if (!found.empty())
            add_template(self, id);
        tvk_status_msg(GTK_WIDGET(self), icon_get("dlg_info"),
                       lingo_get_string("job-template-browser",
                                        "Not removed: somebody else has changed this template meanwhile."));
        return;
    }
    m.removed_id = id;
    // The copy comes first, and the folder is deleted only after it succeeded. If the copy fails,
    // the template stays and Undo is insensitive; if only the deletion fails, the row stays and
    // Undo is possible. There is one work folder, so just the last removal can be undone.
    bool is_kept = m.removed.clear() && copy_dir(path, m.removed.path(), 0) == 0;
    gtk_widget_set_sensitive(m.undo_button, is_kept);
    if (!is_kept || del_dir(path) != 0)
        return tvk_error_box(self, lingo_get_string("job-template-browser", "ERROR: remove job template"));
    m.list.remove(*row);
    m.list_changed = true;
}

// Restores the copy under a new id and then makes its files agree with it. The row is added after
// the files are right, so that it shows their final content and state.
void undo(TvkJobTemplBrowser *self) {
    std::string id, path;
    // Ids are drawn until one has no folder yet, so no existing template is overwritten.
    do {
        id = tvk_ktl_create_job_id();
        path = gen_path({KTL_ENV->path_job_templates, id});
    } while (tvk_exists(path));
    if (!ktl::replace_folder(self->m.removed.path(), path))
        return tvk_error_box(self, lingo_get_string("job-template-browser", "ERROR: restore job template"));

    // Its files know it by its id.
    std::shared_ptr<ktl_cfg_t> job = ktl::read_folder_file(path, "job");
    // The id to be replaced is the one the job file itself holds; it is empty if that file cannot
    // be read.
    std::string previous_id = job ? ktl_cfg_id_get_str(&job->item, cfg_key::job_template_id, "") : "";
    if (tvk_job_adapt_templ_files(path, previous_id, id, [](ktl_cfg_t &) {}) != 0
        || ktl::update_definition_file(
               path, "job", lingo_get_string("job", "ERROR: open job file"),
               [&id](ktl_cfg_handle_t root) { ktl_cfg_id_set_str(root, cfg_key::job_template_id, id); })
               != 0) {
        // A template whose files still name another id must not stay in the list's folder, so the
        // restored folder is deleted again.
        del_dir(path);
        return;
    }
    // The next jobs are to be made with it again.
    const std::string &removed_id = self->m.removed_id;
    // The setting named the id that went with the removal, so it is moved to the new one. A failed
    // write is only logged, since the template itself is restored.
    if (ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default") == removed_id) {
        ktl_env_cfg_set_str(nullptr, cfg_key::last_template_id, id);
        if (ktl_env_cfg_write(nullptr) != 0)
            LogPrint(1, "tvk_job_templ_browser_undo: WARNING write settings\n");
    }
    // Without this the getter could return an id whose folder no longer exists.
    if (self->m.templ_id == removed_id)
        self->m.templ_id = id;
    add_template(self, id);
    self->m.list_changed = true;
    gtk_widget_set_sensitive(self->m.undo_button, FALSE);
}

} // namespace

static void tvk_job_templ_browser_init(TvkJobTemplBrowser *self) {
    auto &m = self->m;
    // Binds the action to this dialog. The buttons start insensitive, and the selection, a removal
    // or a changed mark wakes the one concerned.
    auto add_button = [self](cstr label, cstr tip, void (*action)(TvkJobTemplBrowser *)) {
        GtkWidget *button =
            tvk_dialog_add_button(&self->parent, nullptr, label, tip, std::bind_front(action, self));
        gtk_widget_set_sensitive(button, FALSE);
        return button;
    };
    m.select_button = ktl::set_up_folder_browser(&self->parent, m.list, COLUMNS, [self] { choose(self); });
    m.delete_button = add_button(lingo_get_string("job-browser", "_Remove"),
                                 lingo_get_string("job-browser", "Remove job template"), remove);
    m.undo_button = add_button(lingo_get_string("job-browser", "_Undo"),
                               lingo_get_string("job-browser", "Undo delete job template"), undo);
    m.save_button = add_button(lingo_get_string("job-browser", "_Save"),
                               lingo_get_string("job-browser", "Save changes"), save);
    ktl::add_browser_cancel_button(&self->parent,
                                   "tvk_job_templ_browser_cancel: exit = JOB_TEMPL_BROWSER_EXIT_CANCEL");

    m.list.add_text_column(lingo_get_string("job-templ-browser", "Job Template name"), COL_JOB_TEMPL_NAME);
    m.list.add_text_column(lingo_get_string("job-templ-browser", "Info"), COL_SHORT_INFO);
    m.list.add_text_column(lingo_get_string("job-templ-browser", "Create date"), COL_CREAT_TIME);
    // Toggling a mark writes nothing yet; it just makes Save sensitive.
    m.list.add_flag_column(lingo_get_string("file-list", "Quick select combo"), COL_JOB_QUICK_SELECT,
                           [&m](row_t) { gtk_widget_set_sensitive(m.save_button, TRUE); });
    // Remove is sensitive in every mode while a template is selected.
    m.list.set_menu(
        {{lingo_get_string("job-templ-browser", "Select"), m.delete_button, [self] { choose(self); }},
         {lingo_get_string("job-templ-browser", "Remove"), m.delete_button, [self] { remove(self); }},
         {lingo_get_string("job-templ-browser", "Undo"), m.undo_button, [self] { undo(self); }}});
    m.list.on_selection([self] { follow_selection(self); });

    tvk_job_templ_browser_set_mode(GTK_WIDGET(self), JOB_TEMPL_BROWSER_CHOOSE);
    ktl::connect(self, "show", self, [self] { fill(self); });
    ktl::connect(self, "destroy", self, [self] { store_changes(self); });
}

GType tvk_job_templ_browser_get_type() {
    return ktl::widget_type<TvkJobTemplBrowser, tvk_job_templ_browser_init>(TVK_TYPE_DIALOG,
                                                                            "TvkJobTemplBrowser");
}

bool ktl::has_template(GtkWidget *parent, cstr templ_id) {
    // An id that yields no path is treated like a folder that cannot be read.
    const std::optional<std::string> folder = job_template_path(templ_id);
    if (folder && check_file_exist_read(folder) == 0)
        return true;
    // Other values of the setting are left alone, as they name a different template.
    if (ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default") == templ_id)
        ktl_env_cfg_set_str(nullptr, cfg_key::last_template_id, "default");
    // Sent before the message, so that the combos are told first.
    ktl_script_signal_send("signal-script-templ-list-changed");
    tvk_status_msg_box(parent, TVK_STATUS_WARNING,
                       lingo_sym_get_str({{"TEMPLATE", templ_id.str()}}, "job-template-browser",
                                         "The template \"%TEMPLATE%\" is no longer there."));
    return false;
}

GtkWidget *tvk_job_templ_browser_new() {
    return GTK_WIDGET(g_object_new(tvk_job_templ_browser_get_type(), nullptr));
}

// The mode decides which templates add_template leaves out and which button follows the selection.
// Rows already in the list are not filtered again.
void tvk_job_templ_browser_set_mode(GtkWidget *widget, int mode) {
    state(widget).mode = mode;
    tvk_dialog_set_title(
        TVK_DIALOG(widget),
        mode == JOB_TEMPL_BROWSER_LOAD   ? lingo_get_string("job-templ-browser", "Load Job Template Settings")
        : mode == JOB_TEMPL_BROWSER_SAVE ? lingo_get_string("job-templ-browser", "Save Job Template Settings")
                                         : lingo_get_string("job-templ-browser", "Job Template Browser"));
}

void tvk_job_templ_browser_set_templ_id(GtkWidget *widget, cstr templ_id) {
    state(widget).templ_id = templ_id.str();
    // Only a given id marks the dialog as changed.
    if (!templ_id.none())
        tvk_dialog_set_changed(TVK_DIALOG(widget), true);
}

// An empty string, as before a choice, becomes none.
std::optional<std::string> tvk_job_templ_browser_get_templ_path(GtkWidget *widget) {
    return cstr(state(widget).templ_path).not_empty();
}

std::optional<std::string> tvk_job_templ_browser_get_templ_name(GtkWidget *widget) {
    return cstr(state(widget).templ_name).not_empty();
}

std::optional<std::string> tvk_job_templ_browser_get_templ_id(GtkWidget *widget) {
    return cstr(state(widget).templ_id).not_empty();
}
