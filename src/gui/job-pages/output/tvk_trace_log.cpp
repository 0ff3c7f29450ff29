#include "gui/job-pages/output/tvk_trace_log.h"

#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/strings/index_field.h"
#include "gui/job-pages/strings/tvk_index_select.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "img-name/index/index_string.h"

namespace {

constexpr struct trace_string {
    std::string trace_log_t::*text;
    lingo_text label, tip;
    index_wise_t wise;

    bool is_path() const { return wise & (INDEX_FOR_TRACE_PATH | INDEX_FOR_TRACE_FILE); }
    bool frames_groups() const {
        return wise & (INDEX_FOR_TRACE_ENTRY_PREFIX | INDEX_FOR_TRACE_ENTRY_POSTFIX);
    }
} strings[] = {{&trace_log_t::path, lingo_text("job", "Trace log path"),
                lingo_text("job", "Edit trace log path"), INDEX_FOR_TRACE_PATH},
               {&trace_log_t::file, lingo_text("job", "Trace log file name"),
                lingo_text("job", "Edit trace log file name"), INDEX_FOR_TRACE_FILE},
               {&trace_log_t::prefix, lingo_text("job", "Trace log prefix"),
                lingo_text("job", "Edit trace log prefix"), INDEX_FOR_TRACE_PREFIX},
               {&trace_log_t::entry_prefix, lingo_text("job", "Trace log entry prefix"),
                lingo_text("job", "Edit trace log entry prefix"), INDEX_FOR_TRACE_ENTRY_PREFIX},
               {&trace_log_t::entry, lingo_text("job", "Trace log entry"),
                lingo_text("job", "Edit trace log entry"), INDEX_FOR_TRACE_ENTRY},
               {&trace_log_t::entry_postfix, lingo_text("job", "Trace log entry postfix"),
                lingo_text("job", "Edit trace log entry postfix"), INDEX_FOR_TRACE_ENTRY_POSTFIX},
               {&trace_log_t::postfix, lingo_text("job", "Trace log postfix"),
                lingo_text("job", "Edit trace log postfix"), INDEX_FOR_TRACE_POSTFIX}};

} // namespace

struct trace_row_t {
    ktl::index_field field;
    GtkWidget *line;
};

struct TvkTraceLog {
    GtkVBox parent;
    struct {
        GtkToggleButton *check_enable;
        GtkSpinButton *spin_schema, *spin_entry_schema;
        trace_row_t rows[std::size(strings)];
        ktl::ref<GtkSizeGroup> labels;
        std::shared_ptr<index_list_t> index_list;
    } m;
};

namespace {

trace_row_t &row_of(TvkTraceLog *self, const trace_string &string) {
    return self->m.rows[&string - strings];
}

void update_sensitivity(TvkTraceLog *self) {
    auto &m = self->m;
    const bool on = gtk_toggle_button_get_active(m.check_enable);
    const bool has_groups = gtk_spin_button_get_value_as_int(m.spin_entry_schema) > 0;
    for (const trace_string &string : strings)
        gtk_widget_set_sensitive(row_of(self, string).line, on && (has_groups || !string.frames_groups()));
    gtk_widget_set_sensitive(gtk_widget_get_parent(GTK_WIDGET(m.spin_entry_schema)), on);
}

dialog_row_t aligned(TvkTraceLog *self, dialog_row_t row, const char *name) {
    gtk_size_group_add_widget(self->m.labels.get(), row.label);
    gtk_widget_set_name(row.field, name);
    return row;
}

void add_string(TvkTraceLog *self, const trace_string &string) {
    ktl::index_field &field = row_of(self, string).field;
    GtkWidget *entry = field.create(string.is_path() ? unsigned(TVK_INDEX_ENTRY_PATH) : 0);
    ktl::set_min_width(entry, dialog_get_entry_x_size());
    ktl::connect(entry, "changed", self, [self] { g_signal_emit_by_name(self, "trace-log-check-error"); });
    GtkWidget *line = aligned(self, tvk_box_add_widget(GTK_WIDGET(self), entry, string.label.str()),
                              (std::string("trace:") + string.label.text).c_str())
                          .row;
    row_of(self, string).line = line;
    tvk_box_add_button(line, lingo_get_string("job", "_Edit"), string.tip.str(), [self, &field, &string] {
        tvk_index_select_edit(
            GTK_WIDGET(self), field.entry(), self->m.index_list,
            INDEX_LIST_CHARS | (string.wise == INDEX_FOR_TRACE_PATH ? unsigned(INDEX_LIST_DIRECTORY) : 0),
            string.wise);
    });
}

GtkSpinButton *add_interval(TvkTraceLog *self, const char *name, cstr label, int least, cstr unit) {
    dialog_row_t row =
        aligned(self, tvk_box_add_spin_button(GTK_WIDGET(self), label, least, least, 1000, 0), name);
    ktl::pack(row.row, {ktl::padded(ktl::label(unit), 4, 0)});
    return GTK_SPIN_BUTTON(row.field);
}

} // namespace

