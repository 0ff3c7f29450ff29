// Sets of settings for tests, from the lines that a scanner would send, and back.
#pragma once

#include "skv-client/parameters/skv_par.h"
#include "test-support/printed.h"

#include <initializer_list>
#include <memory>
#include <string>

inline std::shared_ptr<skv_par_t> make_set(std::initializer_list<const char *> lines, unsigned modes = 1) {
    auto set = std::make_shared<skv_par_t>();
    for (const char *line : lines)
        skv_par_add_entry_from_str(set.get(), line, modes);
    return set;
}

// The names of the settings that an operator sees, with their enabled values, such as "dpi fileformat(tiff
// pdf)".
inline std::string shown(const skv_par_t &set) {
    std::string all;
    for (const auto &entry : set.list) {
        if (!entry->visible)
            continue;
        all += (all.empty() ? "" : " ") + entry->set;
        if (entry->typ_active != SKV_PAR_ENUM)
            continue;
        std::string values;
        for (const skv_par_enum_t &value : entry->e.list) {
            if (value.visible)
                values += (values.empty() ? "" : " ") + value.par;
        }
        all += "(" + values + ")";
    }
    return all;
}
