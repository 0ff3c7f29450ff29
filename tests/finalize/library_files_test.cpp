// What a library keeps of a job, as programs from elsewhere see it.
#include "base/core/format.h"
#include "common/ktl_env.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "folpdf/srgb_profile.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "img-list/page_work.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-images/images.h"
#include "test-support/pdf_pages.h"

#include <gmock/gmock.h>

namespace {

using namespace ktl::test;
using testing::HasSubstr;
using texts = std::vector<std::string>;

// Makes scanned books, delivers them in chosen formats and looks at the results with programs such
// as convert, identify and pdfinfo. A test first imports or turns pages, then calls deliver, which
// names each file after its format so that the checks can find it.
struct LibraryFiles : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    int books = 0;

    // Each call takes the next folder, book-0, book-1 and so on. Without pages the book starts
    // empty, and its first import becomes page 1.
    scanned_job new_book(int pages = 0) { return {root / "book-" + std::to_string(books++), pages, "book"}; }
    std::string convert(texts arguments) const {
        arguments.insert(arguments.begin(), "/usr/bin/convert");
        return run_tool(arguments).output;
    }
    static std::string identify(const std::string &file, const std::string &what) {
        return run_tool({"/usr/bin/identify", "-format", what, file}).output;
    }
    // All formats, or these; every file is called after its format.
    static void deliver(scanned_job &book, texts formats = {}) {
        // Must be noted before the loop, which fills the list: once the first built-in format is
        // added, the list is no longer empty.
        const bool all = formats.empty();
        for (image_files_info_t &format : book.definition.formats) {
            // A format of single pages, such as tif, becomes tif-%d(page_number) and gives tif-1,
            // tif-2 and so on; a multipage format such as foltif is one file and needs no number.
            format.name = format.prefix + (format.multipage ? "" : "-%d(page_number)");
            if (all && format.flags & IMAGE_FORMAT_BUILTIN)
                formats.push_back(format.prefix);
        }
        book.use_formats(formats);
        book.enqueue({.del_dst_dir = 1});
        int outcome = 0;
        // A failed assertion leaves only this function, not the test that called it. A caller that
        // cannot go on has to ask HasFatalFailure.
        ASSERT_EQ(finalize_create_job_file(book.id), 0) << read_file(book.in_capture("log/create.log"));
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
    }
    // Adds a turned copy as a virtual rescan of the page. Getting the same page number back shows
    // that it took the place of the page and was not appended.
    static void turn(const scanned_job &book, int page, double degrees = 90) {
        std::unique_ptr<img_store> store = img_store::open(book.place.capture_path);
        prepared_pages turned = prepare_rescan(store->capture(), store->entry(page), {}, degrees, {});
        ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, page, turned.pages, img_store::origin::copy), page)
            << turned.error;
    }
};

// The mean colour of the first page of a file, as three numbers of 0 to 255.
std::vector<int> colour_of(const std::string &file) {
    // The file reaches the shell as $0, so its name needs no quoting inside the command.
    // Transparency is laid over white, and only the middle of the picture is scaled to one dot,
    // which keeps the edges out of the mean.
    const std::string picture = file.ends_with(".pdf") ? "pdftoppm -r 72 -f 1 -l 1 \"$0\"" : "cat \"$0\"";
    const std::string text =
        run_tool({"/bin/sh", "-c",
                  picture
                      + " | convert -'[0]' -background white -alpha remove -alpha off -colorspace sRGB"
                        " -gravity center -crop 50%x50%+0+0 +repage -scale 1x1! -depth 8 txt:- | tail -1",
                  file})
            .output;
    // If nothing can be parsed, the values stay at -1000, too far from any colour to pass for one.
    std::vector<int> colour(3, -1000);
    std::sscanf(text.c_str(), "%*[^(](%d,%d,%d", &colour[0], &colour[1], &colour[2]);
    return colour;
}

