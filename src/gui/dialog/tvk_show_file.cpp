/*
 * Shows the text of a file in a window that stays open after the call returns. tvk_show_file
 * builds the dialog, load reads the file once into the view's buffer, and for a log follow_end
 * keeps the view at the last line while GTK is still measuring it. Saving writes out that buffer
 * and does not read the file again.
 */
#include "gui/dialog/tvk_show_file.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/source_view.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

static void tvk_show_file_init(TvkDialog *self) {
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    gtk_box_set_homogeneous(GTK_BOX(self->m.button_area), FALSE);
}

GType tvk_show_file_get_type() {
    return ktl::widget_type<TvkDialog, tvk_show_file_init>(TVK_TYPE_DIALOG, "TvkShowFile");
}

namespace {

void save(GtkWidget *window, GtkTextBuffer *buffer) {
    // The text is taken before the operator is asked for a name, so it is the buffer as it was
    // when the button was pressed.
    const std::string text = ktl::text_of(buffer);
    std::optional<std::string> file =
        file_sel_write(window, lingo_get_string("status", "Save Log File"), nullptr, nullptr);
    // Without a chosen file nothing is written and nothing is said; after that, 0 means success.
    if (file && tvk_copy_mem_to_file(text, file, 0) != 0)
        tvk_status_msg(window, tvk_status_get_icon(TVK_STATUS_ERROR),
                       lingo_get_string("startup", "ERROR: can't save log file"));
}

// The view learns the height of its text bit by bit, before anything idle gets its turn.
void follow_end(GtkTextView *view) {
    GtkAdjustment *scroll = gtk_text_view_get_vadjustment(view);
    // This fires once, as its function returns false. Until then each change of the range scrolls
    // to the end: an upper of 5000 with a page of 400 gives 4600. Later changes, such as a resize,
    // leave the position to the operator. The handler shares ownership, which keeps the timer
    // alive after this function returns.
    auto measuring = std::make_shared<ktl::timer>();
    measuring->start(0, [] { return false; });
    ktl::connect(scroll, "changed", view, [scroll, measuring] {
        if (measuring->is_running())
            gtk_adjustment_set_value(scroll, scroll->upper - scroll->page_size);
    });
}

void load(GtkTextView *view, cstr file, bool at_end) {
    LogPrint(1, "tvk_show_file_set_file: >%s<\n", file.c_str());
    std::optional<std::string> bytes = tvk_read_file_to_mem(file);
    if (!bytes)
        bytes = ktl::format("tvk_show_file: ERROR open log file >%s<\n", file.c_str());
    GtkTextBuffer *buffer = gtk_text_view_get_buffer(view);
    // GTK accepts only UTF-8 here, which the bytes of a file need not be.
    gtk_text_buffer_set_text(buffer, ktl::valid_utf8(*bytes).c_str(), -1);
    GtkTextIter start, end;
    gtk_text_buffer_get_bounds(buffer, &start, &end);
    gtk_text_buffer_place_cursor(buffer, at_end ? &end : &start);
    if (at_end)
        follow_end(view);
}

} // namespace

GtkWidget *tvk_show_file(cstr file, cstr title, unsigned flags) {
    LogPrint(1, "tvk_show_file: entry\n");
    if (file.none()) {
        LogPrint(1, "tvk_show_file: no file -> exit\n");
        return nullptr;
    }
    GtkWidget *window = GTK_WIDGET(g_object_new(tvk_show_file_get_type(), nullptr));
    TvkDialog *dialog = TVK_DIALOG(window);
    tvk_dialog_set_title(dialog, title.none() ? "Show File" : title);
    GtkWidget *view = ktl::monospace_view();
    gtk_widget_set_name(view, "text");
    ktl::pack(dialog->m.user_area, {ktl::grow(ktl::scrolled(view))});
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Close"),
                          lingo_get_string("common", "Close this window"),
                          [window] { gtk_widget_destroy(window); });
    if (flags & TVK_SHOW_FILE_LOG)
        tvk_dialog_add_button(
            dialog, nullptr, lingo_get_string("common", "_Save"), lingo_get_string("show_file", "Save text"),
            [window, view] { save(window, gtk_text_view_get_buffer(GTK_TEXT_VIEW(view))); });
    // In a group of its own it can be used although a modal dialog has opened it.
    auto group = ktl::ref<GtkWindowGroup>::adopt(gtk_window_group_new());
    // The window takes its own reference to the group, so the group outlives the local one that is
    // dropped on return.
    gtk_window_group_add_window(group.get(), GTK_WINDOW(window));
    load(GTK_TEXT_VIEW(view), file, flags & TVK_SHOW_FILE_LOG);
    gtk_widget_show_all(window);
    LogPrint(1, "tvk_show_file: exit\n");
    return window;
}
