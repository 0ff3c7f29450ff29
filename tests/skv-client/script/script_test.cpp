// The script language: what a text means, how it runs, and how a log becomes a script again.
#include "base/core/format.h"
#include "skv-client/script/skv_script.h"
#include "skv-client/session/skv_content.h"
#include "test-images/images.h"
#include "test-support/scripted_scanner.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using namespace ktl::test;
using targets = std::vector<std::string>;

namespace {

const scripted_reply OK = text_reply("Status: OK\r\n");

// The commands as "code:argument:texts", each followed by a blank; "error" for a text that is no script.
std::string parsed(std::string_view text) {
    const auto script = skv_script_mem(nullptr, nullptr, text);
    if (!script)
        return "error";
    std::string result;
    for (const skv_script_cmd_t &cmd : script->list)
        result += ktl::format("%d:%d:%s%s%s ", cmd.cmd, cmd.arg, cmd.text.c_str(),
                              cmd.text2.empty() ? "" : ",", cmd.text2.c_str());
    return result;
}

TEST(SkvScript, ReadsStatements) {
    const std::pair<const char *, const char *> cases[] = {
        {"", "31:0: "},
        {"open; close // nothing\n/* scan */ front back", "4:0: 5:0: 21:0: 22:0: 31:0: "},
        {"host 10.0.0.17 open", "2:0:10.0.0.17 4:0: 31:0: "},
        {"host \"10.0.0.17:8080\" host scanner", "2:0:10.0.0.17:8080 2:0:scanner 31:0: "},
        {"host open proxy 10.0.0.17", "2:0: 3:0: 31:0: "},
        {"preview scan preview \"a b\" image x image_save_as y", "6:0: 10:0: 7:0:a b 9:0:x 9:0:y 31:0: "},
        {"get dpi get all scan get_all x close", "11:0:dpi 12:0: 12:0:x 5:0: 31:0: "},
        // A recorded script has its next statement there.
        {"get\nscan get_all\nscan\nget_str_all\nimage get all\nclose",
         "11:0: 10:0: 12:0: 10:0: 16:0: 8:0: 12:0: 5:0: 31:0: "},
        {"preview\nget_ext_all\nimage\n\"x\"", "6:0: 9:0:x 31:0: "},
        {"set \"dpi:300+job:\\\"a\\\"\" set_single x", "19:0:dpi:300+job:\"a\" 20:0:x 31:0: "},
        {"check preview check image check open movedoc eject movedoc rewind",
         "30:6: 30:8: 30:4: 25:27: 25:26: 31:0: "},
        {"info document info check document", "23:24: 23:0: 30:24: 31:0: "},
        {"wait 0 wait 1500 chopt \"/a?\" b srv_chopt c d", "32:0: 32:1500: 45:0:/a?,b 47:0:c,d 31:0: "},
        {"nonsense 5 eject cmd_repeated events", "39:0: 31:0: "},
        {"open wait 010", "error"},
        {"open wait", "error"},
        {"open wait 99999999999", "error"},
        {"check", "error"},
        {"movedoc", "error"},
        {"set scan", "error"},
        {"set \"dpi:300", "error"},
        {"chopt a", "error"},
        {"image_save_as", "error"},
        {"loops x", "error"},
    };
    for (const auto &[text, commands] : cases)
        EXPECT_EQ(parsed(text), commands) << text;

    const auto script = skv_script_mem("a", "", "open verbose scan loops 3");
    EXPECT_EQ(script->host, "a");
    EXPECT_EQ(script->proxy, std::nullopt);
    EXPECT_EQ(script->loops, 3);
    EXPECT_EQ(script->verbose, 1);
    EXPECT_EQ(skv_script_mem("", "", "verbose 0")->verbose, 0);
    temp_dir dir;
    EXPECT_EQ(skv_script_file("", "", dir / "missing"), nullptr);
    EXPECT_EQ(skv_script_file("", "", dir.path()), nullptr); // opens, but cannot be read
}

class SkvScriptRun : public testing::Test {
protected:
    SkvScriptRun() {
        scanner.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
        for (const char *path : {"/cgi/skvclose", "/cgi/scan", "/cgi/set", "/cgi/check", "/cgi/movedoc"})
            scanner.on(path, OK);
        write_jpeg(dir / "sample");
        scanner.on("/cgi/preview", body_reply("image/jpeg", read_file(dir / "sample")));
        scanner.on("/cgi/image", body_reply("image/x-portable-graymap", "P5 2 1 255 ab"));
    }

    // What it prints.
    std::string run(const std::string &text) {
        script = skv_script_mem(scanner.host(), "", "path \"" + (dir / "") + "\" " + text);
        if (!script)
            return "error";
        skv_set_record(script->skv.get(), 1);
        testing::internal::CaptureStdout();
        EXPECT_EQ(skv_script_exec(script.get()), 0);
        return testing::internal::GetCapturedStdout();
    }

    // What a script made of the log of that says.
    std::string recorded() {
        std::string log;
        for (const std::string &line : script->skv->record_list)
            log += "12:00:00:000000-0a1b2c3d " + line;
        write_file(dir / "log", log);
        EXPECT_EQ(skv_script_gen(dir / "log", dir / "script"), 0);
        return read_file(dir / "script");
    }

