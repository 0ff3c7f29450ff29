/*
 * Runs main_file_join inside ktl::run_tool, whose result is the exit status.
 */
#include "base/core/except.h"
#include "tools/copy/file_join.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_file_join(argc, argv); });
}
