// What is set on an engine, what it writes about a page, and how large a scanner can scan.
#include "scan_engine.h"

#include "cfg/ktl_cfg.h"
#include "skv-client/parameters/skv_user_par.h"

using namespace ktl::test;

namespace {

TEST_F(ScanEngine, RefusesEveryChangeWhileItRuns) {
    scanner.on("/cgi/scan", scripted_reply{.end = scripted_reply::hold});
    tvk_skv_scan_t *scan = engine.get();
    ASSERT_EQ(skv_scan_start(scan, 0, SKV_MODE_SCAN), 0);
    EXPECT_EQ(skv_scan_busy(scan), 1);
    EXPECT_EQ(skv_scan_start(scan, 0, SKV_MODE_SCAN), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_lock(scan), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_set_prefix(scan, "new"), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_add_par_scan(scan, "dpi:300"), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_del_par_all(scan), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_reset(scan), SKV_SCAN_BUSY);
    EXPECT_EQ(skv_scan_set_scan_count(scan, -5), 0);
    skv_scan_stop(scan);
    wait_for("STOP");
    EXPECT_EQ(skv_scan_busy(scan), 0);
    EXPECT_FALSE(scan->tmp_prefix);
}

TEST_F(ScanEngine, RefusesWhatMakesNoSense) {
    tvk_skv_scan_t *scan = engine.get();
    EXPECT_EQ(skv_scan_set_callback(scan, SKV_CALLBACKS, nullptr), SKV_SCAN_NO_SLOT);
    EXPECT_EQ(skv_scan_set_callback(scan, -1, nullptr), SKV_SCAN_NO_SLOT);
    EXPECT_EQ(skv_scan_set_tmp_dir(scan, nullptr), SKV_SCAN_NO_DIR);
    write_file(dir / "file", "");
    EXPECT_EQ(skv_scan_set_tmp_dir(scan, dir / "file/dir"), SKV_SCAN_NO_DIR);
    EXPECT_EQ(skv_scan_set_host(scan, nullptr), SKV_SCAN_NO_HOST);
    EXPECT_EQ(skv_scan_set_skv(scan, nullptr), SKV_SCAN_NO_HOST);
    EXPECT_EQ(skv_scan_change_host(scan, 3), SKV_API_ERR_UNKNOWN_HOST);
    EXPECT_EQ(skv_scan_set_info(scan, "name", nullptr), SKV_SCAN_NULL);
    EXPECT_EQ(skv_scan_add_par_scan(scan, nullptr), SKV_SCAN_NULL);
    EXPECT_EQ(skv_scan_start(nullptr, 0, 0), SKV_SCAN_NULL);
    EXPECT_EQ(skv_scan_busy(scan), 0); // and is free again each time
}

TEST(ScanParameters, ReadsParameterLines) {
    const struct {
        const char *text;
        int side; // -1: adds nothing
        const char *par_str, *info;
    } CASES[] = {
        {"fileformat:tiff", 1, "fileformat:tiff", nullptr},
        {"parameter; settings \"parameter_list:reset\";", 1, "parameter_list:reset", nullptr},
        {"parameter; back; settings \"image_x:0+image_y:0\"; info_file \"string masking_name \\\"A\\\"\";", 1,
         "image_x:0+image_y:0", "string masking_name \"A\""},
        {"parameter; settings \"a:1\"; front; info_file \"int x 1\"; new thing; info_file \"int y 2\"; settings \"a:2\"",
         0, "a:2", "int x 1\nint y 2"},
        {"parameter; front; info_file \"int x 1\";", -1, nullptr, nullptr},
    };
    for (const auto &[text, side, par_str, info] : CASES) {
        SCOPED_TRACE(text);
        tvk_skv_scan_par_t list;
        EXPECT_EQ(skv_scan_par_add_par_str(&list, text, 1), 0);
        ASSERT_EQ(list.par_list.size(), side < 0 ? 0U : 1U);
        if (side < 0)
            continue;
        EXPECT_EQ(list.par_list[0].side, side);
        EXPECT_EQ(list.par_list[0].par_str, par_str);
        EXPECT_EQ(cstr(list.par_list[0].par_info), info);
    }
}

TEST_F(ScanEngine, TakesScanParametersInTurn) {
    for (const char *par : {"dpi:1", "dpi:2", "dpi:3"})
        skv_scan_add_par_scan(engine.get(), par);
    int scans = 0;
    when("BEFORE_SCAN", [&] { return ++scans == 4 ? skv_scan_batch_stop(engine.get()) : 0; });
    run(SKV_MODE_SCAN);
    events_t sent = scanner.targets();
    std::erase_if(sent, [](const std::string &target) { return !target.starts_with("/cgi/set"); });
    EXPECT_EQ(sent,
              (events_t{"/cgi/set?1+dpi:1", "/cgi/set?1+dpi:2", "/cgi/set?1+dpi:3", "/cgi/set?1+dpi:1"}));
}

TEST_F(ScanEngine, PutsEachKindOfFileInItsFolder) {
    skv_scan_set_capture_dir(engine.get(), dir / "capture/new", 0x1);
    skv_scan_set_prefix(engine.get(), "ktl-");
    run(SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_THUMBNAIL | SKV_MODE_INFO, 7);
    for (const char *file :
         {"capture/new/ktl-00007.image", "ktl-00007.preview", "ktl-00007.thumbnail", "ktl-00007.info"})
        EXPECT_TRUE(file_exists(dir / file)) << file;
}

// --- Info file --------------------------------------------------------------------------------------------

TEST_F(ScanEngine, DescribesEachPageInAnInfoFile) {
    scanner.on("/cgi/skvinfo",
               text_reply("hostname: MODEL-001122334455\r\ndevicename: the%20%22big%22%5C%20one\r\n"
                          "FirmwareVersion: 6.30\r\nDeviceType: 3\r\nStatus: OK\r\n"));
    scanner.on("/cgi/get", text_reply("dpi: 300\r\nname: \"x\"\r\nStatus: OK\r\n"));
    scanner.on("/cgi/check",
               text_reply("image_w: 16\r\nimage_h: 8\r\ndpi: 200\r\nppi: 300\r\nStatus: OK\r\n"));
    tvk_skv_scan_t *scan = engine.get();
    skv_scan_set_info(scan, "job_create_time", 1234567890);
    skv_scan_set_info(scan, "workstation_id", "a \"b\"");
    skv_scan_add_par_image(scan,
                           "parameter; settings \"image_x:0\"; info_file \"string masking_name \\\"A\\\"\";");
    skv_scan_add_par_image(scan, "image_x:1");
    run(SKV_MODE_CHECK_IMAGE | SKV_MODE_IMAGE | SKV_MODE_INFO);

    const auto first = ktl_cfg_open_read(dir / "00000.info");
    const auto second = ktl_cfg_open_read(dir / "00001.info");
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->error, 0);
    EXPECT_EQ(first->version, 2);
    const auto text = [&](const char *id) { return ktl_cfg_id_get_str(&first->item, id, "missing"); };
    EXPECT_EQ(text("scanner_device_name"), "the \"big\"\\ one");
    EXPECT_EQ(text("scanner_host_name"), "MODEL-001122334455");
    EXPECT_EQ(text("mac_address"), "001122334455");
    EXPECT_EQ(text("scanner_address"), scanner.host());
    EXPECT_EQ(text("proxy"), "none");
    EXPECT_EQ(text("settings"), "dpi:300+name:\"x\"");
    EXPECT_EQ(text("format"), "pgm");
    EXPECT_EQ(text("workstation_id"), "a \"b\"");
    EXPECT_EQ(text("masking_name"), "A");
    EXPECT_EQ(text("side_str"), "simplex");
    EXPECT_NE(text("skv_xmp_name_space").find("<skv:dpi>300</skv:dpi>\n"), std::string::npos);
    const std::pair<const char *, int> NUMBERS[] = {{"job_create_time", 1234567890},
                                                    {"device_type", 3},
                                                    {"format_id", 2},
                                                    {"image_size", int(PAGE.size())},
                                                    {"image_width", 16},
                                                    {"image_height", 8},
                                                    {"image_x_dpi", 200},
                                                    {"image_pwidth", 3},
                                                    {"scan_count_start", 1},
                                                    {"scan_count_front", 0},
                                                    {"continuous_counter_start", 1}};
    for (const auto &[id, value] : NUMBERS)
        EXPECT_EQ(ktl_cfg_id_get_int(&first->item, id, -99), value) << id;

