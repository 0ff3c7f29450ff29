/*
 * Shows the groups of a signal file as rows of an editable table and writes the rows back as a new
 * file. The constant tables below pair items of the file with columns, and reading, the view and
 * writing all loop over them, so that the three stay in step. Edits go into the list store, whose
 * "row-changed" sets a flag that closing and loading another list consult. The save button is
 * enabled by a successful read and by nothing else, which keeps an empty or foreign table from
 * being written.
 */
#include "gui/editors/programs/signal_edit.h"

#include "base/files/copy.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/signal_file.h"
#include "gui/script/messages.h"
#include "gui/signals/signal_properties.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

using namespace ktl::editors;

struct TvkSignalEdit {
    // GObject needs the parent instance as the first member, since pointers to the widget are cast
    // between the two types.
    GtkVBox parent;
    struct {
        searched_table table;
        GtkWidget *save;
        // None until a list is set. save_list dereferences it unchecked and relies on its button,
        // which is enabled only after a file was read.
        std::optional<std::string> file;
        // True when rows differ from what was last read or saved. A save that fails leaves it set,
        // so closing still asks.
        bool changed;
    } m;
};

namespace {

// The order has to match the list of types given to the table in tvk_signal_edit_init: 21 columns,
// 21 types. A column put in at one place alone would shift the types of those after it.
enum {
    COL_COUNT,
    COL_SIGNAL,
    COL_APP_ID,
    COL_APP_STR,
    COL_ICON,
    COL_DEFAULT_ACTIVE,
    COL_ACTIVE,
    COL_DEFAULT_SENSITIVE,
    COL_TYP,
    COL_STATES,
    COL_KEY,
    COL_MODIFIER,
    COL_FLAGS,
    COL_FLAGS_RECORD,
    COL_FLAGS_USER_SELECTABLE,
    COL_BUTTON_GROUP,
    COL_BUTTON_TEXT,
    COL_TOOLTIP_GROUP,
    COL_TOOLTIP_TEXT,
    COL_MESSAGE_EDITABLE,
    COL_MESSAGES
};

// In the order of the table and of the file.
constexpr struct {
    const char *item;
    int column;
    lingo_text title;
} numbers[] = {{"default_active", COL_DEFAULT_ACTIVE, lingo_text("signal-edit", "Default Active")},
               {"active", COL_ACTIVE, lingo_text("signal-edit", "Active")},
               {"default_sensitive", COL_DEFAULT_SENSITIVE, lingo_text("signal-edit", "Default Sensitive")},
               {"typ", COL_TYP, lingo_text("signal-edit", "Typ")},
               {"states", COL_STATES, lingo_text("signal-edit", "States")},
               {"key", COL_KEY, lingo_text("signal-edit", "Key")},
               {"modifier", COL_MODIFIER, lingo_text("signal-edit", "Modifier")},
               {"flags", COL_FLAGS, lingo_text("signal-edit", "Flags")}};

// Single bits of the flags that get a check box of their own. They are held twice, in the flags
// column and in the box, and on saving the box decides.
constexpr struct {
    unsigned bit;
    int column;
    lingo_text title;
} switches[] = {{SIGNAL_FLAG_USER, COL_FLAGS_USER_SELECTABLE, lingo_text("signal-edit", "User")},
                {SIGNAL_FLAG_RECORD, COL_FLAGS_RECORD, lingo_text("signal-edit", "Record")}};

// Each text takes two columns, its lingo group and the string itself. `item` is the name under
// which the pair is stored in the group of the signal.
constexpr struct {
    const char *item, *info;
    int group, text; // columns
    lingo_text group_title, text_title;
} texts[] = {{"button_text", "button;", COL_BUTTON_GROUP, COL_BUTTON_TEXT,
              lingo_text("signal-edit", "Button Group"), lingo_text("signal-edit", "Button Text")},
             {"tooltip_text", "tooltip;", COL_TOOLTIP_GROUP, COL_TOOLTIP_TEXT,
              lingo_text("signal-edit", "Tooltip Group"), lingo_text("signal-edit", "Tooltip Text")}};

void append(GtkListStore *store, int count, ktl_cfg_handle_t group) {
    signal_info info = read_signal_info(group);
    GtkTreeIter row;
    // The name of the application is there to be shown; store_row writes the number from
    // COL_APP_ID.
    gtk_list_store_insert_with_values(store, &row, -1, COL_COUNT, count, COL_SIGNAL, info.signal.c_str(),
                                      COL_APP_ID, info.app, COL_APP_STR, ktl_script_app_id_to_str(info.app),
                                      COL_ICON, info.icon.c_str(), COL_MESSAGE_EDITABLE,
                                      info.message_editable, COL_MESSAGES, info.messages.c_str(), -1);
    // An item that the group lacks is read as 0. As store_row writes each of these numbers, a
    // saved file then holds that 0 explicitly.
    for (const auto &number : numbers)
        gtk_list_store_set(store, &row, number.column, ktl_cfg_id_get_int(group, number.item, 0), -1);
    for (const auto &each : switches)
        gtk_list_store_set(store, &row, each.column, (info.flags & each.bit) != 0, -1);
    // A group without such a text leaves both cells unset.
    for (const auto &each : texts)
        if (auto text = ktl_cfg_id_get_lingo(group, each.item))
            gtk_list_store_set(store, &row, each.group, text->group.c_str(), each.text, text->string.c_str(),
                               -1);
}

void signal_edit_load_list(TvkSignalEdit *self) {
    auto &m = self->m;
    // The old rows go even when the new file cannot be read, so the table does not show signals
    // under the name of a file they are not from.
    gtk_list_store_clear(m.table.store.get());
    auto cfg = ktl_cfg_open_read(m.file);
    bool is_read = cfg && !cfg->error;
    // The state of this button is also the result of the load: choose_list looks at it to find out
    // whether the file could be read.
    gtk_widget_set_sensitive(m.save, is_read);
    int count = 0;
    if (is_read)
        ktl_cfg_group_foreach(&cfg->item, nullptr,
                              [&](ktl_cfg_handle_t group) { append(m.table.store.get(), ++count, group); });
    // This has to come last, because filling the rows emits "row-changed" and sets the flag as an
    // edit would.
    m.changed = false;
}

void store_row(GtkTreeModel *rows, GtkTreeIter row, ktl_cfg_handle_t root) {
    std::string signal = text_at(rows, row, COL_SIGNAL);
    // The child is added first and then looked up by name, which gives the handle that the items
    // below are set on. The name of the group is the signal itself.
    ktl_cfg_add_child(root, signal, KTL_CFG_TYP_GROUP);
    ktl_cfg_handle_t group = ktl_cfg_search_child(root, signal);
    ktl_cfg_id_set_int(group, "app", value_at(rows, row, COL_APP_ID));
    ktl_cfg_id_set_str(group, "icon", cstr(text_at(rows, row, COL_ICON)).not_empty());
    for (const auto &number : numbers)
        ktl_cfg_id_set_int(group, number.item, value_at(rows, row, number.column));
    auto flags = value_at<unsigned>(rows, row, COL_FLAGS);
    // The boxes are laid over the number in the flags column, and bits without a box pass through.
    // For a bit of value 4, flags of 1 become 5 with the box checked, and flags of 5 become 1
    // without.
    for (const auto &each : switches)
        flags = value_at(rows, row, each.column) ? flags | each.bit : flags & ~each.bit;
    ktl_cfg_id_set_int(group, "flags", int(flags));
    ktl_cfg_id_set_str(group, "messages", cstr(text_at(rows, row, COL_MESSAGES)).not_empty());
    ktl_cfg_id_set_int(group, "message_editable", value_at(rows, row, COL_MESSAGE_EDITABLE));
    // An empty string is not written at all, even when its group is filled in. A string without a
    // group is put under "ktl-signals".
    for (const auto &each : texts)
        if (std::string text = text_at(rows, row, each.text); !text.empty())
            ktl_cfg_id_set_lingo(group, each.item, each.info,
                                 cstr(text_at(rows, row, each.group)).not_empty().value_or("ktl-signals"),
                                 text);
}

void save_list(TvkSignalEdit *self) {
    auto &m = self->m;
    // The loop below goes through the rows that the view shows. With a search still active, the
    // rows it hides would be missing from the saved file.
    m.table.clear_search();
    GtkTreeModel *shown = gtk_tree_view_get_model(GTK_TREE_VIEW(m.table.view));
    ktl_cfg_t cfg;
    for (GtkTreeIter row : rows_of(shown))
        store_row(shown, row, &cfg.item);
    std::string file = *m.file, backup = file + ".bak";
    // A file that does not exist yet needs no backup. When the copy fails, the chain ends before
    // the original is replaced, so the old contents are never given up without a backup. Copying
    // to "x.bak" leaves "x" in place until the new file takes over.
    if (g_file_test(file.c_str(), G_FILE_TEST_EXISTS) && tvk_copy_file(file, backup, 0) != 0)
        tell_not_written(GTK_WIDGET(self), backup);
    else if (ktl::replace_cfg_file(cfg, file) != 0)
        tell_not_written(GTK_WIDGET(self), file);
    else
        m.changed = false;
}

bool may_discard(TvkSignalEdit *self) {
    // With no edits the operator is not asked.
    return !self->m.changed || confirm_discard(GTK_WIDGET(self));
}

void choose_list(TvkSignalEdit *self) {
    ktl::weak alive(GTK_WIDGET(self));
    auto file = choose_signal_file(alive.get(), self->m.file);
    // The chooser and the question may both outlast the editor, so it is tested after each. The
    // order counts: may_discard reads the state of `self` and must not run once the widget is
    // gone.
    if (!file || !alive || !may_discard(self) || !alive)
        return;
    tvk_signal_edit_set_list(alive.get(), file, true);
    if (!gtk_widget_get_sensitive(self->m.save))
        tell_not_read(alive.get(), file);
}

void add_columns(TvkSignalEdit *self) {
    searched_table &table = self->m.table;
    GtkWidget *view = table.view;
    add_column(view, lingo_get_string("signal-edit", "Cnt"), COL_COUNT, true);
    add_column(view, lingo_get_string("signal-edit", "Signal"), COL_SIGNAL, true);
    add_column(view, lingo_get_string("signal-edit", "App"), COL_APP_STR, true);
    add_column(view, lingo_get_string("signal-edit", "Icon"), COL_ICON, true);
    for (const auto &number : numbers)
        add_column(view, number.title.str(), number.column);
    for (const auto &each : switches)
        ktl::connect(add_column(view, each.title.str(), each.column, true, shown_as::check), "toggled", self,
                     [&table, column = each.column](const char *path) {
                         // The path counts the rows as shown, and a search or sorting can make
                         // them differ from the order of insertion. So it is resolved in the model
                         // of the view.
                         GtkTreeModel *shown = gtk_tree_view_get_model(GTK_TREE_VIEW(table.view));
                         if (GtkTreeIter row; gtk_tree_model_get_iter_from_string(shown, &row, path))
                             table.set(row, column, !value_at(shown, row, column));
                     });
    // The inner loop makes two editable columns for a text, that of the group before that of the
    // string. `column` is copied into the handler, as the loop variable is gone when a cell is
    // edited.
    for (const auto &each : texts)
        for (auto [title, column] : {std::pair(each.group_title, each.group), {each.text_title, each.text}})
            on_edit(view, add_column(view, title.str(), column, true),
                    [&table, edited = column](GtkTreeIter row, cstr text) {
                        table.set(row, edited, text.c_str());
                    });
}

} // namespace

