#include "base/core/ascii.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "base/text/tvk_text.h"
#include "common/ktl_env.h"
#include "common/ui_port.h"
#include "gui/fields/scr_cfg.h"
#include "gui/script/messages.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

static void scr_cfg_box_init(ScrCfgBox *self) {
    self->m.labels = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    gtk_box_set_spacing(GTK_BOX(self), 6);
}

GType scr_cfg_box_get_type() {
    return ktl::widget_type<ScrCfgBox, scr_cfg_box_init>(GTK_TYPE_VBOX, "ScrCfgBox");
}

namespace {

ScrCfgBox *box_of(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, scr_cfg_box_get_type(), ScrCfgBox);
}

// Held, since what they tell their owner may end them.
std::vector<ktl::ref<ScrCfg>> fields_of(gpointer box) {
    std::vector<ktl::ref<ScrCfg>> fields;
    g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(box));
    for (GList *child = children; child; child = child->next)
        if (SCR_IS_CFG(child->data))
            fields.emplace_back(static_cast<ScrCfg *>(child->data));
    return fields;
}

bool is_alive(const ktl::ref<ScrCfg> &field) {
    return gtk_widget_get_parent(GTK_WIDGET(field.get()));
}

// The value stays trimmed, so that what is stored is what the owner was told.
std::optional<std::string> scr_cfg_get_val(ScrCfg *field) {
    if (field->m.value)
        field->m.value = tvk_str_trim(field->m.value);
    return field->m.value;
}

const char *scr_cfg_get_var(ScrCfg *field) {
    return field->m.var.empty() ? "unknown_variable" : field->m.var.c_str();
}

bool takes_focus(const ktl::ref<ScrCfg> &field) {
    return field->m.entry && field->m.typ != SCR_CFG_TYP_JOB_COUNTER;
}

void scr_cfg_set_focus(ScrCfg *field) {
    if (GtkWidget *entry = field->m.entry; entry && gtk_widget_get_can_focus(entry))
        gtk_widget_grab_focus(entry);
    else if (entry)
        gtk_widget_child_focus(entry, GTK_DIR_TAB_FORWARD);
}

void set_first_focus(GtkWidget *box) {
    auto all = fields_of(box), fields = all;
    std::erase_if(fields, [](const auto &field) { return !takes_focus(field) || !field->m.editable; });
    auto preferred = std::ranges::find_if(fields, [](const auto &field) { return field->m.focus; });
    if (!fields.empty())
        scr_cfg_set_focus((preferred != fields.end() ? *preferred : fields[0]).get());
    else if (std::ranges::any_of(all,
                                 [](const auto &field) { return field->m.typ == SCR_CFG_TYP_JOB_COUNTER; }))
        scr_cfg_set_focus(all[0].get());
}

std::optional<std::string> joined(GtkWidget *box, std::string (*part)(ScrCfg *)) {
    std::string all;
    for (const auto &field : fields_of(box))
        all += part(field.get());
    return cstr(all).not_empty();
}

ktl_cfg_t *bound_cfg(GtkWidget *box) {
    auto &m = box_of(box)->m;
    return m.ktl_cfg_var.empty()
               ? nullptr
               : static_cast<ktl_cfg_t *>(ktl_script_var_get(m.script, "ktl-cfg-t", m.ktl_cfg_var));
}

// ---- Handlers of the signals that the element names

int signal_get_cfg(GtkWidget *box, cstr) {
    scr_cfg_box_cfg_get(box, bound_cfg(box));
    return 0;
}

int signal_set_cfg(GtkWidget *box, cstr) {
    ktl_cfg_t *cfg = bound_cfg(box);
    const mask_t flags = scr_cfg_box_get_flags(box);
    if (!scr_cfg_box_cfg_set(box, cfg))
        return 1;
    if (cfg)
        ktl_cfg_id_set_uint(&cfg->item, "KtlProperties.KtlPropFlags", flags);
    return 0;
}

int signal_default(GtkWidget *box, cstr) {
    scr_cfg_box_default(box);
    return 0;
}

int signal_confirm(GtkWidget *box, cstr) {
    for (const auto &field : fields_of(box))
        g_signal_emit_by_name(field.get(), "cfg_confirm");
    return 0;
}

int signal_focus(GtkWidget *box, cstr) {
    set_first_focus(box);
    return 0;
}

int signal_visible(GtkWidget *box, cstr msg) {
    std::string_view cursor = msg.view();
    std::string key, val;
    if (!script_msg_get_next(cursor, key, val) || key.empty() || val.empty()) {
        scr_print("cfg_box: signal_visible: !key || !val\n");
        return 1;
    }
    scr_cfg_box_visible(box, key != "clr", mask_t(std::strtoul(val.c_str(), nullptr, 10)));
    return 0;
}

int signal_set_group0(GtkWidget *box, cstr msg) {
    if (!msg.none())
        for (const auto &field : fields_of(box))
            field->m.group0 = msg.str() + ".";
    return msg.none();
}

