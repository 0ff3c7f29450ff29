// A file system that shows a folder as a network share would, with all that a share may do to its users.
//
//     test-share [-locks | -no-locks] [-ignore-case] [-type=NAME] FOLDER MOUNT-POINT
//
// It runs until it gets SIGTERM. Locks hold on one mount only, unless -locks makes them hold between all
// mounts of the folder; two mounts are two machines. With -no-locks no file can be locked. An open file that
// is deleted stays in its folder under another name. What else goes wrong is asked at each call from the file
// FOLDER.mode, which holds any of these words:
//
//     hang       the server does not answer
//     off        every call fails
//     slow=N     every answer takes N milliseconds
//     full       its disk has no room
//     nosync     fsync is refused
//     repeat     a rename is done, and then asked for again: the answer is that there is no such file
//     lost       a rename is done, and the line breaks before the answer comes
//     onward     a file is written from its beginning to its end
//     clock=N    the server's clock is N seconds ahead: what is made or written then has such times
#define FUSE_USE_VERSION 314
#include <fuse3/fuse.h>
#include <fuse3/fuse_lowlevel.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

std::string folder;
bool ignores_case = false;

struct mode {
    bool hangs = false, is_off = false, is_full = false, refuses_sync = false, only_onward = false,
         repeats = false, loses_answers = false;
    int clock = 0, delay = 0;

    mode() {
        std::ifstream file(folder + ".mode");
        for (std::string word; file >> word;) {
            hangs |= word == "hang";
            is_off |= word == "off";
            is_full |= word == "full";
            refuses_sync |= word == "nosync";
            only_onward |= word == "onward";
            repeats |= word == "repeat";
            loses_answers |= word == "lost";
            if (word.starts_with("clock="))
                clock = std::atoi(word.c_str() + 6);
            if (word.starts_with("slow="))
                delay = std::atoi(word.c_str() + 5);
        }
    }
};

// Every call comes by here. An error when the server is off.
int reach_server() {
    for (;; ::usleep(20000))
        if (const mode now; !now.hangs || fuse_session_exited(fuse_get_session(fuse_get_context()->fuse))) {
            ::usleep(now.delay * 1000);
            return now.is_off ? -EHOSTDOWN : 0;
        }
}

std::string fold(const std::string &name) {
    std::string folded;
    for (std::size_t i = 0; i < name.size(); i++) {
        const auto c = static_cast<unsigned char>(name[i]);
        const bool latin = i && name[i - 1] == '\xc3' && c >= 0x80 && c <= 0x9e && c != 0x97;
        folded += char(latin || (c >= 'A' && c <= 'Z') ? c + 0x20 : c);
    }
    return folded;
}

// Where the file really lies: under the spelling that it was made with.
std::string place_of(const char *path) {
    std::string place = folder;
    for (const fs::path &part : fs::path(path).relative_path()) {
        std::string found = part;
        std::error_code none;
        if (ignores_case && !fs::exists(place + '/' + found, none))
            for (const auto &entry : fs::directory_iterator(place, none))
                if (fold(entry.path().filename()) == fold(part))
                    found = entry.path().filename();
        place += '/' + found;
    }
    return place;
}

int outcome(long result) {
    return result < 0 ? -errno : 0;
}

// f(place) on the server.
template <class F>
int ask(const char *path, F f) {
    if (const int error = reach_server())
        return error;
    return outcome(f(place_of(path).c_str()));
}

// The same for an open file, with a result.
template <class F>
int ask_file(F f) {
    if (const int error = reach_server())
        return error;
    const long result = f();
    return result < 0 ? -errno : int(result);
}

void set_time(int fd) {
    if (const int ahead = mode().clock) {
        const timespec times[2] = {{0, UTIME_OMIT}, {std::time(nullptr) + ahead, 0}};
        ::futimens(fd, times);
    }
}

// No file can be given the time of its last change.
int with_server_time(int error, struct stat &status) {
    if (status.st_mtim.tv_sec > status.st_ctim.tv_sec)
        status.st_ctim = status.st_mtim;
    return error;
}

int open_file(const char *path, fuse_file_info *info, int flags, mode_t permissions) {
    return ask(path, [&](const char *place) {
        const int fd = ::open(place, (flags & ~O_APPEND) | O_CLOEXEC, permissions);
        info->fh = fd;
        if (flags & O_CREAT)
            set_time(fd);
        return fd;
    });
}

int read_folder(const char *path, void *buffer, fuse_fill_dir_t fill, off_t, fuse_file_info *,
                fuse_readdir_flags) {
    return ask(path, [&](const char *place) {
        DIR *dir = ::opendir(place);
        if (!dir)
            return -1;
        while (const dirent *entry = ::readdir(dir)) {
            const struct stat status { .st_ino = entry->d_ino, .st_mode = mode_t(DTTOIF(entry->d_type)) };
            fill(buffer, entry->d_name, &status, 0, fuse_fill_dir_flags());
        }
        return ::closedir(dir);
    });
}

int write_file(const char *, const char *bytes, size_t size, off_t offset, fuse_file_info *info) {
    return ask_file([&]() -> ssize_t {
        struct stat now {};
        if (mode().is_full) {
            errno = ENOSPC;
            return -1;
        }
        if (mode().only_onward && (::fstat(int(info->fh), &now) != 0 || offset != now.st_size)) {
            errno = EOPNOTSUPP;
            return -1;
        }
        const ssize_t written = ::pwrite(int(info->fh), bytes, size, offset);
        if (written > 0)
            set_time(int(info->fh));
        return written;
    });
}

