/*
 * Draws one page by formula and encodes it as TIFF, JPEG, PNG, PNM or BMP, while sample_pixel
 * works out from the same formulas what a reader should find at a place. The grey and colour
 * formulas give a value for each x and y. packed_line turns a row of them into the bits that the
 * writers store, except for colour in a BMP, which has its own order of bytes. The colour tables
 * and sample_pixel share one function, so file and expectation cannot drift apart. Each writer
 * refuses combinations it has no form for before it opens the file, so a refusal leaves nothing
 * behind.
 */
#include "test-images/images.h"

#include "base/core/file_io.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <jpeglib.h>
#include <memory>
#include <png.h>
#include <stdexcept>
#include <string_view>
#include <tiffio.h>
#include <vector>

// libjpeg and libpng end the process when they meet an error here: they only get what this file made.

namespace ktl::test {
namespace {

using bytes = std::vector<std::uint8_t>;

[[noreturn]] void fail(const std::string &path, const char *why) {
    throw std::runtime_error("cannot write " + path + ": " + why);
}

// The order of the numbers does not help here: 15 is colour, 16 is grey, and from 24 on it is
// colour again.
bool is_colour(const sample_image &image) {
    return image.bits == 15 || image.bits >= 24;
}

// The flag counts as 0 or 1, so 24 bits with alpha make 4 channels and grey with alpha makes 2.
int channels(const sample_image &image) {
    return (is_colour(image) ? 3 : 1) + image.alpha;
}

// Colour divides its bits among three channels: 48 gives 16 and 15 gives 5. An alpha channel has
// the same depth as the others.
int bits_per_sample(const sample_image &image) {
    return is_colour(image) ? image.bits / 3 : image.bits;
}

// A value from 0 to 255 in as many bits as a sample has, and back.
int quantise(int value, int bits) {
    // The low bits are cut off, not rounded: 200 in 4 bits is 200 >> 4 = 12. From 8 bits on the
    // value stays from 0 to 255, as packed_line repeats it for the second byte.
    return bits >= 8 ? value : value >> (8 - bits);
}

int shown(int level, int bits) {
    // Half of the highest level is added so that the division rounds to the nearest value. Level
    // 12 of 4 bits becomes (12 * 255 + 7) / 15 = 204, and the highest level becomes exactly 255.
    int white = (1 << bits) - 1;
    return bits >= 8 ? level : (level * 255 + white / 2) / white;
}

// The colour table: black stays black, lighter levels turn yellow.
rgb colour(int level, const sample_image &image) {
    // The level is spread to 255 first, so tables of all sizes run over the same colours. With a
    // palette 204 becomes 204, 163, 102, three different values, which shows when a reader swaps
    // channels.
    int value = shown(level, image.bits);
    return image.palette ? rgb{value, value * value / 255, value / 2} : rgb{value, value, value};
}

bool in_mark(const sample_image &image, int x, int y) {
    // Both divisions round down: at 61 x 47 the mark covers x from 0 to 29 and y from 0 to 10.
    return x < image.width / 2 && y < image.height / 4;
}

int grey_level(const sample_image &image, int x, int y) {
    // Each quotient stays below 255, so the value is at least 1 before it is quantised. At 61 x 47
    // it falls from 255 at the origin to 255 - (250 + 249) / 2 = 6 in the last corner.
    int value = 255 - (x * 255 / image.width + y * 255 / image.height) / 2;
    return in_mark(image, x, y) ? 0 : quantise(value, image.bits);
}

// Red falls only along x and green only along y, so a turned picture shows as well as swapped
// channels. Neither gets below 96, so black is found in the mark alone. The values are not
// quantised yet; whoever needs fewer bits does that.
rgb full_colour(const sample_image &image, int x, int y) {
    if (in_mark(image, x, y))
        return {0, 0, 0};
    return {255 - x * 160 / image.width, 255 - y * 160 / image.height, 60};
}

// One line, samples packed from the most significant bit. Both bytes of a 16-bit sample are the same, so
// their order does not matter.
bytes packed_line(const sample_image &image, int y) {
    int bits = bits_per_sample(image);
    // Rounded up to whole bytes: 61 pixels of 1 bit take (61 + 7) / 8 = 8 bytes, and the last 3
    // bits stay 0. The zeros at the start matter, as small samples are put in with an or.
    bytes line((static_cast<std::size_t>(image.width) * channels(image) * bits + 7) / 8);
    std::size_t at = 0;
    auto put = [&](int value) {
        // Grey samples of 1, 2 or 4 bits never cross the end of a byte. The third sample of 2 bits
        // starts at bit 4 and is shifted by 8 - 2 - 4 = 2. Samples of 5 bits would not fit this
        // scheme, so bmp_line packs those itself.
        if (bits < 8)
            line[at / 8] |= value << (8 - bits - at % 8);
        else
            std::fill_n(&line[at / 8], bits / 8, static_cast<std::uint8_t>(value));
        at += bits;
    };
    for (int x = 0; x < image.width; ++x) {
        if (is_colour(image)) {
            rgb pixel = full_colour(image, x, y);
            put(pixel.r);
            put(pixel.g);
            put(pixel.b);
        } else {
            // The level that stands for white, from which an inverted image subtracts. It is 255
            // for 16 bits too, because such a sample is a level from 0 to 255 written twice.
            int white = bits < 8 ? (1 << bits) - 1 : 255;
            int level = grey_level(image, x, y);
            put(image.zero_is_white ? white - level : level);
        }
        if (image.alpha)
            put(255);
    }
    return line;
}

void write_or_fail(const std::string &path, std::string_view head, const bytes &data) {
    // The flush brings out errors of the buffered writes while the exception can still report
    // them. Without it a full disk might only show when the file is closed.
    unique_file file(std::fopen(path.c_str(), "we"));
    if (!file || std::fwrite(head.data(), 1, head.size(), file.get()) != head.size()
        || std::fwrite(data.data(), 1, data.size(), file.get()) != data.size()
        || std::fflush(file.get()) != 0)
        fail(path, std::strerror(errno));
}

} // namespace

rgb sample_pixel(const sample_image &image, int x, int y) {
    // Inverted storage plays no part here: the writers also turn the tag or the colour table
    // round, so a reader gets the same page.
    if (!is_colour(image))
        return colour(grey_level(image, x, y), image);
    rgb pixel = full_colour(image, x, y);
    int bits = bits_per_sample(image);
    // Each channel loses its low bits and is spread again, as in a reader. With 15 bits, blue 60
    // becomes level 7 and comes back as (7 * 255 + 15) / 31 = 58; with 24 or 48 bits nothing
    // changes.
    return {shown(quantise(pixel.r, bits), bits), shown(quantise(pixel.g, bits), bits),
            shown(quantise(pixel.b, bits), bits)};
}

// ---- TIFF

namespace {

// One plane of a line of whole bytes.
bytes plane_of(const bytes &line, int plane, int planes, int sample_bytes) {
    // Picks every sample of one channel out of a line in which the channels alternate. For plane 1
    // of three with 2 bytes a sample, it takes bytes 2 and 3, then 8 and 9, and so on.
    bytes result;
    for (std::size_t at = plane * sample_bytes; at < line.size(); at += planes * sample_bytes)
        result.insert(result.end(), &line[at], &line[at] + sample_bytes);
    return result;
}

void set_tags(TIFF *tiff, const sample_image &image) {
    // Only three channels can be stored as YCbCr. The colour mode set further down makes libtiff
    // convert, so the lines can be handed over as RGB in this case too.
    bool jpeg_colour = image.compression == COMPRESSION_JPEG && is_colour(image) && !image.alpha;
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, image.width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, image.height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits_per_sample(image));
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, channels(image));
    // The compression comes before the JPEG colour mode and the predictor, because libtiff knows
    // those tags only once their codec is chosen.
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, image.compression);
    TIFFSetField(tiff, TIFFTAG_FILLORDER, image.fill_order);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG,
                 image.planar_separate ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC,
                 jpeg_colour           ? PHOTOMETRIC_YCBCR
                 : is_colour(image)    ? PHOTOMETRIC_RGB
                 : image.palette       ? PHOTOMETRIC_PALETTE
                 : image.zero_is_white ? PHOTOMETRIC_MINISWHITE
                                       : PHOTOMETRIC_MINISBLACK);
    if (jpeg_colour)
        TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    // 1 means no predictor and is the default. Codecs without one reject the tag, so it is left
    // out then.
    if (image.predictor != 1)
        TIFFSetField(tiff, TIFFTAG_PREDICTOR, image.predictor);
    if (image.alpha) {
        std::uint16_t kind = EXTRASAMPLE_UNASSALPHA;
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &kind);
    }
    if (image.palette) {
        // libtiff takes the length of the three arrays from the bits per sample, which is why that
        // tag is set earlier. The factor 257 spreads 0 to 255 over 16 bits: 255 * 257 = 65535.
        std::vector<std::uint16_t> red(1 << image.bits), green = red, blue = red;
        for (int i = 0; i < 1 << image.bits; ++i) {
            rgb entry = colour(i, image);
            red[i] = entry.r * 257;
            green[i] = entry.g * 257;
            blue[i] = entry.b * 257;
        }
        TIFFSetField(tiff, TIFFTAG_COLORMAP, red.data(), green.data(), blue.data());
    }
    if (image.dpi) {
        // The function takes variable arguments and reads a floating point number here; an int
        // would be misread without the cast.
        TIFFSetField(tiff, TIFFTAG_XRESOLUTION, static_cast<float>(image.dpi));
        TIFFSetField(tiff, TIFFTAG_YRESOLUTION, static_cast<float>(image.dpi));
        TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    }
    if (image.tile) {
        TIFFSetField(tiff, TIFFTAG_TILEWIDTH, image.tile);
        TIFFSetField(tiff, TIFFTAG_TILELENGTH, image.tile);
    } else {
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, image.rows_per_strip ? image.rows_per_strip : image.height);
    }
}

