// The buttons of the four control bars, and the strip of the main window.
#include "gui/script/module.h"
#include "gui/script/scr_button.h"
#include "gui/settings/control_bar.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_help.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

#include <algorithm>

namespace {

using ktl::bar_button;
using enum ktl::bar_item;

// clang-format off
constexpr bar_button scan_buttons[] = {
    {button, TVK_SCAN_CTRL_BATCH, "save_to_file", "signal-ktl-batch-scan",
     lingo_text("toolbar 0", "Batch scan"), "remote-ktl-batch-scan", "signal-pad-batch-scan"},
    {button, TVK_SCAN_CTRL_SINGLE, "save_one_to_file", "signal-ktl-single-scan",
     lingo_text("toolbar 0", "Single scan"), "remote-ktl-single-scan", "signal-pad-single-scan"},
    {button, TVK_SCAN_CTRL_SCAN_STOP, "scan_stop", "signal-ktl-scan-stop",
     lingo_text("toolbar 0", "Scan stop"), "remote-ktl-scan-stop"},
    {line},
    {rescan, TVK_SCAN_CTRL_RESCAN, "rescan", "signal-ktl-toggle-rescan",
     lingo_text("toolbar 0", "Rescan"), nullptr, "signal-pad-toggle-rescan"},
    {duplex, 0, "duplex", nullptr, lingo_text("toolbar 0", "Duplex scan on/off")},
    {scan_mode, TVK_SCAN_CTRL_SCAN_MODE, nullptr, nullptr, lingo_text("toolbar 0", "Scanmodes")},
    {line},
    {button, TVK_SCAN_CTRL_STOP, "stop", "signal-stop", lingo_text("toolbar 0", "Stop immediately")},
    {button, TVK_SCAN_CTRL_CAPTUREPAD, "capturepad", "signal-ktl-capturepad",
     lingo_text("toolbar 0", "CapturePad"), "remote-ktl-capturepad"},
    {button, TVK_SCAN_CTRL_SCAN_TOOL, "scan_tool", "signal-ktl-scantool",
     lingo_text("toolbar 0", "ScanTool"), "remote-ktl-scantool"},
    {line},
    {button, TVK_SCAN_CTRL_KTL, "switch-to-ktl", "signal-ktl-show-ktl", lingo_text("toolbar 0", "Switch to KTL")},
};

// Neither this table nor that of the tool bar has pad signals, unlike the scan and KTL tables. The
// external viewer has flag 0, so no bit in a flag word stands for it.
constexpr bar_button img_buttons[] = {
    {toggle, TVK_IMG_CTRL_INSERT, "insert_file", "signal-img-mng-toggle-insert-mode",
     lingo_text("toolbar 0", "Insert mode")},
    {toggle, TVK_IMG_CTRL_REPLACE, "replace", "signal-img-mng-toggle-replace-mode",
     lingo_text("toolbar 0", "Replace mode")},
    {line},
    {button, TVK_IMG_CTRL_DELETE, "delete_file", "signal-img-mng-delete-image",
     lingo_text("toolbar 0", "Delete image")},
    {button, TVK_IMG_CTRL_INSERT_DELETED, "insert_deleted_file", "signal-img-mng-insert-deleted",
     lingo_text("toolbar 0", "Insert last deleted image")},
    {line},
    {button, TVK_IMG_CTRL_SAVE, "file_save", "signal-img-mng-save", lingo_text("toolbar 0", "Save selected image")},
    {line},
    {button, TVK_IMG_CTRL_WINDOW, "window_count", "signal-img-mng-window-count",
     lingo_text("toolbar 0", "Change window count")},
    {line},
    {button, 0, "external-image-viewer", "signal-img-mng-external-viewer",
     lingo_text("toolbar 0", "External image viewer"), "remote-img-mng-external-viewer"},
    {line},
};

// The job entry must stay first, because tvk_ktl_ctrl_set_app takes it by its index. The template
// chooser shares its flag with the quick-create button, so one bit stands for both.
constexpr bar_button ktl_buttons[] = {
    {button, TVK_KTL_CTRL_JOB_CREATE, "create_job", "signal-ktl-job-create",
     lingo_text("toolbar 0", "Job dialog"), nullptr, "signal-pad-setup", "EnableJobWidget"},
    {button, TVK_KTL_CTRL_JOB_SELECT, "job-select", "signal-ktl-job-select", lingo_text("toolbar 0", "Open job")},
    {button, TVK_KTL_CTRL_JOB_CREATE_QUICK, "job-create-quick", "signal-ktl-job-create-quick",
     lingo_text("toolbar 0", "Create job with current template")},
    {templates, TVK_KTL_CTRL_JOB_CREATE_QUICK, nullptr, nullptr,
     lingo_text("toolbar 0", "Select job template. (Quick Select Combo)")},
    {button, TVK_KTL_CTRL_JOB_CREATE_TEMPLATE, "job-create-template", "signal-ktl-job-create-template",
     lingo_text("toolbar 0", "Create job template")},
    {line},
    {button, TVK_KTL_CTRL_PROPERTIES, "scanner_settings", "signal-ktl-settings",
     lingo_text("toolbar 0", "Scan settings"), nullptr, "signal-pad-settings", "EnableParameterBox"},
    {line},
    {button, TVK_KTL_CTRL_FINALIZE, "finalize", "signal-ktl-finalize",
     lingo_text("toolbar 0", "Finalize job"), nullptr, nullptr, "Finalize"},
    {line},
    {button, TVK_KTL_CTRL_HOTKEY, "hotkey", "signal-ktl-edit-hotkey",
     lingo_text("toolbar 0", "Edit hotkey file"), nullptr, "signal-pad-edit-hotkey"},
    {line},
    {button, 0, "info", "signal-ktl-about", lingo_text("toolbar 0", "Info"), nullptr, "signal-pad-about"},
    {button, TVK_KTL_CTRL_HELP, "questionmark", "signal-ktl-help",
     lingo_text("toolbar 0", "Help"), nullptr, "signal-pad-help"},
    {line},
    {button, TVK_KTL_CTRL_EXIT, "exit", "signal-ktl-exit",
     lingo_text("toolbar 0", "Exit program"), nullptr, "signal-pad-exit"},
};

// tvk_tool_ctrl_touch_button looks up an entry by its flag and then the button by its icon, so the
// nonzero flags and the icons have to stay unique in this table. Several signals, such as
// "signal-stop" and "signal-ktl-toggle-rescan", are also sent by the scan bar, so a handler for
// them serves both bars.
constexpr bar_button tool_buttons[] = {
    {button, TVK_TOOL_CTRL_SINGLE, "save_one_to_file", "signal-tool-single-scan",
     lingo_text("toolbar 0", "Single scan")},
    {button, 0, "scan_stop", "signal-tool-scan-stop", lingo_text("toolbar 0", "Scan stop"), "remote-tool-scan-stop"},
    {button, TVK_TOOL_CTRL_STOP, "stop", "signal-stop", lingo_text("tool-ctrl", "Stop immediately")},
    {line},
    {button, TVK_TOOL_CTRL_SINGLE_RESCAN, "send_to_ktl", "signal-tool-save-images-to-ktl",
     lingo_text("tool-ctrl", "Save image to KTL")},
    {line},
    {rescan, TVK_TOOL_CTRL_RESCAN, "rescan", "signal-ktl-toggle-rescan", lingo_text("tool-ctrl", "Rescan Mode")},
    {line},
    {button, TVK_TOOL_CTRL_KTL, "switch-to-ktl", "signal-ktl-show-ktl", lingo_text("tool-ctrl", "Switch to ktl")},
    {line},
    {duplex, 0, "duplex", nullptr, lingo_text("toolbar 0", "Duplex scan on/off")},
    {duplex_view, 0, "double_view", "signal-tool-set-duplex-view", lingo_text("toolbar 0", "Duplex view on/off")},
    {line},
    {radio, TVK_TOOL_CTRL_MOVE, "move_image", "signal-tool-move-image", lingo_text("tool-ctrl", "Move image")},
    {line},
    {radio, TVK_TOOL_CTRL_CHANGE, "tool_move", "signal-tool-change", lingo_text("tool-ctrl", "Change")},
    {line},
    {radio, TVK_TOOL_CTRL_DESTROY, "tool_destroy", "signal-tool-remove-single", lingo_text("tool-ctrl", "Delete")},
    {button, TVK_TOOL_CTRL_DESTROY_ALL, "tool_destroy_all", "signal-tool-remove-all",
     lingo_text("tool-ctrl", "Delete all")},
    {line},
    {toggle, 0, "tool_entire_image", "signal-tool-entire-image", lingo_text("tool-ctrl", "Get entire image")},
    {line},
    {radio, TVK_TOOL_CTRL_VSPLIT, "tool_vsplit", "signal-tool-v-split",
     lingo_text("tool-ctrl", "Variable page splitting vertical")},
    {line},
    {radio, TVK_TOOL_CTRL_HSPLIT, "tool_hsplit", "signal-tool-h-split",
     lingo_text("tool-ctrl", "Variable page splitting horizontal")},
    {radio, TVK_TOOL_CTRL_EXT_VSPLIT, "tool_ext_vsplit", "signal-tool-ext-v-split",
     lingo_text("tool-ctrl", "Extended variable page splitting vertical")},
    {radio, TVK_TOOL_CTRL_EXT_HSPLIT, "tool_ext_hsplit", "signal-tool-ext-h-split",
     lingo_text("tool-ctrl", "Extended variable page splitting horizontal")},
    {radio, TVK_TOOL_CTRL_RECT, "tool_rect", "signal-tool-rectangle", lingo_text("tool-ctrl", "Scan rectangles")},
    {line},
    {auto_split, TVK_TOOL_CTRL_ASPLIT, "tool_asplit", "signal-tool-asplit",
     lingo_text("tool-ctrl", "Automatic splitting")},
    {line},
    {button, TVK_TOOL_CTRL_HOTKEY_EDIT, "hotkey", "signal-tool-edit-hotkey",
     lingo_text("tool-ctrl", "Edit hotkey file")},
    {line},
    {button, TVK_TOOL_CTRL_INFO, "info", "signal-tool-about", lingo_text("tool-ctrl", "info")},
    {line},
    {button, TVK_TOOL_CTRL_HELP, "tvk_fragezeichen", "signal-tool-help", lingo_text("tool-ctrl", "Help")},
    {line},
    {button, TVK_TOOL_CTRL_EXIT, "exit", "signal-tool-exit", lingo_text("tool-ctrl", "Exit programm")},
};
// clang-format on

} // namespace

