// foltif in a job: where it finds pages and metadata, and how it fails.
#include "base/core/format.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"
#include "tiff_pages.h"
#include "tools/command_line.h"
#include "tools/tiff/foltif.h"

#include <filesystem>
#include <sys/stat.h>
#include <thread>

using namespace ktl::test;
using namespace std::string_literals;

namespace {

// A job's folders with one page in the capture folder.
struct job : temp_dir {
    // The base class is constructed first, so the folder exists when these paths are made from it.
    std::string capture = *this / "capture", tmp = *this / "tmp", output = *this / "book.tif";
    // The width of 300 tells this page from the smaller ones that tests put in its place.
    sample_image page{.width = 300, .height = 200};

    // There is no "capture/info" here. The test that needs page information makes that folder
    // itself.
    job() {
        for (const char *folder : {"capture/images", "tmp/recover", "tmp/info"})
            std::filesystem::create_directories(*this / folder);
        write_tiff(capture + "/images/1.tif", page);
    }
    // The command becomes: foltif, the two folders, `options`, `names`, and the output at the end.
    // Names are looked up in the capture folder's `images`, so "1.tif" is the page written above.
    tool_result run(std::vector<std::string> options, std::vector<std::string> names = {"1.tif"}) const {
        options.insert(options.begin(), {"foltif", "-D", capture, "-d", tmp});
        options.insert(options.end(), names.begin(), names.end());
        options.push_back(output);
        return run_tool(options);
    }
};

// Changes the page in place, so that the test can tell which tags foltif takes over from its
// input. A failed ASSERT returns from here, but the calling test goes on.
void add_tags(const std::string &path) {
    TIFF *tiff = TIFFOpen(path.c_str(), "r+");
    ASSERT_TRUE(tiff);
    TIFFSetField(tiff, TIFFTAG_MAKE, "page make");
    TIFFSetField(tiff, TIFFTAG_MODEL, "page model");
    TIFFSetField(tiff, TIFFTAG_PAGENUMBER, 7, 9);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, ORIENTATION_RIGHTBOT);
    // This tag belongs to Exif, and libtiff does not accept it in a page's main directory until it
    // has been described. The length of 20 is the 19 characters of the date and a closing zero.
    constexpr TIFFFieldInfo date[] = {{EXIFTAG_DATETIMEORIGINAL, 20, 20, TIFF_ASCII, FIELD_CUSTOM, 1, 0,
                                       const_cast<char *>("DateTimeOriginal")}};
    TIFFMergeFieldInfo(tiff, date, 1);
    TIFFSetField(tiff, EXIFTAG_DATETIMEORIGINAL, "2024:05:06 07:08:09");
    // Writes the changed directory back to the file. The pixels are not touched.
    TIFFRewriteDirectory(tiff);
    TIFFClose(tiff);
}

TEST(foltif_job, sets_tags_from_pages_and_metadata_files) {
    job job;
    add_tags(job.capture + "/images/1.tif");
    // The suffix s keeps the zero byte and what follows it, where a plain literal would end at the
    // zero. The page must get just the text before it.
    write_file(job.tmp + "/info/book.xmp", "<xmp/>\0after"s);
    // The first line replaces a tag that the page has. The second names one that foltif has no use
    // for, which must not make it fail.
    write_file(job.tmp + "/info/book.tag", "string TagMake \"file make\"\nstring TagOther \"x\"\n");

    ASSERT_EQ(job.run({}).status, 0);
    tiff_page page = read_tiff(job.output).at(0);
    EXPECT_EQ(page.make, "page make");
    EXPECT_EQ(page.page_number, std::pair(7, 9));
    EXPECT_EQ(page.orientation, ORIENTATION_RIGHTBOT);
    EXPECT_TRUE(page.date_time_original.starts_with("2024:05:06 07:08:09"));
    EXPECT_EQ(page.xmp, "");

    // The same page three times, so differences between the pages of the output come from their
    // place in it.
    tool_result result = job.run({"-X", "book.xmp", "-I", "book.tag", "-S", job / "status", "-T", "3"},
                                 {"1.tif", "1.tif", "1.tif"});
    ASSERT_EQ(result.status, 0) << result.output;
    // The position rises by two for each page while the total counts single pages: 0, 2 and 4 of
    // 3.
    EXPECT_EQ(read_file(job / "status"), "pos=0 total=3\npos=2 total=3\npos=4 total=3\n");
    auto pages = read_tiff(job.output);
    // Must hold before the loop uses the indexes 0 to 2.
    ASSERT_EQ(pages.size(), 3);
    for (int i = 0; i < 3; i++) {
        // The maker comes from the tag file, but the model, which that file does not name, is
        // still the page's own. The date of the page is gone, and its number 7 of 9 has given way
        // to its place in the book, counted from 0, with a total of 0.
        EXPECT_EQ(pages[i].make, "file make");
        EXPECT_EQ(pages[i].model, "page model");
        EXPECT_EQ(pages[i].date_time_original, "");
        EXPECT_EQ(pages[i].xmp, "<xmp/>");
        EXPECT_EQ(pages[i].page_number, std::pair(i, 0));
    }

    // A missing metadata file is only reported.
    EXPECT_EQ(job.run({"-X", "none.xmp", "-I", "none.tag", "-S", job / "no-status"}).status, 0);
    // Here -S stands without -T, and then no status file is made.
    EXPECT_FALSE(file_exists(job / "no-status"));
}