int sync_file(int fd) {
    return mode().refuses_sync ? -EINVAL : ask_file([=] { return ::fsync(fd); });
}

void *start(fuse_conn_info *, fuse_config *config) {
    config->use_ino = 1;
    config->attr_timeout = config->entry_timeout = config->negative_timeout = 0; // others work there too
    return nullptr;
}

fuse_operations operations() {
    fuse_operations calls{};
    calls.init = start;
    calls.getattr = [](const char *path, struct stat *status, fuse_file_info *info) {
        return with_server_time(info ? ask_file([&] { return ::fstat(int(info->fh), status); })
                                     : ask(path, [&](const char *place) { return ::lstat(place, status); }),
                                *status);
    };
    calls.readlink = [](const char *path, char *target, size_t size) {
        return ask(path, [&](const char *place) {
            const ssize_t length = ::readlink(place, target, size - 1);
            target[std::max<ssize_t>(length, 0)] = '\0';
            return length;
        });
    };
    calls.mkdir = [](const char *path, mode_t permissions) {
        return ask(path, [&](const char *place) { return ::mkdir(place, permissions); });
    };
    calls.unlink = [](const char *path) { return ask(path, ::unlink); };
    calls.rmdir = [](const char *path) { return ask(path, ::rmdir); };
    calls.symlink = [](const char *target, const char *path) {
        return ask(path, [&](const char *place) { return ::symlink(target, place); });
    };
    calls.rename = [](const char *from, const char *to, unsigned flags) {
        if (flags)
            return -EINVAL;
        return ask(from, [&](const char *place) {
            const std::string target = place_of(to);
            const int result = ::rename(place, target.c_str());
            if (result == 0 && mode().loses_answers)
                return errno = EIO, -1;
            return result == 0 && mode().repeats ? ::rename(place, target.c_str()) : result;
        });
    };
    calls.chmod = [](const char *path, mode_t permissions, fuse_file_info *) {
        return ask(path, [&](const char *place) { return ::chmod(place, permissions); });
    };
    calls.chown = [](const char *path, uid_t user, gid_t group, fuse_file_info *) {
        return ask(path, [&](const char *place) { return ::lchown(place, user, group); });
    };
    calls.truncate = [](const char *path, off_t size, fuse_file_info *) {
        return ask(path, [&](const char *place) { return ::truncate(place, size); });
    };
    calls.utimens = [](const char *path, const timespec times[2], fuse_file_info *) {
        return ask(path, [&](const char *place) {
            return ::utimensat(AT_FDCWD, place, times, AT_SYMLINK_NOFOLLOW);
        });
    };
    calls.open = [](const char *path, fuse_file_info *info) { return open_file(path, info, info->flags, 0); };
    calls.create = [](const char *path, mode_t permissions, fuse_file_info *info) {
        return open_file(path, info, info->flags | O_CREAT, permissions);
    };
    calls.read = [](const char *, char *bytes, size_t size, off_t offset, fuse_file_info *info) {
        return ask_file([&] { return ::pread(int(info->fh), bytes, size, offset); });
    };
    calls.write = write_file;
    calls.flush = [](const char *, fuse_file_info *) { return reach_server(); };
    calls.release = [](const char *, fuse_file_info *info) { return ::close(int(info->fh)); };
    calls.fsync = [](const char *, int, fuse_file_info *info) { return sync_file(int(info->fh)); };
    calls.fsyncdir = [](const char *, int, fuse_file_info *) {
        return mode().refuses_sync ? -EINVAL : reach_server();
    };
    calls.statfs = [](const char *path, struct statvfs *status) {
        return ask(path, [&](const char *place) { return ::statvfs(place, status); });
    };
    calls.readdir = read_folder;
    return calls;
}

} // namespace

int main(int argc, char **argv) {
    fuse_operations calls = operations();
    // Only root may let other accounts in.
    std::string options = ::geteuid() == 0 ? "allow_other,fsname=test-share" : "fsname=test-share";
    int word = 1;
    for (; word < argc && argv[word][0] == '-'; word++)
        if (std::strcmp(argv[word], "-ignore-case") == 0)
            ignores_case = true;
        else if (std::strncmp(argv[word], "-type=", 6) == 0)
            options += std::string(",subtype=") + (argv[word] + 6);
        else if (std::strcmp(argv[word], "-locks") == 0)
            calls.flock = [](const char *, fuse_file_info *info, int operation) {
                return ask_file([&] { return ::flock(int(info->fh), operation); });
            };
        else if (std::strcmp(argv[word], "-no-locks") == 0)
            calls.flock = [](const char *, fuse_file_info *, int) { return -ENOLCK; };
    if (argc - word != 2)
        return 2;
    folder = fs::absolute(argv[word]);
    ::umask(0);                         // the permissions come with the calls
    ::prctl(PR_SET_PDEATHSIG, SIGTERM); // of a test that crashes
    const char *words[] = {argv[0], "-o", options.c_str(), nullptr};
    fuse_args args = FUSE_ARGS_INIT(3, const_cast<char **>(words));
    fuse *server = fuse_new(&args, &calls, sizeof calls, nullptr);
    if (!server || fuse_mount(server, argv[word + 1]) != 0)
        return 1;
    fuse_set_signal_handlers(fuse_get_session(server));
    fuse_loop_config *threads = fuse_loop_cfg_create();
    fuse_loop_cfg_set_max_threads(threads, 100); // as many can hang before the others wait for them
    fuse_loop_mt(server, threads);
    fuse_unmount(server);
}
