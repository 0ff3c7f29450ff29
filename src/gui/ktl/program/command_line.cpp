#include "gui/ktl/program/command_line.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"
#include "common/ktl_read_env.h"
#include "common/status_str.h"
#include "common/tesseract.h"
#include "gui/ktl/tvk_ktl.h"
#include "gui/signals/signal_properties.h"
#include "gui/toolkit/icon.h"
#include "img-name/index/index_builtin.h"

#include <algorithm>
#include <cstring>

namespace ktl {

namespace {

constexpr const char *usage = "Usage:\n"
                              "------------------------------------------------\n"
                              "[-out-file file] -print-index-list\t\t-\tFor docu\n"
                              "[-out-file file] -print-signal-list\t\t-\tFor docu\n"
                              "[-out-file file] -print-icon-list\t\t-\tFor docu\n"
                              "[-out-file file] -print-err-msg\t\t-\tFor docu\n"
                              "------------------------------------------------\n"
                              "-print-tesseract-lingo-list   -       For lingo.exe\n"
                              "\n"
                              "-numbering-offset-in-job-page\t-\tNumbering offset editable in Job Page\n"
                              "\n"
                              "-error-collection-mode\n"
                              "-no-finalize\n"
                              "\n"
                              "-icon-size 36x36\n"
                              "-user-view-icon \"name\"\n"
                              "-user-view \"name\"\n"
                              "-user-icon \"name\"\n"
                              "-theme \"path to theme\"\n";

void echo(const std::string &text) {
    std::printf("arguments: %s\n", text.c_str());
    std::fflush(stdout);
}

class reader {
public:
    reader(argv_t words, cstr version) : words_(words), version_(version.str()) {}

    std::optional<start_choices> run() {
        const std::vector<option> known = options();
        while (!done_ && !words_.empty()) {
            const std::string word = *argument();
            for (const option &row : known)
                if (std::ranges::find(row.words, word) != row.words.end()) {
                    if (row.echo)
                        echo(row.echo);
                    row.act();
                }
        }
        return done_ ? std::nullopt : std::optional(choices_);
    }

private:
    using action = std::function<void()>;
    struct option {
        std::vector<std::string_view> words;
        action act;
        const char *echo = nullptr;
    };

    std::optional<std::string> argument() {
        std::string word;
        return argv_get_str(words_, word) == ARGV_OK ? std::optional(word) : std::nullopt;
    }

    template <class T>
    static action set(T &variable, std::type_identity_t<T> value = 1) {
        return [&variable, value] { variable = value; };
    }
    static action maker_bit(int bit) {
        return [bit] { global_prop.tvk_mode |= bit; };
    }
    action with_argument(std::function<void(const std::string &)> take) {
        return [this, take] {
            if (const auto word = argument())
                take(*word);
        };
    }
    template <class Text>
    action store(Text &variable) {
        return with_argument([&variable](const std::string &word) { variable = word; });
    }

    action print(void (*write)(std::FILE *), bool needs_environment) {
        return [=, this] {
            done_ = true;
            const auto env = needs_environment ? ktl_read_env(version_, nullptr, false, false) : nullptr;
            const unique_file file(out_file_ ? tvk_fopen(out_file_, "w+") : nullptr);
            if (file || !out_file_)
                write(file ? file.get() : stdout);
            if (out_file_ && (!file || std::fflush(file.get()) != 0))
                std::fprintf(stderr, "ERROR: write >%s<: %s\n", out_file_->c_str(), std::strerror(errno));
        };
    }

    void move_settings(const std::string &folder) {
        if (!choices_.usual_cfg_path) {
            ktl_read_markers(); // or the account's own folder would pass for that of the installation
            choices_.usual_cfg_path = ktl_get_cfg_path();
        }
        ktl_set_cfg_path(folder);
    }

    void scale_dialogs() {
        auto &g = global_prop;
        if (argv_get_double(words_, g.dialog_scale) != ARGV_OK)
            return;
        for (int *size : {&g.icon_w, &g.icon_h})
            *size = int(std::clamp(*size * g.dialog_scale, 1.0, 1000.0));
    }

    void choose_icon_size() {
        int width = 0, height = 0;
        if (argv_get_width_height(words_, width, height) == ARGV_OK && width > 0 && height > 0)
            std::tie(global_prop.icon_w, global_prop.icon_h) = std::pair(width, height);
    }

    void choose_theme() {
        const auto file = argument();
        choices_.theme = file.value_or(choices_.theme);
        echo(file ? "theme >" + *file + "<" : "ERROR: theme string expected");
    }

