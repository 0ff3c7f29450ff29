/*
 * Reads and writes single lines and headers of a BMP file through one open stream. Opening loads
 * the headers and colours, brings the old short header into the common form and makes the height
 * positive, while heightorg keeps the stored sign. The line functions turn a line counted from the
 * top into a file offset with heightorg, linesize and bfOffBits, so these have to be right before
 * the first line is read or written.
 */
#include "image/tvk_bmp.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <string>
#include <sys/stat.h>

// The records are read and written as raw bytes, so their sizes and the byte order have to be
// those of the file format.
static_assert(sizeof(tvk_bmp_file_header_t) == 14 && sizeof(tvk_bmp_info_header_t) == 40
              && sizeof(tvk_bmp_rgb_quad_t) == 4 && std::endian::native == std::endian::little);

namespace {

constexpr std::uint16_t bmp_magic = 0x4D42; // "BM"
constexpr std::uint32_t max_colours = 256;
// The oldest info header: sizes of 16 bits, no compression, and colours of three bytes.
constexpr std::uint32_t core_header_size = 12;

// What a short file does not hold stays zero.
void load(std::FILE *file, off_t offset, void *data, std::size_t size) {
    if (fseeko(file, offset, SEEK_SET) == 0) [[maybe_unused]]
        std::size_t read = std::fread(data, 1, size, file);
}

off_t colour_table_offset(const tvk_bmp_file_t &bmp) {
    // The colours follow an info header of any length: at 14 + 40 = 54 for the usual one, at 14 +
    // 12 = 26 for the oldest.
    return static_cast<off_t>(sizeof bmp.bmfh) + bmp.bmih.biSize;
}

std::uint32_t colours_of_depth(int bits) {
    return bits == 1 ? 2 : bits == 4 ? 16 : max_colours;
}

// Always 256 entries, so that no 8-bit pixel points outside.
void load_colour_table(tvk_bmp_file_t &bmp) {
    auto &info = bmp.bmih;
    int bits = info.biBitCount;
    // A count of 0 stands for all colours of the depth, but only if biClrImportant is 0 too;
    // otherwise greys are made up below.
    bool full_table = info.biClrImportant == 0 && (bits == 1 || bits == 4 || bits == 8);
    if (info.biClrUsed || full_table) {
        // The limit keeps the loop inside the 256 entries, whatever count the file claims.
        info.biClrUsed = info.biClrUsed ? std::min(info.biClrUsed, max_colours) : colours_of_depth(bits);
        bmp.coltab.resize(max_colours);
        // Entries of three bytes leave rgbReserved at zero.
        const std::size_t entry_size = info.biSize == core_header_size ? 3 : sizeof(tvk_bmp_rgb_quad_t);
        for (std::uint32_t i = 0; i < info.biClrUsed; ++i)
            load(bmp.fp, colour_table_offset(bmp) + i * entry_size, &bmp.coltab[i], entry_size);
    } else if (bits <= 8) {
        info.biClrUsed = colours_of_depth(bits);
        bmp.coltab.resize(max_colours);
        // One bit gives 0 and 255, four bits give 0, 16 and so on up to 240, and eight bits give
        // each index itself.
        int step = bits == 1 ? 255 : bits == 4 ? 16 : 1;
        for (std::uint32_t i = 0; i < info.biClrUsed; ++i) {
            auto grey = static_cast<std::uint8_t>(i * step);
            bmp.coltab[i] = {grey, grey, grey, 0};
        }
    }
}

void load_headers(tvk_bmp_file_t &bmp) {
    load(bmp.fp, 0, &bmp.bmfh, sizeof bmp.bmfh);
    load(bmp.fp, sizeof bmp.bmfh, &bmp.bmih, sizeof bmp.bmih);
    // The load above took this header for the long one and read colours or pixels into its fields,
    // so the whole record is replaced. The four values begin after biSize, at byte 18.
    if (bmp.bmih.biSize == core_header_size) {
        std::uint16_t fields[4] = {};
        load(bmp.fp, sizeof bmp.bmfh + sizeof bmp.bmih.biSize, fields, sizeof fields);
        bmp.bmih = {.biSize = core_header_size,
                    .biWidth = fields[0],
                    .biHeight = fields[1],
                    .biPlanes = fields[2],
                    .biBitCount = fields[3]};
    }
    // Needs biSize and the depth in their final form, so it comes after the conversion of the
    // short header.
    load_colour_table(bmp);
    bmp.heightorg = bmp.bmih.biHeight;
    // The smallest 32-bit number has no positive counterpart, so -2147483648 becomes 2147483647.
    if (bmp.heightorg < 0)
        bmp.bmih.biHeight = -std::max(bmp.heightorg, -INT_MAX);
    bmp.linesize = tvk_bmp_calc_line_size(bmp.bmih.biWidth, bmp.bmih.biBitCount);
    // Nobody should make room for a line that cannot be there.
    struct stat st;
    // With a line size of 0, tvk_bmp_read_line fails for each line.
    if (fstat(fileno(bmp.fp), &st) == 0 && bmp.linesize > st.st_size)
        bmp.linesize = 0;
}

std::int64_t stored_line(const tvk_bmp_file_t &bmp, int line) {
    return bmp.heightorg < 0 ? line : std::int64_t{bmp.bmih.biHeight} - 1 - line;
}

off_t line_offset(const tvk_bmp_file_t &bmp, int line) {
    return bmp.bmfh.bfOffBits + stored_line(bmp, line) * bmp.linesize;
}

} // namespace

