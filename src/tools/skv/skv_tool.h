// What the parts of the skv program share: the state that its options set, and its commands.
//
// The program ends with status 0 in every case, so every failure is told, on standard error where the results
// have their place on standard output.
#pragma once

#include "base/core/cstr.h"
#include "base/process/argv.h"
#include "skv-client/session/skv.h"

#include <memory>
#include <string>
#include <vector>

struct skv_run_t {
    argv_t args;      // the words behind the command
    std::string host; // of the scanner, with its port
    std::string proxy;
    std::string par_str;  // sent before each scan
    std::string set_list; // names for "getparstr"
    int loops = 1;
    int side = 0; // 0 front, 1 back
    bool rescan = false;
    std::vector<std::string> texts; // that the command takes
};

// False, and the tool ends: for commands with a wrong or missing word.
bool usage(skv_run_t &run);
// To standard error. False as well.
[[gnu::format(printf, 1, 2)]] bool fail(const char *format, ...);

// Ctrl-C, or another signal that ends the program, closes this session first: the scanner would refuse
// everybody else until it forgets it. Only the last session given is watched.
void close_on_signal(const std::shared_ptr<tvk_skv_t> &s);

// Reads statements of the script language from the terminal, until "quit" or the end of input.
int skv_script_shell(cstr host, cstr proxy);

// The commands. A result of false ends the tool.
bool do_open_close(skv_run_t &run);
bool do_close(skv_run_t &run);
bool do_open(skv_run_t &run);
bool do_shutdown(skv_run_t &run);
bool do_info(skv_run_t &run);
bool do_scan(skv_run_t &run);
bool do_scan_to_mem(skv_run_t &run);
bool do_image(skv_run_t &run);
bool do_preview(skv_run_t &run);
bool do_test(skv_run_t &run);
bool do_set_par(skv_run_t &run);
bool do_user_par(skv_run_t &run);
bool do_get_par(skv_run_t &run);
bool do_get_par_str(skv_run_t &run);
bool do_set_par_str(skv_run_t &run);
bool do_set_par_str_single(skv_run_t &run);
bool do_get_scan_parstr(skv_run_t &run);
bool do_get_scan_parstr_single(skv_run_t &run);
bool do_upload(skv_run_t &run);
bool do_cfg_upload(skv_run_t &run);
bool do_check_scan(skv_run_t &run);
bool do_check_image(skv_run_t &run);
bool do_check_preview(skv_run_t &run);
bool do_move_doc(skv_run_t &run);
bool do_collect_settings(skv_run_t &run);
bool do_par_check(skv_run_t &run);
bool do_events(skv_run_t &run);
