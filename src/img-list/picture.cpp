/*
 * Reads, changes and writes images through ImageMagick. A picture begins from a file, with or
 * without its pixels, or from decoded pixels, and its methods then change the one wand it holds,
 * so their order counts. Steps that must succeed pass through check, which logs the library's
 * message and throws a failure with a text for the operator. The writing methods set up the format
 * and end in write, which codes the image in memory before a file is made.
 */
#include "img-list/picture.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "common/ktl_env.h"
#include "common/work_folder.h"
#include "folpdf/srgb_profile.h"
#include "image/load/decoders.h"
#include "image/turned_lines.h"
#include "image/tvk_img_check.h"

#include <cmath>
#include <cstring>
#include <filesystem>
#include <mutex>

namespace ktl::pages {

namespace {

using pixel_ptr = std::unique_ptr<PixelWand, decltype(&DestroyPixelWand)>;

pixel_ptr white() {
    pixel_ptr colour(NewPixelWand(), DestroyPixelWand);
    PixelSetColor(colour.get(), "white");
    return colour;
}

// The library calls this while it works; MagickFalse makes it break off the operation.
MagickBooleanType go_on(const char *, MagickOffsetType, MagickSizeType, void *stop) {
    return static_cast<const stop_flag *>(stop)->is_set() ? MagickFalse : MagickTrue;
}

// For what does not fit into the library's memory. After a kill it would stay in the system's folder.
const ktl::work_folder &library_folder() {
    // Made at the first call and shared by the whole process from then on.
    static const ktl::work_folder folder(KTL_ENV ? KTL_ENV->path_tmp
                                                 : std::filesystem::temp_directory_path().string());
    return folder;
}

MagickWand *new_wand() {
    static std::once_flag started;
    // Work may start on several threads at once, but the library is set up by one of them while
    // the others wait. The folder is registered before the first wand exists, so that no pixels go
    // elsewhere; if it could not be made, the library keeps its own choice.
    std::call_once(started, [] {
        MagickWandGenesis();
        ExceptionInfo *const error = AcquireExceptionInfo();
        if (tvk_exists(library_folder().path()))
            SetImageRegistry(StringRegistryType, "temporary-path", library_folder().path().c_str(), error);
        DestroyExceptionInfo(error);
    });
    return NewMagickWand();
}

} // namespace

void remove_left_files() {
    if (!library_folder().clear())
        LogPrint(1, "page_work: WARNING temporary files stay in >%s<\n", library_folder().path().c_str());
}

// Null marks a format that is not taken, which prepare_import tests before it makes a page. The
// ranges rely on the order of the format constants.
const char *coder_of(int format) {
    if (format >= IMG_TYPE_PBM && format <= IMG_TYPE_PPM)
        return "pnm";
    if (format >= IMG_TYPE_JFIF && format <= IMG_TYPE_JPEG)
        return "jpeg";
    return format == IMG_TYPE_TIFF  ? "tiff"
           : format == IMG_TYPE_BMP ? "bmp"
           : format == IMG_TYPE_PNG ? "png"
                                    : nullptr;
}

std::pair<int, int> preview_size(int width, int height) {
    constexpr double longest = 1000;
    // The limit of 1 keeps small images from being enlarged: 600 x 800 stays, while 2480 x 3508
    // becomes 707 x 1000. In a strip of 20000 x 5 the short side would round to 0 and is kept at
    // 1.
    const double scale = std::min(1.0, longest / std::max(width, height));
    auto scaled = [&](int side) { return std::max(1, int(std::lround(side * scale))); };
    return {scaled(width), scaled(height)};
}

picture::picture(cstr file, int format, extent extent, const stop_flag &stop)
    : wand_(new_wand(), DestroyMagickWand) {
    // The library would take many gigabytes for more than the own decoders do.
    if (int width = 0, height = 0; tvk_img_check_get_wh(file, width, height) && !is_page_size(width, height))
        throw failure(lingo_text("img_mng", "The image is too large"));
    // The library does not know the colours of PNM files from their header, and loses memory with each.
    const bool reads_all = extent == whole || cstr(coder_of(format)) == "pnm";
    // Set before reading, so that a stop can end the reading too. The library keeps the pointer,
    // so the flag has to outlive the picture.
    MagickSetProgressMonitor(wand(), go_on, const_cast<stop_flag *>(&stop));
    unique_file stream(coder_of(format) ? tvk_fopen(file, "rb") : nullptr);
    // The coder in the name keeps the library from guessing the format, and [0] limits it to the
    // first image of the file. A ping reads the header without the pixels, which is enough for
    // questions about size, colours and resolution but not for changes.
    const bool is_read = stream
                         && MagickSetFilename(wand(), (std::string(coder_of(format)) + ":page[0]").c_str())
                         && (reads_all ? MagickReadImageFile : MagickPingImageFile)(wand(), stream.get())
                         && MagickGetNumberImages(wand()) > 0;
    // For a large page the library writes its pixels into the temporary folder.
    check(is_read, MagickGetExceptionType(wand()) == CacheError ? unwritable : unreadable);
    // Of a JPEG that ends early the library makes a picture with a grey rest, and only warns.
    ExceptionType type;
    const std::unique_ptr<char, decltype(&MagickRelinquishMemory)> of_tiff(MagickGetException(wand(), &type),
                                                                           MagickRelinquishMemory);
    // The warning may be noted at the image or at the wand, so both texts are searched, whatever
    // their case.
    for (const char *warning : {GetImageFromMagickWand(wand())->exception.reason, of_tiff.get()})
        check(!warning || !::strcasestr(warning, "premature end"), unreadable);
    // Of grey TIFF files of 2 and 4 bits the library takes zero for black, whatever they say.
    const std::unique_ptr<char, decltype(&MagickRelinquishMemory)> meaning(
        MagickGetImageProperty(wand(), "tiff:photometric"), MagickRelinquishMemory);
    const std::size_t bits = GetImageFromMagickWand(wand())->depth;
    // A picture read for its header has no pixels to negate, so this is left to the whole one.
    if (extent == whole && (bits == 2 || bits == 4) && meaning && !std::strcmp(meaning.get(), "min-is-white"))
        check(MagickNegateImage(wand(), MagickFalse), unreadable);
}

// The image must have three bytes per pixel, as those of preview_of have: the buffer and the "RGB"
// map count on it. The library copies the pixels, so the buffer may go at the end.
picture::picture(const tvk_img_t &image, int turns) : wand_(new_wand(), DestroyMagickWand) {
    const auto [width, height] = turned_size(image, turns);
    std::vector<std::uint8_t> pixels(std::size_t(width) * height * 3);
    get_turned_lines(image, turns, 0, height, pixels.data());
    check(MagickConstituteImage(wand(), std::size_t(width), std::size_t(height), "RGB", CharPixel,
                                pixels.data()),
          unwritable);
}

// Tells whether the image's pixels are grey of 1 or 8 bits or direct sRGB of 8 bits, without alpha
// or palette. prepare_rescan leaves other images to the library, which knows their colours.
bool picture::is_plain() const {
    const Image &image = *GetImageFromMagickWand(wand());
    if (image.matte)
        return false;
    return image.colorspace == GRAYColorspace
               ? image.depth == 8 || image.depth == 1
               : image.colorspace == sRGBColorspace && image.storage_class == DirectClass && image.depth == 8;
}

void picture::tell_about(TIFF *tiff) const {
    // An x of zero in the white point or in red is taken as a sign that the file names no
    // chromaticities.
    ChromaticityInfo c = GetImageFromMagickWand(wand())->chromaticity;
    if (c.white_point.x == 0 || c.red_primary.x == 0) // the file names none: those of sRGB
        c = {{0.64, 0.33}, {0.3, 0.6}, {0.15, 0.06}, {0.3127, 0.329}};
    // TIFF wants the pairs in the order red, green, blue, and the white point in a tag of its own.
    const float white[] = {float(c.white_point.x), float(c.white_point.y)},
                primaries[] = {float(c.red_primary.x),   float(c.red_primary.y),  float(c.green_primary.x),
                               float(c.green_primary.y), float(c.blue_primary.x), float(c.blue_primary.y)};
    TIFFSetField(tiff, TIFFTAG_PRIMARYCHROMATICITIES, primaries);
    TIFFSetField(tiff, TIFFTAG_WHITEPOINT, white);
    for (const auto &[name, tag] : {std::pair("8bim", TIFFTAG_PHOTOSHOP),
                                    {"icc", TIFFTAG_ICCPROFILE},
                                    {"iptc", TIFFTAG_RICHTIFFIPTC},
                                    {"xmp", TIFFTAG_XMLPACKET}}) {
        std::size_t size = 0;
        // The library hands out a copy that belongs to the caller. libtiff copies it again when
        // the tag is set, so it can be released right after; a missing profile is null and sets no
        // tag.
        unsigned char *const bytes = MagickGetImageProfile(wand(), name, &size);
        if (bytes)
            TIFFSetField(tiff, tag, std::uint32_t(size), bytes);
        MagickRelinquishMemory(bytes);
    }
    for (const auto &[name, tag] :
         {std::pair("label", TIFFTAG_PAGENAME), {"comment", TIFFTAG_IMAGEDESCRIPTION}}) {
        char *const text = MagickGetImageProperty(wand(), name);
        if (text)
            TIFFSetField(tiff, tag, text);
        MagickRelinquishMemory(text);
    }
}

page_dpi_t picture::dpi() const {
    double x = 0, y = 0;
    MagickGetImageResolution(wand(), &x, &y);
    const ResolutionType unit = MagickGetImageUnits(wand());
    // Becomes 1 for dots per inch and 0 for an unknown unit, which makes both results 0. A count
    // of 118.11 per centimetre gives 300.
    const double inch = unit == PixelsPerCentimeterResolution ? 2.54 : unit == PixelsPerInchResolution;
    auto dots = [inch](double count) {
        // Less than 2 dots per inch counts as not known, as in files that carry just 1 x 1. The
        // upper limit keeps the rounded value within an int.
        return count * inch >= 2 && count * inch < 1e6 ? int(std::lround(count * inch)) : 0;
    };
    return {dots(x), dots(y) ? dots(y) : dots(x)};
}

int picture::pdf_colormode() const {
    const Image &image = *GetImageFromMagickWand(wand());
    // The 2 for grey of one bit is what tiff_settings takes for lineart; deeper grey gives 0, a
    // palette 6 and other colours 1.
    if (image.colorspace == GRAYColorspace)
        return image.depth == 1 ? 2 : 0;
    return image.storage_class == PseudoClass ? 6 : 1;
}

// Names are chosen by family: both fax codings give g4, and run lengths give lzw. A fax page of
// one bit becomes "fileformat:tiff+tiff_compr:g4+colormode:lineart".
std::string picture::tiff_settings() const {
    const CompressionType coding = MagickGetImageCompression(wand());
    const char *name = coding == Group4Compression || coding == FaxCompression ? "g4"
                       : coding == LZWCompression || coding == RLECompression  ? "lzw"
                       : coding == ZipCompression                              ? "deflate"
                       : coding == JPEGCompression                             ? "jpeg"
                                                                               : "none";
    return format("fileformat:tiff+tiff_compr:%s", name) + (pdf_colormode() == 2 ? "+colormode:lineart" : "");
}

void picture::crop(const tool_area_t &area) {
    const bool is_whole = area.w == width() && area.h == height(); // spares a copy
    // The library counts a crop from the image's virtual page, so an offset left by the file or an
    // earlier crop would shift the area; it is cleared first.
    check(MagickResetImagePage(wand(), "0x0+0+0")
              && (is_whole
                  || MagickCropImage(wand(), std::size_t(area.w), std::size_t(area.h), area.x, area.y)),
          unwritable);
}

void picture::rotate(double degrees) {
    const pixel_ptr paper = white();
    // Turning by a free angle switches on an alpha channel for the corners. It is switched off
    // again unless the image had one before; the corners are filled with white.
    const bool had_alpha = MagickGetImageAlphaChannel(wand());
    check(MagickRotateImage(wand(), paper.get(), degrees)
              && (had_alpha || MagickSetImageAlphaChannel(wand(), DeactivateAlphaChannel)),
          unwritable);
}

// Enlarges the coarser axis and leaves the finer one alone. A fax of 1728 x 1078 at 204 x 98 dpi
// becomes 1728 x 2244 at 204, and dpi is changed to match, so the caller has to write the new
// value. Both values must be above zero, since the sides are divided by them.
void picture::make_square(page_dpi_t &dpi) {
    const int finer = std::max(dpi.x, dpi.y);
    auto scaled = [finer](int side, int dots) { return std::size_t(std::int64_t(side) * finer / dots); };
    check(MagickResizeImage(wand(), scaled(width(), dpi.x), scaled(height(), dpi.y), TriangleFilter, 1),
          unwritable);
    dpi = {finer, finer};
}

void picture::make_upright() {
    // Orientations from LeftTop on swap width and height. This and the resolution are read before
    // the turn, which resets the orientation; afterwards the resolution of the two axes is swapped
    // to follow the pixels.
    const bool is_on_its_side = GetImageFromMagickWand(wand())->orientation >= LeftTopOrientation;
    double x = 0, y = 0;
    MagickGetImageResolution(wand(), &x, &y);
    check(MagickAutoOrientImage(wand()), unwritable);
    if (is_on_its_side)
        MagickSetImageResolution(wand(), y, x);
}

void picture::make_deliverable() {
    const pixel_ptr paper = white();
    // Removing alpha blends the image onto the white background set just before; deactivating then
    // drops the channel itself. The other way round, hidden colours would show.
    if (MagickGetImageAlphaChannel(wand()))
        check(MagickSetImageBackgroundColor(wand(), paper.get())
                  && MagickSetImageAlphaChannel(wand(), RemoveAlphaChannel)
                  && MagickSetImageAlphaChannel(wand(), DeactivateAlphaChannel),
              unwritable);
    if (is_cmyk()) {
        const std::string_view rgb = sRGBcolorspace();
        std::size_t size = 0;
        // The profile is fetched just for its size and released at once. With one, adding the sRGB
        // profile converts the colours through it.
        MagickRelinquishMemory(MagickGetImageProfile(wand(), "icc", &size));
        if (size > 0)
            MagickProfileImage(wand(), "icc", rgb.data(), rgb.size());
        if (is_cmyk()) // without a profile, or with a useless one
            check(MagickTransformImageColorspace(wand(), sRGBColorspace), unwritable);
        // The pixels are sRGB now, and readers take that for granted, so the profile is dropped.
        // Its bytes pass to the caller and are released here.
        MagickRelinquishMemory(MagickRemoveImageProfile(wand(), "icc", &size));
    }
    // Asked after the CMYK step, since that changes the colour space. PNG type 0 is grey and 2 is
    // RGB, both without palette or alpha.
    const bool is_grey = MagickGetImageColorspace(wand()) == GRAYColorspace;
    MagickSetOption(wand(), "png:color-type", is_grey ? "0" : "2");
    MagickSetOption(wand(), "png:bit-depth", "8");
    // The reader may note an odd kind of samples here, such as floating point, while whole numbers
    // of 8 bits are wanted.
    MagickDeleteImageProperty(wand(), "quantum:format");
    check(MagickSetImageDepth(wand(), 8), unwritable);
}

void picture::write_back(cstr file, int format) {
    constexpr std::size_t fine = 95;
    MagickResetImagePage(wand(), "0x0+0+0");
    if (MagickGetImageCompression(wand()) == JPEGCompression) { // for others it is a measure of effort
        MagickSetOption(wand(), "jpeg:sampling-factor", "1x1");
        // Coding again loses detail, so a quality of 80 is raised to 95, while 98 stays. The
        // sampling factor above keeps colours at full resolution.
        MagickSetImageCompressionQuality(wand(), std::max(fine, MagickGetImageCompressionQuality(wand())));
    }
    MagickSetCompression(wand(), MagickGetImageCompression(wand()));
    write(file, tvk_get_img_ext(format));
}

void picture::write_tiff(cstr file, page_dpi_t dpi) {
    MagickResetImagePage(wand(), "0x0+0+0");
    // The pixels are written as they lie, and an orientation taken over from the source would make
    // readers turn them once more.
    MagickSetImageOrientation(wand(), TopLeftOrientation);
    // The unit goes with the numbers: if the source counted per centimetre, 300 would otherwise be
    // read as 762 per inch.
    MagickSetImageUnits(wand(), PixelsPerInchResolution);
    MagickSetImageResolution(wand(), dpi.x, dpi.y);
    MagickSetCompression(wand(), NoCompression);
    MagickSetImageCompression(wand(), NoCompression);
    // Three samples of less than 8 bits, which a page of few colours may become, are known to few programs.
    Image *const image = GetImageFromMagickWand(wand());
    if (image->depth < 8 && IdentifyImageGray(image, &image->exception) == UndefinedType)
        MagickSetImageDepth(wand(), 8);
    write(file, "tiff");
}

// Scales this picture for good, so the full image has to be written before. describe relies on it
// when it asks for the preview's width and height.
void picture::write_preview(cstr file) {
    const auto [width, height] = preview_size(this->width(), this->height());
    check(MagickScaleImage(wand(), std::size_t(width), std::size_t(height)), unwritable);
    if (MagickGetImageColorspace(wand()) == CMYKColorspace)
        MagickTransformImageColorspace(wand(), sRGBColorspace);
    // Profiles and texts would add to a small file; they go after the colours have been converted.
    MagickStripImage(wand());
    MagickSetImageCompressionQuality(wand(), 85);
    write(file, "jpeg");
}

void picture::check(bool done, const lingo_text &otherwise) const {
    if (done)
        return;
    // The library's own words go to the log alone; the operator sees `otherwise`. The text is
    // released before the throw, which would skip it.
    ExceptionType type;
    char *text = MagickGetException(wand(), &type);
    LogPrint(1, "page_work: ERROR %s: %s\n", otherwise.text, text);
    MagickRelinquishMemory(text);
    throw failure(otherwise);
}

// Through memory, since the library does not report every failed write.
void picture::write(cstr file, const char *coder) {
    std::size_t size = 0;
    const std::string name = std::string(coder) + ":page"; // the name outweighs the format
    MagickSetFilename(wand(), name.c_str());
    MagickSetImageFilename(wand(), name.c_str());
    MagickSetImageFormat(wand(), coder);
    std::unique_ptr<void, decltype(&MagickRelinquishMemory)> bytes(MagickGetImageBlob(wand(), &size),
                                                                   MagickRelinquishMemory);
    // Without bytes no file is written, so a failed coding does not leave an empty one that looks
    // finished.
    check(bytes && size
              && tvk_copy_mem_to_file({static_cast<const char *>(bytes.get()), size}, file, COPY_SHARED) == 0,
          unwritable);
}

} // namespace ktl::pages