GType tvk_scan_ctrl_get_type() {
    // The static registers the type on the first call and returns the same id from then on;
    // GObject refuses to register a name twice. The other three bars do the same.
    static const GType type = ktl::register_control_bar("TvkScanCtrl");
    return type;
}

GtkWidget *tvk_scan_ctrl_new(std::uint32_t flags) {
    GtkWidget *bar = ktl::new_control_bar(tvk_scan_ctrl_get_type(), scan_buttons, flags);
    ktl_script_signal_add(bar, "signal-script-settings-init", [bar] {
        // Worked out when the signal arrives, not when the bar is built, so that a
        // tvk_scan_ctrl_set_app called in between still decides the slot.
        int slot = ktl::bar_is_pad(bar) ? SCRIPT_SLOT_PAD : SCRIPT_SLOT_KTL;
        tvk_ctrl_bar_set_skv_par(bar, script_module_get_skv_par(slot));
    });
    return bar;
}

// Any `app` other than TVK_CTRL_APP_PAD makes it a KTL bar. The init handler reads this mark to
// choose its slot the next time the signal comes.
void tvk_scan_ctrl_set_app(GtkWidget *bar, int app) {
    ktl::bar_set_pad(bar, app == TVK_CTRL_APP_PAD);
}

GType tvk_img_ctrl_get_type() {
    static const GType type = ktl::register_control_bar("TvkImgCtrl");
    return type;
}

