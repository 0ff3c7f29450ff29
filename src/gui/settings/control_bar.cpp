/*
 * Builds a frame around a toolbar from a table of rows and keeps its buttons in step with the
 * flags, the user's rights and the bound parameter set. new_control_bar() turns rows into entries
 * of m.items, in table order, and the other functions find their buttons there by kind or icon.
 * Visibility is decided in show_items(), which runs again when flags, user or set change. Changes
 * of the set arrive through follow_set(); a click on the duplex toggle goes the other way, through
 * duplex_toggled() into the set.
 */
#include "gui/settings/control_bar.h"

#include "common/global_prop.h"
#include "gui/parameters/par_binding.h"
#include "gui/parameters/tvk_set.h"
#include "gui/script/scr_button.h"
#include "gui/script/scr_combo.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_help.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/toolbar.h"
#include "gui/toolkit/widget.h"

#include <algorithm>

using ktl::bar_button;
using ktl::bar_item;

struct TvkCtrlBar {
    GtkFrame parent;
    struct item {
        // A reference, not a copy. Together with the menu callback made in append() it is why the
        // table must live as long as the bar.
        const bar_button &row;
        GtkWidget *widget; // null for a line
        GtkWidget *tool_item;
    };
    struct {
        std::vector<item> items;
        std::uint32_t flags;
        bool pad;
        ktl::par_binding par;
        bool showing; // it sets its duplex toggle itself
        int least_width;
    } m;
};
using TvkCtrlBarClass = GtkFrameClass;
// Abstract, so only the types made by register_control_bar() can be instantiated.
G_DEFINE_ABSTRACT_TYPE(TvkCtrlBar, tvk_ctrl_bar, GTK_TYPE_FRAME)

namespace {

TvkCtrlBar *as_bar(GtkWidget *bar) {
    return G_TYPE_CHECK_INSTANCE_CAST(bar, tvk_ctrl_bar_get_type(), TvkCtrlBar);
}

GtkWidget *find_kind(const TvkCtrlBar *self, bar_item kind) {
    auto item = std::ranges::find(self->m.items, kind, [](const auto &each) { return each.row.kind; });
    return item == self->m.items.end() ? nullptr : item->widget;
}

bool is_wanted(const TvkCtrlBar *self, const bar_button &row) {
    const auto &m = self->m;
    // One common bit is enough: a row with flag 6 is shown when flags is 2. A row with a right
    // needs that as well.
    if ((row.flag && !(row.flag & m.flags)) || (row.right && !modes_check(row.right)))
        return false;
    if (row.kind == bar_item::duplex || row.kind == bar_item::duplex_view)
        return m.par.entry("duplex");
    return row.kind != bar_item::scan_mode || m.par.entry("scanmode");
}

// The tool items are hidden rather than the buttons, which hide themselves when their signal is switched off.
void show_items(const TvkCtrlBar *self) {
    // Keeps lines from standing first or next to each other: a line is shown only if the last
    // shown item was a button. With A hidden, the row A, line, B, line, line, C becomes B, line,
    // C.
    bool after_button = false;
    for (const auto &[row, widget, tool_item] : self->m.items) {
        bool shown = widget ? is_wanted(self, row) : after_button;
        if (shown)
            after_button = widget;
        ktl::set_shown(tool_item, shown);
    }
}

void follow_set(TvkCtrlBar *self) {
    auto &m = self->m;
    show_items(self);
    GtkWidget *duplex = find_kind(self, bar_item::duplex), *rescan = find_kind(self, bar_item::rescan);
    if (const skv_par_entry_t *entry = m.par.entry("duplex"); entry && duplex) {
        // While this is raised, duplex_toggled() returns at once, so showing the set's value does
        // not write it back and start another update.
        ktl::raised showing(m.showing);
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(duplex), entry->par == "on");
        tvk_settings_check_sensitive(duplex, *entry);
    }
    // A change sends the toggle's signal, by which the owner learns of it.
    constexpr unsigned SCAN = 1, RESCAN = 2;
    // With neither bit set the toggle keeps its state; with both, the rescan bit wins and it is
    // pressed.
    if (rescan && m.par && m.par.get()->mode_active & (SCAN | RESCAN))
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(rescan), (m.par.get()->mode_active & RESCAN) != 0);
}

