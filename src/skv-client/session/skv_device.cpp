// Calls that act on the scanner as a device: reboot, shutdown, uploads and the document in it.
#include "skv-client/session/skv_request.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "skv-client/session/http_req.h"

#include <sys/stat.h>

int skv_reboot(tvk_skv_t *s) {
    return skv_locked(s, [s] {
        const int result = skv_perform(*s, {.name = "skv_reboot",
                                            .function = SKV_FUNCTION_REBOOT,
                                            .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                                            .path = "/cgi/reboot.cgi"});
        if (result == 0)
            s->open = 0;
        return result;
    });
}

int skv_shutdown(tvk_skv_t *s) {
    return skv_locked_reopen(s, "skv_shutdown", [s] {
        const int result = skv_perform(*s, {.name = "skv_shutdown",
                                            .function = SKV_FUNCTION_SHUTDOWN,
                                            .checks = {SKV_NEEDS_HOST, SKV_NEEDS_ID, SKV_NEEDS_NO_STOP},
                                            .path = "/cgi/shutdown?",
                                            .after_id = ""});
        if (result == 0)
            s->open = 0;
        return result;
    });
}

int skv_move_doc(tvk_skv_t *s, int eject) {
    const std::string how = eject ? "eject" : "rewind";
    // A session that was never opened is like one that the scanner forgot: the call opens it.
    constexpr skv_check_t needs_id{skv_check_t::id, SKV_ERR_SESSION_ID, "no session id"};
    const int result = skv_request(s, {.name = "skv_move_doc",
                                       .function = SKV_FUNCTION_MOVE_DOC,
                                       .checks = {SKV_NEEDS_HOST, needs_id, SKV_NEEDS_NO_STOP},
                                       .path = "/cgi/movedoc?",
                                       .after_id = "+" + how,
                                       .script = "movedoc " + how});
    if (result != 0)
        LogPrint(1, "skv_move_doc: ERROR %d\n", result);
    LogPrint(1, "skv_move_doc: exit(%d)\n", result);
    return result;
}

int skv_do_move_doc(cstr host, cstr proxy, int eject) {
    if (host.empty()) {
        dbg_printf("skv_do_move_doc: missing scanner address\n");
        return 1;
    }
    const auto s = skv_new_req();
    skv_set_host(s.get(), host);
    skv_set_proxy(s.get(), proxy);
    if (skv_open(s.get()) != 0 && !s->open)
        return 1;
    const int result = skv_move_doc(s.get(), eject);
    skv_close(s.get());
    return result != 0;
}

// --- Uploads ----------------------------------------------------------------------------------------------

namespace {

// Inside the quotes of a part's header.
std::string quoted_name(cstr path) {
    return percent_encode(path.view(), [](unsigned char c) { return c != '"' && c != '\r' && c != '\n'; });
}

// Scanners expect these bytes: dashes of their own before the boundary, and a length that leaves out the line
// end after the file.
int add_file(http_req_t &req, cstr path) {
    struct stat st {};
    if (tvk_stat(path, st) != 0 || !S_ISREG(st.st_mode) || st.st_size == 0) {
        LogPrint(1, "tvk_http_set_content: can't stat >%s<\n", path.c_str());
        LogPrint(1, "updateHttpThread: File %s not found\n", path.c_str());
        return SKV_API_ERR_STAT_FILE;
    }
    const std::string head = "----Vemmelstrad\r\n"
                             "Content-Disposition: form-data; name=\"files\"; filename=\""
                             + quoted_name(path)
                             + "\"\r\n"
                               "Content-Type: application/octet-stream\r\n\r\n";
    const std::string end = "----Vemmelstrad--\r\n";
    req.type = "POST";
    req.header = {"Content-Type: multipart/form-data; boundary=Vemmelstrad",
                  "Content-Length: "
                      + std::to_string(head.size() + static_cast<std::size_t>(st.st_size) + end.size())};
    req.content = {{.text = head}, {.is_file = true, .text = path.str()}, {.text = end}};
    return 0;
}

// The code of the "Status:" line; 0 for a reply without one.
int read_result(tvk_skv_t &s, std::string_view reply) {
    while (!reply.empty()) {
        const std::size_t end = std::min(reply.find('\n'), reply.size());
        if (skv_parse_status_line(s, std::string(reply.substr(0, end))))
            return s.err;
        reply.remove_prefix(std::min(end + 1, reply.size()));
    }
    return s.err = 0;
}

int upload(tvk_skv_t *s, const char *path, cstr file) {
    if (file.none())
        return SKV_API_ERR_NULL_POINTER;
    return skv_locked(s, [&] {
        std::string reply, type;
        const int result = skv_perform(*s, {.name = "skv_upload",
                                            .function = SKV_FUNCTION_UPLOAD,
                                            .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                                            .path = path,
                                            .prepare =
                                                [&](http_req_t &req) {
                                                    req.send_count = &s->send_count;
                                                    return add_file(req, file);
                                                },
                                            .on_block =
                                                [&](std::string_view block) {
                                                    std::fwrite(block.data(), 1, block.size(), stdout);
                                                    if (ktl::equal_ignoring_case(type, "text/plain"))
                                                        reply += block.substr(0, 65536 - reply.size());
                                                    return 0;
                                                },
                                            .any_type = true,
                                            .content_type = &type});
        if (result != 0) {
            LogPrint(1, "_skv_upload: ERROR %d\n", result);
            return result;
        }
        return read_result(*s, reply);
    });
}

} // namespace

int skv_upload(tvk_skv_t *s, cstr file) {
    return upload(s, "/cgi/upload?reboot?short", file);
}

int skv_cfg_upload(tvk_skv_t *s, cstr file) {
    return upload(s, "/cgi/cfg-upload", file);
}

int skv_firmware_upload(tvk_skv_t *s, cstr file) {
    return upload(s, "/cgi/upload", file);
}