bool write_tiles(TIFF *tiff, const sample_image &image, const std::vector<bytes> &lines, int plane) {
    // Tile sides are multiples of 16, so each tile starts on a whole byte at any depth. With tiles
    // of 16 in 24 bits a tile line has 48 bytes, and the tile at x = 48 starts at byte 144 of the
    // line.
    std::size_t tile_line = TIFFTileRowSize(tiff);
    for (int y = 0; y < image.height; y += image.tile)
        for (int x = 0; x < image.width; x += image.tile) {
            // A new tile is all zeros, and what lies beyond the right or bottom edge stays so.
            // With 61 pixels of 24 bits a line has 183 bytes, so the last tile of 16 gets 39 of
            // its 48.
            bytes tile(TIFFTileSize(tiff));
            std::size_t from = x / image.tile * tile_line;
            for (int i = 0; i < image.tile && y + i < image.height; ++i) {
                const bytes &line = lines[y + i];
                std::copy_n(&line[from], std::min(tile_line, line.size() - from), &tile[i * tile_line]);
            }
            if (TIFFWriteTile(tiff, tile.data(), x, y, 0, plane) < 0)
                return false;
        }
    return true;
}

} // namespace

void write_tiff(const std::string &path, const sample_image &image) {
    if (image.bits == 15)
        fail(path, "no such TIFF");
    // Appending keeps the pages that are there and starts a new directory behind them. The pointer
    // closes the file also when a later step throws.
    std::unique_ptr<TIFF, decltype(&TIFFClose)> tiff(TIFFOpen(path.c_str(), image.append ? "a" : "w"),
                                                     TIFFClose);
    if (!tiff)
        fail(path, "TIFFOpen");
    set_tags(tiff.get(), image);
    // Separate planes are written one after another, each with all its lines, and the lines are
    // drawn anew for each plane.
    int planes = image.planar_separate ? channels(image) : 1;
    for (int plane = 0; plane < planes; ++plane) {
        std::vector<bytes> lines;
        for (int y = 0; y < image.height; ++y) {
            bytes line = packed_line(image, y);
            lines.push_back(planes > 1 ? plane_of(line, plane, planes, bits_per_sample(image) / 8) : line);
        }
        bool ok = true;
        if (image.tile)
            ok = write_tiles(tiff.get(), image, lines, plane);
        else
            for (int y = 0; ok && y < image.height; ++y)
                ok = TIFFWriteScanline(tiff.get(), lines[y].data(), y, plane) == 1;
        if (!ok)
            fail(path, "pixels");
    }
    // Written here and not left to TIFFClose, which has no result and so could not report a
    // failure.
    if (!TIFFWriteDirectory(tiff.get()))
        fail(path, "directory");
}

