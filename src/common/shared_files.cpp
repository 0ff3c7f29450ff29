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
    for (int tries = 0; tries < 200 && still_locked(); tries++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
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

shared_texts read_shared_texts(ktl_cfg_t &cfg, cstr group) {
    shared_texts texts;
    ktl_cfg_var_foreach(&cfg.item, group, [&](ktl_cfg_handle_t item) {
        if (const auto *text = std::get_if<std::string>(&item->data))
            texts[item->id] = *text;
    });
    return texts;
}

int change_shared_texts(cstr file, cstr group, shared_texts &shown, const shared_texts &typed,
                        std::vector<std::string> &theirs) {
    shared_texts changed;
    const int error = update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, mode);
        changed.clear();
        if (cfg->error)
            return cfg;
        shared_texts now = read_shared_texts(*cfg, group);
        shared_texts merged = now;
        for (const auto &[key, text] : typed)
            if (!now.contains(key))
                merged[key] = text;
            else if (!change_shown(merged[key], shown[key], text))
                changed[key] = now[key];
        for (const auto &[key, text] : merged)
            if (changed.empty())
                ktl_cfg_id_set_str(&cfg->item, group.none() ? key : group.str() + "." + key, text);
        return cfg;
    });
    for (const auto &[key, text] : changed) {
        shown[key] = text;
        theirs.push_back(text);
    }
    return error;
}

} // namespace ktl
