// Typed, nested configuration files: every setting of the system that is not a symbol.
//
// An open configuration owns a tree of items, addressed by dotted ids ("Window.Main.width"). Reading a
// missing item with a default creates it, so the next write holds every setting that a program asked for.
// Nothing reaches the file before ktl_cfg_write, and a file that could not be read is never overwritten. One
// thread at a time.
#pragma once

#include "base/core/cstr.h"
#include "base/formats/cfg.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

enum : int {
    KTL_CFG_TYP_VOID = 0, // exists, but has no type yet
    KTL_CFG_TYP_CHAR = 1,
    KTL_CFG_TYP_INT = 2,
    KTL_CFG_TYP_UINT = 3,
    KTL_CFG_TYP_INT64 = 4,
    KTL_CFG_TYP_UINT64 = 5,
    KTL_CFG_TYP_STRING = 6,
    KTL_CFG_TYP_DOUBLE = 7,
    KTL_CFG_TYP_GROUP = 8,
    KTL_CFG_TYP_CRYPT = 9, // plain in memory, scrambled in the file
    KTL_CFG_TYP_LINGO = 10,
    KTL_CFG_TYP_ENABLE = 11, // its presence is its meaning
    KTL_CFG_TYP_DISABLE = 12,
    KTL_CFG_TYP_LAST = 13
};

enum : int {
    KTL_CFG_OK = 0,
    KTL_CFG_ERR_SYNTAX = 101,
    KTL_CFG_ERR_NULL = 102,
    KTL_CFG_ERR_TYP = 103,
    KTL_CFG_ERR_NO_HANDLE = 104,
    KTL_CFG_ERR_NO_VALUE = 105,
    KTL_CFG_ERR_NO_GROUP = 106,
    KTL_CFG_ERR_GROUP_MISSING = 107,
    KTL_CFG_ERR_JOB_DIR = 108
};

using mask_t = std::uint32_t;

struct ktl_cfg_lingo_t { // a translatable text
    std::string info;    // a note for translators
    std::string group;
    std::string string;
    bool operator==(const ktl_cfg_lingo_t &) const = default;
};

struct ktl_cfg_item_t;
using ktl_cfg_list_t = std::vector<std::unique_ptr<ktl_cfg_item_t>>;
// The first for "no value". Integers of every width and characters are one, cut to the width of their type;
// string and crypt items both hold a text.
using ktl_cfg_value_t = std::variant<std::monostate, std::int64_t, double, std::string, ktl_cfg_lingo_t>;

struct ktl_cfg_item_t {
    int typ = KTL_CFG_TYP_VOID;
    int deleted = 0; // skipped by walks and by the writer
    mask_t mask = 0; // free bits for callers
    std::string id;
    ktl_cfg_value_t data;
    ktl_cfg_list_t items; // of a group
};

// Items are handed around as plain pointers; they live as long as their configuration.
using ktl_cfg_handle_t = ktl_cfg_item_t *;

struct ktl_cfg_t {
    int version = 0;
    std::unique_ptr<cfg_t> cfg;   // the file; its lock is held as long as the configuration lives
    int error = 0;                // why it could not be read: a CFG_ERR_ code
    int groups = 0, elements = 0; // written last
    ktl_cfg_item_t item{.typ = KTL_CFG_TYP_GROUP}; // the root
    bool read_only = false;
};

// Opens a file and reads it. A missing file is created; one that cannot be read still gives a configuration,
// with `error` set. `mode` 255 locks the file, 0 does not. Null only without a name.
std::shared_ptr<ktl_cfg_t> ktl_cfg_new(cstr file, int mode);
// The same for a file that exists and may be written; else null.
std::shared_ptr<ktl_cfg_t> ktl_cfg_open(cstr file, int mode);
// For files that are only read, such as those of the installation; writes are refused. Null when it is
// missing.
std::shared_ptr<ktl_cfg_t> ktl_cfg_open_read(cstr file);
// Whether a password is in it. Such a file is written for its owner only.
bool ktl_cfg_holds_secrets(ktl_cfg_t &cfg);
// 0 or a CFG_ERR_ code; the old file stays unless everything is written.
[[nodiscard]] int ktl_cfg_write(ktl_cfg_t *cfg);
[[nodiscard]] int ktl_cfg_write_as(ktl_cfg_t *cfg, cstr file);
// Whether a write would change what the file says. It reads the file, so ask once, before the write.
bool ktl_cfg_changed(ktl_cfg_t &cfg);
void ktl_cfg_free_all_items(ktl_cfg_t *cfg);

