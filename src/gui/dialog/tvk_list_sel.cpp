/*
 * Lets the operator put together a list of commands from an offer, with a help text for the
 * offered command that is selected. The caller fills both lists through the functions at the end;
 * adding copies a row from the offer into the command list, and each edit by the operator marks
 * the dialog as changed. However the dialog is closed, its destruction emits "list_sel_close" with
 * the selection data, in which Select has set the flag beforehand. The caller can then read the
 * commands as a vector or as one string.
 */
#include "gui/dialog/tvk_list_sel.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tree_view.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

struct TvkListSel {
    TvkDialog parent;
    struct {
        TvkListSelData list_sel_data;
        GtkWidget *tree_cmd, *tree_sel, *help_win;
        // References of the dialog's own, beside those of the tree views, so the lists stay
        // readable when the views are gone.
        ktl::ref<GtkListStore> list_cmd, list_sel;
        // May rewrite a command before it is added, or empty it to refuse it.
        std::function<void(std::string &)> add_cb;
    } m;
};

namespace {

// Both lists share these columns; in the command list the help stays empty.
enum { COMMAND, HELP, COLUMNS };

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_list_sel_get_type(), TvkListSel)->m;
}

GtkTreeSelection *selection_of(GtkWidget *tree) {
    return gtk_tree_view_get_selection(GTK_TREE_VIEW(tree));
}

// None is a normal result even in browse mode, for instance while the list is empty.
std::optional<GtkTreeIter> selected(GtkWidget *tree) {
    GtkTreeIter row;
    return gtk_tree_selection_get_selected(selection_of(tree), nullptr, &row) ? std::optional(row)
                                                                              : std::nullopt;
}

// Without a row at the end.
void insert(GtkListStore *list, std::optional<GtkTreeIter> before, cstr command, cstr help = "") {
    GtkTreeIter row;
    gtk_list_store_insert_before(list, &row, before ? &*before : nullptr);
    // The store copies both strings, so the caller's may go after the call. The -1 ends the list
    // of columns.
    gtk_list_store_set(list, &row, COMMAND, command.c_str(), HELP, help.c_str(), -1);
}

// With A and B in the list, B selected there and C offered, appending gives A, B, C and inserting
// gives A, C, B. Inserting with nothing selected in the command list appends too.
void add_selected(TvkListSel *self, bool at_end) {
    auto &m = self->m;
    std::optional<GtkTreeIter> offered = selected(m.tree_sel);
    if (!offered)
        return;
    // A copy, so the callback can change the text without altering the offer.
    std::string command = ktl::text_at(m.list_sel.get(), *offered, COMMAND);
    if (m.add_cb)
        m.add_cb(command);
    // The callback may have led to the destruction of this dialog, and its tree views go with it.
    // This test therefore has to stand before the selection of the command list is read.
    if (self->parent.m.destroyed || command.empty())
        return;
    insert(m.list_cmd.get(), at_end ? std::nullopt : selected(m.tree_cmd), command);
    tvk_dialog_set_changed(&self->parent, true);
}

void remove_selected(TvkListSel *self) {
    if (std::optional<GtkTreeIter> row = selected(self->m.tree_cmd)) {
        // Removing moves the iterator to the following row, which is then selected, so repeated
        // removing works its way down: from A, B, C with A selected, B is selected next. After the
        // last row the call gives false and the iterator must not be used.
        if (gtk_list_store_remove(self->m.list_cmd.get(), &*row))
            gtk_tree_selection_select_iter(selection_of(self->m.tree_cmd), &*row);
        tvk_dialog_set_changed(&self->parent, true);
    }
}

// Without a selected row the help is emptied, so no text of an earlier command remains.
void show_help(TvkListSel *self) {
    std::optional<GtkTreeIter> row = selected(self->m.tree_sel);
    std::string help = row ? ktl::text_at(self->m.list_sel.get(), *row, HELP) : "";
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(self->m.help_win)),
                             ktl::valid_utf8(help).c_str(), -1);
}

// Hands the new store out through `list`, which takes over the first reference; the view adds its
// own. Only the command gets a visible column, while the help stays in the store for show_help to
// read.
GtkWidget *new_list(ktl::ref<GtkListStore> &list, const char *title, const char *name) {
    list = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(COLUMNS, G_TYPE_STRING, G_TYPE_STRING));
    GtkWidget *tree = gtk_tree_view_new_with_model(GTK_TREE_MODEL(list.get()));
    gtk_widget_set_name(tree, name);
    gtk_tree_view_insert_column_with_attributes(GTK_TREE_VIEW(tree), -1, title, gtk_cell_renderer_text_new(),
                                                "text", COMMAND, nullptr);
    gtk_tree_selection_set_mode(selection_of(tree), GTK_SELECTION_BROWSE);
    return tree;
}

// A height of -1 sets no minimum, as for the help text, which takes the height of its neighbours.
ktl::cell pane(GtkWidget *child, int width, int height) {
    GtkWidget *window = ktl::scrolled(child);
    gtk_widget_set_size_request(window, width, height);
    return ktl::grow(window);
}

} // namespace

