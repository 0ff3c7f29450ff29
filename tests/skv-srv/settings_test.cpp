/*
 * Checks how settings are described, stored and reset through /cgi/get, /cgi/set and /cgi/reset. A
 * description has the form "name: value [enum] choices" or "name: value [range] low high", and
 * flags as well as other settings can change it or make it disappear. Most checks go through
 * described, which asks for one setting and returns its description without the name, so a stored
 * value is seen as a later client would see it.
 */
#include "test-support/skv_srv.h"

#include <algorithm>
#include <gtest/gtest.h>

using ktl::test::skv_srv;

namespace {

constexpr const char *ok = "Status: OK\r\n";

// What the service tells about one setting: its description without name and line end.
std::string described(const skv_srv &srv, const std::string &name) {
    // An example: "gamma: 17 [range] 10 25" and its line end have 25 characters. Leaving out the
    // name, the colon and blank, and the line end takes away 5 + 2 + 2, and 16 remain. A setting
    // that is not described gives an empty string.
    std::string reply = srv.get("/cgi/get?1+" + name).body;
    EXPECT_TRUE(reply.ends_with(ok)) << reply;
    reply.resize(reply.size() - std::string(ok).size());
    return reply.empty() ? "" : reply.substr(name.size() + 2, reply.size() - name.size() - 4);
}

TEST(SkvSrvSettings, DescribesWholeLists) {
    skv_srv srv;
    std::string all = srv.get("/cgi/get?1+settings").body;
    // The status line is counted, too.
    EXPECT_EQ(std::ranges::count(all, '\n'), 101);
    EXPECT_TRUE(all.starts_with("docsize: a4p [enum] user auto crop_deskew w36in"));
    EXPECT_NE(all.find("a0pr a1tl a1lt a1l"), all.npos);
    EXPECT_NE(
        all.find(
            "hlegpr h10in h20in h30in h40in h50in h60in\r\nautoformat_docsize: maxl [enum] maxl a3plusl\r\n"),
        all.npos);
    EXPECT_TRUE(
        all.ends_with("zum_test_enum: DieAntwort [enum] DieAntwort emum1 enum2 enum3\r\nStatus: OK\r\n"));

    std::string image = srv.get("/cgi/get?1+image_settings").body;
    EXPECT_EQ(std::ranges::count(image, '\n'), 21);
    EXPECT_EQ(srv.get("/cgi/get?1").body, ok);
    // Beside other names, "settings" does not stand for the whole list. Unknown names are left
    // out, and a repeated one is answered again.
    EXPECT_EQ(srv.get("/cgi/get?1+settings+gamma+nonsense+gamma").body,
              "gamma: 17 [range] 10 25\r\ngamma: 17 [range] 10 25\r\nStatus: OK\r\n");

    skv_srv rescan({"-image_enhancement"});
    // With this flag both lists are the same and contain nothing but rotation, image and fill
    // settings.
    for (const char *list : {"settings", "image_settings"})
        EXPECT_EQ(
            rescan.get(std::string("/cgi/get?1+") + list).body,
            "rotation: 0 [enum] 0 90 180 270\r\nimage_x: 0 [range] 0 43200\r\nimage_y: 0 [range] 0 1048576\r\n"
            "image_w: 0 [range] 0 43200\r\nimage_h: 0 [range] 0 1048576\r\nfill_x: 0 [range] 0 43200\r\n"
            "fill_y: 0 [range] 0 1048576\r\nfill_w: 0 [range] 0 43200\r\nfill_h: 0 [range] 0 1048576\r\n"
            "Status: OK\r\n");
    // Settings that are missing from the lists can still be asked for by name.
    EXPECT_EQ(described(rescan, "colormode"), "none [enum] none");
    // The current value need not be among the choices.
    EXPECT_EQ(described(rescan, "fileformat"), "tiff [enum] bmp");
}

TEST(SkvSrvSettings, FlagsAndSettingsChangeDescriptions) {
    skv_srv srv({"-dpi_mode", "-old_crop_deskew"});
    EXPECT_EQ(described(srv, "dpi_mode"), "fixed [enum] fixed flexible");
    EXPECT_EQ(described(srv, "autoformat_maxskew"), "0 [range] 0 40");
    EXPECT_TRUE(described(srv, "docsize").ends_with("hlegpl hlegpr"));

    skv_srv plain;
    // Without their flags these two are not described at all, but dpi_mode can still be set, as
    // the range of dpi shows below.
    EXPECT_EQ(described(plain, "dpi_mode"), "");
    EXPECT_EQ(described(plain, "autoformat_maxskew"), "");
    plain.get("/cgi/set?1+docmode:1+dpi_mode:flexible");
    EXPECT_EQ(described(plain, "docsize"), "a4p [enum] auto crop_deskew");
    EXPECT_EQ(described(plain, "dpi"), "300 [range] 200 900");
    plain.get("/cgi/set?1+docmode:6");
    EXPECT_EQ(described(plain, "docsize"), "a4p [enum] auto crop_deskew maxl maxp a4p");
    plain.get("/cgi/set?1+docmode:5");
    EXPECT_EQ(described(plain, "docsize"), "");
}

TEST(SkvSrvSettings, StoresWhatClientsSet) {
    skv_srv srv;
    // The cases run in this order on one service, so a refused value shows the one before:
    // "duplex:maybe" leaves "on". Numbers differ: "1x" gives 0 and does not keep -12, and so does
    // 9223372036854775808, which is one more than a signed 64-bit number can hold. Ranges are not
    // enforced, since -12 is stored although the range begins at 0.
    struct {
        const char *item, *name, *value;
    } cases[] = {
        {"gamma:20", "gamma", "20"},
        {"gamma:", "gamma", ""},
        {"gamma:1:2", "gamma", ""}, // not a name and a value
        {"gamma", "gamma", ""},
        {"xmp:a%20b c#d", "xmp", "a%20b c#d"}, // never decoded
        {"user_unit:mm+user_unit:x", "user_unit", "x"},
        {"contr:1", "bright", "127"},
        {"quality:high", "quality", "high"},
        {"duplex:on", "duplex", "on"},
        {"duplex:maybe", "duplex", "on"},
        {"splitting:left", "splitting", "left"},
        {"splitting:up", "splitting", "left"},
        {"image_x:12", "image_x", "12"},
        {"image_x:-12", "image_x", "-12"},
        {"image_x:1x", "image_x", "0"},
        {"image_x:9223372036854775808", "image_x", "0"},
        {"fill_color:#ff0000", "fill_color", "#ff0000"},
        {"3d_light:5+nonsense:1+pause_after_scan:0", "3d_light", "5"},
    };
    for (auto &each : cases) {
        // The reply is OK even if the item is unknown or its value is refused.
        EXPECT_EQ(srv.get(std::string("/cgi/set?1+") + each.item).body, ok) << each.item;
        std::string told = described(srv, each.name);
        // Cuts off the choices: "20 [range] 10 25" becomes "20".
        EXPECT_EQ(told.substr(0, told.find(" [")), each.value) << each.item;
    }
    EXPECT_TRUE(srv.wait_for_line("  Unknown setting nonsense 1"));
}

TEST(SkvSrvSettings, AFullFillTableTakesNoMore) {
    skv_srv srv;
    std::string items;
    // Each round sets two fields of an entry and then asks for the next one. The service has to
    // answer OK even when no entry is left.
    for (int i = 0; i < 105; i++)
        items += "+fill_x:7+fill_color:red+fill_next:";
    EXPECT_EQ(srv.get("/cgi/set?1" + items).body, ok);
    EXPECT_EQ(srv.get("/cgi/set?1+rectify_next:+rectify_next:+rectify_next:+rectify_next:+rectify_x1:3").body,
              ok);
    EXPECT_EQ(described(srv, "fill_x"), "7 [range] 0 43200");
}

TEST(SkvSrvSettings, ResetRestoresTheDefaults) {
    for (const char *reset : {"/cgi/reset?settings", "/cgi/reset.cgi?settings"}) {
        skv_srv srv;
        srv.get("/cgi/set?1+gamma:20+image_x:5+fill_x:9+pause_before_image:1");
        // Browsers send this header when a page of another site causes the request. It must be
        // refused, and the unchanged gamma proves that nothing was reset.
        EXPECT_EQ(srv.get(reset, "Sec-Fetch-Site: cross-site\r\n").body,
                  "Status: ERROR 0: Invalid Host, only localhost allowed\r\n");
        EXPECT_EQ(described(srv, "gamma"), "20 [range] 10 25");
        EXPECT_EQ(srv.get(reset).status, 200);
        EXPECT_EQ(described(srv, "gamma"), "17 [range] 10 25");
        EXPECT_EQ(described(srv, "image_x"), "0 [range] 0 43200");
        EXPECT_EQ(described(srv, "fill_x"), "9 [range] 0 43200"); // the tables and pauses stay
        EXPECT_EQ(described(srv, "pause_before_image"), "1 [range] 0 20");
    }
    skv_srv srv;
    // The reply repeats the argument, and the second line comes when the settings were really
    // reset.
    EXPECT_EQ(srv.get("/cgi/reset?settings").body,
              "Reset settings. settings\r\nReset settings.\r\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/cgi/reset").body, "Reset settings. \r\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/cgi/reset").header("Content-Type"), "text/plain; charset=utf-8");
}

TEST(SkvSrvSettings, ServesParameterFilesAsTheyAre) {
    skv_srv srv({"-par_file", "own.skv-par"});
    // A parameter file that was named but does not exist gives 404, not the built-in list.
    EXPECT_EQ(srv.get("/cgi/get?1+settings").status, 404);
    ktl::test::write_file(srv.folder() / "own.skv-par", "front\n");
    // The flag changes the name for the front. The back is still read from parameter.skv-par.
    ktl::test::write_file(srv.folder() / "parameter.skv-par", "back\n");
    // The content is the whole reply, without a status line behind it.
    EXPECT_EQ(srv.get("/cgi/get?1+settings").body, "front\n");
    EXPECT_EQ(srv.get("/cgi/get-back?1").body, "back\n");
}

} // namespace
