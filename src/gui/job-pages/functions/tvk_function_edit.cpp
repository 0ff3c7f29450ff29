#include "gui/job-pages/functions/tvk_function_edit.h"

#include "common/ktl_env.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/source_view.h"
#include "gui/dialog/tvk_index_text.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/strings/tvk_index_list.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "img-name/index/index_check.h"
#include "img-name/index/index_string.h"
#include "job/job_functions.h"

#include <gdk/gdkkeysyms.h>

struct TvkFunctionEdit {
    TvkDialog parent;
    struct : function_edit_t {
        index_wise_t wise;
        int call_typ;
        std::string own_name; // under which it is stored; no other has that
        bool enable_plain_functions;
        bool lock = false; // while the dialog sets its own choices

        GtkWidget *combo_typ, *check_file_name, *combo_wise;
        GtkWidget *entry_name, *entry_prompt, *entry_help, *entry_init, *entry_body;
        GtkWidget *frame_prompt, *box_init, *save_button, *status_line;
        TvkIndexList *chooser;
    } m;
};

namespace {

enum : unsigned { AS_TEXT = 1, AS_CODE = 2 };

// By kind.
constexpr std::pair<lingo_text, unsigned> kinds[] = {
    {lingo_text("function-edit", "Standard"), AS_TEXT | AS_CODE},
    {lingo_text("function-edit", "Numbering order"), AS_CODE},
    {lingo_text("function-edit", "Meta data"), AS_TEXT | AS_CODE},
    {lingo_text("function-edit", "TIFF Meta data"), AS_TEXT | AS_CODE},
    {lingo_text("function-edit", "Tesseract Single Page Meta data"), AS_CODE},
    {lingo_text("function-edit", "Tesseract Multi Page Meta data"), AS_CODE}};

bool is_text(TvkFunctionEdit *self) {
    return self->m.call_typ != INDEX_CALL_NONE;
}

std::string text_of(GtkWidget *field) {
    return GTK_IS_ENTRY(field) ? gtk_entry_get_text(GTK_ENTRY(field))
                               : tvk_index_text_get_text(TVK_INDEX_TEXT(field));
}

index_name_check_t typed_name(TvkFunctionEdit *self) {
    auto &m = self->m;
    if (!m.is_new)
        return {m.own_name};
    index_name_check_t check = index_check_name(text_of(m.entry_name), m.index_list.get());
    return check.name == m.own_name ? index_name_check_t{check.name} : check;
}

std::string text_error(TvkFunctionEdit *self, const std::string &body) {
    auto &m = self->m;
    index_split_t split = tvk_index_string_split(m.index_list.get(), body, job_function_body_wise(m.wise), 0);
    for (index_list_entry_t &part : split.parts)
        if (!part.id.empty() && part.id == m.own_name) // a text has no conditions, so it would never end
            part.error = INDEX_ERR_UNKNOWN_VAR;
    return index_select_first_error(split);
}

void check(TvkFunctionEdit *self) {
    auto &m = self->m;
    const index_name_check_t name = typed_name(self);
    const std::string body = text_of(m.entry_body);
    std::string error = name.text();
    if (error.empty() && is_text(self))
        error = text_error(self, body);
    tvk_status_line_set_text(TVK_STATUS_LINE(m.status_line),
                             error.empty() ? STATUS_LINE_NONE : STATUS_LINE_ERROR, error);
    // Only code that no name uses, such as "init_script", does its work without a body.
    const bool does_something =
        !body.empty() || (!m.wise && !is_text(self) && !text_of(m.entry_init).empty());
    gtk_widget_set_sensitive(m.save_button, error.empty() && !name.name.empty() && does_something);
}

// Shows what follows from `call_typ` and `wise`.
void show_kind(TvkFunctionEdit *self) {
    auto &m = self->m;
    const int kind = job_function_kind(m.wise);
    m.lock = true;
    tvk_dialog_combo_set_entry_by_id(m.combo_typ, !is_text(self));
    tvk_dialog_combo_box_refilter(m.combo_wise, is_text(self) ? AS_TEXT : AS_CODE);
    tvk_dialog_combo_set_entry_by_id(m.combo_wise, kind);
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.check_file_name),
                                 (m.wise & FUNCTION_WISE_FILE_NAMES) != 0);
    m.lock = false;
    gtk_widget_set_sensitive(m.check_file_name, kind == FUNCTION_KIND_STANDARD);
    ktl::set_shown(m.box_init, !is_text(self));
    ktl::set_shown(m.frame_prompt, !m.enable_plain_functions || kind != FUNCTION_KIND_STANDARD);
    // Code that is offered nowhere runs before the first page, and sees what the image path can use.
    tvk_index_list_set_list(m.chooser, m.index_list.get(),
                            job_function_body_wise(m.wise ? m.wise : INDEX_FOR_IMAGE_PATH), m.own_name);
    check(self);
}

