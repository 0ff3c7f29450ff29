// Whether a file is all there, told by its structure: nothing is decoded, and little of it is read.
#pragma once

#include "base/core/cstr.h"

#include <optional>

// True for an image or a PDF file that is not cut short and has a page. Bytes behind its end do not count.
// False for everything else, also for a missing file.
[[nodiscard]] bool is_whole_file(cstr path);

// Whether `file` is there but not whole, although the name `output` promises an image or a PDF file. Where it
// holds one page, that is all that counts.
[[nodiscard]] bool is_damaged_as(cstr file, cstr output, bool is_page);

// None for a PDF file that does not tell, and for every other file.
std::optional<int> pages_of_pdf(cstr path);

// Whether a TIFF file holds more pages than its first. Thumbnails do not count, whether they are marked or
// not, nor does what cannot be read.
bool has_further_pages(cstr path);

// Like is_whole_file, for the image of one page. What a TIFF holds beside it is not used, and may be broken:
// some scanners leave the place open that would lead to a next page.
[[nodiscard]] bool is_whole_scan(cstr path);
