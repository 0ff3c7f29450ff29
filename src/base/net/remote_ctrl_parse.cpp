/*
 * Reads the statements that a peer sends and turns them into calls of the program's set, get, stop
 * and error functions. For each connection a statement_reader is made, whose run() refuses web
 * requests and then handles one statement after another. The lexer fetches its input through
 * receive(), so merely looking at the next token can block on the socket. One token of look-ahead
 * chooses the rule, a handler runs only after the closing semicolon, and skip() finds a place to
 * go on after an error. Replies share send_mutex with other senders, and searches share obj_mutex
 * with threads that add or remove objects.
 */
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/net/remote_ctrl_impl.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_lex.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>
#include <utility>

namespace {

enum : int { // keywords
    // The ids start far above the character codes, because tokens such as ';' appear in the same
    // switches. RANGE to EVENT, 20000 to 20007, must stay one block: object_statement() tests a
    // kind against these two ends.
    RANGE = 20000,
    COMBO,
    TOGGLE,
    CHECKMARK,
    RADIO,
    ENTRY,
    BUTTON,
    EVENT,
    SET,
    GET,
    STOP,
    RET,
    MINMAX,
    LIST,
    TYP,
    STATE,
    UP,
    DOWN,
    ERROR,
    OK,
    ON,
    OFF,
    NOP
};

const tvk_keytab_t keywords{
    {"range", RANGE},   {"combo", COMBO}, {"toggle", TOGGLE}, {"checkmark", CHECKMARK},
    {"radio", RADIO},   {"entry", ENTRY}, {"button", BUTTON}, {"event", EVENT},
    {"set", SET},       {"get", GET},     {"stop", STOP},     {"ret", RET},
    {"minmax", MINMAX}, {"list", LIST},   {"typ", TYP},       {"state", STATE},
    {"up", UP},         {"down", DOWN},   {"error", ERROR},   {"ok", OK},
    {"on", ON},         {"off", OFF},     {"nop", NOP}};

// This is 1048576 bytes. receive() tests it before a read, so a statement can exceed it by the
// last piece received.
constexpr std::size_t MAX_STATEMENT = 1 << 20; // a peer must not fill the memory

// Reads the statements of one connection and acts on each that is complete.
class statement_reader {
public:
    // The callback keeps this, so a reader must stay where it was made. It is installed in the
    // body, when the members declared after lex_ have their values too.
    explicit statement_reader(remote_ctrl_t &rc)
        : rc_(rc), lex_(tvk_lex_new(&keywords, LEX_ESCAPES | LEX_SKIP_LF)) {
        tvk_lex_set_buf(*lex_, tvk_lex_buf_func_new([this] { return receive(); }));
    }

    // Returns when the connection ends or the endpoint stops.
    void run() {
        // Asked once, on the first token of the connection. The caller gets no answer; talk()
        // closes the connection after the return.
        if (is_web_request()) {
            LogPrint(1, "remote_ctrl_parse: ERROR HTTP request refused\n");
            return;
        }
        while (!ended_ && !rc_.inet.stop->is_set()) {
            // Makes the limit count for one statement, so a connection may go on for any length of
            // time.
            received_ = 0;
            statement();
        }
    }

private:
    std::string_view receive() {
        std::string_view data;
        // An empty view tells the lexer that the input is over. With ended_ set the socket is not
        // read again, so a rule that asks for further tokens does not block.
        if (ended_)
            return data;
        if (received_ > MAX_STATEMENT || tvk_inet_rec(rc_.inet, data) <= 0) {
            LogPrint(1, "remote_ctrl_read_char: EOF\n");
            ended_ = true;
        }
        received_ += data.size();
        return data;
    }

    // Any web page can make a browser on this machine send one, with statements in its body.
    bool is_web_request() {
        constexpr std::string_view methods[] = {"GET", "POST", "PUT", "HEAD", "OPTIONS"};
        // The small keyword get has the id GET and not LEX_NAME, so a first statement such as get
        // entry "a"; passes. The token is only looked at and stays for statement().
        return next() == LEX_NAME && std::ranges::count(methods, tvk_token_look_ahead(*lex_).lexeme) > 0;
    }

    // Looks without consuming, so it can be repeated; take() moves on by one token.
    int next() { return tvk_token_look_ahead(*lex_).id; }
    std::string take() { return tvk_next_token(*lex_).lexeme; }

    void trace(const char *step, cstr text = nullptr) {
        if (rc_.verbose)
            LogPrint(1, text.none() ? "%s\n" : "%s >%s<\n", step, text.c_str());
    }

    void reply(std::initializer_list<std::string_view> texts) {
        // One lock for all the pieces, so that a text from another thread cannot land between
        // them. A failed send ends the reading through ended_ and does not call the error
        // function.
        std::lock_guard lock(rc_.send_mutex);
        for (std::string_view text : texts)
            if (tvk_inet_snd(rc_.inet, text) < 0)
                ended_ = true;
    }

