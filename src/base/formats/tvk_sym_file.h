// Symbol files: named, typed text values in a small text file. Settings, jobs and templates are kept so.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

enum : int { SYM_VOID = 0, SYM_PATH = 1, SYM_IP = 2, SYM_STRING = 3, SYM_BOOL = 4, SYM_INT = 5 };

enum : int {
    SYM_ERR_NONE = 0,
    SYM_ERR_EXISTS = 1,
    SYM_ERR_WRONG_TYPE = 4,
    SYM_ERR_OPEN = 5,
    SYM_ERR_WRITE = 6
};

struct tvk_sym_entry_t {
    bool persistent = true; // volatile entries live in memory only
    int typ = SYM_VOID;
    std::string name;
    std::optional<std::string> value;
};

// Entries stay in the order of insertion; names are unique without regard to case.
class tvk_sym_file_t {
public:
    const std::vector<tvk_sym_entry_t> &entries() const { return entries_; }
    const tvk_sym_entry_t *find(cstr name) const;
    tvk_sym_entry_t *find(cstr name);
    tvk_sym_entry_t &append(tvk_sym_entry_t entry); // the name must be new

private:
    std::vector<tvk_sym_entry_t> entries_;
    std::unordered_map<std::string, std::size_t> index_; // by the name in small letters

    friend void tvk_sym_file_set_volatile(tvk_sym_file_t &sym);
};

// Merges a file into the table: types that disagree keep the table's value. 0, or SYM_ERR_OPEN when the file
// cannot be opened or read to its end. A broken entry costs that entry only.
int tvk_sym_file_read(tvk_sym_file_t &sym, cstr file);
// Replaces the file as a whole, or leaves it: 0, SYM_ERR_OPEN, SYM_ERR_WRITE. Without a name the text goes to
// standard output.
[[nodiscard]] int tvk_sym_file_write(const tvk_sym_file_t &sym, cstr file);

// SYM_ERR_EXISTS when the name is taken.
int tvk_sym_file_insert(tvk_sym_file_t &sym, int typ, cstr name, cstr value);
int tvk_sym_file_volatile_insert(tvk_sym_file_t &sym, int typ, cstr name, cstr value);
// Inserts, or replaces the value of an entry of the same type; SYM_ERR_WRONG_TYPE changes nothing.
int tvk_sym_file_update(tvk_sym_file_t &sym, int typ, cstr name, cstr value);
// Null for a missing name, which is logged, and for an entry without value. Valid until the entry changes.
const std::string *tvk_sym_file_select(const tvk_sym_file_t &sym, cstr name);

// `a`, overlaid with the values of `b`.
tvk_sym_file_t tvk_sym_file_merge_dup(const tvk_sym_file_t &a, const tvk_sym_file_t &b);
void tvk_sym_file_update_symtab(tvk_sym_file_t &dst, const tvk_sym_file_t &src);
void tvk_sym_file_set_volatile(tvk_sym_file_t &sym);

void tvk_sym_file_log(const tvk_sym_file_t &sym);
void tvk_sym_file_print(const tvk_sym_file_t &sym, std::FILE *stream);
