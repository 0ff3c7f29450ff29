#include "folpdf/srgb_profile.h"

std::string_view sRGBcolorspace() {
    static constexpr unsigned char bytes[] = {
#include "folpdf/srgb_profile.inc"
    };
    static_assert(sizeof bytes == 3024);
    return {reinterpret_cast<const char *>(bytes), sizeof bytes};
}
