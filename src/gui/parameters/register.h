#pragma once

namespace ktl {

// Enters the elements "set", "setbox", "parbox", "barbox" and "barbox_box" into the element table.
void register_parameters();

} // namespace ktl
