/*
 * Puts a copy of a shared configuration file behind script fields and later writes back only what
 * was changed in them. show() takes two snapshots, in_file_ as the file was and shown_ as the
 * fields first gave it back. store() compares with the second to find the changes and passes the
 * first on, so that changes by others are noticed. show() must have succeeded before store() or
 * copy() is called, for only it sets copy_.
 */
#include "gui/dialog/shared_fields.h"

#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/message_box.h"

namespace ktl {

int shared_fields::tell(const char *action) const {
    return ktl_script_signal_send("signal-" + root_ + action, nullptr,
                                  {.script = tvk_script_get_script(fields_)});
}

bool shared_fields::show(GtkWidget *fields, cstr root, cstr file,
                         const std::function<void(ktl_cfg_handle_t copy)> &offer) {
    fields_ = fields;
    root_ = root.str();
    file_ = file.str();
    // A missing file counts as empty; one that cannot be read ends in false.
    copy_ = tvk_exists(file) ? ktl_cfg_open_read(file) : std::make_shared<ktl_cfg_t>();
    if (!copy_ || copy_->error)
        return false;
    copy_->cfg.reset(); // or the fields would write it
    in_file_ = read_shared_values(*copy_);
    if (offer)
        offer(&copy_->item);
    tvk_script_var_set(fields, "ktl-cfg-t", "cfg-" + root_, copy_.get());
    tell("-get-cfg");
    tell("-set-cfg"); // with the defaults of what the file lacks
    shown_ = read_shared_values(*copy_);
    return true;
}

bool shared_fields::store(GtkWidget *dialog) {
    if (tell("-set-cfg") != 0)
        return false; // the fields have said why
    shared_values typed = read_shared_values(*copy_);
    // A value shown as 5 and still 5 is dropped, one changed to 7 stays, and so does a key that
    // was not shown.
    std::erase_if(typed, [this](const auto &item) {
        auto shown = shown_.find(item.first);
        return (shown != shown_.end() && shown->second == item.second)
               || item.first.starts_with("previous."); // which only the fields of a page need
    });
    std::vector<std::string> theirs;
    // Here in_file_ and not shown_, because offered values and defaults may never have been in the
    // file.
    const int error = change_shared_values(file_, in_file_, typed, theirs);
    if (!dialog)
        return true;
    if (error)
        tvk_error_box(dialog, lingo_get_string("scr_cfg", "The settings could not be saved."));
    else if (!theirs.empty())
        tell_changed_meanwhile(dialog, theirs);
    else
        return true;
    return false;
}

} // namespace ktl
