/*
 * Turns a PNG file into a sequence of plain rows with the help of libpng. The constructor reads
 * the header, copies what callers need into the public fields and sets up the conversion of
 * samples; read_row then delivers one row a call. `row_size` is set last and stays 0 after a
 * failure before that, which is what ok() tests. Rows of an ordinary file come straight from the
 * stream, while an interlaced file is decoded whole at the first call and copied out from memory.
 */
#include "image/png_reader.h"

#include <cmath>
#include <cstring>
#include <new>
#include <png.h>

// libpng reports errors by jumping back to setjmp, past every destructor in between. Each call therefore
// stands in a function of its own that holds only plain data.

struct png_reader::decoder {
    // `info` is made from `png`, so their order matters. A null `info` stands for the failure of
    // either, and the destroying call accepts null.
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    ~decoder() { png_destroy_read_struct(&png, &info, nullptr); }
};

namespace {

bool read_info(png_structp png, png_infop info, std::FILE *stream) {
    if (setjmp(png_jmpbuf(png)))
        return false;
    png_init_io(png, stream);
    png_read_info(png, info);
    return true;
}

bool set_transformations(png_structp png, png_infop info, bool keep_bits) {
    if (setjmp(png_jmpbuf(png)))
        return false;
    // Grey is scaled to the full range, so a 1 of one bit becomes 255. Packing only spreads
    // samples over whole bytes: palette index 3 stays 3.
    if (!keep_bits && png_get_color_type(png, info) == PNG_COLOR_TYPE_GRAY)
        png_set_expand_gray_1_2_4_to_8(png);
    else if (!keep_bits)
        png_set_packing(png);
    png_set_scale_16(png);
    png_set_interlace_handling(png);
    // Has to follow the settings above: it works out the channels and the row size that the
    // constructor asks for next.
    png_read_update_info(png, info);
    return true;
}

bool read_png_row(png_structp png, png_bytep row) {
    if (setjmp(png_jmpbuf(png)))
        return false;
    png_read_row(png, row, nullptr);
    return true;
}

// The checks behind the last row.
bool read_end(png_structp png) {
    if (setjmp(png_jmpbuf(png)))
        return false;
    png_read_end(png, nullptr);
    return true;
}

using colour = std::array<std::uint8_t, 3>;
constexpr colour black = {0, 0, 0}, white = {255, 255, 255};

// Rounds to hundredths: 11811 per metre gives 29999.94, then 30000, then 300 dpi.
double dpi(png_uint_32 per_metre) {
    return std::round(per_metre * 2.54) / 100;
}

} // namespace

png_reader::png_reader(std::FILE *stream, bool keep_grey_bit) : decoder_(std::make_unique<decoder>()) {
    png_structp png = decoder_->png;
    png_infop info = decoder_->info;
    if (!info || !read_info(png, info, stream))
        return;
    width = png_get_image_width(png, info);
    height = png_get_image_height(png, info);
    color_type = png_get_color_type(png, info);
    is_transparent = color_type & PNG_COLOR_MASK_ALPHA || png_get_valid(png, info, PNG_INFO_tRNS);
    // Read before set_transformations, after which `info` describes the converted rows.
    file_bits = png_get_bit_depth(png, info);
    png_colorp colours = nullptr;
    int count = 0;
    if (png_get_PLTE(png, info, &colours, &count))
        for (int i = 0; i < count; i++)
            palette.push_back({colours[i].red, colours[i].green, colours[i].blue});
    png_bytep alphas = nullptr;
    // Blends each entry with white by its alpha: sample 0 with alpha 128 becomes 32512 / 255 =
    // 127. There may be fewer alphas than colours; the remaining entries are opaque. In other
    // colour types tRNS holds no alphas for entries.
    if (color_type == PNG_COLOR_TYPE_PALETTE && png_get_tRNS(png, info, &alphas, &count, nullptr))
        for (std::size_t i = 0; i < std::min<std::size_t>(count, palette.size()); i++)
            for (std::uint8_t &sample : palette[i])
                sample = (sample * alphas[i] + 255 * (255 - alphas[i]) + 127) / 255;
    // Tested after the blending, so a fully transparent entry counts as white. Either order of the
    // two colours will do, and `zero_is_white` records which it is.
    if (color_type == PNG_COLOR_TYPE_PALETTE && file_bits == 1 && palette.size() == 2
        && (palette[0] == white ? palette[1] == black : palette[0] == black && palette[1] == white)) {
        bits = 1;
        zero_is_white = palette[0] == white;
    }
    if (keep_grey_bit && color_type == PNG_COLOR_TYPE_GRAY && file_bits == 1)
        bits = 1;
    int unit = 0;
    png_uint_32 x = 0, y = 0;
    // With another unit the numbers give only the shape of a pixel, and the dpi stay 0.
    if (png_get_pHYs(png, info, &x, &y, &unit) && unit == PNG_RESOLUTION_METER) {
        dpi_x = dpi(x);
        dpi_y = dpi(y);
    }
    png_charp profile_name = nullptr;
    png_bytep profile = nullptr;
    png_uint_32 profile_size = 0;
    if (png_get_iCCP(png, info, &profile_name, &count, &profile, &profile_size))
        icc_profile.assign(reinterpret_cast<char *>(profile), profile_size);
    if (!set_transformations(png, info, bits == 1))
        return;
    // With one bit a pixel a row stays packed: 10 pixels take 2 bytes.
    channels = png_get_channels(png, info);
    row_size = png_get_rowbytes(png, info);
}

png_reader::~png_reader() = default;

bool png_reader::ok() const {
    return row_size > 0;
}

// `row` needs room for `row_size` bytes, and there are at most `height` calls.
bool png_reader::read_row(void *row) {
    png_structp png = decoder_->png;
    bool interlaced = png_get_interlace_type(png, decoder_->info) != PNG_INTERLACE_NONE;
    if (interlaced && !image_) {
        // Not touched before there is data for it: a damaged header can claim any size.
        image_.reset(new (std::nothrow) std::uint8_t[row_size * height]);
        if (!image_)
            return false;
        // Each pass fills in further pixels of the same rows, so no row is sure to be complete
        // before the last pass.
        for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; pass++)
            for (std::uint32_t y = 0; y < height; y++)
                if (!read_png_row(png, &image_[y * row_size]))
                    return false;
    }
    if (interlaced)
        std::memcpy(row, &image_[next_ * row_size], row_size);
    else if (!read_png_row(png, static_cast<png_bytep>(row)))
        return false;
    // The last row also reads the end of the file, so damage found there makes that call fail.
    return ++next_ < height || read_end(png);
}
