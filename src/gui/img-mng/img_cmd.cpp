/*
 * Hosts the fields that a GUI script builds, and talks with them by script signals. Setting a
 * script loads it, hands it the form's settings as environment, packs the element it returns and
 * then listens for changes. Values travel through a script variable that points to the caller's
 * configuration during one send. The setters have to come before the script they are meant for,
 * because their values are read while it is being set.
 */
#include "gui/img-mng/img_cmd.h"

#include "base/files/path.h"
#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

struct TvkImgCmd {
    GtkVBox parent;
    struct {
        std::unique_ptr<ktl_script_t> script;
        ktl::weak<> dialog_parent;
        int orientation = 0, init = IMG_CMD_PAGE, label_x = 0, entry_x = 0;
        std::function<void()> on_changed;
        bool talking = false; // to the fields, which report that as a change
    } m;
};

static void tvk_img_cmd_init(TvkImgCmd *self) {
    ktl::connect(self, "destroy", nullptr, [self] { tvk_img_cmd_clr_script(GTK_WIDGET(self)); });
}

GType tvk_img_cmd_get_type() {
    return ktl::widget_type<TvkImgCmd, tvk_img_cmd_init>(GTK_TYPE_VBOX, "TvkImgCmd");
}

namespace {

auto &state(GtkWidget *form) {
    return G_TYPE_CHECK_INSTANCE_CAST(form, tvk_img_cmd_get_type(), TvkImgCmd)->m;
}

// Several forms exist at once: a signal without the script would reach them all.
void send(GtkWidget *form, cstr signal, cstr msg = nullptr) {
    auto &m = state(form);
    m.talking = true;
    ktl_script_signal_send(signal, msg,
                           {.script = m.script.get(), .src = form, .parent = m.dialog_parent.get()});
    m.talking = false;
}

// Lends `cfg` to the script for one signal: the variable is null again afterwards, so that it does
// not go on pointing to a configuration that the caller may have freed.
int exchange(GtkWidget *form, cstr signal, ktl_cfg_t *cfg) {
    auto &m = state(form);
    if (!m.script)
        return 0;
    ktl_script_var_set(m.script.get(), "ktl-cfg-t", "ktl-cfg-img-event", cfg);
    send(form, signal);
    ktl_script_var_set(m.script.get(), "ktl-cfg-t", "ktl-cfg-img-event", nullptr);
    return 1;
}

} // namespace

GtkWidget *tvk_img_cmd_new() {
    return GTK_WIDGET(g_object_new(tvk_img_cmd_get_type(), nullptr));
}

void tvk_img_cmd_set_parent(GtkWidget *form, GtkWidget *parent) {
    state(form).dialog_parent = parent;
}

void tvk_img_cmd_set_orientation(GtkWidget *form, int orientation) {
    state(form).orientation = orientation;
}

void tvk_img_cmd_set_init(GtkWidget *form, int init) {
    state(form).init = init;
}

void tvk_img_cmd_set_label_entry_x(GtkWidget *form, int label_x, int entry_x) {
    state(form).label_x = label_x;
    state(form).entry_x = entry_x;
}

int tvk_img_cmd_set_script(GtkWidget *form, cstr script, cstr group) {
    auto &m = state(form);
    tvk_img_cmd_clr_script(form);
    // A job without page index has no such file.
    if (script.empty() || check_file_exist_read(script) != 0
        || !(m.script = ktl_script_load_from_file(script)))
        return 0;
    const std::pair<const char *, int> settings[] = {{"cfg_box_orientation", m.orientation},
                                                     {"cfg_box_label_x", m.label_x},
                                                     {"cfg_box_entry_x", m.entry_x},
                                                     {"cfg_box_edit_mode", m.init != IMG_CMD_NEW_JOB},
                                                     {"cfg_box_of_page", m.init == IMG_CMD_PAGE},
                                                     {"page_indexe_init", m.init}};
    // Values of 0 are left unset. For IMG_CMD_PAGE (0) the script gets cfg_box_edit_mode=1 and
    // cfg_box_of_page=1 but no page_indexe_init; for IMG_CMD_NEW_JOB (1) it gets
    // page_indexe_init=1 and neither of the other two.
    for (auto [id, value] : settings)
        if (value > 0)
            ktl_script_setenv(m.script.get(), id, std::to_string(value));

    GtkWidget *fields = ktl_script_exec(*m.script, "img_event_vbox", form);
    if (!fields) {
        tvk_img_cmd_clr_script(form);
        return 0;
    }
    // A script may have put its fields into a container itself, and GTK refuses to add a widget
    // that has a parent.
    if (!gtk_widget_get_parent(fields))
        ktl::pack(form, {ktl::grow(fields)});
    gtk_widget_show_all(fields);
    // Sent before the handler below exists and with `talking` set, so that what the fields do with
    // the group does not count as a change by the operator.
    send(form, "signal-img-event-set-group0", group);
    auto changed = [&m] {
        if (!m.talking && m.on_changed)
            m.on_changed();
    };
    ktl_script_signal_add(form, "signal-img-event-changed", changed, m.script.get());
    return 1;
}

void tvk_img_cmd_clr_script(GtkWidget *form) {
    // The handler goes first, so that nothing is reported while the fields are destroyed; the
    // script goes last, since the fields were built from it.
    ktl_script_signal_rem_dst(form);
    ktl::destroy_children(form);
    state(form).script.reset();
}

int tvk_img_cmd_set_cfg(GtkWidget *form, ktl_cfg_t *cfg) {
    return exchange(form, "signal-img-event-set-cfg", cfg);
}

int tvk_img_cmd_get_cfg(GtkWidget *form, ktl_cfg_t *cfg) {
    return exchange(form, "signal-img-event-get-cfg", cfg);
}

void tvk_img_cmd_on_changed(GtkWidget *form, std::function<void()> func) {
    state(form).on_changed = std::move(func);
}
