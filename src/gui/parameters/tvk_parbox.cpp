/*
 * Shows a set of scanner settings as a list of rows, with search, locks and buttons. Binding a set
 * throws the old rows away, applies the sizes and switches of the stored order, builds the rows
 * and then filters them. From then on an update of the set, a search or a click runs the filter
 * again, which hides and shows rows but does not rebuild them. Rows refer to settings by name and
 * look the entry up each time. Order and sizes must therefore be given before the set.
 */
#include "gui/parameters/tvk_parbox.h"

#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/skv_info_show.h"
#include "gui/parameters/par_binding.h"
#include "gui/parameters/parbox_order.h"
#include "gui/parameters/settings_lingo.h"
#include "gui/parameters/tvk_par_combo.h"
#include "gui/parameters/tvk_set.h"
#include "gui/script/module.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <set>

namespace {

constexpr int ENTRY_OF_PROGRAM = 8; // flag of a setting that never gets a row

// These are also the row numbers of the "search in" combo, so its texts must be added in the same
// order.
enum : int { SEARCH_SETTING, SEARCH_VALUE, SEARCH_BOTH };

// The widgets belong to the list in the body, so a row must not outlive that list. `set_native` is
// null when the native column is not shown.
struct row_t {
    std::string setting, label;
    GtkWidget *box, *set, *set_native, *fixed;
    // Empty until the first filter run, which makes that run set sensitivity and tooltip whatever
    // the state is.
    std::optional<bool> locked; // as it is shown
};

} // namespace

struct TvkParBox {
    GtkVBox parent;
    struct state {
        ktl::par_binding par;
        std::uint32_t flags;
        bool native, ignore_modes;
        bool showing; // the box sets its own toggles
        tvk_parbox_sizes_t sizes;
        std::vector<parbox_order_t> order;
        std::vector<row_t> rows;
        ktl::ref<GtkSizeGroup> labels, locks; // the columns at both sides of the values
        GtkWidget *search_line, *search, *search_in;
        GtkWidget *header, *label_label, *label_fixed;
        GtkWidget *body;
        GtkWidget *button_all, *button_close, *button_select, *button_cancel, *button_info;
    } m;
};

namespace {

TvkParBox *as_parbox(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_parbox_get_type(), TvkParBox);
}

bool shows_native(const TvkParBox *self) {
    return self->m.native || global_prop.tvk_mode & 1;
}

// The filter runs at every update of the set, and GTK takes even a change to the same state seriously.
void show_if(GtkWidget *widget, bool shown) {
    // The second test catches a widget that is hidden but that gtk_widget_show_all would still
    // bring up: hidden with no-show-all unset gives false == false, and the state is set once
    // more.
    if (shown != bool(gtk_widget_get_visible(widget)) || shown == bool(gtk_widget_get_no_show_all(widget)))
        ktl::set_shown(widget, shown);
}

bool matches(const row_t &row, cstr text, int search_in) {
    // An empty text matches all rows. The value is asked through the row's control, and not at all
    // when only settings are searched.
    if (text.empty() || (search_in != SEARCH_SETTING && tvk_set_search(row.set, text)))
        return true;
    return search_in != SEARCH_VALUE
           && (ktl::contains_lowered(row.label, text) || ktl::contains_lowered(row.setting, text));
}

void show_lock(row_t &row, bool locked) {
    // Set on each run, before the early return: a click may have flipped the check button although
    // the lock has stayed as it was.
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(row.fixed), locked);
    if (std::exchange(row.locked, locked) == locked)
        return;
    // The check button itself stays out of this, as its sensitivity hangs on the right to edit
    // locks.
    gtk_widget_set_sensitive(row.set, !locked);
    if (row.set_native)
        gtk_widget_set_sensitive(row.set_native, !locked);
    gtk_widget_set_tooltip_text(row.fixed,
                                locked ? lingo_get_string("parbox", "Locked by selected numbering script")
                                       : lingo_get_string("parbox", "Lock setting"));
}

