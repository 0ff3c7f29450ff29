/*
 * Finds settings by name, changes their values, types and visibility, and leaves dirty bits for a
 * later update. A call by name looks up the entry, compares its active type and hands on to the
 * setter for that type, which checks the limits or the list of allowed values. Accepted values end
 * in skv_par_entry_set_par_common(), which stores the text, swaps the values of dependent settings
 * where a set_list names them, and tells the callback. Plain lookups see the entries whose modes
 * share a bit with the set's mode_active; the _ext forms take the modes from the caller.
 */
#include "skv-client/parameters/skv_par.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/min_lex.h"

#include <algorithm>

namespace {

// Looks in the active modes, so a setting that exists in another mode is logged as not found too.
skv_par_entry_t *find_or_log(const skv_par_t *set, cstr name, const char *caller) {
    skv_par_entry_t *entry = skv_par_get_entry(set, name);
    if (!entry)
        LogPrint(1, "%s: WARNING: setting ->%s<- not found\n", caller, name.c_str());
    return entry;
}

// What the setters by name share; `typ_name` is for the log.
template <typename Setter>
int set_by_name(const char *caller, skv_par_t *set, cstr name, unsigned modes, int typ, const char *typ_name,
                Setter set_value) {
    skv_par_entry_t *entry = skv_par_get_entry_ext(set, name, modes);
    if (!entry) {
        LogPrint(1, "%s: WARNING: setting >%s< not found\n", caller, name.c_str());
        return 1;
    }
    // The type in force counts, not the declared ones: a setting with typ 3 (range and enum) and
    // typ_active 2 is closed to the range setter until its type is switched.
    if (entry->typ_active != typ) {
        LogPrint(1, "%s: ERROR entry not %s\n", caller, typ_name);
        return 0;
    }
    // Setters answer 0 for success. Setting the value an entry already has is a success as well
    // and still raises `changed`.
    if (set_value(entry))
        return 1;
    set->changed++;
    return 0;
}

int set_typ_by_name(const char *caller, skv_par_t *set, cstr name, unsigned typ, unsigned modes) {
    // May run ahead of the checks below, as the lookup answers null for a missing set or name. The
    // chain then picks the message that fits.
    skv_par_entry_t *entry = skv_par_get_entry_ext(set, name, modes);
    if (!set)
        LogPrint(1, "%s: WARNING skv_par NULL ptr\n", caller);
    else if (name.none())
        LogPrint(1, "%s: WARNING set NULL ptr\n", caller);
    else if (!typ)
        LogPrint(1, "%s: WARNING active == 0\n", caller);
    else if (!entry)
        LogPrint(1, "%s: WARNING entry ->%s<- not found\n", caller, name.c_str());
    else
        return skv_par_entry_set_typ_active(entry, typ);
    return 0;
}

} // namespace

skv_par_entry_t *skv_par_get_entry_ext(const skv_par_t *set, cstr name, unsigned modes) {
    if (!set || name.none())
        return nullptr;
    std::string_view wanted = name.view();
    // The first entry with the name decides; later ones are not tried when its modes do not fit.
    // With entry modes 5, asking for 4 finds it (5 & 4 = 4) and asking for 2 gives null. An entry
    // with modes 0 stays hidden even from SKV_PAR_ALL_MODES.
    for (const auto &entry : set->list) {
        if (ktl::equal_ignoring_case(entry->set, wanted))
            return entry->modes & modes ? entry.get() : nullptr;
    }
    return nullptr;
}

skv_par_entry_t *skv_par_get_entry(const skv_par_t *set, cstr name) {
    return set ? skv_par_get_entry_ext(set, name, set->mode_active) : nullptr;
}

// With 0 no entry can be found through skv_par_get_entry() until other modes are set.
void skv_par_set_active_mode(skv_par_t *set, unsigned modes) {
    LogPrint(1, "skv_par_set_active_mode: 0x%08x\n", modes);
    if (set)
        set->mode_active = modes;
}

unsigned skv_par_get_active_mode(const skv_par_t *set) {
    unsigned modes = set ? set->mode_active : 0;
    LogPrint(1, "skv_par_get_active_mode: 0x%08x\n", modes);
    return modes;
}

std::optional<std::string> skv_par_get_par(const skv_par_t *set, cstr name) {
    const skv_par_entry_t *entry = find_or_log(set, name, "skv_par_get_par");
    return entry ? std::optional(entry->par) : std::nullopt;
}

