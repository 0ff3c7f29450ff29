/*
 * Shows key bindings as rows of entries and turns the rows back into a hotkey file. Loading drops
 * the old rows and adds one per binding. An edit of a row goes through `edited`, which renews the
 * warnings about double keys before it emits the change signal. Commands and button texts live in
 * the entries themselves, while the pressed key and the remote control id are kept beside them in
 * `children`; saving reads both. Rows are marked by their index, so `children` has to stay in step
 * with what is on screen.
 */
#include "gui/editors/keys/tvk_hotkey.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/source_view.h"
#include "gui/editors/keys/command_picker.h"
#include "gui/editors/parts.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

using namespace ktl::editors;

// One row, shared by the editor's list and the callbacks of its key field, so those callbacks
// still have it after the list is cleared. The key field only shows a text made from `press`; it
// is not read back when saving.
struct TvkHotkeyChild {
    GtkWidget *strWin, *nameWin;
    ktl::key_press press;
    std::optional<std::string> remote_ctrl_id; // written back as it was read
    GtkWidget *keyWin = nullptr;
};

struct TvkHotkey {
    GtkVBox parent;
    struct {
        GtkWidget *scrollWin, *childBox, *double_key, *saveButton, *textBox, *textView;
        ktl::ref<GtkSizeGroup> edit_column;
        ktl::weak<> list_sel;
        std::vector<std::shared_ptr<TvkHotkeyChild>> children;
        int app = HOTKEY_APP_KTL;
        bool load_failed = false;
    } m;
};

namespace {

constexpr int kept_lines = 2000;  // of the message area, which may stay open for a day of scanning
constexpr int maker_mode = 0x100; // a bit of the maker's modes; the others belong to other windows

TvkHotkey *cast(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_hotkey_get_type(), TvkHotkey);
}

// The headings and every row.
GtkWidget *line(TvkHotkey *self, GtkWidget *key, GtkWidget *command, GtkWidget *name, GtkWidget *edit) {
    gtk_widget_set_size_request(key, 130, -1);
    gtk_widget_set_size_request(command, 260, -1);
    gtk_widget_set_size_request(name, 120, -1);
    // The heading and the buttons sit in separate boxes, so nothing else would give this column
    // one width. The group does, whatever length the translated captions have.
    gtk_size_group_add_widget(self->m.edit_column.get(), edit);
    return ktl::row({key, ktl::grow(command), ktl::grow(name), edit});
}

GtkWidget *field(const char *name, cstr text) {
    GtkWidget *entry = gtk_entry_new();
    gtk_widget_set_name(entry, name);
    // GTK entries take UTF-8 only, and the text may come from a file in another encoding.
    gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(text.view()).c_str());
    return entry;
}

void edit_command(TvkHotkey *self, GtkWidget *entry) {
    auto &m = self->m;
    // Maker mode opens the program editor instead of the picker. Otherwise a picker that is still
    // open is brought to the front, so one editor has at most one.
    if (global_prop.tvk_mode & maker_mode)
        edit_as_program(entry, m.app);
    else if (m.list_sel)
        gtk_window_present(GTK_WINDOW(m.list_sel.get()));
    else
        m.list_sel = show_command_picker(entry, m.app);
}

// Names a row in a warning. A row without button text is known by its command.
std::string name_of(const TvkHotkeyChild &child) {
    const std::string name = entry_text(child.nameWin);
    return name.empty() ? entry_text(child.strWin) : name;
}

