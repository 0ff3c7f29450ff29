/*
 * Checks the session calls against a scripted scanner: what is sent, how each reply becomes a
 * result code, and when a session counts as open. A call normally checks its arguments, takes the
 * request lock, sends the id with its target and reads a status line. Many tests prove what was
 * not sent by counting the recorded targets, which add up over a whole test. The tests for stops
 * use a second thread that waits for a request to arrive before it interrupts, so they hit a call
 * that is really under way.
 */
#include "session.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/session/skv_request.h"
#include "test-support/temp_dir.h"

#include "base/core/log.h"

#include <atomic>
#include <thread>

using namespace ktl::test;
using targets = std::vector<std::string>;

namespace {

// The second open and the second close find nothing to do and send nothing, so four targets are
// expected for the calls here. The scan after the close is refused by the client itself. Numbers
// may come in hexadecimal: 0x10 is read as 16.
TEST_F(SkvSession, OpensScansAndCloses) {
    scanner.on("/cgi/skvopen", text_reply("ID: 4711\r\nStatus: OK\r\n"));
    scanner.on("/cgi/scan", text_reply("Images: 2\r\npages: left\r\nimage_w: 0x10\r\nStatus: OK\r\n"));
    scanner.on("/cgi/sendcmd", OK);
    scanner.on("/cgi/skvclose", OK);
    EXPECT_EQ(skv_open(s), 0);
    EXPECT_EQ(skv_open(s), 0);
    EXPECT_EQ(skv_get_id(s), "4711");
    EXPECT_EQ(skv_scan(s), 0);
    EXPECT_EQ(s->images, 2);
    EXPECT_EQ(s->pages_str, "left");
    EXPECT_EQ(s->image_w, 16);
    EXPECT_EQ(s->err_typ, SKV_TYP_OK);
    EXPECT_EQ(skv_sendcmd(s, "core+scanctl:stop"), 0);
    EXPECT_EQ(skv_close(s), 0);
    EXPECT_EQ(skv_close(s), 0);
    EXPECT_FALSE(s->open);
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_NO_SESSION_ID);
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/skvopen", "/cgi/scan?4711",
                                          "/cgi/sendcmd?4711+core+scanctl:stop", "/cgi/skvclose?4711"}));
}

TEST_F(SkvSession, SendsTheseBytes) {
    open("17");
    scanner.on("/cgi/scan", OK);
    skv_scan(s);
    EXPECT_EQ(scanner.requests().at(0),
              "GET /cgi/scan?17 HTTP/1.0\r\nUser-Agent: Test Agent/1\r\nHost: 127.0.0.1\r\n\r\n");

    // What follows a typed port does not send the request to port 80.
    skv_set_host(s, scanner.host() + " ");
    EXPECT_EQ(skv_scan(s), 0);

    // Through a proxy; nobody needs to know the scanner's name here.
    skv_set_proxy(s, scanner.host());
    // A proxy gets the whole address in the request line, while the Host field carries the name
    // without the port.
    skv_set_host(s, "scanner.invalid:8080");
    scanner.on("http://scanner.invalid:8080/cgi/scan", OK);
    EXPECT_EQ(skv_scan(s), 0);
    // Port 80 is the default for HTTP and is left out of the address, which is why the script
    // below has none.
    skv_set_host(s, "scanner.invalid:80");
    scanner.on("http://scanner.invalid/cgi/scan", OK);
    EXPECT_EQ(skv_scan(s), 0);
    // Index 2 is the first request through the proxy; the two before it went to the scanner
    // directly.
    EXPECT_EQ(scanner.requests().at(2), "GET http://scanner.invalid:8080/cgi/scan?17 HTTP/1.0\r\n"
                                        "User-Agent: Test Agent/1\r\nHost: scanner.invalid\r\n\r\n");
}

// Arguments and ids become part of the request line, where a bare line end would start another
// field or request. CR and LF are therefore sent as %0D%0A, while blanks stay as they are.
TEST_F(SkvSession, KeepsLineEndsOutOfTheHead) {
    open("a b\r\nX: y");
    scanner.on("/cgi/reset.cgi", OK);
    scanner.on("/cgi/scan", OK);
    EXPECT_EQ(skv_reset(s, "a\r\n\r\nGET /cgi/shutdown"), 0);
    EXPECT_EQ(skv_scan(s), 0);
    EXPECT_EQ(scanner.targets(),
              (targets{"/cgi/reset.cgi?a%0D%0A%0D%0AGET /cgi/shutdown", "/cgi/scan?a b%0D%0AX: y"}));
}

TEST_F(SkvSession, FollowsRedirects) {
    const auto to = [](const std::string &location) {
        return scripted_reply{.bytes = "HTTP/1.0 302 Found\r\nLocation: " + location + "\r\n\r\n"};
    };
    // Without a host it means the same one, port included.
    scanner.on("/cgi/reset.cgi", to("/moved?x=http://elsewhere/"));
    scanner.on("/moved", to("http://" + scanner.host() + "/again"));
    scanner.on("/again", text_reply("Status: WARNING 9 warm up\r\n"));
    EXPECT_EQ(skv_reset(s, "settings"), SKV_ERR_WARMUP);
    EXPECT_EQ(scanner.targets().back(), "/again");

    scanner.on("/cgi/reset.cgi", to("/cgi/reset.cgi"));
    // A target that leads to itself is asked once and followed 20 times, then the call gives up
    // with 1000 + 302. The 3 requests counted with these 21 are those of the chain above.
    EXPECT_EQ(skv_reset(s, "settings"), 1302);
    EXPECT_EQ(scanner.targets().size(), 3U + 21U);
    scanner.on("/cgi/reset.cgi", to("http:///nowhere"));
    EXPECT_EQ(skv_reset(s, "settings"), SKV_API_ERR_INVALID_LOCATION);
}

