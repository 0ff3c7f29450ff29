// The text that lays out a parameter list:
//
//     notebook  page "Image"  setting dpi  separator  setting bright  page_other "More"
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <vector>

enum : int {
    PARBOX_SETTING = 20000, // a row in the current page
    PARBOX_SEPARATOR,
    PARBOX_NOTEBOOK,
    PARBOX_PAGE,       // in the newest notebook; it becomes the current page
    PARBOX_PAGE_OTHER, // takes the settings that are not named
    PARBOX_PAGE_ALL,   // takes all, once more
    PARBOX_LABEL_SIZE,
    PARBOX_SETTINGS_SIZE,
    PARBOX_FIXED_SIZE,
    PARBOX_FRAME, // no effect
    PARBOX_ALL_SETTINGS,
    PARBOX_DISPLAY_ONLY_LIST,
    PARBOX_HALT,
    PARBOX_NOP
};

struct parbox_order_t {
    int cmd;
    std::string text; // its argument
};

// The commands up to "halt". One with a wrong argument is reported on standard output and left out.
std::vector<parbox_order_t> parbox_parse_order(cstr order);
