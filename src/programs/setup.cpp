// The workstation's basic settings as a program of their own.
#include "windowed_program.h"

#include "gui/dialog/tvk_dialog.h"
#include "gui/scanners/register.h"
#include "gui/scanners/tvk_setup.h"

int main(int argc, char **argv) {
    ktl::windowed_program program(
        argc, argv,
        {.log_id = "SETUP_LOG_FILE", .cfg_id = "KTL_CFG_FILE", .registrations = ktl::register_scanners});
    tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_setup_new(nullptr, false)), nullptr, true);
}
