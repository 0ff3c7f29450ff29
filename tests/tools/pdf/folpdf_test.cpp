// What folpdf does around the pages: its command line, metadata, recompression, signing and failures.
#include "folpdf_job.h"

#include <cstdlib>
#include <thread>

using namespace ktl::test;

namespace {

// What poppler's pdfinfo tells about a document.
std::string pdf_info(const std::string &path, const char *option = "-enc") {
    // Only "-meta" is handed on, and it goes before the path. With the default value pdfinfo gets
    // the path alone and prints its usual listing.
    std::vector<std::string> args = {"/usr/bin/pdfinfo", path};
    if (option == std::string_view("-meta"))
        args.insert(args.begin() + 1, option);
    return run_tool(args).output;
}

// A program in a folder of its own that the search path names first.
struct stand_in : temp_dir {
    // The old search path is copied before the body changes the variable, for the destructor to
    // put back. PATH must be set, as a std::string cannot be made from a null pointer. The
    // variable belongs to the whole process, so every program started while this object lives sees
    // the changed path.
    stand_in(const std::string &name, const std::string &script) : old_path(std::getenv("PATH")) {
        write_file(*this / name, "#!/bin/sh\n" + script);
        // The script can be run by name only with its execute bit, which can be set only once the
        // file is there.
        std::filesystem::permissions(*this / name, std::filesystem::perms::owner_all);
        ::setenv("PATH", (path() + ":" + old_path).c_str(), 1);
    }
    ~stand_in() { ::setenv("PATH", old_path.c_str(), 1); }
    // A copy, as setenv may change the text that getenv pointed to.
    std::string old_path;
};

TEST(folpdf, follows_the_folders_of_a_job) {
    folpdf_job job;
    sample_image recovered{.width = 50, .height = 50};
    std::string first = job.add("1", write_jpeg), second = job.add("2", write_png);
    // A file of the same name in tmp/recover is to take the place of the job's page. It has a size
    // of its own, 50 x 50, so that drawing page 2 tells which of the two was used.
    write_png(job / "tmp/recover/2", recovered);
    tool_result result = job.run({"-total", "2", "-status-file", job / "status", first, second});
    ASSERT_EQ(result.status, 0) << result.output;
    auto pages = draw_pdf(job.output);
    ASSERT_EQ(pages.size(), 2);
    EXPECT_TRUE(shows(pages[1], recovered));
    // The file gathers one line a page, with positions from 0, so two pages end at pos=1.
    EXPECT_EQ(read_file(job / "status"), "pos=0 total=2\npos=1 total=2\n");
    EXPECT_TRUE(result.says("infos:           >info<\n")) << result.output; // abbreviated as "-info"

    // Without -total no status file may appear, though its name is given, and the run still
    // succeeds.
    result = job.run({"-status-file", job / "none", first});
    EXPECT_EQ(result.status, 0);
    EXPECT_FALSE(file_exists(job / "none"));
}

// Each command line must end with status 1, the expected text and the usage. That holds for -help
// too, although the third line also names an output and a page.
TEST(folpdf, explains_itself) {
    temp_dir dir;
    struct {
        std::vector<std::string> args;
        const char *says;
    } const cases[] = {
        {{"folpdf"}, "folpdf: No input files given. Exiting now.\n"},
        {{"folpdf", "page"}, "folpdf: No output file given. Exiting now\n"},
        {{"folpdf", "-help", "-outfile", dir / "x", "page"},
         "-title string        -  Title (default>Scanned Image<)\n"},
    };
    for (const auto &[args, says] : cases) {
        tool_result result = run_tool(args);
        EXPECT_EQ(result.status, 1);
        EXPECT_TRUE(result.says(says)) << result.output;
        EXPECT_TRUE(result.says("\nfolpdf: usage\n"));
    }
}

TEST(folpdf, writes_to_standard_output) {
    folpdf_job job;
    std::string page = job.add("1", write_jpeg), pdf;
    // The two streams are told apart here, as messages on the error stream must not get into the
    // PDF. The bytes may come in pieces, so they are joined before anything is checked.
    ktl::run_child({KTL_BIN_DIR "/folpdf", "-outfile", "-", job / "images/1"},
                   [&](std::string_view bytes, ktl::child_stream from) {
                       if (from == ktl::child_stream::output)
                           pdf += bytes;
                   });
    write_file(job / "copy.pdf", pdf);
    EXPECT_TRUE(is_valid_pdf(job / "copy.pdf"));
    EXPECT_EQ(draw_pdf(job / "copy.pdf").size(), 1);
}

TEST(folpdf, reads_a_pdf_page_whatever_the_search_path_holds) {
    folpdf_job job;
    job.add("1", write_jpeg);
    const std::string pdf = job / "page.pdf", path = "PATH=" + job.path() + ":/usr/bin:/bin";
    ASSERT_EQ(run_tool({"folpdf", "-outfile", pdf, job / "images/1"}).status, 0);
    write_file(job / "ktl-pdfimages", ""); // is not allowed to run, like all in a folder that is closed
    // env sets the path for this one child and leaves that of the test alone. folpdf is named by
    // its full path, so finding it does not depend on the path under test.
    const tool_result result =
        run_tool({"/usr/bin/env", path, KTL_BIN_DIR "/folpdf", "-outfile", job / "copy.pdf", pdf});
    EXPECT_EQ(result.status, 0) << result.output;
    EXPECT_EQ(draw_pdf(job / "copy.pdf").size(), 1);
}

// A side in points is its pixels times 72 over the resolution: 600 pixels at 600 dpi give 72
// points, at 200 dpi 216. Where a page tells no usable resolution, 300 is taken, so 600 x 300
// pixels become 144 x 72.
TEST(folpdf, takes_page_sizes_from_the_resolution) {
    folpdf_job job;
    job.add("jpeg", write_jpeg, {.width = 600, .height = 300, .dpi = 600});
    job.add("jpeg without", write_jpeg, {.width = 600, .height = 300, .jfif = false});
    job.add("tiff", write_tiff, {.width = 600, .height = 300, .dpi = 200});
    job.add("tiff without", write_tiff, {.width = 600, .height = 300, .dpi = 0});
    // A stated 1 dpi counts as unknown; taken at its word, the page would be 43200 points wide.
    job.add("tiff unknown", write_tiff, {.width = 600, .height = 300, .dpi = 1});
    job.add("ppm", write_pnm, {.width = 600, .height = 300});
    job.add_info("ppm", 600, 300, 65536 + 100); // 16 bits are used
    job.add("ppm 0", write_pnm, {.width = 600, .height = 300});
    // Here the low 16 bits are 0, which counts as no resolution and leads to 300.
    job.add_info("ppm 0", 600, 300, 65536);
    job.add("old", write_pnm, {.width = 600, .height = 300});
    write_file(job / "info/old",
               "string settings \"mode:color+dpi:600+x:1\"\nint image_width 600\nint image_height 300\n");
    for (auto write : {write_pnm, write_bmp}) { // whose scanner tells its resolution only
        std::string name = write == write_pnm ? "pnm scan" : "bmp scan";
        job.add(name, write, {.width = 600, .height = 300, .dpi = 0});
        // image_ppi is 0 and may not hide image_dpi, which gives the 72 points expected below.
        write_file(job / "info/" + name, "version=2\nint image_ppi 0\nint image_dpi 600\n");
    }
    // 100 dots are 13 bytes, of 16 in the file.
    job.add("bmp", write_bmp, {.width = 100, .height = 100, .bits = 1});
    // The bmp case must stay last: the check after the loop lists the images of job.output, which
    // by then holds the document of the last case.
    struct {
        const char *name, *size;
    } const cases[] = {
        {"jpeg", "72 x 36 pts"},          {"jpeg without", "144 x 72 pts"}, {"tiff", "216 x 108 pts"},
        {"tiff without", "144 x 72 pts"}, {"tiff unknown", "144 x 72 pts"}, {"ppm", "432 x 216 pts"},
        {"ppm 0", "144 x 72 pts"},        {"old", "72 x 36 pts"},           {"pnm scan", "72 x 36 pts"},
        {"bmp scan", "72 x 36 pts"},      {"bmp", "24 x 24 pts"},
    };
    for (const auto &[name, size] : cases) {
        tool_result result = job.run({name});
        ASSERT_EQ(result.status, 0) << result.output;
        EXPECT_NE(pdf_info(job.output).find(size), std::string::npos) << name << "\n" << pdf_info(job.output);
    }
    EXPECT_TRUE(run_tool({"/usr/bin/pdfimages", "-list", job.output}).says(" 100   100 "));

    // Compressed and resampled, a fax keeps its shape too.
    job.add("fax.bmp", write_bmp, {.width = 200, .height = 100, .bits = 8});
    job.add("fax.png", write_png, {.width = 200, .height = 100, .bits = 8});
    for (const char *name : {"fax.bmp", "fax.png"}) {
        // 200 dots at 200 dpi and 100 rows at 100 dpi are one inch each way, thus 72 x 72 points.
        // Using image_dpi for both sides would give 72 x 36.
        write_file(job / "info/" + name, "version=2\nint image_x_dpi 200\nint image_y_dpi 100\n"
                                         "int image_dpi 200\nint image_ppi 200\n"
                                         "int image_width 200\nint image_height 100\n");
        for (const std::vector<std::string> &options :
             {std::vector<std::string>{name}, {"-compr", "yes", name}, {"-resample", "100", name}}) {
            ASSERT_EQ(job.run(options).status, 0);
            EXPECT_NE(pdf_info(job.output).find("72 x 72 pts"), std::string::npos)
                << options[0] << name << pdf_info(job.output);
        }
    }

    // A PNM file has no field for a resolution, and with its info file gone the run must fail
    // instead of assuming one. A BMP page without that file is taken, as recompresses_pages shows.
    std::filesystem::remove(job / "info/ppm");
    EXPECT_EQ(job.run({"ppm"}).status, 1);
}

// ---- Metadata

TEST(folpdf, describes_the_document) {
    folpdf_job job;
    job.add("1", write_jpeg);
    // The values hold characters that are special in XML, in PDF strings or in a printf format, so
    // they must be escaped, or kept as plain text, on their way into both places.
    tool_result result =
        run_tool({"folpdf", "-hasxmp", "-haspdf", "-title", "Cats & (dogs) \\ 100%s", "-author",
                  "J\u00f6rg M\u00fcller", "-keywords", "a&b;c,d", "-outfile", job.output, job / "images/1"});
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_TRUE(is_valid_pdf(job.output));
    std::string info = pdf_info(job.output), packet = pdf_info(job.output, "-meta");
    for (const char *line :
         {"Title:           Cats & (dogs) \\ 100%s\n", "Author:          J\u00f6rg M\u00fcller\n",
          "Keywords:        a&b;c,d\n", "Subject:         SKV Scanner Output\n",
          "Producer:        libpel Image Output V1.01 (KTL)\n"})
        EXPECT_NE(info.find(line), std::string::npos) << info;
    // Keywords are split at ; and , but the semicolon that escaping brings into a&amp;b splits
    // nothing: "a&b;c,d" gives three items, not four.
    for (const char *line : {"<rdf:li xml:lang=\"x-default\">Cats &amp; (dogs) \\ 100%s</rdf:li>",
                             "<rdf:li>a&amp;b</rdf:li><rdf:li>c</rdf:li><rdf:li>d</rdf:li>",
                             "<xmpRights:WebStatement>http://www.example.com</xmpRights:WebStatement>"})
        EXPECT_NE(packet.find(line), std::string::npos) << packet;

    // An archive's validator compares the two, and takes no second author.
    result = run_tool({"folpdf", "-hasxmp", "-haspdf", "-author", "Doe, Jane; Roe", "-outfile", job.output,
                       job / "images/1"});
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_NE(pdf_info(job.output).find("Author:          Doe, Jane; Roe\n"), std::string::npos);
    packet = pdf_info(job.output, "-meta");
    // Unlike keywords, an author with a comma and a semicolon stays one item, so the packet holds
    // the same single string as the information entries.
    EXPECT_NE(packet.find("<rdf:Seq>\r\n<rdf:li>Doe, Jane; Roe</rdf:li>\r\n</rdf:Seq>"), std::string::npos)
        << packet;

    // A parameter file replaces what it could hold, and turns the packet on.
    write_file(job / "parameters", "version=1\ngroup \"FolpdfPar\" {\n  string title \"From a file\"\n}\n");
    // Neither -hasxmp nor -haspdf is given. The -author before -parameterfile is lost: the file
    // names no author, so the packet shows a default one.
    result = run_tool({"folpdf", "-author", "lost", "-parameterfile", job / "parameters", "-outfile",
                       job.output, job / "images/1"});
    ASSERT_EQ(result.status, 0) << result.output;
    packet = pdf_info(job.output, "-meta");
    EXPECT_NE(packet.find(">From a file<"), std::string::npos) << packet;
    EXPECT_NE(packet.find("<rdf:li>Skarvel Technology</rdf:li>"), std::string::npos) << packet;
    EXPECT_EQ(pdf_info(job.output).find("Title:"), std::string::npos);
}

TEST(folpdf, embeds_a_finished_packet) {
    folpdf_job job;
    job.add("1", write_jpeg);
    std::filesystem::create_directory(job / "tmp/info");
    write_file(job / "tmp/info/1.xmp", "<x:xmpmeta>as it is</x:xmpmeta>");
    tool_result result = job.run({"-xmp-file", "1.xmp", "1"});
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_NE(pdf_info(job.output, "-meta").find("<x:xmpmeta>as it is</x:xmpmeta>"), std::string::npos);
    EXPECT_EQ(job.run({"-xmp-file", "missing.xmp", "1"}).status, 0);
    EXPECT_TRUE(is_valid_pdf(job.output));
    EXPECT_NE(pdf_info(job.output).find("Metadata Stream: no"), std::string::npos);
    // A folder of that name exists but cannot be read as a file, whoever runs the test, whereas
    // taking away permissions would not stop root. This must fail the run, unlike a missing
    // packet.
    std::filesystem::create_directory(job / "tmp/info/unreadable.xmp");
    EXPECT_EQ(job.run({"-xmp-file", "unreadable.xmp", "1"}).status, 1);
}

TEST(folpdf, repeats_only_what_a_packet_says_plainly) {
    folpdf_job job;
    job.add("1", write_jpeg);
    std::filesystem::create_directory(job / "tmp/info");
    // The title's text is escaped twice. Reading the XML undoes it once, so &amp;lt; becomes &lt;
    // and not <. Its closing bracket is special in a PDF string, and the attribute is in single
    // quotes. Two creators do not make one plain author, so Author is left out.
    write_file(job / "tmp/info/1.xmp",
               "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'>a) &amp;lt; b</rdf:li></rdf:Alt></dc:title>"
               "<dc:creator><rdf:Seq><rdf:li>One</rdf:li><rdf:li>Two</rdf:li></rdf:Seq></dc:creator>");
    ASSERT_EQ(job.run({"-xmp-file", "1.xmp", "1"}).status, 0);
    EXPECT_NE(pdf_info(job.output).find(" a) &lt; b\n"), std::string::npos) << pdf_info(job.output);
    EXPECT_EQ(pdf_info(job.output).find("Author:"), std::string::npos);
}

// ---- Recompression

TEST(folpdf, recompresses_pages) {
    folpdf_job job;
    sample_image page{.width = 200, .height = 150};
    struct {
        const char *name;
        void (*write)(const std::string &, const sample_image &);
        sample_image image;
        bool has_info = true;
    } const cases[] = {
        {"png", write_png, page},
        {"ppm", write_pnm, page},
        {"tiff", write_tiff, page},
        {"grey tiff", write_tiff, {.width = 200, .height = 150, .bits = 8}},
        {"jpeg", write_jpeg, page},
        {"bmp", write_bmp, {.width = 200, .height = 150, .bits = 8, .palette = true}},
        {"bmp without info file", write_bmp, page, false},
        {"g4", write_tiff, {.width = 200, .height = 150, .bits = 1, .compression = 4}},
    };
    for (const auto &[name, write, image, has_info] : cases)
        for (const char *compr : {"yes", "no"}) {
            job.add(name, write, image);
            if (!has_info)
                std::filesystem::remove(job / "info/" + name);
            tool_result result = job.run({"-compr", compr, "-resample", "150", name});
            EXPECT_EQ(result.status, 0) << result.output;
            // A page is kept as it was when convert fails, and the status is still 0. So this
            // message and the pixel count below are needed to show that the conversion took place.
            EXPECT_TRUE(result.says("folpdf_compr_call_unix: spawning OK")) << result.output;
            EXPECT_TRUE(is_valid_pdf(job.output));
            // 200 x 150 pixels go from 300 to 150 dpi, which halves both sides. On paper the page
            // stays 200 * 72 / 300 = 48 by 150 * 72 / 300 = 36 points.
            EXPECT_TRUE(run_tool({"/usr/bin/pdfimages", "-list", job.output}).says(" 100    75 ")) << name;
            // As large as it was on the scanner.
            EXPECT_NE(pdf_info(job.output).find("48 x 36 pts"), std::string::npos) << name;
        }
}

TEST(folpdf, recompresses_the_page_that_is_named) {
    folpdf_job job;
    // A small page 0 lies ready to be picked by mistake, should the name %d be used as a format
    // with the number 0. The size tells the two apart.
    job.add("0", write_pnm, {.width = 20, .height = 20});
    job.add("%d", write_pnm, {.width = 200, .height = 150});
    for (const char *folder : {"temporary", "100%done"}) {
        tool_result result = job.run({"-compr", "yes", "-tmp-path", job / folder, "%d"});
        ASSERT_EQ(result.status, 0) << result.output;
        EXPECT_TRUE(
            run_tool({"/usr/bin/pdfimages", "-list", job.output}).says(" 200   150  rgb     3   8  jpeg"))
            << result.output;
    }
}

TEST(folpdf, runs_convert_with_these_arguments) {
    folpdf_job job;
    stand_in convert("convert", "exit 1\n");
    const std::string on_white = " -background white -alpha remove -alpha off";
    // In these rows one-bit and JPEG pages get no white background, and only PNG pages get a
    // -density before -resample. The last four rows expect no call at all; in the very last the
    // later -compr no overrides the yes before it.
    struct {
        void (*write)(const std::string &, const sample_image &);
        sample_image image;
        std::vector<std::string> options;
        std::string arguments; // between the image and the output; empty when it must not run
        std::string prefix;
    } const cases[] = {
        {write_png,
         {},
         {"-compr", "yes", "-resample", "200"},
         " -density 300 -resample 200" + on_white,
         "jpeg:"},
        {write_png, {}, {"-resample", "200"}, " -density 300 -resample 200" + on_white, ""},
        {write_png,
         {.bits = 8},
         {"-compr", "1"},
         on_white + " -compress zip -define tiff:predictor=1 -depth 8",
         "tiff:"},
        {write_pnm,
         {.bits = 1},
         {"-compr", "0"},
         " -compress zip -define tiff:predictor=1 -depth 1",
         "tiff:"},
        {write_tiff,
         {.bits = 1},
         {"-resample", "100"},
         " -resample 100 -compress zip -define tiff:predictor=1 -monochrome -depth 1",
         "tiff:"},
        {write_tiff, {}, {"-compr", "yes"}, on_white + " -compress jpeg", "jpeg:"},
        {write_jpeg, {}, {"-resample", "100"}, " -resample 100x100", "jpeg:"},
        {write_jpeg, {}, {"-compr", "yes"}, "", ""},
        {write_tiff, {.bits = 1, .compression = 32946}, {"-compr", "yes"}, "", ""},
        {write_pnm, {.bits = 8, .plain = true}, {"-compr", "yes"}, "", ""},
        {write_png, {}, {"-compr", "yes", "-compr", "no", "-resample", "orginal"}, "", ""},
    };
    for (const auto &test : cases) {
        std::vector<std::string> args = test.options;
        args.push_back(job.add("1", test.write, test.image));
        tool_result result = job.run(args);
        // The program fails; the page is there as it was.
        EXPECT_EQ(result.status, 0) << result.output;
        std::string command = "script >convert \"" + job / "images/1" + "\"" + test.arguments + " \""
                              + test.prefix + job / "temporary/compr.tmp" + "\"<\n";
        EXPECT_EQ(result.says(command), !test.arguments.empty()) << command << result.output;
        EXPECT_EQ(result.says("ERROR(144)"), !test.arguments.empty());
        // -resample has to be the last option of its row, since its value is taken from the place
        // before the page: in "-compr yes -resample 200 1" that is 200. The word orginal asks for
        // no resampling, so it brings no warning.
        const std::string dpi = std::ranges::count(args, "-resample") ? *(args.end() - 2) : "orginal";
        EXPECT_EQ(result.says("WARNING: not converted to " + dpi + " dpi: >" + job / "images/1" + "<\n"),
                  dpi != "orginal");
    }
    tool_result result =
        job.run({"-compr", "yes", "-image-magick", "no-such-program", job.add("1", write_png)});
    // A program that cannot be started is another case than one that fails: here the run itself
    // ends with 1.
    EXPECT_EQ(result.status, 1);
    EXPECT_TRUE(result.says("ERROR(143)")) << result.output;
}

// ---- Signing

// Stands for the Java runtime: tells its arguments, also to a file, and signs with one line more.
const char *const java = R"(printf "%s\\n" "$@" > "$0.args"
echo "signing with $*"
echo "signing with $*" >&2
while [ $# -gt 0 ]; do
  case $1 in
  -t) from=$2 ;;
  -o) to=$2 ;;
  -kst) from=$last to=$last..pdf ;;
  esac
  last=$1
  shift
