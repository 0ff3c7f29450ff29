/*
 * Builds the row of one configuration field from a script item and gives the kinds of field their
 * common helpers. scr_cfg_build creates the widget, reads the attributes and adds the label, then
 * lets the kind's fill function add its widgets, and at last sets sizes and attaches the row to
 * its box. Afterwards the signal "cfg_value_changed" carries a new value to the widgets, while
 * scr_cfg_set_val takes one from them, emits that signal and passes the value on to a remote
 * program. The box must be set first, because labels, sizes and packing all depend on it.
 */
#include "gui/fields/scr_cfg.h"

#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

// The remote callbacks hold a plain pointer to the field. They are removed on "destroy", or a
// later command would reach a dead widget.
static void scr_cfg_init(ScrCfg *self) {
    ktl::connect(self, "destroy", self, [self] {
        self->m.timer.stop();
        ktl_remote_ctrl_rem_obj_all(self);
    });
}

GType scr_cfg_get_type() {
    return ktl::widget_type<ScrCfg, scr_cfg_init>(GTK_TYPE_HBOX, "ScrCfg", [](gpointer klass) {
        ktl::add_signals(klass, {"cfg_value_changed", "cfg_confirm"});
    });
}

namespace {

// "str" is not listed: it and unknown names leave the typ as it was.
constexpr std::pair<const char *, int> types[] = {
    {"int", SCR_CFG_TYP_INT},     {"enum", SCR_CFG_TYP_ENUM},       {"range", SCR_CFG_TYP_RANGE},
    {"crypt", SCR_CFG_TYP_CRYPT}, {"counter", SCR_CFG_TYP_COUNTER}, {"job_counter", SCR_CFG_TYP_JOB_COUNTER}};

// GLib refuses to register a name twice, so a known type is used again. The subclass adds a name
// but no data, hence the sizes of its parent.
GType subclass(const char *name) {
    GType known = g_type_from_name(name);
    return known ? known
                 : g_type_register_static_simple(scr_cfg_get_type(), name, sizeof(GtkHBoxClass), nullptr,
                                                 sizeof(ScrCfg), nullptr, GTypeFlags(0));
}

// A null widget is allowed, since not every kind has a button. A box gets the width as a minimum
// and its height is ignored; other widgets get both, where -1 means the natural size.
void request_size(ScrCfg *self, const ktl_script_item_t &item, GtkWidget *widget, const std::string &what) {
    const int width = scr_cfg_size(self, item, what + "_x"), height = scr_cfg_size(self, item, what + "_y");
    const bool has_parts = GTK_IS_BOX(widget); // which need their room
    if (has_parts)
        ktl::set_min_width(widget, width);
    if (widget)
        gtk_widget_set_size_request(widget, has_parts ? -1 : width, height);
}

bool read_attributes(ScrCfg *self, ktl_script_item_t &item) {
    auto &m = self->m;
    // "job" becomes "job.", as the keys need it; a missing group stays empty, without a dot.
    auto group = [&](const char *id) {
        std::optional<std::string> name = ktl_script_get_str(item, id);
        return name ? *name + "." : "";
    };
    m.var = ktl_script_get_str(item, "var", m.var);
    m.default_var = ktl_script_get_str(item, "default_var", "");
    m.group = group("group");
    m.group_on = group("group_on");
    m.data = ktl_script_get_str(item, "data", "");
    m.code = ktl_script_get_str(item, "code", "");
    m.visible_mask = ktl_script_get_uint(item, "visible_mask").value_or(~0U);
    m.value_default = ktl_script_get_str(item, "default_value");
    // A symbol that is set wins over "default_value"; an empty one leaves that in force.
    if (std::optional<std::string> symbol = ktl_script_get_str(item, "default_env"))
        if (std::string value = ktl_read_env_var(nullptr, symbol, false); !value.empty())
            m.value_default = value;
    m.ktl_env_var = ktl_script_get_int(item, "ktl_env_var", 0);
    m.focus = ktl_script_get_int(item, "focus", 0);
    m.padding = std::clamp(ktl_script_get_int(item, "padding", 0), 0, 1000);
    // Only 1 means editable. Without the attribute a field is editable, except for "cfg_counter".
    m.editable = ktl_script_get_int(item, "editable", item.element != "cfg_counter") == 1;
    m.page_indexe_init = field_number(ktl_script_getenv(item.script, "page_indexe_init")) != 0;
    for (const auto &[name, typ] : types)
        if (ktl_script_get_str(item, "typ") == name)
            m.typ = typ;

    // Without "data_typ" there is nothing to contradict. Only int and str are checked, as the
    // larger types pass at once.
    const int data_typ = ktl_script_get_int(item, "data_typ", m.typ);
    if (m.typ > SCR_CFG_TYP_STR || data_typ == m.typ)
        return true;
    ktl_script_printf_error(item.script, "scr_cfg_script: ERROR: Missmatch datatyp %s\n",
                            m.typ == SCR_CFG_TYP_INT ? "int->str" : "str->int");
    // The mismatch is reported in any case, but a job counter is built all the same; for other
    // elements scr_cfg_build gives up.
    return item.element == "cfg_job_counter";
}

void add_label(ScrCfg *self, const ktl_script_item_t &item) {
    auto &m = self->m;
    // Packed before the fill function runs, so the label comes ahead of the field's widgets.
    m.label = ktl::label(ktl::shown_text(item, "label"));
    gtk_box_pack_start(GTK_BOX(self), m.label, FALSE, FALSE, 2);
    if (m.box->m.is_vertical) {
        gtk_orientable_set_orientation(GTK_ORIENTABLE(self), GTK_ORIENTATION_VERTICAL);
    } else {
        gtk_box_set_spacing(GTK_BOX(self), 6);
        // The size group gives the labels of the box one common width, so that the entries beside
        // them line up.
        gtk_size_group_add_widget(m.box->m.labels.get(), m.label);
    }
    // A width is a least one: a longer translation is not cut off.
    GtkRequisition natural;
    gtk_widget_size_request(m.label, &natural);
    // With "label_x" 100, a label that needs 130 keeps its 130, and one that needs 60 is widened
    // to 100.
    if (scr_cfg_size(self, item, "label_x") > natural.width)
        request_size(self, item, m.label, "label");

    if (ktl_script_get_int(item, "on_off", 0)) {
        m.entry_check_on = gtk_check_button_new();
        gtk_widget_set_tooltip_text(m.entry_check_on, lingo_get_string("common", "Use (Yes/No)"));
        gtk_box_pack_start(GTK_BOX(self), m.entry_check_on, FALSE, FALSE, 2);
    }
}

} // namespace

