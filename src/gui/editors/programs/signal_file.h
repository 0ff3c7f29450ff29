// The signal file, which tells the editors what there is to send: a group for each signal.
#pragma once

#include "cfg/ktl_cfg.h"

#include <gtk/gtk.h>

namespace ktl::editors {

struct signal_info {
    std::string signal;
    unsigned app = 0, flags = 0;
    int since_version = 0;
    std::string icon;
    ktl_cfg_lingo_t button_text, tooltip_text;
    int message_editable = 0; // a SIGNAL_EDITOR_ kind
    std::string messages;     // the GUI script of its fields

    // Translated; empty for none.
    std::string function() const;
    std::string tooltip_markup() const;
    GdkPixbuf *picture() const; // borrowed, may be null
};

enum : unsigned { SIGNAL_APP_COMMAND = 512 }; // the words of the language

// What a group lacks is 0 or empty, and so is everything for no group.
signal_info read_signal_info(ktl_cfg_handle_t group);

// That of the installation.
std::string default_signal_file();
std::optional<std::string> choose_signal_file(GtkWidget *parent, cstr current);

} // namespace ktl::editors
