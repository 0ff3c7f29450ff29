/*
 * Edits a hotkey list as a tree of nested stores, with one table for each level. Selecting a page
 * or a key swaps the store under the next table, so edits go straight into the tree and need no
 * copying back. The show functions keep has_page, has_key and the shown stores in agreement, and
 * adding, removing and loading all go through them. After steps are added, moved or removed,
 * describe_steps has to run, since it fills the columns that are derived from the steps and the
 * signal file. The source getter and setter translate between the tree and plain structs.
 */
#include "gui/editors/programs/hotkey_list.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/hotkey_define.h"
#include "gui/editors/programs/message_editors.h"
#include "gui/script/messages.h"
#include "gui/signals/button_id.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"

#include <gdk/gdkkeysyms.h>

using namespace ktl::editors;

// A page's row owns the store of its keys, and a key's row that of its steps, so they move and go with it.
// The current page and key are those whose stores the tables show.
struct TvkHotkeyList {
    GtkVBox parent;
    struct {
        GtkWidget *page_key_hbox, *page_view, *key_view, *cmd_view;
        GtkWidget *focus; // the table that had it last
        ktl::ref<GtkListStore> page_store, key_store, cmd_store;
        bool has_page, has_key; // else that store belongs to no row, and is empty
        int page_cnt, key_cnt;  // the last links handed out
        // The link of the page selected last, or the value that came with a loaded source.
        int page_focus;
        std::shared_ptr<ktl_cfg_t> ktl_cfg;
    } m;
};

