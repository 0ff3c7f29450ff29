#include "gui/job-pages/output/tvk_index_test.h"

#include "base/text/tvk_text.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/source_view.h"
#include "gui/job-pages/page_parts.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "job/index_test.h"

struct TvkIndexTest {
    TvkDialog parent;
    struct {
        GtkWidget *entry_image_path, *entry_mpage_name, *entry_trace_on, *entry_trace_path, *entry_text_on,
            *entry_text_path;
        GtkWidget *image_view, *trace_view, *text_view;
        std::optional<std::string> double_name; // not yet reported
        ktl::timer report;
    } m;
};

namespace {

GtkWidget *add_result(GtkWidget *area, cstr name) {
    GtkWidget *value = ktl::label("");
    gtk_label_set_ellipsize(GTK_LABEL(value), PANGO_ELLIPSIZE_MIDDLE);
    dialog_row_t row = tvk_box_add_widget(area, value, name);
    gtk_misc_set_alignment(GTK_MISC(row.label), 0, 0);
    gtk_box_set_child_packing(GTK_BOX(row.row), value, TRUE, TRUE, 2, GTK_PACK_START);
    return value;
}

GtkWidget *add_page(GtkWidget *notebook, const char *name, cstr title) {
    GtkWidget *view = ktl::monospace_view();
    g_object_set(view, "name", name, "editable", FALSE, "accepts-tab", FALSE, "cursor-visible", FALSE,
                 nullptr);
    gtk_notebook_append_page(GTK_NOTEBOOK(notebook), ktl::padded(ktl::scrolled(view), 4, 4),
                             gtk_label_new(title.c_str()));
    return view;
}

void show_value(GtkWidget *label, cstr text) {
    gtk_label_set_text(GTK_LABEL(label), ktl::valid_utf8(tvk_str_trim(text)).c_str());
}

void show_switch(GtkWidget *label, bool on) {
    show_value(label,
               on ? lingo_get_string("index-test", "Enabled") : lingo_get_string("index-test", "Disabled"));
}

void show_page(GtkWidget *view, const std::string &text, bool active) {
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), ktl::valid_utf8(text).c_str(),
                             -1);
    gtk_widget_set_sensitive(gtk_widget_get_parent(view), active);
}

// From the main loop, so that the message lies over the dialog that it is about.
void report_double_name(TvkIndexTest *self) {
    if (self->m.double_name && gtk_widget_get_mapped(GTK_WIDGET(self)))
        self->m.report.start(0, [self] {
            ktl::ref keep(self);
            std::string name = std::exchange(self->m.double_name, std::nullopt).value_or("");
            tvk_status_msg(GTK_WIDGET(self), icon_get("dlg_error"),
                           lingo_get_string("index-test", "ERROR double filenames") + ('\n' + name));
            return false;
        });
}

} // namespace

static void tvk_index_test_init(TvkIndexTest *self) {
    auto &m = self->m;
    TvkDialog *dialog = TVK_DIALOG(self);
    GtkWidget *area =
        ktl::prepare_large_dialog(dialog, lingo_get_string("index-test", "Index Test"), 700, 480);
    gtk_window_set_type_hint(GTK_WINDOW(self), GDK_WINDOW_TYPE_HINT_NORMAL);
    m.entry_image_path = add_result(area, lingo_get_string("job", "Image path"));
    m.entry_mpage_name = add_result(area, lingo_get_string("job", "Multi page name(s)"));
    ktl::pack(area, {gtk_hseparator_new()});
    m.entry_trace_on = add_result(area, lingo_get_string("job", "Trace log"));
    m.entry_trace_path = add_result(area, lingo_get_string("job", "Trace log path/file"));
    ktl::pack(area, {gtk_hseparator_new()});
    m.entry_text_on = add_result(area, lingo_get_string("job", "Text file"));
    m.entry_text_path = add_result(area, lingo_get_string("job", "Text file path"));

    GtkWidget *notebook = GTK_WIDGET(g_object_new(GTK_TYPE_NOTEBOOK, "homogeneous", TRUE, "scrollable", TRUE,
                                                  "enable-popup", TRUE, nullptr));
    m.image_view = add_page(notebook, "images", lingo_get_string("index-test", "Image path/name"));
    m.trace_view = add_page(notebook, "trace", lingo_get_string("index-test", "Trace log file"));
    m.text_view = add_page(notebook, "texts", lingo_get_string("index-test", "Text files"));
    ktl::pack(area, {ktl::grow(notebook)});
    gtk_box_set_homogeneous(GTK_BOX(tvk_dialog_get_button_area(dialog)), FALSE);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("index-test", "_Close"),
                          lingo_get_string("index-test", "Close this window"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    ktl::connect(
        self, "map", self, [self] { report_double_name(self); }, true);
    ktl::connect(self, "destroy", self, [&m] { m.report.stop(); });
}

GType tvk_index_test_get_type() {
    return ktl::widget_type<TvkIndexTest, tvk_index_test_init>(TVK_TYPE_DIALOG, "TvkIndexTest");
}

GtkWidget *tvk_index_test_new() {
    return GTK_WIDGET(g_object_new(tvk_index_test_get_type(), nullptr));
}

void tvk_index_test_set_path(GtkWidget *dialog, cstr path) {
    auto *self = G_TYPE_CHECK_INSTANCE_CAST(dialog, tvk_index_test_get_type(), TvkIndexTest);
    auto &m = self->m;
    const index_test_t test = job_index_test(path);
    show_value(m.entry_image_path, test.image_path);
    show_value(m.entry_mpage_name, test.mpage_names.substr(0, test.mpage_names.rfind('\n')));
    show_switch(m.entry_trace_on, test.trace_on);
    show_value(m.entry_trace_path, test.trace_file);
    show_switch(m.entry_text_on, test.text_on);
    show_value(m.entry_text_path, test.text_path);
    show_page(m.image_view,
              test.compile_error
                  ? lingo_get_string("index-test", "ERROR: init num script\n") + *test.compile_error
                  : test.image_names,
              true);
    show_page(m.trace_view, test.trace, test.active_trace);
    show_page(m.text_view, test.texts, test.active_text);
    m.double_name = test.double_name;
    if (m.double_name && !test.double_for.empty())
        *m.double_name += std::string("\n")
                          + lingo_get_string("index-test", "Only with scans of this format:") + ' '
                          + test.double_for;
    report_double_name(self);
}

void tvk_index_test_run(GtkWidget *parent, cstr path) {
    GtkWidget *dialog = tvk_index_test_new();
    gtk_widget_set_name(dialog, ktl_cfg_build_name_with_toplevel(parent, {"TvkIndexTest"}).c_str());
    tvk_index_test_set_path(dialog, path);
    tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog), parent, true);
}
