// Endpoints of the remote-control protocol: with each other, and with a peer that sends what it likes.
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/net/remote_ctrl.h"
#include "base/net/tvk_inet.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <future>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>
#include <vector>

namespace {

// What the functions of an endpoint were called with.
class call_list {
public:
    // Called on the endpoint's own thread, while take and next run on the test's.
    void add(const std::string &call) {
        std::lock_guard lock(mutex_);
        calls_.push_back(call);
        changed_.notify_all();
    }
    std::vector<std::string> take() {
        std::lock_guard lock(mutex_);
        return std::exchange(calls_, {});
    }
    // The next call; waits for it.
    std::string next() {
        // There is no time limit: a call that never comes leaves the test hanging here.
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return !calls_.empty(); });
        std::string call = calls_.front();
        calls_.erase(calls_.begin());
        return call;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> calls_;
};

// An endpoint whose objects note each call and answer a get with "<id> <akt>;".
struct endpoint {
    call_list calls; // outlives the thread that writes it
    std::shared_ptr<remote_ctrl_t> rc;

    // The functions capture `this`, so an endpoint must stay where it was made and not be copied
    // or moved.
    explicit endpoint(std::shared_ptr<remote_ctrl_t> made) : rc(std::move(made)) {
        remote_ctrl_add_error_func(
            *rc, [this](int code, cstr text) { calls.add(ktl::format("error %d %s", code, text.c_str())); });
        remote_ctrl_add_stop(*rc, this, [this](void *, int akt, cstr) {
            calls.add(ktl::format("stop %d", akt));
            return std::nullopt;
        });
    }

    void add(const std::string &id, int typ, cstr val = nullptr) {
        // Objects may share an id and differ only in their value, so the value becomes part of the
        // noted name: "choice=b 0 b" is a call to the object with value "b".
        const std::string name = id + (val.empty() ? "" : "=" + val.str());
        remote_ctrl_add_obj(
            *rc, id, typ, this,
            [this, name](void *, int akt, cstr value) {
                // A missing value adds nothing to the note, an empty one still adds the space:
                // "toggle 3" against "toggle 3 ".
                calls.add(
                    ktl::format("%s %d%s%s", name.c_str(), akt, value.none() ? "" : " ", value.c_str()));
                return std::nullopt;
            },
            [name](void *, int akt) { return ktl::format("%s %d;", name.c_str(), akt); }, val);
    }
};

int port_of(const endpoint &server) {
    // The listening is done on the server's own thread, so after the start the port stays 0 for a
    // moment. Call this only for a server that was started.
    while (remote_ctrl_get_port(*server.rc) == 0)
        std::this_thread::yield();
    return remote_ctrl_get_port(*server.rc);
}

// Port 0 lets the system choose a free one. Starting is a separate step, so that tests can add
// objects and functions before the thread runs.
struct running_server : endpoint {
    running_server() : endpoint(remote_ctrl_server_new(0)) {
        add("toggle", REMOTE_TOGGLE);
        add("entry", REMOTE_ENTRY);
        add("range", REMOTE_RANGE);
        add("button", REMOTE_BUTTON);
    }
    void start() { EXPECT_EQ(remote_ctrl_start(*rc), 0); }
};

// A peer of any kind.
struct caller {
    tvk_inet_t inet;
    explicit caller(int port) : inet("127.0.0.1", port) { EXPECT_EQ(tvk_inet_connect(inet), INET_OK); }

    void send(std::string_view text) { EXPECT_EQ(tvk_inet_snd(inet, text), std::int64_t(text.size())); }
    // Everything that comes before `end`, or until the server hangs up.
    std::string receive_until(std::string_view end) {
        // Reads byte by byte and so never takes anything behind `end`, which the next call may be
        // waiting for. If the connection ends first, the text so far comes back with "<closed>"
        // appended.
        std::string text;
        for (char c; !text.ends_with(end) && tvk_inet_rec_byte(inet, c) == 1;)
            text += c;
        return text.ends_with(end) ? text.substr(0, text.size() - end.size()) : text + "<closed>";
    }
};

} // namespace

