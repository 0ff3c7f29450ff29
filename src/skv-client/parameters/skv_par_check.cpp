/*
 * Compiles a rule file into a small stack program and applies part of it on the way. The
 * compiler's methods read tokens from one lexer and share its position, so each has to stop where
 * the next expects to begin. Statements outside conditions change the set at once or mark a
 * section; an `if` becomes instructions, with operands pushed before the comparison that uses them
 * and jumps around the blocks. skv_par_check_parse_main() chooses the file, stores the finished
 * program in the set and runs its first section.
 */
#include "skv-client/parameters/skv_par_check.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/path.h"
#include "base/text/tvk_lex.h"

#include <algorithm>

namespace {

// Starts far above character codes such as '{', which serve as tokens too. operand() tells
// keywords by an id of at least KW_DISABLE, so that one has to stay the lowest.
enum : int {
    KW_DISABLE = 20000,
    KW_ENABLE,
    KW_DISABLE_ALL,
    KW_ENABLE_ALL,
    KW_HIDE,
    KW_SHOW,
    KW_ACTIVE,
    KW_ENUM,
    KW_RANGE,
    KW_VALIDATE,
    KW_IF,
    KW_ELSE,
    KW_SET,
    KW_SAVE_PAR,
    KW_SAVE_LIST,
    KW_SEND,
    KW_REFRESH,
    KW_AVAIL_REMOVE,
    KW_PARAMETER_CHECK,
    KW_INIT_PARAMETER_CHECK,
    KW_EMIT,
    KW_REMOVE_ENUM,
    KW_REMOVE_SETTING,
    KW_REMOVE_ENUMS_EXCEPT,
    KW_VERSION
};

// These words arrive under their own ids and not as LEX_NAME, so take() refuses a setting of the
// same name unless it comes as a string.
const tvk_keytab_t keywords = {{"disable", KW_DISABLE},
                               {"enable", KW_ENABLE},
                               {"disable_all", KW_DISABLE_ALL},
                               {"enable_all", KW_ENABLE_ALL},
                               {"hide", KW_HIDE},
                               {"show", KW_SHOW},
                               {"active", KW_ACTIVE},
                               {"enum", KW_ENUM},
                               {"range", KW_RANGE},
                               {"validate", KW_VALIDATE},
                               {"if", KW_IF},
                               {"else", KW_ELSE},
                               {"set", KW_SET},
                               {"save_par", KW_SAVE_PAR},
                               {"save_list", KW_SAVE_LIST},
                               {"send", KW_SEND},
                               {"refresh", KW_REFRESH},
                               {"avail_remove", KW_AVAIL_REMOVE},
                               {"parameter_check", KW_PARAMETER_CHECK},
                               {"init_parameter_check", KW_INIT_PARAMETER_CHECK},
                               {"emit", KW_EMIT},
                               {"remove_enum", KW_REMOVE_ENUM},
                               {"remove_setting", KW_REMOVE_SETTING},
                               {"remove_enums_except", KW_REMOVE_ENUMS_EXCEPT},
                               {"version", KW_VERSION}};

// Ties a word in a block to its instruction and to the form of operands it takes, so that
// operands() needs one case a form and not one a word.
struct action_t {
    int keyword;
    skv_par_instr instr;
    enum { setting, setting_value, setting_type, settings } operands;
};

// The words that may stand in a block, apart from a nested `if`. The rest of the keywords, such as
// save_par, take effect while the file is read and have no instruction here.
constexpr action_t actions[] = {
    {KW_SHOW, skv_par_instr::show, action_t::setting},
    {KW_HIDE, skv_par_instr::hide, action_t::setting},
    {KW_ENABLE_ALL, skv_par_instr::enable_all, action_t::setting},
    {KW_DISABLE_ALL, skv_par_instr::disable_all, action_t::setting},
    {KW_ENABLE, skv_par_instr::enable, action_t::setting_value},
    {KW_DISABLE, skv_par_instr::disable, action_t::setting_value},
    {KW_SET, skv_par_instr::set, action_t::setting_value},
    {KW_VALIDATE, skv_par_instr::validate, action_t::setting_value},
    {KW_SEND, skv_par_instr::send, action_t::setting_value},
    {KW_REMOVE_ENUM, skv_par_instr::remove_enum, action_t::setting_value},
    {KW_REMOVE_ENUMS_EXCEPT, skv_par_instr::remove_enums_except, action_t::setting_value},
    {KW_ACTIVE, skv_par_instr::active, action_t::setting_type},
    {KW_REFRESH, skv_par_instr::refresh, action_t::settings},
    {KW_EMIT, skv_par_instr::emit, action_t::settings},
};

// Deeper than any rule, and far from the end of the stack.
constexpr int deepest_nesting = 1000;

// Statements outside conditions change the set while they are read; conditions become the program.
class compiler {
public:
    compiler(skv_par_t &set, std::shared_ptr<tvk_lex_buf_t> file)
        : set_(set), lex_(tvk_lex_new(&keywords, LEX_ONE_NUMBER | LEX_SKIP_LF | LEX_LINE_MARKERS)) {
        tvk_lex_set_buf(*lex_, std::move(file));
    }

