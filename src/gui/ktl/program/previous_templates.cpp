#include "gui/ktl/program/previous_templates.h"

#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/templates/folder_browser.h"
#include "job/job_work.h"

#include <algorithm>
#include <unistd.h>

namespace {

constexpr const char *done_symbol = "COPY_JOB_TEMPLATES2";

bool do_copy_previous_templates(const std::string &src, const std::string &dst) {
    LogPrint(1, "main copy_templates copy: >%s<>%s<\n", src.c_str(), dst.c_str());
    return cre_dir(nullptr, dst) == 0
           && (!tvk_exists(src) || src == dst || copy_dir(src, dst, COPY_KEEP_EXISTING) == 0);
}

// Each whole, or not at all where there is one of its name: files of two definitions do not fit together.
bool copy_new_templates(const std::string &src, const std::string &dst) {
    LogPrint(1, "main copy_templates copy: >%s<>%s<\n", src.c_str(), dst.c_str());
    const auto lock = ktl::wait_for_lock(dst); // a colleague may do the same
    if (lock->error || cre_dir(nullptr, dst) != 0)
        return false;
    bool copied = true;
    for (const std::string &name : ktl::folders_in(src))
        if (const std::string to = gen_path({dst, name}); !tvk_exists(to))
            copied &= ktl::replace_folder(gen_path({src, name}), to);
    return copied;
}

struct installation {
    std::string templates, formats, settings;
    bool is_there() const { return tvk_exists(templates); }
};

// The newest first.
std::vector<installation> older_installations() {
    const ktl_env_t &env = *KTL_ENV;
    return {{env.path_560_job_templates, env.path_560_image_formats, env.path_560_settings_files},
            {env.path_510_job_templates, env.path_510_image_formats, env.path_510_settings_files},
            {env.path_500_job_templates, env.path_500_image_formats, env.path_500_settings_files}};
}

} // namespace

bool has_previous_templates() {
    return std::ranges::any_of(older_installations(), &installation::is_there);
}

bool copy_previous_templates(bool once) {
    LogPrint(1, "main _cmp_dir:  copy_templates entry ask = %d\n", once);
    if (once && ktl_env_get(nullptr, done_symbol) == "NO") {
        LogPrint(1, "main _cmp_dir:  copy_templates nothing to do\n");
        return true;
    }
    const ktl_env_t &env = *KTL_ENV;
    const auto older = older_installations();
    const auto found = std::ranges::find_if(older, &installation::is_there);
    bool copied = true;
    if (found != older.end()) {
        copied &= copy_new_templates(found->templates, env.path_job_templates);
        copied &= do_copy_previous_templates(found->formats, env.path_image_formats);
        copied &= do_copy_previous_templates(found->settings, env.path_settings_files);
        if (copied
            && (ktl_env_set(nullptr, SYM_STRING, done_symbol, "NO") != 0 || ktl_write_env(nullptr) != 0))
            LogPrint(1, "main _cmp_dir:  ERROR write %s\n", done_symbol);
    }
    LogPrint(1, "main _cmp_dir:  copy_templates exit(%d)\n", int(found - older.begin()) + 1);
    return copied;
}
