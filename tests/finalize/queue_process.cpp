/*
 * Runs the finalize queue in a child program and steers it over two socket pairs. Orders such as
 * "work 3" go over one and bring back "heard" or "idle"; over the other a thread tells that it
 * stands before a change, and waits for the answer. stands_before() leads to such a point, where
 * the program can be told, killed or cut off. pid_ becomes 0 once the child has been waited for,
 * which leaves the destructor nothing to do. A mark in the environment finds the child's
 * descendants in /proc.
 */
#include "test-finalize/queue_process.h"

#include "base/core/format.h"
#include "test-support/temp_dir.h"
#include "test-support/wait.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <poll.h>
#include <spawn.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace ktl::test {

namespace {

namespace fs = std::filesystem;

constexpr int longest = 100'000; // milliseconds: then it hangs

// A file that is gone or unreadable gives an empty text, as processes may end while /proc is
// searched. More than 65536 bytes are cut off.
std::string read_if_there(const fs::path &file) {
    const unique_fd fd(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    std::string text(65536, '\0');
    text.resize(std::size_t(std::max<ssize_t>(read_all(fd.get(), text.data(), text.size()), 0)));
    return text;
}

std::string environment_of(pid_t pid) {
    return read_if_there(fs::path("/proc") / std::to_string(pid) / "environ");
}

// Everything that has this in its environment.
std::vector<pid_t> marked_processes(const std::string &mark) {
    std::vector<pid_t> found;
    std::error_code ignored;
    for (const auto &entry : fs::directory_iterator("/proc", ignored))
        if (const pid_t pid = std::atoi(entry.path().filename().c_str());
            pid > 0 && environment_of(pid).find(mark) != std::string::npos)
            found.push_back(pid);
    return found;
}

pid_t parent_of(pid_t pid) {
    // The program's name stands in parentheses and may hold some itself, so the last ") " counts.
    // In "42 (a) b) S 7" it is followed by the state and a blank, and four characters on begins
    // the parent, 7.
    const std::string status = read_if_there(fs::path("/proc") / std::to_string(pid) / "stat");
    const std::size_t state = status.rfind(") ");
    return state == status.npos ? 0 : std::atoi(&status[state + 4]);
}

// What is as it should be stays, with the time of its last change. `given_back` are the files that were gone.
void make_alike(const fs::path &folder, const fs::path &model, std::vector<std::string> &given_back) {
    // The entries are gathered first, since the loop removes from the folder that it would be
    // reading. Afterwards no file stands where the model has a folder, nor the reverse.
    for (const auto &entry : std::vector(fs::directory_iterator(folder), fs::directory_iterator()))
        if (const fs::path wanted = model / entry.path().filename();
            !fs::exists(wanted) || fs::is_directory(wanted) != fs::is_directory(entry))
            fs::remove_all(entry);
    for (const auto &entry : fs::directory_iterator(model)) {
        const fs::path place = folder / entry.path().filename();
        const bool is_there = fs::exists(place);
        if (entry.is_directory()) {
            fs::create_directory(place);
            make_alike(place, entry, given_back);
        } else if (!is_there || read_file(place) != read_file(entry.path())) {
            fs::remove(place);
            // Moves the file out of the model, which is used up by this.
            fs::rename(entry, place);
            if (!is_there)
                given_back.push_back(place);
        }
    }
}

} // namespace

queue_process::queue_process(const std::string &boot, const std::string &remains)
    : remains_(remains), mark_(format("KTL_TEST_QUEUE=%d.%s", int(::getpid()), boot.c_str())) {
    int orders[2], changes[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, orders) != 0
        || ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, changes) != 0)
        throw std::runtime_error("no sockets");
    orders_.reset(orders[0]);
    changes_.reset(changes[0]);
    // These ends close here when the constructor returns. Only the child then holds them, so its
    // death is heard as the end of the stream.
    const unique_fd order_end(orders[1]), change_end(changes[1]);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // Over numbers that neither of them can have.
    posix_spawn_file_actions_adddup2(&actions, order_end.get(), 1000);
    // Going straight to 3 and 4 could overwrite the other socket if it already had that number.
    // The last action closes 1000 and 1001 again.
    posix_spawn_file_actions_adddup2(&actions, change_end.get(), 1001);
    posix_spawn_file_actions_adddup2(&actions, 1000, 3);
    posix_spawn_file_actions_adddup2(&actions, 1001, 4);
    posix_spawn_file_actions_addclosefrom_np(&actions, 5);
    std::vector<std::string> words = {KTL_BIN_DIR "/test-queue", boot};
    if (!remains.empty())
        words.push_back(remains);
    std::vector<char *> args, variables;
    for (std::string &word : words)
        args.push_back(word.data());
    args.push_back(nullptr);
    for (char **entry = environ; *entry; entry++)
        variables.push_back(*entry);
    variables.push_back(const_cast<char *>(mark_.c_str()));
    variables.push_back(nullptr);
    const int error = ::posix_spawn(&pid_, args[0], &actions, nullptr, args.data(), variables.data());
    posix_spawn_file_actions_destroy(&actions);
    if (error)
        throw std::runtime_error("no test-queue");
}

