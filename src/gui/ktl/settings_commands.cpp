// Scanner settings and areas that are kept: in the job, under a name, and in template files.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "gui/img-mng/img_mng.h"
#include "gui/parameters/par_binding.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/tvk_settings.h"
#include "gui/toolkit/file_sel.h"
#include "img-list/tool_mask.h"

using namespace ktl::main_window;

namespace {

// Moves scanner settings and scan tool areas between the live widgets and their stores: the job's
// "settings" file, named sets under the job capture path, and template files picked in a dialog.
// add_settings_commands wires this up; its commands read the job's file through stored_text and
// pass the text to apply_settings. tvk_ktl_save_settings and load_settings are the pair for the
// last used state. Areas travel by way of scan_cb, so an open tool window has to be read with
// take_tool_areas before a save and refreshed with show_areas after a template is loaded.
constexpr const char *template_extension = "skv-set-templ";

// Builds on job_files_path, so tvk_ktl_save_settings and the commands test that before they come
// here.
std::shared_ptr<ktl_cfg_t> open_settings(TvkKtl *ktl) {
    return ktl_cfg_new(gen_path({ktl->m.job_files_path, "settings"}), 0);
}

// Without making the item, as a read with a default would.
std::optional<std::string> stored_text(ktl_cfg_t &cfg, cstr id) {
    if (!ktl_cfg_search_item(&cfg.item, id))
        return std::nullopt;
    // An item that is there but empty counts as missing, so callers fall back in the same way for
    // both.
    return cstr(ktl_cfg_id_get_str(&cfg.item, id, "")).not_empty();
}

// Without a tool window the strings in scan_cb stand as they are.
void take_tool_areas(TvkKtl *ktl) {
    if (const scan_cb_t &scan = ktl->m.scan_cb; scan.scantoolWin)
        scan.tool.take_areas();
}

// Turns any nonzero error into the command result 1 and tells the user; 0 passes without a
// message.
int report_unwritten(TvkKtl *ktl, int error) {
    if (error)
        show_error(ktl, lingo_get_string("common",
                                         "ERROR: Write job file. Possible disk full or permission denied"));
    return error != 0;
}

int restore_template_settings(TvkKtl *ktl, ktl_cfg_t &cfg) {
    const auto settings = stored_text(cfg, "Ktl.SettingsTemplate");
    // Without a template text the last settings are used. With neither stored, apply_settings gets
    // nothing and leaves the parameters alone.
    apply_settings(ktl, settings ? settings : stored_text(cfg, cfg_key::last_settings));
    return 0;
}

int store_default_settings(TvkKtl *ktl, ktl_cfg_t &cfg, cstr settings) {
    // Nothing to store is no failure, and a default stored earlier must not be wiped by an empty
    // text.
    if (settings.empty())
        return 0;
    ktl_cfg_id_set_str(&cfg.item, "Ktl.SettingsDefault", settings);
    return report_unwritten(ktl, ktl_cfg_write(&cfg));
}

int restore_default_settings(TvkKtl *ktl, ktl_cfg_t &cfg) {
    const auto settings = stored_text(cfg, "Ktl.SettingsDefault"),
               last = stored_text(cfg, cfg_key::last_settings);
    apply_settings(ktl, settings ? settings : last);
    // The first restore without a stored default makes the last settings the default, so later
    // restores come back to these values even after the last settings have changed.
    return settings ? 0 : store_default_settings(ktl, cfg, last);
}

// Reads the widget and not the stored last settings, so changes not yet saved with the job count
// too.
int save_as_default_settings(TvkKtl *ktl, ktl_cfg_t &cfg) {
    return store_default_settings(ktl, cfg,
                                  tvk_settings_get_par_str_ext(ktl->m.settingsWin, TVK_SETTINGS_ANY_FLAG));
}

void add_named_set_commands(TvkKtl *ktl) {
    auto &m = ktl->m;
    auto name_in = [](cstr msg) {
        // A message without a name means the set called "default", in saving as in restoring.
        return min_lex_split_msg_get_str(min_lex_split_msg(msg), "name", "default");
    };
    // m is a part of ktl, so the reference is good for as long as the copied pointer is.
    add_command(ktl, "signal-save-settings", [=, &m](cstr msg) {
        const auto settings = tvk_settings_get_par_str(m.settingsWin);
        // With no settings the && gives 0, so there is no message; only a save that returns
        // nonzero becomes an error and the result 1.
        return report_unwritten(ktl, settings
                                         && settings_misc_save_settings(m.job_capture_path, name_in(msg),
                                                                        settings, SETTINGS_MISC_KTL));
    });
    add_command(ktl, "signal-restore-settings", [=, &m](cstr msg) {
        tvk_settings_merge_par_str(
            m.settingsWin, settings_misc_load_settings(m.job_capture_path, name_in(msg), SETTINGS_MISC_KTL));
    });
    add_command(ktl, "signal-img-mng-save-mask", [=, &m](cstr msg) {
        const auto mask = tvk_img_mng_get_save_str(m.img_mng);
        // An empty mask is not saved, so one stored earlier under this name stays.
        return report_unwritten(
            ktl, !cstr(mask).empty()
                     && tool_misc_save_mask(m.job_capture_path, name_in(msg), mask, TOOL_MASK_KTL));
    });
    add_command(ktl, "signal-img-mng-restore-mask", [=, &m](cstr msg) {
        if (const auto mask = tool_misc_load_mask(m.job_capture_path, name_in(msg), TOOL_MASK_KTL))
            tvk_img_mng_set_save_str(m.img_mng, mask, true);
    });
}

// Null, after a message, when it cannot be read.
std::unique_ptr<ktl_sym_t> open_template(TvkKtl *ktl, cstr file) {
    std::unique_ptr<ktl_sym_t> sym = ktl_sym_open(file, 0);
    // Success is read from the error field, not from the pointer, so the object is there in both
    // cases.
    if (!sym->error)
        return sym;
    show_error(ktl, lingo_get_string("common", "ERROR: open setting file"));
    return nullptr;
}

} // namespace

