// The stack machine that runs one function of a script.
#include "base/core/flags.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/text/lingo.h"
#include "img-name/builtins/builtin.h"
#include "img-name/name.h"

#include <algorithm>

namespace {

// A script can return this too, for 0 - 1 gives the same bits, so name.error has to be asked
// whether a run failed.
constexpr name_val_t failed = ~name_val_t(0);
constexpr int return_address = NAME_SYM_TYP_LAST;
constexpr std::uint64_t steps_between_stop_tests = 1024;
constexpr std::size_t bytes_in_step = 64;        // work on a long text counts as many steps
constexpr std::uint64_t steps_in_builtin = 1000; // and so does a built-in, which may write a file

struct run_error {
    int code;
};

// Works on the stack that belongs to the program and never resizes it, so references to slots stay
// valid. Slots from used_ upwards hold leftovers of earlier work.
class machine {
public:
    machine(name_t &name, std::size_t start)
        : name_(name), code_(name.program.instr), stack_(name.program.stack), next_(start) {}

    // Up to the halt; anything else throws run_error.
    void run() {
        for (;; steps_++) {
            // Jumps and returns set next_ unchecked; a target behind the end is caught here,
            // before it is read.
            if (next_ >= code_.size())
                throw run_error{NAME_ERR_UNKNOWN_OPCODE};
            current_ = &code_[next_];
            check_stop();
            if (name_.debug_flag & NAME_DEBUG_EXEC)
                print_instr(*current_, next_);
            if (current_->opcode == I_HALT)
                return;
            // Advanced before the instruction runs, so that a jump can overwrite it and a call can
            // save it as the place to return to.
            next_++;
            execute(*current_);
        }
    }

    const name_instr_t &current() const { return *current_; }

private:
    // The first test comes before the first instruction. Later ones are at least 1024 steps apart,
    // so a run can pass the limit: with max_steps at 1500 and one step for each instruction, the
    // tests at 0 and 1024 let it go on and the one at 2048 stops it.
    void check_stop() {
        if (steps_ < next_stop_test_)
            return;
        if (steps_ >= name_.max_steps || (name_.stop && name_.stop->is_set()))
            throw run_error{NAME_ERR_STOPPED};
        next_stop_test_ = steps_ + steps_between_stop_tests;
    }

    void execute(const name_instr_t &instr) {
        switch (instr.opcode) {
        case I_PUSH_SYM:
        case I_PUSH_INDEX_SYM:
        case I_PUSH_DATA:
            push(instr.sym->typ, instr.sym->val, instr.sym);
            // A text of 6400 bytes counts 100 steps more, though only a pointer to its symbol is
            // pushed.
            steps_ += instr.sym->text.size() / bytes_in_step;
            break;
        case I_PUSH_RET:
            // Moves the text out of ret, so it can be fetched only once.
            push(name_.ret.typ, name_.ret.val).result = std::exchange(name_.ret.text, {});
            break;
        case I_POP_SYM:
            assign(*instr.sym, pop());
            break;
        case I_POP:
            // Without this test the subtraction could wrap below zero.
            need(instr.m);
            used_ -= instr.m;
            break;
        case I_POP_RET:
            // take_value leaves the type alone, so it is set first, while the slot is still on the
            // stack.
            name_.ret.typ = top().typ;
            take_value(name_.ret, pop());
            break;
        case I_JMP:
            next_ = instr.m;
            break;
        case I_POP_JMP_FALSE:
            // The value of a text is an address and never 0, so a text always counts as true.
            if (pop().val == 0)
                next_ = instr.m;
            break;
        case I_POP_JMP_EQ_STACK:
            // On a mismatch the value stays for the next label: 3 survives the test against 1 and
            // is dropped by the one against 3.
            if (const name_val_t label = pop().val; label == top().val) {
                pop();
                next_ = instr.m;
            }
            break;
        case I_CALL_C:
            call_builtin(*instr.sym);
            break;
        case I_CALL_FUNC:
            // A variable can have taken the name of a function that was only declared.
            if (instr.sym->typ != NAME_SYM_TYP_FUNC || instr.sym->val < name_entry_length) {
                ktl::report("name_exec: ERROR I_CALL_FUNC call to null\n");
                throw run_error{NAME_ERR_UNKNOWN_FUNCTION};
            }
            call(instr.sym->val);
            break;
        case I_CALL:
            call(instr.m);
            break;
        case I_RET:
            // Operands that a function left on the stack would lie above the address, and the
            // return fails instead of jumping to one of them.
            if (top().typ != return_address)
                throw run_error{NAME_ERR_STACK_UNDERFLOW};
            next_ = pop().val;
            break;
        case I_NOP:
        case I_COMMENT:
            break;
        default:
            apply_operator(instr.opcode);
        }
    }

