// Allowed values, limits and flags of settings.
#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/text/min_lex.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>

namespace {

// Compares the whole type, so a setting whose type field holds the enum bit together with another
// one fails here. `type` picks the field: typ_active unless the caller asks for typ.
bool is_enum(const skv_par_entry_t *entry, const char *caller,
             std::int32_t skv_par_entry_t::*type = &skv_par_entry_t::typ_active) {
    if (entry && entry->*type == SKV_PAR_ENUM)
        return true;
    LogPrint(1, "%s: %s\n", caller, entry ? "entry not enum" : "null pointer");
    return false;
}

// For what cannot be undone: a setting with a second type keeps its values.
bool is_only_enum(const skv_par_entry_t *entry, const char *caller) {
    return is_enum(entry, caller, &skv_par_entry_t::typ);
}

// Finds hidden values too. The result points into e.list and is good only until rows are added or
// erased.
const skv_par_enum_t *find_enum(const skv_par_entry_t &entry, cstr text) {
    for (const skv_par_enum_t &allowed : entry.e.list) {
        if (ktl::equal_ignoring_case(allowed.par, text.view()))
            return &allowed;
    }
    return nullptr;
}

int show_all(skv_par_entry_t *entry, int visible, const char *caller) {
    if (!is_enum(entry, caller))
        return 1;
    for (skv_par_enum_t &allowed : entry->e.list) {
        // Has to compare before the assignment below, so that a call that changes no row leaves
        // dirty as it was.
        if (allowed.visible != visible)
            entry->dirty |= SKV_DIRTY_ENUMS;
        allowed.visible = visible;
    }
    return 0;
}

// The setting whose limits can be moved; 1 when it is no plain range.
int find_range(skv_par_t *set, cstr name, skv_par_entry_t *&entry) {
    entry = skv_par_get_entry_ext(set, name, SKV_PAR_ALL_MODES);
    // A missing setting gives 0 with a null entry, so callers must still test entry before they
    // use it.
    return entry && entry->typ != SKV_PAR_RANGE;
}

// The number and its text must change together: 300 is stored as r.val 300 and par "300".
void set_number(skv_par_entry_t &entry, int value) {
    entry.r.val = value;
    entry.par = std::to_string(value);
}

template <typename Change>
int change_flags_by_name(const char *caller, skv_par_t *set, cstr name, Change change) {
    skv_par_entry_t *entry = skv_par_get_entry_ext(set, name, SKV_PAR_ALL_MODES);
    if (!entry)
        LogPrint(1, "%s: >%s< not found\n", caller, name.c_str());
    // An unknown name gets here as null. The callbacks in use pass it to the set or clear
    // function, which answers 1.
    return change(entry);
}

// Results of `change` are dropped, so a list with unknown names still gives 0; 1 means there was
// no set or no list to work on.
template <typename Change>
int for_names(skv_par_t *set, cstr str, Change change) {
    if (!set || str.none())
        return 1;
    std::string name, value;
    for (std::string_view cursor = str.view(); skv_par_str_get_next(cursor, name, value);)
        change(name);
    return 0;
}

} // namespace

// A hidden value counts as existing here; the next function is the one that looks at visibility.
int skv_par_entry_enum_exist(const skv_par_entry_t *entry, cstr text) {
    return is_enum(entry, "skv_par_entry_enum_exist") && find_enum(*entry, text);
}

int skv_par_entry_enum_exist_and_visible(const skv_par_entry_t *entry, cstr text) {
    if (!is_enum(entry, "skv_par_entry_enum_exist_and_visible"))
        return 0;
    const skv_par_enum_t *allowed = find_enum(*entry, text);
    return allowed ? allowed->visible : 0;
}

const skv_par_enum_t *skv_par_entry_get_enum(const skv_par_entry_t *entry, cstr text) {
    if (!is_enum(entry, "skv_par_entry_get_enum"))
        return nullptr;
    // Does not use find_enum, which stops at the first match: a hidden row must not cover a
    // visible one of the same name further down.
    for (const skv_par_enum_t &allowed : entry->e.list) {
        if (allowed.visible && ktl::equal_ignoring_case(allowed.par, text.view()))
            return &allowed;
    }
    return nullptr;
}

// The type is not checked. The cast is sound because the entry itself came in as non-const.
skv_par_enum_t *skv_par_entry_get_enum_entry(skv_par_entry_t *entry, cstr text) {
    return entry ? const_cast<skv_par_enum_t *>(find_enum(*entry, text)) : nullptr;
}