TEST_F(SkvSession, ReportsEveryFailedReply) {
    const scripted_reply empty_ok = {.bytes = "HTTP/1.0 200 OK\r\n\r\n"};
    const auto raw = [](std::string bytes) { return scripted_reply{.bytes = std::move(bytes)}; };
    // HTTP failures become 1000 plus the status, and numbers from a status line are passed on as
    // they are. A status without a line end counts as missing, since the rest may have been lost.
    // An empty or HTML reply to a reset succeeds, but its type is CLIENT and not OK. The status
    // text is everything after a colon, " No image", or else one word, "white".
    struct {
        scripted_reply reply;
        int result, err_typ;
        const char *status1 = "";
    } const cases[] = {
        {OK, 0, SKV_TYP_OK},
        {text_reply("status: ok"), SKV_API_ERR_STATUS_MISSING, SKV_TYP_CLIENT}, // no line end: may be cut
        {text_reply("status: ok\n"), 0, SKV_TYP_OK},
        {empty_ok, 0, SKV_TYP_CLIENT},
        {body_reply("text/html", "<html>"), 0, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 200 OK\r\n\r\nStatus: ERROR 33: No image\r\n"), 33, SKV_TYP_ERROR, " No image"},
        {text_reply("Images: 2\r\n"), SKV_API_ERR_STATUS_MISSING, SKV_TYP_CLIENT},
        {text_reply(std::string(2 << 20, '\n') + "Status: OK\r\n"), SKV_API_ERR_TCPIP_READ, SKV_TYP_CLIENT},
        {text_reply("Status: ERROR 02: Invalid Session ID\r\n"), 2, SKV_TYP_ERROR, " Invalid Session ID"},
        {text_reply("Status: WARNING 144 white balance\r\n"), 144, SKV_TYP_WARNING, "white"},
        {text_reply("Status: CRITICAL 148 word\r\n"), SKV_ERR_ERR_SCANNER, SKV_TYP_ERROR, "word"},
        {text_reply("Status: ERROR\r\n"), SKV_API_ERR, SKV_TYP_ERROR},
        {text_reply("Status: Maybe so\r\n"), SKV_API_ERR, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 404 Not Found\r\n\r\n"), 1404, SKV_TYP_CLIENT, "/cgi/reset.cgi"},
        {raw("HTTP/1.0 404 Not Found\r\nServer: Apache\r\n\r\n"), SKV_API_ERR_WRONG_SERVER, SKV_TYP_CLIENT,
         "Apache"},
        {raw("HTTP/1.0 404 Not Found\r\nserver: skarvel TECHNOLOGY\r\n\r\n"), 1404, SKV_TYP_CLIENT,
         "/cgi/reset.cgi"},
        {raw("HTTP/1.0 503 Busy\r\nContent-Type: text/plain\r\n\r\nStatus: OK\r\n"), 1503, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 307 Elsewhere\r\n\r\n"), 1307, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 408 Late\r\n\r\n"), SKV_HTTP_STAT_REQUEST_TIMEOUT, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 fine\r\n\r\n"), SKV_API_ERR_HTTP, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 1000\r\n\r\n"), SKV_API_ERR_HTTP, SKV_TYP_CLIENT}, // would read as a warning
        {raw("http/1.1   200\r\nContent-Type: Text/Plain; charset=utf-8\r\n\r\nStatus: OK\r\n"), 0,
         SKV_TYP_OK},
        {raw("ICY 200 OK\r\n\r\n"), SKV_API_ERR_INVALID_HEAD, SKV_TYP_CLIENT},
        {raw("HTTP 200 OK\r\n\r\n"), SKV_API_ERR_INVALID_HEAD, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 200 OK\r\nno colon\r\nContent-Type: text/plain\r\n\r\nStatus: OK\r\n"),
         SKV_API_ERR_INVALID_HEAD, SKV_TYP_CLIENT},
        {raw(""), SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED, SKV_TYP_CLIENT},
        {raw("HTTP/1.0 200 OK\r\nContent-Type: te"), SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED, SKV_TYP_CLIENT},
        {{.bytes = OK.bytes, .cut = OK.bytes.size() - 4, .end = scripted_reply::reset},
         SKV_API_ERR_TCPIP_READ,
         SKV_TYP_CLIENT},
    };
    for (const auto &c : cases) {
        scanner.on("/cgi/reset.cgi", c.reply);
        // A value no reply produces, so that a call which leaves err_typ alone cannot pass with
        // the result of the case before.
        s->err_typ = 77;
        EXPECT_EQ(skv_reset(s, "settings"), c.result) << c.reply.bytes;
        EXPECT_EQ(s->err, c.result) << c.reply.bytes;
        EXPECT_EQ(s->err_typ, c.err_typ) << c.reply.bytes;
        EXPECT_STREQ(skv_get_status1(s), c.status1) << c.reply.bytes;
    }
}

