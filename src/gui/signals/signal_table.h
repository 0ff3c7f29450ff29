// The built-in rows, for this folder, which may change their `active`.
#pragma once

#include "gui/signals/signal_properties.h"

namespace ktl {

std::span<script_signal_properties_t> signal_table();

} // namespace ktl
