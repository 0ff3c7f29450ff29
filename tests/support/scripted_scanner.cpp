/*
 * Serves HTTP on a loopback port: one thread accepts, and each connection gets a thread that reads
 * a single request, picks a reply, sends it and ends as the reply says. Replies come from the
 * script or, if no path there matches, from `otherwise_`. mutex_ guards the script, the requests,
 * the connections and the flags, and changed_ tells of new requests, of switching on and of the
 * end. Threads blocked on a socket are woken by shutting it down, which has to happen before they
 * are joined.
 */
#include "test-support/scripted_scanner.h"

#include "base/core/ascii.h"
#include "base/core/numbers.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

namespace ktl::test {

namespace {

// "GET /cgi/scan?1 HTTP/1.0" gives "/cgi/scan?1".
std::string target_of(const std::string &request) {
    const std::size_t begin = request.find(' ') + 1;
    return request.substr(begin, request.find(" HTTP/") - begin);
}

// An upload's body is two bytes longer than its head says.
std::size_t length_of(const std::string &request) {
    const std::string head = to_lower(request.substr(0, request.find("\r\n\r\n")));
    const std::size_t at = head.find("content-length: ");
    if (at == head.npos)
        return head.size() + 4;
    const std::size_t begin = at + 16;
    // Head, blank line, two extra bytes and body: a head of 100 bytes that announces 50 makes 156.
    // A number that cannot be parsed counts as 0.
    return head.size() + 4 + 2
           + parse_int<std::size_t>(head.substr(begin, head.find("\r\n", begin) - begin)).value_or(0);
}

// Empty when the client left before it had sent everything.
std::string receive_request(int fd) {
    std::string request, block(65536, '\0');
    // length_of needs a complete head, so the search for the blank line has to come first.
    while (request.find("\r\n\r\n") == request.npos || request.size() < length_of(request)) {
        const ssize_t count = ::recv(fd, block.data(), block.size(), 0);
        if (count <= 0)
            return "";
        request.append(block, 0, static_cast<std::size_t>(count));
    }
    return request;
}

void send_all(int fd, std::string_view bytes) {
    while (!bytes.empty()) {
        // May take only part of the bytes. Without MSG_NOSIGNAL, a client that has left would end
        // the whole test program with SIGPIPE.
        const ssize_t count = ::send(fd, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count <= 0)
            return;
        bytes.remove_prefix(static_cast<std::size_t>(count));
    }
}

scripted_reply not_found(const std::string &) {
    return {.bytes = "HTTP/1.0 404 Not Found\r\n\r\n"};
}

// Also returns when switch_on(false) or the destructor shuts the socket down. Closing with unread
// input would reset the connection and might cost the client the end of the reply.
void wait_until_client_leaves(int fd) {
    char byte;
    while (::recv(fd, &byte, 1, 0) > 0) {
    }
}

} // namespace

scripted_reply text_reply(std::string_view text) {
    return body_reply("text/plain", text);
}

// There is no Content-Length, so the client knows the end of the body only by the end of the
// connection.
scripted_reply body_reply(std::string_view content_type, std::string_view body) {
    return {.bytes = "HTTP/1.0 200 OK\r\nContent-Type: " + std::string(content_type) + "\r\n\r\n"
                     + std::string(body)};
}

scripted_scanner::scripted_scanner(std::function<scripted_reply(const std::string &)> otherwise)
    : otherwise_(otherwise ? std::move(otherwise) : not_found),
      listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // A port that the system chose, or that old connections may hold, would be lost with switch_on(false).
    const int reuse = 1;
    ::setsockopt(listener_.get(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    // Another program may take the port before bind does, so this tries until one works.
    do {
        port_ = free_port();
        address.sin_port = htons(static_cast<std::uint16_t>(port_));
    } while (::bind(listener_.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) != 0);
    EXPECT_EQ(::listen(listener_.get(), 64), 0);
    server_ = std::thread([this] { serve(); });
}

scripted_scanner::~scripted_scanner() {
    {
        // The lock must be released before the joins, as the threads need it to finish.
        std::lock_guard lock(mutex_);
        ending_ = true;
        changed_.notify_all();
        ::shutdown(listener_.get(), SHUT_RDWR);
        for (const connection &client : connections_)
            ::shutdown(client.socket.get(), SHUT_RDWR);
    }
    // Goes first, because serve changes connections_, which the loop below walks without the lock.
    server_.join();
    for (connection &client : connections_)
        client.thread.join();
}

void scripted_scanner::on(const std::string &path, std::vector<scripted_reply> replies) {
    std::lock_guard lock(mutex_);
    // Replaces what was left of an earlier list. An empty list counts as no entry in next_reply.
    script_[path] = std::move(replies);
}

void scripted_scanner::switch_on(bool on) {
    std::lock_guard lock(mutex_);
    if (std::exchange(on_, on) == on)
        return;
    if (on) {
        // The socket is still bound, so listening again brings back the same port.
        EXPECT_EQ(::listen(listener_.get(), 64), 0);
        changed_.notify_all();
        return;
    }
    ::shutdown(listener_.get(), SHUT_RDWR);
    for (const connection &client : connections_)
        ::shutdown(client.socket.get(), SHUT_RDWR);
}

std::vector<std::string> scripted_scanner::requests() {
    std::lock_guard lock(mutex_);
    return requests_;
}

std::vector<std::string> scripted_scanner::targets() {
    std::vector<std::string> result = requests();
    std::ranges::transform(result, result.begin(), target_of);
    return result;
}

bool scripted_scanner::wait_for_requests(std::size_t count) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::minutes(1), [&] { return requests_.size() >= count; });
}

