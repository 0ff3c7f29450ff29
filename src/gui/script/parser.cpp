#include "gui/script/parser.h"

#include "base/core/format.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"

#include <algorithm>
#include <cstdarg>
#include <utility>

namespace {

// The ids appear in error texts.
enum : int {
    VERSION = 20000,
    PARSE_EXIT = 20001,
    VARIABLE = 20002,
    PROTO = 20003,
    PROTOTYPE = 20004,
    ATTRIBUTE = 20005,
    REQUIRED = 20006,
    OPTIONAL = 20007,
    ITEM = 20014,
    LINGO_GET_STRING = 20015,
    LINGO_GET = 20016,
    GET_ENV = 20017,
    NO_CHECK = 20018,
    FIRST_CONSTANT = 20019,
    FIXED = 20030,
    NULL_VALUE = 20031,
    CHECK_STOP = 20032,
    CHECK_START = 20033
};

// From FIRST_CONSTANT on: the five scale modes, then GDK's masks for the modifier keys.
constexpr int constants[] = {0, 1, 2, 3, 4, 4, 8, 12, 16, 1, 5};

constexpr int max_depth = 1000;

std::optional<int> constant_of(int token) {
    auto index = std::size_t(token - FIRST_CONSTANT);
    return index < std::size(constants) ? std::optional(constants[index]) : std::nullopt;
}

bool is_name(int token) {
    return token == LEX_NAME || token == LEX_STRING;
}

bool accepts(int data_typ, int kind) {
    auto among = [&](std::initializer_list<int> types) { return std::ranges::count(types, data_typ) > 0; };
    if (kind == KTL_SCRIPT_ATTR_TYP_INT)
        return among({KTL_SCRIPT_ATTR_TYP_NONE, KTL_SCRIPT_ATTR_TYP_INT, KTL_SCRIPT_ATTR_TYP_DOUBLE,
                      KTL_SCRIPT_ATTR_TYP_ENUM, KTL_SCRIPT_ATTR_TYP_BOOLEAN, KTL_SCRIPT_ATTR_TYP_KEY,
                      KTL_SCRIPT_ATTR_TYP_MODIFIER});
    if (kind == KTL_SCRIPT_ATTR_TYP_STRING)
        return among({KTL_SCRIPT_ATTR_TYP_STRING, KTL_SCRIPT_ATTR_TYP_ICON, KTL_SCRIPT_ATTR_TYP_IMAGE,
                      KTL_SCRIPT_ATTR_TYP_SIGNAL, KTL_SCRIPT_ATTR_TYP_LINGO});
    return true;
}

struct parse_error {}; // thrown once it is reported

class parser {
public:
    parser(ktl_script_t &script, std::shared_ptr<tvk_lex_buf_t> input)
        : script_(script),
          lex_(tvk_lex_new(&ktl::script_keywords(), LEX_ESCAPES | LEX_SKIP_LF | LEX_LINE_MARKERS)) {
        tvk_lex_set_buf(*lex_, std::move(input));
    }

    void top_level();

private:
    int peek() { return tvk_token_look_ahead(*lex_).id; }
    const tvk_token_t &next() { return tvk_next_token(*lex_); }
    // Of the token read last. Valid until the next call.
    const char *place() {
        return (place_ = tvk_lex_linemarker_info(*lex_, tvk_current_token(*lex_))).c_str();
    }

    [[gnu::format(printf, 2, 3)]] void trace(const char *format, ...);
    [[noreturn, gnu::format(printf, 2, 3)]] void fail(const char *format, ...);
    [[noreturn]] void stop_for_debugging();
    [[noreturn]] void fail_against(const ktl_script_item_t &definition, const std::string &error);
    std::string expect(int token, const char *what);

    void variable();
    void old_prototype();
    void item(ktl_script_item_t &parent, int depth);
    void body(ktl_script_item_t &item, int depth);
    void attribute(ktl_script_item_t &item);
    void value(item_attr_t &attr);
    void translated(item_attr_t &attr, bool with_info);
    void check(const ktl_script_item_t &item);