TEST(foltif_job, prefers_a_recovered_page) {
    job job;
    sample_image mended{.width = 40, .height = 30, .bits = 8};
    // A JPEG under a name that ends in ".tif": the format is found from the content.
    write_jpeg(job.tmp + "/recover/1.tif", mended);
    ASSERT_EQ(job.run({}).status, 0);
    EXPECT_EQ(read_tiff(job.output).at(0).width, 40);
    // Without -d there is no folder to look for recovered pages in, so the captured page of width
    // 300 is taken again.
    ASSERT_EQ(run_tool({"foltif", "-D", job.capture, "1.tif", job.output}).status, 0);
    EXPECT_EQ(read_tiff(job.output).at(0).width, 300);
}

TEST(foltif_job, gives_pages_the_resolution_of_their_scan) {
    job job;
    std::filesystem::create_directory(job.capture + "/info");
    // A `dpi` of 0 makes an image that names no resolution. The cases show the order of
    // preference: the image's own 200 goes before the 600 of its information file, `image_ppi`
    // goes before `image_dpi`, and a value of 0 counts as none, so the first case falls through to
    // 600.
    const struct {
        void (*write)(const std::string &, const sample_image &);
        int dpi; // that the image names
        const char *info;
        float expected;
    } cases[] = {
        {write_pnm, 0, "int image_ppi 0\nint image_dpi 600\n", 600},
        {write_bmp, 0, "int image_ppi 400\nint image_dpi 600\n", 400},
        {write_tiff, 0, "int image_ppi 600\n", 600},
        {write_tiff, 200, "int image_ppi 600\n", 200},
        {write_pnm, 0, "int image_dpi 0\n", 0},
    };
    for (const auto &[write, dpi, info, expected] : cases) {
        // The name stays "1.tif" for every format, because the information file is found by the
        // page's name.
        write(job.capture + "/images/1.tif", {.dpi = dpi});
        write_file(job.capture + "/info/1.tif", info);
        tool_result result = job.run({});
        ASSERT_EQ(result.status, 0) << result.output;
        EXPECT_EQ(read_tiff(job.output).at(0).dpi, expected) << info;
    }
}

TEST(foltif_job, selects_images_of_an_input) {
    temp_dir dir;
    // Makes one file with three images. The first width creates it and the other two are appended.
    for (int width : {20, 30, 40})
        write_tiff(dir / ",1", {.width = width, .append = width > 20});
    // Returns the widths of the output's pages, which name the chosen images. The command runs
    // inside the folder, since the inputs must begin with the separator itself and not with a
    // path. The extra "sh" fills $0, so that "$@" starts with foltif.
    auto widths = [&](std::vector<std::string> command) {
        command.insert(command.begin(), {"/bin/sh", "-c", "cd " + dir.path() + " && exec \"$@\"", "sh",
                                         KTL_BIN_DIR "/foltif"});
        command.push_back("out.tif");
        std::string widths;
        tool_result result = run_tool(command);
        EXPECT_EQ(result.status, 0) << result.output;
        for (const tiff_page &page : read_tiff(dir / "out.tif"))
            widths += std::to_string(page.width) + " ";
        return widths;
    };
    // The same file is named in two ways. Behind "./" the comma selects nothing and the first
    // image is taken. As ",1" it gives the first image and then number 1, counted from 0: widths
    // 20 and 30.
    EXPECT_EQ(widths({"./,1"}), "20 ");
    EXPECT_EQ(widths({",1"}), "20 30 ");
    std::filesystem::copy_file(dir / ",1", dir / "+1+");
    // With + as the separator, the one at the end has no number behind it and stands for the
    // remaining images, so 40 follows.
    EXPECT_EQ(widths({"-,=+", "+1+"}), "20 30 40 ");
    std::filesystem::copy_file(dir / ",1", dir / ",9");
    // There is no image 9. The first is still taken, and the status stays 0.
    EXPECT_EQ(widths({",9"}), "20 ");
}

