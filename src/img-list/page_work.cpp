#include "img-list/page_work.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "folpdf/srgb_profile.h"
#include "image/png_reader.h"
#include "image/tvk_img_check.h"
#include "img-list/page_files.h"
#include "img-list/page_info.h"

#include <climits>
#include <cmath>
#include <ctime>
#include <mutex>
#include <png.h>
#include <stdexcept>
#include <thread>
#include <wand/MagickWand.h>

using namespace ktl::pages;

namespace {

constexpr double preview_side = 1000;
constexpr page_dpi_t usual_dpi = {300, 300};

constexpr lingo_text unreadable("img_mng", "The image cannot be read");
constexpr lingo_text unwritable("img_mng", "The image cannot be written. Is the disk full?");

struct failure : std::runtime_error {
    explicit failure(const lingo_text &text) : std::runtime_error(text.str()) {}
};

// The library's name for a format that it is to read; null for all others.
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

// Only the first would be shown and finalized. Thumbnails do not count, whether they are marked or not.
bool has_further_pages(cstr file) {
    const tiff_ptr tiff(tvk_TIFFOpen(file, "rm"));
    auto field = [&](std::uint32_t tag) {
        std::uint32_t value = 0;
        TIFFGetField(tiff.get(), tag, &value);
        return value;
    };
    const std::uint32_t width = tiff ? field(TIFFTAG_IMAGEWIDTH) : 0;
    while (tiff && TIFFReadDirectory(tiff.get()))
        if (!(field(TIFFTAG_SUBFILETYPE) & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK))
            && field(TIFFTAG_IMAGEWIDTH) > width / 2 + 1)
            return true;
    return false;
}

// Whether every output format takes a file as it is, unless it is CMYK. Each kind that one of them refuses
// would cost the whole book its finalize.
bool is_deliverable(cstr file, int format) {
    if (format == IMG_TYPE_PNG) {
        const ktl::unique_file stream(tvk_fopen(file, "rb"));
        return !stream || !(png_reader(stream.get()).color_type & PNG_COLOR_MASK_ALPHA);
    }
    if (format == IMG_TYPE_PGM || format == IMG_TYPE_PPM) {
        const ktl::unique_file stream(tvk_fopen(file, "rb"));
        tvk_pnm_header_t header;
        return !stream || tvk_pnm_get_header(stream.get(), header) != 0 || header.max == 255;
    }
    const tiff_ptr tiff(format == IMG_TYPE_TIFF ? tvk_TIFFOpen(file, "r") : nullptr);
    if (!tiff)
        return true;
    std::uint16_t samples = 1;
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFRGBAImage pixels{}; // refuses samples of odd kinds: floating point, 12 or 32 bits
    char why[1024];
    if (samples == 2 || !TIFFRGBAImageBegin(&pixels, tiff.get(), 1, why)) // it passes over the alpha of grey
        return false;
    TIFFRGBAImageEnd(&pixels);
    return true;
}

// An image in memory. The library gets streams and a fixed coder: it would find commands in a file's name.
class picture {
public:
    // With `small` a JPEG is decoded just large enough for a preview.
    picture(cstr file, int format, const ktl::stop_flag &stop, bool small = false) {
        static std::once_flag started;
        std::call_once(started, MagickWandGenesis);
        wand_.reset(NewMagickWand());
        MagickSetProgressMonitor(wand(), go_on, const_cast<ktl::stop_flag *>(&stop));
        if (small)
            MagickSetOption(wand(), "jpeg:size", "1000x1000");
        ktl::unique_file stream(coder_of(format) ? tvk_fopen(file, "rb") : nullptr);
        check(stream && MagickSetFilename(wand(), (std::string(coder_of(format)) + ":page[0]").c_str())
                  && MagickReadImageFile(wand(), stream.get()) && MagickGetNumberImages(wand()) > 0,
              unreadable);
        // Of a JPEG that ends early the library makes a picture with a grey rest, and only warns.
        const char *warning = GetImageFromMagickWand(wand())->exception.reason;
        check(!warning || !::strcasestr(warning, "premature end"), unreadable);
    }
    picture(picture &&) = default;
    picture &operator=(picture &&) = default;
    picture(const picture &other) : wand_(CloneMagickWand(other.wand()), DestroyMagickWand) {}

