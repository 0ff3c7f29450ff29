/*
 * Converts BMP files into one TIFF file, with a directory for each input in the order given. The
 * header of an input is read into a bmp_t first, and the TIFF tags are set from it before a row is
 * written. Plain pixels are then fetched row by row from computed places in the file, while
 * run-length data is decoded as a whole in memory. Both ways hand rows to the TIFF library from
 * the top down, although BMP files usually store the bottom row first. The first input that fails
 * ends the run.
 */
#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "image/tvk_img.h"
#include "image/tvk_img_check.h"
#include "tools/command_line.h"
#include "tools/tiff/to_tiff.h"
#include "tools/tiff/to_tiff_options.h"

#include <algorithm>
#include <array>
#include <bit>
#include <climits>
#include <fcntl.h>
#include <new>
#include <sys/stat.h>

namespace {

enum : std::uint32_t { BI_RGB = 0, BI_RLE8 = 1, BI_RLE4 = 2, BI_BITFIELDS = 3 };

int usage() {
    std::fprintf(stderr, R"(bmp2tiff --- convert Windows BMP files to TIFF
usage: bmp2tiff [options] input.bmp [input2.bmp ...] output.tif
where options are:
 -r #            rows in a strip
 -X file         XMP packet
 -o file         output file
 -c jpeg[:opts]  compress with JPEG: a quality, r to keep RGB
 -c lzw[:#]      compress with LZW and a predictor
 -c zip[:#]      compress with Deflate and a predictor
 -c packbits     compress with PackBits (the default)
 -c none         write without compression
 -h              this text
)");
    return 255;
}

// One is made for each input, so the defaults stand for what a short header leaves out. The length
// is kept without its sign, which lives on in top_down.
struct bmp_t {
    ktl::unique_fd fd;
    std::uint64_t file_size = 0;
    std::uint32_t data_offset = 0;
    std::uint32_t width = 0;
    std::uint32_t length = 0;
    bool top_down = false;
    std::uint16_t bits = 0;
    std::uint32_t compression = BI_RGB;
    std::int32_t dots_per_metre_x = 0;
    std::int32_t dots_per_metre_y = 0;
    std::vector<std::uint16_t> color_map;    // 256 red, green and blue values each
    std::array<std::uint32_t, 3> masks = {}; // red, green and blue of 16 and 32 bits
};

template <typename... Number>
bool fail(const std::string &infile, const char *why, Number... numbers) {
    TIFFError(infile.c_str(), why, numbers...);
    return false;
}

std::uint32_t little_endian(const std::uint8_t *bytes, int count) {
    std::uint32_t value = 0;
    // Goes from the last byte to the first, whatever the byte order of the machine: 34 12 gives
    // 0x12 and then 0x1234.
    while (count-- > 0)
        value = value << 8 | bytes[count];
    return value;
}

// Read at the start of a BMP file: the information header begins at byte 14 with its own size.
bool read_header(const std::string &infile, bmp_t &bmp) {
    // The 66 bytes reach just to the end of the third colour mask, at 62 + 4. At least 26 must be
    // there, enough for the shortest header; what a small file lacks beyond that reads as 0.
    std::array<std::uint8_t, 14 + 52> bytes = {};
    struct stat st {};
    if (ktl::read_all(bmp.fd.get(), bytes.data(), bytes.size()) < 14 + 12 || bytes[0] != 'B'
        || bytes[1] != 'M' || ::fstat(bmp.fd.get(), &st) != 0)
        return fail(infile, "File is not BMP");
    bmp.file_size = st.st_size;
    auto at = [&](std::size_t place, int count) { return little_endian(&bytes[place], count); };
    bmp.data_offset = at(10, 4);
    std::uint32_t header_size = at(14, 4), colors = 0;
    // The oldest header has sizes of 16 bits without a sign, so such an image is stored from the
    // bottom up.
    if (header_size == 12) {
        bmp.width = at(18, 2);
        bmp.length = at(20, 2);
        bmp.bits = at(24, 2);
    } else {
        auto height = static_cast<std::int32_t>(at(22, 4));
        bmp.width = at(18, 4);
        // Negated as an unsigned number, because the lowest 32-bit value has no positive
        // counterpart. It becomes 2^31 and is refused below as larger than INT_MAX, while -480
        // gives 480 rows from the top down.
        bmp.length = height < 0 ? -static_cast<std::uint32_t>(height) : height;
        bmp.top_down = height < 0;
        bmp.bits = at(28, 2);
        if (header_size != 16) { // the short form ends here
            bmp.compression = at(30, 4);
            bmp.dots_per_metre_x = at(38, 4);
            bmp.dots_per_metre_y = at(42, 4);
            colors = at(46, 4);
        }
    }
    static constexpr int known[] = {1, 4, 8, 16, 24, 32};
    if (std::find(std::begin(known), std::end(known), bmp.bits) == std::end(known))
        return fail(infile, "Cannot process BMP file with bit count %d", bmp.bits);
    if (bmp.width == 0 || bmp.length == 0 || bmp.width > INT_MAX || bmp.length > INT_MAX)
        return fail(infile, "Wrong image parameters; can't allocate space for scanline buffer");
    bool bit_fields = bmp.compression == BI_BITFIELDS && (bmp.bits == 16 || bmp.bits == 32);
    // Masks come from the file just for BI_BITFIELDS. Otherwise 16 bits hold five each for red,
    // green and blue with the top bit unused, and 32 bits hold eight each with the top byte
    // unused.
    if (bit_fields)
        bmp.masks = {at(54, 4), at(58, 4), at(62, 4)};
    else if (bmp.bits == 16)
        bmp.masks = {0x7c00, 0x3e0, 0x1f};
    else
        bmp.masks = {0xff0000, 0xff00, 0xff};
    // Run-length coding has to match the bit count. Since a mismatch is refused here, convert()
    // can tell from the compression alone which way to go.
    bool rle = (bmp.compression == BI_RLE8 && bmp.bits == 8) || (bmp.compression == BI_RLE4 && bmp.bits == 4);
    if (bmp.compression != BI_RGB && !bit_fields && !rle)
        return fail(infile, "Cannot process BMP file with compression %u and bit count %d", bmp.compression,
                    bmp.bits);
    if (bmp.bits <= 8) {
        std::size_t entry = header_size == 12 ? 3 : 4;
        // A count of 0 stands for the full table, 16 colours at 4 bits. A larger count is cut to
        // the same size, which keeps the index below 256 and inside its third of color_map.
        if (colors == 0 || colors > 1u << bmp.bits)
            colors = 1u << bmp.bits;
        std::vector<std::uint8_t> table(colors * entry);
        if (ktl::read_all_at(bmp.fd.get(), table.data(), table.size(), 14 + off_t{header_size})
            != static_cast<ssize_t>(table.size()))
            return fail(infile, "Can't read the color table");
        bmp.color_map.resize(3 * 256);
        // The file stores blue, green, red, so 2 - c turns the order round. The factor 257
        // stretches a byte to the 16 bits of a TIFF colour map: 255 becomes 65535. Entries that
        // the file does not define stay 0.
        for (std::size_t i = 0; i < colors; i++)
            for (std::size_t c = 0; c < 3; c++)
                bmp.color_map[c * 256 + i] = table[i * entry + 2 - c] * 257;
    }
    return true;
}

// Runs and literal pixels, decoded to one byte each from the top row down. Whatever lies outside the image is
// dropped. Null, with a message, when there is no memory or the data ends too early.
std::unique_ptr<std::uint8_t[]> decode_rle(const std::string &infile, const bmp_t &bmp,
                                           const std::vector<std::uint8_t> &data) {
    std::uint64_t width = bmp.width, x = 0, line = 0; // lines count from the bottom
    std::unique_ptr<std::uint8_t[]> image;
    // The image starts out as zeros, so pixels that the data skips get colour 0. The product is
    // formed in 64 bits and checked before memory is requested.
    if (width * bmp.length <= UINT32_MAX) // what a BMP file can hold
        image.reset(new (std::nothrow) std::uint8_t[width * bmp.length]());
    if (!image)
        fail(infile, "Can't allocate space for uncompressed scanline buffer");
    bool ended = false;
    bool nibbles = bmp.compression == BI_RLE4;
    auto put = [&](int value) {
        if (x < width && line < bmp.length)
            image[(bmp.length - 1 - line) * width + x] = value;
        // Advances for dropped pixels too, so a run that is too long does not spill into the next
        // row.
        x++;
    };
    // The upper half of a byte comes first: a run of 3 with the value 0x5A gives 5, 10, 5.
    auto half = [](int byte, int pixel) { return pixel % 2 ? byte & 15 : byte >> 4; };
    // Codes come in pairs, so a single byte at the end is not looked at.
    for (std::size_t i = 0; image && i + 1 < data.size() && line < bmp.length;) {
        int count = data[i], value = data[i + 1];
        i += 2;
        // A count above 0 is a run: 03 07 gives three pixels of 7. After a 0 the second byte is a
        // command (end of line, end of image, move) or, from 3 up, a number of literal pixels.
        if (count > 0) {
            for (int pixel = 0; pixel < count; pixel++)
                put(nibbles ? half(value, pixel) : value);
        } else if (value == 0) {
            x = 0;
            line++;
        } else if (value == 1) {
            ended = true;
            break;
        } else if (value == 2) {
            // The next two bytes move the position right and up. If they are missing, the step
            // below still takes the index past the end and the loop stops.
            if (i + 1 < data.size()) {
                x += data[i];
                line += data[i + 1];
            }
            i += 2;
        } else {
            // Five literal pixels of 4 bits take 3 bytes. At this point i is at most data.size(),
            // so the subtraction below cannot wrap.
            std::size_t bytes = nibbles ? (value + 1) / 2 : value;
            if (bytes > data.size() - i)
                break;
            for (int pixel = 0; pixel < value; pixel++)
                put(nibbles ? half(data[i + pixel / 2], pixel) : data[i + pixel]);
            // Literals are padded to an even number of bytes, so 3 bytes are stored as 4.
            i += (bytes + 1) / 2 * 2;
        }
    }
    // Data without the end code is accepted when the last row is full or already passed.
    ended = ended || line >= bmp.length || (line == bmp.length - 1 && x >= width);
    if (image && !ended) {
        fail(infile, "scanline %u: Read error", static_cast<std::uint32_t>(bmp.length - 1 - line));
        image.reset();
    }
    return image;
}

// Pixels of 16 or 32 bits as red, green and blue bytes.
void unpack_pixels(const bmp_t &bmp, const std::uint8_t *row, std::uint8_t *rgb) {
    int bytes = bmp.bits / 8;
    for (std::uint32_t x = 0; x < bmp.width; x++, row += bytes)
        for (std::uint32_t mask : bmp.masks) {
            // Scales a field to 0..255 with rounding. Mask 0x7c00 has a largest value of 31, so 16
            // becomes (4080 + 15) / 31 = 132. An empty mask gives 0, and its largest value of 1
            // avoids a division by zero. A field of 32 bits times 255 needs the 64-bit type.
            std::uint64_t largest = mask ? mask >> std::countr_zero(mask) : 1;
            std::uint64_t value = mask ? (little_endian(row, bytes) & mask) >> std::countr_zero(mask) : 0;
            *rgb++ = (value * 255 + largest / 2) / largest;
        }
}

bool write_plain_rows(const std::string &infile, bmp_t &bmp, TIFF *out) {
    // Rows in the file are padded to four bytes: 5 pixels of 24 bits are 15 bytes and take 16.
    std::uint64_t size = (std::uint64_t{bmp.width} * bmp.bits + 31) / 32 * 4;
    // Checked before the buffers get their size from it: a row longer than the whole file cannot
    // be read anyway.
    if (size > bmp.file_size)
        return fail(infile, "scanline 0: Read error");
    // The buffer has to hold a row of the file and also the scanline that the TIFF library reads
    // from it. Pixels of 16 bits grow from two bytes to three, for which twice the size is enough.
    std::vector<std::uint8_t> row(std::max<std::size_t>(size, TIFFScanlineSize(out)));
    std::vector<std::uint8_t> rgb(row.size() * 2);
    for (std::uint32_t y = 0; y < bmp.length; y++) {
        std::uint64_t line = bmp.top_down ? y : bmp.length - 1 - y;
        if (ktl::read_all_at(bmp.fd.get(), row.data(), size,
                             static_cast<off_t>(bmp.data_offset + line * size))
            != static_cast<ssize_t>(size))
            return fail(infile, "scanline %u: Read error", y);
        bool packed = bmp.bits == 16 || bmp.bits == 32;
        // 24 bits are swapped in place. Up to 8 bits the row goes out unchanged, as indexes into
        // the colour map that convert() has set.
        if (bmp.bits == 24)
            tvk_img_bgr_to_rgb(row.data(), bmp.width);
        else if (packed)
            unpack_pixels(bmp, row.data(), rgb.data());
        if (TIFFWriteScanline(out, packed ? rgb.data() : row.data(), y) < 0)
            return fail(infile, "scanline %u: Write error", y);
    }
    return true;
}

bool write_rle_rows(const std::string &infile, bmp_t &bmp, TIFF *out) {
    // A data offset at or behind the end of the file gives 0, which is then reported as a read
    // error.
    std::uint64_t size = bmp.file_size > bmp.data_offset ? bmp.file_size - bmp.data_offset : 0;
    std::vector<std::uint8_t> data(size);
    if (size == 0
        || ktl::read_all_at(bmp.fd.get(), data.data(), size, bmp.data_offset) != static_cast<ssize_t>(size))
        return fail(infile, "scanline 0: Read error");
    auto image = decode_rle(infile, bmp, data);
    if (!image)
        return false;
    for (std::uint32_t y = 0; y < bmp.length; y++)
        if (TIFFWriteScanline(out, &image[std::uint64_t{y} * bmp.width], y) < 0)
            return fail(infile, "scanline %u: Write error.\n", y);
    return true;
}

// The colour profile that the longest of the headers places behind itself; empty for most files.
std::string read_profile(const bmp_t &bmp) {
    constexpr std::uint32_t start = 14, longest = 124, embedded = 0x4d424544;
    std::array<std::uint8_t, longest> header = {};
    auto at = [&](std::size_t place) { return little_endian(&header[place], 4); };
    if (ktl::read_all_at(bmp.fd.get(), header.data(), longest, start) != longest || at(0) != longest
        || at(56) != embedded)
        return "";
    // The stored place counts from the start of the header, so the 14 bytes ahead of it are added;
    // 64 bits keep the sum from wrapping.
    const std::uint64_t place = std::uint64_t{start} + at(112), size = at(116);
    // A profile that would reach past the end of the file gets size 0, so no memory is taken for
    // it and the result is empty.
    std::string profile(place + size <= bmp.file_size ? size : 0, '\0');
    return ktl::read_all_at(bmp.fd.get(), profile.data(), profile.size(), place) == ssize_t(profile.size())
               ? profile
               : "";
}

bool convert(const std::string &infile, const to_tiff_t &options, TIFF *out) {
    bmp_t bmp;
    bmp.fd.reset(tvk_open(infile, O_RDONLY));
    if (!bmp.fd) {
        fail(infile, "Cannot open input file");
        print_open_error(infile);
        return false;
    }
    if (!read_header(infile, bmp))
        return false;
    bool rle = bmp.compression == BI_RLE8 || bmp.compression == BI_RLE4;
    bool colour = bmp.bits > 8;
    to_tiff_format_t format{.width = bmp.width,
                            .length = bmp.length,
                            .spp = static_cast<std::uint16_t>(colour ? 3 : 1),
                            .bits = static_cast<std::uint16_t>(colour || rle ? 8 : bmp.bits),
                            .photometric = PHOTOMETRIC_PALETTE};
    if (colour)
        format.photometric = PHOTOMETRIC_RGB;
    if (!set_to_tiff_fields(out, options, format))
        return false;
    if (!colour)
        TIFFSetField(out, TIFFTAG_COLORMAP, &bmp.color_map[0], &bmp.color_map[256], &bmp.color_map[512]);
    // Converts dots per metre to dots per inch, a factor of 0.0254, with rounding: 11811 gives
    // (2999994 + 5000) / 10000 = 300.
    auto dpi = [](std::int32_t per_metre) { return (per_metre * 254LL + 5000) / 10000; };
    set_to_tiff_resolution(out, dpi(bmp.dots_per_metre_x), dpi(bmp.dots_per_metre_y));
    set_to_tiff_profile(out, read_profile(bmp));
    // The directory is closed only after its rows succeeded, which also makes room for the next
    // input.
    return (rle ? write_rle_rows : write_plain_rows)(infile, bmp, out) && TIFFWriteDirectory(out);
}

} // namespace

int main_bmp2tiff(int argc, char **argv) {
    to_tiff_t options{.compression = {.scheme = COMPRESSION_PACKBITS}};
    for (const auto &[letter, value] : ktl::scan_short_options(argc, argv, "c:r:o:X:h", options.files)) {
        // The two fax schemes are turned away even when the shared option parser accepts them:
        // they code black and white pixels, and the output here is palette or RGB.
        if (set_to_tiff_option(options, letter, value) && options.compression.scheme != COMPRESSION_CCITTFAX3
            && options.compression.scheme != COMPRESSION_CCITTFAX4)
            continue;
        if (letter == 'c')
            std::fprintf(stderr, "bmp2tiff: ERROR(%d)\n", value.starts_with("jpeg") ? -3 : -1);
        return usage();
    }
    if (options.files.size() < (options.outfile.empty() ? 2 : 1)) {
        std::fprintf(stderr, "bmp2tiff: ERROR(-2) %d:%d\n", argc,
                     argc - static_cast<int>(options.files.size()));
        return usage();
    }
    // Without "-o" the last name is the output; it has to leave the list, or it would be converted
    // as an input too.
    if (options.outfile.empty()) {
        options.outfile = options.files.back();
        options.files.pop_back();
    }
    tiff_ptr out(tvk_TIFFOpen(options.outfile, "w"));
    if (!out) {
        TIFFError(options.files[0].c_str(), "Cannot open file %s for output", options.outfile.c_str());
        return -1;
    }
    for (const std::string &infile : options.files)
        if (!convert(infile, options, out.get()))
            return -1;
    return 0;
}
