/*
 * Builds the parameter widgets that a GUI script asks for. One builder is registered per element
 * name and gets the item and the parent widget. A builder checks the parent, reads the item's
 * attributes, makes the widget and places it; those that show settings are then tied to a source,
 * which is a slot, a script variable or an enclosing setbox. A null result means that no widget
 * came about.
 */
#include "gui/parameters/register.h"

#include "base/core/log.h"
#include "gui/parameters/tvk_barbox.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/parameters/tvk_set.h"
#include "gui/parameters/tvk_setbox.h"
#include "gui/script/builder_helpers.h"
#include "gui/toolkit/layout.h"

namespace {

bool is_container(GtkWidget *parent, const char *builder) {
    if (!GTK_IS_CONTAINER(parent))
        scr_print("%s: ERROR: parent must be a GTK_CONTAINER or GTK_BOX\n", builder);
    return GTK_IS_CONTAINER(parent);
}

// Starts from the defaults of tvk_set_options_t and hands many of them back as the fallback, so an
// attribute that is left out does not disturb them.
tvk_set_options_t read_set_options(const ktl_script_item_t &item) {
    tvk_set_options_t options;
    options.setting = ktl_script_get_str(item, "setting", options.setting);
    options.tip = ktl::shown_text(item, "tooltip").value_or("");
    if (auto size = ktl_script_get_wh(item)) {
        options.width = size->width;
        options.height = size->height;
    }
    options.par_mode = ktl_script_get_uint(item, "par_mode").value_or(0);
    options.icon = ktl_script_get_str(item, "icon", "");
    options.toggle_on = ktl_script_get_str(item, "toggle_on", options.toggle_on);
    options.toggle_off = ktl_script_get_str(item, "toggle_off", options.toggle_off);
    options.mode = ktl_script_get_int(item, "mode", options.mode);
    options.multi = ktl_script_get_double(item, "multi").value_or(options.multi);
    options.div = ktl_script_get_double(item, "div").value_or(options.div);
    options.offset = ktl_script_get_double(item, "offset").value_or(options.offset);
    options.step = ktl_script_get_double(item, "step").value_or(options.step);
    // Values out of range move to the nearest end: 12 digits become 9, and -1 becomes 0.
    options.digits = std::clamp(ktl_script_get_int(item, "digits", 0), 0, 9);
    // GtkUpdateType has the values 0 to 2, so the number is clamped before the cast.
    options.update_policy =
        GtkUpdateType(std::clamp(ktl_script_get_int(item, "update_policy", options.update_policy), 0, 2));
    return options;
}

GtkWidget *tvk_set_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!is_container(parent, __func__))
        return nullptr;
    if (script.verbose && !ktl_script_get_attr(item, "setting"))
        scr_print("tvk_set_script: missing setting\n");
    // Looked up before the set is made, so that an unknown id ends the call without leaving a
    // widget behind.
    auto hide_id = ktl_script_get_str(item, "hide_parent");
    const ktl_script_item_t *hidden_along = ktl_script_item_search_parent_by_id(&item, hide_id);
    if (hide_id && !hidden_along) {
        scr_print("tvk_set_script: ERROR no hide parent found\n");
        return nullptr;
    }
    bool in_box = GTK_IS_BOX(parent);
    GtkWidget *set = ktl_script_attach(script, item, parent, tvk_set_new(read_set_options(item)),
                                       in_box ? "set(1)" : "set(2)",
                                       in_box ? KTL_SCRIPT_ADD_BOX : KTL_SCRIPT_ADD_CONTAINER);
    if (!set) {
        scr_print("tvk_set_script: ERROR add(2) failed\n");
        return nullptr;
    }
    if (hidden_along)
        tvk_set_set_hide_parent(set, hidden_along->widget);
    // Slot 0 counts as given, for the test is whether the attribute is there. With both attributes
    // the set waits for the signal of its slot; otherwise the nearest setbox above takes it in, if
    // there is one. That search needs the set to hang in the widget tree, so it comes after the
    // attaching.
    if (auto slot = ktl_script_get_int(item, "slot"); slot && ktl_script_get_attr(item, "signal_init"))
        tvk_set_signal_settings_init(set, *slot);
    else if (GtkWidget *setbox = gtk_widget_get_ancestor(set, tvk_setbox_get_type()))
        tvk_setbox_append_child(setbox, set);
    return set;
}

