#pragma once

namespace ktl {

// The script element "job", and what the job window's own forms are built of.
void register_jobs();

} // namespace ktl
