#include "gui/job-pages/output/tvk_image_files_parameter.h"

#include "gui/fields/scr_cfg_box.h"
#include "gui/script/exec.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

#include <algorithm>

using field_values_t = std::vector<std::optional<std::string>>;

struct TvkImageFilesParameter {
    GtkHBox parent;
    struct {
        std::unique_ptr<ktl_script_t> script;
        const ktl_script_item_t *cfg_box; // null when nothing is to be stored
        std::optional<field_values_t> stored;
    } m;
};

namespace {

constexpr char top_item[] = "image_files_parameter_vbox";

constexpr char script_prefix[] = R"(version 1
no_check
variable "ktl-cfg-t" "image_files_parameter_ktl_cfg";
variable "gtk-widget-t" "image_files_parameter_cfg_box";
index_typ = 0;
item vbox "image_files_parameter_vbox" {
  item vbox "image_files_parameter_vbox" {
    item cfg_box "image_files_more" {
      padding = 2;
      signal_set_cfg = "signal-image-files-parameter-set-cfg";
      signal_get_cfg = "signal-image-files-parameter-get-cfg";
      ktl_cfg = "image_files_parameter_ktl_cfg";
      cfg_box = "image_files_parameter_cfg_box";
)";

constexpr char fallback_field[] = R"(item cfg_entry "image_files_parameter_default_name" {
  padding = 2; label = "Unknown"; var = "image_files_parameter_unknown"; label_x = 240; entry_x = 240; typ = "string";
})";

auto &state_of(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_image_files_parameter_get_type(), TvkImageFilesParameter)
        ->m;
}

std::unique_ptr<ktl_script_t> form_of_fields(const std::string &fields) {
    return ktl_script_load_from_mem(script_prefix + fields + "\n} } }\n");
}

bool build(GtkWidget *self, std::unique_ptr<ktl_script_t> script) {
    if (!script)
        return false;
    const bool is_built = ktl_script_exec(*script, top_item, self);
    const ktl_script_item_t *top = ktl_script_search_item(script->item, top_item);
    if (top && top->widget && !gtk_widget_get_parent(top->widget))
        ktl::pack(self, {top->widget});
    if (is_built)
        state_of(self).script = std::move(script);
    else
        ktl::destroy_children(self);
    return is_built;
}

field_values_t values_of(const ktl_script_item_t &box) {
    field_values_t values;
    for (const auto &field : box.children)
        values.push_back(scr_cfg_box_get_var_val(box.widget, ktl_script_get_str(*field, "var", "")));
    return values;
}

// A language may be left out: it is then that of the programs, whoever saves the form.
bool has_all_options(const ktl_script_item_t &box, ktl_cfg_t &cfg) {
    return std::ranges::all_of(box.children, [&cfg](const auto &field) {
        const std::string name = ktl_script_get_str(*field, "var", "");
        return name.empty() || field->element == "cfg_tesseract" || ktl_cfg_search_item(&cfg.item, name);
    });
}

} // namespace

GType tvk_image_files_parameter_get_type() {
    return ktl::widget_type<TvkImageFilesParameter>(GTK_TYPE_HBOX, "TvkImageFilesParameter");
}

GtkWidget *tvk_image_files_parameter_new(const image_files_info_t &format) {
    GtkWidget *self = GTK_WIDGET(g_object_new(tvk_image_files_parameter_get_type(), nullptr));
    auto &m = state_of(self);
    if (build(self, format.par_scr.empty() ? ktl_script_load_from_file(format.par_file)
                                           : form_of_fields(format.par_scr)))
        ktl_script_item_foreach(*m.script->tree, [&m](ktl_script_item_t &item) {
            if (!m.cfg_box && item.element == "cfg_box" && item.widget)
                m.cfg_box = &item;
        });
    else
        build(self, form_of_fields(fallback_field));
    gtk_widget_show_all(self);
    return self;
}

void tvk_image_files_parameter_get_cfg(GtkWidget *parameter, ktl_cfg_t &cfg) {
    auto &m = state_of(parameter);
    if (!m.cfg_box)
        return;
    const bool is_whole = has_all_options(*m.cfg_box, cfg);
    scr_cfg_box_cfg_get(m.cfg_box->widget, &cfg); // makes those that are missing
    m.stored = is_whole ? std::optional(values_of(*m.cfg_box)) : std::nullopt;
}

bool tvk_image_files_parameter_set_cfg(GtkWidget *parameter, ktl_cfg_t &cfg) {
    auto &m = state_of(parameter);
    if (!m.cfg_box)
        return true;
    if (!scr_cfg_box_cfg_set(m.cfg_box->widget, &cfg))
        return false;
    m.stored = values_of(*m.cfg_box);
    return true;
}

bool tvk_image_files_parameter_is_stored(GtkWidget *parameter) {
    auto &m = state_of(parameter);
    return !m.cfg_box || m.stored == values_of(*m.cfg_box);
}

std::string tvk_image_files_parameter_get_code(GtkWidget *parameter) {
    auto &m = state_of(parameter);
    return m.cfg_box ? scr_cfg_box_get_code(m.cfg_box->widget).value_or("") : "";
}
