// The settings of the simulated scanner: a client reads and changes them as it does a real scanner's.
#pragma once

#include "http.h"

#include <array>
#include <cstdint>
#include <map>
#include <string>

namespace srv {

// A rectangle to be filled with a colour, in pixels of the captured image.
struct fill_t {
    std::int64_t x = 0, y = 0, w = 0, h = 0;
    std::string color;
};

// One point pair of a perspective correction: x1, y1 of the captured image goes to x2, y2.
struct rectify_t {
    std::int64_t x1 = 0, y1 = 0, x2 = 0, y2 = 0;
};

struct settings_t {
    settings_t();

    // Every setting that is a text, by its name. Most are only kept and described.
    std::map<std::string, std::string, std::less<>> text;

    std::int64_t set_preview_scale = 6;
    std::int64_t set_rotation = 0; // in degrees times set_rotation_mult
    std::int64_t set_rotation_mult = 100;
    std::int64_t set_image_x = 0, set_image_y = 0, set_image_w = 0, set_image_h = 0;
    std::int64_t set_fill_border_x = 0, set_fill_border_y = 0, set_fill_border_w = 0, set_fill_border_h = 0;
    std::int64_t set_image_magick_density = 0; // pixels per inch, 0 leaves the image's own
    std::int64_t set_pause_after_scan = 0, set_pause_before_preview = 0,
                 set_pause_before_image = 0; // seconds

    std::array<fill_t, 100> fill;
    std::size_t set_fill_cnt = 0; // completed entries, and the index of the one being filled
    std::array<rectify_t, 4> rectify;
    std::size_t set_rectify_cnt = 0; // the entry being filled; above 0 the correction is wanted
};

// The defaults again, but for the pauses and the entries of the two tables.
void reset_settings();

void skvget(http_reply &reply, const http_request &request);
void skvget_back(http_reply &reply, const http_request &request);
void skvset(http_reply &reply, const http_request &request);
void skvset_back(http_reply &reply, const http_request &request); // the back has none, so nothing changes

} // namespace srv
