// The symbol store: a symbol file with a lock while it is open, and values that name other symbols as
// $(NAME).
#pragma once

#include "base/core/cstr.h"
#include "base/core/tvk_info.h"
#include "base/files/tvk_lock.h"
#include "base/formats/tvk_sym_file.h"

#include <cstdio>
#include <memory>
#include <optional>
#include <string>

struct ktl_sym_t {
    std::string file; // empty for a store that was not opened from one
    std::unique_ptr<tvk_lock_t> lock;
    tvk_info_t info; // describes `error` to the operator
    int error = 0;   // of the open; see ktl_sym_get_err_str
    tvk_sym_file_t sym_file;
};

std::unique_ptr<ktl_sym_t> ktl_sym_new();
// `mode` 255 keeps the file locked until the store goes; 0 only reads, and takes a missing file for an empty
// one. Test `error`. Null without a name.
std::unique_ptr<ktl_sym_t> ktl_sym_open(cstr file, int mode);
void ktl_sym_close(std::unique_ptr<ktl_sym_t> sym);
std::unique_ptr<ktl_sym_t> ktl_sym_dup(const ktl_sym_t *sym);

int ktl_sym_set(ktl_sym_t *sym, int typ, cstr name, cstr value);
int ktl_sym_volatile_set(ktl_sym_t *sym, int typ, cstr name, cstr value); // in memory, and only when absent

std::optional<std::string> ktl_sym_get_raw(const ktl_sym_t *sym, cstr name);
// Expanded; none when the name is absent or empty.
std::optional<std::string> ktl_sym_get(const ktl_sym_t *sym, cstr name);
int ktl_sym_get_int(const ktl_sym_t *sym, cstr name, int otherwise);

// Merges a file into the store.
int ktl_sym_append_read_file(ktl_sym_t &sym, cstr file);
// The whole new file, or the old one stays. 0 or a code; a store with `error` set is refused with it.
[[nodiscard]] int ktl_sym_write(const ktl_sym_t *sym);
[[nodiscard]] int ktl_sym_write_file(const ktl_sym_t *sym, cstr file);

void ktl_sym_log(const ktl_sym_t *sym);
void ktl_sym_print(const ktl_sym_t *sym, std::FILE *stream);
const char *ktl_sym_get_err_str(int code);
