// What the converters to TIFF have in common.
#pragma once

#include "base/core/file_io.h"
#include "tools/tiff/tiff_file.h"

#include <cstdint>
#include <string>
#include <vector>

struct to_tiff_t {
    tiff_compression_t compression; // its scheme is set
    std::uint32_t rowsperstrip = 0; // a request; 0 is the library's choice
    int dpi = 0;
    std::string xmp_file;
    std::string outfile; // bmp2tiff
    std::vector<std::string> files;
};

struct to_tiff_format_t {
    std::uint32_t width = 0;
    std::uint32_t length = 0;
    std::uint16_t spp = 1;
    std::uint16_t bits = 8;
    std::uint16_t photometric = PHOTOMETRIC_MINISBLACK;
    bool single_strip = false; // unless rows per strip were asked for
};

// Takes "-c", "-r", "-R", "-X" and "-o". False for any other option and a wrong value.
bool set_to_tiff_option(to_tiff_t &options, char letter, const std::string &value);

// Reads the whole command line of a converter for single files of one kind, whose compression is its default,
// and opens the input. Null, with a message, when either fails; `missing` is the one for too few files.
[[nodiscard]] ktl::unique_file open_to_tiff_input(int argc, char **argv, const char *kind,
                                                  const char *missing, to_tiff_t &options);

// Sets the fields of the next image. False when its metadata cannot be read.
[[nodiscard]] bool set_to_tiff_fields(TIFF *out, const to_tiff_t &options, const to_tiff_format_t &format);

// The resolution that the source names; 0 when it names none.
void set_to_tiff_resolution(TIFF *out, double x, double y, int unit = RESUNIT_INCH);

// The colour profile of the source; nothing for an empty one.
void set_to_tiff_profile(TIFF *out, const std::string &icc_profile);

// Says on standard error why a file cannot be opened.
void print_open_error(cstr path);
