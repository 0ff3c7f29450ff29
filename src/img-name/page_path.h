// Where the files of a page lie in the capture folder of its job.
//
// A page is known by its file id, "0001/0234" for number 1234: a folder holds a thousand pages at most.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>
#include <string_view>

enum class page_file {
    image,     // images/ID, as received
    preview,   // previews/ID
    thumbnail, // thumbnails/ID
    special,   // special/ID
    info,      // info/ID
    message,   // info/ID.ktl-msg
    cmd        // cmd/ID, the page's index values
};

inline constexpr std::size_t PAGE_ID_LENGTH = 9;
inline constexpr const char *PAGE_ID_NONE = "9999/9999"; // never that of a page

std::string page_id(int number);
// None for a text that page_id does not give.
std::optional<int> page_id_number(std::string_view id);

// The folder of a kind below the capture folder: "images", "previews" and so on.
const char *page_folder_name(page_file kind);
// Empty without a capture folder or an id, so that it never names a folder.
std::string page_path(cstr capture, page_file kind, cstr id);
// A saved version of that file, "ID-00" being the first.
std::string page_version_path(cstr capture, page_file kind, cstr id, int version);
