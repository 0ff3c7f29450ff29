// Named sets of PDF properties, each property an index string, and the XMP packet that is made of one.
//
// A file holds any number of sets. Every failure is told to the operator.
#pragma once

#include "img-name/index/index_list.h"

#include <optional>

struct meta_data_pdf_t {
    std::string function, label;
    std::string author = "%s(xmp_author)";
    std::string title = "%s(xmp_title)";
    std::string subject = "%s(xmp_subject)";
    std::string rights = "%s(xmp_rights)";
    std::string keywords = "%s(xmp_keywords)";
    std::string webstatement = "%s(xmp_webstatement)";
    std::string description = "%s(xmp_description)";
};

// Stores the set under its function's name, made a variable name. 0, or 1.
[[nodiscard]] int tvk_meta_data_pdf_save(const meta_data_pdf_t &set, cstr file);
// The defaults for a set that is not there.
std::optional<meta_data_pdf_t> tvk_meta_data_pdf_read(cstr file, cstr func);

// Appends a function for each property of the set `id` in path/file_entrys, and "test_meta_data_function",
// the whole packet. Its index string is left beside that file, with ".tmp-file" appended. 0, or 1.
[[nodiscard]] int tvk_meta_data_pdf_get_function(index_list_t &list, cstr path, cstr file_entrys, cstr id);
