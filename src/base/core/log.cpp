#include "base/core/log.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/hex_dump.h"
#include "base/core/host.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/time.h>

std::atomic<int> __dbg_printf_on__ = 0;

namespace {

constexpr std::string_view end_mark = "________EOF________";

// A workstation runs for weeks, and its log lies on the disk that takes the scans.
constexpr off_t largest_log = 256 << 20;

struct {
    std::mutex mutex; // guards everything below
    std::optional<std::string> file;
    std::string version;
    std::FILE *stream = nullptr;
    bool to_stdout = false;
    bool to_stderr = false;
} process_log;

// Also read without the mutex, so that a closed log costs nothing.
std::atomic<bool> log_is_open = false;
std::atomic<unsigned> log_flags = 0;
std::atomic<bool> name_the_system = false;

struct local_time {
    std::tm tm{};
    unsigned microseconds = 0;

    local_time() {
        timeval now{};
        ::gettimeofday(&now, nullptr);
        ::localtime_r(&now.tv_sec, &tm);
        microseconds = unsigned(now.tv_usec);
    }
    std::string time() const {
        return ktl::format("%02u:%02u:%02u:%06u", tm.tm_hour, tm.tm_min, tm.tm_sec, microseconds);
    }
    std::string date() const {
        return ktl::format("%04d-%02d-%02d", tm.tm_year + 1900, tm.tm_mon + 1, tm.tm_mday);
    }
};

std::string thread_stamp() {
    return ktl::format("-%08x ", unsigned(::pthread_self()));
}

std::string header_line(cstr version) {
    local_time now;
    std::string line = ktl::format("Start logging Version %s  %s %s\n", version.c_str(), now.date().c_str(),
                                   now.time().c_str());
    if (name_the_system)
        line += ktl::format("\n%s\n\n", get_os_string());
    return line;
}

// One system call, after whatever others have printed into the stream. A log that cannot be written must not
// stop the program, so failures are dropped.
void write_now(std::FILE *stream, std::string_view text) {
    std::fflush(stream);
    [[maybe_unused]] bool written = ktl::write_all(::fileno(stream), text);
}

std::string old_log(const std::string &file) {
    return file + ".old";
}

// While it is held, the log belongs to a running program, not to a crashed one.
void mark_as_running(int fd) {
    ::flock(fd, LOCK_EX | LOCK_NB);
}

// A full log becomes the old one. The stream stays, since others print into it too: it only leads to a new
// file.
void begin_anew_when_full() {
    const int stream = ::fileno(process_log.stream);
    const std::string &file = *process_log.file, old = old_log(file);
    if (::lseek(stream, 0, SEEK_CUR) < largest_log || std::rename(file.c_str(), old.c_str()) != 0)
        return;
    ktl::unique_fd next(::open(file.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!next || ::dup3(next.get(), stream, O_CLOEXEC) < 0) {
        std::rename(old.c_str(), file.c_str());
        return;
    }
    mark_as_running(stream);
    write_now(process_log.stream, header_line(process_log.version));
}

void write_to_all(std::string_view text) {
    if (process_log.stream) {
        write_now(process_log.stream, text);
        begin_anew_when_full();
    }
    if (process_log.to_stdout)
        write_now(stdout, text);
    if (process_log.to_stderr)
        write_now(stderr, text);
}

// Holds the log. Its caller finds errno unchanged, since people log before they use it, and a thread
// cancelled meanwhile ends only after its line.
class log_lock {
public:
    log_lock() {
        ::pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancel_state_);
        process_log.mutex.lock();
    }
    ~log_lock() {
        process_log.mutex.unlock();
        ::pthread_setcancelstate(cancel_state_, nullptr);
        errno = errno_;
    }
    log_lock(const log_lock &) = delete;

private:
    int errno_ = errno;
    int cancel_state_ = 0;
};

void print(int stamp, std::string_view text) {
    log_lock lock;
    if (!log_is_open)
        return;
    // The time is taken under the lock: lines stand in the order of their stamps.
    write_to_all(stamp ? local_time().time() + thread_stamp() + std::string(text) : std::string(text));
}

std::FILE *create_log(const std::string &file) {
    std::string old = old_log(file);
    ::unlink(old.c_str());
    std::rename(file.c_str(), old.c_str()); // when that fails the new log replaces the old one
    return std::fopen(file.c_str(), "w+be");
}

bool has_descriptor(std::FILE *stream) {
    return ::fcntl(::fileno(stream), F_GETFD) >= 0;
}

} // namespace

