// Pages as other programs write them, made here with ImageMagick and cjpeg.
#include "folpdf_job.h"

using namespace ktl::test;

namespace {

// The shell command makes "page" in the job's image folder, where the sample lies as "in.ppm".
void make_page(const folpdf_job &job, const std::string &command, const sample_image &sample = {100, 75}) {
    job.add("in.ppm", write_pnm, sample);
    tool_result made = run_tool({"/bin/sh", "-c", "cd '" + job / "images" + "' && " + command});
    ASSERT_EQ(made.status, 0) << made.output;
}

pdf_page page_of(const folpdf_job &job, std::vector<std::string> options = {}, int dpi = 300) {
    options.push_back("page");
    tool_result result = job.run(options);
    EXPECT_EQ(result.status, 0) << result.output;
    auto pages = draw_pdf(job.output, dpi);
    return pages.empty() ? pdf_page{} : pages[0];
}

TEST(foreign_pages, have_their_size_on_paper) {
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
    EXPECT_NE(read_file(job.output).find("/MediaBox [0 0 1 1]"), std::string::npos);
}

TEST(foreign_pages, lie_on_white_paper) {
    for (const char *form : {"tiff:page", "-depth 16 -define tiff:alpha=associated tiff:page", "png8:page"})
        for (const char *compress : {"no", "yes"}) {
            folpdf_job job;
            make_page(job, "convert in.ppm -transparent black " + std::string(form));
            EXPECT_GT(page_of(job, {"-compr", compress}).at(10, 5).r, 240) << form << compress;
        }
}

TEST(foreign_pages, show_what_they_showed) {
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

TEST(foreign_pages, may_be_larger_than_debian_allows) {
    folpdf_job job;
    job.add("page", write_tiff, {17000, 8, 8});
    tool_result result = job.run({"-compr", "yes", "page"});
    EXPECT_TRUE(result.status == 0 && result.says("image_file >" + job / "temporary/compr.tmp"))
        << result.output;
}

TEST(foreign_pages, make_a_document_for_archives) {
    folpdf_job job;
    job.add("page", write_tiff, {.width = 100, .height = 75, .compression = 5});
    EXPECT_TRUE(shows(page_of(job, {"-hasxmp", "-haspdf"}), {100, 75}));
    const std::string pdf = read_file(job.output);
    for (const char *wanted : {"conformance>B<", "<pdfaProperty:name>serial<"})
        EXPECT_NE(pdf.find(wanted), pdf.npos) << wanted;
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
        make_page(job, command, sample);
        make_page(job, KTL_BIN_DIR "/foltif page out.tif && convert -regard-warnings out.tif png:page");
        EXPECT_TRUE(shows(page_of(job), sample, 70)) << command;
    }

    folpdf_job job;
    make_page(job, "convert in.ppm -orient bottom-right in.tif && " KTL_BIN_DIR "/foltif in.tif out.tif"
                   " && test $(identify -format '%[orientation]' out.tif) = BottomRight");
}

TEST(foreign_pages, lose_nothing_as_rgb_jpeg_in_a_tiff_file) {
    for (std::string form : {"", "-alpha on", "-define tiff:tile-geometry=32x32"}) {
        folpdf_job job;
        make_page(job, "convert in.ppm " + form
                           + " -compress jpeg in.tif && " KTL_BIN_DIR "/foltif in.tif out.tif"
                             " && compare -metric AE in.tif out.tif null:");
    }
}

TEST(foreign_pages, keep_the_colours_of_an_os2_palette) {
    folpdf_job job;
    const sample_image sample{100, 75, 8, true};
    job.add("in.bmp", write_bmp, sample);
    std::string bmp = read_file(job / "images/in.bmp");
    bmp.insert(14 + 40, 24, '\0');
    bmp[14] = 64;  // the header's size
    bmp[10] += 24; // where the pixels begin
    write_file(job / "images/in.bmp", bmp);
    make_page(job, KTL_BIN_DIR "/foltif in.bmp page");
    EXPECT_TRUE(shows(page_of(job), sample));
}

} // namespace
