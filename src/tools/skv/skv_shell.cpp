/*
 * Offers a prompt that works on one script object from the first line to "quit". A line becomes a
 * buffer of statements, taken from the typed text or from a file that it names, and is parsed into
 * that same script and then executed. So the session outlives the single line, and a line that
 * cannot be parsed costs an error message but not the shell.
 */
#include "skv_tool.h"

#include "base/text/tvk_text.h"
#include "skv-client/script/skv_script.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <readline/history.h>
#include <readline/readline.h>

namespace {

void skv_script_help() {
    constexpr const char *RULE = "---------------------------------------------------------\n";
    const auto list = [](std::initializer_list<const char *> statements) {
        for (const char *statement : statements)
            std::printf("%-37s- \n", statement);
    };
    std::printf("%s%s", RULE,
                "help                         - this help\n"
                "quit                         - quits the programm\n"
                "\n"
                "run file                     - Runs an skv-scan-scr file\n"
                "script file                  - Runs an skv-scan-scr file\n");
    std::printf("%s%s", RULE,
                "host  [\"192.168.1.50:80\"]      - Scanner address\n"
                "proxy [\"192.168.1.50:80\"]      - Proxy address \n"
                "open                           - opens the scanner\n"
                "scan                           - scan\n"
                "preview [\"file\"]             - get preview, with [file] save as\n"
                "image   [\"file\"]             - get image,   with [file] save as\n"
                "close                          - close the scanner\n"
                "\n"
                "get [\"parameter\" | all]            - \n"
                "\n");
    list({"check  preview|image", "str", "get_all_ext", "get_debug_all", "get_image_all", "get_str_all",
          "get_str_debug_all", "get_str_image_all"});
    std::printf("set        \"setting:parameter+...\" - \n"
                "set_single \"setting:parameter+...\" - \n");
    list({"front", "back", "info", "movedoc", "rewind", "eject", "wait", "document", "settings",
          "image_settings", "debug", "session_id", "events", "exit", "sendcmd", "shutdown", "path",
          "ioshow aktion", "verbose 0|1"});
    std::printf("%s", RULE);
    std::fflush(stdout);
}

std::string read_line() {
    // readline hands over memory from malloc, so it has to go back through free. A null pointer
    // means the end of the input, which is turned into "quit" to leave by the same path as the
    // typed word.
    const std::unique_ptr<char, decltype(&std::free)> line(::readline("cmd > "), std::free);
    if (!line)
        return "quit"; // the end of the input
    ::add_history(line.get());
    return line.get();
}

void run(skv_script_t &script, std::shared_ptr<tvk_lex_buf_t> statements) {
    // A parse result of 0 is success; after a failure nothing is executed.
    if (skv_script_parse(script, std::move(statements)) == 0)
        skv_script_exec(&script);
    else
        fail("ERROR: parse\n");
}

} // namespace

int skv_script_shell(cstr host, cstr proxy) {
    skv_script_help();
    // The addresses are set once, not before each line: an address that is typed stays.
    const auto script = skv_script_new(nullptr, nullptr);
    script->verbose = 1;
    // Registered before the first prompt, so that a session opened by a typed line is already
    // watched.
    close_on_signal(script->skv);
    skv_set_host(script->skv.get(), host);
    skv_set_proxy(script->skv.get(), proxy);
    for (;;) {
        std::string line = read_line();
        // Several statements fit on one line: "open;scan;close" becomes three lines for the
        // parser. Semicolons inside quotes are replaced as well.
        std::ranges::replace(line, ';', '\n');
        // The start of the line decides, so "open;quit" goes to the parser as a whole.
        if (line.starts_with("quit")) {
            std::printf("Exit shell by quit\n");
            std::fflush(stdout);
            skv_close(script->skv.get());
            return 0;
        }
        if (line.starts_with("help")) {
            std::printf("Exit by quit\n");
            skv_script_help();
        } else if (line.starts_with("example")) {
            // has none
        } else if (line.starts_with("run") || line.starts_with("script")) {
            // Cuts the 3 letters of "run" or the 6 of "script" and trims the rest: "script  a.scr"
            // gives "a.scr".
            const std::string file = tvk_str_trim(line.substr(line.starts_with("run") ? 3 : 6));
            if (auto statements = tvk_lex_buf_file_new(file))
                run(*script, std::move(statements));
            else
                fail("ERROR: open %s\n", file.c_str());
        } else {
            run(*script, tvk_lex_buf_mem_new(line));
        }
    }
}
