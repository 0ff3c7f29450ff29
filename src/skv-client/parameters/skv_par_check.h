// The rule files that say how a scanner's settings depend on each other, as programs of a small stack
// machine.
//
// A program never changes after it was compiled, and it names its settings: it runs for any set, also when
// settings came or went since.
#pragma once

#include "skv-client/parameters/skv_par.h"

#include <source_location>
#include <string>
#include <vector>

enum : int { SKV_PAR_CHECK_INIT = 0, SKV_PAR_CHECK_PARAMETER_CHECK = 1, SKV_PAR_CHECK_MAX_PRG = 2 };

enum class skv_par_instr {
    push, // the setting `set` or the literal `par`
    show,
    hide,
    disable,
    enable,
    disable_all,
    enable_all,
    active,
    set,
    validate,
    et, // equal
    ne,
    andand,
    oror,
    jmp,
    jmp_false,
    refresh,
    send,
    emit,
    remove_enum,
    remove_enums_except,
    parameter_check, // stands between the sections
    nop,             // begins a condition; `i_val` is where its statement ends
    halt
};

struct skv_par_check_entry_t {
    skv_par_instr instr;
    std::string set; // the setting; empty for a literal
    std::string par;
    int i_val = 0; // where to continue, or a type
};

struct skv_par_check_t {
    std::vector<skv_par_check_entry_t> prg;
    int start[SKV_PAR_CHECK_MAX_PRG] = {};
};

// Runs one section of the set's program in the set's session; without a session nothing runs. 0, 1 for a
// program that makes no sense, or the result of a session that could not be opened.
int skv_par_check_exec(skv_par_t *set, int which, std::source_location at = std::source_location::current());

// How a rule waits for its requests. A program with windows puts its own way here at its start, which may run
// them on another thread. False when they were given up: the section ends there.
inline bool (*skv_par_check_wait)(tvk_skv_t &session, const std::function<void()> &requests) = nullptr;

// One line of a program's listing. Settings show their value in `values`, which may be null.
std::string skv_par_check_print_entry(const skv_par_check_t &program, int pc, const skv_par_t *values);
