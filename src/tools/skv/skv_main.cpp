/*
 * Walks the words of a scanner tool's command line from left to right, with options and commands
 * looked up in one shared table. The handlers pass their state through one record: options store
 * into it and later commands read from it, so an option has to stand before the command it is
 * meant for. A handler's result steers the walk: true goes on to the next word, false ends it.
 * Without a word on the line the interactive shell starts instead. Before it returns, the output
 * is flushed and checked, since failures are told as messages and not by the status.
 */
#include "skv_tool.h"

#include "base/core/except.h"
#include "base/core/log.h"
#include "skv-client/script/skv_script.h"
#include "skv-client/session/skv.h"
#include "skv-client/session/skv_content.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

void Usage() {
    std::fputs(R"(Usage:
skv -ip address[:port] [-proxy adresse[:port]] [-file] [commands]

common parameter:
  -v                               - verbose
  -host                            - scanner ip address (address[:port]
  -proxy                           - proxy ip address
 (address[:port]  -log                             - log to skv.log
  -front                           - Vorderseite
  -back                            - Rueckseite
  -edip-remote script              - Send edit script
  -skv-parse ktl-log-file dst-file - Generate SKV Scan script
  -skv-parse-log ktl-log-file dst-file - Generate SKV Scan script
  -skv-script script               - SKV Scan script

commands:
  par-check                 - Parmeter check
  preview                   - get an preview (.\preview.dat) 
  image                     - get an preview (.\image.dat) 
  scan                      - scan
  info                      - get and print scanner info
  shutdown                  - shutdown scanner
  setpar setting parameter  - set one parameter
  setparstr parstr          - set parameter string
  setparstr-single parstr   - set parameter string. alle einzeln
  scan-parstr               - get scan parameter as string
  [rescan|all] getpar       - get and print scanner parameter
  [rescan] getparstr        - get and print scanner parameter
  userpar [unit]            - get and print scanner user_x,y,w,h
  open_close                - open_close test
  check-scan                - do check scan
  check-image               - do check image
  upload                    - upload firmware
  cfg-upload                - upload cfg (.icm . icc etc.)
  collect-settings  file    - Collect all possible settings in file
 -skv-parse-log file    - Parse scan.log
commands parameter:
  count nr   -  Anzahl der open close sequenzen
  unit       -  mm,mil,pixel
  parstr     -  setting:paramter+setting:paramter,...
)",
               stdout);
}

// --- Options, and commands that are no requests -----------------------------------------------------------

template <std::string skv_run_t::*option>
bool set_text(skv_run_t &run) {
    argv_get_str(run.args, run.*option); // without a word it is cleared
    return true;
}

bool set_loops(skv_run_t &run) {
    // A result of 0 from argv_get_int counts as success; otherwise usage() prints the text, and
    // its false ends the walk.
    return argv_get_int(run.args, run.loops) == 0 || usage(run);
}

template <int side>
bool set_side(skv_run_t &run) {
    run.side = side;
    return true;
}

bool set_rescan(skv_run_t &run) {
    run.rescan = true;
    return true;
}

bool ignore(skv_run_t &) {
    return true;
}

bool open_log(skv_run_t &) {
    LogSetSystemLine(true);
    LogOpen("skv.log", LOG_OPEN_NEW | LOG_OPEN_STDERR, "");
    return true;
}

bool run_script(skv_run_t &run) {
    // Each round parses the file again, so a failed parse costs one round and the next still runs.
    // The final false ends the tool, and words behind the script's name are not run.
    for (int i = 0; i < run.loops; i++) {
        const auto script = skv_script_file(run.host, run.proxy, run.texts[0]);
        if (!script) {
            fail("skv_script: ERROR parse script file >%s<\n", run.texts[0].c_str());
            continue;
        }
        // This must come before the script runs, or a signal during the run would find no session
        // to close. The watcher holds a weak pointer, so the script has to keep the session alive
        // meanwhile.
        close_on_signal(script->skv);
        skv_script_exec(script.get());
        skv_close(script->skv.get());
    }
    return false;
}

bool make_script(skv_run_t &run) {
    // Both indexes rely on the count of 2 in the table; an empty word passes that count and is
    // turned away here.
    const std::string &log = run.texts[0], &script = run.texts[1];
    if (log.empty() || script.empty())
        return usage(run);
    if (skv_script_gen(log, script) != 0)
        fail("skv_script_gen: ERROR >%s< >%s<\n", log.c_str(), script.c_str());
    return false;
}

// The upload function is a template argument, so that both instances have the plain signature the
// table stores. A result other than 0 is an error code, which skv_err_str puts into words.
template <int (*upload)(cstr host, cstr script)>
bool upload_panel_script(skv_run_t &run) {
    if (const int result = upload(run.host, run.texts[0]))
        fail("ERROR %d: upload file >%s< %s\n", result, run.texts[0].c_str(), skv_err_str(result));
    return false;
}

bool shell(skv_run_t &run) {
    // After "quit" the walk goes on, so words behind this one are still run.
    skv_script_shell(run.host, run.proxy);
    return true;
}

// --- The command line -------------------------------------------------------------------------------------

enum : bool { ONCE, ROUNDS };
// Negative on purpose: its absolute value says how many words to try, its sign that the word may
// be missing.
constexpr int MAYBE_ONE = -1;

// The defaults let a row with just a word and a function mean: run once, take no words.
struct command_t {
    const char *word;
    bool (*run)(skv_run_t &run);
    bool rounds = ONCE; // as many as "-loops" said before
    int texts = 0;      // words that it takes
};
// Words are compared whole and the first match counts. A handler that indexes run.texts depends on
// the count in its row, while options such as "-host" fetch their word from run.args themselves
// and leave the count at 0.
constexpr command_t skv_arglist[] = {
    {"-help", usage},
    {"help", usage},
    {"-h", usage},
    {"-?", usage},
    {"-log", open_log},
    {"-proxy", set_text<&skv_run_t::proxy>},
    {"-ip", set_text<&skv_run_t::host>},
    {"-host", set_text<&skv_run_t::host>},
    {"-set", set_text<&skv_run_t::par_str>},
    {"-set-list", set_text<&skv_run_t::set_list>},
    {"-loops", set_loops},
    {"-front", set_side<0>},
    {"-back", set_side<1>},
    {"rescan", set_rescan},
    {"-v", ignore},
    {"-verbose", ignore},

    {"-skv-script", run_script, ONCE, 1},
    {"-skv-parse", make_script, ONCE, 2},
    {"-skv-parse-log", make_script, ONCE, 2},
    {"-edip-remote", upload_panel_script<do_edip_remote_script>, ONCE, 1},
    {"-edip-script", upload_panel_script<do_edip_script>, ONCE, 1},

    {"open_close", do_open_close, ROUNDS},
    {"close", do_close, ROUNDS},
    {"open", do_open, ROUNDS},
    {"shutdown", do_shutdown},
    {"info", do_info, ROUNDS},
    {"scan", do_scan, ROUNDS},
    {"scan-to-mem", do_scan_to_mem, ROUNDS},
    {"image", do_image, ROUNDS},
    {"preview", do_preview, ROUNDS},
    {"setpar", do_set_par, ROUNDS, 2},
    {"userpar", do_user_par, ROUNDS, MAYBE_ONE},
    {"getpar", do_get_par, ROUNDS},
    {"getparstr", do_get_par_str, ROUNDS},
    {"setparstr", do_set_par_str, ROUNDS, 1},
    {"setparstr-single", do_set_par_str_single, ROUNDS, 1},
    {"upload", do_upload, ONCE, 1},
    {"cfg-upload", do_cfg_upload, ONCE, 1},
    {"test", do_test, ROUNDS},
    {"scan-parstr", do_get_scan_parstr, ROUNDS},
    {"scan-parstr-single", do_get_scan_parstr_single, ROUNDS},
    {"check-scan", do_check_scan},
    {"check-image", do_check_image},
    {"check-preview", do_check_preview},
    {"-movedoc", do_move_doc, ONCE, 1},
    {"collect-settings", do_collect_settings, ROUNDS, 1},
    {"-collect-settings", do_collect_settings, ROUNDS, 1},
    {"par-check", do_par_check, ROUNDS},
    {"events", do_events, ROUNDS},
    {"-events", do_events, ROUNDS},

    {"-skv-shell", shell},
    {"-shell", shell},
    {"ping", shell},
    {"skv_chopt", shell},
    {"skv_srv_chopt", shell},
    {"rewind", shell},
    {"eject", shell},
};

bool take_texts(skv_run_t &run, int count) {
    // Cleared first, so a command does not see the words of the one before. The string is appended
    // before it is read: with MAYBE_ONE and nothing left on the line, texts still holds one entry
    // and the result is true.
    run.texts.clear();
    for (int i = 0; i < std::abs(count); i++)
        if (argv_get_str(run.args, run.texts.emplace_back()) != 0 && count != MAYBE_ONE)
            return false;
    return true;
}

// Runs the next command of the line. False when it was the last one to run.
bool run_next(skv_run_t &run) {
    // There must be a word left; the loop in main_skv checks this before each call.
    const std::string_view word = run.args.front();
    const auto *command = std::ranges::find(skv_arglist, word, &command_t::word);
    if (command == std::end(skv_arglist))
        return usage(run);
    // The command's own word is dropped before the handler runs, so what the handler reads from
    // run.args starts behind it.
    run.args = run.args.subspan(1);
    if (!take_texts(run, command->texts))
        return usage(run);
    // The words are taken once and shared by the rounds. "-loops 3 info scan" repeats info three
    // times and then scan three times, not the pair, as long as no round returns false. With
    // "-loops 0" such a command is skipped and the walk goes on.
    const int rounds = command->rounds ? run.loops : 1;
    for (int i = 0; i < rounds; i++)
        if (!command->run(run))
            return false;
    return true;
}

int main_skv(int argc, char **argv) {
    skv_init("SKV Check Agent (Trelvik)/0.4");
    skv_run_t run{.args = argv_t(argv + 1, static_cast<std::size_t>(argc - 1))};
    if (run.args.empty())
        shell(run);
    while (!run.args.empty() && run_next(run)) {
    }
    // Buffered output may fail only when it is flushed, so the flush comes first; ferror then also
    // catches a write that failed earlier.
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
        fail("ERROR standard output cannot be written\n");
    LogClose();
    return 0;
}

} // namespace

bool usage(skv_run_t &) {
    Usage();
    return false;
}

bool fail(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::vfprintf(stderr, format, args);
    va_end(args);
    return false;
}

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_skv(argc, argv); });
}