TEST(RemoteCtrl, TwoEndpointsWorkEachOthersControls) {
    running_server server;
    server.start();
    // A second start of a running endpoint is refused with 4.
    EXPECT_EQ(remote_ctrl_start(*server.rc), 4);
    EXPECT_EQ(remote_ctrl_send(*server.rc, "nop;"), 1); // nobody there

    // The same server serves both rounds. The first ends with the client leaving, the second with
    // the server stopping.
    for (int round = 0; round < 2; round++) {
        endpoint client(remote_ctrl_client_new("127.0.0.1", port_of(server)));
        client.add("panel", REMOTE_ENTRY);
        ASSERT_EQ(remote_ctrl_start(*client.rc), 0);
        // The client connects on its own thread, so sends fail until the connection stands. Only
        // the one that succeeds reaches the server, which thus sees a single call.
        while (remote_ctrl_send(*client.rc, "set toggle \"toggle\" on;") != 0)
            std::this_thread::yield();
        EXPECT_EQ(server.calls.next(), "toggle 3");
        EXPECT_EQ(remote_ctrl_send(*server.rc, "set entry \"panel\" \"page 7\";"), 0);
        EXPECT_EQ(client.calls.next(), "panel 0 page 7");
        // The other side has no such object and answers with an error statement, which calls the
        // error function here with code 4. The quotes in the id survive both directions.
        EXPECT_EQ(remote_ctrl_send(*client.rc, "get entry \"no \\\"such\\\" id\";"), 0);
        EXPECT_EQ(client.calls.next(), "error 4 no \"such\" id");

        if (round == 0) {
            remote_ctrl_stop(*client.rc); // the server goes on listening
        } else {
            remote_ctrl_stop(*server.rc);
            // A connection lost from the other side is reported as error 5 with an empty text,
            // hence the space at the end.
            EXPECT_EQ(client.calls.next(), "error 5 ");
            while (remote_ctrl_active(*client.rc))
                std::this_thread::yield();
        }
        EXPECT_EQ(remote_ctrl_send(*client.rc, "nop;"), 1);
    }
    EXPECT_FALSE(remote_ctrl_active(*server.rc));
}

TEST(RemoteCtrl, ActsOnEveryCompleteStatementAndOnNoOther) {
    running_server server;
    // Two objects under one id, told apart by their value. A set goes to the one whose value
    // matches, as "b" does below; "c" matches neither and goes to the first.
    server.add("choice", REMOTE_COMBO, "a");
    server.add("choice", REMOTE_COMBO, "b");
    remote_ctrl_add_obj(*server.rc, "bare", REMOTE_EVENT, nullptr, nullptr, nullptr);
    server.start();
    caller peer(port_of(server));

    using calls = std::vector<std::string>;
    // The numbers noted are those of the actions: 0 sets a value, 1 and 2 are up and down, 3 and 4
    // on and off, 5 is a button, and 6 to 9 are get without a word and with list, minmax and
    // state.
    struct {
        const char *sent;
        calls called;
        std::string answer;
    } cases[] = {
        {"set toggle \"toggle\" on; set checkmark \"toggle\" off;", {"toggle 3", "toggle 4"}, ""},
        {"set button \"button\";", {"button 5"}, ""},
        {"set range \"range\" up; set range \"range\" down;", {"range 1", "range 2"}, ""},
        {"set entry \"entry\" \"a \\\"b\\\" \\\\\";", {"entry 0 a \"b\" \\"}, ""},
        {"set combo \"choice\" \"b\"; set combo \"choice\" \"c\";", {"choice=b 0 b", "choice=a 0 c"}, ""},
        {"set event \"bare\" \"a \\\"b\\\"\"; get event \"bare\";",
         {},
         "bareERROR \"a \\\"b\\\"\" 3;ERROR \"no function\" 3;"},
        {"get range \"range\"; get range \"range\" list; get range \"range\" minmax; get range \"range\" state;",
         {},
         "range 6;range 7;range 8;range 9;"},
        {"set toggle \"toggle\" off; ret toggle \"toggle\" on;", {"toggle 4", "toggle 3"}, ""},
        {"stop at once; ret range \"range\";", {"stop 6"}, "range 6;"},
        {"error \"paper jam\" 7; ret toggle \"toggle\"; error 7; error \"x\" \"y\";",
         {"error 7 paper jam"},
         ""},
        {"nop set toggle \"toggle\" on;; ;", {}, ""},
        {"set entry \"no\\\"body\" \"x\"; set button \"button\";", {"button 5"}, "error \"no\\\"body\" 4;"},
        // Broken ones, each followed by a good one.
        {"set radio \"toggle\" on set toggle \"toggle\" off;", {"toggle 4"}, ""},
        {"set toggle \"toggle\" on set toggle \"toggle\" off;", {"toggle 4"}, ""},
        {"set button \"button\" twice; set toggle \"toggle\" maybe; set entry \"entry\" on; set button \"button\";",
         {"button 5"},
         ""},
        {"get range \"range\" up; get range; hello \"world\" 5; set button \"bu\ntton; set button \"button\";",
         {"button 5"},
         ""},
    };
    for (const auto &[sent, called, answer] : cases) {
        peer.send(sent);
        // Statements are handled in order, so once this answer is back, all that was sent before
        // has been dealt with. The calls can then be taken without waiting, and a call that should
        // not have happened shows up.
        peer.send("get entry \"entry\" state;");
        EXPECT_EQ(peer.receive_until("entry 9;"), answer) << sent;
        EXPECT_EQ(server.calls.take(), called) << sent;
    }
    // Without its semicolon the statement is not complete, and closing the connection must not
    // complete it.
    peer.send("set button \"button\"");
    tvk_inet_close(peer.inet);
    // The unfinished "stop" must not stay in the buffer either: joined to the next caller's text
    // it would spoil the toggle statement. Had one of the two been carried out, next() would
    // return that call first.
    caller(port_of(server)).send("stop");
    caller(port_of(server)).send("set toggle \"toggle\" on;");
    EXPECT_EQ(server.calls.next(), "toggle 3");
}

