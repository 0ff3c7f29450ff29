// Replaces the XMP packet inside a PDF file in place: the file keeps its length, and everything its position.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <string>
#include <sys/types.h>

// The program's exit status.
enum : int {
    XMP_STAMP_DONE = 0,
    XMP_STAMP_USAGE = 1,
    XMP_STAMP_NO_PDF = 2,
    XMP_STAMP_NO_START = 4,
    XMP_STAMP_NO_END = 5,
    XMP_STAMP_TOO_BIG = 6,
    XMP_STAMP_WRITE = 7,
    XMP_STAMP_NO_XMP_FILE = 8,
    XMP_STAMP_XMP_FILE_TOO_BIG = 9,
    XMP_STAMP_WRITE_XMP_FILE = 10
};

struct xmp_stamp_t {
    std::string pdf_file;
    std::string xmp_file; // its contents are written, instead of a packet of the values below
    std::string title;
    std::string author;
    std::string description;
    std::string subject;
    std::string rights;
    std::string webstatement;
    std::string keywords;
    std::string copyright;
    std::string creator;
    std::string mac; // goes into the uuid
    std::string devicename;
    std::string date;
    std::string producer;
    std::string marked;
    std::string fw_version;
    std::string uuid;
};

int main_xmp_stamp(int argc, char **argv);

void xmp_stamp_default_data(xmp_stamp_t &data); // for every value that is empty
void xmp_stamp_test_data(xmp_stamp_t &data);    // for all but the files
// The packet, without an end marker. The values have to be valid in XML.
std::string xmp_stamp_gen_xmp_data(const xmp_stamp_t &data);

// Where the text first stands at or behind `start`: -1 nowhere, -3 for an empty text.
off_t file_find_string(std::FILE *file, off_t start, cstr text);
