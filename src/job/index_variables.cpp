/*
 * Turns the fields of a job's index forms into variables and puts them into the lists that the
 * script is built from. A form is read into a vector of entries, which then goes two ways: the
 * variables are added as plain declarations, and their code is gathered into one single function.
 * The order of the fields is the order of that code.
 */
#include "job/index_variables.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/ui_port.h"
#include "img-name/index/index_script.h"

namespace {

// A page's value cannot name what the whole job has only once.
constexpr index_wise_t page_variable_wise = 0x219c12, job_variable_wise = 0x21fcff;

} // namespace

// Both id and var come from the field's "var", so lookups by id find the variable by its name. A
// field that says nothing of it is a declared integer.
index_list_entry_t tvk_index_variable_of(const ktl::form_item &field, int index_typ) {
    return {.len = field.number("length"),
            .min = field.number("min"),
            .max = field.number("max"),
            .wise = index_typ == INDEX_TYP_PAGE ? page_variable_wise : job_variable_wise,
            .typ = index_typ,
            .data_typ = field.number("data_typ", INDEX_DATA_INT),
            .storage_class = field.number("storage_class"),
            .declare = field.number("declare", 1),
            .prompt = field.text("label"),
            .id = field.text("var"),
            .var = field.text("var"),
            .def = field.text("default_value"),
            .init = field.text("init"),
            .body = field.text("body"),
            .help = field.text("help")};
}

std::optional<index_variables_t> tvk_index_read_variables(cstr dir, int index_typ) {
    bool of_pages = index_typ == INDEX_TYP_PAGE;
    std::string path = gen_path({dir, of_pages ? "page-index-script" : "job-index-script"});
    index_variables_t variables;
    // Only the result 1 means that there is no file, which is no error. With any other result the
    // file is read, and a failure there is told.
    if (check_file_exist_read(path) == 1)
        return variables;

    std::optional<std::string> script = tvk_read_file_to_mem(path);
    std::optional<ktl::form_item> form = script ? ktl::read_form_items(*script) : std::nullopt;
    if (!form) {
        LogPrint(1, "tvk_index_read_variables: ERROR read >%s<\n", path.c_str());
        ktl::ui_port.message(lingo_get_string("job", "ERROR: load script file"), TVK_STATUS_ERROR);
        return std::nullopt;
    }
    const char *box_id = of_pages ? "img_event_cfg_box" : "job_usr_var_box";
    // A form without this box simply has no variables.
    if (const ktl::form_item *box = form->find([&](const ktl::form_item &item) { return item.id == box_id; }))
        for (const ktl::form_item &field : box->children)
            variables.push_back(tvk_index_variable_of(field, index_typ));
    return variables;
}

void tvk_index_get_var_list(const index_variables_t &variables, index_list_t &list) {
    // Works on copies, since the caller still needs the code for tvk_index_get_function_list.
    for (index_list_entry_t variable : variables) {
        variable.init = variable.body = ""; // with them it would become a function of its own
        index_list_entry_t *known = index_list_search_entry_by_id(list, variable.var, INDEX_WISE_ANY);
        if (!known)
            tvk_index_list_append(list, std::move(variable));
        else if (known->typ != INDEX_TYP_BUILTIN)
            *known = std::move(variable);
    }
}

void tvk_index_get_function_list(const index_variables_t &variables, index_list_t &list) {
    std::string init, body;
    for (const index_list_entry_t &variable : variables) {
        init += ktl::closed_code(variable.init);
        body += ktl::closed_code(variable.body);
    }
    // A bare line break stands for absent code, so neither part is empty even when there are no
    // variables.
    tvk_index_list_append(list, {.typ = INDEX_TYP_BUILTIN,
                                 .data_typ = INDEX_DATA_INT_FUNC,
                                 .intern = 1,
                                 .id = "__func_page_indexe__",
                                 .init = init.empty() ? "\n" : init,
                                 .body = body.empty() ? "\n" : body});
}
