#include "cfg/ktl_cfg_text.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/core/report.h"
#include "base/formats/ktl_crypt.h"
#include "base/text/lex_text.h"

#include <utility>

namespace {

constexpr int max_depth = 256;
constexpr mask_t editable_mask = 2;

// The type that a keyword begins a declaration of, or -1.
int type_of(int keyword) {
    switch (keyword) {
    case KTL_CFG_KW_VOID:
        return KTL_CFG_TYP_VOID;
    case KTL_CFG_KW_CHAR:
        return KTL_CFG_TYP_CHAR;
    case KTL_CFG_KW_INT:
        return KTL_CFG_TYP_INT;
    case KTL_CFG_KW_UINT:
        return KTL_CFG_TYP_UINT;
    case KTL_CFG_KW_INT64:
        return KTL_CFG_TYP_INT64;
    case KTL_CFG_KW_UINT64:
        return KTL_CFG_TYP_UINT64;
    case KTL_CFG_KW_STRING:
        return KTL_CFG_TYP_STRING;
    case KTL_CFG_KW_DOUBLE:
        return KTL_CFG_TYP_DOUBLE;
    case KTL_CFG_KW_CRYPT:
        return KTL_CFG_TYP_CRYPT;
    case KTL_CFG_KW_LINGO:
        return KTL_CFG_TYP_LINGO;
    case KTL_CFG_KW_ENABLE:
        return KTL_CFG_TYP_ENABLE;
    case KTL_CFG_KW_DISABLE:
        return KTL_CFG_TYP_DISABLE;
    default:
        return -1;
    }
}

bool can_name_group(int token) {
    return token == LEX_NAME || token == LEX_STRING;
}

bool can_name_item(int token) {
    return can_name_group(token) || token == KTL_CFG_KW_VERSION || token == KTL_CFG_KW_EDITABLE
           || token == KTL_CFG_KW_ENABLE || token == KTL_CFG_KW_DISABLE;
}

// A number too large for 64 bits is the largest one.
std::int64_t integer_of(const tvk_token_t &token) {
    std::string_view digits = token.lexeme;
    int base = token.id == LEX_HEX ? 16 : token.id == LEX_OCTAL ? 8 : 10;
    if (base == 16)
        digits.remove_prefix(2);
    return std::int64_t(
        ktl::parse_int<std::uint64_t>(digits, base).value_or(digits.empty() ? 0 : UINT64_MAX));
}

struct parser {
    tvk_lex_t &lex;
    int depth = 0;

    // Up to the "}" of the group or the end of the text, which closes all groups.
    bool statements(ktl_cfg_item_t &group) {
        for (mask_t mask = 0;;) {
            const tvk_token_t &token = tvk_next_token(lex);
            if (token.id == LEX_EOF)
                return !lex.cut_short || group_error("string or comment not closed");
            if (token.id == '}')
                return depth > 0 || group_error("no group to close");
            if (token.id == KTL_CFG_KW_EDITABLE) {
                mask = editable_mask;
                continue;
            }
            if (token.id == KTL_CFG_KW_GROUP || can_name_group(token.id)) {
                if (!sub_group(group))
                    return false;
            } else if (int typ = type_of(token.id); typ >= 0) {
                std::string word = token.lexeme;
                if (!declaration(group, typ, mask)) {
                    ktl::report("ktl_cfg: parse_group: ERROR: %s\n", word.c_str());
                    return false;
                }
            } else {
                ktl::report("parse_group: line %d UNKNOWN token %d\n", token.line, token.id);
                return false;
            }
            mask = 0;
        }
    }

    // From the word "group" or, without it, the name, which was taken last.
    bool sub_group(ktl_cfg_item_t &group) {
        if (tvk_current_token(lex).id == KTL_CFG_KW_GROUP && !can_name_group(tvk_next_token(lex).id))
            return group_error("ID missing");
        ktl_cfg_handle_t item = ktl_cfg_append(group, KTL_CFG_TYP_GROUP, tvk_current_token(lex).lexeme);
        if (tvk_next_token(lex).id != '{')
            return group_error("G_OPEN missing");
        if (depth == max_depth)
            return group_error("groups nested too deeply");
        depth++;
        bool read = statements(*item);
        depth--;
        return read;
    }

