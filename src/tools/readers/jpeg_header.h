// What a JPEG file tells before its image.
#pragma once

#include <cstdint>
#include <cstdio>
#include <jpeglib.h>
#include <string>

struct jpeg_header_t {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    J_COLOR_SPACE coded = JCS_UNKNOWN;
    J_COLOR_SPACE decoded = JCS_UNKNOWN;
    int horizontal = 1; // samples of the first component
    int vertical = 1;
    bool others_are_1x1 = true; // the samples of the further components
    bool is_arithmetic = false;
    int density_unit = 0; // 1 inch, 2 centimetre, 0 unknown
    int x_density = 0;    // 1 when the file names none
    int y_density = 0;
    std::string icc_profile; // empty when there is none
};

// False, with messages in the caller's name, when there is none.
[[nodiscard]] bool read_jpeg_header(std::FILE *in, const char *caller, jpeg_header_t &header);