static void tvk_signal_edit_init(TvkSignalEdit *self) {
    auto &m = self->m;
    constexpr GType number = G_TYPE_INT, bits = G_TYPE_UINT, text = G_TYPE_STRING, on = G_TYPE_BOOLEAN;
    // The types stand in the order of the enum above. The last argument decides which rows a
    // search leaves visible, and it looks at the name of the signal alone.
    m.table.create(
        self, lingo_get_string("common", "Search"),
        {number, text, number, text, text, number, number, number, number, bits, number,
         number, bits, on,     on,   text, text,   text,   text,   number, text},
        [&m](GtkTreeIter row) { return m.table.matches(text_at(m.table.store.get(), row, COL_SIGNAL)); });
    gtk_tree_sortable_set_sort_column_id(GTK_TREE_SORTABLE(m.table.store.get()), COL_SIGNAL,
                                         GTK_SORT_ASCENDING);
    add_columns(self);
    // Connected to the store and not to the cells, so edits of any column are noticed in one
    // place.
    ktl::connect(m.table.store.get(), "row-changed", self, [&m] { m.changed = true; });
    ask_before_closing(GTK_WIDGET(self), [self] { return may_discard(self); });

    GtkWidget *load =
        button(self, lingo_get_string("signal-edit", "_Load list"),
               lingo_get_string("signal-edit", "Load image list"), [self] { choose_list(self); });
    m.save = button(self, lingo_get_string("signal-edit", "_Save list"),
                    lingo_get_string("signal-edit", "Save image list"), [self] { save_list(self); });
    // There is no file yet, so there is nothing to save until a load succeeds.
    gtk_widget_set_sensitive(m.save, FALSE);
    for (GtkWidget *each : {load, m.save})
        ktl::set_min_width(each, 160);
    gtk_box_set_spacing(GTK_BOX(self), 6);
    gtk_container_set_border_width(GTK_CONTAINER(self), 12);
    ktl::pack(GTK_WIDGET(self), {ktl::row({m.table.search_line}), ktl::grow(ktl::scrolled(m.table.view)),
                                 ktl::row({load, m.save})});
    ktl::connect(self, "show", self, [self] {
        if (self->m.file)
            signal_edit_load_list(self);
    });
}

GType tvk_signal_edit_get_type() {
    return ktl::widget_type<TvkSignalEdit, tvk_signal_edit_init>(GTK_TYPE_VBOX, "TvkSignalEdit");
}

GtkWidget *tvk_signal_edit_new() {
    return GTK_WIDGET(g_object_new(tvk_signal_edit_get_type(), nullptr));
}

void tvk_signal_edit_set_list(GtkWidget *editor, cstr file, bool load) {
    auto *self = G_TYPE_CHECK_INSTANCE_CAST(editor, tvk_signal_edit_get_type(), TvkSignalEdit);
    // None is ignored, and the present file and its rows stay.
    if (file.none())
        return;
    self->m.file = file.str();
    gtk_widget_set_sensitive(self->m.save, FALSE); // the rows are those of another file
    // Without `load` the button stays disabled until the table is shown, which reads the file and
    // enables it again.
    if (load)
        signal_edit_load_list(self);
}
