/*
 * Checks where the program looks for its folders and which words of an options file count. Folder
 * paths are worked out from environment variables at the first question and then kept until
 * ktl_home_free, so the fixture clears both the variables and the kept paths before and after each
 * test. Options are read anew at each call of init_default_option.
 */
#include "common/ktl_home.h"
#include "common/option.h"
#include "test-support/temp_dir.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>

using ktl::test::write_file;

class Home : public testing::Test {
protected:
    Home() { clear(); }
    ~Home() { clear(); }
    void clear() {
        for (const char *name : {"KTL_HOME", "KTL_ROOT", "KTL_DATA", "KTL_CFG"})
            ::unsetenv(name);
        ktl_home_free();
    }

    ktl::test::temp_home home;
};

TEST_F(Home, RootsFollowTheVariablesOnce) {
    EXPECT_EQ(ktl_get_home(), home / "Skarvel 6.00");
    EXPECT_EQ(ktl_get_home_500(), home / "Skarvel");
    EXPECT_EQ(ktl_get_cfg_path(), home.path());
    // This test lies in no "bin".
    EXPECT_EQ(ktl_get_exe_path(), home / "work/ktl");
    ::setenv("KTL_HOME", "/data/x", 1);
    // KTL_HOME was set after the first question, so the kept answer still holds. Only the next
    // call lets the variable in.
    EXPECT_EQ(ktl_get_home(), home / "Skarvel 6.00");
    ktl_home_free();

    ::setenv("KTL_CFG", "/etc/y", 1);
    ::setenv("KTL_DATA", "/srv", 1);
    ::setenv("KTL_ROOT", "/opt/ktl", 1);
    EXPECT_EQ(ktl_get_home(), "/data/x");
    EXPECT_EQ(ktl_get_home_510(), "/data/x");
    // KTL_DATA goes before KTL_CFG: the path comes from /srv and not from /etc/y.
    EXPECT_EQ(ktl_get_cfg_path(), "/srv/SkarvelData");
    EXPECT_EQ(ktl_get_exe_path(), "/opt/ktl");
    // Backslashes become slashes, and the nullptr that follows leaves this path alone. For the
    // home below, nullptr instead brings a built-in path.
    ktl_set_exe_path("d:\\ktl");
    ktl_set_exe_path(nullptr);
    EXPECT_EQ(ktl_get_exe_path(), "d:/ktl");
    ktl_set_home(nullptr);
    EXPECT_EQ(ktl_get_home(), "~/Skarvel");
}

TEST_F(Home, OptionsAreWholeWords) {
    // Only white space parts the words. The comma stays with its word, so "parBoxActive," is not
    // parBoxActive and the option stays off.
    write_file(home / ".ktl_options", " allwaysReady\n\tparBoxActive,\ngetParameterFromInfo");
    EXPECT_EQ(checkOption("allwaysReady"), 1);
    EXPECT_EQ(checkOption("parBoxActive"), 0);
    init_default_option();
    EXPECT_EQ(option.allwaysReady, 1);
    EXPECT_EQ(option.parBoxActive, 0);
    EXPECT_EQ(option.getParFromInfo, 1);
    write_file(home / ".ktl_options", "");
    init_default_option();
    EXPECT_EQ(option.allwaysReady, 0);
}

TEST_F(Home, OptionsInASharedFolderMustBeTheUsersOwn) {
    std::string file = home / "options";
    write_file(file, "allwaysReady");
    ::chmod(file.c_str(), 0644);
    EXPECT_EQ(ktl::read_options(file, true), std::vector<std::string>{"allwaysReady"});
    ::chmod(file.c_str(), 0646);
    EXPECT_TRUE(ktl::read_options(file, true).empty());
    EXPECT_FALSE(ktl::read_options(file, false).empty());
    ::chmod(file.c_str(), 0644);
    // The file itself is acceptable again, so only the link can be the reason for the refusal.
    std::filesystem::create_symlink(file, home / "link");
    EXPECT_TRUE(ktl::read_options(home / "link", true).empty());
    // Nobody writes to this pipe, so a reader that waited for a writer would hang the test.
    ASSERT_EQ(::mkfifo((home / "pipe").c_str(), 0600), 0);
    EXPECT_TRUE(ktl::read_options(home / "pipe", true).empty());
    // Only root can give a file to another account, so for others this case is left out.
    if (::geteuid() == 0 && ::chown(file.c_str(), 12345, 12345) == 0) {
        EXPECT_TRUE(ktl::read_options(file, true).empty());
    }
}
