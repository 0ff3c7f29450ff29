/*
 * Keeps a person's last jobs as entries of one small file, which reading and writing both reach
 * through own_file.
 */
#include "common/last_job.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg.h"
#include "common/ktl_env.h"
#include "common/modes.h"

namespace ktl {

namespace {

// Stays open: for this program it also holds what could not be written.
ktl_cfg_t &own_file() {
    // The reference handed out holds until a call finds another person logged in and opens that
    // one's file instead.
    static std::shared_ptr<ktl_cfg_t> cfg;
    // The account press with nobody logged in gives last-job-press-None.
    const std::string person = escape_value(user_name() + '-' + modes_get_user(), "/"),
                      file = gen_path({KTL_ENV->path_user_cfg, "last-job-" + person});
    if (!cfg || cfg->cfg->cfg != file)
        cfg = ktl_cfg_new(file, 0);
    return *cfg;
}

} // namespace

std::optional<std::string> last_job(cstr kind) {
    ktl_cfg_t &own = own_file();
    // Asked first, because the default of the read below would look the same as an entry that was
    // emptied.
    if (!ktl_cfg_search_item(&own.item, kind))
        return std::nullopt;
    return ktl_cfg_id_get_str(&own.item, kind, "");
}

void set_last_job(cstr kind, cstr job_file) {
    ktl_cfg_t &own = own_file();
    if (ktl_cfg_id_set_str(&own.item, kind, job_file) != 0 || ktl_cfg_write(&own) != 0)
        LogPrint(1, "set_last_job: ERROR write >%s<\n", own.cfg->cfg.c_str());
}

} // namespace ktl
