// What a library wants of a job, as plain records, and the numbering script that follows from them.
//
// A definition is a folder, the same for a template and a job. Read from it are "job-index-script",
// "page-index-script", "functions", "image-names", "image-names-parameter", "image-formats/", "ktl-finalize"
// and "index-strings"; generated are "index-strings", "num-script" and "used-var". A missing file counts as
// empty. Every call that gives a code gives 0, or 1 after it has told the operator.
#pragma once

#include "job/image_formats.h"
#include "job/index_variables.h"
#include "job/job_functions.h"
#include "job/job_strings.h"

inline constexpr char NUMBERING_ORDER_NORMAL[] = "__numbering_order_normal__";

struct job_definition_t {
    index_variables_t job_index, page_index;
    job_functions_t functions;
    image_formats_t formats = tvk_image_files_builtin();
    std::string image_path = DEFAULT_OUTPUT_PATH;
    std::string numbering_order = NUMBERING_ORDER_NORMAL; // an id of tvk_job_numbering_orders
    trace_log_t trace_log;
    text_files_t text_files;
    std::string finalize_batch; // a shell script that finalize runs for each page
};

// None, and the operator is told, when a file is damaged: saving the rest would lose what it holds.
std::optional<job_definition_t> job_definition_read(cstr dir);

// Every variable and function that the job's index strings can name or its choices offer.
index_list_t tvk_job_get_index_list(const job_definition_t &job);

struct numbering_order_t {
    std::string id, name, help; // the last two translated
};
// The built-in orders, then the functions of the list that are one.
std::vector<numbering_order_t> tvk_job_numbering_orders(const index_list_t &list);

// Stores the records in "image-names", "ktl-finalize" and "index-strings". The forms and the functions have
// writers of their own.
[[nodiscard]] int tvk_job_write_indexe(const job_definition_t &job, cstr dir);
// The same, then "num-script" and "used-var".
[[nodiscard]] int tvk_job_build_name_script(const job_definition_t &job, cstr dir);

// Makes the three generated files of a folder from its other ones, which it leaves alone.
[[nodiscard]] int job_definition_generate(cstr dir);
// Whether the script in the folder makes the files of all formats that are on, also of those missing here.
bool job_script_has_all_formats(cstr dir);

// What the compiler objects to in the job's script, a line each; empty when nothing. Writes no file.
std::string job_definition_check(const job_definition_t &job);
// The same for the definition in `dir` when its variables or functions change from `before` to `after`. A
// script that was faulty before may be changed at will, or it could not be mended step by step.
using job_entries_member = std::vector<index_list_entry_t> job_definition_t::*;
std::string job_definition_check_change(cstr dir, job_entries_member part,
                                        std::vector<index_list_entry_t> before,
                                        std::vector<index_list_entry_t> after);
