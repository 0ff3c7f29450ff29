/*
 * Sends settings to the scanner and reads values and descriptions back, building sets of entries
 * from them. The public functions that talk to the scanner go through skv_locked_reopen, directly
 * or by way of another, and leave the work to helpers that expect the session's lock to be held.
 * These describe a request with par_call, hand it to skv_perform and get the reply line by line
 * through on_line. Reading a whole set may switch the scanner to other modes for a while, to learn
 * descriptions it does not give in the current one. Checks of a finished set run after the lock
 * has been released.
 */
#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/session/skv_request.h"

#include <algorithm>

namespace {

// Counts the name, the colon and the value together, for skv_par_set_ext alone: 127 characters
// pass and 128 are refused.
constexpr std::size_t longest_item = 127;

// The argument follows the session id behind a "+", so "dpi:300" is sent as "+dpi:300". Each of
// these requests needs a host, a session id and no pending stop.
skv_call_t par_call(const tvk_skv_t &s, const char *name, int function, const char *resource,
                    const std::string &argument) {
    return {.name = name,
            .function = function,
            .checks = {SKV_NEEDS_HOST, SKV_NEEDS_ID, SKV_NEEDS_NO_STOP},
            .path = std::string("/cgi/") + resource + skv_back(s) + '?',
            .after_id = '+' + argument};
}

// What goes into one request each: items up to its longest URL.
std::vector<std::string> split_to_requests(const tvk_skv_t &s, std::string_view str) {
    // Measured with an empty argument, so what is left of the URL belongs to the items alone.
    const std::size_t room = skv_url_room(s, par_call(s, "skv_par_set", SKV_FUNCTION_PAR_SET, "set", ""));
    std::vector<std::string> pieces;
    while (str.size() > room) {
        // A "+" at index room still serves, as the piece before it has exactly room characters.
        // With room 10, "dpi:300+docmode:0" is cut at index 7, and the remaining nine characters
        // go as the last piece.
        std::size_t end = str.rfind('+', room);
        if (end == str.npos)
            end = str.find('+'); // an item that is too long goes alone, and is refused
        if (end == str.npos)
            break;
        pieces.emplace_back(str.substr(0, end));
        str.remove_prefix(end + 1);
    }
    // Also reached with an empty string, so there is always at least one piece.
    pieces.emplace_back(str);
    return pieces;
}

// These need the session's lock.

int set_locked(tvk_skv_t &s, const char *name, int function, const std::string &str, bool record) {
    // A request is written to the script only if record is set; the ones that merely switch modes
    // to ask for descriptions pass false.
    skv_call_t call = par_call(s, name, function, "set", str);
    if (record)
        call.script = "set \"" + lex_esc_str(str) + '"';
    if (s.side_id == 0) // a login page has set nothing; but simulated scanners know no settings of the back
        call.on_line = [](const std::string &) { return 0; };
    return skv_perform(s, call);
}

// Settings of any length, in order. The scanner judges each by what is in force: what it refused may be right
// after the last, and is sent again then.
int set_all_locked(tvk_skv_t &s, std::string_view str) {
    std::vector<std::string> pieces = split_to_requests(s, str);
    // With a single piece nothing comes after it that could make it right, so sending it again
    // would be pointless.
    bool last_time = pieces.size() == 1;
    std::optional<skv_result_t> remark; // a warning, or what stays refused
    // Runs at most twice. If the first of three pieces is refused, the second pass sends that one
    // alone, and a further refusal becomes the remark.
    for (;; last_time = true) {
        std::vector<std::string> refused;
        for (const std::string &piece : pieces) {
            const int code = set_locked(s, "skv_par_set", SKV_FUNCTION_PAR_SET, piece, true);
            if (skv_par_refused(code) && !last_time)
                refused.push_back(piece);
            else if (skv_par_refused(code) || (code && s.err_typ == SKV_TYP_WARNING))
                remark = skv_result(s);
            else if (code)
                return code;
        }
        if (refused.empty())
            break;
        pieces = std::move(refused);
    }
    // A later piece that succeeded may have replaced the session's result, so the latest remark is
    // put back for the caller to see.
    if (remark)
        skv_result(s) = *remark;
    return s.err;
}

// Compares the text before the colon, without blanks around it and without regard to case. A modes
// prefix is removed first, or its colon would be taken for the one behind the name.
bool describes(std::string_view line, std::string_view name) {
    line = skv_par_description(line);
    return ktl::equal_ignoring_case(tvk_str_trim(std::string(line.substr(0, line.find(':')))), name);
}

// Asks for settings and hands out the description of one of them, if there is one. Some scanners describe all
// that they have, whatever they are asked for: then it is the first unless one has a name that was asked for.
int get_locked(tvk_skv_t &s, const char *name, int function, const std::string &names,
               std::optional<std::string> &line, const std::string &script = {}) {
    line.reset();
    skv_call_t call = par_call(s, name, function, "get", names);
    call.script = script;
    call.is_list = true;
    // names may hold several settings, and a line that describes any of them will do.
    const std::vector<std::string> asked = skv_par_str_split(names);
    call.on_line = [&](const std::string &text) {
        LogPrint(1, "%s: ->%s<-\n", name, text.c_str());
        // If "dpi" was asked for and "brightness" comes first, that line is kept until the one for
        // "dpi" replaces it and ends the reading. The line may thus describe another setting, so
        // callers that need the right one test it with describes.
        const bool found =
            std::ranges::any_of(asked, [&](const std::string &setting) { return describes(text, setting); });
        if (found || !line)
            line = text;
        return found ? int{SKV_LAST_LINE} : 0;
    };
    return skv_perform(s, call);
}

// Changes the set only if the line describes the setting asked for; an empty name accepts whatever
// came. An entry that exists is parsed in place, so pointers to it stay valid, which
// check_dpi_mode needs.
int refresh_locked(tvk_skv_t &s, skv_par_t &set, cstr name, unsigned modes) {
    std::optional<std::string> line;
    int result = get_locked(s, "skv_par_refresh", SKV_FUNCTION_PAR_REFRESH, name.str(), line);
    if (!line || (!name.empty() && !describes(*line, name.view())))
        return result;
    if (skv_par_entry_t *entry = skv_par_get_entry(&set, name))
        skv_par_entry_parse(*entry, *line, modes);
    else
        skv_par_add_entry_from_str(&set, *line, modes);
    return result;
}

// The resolution is a list in one mode and a range in the other, and the scanner describes only the current
// one. Asks for both, and leaves the scanner as it was.
void check_dpi_mode(tvk_skv_t &s, skv_par_t &set, unsigned modes) {
    const skv_par_entry_t *dpi_mode = skv_par_get_entry(&set, "dpi_mode");
    const skv_par_entry_t *dpi = skv_par_get_entry(&set, "dpi");
    if (!dpi_mode || !dpi) {
        LogPrint(1, "skv_par_check_dpi_mode: WARNING no setting %s\n", dpi_mode ? "dpi" : "dpi_mode");
        return;
    }
    // Every further request to a silent scanner would take the whole time limit again.
    auto answers = [&] { return s.err != SKV_API_ERR_TCPIP_READ_TIMEOUT; };
    // After a timeout this does nothing, so s.err keeps the timeout and each later step is skipped
    // as well.
    auto send = [&](const std::string &item) {
        if (answers())
            set_locked(s, "skv_par_set", SKV_FUNCTION_PAR_SET, item, false);
    };
    // Copies are needed because refreshing "dpi" overwrites the value in the very entry that dpi
    // points to.
    std::string old_mode = dpi_mode->par, old_dpi = dpi->par;
    // Modes that the scanner does not list are not tried. After both rounds the entry for "dpi"
    // has the list and the range, since parsing adds to its types.
    for (const char *mode : {"flexible", "fixed"}) {
        if (skv_par_entry_enum_exist(dpi_mode, mode)) {
            send(std::string("dpi_mode:") + mode);
            if (answers())
                refresh_locked(s, set, "dpi", modes);
        }
    }
    // The mode goes back before the resolution, in the set as well as at the scanner, because the
    // old resolution need only be valid in the old mode.
    skv_par_set_par(&set, "dpi_mode", old_mode);
    send("dpi_mode:" + old_mode);
    skv_par_set_par(&set, "dpi", old_dpi);
    send("dpi:" + old_dpi);
}

// In document mode "1", "5" or "6" the scanner describes few paper sizes or none, and a stored one would find
// no place. Asks in the mode that has them all, and leaves the scanner as it was.
void check_document_mode(tvk_skv_t &s, skv_par_t &set, unsigned modes) {
    const skv_par_entry_t *docmode = skv_par_get_entry(&set, "docmode");
    const std::string old_mode = docmode ? docmode->par : "";
    // Without a "docmode" old_mode is empty and the first test already returns, so the second is
    // never reached with a null entry.
    if ((old_mode != "1" && old_mode != "5" && old_mode != "6") || !skv_par_entry_enum_exist(docmode, "0"))
        return;
    const skv_par_entry_t *docsize = skv_par_get_entry(&set, "docsize");
    // Copied before the refresh, which may replace the value by the first of the new list.
    const std::string old_size = docsize ? docsize->par : "";
    set_locked(s, "skv_par_set", SKV_FUNCTION_PAR_SET, "docmode:0", false);
    if (s.err == SKV_API_ERR_TCPIP_READ_TIMEOUT)
        return;
    refresh_locked(s, set, "docsize", modes);
    // The size follows after the mode, as the scanner judges it by the mode in force. Without an
    // old size only the mode is put back.
    set_locked(s, "skv_par_set", SKV_FUNCTION_PAR_SET, "docmode:" + old_mode, false);
    if (old_size.empty())
        return;
    skv_par_set_par(&set, "docsize", old_size);
    set_locked(s, "skv_par_set", SKV_FUNCTION_PAR_SET, "docsize:" + old_size, false);
}

// The script text goes into the middle of a command name, so "image_" gives "get_image_all". The
// modes are given to the set, its entries and their listed values.
struct par_list_t {
    const char *name; // for the scanner
    const char *script;
    unsigned modes;
};
constexpr par_list_t settings{"settings", "", 1}, image_settings{"image_settings", "image_", 2},
    debug{"debug", "debug_", 3};

// out stays null unless the list was read and the session survived the further questions. Expects
// the lock, and leaves checking the set to the caller.
int get_all_locked(tvk_skv_t &s, std::shared_ptr<skv_par_t> &out, const par_list_t &list, int check_par,
                   const std::string &script = {}) {
    out = nullptr;
    auto set = std::make_shared<skv_par_t>();
    set->modes = list.modes;
    set->check_par = check_par;
    set->host = skv_get_host(&s);
    set->proxy = skv_get_proxy(&s);
    skv_call_t call = par_call(s, "skv_par_get_all_common", SKV_FUNCTION_GET_ALL, "get", list.name);
    call.script = script;
    call.is_list = true;
    bool any = false;
    call.on_line = [&](const std::string &line) {
        any = true;
        LogPrint(1, "skv_par_get_all_common: ->%s<-\n", line.c_str());
        const std::string description(skv_par_description(line));
        return description.empty() ? 0 : skv_par_add_entry_from_str(set.get(), description, list.modes);
    };
    const int result = skv_perform(s, call);
    // A result other than 0 does not by itself discard the set: if the reply counts and lines have
    // come, the set is handed out along with that result.
    if (!skv_reply_counts(s, result) || (result && !any))
        return result;
    // Filled in while the session still shows the outcome of the extra requests, because
    // afterwards it is to show that of the main one again.
    int broken = 0;
    const auto ask_in_other_modes = [&] {
        check_dpi_mode(s, *set, list.modes);
        check_document_mode(s, *set, list.modes);
        // That the scanner refuses a value is no reason to do without its settings; a broken connection
        // and a forgotten session are.
        if (s.err_typ == SKV_TYP_CLIENT || s.err == SKV_ERR_SESSION_ID)
            broken = s.err;
    };
    skv_keeping_result(s, ask_in_other_modes);
    // The list itself was read, but a set without a working session is withheld, and the error is
    // written into the session by hand.
    if (broken) {
        s.err_typ = SKV_TYP_CLIENT;
        return s.err = broken;
    }
    out = std::move(set);
    return result;
}

int get_all(tvk_skv_t *s, const char *name, const par_list_t &list, std::shared_ptr<skv_par_t> &set,
            int check_par) {
    set = nullptr;
    int result = skv_locked_reopen(s, name, [&] {
        return get_all_locked(*s, set, list, check_par, std::string("get_") + list.script + "all");
    });
    // Must wait until the lock is released, as the check's rules may talk to the scanner and take
    // the lock themselves.
    if (set && check_par)
        skv_par_check(set.get(), 0);
    return result;
}

int get_str_all(tvk_skv_t *s, const char *name, const par_list_t &list, std::string &out) {
    return skv_locked_reopen(s, name, [&] {
        // Cleared inside the lambda, so that a further run of it would not add to what an earlier
        // one collected.
        out.clear();
        skv_call_t call =
            par_call(*s, "skv_par_get_str_all_common", SKV_FUNCTION_PAR_GET_STR_ALL, "get", list.name);
        call.script = std::string("get_str_") + list.script + "all";
        call.is_list = true;
        call.on_line = [&](std::string_view line) {
            line = skv_par_description(line);
            if (line.empty())
                return 0;
            auto skip_blanks = [&] {
                while (!line.empty() && ktl::is_space(line.front()))
                    line.remove_prefix(1);
            };
            skip_blanks();
            // From "dpi: 300 [range] 50 600" this takes "dpi" as the item and, after the colon and
            // blanks, "300" as the value up to the next blank.
            std::string_view item = line.substr(0, line.find(':'));
            // Without a colon the item is the whole line, and the limit keeps the extra character
            // from reaching past its end. The value is then empty, which ends the request with an
            // error.
            line.remove_prefix(std::min(item.size() + 1, line.size()));
            skip_blanks();
            std::string_view value = line.substr(0, line.find_first_of(" \t\r\n\v\f"));
            if (item.empty() || value.empty()) {
                LogPrint(1, "skv_par_get_str_all_common: ERROR get parameter\n");
                return int{SKV_API_ERR_GET_PAR};
            }
            skv_par_str_append(out, item, value);
            return 0;
        };
        return skv_perform(*s, call);
    });
}

// Why a single setting cannot be asked for or sent; 0 when it can.
int check_entry(const skv_par_entry_t *entry, const char *caller) {
    int error = 0;
    const char *text = nullptr;
    if (!entry || !entry->skv_par) {
        text = entry ? "null ptr(2)" : "null ptr(1)";
        error = SKV_PAR_ERR_NULL;
    } else if (!entry->skv_par->host || !entry->skv_par->skv) {
        text = entry->skv_par->host ? "no skv" : "no host";
        error = SKV_API_ERR_NO_ADDR;
    }
    if (error)
        LogPrint(1, "%s: %s\n", caller, text);
    return error;
}

} // namespace

