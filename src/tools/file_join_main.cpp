/*
 * Runs main_file_join inside ktl::run_tool, whose result is the exit status.
 */
#include "base/except.h"
#include "tools/file_join.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_file_join(argc, argv); });
}
