#include "tools/readers/resolution.h"

#include "base/files/misc_io.h"
#include "cfg/ktl_cfg.h"
#include "image/tiff_rows.h"

#include <cmath>
#include <unistd.h>

resolution_t::resolution_t(double across, double down, bool in_centimetres) : per_centimetre(in_centimetres) {
    auto dpi = [&](double dots) {
        return dots >= 2 && dots < 65536 ? int(std::lround(dots * (per_centimetre ? 2.54 : 1))) : 0;
    };
    x = dpi(across);
    y = x && dpi(down) ? dpi(down) : x;
}

resolution_t resolution_of(const jpeg_header_t &header) {
    return {double(header.x_density), double(header.y_density), header.density_unit == 2};
}

resolution_t resolution_of(TIFF *tiff) {
    return {tiff_value<float>(tiff, TIFFTAG_XRESOLUTION), tiff_value<float>(tiff, TIFFTAG_YRESOLUTION),
            tiff_value<std::uint16_t>(tiff, TIFFTAG_RESOLUTIONUNIT) == RESUNIT_CENTIMETER};
}

resolution_t resolution_of_info(cstr info, cstr key, cstr otherwise) {
    auto cfg = tvk_exists(info) ? ktl_cfg_open_read(info) : nullptr;
    auto dpi = [&](cstr id) { return cfg ? ktl_cfg_id_get_int(&cfg->item, id, 0) : 0; };
    const int across = dpi("image_x_dpi"), down = dpi("image_y_dpi");
    if (across > 0 && down > 0 && across != down)
        return {double(across), double(down)};
    return resolution_t(dpi(key)).otherwise(dpi(otherwise));
}
