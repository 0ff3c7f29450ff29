/*
 * Builds two rows of setting controls and keeps them, the window with all settings and the window
 * for drawn formats bound to one shared parameter set. Building only registers the controls in
 * `sets` and `groups`; tvk_settings_set later hands them a set, or null to unbind them and hide
 * the bar. The state behind settings_state is shared with the code of the format window, which
 * finds its own window pointer there. Values that arrive as a string, from a caller or from the
 * stack, go through tvk_settings_merge_par_str, which ends with the set's update.
 */
#include "base/core/log.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/ktl_env.h"
#include "gui/parameters/tvk_barbox.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/parameters/tvk_set.h"
#include "gui/script/module.h"
#include "gui/settings/par_group.h"
#include "gui/settings/settings_misc.h"
#include "gui/settings/settings_state.h"
#include "gui/settings/tvk_user_format.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/toolbar.h"

namespace {

// The order here is the order in the second bar. The blanks around a label belong to the text that
// lingo_text is given; new_second_bar trims them, so an untranslated "  Brightness " is shown as
// "Brightness".
constexpr struct {
    const char *setting;
    lingo_text label, tip;
} sliders[] = {
    {"bright", lingo_text("toolbar 2", "  Brightness "), lingo_text("toolbar 1", "Brightness")},
    {"contr", lingo_text("toolbar 2", "  Contrast "), lingo_text("toolbar 1", "Contrast")},
    {"despeckle", lingo_text("toolbar 2", "Despeckle"), lingo_text("toolbar 1", "Despeckle")},
    {"backlight", lingo_text("toolbar 2", "  Backlight "), lingo_text("toolbar 2", "Backlight")},
    {"sharpen", lingo_text("toolbar 2", "  Sharpen "), lingo_text("toolbar 2", "Sharpen")},
    {"gamma", lingo_text("toolbar 2", "  Gamma "), lingo_text("toolbar 2", "Gamma function")},
    {"descreening", lingo_text("toolbar 2", "  Descreen "), lingo_text("toolbar 2", "Descreening")},
    {"dyn_bright", lingo_text("toolbar 2", "  DynBright "), lingo_text("toolbar 2", "DynBright On/Off")}};

// These have a control in the bars, their windows or the viewer: the list shows them only with "All
// settings".
// clang-format off
constexpr const char *implemented[] = {
    "autoformat_density", "autoformat_extra", "autoformat_maxskew", "bfc_bcorr", "bfc_bottommargin",
    "bfc_leftcenter", "bfc_leftmargin", "bfc_retouchpattern", "bfc_retouchshadow", "bfc_rightcenter",
    "bfc_rightmargin", "bfc_surfaceproperties", "bfc_threshold", "bfc_topmargin", "bidirectional", "bright",
    "colormode", "contr", "descreening", "despeckle", "docheight", "docmode", "docsize", "dpi", "dpi_mode",
    "dyn_bright", "fileformat", "gamma", "jpeg_quality", "preview_jpeg_quality", "pdf_compr", "preview_scale",
    "rotation", "sharpen", "splitting", "splitting_startpage", "tiff_compr", "backlight", "docoutput",
    "scanmode", "duplex", "user_unit", "user_x", "user_y", "user_w", "user_h", "image_x", "image_y", "image_w",
    "image_h"};
// clang-format on

GtkWidget *append_item(GtkWidget *bar, GtkWidget *content) {
    return GTK_WIDGET(
        tvk_toolbar_append_element(bar, GTK_TOOLBAR_CHILD_WIDGET, content, nullptr, nullptr, nullptr));
}

// The function is looked up at the click, not when the button is built, so tvk_settings_set_func
// also takes effect on a finished bar.
void append_file_button(GtkWidget *settings, GtkWidget *bar, int typ, cstr icon, cstr tip) {
    GtkWidget *button = ktl::tool_button(icon, tip);
    append_item(bar, button);
    ktl::connect(button, "clicked", settings, [settings, typ] {
        auto &m = settings_state(settings);
        // The copy keeps the function alive while it runs, even if it replaces its own entry
        // through tvk_settings_set_func. A click does nothing while no set is bound or the entry
        // is empty.
        if (tvk_settings_cb_t func = m.settings_func[typ]; func && m.par)
            func(settings);
    });
}

// The control goes into `sets` as well as into the bar, since tvk_settings_refresh walks that list
// to bind the controls; one left out of it would not get a set.
void append_set(GtkWidget *settings, GtkWidget *bar, tvk_set_options_t options, GtkWidget *label = nullptr) {
    GtkWidget *set = settings_state(settings).sets.emplace_back(tvk_set_new(std::move(options)));
    GtkWidget *content = ktl::padded(ktl::row({label, set}, 8), label ? 6 : 3, 0);
    GtkWidget *item = append_item(bar, content);
    tvk_toolbar_set_menu_entry(GTK_TOOL_ITEM(item), [set] { return tvk_set_new_menu_entry(set); });
    // The whole item has to be hidden, not the control alone: it also holds the label and the
    // padding, which would leave a gap.
    tvk_set_set_hide_parent(set, item);
}

// Only for a choice from the list: a drawn format, a key and a job that is opened set the same value.
void draw_picked_format(GtkWidget *settings, cstr size_before) {
    // The set holds the new choice by now, so the old size has to come along as `size_before`; the
    // window returns to it if nothing is drawn.
    const auto par = tvk_settings_get(settings);
    if (skv_par_enum_is_set(par.get(), "docsize", "user")
        && ktl_script_signal_state_is_idle(ktl_script_signal_get_current_state()))
        tvk_user_format_open(settings, par, size_before);
}

GtkWidget *new_first_bar(GtkWidget *settings, int mode) {
    auto &m = settings_state(settings);
    GtkWidget *bar = gtk_toolbar_new();
    if (!(mode & TVK_SETTINGS_NO_FILE_BUTTONS)) {
        append_file_button(settings, bar, TVK_SETTINGS_SAVE_CB, "file_save_as",
                           lingo_get_string("toolbar 1", "Save settings as ..."));
        append_file_button(settings, bar, TVK_SETTINGS_LOAD_CB, "file_open",
                           lingo_get_string("toolbar 1", "Load settings file"));
    }
    append_set(settings, bar,
               {.setting = "docsize",
                .tip = lingo_get_string("toolbar 1", "Document size"),
                .width = 180,
                .picked = [settings](cstr before) { draw_picked_format(settings, before); }});
    append_set(settings, bar, {"dpi", lingo_get_string("toolbar 1", "DPI"), 80});
    m.groups = tvk_par_groups_new([settings] { tvk_user_format_close(settings); });
    // Position -1 appends, which puts the groups between the DPI and the document output; moving
    // this loop moves them in the bar.
    for (GtkWidget *group : m.groups)
        gtk_toolbar_insert(GTK_TOOLBAR(bar), GTK_TOOL_ITEM(group), -1);
    append_set(settings, bar,
               {"docoutput", lingo_get_string("toolbar 1", "Document output (Eject/Rewind/Hold)"), 80});
    return bar;
}

GtkWidget *new_second_bar(GtkWidget *settings) {
    GtkWidget *bar = gtk_toolbar_new();
    for (const auto &[setting, label, tip] : sliders)
        append_set(settings, bar, {setting, tip.str(), 70}, ktl::label(tvk_str_trim(label.str())));
    return bar;
}

void mark_entries(skv_par_t &par, bool window_is_open) {
    // Marks are only set here, not taken back: a set that was marked once stays marked, even if it
    // is bound again with the option on.
    if (!ktl_env_cfg_get_int(nullptr, "KtlProperties.ParameterBoxDisplayAllSettings", 0))
        for (const char *setting : implemented)
            skv_par_set_entry_impl_by_name(&par, setting, 1);
    if (window_is_open) // whatever it can show is sent with a scan, but for the program's own settings
        skv_par_entry_set_flags_all_ext(&par, 1, 8);
}

} // namespace

