#include "img-name/machine/parser.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "img-name/machine/generator.h"
#include "img-name/name_words.h"

#include <algorithm>
#include <map>

namespace {

// Of braces, statements and parentheses together: each level takes room on the program's own stack.
constexpr int deepest_nesting = 1000;

enum class fault { token, eof, undefined, stray_else, illegal, escape, no_function };

struct compile_error {}; // it has been reported

struct binary_operator {
    int token;
    int precedence;
    name_opcode_t opcode;
};
constexpr binary_operator binary_operators[] = {
    {LEX_OR, 1, I_OROR_STACK}, {LEX_AND, 2, I_ANDAND_STACK}, {'|', 3, I_LOG_OR_STACK},
    {'&', 4, I_LOG_AND_STACK}, {LEX_EQ, 5, I_EQ_STACK},      {LEX_NE, 5, I_NE_STACK},
    {'>', 6, I_GR_STACK},      {LEX_GE, 6, I_GT_STACK},      {'<', 6, I_LO_STACK},
    {LEX_LE, 6, I_LT_STACK},   {'+', 7, I_ADD_STACK},        {'-', 7, I_MINUS_STACK},
    {'*', 8, I_MULT_STACK},    {'/', 8, I_DIV_STACK},        {'%', 8, I_MODULO_STACK}};

constexpr std::pair<int, std::uint32_t> storage_classes[] = {
    {NAME_LEX_NONE, NAME_SYM_TRANSIENT},    {NAME_LEX_PERSISTENT, NAME_SYM_PERSISTENT},
    {NAME_LEX_LOCAL, NAME_SYM_LOCAL},       {NAME_LEX_EVOLVING, NAME_SYM_EVOLVING},
    {NAME_LEX_PREVIOUS, NAME_SYM_PREVIOUS}, {NAME_LEX_PROTOTYPE, NAME_SYM_PROTOTYPE}};

int type_of_keyword(int token) {
    return token == NAME_LEX_INT      ? NAME_SYM_TYP_INT
           : token == NAME_LEX_STRING ? NAME_SYM_TYP_STR
           : token == NAME_LEX_PTR    ? NAME_SYM_TYP_PTR
                                      : NAME_SYM_TYP_NONE;
}

bool is_function(const name_sym_t &sym) {
    return sym.typ == NAME_SYM_TYP_FUNC || sym.typ == NAME_SYM_TYP_C_FUNC;
}

// Tokens of the language, as opposed to those that only the tokenizer knows.
bool may_stand_in_statement(int token) {
    return token > NAME_LEX_FIRST || (token >= LEX_NAME && token <= LEX_LE)
           || (token > 0 && token < LEX_NAME
               && std::string_view("!()*+,-/;<=>{}").find(char(token)) != std::string_view::npos);
}

// The low 32 bits of a decimal or hexadecimal number, however long it is.
int number_of(const tvk_token_t &token, bool negative = false) {
    const bool hex = token.id == LEX_HEX;
    std::uint32_t value = 0;
    for (char digit : std::string_view(token.lexeme).substr(hex ? 2 : 0))
        value = value * (hex ? 16 : 10) + std::uint32_t(ktl::hex_value(digit));
    return int(negative ? -value : value);
}

class parser {
public:
    parser(name_t &name, tvk_lex_t &lex, name_generator &gen) : name_(name), lex_(lex), gen_(gen) {}

    void parse() {
        for (;;) {
            switch (next().id) {
            case NAME_LEX_INIT:
                expect('{', "{");
                declarations();
                break;
            case NAME_LEX_EXEC:
                exec_section();
                break;
            case NAME_LEX_FUNCTION:
                function_section();
                break;
            case LEX_EOF:
                if (lex_.cut_short)
                    fail(fault::eof);
                gen_.emit(I_RET);
                return;
            default:
                report("ERROR: %s %s\n", lingo_get_string("name", "unkown token"), place().c_str());
                throw compile_error();
            }
        }
    }

private:
    // One level of nesting, for as long as it lives.
    class nested {
    public:
        explicit nested(parser &owner) : depth_(owner.depth_) {
            if (++depth_ > deepest_nesting)
                owner.fail(fault::token);
        }
        ~nested() { depth_--; }

    private:
        int &depth_;
    };

    // Tokens

    const tvk_token_t &current() const { return tvk_current_token(lex_); }
    int ahead() { return tvk_token_look_ahead(lex_).id; }

