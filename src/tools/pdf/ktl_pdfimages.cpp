// ktl-pdfimages: takes the image out of a scanned PDF page, through pdfinfo and pdfimages.
//
// Prints a line with the page in points, a user unit, the image in pixels, its colour mode (0 grey, 1 RGB,
// 2 one bit a pixel) and 1 when its data is JPEG or Group 4, else 0. The data follows. Of the arguments only
// the file counts. The exit status is 0 only when the page consists of one image, which is there whole.
#include "base/core/file_io.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/process/child.h"
#include "base/text/tvk_text.h"
#include "image/tvk_img_check.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <string_view>
#include <sys/stat.h>
#include <vector>

namespace {

struct failure : std::runtime_error {
    using std::runtime_error::runtime_error;
};

class temporary_folder {
public:
    temporary_folder() {
        path_ = std::filesystem::temp_directory_path() / "ktl-pdfimages-XXXXXX";
        if (!::mkdtemp(path_.data()))
            throw failure("no temporary folder");
    }
    ~temporary_folder() {
        std::error_code none;
        std::filesystem::remove_all(path_, none);
    }
    temporary_folder(const temporary_folder &) = delete;
    std::string operator/(const char *name) const { return path_ + "/" + name; }

private:
    std::string path_;
};

std::string output_of(const std::vector<std::string> &command) {
    std::string output;
    auto result = ktl::run_child(command, [&](std::string_view bytes, ktl::child_stream from) {
        if (from == ktl::child_stream::output)
            output += bytes;
        else
            std::fwrite(bytes.data(), 1, bytes.size(), stderr);
    });
    if (!result.ok())
        throw failure(command[0] + " failed");
    return output;
}

struct points_t {
    unsigned width, height;
};

points_t page_size(const std::string &pdf) {
    std::string info = output_of({"pdfinfo", pdf});
    auto line = [&](const char *name) {
        std::size_t at = info.find(name);
        return at == info.npos ? "" : info.c_str() + at + std::strlen(name);
    };
    int pages = 0;
    double width = 0, height = 0;
    if (std::sscanf(line("\nPages:"), "%d", &pages) != 1 || pages != 1)
        throw failure("not a single page");
    if (std::sscanf(line("\nPage size:"), "%lf x %lf", &width, &height) != 2)
        throw failure("no page size");
    return {static_cast<unsigned>(std::lround(width)), static_cast<unsigned>(std::lround(height))};
}

struct image_t {
    unsigned width = 0, height = 0;
    int channels = 0;
    bool jpeg = false;
};

// The only image of the page: a page of several layers or pieces cannot be told by one.
image_t find_image(const std::string &pdf) {
    std::string list = output_of({"pdfimages", "-list", pdf});
    image_t image;
    int count = 0;
    std::string_view lines = list;
    while (auto line = tvk_get_sub_str(lines, '\n')) {
        char coding[16];
        if (std::sscanf(line->c_str(), "%*d %*d %*s %u %u %*s %d %*d %15s", &image.width, &image.height,
                        &image.channels, coding)
            != 4)
            continue;
        image.jpeg = std::strcmp(coding, "jpeg") == 0 && (image.channels == 1 || image.channels == 3);
        count++;
    }
    if (count != 1)
        throw failure("the page is not made of one image");
    return image;
}

void print_head(const points_t &page, unsigned width, unsigned height, int colormode, int compression) {
    std::printf("%u %u 1.0 %u %u %d %d\n", page.width, page.height, width, height, colormode, compression);
    std::fflush(stdout);
}

void print_rest(std::FILE *in, off_t offset, off_t size) {
    if (!ktl::copy_fd_range(::fileno(in), offset, size, STDOUT_FILENO))
        throw failure("the image cannot be written");
}

// Group 4 data of a bitmap, made by the TIFF library.
std::string encode(std::FILE *in, const tvk_pnm_header_t &header, const std::string &temporary) {
    tiff_ptr out(tvk_TIFFOpen(temporary, "w"));
    if (!out)
        throw failure("no temporary file");
    TIFFSetField(out.get(), TIFFTAG_IMAGEWIDTH, header.width);
    TIFFSetField(out.get(), TIFFTAG_IMAGELENGTH, header.height);
    TIFFSetField(out.get(), TIFFTAG_ROWSPERSTRIP, header.height);
    TIFFSetField(out.get(), TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    TIFFSetField(out.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    std::vector<char> row((header.width + 7) / 8);
    for (unsigned y = 0; y < header.height; y++)
        if (std::fread(row.data(), 1, row.size(), in) != row.size()
            || TIFFWriteScanline(out.get(), row.data(), y) < 0)
            throw failure("the image cannot be encoded");
    if (!TIFFWriteDirectory(out.get()))
        throw failure("the image cannot be encoded");
    out.reset(tvk_TIFFOpen(temporary, "r"));
    std::string data(out ? TIFFRawStripSize(out.get(), 0) : 0, '\0');
    if (data.empty() || TIFFReadRawStrip(out.get(), 0, data.data(), data.size()) < 0)
        throw failure("the image cannot be encoded");
    return data;
}

void print_image(const std::string &pdf) {
    points_t page = page_size(pdf);
    image_t image = find_image(pdf);
    temporary_folder folder;
    std::vector<std::string> command = {"pdfimages", pdf, folder / "image"};
    if (image.jpeg)
        command.insert(command.begin() + 1, "-j");
    output_of(command);
    if (image.jpeg) {
        ktl::unique_file jpeg(tvk_fopen(folder / "image-000.jpg", "rb"));
        struct stat st {};
        if (!jpeg || ::fstat(::fileno(jpeg.get()), &st) != 0)
            throw failure("no image");
        print_head(page, image.width, image.height, image.channels == 3, 1);
        print_rest(jpeg.get(), 0, st.st_size);
        return;
    }
    ktl::unique_file pnm(tvk_fopen(folder / "image-000.pbm", "rb"));
    if (!pnm)
        pnm.reset(tvk_fopen(folder / "image-000.ppm", "rb"));
    if (!pnm)
        pnm.reset(tvk_fopen(folder / "image-000.pgm", "rb"));
    tvk_pnm_header_t header;
    if (!pnm || tvk_pnm_get_header(pnm.get(), header) != 0)
        throw failure("no image");
    if (header.format == IMG_TYPE_PBM) {
        std::string data = encode(pnm.get(), header, folder / "image.tif");
        print_head(page, header.width, header.height, 2, 1);
        if (!ktl::write_all(STDOUT_FILENO, data))
            throw failure("the image cannot be written");
        return;
    }
    bool colour = header.format == IMG_TYPE_PPM;
    print_head(page, header.width, header.height, colour, 0);
    print_rest(pnm.get(), ::ftello(pnm.get()), off_t{header.width} * header.height * (colour ? 3 : 1));
}

} // namespace

int main(int argc, char **argv) {
    std::string pdf;
    for (int i = 1; i < argc; i++)
        if (argv[i][0] != '-')
            pdf = argv[i];
    try {
        print_image(pdf);
        return 0;
    } catch (const std::exception &error) {
        std::fprintf(stderr, "ktl-pdfimages: ERROR: %s >%s<\n", error.what(), pdf.c_str());
        return 1;
    }
}
