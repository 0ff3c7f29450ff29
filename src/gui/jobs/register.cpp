/*
 * Makes the script element "job" known and builds the job window for it. The general script
 * elements and the fields are registered along with it. The builder returns the window, or null
 * after reporting what is wrong in the script.
 */
#include "gui/jobs/register.h"

#include "gui/fields/register.h"
#include "gui/jobs/job_window.h"
#include "gui/script/builder_helpers.h"
#include "gui/script/register.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

namespace {

GtkWidget *tvk_job_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *) {
    if (!ktl_script_get_str(item, "signal_setup")) {
        ktl_script_printf_error(&script, "ERROR: tvk_job_script: signal_setup not defined\n");
        return nullptr;
    }
    // Both variables must be named in the item and pass the check for their type. The window is
    // created only after that, so an error leaves none behind.
    for (auto [attribute, type] : {std::pair("var_ktl_job", "ktl-job-t"), {"var_skv_par", "skv-par-t"}}) {
        std::optional<std::string> variable = ktl_script_get_str(item, attribute);
        if (!variable || ktl_script_var_check(script, type, variable) != 0) {
            ktl_script_printf_error(&script, "ERROR: tvk_job_script: near line %s\n", item.info.c_str());
            return nullptr;
        }
    }
    GtkWidget *window = tvk_job_new();
    item.widget = window;
    ktl::connect(window, "job_close", nullptr, [] { misc_destroy(); });
    return window;
}

} // namespace

void ktl::register_jobs() {
    register_script();
    register_fields();
    ktl_script_register_element("job", tvk_job_script);
}
