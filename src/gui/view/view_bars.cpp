// What steers a view: its bar, the box at its side and its menu.
#include "base/text/lingo.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/view/view_parts.h"

namespace {

using condition = std::function<bool()>;

// The areas belong to the picture, which the view holds by a counted reference. That is why the
// handlers and followers below keep a plain reference to them instead of asking the view each
// time.
tool_root_t &tools_of(TvkView *self) {
    return self->m.draw->m.tools;
}

// Using a view's button makes it the active one, as a click into its picture does.
void on(TvkView *self, GtkWidget *widget, const char *signal, std::function<void()> act) {
    ktl::connect(widget, signal, self, [self, act] {
        // Setting a widget from code emits the same signal as the operator's hand. While the flag
        // is up the handler returns at once, so such a change runs neither on_click nor the
        // command.
        if (self->m.is_following)
            return;
        if (self->m.on_click) {
            self->m.is_following = true; // the widget keeps what was just entered
            self->m.on_click();
            self->m.is_following = false;
        }
        // The command runs with the flag down again and after on_click, so it meets a view that
        // was already made active. The refresh comes last and brings the widgets back to the true
        // state, even where the command changed nothing.
        act();
        ktl::view::refresh(self);
    });
}

GtkWidget *button(TvkView *self, cstr icon, cstr tooltip, void (*command)(GtkWidget *)) {
    GtkWidget *widget = ktl::tool_button(icon, tooltip);
    on(self, widget, "clicked", [self, command] { command(GTK_WIDGET(self)); });
    return widget;
}

// The button's own state does not count. A click runs `act`, and the follower then presses or
// releases the button as `is_on` says, so a button released by a click is pressed again if its
// condition still holds.
GtkWidget *toggle(TvkView *self, cstr icon, cstr tooltip, condition is_on, std::function<void()> act) {
    GtkWidget *widget = ktl::tool_toggle(icon, tooltip);
    on(self, widget, "toggled", std::move(act));
    self->m.followers.push_back(
        [widget, is_on] { gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(widget), is_on()); });
    return widget;
}

// Hands the widget back, so that it can be wrapped while a row is put together. A widget should
// have only one such condition, as a second follower would overwrite what the first one set.
GtkWidget *sensitive_while(TvkView *self, GtkWidget *widget, condition holds) {
    self->m.followers.push_back([widget, holds] { gtk_widget_set_sensitive(widget, holds()); });
    return widget;
}

GtkWidget *separator() {
    return ktl::padded(gtk_vseparator_new(), 6, 8);
}

// A row that asks for no width, so that many small views do not push the window beyond the screen. It is cut
// off at the right, where its buttons would else lie on top of each other.
GtkWidget *yielding(GtkWidget *row) {
    // The event box has a window of its own, which clips what reaches beyond it. It asks for a
    // single pixel, so the row's wish never gets to the window's size.
    GtkWidget *cutter = gtk_event_box_new();
    gtk_widget_set_size_request(cutter, 1, -1);
    gtk_container_add(GTK_CONTAINER(cutter), row);
    auto keep_width = [row] {
        GtkAllocation room = row->allocation;
        // The box's own handler has by now squeezed the row into the box. A row that needs 400
        // pixels in a box of 250 is given its 400 again, and the last 150 are clipped.
        room.width = std::max(room.width, row->requisition.width);
        gtk_widget_size_allocate(row, &room);
    };
    ktl::connect(cutter, "size-allocate", row, keep_width, true);
    return cutter;
}

// No half buttons.
GtkWidget *yielding_whole_buttons(GtkWidget *row) {
    // Its handler is connected after the one in yielding(), so the places it reads are those of
    // the row at full width, not of the squeezed one.
    GtkWidget *cutter = yielding(row);
    auto hide_cut = [cutter, row] {
        g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(row));
        for (GList *child = children; child; child = child->next) {
            const GtkAllocation &place = GTK_WIDGET(child->data)->allocation;
            // In a box 250 wide a button from 230 to 260 disappears, while one that ends at 250
            // stays. Unlike hiding, this leaves the row's size request alone, so no other button
            // moves and the button returns to its place when there is room.
            gtk_widget_set_child_visible(GTK_WIDGET(child->data),
                                         place.x + place.width <= cutter->allocation.width);
        }
    };
    ktl::connect(cutter, "size-allocate", row, hide_cut, true);
    return cutter;
}

// The view has a single fit, so at most one of these buttons is pressed, without a radio group.
// With VIEW_FIT_NONE none of them is.
GtkWidget *fit_toggle(TvkView *self, cstr icon, cstr tooltip, int fit) {
    return toggle(
        self, icon, tooltip, [self, fit] { return self->m.draw->m.fit == fit; },
        [self, fit] { tvk_view_set_fit(GTK_WIDGET(self), fit); });
}

GtkWidget *tool_toggle(TvkView *self, cstr icon, cstr tooltip, unsigned kind) {
    tool_root_t &tools = tools_of(self);
    // The click asks the areas which tool is active, not the button. With TOOL_RECT active, a
    // click on the same tool switches it off, and a click on a split switches that one on.
    return toggle(
        self, icon, tooltip, [&tools, kind] { return tools.active == kind; },
        [&tools, kind] { tools.set_active(kind, tools.active != kind); });
}

