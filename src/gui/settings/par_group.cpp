/*
 * Makes toolbar groups of toggle buttons, each group standing for one setting of a parameter set
 * and each button for one value. The static table groups describes them, and tvk_par_groups_new()
 * builds a widget for each row; tvk_par_group_set() binds the set later. A click runs through
 * clicked() and write_choice() into the set, and show_setting() then puts the buttons back to what
 * the set really holds. The flag showing separates the two directions. Some choices also open a
 * window with related settings, which the group keeps track of and closes.
 */
#include "gui/settings/par_group.h"

#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "gui/parameters/par_binding.h"
#include "gui/parameters/settings_lingo.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/parameters/tvk_set.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/toolbar.h"
#include "gui/toolkit/widget.h"

#include <map>
#include <span>

namespace {

// Describes a parameter window. Its address is the key in TvkParGroup's windows, so these have to
// stay static objects, and choices that point to the same one share a window within their group.
struct window_t {
    const char *name;
    lingo_text title;
    // The settings the window lists, each introduced by the word "setting".
    const char *order;
    bool search = false;
};

constexpr window_t format_window = {
    "TvkComprSelect", lingo_text("compr", "File Format Parameters"),
    "setting fileformat setting jpeg_quality setting tiff_compr setting pdf_compr setting preview_scale "
    "setting preview_jpeg_quality"};
constexpr window_t crop_window = {
    "TvkCropPar", lingo_text("crop", "Crop&Deskey/Autoformat Parameter"),
    "setting autoformat_maxskew setting autoformat_density setting autoformat_extra setting autoformat_docsize "
    "setting tr_removalmode setting tr_removalleft setting tr_removalright setting tr_removalheight "
    "setting tr_fillmode setting leading_edge setting trailing_edge setting left_edge setting right_edge "
    "setting edge_unit"};
constexpr window_t split_window = {"TvkSplitPar", lingo_text("split", "Splitting Parameters"),
                                   "setting splitting_startpage"};
constexpr window_t book_window = {
    "TvkBookFold", lingo_text("bookfold", "Bookfold Parameters"),
    "setting bfc_threshold setting bfc_topmargin setting bfc_bottommargin setting bfc_leftmargin "
    "setting bfc_rightmargin setting bfc_bcorr setting bfc_retouchshadow setting bfc_retouchpattern "
    "setting bfc_leftcenter setting bfc_rightcenter setting autoformat_docsize setting bfc_surfaceproperties "
    "setting tr_removalmode setting tr_removalleft setting tr_removalright setting tr_removalheight "
    "setting tr_fillmode"};
// Has the same widget name as book_window but is a separate window, since the map goes by address
// and not by name.
constexpr window_t focus_window = {"TvkBookFold", lingo_text("fixed_focus", "Fixed Focus Parameters"),
                                   "setting docheight", true};

struct choice_t {
    // Both the text written into the set and the one compared with it to decide whether the button
    // is pressed.
    const char *value;
    const char *icon;
    lingo_text tip;
    const window_t *window = nullptr;
    const char *max_skew = nullptr; // what "autoformat_maxskew" becomes with it
};

// A single choice together with a released value makes a plain on/off button: pressed writes
// "flexible", released writes "fixed".
constexpr choice_t dpi_modes[] = {{"flexible", "dpi-mode", lingo_text("toolbar 1", "Dpi mode flexible")}};
constexpr choice_t color_modes[] = {
    {"none", "color_auto", lingo_text("toolbar 1", "Auto color mode"), &format_window},
    {"truecolor", "color", lingo_text("toolbar 1", "True color mode"), &format_window},
    {"indexed8", "indexed8", lingo_text("toolbar 1", "8 Bit color mode"), &format_window},
    {"grayscale", "grayscale", lingo_text("toolbar 1", "Gray scale mode"), &format_window},
    {"photo", "photo", lingo_text("toolbar 1", "Photo mode"), &format_window},
    {"lineart", "binary", lingo_text("toolbar 1", "Binary mode"), &format_window}};
constexpr choice_t directions[] = {{"on", "bi-dir", lingo_text("toolbar 1", "Bidirectional scan")}};
constexpr choice_t rotations[] = {{"90", "rot90scanner", lingo_text("toolbar 1", "Scan 90 rotated")},
                                  {"180", "rot180scanner", lingo_text("toolbar 1", "Scan 180 rotated")},
                                  {"270", "rot270scanner", lingo_text("toolbar 1", "Scan 270 rotated")}};
constexpr choice_t document_modes[] = {
    {"0", "flat", lingo_text("toolbar 1", "Flat mode"), nullptr, "0"},
    {"1", "bookfold", lingo_text("toolbar 1", "Book fold correction"), &book_window, "0"},
    {"2", "folder", lingo_text("toolbar 1", "Document type: Folder")},
    {"3", "fixed_focus", lingo_text("toolbar 1", "Fixed focus mode"), &focus_window},
    {"4", "glass_plate", lingo_text("toolbar 1", "Glass plate")},
    {"5", "auto_mode", lingo_text("toolbar 1", "Auto mode")},
    {"6", "v_mode", lingo_text("toolbar 1", "V Mode")}};
// The order matters: state_of() takes the first entry for the one without deskewing and any other
// for deskewing. is_crop() recognises the group by the address of this array.
constexpr choice_t crops[] = {
    {"auto", "crop", lingo_text("toolbar 1", "Auto format"), &crop_window, "0"},
    {"crop_deskew", "crop_descew", lingo_text("toolbar 1", "Crop & deskew"), &crop_window, "40"}};
constexpr choice_t splittings[] = {
    {"off", "splitting_no", lingo_text("toolbar 1", "Single page")},
    {"auto", "splitting_auto", lingo_text("toolbar 1", "Split page automatically"), &split_window},
    {"multi", "tool_asplit", lingo_text("toolbar 1", "Split page multi")},
    {"left", "splitting_left", lingo_text("toolbar 1", "Left page only")},
    {"right", "splitting_right", lingo_text("toolbar 1", "Right page only")}};

struct group_t {
    const char *setting;
    // Buttons are made in this order and later matched to their choices by index.
    std::span<const choice_t> choices;
    const char *released = nullptr; // the value when no button is pressed; none where one always is
    bool checks_rights = true; // else it stays usable where the setting itself is not, to lead out of there
    bool closes_user_format = false;
    lingo_text slider; // the tooltip of the slider that stands in where the setting is a range
};

// Rows without a released value behave like radio buttons: a click on the pressed one writes its
// own value again. The order is that of the widgets returned by tvk_par_groups_new().
constexpr group_t groups[] = {{.setting = "dpi_mode", .choices = dpi_modes, .released = "fixed"},
                              {.setting = "colormode", .choices = color_modes, .closes_user_format = true},
                              {.setting = "bidirectional", .choices = directions, .released = "off"},
                              {.setting = "rotation",
                               .choices = rotations,
                               .released = "0",
                               .closes_user_format = true,
                               .slider = lingo_text("toolbar 1", "Rotate")},
                              {.setting = "docmode", .choices = document_modes, .checks_rights = false},
                              {.setting = "docsize", .choices = crops, .checks_rights = false},
                              {.setting = "splitting", .choices = splittings}};

} // namespace