namespace {

// Of pages and keys
enum { COL_GROUP, COL_TEXT, COL_LINK, COL_CHILDREN, COL_OWN };
// The extra columns of pages and of keys both start at COL_OWN, so column 4 is the key focus in a
// page store but the hotkey text in a key store.
enum { COL_PAGE_KEY_FOCUS = COL_OWN };
enum { COL_KEY_HOTKEY = COL_OWN, COL_KEY_KEY, COL_KEY_STATE, COL_KEY_BUTTON_ID };
// Of steps
enum {
    // The first three columns are the step itself, which step_at reads back; the rest is derived
    // by describe_steps and is not part of the program.
    COL_CMD,
    COL_SIGNAL,
    COL_MSG,
    COL_APP,
    COL_ICON,
    COL_FUNCTION,
    COL_DISPLAY,
    COL_EDITABLE,
    COL_TOOLTIP
};

using store_t = ktl::ref<GtkListStore>;

store_t new_key_store() {
    // The types must stand in the order of the column enums, here and in the other stores.
    return list_store({G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT, GTK_TYPE_LIST_STORE, G_TYPE_STRING,
                       G_TYPE_INT, G_TYPE_UINT, G_TYPE_STRING});
}

store_t new_cmd_store() {
    return list_store({G_TYPE_INT, G_TYPE_STRING, G_TYPE_STRING, G_TYPE_STRING, GDK_TYPE_PIXBUF,
                       G_TYPE_STRING, G_TYPE_STRING, G_TYPE_BOOLEAN, G_TYPE_STRING});
}

TvkHotkeyList *cast(GtkWidget *list) {
    return G_TYPE_CHECK_INSTANCE_CAST(list, tvk_hotkey_list_get_type(), TvkHotkeyList);
}

GtkListStore *store_of(GtkWidget *view) {
    return GTK_LIST_STORE(gtk_tree_view_get_model(GTK_TREE_VIEW(view)));
}

store_t children_of(GtkListStore *store, GtkTreeIter row) {
    // Reading an object column yields a reference of its own, which adopt takes over.
    return store_t::adopt(value_at<GtkListStore *>(store, row, COL_CHILDREN));
}

GtkTreeIter new_row(GtkWidget *view, bool append) {
    // Without a sibling GTK inserts at the end, which serves both append and a table with no
    // selection. The new row is still blank, and the caller has to fill it.
    std::optional<GtkTreeIter> before = append ? std::nullopt : selected_row(view);
    GtkTreeIter row;
    gtk_list_store_insert_before(store_of(view), &row, before ? &*before : nullptr);
    return row;
}

ktl::hotkey_step step_at(GtkListStore *store, GtkTreeIter row) {
    return {value_at(store, row, COL_CMD), text_at(store, row, COL_SIGNAL), text_at(store, row, COL_MSG)};
}

ktl::hotkey_steps steps_in(GtkListStore *store) {
    ktl::hotkey_steps steps;
    for (GtkTreeIter row : rows_of(store))
        steps.push_back(step_at(store, row));
    return steps;
}

signal_info info_of(TvkHotkeyList *self, const ktl::hotkey_step &step) {
    if (step.cmd == SIGNAL_HOTKEY_CMD_SIGNAL && self->m.ktl_cfg)
        return read_signal_info(ktl_cfg_search_child(&self->m.ktl_cfg->item, step.signal));
    // A signal step also lands here while no signal file is set, and then counts as a command
    // whose message cannot be edited.
    return {.app = SIGNAL_APP_COMMAND,
            .message_editable = step.cmd == SIGNAL_HOTKEY_CMD_UNTIL || step.cmd == SIGNAL_HOTKEY_CMD_PAUSE};
}

// Fills in what the table shows of its steps: their descriptions, and how deep in blocks they lie.
void describe_steps(TvkHotkeyList *self) {
    GtkListStore *store = self->m.cmd_store.get();
    // Rows, steps and indents have the same order and length, so one index serves all three.
    std::vector<GtkTreeIter> rows = rows_of(store);
    ktl::hotkey_steps steps = steps_in(store);
    std::vector<int> indents = ktl::hotkey_indents(steps);
    for (std::size_t i = 0; i < rows.size(); i++) {
        signal_info info = info_of(self, steps[i]);
        // Only the shown text is indented, and by 64 blanks at most; COL_SIGNAL stays as it is.
        // For try, a signal and catch the indents are 0, 4 and 0, because catch steps back before
        // it is placed.
        std::string shown = std::string(std::min(indents[i], 64), ' ') + steps[i].signal;
        std::string tooltip = info.tooltip_markup();
        // An empty tooltip is stored as null, for which GTK shows no tooltip.
        gtk_list_store_set(store, &rows[i], COL_APP, ktl_script_app_id_to_str(info.app), COL_ICON,
                           info.picture(), COL_FUNCTION, info.function().c_str(), COL_DISPLAY, shown.c_str(),
                           COL_EDITABLE, info.message_editable != 0, COL_TOOLTIP,
                           tooltip.empty() ? nullptr : tooltip.c_str(), -1);
    }
}

// Both take none for no key, no page.
void show_steps(TvkHotkeyList *self, store_t steps) {
    auto &m = self->m;
    m.has_key = bool(steps);
    // No key still gets a fresh empty store, so cmd_store can be used without a null check.
    m.cmd_store = steps ? steps : new_cmd_store();
    describe_steps(self);
    gtk_tree_view_set_model(GTK_TREE_VIEW(m.cmd_view), GTK_TREE_MODEL(m.cmd_store.get()));
}

void show_keys(TvkHotkeyList *self, store_t keys) {
    auto &m = self->m;
    // A change of page leaves no current key until one is selected, so the steps of the old key
    // must go from the table first.
    show_steps(self, {});
    m.has_page = bool(keys);
    m.key_store = keys ? keys : new_key_store();
    gtk_tree_view_set_model(GTK_TREE_VIEW(m.key_view), GTK_TREE_MODEL(m.key_store.get()));
}

void on_key_selected(TvkHotkeyList *self) {
    auto &m = self->m;
    std::optional<GtkTreeIter> key = selected_row(m.key_view), page = selected_row(m.page_view);
    // GTK also reports a selection that went away. The current key then stays, and code that
    // removes rows resets it by itself.
    if (!key)
        return;
    show_steps(self, children_of(m.key_store.get(), *key));
    // The page remembers its key by link, for on_page_selected to find again. No page is selected
    // right after add_page, and then nothing is recorded.
    if (page)
        gtk_list_store_set(m.page_store.get(), &*page, COL_PAGE_KEY_FOCUS,
                           value_at(m.key_store.get(), *key, COL_LINK), -1);
}

void on_page_selected(TvkHotkeyList *self) {
    auto &m = self->m;
    std::optional<GtkTreeIter> page = selected_row(m.page_view);
    if (!page)
        return;
    store_t keys = children_of(m.page_store.get(), *page);
    m.page_focus = value_at(m.page_store.get(), *page, COL_LINK);
    // A page that was just added is shown without being selected. Selecting it later must not
    // reset its tables and lose the current key.
    if (keys.get() == m.key_store.get())
        return;
    show_keys(self, keys);
    // Links start at 1, so a focus of 0 matches no key and leaves the page without a current one.
    // Selecting the match also shows its steps, through on_key_selected.
    for (GtkTreeIter key : rows_of(keys.get()))
        if (value_at(keys.get(), key, COL_LINK) == value_at(m.page_store.get(), *page, COL_PAGE_KEY_FOCUS))
            select_row(m.key_view, key);
}

void add_page(TvkHotkeyList *self, bool append,
              const ktl::hotkey_source_page &page = {.group = "user-view", .text = "page-name"}) {
    auto &m = self->m;
    GtkTreeIter row = new_row(m.page_view, append);
    store_t keys = new_key_store();
    gtk_list_store_set(m.page_store.get(), &row, COL_GROUP, page.group.c_str(), COL_TEXT, page.text.c_str(),
                       COL_LINK, ++m.page_cnt, COL_CHILDREN, keys.get(), COL_PAGE_KEY_FOCUS, page.key_focus,
                       -1);
    // If the old page stayed selected, on_key_selected would write the links of the new page's
    // keys into it. With none selected, the key focus just stored also survives the selecting of
    // each key during a load.
    gtk_tree_selection_unselect_all(gtk_tree_view_get_selection(GTK_TREE_VIEW(m.page_view)));
    show_keys(self, keys);
}

void set_key(GtkListStore *keys, GtkTreeIter row, unsigned state, int key) {
    // The shown text is derived from state and key, so the three are written together. The
    // temporary string lasts until the call ends, and the store keeps a copy.
    gtk_list_store_set(keys, &row, COL_KEY_HOTKEY, key ? hotkey_gen_text(state, key).c_str() : "",
                       COL_KEY_KEY, key, COL_KEY_STATE, state, -1);
}

void set_step(GtkListStore *steps, GtkTreeIter row, const ktl::hotkey_step &step) {
    // Writes only the step itself; the caller must run describe_steps afterwards.
    gtk_list_store_set(steps, &row, COL_CMD, step.cmd, COL_SIGNAL, step.signal.c_str(), COL_MSG,
                       step.msg.c_str(), -1);
}

void append_steps(TvkHotkeyList *self, const ktl::hotkey_steps &steps) {
    for (const ktl::hotkey_step &step : steps)
        set_step(self->m.cmd_store.get(), new_row(self->m.cmd_view, true), step);
    // Once after the loop is enough, since this goes over the whole store anyway.
    describe_steps(self);
}

// Without an id of its own its button could not be told from others of a sidebar.
ktl::hotkey_source_key blank_key() {
    return {.group = "user-view", .text = "hotkey-name", .button_id = ktl_script_gen_button_id()};
}

// The default argument is evaluated on each call, so each blank key gets a newly generated button
// id.
void add_key(TvkHotkeyList *self, bool append, const ktl::hotkey_source_key &key = blank_key()) {
    auto &m = self->m;
    if (!m.has_page)
        add_page(self, true);
    GtkTreeIter row = new_row(m.key_view, append);
    // The row takes its own reference to the new step store, which outlives the temporary here.
    // The link comes from the counter and not from key.link.
    gtk_list_store_set(m.key_store.get(), &row, COL_GROUP, key.group.c_str(), COL_TEXT, key.text.c_str(),
                       COL_LINK, ++m.key_cnt, COL_CHILDREN, new_cmd_store().get(), COL_KEY_BUTTON_ID,
                       key.button_id.c_str(), -1);
    set_key(m.key_store.get(), row, key.state, key.key);
    // This must come before append_steps: the selection handler makes the new row's store the
    // current cmd_store. Otherwise the steps would land in the program of the key that was current
    // before.
    select_row(m.key_view, row);
    append_steps(self, key.steps);
}

void add_step(TvkHotkeyList *self, bool append, const ktl::hotkey_step &step) {
    // Without a key cmd_store belongs to no row, and a step put there would be missing from the
    // source. After add_key it is the store of the new key.
    if (!self->m.has_key)
        add_key(self, true);
    set_step(self->m.cmd_store.get(), new_row(self->m.cmd_view, append), step);
    describe_steps(self);
}

void remove_selected(TvkHotkeyList *self, GtkWidget *view) {
    std::optional<GtkTreeIter> row = selected_row(view);
    if (!row)
        return;
    gtk_list_store_remove(store_of(view), &*row);
    // The stores below a removed row are still held by m, so they are replaced; edits would
    // otherwise go into a store that no row owns. Removing a step changes the indents of others:
    // without its repeat, a body moves back by 4.
    if (view == self->m.page_view)
        show_keys(self, {});
    else if (view == self->m.key_view)
        show_steps(self, {});
    else
        describe_steps(self);
}

void define_hotkey(TvkHotkeyList *self) {
    GtkListStore *keys = self->m.key_store.get();
    std::optional<GtkTreeIter> row = selected_row(self->m.key_view);
    if (!row)
        return;
    // The dialog runs a main loop, in which the row may vanish or another page may be shown. So
    // the row and its store are taken from kept afterwards, not from self.
    kept_row kept(keys, *row);
    ktl::ref dialog(tvk_hotkey_define_new());
    tvk_hotkey_define_set_state_key(dialog.get(), value_at<unsigned>(keys, *row, COL_KEY_STATE),
                                    value_at(keys, *row, COL_KEY_KEY));
    int response = tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog.get()), GTK_WIDGET(self), true);
    auto [state, key] = tvk_hotkey_define_get_state_key(dialog.get());
    // The pair is read after Cancel too, so the response decides whether it counts.
    if (row = kept.get(); row && response == TVK_DIALOG_OK)
        set_key(kept.store(), *row, state, key);
}

