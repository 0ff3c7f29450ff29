// A program that only starts, as every program of the suite does, and then does what its words say:
//
//   NAME          prints the symbol
//   NAME=VALUE    sets the symbol and stores it
//   ID:VALUE      sets a text of the main configuration
//   save          first of all: saves what it is asked to save as $HOME/saved.log
//   hold          says "holding" and stays until it is ended
#include "base/core/log.h"
#include "common/ktl_read_env.h"
#include "common/ui_port.h"

#include <cstdlib>
#include <cstring>
#include <unistd.h>

int main(int argc, char **argv) {
    if (argc > 1 && std::strcmp(argv[1], "save") == 0)
        ktl::ui_port.save_file = [](cstr, cstr, cstr) {
            return std::getenv("HOME") + std::string("/saved.log");
        };
    std::unique_ptr<ktl_env_t> env = ktl_read_env("test", "KTL_LOG_FILE", true, false);
    ktl_env_cfg_open(env.get(), "KTL_CFG_FILE");
    for (int i = 1; i < argc; i++) {
        std::string word = argv[i];
        std::size_t end = word.find_first_of("=:");
        std::string name = word.substr(0, end);
        if (word == "save")
            continue;
        if (word == "hold") {
            std::puts("holding");
            std::fflush(stdout);
            ::pause();
        } else if (end == word.npos) {
            std::printf("%s=%s\n", name.c_str(), ktl_env_get(env.get(), name).c_str());
        } else if (word[end] == '=') {
            ktl_env_set(env.get(), SYM_PATH, name, word.substr(end + 1));
            if (ktl_write_env(env.get()) != 0)
                std::puts("not written");
        } else {
            ktl_env_cfg_set(env.get(), name, KTL_CFG_TYP_STRING, word.substr(end + 1));
        }
    }
    ktl_env_free(std::move(env));
    LogClose();
    return 0;
}