    // Null after an error.
    std::shared_ptr<const skv_par_check_t> compile() {
        for (int id; (id = next()) != LEX_EOF;) {
            if (!statement(id)) {
                LogPrint(1, "skv_par_check_parse_main: exit(%d)\n", id);
                return nullptr;
            }
        }
        // The end of the file may also come from a failed read, and a rule file cut short must not
        // pass as a complete one.
        if (lex_->lex_buf->read_failed())
            return nullptr;
        // The jumps of a last `if` lead to the index behind its code, so an instruction has to
        // stand there.
        add(skv_par_instr::halt);
        add(skv_par_instr::halt);
        // Moves the program out, so a compiler is good for one compile().
        return std::make_shared<skv_par_check_t>(std::move(program_));
    }

private:
    int next() { return tvk_next_token(*lex_).id; }
    int ahead() { return tvk_token_look_ahead(*lex_).id; }
    int line() const { return tvk_current_token(*lex_).line; }

    // Also the index of the instruction that comes next, which is how jump targets are set.
    int count() const { return int(program_.prg.size()); }
    // Hands back an index and not a pointer, because later additions can move the vector while
    // if_statement() still has to fill in its jumps.
    int add(skv_par_instr instr, std::string setting = {}, std::string par = {}, int i_val = 0) {
        program_.prg.push_back({instr, std::move(setting), std::move(par), i_val});
        return count() - 1;
    }

    enum text_kind { name, text_only, value };
    // Consumes a token even when it refuses it, which lets the error messages name that token. A
    // string suits all three kinds, a bare word suits name and value, and a number suits value
    // alone.
    bool take(text_kind kind, std::string &text) {
        int id = next();
        text = tvk_current_token(*lex_).lexeme;
        return id == LEX_STRING || (id == LEX_NAME && kind != text_only)
               || (id == LEX_NUMBER && kind == value);
    }
    // The result is false in all cases, so that callers can log and give up in one return.
    bool unexpected(const char *where) {
        LogPrint(1, "%s line %d unexpected token %d\n", where, line(), tvk_current_token(*lex_).id);
        return false;
    }
    // An unknown setting is logged but is no error: one rule file can serve sets that lack some of
    // its settings.
    skv_par_entry_t *find(const std::string &setting, const char *where, const char *what = "setting1") {
        skv_par_entry_t *entry = skv_par_get_entry(&set_, setting);
        if (!entry)
            LogPrint(1, "%s: INFO line %d unknown %s %s\n", where, line(), what, setting.c_str());
        return entry;
    }

