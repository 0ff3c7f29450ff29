#include "cfg/ktl_cfg_tools.h"

#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"

namespace {

constexpr const char *active_template = "JobDirInfo.ActiveTemplate";

std::string job_dir_info(cstr capture_path) {
    return capture_path.str() + "/job/job-dir-info";
}

void merge_lingo(const ktl_cfg_item_t &src, ktl_cfg_item_t &dst, bool added, bool replace) {
    if (!added && !replace) {
        LogPrint(1, "_ktl_cfg_merge_files_foreach: FAILED(1)\n");
    } else if (!std::holds_alternative<ktl_cfg_lingo_t>(src.data)) {
        LogPrint(1, "_ktl_cfg_merge_files_foreach: FAILED(2)\n");
    } else {
        dst.typ = KTL_CFG_TYP_LINGO;
        dst.data = src.data;
        dst.items.clear();
    }
}

void merge(const ktl_cfg_item_t &src, ktl_cfg_item_t &dst, bool replace) {
    for (const std::unique_ptr<ktl_cfg_item_t> &item : src.items) {
        if (item->deleted)
            continue;
        ktl_cfg_handle_t added = ktl_cfg_add_child(&dst, item->id, item->typ);
        ktl_cfg_handle_t target = added ? added : ktl_cfg_search_child(&dst, item->id);
        if (item->typ == KTL_CFG_TYP_GROUP) {
            if (target->typ != KTL_CFG_TYP_GROUP)
                return;
            merge(*item, *target, replace);
        } else if (item->typ == KTL_CFG_TYP_LINGO) {
            merge_lingo(*item, *target, added, replace);
        } else if (added || replace) {
            ktl_cfg_set(target, item->typ, item->data);
        }
    }
}

int merge_groups(ktl_cfg_handle_t src, ktl_cfg_handle_t dst, bool replace) {
    if (src && dst && src->typ == KTL_CFG_TYP_GROUP && dst->typ == KTL_CFG_TYP_GROUP)
        merge(*src, *dst, replace);
    return KTL_CFG_OK;
}

} // namespace

std::string ktl_cfg_build_name(std::initializer_list<cstr> parts) {
    std::string name;
    for (cstr part : parts) {
        if (part.none())
            break;
        if (!name.empty())
            name += '.';
        name += part.view();
    }
    return name;
}

std::string ktl_cfg_gen_path_with_id(cstr dir, cstr prefix, cstr id, bool with_prefix) {
    if (dir.none() || id.none())
        return "";
    if (prefix.none() || !with_prefix)
        return dir.str() + '/' + id.str();
    return dir.str() + '/' + prefix.str() + '-' + id.str();
}

int ktl_cfg_merge(ktl_cfg_handle_t src, ktl_cfg_handle_t dst) {
    return merge_groups(src, dst, false);
}

int ktl_cfg_replace(ktl_cfg_handle_t src, ktl_cfg_handle_t dst) {
    return merge_groups(src, dst, true);
}

std::shared_ptr<ktl_cfg_t> ktl_cfg_new_merge_files(cstr src, cstr dst, int mode) {
    LogPrint(1, " ktl_cfg_new_merge_files: src >%s<\n", src.c_str());
    LogPrint(1, " ktl_cfg_new_merge_files: dst >%s<\n", dst.c_str());
    std::shared_ptr<ktl_cfg_t> from = ktl_cfg_open_read(src), to = ktl_cfg_new(dst, mode);
    if (from && !from->error && to)
        ktl_cfg_merge(&from->item, &to->item);
    return to;
}

std::shared_ptr<ktl_cfg_t> ktl_cfg_new_merge_files_if_new(cstr src, cstr dst, int mode) {
    struct stat from {};
    struct stat to {};
    if (tvk_stat(src, from) != 0)
        from.st_mtime = 1;
    tvk_stat(dst, to);
    LogPrint(1, " ktl_cfg_new_merge_files_if_new: ctime %d:%d\n", int(from.st_ctime), int(to.st_ctime));
    LogPrint(1, " ktl_cfg_new_merge_files_if_new: mtime %d:%d\n", int(from.st_mtime), int(to.st_mtime));
    if (from.st_ctime > to.st_ctime)
        LogPrint(1, " ktl_cfg_new_merge_files_if_new: ctime merge\n");
    else if (from.st_mtime > to.st_mtime)
        LogPrint(1, " ktl_cfg_new_merge_files_if_new: mtime merge\n");
    else
        return ktl_cfg_new(dst, mode);
    return ktl_cfg_new_merge_files(src, dst, mode);
}