TEST(RemoteCtrl, AnObjectRemovedBeforeItsCallIsNotTouched) {
    // The enter function runs between finding an object and calling it. Here it removes all
    // objects, so the button that was just found must not be called any more.
    running_server server;
    remote_ctrl_add_enter_leave(
        *server.rc, [&] { remote_ctrl_rem_obj_all(*server.rc, &server); }, [] {});
    server.start();
    caller peer(port_of(server));
    peer.send("set button \"button\"; get entry \"entry\";");
    // The button gives neither a call nor an answer. The entry is no longer found at all, which
    // gives the usual error 4.
    EXPECT_EQ(peer.receive_until("4;"), "error \"entry\" ");
    EXPECT_EQ(server.calls.take(), std::vector<std::string>());
    EXPECT_EQ(remote_ctrl_rem_obj(*server.rc, &server), 1);
}

TEST(RemoteCtrl, ASecondCallerWaitsItsTurnAndAStrangerIsRefused) {
    running_server server;
    // Atomic, because the peer test reads it on the server's thread.
    std::atomic<bool> open = true;
    remote_ctrl_set_peer_test(*server.rc, [&](const std::string &ip) { return open && ip == "127.0.0.1"; });
    server.start();
    auto first = std::make_unique<caller>(port_of(server));
    first->send("set toggle \"toggle\" on;");
    EXPECT_EQ(server.calls.next(), "toggle 3");
    // One caller is served at a time. The second can connect and send, but its statement is only
    // read when the first has gone.
    caller second(port_of(server));
    second.send("set toggle \"toggle\" off;");
    first.reset();
    EXPECT_EQ(server.calls.next(), "toggle 4");

    open = false;
    caller stranger(port_of(server));
    // The stranger may be cut off at any moment, so the result of this send is not checked, as
    // caller::send would do.
    tvk_inet_snd(stranger.inet, "set button \"button\";");
    tvk_inet_close(second.inet);
    EXPECT_EQ(stranger.receive_until(";"), "<closed>");
    EXPECT_EQ(server.calls.take(), std::vector<std::string>());
}

