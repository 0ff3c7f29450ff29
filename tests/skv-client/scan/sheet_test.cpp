// A sheet is one thing: scanned with the settings that were asked for, in one session, and all of it fetched.
#include "scan_engine.h"

using namespace ktl::test;

namespace {

constexpr unsigned PAGE_MODE = SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_CHECK_PREVIEW
                               | SKV_MODE_CHECK_IMAGE | SKV_MODE_KTL;

scripted_reply status(const std::string &what) {
    return text_reply("Status: " + what + "\r\n");
}
const scripted_reply FORGOTTEN = status("ERROR 02: Invalid Session ID"),
                     WAITS = status("ERROR 08: User timeout");

events_t beginning_with(events_t events, std::string_view begin) {
    std::erase_if(events, [&](const std::string &event) { return !event.starts_with(begin); });
    return events;
}

class Sheet : public ScanEngine {
protected:
    Sheet() {
        skv_scan_add_par_scan(engine.get(), "dpi:300");
        skv_scan_add_par_list(engine.get(), "bright:1");
    }
    // Each opening gives the next number.
    void number_sessions() {
        scanner.on("/cgi/skvopen",
                   {text_reply("ID: 1\r\nStatus: OK\r\n"), text_reply("ID: 2\r\nStatus: OK\r\n")});
    }
    std::size_t count(std::string_view path) { return beginning_with(scanner.targets(), path).size(); }
};

TEST_F(Sheet, AForgottenSessionIsOpenedAnewOnlyBeforeTheScan) {
    const struct {
        const char *path;
        std::vector<scripted_reply> replies;
        bool costs_the_sheet;
    } CASES[] = {{"/cgi/set?1+dpi:300", {FORGOTTEN}, false},
                 {"/cgi/set?1+bright:1", {FORGOTTEN}, false},
                 {"/cgi/get?1", {FORGOTTEN}, false},
                 {"/cgi/scan?1", {FORGOTTEN}, false},
                 {"/cgi/scan?1", {WAITS, FORGOTTEN}, false},
                 {"/cgi/scan?1", {OK, FORGOTTEN}, true}, // for the second image
                 {"/cgi/check?1+preview", {FORGOTTEN}, true},
                 {"/cgi/check?1+image", {FORGOTTEN}, true},
                 {"/cgi/preview?1", {FORGOTTEN}, true},
                 {"/cgi/image?1", {FORGOTTEN}, true}};
    for (const auto &[path, replies, costs_the_sheet] : CASES) {
        SCOPED_TRACE(&replies - &CASES[0].replies);
        work();
        number_sessions();
        scanner.on("/cgi/get", text_reply("splitting: auto\r\nStatus: OK\r\n"));
        scanner.on(path, replies);
        const std::size_t seen = scanner.targets().size();
        const events_t events = run(PAGE_MODE);
        events_t targets = scanner.targets();
        targets.erase(targets.begin(), targets.begin() + long(seen));
        EXPECT_EQ(beginning_with(events, "ERROR"), costs_the_sheet ? events_t{"ERROR 2"} : events_t());
        EXPECT_EQ(has(events, "SCAN_SEQ_END"), !costs_the_sheet);
        EXPECT_EQ(beginning_with(targets, "/cgi/skvopen").size(), costs_the_sheet ? 1U : 2U);
        if (!costs_the_sheet) {
            const auto at = [&](const char *target) { return std::ranges::find(targets, target); };
            EXPECT_LT(at("/cgi/set?2+dpi:300"), at("/cgi/set?2+bright:1"));
            EXPECT_LT(at("/cgi/set?2+bright:1"), at("/cgi/scan?2"));
            EXPECT_NE(at("/cgi/scan?2"), targets.end());
            EXPECT_EQ(beginning_with(events, "AFTER_IMAGE").size(), 2U);
            // Once for the settings, and then only what the scanner has taken.
            EXPECT_EQ(std::ranges::count(events, "STATUS 0"), 3);
        }
        scanner.on(path, std::vector<scripted_reply>()); // not for the next case
    }
}

TEST_F(Sheet, IsNotScannedWithTheSettingsOfSomebodyElse) {
    const auto http = [](const std::string &code) {
        return scripted_reply{.bytes = "HTTP/1.0 " + code + " x\r\n\r\n"};
    };
    const struct {
        scripted_reply reply;
        int error; // 0: tolerated
    } CASES[] = {{status("ERROR 10: Out of range"), 0},
                 {status("ERROR 11: No such setting"), 0},
                 {status("ERROR 12: Docsize"), 0},
                 {status("ERROR 14: Conflict"), 0},
                 {status("ERROR 30: File format"), 0},
                 {status("WARNING 140: x"), 0},
                 {http("404"), 0},
                 {http("501"), 0},
                 {status("ERROR 01: In use"), 1},
                 {status("ERROR 09: Warm up"), 9},
                 {status("ERROR 18: Paper jam"), 18},
                 {status("ERROR 77: Whatever"), 2001},
                 {http("408"), 1505},
                 {http("500"), 1500},
                 {body_reply("text/html", "<html>Please log in</html>"), 1032},
                 {{.bytes = "HTTP/1.0 200 OK\r\n\r\n"}, 1040}};
    for (const auto &[reply, error] : CASES) {
        scanner.on("/cgi/set", reply);
        const std::size_t scans = count("/cgi/scan");
        EXPECT_EQ(beginning_with(run(PAGE_MODE), "ERROR"),
                  error ? events_t{"ERROR " + std::to_string(error)} : events_t())
            << reply.bytes;
        EXPECT_EQ(count("/cgi/scan") - scans, error ? 0U : 1U) << reply.bytes;
    }
}

TEST_F(Sheet, IsThereOnlyWhenTheScannerSaysSo) {
    for (const auto &reply : {body_reply("text/html", "<html>Please log in</html>"),
                              scripted_reply{.bytes = "HTTP/1.0 200 OK\r\n\r\n"}}) {
        scanner.on("/cgi/scan", reply);
        const events_t events = run(PAGE_MODE);
        EXPECT_EQ(beginning_with(events, "ERROR").size(), 1U);
        EXPECT_EQ(count("/cgi/image"), 0U);
    }
}

TEST_F(Sheet, OtherSettingsThanAskedForAreToldOnceARun) {
    const struct {
        const char *wanted, *real, *details;
    } CASES[] = {
        {"dpi:300+colormode:truecolor", "dpi: 200 [enum]\r\ncolormode: lineart",
         "dpi: 300 -> 200\ncolormode: truecolor -> lineart"},
        {"docsize:a4p+fileformat:jpeg", "docsize: A4P\r\nfileformat: tiff", "fileformat: jpeg -> tiff"},
        {"docsize:user+user_w:5000", "docsize: user\r\nuser_w: 3000", "user_w: 5000 -> 3000"},
        {"docsize:user+user_w:5000", "docsize: user\r\nuser_w: 4999", ""}, // rounded
        {"docsize:user+user_w:210", "docsize: user\r\nuser_w: 210.0", ""},
        {"docsize:a4p+user_w:5000", "docsize: a4p\r\nuser_w: 3000", ""},
        {"dpi:300+bright:1", "bright: 2", ""}};
    skv_scan_del_par_list(engine.get());
    skv_scan_set_scan_count(engine.get(), 100);
    for (const auto &[wanted, real, details] : CASES) {
        SCOPED_TRACE(wanted);
        scanner.on("/cgi/get", text_reply(std::string(real) + "\r\nStatus: OK\r\n"));
        skv_scan_del_par_scan(engine.get());
        skv_scan_add_par_scan(engine.get(), wanted);
        std::string told;
        when("WARNING 1057", [&] { return told += engine->warnings.at(0).details, 0; });
        int sheets = 0;
        when("BEFORE_SCAN", [&] { return ++sheets == 3 ? skv_scan_batch_stop(engine.get()) : 0; });
        const events_t events = run(PAGE_MODE);
        EXPECT_EQ(told, details);
        EXPECT_EQ(beginning_with(events, "SCAN_SEQ_END").size(), 3U);
        when("BEFORE_SCAN", [] { return 0; });
    }
}

TEST_F(Sheet, WarningsComeOnceASheetAndLastingOnesOnceARun) {
    const scripted_reply low_light = text_reply("image_w: 30\r\nStatus: WARNING 144: Light: low\r\n"),
                         no_white = text_reply("dpi: 300\r\nStatus: WARNING 160: no data\r\n"),
                         crooked = text_reply("Status: WARNING 180: deskew\r\n");
    scanner.on("/cgi/check", low_light);
    scanner.on("/cgi/get", no_white);
    scanner.on("/cgi/scan", crooked);
    skv_scan_set_scan_count(engine.get(), 100);
    events_t boxes;
    for (const char *last : {"WARNING 144", "WARNING 180"})
        when(last, [&] {
            boxes.push_back(skv_scan_warnings_text(*engine, [](int code) { return std::to_string(code); }));
            return 0;
        });
    int sheets = 0;
    when("BEFORE_SCAN", [&] { return ++sheets == 2 ? skv_scan_batch_stop(engine.get()) : 0; });
    const events_t events = run(PAGE_MODE);
    EXPECT_EQ(boxes, (events_t{"2000:\nno data\n\n180:\ndeskew\n\n144:\nLight\nlow", "180:\ndeskew"}));
    // Behind the sheet that they belong to, and the last without keeping others from the scanner.
    EXPECT_EQ(beginning_with(events, "WARNING").size(), 2U);
    EXPECT_LT(std::ranges::find(events, "SCAN_SEQ_END"), std::ranges::find(events, "WARNING 144"));
    EXPECT_LT(std::ranges::find(events, "STATUS 12"), std::ranges::find(events, "WARNING 180"));

    when("WARNING 144", [] { return 1; }); // no further sheet
    sheets = 100;
    EXPECT_EQ(beginning_with(run(PAGE_MODE), "SCAN_SEQ_END").size(), 1U);
}

TEST_F(Sheet, AnotherScannerAtTheAddressIsNotUsed) {
    const struct {
        std::vector<std::string> stored;
        bool is_used;
    } CASES[] = {{{"001122334455"}, true},
                 {{"AABBCCDDEEFF", "001122334455"}, true},
                 {{""}, true},
                 {{"unknown_addr"}, true},
                 {{"AABBCCDDEEFF"}, false}};
    for (const auto &[stored, is_used] : CASES) {
        skv_scan_set_hardware(engine.get(), stored);
        const std::size_t sessions = count("/cgi/skvopen");
        EXPECT_EQ(beginning_with(run(PAGE_MODE), "ERROR"), is_used ? events_t() : events_t{"ERROR 1059"})
            << stored[0];
        EXPECT_EQ(count("/cgi/skvopen") - sessions, is_used ? 1U : 0U);
    }
    // Also when it comes in the middle of a batch, behind a session that lapsed.
    skv_scan_set_hardware(engine.get(), {"001122334455"});
    number_sessions();
    scanner.on("/cgi/scan", FORGOTTEN);
    when("BEFORE_SCAN", [&] {
        return scanner.on("/cgi/skvinfo", text_reply("hostname: MODEL-aabbccddeeff\r\nStatus: OK\r\n")), 0;
    });
    EXPECT_EQ(beginning_with(run(PAGE_MODE), "ERROR"), events_t{"ERROR 1059"});
}

TEST_F(Sheet, FewerLinesThanAnnouncedAreTold) {
    const struct {
        const char *size, *docsize;
        bool is_told;
    } CASES[] = {{"image_w: 16\r\nimage_h: 8\r\n", "a4p", false},
                 {"image_w: 16\r\nimage_h: 12\r\n", "a4p", true},
                 {"image_w: 16\r\nimage_h: 12\r\n", "auto", false},
                 {"image_w: 16\r\nimage_h: 12\r\n", "crop_deskew", false},
                 {"image_w: 8\r\nimage_h: 16\r\n", "a4p", false}}; // turned
    for (const auto &[size, docsize, is_told] : CASES) {
        scanner.on("/cgi/check", text_reply(std::string(size) + "Status: OK\r\n"));
        scanner.on("/cgi/get", text_reply("docsize: " + std::string(docsize) + "\r\nStatus: OK\r\n"));
        const events_t events = run(PAGE_MODE);
        EXPECT_EQ(has(events, "WARNING 1058"), is_told) << size << docsize;
        EXPECT_TRUE(has(events, "SCAN_SEQ_END"));
    }
}

} // namespace