TEST(foltif_job, names_the_inputs_of_which_it_took_one_page) {
    job job;
    const std::string images = job.capture + "/images/";
    for (const char *name : {"2.tif", "3.tif"})
        for (int width : {300, 290})
            write_tiff(images + name, {.width = width, .append = width == 290});
    // The second image has a tenth of the width. Leaving out such a small one deserves no warning,
    // unlike the 290 beside 300 above.
    for (int width : {300, 30}) // with a thumbnail
        write_tiff(images + "4.tif", {.width = width, .append = width == 30});
    const tool_result result = job.run({}, {"1.tif", "2.tif", "3.tif", "4.tif"});
    EXPECT_EQ(result.status, 0) << result.output;
    // One line names both files in the order of the inputs. "1.tif" with its single image and
    // "4.tif" are not in it.
    EXPECT_TRUE(result.says("foltif: WARNING: only one page was taken of >" + images + "2.tif< >" + images
                            + "3.tif<\n"))
        << result.output;
    EXPECT_FALSE(job.run({}, {"1.tif", "4.tif"}).says("WARNING"));
}

// Every failure has its status, leaves the output as it was, and touches no page.
TEST(foltif_job, fails_without_damage) {
    job job;
    std::string images = job.capture + "/images/";
    write_jpeg(images + "whole.jpg", job.page);
    write_png(images + "whole.png", job.page);
    write_pnm(images + "whole.ppm", job.page);
    write_bmp(images + "whole.bmp", job.page);
    write_bmp(images + "rle.bmp", {.width = 300, .height = 200, .bits = 8, .rle = true});
    // Keeps the first two thirds of the bytes, so the file still begins like its format but its
    // data ends too early.
    auto cut = [&](const char *name) {
        std::string bytes = read_file(images + name);
        write_file(images + "cut-" + name, bytes.substr(0, bytes.size() * 2 / 3));
    };
    for (const char *name : {"1.tif", "whole.jpg", "whole.png", "whole.ppm", "whole.bmp", "rle.bmp"})
        cut(name);
    write_png(images + "alpha.png", {.alpha = true});
    write_pnm(images + "text.ppm", {.plain = true});
    // One pixel whose samples take two bytes because of the large maximum.
    write_file(images + "max.pgm", "P5 1 1 65535\nab");
    write_file(images + "nothing", "");
    write_tiff(images + "deep.tif", {.bits = 48});
    write_tiff(images + "planes.tif", {.planar_separate = true});
    write_file(job / "bad.tag", "string {");
    // Any text will do: the output just has to be there so that a change to it is seen.
    write_file(job.output, "old book");

    // Status 1 is for options that cannot be understood, 3 for pages that cannot be read, and 11
    // for pages and settings that do not go together or a bad tag file. 2 stands for the output
    // given as a page and also for "max.pgm".
    struct {
        int status;
        std::vector<std::string> options;
        std::string page;
    } const cases[] = {
        {1, {"-Q"}, "1.tif"},
        {1, {"-c", "jpeg:best"}, "1.tif"},
        {1, {"-f", "up"}, "1.tif"},
        {1, {"-,", "+"}, "1.tif"},
        {1, {"-o", "5"}, "1.tif"},
        {2, {}, "../../book.tif"}, // the output itself
        {3, {}, "missing.tif"},
        {3, {}, "nothing"},
        {3, {}, "cut-1.tif"},
        {3, {}, "cut-whole.jpg"},
        {3, {}, "cut-whole.png"},
        {3, {}, "cut-whole.ppm"},
        {3, {}, "cut-whole.bmp"},
        {3, {}, "cut-rle.bmp"},
        {3, {}, "alpha.png"},
        {3, {}, "text.ppm"},
        {2, {}, "max.pgm"},
        {11, {"-p", "separate"}, "deep.tif"},
        {11, {"-p", "separate"}, "whole.jpg"},
        {11, {"-c", "jpeg"}, "planes.tif"},
        {11, {"-c", "g4"}, "1.tif"},
        {11, {"-I", job / "bad.tag"}, "1.tif"},
        {11, {"-c", "jbig", "-r", "-1"}, "1.tif"},
    };
    for (const auto &test : cases) {
        // From `images` two folders up this is the output. It has to be a readable page here,
        // otherwise the run could fail for its content and not for being the output.
        if (test.page == "../../book.tif")
            std::filesystem::copy_file(images + "1.tif", job.output,
                                       std::filesystem::copy_options::overwrite_existing);
        std::string before = read_file(job.output);
        // Empty for a page that does not exist, and then the comparison at the end of the loop is
        // skipped.
        std::string page = file_exists(images + test.page) ? read_file(images + test.page) : "";
        // A good page goes first, so a bad one is met when the new book has already been started.
        tool_result result = job.run(test.options, {"1.tif", test.page});
        EXPECT_EQ(result.status, test.status) << test.page << "\n" << result.output;
        EXPECT_TRUE(read_file(job.output) == before) << test.page;
        EXPECT_TRUE(page.empty() || read_file(images + test.page) == page) << test.page;
    }
    // What is no file cannot be replaced by one: think of /dev/null.
    std::string pipe = job.capture + "/pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // Opening a pipe for writing waits for a reader, and there is none. The refusal has to come
    // before that, or the test would hang here.
    EXPECT_EQ(run_tool({"foltif", images + "1.tif", pipe}).status, 2);
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
    // Nothing is left beside the output.
    int files = 0;
    // Looks at the top folder alone, so the pipe inside `capture` is not counted.
    for ([[maybe_unused]] const auto &entry : std::filesystem::directory_iterator(job.path()))
        files++;
    EXPECT_EQ(files, 4); // two folders, the tag file and the output
}

