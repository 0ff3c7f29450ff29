/*
 * Exercises ktl::work_folder under a temporary root, with objects in this program and with others
 * in child programs that are killed before a destructor can run. A file named scan stands for the
 * content of a folder, so counting these files shows what a removal took. The content of a folder
 * in use stays, while what a killed program left without keep is cleared by the next object or by
 * remove_left_work_folders().
 */
#include "common/work_folder.h"

#include "base/core/host.h"
#include "common/ktl_env.h"
#include "test-support/killed_writer.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>

using namespace ktl::test;
namespace fs = std::filesystem;

namespace {

class WorkFolder : public testing::Test {
protected:
    // A program that is killed after it has made something in passing.
    void kill_one(bool keeps) const {
        ASSERT_TRUE(kill_while_writing([&](const auto &ready) {
            ktl::work_folder folder(root.path());
            folder.keep(keeps);
            write_file(folder / "scan", "page");
            ready();
            // Holds the folder object until the kill, as leaving the block would run its
            // destructor.
            for (;;)
                ::usleep(1000);
        }));
    }
    int files_left() const {
        return int(
            std::ranges::count_if(fs::recursive_directory_iterator(root.path()),
                                  [](const auto &entry) { return entry.path().filename() == "scan"; }));
    }

    const temp_dir root;
};

TEST_F(WorkFolder, IsOfItsOwnAndGoesWithItsObject) {
    {
        const ktl::work_folder first(root.path()), second(root.path());
        EXPECT_NE(first.path(), second.path());
        EXPECT_EQ(fs::path(first.path()).parent_path().filename(), ktl::host_name() + '-' + ktl::user_name());
        write_file(first / "scan", "1");
        write_file(second / "scan", "2");
        EXPECT_TRUE(second.clear());
        EXPECT_EQ(read_file(first / "scan"), "1");
        EXPECT_FALSE(file_exists(second / "scan"));
    }
    EXPECT_TRUE(fs::is_empty(root.path()));
}

TEST_F(WorkFolder, TheNextOneRemovesWhatAKillLeftButNoScanThatNobodyHasSaved) {
    const ktl::work_folder in_use(root.path());
    write_file(in_use / "scan", "mine");
    kill_one(false);
    kill_one(true);
    EXPECT_EQ(files_left(), 2); // the second one has removed that of the first
    {
        ktl::work_folder next(root.path());
        next.keep(true);
        next.keep(false);
    }
    // Still the scan in use and the one kept at the kill; next had none of its own.
    EXPECT_EQ(files_left(), 2);
    EXPECT_EQ(read_file(in_use / "scan"), "mine");
}

TEST_F(WorkFolder, AStartRemovesWhatKillsLeftAndNothingThatAnybodyNeeds) {
    ktl_env_t env;
    env.path_tmp = root.path();
    KTL_ENV = &env;
    const ktl::work_folder in_use;
    write_file(in_use / "scan", "mine");
    kill_one(true);
    kill_one(false);
    const std::string elsewhere = root / "other-machine-anna/a1"; // whose lock may not be seen here
    fs::create_directories(elsewhere);
    write_file(elsewhere + "/scan", "hers");
    write_file(elsewhere + ".lock", "");
    // Mine, the kept one, the one not kept and hers; the removal takes the one not kept, which
    // leaves three.
    EXPECT_EQ(files_left(), 4);
    ktl::remove_left_work_folders().wait();
    EXPECT_EQ(files_left(), 3);
    EXPECT_EQ(read_file(in_use / "scan") + read_file(elsewhere + "/scan"), "minehers");
}

} // namespace
