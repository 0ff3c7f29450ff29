/*
 * Moves the pixels of an image between two open TIFF files. pickCopyFunc compares the fields of
 * both and picks coded data as it lies, decoded strips, single rows or a detour through memory;
 * tif_copy_pixels runs the choice. In the detour one of four readers fills a buffer with the
 * samples side by side, and one of four writers cuts it up for the output. The routines rely on
 * what pickCopyFunc has checked, such as equal strips or samples of 8 bits, and do not test it
 * again. When errors are ignored, a failed decode does not stop a copy, but a failed write does.
 */
#include "tools/tiff/tif_copy.h"

#include "base/core/file_io.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

// The memory comes from calloc, so free has to release it and not the delete[] that unique_ptr
// would use.
struct release {
    void operator()(std::uint8_t *memory) const { std::free(memory); }
};
using buffer = std::unique_ptr<std::uint8_t[], release>;

// Null, with a message, for no size or one that there is no memory for. All zero, since decoders leave the
// spare bits at the end of a row as they are, and one input gives one file. Zeroed by the system where it is
// large: a damaged header that claims a huge image costs no memory.
buffer allocate(const tif_copy_t &job, std::uint64_t size,
                const char *what = "Error, can't allocate memory buffer of size %lu") {
    buffer memory;
    // The library's size functions return 0 when a size overflows, so 0 is treated like memory
    // that cannot be had. The upper limit keeps offsets into the buffer within ptrdiff_t.
    if (size > 0 && size <= static_cast<std::uint64_t>(std::numeric_limits<std::ptrdiff_t>::max()))
        memory.reset(static_cast<std::uint8_t *>(std::calloc(size, 1)));
    if (!memory)
        TIFFError(TIFFFileName(job.in), what, static_cast<unsigned long>(size));
    return memory;
}

// The numbers are widened to unsigned long to fit the %lu of the messages, whatever type they come
// in. The result is false, so that a caller can return it or put it behind ||.
template <typename... Number>
bool report(TIFF *tiff, const char *what, Number... numbers) {
    TIFFError(TIFFFileName(tiff), what, static_cast<unsigned long>(numbers)...);
    return false;
}

// Reads fail only when errors count; else whatever the buffer holds stands in.
bool read_row(const tif_copy_t &job, void *row, std::uint32_t number, std::uint16_t plane = 0) {
    // The order of the tests counts: ignore is asked before report, so an ignored error adds no
    // message here.
    return TIFFReadScanline(job.in, row, number, plane) >= 0 || job.run.ignore
           || report(job.in, "Error, can't read scanline %lu", number);
}

bool write_row(const tif_copy_t &job, void *row, std::uint32_t number, std::uint16_t plane = 0) {
    return TIFFWriteScanline(job.out, row, number, plane) >= 0
           || report(job.out, "Error, can't write scanline %lu", number);
}

// Every `spp`-th sample of a row, from and to a row of one plane.
void gather(std::uint8_t *plane, const std::uint8_t *pixels, std::size_t count, std::size_t spp,
            std::size_t bytes = 1) {
    // The caller has already moved pixels to the wanted sample. With 3 samples of one byte and an
    // offset of 1, bytes 1, 4 and 7 of the row become bytes 0, 1 and 2 of the plane.
    for (; count > 0; count--, plane += bytes, pixels += spp * bytes)
        std::copy_n(pixels, bytes, plane);
}

void spread(std::uint8_t *pixels, const std::uint8_t *plane, std::size_t count, std::size_t spp,
            std::size_t bytes = 1) {
    // The reverse of gather. The bytes of the other samples are left alone, so one call for each
    // plane completes a row.
    for (; count > 0; count--, plane += bytes, pixels += spp * bytes)
        std::copy_n(plane, bytes, pixels);
}

std::uint32_t rows_per_strip(TIFF *tiff, std::uint32_t length) {
    std::uint32_t rows = length;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ROWSPERSTRIP, &rows);
    // Kept between 1 and the length: for 100 rows the library's default of 0xffffffff becomes 100.
    // The lower bound matters because callers divide by the result and step through loops with it.
    return std::clamp(rows, 1u, std::max(length, 1u));
}

std::uint16_t bits_per_sample(TIFF *tiff) {
    std::uint16_t bits = 1;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    return bits;
}

std::uint16_t compression(TIFF *tiff) {
    auto code = tiff_field<std::uint16_t>(tiff, TIFFTAG_COMPRESSION).value_or(COMPRESSION_NONE);
    return code == COMPRESSION_ADOBE_DEFLATE ? COMPRESSION_DEFLATE : code; // two codes for the same data
}

// ---- Strips to strips, a row or a strip at a time