    // False ends the whole compile. The operands are read in full before the set is asked for the
    // setting, so an unknown name cannot leave half a statement behind.
    bool statement(int id) {
        std::string setting, second, third;
        switch (id) {
        case KW_VERSION:
            // Accepts version 1 alone. A file without a version statement passes, as nothing asks
            // for one.
            if (next() == LEX_NUMBER && ktl::read_c_int(tvk_current_token(*lex_).lexeme) == 1)
                return true;
            LogPrint(1, "skv_par_check_parse_main: ERROR: wrong version -> exit\n");
            return false;
        case KW_IF:
            return if_statement();
        case KW_SAVE_PAR:
            // The form is a setting, ':', a value and a string, as in: save_par mode:x
            // "speed:3+gain:7". The string is what comes back when the setting takes that value
            // again.
            if (!take(name, setting))
                return unexpected("get_set_par: ERROR:(1) ");
            if (next() != ':')
                return unexpected("get_set_par: ERROR:(2)");
            if (!take(value, second))
                return unexpected("get_set_par: ERROR:(3)");
            if (!take(text_only, third))
                return unexpected("save_par: ERROR:(1) ");
            if (skv_par_entry_t *entry = find(setting, "save_par", "setting"))
                skv_par_entry_put_saved_par(entry, second, third);
            return true;
        case KW_SAVE_LIST:
            if (!take(name, setting) || !take(text_only, second))
                return unexpected("save_list: ERROR:(1) ");
            skv_par_set_set_list(&set_, setting, second);
            return true;
        case KW_AVAIL_REMOVE:
            if (!take(name, setting))
                return unexpected("available: ERROR:(1) ");
            if (!take(name, second))
                return unexpected("available: ERROR:(2) ");
            // The first name is the condition and the second the victim: the second setting goes
            // when the set has the first.
            if (find(setting, "available"))
                skv_par_list_remove_setting(&set_, second);
            return true;
        case KW_REMOVE_SETTING:
            if (!take(name, setting))
                return unexpected("remove_setting: ERROR:(1) ");
            // Takes effect while the file is read, so rules further down that look for this
            // setting log it as unknown.
            if (find(setting, "remove_setting"))
                skv_par_list_remove_setting(&set_, setting);
            return true;
        case KW_REMOVE_ENUM:
        case KW_REMOVE_ENUMS_EXCEPT:
            if (!take(name, setting))
                return unexpected("remove_enum: ERROR:(1) ");
            if (!take(name, second))
                return unexpected("remove_enum: ERROR:(2) ");
            if (skv_par_entry_t *entry = find(setting, "remove_enum")) {
                if (id == KW_REMOVE_ENUM)
                    skv_par_entry_remove_enum(entry, second);
                else
                    skv_par_entry_remove_enums_except(entry, second);
            }
            return true;
        case KW_PARAMETER_CHECK:
            // 0 means not seen yet. The two instructions added below keep a real start from being
            // 0: with the marker as first statement they take 0 and 1, and the section starts at
            // 2. A second marker is ignored.
            if (program_.start[SKV_PAR_CHECK_PARAMETER_CHECK]) {
                LogPrint(1, "skv_par_check_parse_main: WARNING state\n");
                return true;
            }
            // Closes the section before, which would otherwise run on into the parameter check.
            add(skv_par_instr::halt);
            add(skv_par_instr::parameter_check);
            program_.start[SKV_PAR_CHECK_PARAMETER_CHECK] = count();
            return true;
        // Accepted without effect; what follows is compiled where the program stands.
        case KW_INIT_PARAMETER_CHECK:
            return true;
        default:
            return unexpected("skv_par_check_parse_main: ERROR:");
        }
    }

    // After "if". Jumps lead to the instruction behind what they skip.
    bool if_statement() {
        // The parser calls itself for nested conditions and blocks, so this count limits how much
        // stack a file can use.
        if (++nesting_ > deepest_nesting)
            return too_deep();
        // For if (a == x) { show b } else { hide b } the code is 0 nop, 1 push a, 2 push x, 3 et,
        // 4 jmp_false, 5 show, 6 jmp, 7 hide. The jmp_false gets 7, the start of the else block;
        // the jmp and this nop get 8, the index behind it all.
        int begin = add(skv_par_instr::nop);
        if (!condition())
            return false;
        int unless = add(skv_par_instr::jmp_false);
        if (!block())
            return false;
        if (ahead() == KW_ELSE) {
            next();
            // Added before the target of jmp_false is taken, so that a false condition lands
            // behind this jump and in the else block.
            int over = add(skv_par_instr::jmp);
            program_.prg[std::size_t(unless)].i_val = count();
            if (!block())
                return false;
            program_.prg[std::size_t(over)].i_val = count();
        } else {
            program_.prg[std::size_t(unless)].i_val = count();
        }
        // Lets a reader of the program find the end of the whole statement from its first
        // instruction.
        program_.prg[std::size_t(begin)].i_val = count();
        // Error returns leave the count raised, which does no harm because they end the compile.
        nesting_--;
        return true;
    }

