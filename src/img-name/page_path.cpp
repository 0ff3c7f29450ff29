/*
 * Converts page numbers to file ids and back, and builds the path of a page's file from capture
 * folder, kind and id.
 */
#include "img-name/page_path.h"

#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/files/path.h"

namespace {
constexpr int pages_in_folder = 1000;
}

std::string page_id(int number) {
    return ktl::format("%04d/%04d", number / pages_in_folder, number % pages_in_folder);
}

std::optional<int> page_id_number(std::string_view id) {
    if (id.size() != PAGE_ID_LENGTH || id[4] != '/')
        return std::nullopt;
    auto folder = ktl::parse_int<unsigned>(id.substr(0, 4)), file = ktl::parse_int<unsigned>(id.substr(5));
    // No number yields a file part of 1000 or more, so PAGE_ID_NONE is turned down here too.
    if (!folder || !file || *file >= pages_in_folder)
        return std::nullopt;
    return int(*folder * pages_in_folder + *file);
}

const char *page_folder_name(page_file kind) {
    constexpr const char *names[] = {"images", "previews", "thumbnails", "special", "info", "info", "cmd"};
    return names[int(kind)];
}

std::string page_path(cstr capture, page_file kind, cstr id) {
    if (capture.empty() || id.empty())
        return {};
    return gen_path({capture, page_folder_name(kind), id}) + (kind == page_file::message ? ".ktl-msg" : "");
}

std::string page_version_path(cstr capture, page_file kind, cstr id, int version) {
    // The empty id has to be caught first, as "-00" would pass the test in page_path. The version
    // goes before ".ktl-msg".
    return id.empty() ? "" : page_path(capture, kind, ktl::format("%s-%02d", id.c_str(), version));
}
