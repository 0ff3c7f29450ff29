// Two ends of a connection on the loopback: what arrives, what fails and how, and that a stop ends every
// wait.
#include "base/core/log.h"
#include "base/net/tvk_inet.h"
#include "test-support/temp_dir.h"

#include <functional>
#include <future>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

// The order lets one thread play both ends: the system completes the connect for a listening
// socket, so accept finds its caller already waiting. Port 0 leaves the choice of a free port to
// the system, and listen_port tells which one it was.
struct connection {
    tvk_inet_t server{nullptr, 0};
    tvk_inet_t client{"127.0.0.1", 0};

    connection() {
        EXPECT_EQ(tvk_inet_listen(server, 0), INET_OK);
        client.port = server.listen_port;
        EXPECT_EQ(tvk_inet_connect(client), INET_OK);
        EXPECT_EQ(tvk_inet_accept(server, true), INET_OK);
    }
};

// A host that answers no call: its queue of callers is full.
struct busy_host {
    tvk_inet_t server{nullptr, 0};
    std::vector<std::unique_ptr<tvk_inet_t>> callers;

    busy_host() {
        EXPECT_EQ(tvk_inet_listen(server, 0), INET_OK);
        // Nobody accepts, so each connect that succeeds takes up a place in the queue for good.
        // The loop ends at the first one that fails, and callers.back() is then that failed
        // caller, whose err NamesEveryFailure checks.
        do {
            callers.push_back(std::make_unique<tvk_inet_t>("127.0.0.1", server.listen_port));
            callers.back()->con_timeout = 100;
        } while (tvk_inet_connect(*callers.back()) == INET_OK);
    }
};

std::string receive(tvk_inet_t &inet) {
    std::string_view data;
    EXPECT_GT(tvk_inet_rec(inet, data), 0);
    return std::string(data);
}

} // namespace

TEST(Inet, ReadsLinesWhateverTheirEndAndHoweverTheyArrive) {
    connection c;
    // 2047 + 953 = 3000 characters without a line end come back as two lines, the first of 2047. A
    // line of exactly 2047 with its end gives no empty line after it.
    const std::string full(2047, 'f'), rest(953, 'r');
    struct {
        std::string sent;
        std::vector<std::string> lines;
    } cases[] = {
        {"abc\r\ndef\n\rghi\r",
         {"abc", "def", "", "ghi"}}, // the last CR's line feed comes with the next data
        {"\njkl\r", {"jkl"}},
        {"\n\nmno\n", {"", "mno"}},
        {full + rest + "\n", {full, rest}},
        {full + "\r\nnext\r\n\r\n", {full, "next", ""}},
    };
    // The cases share one connection and build on each other, so their order matters. After
    // "jkl\r" the first "\n" of "\n\nmno\n" still belongs to that CR, and only the second one
    // makes an empty line.
    for (const auto &[sent, lines] : cases) {
        ASSERT_EQ(tvk_inet_snd(c.server, sent), static_cast<int>(sent.size()));
        for (const auto &line : lines)
            EXPECT_EQ(tvk_inet_rec_line(c.client), line);
    }
}

TEST(Inet, ALineFeedThatComesLateIsNoPartOfTheBody) {
    connection c;
    tvk_inet_snd(c.server, "head\r");
    EXPECT_EQ(tvk_inet_rec_line(c.client), "head");
    EXPECT_EQ(tvk_inet_reset_incnt(c.client), 0);
    // Sent only after the line was returned, so tvk_inet_rec_line must not wait for a line feed
    // after a CR.
    tvk_inet_snd(c.server, "\n");
    tvk_inet_snd(c.server, "body");
    std::string body(4, '\0');
    EXPECT_EQ(tvk_inet_rec_buf(c.client, body.data(), 4), 4);
    EXPECT_EQ(body, "body");
    // The late line feed counts in incnt, 5 + 1 + 4 = 10, but not in r_incnt, which was reset
    // before it came.
    EXPECT_EQ(c.client.r_incnt, 4);
    EXPECT_EQ(c.client.incnt, 10);
}