void on_choice(TvkFunctionEdit *self, GtkWidget *field, const char *signal, std::function<void()> take) {
    ktl::connect(field, signal, self, [self, take] {
        if (self->m.lock)
            return;
        take();
        tvk_dialog_set_changed(TVK_DIALOG(self), true);
        show_kind(self);
    });
}

GtkWidget *kind_choices(TvkFunctionEdit *self) {
    auto &m = self->m;
    m.combo_typ = tvk_dialog_combo_new();
    gtk_widget_set_name(m.combo_typ, "type");
    tvk_dialog_combo_add_entry(m.combo_typ, lingo_get_string("function-edit", "Text"), nullptr, nullptr, 0);
    tvk_dialog_combo_add_entry(m.combo_typ, lingo_get_string("function-edit", "Function"), nullptr, nullptr,
                               1);
    gtk_widget_set_sensitive(m.combo_typ, m.is_new);
    on_choice(self, m.combo_typ, "changed", [self, &m] {
        m.call_typ = tvk_dialog_combo_get_id(m.combo_typ) ? INDEX_CALL_NONE : INDEX_CALL_KOMPLETTE;
        if (is_text(self) && !(kinds[job_function_kind(m.wise)].second & AS_TEXT))
            m.wise = job_function_wise_as(m.wise, FUNCTION_KIND_STANDARD);
    });

    m.check_file_name =
        gtk_check_button_new_with_label(lingo_get_string("function-edit", "Use for File names"));
    on_choice(self, m.check_file_name, "toggled", [&m] {
        m.wise &= ~FUNCTION_WISE_FILE_NAMES;
        if (gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.check_file_name)))
            m.wise |= FUNCTION_WISE_FILE_NAMES;
    });

    m.combo_wise = tvk_dialog_combo_new();
    gtk_widget_set_name(m.combo_wise, "kind");
    for (int kind = 0; const auto &[label, forms] : kinds)
        tvk_dialog_combo_add_entry(m.combo_wise, label.str(), nullptr, nullptr, kind++, forms);
    on_choice(self, m.combo_wise, "changed",
              [&m] { m.wise = job_function_wise_as(m.wise, tvk_dialog_combo_get_id(m.combo_wise)); });

    // In one line: with all its texts the dialog would be too high for a small screen.
    GtkWidget *choices = ktl::row({ktl::label(lingo_get_string("function-edit", "Function typ")), m.combo_typ,
                                   ktl::grow(m.combo_wise), m.check_file_name});
    ktl::set_shown(choices, m.enable_plain_functions);
    return choices;
}

void insert_variable(TvkFunctionEdit *self) {
    if (std::optional<index_list_entry_t> entry = tvk_index_list_get_entry(self->m.chooser))
        tvk_index_text_insert_at_cursor(TVK_INDEX_TEXT(self->m.entry_body),
                                        is_text(self) ? tvk_index_gen_string(*entry) : entry->var);
}

void save(TvkFunctionEdit *self) {
    auto &m = self->m;
    if (!gtk_widget_get_sensitive(m.save_button))
        return;
    const std::string name = typed_name(self).name;
    if (!m.save(GTK_WIDGET(self), {.wise = m.wise,
                                   .typ = INDEX_TYP_USER,
                                   .data_typ = INDEX_DATA_STRING_FUNC,
                                   .locked = m.is_new ? 0 : m.function->locked,
                                   .call_typ = m.call_typ,
                                   .prompt = text_of(m.entry_prompt),
                                   .id = name,
                                   .var = name,
                                   .init = text_of(m.entry_init),
                                   .body = text_of(m.entry_body),
                                   .help = text_of(m.entry_help)}))
        return;
    m.own_name = name;
    gtk_entry_set_text(GTK_ENTRY(m.entry_name), ktl::valid_utf8(name).c_str());
    tvk_dialog_set_changed(TVK_DIALOG(self), false);
    tvk_status_line_set_text_ext(TVK_STATUS_LINE(m.status_line), STATUS_LINE_INFO,
                                 lingo_get_string("function-edit", "Save"), 1000);
}

GtkWidget *watched(TvkFunctionEdit *self, GtkWidget *field, const char *name) {
    gtk_widget_set_name(field, name);
    tvk_dialog_watch(TVK_DIALOG(self), field, "changed");
    ktl::connect(field, "changed", self, [self] { check(self); });
    return field;
}

GtkWidget *line_field(TvkFunctionEdit *self, const char *name, const std::string &text) {
    GtkWidget *entry = gtk_entry_new();
    gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(text).c_str());
    ktl::set_monospace(entry);
    return watched(self, entry, name);
}

