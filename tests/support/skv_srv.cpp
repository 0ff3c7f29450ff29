/*
 * Runs skv-srv as a child with pipes for its console and speaks HTTP to it. A reader thread cuts
 * the output into lines_ under lines_mutex_ and wakes wait_for_line. It holds reading_ around each
 * read, so whoever takes that mutex stalls the output but can still look at lines_. The thread
 * ends only when the output does, which is why the destructor kills the program before it joins.
 */
#include "test-support/skv_srv.h"

#include "base/core/numbers.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <stdexcept>
#include <strings.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>

namespace ktl::test {

std::string http_answer::header(std::string_view name) const {
    std::string_view rest = head;
    while (!rest.empty()) {
        std::string_view line = rest.substr(0, rest.find("\r\n"));
        rest.remove_prefix(std::min(line.size() + 2, rest.size()));
        // For "Content-Length: 42" and the name "content-length" the colon is at 14 and the value
        // starts at 16.
        if (line.size() > name.size() + 1 && line[name.size()] == ':'
            && ::strncasecmp(line.data(), name.data(), name.size()) == 0)
            return std::string(line.substr(line.find_first_not_of(' ', name.size() + 1)));
    }
    return "";
}

http_answer http_exchange(int port, std::string_view request, const char *own_address) {
    unique_fd fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = ::inet_addr(own_address);
    // Port 0 lets the kernel choose; binding first makes own_address the one that the server sees
    // as its caller.
    EXPECT_EQ(::bind(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    address.sin_port = htons(std::uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (::connect(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) != 0)
        return {};
    ::send(fd.get(), request.data(), request.size(), MSG_NOSIGNAL);
    std::string bytes, buffer(1 << 18, '\0');
    ssize_t count;
    while ((count = ::recv(fd.get(), buffer.data(), buffer.size(), 0)) > 0)
        bytes.append(buffer, 0, std::size_t(count));
    EXPECT_EQ(count, 0) << "the connection was reset";

    http_answer answer;
    std::size_t end = bytes.find("\r\n\r\n");
    if (end == std::string::npos)
        return answer;
    answer.head = bytes.substr(0, end + 2);
    answer.body = bytes.substr(end + 4);
    // In "HTTP/1.0 200 OK" the first space is at 8, so the three digits from 9 on are read.
    answer.status = parse_int<int>(std::string_view(bytes).substr(bytes.find(' ') + 1, 3)).value_or(0);
    return answer;
}

// Another program may take the free port before this one does: then it ends, and a new port is tried.
skv_srv::skv_srv(std::vector<std::string> flags, const std::string &address) {
    flags.insert(flags.begin(), {KTL_BIN_DIR "/skv-srv", "-port", ""});
    for (int attempt = 0; attempt < 10; attempt++) {
        port_ = free_port();
        flags[2] = address + ":" + std::to_string(port_);
        start(flags);
        // It accepts callers before it prints the first line; the second shows that it was this one who
        // answered.
        if (wait_for_line("start server") && get("/cgi/skvinfo").status == 200
            && wait_for_line("skvinfo exit"))
            return;
        // The thread must be joined before start gives reader_ a new one, and before lines_ is
        // cleared without its lock.
        reader_.join();
        wait_for_end();
        lines_.clear();
        output_ended_ = false;
    }
    throw std::runtime_error("skv-srv does not start");
}

skv_srv::~skv_srv() {
    if (pid_ > 0) {
        ::kill(pid_, SIGKILL);
        wait_for_end();
    }
    reader_.join();
}

void skv_srv::start(std::vector<std::string> args) {
    std::vector<char *> words;
    for (std::string &arg : args)
        words.push_back(arg.data());
    words.push_back(nullptr);

    // O_CLOEXEC closes these ends in the new program, while the copies that dup2 makes stay open.
    // The parent closes its copy of the output's write end, or the reader would never see the end.
    int input[2], output[2];
    if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    pid_ = ::fork();
    if (pid_ == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL); // a test that dies leaves nothing behind
        ::dup2(input[0], 0);
        ::dup2(output[1], 1);
        ::dup2(output[1], 2);
        // A failed chdir or execv ends the child with 127; its output ends too, and wait_for_line
        // stops waiting.
        if (::chdir(folder_.path().c_str()) == 0)
            ::execv(words[0], words.data());
        ::_exit(127);
    }
    ::close(input[0]);
    ::close(output[1]);
    input_.reset(input[1]);
    output_.reset(output[0]);
    reader_ = std::thread([this] { read_output(); });
}

void skv_srv::read_output() {
    std::string line, buffer(65536, '\0');
    for (;;) {
        // Waits without reading_, so that stop_reading gets the mutex even while the program is
        // silent.
        pollfd readable{output_.get(), POLLIN, 0};
        ::poll(&readable, 1, -1);
        std::lock_guard reading(reading_);
        ssize_t count = ::read(output_.get(), buffer.data(), buffer.size());
        if (count < 0 && errno == EINTR)
            continue;

        std::lock_guard lock(lines_mutex_);
        // At the end or on an error the view is empty. A line without its line feed stays in
        // `line` until a later read completes it.
        for (char c : std::string_view(buffer).substr(0, std::size_t(std::max<ssize_t>(count, 0)))) {
            if (c == '\n')
                lines_.push_back(std::exchange(line, ""));
            else
                line += c;
        }
        output_ended_ = count <= 0;
        more_lines_.notify_all();
        if (output_ended_)
            return;
    }
}

http_answer skv_srv::get(std::string_view target, std::string_view headers) const {
    return http_exchange(port_,
                         "GET " + std::string(target) + " HTTP/1.0\r\n" + std::string(headers) + "\r\n");
}

std::vector<std::string> skv_srv::lines() {
    std::lock_guard lock(lines_mutex_);
    return lines_;
}

void skv_srv::forget_lines() {
    std::lock_guard lock(lines_mutex_);
    lines_.clear();
}

bool skv_srv::wait_for_line(std::string_view text) {
    std::unique_lock lock(lines_mutex_);
    auto has_it = [&] {
        return std::ranges::any_of(lines_,
                                   [&](const std::string &line) { return line.find(text) != line.npos; });
    };
    // Lines from before the call count too. When the output ends, the wait ends at once, and
    // has_it decides.
    more_lines_.wait_for(lock, std::chrono::minutes(1), [&] { return output_ended_ || has_it(); });
    return has_it();
}

void skv_srv::type(std::string_view words) {
    EXPECT_TRUE(write_all(input_.get(), std::string(words) + "\n"));
}

void skv_srv::close_console() {
    input_.reset();
}

int skv_srv::wait_for_end() {
    int status = 0;
    while (::waitpid(pid_, &status, 0) < 0 && errno == EINTR) {
    }
    // The destructor then sends no signal to a process id that may belong to another program by
    // now.
    pid_ = -1;
    // SIGKILL, which is 9, gives 137.
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

} // namespace ktl::test
