#include "base/core/except.h"
#include "tools/pdf/folpdf.h"

int main(int argc, char **argv) {
    return ktl::run_tool([&] { return main_folpdf(argc, argv); });
}