    int width() const { return int(MagickGetImageWidth(wand())); }
    int height() const { return int(MagickGetImageHeight(wand())); }

    bool is_cmyk() const { return MagickGetImageColorspace(wand()) == CMYKColorspace; }
    // Not as its pixels lie in the file; programs turn it when they show it.
    bool is_turned() const { return GetImageFromMagickWand(wand())->orientation > TopLeftOrientation; }

    // Zeros when the file does not tell.
    page_dpi_t dpi() const {
        double x = 0, y = 0;
        MagickGetImageResolution(wand(), &x, &y);
        const ResolutionType unit = MagickGetImageUnits(wand());
        const double inch = unit == PixelsPerCentimeterResolution ? 2.54 : unit == PixelsPerInchResolution;
        auto dots = [inch](double count) {
            return count * inch >= 2 && count * inch < 1e6 ? int(std::lround(count * inch)) : 0;
        };
        return {dots(x), dots(y) ? dots(y) : dots(x)};
    }

    int pdf_colormode() const {
        const Image &image = *GetImageFromMagickWand(wand());
        if (image.colorspace == GRAYColorspace)
            return image.depth == 1 ? 2 : 0;
        return image.storage_class == PseudoClass ? 6 : 1;
    }

    // As a scanner's settings describe such a file. Finalize writes the page so again after a change.
    std::string tiff_settings() const {
        const CompressionType coding = MagickGetImageCompression(wand());
        const char *name = coding == Group4Compression || coding == FaxCompression ? "g4"
                           : coding == LZWCompression || coding == RLECompression  ? "lzw"
                           : coding == ZipCompression                              ? "deflate"
                           : coding == JPEGCompression                             ? "jpeg"
                                                                                   : "none";
        return ktl::format("fileformat:tiff+tiff_compr:%s", name)
               + (pdf_colormode() == 2 ? "+colormode:lineart" : "");
    }

    void crop(const tool_area_t &area) {
        const int left = std::max(area.x, 0), right = std::min(area.x + area.w, width());
        const int top = std::max(area.y, 0), bottom = std::min(area.y + area.h, height());
        check(right > left && bottom > top, lingo_text("img_mng", "The area lies outside the image"));
        const bool is_whole = right - left == width() && bottom - top == height();
        check(MagickResetImagePage(wand(), "0x0+0+0")
                  && (is_whole // spares a copy
                      || MagickCropImage(wand(), std::size_t(right - left), std::size_t(bottom - top), left,
                                         top)),
              unwritable);
    }

    void rotate(double degrees) {
        const pixel_ptr paper = white();
        const bool had_alpha = MagickGetImageAlphaChannel(wand());
        check(MagickRotateImage(wand(), paper.get(), degrees)
                  && (had_alpha || MagickSetImageAlphaChannel(wand(), DeactivateAlphaChannel)),
              unwritable);
    }

    // To the finer resolution on both axes.
    void make_square(page_dpi_t &dpi) {
        const int finer = std::max(dpi.x, dpi.y);
        auto scaled = [finer](int side, int dots) { return std::size_t(std::int64_t(side) * finer / dots); };
        check(MagickResizeImage(wand(), scaled(width(), dpi.x), scaled(height(), dpi.y), TriangleFilter, 1),
              unwritable);
        dpi = {finer, finer};
    }

    // Turns the pixels as the file says that it is to be shown.
    void make_upright() {
        const bool is_on_its_side = GetImageFromMagickWand(wand())->orientation >= LeftTopOrientation;
        double x = 0, y = 0;
        MagickGetImageResolution(wand(), &x, &y);
        check(MagickAutoOrientImage(wand()), unwritable);
        if (is_on_its_side)
            MagickSetImageResolution(wand(), y, x);
    }

