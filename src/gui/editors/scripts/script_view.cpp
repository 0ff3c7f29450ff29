#include "gui/editors/scripts/script_view.h"

#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/ktl_env.h"
#include "gui/editors/parts.h"
#include "gui/editors/scripts/script_attr.h"
#include "gui/editors/scripts/script_text.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"

using namespace ktl::editors;

// The rows say where an item stands, since GTK moves them by itself; the items are not linked to each other.
struct TvkScriptView {
    GtkVBox parent;
    struct {
        GtkWidget *paned, *item_view, *list_view, *help, *attr_box;
        GtkWidget *button_verbose, *entry_root, *status_line;
        ktl::ref<GtkTreeStore> item_store;
        ktl::ref<GtkListStore> list_store;
        std::unique_ptr<ktl_script_t> script;
        std::vector<std::unique_ptr<ktl_script_item_t>> items; // all but its root, removed ones too
        std::string script_file;
        std::optional<std::string> file_text; // as the operator knows that file
        std::optional<std::string> prototype_file;
        bool changed, reorders;
    } m;
};

namespace {

enum { COL_ELEMENT, COL_ITEM, COL_ID }; // the list of elements has the first two
enum class place { child, before, after };

constexpr const char *paned_setting = "ScriptView.PanedMain";
const GtkTargetEntry element_target = {const_cast<char *>("STRING"), GTK_TARGET_SAME_APP, 0};

TvkScriptView *cast(GtkWidget *view) {
    return G_TYPE_CHECK_INSTANCE_CAST(view, tvk_script_view_get_type(), TvkScriptView);
}

ktl_script_item_t &item_at(gpointer store, GtkTreeIter row) {
    return *value_at<ktl_script_item_t *>(store, row, COL_ITEM);
}

void tell(TvkScriptView *self, const char *icon, const char *text) {
    tvk_status_msg(GTK_WIDGET(self), icon_get(icon), text);
}

void show_status(TvkScriptView *self, int level, cstr text) {
    tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line), level, text);
}

void show_ready(TvkScriptView *self) {
    show_status(self, STATUS_LINE_READY, lingo_get_string("status-line", "Ready"));
}

ktl_script_print_func script_printf(TvkScriptView *self) {
    return [view = ktl::weak(self)](const std::string &text) {
        if (view)
            show_status(view.get(), text.find("ERROR") == text.npos ? STATUS_LINE_INFO : STATUS_LINE_ERROR,
                        text);
        ktl::report("%s\n", text.c_str());
    };
}

void set_row(GtkTreeStore *store, GtkTreeIter row, ktl_script_item_t &item) {
    gtk_tree_store_set(store, &row, COL_ELEMENT, item.element.c_str(), COL_ID, item.id.c_str(), COL_ITEM,
                       &item, -1);
}

void append_tree(GtkTreeStore *store, GtkTreeIter *parent, ktl_script_item_t &item) {
    GtkTreeIter row;
    gtk_tree_store_append(store, &row, parent);
    set_row(store, row, item);
    for (const auto &child : item.children)
        append_tree(store, &row, *child);
}

// Copies the items of the rows below `parent` into `target`. The root's row stands for its children only, so
// that nothing is lost that was dragged beside it.
void copy_rows(TvkScriptView *self, GtkTreeIter *parent, ktl_script_item_t &target) {
    for (GtkTreeIter row : rows_of(self->m.item_store.get(), parent)) {
        const ktl_script_item_t &item = item_at(self->m.item_store.get(), row);
        if (&item == self->m.script->tree.get()) {
            copy_rows(self, &row, target);
            continue;
        }
        auto &copy = ktl_script_item_add_child(target, ktl_script_item_new(nullptr, item.element, item.id));
        copy.attr = item.attr;
        copy_rows(self, &row, copy);
    }
}

// None, after a box, when the script has no item.
std::optional<std::string> edited_text(TvkScriptView *self) {
    ktl_script_item_t root;
    copy_rows(self, nullptr, root);
    if (root.children.empty()) {
        tell(self, "dlg_info", lingo_get_string("script-view", "INFO: nothing to do"));
        return std::nullopt;
    }
    root.attr = self->m.script->tree->attr;
    return script_text(*self->m.script, root);
}