GtkWidget *tvk_setbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!GTK_IS_CONTAINER(parent))
        ktl_script_printf_error(&script, "tvk_setbox_script: ERROR: parent must be a GTK_BOX\n");
    GtkWidget *setbox = ktl_script_attach(script, item, parent, tvk_setbox_new(), "settings");
    if (!setbox)
        return nullptr;
    auto variable = ktl_script_get_str(item, "var_skv_par");
    if (!variable)
        std::puts("tvk_setbox_script: WARNING no skv-par variable available");
    // The variable is read anew at each call, so the setup signal finds a set that was stored
    // after the box was made. It yields a plain pointer, and shared_from_this turns that into a
    // share in the ownership.
    auto bind = [&script, setbox, variable] {
        auto *par =
            static_cast<skv_par_t *>(variable ? ktl_script_var_get(&script, "skv-par-t", variable) : nullptr);
        tvk_setbox_set_skv_par(setbox, par ? par->shared_from_this() : nullptr);
    };
    auto setup = [bind] {
        std::puts("Settings bar signal setup received");
        bind();
        return 1;
    };
    ktl_script_signal_add(setbox, ktl_script_get_str(item, "signal_setup", "settings-setup"), setup, &script);
    // Bound at creation as well, for a set that is there already.
    bind();
    return setbox;
}

GtkWidget *tvk_parbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!is_container(parent, __func__))
        return nullptr;
    GtkWidget *parbox = ktl_script_attach(script, item, parent,
                                          tvk_parbox_new(ktl_script_get_int(item, "mask", 2)), "parbox");
    if (!parbox) {
        scr_print("tvk_parbox_script: ERROR add failed\n");
        return nullptr;
    }
    tvk_parbox_sizes_t usual;
    // Sizes and order are merely stored and take effect when a set is bound, so they are given
    // before the slot that will bring one.
    tvk_parbox_set_sizes(parbox, {ktl_script_get_int(item, "label_size", usual.label),
                                  ktl_script_get_int(item, "setting_size", usual.setting),
                                  ktl_script_get_int(item, "fixed_size", usual.fixed)});
    tvk_parbox_set_order(parbox, ktl_script_get_str(item, "order"));
    tvk_parbox_set_slot(parbox, ktl_script_get_int(item, "slot", 0));
    return parbox;
}

GtkWidget *tvk_barbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    // A parent that is no box is reported but still tried, as a plain container.
    if (!GTK_IS_BOX(parent))
        scr_print("tvk_barbox_script: ERROR: parent must be a GTK_BOX\n");
    return ktl_script_attach(script, item, parent, tvk_barbox_new(), "barbox",
                             GTK_IS_BOX(parent) ? KTL_SCRIPT_ADD_BOX : KTL_SCRIPT_ADD_CONTAINER);
}

GtkWidget *tvk_barbox_box_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    if (!TVK_IS_BARBOX(parent)) {
        scr_print("tvk_barbox_box_script: ERROR: parent must be a TVK_BARBOX\n");
        return nullptr;
    }
    auto name = ktl::shown_text(item, "name");
    if (!name)
        dbg_printf("tvk_barbox_script: WARNING name missing\n");
    // The item's widget is entered by hand, since tvk_barbox_append places the row and
    // ktl_script_attach is not called.
    item.widget = ktl::row({}, 0);
    tvk_barbox_append(parent, item.widget, name.value_or("Unknown barbox name"));
    return item.widget;
}

} // namespace

void ktl::register_parameters() {
    ktl_script_register_element("set", tvk_set_script);
    ktl_script_register_element("setbox", tvk_setbox_script);
    ktl_script_register_element("parbox", tvk_parbox_script);
    ktl_script_register_element("barbox", tvk_barbox_script);
    ktl_script_register_element("barbox_box", tvk_barbox_box_script);
}
