// The scan tool's layout, its two sides, and its window.
#include "gui/scan-tool/scan_tool_parts.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/scanning/window_commands.h"
#include "gui/script/module.h"
#include "gui/script/tvk_script.h"
#include "gui/settings/tvk_ctrl.h"
#include "gui/settings/tvk_settings.h"
#include "gui/signals/command.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"

using namespace ktl::scan_tool;

// Builds the scan tool as a widget with its bars and two views, and puts it into a window of its
// own. The settings handed to tvk_scan_tool_set_skv_par reach all parts, and follow_settings
// derives from them whether this is a rescan and whether the sheet has two sides. arrange_views
// then shows one view or both and makes the front active. Commands arrive as script signals, which
// init adds once the layout, scanner and hotkeys exist, and which destroy removes before it waits
// for the scanner.
void ktl::scan_tool::add_command(TvkScanTool *tool, cstr signal, script_signal_func_t func) {
    ktl::add_command(tool, tvk_default_status_func(tool->m.statusWin), signal, std::move(func));
}

namespace {

// duplex_on comes from the settings and duplex_view from the operator. They are kept apart, so the
// wish for two views outlasts a spell with duplex off.
bool shows_both_sides(const TvkScanTool *self) {
    return self->m.duplex_on && self->m.duplex_view;
}

// Called when a view gets the focus and whenever the views are arranged. Both views are told, so
// the former one loses its mark.
void activate(TvkScanTool *self, GtkWidget *active) {
    self->m.active_view = active;
    for (GtkWidget *view : self->m.views) {
        tvk_view_set_selected(view, view == active ? lingo_get_string("scantool", "Selected") : nullptr,
                              view == active);
        tvk_view_set_active(view, view == active);
    }
    // Reads active_view, so it has to come after the assignment above.
    show_area_state(self);
}

void arrange_views(TvkScanTool *self) {
    const auto &m = self->m;
    const bool both = shows_both_sides(self);
    gtk_widget_set_name(m.views[SCAN_TOOL_FRONT], both ? "TvkViewScanTool01" : "TvkViewScanTool00");
    ktl::set_shown(m.views[SCAN_TOOL_BACK], both);
    // The back may just have been hidden, and the commands must not go on working on a view that
    // nobody sees.
    activate(self, m.views[SCAN_TOOL_FRONT]);
    // Only a sensitive signal passes its value on.
    ktl_script_signal_set_sensitive("signal-tool-set-duplex-view", true);
    ktl_script_signal_update("signal-tool-set-duplex-view", m.duplex_view ? "1" : "0");
    // While duplex is off the choice stays visible but cannot be changed.
    ktl_script_signal_set_sensitive("signal-tool-set-duplex-view", m.duplex_on);
}

// Runs at each change of the settings, and so acts only on what differs from the last time.
void follow_settings(TvkScanTool *self) {
    auto &m = self->m;
    const bool rescan = skv_par_get_active_mode(m.skv_par.get()) & ktl::RESCAN_SETTINGS;
    // The new value is stored before the refresh, so a call that came back here from it would find
    // nothing to do.
    if (std::exchange(m.rescan, rescan) != rescan)
        tvk_settings_refresh(m.settingsWin);
    // Not in the active mode only: a rescan does not change how many sides the sheet was scanned with.
    const skv_par_entry_t *duplex = m.skv_par.entry("duplex", SKV_PAR_ALL_MODES);
    // Settings without a duplex entry count as one-sided, as do missing settings.
    const bool duplex_on = duplex && duplex->par == "on";
    // Leaving here keeps the active view: arrange_views would move it to the front at every
    // unrelated change.
    if (std::exchange(m.duplex_on, duplex_on) == duplex_on)
        return;
    LogPrint(1, "tvk_scan_tool_update: duplex_on = %d\n", duplex_on);
    arrange_views(self);
}

// The status line must exist already, since the view gets a function that writes to it.
GtkWidget *new_view(TvkScanTool *self, const char *name) {
    GtkWidget *view = tvk_view_new(name, 0);
    gtk_widget_set_name(view, name);
    tvk_view_create_toolbar_top(view, VIEW_APP_SCAN_TOOL);
    tvk_view_create_toolbox(view);
    tvk_view_set_popup_menu(view);
    tvk_view_set_status_func(view, tvk_default_status_func(self->m.statusWin));
    tvk_view_set_focus_cb(view, [self, view] { activate(self, view); });
    tvk_view_cleanup(view, lingo_get_string("scantool", "Scan a sheet, then draw its areas"));
    tvk_view_get_tool_root(view).status_func = [self](cstr text) {
        // Texts can still come while the widget is being taken down, when the label may be gone.
        if (self->m.destroyed)
            return;
        gtk_label_set_text(GTK_LABEL(self->m.tool_status), text.c_str());
        show_area_state(self);
    };
    return view;
}

// Only builds and packs the widgets; the settings stay empty until tvk_scan_tool_set_skv_par. The
// menu needs the accelerator group, so that has to be made first.
void lay_out(TvkScanTool *self) {
    auto &m = self->m;
    GtkWidget *menu = tvk_script_from_file(gen_path({KTL_ENV->path_scripte, "tool-menu.ktl-scr"}),
                                           "tool-menu", m.accel_group.get());
    m.tool_ctrl = tvk_tool_ctrl_new(~TVK_TOOL_CTRL_KTL);
    m.settingsWin = tvk_settings_new(0);
    tvk_settings_set_app(m.settingsWin, TVK_SETTINGS_APP_TOOL);
    tvk_settings_set(m.settingsWin, nullptr);
    // Made before the views, because new_view hands it on to them.
    m.statusWin = tvk_status_new();
    tvk_status_set_app(m.statusWin, SIGNAL_APP_TOOL);
    m.tool_status = ktl::label("", "dim");
    gtk_label_set_width_chars(GTK_LABEL(m.tool_status), 36); // its texts must not move the status line
    m.key_hbox = gtk_hbox_new(TRUE, 0);

    m.views = {new_view(self, "TvkViewScanTool01"), new_view(self, "TvkViewScanTool02")};
    GtkWidget *sides = ktl::row({ktl::grow(m.views[SCAN_TOOL_FRONT]), ktl::grow(m.views[SCAN_TOOL_BACK])});
    // Gives both sides the same width when the back is shown.
    gtk_box_set_homogeneous(GTK_BOX(sides), TRUE);
    ktl::pack(GTK_WIDGET(self), {menu, m.tool_ctrl, m.settingsWin, ktl::grow(sides), m.key_hbox,
                                 ktl::row({ktl::grow(m.statusWin), ktl::padded(m.tool_status, 6, 0)})});
}

void add_program_commands(TvkScanTool *self) {
    using call_t = const script_signal_call_t &;
    auto &m = self->m;
    GtkWidget *widget = GTK_WIDGET(self);
    add_command(self, "signal-tool-about", [widget] { tvk_about(widget); });
    add_command(self, "signal-tool-help", [widget] {
        ktl::show_pdf(widget, gen_path({KTL_ENV->path_docu, "Ketterly Manual.pdf"}));
    });
    add_command(self, "signal-tool-save-log", [widget] { ktl::save_log_files(widget); });
    add_command(self, "signal-tool-settings", [] {}); // its settings bar is always there
    add_command(self, "signal-tool-exit", [self, &m](call_t call) {
        // The scanner may refuse, and then the question whether to close is not even asked.
        if (!m.scanner->refuses(call.flags))
            tvk_scan_tool_exit(self);
    });
    add_command(self, "signal-tool-edit-hotkey", [widget, &m](call_t call) {
        if (!m.scanner->refuses(call.flags))
            m.hotkeys->edit(widget, "TvkScantoolHotkey");
    });
}

// GTK may emit "destroy" more than once, so the flag lets only the first pass work. The reference
// keeps the object alive until the last line.
void destroy(TvkScanTool *self) {
    auto &m = self->m;
    const ktl::ref alive(self);
    if (std::exchange(m.destroyed, true))
        return;
    LogPrint(1, "tvk_scan_tool_destroy: entry\n");
    // The commands and the settings are cut off first, so that neither can start anything new
    // during the wait below.
    ktl_script_signal_rem_dst(self);
    m.skv_par.bind(nullptr);
    script_module_set_skv_par(nullptr, SCRIPT_SLOT_TOOL);
    // The callbacks of the engine hold a bare pointer to the tool, so the scan must be over before
    // the tool goes.
    m.scanner->stop_and_wait();
    m.hotkeys->set_table(nullptr);
    LogPrint(1, "tvk_scan_tool_destroy: exit\n");
}

} // namespace

