/*
 * Prints the program's help and the place in the code that asked for it, then ends the run by an
 * exception.
 */
#include "tools/tiff/foltif_run.h"

#include <cstdio>

// The default argument in the header is evaluated where the function is called, so the line
// printed is that of the call that gave up. Calls must leave `at` out for this to work.
void foltif_usage(std::source_location at) {
    static constexpr char text[] = R"(usage: foltif [options] input... output
where options are:
 -a              add the pages to the output instead of replacing it
 -o offset       start each input at the image at this file offset
 -p contig       write the samples of a pixel side by side
 -p separate     write each kind of sample in a plane of its own
 -s              write strips
 -t              write tiles
 -i              pass over errors while reading
 -b file         subtract this image from every page
 -,=c            separate image numbers with this character instead of ","
 -r #            rows in a strip
 -w #            width of a tile in pixels
 -l #            length of a tile in pixels
 -f lsb2msb      fill bytes from the lowest bit
 -f msb2lsb      fill bytes from the highest bit
 -c lzw[:opts]   compress with LZW
 -c zip[:opts]   compress with Deflate
 -c jpeg[:opts]  compress with JPEG
 -c jbig         compress with JBIG
 -c packbits     compress with PackBits
 -c g3[:opts]    compress with CCITT Group 3
 -c g4           compress with CCITT Group 4
 -c none         write without compression

Group 3 options:
 1d              code each row by itself
 2d              code rows by their difference
 fill            end rows on a byte
for example -c g3:2d:fill

JPEG options:
 #               quality, from 0 to 100
 r               keep RGB instead of YCbCr
for example -c jpeg:90:r

LZW and Deflate option:
 #               predictor
for example -c lzw:2

The name of an input may be followed by the numbers of its images, each behind the separator.
This subtracts the second image of a file from its first:
 foltif -b pages.tif,1 pages.tif,0 difference.tif
)";
    // The help goes through %s and not in as the format itself, so a percent sign added to it is
    // printed as it stands.
    std::fprintf(stderr, "%s\n\nat line %u\n%s", TIFFGetVersion(), static_cast<unsigned>(at.line()), text);
    // Throwing keeps the promise of [[noreturn]] and lets the objects of the callers be destroyed
    // on the way up, which std::exit would not do.
    throw exit_status{1};
}
