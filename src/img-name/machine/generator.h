// Writes the program of a script while its text is read, and counts how much stack that needs.
#pragma once

#include "base/text/tvk_lex.h"
#include "img-name/name.h"

class name_generator {
public:
    // Instructions are marked with the place of the token that `lex` gave out last.
    name_generator(name_t &name, const tvk_lex_t &lex) : name_(name), lex_(lex) {}

    // The index of the next instruction.
    std::size_t addr() const { return code_.size(); }
    // Each gives the index of its instruction.
    std::size_t emit(name_opcode_t opcode, std::size_t operand = 0);
    std::size_t emit(name_opcode_t opcode, name_sym_t &sym);
    // Aims an earlier jump at the next instruction.
    void land_here(std::size_t jump) { code_[jump].m = addr(); }

    void push_literal(int value);
    void push_text(std::string text);
    void comment(std::string text);

    // Hands the program to the script, with a stack.
    void finish();

private:
    void emit_datum(name_opcode_t opcode, name_sym_t datum);

    name_t &name_;
    const tvk_lex_t &lex_;
    std::vector<name_instr_t> code_;
    std::ptrdiff_t stack_use_ = 0, stack_use_max_ = 0;
};
