// What a run does with a scanner that answers well, badly or not at all.
#include "scan_engine.h"
#include "test-images/images.h"

#include <csignal>
#include <filesystem>
#include <sys/resource.h>

using namespace ktl::test;

namespace {

constexpr unsigned PAGE_MODE =
    SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_KTL | SKV_MODE_CHECK_PREVIEW | SKV_MODE_CHECK_IMAGE;
constexpr int FOREVER = 1000000; // seconds

scripted_reply status(const std::string &what) {
    return text_reply("Status: " + what + "\r\n");
}

scripted_reply page_announced_as(std::size_t length) {
    return {.bytes = "HTTP/1.0 200 OK\r\nContent-Type: image/pnm\r\nContent-Length: " + std::to_string(length)
                     + "\r\n\r\n" + PAGE};
}

scripted_reply cut_page() {
    scripted_reply reply = page_announced_as(PAGE.size());
    reply.bytes.pop_back();
    return reply;
}

scripted_reply settings(const std::string &lines) {
    return text_reply(lines + "Status: OK\r\n");
}

events_t beginning_with(events_t events, std::string_view begin) {
    std::erase_if(events, [&](const std::string &event) { return !event.starts_with(begin); });
    return events;
}

TEST_F(ScanEngine, ReportsEveryStepInOrder) {
    skv_scan_add_par_scan(engine.get(), "dpi:300");
    EXPECT_EQ(run(PAGE_MODE | SKV_MODE_SCAN | SKV_MODE_INFO),
              (events_t{"START",         "STATUS 1",       "STATUS 2",       "GET_PAR",         "STATUS 0",
                        "STATUS 3",      "SCAN_SEQ_START", "BEFORE_SCAN",    "STATUS 4",        "STATUS 0",
                        "AFTER_SCAN",    "SEQ_START",      "STATUS 19",      "CHECKED_PREVIEW", "STATUS 20",
                        "CHECKED_IMAGE", "STATUS 8",       "BEFORE_PREVIEW", "AFTER_PREVIEW",   "STATUS 9",
                        "STATUS 10",     "BEFORE_IMAGE",   "AFTER_IMAGE",    "STATUS 11",       "INFO",
                        "AFTER_INFO",    "SEQ_END",        "SCAN_SEQ_END",   "STATUS 12",       "STATUS 13",
                        "STOP"}));
    EXPECT_EQ(scanner.targets(),
              (events_t{"/cgi/skvinfo", "/cgi/skvopen", "/cgi/set?1+dpi:300", "/cgi/get?1+settings",
                        "/cgi/get?1+settings", "/cgi/scan?1", "/cgi/check?1+preview", "/cgi/check?1+image",
                        "/cgi/preview?1", "/cgi/image?1", "/cgi/skvclose?1"}));
    EXPECT_EQ(read_file(dir / "00000.image"), PAGE);
}

// --- Failures ---------------------------------------------------------------------------------------------

TEST_F(ScanEngine, ReportsBrokenRepliesAndLeavesNoPartOfAFile) {
    const struct {
        const char *path;
        scripted_reply reply;
        int error;
    } CASES[] = {
        {"/cgi/image", cut_page(), 1008},
        {"/cgi/image",
         {.bytes = page_announced_as(2 * PAGE.size()).bytes, .end = scripted_reply::reset},
         1015},
        {"/cgi/image", body_reply("image/pnm", ""), 1008},
        {"/cgi/image", body_reply("text/html", PAGE), 1033},
        {"/cgi/image", status("ERROR 33: NO image available"), 33},
        {"/cgi/image", status("WARNING 140: x"), 2000},
        {"/cgi/get", status("WARNING 140: x"), 2000},
        {"/cgi/get", body_reply("application/json", "{}"), 1032},
        {"/cgi/scan", text_reply("Images: 2147483647\r\nStatus: OK\r\n"), 1000},
        {"/cgi/image", {.bytes = "HTTP/1.0 500 Error\r\n\r\n"}, 1500},
        {"/cgi/preview", cut_page(), 1007},
        {"/cgi/check", status("ERROR 18: Paper jam"), 18},
        {"/cgi/scan", status("ERROR 12: Invalid user docsize"), 12},
        {"/cgi/scan", status("ERROR 20: CCD"), 2001},
        {"/cgi/scan", text_reply("Images: 1\r\n"), 1040},
        {"/cgi/get", text_reply("colormode: grayscale\r\n"), 1040},
        {"/cgi/skvopen", status("ERROR 01: Scanner in use"), 1},
    };
    for (const auto &[path, reply, error] : CASES) {
        SCOPED_TRACE(std::string(path) + " " + std::to_string(error));
        work();
        scanner.on(path, reply);
        const events_t events = run(PAGE_MODE | SKV_MODE_SCAN | SKV_MODE_INFO);
        EXPECT_EQ(beginning_with(events, "ERROR"), events_t{"ERROR " + std::to_string(error)});
        EXPECT_FALSE(has(events, "AFTER_IMAGE"));
        EXPECT_FALSE(has(events, "SEQ_END"));
        EXPECT_FALSE(file_exists(dir / "00000.image"));
    }
    work();
    EXPECT_TRUE(has(run(PAGE_MODE), "SCAN_SEQ_END"));
}

// As on a full disk: files end at this size.
class file_limit {
public:
    explicit file_limit(rlim_t bytes) : signal_(std::signal(SIGXFSZ, SIG_IGN)) {
        ::getrlimit(RLIMIT_FSIZE, &old_);
        const rlimit limit = {bytes, old_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~file_limit() {
        ::setrlimit(RLIMIT_FSIZE, &old_);
        std::signal(SIGXFSZ, signal_);
    }

private:
    void (*signal_)(int);
    rlimit old_;
};

TEST_F(ScanEngine, ReportsAFullDisk) {
    const struct {
        rlim_t limit;
        const char *last, *file;
    } CASES[] = {{PAGE.size() - 1, "BEFORE_IMAGE", "00000.image"}, {PAGE.size(), "STATUS 11", "00000.info"}};
    for (const auto &[limit, last, file] : CASES) {
        SCOPED_TRACE(file);
        events_t events;
        {
            const file_limit full(limit);
            events = run(SKV_MODE_IMAGE | SKV_MODE_INFO);
        }
        ASSERT_GT(events.size(), 4U);
        EXPECT_EQ(events_t(events.end() - 4, events.end()),
                  (events_t{last, "ERROR 1020", "STATUS 13", "STOP"}));
        EXPECT_FALSE(file_exists(dir / file));
    }
}

TEST_F(ScanEngine, ReportsAnInfoFileThatCannotBeMade) {
    skv_scan_set_capture_dir(engine.get(), dir / "info", 0x8);
    std::filesystem::remove(dir / "info");
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE | SKV_MODE_INFO), "ERROR 1003"));
}