TEST(RemoteCtrl, AnEndlessStatementEndsItsConnectionOnly) {
    running_server server;
    server.start();
    caller peer(port_of(server));
    const std::string piece(100'000, 'x');
    tvk_inet_snd(peer.inet, "set entry \"entry\" \"");
    // The string is never closed, so the server cannot act on anything. It has to stop collecting
    // at some point and hang up, which makes a send fail and ends this loop.
    while (tvk_inet_snd(peer.inet, piece) > 0)
        ;
    caller(port_of(server)).send("set button \"button\";");
    EXPECT_EQ(server.calls.next(), "button 5");
}

TEST(RemoteCtrl, SendsOfSeveralThreadsStayWhole) {
    running_server server;
    server.start();
    caller peer(port_of(server));
    // The noted call proves that the server has this connection. Before that, its sends would
    // return 1.
    peer.send("set button \"button\";");
    EXPECT_EQ(server.calls.next(), "button 5");
    std::vector<std::future<void>> senders;
    // Each message is one letter 50,000 times over, too much to count on a single write. A mixture
    // of two would show in the size or in the count of the first letter.
    for (char c : {'a', 'b', 'c', 'd'})
        senders.push_back(std::async(std::launch::async, [&server, text = std::string(50'000, c) + ";"] {
            for (int i = 0; i < 20; i++)
                EXPECT_EQ(remote_ctrl_send(*server.rc, text), 0);
        }));
    // Four threads with 20 messages each.
    for (int i = 0; i < 80; i++) {
        const std::string text = peer.receive_until(";");
        ASSERT_EQ(text.size(), 50'000u);
        ASSERT_EQ(std::ranges::count(text, text[0]), 50'000);
    }
}

TEST(RemoteCtrl, StopsAtAnyMoment) {
    running_server server;
    // Called on the server's thread, where a stop that waited for that thread to end would never
    // return.
    remote_ctrl_add_stop(*server.rc, nullptr, [&](void *, int, cstr) {
        remote_ctrl_stop(*server.rc); // from its own thread
        return std::nullopt;
    });
    // The rounds take turns: no caller, a caller that says nothing, and one whose "stop;" makes
    // the server stop itself while the test stops it too. Each round also shows that a stopped
    // server can be started again.
    for (int round = 0; round < 30; round++) {
        server.start();
        std::unique_ptr<caller> silent;
        if (round % 3 > 0)
            silent = std::make_unique<caller>(port_of(server));
        if (round % 3 > 1)
            silent->send("stop;");
        remote_ctrl_stop(*server.rc);
        EXPECT_FALSE(remote_ctrl_active(*server.rc));
    }
}

TEST(RemoteCtrl, ABusyPortIsTriedAgainWithoutFloodingTheLog) {
    ktl::test::temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "test");
    const auto lines = [&](std::string_view text) {
        const std::string log = ktl::test::read_file(dir / "log");
        int count = 0;
        for (auto pos = log.find(text); pos != log.npos; pos = log.find(text, pos + 1))
            count++;
        return count;
    };
    // Holds a port, so that the server cannot listen there until this socket is closed.
    tvk_inet_t other(nullptr, 0);
    ASSERT_EQ(tvk_inet_listen(other, 0), INET_OK);
    {
        // The block ends the server before the log is closed, since its thread writes there.
        endpoint server(remote_ctrl_server_new(0));
        remote_ctrl_set_port(*server.rc, other.listen_port);
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(remote_ctrl_start(*server.rc), 0);
        // Waits until the server has failed at least once, so that what follows really is another
        // try.
        while (lines("error listen: ") == 0)
            std::this_thread::yield();
        tvk_inet_close(other);
        EXPECT_EQ(port_of(server), other.listen_port);
        // The elapsed time is rounded up, so 0.3 seconds allow two lines. That is about one a
        // second, however often the port is tried.
        const auto seconds =
            std::chrono::ceil<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
        EXPECT_LE(lines("start listen"), 1 + seconds.count());
    }
    LogClose();
}

TEST(RemoteCtrl, HangsUpOnWebBrowsers) {
    running_server server;
    server.start();
    for (std::string method : {"GET", "POST", "PUT", "HEAD", "OPTIONS"}) {
        caller browser(port_of(server));
        // What follows the request's header would be good statements by itself. They must not be
        // carried out, so that a web page cannot work the controls through a visitor's browser.
        browser.send(method
                     + " / HTTP/1.1\r\nAccept: */*\r\n\r\n*/ set button \"button\"; get entry \"entry\";");
        EXPECT_EQ(browser.receive_until(";"), "<closed>") << method;
    }
    EXPECT_TRUE(server.calls.take().empty());
    // The protocol's own "get" in small letters must not be taken for a browser's GET.
    caller panel(port_of(server));
    panel.send("get entry \"entry\";");
    EXPECT_TRUE(panel.receive_until(";").starts_with("entry"));
}