void ktl::main_window::apply_settings(TvkKtl *ktl, cstr settings) {
    const auto par = tvk_settings_get(ktl->m.settingsWin);
    if (!par || settings.empty())
        return;
    skv_par_merge_par_str_ignore_saved_par(par.get(), settings);
    // Each merge of settings into live parameters here is finished by this update; load_settings
    // and settings_load_cb do the same.
    skv_par_do_update(par.get(), 1);
}

// Returns 1 only when the write failed; having nothing to save gives 0.
int tvk_ktl_save_settings(TvkKtl *ktl, bool with_defaults) {
    const auto &m = ktl->m;
    const scan_cb_t &scan = m.scan_cb;
    // In viewer mode, and from a scanner that only stands in, there is nothing to replace the job's own with.
    if (!m.job_files_path || !tvk_settings_get(m.settingsWin) || m.binds_stand_in)
        return 0;
    const auto cfg = open_settings(ktl);
    auto save = [&](const std::string &group, const char *side, cstr text) {
        // Group "ScanTool", kind "Last" and side "Back" give "ScanTool.SettingsLastBack", which
        // load_settings reads under the same name.
        auto id = [&](const char *kind) { return group + ".Settings" + kind + side; };
        // No text leaves the stored items as they are.
        if (text.none())
            return;
        ktl_cfg_id_set_str(&cfg->item, id("Last"), text);
        if (with_defaults)
            ktl_cfg_id_set_str(&cfg->item, id("Template"), text);
        // The template is replaced on every such save, but the default only when there is none, so
        // a default the user saved survives.
        if (with_defaults && !stored_text(*cfg, id("Default")))
            ktl_cfg_id_set_str(&cfg->item, id("Default"), text);
    };
    // Also in rescan mode all settings are meant.
    const auto par = tvk_settings_get(m.settingsWin);
    // par belongs to the live settings widget, so its mode is remembered here and put back once
    // both strings are made.
    const unsigned active = skv_par_get_active_mode(par.get());
    skv_par_set_active_mode(par.get(), ktl::SCAN_SETTINGS);
    save("Ktl", "", skv_par_gen_str_ext(par.get(), TVK_SETTINGS_ANY_FLAG));
    ktl_cfg_id_set_str(&cfg->item, "Ktl.SettingsFixedLast",
                       skv_par_gen_str_fixed(par.get(), SKV_PAR_FIXED_BY_USER));
    skv_par_set_active_mode(par.get(), active);

    // Has to come before the two saves below, which take their text from scan_cb.
    take_tool_areas(ktl);
    save("ScanTool", "", scan.tool_par_front);
    save("ScanTool", "Back", scan.tool_par_back);
    ktl_cfg_id_set_int(&cfg->item, "ScanTool.Duplex", scan.tool_duplex);
    // An unchanged file is not written again. With cfg->error set the write is tried even so, and
    // its result decides.
    if ((!cfg->error && !ktl_cfg_changed(*cfg)) || ktl_cfg_write(cfg.get()) == 0)
        return 0;
    LogPrint(1, "tvk_ktl_save_settings return(1)\n");
    return 1;
}