    ktl_script_t &script_;
    std::unique_ptr<tvk_lex_t> lex_;
    std::string place_;
};

void parser::trace(const char *format, ...) {
    if (!script_.verbose)
        return;
    va_list args;
    va_start(args, format);
    scr_print("%s\n", ktl::vformat(format, args).c_str());
    va_end(args);
}

void parser::fail(const char *format, ...) {
    va_list args;
    va_start(args, format);
    ktl_script_printf_error(&script_, "%s\n", ktl::vformat(format, args).c_str());
    va_end(args);
    throw parse_error();
}

void parser::stop_for_debugging() {
    scr_print("parse: DEBUG parse exit\n");
    fail("ERROR %s parse_exit inside an item", place());
}

void parser::fail_against(const ktl_script_item_t &definition, const std::string &error) {
    ktl_script_printf_error(&script_, "%s\n", error.c_str());
    fail("       see line %s for attribute definition", definition.info.c_str());
}

std::string parser::expect(int token, const char *what) {
    const tvk_token_t &read = next();
    if (read.id != token)
        fail("ERROR: %s expected %s", place(), what);
    return read.lexeme;
}

void parser::top_level() {
    for (;;) {
        if (is_name(peek())) {
            body(*script_.tree, 0);
            continue;
        }
        switch (int token = next().id) {
        case LEX_EOF:
            if (lex_->cut_short)
                fail("ERROR: %s unexpected EOF ", place());
            return;
        case '}':
            return;
        case PARSE_EXIT:
            scr_print("ktl_script_parse: DEBUG parse exit\n");
            return;
        case VERSION:
            trace("parse: VERSION");
            next();
            break;
        case VARIABLE:
            variable();
            break;
        case PROTOTYPE: {
            trace("parse: PROTOTYPE");
            int check_items = std::exchange(script_.check_items, 0);
            item(*script_.prototype, 1);
            script_.check_items = check_items;
            break;
        }
        case ITEM:
        case ATTRIBUTE:
            item(*script_.tree, 1);
            break;
        case PROTO:
            old_prototype();
            break;
        case NO_CHECK:
            trace("parse: NO_CHECK");
            script_.check_items = 0;
            break;
        case CHECK_STOP:
        case CHECK_START:
            break;
        default:
            fail("ktl_script_parse: ERROR: %s unexpected  token %d", place(), token);
        }
    }
}

void parser::variable() {
    trace("parse: VARIABLE");
    auto read = [&](int token, const char *what) {
        if (next().id != token)
            fail("ERROR: line %s expected %s", place(), what);
        return tvk_current_token(*lex_).lexeme;
    };
    std::string type = read(LEX_STRING, "typ");
    std::string id = read(LEX_STRING, "identifier");
    read(';', " ';'");
    ktl_script_var_add(script_, type, id);
}

void parser::old_prototype() {
    if (!is_name(next().id))
        fail("parse: ERROR: line %s expected  identifier", place());
    ktl_script_proto_t proto{tvk_current_token(*lex_).lexeme, place()};
    if (next().id != '{')
        fail("parse: ERROR: line %s expected  '{'", place());
    if (int token = next().id; token != '}')
        fail("ERROR: line %s unexpected  token(%d)", place(), token);
    script_.proto.push_back(std::move(proto));
}

void parser::item(ktl_script_item_t &parent, int depth) {
    trace("parse: ITEM|ATTRIBUTE");
    while (peek() == CHECK_STOP || peek() == CHECK_START)
        next();
    const tvk_token_t &element = next();
    if (element.id == PARSE_EXIT)
        stop_for_debugging();
    if (element.id == LEX_EOF)
        fail("ERROR: %s unexpected EOF ", place());
    if (!is_name(element.id))
        fail("ERROR: %s expected item name", place());
    if (depth > max_depth)
        fail("ERROR: %s items nested deeper than %d", place(), max_depth);
    trace("parse_item: item ->%s<-", element.lexeme.c_str());

    ktl_script_item_t &item =
        ktl_script_item_add_child(parent, ktl_script_item_new(&script_, element.lexeme));
    item.info = place();
    if (is_name(peek()))
        item.id = next().lexeme;
    if (next().id != '{')
        fail("ERROR %s expected '{'", place());
    body(item, depth);
    if (script_.check_items)
        check(item);
}

void parser::body(ktl_script_item_t &item, int depth) {
    for (;;) {
        switch (int token = next().id) {
        case '}':
            trace("parse_item_attr: '}'");
            return;
        case LEX_EOF:
            return;
        case LEX_NAME:
        case LEX_STRING:
            attribute(item);
            break;
        case VARIABLE:
            variable();
            break;
        case ITEM:
        case ATTRIBUTE:
            this->item(item, depth + 1);
            break;
        case CHECK_STOP:
        case CHECK_START:
            break;
        case PARSE_EXIT:
            stop_for_debugging();
        default:
            fail("parse_item_attr: ERROR: line %s unexpected token %d", place(), token);
        }
    }
}

void parser::attribute(ktl_script_item_t &item) {
    item_attr_t attr{.id = tvk_current_token(*lex_).lexeme, .info = place()};
    int token = next().id;
    if (token == ';')
        fail("ERROR %s expected '='", place());
    if (token != '=')
        fail("parse_get_values: ERROR: %s expected '=' %s", place(),
             attr.id.empty() ? "" : ("for id " + attr.id).c_str());
    trace("parse_get_values: EQUAL found");
    value(attr);
    if (token = next().id; token != ';')
        fail("parse_get_values: ERROR %s expected ';' id=%d", place(), token);
    trace("parse_get_values: found ';'");
    item.attr.push_back(std::move(attr));
}

void parser::value(item_attr_t &attr) {
    bool minus = peek() == '-';
    if (minus)
        next();
    auto set = [&](int kind, std::string text) {
        attr.type = kind;
        attr.val = std::move(text);
    };

    if (auto number = lex_get_int(*lex_)) {
        set(KTL_SCRIPT_ATTR_TYP_INT, std::to_string(int(minus ? 0 - *number : *number)));
        trace("parse_get_values: LEX_NUMERIC ptr   ->%s<-", attr.val->c_str());
        return;
    }
    tvk_token_t token = next();
    if (is_name(token.id)) {
        set(KTL_SCRIPT_ATTR_TYP_STRING, token.lexeme + lex_get_concat_str(*lex_).value_or(""));
        trace("parse_get_values: LEX_STRING(2) ->%s<-", attr.val->c_str());
    } else if (token.id == LEX_FLOAT) {
        set(KTL_SCRIPT_ATTR_TYP_DOUBLE, (minus ? "-" : "") + token.lexeme);
    } else if (auto constant = constant_of(token.id)) {
        set(KTL_SCRIPT_ATTR_TYP_INT, std::to_string(*constant));
    } else if (token.id == NULL_VALUE) {
        set(KTL_SCRIPT_ATTR_TYP_NONE, "");
    } else if (token.id == LINGO_GET_STRING || token.id == LINGO_GET) {
        translated(attr, token.id == LINGO_GET);
    } else if (token.id == GET_ENV) {
        expect('(', "'('");
        set(KTL_SCRIPT_ATTR_TYP_NONE, expect(LEX_STRING, "string"));
        if (attr.val->empty())
            fail("ERROR %s expected a name", place());
        expect(')', "')'");
    } else {
        fail("parse_get_values: ERROR: %s expected value %s", place(),
             attr.id.empty() ? "" : ('(' + attr.id + ')').c_str());
    }
}

void parser::translated(item_attr_t &attr, bool with_info) {
    expect('(', "'('");
    if (with_info) {
        attr.la_info = expect(LEX_STRING, "string");
        expect(',', "','");
    }
    attr.la_group = expect(LEX_STRING, "string");
    expect(',', "','");
    attr.la_string = expect(LEX_STRING, "string");
    if (int token = next().id; token != ')')
        fail("ERROR: %s expected ')' id=%d", place(), token);
    attr.type = KTL_SCRIPT_ATTR_TYP_LINGO;
    attr.val = cstr(lingo_get_string(attr.la_group.c_str(), attr.la_string.c_str())).not_empty();
    if (!attr.val)
        fail("ERROR %s expected a text to translate", place());
}

void parser::check(const ktl_script_item_t &item) {
    const ktl_script_item_t *prototype = ktl_script_search_prototype(script_.prototype.get(), item.element);
    if (!prototype)
        fail("ERROR: line %s: no prototype found for >%s<", item.info.c_str(), item.element.c_str());
    if (ktl_script_get_int(*prototype, "check") == 0)
        return;
    const char *element = prototype->id.c_str();

    for (const item_attr_t &attr : item.attr) {
        const char *at = attr.info.c_str(), *name = attr.id.c_str();
        const ktl_script_item_t *definition = ktl_script_search_prototype(prototype, name);
        if (!definition)
            fail_against(*prototype, ktl::format("ERROR: line %s: no prototype found for attribute >%s:%s<",
                                                 at, element, name));
        auto data_typ = ktl_script_get_int(*definition, "data_typ");
        if (!data_typ)
            fail_against(*definition, ktl::format("ERROR: line %s: no data_typ found for attribute >%s:%s<",
                                                  at, element, name));
        if (!accepts(*data_typ, attr.type))
            fail_against(*definition, ktl::format("ERROR: line %s attribute wrong type >%s< %d:%d", at, name,
                                                  *data_typ, attr.type));
    }
    for (const auto &definition : prototype->children) {
        const char *at = item.info.c_str(), *name = definition->id.c_str();
        auto level = ktl_script_get_int(*definition, "level");
        if (!level)
            fail_against(*definition, ktl::format("ERROR: near line %s: no level found for attribute >%s:%s<",
                                                  at, element, name));
        if (level == KTL_SCRIPT_PROTO_LEVEL_REQUIRED && !ktl_script_get_attr(item, name)) {
            ktl_script_printf_error(&script_,
                                    "ERROR: near line %s attribute >%s< for element >%s< required\n", at,
                                    name, item.id.c_str());
            fail("       see  line %s for attribute definition", definition->info.c_str());
        }
    }
}

} // namespace

