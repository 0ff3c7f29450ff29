#include "base/process/child.h"
#include "test-support/skv_srv.h"

#include <fstream>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <optional>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::skv_srv;
using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

constexpr const char *ok = "Status: OK\r\n";

std::string convert(std::vector<std::string> args) {
    args.insert(args.begin(), "convert");
    std::string output;
    auto result = ktl::run_child(args, [&](std::string_view bytes, ktl::child_stream) { output += bytes; });
    EXPECT_TRUE(result.ok()) << output;
    return output;
}

// "400x300", followed by the colours of these pixels.
std::string look(const std::string &file, std::initializer_list<const char *> pixels) {
    std::string format = "%wx%h";
    for (const char *pixel : pixels)
        format += std::string(" %[hex:p{") + pixel + "}]";
    return convert({file, "-alpha", "off", "-depth", "8", "-format", format, "info:"});
}

class SkvSrvRescan : public testing::Test {
protected:
    SkvSrvRescan() {
        // Red on the left, blue on the right.
        convert({"-size", "200x300", "xc:red", "xc:blue", "+append", page});
    }

    // An image program of the test's own.
    std::string program(const std::string &script) const {
        std::string path = jobs / "program";
        write_file(path, "#!/bin/sh\n" + script);
        ::chmod(path.c_str(), 0755);
        return path;
    }

    std::string options() const {
        return "/cgi/srv-chopt?imageFront=" + page + "&pathJobTemp=" + jobs.path();
    }

    // Whether a request delivers exactly this file.
    static bool delivers(const skv_srv &srv, const char *target, const std::string &file) {
        std::string body = srv.get(target).body; // first: this may make the file
        return body == read_file(file);
    }

    // Fetches an image into a file of its own.
    std::string fetch(const skv_srv &srv, const char *target) const {
        std::string file = jobs / "fetched";
        write_file(file, srv.get(target).body);
        return file;
    }

    temp_dir jobs;
    std::string page = jobs / "page.png";
};

TEST_F(SkvSrvRescan, DeliversThePageAsTheSettingsAskFor) {
    skv_srv srv({"-image_enhancement", "true"});
    EXPECT_EQ(srv.get(options()).body, ok);
    EXPECT_EQ(srv.get("/cgi/reset.cgi?settings").status, 200);
    EXPECT_EQ(
        srv.get(
               "/cgi/set?1+parameter_list:+fill_x:10+fill_y:20+fill_w:30+fill_h:40+fill_color:#00ff00+fill_next:"
               "+image_w:300+image_h:200+image_x:0+image_y:0+rotation:9000+image_magick_density:300")
            .body,
        ok);
    EXPECT_EQ(srv.get("/cgi/scan?1").body, ok);
    EXPECT_EQ(srv.get("/cgi/check?1+image").body,
              "preview_w: 200\r\npreview_h: 300\r\nimage_w: 200\r\nimage_h: 300\r\nStatus: OK\r\n");

    EXPECT_TRUE(delivers(srv, "/cgi/image?1", jobs / "image-tmp-file.tif"));
    EXPECT_TRUE(delivers(srv, "/cgi/preview?1", jobs / "preview-tmp-file.tif"));
    EXPECT_EQ(srv.get("/cgi/image?1").header("Content-Type"), "image/jpeg");
    // Turned to the right: the left side of the page is at the top now. 15,25 went to 174,15.
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {"174,15", "5,5", "5,295"}), "200x300 00FF00 FF0000 0000FF");
}

TEST_F(SkvSrvRescan, RunsTheImageProgramOncePerSet) {
    // The program writes its arguments to a file, one a line, before it does its work.
    std::string arguments = jobs / "arguments";
    skv_srv srv({"-image_magick_exe",
                 program("printf '%s\\n' \"$@\" END >>'" + arguments + "'\nexec convert \"$@\"\n")});
    srv.get(options());
    srv.get(
        "/cgi/set?1+fileformat:jpeg+rotation:150+rotation_mult:100+rectify_next:+rectify_x1:99+rectify_x2:90"
        "+rectify_next:+rectify_y1:99+rectify_y2:90+rectify_next:+rectify_x1:99+rectify_y1:99+rectify_x2:99"
        "+rectify_y2:90+fill_x:10+fill_y:20+fill_w:30+fill_h:40+fill_color:red+fill_next:+image_w:100"
        "+image_h:100+image_magick_density:200");
    for (const char *target : {"/cgi/check?1", "/cgi/preview?1", "/cgi/image?1", "/cgi/image?1"})
        EXPECT_EQ(srv.get(target).status, 200);
    std::string image = jobs / "image-tmp-file.jpg";
    EXPECT_EQ(
        read_file(arguments),
        page
            + "\n-fill\nred\n-draw\nrectangle 10,20 40,60\n-crop\n100x100+0+0\n-rotate\n1.5\n"
              "-distort\nPerspective\n0,0,0,0 99,0,90,0 0,99,0,90 99,99,99,90\n-density\n200\n-units\nPixelsPerInch\n"
            + image + "\nEND\n" + image + "\n-resize\n1920x1080^>\n" + (jobs / "preview-tmp-file.jpg")
            + "\nEND\n");

    write_file(arguments, "");
    srv.get("/cgi/set?1+parameter_list:+fileformat:bmp+rotation:0+image_w:0+image_h:0");
    EXPECT_TRUE(delivers(srv, "/cgi/image?1", jobs / "image-tmp-file.bmp"));
    EXPECT_TRUE(read_file(arguments).starts_with(page + "\n-define\nbmp:format=bmp3\n-compress\nNone\n"));
}

