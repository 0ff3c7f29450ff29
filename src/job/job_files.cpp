#include "job/job_files.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "common/shared_files.h"
#include "common/ui_port.h"
#include "img-name/page_path.h"
#include "job/job_info.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <unistd.h>

using ktl::tell_failure;

namespace {

int update_job(cstr dir, const std::function<void(ktl_cfg_handle_t)> &change) {
    if (check_file_exist_read(gen_path({dir, "job"})) == 1)
        return 0;
    return ktl::update_definition_file(dir, "job", lingo_get_string("job", "ERROR: open job file"), change);
}

// 0, or the errno of the first thing that could not be made; nothing of the place is left then.
int claim(const ktl::job_place &place) {
    if (tvk_mkdir(place.capture_path, 0777) != 0)
        return errno;
    std::string job_dir = gen_path({place.capture_path, "job"});
    if (tvk_mkdir(job_dir, 0777) == 0)
        if (ktl::unique_fd(tvk_open(place.job_file, O_WRONLY | O_CREAT | O_EXCL, 0666)))
            return 0;
    int error = errno;
    tvk_rmdir(job_dir);
    tvk_rmdir(place.capture_path);
    return error;
}

bool holds_image(const std::string &capture_path) {
    std::error_code error;
    std::filesystem::recursive_directory_iterator entry(gen_path({capture_path, "images"}), error), end;
    while (!error && entry != end && !entry->is_regular_file(error))
        entry.increment(error);
    return !error && entry != end;
}

// One of an older version, by the path below its capture folder.
bool is_of_old_job(const std::string &path, const std::string &list) {
    const std::size_t end = path.find('/');
    const std::string_view rest = end == path.npos ? "" : std::string_view(path).substr(end + 1);
    const std::string top = path.substr(0, end);
    if (rest.empty()) {
        const auto begins = [&](const std::string &own) { return top.starts_with(own); };
        return top == "job.info" || top == "cmd.init"
               || std::ranges::any_of(
                   std::initializer_list<std::string>{list, "file-list", "finalize.job", "finalize-"},
                   begins);
    }
    for (page_file kind : {page_file::image, page_file::preview, page_file::thumbnail, page_file::special,
                           page_file::info, page_file::cmd})
        if (top == page_folder_name(kind))
            return page_id_number(rest.substr(0, PAGE_ID_LENGTH)).has_value();
    return top == "job" || top == "tmp" || top == "log" || top == "script";
}

// Readers put the template's id before a dotted key, so an id with dots names groups within groups.
void move_page_values(ktl_cfg_handle_t root, cstr previous_id, cstr templ_id) {
    ktl_cfg_handle_t group = ktl_cfg_search_item(root, previous_id);
    if (!group || group->typ != KTL_CFG_TYP_GROUP)
        group = ktl_cfg_get_first_group(root);
    if (!group)
        return;
    LogPrint(1, "tvk_job_adapt_templ_files: >%s< -> >%s<\n", group->id.c_str(), templ_id.c_str());
    ktl_cfg_list_t values = std::move(group->items);
    root->items.clear(); // nothing beside that group is ever read
    ktl_cfg_add_group(root, templ_id)->items = std::move(values);
}

} // namespace

int ktl::tell_failure(cstr text) {
    ui_port.message(text, TVK_STATUS_ERROR);
    return 1;
}

std::string tvk_ktl_create_job_id() {
    static std::mutex mutex;
    static std::time_t last = 0;
    std::lock_guard lock(mutex);
    std::string id;
    do // the clock may have been set back
        id = ktl::format("%10u", unsigned(last = std::max(std::time(nullptr), last + 1)));
    while (ktl::is_known_to_queue(id));
    return id;
}

std::optional<std::string> tvk_ktl_extract_job_id(cstr path) {
    std::string_view name = path.view();
    if (std::size_t separator = name.find_last_of("/\\:"); separator != name.npos && separator > 0)
        name.remove_prefix(separator + 1);
    if (name.size() < 3)
        return std::nullopt;
    std::size_t dot = name.rfind('.');
    return std::string(dot == 0 ? name : name.substr(0, dot));
}

std::optional<std::string> ktl_job_split_job_id(cstr job_file) {
    std::optional<std::string> name = tvk_split_file_part(job_file);
    return name ? std::optional(tvk_del_file_ext(name)) : std::nullopt;
}

std::string ktl::job_file_path(cstr job_id) {
    return gen_path({KTL_ENV->path_job_files, job_id.str() + ".ktl-job"});
}

bool ktl::is_known_to_queue(cstr job_id) {
    const auto names = dir_list(KTL_ENV->path_finalize_jobs).value_or(std::vector<std::string>());
    return std::ranges::any_of(names, [marker = job_id.str() + ".finalize-"](const std::string &name) {
        return name.starts_with(marker);
    });
}

