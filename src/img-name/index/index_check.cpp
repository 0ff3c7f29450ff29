/*
 * Judges an operator's input before a job is built from it. A typed name is first brought into the
 * form in which it would be stored, then held against illegal characters, the names in the list,
 * the script language's own words and the job counters; the first objection wins. A whole list is
 * tried by generating its script in memory and compiling it, with the compiler's messages
 * collected as the answer.
 */
#include "img-name/index/index_check.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/text/lingo.h"
#include "img-name/builtins/builtin.h"
#include "img-name/index/index_script.h"
#include "img-name/machine/parser.h"
#include "img-name/name_words.h"
#include "img-name/predefined.h"

#include <algorithm>

namespace {

// Gives one offending character, or 0 when there is none. The lambda takes unsigned char so that
// bytes above 127, as in UTF-8 letters, do not count as less than a space.
char illegal_char(const std::string &name) {
    if (int found = name_check_illegal_char(name))
        return char(found);
    // The tokenizer ends a name at these too.
    auto found = std::ranges::find_if(
        name, [](unsigned char c) { return c < ' ' || c == 127 || c == '\'' || c == '^' || c == '`'; });
    return found == name.end() ? 0 : *found;
}

// The built-in functions are registered in a fresh script state at each call, so the answer covers
// those alone and no names of a job.
bool is_builtin_function(const std::string &name) {
    name_t script;
    name_init_builtin_functions(script);
    return name_sym_get(script, name);
}

// One such name is there for operators to define.
bool is_generated(const std::string &name) {
    return (name.starts_with("__func_") || name.starts_with("__var_")) && name != "__func_user_page_indexe__";
}

// Likely names for a catalogue field, but every page's info file would put its own value in their place.
bool is_set_by_pages(const std::string &name) {
    return name == "format" || name == "pages";
}

} // namespace

std::string index_name_check_t::text() const {
    switch (error) {
    case INDEX_NAME_DEFINED:
        return lingo_get_string("function-name", "ERROR: Variable already defined");
    case INDEX_NAME_RESERVED:
        return lingo_get_string("function-name", "ERROR: Reserved word");
    case INDEX_NAME_ILLEGAL_CHAR:
        return ktl::format("%s ->%c<-", lingo_get_string("function-name", "ERROR: Illegal character"),
                           illegal_char);
    case INDEX_NAME_JOB_COUNTER:
        return lingo_get_string("function-name", "ERROR: Variable is a job counter");
    default:
        return "";
    }
}

index_name_check_t index_check_name(cstr typed, const index_list_t *list,
                                    const std::vector<std::string> &job_counters) {
    const std::string name = tvk_index_trim_var(typed, 257);
    // Index strings find a name whatever its case, so with "Page" in the list "page" is taken too.
    auto has_name = [&](const index_list_entry_t &entry) { return ktl::equal_ignoring_case(entry.id, name); };
    // An empty name comes back as INDEX_NAME_OK, so a caller must look at the name as well as the
    // error.
    if (name.empty())
        return {};
    if (char c = illegal_char(name))
        return {name, INDEX_NAME_ILLEGAL_CHAR, c};
    if (list && std::ranges::any_of(list->list, has_name))
        return {name, INDEX_NAME_DEFINED};
    if (name_check_reserved_word(name) || is_builtin_function(name) || is_generated(name)
        || is_set_by_pages(name))
        return {name, INDEX_NAME_RESERVED};
    return {name, std::ranges::count(job_counters, name) ? INDEX_NAME_JOB_COUNTER : INDEX_NAME_OK};
}

std::string index_check_script(index_list_t list) {
    std::vector<index_list_entry_t> used;
    const std::string functions = tvk_index_gen_functions(list, used);
    const std::string text = tvk_index_gen_init_section(list) + functions;

    // A name that is declared with two types is only reported, but one of its uses will fail.
    std::string objections;
    name_t script;
    script.pr_error = [&](const std::string &line) {
        if (!line.starts_with("INFO"))
            objections += line;
    };
    name_init_variables(script);
    name_init_builtin_functions(script);
    // A compilation can fail, or yield no instructions, without a printed line; then the text of
    // the error code stands in for one.
    if ((name_compile(script, tvk_lex_buf_mem_new(text)) || script.program.instr.empty())
        && objections.empty())
        objections = name_err_str(script.error);
    return objections;
}
