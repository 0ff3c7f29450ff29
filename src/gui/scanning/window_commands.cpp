#include "gui/scanning/window_commands.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/tvk_execute.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"
#include "gui/view/view.h"

#include <unistd.h>

namespace ktl {

void show_pdf(GtkWidget *parent, cstr file) {
    const std::vector<std::string> command =
        command_for_file(ktl_env_get(nullptr, "SYSTEM_PDF_VIEWER"), file);
    if (command.empty() || tvk_execute(command) != 0)
        tvk_status_msg(parent, icon_get("dlg_error"),
                       lingo_get_string("common", "Error starting PDF viewer."));
}

void save_log_files(GtkWidget *parent) {
    const weak<> window(parent);
    const std::optional<std::string> log = LogGetFile();
    if (!log)
        return;
    const auto chosen = file_sel_write_ext(parent, lingo_get_string("status", "Save Log File"), nullptr,
                                           tvk_split_file_part(log), "log");
    if (!chosen)
        return;
    const std::string target = *chosen;
    const std::string dump = gen_path({tvk_split_path(log), "scan.dump"});
    auto is_missing = [](cstr file) { return !tvk_exists(file); };
    auto save = [](cstr from, cstr to) {
        return tvk_copy_file(from, to, 0) == 0
               && tvk_copy_mem_to_file("Saved by user\n", to, COPY_APPEND) == 0;
    };
    const bool saved = save(log, target)
                       && (is_missing(*log + ".old") || save(*log + ".old", target + ".old"))
                       && (is_missing(dump) || tvk_copy_file(dump, target, COPY_APPEND) == 0);
    if (!saved)
        tvk_status_msg(window.get(), icon_get("dlg_error"),
                       lingo_get_string("startup", "ERROR: can't save log file"));
}

void add_view_signals(GtkWidget *owner, const std::string &prefix, std::function<GtkWidget *()> active_view) {
    static constexpr struct {
        const char *name;
        int (*act)(GtkWidget *view);
    } commands[] = {{"zomm-minus", tvk_view_zoom_minus},
                    {"zomm-org", tvk_view_zoom_org},
                    {"zomm-plus", tvk_view_zoom_plus},
                    {"zomm-x-fit", tvk_view_zoom_x_fit},
                    {"zomm-y-fit", tvk_view_zoom_y_fit},
                    {"zomm-full-fit", tvk_view_zoom_full_fit},
                    {"fullscreen", tvk_view_set_fullscreen},
                    {"image-left", [](GtkWidget *view) { return tvk_view_move_left(view); }},
                    {"image-right", [](GtkWidget *view) { return tvk_view_move_right(view); }},
                    {"image-up", [](GtkWidget *view) { return tvk_view_move_up(view); }},
                    {"image-down", [](GtkWidget *view) { return tvk_view_move_down(view); }}};
    for (const auto &command : commands)
        ktl_script_signal_add(owner, prefix + command.name, [active_view, &command] {
            GtkWidget *view = active_view();
            return int(!view || !command.act(view));
        });
}

} // namespace ktl
