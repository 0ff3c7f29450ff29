/*
 * Asks a condition again and again for up to a minute, running the main loop or sleeping between;
 * written_file waits this way for a file's last line feed.
 */
#include "test-support/wait.h"

#include "test-support/temp_dir.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace ktl::test {

bool (*run_main_loop)() = [] { return false; };

bool wait_until(const std::function<bool()> &done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!done()) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        if (!run_main_loop())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

std::string written_file(const std::string &path) {
    std::string contents;
    EXPECT_TRUE(wait_until([&] {
        // An empty string has no line feed, so a missing file keeps the wait going.
        contents = file_exists(path) ? read_file(path) : "";
        return contents.ends_with('\n');
    })) << "never written: "
        << path;
    return contents;
}

} // namespace ktl::test