static void tvk_list_sel_init(TvkListSel *self) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    tvk_dialog_set_policy(dialog, TVK_DIALOG_NO_ESCAPE);

    m.tree_cmd = new_list(m.list_cmd, lingo_get_string("list_sel", "Command list"), "list");
    m.tree_sel = new_list(m.list_sel, lingo_get_string("list_sel", "Commands"), "offer");
    m.help_win = gtk_text_view_new();
    gtk_widget_set_name(m.help_win, "help");
    g_object_set(m.help_win, "editable", FALSE, "accepts-tab", FALSE, "cursor-visible", FALSE, "wrap-mode",
                 GTK_WRAP_WORD_CHAR, "left-margin", 4, nullptr);
    // Activating a row, by a double click for example, is a shortcut for the buttons: it removes
    // in the command list and appends from the offer.
    ktl::connect(m.tree_cmd, "row-activated", self, [self] { remove_selected(self); });
    ktl::connect(m.tree_sel, "row-activated", self, [self] { add_selected(self, true); });
    ktl::connect(selection_of(m.tree_sel), "changed", self, [self] { show_help(self); });

    GtkWidget *edits = ktl::column({}, 8);
    tvk_box_add_button(edits, lingo_get_string("common", "_Append"), nullptr,
                       [self] { add_selected(self, true); });
    tvk_box_add_button(edits, lingo_get_string("common", "_Insert"), nullptr,
                       [self] { add_selected(self, false); });
    tvk_box_add_button(edits, lingo_get_string("common", "_Remove"), nullptr,
                       [self] { remove_selected(self); });
    ktl::pack(dialog->m.user_area,
              {ktl::grow(ktl::row({pane(m.tree_cmd, 400, 480), edits, pane(m.tree_sel, 200, 300),
                                   pane(m.help_win, 200, -1)}))});

    gtk_box_set_homogeneous(GTK_BOX(dialog->m.button_area), FALSE);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Select"),
                          lingo_get_string("list_sel", "Select current list"), [self] {
                              // Has to be set before the dialog is destroyed, because the handler
                              // of "destroy" below passes the data on at once.
                              self->m.list_sel_data.flag = 1;
                              gtk_widget_destroy(GTK_WIDGET(self));
                          });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window"), [dialog] {
                              // Asks first if anything was edited; if the operator keeps his
                              // edits, the dialog stays open.
                              if (tvk_dialog_check_discard(dialog))
                                  gtk_widget_destroy(GTK_WIDGET(dialog));
                          });
    ktl::connect(self, "destroy", self, [self] {
        // Select, Cancel and the window's close button all end up here. The pointer leads into the
        // dialog itself, so a handler has to copy what it needs beyond the dialog's life.
        g_signal_emit_by_name(self, "list_sel_close", &self->m.list_sel_data);
        if (int error = ktl_env_cfg_write(nullptr))
            LogPrint(1, "tvk_list_sel: ERROR %d write configuration\n", error);
    });
}

GType tvk_list_sel_get_type() {
    // The signal carries a plain pointer, which GObject neither copies nor frees.
    return ktl::widget_type<TvkListSel, tvk_list_sel_init>(TVK_TYPE_DIALOG, "TvkListSel", [](gpointer klass) {
        ktl::add_signals(klass, {"list_sel_close"}, G_TYPE_POINTER);
    });
}

GtkWidget *tvk_list_sel_new() {
    return GTK_WIDGET(g_object_new(tvk_list_sel_get_type(), nullptr));
}

void tvk_list_sel_add_sel(GtkWidget *widget, cstr id, cstr help) {
    insert(state(widget).list_sel.get(), std::nullopt, id, help);
}

// Bypasses the callback and does not mark the dialog as changed, so a list filled by the caller
// raises no question on Cancel.
void tvk_list_sel_add(GtkWidget *widget, cstr id) {
    insert(state(widget).list_cmd.get(), std::nullopt, id);
}

// Keeps the order given, and duplicates as well.
void tvk_list_sel_add_list(GtkWidget *widget, const std::vector<std::string> &list) {
    for (const std::string &id : list)
        tvk_list_sel_add(widget, id);
}

// Despite its name it replaces the callback set before; there is one at a time.
void tvk_list_sel_add_add_cb(GtkWidget *widget, std::function<void(std::string &text)> func) {
    state(widget).add_cb = std::move(func);
}

// Gives the commands from top to bottom. In an empty list there is no first row, so the loop does
// not start and the vector is empty.
std::vector<std::string> tvk_list_sel_get_list(GtkWidget *widget) {
    GtkListStore *list = state(widget).list_cmd.get();
    std::vector<std::string> commands;
    GtkTreeIter row;
    for (bool more = gtk_tree_model_get_iter_first(GTK_TREE_MODEL(list), &row); more;
         more = gtk_tree_model_iter_next(GTK_TREE_MODEL(list), &row))
        commands.push_back(ktl::text_at(list, row, COMMAND));
    return commands;
}

// Each command is followed by a space, the last one too: "scan" and "save" give "scan save ". An
// empty list gives an empty string.
std::string tvk_list_sel_get_str(GtkWidget *widget) {
    std::string joined;
    for (const std::string &command : tvk_list_sel_get_list(widget))
        joined += command + " ";
    return joined;
}