    temp_dir dir;
    scripted_scanner scanner;
    std::unique_ptr<skv_script_t> script;
};

TEST_F(SkvScriptRun, RunsInRoundsAndNumbersFiles) {
    const std::string output = run("loops 2 verbose open set \"dpi:300\" scan preview image \""
                                   + (dir / "sub/page") + "\" close exit scan");
    EXPECT_EQ(scanner.targets(),
              (targets{"/cgi/skvopen", "/cgi/set?1+dpi:300", "/cgi/scan?1", "/cgi/preview?1", "/cgi/image?1",
                       "/cgi/skvclose?1", "/cgi/skvopen", "/cgi/set?1+dpi:300", "/cgi/scan?1",
                       "/cgi/preview?1", "/cgi/image?1", "/cgi/skvclose?1"}));
    EXPECT_TRUE(file_exists(dir / "preview-00000.jpg"));
    EXPECT_TRUE(file_exists(dir / "preview-00001.jpg"));
    EXPECT_TRUE(file_exists(dir / "sub/page.pgm"));
    EXPECT_NE(
        output.find("skv exec:        SKV_CMD_OPEN:>1<\n         skv_check_err:   ERROR 0 SKV_ERR_NONE\n"),
        output.npos)
        << output;
    EXPECT_NE(output.find("skv exec:        SKV_CMD_PREVIEW: >" + (dir / "preview-00001") + "<\n"),
              output.npos);
    EXPECT_NE(output.find("lpt 18\n"), output.npos);
    EXPECT_NE(output.find("skv_script_exec: loops 2 (2) \n"), output.npos);
    EXPECT_NE(run("loops 0").find("skv_script_exec: loops 1 (0) \n"), std::string::npos);
}

TEST_F(SkvScriptRun, EndsWithTheFirstFailure) {
    const scripted_reply forgotten_page = text_reply("Status: ERROR 33: NO image available\r\n");
    struct {
        const char *text;
        const char *path;
        scripted_reply reply;
        const char *result;
    } const cases[] = {
        {"preview", "/cgi/preview", forgotten_page, "ERROR 33 SKV_ERR_NO_IMAGE_AVAILABLE"},
        {"get dpi", "/cgi/get", forgotten_page, "ERROR 33 "},
        {"image \"/dev/null/x\"", "/cgi/image", OK, "ERROR 1003 SKV_API_ERR_FILE_OPEN"},
        {"scan", "/cgi/scan", text_reply("Status: ERROR 08: User timeout\r\n"), "ERROR 8 SKV_ERR_TIMEOUT"},
        {"check document", "/cgi/check", {.end = scripted_reply::reset}, "ERROR 1015 "},
        {"get_content \"/x\"", "/x", {.bytes = "HTTP/1.0 500 \r\n\r\n"}, "ERROR 1500 "},
        {"reboot", "/cgi/reboot.cgi", forgotten_page, "ERROR 33 "},
    };
    for (const auto &[text, path, reply, result] : cases) {
        scanner.on(path, reply);
        const std::string output = run("loops 2 open " + std::string(text) + " movedoc eject");
        EXPECT_NE(output.find(result), output.npos) << text << output;
        // A reboot ends only its round, whatever becomes of it.
        const char *rounds = text == std::string("reboot") ? "loops 2 (2) " : "loops 1 (2) ";
        EXPECT_NE(output.find(rounds), output.npos) << text << output;
    }
    for (const std::string &target : scanner.targets())
        EXPECT_FALSE(target.starts_with("/cgi/movedoc"));
}

// One line of the shell after the other: what one leaves behind is no failure of the next.
TEST_F(SkvScriptRun, ForgetsTheFailureOfAnEarlierRun) {
    scanner.on("/cgi/skvopen",
               {text_reply("Status: ERROR 01: Scanner in use\r\n"), text_reply("ID: 1\r\nStatus: OK\r\n")});
    run("open");
    ASSERT_EQ(skv_script_parse(*script, tvk_lex_buf_mem_new("wait 0 path x open")), 0);
    testing::internal::CaptureStdout();
    skv_script_exec(script.get());
    testing::internal::GetCapturedStdout();
    EXPECT_TRUE(script->skv->open);
}

TEST_F(SkvScriptRun, WaitsForADocument) {
    const scripted_reply none = text_reply("document: No\r\nStatus: OK\r\n"),
                         there = text_reply("document: Yes\r\nStatus: OK\r\n"),
                         there_with_warning = text_reply("document: Yes\r\nStatus: WARNING 140: Lamp\r\n");
    scanner.on("/cgi/check?1+document", {none, none, there_with_warning, there});
    scanner.on("/cgi/skvinfo?document", {none, there_with_warning, there});
    run("open scan check document scan info document scan");
    EXPECT_EQ(script->skv->record_list,
              (targets{"SKV_SCRIPT: host \"" + scanner.host() + "\"\n", "SKV_SCRIPT: open\n",
                       "SKV_SCRIPT: scan\n", "SKV_SCRIPT: check document\n", "SKV_SCRIPT: cmd_repeated\n",
                       "SKV_SCRIPT: check document\n", "SKV_SCRIPT: cmd_repeated\n",
                       "SKV_SCRIPT: check document\n", "SKV_SCRIPT: scan\n", "SKV_SCRIPT: info document\n",
                       "SKV_SCRIPT: cmd_repeated\n", "SKV_SCRIPT: info document\n", "SKV_SCRIPT: scan\n"}));

    // A script made of this waits again, and loses no scan.
    EXPECT_EQ(recorded(), "  host  \"" + scanner.host()
                              + "\"\n  open\n  scan\n  check  document\n  scan\n"
                                "  info  document\n  scan\n");
}

TEST_F(SkvScriptRun, ReplaysTextsAsTheyWere) {
    scanner.on("/cgi/sendcmd", OK);
    scanner.on("/option", OK);
    const std::string text = R"( "job:\"a\" C:\\x" )";
    run("open set" + text + "sendcmd" + text + "chopt \"/option?\"" + text + "close");
    const targets once = scanner.targets();
    EXPECT_EQ(once, (targets{"/cgi/skvopen", R"(/cgi/set?1+job:"a" C:\x)", R"(/cgi/sendcmd?1+job:"a" C:\x)",
                             R"(/option?job:"a" C:\x)", "/cgi/skvclose?1"}));
    run(recorded());
    targets twice = once;
    twice.insert(twice.end(), once.begin(), once.end());
    EXPECT_EQ(scanner.targets(), twice);
}

