// The elements "cfg_box", "cfg_entry" and their kin.
#pragma once

namespace ktl {

void register_fields();

} // namespace ktl
