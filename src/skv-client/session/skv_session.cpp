#include "skv-client/session/skv_request.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "skv-client/session/http_req.h"

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>

namespace {

std::atomic<int> sessions_made, sessions_freed;

constexpr const char *HOST_NAMES[SKV_HOSTS] = {"host",   "host_virtual", "user01",
                                               "user02", "user03",       "user04"};

} // namespace

tvk_skv_t::tvk_skv_t() {
    info.api_version = "1.0";
    info.device_type = -1;
    scanner[SKV_HOST_VIRTUAL].host = "127.0.0.1:8080";
    sessions_made++;
}

tvk_skv_t::~tvk_skv_t() {
    sessions_freed++;
}

void skv_init(cstr user_agent) {
    tvk_http_init(user_agent);
}

void skv_de_init() {
    LogPrint(1, "skv_de_init:\n");
    tvk_http_de_init();
}

void skv_req_debug_info() {
    const int made = sessions_made, freed = sessions_freed;
    LogPrint(1, "skv_req_debug_info: alloc:free %i:%i\n", made, freed);
    LogPrint(1, "skv_req_debug_info: alloc-free %i\n", made - freed);
}

std::shared_ptr<tvk_skv_t> skv_new_req() {
    LogPrint(1, "skv_new_req: entry\n");
    auto s = std::make_shared<tvk_skv_t>();
    LogPrint(1, "skv_new_req: exit\n");
    return s;
}

std::shared_ptr<tvk_skv_t> skv_dup_req(tvk_skv_t *s) {
    skv_request_lock lock(s);
    if (!lock)
        return nullptr;
    auto copy = skv_new_req();
    std::ranges::copy(s->scanner, copy->scanner);
    copy->info = s->info;
    for (const std::string &option : copy->info.option_list)
        LogPrint(1, "skv_dup_req: >%s<\n", option.c_str());
    copy->open = s->open.load();
    LogPrint(1, "skv_dup_req: exit\n");
    return copy;
}

// --- Hosts ------------------------------------------------------------------------------------------------

int skv_set_host(tvk_skv_t *s, cstr host) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    if (host.none())
        LogPrint(1, "skv_set_host: entry WARNING no host\n");
    else
        LogPrint(1, "skv_set_host: entry ->%s<-\n", host.c_str());
    s->scanner[SKV_HOST].host = host.not_empty();
    if (!host.empty())
        skv_script_record(s, "SKV_SCRIPT: host \"%s\"\n", lex_esc_str(host).c_str());
    return 0;
}

int skv_set_proxy(tvk_skv_t *s, cstr proxy) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    s->scanner[SKV_HOST].proxy = proxy.not_empty();
    if (!proxy.empty())
        skv_script_record(s, "SKV_SCRIPT: proxy \"%s\"\n", lex_esc_str(proxy).c_str());
    return 0;
}

int skv_add_host(tvk_skv_t *s, cstr host, cstr proxy, int slot) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    if (slot < 0 || slot >= SKV_HOSTS)
        return SKV_API_ERR_UNKNOWN_HOST;
    s->scanner[slot].host = host.not_empty();
    s->scanner[slot].proxy = proxy.not_empty();
    return 0;
}

int skv_change_host(tvk_skv_t *s, int slot) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    if (slot < 0 || slot >= SKV_HOSTS || !s->scanner[slot].host)
        return SKV_API_ERR_UNKNOWN_HOST;
    s->host_id = slot;
    return 0;
}

std::optional<std::string> skv_get_host(const tvk_skv_t *s) {
    return s ? s->scanner[s->host_id].host : std::nullopt;
}

std::optional<std::string> skv_get_proxy(const tvk_skv_t *s) {
    return s ? s->scanner[s->host_id].proxy : std::nullopt;
}

std::optional<std::string> skv_get_id(const tvk_skv_t *s) {
    return s ? s->scanner[s->host_id].id : std::nullopt;
}