// A profile of a press that prints pink where it is told cyan.
std::string pink_press() {
    // Builds a small ICC profile by hand: a header of 128 bytes, a list with one tag, and the
    // table from four inks to Lab. The numbers are big-endian, and the order of the parts is fixed
    // by the format.
    std::string profile(128, '\0'), table;
    auto put = [&](std::size_t at, const std::string &bytes) { profile.replace(at, bytes.size(), bytes); };
    auto number = [](unsigned value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    put(8, number(0x02400000));
    put(12, "prtrCMYKLab ");
    put(36, "acsp");
    put(68, number(0xf6d6) + number(0x10000) + number(0xd32d));
    // Four inputs, three outputs and two grid points for each ink, which makes 2 x 2 x 2 x 2 = 16
    // mixtures. The loop over the inks must supply just as many.
    table = "mft1" + number(0) + std::string{4, 3, 2, 0};
    // Entries 0, 4 and 8 are the diagonal of a three by three matrix, and 0x10000 is 1.0 in fixed
    // point, so the matrix changes nothing.
    for (int i = 0; i < 9; i++)
        table += number(i % 4 == 0 ? 0x10000 : 0);
    // A curve is 256 bytes rising from 0 to 255 and gives back what it is given. The cast to char
    // starts again at 0 for each further curve.
    auto add_curves = [&](int count) {
        for (int i = 0; i < count * 256; i++)
            table += char(i);
    };
    add_curves(4);
    // No ink is white paper, cyan alone is 8 and pink, and the other mixtures are black. Black
    // needs an explicit length because its first byte is zero.
    for (int inks = 0; inks < 16; inks++) // L, a and b of each mixture; cyan is the highest bit
        table += inks == 0 ? "\xff\x80\x80" : inks == 8 ? "\xa0\xc0\x80" : std::string("\0\x80\x80", 3);
    add_curves(3);
    // The table begins at 144: 128 bytes of header, 4 for the number of tags and 12 for the one
    // tag. The length of the whole goes into the header last, when it is known.
    profile += number(1) + "A2B0" + number(144) + number(unsigned(table.size())) + table;
    put(0, number(unsigned(profile.size())));
    return profile;
}

TEST_F(LibraryFiles, EveryImportedImageIsDeliveredInEveryFormat) {
    write_file(root / "press.icc", pink_press());
    write_file(root / "rgb.icc", std::string(sRGBcolorspace()));
    const texts half_clear = {"-alpha", "set", "-channel", "A",       "-evaluate",
                              "set",    "50%", "+channel", "-define", "png:color-type=6"};
    // Half clear over white, each value of brown moves halfway to 255: 200 gives about 227, 120
    // gives 187 and 40 gives 147. In the same way the last case turns grey 133 into 194.
    const std::vector<int> brown = {200, 120, 40}, pale = {227, 187, 147}, grey = {133, 133, 133};
    // Where is_kept is set, the import must be stored byte for byte; the other files are changed
    // on their way into the store. The colour is what all four files checked for the page must
    // show.
    const struct {
        std::string extension;
        texts options;
        std::vector<int> colour;
        bool is_kept = false;
    } cases[] = {
        {"jpg", {"-colorspace", "CMYK"}, brown},
        {"tif", {"-colorspace", "CMYK"}, brown},
        {"tif", {"-colorspace", "CMYK", "-depth", "16", "-compress", "lzw"}, brown},
        {"jpg",
         {"-fill", "cyan", "-colorize", "100", "-colorspace", "CMYK", "-profile", root / "press.icc"},
         {250, 94, 155}},
        {"png", half_clear, pale},
        {"ppm", {"-depth", "16"}, brown},
        {"pgm", {"-colorspace", "gray", "-depth", "16"}, grey},
        {"tif", {"-depth", "32", "-define", "quantum:format=floating-point", "-compress", "zip"}, brown},
        {"tif", {"-depth", "32"}, brown},
        {"tif", {"-depth", "16"}, brown, true},
        {"tif", {"-colorspace", "gray", "-depth", "16"}, grey, true},
        {"bmp", {"-define", "bmp:subtype=RGB565"}, {198, 117, 34}, true},
        {"bmp", {"-profile", root / "rgb.icc"}, brown, true},
        {"png", {"-depth", "16", "-define", "png:bit-depth=16"}, brown, true},
        {"png", {"-type", "palette", "-define", "png:bit-depth=4"}, brown, true},
        {"png",
         {"-colorspace", "gray", "-draw", "point 0,0", "-transparent", "black", "-define",
          "png:color-type=0"},
         grey},
        {"tif", {"-define", "quantum:format=signed"}, brown},
        {"tif",
         {"-colorspace", "gray", "-alpha", "set", "-channel", "A", "-evaluate", "set", "50%", "+channel"},
         {194, 194, 194}},
    };
    scanned_job book = new_book();
    for (const auto &c : cases) {
        texts command = {"-size", "240x160", "xc:rgb(200,120,40)", "-density",
                         "300",   "-units",  "PixelsPerInch"};
        command.insert(command.end(), c.options.begin(), c.options.end());
        command.push_back(root / "image." + c.extension);
        ASSERT_EQ(convert(command), "");
        book.import_page(command.back());
        // The place of the case in the array gives its page number, the first being page 1. This
        // works only because c is a reference into the array.
        const std::string stored =
            img_store::open(book.place.capture_path)->file(&c - cases + 1, IMG_DATA_IMAGE);
        EXPECT_EQ(read_file(stored) == read_file(command.back()), c.is_kept)
            << testing::PrintToString(c.options);
    }
    deliver(book);
    if (HasFatalFailure())
        return;
    for (int page = 1; const auto &c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.options));
        for (const std::string &file : {"image-%d." + c.extension, std::string("tif-%d.tif"),
                                        std::string("pdf-%d.pdf"), std::string("tesseract-%d.pdf")}) {
            const std::string path = book.destination + '/' + ktl::format(file.c_str(), page);
            // Each value may be off by up to 4, which leaves room for the losses of JPEG and of
            // colour conversion.
            EXPECT_THAT(colour_of(path),
                        testing::Pointwise(testing::Truly([](const auto &pair) {
                                               return std::abs(std::get<0>(pair) - std::get<1>(pair)) < 5;
                                           }),
                                           c.colour))
                << path;
        }
        page++;
    }
}

