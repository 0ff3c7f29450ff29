/*
 * Turns a group of the signal file into a signal_info and its texts and icon into what the lists
 * display, and finds or asks for the file itself. read_signal_info copies the raw items once;
 * translation and the icon lookup wait until one of the methods is called.
 */
#include "gui/editors/programs/signal_file.h"

#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/misc.h"

namespace ktl::editors {

namespace {

std::string translated(const ktl_cfg_lingo_t &text) {
    // Both halves are needed to look up a translation, so a text with one of them missing counts
    // as none.
    if (text.group.empty() || text.string.empty())
        return "";
    return valid_utf8(lingo_get_string(text.group.c_str(), text.string.c_str()));
}

} // namespace

std::string signal_info::function() const {
    return translated(button_text);
}

std::string signal_info::tooltip_markup() const {
    // The result is used as markup, so characters such as '<' or '&' in a translation are escaped
    // and appear as themselves. The buffer from GLib is freed on return, after its copy into the
    // string.
    g_autofree char *markup = g_markup_escape_text(translated(tooltip_text).c_str(), -1);
    return markup;
}

GdkPixbuf *signal_info::picture() const {
    return icon.empty() ? nullptr : icon_get_pixbuf(icon);
}

signal_info read_signal_info(ktl_cfg_handle_t group) {
    if (!group)
        return {};
    // The id of the group is the name of the signal. Designated initializers must follow the order
    // in which the members are declared.
    return {.signal = group->id,
            .app = ktl_cfg_id_get_uint(group, "app", 0),
            .flags = ktl_cfg_id_get_uint(group, "flags", 0),
            .since_version = ktl_cfg_id_get_int(group, "since_version", 0),
            .icon = ktl_cfg_id_get_str(group, "icon", ""),
            .button_text = ktl_cfg_id_get_lingo(group, "button_text").value_or(ktl_cfg_lingo_t()),
            .tooltip_text = ktl_cfg_id_get_lingo(group, "tooltip_text").value_or(ktl_cfg_lingo_t()),
            .message_editable = ktl_cfg_id_get_int(group, "message_editable", 0),
            .messages = ktl_cfg_id_get_str(group, "messages", "")};
}

std::string default_signal_file() {
    return gen_path({ktl_env_get_member(nullptr, &ktl_env_t::path_scripte), "ktl.ktl-signals"});
}

std::optional<std::string> choose_signal_file(GtkWidget *parent, cstr current) {
    // The chooser opens at the folder and name of the current file.
    return file_sel_read(parent, lingo_get_string("signal-edit", "Select Signal File"),
                         tvk_split_path(current), tvk_split_file_part(current));
}

} // namespace ktl::editors
