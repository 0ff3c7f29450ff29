/*
 * Starts a child by turning string vectors into the null-terminated pointer arrays that
 * posix_spawnp takes, with attributes for its session and signals and file actions for its
 * descriptors. The pointer arrays borrow their characters from the caller's vectors and from
 * environ, so those have to stay unchanged until the call returns. A file that the system refuses
 * with ENOEXEC is started a second time through the shell.
 */
#include "base/process/spawn.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <string_view>
#include <unistd.h>

namespace ktl {

namespace {

// Some launchers leave this signal ignored. The system then keeps no exit status, and every failure looks
// like success.
void keep_exit_status() {
    struct sigaction action {};
    if (::sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
        ::signal(SIGCHLD, SIG_DFL);
}

// Adds no null at the end, because the callers append more: the pointers hold only as long as
// `texts` is neither changed nor destroyed.
std::vector<char *> pointers_to(const std::vector<std::string> &texts) {
    std::vector<char *> pointers;
    for (const std::string &text : texts)
        pointers.push_back(const_cast<char *>(text.c_str()));
    return pointers;
}

std::vector<char *> environment_with(const std::vector<std::string> &variables) {
    std::vector<char *> entries = pointers_to(variables);
    for (char **entry = environ; *entry; entry++) {
        // The name keeps its "=", so an own "PATH=/bin" replaces "PATH=..." but leaves
        // "PATHEXT=..." in place.
        std::string_view name(*entry, std::string_view(*entry).find('=') + 1);
        if (std::ranges::none_of(variables, [&](const std::string &own) { return own.starts_with(name); }))
            entries.push_back(*entry);
    }
    entries.push_back(nullptr);
    return entries;
}

} // namespace

pid_t spawn_program(const std::vector<std::string> &args, std::array<int, 3> streams,
                    const std::vector<std::string> &variables) {
    if (args.empty())
        return -EINVAL;
    keep_exit_status();
    std::vector<char *> words = pointers_to(args);
    words.push_back(nullptr);

    sigset_t none, all;
    sigemptyset(&none);
    // Ignored signals and the signal mask survive an exec, so the child gets the default action
    // for the full set and an empty mask.
    sigfillset(&all);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (int stream : {0, 1, 2})
        if (streams[stream] != stream)
            posix_spawn_file_actions_adddup2(&actions, streams[stream], stream);
    // Has to follow the duplications: with streams {0, 5, 5}, descriptor 5 is first copied to 1
    // and 2 and then closed in the child.
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);

    pid_t pid = -1;
    const int error = ::posix_spawnp(&pid, words[0], &actions, &attributes, words.data(),
                                     environment_with(variables).data());
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    if (error != ENOEXEC)
        return error ? -error : pid;
    // A script without a first line that names its shell.
    std::vector<std::string> script = {"/bin/sh", "-c", R"(exec "$0" "$@")"};
    // The shell takes args[0] as $0 and the rest as "$@", so {"job", "a b"} runs job with the one
    // argument "a b", and no word is parsed as shell code.
    script.insert(script.end(), args.begin(), args.end());
    return spawn_program(script, streams, variables);
}

} // namespace ktl