    const tvk_token_t &next() {
        const tvk_token_t &token = tvk_next_token(lex_);
        if (name_.debug_flag & NAME_DEBUG_PARSE)
            std::printf("parse: %s token %d >%s<\n", place().c_str(), token.id, token.lexeme.c_str());
        return token;
    }

    bool accept(int token) {
        if (ahead() != token)
            return false;
        next();
        return true;
    }

    const tvk_token_t &expect(int token, const char *what) {
        if (next().id != token)
            fail_expected(what);
        return current();
    }

    int signed_decimal(const char *what) {
        const bool negative = accept('-');
        return number_of(expect(LEX_DECIMAL, what), negative);
    }

    // After "(". Parameters may be written, and mean nothing.
    void skip_parameters() {
        while (next().id != ')') {
            if (current().id == LEX_EOF) {
                report("ERROR: %s %s\n", place().c_str(), lingo_get_string("name", "unexpected EOF"));
                fail(fault::eof);
            }
        }
    }

    // Errors, all about the current token

    std::string place() const { return tvk_lex_linemarker_info(lex_, current()); }

    [[gnu::format(printf, 2, 3)]] void report(const char *format, ...) {
        va_list args;
        va_start(args, format);
        const std::string line = ktl::vformat(format, args);
        va_end(args);
        if (name_.debug_flag & NAME_DEBUG_PARSE)
            std::fputs(line.c_str(), stdout);
        name_.pr_error(line);
    }

    [[noreturn]] void fail_expected(const char *what, const char *before_place = "") {
        report("ERROR syntax: %s%s %s %s\n", before_place, place().c_str(),
               lingo_get_string("name", "expected "), what);
        throw compile_error();
    }

    [[noreturn]] void fail_no_type(const std::string &detail = "") {
        report("ERROR: %s %s %s%s\n", place().c_str(), lingo_get_string("name", "unexpected token"),
               lingo_get_string("name", "expected type specificaton"), detail.c_str());
        throw compile_error();
    }

    [[noreturn]] void fail(fault kind) {
        static constexpr lingo_text texts[] = {
            lingo_text("name", "unexpected token"), lingo_text("name", "unexpected EOF"),
            lingo_text("name", "not defined"),      lingo_text("name", "unexpected else"),
            lingo_text("name", "illegal token"),    lingo_text("name", "unknown escape sequence"),
            lingo_text("name", "no function")};
        const tvk_token_t &token = current();
        if (token.id == LEX_EOF)
            kind = fault::eof;
        else if (token.id == LEX_BAD_ESCAPE && kind == fault::token)
            kind = fault::escape;

        std::string detail =
            token.id > ' ' && token.id <= '~' ? ktl::format(" '%c'", token.id) : ktl::format(" %d", token.id);
        if (kind == fault::eof)
            detail.clear();
        else if (kind == fault::undefined)
            detail = " >" + token.lexeme + "<";
        else if (kind == fault::token && !token.lexeme.empty())
            detail += ":" + token.lexeme;
        report("ERROR%s: line %s %s%s\n", kind == fault::undefined ? " symbol" : "", place().c_str(),
               texts[int(kind)].str(), detail.c_str());
        throw compile_error();
    }

    // Sections

    // After "{".
    void declarations() {
        const nested level(*this);
        while (!accept('}')) {
            if (accept('{'))
                declarations();
            else
                declaration();
        }
    }

    void declaration() {
        name_sym_t sym{.flags = NAME_SYM_TRANSIENT};
        if (auto row = std::ranges::find(storage_classes, ahead(), &std::pair<int, std::uint32_t>::first);
            row != std::end(storage_classes)) {
            sym.flags = row->second;
            next();
        }
        sym.typ = type_of_keyword(next().id);
        if (!sym.typ)
            fail_no_type();
        sym.key = expect(LEX_NAME, lingo_get_string("name", "identifier")).lexeme;
        if (accept('[')) {
            accept(LEX_DECIMAL);
            expect(']', "]");
            sym.flags |= NAME_SYM_ARRAY;
        }
        if (accept('(')) {
            skip_parameters();
            sym.typ = NAME_SYM_TYP_FUNC;
            sym.flags = NAME_SYM_PROTOTYPE;
        } else if (accept('=')) {
            start_value(sym);
        }
        name_sym_add(name_, std::move(sym));
        expect(';', ";");
    }

    void start_value(name_sym_t &sym) {
        if (sym.typ == NAME_SYM_TYP_INT) {
            sym.val = name_val_t(signed_decimal(lingo_get_string("name", "int")));
            return;
        }
        accept('-');
        if (sym.typ == NAME_SYM_TYP_STR)
            sym.text = expect(LEX_STRING, lingo_get_string("name", "string")).lexeme;
        else
            sym.val = name_val_t(number_of(expect(LEX_DECIMAL, lingo_get_string("name", "ptr"))));
    }