TEST_F(SkvSession, ChecksBeforeItAsks) {
    EXPECT_EQ(skv_scan(nullptr), SKV_API_ERR_NULL_POINTER);
    // No script answers the opening, so the scanner's 404 comes back as 1404 and the document is
    // never moved.
    EXPECT_EQ(skv_move_doc(s, 1), 1404); // opens a session by itself
    EXPECT_EQ(scanner.targets(), targets{"/cgi/skvopen"});
    skv_set_host(s, "");
    // The missing id is noticed before the missing address. The shutdown below needs no session
    // and so gets as far as the address.
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_NO_SESSION_ID);
    EXPECT_EQ(skv_shutdown(s), SKV_API_ERR_NO_ADDR);
    open();
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_NO_ADDR);
    skv_set_host(s, ":8080");
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_NO_ADDR);
    skv_set_host(s, std::string(2040, 'a'));
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_URL_TO_LONG);
    EXPECT_EQ(s->err_typ, SKV_TYP_CLIENT);
    // An unknown host id must leave the present choice untouched.
    EXPECT_EQ(skv_change_host(s, 3), SKV_API_ERR_UNKNOWN_HOST);
    EXPECT_EQ(s->host_id, SKV_HOST);
    EXPECT_EQ(skv_change_host(s, SKV_HOST_VIRTUAL), 0);
    EXPECT_EQ(skv_get_host(s), "127.0.0.1:8080");
    // Still only the opening from above: every refusal since then happened before a connection was
    // made.
    EXPECT_EQ(scanner.targets().size(), 1U);
}

TEST_F(SkvSession, OpensAnewOnce) {
    open("old");
    scanner.on("/cgi/skvopen", text_reply("ID: new\r\nStatus: OK\r\n"));
    scanner.on("/cgi/events?old", FORGOTTEN);
    // The last reply of a list is repeated, so after one success the new session is forgotten for
    // good.
    scanner.on("/cgi/events?new", {OK, FORGOTTEN});
    EXPECT_EQ(skv_events(s), 0);
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/events?old+poll", "/cgi/skvopen", "/cgi/events?new+poll"}));

    EXPECT_EQ(skv_events(s), SKV_ERR_SESSION_ID);
    // The second call asks, opens again and asks once more, which makes 3 + 3 requests. Without
    // the limit of one new opening it would go on for ever.
    EXPECT_EQ(scanner.targets().size(), 6U);
    EXPECT_FALSE(s->open);

    scanner.on("/cgi/skvopen", text_reply("Status: ERROR 01: Scanner in use\r\n"));
    EXPECT_EQ(skv_events(s), SKV_ERR_IN_USE);
    s->reopen = 0;
    // With reopen off, the scanner's answer is passed on at once. The refused opening above took
    // two requests and this call one, so 6 becomes 9.
    EXPECT_EQ(skv_events(s), SKV_ERR_SESSION_ID);
    EXPECT_EQ(scanner.targets().size(), 9U);
}

// In a new session these would scan with the settings of somebody else, or deliver his sheet.
TEST_F(SkvSession, AScanAndItsImagesAreNeverAskedForAnew) {
    temp_dir dir;
    for (const char *path : {"/cgi/scan", "/cgi/check", "/cgi/preview", "/cgi/image"})
        scanner.on(path, FORGOTTEN);
    open();
    EXPECT_EQ(skv_scan(s), SKV_ERR_SESSION_ID);
    for (auto check : {skv_check_scan, skv_check_image, skv_check_preview})
        EXPECT_EQ(check(s), SKV_ERR_SESSION_ID);
    for (auto fetch : {skv_preview_to_file, skv_image_to_file})
        EXPECT_EQ(fetch(s, dir / "page"), SKV_ERR_SESSION_ID);
    // One request each for the scan, the three checks and the two transfers; any attempt to open a
    // new session would add to them.
    EXPECT_EQ(scanner.targets().size(), 6U);
}

// A setting between a scan and its image may open one.
TEST_F(SkvSession, ANewSessionHasNoImageUntilItHasScanned) {
    temp_dir dir;
    open("old");
    scanner.on("/cgi/set?old", FORGOTTEN);
    scanner.on("/cgi/skvopen", text_reply("ID: new\r\nStatus: OK\r\n"));
    for (const char *path : {"/cgi/set?new", "/cgi/scan"})
        scanner.on(path, OK);
    scanner.on("/cgi/image", body_reply("image/x-portable-anymap", "P5 1 1 255\nx"));
    EXPECT_EQ(skv_scan(s), 0);
    // The old id is forgotten here, so the setting opens the new session and is sent again there.
    // That session has not scanned anything.
    EXPECT_EQ(skv_par_set(s, "rotation:90"), 0);
    // The scanner would deliver a valid image of one pixel, so this refusal comes from the client.
    // Only the scan below lifts it.
    EXPECT_EQ(skv_image_to_file(s, dir / "page"), SKV_ERR_SESSION_ID);
    EXPECT_EQ(skv_scan(s), 0);
    EXPECT_EQ(skv_image_to_file(s, dir / "page"), 0);
}