bool ktl::is_capture_root_off(cstr capture_root) {
    if (!tvk_exists(capture_root))
        return true;
    const auto names = dir_list(capture_root);
    auto is_job = [&](const std::string &name) {
        return job_extent_of(name, gen_path({capture_root, name})) == job_extent::folder;
    };
    if (!names || std::ranges::any_of(*names, is_job))
        return false;
    const auto job_files = dir_list(KTL_ENV->path_job_files, ".ktl-job").value_or(std::vector<std::string>());
    return std::ranges::any_of(job_files, [&](const std::string &name) {
        return job_capture_path(gen_path({KTL_ENV->path_job_files, name}))
               == gen_path({capture_root, tvk_del_file_ext(name)});
    });
}

std::optional<ktl::job_place> ktl::reserve_job(cstr capture_root) {
    if (capture_root.empty() || cre_dir(nullptr, capture_root) != 0)
        return std::nullopt;
    for (;;) {
        std::string id = tvk_ktl_create_job_id();
        job_place place{id, job_file_path(id), gen_path({capture_root, id})};
        int error = claim(place);
        if (!error)
            return place;
        if (error != EEXIST) {
            LogPrint(1, "reserve_job: ERROR >%s<>%s< %s\n", place.capture_path.c_str(),
                     place.job_file.c_str(), std::strerror(error));
            return std::nullopt;
        }
    }
}

void ktl::abandon_job(const job_place &place) {
    tvk_unlink(place.job_file);
    del_dir(place.capture_path);
}

std::optional<std::string> ktl::job_capture_path(cstr job_file) {
    std::unique_ptr<ktl_sym_t> job = ktl_sym_open(job_file, 0);
    return job && !job->error ? cstr(ktl_sym_get_raw(job.get(), "JOB_PATH")).not_empty() : std::nullopt;
}

bool ktl::was_found_elsewhere(cstr job_file, cstr capture_path) {
    return job_capture_path(job_file).value_or(capture_path.str()) != capture_path.view();
}

void ktl::keep_job_listed(cstr job_file, cstr capture_path) {
    if (!tvk_exists(job_file) && tvk_exists(KTL_ENV->path_job_files) && tvk_exists(capture_path)
        && tvk_job_write_ktl_job(capture_path, job_file) == 0)
        LogPrint(1, "keep_job_listed: the job file was missing >%s<\n", job_file.c_str());
}

ktl::job_extent ktl::job_extent_of(cstr job_id, cstr capture_path) {
    std::string folder = capture_path.str();
    folder.erase(folder.find_last_not_of(path_separators) + 1);
    if (!is_template_id(job_id) || tvk_split_file_part(folder) != job_id.str())
        return job_extent::file;
    if (!tvk_exists(gen_path({folder, "job"})) && !holds_image(folder))
        return job_extent::away;
    return holds_files_of_others(folder) ? job_extent::file : job_extent::folder;
}

bool ktl::holds_files_of_others(cstr folder) {
    const auto lists = dir_list(folder, ".file-list").value_or(std::vector<std::string>());
    if (lists.size() != 1)
        return lists.size() > 1;
    std::error_code error;
    std::filesystem::recursive_directory_iterator entry(folder.str(), error), end;
    for (; !error && entry != end; entry.increment(error))
        if (!entry->is_directory(error)
            && !is_of_old_job(entry->path().lexically_relative(folder.str()).string(), lists[0]))
            return true;
    return bool(error);
}

bool ktl::is_template_id(cstr id) {
    return !id.empty() && id != "." && id != ".."
           && id.view().find_first_of(path_separators) == id.view().npos;
}

bool ktl::is_reserved_template_id(cstr id) {
    return id == "job" || id == "job-info" || id == "job-dir-info";
}

std::optional<std::string> ktl::job_template_path(cstr templ_id) {
    if (!is_template_id(templ_id))
        return std::nullopt;
    return gen_path({KTL_ENV->path_job_templates, templ_id});
}

std::shared_ptr<ktl_cfg_t> ktl::read_definition_file(cstr dir, cstr name, cstr failure) {
    std::string path = gen_path({dir, name});
    if (check_file_exist_read(path) == 1)
        return std::make_shared<ktl_cfg_t>();
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path);
    if (cfg && !cfg->error)
        return cfg;
    tell_failure(failure);
    return nullptr;
}

int ktl::update_definition_file(cstr dir, cstr name, cstr failure,
                                const std::function<void(ktl_cfg_handle_t root)> &change) {
    int error = update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(gen_path({dir, name}), mode);
        change(&cfg->item);
        return cfg;
    });
    return error ? tell_failure(failure) : 0;
}

