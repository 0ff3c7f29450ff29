#include "gui/toolkit/toolbar.h"

#include "gui/toolkit/widget.h"

namespace {

// `widget` matters only for radio buttons and for the default case, where it must not be null.
// There a tool item is taken as it is, and any other widget is wrapped in one.
GtkToolItem *new_item(GtkToolbarChildType type, GtkWidget *widget) {
    switch (type) {
    case GTK_TOOLBAR_CHILD_SPACE:
        return gtk_separator_tool_item_new();
    case GTK_TOOLBAR_CHILD_BUTTON:
        return gtk_tool_button_new(nullptr, nullptr);
    case GTK_TOOLBAR_CHILD_TOGGLEBUTTON:
        return gtk_toggle_tool_button_new();
    case GTK_TOOLBAR_CHILD_RADIOBUTTON:
        return widget ? gtk_radio_tool_button_new_from_widget(GTK_RADIO_TOOL_BUTTON(widget))
                      : gtk_radio_tool_button_new(nullptr);
    default:
        if (GTK_IS_TOOL_ITEM(widget))
            return GTK_TOOL_ITEM(widget);
        GtkToolItem *item = gtk_tool_item_new();
        gtk_container_add(GTK_CONTAINER(item), widget);
        return item;
    }
}

} // namespace

GtkToolItem *tvk_toolbar_append_space(GtkWidget *toolbar) {
    return tvk_toolbar_append_element(toolbar, GTK_TOOLBAR_CHILD_SPACE, nullptr, nullptr, nullptr, nullptr);
}

GtkToolItem *tvk_toolbar_append_element(GtkWidget *toolbar, GtkToolbarChildType type, GtkWidget *widget,
                                        cstr text, cstr tooltip, GtkWidget *icon) {
    GtkToolItem *item = new_item(type, widget);
    if (!tooltip.empty())
        gtk_tool_item_set_tooltip_text(item, tooltip.c_str());
    // Label and icon apply to tool buttons only; a separator or a wrapped widget skips both.
    if (GTK_IS_TOOL_BUTTON(item) && !text.empty())
        gtk_tool_button_set_label(GTK_TOOL_BUTTON(item), text.c_str());
    if (GTK_IS_TOOL_BUTTON(item) && icon)
        gtk_tool_button_set_icon_widget(GTK_TOOL_BUTTON(item), icon);
    gtk_toolbar_insert(GTK_TOOLBAR(toolbar), item, -1);
    gtk_widget_show_all(GTK_WIDGET(item));
    return item;
}

// `make` runs when GTK asks for the entry, not here, so the entry reflects the button at that
// moment. Returning true tells GTK that the matter is settled and that it needs no entry of its
// own.
void tvk_toolbar_set_menu_entry(GtkToolItem *item, std::function<GtkWidget *()> make) {
    ktl::connect(item, "create-menu-proxy", item, [item, make = std::move(make)] {
        gtk_tool_item_set_proxy_menu_item(item, "entry", make());
        return true;
    });
}

GtkWidget *tvk_toolbar_new_button_entry(GtkWidget *button, cstr label) {
    const bool is_toggle = GTK_IS_TOGGLE_BUTTON(button);
    GtkWidget *entry = is_toggle ? gtk_check_menu_item_new_with_label(label.c_str())
                                 : gtk_menu_item_new_with_label(label.c_str());
    // Must come before the "activate" handler is connected: changing the state of a check item
    // activates it, which would press the button.
    if (is_toggle)
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(entry),
                                       gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(button)));
    ktl::connect(entry, "activate", button, [button] { gtk_button_clicked(GTK_BUTTON(button)); });
    gtk_widget_set_sensitive(entry, gtk_widget_is_sensitive(button));
    // An entry for a hidden button is passed over by show_all and so stays out of the menu.
    gtk_widget_set_no_show_all(entry, !gtk_widget_get_visible(button));
    return entry;
}
