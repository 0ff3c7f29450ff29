// Masks: the areas drawn on a page, kept under a name among the files of a job.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>

// Whose masks: those of the main window, or of the scan tool.
enum : unsigned { TOOL_MASK_KTL = 1, TOOL_MASK_SCAN_TOOL = 2 };

// 0; 1 without a job, name or text, and when the file cannot be written.
[[nodiscard]] int tool_misc_save_mask(cstr capture, cstr name, cstr text, unsigned app);
// Nothing when there is no such mask.
std::optional<std::string> tool_misc_load_mask(cstr capture, cstr name, unsigned app);