static void tvk_settings_init(TvkSettings *self) {
    GtkWidget *settings = GTK_WIDGET(self);
    self->m.par.attach(settings, {});
    self->m.settings_func[TVK_SETTINGS_LOAD_CB] = tvk_settings_default_load_cb;
    self->m.settings_func[TVK_SETTINGS_SAVE_CB] = tvk_settings_default_save_as_cb;
    ktl::connect(self, "settings_show", self,
                 [settings](gpointer usable) { gtk_widget_set_sensitive(settings, usable != nullptr); });
    // The lists are emptied first: closing the format window can give a document size back and
    // update the set, and a refresh during that must not reach child widgets that are going away.
    // GTK may emit "destroy" more than once; by then the lists are empty and no window is left to
    // close.
    ktl::connect(self, "destroy", self, [self, settings] {
        self->m.sets.clear();
        self->m.groups.clear();
        tvk_settings_parbox(settings, nullptr, false);
        tvk_user_format_close(settings);
    });
    tvk_settings_add_signals(settings);
}

GType tvk_settings_get_type() {
    return ktl::widget_type<TvkSettings, tvk_settings_init>(GTK_TYPE_HBOX, "TvkSettings", [](gpointer klass) {
        ktl::add_signals(klass, {"settings_show"}, G_TYPE_POINTER);
    });
}

