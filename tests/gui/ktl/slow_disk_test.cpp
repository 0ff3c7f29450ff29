// How long the main window stands still for the disk.
#include "gui/img-mng/img_mng_parts.h"
#include "test-disk/disk_watch.h"
#include "test-gui/gui_test.h"
#include "test-ktl/workstation.h"

#include <mutex>
#include <set>
#include <sys/stat.h>

using namespace ktl::test;

namespace {

using SlowDisk = gui_test;

// Each step runs under a slow_disk of its own, so waits() is judged per step and not summed over
// the five. The lower bound gives the upper one its meaning: without it, a step in which nothing
// was counted would pass with 0.
TEST_F(SlowDisk, AScanOrARotationWaitsForItAtMostEightTimes) {
    workstation station(env.home.path());
    station.scan(1);
    station.scan(2);
    auto &pages = ktl::img_mng::manager(station.ktl->m.img_mng).m;
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"scan", [&] { station.scan(3); }},
        {"scan with other settings",
         [&] {
             ktl_script_signal_send("signal-script-settings-set", "brightness:100");
             station.scan(4);
         }},
        {"insert", [&] { station.scan(5, "signal-ktl-insert-scan"); }},
        {"replace", [&] { station.scan(6, "signal-ktl-replace-scan"); }},
        {"rotation", [&] {
             ktl_script_signal_send("signal-img-mng-cmd", "rotate=90");
             // The rotation goes on in pages.work after the command is sent, so the step lasts
             // until that has stopped; otherwise waits() could be read too early.
             EXPECT_TRUE(wait_until([&] { return !pages.work.is_running(); }));
         }}};
    for (const auto &[name, step] : steps) {
        const slow_disk disk;
        step();
        EXPECT_GT(disk.waits(), 0) << name;
        EXPECT_LE(disk.waits(), 8) << name;
    }
    // Two scans before the loop, two in it and the insert make 5; the replace and the rotation add
    // no page.
    EXPECT_EQ(station.page_count(), 5);
}

TEST_F(SlowDisk, APageIsOnDiskBeforeItIsInTheJob) {
    workstation station(env.home.path());
    std::mutex busy;
    std::set<ino_t> on_disk;
    // Files are noted by inode, which a rename does not change, so stat on the final name also
    // finds a file that was written under another one.
    const disk_watch watch([](int) {},
                           [&](int fd) {
                               struct stat st {};
                               const std::lock_guard lock(busy);
                               if (::fstat(fd, &st) == 0)
                                   on_disk.insert(st.st_ino);
                           });
    station.scan(1);
    const img_store &store = *ktl::img_mng::manager(station.ktl->m.img_mng).m.store;
    for (int typ : {IMG_DATA_IMAGE, IMG_DATA_PREVIEW, IMG_DATA_INFO}) {
        struct stat st {};
        ASSERT_EQ(::stat(store.file(1, typ).c_str(), &st), 0) << typ;
        EXPECT_TRUE(on_disk.contains(st.st_ino)) << typ;
    }
}

} // namespace
