/*
 * Reads a session's stored fields into a plain structure and keeps the scanner settings used last
 * in a second file of the same folder. Reading goes through the shared configuration update, which
 * also stores defaults for missing keys. Empty texts are replaced only in the structure, so the
 * file keeps them empty and the substitute is worked out anew at each read.
 */
#include "gui/pad/pad_session.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"

#include <glib.h>

namespace ktl::pad {

namespace {

constexpr const char *settings_id = "CapturePad.SettingsLast";

} // namespace

std::string session_file(cstr session, cstr name) {
    return gen_path({KTL_ENV->path_pad_sessions, session, name});
}

std::optional<pad_session_t> read_session(cstr name) {
    const std::string file = session_file(name, "pad-session");
    LogPrint(1, "tvk_capture_padread_session: load session >%s<\n", file.c_str());
    std::optional<pad_session_t> session;
    // The session is filled inside the update, before its outcome is known. If only the writing
    // fails, the caller still gets the session; if the folder cannot be made or the file has an
    // error, it gets none.
    if (cre_dir(KTL_ENV->path_pad_sessions, name) == 0 && update_shared_cfg([&](int mode) {
                                                              auto cfg = ktl_cfg_new(file, mode);
                                                              if (!cfg->error)
                                                                  session = session_in(*cfg);
                                                              return cfg;
                                                          }) != 0)
        LogPrint(1, "tvk_capture_pad_read_session: WARNING the defaults are not written\n");
    return session;
}

pad_session_t session_in(ktl_cfg_t &cfg) {
    auto number = [&](cstr id, int otherwise) { return ktl_cfg_id_get_int(&cfg.item, id, otherwise); };
    // Two defaults: `stored` is for a missing key, `if_empty` for a text that is empty afterwards.
    // A missing image_path thus stays "" in the file while the session gets the pictures folder.
    auto text = [&](cstr id, cstr stored, const std::string &if_empty) {
        return cstr(ktl_cfg_id_get_str(&cfg.item, id, stored)).not_empty().value_or(if_empty);
    };
    pad_session_t session;
    session.auto_save = number("pad.auto_save", 0);
    session.edip_remote_port = number("pad.edip_remote_port", session.edip_remote_port);
    session.image_path = text("pad.image_path", "", pictures_folder());
    // Only the user's own home is expanded: "~/Scans" becomes the home folder plus "/Scans", while
    // "~other/Scans" stays as it is.
    if (session.image_path == "~" || session.image_path.starts_with("~/"))
        session.image_path.replace(0, 1, g_get_home_dir());
    session.image_viewer = text("pad.image_viewer", "", ktl_env_get(nullptr, "USER_IMAGE_VIEWER"));
    session.capture_to_image_path = number("pad.capture_to_image_path", 0);
    session.direction = number("pad.display_direction", 0);
    // The keys count from 1: names[0] is read from "ImageNames.image_01.name". A missing or empty
    // name falls back to the built-in one.
    for (int n = 0; std::string & image : session.names)
        image = text(format("ImageNames.image_%02d.name", ++n), image, image);
    return session;
}

// The first that is not empty wins: the configured folder, the one from the environment, then the
// desktop's own, which GLib gives as null if none is set. Whether the folder exists is not
// checked.
std::string pictures_folder() {
    const std::string last_used = ktl_env_get(nullptr, "MY_PICTURES_PATH");
    for (cstr folder : {cstr(KTL_ENV->path_my_pictures), cstr(last_used),
                        cstr(g_get_user_special_dir(G_USER_DIRECTORY_PICTURES))})
        if (!folder.empty())
            return folder.str();
    return gen_path({g_get_home_dir(), "Pictures"});
}

// A missing entry and a failed read both give an empty string, so callers cannot tell them apart.
std::string read_last_settings(cstr session) {
    return ktl_cfg_get_str_from_file(session_file(session, nullptr), "settings", settings_id, "")
        .value_or("");
}

bool write_last_settings(cstr session, cstr settings) {
    const auto cfg = ktl_cfg_new(session_file(session, "settings"), 0);
    ktl_cfg_id_set_str(&cfg->item, settings_id, settings);
    return ktl_cfg_write(cfg.get()) == 0;
}

} // namespace ktl::pad
