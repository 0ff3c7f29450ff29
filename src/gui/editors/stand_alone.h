// What the entries of this folder need around them.
#pragma once

#include "common/ktl_env.h"

namespace ktl::editors {

// While it lives there are GTK, the script elements of the earlier folders and an environment. What the
// program had before, it keeps.
class stand_alone {
public:
    stand_alone(int &argc, char **&argv, cstr log_id, cstr cfg_id);
    ~stand_alone();

private:
    std::unique_ptr<ktl_env_t> own_env_;
};

} // namespace ktl::editors
