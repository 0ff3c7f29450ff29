// The settings with which a job's PDF files are signed, shown once more before it is finalized.
#pragma once

#include "base/core/cstr.h"

#include <gtk/gtk.h>

// False when the operator cancels, or is told that the settings cannot be read. A job that does not sign is
// not asked about.
bool finalize_confirm_signing(GtkWidget *parent, cstr job_files_path);
