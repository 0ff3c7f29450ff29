/*
 * Puts one widget into a window of its own and runs the GTK main loop on it. main_img_mng has the
 * manager open its job by the signal for a changed job and looks at the result before it shows
 * anything; main_img_status shows the status line with fixed values.
 */
#include "gui/img-mng/img_main.h"

#include "gui/img-mng/img_mng.h"
#include "gui/img-mng/img_status.h"
#include "gui/script/module.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"
#include "job/job_files.h"

namespace {

GtkWidget *window_new(cstr title, GtkWidget *content) {
    GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), title.c_str());
    gtk_container_add(GTK_CONTAINER(window), content);
    return window;
}

void run(GtkWidget *window) {
    ktl::connect(window, "destroy", nullptr, [] { misc_destroy(); });
    gtk_widget_show_all(window);
    ktl_gtk_main();
}

} // namespace

int main_img_mng(int argc, char **argv) {
    const char *job_file = argc > 1 ? argv[1] : "";
    const std::optional<std::string> capture = ktl::job_capture_path(job_file);
    GtkWidget *manager = tvk_img_mng_new(2, 2), *status = tvk_status_new();
    GtkWidget *window = window_new(job_file, ktl::column({ktl::grow(manager), status}, 0));
    gtk_window_set_default_size(GTK_WINDOW(window), 800, 600);
    tvk_img_mng_set_status_func(manager, tvk_default_status_func(status));
    ktl_script_change_state("state-test");
    // The manager takes the path from here when the signal below arrives, so it has to be set
    // first. Without a path the signal is not sent, and the window is destroyed before it was
    // shown.
    script_module_set_job_capture_path(capture, 0);
    if (!capture || ktl_script_signal_send("signal-ktl-job-changed") != 0) {
        std::printf("main_img_mng: ERROR >%s<\n", job_file);
        gtk_widget_destroy(window);
        return 1;
    }
    run(window);
    return 0;
}

int main_img_status(int, char **) {
    GtkWidget *status = tvk_img_status_new();
    tvk_img_status_set(status, {.place = 1, .count = 1});
    run(window_new("TvkImgStatus", ktl::padded(status, 12, 12)));
    return 0;
}