bool cpContig2ContigByRow(const tif_copy_t &job) {
    // One buffer serves for reading and writing, so it takes the larger of the two row sizes.
    // Without memory the loop does not start and the last line returns false, while an image
    // without rows succeeds.
    buffer row = allocate(job, std::max(TIFFScanlineSize64(job.in), TIFFScanlineSize64(job.out)));
    for (std::uint32_t y = 0; row && y < job.length; y++)
        if (!read_row(job, row.get(), y) || !write_row(job, row.get(), y))
            return false;
    return row != nullptr;
}

bool cpSeparate2SeparateByRow(const tif_copy_t &job) {
    buffer row = allocate(job, TIFFScanlineSize64(job.in));
    // One plane is finished before the next begins, which is the order in which TIFF numbers the
    // strips of separate planes.
    for (std::uint16_t s = 0; row && s < job.spp; s++)
        for (std::uint32_t y = 0; y < job.length; y++)
            if (!read_row(job, row.get(), y, s) || !write_row(job, row.get(), y, s))
                return false;
    return row != nullptr;
}

bool cpContig2SeparateByRow(const tif_copy_t &job) {
    buffer pixels = allocate(job, TIFFScanlineSize64(job.in));
    buffer plane = allocate(job, TIFFScanlineSize64(job.out));
    if (!pixels || !plane)
        return false;
    // The input is decoded once for each sample, three times for RGB, because the output takes one
    // full plane after another and only a single row is held in memory.
    for (std::uint16_t s = 0; s < job.spp; s++)
        for (std::uint32_t y = 0; y < job.length; y++) {
            if (!read_row(job, pixels.get(), y))
                return false;
            // Moves single bytes, which is enough since pickCopyFunc lets planes differ only for
            // samples of 8 bits.
            gather(plane.get(), pixels.get() + s, job.width, job.spp);
            if (!write_row(job, plane.get(), y, s))
                return false;
        }
    return true;
}

// The planes are read by the strip: rows taken from them in turn would decode each strip again and again.
bool cpSeparate2ContigByRow(const tif_copy_t &job) {
    std::uint32_t strip_rows = rows_per_strip(job.in, job.length);
    std::uint64_t plane_size = TIFFVStripSize64(job.in, strip_rows);
    std::uint64_t row_size = TIFFScanlineSize64(job.in);
    // Holds one strip of each plane. Plane s begins at s * plane_size, also in the last round,
    // where the strips may be shorter.
    buffer planes = allocate(job, plane_size * job.spp);
    buffer pixels = allocate(job, TIFFScanlineSize64(job.out));
    if (!planes || !pixels)
        return false;
    for (std::uint32_t first = 0; first < job.length; first += strip_rows) {
        // With 100 rows and strips of 64 the second round has 36, and only the bytes of those are
        // asked for.
        std::uint32_t rows = std::min(strip_rows, job.length - first);
        for (std::uint16_t s = 0; s < job.spp; s++)
            if (TIFFReadEncodedStrip(job.in, TIFFComputeStrip(job.in, first, s),
                                     planes.get() + s * plane_size, rows * row_size)
                    < 0
                && !job.run.ignore)
                return report(job.in, "Error, can't read scanline %lu", first);
        for (std::uint32_t y = 0; y < rows; y++) {
            for (std::uint16_t s = 0; s < job.spp; s++)
                spread(pixels.get() + s, planes.get() + s * plane_size + y * row_size, job.width, job.spp);
            if (!write_row(job, pixels.get(), first + y))
                return false;
        }
    }
    return true;
}

// The message goes to the library's handler and to standard output as well.
bool strip_failed(const tif_copy_t &job, const char *what, TIFF *where, std::uint32_t strip) {
    TIFFError(TIFFFileName(where), "Error, can't %s strip %lu", what, static_cast<unsigned long>(strip));
    std::printf("foltif: ERROR: %s Error, can't %s strip %lu\n", TIFFFileName(job.in), what,
                static_cast<unsigned long>(strip));
    return false;
}

// One strip number serves both files, because pickCopyFunc chooses this way only for equal strips.
// With 64 rows to a strip, an image of 100 rows ends in a strip of 36. TIFFVStripSize gives the
// exact bytes of that, also where colour is subsampled.
bool cpDecodedStrips(const tif_copy_t &job) {
    std::uint64_t size = TIFFStripSize64(job.in);
    buffer data = allocate(job, size, "Error, can't allocate memory buffer of size %lu to read strips");
    if (!data)
        return false;
    std::uint32_t strip_rows = rows_per_strip(job.in, job.length);
    for (std::uint32_t strip = 0, first = 0; first < job.length; strip++, first += strip_rows) {
        tmsize_t bytes = TIFFVStripSize(job.in, std::min(strip_rows, job.length - first));
        if (TIFFReadEncodedStrip(job.in, strip, data.get(), bytes) < 0 && !job.run.ignore)
            return strip_failed(job, "read", job.in, strip);
        if (TIFFWriteEncodedStrip(job.out, strip, data.get(), bytes) < 0)
            return strip_failed(job, "write", job.out, strip);
    }
    return true;
}

