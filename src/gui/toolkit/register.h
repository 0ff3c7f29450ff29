#pragma once

namespace ktl {

// Lets code without windows show messages, ask questions, choose a file, take the colour of a button and make
// the remote-control server (common/ui_port.h). After GTK is started, before the environment is read.
void register_toolkit();

} // namespace ktl
