/*
 * Reads a finalize job, a text of keywords, strings and numbers, as a head and then one statement
 * after another. The constructor loads the file into the lexer; read_head has to run before
 * next(), because both take tokens from the same stream. The tables tie a keyword to its operands
 * or to the member that receives its value, and read_operands deals with the statements that have
 * a form of their own. A missing operand mostly ends the job through log_.fail, whereas unknown
 * tokens between statements and bad parameters of callext are logged and passed over.
 */
#include "finalize/command_file.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "finalize/status.h"

#include <algorithm>

namespace ktl::finalize {

namespace {

const tvk_keytab_t words = keywords;

// An operand, by the two numbers in the line that is logged when it is missing.
struct operand {
    // A text, since some of these have a part after a point, such as "36.1".
    const char *error;
    int text_number; // 0: the operand is a number
};

// The pointer to a member lets read_head store any of these entries in the same way, so a further
// text entry needs only a row here. An entry that the job leaves out stays nullopt.
const struct head_entry {
    int id;
    operand expected;
    std::optional<std::string> head_t::*field;
} head_entries[] = {
    {key("job_name"), {"53", 31}, &head_t::job_name},
    {key("capture_path"), {"56", 32}, &head_t::capture_path},
    {key("image_path"), {"57", 33}, &head_t::image_path},
    {key("text_path"), {"58", 34}, &head_t::text_path},
    {key("index_file"), {"59", 35}, &head_t::index_file},
    {key("tmp_dir"), {"60", 36}, &head_t::tmp_dir},
    {key("ktl_tmp_dir"), {"61", 37}, &head_t::ktl_tmp_dir},
    {key("batch_file"), {"62", 38}, &head_t::batch_file},
    {key("multi_page_status_file"), {"63", 39}, &head_t::status_file},
};

// The statements that are a keyword and fixed operands.
const struct plain_statement {
    int id;
    // In the order in which they stand in the job. Texts are appended to statement.texts, but
    // there is only one statement.number, so a row can have no more than one operand with 0. The
    // texts "a" and "b" and the number 3 after move_image give texts {"a", "b"} and number 3.
    std::vector<operand> operands;
} plain_statements[] = {
    {key("move_image"), {{"13", 1}, {"14", 2}, {"15", 0}}},
    {key("move_file"), {{"16", 3}, {"17", 4}}},
    {key("move_file_dst"), {{"18", 5}, {"19", 6}}},
    {key("copy"), {{"20", 7}, {"21", 8}}},
    {key("copy_dir"), {{"22", 9}, {"23", 10}}},
    {key("move"), {{"24", 11}, {"25", 12}}},
    {key("copy_image"), {{"26", 13}, {"27", 14}, {"28", 0}}},
    {key("finalize_batch"), {{"29", 15}, {"30", 16}, {"31", 0}}},
    {key("finalize_batch_cmd"), {{"32", 17}, {"33", 18}, {"34", 0}}},
    {key("create_dir"), {{"35", 19}}},
    {key("delete_dir"), {{"36", 20}}},
    {key("delete_empty_dir"), {{"36.1", 20}}},
    {key("delete_dst_dir"), {{"37", 21}}},
    {key("delete_list"), {{"38", 22}}},
    {key("delete_file"), {{"39", 23}}},
    {key("start"), {{"42", 26}}},
    {key("finish"), {{"43", 27}}},
    {key("info"), {{"50", 30}}},
    {key("srcid"), {{"56", 32}}},
    {key("abort_lock")},
    {key("single")},
    {key("multi")},
    {key("move_log_files")},
    {key("move_log_files_tmp")},
    {key("deleted")},
    {key("finalized_deleted")},
    {key("eof")},
};

// For callext only. statuscheck and encoding are missing here because they are not followed by "="
// and a number; read_call_parameters treats them by name.
constexpr struct number_parameter {
    int id;
    int callpar_t::*field;
} number_parameters[] = {{key("retvalok"), &callpar_t::retvalok},
                         {key("retry"), &callpar_t::retry},
                         {key("log"), &callpar_t::log}};

constexpr struct text_parameter {
    int id;
    const char *name;
    std::string callpar_t::*field;
    bool joins = false; // given again, it grows
} text_parameters[] = {
    {key("prg"), "prg", &callpar_t::prg},
    {key("parameter"), "parameter", &callpar_t::parameter, true},
    {key("dstfile"), "dstfile", &callpar_t::dstfile},
    {key("tmpfile"), "tmpfile", &callpar_t::tmpfile},
    {key("srcfile"), "srcfile", &callpar_t::srcfile},
    {key("withext"), "withext", &callpar_t::withext},
    {key("parfile"), "parfile", &callpar_t::parfile},
    {key("parfilecontent"), "parfilecontent", &callpar_t::parfilecontent, true},
    {key("logfile"), "logfile", &callpar_t::logfile},
    {key("statusfile"), "statusfile", &callpar_t::statusfile},
    {key("testregex"), "testregex", &callpar_t::testregex},
    {key("testfile"), "testfile", &callpar_t::testfile},
};

// Null when no row has the id. Callers use that to try the next table or to call the token
// unexpected, so an id should stand only once in a table: the first row wins.
template <class Row, std::size_t size>
const Row *row_of(const Row (&table)[size], int id) {
    const Row *row = std::ranges::find(table, id, &Row::id);
    return row == std::end(table) ? nullptr : row;
}

// A text set to "" is left out, just like one that was not given.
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

// For the capture path "/c" the three paths are "/c/finalize.job", "/c/finalize.job.pos" and
// "/c/finalize.job.pos-append".
std::string append_note_path(cstr capture_path) {
    return position_file_path(capture_path) + "-append";
}

// When the position file cannot be removed, the note is not touched.
bool remove_position_files(cstr capture_path) {
    return tvk_unlink(position_file_path(capture_path)) == 0
           && tvk_unlink(append_note_path(capture_path)) == 0;
}

// The counterpart of the reader: the texts are escaped because the lexer runs with LEX_ESCAPES, so
// a quotation mark in a path does not end the string. "copy" with a and b gives copy "a" "b" and a
// line feed.
std::string statement_line(const char *keyword, std::initializer_list<cstr> texts) {
    std::string line = keyword;
    for (cstr text : texts)
        line.append(" \"").append(lex_esc_str(text)).append("\"");
    return line + '\n';
}

command_reader::command_reader(cstr path, const job_log &log)
    : log_(log), lex_(tvk_lex_new(&words, LEX_ESCAPES | LEX_SKIP_LF)) {
    const std::optional<std::string> text = tvk_read_file_to_mem(path);
    // A file that is there but cannot be read is told apart from one that is missing. log_.fail
    // does not return, and the use of *text below relies on that.
    if (!text && tvk_exists(path))
        log_.fail(FINALIZE_ERR_READ, "ERROR: read finalize.job >%s<", path.c_str());
    if (!text)
        log_.fail(FINALIZE_ERR_NO_CMD_FILE, "ERROR(6): no finalize.job file >%s<", path.c_str());
    tvk_lex_set_buf(*lex_, tvk_lex_buf_mem_new(*text));
    log_.line("parse finalize job >%s<", path.c_str());
}

// Takes the next token only when it is the one asked for. Optional words can so be tried one after
// the other without losing a token.
bool command_reader::accept(int id) {
    if (tvk_token_look_ahead(*lex_).id != id)
        return false;
    tvk_next_token(*lex_);
    return true;
}

// Tokens before the wanted one are logged with skipped_error and dropped. The end, whether that of
// the text or the keyword eof, fails with missing_error; without that test the loop would not
// stop.
void command_reader::skip_to(int id, int skipped_error, int missing_error) {
    while (!accept(id)) {
        const tvk_token_t &token = tvk_next_token(*lex_);
        if (token.id == LEX_EOF || token.id == key("eof"))
            log_.fail(FINALIZE_ERR_PARSE, "ERROR(%d): line %d expected head", missing_error, token.line);
        log_.line("ERROR(%d): line %d unexpected token %d", skipped_error, token.line, token.id);
    }
}

// Does not come back without a number, so callers need no test; `error` is the number that the log
// line shows.
int command_reader::expect_number(const char *error) {
    if (std::optional<unsigned> number = lex_get_int(*lex_))
        return int(*number);
    log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected int", error, line());
}

std::string command_reader::expect_text(const char *error, int text_number) {
    if (std::optional<std::string> text = lex_get_str(*lex_))
        return std::move(*text);
    // For the first operand of move_image the line ends in "expected string(01)"; operands without
    // a text number leave the brackets out.
    if (text_number)
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected string(%02d)", error, line(), text_number);
    log_.fail(FINALIZE_ERR_PARSE, "ERROR(%s): line %d expected string", error, line());
}

head_t command_reader::read_head() {
    skip_to(key("finalize_job_file_version"), 9, 7);
    // The version comes before the head, so a job of another version is refused before its entries
    // are read.
    if (expect_number("8") != 1)
        log_.fail(FINALIZE_ERR_VERSION, "ERROR(10): Version doesn't match");
    skip_to(key("head"), 12, 11);
    if (!accept('{'))
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(52): line %d expected '{'", line());

    head_t head;
    // The entries may come in any order, and one given again replaces the former. When the text
    // ends before '}', the end token matches no entry and fails as unexpected, which also ends the
    // loop.
    while (!accept('}')) {
        const tvk_token_t &token = tvk_next_token(*lex_);
        if (const head_entry *entry = row_of(head_entries, token.id))
            head.*entry->field = expect_text(entry->expected.error, entry->expected.text_number);
        else if (token.id == key("images"))
            head.images = expect_number("55");
        else if (token.id == key("active_finalize_programs"))
            expect_number("54");
        else if (token.id != key("delete_only"))
            log_.fail(FINALIZE_ERR_PARSE, "ERROR(65): line %d unexpected token %d", token.line, token.id);
    }
    // Of the entries only these two are required here; whoever uses another one has to allow for
    // its absence.
    if (cstr(head.capture_path).empty() || cstr(head.image_path).empty())
        log_.fail(FINALIZE_ERR_PARSE, "ERROR(64): line %d error in head", tvk_current_token(*lex_).line);
    return head;
}

statement_t command_reader::next() {
    for (;;) {
        // A copy, because reading the operands moves the lexer on while the id and the line are
        // still needed for the log.
        const tvk_token_t token = tvk_next_token(*lex_);
        // The end of the text is given out as the keyword eof, so a caller has one kind of end to
        // look for. The position is that of the keyword, not of the operands after it.
        statement_t statement{.id = token.id == LEX_EOF ? key("eof") : token.id, .position = int(token.pos)};
        bool known = read_operands(statement);
        if (token.id == key("eof"))
            log_.line("Finalize EOF");
        if (known)
            return statement;
        // A token with a printable code is also shown as a character: 59 appears as ";".
        if (token.id >= ' ' && token.id <= '~')
            log_.line("ERROR(51.1): line %d unexpected token %d %c", token.line, token.id, token.id);
        else
            log_.line("ERROR(51.2): line %d unexpected token %d", token.line, token.id);
    }
}

// False when the keyword starts no statement.
bool command_reader::read_operands(statement_t &statement) {
    // The table comes first; the switch below is reached only by keywords without a row in it.
    if (const plain_statement *plain = row_of(plain_statements, statement.id)) {
        for (auto [error, text_number] : plain->operands)
            if (text_number)
                statement.texts.push_back(expect_text(error, text_number));
            else
                statement.number = expect_number(error);
        return true;
    }
    switch (statement.id) {
    case key("position"):
        // A missing number is no error here, unlike in the other statements: it gives -1.
        statement.number = int(lex_get_int(*lex_).value_or(-1));
        return true;
    case key("text_file"):
        statement.texts.push_back(expect_text("40", 24));
        statement.texts.push_back(expect_text("41", 25));
        // The second text may go on in further strings, which are added to it; when there are none
        // it stays as it is.
        statement.texts[1] += lex_get_concat_str(*lex_).value_or("");
        return true;
    case key("echo"):
        // Without either word `append` is false. After "overwrite" the word "append" is not tried
        // any more, so giving both fails at the first text.
        statement.append = !accept(key("overwrite")) && accept(key("append"));
        // The word for the encoding is allowed but not stored, so the statement does not tell
        // which one stood there.
        if (!accept(key("utf8")))
            accept(key("unicode"));
        statement.texts.push_back(expect_text("44", 40));
        statement.texts.push_back(expect_text("45", 41));
        return true;
    case key("call"):
    case key("callpf"):
        read_call(statement.call, statement.id == key("callpf"));
        return true;
    case key("callext"):
        read_call_parameters(statement.call);
        log_parameters(log_, statement.call);
        return true;
    }
    return false;
}

void command_reader::read_call(callpar_t &call, bool with_parfile) {
    // Only "utf8" sets the encoding, to 1; with "unicode" or no word it keeps the value it had. In
    // callext "unicode" sets 2.
    if (!accept(key("unicode")) && accept(key("utf8")))
        call.encoding = 1;
    // The operands have no names, so their order counts: the numbers 0 and 1 and the texts "out"
    // and "prog" give retvalok 0, status_check 1, dstfile "out" and prg "prog". A withext part
    // stands between the numbers and dstfile.
    call.retvalok = expect_number("46");
    call.status_check = expect_number("47");
    if (accept(key("withext"))) {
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
    // The list ends at ";" or at the keyword eof, which is used up here. The end of the text needs
    // its own test below, or the loop would go on for ever.
    for (int id; (id = tvk_next_token(*lex_).id) != ';' && id != key("eof");) {
        if (id == LEX_EOF) {
            log_.line("Finalize file eof");
            return;
        }
        const number_parameter *numeric = row_of(number_parameters, id);
        const text_parameter *textual = row_of(text_parameters, id);
        // This one stands alone: it takes no "=" and no value.
        if (id == key("statuscheck")) {
            call.status_check = 1;
        } else if (!numeric && !textual && id != key("encoding")) {
            // Only the name is dropped. The "=" after it comes up in the next round and is logged
            // as unexpected too.
            log_.line("ERROR: line %d unexpected token %d in callext", line(), id);
        } else if (!accept('=')) {
            log_.line("ERROR: line %d expected '='", line());
        } else if (id == key("encoding")) {
            // The word after "=" is taken whatever it is; all but "unicode" give 1.
            call.encoding = tvk_next_token(*lex_).id == key("unicode") ? 2 : 1;
        } else if (std::optional<unsigned> number = numeric ? lex_get_int(*lex_) : std::nullopt) {
            call.*numeric->field = int(*number);
        } else if (std::optional<std::string> text = textual ? lex_get_str(*lex_) : std::nullopt) {
            std::string &value = call.*textual->field;
            // The parameter "-a" followed by the parameter "-b" gives "-a -b", whereas a second
            // dstfile replaces the first.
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
