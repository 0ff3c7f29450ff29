// How the pixels of one TIFF image get into another, whatever the layout of both.
#pragma once

#include "tools/tiff/foltif_run.h"

struct tif_copy_t {
    foltif_t &run;
    TIFF *in;
    TIFF *out;
    std::uint32_t length = 0;
    std::uint32_t width = 0;
    std::uint16_t spp = 1; // samples per pixel
};

// A way to copy. The last two are the halves of those that hold the whole image in memory.
struct tif_copy_routine_t {
    const char *name;
    bool (*copy)(const tif_copy_t &job);
    bool (*read)(const tif_copy_t &job, std::uint8_t *image) = nullptr;
    bool (*write)(const tif_copy_t &job, const std::uint8_t *image) = nullptr;
};

// The way for the layouts of the input and the output, whose fields are set. Null, with a message, when there
// is none.
const tif_copy_routine_t *pickCopyFunc(const tif_copy_t &job);

// Whether it takes the data as it lies in the file.
bool copies_coded_data(const tif_copy_routine_t &routine);

// Runs it. A failure has been reported.
[[nodiscard]] bool tif_copy_pixels(const tif_copy_t &job, const tif_copy_routine_t &routine);

// A field of the current image, if it has it.
template <typename Value>
std::optional<Value> tiff_field(TIFF *tiff, std::uint32_t tag) {
    Value value{};
    return TIFFGetField(tiff, tag, &value) ? std::optional(value) : std::nullopt;
}

// Names the place that a run got to.
void tif_trace(const char *name, std::source_location at = std::source_location::current());
