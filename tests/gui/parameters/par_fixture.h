// For tests of widgets that are bound to a scanner's settings.
#pragma once

#include "common/global_prop.h"
#include "gui/parameters/tvk_par_combo.h"
#include "gui/script/module.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "skv-client/parameters/skv_par.h"
#include "test-gui/gui_test.h"
#include "test-support/skv_srv.h"

namespace ktl::test {

// Keeps the settings under test in par, which a test fills from described() or settings_of().
// Users, script slots and signal handlers are global to the process, so the destructor puts them
// back for the next test.
class par_fixture : public gui_test {
protected:
    // Modes are single bits that are compared with the mask of a right: log_in() writes mask 2,
    // which officer has and worker, with 4, has not.
    static constexpr mask_t officer = 2, worker = 4;

    ~par_fixture() override {
        modes_enable_user_management(false);
        modes_set_mode(0);
        modes_deinit();
        // The slots are emptied in this body, while par still exists, since members are destroyed
        // only after it.
        for (int slot : {SCRIPT_SLOT_KTL, SCRIPT_SLOT_PAD, SCRIPT_SLOT_TOOL})
            script_module_set_skv_par(nullptr, slot);
        ktl_script_signal_all_free();
    }

    // A set without rules, from lines such as "dpi: 300 [enum] 200 300".
    static std::shared_ptr<skv_par_t> described(std::initializer_list<const char *> lines) {
        auto par = std::make_shared<skv_par_t>();
        for (const char *line : lines)
            skv_par_add_entry_from_str(par.get(), line, 1);
        skv_par_set_active_mode(par.get(), 1);
        return par;
    }

    // Reads the settings in one session, which is closed before they are returned, so the result
    // is a snapshot.
    static std::shared_ptr<skv_par_t> settings_of(const skv_srv &scanner) {
        skv_init("test");
        auto session = skv_new_req();
        skv_set_host(session.get(), scanner.host());
        std::shared_ptr<skv_par_t> par;
        EXPECT_EQ(skv_open(session.get()), 0);
        EXPECT_EQ(skv_par_get_all_ext(session.get(), par, 1), 0);
        skv_close(session.get());
        skv_par_set_active_mode(par.get(), 1);
        par->host = scanner.host();
        return par;
    }

    // Only officers have the rights that these widgets ask for.
    static void log_in(mask_t mode) {
        std::string rights;
        for (const char *right :
             {"DisableFixedSettings", "EditFixedSetting", "EnableParameterBox", "Finalize"})
            rights.append("group ").append(right).append(" { uint mask 2 }\n");
        write_file(KTL_ENV->file_dst_user_list, "group UserList { int enable 1 }");
        // The append closes the outer group. Both files are written before modes_reinit(), the
        // mode is set after it, and the signal goes last, so that widgets asking for their rights
        // meet the finished state.
        write_file(KTL_ENV->file_dst_modes_list, "group UserMode {" + rights.append("}"));
        modes_enable_user_management(true);
        modes_reinit();
        modes_set_mode(mode);
        ktl_script_signal_send("signal-script-user-changed");
    }

    // The first visible widget of that class.
    static GtkWidget *child_of_type(GtkWidget *root, GType type) {
        // A hidden widget ends its whole branch. The search goes depth first, so a match inside
        // the first child wins over the second child.
        if (!root || !gtk_widget_get_visible(root))
            return nullptr;
        if (G_TYPE_CHECK_INSTANCE_TYPE(root, type))
            return root;
        // The list belongs to the caller and is freed on each return; the widgets in it do not.
        g_autoptr(GList) children =
            GTK_IS_CONTAINER(root) ? gtk_container_get_children(GTK_CONTAINER(root)) : nullptr;
        for (GList *child = children; child; child = child->next)
            if (GtkWidget *found = child_of_type(GTK_WIDGET(child->data), type))
                return found;
        return nullptr;
    }
    static GtkWidget *combo_in(GtkWidget *root) { return child_of_type(root, tvk_par_combo_get_type()); }
    static GtkAdjustment *slider_in(GtkWidget *root) {
        return gtk_range_get_adjustment(GTK_RANGE(child_of_type(root, GTK_TYPE_SCALE)));
    }
    static bool is_pressed(GtkWidget *root, cstr text) {
        return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(find(root, text)));
    }

    // The arrow at the end of the bar in which this control has no room.
    static GtkWidget *arrow_of(GtkWidget *control) {
        GtkWidget *arrow = nullptr;
        auto take = [](GtkWidget *child, gpointer found) {
            if (GTK_IS_TOGGLE_BUTTON(child) && gtk_widget_get_child_visible(child))
                *static_cast<GtkWidget **>(found) = child;
        };
        // Unlike gtk_container_foreach(), forall also visits internal children, and the toolbar's
        // overflow arrow is one. Null means that the arrow is not shown.
        gtk_container_forall(GTK_CONTAINER(gtk_widget_get_ancestor(control, GTK_TYPE_TOOLBAR)), take, &arrow);
        return arrow;
    }

    // Null when no such window is open.
    static GtkWidget *window_titled(cstr title) {
        g_autoptr(GList) windows = gtk_window_list_toplevels();
        // Just the list is freed here; GTK keeps the windows.
        for (GList *window = windows; window; window = window->next)
            if (title == gtk_window_get_title(GTK_WINDOW(window->data)))
                return GTK_WIDGET(window->data);
        return nullptr;
    }

    // "none" stands for a setting without a value, so that a test can compare plain strings.
    std::string value(cstr setting) const { return skv_par_get_par(par.get(), setting).value_or("none"); }
    // The setting must be in the set, as the result is a reference. The mask with all bits set
    // excludes no mode.
    skv_par_entry_t &entry(cstr setting) const { return *skv_par_get_entry_ext(par.get(), setting, ~0U); }
    void update() const { skv_par_do_update(par.get(), 1); }

    std::shared_ptr<skv_par_t> par;
};

} // namespace ktl::test
