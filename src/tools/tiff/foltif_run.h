// One run of foltif: its settings, and the steps that work with them.
#pragma once

#include "tools/tiff/tiff_file.h"

#include <cstdint>
#include <optional>
#include <source_location>
#include <string>
#include <vector>

// Ends a run with this exit status. Whoever throws it has said why.
struct exit_status {
    int value;
};

struct foltif_t {
    // How the output is written. Without a value the input's own holds.
    std::string open_mode = "w";
    tiff_compression_t compression;
    std::uint16_t fillorder = 0; // 0: the input's
    std::optional<std::uint16_t> config;
    std::uint32_t rowsperstrip = 0; // 0: the input's
    std::optional<std::uint32_t> tilewidth;
    std::optional<std::uint32_t> tilelength;
    std::optional<bool> outtiled; // else the first page decides for all

    // How the input is read.
    char comma = ',';
    bool ignore = false;
    std::uint64_t diroff = 0;
    tiff_ptr bias;

    // The job.
    std::string capture_path;
    std::string capture_path_tmp;
    std::string xmp_file;
    std::string tag_file;
    std::string status_file;
    int total = 0;
    int pageNum = 0; // of the next page; -1 keeps the input's numbers
    std::string tmp_image1;
    std::string tmp_image2;
    std::vector<std::string> dropped_pages; // inputs with more pages than were taken
};

// With every missing folder above it. A failure is reported; creating the file will fail next.
void create_folder_of(cstr file);

// The page as a TIFF file: itself, or a conversion in one of the temporary files. Null when it has none.
tiff_ptr openSrcImage(foltif_t &run, cstr path);

// Copies the input's current directory into a new one of the output, which the caller writes. Every failure
// has been reported.
[[nodiscard]] bool tif_copy_dir(foltif_t &run, TIFF *in, TIFF *out);

// Prints how to call the program and ends the run with status 1.
[[noreturn]] void foltif_usage(std::source_location at = std::source_location::current());
