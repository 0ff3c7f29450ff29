#include "gui/job-pages/output/tvk_image_files.h"

#include "base/files/path.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/output/meta_data.h"
#include "gui/job-pages/output/tvk_image_files_parameter.h"
#include "gui/job-pages/page_parts.h"
#include "gui/job-pages/strings/index_field.h"
#include "gui/job-pages/strings/tvk_index_select.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "job/job_files.h"

#include <algorithm>
#include <deque>

struct format_row_t {
    image_files_info_t format;  // as it was loaded
    GtkWidget *check = nullptr; // null for a format that cannot be used and is off
    ktl::index_field name;
    GtkWidget *parameter_box = nullptr, *meta_data = nullptr, *parameter = nullptr;
    bool edited = false; // a stored name may use what only the job's script knows, so it is not checked
};

struct TvkImageFiles {
    GtkVBox parent;
    struct {
        std::deque<format_row_t> rows;
        std::shared_ptr<index_list_t> index_list;
        std::string dir; // where the options were read or written last
    } m;
};

namespace {

constexpr char parameter_file[] = "image-names-parameter";
constexpr int check_width = 24; // switch and name together are as wide as an entry; options are set in as far

image_files_info_t shown_format(const format_row_t &row) {
    image_files_info_t format = row.format;
    if (row.check)
        format.active = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(row.check));
    if (format.usable())
        format.name = row.name.get();
    if (row.meta_data)
        format.meta_data = tvk_meta_data_combo_get_choice(row.meta_data);
    if (row.parameter)
        format.parameter_code = tvk_image_files_parameter_get_code(row.parameter);
    return format;
}

void row_edited(TvkImageFiles *self, format_row_t &row) {
    row.edited = true;
    g_signal_emit_by_name(self, "image-files-check-error");
}

void switched(TvkImageFiles *self, format_row_t &row) {
    ktl::weak check(GTK_TOGGLE_BUTTON(row.check));
    const std::uint32_t needs = row.format.option_flags;
    if (needs && gtk_toggle_button_get_active(check.get())
        && check_tesseract(GTK_WIDGET(self), needs & IMAGE_FORMAT_NEEDS_PDF_JOIN) && check)
        gtk_toggle_button_set_active(check.get(), FALSE);
    else if (check && (row.edited || row.name.get().empty())) // only a format that is on needs a name
        row_edited(self, row);
}

void toggle_options(TvkImageFiles *self, const format_row_t &wanted) {
    for (const format_row_t &row : self->m.rows)
        if (row.parameter_box)
            ktl::set_shown(row.parameter_box, &row == &wanted && !gtk_widget_get_visible(row.parameter_box));
}

GtkWidget *options_box(format_row_t &row) {
    const image_files_info_t &format = row.format;
    GtkWidget *box = ktl::column({}, 2);
    if (format.meta_data.wise) {
        row.meta_data = tvk_meta_data_combo_new(format.meta_data);
        GtkWidget *label = ktl::label(lingo_get_string("image-files", "Meta data"));
        ktl::set_min_width(label, 240);
        ktl::pack(box, {ktl::row({ktl::padded(label, 2, 0), row.meta_data})});
    }
    if (!format.par_scr.empty() || !format.par_file.empty()) {
        row.parameter = tvk_image_files_parameter_new(format);
        ktl::pack(box, {row.parameter});
    }
    GtkWidget *indented = ktl::padded(box, check_width, 6);
    gtk_widget_set_name(indented, (format.prefix + "-options").c_str());
    ktl::set_shown(indented, false);
    return indented;
}

void add_switch(format_row_t &row) {
    row.check = gtk_check_button_new();
    gtk_widget_set_tooltip_text(row.check, lingo_get_string("image-files", "Fileformat On/Off"));
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(row.check), row.format.active);
}

// A format that is switched on and missing here can only be switched off.
void add_missing(TvkImageFiles *self, format_row_t &row, GtkWidget *line) {
    add_switch(row);
    ktl::connect(row.check, "toggled", self, [self, &row] { row_edited(self, row); });
    GtkWidget *why = ktl::label(lingo_get_string("image-files", "Not installed on this workstation"), "dim");
    gtk_box_pack_start(GTK_BOX(line), ktl::row({row.check, why}, 2), FALSE, FALSE, 2);
}

void add_controls(TvkImageFiles *self, format_row_t &row, GtkWidget *line, GtkSizeGroup *options_width) {
    const image_files_info_t &format = row.format;
    add_switch(row);
    ktl::connect(row.check, "toggled", self, [self, &row] { switched(self, row); });
    GtkWidget *entry = row.name.create(TVK_INDEX_ENTRY_PATH);
    gtk_widget_set_name(entry, "name");
    gtk_widget_set_tooltip_text(entry, ktl::valid_utf8(format.tooltip).c_str());
    row.name.set(format.name);
    ktl::connect(entry, "changed", self, [self, &row] { row_edited(self, row); });
    ktl::set_min_width(entry, dialog_get_entry_x_size() - check_width);
    gtk_box_pack_start(GTK_BOX(line), ktl::row({row.check, entry}, 2), FALSE, FALSE, 2);

    if (format.meta_data.wise || !format.par_scr.empty() || !format.par_file.empty()) {
        row.parameter_box = options_box(row);
        gtk_size_group_add_widget(options_width,
                                  tvk_box_add_button(line, lingo_get_string("image-files", "Options"),
                                                     lingo_get_string("image-files", "Image format options"),
                                                     [self, &row] { toggle_options(self, row); }));
    } else {
        GtkWidget *gap = ktl::label("");
        gtk_size_group_add_widget(options_width, gap);
        gtk_box_pack_start(GTK_BOX(line), gap, FALSE, FALSE, 2);
    }
    tvk_box_add_button(line, lingo_get_string("image-files", "_Edit"),
                       lingo_get_string("image-files", "Edit image name"), [self, &row] {
                           tvk_index_select_edit(GTK_WIDGET(self), row.name.entry(), self->m.index_list,
                                                 INDEX_LIST_CHARS, INDEX_FOR_IMAGE_NAME,
                                                 row.format.label_text);
                       });
}

