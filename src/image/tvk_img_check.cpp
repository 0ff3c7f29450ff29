/*
 * Recognises images by the signature in their first bytes and reads width and height from their
 * headers. tvk_img_check_get_wh() joins the two: the format number picks a row of size_readers,
 * whose function opens the file again and fills in the size. The PNM functions share a stream that
 * tvk_pnm_get_word() moves on word by word, so they must be called in the order of the header's
 * fields. TIFF files are opened here too, through a descriptor that passes to libtiff.
 */
#include "image/tvk_img_check.h"

#include "base/core/file_io.h"
#include "base/core/hex_dump.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/core/report.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"
#include "image/png_reader.h"
#include "image/tvk_bmp.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <csetjmp>
#include <fcntl.h>
#include <jpeglib.h>

using ktl::report;

int tvk_get_img_format(std::string_view bytes) {
    struct magic {
        std::string_view bytes;
        std::size_t offset;
        std::size_t needed; // of the file's bytes, before it is looked for
        int format;
    };
    using namespace std::string_view_literals;
    // The first match wins. A JFIF file also begins with ff d8, so the JFIF and JFXX rows must
    // stay ahead of the plain JPEG one. The sv suffix keeps the zero byte as part of the mark.
    static constexpr magic magics[] = {
        {"PT", 0, 2, IMG_TYPE_TEST},        {"P1", 0, 2, IMG_TYPE_PBM_PLAIN},
        {"P2", 0, 2, IMG_TYPE_PGM_PLAIN},   {"P3", 0, 2, IMG_TYPE_PPM_PLAIN},
        {"P4", 0, 2, IMG_TYPE_PBM},         {"P5", 0, 2, IMG_TYPE_PGM},
        {"P6", 0, 2, IMG_TYPE_PPM},         {"II", 0, 2, IMG_TYPE_TIFF},
        {"MM", 0, 2, IMG_TYPE_TIFF},        {"BM", 0, 2, IMG_TYPE_BMP},
        {"%PDF", 0, 4, IMG_TYPE_PDF},       {"\x89PNG\r\n\x1a\n", 0, 8, IMG_TYPE_PNG},
        {"JFIF\0"sv, 6, 11, IMG_TYPE_JFIF}, {"JFXX\0"sv, 6, 11, IMG_TYPE_JFXX},
        {"\xff\xd8", 0, 11, IMG_TYPE_JPEG}, {"jP  ", 4, 11, IMG_TYPE_JP2},
    };
    // `needed` covers offset plus mark in each row, 6 + 5 = 11 for JFIF, so substr() can neither
    // throw nor return a shortened piece.
    for (const magic &m : magics)
        if (bytes.size() >= m.needed && bytes.substr(m.offset, m.bytes.size()) == m.bytes)
            return m.format;

    if (bytes.size() < 11) {
        report("tvk_get_img_format: WARNING len=%d\n", static_cast<int>(bytes.size()));
        return IMG_TYPE_NONE;
    }
    report("tvk_get_img_format: WARNING IMG_TYPE_NONE Data dump start\n");
    while (!bytes.empty())
        report("%s\n", hex_dump_byte_line(bytes).c_str());
    report("tvk_get_img_format: WARNING IMG_TYPE_NONE Data dump end\n");
    return IMG_TYPE_NONE;
}

int tvk_read_img_format(cstr path) {
    ktl::unique_fd fd(tvk_open(path, O_RDONLY));
    if (!fd) {
        report("tvk_read_img_format: ERROR %d open >%s<\n", errno, path.c_str());
        return -1;
    }
    return tvk_read_img_format(fd.get(), path);
}

// A file below 32 bytes is logged as an error but still tested, so a PBM of 12 bytes is
// recognised. A failed read gives an empty view and so IMG_TYPE_NONE, not -1.
int tvk_read_img_format(int fd, cstr name) {
    std::array<char, 32> bytes;
    ssize_t size = ktl::read_all(fd, bytes.data(), bytes.size());
    if (size < static_cast<ssize_t>(bytes.size()))
        report("tvk_read_img_format: ERROR read >%s< len=%d\n", name.c_str(), static_cast<int>(size));
    return tvk_get_img_format({bytes.data(), size > 0 ? static_cast<std::size_t>(size) : 0});
}