    void need(std::size_t slots) const {
        if (used_ < slots)
            throw run_error{NAME_ERR_STACK_UNDERFLOW};
    }

    name_stack_t &top() {
        need(1);
        return stack_[used_ - 1];
    }

    // The slot is good until the next push.
    name_stack_t &pop() {
        need(1);
        return stack_[--used_];
    }

    name_stack_t &push(int typ, name_val_t val, name_sym_t *sym = nullptr) {
        // The last slot is never filled: a stack of 100 takes 99 values.
        if (used_ + 1 >= stack_.size())
            throw run_error{NAME_ERR_STACK_OVERFLOW};
        name_stack_t &slot = stack_[used_++];
        slot.typ = typ;
        // Has to be set before val, because text() goes by it to choose between the symbol's
        // string and the slot's own.
        slot.sym = sym;
        // Strings are equal when they are the same variable or literal.
        slot.val = typ == NAME_SYM_TYP_STR ? reinterpret_cast<std::uintptr_t>(&slot.text()) : val;
        return slot;
    }

    // Copies the text of a symbol, which must keep it, and moves that of a result. A symbol's text
    // is read now and not when it was pushed, so a change in between shows.
    static void take_value(name_sym_t &to, name_stack_t &from) {
        const bool is_text = from.typ == NAME_SYM_TYP_STR;
        to.val = is_text ? 0 : from.val;
        if (!is_text)
            to.text.clear();
        else if (from.sym)
            to.text = from.sym->text;
        else
            to.text = std::move(from.result);
    }

    static void assign(name_sym_t &variable, name_stack_t &value) {
        // Assigning to a function is ignored without an error; for other symbols a different type
        // ends the run, so a variable never changes its type.
        if (variable.typ == NAME_SYM_TYP_FUNC || variable.typ == NAME_SYM_TYP_C_FUNC)
            return;
        if (variable.typ != value.typ)
            throw run_error{NAME_ERR_WRONG_SYMBOL_TYPE};
        take_value(variable, value);
        // Cuts the value to the range of int and extends its sign: with a 32-bit int 4294967295
        // becomes -1. As comparisons are unsigned, that is greater than 5.
        if (variable.typ == NAME_SYM_TYP_INT)
            variable.val = name_val_t(int(variable.val));
    }

    void call(std::size_t address) {
        push(return_address, next_);
        next_ = address;
    }

    void call_builtin(const name_sym_t &function) {
        // The number of arguments lies on top and the arguments below it, the first one deepest.
        // For f(a, b) the slots are a, b, 2, and the span starts two below the count. Nothing is
        // dropped here; the slots stay until the script's code pops them.
        name_stack_t &count = top();
        need(count.val + 1);
        name_call_builtin(function,
                          {name_, std::span(&count - count.val, count.val), current_->line, current_->col});
        steps_ += steps_in_builtin + name_.ret.text.size() / bytes_in_step;
    }

    void apply_operator(name_opcode_t opcode) {
        // The right operand was pushed last and comes off first; for 7 - 2 this is the 2. The
        // result replaces the left operand in its slot, and a variable it came from keeps its
        // value.
        const name_val_t right = pop().val;
        name_stack_t &left = top();
        left.val = calculate(opcode, left.val, right);
        // What is computed from a text is a number, and never a text again.
        if (left.typ == NAME_SYM_TYP_STR)
            left.typ = NAME_SYM_TYP_INT;
    }

    name_val_t calculate(name_opcode_t opcode, name_val_t a, name_val_t b) {
        switch (opcode) {
        case I_ADD_STACK:
            return a + b;
        case I_MINUS_STACK:
            return a - b;
        case I_MULT_STACK:
            return a * b;
        case I_DIV_STACK:
            return b ? a / b : divide_by_zero();
        case I_MODULO_STACK:
            return b ? a % b : divide_by_zero();
        case I_EQ_STACK:
            return a == b;
        case I_NE_STACK:
            return a != b;
        case I_GR_STACK:
            return a > b;
        case I_GT_STACK:
            return a >= b;
        case I_LO_STACK:
            return a < b;
        case I_LT_STACK:
            return a <= b;
        case I_LOG_AND_STACK:
            return a & b;
        case I_LOG_OR_STACK:
            return a | b;
        // Both operands have been computed by now, so this instruction cannot skip the right one.
        case I_OROR_STACK:
            return a || b;
        case I_ANDAND_STACK:
            return a && b;
        default:
            throw run_error{NAME_ERR_UNKNOWN_OPCODE};
        }
    }