// The order matters: the scanner needs the status line from lay_out, the hotkeys need the scanner
// and the key row, and destroy uses both. arrange_views comes last because it already sends
// signals.
static void tvk_scan_tool_init(TvkScanTool *self) {
    auto &m = self->m;
    m.accel_group = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    lay_out(self);
    m.scanner.emplace(m.statusWin, GLOBAL_SCAN_TOOL, "scan-tool-");
    // The engine works in the same folder that sheet_files names, so show_sheet only has to rename
    // there.
    skv_scan_set_tmp_dir(m.scanner->engine(), m.folder.path());
    m.hotkeys.emplace(*m.scanner, m.statusWin, m.key_hbox, HOTKEY_APP_TOOL);
    ktl::connect(self, "destroy", nullptr, [self] { destroy(self); });
    m.skv_par.attach(GTK_WIDGET(self), [self] { follow_settings(self); });
    add_scan_commands(self);
    add_area_commands(self);
    add_program_commands(self);
    ktl::add_view_signals(GTK_WIDGET(self), m.statusWin, "signal-tool-", [&m] { return m.active_view; });
    arrange_views(self);
}

GType tvk_scan_tool_get_type() {
    return ktl::widget_type<TvkScanTool, tvk_scan_tool_init>(GTK_TYPE_VBOX, "TvkScanTool");
}

