// Parameter strings in files: under a name in a job, in a job template, and as a settings template.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// Whose named settings; the two do not see each other's.
enum : int { SETTINGS_MISC_KTL = 1, SETTINGS_MISC_PAD = 2 };
// In the job that captures to `path`. 0; 1 when nothing was written.
[[nodiscard]] int settings_misc_save_settings(cstr path, cstr name, cstr settings, int typ);
std::optional<std::string> settings_misc_load_settings(cstr path, cstr name, int typ);

// The settings with which the jobs of a template start, by the template's folder. A template that has no
// settings file gets none: false.
std::optional<std::string> settings_job_template_read(cstr folder);
[[nodiscard]] bool settings_job_template_write(cstr folder, cstr settings);

// A settings template is a symbol file with the one symbol "SETTINGS".
struct settings_template_t {
    bool readable = false;
    std::optional<std::string> settings;
};
settings_template_t settings_template_read(cstr file);
// False, and the old file stays, when it cannot be written.
[[nodiscard]] bool settings_template_write(cstr file, cstr settings);

// What the file buttons of a settings bar do unless its owner says otherwise: they ask for a template file,
// and tell the operator when it fails.
void tvk_settings_default_load_cb(GtkWidget *settings);
void tvk_settings_default_save_as_cb(GtkWidget *settings);