TEST_F(LibraryFiles, TiffFilesKeepTheColourProfile) {
    write_file(root / "rgb.icc", std::string(sRGBcolorspace()));
    scanned_job book = new_book();
    for (const char *extension : {"jpg", "png", "tif", "bmp"}) {
        const std::string scan = root / "scan." + extension;
        ASSERT_EQ(convert({"-size", "240x160", "gradient:red-blue", "-depth", "8", "-profile",
                           root / "rgb.icc", scan}),
                  "");
        book.import_page(scan);
    }
    deliver(book, {"tif", "foltif"});
    // Pages are numbered in the order of import, so tif-1.tif comes from the JPEG file and
    // tif-4.tif from the bitmap. [0] and [1] pick the first two pages of the one multipage file.
    for (const char *file :
         {"tif-1.tif", "tif-2.tif", "tif-3.tif", "tif-4.tif", "foltif.tif[0]", "foltif.tif[1]"}) {
        ASSERT_EQ(convert({book.destination + '/' + file, "icc:" + (root / "kept.icc")}), "") << file;
        EXPECT_EQ(read_file(root / "kept.icc"), sRGBcolorspace()) << file;
    }
}

// Of its first page, in points.
std::string paper_of(const std::string &pdf) {
    // pdfinfo prints a line such as "Page size: 96 x 48 pts", whose third and fifth words are the
    // sides. The C locale makes awk read and write a decimal point.
    return run_tool({"/bin/sh", "-c",
                     "pdfinfo \"$0\" | LC_ALL=C awk '/^Page size/ {printf \"%.0fx%.0f\", $3, $5}'", pdf})
        .output;
}

