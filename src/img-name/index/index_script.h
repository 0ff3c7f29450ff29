// Turns a job's complete index list into its numbering script.
#pragma once

#include "img-name/index/index_list.h"

// Writes the script `script` and the file "used-var", which names what the index strings refer to, into the
// folder `path`. 0; or 1, which the operator is told, and the file that could not be written is the old one.
[[nodiscard]] int index_build_name_script(index_list_t list, cstr path, cstr script);

// The code of all entries: their init sections, the last one's first, then their functions. An index string
// that is empty or faulty gets no function. Marks the entries that index strings name, and appends the parts
// of all strings to `used`.
std::string tvk_index_gen_functions(index_list_t &list, std::vector<index_list_entry_t> &used);
// The section that stands before that code and declares the marked variables.
std::string tvk_index_gen_init_section(const index_list_t &list);

// The declarations and the statements that work out the page numbers of a built-in order, such as
// "__numbering_order_normal__". A line feed for any other name.
std::string image_name_numbering_order_get_fixed(cstr order);
std::string image_name_numbering_order_get_function(cstr order);

namespace ktl {

// Script code that more may follow: a comment in an unfinished last line would swallow it.
std::string closed_code(cstr code);

} // namespace ktl