TEST_F(SkvSession, IsNotOpenWithoutAnId) {
    // A status of OK is not enough. Without an id no later call could name the session, and it
    // could not be closed.
    for (const auto &reply : {OK, body_reply("text/html", "<html>welcome</html>")}) {
        scanner.on("/cgi/skvopen", reply);
        EXPECT_EQ(skv_open(s), SKV_API_ERR_NO_SESSION_ID);
        EXPECT_FALSE(s->open);
    }
    scanner.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
    EXPECT_EQ(skv_open(s), 0);
}

// A session that stays open keeps everybody from the scanner, its owner included.
TEST_F(SkvSession, ClosesWhateverHasAnId) {
    const scripted_reply broken{.bytes = "", .end = scripted_reply::reset},
        refusal = text_reply("Status: ERROR 09: Warm up\r\n"),
        in_use = text_reply("Status: ERROR 01: Scanner in use\r\n"),
        opened = text_reply("ID: 7\r\nStatus: OK\r\n");
    // A close that fails is tried once more, so no row has more than two requests. A session the
    // scanner no longer knows is as good as closed and needs no second try.
    const struct {
        std::vector<scripted_reply> replies;
        int result;
        std::size_t requests;
    } CLOSINGS[] = {{{OK}, 0, 1},
                    {{refusal, OK}, 0, 2},
                    {{broken, OK}, 0, 2},
                    {{body_reply("text/html", "<html>Please log in</html>"), OK}, 0, 2},
                    {{refusal}, 9, 2},
                    {{FORGOTTEN}, 0, 1},
                    {{broken}, SKV_API_ERR_TCPIP_READ, 2}};
    for (const auto &[replies, result, requests] : CLOSINGS) {
        scanner.on("/cgi/skvclose", replies);
        open();
        const std::size_t before = scanner.targets().size();
        EXPECT_EQ(skv_close(s), result);
        EXPECT_EQ(scanner.targets().size() - before, requests);
        // Id and flag are dropped even when both attempts failed, so the caller never goes on with
        // a session in doubt.
        EXPECT_FALSE(s->open);
        EXPECT_FALSE(skv_get_id(s));
    }
    // The last one is still open: that is why the scanner is in use.
    scanner.on("/cgi/skvclose", OK);
    scanner.on("/cgi/skvopen", {in_use, opened});
    const std::size_t before = scanner.targets().size();
    EXPECT_EQ(skv_open(s), 0);
    targets sent = scanner.targets();
    sent.erase(sent.begin(), sent.begin() + long(before));
    // The client still remembers the id it could not close. When the scanner says it is in use,
    // that session is closed first and the opening is repeated.
    EXPECT_EQ(sent, (targets{"/cgi/skvopen", "/cgi/skvclose?1", "/cgi/skvopen"}));

    // Openings that go wrong behind the id, and before it. Of the last ones the scanner is in use afterwards.
    const struct {
        scripted_reply reply;
        int result;
        bool is_closed;
    } OPENINGS[] = {{text_reply("ID: 8\r\n"), SKV_API_ERR_STATUS_MISSING, true},
                    {{.bytes = opened.bytes, .cut = opened.bytes.size() - 4, .end = scripted_reply::reset},
                     SKV_API_ERR_TCPIP_READ,
                     true},
                    {text_reply("ID: 8\r\nStatus: ERROR 09: Warm up\r\n"), 9, true},
                    {text_reply("ID: 8\r\nStatus: ERROR 01: In use\r\n"), 1, false},
                    {broken, SKV_API_ERR_LEFT_OPEN, false},
                    {text_reply("I"), SKV_API_ERR_LEFT_OPEN, false},
                    {in_use, SKV_API_ERR_LEFT_OPEN, false}};
    for (const auto &[reply, result, is_closed] : OPENINGS) {
        // Otherwise a session still marked as open would make the call return without asking.
        s->open = 0;
        scanner.on("/cgi/skvopen", reply);
        EXPECT_EQ(skv_open(s), result) << reply.bytes;
        EXPECT_EQ(scanner.targets().back().starts_with("/cgi/skvclose"), is_closed) << reply.bytes;
        EXPECT_FALSE(s->open);
    }
}

TEST_F(SkvSession, AStopWaitsAMomentForTheIdOfANewSession) {
    scanner.on("/cgi/skvclose", OK);
    for (const bool is_silent : {false, true}) {
        scripted_reply reply = text_reply("ID: 7\r\nStatus: OK\r\n");
        // Leaves time for the stop to arrive after the request and before the id.
        reply.delay = std::chrono::milliseconds(200);
        scanner.on("/cgi/skvopen", is_silent ? scripted_reply{.end = scripted_reply::hold} : reply);
        const std::size_t before = scanner.targets().size();
        std::thread stopper([&] {
            scanner.wait_for_requests(before + 1);
            skv_stop(s);
        });
        // The late reply is still accepted, because giving up would leave a session open without
        // its id. A silent scanner is not waited for without end: the call runs into a timeout
        // instead.
        EXPECT_EQ(skv_open(s), is_silent ? int{SKV_API_ERR_TCPIP_READ_TIMEOUT} : 0);
        stopper.join();
        EXPECT_TRUE(skv_get_stop(s));
        skv_set_stop(s, 0);
        EXPECT_EQ(skv_close(s), 0);
        // Without an id there is nothing to close, so the opening remains the last request.
        EXPECT_EQ(scanner.targets().back(), is_silent ? "/cgi/skvopen" : "/cgi/skvclose?7");
    }
}

