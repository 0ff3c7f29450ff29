// Whether a file is all there, told by its structure: nothing is decoded, and little of it is read.
#pragma once

#include "base/core/cstr.h"

// True for an image or a PDF file that is not cut short and has a page. Bytes behind its end do not count.
// False for everything else, also for a missing file.
[[nodiscard]] bool is_whole_file(cstr path);

// The same for the image of one page. What a TIFF holds beside it is not used, and may be broken: some
// scanners leave the place open that would lead to a next page.
[[nodiscard]] bool is_whole_scan(cstr path);
