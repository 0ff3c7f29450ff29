// A session of the capture pad: a named folder that keeps where and under which names images are saved, the
// scanner settings used last and the hotkeys. Free of GTK.
#pragma once

#include "cfg/ktl_cfg.h"

#include <array>

inline constexpr int PAD_MAX_VIEWS = 4;

struct pad_session_t {
    bool auto_save = false;      // after every scan of a stand-alone pad
    int edip_remote_port = 8117; // at which the scanner's panel reaches the pad
    std::string image_path = "/";
    std::string image_viewer;
    bool capture_to_image_path = false; // scans go straight there, and saving only renames them
    int direction = 0;                  // 1 reverses the order of the views
    std::array<std::string, PAD_MAX_VIEWS> names = {"Image01", "Image02", "Image03", "Image04"};
};

namespace ktl::pad {

// The path of a file in a session's folder.
std::string session_file(cstr session, cstr name);
// From its file "pad-session". Writes the keys that are missing with their defaults. None when it cannot be
// read.
std::optional<pad_session_t> read_session(cstr session);
pad_session_t session_in(ktl_cfg_t &cfg);
// Where images go while a session names no folder.
std::string pictures_folder();

// A parameter string; empty when none was kept.
std::string read_last_settings(cstr session);
[[nodiscard]] bool write_last_settings(cstr session, cstr settings);

} // namespace ktl::pad