// These codes judge the values sent and not the connection, so set_all_locked goes on after them
// and may send the piece again.
bool skv_par_refused(int code) {
    return code == SKV_ERR_INVALID_SET || code == SKV_ERR_WRONG_SET || code == SKV_ERR_USER_DOCSIZE
           || code == SKV_ERR_RCC_CONFLICT || code == SKV_ERR_FILEFORMAT;
}

int skv_par_set(tvk_skv_t *s, cstr str) {
    return skv_locked_reopen(s, "skv_par_set", [&] { return set_all_locked(*s, str.view()); });
}

// Sends each item in a request of its own, so one refusal does not hold up the others. Refusals
// are logged and the result is still 0; only a failed lock or a timeout ends the loop and is
// returned.
int skv_par_set_single(tvk_skv_t *s, cstr str) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    for (const std::string &item : skv_par_str_split(str.view())) {
        if (item.empty())
            continue;
        dbg_printf("set >%s<\n", item.c_str());
        int result = skv_par_set(s, item);
        if (result == SKV_API_ERR_LOCK_FAILED || result == SKV_API_ERR_TCPIP_READ_TIMEOUT)
            return result;
        if (result)
            LogPrint(1, "ERROR %d skv_par_set failed >%s<\n%s\n", result, item.c_str(),
                     skv_build_status_text(s, "_skv_par_set_single").c_str());
    }
    return 0;
}

