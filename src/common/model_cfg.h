// Switches that depend on the model of the connected scanner.
#pragma once

#include "base/core/cstr.h"

#include <atomic>

struct model_cfg_t {
    std::atomic<int> refresh_scanner_viewer = 1; // the scanner's own viewer shows each scan
};
extern model_cfg_t model_cfg;

// Takes them from a model's file; none stands for the defaults. A file that cannot be read changes nothing.
void model_cfg_read_file(cstr path);
