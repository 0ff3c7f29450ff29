#include "test-env/environment.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_home.h"
#include "common/ktl_read_env.h"

#include <cstdlib>

namespace ktl::test {

environment::environment() {
    for (const char *name : {"KTL_HOME", "KTL_ROOT", "KTL_DATA", "KTL_CFG"})
        ::unsetenv(name);
    ktl_home_free();
    ktl_set_exe_path(KTL_ROOT_DIR);
    env_ = ktl_read_env("test", nullptr, false, false);
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    lingo_de_init(); // the built-in texts, whether or not the catalogues have been built
}

environment::~environment() {
    ktl_env_free(std::move(env_));
    ktl_home_free();
    ::unsetenv("TMP"); // it named a folder of this home
    ui_port = old_port_;
    std::destroy_at(&global_prop);
    std::construct_at(&global_prop);
    global_flags.flags = 0;
}

} // namespace ktl::test
