// The scanner's settings: a set of named values with what each may be, as the scanner describes them.
//
// A set has no lock; it belongs to one thread at a time. Changes leave marks (`dirty`) until the update that
// brings the set back into a consistent state and tells whoever shows it.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/session/skv.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum : int { SKV_PAR_RANGE = 1, SKV_PAR_ENUM = 2, SKV_PAR_STRING = 4 };
enum : int { SKV_DIRTY_TYPE = 1, SKV_DIRTY_VALUE = 2, SKV_DIRTY_ENUMS = 4, SKV_DIRTY_VISIBLE = 8 };
inline constexpr unsigned SKV_PAR_ALL_MODES = ~0U;

struct skv_par_t;

struct skv_par_enum_t { // an allowed value
    int visible = 1;    // 0: disabled for the operator
    std::uint32_t modes = 0;
    int pos = 0;
    std::string par;
};

struct skv_par_saved_t { // the settings that belong to one value of another setting
    std::string value;
    std::string par_str;
};

struct skv_par_entry_t {
    std::int32_t typ = 0;        // all types that descriptions declared
    std::int32_t typ_active = 0; // the one in force
    std::uint32_t modes = 0;     // the lists it came from; 0 disables it
    int used = 0;
    int dirty = 0; // changes since the last update
    int visible = 1;
    std::uint32_t fixed = 0; // locked by a profile
    int flags = 1;
    int implemented = 0;
    skv_par_t *skv_par = nullptr;        // the set that owns it
    std::optional<std::string> set_list; // names whose values follow this setting's value, joined by "+"
    std::vector<skv_par_saved_t> saved_par;
    std::string set;       // the name
    std::string par;       // the current value
    std::string par_range; // kept while the other type is in force
    std::string par_enum;
    int changed = 0;
    struct {
        std::int32_t val = 0, min = 0, max = 0;
    } r;
    struct {
        int elements = 0;
        std::vector<skv_par_enum_t> list;
    } e;
};

// Compared by function and data when it is removed.
struct skv_par_update_t {
    int (*func)(skv_par_t *set, void *data) = nullptr;
    void *data = nullptr;
};

struct skv_par_check_t; // the compiled rule file, see skv_par_check.h

struct skv_par_t : std::enable_shared_from_this<skv_par_t> {
    int changed = 0;
    int update_lock = 0;
    int merge_depth = 0, merges = 0; // a merged setting can bring others along, and these others again
    std::uint32_t modes = 0;
    std::uint32_t mode_active = SKV_PAR_ALL_MODES; // what lookups by name see
    std::optional<std::string> host, proxy;
    std::optional<std::string> home;
    std::optional<std::string> par_check_file;
    std::vector<std::unique_ptr<skv_par_entry_t>> list;
    std::vector<skv_par_update_t> update_list, after_update_list;
    int check_par = 0;
    std::shared_ptr<const skv_par_check_t> par_check; // shared with copies of the set
    std::shared_ptr<tvk_skv_t> skv;                   // none for sets from files and for copies
    std::function<void(const std::string &set, const std::string &par)> callback; // after every change
};

// Lookups. Names are compared without regard to case.
skv_par_entry_t *skv_par_get_entry(const skv_par_t *set, cstr name);
skv_par_entry_t *skv_par_get_entry_ext(const skv_par_t *set, cstr name, unsigned modes);
void skv_par_set_active_mode(skv_par_t *set, unsigned modes);
unsigned skv_par_get_active_mode(const skv_par_t *set);
std::optional<std::string> skv_par_get_par(const skv_par_t *set, cstr name);
std::unique_ptr<skv_par_entry_t> skv_par_list_remove_setting(skv_par_t *set, cstr name);

// Values. 0, or 1 when the setting is missing or refuses the value.
int skv_par_set_par(skv_par_t *set, cstr name, cstr value);
int skv_par_set_par_range(skv_par_t *set, cstr name, int value);
int skv_par_set_par_enum(skv_par_t *set, cstr name, cstr value);
int skv_par_set_par_string(skv_par_t *set, cstr name, cstr value);
int skv_par_set_par_range_ext(skv_par_t *set, cstr name, int value, unsigned modes);
int skv_par_set_par_enum_ext(skv_par_t *set, cstr name, cstr value, unsigned modes);
int skv_par_set_par_string_ext(skv_par_t *set, cstr name, cstr value, unsigned modes);
int skv_par_entry_set_par(skv_par_entry_t *entry, cstr value);
int skv_par_entry_set_par_common(skv_par_entry_t *entry, cstr value,
                                 unsigned mode); // 8: leave saved values alone