void edit_selected_step(TvkHotkeyList *self) {
    std::optional<GtkTreeIter> row = selected_row(self->m.cmd_view);
    if (!row)
        return;
    kept_row kept(self->m.cmd_store.get(), *row);
    ktl::hotkey_step step = step_at(kept.store(), *row);
    std::optional<std::string> msg = edit_message(GTK_WIDGET(self), step, info_of(self, step));
    // No value leaves the row alone, while an empty string is stored as an empty message. The
    // descriptions need no update, since they depend on the command and signal only.
    if (row = kept.get(); row && msg)
        gtk_list_store_set(kept.store(), &*row, COL_MSG, msg->c_str(), -1);
}

std::vector<menu_entry> page_menu(TvkHotkeyList *self) {
    return {{lingo_get_string("hotkey", "Insert Page"), [self] { add_page(self, false); }},
            {lingo_get_string("hotkey", "Append Page"), [self] { add_page(self, true); }}};
}

std::vector<menu_entry> key_menu(TvkHotkeyList *self) {
    return {{lingo_get_string("hotkey", "Insert Key"), [self] { add_key(self, false); }},
            {lingo_get_string("hotkey", "Append Key"), [self] { add_key(self, true); }},
            {},
            {lingo_get_string("hotkey", "Define hotkey"), [self] { define_hotkey(self); }}};
}

