#include "job/job_functions.h"

#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "job/job_files.h"

namespace {

constexpr index_wise_t wise_when_absent = 0x19070; // the contents of trace logs and text files

// By kind: the bits that stay, those that mark it, and those of the variables that its body may use besides.
constexpr struct {
    index_wise_t kept, mark, body;
} kinds[] = {{0xf2edffff, INDEX_WISE_DEFAULT, 0},
             {0xf2900000, INDEX_COMBO_NUMBERING_ORDER, INDEX_FOR_NUMBERING_ORDER},
             {0xf2820000, INDEX_COMBO_PDF_META_DATA_SET, INDEX_FOR_META_DATA_SET},
             {0xf3800000, INDEX_COMBO_TIF_META_DATA_SET, INDEX_FOR_META_DATA_SET},
             {0xf6800000, INDEX_COMBO_TESS_META_DATA_SET, INDEX_FOR_META_DATA_SET},
             {0xfa800000, INDEX_COMBO_TESS_MPAGE_META_DATA_SET, INDEX_FOR_META_DATA_SET}};

const char *failure_text() {
    return lingo_get_string("job", "ERROR: open functions file");
}

index_list_entry_t completed(index_list_entry_t function) {
    function.source = "function:" + function.id;
    function.var = function.id;
    function.typ = INDEX_TYP_USER;
    function.data_typ = INDEX_DATA_STRING_FUNC;
    function.storage_class = INDEX_STORAGE_NONE;
    function.declare = 0;
    return function;
}

} // namespace

std::optional<job_functions_t> job_functions_read(cstr dir, cstr name) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl::read_definition_file(dir, name, failure_text());
    if (!cfg)
        return std::nullopt;
    job_functions_t functions;
    ktl_cfg_group_foreach(&cfg->item, "FunctionList", [&](ktl_cfg_handle_t group) {
        functions.push_back(
            completed({.wise = ktl_cfg_id_get_uint(group, "wise", wise_when_absent),
                       .locked = ktl_cfg_id_get_int(group, "locked", 0),
                       .call_typ = ktl_cfg_id_get_int(group, "call_typ", INDEX_CALL_KOMPLETTE),
                       .prompt = ktl_cfg_id_get_str(group, "prompt", ""),
                       .id = ktl_cfg_id_get_str(group, "func", group->id),
                       .init = ktl_cfg_id_get_str(group, "init", ""),
                       .body = ktl_cfg_id_get_str(group, "body", ""),
                       .help = ktl_cfg_id_get_str(group, "help", "")}));
    });
    return functions;
}

int job_functions_write(const job_functions_t &functions, cstr dir) {
    ktl_cfg_t cfg;
    for (const index_list_entry_t &given : functions) {
        index_list_entry_t function = completed(given);
        ktl_cfg_handle_t group = ktl_cfg_get_add_group(&cfg.item, "FunctionList." + function.id);
        ktl_cfg_id_set_str(group, "source", function.source);
        ktl_cfg_id_set_str(group, "func", function.id);
        ktl_cfg_id_set_str(group, "var", function.var);
        ktl_cfg_id_set_str(group, "init", function.init);
        ktl_cfg_id_set_str(group, "prompt", function.prompt);
        ktl_cfg_id_set_str(group, "body", function.body);
        ktl_cfg_id_set_str(group, "help", function.help);
        ktl_cfg_id_set_int(group, "typ", function.typ);
        ktl_cfg_id_set_int(group, "data_typ", function.data_typ);
        ktl_cfg_id_set_int(group, "storage_class", function.storage_class);
        ktl_cfg_id_set_int(group, "declare", function.declare);
        ktl_cfg_id_set_int(group, "call_typ", function.call_typ);
        ktl_cfg_id_set_int(group, "locked", function.locked);
        ktl_cfg_id_set_uint(group, "wise", function.wise);
    }
    if (ktl::replace_cfg_file(cfg, gen_path({dir, "functions"})) == 0)
        return 0;
    return ktl::tell_failure(failure_text());
}

void job_functions_append(const job_functions_t &functions, index_list_t &list) {
    for (const index_list_entry_t &function : functions)
        tvk_index_list_append(list, completed(function));
}

int job_function_kind(index_wise_t wise) {
    for (int kind : {FUNCTION_KIND_NUMBERING_ORDER, FUNCTION_KIND_TESSERACT_MPAGE, FUNCTION_KIND_TESSERACT,
                     FUNCTION_KIND_TIFF_META_DATA, FUNCTION_KIND_META_DATA})
        if (wise & kinds[kind].mark)
            return kind;
    return FUNCTION_KIND_STANDARD;
}

index_wise_t job_function_wise_as(index_wise_t wise, int kind) {
    return (wise & kinds[kind].kept) | kinds[kind].mark;
}

index_wise_t job_function_body_wise(index_wise_t wise) {
    return wise | kinds[job_function_kind(wise)].body;
}
