#include "base/text/trans.h"

#include "base/text/min_lex.h"

int trans_str_id(std::span<const trans_str_id_t> table, cstr text, int otherwise) {
    for (const trans_str_id_t &row : table)
        if (text == row.str)
            return row.id;
    return otherwise;
}

const char *trans_id_str(std::span<const trans_str_id_t> table, int id, const char *otherwise) {
    for (const trans_str_id_t &row : table)
        if (row.id == id)
            return row.str;
    return otherwise;
}

const char *trans_str_str(std::span<const trans_str_str_t> table, cstr text, const char *otherwise) {
    for (const trans_str_str_t &row : table)
        if (text == row.org)
            return row.new_;
    return otherwise;
}

unsigned trans_str_mask(std::span<const trans_str_id_t> table, cstr text) {
    unsigned mask = 0;
    for (const std::string &piece : min_lex_split_str_by_sep(text, ','))
        mask |= unsigned(trans_str_id(table, piece, 0));
    return mask;
}
