// The jobs that whoever works here had last. Accounts may share the settings, and people an account, so each
// of them has a file of his own.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>

namespace ktl {

inline constexpr char last_opened[] = "LastJob", last_made_quickly[] = "LastJobQuick";

// Its job file. None when there never was one, empty when it was finalized or deleted since.
std::optional<std::string> last_job(cstr kind);
void set_last_job(cstr kind, cstr job_file);

} // namespace ktl
