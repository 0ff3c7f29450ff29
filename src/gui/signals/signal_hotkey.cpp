#include "gui/signals/signal_hotkey.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lex_text.h"
#include "base/text/min_lex.h"

#include <source_location>

std::atomic<unsigned> signal_hotkey_debug = 0;

namespace {

enum : int { SIGNAL = 20000, REPEAT, UNTIL, PAUSE, TRY, CATCH, CATCH_BREAK };

using instr_list = std::vector<signal_hotkey_instr_t>;

void trace(const char *step, const std::string &text,
           std::source_location at = std::source_location::current()) {
    signal_hotkey_trace(HOTKEY_TRACE_ALL, "INFO: %s:%d %s\n", step, int(at.line()), text.c_str());
}

// The indices of blocks that wait for their end.
class open_blocks {
public:
    bool push(int index) {
        if (indices_.size() == SIGNAL_HOTKEY_STACK) {
            trace("signal_hotkey_push_stack", "ERROR Stack overflow");
            return false;
        }
        indices_.push_back(index);
        return true;
    }

    std::optional<int> pop() {
        if (indices_.empty()) {
            trace("signal_hotkey_pop_stack", "ERROR Stack underflow");
            return std::nullopt;
        }
        int index = indices_.back();
        indices_.pop_back();
        return index;
    }

private:
    std::vector<int> indices_;
};

// One token, and what belongs to it. False when the program is refused.
bool signal_hotkey_parse_stmt(tvk_lex_t &lex, instr_list &list, open_blocks &repeats) {
    const tvk_token_t token = tvk_next_token(lex);
    signal_hotkey_instr_t instr{.list = 1, .signal = token.lexeme};
    switch (token.id) {
    case SIGNAL:
        trace(__func__, "SIGNAL");
        if (tvk_next_token(lex).id != LEX_STRING)
            return true;
        instr.cmd = SIGNAL_HOTKEY_CMD_SIGNAL;
        instr.signal = tvk_current_token(lex).lexeme;
        trace(__func__, "signal name >" + instr.signal + '<');
        if ((instr.msg = ktl::hotkey_lex_word(lex)))
            trace(__func__, "msg >" + *instr.msg + '<');
        break;
    case PAUSE:
        trace(__func__, "PAUSE");
        instr.cmd = SIGNAL_HOTKEY_CMD_PAUSE;
        if ((instr.msg = lex_get_str(lex)))
            trace(__func__, " msg " + *instr.msg);
        break;
    case REPEAT:
        trace(__func__, ktl::format("REPEAT addr=%zu", list.size()));
        instr.cmd = SIGNAL_HOTKEY_CMD_REPEAT;
        if (!repeats.push(int(list.size())))
            return false;
        break;
    case UNTIL:
        instr.cmd = SIGNAL_HOTKEY_CMD_UNTIL;
        instr.addr = repeats.pop().value_or(-1);
        trace(__func__, instr.addr < 0 ? "ERROR -1" : ktl::format("UNTIL addr=%d", instr.addr));
        if (instr.addr < 0)
            return false;
        if (tvk_token_look_ahead(lex).id == LEX_NUMBER) {
            instr.msg = tvk_next_token(lex).lexeme;
            instr.iVal1 = ktl::read_c_int(instr.msg, 10).value_or(0);
            trace(__func__, ktl::format(" loop %d", instr.iVal1));
        }
        break;
    case TRY:
        trace(__func__, "TRY");
        instr.cmd = SIGNAL_HOTKEY_CMD_TRY;
        break;
    case CATCH:
        trace(__func__, "CATCH");
        instr.cmd = SIGNAL_HOTKEY_CMD_CATCH;
        break;
    case CATCH_BREAK:
        trace(__func__, "CATCH_BREAK");
        instr.cmd = SIGNAL_HOTKEY_CMD_CATCH_BREAK;
        break;
    default:
        trace(__func__, token.id == ';' ? " semikolon" : ktl::format("default unknown token %d", token.id));
        return true;
    }
    list.push_back(std::move(instr));
    return true;
}

// Tells every TRY where its CATCH is.
bool signal_hotkey_prepare(instr_list &list) {
    open_blocks tries;
    for (int index = 0; index < int(list.size()); index++) {
        if (list[index].cmd == SIGNAL_HOTKEY_CMD_TRY && !tries.push(index))
            return false;
        if (list[index].cmd == SIGNAL_HOTKEY_CMD_CATCH)
            list[tries.pop().value_or(list.size() - 1)].iVal1 = index;
    }
    trace(__func__, "end");
    return true;
}

std::string describe(const signal_hotkey_instr_t &instr, int index) {
    switch (instr.cmd) {
    case SIGNAL_HOTKEY_CMD_NOP:
        return ktl::format("%4d: NOP", index);
    case SIGNAL_HOTKEY_CMD_SIGNAL:
        return "SIGNAL >" + instr.signal + (instr.msg ? "<>" + *instr.msg : "") + '<';
    case SIGNAL_HOTKEY_CMD_PAUSE:
        return instr.msg ? "PAUSE >" + *instr.msg + '<' : "PAUSE";
    case SIGNAL_HOTKEY_CMD_REPEAT:
        return "REPEAT";
    case SIGNAL_HOTKEY_CMD_UNTIL:
        return ktl::format("UNTIL count=%d jump addr=%d", instr.iVal1, instr.addr);
    case SIGNAL_HOTKEY_CMD_TRY:
        return ktl::format("TRY addr=%d", instr.iVal1);
    case SIGNAL_HOTKEY_CMD_CATCH:
        return "CATCH";
    case SIGNAL_HOTKEY_CMD_CATCH_BREAK:
        return "CATCH_BREAK";
    case SIGNAL_HOTKEY_CMD_EXIT:
        return "EXIT";
    default:
        return ktl::format("DEFAULT cmd = %d", instr.cmd);
    }
}

} // namespace

