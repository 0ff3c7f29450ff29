/*
 * Folds the contents of a box away behind a button and keeps the fold in the configuration, one
 * item for each workspace and box name. load reads the item and apply brings the widgets in line
 * with it; this happens when the box is shown or realized and at the workspace and properties
 * signals. A click goes the other way: it flips the state, applies it and notes it in the
 * configuration, which store also writes to the file.
 */
#include "gui/signals/tvk_var_box.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

struct TvkVarBox {
    GtkBox parent;
    struct {
        GtkWidget *user_area, *button;
        std::string cfg_name = "VarBox";
        int pos = 1;
        int orientation = 0;
        bool open = true; // as it is stored: true means folded
        bool hide = false;
        bool starts_folded = true;
    } m;
};

namespace {

auto &state_of(GtkWidget *box) {
    return G_TYPE_CHECK_INSTANCE_CAST(box, tvk_var_box_get_type(), TvkVarBox)->m;
}

bool is_side(int pos) {
    return pos >= 0 && pos <= 3;
}

void set_arrow(GtkWidget *box) {
    auto &m = state_of(box);
    // The label depends on the button's side and the fold. At position 1 a folded box shows ">"
    // and an unfolded one "<"; at position 0 it is the reverse. Outside 0 to 3 the old label
    // stays.
    if (is_side(m.pos))
        gtk_button_set_label(GTK_BUTTON(m.button), (m.pos % 2 == 0) == m.open ? "<" : ">");
}

// Without a show-all of the contents, whose owners may have hidden some.
void apply(GtkWidget *box) {
    auto &m = state_of(box);
    // A hidden box needs none of the steps below. As the "show" handler ends here too, a box with
    // this flag set disappears again whenever somebody shows it.
    if (m.hide)
        return gtk_widget_hide(box);
    set_arrow(box);
    if (!m.open)
        gtk_widget_set_size_request(box, -1, -1);
    gtk_widget_set_visible(m.user_area, !m.open);
    if (KTL_ENV)
        ktl::set_shown(m.button, !KTL_ENV->VarBoxHideOpenClose);
}

std::string item_of(GtkWidget *box) {
    // Built anew at each use, so it follows a change of workspace. With workspace "scan" and the
    // default name it is "workspace-scan.VarBoxOpen".
    return "workspace-" + global_prop.workspace + '.' + state_of(box).cfg_name + "Open";
}

void load(GtkWidget *box) {
    auto &m = state_of(box);
    m.open = ktl_env_cfg_get_int(nullptr, item_of(box), m.starts_folded);
    apply(box);
}

// The file follows at the latest when the program ends.
void note(GtkWidget *box) {
    ktl_env_cfg_set_int(nullptr, item_of(box), state_of(box).open);
}

void store(GtkWidget *box) {
    note(box);
    // A failed write is only logged; the configuration in memory already has the new state.
    if (int error = ktl_env_cfg_write(nullptr))
        LogPrint(1, "tvk_var_box: ERROR %d, >%s< is not saved\n", error, item_of(box).c_str());
}

// Does nothing when the state is the same already. It does not note a change, so the next load
// returns to the configured state unless the caller notes it, as the click handler does.
void set_open(GtkWidget *box, bool open) {
    if (std::exchange(state_of(box).open, open) != open)
        apply(box);
}

} // namespace

static void tvk_var_box_init(TvkVarBox *self) {
    auto &m = self->m;
    GtkWidget *box = GTK_WIDGET(self);
    m.user_area = gtk_vbox_new(FALSE, 0);
    m.button = gtk_button_new_with_label("<");
    gtk_button_set_relief(GTK_BUTTON(m.button), GTK_RELIEF_NONE);
    gtk_button_set_focus_on_click(GTK_BUTTON(m.button), FALSE);
    gtk_widget_set_name(m.button, "handle");
    // Needs the button, so it has to follow its creation.
    tvk_var_box_set_tooltip(box, nullptr);
    ktl::pack(box, {m.user_area, m.button});

    auto reload = [box] { load(box); };
    ktl::connect(box, "show", box, reload);
    ktl::connect(box, "realize", box, reload);
    ktl::connect(m.button, "clicked", box, [box] {
        set_open(box, !state_of(box).open);
        note(box); // or the next load, at any change of the job, would undo it
        if (KTL_ENV && KTL_ENV->SaveWorkspaceImmediately)
            store(box);
    });
    ktl_script_signal_add(box, "signal-workspace-save", [box] { store(box); });
    ktl_script_signal_add(box, "signal-workspace-load", reload);
    ktl_script_signal_add(box, "signal-ktl-properties-changed", reload);
}

