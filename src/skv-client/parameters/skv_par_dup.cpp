/*
 * Makes deep copies of parameter sets and folds one set into another. New entries come from
 * skv_par_dup_entry, which points them to their new owner and clears the marks of use.
 */
#include "skv-client/parameters/skv_par.h"

#include <algorithm>

namespace {

// Names are compared exactly, so "Gray" and "gray" stay two rows. A name with modes 1 here and 2
// there ends up with 3.
void merge_enums(std::vector<skv_par_enum_t> &dst, const std::vector<skv_par_enum_t> &src) {
    for (const skv_par_enum_t &allowed : src) {
        auto same = std::ranges::find(dst, allowed.par, &skv_par_enum_t::par);
        if (same != dst.end())
            same->modes |= allowed.modes;
        else
            dst.push_back(allowed);
    }
}

} // namespace

std::shared_ptr<skv_par_t> skv_par_dup(const skv_par_t *set) {
    if (!set)
        return nullptr;
    auto copy = std::make_shared<skv_par_t>();
    copy->modes = set->modes;
    copy->mode_active = set->mode_active;
    copy->check_par = set->check_par;
    copy->host = set->host;
    copy->proxy = set->proxy;
    copy->par_check_file = set->par_check_file;
    copy->home = set->home;
    // Shares the compiled program instead of copying it. The session in skv is not taken over.
    copy->par_check = set->par_check;
    copy->list.reserve(set->list.size());
    for (const auto &entry : set->list)
        copy->list.push_back(skv_par_dup_entry(copy.get(), *entry));
    return copy;
}

std::unique_ptr<skv_par_entry_t> skv_par_dup_entry(skv_par_t *owner, const skv_par_entry_t &entry) {
    auto copy = std::make_unique<skv_par_entry_t>(entry);
    copy->skv_par = owner;
    // Belong to the original's use:
    copy->used = 0;
    copy->fixed = 0;
    copy->implemented = 0;
    return copy;
}

// A setting that dst already has keeps its value; only its modes and allowed values grow.
int skv_par_merge(skv_par_t *dst, const skv_par_t *src) {
    for (const auto &entry : src->list) {
        if (skv_par_entry_t *same = skv_par_get_entry(dst, entry->set)) {
            same->modes |= entry->modes;
            merge_enums(same->e.list, entry->e.list);
        } else {
            dst->list.push_back(skv_par_dup_entry(dst, *entry));
        }
    }
    return 0;
}
