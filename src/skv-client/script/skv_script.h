// The scanner's script language: requests to one session, one word each with its arguments.
//
// A script comes from a file, from a line typed into the shell, or from a log in which the client recorded
// its requests. It runs in rounds, with its results on standard output.
#pragma once

#include "base/core/cstr.h"
#include "base/text/tvk_lex_buf.h"
#include "skv-client/session/skv.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum : int {
    SKV_CMD_NOP = 1,
    SKV_CMD_HOST = 2,
    SKV_CMD_PROXY = 3,
    SKV_CMD_OPEN = 4,
    SKV_CMD_CLOSE = 5,
    SKV_CMD_PREVIEW = 6, // into a numbered file
    SKV_CMD_PREVIEW_SAVE_AS = 7,
    SKV_CMD_IMAGE = 8,
    SKV_CMD_IMAGE_SAVE_AS = 9,
    SKV_CMD_SCAN = 10,
    SKV_CMD_GET = 11,
    SKV_CMD_GET_ALL = 12,
    SKV_CMD_GET_ALL_EXT = 13, // read, but never carried out
    SKV_CMD_GET_STR_IMAGE_ALL = 14,
    SKV_CMD_GET_STR_DEBUG_ALL = 15,
    SKV_CMD_GET_STR_ALL = 16,
    SKV_CMD_GET_IMAGE_ALL = 17,
    SKV_CMD_GET_DEBUG_ALL = 18,
    SKV_CMD_SET = 19,
    SKV_CMD_SET_SINGLE = 20,
    SKV_CMD_FRONT = 21,
    SKV_CMD_BACK = 22,
    SKV_CMD_INFO = 23,
    SKV_CMD_DOCUMENT = 24,
    SKV_CMD_MOVEDOC = 25,
    SKV_CMD_REWIND = 26, // these two only as an argument
    SKV_CMD_EJECT = 27,
    SKV_CMD_CHECK = 30,
    SKV_CMD_HALT = 31, // the end of the script
    SKV_CMD_WAIT = 32,
    SKV_CMD_EXIT = 37,
    SKV_CMD_SESSION_ID = 38,
    SKV_CMD_EVENTS = 39,
    SKV_CMD_SENDCMD = 40,
    SKV_CMD_SHUTDOWN = 41,
    SKV_CMD_PATH = 42,
    SKV_CMD_IOSHOW = 43,
    SKV_CMD_CHOPT_RAW = 45,
    SKV_CMD_SRV_CHOPT_RAW = 47,
    SKV_CMD_GET_CONTENT = 48,
    SKV_CMD_REBOOT = 49,
    SKV_CMD_VERBOSE = 50
};

struct skv_script_cmd_t {
    int cmd = SKV_CMD_NOP;
    int arg = 0; // a number, or the command that a word like "preview" names
    int line = 0;
    std::string text, text2;
};

struct skv_script_t {
    std::vector<skv_script_cmd_t> list;     // ends with SKV_CMD_HALT
    std::optional<std::string> host, proxy; // every round begins with them
    std::shared_ptr<tvk_skv_t> skv;
    std::string path = "./"; // the beginning of the names of numbered files
    int image_cnt = 0, preview_cnt = 0;
    int loops = 1;
    int verbose = 0; // names every command as it runs
};

// With a session of its own, which whoever runs the script closes in the end.
std::unique_ptr<skv_script_t> skv_script_new(cstr host, cstr proxy);
// The script to run; null, and nothing of it runs, when it cannot be read or has a syntax error.
std::unique_ptr<skv_script_t> skv_script_file(cstr host, cstr proxy, cstr file);
std::unique_ptr<skv_script_t> skv_script_mem(cstr host, cstr proxy, std::string_view text);
// Gives the script new commands; everything else stays. 0, or 1 as above.
[[nodiscard]] int skv_script_parse(skv_script_t &script, std::shared_ptr<tvk_lex_buf_t> buf);

// Runs all rounds, or up to the first command that fails. 0, or 2004 without a script.
int skv_script_exec(skv_script_t *script);
// Runs one command: 0 go on, 1 this round ends, 2 it failed.
int skv_script_cmd(skv_script_t &script, const skv_script_cmd_t &cmd);
// Prints the session's last result. Gives it back; 0 also for a scanner's warning.
int skv_script_check_err(const tvk_skv_t *s);

// Makes a script of the requests that a log recorded. 0, or 1 when a file cannot be read or written.
int skv_script_gen(cstr log, cstr out); // "scan.log", standard output
