#include "test-support/skv_srv.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/stat.h>

using ktl::test::skv_srv;

namespace {

// The service finds its remote-control program in a folder of the test.
class SkvSrvBridge : public testing::Test {
protected:
    SkvSrvBridge() : old_path_(std::getenv("PATH")) {
        ::setenv("PATH", (programs_.path() + ":" + old_path_).c_str(), 1);
    }
    ~SkvSrvBridge() override { ::setenv("PATH", old_path_.c_str(), 1); }

    void install(const std::string &script) {
        std::string path = programs_ / "ktl-remote.exe";
        ktl::test::write_file(path, "#!/bin/sh\n" + script);
        ::chmod(path.c_str(), 0755);
    }

    ktl::test::temp_dir programs_;
    std::string old_path_;
};

TEST_F(SkvSrvBridge, HandsStatementsToTheMainProgram) {
    install("echo not told >&2; printf '[%s]' \"$#\" \"$@\"");
    skv_srv srv;
    EXPECT_EQ(srv.get("/ktl-signal?signal-x").body,
              "Result: [2][send-to-ktl][http end-signal signal-x]\r\n\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/ktl?a+b%20c").body,
              "Result: [2][send-to-ktl][http end-signal a+b%20c]\r\n\nStatus: OK\r\n");
    EXPECT_EQ(srv.get("/ktl-remote?$(touch x);`touch x` 'y").body,
              "Result: [2][send-to-ktl][http script-remote $(touch x);`touch x` 'y]\r\n\nStatus: OK\r\n");
    EXPECT_FALSE(ktl::test::file_exists(srv.folder() / "x"));
}

TEST_F(SkvSrvBridge, ReportsAFailedProgram) {
    skv_srv srv;
    EXPECT_EQ(srv.get("/ktl?x").body, "Result: \r\n\nStatus: ERROR\r\n");
    install("echo busy; exit 3");
    EXPECT_EQ(srv.get("/ktl?x").body, "Result: busy\n\r\n\nStatus: ERROR\r\n");
}

TEST(SkvSrvPages, EveryUnknownPathIsTheIndexPage) {
    skv_srv srv;
    for (const char *path : {"/", "/favicon.ico", "/cgi/reset.cgi", "/cgi/chopt.cgi?a=b", "/cgi/scan/"}) {
        auto page = srv.get(path, "User-Agent: <b>&\r\n");
        EXPECT_EQ(page.status, 200);
        EXPECT_EQ(page.header("Content-Type"), "text/html");
        EXPECT_TRUE(
            page.body.starts_with("Skarvel Virtual Rescan Software Device<br>UserAgent >&lt;b&gt;&amp;<<br>"
                                  "Address:  >[127.0.0.1 "))
            << page.body;
        EXPECT_TRUE(
            page.body.ends_with("]<<br><br><br><a href=\"http://" + srv.host() + "/cgi/shutdown\">Shutdown"))
            << page.body;
    }
}

// A browser tells from which page a link was followed, and no page can name another one.
TEST(SkvSrvPages, TheLinkOfItsOwnPageEndsTheService) {
    skv_srv srv;
    const std::string port = ":" + std::to_string(srv.port());
    const auto follow_from = [&](const std::string &page) {
        return srv
            .get("/cgi/shutdown", "User-Agent: Mozilla/5.0 (X11)\r\nSec-Fetch-Site: cross-site\r\n"
                                  "Referer: "
                                      + page + "\r\n")
            .body;
    };
    for (const std::string &page :
         {"http://example.com" + port + "/", "http://127.0.0.1.example.com" + port + "/",
          "http://127.example.com" + port + "/", std::string("http://127.0.0.1:1/"),
          "http://example.com/?http://127.0.0.1" + port + "/"})
        EXPECT_EQ(follow_from(page), "Status: ERROR 0: Invalid Host, only localhost allowed\r\n") << page;
    EXPECT_EQ(follow_from("http://localhost" + port + "/"), "Status: OK\r\n");
    EXPECT_EQ(srv.wait_for_end(), 0);
}

TEST(SkvSrvPages, ShowsFormsOnTheConsole) {
    skv_srv srv;
    std::string form = "b=x%20y&b=+z&bad=%4";
    auto answer = ktl::test::http_exchange(
        srv.port(), "POST /cgi/testquery?a=1 HTTP/1.0\r\nContent-Type: application/x-www-form-urlencoded\r\n"
                    "Content-Length: "
                        + std::to_string(form.size()) + "\r\n\r\n" + form);
    EXPECT_EQ(answer.body, "Status: OK\r\n");
    EXPECT_TRUE(srv.wait_for_line("testquery exit"));
    EXPECT_TRUE(srv.wait_for_line("val: x y z"));
    EXPECT_TRUE(srv.wait_for_line("key: a"));
}

} // namespace
