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

} // namespace ktl