TEST_F(SkvSrvRescan, NeverDeliversThePreviousPage) {
    skv_srv srv;
    std::string second = jobs / "second.png", back = jobs / "back.png";
    convert({"-size", "50x60", "xc:white", second});
    convert({"-size", "70x80", "xc:white", back});
    srv.get(options());
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "400x300");
    srv.get("/cgi/srv-chopt?imageFront=" + second);
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "50x60");
    EXPECT_EQ(srv.get("/cgi/preview-back?1").body, "Status: ERROR 33: No image available\r\n");
    srv.get("/cgi/srv-chopt?imageBack=" + back);
    EXPECT_EQ(look(fetch(srv, "/cgi/image-back?1"), {}), "70x80");
    EXPECT_EQ(look(fetch(srv, "/cgi/preview-back?1"), {}), "70x80");
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "50x60");
    // The settings of the page before do not stay either.
    srv.get("/cgi/set?1+image_w:10+image_h:10");
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "10x10");
    srv.get("/cgi/reset?settings");
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "50x60");
}

TEST_F(SkvSrvRescan, ASetDuringAPreparationCounts) {
    // The program tells that it runs, and goes on when it is told to.
    std::string started = jobs / "started", go = jobs / "go";
    ASSERT_EQ(::mkfifo(started.c_str(), 0600) | ::mkfifo(go.c_str(), 0600), 0);
    auto let_run = [&](int times) {
        for (; times > 0; times--) {
            read_file(started);
            std::ofstream(go) << "x\n";
        }
    };

    skv_srv srv({"-image_magick_exe",
                 program("echo x >'" + started + "'\nread x <'" + go + "'\nexec convert \"$@\"\n")});
    srv.get(options());
    std::thread check([&] { EXPECT_EQ(srv.get("/cgi/check?1").status, 200); });
    read_file(started);
    EXPECT_EQ(srv.get("/cgi/set?1+image_w:40+image_h:30").body, ok); // nothing waits for the program
    std::ofstream(go) << "x\n";
    let_run(1);
    check.join();

    std::thread rest([&] { let_run(2); });
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "40x30");
    rest.join();
}

TEST_F(SkvSrvRescan, PathsAreOnlyPaths) {
    skv_srv srv;
    std::string folder = srv.folder() / "C:";
    ASSERT_EQ(::mkdir(folder.c_str(), 0700) | ::mkdir((folder + "/tmp").c_str(), 0700), 0);
    ASSERT_EQ(::mkdir((jobs / "100%d").c_str(), 0700), 0);
    srv.get("/cgi/set?1+fileformat:jpeg");
    srv.get("/cgi/srv-chopt?imageFront=" + page);
    EXPECT_TRUE(delivers(srv, "/cgi/image?1", folder + "/tmp/image-tmp-file.jpg")); // "C:/tmp" by default
    srv.get("/cgi/srv-chopt?pathJobTemp=" + (jobs / "100%25d"));
    EXPECT_TRUE(delivers(srv, "/cgi/image?1", jobs / "100%d/image-tmp-file.jpg"));
}

TEST_F(SkvSrvRescan, ReportsWhyThereIsNoImage) {
    skv_srv srv({"-image_enhancement"});
    EXPECT_EQ(srv.get("/cgi/check?1").status, 200);
    EXPECT_EQ(srv.get("/cgi/image?1").body, "Status: ERROR 33: No image available\r\n");
    srv.get(options());

    std::string failed =
        "Status: ERROR 19999: image_prepare magick (4) failed: \"%0DImage Magick message:%0D";
    for (const char *color : {"@/etc/passwd", "-write", "red;x", "msl:x"}) {
        srv.get(std::string("/cgi/set?1+fill_x:1+fill_w:1+fill_color:") + color + "+fill_next:");
        EXPECT_EQ(srv.get("/cgi/image?1").body, failed + "invalid fill_color\n\"\r\n") << color;
        srv.get("/cgi/set?1+parameter_list:");
        EXPECT_TRUE(srv.get("/cgi/image?1").body.starts_with("II+")) << color; // a 64-bit TIFF
    }

    write_file(page, "no image");
    srv.get("/cgi/set?1");
    std::string reply = srv.get("/cgi/image?1").body;
    EXPECT_TRUE(reply.starts_with(failed + "convert")) << reply;
    EXPECT_EQ(reply, failed + read_file(jobs / "image-magick-log.txt") + "\"\r\n");
    EXPECT_FALSE(file_exists(jobs / "image-tmp-file.tif"));
    EXPECT_EQ(srv.get("/cgi/check?1").body, reply); // and goes on trying

    std::string full_disk = program("for output; do :; done\necho half >\"${output#tiff64:}\"\nexit 1\n");
    srv.get("/cgi/srv-chopt?pathImageMagickExe=" + full_disk);
    EXPECT_EQ(srv.get("/cgi/image?1").body, failed + "\"\r\n");
    EXPECT_FALSE(file_exists(jobs / "image-tmp-file.tif"));

    srv.get("/cgi/srv-chopt?pathImageMagickExe=/nowhere/magick");
    EXPECT_EQ(srv.get("/cgi/image?1").body, "Status: ERROR 19999: image_prepare magick (3) failed\r\n");
}