GtkWidget *tvk_img_ctrl_new(std::uint32_t flags) {
    return ktl::new_control_bar(tvk_img_ctrl_get_type(), img_buttons, flags);
}

GType tvk_ktl_ctrl_get_type() {
    static const GType type = ktl::register_control_bar("TvkKtlCtrl");
    return type;
}

GtkWidget *tvk_ktl_ctrl_new(std::uint32_t flags) {
    return ktl::new_control_bar(tvk_ktl_ctrl_get_type(), ktl_buttons, flags);
}

// Besides the mark for the whole bar, the job button changes its icon and its tip, as it opens the
// session dialog for the pad.
void tvk_ktl_ctrl_set_app(GtkWidget *bar, int app) {
    bool pad = app == TVK_CTRL_APP_PAD;
    ktl::bar_set_pad(bar, pad);
    const bar_button &job = ktl_buttons[0];
    GtkWidget *job_button = ktl::bar_find(bar, job.icon);
    // Icon and tip are set for either application, so a bar can be switched to the pad and back
    // again.
    scr_button_set_icon(job_button, pad ? "tool" : job.icon);
    // For the pad the tip is made from "Session Dialog" and "signal-pad-setup", otherwise from
    // "Job dialog" and "signal-ktl-job-create". The texts are looked up at each call.
    gtk_widget_set_tooltip_text(
        job_button, signal_tip(pad ? lingo_get_string("ktl-menu", "Session Dialog") : job.tip.str(),
                               pad ? job.pad_signal : job.signal)
                        .c_str());
}

