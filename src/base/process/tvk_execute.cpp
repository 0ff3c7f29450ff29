#include "base/process/tvk_execute.h"

#include "base/process/argv.h"
#include <algorithm>

#include <cerrno>
#include <csignal>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

using spawn_func = decltype(posix_spawn);

// The program starts with default signals and, beside the standard streams, none of the caller's descriptors.
pid_t start(spawn_func *spawn, const std::vector<std::string> &argv) {
    if (argv.empty())
        return -1;
    std::vector<char *> words;
    for (const std::string &word : argv)
        words.push_back(const_cast<char *>(word.c_str()));
    words.push_back(nullptr);

    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);

    pid_t pid = -1;
    int error = spawn(&pid, words[0], &actions, &attributes, words.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    return error ? -1 : pid;
}

} // namespace

int tvk_execute(const std::vector<std::string> &argv, std::function<void()> failed) {
    pid_t pid = start(posix_spawnp, argv);
    if (pid < 0)
        return -1;
    // Somebody has to take the exit status, or the ended program stays in the process table.
    std::thread([pid, failed = std::move(failed)] {
        int status = 0;
        while (::waitpid(pid, &status, 0) < 0 && errno == EINTR) {
        }
        if (status != 0 && failed)
            failed();
    }).detach();
    return 0;
}

pid_t tvk_execute_wait(const std::vector<std::string> &argv) {
    return start(posix_spawn, argv);
}

std::vector<std::string> ktl::command_for_file(cstr command, cstr file) {
    // A file chooser gives the path of a program as it is, blanks and all.
    if (command.view().starts_with('/') && ::access(command.c_str(), X_OK) == 0)
        return {command.str(), file.str()};
    std::vector<std::string> words = gen_argv(command);
    if (words.empty())
        return words;
    auto place = std::find_if(words.begin() + 1, words.end(),
                              [](const std::string &word) { return word == "%s" || word == "%%s"; });
    if (place == words.end())
        words.push_back(file.str());
    else
        *place = file.str();
    return words;
}
