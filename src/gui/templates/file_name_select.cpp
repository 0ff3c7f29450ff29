/*
 * A dialog that asks for the name, the info text and the job index under which a job template is
 * to be saved. Each change of the name runs check_name, which sets the status line and decides
 * whether Save can be pressed. save asks before an existing template is replaced and then only
 * ends the dialog; the file is written when the caller uses tvk_file_name_select_save_job_file,
 * which still reads the dialog's fields. The folder and the known states of its templates come
 * from the caller.
 */
#include "gui/templates/file_name_select.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/templates/job_usr_var.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "job/job_files.h"
#include "job/job_info.h"

#include <ctime>

struct TvkFileNameSelect {
    TvkDialog parent;
    struct {
        GtkWidget *name, *info_short, *usr_var, *select_button;
        GtkWidget *default_template; // null but for the maker
        TvkStatusLine *status;
        std::string path;
        ktl::folder_states seen;
    } m;
};

namespace {

// The first is compared with the whole mode, the second is a single bit. A mode of 8 may therefore
// replace a builtin template but gets no check button for the default template, while ~0 has both.
constexpr int FULL_MAKER_MODE = ~0, MAY_REPLACE_BUILTIN = 8;

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_file_name_select_get_type(), TvkFileNameSelect)->m;
}

bool exists_in(cstr folder, cstr name) {
    // Until a path is set the folder is empty, and then no name counts as existing.
    return !folder.empty() && g_file_test(gen_path({folder, name}).c_str(), G_FILE_TEST_EXISTS);
}

void check_name(GtkWidget *widget) {
    auto &m = state(widget);
    std::optional<std::string> name = tvk_file_name_select_get_name(widget);
    auto show = [&m](bool may_save, int level, cstr text) {
        gtk_widget_set_sensitive(m.select_button, may_save);
        tvk_status_line_set_text(m.status, level, text);
    };
    // The order matters: a name is put into a path only after it has passed as a template id, and
    // a builtin template goes before one in the target folder. An existing file gives just a
    // warning and leaves Save enabled, because save asks the operator about it.
    if (!name) {
        show(false, STATUS_LINE_NONE, "");
    } else if (!ktl::is_template_id(name) || ktl::is_reserved_template_id(name)) {
        show(false, STATUS_LINE_ERROR, lingo_get_string("file-name-select", "ERROR: Invalid name!"));
    } else if (exists_in(gen_path({KTL_ENV->path_ktl_root, "job-templates"}), name)) {
        // With this bit Save stays possible, though the line is still shown at the error level.
        bool is_maker = global_prop.tvk_mode & MAY_REPLACE_BUILTIN;
        if (is_maker)
            LogPrint(1, "TVK_MODE: on tvk_file_name_select_name_changed_event\n");
        show(is_maker, STATUS_LINE_ERROR, lingo_get_string("file-name-select", "INFO: Builtin template!"));
    } else if (exists_in(m.path, name)) {
        show(true, STATUS_LINE_WARNING, lingo_get_string("file-name-select", "WARNING: File exist!"));
    } else {
        show(true, STATUS_LINE_NONE, "");
    }
}

void save(GtkWidget *widget) {
    enum { CANCEL = 6, OVERWRITE = 8, BACK = 10 };
    LogPrint(1, "tvk_file_name_select: exit = EXIT_OK\n");
    const std::string name = tvk_file_name_select_get_name(widget).value_or(""),
                      path = gen_path({state(widget).path, name});
    int answer = OVERWRITE;
    // A reference into the dialog's own record, where a name not met before gets an empty entry.
    // What is stored through it outlasts this call, so after "Back" the next attempt compares with
    // the state that the operator was last asked about.
    std::string &seen = state(widget).seen[name], asked_about, found;
    // Again, when a colleague has saved that template meanwhile.
    while (answer == OVERWRITE && !(found = ktl::folder_state(path)).empty() && found != asked_about) {
        // An empty entry means that no earlier state is known, so there is nothing to compare and
        // the plain question is put. With state A on record and B found, the template has changed
        // since, and the operator is told so.
        const char *question =
            seen.empty() || seen == found
                ? lingo_get_string("file-name-select", "File exist!")
                : lingo_get_string("file-name-select", "Somebody else has saved this template meanwhile.");
        // Remembering the state ends the loop. After "Overwrite" it is read again: still B, and
        // the dialog ends with OK; now C, and the question comes once more. When nothing exists
        // under the name, the loop is not entered and the answer stays OVERWRITE.
        asked_about = seen = found;
        answer = tvk_status_ask(widget, icon_get("dlg_question"), question,
                                {{lingo_get_string("common", "Back"), BACK},
                                 {lingo_get_string("common", "Overwrite"), OVERWRITE},
                                 {lingo_get_string("common", "Cancel"), CANCEL}},
                                CANCEL);
    }
    // "Back" leaves the dialog open for another name. OK is reached only by an agreed overwrite or
    // a name that is still free.
    if (answer != BACK)
        tvk_dialog_quit(TVK_DIALOG(widget), answer == OVERWRITE ? TVK_DIALOG_OK : TVK_DIALOG_CANCEL);
}

} // namespace