// Finding and making items below a group. An id that leads through an item that is no group gives null. A
// deleted item is found for reading as long as no other has its name; to everything else it is missing.
ktl_cfg_handle_t ktl_cfg_search_item(ktl_cfg_handle_t handle, cstr id);
ktl_cfg_handle_t ktl_cfg_get_handle(ktl_cfg_handle_t handle, cstr id); // made when missing
ktl_cfg_handle_t ktl_cfg_add_group(ktl_cfg_handle_t handle, cstr id);  // null when it exists
ktl_cfg_handle_t ktl_cfg_get_add_group(ktl_cfg_handle_t handle, cstr id);
ktl_cfg_handle_t ktl_cfg_add_handle(ktl_cfg_handle_t handle, cstr id, int typ); // null when it exists
int ktl_cfg_delete_item_by_id(ktl_cfg_handle_t handle, cstr id);
// The direct child of exactly this name, dots included, such as a user's name. Null when it is missing or
// deleted; the second is null when it exists.
ktl_cfg_handle_t ktl_cfg_search_child(ktl_cfg_handle_t group, cstr name);
ktl_cfg_handle_t ktl_cfg_add_child(ktl_cfg_handle_t group, cstr name, int typ);

mask_t ktl_cfg_get_mask(ktl_cfg_handle_t item);
int ktl_cfg_set_mask(ktl_cfg_handle_t item, mask_t bits);
int ktl_cfg_clr_mask(ktl_cfg_handle_t item, mask_t bits);

// Reading. The default comes back for a missing item, which then holds it, and for one of another type, which
// stays.
int ktl_cfg_id_get_int(ktl_cfg_handle_t handle, cstr id, int otherwise);
std::uint32_t ktl_cfg_id_get_uint(ktl_cfg_handle_t handle, cstr id, std::uint32_t otherwise);
std::int64_t ktl_cfg_id_get_int64(ktl_cfg_handle_t handle, cstr id, std::int64_t otherwise);
std::uint64_t ktl_cfg_id_get_uint64(ktl_cfg_handle_t handle, cstr id, std::uint64_t otherwise);
std::string ktl_cfg_id_get_str(ktl_cfg_handle_t handle, cstr id, cstr otherwise);
std::string ktl_cfg_id_get_crypt(ktl_cfg_handle_t handle, cstr id, cstr otherwise);
int ktl_cfg_id_get_enabled(ktl_cfg_handle_t handle, cstr id, int otherwise);
std::optional<ktl_cfg_lingo_t> ktl_cfg_id_get_lingo(ktl_cfg_handle_t handle, cstr id);
// The general form, for callers that need the code: `value` is what was read, or the default.
int ktl_cfg_id_get(ktl_cfg_handle_t handle, cstr id, int typ, ktl_cfg_value_t &value,
                   const ktl_cfg_value_t &otherwise);
int ktl_cfg_get(ktl_cfg_handle_t item, int typ, ktl_cfg_value_t &value, const ktl_cfg_value_t &otherwise);

// Writing, in memory. 0 or a code; an item keeps its type but for int and uint, and string to crypt.
int ktl_cfg_id_set_int(ktl_cfg_handle_t handle, cstr id, int value);
int ktl_cfg_id_set_uint(ktl_cfg_handle_t handle, cstr id, std::uint32_t value);
int ktl_cfg_id_set_int64(ktl_cfg_handle_t handle, cstr id, std::int64_t value);
int ktl_cfg_id_set_uint64(ktl_cfg_handle_t handle, cstr id, std::uint64_t value);
int ktl_cfg_id_set_str(ktl_cfg_handle_t handle, cstr id, cstr value);
int ktl_cfg_id_set_crypt(ktl_cfg_handle_t handle, cstr id, cstr value);
int ktl_cfg_id_set_lingo(ktl_cfg_handle_t handle, cstr id, cstr info, cstr group, cstr text);
int ktl_cfg_id_set(ktl_cfg_handle_t handle, cstr id, int typ, const ktl_cfg_value_t &value);
int ktl_cfg_set(ktl_cfg_handle_t item, int typ, const ktl_cfg_value_t &value);

// Walks over items that are not deleted: everything below, the direct plain items, the direct groups. `id`
// names the group below the handle.
using ktl_cfg_func = std::function<void(ktl_cfg_handle_t item)>;
int ktl_cfg_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func);
int ktl_cfg_var_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func);
int ktl_cfg_group_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func);
int ktl_cfg_group_count(ktl_cfg_handle_t handle, cstr id);
void ktl_cfg_print_typ(ktl_cfg_handle_t item, std::FILE *fp);

// The text form. Reading gives KTL_CFG_ERR_SYNTAX at the first fault and keeps the items before it.
int ktl_cfg_read_func(tvk_lex_t &lex, ktl_cfg_t &cfg);
int ktl_cfg_write_func(std::FILE *fp, ktl_cfg_t &cfg);

// Marks all but one of the plain items of one name in a group deleted: of two strings the longer one stays,
// the later when they are as long, else the first. The first form does it to a file: 0, also when there is
// none, or the error of reading or writing it.
int ktl_cfg_check(cstr file);
int ktl_cfg_check_doublette(ktl_cfg_t *cfg);
