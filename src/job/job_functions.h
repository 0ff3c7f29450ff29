// The functions that an operator writes for a job, and the file "functions" that holds them.
#pragma once

#include "img-name/index/index_list.h"

#include <optional>

// Of each only id, prompt, help, init, body, call_typ, locked and wise count. With INDEX_CALL_KOMPLETTE the
// body is an index string, with INDEX_CALL_NONE script code.
using job_functions_t = std::vector<index_list_entry_t>;

// From the file `name` in `dir`: "functions", or an exported ".ktl-function". A missing file has none. None,
// and the operator is told, when any of it cannot be read.
std::optional<job_functions_t> job_functions_read(cstr dir, cstr name = "functions");
// 0; or 1, which the operator is told, and the old file stays.
[[nodiscard]] int job_functions_write(const job_functions_t &functions, cstr dir);

// Appends them as the generator and the editors of index strings need them.
void job_functions_append(const job_functions_t &functions, index_list_t &list);

// What a function is for.
enum : int {
    FUNCTION_KIND_STANDARD = 0, // index strings call it; the others are offered as choices
    FUNCTION_KIND_NUMBERING_ORDER = 1,
    FUNCTION_KIND_META_DATA = 2,
    FUNCTION_KIND_TIFF_META_DATA = 3,
    FUNCTION_KIND_TESSERACT = 4,
    FUNCTION_KIND_TESSERACT_MPAGE = 5
};
inline constexpr index_wise_t FUNCTION_WISE_NEW = 0x219070;     // the contents of files, not their names
inline constexpr index_wise_t FUNCTION_WISE_FILE_NAMES = 0x80a; // of images, trace logs and text files

int job_function_kind(index_wise_t wise);
// The usage bits of a function that becomes one of this kind.
index_wise_t job_function_wise_as(index_wise_t wise, int kind);
// An entry needs one of these bits to be used in the function's body.
index_wise_t job_function_body_wise(index_wise_t wise);