void filter(TvkParBox *self) {
    auto &m = self->m;
    // Needed until the end of the loop: show_lock sets check buttons, whose "toggled" would
    // otherwise reach toggle_lock and change the set while it is being shown.
    ktl::raised showing(m.showing);
    bool lock_column = m.flags & TVK_PARBOX_LOCK_COLUMN;
    // The right is asked for only when there is a lock column to use it on.
    const bool may_lock = !lock_column || modes_check("EditFixedSetting");
    g_autofree char *text = g_utf8_strdown(gtk_entry_get_text(GTK_ENTRY(m.search)), -1);
    int search_in = gtk_combo_box_get_active(GTK_COMBO_BOX(m.search_in));
    // A search looks through all, also those that have a place of their own in the main window.
    const bool all = m.flags & (TVK_PARBOX_ONLY_LISTED | TVK_PARBOX_ALL) || *text
                     || gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.button_all));
    for (row_t &row : m.rows) {
        // Null when a rule has removed the setting. The row is then hidden but kept, and comes
        // back if the entry does.
        const skv_par_entry_t *entry = m.par.entry(row.setting);
        show_if(row.box, entry && (all || !entry->implemented) && matches(row, text, search_in));
        show_if(row.fixed, lock_column);
        modes_set_sensitive(row.fixed, true, may_lock);
        show_lock(row, entry && entry->fixed);
    }
}

// Brings the parts around the list in line with flags and rights, and ends with the filter, as the
// flags also decide which rows show.
void apply_flags(TvkParBox *self) {
    auto &m = self->m;
    // Without the button to switch back, all settings are shown from the start, so "All" is
    // pressed and hidden. "Close" goes with it. TVK_PARBOX_NO_ALL_BUTTON wins over this.
    bool all_on = m.flags & TVK_PARBOX_ALL_ON && !(m.flags & TVK_PARBOX_NO_ALL_BUTTON);
    show_if(m.search_line, !(m.flags & TVK_PARBOX_NO_SEARCH));
    show_if(m.label_fixed, m.flags & TVK_PARBOX_LOCK_COLUMN);
    show_if(m.button_all, !all_on && !(m.flags & TVK_PARBOX_NO_ALL_BUTTON));
    show_if(m.button_close, !all_on && !(m.flags & TVK_PARBOX_NO_CLOSE_BUTTON));
    show_if(m.button_select, m.flags & TVK_PARBOX_SELECT_BUTTON);
    show_if(m.button_cancel, m.flags & TVK_PARBOX_CANCEL_BUTTON);
    show_if(m.button_info, shows_native(self));
    if (all_on)
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.button_all), TRUE);
    modes_set_sensitive(GTK_WIDGET(self), true, m.ignore_modes || modes_check("EnableParameterBox"));
    filter(self);
}

void toggle_lock(TvkParBox *self, cstr setting, bool lock) {
    auto &m = self->m;
    // While the filter sets the buttons, this is no click and there is nothing to do.
    skv_par_entry_t *entry = m.showing ? nullptr : m.par.entry(setting);
    if (!entry)
        return;
    // The operator's bit is added to the other locks: 1 becomes 3.
    if (lock)
        entry->fixed |= SKV_PAR_FIXED_BY_USER;
    else
        tvk_settings_unlock(*entry);
    // The observers run now, the filter of this box among them. It shows the lock as the entry has
    // it, so the check button is ticked again if another lock remains.
    m.par.update();
}

// Hands the widget back, so that the call can stand inside the packing of a row.
GtkWidget *in_column(const ktl::ref<GtkSizeGroup> &column, GtkWidget *widget) {
    gtk_size_group_add_widget(column.get(), widget);
    return widget;
}

GtkWidget *new_value(TvkParBox *self, const std::string &setting, cstr tip, bool native) {
    GtkWidget *set =
        tvk_set_new({.setting = setting, .tip = tip.str(), .width = self->m.sizes.setting, .native = native});
    tvk_set_skv_par(set, self->m.par.shared());
    return set;
}