    bool group_error(const char *what) {
        ktl::report("ktl_cfg: parse_group: line %d ERROR: %s\n", tvk_current_token(lex).line, what);
        return false;
    }

    bool declaration(ktl_cfg_item_t &group, int typ, mask_t mask) {
        const tvk_token_t &name = tvk_next_token(lex);
        if (!can_name_item(name.id)) {
            LogPrint(1, "ktl_cfg: parse_decl: ERROR: ID expected. not >%s<\n", name.lexeme.c_str());
            LogPrint(1, "ktl_cfg: parse_decl: ERROR: ID expected, not %d\n", name.id);
            return false;
        }
        ktl_cfg_handle_t item = ktl_cfg_append(group, typ, name.lexeme);
        item->mask = mask;
        bool negative = tvk_token_look_ahead(lex).id == '-';
        if (negative)
            tvk_next_token(lex);
        switch (typ) {
        case KTL_CFG_TYP_VOID:
        case KTL_CFG_TYP_ENABLE:
        case KTL_CFG_TYP_DISABLE:
            return true;
        case KTL_CFG_TYP_STRING:
        case KTL_CFG_TYP_CRYPT:
            text(*item);
            return true;
        case KTL_CFG_TYP_LINGO:
            return lingo(*item);
        default:
            return number(*item, negative);
        }
    }

    bool value_error(const char *expected, const char *place = "parse_decl") {
        ktl::report("%s: ERROR: %s expected (%d)\n", place, expected, tvk_current_token(lex).id);
        return false;
    }

    bool number(ktl_cfg_item_t &item, bool negative) {
        const tvk_token_t &token = tvk_next_token(lex);
        if (item.typ == KTL_CFG_TYP_CHAR) {
            if (token.id != LEX_CHAR)
                return value_error("S_CHAR", "pktl_cfg: arse_decl");
            return ktl_cfg_set(&item, item.typ, integer_of(token)) == KTL_CFG_OK;
        }
        if (item.typ == KTL_CFG_TYP_DOUBLE) {
            std::optional<double> value = ktl::parse_double(token.lexeme);
            if (token.id != LEX_FLOAT || !value)
                return value_error("NUM_FLO");
            item.data = negative ? -*value : *value;
            return true;
        }
        if (token.id != LEX_DECIMAL && token.id != LEX_OCTAL && token.id != LEX_HEX)
            return value_error("NUM_DEZ");
        bool is_signed = item.typ == KTL_CFG_TYP_INT || item.typ == KTL_CFG_TYP_INT64;
        std::int64_t value = integer_of(token);
        if (negative && is_signed && token.id != LEX_HEX)
            value = std::int64_t(-std::uint64_t(value));
        return ktl_cfg_set(&item, item.typ, value) == KTL_CFG_OK;
    }

    // Whatever else stands in place of the text is passed over.
    void text(ktl_cfg_item_t &item) {
        if (const tvk_token_t &first = tvk_token_look_ahead(lex);
            first.id != LEX_STRING || first.lexeme.empty()) {
            tvk_next_token(lex);
            return;
        }
        std::string value = *lex_get_concat_str(lex);
        item.data = item.typ == KTL_CFG_TYP_CRYPT ? az_001_decrypt(az_001_key(), value) : value;
    }

    // lingo_get_string(group, text) or lingo_get(note, group, text); either word takes both forms.
    bool lingo(ktl_cfg_item_t &item) {
        int word = tvk_next_token(lex).id;
        if (word != KTL_CFG_KW_LINGO_GET && word != KTL_CFG_KW_LINGO_GET_STRING)
            return value_error("LEX_LINGO_GET_STRING");
        if (lingo_arguments(item))
            return true;
        ktl::report("parse_decl: ERROR: parse_lingo_get_string\n");
        return false;
    }