    void exec_section() {
        if (next().id != '{' && current().id != LEX_EOF)
            fail_no_type();
        function_entry("exec");
        if (current().id == '{')
            block();
        gen_.emit(I_RET);
    }

    void function_section() {
        int typ = type_of_keyword(ahead());
        if (typ)
            next();
        const std::string key = expect(LEX_NAME, lingo_get_string("name", "identifier")).lexeme;
        while (accept('('))
            skip_parameters();
        if (ahead() == LEX_EOF)
            return;
        if (next().id != '{')
            fail_no_type(ktl::format(" typ=%d", typ ? typ : NAME_SYM_TYP_INT));
        function_entry(key);
        gen_.comment("function " + key + " entry");
        block();
        gen_.comment("function " + key + " exit\n");
        gen_.emit(I_RET);
    }

    void function_entry(const std::string &key) {
        gen_.emit(I_CALL, gen_.addr() + name_entry_length);
        gen_.emit(I_HALT);
        name_sym_add(name_,
                     {.flags = NAME_SYM_TRANSIENT, .typ = NAME_SYM_TYP_FUNC, .key = key, .val = gen_.addr()});
    }

    // Statements

    // After "{".
    void block() {
        while (!accept('}')) {
            if (accept(NAME_LEX_BREAK))
                fail(fault::token);
            // The next section has begun. What lacks is in the one that ends here.
            if (ahead() == NAME_LEX_FUNCTION || ahead() == NAME_LEX_INIT || ahead() == NAME_LEX_EXEC)
                fail_expected("}");
            statement();
        }
    }

    void statement() {
        // It belongs to the switch around, also right after an "if".
        if (ahead() == NAME_LEX_BREAK)
            return;
        const int token = next().id;
        const nested level(*this);
        switch (token) {
        case NAME_LEX_IF:
            return if_statement();
        case NAME_LEX_SWITCH:
            return switch_statement();
        case NAME_LEX_RETURN:
            expression();
            gen_.emit(I_POP_RET);
            gen_.emit(I_RET);
            return;
        case '{':
            return block();
        case ';':
            return;
        case LEX_NAME:
            return assignment_or_call();
        case NAME_LEX_ELSE:
            fail(fault::stray_else);
        default:
            fail(may_stand_in_statement(token) ? fault::token : fault::illegal);
        }
    }

    // A chain of "else if" is one statement, however long.
    void if_statement() {
        std::vector<std::size_t> to_end;
        for (;;) {
            expression();
            const std::size_t to_else = gen_.emit(I_POP_JMP_FALSE);
            statement();
            if (!accept(NAME_LEX_ELSE)) {
                gen_.land_here(to_else);
                break;
            }
            to_end.push_back(gen_.emit(I_JMP));
            gen_.land_here(to_else);
            if (!accept(NAME_LEX_IF)) {
                statement();
                break;
            }
        }
        for (const std::size_t jump : to_end)
            gen_.land_here(jump);
    }

    // The labels are known only at the end, so the code that chooses among them follows the cases.
    void switch_statement() {
        expression();
        expect('{', "{");
        const std::size_t to_choice = gen_.emit(I_JMP), to_end = gen_.emit(I_JMP);
        std::map<int, std::size_t> labels;
        std::optional<std::size_t> default_label;
        while (next().id != '}') {
            if (current().id == NAME_LEX_CASE) {
                const int value = signed_decimal(lingo_get_string("name", "int"));
                if (!labels.emplace(value, gen_.emit(I_NOP) + 1).second) {
                    report("ERROR case: %s %s\n", place().c_str(),
                           lingo_get_string("name", "case value already in use"));
                    throw compile_error();
                }
                expect(':', ":");
                case_statements();
            } else if (current().id == NAME_LEX_DEFAULT) {
                if (next().id != ':')
                    fail_expected(":", "line ");
                default_label = gen_.emit(I_NOP) + 1;
                case_statements();
            } else if (current().id == NAME_LEX_BREAK) {
                expect(';', ";");
                gen_.emit(I_JMP, to_end);
            } else {
                fail(fault::token);
            }
        }
        gen_.emit(I_JMP, to_end);

        gen_.land_here(to_choice);
        for (auto [value, target] : labels) {
            gen_.push_literal(value);
            gen_.emit(I_POP_JMP_EQ_STACK, target);
        }
        gen_.emit(I_POP, 1);
        if (default_label)
            gen_.emit(I_JMP, *default_label);
        gen_.land_here(to_end);
    }