std::unique_ptr<skv_par_entry_t> skv_par_list_remove_setting(skv_par_t *set, cstr name) {
    if (!set || name.none()) {
        LogPrint(1, "skv_par_list_remove_setting: WARNING %s NULL ptr\n", set ? "set" : "skv_par");
        return nullptr;
    }
    // Compares the exact spelling and does not look at modes, unlike the lookups above.
    auto at = std::ranges::find(set->list, name.view(), &skv_par_entry_t::set);
    if (at == set->list.end())
        return nullptr;
    // Moved out before the erase, which would otherwise destroy the entry. The caller owns it now;
    // dropping the result frees it and leaves raw pointers to it dangling.
    std::unique_ptr<skv_par_entry_t> entry = std::move(*at);
    set->list.erase(at);
    return entry;
}

int skv_par_entry_set_par_common(skv_par_entry_t *entry, cstr value, unsigned mode) {
    if (!entry || value.none()) {
        LogPrint(1, "skv_par_entry_set_par_common: NULL pointer\n");
        return 1;
    }
    auto log_set = [&](int dirty) {
        LogPrint(1, "skv_par_entry_set_par_common: set to ->%s:%s<- dirty=%d\n", entry->set.c_str(),
                 value.c_str(), dirty);
    };
    // Bit 8 in `mode` switches the saving and recovering of dependent values off for this call.
    bool with_saved = entry->set_list && !(mode & 8);
    // A profile lock yields to a set_list: with saved values in play, the new text is stored even
    // when `fixed` is set.
    bool locked = entry->fixed && !with_saved;

    entry->changed++;
    // Keeps the number in step with the text: "75" makes r.val 75. Text that is no number leaves
    // the old r.val.
    if (entry->typ_active == SKV_PAR_RANGE && !locked)
        entry->r.val = ktl::read_c_int(value).value_or(entry->r.val);
    // The same text again leaves no dirty bit and does not reach the callback, though the entry's
    // own counter has gone up.
    if (entry->par == value.view()) {
        log_set(0);
        return 0;
    }
    entry->dirty |= SKV_DIRTY_VALUE;
    skv_par_t *set = entry->skv_par;
    if (with_saved) {
        // Has to happen before par changes, because the dependent values still belong to the old
        // value. With set_list "speed+gain", going from "x" to "y" files "speed:3+gain:7" under
        // "x", and then looks for what was filed under "y".
        std::string par_str = skv_par_gen_str_from_set_list(set, entry->set_list);
        LogPrint(1, "skv_par_entry_set_par_common: sichern >%s<>%s<\n", entry->par.c_str(), par_str.c_str());
        skv_par_entry_put_saved_par(entry, entry->par, par_str);
        entry->par = value.view();
        log_set(1);
        for (const skv_par_saved_t &saved : entry->saved_par) {
            if (saved.value != entry->par)
                continue;
            // A copy, since the merge can move saved_par and with it the string that `saved`
            // refers to. The break leaves the loop before the iterator is used again.
            par_str = saved.par_str;
            LogPrint(1, "skv_par_entry_set_par_common: recover >%s<>%s<\n", value.c_str(), par_str.c_str());
            skv_par_merge_par_str(set, par_str); // may change the list of saved values
            break;
        }
    } else if (!locked) {
        entry->par = value.view();
    }
    // Comes after the merge, so the callback finds the recovered dependent values in the set.
    if (set && set->callback)
        set->callback(entry->set, entry->par);
    return 0;
}

int skv_par_entry_set_par(skv_par_entry_t *entry, cstr value) {
    return skv_par_entry_set_par_common(entry, value, 0);
}

int skv_par_entry_set_par_range(skv_par_entry_t *entry, int value) {
    if (!entry || entry->typ_active != SKV_PAR_RANGE) {
        LogPrint(1, "skv_par_entry_set_par_range: ERROR entry not enum\n");
        return 1;
    }
    // Both limits are allowed: with 0 to 100, 100 passes and 101 is refused with 1, leaving the
    // entry as it was.
    if (value < entry->r.min || value > entry->r.max) {
        LogPrint(1, "skv_par_entry_set_par_range:WARNING: min=%i%% max=%i par=%i out of range\n",
                 entry->r.min, entry->r.max, value);
        return 1;
    }
    // Goes on as decimal text; skv_par_entry_set_par_common() reads it back into r.val, so text
    // and number come from one place.
    return skv_par_entry_set_par(entry, std::to_string(value));
}

