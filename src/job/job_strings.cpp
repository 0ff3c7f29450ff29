/*
 * Converts a job's output strings between plain records and the functions and variables of its
 * index script. The tables pair each stored name with a member of a record, and both directions
 * walk the same table: read_strings fills the record from the stored bodies, append_strings makes
 * entries from it. Switches and counts travel beside them as integer constants. Reading falls back
 * to what the record already holds, so a record must carry its defaults before it is filled.
 */
#include "job/job_strings.h"

#include "base/core/numbers.h"
#include "cfg/ktl_cfg_tools.h"
#include "img-name/index/index_string.h"

#include <algorithm>

namespace {

// The string "text_path" is the function __func_text_path__, which sets the variable __var_text_path__.
template <typename Record>
struct stored_string {
    const char *stem;
    // A pointer to member, so one table serves to read into a record and to write from it.
    std::string Record::*text;
    // Folders and file names take the PATH kind, the other strings the plain one.
    int call_typ;

    std::string function() const { return std::string("__func_") + stem + "__"; }
    std::string variable() const { return std::string("__var_") + stem + "__"; }
};

constexpr stored_string<trace_log_t> trace_log_strings[] = {
    {"trace_log_path", &trace_log_t::path, INDEX_CALL_SPRINTF_PATH},
    {"trace_log_file", &trace_log_t::file, INDEX_CALL_SPRINTF_PATH},
    {"trace_log_prefix", &trace_log_t::prefix, INDEX_CALL_SPRINTF},
    {"trace_log_entry_prefix", &trace_log_t::entry_prefix, INDEX_CALL_SPRINTF},
    {"trace_log_entry", &trace_log_t::entry, INDEX_CALL_SPRINTF},
    {"trace_log_entry_postfix", &trace_log_t::entry_postfix, INDEX_CALL_SPRINTF},
    {"trace_log_postfix", &trace_log_t::postfix, INDEX_CALL_SPRINTF}};

constexpr stored_string<text_files_t> text_file_strings[] = {
    {"text_path", &text_files_t::path, INDEX_CALL_SPRINTF_PATH},
    {"text_file", &text_files_t::file, INDEX_CALL_SPRINTF_PATH},
    {"text_entry", &text_files_t::entry, INDEX_CALL_SPRINTF}};

// The default is for a key that is missing. One without a text was emptied.
std::string read_key(ktl_cfg_t &cfg, cstr id, cstr key, cstr otherwise) {
    ktl_cfg_handle_t item =
        ktl_cfg_search_item(&cfg.item, ktl_cfg_build_name({INDEX_STRINGS_GROUP, id, key}));
    // get_if gives null for data of another type too, so such an item also counts as emptied.
    const auto *text = item ? std::get_if<std::string>(&item->data) : nullptr;
    return text ? *text : item ? "" : otherwise.str();
}

// A missing constant and one that is no number both give 0; the caller's range decides what
// becomes of that.
int read_constant(ktl_cfg_t &cfg, cstr name) {
    return ktl::read_c_int(read_key(cfg, name, "def", "0"), 10).value_or(0);
}

void read_strings(ktl_cfg_t &cfg, const auto &strings, auto &record) {
    for (const auto &string : strings)
        record.*string.text = read_key(cfg, string.function(), "body", record.*string.text);
}

void append_strings(index_list_t &list, const auto &strings, const auto &record) {
    for (const auto &string : strings)
        tvk_index_entry_gen_entry(list, record.*string.text, string.call_typ, string.function(),
                                  string.variable());
}

} // namespace

void job_append_constant(index_list_t &list, cstr name, int value) {
    tvk_index_list_append(list, {.typ = INDEX_TYP_BUILTIN,
                                 .data_typ = INDEX_DATA_INT,
                                 .declare = 1,
                                 .var = name.str(),
                                 .def = std::to_string(value)});
}

// Only a missing key gives the default here. An emptied path comes back empty, and
// job_paths_get_function_list then puts the default in.
std::string job_read_image_path(ktl_cfg_t &index_strings) {
    return read_key(index_strings, "__func_image_path__", "body", DEFAULT_OUTPUT_PATH);
}

// The clamp turns the 0 of a missing schema into 1, the same as the default of the record, and
// 5000 into 1000. The entry schema may stay 0, which means never.
trace_log_t tvk_trace_log_read_index_strings(ktl_cfg_t &index_strings) {
    trace_log_t trace_log{
        .on = read_constant(index_strings, "__var_trace_log_on__") != 0,
        .schema = std::clamp(read_constant(index_strings, "__var_trace_log_schema__"), 1, 1000),
        .entry_schema = std::clamp(read_constant(index_strings, "__var_trace_log_entry_schema__"), 0, 1000)};
    // The members not named above hold their defaults by now, and these are the fallbacks for the
    // strings.
    read_strings(index_strings, trace_log_strings, trace_log);
    return trace_log;
}

text_files_t job_read_text_files(ktl_cfg_t &index_strings) {
    text_files_t text_files{.on = read_constant(index_strings, "__var_text_file_on__") != 0};
    read_strings(index_strings, text_file_strings, text_files);
    return text_files;
}

void tvk_trace_log_get_function_list(const trace_log_t &trace_log, index_list_t &list) {
    append_strings(list, trace_log_strings, trace_log);
    job_append_constant(list, "__var_trace_log_on__", trace_log.on);
    job_append_constant(list, "__var_trace_log_schema__", trace_log.schema);
    job_append_constant(list, "__var_trace_log_entry_schema__", trace_log.entry_schema);

    // The functions are called for the variables they set, so the calls have to stand before the
    // sprintf that reads these. With the path /out/A and the file A.idx the result is
    // /out/A/A.idx. A string that does not compile has no function to call, so its line is left
    // out.
    std::string body;
    if (ktl::index_string_compiles(trace_log.file))
        body += " __func_trace_log_file__();\n";
    if (ktl::index_string_compiles(trace_log.path))
        body += " __func_trace_log_path__();\n";
    body +=
        "  sprintf(__var_trace_log_full_path__, \"%s/%s\",  __var_trace_log_path__ , __var_trace_log_file__ );\n"
        "  return(__var_trace_log_full_path__);\n";
    tvk_index_list_append(list, {.typ = INDEX_TYP_BUILTIN,
                                 .data_typ = INDEX_DATA_STRING_FUNC,
                                 .id = "__func_trace_log_full_path__",
                                 .body = body});
}

void job_paths_get_function_list(const text_files_t &text_files, cstr image_path, index_list_t &list) {
    append_strings(list, text_file_strings, text_files);
    // The variable is plain image_path, not the __var_ form that stored_string builds, so this
    // entry cannot come from the table.
    tvk_index_entry_gen_entry(list, image_path.empty() ? DEFAULT_OUTPUT_PATH : image_path,
                              INDEX_CALL_SPRINTF_PATH, "__func_image_path__", "image_path",
                              DEFAULT_OUTPUT_PATH);
    job_append_constant(list, "__var_text_file_on__", text_files.on);
}
