/*
 * Makes the image, preview and info files of new pages for import, duplication, and cutting or
 * turning. The three entry points hand their steps to prepare, which runs them on a thread, waits
 * for it, and turns a thrown failure into the error text of the result. Meanwhile page_maker
 * enters new files in that result, whose destructor deletes what is left. Pixels go one of two
 * ways: decode and write_tiff for plain images at right angles, and the slower class picture for
 * the rest.
 */
#include "img-list/page_work.h"

#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "image/load/tvk_img_load.h"
#include "image/png_reader.h"
#include "image/pyramid.h"
#include "image/tiff_output.h"
#include "image/turned_lines.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "img-list/page_files.h"
#include "img-list/page_index.h"
#include "img-list/picture.h"

#include <cmath>
#include <ctime>
#include <thread>

using namespace ktl::pages;

namespace {

// Stands in where neither the image nor its info file tells a resolution.
constexpr page_dpi_t usual_dpi = {300, 300};

// Whether every output format takes a file as it is, unless it is CMYK. To be asked before `picture` has read
// a TIFF file, since that changes libtiff's handlers. Each kind that one of them refuses would cost the whole
// book its finalize.
bool is_deliverable(cstr file, int format) {
    // A file that does not open counts as deliverable here; reading it as a picture afterwards
    // reports the failure.
    if (format == IMG_TYPE_PNG) {
        const ktl::unique_file stream(tvk_fopen(file, "rb"));
        return !stream || !png_reader(stream.get()).is_transparent;
    }
    // A header with a maximum of 15 or 65535 is refused, as its samples do not span 0 to 255. PBM
    // has no maximum and is not asked.
    if (format == IMG_TYPE_PGM || format == IMG_TYPE_PPM) {
        const ktl::unique_file stream(tvk_fopen(file, "rb"));
        tvk_pnm_header_t header;
        return !stream || tvk_pnm_get_header(stream.get(), header) != 0 || header.max == 255;
    }
    const tiff_ptr tiff(format == IMG_TYPE_TIFF ? tvk_TIFFOpen(file, "r") : nullptr);
    if (!tiff)
        return true;
    std::uint16_t samples = 1, kind = SAMPLEFORMAT_UINT;
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLEFORMAT, &kind);
    TIFFRGBAImage pixels{}; // refuses samples of odd kinds: floating point, 12 or 32 bits
    // libtiff writes its reason here and expects room for 1024 characters.
    char why[1024];
    // It passes over the alpha of grey and over the sign of samples.
    if (samples == 2 || kind != SAMPLEFORMAT_UINT || !TIFFRGBAImageBegin(&pixels, tiff.get(), 1, why))
        return false;
    TIFFRGBAImageEnd(&pixels);
    return true;
}

bool is_group4(cstr file) {
    // The m in the mode keeps libtiff from mapping the file into memory.
    const tiff_ptr tiff(tvk_read_img_format(file) == IMG_TYPE_TIFF ? tvk_TIFFOpen(file, "rm") : nullptr);
    std::uint16_t compression = COMPRESSION_NONE;
    return tiff && TIFFGetField(tiff.get(), TIFFTAG_COMPRESSION, &compression)
           && compression == COMPRESSION_CCITTFAX4;
}

// The library may hand back a half-made picture after a stop.
void check_stop(const ktl::stop_flag &stop) {
    if (stop.is_set())
        throw failure(lingo_text("img_mng", "Stopped"));
}

// A colour image that has no colours as grey, null for any other.
std::shared_ptr<tvk_img_t> as_grey(const tvk_img_t &image) {
    // Null also comes back for an image that is grey already and when memory is short; the caller
    // then goes on with the image it has. A pixel of 10, 10, 10 becomes one byte of 10, while 10,
    // 10, 11 ends the search at once, so a colourful page costs little.
    const std::shared_ptr<tvk_img_t> grey =
        image.imgBpp == 24 ? tvk_img_new(image.imgWidth, image.imgHeight, 8, 4, IMG_TYP_GREY) : nullptr;
    for (int y = 0; grey && y < image.imgHeight; y++) {
        // Lines are found through imgBpl, since they may be padded beyond their pixels.
        const std::uint8_t *from = &image.imgMemory[y * image.imgBpl];
        std::uint8_t *to = &grey->imgMemory[y * grey->imgBpl];
        for (const std::uint8_t *end = from + 3 * image.imgWidth; from < end; from += 3) {
            if (from[0] != from[1] || from[0] != from[2])
                return nullptr;
            *to++ = from[0];
        }
    }
    return grey;
}

