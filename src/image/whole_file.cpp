#include "image/whole_file.h"

#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "base/process/child.h"
#include "image/tiff_rows.h"
#include "image/tvk_bmp.h"
#include "image/tvk_img_check.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace {

struct open_file {
    explicit open_file(cstr path) : name(path), fd(tvk_open(path, O_RDONLY)) {
        struct stat status {};
        if (fd && ::fstat(fd.get(), &status) == 0 && S_ISREG(status.st_mode))
            size = status.st_size;
    }

    // Less where the file ends.
    std::string read(off_t offset, std::size_t count) const {
        std::string bytes(count, '\0');
        const ssize_t got = offset < 0 ? -1 : ktl::read_all_at(fd.get(), bytes.data(), count, offset);
        bytes.resize(got < 0 ? 0 : std::size_t(got));
        return bytes;
    }

    // The last place of `bytes`, not before `start`. From the end, where the mark of an end stands unless
    // something else follows it.
    std::optional<off_t> find_last(std::string_view bytes, off_t start) const {
        constexpr off_t block_size = 1 << 16;
        const off_t length = off_t(bytes.size());
        for (off_t end = size; end - start >= length;) {
            const off_t from = std::max(start, end - block_size);
            if (const std::size_t at = read(from, std::size_t(end - from)).rfind(bytes); at != bytes.npos)
                return from + off_t(at);
            if (from == start)
                break;
            end = from + length - 1; // it may lie across
        }
        return std::nullopt;
    }

    cstr name;
    ktl::unique_fd fd;
    off_t size = 0;
};

std::uint64_t number(std::string_view bytes, bool big_endian = true) {
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < bytes.size(); i++)
        value = value << 8 | std::uint8_t(bytes[big_endian ? i : bytes.size() - 1 - i]);
    return value;
}

// A small image in the header has an end of its own: only one behind the first pixels counts.
bool is_whole_jpeg(const open_file &file) {
    const ktl::unique_file stream(tvk_fopen(file.name, "rb"));
    auto next = [&] { return stream ? std::fgetc(stream.get()) : EOF; };
    for (bool has_size = false;;) {
        int byte = next();
        while (byte != 0xff && byte != EOF) // decoders skip what stands before a marker
            byte = next();
        while (byte == 0xff)
            byte = next();
        if (byte == EOF)
            return false;
        if (byte == 0xda)
            return has_size && file.find_last("\xff\xd9", ::ftello(stream.get()));
        has_size |= byte >= 0xc0 && byte <= 0xcf && byte != 0xc4 && byte != 0xc8 && byte != 0xcc;
        if (byte > 0x01 && !(byte >= 0xd0 && byte <= 0xd9)) { // the others are nothing but a marker
            const int high = next(), length = high << 8 | next();
            ::fseeko(stream.get(), std::max(length - 2, 0), SEEK_CUR);
        }
    }
}

bool is_whole_png(const open_file &file) {
    using namespace std::string_view_literals;
    for (off_t at = 8;;) {
        const std::string chunk = file.read(at, 8);
        if (chunk.size() < 8)
            return false;
        if (chunk.ends_with("IDAT"))
            return file.find_last("\0\0\0\0IEND\xae\x42\x60\x82"sv, at).has_value();
        at += 12 + off_t(number(std::string_view(chunk).substr(0, 4)));
    }
}

// Of the directory that is current. A program whose writing failed leaves strips without data.
bool has_all_strips(TIFF *tiff, std::uint64_t size) {
    const std::uint32_t count = (TIFFIsTiled(tiff) ? TIFFNumberOfTiles : TIFFNumberOfStrips)(tiff);
    for (std::uint32_t strip = 0; strip < count; strip++) {
        int unreadable = 0;
        const std::uint64_t start = TIFFGetStrileOffsetWithErr(tiff, strip, &unreadable),
                            length = TIFFGetStrileByteCountWithErr(tiff, strip, &unreadable);
        if (unreadable || length == 0 || start > size || length > size - start)
            return false;
    }
    return count > 0;
}