    // Ends at "}", or before the first word that is no action.
    bool block() {
        // Braces are required, even around a single action.
        if (next() != '{') {
            LogPrint(1, "parse_if: ERROR line %d expected G_OPEN\n", line());
            return false;
        }
        for (;;) {
            int id = ahead();
            if (id == '}') {
                next();
                return true;
            }
            if (id == LEX_EOF) {
                LogPrint(1, "parse_action_list: ERROR: line %d EOF found\n", line());
                return false;
            }
            if (id == KW_IF) {
                next();
                if (!if_statement())
                    return false;
                continue;
            }
            const auto *action = std::ranges::find(actions, id, &action_t::keyword);
            // The word is still unread at this point, so the caller gets to see it.
            if (action == std::end(actions))
                return true;
            next();
            if (!operands(*action))
                return true;
        }
    }

    // The texts are known like this, blanks and all.
    bool operand_error(const char *where, const char *end = "  EOF", const char *other = " unexpected") {
        if (int id = tvk_current_token(*lex_).id; id == LEX_EOF)
            LogPrint(1, "%s: ERROR: line %d%s found\n", where, line(), end);
        else
            LogPrint(1, "%s: ERROR: line %d%s token (%d)\n", where, line(), other, id);
        return false;
    }

    bool operands(const action_t &action) {
        std::string setting, par;
        switch (action.operands) {
        case action_t::setting:
            if (!take(name, setting))
                return operand_error("parse_set", " EOF");
            add(action.instr, setting);
            return true;
        case action_t::setting_value:
            if (!take(name, setting) || !take(value, par))
                return operand_error("parse_set_par");
            // Looks in all modes, not just the active ones. The message is a hint for the author
            // of the rules; the instruction is added either way and carries the name.
            if (!skv_par_get_entry_ext(&set_, setting, SKV_PAR_ALL_MODES))
                LogPrint(1, "parse_set_par: INFO: line %d setting >%s< not found\n", line(), setting.c_str());
            add(action.instr, setting, par);
            return true;
        case action_t::setting_type: {
            if (!take(name, setting))
                return operand_error("parse_active", "  EOF", "  unexpected");
            int type = next();
            if (type != KW_ENUM && type != KW_RANGE)
                return operand_error("parse_active", "  EOF", " nexpected");
            // i_val holds the SKV_PAR_ type itself, 2 for enum or 1 for range.
            add(action.instr, setting, {}, type == KW_ENUM ? SKV_PAR_ENUM : SKV_PAR_RANGE);
            return true;
        }
        case action_t::settings:
            for (;;) {
                if (!take(name, setting))
                    return operand_error("parse_set", " EOF");
                // Makes one instruction a name: "refresh a, b" gives two. A comma with no name
                // behind it is an error, while the names before it are in the program already.
                add(action.instr, setting);
                if (ahead() != ',')
                    return true;
                next();
            }
        }
        return false;
    }

    // "&&" and "||" take all that follows as their right side.
    bool condition() {
        // Shares its count with if_statement(), so parentheses, chained operators and nested
        // blocks add up to one limit.
        if (++nesting_ > deepest_nesting)
            return too_deep();
        if (!comparison())
            return false;
        // a == 1 && b == 2 || c == 3 means a == 1 && (b == 2 || c == 3): the call for the right
        // side of "&&" takes the "||" too, and the code ends in oror, andand. Parentheses around
        // the first two comparisons give the other grouping.
        for (auto [id, instr] : {std::pair(LEX_AND, skv_par_instr::andand), {LEX_OR, skv_par_instr::oror}}) {
            while (ahead() == id) {
                next();
                if (!condition())
                    return false;
                // Follows the code of both sides, so the right side is worked out whatever the
                // left one gave.
                add(instr);
            }
        }
        nesting_--;
        return true;
    }

    bool comparison() {
        if (ahead() == '(') {
            next();
            if (!condition())
                return false;
            if (int id = next(); id != ')') {
                LogPrint(1, "parse_factor: ERROR line %d expected CLOSE id %d\n", line(), id);
                return false;
            }
        } else if (!operand(false)) {
            return false;
        }
        // A setting or group may stand alone, and then no compare is added. Chains work from the
        // left: a == x != y gives push a, push x, et, push y, ne.
        while (ahead() == LEX_EQ || ahead() == LEX_NE) {
            skv_par_instr compare = next() == LEX_EQ ? skv_par_instr::et : skv_par_instr::ne;
            if (!operand(true))
                return false;
            add(compare);
        }
        return true;
    }