    EXPECT_EQ(ktl_cfg_id_get_str(&second->item, "masking_name", "missing"), "missing");
    EXPECT_EQ(ktl_cfg_id_get_int(&second->item, "scan_count_start", -99), 0);
    EXPECT_EQ(ktl_cfg_id_get_int(&second->item, "scan_count_front", -99), 1);
    EXPECT_EQ(ktl_cfg_id_get_int(&second->item, "continuous_counter_start", -99), 0);
}

TEST_F(ScanEngine, NamesAScannerAfterItsHost) {
    const std::pair<const char *, const char *> CASES[] = {{"MODEL-001122334455", "MODEL"},
                                                           {"-001122334455", "unknown_scanner_device_name"}};
    for (const auto &[host, name] : CASES) {
        scanner.on("/cgi/skvinfo", text_reply("hostname: " + std::string(host) + "\r\nStatus: OK\r\n"));
        skv_scan_set_host(engine.get(), scanner.host());
        run(SKV_MODE_INFO);
        EXPECT_EQ(ktl_cfg_id_get_str(&ktl_cfg_open_read(dir / "00000.info")->item, "scanner_device_name", ""),
                  name);
    }
}

// --- The area that can be scanned -------------------------------------------------------------------------

class ScanArea : public ScanEngine {
protected:
    static scripted_reply size(int w, int h) {
        return text_reply("image_w: " + std::to_string(w) + "\r\nimage_h: " + std::to_string(h)
                          + "\r\nStatus: OK\r\n");
    }
    skv_user_par_t area;
};

