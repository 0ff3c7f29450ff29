#include "gui/signals/hotkey_panel.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/net/tvk_inet.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/work_folder.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/toolbar.h"
#include "gui/toolkit/widget.h"
#include "skv-client/session/skv.h"

#include <fcntl.h>
#include <future>

using TvkHotkeyBox = GtkHBox;
using TvkHotkeyBoxClass = GtkHBoxClass;
G_DEFINE_TYPE(TvkHotkeyBox, tvk_hotkey_box, GTK_TYPE_HBOX)

static void tvk_hotkey_box_class_init(TvkHotkeyBoxClass *) {}

static void tvk_hotkey_box_init(TvkHotkeyBox *self) {
    gtk_box_set_homogeneous(GTK_BOX(self), TRUE);
}

namespace {

// Two lines of nine characters. The character after a line, a blank as a rule, is dropped.
std::string panel_title(const hotkey_key_t &key) {
    if (!key.name)
        return "Missing|Title";
    std::string name = ktl::valid_utf8(*key.name);
    const char *cursor = name.c_str();
    auto next_line = [&] {
        const char *start = cursor;
        for (int length = 0; length < 9 && *cursor && *cursor != ' '; length++)
            cursor = g_utf8_next_char(cursor);
        std::string line(start, cursor);
        if (*cursor)
            cursor = g_utf8_next_char(cursor);
        return line;
    };
    std::string first = next_line();
    return first + '|' + next_line();
}

std::string panel_script(const hotkey_t &hotkey) {
    std::string script = " item ctrl \"user_main\" {\n"
                         "  default_button = 0;\n"
                         "  help_button = 0;\n"
                         "  info_button = 0;\n"
                         "  item ctrl_frame \"remote_ctrl_1\" {\n"
                         "    title = \"KTL ctrl 1\";  \n"
                         "\n";
    int count = 0;
    for (const auto &key : hotkey.list_key) {
        if (!key->remote_ctrl_id)
            continue;
        int place = std::min(count++, 5); // the panel has two rows of three
        std::string press = "set button \"" + lex_esc_str(key->remote_ctrl_id) + "\";";
        script += ktl::format("    item remote_ctrl_button \"edip_hotkey\" {\n"
                              "      x     = %d;\n"
                              "      y     = %d;\n"
                              "      title = \"%s\";\n"
                              "      cmd   = \"%s\";\n"
                              "    }\n",
                              place % 3 * 81, 20 + place / 3 * 41, lex_esc_str(panel_title(*key)).c_str(),
                              lex_esc_str(press).c_str());
    }
    return script + "  }\n}\n";
}

bool write_text(cstr file, const std::string &text, unsigned mode) {
    return tvk_write_mem_to_file(file, text, O_WRONLY | O_CREAT | O_TRUNC, mode) >= 0;
}

// Looks a name up and talks to the scanner, so not for the main thread.
void upload(const std::string &script, const std::string &file, int port,
            const std::shared_ptr<tvk_skv_t> &skv, const std::string &peer) {
    std::string address = tvk_inet_get_local_ip_for(peer).value_or(tvk_inet_get_local_ip());
    std::string head =
        ktl::format("/*edip-user*/\nremote_ip = \"%s\";\nremote_port = %d;\n", address.c_str(), port);
    int error = write_text(file, head + script, 0600) ? skv_cfg_upload(skv.get(), file) : -1;
    if (error)
        LogPrint(1, "hotkey_gen_send_edip_user_script: ERROR %d, not sent to >%s<\n", error, peer.c_str());
}

// Every call here may run the main loop, and so end the button, the table or the binding.
void run_clicked(ktl::weak<> button, std::weak_ptr<hotkey_t> table, std::weak_ptr<hotkey_key_t> binding) {
    auto print = [&](const char *text) {
        if (auto hotkey = table.lock())
            hotkey_printf(*hotkey, "%s\n", text);
    };
    // The scan that runs must not be stopped for the sake of one that would then meet another page.
    if (auto [hotkey, key] = std::pair(table.lock(), binding.lock());
        hotkey && key && hotkey_acts_now(*hotkey, *key)) {
        hotkey_execute(*hotkey, *key);
        return;
    }
    print("button test hotkey stop prozess");
    // No hard stop: the page that is being scanned is wanted, and the key itself would wait for it.
    signal_hotkey_set_stop();
    ktl_script_signal_send("signal-batch-stop");
    if (!hotkey_trylock())
        return print("test hotkey stop zuviele calls 2");
    if (global_flags.flags)
        print("test hotkey stop warte auf alten prozess 4");
    ktl::iterate_until([&] { return !global_flags.flags || global_prop.ktl_exit || !button; });
    auto hotkey = table.lock();
    auto key = binding.lock();
    if (button && hotkey && key && !global_prop.ktl_exit) {
        print("button test hotkey stop neuer hotkey prozess");
        hotkey_execute(*hotkey, *key);
    }
    hotkey_unlock();
}

} // namespace

