// Builds scripts into a window and notes the signals that their widgets send.
#pragma once

#include "common/ktl_env.h"
#include "gui/script/exec.h"
#include "gui/script/register.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_record.h"
#include "test-gui/gui_test.h"

// Call build() first: script(), widget(), sensitive() and visible() all go through box, which is
// null until then.
class script_fixture : public ktl::test::gui_test {
protected:
    using lines = std::vector<std::string>;

    script_fixture() {
        ktl::register_signals();
        ktl::register_script();
        ktl_script_change_state("state-scan-ready");
    }

    // User management is switched off here because restrict_to_supervisor() turns it on globally,
    // and the next test would inherit it.
    void TearDown() override {
        gui_test::TearDown();
        ktl_env_deinit();
        modes_enable_user_management(false);
        ktl_script_signal_all_free();
        ktl_script_signal_properties_list_deinit();
    }

    // The items become the children of a vertical box.
    void build(const std::string &items, GtkAccelGroup *keys = nullptr, int width = 600, int height = 300) {
        box = show(tvk_script_from_mem("item vbox main {" + items + "}", "main", keys), width, height);
    }
    ktl_script_t &script() { return *tvk_script_get_script(box); }
    // Gives null for an id that was not built.
    GtkWidget *widget(cstr id) { return ktl_script_search_widget_by_id(script(), id); }
    bool sensitive(cstr id) { return gtk_widget_is_sensitive(widget(id)); }
    bool visible(cstr id) { return gtk_widget_get_visible(widget(id)); }

    // A name that is not in the table gets these properties.
    void listen(const std::string &signal, script_signal_properties_t properties = {}) {
        // The name is captured by value because the handler outlives this call. A message follows
        // it after a space, as in "signal-tool-v-split 1".
        auto note = [this, signal](cstr msg) {
            sent.push_back(msg.none() ? signal : signal + ' ' + msg.str());
            return signal == refusing;
        };
        ktl_script_signal_add_install(top(), signal, note, properties);
    }
    // Leaves sent empty, so later checks count from zero.
    lines take_sent() { return std::exchange(sent, {}); }

    // Only the supervisor has this right.
    void restrict_to_supervisor(const std::string &right) {
        // The mask 1 is the bit of mode 0, matching the shift in log_in(). The second entry
        // enables the user list.
        for (auto [file, id] : {std::pair(KTL_ENV->file_dst_modes_list, "UserMode." + right + ".mask"),
                                std::pair(KTL_ENV->file_dst_user_list, std::string("UserList.enable"))}) {
            auto cfg = ktl_cfg_new(file, 0);
            ktl_cfg_id_set_int(&cfg->item, id, 1);
            ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
        }
        // Comes after the writing, so that modes_reinit() runs with both files in place.
        modes_enable_user_management(true);
        modes_reinit();
    }
    void log_in(int mode) {
        // Modes are held as bits: mode 2 becomes 4. The signal then announces the change.
        modes_set_mode(1u << mode);
        ktl_script_signal_send("signal-script-user-changed");
    }

    GtkWidget *box = nullptr;
    lines sent;
    std::string refusing; // the signal whose handler fails
};
