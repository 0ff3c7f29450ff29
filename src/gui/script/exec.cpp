/*
 * Builds a widget tree by walking a script's items from the top down and calling the builder
 * registered for each element. ktl_script_exec finds the starting item and tells the user of a
 * failure; the recursive exec runs one builder, then builds the children into the widget it
 * returned. Builders can come back here through ktl_script_attach, which stores the new widget and
 * has ktl_script_add join it to its parent. The element table is shared by all scripts, and an
 * element must be registered before a script that uses it is run.
 */
#include "gui/script/exec.h"

#include "base/core/format.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

#include <map>

namespace {

struct element_t {
    ktl_script_builder builder = nullptr;
    std::string trace_name;
};

// Made at the first call, so a registration finds it ready however early it runs. "__script__" is
// known but has no builder, so running it reports "no script func" instead of "not found".
std::map<std::string, element_t> &elements() {
    static std::map<std::string, element_t> table{{"__script__", {}}};
    return table;
}

// Most errors of the builders do not say which item they are about.
GtkWidget *failed_at(ktl_script_t &script, const ktl_script_item_t &item) {
    // Gives null so that exec can return it directly.
    ktl_script_printf_error(&script, "ERROR: near line %s element >%s< id >%s<\n", item.info.c_str(),
                            item.element.c_str(), item.id.c_str());
    return nullptr;
}

GtkWidget *exec(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (script.verbose) {
        scr_print("exec: entry parent %p\n", static_cast<void *>(parent));
        scr_print("script_exec: element >%s< id >%s<\n", item.element.c_str(), item.id.c_str());
    }
    auto row = elements().find(item.element);
    if (row == elements().end() || !row->second.builder) {
        ktl_script_printf_error(&script, "exec: ERROR element >%s< %s\n", item.element.c_str(),
                                row == elements().end() ? "not found" : "no script func");
        return failed_at(script, item);
    }
    // The reference stays good even if the builder registers further elements, because a std::map
    // does not move its entries.
    const element_t &element = row->second;
    if (script.verbose)
        scr_print("%s: entry\n", element.trace_name.c_str());
    GtkWidget *built = element.builder(script, item, parent);
    if (script.verbose) {
        scr_print("%s: exit widget 0x%p\n", element.trace_name.c_str(), static_cast<void *>(built));
        scr_print("exec: item = %p\n", static_cast<void *>(built));
    }
    // Null always means failure here, so a builder that makes no widget has to return its parent.
    if (!built)
        return failed_at(script, item);
    // Counted by index after the builder has run, so children that builders append to this item
    // are built as well. The first failure skips the remaining siblings and passes up as a plain
    // null; only the item that failed is named in the errors.
    for (std::size_t i = 0; i < item.children.size(); i++)
        if (!exec(script, *item.children[i], built))
            return nullptr;
    if (script.verbose)
        scr_print("exec: exit parent %p\n", static_cast<void *>(built));
    return built;
}

// A missing or unknown "add" falls back to the builder's default; three of the names mean the same
// insertion at a position.
int add_kind(const ktl_script_item_t &item, int otherwise) {
    static const std::map<std::string, int> kinds{
        {"container", KTL_SCRIPT_ADD_CONTAINER},    {"box", KTL_SCRIPT_ADD_BOX},
        {"toolbar", KTL_SCRIPT_ADD_TOOLBAR},        {"tool_insert", KTL_SCRIPT_ADD_TOOLBAR},
        {"toolbar_insert", KTL_SCRIPT_ADD_TOOLBAR}, {"tool_element", KTL_SCRIPT_ADD_TOOL_ELEMENT},
        {"tool_widget", KTL_SCRIPT_ADD_TOOL_WIDGET}};
    auto named = kinds.find(ktl_script_get_str(item, "add", ""));
    return named != kinds.end() ? named->second : otherwise;
}

// A toolbar takes tool items only, so anything else gets one around it.
void insert_into_toolbar(GtkWidget *toolbar, GtkWidget *child, int position) {
    if (!GTK_IS_TOOL_ITEM(child)) {
        GtkWidget *holder = GTK_WIDGET(gtk_tool_item_new());
        gtk_container_add(GTK_CONTAINER(holder), child);
        // The holder belongs to no item, so nobody else knows that it has to be shown.
        gtk_widget_show(holder);
        child = holder;
    }
    // With 3 items, position 7 becomes -1, which appends; 3 is kept and also lands at the end.
    // Negative positions append too.
    int count = gtk_toolbar_get_n_items(GTK_TOOLBAR(toolbar));
    gtk_toolbar_insert(GTK_TOOLBAR(toolbar), GTK_TOOL_ITEM(child), position > count ? -1 : position);
}

} // namespace

void ktl_script_register_element(cstr element, ktl_script_builder builder, cstr trace_name) {
    elements()[element.str()] = {builder,
                                 trace_name.none() ? "tvk_" + element.str() + "_script" : trace_name.str()};
}

