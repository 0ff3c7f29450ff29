/*
 * Hands one parameter set to a group of setting controls. The box keeps the set so that a child
 * appended later is bound to it at once, and a new set goes to all children still alive. Updates
 * within the set reach the children directly.
 */
#include "gui/parameters/tvk_setbox.h"

#include "gui/parameters/par_binding.h"
#include "gui/parameters/tvk_set.h"
#include "gui/toolkit/widget.h"

struct TvkSetBox {
    GtkVBox parent;
    struct {
        ktl::par_binding par; // the children follow its updates by themselves
        // Weak, because a child may be destroyed before the box; the loops skip such entries.
        std::vector<ktl::weak<>> children;
    } m;
};

static auto &state_of(GtkWidget *setbox) {
    return G_TYPE_CHECK_INSTANCE_CAST(setbox, tvk_setbox_get_type(), TvkSetBox)->m;
}

static void tvk_setbox_init(TvkSetBox *self) {
    self->m.par.attach(GTK_WIDGET(self), {});
}

GType tvk_setbox_get_type() {
    return ktl::widget_type<TvkSetBox, tvk_setbox_init>(GTK_TYPE_VBOX, "TvkSetBox");
}

GtkWidget *tvk_setbox_new() {
    return GTK_WIDGET(g_object_new(tvk_setbox_get_type(), nullptr));
}

void tvk_setbox_append_child(GtkWidget *setbox, GtkWidget *child) {
    auto &m = state_of(setbox);
    m.children.emplace_back(child);
    tvk_set_skv_par(child, m.par.shared());
}

void tvk_setbox_set_skv_par(GtkWidget *setbox, std::shared_ptr<skv_par_t> par) {
    auto &m = state_of(setbox);
    m.par.bind(par);
    for (const auto &child : m.children)
        if (child)
            tvk_set_skv_par(child.get(), par);
}

// Reaches the children appended so far.
void tvk_setbox_set_dpi(GtkWidget *setbox, int dpi) {
    for (const auto &child : state_of(setbox).children)
        if (child)
            tvk_set_set_dpi(child.get(), dpi);
}
