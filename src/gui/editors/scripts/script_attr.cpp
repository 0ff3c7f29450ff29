#include "gui/editors/scripts/script_attr.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "gui/editors/parts.h"
#include "gui/script/script.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <algorithm>
#include <set>

namespace ktl::editors {

namespace {

// One attribute of an item, which may not have it yet.
struct attribute {
    ktl_script_item_t *item;
    std::string id;
    ktl_script_item_t *prototype; // may be null
    std::string file_name;
    std::function<void()> changed;

    const item_attr_t *stored() const { return ktl_script_get_attr(*item, id); }
    int described(cstr what, int otherwise) const {
        return prototype ? ktl_script_get_int(*prototype, what, otherwise) : otherwise;
    }
    int number() const { return ktl_script_get_int(*item, id, described("default", 0)); }

    void set(int typ, cstr text) const {
        if (text.empty())
            std::erase_if(item->attr, [this](const item_attr_t &each) { return each.id == id; });
        else
            ktl_script_item_add_attr(*item, typ, id, text);
        changed();
    }
    void set(int value) const { set(KTL_SCRIPT_ATTR_TYP_INT, std::to_string(value)); }
};

GtkWidget *entry_with(cstr text) {
    GtkWidget *entry = gtk_entry_new();
    gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(text.view()).c_str());
    gtk_widget_set_size_request(entry, 50, -1);
    return entry;
}

template <int typ>
GtkWidget *text_field(const attribute &attr) {
    GtkWidget *entry = entry_with(ktl_script_get_str(*attr.item, attr.id));
    connect(entry, "changed", entry, [=] { attr.set(typ, entry_text(entry)); });
    return entry;
}

GtkWidget *lingo_field(const attribute &attr) {
    item_attr_t was = attr.stored() ? *attr.stored() : item_attr_t();
    GtkWidget *info = entry_with(was.la_info), *group = entry_with(was.la_group),
              *text = entry_with(was.type == KTL_SCRIPT_ATTR_TYP_LINGO ? was.la_string : was.val);
    gtk_widget_set_size_request(text, 110, -1);
    auto store = [=] {
        auto or_file = [&](GtkWidget *entry) {
            return cstr(entry_text(entry)).not_empty().value_or(attr.file_name);
        };
        if (entry_text(text).empty())
            return attr.set(KTL_SCRIPT_ATTR_TYP_LINGO, "");
        ktl_script_item_add_lingo(*attr.item, attr.id, or_file(info), or_file(group), entry_text(text));
        attr.changed();
    };
    for (GtkWidget *entry : {info, group, text})
        connect(entry, "changed", entry, store);
    gtk_widget_set_tooltip_text(info, lingo_get_string("script-view", "Note for the translator"));
    gtk_widget_set_tooltip_text(group, lingo_get_string("script-view", "Group of the translation"));
    return row({info, group, grow(text)}, 2);
}

GtkWidget *range_field(const attribute &attr) {
    int min = attr.described("min", 0), max = std::max(attr.described("max", 2000000000), min);
    if (attr.stored()) {
        min = std::min(min, attr.number());
        max = std::max(max, attr.number());
    }
    GtkObject *range = gtk_adjustment_new(std::clamp(attr.number(), min, max), min, max, 1, 10, 0);
    GtkWidget *spin = gtk_spin_button_new(GTK_ADJUSTMENT(range), 1, 0);
    // By its text: GTK takes a typed number only when the focus leaves, and a panel may go before that.
    connect(spin, "changed", spin,
            [=, shown = int(gtk_adjustment_get_value(GTK_ADJUSTMENT(range)))]() mutable {
                auto typed = parse_int<int>(gtk_entry_get_text(GTK_ENTRY(spin)));
                if (typed && *typed != shown)
                    attr.set(shown = std::clamp(*typed, min, max));
            });
    return spin;
}

GtkWidget *bool_field(const attribute &attr) {
    GtkToggleButton *check = GTK_TOGGLE_BUTTON(gtk_check_button_new());
    gtk_toggle_button_set_active(check, attr.number() != 0);
    connect(check, "toggled", check, [=] { attr.set(gtk_toggle_button_get_active(check)); });
    return GTK_WIDGET(check);
}

GtkWidget *enum_field(const attribute &attr) {
    GtkComboBox *combo = GTK_COMBO_BOX(gtk_combo_box_text_new());
    ktl_script_item_t *list = ktl_script_search_item(attr.prototype, "enum_list");
    if (!list) {
        scr_print("WARNUNG: attribute >%s< no enum list\n", attr.id.c_str());
        return GTK_WIDGET(combo);
    }
    std::vector<int> values;
    std::string text = "Unknown";
    for (const auto &choice : list->children) {
        text = ktl_script_get_str(*choice, "id", text);
        values.push_back(ktl_script_get_int(*choice, "value", values.empty() ? 0 : values.back()));
        gtk_combo_box_text_append_text(GTK_COMBO_BOX_TEXT(combo), valid_utf8(text).c_str());
        if (values.back() == attr.number())
            gtk_combo_box_set_active(combo, int(values.size()) - 1);
    }
    connect(combo, "changed", combo, [=] {
        if (int chosen = gtk_combo_box_get_active(combo); chosen >= 0)
            attr.set(values[chosen]);
    });
    return GTK_WIDGET(combo);
}

std::string key_name(int key) {
    return key ? cstr(gdk_keyval_name(key)).str() : "";
}

std::string modifier_names(int state) {
    std::string text = hotkey_gen_text(state, 'a');
    text.pop_back();
    return text;
}

template <unsigned key_press::*part, std::string (*name)(int)>
GtkWidget *captured_field(const attribute &attr) {
    auto text = [=] { return name(attr.number()); };
    GtkWidget *entry = entry_with(text());
    capture_keys(
        entry, [=](key_press press) { attr.set(int(press.*part)); }, text);
    return entry;
}

constexpr struct field_kind {
    int data_typ;
    lingo_text caption;
    GtkWidget *(*make)(const attribute &);
    bool whole_number = false;
} kinds[] = {
    {KTL_SCRIPT_ATTR_TYP_INT, lingo_text("script-view", "Integer"), range_field, true},
    {KTL_SCRIPT_ATTR_TYP_DOUBLE, lingo_text("script-view", "Double"), text_field<KTL_SCRIPT_ATTR_TYP_DOUBLE>},
    {KTL_SCRIPT_ATTR_TYP_STRING, lingo_text("script-view", "String"), text_field<KTL_SCRIPT_ATTR_TYP_STRING>},
    {KTL_SCRIPT_ATTR_TYP_ENUM, lingo_text("script-view", "Enum"), enum_field, true},
    {KTL_SCRIPT_ATTR_TYP_BOOLEAN, lingo_text("script-view", "Boolean"), bool_field, true},
    {KTL_SCRIPT_ATTR_TYP_ICON, lingo_text("script-view", "String"), text_field<KTL_SCRIPT_ATTR_TYP_STRING>},
    {KTL_SCRIPT_ATTR_TYP_SIGNAL, lingo_text("script-view", "Signal"), text_field<KTL_SCRIPT_ATTR_TYP_STRING>},
    {KTL_SCRIPT_ATTR_TYP_LINGO, lingo_text("script-view", "Language"), lingo_field},
    {KTL_SCRIPT_ATTR_TYP_KEY, lingo_text("script-view", "Key"), captured_field<&key_press::key, key_name>,
     true},
    {KTL_SCRIPT_ATTR_TYP_MODIFIER, lingo_text("script-view", "Modifier"),
     captured_field<&key_press::state, modifier_names>, true}};

const field_kind *kind_of(int data_typ) {
    auto found = std::ranges::find(kinds, data_typ, &field_kind::data_typ);
    return found == std::end(kinds) ? nullptr : found;
}

// The declared one, unless it could not show the value that the item has.
const field_kind *fitting_kind(const attribute &attr) {
    const item_attr_t *stored = attr.stored();
    const field_kind *own =
        stored ? kind_of(stored->type ? stored->type : KTL_SCRIPT_ATTR_TYP_STRING) : nullptr;
    if (!attr.prototype)
        return own;
    std::optional<int> data_typ = ktl_script_get_int(*attr.prototype, "data_typ");
    const field_kind *declared = kind_of(data_typ.value_or(0));
    if (!data_typ)
        LogPrint(1, "TEST %s:%d data_typ NOT FOUND\n", __FILE__, __LINE__);
    else if (!declared)
        LogPrint(1, "TEST %s:%d UNKNOWN DATATYP %d\n", __FILE__, __LINE__, *data_typ);
    else if (stored
             && (stored->type == KTL_SCRIPT_ATTR_TYP_LINGO
                 || (declared->whole_number && !parse_int<int>(cstr(stored->val).view()))))
        return own;
    return declared;
}

void add_line(GtkWidget *panel, cstr caption, cstr id, GtkWidget *field) {
    GtkTable *table = GTK_TABLE(panel);
    guint line = table->nrows;
    gtk_table_attach(table, label(caption, "dim"), 0, 1, line, line + 1, GTK_FILL, GTK_FILL, 0, 0);
    gtk_table_attach(table, label(valid_utf8(id.view())), 1, 2, line, line + 1, GTK_FILL, GTK_FILL, 0, 0);
    gtk_table_attach(table, field, 2, 3, line, line + 1, GtkAttachOptions(GTK_EXPAND | GTK_FILL), GTK_FILL, 0,
                     0);
    gtk_widget_set_name(field, ("value of " + id.str()).c_str());
}

} // namespace

