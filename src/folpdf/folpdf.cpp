/*
 * Writes a PDF document from front to back into an output buffer, without going back to change
 * anything. folpdf_start() writes the header, each page adds six objects whose image bytes the
 * caller streams in between folpdf_new_page() and folpdf_page_end(), and folpdf_finish() adds the
 * shared objects, the table of offsets and the trailer. The state in the handle enforces that
 * order. Objects may refer to numbers that are written later, because each offset is recorded when
 * its object begins; pages also set flags that decide which colour profiles the end must supply.
 */
#include "folpdf/folpdf.h"

#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "folpdf/handle.h"
#include "folpdf/srgb_profile.h"

#include <cinttypes>
#include <cstdarg>
#include <unistd.h>
#include <utility>

namespace {

// Numbers run from 0 to 102399. A page takes six of them, so a document holds fewer than 17,067
// pages.
constexpr std::uint32_t most_objects = 102400;
constexpr std::uint64_t last_offset = 9'999'999'999; // the table of objects has ten digits for it

[[noreturn]] void usage_error(const char *why) {
    except_throw(FOLPDF_ERR_GROUP, FOLPDF_ERR_USAGE, why);
}

// For text only. Image data and profiles go straight to obuffer_push(), since a %s would end at
// their first zero byte.
[[gnu::format(printf, 2, 3)]] void put(folpdf_t *p, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args);
    va_end(args);
    obuffer_push(&p->obuf, text);
}

// For what belongs to a page.
void check_page(const folpdf_t *p, const char *operation) {
    ktl::check_handle(p, operation);
    if (p->state != FOLPDF_STATE_PAGEINPROGRESS)
        except_throwf(FOLPDF_ERR_GROUP, FOLPDF_ERR_USAGE, "%s(): call %sfolpdf_new_page() before this one",
                      operation, p->state == FOLPDF_STATE_NEW ? "folpdf_start() and " : "");
}

// Before anything of the object is written.
void folpdf_update_xref(folpdf_t *p, std::uint32_t number) {
    if (number >= most_objects)
        usage_error("FOLPDF: object index too high");
    std::uint64_t offset = obuffer_get_size(&p->obuf);
    if (offset > last_offset)
        usage_error("FOLPDF: document too large");
    // Objects may come in any order, so growing the table can leave gaps. They hold 0, which also
    // means unused: no object can start at offset 0, where the header is.
    if (number >= p->xref.size())
        p->xref.resize(number + 1);
    if (p->xref[number])
        except_throwf(FOLPDF_ERR_GROUP, FOLPDF_ERR_USAGE, "FOLPDF: object index %u already in use", number);
    p->xref[number] = offset;
}

void folpdf_obj(folpdf_t *p, std::uint32_t number, const std::string &body, bool dictionary) {
    folpdf_update_xref(p, number);
    put(p, "%u 0 obj\r\n%s%s%s\r\nendobj\r\n", number, dictionary ? "<<\r\n" : "", body.c_str(),
        dictionary ? "\r\n>>" : "");
}

// The caller must state the /Length in the dictionary, and it must equal the size of the bytes.
// Streams of unknown size are written by hand with a reference to a length object.
void folpdf_stream(folpdf_t *p, std::uint32_t number, const std::string &dictionary, std::string_view bytes) {
    folpdf_update_xref(p, number);
    put(p, "%u 0 obj\r\n<<\r\n%s\r\n>>\r\nstream\r\n", number, dictionary.c_str());
    obuffer_push(&p->obuf, bytes);
    put(p, "\r\nendstream\r\nendobj\r\n");
}

// ---- Pages

bool is_bitonal(std::uint32_t colormode) {
    return colormode == 2 || colormode == 3 || colormode == 8;
}

bool is_colour(std::uint32_t colormode) {
    return colormode == 1 || colormode == 9 || colormode == 10;
}

// The colours whose parts are multiples of 0x33. They begin again at entry 216.
std::string folpdf_palette() {
    std::string text;
    for (int i = 0; i < 256; i++) {
        // Entry 100 gives 100 / 36 = 2, 16 % 6 = 4 and 100 % 6 = 4, hence 66CCCC.
        int colour = i % 216;
        text += ktl::format("%02X%02X%02X ", colour / 36 * 0x33, colour / 6 % 6 * 0x33, colour % 6 * 0x33);
    }
    return text;
}