int skv_par_entry_set_par_range(skv_par_entry_t *entry, int value);
int skv_par_entry_set_par_enum(skv_par_entry_t *entry, cstr value);
int skv_par_entry_set_par_string(skv_par_entry_t *entry, cstr value);
int skv_par_entry_is_valid_par_set(const skv_par_entry_t *entry);
int skv_par_entry_validate(skv_par_entry_t *entry, cstr fallback);

int skv_par_set_set_list(skv_par_t *set, cstr name, cstr list);
int skv_par_entry_put_saved_par(skv_par_entry_t *entry, cstr value, cstr par_str);
std::string skv_par_gen_str_from_set_list(const skv_par_t *set, cstr list);

int skv_par_entry_set_typ_active(skv_par_entry_t *entry, unsigned typ); // 1 when it switched
int skv_par_set_typ_active(skv_par_t *set, cstr name, unsigned typ);
int skv_par_set_typ_active_ext(skv_par_t *set, cstr name, unsigned typ, unsigned modes);
int skv_par_set_visible(skv_par_t *set, cstr name, int visible);
int skv_par_entry_set_visible(skv_par_entry_t *entry, int visible);
int skv_par_entry_check_sensitive(const skv_par_entry_t *entry, unsigned mask);

// Allowed values, limits and flags.
int skv_par_entry_enum_exist(const skv_par_entry_t *entry, cstr text);
int skv_par_entry_enum_exist_and_visible(const skv_par_entry_t *entry, cstr text);
const skv_par_enum_t *skv_par_entry_get_enum(const skv_par_entry_t *entry, cstr text); // a visible one
skv_par_enum_t *skv_par_entry_get_enum_entry(skv_par_entry_t *entry, cstr text);
const skv_par_enum_t *skv_par_entry_get_first_visible_enum(const skv_par_entry_t *entry);
int skv_par_entry_enum_is_set(const skv_par_entry_t *entry, cstr text);
int skv_par_enum_is_set(const skv_par_t *set, cstr name, cstr text);
int skv_par_entry_enable_enum(skv_par_entry_t *entry, cstr text);
int skv_par_entry_disable_enum(skv_par_entry_t *entry, cstr text);
int skv_par_entry_enable_all_enum(skv_par_entry_t *entry);
int skv_par_entry_disable_all_enum(skv_par_entry_t *entry);
int skv_par_entry_remove_enum(skv_par_entry_t *entry, cstr text);
int skv_par_entry_remove_enums_except(skv_par_entry_t *entry, cstr keep);
int skv_par_entry_get_enum_elements(const skv_par_entry_t *entry);
int skv_par_range_set_min(skv_par_t *set, cstr name, int min);
int skv_par_range_set_max(skv_par_t *set, cstr name, int max);
int skv_par_entry_set_flags(skv_par_entry_t *entry, unsigned bits);
int skv_par_entry_clr_flags(skv_par_entry_t *entry, unsigned bits);
int skv_par_entry_set_flags_all(skv_par_t *set, unsigned bits);
int skv_par_entry_clr_flags_all(skv_par_t *set, unsigned bits);
int skv_par_entry_set_flags_all_ext(skv_par_t *set, unsigned bits, unsigned guard);
int skv_par_set_entry_flags_by_name(skv_par_t *set, cstr name, unsigned bits);
int skv_par_clr_entry_flags_by_name(skv_par_t *set, cstr name, unsigned bits);
int skv_par_set_entry_flags_by_str(skv_par_t *set, cstr str, unsigned flags);
int skv_par_clr_entry_flags_by_str(skv_par_t *set, cstr str, unsigned flags);
int skv_par_set_entry_impl_by_name(skv_par_t *set, cstr name, int value);
std::vector<std::pair<std::string, int>> skv_par_get_flag_list(const skv_par_t *set);
void skv_par_set_flag_list(skv_par_t *set, const std::vector<std::pair<std::string, int>> &list);

// Updates.
int skv_par_set_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data);
int skv_par_clr_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data);
int skv_par_set_after_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data);
int skv_par_clr_after_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data);
int skv_par_set_update_lock(skv_par_t *set, int on);
int skv_par_do_update(skv_par_t *set, unsigned flags);
int skv_par_do_update_with_dirty_flags(skv_par_t *set, unsigned flags, unsigned dirty);
int skv_par_check(skv_par_t *set, unsigned flags); // the rules, compiled or built in