// The size of a strip's or tile's pixels.
std::uint64_t decoded_size(const tif_copy_t &job, std::uint32_t strip) {
    // Tiles at the edge of the image are padded, so they all have the full size.
    if (TIFFIsTiled(job.in))
        return TIFFTileSize64(job.in);
    std::uint32_t strip_rows = rows_per_strip(job.in, job.length);
    // Separate planes number their strips on, so the remainder finds the place within a plane. 100
    // rows in strips of 64 make 2 strips; strip 3 has the remainder 1, begins at row 64 and holds
    // 36 rows. The sum is formed in 64 bits, so that rounding up cannot overflow.
    std::uint32_t strips = (job.length + std::uint64_t{strip_rows} - 1) / strip_rows; // of one plane
    std::uint32_t first = strip % strips * strip_rows;
    return TIFFVStripSize64(job.in, std::min(strip_rows, job.length - first));
}

// Strips or tiles as they lie in the file. One window slides over them, so their size does not matter.
bool cpRawStrips(const tif_copy_t &job) {
    constexpr std::size_t window_size = 1 << 20;
    buffer window = allocate(job, window_size);
    if (!window)
        return false;
    std::uint64_t begin = 0, end = 0; // what the window shows
    bool tiled = TIFFIsTiled(job.in);
    auto write = tiled ? TIFFWriteRawTile : TIFFWriteRawStrip;
    // Covers the strips or tiles of all planes, so separate planes need no loop of their own.
    std::uint32_t count = tiled ? TIFFNumberOfTiles(job.in) : TIFFNumberOfStrips(job.in);
    std::uint32_t tables_size = 0;
    void *tables = nullptr;
    // Strips of JPEG data may leave their tables to this field and cannot be decoded without them,
    // so the field goes along with the data.
    if (compression(job.in) == COMPRESSION_JPEG
        && TIFFGetField(job.in, TIFFTAG_JPEGTABLES, &tables_size, &tables))
        TIFFSetField(job.out, TIFFTAG_JPEGTABLES, tables_size, tables);
    for (std::uint32_t strip = 0; strip < count; strip++) {
        std::uint64_t place = TIFFGetStrileOffset(job.in, strip);
        std::uint64_t left = TIFFGetStrileByteCount(job.in, strip);
        // Uncompressed data has to fill its strip, while of coded data it is only known that it
        // cannot be empty. An offset of 0 is where the file header lies, so it marks a strip
        // without data.
        std::uint64_t least = compression(job.in) == COMPRESSION_NONE ? decoded_size(job, strip) : 1;
        if (place == 0 || left < least)
            return strip_failed(job, "read", job.in, strip);
        while (left > 0) {
            // The file is read only when the place lies outside the window, so 128 adjoining
            // strips of 8 KiB need one read. A strip that reaches beyond the window goes out in
            // pieces: 2.5 MiB from the start of a window are written as 1, 1 and 0.5 MiB.
            if (place < begin || place >= end) {
                ssize_t got = ktl::read_all_at(TIFFFileno(job.in), window.get(), window_size,
                                               static_cast<off_t>(place));
                // Near the end of the file less than a full window arrives, which is no error. The
                // window then ends where the data did.
                if (got <= 0)
                    return strip_failed(job, "read", job.in, strip);
                begin = place;
                end = place + got;
            }
            auto piece = static_cast<tmsize_t>(std::min(left, end - place));
            // Further writes to the same strip append to it, so the pieces join up in the output.
            if (write(job.out, strip, window.get() + (place - begin), piece) != piece)
                return strip_failed(job, "write", job.out, strip);
            place += piece;
            left -= piece;
        }
    }
    return true;
}

template <typename Sample>
void subtract(void *row, const void *bias, std::uint32_t count) {
    auto *sample = static_cast<Sample *>(row);
    auto *less = static_cast<const Sample *>(bias);
    // Stops at 0 instead of wrapping around: 10 less 12 gives 0, where 8 bits would hold 254.
    for (; count > 0; count--, sample++, less++)
        *sample = *sample > *less ? *sample - *less : 0;
}

