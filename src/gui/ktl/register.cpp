/*
 * Makes the main window available to scripts as an element: after the folders it builds on have
 * registered theirs, "ktl" is entered with a function that creates a new window widget and
 * attaches it to the parent given by the script.
 */
#include "gui/ktl/register.h"

#include "gui/editors/register.h"
#include "gui/fields/register.h"
#include "gui/img-mng/register.h"
#include "gui/jobs/register.h"
#include "gui/ktl/debug/common_debug.h"
#include "gui/ktl/tvk_ktl.h"
#include "gui/parameters/register.h"
#include "gui/scanners/register.h"
#include "gui/script/exec.h"
#include "gui/settings/register.h"

namespace {

GtkWidget *tvk_ktl_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_attach(script, item, parent, tvk_ktl_new(nullptr), "ktl");
}

} // namespace

void ktl::register_ktl() {
    register_fields();
    register_parameters();
    register_img_mng();
    register_jobs();
    register_scanners();
    register_settings();
    register_editors();
    common_debug_init();
    ktl_script_register_element("ktl", tvk_ktl_script);
}
