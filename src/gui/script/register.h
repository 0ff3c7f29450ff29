#pragma once

namespace ktl {

// Enters the plain elements into the element table: windows, boxes, menus, toolbars, buttons and selectors.
void register_script();

} // namespace ktl
