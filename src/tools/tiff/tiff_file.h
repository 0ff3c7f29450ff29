// TIFF files of the tools: how their data is written, and output that replaces its target.
#pragma once

#include "base/core/cstr.h"
#include "base/files/atomic_file.h"
#include "image/tvk_img_check.h"

#include <cstdint>
#include <optional>
#include <string>
#include <tiffio.h>

// What a "-c" option says. Without a value the input's or the codec's own holds.
struct tiff_compression_t {
    std::optional<std::uint16_t> scheme;
    std::optional<std::uint16_t> predictor;
    std::optional<std::uint32_t> g3opts;
    int quality = 75;
    int jpegcolormode = JPEGCOLORMODE_RGB;
};

// Reads words such as "jpeg:90:r", "g3:2d:fill" or "lzw:2". False for any other; a later word adds to an
// earlier one.
bool parse_compression(cstr word, tiff_compression_t &compression);

// The text of an XMP file as the packet of the current directory. False when the file cannot be read.
[[nodiscard]] bool tiff_set_xmp(TIFF *tiff, cstr xmp_file);

// A TIFF file that takes its target's place as a whole or not at all.
class tiff_output {
public:
    // `mode` is that of TIFFOpen. With "a" the new pages follow those of the target.
    tiff_output(cstr target, const std::string &mode);
    ~tiff_output();
    tiff_output(const tiff_output &) = delete;
    tiff_output &operator=(const tiff_output &) = delete;

    TIFF *tiff() const { return tiff_.get(); } // null when it cannot be made
    off_t size() const;
    // Call once, after the last directory was written.
    [[nodiscard]] bool commit();

private:
    // The library's view of the file. It writes in small pieces, which are gathered here.
    static tmsize_t read(thandle_t self, void *data, tmsize_t size);
    static tmsize_t write(thandle_t self, void *data, tmsize_t size);
    static toff_t seek(thandle_t self, toff_t offset, int whence);
    static int close(thandle_t self);
    static toff_t length(thandle_t self);
    bool flush();

    atomic_file file_;
    off_t position_ = 0;
    off_t flushed_size_ = 0;
    std::string pending_;  // not written yet,
    off_t pending_at_ = 0; // for this place
    bool failed_ = false;
    bool given_up_ = false; // closing it still writes, but for nothing
    tiff_ptr tiff_;
};