int ktl_cfg_copy_var_list(ktl_cfg_t *src, ktl_cfg_t *dst, cstr group, std::initializer_list<cstr> names) {
    if (!src || !dst || names.size() == 0)
        return 1;
    for (cstr name : names) {
        std::string id = group.none() ? name.str() : ktl_cfg_build_name({group, name});
        if (ktl_cfg_handle_t from = ktl_cfg_get_handle(&src->item, id))
            ktl_cfg_id_set(&dst->item, id, from->typ, from->data);
    }
    return 0;
}

std::optional<std::string> ktl_cfg_get_str_from_file(cstr dir, cstr file, cstr id, cstr otherwise) {
    std::string path = dir.none() ? file.str() : gen_path({dir, file});
    if (!tvk_exists(path))
        return otherwise.optional();
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path);
    if (!cfg || cfg->error) {
        ktl::report("ktl_cfg_get_str_from_file: ERROR open >%s<\n", path.c_str());
        return std::nullopt;
    }
    ktl_cfg_value_t value;
    ktl_cfg_id_get(&cfg->item, id, KTL_CFG_TYP_STRING, value, {});
    const auto *text = std::get_if<std::string>(&value);
    return text ? *text : otherwise.optional();
}

ktl_cfg_handle_t ktl_cfg_get_first_group(ktl_cfg_handle_t group) {
    ktl_cfg_handle_t first = nullptr;
    if (group)
        ktl_cfg_group_foreach(group, nullptr, [&](ktl_cfg_handle_t item) { first = first ? first : item; });
    return first;
}

int ktl_cfg_get_elements(const ktl_cfg_t *cfg) {
    if (!cfg)
        ktl::report("WARNING: ktl_cfg_get_elements: NULL ptr!\n");
    return cfg ? cfg->elements : 0;
}

int ktl_cfg_get_groups(const ktl_cfg_t *cfg) {
    if (!cfg)
        ktl::report("WARNING: ktl_cfg_get_groups: NULL ptr!\n");
    return cfg ? cfg->groups : 0;
}

std::optional<std::string> ktl_cfg_get_active_template(cstr capture_path) {
    std::string path = job_dir_info(capture_path);
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path);
    if (!cfg) {
        ktl::report("ktl_cfg_get_active_template: ERROR open >%s<\n", path.c_str());
        return std::nullopt;
    }
    if (cfg->error) {
        ktl::report("ktl_cfg_get_active_template: ERROR get >%s<\n", path.c_str());
        return std::nullopt;
    }
    return ktl_cfg_id_get_str(&cfg->item, active_template, "default");
}

int ktl_cfg_set_active_template(cstr capture_path, cstr templ) {
    std::string path = job_dir_info(capture_path);
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(path, 0);
    if (ktl_cfg_id_set_str(&cfg->item, active_template, templ) == KTL_CFG_OK && ktl_cfg_write(cfg.get()) == 0)
        return KTL_CFG_OK;
    ktl::report("ktl_cfg_set_active_template: ERROR open >%s<\n", path.c_str());
    return KTL_CFG_ERR_JOB_DIR;
}

std::optional<std::string> ktl_cfg_gen_job_files_path(cstr capture_path) {
    if (capture_path.none()) {
        ktl::report("ktl_cfg_gen_job_files_path: ERROR null ptr\n");
        return std::nullopt;
    }
    // The name may come with a job from elsewhere.
    std::optional<std::string> name = ktl_cfg_get_active_template(capture_path);
    if (!name || name->find_first_of(ktl::path_separators) != name->npos || *name == "..") {
        ktl::report("ktl_cfg_gen_job_files_path: ERROR get >%s<\n", capture_path.c_str());
        return std::nullopt;
    }
    return gen_path({capture_path, "job", *name});
}

int ktl::replace_cfg_file(ktl_cfg_t &cfg, cstr file) {
    atomic_file output(file);
    if (!output.stream() || ktl_cfg_write_func(output.stream(), cfg) != KTL_CFG_OK || output.commit())
        return CFG_ERR_WRITE;
    return CFG_ERR_NONE;
}