// Null for what only the image library can read.
std::shared_ptr<tvk_img_t> decode(cstr file, const ktl::stop_flag &stop, int least_width = 0) {
    const decoded_t decoded = load_picture(file, stop, least_width);
    // Asked before ends_early, so that a picture cut short by a stop is not reported as an
    // unreadable file.
    check_stop(stop);
    if (decoded.ends_early)
        throw failure(unreadable);
    return decoded.image;
}

// Leaves what lies inside the image.
void fit_into(tool_area_t &area, int width, int height) {
    // Right and bottom are taken before x and y move. An area with x = -20 and w = 100 in a wide
    // image ends at 80 and keeps a width of 80; had x been set to 0 first, it would end at 100. An
    // area wholly outside comes out with a width or height of zero or less.
    const int right = std::min(area.x + area.w, width), bottom = std::min(area.y + area.h, height);
    area.x = std::max(area.x, 0);
    area.y = std::max(area.y, 0);
    area.w = right - area.x;
    area.h = bottom - area.y;
    if (area.w <= 0 || area.h <= 0)
        throw failure(lingo_text("img_mng", "The area lies outside the image"));
}

// The whole image at a preview's size, turned.
picture preview_of(std::shared_ptr<tvk_img_t> image, int turns) {
    // The image is shrunk first and turned afterwards, so that few pixels have to be turned. An
    // image of 2000 x 3000 is drawn at 667 x 1000, and a quarter turn makes it 1000 x 667, which
    // write_preview then finds to be the right size.
    const auto [width, height] = preview_size(image->imgWidth, image->imgHeight);
    const std::shared_ptr<tvk_img_t> small = tvk_img_new(width, height, 24, 1, IMG_TYP_RGB);
    if (!small)
        throw failure(unwritable);
    pyramid(std::move(image))
        .draw(width, height, {.m = small->imgMemory.get(), .bpl = small->imgBpl, .w = width, .h = height});
    return picture(*small, turns);
}

// The image itself when the area is all of it.
std::shared_ptr<tvk_img_t> cut_out(std::shared_ptr<tvk_img_t> image, const tool_area_t &area) {
    // The caller gets the very image it passed in and must not write into it, because further
    // areas may be cut from the same one.
    if (area.w == image->imgWidth && area.h == image->imgHeight)
        return image;
    const std::shared_ptr<tvk_img_t> part = tvk_img_new(area.w, area.h, image->imgBpp, 4, image->imgTyp);
    if (!part)
        throw failure(unwritable);
    // Pixels have one byte or three; whatever is not 8 bits is copied as 24.
    const std::uint32_t bytes = std::uint32_t(image->imgBpp / 8);
    (bytes == 1 ? tvk_bitblt_08
                : tvk_bitblt_24)({.m = image->imgMemory.get(),
                                  .bpl = image->imgBpl,
                                  .x = area.x,
                                  .y = area.y,
                                  .w = area.w,
                                  .h = area.h,
                                  .bpp = bytes},
                                 {.m = part->imgMemory.get(), .bpl = part->imgBpl, .bpp = bytes});
    return part;
}

constexpr unsigned shared_file_mode = 0664; // as that of other images

enum class coding { none, group4 };

