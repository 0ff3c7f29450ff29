#include "gui/job-pages/functions/tvk_function.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/functions/tvk_function_edit.h"
#include "gui/job-pages/page_parts.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "job/job_definition.h"

struct TvkFunction {
    GtkVBox parent;
    struct {
        ktl::record_list<index_list_entry_t> rows;
        GtkWidget *button_edit, *button_remove, *button_export; // the last may be null
        ktl::weak<TvkDialog> dialog;
        std::shared_ptr<index_list_t> index_list;
        std::string dir;         // of the definition that was read
        bool unreadable = false; // its file; the rows must not take its place
        bool changed = false;
        job_functions_t before_drag;
        ktl::timer order_check;
    } m;
};

namespace {

using row_t = ktl::list_view::row;
using function_t = index_list_entry_t;

enum { COL_FUNCTION, COL_PROMPT, COL_DATA_TYP, COL_LOCKED, COL_USED, COLUMNS };

constexpr char file_group[] = "FunctionList";
constexpr int mode_unlocks_buttons = 0x20;

TvkFunction *page_of(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_function_get_type(), TvkFunction);
}

std::vector<std::string> cells_of(const function_t &function) {
    return {function.id, function.prompt, lingo_get_string("function", "String"), function.locked ? "1" : "",
            std::to_string(function.used)};
}

void update_buttons(TvkFunction *self) {
    auto &m = self->m;
    std::optional<row_t> at = m.rows.view.first_selected();
    const bool is_free = at && (!m.rows.get(*at).locked || global_prop.tvk_mode & mode_unlocks_buttons);
    gtk_widget_set_sensitive(m.button_edit, is_free);
    gtk_widget_set_sensitive(m.button_remove, is_free && !m.rows.get(*at).used);
    if (m.button_export)
        gtk_widget_set_sensitive(m.button_export, at.has_value());
}

void mark_changed(TvkFunction *self) {
    self->m.changed = true;
    if (self->m.dialog)
        tvk_dialog_set_changed(self->m.dialog.get(), true);
}

// Puts a function into that row or a new one, or takes the row out; unless that breaks the job's script.
bool change(TvkFunction *self, GtkWidget *parent, std::optional<row_t> &at,
            std::optional<function_t> function) {
    auto &m = self->m;
    if (!ktl::script_takes_change(parent,
                                  job_definition_check_change(m.dir, &job_definition_t::functions,
                                                              m.rows.all(), m.rows.with(at, function))))
        return false;
    if (at)
        ktl::forget_entry(m.index_list.get(), m.rows.get(*at).id);
    if (function && m.index_list)
        job_functions_append({*function}, *m.index_list);
    if (!function) {
        m.rows.remove(*at);
    } else if (at) {
        function->used = m.rows.get(*at).used;
        m.rows.set(*at, *function);
    } else {
        at = m.rows.insert(*function);
        m.rows.view.select(*at);
    }
    mark_changed(self);
    return true;
}

// Code can call only the functions above it, so a drag that breaks the job's script is taken back.
void check_order(TvkFunction *self) {
    auto &m = self->m;
    const ktl::ref keep(self);
    const std::string objections =
        job_definition_check_change(m.dir, &job_definition_t::functions, m.before_drag, m.rows.all());
    if (!objections.empty()) {
        m.rows.clear();
        for (const function_t &function : m.before_drag)
            m.rows.insert(function);
    }
    if (ktl::script_takes_change(GTK_WIDGET(self), objections))
        mark_changed(self);
}

void run_editor(TvkFunction *self, std::optional<row_t> at, std::optional<function_t> start) {
    auto save = [&](GtkWidget *dialog, const function_t &function) {
        return change(self, dialog, at, function);
    };
    tvk_function_edit_run(GTK_WIDGET(self), {std::move(start), !at, self->m.index_list, save});
}

void edit_selected(TvkFunction *self) {
    std::optional<row_t> at = self->m.rows.view.first_selected();
    if (at && (!self->m.rows.get(*at).locked || ktl::is_maker_mode()))
        run_editor(self, at, self->m.rows.get(*at));
}