TEST_F(ScanArea, IsMeasuredInEveryUnit) {
    const struct {
        int unit, step, w, h, x_min;
        const char *host;
    } CASES[] = {{0, 5, 432, 559, 0, "MODEL-001122334455"},
                 {0, 5, 432, 559, -216, "TQ4-001122334455"},
                 {SKV_UNIT_MIL, 196, 17000, 22000, 0, "MODEL-001122334455"},
                 {SKV_UNIT_PIXEL, 59, 5100, 6600, 0, "MODEL-001122334455"}};
    for (const auto &[unit, step, w, h, x_min, host] : CASES) {
        SCOPED_TRACE(unit);
        scanner.on("/cgi/skvinfo", text_reply("hostname: " + std::string(host) + "\r\nStatus: OK\r\n"));
        scanner.on("/cgi/get", text_reply("rotation: 90 [enum] 0 90 180 270\r\nStatus: OK\r\n"));
        scanner.on("/cgi/check", {OK, size(5100, 6600), size(1500, 1500)});
        ASSERT_EQ(skv_get_user_par(scanner.host(), nullptr, unit, area), 0);
        EXPECT_EQ(area.rot_corr, 90);
        EXPECT_EQ(area.user_w_min, step);
        EXPECT_EQ(area.user_w_max, w);
        EXPECT_EQ(area.user_h_max, h);
        EXPECT_EQ(area.user_x_min, x_min);
        EXPECT_EQ(area.user_x_max, w + x_min);
        EXPECT_EQ(area.dpi_w, 300);
    }
}

TEST_F(ScanArea, IsMeasuredByScanningWhereNothingElseHelps) {
    scanner.on("/cgi/check", scripted_reply{.bytes = "HTTP/1.0 404 Not Found\r\n\r\n"});
    scanner.on("/cgi/scan", {text_reply("Status: ERROR 09: Warmup\r\n"), size(5100, 6600), size(1500, 1500)});
    EXPECT_EQ(skv_get_user_par(scanner.host(), nullptr, 0, area), 0);
    EXPECT_EQ(area.user_w_max, 432);
    EXPECT_TRUE(has(scanner.targets(), "/cgi/set?1+colormode:grayscale"));
}

TEST_F(ScanArea, IsUnknownWithoutAMeasurement) {
    EXPECT_EQ(skv_get_user_par(nullptr, nullptr, 0, area), 1);
    const scripted_reply refusal = text_reply("Status: ERROR 18: Paper jam\r\n");
    scanner.on("/cgi/check", {OK, size(5100, 6600), refusal});
    EXPECT_EQ(skv_get_user_par(scanner.host(), nullptr, 0, area), 3);
    scanner.on("/cgi/check", {OK, size(5100, 6600), size(0, 0)});
    EXPECT_EQ(skv_get_user_par(scanner.host(), nullptr, 0, area), 3);
    EXPECT_EQ(scanner.targets().back(), "/cgi/skvclose?1");
    scanner.on("/cgi/skvopen", refusal);
    EXPECT_EQ(skv_get_user_par(scanner.host(), nullptr, 0, area), 2);
    scanner.on("/cgi/skvinfo", scripted_reply{.end = scripted_reply::reset});
    EXPECT_EQ(skv_get_user_par(scanner.host(), nullptr, 0, area), 4);
}

TEST(ScannerFiles, AreNamedAfterModelAndFirmware) {
    const auto s = skv_new_req();
    EXPECT_EQ(skv_check_par_gen_filename(s.get(), nullptr), "DUMMY-000.ktl-par");
    s->info.r_hostname = "MODEL-001122334455";
    s->info.firmware_version = "6.70";
    EXPECT_EQ(skv_check_par_gen_filename(s.get(), "/dir"), "/dir/MODEL-6.70.ktl-par");
    s->info.r_hostname = "../../../001122334455";
    EXPECT_EQ(skv_check_par_gen_filename(s.get(), "/dir"), "/dir/DUMMY-6.70.ktl-par");
}

} // namespace