TEST_F(SkvSession, TellsAnotherDevice) {
    // Another device is reported only if a valid address answers, at least one valid address is
    // stored and none of them matches. Case does not matter and empty entries are passed over.
    // "not an addr." and "a-scanner-01" also have 12 characters, so the length alone does not make
    // an address.
    const struct {
        std::vector<std::string> stored;
        const char *answering;
        bool is_other;
    } CASES[] = {{{"aabbccddeeff"}, "001122334455", true},
                 {{"aabbccddeeff"}, "AABBCCDDEEFF", false},
                 {{"", "aabbccddeeff"}, "001122334455", true},
                 {{"aabbccddeeff", "001122334455"}, "001122334455", false},
                 {{"not an addr."}, "001122334455", false},
                 {{}, "001122334455", false},
                 {{"aabbccddeeff"}, "a-scanner-01", false}};
    for (const auto &[stored, answering, is_other] : CASES)
        EXPECT_EQ(skv_is_other_device(stored, {.r_mac = answering}), is_other) << answering;
    EXPECT_FALSE(skv_is_other_device({"aabbccddeeff"}, {}));
}

// A bare 200 is enough to end a session, unlike an HTML page, which makes the client ask again.
TEST_F(SkvSession, ClosesWithAnEmptyReply) {
    open();
    scanner.on("/cgi/skvclose", {.bytes = "HTTP/1.0 200 OK\r\n\r\n"});
    EXPECT_EQ(skv_close(s), 0);
    EXPECT_FALSE(s->open);
}

// --- Stops ------------------------------------------------------------------------------------------------

const scripted_reply SILENT{.end = scripted_reply::hold};

TEST_F(SkvSession, AStopEndsARunningCall) {
    open();
    scanner.on("/cgi/scan", SILENT);
    std::thread stopper([&] {
        // Without this wait the stop could come before the scan has sent anything, and the test
        // would not show that a blocked read is ended.
        scanner.wait_for_requests(1);
        skv_stop(s);
    });
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_INTERUPTED);
    stopper.join();
    EXPECT_EQ(s->err_typ, SKV_TYP_CLIENT);

    // The request to stop holds until it is taken back.
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_INTERUPTED);
    // The second scan ended before it sent a request, so the count has not moved.
    EXPECT_EQ(scanner.requests().size(), 1U);
}

TEST_F(SkvSession, AStopHoldsThroughARedirect) {
    open();
    scanner.on("/cgi/scan", {.bytes = "HTTP/1.0 302 Found\r\nLocation: /moved\r\n\r\n"});
    scanner.on("/moved", SILENT);
    std::thread stopper([&] {
        scanner.wait_for_requests(1);
        // May fall into either request, since only the first is waited for. If following the
        // redirect cleared the flag, the call would hang on the silent second reply.
        skv_set_stop(s, 1);
    });
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_INTERUPTED);
    stopper.join();
}

TEST_F(SkvSession, ClosesAlsoAfterAStop) {
    open();
    scanner.on("/cgi/sendcmd", OK);
    scripted_reply late = OK;
    late.delay = std::chrono::milliseconds(200);
    // The first close gets no answer and the second a slow one. A stop may end the first wait, but
    // not the repetition, or the session would stay open.
    scanner.on("/cgi/skvclose", {SILENT, late});
    skv_stop(s);
    // This command goes out although a stop is pending, and afterwards the stop is taken back, so
    // the close starts without one.
    EXPECT_EQ(skv_sendcmd(s, "core+scanctl:stop"), 0);
    EXPECT_FALSE(skv_get_stop(s));
    // One press of a key may ask for a stop several times.
    std::thread stopper([&] {
        // Request 1 was the command, so 2 and 3 are the two attempts to close.
        for (const std::size_t request : {2, 3}) {
            scanner.wait_for_requests(request);
            skv_stop(s);
        }
    });
    EXPECT_EQ(skv_close(s), 0);
    stopper.join();
    EXPECT_EQ(scanner.targets(),
              (targets{"/cgi/sendcmd?1+core+scanctl:stop", "/cgi/skvclose?1", "/cgi/skvclose?1"}));
    EXPECT_FALSE(s->open);
    EXPECT_FALSE(skv_get_id(s));
}

TEST_F(SkvSession, AStopEndsTheWaitForTheSession) {
    open();
    // Held by pointer, so that the lock can be released in the middle of the test. While it is
    // held, the calls below can only wait, and the stop has to end that wait.
    auto held = std::make_unique<skv_request_lock>(s);
    std::thread stopper([&] { skv_stop(s); });
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_LOCK_FAILED);
    EXPECT_EQ(skv_reboot(s), SKV_API_ERR_LOCK_FAILED);
    EXPECT_EQ(skv_dup_req(s), nullptr);
    stopper.join();
    held.reset();
    // The lock is free again, but the stop was never taken back. The code therefore changes from a
    // failed lock to an interruption, and still nothing is sent.
    EXPECT_EQ(skv_scan(s), SKV_API_ERR_INTERUPTED);
    EXPECT_TRUE(scanner.targets().empty());
}

