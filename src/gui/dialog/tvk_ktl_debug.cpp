/*
 * A service dialog with two pages: a switch for the batchscan test and whatever a script file, if
 * there is one, describes. It is shown and not run, so its Close button simply destroys it, and
 * ktl_debug_dialog sees to it that one at most is open through that call. Sending the signal that
 * loads a signal script is independent of the dialog.
 */
#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"

// A tool for service; its texts are not translated.
namespace {

GtkWidget *batch_test_switch() {
    GtkWidget *check = gtk_check_button_new_with_label("Enable batchscan test");
    GtkToggleButton *toggle = GTK_TOGGLE_BUTTON(check);
    // Set before the handler is connected, so showing the present state does not write it back.
    gtk_toggle_button_set_active(toggle, global_prop.batch_scan_test != 0);
    ktl::connect(check, "toggled", nullptr,
                 [toggle] { global_prop.batch_scan_test = gtk_toggle_button_get_active(toggle); });
    return check;
}

// Null when there is none.
GtkWidget *debug_script() {
    std::string file = KTL_ENV ? gen_path({KTL_ENV->path_scripte, "ktl-debug.ktl-scr"}) : "";
    // Zero means that the file can be read.
    if (check_file_exist_read(file) != 0)
        return nullptr;
    LogPrint(1, "%s:%d load script >%s<\n", __FILE__, __LINE__, file.c_str());
    return tvk_script_from_file(file, "ktl-debug-script", nullptr);
}

} // namespace

static void tvk_ktl_debug_init(TvkDialog *self) {
    GtkWidget *window = GTK_WIDGET(self);
    gtk_widget_set_name(window, "KtlDebug");
    tvk_dialog_set_title(self, "Ktl Debug");
    GtkWidget *notebook = GTK_WIDGET(g_object_new(GTK_TYPE_NOTEBOOK, "homogeneous", TRUE, nullptr));
    // The second content is null without a script. The page is added all the same, so the column
    // has to cope with a null child.
    for (auto [title, content] :
         {std::pair("Page 1", batch_test_switch()), std::pair("Page 2", debug_script())})
        gtk_notebook_append_page(GTK_NOTEBOOK(notebook), ktl::padded(ktl::column({content}), 12, 12),
                                 gtk_label_new(title));
    ktl::pack(self->m.user_area, {ktl::grow(notebook)});
    tvk_dialog_add_button(self, nullptr, "Close", nullptr, [window] { gtk_widget_destroy(window); });
}

GType tvk_ktl_debug_get_type() {
    // The type adds no fields to TvkDialog and so needs no struct of its own; only its init
    // differs.
    return ktl::widget_type<TvkDialog, tvk_ktl_debug_init>(TVK_TYPE_DIALOG, "TvkKtlDebug");
}

GtkWidget *tvk_ktl_debug_new() {
    return GTK_WIDGET(g_object_new(tvk_ktl_debug_get_type(), nullptr));
}

void ktl_debug_dialog(GtkWidget *parent) {
    // Outlives the call but does not keep the dialog alive: once the dialog is destroyed it is
    // empty and the next call builds a new one. Until then further calls do nothing.
    static ktl::weak<> open;
    if (open)
        return;
    open = tvk_ktl_debug_new();
    tvk_dialog_set_transient_parent(TVK_DIALOG(open.get()), parent, false);
    gtk_widget_show_all(open.get());
}

void ktl_signal_entry_load() {
    ktl_script_signal_send("signal-debug-cmd", "load-signal-script");
}