// The position in the table is the IMG_TYPE_ number, so both must change together. Numbers outside
// it, such as -1 from tvk_read_img_format(), give "unknown".
const char *tvk_get_img_ext(int format) {
    static constexpr const char *extensions[] = {"unknown", "pbm", "pgm", "ppm", "jpg",        "jpg",
                                                 "jpg",     "tif", "bmp", "tvk", "pdf",        "pbm",
                                                 "pgm",     "ppm", "png", "jp2", "placeholder"};
    return format >= 0 && format < static_cast<int>(std::size(extensions)) ? extensions[format]
                                                                           : extensions[IMG_TYPE_NONE];
}

// ---- PNM headers

namespace {

bool is_line_end(int c) {
    return c == '\n' || c == '\r';
}

bool is_white(int c) {
    return c == ' ' || c == '\t' || is_line_end(c);
}

// Refuses numbers above INT_MAX although they fit an unsigned, such as 2147483648. pnm_size()
// relies on this when it casts to int.
std::optional<unsigned> pnm_number(std::FILE *stream) {
    auto word = tvk_pnm_get_word(stream);
    auto number = word ? ktl::parse_int<unsigned>(*word) : std::nullopt;
    return number && *number <= INT_MAX ? number : std::nullopt;
}

} // namespace

// Eats exactly one white character behind the word. After the last number of a binary header this
// is the separator, so a first pixel that looks like white space is not lost. The end of the file
// right behind a word gives nothing, and so does a 70th character.
std::optional<std::string> tvk_pnm_get_word(std::FILE *stream) {
    static constexpr std::size_t max_length = 69;
    int c = std::fgetc(stream);
    // A comment leaves c on its line end, which the loop then skips like other white space. Within
    // a word, # is an ordinary character.
    for (; is_white(c) || c == '#'; c = std::fgetc(stream)) {
        if (c != '#')
            continue;
        LogPrint(1, "tvk_pnm_get_word: comment\n");
        while (!is_line_end(c) && c != EOF)
            c = std::fgetc(stream);
        if (c == EOF)
            return std::nullopt;
        LogPrint(1, "tvk_pnm_get_word: comment ende 1\n");
    }

    std::string word;
    for (; !is_white(c); c = std::fgetc(stream)) {
        if (c == EOF || word.size() == max_length) {
            LogPrint(1, "tvk_pnm_get_word: linesize overflow\n");
            return std::nullopt;
        }
        word += static_cast<char>(c);
    }
    LogPrint(1, "tvk_pnm_get_word: ende >%s< >%c<\n", word.c_str(), c);
    return word;
}

int tvk_pnm_get_gray(std::FILE *stream, unsigned &max) {
    auto number = pnm_number(stream);
    max = number.value_or(max);
    return number.has_value();
}

int tvk_pnm_get_x_y(std::FILE *stream, unsigned &width, unsigned &height) {
    return tvk_pnm_get_gray(stream, width) && tvk_pnm_get_gray(stream, height);
}

// Returns 0 for success, unlike the number functions it calls. With "P5 640 480 255", 640 and 480
// become the size, the 5 selects IMG_TYPE_PGM, and only then is 255 read as max.
int tvk_pnm_get_header(std::FILE *stream, tvk_pnm_header_t &header) {
    auto magic = tvk_pnm_get_word(stream);
    if (!magic) {
        report("tvk_pnm_get_header: exit error get image type\n");
        return 1;
    }
    if (!tvk_pnm_get_x_y(stream, header.width, header.height)) {
        report("tvk_pnm_get_header: exit error get image size\n");
        return 1;
    }
    switch (magic->size() > 1 ? (*magic)[1] : 0) {
    case '1':
        header.format = IMG_TYPE_PBM_PLAIN;
        return 0;
    case '4':
        header.format = IMG_TYPE_PBM;
        return 0;
    case 'T':
        header.format = IMG_TYPE_TEST;
        return 0;
    case '5':
        header.format = IMG_TYPE_PGM;
        break;
    case '6':
        header.format = IMG_TYPE_PPM;
        break;
    default:
        return 0;
    }
    // Bitmaps have returned above: their header ends with the height, and reading a maximum would
    // eat pixels.
    if (!tvk_pnm_get_gray(stream, header.max)) {
        report("tvk_pnm_get_header: error exit %s\n", header.format == IMG_TYPE_PGM ? "P5" : "P6");
        return 1;
    }
    return 0;
}

