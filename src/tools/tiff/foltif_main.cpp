/*
 * Hands main_foltif to ktl::run_tool and returns the status it gives.
 */
#include "base/core/except.h"
#include "tools/tiff/foltif.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_foltif(argc, argv); });
}
