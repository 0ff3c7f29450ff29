// The capture pad as a program of its own: quick scans that are saved as files.
#include "windowed_program.h"

#include "base/core/report.h"
#include "base/files/path.h"
#include "base/process/argv.h"
#include "base/text/lingo.h"
#include "common/option.h"
#include "gui/editors/register.h"
#include "gui/pad/capture_pad.h"
#include "gui/parameters/register.h"
#include "gui/scanners/register.h"
#include "gui/settings/register.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/tvk_top.h"

namespace {

constexpr const char *usage = "Usage:\n"
                              "capturepad [options]\n"
                              "\n"
                              "Options:\n"
                              "-------------------------------------------------------------\n"
                              "-host           ip[:port]\n"
                              "-proxy          ip[:port]\n"
                              "-tmpdir         image_tmpdir\n"
                              "-cfg            config_file_name\n"
                              "-displays x y   display x * y images\n";

// configured_choices() fills the first two members by position, so their order matters. The others
// keep these defaults until the command line changes them.
struct choices {
    pad_scanner_t scanner;
    std::string capture_path, hotkey_file;
    int displays_x = 1, displays_y = 1;
    bool batch = false;
};

// What the pad starts with before the command line is read. The name is looked up first, because
// the request for the id depends on whether it is the scanner of the set-up.
choices configured_choices() {
    auto stored = [](cstr id, cstr symbol) {
        return ktl_env_cfg_get_str(nullptr, id, ktl_env_get(nullptr, symbol));
    };
    const std::string name = stored("Scanner.Name", "DEFAULT_SCANNER_NAME");
    const bool is_first = name == ktl_env_get(nullptr, "DEFAULT_SCANNER_NAME"); // that of the set-up
    return {ktl::pad::as_listed({name, stored("Scanner.Host", "DEFAULT_SCANNER"),
                                 stored("Scanner.Proxy", "DEFAULT_PROXY"),
                                 ktl_env_cfg_get_str(nullptr, "Scanner.Id", is_first ? "0000000000" : "")}),
            KTL_ENV->path_tmp};
}

// False for a call for help, and for anything that is not understood.
bool read_command_line(argv_t args, choices &chosen) {
    // The option is still accepted together with its value, but nothing in this function looks at
    // the value afterwards.
    std::string cfg_file; // the pad keeps all that it needs in its session
    // The pointers lead straight into the caller's choices, so a value that is read is in place at
    // once. -ip is a second word for -host.
    const std::map<std::string_view, std::string *> texts = {
        {"-host", &chosen.scanner.host},       {"-ip", &chosen.scanner.host},
        {"-proxy", &chosen.scanner.proxy},     {"-tmpdir", &chosen.capture_path},
        {"-hotkey-file", &chosen.hotkey_file}, {"-cfg", &cfg_file}};
    // Only running out of words gives true, so an empty command line is fine. Options in front of
    // a bad one have already been stored by then.
    for (bool ok = true; ok;) {
        if (args.empty())
            return true;
        const std::string_view word = args.front();
        // The word comes off before its values are read. The readers have to take off what they
        // use as well, since the next round starts at the front again: after "-displays 2 3"
        // nothing of the three may be left.
        args = args.subspan(1);
        // The id came with the configured scanner and would not belong to the host that is named
        // here.
        if (word == "-host" || word == "-ip")
            chosen.scanner.id.clear();
        if (word == "-batch-scan")
            chosen.batch = true;
        else if (word == "-displays")
            ok = argv_get_int(args, chosen.displays_x) == 0 && argv_get_int(args, chosen.displays_y) == 0;
        else
            ok = texts.contains(word) && argv_get_str(args, *texts.at(word)) == 0;
    }
    // A word such as -help ends up here simply because it is not in the table.
    return false;
}

// Everything chosen is handed to the pad before the window is shown, and the set-up of the pad
// comes last.
void open_window(const choices &chosen) {
    GtkWidget *window = tvk_top_new(800, 600);
    gtk_widget_set_name(window, "TvkCapturePadTop");
    gtk_window_set_policy(GTK_WINDOW(window), TRUE, TRUE, FALSE);
    TvkCapturePad *pad = TVK_CAPTURE_PAD(tvk_capture_pad_new(window, true));
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(pad));
    // Returning true keeps GTK from destroying the window by itself. Whether it closes is left to
    // the question that the pad asks.
    ktl::connect(window, "delete-event", pad, [pad] {
        tvk_capture_pad_run(
            pad, 0, [pad] { return tvk_capture_pad_exit(pad, lingo_get_string("common", "Exit Y/N ?")); });
        return true;
    });
    // Once the pad is gone the main loops end, and with them the program.
    ktl::connect(pad, "destroy", nullptr, [] { ktl::end_main_loops(); });

    // The button and the command find each other by the name of the signal, so both calls must use
    // the same one.
    tvk_capture_pad_add_ctrl_cb(pad, "file_save", lingo_get_string("capture_pad", "Save image"),
                                "signal-pad-save-image");
    tvk_capture_pad_add_command(pad, "signal-pad-save-image",
                                [pad] { return tvk_capture_pad_copy(pad, true, true); });
    tvk_capture_pad_set_scanner(pad, chosen.scanner);
    pad->m.capture_path = chosen.capture_path;

    tvk_capture_pad_init_hotkey(pad, hotkey_init(window));
    // Without a file on the command line the hotkeys stay as they were initialised above.
    if (!chosen.hotkey_file.empty()) {
        pad->m.hotkeys->set_file(chosen.hotkey_file);
        ktl::report("capture_pad_main: hotkey file >%s<\n", chosen.hotkey_file.c_str());
    }

    tvk_capture_pad_set_displays(pad, chosen.displays_x, chosen.displays_y);
    tvk_capture_pad_set_menu(pad, "pad-standalone-menu.ktl-scr");
    tvk_capture_pad_set_scan_ctrl_flag(pad, chosen.batch, TVK_SCAN_CTRL_BATCH);
    tvk_ktl_ctrl_set_flags(pad->m.ktl_ctrl, true, TVK_KTL_CTRL_PROPERTIES);
    gtk_widget_show_all(window);
    tvk_capture_pad_setup(pad);
}

void register_pad() {
    ktl::register_parameters();
    ktl::register_scanners();
    ktl::register_settings();
    ktl::register_editors();
}

} // namespace

int main(int argc, char **argv) {
    // Comes first, because the configured choices read the environment and the settings.
    ktl::windowed_program program(argc, argv,
                                  {.log_id = "CAPTURE_PAD_LOG_FILE",
                                   .cfg_id = "CAPTURE_PAD_CFG_FILE",
                                   .user_agent = "ktl_new",
                                   .check_first = true,
                                   .registrations = register_pad});
    // The configured values go in first, so that the command line can replace them one by one.
    choices chosen = configured_choices();
    // Skips the name of the program. With an argc of 0 there is nothing to skip, and the span
    // stays empty.
    if (!read_command_line(argv_t(argv, argc).subspan(argc > 0), chosen)) {
        // Leaves before any window is opened, with status 0 even when a word was not understood.
        std::fputs(usage, stdout);
        return 0;
    }
    init_default_option();
    // For the panel's buttons to reach.
    if (ktl_env_cfg_get_int(nullptr, "KtlProperties.EdipUserScriptTest", 0))
        ktl_remote_ctrl_server_init(pad_session_t().edip_remote_port);
    open_window(chosen);
    program.run();
}