GtkWidget *script_item_panel(ktl_script_item_t &item, const ktl_script_item_t *prototype, cstr file_name,
                             std::function<void()> changed) {
    GtkWidget *panel = gtk_table_new(1, 3, FALSE);
    g_object_set(panel, "row-spacing", 2, "column-spacing", 12, "border-width", 6, nullptr);
    GtkWidget *id = entry_with(item.id);
    connect(id, "changed", id, [&item, id, changed] {
        item.id = entry_text(id);
        changed();
    });
    add_line(panel, nullptr, lingo_get_string("script-view", "Item id"), id);
    gtk_table_attach(GTK_TABLE(panel), gtk_hseparator_new(), 0, 3, 2, 3, GTK_FILL, GTK_FILL, 0, 4);

    std::set<std::string> shown;
    auto add = [&](const std::string &name, ktl_script_item_t *described) {
        attribute attr{&item, name, described, file_name.str(), changed};
        const field_kind *kind = shown.insert(name).second ? fitting_kind(attr) : nullptr;
        if (!kind)
            return;
        GtkWidget *field = kind->make(attr);
        if (auto help = described ? ktl_script_get_str(*described, "help") : std::nullopt)
            gtk_widget_set_tooltip_text(field, valid_utf8(*help).c_str());
        add_line(panel, kind->caption.str(), name, field);
    };
    if (prototype)
        for (const auto &described : prototype->children)
            add(described->id, described.get());
    else
        dbg_printf("No protoype found for >%s<\n", item.element.c_str());
    for (const item_attr_t &attr : item.attr)
        add(attr.id, nullptr);
    return panel;
}

} // namespace ktl::editors
