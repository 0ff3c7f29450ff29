// The whole way: a template, its generated script, the command lines, and the files that they make.

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/process/argv.h"
#include "base/text/lex_text.h"
#include "test-env/environment.h"
#include "test-job/sample_job.h"
#include "test-support/run_tool.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <sstream>
#include <tiffio.h>

namespace {

using namespace ktl::test;
using texts = std::vector<std::string>;

// A shell would run the touch in this text, a printf format would take the % for a directive, and
// XML must escape the &. A file named X is the sign that something ran it.
const std::string awkward = "L'été & $(touch X) 50%";
const texts all_formats = {"image", "preview", "tif",       "foltif",
                           "pdf",   "folpdf",  "tesseract", "tesseract_mpage"};

// A page of 4 x 2 inches with words on it.
constexpr char page_source[] = R"(%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 288 144]/Contents 4 0 R
/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>> endobj
4 0 obj <</Length 50>> stream
BT /F 18 Tf 30 70 Td (Summer in the library) Tj ET
endstream endobj
trailer <</Root 1 0 R>>
)";

// The order of the members matters: job takes its root from env.home, so env has to be built
// first.
struct OutputFiles : testing::Test {
    environment env;
    sample_job job{env.home / "Bücher", "book"};

    // "jpg" or "pgm"
    void scan(int pages, const std::string &ext = "jpg") {
        write_file(env.home / "page.pdf", page_source);
        // The page of 4 x 2 inches becomes 1200 x 600 pixels at 300 dpi. With -singlefile no page
        // number is added to the name, so the result is page.jpg or page.pgm, and that one image
        // then serves as every page.
        run_tool({"/usr/bin/pdftoppm", "-r", "300", "-singlefile", ext == "jpg" ? "-jpeg" : "-gray",
                  env.home / "page.pdf", env.home / "page"});
        job.add_pages(pages, env.home / ("page." + ext), ext);
    }

    // Runs every call as finalize does: its folder is made, no shell reads it, and it must leave its file.
    void finalize() {
        std::string commands = job.write_commands().commands;
        std::unique_ptr<tvk_lex_t> lex = tvk_lex_new(nullptr, LEX_ESCAPES | LEX_SKIP_LF);
        tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(commands));
        // After the word "call" come two strings, first the file to make and then the command
        // line; other tokens are passed over. The calls run in the order written, so those that
        // join pages come after those that make them.
        while (tvk_next_token(*lex).id != LEX_EOF) {
            if (tvk_current_token(*lex).lexeme != "call")
                continue;
            std::string made = tvk_lex_read_until_token(*lex, LEX_STRING).lexeme;
            texts args = gen_argv(lex_get_str(*lex).value());
            // Because of -C the command starts in env.home, so a stray relative file such as X
            // lands where the tests look for it. KTL_BIN_DIR comes first in PATH, ahead of
            // programs of the same name in the system's folders.
            args.insert(args.begin(),
                        {"/usr/bin/env", "-C", env.home.path(), "PATH=" KTL_BIN_DIR ":/usr/bin:/bin",
                         "LC_ALL=C.UTF-8", "OMP_THREAD_LIMIT=1"});
            // A failed ASSERT leaves this method but not the test that called it, so callers wrap
            // finalize in ASSERT_NO_FATAL_FAILURE.
            ASSERT_EQ(cre_dir(nullptr, tvk_split_path(made)), 0);
            tool_result result = run_tool(args);
            ASSERT_TRUE(result.status == 0 && file_exists(made)) << made << "\n" << result.output;
        }
    }

    std::set<std::string> made_files() const {
        std::set<std::string> files;
        // Names are cut to what follows the finalize path and its slash: with out = "/h/out",
        // "/h/out/book/a.jpg" becomes "book/a.jpg". Leftover temporary files would be listed too,
        // and the iterator throws if the folder does not exist.
        for (const auto &entry : std::filesystem::recursive_directory_iterator(job.out))
            if (entry.is_regular_file())
                files.insert(entry.path().string().substr(job.out.size() + 1));
        return files;
    }

    void expect_pdf(const std::string &name, int pages, const std::string &says) const {
        std::string path = job.out + "/" + name;
        SCOPED_TRACE(path);
        EXPECT_EQ(run_tool({"/usr/bin/qpdf", "--check", path}).status, 0);
        tool_result info = run_tool({"/usr/bin/pdfinfo", path});
        // The space before the number and the line break after it pin the whole count, so 2 pages
        // do not match 12.
        EXPECT_TRUE(info.says(ktl::format(" %d\nEncrypted", pages))) << info.output;
        // This holds if the resolution came through: 1200 x 600 pixels at 300 dpi are 288 x 144
        // points, while at 72 dpi they would be 1200 x 600 points.
        EXPECT_TRUE(info.says(" 288 x 144 pts")) << info.output;
        // The XMP metadata and the words on the pages are searched as one text, so `says` may be
        // in either. An empty `says` matches anything.
        std::string text = run_tool({"/usr/bin/pdfinfo", "-meta", path}).output
                           + run_tool({"/usr/bin/pdftotext", path, "-"}).output;
        EXPECT_NE(text.find(says), text.npos) << text;
    }

    void expect_tiff(const std::string &name, unsigned pages, const std::string &document_name) const {
        std::unique_ptr<TIFF, void (*)(TIFF *)> tiff(TIFFOpen((job.out + "/" + name).c_str(), "r"),
                                                     TIFFClose);
        ASSERT_TRUE(tiff) << name;
        // The tag stays empty if the file has none. Otherwise it points into memory of the open
        // TIFF, so it must be compared before the handle closes.
        const char *tag = "";
        TIFFGetField(tiff.get(), TIFFTAG_DOCUMENTNAME, &tag);
        EXPECT_EQ(tag, document_name);
        EXPECT_EQ(TIFFNumberOfDirectories(tiff.get()), pages);
    }
};