// Of the rows with one key only one ever runs. A row without a command is not stored.
void mark_double_keys(TvkHotkey *self) {
    auto &m = self->m;
    // Holds one press per row, in row order, so that an index found here also fits `children`. A
    // row without a command keeps its place with an empty press, which takes it out of the
    // comparison.
    std::vector<ktl::key_press> presses;
    for (const auto &child : m.children)
        presses.push_back(entry_text(child->strWin).empty() ? ktl::key_press() : child->press);
    std::string first_warning;
    for (std::size_t i = 0; i < presses.size(); i++) {
        // A row that gets its own index back, or has no key, needs no warning. If rows 0 and 2
        // share a key and the search answers 0, row 0 stays unmarked and row 2 is told that row 0
        // runs instead.
        const std::size_t running = presses[i].key ? ktl::binding_of(presses, presses[i]).value_or(i) : i;
        const TvkHotkeyChild &child = *m.children[i];
        const std::string warning =
            running == i ? ""
                         : lingo_sym_get_str({{"KEY", hotkey_gen_text(child.press.state, child.press.key)},
                                              {"OTHER", name_of(*m.children[running])},
                                              {"THIS", name_of(child)}},
                                             "hotkey", "%KEY% runs \"%OTHER%\", and never \"%THIS%\"");
        // Rows without a conflict are set as well: null removes the icon and tooltip left from an
        // earlier pass, when the key may still have been double.
        gtk_entry_set_icon_from_stock(GTK_ENTRY(child.keyWin), GTK_ENTRY_ICON_SECONDARY,
                                      warning.empty() ? nullptr : GTK_STOCK_DIALOG_WARNING);
        gtk_widget_set_tooltip_text(child.keyWin, warning.empty() ? nullptr : warning.c_str());
        if (first_warning.empty())
            first_warning = warning;
    }
    // The label has room for one message, so it shows the topmost conflict; the others are in the
    // tooltips of their key fields.
    gtk_label_set_text(GTK_LABEL(m.double_key), ktl::valid_utf8(first_warning).c_str());
    ktl::set_shown(m.double_key, !first_warning.empty());
}

// The marks are renewed first, so a handler of the signal finds them up to date.
void edited(TvkHotkey *self) {
    mark_double_keys(self);
    g_signal_emit_by_name(self, "hotkey_changed", self);
}

// The result is its key field.
GtkWidget *add_child(TvkHotkey *self, const hotkey_key_t &binding) {
    auto child = std::make_shared<TvkHotkeyChild>(TvkHotkeyChild{field("command", binding.str),
                                                                 field("button-text", binding.name),
                                                                 {binding.key, binding.state},
                                                                 binding.remote_ctrl_id});
    // Key value 0 means that no key is set, and gives an empty field. `capture_keys` calls this
    // again at each key release, so it reads `press` afresh.
    auto key_text = [child] {
        return child->press.key ? hotkey_gen_text(child->press.state, child->press.key) : "";
    };
    GtkWidget *key = child->keyWin = field("key", key_text());
    capture_keys(
        key,
        [self, child](ktl::key_press press) {
            child->press = press;
            edited(self);
        },
        key_text);
    // Connected after the entries have been filled, so that building a row does not count as an
    // edit.
    for (GtkWidget *entry : {child->strWin, child->nameWin})
        ktl::connect(entry, "changed", self, [self] { edited(self); });
    GtkWidget *edit = button(self, lingo_get_string("hotkey", "Edit"), nullptr,
                             [self, entry = child->strWin] { edit_command(self, entry); });
    gtk_widget_set_name(edit, "edit");
    GtkWidget *row = line(self, key, child->strWin, child->nameWin, edit);
    ktl::pack(self->m.childBox, {row});
    gtk_widget_show_all(row);
    // Only a finished row joins the list, because `mark_double_keys` uses the key field of each
    // one. This order is also the order in which the rows are written.
    self->m.children.push_back(child);
    return key;
}

// The new row has no key yet and so cannot clash, which is why the marks are not renewed here.
void append_for_typing(TvkHotkey *self, std::string command) {
    GtkWidget *key = add_child(self, {.str = std::move(command)});
    gtk_widget_grab_focus(key);
    // It has no place to scroll to before it is laid out.
    ktl::connect(self->m.childBox, "size-allocate", key, [self, key] {
        GtkAdjustment *range = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(self->m.scrollWin));
        // Later layouts come through here too. Once the focus is elsewhere they leave the scroll
        // position alone. The extra 6 pixels keep a little room below the field.
        if (gtk_widget_is_focus(key))
            gtk_adjustment_clamp_page(range, key->allocation.y,
                                      key->allocation.y + key->allocation.height + 6);
    });
}

} // namespace

