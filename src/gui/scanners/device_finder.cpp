#include "gui/scanners/device_finder.h"

#include "base/core/format.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/scanners/device_finder_parts.h"
#include "gui/scanners/scanner_edit.h"
#include "gui/scanners/skv_connect.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

#include <algorithm>

using namespace ktl::finder;
using row_t = ktl::list_view::row;

namespace {

bool device_finder_standalone = false;

constexpr int EXPERT_MODE = 0x10000;
constexpr int QUICK_SELECT_PLACES = 1000;

enum : unsigned { EXPERT = 1, SORTABLE = 2 };

// In the order shown.
constexpr struct {
    lingo_text title;
    column_t column;
    unsigned flags;
    std::string ktl_scanner_cfg_t::*member;
} columns[] = {
    {lingo_text("device-finder", "Scanner ID"), COL_SCANNER_ID, SORTABLE, &ktl_scanner_cfg_t::scanner_id},
    {lingo_text("device-finder", "Scanner name"), COL_NAME, SORTABLE, &ktl_scanner_cfg_t::name},
    {lingo_text("device-finder", "Address"), COL_HOST, SORTABLE, &ktl_scanner_cfg_t::host},
    {lingo_text("device-finder", "Proxy"), COL_PROXY, SORTABLE, &ktl_scanner_cfg_t::proxy},
    {lingo_text("device-finder", "IP2"), COL_IP2, EXPERT, &ktl_scanner_cfg_t::ip2},
    {lingo_text("device-finder", "Gateway"), COL_GATEWAY, EXPERT, &ktl_scanner_cfg_t::gateway},
    {lingo_text("device-finder", "Netmask"), COL_NETMASK, EXPERT, &ktl_scanner_cfg_t::netmask},
    {lingo_text("device-finder", "On/off"), COL_ONOFF, EXPERT | SORTABLE, nullptr},
    {lingo_text("device-finder", "Devicename"), COL_DEVICE_NAME, EXPERT, &ktl_scanner_cfg_t::device_name},
    {lingo_text("device-finder", "Host name"), COL_HOSTNAME, EXPERT, &ktl_scanner_cfg_t::hostname},
    {lingo_text("device-finder", "Firmware"), COL_FIRMWARE_VERSION, EXPERT | SORTABLE,
     &ktl_scanner_cfg_t::firmware_version},
    {lingo_text("device-finder", "LFP"), COL_LFP_VERSION, EXPERT | SORTABLE,
     &ktl_scanner_cfg_t::QM_LFPVersion},
    {lingo_text("device-finder", "HP"), COL_HP_VERSION, EXPERT | SORTABLE, &ktl_scanner_cfg_t::QM_HPVersion},
    {lingo_text("device-finder", "SC"), COL_SC_VERSION, EXPERT | SORTABLE, &ktl_scanner_cfg_t::QM_SCVersion},
    {lingo_text("device-finder", "Mac"), COL_MAC, EXPERT, &ktl_scanner_cfg_t::mac},
    {lingo_text("device-finder", "Mac2"), COL_MAC2, EXPERT, &ktl_scanner_cfg_t::mac2},
    {lingo_text("device-finder", "Status"), COL_STATUS, EXPERT | SORTABLE, nullptr},
};

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_device_finder_get_type(), TvkDeviceFinder)->m;
}

std::optional<std::string> selected_id(TvkDeviceFinder *self) {
    std::optional<row_t> row = self->m.list.first_selected();
    return row ? std::optional(self->m.list.text(*row, COL_SCANNER_ID)) : std::nullopt;
}

void setup_button_states(TvkDeviceFinder *self) {
    std::size_t count = self->m.list.selected().size();
    for (GtkWidget *button : self->m.for_one)
        gtk_widget_set_sensitive(button, count == 1);
    for (GtkWidget *button : self->m.for_some)
        gtk_widget_set_sensitive(button, count > 0);
}