int signal_set_value(GtkWidget *box, cstr msg) {
    if (msg.none())
        return 1;
    box_of(box)->m.edit_mode = false;
    std::string key, val;
    for (std::string_view cursor = msg.view(); script_msg_get_next(cursor, key, val);) {
        if (key == "mode" && val.empty()) {
            scr_print("cfg_box: signal_set_value: mode !val\n");
            return 1;
        }
        box_of(box)->m.edit_mode |= key == "mode" && val == "edit";
    }
    return 0;
}

constexpr struct {
    const char *attribute;
    int (*handler)(GtkWidget *box, cstr msg);
    const char *otherwise = nullptr;
} handlers[] = {
    {"signal_confirm", signal_confirm},
    {"signal_set_cfg", signal_set_cfg, "cfg-box-signal-set-cfg"},
    {"signal_get_cfg", signal_get_cfg, "cfg-box-signal-get-cfg"},
    {"signal_set_value", signal_set_value},
    {"signal_default", signal_default},
    {"signal_focus", signal_focus},
    {"signal_visible", signal_visible},
    {"signal_set_group0", signal_set_group0},
};

// A box in a window of its own may outlast its script. It then hears and sends nothing any more.
void fall_silent_with(ktl_script_item_t &item, GtkWidget *widget) {
    auto end = [box = ktl::weak(box_of(widget)), built_before = std::move(item.data)](void *) {
        if (!box)
            return;
        ktl_script_signal_rem_dst(box.get());
        auto &m = box->m;
        m.script = nullptr;
        m.signal_get_cfg = m.signal_length_ok = m.signal_changed = m.signal_refresh = "";
    };
    item.data = std::shared_ptr<void>(nullptr, end);
}

// What the script's owner says goes before the item.
int setting(const ktl_script_item_t &item, const std::string &name, int otherwise) {
    std::string given = ktl_script_getenv(item.script, "cfg_box_" + name).value_or("");
    return ktl::is_digit(given[0]) ? field_number(given) : ktl_script_get_int(item, name, otherwise);
}

} // namespace

GtkWidget *tvk_cfg_box_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!GTK_IS_CONTAINER(parent)) {
        ktl_script_printf_error(&script, "tvk_cfg_box_script: ERROR: parent must be a container\n");
        return nullptr;
    }
    GtkWidget *box = GTK_WIDGET(g_object_new(scr_cfg_box_get_type(), nullptr));
    auto &m = box_of(box)->m;
    m.script = &script;
    fall_silent_with(item, box);
    m.is_vertical = setting(item, "orientation", 0) == 2;
    m.edit_mode = setting(item, "edit_mode", 0) != 0;
    m.of_page = setting(item, "of_page", 0) != 0;
    for (const char *size : {"label_x", "label_y", "entry_x", "entry_y", "button_x", "button_y"})
        m.sizes[size] = setting(item, size, -1);
    m.ktl_cfg_var = ktl_script_get_str(item, "ktl_cfg", "");
    m.signal_get_cfg = ktl_script_get_str(item, "signal_get_cfg", "cfg-box-signal-get-cfg");
    m.signal_length_ok = ktl_script_get_str(item, "signal_length_ok", "");
    m.signal_changed = ktl_script_get_str(item, "signal_changed", "");
    m.signal_refresh = ktl_script_get_str(item, "signal_refresh", "");
    for (const auto &row : handlers)
        if (std::string name = ktl_script_get_str(item, row.attribute, row.otherwise); !name.empty())
            ktl_script_signal_add(
                box, name,
                [box, &row](cstr msg) {
                    ktl::ref held(box);
                    const bool is_locked = box_of(box)->m.lock && row.handler != signal_set_value;
                    if (box_of(box)->m.script->verbose)
                        scr_print("cfg_box: %s%s\n", row.attribute, is_locked ? ": locked" : "");
                    return is_locked ? 1 : row.handler(box, msg);
                },
                &script);
    if (!ktl_script_attach(script, item, parent, box, "cfg_box"))
        return nullptr;
    if (std::optional<std::string> variable = ktl_script_get_str(item, "cfg_box"))
        ktl_script_var_set(&script, "gtk-widget-t", variable, box);
    return box;
}

void scr_cfg_changed(ScrCfg *field, bool refresh) {
    ktl::ref box(field->m.box);
    auto &m = box->m;
    field->m.is_typed |= !m.is_loading;
    auto fields = fields_of(box.get());
    int ok = std::ranges::all_of(fields, [](const auto &each) { return each->m.length_ok; });
    if (!m.is_loading && field->m.length_ok && field->m.length > 0) {
        auto own = std::ranges::find(fields, field, &ktl::ref<ScrCfg>::get);
        auto next = std::find_if(own + (own != fields.end()), fields.end(), takes_focus);
        if (next != fields.end())
            scr_cfg_set_focus(next->get());
    }

    auto send = [&](const std::string &signal, void *data) {
        if (!signal.empty())
            ktl_script_signal_send(signal, nullptr,
                                   {.script = m.script, .src = GTK_WIDGET(box.get()), .user_data = data});
    };
    send(m.signal_changed, &ok);
    if (ok || m.length_ok_old)
        send(m.signal_length_ok, &ok);
    m.length_ok_old = ok;
    if (refresh)
        send(m.signal_refresh, nullptr);
}