int skv_par_entry_set_par_enum(skv_par_entry_t *entry, cstr value) {
    if (!entry || entry->typ_active != SKV_PAR_ENUM) {
        LogPrint(1, "skv_par_entry_set_par_enum: ERROR entry not enum\n");
        return entry ? 0 : 1;
    }
    // Values disabled for the operator are accepted here, while skv_par_entry_is_valid_par_set()
    // wants a visible one. Case matters.
    if (!std::ranges::count(entry->e.list, value.view(), &skv_par_enum_t::par)) {
        LogPrint(1, "skv_par_set_par_enum: WARNING Invalid setting value ->%s<-\n", value.c_str());
        return 1;
    }
    return skv_par_entry_set_par(entry, value);
}

int skv_par_entry_set_par_string(skv_par_entry_t *entry, cstr value) {
    return entry && entry->typ_active == SKV_PAR_STRING ? skv_par_entry_set_par(entry, value) : 1;
}

int skv_par_set_par_range_ext(skv_par_t *set, cstr name, int value, unsigned modes) {
    return set_by_name("skv_par_set_par_range_ext", set, name, modes, SKV_PAR_RANGE, "enum",
                       [&](skv_par_entry_t *entry) { return skv_par_entry_set_par_range(entry, value); });
}

int skv_par_set_par_string_ext(skv_par_t *set, cstr name, cstr value, unsigned modes) {
    return set_by_name("skv_par_set_par_string_ext", set, name, modes, SKV_PAR_STRING, "string",
                       [&](skv_par_entry_t *entry) { return skv_par_entry_set_par_string(entry, value); });
}

int skv_par_set_par_enum_ext(skv_par_t *set, cstr name, cstr value, unsigned modes) {
    return set_by_name(
        "skv_par_set_par_enum_ext", set, name, modes, SKV_PAR_ENUM, "enum", [&](skv_par_entry_t *entry) {
            int refused = skv_par_entry_set_par_enum(entry, value);
            if (refused)
                LogPrint(1, "skv_par_set_par_enum_ext: no set ->%s:%s<-\n", name.c_str(), value.c_str());
            return refused;
        });
}

// A null set gives modes 0 and ends in the lookup's null answer, so the result is 1. The string
// and enum forms below do the same.
int skv_par_set_par_range(skv_par_t *set, cstr name, int value) {
    return skv_par_set_par_range_ext(set, name, value, set ? set->mode_active : 0);
}

int skv_par_set_par_string(skv_par_t *set, cstr name, cstr value) {
    return skv_par_set_par_string_ext(set, name, value, set ? set->mode_active : 0);
}

int skv_par_set_par_enum(skv_par_t *set, cstr name, cstr value) {
    return skv_par_set_par_enum_ext(set, name, value, set ? set->mode_active : 0);
}

int skv_par_set_par(skv_par_t *set, cstr name, cstr value) {
    const skv_par_entry_t *entry = find_or_log(set, name, "skv_par_set_par");
    if (!entry || value.none())
        return 1;
    // Returns before the type is looked at, so an equal value leaves both counters and the dirty
    // bits alone.
    if (entry->par == value.view())
        return 0;
    switch (entry->typ_active) {
    case SKV_PAR_ENUM:
        return skv_par_set_par_enum(set, name, value);
    case SKV_PAR_STRING:
        return skv_par_set_par_string(set, name, value);
    case SKV_PAR_RANGE: {
        // Refuses text that is no number here, before the entry is touched.
        std::optional<int> number = ktl::read_c_int(value);
        return number ? skv_par_set_par_range(set, name, *number) : 1;
    }
    default:
        LogPrint(1, "skv_par_set_par: Unknown parameter type\n");
        return 1;
    }
}

int skv_par_entry_is_valid_par_set(const skv_par_entry_t *entry) {
    if (!entry)
        return 0;
    switch (entry->typ_active) {
    case SKV_PAR_ENUM:
        // A value that was allowed when it was set becomes invalid once its list item is hidden or
        // removed.
        if (std::ranges::any_of(entry->e.list, [&](const skv_par_enum_t &allowed) {
                return allowed.visible && allowed.par == entry->par;
            }))
            return 1;
        LogPrint(1, "skv_par_entry_is_valid_par_set:WARNING: not valid enum par ist set\n");
        return 0;
    case SKV_PAR_STRING:
        return 1;
    case SKV_PAR_RANGE:
        // Judges r.val and not the text in par, so whoever moves a limit need not parse anything.
        if (entry->r.val >= entry->r.min && entry->r.val <= entry->r.max)
            return 1;
        LogPrint(1, "skv_par_entry_is_valid_par_set:WARNING: min=%i%% max=%i par=%i out of range\n",
                 entry->r.min, entry->r.max, entry->r.val);
        return 0;
    default:
        return 0;
    }
}

