#include "base/core/report.h"
#include "gui/script/builder_helpers.h"
#include "gui/script/signal_control.h"
#include "gui/signals/menu_keys.h"
#include "gui/toolkit/widget.h"

using ktl::signal_control;

namespace {

// `builder` is named in the error for a parent that is no menu; the build goes on all the same.
GtkWidget *place(ktl_script_item_t &item, GtkWidget *parent, GtkWidget *entry, const char *builder) {
    item.widget = entry;
    ktl_script_check_set_tooltip(item);
    if (GTK_IS_MENU_SHELL(parent)) {
        int position = ktl_script_get_int(item, "insert", ktl_script_get_int(item, "prepend", 0) ? 0 : -1);
        gtk_menu_shell_insert(GTK_MENU_SHELL(parent), entry, position);
    } else {
        ktl_script_printf_error(item.script, "%s: ERROR: parent must be a GTK_MENU_SHELL\n", builder);
        ktl::keep_unattached(item);
    }
    return entry;
}

std::string label_of(const ktl_script_item_t &item) {
    return ktl::shown_text(item, "label").value_or("unknown label");
}

void bind_entry(const ktl_script_item_t &item, cstr signal) {
    signal_control::of(item.widget).set_signal(signal);
    ktl_script_check_add_key(item, signal);
    ktl::show_key_in_entry(item.widget, signal);
}

void activate_for_peer(GtkWidget *entry, int) {
    std::puts("scr_menu_item_set: clicked");
    gtk_menu_item_activate(GTK_MENU_ITEM(entry));
}

GtkWidget *bind_command(const ktl_script_item_t &item) {
    std::string signal = ktl_script_get_str(item, "signal", "");
    bind_entry(item, signal);
    auto &control = signal_control::of(item.widget);
    control.read_action(item);
    control.set_remote(ktl_script_get_str(item, "remote"), REMOTE_BUTTON, activate_for_peer,
                       "scr_menu_item_get");
    if (!signal.empty() || ktl_script_get_attr(item, "signal_prg"))
        ktl::connect(item.widget, "activate", item.widget, [&control, signal] {
            ktl::report("tvk_menu_script_activate: >%s<\n", signal.c_str());
            control.fire();
        });
    return item.widget;
}

GtkWidget *tvk_menu_bar_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_attach(script, item, parent, gtk_menu_bar_new(), "menu");
}

GtkWidget *tvk_menu_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    item.widget = gtk_menu_new();
    if (auto title = ktl::shown_text(item, "title"))
        gtk_menu_set_title(GTK_MENU(item.widget), title->c_str());
    if (GTK_IS_MENU_ITEM(parent) && !gtk_menu_item_get_submenu(GTK_MENU_ITEM(parent))) {
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(parent), item.widget);
    } else {
        ktl_script_printf_error(
            &script, "tvk_menu_script: ERROR: line %s parent must be a GTK_MENU_ITEM without menu\n",
            item.info.c_str());
        ktl::keep_unattached(item);
    }
    return item.widget;
}

GtkWidget *tvk_menu_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    place(item, parent, gtk_menu_item_new_with_mnemonic(label_of(item).c_str()), __func__);
    return bind_command(item);
}

GtkWidget *tvk_menu_image_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    auto label = ktl::shown_text(item, "label");
    GtkWidget *entry =
        label ? gtk_image_menu_item_new_with_mnemonic(label->c_str()) : gtk_image_menu_item_new();
    if (auto signal = ktl_script_get_str(item, "signal")) {
        gtk_image_menu_item_set_image(GTK_IMAGE_MENU_ITEM(entry), ktl_script_get_icon_image(item, signal));
        gtk_image_menu_item_set_always_show_image(GTK_IMAGE_MENU_ITEM(entry), TRUE);
    }
    place(item, parent, entry, __func__);
    return bind_command(item);
}

GtkWidget *tvk_check_menu_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *entry =
        place(item, parent, gtk_check_menu_item_new_with_mnemonic(label_of(item).c_str()), __func__);
    std::string signal = ktl_script_get_str(item, "signal", "");
    auto &control = signal_control::of(entry);
    control.radio =
        ktl_script_get_int(item, "radio", 0) || script_signal_get_properties(signal).typ == SIGNAL_TYP_RADIO;
    gtk_check_menu_item_set_draw_as_radio(GTK_CHECK_MENU_ITEM(entry), control.radio);
    control.make_toggle("check_menu_item_update");
    bind_entry(item, signal);
    return entry;
}

GtkWidget *tvk_separator_menu_item_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    return place(item, parent, gtk_separator_menu_item_new(), "tvk_separator_menu_item");
}

} // namespace

void ktl::register_menu_elements() {
    ktl_script_register_element("menu_bar", tvk_menu_bar_script);
    ktl_script_register_element("menu", tvk_menu_script);
    ktl_script_register_element("menu_item", tvk_menu_item_script);
    ktl_script_register_element("menu_image_item", tvk_menu_image_item_script);
    ktl_script_register_element("menu_check_item", tvk_check_menu_item_script, "tvk_check_menu_item_script");
    ktl_script_register_element("menu_separator_item", tvk_separator_menu_item_script,
                                "tvk_separator_menu_item_script");
}