tvk_bmp_file_t::~tvk_bmp_file_t() {
    // There is no stream when opening failed.
    if (!fp)
        return;
    LogPrint(1, "tvk_bmp_close_file %p\n", static_cast<void *>(fp));
    std::fclose(fp);
}

std::unique_ptr<tvk_bmp_file_t> tvk_bmp_open_file(cstr path, int mode) {
    LogPrint(1, "tvk_bmp_open_file: entry\n");
    auto bmp = std::make_unique<tvk_bmp_file_t>();
    // In append mode, stdio puts whatever is written at the end of the file, regardless of any
    // seek before it. Hence the caller has to keep to the file's order.
    bmp->fp = tvk_fopen(path, mode == BMP_READ_WRITE ? "rb+" : mode == BMP_APPEND ? "a+b" : "rb");
    if (!bmp->fp) {
        LogPrint(1, "tvk_bmp_open_file: unable to open(%d) >%s<\n", errno, path.c_str());
        return nullptr;
    }
    if (mode != BMP_APPEND)
        load_headers(*bmp);
    // Only plain reading insists on the magic number. With BMP_READ_WRITE a file without it is
    // accepted, and what its headers lack stays zero. Returning null here also closes the stream.
    if (mode == BMP_READ && bmp->bmfh.bfType != bmp_magic) {
        LogPrint(1, "tvk_bmp_open_file: ERROR: No  bmp file\n");
        return nullptr;
    }
    return bmp;
}

int tvk_bmp_read_line(tvk_bmp_file_t &bmp, void *buffer, int line) {
    off_t offset = line_offset(bmp, line);
    auto size = static_cast<std::size_t>(bmp.linesize);
    std::size_t read = fseeko(bmp.fp, offset, SEEK_SET) == 0 ? std::fread(buffer, 1, size, bmp.fp) : 0;
    // An empty line counts as a failure, or a file whose line size was set to 0 would seem
    // readable.
    if (size > 0 && read == size)
        return 1;
    LogPrint(1, "Error: tvk_bmp_read_line l=%d seek=%d line=%d linesize=%ld\n", static_cast<int>(read),
             static_cast<int>(offset), static_cast<int>(stored_line(bmp, line)), static_cast<long>(size));
    return 0;
}

int tvk_bmp_write_line(tvk_bmp_file_t &bmp, const void *buffer, int line) {
    auto size = static_cast<std::size_t>(bmp.linesize);
    // Flushing each line brings a write error, such as a full disk, to light in this call and not
    // in a later one.
    if (fseeko(bmp.fp, line_offset(bmp, line), SEEK_SET) == 0 && std::fwrite(buffer, 1, size, bmp.fp) == size
        && std::fflush(bmp.fp) == 0)
        return 1;
    LogPrint(1, "tvk_bmp_write_line: Error: %d:%d:%d\n", static_cast<int>(size), 1,
             static_cast<int>(stored_line(bmp, line)));
    return 0;
}