GtkWidget *ktl_script_exec(ktl_script_t &script, cstr root, GtkWidget *parent) {
    // Read from the script's top item, which must exist, whatever `root` is. The value stays in
    // the script for later runs.
    script.verbose = ktl_script_get_int(*script.item, "exec_verbose", script.verbose);
    scr_print("script_exec: entry >%s<\n", root.c_str());
    ktl_script_item_t *item = ktl_script_search_item(script.item, root, script.verbose);
    if (!item) {
        ktl_script_printf_error(&script, "script_exec: ERROR no item >%s< found\n", root.c_str());
        tvk_msg_box(parent, ktl::format("ERROR: exec script no item found id >%s<", root.c_str()));
        return nullptr;
    }
    ktl_script_printf(&script, "script_exec: item >%s< found\n", root.c_str());
    GtkWidget *built = exec(script, *item, parent);
    if (!built)
        tvk_msg_box(parent, ktl::format("ERROR: exec script id >%s<", root.c_str()));
    return built;
}

int ktl_script_add(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent, GtkWidget *child,
                   cstr name, int default_add) {
    // Returning 0 makes ktl_script_attach keep the widget, so its children are still built while
    // it has no parent. A "top" of 0 counts as absent.
    if (int top = ktl_script_get_int(item, "top", 0)) {
        script.top = top;
        // Its owner attaches it. That is no fault to show at the terminal.
        script.error_list.emplace_back("ERROR: no parent\n");
        scr_print("ERROR: no parent\n");
        return 0;
    }
    auto refuse = [&](const char *why) {
        ktl_script_printf_error(&script, "ERROR: >%s< add line %s %s\n",
                                name.none() ? "Unknown" : name.c_str(), item.info.c_str(), why);
        return 1;
    };
    auto trace = [&](const std::string &how) {
        if (script.verbose)
            scr_print("ktl_script_add: %s\n", how.c_str());
    };

    switch (int kind = add_kind(item, default_add)) {
    case KTL_SCRIPT_ADD_CONTAINER:
        // The GTK type checks are false for null, so a missing parent ends in an error here and in
        // the cases below, not in a call on null.
        if (!GTK_IS_CONTAINER(parent))
            return refuse("parent must be a CONTAINER");
        trace("container");
        // The toolbar comes first because it accepts tool items only and a plain widget would fail
        // the type test that follows. That test also refuses a second child for a container that
        // holds just one, such as a window: once full, it reports no child type.
        if (GTK_IS_TOOLBAR(parent))
            insert_into_toolbar(parent, child, -1);
        else if (g_type_is_a(G_OBJECT_TYPE(child), gtk_container_child_type(GTK_CONTAINER(parent))))
            gtk_container_add(GTK_CONTAINER(parent), child);
        else
            return refuse("parent has no room for it");
        return 0;
    case KTL_SCRIPT_ADD_BOX: {
        if (!GTK_IS_BOX(parent))
            return refuse("parent must be a BOX");
        auto [expand, fill, padding] = ktl_script_get_box_prop(item);
        trace(ktl::format("box-pack-start expand=%d fill=%d padding=%d", expand, fill, padding));
        // The clamp comes before the conversion to unsigned, where -1 would turn into 4294967295.
        // It gives 0 for -1 and 1000 for 5000.
        gtk_box_pack_start(GTK_BOX(parent), child, expand != 0, fill != 0,
                           guint(std::clamp(padding, 0, 1000)));
        return 0;
    }
    case KTL_SCRIPT_ADD_TOOLBAR:
    case KTL_SCRIPT_ADD_TOOL_ELEMENT:
    case KTL_SCRIPT_ADD_TOOL_WIDGET: {
        if (!GTK_IS_TOOLBAR(parent))
            return refuse("parent must be a TOOLBAR");
        // "position" counts for the toolbar kind alone; the other two append.
        int position = kind == KTL_SCRIPT_ADD_TOOLBAR ? ktl_script_get_int(item, "position", -1) : -1;
        trace(kind == KTL_SCRIPT_ADD_TOOLBAR       ? ktl::format("toolbar position=%d", position)
              : kind == KTL_SCRIPT_ADD_TOOL_WIDGET ? "toolbar append widget"
                                                   : "tool_element");
        if (kind == KTL_SCRIPT_ADD_TOOL_ELEMENT)
            scr_print("ktl_script_add: tool_element: WARNING: deprecated\n");
        insert_into_toolbar(parent, child, position);
        return 0;
    }
    // Reached only through a `default_add` outside the enum, such as 2, since every name in
    // add_kind leads to a case above.
    default:
        refuse("unknown parent");
        return 0;
    }
}

GtkWidget *ktl_script_attach(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent,
                             GtkWidget *child, cstr name, int default_add) {
    item.widget = child;
    if (ktl_script_add(script, item, parent, child, name, default_add)) {
        // at() throws for an unknown element. It holds here because exec found the running builder
        // under this very name, so a builder must not change item.element.
        scr_print("%s: error add widget 0x%p\n", elements().at(item.element).trace_name.c_str(),
                  static_cast<void *>(child));
        // The item's pointer is emptied before the widget goes, so it cannot dangle, and the null
        // returned below makes exec report the item.
        gtk_widget_destroy(ktl::ref(std::exchange(item.widget, nullptr)).get());
    }
    return item.widget;
}
