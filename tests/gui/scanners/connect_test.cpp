/*
 * Runs the connect dialog against scanners that answer, warn, send rubbish, stay silent or are not
 * there, and checks the MAC and status the caller gets back. The dialog is answered from inside
 * the call that opens it, so each handler is registered with when_shown before tvk_try_skv_connect
 * is called. Replies are scripted per path beforehand, and the results are checked once the call
 * has returned.
 */
#include "fixture.h"

#include "base/core/log.h"

#include <arpa/inet.h>

using namespace ktl::test;

namespace {

struct Connect : scanner_test {
    // The result has three cases: no value when no connection came about, an empty string when
    // connected to a scanner whose MAC is unknown, and otherwise the MAC.
    std::optional<std::string> connect(cstr host, cstr mac = nullptr) {
        return tvk_try_skv_connect(top(), host, nullptr, mac, &status);
    }
    // Presses the button once the dialog shows that text.
    void once_it_says(const std::string &text, const std::string &button, const char *screenshot = nullptr) {
        // Copies text and button because the handler runs after this method has returned. The
        // texts are kept in said before the click, since the click may end the dialog and take its
        // labels with it.
        when_shown("TvkSkvConnect", [=, this](GtkWidget *dialog) {
            EXPECT_TRUE(shows(dialog, text)) << visible_texts(dialog);
            said = visible_texts(dialog);
            if (screenshot)
                keep_screenshot(dialog, screenshot);
            click(dialog, button);
        });
    }

