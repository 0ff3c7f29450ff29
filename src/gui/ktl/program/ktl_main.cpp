#include "gui/ktl/program/ktl_main.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_info.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_home.h"
#include "common/ktl_read_env.h"
#include "common/last_job.h"
#include "finalize/ticket.h"
#include "gui/ktl/commands.h"
#include "gui/ktl/program/previous_templates.h"
#include "gui/ktl/program/rescan_service.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_test.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "job/job_files.h"

using namespace ktl::main_window;

namespace {

// Values of "KtlProperties.KtlStartup".
enum : int { load_last_job = 2, edit_last_job = 3, create_job = 4, select_job = 5 };

// Bits of the maker's mode that lead past the login and the rights.
constexpr int maker_skips_rights = 0x4, maker_skips_login = 0x100;

constexpr lingo_text beta_notice[] = {
    lingo_text(
        "beta",
        "This is a beta release, not the final product. Some features may not work yet, data may be lost, and the computer may crash. Please back up your data before you go on. If you are not comfortable with that, wait for the final release."),
    lingo_text("beta", "We would like to hear what you think of it: support@trelvik.example"),
    lingo_text(
        "beta",
        "To report a problem, please tell us the steps that lead to it, what happened and what you expected instead. Send all files of the program's log folder, and a screenshot if it is about a window.")};

void tvk_beta_version() {
    GtkWidget *dialog = gtk_dialog_new_with_buttons(lingo_get_string("beta", "Beta test version"), nullptr,
                                                    GTK_DIALOG_MODAL, "gtk-ok", GTK_RESPONSE_NONE, nullptr);
    const ktl::ref alive(dialog);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_NONE);
    gtk_window_set_position(GTK_WINDOW(dialog), GTK_WIN_POS_CENTER);
    gtk_window_set_default_size(GTK_WINDOW(dialog), 480, 600);
    GtkWidget *page =
        ktl::column({ktl::label(ktl::format("Ketterly Version %s\n", KTL_ENV->version.c_str()), "heading")});
    for (const lingo_text &paragraph : beta_notice) {
        GtkWidget *text = ktl::label(paragraph.str());
        gtk_label_set_line_wrap(GTK_LABEL(text), TRUE);
        gtk_widget_set_size_request(text, 420, -1);
        gtk_box_pack_start(GTK_BOX(page), text, FALSE, FALSE, 6);
    }
    GtkWidget *viewport = gtk_viewport_new(nullptr, nullptr);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(viewport), ktl::padded(page, 12, 12));
    GtkWidget *area = gtk_dialog_get_content_area(GTK_DIALOG(dialog));
    gtk_box_pack_start(GTK_BOX(area), ktl::scrolled(viewport), TRUE, TRUE, 10);
    gtk_widget_show_all(area);
    ktl::run_gtk_dialog(dialog, nullptr);
    gtk_widget_destroy(dialog);
}

void read_view_configuration() {
    auto cfg = ktl_cfg_open_read(gen_path({KTL_ENV->path_view_custom, "config.ktl-cfg"}));
    const std::string system_file = gen_path({KTL_ENV->path_view_system, "config.ktl-cfg"});
    const std::string file = cfg ? gen_path({KTL_ENV->path_view_custom, "config.ktl-cfg"}) : system_file;
    if (!cfg)
        cfg = ktl_cfg_open_read(system_file);
    if (cfg && cfg->error)
        LogPrint(1, "ERROR: open >%s<\n", file.c_str());
    if (!cfg || cfg->error)
        cfg = std::make_shared<ktl_cfg_t>();
    for (auto [id, bit] : {std::pair{"Ktl.DisableSettings", KTL_DISABLE_SETTINGS},
                           {"Ktl.DisableMenu", KTL_DISABLE_MENU},
                           {"Ktl.DisableCtrl", KTL_DISABLE_CTRL}})
        if (ktl_cfg_id_get_int(&cfg->item, id, 0))
            global_prop.disable |= bit;
    global_prop.sidebar_in_ktl = ktl_cfg_id_get_int(&cfg->item, "Ktl.SidebarInKtl", 1);
}