// As a fax of 96 x 48 points.
TEST_F(LibraryFiles, APageKeepsItsSizeOnPaperWhenItsAxesDiffer) {
    // 400 dots are 96 points at 300 per inch and 48 points at 600 per inch. A quarter turn swaps
    // the sides, a half turn does not.
    const struct {
        std::string extension;
        double degrees;
        std::string paper;
        bool is_old = false; // an import of which one value was noted for both axes
    } cases[] = {{"tif", 0, "96x48"}, {"png", 90, "48x96"},  {"tif", 180, "96x48"},    {"jpg", 270, "48x96"},
                 {"bmp", 0, "96x48"}, {"bmp", 180, "96x48"}, {"tif", 0, "96x48", true}};
    scanned_job book = new_book();
    for (int page = 1; const auto &c : cases) {
        const std::string scan = root / "fax." + c.extension;
        ASSERT_EQ(convert({"-size", "400x400", "gradient:", "-monochrome", "-density", "300x600", "-units",
                           "PixelsPerInch", scan}),
                  "");
        book.import_page(scan);
        if (c.degrees)
            turn(book, page, c.degrees);
        // The note now says 300 for the height while the file still says 600. By the note alone
        // the paper would be 96x96, so the wanted 96x48 needs the value of the file.
        if (c.is_old) {
            const auto store = img_store::open(book.place.capture_path);
            const auto info = ktl_cfg_open(store->file(page, IMG_DATA_INFO), 0);
            ktl_cfg_id_set_int(&info->item, "image_y_dpi", 300);
            ASSERT_EQ(ktl_cfg_write(info.get()), 0);
        }
        page++;
    }
    deliver(book);
    for (int page = 1; const auto &c : cases) {
        for (const char *format : {"pdf", "tesseract"})
            EXPECT_EQ(paper_of(book.destination + ktl::format("/%s-%d.pdf", format, page)), c.paper)
                << format << page;
        const std::string dots = c.degrees == 90 || c.degrees == 270 ? "600x300" : "300x600";
        EXPECT_EQ(identify(book.destination + ktl::format("/tif-%d.tif", page), "%xx%y"), dots) << page;
        page++;
    }
}

TEST_F(LibraryFiles, ASlightlyTurnedFaxIsNotDistorted) {
    ASSERT_EQ(convert({"-size", "300x600", "xc:black", "-density", "300x600", "-units", "PixelsPerInch",
                       root / "fax.tif"}),
              "");
    scanned_job book = new_book();
    book.import_page(root / "fax.tif");
    // The fax is one inch square, 72 points a side. At 45 degrees it needs its diagonal, 72 x
    // 1.414 or about 102 points, both ways. Turning the dots as if both axes had the same density
    // would not give a square.
    turn(book, 1, 45);
    deliver(book, {"pdf"});
    EXPECT_EQ(paper_of(book.destination + "/pdf-1.pdf"), "102x102");
}

// It may be stored with one or four bits a sample, which few programs read.
TEST_F(LibraryFiles, ASlightlyTurnedPageOfFewColoursIsDeliveredInEveryFormat) {
    scanned_job book = new_book();
    for (int page = 1; int bits : {1, 4}) {
        write_tiff(root / "form.tif", {.width = 400, .height = 300, .bits = bits, .palette = true});
        book.import_page(root / "form.tif");
        turn(book, page++, 2.5);
    }
    // The assertions within deliver are the whole check: both of its steps must succeed.
    deliver(book);
}