void skv_set_id(tvk_skv_t *s, cstr id) {
    if (s)
        s->scanner[s->host_id].id = id.not_empty();
}

int skv_str_to_host_id(cstr name) {
    for (int slot = 0; slot < SKV_HOSTS; slot++)
        if (name == HOST_NAMES[slot])
            return slot;
    return -1;
}

const char *skv_host_id_to_str(int slot, const char *fallback) {
    return slot >= 0 && slot < SKV_HOSTS ? HOST_NAMES[slot] : fallback;
}

// --- Stop and lock ----------------------------------------------------------------------------------------

void skv_set_stop(tvk_skv_t *s, int on) {
    LogPrint(1, "skv_set_stop: %d\n", on);
    if (s && on) {
        std::lock_guard lock(s->reqMutex);
        s->reqStop->set();
        // A session whose id never arrived, or whose end the scanner did not read, would keep it from
        // everybody: these two get a moment.
        if (s->req && (s->function == SKV_FUNCTION_OPEN || s->function == SKV_FUNCTION_CLOSE)) {
            auto &deadline = s->req->inet.deadline;
            deadline = std::min(deadline.load(), std::chrono::steady_clock::now() + std::chrono::seconds(1));
        } else if (s->req) {
            // It has a flag of its own: what was cut off must not pass for complete when the stop is taken
            // back.
            tvk_inet_stop(s->req->inet);
        }
    } else if (s) {
        s->reqStop->clear();
    }
    LogPrint(1, "skv_set_stop: exit\n");
}

int skv_get_stop(const tvk_skv_t *s) {
    return !s || s->reqStop->is_set();
}

int skv_stop(tvk_skv_t *s) {
    if (!s)
        return SKV_API_ERR_NULL_POINTER;
    LogPrint(1, "skv_stop: entry\n");
    skv_set_stop(s, 1);
    LogPrint(1, "skv_stop: exit\n");
    return 0;
}

skv_request_lock::skv_request_lock(tvk_skv_t *s, std::source_location at) : s_(s), at_(at) {
    if (!s)
        return;
    const auto log = [&](const char *what) {
        LogPrint(1, "SKV_LOCKING:skv_req_while_trylock: %p %s %s:%d\n", static_cast<void *>(s), what,
                 at.file_name(), static_cast<int>(at.line()));
    };
    log("entry");
    lock_ = std::unique_lock(s->skvMutex, std::try_to_lock);
    while (!lock_) {
        if (s->reqStop->wait_for(std::chrono::milliseconds(1))) {
            log("stop");
            return;
        }
        lock_ = std::unique_lock(s->skvMutex, std::try_to_lock);
    }
    log("exit ");
}

skv_request_lock::~skv_request_lock() {
    if (!lock_)
        return;
    const auto log = [this](const char *what) {
        LogPrint(1, "SKV_LOCKING:skv_req_unlock: %p %s %s:%d\n", static_cast<void *>(s_), what,
                 at_.file_name(), static_cast<int>(at_.line()));
    };
    log("entry ");
    lock_.unlock();
    log("exit  ");
}

// --- Recording --------------------------------------------------------------------------------------------

int skv_script_record(tvk_skv_t *s, const char *format, ...) {
    if (!s)
        return SKV_ERR_NULL_POINTER;
    va_list args;
    va_start(args, format);
    const std::string line = ktl::vformat(format, args);
    va_end(args);
    if (s->record)
        s->record_list.push_back(line);
    LogPrint(1, "%s", line.c_str());
    return 0;
}

void skv_set_record(tvk_skv_t *s, int on) {
    if (!s)
        return;
    if (!on && !s->record_list.empty()) {
        std::printf("%s start\n", "skv_script_record_list_print");
        for (const std::string &line : s->record_list)
            std::printf("%s%s", line.c_str(), line.ends_with('\n') ? "" : "\n");
        std::printf("%s end\n", "skv_script_record_list_print");
    }
    s->record_list.clear();
    s->record = on;
}