// Without a page, as for one that has no notebook, there is no row.
void add_row(TvkParBox *self, GtkWidget *page, const std::string &setting) {
    // This is how build_rows drops a setting: it passes a null page and needs no test of its own.
    if (!page)
        return;
    auto &m = self->m;
    const char *tip = nullptr;
    row_t row{setting, ktl::valid_utf8(settings_lingo_get_short(setting, nullptr, &tip))};
    GtkWidget *label = in_column(m.labels, ktl::label(row.label));
    if (tip)
        gtk_widget_set_tooltip_text(label, tip);
    row.set = new_value(self, setting, tip, false);
    row.fixed = in_column(m.locks, gtk_check_button_new());
    // The handler keeps its own copy of the name, since `row` is moved away below and the entry
    // may vanish at an update.
    ktl::connect(row.fixed, "toggled", self, [self, setting, check = GTK_TOGGLE_BUTTON(row.fixed)] {
        toggle_lock(self, setting, gtk_toggle_button_get_active(check));
    });
    row.box = ktl::row({label, ktl::grow(row.set), row.fixed}, 12);
    gtk_widget_set_name(row.box, ("row-" + ktl::valid_utf8(setting)).c_str());
    // The native half repeats the setting under the scanner's own name, with a second control
    // bound to the same set. Its label joins the label column to line up with the headings'
    // widths.
    if (shows_native(self)) {
        row.set_native = new_value(self, setting, nullptr, true);
        ktl::pack(row.box,
                  {in_column(m.labels, ktl::label(ktl::valid_utf8(setting), "dim")), row.set_native});
    }
    ktl::pack(page, {row.box});
    m.rows.push_back(std::move(row));
}

GtkWidget *add_page(GtkWidget *notebook, const std::string &title) {
    // A page command before the first notebook gives null, and rows meant for that page are
    // dropped.
    if (!notebook)
        return nullptr;
    GtkWidget *page = ktl::column({}, 4);
    gtk_container_set_border_width(GTK_CONTAINER(page), 12);
    gtk_notebook_append_page(GTK_NOTEBOOK(notebook), page, gtk_label_new(ktl::valid_utf8(title).c_str()));
    return page;
}

// Sizes and switches hold for the whole list, wherever the order names them.
void apply_order_options(TvkParBox *self) {
    auto &m = self->m;
    for (const auto &[cmd, text] : m.order) {
        // Read for all commands but used by the three sizes. Text that is no number gives 0, and
        // "5000" gives 4096.
        int size = std::clamp(ktl::read_c_int(text, 10).value_or(0), 0, 4096);
        if (cmd == PARBOX_LABEL_SIZE)
            m.sizes.label = size;
        else if (cmd == PARBOX_SETTINGS_SIZE)
            m.sizes.setting = size;
        else if (cmd == PARBOX_FIXED_SIZE)
            m.sizes.fixed = size;
        else if (cmd == PARBOX_ALL_SETTINGS)
            m.flags = (m.flags & ~TVK_PARBOX_ONLY_LISTED) | TVK_PARBOX_ALL;
        else if (cmd == PARBOX_DISPLAY_ONLY_LIST)
            m.flags = (m.flags & ~TVK_PARBOX_ALL) | TVK_PARBOX_ONLY_LISTED;
    }
    // GTK keeps size requests, so the headings must be asked again before new least widths count.
    gtk_widget_queue_resize(m.label_label);
    gtk_widget_queue_resize(m.label_fixed);
}