// Other settings are no way past the login: while the usual ones ask for it, their users and rights hold.
void keep_usual_users(const std::string &usual_cfg_path) {
    std::string users = gen_path({usual_cfg_path, KTL_SHARED_CFG_FOLDER, "user-list"}),
                rights = gen_path({usual_cfg_path, KTL_SHARED_CFG_FOLDER, "modes-list"});
    const auto exchange_lists = [&] {
        users.swap(KTL_ENV->file_dst_user_list);
        rights.swap(KTL_ENV->file_dst_modes_list);
        modes_reinit();
    };
    exchange_lists();
    if (!modes_check_enabled())
        exchange_lists();
}

void settle_switches() {
    auto &g = global_prop;
    read_view_configuration();
    ktl_env_cfg_set_int(nullptr, "DebugFlags.BatchScanTest", g.batch_scan_test);
    ktl_env_cfg_set_int(nullptr, "DebugFlags.PedanticMode", g.pedantic);
    g.edip_user_script =
        g.edip_user_script || ktl_env_cfg_get_int(nullptr, "KtlProperties.EdipUserScriptTest", 0);
    g.gtk_user_script = ktl_env_cfg_get_int(nullptr, "KtlProperties.GtkUserScriptTest", 0);
    LogPrint(1, "ktl_main: scanner >%s< proxy >%s< edip_user_script %d gtk_user_script %d\n",
             ktl_env_cfg_get_str(nullptr, "KtlProperties.ScannerAddress", "").c_str(),
             ktl_env_cfg_get_str(nullptr, "KtlProperties.ProxyAddress", "").c_str(), g.edip_user_script,
             g.gtk_user_script);
    if (g.edip_user_script) // the panel's buttons need something to reach
        ktl_remote_ctrl_server_init(KTL_REMOTE_PORT);
    if (modes_check_enabled()) {
        g.tvk_mode &= ~(maker_skips_rights | maker_skips_login);
        // The account's options file may have made it supervisor, and closing the login would do.
        modes_set_mode(0);
        modes_set_user("None");
    }
}

// They come from any thread, and none of them waits for the operator but the main one.
void ktl_info_set_internal_msg_cb(GtkWidget *window) {
    tvk_info_set_internal_msg_cb([window = ktl::weak<>(window)](int kind, cstr text) {
        const char *icon = kind == 1                ? "dlg_info"
                           : kind == 2              ? "dlg_warning"
                           : kind == 3 || kind == 4 ? "dlg_error"
                                                    : nullptr;
        auto show = [window, icon, text = text.str()] {
            if (window && icon)
                tvk_status_msg(window.get(), icon_get(icon), text);
        };
        LogPrint(1, "ktl_info_cb: %d >%s<\n", kind, text.c_str());
        if (ktl::is_main_thread())
            show();
        else
            ktl::post_to_main_thread(show);
        return 0;
    });
}

TvkKtl *open_window(const ktl::start_choices &choices) {
    GtkWidget *window = tvk_top_new(std::min(1280, gdk_screen_width()), std::min(680, gdk_screen_height()));
    TVK_TOP(window)->m.geometry.maximized = 1; // until the operator has placed it
    gtk_widget_set_name(window, "TvkKtlTop");
    gtk_window_set_policy(GTK_WINDOW(window), TRUE, TRUE, FALSE);
    ktl_info_set_internal_msg_cb(window);
    TvkKtl *ktl = TVK_KTL(tvk_ktl_new(window));
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(ktl));
    if (choices.test_script)
        tvk_ktl_set_test_script(ktl, choices.test_script);
    ktl::connect(window, "delete-event", ktl, [ktl] {
        LogPrint(1, "delete_event: gtk_main_quit entry. exit ktl\n");
        ktl_script_signal_send("signal-ktl-exit");
        LogPrint(1, global_prop.exit_confirmed ? "delete_event: gtk_main_quit exit\n"
                                               : "ktl_delete_event: don't quit\n");
        return true;
    });
    ktl::connect(ktl, "destroy", nullptr, [] { ktl::end_main_loops(); });
    gtk_widget_show_all(window);
    gtk_window_set_focus(GTK_WINDOW(window), nullptr); // or the space bar would press some button
    tvk_ktl_close_job(ktl);
    show_ready(ktl);
    return ktl;
}

