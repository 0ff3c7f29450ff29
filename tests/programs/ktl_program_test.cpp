// The programs as an operator starts and leaves them.
#include "running_program.h"

#include "finalize/queue_owner.h"
#include "test-finalize/scanned_job.h"
#include "test-gui/gui_test.h"
#include "test-share/share.h"

using namespace ktl::test;

namespace {

class KtlProgram : public gui_test {
protected:
    // Waits for the window, and gives it back.
    static GdkNativeWindow await(const running_program &program, const std::string &title) {
        std::vector<GdkNativeWindow> found;
        EXPECT_TRUE(
            wait_until([&] { return !(found = windows_titled(title)).empty() || program.has_ended(); }));
        return found.empty() ? 0 : found[0];
    }
    static bool until_gone(const std::string &title) {
        return wait_until([&] { return windows_titled(title).empty(); });
    }
};

TEST_F(KtlProgram, ShowsItsNoticeAndThenItsWindow) {
    const std::string data = env.home / "data";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status,
              0); // and there is no new user
    running_program ktl(env.home.path(), {"ktl", "-home", data, "-cfg", data});
    const GdkNativeWindow notice = await(ktl, "^Beta test version$");
    ASSERT_TRUE(notice) << ktl.result().output;
    ask_to_close(notice);
    EXPECT_TRUE(await(ktl, "^Ketterly$")) << ktl.result().output;
}

// Its process stays, held by the system, until the server answers. Nobody has to wait for that.
TEST_F(KtlProgram, CanBeLeftWithItsHomeOnADeadServer) {
    const share disk;
    const std::string data = disk / "data";
    ASSERT_EQ(run_tool({"ktl", "-home", data, "-cfg", data, "-print-err-msg"}).status, 0);
    running_program ktl(env.home.path(), {"ktl", "-home", data, "-cfg", data});
    ask_to_close(await(ktl, "^Beta test version$"));
    const GdkNativeWindow window = await(ktl, "^Ketterly$");
    ASSERT_TRUE(window);
    disk.behave("hang");
    std::this_thread::sleep_for(std::chrono::seconds(3)); // its clock looks into the home each second
    ask_to_close(window);
    EXPECT_TRUE(until_gone("^Ketterly$"));
    disk.behave("");
}

TEST_F(KtlProgram, TheQueueCanBeLeftWhileItsWorkerHangs) {
    const share disk;
    scanned_job job(env.home / "job", 1);
    job.submit();
    const std::string started = env.home / "started", go = env.home / "go", made = job.destination + "/made";
    write_file(env.home / "work", "touch $1 " + started + "; until test -e " + go + "; do sleep 0.01; done");
    job.write_command_file("position 1 call 0 0 \"" + made + "\" \"sh " + env.home / "work" + ' ' + made
                           + "\" info \"\" copy \"" + made + "\" \"" + disk / "copy" + "\"");
    running_program finalize(env.home.path(), {"finalize"});
    const GdkNativeWindow window = await(finalize, "^Finalize$");
    ASSERT_TRUE(window && wait_until([&] { return file_exists(started); })) << finalize.result().output;
    disk.behave("hang");
    write_file(go, "");
    ask_to_close(window);
    EXPECT_TRUE(wait_until([&] {
        xdotool({"key", "Return"}); // yes, as soon as it asks
        return windows_titled("^Finalize$").empty();
    }));
    EXPECT_TRUE(finalize_queue_owner().take()) << "its lock has gone with it";
    disk.behave("");
    EXPECT_TRUE(wait_until([&] { return finalize.has_ended(); }));
    EXPECT_EQ(finalize.result().status, 0);
    EXPECT_TRUE(finalize_marker_exists(job.id, finalize_marker::job)) << "the next start goes on with it";
}

} // namespace
