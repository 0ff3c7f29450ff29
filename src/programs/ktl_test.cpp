// Reaches the own entry of every module from one command line.
#include "harness/entries.h"
#include "windowed_program.h"

#include "base/core/except.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/list-file/file_list.h"
#include "base/process/collect_infos.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/global_prop.h"
#include "common/ktl_read_env.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/editors/entries.h"
#include "gui/img-mng/img_main.h"
#include "gui/job-pages/functions/small_editors.h"
#include "gui/jobs/job_main.h"
#include "gui/ktl/register.h"
#include "gui/ktl/tvk_ktl_prop.h"
#include "gui/scanners/device_finder.h"
#include "gui/settings/settings_main.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_properties.h"
#include "gui/signals/tvk_events.h"
#include "img-list/img_list_main.h"
#include "img-name/multi_page.h"
#include "skv-client/session/skv.h"

#include <algorithm>
#include <cstdio>

namespace {

using namespace ktl::harness;

constexpr const char *log_symbol = "KTL_TEST_LOG_FILE", *cfg_symbol = "KTL_TEST_CFG_FILE",
                     *user_agent = "KTL_TEST";

int print_usage() {
    constexpr std::pair<std::string_view, const char *> lines[] = {
        {"job", "Ktl job dialog test"},
        {"settings", "Ktl settings test"},
        {"img-mng", "Ktl image manager test"},
        {"script-view", "Ktl script viewer/editor"},
        {"ktl-cfg", "Ktl cfg file"},
        {"ktl-cfg-debug", "Ktl cfg file"},
        {"img-list", "Image list for image manager"},
        {"file-list", "Raw file list (used by image manager)"},
        {"recover-file-list", "Recover file list"},
        {"modes", "Modes list editor"},
        {"wise-edit", "Function wise editor"},
        {"send-signal signal \"signal msg&msg2\" ", "Send ktl script signal"},
        {"var-hbox", "TvkVarBox Test"},
        {},
        {"hotkey-edit", "Signal Hotkey Editor"},
        {"hotkey-translate", "Signal Hotkey Translate"},
        {"signal-hotkey", "Signal Hotkey Execute"},
        {},
        {"hotkey-parse signal-hotkey-file", "Parse Signal Hotkey File"},
        {},
        {"signal-cfg-write file", "Replace new Signal Properties in cfg file"},
        {"signal-check in-file,... out-file", "Parse signal description"}};
    std::puts("Ktl test programm\nUsage:\nktl-test programm [options]\n\nProgramm:");
    for (auto [words, text] : lines)
        text ? std::printf("%-37s- %s\n", words.data(), text) : std::puts("");
    return 1;
}

// A module's own main function, which gets the word too unless that is skipped.
template <int (*main)(int, char **), std::size_t skipped = 0>
int module(argv_t args) {
    return main(int(args.size() - skipped), const_cast<char **>(args.data() + skipped));
}

int say(const char *text) {
    std::puts(text);
    return 0;
}

int nothing(argv_t) {
    return 0;
}

int settings_with_own_log(argv_t args) {
    LogClose();
    LogOpen("settings-tool.log", LOG_OPEN_NEW, ktl::PROGRAM_VERSION);
    return module<main_settings>(args);
}

int signal_editor_with_own_log(argv_t args) {
    LogClose();
    return module<main_signal_edit>(args);
}

// It starts GTK and the environment itself when it needs them, but knows the lower folders' elements only.
int script_tool(argv_t args) {
    ktl::register_ktl();
    return module<ktl_script_main>(args);
}

// What is started before an entry: nothing, which leaves the user's folders alone; the environment, without a
// display and without a question; all of a windowed program.
enum needs { files, environment, display };

struct entry_t {
    std::string_view word;
    needs start;
    int (*run)(argv_t args);
    const char *cfg_id = cfg_symbol, *log_id = log_symbol;
};

constexpr entry_t entries[] = {
    {"job", environment, module<main_ktl_job>},
    {"device-finder", display, module<main_device_finder>},
    {"settings", display, settings_with_own_log, "SETTING_CFG_FILE"},
    {"img-mng", display, module<main_img_mng>},
    {"script-view", display, module<main_script_edit>, "SCRIPT_VIEW_CFG_FILE", "SCRIPT_VIEW_LOG_FILE"},
    {"script-edit", display, module<main_script_edit>, "SCRIPT_VIEW_CFG_FILE", "SCRIPT_VIEW_LOG_FILE"},
    {"script", files, script_tool},
    {"signal-edit", display, signal_editor_with_own_log},
    {"img-list", environment, module<main_img_list>},
    {"file-list", files, module<main_file_list>},
    {"ktl-cfg", files, module<main_ktl_cfg>},
    {"ktl-cfg-debug", files, module<main_ktl_cfg_debug>},
    {"web-kit", files, [](argv_t) { return say("web-kit test only under linux"); }},
    {"recover-file-list", environment, module<main_list_recovery>},
    {"events", files, module<main_events>},
    {"test", files, copy_variables},
    {"image-status", display, module<main_img_status>},
    {"modes", display, rights_dialog},
    {"user", display, user_dialog},
    {"cfg-merge", files, merge_rights},
    {"send-to-ktl-signal", files, nothing},
    {"signal-test", environment, signal_registry},
    {"dialog-combo", files, nothing},
    {"meta-data-pdf", display, meta_data_dialog},
    {"date-edit", display, [](argv_t) { return run_dialog(tvk_date_edit_new()); }},
    {"note-book", display, notebook_window},
    {"display", display, print_screen_size},
    {"string-escape", files, [](argv_t) { return say("string escape"); }},
    {"icon-view", display, [](argv_t) { return run_dialog(tvk_icon_view_new()); }},
    {"font-select", display, font_dialog},
    {"font-sel", display, font_dialog},
    {"ktl-properties", display, [](argv_t) { return run_dialog(tvk_ktl_prop_new()); }},
    {"global-symbols", display, [](argv_t) { return run_dialog(tvk_global_symbols_new()); }},
    {"tiff2jpeg", files, tiff_to_jpeg},
    {"wise-edit", display, wise_window},
    {"dir-list", files, list_folder},
    {"trace-log-calc", files, trace_log_calc},
    {"dialog-trace-log", display, trace_log_dialog},
    {"dialog-image-files", display, image_files_dialog},
    {"file-list-check", files, check_file_list},
    {"file-sel-multiple-unix", display, choose_images},
    {"completion", files, nothing},
    {"encode-url", files, encode_query},
    {"pdftk-mpage", files, module<main_pdftk_mpage>},
    {"hotkey-edit", display, module<main_hotkey_edit>},
    {"var-hbox", display, var_box_window},
    {"var-vbox", display, var_box_window},
    {"scan-stop", environment, scan_on_this_machine},
    {"signal-hotkey", environment, module<main_hotkey_parse, 1>},
    {"hotkey-translate", files, module<main_hotkey_translate, 1>},
    {"hotkey-parse", environment, module<main_hotkey_parse, 1>},
    {"signal-cfg-write", files,
     [](argv_t args) { return args.size() < 2 ? print_usage() : script_signal_cfg_write(args[1]); }},
    {"collect-infos", files, module<main_collect_infos>},
    {"img-msg", files, module<main_img_msg>}};

bool opens_window(const entry_t &entry, argv_t args) {
    return entry.start == display || (entry.word == "job" && ktl_job_opens_window(args));
}

int in_environment(const std::function<int()> &run) {
    std::unique_ptr<ktl_env_t> env = ktl_read_env(ktl::PROGRAM_VERSION, log_symbol, false, false);
    ktl_env_cfg_open(env.get(), cfg_symbol);
    skv_init(user_agent);
    const int result = run();
    ktl_env_deinit();
    ktl_script_signal_all_free();
    skv_de_init();
    ktl_env_free(std::move(env));
    return result;
}

int run(int argc, char **argv) {
    const std::vector<char *> words(argv, argv + argc + 1); // GTK takes its own out of argv
    argv_t args(words.data(), argc);
    const std::string program = tvk_split_file_part(argv[0]).value_or("");
    const bool is_finder = program == "device-finder" || program == "device-finder.exe";
    if (argc < 2 && !is_finder)
        return print_usage();

    bool own_log = false, maker_mode = false;
    for (args = args.subspan(!is_finder); !args.empty(); args = args.subspan(1))
        if (cstr(args[0]) == "-log")
            own_log = true;
        else if (cstr(args[0]) == "-tvk-mode")
            maker_mode = true;
        else
            break;
    const entry_t options_alone{"", files, nothing};
    const entry_t *entry =
        args.empty() ? &options_alone
                     : std::ranges::find(entries, is_finder ? "device-finder" : args[0], &entry_t::word);
    if (entry == std::end(entries)) {
        std::printf("GTK  Version %d.%d:%d\n", 2, 24, 32);
        std::printf("GLIB Version %d.%d:%d\n", 2, 64, 6);
        return print_usage();
    }

    auto run_entry = [&] {
        if (maker_mode)
            global_prop.tvk_mode = ~0;
        if (own_log) {
            LogClose();
            LogOpen("ktl-test.log", LOG_OPEN_NEW, "Ktl Test Prg");
        }
        return entry->run(args);
    };
    if (!opens_window(*entry, args))
        return entry->start == environment ? in_environment(run_entry) : run_entry();
    const ktl::windowed_program started(argc, argv,
                                        {.log_id = entry->log_id,
                                         .cfg_id = entry->cfg_id,
                                         .user_agent = user_agent,
                                         .check_first = true,
                                         .registrations = ktl::register_ktl});
    return run_entry();
}

} // namespace

int main(int argc, char **argv) {
    const int result = ktl::run_tool([&] { return run(argc, argv); });
    LogClose();
    return result;
}
