#include "common/global_prop.h"

global_prop_t global_prop;
global_flags_t global_flags;

void global_set_workspace(cstr name) {
    global_prop.workspace = name.none() ? "00" : name.str();
}
