// The tool that tries a GUI script from the command line.
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/ktl_read_env.h"
#include "gui/editors/entries.h"
#include "gui/editors/stand_alone.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/script/exec.h"
#include "gui/script/writer.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"
#include "skv-client/session/skv.h"

namespace {

struct settings {
    std::optional<std::string> script, host, proxy, cfg_file, dist_file;
    std::optional<std::string> root = "script_main", par_file = "test-par", path_top = "./",
                               state = "state-none";
    bool verbose = false, no_check = false, top = false, full_screen = false, create_dist = false;
    int width = 600, height = 480;
    const char *remote_mode = nullptr; // "Server" or "Client"
    std::optional<std::string> remote_host;
    int remote_port = 0;
};

const std::map<std::string, std::optional<std::string> settings::*> text_options = {
    {"-script", &settings::script},     {"-ip", &settings::host},
    {"-host", &settings::host},         {"-proxy", &settings::proxy},
    {"-par-file", &settings::par_file}, {"-script-root", &settings::root},
    {"-root", &settings::root},         {"-script-main", &settings::root},
    {"-main", &settings::root},         {"-script-top", &settings::path_top},
    {"-ktl-cfg", &settings::cfg_file},  {"-state", &settings::state}};

const std::map<std::string, bool settings::*> switches = {
    {"-verbose", &settings::verbose}, {"-no-check", &settings::no_check},
    {"-top", &settings::top},         {"-top-widget", &settings::top},
    {"-main-widget", &settings::top}, {"-full-screen", &settings::full_screen}};

int script_usage() {
    constexpr std::pair<const char *, const char *> options[] = {
        {"-verbose", "Debug messages on stdout"},
        {"-no-check", "No prototype checking"},
        {"-par-file file", "Test file with scanner settings"},
        {"-root root", "Startet ab item"},
        {"-script-root root", "Startet ab item"},
        {"-top", "Ein top widget wird erzeugt"},
        {"-top-widget", "Ein top widget wird erzeugt"},
        {"-main", "Ein top widget wird erzeugt"},
        {"-main-widget", "Ein top widget wird erzeugt"},
        {"-width", "Weite des top widgets"},
        {"-heigth", "Hoehe des top widgets"},
        {"-allow-grow", "top widget policy"},
        {"-allow-shrink", "top widget policy"},
        {"-auto-shrink", "top widget policy"},
        {"-create-dist", "Create distribution file"},
        {"-ktl-cfg", "ktl cfg file for scr_cfg_ widgets"},
        {"-state", "Script state"},
        {"-script-top", "Script top path (Icons path etc.)"}};
    const std::string dashes(58, '-');
    std::printf("Usage:\n\nscript -help                     - This message\n"
                "script [programm] [options] file - Script file\n\nprogramm:\n%s\n"
                "script-view [protoypes] [script] - Script viewer/builder\n\noptions:\n%s\n",
                dashes.c_str(), dashes.c_str());
    for (auto [word, text] : options)
        std::printf("%-30s- %s\n", word, text);
    std::printf("\n\n script-cfg-file\n%s\n-signal-cfg-write file         - Write signals to cfg file\n",
                dashes.c_str());
    return 1;
}

int convert_prototypes(cstr file) {
    auto script = ktl_script_load_from_file(file);
    return script ? ktl_script_convert_prototypes(script.get()) : script_usage();
}

// These take a file, and are all that the tool does.
const std::map<std::string, int (*)(cstr)> commands = {{"-convert-prototypes", convert_prototypes},
                                                       {"-signal-cfg-write", script_signal_cfg_write},
                                                       {"-signal-cfg-read", script_signal_cfg_read}};

// The exit status, when the words leave nothing more to do.
std::optional<int> read_words(int argc, char **argv, settings &run) {
    bool incomplete = false;
    int at = 1;
    auto text = [&] { return (incomplete |= at == argc) ? "" : argv[at++]; };
    auto number = [&] {
        std::optional<int> value = ktl::read_c_int(text());
        incomplete |= !value;
        return value.value_or(0);
    };
    while (at < argc && !incomplete) {
        std::string word = text();
        if (word == "-help" || word == "-h" || word == "-?")
            return script_usage();
        if (word == "edit" || word == "script-view" || word == "script-edit")
            return main_script_edit(argc - at + 1, argv + at - 1);
        if (commands.contains(word))
            return at < argc ? commands.at(word)(argv[at]) : script_usage();

        if (text_options.contains(word)) {
            run.*text_options.at(word) = text();
        } else if (switches.contains(word)) {
            run.*switches.at(word) = true;
        } else if (word == "-width" || word == "-height") {
            (word == "-width" ? run.width : run.height) = number();
        } else if (word == "-server" || word == "-client") {
            run.remote_mode = word == "-server" ? "Server" : "Client";
            run.remote_host = word == "-server" ? std::nullopt : std::optional(text());
            run.remote_port = number();
        } else if (word == "-create-dist") {
            run.create_dist = true;
            run.script = text();
            if (at < argc)
                run.dist_file = text();
        } else if (word == "-log") {
            LogOpen("script.log", LOG_OPEN_NEW | LOG_OPEN_STDOUT, "script->test");
        } else if (g_file_test(word.c_str(), G_FILE_TEST_EXISTS)) {
            char name[] = "script-edit", *words[] = {name, word.data(), nullptr};
            return main_script_edit(2, words);
        } else {
            run.script = word;
        }
    }
    return incomplete || !run.script ? std::optional(script_usage()) : std::nullopt;
}

int write_distribution(const settings &run) {
    if (run.dist_file == run.script || (run.dist_file && tvk_same_file(*run.script, *run.dist_file))) {
        std::puts("ERROR: dist file overwrites script file ");
        return 1;
    }
    auto script = ktl_script_load_from_file(run.script, run.verbose, !run.no_check);
    if (!script)
        return 1;
    if (!run.dist_file) {
        ktl_script_print_script(*script, stdout);
        return std::fflush(stdout) != 0;
    }
    atomic_file out(run.dist_file);
    if (out.stream())
        ktl_script_print_script(*script, out.stream());
    if (!out.commit())
        return 0;
    std::printf("ERROR: unable to open file >%s<\n", run.dist_file->c_str());
    return 1;
}

void provide(ktl_script_t &script, cstr type, cstr variable, void *value) {
    if (variable.none())
        return;
    ktl_script_var_add(script, type, variable);
    ktl_script_var_set(&script, type, variable, value);
}

int script_test_signal_toggle_button(cstr msg) {
    dbg_printf("TEST: script-signal test-toggle-button state %s\n", msg.c_str());
    ktl_script_signal_update("test-toggle-button", msg);
    return 1;
}

// Null when it cannot be built.
GtkWidget *build_window(const settings &run, ktl_script_t &script) {
    if (!run.top)
        return ktl_script_exec(script, run.root, nullptr);
    GtkWidget *window = tvk_top_new(run.width, run.height), *box = gtk_vbox_new(TRUE, 0);
    gtk_window_set_policy(GTK_WINDOW(window), TRUE, TRUE, FALSE);
    script.accel_group = gtk_accel_group_new();
    gtk_window_add_accel_group(GTK_WINDOW(window), script.accel_group);
    g_object_unref(script.accel_group);
    gtk_container_add(GTK_CONTAINER(window), box);
    if (ktl_script_exec(script, run.root, box))
        return window;
    gtk_widget_destroy(window);
    return nullptr;
}

int show_script(settings &run, ktl_script_t &script) {
    std::shared_ptr<skv_par_t> par;
    if (run.host) {
        par = skv_get_par(nullptr, run.host, nullptr);
    } else {
        skv_par_parse_file(par, run.par_file, 1, ~0u);
        skv_par_set_active_mode(par.get(), ~0u);
    }
    auto cfg = run.cfg_file ? ktl_cfg_new(run.cfg_file, 0) : nullptr;
    if (run.cfg_file && (!cfg || cfg->error)) {
        std::printf("unable to open >%s<\n", run.cfg_file->c_str());
        return 1;
    }
    provide(script, "ktl-cfg-t", cfg ? "ktl-cfg-test" : nullptr, cfg.get());
    provide(script, "string-t", ktl_script_get_str(*script.item, "host"),
            run.host ? run.host->data() : nullptr);
    provide(script, "skv-par-t", ktl_script_get_str(*script.item, "skv_par"), par.get());
    ktl_script_signal_add(nullptr, "test-toggle-button", script_test_signal_toggle_button);
    script.path_top = *run.path_top;
    script.flags |= KTL_SCRIPT_SIDE_WINDOW;

    ktl::ref window(build_window(run, script));
    if (!GTK_IS_WINDOW(window.get())) {
        std::puts("ERROR: create mainWin");
        return 1;
    }
    if (run.full_screen)
        gtk_window_fullscreen(GTK_WINDOW(window.get()));
    if (run.remote_mode)
        gtk_window_set_title(GTK_WINDOW(window.get()), run.remote_mode);
    gtk_widget_show_all(window.get());
    ktl_script_change_state(run.state, &script);
    ktl::modal_loop().run_shown(window.get(), 0);
    gtk_widget_destroy(window.get());
    return 0;
}

} // namespace

int ktl_script_main(int argc, char **argv) {
    settings run;
    if (std::optional<int> status = read_words(argc, argv, run))
        return *status;
    if (run.create_dist)
        return write_distribution(run);
    if (run.remote_mode) {
        LogClose();
        LogOpen(std::string(run.remote_mode) + ".log", LOG_OPEN_NEW | LOG_OPEN_STDOUT, "script->test");
    }
    auto script = ktl_script_load_from_file(run.script, run.verbose, !run.no_check);
    if (!script)
        return 1;

    ktl_env_script_name = "script-" + tvk_del_file_ext(tvk_split_file_part(run.script));
    ktl::editors::stand_alone program(argc, argv, "KTL_SCRIPT_LOG_FILE", "KTL_SCRIPT_CFG_FILE");
    skv_init("ktl_new");
    if (run.remote_mode) {
        ktl_remote_ctrl_free();
        if (run.remote_host)
            ktl_remote_ctrl_client_init(run.remote_host, run.remote_port);
        else
            ktl_remote_ctrl_server_init(run.remote_port);
        ktl_remote_ctrl_start();
    }
    int status = show_script(run, *script);
    ktl_remote_ctrl_free();
    script.reset();
    ktl_script_debug_info();
    return status;
}