bool cpBiasedContig2Contig(const tif_copy_t &job) {
    // Not null here, since pickCopyFunc takes this way only when there is a bias image.
    TIFF *bias = job.run.bias.get();
    if (job.spp != 1) {
        TIFFError(TIFFFileName(job.in), "Can't bias %s,%u as it has >1 Sample/Pixel", TIFFFileName(job.in),
                  TIFFCurrentDirectory(job.in));
        return false;
    }
    std::uint32_t width = 0, length = 0;
    TIFFGetField(bias, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(bias, TIFFTAG_IMAGELENGTH, &length);
    std::uint64_t row_size = TIFFScanlineSize64(job.in);
    // The row size is compared along with the width because it tells sample sizes apart: 100
    // pixels take 100 bytes at 8 bits and 200 at 16. Both rows are later walked in step with one
    // sample type.
    if (row_size != TIFFScanlineSize64(bias) || width != job.width || length != job.length) {
        TIFFError(TIFFFileName(job.in), "Bias image %s,%u\nis not the same size as %s,%u\n",
                  TIFFFileName(bias), TIFFCurrentDirectory(bias), TIFFFileName(job.in),
                  TIFFCurrentDirectory(job.in));
        return false;
    }
    int bits = bits_per_sample(job.in);
    auto *less = bits == 8    ? subtract<std::uint8_t>
                 : bits == 16 ? subtract<std::uint16_t>
                 : bits == 32 ? subtract<std::uint32_t>
                              : nullptr;
    if (!less) {
        TIFFError(TIFFFileName(job.in), "No support for biasing %d bit pixels\n", bits);
        return false;
    }
    buffer row = allocate(job, row_size), bias_row = allocate(job, row_size);
    if (!row || !bias_row)
        return false;
    for (std::uint32_t y = 0; y < job.length; y++) {
        if (!read_row(job, row.get(), y))
            return false;
        if (TIFFReadScanline(bias, bias_row.get(), y) < 0 && !job.run.ignore)
            return report(job.in, "Error, can't read biased scanline %lu", y);
        less(row.get(), bias_row.get(), job.width);
        if (!write_row(job, row.get(), y))
            return false;
    }
    return TIFFSetDirectory(bias, TIFFCurrentDirectory(bias)); // back to its first row
}

// ---- Through the whole image in memory, its samples side by side

// The bytes of a sample, or 0, with a message, when it does not end on a byte.
std::size_t whole_sample_bytes(const tif_copy_t &job) {
    // 16 bits give 2 bytes. 12 bits give 0, which the callers take as a failure, since gather and
    // spread move whole bytes.
    int bits = bits_per_sample(job.in);
    if (bits % 8 == 0)
        return bits / 8;
    TIFFError(TIFFFileName(job.in), "Error, can't separate samples of %d bits", bits);
    return 0;
}

std::size_t image_row_size(const tif_copy_t &job) {
    // Counts all samples of a row even if the input keeps them in separate planes, where
    // TIFFScanlineSize64 counts one plane: for 100 pixels of 3 bytes that is 300 against 100.
    // Readers and writers place their data by this size, so they have to agree on it.
    return TIFFRasterScanlineSize64(job.in);
}

bool cpImage(const tif_copy_t &job, const tif_copy_routine_t &routine) {
    std::uint64_t size = image_row_size(job) * static_cast<std::uint64_t>(job.length);
    if (size == 0)
        return report(job.in, "Error, no space for image buffer");
    buffer image = allocate(job, size, "Error, can't allocate space for image buffer");
    // Stops at the first failure, so nothing is written when the reader gave up.
    return image && routine.read(job, image.get()) && routine.write(job, image.get());
}

bool readContigStripsIntoBuffer(const tif_copy_t &job, std::uint8_t *image) {
    for (std::uint32_t y = 0; y < job.length; y++)
        if (!read_row(job, image + y * image_row_size(job), y))
            return false;
    return true;
}

bool readSeparateStripsIntoBuffer(const tif_copy_t &job, std::uint8_t *image) {
    std::size_t bytes = whole_sample_bytes(job);
    buffer row = allocate(job, TIFFScanlineSize64(job.in));
    if (!bytes || !row)
        return false;
    for (std::uint16_t s = 0; s < job.spp; s++)
        for (std::uint32_t y = 0; y < job.length; y++) {
            if (!read_row(job, row.get(), y, s))
                return false;
            // Sample s begins s * bytes into its pixel. The third of three 16-bit samples starts
            // at byte 4, and the next one of its kind follows 6 bytes on.
            spread(image + y * image_row_size(job) + s * bytes, row.get(), job.width, job.spp, bytes);
        }
    return true;
}

// The tiles of an image, and the part of each that lies inside it.
struct tile_grid {
    std::uint32_t width = 0;
    std::uint32_t length = 0;
    std::size_t row_size; // of one row of a tile
    buffer tile;

    // A grid belongs to one of the two files, whose tiles may differ in size. A missing tile width
    // or length leads to a size of 0 and so to no buffer. Then each() returns false without
    // entering its loops, which a step of 0 would never leave.
    tile_grid(const tif_copy_t &job, TIFF *tiff) : row_size(TIFFTileRowSize64(tiff)) {
        TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_TILELENGTH, &length);
        std::uint64_t size = width && length ? TIFFTileSize64(tiff) : 0;
        tile = allocate(job, size);
        if (tile)
            std::memset(tile.get(), 0, size);
    }
    // Calls work(x, y) for every tile until one fails.
    template <typename Work>
    bool each(const tif_copy_t &job, Work work) const {
        // The counters have 64 bits, since adding a tile to a position near the 32-bit limit would
        // wrap around and start over.
        for (std::uint64_t y = 0; tile && y < job.length; y += length)
            for (std::uint64_t x = 0; x < job.width; x += width)
                if (!work(static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(y)))
                    return false;
        return tile != nullptr;
    }
    std::uint32_t rows_inside(const tif_copy_t &job, std::uint32_t y) const {
        // Expects y below the image's length, as each() provides it. With 100 rows and tiles of
        // 64, the tiles at y = 64 have 36 rows inside.
        return std::min(length, job.length - y);
    }
    std::uint32_t columns_inside(const tif_copy_t &job, std::uint32_t x) const {
        return std::min(width, job.width - x);
    }
};