// The item's own size comes before that of the box. The lower bound of -1 is GTK's mark for the
// natural size.
int scr_cfg_size(ScrCfg *field, const ktl_script_item_t &item, const std::string &name) {
    return std::clamp(ktl_script_get_int(item, name, field->m.box->m.sizes[name]), -1, 10000);
}

// Returns null when the parent is no field box, the attributes contradict each other or the fill
// function fails. The result is what ktl_script_attach returns, which need not be the row itself.
GtkWidget *scr_cfg_build(ktl_script_item_t &item, GtkWidget *parent, const char *type_name,
                         scr_cfg_kind fill) {
    if (!SCR_IS_CFG_BOX(parent)) {
        ktl_script_printf_error(item.script, "tvk_%s_script: ERROR: parent must be a SCR_CFG_BOX\n",
                                item.element.c_str());
        return nullptr;
    }
    auto *self = static_cast<ScrCfg *>(g_object_new(subclass(type_name), nullptr));
    GtkWidget *widget = GTK_WIDGET(self);
    // Needed before add_label and the fill function, which read the layout and sizes of the box.
    self->m.box = reinterpret_cast<ScrCfgBox *>(parent);
    const bool is_sound = read_attributes(self, item);
    add_label(self, item);
    if (!is_sound || !fill(self, item)) {
        // The row has no parent yet that would own it, so a reference holds it while it is
        // destroyed and is dropped afterwards.
        gtk_widget_destroy(ktl::ref(widget).get());
        return nullptr;
    }
    // Comes after the fill function, which is what sets the entry and the button.
    request_size(self, item, self->m.entry, "entry");
    request_size(self, item, self->m.button, "button");
    if (self->m.visible_mask == 0)
        ktl::set_shown(widget, false);
    // A row keeps its height, however large the box is.
    GtkWidget *added = ktl_script_attach(*item.script, item, parent, widget, item.element);
    // "expand" is a property of a direct child, so a row attached in some other way is left out,
    // as is one whose script sets it.
    if (added && gtk_widget_get_parent(added) == parent && !ktl_script_get_attr(item, "expand"))
        gtk_container_child_set(GTK_CONTAINER(parent), added, "expand", FALSE, nullptr);
    return added;
}