void add_scanner(TvkDeviceFinder *self, const std::string &id) {
    ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
    if (!scanner.scanner_id.empty() && !scanner.hidden)
        show_scanner(self, self->m.list.append({}), scanner);
}

std::vector<std::string> known_scanners() {
    std::vector<std::string> ids =
        dir_list_stored(KTL_ENV->path_cfg_scanner).value_or(std::vector<std::string>());
    std::erase_if(ids,
                  [](const std::string &id) { return ktl::scanner_file(id) == KTL_ENV->file_scanner_list; });
    std::ranges::sort(ids);
    return ids;
}

std::vector<std::string> listed_scanners(const ktl::list_view &list) {
    std::vector<std::string> ids;
    for (row_t row : list.rows())
        ids.push_back(list.text(row, COL_SCANNER_ID));
    return ids;
}

// Selected is a scanner that has just come, else the one before, at first the one in use: whoever has
// corrected an address goes on with "Select".
void fill(TvkDeviceFinder *self) {
    ktl::list_view &list = self->m.list;
    const std::vector<std::string> before = listed_scanners(list);
    std::string chosen = selected_id(self).value_or(ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, ""));
    list.clear();
    for (const std::string &id : known_scanners())
        add_scanner(self, id);
    for (const std::string &id : listed_scanners(list))
        if (!before.empty() && !std::ranges::count(before, id))
            chosen = id;
    if (std::optional<row_t> row = list.find(COL_SCANNER_ID, chosen))
        list.select(*row);
}

// A file that is gone stays so.
void store_quick_select(TvkDeviceFinder *self, row_t row) {
    ktl::list_view &list = self->m.list;
    const std::string id = list.text(row, COL_SCANNER_ID);
    const bool on = list.flag(row, COL_QUICK_SELECT);
    if (!ktl_scanner_cfg_exist(nullptr, id) || ktl::update_shared_cfg([&](int mode) {
                                                   auto cfg = ktl_cfg_new(ktl::scanner_file(id), mode);
                                                   ktl_cfg_id_set_int(&cfg->item, "quick_select_combo", on);
                                                   return cfg;
                                               }) == 0)
        return;
    list.set_flag(row, COL_QUICK_SELECT, !on);
    tvk_error_box(self, lingo_get_string("scanner-edit", "ERROR: open scanner definition file"));
}

// For the scanner combos, which are told. Other programs may have added scanners since the list was filled.
void write_quick_select_list(const ktl::list_view &list) {
    std::vector<std::string> ids = listed_scanners(list);
    for (const std::string &id : known_scanners())
        if (!std::ranges::count(ids, id))
            ids.push_back(id);
    std::erase_if(ids, [](const std::string &id) {
        const ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
        return !scanner.qs || scanner.hidden;
    });
    ids.resize(QUICK_SELECT_PLACES);
    int error = ktl::update_shared_cfg([&ids](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(KTL_ENV->file_scanner_list, mode);
        for (int place = 0; place < QUICK_SELECT_PLACES; place++)
            ktl_cfg_id_set_str(&cfg->item, ktl::format("ScannerList.user%03d", place), ids[place]);
        return cfg;
    });
    ktl_script_signal_send("signal-script-scanner-list-changed");
    if (error)
        ktl::ui_port.message(lingo_get_string("device-finder", "ERROR: write scanner list"),
                             TVK_STATUS_ERROR);
}

void choose(TvkDeviceFinder *self) {
    if (self->m.standalone)
        return;
    self->m.id = selected_id(self);
    tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
}

// Without an id a new scanner.
void edit(TvkDeviceFinder *self, const std::optional<std::string> &id) {
    ktl::ref editor(tvk_scanner_edit_new(self->m.standalone));
    if (id) {
        tvk_scanner_edit_set_mode(editor.get(), SCANNER_EDIT_FILE);
        tvk_scanner_edit_set_file(editor.get(), ktl::scanner_file(id));
    }
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(editor.get()), GTK_WIDGET(self), true) == TVK_DIALOG_OK
        && !self->parent.m.destroyed)
        fill(self);
}