void show_attributes(TvkScriptView *self) {
    auto &m = self->m;
    ktl::destroy_children(m.attr_box);
    std::optional<GtkTreeIter> row = selected_row(m.item_view);
    if (!row)
        return;
    ktl_script_item_t &item = item_at(m.item_store.get(), *row);
    auto changed = [&m, &item] {
        m.changed = true;
        if (auto now = selected_row(m.item_view); now && &item_at(m.item_store.get(), *now) == &item)
            set_row(m.item_store.get(), *now, item);
    };
    ktl::pack(m.attr_box,
              {script_item_panel(item, ktl_script_search_prototype(m.script->prototype.get(), item.element),
                                 tvk_split_file_part(m.script_file), changed)});
    gtk_widget_show_all(m.attr_box);
}

const ktl_script_item_t *selected_element(TvkScriptView *self) {
    std::optional<GtkTreeIter> row = selected_row(self->m.list_view);
    return row ? &item_at(self->m.list_store.get(), *row) : nullptr;
}

void show_help(TvkScriptView *self) {
    const ktl_script_item_t *element = selected_element(self);
    std::string help = element ? ktl_script_get_str(*element, "help", "") : "";
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(self->m.help)),
                             ktl::valid_utf8(help).c_str(), -1);
}

void add_item(TvkScriptView *self, std::optional<GtkTreeIter> at, place where) {
    auto &m = self->m;
    GtkTreeStore *store = m.item_store.get();
    const ktl_script_item_t *element = selected_element(self);
    if (at && where != place::child && gtk_tree_store_iter_depth(store, &*at) == 0)
        return tell(self, "dlg_info", lingo_get_string("script-view", "INFO: new item can't be root"));
    if (!at || !element)
        return tell(self, "dlg_info", lingo_get_string("script-view", "INFO: no selection"));
    GtkTreeIter row;
    if (where == place::child)
        gtk_tree_store_append(store, &row, &*at);
    else
        (where == place::before ? gtk_tree_store_insert_before : gtk_tree_store_insert_after)(store, &row,
                                                                                              nullptr, &*at);
    set_row(store, row, *m.items.emplace_back(ktl_script_item_new(m.script.get(), element->element)));
    GtkTreePath *path = gtk_tree_model_get_path(GTK_TREE_MODEL(store), &row);
    gtk_tree_view_expand_to_path(GTK_TREE_VIEW(m.item_view), path);
    gtk_tree_path_free(path);
    select_row(m.item_view, row);
    m.changed = true;
}

// The root stays, or nothing could be added any more.
void remove_item(TvkScriptView *self) {
    GtkTreeStore *store = self->m.item_store.get();
    std::optional<GtkTreeIter> row = selected_row(self->m.item_view);
    if (!row)
        return;
    bool is_root = &item_at(store, *row) == self->m.script->tree.get();
    for (GtkTreeIter removed : is_root ? rows_of(store, &*row) : std::vector{*row})
        gtk_tree_store_remove(store, &removed);
}

std::vector<menu_entry> adding_entries(TvkScriptView *self, const std::string &prefix) {
    auto adding = [self](place where) {
        return [=] { add_item(self, selected_row(self->m.item_view), where); };
    };
    return {{prefix + lingo_get_string("script-view", "Append child"), adding(place::child)},
            {},
            {prefix + lingo_get_string("script-view", "Prepend sibling"), adding(place::before)},
            {prefix + lingo_get_string("script-view", "Append sibling"), adding(place::after)}};
}

std::vector<menu_entry> item_menu(TvkScriptView *self) {
    std::vector<menu_entry> menu;
    if (const ktl_script_item_t *element = selected_element(self)) {
        menu = adding_entries(self, '[' + element->element + "]        ");
        menu.emplace_back();
    }
    menu.push_back({lingo_get_string("script-view", "Remove"), [self] { remove_item(self); }});
    return menu;
}

// The tree either takes elements or lets its rows be moved.
void set_reorder(TvkScriptView *self, bool on) {
    GtkTreeView *tree = GTK_TREE_VIEW(self->m.item_view);
    self->m.reorders = on;
    gtk_tree_view_unset_rows_drag_dest(tree);
    gtk_tree_view_set_reorderable(tree, on);
    if (!on)
        gtk_tree_view_enable_model_drag_dest(tree, &element_target, 1, GDK_ACTION_COPY);
}

// What is dropped is the selected element, so no data has to travel.
bool drop_element(TvkScriptView *self, GdkDragContext *drag, int x, int y, guint time) {
    auto &m = self->m;
    if (m.reorders)
        return false;
    GtkTreePath *path = nullptr;
    gtk_tree_view_get_dest_row_at_pos(GTK_TREE_VIEW(m.item_view), x, y, &path, nullptr);
    GtkTreeIter row;
    bool taken = path && gtk_drag_get_source_widget(drag) == m.list_view
                 && gtk_tree_model_get_iter(GTK_TREE_MODEL(m.item_store.get()), &row, path);
    gtk_tree_path_free(path);
    gtk_drag_finish(drag, taken, FALSE, time);
    if (taken)
        add_item(self, row, place::before);
    return true;
}

