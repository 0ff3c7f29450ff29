#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "image/tvk_img_check.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/script/skv_script.h"
#include "skv-client/session/skv_content.h"

#include <algorithm>
#include <chrono>
#include <cstdarg>

namespace {

using script_t = skv_script_t;
using cmd_t = skv_script_cmd_t;

[[gnu::format(printf, 2, 3)]] void trace(const script_t &script, const char *format, ...) {
    if (!script.verbose)
        return;
    va_list args;
    va_start(args, format);
    std::vprintf(format, args);
    va_end(args);
}

// --- Commands. Each gives its result; what they trace goes on the line that begins with their name ---------

int nothing(script_t &, const cmd_t &) {
    return 0;
}

template <std::optional<std::string> (*get)(const tvk_skv_t *), int (*set)(tvk_skv_t *, cstr)>
int address(script_t &script, const cmd_t &cmd) {
    tvk_skv_t *s = script.skv.get();
    trace(script, ">%s<\n", cmd.text.empty() ? get(s).value_or("").c_str() : cmd.text.c_str());
    return cmd.text.empty() ? 0 : set(s, cmd.text);
}

int open(script_t &script, const cmd_t &) {
    const int result = skv_open(script.skv.get());
    if (result == 0)
        trace(script, ">%s<", skv_get_id(script.skv.get()).value_or("").c_str());
    trace(script, "\n");
    return result;
}

int scan(script_t &script, const cmd_t &) {
    tvk_skv_t *s = script.skv.get();
    int result = skv_scan(s);
    // A time-out counts as an error, too, so it ends the script.
    while (result == SKV_ERR_TIMEOUT && skv_script_check_err(s) == 0) {
        dbg_printf("skv exec: SKV_CMD_SCAN: repeat\n");
        skv_script_record(s, "SKV_SCRIPT: cmd_repeated\n");
        result = skv_scan(s);
    }
    return result;
}

// Into the file that is named, or the next one by number; it then gets the extension of what came.
int fetch(script_t &script, std::string name, const char *kind, int &count,
          int (*request)(tvk_skv_t *, cstr)) {
    tvk_skv_t *s = script.skv.get();
    if (name.empty())
        name = ktl::format("%s%s-%05d", script.path.c_str(), kind, count);
    else if (const auto dir = tvk_split_path(name); dir && !dir->empty() && cre_dir(nullptr, dir) != 0)
        return SKV_API_ERR_FILE_OPEN;
    count++;
    trace(script, ">%s<\n", name.c_str());
    if (const int result = request(s, name))
        return result;
    return tvk_rename(name, name + "." + tvk_get_img_ext(s->imgType)) == 0 ? 0 : int{SKV_API_ERR_WRITE_FILE};
}

int preview(script_t &script, const cmd_t &cmd) {
    return fetch(script, cmd.text, "preview", script.preview_cnt, skv_preview_to_file);
}

int image(script_t &script, const cmd_t &cmd) {
    return fetch(script, cmd.text, "image", script.image_cnt, skv_image_to_file);
}

int get(script_t &script, const cmd_t &cmd) {
    if (!cmd.text.empty())
        trace(script, ">%s< ", cmd.text.c_str());
    std::optional<std::string> description;
    const int result = skv_par_get(script.skv.get(), cmd.text, description);
    if (description)
        dbg_printf(">%s<", description->c_str());
    return result;
}

template <int (*request)(tvk_skv_t *, std::shared_ptr<skv_par_t> &, int)>
int get_set(script_t &script, const cmd_t &) {
    std::shared_ptr<skv_par_t> set;
    const int result = request(script.skv.get(), set, 0);
    if (set && script.verbose)
        skv_par_print_file(set.get(), stdout, SKV_PAR_ALL_MODES);
    return result;
}

template <int (*request)(tvk_skv_t *, std::string &)>
int get_str(script_t &script, const cmd_t &) {
    std::string settings;
    const int result = request(script.skv.get(), settings);
    if (!settings.empty())
        trace(script, ">%s<", settings.c_str());
    return result;
}

template <int (*request)(tvk_skv_t *, cstr)>
int send(script_t &script, const cmd_t &cmd) {
    trace(script, ">%s<\n", cmd.text.c_str());
    return request(script.skv.get(), cmd.text);
}

template <int id>
int side(script_t &script, const cmd_t &) {
    return skv_set_side_id(script.skv.get(), id);
}

// Until a document lies in the scanner, however long that takes.
int wait_for_document(tvk_skv_t *s, int (*ask)(tvk_skv_t *, int &)) {
    for (;;) {
        int yes = 0;
        s->err = ask(s, yes);
        if (skv_script_check_err(s) != 0 || yes)
            return s->err;
        skv_script_record(s, "SKV_SCRIPT: cmd_repeated\n");
        s->reqStop->wait_for(std::chrono::milliseconds(100));
    }
}

// The client does not record this question; a replay is to wait as well.
int ask_and_record(tvk_skv_t *s, int &yes) {
    skv_script_record(s, "SKV_SCRIPT: check document\n");
    return skv_check_document(s, yes);
}

int info(script_t &script, const cmd_t &cmd) {
    tvk_skv_t *s = script.skv.get();
    trace(script, "%s\n", cmd.arg == SKV_CMD_DOCUMENT ? "skvinfo document" : "");
    if (cmd.arg == SKV_CMD_DOCUMENT)
        return wait_for_document(s, skv_info_document);
    const int result = skv_info(s);
    if (result == 0 && script.verbose)
        skv_print_info(stdout, s->info, "         info");
    return result;
}

int movedoc(script_t &script, const cmd_t &cmd) {
    const bool eject = cmd.arg == SKV_CMD_EJECT;
    trace(script, "%s\n", eject ? "eject" : "rewind");
    return skv_move_doc(script.skv.get(), eject);
}

int check(script_t &script, const cmd_t &cmd) {
    tvk_skv_t *s = script.skv.get();
    int result = 0;
    switch (cmd.arg) {
    case SKV_CMD_IMAGE:
        trace(script, "image\n");
        if (result = skv_check_image(s); result == 0)
            trace(script, "         check image image_w:   %d\n         check image image_h:   %d\n",
                  s->image_w, s->image_h);
        return result;
    case SKV_CMD_DOCUMENT:
        trace(script, "document\n");
        return wait_for_document(s, ask_and_record);
    case SKV_CMD_PREVIEW:
        trace(script, "preview\n");
        if (result = skv_check_preview(s); result == 0)
            std::printf("         check image preview_w: %d\n         check image preview_h: %d\n",
                        s->preview_w, s->preview_h);
        return result;
    default:
        trace(script, "scan\n");
        return skv_check_scan(s);
    }
}

int wait(script_t &script, const cmd_t &cmd) {
    trace(script, "%d ms\n", cmd.arg);
    const bool stopped = script.skv->reqStop->wait_for(std::chrono::milliseconds(cmd.arg));
    return stopped ? int{SKV_API_ERR_INTERUPTED} : 0;
}

int session_id(script_t &script, const cmd_t &cmd) {
    trace(script, ">%s<\n", cmd.text.c_str());
    skv_set_id(script.skv.get(), cmd.text);
    return 0;
}

int events(script_t &script, const cmd_t &) {
    const int result = skv_events(script.skv.get());
    trace(script, " %s\n", script.skv->event_scanner.value_or("no event pending").c_str());
    return result;
}

int path(script_t &script, const cmd_t &cmd) {
    if (!cmd.text.empty())
        script.path = cmd.text;
    trace(script, ">%s<\n", script.path.c_str());
    return 0;
}

void print_content(const script_t &script, const std::optional<std::string> &content) {
    if (content)
        trace(script, " content = \n%s\n", content->c_str());
    else
        trace(script, " no content(1)\n");
}

int ioshow(script_t &script, const cmd_t &cmd) {
    std::optional<std::string> content;
    const int result = skv_ioshow(script.skv.get(), cmd.text, content);
    print_content(script, content);
    return result;
}

int get_content(script_t &script, const cmd_t &cmd) {
    std::optional<std::string> content;
    std::string type;
    const int result = skv_get_content(script.skv.get(), cmd.text, content, &type);
    if (!type.empty())
        trace(script, " cs=%s", type.c_str());
    print_content(script, content);
    return result;
}

template <int (*request)(tvk_skv_t *, cstr, cstr)>
int send_two(script_t &script, const cmd_t &cmd) {
    return request(script.skv.get(), cmd.text, cmd.text2);
}

template <int (*request)(tvk_skv_t *)>
int call(script_t &script, const cmd_t &) {
    return request(script.skv.get());
}

struct command_t {
    int cmd;
    const char *trace;
    int (*run)(script_t &script, const cmd_t &cmd);
    bool ends_round = false;
};
constexpr command_t commands[] = {
    {SKV_CMD_NOP, "SKV_CMD_NOP:\n", nothing},
    {SKV_CMD_HOST, "SKV_CMD_HOST: ", address<skv_get_host, skv_set_host>},
    {SKV_CMD_PROXY, "SKV_CMD_PROXY: ", address<skv_get_proxy, skv_set_proxy>},
    {SKV_CMD_OPEN, "SKV_CMD_OPEN:", open},
    {SKV_CMD_CLOSE, "SKV_CMD_CLOSE:\n", call<skv_close>},
    {SKV_CMD_PREVIEW, "SKV_CMD_PREVIEW: ", preview},
    {SKV_CMD_PREVIEW_SAVE_AS, "SKV_CMD_PREVIEW_SAVE_AS: ", preview},
    {SKV_CMD_IMAGE, "SKV_CMD_IMAGE: ", image},
    {SKV_CMD_IMAGE_SAVE_AS, "SKV_CMD_IMAGE_SAVE_AS:   ", image},
    {SKV_CMD_SCAN, "SKV_CMD_SCAN:\n", scan},
    {SKV_CMD_GET, "SKV_CMD_GET: ", get},
    {SKV_CMD_GET_ALL, "SKV_CMD_GET_ALL: ", get_set<skv_par_get_all>},
    {SKV_CMD_GET_STR_IMAGE_ALL, "SKV_CMD_GET_STR_IMAGE_ALL: ", get_str<skv_par_get_str_image_all>},
    {SKV_CMD_GET_STR_DEBUG_ALL, "SKV_CMD_GET_STR_DEBUG_ALL: ", get_str<skv_par_get_str_debug_all>},
    {SKV_CMD_GET_STR_ALL, "SKV_CMD_GET_STR_ALL: ", get_str<skv_par_get_str_all>},
    {SKV_CMD_GET_IMAGE_ALL, "SKV_CMD_GET_IMAGE_ALL: ", get_set<skv_par_get_image_all>},
    {SKV_CMD_GET_DEBUG_ALL, "SKV_CMD_GET_DEBUG_ALL: ", get_set<skv_par_get_debug_all>},
    {SKV_CMD_SET, "SKV_CMD_SET: ", send<skv_par_set>},
    {SKV_CMD_SET_SINGLE, "SKV_CMD_SET_SINGLE: ", send<skv_par_set_single>},
    {SKV_CMD_FRONT, "SKV_CMD_FRONT:\n", side<0>},
    {SKV_CMD_BACK, "SKV_CMD_BACK:\n", side<1>},
    {SKV_CMD_INFO, "SKV_CMD_INFO:", info},
    {SKV_CMD_MOVEDOC, "SKV_CMD_MOVEDOC:", movedoc},
    {SKV_CMD_CHECK, "SKV_CMD_CHECK:", check},
    {SKV_CMD_HALT, "SKV_CMD_HALT: exit skvscript\n", nothing, true},
    {SKV_CMD_WAIT, "SKV_CMD_WAIT: ", wait},
    {SKV_CMD_EXIT, "SKV_CMD_EXIT: exit skvscript\n", nothing, true},
    {SKV_CMD_SESSION_ID, "SKV_CMD_SESSION_ID: ", session_id},
    {SKV_CMD_EVENTS, "SKV_CMD_EVENTS:", events},
    {SKV_CMD_SENDCMD, "SKV_CMD_SENDCMD: ", send<skv_sendcmd>},
    {SKV_CMD_SHUTDOWN, "SKV_CMD_SHUTDOWN:", call<skv_shutdown>, true},
    {SKV_CMD_PATH, "SKV_CMD_PATH: ", path},
    {SKV_CMD_IOSHOW, "SKV_CMD_IOSHOW:", ioshow},
    {SKV_CMD_CHOPT_RAW, "SKV_CMD_CHOPT_RAW:", send_two<skv_chopt_raw>},
    {SKV_CMD_SRV_CHOPT_RAW, "SKV_CMD_CHOPT_RAW:", send_two<skv_srv_chopt_raw>},
    {SKV_CMD_GET_CONTENT, "SKV_CMD_GET_CONTENT:", get_content},
    {SKV_CMD_REBOOT, "SKV_CMD_REBOOT:", call<skv_reboot>, true},
    {SKV_CMD_VERBOSE, "SKV_CMD_VERBOSE:\n", nothing},
};

} // namespace