// Null also when the list is empty or all its values are hidden, so callers need to test the
// result.
const skv_par_enum_t *skv_par_entry_get_first_visible_enum(const skv_par_entry_t *entry) {
    if (!entry)
        return nullptr;
    auto first = std::ranges::find_if(entry->e.list, &skv_par_enum_t::visible);
    return first == entry->e.list.end() ? nullptr : &*first;
}

// Case matters here, unlike in the searches above: with par "Gray", asking for "gray" gives 0.
int skv_par_entry_enum_is_set(const skv_par_entry_t *entry, cstr text) {
    return is_enum(entry, "skv_par_entry_enum_is_set") && entry->par == text.view();
}

int skv_par_enum_is_set(const skv_par_t *set, cstr name, cstr text) {
    const skv_par_entry_t *entry = skv_par_get_entry(set, name);
    if (!entry) {
        LogPrint(1, "skv_par_enum_is_set: entry >%s< not found\n", name.c_str());
        // A missing setting looks to the caller like one that holds another value; only the log
        // tells them apart.
        return 0;
    }
    return skv_par_entry_enum_is_set(entry, text);
}

// Gives 0 on every path; a wrong type or an unknown value shows up only in the log.
int skv_par_entry_enable_enum(skv_par_entry_t *entry, cstr text) {
    if (!is_enum(entry, "skv_par_entry_enable_enum"))
        return 0;
    skv_par_enum_t *allowed = skv_par_entry_get_enum_entry(entry, text);
    if (!allowed) {
        LogPrint(1, "skv_par_entry_enable_enum: entry >%s< not found\n", text.c_str());
    } else if (!allowed->visible) {
        allowed->visible = 1;
        entry->dirty |= SKV_DIRTY_ENUMS;
    }
    return 0;
}

int skv_par_entry_disable_enum(skv_par_entry_t *entry, cstr text) {
    if (!is_enum(entry, "skv_par_entry_disable_enum"))
        return 0;
    // The row stays in e.list, so skv_par_entry_enable_enum can bring it back. The setting's value
    // is left alone, even when it is the one being hidden.
    if (skv_par_enum_t *allowed = skv_par_entry_get_enum_entry(entry, text))
        allowed->visible = 0;
    entry->dirty |= SKV_DIRTY_ENUMS;
    return 0;
}

int skv_par_entry_enable_all_enum(skv_par_entry_t *entry) {
    return show_all(entry, 1, "skv_par_entry_enable_all_enum");
}

int skv_par_entry_disable_all_enum(skv_par_entry_t *entry) {
    return show_all(entry, 0, "skv_par_entry_disable_all_enum");
}

// 1 only for a wrong type or null; a value that is not in the list is already gone and gives 0.
int skv_par_entry_remove_enum(skv_par_entry_t *entry, cstr text) {
    if (!is_only_enum(entry, "skv_par_entry_remove_enum"))
        return 1;
    const skv_par_enum_t *allowed = find_enum(*entry, text);
    if (!allowed)
        return 0;
    LogPrint(1, "skv_par_entry_remove_enum: remove enum >%s<\n", text.c_str());
    // Must be worked out before the erase, which leaves `allowed` pointing at another row or past
    // the end.
    bool current = entry->par == allowed->par;
    // The pointer's distance from the start of the list is the row's index: the third row gives 2.
    entry->e.list.erase(entry->e.list.begin() + (allowed - entry->e.list.data()));
    if (current) {
        // The value just removed cannot stay selected, so the first visible one takes over. With
        // none visible, par keeps the old text.
        if (const skv_par_enum_t *first = skv_par_entry_get_first_visible_enum(entry))
            entry->par = first->par;
    }
    return 0;
}

int skv_par_entry_remove_enums_except(skv_par_entry_t *entry, cstr keep) {
    if (!is_only_enum(entry, "skv_par_entry_remove_enums_except"))
        return 1;
    // An empty list would name nothing to keep, so it is refused before any row is erased.
    if (keep.empty()) {
        LogPrint(1, "skv_par_entry_remove_enums_except: ERROR elist==nil\n");
        return 1;
    }
    // With "Gray+Color", a list of Gray, Lineart and Color is left with Gray and Color. The names
    // must match exactly, case included.
    std::vector<std::string> names = min_lex_split_str_by_sep(keep, '+');
    std::erase_if(entry->e.list,
                  [&](const skv_par_enum_t &allowed) { return std::ranges::count(names, allowed.par) == 0; });
    return 0;
}

// Negative results are errors: -1 for no entry, -2 when the enum type is not active.
int skv_par_entry_get_enum_elements(const skv_par_entry_t *entry) {
    if (!entry)
        return -1;
    return entry->typ_active & SKV_PAR_ENUM ? entry->e.elements : -2;
}

