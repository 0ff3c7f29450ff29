// What the scan programs hand to the elements of their scripts. For the GTK thread only.
//
// A slot other than these three takes nothing and holds nothing.
#pragma once

#include "base/core/cstr.h"

#include <memory>
#include <optional>
#include <string>

struct skv_par_t;

enum : int { SCRIPT_SLOT_KTL = 0, SCRIPT_SLOT_PAD = 1, SCRIPT_SLOT_TOOL = 2 };

// The settings of the connected scanner; null for none.
void script_module_set_skv_par(std::shared_ptr<skv_par_t> skv_par, int slot);
std::shared_ptr<skv_par_t> script_module_get_skv_par(int slot);

// Where the open job captures to. All slots share one path.
void script_module_set_job_capture_path(cstr path, int slot);
std::optional<std::string> script_module_get_job_capture_path(int slot);
