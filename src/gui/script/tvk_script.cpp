/*
 * A GTK box type that owns a script, so that the script lives as long as the widgets built from
 * it. Loading comes first; box_of() then moves the result into a new box and builds the root item
 * there, or packs a label with the error. Later calls reach the script through the box and find
 * null once it is destroyed.
 */
#include "gui/script/tvk_script.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

// `parent` has to stay the first member, since GTK treats a pointer to the instance as a pointer
// to its base.
struct TvkScript {
    GtkHBox parent;
    struct {
        std::unique_ptr<ktl_script_t> ktl_script;
        bool is_whole = false;
    } m;
};

namespace {

auto &state(gpointer widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_script_get_type(), TvkScript)->m;
}

std::unique_ptr<ktl_script_t> &script_of(gpointer widget) {
    return state(widget).ktl_script;
}

GtkWidget *box_of(std::unique_ptr<ktl_script_t> script, cstr root, GtkAccelGroup *accel_group,
                  const std::string &error) {
    GtkWidget *box = tvk_script_new();
    if (script) {
        // Set before the build, so that the builders find the group for their keys. The box also
        // owns the script before the first widget is made.
        script->accel_group = accel_group;
        script_of(box) = std::move(script);
        state(box).is_whole = ktl_script_exec(*script_of(box), root, box);
    } else {
        // A file name in the message need not be UTF-8, but a GTK label requires it.
        ktl::pack(box, {ktl::grow(gtk_label_new(ktl::valid_utf8(error).c_str()))});
    }
    return box;
}

} // namespace

GType tvk_script_get_type() {
    return ktl::widget_type<TvkScript>(GTK_TYPE_HBOX, "TvkScript", [](gpointer klass) {
        // Has to be read before the next statement replaces it, or the handler would call itself.
        static const auto destroy_children = GTK_OBJECT_CLASS(klass)->destroy;
        GTK_OBJECT_CLASS(klass)->destroy = [](GtkObject *object) {
            destroy_children(object); // first: their handlers may still read the items
            // GTK may run "destroy" more than once. The move empties the box's pointer, so a
            // second run finds no script and does nothing here.
            if (auto script = std::move(script_of(object)))
                LogPrint(1, "tvk_script_destroy\n");
        };
    });
}

GtkWidget *tvk_script_new() {
    return GTK_WIDGET(g_object_new(tvk_script_get_type(), nullptr));
}

GtkWidget *tvk_script_from_file(cstr file, cstr root, GtkAccelGroup *accel_group) {
    if (file.none())
        return nullptr;
    return box_of(ktl_script_load_from_file(file), root, accel_group,
                  ktl::format("tvk_script_from_file: ERROR parse script file >%s<", file.c_str()));
}

GtkWidget *tvk_script_from_mem(cstr text, cstr root, GtkAccelGroup *accel_group) {
    if (text.none())
        return nullptr;
    return box_of(ktl_script_load_from_mem(text), root, accel_group,
                  "tvk_script_from_mem: ERROR parse script");
}

// False as well for a box whose script did not load. Unlike tvk_script_get_script, it does not
// accept null.
bool tvk_script_is_whole(GtkWidget *widget) {
    return state(widget).is_whole;
}

ktl_script_t *tvk_script_get_script(GtkWidget *widget) {
    return widget ? script_of(widget).get() : nullptr;
}

int tvk_script_change_state(GtkWidget *widget, cstr state) {
    ktl_script_change_state(state, tvk_script_get_script(widget));
    return 0;
}

int tvk_script_var_set(GtkWidget *widget, cstr type, cstr id, void *value) {
    return ktl_script_var_set(tvk_script_get_script(widget), type, id, value);
}