// Tags and strips are those of the converter that finalize calls: a page that is wanted so is delivered by
// copying it.
void write_tiff(cstr file, const tvk_img_t &image, int turns, const picture &source, page_dpi_t dpi,
                coding coding) {
    const bool is_lineart = source.is_lineart(), is_group4 = coding == coding::group4;
    // Group 4 is written as min-is-white, where a 1 is black, so grey 0 sets the bit. Uncompressed
    // lineart is min-is-black, and there 255 sets it.
    const std::uint8_t set_bit = is_group4 ? 0 : 255;
    const int channels = image.imgBpp / 8;
    const auto [width, height] = turned_size(image, turns);
    // Bits are packed into whole bytes: a lineart line of 2481 pixels takes 311.
    const int stored_line = is_lineart ? (width + 7) / 8 : width * channels;
    // Uncompressed strips hold about a megabyte, in steps of 16 lines. A grey page 2480 wide has
    // room for 422 lines and gets 416. A very long line still gets 16, and a low image gets no
    // more than its height.
    const int band = std::min(std::max((1 << 20) / stored_line / 16, 1) * 16, height);
    tiff_output out(file, "w", shared_file_mode);
    TIFF *const tiff = out.tiff();
    bool written = tiff;
    // After the first failure the remaining tags are passed over, as are the lines, and the one
    // test at the end throws.
    auto set = [&](auto tag, auto... value) { written = written && TIFFSetField(tiff, tag, value...); };
    set(TIFFTAG_IMAGEWIDTH, width);
    set(TIFFTAG_IMAGELENGTH, height);
    set(TIFFTAG_BITSPERSAMPLE, is_lineart ? 1 : 8);
    set(TIFFTAG_SAMPLESPERPIXEL, channels);
    set(TIFFTAG_COMPRESSION, is_group4 ? COMPRESSION_CCITTFAX4 : COMPRESSION_NONE);
    set(TIFFTAG_PHOTOMETRIC, is_group4       ? PHOTOMETRIC_MINISWHITE
                             : channels == 1 ? PHOTOMETRIC_MINISBLACK
                                             : PHOTOMETRIC_RGB);
    set(TIFFTAG_FILLORDER, FILLORDER_MSB2LSB);
    set(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    set(TIFFTAG_ROWSPERSTRIP, is_group4 ? height : band);
    set(TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    set(TIFFTAG_XRESOLUTION, double(dpi.x));
    set(TIFFTAG_YRESOLUTION, double(dpi.y));
    set(TIFFTAG_PAGENUMBER, 0, 1);
    // Comes before the first line, since libtiff may refuse to change tags once it has begun to
    // write pixels.
    if (tiff)
        source.tell_about(tiff);

    // Turned lines are fetched in blocks, so memory is needed for 64 of them and not for a second
    // page: 158720 bytes for a grey page 2480 wide.
    constexpr int at_once = 64;
    const std::size_t line = std::size_t(width) * channels;
    std::vector<std::uint8_t> lines(line * at_once), bits(is_lineart ? stored_line : 0);
    for (int y = 0; written && y < height; y++) {
        if (y % at_once == 0)
            get_turned_lines(image, turns, y, std::min(at_once, height - y), lines.data());
        std::uint8_t *row = &lines[y % at_once * line];
        if (is_lineart)
            tvk_img_gray_to_bit(row, bits.data(), set_bit, width);
        written = TIFFWriteScanline(tiff, is_lineart ? bits.data() : row, std::uint32_t(y)) == 1;
    }
    // The order matters: the directory makes the lines findable and has to be in the file before
    // it is committed. An earlier failure skips both steps.
    if (!written || !TIFFWriteDirectory(tiff) || !out.commit(true))
        throw failure(unwritable);
}

// Finalize codes a changed page as its original was, but a copy of it has none and is delivered as it lies.
void unpack_group4(cstr file, cstr copy) {
    const ktl::stop_flag never;
    // The header is enough here: it supplies the resolution, the profiles and whether the page is
    // lineart, while the pixels come from decode.
    const picture source(file, IMG_TYPE_TIFF, picture::header, never);
    const std::shared_ptr<tvk_img_t> image = decode(file, never);
    if (!image)
        throw failure(unreadable);
    write_tiff(copy, *image, 0, source, source.dpi(), coding::none);
}

// Collects the files of one page after the other.
class page_maker {
public:
    page_maker(cstr capture, prepared_pages &result) : capture_(capture.str()), result_(result) {}

    // Has to be called before the first new_file of a page, which adds to the last page of the
    // result and takes format, side and scan time from `like`.
    void begin(const img_list_entry_t &like) {
        like_ = like;
        result_.pages.emplace_back();
    }

    // The file is entered in the result before anything is written to it, so a half-written one is
    // deleted too when a later step throws.
    std::string new_file(int typ) {
        result_.pages.back().push_back({img_store_tmp_file(capture_), typ, IMG_ACTION_MOVE_SYNCED,
                                        like_.format, like_.split_count, like_.split_page, like_.side,
                                        like_.scan_time});
        return *result_.pages.back().back().file;
    }

    std::string copy(cstr source, int typ) {
        const std::string file = new_file(typ);
        // The source is tested after the failure just to tell the operator which of the two files
        // is to blame.
        if (tvk_copy_file(source, file, COPY_SHARED) != 0)
            throw failure(tvk_access(source, R_OK) == 0 ? unwritable : unreadable);
        return file;
    }

    // Writes the preview, and has the info file tell of it and of the image.
    void describe(ktl_cfg_t &info, picture &preview, cstr file, int width, int height, page_dpi_t dpi) {
        ktl_cfg_id_set_str(&info.item, "format", tvk_get_img_ext(like_.format));
        ktl_cfg_id_set_int(&info.item, "format_id", like_.format);
        page_info_set_picture(info, "image", file, width, height, dpi);
        // write_preview scales the picture itself down, so the width and height asked for below
        // are those of the preview. With 300 dpi, an image of 2480 x 3508 has a preview of 707 x
        // 1000, which gets 85 dpi. The product is taken in 64 bits, as a large resolution times a
        // side could overflow an int.
        const std::string preview_file = new_file(IMG_DATA_PREVIEW);
        preview.write_preview(preview_file);
        page_info_set_picture(info, "preview", preview_file, preview.width(), preview.height(),
                              {int(std::int64_t(dpi.x) * preview.width() / width),
                               int(std::int64_t(dpi.y) * preview.height() / height)});
        info.version = 2;
        // Written last, when the sizes of image and preview have been entered.
        if (ktl_cfg_write(&info) != 0)
            throw failure(unwritable);
    }

private:
    std::string capture_;
    prepared_pages &result_;
    img_list_entry_t like_;
};

template <typename Work>
prepared_pages prepare(cstr capture, Work work) {
    prepared_pages result;
    // On a thread that ends with the work: the library leaves libtiff a handler that points to its records
    // for that thread, and would crash the next reader of a damaged file there.
    std::jthread([&] {
        try {
            // The maker holds references to result; that is sound because join ends the thread
            // before prepare returns.
            page_maker maker(capture, result);
            work(maker, result);
        } catch (const failure &error) {
            // The pages made so far stay in the result beside the error, and go with it. The
            // pictures of the work are already destroyed at this point, so the library's temporary
            // files can be cleared.
            result.error = error.what();
            remove_left_files();
        }
    }).join();
    return result;
}

} // namespace

prepared_pages::~prepared_pages() {
    // Moving a result empties the vector it came from, so just the last holder deletes. A
    // placeholder entry has no file and is skipped.
    for (const img_page_data_t &page : pages)
        for (const img_data_t &data : page)
            if (data.file)
                tvk_unlink(data.file);
}

prepared_pages prepare_import(cstr capture, cstr file, const ktl::stop_flag &stop) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &) {
        const int format = tvk_read_img_format(file);
        // A negative format means that the file could not be read as an image; other formats
        // without a coder are known but not taken.
        if (!coder_of(format))
            throw failure(format < 0 ? unreadable
                                     : lingo_text("img_mng", "This file format cannot be imported"));
        if (has_further_pages(file)) // only the first would be shown and finalized
            throw failure(lingo_text("img_mng", "The file holds more than one page"));
        maker.begin({.format = format, .scan_time = std::uint32_t(std::time(nullptr))});
        // From here on the work is done on the copy, which may be rewritten; the operator's file
        // is left as it was.
        const std::string copy = maker.copy(file, IMG_DATA_IMAGE);
        bool is_taken = is_deliverable(copy, format);
        picture image(copy, format, picture::header, stop);
        is_taken = is_taken && !image.is_cmyk();
        // The copy keeps its original bytes unless its kind is refused or its orientation tag asks
        // for a turn. An upright page of an accepted kind thus loses nothing by being coded again.
        if (!is_taken || image.is_turned()) {
            picture whole(copy, format, picture::whole, stop);
            whole.make_upright();
            if (!is_taken)
                whole.make_deliverable();
            // Asked before writing, so that a half-made picture does not replace the copy.
            check_stop(stop);
            whole.write_back(copy, format);
            // The header is read anew because turning may swap the sides, and the other changes
            // may alter the colours.
            image = picture(copy, format, picture::header, stop);
        }
        const int width = image.width(), height = image.height();
        // The preview's width is passed along, as no more detail is needed here. When decode has
        // no image to give, the library reads the whole file instead.
        const std::shared_ptr<tvk_img_t> decoded = decode(copy, stop, preview_size(width, height).first);
        picture preview = decoded ? preview_of(decoded, 0) : picture(copy, format, picture::whole, stop);
        std::shared_ptr<ktl_cfg_t> info = page_info_open(maker.new_file(IMG_DATA_INFO));
        ktl_cfg_id_set_int(&info->item, "pdf_colormode", image.pdf_colormode());
        ktl_cfg_id_set_int(&info->item, "pdf_compr", std::string_view(coder_of(format)) == "jpeg");
        if (format == IMG_TYPE_TIFF)
            ktl_cfg_id_set_str(&info->item, "settings", image.tiff_settings());
        // It is enough to test x: picture::dpi gives y the value of x when y is missing, and a
        // missing x counts as no resolution.
        maker.describe(*info, preview, copy, width, height, image.dpi().x ? image.dpi() : usual_dpi);
    });
}

