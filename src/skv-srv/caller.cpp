#include "caller.h"

#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"
#include "state.h"
#include "trace.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <memory>
#include <netdb.h>
#include <sstream>
#include <sys/socket.h>
#include <unistd.h>

namespace srv {

namespace {

// Of a numeric address; a name may lead anywhere.
bool is_own_address(const std::string &host) {
    in_addr v4{};
    if ((host.starts_with("127.") && ::inet_pton(AF_INET, host.c_str(), &v4) == 1) || host == "::1")
        return true;
    ifaddrs *first = nullptr;
    if (::getifaddrs(&first) != 0)
        return false;
    std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> guard(first, ::freeifaddrs);
    for (const ifaddrs *each = first; each; each = each->ifa_next) {
        int family = each->ifa_addr ? each->ifa_addr->sa_family : AF_UNSPEC;
        socklen_t size = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
        char address[NI_MAXHOST];
        if ((family == AF_INET || family == AF_INET6)
            && ::getnameinfo(each->ifa_addr, size, address, sizeof address, nullptr, 0, NI_NUMERICHOST) == 0
            && host == address)
            return true;
    }
    return false;
}

// Whether a page of this service holds the link that was followed.
bool is_own_page(std::string page) {
    const std::string own = current_state().port, port = own.substr(own.rfind(':'));
    constexpr std::string_view scheme = "http://";
    if (!page.starts_with(scheme))
        return false;
    page = page.substr(scheme.size(), page.find('/', scheme.size()) - scheme.size());
    if (port == ":80" && !page.ends_with(port)) // browsers leave it out
        page += port;
    if (!page.ends_with(port))
        return false;
    const std::string host = page.substr(0, page.size() - port.size());
    return host == "localhost" || is_own_address(host);
}

// One end of a connection as the kernel's tables write it, also where an IPv6 socket speaks IPv4.
std::string table_address(const sockaddr_storage &end, bool as_ipv6) {
    const auto &v4 = reinterpret_cast<const sockaddr_in &>(end);
    const auto &v6 = reinterpret_cast<const sockaddr_in6 &>(end);
    if (end.ss_family == AF_INET)
        return ktl::format("%s%08X:%04X", as_ipv6 ? "0000000000000000FFFF0000" : "", v4.sin_addr.s_addr,
                           ntohs(v4.sin_port));
    const std::uint32_t *words = v6.sin6_addr.s6_addr32;
    return ktl::format("%08X%08X%08X%08X:%04X", words[0], words[1], words[2], words[3], ntohs(v6.sin6_port));
}

// Whose process holds the other end of a connection within this machine. None when nobody does: a socket that
// was closed behind its request would count as root's.
std::optional<uid_t> account_behind(int socket) {
    sockaddr_storage own{}, caller{};
    socklen_t own_size = sizeof own, caller_size = sizeof caller;
    if (::getsockname(socket, reinterpret_cast<sockaddr *>(&own), &own_size) != 0
        || ::getpeername(socket, reinterpret_cast<sockaddr *>(&caller), &caller_size) != 0)
        return std::nullopt;
    for (const bool ipv6 : {false, true, false, true}) { // a table may change while it is read
        const std::string ends = table_address(caller, ipv6) + ' ' + table_address(own, ipv6) + ' ';
        std::istringstream table(
            tvk_read_file_to_mem(ipv6 ? "/proc/net/tcp6" : "/proc/net/tcp").value_or(""));
        for (std::string line; std::getline(table, line);) {
            const std::size_t at = line.find(ends);
            if (at == line.npos)
                continue;
            // State, queues, timer, repetitions, account, time-out, and the socket's file.
            std::istringstream fields(line.substr(at + ends.size()));
            std::string skipped, file;
            uid_t account = 0;
            if (fields >> skipped >> skipped >> skipped >> skipped >> account >> skipped >> file
                && file != "0")
                return account;
        }
    }
    return std::nullopt;
}

} // namespace

bool check_local_caller(http_reply &reply, const http_request &request) {
    bool local = is_own_address(request.caller_host);
    if (!local)
        reply.text(invalid_host);
    return local;
}

bool check_local_program(http_reply &reply, const http_request &request) {
    const bool foreign_page = request.from_browser && !is_own_page(request.referer);
    if (foreign_page)
        reply.text(invalid_host);
    return !foreign_page && check_local_caller(reply, request);
}

bool check_own_account(http_reply &reply, const http_request &request) {
    if (!check_local_program(reply, request))
        return false;
    const std::optional<uid_t> account = account_behind(request.socket);
    const bool allowed = account == 0U || account == ::geteuid();
    if (!allowed) {
        trace("  caller's account >%s< not allowed", account ? std::to_string(*account).c_str() : "");
        reply.text("Status: ERROR 0: Invalid User, only the account of the service allowed\r\n");
    }
    return allowed;
}

} // namespace srv