    // To the end of a broken statement, or to the next one.
    void skip() {
        for (;;) {
            switch (next()) {
            case LEX_EOF:
                LogPrint(1, "remote_ctrl_parse_garbage: ERROR %s:%d unexpected EOF\n", __FILE_NAME__,
                         __LINE__);
                ended_ = true;
                return;
            case ';':
                take();
                return;
            case SET:
            case GET:
            case STOP:
            case RET:
            case ERROR:
            case NOP:
                // The keyword stays for statement(), so a missing semicolon costs one statement
                // only. In set toggle "a" set toggle "a" on; the second set stops the skipping,
                // and the toggle is still switched on. Rules must take their own first keyword
                // before they call this, or no progress is made.
                return;
            default:
                // take() is evaluated even when trace() prints nothing, and it is what moves this
                // loop on.
                trace("parse_garbage: skipped", take());
            }
        }
    }

    // Only a complete statement is acted on.
    bool complete() {
        // With a button "go", the statement set button "go" now; stops here at the word now:
        // skip() drops it with the semicolon, and no click happens.
        if (next() == ';') {
            take();
            return true;
        }
        LogPrint(1, "remote_ctrl_parse: ERROR %s:%d expected SEMIKOLON id %d\n", __FILE_NAME__, __LINE__,
                 next());
        skip();
        return false;
    }

    void statement() {
        switch (next()) {
        case LEX_EOF:
            // At a stop the end of input is expected and not worth an error line.
            if (!rc_.inet.stop->is_set())
                LogPrint(1, "remote_ctrl_parse: ERROR %s:%d unexpected EOF\n", __FILE_NAME__, __LINE__);
            return;
        case ';':
            take();
            return;
        case NOP:
            trace("remote_ctrl_parse: NOP received");
            tvk_lex_read_until_token(*lex_, ';');
            return;
        case STOP:
            trace("remote_ctrl_parse: STOP received");
            // A ret that follows a stop is handled as a get.
            verb_ = GET;
            if (tvk_lex_read_until_token(*lex_, ';').id != ';')
                return;
            // The lock is declared in the if itself and so lasts through the call of stop_func. A
            // handler may call remote_ctrl_stop(), which returns at once on this thread.
            if (ktl::remote_call lock(rc_); rc_.stop_func)
                rc_.stop_func(rc_.stop_obj, REMOTE_SET_STOP, nullptr);
            return;
        case ERROR:
            trace("remote_ctrl_parse: ERROR received");
            take();
            // Leaves nothing for a later ret to repeat.
            verb_ = NOP;
            peer_error();
            return;
        case SET:
            trace("remote_ctrl_parse: SET received");
            take();
            verb_ = SET;
            object_statement();
            return;
        case GET:
            trace("remote_ctrl_parse: GET received");
            take();
            verb_ = GET;
            object_statement();
            return;
        case RET:
            trace("remote_ctrl_parse: RET received");
            take();
            // verb_ keeps its value: after set toggle "a" on; the statement ret toggle "b" off; is
            // a set as well.
            object_statement();
            return;
        default:
            LogPrint(1, "remote_ctrl_parse: ERROR %s:%d expected NOP|SET|GET|RET|STOP %d\n", __FILE_NAME__,
                     __LINE__, next());
            skip();
        }
    }

    void peer_error() {
        if (next() != LEX_STRING) {
            dbg_printf("ERROR %s:%d expected STRING\n", __FILE_NAME__, __LINE__);
            return skip();
        }
        const std::string text = take();
        // The number is read before it is taken. If something else stands here, such as the
        // semicolon in error "x"; it is still there for skip() to end on.
        const auto code =
            next() == LEX_DECIMAL ? ktl::parse_int<int>(tvk_token_look_ahead(*lex_).lexeme) : std::nullopt;
        if (!code) {
            dbg_printf("ERROR %s:%d expected INTEGER id(%d\n", __FILE_NAME__, __LINE__, next());
            return skip();
        }
        take();
        if (!complete())
            return;
        LogPrint(1, "remote_ctrl_parse: ERROR %s:%d >%s< %d\n", __FILE_NAME__, __LINE__, text.c_str(), *code);
        // The code is passed on as the peer sent it, without a check against the known errors.
        ktl::remote_report_error(rc_, *code, text);
    }

    std::shared_ptr<remote_ctrl_entry_t> find(const std::string &id, const std::string *value = nullptr) {
        // Held for the search only. The returned pointer shares ownership, so the entry outlives a
        // removal by another thread while its handler is prepared.
        std::lock_guard lock(rc_.obj_mutex);
        for (const auto &entry : rc_.obj_list)
            if (entry->id == id && (!value || entry->val == *value))
                return entry;
        return nullptr;
    }