std::string colour_space(folpdf_t *p, const folpdf_page_t &page) {
    // Only modes 1 and 9 use the caller's profile; mode 10 counts as colour too but gets
    // /DeviceRGB. The flags set here and below make folpdf_finish() write the objects that are
    // needed, so one page is enough to bring them in.
    if (!p->profile.empty() && (page.colormode == 1 || page.colormode == 9)) {
        p->enable_icc_profile = true;
        return ktl::format("[/ICCBased %u 0 R]", FOLPDF_OBJ_ICCPROFILE);
    }
    p->enable_output_intents = true;
    if (page.colormode != FOLPDF_INDEXED)
        return is_colour(page.colormode) ? "/DeviceRGB" : "/DeviceGray";
    std::string palette;
    for (const tvk_bmp_rgb_quad_t &entry : page.palette)
        palette += ktl::format("%02X%02X%02X ", entry.rgbRed, entry.rgbGreen, entry.rgbBlue);
    // The PDF format wants the highest index, not the number of entries: a palette of 16 gives 15.
    // Without a palette the built-in one of 256 entries is used.
    int last = page.palette.empty() ? 255 : static_cast<int>(page.palette.size()) - 1;
    return ktl::format("[/Indexed /DeviceRGB %d <%s> ]", last,
                       palette.empty() ? folpdf_palette().c_str() : palette.c_str());
}

// /K -1 selects Group 4. The width has to be given, as the decoder would otherwise assume 1728
// columns.
std::string ccitt_filter(const folpdf_page_t &page) {
    return ktl::format(
        "  /Filter /CCITTFaxDecode\r\n  /DecodeParms\r\n  <<\r\n    /K -1\r\n    /Columns %u\r\n"
        "  >>\r\n",
        page.w);
}

constexpr const char *dct_filter = "  /Filter /DCTDecode\r\n";

// Goes by the compression numbers of TIFF, of which two mean deflate. An unknown one throws
// instead of producing an image that no reader could decode.
std::string tiff_filter(const folpdf_page_t &page) {
    switch (page.compression) {
    case 0:
    case 1:
        return "";
    case 4:
        return ccitt_filter(page);
    case 5:
        return "  /Filter /LZWDecode\r\n";
    case 7:
        return dct_filter;
    case 8:
    case 32946:
        return "  /Filter /FlateDecode\r\n";
    }
    except_throwf(FOLPDF_ERR_GROUP, FOLPDF_ERR_USAGE, "folpdf_new_page(): no filter for compression %u",
                  page.compression);
}

std::string decode_and_filter(const folpdf_page_t &page) {
    bool bitonal = is_bitonal(page.colormode);
    std::string decode = !bitonal ? "" : page.minisblack ? "  /Decode [0 1]\r\n" : "  /Decode [1 0]\r\n";
    // Outside TIFF the compression is only a yes or no: the colour mode picks Group 4 for bitonal
    // pages and JPEG for the others.
    if (page.format != FOLPDF_TIFF)
        return decode + (!page.compression ? "" : bitonal ? ccitt_filter(page) : dct_filter);
    // Group 4 knows black and white by itself. A TIFF file whose 0 is black stores the image inverted.
    if (bitonal && page.compression == 4)
        decode = page.minisblack ? "  /Decode [1 0]\r\n" : "";
    return decode + tiff_filter(page);
}

// ---- The end of the document

void write_pages(folpdf_t *p) {
    // Written at the end, when all the pages are known. The pages could already name it as their
    // parent because its number is fixed.
    folpdf_update_xref(p, FOLPDF_OBJ_PAGES);
    put(p, "%u 0 obj\r\n<<\r\n  /Type /Pages\r\n  /Count %zu\r\n  /Kids\r\n  [\r\n", FOLPDF_OBJ_PAGES,
        p->page.size());
    for (std::uint32_t page : p->page)
        put(p, "  %u 0 R\n", page);
    put(p, "  ]\r\n>>\r\nendobj\r\n");
}

