/*
 * Runs main_foltif under ktl::run_tool and exits with its result.
 */
#include "base/except.h"
#include "tools/foltif.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_foltif(argc, argv); });
}
