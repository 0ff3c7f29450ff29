// The index strings of a job beside the names of its output files: their folder, the trace log that lists
// them, and a text file for each page. They are stored only in "index-strings", as the functions made of
// them.
#pragma once

#include "cfg/ktl_cfg.h"
#include "img-name/index/index_list.h"

inline constexpr char INDEX_STRINGS_GROUP[] = "IndexStrings.Default";
inline constexpr char DEFAULT_OUTPUT_PATH[] = "%s(finalize_path)/%s(job_name)";
inline constexpr char DEFAULT_PAGE_ENTRY[] = "%s(job_name)-%04d(page_number).%s(image_ext)";

struct trace_log_t {
    bool on = false;
    int schema = 1;       // an entry for every so many images, 1 to 1000
    int entry_schema = 0; // entry prefix and postfix around every so many entries, 0 (never) to 1000
    std::string path = DEFAULT_OUTPUT_PATH;
    std::string file = "%s(job_name).idx";
    std::string prefix, entry_prefix, entry = DEFAULT_PAGE_ENTRY, entry_postfix, postfix;

    bool operator==(const trace_log_t &) const = default;
};

struct text_files_t {
    bool on = false;
    std::string path = DEFAULT_OUTPUT_PATH;
    std::string file = "%s(job_name)-%04d(page_number).txt";
    std::string entry = DEFAULT_PAGE_ENTRY;
};

// What "index-strings" holds, and the defaults for the rest.
std::string job_read_image_path(ktl_cfg_t &index_strings);
trace_log_t tvk_trace_log_read_index_strings(ktl_cfg_t &index_strings);
text_files_t job_read_text_files(ktl_cfg_t &index_strings);

// Append their functions and variables. An empty string gives no function, and none is called; only the image
// path, without which nothing can be finalized, then falls back to its default.
void tvk_trace_log_get_function_list(const trace_log_t &trace_log, index_list_t &list);
void job_paths_get_function_list(const text_files_t &text_files, cstr image_path, index_list_t &list);

// Appends an integer variable that the script declares with this value.
void job_append_constant(index_list_t &list, cstr name, int value);
