#include "img-name/machine/generator.h"

#include <algorithm>

namespace {

// For calls of functions, whose depth the text does not tell.
constexpr std::size_t spare_slots = 100;

enum class operand { none, symbol, number };

struct instruction_kind {
    name_opcode_t opcode;
    const char *mnemonic;
    int stack_change;
    operand shown = operand::none;
};

constexpr instruction_kind kinds[] = {
    {I_PUSH_SYM, "push_sym", 1, operand::symbol},
    {I_PUSH_INDEX_SYM, "push_index_sym", 1, operand::symbol},
    {I_PUSH_DATA, "push_data", 1, operand::symbol},
    {I_PUSH_RET, "push_ret", 1},
    {I_POP_SYM, "pop_sym", -1, operand::symbol},
    {I_POP, "pop", 0, operand::number}, // and its count
    {I_ADD_STACK, "add_stack", -1},
    {I_MINUS_STACK, "minus_stack", -1},
    {I_MULT_STACK, "mult_stack", -1},
    {I_DIV_STACK, "div_stack", -1},
    {I_MODULO_STACK, "modulo_stack", -1},
    {I_EQ_STACK, "et_stack", -1},
    {I_NE_STACK, "ne_stack", -1},
    {I_GR_STACK, "gr_stack", -1},
    {I_GT_STACK, "gt_stack", -1},
    {I_LO_STACK, "lo_stack", -1},
    {I_LT_STACK, "lt_stack", -1},
    {I_LOG_AND_STACK, "log_and_stack", -1},
    {I_LOG_OR_STACK, "log_or_stack", -1},
    {I_JMP, "jmp", 0, operand::number},
    {I_POP_JMP_FALSE, "pop_jmp_false", -1, operand::number},
    {I_POP_JMP_EQ_STACK, "pop_jmp_eq_stack", -1, operand::number},
    {I_POP_RET, "pop_ret", -1},
    {I_CALL_C, "call_c", 0, operand::symbol},
    {I_CALL_FUNC, "call_func", 0, operand::symbol},
    {I_CALL, "call", 0, operand::number},
    {I_RET, "ret", 0},
    {I_NOP, "nop", 0},
    {I_COMMENT, "comment", 0, operand::symbol},
    {I_OROR_STACK, "oror_stack", 0}, // these two are not counted, which errs on the safe side
    {I_ANDAND_STACK, "andand_stack", 0},
    {I_HALT, "halt", 0},
};

const instruction_kind &kind_of(name_opcode_t opcode) {
    return *std::ranges::find(kinds, opcode, &instruction_kind::opcode);
}

// A literal by its value, a symbol by its name.
std::string describe(const name_instr_t &instr) {
    if (instr.opcode != I_PUSH_DATA && instr.opcode != I_COMMENT)
        return instr.sym->key;
    return instr.sym->typ == NAME_SYM_TYP_STR ? instr.sym->text : std::to_string(int(instr.sym->val));
}

} // namespace

void print_instr(const name_instr_t &instr, std::size_t index) {
    const instruction_kind &kind = kind_of(instr.opcode);
    const std::string shown = kind.shown == operand::symbol   ? describe(instr)
                              : kind.shown == operand::number ? std::to_string(instr.m)
                                                              : "";
    std::printf("%04zX:%05zu: %-18s%s\n", index, index, kind.mnemonic, shown.c_str());
}

std::size_t name_generator::emit(name_opcode_t opcode, std::size_t operand) {
    const tvk_token_t &token = tvk_current_token(lex_);
    code_.push_back({opcode, nullptr, operand, token.line, token.col});

    const std::ptrdiff_t change = opcode == I_POP ? -std::ptrdiff_t(operand) : kind_of(opcode).stack_change;
    stack_use_ += change;
    stack_use_max_ = std::max(stack_use_max_, stack_use_);
    if (change && name_.debug_flag & NAME_DEBUG_STACK_USE)
        std::printf("stack use %s %td\n", change > 0 ? "++" : "--", stack_use_);
    return code_.size() - 1;
}

std::size_t name_generator::emit(name_opcode_t opcode, name_sym_t &sym) {
    const std::size_t index = emit(opcode);
    code_[index].sym = &sym;
    return index;
}

void name_generator::emit_datum(name_opcode_t opcode, name_sym_t datum) {
    datum.line = tvk_current_token(lex_).line;
    datum.col = tvk_current_token(lex_).col;
    name_sym_t &kept = name_.program.data_list.emplace_back(std::move(datum));
    emit(opcode, kept);
    if (name_.debug_flag & NAME_DEBUG_DATA)
        std::printf("%s_add: %s\n", kept.key.c_str(), describe(code_.back()).c_str());
}

void name_generator::push_literal(int value) {
    emit_datum(I_PUSH_DATA, {.typ = NAME_SYM_TYP_INT, .key = "literal", .val = name_val_t(value)});
}

void name_generator::push_text(std::string text) {
    emit_datum(I_PUSH_DATA, {.typ = NAME_SYM_TYP_STR, .key = "data", .text = std::move(text)});
}

void name_generator::comment(std::string text) {
    emit_datum(I_COMMENT, {.typ = NAME_SYM_TYP_STR, .key = "comment", .text = std::move(text)});
}

void name_generator::finish() {
    emit(I_HALT);
    if (name_.debug_flag & NAME_DEBUG_CODE) {
        std::printf("\nprint instruction's - stack use %td max %td\n", stack_use_, stack_use_max_);
        for (std::size_t i = 0; i < code_.size(); i++)
            print_instr(code_[i], i);
        std::printf("programm len %zx:%zu\n", code_.size(), code_.size());
    }
    name_.program.instr = std::move(code_);
    name_.program.stack.resize(std::size_t(stack_use_max_) + spare_slots);
}