// Calls of one thread and stops of another at any moment: every call ends, and the session stays usable.
TEST_F(SkvSession, SurvivesStopsAtAnyMoment) {
    open();
    scanner.on("/cgi/scan", OK);
    std::atomic<bool> done = false;
    // Each round ends with the stop taken back, and done is looked at only between rounds. No stop
    // is left over for the last scan, which must succeed.
    std::thread stopper([&] {
        while (!done) {
            skv_stop(s);
            skv_set_stop(s, 0);
        }
    });
    std::thread other([&] {
        for (int i = 0; i < 200; i++)
            skv_scan(s);
    });
    for (int i = 0; i < 200; i++) {
        const int result = skv_scan(s);
        // Both threads share one session, so a stop can meet a call while it is sending or while
        // it waits for the other to finish.
        EXPECT_TRUE(result == 0 || result == SKV_API_ERR_INTERUPTED || result == SKV_API_ERR_LOCK_FAILED)
            << result;
    }
    other.join();
    done = true;
    stopper.join();
    EXPECT_EQ(skv_scan(s), 0);
}

// --- Questions and options --------------------------------------------------------------------------------

TEST_F(SkvSession, AsksForTheSideItMeans) {
    open("7");
    scanner.on("/cgi/check",
               text_reply("image_w: 300\r\nimage_h: 400\r\ndpi: 150\r\ndocument: Yes\r\nStatus: OK\r\n"));
    scanner.on("/cgi/events", text_reply("scanner:ExternalScanRequest\r\nStatus: OK\r\n"));
    int yes = 0;
    EXPECT_EQ(skv_check_document(s, yes), 0);
    EXPECT_EQ(yes, 1);
    // The scanner uses image_w, image_h and dpi for either picture; the question that was asked
    // decides whether the values go to the preview or to the image.
    EXPECT_EQ(skv_check_preview(s), 0);
    EXPECT_EQ(s->preview_w, 300);
    EXPECT_EQ(s->preview_h, 400);
    EXPECT_EQ(s->preview_dpi, 150);
    // From here on the targets end in "-back", for events as well as for images.
    skv_set_side_id(s, 1);
    EXPECT_EQ(skv_check_image(s), 0);
    EXPECT_EQ(s->image_dpi, 150);
    EXPECT_EQ(skv_events(s), 0);
    EXPECT_EQ(s->ExternalScanRequest, 1);
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/check?7+document", "/cgi/check?7+preview",
                                          "/cgi/check?7+image-back", "/cgi/events?7+poll-back"}));
}

TEST_F(SkvSession, SendsOptions) {
    for (const char *path : {"/cgi/chopt.cgi", "/cgi/srv-chopt", "/raw"})
        scanner.on(path, OK);
    // Goes out as it is, because the caller has already joined the options: escaping the & would
    // turn two of them into one.
    EXPECT_EQ(skv_chopt(s, "page=http://x/&a=b"), 0);
    EXPECT_EQ(skv_chopt_raw(s, "/raw?", "a=b"), 0);
    EXPECT_EQ(skv_srv_chopt_raw(s, "name", nullptr), 0);
    // Here the client joins the options and escapes each value byte by byte, so the two bytes of
    // an UTF-8 letter become %C3%A4. The ~ needs no escape, and an empty value loses its equals
    // sign.
    EXPECT_EQ(skv_srv_chopt_fmt(s, {{"imageFront", "/a b&c~.tif"}, {"x", ""}, {"y", "\xc3\xa4"}}), 0);
    EXPECT_EQ(scanner.targets(),
              (targets{"/cgi/chopt.cgi?page=http://x/&a=b", "/raw?a=b", "/cgi/srv-chopt?name",
                       "/cgi/srv-chopt?imageFront=%2Fa%20b%26c~.tif&x&y=%C3%A4"}));
}

