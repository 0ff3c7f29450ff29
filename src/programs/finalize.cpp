// The finalize queue as a program of its own.
#include "windowed_program.h"

#include "base/core/log.h"
#include "common/global_prop.h"
#include "common/ui_port.h"
#include "finalize/exec.h"
#include "gui/queue/after_queue.h"
#include "gui/queue/finalize_window.h"
#include "gui/queue/tvk_finalize.h"

#include <string_view>

int main(int argc, char **argv) {
    // After a crash the queue has to go on by itself, not wait for somebody to say what becomes of the old
    // log.
    auto ask_nobody = [windowless = ktl::ui_port] {
        ktl::ui_port.question = windowless.question;
        ktl::ui_port.save_file = windowless.save_file;
    };
    ktl::windowed_program program(
        argc, argv,
        {.log_id = "FINALIZE_LOG_FILE", .cfg_id = "KTL_FINALIZE_CFG_FILE", .registrations = ask_nobody});
    int after_queue = FINALIZE_AFTER_NOTHING;
    for (int i = 1; i < argc; i++) {
        std::string_view word = argv[i];
        if (word == "-list" && i + 1 < argc) // older callers name a list; all jobs come as tickets now
            i++;
        else if (word == "-shutdown")
            after_queue = FINALIZE_AFTER_HIBERNATE;
        else if (word == "-start-finalize-auto-off")
            finalize_prop.start_auto = 0;
        else if (word == "-error-collection-mode")
            finalize_prop.error_collection_mode = 1;
        else if (word == "-finalize-unix-test")
            global_prop.finalize_unix_test = 1;
        else if (word == "-dbg-printf")
            dbg_printf_on(1);
        else
            return 0;
    }
    GtkWidget *queue = finalize_open_window();
    tvk_finalize_set_shutdown(queue, after_queue);
    tvk_finalize_start_jobs(queue);
    program.run();
}
