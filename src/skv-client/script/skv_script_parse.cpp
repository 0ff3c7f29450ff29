#include "skv-client/script/skv_script.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/tvk_lex.h"

#include <algorithm>

namespace {

struct statement_t {
    tvk_lex_t &lex; // behind the keyword
    skv_script_t &script;
    skv_script_cmd_t &cmd;
};

// --- Arguments. False is a syntax error -------------------------------------------------------------------

bool is_text(const tvk_token_t &token);
int command_of(const tvk_token_t &token);

bool none(statement_t &) {
    return true;
}

// What is no text is lost, with the statement that it may have begun.
bool any(statement_t &st) {
    if (const tvk_token_t &token = tvk_next_token(st.lex); is_text(token))
        st.cmd.text = token.lexeme;
    return true;
}

bool address(statement_t &st) {
    const tvk_token_t &token = tvk_next_token(st.lex);
    if (is_text(token) || token.id == LEX_FLOAT)
        st.cmd.text = token.lexeme;
    return true;
}

bool text(statement_t &st) {
    const tvk_token_t &token = tvk_next_token(st.lex);
    st.cmd.text = token.lexeme;
    return is_text(token);
}

bool two_texts(statement_t &st) {
    if (!text(st))
        return false;
    const tvk_token_t &token = tvk_next_token(st.lex);
    st.cmd.text2 = token.lexeme;
    return is_text(token);
}

bool file_name(statement_t &st) {
    const tvk_token_t &token = tvk_token_look_ahead(st.lex);
    // A word on the next line is something recorded that is no statement, like "get_ext_all".
    if (!is_text(token) || (token.id == LEX_NAME && token.line != st.cmd.line))
        return true;
    st.cmd.cmd = st.cmd.cmd == SKV_CMD_IMAGE ? SKV_CMD_IMAGE_SAVE_AS : SKV_CMD_PREVIEW_SAVE_AS;
    return text(st);
}

// Recorded scripts have no arguments here: the next line is a statement.
bool rest_of_line(statement_t &st) {
    return tvk_token_look_ahead(st.lex).line != st.cmd.line || any(st);
}

bool settings(statement_t &st) {
    const tvk_token_t &token = tvk_token_look_ahead(st.lex);
    if (token.id == LEX_NAME && token.lexeme == "all" && token.line == st.cmd.line) {
        tvk_next_token(st.lex);
        st.cmd.cmd = SKV_CMD_GET_ALL;
    }
    return rest_of_line(st);
}

bool number(statement_t &st) {
    const tvk_token_t &token = tvk_next_token(st.lex);
    const auto value = token.id == LEX_DECIMAL ? ktl::parse_int<int>(token.lexeme) : std::nullopt;
    st.cmd.arg = value.value_or(0);
    return value.has_value();
}

bool rounds(statement_t &st) {
    if (!number(st))
        return false;
    st.script.loops = st.cmd.arg;
    return true;
}

bool trace_level(statement_t &st) {
    st.cmd.arg = 1;
    const bool valid = tvk_token_look_ahead(st.lex).id != LEX_DECIMAL || number(st);
    st.script.verbose = st.cmd.arg;
    return valid;
}

bool word(statement_t &st) {
    const tvk_token_t &token = tvk_next_token(st.lex);
    st.cmd.arg = command_of(token);
    return token.id != LEX_EOF;
}

bool maybe_document(statement_t &st) {
    return command_of(tvk_token_look_ahead(st.lex)) != SKV_CMD_DOCUMENT || word(st);
}

// --- The language -----------------------------------------------------------------------------------------

struct keyword_t {
    const char *word;
    int cmd = 0;
    bool (*arguments)(statement_t &st) = nullptr; // null: the word begins no statement
    const char *error = nullptr;
};
constexpr keyword_t keywords[] = {
    {"host", SKV_CMD_HOST, address},
    {"proxy", SKV_CMD_PROXY, any},
    {"loops", SKV_CMD_NOP, rounds, "LOOPS iERROR: expected integer"},
    {"open", SKV_CMD_OPEN, none},
    {"close", SKV_CMD_CLOSE, none},
    {"scan", SKV_CMD_SCAN, none},
    {"preview", SKV_CMD_PREVIEW, file_name},
    {"preview_save_as", SKV_CMD_PREVIEW_SAVE_AS, text, "PREVIEW_SAVE_AS ERROR expected \"file name\""},
    {"image", SKV_CMD_IMAGE, file_name},
    {"image_save_as", SKV_CMD_IMAGE_SAVE_AS, text, "IMAGE_SAVE_AS ERROR expected \"file name\""},
    {"get", SKV_CMD_GET, settings},
    {"get_all", SKV_CMD_GET_ALL, rest_of_line},
    {"get_all_ext", SKV_CMD_GET_ALL_EXT, rest_of_line},
    {"get_str_image_all", SKV_CMD_GET_STR_IMAGE_ALL, rest_of_line},
    {"get_str_debug_all", SKV_CMD_GET_STR_DEBUG_ALL, rest_of_line},
    {"get_str_all", SKV_CMD_GET_STR_ALL, rest_of_line},
    {"get_image_all", SKV_CMD_GET_IMAGE_ALL, rest_of_line},
    {"get_debug_all", SKV_CMD_GET_DEBUG_ALL, rest_of_line},
    {"set", SKV_CMD_SET, text, "SET ERROR: expected \"Setting string\""},
    {"set_single", SKV_CMD_SET_SINGLE, text, "SET_SINGLE ERROR: expected \"Setting string\""},
    {"front", SKV_CMD_FRONT, none},
    {"back", SKV_CMD_BACK, none},
    {"info", SKV_CMD_INFO, maybe_document},
    {"document", SKV_CMD_DOCUMENT, none},
    {"movedoc", SKV_CMD_MOVEDOC, word},
    {"check", SKV_CMD_CHECK, word},
    {"wait", SKV_CMD_WAIT, number, "WAIT ERROR: expected integer"},
    {"exit", SKV_CMD_EXIT, none},
    {"session_id", SKV_CMD_SESSION_ID, text},
    {"events", SKV_CMD_EVENTS, none},
    {"sendcmd", SKV_CMD_SENDCMD, text},
    {"shutdown", SKV_CMD_SHUTDOWN, none},
    {"path", SKV_CMD_PATH, any},
    {"ioshow", SKV_CMD_IOSHOW, text},
    {"chopt", SKV_CMD_CHOPT_RAW, two_texts},
    {"chopt_raw", SKV_CMD_CHOPT_RAW, two_texts},
    {"srv_chopt", SKV_CMD_SRV_CHOPT_RAW, two_texts},
    {"srv_chopt_raw", SKV_CMD_SRV_CHOPT_RAW, two_texts},
    {"get_content", SKV_CMD_GET_CONTENT, text},
    {"reboot", SKV_CMD_REBOOT, none},
    {"verbose", SKV_CMD_VERBOSE, trace_level},
    // Arguments, and the generator's mark.
    {"rewind", SKV_CMD_REWIND},
    {"eject", SKV_CMD_EJECT},
    {"all"},
    {"str"},
    {"cmd_repeated"},
};

const keyword_t *find_keyword(const tvk_token_t &token) {
    const auto *found = std::ranges::find(keywords, token.lexeme, &keyword_t::word);
    return token.id == LEX_NAME && found != std::end(keywords) ? found : nullptr;
}

bool is_text(const tvk_token_t &token) {
    return token.id == LEX_STRING || (token.id == LEX_NAME && !find_keyword(token));
}

int command_of(const tvk_token_t &token) {
    const keyword_t *keyword = find_keyword(token);
    return keyword ? keyword->cmd : 0;
}

std::unique_ptr<skv_script_t> load(const char *caller, cstr host, cstr proxy,
                                   std::shared_ptr<tvk_lex_buf_t> buf) {
    if (!buf) {
        LogPrint(1, "%s: lex_buf_new: ERROR not enough memory\n", caller);
        return nullptr;
    }
    auto script = skv_script_new(host, proxy);
    return skv_script_parse(*script, std::move(buf)) == 0 ? std::move(script) : nullptr;
}

} // namespace

