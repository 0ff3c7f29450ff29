// The names that the values of old job and template files refer to.
#pragma once

#include "cfg/ktl_sym.h"

// Adds those that the file does not have itself, in memory only.
void convert_add_symbols(ktl_sym_t &old);