std::vector<menu_entry> step_menu(TvkHotkeyList *self) {
    // The action holds a copy of the step, so it does not depend on the row it was read from.
    // Inserting goes before the selected row, so a duplicate lands just above its original.
    auto inserting = [self](ktl::hotkey_step step) { return [=] { add_step(self, false, step); }; };
    // For commands the signal field is the keyword that the program text starts with; the last
    // entry here is written as "until 2;".
    std::vector<menu_entry> menu = {
        {lingo_get_string("hotkey", "Insert Try"), inserting({SIGNAL_HOTKEY_CMD_TRY, "try"})},
        {lingo_get_string("hotkey", "Insert Catch"), inserting({SIGNAL_HOTKEY_CMD_CATCH, "catch"})},
        {lingo_get_string("hotkey", "Insert Repeat"), inserting({SIGNAL_HOTKEY_CMD_REPEAT, "repeat"})},
        {lingo_get_string("hotkey", "Insert Until"), inserting({SIGNAL_HOTKEY_CMD_UNTIL, "until", "2"})}};
    GtkListStore *steps = self->m.cmd_store.get();
    std::optional<GtkTreeIter> row = selected_row(self->m.cmd_view);
    if (row)
        menu.insert(menu.end(),
                    {{}, {lingo_get_string("hotkey", "Duplicate"), inserting(step_at(steps, *row))}});
    if (row && value_at(steps, *row, COL_EDITABLE))
        menu.insert(menu.end(),
                    {{}, {lingo_get_string("common", "Edit"), [self] { edit_selected_step(self); }}});
    return menu;
}

