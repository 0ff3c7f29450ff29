// Whole scans from the simulated scanner.
#include "scan_engine.h"

#include "cfg/ktl_cfg.h"
#include "test-images/images.h"
#include "test-support/skv_srv.h"

#include <filesystem>

using namespace ktl::test;

namespace {

class ScanFromSimulator : public ScanEngine {
protected:
    ScanFromSimulator() {
        int width = 100;
        for (const char *name : {"image", "image.back", "image-auto-front", "image-auto-left",
                                 "image-auto-right", "image-auto-back", "preview", "preview.back"})
            write_jpeg(srv.folder() / (std::string(name) + ".jpg"), {.width = width++});
        skv_scan_set_host(engine.get(), srv.host());
    }

    // What the delivered file is a copy of.
    std::string source_of(const std::string &file) {
        const std::string bytes = read_file(dir / file);
        for (const auto &entry : std::filesystem::directory_iterator(srv.folder().path()))
            if (entry.path().extension() == ".jpg" && read_file(entry.path()) == bytes)
                return entry.path().stem();
        return "nothing";
    }

    skv_srv srv;
};

TEST_F(ScanFromSimulator, DeliversFrontsAndBacks) {
    skv_scan_add_par_scan(engine.get(), "duplex:on+fileformat:jpeg");
    skv_scan_set_scan_count(engine.get(), 2);
    int sheets = 0;
    when("BEFORE_SCAN", [&] { return ++sheets == 3 ? skv_scan_batch_stop(engine.get()) : 0; });
    const events_t events =
        run(SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_INFO | SKV_MODE_CHECK_IMAGE);
    EXPECT_TRUE(has(events, "STATUS 12"));
    for (int page = 0; page < 6; page++) {
        const std::string name = "0000" + std::to_string(page);
        EXPECT_EQ(source_of(name + ".image"), page % 2 ? "image.back" : "image");
        EXPECT_EQ(source_of(name + ".preview"), page % 2 ? "preview.back" : "preview");
        const auto info = ktl_cfg_open_read(dir / (name + ".info"));
        ASSERT_TRUE(info);
        EXPECT_EQ(ktl_cfg_id_get_int(&info->item, "side", -1), page % 2);
        EXPECT_EQ(ktl_cfg_id_get_int(&info->item, "image_width", 0), page % 2 ? 101 : 100);
    }
}

// The simulator plays three books: one page alone, two pages, and one page again.
TEST_F(ScanFromSimulator, DeliversTheHalvesOfSplitScans) {
    skv_scan_add_par_scan(engine.get(), "splitting:auto+fileformat:jpeg");
    events_t pages;
    when("AFTER_IMAGE", [&] {
        pages.push_back(source_of(std::filesystem::path(engine->tmp_image).filename()));
        return 0;
    });
    for (int book = 0; book < 3; book++)
        EXPECT_TRUE(has(run(SKV_MODE_SCAN | SKV_MODE_IMAGE, -1), "STATUS 12"));
    EXPECT_EQ(pages,
              (events_t{"image-auto-front", "image-auto-left", "image-auto-right", "image-auto-back"}));
    EXPECT_EQ(engine->image_nr, 4);
}

TEST_F(ScanFromSimulator, CutsPagesOutOfACapturedImage) {
    const std::string captured = dir / "captured \"1\" & 2.jpg";
    write_jpeg(captured, {.width = 100, .height = 60});
    tvk_skv_scan_t *scan = engine.get();
    skv_scan_set_rescan_image(scan, captured);
    skv_scan_add_par_list(scan, "parameter; settings \"parameter_list:reset\";");
    skv_scan_add_par_image(scan, "parameter; settings \"image_x:0+image_y:0+image_w:40+image_h:60\";");
    skv_scan_add_par_image(scan, "parameter; settings \"image_x:40+image_y:0+image_w:60+image_h:50\";");
    std::vector<std::pair<int, int>> sizes;
    when("INFO", [&] { return sizes.emplace_back(scan->image_width, scan->image_height), 0; });
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_INFO), "STATUS 12"));
    EXPECT_EQ(sizes, (std::vector<std::pair<int, int>>{{40, 60}, {60, 50}}));

    // Without the captured image the simulator would deliver the one before.
    skv_scan_set_rescan_image(scan, dir / std::string(3000, 'x'));
    EXPECT_TRUE(has(run(SKV_MODE_IMAGE), "ERROR 1041"));
}

TEST_F(ScanFromSimulator, WaitsForTheStartButton) {
    skv_scan_add_par_scan(engine.get(), "fileformat:jpeg");
    skv_scan_start(engine.get(), 0, SKV_MODE_EVENTS | SKV_MODE_IMAGE);
    EXPECT_TRUE(srv.wait_for_line("skvevents exit"));
    srv.type("s\n");
    EXPECT_TRUE(has(wait_for("STOP"), "AFTER_IMAGE"));
}

TEST_F(ScanFromSimulator, AScanIgnoresALeftOverRescanImage) {
    write_jpeg(dir / "old.jpg");
    skv_scan_set_rescan_image(engine.get(), dir / "old.jpg");
    skv_scan_add_par_scan(engine.get(), "fileformat:jpeg");
    EXPECT_TRUE(has(run(SKV_MODE_SCAN | SKV_MODE_IMAGE), "STATUS 12"));
    EXPECT_EQ(source_of("00000.image"), "image");
}

} // namespace
