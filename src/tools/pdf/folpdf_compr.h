// Recompresses or resamples page images through ImageMagick's convert.
#pragma once

#include "tools/readers/resolution.h"

enum : int {
    FOLPDF_COMPR_KEEP = 1,      // the image stays as it is, also when the conversion failed
    FOLPDF_COMPR_CONVERTED = 2, // the output file holds it
    FOLPDF_COMPR_UNREADABLE = 3,
    FOLPDF_COMPR_NO_PROGRAM = 8
};

// `info` is the page's info file. A resolution of 0 keeps the image's. `dpi` becomes that of the output when
// its file cannot be relied on to tell it.
[[nodiscard]] int folpdf_compr(cstr program, cstr image, cstr output, cstr info, int compress, int resample,
                               resolution_t &dpi);