TEST(Inet, CarriesLargeAndSmallPiecesInOrder) {
    connection c;
    std::string image(5'000'000, '\0');
    // Neighbouring bytes differ by 3 or 4 (0, 3, 7, 11, ...), so swapped pieces show up in the
    // comparison.
    for (std::size_t i = 0; i < image.size(); i++)
        image[i] = static_cast<char>(i * 31 >> 3);
    // The sender needs its own thread: 5 million bytes can be more than the sockets buffer, and a
    // send would then wait for a reader that has not started.
    auto sender = std::async(std::launch::async, [&] {
        std::string_view left = image;
        // Sizes run 1, 3, 9 up to 19683, then 59049 % 50021 = 9028 and so on. They never become 0,
        // which would keep the loop from ending, because 50021 is no multiple of 3.
        for (std::size_t size = 1; !left.empty(); size = size * 3 % 50'021) {
            EXPECT_EQ(tvk_inet_snd_buf(c.server, left.substr(0, size)), INET_OK);
            left.remove_prefix(std::min(size, left.size()));
        }
        EXPECT_EQ(tvk_inet_snd_flush(c.server), INET_OK);
        // Closing is what ends the client's loop, with INET_CLOSED.
        tvk_inet_close_data(c.server);
    });
    std::string received;
    std::string_view data;
    while (tvk_inet_rec(c.client, data) > 0)
        received += data;
    EXPECT_EQ(c.client.err, INET_CLOSED);
    // Not EXPECT_EQ, which would print both texts of 5 million bytes on a failure.
    EXPECT_TRUE(received == image);
    // Waits for the sender to finish, so that outcnt is final when it is read.
    sender.get();
    EXPECT_EQ(c.server.outcnt, c.client.incnt);
}

TEST(Inet, NamesEveryFailure) {
    tvk_inet_t lost(nullptr, ktl::test::free_port());
    EXPECT_EQ(tvk_inet_connect(lost), INET_NO_HOST);
    lost.host = std::string(70, 'x'); // longer than a name can be: no question leaves the machine
    EXPECT_EQ(tvk_inet_connect(lost), INET_UNKNOWN_HOST);
    lost.host = "localhost";
    EXPECT_EQ(tvk_inet_connect(lost), INET_CONNECT_FAILED);
    EXPECT_EQ(lost.err, INET_CONNECT_FAILED);
    EXPECT_FALSE(lost.connected);
    EXPECT_EQ(tvk_inet_snd(lost, "x"), -1);
    EXPECT_EQ(lost.err, INET_SEND_FAILED);

    busy_host busy;
    EXPECT_EQ(busy.callers.back()->err, INET_CONNECT_TIMEOUT);

    tvk_inet_t idle(nullptr, 0);
    EXPECT_EQ(tvk_inet_accept(idle, true), INET_SELECT_FAILED); // it does not listen
    // busy.server still holds this port. The failure does not spoil idle, which can listen on
    // another port right after.
    EXPECT_EQ(tvk_inet_listen(idle, busy.server.listen_port), INET_LISTEN_FAILED);
    EXPECT_EQ(tvk_inet_listen(idle, 0), INET_OK);
    idle.con_timeout = 1;
    EXPECT_EQ(tvk_inet_accept(idle, false), INET_CONNECT_TIMEOUT);
}

TEST(Inet, TellsAClosedPeerFromASilentOne) {
    connection c;
    std::string_view data;
    c.client.nonblock = true;
    c.client.rec_timeout = 10;
    EXPECT_EQ(tvk_inet_rec(c.client, data), -1);
    EXPECT_EQ(c.client.err, INET_RECEIVE_TIMEOUT);
    c.client.nonblock = false;
    // The second way to a time limit: a blocking read with rec_limited set. err is reset first, so
    // that the check cannot pass on the value left by the read before.
    c.client.rec_limited = true;
    c.client.err = INET_OK;
    EXPECT_EQ(tvk_inet_rec(c.client, data), -1);
    EXPECT_EQ(c.client.err, INET_RECEIVE_TIMEOUT);
    c.client.nonblock = true;

    c.server.snd_timeout = 10;
    // Far more than the sockets buffer while the client reads nothing, so the send stalls until
    // snd_timeout ends it.
    EXPECT_EQ(tvk_inet_snd(c.server, std::string(50'000'000, 'x')), -1);
    EXPECT_EQ(c.server.err, INET_SEND_TIMEOUT);

    tvk_inet_close_data(c.server);
    while (tvk_inet_rec(c.client, data) > 0)
        ;
    // After the nonblocking reads err still says timeout, although the peer has closed. The
    // blocking read below is the one that yields INET_CLOSED.
    EXPECT_EQ(c.client.err, INET_RECEIVE_TIMEOUT);
    c.client.nonblock = false;
    EXPECT_EQ(tvk_inet_rec(c.client, data), -1);
    EXPECT_EQ(c.client.err, INET_CLOSED);
    // The first sends may succeed, as the system only queues them. Writing on after the peer is
    // gone would by default raise SIGPIPE and kill the test.
    while (tvk_inet_snd(c.client, "nobody reads this") > 0)
        ; // ends without a signal
    EXPECT_EQ(c.client.err, INET_SEND_FAILED);
}