    // Makes RGB or grey of 8 bits on white paper.
    void make_deliverable() {
        const pixel_ptr paper = white();
        if (MagickGetImageAlphaChannel(wand()))
            check(MagickSetImageBackgroundColor(wand(), paper.get())
                      && MagickSetImageAlphaChannel(wand(), RemoveAlphaChannel)
                      && MagickSetImageAlphaChannel(wand(), DeactivateAlphaChannel),
                  unwritable);
        if (is_cmyk()) {
            const std::string_view rgb = sRGBcolorspace();
            std::size_t size = 0;
            MagickRelinquishMemory(MagickGetImageProfile(wand(), "icc", &size));
            if (size > 0)
                MagickProfileImage(wand(), "icc", rgb.data(), rgb.size());
            if (is_cmyk()) // without a profile, or with a useless one
                check(MagickTransformImageColorspace(wand(), sRGBColorspace), unwritable);
            MagickRelinquishMemory(MagickRemoveImageProfile(wand(), "icc", &size));
        }
        const bool is_grey = MagickGetImageColorspace(wand()) == GRAYColorspace;
        MagickSetOption(wand(), "png:color-type", is_grey ? "0" : "2");
        MagickSetOption(wand(), "png:bit-depth", "8");
        MagickDeleteImageProperty(wand(), "quantum:format");
        check(MagickSetImageDepth(wand(), 8), unwritable);
    }

    // Replaces the file that it was read from, in the same format.
    void write_back(cstr file, int format) {
        constexpr std::size_t fine = 95;
        MagickResetImagePage(wand(), "0x0+0+0");
        if (MagickGetImageCompression(wand()) == JPEGCompression) { // for others it is a measure of effort
            MagickSetOption(wand(), "jpeg:sampling-factor", "1x1");
            MagickSetImageCompressionQuality(wand(),
                                             std::max(fine, MagickGetImageCompressionQuality(wand())));
        }
        MagickSetCompression(wand(), MagickGetImageCompression(wand()));
        write(file, tvk_get_img_ext(format));
    }

    void write_tiff(cstr file, page_dpi_t dpi) {
        MagickResetImagePage(wand(), "0x0+0+0");
        MagickSetImageOrientation(wand(), TopLeftOrientation);
        MagickSetImageUnits(wand(), PixelsPerInchResolution);
        MagickSetImageResolution(wand(), dpi.x, dpi.y);
        MagickSetCompression(wand(), NoCompression);
        MagickSetImageCompression(wand(), NoCompression);
        write(file, "tiff");
    }

    // Leaves the picture at the preview's size.
    void write_preview(cstr file) {
        const double scale = std::min(1.0, preview_side / std::max(width(), height()));
        auto scaled = [&](int side) { return std::size_t(std::max(1L, std::lround(side * scale))); };
        check(MagickScaleImage(wand(), scaled(width()), scaled(height())), unwritable);
        if (MagickGetImageColorspace(wand()) == CMYKColorspace)
            MagickTransformImageColorspace(wand(), sRGBColorspace);
        MagickStripImage(wand());
        MagickSetImageCompressionQuality(wand(), 85);
        write(file, "jpeg");
    }

private:
    using pixel_ptr = std::unique_ptr<PixelWand, decltype(&DestroyPixelWand)>;
    static pixel_ptr white() {
        pixel_ptr colour(NewPixelWand(), DestroyPixelWand);
        PixelSetColor(colour.get(), "white");
        return colour;
    }
    static MagickBooleanType go_on(const char *, MagickOffsetType, MagickSizeType, void *stop) {
        return static_cast<const ktl::stop_flag *>(stop)->is_set() ? MagickFalse : MagickTrue;
    }

    MagickWand *wand() const { return wand_.get(); }

    void check(bool done, const lingo_text &otherwise) const {
        if (done)
            return;
        ExceptionType type;
        char *text = MagickGetException(wand(), &type);
        LogPrint(1, "page_work: ERROR %s: %s\n", otherwise.text, text);
        MagickRelinquishMemory(text);
        throw failure(otherwise);
    }

