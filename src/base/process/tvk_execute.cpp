#include "base/process/tvk_execute.h"

#include "base/process/argv.h"
#include "base/process/spawn.h"

#include <algorithm>
#include <cerrno>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

int tvk_execute(const std::vector<std::string> &argv, std::function<void()> failed,
                std::array<int, 3> streams) {
    pid_t pid = ktl::spawn_program(argv, streams);
    if (pid < 0) {
        errno = -pid;
        return -1;
    }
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
    if (argv.empty())
        return -1;
    std::vector<std::string> words = argv;
    if (words[0].find('/') == std::string::npos)
        words[0].insert(0, "./");
    return std::max(ktl::spawn_program(words), -1);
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