    name_val_t divide_by_zero() {
        // A division in a loop would otherwise repeat the message each time. The result is 0 and
        // the run goes on.
        if (!std::exchange(divided_by_zero_, true))
            name_error_printf(name_, "ERROR: line %d:%d %s\n", current_->line, current_->col,
                              lingo_get_string("name", "division by zero"));
        return 0;
    }

    name_t &name_;
    const std::vector<name_instr_t> &code_;
    std::vector<name_stack_t> &stack_;
    std::size_t used_ = 0;
    std::size_t next_;
    std::uint64_t steps_ = 0, next_stop_test_ = 0;
    // Needs at least one instruction, which name_exec makes sure of before it builds a machine.
    const name_instr_t *current_ = &code_.front();
    bool divided_by_zero_ = false; // it is reported once a run
};

// For a run that broke off at `at`: tells why and where, and gives its result.
name_val_t report_failure(name_t &name, const char *function, const name_instr_t &at) {
    const bool overflow = name.error == NAME_ERR_STACK_OVERFLOW;
    const bool of_stack = overflow || name.error == NAME_ERR_STACK_UNDERFLOW;
    // Other errors go to the log only; stack errors and a stopped run are also told through
    // name_error_printf and change image_name.
    if (!of_stack && name.error != NAME_ERR_STOPPED) {
        LogPrint(1, "name_exec: ERROR %d line %d:%d >%s<\n", name.error, at.line, at.col, function);
        return failed;
    }
    name_error_printf(name, "%s in function %s\n",
                      overflow ? lingo_get_string("name", "ERROR: Numbering script: Stack overflow")
                      : of_stack
                          ? lingo_get_string("name", "ERROR: Numbering script: Stack underflow")
                          : lingo_get_string("name", "ERROR: Numbering script: Stopped before its end"),
                      function);
    name_error_printf(name, "ERROR: line %d:%d\n", at.line, at.col);
    name_sym_set_str(name_sym_get(name, "image_name"), "ERROR in script");
    if (!of_stack)
        return failed;
    ktl::report("name_exec: ERROR stack %s >%s<\n", overflow ? "overflow" : "underflow", function);
    // Not `failed` but whatever ret held when the stack error came.
    return name.ret.val;
}

// A script that opens a file for each page and forgets it would use up the descriptors of the whole program.
void close_forgotten_streams(name_t &name) {
    // Only variables keep a stream open; a pointer that is left on the stack or in ret does not.
    for (ktl::unique_file &stream : name.streams) {
        const bool is_held = std::ranges::any_of(name.symbols, [&](const name_sym_t &sym) {
            return sym.typ == NAME_SYM_TYP_PTR && sym.val == reinterpret_cast<std::uintptr_t>(stream.get());
        });
        // release() gives up ownership, so the stream is not closed a second time. The result
        // matters because buffered data may be written only now, and fail.
        if (!is_held && std::fclose(stream.release()) != 0)
            name.pr_error("ERROR: do_fclose write failed\n");
    }
    // Done after the loop, as erasing within it would upset the iteration.
    std::erase(name.streams, nullptr);
}

} // namespace

name_val_t name_exec(name_t &name, cstr function) {
    const char *key = function.none() ? "exec" : function.c_str();
    name.error = NAME_ERR_NONE;
    if (name.program.instr.empty()) {
        LogPrint(1, "name_exec: ERROR NULL ptr(2)\n");
        name.error = NAME_ERR_NULL_PTR;
        return failed;
    }
    // Checked first because the symbol is dereferenced below.
    if (!name_has_function(name, key)) {
        LogPrint(1, "name_exec: WARNING unknown function >%s<\n", key);
        name.error = NAME_ERR_UNKNOWN_FUNCTION;
        return failed;
    }
    // Starts at the call in front of the function. For one at 10, the call at 8 saves 9 as its
    // return address, and the halt at 9 ends the run.
    machine run(name, name_sym_get(name, key)->val - name_entry_length);
    try {
        run.run();
    } catch (const run_error &error) {
        name.error = error.code;
    }
    // Runs after a failure as well, so a script that broke off leaves no forgotten stream open.
    close_forgotten_streams(name);
    // ret is not cleared at the start, so a function that returns nothing yields what was last
    // stored there.
    return name.error ? report_failure(name, key, run.current()) : name.ret.val;
}