TEST_F(SkvSession, ReadsTheScannersInformation) {
    scanner.on("/cgi/skvinfo", text_reply("DeviceType: 3\r\nFirmwareVersion: 6.84\r\nAPIVersion: 1.6\r\n"
                                          "hostname: SIMULATION-001122334455\r\nduplex: slave\r\n"
                                          "options: A%20B, virtualrescan C\r\nip: 10.0.0.5\r\n"
                                          "Status: ERROR 9 warm up\r\n"));
    // A scanner that is still warming up can describe itself, so the error in its status does not
    // fail the call.
    EXPECT_EQ(skv_info(s), 0);
    EXPECT_EQ(s->info.device_type, 3);
    // The host name is split at the dash into a model and 12 hexadecimal digits.
    EXPECT_EQ(s->info.r_mac, "001122334455");
    EXPECT_EQ(s->info.r_modell, "SIMULATION");
    EXPECT_EQ(s->info.duplex, 2U);
    EXPECT_EQ(s->info.rescan, 1);
    // Commas and blanks separate the options. They are split before they are decoded, so the %20
    // keeps "A B" together.
    EXPECT_EQ(s->info.option_list, (std::vector<std::string>{"A B", "virtualrescan", "C"}));
    EXPECT_TRUE(s->info.optVirtualRescan);
    EXPECT_TRUE(skv_info_if_option(s->info, "a b"));
    EXPECT_EQ(s->check_tiff_truncated, 1);
    EXPECT_EQ(s->patch_bmp_file_size, 1);

    // Ids that name files cannot lead elsewhere.
    for (const char *name : {"SIM/../../001122334455", "SIM-0011223344%2f", "SIM-123456789"}) {
        scanner.on("/cgi/skvinfo", text_reply("hostname: " + std::string(name) + "\r\nStatus: OK\r\n"));
        EXPECT_EQ(skv_info(s), 0);
        // A path, an escape or too few digits leave the ids unset, and the values of the reply
        // before must not survive either.
        EXPECT_FALSE(s->info.r_mac || s->info.r_modell || s->info.uuid) << name;
    }

    scanner.on("/cgi/skvinfo", {.bytes = text_reply("ip: 1\r\n").bytes, .end = scripted_reply::reset});
    EXPECT_NE(skv_info(s), 0);
    // A reply that breaks off must not leave half of the information behind.
    EXPECT_FALSE(s->info.r_hostname);
}

// --- The device -------------------------------------------------------------------------------------------

TEST_F(SkvSession, UploadsAFile) {
    temp_dir dir;
    // The quote and the line end would break the quoted filename in the part's head, so they are
    // expected there as %22, %0D and %0A.
    const std::string file = dir / "a\"b\r\n.bin";
    write_file(file, std::string(20000, 'x'));
    scanner.on("/cgi/cfg-upload", text_reply("stored\r\nStatus: OK\r\n"));
    EXPECT_EQ(skv_cfg_upload(s, file), 0);
    // Counts the bytes of the file alone, without the multipart text around them.
    EXPECT_EQ(s->send_count, 20000);

    const std::string head = "----Vemmelstrad\r\nContent-Disposition: form-data; name=\"files\"; filename=\""
                             + dir.path()
                             + "/a%22b%0D%0A.bin\"\r\nContent-Type: application/octet-stream\r\n\r\n";
    const std::string end = "----Vemmelstrad--\r\n";
    EXPECT_EQ(scanner.requests().at(0),
              "POST /cgi/cfg-upload HTTP/1.0\r\nUser-Agent: Test Agent/1\r\nHost: 127.0.0.1\r\n"
              "Content-Type: multipart/form-data; boundary=Vemmelstrad\r\nContent-Length: "
                  + std::to_string(head.size() + 20000 + end.size()) + "\r\n\r\n" + head
                  + std::string(20000, 'x') + "\r\n" + end);

    scanner.on("/cgi/upload", text_reply("Status: ERROR 11: wrong file\r\n"));
    EXPECT_EQ(skv_firmware_upload(s, file), 11);
    // A missing file and a folder are both refused before anything is sent, so only the two real
    // uploads are counted below.
    EXPECT_EQ(skv_upload(s, dir / "missing"), SKV_API_ERR_STAT_FILE);
    EXPECT_EQ(skv_upload(s, dir.path()), SKV_API_ERR_STAT_FILE);
    EXPECT_EQ(scanner.requests().size(), 2U);
}

TEST_F(SkvSession, MovesADocumentOnASessionOfItsOwn) {
    scanner.on("/cgi/skvopen", text_reply("ID: 5\r\nStatus: OK\r\n"));
    scanner.on("/cgi/movedoc", OK);
    scanner.on("/cgi/skvclose", OK);
    // Takes a host instead of a session, so it opens one, moves the document and closes it again.
    // An unreachable or empty host gives a plain 1 and not one of the SKV codes.
    EXPECT_EQ(skv_do_move_doc(scanner.host(), nullptr, 1), 0);
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/skvopen", "/cgi/movedoc?5+eject", "/cgi/skvclose?5"}));
    EXPECT_EQ(skv_do_move_doc("127.0.0.1:" + std::to_string(free_port()), nullptr, 1), 1);
    EXPECT_EQ(skv_do_move_doc("", nullptr, 0), 1);
}

// --- Small things -----------------------------------------------------------------------------------------

TEST_F(SkvSession, RecordsCallsAsScriptLines) {
    scanner.on("/cgi/skvopen", text_reply("ID: 5\r\nStatus: OK\r\n"));
    scanner.on("/cgi/scan", OK);
    skv_set_record(s, 1);
    skv_open(s);
    skv_scan(s);
    // The recorded lines are printed when recording is switched off, so the capture has to start
    // before that call.
    testing::internal::CaptureStdout();
    skv_set_record(s, 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "skv_script_record_list_print start\nSKV_SCRIPT: open\nSKV_SCRIPT: scan\n"
              "skv_script_record_list_print end\n");
}

