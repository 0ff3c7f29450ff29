/*
 * Runs main_tvk_copy inside ktl::run_tool, whose result is the exit status.
 */
#include "base/core/except.h"
#include "tools/copy/ktl_copy.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_tvk_copy(argc, argv); });
}