// The simulated scanner names Group 4 for pages of every kind.
TEST_F(LibraryFiles, OnlyPagesOfOneBitBecomeGroup4) {
    // The last value is the compression and the bits of a whole pixel, so three samples of 8 bits
    // give "None 24". The third case names truecolor for a page of one bit and still wants Group
    // 4: the depth of the page decides, not the noted mode.
    const std::tuple<int, const char *, const char *> cases[] = {
        {24, "colormode:truecolor+tiff_compr:g4", "None 24"},
        {8, "colormode:grayscale+tiff_compr:g4", "None 8"},
        {1, "colormode:truecolor+tiff_compr:g4", "Group4 1"},
        {1, "colormode:lineart+tiff_compr:g4", "Group4 1"}};
    scanned_job book = new_book();
    for (int page = 1; auto [bits, settings, unused] : cases) {
        write_tiff(root / "scan", {.width = 400, .height = 300, .bits = bits});
        book.import_page(root / "scan");
        ASSERT_TRUE(page_info_set(img_store::open(book.place.capture_path)->file(page, IMG_DATA_INFO),
                                  "settings", settings));
        turn(book, page++);
    }
    deliver(book, {"image", "preview"});
    for (int page = 1; auto [bits, unused, coding] : cases) {
        const std::string image = book.destination + ktl::format("/image-%d.tif", page);
        tiff_ptr tiff(tvk_TIFFOpen(image, "r"));
        std::uint16_t depth = 1, samples = 1;
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_BITSPERSAMPLE, &depth);
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
        EXPECT_EQ(identify(image, "%C ") + std::to_string(depth * samples), coding) << page;
        EXPECT_GT(colour_of(image)[1], 20) << page;
        EXPECT_EQ(identify(book.destination + ktl::format("/preview-%d.jpg", page), "%m"), "JPEG");
        page++;
    }
}

// How a job stores a changed page does not show.
TEST_F(LibraryFiles, AChangedPageHasTheCodingThatItsScanNamesOrNone) {
    const struct {
        void (*write)(const std::string &, const sample_image &);
        const char *then, *coding;
    } cases[] = {{write_png, "", "PNG Zip"},
                 {write_png, "purged", "PNG Zip"},
                 {write_png, "copied", "TIFF None"},
                 {write_tiff, "", "TIFF Group4"},
                 {write_tiff, "purged", "TIFF Group4"},
                 {write_tiff, "copied", "TIFF None"}};
    scanned_job book = new_book();
    int last = 0;
    // A copied case uses two page numbers and notes only the second. The first three cases make
    // pages 1, 2 and 3 and the copy 4, after which the map holds 1, 2 and 4.
    std::map<int, const char *> wanted;
    for (const auto &[write, then, coding] : cases) {
        write(root / "scan", {.width = 400, .height = 300, .bits = 1, .compression = 4});
        book.import_page(root / "scan");
        turn(book, ++last);
        const std::unique_ptr<img_store> store = img_store::open(book.place.capture_path);
        // Only the first letter counts. In an empty string that is the closing zero, and nothing
        // more is done to the page.
        if (*then == 'p') {
            ASSERT_TRUE(store->purge_versions(last));
        }
        if (*then == 'c') {
            const prepared_pages copy = prepare_duplicate(store->capture(), store->entry(last));
            ASSERT_EQ(store->add(IMG_MODE_APPEND, 0, copy.pages, img_store::origin::copy), ++last);
        }
        wanted[last] = coding;
    }
    deliver(book, {"image"});
    for (auto [page, coding] : wanted)
        EXPECT_EQ(identify(book.destination + ktl::format("/image-%d.*", page), "%m %C"), coding) << page;
}

TEST_F(LibraryFiles, TitlesReachTheFilesAsTheyWereTyped) {
    scanned_job book = new_book(1);
    // A line break, a backslash and quotes are characters that a settings line, a command or a PDF
    // string may have to escape, so a slip on the way would change the title.
    book.set_value("title", "Land\nSea \\ \"Sky\"");
    deliver(book);
    for (const char *file : {"tif-1.tif", "foltif.tif"})
        EXPECT_EQ(identify(book.destination + '/' + file, "%[tiff:document]"), "Land\nSea \\ \"Sky\"")
            << file;
    for (const char *file : {"folpdf.pdf", "tesseract-1.pdf", "tesseract_mpage.pdf"})
        EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", book.destination + '/' + file}).output,
                    testing::ContainsRegex("Title: +Land.Sea . \"Sky\"\n"))
            << file;
}

