/*
 * Runs main_tvk_copy under ktl::run_tool and exits with its result.
 */
#include "base/except.h"
#include "tools/ktl_copy.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_tvk_copy(argc, argv); });
}
