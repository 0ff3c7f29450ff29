/*
 * Stores parameter strings in three kinds of file and reads them back. Named settings lie in a
 * configuration file among the job's files, with separate files and keys for KTL and pad; a job
 * template has one entry in its own settings file; a settings template is a symbol file that is
 * written as a whole. The two dialog callbacks at the end join the template functions to a
 * settings bar and report failures there.
 */
#include "gui/settings/settings_misc.h"

#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "cfg/ktl_sym.h"
#include "common/cfg_keys.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

#include <unistd.h>

namespace {

// An empty capture path belongs to no job and gives no file. Every `typ` other than
// SETTINGS_MISC_PAD counts as KTL.
std::optional<std::string> named_settings_file(cstr path, int typ) {
    auto folder = path.empty() ? std::nullopt : ktl_cfg_gen_job_files_path(path);
    if (!folder)
        return std::nullopt;
    return gen_path({folder, typ == SETTINGS_MISC_PAD ? "pad-settings" : "ktl-settings"});
}

// The name is part of the key, so one file holds many settings: "PadSettings", "draft" and
// "settings" together lead to the string saved as "draft" for the pad.
std::string named_key(int typ, cstr name, cstr item) {
    return ktl_cfg_build_name({typ == SETTINGS_MISC_PAD ? "PadSettings" : "KtlSettings", name, item});
}

std::optional<std::string> read_item(cstr file, cstr key) {
    auto cfg = ktl_cfg_open_read(file);
    // The default "" and not_empty make a missing entry and an empty one look alike: both give
    // nullopt.
    return cfg && !cfg->error ? cstr(ktl_cfg_id_get_str(&cfg->item, key, "")).not_empty() : std::nullopt;
}

void show_error(GtkWidget *settings, cstr text) {
    tvk_status_msg(settings, icon_get("dlg_error"), text);
}

} // namespace

int settings_misc_save_settings(cstr path, cstr name, cstr settings, int typ) {
    auto file = name.empty() || settings.none() ? std::nullopt : named_settings_file(path, typ);
    if (!file)
        return 1;
    auto cfg = ktl_cfg_new(file, 0);
    // Stops at the first failure, so the file is written only after both entries were accepted.
    // The || also turns any nonzero error code into 1.
    return cfg->error || ktl_cfg_id_set_str(&cfg->item, named_key(typ, name, "name"), name)
           || ktl_cfg_id_set_str(&cfg->item, named_key(typ, name, "settings"), settings)
           || ktl_cfg_write(cfg.get());
}

std::optional<std::string> settings_misc_load_settings(cstr path, cstr name, int typ) {
    auto file = name.empty() ? std::nullopt : named_settings_file(path, typ);
    return file ? read_item(file, named_key(typ, name, "settings")) : std::nullopt;
}

std::optional<std::string> settings_job_template_read(cstr folder) {
    return read_item(gen_path({folder, "settings"}), cfg_key::last_settings);
}

bool settings_job_template_write(cstr folder, cstr settings) {
    const std::string file = gen_path({folder, "settings"});
    // The entry is set inside the callback, on the configuration opened there with the mode that
    // is handed in. A result of 0 means success and becomes true.
    return tvk_exists(file) && ktl::update_shared_cfg([&](int mode) {
                                   auto cfg = ktl_cfg_new(file, mode);
                                   ktl_cfg_id_set_str(&cfg->item, cfg_key::last_settings, settings);
                                   return cfg;
                               }) == 0;
}

settings_template_t settings_template_read(cstr file) {
    auto symbols = ::access(file.c_str(), F_OK) == 0 ? ktl_sym_open(file, 0) : nullptr;
    if (!symbols || symbols->error)
        return {};
    // `readable` is true even without the symbol, so a caller must look at `settings` as well.
    return {true, ktl_sym_get_raw(symbols.get(), "SETTINGS")};
}

bool settings_template_write(cstr file, cstr settings) {
    atomic_file out(file, ktl::own_file_mode());
    // The value stands between quotes in the file, so the string has to be escaped first.
    if (out.stream())
        std::fprintf(out.stream(), "string SETTINGS = \"%s\"", lex_esc_str(settings).c_str());
    // The commit puts the new file in place of the old one. It is not tried without a stream, and
    // a nonzero result means failure.
    return out.stream() && !out.commit();
}

void tvk_settings_default_load_cb(GtkWidget *settings) {
    // The file dialog runs the main loop, in which the bar can be destroyed, so it is tested
    // before `settings` is used again.
    ktl::weak bar(settings);
    auto file = file_sel_read(settings, lingo_get_string("toolbar 1", "Load Settings Template File"),
                              ktl_env_get(nullptr, "KTL_PATH_SET_TEMPL"), ktl_env_get(nullptr, "SET_TEMPL"));
    if (!file || !bar)
        return;
    settings_template_t read = settings_template_read(file);
    if (!read.readable)
        show_error(settings, lingo_get_string("common", "ERROR: open setting file"));
    else if (!read.settings)
        show_error(settings, lingo_get_string("common", "ERROR: invalid setting file"));
    else
        tvk_settings_merge_par_str(settings, read.settings);
}

void tvk_settings_default_save_as_cb(GtkWidget *settings) {
    ktl::weak bar(settings);
    auto file = file_sel_write_ext(settings, lingo_get_string("toolbar 1", "Save Settings As Template"),
                                   ktl_env_get(nullptr, "KTL_PATH_SET_TEMPL"), nullptr, "skv-set-templ");
    // A cancelled dialog, a lost bar and a bar without a string all end here without a message; a
    // failed write is the one case that is reported.
    auto str = file && bar ? tvk_settings_get_par_str_ext(settings, TVK_SETTINGS_ANY_FLAG) : std::nullopt;
    if (str && !settings_template_write(file, str))
        show_error(settings, lingo_get_string("common", "ERROR: write setting file") + ('\n' + *file));
}