// Of the same directory. The library goes on without a value that the end of the file cuts off. Careless
// programs write offsets that lead nowhere: those cost the page only its tables for the pixels. Texts and
// private values, from 32768 on, cost it nothing.
bool has_all_values(TIFF *tiff, const open_file &file) {
    const bool big_endian = TIFFIsBigEndian(tiff), is_large = TIFFIsBigTIFF(tiff); // offsets of 64 bits
    const std::size_t word = is_large ? 8 : 4, count_size = is_large ? 8 : 2, entry_size = 4 + 2 * word;
    const off_t start = off_t(TIFFCurrentDirOffset(tiff));
    const std::size_t count = number(file.read(start, count_size), big_endian) % 65536;
    const std::string entries = file.read(start + off_t(count_size), count * entry_size + word);
    if (entries.size() < count * entry_size + word)
        return false;
    for (std::size_t at = 0; at < count * entry_size; at += entry_size) {
        auto field = [&](std::size_t offset, std::size_t size) {
            return number(std::string_view(entries).substr(at + offset, size), big_endian);
        };
        const std::uint64_t tag = field(0, 2), type = field(2, 2), values = field(4, word),
                            place = field(4 + word, word), size = std::uint64_t(file.size);
        const auto width = std::uint64_t(TIFFDataWidth(TIFFDataType(type)));
        if (tag < 32768 && type != TIFF_ASCII && width > 0 && values > word / width
            && (place < size || tag == TIFFTAG_JPEGTABLES)
            && (values > size / width || place > size - values * width))
            return false;
    }
    return true;
}

bool is_whole_tiff(const open_file &file, bool every_page) {
    const tiff_ptr tiff(tvk_TIFFOpen(file.name, "rm"));
    if (!tiff)
        return false;
    do {
        if (!has_all_strips(tiff.get(), std::uint64_t(file.size)) || !has_all_values(tiff.get(), file))
            return false;
        if (!every_page || TIFFLastDirectory(tiff.get()))
            return true;
    } while (TIFFReadDirectory(tiff.get()));
    return false;
}

bool is_whole_bmp(const open_file &file) {
    tvk_bmp_file_header_t head;
    tvk_bmp_info_header_t info;
    const std::string bytes = file.read(0, sizeof head + sizeof info);
    if (bytes.size() < sizeof head + sizeof info)
        return false;
    std::memcpy(&head, bytes.data(), sizeof head);
    std::memcpy(&info, bytes.data() + sizeof head, sizeof info);
    constexpr std::uint32_t old_size = 12; // of a kind with 16 bits for each number
    if (info.biSize == old_size) {
        std::uint16_t old[4]; // width, height, planes, bits
        std::memcpy(old, bytes.data() + sizeof head + sizeof info.biSize, sizeof old);
        info = {.biWidth = old[0], .biHeight = old[1], .biBitCount = old[3]};
    }
    const std::int64_t pixels = file.size - head.bfOffBits;
    constexpr std::uint32_t rle_8 = 1, rle_4 = 2;
    if (info.biCompression == rle_8 || info.biCompression == rle_4)
        return pixels > 0 && pixels >= info.biSizeImage;
    // Of any depth, also one that our own reader does not know.
    const std::int64_t line = (std::int64_t{info.biWidth} * info.biBitCount + 31) / 32 * 4;
    return line > 0 && info.biHeight != 0 && pixels / line >= std::abs(std::int64_t{info.biHeight});
}