// The speed of the calls is read from these marks.
TEST_F(SkvSession, MarksItsCallsInTheLog) {
    temp_dir dir;
    scanner.on("/cgi/check", OK);
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    // There is no id yet, so the call leaves an entry and an error, but neither an address nor an
    // exit.
    skv_scan(s);
    open();
    skv_check_image(s);
    // The log has to be closed before it is read, or its last lines might still be in a buffer.
    LogClose();
    const std::string log = read_file(dir / "log"), url = scanner.host() + "/cgi/check?1+image";
    EXPECT_NE(log.find("skv_check_image ->" + url + "<-\n"), log.npos);
    std::string marks;
    // The line end and "SPEED_" are 7 characters. Of each mark the word behind them and the quoted
    // text are kept; whatever stands between the two is dropped, as it may differ from run to run.
    // Stepping on by one leaves the next line end to be found.
    for (std::size_t at = 0; (at = log.find("\nSPEED_", at)) != log.npos; at++) {
        const std::string line = log.substr(at + 7, log.find('\n', at + 1) - at - 7);
        marks += line.substr(0, line.find(' ')) + line.substr(line.find('"'));
    }
    EXPECT_EQ(marks, "ENTRY\"skv_scan\"ERROR\"skv_scan: no id\"ENTRY\"skv_check_image\"URL\"" + url
                         + "\"EXIT\"skv_check_image\"");
}

TEST_F(SkvSession, CopiesAnOpenSession) {
    open("9");
    s->info.r_hostname = "x";
    // The copy has the same id and so speaks for the same session on the scanner, not for a new
    // one.
    auto copy = skv_dup_req(s);
    EXPECT_TRUE(copy->open);
    EXPECT_EQ(skv_get_id(copy.get()), "9");
    EXPECT_EQ(skv_get_host(copy.get()), scanner.host());
    EXPECT_EQ(copy->info.r_hostname, "x");
}

TEST(SkvTexts, ComparesVersions) {
    EXPECT_EQ(skv_split_major_minor("V 6.9 build 3"), std::pair(6, 9));
    EXPECT_EQ(skv_split_major_minor("6"), std::pair(6, 0));
    EXPECT_EQ(skv_split_major_minor("abc"), std::pair(0, 0));
    // The parts are compared as numbers: 9 is less than 70, although as text "6.9" would come
    // after "6.70".
    EXPECT_LT(skv_firmware_version_cmp("6.9", "6.70"), 0);
    EXPECT_GT(skv_firmware_version_cmp("10.0", "6.70"), 0);
    EXPECT_EQ(skv_firmware_version_cmp("6.70", "6.70"), 0);
    // A missing version gives a value of its own, which is still negative and so passes as older
    // where only the sign is tested.
    EXPECT_EQ(skv_firmware_version_cmp(nullptr, "6.70"), -2);
}

TEST(SkvTexts, NamesResults) {
    EXPECT_STREQ(skv_err_str(0), "SKV_ERR_NONE");
    EXPECT_STREQ(skv_err_str(1505), "SKV_HTTP_STAT_REQUEST_TIMEOUT");
    EXPECT_STREQ(skv_err_str(1050), "SKV_API_UNKNOWN_CODE");
    auto s = skv_new_req();
    for (const char *text : {"Paper jam", "", "dropped"})
        skv_set_status_str(s.get(), text);
    // An empty entry ends the list, so the text behind it does not appear.
    EXPECT_EQ(skv_build_status_text(s.get(), "Scan"), "Scan\n\nPaper jam\n");
}

// A reset takes an HTML page as success, but here any other device with a web page would pass for
// a scanner, so plain text is required.
TEST_F(SkvSession, APrinterIsNoScanner) {
    for (const char *type : {"text/html", "application/json"}) {
        scanner.on("/cgi/skvinfo", body_reply(type, "<html>Toner low</html>"));
        EXPECT_EQ(skv_info(s), SKV_API_ERR_CT_TEXT_REQUIRED) << type;
    }
}

// Only the word before the colon names a field. A device called VirtualRescan does not switch on
// an option by its name, and an id of "ok" is not the status.
TEST_F(SkvSession, NamesMayBeKeywords) {
    scanner.on("/cgi/skvinfo",
               text_reply("devicename: VirtualRescan\r\nhostname: Scanner\r\nID: ok\r\nStatus: OK\r\n"));
    EXPECT_EQ(skv_info(s), 0);
    EXPECT_EQ(s->info.r_device_name, "VirtualRescan");
    EXPECT_EQ(s->info.r_hostname, "Scanner");
    EXPECT_EQ(skv_get_id(s), "ok");
}

TEST_F(SkvSession, ASessionThatWasOpenedWithAWarningIsClosed) {
    // The first reply has no id and opens nothing. The second has one, so the session is open
    // although the call returns the same warning, and the caller still has to close it.
    scanner.on("/cgi/skvopen",
               {text_reply("Status: WARNING 140: x\r\n"), text_reply("ID: 7\r\nStatus: WARNING 140: x\r\n")});
    scanner.on("/cgi/skvclose", OK);
    EXPECT_EQ(skv_open(s), SKV_ERR_WARN_SCANNER);
    EXPECT_FALSE(s->open);
    EXPECT_EQ(skv_open(s), SKV_ERR_WARN_SCANNER);
    EXPECT_EQ(skv_close(s), 0);
    EXPECT_EQ(scanner.targets().back(), "/cgi/skvclose?7");
}

} // namespace