static void tvk_file_name_select_init(TvkFileNameSelect *self) {
    auto &m = self->m;
    GtkWidget *widget = GTK_WIDGET(self);
    TvkDialog *dialog = &self->parent;
    GtkWidget *area = dialog->m.user_area;
    for (GtkWidget *box : {area, dialog->m.button_area})
        gtk_box_set_homogeneous(GTK_BOX(box), FALSE);

    ktl::pack(area, {ktl::label(lingo_get_string("file-name-select", "Template"), "heading")});
    m.name = tvk_dialog_add_entry(dialog, nullptr, lingo_get_string("file-name-select", "Name:")).field;
    m.info_short = tvk_dialog_add_entry(dialog, nullptr, lingo_get_string("file-name-select", "Info:")).field;
    gtk_widget_set_name(m.name, "name");
    gtk_widget_set_name(m.info_short, "info");
    if (global_prop.tvk_mode == FULL_MAKER_MODE)
        m.default_template =
            tvk_dialog_add_check_button(
                dialog, area, lingo_get_string("file-name-select", "Save as default template"), nullptr)
                .field;
    m.usr_var = tvk_job_usr_var_new();
    tvk_job_usr_var_set_label_entry_x(m.usr_var, dialog_get_label_x_size(), dialog_get_entry_x_size());
    m.status = TVK_STATUS_LINE(tvk_status_line_new());
    ktl::pack(area, {ktl::padded(ktl::label(lingo_get_string("job", "Job index"), "heading"), 0, 4),
                     m.usr_var, GTK_WIDGET(m.status)});

    m.select_button = tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Save"),
                                                    lingo_get_string("file-name-select", "Save file"),
                                                    [widget] { save(widget); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window"), [dialog] {
                              LogPrint(1, "tvk_file_name_cancel: exit = EXIT_CANCEL\n");
                              tvk_dialog_cancel(dialog);
                          });
    // Connected only now, because check_name also uses the Save button and the status line, which
    // must exist by then.
    ktl::connect(m.name, "changed", self, [widget] { check_name(widget); });
    ktl::connect(self, "show", self, [&m] { gtk_widget_grab_focus(m.name); });
    // The name is still empty here, so this makes Save insensitive from the start.
    check_name(widget);
}

GType tvk_file_name_select_get_type() {
    return ktl::widget_type<TvkFileNameSelect, tvk_file_name_select_init>(TVK_TYPE_DIALOG,
                                                                          "TvkFileNameSelect");
}

GtkWidget *tvk_file_name_select_new() {
    return GTK_WIDGET(g_object_new(tvk_file_name_select_get_type(), nullptr));
}

void tvk_file_name_select_set_path(GtkWidget *widget, cstr path) {
    state(widget).path = path.str();
    // Whether the name is taken depends on the folder, so a name entered earlier is judged again.
    check_name(widget);
}

void tvk_file_name_select_set_seen(GtkWidget *widget, const ktl::folder_states &seen) {
    // Keyed by template name. For a name that is missing here, save cannot tell that somebody else
    // has changed the template and only says that it exists.
    state(widget).seen = seen;
}

void tvk_file_name_select_set_title(GtkWidget *widget, cstr title) {
    tvk_dialog_set_title(TVK_DIALOG(widget), title);
}

void tvk_file_name_select_set_name(GtkWidget *widget, cstr name) {
    // GTK entries take only UTF-8. A new text makes the entry emit "changed", so check_name runs
    // without a call here.
    gtk_entry_set_text(GTK_ENTRY(state(widget).name), ktl::valid_utf8(name.view()).c_str());
}

void tvk_file_name_select_set_short_comment(GtkWidget *widget, cstr comment) {
    gtk_entry_set_text(GTK_ENTRY(state(widget).info_short), ktl::valid_utf8(comment.view()).c_str());
}

std::optional<std::string> tvk_file_name_select_get_name(GtkWidget *widget) {
    // Blanks around the name do not count, and a name of nothing but blanks is the same as none.
    // The info text below is not trimmed.
    return cstr(tvk_str_trim(gtk_entry_get_text(GTK_ENTRY(state(widget).name)))).not_empty();
}

std::optional<std::string> tvk_file_name_select_get_short_comment(GtkWidget *widget) {
    return cstr(gtk_entry_get_text(GTK_ENTRY(state(widget).info_short))).not_empty();
}

void tvk_file_name_select_set_script(GtkWidget *widget, cstr script) {
    ktl::weak name(state(widget).name);
    // A template is no new job: it draws no number from the job counters, and leaves a command file alone.
    tvk_job_usr_var_set_script(state(widget).usr_var, script, JOB_USR_VAR_EDIT);
    // The weak reference is for the case that the entry does not survive the call above; then the
    // focus is left alone.
    if (name)
        gtk_widget_grab_focus(name.get());
}

bool tvk_file_name_select_set_cfg(GtkWidget *widget, ktl_cfg_t *cfg) {
    return tvk_job_usr_var_set_cfg(state(widget).usr_var, cfg);
}

void tvk_file_name_select_get_cfg(GtkWidget *widget, ktl_cfg_t *cfg) {
    tvk_job_usr_var_get_cfg(state(widget).usr_var, cfg);
}

int tvk_file_name_select_save_job_file(GtkWidget *widget, cstr path, cstr name, cstr id, int def_templ) {
    // Where the check button exists, its state replaces the caller's value; otherwise the argument
    // is stored as it came.
    if (GtkWidget *check = state(widget).default_template)
        def_templ = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(check));
    return ktl::update_definition_file(
        path, "job", lingo_get_string("job", "ERROR: open job file"), [&](ktl_cfg_handle_t root) {
            // Each save stamps the present time as the creation time, and the template's name is
            // stored as the job's name as well. A missing info text is stored as an empty one.
            ktl_cfg_id_set_int(root, cfg_key::job_created, std::time(nullptr));
            ktl::set_job_info(root, tvk_file_name_select_get_short_comment(widget).value_or(""));
            ktl_cfg_id_set_str(root, cfg_key::job_template_name, name);
            ktl_cfg_id_set_str(root, cfg_key::job_name, name);
            ktl_cfg_id_set_str(root, cfg_key::job_template_id, id);
            ktl_cfg_id_set_int(root, "Job.DefaultTemplate", def_templ);
        });
}