TEST_F(ScanEngine, EndsWhenACallbackRefusesAPage) {
    when("AFTER_IMAGE", [] { return 55; });
    const events_t events = run(SKV_MODE_IMAGE);
    EXPECT_TRUE(has(events, "ERROR 55"));
    EXPECT_FALSE(has(events, "SEQ_END"));

    when("AFTER_PREVIEW", [] { return 55; });
    EXPECT_TRUE(has(run(SKV_MODE_PREVIEW), "ERROR 1037"));

    when("INFO", [] { return 56; });
    EXPECT_TRUE(has(run(SKV_MODE_INFO), "ERROR 56"));
}

TEST_F(ScanEngine, SurvivesWhatCallbacksThrow) {
    std::string thrown;
    for (const char *event : {"AFTER_IMAGE", "ERROR 1000", "STATUS 13"})
        when(event, [&, event]() -> int {
            thrown.append(event).append("; ");
            throw std::runtime_error("no memory");
        });
    EXPECT_FALSE(has(run(SKV_MODE_IMAGE), "SEQ_END"));
    EXPECT_EQ(thrown, "AFTER_IMAGE; ERROR 1000; STATUS 13; ");
}

TEST_F(ScanEngine, KeepsATruncatedImageWithAWarning) {
    scanner.on("/cgi/check", text_reply("image_w: 30\r\nimage_h: 70000\r\nStatus: OK\r\n"));
    write_jpeg(dir / "source");
    const std::string jpeg = read_file(dir / "source");
    // Some scanners leave out the end, without which the page could not be delivered.
    for (std::size_t size : {jpeg.size(), jpeg.size() - 2}) {
        scanner.on("/cgi/image", {.bytes = "HTTP/1.0 200 OK\r\nContent-Type: image/jpeg\r\nContent-Length: "
                                           + std::to_string(size) + "\r\n\r\n" + jpeg.substr(0, size)});
        const events_t events = run(SKV_MODE_CHECK_IMAGE | SKV_MODE_IMAGE);
        EXPECT_TRUE(has(events, "WARNING 1052"));
        EXPECT_TRUE(has(events, "SCAN_SEQ_END"));
        EXPECT_EQ(read_file(dir / "00000.image"), jpeg);
        EXPECT_EQ(engine->image_size, std::int64_t(jpeg.size()));
    }
}

