// Lets a program go on when its screen has gone, so that it can save what is open.
//
// At a logout the X server often ends first. Xlib would then end the program on the spot.
#pragma once

namespace ktl {

// With the display open. `lost` is called in the middle of a call to Xlib.
void survive_display(void (*lost)());

} // namespace ktl