int skv_par_set_ext(tvk_skv_t *s, cstr name, cstr value) {
    if (!s || name.none() || value.none()) {
        if (s)
            LogPrint(1, "skv_par_set_ext: ERROR %s null pointer\n", name.none() ? "set" : "par");
        return SKV_API_ERR_NULL_POINTER;
    }
    std::string item = name.str() + ':' + value.c_str();
    if (item.size() > longest_item) {
        LogPrint(1, "skv_par_set_ext: ERROR par+set to long\n");
        return SKV_API_ERR_SET_PAR_TO_LONG;
    }
    return skv_par_set(s, item);
}

// out is emptied before the lock is asked for, so it holds nothing old if that fails. Even with
// several names it receives one description.
int skv_par_get(tvk_skv_t *s, cstr names, std::optional<std::string> &out) {
    out.reset();
    return skv_locked_reopen(s, "skv_par_get", [&] {
        return get_locked(*s, "skv_par_get", SKV_FUNCTION_PAR_GET, names.str(), out, "get " + names.str());
    });
}

int skv_par_get_str_all(tvk_skv_t *s, std::string &out) {
    return get_str_all(s, "skv_par_get_str_all", settings, out);
}

int skv_par_get_str_image_all(tvk_skv_t *s, std::string &out) {
    return get_str_all(s, "skv_par_get_str_image_all", image_settings, out);
}

