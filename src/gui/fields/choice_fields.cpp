// Fields whose value is picked: from rows of the script, the OCR languages, or the installed views, icon
// sets, themes and languages.
#include "base/net/remote_ctrl.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/share_folders.h"
#include "common/tesseract.h"
#include "gui/fields/scr_cfg.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <algorithm>

namespace {

bool is_field(GtkWidget *widget, const char *type_name) {
    return widget && cstr(G_OBJECT_TYPE_NAME(widget)) == type_name;
}

std::optional<int> row_of(ScrCfg *field, cstr value) {
    auto &choices = field->m.choices;
    auto found = std::ranges::find(choices, value.str(), &scr_cfg_choice_t::value);
    return value.empty() || found == choices.end() ? std::nullopt
                                                   : std::optional<int>(found - choices.begin());
}

void take_choice(ScrCfg *field, std::size_t row) {
    const scr_cfg_choice_t choice = field->m.choices[row];
    field->m.data = choice.data;
    field->m.code = choice.code;
    const auto in_use = field->m.value_org.empty() ? field->m.value_default : field->m.value_org;
    if (field->m.needs_restart)
        field->m.flags = choice.value != in_use ? mask_t(SCR_CFG_NEEDS_RESTART) : 0;
    if (field->m.value != choice.value)
        scr_cfg_set_val(field, choice.value);
}

// ---- Combos

void add_row(ScrCfg *field, cstr label, scr_cfg_choice_t choice) {
    std::string text = ktl::valid_utf8(label.view());
    if (global_prop.tvk_mode & 0x400)
        text += "   " + ktl::valid_utf8(choice.value);
    field->m.choices.push_back(std::move(choice));
    gtk_combo_box_text_append_text(GTK_COMBO_BOX_TEXT(field->m.entry), text.c_str());
}

// A value without a row gives way to the default; an empty one shows the first row. With `keeps_empty` that
// does not choose it.
void add_combo(ScrCfg *field, const ktl_script_item_t &item, bool keeps_empty, bool refresh = true) {
    GtkComboBox *combo = GTK_COMBO_BOX(scr_cfg_add(field, gtk_combo_box_text_new()));
    field->m.length = 1;
    scr_cfg_let_wheel_pass(GTK_WIDGET(combo));
    gulong picked = ktl::connect(combo, "changed", field, [field, combo, refresh] {
        if (int row = gtk_combo_box_get_active(combo); row >= 0) {
            take_choice(field, row);
            scr_cfg_changed(field, refresh);
        }
    });
    auto show = [field, combo, picked, keeps_empty] {
        auto &m = field->m;
        // A page keeps what was typed before the field became a choice.
        if (m.box->m.of_page && !cstr(m.value).empty() && !row_of(field, m.value))
            add_row(field, m.value, {*m.value});
        if (!m.value || (!m.value->empty() && !row_of(field, m.value)))
            m.value = cstr(m.value_default).not_empty();
        const bool is_empty = cstr(m.value).empty();
        std::optional<int> row = is_empty ? 0 : row_of(field, m.value);
        if (!row || m.choices.empty())
            return;
        g_signal_handler_block(combo, picked);
        const bool moves = gtk_combo_box_get_active(combo) != *row;
        gtk_combo_box_set_active(combo, *row);
        g_signal_handler_unblock(combo, picked);
        if (is_empty && keeps_empty)
            return;
        take_choice(field, *row);
        if (moves)
            scr_cfg_changed(field);
    };
    ktl::connect(field, "cfg_value_changed", field, show);
    ktl::connect(field, "show", field, [field, show] {
        const bool was_loading = std::exchange(field->m.box->m.is_loading, true);
        if (!field->m.value)
            show();
        field->m.box->m.is_loading = was_loading;
    });
    scr_cfg_on_remote(field, item, [field](cstr text) { scr_cfg_set_val(field, text); });
}

bool fill_combo(ScrCfg *field, ktl_script_item_t &item) {
    add_combo(field, item, false);
    return true;
}

GtkWidget *tvk_cfg_combo_entry_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!is_field(parent, "ScrCfgCombo")) {
        ktl_script_printf_error(&script,
                                "tvk_cfg_combo_script_entry: ERROR: parent must be a SCR_CFG_COMBO\n");
        return nullptr;
    }
    add_row(reinterpret_cast<ScrCfg *>(parent), ktl_script_get_str(item, "label"),
            {ktl_script_get_str(item, "value", ""), ktl_script_get_str(item, "data", ""),
             ktl_script_get_str(item, "code", "")});
    return parent;
}

bool fill_tesseract(ScrCfg *field, ktl_script_item_t &item) {
    add_combo(field, item, true, false);
    if (auto languages =
            KTL_ENV ? get_tesseract_key_val_list(KTL_ENV->path_tesseract_tessdata) : std::nullopt)
        for (const auto &[code, name] : *languages)
            add_row(field, name, {code, code});
    return true;
}