// With r.val 50, a new minimum of 75 moves the value to 75 and par to "75"; a value of 80 stays. A
// setting that is not in the set is passed over with 0.
int skv_par_range_set_min(skv_par_t *set, cstr name, int min) {
    skv_par_entry_t *entry;
    if (find_range(set, name, entry))
        return 1;
    if (entry) {
        entry->r.min = min;
        if (entry->r.val < min)
            set_number(*entry, min);
    }
    return 0;
}

int skv_par_range_set_max(skv_par_t *set, cstr name, int max) {
    skv_par_entry_t *entry;
    if (find_range(set, name, entry))
        return 1;
    if (entry) {
        entry->r.max = max;
        if (entry->r.val > max) {
            set_number(*entry, max);
            // Rule programs read dirty as "this setting changed", so a condition on this setting
            // now sees that its value was cut down.
            entry->dirty |= SKV_DIRTY_VALUE;
        }
    }
    return 0;
}

int skv_par_entry_set_flags(skv_par_entry_t *entry, unsigned bits) {
    if (!entry)
        return 1;
    entry->flags |= int(bits);
    return 0;
}

int skv_par_entry_clr_flags(skv_par_entry_t *entry, unsigned bits) {
    if (!entry)
        return 1;
    // Clears just the given bits: flags 7 with bits 2 leaves 5.
    entry->flags &= int(~bits);
    return 0;
}

int skv_par_entry_set_flags_all(skv_par_t *set, unsigned bits) {
    // Guard 0 matches no flag, so no entry is left out.
    return skv_par_entry_set_flags_all_ext(set, bits, 0);
}

int skv_par_entry_clr_flags_all(skv_par_t *set, unsigned bits) {
    if (!set)
        return 1;
    for (const auto &entry : set->list)
        skv_par_entry_clr_flags(entry.get(), bits);
    return 0;
}

int skv_par_entry_set_flags_all_ext(skv_par_t *set, unsigned bits, unsigned guard) {
    if (!set)
        return 1;
    for (const auto &entry : set->list) {
        // One shared bit is enough to skip an entry: with guard 4, flags 6 are left alone while
        // flags 2 get the new bits.
        if (!(unsigned(entry->flags) & guard))
            skv_par_entry_set_flags(entry.get(), bits);
    }
    return 0;
}

int skv_par_set_entry_flags_by_name(skv_par_t *set, cstr name, unsigned bits) {
    return change_flags_by_name("skv_par_set_entry_flags_by_name", set, name,
                                [&](skv_par_entry_t *entry) { return skv_par_entry_set_flags(entry, bits); });
}

int skv_par_clr_entry_flags_by_name(skv_par_t *set, cstr name, unsigned bits) {
    return change_flags_by_name("skv_par_clr_entry_flags_by_name", set, name,
                                [&](skv_par_entry_t *entry) { return skv_par_entry_clr_flags(entry, bits); });
}

int skv_par_set_entry_flags_by_str(skv_par_t *set, cstr str, unsigned flags) {
    // The lambda takes each name as a cstr that lives only for that call, as for_names reuses its
    // string.
    return for_names(set, str, [&](cstr name) { skv_par_set_entry_flags_by_name(set, name, flags); });
}

int skv_par_clr_entry_flags_by_str(skv_par_t *set, cstr str, unsigned flags) {
    return for_names(set, str, [&](cstr name) { skv_par_clr_entry_flags_by_name(set, name, flags); });
}

// Unlike the flag functions, this looks the name up with skv_par_get_entry and reports a missing
// setting only by its result, without a log line.
int skv_par_set_entry_impl_by_name(skv_par_t *set, cstr name, int value) {
    skv_par_entry_t *entry = skv_par_get_entry(set, name);
    if (!entry)
        return 1;
    entry->implemented = value;
    return 0;
}

// Pairs names with flags instead of pointing at entries, so the list stays usable when settings
// are removed later. The set must not be null.
std::vector<std::pair<std::string, int>> skv_par_get_flag_list(const skv_par_t *set) {
    std::vector<std::pair<std::string, int>> list;
    for (const auto &entry : set->list)
        list.emplace_back(entry->set, entry->flags);
    return list;
}

void skv_par_set_flag_list(skv_par_t *set, const std::vector<std::pair<std::string, int>> &list) {
    // A name that has left the set since is logged and passed over; the rest of the list is still
    // worked through.
    for (const auto &[name, flags] : list)
        skv_par_set_entry_flags_by_name(set, name, unsigned(flags));
}