void write_catalog(folpdf_t *p, bool has_xmp) {
    folpdf_update_xref(p, FOLPDF_OBJ_CATALOG);
    put(p,
        "%u 0 obj\r\n<<\r\n  /Type /Catalog\r\n  /Outlines %u 0 R\r\n  /StructTreeRoot %u 0 R\r\n"
        "  /MarkInfo %u 0 R\r\n  /Pages %u 0 R\r\n",
        FOLPDF_OBJ_CATALOG, FOLPDF_OBJ_OUTLINES, FOLPDF_OBJ_STROOT, FOLPDF_OBJ_MARKINFO, FOLPDF_OBJ_PAGES);
    // This and the next condition must match those in folpdf_finish(), or the catalog would point
    // to objects that do not exist.
    if (has_xmp)
        put(p, "  /Metadata %u 0 R\r\n", FOLPDF_OBJ_XMPMETA);
    if (p->enable_output_intents)
        put(p, "  /OutputIntents %u 0 R\r\n", FOLPDF_OBJ_OUTPUTINTENTS);
    put(p, ">>\r\nendobj\r\n");
}

void write_xmp(folpdf_t *p) {
    bool file = folpdf_has_xmp_file(p);
    const char *indent = file ? "  " : "";
    folpdf_update_xref(p, FOLPDF_OBJ_XMPMETA);
    // The size of the metadata is known only after it is written, so /Length refers to an object
    // that follows the stream.
    put(p, "%u 0 obj\r\n<<\r\n%s/Type /Metadata\r\n%s/Subtype /XML\r\n%s/Length %u 0 R\r\n>>\r\nstream\r\n",
        FOLPDF_OBJ_XMPMETA, indent, indent, indent, FOLPDF_OBJ_XMPMETALEN);
    std::uint64_t start = obuffer_get_size(&p->obuf);
    if (file)
        meta_output_xmp_file(&p->meta, p->xmp_file);
    else
        meta_output_xmp(&p->meta, p->mac.empty() ? nullptr : cstr(p->mac));
    // Taken before the line break ahead of endstream, which is not part of the data.
    std::uint64_t length = obuffer_get_size(&p->obuf) - start;
    put(p, "\r\nendstream\r\nendobj\r\n");
    folpdf_obj(p, FOLPDF_OBJ_XMPMETALEN, ktl::format("%" PRIu64, length), false);
}

void write_output_intents(folpdf_t *p) {
    folpdf_obj(p, FOLPDF_OBJ_OUTPUTINTENTS,
               ktl::format("[\r\n<<\r\n"
                           "  /Info (sRGB IEC61966-2.1)\r\n"
                           "  /S /GTS_PDFA1\r\n"
                           "  /OutputConditionIdentifier (Custom sRGB)\r\n"
                           "  /OutputCondition (sRGB color profile, XYZ black point = 0)\r\n"
                           "  /DestOutputProfile %u 0 R\r\n"
                           "  /Type /OutputIntent\r\n"
                           "  /RegistryName (http://www.color.org)\r\n"
                           ">>\r\n]",
                           FOLPDF_OBJ_ICCPROFILE2),
               false);
}

void write_xref_and_trailer(folpdf_t *p) {
    // The trailer must give the place where the table begins, so it is noted before the first line
    // of the table goes out.
    std::uint64_t start = obuffer_get_size(&p->obuf);
    put(p, "xref\r\n0 %zu\r\n0000000000 65535 f\r\n", p->xref.size());
    // Every line must be exactly 20 bytes, because readers compute the place of an entry from its
    // number: 10 digits, a space, 5 digits, a space, a letter and the line break. This is also why
    // last_offset has ten digits. Gaps are marked f for free.
    for (std::size_t number = 1; number < p->xref.size(); number++)
        put(p, "%010" PRIu64 " 00000 %c\r\n", p->xref[number], p->xref[number] ? 'n' : 'f');
    std::string id = folpdf_calc_md5sum(folpdf_date(std::time(nullptr)) + " folpdf", 0);
    // /Size is the highest number plus one, which is just the size of the vector. Both parts of
    // the ID are equal, as is usual for a file that was not updated.
    put(p,
        "trailer\r\n<<\r\n  /Size %zu\r\n  /Root %u 0 R\r\n  /Info %u 0 R\r\n  /ID [ <%s> <%s> ]\r\n>>\r\n"
        "startxref\r\n%" PRIu64 "\r\n%%%%EOF\r\n",
        p->xref.size(), FOLPDF_OBJ_CATALOG, FOLPDF_OBJ_INFO, id.c_str(), id.c_str(), start);
}

} // namespace

std::unique_ptr<folpdf_t> folpdf_new() {
    return std::make_unique<folpdf_t>();
}

