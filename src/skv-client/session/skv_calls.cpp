// The session, the scan, questions and options: calls that are answered by a status reply.
#include "skv-client/session/skv_request.h"

#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "skv-client/session/http_req.h"

// --- The scanner session ----------------------------------------------------------------------------------

namespace {

// Until its session is closed, or its time is over, a scanner refuses everybody else. So a close that failed
// is repeated once.
int close_session(tvk_skv_t &s) {
    // Kept as a function because it may run twice. The deadline is computed in prepare, so each
    // try gets three seconds of its own.
    const auto close = [&s] {
        return skv_perform(
            s, {.name = "skv_close",
                .function = SKV_FUNCTION_CLOSE,
                .checks = {SKV_NEEDS_HOST, SKV_NEEDS_ID},
                .path = "/cgi/skvclose?",
                .after_id = "",
                .script = "close",
                .prepare =
                    [](http_req_t &req) {
                        // A scanner that no longer answers must not hold who leaves it.
                        req.inet.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(3);
                        return 0;
                    },
                .on_line = [](const std::string &) { return 0; }}); // a login page closes nothing
    };
    // When the scanner does not know the id, there is no session left to close, so that answer is
    // as good as a success and needs no second try.
    const auto is_closed = [&s](int result) {
        return skv_reply_counts(s, result) || result == SKV_ERR_SESSION_ID;
    };
    skv_scanner_t &scanner = s.scanner[s.host_id];
    int result = close();
    if (!is_closed(result)) {
        LogPrint(1, "skv_close: not closed, once more\n");
        result = close();
    }
    // Whatever came of it, nothing more is asked in this session.
    if (!is_closed(result))
        scanner.unclosed = scanner.id;
    // The id goes only after a failed close has saved it in unclosed, where skv_open_locked finds
    // it if the scanner later says that it is in use. With open at 0, skv_open asks again instead
    // of returning early.
    scanner.id.reset();
    s.open = 0;
    // Some close without a word.
    return result == SKV_ERR_SESSION_ID || result == SKV_API_ERR_STATUS_MISSING ? s.err = 0 : result;
}

// The outcome is left in s.err and a new id in the scanner's slot; skv_open_locked judges both. No
// id is demanded here, since this call is what obtains one.
void ask_for_session(tvk_skv_t &s) {
    skv_perform(s, {.name = "skv_open",
                    .function = SKV_FUNCTION_OPEN,
                    .checks = {{{skv_check_t::host, SKV_API_ERR_NO_ADDR, "ERROR no host"},
                                {skv_check_t::no_stop, SKV_API_ERR_INTERUPTED, "WARNING request stopped"}}},
                    .path = "/cgi/skvopen",
                    .script = "open",
                    .url_to_long = "skv_open: ERROR: url to long"});
}

// Whether the scanner may have opened a session without our learning its id.
bool broke_off(int result) {
    // In these cases the request may have reached the scanner although its answer was lost. A
    // failed connect is not among them. A read timeout is treated separately in skv_open_locked,
    // because it keeps its own code.
    return result == SKV_API_ERR_STATUS_MISSING || result == SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED
           || result == SKV_API_ERR_TCPIP_READ;
}

} // namespace