done
{ cat "$from"; echo signed; } > "$to"
)";

TEST(folpdf, signs_the_document) {
    folpdf_job job;
    job.add("1", write_jpeg);
    // The script understands both command lines. For the first signer it copies the -t file to the
    // -o file. The second is given no output name, so at -kst the argument just before is the
    // input, and adding ..pdf to it gives the output.
    stand_in runtime("java", java);
    // The backslash is doubled once for C++ and once for the parameter file, so the file means
    // c:\signer.jar. The signer is to get it as c:/signer.jar.
    write_file(job / "portable",
               ktl::format("version=1\ngroup \"PortableSigner\" {\n  int portable_signer_active 1\n"
                           "  string portable_signer \"c:\\\\signer.jar\"\n"
                           "  string portable_signer_file \"my.pfx\"\n"
                           "  string portable_signer_javaw_path \"%s\"\n}\n",
                           (runtime / "java").c_str()));
    std::string unsigned_pdf = job.output + ".tmp";
    tool_result result = job.run({"-portable-signer-par-file", job / "portable", "1"});
    ASSERT_EQ(result.status, 0) << result.output;
    EXPECT_TRUE(read_file(job.output).ends_with("%%EOF\r\nsigned\n"));
    EXPECT_FALSE(file_exists(unsigned_pdf));
    // One argument a line, in this order. The scripts of the next test count on it: $5 is the
    // unsigned file and $7 the signed one.
    EXPECT_EQ(read_file(runtime / "java.args"),
              "-jar\nc:/signer.jar\n-n\n-t\n" + unsigned_pdf + "\n-o\n" + job.output + "\n-s\nmy.pfx\n");

    // With both, the other one; its password is never printed.
    result = job.run({"-portable-signer-par-file", job / "portable", "-jsign-pdf-active", "1", "-jsign-pdf",
                      "jsign.jar", "-jsign-pdf-file", "keys", "-jsign-pdf-passwd", "SECRET",
                      "-jsign-pdf-javaw-path", runtime / "java", "1"});
    ASSERT_EQ(result.status, 0) << result.output;
    // The script repeats all its arguments on both streams, so the password must be kept out of
    // the signer's output as well as out of the logged command.
    EXPECT_FALSE(result.says("SECRET"));
    EXPECT_TRUE(result.says("-ksp *** ")) << result.output;
    // This signer writes to job.output + ".tmp..pdf", so folpdf has to bring the result to its
    // final name.
    EXPECT_TRUE(read_file(job.output).ends_with("%%EOF\r\nsigned\n"));
    EXPECT_FALSE(file_exists(unsigned_pdf));
    EXPECT_EQ(read_file(runtime / "java.args"),
              "-jar\njsign.jar\n" + unsigned_pdf
                  + "\n-kst\nPKCS12\n-ksf\nkeys\n-ksp\nSECRET\n--out-directory\n" + job / "out"
                  + "\n--out-suffix\n.\n--visible-signature\n");
}