// Walks the order with `page` as the place where rows go, then deals out the settings that were
// not named. For `notebook page "A" setting dpi page_other "B"`, dpi lands in A and the others in
// B. The caller must have bound a set.
GtkWidget *build_rows(TvkParBox *self) {
    auto &m = self->m;
    GtkWidget *list = ktl::column({}, 4);
    GtkWidget *page = list, *notebook = nullptr, *page_all = nullptr;
    std::optional<GtkWidget *> page_other;
    std::set<const skv_par_entry_t *> listed;
    for (const auto &[cmd, text] : m.order) {
        if (cmd == PARBOX_SETTING) {
            // A name that the set lacks is skipped without a message, so one order can serve
            // different scanners.
            if (const skv_par_entry_t *entry = m.par.entry(text);
                entry && !(entry->flags & ENTRY_OF_PROGRAM)) {
                add_row(self, page, entry->set);
                // Counted as named even if the page was null, so the setting does not turn up
                // among the rest. Naming it twice gives two rows.
                listed.insert(entry);
            }
        } else if (cmd == PARBOX_SEPARATOR && page) {
            ktl::pack(page, {gtk_hseparator_new()});
        } else if (cmd == PARBOX_NOTEBOOK) {
            // Packed into the list itself, so notebooks do not nest. `page` stays where it was
            // until a page command follows.
            notebook = GTK_WIDGET(g_object_new(GTK_TYPE_NOTEBOOK, "homogeneous", TRUE, "scrollable", TRUE,
                                               "enable-popup", TRUE, nullptr));
            ktl::pack(list, {ktl::grow(notebook)});
        } else if (cmd == PARBOX_PAGE) {
            page = add_page(notebook, text);
        } else if (cmd == PARBOX_PAGE_OTHER) {
            // Does not become the current page: settings named after it still go to the page
            // before.
            page_other = add_page(notebook, text);
        } else if (cmd == PARBOX_PAGE_ALL) {
            page_all = add_page(notebook, text);
        }
    }
    // With a page_other the rest goes there, even when listing is limited to the named ones.
    // Without it the rest goes to the last current page, or nowhere if only the named ones are
    // wanted.
    GtkWidget *rest = page_other.value_or(m.flags & TVK_PARBOX_ONLY_LISTED ? nullptr : page);
    for (const auto &entry : m.par.get()->list) {
        if (entry->flags & ENTRY_OF_PROGRAM)
            continue;
        add_row(self, listed.contains(entry.get()) ? nullptr : rest, entry->set);
        add_row(self, page_all, entry->set);
    }
    return list;
}

GtkWidget *scrolling(GtkWidget *list) {
    GtkWidget *viewport = gtk_viewport_new(nullptr, nullptr);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(viewport), ktl::padded(list, 6, 6));
    GtkWidget *window = ktl::scrolled(viewport);
    // The vertical bar is there even for a short list, so the width beside the rows stays the same
    // and the headings can allow for it.
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(window), GTK_POLICY_AUTOMATIC, GTK_POLICY_ALWAYS);
    // Lets the view follow the keyboard focus to a row that is out of sight.
    gtk_container_set_focus_vadjustment(GTK_CONTAINER(list),
                                        gtk_viewport_get_vadjustment(GTK_VIEWPORT(viewport)));
    return window;
}

void show_info(TvkParBox *self) {
    // The local share keeps the set alive during the call, even if the box is bound to another
    // meanwhile.
    std::shared_ptr<skv_par_t> par = self->m.par.shared();
    if (!par || !KTL_ENV)
        return;
    const std::string &folder = KTL_ENV->path_log.empty() ? KTL_ENV->path_tmp : KTL_ENV->path_log;
    skv_info_show(GTK_WIDGET(self), par, folder + "/settings-tmp-file", par->host, par->proxy);
}

