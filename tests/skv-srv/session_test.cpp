/*
 * Checks how sessions are opened, numbered, refused and closed, and what the service tells about
 * itself and its start button. /cgi/skvopen hands out an id that later requests carry behind the
 * question mark; with -check the service compares it, without it any id is accepted. The replies
 * are compared to the byte, including the blanks that some refusals begin with.
 */
#include "test-support/skv_srv.h"

#include <gtest/gtest.h>

using ktl::test::skv_srv;

namespace {

constexpr const char *ok = "Status: OK\r\n";
constexpr const char *wrong_id = "  Status: ERROR 02: Invalid Session ID\r\n";

TEST(SkvSrvSession, OneClientAtATimeWithCheckingOn) {
    skv_srv srv({"-check"});
    // The steps share one service and build on each other: the second skvopen is refused because
    // the first session is still open, and the third succeeds after skvclose.
    struct {
        const char *target, *reply;
    } steps[] = {
        {"/cgi/sendcmd?7+x", wrong_id}, // the session of a service that ran before
        {"/cgi/sendcmd?-1+x", "Status: ERROR 02: Invalid Session ID\r\n"},
        {"/cgi/sendcmd?0+x", ok}, // a new session
        {"/cgi/skvopen", "ID: 1\r\nStatus: OK\r\n"},
        {"/cgi/skvopen", "  Status: ERROR 01: Scanner in use\r\n"},
        {"/cgi/scan?1", ok},
        {"/cgi/scan?5", wrong_id},
        {"/cgi/scan?", wrong_id},
        {"/cgi/get?5+dpi", wrong_id},
        {"/cgi/set?5+dpi:600", wrong_id},
        {"/cgi/image?5", wrong_id},
        {"/cgi/get?1+dpi", "dpi: 300 [enum] 200 300 400 600\r\nStatus: OK\r\n"},
        {"/cgi/skvclose?5", wrong_id},
        {"/cgi/skvclose?1", ok},
        {"/cgi/scan?1", wrong_id},
        {"/cgi/skvopen", "ID: 2\r\nStatus: OK\r\n"},
    };
    for (auto &step : steps)
        EXPECT_EQ(srv.get(step.target).body, step.reply) << step.target;
    // Session 2 is still open, so this is the type of a refusal.
    EXPECT_EQ(srv.get("/cgi/skvopen").header("Content-Type"), "text/plain; charset=utf-8");

    srv.type("r");
    ASSERT_TRUE(srv.wait_for_line("Reset session id"));
    EXPECT_EQ(srv.get("/cgi/scan?2").body, wrong_id);
    // The refused attempts used up no number: after 1 and 2 comes 3.
    EXPECT_EQ(srv.get("/cgi/skvopen").body, "ID: 3\r\nStatus: OK\r\n");
}

TEST(SkvSrvSession, ATimedOutSessionMakesRoomForTheNext) {
    skv_srv srv({"-check", "-timeout=0"});
    EXPECT_EQ(srv.get("/cgi/skvopen").body, "ID: 1\r\nStatus: OK\r\n");
    // With a timeout of 0 the first session has already run out, so this is not refused as
    // "Scanner in use".
    EXPECT_EQ(srv.get("/cgi/skvopen").body, "ID: 2\r\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/cgi/scan?2").body, wrong_id);
    EXPECT_EQ(srv.get("/cgi/scan?0").body, ok); // that refusal closed the session
}

TEST(SkvSrvSession, WithoutCheckingEveryIdWillDo) {
    skv_srv srv;
    EXPECT_EQ(srv.get("/cgi/skvopen").body, "ID: 1\r\nStatus: OK\r\n");
    // Without checking, an open session does not keep the next client out, but the ids are still
    // counted.
    EXPECT_EQ(srv.get("/cgi/skvopen").body, "ID: 2\r\nStatus: OK\r\n");
    for (const char *id : {"-1", "", "99", "x"})
        EXPECT_EQ(srv.get(std::string("/cgi/scan?") + id).body, ok) << id;
}

TEST(SkvSrvSession, TellsWhatDeviceItIs) {
    // The major number replaces the part before the dot, which gives 7.30. The device type is read
    // as hexadecimal and told as 16.
    skv_srv srv({"-major", "7", "-device_type", "0x10"});
    std::string info = "DeviceType: 16\r\nSubDeviceType: 0\r\nDeviceClass: 0\r\nFirmwareVersion: 7.30\r\n"
                       "APIVersion: 2.2\r\nhostname: SIMULATION-020000000001\r\ndevicename: VirtualRescan\r\n"
                       "ip: 127.0.0.1\r\noptions: VirtualRescan\r\n";
    EXPECT_EQ(srv.get("/cgi/skvinfo").body, info + ok);
    EXPECT_EQ(srv.get("/cgi/skvinfo?document").body, info + "document: Yes\r\n" + ok);
    EXPECT_EQ(srv.get("/cgi/ws.cgi").body, "Transfer: OK\r\n");
}

TEST(SkvSrvSession, ReportsTheStartButtonOnce) {
    skv_srv srv;
    EXPECT_EQ(srv.get("/cgi/events?1+poll").body, ok);
    srv.type("s");
    ASSERT_TRUE(srv.wait_for_line("Start button pressed"));
    // Telling the event uses it up, so the next request finds nothing.
    EXPECT_EQ(srv.get("/cgi/events?1+poll").body, "scanner:ExternalScanRequest\r\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/cgi/events?1+poll-back").body, ok);
}

} // namespace
