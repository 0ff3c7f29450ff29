#include "finalize/command_file.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "finalize/status.h"

#include <algorithm>

namespace ktl::finalize {

namespace {

const tvk_keytab_t keywords = {
    {"head", KEY_HEAD},
    {"images", KEY_IMAGES},
    {"job_name", KEY_JOB_NAME},
    {"batch_file", KEY_BATCH_FILE},
    {"top_dir", KEY_TOP_DIR},
    {"capture_path", KEY_CAPTURE_PATH},
    {"image_path", KEY_IMAGE_PATH},
    {"index_file", KEY_INDEX_FILE},
    {"text_path", KEY_TEXT_PATH},
    {"tmp_dir", KEY_TMP_DIR},
    {"ktl_tmp_dir", KEY_KTL_TMP_DIR},
    {"multi_page_status_file", KEY_MULTI_PAGE_STATUS_FILE},
    {"move_image", KEY_MOVE_IMAGE},
    {"move", KEY_MOVE},
    {"copy", KEY_COPY},
    {"copy_dir", KEY_COPY_DIR},
    {"move_file", KEY_MOVE_FILE},
    {"move_file_dst", KEY_MOVE_FILE_DST},
    {"copy_image", KEY_COPY_IMAGE},
    {"position", KEY_POSITION},
    {"finalize_batch", KEY_FINALIZE_BATCH},
    {"finalize_batch_cmd", KEY_FINALIZE_BATCH_CMD},
    {"create_dir", KEY_CREATE_DIR},
    {"finalize_job_file_version", KEY_FINALIZE_JOB_FILE_VERSION},
    {"delete_dir", KEY_DELETE_DIR},
    {"delete_empty_dir", KEY_DELETE_EMPTY_DIR},
    {"move_dst_dir", KEY_MOVE_DST_DIR},
    {"delete_dst_dir", KEY_DELETE_DST_DIR},
    {"delete_list", KEY_DELETE_LIST},
    {"delete_file", KEY_DELETE_FILE},
    {"abort_lock", KEY_ABORT_LOCK},
    {"start", KEY_START},
    {"move_log_files", KEY_MOVE_LOG_FILES},
    {"move_log_files_tmp", KEY_MOVE_LOG_FILES_TMP},
    {"text_file", KEY_TEXT_FILE},
    {"finish", KEY_FINISH},
    {"call", KEY_CALL},
    {"callpf", KEY_CALLPF},
    {"callext", KEY_CALLEXT},
    {"info", KEY_INFO},
    {"delete_only", KEY_DELETE_ONLY},
    {"deleted", KEY_DELETED},
    {"finalized_deleted", KEY_FINALIZED_DELETED},
    {"active_finalize_programs", KEY_ACTIVE_FINALIZE_PROGRAMS},
    {"utf8", KEY_UTF8},
    {"unicode", KEY_UNICODE},
    {"echo", KEY_ECHO},
    {"append", KEY_APPEND},
    {"overwrite", KEY_OVERWRITE},
    {"withext", KEY_WITHEXT},
    {"encoding", KEY_ENCODING},
    {"retvalok", KEY_RETVALOK},
    {"dstfile", KEY_DSTFILE},
    {"tmpfile", KEY_TMPFILE},
    {"srcfile", KEY_SRCFILE},
    {"prg", KEY_PRG},
    {"parameter", KEY_PARAMETER},
    {"parfile", KEY_PARFILE},
    {"parfilecontent", KEY_PARFILECONTENT},
    {"logfile", KEY_LOGFILE},
    {"testregex", KEY_TESTREGEX},
    {"testfile", KEY_TESTFILE},
    {"statuscheck", KEY_STATUSCHECK},
    {"statusfile", KEY_STATUSFILE},
    {"srcid", KEY_SRCID},
    {"null", KEY_NULL},
    {"single", KEY_SINGLE},
    {"multi", KEY_MULTI},
    {"retry", KEY_RETRY},
    {"log", KEY_LOG},
    {"yes", KEY_YES},
    {"no", KEY_NO},
    {"eof", KEY_EOF},
};

// An operand, by the two numbers in the line that is logged when it is missing.
struct operand {
    const char *error;
    int text_number; // 0: the operand is a number
};

const struct head_entry {
    int id;
    operand expected;
    std::optional<std::string> head_t::*field;
} head_entries[] = {
    {KEY_JOB_NAME, {"53", 31}, &head_t::job_name},
    {KEY_CAPTURE_PATH, {"56", 32}, &head_t::capture_path},
    {KEY_IMAGE_PATH, {"57", 33}, &head_t::image_path},
    {KEY_TEXT_PATH, {"58", 34}, &head_t::text_path},
    {KEY_INDEX_FILE, {"59", 35}, &head_t::index_file},
    {KEY_TMP_DIR, {"60", 36}, &head_t::tmp_dir},
    {KEY_KTL_TMP_DIR, {"61", 37}, &head_t::ktl_tmp_dir},
    {KEY_BATCH_FILE, {"62", 38}, &head_t::batch_file},
    {KEY_MULTI_PAGE_STATUS_FILE, {"63", 39}, &head_t::status_file},
};

// The statements that are a keyword and fixed operands.
const struct plain_statement {
    int id;
    std::vector<operand> operands;
} plain_statements[] = {
    {KEY_MOVE_IMAGE, {{"13", 1}, {"14", 2}, {"15", 0}}},
    {KEY_MOVE_FILE, {{"16", 3}, {"17", 4}}},
    {KEY_MOVE_FILE_DST, {{"18", 5}, {"19", 6}}},
    {KEY_COPY, {{"20", 7}, {"21", 8}}},
    {KEY_COPY_DIR, {{"22", 9}, {"23", 10}}},
    {KEY_MOVE, {{"24", 11}, {"25", 12}}},
    {KEY_COPY_IMAGE, {{"26", 13}, {"27", 14}, {"28", 0}}},
    {KEY_FINALIZE_BATCH, {{"29", 15}, {"30", 16}, {"31", 0}}},
    {KEY_FINALIZE_BATCH_CMD, {{"32", 17}, {"33", 18}, {"34", 0}}},
    {KEY_CREATE_DIR, {{"35", 19}}},
    {KEY_DELETE_DIR, {{"36", 20}}},
    {KEY_DELETE_EMPTY_DIR, {{"36.1", 20}}},
    {KEY_DELETE_DST_DIR, {{"37", 21}}},
    {KEY_DELETE_LIST, {{"38", 22}}},
    {KEY_DELETE_FILE, {{"39", 23}}},
    {KEY_START, {{"42", 26}}},
    {KEY_FINISH, {{"43", 27}}},
    {KEY_INFO, {{"50", 30}}},
    {KEY_SRCID, {{"56", 32}}},
    {KEY_ABORT_LOCK},
    {KEY_SINGLE},
    {KEY_MULTI},
    {KEY_MOVE_LOG_FILES},
    {KEY_MOVE_LOG_FILES_TMP},
    {KEY_DELETED},
    {KEY_FINALIZED_DELETED},
    {KEY_EOF},
};

constexpr struct number_parameter {
    int id;
    int callpar_t::*field;
} number_parameters[] = {
    {KEY_RETVALOK, &callpar_t::retvalok}, {KEY_RETRY, &callpar_t::retry}, {KEY_LOG, &callpar_t::log}};

constexpr struct text_parameter {
    int id;
    const char *name;
    std::string callpar_t::*field;
    bool joins = false; // given again, it grows
} text_parameters[] = {
    {KEY_PRG, "prg", &callpar_t::prg},
    {KEY_PARAMETER, "parameter", &callpar_t::parameter, true},
    {KEY_DSTFILE, "dstfile", &callpar_t::dstfile},
    {KEY_TMPFILE, "tmpfile", &callpar_t::tmpfile},
    {KEY_SRCFILE, "srcfile", &callpar_t::srcfile},
    {KEY_WITHEXT, "withext", &callpar_t::withext},
    {KEY_PARFILE, "parfile", &callpar_t::parfile},
    {KEY_PARFILECONTENT, "parfilecontent", &callpar_t::parfilecontent, true},
    {KEY_LOGFILE, "logfile", &callpar_t::logfile},
    {KEY_STATUSFILE, "statusfile", &callpar_t::statusfile},
    {KEY_TESTREGEX, "testregex", &callpar_t::testregex},
    {KEY_TESTFILE, "testfile", &callpar_t::testfile},
};

template <class Row, std::size_t size>
const Row *row_of(const Row (&table)[size], int id) {
    const Row *row = std::ranges::find(table, id, &Row::id);
    return row == std::end(table) ? nullptr : row;
}

void log_parameters(const job_log &log, const callpar_t &call) {
    log.line("callext: retvalok        %d", call.retvalok);
    log.line("callext: retry           %d", call.retry);
    log.line("callext: status_check    %d", call.status_check);
    log.line("callext: encoding        %d", call.encoding);
    for (const text_parameter &parameter : text_parameters)
        if (!(call.*parameter.field).empty())
            log.line("callext: %-14s >%s<", parameter.name, (call.*parameter.field).c_str());
}

} // namespace

std::string command_file_path(cstr capture_path) {
    return gen_path({capture_path, "finalize.job"});
}

std::string position_file_path(cstr capture_path) {
    return command_file_path(capture_path) + ".pos";
}

std::string append_note_path(cstr capture_path) {
    return position_file_path(capture_path) + "-append";
}

bool remove_position_files(cstr capture_path) {
    return tvk_unlink(position_file_path(capture_path)) == 0
           && tvk_unlink(append_note_path(capture_path)) == 0;
}

std::string statement_line(const char *keyword, std::initializer_list<cstr> texts) {
    std::string line = keyword;
    for (cstr text : texts)
        line.append(" \"").append(lex_esc_str(text)).append("\"");
    return line + '\n';
}

command_reader::command_reader(cstr path, const job_log &log)
    : log_(log), lex_(tvk_lex_new(&keywords, LEX_ESCAPES | LEX_SKIP_LF)) {
    const std::optional<std::string> text = tvk_read_file_to_mem(path);
    if (!text && tvk_exists(path))
        log_.fail(FINALIZE_ERR_READ, "ERROR: read finalize.job >%s<", path.c_str());
    if (!text)
        log_.fail(FINALIZE_ERR_NO_CMD_FILE, "ERROR(6): no finalize.job file >%s<", path.c_str());
    tvk_lex_set_buf(*lex_, tvk_lex_buf_mem_new(*text));
    log_.line("parse finalize job >%s<", path.c_str());
}

bool command_reader::accept(int id) {
    if (tvk_token_look_ahead(*lex_).id != id)
        return false;
    tvk_next_token(*lex_);
    return true;
}

void command_reader::skip_to(int id, int skipped_error, int missing_error) {
    while (!accept(id)) {
        const tvk_token_t &token = tvk_next_token(*lex_);
        if (token.id == LEX_EOF || token.id == KEY_EOF)
            log_.fail(FINALIZE_ERR_PARSE, "ERROR(%d): line %d expected head", missing_error, token.line);
        log_.line("ERROR(%d): line %d unexpected token %d", skipped_error, token.line, token.id);
    }
}

int command_reader::expect_number(const char *error) {
    if (std::optional<unsigned> number = lex_get_int(*lex_))
        return int(*number);
    log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected int", error, line());
}

std::string command_reader::expect_text(const char *error, int text_number) {
    if (std::optional<std::string> text = lex_get_str(*lex_))
        return std::move(*text);
    if (text_number)
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected string(%02d)", error, line(), text_number);
    log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected string", error, line());
}

head_t command_reader::read_head() {
    skip_to(KEY_FINALIZE_JOB_FILE_VERSION, 9, 7);
    if (expect_number("8") != 1)
        log_.fail(FINALIZE_ERR_VERSION, "ERROR(10): Version doesn't match");
    skip_to(KEY_HEAD, 12, 11);
    if (!accept('{'))
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(52): line %d expected '{'", line());

    head_t head;
    while (!accept('}')) {
        const tvk_token_t &token = tvk_next_token(*lex_);
        if (const head_entry *entry = row_of(head_entries, token.id))
            head.*entry->field = expect_text(entry->expected.error, entry->expected.text_number);
        else if (token.id == KEY_IMAGES)
            head.images = expect_number("55");
        else if (token.id == KEY_ACTIVE_FINALIZE_PROGRAMS)
            expect_number("54");
        else if (token.id != KEY_DELETE_ONLY)
            log_.fail(FINALIZE_ERR_PARSE, "ERROR(65): line %d unexpected token %d", token.line, token.id);
    }
    if (cstr(head.capture_path).empty() || cstr(head.image_path).empty())
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(64): line %d error in head", tvk_current_token(*lex_).line);
    return head;
}

statement_t command_reader::next() {
    for (;;) {
        const tvk_token_t token = tvk_next_token(*lex_);
        statement_t statement{.id = token.id == LEX_EOF ? KEY_EOF : token.id, .position = int(token.pos)};
        bool known = read_operands(statement);
        if (token.id == KEY_EOF)
            log_.line("Finalize EOF");
        if (known)
            return statement;
        if (token.id >= ' ' && token.id <= '~')
            log_.line("ERROR(51.1): line %d unexpected token %d %c", token.line, token.id, token.id);
        else
            log_.line("ERROR(51.2): line %d unexpected token %d", token.line, token.id);
    }
}

// False when the keyword starts no statement.
bool command_reader::read_operands(statement_t &statement) {
    if (const plain_statement *plain = row_of(plain_statements, statement.id)) {
        for (auto [error, text_number] : plain->operands)
            if (text_number)
                statement.texts.push_back(expect_text(error, text_number));
            else
                statement.number = expect_number(error);
        return true;
    }
    switch (statement.id) {
    case KEY_POSITION:
        statement.number = int(lex_get_int(*lex_).value_or(-1));
        return true;
    case KEY_TEXT_FILE:
        statement.texts.push_back(expect_text("40", 24));
        statement.texts.push_back(expect_text("41", 25));
        statement.texts[1] += lex_get_concat_str(*lex_).value_or("");
        return true;
    case KEY_ECHO:
        statement.append = !accept(KEY_OVERWRITE) && accept(KEY_APPEND);
        if (!accept(KEY_UTF8))
            accept(KEY_UNICODE);
        statement.texts.push_back(expect_text("44", 40));
        statement.texts.push_back(expect_text("45", 41));
        return true;
    case KEY_CALL:
    case KEY_CALLPF:
        read_call(statement.call, statement.id == KEY_CALLPF);
        return true;
    case KEY_CALLEXT:
        read_call_parameters(statement.call);
        log_parameters(log_, statement.call);
        return true;
    }
    return false;
}

void command_reader::read_call(callpar_t &call, bool with_parfile) {
    if (!accept(KEY_UNICODE) && accept(KEY_UTF8))
        call.encoding = 1;
    call.retvalok = expect_number("46");
    call.status_check = expect_number("47");
    if (accept(KEY_WITHEXT)) {
        call.srcfile = expect_text("48.1");
        call.withext = expect_text("48.2");
    }
    call.dstfile = expect_text("48.3");
    call.prg = expect_text("49");
    if (with_parfile) {
        call.parfile = expect_text("49.1");
        call.parfilecontent = expect_text("49.2");
    }
}

// A parameter that cannot be read is logged and left as it was.
void command_reader::read_call_parameters(callpar_t &call) {
    for (int id; (id = tvk_next_token(*lex_).id) != ';' && id != KEY_EOF;) {
        if (id == LEX_EOF) {
            log_.line("Finalize file eof");
            return;
        }
        const number_parameter *numeric = row_of(number_parameters, id);
        const text_parameter *textual = row_of(text_parameters, id);
        if (id == KEY_STATUSCHECK) {
            call.status_check = 1;
        } else if (!numeric && !textual && id != KEY_ENCODING) {
            log_.line("ERROR: line %d unexpected token %d in callext", line(), id);
        } else if (!accept('=')) {
            log_.line("ERROR: line %d expected '='", line());
        } else if (id == KEY_ENCODING) {
            call.encoding = tvk_next_token(*lex_).id == KEY_UNICODE ? 2 : 1;
        } else if (std::optional<unsigned> number = numeric ? lex_get_int(*lex_) : std::nullopt) {
            call.*numeric->field = int(*number);
        } else if (std::optional<std::string> text = textual ? lex_get_str(*lex_) : std::nullopt) {
            std::string &value = call.*textual->field;
            if (textual->joins && !value.empty())
                value.append(" ").append(*text);
            else
                value = std::move(*text);
        } else {
            log_.line("ERROR: line %d expected %s", line(), numeric ? "int" : "string");
        }
    }
}

} // namespace ktl::finalize
