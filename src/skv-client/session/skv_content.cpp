#include "skv-client/session/skv_content.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/net/remote_ctrl.h"
#include "base/text/tvk_text.h"
#include "skv-client/session/http_req.h"
#include "skv-client/session/skv_request.h"

#include <chrono>
#include <fcntl.h>

namespace {

int get_content(tvk_skv_t *s, int function, const std::string &path, std::optional<std::string> &content,
                std::string *content_type) {
    content.reset();
    const auto append = [&](std::string_view block) {
        if (!content)
            content.emplace();
        content->append(block);
        return 0;
    };
    return skv_locked(s, [&] {
        return skv_perform(*s, {.name = "skv_get_content",
                                .function = function,
                                .checks = {SKV_NEEDS_HOST, SKV_NEEDS_NO_STOP},
                                .path = path,
                                .on_block = append,
                                .any_type = true,
                                .content_type = content_type});
    });
}

// Scanners tell by this name what they are given.
constexpr const char *UPLOAD_FILE = "tmp-edip-user-scr";
constexpr int REMOTE_PORT = 8117;

int upload_script(cstr host, const std::string &header, cstr script) {
    const auto text = tvk_read_file_to_mem(script);
    if (!text)
        return SKV_API_ERR_FILE_OPEN;
    // The folder may be open to others: whatever they left under this name is not written to.
    tvk_unlink(UPLOAD_FILE);
    int result = SKV_API_ERR_WRITE_FILE;
    if (tvk_write_mem_to_file(UPLOAD_FILE, header + *text, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0600)
        >= 0) {
        const auto s = skv_new_req();
        skv_add_host(s.get(), host, nullptr, SKV_HOST);
        result = skv_cfg_upload(s.get(), UPLOAD_FILE);
    }
    tvk_unlink(UPLOAD_FILE);
    return result;
}

} // namespace

int skv_get_content(tvk_skv_t *s, cstr path, std::optional<std::string> &content, std::string *content_type) {
    if (content_type)
        content_type->clear();
    return get_content(s, SKV_FUNCTION_GET_CONTENT, path.str(), content, content_type);
}

int skv_ioshow(tvk_skv_t *s, cstr action, std::optional<std::string> &content) {
    return get_content(s, SKV_FUNCTION_IOSHOW, "/cgi/ioshow.cgi?" + action.str(), content, nullptr);
}

int do_edip_script(cstr host, cstr script) {
    return host.empty() ? int{SKV_API_ERR_NO_ADDR} : upload_script(host, "/*edip-user*/\n", script);
}

int do_edip_remote_script(cstr host, cstr script) {
    http_url_t url;
    if (host.empty() || tvk_http_parse_url(host, url) != 0)
        return SKV_API_ERR_NO_ADDR;
    const std::optional<std::string> own_address = tvk_inet_get_local_ip_for(url.host);
    if (!own_address)
        return SKV_API_ERR_CONNECT;

    const auto server = remote_ctrl_server_new(REMOTE_PORT);
    remote_ctrl_set_verbose(*server, true);
    if (remote_ctrl_start(*server) != 0)
        return SKV_API_ERR_MEMORY;
    const int result = upload_script(host,
                                     ktl::format("/*edip-user*/\nremote_ip = \"%s\";\nremote_port = %d;\n",
                                                 own_address->c_str(), REMOTE_PORT),
                                     script);
    if (result != 0)
        return result;
    dbg_printf("remote ctrl on\n");
    while (remote_ctrl_active(*server))
        remote_ctrl_stop_flag(*server).wait_for(std::chrono::seconds(1));
    dbg_printf("remote_ctrl exit\n");
    return 0;
}