// Opens a session while the caller holds the session's lock. It puts the old id aside, asks,
// clears away a leftover session of its own if that is in the way, and then sorts the outcome. In
// the end the slot holds the new id, or the old one again if nothing was opened.
int skv_open_locked(tvk_skv_t &s) {
    skv_scanner_t &scanner = s.scanner[s.host_id];
    // The slot must be empty before asking, because has_id below takes an id found there for one
    // that this opening brought.
    const auto old_id = std::exchange(scanner.id, std::nullopt);
    s.open = 0;
    s.renewed = false;
    ask_for_session(s);
    // unclosed has three states: none for nothing left behind, an empty text for a session whose
    // id never arrived, and an id. Only with an id can the leftover be closed, and this is tried
    // once.
    if (s.err == SKV_ERR_IN_USE && !scanner.unclosed.value_or("").empty()) { // most likely by ourselves
        // close_session works on the slot's id, so the leftover id is moved there. If closing
        // fails again, it writes the id back to unclosed.
        scanner.id = std::exchange(scanner.unclosed, std::nullopt);
        close_session(s);
        scanner.id.reset();
        ask_for_session(s);
    }
    // Without an id nothing was opened, whatever the reply says.
    const bool has_id = scanner.id.has_value(), is_ours = s.err == SKV_ERR_IN_USE && scanner.unclosed == "";
    // No id and no error becomes SKV_API_ERR_NO_SESSION_ID. A broken-off opening becomes
    // SKV_API_ERR_LEFT_OPEN, and so does "in use" when an earlier opening left the empty mark. For
    // example, 1040 without an id turns into 1060.
    if (!has_id && (s.err == 0 || broke_off(s.err) || is_ours)) {
        s.err = s.err ? SKV_API_ERR_LEFT_OPEN : SKV_API_ERR_NO_SESSION_ID;
        s.err_typ = SKV_TYP_CLIENT;
    }
    // The empty mark lets the next opening recognize an "in use" as its own doing. A clean success
    // removes it, and other errors leave it as it is.
    if (s.err == SKV_API_ERR_LEFT_OPEN || s.err == SKV_API_ERR_TCPIP_READ_TIMEOUT)
        scanner.unclosed = "";
    else if (s.err == 0)
        scanner.unclosed.reset();
    s.open = has_id && skv_reply_counts(s, s.err);
    // An id that came with an error belongs to a session nobody will use, so it is closed again.
    // This has to happen before the old id returns to the slot, and the opening's own result must
    // outlast the close.
    if (has_id && !s.open && s.err != SKV_ERR_IN_USE) // then it would be somebody else's
        skv_keeping_result(s, [&s] { close_session(s); });
    if (!s.open)
        scanner.id = old_id;
    LogPrint(1, "skv_open: session id >%s< reopen=%d exit(%d)\n", scanner.id.value_or("").c_str(), s.reopen,
             s.err);
    return s.err;
}

int skv_open(tvk_skv_t *s) {
    if (!s) {
        LogPrint(1, "skv_open: ERROR: null ptr\n");
        return SKV_API_ERR_NULL_POINTER;
    }
    // A quick look without the lock; open is atomic. In this case s->err still holds the result of
    // an earlier call.
    if (s->open)
        return 0;
    // Another thread may have opened it meanwhile.
    const int result = skv_locked(s, [s] { return s->open ? 0 : skv_open_locked(*s); });
    if (result == SKV_API_ERR_LOCK_FAILED)
        LogPrint(1, "skv_open: ERROR: lock failed\n");
    return result;
}

int skv_close(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        // Closing a session that is not open counts as success and sends nothing, so callers may
        // close without asking first.
        if (s->open)
            return close_session(*s);
        LogSpeed(SPEED_ERROR, "skv_close: not open");
        return 0;
    });
}

int skv_scan(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        const int result = skv_perform(*s, {.name = "skv_scan",
                                            .function = SKV_FUNCTION_SCAN,
                                            .checks = {{{skv_check_t::id, SKV_API_ERR_NO_SESSION_ID, "no id"},
                                                        SKV_NEEDS_HOST,
                                                        SKV_NEEDS_NO_STOP}},
                                            .path = "/cgi/scan?",
                                            .after_id = "",
                                            .script = "scan",
                                            // Whatever else answers has not scanned.
                                            .on_line = [](const std::string &) { return 0; }});
        // The mark is only ever lowered here, and only by a scan that counts. After a failed scan
        // it stays, because there are still no new images in the renewed session.
        s->renewed = s->renewed && !skv_reply_counts(*s, result);
        return result;
    });
}

int skv_sendcmd(tvk_skv_t *s, cstr command) {
    return skv_locked_reopen(s, "skv_sendcmd", [&] {
        // Cleared inside the locked part, so a value found afterwards came with this command's
        // reply and not with an earlier one.
        s->event_scanner.reset();
        // The command follows the id in the address as it stands, so it must already be fit for a
        // URL. Only the script line gets it escaped.
        return skv_perform(*s, {.name = "skv_sendcmd",
                                .function = SKV_FUNCTION_SENDCMD,
                                .checks = {SKV_NEEDS_ID, SKV_NEEDS_HOST},
                                .path = "/cgi/sendcmd?",
                                .after_id = "+" + command.str(),
                                .script = "sendcmd \"" + lex_esc_str(command) + "\""});
    });
}

