// Pages as other programs write them, made here with ImageMagick and cjpeg.
#include "folpdf_job.h"

using namespace ktl::test;

namespace {

// The shell command makes "page" in the job's image folder, where the sample lies as "in.ppm". It finds the
// programs by name.
void make_page(const folpdf_job &job, const std::string &command, const sample_image &sample = {100, 75}) {
    job.add("in.ppm", write_pnm, sample);
    // Both folders are passed as $0 and $1, so their names need no quoting inside the command. The
    // && chain keeps the command from running in the wrong folder if cd fails.
    tool_result made = run_tool(
        {"/bin/sh", "-c", "cd \"$0\" && PATH=\"$1:$PATH\" && " + command, job / "images", KTL_BIN_DIR});
    ASSERT_EQ(made.status, 0) << made.output;
}

// Only the first page is returned. A function with a result cannot use the fatal ASSERT macros, so
// after a failure the caller gets an empty page to compare.
pdf_page page_of(const folpdf_job &job, std::vector<std::string> options = {}, int dpi = 300) {
    options.push_back("page");
    tool_result result = job.run(options);
    EXPECT_EQ(result.status, 0) << result.output;
    auto pages = draw_pdf(job.output, dpi);
    return pages.empty() ? pdf_page{} : pages[0];
}

TEST(foreign_pages, have_their_size_on_paper) {
    // Each page stands for a third of an inch, 200 * 72 / 600 = 24 points. 236 dots per centimetre
    // are 599.4 dpi and still round to 24. Where the rows are halved to 100, they have 300 dpi,
    // which keeps the height. Drawn at 72 dpi, a dot is a point.
    const char *commands[] = {
        "convert in.ppm png:page",
        "cjpeg in.ppm >page",
        "convert in.ppm -units PixelsPerCentimeter -density 236 jpeg:page",
        "convert in.ppm -units PixelsPerCentimeter -density 236.22 tiff:page",
        "convert in.ppm -resize 200x100! -units PixelsPerInch -density 600x300 tiff:page",
        "convert in.ppm -resize 200x100! -units PixelsPerInch -density 600x300 -compress jpeg tiff:page",
    };
    for (const char *command : commands)
        for (std::vector<std::string> options : {std::vector<std::string>{}, {"-resample", "300"}}) {
            folpdf_job job;
            make_page(job, command, {200, 200});
            job.add_info("page", 200, 200, 600);
            pdf_page page = page_of(job, options, 72);
            EXPECT_EQ(std::pair(page.width, page.height), std::pair(24, 24)) << command << options.size();
        }

    folpdf_job job;
    make_page(job, "convert in.ppm png:page", {3, 2});
    ASSERT_EQ(job.run({"page"}).status, 0);
    // At 300 dpi the page would be 0.72 x 0.48 points; no side may shrink to 0.
    EXPECT_NE(read_file(job.output).find("/MediaBox [0 0 1 1]"), std::string::npos);
}

TEST(foreign_pages, lie_on_white_paper) {
    for (const char *form : {"tiff:page", "-depth 16 -define tiff:alpha=associated tiff:page", "png8:page"})
        for (const char *compress : {"no", "yes"}) {
            folpdf_job job;
            make_page(job, "convert in.ppm -transparent black " + std::string(form));
            // A black dot made transparent would be drawn dark if its alpha were ignored. A value
            // over 240 means that the paper shows.
            EXPECT_GT(page_of(job, {"-compr", compress}).at(10, 5).r, 240) << form << compress;
        }
}

TEST(foreign_pages, show_what_they_showed) {
    // -orient sets the tag and leaves the dots where they are, so the sample is expected unturned.
    // The tolerances follow the loss: 70 for JPEG, and 17 for 4 bits, whose 16 grey levels lie 255
    // / 15 = 17 apart.
    const struct {
        const char *command;
        const char *compress = "no";
        int bits = 24, tolerance = 0;
    } cases[] = {
        {"cjpeg -arithmetic in.ppm >page", "no", 24, 70},
        {"convert in.ppm -orient bottom-right tiff:page"},
        {"convert in.ppm -depth 16 -orient right-top tiff:page"},
        {"convert in.ppm -orient left-bottom -compress jpeg tiff:page", "no", 24, 70},
        {"convert in.ppm \\( in.ppm -resize 10% \\) tiff:page", "yes", 24, 70},
        {"convert in.ppm -colorspace cmyk tiff:page", "yes", 24, 2},
        {"convert in.ppm -depth 4 tiff:page", "yes", 8, 17},
        {"convert in.ppm tiff:page", "yes", 1},
    };
    for (const auto &[command, compress, bits, tolerance] : cases) {
        folpdf_job job;
        const sample_image sample{100, 75, bits};
        make_page(job, command, sample);
        EXPECT_TRUE(shows(page_of(job, {"-compr", compress}), sample, tolerance)) << command;
        EXPECT_EQ(read_file(job.output).find("\xff\xc9"), std::string::npos) << command;
    }

    folpdf_job job;
    const sample_image two_colours{100, 75, 1, true};
    job.add("page", write_bmp, two_colours);
    EXPECT_TRUE(shows(page_of(job, {"-compr", "yes"}), two_colours));
}

// With an image "X" of 100 x 75 pixels.
std::string pdf_of_one_page(const std::string &page, const std::string &contents, const std::string &form,
                            const std::string &image) {
    // This closes the dictionary that the caller has opened and left open. The length is counted
    // from the bytes, which may hold zeros.
    const auto stream = [](const std::string &bytes) {
        return "/Length " + std::to_string(bytes.size()) + ">> stream\n" + bytes + "\nendstream endobj\n";
    };
    // There is no cross-reference table, so readers have to find the objects by going through the
    // file. page and form land inside dictionaries, thus they must be entries such as /Rotate 90.
    return "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
           "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
           "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 60 90]/Resources<</XObject<</X 4 0 R>>/Font"
           "<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>/Contents 5 0 R"
           + page + ">> endobj\n4 0 obj <</Subtype/Image/Width 100/Height 75" + form + stream(image)
           + "5 0 obj <<" + stream(contents) + "trailer <</Root 1 0 R>>\n%%EOF\n";
}

// A PDF page, too, keeps its size and the image its place on it.
TEST(foreign_pages, keep_their_margins) {
    std::string left_half_black;
    // A row of 100 dots takes 13 bytes. Six bytes of zeros are 48 painted dots, as a stencil
    // paints where a bit is 0; the other seven hold 52 dots and 4 bits of padding.
    for (int row = 0; row < 75; row++)
        left_half_black.append(6, '\0').append(7, '\xff');
    // The first matrix puts the image at 15..55 by 50..80 points. The second turns it a quarter
    // anticlockwise, onto 10..40 by 45..85. q and Q keep the matrix from moving the text.
    const std::string upright = "40 0 0 30 15 50 cm /X Do", on_its_side = "0 40 -30 0 40 45 cm /X Do",
                      text = "q " + upright + " Q BT /F 12 Tf 10 10 Td (Summer) Tj ET";
    const struct {
        std::string page, contents, stencil;
    } cases[] = {{"", upright},
                 {"/Rotate 90", upright},
                 {"", on_its_side},
                 {"", "3 Tr " + text}, // read by OCR, and not to be seen
                 {"", upright, "/ImageMask true"},
                 {"/Rotate 90", upright, "/ImageMask true"},
                 {"/Rotate 180", upright, "/ImageMask true"},
                 {"/Rotate 270", upright, "/ImageMask true"},
                 {"", "60 0 0 90 0 0 cm /X Do", "/ImageMask true"},
                 {"", upright, "/ImageMask true/Decode[1 0]"}};
    folpdf_job job;
    make_page(job, "cjpeg in.ppm >in.jpg");
    const std::string jpeg = read_file(job / "images/in.jpg"),
                      as_jpeg = "/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter/DCTDecode";
    for (const auto &[page, contents, stencil] : cases) {
        write_file(job / "images/page",
                   stencil.empty()
                       ? pdf_of_one_page(page, contents, as_jpeg, jpeg)
                       : pdf_of_one_page(page, contents, stencil + "/BitsPerComponent 1", left_half_black));
        const pdf_page copy = page_of(job, {}, 72), original = draw_pdf(job / "images/page", 72).at(0);
        EXPECT_EQ(std::pair(copy.width, copy.height), std::pair(original.width, original.height));
        int different = 0; // at the edges of a stencil
        // Sizes that differ were reported above but do not stop the test, so the loop ends with
        // the shorter page.
        for (std::size_t i = 0; i < std::min(copy.pixels.size(), original.pixels.size()); i++)
            different += copy.pixels[i] != original.pixels[i];
        EXPECT_LE(different, stencil.empty() ? 0 : 3 * 2 * 40) << page << contents << stencil;
    }

    write_file(job / "images/page", pdf_of_one_page("", text, as_jpeg, jpeg));
    EXPECT_NE(job.run({"page"}).status, 0); // the text would be lost
}

// Neither the page's turn nor that of its image may get lost with the PDF file.
TEST(foreign_pages, stand_upright_in_a_tiff_file) {
    const std::string upright = "40 0 0 30 15 50 cm /X Do", on_its_side = "0 40 -30 0 40 45 cm /X Do",
                      from_the_bottom = "40 0 0 -30 15 80 cm /X Do";
    // compare ends with 0 only when no dot differs, so make_page reports a wrong turn as a failed
    // command.
    auto shows_it = [](const std::string &turn) {
        return "foltif page out.tif && convert in.ppm " + turn
               + " shown.ppm && compare -metric AE shown.ppm out.tif null:";
    };
    // convert turns clockwise: the image on its side, a quarter anticlockwise, matches -rotate
    // 270, and a page turn of 90 brings it upright again. For a mirrored image the flip comes
    // first, then the turn of the page.
    const struct {
        std::string page, contents, turn;
    } cases[] = {{"", upright, ""},
                 {"/Rotate 90", upright, "-rotate 90"},
                 {"/Rotate 180", upright, "-rotate 180"},
                 {"", on_its_side, "-rotate 270"},
                 {"/Rotate 90", on_its_side, ""},
                 {"", from_the_bottom, "-flip"},
                 {"/Rotate 270", from_the_bottom, "-flip -rotate 270"}};
    folpdf_job job;
    make_page(job, "true");
    const std::string pixels = read_file(job / "images/in.ppm");
    for (const auto &[page, contents, turn] : cases) {
        // The last 100 * 75 * 3 = 22500 bytes of the PPM are its dots, however long the header is.
        write_file(job / "images/page",
                   pdf_of_one_page(page, contents, "/ColorSpace/DeviceRGB/BitsPerComponent 8",
                                   pixels.substr(pixels.size() - 100 * 75 * 3)));
        make_page(job, shows_it(turn));
    }
    make_page(job,
              "convert in.ppm in.tif && folpdf -outfile in.pdf in.tif && qpdf --rotate=+90 in.pdf page && "
                  + shows_it("-rotate 90"),
              {100, 75, 1});
    // JPEG data keeps its whole colour, which alone can be cut into strips of 8 rows.
    make_page(job, "cjpeg -sample 1x1 -quality 100 in.ppm >in.jpg && "
                   "folpdf -outfile in.pdf in.jpg && qpdf --rotate=+90 in.pdf page && "
                   "foltif -r 8 page out.tif && convert in.ppm -rotate 90 shown.ppm && "
                   "compare -fuzz 8% -metric AE shown.ppm out.tif null:");
}

TEST(foreign_pages, may_be_larger_than_debian_allows) {
    folpdf_job job;
    job.add("page", write_tiff, {17000, 8, 8});
    // A status of 0 alone could also come from a convert that failed and a page used as it was, so
    // the log has to name compr.tmp as the image.
    tool_result result = job.run({"-compr", "yes", "page"});
    EXPECT_TRUE(result.status == 0 && result.says("image_file >" + job / "temporary/compr.tmp"))
        << result.output;
}

TEST(foreign_pages, make_a_document_for_archives) {
    folpdf_job job;
    job.add("page", write_tiff, {.width = 100, .height = 75, .compression = 5});
    EXPECT_TRUE(shows(page_of(job, {"-hasxmp", "-haspdf"}), {100, 75}));
    const std::string pdf = read_file(job.output);
    // The raw bytes are searched, so the packet has to be stored uncompressed.
    for (const char *wanted : {"conformance>B<", "<pdfaProperty:name>serial<"})
        EXPECT_NE(pdf.find(wanted), pdf.npos) << wanted;
    // PDF/A does not allow the LZW filter, so data compressed that way cannot be passed on as they
    // are.
    for (const char *banned : {"LZWDecode", "xmpRights:Marked"})
        EXPECT_EQ(pdf.find(banned), pdf.npos) << banned;
}

TEST(foreign_pages, stay_readable_in_a_tiff_file) {
    const struct {
        const char *command;
        int bits = 24;
    } cases[] = {
        {"cjpeg -grayscale -sample 2x2 in.ppm >page", 8},
        {"cjpeg -sample 2x2,2x1,1x1 in.ppm >page"},
        {"cjpeg -arithmetic in.ppm >page"},
    };
    for (const auto &[command, bits] : cases) {
        folpdf_job job;
        const sample_image sample{100, 75, bits};
        // This makes the JPEG page; the next command turns it into a TIFF file and that into a PNG
        // page, which then shows what the TIFF held. -regard-warnings makes a mere warning fail
        // the command.
        make_page(job, command, sample);
        make_page(job, "foltif page out.tif && convert -regard-warnings out.tif png:page");
        EXPECT_TRUE(shows(page_of(job), sample, 70)) << command;
    }

    folpdf_job job;
    make_page(job, "convert in.ppm -orient bottom-right in.tif && foltif in.tif out.tif"
                   " && test $(identify -format '%[orientation]' out.tif) = BottomRight");
}

TEST(foreign_pages, lose_nothing_as_rgb_jpeg_in_a_tiff_file) {
    for (std::string form : {"", "-alpha on", "-define tiff:tile-geometry=32x32"}) {
        folpdf_job job;
        make_page(
            job,
            "convert in.ppm " + form
                + " -compress jpeg in.tif && foltif in.tif out.tif && compare -metric AE in.tif out.tif null:");
    }
}

// Coding them anew would cost quality each time.
TEST(foreign_pages, keep_the_jpeg_data_of_a_tiff_file) {
    for (std::string form :
         {"-depth 8", "-depth 8 -colorspace gray", "-depth 8 -define jpeg:sampling-factor=2x2"}) {
        folpdf_job job;
        // 4000 rows a strip exceed the 75 of the image, which is thus one strip with one JPEG
        // stream.
        make_page(job,
                  "convert in.ppm " + form + " -compress jpeg -define tiff:rows-per-strip=4000 tiff:page");
        ASSERT_EQ(job.run({"page"}).status, 0);
        // pdfimages -j writes a .jpg only where the PDF holds JPEG data, so another coding would
        // leave compare without its file. compare prints its count on the error stream, hence
        // 2>&1.
        EXPECT_EQ(
            run_tool(
                {"/bin/sh", "-c",
                 "cd \"$0\" && pdfimages -j out/book.pdf image && compare -metric AE images/page image-000.jpg null: 2>&1",
                 job.path()})
                .output,
            "0")
            << form;
    }
}

TEST(foreign_pages, keep_the_colours_of_an_os2_palette) {
    folpdf_job job;
    const sample_image sample{100, 75, 8, true};
    job.add("in.bmp", write_bmp, sample);
    std::string bmp = read_file(job / "images/in.bmp");
    // The 24 bytes go between the header, 40 bytes behind the 14 of the file header, and the
    // palette. Both fields changed next lie before that place, so the insertion does not move
    // them.
    bmp.insert(14 + 40, 24, '\0');
    bmp[14] = 64;  // the header's size
    bmp[10] += 24; // where the pixels begin
    write_file(job / "images/in.bmp", bmp);
    make_page(job, "foltif in.bmp page");
    EXPECT_TRUE(shows(page_of(job), sample));
}

} // namespace
