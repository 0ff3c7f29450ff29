/*
 * Makes folders that vanish with their objects, and has helpers for files and ports. temp_home
 * points HOME at its folder; its destructor runs before that of temp_dir, so HOME is set back
 * before the folder is removed. write_file and read_file report failures to gtest.
 */
#include "test-support/temp_dir.h"

#include "base/core/file_io.h"

#include <arpa/inet.h>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <sys/socket.h>

namespace ktl::test {

temp_dir::temp_dir(const std::string &parent)
    : path_((parent.empty() ? std::filesystem::temp_directory_path().string() : parent)
            + "/ktl-test-XXXXXX") {
    // mkdtemp writes the chosen characters over the six X in path_ itself.
    if (!::mkdtemp(path_.data()))
        throw std::filesystem::filesystem_error("mkdtemp", path_,
                                                std::error_code(errno, std::generic_category()));
}

temp_dir::~temp_dir() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

temp_home::temp_home() {
    if (const char *home = std::getenv("HOME"))
        old_home_ = home;
    ::setenv("HOME", path().c_str(), 1);
}

temp_home::~temp_home() {
    ::setenv("HOME", old_home_.c_str(), 1);
}

void write_file(const std::string &path, std::string_view contents) {
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << contents;
    // Closing flushes the buffer, so a write that fails only then still shows in the check.
    file.close();
    ASSERT_TRUE(file) << "cannot write " << path;
}

std::string read_file(const std::string &path) {
    std::ifstream file(path, std::ios::binary);
    EXPECT_TRUE(file) << "cannot read " << path;
    return {std::istreambuf_iterator<char>(file), {}};
}

bool file_exists(const std::string &path) {
    return std::filesystem::exists(path);
}

int free_port() {
    unique_fd fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    // Port 0 makes the kernel pick a free one. The socket closes on return, and from then on any
    // program may take the port.
    EXPECT_EQ(::bind(fd.get(), reinterpret_cast<sockaddr *>(&address), length), 0);
    ::getsockname(fd.get(), reinterpret_cast<sockaddr *>(&address), &length);
    return ntohs(address.sin_port);
}

} // namespace ktl::test
