/*
 * Turns the program's log into a report on how long requests and cycles took. main_speed_log()
 * opens the report, write_report() sets up a lexer that knows the SPEED_ keywords, and `analysis`
 * reads the tokens in one pass. It skips text until a keyword comes, prints a line for that event
 * and adds up the times for the averages at the end. Starts and ends are paired by their order
 * alone: one open request and one open cycle are remembered.
 */
#include "gui/ktl/debug/speed_log.h"

#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/text/tvk_lex.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

using millis = unsigned long;

// run() tests for the range from ENTRY to ERROR, so these two must stay first and last, with the
// other events between them.
enum : int { ENTRY = 20000, EXIT, CYCLE_START, CYCLE_END, URL, ERROR };

// In the order of the report. A second name counts as the first.
constexpr std::array<std::string_view, 2> operations[] = {{"skv_check_document"},
                                                          {"skv_check_scan"},
                                                          {"skv_check_image", "skv_get_check_image"},
                                                          {"skv_check_preview", "skv_get_check_preview"},
                                                          {"skv_chopt"},
                                                          {"skv_chopt_raw"},
                                                          {"skv_srv_chopt"},
                                                          {"skv_srv_chopt_raw"},
                                                          {"skv_close"},
                                                          {"skv_err_reset"},
                                                          {"skv_image_to_file"},
                                                          {"skv_preview_to_file"},
                                                          {"skv_image_with_cb"},
                                                          {"skv_preview_with_cb"},
                                                          {"skv_info"},
                                                          {"skv_info_document"},
                                                          {"skv_move_doc"},
                                                          {"skv_open"},
                                                          {"skv_par_set"},
                                                          {"skv_par_get"},
                                                          {"skv_par_refresh"},
                                                          {"skv_par_entry_refresh"},
                                                          {"skv_par_entry_emit"},
                                                          {"skv_par_get_str_all_common"},
                                                          {"skv_par_get_all_common"},
                                                          {"skv_scan"},
                                                          {"skv_shutdown"},
                                                          {"skv_upload"},
                                                          {"skv_wait"},
                                                          {"skv_events"},
                                                          {"skv_get_content"},
                                                          {"skv_sendcmd"},
                                                          {"skv_get_user_par"}};

// Good for one log, since sums and times are never reset. The lexer and the stream belong to the
// caller and must outlive it.
class analysis {
public:
    analysis(tvk_lex_t &lex, std::FILE *out) : lex_(lex), out_(out) {}

    void run(cstr log) {
        // The parentheses matter: with braces this would be a string of two characters.
        const std::string separator(58, '-');
        std::fprintf(out_, "file: >%s<\n%s\n", log.c_str(), separator.c_str());
        // Ends with the log or at the first event that is malformed. The averages below then cover
        // what was read up to there.
        for (int id; (id = tvk_next_token(lex_).id) != LEX_EOF;)
            if (id >= ENTRY && id <= ERROR && !read_event(id))
                break;
        std::fprintf(out_, "%s\nAverage:\n", separator.c_str());
        // Operations that did not occur are left out, which also keeps average() from dividing by
        // 0.
        for (std::size_t i = 0; i < std::size(operations); i++)
            if (sums_[i].count)
                std::fprintf(out_, "%-26s    %10lums\n", operations[i][0].data(), sums_[i].average());
        std::fprintf(out_, "%s\nEOF\n", separator.c_str());
    }

private:
    struct sum {
        millis total = 0;
        unsigned long count = 0;

        void add(millis time) { total += time, count++; }
        millis average() const { return total / count; }
    };

    // The next token's text; none, and the report says so, when it is of neither kind.
    std::optional<std::string> expect(const char *what, int kind, int other_kind) {
        // The token is used up even if it is of the wrong kind. The number at the end of the error
        // line is the id of the token that was found. A caller that accepts a single kind passes
        // it twice.
        const tvk_token_t &token = tvk_next_token(lex_);
        if (token.id == kind || token.id == other_kind)
            return token.lexeme;
        std::fprintf(out_, "ERROR %d:%d %s expected %d\n", token.line, token.col, what, token.id);
        return std::nullopt;
    }

    bool read_event(int kind) {
        const auto number = expect("time", LEX_NUMBER, LEX_NUMBER);
        if (!number)
            return false;
        const millis time = std::strtoul(number->c_str(), nullptr, 10);
        // A cycle event has only a time, so it must not ask for a name: that would swallow the
        // next token, which may be a keyword.
        if (kind == CYCLE_START || kind == CYCLE_END) {
            cycle_event(kind, time);
            return true;
        }
        const auto name = expect("id", LEX_NAME, LEX_STRING);
        if (name)
            request_event(kind, time, *name);
        return bool(name);
    }