void duplex_toggled(TvkCtrlBar *self, bool on) {
    auto &m = self->m;
    // Leaves out changes made by follow_set() itself and clicks while no set is bound.
    if (m.showing || !m.par)
        return;
    m.par.write("duplex", on ? "on" : "off");
    m.par.update();
}

GtkWidget *new_widget(TvkCtrlBar *self, const bar_button &row) {
    if (row.kind == bar_item::scan_mode)
        return tvk_set_new({"scanmode", row.tip.str(), 100});
    if (row.kind == bar_item::duplex) {
        GtkWidget *toggle = ktl::tool_toggle(row.icon, row.tip.str());
        ktl::connect(toggle, "toggled", self, [self, toggle] {
            duplex_toggled(self, gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(toggle)));
        });
        return toggle;
    }
    // Toggle, radio, auto_split, rescan and duplex_view all end up as script toggle buttons; their
    // differences lie in the radio look and in how the rest of the bar treats their kind.
    GtkWidget *widget = row.kind == bar_item::templates ? scr_templ_combo_new()
                        : row.kind == bar_item::button  ? scr_button_new()
                                                        : scr_toggle_button_new();
    gtk_widget_set_tooltip_text(widget, signal_tip(row.tip.str(), row.signal).c_str());
    if (row.icon)
        scr_button_set_icon(widget, row.icon);
    if (row.kind == bar_item::radio || row.kind == bar_item::auto_split)
        scr_toggle_button_set_radio(widget, 1);
    return widget;
}

void bind_signal(GtkWidget *button, const char *signal, const char *remote) {
    scr_button_set_signal(button, signal);
    (SCR_IS_BUTTON(button) ? scr_button_set_remote : scr_toggle_button_set_remote)(button, remote);
}

// Room for all buttons, though the toolbar would do with its arrow.
void request_size(GtkWidget *bar, GtkRequisition *size) {
    // Chains up first: the frame's request also makes the toolbar measure its items, whose
    // requisitions are added up below. The result before widening is kept as the least width.
    GTK_WIDGET_CLASS(tvk_ctrl_bar_parent_class)->size_request(bar, size);
    auto &m = as_bar(bar)->m;
    m.least_width = size->width;
    GtkWidget *toolbar = gtk_bin_get_child(GTK_BIN(bar));
    int padding = 0;
    GtkShadowType shadow = GTK_SHADOW_NONE;
    gtk_widget_style_get(toolbar, "internal-padding", &padding, "shadow-type", &shadow, nullptr);
    int width = 2 * (padding + (shadow == GTK_SHADOW_NONE ? 0 : toolbar->style->xthickness));
    for (const auto &item : m.items)
        if (gtk_widget_get_visible(item.tool_item))
            width += item.tool_item->requisition.width;
    // Adds only what the toolbar did not ask for itself. With padding 2, a border of 1 and three
    // items of 30, the full width is 2 * 3 + 90 = 96; if the toolbar asked for 20, the bar grows
    // by 76. A negative difference is cut to 0.
    size->width += std::max(0, width - toolbar->requisition.width);
}

void append(TvkCtrlBar *self, GtkWidget *toolbar, const bar_button &row) {
    if (row.kind == bar_item::line) {
        self->m.items.push_back({row, nullptr, GTK_WIDGET(tvk_toolbar_append_space(toolbar))});
        return;
    }
    GtkWidget *widget = new_widget(self, row);
    // Anything but a button is wrapped for height and margin. m.items still keeps the inner
    // widget, since that is what the later calls on it expect.
    GtkWidget *content = GTK_IS_BUTTON(widget) ? widget : ktl::padded(ktl::own_height(widget), 3, 0);
    GtkToolItem *item =
        tvk_toolbar_append_element(toolbar, GTK_TOOLBAR_CHILD_WIDGET, content, nullptr, nullptr, nullptr);
    self->m.items.push_back({row, widget, GTK_WIDGET(item)});
    tvk_toolbar_set_menu_entry(item, [widget, &row] {
        return row.kind == bar_item::scan_mode   ? tvk_set_new_menu_entry(widget)
               : row.kind == bar_item::templates ? scr_combo_new_menu_entry(widget, row.tip.str())
                                                 : tvk_toolbar_new_button_entry(widget, row.tip.str());
    });
    if (row.signal)
        bind_signal(widget, row.signal, row.remote ? row.remote : row.signal);
}

} // namespace