TEST(foltif_job, reports_a_full_disk) {
    job job;
    write_jpeg(job.capture + "/images/1.jpg", job.page);
    std::vector<std::string> command = {"foltif", "-D", job.capture, "1.tif", "1.tif", job.output};
    // The pixels of one page take 300 * 200 * 3 = 180,000 bytes, and the command asks for that
    // page twice.
    tool_result result = run_tool_on_full_disk(200, command);
    EXPECT_EQ(result.status, 11) << result.output;
    EXPECT_TRUE(result.says("foltif: Error return -11 check image size"));
    // The part that was written must not stay behind looking like a book.
    EXPECT_FALSE(file_exists(job.output));
    // No room for the page's conversion either.
    EXPECT_EQ(run_tool_on_full_disk(4, {"foltif", "-D", job.capture, "1.jpg", job.output}).status, 3);
    EXPECT_FALSE(file_exists(job.output));
}

TEST(foltif_job, appends_to_a_book) {
    job job;
    // There is no book yet, and -a must not fail for that.
    ASSERT_EQ(job.run({"-a"}).status, 0); // makes a new one
    ASSERT_EQ(job.run({"-a"}, {"1.tif", "1.tif"}).status, 0);
    // One page from the first run and two from the second.
    EXPECT_EQ(read_tiff(job.output).size(), 3);
    std::string before = read_file(job.output);
    // A failed run must leave the three pages as they are, byte for byte.
    EXPECT_EQ(job.run({"-a"}, {"missing.tif"}).status, 3);
    EXPECT_TRUE(read_file(job.output) == before);
}

// call_main runs foltif inside the test's own process, so options kept in static variables would
// be carried from one call to the next.
TEST(foltif_job, starts_clean_in_one_process) {
    job job;
    std::string page = job.capture + "/images/1.tif";
    // The bad -Q stands behind the other options, so these have been read when the call fails.
    EXPECT_EQ(ktl::call_main(main_foltif, {"foltif", "-t", "-w", "32", "-c", "lzw", "-X", page, "-Q", page}),
              1);
    // Tiles are asked for again but without a width, then neither tiles nor a coding. What the
    // call before has set must not show.
    EXPECT_EQ(ktl::call_main(main_foltif, {"foltif", "-t", "-c", "lzw", page, job.output}), 0);
    EXPECT_TRUE(read_tiff(job.output).at(0).tiled);
    EXPECT_EQ(ktl::call_main(main_foltif, {"foltif", page, job.output}), 0);
    tiff_page plain = read_tiff(job.output).at(0);
    EXPECT_FALSE(plain.tiled);
    EXPECT_EQ(plain.compression, COMPRESSION_NONE);
}