// Asks for no session id, so it can be used without an open session.
int skv_reset(tvk_skv_t *s, cstr what) {
    return skv_request(s, {.name = "skv_reset",
                           .function = SKV_FUNCTION_RESET,
                           .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                           .path = "/cgi/reset.cgi?" + what.str(),
                           .script = "reset \"" + lex_esc_str(what) + "\"",
                           .url_to_long = "skv_reset: ERROR: url to long"});
}

// --- Questions --------------------------------------------------------------------------------------------

int skv_info(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        // Emptied before asking, so after a failure the record does not show the data of a scanner
        // that answered earlier.
        s->info = {};
        skv_perform(*s, {.name = "skv_info",
                         .function = SKV_FUNCTION_INFO,
                         .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                         .path = "/cgi/skvinfo",
                         .script = "info",
                         .prepare =
                             [](http_req_t &req) {
                                 // Asked of addresses where there may be no scanner.
                                 req.inet.nonblock = true;
                                 // Replaces the 4000 that each request starts with. The way over a
                                 // proxy gets twice the time of a direct one.
                                 req.inet.con_timeout = req.proxy_host.empty() ? 1000 : 2000;
                                 return 0;
                             },
                         // The page of some other web server will not do.
                         .on_line = [](const std::string &) { return 0; }});
        // The reply told what there is to know, whatever state the scanner is in.
        if (s->err_typ == SKV_TYP_ERROR || s->err_typ == SKV_TYP_WARNING)
            s->err = 0;
        // What is left here are the client's own codes, such as a failed connect. Then no version
        // has arrived, and the two settings below keep their former values.
        if (s->err != 0)
            return s->err;
        // Version 6.90 gives 690 and sets both flags, 7.0 gives 700 and sets only the first. A
        // scanner that names no version counts as 0, which leaves the first off and the second on.
        // The order holds as long as the minor number stays below 100.
        const int version = s->info.firmware_major * 100 + s->info.firmware_minor;
        s->check_tiff_truncated = version >= 684;
        s->patch_bmp_file_size = version < 696;
        return 0;
    });
}

int skv_info_document(tvk_skv_t *s, int &yes) {
    // Set before the lock is taken, so the caller reads 0 even if the wait for the lock is
    // stopped.
    yes = 0;
    return skv_locked(s, [&] {
        // Reset so that a reply without a word about the document means no, instead of repeating
        // the last answer.
        s->document = 0;
        const int result = skv_perform(*s, {.name = "skv_info_document",
                                            .function = SKV_FUNCTION_INFO_DOCUMENT,
                                            .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                                            .path = "/cgi/skvinfo?document",
                                            .script = "info document"});
        yes = skv_reply_counts(*s, result) && s->document;
        return result;
    });
}

namespace {

// Completes a call whose name, function and script the caller has filled in; checks, path and
// after_id are set here and would overwrite the caller's. The word in what follows the id after a
// "+".
int check(tvk_skv_t &s, const std::string &what, skv_call_t call) {
    call.checks = {SKV_NEEDS_ID, SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP};
    call.path = "/cgi/check?";
    call.after_id = "+" + what + skv_back(s);
    return skv_perform(s, call);
}

} // namespace

int skv_check_document(tvk_skv_t *s, int &yes) {
    yes = 0;
    // Unlike skv_info_document this needs an id. The presence of a sheet does not depend on an
    // earlier scan, so the question may be repeated in a new session.
    return skv_locked_reopen(s, "skv_check_document", [&] {
        s->document = 0;
        const int result =
            check(*s, "document", {.name = "skv_check_document", .function = SKV_FUNCTION_CHECK_DOCUMENT});
        yes = skv_reply_counts(*s, result) && s->document;
        return result;
    });
}

int skv_check_scan(tvk_skv_t *s) {
    // Runs without reopening: a new session would know nothing of the scan that is asked about.
    return skv_locked(s, [s] {
        return check(*s, "scan",
                     {.name = "skv_check_scan", .function = SKV_FUNCTION_CHECK_SCAN, .script = "check scan"});
    });
}

