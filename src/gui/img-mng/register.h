#pragma once

namespace ktl {

// Enters the elements "img_mng" and "scan_thread" into the element table.
void register_img_mng();

} // namespace ktl