void signal_hotkey_trace(unsigned mask, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string line = ktl::vformat(format, args);
    va_end(args);
    l_print(line);
    if (signal_hotkey_debug & mask)
        std::fputs(line.c_str(), stdout);
}

std::shared_ptr<signal_hotkey_t> signal_hotkey_new(cstr name) {
    return std::make_shared<signal_hotkey_t>(signal_hotkey_t{.name = name.str()});
}

int signal_hotkey_parse_str(signal_hotkey_t &program, cstr text) {
    static const tvk_keytab_t keywords = {
        {"signal", SIGNAL}, {"repeat", REPEAT},          {"until", UNTIL}, {"pause", PAUSE}, {"try", TRY},
        {"catch", CATCH},   {"catch_break", CATCH_BREAK}};
    program.instr.clear();
    auto lex = ktl::hotkey_lex(text, &keywords);
    instr_list list = {{.cmd = SIGNAL_HOTKEY_CMD_TRY}};
    open_blocks repeats;
    while (tvk_token_look_ahead(*lex).id != LEX_EOF)
        if (!signal_hotkey_parse_stmt(*lex, list, repeats))
            return 1;
    list.push_back({.cmd = SIGNAL_HOTKEY_CMD_CATCH});
    list.push_back({.cmd = SIGNAL_HOTKEY_CMD_EXIT});
    if (!signal_hotkey_prepare(list))
        return 1;
    program.instr = std::move(list);
    return 0;
}

void signal_hotkey_print_cmd(const signal_hotkey_t &program, std::FILE *stream) {
    std::fprintf(stream, "\nPrint hotkey instructions start\nhotkey->free  = 0\nhotkey->count = %zu\n",
                 program.instr.size());
    int index = 0, indent = 2;
    for (const auto &instr : program.instr) {
        if (instr.cmd == SIGNAL_HOTKEY_CMD_UNTIL || instr.cmd == SIGNAL_HOTKEY_CMD_CATCH)
            indent = std::max(indent - 2, 0);
        std::fprintf(stream, "HOTKEY_CMD: %4d:%*s%s\n", index, indent, "", describe(instr, index).c_str());
        if (instr.cmd == SIGNAL_HOTKEY_CMD_REPEAT || instr.cmd == SIGNAL_HOTKEY_CMD_TRY)
            indent += 2;
        index++;
    }
    std::fputs("Print hotkey instructions end\n\n", stream);
    std::fflush(stream);
}

std::unique_ptr<tvk_lex_t> ktl::hotkey_lex(cstr text, const tvk_keytab_t *keywords) {
    auto lex = tvk_lex_new(keywords, LEX_ONE_NUMBER | LEX_SKIP_LF);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(text.view()));
    return lex;
}

std::optional<std::string> ktl::hotkey_lex_word(tvk_lex_t &lex) {
    int id = tvk_token_look_ahead(lex).id;
    return id == LEX_NAME || id == LEX_STRING ? std::optional(tvk_next_token(lex).lexeme) : std::nullopt;
}

std::string ktl::hotkey_string(cstr text) {
    std::string body;
    for (const char *c = text.c_str(); *c; c++)
        body +=
            std::strchr("\"\n\r", *c) || (*c == '\\' && !c[1]) ? format("%%%02X", *c) : std::string(1, *c);
    return '"' + body + '"';
}

std::string ktl::hotkey_unescaped(cstr text) {
    std::string plain = text.str();
    for (const char *code : {"%22", "%0A", "%0D", "%5C"})
        for (std::size_t at; (at = plain.find(code)) != std::string::npos;)
            plain.replace(at, 3, min_lex_convert_percent_to_chars(code));
    return plain;
}

std::string ktl::hotkey_pause_string(cstr text) {
    std::string typed = text.str();
    bool is_string =
        typed.starts_with('"') && typed.find_first_of("\"\n", 1) == typed.size() - 1 && typed.ends_with('"');
    return is_string ? typed : hotkey_string(text);
}