// par may be null; then only the areas and the duplex value are loaded.
void ktl::main_window::load_settings(TvkKtl *ktl, skv_par_t *par, cstr scanner_id) {
    scan_cb_t &scan = ktl->m.scan_cb;
    const auto cfg = open_settings(ktl);
    if (par) {
        // The locks are the last job's: this one may have other values.
        for (const auto &entry : par->list)
            if (entry->fixed & SKV_PAR_FIXED_BY_USER)
                tvk_settings_unlock(*entry);
        skv_par_merge_par_str(par, stored_text(*cfg, cfg_key::last_settings).value_or(""));
        // Locks come after the values, so that they hold this job's values and not those of the
        // job before.
        skv_par_merge_par_str_fixed(par, stored_text(*cfg, "Ktl.SettingsFixedLast").value_or(""),
                                    SKV_PAR_FIXED_BY_USER);
        skv_par_do_update(par, 1);
    }
    // After an error the areas and the duplex value in scan_cb stay as they were.
    if (cfg->error)
        return;
    // Areas for this scanner go before those for any.
    auto areas = [&](const char *id) {
        const auto own = stored_text(*cfg, ktl_cfg_build_name({id, scanner_id}));
        return own ? own : stored_text(*cfg, id);
    };
    scan.tool_par_front = areas("ScanTool.SettingsLast");
    scan.tool_par_back = areas("ScanTool.SettingsLastBack");
    scan.tool_duplex = ktl_cfg_id_get_int(&cfg->item, "ScanTool.Duplex", 0);
}

void settings_load_cb(TvkKtl *ktl, GtkWidget *settings) {
    // The file dialog returns only when the user is done, and ktl is used after it, so it must not
    // be freed meanwhile.
    const ktl::ref alive(ktl);
    scan_cb_t &scan = ktl->m.scan_cb;
    const auto par = tvk_settings_get(settings);
    const auto file = file_sel_read(settings, lingo_get_string("toolbar 1", "Load Settings Template File"),
                                    ktl_env_get(nullptr, "KTL_PATH_SET_TEMPL"),
                                    cstr(ktl_env_get(nullptr, "SET_TEMPL")).not_empty());
    const auto sym = file && par ? open_template(ktl, file) : nullptr;
    // A cancelled dialog, a widget without parameters and an unreadable file all end here, with
    // nothing changed.
    if (!sym)
        return;
    if (const auto values = ktl_sym_get_raw(sym.get(), "SETTINGS"))
        skv_par_merge_par_str_ignore_saved_par(par.get(), values);
    if (const auto fixed = ktl_sym_get_raw(sym.get(), "SETTINGS_FIXED"))
        skv_par_merge_par_str_fixed(par.get(), fixed, SKV_PAR_FIXED_BY_USER);
    skv_par_do_update(par.get(), 1);
    scan.tool_par_front = ktl_sym_get_raw(sym.get(), "SCAN_TOOL_PAR");
    scan.tool_par_back = ktl_sym_get_raw(sym.get(), "SCAN_TOOL_PAR_BACK");
    // A template without this entry keeps the present duplex value.
    scan.tool_duplex = ktl_sym_get_int(sym.get(), "SCAN_TOOL_DUPLEX", scan.tool_duplex);
    // Otherwise the window would go on showing the old areas, and the next take_tool_areas would
    // put them back over the loaded ones.
    if (scan.scantoolWin)
        scan.tool.show_areas();
}

