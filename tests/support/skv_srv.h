// A running skv-srv on a free port of the loopback interface, in a folder of its own, for everything that
// talks to a scanner. A test target that uses it names skv-srv under PROGRAMS.
#pragma once

#include "base/core/file_io.h"
#include "test-support/temp_dir.h"

#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <thread>
#include <vector>

namespace ktl::test {

struct http_answer {
    int status = 0; // 0 when the connection ended without a reply
    std::string head, body;

    // The value of a header line; empty when there is none.
    std::string header(std::string_view name) const;
};

// Sends the bytes over a connection of its own and reads the answer up to the connection's end.
http_answer http_exchange(int port, std::string_view request, const char *own_address = "127.0.0.1");

class skv_srv {
public:
    // Returns when the program answers. These flags follow the one for the port; an empty address makes it
    // listen on every interface.
    explicit skv_srv(std::vector<std::string> flags = {}, const std::string &address = "127.0.0.1");
    ~skv_srv(); // ends the program
    skv_srv(const skv_srv &) = delete;

    int port() const { return port_; }
    std::string host() const { return "127.0.0.1:" + std::to_string(port_); }
    pid_t pid() const { return pid_; }
    // The program's working folder, where it looks for the images that it delivers.
    const temp_dir &folder() const { return folder_; }

    // "GET target HTTP/1.0" with these further header lines, each ended by CR LF.
    http_answer get(std::string_view target, std::string_view headers = {}) const;

    // What the program has printed so far, line by line.
    std::vector<std::string> lines();
    // For long runs that watch their own memory.
    void forget_lines();
    // Waits up to a minute until a line with this text was printed; false when none was.
    bool wait_for_line(std::string_view text);
    // As long as the result lives, nobody reads what the program prints.
    [[nodiscard]] std::unique_lock<std::mutex> stop_reading() { return std::unique_lock(reading_); }

    // Words for its console: "s" presses the start button.
    void type(std::string_view words);
    void close_console();

    // Waits for a program that ends by itself: its exit status, or 128 plus the signal that ended it.
    int wait_for_end();

private:
    void start(std::vector<std::string> args);
    void read_output();

    temp_dir folder_;
    int port_ = 0;
    pid_t pid_ = -1;
    unique_fd input_, output_;
    std::mutex reading_, lines_mutex_;
    std::condition_variable more_lines_;
    std::vector<std::string> lines_;
    bool output_ended_ = false;
    std::thread reader_;
};

} // namespace ktl::test