GtkWidget *tvk_settings_new(int mode) {
    GtkWidget *settings = GTK_WIDGET(g_object_new(tvk_settings_get_type(), nullptr));
    GtkWidget *barbox = tvk_barbox_new();
    tvk_barbox_append(barbox, new_first_bar(settings, mode), lingo_get_string("barbox", "Settingsbar 1"));
    tvk_barbox_append(barbox, new_second_bar(settings), lingo_get_string("barbox", "Settingsbar 2"));
    ktl::pack(settings, {ktl::grow(barbox)});
    ktl::set_shown(settings, false);
    return settings;
}

void tvk_settings_set_app(GtkWidget *settings, int app) {
    auto &m = settings_state(settings);
    // Zero means that no program was chosen yet. A second pass would connect the template or key
    // signals twice.
    if (m.app)
        return;
    m.app = app;
    // A number other than the three gets the main program's slot, but neither the template signals
    // nor the key signals, because the tests below ask for the exact value.
    m.slot = app == TVK_SETTINGS_APP_PAD    ? SCRIPT_SLOT_PAD
             : app == TVK_SETTINGS_APP_TOOL ? SCRIPT_SLOT_TOOL
                                            : SCRIPT_SLOT_KTL;
    if (app == TVK_SETTINGS_APP_KTL)
        tvk_settings_add_template_signals(settings);
    if (app == TVK_SETTINGS_APP_PAD) // its keys must not change the main window's settings
        tvk_settings_add_key_signals(settings, "signal-pad-settings-");
}

void tvk_settings_set_templ_id(GtkWidget *settings, cstr id) {
    settings_state(settings).templ_id = id.str();
}

void tvk_settings_set(GtkWidget *settings, std::shared_ptr<skv_par_t> par) {
    auto &m = settings_state(settings);
    // Comes first because tvk_settings_refresh reads the set from `m.par`, not from the argument.
    m.par.bind(par);
    // The entries are marked before the window with all settings gets the set, so that it finds
    // the marks in place.
    if (par)
        mark_entries(*par, bool(m.par_box));
    if (m.par_box) {
        tvk_parbox_top_set(m.par_box.get(), par);
        gtk_widget_set_sensitive(m.par_box.get(), bool(par));
    }
    tvk_settings_refresh(settings);
    // With a set, an open format window switches it to the whole bed and starts a scan, unless one
    // is running. With null it gives the former set its document size back.
    if (m.user_format)
        tvk_user_format_set_skv_par(m.user_format.get(), par);
    // Unbinding leaves the last saved string as it was.
    if (par)
        m.saved_par = skv_par_gen_str(par.get());
    ktl::set_shown(settings, bool(par));
    // Comes last, so that whatever reacts to the update finds the controls, the windows and
    // `saved_par` already on the new set.
    m.par.update();
}

std::shared_ptr<skv_par_t> tvk_settings_get(GtkWidget *settings) {
    return settings_state(settings).par.shared();
}