GtkWidget *text_field(TvkFunctionEdit *self, const char *name, const std::string &text) {
    GtkWidget *view = tvk_index_text_new();
    tvk_index_text_set_text(TVK_INDEX_TEXT(view), text);
    gtk_widget_set_size_request(view, 560, 120);
    return watched(self, view, name);
}

GtkWidget *function_column(TvkFunctionEdit *self, const index_list_entry_t &function) {
    auto &m = self->m;
    m.entry_name = line_field(self, "name", function.id);
    gtk_widget_set_sensitive(m.entry_name, m.is_new);
    m.entry_prompt = line_field(self, "prompt", function.prompt);
    m.entry_help = text_field(self, "help", function.help);
    m.entry_init = text_field(self, "init", function.init);
    m.entry_body = text_field(self, "body", function.body);
    m.frame_prompt = ktl::section(lingo_get_string("function-edit", "Function prompt"), m.entry_prompt);
    m.box_init = ktl::section(lingo_get_string("function-edit", "Init section"), m.entry_init);
    return ktl::column(
        {kind_choices(self),
         ktl::row({ktl::grow(ktl::section(lingo_get_string("function-edit", "Function name"), m.entry_name)),
                   ktl::grow(m.frame_prompt)}),
         ktl::section(lingo_get_string("function-edit", "Help text"), m.entry_help), m.box_init,
         ktl::grow(ktl::section(lingo_get_string("function-edit", "Function"), m.entry_body))});
}

void build(TvkFunctionEdit *self, const index_list_entry_t &function) {
    auto &m = self->m;
    TvkDialog *dialog = TVK_DIALOG(self);
    GtkWidget *chooser = tvk_index_list_new(INDEX_LIST_INSERT | INDEX_LIST_ESCAPE);
    m.chooser = TVK_INDEX_LIST(chooser);
    gtk_widget_set_size_request(chooser, 580, -1); // up to the escape modes
    auto insert = [self] { insert_variable(self); };
    ktl::connect(chooser, "index-list-insert", self, insert);
    ktl::connect(chooser, "index-list-select", self, insert);
    GtkWidget *actions = ktl::column({});
    tvk_box_add_button(actions, lingo_get_string("function-edit", "Insert"), nullptr, insert);
    m.status_line = tvk_status_line_new();
    ktl::pack(
        ktl::prepare_large_dialog(dialog, lingo_get_string("function-edit", "Function Editor"), -1, 590),
        {ktl::grow(ktl::row({ktl::grow(function_column(self, function)),
                             ktl::section(lingo_get_string("function-edit", "Action"), actions),
                             ktl::grow(chooser)})),
         m.status_line});

    m.save_button = tvk_dialog_add_default_button(dialog, lingo_get_string("function-edit", "_Save"),
                                                  lingo_get_string("function-edit", "Save the function"),
                                                  [self] { save(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("function-edit", "_Close"),
                          lingo_get_string("function-edit", "Close this windows"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    gtk_window_add_accel_group(GTK_WINDOW(self), keys.get());
    gtk_widget_add_accelerator(m.save_button, "clicked", keys.get(), GDK_s, GDK_CONTROL_MASK,
                               GtkAccelFlags(0));
    tvk_dialog_set_policy(dialog, TVK_DIALOG_ASK_ON_DELETE);
    show_kind(self);
    gtk_widget_grab_focus(m.is_new ? m.entry_name : TVK_INDEX_TEXT(m.entry_body)->m.text_view);
}

} // namespace

GType tvk_function_edit_get_type() {
    return ktl::widget_type<TvkFunctionEdit>(TVK_TYPE_DIALOG, "TvkFunctionEdit");
}

void tvk_function_edit_run(GtkWidget *parent, function_edit_t edit) {
    auto *self = static_cast<TvkFunctionEdit *>(g_object_new(tvk_function_edit_get_type(), nullptr));
    auto &m = self->m;
    static_cast<function_edit_t &>(m) = std::move(edit);
    const index_list_entry_t function =
        m.function.value_or(index_list_entry_t{.wise = FUNCTION_WISE_NEW, .call_typ = INDEX_CALL_KOMPLETTE});
    m.wise = function.wise;
    m.call_typ = function.call_typ;
    m.own_name = m.is_new ? "" : function.id;
    m.enable_plain_functions = ktl::is_maker_mode() || job_function_kind(m.wise) != FUNCTION_KIND_STANDARD
                               || ktl_env_cfg_get_int(nullptr, "KtlProperties.NameFunctionEditTest", 0);
    build(self, function);
    tvk_dialog_set_changed(TVK_DIALOG(self), m.is_new && m.function); // an import is not stored yet
    tvk_dialog_run_with_toplevel(TVK_DIALOG(self), parent, true);
}
