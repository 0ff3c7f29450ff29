/*
 * Makes the boxes that tell the operator something or ask him, runs them and turns their status
 * into an answer. Most are popups that get icon and text in filled and then go to show_or_run:
 * with a parent that waits in a modal loop and destroys the box, without one it leaves the box
 * open. The two popups that exist once at most keep a static pointer, which their destruction
 * clears. Texts of popups are reported to ktl::on_message while the box is being made, before it
 * is shown.
 */
#include "gui/toolkit/message_box.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"
#include "gui/toolkit/window_habits.h"

namespace {

// The type of the box decides what on_message hears, not the caller's flags: 0 for a plain
// message, even for an error, and TVK_STATUS_QUESTION for the others.
GtkWidget *filled(GtkWidget *box, GtkWidget *icon, cstr msg) {
    if (ktl::on_message)
        ktl::on_message(msg, G_OBJECT_TYPE(box) == tvk_msg_get_type() ? 0u : unsigned(TVK_STATUS_QUESTION));
    ktl::set_decorations(box, GdkWMDecoration(GDK_DECOR_BORDER | GDK_DECOR_TITLE));
    tvk_popup_set_icon(box, icon);
    tvk_popup_set_text(box, msg);
    return box;
}

// The box while it is open.
GtkWidget *show_or_run(GtkWidget *box, GtkWidget *parent) {
    if (parent) {
        // This destroys the box, so there is nothing left to return.
        tvk_popup_run(box, parent);
        return nullptr;
    }
    ktl::put_over(box, nullptr);
    gtk_widget_show(box);
    return box;
}

// Only status 1 is yes; any other way of closing the box counts as no.
int yes_or_no(int status) {
    return status == 1 ? TVK_ANSWER_YES : TVK_ANSWER_NO;
}

// A popup of which there is one at most: `open` points to it until it is destroyed.
void make_only_popup(GtkWidget *&open, cstr text, unsigned flags) {
    if (ktl::on_message)
        ktl::on_message(text, flags);
    open = tvk_popup_new();
    // Sets `open` back to null, so it must refer to a variable that outlives the popup, as the
    // static ones of the callers do.
    g_signal_connect(open, "destroy", G_CALLBACK(gtk_widget_destroyed), &open);
    tvk_popup_set_text(open, text);
}

} // namespace

// Empty unless somebody sets it. It has to be tested before a call, since calling an empty
// std::function throws.
std::function<void(cstr text, unsigned flags)> ktl::on_message;

GtkWidget *tvk_status_get_icon(unsigned flags) {
    // The order matters when several flags are set: an error together with a warning gets the
    // error icon.
    if (flags & (TVK_STATUS_ERROR | TVK_STATUS_ANIMATE_ON))
        return icon_get("dlg_error");
    if (flags & TVK_STATUS_WARNING)
        return icon_get("dlg_warning");
    return icon_get(flags & TVK_STATUS_QUESTION ? "dlg_question" : "dlg_info");
}

int tvk_popup_run(GtkWidget *popup, GtkWidget *parent) {
    // The reference keeps the object past its destruction, here or during the loop, so that the
    // status can still be read at the end.
    ktl::ref box(TVK_POPUP(popup));
    ktl::modal_loop().run(popup, parent, 0);
    gtk_widget_destroy(popup);
    return box.get()->m.status;
}

void tvk_status_msg(GtkWidget *parent, GtkWidget *icon, cstr msg) {
    tvk_status_msg2(parent, icon, msg, false);
}

void tvk_status_msg2(GtkWidget *parent, GtkWidget *icon, cstr msg, bool save_log_file) {
    show_or_run(filled(tvk_msg_new(save_log_file), icon, msg), parent);
}

GtkWidget *tvk_status_msg_box(GtkWidget *parent, unsigned flags, cstr msg, std::function<void()> closed) {
    GtkWidget *box = filled(tvk_msg_new(flags & TVK_STATUS_ERROR), tvk_status_get_icon(flags), msg);
    // Connected before the box is shown: with a parent, show_or_run returns only after the box is
    // gone, and `closed` has run by then.
    if (closed)
        ktl::connect(box, "destroy", box, [closed] { closed(); });
    return show_or_run(box, parent);
}

int tvk_status_yes_no(GtkWidget *parent, GtkWidget *icon, cstr msg, int flag, int preset) {
    GtkWidget *box = filled(tvk_yes_no_new(), icon, msg);
    GList *buttons = gtk_container_get_children(GTK_CONTAINER(TVK_POPUP(box)->m.button_area));
    // The comparison is the index: 1, the second button, for TVK_ANSWER_NO, else 0. This relies on
    // tvk_yes_no_new putting yes first.
    gtk_widget_grab_focus(GTK_WIDGET(g_list_nth_data(buttons, preset == TVK_ANSWER_NO)));
    g_list_free(buttons);
    if (parent)
        return yes_or_no(tvk_popup_run(box, parent));
    show_or_run(box, nullptr);
    // Nobody waits here, so the result comes from `flag` and not from a button.
    return flag ? flag : TVK_ANSWER_NO;
}

void tvk_error_box(gpointer parent, cstr msg) {
    tvk_status_msg_box(GTK_WIDGET(parent), TVK_STATUS_ERROR, msg);
}

GtkWidget *tvk_status_yes_no_box(GtkWidget *parent, GtkWidget *icon, cstr msg,
                                 std::function<void(int answer)> closed) {
    GtkWidget *box = filled(tvk_yes_no_new(), icon, msg);
    // The status is read while the box is being destroyed, when the object still exists. With a
    // parent this happens before the function returns.
    if (closed)
        ktl::connect(box, "destroy", box, [box, closed] { closed(yes_or_no(TVK_POPUP(box)->m.status)); });
    return show_or_run(box, parent);
}

