// A library that is preloaded into every program of a test run. It sleeps for random moments where programs
// and threads meet: at new and renamed files, at connections, at their starts. What holds only because one of
// them is usually faster then fails. `KTL_DELAYS=7 ./test.sh` runs all tests with it, and the number repeats
// the moments.
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/socket.h>

namespace {

unsigned random_state, calls;

// Not each time, and ever more rarely, since some tests make thousands of files. At most for a tenth of a
// second.
void dawdle() {
    const int error = errno, length = ::rand_r(&random_state) % 8;
    const timespec time{0, 100'000'000 >> length};
    if (::rand_r(&random_state) % (4 + calls++ / 32) == 0)
        ::nanosleep(&time, nullptr);
    errno = error;
}

template <class F>
F *next(const char *name, F *) {
    return reinterpret_cast<F *>(::dlsym(RTLD_NEXT, name));
}
#define NEXT(function) next(#function, function)

__attribute__((constructor)) void start(int, char **words, char **) {
    if (const char *number = std::getenv("KTL_DELAYS"))
        random_state = 1'000'000 * std::atoi(number);
    // Programs differ in the length of their command line. Its names are new in each run, the length is not.
    for (; *words; words++)
        random_state += std::strlen(*words);
    ::pthread_atfork(nullptr, dawdle, [] {
        random_state++; // or the two would always sleep together
        dawdle();
    });
    dawdle();
}

// What others can see now: a new file without content, a file in its place, a connection.
template <class T>
T seen(T result) {
    dawdle();
    return result;
}

int open_at(int folder, const char *path, int flags, va_list more) {
    if (!(flags & O_CREAT) && (flags & O_TMPFILE) != O_TMPFILE)
        return NEXT(openat)(folder, path, flags);
    return seen(NEXT(openat)(folder, path, flags, va_arg(more, mode_t)));
}

struct thread_start {
    void *(*function)(void *);
    void *argument;
};

void *run_thread(void *given) {
    const thread_start start = *static_cast<thread_start *>(given);
    std::free(given);
    dawdle();
    return start.function(start.argument);
}

} // namespace

// The calls of every program come here first.
extern "C" {

int open(const char *path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int fd = open_at(AT_FDCWD, path, flags, more);
    va_end(more);
    return fd;
}

int openat(int folder, const char *path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int fd = open_at(folder, path, flags, more);
    va_end(more);
    return fd;
}

FILE *fopen(const char *path, const char *mode) {
    FILE *file = NEXT(fopen)(path, mode);
    return *mode == 'r' ? file : seen(file);
}

int open64(const char *, int, ...) __attribute__((alias("open")));
int openat64(int, const char *, int, ...) __attribute__((alias("openat")));
FILE *fopen64(const char *, const char *) __attribute__((alias("fopen")));

int rename(const char *from, const char *to) noexcept {
    dawdle();
    return seen(NEXT(rename)(from, to));
}

int renameat2(int from_folder, const char *from, int to_folder, const char *to, unsigned flags) noexcept {
    dawdle();
    return seen(NEXT(renameat2)(from_folder, from, to_folder, to, flags));
}

int linkat(int from_folder, const char *from, int to_folder, const char *to, int flags) noexcept {
    dawdle();
    return seen(NEXT(linkat)(from_folder, from, to_folder, to, flags));
}

int connect(int fd, const sockaddr *address, socklen_t length) {
    dawdle();
    return seen(NEXT(connect)(fd, address, length));
}

int pthread_create(pthread_t *thread, const pthread_attr_t *attributes, void *(*function)(void *),
                   void *argument) noexcept {
    auto *start = static_cast<thread_start *>(std::malloc(sizeof(thread_start)));
    *start = {function, argument};
    return seen(NEXT(pthread_create)(thread, attributes, run_thread, start));
}
}