int skv_check_image(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        // Side and size are cleared first, so figures of the previous image cannot pass for those
        // of this one.
        s->side.reset();
        s->image_w = s->image_h = 0;
        return check(*s, "image",
                     {.name = "skv_check_image",
                      .function = SKV_FUNCTION_CHECK_IMAGE,
                      .script = "check image",
                      .url_text = ""});
    });
}

int skv_check_preview(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        s->side.reset();
        // The image size is cleared along with the preview size because the fallback below reads
        // it. Otherwise the size of an older image could end up as that of the preview.
        s->preview_w = s->preview_h = s->image_w = s->image_h = 0;
        const int result = check(*s, "preview",
                                 {.name = "skv_check_preview",
                                  .function = SKV_FUNCTION_CHECK_PREVIEW,
                                  .script = "check preview",
                                  .url_text = ""});
        // Some replies give the size in the image's fields alone. If those say 600 by 800 and both
        // preview fields are still 0, the preview becomes 600 by 800.
        if (skv_reply_counts(*s, result) && s->preview_w == 0 && s->preview_h == 0) {
            s->preview_w = s->image_w;
            s->preview_h = s->image_h;
        }
        return result;
    });
}

int skv_events(tvk_skv_t *s) {
    return skv_locked_reopen(s, "skv_events", [s] {
        // An event from an earlier poll must not be reported twice, so it is dropped before each
        // request, including the repeated one after a reopening.
        s->event_scanner.reset();
        return skv_perform(*s, {.name = "skv_events",
                                .function = SKV_FUNCTION_EVENTS,
                                .checks = {SKV_NEEDS_ID, SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                                .path = "/cgi/events?",
                                .after_id = std::string("+poll") + skv_back(*s)});
    });
}

// --- Options ----------------------------------------------------------------------------------------------

int skv_chopt(tvk_skv_t *s, cstr options) {
    // Refused before the session is touched, so s->err keeps the previous result and only the
    // return value tells.
    if (options.none())
        return SKV_API_ERR_NULL_POINTER;
    // The options are put into the address unchanged; whoever calls has to encode them.
    // skv_srv_chopt_fmt does that for its values itself.
    return skv_request(s, {.name = "skv_chopt",
                           .function = SKV_FUNCTION_CHOPT,
                           .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                           .path = "/cgi/chopt.cgi?" + options.str(),
                           .script = "chopt \"" + lex_esc_str(options) + "\""});
}

int skv_chopt_raw(tvk_skv_t *s, cstr call, cstr value) {
    if (call.none() || value.none())
        return SKV_API_ERR_NULL_POINTER;
    return skv_request(s,
                       {.name = "skv_chopt_raw",
                        .function = SKV_FUNCTION_CHOPT_RAW,
                        .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                        .path = call.str() + value.str(),
                        .script = "chopt_raw \"" + lex_esc_str(call) + "\" \"" + lex_esc_str(value) + "\""});
}

namespace {

// Shared by the two calls below, which differ in the names they log. The query must arrive
// encoded, as skv_encode_querry leaves it.
int srv_chopt(tvk_skv_t *s, const char *name, const char *url_to_long, const std::string &query) {
    return skv_request(s, {.name = name,
                           .function = SKV_FUNCTION_SRV_CHOPT_RAW,
                           .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                           .path = "/cgi/srv-chopt?" + query,
                           .url_to_long = url_to_long});
}

} // namespace

int skv_srv_chopt_raw(tvk_skv_t *s, cstr name, cstr value) {
    return name.none() ? int{SKV_API_ERR_NULL_POINTER}
                       : srv_chopt(s, "skv_srv_chopt_raw", "skv_srv_chopt_raw: ERROR: url to long",
                                   skv_encode_querry(name, value));
}

int skv_srv_chopt_fmt(tvk_skv_t *s, const std::vector<std::pair<std::string, std::string>> &options) {
    if (options.empty())
        return SKV_API_ERR_NULL_POINTER;
    std::string query;
    // The pairs ("a", "1"), ("b", "") and ("c", "x y") become "a=1&b&c=x%20y". Their order is
    // kept, and a name given twice is sent twice.
    for (const auto &[name, value] : options)
        query += (query.empty() ? "" : "&") + skv_encode_querry(name, value);
    return srv_chopt(s, "skv_srv_chopt", "skv_srv_chopt_vfmt: ERROR: url to long", query);
}
