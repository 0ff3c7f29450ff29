/*
 * Reads and writes configuration files that other programs may change at the same moment. A write
 * opens the file without a lock to see whether there is anything to do, then opens it again under
 * the lock and repeats the change on what it finds. Form values are merged with the file in that
 * repeated step.
 */
#include "common/shared_files.h"

#include "base/core/log.h"

#include <chrono>
#include <thread>

namespace ktl {

namespace {

constexpr int lock_mode = 255;

// Others hold these locks for one write. One that lasts belongs to a dialog, and nobody waits for that.
template <typename Attempt>
void retry_for_a_moment(Attempt still_locked) {
    // At most 200 attempts with 10 ms between them, so about two seconds; after that the caller
    // keeps the last failed result.
    for (int tries = 0; tries < 200 && still_locked(); tries++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void add_values(const ktl_cfg_item_t &group, const std::string &prefix, shared_values &values) {
    for (const auto &item : group.items)
        if (item->deleted)
            continue;
        else if (item->typ == KTL_CFG_TYP_GROUP)
            add_values(*item, prefix + item->id + '.', values);
        else if (std::holds_alternative<std::string>(item->data)
                 || std::holds_alternative<std::int64_t>(item->data))
            values[prefix + item->id] = item->data;
}

} // namespace

std::unique_ptr<tvk_lock_t> wait_for_lock(cstr file) {
    std::unique_ptr<tvk_lock_t> lock;
    retry_for_a_moment([&] {
        lock = tvk_lock_file(file, lock_mode);
        return lock->error == LOCK_ERR_LOCKED;
    });
    return lock;
}

int update_shared_cfg(const std::function<std::shared_ptr<ktl_cfg_t>(int mode)> &open) {
    std::shared_ptr<ktl_cfg_t> cfg = open(0);
    if (!cfg->error && !ktl_cfg_changed(*cfg))
        return CFG_ERR_NONE;
    if (!cfg->error)
        retry_for_a_moment([&] {
            // The file may have changed since the first look, so the change is made anew on what
            // the lock now protects.
            cfg = open(lock_mode);
            return cfg->error == CFG_ERR_LOCKED;
        });
    int error = cfg->error;
    if (!error && ktl_cfg_changed(*cfg))
        error = ktl_cfg_write(cfg.get());
    if (error)
        LogPrint(1, "update_shared_cfg: ERROR %d >%s<\n", error, cfg->cfg->cfg.c_str());
    return error;
}

shared_values read_shared_values(const ktl_cfg_t &cfg) {
    shared_values values;
    add_values(cfg.item, "", values);
    return values;
}

// A conflict also returns 0, so the caller must look at `theirs` as well.
int change_shared_values(cstr file, shared_values &shown, const shared_values &typed,
                         std::vector<std::string> &theirs) {
    shared_values changed;
    const int error = update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, mode);
        // This function can run many times; only the conflicts of its last run count.
        changed.clear();
        if (cfg->error)
            return cfg;
        const shared_values now = read_shared_values(*cfg);
        shared_values merged = typed;
        for (auto &[key, value] : merged)
            if (auto stored = now.find(key); stored != now.end()) {
                value = stored->second;
                // With 5 shown, 7 typed and 6 now in the file, the 6 stays and counts as a
                // conflict.
                if (!change_shown(value, shown[key], typed.at(key)))
                    changed[key] = value;
            }
        for (const auto &[key, value] : merged)
            if (changed.empty())
                ktl_cfg_id_set(
                    &cfg->item, key,
                    std::holds_alternative<std::string>(value) ? KTL_CFG_TYP_STRING : KTL_CFG_TYP_INT, value);
        return cfg;
    });
    // The 6 now counts as shown, so typing 7 again is accepted unless the file has changed once
    // more.
    for (const auto &[key, value] : changed) {
        shown[key] = value;
        const auto *text = std::get_if<std::string>(&value);
        theirs.push_back(text ? *text : std::to_string(std::get<std::int64_t>(value)));
    }
    return error;
}

} // namespace ktl
