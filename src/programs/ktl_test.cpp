// Reaches the own entry of every module from one command line.
#include "base/core/except.h"
#include "base/core/log.h"
#include "base/list-file/file_list.h"
#include "base/process/collect_infos.h"
#include "cfg/ktl_cfg_tools.h"

#include <cstdio>
#include <cstring>

namespace {

// A module's entry gets its word and the words after it; its result is that of the program. Rows with a text
// are listed in the usage, in this order.
struct module_t {
    const char *word;
    int (*run)(int argc, char **argv);
    const char *usage = nullptr;
};

const module_t modules[] = {
    {"ktl-cfg", main_ktl_cfg, "Ktl cfg file"},
    {"ktl-cfg-debug", main_ktl_cfg_debug, "Ktl cfg file"},
    {"file-list", main_file_list, "Raw file list (used by image manager)"},
    {"collect-infos", main_collect_infos},
};

int print_usage() {
    std::printf("Ktl test programm\n"
                "Usage:\n"
                "ktl-test programm [options]\n"
                "\n"
                "Programm:\n");
    for (const module_t &module : modules)
        if (module.usage)
            std::printf("%-37s- %s\n", module.word, module.usage);
    return 1;
}

int run(int argc, char **argv) {
    if (argc < 2)
        return print_usage();
    for (int i = 1; i < argc; i++) {
        if (std::strcmp(argv[i], "-log") == 0) {
            LogOpen("ktl-test.log", LOG_OPEN_NEW, "Ktl Test Prg");
            continue;
        }
        for (const module_t &module : modules)
            if (std::strcmp(argv[i], module.word) == 0) {
                int result = module.run(argc - i, argv + i);
                LogClose();
                return result;
            }
        std::printf("GTK  Version %d.%d:%d\n", 2, 24, 32);
        std::printf("GLIB Version %d.%d:%d\n", 2, 64, 6);
        print_usage();
        LogClose();
        return 1;
    }
    LogClose();
    return 0;
}

} // namespace

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return run(argc, argv); });
}
