/*
 * Puts files into the folder of a running service, asks for scans, checks and images over HTTP,
 * and compares the answers with those files. Format, splitting, scan mode and pauses are set
 * through /cgi/set and stay in force for later requests, so the steps within a test depend on
 * their order. Every test starts a service of its own and shares no state with the others.
 */
#include "test-images/images.h"
#include "test-support/skv_srv.h"

#include <gtest/gtest.h>
#include <memory>
#include <thread>

using ktl::test::http_exchange;
using ktl::test::read_file;
using ktl::test::skv_srv;
using ktl::test::write_file;
using ktl::test::write_jpeg;

namespace {

constexpr const char *ok = "Status: OK\r\n";
constexpr const char *no_image = "Status: ERROR 33: NO image available\r\n";

// Takes the preview first, as the reply does. The status line is left to the caller, since a
// "document" line may come between.
std::string sizes(int preview_w, int preview_h, int image_w, int image_h) {
    return "preview_w: " + std::to_string(preview_w) + "\r\npreview_h: " + std::to_string(preview_h)
           + "\r\nimage_w: " + std::to_string(image_w) + "\r\nimage_h: " + std::to_string(image_h) + "\r\n";
}

TEST(SkvSrvScan, DeliversFixedFilesByFormat) {
    skv_srv srv;
    // The length 3 is needed: without it the string would end at the zero byte. The name behind it
    // tells which file was delivered, and the three bytes show that nothing was cut or converted.
    for (const char *name : {"image.tif", "image.jpg", "image.pdf", "preview.jpg", "preview.pdf",
                             "image.back.jpg", "preview.back.jpg"})
        write_file(srv.folder() / name, std::string("\0\r\n", 3) + name);
    // The format does not always name the file: bmp gets the JPEG, a tiff preview is a JPEG, and
    // the back sides stay JPEG even with pdf.
    struct {
        const char *format, *target, *file, *type;
    } cases[] = {
        {"tiff", "/cgi/image", "image.tif", "image/tiff"},
        {"tiff", "/cgi/preview", "preview.jpg", "image/jpeg"},
        {"jpeg", "/cgi/image", "image.jpg", "image/jpeg"},
        {"bmp", "/cgi/image", "image.jpg", "image/jpeg"},
        {"pdf", "/cgi/image", "image.pdf", "image/pdf"},
        {"pdf", "/cgi/preview", "preview.pdf", "image/pdf"},
        {"pdf", "/cgi/image-back", "image.back.jpg", "image/jpeg"},
        {"pdf", "/cgi/preview-back", "preview.back.jpg", "image/jpeg"},
    };
    for (auto &each : cases) {
        srv.get(std::string("/cgi/set?1+fileformat:") + each.format);
        auto answer = srv.get(std::string(each.target) + "?1+-nowm");
        EXPECT_EQ(answer.body, std::string("\0\r\n", 3) + each.file);
        EXPECT_EQ(answer.header("Content-Type"), each.type);
        EXPECT_EQ(answer.header("Content-Length"), std::to_string(answer.body.size()));
    }

    skv_srv empty;
    auto missing = empty.get("/cgi/image?1");
    EXPECT_EQ(missing.status, 404);
    EXPECT_EQ(missing.header("Content-Type"), "text/plain; charset=utf-8");
}

TEST(SkvSrvScan, CheckTellsTheSizesOfWhatWillBeDelivered) {
    skv_srv srv;
    // An empty folder is no error for a check: the sizes are zero and the status is OK.
    EXPECT_EQ(srv.get("/cgi/check?1+image").body, sizes(0, 0, 0, 0) + ok);
    write_jpeg(srv.folder() / "image.jpg", {.width = 600, .height = 1200});
    srv.get("/cgi/set?1+fileformat:jpeg+preview_scale:0");
    EXPECT_EQ(srv.get("/cgi/check?1+image").body, sizes(600, 1200, 600, 1200) + ok);
    // The preview is calculated from the image: 600 / 6 = 100 and 1200 / 6 = 200.
    srv.get("/cgi/set?1+preview_scale:6");
    EXPECT_EQ(srv.get("/cgi/check?1+image").body, sizes(100, 200, 600, 1200) + ok);
    // A preview file goes before the calculated size, which would still be 100 by 200.
    write_jpeg(srv.folder() / "preview.jpg", {.width = 90, .height = 180});
    EXPECT_EQ(srv.get("/cgi/check?1+document").body, sizes(90, 180, 600, 1200) + "document: Yes\r\n" + ok);
    // The back side has no preview file, so the scale of 6 counts again: 60 / 6 = 10 and 66 / 6 =
    // 11.
    write_jpeg(srv.folder() / "image.back.jpg", {.width = 60, .height = 66});
    EXPECT_EQ(srv.get("/cgi/check?1+image-back").body, sizes(10, 11, 60, 66) + ok);
}

TEST(SkvSrvScan, OnlyPreviewSendsPreviewsAsImages) {
    skv_srv srv({"-only_preview"});
    write_jpeg(srv.folder() / "preview.jpg", {.width = 90, .height = 180});
    write_file(srv.folder() / "preview.back.jpg", "back");
    EXPECT_EQ(srv.get("/cgi/image?1").body, read_file(srv.folder() / "preview.jpg"));
    EXPECT_EQ(srv.get("/cgi/image-back?1").body, "back");
    EXPECT_EQ(srv.get("/cgi/check?1+image").body, sizes(90, 180, 90, 180) + ok);
}

TEST(SkvSrvScan, AutomaticSplittingDeliversPartAfterPart) {
    skv_srv srv;
    for (const char *part : {"front", "left", "right", "back"})
        write_file(srv.folder() / (std::string("image-auto-") + part + ".jpg"), part);
    srv.get("/cgi/set?1+fileformat:jpeg+splitting:auto");
    EXPECT_EQ(srv.get("/cgi/image?1").status, 404); // not before the first scan
    // Scans once and returns the content of the image, or "none". On the way it makes sure that
    // the check and the image request agree on whether there is one.
    auto scan = [&] {
        EXPECT_EQ(srv.get("/cgi/scan?1").body, ok);
        bool available = srv.get("/cgi/check?1+image").body != no_image;
        auto image = srv.get("/cgi/image?1");
        EXPECT_EQ(available, image.status == 200);
        return available ? image.body : "none";
    };
    // One scan finds nothing before the front and one after the back, so two empty scans lie
    // between a back and the next front.
    for (const char *part : {"none", "front", "left", "right", "back", "none", "none", "front", "left"})
        EXPECT_EQ(scan(), part);
    srv.get("/cgi/skvclose?1"); // the next session gets the part again
    EXPECT_EQ(scan(), "left");
    srv.get("/cgi/set?1+splitting:auto"); // goes on
    EXPECT_EQ(scan(), "right");
    srv.get("/cgi/set?1+splitting:off");
    write_file(srv.folder() / "image.jpg", "whole");
    EXPECT_EQ(scan(), "whole");
}

TEST(SkvSrvScan, AContinuousFeedEndsAfterEveryFifthScan) {
    skv_srv srv;
    srv.get("/cgi/set?1+scanmode:continuous");
    for (int scan = 1; scan <= 11; scan++) {
        srv.get("/cgi/scan?1");
        EXPECT_EQ(srv.get("/cgi/check?1").body == no_image, scan % 5 == 0) << scan;
        // If this started the count again, the fifth scan would never come.
        srv.get("/cgi/set?1+scanmode:continuous"); // changes nothing
    }
}

TEST(SkvSrvScan, AWaitingScanNeedsTheStartButton) {
    skv_srv srv;
    srv.get("/cgi/set?1+scanmode:wait");
    EXPECT_EQ(srv.get("/cgi/scan?1").body, "Status: ERROR 08: User timeout\r\n");
    srv.type("s");
    // The key and the next request reach the service on different ways. Without waiting, the scan
    // could overtake the key.
    ASSERT_TRUE(srv.wait_for_line("Start button pressed"));
    EXPECT_EQ(srv.get("/cgi/scan?1").body, ok);
    // One press is good for one scan.
    EXPECT_EQ(srv.get("/cgi/scan?1").body, "Status: ERROR 08: User timeout\r\n");
}

TEST(SkvSrvScan, APauseHoldsUpOnlyItsOwnRequest) {
    auto srv = std::make_unique<skv_srv>();
    // Read beforehand, so that the thread needs no access to the object that is destroyed below.
    int port = srv->port();
    srv->get("/cgi/set?1+pause_after_scan:3600");
    std::thread scan([&] { EXPECT_EQ(http_exchange(port, "GET /cgi/scan?1 HTTP/1.0\r\n\r\n").status, 0); });
    // Makes sure that the scan is already pausing. Otherwise the quick answer to the next request
    // would prove nothing.
    EXPECT_TRUE(srv->wait_for_line("  pause 3600"));
    EXPECT_EQ(srv->get("/cgi/events?1").body, ok);
    // Ending the service breaks off the paused request, which then has no status. Joining first
    // would wait for the whole pause.
    srv.reset();
    scan.join();
}

TEST(SkvSrvScan, TestCacheDeliversTheNextPartWithEveryRequest) {
    skv_srv srv;
    for (const char *name :
         {"image", "image-auto-front", "image-auto-left", "image-auto-right", "image-auto-back"})
        write_file(srv.folder() / (std::string(name) + ".jpg"), name);
    // No scan or setting is needed between the requests. After the back the front follows at once,
    // without the whole image and the two gaps of the beginning.
    for (const char *name : {"image", "404 not found\n", "404 not found\n", "image-auto-front",
                             "image-auto-left", "image-auto-right", "image-auto-back", "image-auto-front"})
        EXPECT_EQ(srv.get("/cgi/testcache").body, name);
}

} // namespace