TEST_F(ScanEngine, ToleratesRefusedSettingsButNotLostOnes) {
    const std::string too_long = "name:" + std::string(3000, 'x');
    const struct {
        const char *par;
        int pedantic;
        events_t errors;
    } CASES[] = {{"dpi:1", 0, {}}, {"dpi:1", 1, {"ERROR 10"}}, {too_long.c_str(), 0, {"ERROR 1041"}}};
    scanner.on("/cgi/set", status("ERROR 10: Invalid"));
    for (auto add : {skv_scan_add_par_scan, skv_scan_add_par_list, skv_scan_add_par_image})
        for (const auto &[par, pedantic, errors] : CASES) {
            skv_scan_del_par_all(engine.get());
            add(engine.get(), par);
            skv_scan_set_pedantic(engine.get(), pedantic);
            EXPECT_EQ(beginning_with(run(SKV_MODE_IMAGE), "ERROR"), errors);
        }
}

// --- Stops ------------------------------------------------------------------------------------------------

TEST_F(ScanEngine, EndsWhenASettingDidNotGetThrough) {
    const auto http = [](const std::string &code) {
        return scripted_reply{.bytes = "HTTP/1.0 " + code + " x\r\n\r\n"};
    };
    const struct {
        scripted_reply reply;
        events_t errors;
    } CASES[] = {{http("404"), {}},
                 {http("502"), {"ERROR 1502"}},
                 {http("408"), {"ERROR 1505"}},
                 {status("ERROR 01: In use"), {"ERROR 1"}},
                 {status("ERROR 02: Invalid Session ID"), {"ERROR 2"}}};
    skv_scan_add_par_scan(engine.get(), "dpi:600");
    for (const auto &[reply, errors] : CASES) {
        scanner.on("/cgi/set", reply);
        EXPECT_EQ(beginning_with(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "ERROR"), errors);
    }
}