GtkWidget *new_table(TvkHotkeyList *self, const char *name, const store_t &store,
                     std::vector<menu_entry> (*own_menu)(TvkHotkeyList *)) {
    GtkWidget *view = table(name, store.get());
    gtk_tree_view_set_reorderable(GTK_TREE_VIEW(view), TRUE);
    // The entries are built on each call, so they fit the selection of that moment.
    set_context_menu(view, self, [=] {
        std::vector<menu_entry> menu = own_menu(self);
        menu.insert(menu.begin(),
                    {{lingo_get_string("common", "Remove"), [=] { remove_selected(self, view); }}, {}});
        return menu;
    });
    ktl::connect(view, "focus-in-event", self, [=] {
        // Returning false lets the table go on with its own focus handling.
        self->m.focus = view;
        return false;
    });
    // No accelerator of the window: that would also take the key from the search line.
    ktl::connect(view, "key-press-event", self, [=](GdkEventKey *press) {
        if (press->keyval != GDK_Delete)
            return false;
        // The handler of the signal may call tvk_hotkey_list_remove_main, which goes by focus, so
        // focus is set before the signal is emitted.
        self->m.focus = view;
        g_signal_emit_by_name(self, "signal-remove");
        return true;
    });
    return view;
}

void add_name_columns(GtkWidget *view, const char *title) {
    auto add = [view](const char *heading, int column) {
        // The store is looked up at the time of the edit, because the key table gets another one
        // with each change of page.
        on_edit(view, add_column(view, heading, column), [=](GtkTreeIter row, cstr text) {
            gtk_list_store_set(store_of(view), &row, column, text.c_str(), -1);
        });
    };
    if (global_prop.tvk_mode)
        add(lingo_get_string("signal-edit", "Language group"), COL_GROUP);
    add(title, COL_TEXT);
}

void add_columns(TvkHotkeyList *self) {
    // Columns refer to store columns by number, so they stay valid when a view gets another store
    // of the same layout.
    auto &m = self->m;
    add_name_columns(m.page_view, lingo_get_string("signal-edit", "Page name"));
    add_column(m.page_view, lingo_get_string("signal-edit", "Key focus"), COL_PAGE_KEY_FOCUS);
    add_column(m.page_view, lingo_get_string("signal-edit", "Link to key"), COL_LINK);
    add_column(m.key_view, lingo_get_string("signal-edit", "Hotkey"), COL_KEY_HOTKEY);
    add_name_columns(m.key_view, lingo_get_string("signal-edit", "Hotkey name"));
    add_column(m.key_view, lingo_get_string("signal-edit", "Link to cmd"), COL_LINK);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "App"), COL_APP);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "Icon"), COL_ICON, false, shown_as::picture);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "Function"), COL_FUNCTION);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "Signal"), COL_DISPLAY);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "ME"), COL_EDITABLE, false, shown_as::check);
    add_column(m.cmd_view, lingo_get_string("signal-edit", "Msg"), COL_MSG);
    gtk_tree_view_set_tooltip_column(GTK_TREE_VIEW(m.cmd_view), COL_TOOLTIP);
}

} // namespace

static void tvk_hotkey_list_init(TvkHotkeyList *self) {
    auto &m = self->m;
    // The page store is never exchanged, only emptied, unlike the other two, which follow the
    // selection.
    m.page_store = list_store({G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT, GTK_TYPE_LIST_STORE, G_TYPE_INT});
    m.key_store = new_key_store();
    m.cmd_store = new_cmd_store();
    m.page_view = new_table(self, "pages", m.page_store, page_menu);
    m.key_view = new_table(self, "keys", m.key_store, key_menu);
    m.cmd_view = new_table(self, "steps", m.cmd_store, step_menu);
    add_columns(self);
    on_selection(m.page_view, self, [self] { on_page_selected(self); });
    on_selection(m.key_view, self, [self] { on_key_selected(self); });
    ktl::connect(m.cmd_view, "row-activated", self, [self] { edit_selected_step(self); });
    // Dragging a step into or out of a block changes indents, such as from 4 to 0 for a signal
    // taken out of a repeat.
    ktl::connect(m.cmd_view, "drag-end", self, [self] { describe_steps(self); });

    // Three tables in a row would leave the program, which is the widest, no room for its messages.
    m.page_key_hbox = ktl::row({ktl::grow(ktl::scrolled(m.page_view)), ktl::grow(ktl::scrolled(m.key_view))});
    gtk_widget_set_size_request(m.page_key_hbox, -1, 180);
    gtk_box_set_spacing(GTK_BOX(self), 6);
    ktl::pack(GTK_WIDGET(self), {m.page_key_hbox, ktl::grow(ktl::scrolled(m.cmd_view))});
}