// Calls copy(image row, tile row, bytes) for the part of a tile inside the image. Tiles are multiples of 16
// pixels wide, so each begins on a byte.
template <typename Copy>
void each_contig_row(const tif_copy_t &job, const tile_grid &grid, std::uint32_t x, std::uint32_t y,
                     Copy copy) {
    // Take 100 pixels of 3 bytes and tiles 64 wide, whose rows have 192 bytes. The tile at x = 64
    // starts at 64 / 64 * 192 = 192 and supplies min(192, 300 - 192) = 108 bytes. The rest of its
    // row is padding.
    std::size_t start = x / grid.width * grid.row_size;
    std::size_t bytes = std::min(grid.row_size, image_row_size(job) - start);
    for (std::uint32_t row = 0; row < grid.rows_inside(job, y); row++)
        copy((static_cast<std::size_t>(y) + row) * image_row_size(job) + start, row * grid.row_size, bytes);
}

bool readContigTilesIntoBuffer(const tif_copy_t &job, std::uint8_t *image) {
    tile_grid grid(job, job.in);
    return grid.each(job, [&](std::uint32_t x, std::uint32_t y) {
        if (TIFFReadTile(job.in, grid.tile.get(), x, y, 0, 0) < 0 && !job.run.ignore)
            return report(job.in, "Error, can't read tile at %lu %lu", x, y);
        each_contig_row(job, grid, x, y, [&](std::size_t to, std::size_t from, std::size_t bytes) {
            std::memcpy(image + to, grid.tile.get() + from, bytes);
        });
        return true;
    });
}

bool writeBufferToContigTiles(const tif_copy_t &job, const std::uint8_t *image) {
    tile_grid grid(job, job.out);
    return grid.each(job, [&](std::uint32_t x, std::uint32_t y) {
        // each_contig_row names the place in the image first, which is the source here and the
        // target in readContigTilesIntoBuffer.
        each_contig_row(job, grid, x, y, [&](std::size_t from, std::size_t to, std::size_t bytes) {
            std::memcpy(grid.tile.get() + to, image + from, bytes);
        });
        return TIFFWriteTile(job.out, grid.tile.get(), x, y, 0, 0) >= 0
               || report(job.out, "Error, can't write tile at %lu %lu", x, y);
    });
}

// Calls copy(plane row, pixels, samples) for one plane's part of a tile inside the image.
template <typename Copy>
void each_separate_row(const tif_copy_t &job, const tile_grid &grid, std::size_t bytes, std::uint32_t x,
                       std::uint32_t y, std::uint16_t s, Copy copy) {
    // Counts in samples, since a tile holds only one plane. For x = 64 and the second of three
    // 16-bit samples, the place in the image row is (64 * 3 + 1) * 2 = 386.
    for (std::uint32_t row = 0; row < grid.rows_inside(job, y); row++)
        copy(row * grid.row_size,
             (static_cast<std::size_t>(y) + row) * image_row_size(job)
                 + (static_cast<std::size_t>(x) * job.spp + s) * bytes,
             grid.columns_inside(job, x));
}