TEST_F(ScanEngine, StopsWhereverItWaits) {
    const scripted_reply silence{.end = scripted_reply::hold};
    const scripted_reply half_a_page{.bytes = page_announced_as(2 * PAGE.size()).bytes,
                                     .end = scripted_reply::hold};
    tvk_skv_scan_t *scan = engine.get();
    const struct {
        unsigned mode;
        std::string wait; // where it is then: at a request, or behind an event
        std::string path;
        scripted_reply reply;
        int (*set)(tvk_skv_scan_t *, int) = nullptr;
    } CASES[] = {
        {SKV_MODE_SCAN, "/cgi/skvopen", "/cgi/skvopen", silence},
        {SKV_MODE_SCAN, "/cgi/scan", "/cgi/scan", silence},
        {SKV_MODE_SCAN, "STATUS 15", "/cgi/scan", status("ERROR 08: User timeout")},
        {SKV_MODE_EVENTS, "/cgi/events", "/cgi/events", status("ERROR 20: CCD")},
        {SKV_MODE_IMAGE, "/cgi/image", "/cgi/image", half_a_page},
        {0, "BATCH_START_DELAY 1000000", "", {}, skv_scan_set_batch_start_wait},
        {0, "BATCH_DELAY 1000000", "", {}, skv_scan_set_batch_wait},
        {0, "BATCH_DELAY 1000000", "", {}, skv_scan_set_image_wait},
    };
    skv_scan_set_scan_count(scan, 2);
    for (const char *par : {"image_x:0", "image_x:1"})
        skv_scan_add_par_image_front(scan, par);
    for (const auto &[mode, wait, path, reply, set] : CASES) {
        SCOPED_TRACE(wait);
        work();
        if (!path.empty())
            scanner.on(path, reply);
        if (set)
            set(scan, FOREVER);
        const std::size_t seen = scanner.requests().size();
        ASSERT_EQ(skv_scan_start(scan, 0, mode), 0);
        if (wait[0] == '/')
            wait_for_request(wait, seen);
        else
            wait_for(wait);
        EXPECT_EQ(skv_scan_stop(scan), 0);
        const events_t events = wait_for("STOP");
        // A step that the stop broke off says so.
        EXPECT_EQ(beginning_with(events, "ERROR"),
                  path.empty() || mode & SKV_MODE_EVENTS ? events_t() : events_t{"ERROR 7"});
        EXPECT_FALSE(has(events, "SCAN_SEQ_END"));
        EXPECT_EQ(scan->error_stop, SKV_API_ERR_INTERUPTED);
        EXPECT_FALSE(skv_get_stop(scan->skv.get()));
        EXPECT_FALSE(file_exists(dir / "00000.image"));
        if (set)
            set(scan, 0);
    }
}

TEST_F(ScanEngine, StopsFromACallback) {
    when("BEFORE_IMAGE", [&] { return skv_scan_stop(engine.get()); });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "ERROR 7"));
    when("BEFORE_IMAGE", [] { return 0; });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "AFTER_IMAGE"));
}

TEST_F(ScanEngine, ASoftStopLetsTheRunningRequestEnd) {
    const struct {
        const char *firmware;
        events_t commands;
    } CASES[] = {{"6.30", {}},
                 {"6.70", {"/cgi/sendcmd?1+core+scanctl:stop"}},
                 {"10.1", {"/cgi/sendcmd?1+core+scanctl:stop"}}};
    for (const auto &[firmware, commands] : CASES) {
        SCOPED_TRACE(firmware);
        scanner.on("/cgi/skvinfo",
                   text_reply("FirmwareVersion: " + std::string(firmware) + "\r\nStatus: OK\r\n"));
        scanner.on("/cgi/scan", {.bytes = OK.bytes, .delay = std::chrono::milliseconds(200)});
        skv_scan_set_host(engine.get(), scanner.host()); // asks for the version again
        skv_scan_set_scan_count(engine.get(), 100);
        const std::size_t seen = scanner.requests().size();
        skv_scan_start(engine.get(), 0, SKV_MODE_SCAN | SKV_MODE_CHECK_IMAGE | SKV_MODE_IMAGE);
        wait_for_request("/cgi/scan", seen);
        EXPECT_EQ(skv_scan_soft_stop(engine.get()), 0);
        const events_t events = wait_for("STOP");
        EXPECT_EQ(beginning_with(events, "AFTER_IMAGE").size(), 1U);
        EXPECT_EQ(beginning_with(events, "SCAN_SEQ_END").size(), 1U);
        EXPECT_EQ(beginning_with(events, "ERROR"), events_t());
        events_t targets = scanner.targets();
        targets.erase(targets.begin(), targets.begin() + long(seen));
        EXPECT_EQ(beginning_with(targets, "/cgi/sendcmd"), commands);
    }
}

