// The language of hotkey programs and its compiler; no GTK.
//
//     try; repeat; signal "signal-ktl-single-scan"; pause "Turn the page"; until 10;
//     catch; signal "signal-img-mng-set-insert-mode" "off";
//
// A catch section runs after its try section, and also when that is stopped or left by "catch_break".
#pragma once

#include "base/core/cstr.h"
#include "base/text/tvk_lex.h"

#include <atomic>
#include <cstddef>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum : int {
    SIGNAL_HOTKEY_CMD_NOP = 0,
    SIGNAL_HOTKEY_CMD_SIGNAL = 1,
    SIGNAL_HOTKEY_CMD_PAUSE = 2,
    SIGNAL_HOTKEY_CMD_REPEAT = 3,
    SIGNAL_HOTKEY_CMD_UNTIL = 4,
    SIGNAL_HOTKEY_CMD_TRY = 5,
    SIGNAL_HOTKEY_CMD_CATCH = 6,
    SIGNAL_HOTKEY_CMD_CATCH_BREAK = 7,
    SIGNAL_HOTKEY_CMD_EXIT = 8
};

// Of open repeats, and of pending tries, among them the one around the whole program.
inline constexpr std::size_t SIGNAL_HOTKEY_STACK = 8;

struct signal_hotkey_instr_t {
    int list = 0; // 1 when it stands in the text, 0 when the compiler added it
    int cmd = SIGNAL_HOTKEY_CMD_NOP;
    int iVal1 = 0;                  // UNTIL: the count; TRY: the index of its CATCH
    int addr = 0;                   // UNTIL: the index of its REPEAT
    std::string signal;             // the signal's name; of other statements their keyword
    std::optional<std::string> msg; // of SIGNAL and PAUSE; UNTIL: the count as written
};

// Running it changes nothing in it.
struct signal_hotkey_t {
    std::string name;
    std::vector<signal_hotkey_instr_t> instr; // empty until it is compiled; the last one is EXIT
};

std::shared_ptr<signal_hotkey_t> signal_hotkey_new(cstr name);
// What is no statement is skipped. 0; 1, leaving no instructions, for an "until" without "repeat" or too deep
// a nesting.
int signal_hotkey_parse_str(signal_hotkey_t &program, cstr text);
void signal_hotkey_print_cmd(const signal_hotkey_t &program, std::FILE *stream);

// Trace lines go to the log, and to standard output when they share a bit with this mask.
enum : unsigned {
    HOTKEY_TRACE_STEP = 1,
    HOTKEY_TRACE_PC = 2,
    HOTKEY_TRACE_WAIT = 4,
    HOTKEY_TRACE_HAND_OVER = 8,
    HOTKEY_TRACE_LOCK = 16,
    HOTKEY_TRACE_ALL = ~0u
};
extern std::atomic<unsigned> signal_hotkey_debug;
[[gnu::format(printf, 2, 3)]] void signal_hotkey_trace(unsigned mask, const char *format, ...);

namespace ktl {

// A tokenizer over a text in this language or the older one of commands: strings have no escapes.
std::unique_ptr<tvk_lex_t> hotkey_lex(cstr text, const tvk_keytab_t *keywords = nullptr);
// A text as one such string, in its quotes. What would end it early is written as %22, %0A, %0D, and a last
// backslash as %5C; the second undoes that for whoever shows the text or opens it as a file.
std::string hotkey_string(cstr text);
std::string hotkey_unescaped(cstr text);
// A pause's text as a string, unless it was typed with its quotes.
std::string hotkey_pause_string(cstr text);
// Consumes a name or a string; nothing when something else comes next.
std::optional<std::string> hotkey_lex_word(tvk_lex_t &lex);

} // namespace ktl
