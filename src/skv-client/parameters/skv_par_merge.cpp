// From sets to parameter strings and back.
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>
#include <utility>

namespace {

// The first number bounds calls of skv_par_merge_par_str_fixed that are nested in one another, the
// second all calls since the outermost one began, so a shallow cascade with many branches comes to
// an end too.
constexpr int deepest_merge = 8, most_merges = 500; // that one change can bring about

// False when the setting does not take the value.
bool merge_value(skv_par_entry_t &entry, cstr value, unsigned mode, bool fix) {
    auto log_result = [&](const char *typ, bool found) {
        LogPrint(1, "skv_par_merge_par_str: %s par ->%s<- %s\n", typ, value.c_str(),
                 found ? "found" : "not found");
        return found;
    };
    switch (entry.typ_active) {
    case SKV_PAR_ENUM:
        // The search looks at the text of the listed values and not at their modes, so a value
        // that is disabled at the moment is still found.
        if (!log_result("enum", std::ranges::count(entry.e.list, value.view(), &skv_par_enum_t::par) > 0))
            return false;
        // A lock leaves the locked value as the one choice. It has to be enabled after the others
        // are disabled, or it would go with them.
        if (fix) {
            skv_par_entry_disable_all_enum(&entry);
            skv_par_entry_enable_enum(&entry, value);
        }
        skv_par_entry_set_par_common(&entry, value, fix ? 0 : mode);
        return true;
    case SKV_PAR_STRING:
        skv_par_entry_set_par_common(&entry, value, mode);
        return true;
    case SKV_PAR_RANGE: {
        // Text that is no number ends here without a call of the setter; a setter result other
        // than 0 counts as refused.
        std::optional<int> number = ktl::read_c_int(value);
        return log_result("range", number && skv_par_entry_set_par_range(&entry, *number) == 0);
    }
    default:
        LogPrint(1, "skv_par_merge_par_str: WARNING unknown typ %i\n", entry.typ_active);
        return false;
    }
}

// The two lowest bits of mode are the lock; without them the entry's lock stays as it is. With
// them the old lock is lifted while the value is merged.
void merge_item(skv_par_entry_t &entry, cstr value, unsigned mode) {
    const unsigned fix = mode & 3;
    // Who locks a setting decides its value, also when it was locked before.
    const std::uint32_t fixed = fix ? std::exchange(entry.fixed, 0) : entry.fixed;
    const bool taken = merge_value(entry, value, mode, fix != 0);
    // A new lock joins the old one only if the value was taken: with fixed 1 and mode 2 the result
    // is 3, and after a refusal it is 1 again.
    if (fix)
        entry.fixed = taken ? fixed | fix : fixed;
    if (fix && taken && entry.typ_active != SKV_PAR_ENUM)
        skv_par_entry_set_visible(&entry, 0);
}

// The tests passed in capture nothing, as a plain function pointer requires, and so get the mask
// as an argument. A null set gives an empty string.
std::string gen_str(const skv_par_t *set, const char *caller,
                    bool (*selected)(const skv_par_entry_t &, unsigned), unsigned mask) {
    std::string str;
    int count = 0;
    if (!set)
        return str;
    for (const auto &entry : set->list) {
        if (!selected(*entry, mask))
            continue;
        LogPrint(1, "%s: set ->%s:%s<-\n", caller, entry->set.c_str(), entry->par.c_str());
        skv_par_str_append(str, entry->set, entry->par);
        count++;
    }
    LogPrint(1, "%s: cnt = %i\n", caller, count);
    return str;
}

} // namespace

std::string skv_par_gen_str(skv_par_t *set) {
    return skv_par_gen_str_ext(set, 1);
}

// Also takes back the change marks of the set and of all its entries, including those that the
// mask leaves out of the string. An entry whose modes are 0, such as a range with equal limits, is
// not written.
std::string skv_par_gen_str_ext(skv_par_t *set, unsigned mask) {
    std::string str = gen_str(
        set, "skv_par_gen_str_common",
        [](const skv_par_entry_t &entry, unsigned mask) {
            return (unsigned(entry.flags) & mask) && entry.modes;
        },
        mask);
    if (set) {
        set->changed = 0;
        for (const auto &entry : set->list)
            entry->changed = 0;
    }
    return str;
}

std::string skv_par_gen_str_fixed(const skv_par_t *set, unsigned mask) {
    return gen_str(
        set, "skv_par_gen_str_fixed",
        [](const skv_par_entry_t &entry, unsigned mask) { return (entry.fixed & mask) != 0; }, mask);
}

int skv_par_merge_par_str(skv_par_t *set, cstr str) {
    return skv_par_merge_par_str_fixed(set, str, 0);
}

// 8 lies outside the two lock bits, so nothing is locked. The bit reaches the setters for lists
// and strings, but not the one for ranges.
int skv_par_merge_par_str_ignore_saved_par(skv_par_t *set, cstr str) {
    return skv_par_merge_par_str_fixed(set, str, 8);
}

// Returns 1 for a missing argument or an exhausted limit. Unknown names and refused values are
// only logged, and the result is still 0.
int skv_par_merge_par_str_fixed(skv_par_t *set, cstr str, unsigned mode) {
    if (!set || str.none()) {
        LogPrint(1, "skv_par_merge_par_str: WARNING %s NULL ptr\n", set ? "str" : "skv_par");
        return 1;
    }
    LogPrint(1, "skv_par_merge_par_str: >%s<\n", str.c_str());
    if (set->merge_depth == 0)
        set->merges = 0;
    // Stands before the counters go up, so this return leaves merge_depth balanced. With eight
    // calls under way the ninth is refused.
    if (set->merge_depth == deepest_merge || set->merges == most_merges) {
        LogPrint(1, "skv_par_merge_par_str: ERROR settings change each other without end\n");
        return 1;
    }
    set->merge_depth++;
    set->merges++;
    struct item_t {
        skv_par_entry_t *entry;
        std::string value;
        int typ; // in force when it was merged
    };
    std::vector<item_t> merged;
    int dirty = 0;
    std::string name, value;
    for (std::string_view cursor = str.view(); skv_par_str_get_next(cursor, name, value);) {
        skv_par_entry_t *entry = skv_par_get_entry_ext(set, name, SKV_PAR_ALL_MODES);
        if (!entry) {
            LogPrint(1, "skv_par_merge_par_str: WARNING setting ->%s<- not found\n", name.c_str());
            continue;
        }
        // The type is noted before the merge, to be compared after the check: a "dpi" merged as a
        // list has a different typ_active once the check has made it a range, and its value is
        // then merged again.
        merged.push_back({entry, value, entry->typ_active});
        merge_item(*entry, value, mode);
        dirty |= entry->dirty;
    }
    if (dirty)
        skv_par_check(set, 1);
    // A string may change the resolution together with its mode. The value belongs to the type that the
    // check has put in force only now.
    std::erase_if(merged, [](const item_t &item) { return item.entry->typ_active == item.typ; });
    for (const item_t &item : merged)
        merge_item(*item.entry, item.value, mode);
    if (!merged.empty())
        skv_par_check(set, 1);
    set->merge_depth--;
    return 0;
}