    // Through memory, since the library does not report every failed write.
    void write(cstr file, const char *coder) {
        std::size_t size = 0;
        const std::string name = std::string(coder) + ":page"; // the name outweighs the format
        MagickSetFilename(wand(), name.c_str());
        MagickSetImageFilename(wand(), name.c_str());
        MagickSetImageFormat(wand(), coder);
        std::unique_ptr<void, decltype(&MagickRelinquishMemory)> bytes(MagickGetImageBlob(wand(), &size),
                                                                       MagickRelinquishMemory);
        check(bytes && size
                  && tvk_copy_mem_to_file({static_cast<const char *>(bytes.get()), size}, file, COPY_SHARED)
                         == 0,
              unwritable);
    }

    std::unique_ptr<MagickWand, decltype(&DestroyMagickWand)> wand_{nullptr, DestroyMagickWand};
};

// Collects the files of one page after the other.
class page_maker {
public:
    page_maker(cstr capture, prepared_pages &result) : capture_(capture.str()), result_(result) {}

    void begin(const img_list_entry_t &like) {
        like_ = like;
        result_.pages.emplace_back();
    }

    std::string new_file(int typ) {
        result_.pages.back().push_back({img_store_tmp_file(capture_), typ, IMG_ACTION_MOVE_SYNCED,
                                        like_.format, like_.split_count, like_.split_page, like_.side,
                                        like_.scan_time});
        return *result_.pages.back().back().file;
    }

    std::string copy(cstr source, int typ) {
        const std::string file = new_file(typ);
        if (tvk_copy_file(source, file, COPY_SHARED) != 0)
            throw failure(tvk_access(source, R_OK) == 0 ? unwritable : unreadable);
        return file;
    }

    // Makes the preview of `image`, and has the info file tell of both.
    void describe(ktl_cfg_t &info, picture &image, cstr file, int width, int height, page_dpi_t dpi) {
        ktl_cfg_id_set_str(&info.item, "format", tvk_get_img_ext(like_.format));
        ktl_cfg_id_set_int(&info.item, "format_id", like_.format);
        page_info_set_picture(info, "image", file, width, height, dpi);
        const std::string preview = new_file(IMG_DATA_PREVIEW);
        image.write_preview(preview);
        page_info_set_picture(info, "preview", preview, image.width(), image.height(),
                              {int(std::int64_t(dpi.x) * image.width() / width),
                               int(std::int64_t(dpi.y) * image.height() / height)});
        info.version = 2;
        if (ktl_cfg_write(&info) != 0)
            throw failure(unwritable);
    }

private:
    std::string capture_;
    prepared_pages &result_;
    img_list_entry_t like_;
};

// The library may hand back a half-made picture after a stop.
void check_stop(const ktl::stop_flag &stop) {
    if (stop.is_set())
        throw failure(lingo_text("img_mng", "Stopped"));
}

template <typename Work>
prepared_pages prepare(cstr capture, Work work) {
    prepared_pages result;
    // On a thread that ends with the work: the library leaves libtiff a handler that points to its records
    // for that thread, and would crash the next reader of a damaged file there.
    std::jthread([&] {
        try {
            page_maker maker(capture, result);
            work(maker, result);
        } catch (const failure &error) {
            result.error = error.what();
        }
    }).join();
    return result;
}

} // namespace

prepared_pages::~prepared_pages() {
    for (const img_page_data_t &page : pages)
        for (const img_data_t &data : page)
            if (data.file)
                tvk_unlink(data.file);
}

