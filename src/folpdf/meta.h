// The properties of a document: collected as names and values, written as entries of its information
// dictionary, as an XMP packet, or both.
#pragma once

#include "base/core/cstr.h"
#include "folpdf/obuffer.h"

#include <ctime>
#include <string>
#include <vector>

// The type of an item is one of each: the XMP namespace, and the form that its value takes there.
enum : int {
    META_NS_NONE = 0,
    META_NS_DC = 1,
    META_NS_PDF = 2,
    META_NS_XMP = 3,
    META_NS_SKV = 4, // what scanners tell
    META_NS_XMP_RIGHTS = 5,

    META_SIMPLE = 0,
    META_SEQ = 0x10000, // a list of this one text: an author may be "Doe, Jane", as in the dictionary
    META_BAG = 0x20000, // a list of the parts of the value between "," and ";"
    META_ALT = 0x30000  // a text that could be there in other languages too
};
enum : int { META_IN_PDF = 2, META_IN_XMP = 4 }; // flags

struct meta_item_t {
    std::string item;
    std::string value;
    int type = 0;
    int flags = 0;
};

struct meta_t {
    obuffer_t *obuf = nullptr; // where it is written to
    std::vector<meta_item_t> items;
};

// 0, or -1 for a missing text and a name of 65536 characters or more.
int meta_add_item(meta_t *meta, cstr item, cstr value, int type, int flags);
// 1 when an item has one of the flags.
int meta_has_data(const meta_t *meta, int flags);

// The entries of the dictionary. Values are written as they are: they have to be valid in a PDF string.
void meta_output_pdf(const meta_t *meta);
// The whole packet, its values escaped. `mac`, 12 hexadecimal digits, goes into the document's id.
void meta_output_xmp(const meta_t *meta, cstr mac);
// The bytes of a finished packet. Nothing for a file that cannot be read.
void meta_output_xmp_file(const meta_t *meta, cstr file);

[[gnu::format(printf, 2, 3)]] void mprintf(const meta_t *meta, const char *format, ...);

// Local time, such as "2024-01-31T18:05:09+01:00" and "D:20240131180509+01'00'"; "Z" stands for no difference
// to UTC.
std::string meta_date_xmp(std::time_t now);
std::string folpdf_date(std::time_t now);
