// The fields of a GUI script on a file that others change too. They write all that they show, so they get a
// copy, and the file only what was changed in them.
#pragma once

#include "common/shared_files.h"

#include <gtk/gtk.h>

namespace ktl {

class shared_fields {
public:
    // Fills the fields. With R for `root`, they have the variable "cfg-R" and the signals "signal-R-get-cfg"
    // and "signal-R-set-cfg". `offer` may put other values into the copy; who leaves them has changed
    // nothing. False when the file cannot be read.
    bool show(GtkWidget *fields, cstr root, cstr file,
              const std::function<void(ktl_cfg_handle_t copy)> &offer = {});
    // False after a message: it cannot be written, or somebody else has changed the same meanwhile. Without a
    // dialog to tell that in, the answer then counts for the copy alone.
    bool store(GtkWidget *dialog);
    // What the fields showed when they were stored.
    ktl_cfg_t &copy() { return *copy_; }

private:
    int tell(const char *action) const;

    GtkWidget *fields_ = nullptr;
    std::string root_, file_;
    std::shared_ptr<ktl_cfg_t> copy_;
    shared_values in_file_, shown_;
};

} // namespace ktl
