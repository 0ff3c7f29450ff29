// How every call of the scanner's protocol is made.
//
// A call is data: what it needs, whom it asks, how the reply is read. What all calls share happens here: the
// session's lock, the checks, the stop, script line and timing marks, the result, and one new try with a new
// session when the scanner forgot the old one.
#pragma once

#include "skv-client/session/skv.h"

#include <array>
#include <source_location>
#include <string_view>
#include <tuple>

enum : int { // s->function while a call runs
    SKV_FUNCTION_NONE = 0,
    SKV_FUNCTION_CHECK_DOCUMENT = 1,
    SKV_FUNCTION_CHECK_SCAN = 2,
    SKV_FUNCTION_CHECK_IMAGE = 3,
    SKV_FUNCTION_CHECK_PREVIEW = 4,
    SKV_FUNCTION_CHOPT = 5,
    SKV_FUNCTION_CHOPT_RAW = 6,
    SKV_FUNCTION_SRV_CHOPT = 7,
    SKV_FUNCTION_SRV_CHOPT_RAW = 8,
    SKV_FUNCTION_CLOSE = 9,
    SKV_FUNCTION_ERR_RESET = 10,
    SKV_FUNCTION_IMAGE_TO_FILE = 11,
    SKV_FUNCTION_PREVIEW_TO_FILE = 12,
    SKV_FUNCTION_IMAGE_WITH_CB = 13,
    SKV_FUNCTION_PREVIEW_WITH_CB = 14,
    SKV_FUNCTION_INFO = 15,
    SKV_FUNCTION_INFO_DOCUMENT = 16,
    SKV_FUNCTION_MOVE_DOC = 17,
    SKV_FUNCTION_OPEN = 18,
    SKV_FUNCTION_PAR_SET = 19,
    SKV_FUNCTION_PAR_GET = 20,
    SKV_FUNCTION_PAR_REFRESH = 21,
    SKV_FUNCTION_PAR_ENTRY_REFRESH = 22,
    SKV_FUNCTION_PAR_ENTRY_EMIT = 23,
    SKV_FUNCTION_PAR_GET_STR_ALL = 24,
    SKV_FUNCTION_GET_ALL = 25,
    SKV_FUNCTION_SCAN = 26,
    SKV_FUNCTION_SHUTDOWN = 27,
    SKV_FUNCTION_UPLOAD = 28,
    SKV_FUNCTION_WAIT = 29,
    SKV_FUNCTION_EVENTS = 30,
    SKV_FUNCTION_IOSHOW = 31,
    SKV_FUNCTION_GET_CONTENT = 33,
    SKV_FUNCTION_SENDCMD = 34,
    SKV_FUNCTION_REBOOT = 36,
    SKV_FUNCTION_RESET = 37
};

struct skv_check_t {
    enum { nothing, host, id, sheet, no_stop } needs = nothing;
    int code = 0;          // the call's result without it
    const char *text = ""; // for the timing mark, after the call's name
};
inline constexpr skv_check_t SKV_NEEDS_HOST{skv_check_t::host, SKV_API_ERR_NO_ADDR, "no host"};
inline constexpr skv_check_t SKV_NEEDS_ID{skv_check_t::id, SKV_API_ERR_NO_SESSION_ID, "no session id"};
// For what a scan has brought: the scanner may hold somebody else's by now.
inline constexpr skv_check_t SKV_NEEDS_SHEET{skv_check_t::sheet, SKV_ERR_SESSION_ID, "opened anew"};
// A call without this check is made although a stop was requested, and clears the request.
inline constexpr skv_check_t SKV_NEEDS_NO_STOP{skv_check_t::no_stop, SKV_API_ERR_INTERUPTED,
                                               "request stopped"};

struct skv_call_t {
    const char *name; // in the log
    int function = SKV_FUNCTION_NONE;
    std::array<skv_check_t, 4> checks{}; // in this order
    // The URL: the host, the path, and where it is given the session's id with this text after it.
    std::string path{};
    std::optional<std::string> after_id{};
    std::string script{};           // the words that replay the call; empty for a call that is not recorded
    const char *url_text = ": url"; // in the log between name and URL
    const char *url_to_long = nullptr; // the mark for a URL that does not fit; otherwise "NAME: url to long"

    // Last changes to the request. A result other than 0 is the call's, and nothing is sent.
    std::function<int(http_req_t &req)> prepare{};

    // How the reply is read. By default it is a status reply: lines up to "Status:".
    // - on_line also gets each line before "Status:" that is not empty. Other results than 0 end the reading:
    //   SKV_LAST_LINE as a success, any other as the call's result. A reply that is no plain text fails.
    //   With is_list, "Status:" may be missing when all of the declared length has arrived.
    // - on_block gets the body as it arrives. A result other than 0 ends the transfer and is the request's
    //   error (http_req.h). A status reply in place of an image is read as such, unless any_type is set.
    //   With judges_length, the caller finds out itself whether a body that is shorter than declared is
    //   whole.
    std::function<int(const std::string &line)> on_line{};
    bool is_list = false;
    std::function<int(std::string_view block)> on_block{};
    bool any_type = false;
    bool judges_length = false;
    std::string *content_type = nullptr; // receives the reply's
};
enum : int { SKV_LAST_LINE = -1 };

// One request, made by whoever holds the session's lock. The result is also s.err.
int skv_perform(tvk_skv_t &s, const skv_call_t &call);
// Whether what the last request delivered counts: its result `code` is 0, or a warning of the scanner.
bool skv_reply_counts(const tvk_skv_t &s, int code);
// What the last reply left: its result and texts.
inline auto skv_result(tvk_skv_t &s) {
    return std::tie(s.err, s.err_typ, s.status_code, s.status_typ, s.status1, s.status2);
}
using skv_result_t = std::tuple<int, int, int, int, std::optional<std::string>, std::optional<std::string>>;
// Runs `more`, which may ask the scanner something else, and puts the last reply's result and texts back.
void skv_keeping_result(tvk_skv_t &s, const std::function<void()> &more);
// Only its checks: 0 when the call can be made.
int skv_check_needs(const tvk_skv_t &s, const skv_call_t &call);
// How many characters its URL could still take.
std::size_t skv_url_room(const tvk_skv_t &s, const skv_call_t &call);

// Runs `calls` under the session's lock. SKV_API_ERR_LOCK_FAILED when a stop ended the wait for it.
int skv_locked(tvk_skv_t *s, const std::function<int()> &calls,
               std::source_location at = std::source_location::current());
// The same; when they give 2, the scanner forgot the session: it is opened anew and they run once more.
int skv_locked_reopen(tvk_skv_t *s, const char *name, const std::function<int()> &calls,
                      std::source_location at = std::source_location::current());
// For a call that is a single request. Without an id in its URL it is never repeated.
int skv_request(tvk_skv_t *s, const skv_call_t &call,
                std::source_location at = std::source_location::current());

// skv_open for whoever holds the lock: asks the scanner for a new session.
int skv_open_locked(tvk_skv_t &s);

// "-back" while the session means the back side; ends the names of side-dependent resources.
const char *skv_back(const tvk_skv_t &s);

// Applies one line of a reply to the session. True after a "Status:" line, which ends the reply.
bool skv_parse_status_line(tvk_skv_t &s, const std::string &line);
