// A scanner that answers as a test wrote it down: raw bytes for each path, also late, cut short or broken
// off.
#pragma once

#include "base/core/file_io.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace ktl::test {

struct scripted_reply {
    std::string bytes; // from the status line on
    std::chrono::milliseconds delay{0};
    std::size_t cut = std::string::npos; // send only so many of them
    // What follows the bytes. With `hold` nothing, until the client or the test ends; with `dawdle` a space
    // now and then, so that the client's limits for silence do not end its wait.
    enum { close, reset, hold, dawdle } end = close;
};

// Replies with status 200. Lines of a text end with CR LF or LF.
scripted_reply text_reply(std::string_view text);
scripted_reply body_reply(std::string_view content_type, std::string_view body);

class scripted_scanner {
public:
    // Requests that no reply was written down for go to `otherwise`, on a thread of their own each; without
    // it they get a 404.
    explicit scripted_scanner(std::function<scripted_reply(const std::string &target)> otherwise = nullptr);
    ~scripted_scanner();
    scripted_scanner(const scripted_scanner &) = delete;

    int port() const { return port_; }
    std::string host() const { return "127.0.0.1:" + std::to_string(port_); }

    // The replies to the requests for this path, one after the other; the last one stays. A path without its
    // query means any, and "/cgi/get?1" also the ones that go on with "+". The longest path wins.
    void on(const std::string &path, std::vector<scripted_reply> replies);
    void on(const std::string &path, const scripted_reply &reply) { on(path, std::vector{reply}); }

    // Switched off, it refuses every connection and breaks off those that are open.
    void switch_on(bool on);

    // What clients sent, in the order of arrival: "/cgi/scan?1", or everything with head and body.
    std::vector<std::string> targets();
    std::vector<std::string> requests();
    // Waits up to a minute until so many have arrived.
    bool wait_for_requests(std::size_t count);

private:
    struct connection {
        unique_fd socket; // empty when it has ended
        std::thread thread{};
    };

    void serve();
    void answer(connection &client);
    std::optional<scripted_reply> next_reply(std::string_view target);

    const std::function<scripted_reply(const std::string &target)> otherwise_;
    unique_fd listener_;
    int port_ = 0;
    std::mutex mutex_;
    std::condition_variable changed_;
    bool ending_ = false, on_ = true;
    std::map<std::string, std::vector<scripted_reply>> script_;
    std::vector<std::string> requests_;
    std::list<connection> connections_;
    std::thread server_;
};

} // namespace ktl::test