// ---- JPEG

void write_jpeg(const std::string &path, const sample_image &image) {
    if ((image.bits != 8 && image.bits != 24) || image.alpha || image.palette)
        fail(path, "no such JPEG");
    unique_file file(std::fopen(path.c_str(), "we"));
    if (!file)
        fail(path, std::strerror(errno));
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    jpeg_stdio_dest(&jpeg, file.get());
    jpeg.image_width = image.width;
    jpeg.image_height = image.height;
    jpeg.input_components = channels(image);
    jpeg.in_color_space = is_colour(image) ? JCS_RGB : JCS_GRAYSCALE;
    // The defaults depend on the input colour space, so that is set before. They also overwrite
    // quality, sampling, density and the JFIF flag, so those are set after.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 95, TRUE);
    // The first component is the brightness, by default sampled twice as finely as the two for
    // colour. With 1 all have full resolution, and colours do not bleed over the edge of the mark.
    jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;
    if (image.dpi) {
        jpeg.density_unit = 1;
        jpeg.X_density = jpeg.Y_density = image.dpi;
    }
    jpeg.write_JFIF_header = image.jfif;
    jpeg_start_compress(&jpeg, TRUE);
    if (!image.jfif) {
        // An empty directory, least significant byte first.
        static const std::uint8_t exif[] = {'E', 'x', 'i', 'f', 0, 0, 'I', 'I', 42, 0,
                                            8,   0,   0,   0,   0, 0, 0,   0,   0,  0};
        // Extra markers have to come after the start and before the first line. The density is
        // stored in the JFIF header, so without that header the file has no resolution.
        jpeg_write_marker(&jpeg, JPEG_APP0 + 1, exif, sizeof exif);
    }
    for (int y = 0; y < image.height; ++y) {
        bytes line = packed_line(image, y);
        JSAMPROW row = line.data();
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
}

// ---- PNG

void write_png(const std::string &path, const sample_image &image) {
    // PNG has alpha only for grey and colour of 8 or 16 bits a sample, and no samples of 5 bits.
    if (image.bits == 15 || (image.alpha && (image.palette || image.bits < 8)))
        fail(path, "no such PNG");
    unique_file file(std::fopen(path.c_str(), "we"));
    if (!file)
        fail(path, std::strerror(errno));
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file.get());
    int kind = (is_colour(image) ? PNG_COLOR_MASK_COLOR : 0) | (image.alpha ? PNG_COLOR_MASK_ALPHA : 0);
    png_set_IHDR(png, info, image.width, image.height, bits_per_sample(image),
                 image.palette ? PNG_COLOR_TYPE_PALETTE : kind,
                 image.interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    if (image.palette) {
        std::vector<png_color> table;
        for (int i = 0; i < 1 << image.bits; ++i) {
            rgb entry = colour(i, image);
            table.push_back({static_cast<png_byte>(entry.r), static_cast<png_byte>(entry.g),
                             static_cast<png_byte>(entry.b)});
        }
        png_set_PLTE(png, info, table.data(), static_cast<int>(table.size()));
    }
    // The chunk counts pixels per metre: 300 * 10000 / 254 = 11811, rounded down.
    if (image.dpi)
        png_set_pHYs(png, info, image.dpi * 10000 / 254, image.dpi * 10000 / 254, PNG_RESOLUTION_METER);
    // Palette and resolution have to be set by now, since this writes the chunks that go before
    // the pixels.
    png_write_info(png, info);
    std::vector<bytes> lines;
    std::vector<png_bytep> rows;
    for (int y = 0; y < image.height; ++y)
        rows.push_back(lines.emplace_back(packed_line(image, y)).data());
    png_write_image(png, rows.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
}

// ---- PNM

void write_pnm(const std::string &path, const sample_image &image) {
    if ((image.bits != 1 && image.bits != 8 && image.bits != 24) || image.alpha || image.palette)
        fail(path, "no such PNM");
    // Text formats are P1 to P3 and the binary ones P4 to P6: 24 bits in binary is 3 + 3 = 6. A
    // bitmap has no line for the highest value.
    int magic = (image.bits == 1 ? 1 : image.bits == 8 ? 2 : 3) + (image.plain ? 0 : 3);
    std::string head = "P" + std::to_string(magic) + "\n" + std::to_string(image.width) + " "
                       + std::to_string(image.height) + "\n" + (image.bits == 1 ? "" : "255\n");
    // A copy, so that the caller's choice of zero_is_white does not count: 1 is black in a bitmap,
    // and the greater depths have no inverted form.
    sample_image stored = image;
    stored.zero_is_white = image.bits == 1; // always so in a bitmap
    bytes pixels;
    for (int y = 0; y < image.height; ++y) {
        bytes line = packed_line(stored, y);
        if (!image.plain) {
            pixels.insert(pixels.end(), line.begin(), line.end());
            continue;
        }
        std::string text;
        // Sample 10 of a bitmap is in byte 1, shifted down by 7 - 2 = 5. A break after 16 samples
        // keeps the lines to 64 characters at most.
        for (int i = 0; i < image.width * channels(image); ++i)
            text += std::to_string(image.bits == 1 ? line[i / 8] >> (7 - i % 8) & 1 : line[i])
                    + (i % 16 == 15 ? "\n" : " ");
        text += "\n";
        pixels.insert(pixels.end(), text.begin(), text.end());
    }
    write_or_fail(path, head, pixels);
}

// ---- BMP

namespace {

void put_little_endian(bytes &out, std::uint32_t value, int size) {
    for (int i = 0; i < size; ++i)
        out.push_back(static_cast<std::uint8_t>(value >> 8 * i));
}

bytes bmp_line(const sample_image &image, int y) {
    bytes line;
    if (!is_colour(image)) {
        line = packed_line(image, y);
    } else {
        // The lowest byte goes first, so the bytes come out as blue, green, red. With 15 bits each
        // channel keeps its upper 5, red on top; with a size of 3 the alpha byte is dropped.
        for (int x = 0; x < image.width; ++x) {
            rgb pixel = full_colour(image, x, y);
            if (image.bits == 15)
                put_little_endian(line, pixel.r >> 3 << 10 | pixel.g >> 3 << 5 | pixel.b >> 3, 2);
            else
                put_little_endian(line, 255u << 24 | pixel.r << 16 | pixel.g << 8 | pixel.b,
                                  image.alpha ? 4 : 3);
        }
    }
    // Lines of a BMP fill up to a multiple of 4 bytes: 61 pixels of 24 bits take 183 and become
    // 184.
    line.resize((line.size() + 3) / 4 * 4);
    return line;
}

bytes run_lengths(const bytes &line, std::size_t width) {
    bytes out;
    // Each run becomes its length and its value. The length has to fit a byte, so 300 equal pixels
    // become 255 and 45, and it is never 0, which would begin a command. Going by the width leaves
    // the padding out.
    for (std::size_t from = 0, to; from < width; from = to) {
        for (to = from + 1; to < width && line[to] == line[from] && to - from < 255; ++to) {
        }
        out.push_back(static_cast<std::uint8_t>(to - from));
        out.push_back(line[from]);
    }
    out.insert(out.end(), {0, 0}); // end of line
    return out;
}

} // namespace

void write_bmp(const std::string &path, const sample_image &image) {
    bool table = !is_colour(image);
    if (image.bits == 2 || image.bits == 16 || image.bits == 48 || (image.alpha && image.bits != 24)
        || (image.rle && image.bits != 8))
        fail(path, "no such BMP");
    bytes pixels;
    for (int i = 0; i < image.height; ++i) {
        // A BMP starts with its bottom line, unless the height in its header is negative.
        bytes line = bmp_line(image, image.top_down ? i : image.height - 1 - i);
        if (image.rle)
            line = run_lengths(line, image.width);
        pixels.insert(pixels.end(), line.begin(), line.end());
    }
    if (image.rle)
        pixels.insert(pixels.end(), {0, 1}); // end of image

    // The two headers take 14 + 40 bytes and each table entry takes 4: with 8 bits the pixels
    // start at 54 + 1024 = 1078.
    std::uint32_t offset = 54 + (table ? 4u << image.bits : 0);
    std::uint32_t per_metre = image.dpi * 10000 / 254;
    bytes head = {'B', 'M'};
    put_little_endian(head, offset + static_cast<std::uint32_t>(pixels.size()), 4);
    put_little_endian(head, 0, 4);
    put_little_endian(head, offset, 4);
    put_little_endian(head, 40, 4);
    put_little_endian(head, image.width, 4);
    put_little_endian(head, image.top_down ? -image.height : image.height, 4);
    put_little_endian(head, 1, 2);
    put_little_endian(head, image.bits == 15 ? 16 : image.alpha ? 32 : image.bits, 2);
    put_little_endian(head, image.rle ? 1 : 0, 4);
    put_little_endian(head, static_cast<std::uint32_t>(pixels.size()), 4);
    put_little_endian(head, per_metre, 4);
    put_little_endian(head, per_metre, 4);
    put_little_endian(head, 0, 4); // a whole colour table
    put_little_endian(head, 0, 4);
    for (int i = 0; table && i < 1 << image.bits; ++i) {
        // The table is turned round together with the pixels, so the two cancel out: with 8 bits
        // level 200 is stored as 55, and entry 55 holds the colour of 255 - 55 = 200.
        rgb entry = colour(image.zero_is_white ? (1 << image.bits) - 1 - i : i, image);
        put_little_endian(head, entry.r << 16 | entry.g << 8 | entry.b, 4);
    }
    write_or_fail(path, {reinterpret_cast<char *>(head.data()), head.size()}, pixels);
}

} // namespace ktl::test