TEST_F(ScanEngine, ASoftStopJustBeforeTheScanDoesNotRepeatThePageBefore) {
    for (const char *at : {"BEFORE_SCAN", "STATUS 4"}) {
        const std::size_t scans = beginning_with(scanner.targets(), "/cgi/scan").size();
        when(at, [&] { return skv_scan_soft_stop(engine.get()); });
        const std::size_t pages = beginning_with(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "SEQ_END").size();
        EXPECT_EQ(beginning_with(scanner.targets(), "/cgi/scan").size(), scans + pages) << at;
        when(at, [] { return 0; });
    }
}

TEST_F(ScanEngine, RepeatsAScanThatTimedOut) {
    scanner.on("/cgi/scan", {status("ERROR 08: User timeout"), OK});
    const events_t events = run(SKV_MODE_SCAN | SKV_MODE_IMAGE);
    EXPECT_TRUE(has(events, "STATUS 15"));
    EXPECT_TRUE(has(events, "AFTER_IMAGE"));

    // Unless the callback has enough of it. What it leaves must not let a soft stop break off an image.
    scanner.on("/cgi/scan", status("ERROR 08: User timeout"));
    when("STATUS 15", [] { return 1; });
    EXPECT_TRUE(has(run(SKV_MODE_SCAN), "ERROR 8"));
    when("BEFORE_IMAGE",
         [&] { return skv_scan_soft_stop(engine.get()) + skv_scan_batch_stop(engine.get()); });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "AFTER_IMAGE"));
}

TEST_F(ScanEngine, GoesOnUntilABatchStop) {
    skv_scan_set_scan_count(engine.get(), 2);
    int scans = 0;
    when("BEFORE_SCAN", [&] { return ++scans == 4 ? skv_scan_batch_stop(engine.get()) : 0; });
    const events_t events = run(SKV_MODE_SCAN | SKV_MODE_IMAGE, 7);
    EXPECT_EQ(scans, 4);
    EXPECT_EQ(beginning_with(events, "SCAN_SEQ_END").size(), 4U);
    EXPECT_TRUE(file_exists(dir / "00010.image"));

    skv_scan_set_scan_count(engine.get(), 0);
    run(SKV_MODE_IMAGE, -1);
    EXPECT_TRUE(file_exists(dir / "00011.image"));
    EXPECT_EQ(engine->image_nr, 12);
}

// --- Splitting, sides and formats -------------------------------------------------------------------------

TEST_F(ScanEngine, FetchesBothHalvesOfASplitScan) {
    scanner.on("/cgi/get", settings("splitting: auto\r\nsplitting_startpage: right\r\n"));
    std::vector<int> pages;
    when("AFTER_IMAGE", [&] { return pages.push_back(engine->split_page), 0; });
    run(SKV_MODE_SCAN | SKV_MODE_IMAGE);
    EXPECT_EQ(pages, (std::vector{2, 1}));

    // One half may be missing, not both.
    const scripted_reply none = status("ERROR 33: NO image available");
    scanner.on("/cgi/check", {none, OK});
    EXPECT_EQ(beginning_with(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "AFTER_IMAGE").size(), 1U);
    scanner.on("/cgi/check", none);
    EXPECT_TRUE(has(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "ERROR 33"));
    scanner.on("/cgi/check", {none, none, OK}); // there it is after all
    EXPECT_TRUE(has(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "AFTER_IMAGE"));
}