    void case_statements() {
        while (ahead() != NAME_LEX_CASE && ahead() != NAME_LEX_DEFAULT && ahead() != NAME_LEX_BREAK
               && ahead() != '}')
            statement();
    }

    void assignment_or_call() {
        name_sym_t *sym = name_sym_get(name_, current().lexeme);
        if (!sym) {
            report("ERROR symbol: %s %s %s\n", place().c_str(), lingo_get_string("name", "undefined symbol"),
                   current().lexeme.c_str());
            fail(fault::undefined);
        }
        if (accept('(')) {
            call(*sym);
        } else if (accept('=')) {
            expression();
            gen_.emit(I_POP_SYM, *sym);
        }
        expect(';', ";");
    }

    // Expressions

    // With the operators of at least this precedence; all bind to the left.
    void expression(int precedence = 1) {
        primary();
        for (;;) {
            if (accept(LEX_EOF))
                fail(fault::eof);
            const binary_operator *op = std::ranges::find(binary_operators, ahead(), &binary_operator::token);
            if (op == std::end(binary_operators) || op->precedence < precedence)
                return;
            next();
            expression(op->precedence + 1);
            gen_.emit(op->opcode);
        }
    }

    void primary() {
        const int token = next().id;
        const nested level(*this);
        switch (token) {
        case LEX_NAME:
            return symbol_value();
        case '(':
            expression();
            expect(')', ")");
            return;
        case '-':
            return gen_.push_literal(
                number_of(expect(LEX_DECIMAL, lingo_get_string("name", "integer expected")), true));
        case LEX_DECIMAL:
        case LEX_HEX:
            return gen_.push_literal(number_of(current()));
        case LEX_STRING:
            return text_literal();
        default:
            fail(fault::token);
        }
    }

    void text_literal() {
        std::string text = current().lexeme;
        while (accept(LEX_STRING))
            text += current().lexeme;
        gen_.push_text(std::move(text));
    }

    void symbol_value() {
        name_sym_t *sym = name_sym_get(name_, current().lexeme);
        if (!sym) {
            report("ERROR symbol: %s >%s< %s\n", place().c_str(), current().lexeme.c_str(),
                   lingo_get_string("name", "not defined"));
            throw compile_error();
        }
        if (is_function(*sym) && accept('(')) {
            call(*sym);
            gen_.emit(I_PUSH_RET);
        } else if (!is_function(*sym) && accept('[')) {
            // An array is one variable: the index selects nothing.
            expression();
            if (next().id != ']')
                fail(fault::token);
            gen_.emit(I_POP, 1);
            gen_.emit(I_PUSH_INDEX_SYM, *sym);
        } else {
            gen_.emit(I_PUSH_SYM, *sym);
        }
    }

    // After "(".
    void call(name_sym_t &function) {
        if (!is_function(function))
            fail(fault::no_function);
        int count = 0;
        if (!accept(')')) {
            do {
                expression();
                count++;
            } while (next().id == ',');
            if (current().id != ')')
                fail(fault::token);
        }
        gen_.push_literal(count);
        gen_.emit(function.typ == NAME_SYM_TYP_C_FUNC ? I_CALL_C : I_CALL_FUNC, function);
        gen_.emit(I_POP, std::size_t(count) + 1);
        function.used++;
    }

    name_t &name_;
    tvk_lex_t &lex_;
    name_generator &gen_;
    int depth_ = 0;
};

} // namespace

int name_compile(name_t &name, std::shared_ptr<tvk_lex_buf_t> input) {
    std::unique_ptr<tvk_lex_t> lex =
        tvk_lex_new(&name_keywords(), LEX_ESCAPES | LEX_SKIP_LF | LEX_LINE_MARKERS);
    tvk_lex_set_buf(*lex, std::move(input));
    name_generator generator(name, *lex);
    try {
        parser(name, *lex, generator).parse();
    } catch (const compile_error &) {
        LogPrint(1, "name_new: ERROR parse file\n");
        return name.error = NAME_ERR_PARSE;
    }
    if (name_sym_check_unresolved(name)) {
        name.pr_error(lingo_get_string("name", "Unresolved referenz/en\n"));
        return NAME_ERR_UNRESOLVED_REFERENZEN;
    }
    generator.finish();
    return NAME_ERR_NONE;
}
