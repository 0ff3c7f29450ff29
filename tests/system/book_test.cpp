// The road of a page: from the scanner through the scan engine into a book.
#include "image/tvk_img_check.h"
#include "skv-client/scan/skv_scan.h"
#include "test-images/images.h"
#include "test-support/pdf_pages.h"
#include "test-support/run_tool.h"
#include "test-support/skv_srv.h"

#include <filesystem>
#include <future>

using namespace ktl::test;

namespace {

// Every sheet has a size of its own, so that a lost, doubled or misplaced page shows. In the PDF it has to be
// a whole number of points: 12 are 25 pixels here.
sample_image sheet(int number) {
    return {.width = 25 * (number + 1), .height = 75, .dpi = 150};
}

} // namespace

TEST(Book, HoldsEveryScannedPageInItsOrder) {
    constexpr int sheets = 5;
    skv_srv scanner;
    temp_dir job;
    auto put_on_scanner = [&](int number) {
        write_tiff(scanner.folder() / "image.tif", sheet(number));
        write_jpeg(scanner.folder() / "preview.jpg", sheet(number));
    };

    std::shared_ptr<tvk_skv_scan_t> scan = skv_scan_new(scanner.host(), nullptr, nullptr);
    ASSERT_EQ(skv_scan_set_capture_dir(scan.get(), job / "images", 0x1), 0);
    ASSERT_EQ(skv_scan_set_tmp_dir(scan.get(), job / "info"), 0);
    ASSERT_EQ(skv_scan_set_scan_count(scan.get(), sheets), 0);
    ASSERT_EQ(skv_scan_add_par_scan(scan.get(), "fileformat:tiff"), 0);
    std::promise<void> ended;
    std::vector<std::string> images, infos;
    skv_scan_set_callback(scan.get(), SKV_SCAN_BEFORE_SCAN, [&](tvk_skv_scan_t &) {
        put_on_scanner(int(images.size()) + 1);
        return 0;
    });
    skv_scan_set_callback(scan.get(), SKV_AFTER_IMAGE_FUNC, [&](tvk_skv_scan_t &s) {
        images.push_back(s.tmp_image);
        return 0;
    });
    skv_scan_set_callback(scan.get(), SKV_INFO_FUNC, [&](tvk_skv_scan_t &s) {
        infos.push_back(s.tmp_info);
        return 0;
    });
    // The run goes on until it is told that this batch was the last.
    skv_scan_set_callback(scan.get(), SKV_SCAN_AFTER_SCAN, [&](tvk_skv_scan_t &s) {
        return int(images.size()) + 1 == sheets ? skv_scan_batch_stop(&s) : 0;
    });
    int error = 0;
    skv_scan_set_callback(scan.get(), SKV_ERROR_FUNC, [&](tvk_skv_scan_t &s) {
        error = s.error;
        return 0;
    });
    skv_scan_set_callback(scan.get(), SKV_STOP_FUNC, [&](tvk_skv_scan_t &) {
        ended.set_value();
        return 0;
    });
    ASSERT_EQ(skv_scan_start(scan.get(), 1, SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_INFO), 0);
    ended.get_future().wait();
    EXPECT_EQ(skv_scan_free(std::move(scan)), 0);
    EXPECT_EQ(error, 0);
    ASSERT_EQ(images.size(), std::size_t(sheets));
    ASSERT_EQ(infos.size(), std::size_t(sheets));

    // The tools look for the info file under the page's name in the info folder.
    std::vector<std::string> pages;
    for (int i = 0; i < sheets; i++) {
        pages.push_back(images[i].substr(images[i].rfind('/') + 1));
        std::filesystem::rename(infos[i], job / ("info/" + pages[i]));
    }
    std::vector<std::string> folpdf{"folpdf", "-capturepath", job.path(), "-images",  "images",
                                    "-infos", "info",         "-hasxmp",  "-outfile", job / "book.pdf"};
    folpdf.insert(folpdf.end(), pages.begin(), pages.end());
    tool_result made = run_tool(folpdf);
    ASSERT_EQ(made.status, 0) << made.output;
    EXPECT_TRUE(is_valid_pdf(job / "book.pdf"));
    std::vector<pdf_page> drawn = draw_pdf(job / "book.pdf", 150);
    ASSERT_EQ(drawn.size(), std::size_t(sheets));
    for (int i = 0; i < sheets; i++)
        EXPECT_TRUE(shows(drawn[i], sheet(i + 1))) << "page " << i + 1;

    std::vector<std::string> foltif{"foltif"};
    foltif.insert(foltif.end(), images.begin(), images.end());
    foltif.push_back(job / "book.tif");
    made = run_tool(foltif);
    ASSERT_EQ(made.status, 0) << made.output;
    TIFF *tiff = tvk_TIFFOpen(job / "book.tif", "r");
    ASSERT_TRUE(tiff);
    for (int i = 1; i <= sheets; i++) {
        std::uint32_t width = 0;
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
        EXPECT_EQ(int(width), sheet(i).width) << "page " << i;
        EXPECT_EQ(TIFFReadDirectory(tiff), i < sheets);
    }
    TIFFClose(tiff);
}