static void tvk_var_vbox_init(TvkVarBox *self) {
    // The instance init of the base type has run before this and made the contents vertical. Only
    // the recorded number is changed here, so that a later change to 0 counts as one.
    self->m.orientation = 1;
}

GType tvk_var_box_get_type() {
    return ktl::widget_type<TvkVarBox, tvk_var_box_init>(GTK_TYPE_BOX, "TvkVarBox", [](gpointer klass) {
        // A show-all reaches the contents, but a box that is on the screen already keeps its fold.
        static const auto show_all = GTK_WIDGET_CLASS(klass)->show_all;
        GTK_WIDGET_CLASS(klass)->show_all = [](GtkWidget *box) {
            // This shows the folded contents too, so apply has to come after it. The two derived
            // types inherit the override with the class.
            show_all(box);
            apply(box);
        };
    });
}

GType tvk_var_hbox_get_type() {
    return ktl::widget_type<TvkVarBox>(tvk_var_box_get_type(), "TvkVarHBox");
}

GType tvk_var_vbox_get_type() {
    return ktl::widget_type<TvkVarBox, tvk_var_vbox_init>(tvk_var_box_get_type(), "TvkVarVBox");
}

GtkWidget *tvk_var_box_new() {
    return gtk_widget_new(tvk_var_box_get_type(), nullptr);
}

GtkWidget *tvk_var_hbox_new() {
    return gtk_widget_new(tvk_var_hbox_get_type(), nullptr);
}

GtkWidget *tvk_var_vbox_new() {
    return gtk_widget_new(tvk_var_vbox_get_type(), nullptr);
}

void tvk_var_box_pack_start(GtkWidget *var_box, GtkWidget *child, bool expand, bool fill, unsigned padding) {
    // Children go into the inner area, not into the box itself, or folding would not hide them.
    gtk_box_pack_start(GTK_BOX(state_of(var_box).user_area), child, expand, fill, padding);
}

void tvk_var_box_pack_end(GtkWidget *var_box, GtkWidget *child, bool expand, bool fill, unsigned padding) {
    gtk_box_pack_end(GTK_BOX(state_of(var_box).user_area), child, expand, fill, padding);
}

void tvk_var_box_set_pos(GtkWidget *var_box, int pos) {
    auto &m = state_of(var_box);
    m.pos = pos;
    // The remainder is the button's index among the two children: 2 gives 0, before the contents,
    // and 3 gives 1, after them. Another position is stored but moves nothing.
    if (is_side(pos))
        gtk_box_reorder_child(GTK_BOX(var_box), m.button, pos % 2);
    set_arrow(var_box);
}

void tvk_var_box_set_orientation(GtkWidget *var_box, int orientation) {
    auto &m = state_of(var_box);
    if (std::exchange(m.orientation, orientation) != orientation && (orientation == 0 || orientation == 1))
        gtk_orientable_set_orientation(GTK_ORIENTABLE(m.user_area), GtkOrientation(orientation));
}

void tvk_var_box_set_cfg_name(GtkWidget *var_box, cstr cfg_name) {
    // Nothing is loaded here. The box keeps its present fold until the next load reads the item
    // with the new name.
    state_of(var_box).cfg_name = cfg_name.none() ? "VarBox" : cfg_name.str();
}

void tvk_var_box_set_first_open(GtkWidget *var_box) {
    state_of(var_box).starts_folded = false;
}

void tvk_var_box_set_tooltip(GtkWidget *var_box, cstr tip) {
    gtk_widget_set_tooltip_text(state_of(var_box).button,
                                tip.none() ? lingo_get_string("common", "Open/Close") : tip.c_str());
}

void tvk_var_box_set_hide(GtkWidget *var_box, bool hide) {
    state_of(var_box).hide = hide;
}

bool tvk_var_box_get_hide(GtkWidget *var_box) {
    return state_of(var_box).hide;
}

void tvk_var_box_open(GtkWidget *var_box) {
    set_open(var_box, true);
}

void tvk_var_box_close(GtkWidget *var_box) {
    set_open(var_box, false);
}
