// A new job template from the definition of a job.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <gtk/gtk.h>

namespace ktl {

// Asks for its name, its comment and the values that it proposes, starting from `name`, `comment` and the
// job's values, and copies the definition in `dir`, which is one of the template `origin_id` and stays as it
// is. After the answer `prepare` may still write there, or refuse. A template of that name is replaced as a
// whole, or not at all. Whether it was saved.
bool save_as_template(GtkWidget *parent, cstr dir, cstr origin_id, cstr name, cstr comment,
                      const std::function<bool()> &prepare = {});

} // namespace ktl