bool is_whole_pnm(const open_file &file, int type) {
    const ktl::unique_file stream(tvk_fopen(file.name, "rb"));
    tvk_pnm_header_t pnm;
    if (!stream || tvk_pnm_get_header(stream.get(), pnm) != 0 || pnm.width == 0 || pnm.height == 0)
        return false;
    const std::int64_t width = pnm.width, sample = pnm.max > 255 ? 2 : 1;
    const std::int64_t line = type == IMG_TYPE_PGM         ? width * sample
                              : type == IMG_TYPE_PPM       ? width * 3 * sample
                              : type == IMG_TYPE_PBM_PLAIN ? width // a character for each, at least
                              : type == IMG_TYPE_PGM_PLAIN ? width * 2 - 1
                              : type == IMG_TYPE_PPM_PLAIN ? width * 6 - 1
                                                           : (width + 7) / 8;
    return (file.size - std::ftell(stream.get())) / line >= pnm.height;
}

// ---- PDF files

// What follows `key`, or "".
const char *pdf_value(const std::string &object, const char *key) {
    const std::size_t at = object.find(key);
    const char *value = at == object.npos ? "" : object.c_str() + at + std::strlen(key);
    return value + std::strspn(value, " \t\r\n\f");
}

// The object that `key` of another refers to; empty when the table of objects does not know it.
std::string pdf_follow(const open_file &file, const std::string &table, const std::string &from,
                       const char *key) {
    constexpr long long entry_size = 20;
    const long long number = std::strtoll(pdf_value(from, key), nullptr, 10);
    const char *at = table.c_str() + std::strlen("xref"), *const table_end = table.c_str() + table.size();
    for (char *end;; at = end) {
        const long long first = std::strtoll(at, &end, 10), count = std::strtoll(end, &end, 10);
        end += std::strspn(end, " \r\n");
        const long long known = std::min<long long>(count, (table_end - end) / entry_size);
        if (number < 1 || first < 0 || known < 1)
            return "";
        if (number >= first && number - first < known) {
            const std::string object =
                file.read(std::strtoll(end + entry_size * (number - first), nullptr, 10), 1 << 16);
            return std::strtoll(object.c_str(), nullptr, 10) == number
                       ? object.substr(0, object.find("endobj"))
                       : "";
        }
        end += entry_size * known;
    }
}

// The object that leads to all pages; empty when the tables do not tell. None for a file that is cut short.
std::optional<std::string> pdf_page_tree(const open_file &file) {
    const std::optional<off_t> end = file.find_last("%%EOF", 0);
    if (!end || file.find_last(" obj", *end)) // an addition that was cut short
        return std::nullopt;
    const off_t tail_start = std::max<off_t>(*end - 64, 0);
    const std::string tail = file.read(tail_start, std::size_t(*end - tail_start));
    if (tail.find("startxref") == tail.npos)
        return std::nullopt;
    // An addition, such as a signature, has a table of its own, which leads to the one before it.
    constexpr off_t longest_table = 1 << 20;
    constexpr std::size_t most_tables = 16;
    std::vector<std::string> tables;
    std::string trailer = tail;
    for (const char *next = "startxref"; tables.size() < most_tables && *pdf_value(trailer, next);
         next = "/Prev") {
        const off_t start = std::strtoll(pdf_value(trailer, next), nullptr, 10);
        std::string table = file.read(start, std::size_t(std::clamp<off_t>(*end - start, 0, longest_table)));
        const std::size_t trailer_at = table.find("trailer");
        if (!table.starts_with("xref") || trailer_at == table.npos)
            return "";
        trailer = table.substr(trailer_at, table.find("startxref", trailer_at) - trailer_at);
        if (trailer.find("/XRefStm") != trailer.npos) // a compressed table says where newer objects are
            return "";
        tables.push_back(std::move(table));
    }
    if (tables.empty())
        return "";
    auto follow = [&](const std::string &from, const char *key) {
        std::string object;
        for (auto table = tables.begin(); object.empty() && table != tables.end(); table++)
            object = pdf_follow(file, *table, from, key);
        return object;
    };
    return follow(follow(tables[0].substr(tables[0].find("trailer")), "/Root"), "/Pages");
}