bool readSeparateTilesIntoBuffer(const tif_copy_t &job, std::uint8_t *image) {
    std::size_t bytes = whole_sample_bytes(job);
    tile_grid grid(job, job.in);
    return bytes && grid.each(job, [&](std::uint32_t x, std::uint32_t y) {
        // The planes of one tile position are spread into the same pixels in turn, so that part of
        // the image is complete before the next position.
        for (std::uint16_t s = 0; s < job.spp; s++) {
            if (TIFFReadTile(job.in, grid.tile.get(), x, y, 0, s) < 0 && !job.run.ignore)
                return report(job.in, "Error, can't read tile at %lu %lu, sample %lu", x, y, s);
            each_separate_row(job, grid, bytes, x, y, s,
                              [&](std::size_t plane, std::size_t pixels, std::size_t count) {
                                  spread(image + pixels, grid.tile.get() + plane, count, job.spp, bytes);
                              });
        }
        return true;
    });
}

bool writeBufferToSeparateTiles(const tif_copy_t &job, const std::uint8_t *image) {
    std::size_t bytes = whole_sample_bytes(job);
    tile_grid grid(job, job.out);
    return bytes && grid.each(job, [&](std::uint32_t x, std::uint32_t y) {
        for (std::uint16_t s = 0; s < job.spp; s++) {
            each_separate_row(job, grid, bytes, x, y, s,
                              [&](std::size_t plane, std::size_t pixels, std::size_t count) {
                                  gather(grid.tile.get() + plane, image + pixels, count, job.spp, bytes);
                              });
            // The planes share one tile buffer, so each is written before the next is gathered
            // into it.
            if (TIFFWriteTile(job.out, grid.tile.get(), x, y, 0, s) < 0)
                return report(job.out, "Error, can't write tile at %lu %lu sample %lu", x, y, s);
        }
        return true;
    });
}

bool write_strip(const tif_copy_t &job, std::uint32_t strip, const std::uint8_t *data, std::size_t size) {
    // The library's parameter is not const, hence the cast.
    return TIFFWriteEncodedStrip(job.out, strip, const_cast<std::uint8_t *>(data), size) >= 0
           || report(job.out, "Error, can't write strip %lu", strip);
}

bool writeBufferToContigStrips(const tif_copy_t &job, const std::uint8_t *image) {
    std::uint32_t strip_rows = rows_per_strip(job.out, job.length);
    for (std::uint32_t strip = 0, first = 0; first < job.length; strip++, first += strip_rows) {
        std::uint32_t rows = std::min(strip_rows, job.length - first);
        // The rows of a strip adjoin in the image, so the library can take them from there without
        // a copy.
        if (!write_strip(job, strip, image + first * image_row_size(job), rows * image_row_size(job)))
            return false;
    }
    return true;
}

bool writeBufferToSeparateStrips(const tif_copy_t &job, const std::uint8_t *image) {
    std::uint32_t strip_rows = rows_per_strip(job.out, job.length);
    // The row of one output plane, in contrast to image_row_size, which covers all samples.
    std::size_t row_size = TIFFScanlineSize64(job.out);
    std::size_t bytes = whole_sample_bytes(job);
    buffer data = allocate(job, TIFFVStripSize64(job.out, strip_rows));
    if (!bytes || !data)
        return false;
    // Runs on from plane to plane, as TIFF numbers strips. With 100 rows, strips of 64 and 3
    // planes, the second plane starts at strip 2 and the last strip is 5.
    std::uint32_t strip = 0;
    for (std::uint16_t s = 0; s < job.spp; s++)
        for (std::uint32_t first = 0; first < job.length; first += strip_rows) {
            std::uint32_t rows = std::min(strip_rows, job.length - first);
            for (std::uint32_t y = 0; y < rows; y++)
                gather(data.get() + y * row_size,
                       image + (static_cast<std::size_t>(first) + y) * image_row_size(job) + s * bytes,
                       job.width, job.spp, bytes);
            if (!write_strip(job, strip++, data.get(), rows * row_size))
                return false;
        }
    return true;
}

// ---- Choice

constexpr tif_copy_routine_t raw_strips = {"cpRawStrips", cpRawStrips};
// Not in the table, because the layout alone does not decide on it: pickCopyFunc also looks at the
// size of a strip and at subsampling.
constexpr tif_copy_routine_t decoded_strips = {"cpDecodedStrips", cpDecodedStrips};
constexpr tif_copy_routine_t biased = {"cpBiasedContig2Contig", cpBiasedContig2Contig};

