// Brings a translation source up to date with the programs, scripts and data files that use its texts.
#pragma once

#include "base/core/cstr.h"

#include <span>
#include <string>

// Marks the items that the files use, with their places, adds those that are new and writes the source back;
// one that does not exist is begun. In a folder only files with the names of C and C++ sources, scripts,
// hotkey, index and definition files are read. Prints what it finds, also the calls whose texts are no
// literals.
//
// 0; 1 when the source or a file cannot be read, which leaves the source alone, when it cannot be written, or
// when a folder had to be skipped.
[[nodiscard]] int lingo_check(cstr source_file, std::span<const std::string> paths);