void remove_selected(TvkFunction *self) {
    LogPrint(1, "tvk_function_remove: entry\n");
    std::optional<row_t> at = self->m.rows.view.first_selected();
    change(self, GTK_WIDGET(self), at, std::nullopt);
    LogPrint(1, "tvk_function_remove: exit\n");
}

void export_selected(TvkFunction *self) {
    LogPrint(1, "tvk_function_export: entry\n");
    const function_t &row = self->m.rows.get(*self->m.rows.view.first_selected());
    const function_t function{.wise = row.wise,
                              .call_typ = row.call_typ,
                              .prompt = row.prompt,
                              .id = row.id,
                              .init = row.init,
                              .body = row.body,
                              .help = row.help};
    const std::string file = gen_path({KTL_ENV->path_functions, function.id + ".ktl-function"});
    const ktl::ref keep(self);
    // A job from elsewhere can bring any name.
    const bool is_name = function.id.find_first_of(ktl::path_separators) == function.id.npos;
    if (is_name && !ktl::may_write_file(GTK_WIDGET(self), file)) // it may be a colleague's
        return;
    if (is_name && !tvk_index_list_write_file({{function}}, file, file_group))
        tvk_status_msg(GTK_WIDGET(self), icon_get("dlg_info"),
                       lingo_get_string("function", "Export succesfull"));
    else
        tvk_status_msg(GTK_WIDGET(self), icon_get("dlg_error"),
                       lingo_get_string("function", "ERROR: Export function"));
    LogPrint(1, "tvk_function_export: exit\n");
}

void tell_file_error(GtkWidget *page) {
    tvk_status_msg(page, icon_get("dlg_error"), lingo_get_string("job", "ERROR: open functions file"));
}

void import_file(TvkFunction *self) {
    ktl::weak alive(GTK_WIDGET(self));
    auto file = file_sel_read(alive.get(), lingo_get_string("function", "Select KTL Function File"),
                              KTL_ENV->path_functions, nullptr);
    index_list_t found;
    if (file && (tvk_index_list_read_file(found, file, file_group) != INDEX_FILE_OK || found.list.empty()))
        tell_file_error(alive.get());
    for (const function_t &function : found.list)
        if (alive)
            run_editor(self, std::nullopt, function);
}

GtkWidget *function_list(TvkFunction *self) {
    auto &rows = self->m.rows;
    GtkWidget *list = rows.create(self, COLUMNS, cells_of, [self] {
        self->m.order_check.start(0, [self] { // once GTK has done with the rows
            check_order(self);
            return false;
        });
    });
    ktl::connect(rows.tree, "drag-begin", self, [self] { self->m.before_drag = self->m.rows.all(); });
    ktl::connect(self, "destroy", self, [self] { self->m.order_check.stop(); });
    rows.view.add_text_column(lingo_get_string("function", "Function name"), COL_FUNCTION, false);
    rows.view.add_text_column(lingo_get_string("function", "Prompt"), COL_PROMPT, false);
    rows.view.add_text_column(lingo_get_string("function", "Data type"), COL_DATA_TYP, false);
    rows.add_flag_column(lingo_get_string("function", "Locked"), COL_LOCKED,
                         [&rows](row_t at) { rows.set(at, rows.get(at)); }); // a click is taken back
    rows.view.add_text_column(lingo_get_string("function", "In use"), COL_USED, false);
    rows.view.on_activation([self] { edit_selected(self); });
    rows.view.on_selection([self] { update_buttons(self); });
    return list;
}

} // namespace