void offer_meta_data(TvkImageFiles *self) {
    for (const format_row_t &row : self->m.rows)
        if (row.meta_data)
            tvk_meta_data_combo_set_index_list(row.meta_data, self->m.index_list.get());
}

void show_formats(TvkImageFiles *self, const image_formats_t &formats) {
    GtkWidget *page = GTK_WIDGET(self);
    ktl::destroy_children(page);
    self->m.rows.clear();
    auto labels = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    auto options = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    for (const image_files_info_t &format : formats) {
        format_row_t &row = self->m.rows.emplace_back(format);
        GtkWidget *line = ktl::row({}, 2), *label = ktl::label(ktl::valid_utf8(format.label_text));
        gtk_widget_set_name(line, format.prefix.c_str());
        ktl::set_min_width(label, dialog_get_label_x_size());
        gtk_size_group_add_widget(labels.get(), label);
        gtk_box_pack_start(GTK_BOX(line), label, FALSE, FALSE, 2);
        if (format.usable())
            add_controls(self, row, line, options.get());
        else if (format.active)
            add_missing(self, row, line);
        else
            ktl::pack(line, {ktl::label(lingo_get_string("image-files", "Check image format file version"),
                                        "dim")});
        // The built-in formats come in pairs.
        const bool ends_pair = !format.declare && self->m.rows.size() % 2 == 0;
        ktl::pack(page, {line, row.parameter_box, ends_pair ? gtk_hseparator_new() : nullptr});
    }
    GtkWidget *test = gtk_hbox_new(FALSE, 2);
    gtk_box_set_child_packing(
        GTK_BOX(test),
        tvk_box_add_button(test, lingo_get_string("image-files", "_Test"),
                           lingo_get_string("image-files", "Test all indexe"),
                           [self] { g_signal_emit_by_name(self, "image-files-index-test"); }),
        FALSE, FALSE, 2, GTK_PACK_END);
    ktl::pack(page, {test});
    offer_meta_data(self);
    gtk_container_foreach(
        GTK_CONTAINER(page), [](GtkWidget *child, gpointer) { gtk_widget_show_all(child); }, nullptr);
}

} // namespace

static void tvk_image_files_init(TvkImageFiles *self) {
    show_formats(self, tvk_image_files_builtin());
}

GType tvk_image_files_get_type() {
    return ktl::widget_type<TvkImageFiles, tvk_image_files_init>(
        GTK_TYPE_VBOX, "TvkImageFiles", [](gpointer klass) {
            ktl::add_signals(klass, {"image-files-index-test", "image-files-check-error"});
        });
}

GtkWidget *tvk_image_files_new() {
    return GTK_WIDGET(g_object_new(tvk_image_files_get_type(), "spacing", 3, nullptr));
}

void tvk_image_files_set_index_list(TvkImageFiles *page, std::shared_ptr<index_list_t> index_list) {
    page->m.index_list = std::move(index_list);
    offer_meta_data(page);
    if (std::ranges::any_of(page->m.rows, &format_row_t::edited))
        g_signal_emit_by_name(page, "image-files-check-error");
}

int tvk_image_files_load(TvkImageFiles *page, cstr path) {
    std::optional<image_formats_t> formats = tvk_image_files_load(path);
    if (!formats)
        return 1;
    auto values = ktl::read_definition_file(path, parameter_file,
                                            lingo_get_string("job", "ERROR: open image-names file"));
    auto finalize = ktl::read_definition_file(path, "ktl-finalize",
                                              lingo_get_string("job", "ERROR: open ktl-finalize file"));
    if (!values || !finalize)
        return 1;
    for (image_files_info_t &format : *formats)
        meta_data_read_choice(format.meta_data, *finalize);
    show_formats(page, *formats);
    for (const format_row_t &row : page->m.rows)
        if (row.parameter)
            tvk_image_files_parameter_get_cfg(row.parameter, *values);
    page->m.dir = path.str();
    return 0;
}

int tvk_image_files_save(TvkImageFiles *page, cstr path) {
    if (tvk_image_files_save(tvk_image_files_get_formats(page), path))
        return 1;
    // Options that were left alone keep their stored value, also a language that is not installed here.
    const bool is_same_dir = page->m.dir == path.view();
    std::shared_ptr<ktl_cfg_t> values;
    for (const format_row_t &row : page->m.rows) {
        if (!row.parameter || (is_same_dir && tvk_image_files_parameter_is_stored(row.parameter)))
            continue;
        if (!values)
            values = ktl_cfg_new(gen_path({path, parameter_file}), 255);
        if (!tvk_image_files_parameter_set_cfg(row.parameter, *values))
            return 1;
    }
    page->m.dir = path.str();
    return 0;
}

image_formats_t tvk_image_files_get_formats(TvkImageFiles *page) {
    image_formats_t formats;
    for (const format_row_t &row : page->m.rows)
        formats.push_back(shown_format(row));
    return formats;
}

std::optional<std::string> tvk_image_files_check_error(TvkImageFiles *page) {
    for (const format_row_t &row : page->m.rows)
        if ((row.edited || row.format.is_missing()) && page->m.index_list)
            if (std::string error = tvk_image_files_check_name(shown_format(row), *page->m.index_list);
                !error.empty())
                return error;
    return std::nullopt;
}
