/*
 * Records one key press with its modifiers in a dialog and hands it back as a pair of state and
 * key. The entry passes each press through capture_keys to a handler that stores it in m, and
 * text() turns m into what the entry shows. A caller can set a starting pair, runs the dialog and
 * then reads the pair; the buttons only end the run with a response and leave m as it is.
 */
#include "gui/editors/programs/hotkey_define.h"

#include "base/text/lingo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/editors/parts.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"

struct TvkHotkeyDefine {
    TvkDialog parent;
    struct {
        GtkWidget *entry;
        unsigned state;
        int key;

        // A key of 0 stands for no hotkey and gives an empty text, whatever state holds.
        std::string text() const { return key ? hotkey_gen_text(state, key) : ""; }
    } m;
};

static auto &state_of(GtkWidget *dialog) {
    return G_TYPE_CHECK_INSTANCE_CAST(dialog, tvk_hotkey_define_get_type(), TvkHotkeyDefine)->m;
}

static void tvk_hotkey_define_init(TvkHotkeyDefine *self) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("hotkey", "Insert hotkey"));
    m.entry = gtk_entry_new();
    gtk_widget_set_name(m.entry, "key");
    ktl::pack(dialog->m.user_area, {ktl::form({{lingo_get_string("hotkey", "Type in hotkey"), m.entry}})});
    // Both handlers refer to m, which lies inside the instance, so they must not outlive the
    // dialog.
    ktl::editors::capture_keys(
        m.entry,
        [&m](ktl::key_press press) {
            m.state = press.state;
            m.key = int(press.key);
        },
        [&m] { return m.text(); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("dialog-template", "_Ok"),
                          lingo_get_string("dialog-template", "Ok"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("dialog-template", "_Cancel"),
                          lingo_get_string("dialog-template", "Close this window"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); });
}

GType tvk_hotkey_define_get_type() {
    return ktl::widget_type<TvkHotkeyDefine, tvk_hotkey_define_init>(TVK_TYPE_DIALOG, "TvkHotkeyDefine");
}

GtkWidget *tvk_hotkey_define_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_define_get_type(), nullptr));
}

void tvk_hotkey_define_set_state_key(GtkWidget *dialog, unsigned state, int key) {
    auto &m = state_of(dialog);
    m.state = state;
    m.key = key;
    gtk_entry_set_text(GTK_ENTRY(m.entry), m.text().c_str());
}

std::pair<unsigned, int> tvk_hotkey_define_get_state_key(GtkWidget *dialog) {
    return {state_of(dialog).state, state_of(dialog).key};
}
