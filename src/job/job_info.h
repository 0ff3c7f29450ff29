// The one-line comment in the "job" file of a job or template.
#pragma once

#include "cfg/ktl_cfg.h"
#include "common/cfg_keys.h"

namespace ktl {

// A shipped template's comment is a text of the catalogue. It stays one until the operator changes it;
// then it has to go, since an item of that type takes no string.
inline void set_job_info(ktl_cfg_handle_t root, cstr info) {
    constexpr const char *key = cfg_key::job_info;
    if (ktl_cfg_id_get_lingo(root, key)) {
        if (ktl_cfg_id_get_str(root, key, "") == info.view())
            return;
        ktl_cfg_delete_item_by_id(root, key);
    }
    ktl_cfg_id_set_str(root, key, info);
}

} // namespace ktl
