// What ImageMagick has to do with a page before a format can be made of it.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>
#include <vector>

namespace ktl::finalize {

// A page that was cut or turned after its scan gets the format of that scan back.
struct rescan_recovery_t {
    std::string extension; // empty when the info file of the scan does not tell: the page keeps its format
    std::string options;   // for ImageMagick; those of a TIFF file when the extension is "pdf"
};
// `image` is the page as it is now, `scan` as it came.
rescan_recovery_t rescan_recovery(cstr info_file, cstr image, cstr scan);

// A copy for the OCR program, of a page that it would not find or, since it takes one resolution for both
// axes, would stretch, or that is too large for it.
struct ocr_conversion_t {
    std::string options;
    int dpi = 0; // of the copy, where it has another size
    bool is_reduced = false;
};
// None for the most pages.
std::optional<ocr_conversion_t> ocr_conversion(cstr image, cstr info_file);

// A call of ImageMagick that makes one file of another. Two that are equal make the same.
struct conversion_t {
    std::vector<std::string> arguments; // the source, then the options
    std::string format;                 // such as "tif:"

    bool operator==(const conversion_t &) const = default;
    const std::string &source() const { return arguments[0]; }
    // The page is stored as it would become, so a copy does.
    bool keeps_source() const;
};
// None when `command` is something else than one that makes `output`.
std::optional<conversion_t> conversion_of(const std::vector<std::string> &command, const std::string &output);

} // namespace ktl::finalize