    // A setting on the left of a comparison, a literal on its right. A keyword is neither and pushes nothing.
    bool operand(bool literal) {
        // Looks before it reads, so that a sign which is no operand stays for the caller.
        int id = ahead();
        if (id == LEX_EOF) {
            LogPrint(1, "parse_factor: ERROR: line %d EOF found\n", line());
            LogPrint(1, "parse_equality: ERROR: line %d EOF found exit\n", line());
            LogPrint(1, "parse_and: ERROR: line %d EOF found exit\n", line());
            return false;
        }
        if (literal && id == '(') {
            LogPrint(1, "parse_factor: ERROR: line %d expected parameter\n", line());
            return false;
        }
        bool text = id == LEX_NAME || id == LEX_STRING || id == LEX_NUMBER;
        // Leaves signs such as ')' where they are; comparison() or block() then decides whether
        // they fit.
        if (!text && id < KW_DISABLE)
            return true;
        next();
        if (text) {
            const std::string &word = tvk_current_token(*lex_).lexeme;
            // The field that is filled tells the two sides apart: a setting's name goes into the
            // first, a literal into the second. Numbers stay text, so 5 is kept as "5".
            add(skv_par_instr::push, literal ? "" : word, literal ? word : "");
        }
        return true;
    }

    bool too_deep() {
        LogPrint(1, "skv_par_check_parse_main: ERROR: line %d nested too deeply\n", line());
        return false;
    }

    // The caller's set, changed while compiling; it has to outlive the compiler.
    skv_par_t &set_;
    std::unique_ptr<tvk_lex_t> lex_;
    skv_par_check_t program_;
    int nesting_ = 0;
};

// Tries the set's own file, then the one in its home directory, then a path relative to the
// working directory. A file that cannot be opened leads on to the next place, and null comes back
// when the last one fails too.
std::shared_ptr<tvk_lex_buf_t> open_rule_file(const skv_par_t &set) {
    if (set.par_check_file) {
        LogPrint(1, "skv_par_check_parse_main: read par check file (NEW) >%s<\n",
                 set.par_check_file->c_str());
        if (auto file = tvk_lex_buf_file_new(set.par_check_file))
            return file;
    }
    if (set.home) {
        LogPrint(1, "skv_par_check_parse_main: read par check file old method\n");
        if (auto file = tvk_lex_buf_file_new(gen_path({set.home, "default.par-check"})))
            return file;
    }
    LogPrint(1, "skv_par_check_parse_main: read par check fall back\n");
    return tvk_lex_buf_file_new("../skv/default.par-check");
}

} // namespace

int skv_par_check_parse_main(skv_par_t *set) {
    if (!set)
        return SKV_PAR_ERR_NULL;
    // Dropped first, so that a failure below leaves the set without rules and not with those of an
    // earlier file.
    set->par_check = nullptr;
    std::shared_ptr<tvk_lex_buf_t> file = open_rule_file(*set);
    if (!file) {
        LogPrint(1, "skv_par_check_parse_main: WARNING(4) no lex_buf\n");
        return SKV_PAR_ERR_NO_RULES;
    }
    // Statements applied before an error stay applied, as the compiler works on the set itself and
    // not on a copy.
    set->par_check = compiler(*set, std::move(file)).compile();
    if (!set->par_check)
        return 1;
    if (__dbg_printf_on__) {
        const skv_par_check_t &program = *set->par_check;
        dbg_printf("Prg init  %d\nPrg check %d\n", program.start[SKV_PAR_CHECK_INIT],
                   program.start[SKV_PAR_CHECK_PARAMETER_CHECK]);
        for (int pc = 0; pc < int(program.prg.size()); pc++)
            dbg_printf("%s\n", skv_par_check_print_entry(program, pc, set).c_str());
    }
    // The result of the first section becomes the result of the call, while the compiled program
    // stays in the set for later checks.
    return skv_par_check_exec(set, SKV_PAR_CHECK_INIT);
}