void scripted_scanner::serve() {
    for (;;) {
        unique_fd socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        std::unique_lock lock(mutex_);
        // Accepting fails at once while the listener is shut down; without this wait the loop
        // would spin.
        if (!socket)
            changed_.wait(lock, [this] { return on_ || ending_; });
        if (ending_)
            return;
        if (!socket || !on_)
            continue;
        std::erase_if(connections_, [](connection &client) { // thousands would use up the address space
            if (client.socket)
                return false;
            // Joining under the lock cannot block for long: answer empties the socket as its last
            // step, under the same lock.
            client.thread.join();
            return true;
        });
        // A list, as answer keeps this reference while other connections come and go.
        connection &client = connections_.emplace_back(std::move(socket));
        client.thread = std::thread([this, &client] { answer(client); });
    }
}

void scripted_scanner::answer(connection &client) {
    const int fd = client.socket.get();
    const std::string request = receive_request(fd);
    scripted_reply reply;
    if (!request.empty()) {
        const std::string target = target_of(request);
        std::unique_lock lock(mutex_);
        // Noted before the reply is chosen, so wait_for_requests can return while the client still
        // waits.
        requests_.push_back(request);
        changed_.notify_all();
        if (auto written = next_reply(target)) {
            reply = std::move(*written);
        } else {
            // `otherwise_` may take long or call this object, which would deadlock under the lock.
            lock.unlock();
            reply = otherwise_(target);
            lock.lock();
        }
        // Waits out the delay with the lock released, but stops early when the scanner is
        // destroyed.
        changed_.wait_for(lock, reply.delay, [this] { return ending_; });
    }
    send_all(fd, std::string_view(reply.bytes).substr(0, reply.cut));
    // Ends only our direction: the client sees the end of the reply, and we can still read until
    // it closes.
    if (reply.end == scripted_reply::close)
        ::shutdown(fd, SHUT_WR);
    // A poll that times out after 500 ms sends a space; input or a closed connection ends the
    // loop.
    for (pollfd client{fd, POLLIN, 0}; reply.end == scripted_reply::dawdle && ::poll(&client, 1, 500) == 0;)
        send_all(fd, " ");
    if (reply.end != scripted_reply::reset)
        wait_until_client_leaves(fd);

    std::lock_guard lock(mutex_);
    if (reply.end == scripted_reply::reset) {
        // Lingering for zero seconds makes the close send a reset instead of an orderly end.
        const linger now{1, 0};
        ::setsockopt(fd, SOL_SOCKET, SO_LINGER, &now, sizeof now);
    }
    // Needs the lock, since switch_on and the destructor use these descriptors, and a closed
    // number may soon belong to another file.
    client.socket.reset();
}

// The caller holds mutex_.
std::optional<scripted_reply> scripted_scanner::next_reply(std::string_view target) {
    std::vector<scripted_reply> *replies = nullptr;
    std::size_t longest = 0;
    for (auto &[path, list] : script_) {
        if (!target.starts_with(path))
            continue;
        const std::string_view rest = target.substr(path.size());
        // "/cgi/get?1" matches "/cgi/get?1+2" but not "/cgi/get?12".
        if (path.size() >= longest && !list.empty() && (rest.empty() || rest[0] == '?' || rest[0] == '+')) {
            replies = &list;
            longest = path.size();
        }
    }
    if (!replies)
        return std::nullopt;
    scripted_reply reply = replies->front();
    // From the replies a and b, requests get a, b, b and so on.
    if (replies->size() > 1)
        replies->erase(replies->begin());
    return reply;
}

} // namespace ktl::test
