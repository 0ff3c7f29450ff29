// TvkPadDialog: the fields of a capture pad's session, to set it up or to name the images before they are
// saved.
//
// Ok writes what was changed into the session's file. Both calls wait, and anything may be destroyed when
// they return.
#pragma once

#include "gui/pad/pad_session.h"

#include <gtk/gtk.h>
#include <optional>
#include <string>
#include <vector>

GType tvk_pad_dialog_get_type();

struct pad_scanner_t {
    std::string name, host, proxy;
    std::string id; // in the list of scanners; empty for one that is only an address
};

namespace ktl::pad {

// With the address that the list has now: somebody may have corrected it there.
pad_scanner_t as_listed(const pad_scanner_t &scanner);

// All fields, below those of the scanner. The scanner to use from now on; none after Cancel.
std::optional<pad_scanner_t> edit_session(GtkWidget *parent, cstr session, const pad_scanner_t &scanner);
// The destination and the names of the images, for which these are offered. The session with what was chosen,
// whatever others have stored in it meanwhile; none after Cancel.
std::optional<pad_session_t> choose_names(GtkWidget *parent, cstr session,
                                          const std::vector<std::string> &names);

// Tells the operator that a session's file cannot be read.
void report_broken_session(GtkWidget *parent);

} // namespace ktl::pad