TEST(SkvScriptGen, KeepsWhatWasRecorded) {
    temp_dir dir;
    const std::pair<const char *, const char *> cases[] = {
        {"", ""},
        {"12:00 SKV_SCRIPT: set \"a:1+b:x y\"\n", "  set  \"a:1+b:x y\"\n"},
        {"SKV_SCRIPT: set \"job:\\\"a\\\" \\\\\"\n", "  set  \"job:\\\"a\\\" \\\\\"\n"},
        {"SKV_SCRIPT: set \"a:\\S\"\n", "  set  \"a:\\\\S\"\n"},
        {"SKV_SCRIPT: get a+b\nSKV_SCRIPT: get_ext_all\nSKV_SCRIPT: get_ext_all exit(1012)\n",
         "  get  a  +  b\n  get_ext_all\n"},
        {"SKV_SCRIPT: scan\nskv_script:     CMD_REPEATED\nSKV_SCRIPT: scan\nSKV_SCRIPT: scan\n",
         "  scan\n  scan\n"},
        {"SKV_SCRIPT: scan\nSKV_SCRIPT: cmd_repeated\nSKV_SCRIPT: image\n", "  scan\n  image\n"},
        // Nothing else in the log keeps a line from being seen.
        {"url ->http://x/*<- it's \"\nSKV_SCRIPT: open\n\"\nSKV_SCRIPT: scan\n// SKV_SCRIPT\n",
         "  open\n  scan\n"},
    };
    for (const auto &[log, script] : cases) {
        write_file(dir / "log", log);
        EXPECT_EQ(skv_script_gen(dir / "log", dir / "script"), 0);
        EXPECT_EQ(read_file(dir / "script"), script) << log;
    }
    EXPECT_EQ(skv_script_gen(dir / "missing", dir / "script"), 1);
    EXPECT_EQ(skv_script_gen(dir.path(), dir / "script"), 1);
    EXPECT_EQ(read_file(dir / "script"), "  open\n  scan\n");
    EXPECT_EQ(skv_script_gen(dir / "log", "/dev/full"), 1);
    EXPECT_EQ(skv_script_gen(dir / "log", dir / "no/script"), 1);
}

TEST_F(SkvScriptRun, FetchesContent) {
    script = skv_script_new("", "");
    tvk_skv_t *s = script->skv.get();
    std::optional<std::string> content;
    std::string type;
    EXPECT_EQ(skv_get_content(nullptr, "/x", content), SKV_API_ERR_NULL_POINTER);
    EXPECT_EQ(skv_get_content(s, "/x", content), SKV_API_ERR_NO_ADDR);
    skv_set_host(s, scanner.host());
    const std::string large(300000, 'x');
    scanner.on("/log.txt", body_reply("text/html; charset=x", large));
    EXPECT_EQ(skv_get_content(s, "/log.txt", content, &type), 0);
    EXPECT_EQ(content, large);
    EXPECT_EQ(type, "text/html");
    EXPECT_EQ(s->tmp_size, 300000);
    scanner.on("/cgi/ioshow.cgi", body_reply("text/plain", ""));
    EXPECT_EQ(skv_ioshow(s, "a b", content), 0);
    EXPECT_EQ(content, std::nullopt);
    EXPECT_EQ(scanner.targets().back(), "/cgi/ioshow.cgi?a b");
    EXPECT_EQ(skv_ioshow(s, std::string(2048, 'x'), content), SKV_API_ERR_URL_TO_LONG);
    skv_set_stop(s, 1);
    EXPECT_EQ(skv_get_content(s, "/log.txt", content), SKV_API_ERR_INTERUPTED);
}

} // namespace