queue_process::~queue_process() {
    if (!pid_)
        return;
    // The end of this stream makes the program's loop return. Closing the other one then frees a
    // thread that still stands: its read fails and it makes its change.
    orders_.reset();
    ::usleep(1000); // as a rule the job hears of it before it goes on
    changes_.reset();
    int status = 0;
    ::waitpid(pid_, &status, 0);
    EXPECT_EQ(status, 0) << "the queue has crashed at its end";
}

void queue_process::go_on(char order, int change) {
    // Must keep the layout of the answer in queue_program.cpp, which takes nothing but a message
    // of exactly this size.
    const struct {
        char order;
        int change;
    } answer{order, change};
    EXPECT_GT(::send(changes_.get(), &answer, sizeof answer, MSG_NOSIGNAL), 0);
    stands_ = false;
}

bool queue_process::stands_before(int change) {
    const std::string order = "work " + std::to_string(change);
    // A standing queue gets the new count with the answer below. It needs the order too if it has
    // said "idle", for then it sleeps until one comes.
    if (const bool is_idle = std::exchange(is_idle_, false); is_idle || !stands_)
        ::send(orders_.get(), order.c_str(), order.size(), MSG_NOSIGNAL);
    if (stands_)
        go_on(std::exchange(answer_, 'g'), change);
    for (;;) {
        pollfd heard[] = {{orders_.get(), POLLIN, 0}, {changes_.get(), POLLIN, 0}};
        if (::poll(heard, 2, longest) <= 0) {
            ADD_FAILURE() << "the queue hangs";
            return false;
        }
        char text[16] = "";
        if (heard[1].revents) {
            if (::read(changes_.get(), text, 1) != 1) {
                // The stream has ended, so the program is gone. Taking pid_ away keeps the
                // destructor from waiting for it a second time.
                int status = 0;
                ::waitpid(std::exchange(pid_, 0), &status, 0);
                ADD_FAILURE() << "the queue has crashed: " << status;
                return false;
            }
            may_listen_ = *text != 'q';
            runs_program_ = *text == 'p';
            return stands_ = true;
        }
        if (::read(orders_.get(), text, sizeof text - 1) <= 0 || !std::strcmp(text, "idle"))
            return false;
    }
}

// Waits for "heard" unless the queue's own thread stands; that one finds the order in the socket
// later. If another thread stands, 200 ms without an answer are enough. An "idle" read on the way
// is kept for stands_before().
void queue_process::tell(const std::string &order, const std::string &jobid) {
    const std::string text = order + ' ' + jobid;
    ::send(orders_.get(), text.c_str(), text.size(), MSG_NOSIGNAL);
    pollfd answer{orders_.get(), POLLIN, 0};
    char heard[16] = "";
    // The thread that stands may hold what the other needs.
    while ((!stands_ || may_listen_) && std::strcmp(heard, "heard") != 0
           && ::poll(&answer, 1, stands_ ? 200 : longest) > 0
           && ::read(orders_.get(), heard, sizeof heard - 1) > 0)
        is_idle_ |= !std::strcmp(heard, "idle");
}

void queue_process::kill() {
    ::kill(pid_, SIGSTOP);
    // The program is stopped before the search, so it cannot start another one meanwhile. Only its
    // direct children count. The text ends at the zero byte after the variable.
    std::string call; // the mark of the outside program that it waits for, see call_guard.h
    for (pid_t pid : marked_processes(mark_))
        if (const std::string variables = environment_of(pid);
            parent_of(pid) == pid_ && variables.find("KTL_CALL_") != variables.npos)
            call = variables.c_str() + variables.find("KTL_CALL_");
    ::kill(pid_, SIGKILL);
    ::waitpid(std::exchange(pid_, 0), nullptr, 0);
    // Nobody starts a program again before that has ended too.
    EXPECT_TRUE(call.empty() || wait_until([&] { return marked_processes(call).empty(); }));
}

std::vector<std::string> queue_process::cut_power() {
    // Needs a program that stands and was given a folder for the remains: it makes the cut itself
    // and then kills itself.
    go_on('c', 0);
    ::waitpid(std::exchange(pid_, 0), nullptr, 0);
    for (pid_t left : marked_processes(mark_))
        ::kill(left, SIGKILL);
    const fs::path home = std::getenv("HOME"), disk = fs::path(remains_) / "0";
    std::vector<std::string> given_back;
    EXPECT_TRUE(fs::exists(disk));
    if (fs::exists(disk))
        make_alike(home, disk, given_back);
    fs::remove_all(remains_);
    return given_back;
}

} // namespace ktl::test
