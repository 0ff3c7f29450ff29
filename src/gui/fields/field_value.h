// The value of a field and the way between it and a configuration. Free of GTK.
#pragma once

#include "cfg/ktl_cfg.h"

enum : int {
    SCR_CFG_TYP_INT = 1,
    SCR_CFG_TYP_STR = 2,
    SCR_CFG_TYP_ENUM = 3,
    SCR_CFG_TYP_RANGE = 4,
    SCR_CFG_TYP_SEPARATOR = 5,
    SCR_CFG_TYP_CRYPT = 6,
    SCR_CFG_TYP_COUNTER = 8,
    SCR_CFG_TYP_JOB_COUNTER = 9
};

struct field_value_t {
    int typ = SCR_CFG_TYP_STR;
    // The parts of its keys. Groups end with their ".".
    std::string group0, group, group_on, var = "unknown_variable";
    bool ktl_env_var = false;      // `var` is a symbol of the environment, not a key
    std::string default_var;       // the symbol that has the default of such a one
    bool page_indexe_init = false; // a counter stores its own number

    std::optional<std::string> value; // none until it is loaded or set
    std::string value_org;            // as it was loaded
    std::optional<std::string> value_default;
    int value_on = 0, value_start = 0; // of a counter
    bool lacks_number = false;         // a job counter whose shared file could not be changed: it has 0
};

// The number that a text begins with, else 0.
int field_number(cstr text);

// False when there was nothing to load. Unless a job is being edited, a job counter takes the next number of
// the file that all programs share.
bool field_value_load(field_value_t &field, ktl_cfg_t *cfg, bool edit_mode);
// Into memory; only the shared job counter, when the operator has corrected its number, is written at once.
// False when it was not taken.
[[nodiscard]] bool field_value_store(field_value_t &field, ktl_cfg_t *cfg, bool edit_mode);

// The template with its first "%s" replaced by the value, and every "%%" by "%".
std::string field_fill_template(cstr data, cstr value);