int skv_par_get_str_debug_all(tvk_skv_t *s, std::string &out) {
    return get_str_all(s, "skv_par_get_str_debug_all", debug, out);
}

int skv_par_refresh(tvk_skv_t *s, skv_par_t *set, cstr name, unsigned modes) {
    if (!set) {
        LogPrint(1, "skv_par_refresh: skv_par null pointer\n");
        return SKV_API_ERR_NULL_POINTER;
    }
    return skv_locked_reopen(s, "skv_par_refresh", [&] { return refresh_locked(*s, *set, name, modes); });
}

// A reply that describes some other setting leaves the entry untouched, but the request's result
// is returned all the same.
int skv_par_entry_refresh(skv_par_entry_t *entry) {
    if (int error = check_entry(entry, "skv_par_entry_refresh"))
        return error;
    // A pointer of its own keeps the session alive for the whole call, even if the set gives it up
    // meanwhile.
    std::shared_ptr<tvk_skv_t> s = entry->skv_par->skv;
    return skv_locked_reopen(s.get(), "skv_par_entry_refresh", [&] {
        std::optional<std::string> line;
        int result =
            get_locked(*s, "skv_par_entry_refresh", SKV_FUNCTION_PAR_ENTRY_REFRESH, entry->set, line);
        if (line && describes(*line, entry->set))
            skv_par_entry_parse(*entry, *line, entry->modes);
        return result;
    });
}