int hotkey_gen_edip_script(const hotkey_t &hotkey, cstr file) {
    if (file.none()) {
        ktl::report("hotkey_gen_edip_script: WARNING no file\n");
        return 1;
    }
    ::unlink(file.c_str());
    if (write_text(file, panel_script(hotkey), 0666))
        return 0;
    ktl::report("hotkey_gen_edip_script: ERROR open file >%s<\n", file.c_str());
    return 1;
}

int hotkey_gen_send_edip_user_script(const hotkey_t &hotkey, cstr edip_script, int remote_port, cstr host,
                                     cstr proxy, cstr upload_file) {
    if (edip_script.none() || host.none()) {
        ktl::report("hotkey_gen_send_edip_user_script: ERROR null ptr\n");
        return 1;
    }
    if (hotkey_gen_edip_script(hotkey, edip_script) != 0)
        return 0;
    LogPrint(1, "hotkey_gen_send_edip_user_scrip: edip_user_script >%s<\n", edip_script.c_str());
    if (!remote_ctrl) {
        LogPrint(1, "hotkey_gen_send_edip_user_script: no remote control, the buttons would reach nobody\n");
        return 0;
    }
    const ktl::work_folder folder; // the name of the file is seen by the scanner
    std::string file = upload_file.optional().value_or(folder / "pad-edip-user_script");
    LogPrint(1, "hotkey_gen_send_edip_user_script: edip_user_script tmp >%s<\n", file.c_str());
    auto skv = skv_new_req();
    skv_set_host(skv.get(), host);
    skv_set_proxy(skv.get(), proxy);
    std::string script = panel_script(hotkey), peer = host.str();

    ktl_remote_ctrl_set_port(remote_port);
    ktl_remote_ctrl_start();
    ktl::iterate_until([] { return !remote_ctrl || remote_ctrl_get_port(*remote_ctrl) != 0; },
                       std::chrono::milliseconds(250));
    auto sent = std::async(std::launch::async, upload, script, file, remote_port, skv, peer);
    ktl::iterate_until([&] {
        return global_prop.ktl_exit || sent.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    skv_stop(skv.get());
    return 0;
}

GtkWidget *tvk_hotkey_box_new() {
    return gtk_widget_new(tvk_hotkey_box_get_type(), nullptr);
}

GtkWidget *init_hotkey_box(GtkWidget *box, GtkWidget *hotkey_box, hotkey_t &hotkey) {
    g_return_val_if_fail(box != NULL, nullptr);
    if (hotkey_box)
        gtk_widget_destroy(hotkey_box);
    hotkey_box = tvk_hotkey_box_new();
    GtkWidget *bar = gtk_toolbar_new();
    auto add_space = [bar] { // at both ends, so that a few buttons stand in the middle
        GtkToolItem *space = tvk_toolbar_append_space(bar);
        gtk_separator_tool_item_set_draw(GTK_SEPARATOR_TOOL_ITEM(space), FALSE);
        gtk_tool_item_set_expand(space, TRUE);
    };
    add_space();
    for (const auto &key : hotkey.list_key) {
        if (!key->name)
            continue;
        const std::string label =
            ktl::valid_utf8((hotkey_gen_text(key->state, key->key) + "  " + *key->name).substr(0, 131));
        GtkWidget *button = gtk_button_new_with_label(label.c_str());
        gtk_misc_set_padding(GTK_MISC(gtk_bin_get_child(GTK_BIN(button))), 6, 0); // as outside of toolbars
        gtk_button_set_focus_on_click(GTK_BUTTON(button), FALSE);
        ktl::connect(button, "clicked", button,
                     [button, table = hotkey.weak_from_this(), binding = std::weak_ptr(key)] {
                         run_clicked(button, table, binding);
                     });
        GtkToolItem *item =
            tvk_toolbar_append_element(bar, GTK_TOOLBAR_CHILD_WIDGET, button, nullptr, nullptr, nullptr);
        gtk_tool_item_set_homogeneous(item, TRUE);
        tvk_toolbar_set_menu_entry(item,
                                   [button, label] { return tvk_toolbar_new_button_entry(button, label); });
    }
    add_space();
    gtk_box_pack_start(GTK_BOX(hotkey_box), bar, TRUE, TRUE, 0);
    ktl::set_shown(bar, gtk_toolbar_get_n_items(GTK_TOOLBAR(bar)) > 2);
    gtk_box_pack_start(GTK_BOX(box), hotkey_box, TRUE, TRUE, 0);
    return hotkey_box;
}