struct TvkParGroup {
    GtkToolItem parent;
    struct {
        // Set by new_group() right after construction. show_setting() reads it untested, so no set
        // may be bound before that.
        const group_t *group;
        ktl::par_binding par;
        // Called untested for groups with closes_user_format, so it must hold a function: an empty
        // std::function would throw.
        std::function<void()> close_user_format;
        std::vector<GtkWidget *> buttons; // one for each choice
        GtkWidget *slider;
        // Weak, because the user can close a window at any time; its entry then stays in the map
        // but is empty, and open_window() fills it again.
        std::map<const window_t *, ktl::weak<>> windows;
        bool showing; // it sets its own buttons
    } m;
};
GType tvk_par_group_get_type();

namespace {

bool is_crop(const group_t &group) {
    return group.choices.data() == crops;
}

// Older scanners know no size "crop_deskew": they deskew an automatic size up to "autoformat_maxskew".
bool crops_by_skew(const group_t &group, const skv_par_entry_t &entry) {
    // True only for the crop group, and only when the scanner's setting does not offer the value
    // itself.
    return is_crop(group) && !skv_par_entry_enum_exist(&entry, "crop_deskew");
}

struct button_state {
    bool offered, pressed;
};

button_state state_of(const TvkParGroup *self, const skv_par_entry_t &entry, const choice_t &choice) {
    // The usual case: a button is offered if the setting knows its value and pressed if that value
    // is the current one.
    if (!crops_by_skew(*self->m.group, entry))
        return {bool(skv_par_entry_enum_exist(&entry, choice.value)), entry.par == choice.value};
    const skv_par_entry_t *skew = self->m.par.entry("autoformat_maxskew");
    // A missing or unreadable skew counts as 0, which means no deskewing.
    bool deskews = skew && ktl::read_c_int(skew->par, 10).value_or(0) > 0;
    bool for_deskew = &choice != crops;
    // Both buttons stand for "auto" here and the skew tells them apart. With "auto" and a skew of
    // 40 the second is pressed, with a skew of 0 the first. Without a skew setting the second is
    // not offered, since it could not be expressed.
    return {skv_par_entry_enum_exist(&entry, "auto") && (skew || !for_deskew),
            entry.par == "auto" && deskews == for_deskew};
}

void show_setting(TvkParGroup *self) {
    auto &m = self->m;
    // Setting a button below emits "toggled", which ends in clicked(). Raised, this makes it
    // return before it writes anything or opens a window.
    ktl::raised showing(m.showing);
    const skv_par_entry_t *entry = m.par.entry(m.group->setting);
    // A range has no single values for buttons to stand for, so the slider takes their place, if
    // the group has one.
    bool as_slider = m.slider && entry && entry->typ_active == SKV_PAR_RANGE, any = as_slider;
    // Without an entry for the setting no button is touched and any stays false, which hides the
    // whole group.
    for (std::size_t i = 0; entry && i < m.buttons.size(); i++) {
        auto [offered, pressed] = state_of(self, *entry, m.group->choices[i]);
        ktl::set_shown(m.buttons[i], offered && !as_slider);
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.buttons[i]), pressed);
        any |= offered;
    }
    if (m.slider)
        tvk_set_skv_par(m.slider, as_slider ? m.par.shared() : nullptr);
    if (entry && m.group->checks_rights)
        tvk_settings_check_sensitive(GTK_WIDGET(self), *entry);
    else if (entry)
        gtk_widget_set_sensitive(GTK_WIDGET(self), !tvk_settings_is_locked(*entry));
    ktl::set_shown(GTK_WIDGET(self), any);
    // The overflow menu entry is a snapshot of the buttons, so it has to be made anew after every
    // change.
    gtk_tool_item_rebuild_menu(&self->parent);
}