int tvk_job_write_ktl_job(cstr capture_path, cstr job_file) {
    std::unique_ptr<ktl_sym_t> job = ktl_sym_open(job_file, 0);
    if (!job)
        return tell_failure(lingo_get_string("common", "ERROR: Create(1) job file."));
    if (job->error)
        return tell_failure(lingo_get_string("common", "ERROR: Create(2) job file."));
    ktl_sym_set(job.get(), SYM_STRING, "JOB_VERSION", "600");
    ktl_sym_set(job.get(), SYM_STRING, "JOB_PATH", capture_path);
    ktl_sym_set(job.get(), SYM_STRING, "JOB_FINALIZE_STATUS", "0");
    if (ktl_sym_write(job.get()) != 0)
        return tell_failure(
            lingo_get_string("common", "ERROR: Write job file. Possible disk full or permission denied"));
    return 0;
}

int tvk_job_create_job_info_file(cstr job_id, cstr capture_path) {
    return ktl::update_definition_file(
        gen_path({capture_path, "job"}), "job-info", lingo_get_string("job", "ERROR: open job-index file"),
        [&](ktl_cfg_handle_t info) {
            ktl_cfg_id_set_str(info, "workstation_id", ktl_env_get(nullptr, "WORKSTATION_ID"));
            ktl_cfg_id_set_int(info, "job_create_time", int(std::time(nullptr)));
            ktl_cfg_id_set_str(info, "job_create_user", ktl::user_name());
            ktl_cfg_id_set_str(info, "ktl_job_create_user", modes_get_user());
            ktl_cfg_id_set_str(info, "job_id", job_id);
        });
}

int tvk_job_update_job_file(cstr dir, cstr job_id, cstr name, cstr info) {
    return update_job(dir, [&](ktl_cfg_handle_t job) {
        for (auto [key, value] : {std::pair{cfg_key::job_id, job_id}, {cfg_key::job_name, name}})
            if (!value.none())
                ktl_cfg_id_set_str(job, key, value);
        if (!info.none())
            ktl::set_job_info(job, info);
    });
}

int tvk_job_update_job_file_indexe(cstr dir, bool job_index_present, bool page_index_present) {
    return update_job(dir, [&](ktl_cfg_handle_t job) {
        ktl_cfg_id_set_int(job, "Job.JobIndexePresent", job_index_present);
        ktl_cfg_id_set_int(job, "Job.PageIndexePresent", page_index_present);
    });
}

int tvk_job_update_job_file_quick_select(cstr dir, cstr file, int value) {
    return ktl::update_definition_file(
        dir, file, lingo_get_string("job", "ERROR: open job file"),
        [&](ktl_cfg_handle_t local) { ktl_cfg_id_set_int(local, "JobLocal.QuickSelectCombo", value); });
}

int tvk_job_copy_files(cstr src, cstr dst) {
    if (cre_dir(nullptr, dst) != 0)
        return tell_failure(lingo_get_string("job", "ERROR: create capture job"));
    if (copy_dir(src, dst, 0) != 0)
        return tell_failure(lingo_get_string("job", "ERROR: copy job templates to capture dir"));
    return 0;
}

int ktl_job_copy_template(cstr templ_id, cstr dst) {
    std::optional<std::string> src = ktl::job_template_path(templ_id);
    lingo_sym_t paths = {{"SRC_PATH", src.value_or(templ_id.str())}, {"DST_PATH", dst.str()}};
    if (cre_dir(nullptr, dst) != 0)
        return tell_failure(lingo_sym_get_str(paths, "job", "ERROR: create %DST_PATH%"));
    if (src && copy_dir(src, dst, 0) == 0)
        return 0;
    tell_failure(lingo_sym_get_str(paths, "job", "ERROR: copy %SRC_PATH% to %DST_PATH%"));
    return 2;
}

int tvk_job_adapt_templ_files(cstr dst_dir, cstr previous_id, cstr templ_id,
                              const std::function<void(ktl_cfg_t &job_index)> &store_values) {
    std::shared_ptr<ktl_cfg_t> job_index = ktl_cfg_new(gen_path({dst_dir, "job-index"}), 0);
    if (!job_index->error)
        store_values(*job_index);
    if (job_index->error || ktl_cfg_write(job_index.get()) != 0)
        return tell_failure(lingo_get_string("job", "ERROR: open job-index file"));
    return ktl::update_definition_file(
        dst_dir, "page-index", lingo_get_string("job", "ERROR: open page-index file"),
        [&](ktl_cfg_handle_t root) { move_page_values(root, previous_id, templ_id); });
}
