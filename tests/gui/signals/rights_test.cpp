/*
 * Checks which named functions and signals a user's mode lets through. The fixture writes a user
 * list and a modes list, turns user management on and logs a worker in; the tests then change the
 * mode, the files or the switch and ask again. A listed right is granted when the mode shares a
 * bit with its mask. The mode and the switch lie outside the fixture object, so its destructor
 * puts both back before the next test.
 */
#include "fixture.h"

#include "gui/signals/command.h"
#include "gui/signals/modes_check.h"

#include <filesystem>

namespace {

constexpr mask_t supervisor = 1, officer = 2, worker = 4;

class Rights : public signals_test {
protected:
    Rights() {
        write_file(KTL_ENV->file_dst_user_list, "group UserList { int enable 1 }");
        // A mask of 0 shares no bit with any mode, so Nobody is refused even to a supervisor.
        write_file(KTL_ENV->file_dst_modes_list, R"(group UserMode {
            group DeleteJob { uint mask 3 uint flags 0 } group Flagged { int mask 4 uint flags 6 }
            group Finalize { uint mask 1 } group Nobody { uint mask 0 } })");
        modes_enable_user_management(true);
        modes_set_mode(worker);
    }
    ~Rights() override {
        modes_enable_user_management(false);
        modes_set_mode(0);
    }
};

} // namespace

TEST_F(Rights, FollowMaskAndMode) {
    // A granted right gives its flags, or 1 where these are 0: worker 4 & mask 4 gives 6 for
    // Flagged, officer 2 & mask 3 gives 1 for DeleteJob, but worker 4 & 3 gives 0. An unlisted
    // name passes for a worker but not for mode 0, and a null name passes for the supervisor but
    // not for the officer.
    const struct {
        mask_t mode;
        const char *name;
        unsigned result;
    } cases[] = {{worker, "DeleteJob", 0},  {officer, "DeleteJob", 1}, {worker, "Flagged", 6},
                 {supervisor, "Nobody", 0}, {0, "Unlisted", 0},        {worker, "Unlisted", 1},
                 {officer, "Unlisted", 1},  {officer, nullptr, 0},     {supervisor, nullptr, 1}};
    EXPECT_FALSE(modes_mode_exist("Unlisted"));
    EXPECT_TRUE(modes_mode_exist("DeleteJob"));
    for (const auto &each : cases) {
        modes_set_mode(each.mode);
        EXPECT_EQ(modes_check(each.name), each.result) << &each - cases;
    }
    // With user management off the mask no longer counts, so even Nobody gives 1.
    modes_enable_user_management(false);
    EXPECT_EQ(modes_check("Nobody"), 1u);
}

TEST_F(Rights, GuardSignalsByTheirFunctionOrTheirName) {
    EXPECT_FALSE(modes_may_send("signal-ktl-job-delete"));
    EXPECT_FALSE(modes_may_send("Nobody"));
    EXPECT_TRUE(modes_may_send("signal-ktl-finalize"));
    EXPECT_FALSE(modes_may_send("signal-ktl-finalize", true));
    modes_set_mode(0);
    EXPECT_TRUE(modes_may_send("signal-ktl-login"));
}

TEST_F(Rights, AKeyNeedsTheRightThatShowsItsButton) {
    int calls = 0;
    std::string said;
    ktl::add_command(
        top(), [&](cstr text, unsigned) { return said = text.str(), 0; }, "signal-ktl-finalize",
        [&] { calls++; });
    // From a hotkey the signal is refused with 1 and a text, and the handler does not run; the
    // plain send below is the one call that is counted.
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-finalize", nullptr, {.flags = SIGNAL_FROM_HOTKEY}), 1);
    EXPECT_EQ(said, "You have no right to this command");
    EXPECT_EQ(ktl_script_signal_send("signal-ktl-finalize"), 0);
    EXPECT_EQ(calls, 1);
}

TEST_F(Rights, OnlyAMissingUserListTurnsTheChecksOff) {
    // A list that breaks off in the middle still counts as present, so the worker stays refused.
    write_file(KTL_ENV->file_dst_user_list, "group UserList { int int int");
    EXPECT_EQ(modes_check("DeleteJob"), 0u);
    std::filesystem::remove(KTL_ENV->file_dst_user_list);
    modes_reinit();
    EXPECT_EQ(modes_check("DeleteJob"), 1u);
    std::filesystem::remove(KTL_ENV->file_dst_modes_list);
    modes_reinit();
    EXPECT_EQ(modes_check("Unlisted"), 0u);
}

TEST_F(Rights, ReadingTheFileAgainLogsNobodyOut) {
    modes_set_user("Ada");
    modes_set_mode(supervisor);
    modes_init();
    modes_deinit();
    // Supervisor 1 & mask 3 is not 0, so the mode has outlived both calls.
    EXPECT_EQ(modes_check("DeleteJob"), 1u);
    EXPECT_EQ(modes_get_user(), "Ada");
}

TEST_F(Rights, ARefusalOffersOneLogin) {
    modes_init(); // a program reads the rights before its settings
    ktl_env_cfg_set_int(nullptr, "KtlProperties.ModesCheckLogin", 1);
    mask_t logs_in = worker;
    ktl_script_signal_add(nullptr, "signal-ktl-login-temp", [&](cstr msg) {
        heard.push_back(msg.str());
        modes_set_mode(logs_in);
    });
    EXPECT_EQ(modes_check_login(nullptr, "DeleteJob"), 0u);
    logs_in = officer;
    EXPECT_EQ(modes_check_login(nullptr, "DeleteJob"), 1u);
    EXPECT_EQ(modes_check_login(nullptr, "DeleteJob"), 1u);
    // Round brackets make two equal entries: the first two checks each asked for a login, while
    // the third found the officer already logged in.
    EXPECT_EQ(heard, texts(2, "0x00000002"));
}

TEST_F(Rights, GuardedButtonsFollowTheUserThroughChangesOfState) {
    GtkWidget *button = widget();
    listen({"signal-ktl-job-delete"});
    ktl_script_signal_add_widget(button, "signal-ktl-job-delete");
    for (mask_t mode : {worker, officer}) {
        modes_set_mode(mode);
        ktl_script_signal_send("signal-script-user-changed");
        ktl_script_change_state("state-scan-ready");
        EXPECT_EQ(gtk_widget_get_sensitive(button), mode == officer);
    }
}

TEST_F(Rights, AsShippedTheyAreOffAndLetAnOperatorScanButNotDelete) {
    write_file(KTL_ENV->file_dst_user_list, read_file(KTL_ENV->file_src_user_list));
    write_file(KTL_ENV->file_dst_modes_list, read_file(KTL_ENV->file_src_modes_list));
    EXPECT_EQ(modes_check("DeleteJob"), 1u);
    modes_set_enable_modes(true);
    EXPECT_EQ(modes_check("DeleteJob"), 0u);
    for (const char *right : {"signal-ktl-job-create", "EnableParameterBox", "EnableFinalize", "Finalize"})
        EXPECT_TRUE(modes_mode_exist(right) && modes_check(right)) << right;
}