GtkWidget *new_search_line(TvkParBox *self) {
    auto &m = self->m;
    m.search = gtk_entry_new();
    gtk_widget_set_name(m.search, "search");
    gtk_entry_set_width_chars(GTK_ENTRY(m.search), 12);
    GtkWidget *clear = gtk_button_new_with_label("×");
    gtk_button_set_relief(GTK_BUTTON(clear), GTK_RELIEF_NONE);
    gtk_widget_set_tooltip_text(clear, lingo_get_string("common", "Clear search string"));
    m.search_in = gtk_combo_box_text_new();
    gtk_widget_set_name(m.search_in, "search-in");
    for (const char *text : {lingo_get_string("parbox", "Setting"), lingo_get_string("parbox", "Value"),
                             lingo_get_string("parbox", "Setting&Value")})
        gtk_combo_box_text_append_text(GTK_COMBO_BOX_TEXT(m.search_in), text);
    gtk_combo_box_set_active(GTK_COMBO_BOX(m.search_in), SEARCH_SETTING);

    // Connected after the first choice is made: the filter also reads the "All" button, which
    // new_buttons has yet to create.
    ktl::connect(m.search, "changed", self, [self] { filter(self); });
    ktl::connect(m.search_in, "changed", self, [self] { filter(self); });
    // Emptying the entry emits "changed", which runs the filter, so it is not called here.
    ktl::connect(clear, "clicked", self, [&m] {
        gtk_entry_set_text(GTK_ENTRY(m.search), "");
        gtk_widget_grab_focus(m.search);
    });
    return ktl::row({ktl::label(lingo_get_string("common", "Search")), ktl::grow(m.search), clear,
                     ktl::label(lingo_get_string("common", "Search in")), m.search_in});
}

// The headings stand over their columns, whose least widths they keep.
GtkWidget *new_header(TvkParBox *self) {
    auto &m = self->m;
    // Also creates the size group of the column, so the header must exist before add_row puts
    // labels into it. `least` refers to the field in the state, so a size set later counts at the
    // next request: with 120, a wish of 80 becomes 120 and one of 150 stays.
    auto heading = [self](ktl::ref<GtkSizeGroup> &column, const char *text, const int &least) {
        column = ktl::ref<GtkSizeGroup>::adopt(gtk_size_group_new(GTK_SIZE_GROUP_HORIZONTAL));
        GtkWidget *label = in_column(column, ktl::label(text, "heading"));
        ktl::connect(label, "size-request", self,
                     [&least](GtkRequisition *wanted) { wanted->width = std::max(wanted->width, least); });
        return label;
    };
    m.label_label = heading(m.labels, lingo_get_string("parbox", "Setting"), m.sizes.label);
    m.label_fixed = heading(m.locks, lingo_get_string("parbox", "Lock"), m.sizes.fixed);
    GtkWidget *value = ktl::label(lingo_get_string("parbox", "Value"), "heading");
    m.header = ktl::padded(ktl::row({m.label_label, ktl::grow(value), m.label_fixed}, 12), 0, 0);
    return m.header;
}

GtkWidget *new_buttons(TvkParBox *self) {
    auto &m = self->m;
    auto button = [self](const char *label, auto clicked) {
        GtkWidget *widget = gtk_button_new_with_mnemonic(label);
        ktl::set_min_width(widget, 90);
        ktl::connect(widget, "clicked", self, clicked);
        return widget;
    };
    // Shared by all three closing buttons. The window takes this box with it, so nothing may touch
    // `self` afterwards.
    auto close = [self] {
        if (GtkWindow *window = ktl::window_of(GTK_WIDGET(self)))
            gtk_widget_destroy(GTK_WIDGET(window));
    };
    m.button_all = gtk_toggle_button_new_with_mnemonic(lingo_get_string("parbox", "_All settings"));
    ktl::connect(m.button_all, "toggled", self, [self] { filter(self); });
    m.button_info = button("_Info", [self] { show_info(self); });
    m.button_close = button(lingo_get_string("parbox", "_Close"), close);
    m.button_select = button(lingo_get_string("common", "_Select"), close);
    m.button_cancel = button(lingo_get_string("parbox", "_Cancel"), close);
    return ktl::row({m.button_all, m.button_info, ktl::grow(gtk_label_new("")), m.button_close,
                     m.button_select, m.button_cancel});
}

} // namespace