void remove(TvkDeviceFinder *self) {
    auto &m = self->m;
    std::optional<std::string> id = selected_id(self);
    if (!id
        || tvk_status_yes_no(GTK_WIDGET(self), icon_get("dlg_ask"),
                             lingo_get_string("device-finder", "Remove scanner definition?"))
               != TVK_ANSWER_YES)
        return;
    const ktl_scanner_cfg_t now = ktl_scanner_cfg_read_file(nullptr, id);
    const std::optional<row_t> shown = m.list.find(COL_SCANNER_ID, id);
    if (shown && !now.scanner_id.empty()
        && (m.list.text(*shown, COL_NAME) != ktl::valid_utf8(now.name)
            || m.list.text(*shown, COL_HOST) != ktl::valid_utf8(now.host))) {
        fill(self);
        return ktl::tell_changed_meanwhile(self, {now.name, now.host});
    }
    m.actions.erase(*id);
    if (tvk_move_file(ktl::scanner_file(id), self->m.removed / "scanner") != 0)
        return tvk_error_box(self, lingo_get_string("device-finder", "ERROR: remove scanner definition"));
    if (std::optional<row_t> row = m.list.find(COL_SCANNER_ID, id))
        m.list.remove(*row);
    gtk_widget_set_sensitive(m.button_undo, TRUE);
}

void undo(TvkDeviceFinder *self) {
    std::string id = ktl::unused_scanner_id();
    if (tvk_move_file(self->m.removed / "scanner", ktl::scanner_file(id)) != 0)
        return tvk_error_box(self, lingo_get_string("device-finder", "ERROR: restore scanner definition"));
    add_scanner(self, id);
    gtk_widget_set_sensitive(self->m.button_undo, FALSE);
}

void add_list(TvkDeviceFinder *self, bool is_expert) {
    ktl::list_view &list = self->m.list;
    GtkWidget *pane = list.create(self, COLUMNS);
    gtk_widget_set_size_request(pane, is_expert ? 1280 : 600, 240);
    ktl::pack(self->parent.m.user_area, {ktl::grow(pane)});
    for (const auto &column : columns)
        if (is_expert || !(column.flags & EXPERT))
            list.add_text_column(column.title.str(), column.column, column.flags & SORTABLE);
    list.add_flag_column(lingo_get_string("device-finder", "Quick select"), COL_QUICK_SELECT,
                         [self](row_t row) { store_quick_select(self, row); });
    if (is_expert)
        list.allow_several();
    list.on_selection([self] { setup_button_states(self); });
    list.on_activation([self] { choose(self); });
}

