// Copies a file; a JPEG image can get an XMP packet on the way.
#pragma once

#include "base/core/cstr.h"

// The whole program ktl-copy: 0, or 1 for any failure and for help.
int main_tvk_copy(int argc, char **argv);

// The destination holds the whole copy or what it held before. A file is never copied onto itself.
[[nodiscard]] int ktl_copy_file(cstr src, cstr dst); // 0; -1 when a file cannot be opened, else 1
// With the packet behind the image's APP0 segment; an image without one is copied as it is. 0 or 1.
[[nodiscard]] int jpeg_copy(cstr src, cstr dst, cstr xmp_file);
