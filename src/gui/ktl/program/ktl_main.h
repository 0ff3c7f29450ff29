// The main program between its environment's start and end.
#pragma once

#include "gui/ktl/program/command_line.h"

#include <functional>

// Opens the main window and the first job, calls `main_loop` with the function that ends it without a
// question, and afterwards closes what is still open.
void ktl_main(const ktl::start_choices &choices,
              const std::function<void(const std::function<void()> &leave)> &main_loop);