    std::vector<option> options() {
        auto &g = global_prop;
        auto maker_mode = [this, &g] {
            g.tvk_mode = ~0;
            dbg_printf_on(1);
            choices_.maker_mode = true;
        };
        auto help = [this] {
            std::fputs(usage, stdout);
            done_ = true;
        };
        // clang-format off
        return {
            {{"-?", "-h", "-help", "/?", "/h", "/help"}, help},
            {{"-out-file"}, store(out_file_)},
            {{"-print-err-msg"}, print([](std::FILE *to) { status_print_msg(to); }, true)},
            {{"-print-index-list"}, print([](std::FILE *to) { index_print_index_list(to, 4); }, true), "print index list"},
            {{"-print-signal-list"}, print([](std::FILE *to) { ktl_script_print_signal_list(to); }, false), "print signal list"},
            {{"-print-icon-list"}, print(icon_list, false)},
            {{"-print-tesseract-lingo-list"}, [] { generate_tesseract_lingo_list_file(stdout, KTL_ENV ? KTL_ENV->path_tesseract_tessdata : find_tessdata()); }},

            {{"-home", "-skarvel"}, with_argument(ktl_set_home)},
            {{"-root", "-program-files"}, with_argument(ktl_set_exe_path)},
            {{"-cfg", "-program-data"}, with_argument([this](const std::string &folder) { move_settings(folder); })},
            {{"-old-user-cfg"}, set(g.old_user_cfg)},
            {{"-job"}, store(choices_.job)},
            {{"-server"}, set(StartRemoteCtrlServer)},
            {{"-client"}, [this] { argument(); }},
            {{"-edip"}, set(g.edip_user_script), "edip user script on"},
            {{"-scanner-wakeup"}, set(g.scanner_wakeup), "scanner_wakeup"},
            {{"-old-vr"}, set(g.old_vr)},
            {{"-new-vr"}, set(g.old_vr, 0)},
            {{"-asplit"}, set(g.asplit)},
            {{"-asplit-debug"}, [&g] { g.asplit = 1, g.asplit_flags = 255; }},
            {{"-asplit-deskew"}, [&g] { g.asplit = g.asplit_deskew = 1; }},

            {{"-no-job-index-dialog"}, set(g.no_job_index_dialog)},
            {{"-numbering-offset-in-job-page"}, set(g.numbering_offset_in_job_page)},
            {{"-file-with-scanner-id"}, set(g.file_with_scanner_id)},
            {{"-no-ask"}, set(g.no_ask)},
            {{"-no-finalize"}, set(g.finalize_widget, 0)},
            {{"-start-finalize-auto-off"}, set(g.finalize_start_auto, 0)},
            {{"-error-collection-mode"}, set(g.error_collection_mode)},

            {{"-disable-all"}, set(g.disable, ~0u)},
            {{"-disable-settings"}, [&g] { g.disable |= KTL_DISABLE_SETTINGS; }},
            {{"-script"}, store(choices_.test_script)},
            {{"-user-icon-view", "-user-view-icon"}, with_argument([&g](const std::string &name) { g.path_user_icon = g.path_user_view = name; })},
            {{"-user-view"}, store(g.path_user_view)},
            {{"-user-icon"}, store(g.path_user_icon)},
            {{"-user-theme"}, store(g.path_user_theme)},
            {{"-user-language"}, store(g.path_user_language)},
            {{"-theme"}, [this] { choose_theme(); }},
            {{"-icon-size"}, [this] { choose_icon_size(); }},
            {{"-dialog-scale"}, [this] { scale_dialogs(); }},

            {{"-tvk"}, maker_mode, "tvk mode on"},
            {{"-job-version-control-off"}, maker_bit(0x2)},
            {{"-mode-check-off"}, maker_bit(0x4)},
            {{"-file-name-select-name-changed-even-on"}, maker_bit(0x8)},
            {{"-script-signal-test-on"}, maker_bit(0x10)},
            {{"-template-save-off"}, maker_bit(0x20)},
            {{"-function-editor-on"}, maker_bit(0x40)},
            {{"-export-job-on"}, maker_bit(0x80)},
            {{"-login-off"}, maker_bit(0x100)},
            {{"-delete-all", "-delete-finalized-jobs-select-all"}, maker_bit(0x1000), "tvk delete all on"},
            {{"-extended-device-finder"}, maker_bit(0x10000)},

            {{"-pedantic", "-erbsen-zaehlen", "-erbsen-zaehler-modus", "-korinthen-kacken", "-korinthen-kacker-modus"}, set(g.pedantic), "pedantic on"},
            {{"-batch-scan-test"}, set(g.batch_scan_test), "batch scan test on"},
            {{"-test-scan"}, set(g.test_scan)},
            {{"-signal-test", "-script-signal"}, [&g] { g.signal_test++; }, "signal test on"},
            {{"-signal-test-file", "-signal-script"}, store(choices_.signal_file)},
            {{"-stress-test-random"}, set(choices_.random_test, true)},
            {{"-finalize-unix-test"}, set(g.finalize_unix_test), "finalie unix test on"},
            {{"-log-stdout"}, set(choices_.log_stdout, true)},
            {{"-dbg-printf"}, [] { dbg_printf_on(1); }},
            {{"-enter-leave-debug"}, set(g.enter_leave_debug)},
            {{"-debug-signal-mutex"}, set(g.debug_signal_mutex)}};
        // clang-format on
    }

    argv_t words_;
    std::string version_;
    start_choices choices_;
    std::optional<std::string> out_file_;
    bool done_ = false;
};

} // namespace

std::optional<start_choices> read_command_line(argv_t words, cstr version) {
    return reader(words, version).run();
}

} // namespace ktl