// The signal is sensitive for the current page. This view may show another, which the click makes current.
GtkWidget *signal_button(TvkView *self, cstr icon, cstr tooltip, const char *signal) {
    GtkWidget *widget = ktl::tool_button(icon, tooltip);
    on(self, widget, "clicked",
       [widget, signal] { ktl_script_signal_send(signal, nullptr, {.src = widget}); });
    // Here the signal decides about the button, not a follower of the view. A follower on the same
    // widget would compete with it for the one sensitive flag.
    ktl_script_signal_add_widget(widget, signal, SIGNAL_UPDATE_SENSITIVE,
                                 [widget](const script_signal_update_t &update) {
                                     gtk_widget_set_sensitive(widget, update.entry.fits());
                                 });
    return widget;
}

// Cropping and splitting, which the virtual rescan then carries out.
GtkWidget *mending_tools(TvkView *self) {
    GtkWidget *remove = button(self, "tool_destroy_all", lingo_get_string("viewer", "Remove all areas"),
                               tvk_view_destroy_tools);
    // The two buttons get a row of their own so that has_changes can grey the row, while each
    // button's own flag stays with its signal. GTK lets a button be used only if both allow it.
    GtkWidget *undo = ktl::row(
        {signal_button(self, "undo-changes", lingo_get_string("viewer", "Undo the last change of the page"),
                       "signal-ktl-virtual-rescan-undo"),
         signal_button(self, "undo_all_changes",
                       lingo_get_string("viewer", "Back to the page as it was scanned"),
                       "signal-ktl-virtual-rescan-undo-all")},
        0);
    GtkWidget *tools = ktl::row(
        {tool_toggle(self, "crop", lingo_get_string("viewer", "Draw the area to keep"), TOOL_RECT),
         tool_toggle(self, "tool_vsplit", lingo_get_string("viewer", "Split into left and right"),
                     TOOL_VSPLIT),
         tool_toggle(self, "tool_hsplit", lingo_get_string("viewer", "Split into top and bottom"),
                     TOOL_HSPLIT),
         sensitive_while(self, remove, [self] { return !tools_of(self).model().areas.empty(); }), separator(),
         signal_button(self, "confirm", lingo_get_string("viewer", "Apply to the page"),
                       "signal-ktl-virtual-rescan-confirm"),
         sensitive_while(self, undo, [self] { return self->m.has_changes; })},
        0);
    // Greys the tools as a whole. The flags of the single buttons remain beneath and count again
    // once the row is sensitive.
    return sensitive_while(self, tools, [self] { return self->m.vr_sensitive; });
}

// One function serves all four numbers of an area; the member pointer tells which one. Entering
// 120 under "Left" copies the selected area, sets only its x to 120 and hands the copy to
// change_selected().
GtkWidget *place_field(TvkView *self, int tool_area_t::*field) {
    GtkWidget *spin = gtk_spin_button_new_with_range(-999'999, 999'999, 1);
    tool_root_t &tools = tools_of(self);
    on(self, spin, "value-changed", [&tools, spin, field] {
        if (const tool_area_t *selected = tools.selected()) {
            tool_area_t area = *selected;
            area.*field = gtk_spin_button_get_value_as_int(GTK_SPIN_BUTTON(spin));
            tools.change_selected(area);
        }
    });
    self->m.followers.push_back([&tools, spin, field] {
        // Shows 0 when nothing is selected. This must run with is_following up, or the value set
        // here would be written into the area as if it had been typed.
        gtk_spin_button_set_value(GTK_SPIN_BUTTON(spin), tools.selected() ? tools.selected()->*field : 0);
    });
    return spin;
}

GtkWidget *name_field(TvkView *self) {
    GtkWidget *entry = gtk_entry_new_with_max_length(200);
    gtk_widget_set_name(entry, "area-name");
    gtk_entry_set_width_chars(GTK_ENTRY(entry), 10);
    tool_root_t &tools = tools_of(self);
    on(self, entry, "changed", [&tools, entry] {
        if (const tool_area_t *selected = tools.selected()) {
            tool_area_t area = *selected;
            area.name = gtk_entry_get_text(GTK_ENTRY(entry));
            tools.change_selected(area);
        }
    });
    self->m.followers.push_back([&tools, entry] {
        // GTK leaves an entry alone if the new text equals the old one, so the cursor keeps its
        // place although this runs after each typed letter. The text must be valid UTF-8 for GTK,
        // which a stored name need not be.
        gtk_entry_set_text(GTK_ENTRY(entry),
                           tools.selected() ? ktl::valid_utf8(tools.selected()->name).c_str() : "");
    });
    return entry;
}

} // namespace