TEST(folpdf, leaves_no_book_that_could_not_be_signed) {
    folpdf_job job;
    job.add("1", write_jpeg);
    ASSERT_EQ(job.run({"1"}).status, 0);
    std::filesystem::rename(job.output, job / "one page");
    // This passes off a complete document of one page as the signed form of a book with two. The
    // many bytes behind it add length, so that a mere look at the size would not tell that a page
    // is gone.
    const std::string loses_one = "{ cat '" + job / "one page" + "'; yes | head -c 99999; } > \"$7\"\n";
    const char *const aborted = "kill $PPID; echo half > \"$7\"; kill $$\n"; // both programs get the signal
    // The scripts write nothing, fail outright, copy the book without signing it, lose a page, or
    // die halfway together with their caller. The braces need one element type, hence c_str().
    for (const std::string script :
         {"exit 0\n", "exit 3\n", "cat \"$5\" > \"$7\"\n", loses_one.c_str(), aborted}) {
        // replace returns job.output itself, so this renames the output and writes an old file
        // there in one step. The old book may not outlive a failed signing and pass for the new
        // one.
        write_file(job.output.replace(0, job.output.size(), job / "book.pdf"),
                   "an older and much longer book");
        stand_in runtime("java", script);
        tool_result result = job.run(
            {"-portable-signer-active", "1", "-portable-signer-javaw-path", runtime / "java", "1", "1"});
        EXPECT_EQ(result.status, 1) << result.output;
        EXPECT_TRUE(result.says("folpdf: ERROR"));
        for (const char *beside : {"", ".tmp", ".tmp..pdf"})
            EXPECT_FALSE(file_exists(job.output + beside)) << script;
    }
    write_file(job / "broken", "version=1\ngroup {{{");
    EXPECT_EQ(job.run({"-jsign-pdf-par-file", job / "broken", "1"}).status, 1);
    EXPECT_EQ(job.run({"-jsign-pdf-par-file", job / "missing", "1"}).status, 0);
}

