// Engines that are started, stopped and freed by everybody at any time.
#include "scan_engine.h"

#include <random>
#include <thread>

using namespace ktl::test;

namespace {

TEST_F(ScanEngine, FreeWaitsForTheStopCallback) {
    bool returned = false;
    when("STOP", [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        returned = true;
        return 0;
    });
    scanner.on("/cgi/scan", scripted_reply{.end = scripted_reply::hold});
    skv_scan_start(engine.get(), 0, SKV_MODE_SCAN);
    wait_for_request("/cgi/scan", 0);
    EXPECT_EQ(skv_scan_free(std::move(engine)), 0);
    EXPECT_TRUE(returned);
}

TEST_F(ScanEngine, FreeEndsAlsoWhatBeginsMeanwhile) {
    // The scanner falls silent when it is to scan and to close, and a callback starts the next run.
    const scripted_reply silence{.end = scripted_reply::hold};
    scanner.on("/cgi/scan", silence);
    scanner.on("/cgi/skvclose", {silence, silence, OK});
    when("STOP", [this, scan = engine.get(), again = true]() mutable {
        return std::exchange(again, false) ? skv_scan_start(scan, 0, SKV_MODE_SCAN) : 0;
    });
    skv_scan_start(engine.get(), 0, SKV_MODE_SCAN);
    wait_for_request("/cgi/scan", 0);
    EXPECT_EQ(skv_scan_free(std::move(engine)), 0);
}

TEST_F(ScanEngine, OneStopIsEnoughWhenTheScannerFallsSilent) {
    for (const char *path : {"/cgi/scan", "/cgi/skvclose"})
        scanner.on(path, scripted_reply{.end = scripted_reply::hold});
    skv_scan_start(engine.get(), 0, SKV_MODE_SCAN);
    wait_for_request("/cgi/scan", 0);
    skv_scan_stop(engine.get());
    wait_for("STOP");
}

TEST_F(ScanEngine, NextRunBeginsAfterTheStopCallback) {
    bool again = true;
    std::atomic<bool> in_callback{false};
    when("STOP", [&] {
        if (std::exchange(again, false)) {
            in_callback = true;
            EXPECT_EQ(skv_scan_start(engine.get(), 0, SKV_MODE_IMAGE), 0);
            // Time for the new run to come too early.
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            in_callback = false;
        }
        return 0;
    });
    when("START", [&] {
        EXPECT_FALSE(in_callback);
        return 0;
    });
    run(SKV_MODE_IMAGE);
    EXPECT_TRUE(has(wait_for("STOP"), "AFTER_IMAGE"));
}

TEST_F(ScanEngine, CallbackMayDropTheEngine) {
    const std::weak_ptr<tvk_skv_t> session = engine->skv; // the last thing that an engine lets go
    when("AFTER_IMAGE", [&] {
        EXPECT_EQ(skv_scan_free(std::move(engine)), 1);
        return 0;
    });
    const events_t events = run(SKV_MODE_IMAGE);
    EXPECT_FALSE(has(events, "SEQ_END"));
    while (!session.expired())
        std::this_thread::yield();
}

TEST_F(ScanEngine, StopLeavesALockedEngineAlone) {
    EXPECT_EQ(skv_scan_lock(engine.get()), 0);
    EXPECT_EQ(skv_scan_lock(engine.get()), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_start(engine.get(), 0, SKV_MODE_IMAGE), SKV_SCAN_BUSY);
    for (auto stop : {skv_scan_stop, skv_scan_soft_stop, skv_scan_batch_stop})
        EXPECT_EQ(stop(engine.get()), 0);
    EXPECT_FALSE(skv_get_stop(engine->skv.get()));
    EXPECT_EQ(skv_scan_unlock(engine.get()), 0);
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "AFTER_IMAGE"));
}

// Two threads and a callback start and stop an engine without any order. Each run ends with its stop
// callback, a page that is reported is complete, and in the end the engine scans as if nothing had been.
void torment_engine(std::mt19937 &random) {
    const temp_dir dir;
    scripted_scanner scanner;
    scanner.on("/cgi/skvinfo", text_reply("FirmwareVersion: 6.70\r\nStatus: OK\r\n"));
    scanner.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
    for (const char *path : {"/cgi/scan", "/cgi/sendcmd", "/cgi/skvclose", "/cgi/set", "/cgi/check"})
        scanner.on(path, OK);
    scanner.on("/cgi/events", text_reply("scanner: ExternalScanRequest\r\nStatus: OK\r\n"));
    scanner.on("/cgi/get", text_reply("splitting: auto\r\nStatus: OK\r\n"));
    scanner.on("/cgi/image", body_reply("image/pnm", PAGE));

    auto engine = skv_scan_new(scanner.host(), nullptr, nullptr);
    tvk_skv_scan_t *scan = engine.get();
    std::atomic<int> started{0}, ended{0}, images{0};
    skv_scan_set_tmp_dir(scan, dir.path());
    skv_scan_set_scan_count(scan, static_cast<int>(random() % 3));
    skv_scan_set_callback(scan, SKV_START_FUNC, [&](auto &) { return started++, 0; });
    skv_scan_set_callback(scan, SKV_STOP_FUNC, [&](auto &) { return ended++, 0; });
    skv_scan_set_callback(scan, SKV_AFTER_IMAGE_FUNC, [&](auto &) {
        EXPECT_EQ(read_file(scan->tmp_image), PAGE);
        return images++, 0;
    });
    skv_scan_set_callback(scan, SKV_STATUS_FUNC, [scan, stopping = static_cast<int>(random() % 40)](auto &) {
        return scan->status == stopping ? skv_scan_stop(scan) : 0;
    });

    const auto act = [scan](std::mt19937 own) {
        for (int turn = 0; turn < 6; turn++) {
            switch (own() % 6) {
            case 0:
                skv_scan_stop(scan);
                break;
            case 1:
                skv_scan_soft_stop(scan);
                break;
            case 2:
                skv_scan_batch_stop(scan);
                break;
            case 3:
                skv_scan_set_prefix(scan, "ktl-");
                break;
            default:
                skv_scan_start(
                    scan, 0, SKV_MODE_IMAGE | SKV_MODE_INFO | (own() % 2 ? SKV_MODE_SCAN : SKV_MODE_EVENTS));
            }
            std::this_thread::sleep_for(std::chrono::microseconds(own() % 20000));
        }
    };
    std::thread other(act, std::mt19937(random()));
    act(std::mt19937(random()));
    other.join();

    const auto wait_for_end = [scan] {
        while (skv_scan_busy(scan))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    if (random() % 2) {
        skv_scan_stop(scan);
        wait_for_end();
        images = 0;
        skv_scan_set_callback(scan, SKV_STATUS_FUNC, nullptr);
        skv_scan_set_scan_count(scan, 0);
        EXPECT_EQ(skv_scan_start(scan, 0, SKV_MODE_SCAN | SKV_MODE_IMAGE), 0);
        wait_for_end();
        EXPECT_EQ(images, 2);
    }
    EXPECT_EQ(skv_scan_free(std::move(engine)), 0);
    EXPECT_EQ(started, ended);
}

TEST(ScanEngines, SurviveRandomStartsStopsAndFrees) {
    std::vector<std::jthread> threads;
    for (unsigned seed = 0; seed < 8; seed++)
        threads.emplace_back([seed] {
            std::mt19937 random(seed);
            for (int round = 0; round < 40; round++)
                torment_engine(random);
        });
}

} // namespace
