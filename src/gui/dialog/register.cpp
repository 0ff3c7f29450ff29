/*
 * Ties the dialogs to the rest of the program. register_dialog() gives the script layer a builder
 * for each of three elements and fills two hooks, one for pausing hotkey programs and one for
 * scanner rules that must wait. The builders store the new widget in the script item and return
 * it. A pause keeps its dialog in pause_dialog, through which the closing half of the hook can end
 * it from outside. Nothing here can be reached before register_dialog() has run.
 */
#include "gui/dialog/register.h"

#include "base/text/lingo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/script/builder_helpers.h"
#include "gui/script/exec.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/misc.h"
#include "skv-client/parameters/skv_par_check.h"

namespace {

GtkWidget *tvk_dialog_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *) {
    script.item = &item;
    script.flags |= KTL_SCRIPT_OWN_WINDOW;
    GtkWidget *dialog = item.widget = tvk_dialog_new();
    // Both options default to 1, so the window is fixed only when a script sets both to 0. A
    // TvkDialog starts out fixed, which makes this call necessary.
    gtk_window_set_resizable(GTK_WINDOW(dialog), ktl_script_get_int(item, "allow_grow", 1)
                                                     || ktl_script_get_int(item, "allow_shrink", 1));
    if (ktl_script_get_int(item, "default_destroy", 0))
        ktl::connect(dialog, "destroy", nullptr, [] { misc_destroy(); });
    if (std::optional<std::string> title = ktl_script_get_str(item, "title"))
        tvk_dialog_set_title(TVK_DIALOG(dialog), title);
    return dialog;
}

GtkWidget *tvk_assistant_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *) {
    script.flags |= KTL_SCRIPT_OWN_WINDOW;
    return item.widget = gtk_assistant_new();
}

GtkWidget *tvk_assistant_page_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    // The spacing is clamped: -5 gives 0 and 4000 gives 1000.
    GtkWidget *page = item.widget = gtk_vbox_new(ktl_script_get_int(item, "homogeneous", 0) != 0,
                                                 std::clamp(ktl_script_get_int(item, "spacing", 0), 0, 1000));
    if (!GTK_IS_ASSISTANT(parent)) {
        ktl_script_printf_error(&script,
                                "tvk_assistant_page_script: ERROR: parent must be a GTK_ASSISTANT\n");
        ktl::keep_unattached(item);
        return page;
    }
    GtkAssistant *assistant = GTK_ASSISTANT(parent);
    gtk_assistant_append_page(assistant, page);
    if (std::optional<std::string> title = ktl::shown_text(item, "title"))
        gtk_assistant_set_page_title(assistant, page, title->c_str());
    int type = ktl_script_get_int(item, "type", GTK_ASSISTANT_PAGE_CONTENT);
    // A number outside the enum becomes a content page before the cast below.
    if (type < GTK_ASSISTANT_PAGE_CONTENT || type > GTK_ASSISTANT_PAGE_PROGRESS)
        type = GTK_ASSISTANT_PAGE_CONTENT;
    // GTK takes new pages as incomplete and would keep the Forward button grey.
    gtk_assistant_set_page_complete(assistant, page, TRUE);
    gtk_assistant_set_page_type(assistant, page, GtkAssistantPageType(type));
    return page;
}

ktl::weak<TvkDialog> pause_dialog;

// Blocks until answered: Continue gives TVK_DIALOG_OK, Abort and closing the window give
// TVK_DIALOG_CANCEL. The dialog is destroyed before the result is returned.
int signal_hotkey_pause(cstr message) {
    TvkDialog *dialog = TVK_DIALOG(tvk_dialog_new());
    pause_dialog = dialog;
    gtk_widget_set_name(GTK_WIDGET(dialog), lingo_get_string("hotkey", "HotkeyPause"));
    // With this bit cleared, Return means OK unless an ordinary button has the focus, which it
    // then presses.
    tvk_dialog_clr_policy(dialog, TVK_DIALOG_NO_RETURN);
    tvk_dialog_set_policy(dialog, TVK_DIALOG_CENTER);
    // Unescaping comes before the UTF-8 check, since it is the unescaped bytes that the label
    // gets.
    GtkWidget *label =
        gtk_label_new(message.empty() ? lingo_get_string("hotkey", "Hotkey execution paused")
                                      : ktl::valid_utf8(ktl::hotkey_unescaped(message)).c_str());
    gtk_label_set_justify(GTK_LABEL(label), GTK_JUSTIFY_CENTER);
    gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
    gtk_box_pack_start(GTK_BOX(dialog->m.user_area), label, FALSE, FALSE, 4);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("hotkey", "_Continue"), nullptr,
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("hotkey", "_Abort"), nullptr,
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); });
    return tvk_dialog_run_with_toplevel(dialog, nullptr, true);
}

// Not as aborted: that would stop whatever program or scan comes next.
void close_pause_dialog() {
    if (pause_dialog)
        tvk_dialog_quit(pause_dialog.get(), TVK_DIALOG_OK);
}

} // namespace

void ktl::register_dialog() {
    ktl_script_register_element("dialog", tvk_dialog_script);
    ktl_script_register_element("assistant", tvk_assistant_script);
    ktl_script_register_element("assistant_page", tvk_assistant_page_script);
    signal_hotkey_pause_dialog = {signal_hotkey_pause, close_pause_dialog};
    skv_par_check_wait = hold_still_for_scanner;
}
