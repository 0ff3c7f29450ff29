/*
 * Runs the registration of each element family in turn, layout elements first.
 */
#include "gui/script/register.h"

#include "gui/script/builder_helpers.h"

void ktl::register_script() {
    register_layout_elements();
    register_menu_elements();
    register_toolbar_elements();
    register_button_elements();
    register_combo_elements();
}