const tvk_keytab_t &ktl::script_keywords() {
    static const tvk_keytab_t keywords{{"version", VERSION},
                                       {"parse_exit", PARSE_EXIT},
                                       {"variable", VARIABLE},
                                       {"proto", PROTO},
                                       {"prototype", PROTOTYPE},
                                       {"attribute", ATTRIBUTE},
                                       {"required", REQUIRED},
                                       {"optional", OPTIONAL},
                                       {"item", ITEM},
                                       {"lingo_get_string", LINGO_GET_STRING},
                                       {"lingo_get", LINGO_GET},
                                       {"get_env", GET_ENV},
                                       {"no_check", NO_CHECK},
                                       {"SCALE_MODE_INT", FIRST_CONSTANT},
                                       {"SCALE_MODE_DIV", FIRST_CONSTANT + 1},
                                       {"SCALE_MODE_MULT", FIRST_CONSTANT + 2},
                                       {"SCALE_MODE_PERCENT", FIRST_CONSTANT + 3},
                                       {"SCALE_MODE_UNIT", FIRST_CONSTANT + 4},
                                       {"MOD_TYP_CTRL", FIRST_CONSTANT + 5},
                                       {"MOD_TYP_ALT", FIRST_CONSTANT + 6},
                                       {"MOD_TYP_CTRL_ALT", FIRST_CONSTANT + 7},
                                       {"MOD_TYP_ALT_GR", FIRST_CONSTANT + 8},
                                       {"MOD_TYP_SHIFT", FIRST_CONSTANT + 9},
                                       {"MOD_TYP_CTRL_SHIFT", FIRST_CONSTANT + 10},
                                       {"fixed", FIXED},
                                       {"NULL", NULL_VALUE},
                                       {"TVK_LANGUAGE_CHECK_STOP", CHECK_STOP},
                                       {"TVK_LANGUAGE_CHECK_START", CHECK_START}};
    return keywords;
}

bool ktl::is_bare_script_value(const std::string &word) {
    std::string_view digits = std::string_view(word).substr(word.starts_with('-'));
    auto lex = tvk_lex_new(&script_keywords(), LEX_ESCAPES | LEX_NO_COMMENTS);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(digits));
    const tvk_token_t &token = tvk_token_look_ahead(*lex);
    if (token.lexeme != digits)
        return false;
    if (token.id == LEX_NAME || constant_of(token.id))
        return digits == word;
    return token.id == LEX_FLOAT || lex_get_int(*lex);
}

int ktl_script_parse(ktl_script_t &script, std::shared_ptr<tvk_lex_buf_t> input) {
    try {
        parser(script, input).top_level();
    } catch (const parse_error &) {
        return 1;
    }
    if (input->read_failed()) {
        ktl_script_printf_error(&script, "ktl_script_parse: ERROR: read >%s<\n", input->file.c_str());
        return 1;
    }
    return 0;
}