// The pedal is not pressed, and somebody has had enough: nothing is asked again. What was taken before is a
// sheet only when it is whole.
TEST_F(ScanEngine, NoStopWaitsForThePedal) {
    const scripted_reply waits = status("ERROR 08: User timeout");
    const struct {
        const char *at;
        std::vector<scripted_reply> scans;
        std::size_t images, sheets;
        events_t errors;
    } CASES[] = {{"STATUS 15", {waits}, 0, 1, {}},
                 {"SCAN_SEQ_START", {waits}, 0, 1, {}},
                 {"BEFORE_SCAN", {waits}, 0, 1, {}},
                 {"AFTER_IMAGE", {OK, waits}, 1, 0, {"ERROR 1037"}},
                 {"AFTER_IMAGE", {OK}, 2, 1, {}}};
    scanner.on("/cgi/get", settings("splitting: auto\r\nscanmode: wait\r\n"));
    for (int count : {0, 100})
        for (auto stop : {skv_scan_batch_stop, skv_scan_soft_stop})
            for (const auto &c : CASES) {
                SCOPED_TRACE(&c - CASES);
                skv_scan_set_scan_count(engine.get(), count);
                scanner.on("/cgi/scan", c.scans);
                when(c.at, [&] { return stop(engine.get()); });
                const std::size_t before = beginning_with(scanner.targets(), "/cgi/scan").size();
                const events_t events = run(SKV_MODE_SCAN | SKV_MODE_IMAGE);
                EXPECT_EQ(beginning_with(events, "SEQ_END").size(), c.images);
                EXPECT_EQ(beginning_with(events, "SCAN_SEQ_END").size(), c.sheets);
                EXPECT_EQ(beginning_with(events, "ERROR"), c.errors);
                EXPECT_EQ(beginning_with(scanner.targets(), "/cgi/scan").size() - before,
                          std::max<std::size_t>(c.images, 1) + !c.errors.empty());
                when(c.at, [] { return 0; });
            }
}

TEST_F(ScanEngine, FetchesAllImagesThatAScanAnnounces) {
    scanner.on("/cgi/scan", text_reply("Images: 2\r\nStatus: OK\r\n")); // the same two each time
    skv_scan_set_flags(engine.get(), 0x1); // tells the viewer after the scan, which must not hide the number
    EXPECT_EQ(beginning_with(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "AFTER_IMAGE").size(), 2U);
    EXPECT_TRUE(has(scanner.targets(), "/cgi/sendcmd?1+AppViewer+Viewer:ref"));
}

TEST_F(ScanEngine, EndsWhenAContinuousScannerIsEmpty) {
    scanner.on("/cgi/get", settings("scanmode: continuous\r\n"));
    scanner.on("/cgi/check", {OK, OK, status("ERROR 33: NO image available")});
    const events_t events = run(SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_CONTINUOUS);
    EXPECT_EQ(beginning_with(events, "AFTER_IMAGE").size(), 2U);
    EXPECT_EQ(engine->cont_count, 3);
}

TEST_F(ScanEngine, FetchesBothSides) {
    scanner.on("/cgi/get", settings("duplex: on\r\n"));
    skv_scan_add_par_image_front(engine.get(), "image_x:1");
    skv_scan_add_par_image_back(engine.get(), "image_x:2");
    scanner.on("/cgi/set-back", OK);
    std::vector<int> sides;
    when("AFTER_IMAGE", [&] { return sides.push_back(engine->side), 0; });
    run(SKV_MODE_IMAGE);
    EXPECT_EQ(sides, (std::vector{0, 1}));
    EXPECT_EQ(engine->scan_count_front, 1);
    EXPECT_EQ(engine->scan_count_back, 1);
    const events_t targets = scanner.targets();
    EXPECT_EQ(events_t(targets.end() - 5, targets.end()),
              (events_t{"/cgi/set?1+image_x:1", "/cgi/image?1", "/cgi/set-back?1+image_x:2",
                        "/cgi/image-back?1", "/cgi/skvclose?1"}));

    // Each run begins at the front, wherever the one before ended.
    when("AFTER_IMAGE", [&] { return engine->side; });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "ERROR 1"));
    when("AFTER_IMAGE", [] { return 0; });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "STATUS 12"));
}

TEST_F(ScanEngine, FetchesAPdfBesideItsImage) {
    scanner.on("/cgi/get", settings("fileformat: pdf\r\ncolormode: lineart\r\npdf_compr: g4\r\n"));
    scanner.on("/cgi/image",
               {body_reply("image/tiff", PAGE), body_reply("application/pdf", "%PDF-1.4 startxref 0 %%EOF")});
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE | SKV_MODE_KTL), "AFTER_SPECIAL"));
    EXPECT_EQ(read_file(dir / "00000.image"), PAGE);
    EXPECT_EQ(read_file(dir / "00000.pdf"), "%PDF-1.4 startxref 0 %%EOF");
    EXPECT_EQ(beginning_with(scanner.targets(), "/cgi/set"),
              (events_t{"/cgi/set?1+fileformat:tiff+tiff_compr:g4", "/cgi/set?1+fileformat:pdf"}));
    EXPECT_EQ(engine->format, 10);
}