void settings_save_cb(TvkKtl *ktl, GtkWidget *settings) {
    const ktl::ref alive(ktl);
    const scan_cb_t &scan = ktl->m.scan_cb;
    const auto par = tvk_settings_get(settings);
    const auto name =
        file_sel_write_ext(settings, lingo_get_string("toolbar 1", "Save Settings As Template"),
                           ktl_env_get(nullptr, "KTL_PATH_SET_TEMPL"), nullptr, template_extension);
    const auto sym = name && par ? open_template(ktl, tvk_add_file_ext(name, template_extension)) : nullptr;
    if (!sym)
        return;
    take_tool_areas(ktl);
    ktl_sym_set(sym.get(), SYM_STRING, "SETTINGS", skv_par_gen_str_ext(par.get(), TVK_SETTINGS_ANY_FLAG));
    ktl_sym_set(sym.get(), SYM_STRING, "SETTINGS_FIXED",
                skv_par_gen_str_fixed(par.get(), TVK_SETTINGS_ANY_FLAG));
    for (auto [id, areas] :
         {std::pair{"SCAN_TOOL_PAR", scan.tool_par_front}, {"SCAN_TOOL_PAR_BACK", scan.tool_par_back}})
        if (areas || ktl_sym_get_raw(sym.get(), id))
            ktl_sym_set(sym.get(), SYM_STRING, id, areas.value_or(""));
    ktl_sym_set(sym.get(), SYM_INT, "SCAN_TOOL_DUPLEX", std::to_string(scan.tool_duplex));
    if (ktl_sym_write(sym.get()) != 0)
        show_error(ktl, lingo_get_string("common", "ERROR: open setting file"));
}

// Needs settingsWin and img_mng, so tvk_ktl_init calls it after lay_out.
void ktl::main_window::add_settings_commands(TvkKtl *ktl) {
    auto &m = ktl->m;
    tvk_settings_set_func(m.settingsWin, TVK_SETTINGS_LOAD_CB,
                          [ktl](GtkWidget *bar) { settings_load_cb(ktl, bar); });
    tvk_settings_set_func(m.settingsWin, TVK_SETTINGS_SAVE_CB,
                          [ktl](GtkWidget *bar) { settings_save_cb(ktl, bar); });
    for (auto [signal, command] :
         {std::pair{"signal-ktl-restore-template-settings", &restore_template_settings},
          {"signal-ktl-default-settings", restore_default_settings},
          {"signal-ktl-save-as-default-settings", save_as_default_settings}})
        add_command(ktl, signal, [ktl, command = command] {
            // The object from open_settings lives until the command returns, so the reference
            // stays good. Without a job's files the result is 1.
            return ktl->m.job_files_path ? command(ktl, *open_settings(ktl)) : 1;
        });
    add_command(ktl, "signal-ktl-restore-image-settings",
                [ktl, &m] { apply_settings(ktl, tvk_img_mng_get_image_settings(m.img_mng)); });
    add_guarded_command(ktl, "signal-ktl-settings",
                        [&m] { tvk_settings_parbox(m.settingsWin, m.parbox_order, true); });
    add_named_set_commands(ktl);
}