GtkWidget *tvk_scan_tool_new(GtkWidget *mainWin) {
    TvkScanTool *self = TVK_SCAN_TOOL(g_object_new(tvk_scan_tool_get_type(), nullptr));
    auto &m = self->m;
    // Known only after init, so whatever uses mainWin, such as the setup and the exit, has to wait
    // until this function is done.
    m.mainWin = mainWin;
    gtk_window_add_accel_group(GTK_WINDOW(mainWin), m.accel_group.get());
    m.hotkeys->set_table(hotkey_init(mainWin));
    return GTK_WIDGET(self);
}

// Puts the pointer back to the change tool and names the scanner in the title: host "desk" gives
// "Scan Tool - desk" if the text is not translated, and an empty host gives the bare name.
void tvk_scan_tool_setup(TvkScanTool *tool, cstr host, cstr proxy) {
    auto &m = tool->m;
    ktl_script_signal_send("signal-tool-change", "1");
    m.scanner->set_address(host, proxy);
    std::string title = lingo_get_string("job", "Scan Tool");
    if (!host.empty())
        title += " - " + host.str();
    // GTK takes titles only as valid UTF-8, which a host name from a file need not be.
    gtk_window_set_title(GTK_WINDOW(m.mainWin.get()), ktl::valid_utf8(title).c_str());
}

// All parts share the one settings object, so a change made in one bar is seen by the others.
void tvk_scan_tool_set_skv_par(TvkScanTool *tool, std::shared_ptr<skv_par_t> par) {
    auto &m = tool->m;
    script_module_set_skv_par(par, SCRIPT_SLOT_TOOL);
    m.skv_par.bind(par);
    for (GtkWidget *view : m.views)
        tvk_view_set_skv_par(view, par);
    tvk_tool_ctrl_set_skv_par(m.tool_ctrl, par);
    tvk_settings_set(m.settingsWin, par);
    // Called directly, so that the rescan and duplex flags fit the new settings at once and not
    // only after their next change.
    follow_settings(tool);
}

void tvk_scan_tool_set_duplex_view(TvkScanTool *tool, bool on) {
    // Refused when the settings have no duplex entry at all. With an entry that is off the wish is
    // kept, and the back appears once duplex is turned on.
    tool->m.duplex_view = on && tool->m.skv_par.entry("duplex", SKV_PAR_ALL_MODES);
    arrange_views(tool);
}

void tvk_scan_tool_set_direction(TvkScanTool *tool, int direction) {
    for (GtkWidget *view : tool->m.views)
        tvk_view_set_direction(view, direction);
}

void tvk_scan_tool_set_focus(TvkScanTool *tool) {
    tvk_view_edit_active(tool->m.active_view, true);
}

std::optional<std::string> tvk_scan_tool_get_save_str(TvkScanTool *tool, int side) {
    return tvk_view_get_save_str(view_of(tool, side));
}

void tvk_scan_tool_set_save_str(TvkScanTool *tool, cstr save_str, unsigned flags, int side) {
    tvk_view_set_save_str(view_of(tool, side), save_str, flags);
}

// The back is empty without duplex. With duplex and two views it comes from its own view, and with
// duplex and one view it comes from the areas of the front, mirrored.
std::vector<std::string> tvk_scan_tool_get_parlist(TvkScanTool *tool, int side) {
    const bool is_back = side == SCAN_TOOL_BACK, is_mirrored = is_back && tvk_scan_tool_is_schnipsel(tool);
    if (is_back && !tool->m.duplex_on)
        return {};
    GtkWidget *view = view_of(tool, is_mirrored ? SCAN_TOOL_FRONT : side);
    const std::string name = tvk_view_edit_get(view);
    // Filed under the view that was read, so a mirrored back notes its name for the front.
    tool->m.used_names[view == tool->m.views[SCAN_TOOL_BACK]] = name;
    return tvk_view_gen_parlist(view, is_mirrored, is_back, tool_model_info_item("user_name", name), 1);
}

