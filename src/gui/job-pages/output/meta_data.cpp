#include "gui/job-pages/output/meta_data.h"

#include "base/text/lingo.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tvk_index_entry.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

struct TvkMetaDataCombo {
    GtkHBox parent;
    struct {
        GtkWidget *combo;
        meta_data_choice_t choice;
        bool lock = false; // while it is filled
    } m;
};

struct TvkMetaDataPdf {
    GtkVBox parent;
    struct {
        std::vector<TvkIndexEntry *> entries; // for the rows of `set_rows`
    } m;
};

namespace {

constexpr std::pair<lingo_text, std::string meta_data_pdf_t::*> set_rows[] = {
    {lingo_text("function-edit", "Function name"), &meta_data_pdf_t::function},
    {lingo_text("function-edit", "Function prompt"), &meta_data_pdf_t::label},
    {lingo_text("meta-data-pdf", "Author"), &meta_data_pdf_t::author},
    {lingo_text("meta-data-pdf", "Title"), &meta_data_pdf_t::title},
    {lingo_text("meta-data-pdf", "Subject"), &meta_data_pdf_t::subject},
    {lingo_text("meta-data-pdf", "Rights"), &meta_data_pdf_t::rights},
    {lingo_text("meta-data-pdf", "Keywords"), &meta_data_pdf_t::keywords},
    {lingo_text("meta-data-pdf", "Webstatement"), &meta_data_pdf_t::webstatement},
    {lingo_text("meta-data-pdf", "Description"), &meta_data_pdf_t::description}};
constexpr int first_property = 2;

auto &combo_state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_meta_data_combo_get_type(), TvkMetaDataCombo)->m;
}

} // namespace

static void tvk_meta_data_combo_init(TvkMetaDataCombo *self) {
    auto &m = self->m;
    m.combo = tvk_dialog_combo_new();
    gtk_widget_set_name(m.combo, "meta-data");
    gtk_widget_set_size_request(m.combo, 320, -1);
    ktl::connect(m.combo, "changed", self, [&m] {
        gtk_widget_set_tooltip_text(m.combo, tvk_dialog_combo_get_help(m.combo).value_or("").c_str());
        if (!m.lock)
            m.choice.chosen = tvk_dialog_combo_get_string(m.combo).value_or("");
    });
    ktl::pack(GTK_WIDGET(self), {m.combo});
}

GType tvk_meta_data_combo_get_type() {
    return ktl::widget_type<TvkMetaDataCombo, tvk_meta_data_combo_init>(GTK_TYPE_HBOX, "TvkMetaDataCombo");
}

GtkWidget *tvk_meta_data_combo_new(const meta_data_choice_t &choice) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_meta_data_combo_get_type(), nullptr));
    combo_state(widget).choice = choice;
    return widget;
}

void tvk_meta_data_combo_set_index_list(GtkWidget *combo, const index_list_t *index_list) {
    auto &m = combo_state(combo);
    m.lock = true;
    tvk_dialog_combo_clr(m.combo);
    if (const index_list_entry_t *chosen = index_list ? meta_data_chosen(m.choice, *index_list) : nullptr) {
        for (int row = 0;
             const index_list_entry_t *function : job_offered_functions(*index_list, m.choice.wise))
            tvk_dialog_combo_add_entry(m.combo, function->prompt.empty() ? function->id : function->prompt,
                                       function->id, ktl::valid_utf8(function->help), row++);
        tvk_dialog_combo_set_entry_by_string(m.combo, chosen->id);
    }
    m.lock = false;
}

meta_data_choice_t tvk_meta_data_combo_get_choice(GtkWidget *combo) {
    return combo_state(combo).choice;
}

static void tvk_meta_data_pdf_init(TvkMetaDataPdf *self) {
    auto &entries = self->m.entries;
    for (const auto &[label, text] : set_rows) {
        if (entries.size() == first_property)
            ktl::pack(GTK_WIDGET(self), {gtk_hseparator_new()});
        entries.push_back(TVK_INDEX_ENTRY(
            tvk_box_add_index_entry(GTK_WIDGET(self), label.str(), TVK_INDEX_ENTRY_CHECK).field));
        gtk_widget_set_name(GTK_WIDGET(entries.back()), (std::string("set:") + label.text).c_str());
    }
    gtk_entry_set_max_length(GTK_ENTRY(entries.front()), 256);
}

GType tvk_meta_data_pdf_get_type() {
    return ktl::widget_type<TvkMetaDataPdf, tvk_meta_data_pdf_init>(GTK_TYPE_VBOX, "TvkMetaDataPdf");
}

GtkWidget *tvk_meta_data_pdf_new() {
    return GTK_WIDGET(g_object_new(tvk_meta_data_pdf_get_type(), nullptr));
}

bool tvk_meta_data_pdf_check_error(TvkMetaDataPdf *editor) {
    return std::any_of(editor->m.entries.begin() + first_property, editor->m.entries.end(),
                       tvk_index_entry_check_error);
}

int tvk_meta_data_pdf_save(TvkMetaDataPdf *editor, cstr file) {
    meta_data_pdf_t set;
    for (int row = 0; const auto &[label, text] : set_rows)
        set.*text = gtk_entry_get_text(GTK_ENTRY(editor->m.entries[row++]));
    return tvk_meta_data_pdf_save(set, file);
}

int tvk_meta_data_pdf_read(TvkMetaDataPdf *editor, cstr file, cstr func) {
    std::optional<meta_data_pdf_t> set = tvk_meta_data_pdf_read(file, func);
    if (!set)
        return 1;
    for (int row = 0; const auto &[label, text] : set_rows)
        tvk_index_entry_set_text(editor->m.entries[row++], *set.*text);
    return 0;
}
