#include "gui/signals/hotkey_chooser.h"

#include "base/files/path.h"
#include "common/ktl_env.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/widget.h"

namespace {

std::string item(int typ, const char *what) {
    return std::string(typ == HOTKEY_FILE_SOURCE ? "TestProperties.HotkeySrc" : "TestProperties.SignalFile")
           + what;
}

} // namespace

std::optional<std::string> hotkey_get_write_file_name(GtkWidget *parent, int typ, cstr title) {
    auto [folder, name] = hotkey_get_path_name(typ);
    ktl::weak window(parent);
    auto chosen = file_sel_write(parent, title, folder, name, file_sel_replace::caller_asks);
    if (!chosen)
        return std::nullopt;
    // Only now is it known which file would be replaced.
    std::string path = tvk_del_file_ext(chosen) + (typ == HOTKEY_FILE_SOURCE ? ".hotkey-src" : ".ktl-signal");
    if (!ktl::may_write_file(window.get(), path))
        return std::nullopt;
    hotkey_set_path_name(typ, path);
    return path;
}

std::optional<std::string> hotkey_get_read_file_name(GtkWidget *parent, int typ, cstr title) {
    auto [folder, name] = hotkey_get_path_name(typ);
    auto chosen = file_sel_read(parent, title, folder, name);
    if (chosen)
        hotkey_set_path_name(typ, chosen);
    return chosen;
}

void hotkey_set_path_name(int typ, cstr path) {
    ktl_env_cfg_set_str(nullptr, item(typ, "Path"), tvk_split_path(path).value_or(""));
    ktl_env_cfg_set_str(nullptr, item(typ, "Name"), tvk_split_file_part(path).value_or(""));
}

std::pair<std::string, std::string> hotkey_get_path_name(int typ) {
    return {ktl_env_cfg_get_str(nullptr, item(typ, "Path"), ""),
            ktl_env_cfg_get_str(nullptr, item(typ, "Name"), "")};
}