TEST_F(ScanEngine, ClassifiesColourAndCompression) {
    const struct {
        const char *settings;
        int colormode, compr;
    } CASES[] = {
        {"colormode: grayscale", -1, -1},
        {"colormode: lineart\r\nfileformat: jpeg", 0, 1},
        {"colormode: photo\r\nfileformat: pdf\r\npdf_compr: none", 8, 0},
        {"colormode: truecolor\r\nfileformat: pdf", -3, -3},
        {"colormode: truecolor\r\nfileformat: tiff", -2, -2},
        {"colormode: indexed8\r\nfileformat: tiff\r\ntiff_compr: jpeg", 6, 1},
        {"colormode: grayscale\r\nfileformat: png", 0, 0},
    };
    for (const auto &[lines, colormode, compr] : CASES) {
        scanner.on("/cgi/get", settings(std::string(lines) + "\r\n"));
        run(SKV_MODE_KTL);
        EXPECT_EQ(engine->pdf_colormode, colormode) << lines;
        EXPECT_EQ(engine->pdf_compr, compr) << lines;
    }
}

TEST_F(ScanEngine, GentleStopsEndABatchRunWheneverTheyCome) {
    const struct {
        const char *at;
        int start_wait;
        std::size_t pages;
    } CASES[] = {
        {"AFTER_IMAGE", 0, 1}, {"BATCH_DELAY 1000000", 0, 1}, {"BATCH_START_DELAY 1000000", FOREVER, 0}};
    skv_scan_set_scan_count(engine.get(), 10000);
    skv_scan_set_batch_wait(engine.get(), FOREVER);
    for (auto stop : {skv_scan_batch_stop, skv_scan_soft_stop}) {
        for (const auto &c : CASES) {
            skv_scan_set_batch_start_wait(engine.get(), c.start_wait);
            when(c.at, [&] { return stop(engine.get()); });
            const events_t events = run(SKV_MODE_SCAN | SKV_MODE_IMAGE);
            EXPECT_EQ(beginning_with(events, "SEQ_END").size(), c.pages) << c.at;
            EXPECT_TRUE(has(events, "STATUS 12")) << c.at;
            when(c.at, [] { return 0; });
        }
    }
}

TEST_F(ScanEngine, UsesWhatCameWithAWarning) {
    const std::string warning = "Status: WARNING 140: x\r\n";
    scanner.on("/cgi/get", text_reply("duplex: on\r\n" + warning));
    scanner.on("/cgi/check", text_reply("image_w: 30\r\nimage_h: 20\r\n" + warning));
    std::vector<int> widths;
    when("AFTER_IMAGE", [&] { return widths.push_back(engine->image_width), 0; });
    EXPECT_TRUE(has(run(PAGE_MODE | SKV_MODE_SCAN), "WARNING 2000"));
    EXPECT_EQ(widths, (std::vector{30, 30}));
}

TEST_F(ScanEngine, IgnoresANegativeNumberOfImages) {
    scanner.on("/cgi/scan", text_reply("Images: -2147483648\r\nStatus: OK\r\n"));
    EXPECT_EQ(beginning_with(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "SEQ_END").size(), 1u);
}

TEST_F(ScanEngine, AnImageInPlaceOfThePdfIsAnError) {
    scanner.on("/cgi/get", settings("colormode: grayscale\r\nfileformat: pdf\r\n"));
    const events_t events = run(PAGE_MODE);
    EXPECT_TRUE(has(events, "ERROR 1008"));
    EXPECT_FALSE(has(events, "AFTER_SPECIAL"));
    EXPECT_FALSE(file_exists(dir / "00000.pdf"));
}

} // namespace