static void tvk_ctrl_bar_class_init(TvkCtrlBarClass *klass) {
    ktl::class_state<TvkCtrlBar>(klass);
    GTK_WIDGET_CLASS(klass)->size_request = request_size;
}

static void tvk_ctrl_bar_init(TvkCtrlBar *self) {
    ktl::init_state(self);
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    self->m.par.attach(GTK_WIDGET(self), [self] { follow_set(self); });
    // Drops the pointers to widgets that are going away, so that a late callback finds an empty
    // list instead of them.
    ktl::connect(self, "destroy", self, [self] { self->m.items.clear(); });
    // Another user may have other rights, which is_wanted() asks for anew.
    ktl_script_signal_add(self, "signal-script-user-changed", [self] { show_items(self); });
}

void tvk_ctrl_bar_set_flags(GtkWidget *bar, bool set, std::uint32_t flags) {
    TvkCtrlBar *self = as_bar(bar);
    auto &m = self->m;
    m.flags = set ? m.flags | flags : m.flags & ~flags;
    show_items(self);
    GtkWidget *rescan = find_kind(self, bar_item::rescan);
    // Applies to the scan bar alone, by its exact type. As long as the rescan flag stands after
    // the call, the toggle is released, also when the call changed other flags.
    if (rescan && G_OBJECT_TYPE(bar) == tvk_scan_ctrl_get_type() && m.flags & TVK_SCAN_CTRL_RESCAN)
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(rescan), FALSE);
}

void tvk_ctrl_bar_set_skv_par(GtkWidget *bar, std::shared_ptr<skv_par_t> par) {
    TvkCtrlBar *self = as_bar(bar);
    self->m.par.bind(par);
    // The scan mode control has its own binding and has to be given the set separately.
    if (GtkWidget *scan_mode = find_kind(self, bar_item::scan_mode))
        tvk_set_skv_par(scan_mode, par);
    follow_set(self);
}

namespace ktl {

GType register_control_bar(const char *name) {
    // Without class or instance initialisers of its own the new type adds only its name; size
    // request and state come from the abstract parent. GObject accepts a type name once, so call
    // this once for each name.
    return g_type_register_static_simple(tvk_ctrl_bar_get_type(), name, sizeof(TvkCtrlBarClass), nullptr,
                                         sizeof(TvkCtrlBar), nullptr, GTypeFlags(0));
}

GtkWidget *new_control_bar(GType type, std::span<const bar_button> buttons, std::uint32_t flags) {
    auto *self = static_cast<TvkCtrlBar *>(g_object_new(type, nullptr));
    GtkWidget *toolbar = gtk_toolbar_new();
    gtk_container_add(GTK_CONTAINER(self), toolbar);
    for (const bar_button &row : buttons)
        if (row.kind != bar_item::auto_split || global_prop.asplit)
            append(self, toolbar, row);
    // The rows are appended before the flags are known; show_items() then sets the visibility of
    // all of them in one pass.
    self->m.flags = flags;
    show_items(self);
    return GTK_WIDGET(self);
}

void bar_set_pad(GtkWidget *bar, bool pad) {
    as_bar(bar)->m.pad = pad;
    // Rows without a pad signal keep their binding in both directions.
    for (const auto &[row, widget, tool_item] : as_bar(bar)->m.items)
        if (const char *signal = pad ? row.pad_signal : row.signal; row.pad_signal)
            bind_signal(widget, signal, signal);
}

bool bar_is_pad(GtkWidget *bar) {
    return as_bar(bar)->m.pad;
}

int bar_least_width(GtkWidget *bar) {
    return as_bar(bar)->m.least_width;
}

GtkWidget *bar_find(GtkWidget *bar, std::string_view icon) {
    // Compares the text of the icon names, not the pointers. The first row with that icon wins.
    for (const auto &[row, widget, tool_item] : as_bar(bar)->m.items)
        if (row.icon && row.icon == icon)
            return widget;
    return nullptr;
}

} // namespace ktl