void open_first_job(TvkKtl *ktl, const ktl::start_choices &choices) {
    const int choice = ktl_env_cfg_get_int(nullptr, "KtlProperties.KtlStartup", 0);
    auto last_job = [] { return ktl::last_job(ktl::last_opened).value_or(""); };
    if (choices.job) {
        tvk_ktl_open_job(ktl, choices.job, KTL_MODE_SCAN);
    } else if (choice == load_last_job) {
        tvk_load_job_common(ktl, last_job());
    } else if (choice == edit_last_job) {
        if (!last_job().empty() && !finalize_active(ktl_job_split_job_id(last_job())))
            ktl_script_signal_send("signal-ktl-job-edit");
    } else if (choice == create_job || choice == select_job) {
        ktl_script_signal_send(choice == create_job ? "signal-ktl-job-create" : "signal-ktl-job-select");
    } else {
        LogPrint(1, "ktl_main: Pre job mode\n");
    }
}

} // namespace

void ktl_main(const ktl::start_choices &choices,
              const std::function<void(const std::function<void()> &leave)> &main_loop) {
    const bool is_unattended = choices.signal_file && global_prop.no_ask;
    if (!choices.maker_mode && !is_unattended)
        tvk_beta_version();
    if (choices.usual_cfg_path)
        keep_usual_users(*choices.usual_cfg_path);
    settle_switches();
    copy_previous_templates(true);

    const ktl::ref alive(open_window(choices));
    TvkKtl *ktl = alive.get();
    const auto leave = [ktl] {
        global_prop.ktl_exit_quick = 1;
        tvk_ktl_exit(ktl);
    };
    for (int i = 0; i < global_prop.signal_test; i++)
        ktl_script_signal_send("signal-debug-cmd", "signal-test");
    if (StartRemoteCtrlServer) {
        LogPrint(1, "Start remote ctrl server port=%d\n", KTL_REMOTE_PORT);
        ktl_remote_ctrl_set_port(KTL_REMOTE_PORT);
        ktl_remote_ctrl_start();
    }
    if (!KTL_ENV->lingo_ok)
        tvk_msg_box(GTK_WIDGET(ktl),
                    ktl::format("ERROR open language file: >%s<", KTL_ENV->language.path_active.c_str()));
    ktl_script_signal_send("signal-ktl-login", "0x00000001");

    ktl::rescan_service service;
    if (!global_prop.ktl_exit) {
        if (service.start(KTL_ENV->path_skv_srv_exe, KTL_ENV->skv_srv_port, KTL_ENV->path_image_magick_exe)
            != 0)
            show_error(ktl, lingo_get_string("common", "ERROR: Start Virtual Rescan Server"));
        open_first_job(ktl, choices);
        tell_of_queue(ktl);
        if (choices.random_test)
            ktl_script_signal_random_test();
        const bool is_missing = choices.signal_file && ktl_script_signal_file_test(choices.signal_file) != 0;
        if (is_missing)
            std::fprintf(stderr, "ERROR: open >%s<\n", choices.signal_file->c_str());
        if (!is_missing || !global_prop.no_ask)
            main_loop(leave);
    }

    leave(); // the loop also ends with the queue's window
    tvk_info_set_internal_msg_cb({});
    ktl_connect_clear_cache();
    if (global_prop.signal_test)
        ktl_script_signal_send("signal-script-print-added-signals");
    dbg_printf("ktl_main: KtlExit\n");
}
