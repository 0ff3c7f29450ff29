// Tables that translate between texts and numbers.
#pragma once

#include "base/core/cstr.h"

#include <span>

struct trans_str_id_t {
    const char *str;
    int id;
};
struct trans_str_str_t {
    const char *org;
    const char *new_;
};

// The first row that fits, else the given default.
int trans_str_id(std::span<const trans_str_id_t> table, cstr text, int otherwise);
const char *trans_id_str(std::span<const trans_str_id_t> table, int id, const char *otherwise);
const char *trans_str_str(std::span<const trans_str_str_t> table, cstr text, const char *otherwise);
// The ids of all pieces between commas, ORed together; pieces that are not in the table count nothing.
unsigned trans_str_mask(std::span<const trans_str_id_t> table, cstr text);
