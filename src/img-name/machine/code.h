// The program of a numbering script: instructions for a stack machine, and the values that it works on.
#pragma once

#include "img-name/name_sym.h"

#include <cstdint>
#include <deque>
#include <vector>

enum name_opcode_t : std::uint8_t {
    I_PUSH_SYM = 1,
    I_PUSH_INDEX_SYM = 2,
    I_PUSH_DATA = 3,
    I_PUSH_RET = 4,
    I_POP_SYM = 5,
    I_POP = 8,
    I_ADD_STACK = 9,
    I_MINUS_STACK = 10,
    I_MULT_STACK = 11,
    I_DIV_STACK = 12, // this, the remainder and the comparisons are unsigned
    I_MODULO_STACK = 13,
    I_EQ_STACK = 14,
    I_NE_STACK = 15,
    I_GR_STACK = 16,      // >
    I_GT_STACK = 17,      // >=
    I_LO_STACK = 18,      // <
    I_LT_STACK = 19,      // <=
    I_LOG_AND_STACK = 20, // &
    I_LOG_OR_STACK = 21,  // |
    I_JMP = 22,
    I_POP_JMP_FALSE = 23,
    I_POP_JMP_EQ_STACK = 25, // drops a label; when it equals the value below, drops that too and jumps
    I_POP_RET = 26,
    I_CALL_C = 27,
    I_CALL_FUNC = 28,
    I_CALL = 29,
    I_RET = 30,
    I_NOP = 31,
    I_COMMENT = 32,
    I_OROR_STACK = 33,
    I_ANDAND_STACK = 34,
    I_HALT = 255
};

struct name_instr_t {
    name_opcode_t opcode = I_NOP;
    name_sym_t *sym = nullptr; // the variable, function or literal
    std::size_t m = 0;         // the target of a jump, the count of I_POP
    int line = 0, col = 0;     // where the script's text asked for it
};

struct name_stack_t {
    // NAME_SYM_TYP_LAST marks where a call returns to, which no script can make.
    int typ = NAME_SYM_TYP_NONE;
    name_val_t val = 0;        // of a string only its identity: texts are never reached through it
    name_sym_t *sym = nullptr; // what was pushed; null for a result
    std::string result;        // the text of a result

    // Of a string. It is the variable's own, so that a built-in can change its argument.
    std::string &text() { return sym ? sym->text : result; }
};

// In front of every function stand a call of it and a halt: there a run starts.
inline constexpr std::size_t name_entry_length = 2;

struct name_program_t {
    std::vector<name_instr_t> instr;  // empty when the script did not compile
    std::deque<name_sym_t> data_list; // literals and comments
    std::vector<name_stack_t> stack;
};

// One line of a listing, on standard output.
void print_instr(const name_instr_t &instr, std::size_t index);