// ---- Failures

// Pages are converted through files that have the same names in every run.
TEST(folpdf, runs_side_by_side) {
    folpdf_job job;
    constexpr int runs = 8, pages = 20;
    std::vector<std::jthread> threads;
    for (int i = 0; i < runs; i++) {
        std::string name = std::to_string(i);
        // Each run has a width of its own, from 100 to 107, so a page that strayed in from another
        // run would spoil the count below.
        job.add(name, write_tiff, {.width = 100 + i, .compression = 5, .rows_per_strip = 9});
        std::vector<std::string> command = {"folpdf", "-tmp-path", job / "temporary", "-outfile", job / name};
        command.insert(command.end(), pages, job / ("images/" + name));
        // The vector is captured by value, as it ends with this round of the loop while the thread
        // may still use it.
        threads.emplace_back([command] { EXPECT_EQ(run_tool(command).status, 0); });
    }
    threads.clear(); // waits for them
    for (int i = 0; i < runs; i++) {
        std::string list = run_tool({"/usr/bin/pdfimages", "-list", job / std::to_string(i)}).output;
        std::string width = ktl::format(" %d    47 ", 100 + i);
        int found = 0;
        for (std::size_t at = 0; (at = list.find(width, at)) != list.npos; at++)
            found++;
        EXPECT_EQ(found, pages) << list;
    }
}