void scr_cfg_box_cfg_get(GtkWidget *box, ktl_cfg_t *cfg) {
    ktl::ref self(box_of(box));
    const bool was_loading = std::exchange(self->m.is_loading, true);
    bool lacks_number = false;
    for (const auto &field : fields_of(box)) {
        if (!is_alive(field) || !field_value_load(field->m, cfg, self->m.edit_mode))
            continue;
        lacks_number |= std::exchange(field->m.lacks_number, false);
        field->m.is_typed = false;
        if (field->m.focus && !field->m.ktl_env_var)
            scr_cfg_set_focus(field.get());
        g_signal_emit_by_name(field.get(), "cfg_value_changed");
    }
    self->m.is_loading = was_loading;
    if (lacks_number) // two jobs with one number would have the same files
        ktl::ui_port.message(
            lingo_get_string(
                "scr_cfg",
                "The job counter gives no number now: this job has 0. Correct that with Job > Edit."),
            TVK_STATUS_ERROR);
}

int scr_cfg_box_cfg_set(GtkWidget *box, ktl_cfg_t *cfg) {
    ktl::take_typed_number(box);
    const auto &m = box_of(box)->m;
    bool stored = true, has_symbol = false;
    for (const auto &field : fields_of(box)) {
        if (std::exchange(field->m.is_typed, false) || !m.of_page)
            stored &= field_value_store(field->m, cfg, m.edit_mode);
        has_symbol |= field->m.ktl_env_var;
    }
    if (has_symbol && KTL_ENV)
        stored &= ktl_write_env(nullptr) == 0;
    if (cfg && cfg->cfg)
        stored &= ktl_cfg_write(cfg) == 0;
    if (!stored)
        ktl::ui_port.message(lingo_get_string("scr_cfg", "The settings could not be saved."),
                             TVK_STATUS_ERROR);
    return stored;
}

void scr_cfg_box_default(GtkWidget *box) {
    for (const auto &field : fields_of(box))
        if (field->m.value_default) {
            field->m.value = field->m.value_default;
            g_signal_emit_by_name(field.get(), "cfg_value_changed");
        }
}

void scr_cfg_box_visible(GtkWidget *box, bool set, mask_t mask) {
    for (const auto &field : fields_of(box)) {
        mask_t &current = field->m.visible_mask_cur;
        current = set ? current | mask : current & ~mask;
        ktl::set_shown(GTK_WIDGET(field.get()), current & field->m.visible_mask);
    }
}

void scr_cfg_box_lock(GtkWidget *box) {
    box_of(box)->m.lock = true;
}

void scr_cfg_box_unlock(GtkWidget *box) {
    box_of(box)->m.lock = false;
}

mask_t scr_cfg_box_get_flags(GtkWidget *box) {
    mask_t flags = 0;
    for (const auto &field : fields_of(box))
        flags |= field->m.flags;
    return flags;
}

std::optional<std::string> scr_cfg_box_get_val(GtkWidget *box) {
    return joined(box, [](ScrCfg *field) { return scr_cfg_get_val(field).value_or(""); });
}

std::optional<std::string> scr_cfg_box_get_data(GtkWidget *box) {
    return joined(box, [](ScrCfg *field) { return field_fill_template(field->m.data, field->m.value); });
}

std::optional<std::string> scr_cfg_box_get_code(GtkWidget *box) {
    return joined(box, [](ScrCfg *field) { return field->m.code; });
}

std::optional<std::string> scr_cfg_box_get_var_val(GtkWidget *box, cstr var) {
    for (const auto &field : fields_of(box))
        if (var == scr_cfg_get_var(field.get()))
            return scr_cfg_get_val(field.get());
    return std::nullopt;
}

std::optional<std::string> scr_cfg_box_get_var_val_str(GtkWidget *box) {
    ktl::take_typed_number(box);
    std::optional<std::string> pairs = joined(box, [](ScrCfg *field) -> std::string {
        GtkWidget *check = field->m.entry_check_on;
        if (!field->m.value || (check && !gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(check))))
            return "";
        return scr_cfg_get_var(field) + ('=' + ktl::escape_value(*scr_cfg_get_val(field))) + '&';
    });
    if (pairs)
        pairs->pop_back();
    return pairs;
}

void scr_cfg_box_set_var_val_str(GtkWidget *box, cstr str) {
    const min_lex_msg_t pairs = min_lex_split_msg(str);
    if (pairs.empty())
        return;
    for (const auto &field : fields_of(box)) {
        const bool is_named = min_lex_split_msg_get_id(pairs, scr_cfg_get_var(field.get()));
        if (is_named)
            scr_cfg_set_val(field.get(), min_lex_split_msg_get_str(pairs, scr_cfg_get_var(field.get())));
        if (is_alive(field) && field->m.entry_check_on)
            gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(field->m.entry_check_on), is_named);
    }
}
