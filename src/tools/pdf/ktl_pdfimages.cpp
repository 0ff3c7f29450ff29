// ktl-pdfimages: takes the image out of a scanned PDF page, through the programs of poppler and qpdf.
//
// Prints a line with the page in points, a user unit, the image in pixels, its colour mode (0 grey, 1 RGB,
// 2 one bit a pixel) and 1 when its data is JPEG or Group 4, else 0. For an image that does not fill its
// page, the six numbers of the matrix that places it come next. The data follows. Of the arguments only the
// file counts. The exit status is 0 only when the page consists of one image, which is there whole.
#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/process/child.h"
#include "base/text/tvk_text.h"
#include "image/tvk_img_check.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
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

struct page_t {
    double width, height; // in points
    int turned = 0;       // degrees
    std::string matrix{}; // where the image lies; empty: it fills the page
};

page_t page_of(const std::string &pdf) {
    std::string info = output_of({"pdfinfo", pdf});
    auto line = [&](const char *name) {
        std::size_t at = info.find(name);
        return at == info.npos ? "" : info.c_str() + at + std::strlen(name);
    };
    int pages = 0;
    page_t page{};
    if (std::sscanf(line("\nPages:"), "%d", &pages) != 1 || pages != 1)
        throw failure("not a single page");
    if (std::sscanf(line("\nPage size:"), "%lf x %lf", &page.width, &page.height) != 2)
        throw failure("no page size");
    std::sscanf(line("\nPage rot:"), "%d", &page.turned);
    return page;
}

struct image_t {
    unsigned width = 0, height = 0;
    int channels = 0;
    bool jpeg = false;
    double x_ppi = 0, y_ppi = 0; // on the page, rounded
    bool stencil = false;        // which black is painted through
    int object = 0;              // its number
};

// The only image of the page: a page of several layers or pieces cannot be told by one.
image_t find_image(const std::string &pdf) {
    std::string list = output_of({"pdfimages", "-list", pdf});
    image_t image;
    int count = 0;
    std::string_view lines = list;
    while (auto line = tvk_get_sub_str(lines, '\n')) {
        char type[16], coding[16];
        if (std::sscanf(line->c_str(), "%*d %*d %15s %u %u %*s %d %*d %15s %*s %d %*d %lf %lf", type,
                        &image.width, &image.height, &image.channels, coding, &image.object, &image.x_ppi,
                        &image.y_ppi)
            < 5)
            continue;
        image.stencil = std::strcmp(type, "stencil") == 0;
        image.jpeg = std::strcmp(coding, "jpeg") == 0 && (image.channels == 1 || image.channels == 3);
        count++;
    }
    if (count != 1)
        throw failure("the page is not made of one image");
    return image;
}

bool fills(const image_t &image, const page_t &page) {
    auto agree = [](unsigned pixels, double ppi, double points) {
        return ppi > 0 && std::abs(pixels * 72 / ppi - points) <= 1 + points / ppi;
    };
    return page.turned == 0 && agree(image.width, image.x_ppi, page.width)
           && agree(image.height, image.y_ppi, page.height);
}

// A matrix maps the square of one unit onto the image's place.
std::string matrix_text(double a, double b, double c, double d, double x, double y) {
    return ktl::format(" %.4f %.4f %.4f %.4f %.4f %.4f", a, b, c, d, x, y);
}

// The end of what a program draws: the data of the image comes first.
std::string end_of_output(const std::vector<std::string> &command) {
    constexpr std::size_t longest = 1 << 16;
    std::string end;
    auto result = ktl::run_child(command, [&](std::string_view bytes, ktl::child_stream from) {
        if (from == ktl::child_stream::output)
            end += bytes;
        if (end.size() > 16 * longest)
            end.erase(0, end.size() - longest);
    });
    return result.ok() ? end : "";
}

// Where the image lies on a page that it does not fill. Only drawing the page tells, which takes its time.
void find_place(const std::string &pdf, const image_t &image, page_t &page) {
    const std::string drawn = end_of_output({"pdftocairo", "-svg", pdf, "-"});
    if (drawn.find("<use xlink:href=\"#glyph") != drawn.npos) // text that can be seen
        throw failure("the page is not made of one image");
    const std::size_t matrix = drawn.find("matrix(", drawn.rfind("<use xlink:href=\"#image"));
    double a = 0, b = 0, c = 0, d = 0, x = 0, y = 0; // from pixels to points, both from the top down
    if (matrix == drawn.npos
        || std::sscanf(&drawn[matrix], "matrix(%lf,%lf,%lf,%lf,%lf,%lf)", &a, &b, &c, &d, &x, &y) != 6)
        throw failure("the image's place on the page is not known");
    const double w = image.width, h = image.height;
    page.matrix = matrix_text(a * w, -b * w, -c * h, d * h, c * h + x, page.height - d * h - y);
}