void run_script(TvkScriptView *self) {
    auto &m = self->m;
    std::optional<std::string> text = edited_text(self);
    if (!text)
        return;
    auto script = ktl_script_load_from_mem(text, 0, 0, 0, script_printf(self));
    if (!script)
        return tell(self, "dlg_error", lingo_get_string("script-view", "ERROR: load ktl script"));
    script->verbose = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.button_verbose));
    ktl::weak alive(self);
    try_script(GTK_WIDGET(self), *script, entry_text(m.entry_root));
    if (alive)
        show_ready(self);
}

bool may_discard(TvkScriptView *self) {
    return !self->m.changed || confirm_discard(GTK_WIDGET(self));
}

void choose_script(TvkScriptView *self) {
    ktl::weak view(GTK_WIDGET(self));
    auto file = file_sel_read(view.get(), lingo_get_string("script-view", "Load script"),
                              tvk_split_path(self->m.script_file), nullptr);
    if (file && view && may_discard(self) && view)
        tvk_script_view_set_file(view.get(), file);
}

GtkWidget *item_panes(TvkScriptView *self) {
    auto &m = self->m;
    m.item_store =
        ktl::ref<GtkTreeStore>::adopt(gtk_tree_store_new(3, G_TYPE_STRING, G_TYPE_POINTER, G_TYPE_STRING));
    m.item_view = table("items", m.item_store.get());
    g_object_set(m.item_view, "enable-tree-lines", TRUE, "enable-grid-lines", GTK_TREE_VIEW_GRID_LINES_NONE,
                 nullptr);
    add_column(m.item_view, lingo_get_string("script-view", "Item name"), COL_ELEMENT);
    add_column(m.item_view, lingo_get_string("script-view", "Item id"), COL_ID);
    on_selection(m.item_view, self, [self] { show_attributes(self); });
    set_context_menu(m.item_view, self, [self] { return item_menu(self); });
    ktl::connect(m.item_store.get(), "row-deleted", self, [&m] { m.changed = true; }); // also by a move
    ktl::connect(m.item_view, "drag-drop", self, [self](GdkDragContext *drag, int x, int y, guint time) {
        return drop_element(self, drag, x, y, time);
    });
    set_reorder(self, false);

    m.attr_box = ktl::column({});
    GtkWidget *viewport = gtk_viewport_new(nullptr, nullptr);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(viewport), m.attr_box);
    m.paned = gtk_hpaned_new();
    // The tree does not grow with the window: the divider would move right each time that it opens.
    gtk_paned_pack1(GTK_PANED(m.paned), ktl::scrolled(m.item_view), FALSE, FALSE);
    gtk_paned_pack2(GTK_PANED(m.paned), ktl::scrolled(viewport), TRUE, FALSE);
    gtk_paned_set_position(GTK_PANED(m.paned), ktl_env_cfg_get_int(nullptr, paned_setting, 380));
    return m.paned;
}

GtkWidget *element_column(TvkScriptView *self) {
    auto &m = self->m;
    m.list_store = list_store({G_TYPE_STRING, G_TYPE_POINTER});
    m.list_view = table("elements", m.list_store.get());
    add_column(m.list_view, lingo_get_string("script-view", "Item name"), COL_ELEMENT);
    on_selection(m.list_view, self, [self] { show_help(self); });
    set_context_menu(m.list_view, self, [self] { return adding_entries(self, ""); });
    gtk_tree_view_enable_model_drag_source(GTK_TREE_VIEW(m.list_view), GDK_BUTTON1_MASK, &element_target, 1,
                                           GDK_ACTION_COPY);
    m.help = gtk_text_view_new();
    g_object_set(m.help, "name", "help", "editable", FALSE, "accepts-tab", FALSE, "cursor-visible", FALSE,
                 "wrap-mode", GTK_WRAP_WORD, "left-margin", 6, "right-margin", 6, "pixels-above-lines", 4,
                 nullptr);
    GtkWidget *help = ktl::scrolled(m.help);
    gtk_widget_set_size_request(help, 240, 140);
    return ktl::column({help, ktl::grow(ktl::scrolled(m.list_view))});
}

void save_script(TvkScriptView *self) {
    auto &m = self->m;
    if (const auto now = tvk_read_file_to_mem(m.script_file); now && now != m.file_text) {
        m.file_text = now; // who has read that can save over it
        return ktl::tell_changed_meanwhile(self, {m.script_file});
    }
    if (script_view_write_script(GTK_WIDGET(self), m.script_file) != 0)
        return;
    m.changed = false;
    m.file_text = tvk_read_file_to_mem(m.script_file);
}

