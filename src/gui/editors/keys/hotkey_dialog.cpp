/*
 * Lets the operator edit hotkeys while the program goes on using them. The dialog itself knows no
 * file: it emits signals for saving, for losing the focus and for closing, and their handlers
 * decide what is written. edit_hotkeys supplies these with two files, the real one and a working
 * copy in a temporary folder, and tells the program which of them to use. Handlers report a failed
 * write through the dialog's state, which save() reads once the emission is over.
 */
#include "gui/editors/keys/hotkey_dialog.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/text/lingo.h"
#include "common/work_folder.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/editors/keys/tvk_hotkey.h"
#include "gui/editors/parts.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <algorithm>

struct TvkHotkeyDialog {
    TvkDialog parent;
    struct {
        GtkWidget *hotkey;
        std::optional<std::string> unwritten; // a file that could not be written since the last save began
    } m;
};

namespace {

auto &state(GtkWidget *dialog) {
    return G_TYPE_CHECK_INSTANCE_CAST(dialog, tvk_hotkey_dialog_get_type(), TvkHotkeyDialog)->m;
}

// Emission is synchronous, so when it returns the handlers have written their files and
// tvk_hotkey_dialog_write_file has noted a failure. The old note must be cleared first, or an
// earlier failure, perhaps of the working copy, would count against this save.
void save(TvkHotkeyDialog *self) {
    self->m.unwritten.reset();
    g_signal_emit_by_name(self, "hotkey_save", nullptr);
    std::optional<std::string> unwritten = self->m.unwritten;
    tvk_dialog_set_changed(&self->parent, unwritten.has_value());
    if (unwritten && !self->parent.m.destroyed)
        ktl::editors::tell_not_written(GTK_WIDGET(self), unwritten);
}

// False when the operator keeps his edits.
bool close_checked(TvkHotkeyDialog *self) {
    // The question may let the dialog be destroyed while it is open, so the flag is tested again
    // afterwards. A dialog that has already gone counts as closed.
    if (!self->parent.m.destroyed && !tvk_dialog_check_discard(&self->parent))
        return false;
    if (!self->parent.m.destroyed) {
        g_signal_emit_by_name(self, "hotkey_close", nullptr);
        gtk_widget_destroy(GTK_WIDGET(self));
    }
    return true;
}

void allow_minimizing(GtkWidget *owner, bool allowed) {
    // There is no GdkWindow before the toplevel is realized, and GDK returns false when it has no
    // decorations to report; in both cases nothing is changed. Otherwise only the minimize bit is
    // altered.
    GdkWindow *window = gtk_widget_get_window(gtk_widget_get_toplevel(owner));
    if (GdkWMDecoration shown; window && gdk_window_get_decorations(window, &shown))
        gdk_window_set_decorations(
            window, GdkWMDecoration(allowed ? shown | GDK_DECOR_MINIMIZE : shown & ~GDK_DECOR_MINIMIZE));
}

} // namespace

static void tvk_hotkey_dialog_init(TvkHotkeyDialog *self) {
    TvkDialog *dialog = &self->parent;
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    tvk_dialog_set_title(dialog, lingo_get_string("job", "Hotkeys"));
    tvk_dialog_set_policy(dialog, TVK_DIALOG_NO_ESCAPE);
    ktl::set_decorations(GTK_WIDGET(self),
                         GdkWMDecoration(GDK_DECOR_BORDER | GDK_DECOR_RESIZEH | GDK_DECOR_TITLE
                                         | GDK_DECOR_MINIMIZE | GDK_DECOR_MAXIMIZE));
    GtkWidget *editor = self->m.hotkey = tvk_hotkey_new();
    tvk_hotkey_set_policy(editor, TVK_HOTKEY_SAVE_BUTTON);
    ktl::pack(dialog->m.user_area, {ktl::grow(editor)});
    gtk_box_set_homogeneous(GTK_BOX(dialog->m.button_area), FALSE);
    GtkWidget *close = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("hotkex-dialog", "_Close"),
                                             lingo_get_string("hotkex-dialog", "Close this window"),
                                             [self] { close_checked(self); });
    gtk_widget_grab_focus(close); // in the first field any stray key would become that row's hotkey

    tvk_dialog_watch(dialog, editor, "hotkey_changed");
    ktl::connect(editor, "hotkey_save", self, [self] { save(self); });
    // False lets GTK's own handling of the focus go on.
    ktl::connect(self, "focus-out-event", self, [self] {
        g_signal_emit_by_name(self, "hotkey_tmp_save", nullptr);
        return false;
    });
    // True keeps GTK from destroying the window by itself, since close_checked has already done so
    // or the operator wants to keep his edits.
    ktl::connect(self, "delete-event", self, [self] {
        close_checked(self);
        return true;
    });
}

GType tvk_hotkey_dialog_get_type() {
    return ktl::widget_type<TvkHotkeyDialog, tvk_hotkey_dialog_init>(
        TVK_TYPE_DIALOG, "TvkHotkeyDialog", [](gpointer klass) {
            ktl::add_signals(klass, {"hotkey_close", "hotkey_save", "hotkey_tmp_save"}, G_TYPE_POINTER);
        });
}

GtkWidget *tvk_hotkey_dialog_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_dialog_get_type(), nullptr));
}

void tvk_hotkey_dialog_set_app(GtkWidget *dialog, int app) {
    tvk_hotkey_set_app(state(dialog).hotkey, app);
}