void add_buttons(TvkDeviceFinder *self, bool is_expert) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    std::vector<ktl::list_view::menu_item> menu;
    auto add = [&](cstr label, cstr tip, cstr in_menu, const std::function<void()> &action) {
        menu.push_back({in_menu.str(), tvk_dialog_add_button(dialog, nullptr, label, tip, action), action});
        return menu.back().button;
    };
    if (!m.standalone)
        m.for_one.push_back(add(lingo_get_string("device-finder", "_Select"),
                                lingo_get_string("device-finder", "Select scanner"),
                                lingo_get_string("job-browser", "Select"), [self] { choose(self); }));
    add(lingo_get_string("device-finder", "_Add"), lingo_get_string("device-finder", "Add new scanner"),
        lingo_get_string("job-browser", "Add"), [self] { edit(self, std::nullopt); });
    m.for_one.push_back(
        add(lingo_get_string("device-finder", "_Edit"), lingo_get_string("device-finder", "Edit scanner"),
            lingo_get_string("job-browser", "Edit"), [self] { edit(self, selected_id(self)); }));
    m.for_one.push_back(add(lingo_get_string("device-finder", "_Remove"),
                            lingo_get_string("device-finder", "Remove selected scanner"),
                            lingo_get_string("job-browser", "Remove"), [self] { remove(self); }));
    m.button_undo = add(lingo_get_string("device-finder", "_Undo"),
                        lingo_get_string("device-finder", "Undo remove scanner"),
                        lingo_get_string("job-browser", "Undo"), [self] { undo(self); });
    gtk_widget_set_sensitive(m.button_undo, FALSE);
    m.list.set_menu(std::move(menu));

    if (is_expert)
        tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Stop"),
                              lingo_get_string("device-finder", "Stop selected"),
                              [self] { stop_selected(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Close"),
                          lingo_get_string("device-finder", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
}

} // namespace

void ktl::finder::show_scanner(TvkDeviceFinder *self, row_t row, const ktl_scanner_cfg_t &scanner) {
    for (const auto &column : columns)
        if (column.member)
            self->m.list.set(row, column.column, scanner.*column.member);
    self->m.list.set_flag(row, COL_QUICK_SELECT, scanner.qs);
}

static void tvk_device_finder_init(TvkDeviceFinder *self) {
    auto &areas = self->parent.m;
    self->m.standalone = device_finder_standalone;
    bool is_expert = self->m.standalone || global_prop.tvk_mode & EXPERT_MODE;
    gtk_widget_set_name(GTK_WIDGET(self), "DeviceFinder");
    tvk_dialog_set_title(&self->parent, lingo_get_string("device-finder", "Device Finder"));
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    for (GtkWidget *box : {areas.user_area, areas.button_area, areas.button_area2, areas.button_area3})
        gtk_box_set_homogeneous(GTK_BOX(box), FALSE);

    add_list(self, is_expert);
    add_buttons(self, is_expert);
    if (is_expert)
        add_expert_actions(self);
    // The rows have as many buttons each, so they end alike.
    auto widths = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
    for (GtkWidget *row : {areas.button_area, areas.button_area2, areas.button_area3})
        gtk_container_foreach(
            GTK_CONTAINER(row),
            [](GtkWidget *button, gpointer group) {
                gtk_size_group_add_widget(static_cast<GtkSizeGroup *>(group), button);
            },
            widths.get());
    setup_button_states(self);
    ktl::connect(self, "show", self, [self] { fill(self); });
    // However it is left, or the combos would miss what was changed.
    ktl::connect(self, "hide", self, [self] { write_quick_select_list(self->m.list); });
}

GType tvk_device_finder_get_type() {
    return ktl::widget_type<TvkDeviceFinder, tvk_device_finder_init>(TVK_TYPE_DIALOG, "TvkDeviceFinder");
}

GtkWidget *tvk_device_finder_new() {
    return GTK_WIDGET(g_object_new(tvk_device_finder_get_type(), nullptr));
}

std::optional<std::string> tvk_device_finder_get_id(GtkWidget *widget) {
    return state(widget).id;
}

bool tvk_device_finder_if_changed(GtkWidget *widget) {
    return state(widget).id.has_value();
}

void tvk_device_finder_set_standalone(bool standalone) {
    device_finder_standalone = standalone;
}

std::optional<std::string> ktl::choose_scanner(GtkWidget *parent) {
    ref finder(tvk_device_finder_new());
    tvk_dialog_run_with_toplevel(TVK_DIALOG(finder.get()), parent, true);
    return tvk_device_finder_get_id(finder.get());
}

int main_device_finder(int, char **) {
    tvk_device_finder_set_standalone(true);
    tvk_skv_connect_set_standalone(true);
    tvk_skv_connect_set_auto_close(true);
    ktl::ref finder(tvk_device_finder_new());
    gtk_widget_show_all(finder.get()); // not modal: reports open beside it
    tvk_dialog_run(TVK_DIALOG(finder.get()));
    gtk_widget_destroy(finder.get());
    return 0;
}