// An answer should not have the id -1, which could not be told from a box that was closed.
int tvk_status_ask(GtkWidget *parent, GtkWidget *icon, cstr msg, const std::vector<ktl::ui_answer> &answers,
                   int preset) {
    GtkWidget *box = filled(tvk_ask_new(), icon, msg);
    for (const ktl::ui_answer &answer : answers)
        if (GtkWidget *button = tvk_popup_add_answer(box, answer.label, answer.id); answer.id == preset)
            gtk_widget_grab_focus(button);
    return tvk_popup_run(box, parent);
}

int tvk_yes_no(GtkWidget *parent, cstr msg) {
    static GtkWidget *open = nullptr;
    LogPrint(1, "tvk_yes_no: entry\n");
    // The second question is never shown; its caller gets the same 0 as for no.
    if (open) {
        gtk_window_present(GTK_WINDOW(open));
        return 0;
    }
    make_only_popup(open, msg.none() ? "message" : msg, TVK_STATUS_QUESTION);
    tvk_popup_add_answer(open, lingo_get_string("common", "_Yes"), 1);
    // The focus on no means that a stray Enter does not confirm.
    gtk_widget_grab_focus(tvk_popup_add_answer(open, lingo_get_string("common", "_No"), 0));
    LogPrint(1, "tvk_yes_no: vor main\n");
    int answer = tvk_popup_run(open, parent);
    LogPrint(1, answer ? "yes_no_ok: exit 1\n" : "yes_no_cancel\n");
    LogPrint(1, "tvk_yes_no: exit\n");
    return answer;
}

GtkWidget *tvk_msg_box(GtkWidget *parent, cstr msg) {
    static GtkWidget *open = nullptr;
    if (!open) {
        make_only_popup(open, msg.none() ? "Info" : msg, 0);
        GtkWidget *ok = tvk_popup_add_answer(open, lingo_get_string("common", "Ok"), 1);
        gtk_widget_grab_focus(ok);
        // Takes the popup along because `open` is no use here: the handler from make_only_popup
        // was connected earlier and has already cleared it.
        ktl::connect(open, "destroy", open, [box = TVK_POPUP(open)] {
            if (box->m.status == 1)
                LogPrint(1, "Ok pressed\n");
        });
        ktl::put_over(open, parent);
        // Blocks the other windows of the program, but no loop is run, so the caller goes on at
        // once.
        gtk_window_set_modal(GTK_WINDOW(open), TRUE);
        gtk_window_set_destroy_with_parent(GTK_WINDOW(open), parent != nullptr);
    }
    gtk_window_present(GTK_WINDOW(open));
    return open;
}

int check_tesseract_options(GtkWidget *parent, bool mpage, std::uint32_t options) {
    std::vector<const char *> missing;
    if (!(options & OPTION_TESSERACT))
        missing.push_back(lingo_get_string("ktl-options", "INFO: Please install tesseract"));
    // With only OPTION_TESSERACT set, a document of several pages gives one line and the result 1,
    // a single page gives 0 and no box.
    if (mpage && !(options & OPTION_PDFTK))
        missing.push_back(lingo_get_string("ktl-options", "INFO: Please install PDFtk"));
    if (missing.empty())
        return 0;
    std::vector<GtkWidget *> lines;
    for (const char *text : missing)
        lines.push_back(gtk_label_new(text));
    ktl::run_notice(ktl::notice_new("Info", lines), parent);
    return 1;
}

// Without an environment no option counts as set, so the notice appears.
int check_tesseract(GtkWidget *parent, bool mpage) {
    return check_tesseract_options(parent, mpage, KTL_ENV ? std::uint32_t(KTL_ENV->option_tesseract) : 0);
}

void ktl::tell_changed_meanwhile(gpointer parent, const std::vector<std::string> &theirs) {
    std::string text =
        lingo_get_string("common", "Somebody else has changed this meanwhile. It stays as it is now:");
    // Each entry goes on a line of its own in quotes, below the sentence.
    for (const std::string &each : theirs)
        text += "\n\"" + each + '"';
    tvk_status_msg_box(static_cast<GtkWidget *>(parent), TVK_STATUS_WARNING, text);
}

// The widgets pass to the dialog, which is neither shown nor tied to a parent yet; run_notice does
// that.
GtkWidget *ktl::notice_new(cstr title, const std::vector<GtkWidget *> &lines) {
    GtkWidget *dialog = gtk_dialog_new_with_buttons(title.c_str(), nullptr, GtkDialogFlags(0), GTK_STOCK_OK,
                                                    GTK_RESPONSE_OK, nullptr);
    gtk_window_set_position(GTK_WINDOW(dialog), GTK_WIN_POS_CENTER);
    gtk_window_set_resizable(GTK_WINDOW(dialog), FALSE);
    gtk_container_set_border_width(GTK_CONTAINER(dialog), 12);
    GtkWidget *content = gtk_dialog_get_content_area(GTK_DIALOG(dialog));
    for (GtkWidget *line : lines)
        gtk_box_pack_start(GTK_BOX(content), line, TRUE, TRUE, 10);
    gtk_widget_grab_focus(gtk_dialog_get_widget_for_response(GTK_DIALOG(dialog), GTK_RESPONSE_OK));
    return dialog;
}

void ktl::run_notice(GtkWidget *notice, GtkWidget *parent) {
    // The notice may be destroyed while the loop runs; the reference keeps the pointer valid for
    // the call below, which then does no harm.
    ktl::ref keep(notice);
    run_gtk_dialog(notice, parent);
    gtk_widget_destroy(notice);
}