prepared_pages prepare_import(cstr capture, cstr file, const ktl::stop_flag &stop) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &) {
        const int format = tvk_read_img_format(file);
        if (!coder_of(format))
            throw failure(format < 0 ? unreadable
                                     : lingo_text("img_mng", "This file format cannot be imported"));
        if (format == IMG_TYPE_TIFF && has_further_pages(file))
            throw failure(lingo_text("img_mng", "The file holds more than one page"));
        maker.begin({.format = format, .scan_time = std::uint32_t(std::time(nullptr))});
        const std::string copy = maker.copy(file, IMG_DATA_IMAGE);
        const bool is_jpeg = std::string_view(coder_of(format)) == "jpeg";
        int width = 0, height = 0;
        auto read = [&] {
            const bool reduced = is_jpeg && tvk_img_check_get_wh(copy, width, height)
                                 && std::min(width, height) > preview_side;
            picture image(copy, format, stop, reduced);
            if (!reduced)
                width = image.width(), height = image.height();
            return image;
        };
        bool is_taken = is_deliverable(copy, format); // before the library has changed libtiff's handlers
        picture image = read();
        is_taken = is_taken && !image.is_cmyk();
        if (!is_taken || image.is_turned()) {
            picture whole(copy, format, stop);
            whole.make_upright();
            if (!is_taken)
                whole.make_deliverable();
            check_stop(stop);
            whole.write_back(copy, format);
            image = read();
        }
        std::shared_ptr<ktl_cfg_t> info = page_info_open(maker.new_file(IMG_DATA_INFO));
        ktl_cfg_id_set_int(&info->item, "pdf_colormode", image.pdf_colormode());
        ktl_cfg_id_set_int(&info->item, "pdf_compr", is_jpeg);
        if (format == IMG_TYPE_TIFF)
            ktl_cfg_id_set_str(&info->item, "settings", image.tiff_settings());
        maker.describe(*info, image, copy, width, height, image.dpi().x ? image.dpi() : usual_dpi);
    });
}

prepared_pages prepare_duplicate(cstr capture, const img_list_entry_t &page) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &result) {
        maker.begin(page);
        for (const content_kind &kind : contents) {
            const std::string file = path_of(capture, kind.typ, page.image.str());
            if (page.flag & kind.flag && (kind.typ == IMG_DATA_IMAGE || tvk_exists(file)))
                maker.copy(file, kind.typ);
        }
        if (const std::string values = path_of(capture, IMG_DATA_PAGE_INDEX, page.image.str());
            tvk_exists(values))
            maker.copy(values, IMG_DATA_PAGE_INDEX);
        if (page.flag & IMG_FLAG_PLACEHOLDER)
            result.pages.back().push_back({.typ = IMG_DATA_PLACEHOLDER});
    });
}

prepared_pages prepare_rescan(cstr capture, const img_list_entry_t &page, std::vector<tool_area_t> areas,
                              double degrees, const ktl::stop_flag &stop) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &) {
        const std::string source = path_of(capture, IMG_DATA_IMAGE, page.image.str());
        picture whole(source, tvk_read_img_format(source), stop);
        const page_dpi_t own_dpi = whole.dpi();
        if (areas.empty())
            areas.push_back({.w = whole.width(), .h = whole.height()});
        img_list_entry_t like = page;
        like.format = IMG_TYPE_TIFF;
        for (const tool_area_t &area : areas) {
            maker.begin(like);
            std::shared_ptr<ktl_cfg_t> info =
                page_info_open(maker.copy(path_of(capture, IMG_DATA_INFO, page.image.str()), IMG_DATA_INFO));
            page_dpi_t dpi = own_dpi;
            if (const int told = ktl_cfg_id_get_int(&info->item, "image_dpi", 0); told > 1 && dpi.is_square())
                dpi = {told, told}; // the info file has one value for both axes
            else if (dpi.x == 0)
                dpi = usual_dpi;
            picture part = &area == &areas.back() ? std::move(whole) : picture(whole);
            part.crop(area);
            const bool is_right_angle = std::fmod(degrees, 90) == 0;
            if (!is_right_angle && !dpi.is_square())
                part.make_square(dpi);
            if (std::fmod(degrees, 360) != 0)
                part.rotate(degrees);
            if (is_right_angle && std::fmod(degrees, 180) != 0)
                std::swap(dpi.x, dpi.y);
            const std::string file = maker.new_file(IMG_DATA_IMAGE);
            part.write_tiff(file, dpi);
            if (!area.name.empty())
                ktl_cfg_id_set_str(&info->item, "masking_name", area.name);
            ktl_cfg_id_set_int(&info->item, "pdf_compr", 0);
            maker.describe(*info, part, file, part.width(), part.height(), dpi);
        }
        check_stop(stop);
    });
}