// The rule file of a set: compiles it and runs its first section, which may talk to the scanner; never call
// it with the session's lock. 0, 1 for a wrong file, or:
enum : int { SKV_PAR_ERR_NO_RULES = 2003, SKV_PAR_ERR_NULL = 2004 };
int skv_par_check_parse_main(skv_par_t *set);

// Descriptions, one setting a line. 0 or a result code.
int skv_par_add_entry_from_str(skv_par_t *set, cstr line, unsigned modes);
int skv_par_entry_parse(skv_par_entry_t &entry, cstr line, unsigned modes); // 0 for an error report, else 1
// The same line without what skv_par_print_file adds for all modes; empty for its comments.
std::string_view skv_par_description(std::string_view line);
int skv_par_parse_file(std::shared_ptr<skv_par_t> &out, cstr file, int check_par, unsigned modes);
void skv_par_print_file(const skv_par_t *set, std::FILE *fp, unsigned mask);
void skv_par_print(const skv_par_t *set);

// Copies.
std::shared_ptr<skv_par_t> skv_par_dup(const skv_par_t *set);
std::unique_ptr<skv_par_entry_t> skv_par_dup_entry(skv_par_t *owner, const skv_par_entry_t &entry);
int skv_par_merge(skv_par_t *dst, const skv_par_t *src);

// Parameter strings: name:value items joined by "+".
std::string skv_par_gen_str(skv_par_t *set); // of settings with flag 1; they count as unchanged from now on
std::string skv_par_gen_str_ext(skv_par_t *set, unsigned mask);         // with other flags
std::string skv_par_gen_str_fixed(const skv_par_t *set, unsigned mask); // of locked settings
void skv_par_str_append(std::string &str, std::string_view name, std::string_view value);
// The texts between "+" and line ends, whatever they are; empty ones too, but none behind the last separator.
std::vector<std::string> skv_par_str_split(std::string_view str);
// The next item; false at the end.
bool skv_par_str_get_next(std::string_view &cursor, std::string &name, std::string &value);
std::optional<std::string> skv_par_str_get_par(cstr str, cstr name);
// `str` with the values of `changes` put in; names it lacks are ignored.
std::string skv_par_str_change_settings(cstr str, cstr changes);
// Takes over what the set knows and allows, then checks the set. 1 and 2 in `mode` lock the settings to these
// values, 8 leaves saved values alone.
int skv_par_merge_par_str(skv_par_t *set, cstr str);
int skv_par_merge_par_str_ignore_saved_par(skv_par_t *set, cstr str);
int skv_par_merge_par_str_fixed(skv_par_t *set, cstr str, unsigned mode);
// The settings and the scanner as an XMP description, quoted for an info file.
int skv_par_str_write_xmp_name_space(std::FILE *fp, cstr par_str, const skv_info_t *info);

// Requests. A set that is handed out replaces the caller's, which is null after a failure.
int skv_par_set(tvk_skv_t *s, cstr str); // of any length: in several requests where one does not hold it
bool skv_par_refused(int code);          // whether a scanner means by it that a value does not suit it
int skv_par_set_single(tvk_skv_t *s, cstr str); // one request an item; failed ones are only logged
int skv_par_set_ext(tvk_skv_t *s, cstr name, cstr value);
int skv_par_get(tvk_skv_t *s, cstr names, std::optional<std::string> &out); // the first description
int skv_par_get_str_all(tvk_skv_t *s, std::string &out);
int skv_par_get_str_image_all(tvk_skv_t *s, std::string &out);
int skv_par_get_str_debug_all(tvk_skv_t *s, std::string &out);
int skv_par_refresh(tvk_skv_t *s, skv_par_t *set, cstr name, unsigned modes);
int skv_par_entry_refresh(skv_par_entry_t *entry); // asks for its description
int skv_par_entry_emit(skv_par_entry_t *entry);    // sends its value
// `set` is null after a failure. Settings that came with a warning are kept, and the warning is the result.
int skv_par_get_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par);
int skv_par_get_image_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par);
int skv_par_get_debug_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par);
// All settings with the image settings among them, under the rules of the session's rule file.
int skv_par_get_all_ext(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par);