int skv_par_entry_validate(skv_par_entry_t *entry, cstr fallback) {
    // The fallback is written without a test against limits or list, so the caller answers for it.
    if (!skv_par_entry_is_valid_par_set(entry))
        skv_par_entry_set_par(entry, fallback);
    return 0;
}

int skv_par_set_set_list(skv_par_t *set, cstr name, cstr list) {
    skv_par_entry_t *entry = find_or_log(set, name, "skv_par_set_set_list");
    if (!entry)
        return 1;
    // With a list in place, later changes of this setting take the save and recover path in
    // skv_par_entry_set_par_common().
    entry->set_list = list.optional();
    return 0;
}

int skv_par_entry_put_saved_par(skv_par_entry_t *entry, cstr value, cstr par_str) {
    if (!entry) {
        LogPrint(1, "skv_par_entry_put_saved_par: ERROR skv_par_entry NULL ptr\n");
        return 1;
    }
    if (value.none() || par_str.none()) {
        LogPrint(1, "skv_par_entry_put_saved_par: ERROR %s %s\n", value.c_str(), par_str.c_str());
        return 1;
    }
    // Keeps one record for a value: saving again under it replaces the text instead of adding a
    // second record.
    for (skv_par_saved_t &saved : entry->saved_par) {
        if (saved.value == value.view()) {
            saved.par_str = par_str.view();
            return 0;
        }
    }
    entry->saved_par.push_back({value.str(), par_str.str()});
    return 0;
}

std::string skv_par_gen_str_from_set_list(const skv_par_t *set, cstr list) {
    std::string str;
    for (const std::string &name : min_lex_split_str_by_sep(list, '+')) {
        // Walks the list directly, so settings outside the active modes are included. The result
        // follows the order of `list`, and a name the set lacks adds nothing.
        for (const auto &entry : set->list) {
            if (entry->set == name)
                skv_par_str_append(str, entry->set, entry->par);
        }
    }
    return str;
}

int skv_par_entry_set_typ_active(skv_par_entry_t *entry, unsigned typ) {
    if (!entry)
        return 0;
    // The wanted type has to be among the declared ones; with typ 3, 1 and 2 pass and 4 is
    // refused.
    if (!(unsigned(entry->typ) & typ)) {
        LogPrint(1, "skv_par_set_typ_active_ext: WARNING active typ 0x%08x not match\n", typ);
        return 0;
    }
    if (unsigned(entry->typ_active) == typ)
        return 0;
    // The text in force changes along with the type, hence both bits.
    entry->dirty |= SKV_DIRTY_TYPE | SKV_DIRTY_VALUE;
    entry->typ_active = int(typ);
    // Swaps the two kept texts: with "50" in force as a range and "auto" in par_enum, switching to
    // enum puts "50" into par_range and "auto" into par. Without this a range would inherit an
    // enum word.
    if (typ == SKV_PAR_RANGE) {
        entry->par_enum = entry->par;
        entry->par = entry->par_range;
    } else if (typ == SKV_PAR_ENUM) {
        entry->par_range = entry->par;
        entry->par = entry->par_enum;
    }
    return 1;
}

int skv_par_set_typ_active_ext(skv_par_t *set, cstr name, unsigned typ, unsigned modes) {
    return set_typ_by_name("skv_par_set_typ_active_ext", set, name, typ, modes);
}

int skv_par_set_typ_active(skv_par_t *set, cstr name, unsigned typ) {
    return set_typ_by_name("skv_par_set_typ_active", set, name, typ, set ? set->mode_active : 0);
}

int skv_par_entry_set_visible(skv_par_entry_t *entry, int visible) {
    if (!entry)
        return 1;
    // Marks real changes only, so repeating a state causes no work for the next update.
    if (entry->visible != visible)
        entry->dirty |= SKV_DIRTY_VISIBLE;
    entry->visible = visible;
    return 0;
}

int skv_par_set_visible(skv_par_t *set, cstr name, int visible) {
    return skv_par_entry_set_visible(find_or_log(set, name, "skv_par_set_visible"), visible);
}

int skv_par_entry_check_sensitive(const skv_par_entry_t *entry, unsigned mask) {
    // Locks named in `mask` are overlooked. With fixed 3, mask 1 leaves bit 2 and gives 0; mask 3
    // leaves none and gives 1 for a visible entry.
    return entry && entry->visible && !(entry->fixed & ~mask);
}