int folpdf_start(folpdf_t *p, obuffer_output_t output, std::string profile) {
    ktl::check_handle(p, __func__);
    if (p->state == FOLPDF_STATE_STARTED)
        usage_error("folpdf_start() already called");
    if (p->state == FOLPDF_STATE_PAGEINPROGRESS)
        usage_error("folpdf_start() called while page in progress");
    p->state = FOLPDF_STATE_STARTED;
    p->profile = std::move(profile);
    obuffer_new_image(&p->obuf, 0, std::move(output));
    // The comment line with four bytes above 127 tells transfer programs that the file is binary.
    put(p, "%%PDF-1.7\r\n%%\x80\x81\x82\x83\r\n");
    return 0;
}

int folpdf_new_page(folpdf_t *p, const folpdf_page_t &page) {
    ktl::check_handle(p, __func__);
    if (p->state == FOLPDF_STATE_NEW)
        usage_error("folpdf_new_page(): folpdf_start() must be called before this one");
    if (p->state == FOLPDF_STATE_PAGEINPROGRESS)
        usage_error("folpdf_new_page(): page already in progress");
    // Comes before any change to the handle, so an unsupported compression throws while the
    // document is still as it was.
    std::string coding = decode_and_filter(page);
    p->state = FOLPDF_STATE_PAGEINPROGRESS;
    // Counted before this page is added, so the first image is IMG0.
    std::string image_name = ktl::format("IMG%zu", p->page.size());
    const char *name = image_name.c_str();
    // With objindex at 20 the page takes 20 to 25. The object for the length, 25, is left to
    // folpdf_page_end(), which then moves on to 26.
    const std::uint32_t contents = p->objindex, colours = contents + 1, leaf = contents + 2,
                        resources = contents + 3, image = contents + 4, length = contents + 5;

    // An image in PDF fills a square of side 1, so the matrix stretches it to the page: 595 by 842
    // gives "595 0 0 842 0 0". A place given by the caller replaces all of it.
    std::string matrix = ktl::format("%u 0 0 %u 0 0", page.pw, page.ph);
    if (page.place) {
        matrix.clear();
        for (const double number : *page.place)
            matrix += (matrix.empty() ? "" : " ") + ktl::format_double(number, 4);
    }
    std::string content = ktl::format("q %s cm /%s Do Q", matrix.c_str(), name);
    folpdf_stream(p, contents, ktl::format("  /Length %zu", content.size()), content);

    folpdf_obj(p, colours, colour_space(p, page), false);

    // The order of these calls is the order of the pages in the document.
    p->page.push_back(leaf);
    folpdf_obj(p, leaf,
               ktl::format("/Type /Page\r\n/Parent %u 0 R\r\n/Rotate 0\r\n/MediaBox [0 0 %u %u]\r\n"
                           "/CropBox [0 0 %u %u]\r\n/Resources %u 0 R\r\n/Contents %u 0 R\r\n/UserUnit %s",
                           FOLPDF_OBJ_PAGES, page.pw, page.ph, page.pw, page.ph, resources, contents,
                           ktl::format_double(page.punit, 4).c_str()),
               true);

    char kind = is_colour(page.colormode) ? 'C' : page.colormode == FOLPDF_INDEXED ? 'I' : 'B';
    folpdf_obj(p, resources,
               ktl::format("  /ProcSet [/PDF /Image%c]\r\n  /XObject\r\n  <<\r\n    /%s %u 0 R\r\n  >>", kind,
                           name, image),
               true);

    // Not folpdf_stream(), because the object must stay open: its bytes come later through
    // folpdf_write_data(), and their number is not known yet.
    folpdf_update_xref(p, image);
    put(p,
        "%u 0 obj\r\n<<\r\n  /Type /XObject\r\n  /Subtype /Image\r\n  /Name /%s\r\n  /Width %u\r\n"
        "  /Height %u\r\n  /Length %u 0 R\r\n  /BitsPerComponent %u\r\n  /ColorSpace %u 0 R\r\n%s"
        ">>\r\nstream\r\n",
        image, name, page.w, page.h, length, is_bitonal(page.colormode) ? 1 : 8, colours, coding.c_str());
    // Must follow the stream line directly, as folpdf_page_end() takes the length of the image
    // from here.
    p->cur_img_start = obuffer_get_size(&p->obuf);
    // Until the page ends this is the number of the image, and the length object is the next one.
    p->objindex = image;
    return 0;
}

