// Configuration files whose items become variables of a script.
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "img-name/name.h"

namespace {

void load_group(name_t &name, ktl_cfg_t &cfg, cstr group) {
    ktl_cfg_foreach(&cfg.item, group,
                    [&](ktl_cfg_handle_t item) { name_get_ktl_cfg_vars_foreach(name, *item); });
}

} // namespace

// The type tag picks the kind of variable and the variant only supplies the value: an integer item
// that holds no number becomes 0, a string item that holds no text becomes "". Numbers are
// narrowed from 64 bits to int. Group, crypt and void items are passed over without a warning.
void name_get_ktl_cfg_vars_foreach(name_t &name, const ktl_cfg_item_t &item) {
    if (name.debug_flag & NAME_DEBUG_SYMBOLS)
        ktl::report("name_get_info: item->id >%s<\n", item.id.c_str());
    const auto *number = std::get_if<std::int64_t>(&item.data);
    const auto *text = std::get_if<std::string>(&item.data);
    if (item.typ == KTL_CFG_TYP_INT)
        name_sym_add_put_val(name, item.id, number ? int(*number) : 0);
    else if (item.typ == KTL_CFG_TYP_STRING)
        name_sym_add_put_val(name, item.id, text ? *text : "");
    else if (item.typ != KTL_CFG_TYP_GROUP && item.typ != KTL_CFG_TYP_CRYPT && item.typ != KTL_CFG_TYP_VOID)
        LogPrint(1, "name_get_info: WARNING: unknown typ id >%s< typ %d\n", item.id.c_str(), item.typ);
}

// Returns 1 before a variable is touched when the file is null or does not open, otherwise 0.
int name_get_job_indexe(name_t &name, cstr file) {
    if (file.none()) {
        ktl::report("name_get_job_indexe: ERROR null ptr\n");
        return 1;
    }
    LogPrint(1, "name_get_job_indexe: open file >%s<\n", file.c_str());
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    if (cfg->error) {
        ktl::report("name_get_job_indexe: error(2) opening info file >%s<\n", file.c_str());
        return 1;
    }
    // This group first: it settles the type of a name that others hold too.
    load_group(name, *cfg, "NameVariables");
    load_group(name, *cfg, nullptr);
    if (name.debug_flag & NAME_DEBUG_SYMBOLS)
        name_sym_print(name);
    LogPrint(1, "name_get_job_indexe: open file exit >%s<\n", file.c_str());
    return 0;
}

void name_get_job_values(name_t &name, cstr job_index, cstr job_info) {
    // The job name is cleared first so that a name from either file can be told from the earlier
    // one. With "A" before, "B" in the index and "C" in the info file, "B" is put back at the end;
    // without "B" the "C" stays; with neither, "A" returns. A file that fails to load counts as
    // one without a name.
    const std::string unnamed = name_sym_get_str(name, "job_name").value_or("");
    name_sym_put_val(name, "job_name", "");
    if (!job_index.empty())
        name_get_job_indexe(name, job_index);
    const std::string typed = name_sym_get_str(name, "job_name").value_or("");
    name_get_job_indexe(name, job_info);
    if (!typed.empty() || name_sym_get_str(name, "job_name") == "")
        name_sym_put_val(name, "job_name", typed.empty() ? unnamed : typed);
}

int name_read_var_file(name_t &name, cstr dir, cstr file, cstr group, cstr var) {
    if (dir.empty() || file.empty()) {
        ktl::report("name_read_var_file: ERROR null ptr >%s<:>%s<\n", dir.c_str(), file.c_str());
        return 1;
    }
    std::string path = gen_path({dir, file});
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(path, 0);
    if (cfg->error) {
        ktl::report("name_read_var_file: error opening info file >%s<\n", path.c_str());
        return 1;
    }
    load_group(name, *cfg, group);
    // Set only after the file was read, so on an error the variable keeps what it held.
    name_sym_add_put_val(name, var, path);
    return 0;
}
