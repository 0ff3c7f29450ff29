// Writes translation sources (".lingo-src"); base/formats/lingo_source.h reads them.
#pragma once

#include "lingo/texts.h"

struct lingo_write_options {
    bool only_used = false;
    // For a source under version control: a line for each text, and nothing that changes by itself (times,
    // places of use) or that the next check sets anyway.
    bool compact = false;
    std::optional<lingo_pair> selected; // only these two languages, marked for editing
};

// Replaces the file as a whole and keeps the old one as "PATH-DATE.bak". Sets the source's mtime and trims
// its entries. 0; -1 when nothing can be created there; 1 when writing or the backup fails. After a failure,
// which is printed, the file is as it was.
[[nodiscard]] int lingo_write_file(cstr path, lingo_source_t &source,
                                   const lingo_write_options &options = {});
