// The compiler of the numbering language: one pass from the text to the program, ended by the first error.
//
//   init { persistent int count = 1; string title; prototype string name(); }
//   function name { return msprintf("%s-%04d", title, count); }
//   exec { if count > 1 image_name = name(); switch side { case 0: count = 1; break; default: ; } }
//
// Functions have no parameters and no variables of their own, and there are no loops.
#pragma once

#include "base/text/tvk_lex_buf.h"
#include "img-name/name.h"

// Enters the text's symbols and gives the script its program: 0. Else it has none and the error printer was
// told why: 10, which is also left in `error`, or 22 for a function that is called and never defined.
int name_compile(name_t &name, std::shared_ptr<tvk_lex_buf_t> input);