GType tvk_tool_ctrl_get_type() {
    static const GType type = ktl::register_control_bar("TvkToolCtrl");
    return type;
}

GtkWidget *tvk_tool_ctrl_new(std::uint32_t flags) {
    return ktl::new_control_bar(tvk_tool_ctrl_get_type(), tool_buttons, flags);
}

// Clicks the button of each bit that is set, as if the operator had done it. With
// TVK_TOOL_CTRL_SINGLE_RESCAN and TVK_TOOL_CTRL_RESCAN together, rescan is clicked first, although
// it stands further along the bar. Bits that are not in `order` are ignored.
void tvk_tool_ctrl_touch_button(GtkWidget *bar, std::uint32_t buttons) {
    // Not quite that of the bar: rescan is switched before the images are saved.
    static constexpr std::uint32_t order[] = {
        TVK_TOOL_CTRL_SINGLE,        TVK_TOOL_CTRL_STOP,        TVK_TOOL_CTRL_RESCAN,
        TVK_TOOL_CTRL_SINGLE_RESCAN, TVK_TOOL_CTRL_KTL,         TVK_TOOL_CTRL_MOVE,
        TVK_TOOL_CTRL_CHANGE,        TVK_TOOL_CTRL_DESTROY,     TVK_TOOL_CTRL_DESTROY_ALL,
        TVK_TOOL_CTRL_VSPLIT,        TVK_TOOL_CTRL_HSPLIT,      TVK_TOOL_CTRL_ASPLIT,
        TVK_TOOL_CTRL_ENTIRE_IMAGE,  TVK_TOOL_CTRL_EXT_VSPLIT,  TVK_TOOL_CTRL_EXT_HSPLIT,
        TVK_TOOL_CTRL_RECT,          TVK_TOOL_CTRL_HOTKEY_EDIT, TVK_TOOL_CTRL_INFO,
        TVK_TOOL_CTRL_HELP,          TVK_TOOL_CTRL_EXIT};
    // A click runs its handlers at once, and one of them may destroy the bar, so this is tested
    // again before every further click.
    ktl::weak alive(bar);
    for (std::uint32_t flag : order) {
        if (!(buttons & flag) || !alive)
            continue;
        // The entire-image button has flag 0 in the table, so a search for its flag would find no
        // entry and there would be no icon to read. The other flags in `order` all have an entry;
        // one that is added there needs an entry in the table too.
        const char *icon = flag == TVK_TOOL_CTRL_ENTIRE_IMAGE
                               ? "tool_entire_image"
                               : std::ranges::find(tool_buttons, flag, &bar_button::flag)->icon;
        // The button may be missing from this bar, and then its bit is passed over.
        if (GtkWidget *touched = ktl::bar_find(bar, icon))
            gtk_button_clicked(GTK_BUTTON(touched));
    }
}

// `parent` has to come first, since GObject treats a pointer to the instance as a pointer to its
// parent type. The bars are children of the box, which keeps them alive, so plain pointers are
// enough.
struct TvkCtrl {
    GtkHBox parent;
    struct {
        GtkWidget *scan, *img, *ktl;
    } m;
};

// Side by side. Where there is too little room, a bar leaves the next ones at least that of their arrows.
static void tvk_ctrl_allocate(GtkWidget *widget, GtkAllocation *room) {
    // This function takes the place of the box's own size_allocate, so it has to record the
    // allocation itself.
    widget->allocation = *room;
    const auto &m = G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_ctrl_get_type(), TvkCtrl)->m;
    std::vector<GtkWidget *> bars = {m.scan, m.img, m.ktl};
    // A hidden bar gets no place, and its least width must not be held back from the others.
    std::erase_if(bars, [](GtkWidget *bar) { return !gtk_widget_get_visible(bar); });
    int kept = 0;
    for (GtkWidget *bar : bars)
        kept += ktl::bar_least_width(bar);
    GtkAllocation place = *room;
    // Take a room 300 wide at x 0, and three bars that need at least 20 and ask for 200, 150 and
    // 100. `kept` starts at 60. The first bar could have 300 - 40 = 260 and takes its 200; the
    // second gets 300 - 200 - 20 = 80; the third gets the last 20.
    for (GtkWidget *bar : bars) {
        // From here on `kept` covers just the bars after this one.
        kept -= ktl::bar_least_width(bar);
        // A bar gets what is left after the later ones have their least width, but no more than it
        // asked for, so spare room stays empty at the right. The std::max keeps the upper bound
        // from falling below the lower one, which std::clamp does not allow. If the room is
        // smaller than all the least widths together, the bars keep those widths and run past its
        // right edge.
        place.width = std::clamp(room->x + room->width - place.x - kept, ktl::bar_least_width(bar),
                                 std::max(bar->requisition.width, ktl::bar_least_width(bar)));
        gtk_widget_size_allocate(bar, &place);
        place.x += place.width;
    }
}