void open_window(TvkParGroup *self, const window_t &window) {
    // Creates an empty entry on first use. References into a std::map stay valid when others are
    // added, so top can be filled below.
    ktl::weak<> &top = self->m.windows[&window];
    if (top)
        return gtk_window_present(GTK_WINDOW(top.get()));
    top = tvk_parbox_top_new(TVK_PARBOX_ONLY_LISTED | TVK_PARBOX_NO_ALL_BUTTON | TVK_PARBOX_NO_SCROLL
                             | TVK_PARBOX_FIXED_SIZE | (window.search ? 0U : TVK_PARBOX_NO_SEARCH));
    gtk_widget_set_name(top.get(), ktl_cfg_build_name_with_toplevel(GTK_WIDGET(self), {window.name}).c_str());
    gtk_window_set_title(GTK_WINDOW(top.get()), window.title.str());
    // Keeps the window above the one that holds the toolbar.
    gtk_window_set_transient_for(GTK_WINDOW(top.get()), ktl::window_of(GTK_WIDGET(self)));
    tvk_parbox_top_set_ignore_modes(top.get(), true);
    tvk_parbox_top_set_order(top.get(), window.order);
    tvk_parbox_top_set(top.get(), self->m.par.shared());
    gtk_widget_show_all(top.get());
}

void close_windows(TvkParGroup *self) {
    // The map is emptied before the first window is destroyed, so that anything which runs during
    // the destruction finds no half-closed windows and cannot disturb the loop.
    for (const auto &[window, top] : std::exchange(self->m.windows, {}))
        if (top)
            gtk_widget_destroy(top.get());
}

void write_choice(const TvkParGroup *self, const skv_par_entry_t &entry, const choice_t &choice,
                  bool pressed) {
    const ktl::par_binding &par = self->m.par;
    const group_t &group = *self->m.group;
    bool by_skew = crops_by_skew(group, entry);
    // Cropping by skew goes with document mode "0", so that is written first, even if the button
    // was released.
    if (by_skew)
        par.write("docmode", "0");
    // Releasing a crop button does not change the size; show_setting() presses the button again if
    // its value still holds.
    if (!pressed && is_crop(group))
        return;
    // Releasing "90" in the rotation group writes "0". Releasing "truecolor" writes "truecolor"
    // again, as the color group has no released value, so one button stays pressed.
    par.write(group.setting, by_skew ? "auto" : !pressed && group.released ? group.released : choice.value);
    // The crop buttons touch the skew only where it stands in for "crop_deskew". On such a scanner
    // a press on that button writes docmode "0", docsize "auto" and a skew of "40"; on others it
    // writes docsize "crop_deskew" and leaves the skew alone. The document modes that name a skew
    // write it in either case.
    if (choice.max_skew && (by_skew || !is_crop(group)))
        par.write("autoformat_maxskew", choice.max_skew);
}

