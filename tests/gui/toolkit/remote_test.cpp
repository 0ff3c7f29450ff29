// From other threads and other programs to the widgets.
#include "base/net/remote_ctrl_impl.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/msg.h"
#include "gui/toolkit/widget.h"
#include "test-gui/gui_test.h"

#include <future>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>

using namespace ktl::test;
using namespace std::chrono_literals;

namespace {

using ThreadSignal = gui_test;

TEST_F(ThreadSignal, ArrivesInOrderUntilTheWidgetIsGone) {
    // The signal has to exist on the type before the handler is connected and the first emission
    // arrives.
    g_signal_new("put", GTK_TYPE_DRAWING_AREA, G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr, G_TYPE_NONE,
                 1, G_TYPE_POINTER);
    GtkWidget *widget = show(gtk_drawing_area_new());
    std::vector<int> got;
    ktl::connect(widget, "put", nullptr, [&](int *number) {
        got.push_back(*number);
        // Destroying the widget in the middle must discard 3 and 4, which are already waiting.
        if (*number == 2)
            gtk_widget_destroy(widget);
    });
    // Expires when the last number has been released. That marks the end of the queue even though
    // its handler is not called.
    std::weak_ptr<int> last;
    // The temporary thread is joined at once, so all five emissions are made before the main loop
    // handles the first one. An emission must therefore not wait for its handler.
    std::jthread([&] {
        for (int i = 0; i < 5; i++) {
            auto number = std::make_shared<int>(i);
            last = number;
            thread_signal_emit(widget, std::string("put"), number);
        }
    }).join();
    EXPECT_TRUE(wait_until([&] { return last.expired(); }));
    EXPECT_EQ(got, (std::vector{0, 1, 2}));
}

class RemoteCtrl : public gui_test {
protected:
    void SetUp() override {
        // Starting before the endpoint has been set up fails with 1; the same call succeeds with 0
        // afterwards.
        EXPECT_EQ(ktl_remote_ctrl_start(), 1);
        ktl_remote_ctrl_server_init(0);
        ASSERT_EQ(ktl_remote_ctrl_start(), 0);
        // The peer can connect only when the endpoint has its port, which is not there at once.
        ASSERT_TRUE(wait_until([] { return remote_ctrl_get_port(*remote_ctrl) != 0; }));
        peer.port = remote_ctrl_get_port(*remote_ctrl);
        ASSERT_EQ(tvk_inet_connect(peer), INET_OK);
    }
    // Also runs after a test that has already freed the endpoint, so freeing it twice must be
    // allowed.
    ~RemoteCtrl() override { ktl_remote_ctrl_free(); }

    // The answer, up to its ";".
    std::string ask(std::string_view statement) {
        tvk_inet_snd(peer, statement);
        // The answer is read on another thread because the objects answer on this one. Waiting for
        // bytes here would stop the main loop that has to produce them.
        auto answer = std::async(std::launch::async, [&] {
            std::string text;
            for (char c = 0; c != ';' && tvk_inet_rec_byte(peer, c) == 1;)
                text += c;
            return text;
        });
        // After a timeout the reader may still be blocked; stopping the connection ends its read,
        // so that get() can return.
        if (!wait_until([&] { return answer.wait_for(0s) == std::future_status::ready; }))
            tvk_inet_stop(peer);
        return answer.get();
    }

