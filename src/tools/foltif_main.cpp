#include "base/except.h"
#include "tools/foltif.h"

#include <cstdio>

int main(int argc, char **argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // whoever reads the pipe sees each line at once
    return ktl::run_tool([&] { return main_foltif(argc, argv); });
}
