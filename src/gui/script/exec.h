// Builds widgets from the items of a script, each by the builder that is registered for its element.
#pragma once

#include "gui/script/script.h"

#include <gtk/gtk.h>

// Makes the item's widget, stores it in the item and attaches it with ktl_script_add. Returns the widget into
// which the item's children are built, `parent` for an element that has no widget, null when it failed.
using ktl_script_builder = GtkWidget *(*)(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent);

// Enters an element into the table, in place of an earlier one of that name. `trace_name` is the builder's
// name in the entry and exit lines, which are written for it while a script is verbose; by default
// "tvk_<element>_script".
void ktl_script_register_element(cstr element, ktl_script_builder builder, cstr trace_name = nullptr);

// Builds the item of that id and all below it into `parent`, which may be null. Null, after a message box,
// when there is no such item or a builder failed; what was attached until then stays.
GtkWidget *ktl_script_exec(ktl_script_t &script, cstr root, GtkWidget *parent);

// How a widget joins its parent, unless the item's "add" says otherwise.
enum : int {
    KTL_SCRIPT_ADD_CONTAINER = 1,
    KTL_SCRIPT_ADD_BOX = 3,     // with the item's "expand", "fill" and "padding"
    KTL_SCRIPT_ADD_TOOLBAR = 4, // a tool item, at the item's "position"
    KTL_SCRIPT_ADD_TOOL_ELEMENT = 5,
    KTL_SCRIPT_ADD_TOOL_WIDGET = 6 // any widget, at the end of a toolbar
};

// 1, with an error that names `name`, when the parent cannot take the child; else 0. An item with "top" is
// left for the owner to attach.
int ktl_script_add(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent, GtkWidget *child,
                   cstr name, int default_add);
// What most builders do with their new widget: store it in the item, add it and return it. When it cannot be
// added it is destroyed, and the result is null.
GtkWidget *ktl_script_attach(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent,
                             GtkWidget *child, cstr name, int default_add = KTL_SCRIPT_ADD_CONTAINER);
