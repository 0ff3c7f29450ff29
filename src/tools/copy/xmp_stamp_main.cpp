/*
 * Runs main_xmp_stamp inside ktl::run_tool, whose result is the exit status.
 */
#include "base/core/except.h"
#include "tools/copy/xmp_stamp.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_xmp_stamp(argc, argv); });
}
