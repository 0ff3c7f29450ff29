// The device finder's actions on the scanners themselves.
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/skv_info_show.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/scanners/device_finder_parts.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

namespace ktl::finder {

namespace {

constexpr const char *FIRMWARE_SETTING = "KtlProperties.ScannerFirmware";

// The definitions of the selected scanners. With `must_be_on` the operator is told of those that are left
// out.
std::vector<ktl_scanner_cfg_t> selected_scanners(TvkDeviceFinder *self, bool must_be_on) {
    const list_view &list = self->m.list;
    std::vector<ktl_scanner_cfg_t> scanners;
    bool any_off = false;
    for (list_view::row row : list.selected()) {
        if (must_be_on && list.text(row, COL_ONOFF) != "On")
            any_off = true;
        else
            scanners.push_back({.scanner_id = list.text(row, COL_SCANNER_ID),
                                .host = list.text(row, COL_HOST),
                                .ip2 = list.text(row, COL_IP2),
                                .proxy = list.text(row, COL_PROXY),
                                .mac = list.text(row, COL_MAC),
                                .mac2 = list.text(row, COL_MAC2)});
    }
    if (any_off) // without waiting: the others go ahead
        tvk_status_msg_box(nullptr, TVK_STATUS_INFO,
                           lingo_get_string("device-finder", "One or more scanners are off"));
    return scanners;
}

// Also below the list, since on a small screen that column is out of sight.
void show_status(TvkDeviceFinder *self, list_view::row row, const std::string &text, bool is_running) {
    list_view &list = self->m.list;
    list.set(row, COL_STATUS, text);
    if (text.empty())
        tvk_status_line_set_text(self->m.status, STATUS_LINE_NONE, "");
    else
        tvk_status_line_set_text(self->m.status, is_running ? STATUS_LINE_WORK : STATUS_LINE_INFO,
                                 valid_utf8(list.text(row, COL_NAME) + ": " + text));
}

void take_report(TvkDeviceFinder *self, list_view::row row, cstr host,
                 const std::optional<scanner_items> &reported) {
    list_view &list = self->m.list;
    std::string id = list.text(row, COL_SCANNER_ID);
    list.set(row, COL_ONOFF, reported ? "On" : "Off");
    if (!reported)
        return;
    // Another program may have removed it meanwhile.
    if (ktl_scanner_cfg_exist(nullptr, id) && store_scanner_items(scanner_file(id), host, *reported))
        show_scanner(self, row, ktl_scanner_cfg_read_file(nullptr, id));
    else
        show_status(self, row, lingo_get_string("scanner-edit", "ERROR: open scanner definition file"),
                    false);
}

// Shows how far the actions are, and forgets those that have ended. True while any is left.
bool follow_actions(TvkDeviceFinder *self) {
    auto &m = self->m;
    std::erase_if(m.actions, [&](const auto &entry) {
        const auto &[id, action] = entry;
        const scanner_action::result_t *result = action.result();
        if (std::optional<list_view::row> row = m.list.find(COL_SCANNER_ID, id)) {
            show_status(self, *row, result ? result->status : action.progress(), !result);
            if (result && action.kind() == scanner_action::REFRESH)
                take_report(self, *row, action.host(), result->reported);
        }
        return result != nullptr;
    });
    return !m.actions.empty();
}

void browse_firmware(TvkDeviceFinder *self) {
    auto &m = self->m;
    std::optional<std::string> file =
        file_sel_read(GTK_WIDGET(self), lingo_get_string("device-finder", "Select firmware"),
                      tvk_split_path(m.firmware), tvk_split_file_part(m.firmware));
    if (!file || self->parent.m.destroyed)
        return;
    m.firmware = *file;
    gtk_label_set_text(GTK_LABEL(m.label_firmware), valid_utf8(m.firmware).c_str());
    ktl_env_cfg_set_str(nullptr, FIRMWARE_SETTING, m.firmware);
}

// One action for a scanner at a time.
void start(TvkDeviceFinder *self, scanner_action::kind_t kind) {
    auto &m = self->m;
    if (kind == scanner_action::UPDATE && m.firmware.empty()) {
        browse_firmware(self);
        if (m.firmware.empty())
            return;
    }
    bool must_be_on = kind != scanner_action::REFRESH && kind != scanner_action::WAKE_UP;
    for (const ktl_scanner_cfg_t &scanner : selected_scanners(self, must_be_on))
        m.actions.try_emplace(scanner.scanner_id, kind, scanner, m.firmware);
    if (follow_actions(self))
        m.action_timer.start(100, [self] { return follow_actions(self); });
}

void show_settings(TvkDeviceFinder *self) {
    auto &m = self->m;
    for (const ktl_scanner_cfg_t &scanner : selected_scanners(self, true)) {
        std::shared_ptr<skv_par_t> set = read_scanner_settings(GTK_WIDGET(self), scanner.host, scanner.proxy);
        if (self->parent.m.destroyed || (!set && !m.parbox))
            return;
        if (!m.parbox) {
            m.parbox = tvk_parbox_top_new(TVK_PARBOX_ALL_ON);
            tvk_parbox_top_set_native(m.parbox.get(), true);
            // In a group of its own a modal finder does not block it.
            ref<GtkWindowGroup> group = ref<GtkWindowGroup>::adopt(gtk_window_group_new());
            gtk_window_group_add_window(group.get(), GTK_WINDOW(m.parbox.get()));
        }
        gtk_window_set_title(GTK_WINDOW(m.parbox.get()), valid_utf8(scanner.host).c_str());
        tvk_parbox_top_set(m.parbox.get(), set);
        gtk_widget_show_all(m.parbox.get());
    }
}

void show_info(TvkDeviceFinder *self) {
    std::string file =
        gen_path({KTL_ENV->path_log.empty() ? KTL_ENV->path_tmp : KTL_ENV->path_log, "settings-tmp-file"});
    weak finder(GTK_WIDGET(self));
    for (const ktl_scanner_cfg_t &scanner : selected_scanners(self, true)) {
        std::shared_ptr<skv_par_t> set = read_scanner_settings(finder.get(), scanner.host, scanner.proxy);
        if (finder && skv_info_show(finder.get(), set, file, scanner.host, scanner.proxy) != 0)
            tvk_status_msg_box(finder.get(), TVK_STATUS_ERROR,
                               lingo_get_string("device-finder", "ERROR: write report"));
    }
}

void open_page(TvkDeviceFinder *self, const char *page) {
    for (const ktl_scanner_cfg_t &scanner : selected_scanners(self, false))
        glade_util_url_show("http://" + scanner.host + "/" + page);
}

constexpr struct {
    lingo_text label, tip;
    scanner_action::kind_t kind;
} action_buttons[] = {
    {lingo_text("device-finder", "_Refresh"), lingo_text("device-finder", "Refresh Scanner infos"),
     scanner_action::REFRESH},
    {lingo_text("device-finder", "_Shutdown"), lingo_text("device-finder", "Shutdown Scanner"),
     scanner_action::SHUT_DOWN},
    {lingo_text("device-finder", "_Reboot"), lingo_text("device-finder", "Reboot Scanner"),
     scanner_action::REBOOT},
    {lingo_text("device-finder", "_Wakeup"), lingo_text("device-finder", "Wakeup Scanner"),
     scanner_action::WAKE_UP},
    {lingo_text("device-finder", "_Update"), lingo_text("device-finder", "Update Scanner"),
     scanner_action::UPDATE},
};

constexpr std::pair<const char *, const char *> web_pages[] = {
    {"Scanner(Main)", ""},
    {"Setup(User)", "cgi/setupmenu.cgi"},
    {"Setup(Poweruser)", "cgi/slogin.cgi?setup+Poweruser"},
    {"Setup(Admin)", "cgi/slogin.cgi?setup+Admin"},
};

} // namespace

void stop_selected(TvkDeviceFinder *self) {
    for (const ktl_scanner_cfg_t &scanner : selected_scanners(self, false))
        if (auto running = self->m.actions.find(scanner.scanner_id); running != self->m.actions.end())
            running->second.stop();
}

void add_expert_actions(TvkDeviceFinder *self) {
    auto &m = self->m;
    auto &areas = self->parent.m;
    m.firmware = ktl_env_cfg_get_str(nullptr, FIRMWARE_SETTING, "");
    m.label_firmware = label(valid_utf8(m.firmware), "dim");
    gtk_label_set_ellipsize(GTK_LABEL(m.label_firmware), PANGO_ELLIPSIZE_START);
    m.status = TVK_STATUS_LINE(tvk_status_line_new());
    pack(areas.user_area, {m.label_firmware, GTK_WIDGET(m.status)});

    for (const auto &[text, tip, kind] : action_buttons)
        m.for_some.push_back(tvk_box_add_button(areas.button_area2, text.str(), tip.str(),
                                                [self, kind = kind] { start(self, kind); }));
    tvk_box_add_button(areas.button_area2, lingo_get_string("device-finder", "_Browse"),
                       lingo_get_string("device-finder", "Browse firmware file"),
                       [self] { browse_firmware(self); });

    auto add_for_one = [&](cstr text, cstr tip, std::function<void()> action) {
        m.for_one.push_back(tvk_box_add_button(areas.button_area3, text, tip, std::move(action)));
    };
    add_for_one(lingo_get_string("device-finder", "_Settings"),
                lingo_get_string("device-finder", "Get scanner settings"), [self] { show_settings(self); });
    add_for_one(lingo_get_string("device-finder", "_Info"),
                lingo_get_string("device-finder", "Get scanner infos"), [self] { show_info(self); });
    for (auto [text, page] : web_pages)
        add_for_one(text, nullptr, [self, page = page] { open_page(self, page); });

    connect(self, "destroy", self, [&m] {
        m.action_timer.stop();
        for (auto &[id, action] : m.actions)
            action.stop(); // all of them, before the first is waited for
        m.actions.clear();
        if (m.parbox)
            gtk_widget_destroy(m.parbox.get());
    });
}

} // namespace ktl::finder