// By input planes, output planes (0 contiguous, 1 separate), input layout, output layout (0 strips, 1 tiles).
constexpr tif_copy_routine_t routines[2][2][2][2] = {
    {{{{"cpContig2ContigByRow", cpContig2ContigByRow},
       {"cpContigStrips2ContigTiles", nullptr, readContigStripsIntoBuffer, writeBufferToContigTiles}},
      {{"cpContigTiles2ContigStrips", nullptr, readContigTilesIntoBuffer, writeBufferToContigStrips},
       {"cpContigTiles2ContigTiles", nullptr, readContigTilesIntoBuffer, writeBufferToContigTiles}}},
     {{{"cpContig2SeparateByRow", cpContig2SeparateByRow},
       {"cpContigStrips2SeparateTiles", nullptr, readContigStripsIntoBuffer, writeBufferToSeparateTiles}},
      {{"cpContigTiles2SeparateStrips", nullptr, readContigTilesIntoBuffer, writeBufferToSeparateStrips},
       {"cpContigTiles2SeparateTiles", nullptr, readContigTilesIntoBuffer, writeBufferToSeparateTiles}}}},
    {{{{"cpSeparate2ContigByRow", cpSeparate2ContigByRow},
       {"cpSeparateStrips2ContigTiles", nullptr, readSeparateStripsIntoBuffer, writeBufferToContigTiles}},
      {{"cpSeparateTiles2ContigStrips", nullptr, readSeparateTilesIntoBuffer, writeBufferToContigStrips},
       {"cpSeparateTiles2ContigTiles", nullptr, readSeparateTilesIntoBuffer, writeBufferToContigTiles}}},
     {{{"cpSeparate2SeparateByRow", cpSeparate2SeparateByRow},
       {"cpSeparateStrips2SeparateTiles", nullptr, readSeparateStripsIntoBuffer, writeBufferToSeparateTiles}},
      {{"cpSeparateTiles2SeparateStrips", nullptr, readSeparateTilesIntoBuffer, writeBufferToSeparateStrips},
       {"cpSeparateTiles2SeparateTiles", nullptr, readSeparateTilesIntoBuffer,
        writeBufferToSeparateTiles}}}}};

template <typename Value>
bool same(const tif_copy_t &job, std::uint32_t tag, Value otherwise) {
    // A missing field counts as the default on both sides, so a file that leaves it out equals one
    // that spells it out.
    return tiff_field<Value>(job.in, tag).value_or(otherwise)
           == tiff_field<Value>(job.out, tag).value_or(otherwise);
}

// Whether both files cut the image into the same strips or tiles.
bool same_chunks(const tif_copy_t &job) {
    if (TIFFIsTiled(job.in) != TIFFIsTiled(job.out))
        return false;
    if (TIFFIsTiled(job.in))
        return same<std::uint32_t>(job, TIFFTAG_TILEWIDTH, 0)
               && same<std::uint32_t>(job, TIFFTAG_TILELENGTH, 0);
    // Compared after limiting to the length, so 0xffffffff and 100 are the same for an image of
    // 100 rows.
    return rows_per_strip(job.in, job.length) == rows_per_strip(job.out, job.length);
}

// Whether rows hold fewer samples of colour than of brightness, so that they cannot be cut anywhere.
bool subsampled(TIFF *tiff) {
    // Without the field the library reports its default of 2 by 2, which counts only if the image
    // is YCbCr. JPEG is left out because set_photometric has the library decode it to full rows of
    // RGB.
    std::uint16_t across = 1, down = 1;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_YCBCRSUBSAMPLING, &across, &down);
    return tiff_field<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_YCBCR
           && compression(tiff) != COMPRESSION_JPEG && across * down > 1;
}

// Whether the JPEG data is of the kind that belongs into a TIFF file. Progressive images do not.
bool is_sequential_jpeg(TIFF *tiff) {
    enum : std::uint8_t { SOF0 = 0xc0, SOF1 = 0xc1, SOS = 0xda };
    std::uint8_t head[4] = {}; // of a segment: its marker and its length
    // Starts behind the two bytes that open the image. The length of a segment includes its own
    // two bytes but not the marker, hence the extra 2: length bytes of 0 and 67 lead 69 bytes on.
    // Only the first strip or tile is looked at.
    for (std::uint64_t place = TIFFGetStrileOffset(tiff, 0) + 2; head[1] != SOS;
         place += 2 + (head[2] << 8 | head[3])) {
        if (ktl::read_all_at(TIFFFileno(tiff), head, sizeof head, static_cast<off_t>(place)) != sizeof head
            || head[0] != 0xff)
            return false;
        // The header of a frame comes before its scan. One of another kind is passed over like any
        // segment, until SOS ends the search with false.
        if (head[1] == SOF0 || head[1] == SOF1)
            return true;
    }
    return false;
}