// ---- Sizes

namespace {

bool pnm_size(cstr path, int &width, int &height) {
    ktl::unique_file file(tvk_fopen(path, "rb"));
    if (!file) {
        LogPrint(1, "img_check_get_wh_pnm: ERROR open >%s<\n", path.c_str());
        return false;
    }
    if (!tvk_pnm_get_word(file.get())) {
        LogPrint(1, "img_check_get_wh_pnm: exit error get image type\n");
        return false;
    }
    unsigned w, h;
    if (!tvk_pnm_get_x_y(file.get(), w, h)) {
        LogPrint(1, "img_check_get_wh_pnm: exit error get image size\n");
        return false;
    }
    width = static_cast<int>(w);
    height = static_cast<int>(h);
    return true;
}

struct jpeg_errors {
    jpeg_error_mgr manager; // first, so that libjpeg's pointer to it leads here
    std::jmp_buf back;
};

// libjpeg expects this handler not to return, and its standard one ends the process.
[[noreturn]] void jpeg_error_exit(j_common_ptr jpeg) {
    char message[JMSG_LENGTH_MAX];
    jpeg->err->format_message(jpeg, message);
    report("jpegDecomp: jpeg_error_exit %s\n", message);
    std::longjmp(reinterpret_cast<jpeg_errors *>(jpeg->err)->back, 1);
}

// libjpeg reports errors by jumping back into this function, which therefore holds no object with a
// destructor.
bool read_jpeg_header(std::FILE *file, int &width, int &height) {
    // Zeroed, so that jpeg_destroy_decompress() finds nothing to free if an error comes before any
    // memory was allotted.
    jpeg_decompress_struct jpeg{};
    jpeg_errors errors;
    jpeg.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = jpeg_error_exit;
    // Without volatile, a local changed after setjmp() has no defined value once longjmp() has
    // come back.
    volatile int failed = 0;
    volatile int result = 0;
    // Gives 0 at first; after an error it returns a second time, with 1, and the calls of libjpeg
    // are skipped.
    if (setjmp(errors.back)) {
        failed = 1;
    } else {
        jpeg_create_decompress(&jpeg);
        jpeg_stdio_src(&jpeg, file);
        result = jpeg_read_header(&jpeg, TRUE);
    }
    bool ok = !failed && result == JPEG_HEADER_OK;
    if (ok) {
        width = static_cast<int>(jpeg.image_width);
        height = static_cast<int>(jpeg.image_height);
    } else {
        LogPrint(1, "img_check_get_wh_jpeg: ERROR %d:%d jpeg_read_header\n", failed, result);
    }
    jpeg_destroy_decompress(&jpeg);
    return ok;
}

// Owns the stream out here, so that the jump passes over no destructor and the file is closed
// after an error too.
bool jpeg_size(cstr path, int &width, int &height) {
    ktl::unique_file file(tvk_fopen(path, "rb"));
    return file && read_jpeg_header(file.get(), width, height);
}

bool png_size(cstr path, int &width, int &height) {
    ktl::unique_file file(tvk_fopen(path, "rb"));
    if (!file) {
        LogPrint(1, "img_check_get_wh_png: ERROR open >%s<\n", path.c_str());
        return false;
    }
    const png_reader png(file.get());
    if (!png.ok()) {
        LogPrint(1, "img_check_get_wh_png: ERROR(3) >%s<\n", path.c_str());
        return false;
    }
    width = static_cast<int>(png.width);
    height = static_cast<int>(png.height);
    return true;
}

bool tiff_size(cstr path, int &width, int &height) {
    tiff_ptr tiff(tvk_TIFFOpen(path, "r"));
    if (!tiff)
        return false;
    // libtiff stores 32 unsigned bits through these pointers, so a width of 3000000000 arrives
    // negative and the caller refuses it. An absent tag leaves the caller's 0.
    TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height);
    return true;
}

