// The functions that a script finds built in. Each is a row that says which arguments it takes, and what is
// reported and returned when they are others; its code runs only when they fit. No built-in ends a run.
#pragma once

#include "img-name/name.h"

#include <climits>
#include <span>

// No script builds a longer text: a few doublings would otherwise take all memory.
inline constexpr std::size_t name_longest_text = 64 << 20;

// None leaves the last result as it is.
using builtin_result = std::optional<name_value_t>;

struct builtin_call {
    name_t &name;
    std::span<name_stack_t> args;
    int line, col; // of the closing parenthesis

    // Arguments count from 1.
    int count() const { return int(args.size()); }
    bool is(int arg, int typ) const { return arg <= count() && args[arg - 1].typ == typ; }
    int number(int arg) const { return int(args[arg - 1].val); }
    // Of a string argument. Changing it changes the variable that was passed.
    std::string &text(int arg) const { return args[arg - 1].text(); }

    // Reports a line and gives back `result`.
    builtin_result fail(const std::string &report, builtin_result result) const;
};

struct builtin_t {
    struct count_rule {
        int least, most;
        std::string report; // "%d" stands for the count
        builtin_result result = -1;
        bool only_traced = false;
    };
    struct type_rule {
        int arg; // not checked when the call has fewer
        int typ;
        std::string report;
        builtin_result result = {};
    };

    const char *name;
    std::function<builtin_result(const builtin_call &)> run;
    count_rule count;
    std::vector<type_rule> types = {}; // in the order of their checking
};

// The rules with the usual wording, `who` being the name in the report.
namespace builtin_rule {

inline constexpr int any_number = INT_MAX;

builtin_t::count_rule takes(int least, int most, const std::string &who, builtin_result result = -1);
builtin_t::count_rule traced(builtin_t::count_rule rule);
builtin_t::count_rule at_least(int least, const std::string &who, builtin_result result = -1); // traced
builtin_t::type_rule string_arg(int arg, const std::string &who, builtin_result result = {});

} // namespace builtin_rule

// The families.
std::vector<builtin_t> name_output_builtins(); // formatted texts and files
std::vector<builtin_t> name_text_builtins();   // strings, paths, translations, digests
std::vector<builtin_t> name_number_builtins(); // dates and page orders
std::vector<builtin_t> name_page_builtins();   // what a run leaves for its page and for the owner

// Enters all of them into a script's symbols.
void name_init_builtin_functions(name_t &name);
// Checks the arguments, runs the function and leaves its result in `ret`.
void name_call_builtin(const name_sym_t &function, const builtin_call &call);

// The text of the format in argument `format_arg`, filled with the arguments after it.
//
// It knows %d %i %u %x %X %c and %s as C does, %R for roman numerals, %a and %A for letters, and an escape
// mode for a string, as in "%:xml:s". A conversion that it does not know, or whose argument is missing or of
// another type, is reported, and the text ends there.
std::string name_print(const builtin_call &call, int format_arg);