    void object_statement() {
        const int kind = next();
        // The kind is checked as a word but not compared with the object's typ, which alone
        // decides in set() what argument may follow. RADIO lies inside the block and needs its own
        // test.
        if (kind < RANGE || kind > EVENT || kind == RADIO) {
            dbg_printf("ERROR %s:%d expected TYP id %d\n", __FILE_NAME__, __LINE__, kind);
            return skip();
        }
        take();
        if (next() != LEX_STRING) {
            LogPrint(1, "remote_ctrl_parse: ERROR %s:%d expected ID\n", __FILE_NAME__, __LINE__);
            return skip();
        }
        const std::string id = take();
        trace("remote_ctrl_parse: ID", id);
        const auto entry = find(id);
        if (!entry) {
            dbg_printf("ERROR %s:%d entry ID >%s< not found\n", __FILE_NAME__, __LINE__, id.c_str());
            // Sent before skipping, which may have to wait for the rest of the statement. An
            // unknown id "x" gives: error "x" 4;
            reply({ktl::remote_error_text("error", id, REMOTE_ERR_ID_NOT_FOUND)});
            return skip();
        }
        if (verb_ == SET)
            set(entry);
        else if (verb_ == GET)
            get(entry);
        else
            complete();
    }

    void set(std::shared_ptr<remote_ctrl_entry_t> entry) {
        // Only a look: a wrong argument stays for skip(), and for a button this is already the
        // semicolon.
        const int argument = next();
        int akt = REMOTE_SET_VALUE;
        std::optional<std::string> value;
        switch (entry->typ) {
        case REMOTE_TOGGLE:
        case REMOTE_CHECKMARK:
        case REMOTE_RADIO:
            if (argument != ON && argument != OFF) {
                dbg_printf("ERROR %s:%d expected ON|OFF\n", __FILE_NAME__, __LINE__);
                return skip();
            }
            akt = argument == ON ? REMOTE_SET_ON : REMOTE_SET_OFF;
            take();
            break;
        case REMOTE_BUTTON:
            akt = REMOTE_SET_CLICK;
            break;
        case REMOTE_ENTRY:
        case REMOTE_RANGE:
        case REMOTE_COMBO:
        case REMOTE_EVENT:
            if (argument != UP && argument != DOWN && argument != LEX_STRING) {
                LogPrint(1, "remote_ctrl_parse_set:  ERROR %s:%d expected VALUE\n", __FILE_NAME__, __LINE__);
                return skip();
            }
            if (argument == LEX_STRING)
                value = take();
            else {
                akt = argument == UP ? REMOTE_SET_UP : REMOTE_SET_DOWN;
                take();
            }
            break;
        default:
            dbg_printf("ERROR %s:%d unknown typ %d\n", __FILE_NAME__, __LINE__, entry->typ);
            return skip();
        }
        if (!complete())
            return;

        if (value) {
            trace("remote_ctrl_parse_set: VALUE", value);
            // Entries may share an id and differ in val. With two combos "mode", of val "a" and
            // "b", the statement set combo "mode" "b"; first finds the "a" entry by id and then
            // changes to the "b" one. Without a match the first entry keeps the call and gets the
            // value.
            if (auto chosen = find(entry->id, &*value))
                entry = std::move(chosen);
        }
        // No lock is held here, as set_entry() takes the program's lock itself. A handler that
        // returns none, or an entry removed meanwhile, sends nothing.
        if (const auto answer = rc_.set(rc_, entry, akt, value))
            reply({entry->id, *answer});
    }

    void get(const std::shared_ptr<remote_ctrl_entry_t> &entry) {
        int akt = REMOTE_GET_VALUE;
        // A bare semicolon asks for the value: get range "x"; gives REMOTE_GET_VALUE, and get
        // range "x" minmax; gives REMOTE_GET_MINMAX.
        switch (next()) {
        case ';':
            break;
        case MINMAX:
            akt = REMOTE_GET_MINMAX;
            take();
            break;
        case LIST:
            akt = REMOTE_GET_LIST;
            take();
            break;
        case STATE:
            akt = REMOTE_GET_STATE;
            take();
            break;
        case LEX_EOF:
            LogPrint(1, "remote_ctrl_parse_get: ERROR %s:%d unexpected EOF\n", __FILE_NAME__, __LINE__);
            return;
        default:
            dbg_printf("ERROR %s:%d unexpected token %d\n", __FILE_NAME__, __LINE__, next());
            return skip();
        }
        if (!complete())
            return;
        trace("remote_ctrl_parse_get: call");
        // The answer goes out just as the handler returned it, so any closing semicolon has to
        // come from there.
        if (const auto answer = rc_.get(rc_, entry, akt))
            reply({*answer});
    }

    remote_ctrl_t &rc_;
    std::unique_ptr<tvk_lex_t> lex_;
    std::size_t received_ = 0; // since the statement began
    // Set by receive(), reply() and skip() and not cleared again, since a reader serves a single
    // connection.
    bool ended_ = false;
    int verb_ = NOP; // SET or GET; "ret" does the last one again
};

} // namespace

void ktl::remote_read_statements(remote_ctrl_t &rc) {
    // The temporary lives until run() returns, which keeps the lexer's callback valid. A new
    // reader for each connection means that neither leftover input nor the last verb passes to the
    // next peer.
    statement_reader(rc).run();
}