bool bmp_size(cstr path, int &width, int &height) {
    auto bmp = tvk_bmp_open_file(path, BMP_READ);
    if (!bmp)
        return false;
    width = bmp->bmih.biWidth;
    height = bmp->bmih.biHeight;
    if (bmp->bmih.biCompression)
        LogPrint(1, "img_check_get_wh_bmp: Unsupported format (%d) >%s<\n",
                 static_cast<int>(bmp->bmih.biCompression), path.c_str());
    return true;
}

// Links a format to the function that reads its size. Formats without a row, such as PDF and JP2,
// end as unknown in tvk_img_check_get_wh().
constexpr struct size_reader {
    int format;
    const char *name;
    bool (*read)(cstr path, int &width, int &height);
    // Must stay behind `name`, which it copies by default: members are initialised in the order of
    // their declaration.
    const char *error_name = name;
} size_readers[] = {
    {IMG_TYPE_PBM, "pnm_p4 (pbm)", pnm_size},
    {IMG_TYPE_PGM, "pnm_p5 (pgm)", pnm_size},
    {IMG_TYPE_PPM, "pnm_p6 (ppm)", pnm_size},
    {IMG_TYPE_TEST, "pnm_test", pnm_size},
    {IMG_TYPE_JFIF, "jfif(jpeg)", jpeg_size, "jpeg"},
    {IMG_TYPE_JFXX, "jfxx(jpeg)", jpeg_size, "jpeg"},
    {IMG_TYPE_JPEG, "jpeg", jpeg_size},
    {IMG_TYPE_TIFF, "tiff", tiff_size},
    {IMG_TYPE_BMP, "bmp ", bmp_size},
    {IMG_TYPE_PNG, "png", png_size},
};

} // namespace

int tvk_img_check_get_wh(cstr path, int &width, int &height) {
    width = height = 0;
    if (path.none())
        return 0;
    // -1, for a file that cannot be opened, matches no row either and so also ends as 0 for the
    // caller.
    int format = tvk_read_img_format(path);
    const auto *reader = std::ranges::find(size_readers, format, &size_reader::format);
    if (reader == std::end(size_readers)) {
        LogPrint(0, "tvk_img_check_get_wh: unknown(%d) >%s<\n", format, path.c_str());
        return 0;
    }
    LogPrint(0, "tvk_img_check_get_wh: %s >%s<\n", reader->name, path.c_str());
    // Sizes beyond an int, and negative ones in a damaged file, arrive below 0.
    if (!reader->read(path, width, height) || width < 0 || height < 0) {
        // A reader may have set a value before the failure showed: 100 x -5 becomes 0 x 0.
        width = height = 0;
        LogPrint(0, "tvk_img_check_get_wh: ERROR: %s >%s<\n", reader->error_name, path.c_str());
        return 0;
    }
    return format;
}

int tvk_img_check(cstr path) {
    static constexpr std::int64_t largest_tiff = 0xFFFFFFFF; // its offsets have 32 bits
    int format = tvk_read_img_format(path);
    if (format != IMG_TYPE_TIFF)
        return format < 0 ? -1 : 0;
    struct stat st;
    if (tvk_stat(path, st) != 0) {
        report("tvk_img_check: ERROR stat file >%s<\n", path.c_str());
        return 0;
    }
    // 4294967295 bytes still pass, one more does not.
    return st.st_size > largest_tiff ? IMG_CHECK_TIFF_TOO_LARGE : 0;
}

// "r" and "rm" only read, "r+" also writes, "w" creates or empties the file, and "a" creates it or
// keeps its contents.
TIFF *tvk_TIFFOpen(cstr path, const char *mode, TIFFOpenOptions *options) {
    int flags = mode[0] == 'r' ? (mode[1] == '+' ? O_RDWR : O_RDONLY)
                               : O_RDWR | O_CREAT | (mode[0] == 'w' ? O_TRUNC : 0);
    ktl::unique_fd fd(tvk_open(path, flags, 0666));
    TIFF *tiff = fd ? TIFFFdOpenExt(fd.get(), path.c_str(), mode, options) : nullptr;
    // Ownership passes only on success. Without release() the descriptor would be closed on
    // return, under the open TIFF; after a failure fd still closes it.
    if (tiff)
        fd.release(); // TIFFClose closes it
    return tiff;
}
