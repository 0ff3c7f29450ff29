/*
 * Shows a folder a second time through a FUSE server that runs as a child process. The constructor
 * clears the mode file before it mounts, the destructor before it unmounts. unmount sets server_
 * to 0, so a second call does nothing and mount may follow.
 */
#include "test-share/share.h"

#include "base/core/file_io.h"
#include "base/process/child.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <spawn.h>
#include <stdexcept>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace ktl::test {

namespace {

bool is_mounted(const std::string &path) {
    struct stat inside {
    }, above{};
    // The root of a mount lies on another device than the folder above it.
    return ::stat(path.c_str(), &inside) == 0 && ::stat((path + "/..").c_str(), &above) == 0
           && inside.st_dev != above.st_dev;
}

// Ends the test from wherever it is.
[[noreturn]] void skip(const char *reason) {
    // GTEST_SKIP returns from the function around it, hence the lambda; the exception then leaves
    // the constructor and the test.
    [reason] { GTEST_SKIP() << reason; }();
    throw testing::AssertionException(
        testing::TestPartResult(testing::TestPartResult::kSkip, __FILE__, __LINE__, reason));
}

} // namespace

share::share(const std::string &folder, const std::vector<std::string> &options)
    : folder_(folder.empty() ? place_ / "server" : folder), path_(place_ / "share"), options_(options) {
    if (!unique_fd(::open("/dev/fuse", O_RDWR)))
        skip("FUSE does not work here");
    std::filesystem::create_directories(folder_);
    std::filesystem::create_directories(path_);
    behave("");
    mount();
}

void share::mount() {
    std::vector<std::string> args = {KTL_BIN_DIR "/test-share-fs"};
    args.insert(args.end(), options_.begin(), options_.end());
    args.insert(args.end(), {folder_, path_});
    std::vector<char *> words;
    for (std::string &arg : args)
        words.push_back(arg.data());
    words.push_back(nullptr);
    if (::posix_spawn(&server_, words[0], nullptr, nullptr, words.data(), environ) != 0)
        throw std::runtime_error("no test-share-fs");
    while (!is_mounted(path_)) {
        // Zero means that the child still runs; any other result ends the wait for a mount that
        // cannot come.
        if (::waitpid(server_, nullptr, WNOHANG) != 0)
            throw std::runtime_error("test-share-fs cannot mount");
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

share::~share() {
    behave("");
    unmount();
}

void share::unmount() {
    if (!server_)
        return;
    // With -z the mount goes even while files are open in it.
    run_child({"fusermount3", "-uz", path_}); // which every account may
    ::kill(server_, SIGKILL);
    ::waitpid(server_, nullptr, 0);
    server_ = 0;
}

} // namespace ktl::test