static void tvk_parbox_init(TvkParBox *self) {
    auto &m = self->m;
    GtkWidget *widget = GTK_WIDGET(self);
    m.par.attach(widget, [self] { filter(self); });
    m.search_line = new_search_line(self);
    m.body = ktl::column({});
    gtk_box_set_spacing(GTK_BOX(self), 12);
    // The list in braces is evaluated from left to right, and the header and buttons it makes are
    // what filter and apply_flags use later.
    ktl::pack(widget, {m.search_line, ktl::grow(ktl::column({new_header(self), ktl::grow(m.body)})),
                       new_buttons(self)});
    // Another user may have other rights, so the controls and the box check theirs again.
    ktl_script_signal_add(self, "signal-script-user-changed", [self] {
        for (const row_t &row : self->m.rows)
            tvk_set_update(row.set);
        apply_flags(self);
    });
}

GType tvk_parbox_get_type() {
    return ktl::widget_type<TvkParBox, tvk_parbox_init>(GTK_TYPE_VBOX, "TvkParBox");
}

GtkWidget *tvk_parbox_new(std::uint32_t flags) {
    GtkWidget *parbox = GTK_WIDGET(g_object_new(tvk_parbox_get_type(), nullptr));
    tvk_parbox_set_flags(parbox, flags);
    return parbox;
}

void tvk_parbox_set_skv_par(GtkWidget *parbox, std::shared_ptr<skv_par_t> par) {
    TvkParBox *self = as_parbox(parbox);
    auto &m = self->m;
    // The rows go first, as they point to the widgets destroyed next. Only then is the new set
    // bound; with null the body stays empty.
    m.rows.clear();
    ktl::destroy_children(m.body);
    m.par.bind(std::move(par));
    if (!m.par)
        return;
    // Comes before the building, which reads both the sizes and the flags that the order may
    // change.
    apply_order_options(self);
    GtkWidget *list = build_rows(self);
    bool scrolls = !(m.flags & TVK_PARBOX_NO_SCROLL);
    ktl::pack(m.body, {ktl::grow(scrolls ? scrolling(list) : list)});
    // The headings make room for the frame and the scroll bar.
    gtk_alignment_set_padding(GTK_ALIGNMENT(m.header), 0, 0, scrolls ? 7 : 0, scrolls ? 17 : 0);
    // Hides what the filter rejects before gtk_widget_show_all runs, which then passes over those
    // rows.
    apply_flags(self);
    gtk_widget_show_all(m.body);
}

// Adds to the flags that are set; taking one away needs tvk_parbox_clr_flags. Whether the list
// scrolls, and which rows exist at all, is decided when a set is bound.
void tvk_parbox_set_flags(GtkWidget *parbox, std::uint32_t flags) {
    as_parbox(parbox)->m.flags |= flags;
    apply_flags(as_parbox(parbox));
}

void tvk_parbox_clr_flags(GtkWidget *parbox, std::uint32_t flags) {
    as_parbox(parbox)->m.flags &= ~flags;
    apply_flags(as_parbox(parbox));
}

void tvk_parbox_set_ignore_modes(GtkWidget *parbox, bool ignore) {
    as_parbox(parbox)->m.ignore_modes = ignore;
    apply_flags(as_parbox(parbox));
}

void tvk_parbox_set_label_fixed(GtkWidget *parbox, cstr text) {
    gtk_label_set_text(GTK_LABEL(as_parbox(parbox)->m.label_fixed), text.c_str());
}

void tvk_parbox_set_slot(GtkWidget *parbox, int slot) {
    // Each signal fetches the set of the slot and builds the list anew.
    ktl_script_signal_add(parbox, "signal-script-settings-init", [parbox, slot] {
        tvk_parbox_set_skv_par(parbox, script_module_get_skv_par(slot));
    });
}

// Stored for the next building of the rows; those already there keep their form.
void tvk_parbox_set_native(GtkWidget *parbox, bool native) {
    as_parbox(parbox)->m.native = native;
}

void tvk_parbox_set_order(GtkWidget *parbox, cstr order) {
    as_parbox(parbox)->m.order = parbox_parse_order(order);
}

// Sizes named in the order override these when a set is bound.
void tvk_parbox_set_sizes(GtkWidget *parbox, tvk_parbox_sizes_t sizes) {
    as_parbox(parbox)->m.sizes = sizes;
}