// `app` is compared as a whole and not bit by bit, so give exactly one of the VIEW_APP_ values;
// two of them combined would get neither the mending tools nor drives_signals.
void tvk_view_create_toolbar_top(GtkWidget *view, unsigned app) {
    TvkView *self = TVK_VIEW(view);
    tools_of(self).drives_signals = app == VIEW_APP_SCAN_TOOL;
    GtkWidget *zooming = ktl::row(
        {fit_toggle(self, "fit_to_window", lingo_get_string("viewer", "Fit to window"), VIEW_FIT_WHOLE),
         fit_toggle(self, "fit_to_height", lingo_get_string("viewer", "Fit to height"), VIEW_FIT_HEIGHT),
         fit_toggle(self, "fit_to_width", lingo_get_string("viewer", "Fit to width"), VIEW_FIT_WIDTH),
         separator(), button(self, "zoom_minus", lingo_get_string("viewer", "Zoom out"), tvk_view_zoom_minus),
         button(self, "zoom121", lingo_get_string("viewer", "Original size"), tvk_view_zoom_org),
         button(self, "zoom_plus", lingo_get_string("viewer", "Zoom in"), tvk_view_zoom_plus), separator(),
         button(self, "fullscreen", lingo_get_string("viewer", "Full screen"), tvk_view_set_fullscreen)},
        0);
    // Zooming also has the wheel, so its buttons give way first.
    GtkWidget *bar = ktl::padded(yielding(ktl::row({ktl::grow(yielding_whole_buttons(zooming)),
                                                    app == VIEW_APP_KTL ? mending_tools(self) : nullptr},
                                                   0)),
                                 4, 3);
    ktl::pack(self->m.column, {bar});
    // Moves the bar to the top of the column, whatever was packed there before it.
    gtk_box_reorder_child(GTK_BOX(self->m.column), bar, 0);
    // The followers registered just now have not run yet; this gives the new buttons their first
    // state.
    ktl::view::refresh(self);
}

// Only stores the two answers. The followers of the mending tools read them during the refresh, so
// a view without these tools shows no difference.
void tvk_view_set_vr_buttons_sensitive(GtkWidget *view, bool on, bool has_changes) {
    TVK_VIEW(view)->m.vr_sensitive = on;
    TVK_VIEW(view)->m.has_changes = has_changes;
    ktl::view::refresh(TVK_VIEW(view));
}

void tvk_view_create_toolbox(GtkWidget *view) {
    TvkView *self = TVK_VIEW(view);
    GtkWidget *fields =
        ktl::form({{lingo_get_string("viewer", "Name"), name_field(self)},
                   {lingo_get_string("viewer", "Left"), place_field(self, &tool_area_t::x)},
                   {lingo_get_string("viewer", "Top"), place_field(self, &tool_area_t::y)},
                   {lingo_get_string("viewer", "Width"), place_field(self, &tool_area_t::w)},
                   {lingo_get_string("viewer", "Height"), place_field(self, &tool_area_t::h)}});
    // Without a selection the fields are empty or 0, and greyed as a group, so nothing can be
    // typed that would have no area to go to.
    sensitive_while(self, fields, [self] { return tools_of(self).selected() != nullptr; });
    ktl::pack(self->m.middle,
              {ktl::padded(
                  ktl::column({ktl::label(lingo_get_string("viewer", "Selected area"), "heading"), fields}),
                  6, 0)});
    ktl::view::refresh(self);
}

void tvk_view_set_popup_menu(GtkWidget *view) {
    TVK_VIEW(view)->m.has_popup_menu = true;
}

// The menu is built anew each time it opens, so what is possible is decided once, from the areas
// at that moment.
void ktl::view::show_popup_menu(TvkView *self, const GdkEventButton &event) {
    tool_root_t &tools = tools_of(self);
    const bool is_rectangle = tools.selected() && tools.selected()->kind == TOOL_RECT;
    const struct {
        const char *label;
        bool is_possible;
        std::function<void()> act;
    } entries[] = {
        {lingo_get_string("viewer", "Duplicate horizontally"), is_rectangle,
         [&tools] { tools.duplicate(true); }},
        {lingo_get_string("viewer", "Duplicate vertically"), is_rectangle,
         [&tools] { tools.duplicate(false); }},
        {lingo_get_string("viewer", "Remove selected area"), tools.selected() != nullptr,
         [&tools] { tools.remove_selected(); }},
        {lingo_get_string("viewer", "Remove all areas"), !tools.model().areas.empty(),
         [&tools] { tools.load(nullptr, true); }},
    };
    GtkWidget *menu = gtk_menu_new();
    for (const auto &entry : entries) {
        GtkWidget *item = gtk_menu_item_new_with_label(entry.label);
        gtk_widget_set_sensitive(item, entry.is_possible);
        ktl::connect(item, "activate", self, entry.act);
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
    }
    // A menu is a window of its own and no child of the view, so it has to be destroyed by hand:
    // after a choice or a cancelled menu, or together with the view if that goes first.
    auto close = [menu] { gtk_widget_destroy(menu); };
    ktl::connect(menu, "selection-done", menu, close);
    ktl::connect(self, "destroy", menu, close);
    gtk_widget_show_all(menu);
    // GTK wants the button and time of the click for its grab of the pointer, and to tell the
    // release of that button from a choice.
    gtk_menu_popup(GTK_MENU(menu), nullptr, nullptr, nullptr, nullptr, event.button, event.time);
}