int LogOpen(cstr file, int flags, cstr version) {
    std::string name = file.none() ? "" : ">" + file.str() + "<";
    dbg_printf("LogOpen: open 0x%08x%s\n", flags, name.c_str());
    std::unique_lock lock(process_log.mutex);
    if (log_is_open) {
        lock.unlock();
        LogPrint(1, "LogOpen: 0x%08x%s%s already open -> return\n", flags, file.none() ? "" : " ",
                 name.c_str());
        return 0;
    }

    process_log.file = file.optional();
    process_log.version = version.str();
    process_log.to_stdout = flags & LOG_OPEN_STDOUT;
    process_log.to_stderr = flags & LOG_OPEN_STDERR;
    if (process_log.file && flags & LOG_OPEN_NEW) {
        process_log.stream = create_log(*process_log.file);
        if (!process_log.stream)
            dbg_printf("LogOpen:(1) errno %d >%s<  unable to open >%s<\n", errno, std::strerror(errno),
                       file.c_str());
    }
    if (process_log.file && flags & LOG_OPEN_APPEND) {
        if (process_log.stream)
            std::fclose(process_log.stream);
        process_log.stream = std::fopen(file.c_str(), "a+e");
        if (!process_log.stream)
            dbg_printf("LogOpen:(2) errno %d >%s<  unable to open >%s<\n", errno, std::strerror(errno),
                       file.c_str());
    }
    if (process_log.stream)
        mark_as_running(::fileno(process_log.stream));
    if (process_log.to_stdout && !has_descriptor(stdout)) {
        dbg_printf("LogOpen: logStdout off\n");
        process_log.to_stdout = false;
    }
    if (process_log.to_stderr && !has_descriptor(stderr)) {
        dbg_printf("LogOpen: logStderr off\n");
        process_log.to_stderr = false;
    }
    log_is_open = true;
    write_to_all(header_line(version));
    return 0;
}

int LogClose() {
    log_lock lock;
    if (!log_is_open)
        return 0;
    log_is_open = false;
    local_time now;
    write_to_all("End logging " + now.date() + " " + now.time() + "\n");
    if (process_log.stream) {
        write_now(process_log.stream, end_mark);
        std::fclose(process_log.stream);
    }
    process_log.stream = nullptr;
    process_log.file.reset();
    process_log.to_stdout = process_log.to_stderr = false;
    return 0;
}

int LogPrint(int stamp, const char *format, ...) {
    va_list args;
    va_start(args, format);
    vfLogPrint(stamp, format, args);
    va_end(args);
    return 0;
}

int vfLogPrint(int stamp, const char *format, va_list args) {
    if (log_is_open)
        print(stamp, ktl::vformat(format, args));
    return 0;
}

int l_print(cstr text) {
    if (log_is_open)
        print(1, text.view());
    return 0;
}

int LogPrintData(int stamp, const void *data, int length) {
    if (length < 1 || !log_is_open)
        return 0;
    std::string_view bytes(static_cast<const char *>(data), std::size_t(length));
    while (!bytes.empty())
        print(stamp, hex_dump_byte_line(bytes) + "\n");
    return 0;
}

int LogWrite(const void *data, std::size_t size, std::size_t count) {
    if (log_is_open)
        print(0, {static_cast<const char *>(data), size * count});
    return 1;
}

void LogSpeed(int kind, cstr text) {
    static constexpr const char *words[] = {"SPEED_ENTRY ",     "SPEED_EXIT ", "SPEED_CYCLE_START ",
                                            "SPEED_CYCLE_END ", "SPEED_URL ",  "SPEED_ERROR "};
    if (!log_is_open)
        return;
    using namespace std::chrono;
    auto now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    const char *word = kind >= SPEED_ENTRY && kind <= SPEED_ERROR ? words[kind] : "NONE";
    print(0, ktl::format("%s%lld \"%s\"\n", word, static_cast<long long>(now),
                         text.none() ? " " : text.c_str()));
}