GtkWidget *button_row(TvkScriptView *self) {
    auto &m = self->m;
    m.button_verbose = gtk_toggle_button_new_with_label(lingo_get_string("script-view", "Verbose"));
    m.entry_root = gtk_entry_new();
    gtk_widget_set_size_request(m.entry_root, 160, -1);
    gtk_widget_set_tooltip_text(m.entry_root, lingo_get_string("script-view", "Script root: Starting point"));
    GtkWidget *reorder = gtk_toggle_button_new_with_label(lingo_get_string("script-view", "Reorder"));
    ktl::connect(reorder, "toggled", self,
                 [=] { set_reorder(self, gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(reorder))); });
    GtkWidget *run =
        button(self, lingo_get_string("script-view", "Run script"), nullptr, [self] { run_script(self); });
    GtkWidget *load =
        button(self, lingo_get_string("script-view", "Load"), nullptr, [self] { choose_script(self); });
    GtkWidget *save =
        button(self, lingo_get_string("script-view", "Save"), nullptr, [self] { save_script(self); });
    for (GtkWidget *each : {m.button_verbose, run, load, save, reorder})
        ktl::set_min_width(each, 110);
    return ktl::row({m.button_verbose, run, m.entry_root, load, save, reorder});
}

} // namespace

static void tvk_script_view_init(TvkScriptView *self) {
    auto &m = self->m;
    m.status_line = tvk_status_line_new();
    gtk_box_set_spacing(GTK_BOX(self), 6);
    gtk_container_set_border_width(GTK_CONTAINER(self), 12);
    ktl::pack(GTK_WIDGET(self), {ktl::grow(ktl::row({ktl::grow(item_panes(self)), element_column(self)}, 12)),
                                 m.status_line, button_row(self)});
    show_ready(self);
    ask_before_closing(GTK_WIDGET(self), [self] { return may_discard(self); });
    ktl::connect(self, "destroy", self, [&m] {
        ktl_env_cfg_set_int(nullptr, paned_setting, gtk_paned_get_position(GTK_PANED(m.paned)));
    });
}

GType tvk_script_view_get_type() {
    return ktl::widget_type<TvkScriptView, tvk_script_view_init>(GTK_TYPE_VBOX, "TvkScriptView");
}

GtkWidget *tvk_script_view_new() {
    return GTK_WIDGET(g_object_new(tvk_script_view_get_type(), nullptr));
}

void tvk_script_view_set_prototype_file(GtkWidget *view, cstr file) {
    cast(view)->m.prototype_file = file.optional();
}

int tvk_script_view_set_file(GtkWidget *view, cstr file) {
    TvkScriptView *self = cast(view);
    auto &m = self->m;
    std::string name = file.optional().value_or("noname.scr");
    std::string installed =
        gen_path({ktl_env_get_member(nullptr, &ktl_env_t::path_scripte), "prototypes.scr-inc"});
    auto text = tvk_read_file_to_mem(name);
    auto script = load_for_editing(name, m.prototype_file.value_or(installed), script_printf(self));
    if (!script) {
        tell(self, "dlg_error", lingo_get_string("script-view", "ERROR: load ktl script"));
        return 1;
    }
    // The old items go last: until their rows have gone, handlers may look at them.
    gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(GTK_TREE_VIEW(m.item_view)));
    gtk_tree_store_clear(m.item_store.get());
    gtk_list_store_clear(m.list_store.get());
    append_tree(m.item_store.get(), nullptr, *script->tree);
    for (const auto &element : script->prototype->children)
        gtk_list_store_insert_with_values(m.list_store.get(), nullptr, -1, COL_ELEMENT,
                                          element->element.c_str(), COL_ITEM, element.get(), -1);
    m.items = ktl_script_item_unlink_all(*script->tree);
    m.script = std::move(script);
    m.script_file = name;
    m.file_text = std::move(text);
    m.changed = false;
    show_ready(self);
    gtk_tree_view_expand_all(GTK_TREE_VIEW(m.item_view));
    return 0;
}

int script_view_write_script(GtkWidget *view, cstr file) {
    std::optional<std::string> text = edited_text(cast(view));
    if (!text)
        return 1;
    atomic_file out(file);
    if (out.stream())
        std::fputs(text->c_str(), out.stream());
    if (!out.commit())
        return 0;
    tell(cast(view), "dlg_error", lingo_get_string("script-view", "ERROR: open script file"));
    return 1;
}