// Sends the entry's current value as it stands. It is not recorded in the script, and a refusal is
// returned without a second try.
int skv_par_entry_emit(skv_par_entry_t *entry) {
    if (int error = check_entry(entry, "skv_par_entry_emit"))
        return error;
    std::shared_ptr<tvk_skv_t> s = entry->skv_par->skv;
    return skv_locked_reopen(s.get(), "skv_par_entry_emit", [&] {
        return set_locked(*s, "skv_par_entry_emit", SKV_FUNCTION_PAR_ENTRY_EMIT,
                          entry->set + ':' + entry->par, false);
    });
}

// The set gets host and proxy here but no session, so skv_par_entry_refresh and skv_par_entry_emit
// return an error for its entries until skv is filled in.
int skv_par_get_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par) {
    return get_all(s, "skv_par_get_all", settings, set, check_par);
}

int skv_par_get_image_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par) {
    return get_all(s, "skv_par_get_image_all", image_settings, set, check_par);
}

int skv_par_get_debug_all(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par) {
    return get_all(s, "skv_par_get_debug_all", debug, set, check_par);
}

int skv_par_get_all_ext(tvk_skv_t *s, std::shared_ptr<skv_par_t> &set, int check_par) {
    set = nullptr;
    // Serves for its name and its checks and is never performed. The requests themselves are built
    // in get_all_locked.
    const skv_call_t call{
        .name = "skv_par_get_all_ext",
        .checks = {{{skv_check_t::host, SKV_API_ERR_NO_ADDR, "ERROR no host"},
                    {skv_check_t::id, SKV_API_ERR_NO_SESSION_ID, "ERROR no session id"},
                    {skv_check_t::no_stop, SKV_API_ERR_INTERUPTED, "WARNING request stopped"}}}};
    int result = skv_locked_reopen(s, call.name, [&] {
        if (int error = skv_check_needs(*s, call))
            return error;
        skv_script_record(s, "SKV_SCRIPT: get_ext_all\n");
        std::shared_ptr<skv_par_t> image;
        // Not every scanner has them, but one that is silent would stay so.
        int code = get_all_locked(*s, image, image_settings, 0);
        if (code != SKV_API_ERR_TCPIP_READ_TIMEOUT)
            code = get_all_locked(*s, set, settings, 0);
        if (!set)
            skv_script_record(s, "SKV_SCRIPT: get_ext_all exit(%d)\n", code);
        else if (image)
            skv_par_merge(set.get(), image.get());
        return code;
    });
    if (!set)
        return result;
    // The rules parsed below find the scanner and their file through these members, so they are
    // filled in first. The set then shares ownership of the session.
    set->skv = s->shared_from_this();
    set->home = s->home;
    set->par_check_file = s->par_check_file;
    skv_par_set_active_mode(set.get(), 1);
    skv_par_check_parse_main(set.get()); // its rules may talk to the scanner, which takes the session's lock
    // Both sets were read with check_par 0; the caller's choice takes effect only now that the
    // rules are in place.
    set->check_par = check_par;
    if (check_par)
        skv_par_check(set.get(), 0);
    return result;
}
