// The device finder as a program of its own, with all its actions on scanners.
#include "windowed_program.h"

#include "gui/scanners/device_finder.h"
#include "gui/scanners/register.h"

int main(int argc, char **argv) {
    ktl::windowed_program program(argc, argv,
                                  {.log_id = "KTL_DEVICE_FINDER_LOG_FILE",
                                   .cfg_id = "DEVICE_FINDER_CFG_FILE",
                                   .user_agent = "KTL_DEVICE_FINDER",
                                   .check_first = true,
                                   .registrations = ktl::register_scanners});
    return main_device_finder(argc, argv);
}