static void tvk_hotkey_init(TvkHotkey *self) {
    auto &m = self->m;
    // Has to exist before the first call of `line`, which adds the edit heading to it.
    m.edit_column = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    auto heading = [](const char *text) { return ktl::label(text, "heading"); };
    GtkWidget *titles =
        line(self, heading(lingo_get_string("hotkey", "Hotkey")),
             heading(lingo_get_string("hotkey", "Command string")),
             heading(lingo_get_string("hotkey", "Button text")), heading(lingo_get_string("hotkey", "Edit")));
    m.childBox = gtk_vbox_new(TRUE, 2);
    GtkWidget *viewport = gtk_viewport_new(nullptr, nullptr);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    // Otherwise it lays out rows that are filled in on a hidden page by itself, without any room.
    gtk_container_set_resize_mode(GTK_CONTAINER(viewport), GTK_RESIZE_PARENT);
    gtk_container_add(GTK_CONTAINER(viewport), ktl::padded(ktl::column({titles, m.childBox}), 6, 6));
    m.scrollWin = ktl::scrolled(viewport);
    // The vertical bar is there from the start, so the columns do not shift when the rows outgrow
    // the window.
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(m.scrollWin), GTK_POLICY_AUTOMATIC, GTK_POLICY_ALWAYS);

    m.textView = ktl::monospace_view();
    gtk_widget_set_name(m.textView, "messages");
    g_object_set(m.textView, "editable", FALSE, "accepts-tab", FALSE, "cursor-visible", FALSE, nullptr);
    m.textBox = ktl::scrolled(m.textView);
    gtk_widget_set_size_request(m.textBox, -1, 140);

    GtkWidget *buttons = ktl::row({}, 2);
    m.saveButton = tvk_box_add_button(buttons, lingo_get_string("hotkey", "save"),
                                      lingo_get_string("hotkey", "Save hotkeys"),
                                      [self] { g_signal_emit_by_name(self, "hotkey_save", self); });
    tvk_box_add_button(buttons, lingo_get_string("hotkey", "add"),
                       lingo_get_string("hotkey", "Add new entry"), [self] { append_for_typing(self, ""); });
    m.double_key = ktl::label("");
    gtk_label_set_ellipsize(GTK_LABEL(m.double_key), PANGO_ELLIPSIZE_END);
    gtk_box_set_spacing(GTK_BOX(self), 6);
    ktl::pack(GTK_WIDGET(self), {ktl::grow(m.scrollWin), m.double_key, m.textBox, buttons});
    // These three start hidden. `mark_double_keys` shows the warning, `tvk_hotkey_set_debug_mode`
    // the message area and `tvk_hotkey_set_policy` the save button.
    ktl::set_shown(m.double_key, false);
    ktl::set_shown(m.textBox, false);
    ktl::set_shown(m.saveButton, false);

    // GTK runs this before it destroys the child widgets, so a handler of the close signal still
    // finds the rows. The list is cleared afterwards so that it does not keep pointers to
    // destroyed entries.
    ktl::connect(self, "destroy", self, [self] {
        g_signal_emit_by_name(self, "hotkey_close", nullptr);
        self->m.children.clear();
    });
}

GType tvk_hotkey_get_type() {
    // Each signal carries one pointer: the editor itself for saving and changes, null for closing.
    return ktl::widget_type<TvkHotkey, tvk_hotkey_init>(GTK_TYPE_VBOX, "TvkHotkey", [](gpointer klass) {
        ktl::add_signals(klass, {"hotkey_close", "hotkey_save", "hotkey_changed"}, G_TYPE_POINTER);
    });
}

GtkWidget *tvk_hotkey_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_get_type(), nullptr));
}

// Rows that are already there stay as they are. The code is read when a command is edited, when a
// file is written and, in maker mode, during a load, so it should be set before these.
void tvk_hotkey_set_app(GtkWidget *editor, int app) {
    cast(editor)->m.app = app;
}

