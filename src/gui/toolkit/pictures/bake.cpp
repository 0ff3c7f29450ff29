// Prints the SVG files that it is given as the table of built-in pictures: icons and logos as XPM, cursors as
// two X bitmaps. "file.svg@63" is the file at that width, named "file_63".
#include <cstdio>
#include <filesystem>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <map>
#include <string>

namespace {

// Borrows the pixbuf, which must outlive it and have an alpha channel: `at` steps four bytes for
// each pixel. Rows are found by the rowstride, as they may be padded.
struct picture {
    GdkPixbuf *pixbuf;
    int width = gdk_pixbuf_get_width(pixbuf), height = gdk_pixbuf_get_height(pixbuf);

    const guchar *at(int x, int y) const {
        return gdk_pixbuf_read_pixels(pixbuf) + y * gdk_pixbuf_get_rowstride(pixbuf) + 4 * x;
    }
    // Everything outside the picture counts as empty, so `bitmap` may ask beyond the edges.
    bool is_solid(int x, int y) const {
        return x >= 0 && y >= 0 && x < width && y < height && at(x, y)[3] >= 128;
    }
};

// XPM knows no half transparency, so edges are blended onto the colour of a window.
std::string xpm_color(const guchar *pixel) {
    if (pixel[3] < 48)
        return "None";
    // Black with an alpha of 128 gives (0 * 128 + 245 * 127) / 255 = 122 for the first channel,
    // and "#7a7a7b" in all.
    auto blend = [&](int channel, int window) {
        return (pixel[channel] * pixel[3] + window * (255 - pixel[3])) / 255;
    };
    g_autofree char *color = g_strdup_printf("#%02x%02x%02x", blend(0, 0xf5), blend(1, 0xf6), blend(2, 0xf8));
    return color;
}

// Gives each colour a code of two characters in the order of appearance: 0 is "00", 61 is "0Z", 62
// is "10". The rows are collected first, because the header needs the number of colours.
void print_xpm(const std::string &name, const picture &image) {
    const std::string digits = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    std::map<std::string, std::string> codes;
    std::string rows;
    for (int y = 0; y < image.height; y++) {
        rows += '"';
        for (int x = 0; x < image.width; x++) {
            // Two of 62 characters make 3844 codes; beyond them at() throws and ends the program.
            std::string next = {digits.at(codes.size() / digits.size()),
                                digits[codes.size() % digits.size()]};
            // A known colour keeps its code, and `next` is then dropped.
            rows += codes.try_emplace(xpm_color(image.at(x, y)), next).first->second;
        }
        rows += "\",\n";
    }
    std::printf("const char *%s[] = {\"%d %d %zu 2\",\n", name.c_str(), image.width, image.height,
                codes.size());
    for (const auto &[color, code] : codes)
        std::printf("\"%s c %s\",", code.c_str(), color.c_str());
    std::printf("\n%s};\n", rows.c_str());
}

// The shape, grown by `outline` pixels, lowest bit first.
std::string bitmap(const picture &image, int outline) {
    std::string text;
    // Each row starts a new byte, so a width of 10 takes two bytes; the spare bits stay 0 unless
    // the outline reaches them.
    for (int y = 0; y < image.height; y++)
        for (int x = 0; x < image.width; x += 8) {
            int byte = 0;
            for (int bit = 0; bit < 8; bit++)
                for (int dy = -outline; dy <= outline; dy++)
                    for (int dx = -outline; dx <= outline; dx++)
                        byte |= image.is_solid(x + bit + dx, y + dy) << bit;
            // Always three octal digits, so that the next character cannot be read as part of the
            // escape: 200 becomes \310.
            text += {'\\', char('0' + byte / 64), char('0' + byte / 8 % 8), char('0' + byte % 8)};
        }
    return '"' + text + '"';
}

} // namespace

int main(int argc, char **argv) {
    // Held back until the end, since its rows name the XPM arrays, which have to be declared
    // before it.
    std::string table;
    for (int i = 1; i < argc; i++) {
        // "file.svg@63" is split into "file.svg" and 63. Without a suffix the width is -1, which
        // leaves the size to the file.
        std::string word = argv[i], file = word.substr(0, word.rfind(".svg") + 4);
        std::string name = std::filesystem::path(file).stem();
        int width = word == file ? -1 : std::stoi(word.substr(file.size() + 1));
        if (width > 0)
            name += "_" + std::to_string(width);
        g_autoptr(GError) error = nullptr;
        g_autoptr(GdkPixbuf) pixbuf = gdk_pixbuf_new_from_file_at_size(file.c_str(), width, -1, &error);
        if (!pixbuf) {
            std::fprintf(stderr, "bake: %s: %s\n", file.c_str(), error->message);
            return 1;
        }
        picture image{pixbuf};
        table += "{\"" + name + "\", " + std::to_string(image.width) + ", ";
        if (name.starts_with("cursor_")) {
            table += "nullptr, " + bitmap(image, 0) + ", " + bitmap(image, 1) + "},\n";
        } else {
            print_xpm(name, image);
            table += name + "},\n";
        }
    }
    std::printf("const picture_t pictures[] = {\n%s};\n", table.c_str());
    // A failed write of the buffered output shows up as exit status 1.
    return std::fflush(stdout) != 0;
}