// The file counts as having pages unless it tells that it has none: readers mend a wrong table of objects,
// and some tables are compressed.
bool is_whole_pdf(const open_file &file) {
    const std::optional<std::string> tree = pdf_page_tree(file);
    const char *const kids = tree ? pdf_value(*tree, "/Kids") : "";
    return tree && (kids[0] != '[' || kids[1 + std::strspn(kids + 1, " \t\r\n\f")] != ']');
}

bool is_whole(cstr path, bool every_page) {
    const open_file file(path);
    if (file.size == 0)
        return false;
    const int type = tvk_get_img_format(file.read(0, 32));
    switch (type) {
    case IMG_TYPE_JFIF:
    case IMG_TYPE_JFXX:
    case IMG_TYPE_JPEG:
        return is_whole_jpeg(file);
    case IMG_TYPE_TIFF:
        return is_whole_tiff(file, every_page);
    case IMG_TYPE_PNG:
        return is_whole_png(file);
    case IMG_TYPE_BMP:
        return is_whole_bmp(file);
    case IMG_TYPE_PDF:
        return is_whole_pdf(file);
    case IMG_TYPE_JP2:
        return file.find_last("\xff\xd9", 0).has_value();
    case IMG_TYPE_NONE:
        return false;
    }
    return is_whole_pnm(file, type);
}

} // namespace

bool is_whole_file(cstr path) {
    return is_whole(path, true);
}

std::optional<int> pages_of_pdf(cstr path) {
    const open_file file(path);
    const std::optional<std::string> tree =
        tvk_get_img_format(file.read(0, 32)) == IMG_TYPE_PDF ? pdf_page_tree(file) : std::nullopt;
    if (!tree)
        return std::nullopt;
    char *end;
    const long pages = std::strtol(pdf_value(*tree, "/Count"), &end, 10);
    if (pages > 0 && !ktl::is_digit(end[std::strspn(end, " \t\r\n\f")])) // else the number of an object
        return int(pages);
    // The table is compressed, or odd. The limits, of memory and seconds, are for files that were made to
    // harm. An absolute path is no option.
    std::string printed;
    const ktl::child_result counted = ktl::run_child(
        {"prlimit", "--as=1000000000", "--cpu=20", "qpdf", "--show-npages",
         std::filesystem::absolute(path.str())},
        [&](std::string_view bytes, ktl::child_stream) { ktl::keep_last_lines(printed, bytes); });
    return counted.ok() ? std::optional(std::atoi(printed.c_str())) : std::nullopt;
}

bool has_further_pages(cstr path) {
    if (tvk_read_img_format(path) != IMG_TYPE_TIFF)
        return false;
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> silent(TIFFOpenOptionsAlloc(),
                                                                                  TIFFOpenOptionsFree);
    auto hush = [](TIFF *, void *, const char *, const char *, va_list) { return 1; };
    TIFFOpenOptionsSetErrorHandlerExtR(silent.get(), hush, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(silent.get(), hush, nullptr);
    const tiff_ptr tiff(tvk_TIFFOpen(path, "rm", silent.get()));
    auto field = [&](std::uint32_t tag) { return tiff_value<std::uint32_t>(tiff.get(), tag); };
    const std::uint32_t width = tiff ? field(TIFFTAG_IMAGEWIDTH) : 0;
    while (tiff && TIFFReadDirectory(tiff.get()))
        if (!(field(TIFFTAG_SUBFILETYPE) & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK))
            && field(TIFFTAG_IMAGEWIDTH) > width / 2 + 1)
            return true;
    return false;
}

bool is_damaged_as(cstr file, cstr output, bool is_page) {
    static constexpr std::string_view promises[] = {".jpg", ".jpeg", ".tif", ".tiff", ".png", ".bmp",
                                                    ".pnm", ".pbm",  ".pgm", ".ppm",  ".pdf"};
    const std::string extension = ktl::to_lower(std::filesystem::path(output.str()).extension().string());
    return std::ranges::count(promises, extension) && tvk_exists(file) && !is_whole(file, !is_page);
}

bool is_whole_scan(cstr path) {
    return is_whole(path, false);
}
