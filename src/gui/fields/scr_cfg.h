// A field, one labelled row of a box, and the box as its fields know it. For the files of this folder.
//
// The kinds of field differ in the widgets that they put behind the label. Each makes its changes known with
// scr_cfg_changed, and shows the value again on the signal "cfg_value_changed".
#pragma once

#include "gui/fields/field_value.h"
#include "gui/fields/scr_cfg_box.h"
#include "gui/script/builder_helpers.h"
#include "gui/toolkit/widget.h"

struct ScrCfgBox {
    GtkVBox parent;
    struct {
        ktl_script_t *script;
        std::string ktl_cfg_var, signal_get_cfg, signal_length_ok, signal_changed, signal_refresh;
        bool is_vertical = false;         // labels stand above their fields
        std::map<std::string, int> sizes; // for fields that name none: "label_x" and so on
        ktl::ref<GtkSizeGroup> labels;
        bool lock = false;
        bool edit_mode = false;  // its values are those of a job or page that exists
        bool of_page = false;    // it stores only what was typed
        bool is_loading = false; // changes are not the operator's
        int length_ok_old = 0;
    } m;
};

struct scr_cfg_choice_t {
    std::string value, data, code;
    GtkWidget *radio = nullptr;
};

struct ScrCfg {
    GtkHBox parent;
    struct : field_value_t {
        ScrCfgBox *box;
        GtkWidget *label, *entry_check_on, *entry, *button;
        int padding = 0;
        bool editable = true, focus = false;
        std::string data, code;
        std::string remote_id; // hears of every change
        mask_t flags = 0, visible_mask = ~0U, visible_mask_cur = ~0U;
        int length = 0;        // above 0, a complete field passes the focus on
        bool length_ok = true; // complete
        ktl::timer timer;
        std::vector<scr_cfg_choice_t> choices;
        bool needs_restart = false; // after another choice
        bool is_typed = false;      // and not stored yet
    } m;
};
GType scr_cfg_get_type();
#define SCR_IS_CFG(object) G_TYPE_CHECK_INSTANCE_TYPE(object, scr_cfg_get_type())

// Fills a new field with its widgets; false, with a script error, when it cannot be built.
using scr_cfg_kind = bool (*)(ScrCfg *field, ktl_script_item_t &item);
// The builder of all of them. The field's class gets the name `type_name`.
GtkWidget *scr_cfg_build(ktl_script_item_t &item, GtkWidget *parent, const char *type_name,
                         scr_cfg_kind fill);
template <scr_cfg_kind fill>
void scr_cfg_register(const char *element, const char *type_name) {
    static const char *name = type_name;
    ktl_script_register_element(element, [](ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
        return scr_cfg_build(item, parent, name, fill);
    });
}

// The item's size of that name, such as "entry_x", else that of the box; -1 for the natural one.
int scr_cfg_size(ScrCfg *field, const ktl_script_item_t &item, const std::string &name);
// Behind the label; the first one is the editing widget.
GtkWidget *scr_cfg_add(ScrCfg *field, GtkWidget *widget, bool may_grow = false);
// The same for an entry, which then shows the value and takes a peer's text as if it were typed.
void scr_cfg_add_entry(ScrCfg *field, const ktl_script_item_t &item, GtkWidget *entry,
                       std::function<void(std::string text)> typed);
// A wheel that scrolls the form must not change the values under the pointer.
void scr_cfg_let_wheel_pass(GtkWidget *widget);
// Whenever the value was set or loaded.
void scr_cfg_on_value(ScrCfg *field, std::function<void(std::string value)> show);
// With the attribute "remote" a peer can set the field: `set` gets the text of a REMOTE_SET_VALUE.
void scr_cfg_on_remote(ScrCfg *field, const ktl_script_item_t &item, std::function<void(cstr text)> set);
void scr_cfg_on_remote(ScrCfg *field, const ktl_script_item_t &item, int typ,
                       std::function<bool(int akt, cstr text)> set);

void scr_cfg_set_val(ScrCfg *field, cstr value);
// Lets the box check its fields and tell its owner; with `refresh` it also asks for that.
void scr_cfg_changed(ScrCfg *field, bool refresh = true);

GtkWidget *tvk_cfg_box_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent);

namespace ktl {

// The parts of register_fields().
void register_text_fields();
void register_choice_fields();
void register_number_fields();

} // namespace ktl
