// A picture after 0 to 3 turns by 90 degrees clockwise. Its lines come as they are asked for, so that a large
// page is not held twice.
#pragma once

#include "image/tvk_img.h"

#include <utility>

// Width and height after so many turns.
inline std::pair<int, int> turned_size(const tvk_img_t &image, int turns) {
    return turns % 2 ? std::pair(image.imgHeight, image.imgWidth)
                     : std::pair(image.imgWidth, image.imgHeight);
}

// Puts `count` lines, from the line `first` on, behind each other without gaps. For 8 and 24 bits a pixel.
// Many lines at a time are faster.
void get_turned_lines(const tvk_img_t &image, int turns, int first, int count, std::uint8_t *out);