    int status = -1;
    std::string said;
};

TEST_F(Connect, ReachesTheSimulatedScannerAndLearnsItsMac) {
    skv_srv simulated;
    EXPECT_EQ(connect(simulated.host()), "020000000001");
    EXPECT_EQ(status, SKV_CONNECT_STATUS_CONNECTED);
}

TEST_F(Connect, AScannerThatNamesNoMacIsConnectedAllTheSame) {
    // Without the hyphen and twelve digits of BOOK-0a1b2c3d4e5f the hostname yields no MAC. The
    // result is then empty, or the MAC the caller passed in.
    scanner.on("/cgi/skvinfo", info_reply("hostname: short\n"));
    EXPECT_EQ(connect(scanner.host()), "");
    EXPECT_EQ(connect(scanner.host(), "001122334455"), "001122334455");
}

TEST_F(Connect, AWarningCanBeAccepted) {
    scanner.on("/cgi/skvinfo", scripted_reply{"HTTP/1.0 503 Service Unavailable\r\n\r\n"});
    once_it_says("Warning !", "Ok");
    EXPECT_EQ(connect(scanner.host()), "");
    EXPECT_THAT(said, HasSubstr("Service unavailable"));
    EXPECT_EQ(status, SKV_CONNECT_STATUS_CONNECTED);
}

TEST_F(Connect, AnAbsentScannerIsExplained) {
    once_it_says("Connection failed.", "Close", "connect-absent");
    EXPECT_EQ(connect(absent_host()), std::nullopt);
    EXPECT_THAT(said, HasSubstr("Network connection failed"));
    EXPECT_EQ(status, SKV_CONNECT_STATUS_ABORT);

    once_it_says("Network connection failed\n\nAsk the porter", "Close");
    EXPECT_EQ(tvk_try_skv_connect(top(), absent_host(), nullptr, nullptr, nullptr, "Ask the porter"),
              std::nullopt);
}

TEST_F(Connect, HostileRepliesEndInAMessageThatFitsTheScreen) {
    // The last body holds conversion specifiers, a byte that is not UTF-8 and 90000 wide letters,
    // so it must be shown neither as a format nor at its full length.
    for (const scripted_reply &reply :
         std::vector<scripted_reply>{{"\xff\xfe\x01 no protocol at all\r\n\r\n"},
                                     RESET,
                                     body_reply("image/jpeg", "%s%n\xff" + std::string(90000, 'W'))}) {
        scanner.on("/cgi/skvinfo", reply);
        when_shown("TvkSkvConnect", [](GtkWidget *dialog) {
            EXPECT_TRUE(shows(dialog, "Connection failed.")) << visible_texts(dialog);
            settle();
            EXPECT_LT(dialog->allocation.width, 700);
            EXPECT_LT(dialog->allocation.height, 700);
            keep_screenshot(dialog, "connect-hostile");
            click(dialog, "Close");
        });
        EXPECT_EQ(connect(scanner.host()), std::nullopt);
    }
}

TEST_F(Connect, AbortEndsTheWaitForASilentScanner) {
    scanner.on("/cgi/skvinfo", SILENCE);
    std::chrono::steady_clock::time_point pressed;
    when_shown("TvkSkvConnect", [&](GtkWidget *dialog) {
        // Waits for the request to arrive, so that Abort is pressed during the wait for the reply
        // and not before it.
        EXPECT_TRUE(scanner.wait_for_requests(1));
        keep_screenshot(dialog, "connect-silent");
        real_click(find(dialog, "Abort"));
        pressed = std::chrono::steady_clock::now();
    });
    EXPECT_EQ(connect(scanner.host()), std::nullopt);
    auto took = std::chrono::steady_clock::now() - pressed;
    RecordProperty("abort_ms", std::chrono::duration_cast<std::chrono::milliseconds>(took).count());
    // Half the default reply limit shows that the button ended the wait and not the time-out.
    EXPECT_LT(took, tvk_skv_t().reply_limit / 2);
    EXPECT_EQ(status, SKV_CONNECT_STATUS_ABORT);
}

TEST_F(Connect, WakesAScannerOnceItsMacIsValid) {
    LogOpen(env.home / "log", LOG_OPEN_NEW, "test");
    global_prop.scanner_wakeup = 1;

    // One reply is used per request: the first reset brings the offer, the second is met after the
    // wake-up, and the third reply connects.
    scanner.on("/cgi/skvinfo", {RESET, RESET, info_reply("hostname: BOOK-0a1b2c3d4e5f\n")});
    when_shown("TvkSkvConnect", [](GtkWidget *dialog) {
        EXPECT_TRUE(shows(dialog, "Connection failed, wakeup ?"));
        keep_screenshot(dialog, "connect-offer");
        for (const char *wrong : {"0a1b2c3d4e5", "0a1b2c3d4e5g"}) {
            type_into(dialog, "mac", wrong);
            click(dialog, "Yes");
            EXPECT_TRUE(shows(dialog, "Invalid mac address, retry ?"));
        }
        EXPECT_FALSE(gtk_widget_is_sensitive(find(dialog, "mac")));
        click(dialog, "Change mac.");
        EXPECT_TRUE(gtk_widget_is_sensitive(find(dialog, "mac")));
        type_into(dialog, "mac", "0a1b2c3d4e5f");
        click(dialog, "Yes");
    });
    EXPECT_EQ(connect(scanner.host()), "0a1b2c3d4e5f");
    LogClose();
    EXPECT_THAT(read_file(env.home / "log"), HasSubstr("wake_on_lan: >127.0.0.1< sent"));
    EXPECT_THAT(read_file(env.home / "log"), Not(HasSubstr(".255<")));
}

TEST_F(Connect, ATimeOutLeadsToTheWakeUp) {
    // A listener whose queue is full answers no caller, as a scanner that is switched off.
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(free_port()), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    auto *place = reinterpret_cast<sockaddr *>(&address);
    // On Linux a backlog of 0 leaves room for one waiting connection. queued takes it and is never
    // accepted, so both descriptors must stay open until the test ends.
    ktl::unique_fd listener(::socket(AF_INET, SOCK_STREAM, 0)), queued(::socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_TRUE(::bind(listener.get(), place, sizeof address) == 0 && ::listen(listener.get(), 0) == 0
                && ::connect(queued.get(), place, sizeof address) == 0);
    std::string host = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    global_prop.scanner_wakeup = 1;

    once_it_says("Timeout, wakeup ?", "No");
    EXPECT_EQ(connect(host), std::nullopt);
    EXPECT_EQ(status, SKV_CONNECT_STATUS_FAILED);

    // With auto close and a MAC at hand the wake-up starts without a question, so the dialog is
    // met while it already waits.
    tvk_skv_connect_set_auto_close(true);
    once_it_says("Wakeup scanner.", "Abort");
    EXPECT_EQ(connect(host, "0a1b2c3d4e5f"), std::nullopt);
}

TEST_F(Connect, EndsWithoutAButtonWhenToldToOrWhenItsParentGoes) {
    scanner.on("/cgi/skvinfo", SILENCE);
    GtkWidget *parent = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    when_shown("TvkSkvConnect", [parent](GtkWidget *) { gtk_widget_destroy(parent); });
    EXPECT_EQ(tvk_try_skv_connect(parent, scanner.host(), nullptr, nullptr), std::nullopt);

    tvk_skv_connect_set_auto_close(true);
    EXPECT_EQ(connect(absent_host()), std::nullopt);
    EXPECT_EQ(status, SKV_CONNECT_STATUS_UNKNOWN);
}

} // namespace