TEST_F(SkvSrvRescan, ACropBesideThePageIsNoPage) {
    skv_srv srv;
    const std::string captured = jobs / "page.tif";
    convert({page, captured});
    srv.get(options() + "&imageFront=" + captured);
    auto crop = [&](const std::string &corner) { srv.get("/cgi/set?1+image_w:50+image_h:50+" + corner); };
    for (const char *corner : {"image_x:400+image_y:0", "image_x:0+image_y:300", "image_x:-50+image_y:0"}) {
        crop(corner);
        EXPECT_TRUE(srv.get("/cgi/image?1").body.starts_with("Status: ERROR 19999")) << corner;
    }
    crop("image_x:390+image_y:-30");
    EXPECT_EQ(look(fetch(srv, "/cgi/image?1"), {}), "10x20");
}

TEST(SkvSrvOptions, TakesOptionsInOrder) {
    skv_srv srv;
    constexpr const char *refused = "Status: ERROR 0: Invalid Host, only localhost allowed\r\n";
    EXPECT_EQ(srv.get("/cgi/srv-chopt?pathImageMagickExe=%2Fusr%2Fa+b&imageEnhancement=").body, ok);
    EXPECT_TRUE(srv.wait_for_line("  path image magick >/usr/a+b<"));
    EXPECT_EQ(srv.get("/cgi/srv-chopt").body, "Status: ERROR\r\n");
    EXPECT_EQ(srv.get("/cgi/srv-chopt?imagefront=x").body, "Status: ERROR\r\n");
    EXPECT_EQ(srv.get("/cgi/srv-chopt?pathJobTemp=%zz&pathJobTemp").body, ok);
    EXPECT_TRUE(srv.wait_for_line("  path job tmp      ><"));
    for (const char *header : {"Origin: http://example.com\r\n", "Sec-Fetch-Site: cross-site\r\n",
                               "User-Agent: Mozilla/5.0 (X11)\r\n"}) {
        EXPECT_EQ(srv.get("/cgi/srv-chopt?sessionCheck", header).body, refused);
        EXPECT_EQ(srv.get("/cgi/shutdown", header).body, refused);
    }
    EXPECT_EQ(srv.get("/cgi/scan?5").body, ok);
    EXPECT_EQ(srv.get("/cgi/srv-chopt?sessionCheck&unknown=1").body, "Status: ERROR\r\n");
    EXPECT_EQ(srv.get("/cgi/scan?5").body, "  Status: ERROR 02: Invalid Session ID\r\n");

    skv_srv fixed({"-no_image_enhancement"});
    auto ignored = fixed.get("/cgi/srv-chopt?sessionCheck");
    EXPECT_EQ(ignored.status, 200);
    EXPECT_EQ(ignored.body, "");
    EXPECT_EQ(ignored.header("Content-Type"), ""); // by it a client knows that all is well
    EXPECT_EQ(fixed.get("/cgi/scan?5").body, ok);
}

// They name a program that the service runs with its own rights.
TEST(SkvSrvOptions, BelongToTheAccountOfTheService) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can speak as somebody else";
    skv_srv srv;
    const std::string request = "GET /cgi/srv-chopt?pathImageMagickExe=/bin/sh HTTP/1.0\r\n\r\n";
    const auto as_other_account = [&](auto ask) {
        if (const pid_t child = ::fork(); child == 0) {
            const bool changed = ::setresuid(65534, 65534, 65534) == 0;
            ::_exit(changed && ask() ? 0 : 1);
        } else {
            int status = -1;
            ::waitpid(child, &status, 0);
            EXPECT_EQ(status, 0);
        }
    };
    as_other_account([&] {
        return ktl::test::http_exchange(srv.port(), request).body
               == "Status: ERROR 0: Invalid User, only the account of the service allowed\r\n";
    });
    EXPECT_TRUE(srv.wait_for_line("account >65534< not allowed"));
    // A socket that was closed behind its request belongs to nobody.
    srv.forget_lines();
    as_other_account([&] {
        const ktl::unique_fd fd(::socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(std::uint16_t(srv.port()))};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return ::connect(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0
               && ktl::write_all(fd.get(), request);
    });
    EXPECT_TRUE(srv.wait_for_line("not allowed"));
    EXPECT_EQ(srv.get("/cgi/srv-chopt?pathJobTemp=/tmp").body, ok);
    for (const std::string &line : srv.lines())
        EXPECT_EQ(line.find("path image magick"), line.npos) << line;
}

} // namespace
