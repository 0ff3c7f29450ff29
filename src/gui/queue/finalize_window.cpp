/*
 * Creates the queue window at most once at a time and guards its closing. A weak reference to the
 * queue widget tells all functions whether the window exists. Closing asks first, and destruction
 * then ends the program through misc_destroy().
 */
#include "gui/queue/finalize_window.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "finalize/exec.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"

namespace {

ktl::weak<> queue;

// True keeps the window open.
bool ask_to_stay(bool in_main_program) {
    // The sheet that is being transferred would be lost.
    if (misc_check_scan_hotkey_active(tvk_finalize_get_status(queue.get()),
                                      global_flags.flags & ~GLOBAL_HOTKEY, 0))
        return true;
    std::string question = lingo_get_string("common", "Exit Y/N ?");
    if (in_main_program)
        question.append(" ").append(
            lingo_get_string("finalize", "This ends the whole program, the main window too."));
    int answer = tvk_status_put(tvk_finalize_get_status(queue.get()), question,
                                TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION);
    // Written for every answer, so a No also clears an earlier Yes.
    global_prop.exit_confirmed = answer == TVK_ANSWER_YES;
    // The window may have gone while the question was open; then there is no status line to reset.
    if (answer != TVK_ANSWER_YES && queue)
        tvk_status_put(tvk_finalize_get_status(queue.get()), " ", TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
    // Any answer but Yes gives true, which stops GTK from destroying the window after
    // "delete-event".
    return answer != TVK_ANSWER_YES;
}

} // namespace

GtkWidget *finalize_open_window(bool in_main_program) {
    if (queue)
        return queue.get();
    GtkWidget *window = tvk_top_new(800, 240);
    gtk_widget_set_name(window, "TvkKtlFinalize");
    gtk_window_set_title(GTK_WINDOW(window), lingo_get_string("finalize", "Finalize"));
    ktl::window_geometry &first_place = TVK_TOP(window)->m.geometry;
    // Centred: a width of 800 on a screen of 1920 gives 560. A window wider than the screen starts
    // at 0.
    first_place.pos_x = std::max(0, gdk_screen_width() - first_place.size_w) / 2;
    first_place.pos_y = std::max(0, gdk_screen_height() - first_place.size_h) / 2;
    queue = tvk_finalize_new();
    gtk_container_add(GTK_CONTAINER(window), queue.get());
    tvk_finalize_set_menu(queue.get(), "finalize-menu.ktl-scr");
    ktl::connect(window, "delete-event", window, [=] { return ask_to_stay(in_main_program); });
    ktl::connect(window, "destroy", nullptr, [] { misc_destroy(); });
    if (in_main_program) // whose window is the one to begin with; "Show queue" opens this one
        gtk_window_iconify(GTK_WINDOW(window));
    gtk_widget_show_all(window);
    return queue.get();
}

GtkWidget *finalize_init() {
    if (queue || !global_prop.finalize_widget)
        return queue.get();
    // Handed over before the window is opened, so that the queue widget is created with the
    // switches in place.
    finalize_prop.error_collection_mode = global_prop.error_collection_mode;
    finalize_prop.start_auto = global_prop.finalize_start_auto;
    return finalize_open_window(true);
}

GtkWidget *finalize_get_widget() {
    return queue.get();
}