// Pages are converted through files that have the same names in every run.
TEST(foltif_job, runs_side_by_side) {
    job job;
    // Ten conversions in each of eight runs give them many chances to meet.
    constexpr int runs = 8, pages = 10;
    std::vector<std::jthread> threads;
    for (int i = 0; i < runs; i++) {
        std::string name = std::to_string(i);
        // Each run has its own width, 20 to 27, so a page taken from another run shows in the
        // output.
        write_pnm(job.capture + "/images/" + name, {.width = 20 + i});
        std::vector<std::string> command = {"foltif", "-D", job.capture};
        command.insert(command.end(), pages, name);
        command.push_back(job / name);
        // The command is captured by value, because the variable ends with this turn of the loop
        // while the thread still needs it.
        threads.emplace_back([command] { EXPECT_EQ(run_tool(command).status, 0); });
    }
    threads.clear(); // waits for them
    for (int i = 0; i < runs; i++)
        for (const tiff_page &page : read_tiff(job / std::to_string(i)))
            EXPECT_EQ(page.width, 20 + i);
}

// A stand-in for the program that takes images out of PDF files: its output is the "PDF" behind the first
// line.
TEST(foltif_job, takes_the_image_out_of_a_pdf_page) {
    job job;
    // The fifth word is the PDF's path. With BROKEN in the file the image still comes out whole
    // but the status is 1, so foltif has to look at the status as well.
    write_file(job / "ktl-pdfimages", "#!/bin/sh\ntail -n +2 \"$5\" && ! grep -q BROKEN \"$5\"\n");
    std::filesystem::permissions(job / "ktl-pdfimages", std::filesystem::perms::all);
    std::string old_path = std::getenv("PATH");
    ::setenv("PATH", (job.path() + ":" + old_path).c_str(), 1);

    sample_image grey{.width = 24, .height = 20, .bits = 8};
    write_jpeg(job / "page.jpg", grey);
    write_pnm(job / "page.pgm", grey);
    // The last 24 * 20 = 480 bytes of the PGM are its samples, one byte for each pixel, without
    // the header.
    std::string pnm = read_file(job / "page.pgm"), samples = pnm.substr(pnm.size() - 24 * 20);
    std::string pdf = job.capture + "/images/1.pdf";

    // In the line before the data, 24 and 20 are the size, and the last number tells a JPEG (1)
    // from bare samples (0).
    write_file(pdf, "%PDF\n6 5 1.0 24 20 0 1\n" + read_file(job / "page.jpg"));
    tool_result result = job.run({}, {"1.pdf"});
    EXPECT_EQ(result.status, 0) << result.output;
    // The JPEG is compared with the image from before its coding and needs some tolerance. The
    // bare samples below must match exactly.
    EXPECT_TRUE(shows(read_tiff(job.output).at(0), grey, 40));

    write_file(pdf, "%PDF\n6 5 1.0 24 20 0 0\n" + samples);
    result = job.run({}, {"1.pdf"});
    EXPECT_EQ(result.status, 0) << result.output;
    EXPECT_TRUE(shows(read_tiff(job.output).at(0), grey));

    // Leaves 450 of the 480 bytes.
    write_file(pdf, "%PDF\n6 5 1.0 24 20 0 0\n" + samples.substr(30));
    EXPECT_EQ(job.run({}, {"1.pdf"}).status, 3); // fewer samples than pixels
    // The samples are complete here. The failed command alone must make the page unreadable.
    write_file(pdf, "%PDF BROKEN\n6 5 1.0 24 20 0 0\n" + samples);
    EXPECT_EQ(job.run({}, {"1.pdf"}).status, 3);
    // The line stops after the size, so nothing tells how the data is coded.
    write_file(pdf, "%PDF\n6 5 1.0 24 20\n");
    EXPECT_EQ(job.run({}, {"1.pdf"}).status, 3);
    ::setenv("PATH", old_path.c_str(), 1);
}

} // namespace
