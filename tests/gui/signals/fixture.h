// What the tests of this folder share: a fresh registry, and handlers that note what reaches them.
#pragma once

#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_record.h"
#include "test-gui/gui_test.h"
#include "test-support/printed.h"

#include <string>
#include <vector>

using namespace ktl::test;
using texts = std::vector<std::string>;

class signals_test : public gui_test {
protected:
    signals_test() { ktl::register_signals(); }

    void TearDown() override {
        ktl_env_deinit();
        settle();
        gui_test::TearDown();
        ktl_script_signal_all_free();
        ktl_script_signal_set_record(false);
        ktl_script_signal_properties_list_deinit();
        ktl_script_signal_check_config_file(nullptr);
        ktl_script_change_state("state-none");
        signal_hotkey_pause_dialog = {};
    }

    // Each one that arrives goes to `heard`, as "name" or "name:message".
    void listen(std::initializer_list<const char *> signals) {
        for (std::string signal : signals)
            ktl_script_signal_add(top(), signal, [this, signal](cstr msg) {
                heard.push_back(msg.none() ? signal : signal + ':' + msg.str());
            });
    }

    // A widget that lives until it is destroyed or the test ends.
    GtkWidget *widget() {
        if (!box_)
            gtk_container_add(GTK_CONTAINER(top()), box_ = gtk_hbox_new(FALSE, 0));
        GtkWidget *button = gtk_button_new();
        gtk_container_add(GTK_CONTAINER(box_), button);
        return button;
    }

    texts heard;

private:
    GtkWidget *box_ = nullptr;
};