bool fill_with_share(ScrCfg *field, const ktl_script_item_t &item, const std::string &share) {
    add_combo(field, item, true);
    if (!KTL_ENV)
        return true;
    const ktl_env_t &env = *KTL_ENV;
    const struct {
        const char *name;
        const std::string &custom, &system;
    } shares[] = {{"views", env.path_view_custom, env.path_view_system},
                  {"icons", env.path_icon_custom, env.path_icon_system},
                  {"themes", env.path_theme_custom, env.path_theme_system},
                  {"languages", env.language.path_custom, env.language.path_system}};
    for (const auto &[name, custom, system] : shares)
        if (share == name) {
            field->m.needs_restart = share != "views";
            for (const auto &[label, folder] : ktl::share_folders(custom, system))
                add_row(field, label, {folder, field->m.data, field->m.code});
        }
    return true;
}

bool fill_view_combo(ScrCfg *field, ktl_script_item_t &item) {
    return fill_with_share(field, item, "views");
}

bool fill_icon_combo(ScrCfg *field, ktl_script_item_t &item) {
    return fill_with_share(field, item, "icons");
}

bool fill_theme_combo(ScrCfg *field, ktl_script_item_t &item) {
    return fill_with_share(field, item, "themes");
}

bool fill_share_combo(ScrCfg *field, ktl_script_item_t &item) {
    std::optional<std::string> share = ktl_script_get_str(item, "share");
    if (!share)
        scr_print("tvk_cfg_share_combo_script: ERROR share needed: exit widget 0x%p\n",
                  static_cast<void *>(field));
    return share && fill_with_share(field, item, *share);
}

// ---- Radio buttons

bool fill_radio(ScrCfg *field, ktl_script_item_t &item) {
    scr_cfg_add(field, ktl::column({}, 0));
    field->m.length = 1;
    field->m.remote_id = ktl_script_get_str(item, "remote", "");
    scr_cfg_on_value(field, [field](std::string value) {
        auto &choices = field->m.choices;
        auto found = std::ranges::find(choices, value, &scr_cfg_choice_t::value);
        if (found == choices.end() && value.empty()) // a button is always on: what it says is the value
            found = choices.begin();
        if (found == choices.end())
            return;
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(found->radio), TRUE);
        field->m.value = found->value;
        field->m.data = found->data;
    });
    scr_cfg_on_remote(field, item, REMOTE_EVENT, [field](int, cstr text) {
        if (text.none())
            return false;
        field->m.value = text.str();
        g_signal_emit_by_name(field, "cfg_value_changed");
        return true;
    });
    return true;
}

GtkWidget *tvk_cfg_radio_entry_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!is_field(parent, "ScrCfgRadio")) {
        ktl_script_printf_error(&script,
                                "tvk_cfg_radio_entry_script: ERROR: parent must be a SCR_CFG_RADIO\n");
        return nullptr;
    }
    auto *field = reinterpret_cast<ScrCfg *>(parent);
    auto &choices = field->m.choices;
    GtkWidget *radio = item.widget = gtk_radio_button_new_with_label_from_widget(
        choices.empty() ? nullptr : GTK_RADIO_BUTTON(choices[0].radio),
        ktl::shown_text(item, "label").value_or("").c_str());
    ktl::pack(field->m.entry, {radio});
    choices.push_back(
        {ktl_script_get_str(item, "value", ""), ktl_script_get_str(item, "data", ""), field->m.code, radio});
    ktl::connect(radio, "toggled", field, [field, radio, row = choices.size() - 1] {
        if (!gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(radio)))
            return;
        field->m.data = field->m.choices[row].data;
        scr_cfg_set_val(field, field->m.choices[row].value);
        scr_cfg_changed(field);
    });
    return radio;
}

} // namespace

void ktl::register_choice_fields() {
    scr_cfg_register<fill_combo>("cfg_combo", "ScrCfgCombo");
    scr_cfg_register<fill_tesseract>("cfg_tesseract", "ScrCfgTesseract");
    scr_cfg_register<fill_view_combo>("cfg_view_combo", "ScrCfgViewCombo");
    scr_cfg_register<fill_icon_combo>("cfg_icon_combo", "ScrCfgIconCombo");
    scr_cfg_register<fill_theme_combo>("cfg_theme_combo", "ScrCfgThemeCombo");
    scr_cfg_register<fill_share_combo>("cfg_share_combo", "ScrCfgShareCombo");
    scr_cfg_register<fill_radio>("cfg_radio", "ScrCfgRadio");
    ktl_script_register_element("cfg_combo_entry", tvk_cfg_combo_entry_script);
    ktl_script_register_element("cfg_radio_entry", tvk_cfg_radio_entry_script);
}