void LogSetFlags(unsigned bits) {
    log_flags |= bits;
}

void LogClrFlags(unsigned bits) {
    log_flags &= ~bits;
}

int LogGetFlags() {
    return int(log_flags.load());
}

std::optional<std::string> LogGetFile() {
    std::lock_guard lock(process_log.mutex);
    return process_log.file;
}

std::FILE *LogGetFd() {
    std::lock_guard lock(process_log.mutex);
    return process_log.stream;
}

void LogSetSystemLine(bool on) {
    name_the_system = on;
}

int LogCheckCrash(cstr file) {
    auto unable = [&](int exit, const char *to) {
        dbg_printf("LogCheckCrash: exit(%d), unable to %s %s errno(%d) >%s<\n", exit, to, file.c_str(), errno,
                   std::strerror(errno));
        return 0;
    };
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0) {
        dbg_printf("LogCheckCrash: exit(1), %s error stat\n", file.c_str());
        return 0;
    }
    if (!S_ISREG(status.st_mode)) {
        dbg_printf("LogCheckCrash: exit(0), %s not found\n", file.c_str());
        return 0;
    }
    if (status.st_size < off_t(2 * end_mark.size())) {
        dbg_printf("LogCheckCrash: exit(2), %s no eof size\n", file.c_str());
        return 0;
    }
    ktl::unique_fd fd(::open(file.c_str(), O_RDWR | O_CLOEXEC));
    if (!fd)
        return unable(3, "open");
    if (::flock(fd.get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        dbg_printf("LogCheckCrash: %s is in use\n", file.c_str());
        return 0;
    }
    if (::lseek(fd.get(), -off_t(end_mark.size()), SEEK_END) < 0)
        return unable(4, "lseek");
    std::string tail(end_mark.size(), '\0');
    if (ktl::read_all(fd.get(), tail.data(), tail.size()) != ssize_t(tail.size()))
        return unable(5, "read");
    if (tail != end_mark) {
        dbg_printf("LogCheckCrash: exit(6), eof does't match\n");
        return 1;
    }
    return 0;
}

namespace {

int print_and_flush(std::FILE *stream, const std::string &text) {
    if (!stream)
        return 0;
    std::fputs(text.c_str(), stream);
    std::fflush(stream);
    return int(text.size());
}

} // namespace

int fprint_time(std::FILE *stream) {
    return print_and_flush(stream, local_time().time());
}

int fprint_date(std::FILE *stream) {
    return print_and_flush(stream, local_time().date());
}

void dbg_printf_on(int on) {
    __dbg_printf_on__ = on;
}

int dbg_printf(const char *format, ...) {
    if (!__dbg_printf_on__)
        return 0;
    va_list args;
    va_start(args, format);
    int length = std::vprintf(format, args);
    va_end(args);
    std::fflush(stdout);
    return length;
}

tvk_log_t::~tvk_log_t() {
    if (fp)
        std::fclose(fp);
}

std::unique_ptr<tvk_log_t> tvk_log_open(cstr file, cstr version, unsigned long flags) {
    if (file.none())
        return nullptr;
    auto log = std::make_unique<tvk_log_t>();
    log->flags = flags;
    log->file = file.str();
    log->fp = create_log(log->file);
    if (!log->fp)
        return nullptr;
    if (flags & TVK_LOG_HEADER)
        write_now(log->fp, header_line(version));
    return log;
}

void tvk_log_print(tvk_log_t *log, const char *format, ...) {
    if (!log)
        return;
    std::string line;
    if (log->flags & TVK_LOG_TIME)
        line += local_time().time() + " ";
    if (log->flags & TVK_LOG_THREAD)
        line += thread_stamp();
    va_list args;
    va_start(args, format);
    line += ktl::vformat(format, args);
    va_end(args);
    write_now(log->fp, line);
}

void tvk_log_puts(tvk_log_t *log, cstr text) {
    if (log)
        write_now(log->fp, (log->flags & TVK_LOG_THREAD ? thread_stamp() : "") + text.str());
}