void clicked(TvkParGroup *self, const choice_t &choice, bool pressed) {
    auto &m = self->m;
    if (m.showing)
        return;
    // Comes before the entry is fetched, so that no pointer into the set is held across the
    // callback.
    if (m.group->closes_user_format)
        m.close_user_format();
    const skv_par_entry_t *entry = m.par.entry(m.group->setting);
    if (entry) {
        write_choice(self, *entry, choice, pressed);
        m.par.update();
    }
    if (!m.par) // destroyed or unbound meanwhile
        return;
    // GTK has already flipped the clicked button and leaves its neighbours as they were. This
    // releases the former choice, or takes the click back if the set did not accept it.
    show_setting(self);
    // Opens on releasing too, so a click on the choice already in force brings its window back.
    if (choice.window)
        open_window(self, *choice.window);
}

GtkWidget *new_menu_entry(TvkParGroup *self) {
    auto &m = self->m;
    // Asks for the widget's own visible flag, not whether it is on screen, so it also works while
    // the group is hidden behind the toolbar's arrow. The same holds for the buttons below.
    if (m.slider && gtk_widget_get_visible(m.slider))
        return tvk_set_new_menu_entry(m.slider);
    GtkWidget *menu = gtk_menu_new();
    for (std::size_t i = 0; i < m.buttons.size(); i++) {
        GtkWidget *button = m.buttons[i];
        if (!gtk_widget_get_visible(button))
            continue;
        GtkWidget *item = gtk_check_menu_item_new_with_label(m.group->choices[i].tip.str());
        // Has to come before the handler is connected: changing the state activates the item, and
        // that would click the button.
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(item),
                                       gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(button)));
        // Goes through the real button, so a choice from the menu takes the same path through
        // clicked() as one on the toolbar.
        ktl::connect(item, "activate", self, [button] { gtk_button_clicked(GTK_BUTTON(button)); });
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
    }
    GtkWidget *entry =
        gtk_menu_item_new_with_label(settings_lingo_get_short(m.group->setting, nullptr).c_str());
    // Copied once; show_setting() has the menu rebuilt when it changes.
    gtk_widget_set_sensitive(entry, gtk_widget_get_sensitive(GTK_WIDGET(self)));
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(entry), menu);
    return entry;
}

GtkWidget *new_group(const group_t &group, const std::function<void()> &close_user_format) {
    auto *self = static_cast<TvkParGroup *>(g_object_new(tvk_par_group_get_type(), nullptr));
    auto &m = self->m;
    m.group = &group;
    m.close_user_format = close_user_format;
    GtkWidget *row = ktl::row({ktl::padded(gtk_vseparator_new(), 2, 6)}, 0);
    // Only a group with a tooltip for it gets a slider; in the others m.slider stays null and a
    // range shows no substitute.
    if (group.slider.text) {
        m.slider = tvk_set_new({.setting = group.setting, .tip = group.slider.str(), .width = 70});
        ktl::pack(row, {m.slider});
    }
    for (const choice_t &choice : group.choices) {
        GtkWidget *button = m.buttons.emplace_back(ktl::tool_toggle(choice.icon, choice.tip.str()));
        ktl::pack(row, {ktl::own_height(button)});
        // Holds choice by reference, which is sound because the groups and their choices are
        // static tables.
        ktl::connect(button, "toggled", self, [self, &choice, button] {
            clicked(self, choice, gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(button)));
        });
    }
    gtk_container_add(GTK_CONTAINER(self), row);
    // No set is bound yet, so the group starts hidden until tvk_par_group_set() finds its setting.
    show_setting(self);
    return GTK_WIDGET(self);
}

} // namespace

static void tvk_par_group_init(TvkParGroup *self) {
    // Changes made elsewhere in the set reach the buttons this way.
    self->m.par.attach(GTK_WIDGET(self), [self] { show_setting(self); });
    // The parameter windows are toplevels of their own and would otherwise outlive the group that
    // opened them.
    ktl::connect(self, "destroy", self, [self] { close_windows(self); });
    tvk_toolbar_set_menu_entry(&self->parent, [self] { return new_menu_entry(self); });
}

GType tvk_par_group_get_type() {
    return ktl::widget_type<TvkParGroup, tvk_par_group_init>(GTK_TYPE_TOOL_ITEM, "TvkParGroup");
}

// Returns new tool items with no parent; the caller has to put them into a toolbar. Each group
// keeps its own copy of the function.
std::vector<GtkWidget *> tvk_par_groups_new(const std::function<void()> &close_user_format) {
    std::vector<GtkWidget *> items;
    for (const group_t &group : groups)
        items.push_back(new_group(group, close_user_format));
    return items;
}

void tvk_par_group_set(GtkWidget *group, std::shared_ptr<skv_par_t> par) {
    auto *self = G_TYPE_CHECK_INSTANCE_CAST(group, tvk_par_group_get_type(), TvkParGroup);
    // Open windows still work on the former set, so they are closed before the new one is bound.
    close_windows(self);
    self->m.par.bind(std::move(par));
    show_setting(self);
}