// Whether the input's encoded data means the same in the output.
bool same_coding(const tif_copy_t &job) {
    // Leaving the switch means that the codec's own fields agree; the tests behind it still apply.
    // Data of a coding that is not listed gets decoded and coded anew.
    switch (compression(job.in)) {
    case COMPRESSION_NONE:
    case COMPRESSION_CCITTRLE:
    case COMPRESSION_CCITTFAX4:
    case COMPRESSION_PACKBITS:
        break;
    case COMPRESSION_CCITTFAX3:
        if (!same<std::uint32_t>(job, TIFFTAG_GROUP3OPTIONS, 0))
            return false;
        break;
    case COMPRESSION_LZW:
    case COMPRESSION_DEFLATE:
        if (!same<std::uint16_t>(job, TIFFTAG_PREDICTOR, PREDICTOR_NONE))
            return false;
        break;
    case COMPRESSION_JPEG: // loses a little each time it is coded, so that is done only where it has to be
        // A scheme among the options brings its own quality, so the pixels are coded again even if
        // the input is JPEG already.
        if (job.run.compression.scheme || !same<std::uint16_t>(job, TIFFTAG_PHOTOMETRIC, 0)
            || !is_sequential_jpeg(job.in))
            return false;
        break;
    default:
        return false;
    }
    // Samples of more than 8 bits lie in the byte order of their file, and a plain copy does not
    // swap them. 258, stored as the bytes 2 and 1 in a little-endian file, would read as 513 in a
    // big-endian one.
    return compression(job.in) == compression(job.out)
           && same<std::uint16_t>(job, TIFFTAG_FILLORDER, FILLORDER_MSB2LSB)
           && (bits_per_sample(job.in) <= 8 || TIFFIsBigEndian(job.in) == TIFFIsBigEndian(job.out));
}

} // namespace

void tif_trace(const char *name, std::source_location at) {
    // The default argument is evaluated at the call, so this is the line of the caller.
    std::printf("foltif: %s:%u\n", name, static_cast<unsigned>(at.line()));
}

const tif_copy_routine_t *pickCopyFunc(const tif_copy_t &job) {
    // With a single sample both configurations are the same.
    auto planes = [&](TIFF *tiff) {
        // A missing field counts as contiguous too.
        auto planes = tiff_field<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG);
        return job.spp > 1 && planes ? *planes : PLANARCONFIG_CONTIG;
    };
    int in_planes = planes(job.in), out_planes = planes(job.out);
    bool in_tiled = TIFFIsTiled(job.in), out_tiled = TIFFIsTiled(job.out);
    if (in_planes != out_planes && bits_per_sample(job.in) != 8) {
        std::printf("%s: Cannot handle different planar configuration w/ bits/sample != 8\n",
                    TIFFFileName(job.in));
        return nullptr;
    }
    // Tested before the ways below, which would copy the pixels without subtracting anything.
    if (job.run.bias) {
        if (!in_tiled && !out_tiled)
            return &biased;
        std::printf("%s: Cannot handle tiled configuration w/bias image\n", TIFFFileName(job.in));
        return nullptr;
    }
    if (in_planes == out_planes && same_chunks(job)) {
        // Not when errors are ignored: cpRawStrips stops at a strip without data whatever the
        // option says, while the decoding ways go on.
        if (!job.run.ignore && same_coding(job))
            return &raw_strips;
        // 16 MiB. Larger strips go by the row, except subsampled ones, whose rows cannot be taken
        // singly. Separate planes and tiles go on to the table as well, since cpDecodedStrips
        // walks the strips of just one plane.
        constexpr std::uint64_t large = 16 << 20; // these need less memory by the row
        if (in_planes == PLANARCONFIG_CONTIG && !in_tiled
            && (TIFFStripSize64(job.in) <= large || subsampled(job.in)))
            return &decoded_strips;
    }
    auto known = [](int planes) { return planes == PLANARCONFIG_CONTIG || planes == PLANARCONFIG_SEPARATE; };
    // Any other planar value read from a file would index outside the table. Subsampled data that
    // got this far is refused, because the ways in the table cut it into rows or samples.
    if (!known(in_planes) || !known(out_planes) || subsampled(job.in)) {
        std::printf("foltif: %s: Don't know how to copy/convert image.\n", TIFFFileName(job.in));
        return nullptr;
    }
    // Contiguous strips into separate tiles, for example, lead to routines[0][1][0][1], which is
    // cpContigStrips2SeparateTiles.
    return &routines[in_planes - PLANARCONFIG_CONTIG][out_planes - PLANARCONFIG_CONTIG][in_tiled][out_tiled];
}

bool copies_coded_data(const tif_copy_routine_t &routine) {
    // Compares addresses, so a routine has to be passed on by reference or pointer. A copy of
    // raw_strips would not be recognised.
    return &routine == &raw_strips;
}

bool tif_copy_pixels(const tif_copy_t &job, const tif_copy_routine_t &routine) {
    tif_trace(routine.name);
    // A routine has either copy or the pair of read and write. The pair needs cpImage, which
    // provides the image between them.
    return routine.copy ? routine.copy(job) : cpImage(job, routine);
}
