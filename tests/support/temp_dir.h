// What nearly every test needs: a folder of its own, and short ways to fill and read files.
#pragma once

#include <string>
#include <string_view>

namespace ktl::test {

// A new folder below the system's temporary one, removed with everything in it.
class temp_dir {
public:
    // `parent` may be "/dev/shm" where a test needs many writes and no disk.
    explicit temp_dir(const std::string &parent = "");
    ~temp_dir();
    temp_dir(const temp_dir &) = delete;
    temp_dir &operator=(const temp_dir &) = delete;

    const std::string &path() const { return path_; }
    // The path of `name` inside the folder.
    std::string operator/(std::string_view name) const { return path_ + "/" + std::string(name); }

private:
    std::string path_;
};

// A temp_dir that is HOME as long as it lives.
class temp_home : public temp_dir {
public:
    temp_home();
    ~temp_home();

private:
    std::string old_home_;
};

void write_file(const std::string &path, std::string_view contents);
// Fails the test when the file cannot be read.
std::string read_file(const std::string &path);
bool file_exists(const std::string &path);

// A TCP port of the loopback interface that nobody listened on a moment ago.
int free_port();

} // namespace ktl::test
