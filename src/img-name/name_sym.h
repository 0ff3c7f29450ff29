// The symbols of a numbering script: its variables, its functions and the built-in ones.
//
// The storage class of a variable says in which group of a configuration file it is kept between runs.
// Failures are reported through the script's error printer and as a NAME_ERR_ code (name.h); none stops a
// run.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"

#include <cstdint>
#include <cstdio>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>

struct name_t;

enum : int {
    NAME_SYM_TYP_NONE = 0,
    NAME_SYM_TYP_INT = 1,
    NAME_SYM_TYP_DATA = 2,
    NAME_SYM_TYP_STR = 3,
    NAME_SYM_TYP_CHAR = 4,
    NAME_SYM_TYP_C_FUNC = 5, // built in
    NAME_SYM_TYP_FUNC = 6,
    NAME_SYM_TYP_PTR = 7,
    NAME_SYM_TYP_LAST = 8
};

enum : std::uint32_t { // storage classes and marks
    NAME_SYM_TRANSIENT = 1,
    NAME_SYM_PERSISTENT = 2,
    NAME_SYM_LOCAL = 4,
    NAME_SYM_PROTOTYPE = 8, // a function that is declared and not yet defined
    NAME_SYM_EVOLVING = 16,
    NAME_SYM_ARRAY = 32,
    NAME_SYM_PREVIOUS = 64
};

using name_val_t = std::uint64_t;
// What a program gives to a variable of type int, string or ptr.
using name_value_t = std::variant<int, std::string, std::FILE *>;

struct name_sym_t {
    std::uint32_t flags = 0;
    int typ = NAME_SYM_TYP_NONE;
    std::string key;
    int line = 0, col = 0; // of a literal
    int used = 0;          // calls of a function in the script's text
    // A number, sign-extended; a pointer; the first instruction of a function; the number of a built-in.
    name_val_t val = 0;
    name_val_t default_val = 0;
    std::string text, default_text; // of a string
    std::FILE *stream = nullptr; // what the program gave to a pointer; unlike `val`, no script can change it
};

// In the order of their making. A symbol keeps its address for the life of the script.
class name_symtab_t {
public:
    name_symtab_t() = default;
    name_symtab_t(const name_symtab_t &) = delete;
    ~name_symtab_t();

    name_sym_t *find(std::string_view key) const;
    // Its key has to be new.
    name_sym_t &append(name_sym_t sym);

    auto begin() { return list_.begin(); }
    auto end() { return list_.end(); }
    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }

private:
    std::deque<name_sym_t> list_;
    std::unordered_map<std::string_view, name_sym_t *> by_key_;
};

// Null when the script has none of that name.
name_sym_t *name_sym_get(const name_t &name, cstr key);
// The value of a variable; none when the script has no variable of that name and type.
std::optional<int> name_sym_get_int(const name_t &name, cstr key);
std::optional<std::string> name_sym_get_str(const name_t &name, cstr key);
// The value of a symbol, as the calls below take it; none when it is no variable.
std::optional<name_value_t> name_sym_value(const name_sym_t &sym);

// Gives a symbol a value and its type, whatever it was before.
void name_sym_assign(name_sym_t &sym, name_value_t value);
// Sets a variable: 0; 6 when there is none; 7 when it has another type, and it stays as it is.
int name_sym_set(name_t &name, name_sym_t *sym, name_value_t value);
int name_sym_put_val(name_t &name, cstr key, name_value_t value);
// The same, but makes the variable when the script lacks it.
int name_sym_add_put_val(name_t &name, cstr key, name_value_t value,
                         std::uint32_t flags = NAME_SYM_TRANSIENT);
// Needs no script and only logs: 0; 1 without a symbol.
int name_sym_set_str(name_sym_t *sym, cstr text);

// Enters a declaration or a definition: 0 for a new name and for a declared function; 5 when the name exists,
// and only its value is set; 7 when it exists with another type.
int name_sym_add(name_t &name, name_sym_t sym);
// Reports and counts the functions that are called and never defined.
int name_sym_check_unresolved(name_t &name);

// For the variables whose flags share a bit with `mask`: their values, or their start values, into those of
// the same names in another script; back to their start values. That of a string is always the empty text.
void name_sym_copy_values(const name_t &src, name_t &dst, std::uint32_t mask);
void name_sym_copy_default_values(const name_t &src, name_t &dst, std::uint32_t mask);
void name_sym_default_values(name_t &name, std::uint32_t mask);

// Reads existing variables from the groups "GROUP.transient", ".persistent", ".local", ".evolving" and
// ".previous", as `storage_class` selects them; with class 0 from GROUP itself. 0 when every group was there.
int ktl_cfg_values_to_symtab(ktl_cfg_t *ktl_cfg, cstr group, name_t &name, std::uint32_t storage_class);
// Puts the variables of these classes into those groups. The caller writes the file.
void ktl_cfg_values_from_symtab(ktl_cfg_t &ktl_cfg, cstr group, const name_t &name,
                                std::uint32_t storage_class);

// Every symbol, or one, on standard output.
void name_sym_print(const name_t &name);
void name_sym_print_sym(const name_sym_t &sym);
// The selected variables as an init section of a script; as an info file.
void name_sym_print_symtab(const name_t &name, std::FILE *stream, std::uint32_t mask);
void name_sym_print_info(const name_t &name, std::FILE *stream, std::uint32_t mask);
// Logs how many symbols the process made and released.
void sym_debug_info();