    bool lingo_arguments(ktl_cfg_item_t &item) {
        ktl_cfg_lingo_t value;
        if (!take('(', "(") || !take(LEX_STRING, "STRING(1)", &value.group) || !take(',', ",")
            || !take(LEX_STRING, "STRING(2)", &value.string))
            return false;
        if (tvk_token_look_ahead(lex).id == ',') {
            tvk_next_token(lex);
            value.info = std::exchange(value.group, value.string);
            if (!take(LEX_STRING, "STRING(2)", &value.string))
                return false;
        }
        item.data = std::move(value);
        return take(')', ")");
    }

    bool take(int id, const char *what, std::string *text = nullptr) {
        const tvk_token_t &token = tvk_next_token(lex);
        if (token.id != id) {
            ktl::report("parse_lingo_get_string: ERROR: %s expected (%d)\n", what, token.id);
            return false;
        }
        if (text)
            *text = token.lexeme;
        return true;
    }
};

// "version" "=" number, when the text begins with it.
bool read_version(tvk_lex_t &lex, int &version) {
    tvk_next_token(lex);
    if (tvk_next_token(lex).id != '=') {
        LogPrint(1, "ktl__cfg: parse_version: syntax error(1)\n");
        return false;
    }
    const tvk_token_t &token = tvk_next_token(lex);
    std::optional<int> number = ktl::parse_int<int>(token.lexeme);
    if (token.id != LEX_DECIMAL || !number) {
        LogPrint(1, "ktl__cfg: parse_version: syntax error(2)\n");
        return false;
    }
    version = *number;
    return true;
}

} // namespace

const tvk_keytab_t &ktl_cfg_keywords() {
    static const tvk_keytab_t table{{"version", KTL_CFG_KW_VERSION},
                                    {"void", KTL_CFG_KW_VOID},
                                    {"char", KTL_CFG_KW_CHAR},
                                    {"int", KTL_CFG_KW_INT},
                                    {"uint", KTL_CFG_KW_UINT},
                                    {"int64", KTL_CFG_KW_INT64},
                                    {"uint64", KTL_CFG_KW_UINT64},
                                    {"str", KTL_CFG_KW_STRING},
                                    {"string", KTL_CFG_KW_STRING},
                                    {"double", KTL_CFG_KW_DOUBLE},
                                    {"group", KTL_CFG_KW_GROUP},
                                    {"lingo", KTL_CFG_KW_LINGO},
                                    {"crypt", KTL_CFG_KW_CRYPT},
                                    {"lingo_get", KTL_CFG_KW_LINGO_GET},
                                    {"lingo_get_string", KTL_CFG_KW_LINGO_GET_STRING},
                                    {"editable", KTL_CFG_KW_EDITABLE},
                                    {"enable", KTL_CFG_KW_ENABLE},
                                    {"disable", KTL_CFG_KW_DISABLE}};
    return table;
}

int ktl_cfg_read_func(tvk_lex_t &lex, ktl_cfg_t &cfg) {
    LogPrint(1, "ktl_cfg_read: entry \n");
    const tvk_token_t &first = tvk_token_look_ahead(lex);
    if (first.id == KTL_CFG_KW_VERSION) {
        if (!read_version(lex, cfg.version)) {
            ktl::report("ktl_cfg_read: parse version: syntax error\n");
            return KTL_CFG_ERR_SYNTAX;
        }
    } else if (first.id != LEX_EOF) {
        LogPrint(1, "ktl_cfg_read: line %d UNKNOWN token %d > continue\n", first.line, first.id);
    }
    if (!parser{lex}.statements(cfg.item)) {
        LogPrint(1, "ktl_cfg_read: syntax error exit\n");
        return KTL_CFG_ERR_SYNTAX;
    }
    LogPrint(1, "ktl_cfg_read: exit\n");
    return KTL_CFG_OK;
}