TEST(folpdf, reports_a_full_disk) {
    folpdf_job job;
    std::vector<std::string> pages;
    for (int i = 0; i < 20; i++)
        pages.push_back(job.add(std::to_string(i), write_tiff, {.width = 300, .height = 300}));
    tool_result result = job.run(pages, 1000);
    EXPECT_EQ(result.status, 1) << result.output;
    EXPECT_TRUE(result.says("folpdf: ERROR: write >" + job.output + "<")) << result.output;
    EXPECT_TRUE(std::filesystem::is_empty(job / "out"));
}

TEST(folpdf, never_touches_a_page) {
    folpdf_job job;
    std::string page = job / "images/" + job.add("1", write_jpeg), before = read_file(page);
    // The output is now the page itself; opening it for writing would empty it before it is read.
    job.output = page;
    tool_result result = job.run({"1"});
    EXPECT_EQ(result.status, 1) << result.output;
    EXPECT_EQ(read_file(page), before);
    std::filesystem::create_directory(job / "temporary");
    std::filesystem::rename(page, job / "temporary/tif.tmp"); // a name that the program uses itself
    // The folder is given with a slash at its end, so comparing the names as text might miss that
    // the page and the temporary file are the same.
    result = run_tool(
        {"folpdf", "-tmp-path", job / "temporary/", "-outfile", job / "x.pdf", job / "temporary/tif.tmp"});
    EXPECT_EQ(result.status, 1) << result.output;
    EXPECT_EQ(read_file(job / "temporary/tif.tmp"), before);

    // /dev/null is no folder, so not even root can make a file below it. Page 1 was moved away
    // above, yet the complaint has to be about the output.
    job.output = "/dev/null/book.pdf";
    result = job.run({"1"});
    EXPECT_EQ(result.status, 1);
    EXPECT_TRUE(result.says("folpdf: Could not open Output file  >/dev/null/book.pdf<\n")) << result.output;
}

} // namespace