prepared_pages prepare_duplicate(cstr capture, const img_list_entry_t &page) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &result) {
        maker.begin(page);
        for (const content_kind &kind : contents) {
            // Of a kind that the page's flags name, a missing file is passed over, except for the
            // image: copying that is tried regardless, so that its loss ends the work with an
            // error.
            const std::string file = path_of(capture, kind.typ, page.image.str());
            if (kind.typ == IMG_DATA_IMAGE && page.flag & IMG_FLAG_VIRTUAL_RESCAN && is_group4(file))
                unpack_group4(file, maker.new_file(kind.typ));
            else if (page.flag & kind.flag && (kind.typ == IMG_DATA_IMAGE || tvk_exists(file)))
                maker.copy(file, kind.typ);
        }
        if (const std::string values = path_of(capture, IMG_DATA_PAGE_INDEX, page.image.str());
            tvk_exists(values) && !page_index_copy_local(values, maker.new_file(IMG_DATA_PAGE_INDEX)))
            throw failure(unwritable);
        // A placeholder is an entry without a file; it just marks the new page as one.
        if (page.flag & IMG_FLAG_PLACEHOLDER)
            result.pages.back().push_back({.typ = IMG_DATA_PLACEHOLDER});
    });
}

prepared_pages prepare_rescan(cstr capture, const img_list_entry_t &page, std::vector<tool_area_t> areas,
                              double degrees, const ktl::stop_flag &stop) {
    return prepare(capture, [&](page_maker &maker, prepared_pages &) {
        const std::string source = path_of(capture, IMG_DATA_IMAGE, page.image.str());
        const int format = tvk_read_img_format(source);
        const bool is_right_angle = std::fmod(degrees, 90) == 0;
        // Gives 0 to 3 quarter turns clockwise. For -90 the remainder is -1, plus 4 is 3; for 450
        // it is 1, plus 4 is 5, and the last remainder brings that back to 1. Other angles leave 0
        // here and are turned by picture::rotate.
        const int turns = is_right_angle ? int(std::fmod(degrees / 90, 4) + 4) % 4 : 0;
        const bool is_simple = is_right_angle && is_deliverable(source, format);
        // The header answers what is asked of the file below; pixels are read once, by decode or,
        // when that is ruled out or gives null, by the library.
        picture whole(source, format, picture::header, stop);
        const page_dpi_t own_dpi = whole.dpi();
        const std::shared_ptr<tvk_img_t> decoded =
            is_simple && whole.is_plain() ? decode(source, stop) : nullptr;
        if (!decoded)
            whole = picture(source, format, picture::whole, stop);
        if (areas.empty())
            areas.push_back({.w = whole.width(), .h = whole.height()});
        img_list_entry_t like = page;
        like.format = IMG_TYPE_TIFF;
        for (tool_area_t &area : areas) {
            // Areas are measured on the image before it is turned, so they are fitted to its
            // unturned sides.
            fit_into(area, whole.width(), whole.height());
            maker.begin(like);
            std::shared_ptr<ktl_cfg_t> info =
                page_info_open(maker.copy(path_of(capture, IMG_DATA_INFO, page.image.str()), IMG_DATA_INFO));
            // A value in the info file outweighs that of the image, unless the image has two
            // different ones: a fax of 204 x 98 keeps its own. An image without a resolution
            // counts as square, so it takes the told value, or 300 when none is told.
            page_dpi_t dpi = own_dpi;
            if (const int told = ktl_cfg_id_get_int(&info->item, "image_dpi", 0); told > 1 && dpi.is_square())
                dpi = {told, told}; // the info file has one value for both axes
            else if (dpi.x == 0)
                dpi = usual_dpi;
            // A quarter turn lays the lines the other way: 204 x 98 becomes 98 x 204.
            if (turns % 2)
                std::swap(dpi.x, dpi.y);
            // What is typed while this runs counts: a text that is missing here is taken from the page then.
            for (const char *key : {"user_name", "user_text"})
                ktl_cfg_id_set_str(&info->item, key, "");
            ktl_cfg_id_set_str(&info->item, "masking_name", area.name);
            // A page imported from a JPEG has 1 here, while the new image is a TIFF.
            ktl_cfg_id_set_int(&info->item, "pdf_compr", 0);
            const std::string file = maker.new_file(IMG_DATA_IMAGE);
            if (decoded) {
                std::shared_ptr<tvk_img_t> part = cut_out(decoded, area);
                // Tested for each part, since a colour page may have areas without colour; these
                // then take a third of the space.
                if (const std::shared_ptr<tvk_img_t> grey = as_grey(*part))
                    part = grey;
                const auto [width, height] = turned_size(*part, turns);
                // Grey and colours take longer to be compressed, even by the fastest way, than to be written.
                write_tiff(file, *part, turns, whole, dpi,
                           whole.is_lineart() ? coding::group4 : coding::none);
                picture preview = preview_of(part, turns);
                maker.describe(*info, preview, file, width, height, dpi);
                continue;
            }
            // The last area takes the picture itself, which spares a copy of a large image. After
            // that `whole` is empty and must not be used, so this has to stay behind the other
            // uses of it in the loop.
            picture part = &area == &areas.back() ? std::move(whole) : picture(whole);
            part.crop(area);
            // At a free angle the two axes mix, so different resolutions must be made equal before
            // turning; at a right angle swapping them is enough.
            if (!is_right_angle && !dpi.is_square())
                part.make_square(dpi);
            if (std::fmod(degrees, 360) != 0)
                part.rotate(degrees);
            // The image is written before describe, which shrinks this same picture to a preview.
            // The width and height passed to describe are still those of the full image.
            part.write_tiff(file, dpi);
            maker.describe(*info, part, file, part.width(), part.height(), dpi);
        }
        // Catches a stop during the last steps, after which the files may hold half-made pictures;
        // the failure discards them with the result.
        check_stop(stop);
    });
}