TEST_F(LibraryFiles, AnImportThatIsShownTurnedIsStoredSo) {
    scanned_job book = new_book();
    const std::pair<std::string, std::string> cases[] = {{"jpg", "JPEG"}, {"tif", "TIFF"}};
    for (const auto &[extension, unused] : cases) {
        const std::string scan = root / "camera." + extension;
        ASSERT_EQ(convert({"-size", "200x100", "gradient:red-blue", "-density", "300x300", "-units",
                           "PixelsPerInch", "-orient", "RightTop", scan}),
                  "");
        // The tag goes in behind the two bytes that open a JPEG file. Its length of 36 is spelled
        // out because the string holds zero bytes, at the first of which it would otherwise end.
        if (extension == "jpg") // the tag of a camera, with its height in the first place
            write_file(scan,
                       read_file(scan).insert(2, std::string("\xff\xe1\0\x22"
                                                             "Exif\0\0II*\0\x08\0\0\0\x01\0"
                                                             "\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0",
                                                             36)));
        book.import_page(scan);
    }
    deliver(book, {"image", "pdf"});
    for (int page = 1; const auto &[extension, kind] : cases) {
        const std::string image = book.destination + ktl::format("/image-%d.", page) + extension;
        // The dots themselves are turned, from 200x100 to 100x200, and the tag is set back. With
        // the old tag a viewer would turn the picture a second time.
        EXPECT_EQ(identify(image, "%m %wx%h %[orientation]"), kind + " 100x200 TopLeft");
        if (kind == "JPEG") {
            EXPECT_EQ(identify(image, "%[EXIF:Orientation]"), "1");
        }
        EXPECT_EQ(paper_of(book.destination + ktl::format("/pdf-%d.pdf", page)), "24x48");
        page++;
    }
}

TEST_F(LibraryFiles, TraceLogsCountThePagesAlsoWhereTheNumbersLeaveGaps) {
    scanned_job book = new_book(5);
    book.definition.numbering_order = "__numbering_order_two_step__";
    book.definition.trace_log = {.on = true,
                                 .prefix = "<",
                                 .entry_prefix = "(",
                                 .entry = "%d(page_number) ",
                                 .entry_postfix = ")",
                                 .postfix = ">"};
    // The five pages bear the numbers 1, 3, 5, 7 and 9. A schema of 2 takes the second and fourth
    // page, numbered 3 and 7; going by the numbers would find no even one. An entry schema of 2
    // puts two pages into a bracket and leaves 9 alone in the last, while 0 writes no brackets.
    for (auto [pages, entries, wanted] :
         {std::tuple(1, 2, "<(1 3 )(5 7 )(9 )>"), {2, 1, "<(3 )(7 )>"}, {2, 0, "<3 7 >"}}) {
        book.definition.trace_log.schema = pages;
        book.definition.trace_log.entry_schema = entries;
        deliver(book, {"image"});
        std::string text = read_file(book.destination + "/book.idx");
        std::erase(text, '\n');
        EXPECT_EQ(text, wanted);
    }
}

// Nothing as large as the pages stays beside them.
TEST_F(LibraryFiles, ADeliveredBookLeavesNoPagesInTheTemporaryFolder) {
    scanned_job book = new_book(2);
    // The book mixes sources: a turned page, a page as scanned, and two imports in strips of 16
    // rows, so that 300 rows make 19 strips.
    turn(book, 1);
    for (const char *coding : {"jpeg", "lzw"}) {
        ASSERT_EQ(convert({"-size", "300x300", "gradient:red-blue", "-compress", coding, "-define",
                           "tiff:rows-per-strip=16", root / "scan.tif"}),
                  "");
        book.import_page(root / "scan.tif");
    }
    deliver(book);
    for (const std::string &name : names_in(KTL_ENV->path_tmp + '/' + book.id))
        EXPECT_THAT(name, testing::AnyOf(testing::StartsWith("info/"), testing::StartsWith("log/"),
                                         testing::StartsWith("trace-log/")));
}

} // namespace
