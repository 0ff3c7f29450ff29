#pragma once

namespace ktl {

// Enters the element "settings" into the element table.
void register_settings();

} // namespace ktl
