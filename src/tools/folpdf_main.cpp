/*
 * Runs main_folpdf inside ktl::run_tool, whose result is the exit status.
 */
#include "base/except.h"
#include "tools/folpdf.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_folpdf(argc, argv); });
}
