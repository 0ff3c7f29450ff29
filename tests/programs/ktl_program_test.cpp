// The main program as an operator starts and leaves it.
#include "running_program.h"

#include "test-gui/gui_test.h"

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

} // namespace