struct format_case {
    const char *prefix;
    const char *name; // below the job's folder; "%04d" is the page
};

struct OneFormat : OutputFiles, testing::WithParamInterface<format_case> {
    // A name with a % stands for one file per page, counted from 1; any other stands for one file
    // with all pages. For 2 pages "book-%04d.tif" gives book/book-0001.tif and book/book-0002.tif.
    texts names(int pages) const {
        texts names;
        for (int page = 1; page <= (std::strchr(GetParam().name, '%') ? pages : 1); page++)
            names.push_back("book/" + ktl::format(GetParam().name, page));
        return names;
    }
};

TEST_P(OneFormat, NamesTwentyPages) {
    job.use_formats({GetParam().prefix});
    // Without an image the pages have nothing to convert, which is enough here as no command is
    // run. The vectors are compared in order, so the files must also be listed page by page.
    job.add_pages(20);
    EXPECT_EQ(job.write_commands().files, names(20));
}

TEST_P(OneFormat, MakesItsFilesAndNoOthers) {
    job.use_formats({GetParam().prefix});
    scan(2);
    ASSERT_NO_FATAL_FAILURE(finalize());
    texts expected = names(2);
    EXPECT_EQ(made_files(), std::set(expected.begin(), expected.end()));
    // Two pages were scanned, so a single expected name means a file that holds both; otherwise
    // each file has one page.
    if (expected[0].ends_with(".pdf")) // also the single pages, for which the template chooses no metadata
        expect_pdf(expected[0], expected.size() == 1 ? 2 : 1, "");
}

INSTANTIATE_TEST_SUITE_P(
    Builtin, OneFormat,
    testing::Values(format_case{"image", "book-%04d.jpg"}, format_case{"preview", "preview/book-%04d.jpg"},
                    format_case{"tif", "book-%04d.tif"}, format_case{"foltif", "book-multi-page.tif"},
                    format_case{"pdf", "book-%04d.pdf"}, format_case{"folpdf", "book-multi-page.pdf"},
                    format_case{"tesseract", "book-%04d-ocr.pdf"},
                    format_case{"tesseract_mpage", "book-multi-page-ocr.pdf"}),
    [](const auto &info) { return info.param.prefix; });

TEST_F(OutputFiles, AllFormatsTogetherWithAnAwkwardTitle) {
    constexpr int pages = 2;
    job.set_value("job_name", awkward);
    job.set_value("title", awkward + " \"<2>\"");
    // This must come before use_formats, which rebuilds the script from the definition; a later
    // change would not reach the commands.
    for (image_files_info_t &format : job.definition.formats)
        if (format.prefix == "pdf")
            format.meta_data.chosen = "xmp_meta_data";
    job.use_formats(all_formats);
    scan(pages);
    ASSERT_NO_FATAL_FAILURE(finalize());

    texts listed = job.write_commands().files;
    // Five formats make a file per page and three make one for the whole job: 5 * 2 + 3 = 13.
    EXPECT_EQ(listed.size(), 5u * pages + 3);
    EXPECT_EQ(made_files(), std::set(listed.begin(), listed.end()));
    EXPECT_FALSE(file_exists(env.home / "X"));

    // The job name serves as both folder and file name. The title is written here as XMP holds it,
    // with XML escapes, whereas the TIFF tag and the output of pdfinfo carry it raw.
    std::string stem = awkward + "/" + awkward,
                title = "L&apos;été &amp; $(touch X) 50% &quot;&lt;2&gt;&quot;";
    expect_tiff(stem + "-0002.tif", 1, awkward + " \"<2>\"");
    expect_tiff(stem + "-multi-page.tif", pages, awkward + " \"<2>\"");
    expect_pdf(stem + "-0002.pdf", 1, title);
    expect_pdf(stem + "-multi-page.pdf", pages, title);
    expect_pdf(stem + "-0002-ocr.pdf", 1, "Summer in the library");
    expect_pdf(stem + "-multi-page-ocr.pdf", pages, "Summer in the library");
    for (const char *searchable : {"-0002-ocr.pdf", "-multi-page-ocr.pdf"}) {
        tool_result info = run_tool({"/usr/bin/pdfinfo", job.out + "/" + stem + searchable});
        EXPECT_TRUE(info.says(" " + awkward + " \"<2>\"\n")) << info.output;
    }
}