static void tvk_trace_log_init(TvkTraceLog *self) {
    auto &m = self->m;
    GtkWidget *page = GTK_WIDGET(self);
    auto separate = [page] { ktl::pack(page, {gtk_hseparator_new()}); };
    m.labels = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    m.check_enable = GTK_TOGGLE_BUTTON(
        aligned(self,
                tvk_box_add_check_button(page, lingo_get_string("job", "Enable trace log file"), nullptr),
                "trace-on")
            .field);
    separate();
    for (const trace_string &string : std::span(strings).first(2))
        add_string(self, string);
    separate();
    m.spin_schema = add_interval(self, "schema", lingo_get_string("job", "Trace entry every"), 1,
                                 lingo_get_string("job", "images"));
    m.spin_entry_schema =
        add_interval(self, "entry-schema", lingo_get_string("job", "Trace entry postfix/prefix every"), 0,
                     lingo_get_string("job", "trace log entrys"));
    separate();
    for (const trace_string &string : std::span(strings).subspan(2))
        add_string(self, string);
    tvk_box_add_button(m.rows[std::size(strings) - 1].line, lingo_get_string("job", "Test"),
                       lingo_get_string("job", "Index test"),
                       [self] { g_signal_emit_by_name(self, "trace-log-index-test"); });
    ktl::connect(m.check_enable, "toggled", self, [self] { update_sensitivity(self); });
    ktl::connect(m.spin_entry_schema, "value-changed", self, [self] { update_sensitivity(self); });
    tvk_trace_log_set(self, {});
}

GType tvk_trace_log_get_type() {
    return ktl::widget_type<TvkTraceLog, tvk_trace_log_init>(
        GTK_TYPE_VBOX, "TvkTraceLog", [](gpointer klass) {
            ktl::add_signals(klass, {"trace-log-index-test", "trace-log-check-error"});
        });
}

GtkWidget *tvk_trace_log_new() {
    return GTK_WIDGET(g_object_new(tvk_trace_log_get_type(), "spacing", 5, nullptr));
}

void tvk_trace_log_set_index_list(TvkTraceLog *page, std::shared_ptr<index_list_t> index_list) {
    const std::optional<std::string> error = tvk_trace_log_check_error(page);
    page->m.index_list = std::move(index_list);
    if (tvk_trace_log_check_error(page) != error)
        g_signal_emit_by_name(page, "trace-log-check-error");
}

void tvk_trace_log_set(TvkTraceLog *page, const trace_log_t &trace_log) {
    auto &m = page->m;
    gtk_toggle_button_set_active(m.check_enable, trace_log.on);
    gtk_spin_button_set_value(m.spin_schema, trace_log.schema);
    gtk_spin_button_set_value(m.spin_entry_schema, trace_log.entry_schema);
    for (const trace_string &string : strings)
        row_of(page, string).field.set(trace_log.*string.text);
    update_sensitivity(page);
}

trace_log_t tvk_trace_log_get(TvkTraceLog *page) {
    auto &m = page->m;
    trace_log_t trace_log{.on = bool(gtk_toggle_button_get_active(m.check_enable)),
                          .schema = ktl::typed_number(GTK_WIDGET(m.spin_schema)),
                          .entry_schema = ktl::typed_number(GTK_WIDGET(m.spin_entry_schema))};
    for (const trace_string &string : strings)
        trace_log.*string.text = row_of(page, string).field.get();
    return trace_log;
}

std::optional<std::string> tvk_trace_log_check_error(TvkTraceLog *page) {
    for (const trace_string &string : strings)
        if (auto error = tvk_index_entry_changed(row_of(page, string).field.entry(), page->m.index_list.get(),
                                                 string.wise, string.label.str(),
                                                 string.is_path() ? unsigned(INDEX_SPLIT_PATH) : 0))
            return error;
    return std::nullopt;
}