    tvk_inet_t peer{"127.0.0.1", 0};
};

TEST_F(RemoteCtrl, ObjectsAndStopRunOnTheMainThread) {
    std::string calls;
    // A call on the wrong thread leaves "elsewhere" in the text and so fails the comparison at the
    // end.
    auto note = [&](cstr what) { calls += ktl::is_main_thread() ? what.str() + " " : "elsewhere "; };
    ktl_remote_ctrl_add_obj(
        "name", REMOTE_ENTRY, this, [&](void *, int, cstr value) { return note(value), std::nullopt; },
        [&](void *, int) { return note("get"), " \"Atlas\";"; });
    ktl::ui_port.signal = [&](cstr name, cstr) { return note(name), 0; };
    EXPECT_EQ(ask("set entry \"name\" \"Atlas\";"), "nameRET default OK;");
    // "stop" sends no answer of its own, so the first text up to a ";" already belongs to "get".
    EXPECT_EQ(ask("stop; get entry \"name\";"), " \"Atlas\";");
    EXPECT_EQ(calls, "Atlas signal-stop get ");
}

TEST_F(RemoteCtrl, ClosesAMessageBox) {
    const char *press = "set button \"remote-msg-box-ok\";";
    // The button exists for remote callers only while the box is open; the same statement
    // afterwards gives an error.
    when_shown("TvkMsg", [&](GtkWidget *) { EXPECT_EQ(ask(press), "remote-msg-box-okRET default OK;"); });
    tvk_status_msg(top(), nullptr, "Turn the page");
    EXPECT_EQ(ask(press), "error \"remote-msg-box-ok\" 4;");
}

TEST_F(RemoteCtrl, APressMayStopTheEndpointThatWaitsForIt) {
    bool stopped = false;
    ktl_remote_ctrl_add_obj(
        "exit", REMOTE_BUTTON, this,
        [&](void *, int, cstr) {
            // The endpoint is still waiting for this press to return. If stopping waited for the
            // endpoint in turn, neither would finish.
            ktl_remote_ctrl_stop();
            ktl_remote_ctrl_free();
            stopped = true;
            return std::nullopt;
        },
        nullptr);
    // Sent without reading an answer, since the connection may end before one arrives.
    tvk_inet_snd(peer, "set button \"exit\";");
    EXPECT_TRUE(wait_until([&] { return stopped; }));
}

TEST_F(RemoteCtrl, ARequestThatWasGivenUpSparesARemovedObject) {
    ktl_remote_ctrl_add_obj(
        "gone", REMOTE_ENTRY, this, [](void *, int, cstr) { return ADD_FAILURE(), std::nullopt; }, nullptr);
    ktl::stop_flag stop;
    // Set before sending, so the sender gives up at once while its request may still be queued for
    // the main thread.
    stop.set();
    EXPECT_EQ(msg_remote_send(remote_ctrl->obj_list.front(), REMOTE_SET_VALUE, "x", true, stop),
              std::nullopt);
    ktl_remote_ctrl_rem_obj(this);
    // Lets the main thread work off what is queued; a request that still reached the removed
    // object would add a failure.
    settle();
}

TEST_F(RemoteCtrl, ServesOnlyThisMachineAndItsScanners) {
    EXPECT_FALSE(remote_ctrl->allowed("192.0.2.7"));
    // The host is stored with a port, which must be left out of the comparison, and the second
    // address counts as well.
    ASSERT_EQ(ktl_scanner_cfg_write_file({.host = "192.0.2.7:8080", .ip2 = "192.0.2.8"}, nullptr, "s1"), 0);
    for (const char *ip : {"127.0.0.2", "192.0.2.7", "192.0.2.8"})
        EXPECT_TRUE(remote_ctrl->allowed(ip)) << ip;
    // Starts with the whole address of a scanner, so a comparison of beginnings alone would
    // wrongly let it in.
    EXPECT_FALSE(remote_ctrl->allowed("192.0.2.70"));

    ifaddrs *own = nullptr;
    ASSERT_EQ(::getifaddrs(&own), 0);
    for (const ifaddrs *each = own; each; each = each->ifa_next) {
        char ip[NI_MAXHOST];
        // An interface may have no address, and then the pointer is null.
        if (each->ifa_addr && each->ifa_addr->sa_family == AF_INET) {
            ::getnameinfo(each->ifa_addr, sizeof(sockaddr_in), ip, sizeof ip, nullptr, 0, NI_NUMERICHOST);
            EXPECT_TRUE(remote_ctrl->allowed(ip)) << ip;
        }
    }
    ::freeifaddrs(own);
}

} // namespace