TEST_F(OutputFiles, LineBreakInTheTitleAddsNoCommandAndNoSetting) {
    // Were the line breaks kept, "touch X" could become a command of its own and "debug_file X" a
    // setting of tesseract, and either would leave a file X.
    job.set_value("title", "Tides\nEND\ntouch X\ndebug_file X\n");
    job.use_formats({"tesseract", "tesseract_mpage"});
    scan(1);
    ASSERT_NO_FATAL_FAILURE(finalize());
    EXPECT_FALSE(file_exists(env.home / "X"));
}

TEST_F(OutputFiles, ScanThatDoesNotTellItsResolutionKeepsItsSizeInTheSearchablePdf) {
    job.use_formats({"tesseract"});
    // A PGM header has no field for the resolution, so the 300 dpi must reach the PDF by another
    // way for the page to measure 288 x 144 points.
    scan(1, "pgm");
    ASSERT_NO_FATAL_FAILURE(finalize());
    expect_pdf("book/book-0001-ocr.pdf", 1, "Summer in the library");
}

TEST_F(OutputFiles, BookAsShippedGivesImagesAndOnePdfWithTitleAndAuthor) {
    job.set_value("title", "Tides");
    job.set_value("author", "A. Müller");
    scan(3);
    ASSERT_NO_FATAL_FAILURE(finalize());
    EXPECT_EQ(made_files(), (std::set<std::string>{"book/book-0001.jpg", "book/book-0002.jpg",
                                                   "book/book-0003.jpg", "book/book-multi-page.pdf"}));
    // The brackets belong to the XML tags around the value, so the title must be the whole content
    // of its element.
    expect_pdf("book/book-multi-page.pdf", 3, ">Tides<");
    expect_pdf("book/book-multi-page.pdf", 3, ">A. Müller<");

    // Stamping a much longer title into the finished PDF must leave it valid, with its three pages
    // and their size.
    const std::string longest(500, 'x');
    const tool_result stamped =
        run_tool({"xmp-stamp", "-pdf-file", job.out + "/book/book-multi-page.pdf", "-title", longest});
    EXPECT_EQ(stamped.status, 0) << stamped.output;
    expect_pdf("book/book-multi-page.pdf", 3, ">" + longest + "<");
}

TEST_F(OutputFiles, DefaultAsShippedClaimsNothingAboutTheBook) {
    job = sample_job(env.home.path(), "default");
    for (image_files_info_t &format : job.definition.formats)
        if (format.prefix == "pdf")
            format.meta_data.chosen = "xmp_meta_data";
    job.use_formats({"pdf", "folpdf", "tesseract", "tesseract_mpage"});
    scan(1);
    ASSERT_NO_FATAL_FAILURE(finalize());
    // One page in four formats gives four files. Without this check the loop below would pass on
    // an empty folder.
    ASSERT_EQ(made_files().size(), 4u);
    // A PDF can describe itself in its info dictionary, which plain pdfinfo prints, and in its XMP
    // packet, which needs -meta, so both are searched.
    for (const std::string &name : made_files())
        for (texts command : {texts{"/usr/bin/pdfinfo"}, {"/usr/bin/pdfinfo", "-meta"}}) {
            command.push_back(job.out + "/" + name);
            const std::string about = run_tool(command).output;
            for (const char *claim : {"Skarvel", "Scanned Image", "copyright", "SKV"})
                EXPECT_EQ(about.find(claim), about.npos) << name << "\n" << about;
        }
}

TEST_F(OutputFiles, DefaultAsShippedGivesTheScansUnchanged) {
    job = sample_job(env.home.path(), "default");
    scan(2);
    ASSERT_NO_FATAL_FAILURE(finalize());
    EXPECT_EQ(made_files(), (std::set<std::string>{"scan/scan-0001.jpg", "scan/scan-0002.jpg"}));
    // Both sides come from the same page.jpg, so equal bytes show that the scan was not encoded
    // again.
    EXPECT_TRUE(read_file(job.out + "/scan/scan-0002.jpg") == read_file(env.home / "page.jpg"));
}

TEST_F(OutputFiles, TheExampleAmongTheGlobalFormatsWorks) {
    std::string example, text = read_file(KTL_ENV->path_scripte + "/global-image-formats");
    std::istringstream lines(text);
    // Lines with three spaces after the slashes are taken as the example, and prose with a single
    // space is left out. Dropping the two slashes turns them into live settings.
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("//   "))
            example += line.substr(2) + "\n";
    write_file(KTL_ENV->path_image_formats + "/small.image-format",
               "group ImageFormats {\n" + example + "}\n");
    // The definition is read again now that the new format file exists; use_formats would silently
    // switch nothing on for a prefix that it does not find.
    job.definition = job_definition_read(job.dir).value();
    job.use_formats({"small"});
    scan(1);
    ASSERT_NO_FATAL_FAILURE(finalize());
    EXPECT_EQ(made_files(), std::set<std::string>{"book/small/book-0001.jpg"});
}

} // namespace