// The first widget added becomes the field's entry, which gets the "entry" sizes, so a kind must
// add its main widget first. In a vertical box nothing grows, because it would grow in height.
GtkWidget *scr_cfg_add(ScrCfg *field, GtkWidget *widget, bool may_grow) {
    const bool grows = may_grow && !field->m.box->m.is_vertical;
    gtk_box_pack_start(GTK_BOX(field), widget, grows, grows, field->m.padding);
    if (!field->m.entry)
        field->m.entry = widget;
    return widget;
}

// Keeps scrolling over a page from changing the numbers under the pointer. Stopping the signal
// keeps the widget's own handler from running; returning true instead would also hold the event
// back from the parent.
void scr_cfg_let_wheel_pass(GtkWidget *widget) {
    ktl::connect(widget, "scroll-event", widget, [widget] {
        g_signal_stop_emission_by_name(widget, "scroll-event");
        return false; // so that the parent gets it
    });
}

// A value that is not set yet is shown as an empty text.
void scr_cfg_on_value(ScrCfg *field, std::function<void(std::string)> show) {
    ktl::connect(field, "cfg_value_changed", field, [field, show] { show(field->m.value.value_or("")); });
}

// Without a "remote" attribute nothing is registered. `set` returns false for an action it does
// not know, which is logged. Queries get no answer, as the second callback returns none.
void scr_cfg_on_remote(ScrCfg *field, const ktl_script_item_t &item, int typ,
                       std::function<bool(int, cstr)> set) {
    if (std::optional<std::string> name = ktl_script_get_str(item, "remote"))
        ktl_remote_ctrl_add_obj(
            name, typ, field,
            [field, set](void *, int akt, cstr text) -> std::optional<std::string> {
                if (!set(akt, text))
                    LogPrint(1, "%s: wrong set %d\n", G_OBJECT_TYPE_NAME(field), akt);
                return std::nullopt;
            },
            [](void *, int) { return std::nullopt; });
}

// For fields that take a text: REMOTE_SET_VALUE is the one action accepted.
void scr_cfg_on_remote(ScrCfg *field, const ktl_script_item_t &item, std::function<void(cstr)> set) {
    scr_cfg_on_remote(field, item, REMOTE_ENTRY, [set](int akt, cstr text) {
        if (akt == REMOTE_SET_VALUE)
            set(text);
        return akt == REMOTE_SET_VALUE;
    });
}

// Does not call scr_cfg_changed; the handlers of the number fields do so afterwards.
void scr_cfg_set_val(ScrCfg *field, cstr value) {
    // Copied first, because `value` may point into the field's own value, and handlers of the
    // signal may rewrite that, as the spin button's does.
    const std::string text = value.str();
    field->m.value = text;
    g_signal_emit_by_name(field, "cfg_value_changed");
    // Both texts are escaped, or a quote in them would end the string within the command.
    if (!field->m.remote_id.empty())
        remote_send("set event \"" + lex_esc_str(field->m.remote_id) + "\"  \"" + lex_esc_str(text) + "\";");
}
