/*
 * Makes the box and its kinds of field known to scripts.
 */
#include "gui/fields/register.h"

#include "gui/fields/scr_cfg.h"

void ktl::register_fields() {
    ktl_script_register_element("cfg_box", tvk_cfg_box_script);
    register_text_fields();
    register_choice_fields();
    register_number_fields();
}
