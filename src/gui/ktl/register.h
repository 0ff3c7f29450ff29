#pragma once

namespace ktl {

// Enters the element "ktl" into the element table, and registers every folder that the main window is made
// of.
void register_ktl();

} // namespace ktl