// Null is passed on like any set, which is how the controls lose their set when the bar is
// unbound.
void tvk_settings_refresh(GtkWidget *settings) {
    auto &m = settings_state(settings);
    for (GtkWidget *set : m.sets)
        tvk_set_skv_par(set, m.par.shared());
    for (GtkWidget *group : m.groups)
        tvk_par_group_set(group, m.par.shared());
}

std::optional<std::string> tvk_settings_get_par_str(GtkWidget *settings) {
    auto par = tvk_settings_get(settings);
    // No value means that no set is bound; callers can tell that from a set whose string is empty.
    return par ? std::optional(skv_par_gen_str(par.get())) : std::nullopt;
}

std::optional<std::string> tvk_settings_get_par_str_ext(GtkWidget *settings, unsigned flags) {
    auto par = tvk_settings_get(settings);
    return par ? std::optional(skv_par_gen_str_ext(par.get(), flags)) : std::nullopt;
}

std::optional<std::string> tvk_settings_get_par_str_fixed(GtkWidget *settings, unsigned mask) {
    auto par = tvk_settings_get(settings);
    return par ? std::optional(skv_par_gen_str_fixed(par.get(), mask)) : std::nullopt;
}

int tvk_settings_merge_par_str(GtkWidget *settings, cstr str) {
    auto &m = settings_state(settings);
    if (!m.par || str.none())
        return 1;
    skv_par_merge_par_str(m.par.get(), str);
    // One update after the whole string, so that reactions to it see all the merged values
    // together.
    m.par.update();
    return 0;
}

// The stack keeps strings, not sets, so an entry can be merged into whichever set is bound at the
// time of the pop. Without a set nothing is pushed.
void tvk_settings_push(GtkWidget *settings) {
    if (auto str = tvk_settings_get_par_str(settings))
        settings_state(settings).stack.push_back(*str);
}

void tvk_settings_pop(GtkWidget *settings, bool all) {
    auto &stack = settings_state(settings).stack;
    if (all)
        stack.clear();
    if (stack.empty())
        return;
    // The entry leaves the stack before the merge, because the merge updates the set and a
    // reaction to that may push or pop again. After pushes of A and B, a pop merges B and leaves
    // A. The entry is used up even if no set is bound.
    std::string newest = std::move(stack.back());
    stack.pop_back();
    tvk_settings_merge_par_str(settings, newest);
}

int tvk_settings_set_func(GtkWidget *settings, int typ, tvk_settings_cb_t func) {
    // The last enumerator is the count, so 0 and 1 are valid. An empty function is accepted and
    // turns the button's click into nothing.
    if (typ < 0 || typ >= TVK_SETTINGS_LAST_CB) {
        LogPrint(1, "tvk_settings_set_func: WARNING illegal function typ\n");
        return 1;
    }
    settings_state(settings).settings_func[typ] = std::move(func);
    return 0;
}

void tvk_settings_parbox(GtkWidget *settings, cstr order, bool enable) {
    auto &m = settings_state(settings);
    if (m.par_box && !enable)
        gtk_widget_destroy(m.par_box.get());
    if (!enable)
        return;
    // `order` counts only when the window is created; a call for an existing window just raises
    // it. To lay it out anew, close it first.
    if (!m.par_box) {
        GtkWidget *top = tvk_parbox_top_new(TVK_PARBOX_LOCK_COLUMN);
        m.par_box = top;
        gtk_widget_set_name(top, ktl_cfg_build_name_with_toplevel(settings, {"TvkParBoxTop"}).c_str());
        tvk_parbox_top_set_order(top, order);
        tvk_parbox_top_set(top, m.par.shared());
    }
    // Without a set the window is created but not shown. tvk_settings_set later fills it and makes
    // it sensitive, but does not show it; that takes another call with `enable`.
    if (m.par) {
        gtk_widget_show_all(m.par_box.get());
        gtk_window_present(GTK_WINDOW(m.par_box.get()));
    }
}

void tvk_settings_show(GtkWidget *settings) {
    gtk_widget_set_sensitive(settings, TRUE);
}

void tvk_settings_hide(GtkWidget *settings) {
    gtk_widget_set_sensitive(settings, FALSE);
}
