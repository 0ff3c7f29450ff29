/*
 * Keeps the program's one remote-control endpoint in a shared pointer and forwards calls to it
 * after testing that pointer for null. Server and client are made in different ways, but both pass
 * through adopt, which installs the same stop handler and the same pair of set and get handlers.
 * Requests of the peer go from there to msg_remote_send, and a stop statement becomes a posted
 * signal. An init call has to come first: until then, and again after ktl_remote_ctrl_free, the
 * calls with a result give 1.
 */
#include "gui/toolkit/ktl_remote_ctrl.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/net/tvk_inet.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "common/ui_port.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/msg.h"

#include <cstdio>

std::shared_ptr<remote_ctrl_t> remote_ctrl;

namespace {

using entry_ptr = std::shared_ptr<remote_ctrl_entry_t>;

// The endpoint's stop flag goes along so that a stop can end a request that still waits for the
// main loop.
std::optional<std::string> hand_over(remote_ctrl_t &rc, const entry_ptr &entry, int akt, cstr value,
                                     bool set) {
    const char *name = set ? "remote_ctrl_set" : "remote_ctrl_get";
    std::printf("%s: entry\n", name);
    std::optional<std::string> answer = msg_remote_send(entry, akt, value, set, remote_ctrl_stop_flag(rc));
    std::printf("%s: exit\n", name);
    return answer;
}

std::optional<std::string> ktl_remote_ctrl_stop_func(void *, int akt, cstr) {
    if (akt == REMOTE_SET_STOP) {
        LogPrint(1, "ktl_remote_ctrl_stop: stop received\n");
        // Only posted, so the peer's statement does not wait for the handlers of the signal. Other
        // kinds than REMOTE_SET_STOP are ignored.
        ktl::post_to_main_thread([] { ktl::ui_port.signal("signal-stop", nullptr); });
    }
    return std::nullopt;
}

// The scanners are read for every caller, since the operator may define one at any time.
bool is_own_machine_or_scanner(const std::string &ip, const ktl::stop_flag &stop) {
    // A caller on this machine has the address that it called.
    if (ip.starts_with("127.") || tvk_inet_get_local_ip_for(ip) == ip)
        return true;
    // Without an environment the scanner directory is unknown, so only this machine passes.
    if (!KTL_ENV)
        return false;
    for (const std::string &id :
         dir_list_stored(KTL_ENV->path_cfg_scanner).value_or(std::vector<std::string>())) {
        ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, id);
        // Both addresses of a scanner count. A port is cut off before the lookup: "scan1:9100" is
        // looked up as "scan1", and without a colon the whole text is used.
        for (const std::string &address : {scanner.host, scanner.ip2})
            if (!address.empty() && tvk_inet_get_ip(address.substr(0, address.find(':')), stop) == ip)
                return true;
    }
    return false;
}

// The endpoint must not be null, since the handlers are attached to it at once. They are in place
// before anybody can start it.
void adopt(std::shared_ptr<remote_ctrl_t> endpoint) {
    remote_ctrl = std::move(endpoint);
    remote_ctrl_add_stop(*remote_ctrl, nullptr, ktl_remote_ctrl_stop_func);
    remote_ctrl_add_set_get(
        *remote_ctrl,
        [](remote_ctrl_t &rc, const entry_ptr &entry, int akt, cstr value) {
            return hand_over(rc, entry, akt, value, true);
        },
        [](remote_ctrl_t &rc, const entry_ptr &entry, int akt) {
            return hand_over(rc, entry, akt, nullptr, false);
        });
}

void log_instance(const char *call) {
    LogPrint(1, "%s: %p\n", call, static_cast<void *>(remote_ctrl.get()));
}

} // namespace

void ktl_remote_ctrl_server_init(int port) {
    if (!remote_ctrl) {
        LogPrint(1, "ktl_remote_ctrl_server_init: init\n");
        adopt(remote_ctrl_server_new(port));
        // The test holds a plain reference. A shared pointer stored inside the endpoint would keep
        // it alive after ktl_remote_ctrl_free.
        remote_ctrl_set_peer_test(*remote_ctrl, [&rc = *remote_ctrl](const std::string &ip) {
            return is_own_machine_or_scanner(ip, remote_ctrl_stop_flag(rc));
        });
    }
    log_instance("ktl_remote_ctrl_server_init");
}

// An existing endpoint stays, even a server, and then `host` and `port` are ignored.
void ktl_remote_ctrl_client_init(cstr host, int port) {
    if (!remote_ctrl)
        adopt(remote_ctrl_client_new(host, port));
    log_instance("ktl_remote_ctrl_client_init");
}

int ktl_remote_ctrl_start() {
    return remote_ctrl ? remote_ctrl_start(*remote_ctrl) : 1;
}

// The endpoint itself stays in place; only ktl_remote_ctrl_free lets go of it.
int ktl_remote_ctrl_stop() {
    return remote_ctrl ? remote_ctrl_stop(*remote_ctrl) : 1;
}

int ktl_remote_ctrl_set_port(int port) {
    if (!remote_ctrl)
        return 1;
    remote_ctrl_set_port(*remote_ctrl, port);
    return 0;
}

// Logs before the reset, while there is still an address to print. A later init makes a new
// endpoint.
void ktl_remote_ctrl_free() {
    if (remote_ctrl)
        log_instance("ktl_remote_ctrl_free");
    remote_ctrl.reset();
}

// `obj` is also the key by which the two functions below find the entry again.
int ktl_remote_ctrl_add_obj(cstr id, int typ, void *obj, remote_ctrl_set_func set, remote_ctrl_get_func get) {
    if (!remote_ctrl)
        return 1;
    remote_ctrl_add_obj(*remote_ctrl, id, typ, obj, std::move(set), std::move(get));
    return 0;
}

int ktl_remote_ctrl_rem_obj(void *obj) {
    return remote_ctrl ? remote_ctrl_rem_obj(*remote_ctrl, obj) : 1;
}

int ktl_remote_ctrl_rem_obj_all(void *obj) {
    if (!remote_ctrl)
        return 1;
    remote_ctrl_rem_obj_all(*remote_ctrl, obj);
    return 0;
}

int remote_send(cstr text) {
    dbg_printf("remote_ctrl_send: entry\n");
    if (!remote_ctrl)
        return 1;
    int result = remote_ctrl_send(*remote_ctrl, text);
    dbg_printf("remote_ctrl_send: exit >%d<\n", result);
    return result;
}