TEST(Inet, AStopEndsEveryWait) {
    busy_host busy;
    connection quiet, stuck, lines;
    tvk_inet_t caller("127.0.0.1", busy.server.listen_port), server(nullptr, 0);
    // Long enough that the stop, and not the time limit, ends this send.
    stuck.client.snd_timeout = 600'000;
    ASSERT_EQ(tvk_inet_listen(server, 0), INET_OK);
    std::string_view data;
    struct {
        tvk_inet_t &inet;
        std::function<std::int64_t()> wait;
        int result;
    } cases[] = {
        {caller, [&] { return tvk_inet_connect(caller); }, INET_STOPPED},
        {server, [&] { return tvk_inet_accept(server, true); }, INET_STOPPED},
        {quiet.client, [&] { return tvk_inet_rec(quiet.client, data); }, 0},
        {lines.client, [&] { return tvk_inet_rec_line(lines.client) ? 1 : -1; }, -1},
        {stuck.client, [&] { return tvk_inet_snd(stuck.client, std::string(50'000'000, 'x')); }, -1},
    };
    // Every wait is ended twice, first by setting the flag alone, then by tvk_inet_stop.
    for (bool only_flag : {true, false})
        for (auto &[inet, wait, result] : cases) {
            inet.stop->clear();
            if (!only_flag && &inet == &server) {
                ASSERT_EQ(tvk_inet_listen(server, 0), INET_OK); // the first stop closed it
            }
            auto answer = std::async(std::launch::async, wait);
            // A timeout here proves that the call is really waiting before it is stopped.
            EXPECT_EQ(answer.wait_for(20ms), std::future_status::timeout);
            if (only_flag)
                inet.stop->set();
            else
                tvk_inet_stop(inet);
            EXPECT_EQ(answer.get(), result);
            EXPECT_EQ(inet.err, INET_STOPPED);
            EXPECT_EQ(tvk_inet_connect(inet), INET_STOPPED); // until the flag is cleared
        }
}

TEST(Inet, LogsTheTrafficWhenAsked) {
    ktl::test::temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "test");
    {
        connection c;
        c.server.verbose = true;
        tvk_inet_snd(c.server, "GET\t\a\x01\r\n" + std::string(61, 'a'));
        c.client.verbose = true;
        receive(c.client);
    }
    LogClose();
    // The first row holds 8 + 53 = 61 bytes, written as 67 characters because the five control
    // bytes take 11. The other 8 letters follow in an indented second row.
    const std::string text = "->GET\\t\\a\\01\\r\\n" + std::string(53, 'a') + "<-\n        ->"
                             + std::string(8, 'a') + "<-ENDDAT\n";
    const std::string log = ktl::test::read_file(dir / "log");
    EXPECT_NE(log.find("\nSEND    " + text), log.npos) << log;
    EXPECT_NE(log.find("\nRECEIVE " + text), log.npos) << log;
}

TEST(OwnAddress, IsTheOneOnTheWayToThePeer) {
    // The peer's address differs from the expected one, so handing back the address that was asked
    // for would fail.
    EXPECT_EQ(tvk_inet_get_local_ip_for("127.0.0.9:8080"), "127.0.0.1");
    EXPECT_EQ(tvk_inet_get_local_ip_for("localhost"), "127.0.0.1");
    EXPECT_EQ(tvk_inet_get_local_ip_for(""), std::nullopt);
}