    // With a start at 1000 and an end at 1450 the runtime is 450 ms; if the next cycle takes 550
    // ms, the average becomes 500. The cycle is added before the line is printed, so the count
    // includes it.
    void cycle_event(int kind, millis time) {
        if (kind == CYCLE_START) {
            std::fprintf(out_, "cycle %010lu cycle start\n", cycle_start_ = time);
            return;
        }
        cycles_.add(time - cycle_start_);
        std::fprintf(out_,
                     "cycle %010lu cycle end                   runtime %10lums cycles %04lu average %10lu\n",
                     time, time - cycle_start_, cycles_.count, cycles_.average());
    }

    // An entry at 1000, a URL at 1010 and an exit at 1250 give a runtime of 240 ms, because the
    // URL sets the start anew. An entry at 1300 then reports a pause of 50 ms. The first entry has
    // no pause line, as no request has ended yet.
    void request_event(int kind, millis time, const std::string &name) {
        if (kind == URL) {
            std::fprintf(out_, "url   %010lu >%s<\n", start_ = time, name.c_str());
        } else if (kind == ENTRY) {
            if (end_)
                std::fprintf(out_, "      %-10s %-26s    pause %10lums\n", " ", " ", time - *end_);
            std::fprintf(out_, "start %010lu %-26s\n", start_ = time, name.c_str());
        } else {
            end_ = time;
            std::fprintf(out_, "%s %010lu %-26s  runtime %10lums\n", kind == EXIT ? "ende " : "error", time,
                         name.c_str(), time - start_);
            // Only an exit counts for the averages; an error prints its runtime and nothing more.
            // Either name of a row adds to the same sum. Rows with one name have an empty second
            // one, which an empty name from the log would match, hence the test.
            for (std::size_t i = 0; i < std::size(operations) && kind == EXIT && !name.empty(); i++)
                if (std::ranges::count(operations[i], name))
                    sums_[i].add(time - start_);
        }
    }

    tvk_lex_t &lex_;
    std::FILE *const out_;
    millis start_ = 0, cycle_start_ = 0;
    // Optional, so that "none has ended yet" differs from an end at time 0.
    std::optional<millis> end_; // of the last request
    // The sums run parallel to `operations`: the same index means the same row, and the size
    // follows the table.
    sum cycles_, sums_[std::size(operations)];
};

bool write_report(cstr log, std::FILE *out) {
    // Static, so that the table is built once and stays valid for the lexer, which is given its
    // address.
    static const tvk_keytab_t keywords{{"SPEED_CYCLE_START", CYCLE_START},
                                       {"SPEED_CYCLE_END", CYCLE_END},
                                       {"SPEED_ENTRY", ENTRY},
                                       {"SPEED_EXIT", EXIT},
                                       {"SPEED_URL", URL},
                                       {"SPEED_ERROR", ERROR}};
    const auto input = tvk_lex_buf_file_new(log);
    if (!input) {
        // The message goes into the report as well, so whoever opens that file sees why it has no
        // figures.
        std::fprintf(out, "ERROR: open >%s<\n", log.c_str());
        LogPrint(1, "speed_log: ERROR open  >%s<\n", log.c_str());
        return false;
    }
    // A log has no comments: a path with a star must not hide all that follows.
    const auto lex =
        tvk_lex_new(&keywords, LEX_ONE_NUMBER | LEX_ESCAPES | LEX_KEEP_ESCAPES | LEX_NO_COMMENTS);
    tvk_lex_set_buf(*lex, input);
    analysis(*lex, out).run(log);
    return true;
}

} // namespace

int main_speed_log(cstr log, cstr out) {
    LogPrint(1, "speed_log: entry\n");
    LogPrint(1, "speed_log: src >%s<\n", log.c_str());
    LogPrint(1, "speed_log: dst >%s<\n", out.c_str());
    atomic_file file(out);
    // Without a stream the log is not read at all. The commit comes after the report is complete,
    // and also when the log could not be opened. The result is 0 only if both reading and writing
    // worked.
    const bool is_read = file.stream() && write_report(log, file.stream());
    const bool is_written = !file.commit();
    LogPrint(1, "speed_log: exit\n");
    return !is_read || !is_written;
}