int skv_script_check_err(const tvk_skv_t *s) {
    if (!s) {
        dbg_printf("         skv_check_err:   ERROR null ptr\n");
        return 1;
    }
    std::printf("         skv_check_err:   ERROR %d %s\n", s->err, skv_err_str(s->err));
    if (s->status1)
        std::printf("         skv_check_err:   (1) >%s<\n", s->status1->c_str());
    if (s->status2)
        std::printf("         skv_check_err:   (2) >%s<\n", s->status2->c_str());
    return s->err == SKV_ERR_WARN_SCANNER ? 0 : s->err;
}

int skv_script_cmd(skv_script_t &script, const skv_script_cmd_t &cmd) {
    dbg_printf("%8d ", cmd.line);
    tvk_skv_t *s = script.skv.get();
    const auto *command = std::ranges::find(commands, cmd.cmd, &command_t::cmd);
    if (command == std::end(commands)) {
        trace(script, "skv exec:        unknown command %d\n", cmd.cmd);
        s->err = 0;
    } else {
        if (script.verbose || cmd.cmd == SKV_CMD_GET_DEBUG_ALL)
            std::printf("skv exec:        %s", command->trace);
        s->err = command->run(script, cmd);
        if (command->ends_round) {
            if (s->err != 0)
                skv_script_check_err(s);
            return 1;
        }
    }
    if (skv_script_check_err(s) == 0)
        return 0;
    trace(script, "         skv exec: error %d\n", s->err);
    return 2;
}

int skv_script_exec(skv_script_t *script) {
    if (!script)
        return SKV_PAR_ERR_NULL;
    tvk_time_t total;
    int count = 0, round = 0, result = 0;
    do {
        round++;
        if (script->host)
            skv_set_host(script->skv.get(), script->host);
        if (script->proxy)
            skv_set_proxy(script->skv.get(), script->proxy);
        for (const skv_script_cmd_t &cmd : script->list) {
            tvk_time_t time;
            result = skv_script_cmd(*script, cmd);
            std::printf("         skv_script_exec: runtime %12.3lfms", time.runtime_msec());
            if (result == 0)
                std::printf(" lpt %d", ++count);
            std::printf("\n\n");
            std::fflush(stdout);
            if (result != 0)
                break;
        }
        if (result == 2)
            dbg_printf("         skv_script_exec: ERROR exit\n");
    } while (result != 2 && round < script->loops);
    std::printf("         skv_script_exec: runtime total %12.3lfms\n", total.runtime_msec());
    std::printf("         skv_script_exec: loops %d (%d) \n\n", round, script->loops);
    return 0;
}