// The same for a stencil, whose place is not in that drawing. Another one has it in thirds of a point.
void find_stencil(const std::string &pdf, page_t &page) {
    const temporary_folder folder; // for the image, which it writes too
    const std::string copy = folder / "page.pdf";
    std::filesystem::create_symlink(std::filesystem::absolute(pdf), copy);
    const std::string drawn = end_of_output({"pdftohtml", "-xml", "-zoom", "3", "-stdout", copy});
    const std::size_t at = drawn.find("<image ");
    int top = 0, left = 0, width = 0, height = 0; // from the image's own corner, so negative on a turned page
    const int turns = page.turned / 90 % 4;
    if (at == drawn.npos
        || std::sscanf(&drawn[at], "<image top=\"%d\" left=\"%d\" width=\"%d\" height=\"%d\"", &top, &left,
                       &width, &height)
               != 4
        || width == 0 || height == 0 || (width < 0) != (turns >= 2)
        || (height < 0) != (turns == 1 || turns == 2))
        throw failure("the image's place on the page is not known");
    const double w = std::abs(width) / 3.0, h = std::abs(height) / 3.0,
                 x = std::min(left, left + width) / 3.0, y = page.height - std::max(top, top + height) / 3.0;
    page.matrix = turns == 0   ? matrix_text(w, 0, 0, h, x, y)
                  : turns == 1 ? matrix_text(0, -h, w, 0, x, y + h)
                  : turns == 2 ? matrix_text(-w, 0, 0, -h, x + w, y + h)
                               : matrix_text(0, h, -w, 0, x + w, y);
}

void print_head(const page_t &page, unsigned width, unsigned height, int colormode, int compression) {
    std::printf("%ld %ld 1.0 %u %u %d %d%s\n", std::lround(page.width), std::lround(page.height), width,
                height, colormode, compression, page.matrix.c_str());
    std::fflush(stdout);
}

void print_rest(std::FILE *in, off_t offset, off_t size) {
    if (!ktl::copy_fd_range(::fileno(in), offset, size, STDOUT_FILENO))
        throw failure("the image cannot be written");
}

// Of a stencil, pdfimages gives the bits as they are stored. Usually 0 is what gets painted.
bool paints_zeros(const std::string &pdf, const image_t &stencil) {
    std::string about;
    ktl::run_child({"qpdf", "--show-object=" + std::to_string(stencil.object), pdf},
                   [&](std::string_view bytes, ktl::child_stream) { about += bytes; });
    if (about.find("/ImageMask") == about.npos)
        throw failure("the stencil cannot be read");
    const std::size_t decode = about.find("/Decode [");
    return decode == about.npos || about.find('0', decode) < about.find('1', decode);
}

// Group 4 data of a bitmap, made by the TIFF library.
std::string encode(std::FILE *in, const tvk_pnm_header_t &header, bool invert, const std::string &temporary) {
    tiff_ptr out(tvk_TIFFOpen(temporary, "w"));
    if (!out)
        throw failure("no temporary file");
    TIFFSetField(out.get(), TIFFTAG_IMAGEWIDTH, header.width);
    TIFFSetField(out.get(), TIFFTAG_IMAGELENGTH, header.height);
    TIFFSetField(out.get(), TIFFTAG_ROWSPERSTRIP, header.height);
    TIFFSetField(out.get(), TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    TIFFSetField(out.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    std::vector<char> row((header.width + 7) / 8);
    for (unsigned y = 0; y < header.height; y++) {
        const bool read = std::fread(row.data(), 1, row.size(), in) == row.size();
        if (invert)
            std::ranges::transform(row, row.begin(), std::bit_not());
        if (!read || TIFFWriteScanline(out.get(), row.data(), y) < 0)
            throw failure("the image cannot be encoded");
    }
    if (!TIFFWriteDirectory(out.get()))
        throw failure("the image cannot be encoded");
    out.reset(tvk_TIFFOpen(temporary, "r"));
    std::string data(out ? TIFFRawStripSize(out.get(), 0) : 0, '\0');
    if (data.empty() || TIFFReadRawStrip(out.get(), 0, data.data(), data.size()) < 0)
        throw failure("the image cannot be encoded");
    return data;
}

void print_image(const std::string &pdf) {
    page_t page = page_of(pdf);
    image_t image = find_image(pdf);
    const bool is_placed = !fills(image, page);
    if (page.turned % 180 != 0) // as it is shown
        std::swap(page.width, page.height);
    if (is_placed)
        image.stencil ? find_stencil(pdf, page) : find_place(pdf, image, page);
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
        std::string data =
            encode(pnm.get(), header, image.stencil && paints_zeros(pdf, image), folder / "image.tif");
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
