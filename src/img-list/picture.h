// An image file in the image library: what its header says, and the changes that need more than the suite's
// own decoders. What the sources of this folder share; for nobody else.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"
#include "base/text/lingo.h"
#include "image/tvk_img.h"
#include "img-list/page_info.h"
#include "img-list/tool_model.h"

#include <memory>
#include <stdexcept>
#include <tiffio.h>
#include <wand/MagickWand.h>

namespace ktl::pages {

inline constexpr lingo_text unreadable("img_mng", "The image cannot be read");
inline constexpr lingo_text unwritable("img_mng", "The image cannot be written. Is the disk full?");

struct failure : std::runtime_error {
    explicit failure(const lingo_text &text) : std::runtime_error(text.str()) {}
};

// After a failure: the library forgets its temporary files then, which may fill the disk. Those of a picture
// that is still at work lose only their names.
void remove_left_files();

// The library's name for a format that it is to read; null for all others.
const char *coder_of(int format);

// Width and height of the preview of such a page.
std::pair<int, int> preview_size(int width, int height);

// Every failure is thrown. The library gets streams and a fixed coder: it would find commands in a file's
// name.
class picture {
public:
    enum extent { header, whole };
    picture(cstr file, int format, extent extent, const stop_flag &stop);
    // A decoded image of colours, turned.
    picture(const tvk_img_t &image, int turns);
    picture(picture &&) = default;
    picture &operator=(picture &&) = default;
    picture(const picture &other) : wand_(CloneMagickWand(other.wand()), DestroyMagickWand) {}

    int width() const { return int(MagickGetImageWidth(wand())); }
    int height() const { return int(MagickGetImageHeight(wand())); }

    bool is_cmyk() const { return MagickGetImageColorspace(wand()) == CMYKColorspace; }
    // Not as its pixels lie in the file; programs turn it when they show it.
    bool is_turned() const { return GetImageFromMagickWand(wand())->orientation > TopLeftOrientation; }
    bool is_lineart() const { return pdf_colormode() == 2; }
    // Whether a decoded image holds all that the file does: one bit a pixel, or grey or RGB of 8 bits.
    bool is_plain() const;

    // Zeros when the file does not tell.
    page_dpi_t dpi() const;
    int pdf_colormode() const;
    // As a scanner's settings describe such a file. Finalize writes the page so again after a change.
    std::string tiff_settings() const;
    // Has a TIFF file tell what this one does beside its pixels: the meaning of the colours, descriptions.
    void tell_about(TIFF *tiff) const;

    void crop(const tool_area_t &area); // which lies inside the image
    void rotate(double degrees);
    // To the finer resolution on both axes.
    void make_square(page_dpi_t &dpi);
    // Turns the pixels as the file says that it is to be shown.
    void make_upright();
    // Makes RGB or grey of 8 bits on white paper.
    void make_deliverable();

    // Replaces the file that it was read from, in the same format.
    void write_back(cstr file, int format);
    void write_tiff(cstr file, page_dpi_t dpi);
    // Leaves the picture at the preview's size.
    void write_preview(cstr file);

private:
    MagickWand *wand() const { return wand_.get(); }
    void check(bool done, const lingo_text &otherwise) const;
    void write(cstr file, const char *coder);

    std::unique_ptr<MagickWand, decltype(&DestroyMagickWand)> wand_{nullptr, DestroyMagickWand};
};

} // namespace ktl::pages