void tvk_hotkey_dialog_set_debug_mode(GtkWidget *dialog) {
    tvk_hotkey_set_debug_mode(state(dialog).hotkey);
}

void tvk_hotkey_dialog_set_hotkey_str(GtkWidget *dialog, cstr str) {
    tvk_hotkey_set_hotkey_str(state(dialog).hotkey, str);
    // The text came from the caller and is in no file yet, so closing must ask before dropping it.
    tvk_dialog_set_changed(TVK_DIALOG(dialog), true);
}

void tvk_hotkey_dialog_set_text(GtkWidget *dialog, cstr text) {
    if (dialog)
        tvk_hotkey_set_text(state(dialog).hotkey, text);
}

void tvk_hotkey_dialog_clr_text(GtkWidget *dialog) {
    if (dialog)
        tvk_hotkey_clr_text(state(dialog).hotkey);
}

int tvk_hotkey_dialog_load_file(GtkWidget *dialog, cstr file) {
    tvk_dialog_set_changed(TVK_DIALOG(dialog), false);
    return tvk_hotkey_load_file(state(dialog).hotkey, file);
}

int tvk_hotkey_dialog_write_file(GtkWidget *dialog, cstr file) {
    int failed = tvk_hotkey_write_file(state(dialog).hotkey, file);
    // Only the name is kept, and of several failures the last one.
    if (failed)
        state(dialog).unwritten = file.str();
    return failed;
}

GtkWidget *ktl::edit_hotkeys(GtkWidget *owner, hotkey_editing editing, cstr command) {
    GtkWidget *dialog = tvk_hotkey_dialog_new();
    gtk_widget_set_name(dialog, ktl_cfg_build_name_with_toplevel(owner, {editing.name}).c_str());
    tvk_dialog_set_transient_parent(TVK_DIALOG(dialog), owner, false);
    tvk_hotkey_dialog_set_app(dialog, editing.app);
    tvk_hotkey_dialog_set_debug_mode(dialog);
    // The handler of "destroy" below captures this pointer without using it, which keeps the
    // folder object alive for as long as that handler exists. The other handlers hold just the
    // path.
    const auto folder = std::make_shared<work_folder>();
    const std::string working_copy = *folder / "hotkeys";
    // If the copy fails, the real file is loaded directly; the working copy is then first written
    // when the focus is lost or after a save.
    bool copied = tvk_copy_file(editing.file, working_copy, 0) == 0;
    tvk_hotkey_dialog_load_file(dialog, copied ? working_copy : editing.file);
    // This has to follow the loading, which clears the changed mark that the new row sets.
    if (!command.empty())
        tvk_hotkey_dialog_set_hotkey_str(dialog, command);

    auto written = [dialog](cstr file) { return tvk_hotkey_dialog_write_file(dialog, file) == 0; };
    // Leaving the window makes the edits work in the program at once, while the real file keeps
    // its last saved state.
    connect(dialog, "hotkey_tmp_save", owner, [=] {
        if (written(working_copy))
            editing.use(working_copy);
    });
    connect(dialog, "hotkey_save", owner, [=] {
        // If the real file cannot be written, the program stays with the keys it has. After a
        // success the working copy is brought up to date as well.
        if (written(editing.file)) {
            editing.use(editing.file);
            written(working_copy);
        }
    });
    connect(dialog, "hotkey_close", owner, [=] {
        // Going back to the real file is what drops edits that were in use through the working
        // copy but not saved.
        editing.use(editing.file);
        if (GtkWindow *window = window_of(owner))
            gtk_window_present(window);
    });
    connect(dialog, "destroy", owner, [owner, folder] { allow_minimizing(owner, true); });
    // This way out does not pass through close_checked, so there is no question and no
    // "hotkey_close".
    connect(owner, "destroy", dialog, [dialog] { gtk_widget_destroy(dialog); });
    allow_minimizing(owner, false);
    gtk_widget_show_all(dialog);
    return dialog;
}

bool ktl::close_hotkey_editors() {
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    // Closing destroys windows and runs handlers, so the editors are gathered first and held by
    // reference; freeing the GList does not touch the windows. all_of stops at the first refusal,
    // which leaves later editors open and earlier ones closed.
    std::vector<ref<TvkHotkeyDialog>> editors;
    for (GList *window = windows; window; window = window->next)
        if (G_TYPE_CHECK_INSTANCE_TYPE(window->data, tvk_hotkey_dialog_get_type()))
            editors.emplace_back(static_cast<TvkHotkeyDialog *>(window->data));
    return std::ranges::all_of(editors, [](const auto &editor) { return close_checked(editor.get()); });
}

void ktl::print_into_editor(hotkey_t &table, const weak<> &editor) {
    // The functions capture the weak pointer itself by reference and look at it on each call, so
    // they find an editor that is opened later and get null after it closes. `editor` must
    // therefore live as long as the table can call them. Debug output goes to the editor alone,
    // ordinary output to the log too.
    table.start_func = [&editor] { tvk_hotkey_dialog_clr_text(editor.get()); };
    table.debug_print_func = [&editor](cstr text) { tvk_hotkey_dialog_set_text(editor.get(), text); };
    table.print_func = [&editor](cstr text) {
        l_print(text);
        tvk_hotkey_dialog_set_text(editor.get(), text);
    };
}
