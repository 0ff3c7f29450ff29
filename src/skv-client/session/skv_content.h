// What a scanner has beside its images: any resource by its path, and the script that its control panel runs.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/session/skv.h"

#include <optional>
#include <string>

// The body of a reply as it came, of whatever type; none when the reply had no body.
int skv_get_content(tvk_skv_t *s, cstr path, std::optional<std::string> &content,
                    std::string *content_type = nullptr);
int skv_ioshow(tvk_skv_t *s, cstr action, std::optional<std::string> &content);

// Replaces the panel's script. Nothing is sent when the script cannot be read.
int do_edip_script(cstr host, cstr script);
// The same with a script that remote-controls this program: the script learns its address, and the panel's
// statements are answered until the process ends. Returns only after a failure.
int do_edip_remote_script(cstr host, cstr script);