void tvk_hotkey_set_policy(GtkWidget *editor, unsigned policy) {
    ktl::set_shown(cast(editor)->m.saveButton, policy & TVK_HOTKEY_SAVE_BUTTON);
}

void tvk_hotkey_set_debug_mode(GtkWidget *editor) {
    ktl::set_shown(cast(editor)->m.textBox, true);
}

void tvk_hotkey_set_text(GtkWidget *editor, cstr text) {
    auto &m = cast(editor)->m;
    // This asks for the area's own flag, not whether it is on screen, so messages still gather
    // while the editor is on a hidden notebook page.
    if (!gtk_widget_get_visible(m.textBox))
        return;
    GtkTextBuffer *buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(m.textView));
    GtkTextIter from, to;
    gtk_text_buffer_get_start_iter(buffer, &from);
    gtk_text_buffer_get_iter_at_line(buffer, &to,
                                     std::max(gtk_text_buffer_get_line_count(buffer) - kept_lines, 0));
    gtk_text_buffer_delete(buffer, &from, &to);
    gtk_text_buffer_get_end_iter(buffer, &to);
    gtk_text_buffer_insert(buffer, &to, ktl::valid_utf8(text.view()).c_str(), -1);
    // The insertion has moved `to` behind the new text. Scrolling goes by the cursor's mark, since
    // a mark also works while GTK has not yet measured the new lines.
    gtk_text_buffer_place_cursor(buffer, &to);
    gtk_text_view_scroll_to_mark(GTK_TEXT_VIEW(m.textView), gtk_text_buffer_get_insert(buffer), 0, FALSE, 0,
                                 0);
}

void tvk_hotkey_clr_text(GtkWidget *editor) {
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(cast(editor)->m.textView)), "", 0);
}

int tvk_hotkey_load_file(GtkWidget *editor, cstr file) {
    auto &m = cast(editor)->m;
    // The list goes before the widgets, so it never holds entries that are already destroyed.
    m.children.clear();
    ktl::destroy_children(m.childBox);
    auto table = hotkey_new();
    m.load_failed = hotkey_read_file(*table, file, true) != 0;
    if (file.none())
        LogPrint(1, "tvk_hotkey_load_file: entry NO FILE\n");
    else if (m.load_failed)
        LogPrint(1, "tvk_hotkey_load_file: ERROR load file >%s<\n", file.c_str());
    for (const auto &binding : table->list_key) {
        add_child(cast(editor), *binding);
        if (global_prop.tvk_mode & maker_mode) {
            std::printf("%s: %s\n", cstr(binding->name).c_str(), binding->str.c_str());
            convert_hotkey_print_list(stdout, convert_hotkey_to_signal(binding->str, m.app), binding->name);
        }
    }
    // `add_child` does not mark anything, so one pass here covers all rows. No change is
    // signalled, since loading is not an edit.
    mark_double_keys(cast(editor));
    return m.load_failed;
}

int tvk_hotkey_write_file(GtkWidget *editor, cstr file) {
    auto &m = cast(editor)->m;
    // This counts as success for the caller. Once a row is added, the file is written even after a
    // failed load.
    if (m.load_failed && m.children.empty())
        return 0;
    auto table = hotkey_new();
    table->app = m.app;
    // The table is built anew from the rows, so a row's current texts and key count, not those
    // that were loaded.
    for (const auto &child : m.children)
        hotkey_set_key(*table, child->press.key, child->press.state, entry_text(child->strWin),
                       entry_text(child->nameWin), child->remote_ctrl_id);
    return hotkey_write_file(*table, file);
}

void tvk_hotkey_set_hotkey_str(GtkWidget *editor, cstr str) {
    std::string command = str.str();
    // A command has to fit a one-line entry. Each break character becomes one space, so "a\nb"
    // gives "a b", and "\r\n" gives two spaces.
    g_strdelimit(command.data(), "\r\n", ' ');
    append_for_typing(cast(editor), command);
}