GType tvk_hotkey_list_get_type() {
    return ktl::widget_type<TvkHotkeyList, tvk_hotkey_list_init>(
        GTK_TYPE_VBOX, "TvkHotkeyList", [](gpointer klass) { ktl::add_signals(klass, {"signal-remove"}); });
}

GtkWidget *tvk_hotkey_list_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_list_get_type(), nullptr));
}

void tvk_hotkey_list_set_ktl_cfg(GtkWidget *list, std::shared_ptr<ktl_cfg_t> signals) {
    cast(list)->m.ktl_cfg = std::move(signals);
    // Only the shown steps need this now; those of other keys are described when show_steps gets
    // them.
    describe_steps(cast(list));
}

void tvk_hotkey_list_hide_keys(GtkWidget *list) {
    ktl::set_shown(cast(list)->m.page_key_hbox, false);
}

void tvk_hotkey_list_insert(GtkWidget *list, const ktl::hotkey_step &step) {
    add_step(cast(list), false, step);
}

void tvk_hotkey_list_append(GtkWidget *list, const ktl::hotkey_step &step) {
    add_step(cast(list), true, step);
}

void tvk_hotkey_list_remove_main(GtkWidget *list) {
    // Nothing is removed before a table has had the focus.
    if (GtkWidget *view = cast(list)->m.focus)
        remove_selected(cast(list), view);
}

void tvk_hotkey_list_clear(GtkWidget *list) {
    auto &m = cast(list)->m;
    for (GtkListStore *shown : {m.cmd_store.get(), m.key_store.get(), m.page_store.get()})
        gtk_list_store_clear(shown);
    // The emptied stores belong to no row any more. Fresh ones with both flags off make the next
    // added step or key create its parents anew.
    show_keys(cast(list), {});
    // No row with a link is left, so counting can start again at 1.
    m.page_cnt = m.key_cnt = 0;
}

ktl::hotkey_steps tvk_hotkey_list_get_hotkey(GtkWidget *list) {
    return steps_in(cast(list)->m.cmd_store.get());
}

void tvk_hotkey_list_set_hotkey(GtkWidget *list, const ktl::hotkey_steps &steps) {
    TvkHotkeyList *self = cast(list);
    // An empty program makes no key, so setting one on an empty list leaves it empty.
    if (!self->m.has_key && !steps.empty())
        add_key(self, true);
    gtk_list_store_clear(self->m.cmd_store.get());
    append_steps(self, steps);
}

ktl::hotkey_source tvk_hotkey_list_get_source(GtkWidget *list) {
    // Reads the stores that the list holds and not the tables, so the selection does not matter.
    GtkListStore *pages = cast(list)->m.page_store.get();
    ktl::hotkey_source source{cast(list)->m.page_focus};
    for (GtkTreeIter page : rows_of(pages)) {
        source.pages.push_back({text_at(pages, page, COL_GROUP), text_at(pages, page, COL_TEXT),
                                value_at(pages, page, COL_LINK), value_at(pages, page, COL_PAGE_KEY_FOCUS)});
        // Keeps the store referenced while the raw pointer below is in use.
        store_t held = children_of(pages, page);
        GtkListStore *keys = held.get();
        for (GtkTreeIter key : rows_of(keys))
            source.pages.back().keys.push_back(
                {text_at(keys, key, COL_GROUP), text_at(keys, key, COL_TEXT), value_at(keys, key, COL_LINK),
                 value_at<unsigned>(keys, key, COL_KEY_STATE), value_at(keys, key, COL_KEY_KEY),
                 text_at(keys, key, COL_KEY_BUTTON_ID), steps_in(children_of(keys, key).get())});
    }
    return source;
}

void tvk_hotkey_list_set_source(GtkWidget *list, const ktl::hotkey_source &source) {
    // Clearing first makes the links count from 1, as read_hotkey_source numbers them: with two
    // pages of 2 and 3 keys, the second page gets keys 3 to 5 in both, so a key focus of 4 names
    // its second key.
    tvk_hotkey_list_clear(list);
    cast(list)->m.page_focus = source.page_focus;
    for (const ktl::hotkey_source_page &page : source.pages) {
        add_page(cast(list), true, page);
        for (const ktl::hotkey_source_key &key : page.keys)
            add_key(cast(list), true, key);
    }
}