// May be called many times for one page; the bytes go out as they are, already coded in the way
// the page's compression says.
std::size_t folpdf_write_data(folpdf_t *p, std::string_view bytes) {
    check_page(p, __func__);
    return obuffer_push(&p->obuf, bytes);
}

// Hands on only a number, so the bytes themselves do not pass through this call.
void folpdf_count_data(folpdf_t *p, std::uint64_t count) {
    folpdf_write_data(p, {}); // for its checks
    obuffer_count(&p->obuf, count);
}

int folpdf_page_end(folpdf_t *p) {
    check_page(p, __func__);
    p->state = FOLPDF_STATE_STARTED;
    // Measured before the closing lines are written, so that they do not count as image data.
    std::uint64_t length = obuffer_get_size(&p->obuf) - p->cur_img_start;
    put(p, "\r\nendstream\r\nendobj\r\n");
    folpdf_obj(p, p->objindex + 1, ktl::format("%" PRIu64, length), false);
    p->objindex += 2;
    return 0;
}

// The caller must have ended the last page. The table of offsets has to come last, since an object
// written after it would be missing there.
void folpdf_finish(folpdf_t *p) {
    ktl::check_handle(p, __func__);
    if (p->state == FOLPDF_STATE_NEW)
        usage_error("folpdf_finish(): Something went terribly wrong here");
    if (p->state == FOLPDF_STATE_PAGEINPROGRESS)
        usage_error("folpdf_finish(): call folpdf_page_end() before this one");
    // Asked once, so that the catalog and the metadata object agree.
    bool has_xmp = folpdf_has_xmp(p);
    write_pages(p);
    write_catalog(p, has_xmp);
    folpdf_obj(p, FOLPDF_OBJ_OUTLINES, "  /Type /Outlines\r\n  /Count 0", true);
    folpdf_obj(p, FOLPDF_OBJ_STROOT, "  /Type /StructTreeRoot", true);
    folpdf_obj(p, FOLPDF_OBJ_MARKINFO, "  /Marked true", true);
    folpdf_update_xref(p, FOLPDF_OBJ_INFO);
    put(p, "%u 0 obj\r\n<<\r\n", FOLPDF_OBJ_INFO);
    // Fills the dictionary opened just above, which is why this object is written in pieces
    // instead of with folpdf_obj().
    meta_output_pdf(&p->meta);
    put(p, ">>\r\nendobj\r\n");
    if (has_xmp)
        write_xmp(p);
    if (p->enable_icc_profile)
        folpdf_stream(p, FOLPDF_OBJ_ICCPROFILE,
                      ktl::format("/N 3\r\n/Alternate /DeviceRGB\r\n/Length %zu", p->profile.size()),
                      p->profile);
    // The intents refer to the built-in sRGB profile, so the two are written together. This one is
    // separate from the caller's profile, and a document with both kinds of pages carries both.
    if (p->enable_output_intents) {
        std::string_view profile = sRGBcolorspace();
        folpdf_stream(p, FOLPDF_OBJ_ICCPROFILE2, ktl::format("/Length %zu\r\n/N 3", profile.size()), profile);
        write_output_intents(p);
    }
    write_xref_and_trailer(p);
    obuffer_image_end(&p->obuf);
    // From here on further pages and a second finish are refused.
    p->state = FOLPDF_STATE_NEW;
}

// The items are used only by folpdf_finish(), so they can be added in any state before it.
int folpdf_add_meta_item(folpdf_t *p, cstr item, cstr value, int type, int flags) {
    ktl::check_handle(p, __func__);
    return meta_add_item(&p->meta, item, value, type, flags);
}

void folpdf_set_xmp_file(folpdf_t *p, cstr file) {
    ktl::check_handle(p, __func__);
    // A file that does not exist clears an earlier choice too, and the metadata is then generated
    // from the items, if there are any for it.
    p->xmp_file = !file.empty() && tvk_exists(file) ? file.str() : "";
}

int folpdf_has_xmp_file(const folpdf_t *p) {
    return p && !p->xmp_file.empty();
}

// Either source is enough; write_xmp() prefers the file when both are present.
bool folpdf_has_xmp(const folpdf_t *p) {
    return folpdf_has_xmp_file(p) || meta_has_data(&p->meta, META_IN_XMP);
}