// Runs inside g_object_new, so the three bars exist before tvk_ctrl_new returns and the functions
// below can rely on them.
static void tvk_ctrl_init(TvkCtrl *self) {
    auto &m = self->m;
    // The bits for scan stop, rescan and the switch to KTL are left out here; tvk_ctrl_set_flags
    // can change the choice later.
    m.scan = tvk_scan_ctrl_new(TVK_SCAN_CTRL_SINGLE | TVK_SCAN_CTRL_BATCH | TVK_SCAN_CTRL_SCAN_MODE
                               | TVK_SCAN_CTRL_STOP | TVK_SCAN_CTRL_CAPTUREPAD | TVK_SCAN_CTRL_SCAN_TOOL);
    m.img = tvk_img_ctrl_new(~0U);
    // Every bit except that of the hotkey button.
    m.ktl = tvk_ktl_ctrl_new(~TVK_KTL_CTRL_HOTKEY);
    ktl::pack(GTK_WIDGET(self), {m.scan, m.img, m.ktl});
    // At first the KTL bar has the strip to itself. The other two are skipped in tvk_ctrl_allocate
    // until tvk_ctrl_set_ctrl_visible shows them.
    ktl::set_shown(m.scan, false);
    ktl::set_shown(m.img, false);
}

GType tvk_ctrl_get_type() {
    // The class function replaces size_allocate and nothing else, so the strip still asks for its
    // size as a GtkHBox does.
    return ktl::widget_type<TvkCtrl, tvk_ctrl_init>(GTK_TYPE_HBOX, "TvkCtrl", [](gpointer klass) {
        GTK_WIDGET_CLASS(klass)->size_allocate = tvk_ctrl_allocate;
    });
}

GtkWidget *tvk_ctrl_new() {
    return GTK_WIDGET(g_object_new(tvk_ctrl_get_type(), nullptr));
}

GtkWidget *tvk_ctrl_get_bar(GtkWidget *ctrl, int win) {
    const auto &m = G_TYPE_CHECK_INSTANCE_CAST(ctrl, tvk_ctrl_get_type(), TvkCtrl)->m;
    // A value that names none of the bars gives null, which a caller that passes on a foreign
    // `win` has to test.
    return win == TVK_CTRL_SCAN  ? m.scan
           : win == TVK_CTRL_IMG ? m.img
           : win == TVK_CTRL_KTL ? m.ktl
                                 : nullptr;
}

// Passes the change on to one bar; a `win` that names none is ignored, as it is in
// tvk_ctrl_set_ctrl_visible.
void tvk_ctrl_set_flags(GtkWidget *ctrl, int win, bool set, std::uint32_t flags) {
    if (GtkWidget *bar = tvk_ctrl_get_bar(ctrl, win))
        tvk_ctrl_bar_set_flags(bar, set, flags);
}

void tvk_ctrl_set_ctrl_visible(GtkWidget *ctrl, int win, bool visible) {
    // The bar is just shown or hidden, not rebuilt, so its buttons and flags are kept for the next
    // time.
    if (GtkWidget *bar = tvk_ctrl_get_bar(ctrl, win))
        ktl::set_shown(bar, visible);
}

// The image bar is left out, since its table has no pad signals to switch to. The results need no
// test for null, because both constants name a bar that tvk_ctrl_init has created.
void tvk_ctrl_set_app(GtkWidget *ctrl, int app) {
    tvk_scan_ctrl_set_app(tvk_ctrl_get_bar(ctrl, TVK_CTRL_SCAN), app);
    tvk_ktl_ctrl_set_app(tvk_ctrl_get_bar(ctrl, TVK_CTRL_KTL), app);
}
