/*
 * Lets the user edit the program of a single key in a dialog and passes it in and out as text. The
 * panes do the editing, while this code places them in the dialog, hides the page and key tables
 * and ties the buttons to them. A caller sets the text, runs the dialog and reads the text back
 * from the same panes.
 */
#include "gui/editors/programs/hotkey_edit.h"

#include "base/text/lingo.h"
#include "gui/editors/programs/program_panes.h"

struct TvkHotkeyEdit {
    TvkDialog parent;
    ktl::editors::program_panes m;
};

static auto &panes_of(GtkWidget *dialog) {
    return G_TYPE_CHECK_INSTANCE_CAST(dialog, tvk_hotkey_edit_get_type(), TvkHotkeyEdit)->m;
}

static void tvk_hotkey_edit_init(TvkHotkeyEdit *self) {
    auto &m = self->m;
    m.create(&self->parent, 1200);
    tvk_hotkey_list_hide_keys(m.hotkey_list.get());
    GtkWidget *row = m.dialog->m.button_area;
    m.add_button(row, lingo_get_string("list_sel", "_Select"),
                 lingo_get_string("list_sel", "Select current list"), [&m] {
                     // OK is given only for a text that read_hotkey_program can parse; otherwise
                     // the dialog stays open.
                     if (ktl::read_hotkey_program(m.program_text()))
                         tvk_dialog_quit(m.dialog, TVK_DIALOG_OK);
                     else
                         m.tell_refused();
                 });
    m.add_button(row, lingo_get_string("list_sel", "_Cancel"),
                 lingo_get_string("list_sel", "Close this window"),
                 [&m] { tvk_dialog_quit(m.dialog, TVK_DIALOG_CANCEL); });
    // This also drops the hidden page and key that hold the steps; the next step added makes new
    // ones.
    m.add_button(row, lingo_get_string("common", "_Clear"), lingo_get_string("common", "Clear all"),
                 [&m] { tvk_hotkey_list_clear(m.hotkey_list.get()); });
    m.add_button(row, lingo_get_string("hotkey", "Load hotkey script"), nullptr, [&m] { m.load_program(); });
    m.add_button(row, lingo_get_string("hotkey", "Save hotkey script"), nullptr, [&m] { m.save_program(); });
    m.add_button(row, lingo_get_string("hotkey", "Copy to clipboard"), nullptr, [&m] { m.copy_program(); });
}

GType tvk_hotkey_edit_get_type() {
    return ktl::widget_type<TvkHotkeyEdit, tvk_hotkey_edit_init>(TVK_TYPE_DIALOG, "TvkHotkeyEdit");
}

GtkWidget *tvk_hotkey_edit_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_edit_get_type(), nullptr));
}

int tvk_hotkey_edit_set_hotkey_str(GtkWidget *dialog, cstr text) {
    return panes_of(dialog).set_program_text(text);
}

std::string tvk_hotkey_edit_get_hotkey_str(GtkWidget *dialog) {
    return panes_of(dialog).program_text();
}