std::unique_ptr<skv_script_t> skv_script_new(cstr host, cstr proxy) {
    auto script = std::make_unique<skv_script_t>();
    script->host = host.not_empty();
    script->proxy = proxy.not_empty();
    script->skv = skv_new_req();
    return script;
}

std::unique_ptr<skv_script_t> skv_script_file(cstr host, cstr proxy, cstr file) {
    return file.none() ? nullptr : load("skv_script_file", host, proxy, tvk_lex_buf_file_new(file));
}

std::unique_ptr<skv_script_t> skv_script_mem(cstr host, cstr proxy, std::string_view text) {
    return load("skv_script_mem", host, proxy, tvk_lex_buf_mem_new(text));
}

int skv_script_parse(skv_script_t &script, std::shared_ptr<tvk_lex_buf_t> buf) {
    const auto lex = tvk_lex_new(nullptr, LEX_ESCAPES | LEX_SKIP_LF | LEX_LINE_MARKERS);
    tvk_lex_set_buf(*lex, buf);
    script.list.clear();
    for (;;) {
        const tvk_token_t &token = tvk_next_token(*lex);
        if (token.id == LEX_EOF) {
            script.list.push_back({.cmd = SKV_CMD_HALT, .line = token.line});
            return buf->read_failed();
        }
        const keyword_t *keyword = find_keyword(token);
        if (!keyword || !keyword->arguments) {
            dbg_printf("skv parse: unknown command %d >%s<\n", token.id, token.lexeme.c_str());
            continue;
        }
        skv_script_cmd_t cmd{.cmd = keyword->cmd, .line = token.line};
        statement_t statement{*lex, script, cmd};
        if (!keyword->arguments(statement)) {
            if (keyword->error)
                dbg_printf("skv parse: %s\n", keyword->error);
            return 1;
        }
        script.list.push_back(std::move(cmd));
    }
}
