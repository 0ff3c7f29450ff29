// Writes PDF files whose pages are images, page by page.
//
// Call in this order: folpdf_start; for each page folpdf_new_page, its data, folpdf_page_end; folpdf_finish.
// Image data goes through as it is: the writer only declares how it is encoded. Any other order, more pages
// than it can count and a missing writer throw except_t; the document is then worth nothing.
#pragma once

#include "base/core/cstr.h"
#include "folpdf/meta.h"
#include "folpdf/obuffer.h"
#include "image/tvk_bmp.h"

#include <array>
#include <cstdint>
#include <ctime>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum folpdf_state_t { FOLPDF_STATE_NEW = 0, FOLPDF_STATE_STARTED = 1, FOLPDF_STATE_PAGEINPROGRESS = 2 };

// Numbers of the objects that every document has; those of the pages follow.
enum : std::uint32_t {
    FOLPDF_OBJ_CATALOG = 1,
    FOLPDF_OBJ_OUTLINES = 2,
    FOLPDF_OBJ_STROOT = 3,
    FOLPDF_OBJ_MARKINFO = 4,
    FOLPDF_OBJ_PAGES = 5,
    FOLPDF_OBJ_INFO = 6,
    FOLPDF_OBJ_XMPMETA = 7,
    FOLPDF_OBJ_XMPMETALEN = 8,
    FOLPDF_OBJ_ICCPROFILE = 9,   // the caller's
    FOLPDF_OBJ_ICCPROFILE2 = 10, // sRGB, for the output intent
    FOLPDF_OBJ_OUTPUTINTENTS = 11,
    FOLPDF_OBJ_FIRST_VARIABLE_IDX = 12
};

// Colour modes. Others are grey, and 3 and 8 bitonal as well; 9 is colour as 1 is, 10 without the profile.
enum : std::uint32_t { FOLPDF_GREY = 0, FOLPDF_RGB = 1, FOLPDF_BITONAL = 2, FOLPDF_INDEXED = 6 };

// FOLPDF_TIFF: `compression` is a TIFF compression code. Otherwise 0 means plain samples, any other value
// Group 4 for bitonal images and JPEG for the rest.
enum : std::uint32_t { FOLPDF_PLAIN = 0, FOLPDF_TIFF = 7 };

struct folpdf_page_t {
    std::uint32_t format = FOLPDF_PLAIN;
    std::uint32_t pw = 0; // the page in user units
    std::uint32_t ph = 0;
    std::uint32_t w = 0; // the image in pixels
    std::uint32_t h = 0;
    std::uint32_t colormode = FOLPDF_GREY;
    std::uint32_t compression = 0;
    double punit = 1;                            // a user unit in 1/72 inch
    std::span<const tvk_bmp_rgb_quad_t> palette; // for indexed images; empty: a built-in one of 216 colours
    bool minisblack = false;                     // a bitonal image's 0 is black
    std::optional<std::array<double, 6>> place;  // the matrix of the image; none: it fills the page
};

struct folpdf_t {
    folpdf_t() = default;
    folpdf_t(const folpdf_t &) = delete;

    obuffer_t obuf;
    meta_t meta{&obuf};
    folpdf_state_t state = FOLPDF_STATE_NEW;
    std::string profile;
    std::vector<std::uint64_t> xref; // by object number: where it begins, 0 when it was not written
    std::vector<std::uint32_t> page; // the numbers of the page objects
    std::uint32_t objindex = FOLPDF_OBJ_FIRST_VARIABLE_IDX;
    std::uint64_t cur_img_start = 0;
    bool enable_icc_profile = false;
    bool enable_output_intents = false;
    std::string mac; // for the document's id; empty: the default
    std::string xmp_file;
};

std::unique_ptr<folpdf_t> folpdf_new();

// `output` gets every byte of the document. `profile`, which may be empty, is the ICC profile of colour
// pages.
int folpdf_start(folpdf_t *p, obuffer_output_t output, std::string profile);
int folpdf_new_page(folpdf_t *p, const folpdf_page_t &page);
std::size_t folpdf_write_data(folpdf_t *p, std::string_view bytes);
// Counts image data that the caller copies to the output itself, behind everything that it got so far.
void folpdf_count_data(folpdf_t *p, std::uint64_t count);
int folpdf_page_end(folpdf_t *p);
void folpdf_finish(folpdf_t *p);

// As meta_add_item.
int folpdf_add_meta_item(folpdf_t *p, cstr item, cstr value, int type, int flags);
// A finished XMP packet in place of one made from the items. A file that does not exist is none.
void folpdf_set_xmp_file(folpdf_t *p, cstr file);
int folpdf_has_xmp_file(const folpdf_t *p);
// Whether the document gets a packet of either kind.
bool folpdf_has_xmp(const folpdf_t *p);

// The digest of a text, of which at most 1024 characters count, or 1025 for SHA-256, as hexadecimal digits.
// Without a text that of the current time and, unless it is 0, the number.
std::string folpdf_calc_md5sum(cstr text, int count);
std::string folpdf_calc_sha256sum(cstr text, int count);
std::string folpdf_calc_sha512sum(cstr text, int count);