// Both sides are scanned but only the front is shown, so its areas have to serve for the back as
// well.
bool tvk_scan_tool_is_schnipsel(TvkScanTool *tool) {
    return tool->m.duplex_on && !tool->m.duplex_view;
}

// False during a scan, even if an older image is still shown. The back is asked only when it is
// visible.
bool tvk_scan_tool_if_image_present(TvkScanTool *tool) {
    const auto &m = tool->m;
    return !m.scanner->is_running() && tvk_view_if_image_present(m.views[SCAN_TOOL_FRONT])
           && (!shows_both_sides(tool) || tvk_view_if_image_present(m.views[SCAN_TOOL_BACK]));
}

bool tvk_scan_tool_shows(TvkScanTool *tool, const std::shared_ptr<ktl::scanned_sheet> &sheet) {
    const auto &sheets = tool->m.sheets;
    // Compares the object itself, not its content. With both sides in view they must come from the
    // same sheet.
    return sheets[SCAN_TOOL_FRONT] == sheet && (!shows_both_sides(tool) || sheets[SCAN_TOOL_BACK] == sheet);
}

// Clears a name only if it is still the one last used: after "invoice" was used, a field that now
// reads "letter" is kept for the next pages.
void tvk_scan_tool_drop_used_names(TvkScanTool *tool) {
    for (int side : {SCAN_TOOL_FRONT, SCAN_TOOL_BACK})
        if (tvk_view_edit_get(view_of(tool, side)) == tool->m.used_names[side])
            tvk_view_edit_set(view_of(tool, side), "");
}

// Returns 1 when the operator wants to stay, and 0 when the tool is closed or was destroyed while
// the question was open.
int tvk_scan_tool_exit(TvkScanTool *tool) {
    auto &m = tool->m;
    const ktl::ref alive(tool);
    const int answer = tvk_status_put(m.statusWin, lingo_get_string("common", "Close Scan Tool Y/N ?"),
                                      TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_YES_NO | TVK_STATUS_QUESTION);
    // The status line may be gone with the tool, so this comes before any further use of it.
    if (m.destroyed)
        return 0;
    if (answer != TVK_ANSWER_YES) {
        // Takes the question off the status line again.
        tvk_status_put(m.statusWin, "", TVK_STATUS_DISPLAY | TVK_STATUS_NONE);
        return 1;
    }
    // Destroys the tool along with its window; the reference above keeps m valid for the rest of
    // the function.
    gtk_widget_destroy(m.mainWin.get());
    LogPrint(1, "tvk_scan_tool_exit: exit\n");
    return 0;
}

static void tvk_scan_tool_top_init(TvkTop *self) {
    // The size the window asks for, in place of what TvkTop sets.
    self->m.geometry.size_w = 1200;
    self->m.geometry.size_h = 700;
}

GType tvk_scan_tool_top_get_type() {
    return ktl::widget_type<TvkTop, tvk_scan_tool_top_init>(TVK_TYPE_TOP, "TvkScanToolTop");
}

GtkWidget *tvk_scan_tool_top_new() {
    GtkWidget *window = GTK_WIDGET(g_object_new(tvk_scan_tool_top_get_type(), nullptr));
    TvkScanTool *tool = TVK_SCAN_TOOL(tvk_scan_tool_new(window));
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(tool));
    ktl::connect(window, "focus-in-event", tool, [tool] {
        tvk_scan_tool_set_focus(tool);
        // False lets GTK go on with its own handling of the focus.
        return false;
    });
    ktl::connect(window, "delete-event", tool, [window] {
        const ktl::weak<> alive(window);
        LogPrint(1, "scan_tool_delete_event: entry\n");
        // Goes through the command and not straight to tvk_scan_tool_exit, so the scanner can
        // refuse here too. The window may be gone afterwards, hence the weak reference.
        ktl_script_signal_send("signal-tool-exit");
        if (!alive)
            LogPrint(1, "scan_tool_delete_event: exit\n");
        // True keeps GTK from destroying the window by itself, which would pass over the
        // operator's answer.
        return true;
    });
    return window;
}

TvkScanTool *tvk_scan_tool_top_get_scan_tool_win(GtkWidget *window) {
    // Relies on the tool being the direct child of the window, as tvk_scan_tool_top_new adds it.
    return TVK_SCAN_TOOL(gtk_bin_get_child(GTK_BIN(window)));
}
