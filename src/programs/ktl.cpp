// The main program of the workstation.
#include "windowed_program.h"

#include "gui/ktl/program/ktl_main.h"
#include "gui/ktl/register.h"
#include "gui/script/script.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_test.h"
#include "img-name/name.h"
#include "img-name/name_sym.h"
#include "skv-client/session/skv.h"

int main(int argc, char **argv) {
    const auto choices = ktl::read_command_line(argv_t(argv, argc).subspan(argc > 0), ktl::PROGRAM_VERSION);
    if (!choices)
        return 0;
    if (choices->signal_file)
        ktl_script_signal_file_test_prepare(*choices->signal_file);
    modes_enable_user_management(true);
    ktl::windowed_program program(argc, argv,
                                  {.log_id = "KTL_LOG_FILE",
                                   .cfg_id = "KTL_CFG_FILE",
                                   .user_agent = "Ketterly 32Bit - 6.00 Beta 110",
                                   .check_first = true,
                                   .log_stdout = choices->log_stdout,
                                   .theme = choices->theme,
                                   .registrations = ktl::register_ktl});
    ktl_main(*choices, [&](const auto &leave) { program.run(leave); });
    for (auto log_counters : {ktl_script_debug_info, ktl_script_item_debug_info, skv_req_debug_info,
                              sym_debug_info, name_debug_info})
        log_counters();
    return program.end_with(ktl_script_signal_file_test_status());
}