static void tvk_function_init(TvkFunction *self) {
    auto &m = self->m;
    GtkWidget *list = function_list(self);
    ktl::list_actions actions(self);
    actions.add(lingo_get_string("function", "New"),
                [self] { run_editor(self, std::nullopt, std::nullopt); });
    m.button_edit = actions.add(lingo_get_string("function", "Edit"), [self] { edit_selected(self); });
    if (ktl::is_maker_mode() || ktl_env_cfg_get_int(nullptr, "KtlProperties.FunctionImportExport", 0)) {
        actions.menu.push_back({});
        m.button_export =
            actions.add(lingo_get_string("function", "Export"), [self] { export_selected(self); });
        actions.add(lingo_get_string("function", "Import"), [self] { import_file(self); });
    }
    actions.menu.push_back({});
    m.button_remove = actions.add(lingo_get_string("function", "Remove"), [self] { remove_selected(self); });
    m.rows.view.set_menu(actions.menu);
    tvk_box_add_button(actions.buttons, lingo_get_string("job", "Test"),
                       lingo_get_string("job", "Index test"),
                       [self] { g_signal_emit_by_name(self, "function-index-test"); });
    update_buttons(self);
    ktl::pack(GTK_WIDGET(self), {ktl::grow(list), actions.buttons});
}

GType tvk_function_get_type() {
    return ktl::widget_type<TvkFunction, tvk_function_init>(GTK_TYPE_VBOX, "TvkFunction", [](gpointer klass) {
        ktl::add_signals(klass, {"function-index-test"});
    });
}

GtkWidget *tvk_function_new() {
    return GTK_WIDGET(g_object_new(tvk_function_get_type(), "spacing", 6, nullptr));
}

void tvk_function_set_dialog(GtkWidget *page, TvkDialog *dialog) {
    page_of(page)->m.dialog = dialog;
}

void tvk_function_set_index_list(GtkWidget *page, std::shared_ptr<index_list_t> index_list) {
    page_of(page)->m.index_list = std::move(index_list);
}

int tvk_function_read_file(GtkWidget *page, cstr path, bool import) {
    auto &m = page_of(page)->m;
    const std::string file = import ? path.str() : gen_path({path, "functions"});
    const bool is_missing = check_file_exist_read(file) == 1;
    if (is_missing)
        LogPrint(1, "tvk_function_read_file: WARNING file >%s<does not exist\n", file.c_str());
    ktl::weak alive(page);
    std::optional<job_functions_t> functions = job_functions_read(file, nullptr);
    auto is_used = functions && !import ? ktl::read_used_marks(alive.get(), path) : nullptr;
    if (!alive)
        return 0;
    if (!import)
        m.unreadable = !functions;
    if (!functions)
        return 0;
    if (!import) {
        m.dir = path.str();
        m.rows.clear();
    }
    for (function_t &function : *functions) {
        function.used = is_used && is_used(function.id);
        m.rows.insert(std::move(function));
    }
    m.changed = import && (m.changed || !functions->empty());
    return !is_missing;
}

int tvk_function_write_file(GtkWidget *page, cstr path) {
    ktl::ref keep(page);
    auto &m = page_of(page)->m;
    LogPrint(1, "tvk_function_write_file: entry\n");
    if (m.unreadable) {
        tell_file_error(page);
        return 0;
    }
    const job_functions_t functions = tvk_function_get_functions(page);
    if (functions.empty())
        LogPrint(1, "tvk_function_write_file: INFO: no content\n");
    const bool is_stored =
        !m.changed && m.dir == path.view() && check_file_exist_read(gen_path({path, "functions"})) == 0;
    if (!is_stored && job_functions_write(functions, path))
        return 0;
    m.changed = false;
    LogPrint(1, "tvk_function_write_file: count=%zu exit\n", functions.size());
    return 1;
}

bool tvk_function_is_changed(GtkWidget *page) {
    LogPrint(1, "tvk_function_is_changed: %d\n", page_of(page)->m.changed);
    return page_of(page)->m.changed;
}

void tvk_function_clr(GtkWidget *page) {
    auto &m = page_of(page)->m;
    m.rows.clear();
    m.dir.clear();
    m.unreadable = false;
}

job_functions_t tvk_function_get_functions(GtkWidget *page) {
    job_functions_t functions = page_of(page)->m.rows.all();
    for (function_t &function : functions)
        function.used = 0;
    return functions;
}
