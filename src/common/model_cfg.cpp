/*
 * Fills the global model_cfg from a model's file; when the file lacks the entry the switch is on,
 * as it is for a path of none.
 */
#include "common/model_cfg.h"

#include "base/core/log.h"
#include "cfg/ktl_cfg.h"

model_cfg_t model_cfg;

void model_cfg_read_file(cstr path) {
    if (path.none()) {
        model_cfg.refresh_scanner_viewer = 1;
    } else if (std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path)) {
        int refresh = ktl_cfg_id_get_enabled(&cfg->item, "model-cfg.refresh-scanner-viewer", 1);
        model_cfg.refresh_scanner_viewer = refresh;
        LogPrint(1, "model_cfg: refresh-scanner-viewer %d\n", refresh);
    }
}