int tvk_bmp_write_header(tvk_bmp_file_t &bmp) {
    if (bmp.bmih.biSize == core_header_size)
        return 0; // the longer header would reach into the colours or the pixels
    // A copy, so that the stored sign of the height can be put back while bmp keeps its positive
    // one.
    tvk_bmp_info_header_t info = bmp.bmih;
    if (bmp.heightorg < 0)
        info.biHeight = -info.biHeight;
    off_t table = colour_table_offset(bmp);
    // Never more than coltab holds. The space before the pixels limits it further: a table at 54
    // and pixels at 70 leave room for (70 - 54) / 4 = 4 colours. An offset of 0 sets no such
    // limit.
    std::size_t colours = std::min<std::size_t>(info.biClrUsed, bmp.coltab.size());
    // Pixels may begin before a whole table ends.
    if (off_t pixels = bmp.bmfh.bfOffBits; pixels)
        colours =
            std::min<std::size_t>(colours, std::max<off_t>(pixels - table, 0) / sizeof(tvk_bmp_rgb_quad_t));

    bool headers = fseeko(bmp.fp, 0, SEEK_SET) == 0 && std::fwrite(&bmp.bmfh, sizeof bmp.bmfh, 1, bmp.fp) == 1
                   && std::fwrite(&info, sizeof info, 1, bmp.fp) == 1;
    // The table gets a seek of its own because the info header may be longer than the 40 bytes
    // written here. With a biSize of 124 it begins at 138, and the bytes from 54 on are skipped.
    bool colour_table =
        colours == 0
        || (fseeko(bmp.fp, table, SEEK_SET) == 0
            && std::fwrite(bmp.coltab.data(), sizeof(tvk_bmp_rgb_quad_t), colours, bmp.fp) == colours);
    return headers && colour_table && std::fflush(bmp.fp) == 0;
}

void tvk_bmp_print_header(const tvk_bmp_file_t &bmp, std::FILE *stream) {
    static const std::string ruler(33, '-');
    // The fields differ in width and sign; as long they all fit the one format.
    auto line = [&](const char *what, auto value) {
        std::fprintf(stream, "TVK_BMP: %s: %ld\n", what, static_cast<long>(value));
    };
    const auto &file = bmp.bmfh;
    const auto &info = bmp.bmih;
    std::fprintf(stream, "TVK_BMP:\n\nTVK_BMP: File header\nTVK_BMP: %s\n", ruler.c_str());
    std::fprintf(stream, "TVK_BMP: bfType          Magic number     : %04x\n", file.bfType);
    line("bfOffBits       Image offset     ", file.bfOffBits);
    line("bfSize          File size        ", file.bfSize);
    std::fprintf(stream, "TVK_BMP:\nTVK_BMP: Info header\nTVK_BMP: %s\n", ruler.c_str());
    line("biSize          Struct size      ", info.biSize);
    line("biWidth         Image width      ", info.biWidth);
    line("biHeight        Image height     ", info.biHeight);
    line("                Image height(Org)", bmp.heightorg);
    line("biPlanes        Planes           ", info.biPlanes);
    line("biBitCount      Bits per pixel   ", info.biBitCount);
    line("biCompression   Compression      ", info.biCompression);
    line("biSizeImage     Image size       ", info.biSizeImage);
    line("biXPelsPerMeter X PixelPerMeter  ", info.biXPelsPerMeter);
    line("biYPelsPerMeter Y PixelPerMeter  ", info.biYPelsPerMeter);
    line("biClrUsed       Coltab size      ", info.biClrUsed);
    line("biClrImportant  Used colors      ", info.biClrImportant);
}

void tvk_bmp_print_coltab(const tvk_bmp_file_t &bmp, std::FILE *stream) {
    // biClrUsed may come from a caller, so the size of the table limits it as well.
    for (std::size_t i = 0; i < std::min<std::size_t>(bmp.bmih.biClrUsed, bmp.coltab.size()); ++i) {
        const auto &entry = bmp.coltab[i];
        std::fprintf(stream, "TVK_BMP: coltab %3d: %02x %02x %02x\n", static_cast<int>(i), entry.rgbRed,
                     entry.rgbGreen, entry.rgbBlue);
    }
}

std::int64_t tvk_bmp_calc_line_size(std::int64_t width, int bits) {
    bool known = bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 24 || bits == 32;
    // Lines are padded to whole words of 32 bits: 10 pixels of 24 bits are 240 bits, which take 8
    // words or 32 bytes. A width that is not positive gives 0 too.
    return known && width > 0 ? (width * bits + 31) / 32 * 4 : 0;
}
