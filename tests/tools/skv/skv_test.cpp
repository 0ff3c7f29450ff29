// The skv program as its users run it: by words, scripts, its shell and its log.
#include "base/process/child.h"
#include "test-images/images.h"
#include "test-support/scripted_scanner.h"
#include "test-support/skv_srv.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>

using namespace ktl::test;
using targets = std::vector<std::string>;

namespace {

// Enough of an answer where a test needs just success. It carries no ID, so for opening a session
// SkvCommand has a reply of its own.
const scripted_reply OK = text_reply("Status: OK\r\n");

// A derived test calls run() and then looks at `out` and `err`, which hold the last run alone.
// Files in `dir` outlive a run, so a later one can read the log or script that an earlier one
// left. For a command that does not end by itself, a second thread has to call end(), because
// run() blocks until the program is gone.
class Skv : public testing::Test {
protected:
    // Runs it in `dir` with these words and this input. It ends with status 0 in every case.
    void run(std::vector<std::string> words, std::string_view input = "",
             const char *output = "/dev/stdout") {
        // Written for an empty input too, since the shell command below redirects from this file.
        // The program thus meets the end of its input instead of waiting for a terminal.
        write_file(dir / "input", input);
        out.clear();
        err.clear();
        // After "-c" and its script, sh takes the next word as $0, here the folder, and the one
        // after it as $1, here the output. Once shift has dropped $1, "$@" is the program with its
        // words, so blanks, line breaks and empty words arrive unchanged. The shell writes its own
        // process number to `pid`, and exec keeps that number, so end() signals skv itself and not
        // a shell around it.
        words.insert(words.begin(),
                     {"/bin/sh", "-c",
                      "cd \"$0\" && echo $$ >pid && output=$1 && shift && exec \"$@\" <input >\"$output\"",
                      dir.path(), output, KTL_BIN_DIR "/skv"});
        // Bytes may come in several pieces and from both streams in turn, so they are appended to
        // the string of their stream.
        const ktl::child_result result =
            ktl::run_child(words, [this](std::string_view bytes, ktl::child_stream from) {
                (from == ktl::child_stream::output ? out : err) += bytes;
            });
        // A run that end() stopped gives 128 + 15 = 143. Other statuses fail the test at this
        // place, whichever command was run.
        EXPECT_TRUE(result.ok() || result.status == 128 + SIGTERM) << result.status << err;
    }

    // Once, as its user would.
    void end() const { ::kill(std::stoi(read_file(dir / "pid")), SIGTERM); }

    bool says(std::string_view text) const { return out.find(text) != out.npos; }
    bool complains(std::string_view text) const { return err.find(text) != err.npos; }

    temp_dir dir;
    std::string out, err;
};

// --- With the simulated scanner ---------------------------------------------------------------------------

class SkvWithSimulator : public Skv {
protected:
    SkvWithSimulator() {
        // The two widths differ so that an image saved in place of a preview is noticed. The 90
        // comes back in the output of "check image" below.
        write_jpeg(srv.folder() / "image.jpg", {.width = 90});
        write_jpeg(srv.folder() / "preview.jpg", {.width = 30});
    }

    // A copy of the simulator's image.
    void expect_image(const std::string &file, const char *source) {
        // A failed ASSERT leaves this helper but not the test that called it. It keeps the next
        // line from reading a file that is not there.
        ASSERT_TRUE(file_exists(dir / file)) << file << out << err;
        // Compared inside EXPECT_TRUE, so that a difference does not print two JPEG files into the
        // test's log.
        EXPECT_TRUE(read_file(dir / file) == read_file(srv.folder() / source)) << file;
    }

    // One simulator serves all runs of a test, so a session that one run left open would be
    // noticed by the next request to open one.
    skv_srv srv;
};

// The order of the runs matters: the log of the first becomes the script `again` of the second,
// and the script `mine` of the third is run once more from within the shell.
TEST_F(SkvWithSimulator, WordsScriptsShellAndLog) {
    // By words.
    run({"-log", "-ip", srv.host(), "setpar", "fileformat", "jpeg", "-set", "bright:99", "scan", "check-scan",
         "check-image", "check-preview", "preview", "image", "getpar"});
    // Position 0 means that the output begins with these lines. Finding them further down would
    // not be enough.
    EXPECT_EQ(out.find("SKV_ERR_NONE\nScan Status ok\n"), 0U) << out;
    EXPECT_TRUE(says(":bright: 99 [range] 0 255"));
    EXPECT_FALSE(complains("ERROR"));
    expect_image("image.dat", "image.jpg");
    expect_image("preview.dat", "preview.jpg");
    EXPECT_NE(read_file(dir / "skv.log").find("\n\nLinux or unknown\n\n"), std::string::npos);

    // By a script made of the log of that.
    run({"-skv-parse", "skv.log", "again"});
    run({"-skv-script", "again"});
    EXPECT_TRUE(says("skv_script_exec: loops 1 (1)")) << out;
    // Without a colon this also matches numbers that begin with 1, such as "ERROR 11" or "ERROR
    // 1003".
    EXPECT_EQ(out.find("ERROR 1"), out.npos) << out;
    expect_image("image-00000.jpg", "image.jpg");
    expect_image("preview-00000.jpg", "preview.jpg");

    // By a script of one's own, twice.
    write_file(dir / "mine",
               "open set \"bright:77\" scan check image image \"sub/page\" get_all close verbose");
    // The script sets the address aside and has none of its own, so it comes from -host. Its words
    // "check image" and "image" stand next to each other and must be read as two commands, the
    // second with the name "sub/page". Nothing here creates the folder `sub` or names the ending
    // ".jpg": both are left to the program.
    run({"-host", srv.host(), "-loops", "2", "-skv-script", "mine", "nonsense"});
    EXPECT_TRUE(says("check image image_w:   90\n")) << out;
    EXPECT_TRUE(says(":bright: 77 "));
    expect_image("sub/page.jpg", "image.jpg");

    // By the shell, which keeps its session from line to line. The input ends without "quit".
    run({}, "host \"" + srv.host()
                + "\"\nopen;scan\npreview;image\nset \"bright:66\"\nnonsense\nset\nrun missing\n"
                  "image\nget_all\nrun mine\nclose");
    expect_image("image-00001.jpg", "image.jpg");
    // 66 was set by a line of this session and 77 by the script that "run mine" started, so both
    // the shell's own lines and the script have reached the scanner, in spite of the bad lines
    // between them.
    EXPECT_TRUE(says(":bright: 66 "));
    EXPECT_TRUE(says(":bright: 77 "));
    EXPECT_TRUE(says("Exit shell by quit\n"));
    // The text spans two messages and so fixes their order: the parse error is followed directly
    // by the script that could not be opened.
    EXPECT_TRUE(complains("ERROR: parse\nERROR: open missing\n")) << err;
    EXPECT_EQ(out.find("ERROR 1"), out.npos) << out;
    // This request opens a session itself, so it has to stay the last step.
    EXPECT_EQ(srv.get("/cgi/skvopen").body.find("ERROR"), std::string::npos); // every session was closed
}

TEST_F(SkvWithSimulator, PutsTheImageOnStandardOutput) {
    run({"-ip", srv.host(), "setpar", "fileformat", "jpeg", "scan-to-mem"});
    // The output must be the image and nothing else. A single status line among its bytes would
    // spoil it for whoever redirects it to a file.
    EXPECT_TRUE(out == read_file(srv.folder() / "image.jpg"));
    EXPECT_EQ(err, "");
    // On Linux every write to /dev/full fails for want of space. As the exit status tells nothing,
    // the message is what the user has to go by.
    run({"-ip", srv.host(), "scan-to-mem"}, "", "/dev/full");
    EXPECT_TRUE(complains("ERROR 1020: scan-to-mem failed")) << err;
}

TEST_F(SkvWithSimulator, CollectsSettings) {
    // The file gives `bright` an old value and range, which the scanner's answer has to replace.
    // `size_of_moon` comes out with the value and choices that it has here.
    write_file(dir / "known", "bright: 1 [range] 0 9\nsize_of_moon: big [enum] big small\n");
    run({"-ip", srv.host(), "setpar", "fileformat", "jpeg", "collect-settings", "known", "userpar", "pixel",
         "info"});
    EXPECT_TRUE(says("bright: 127 [range] 0 255"));
    // The blank behind the 1 matters: without it the text would also be found in "bright: 127".
    EXPECT_FALSE(says("bright: 1 "));
    EXPECT_TRUE(says("size_of_moon: big [enum] big small \nuser_unit = pixel\n")) << out;
    EXPECT_TRUE(says(" SIMULATION-")) << err;
}

// --- With a scanner that answers as it is told ------------------------------------------------------------

class SkvCommand : public Skv {
protected:
    // The ID given here is the 1 in later requests such as "/cgi/skvclose?1". Sessions, scans and
    // settings succeed unless a test calls on() again for their path.
    SkvCommand() {
        scanner.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
        for (const char *path : {"/cgi/skvclose", "/cgi/scan", "/cgi/set", "/cgi/cfg-upload"})
            scanner.on(path, OK);
    }

    // What it asks for, and how often: "open" for "/cgi/skvopen".
    std::size_t count(std::string_view path) {
        // Matches the beginning of a target, so a query behind the path does not matter unless it
        // is part of `path`. The count covers the whole test and not the last run, which is why
        // expected numbers below are sums.
        const targets all = scanner.targets();
        return std::size_t(
            std::ranges::count_if(all, [&](const auto &target) { return target.starts_with(path); }));
    }

    scripted_scanner scanner;
};

TEST_F(SkvCommand, ReadsItsWordsFromLeftToRight) {
    // An option holds for the words behind it. The first scan runs once, the next twice, "010" is
    // read as octal and gives 8, and 0 gives none: 11 scans together.
    run({"-ip", scanner.host(), "scan", "-loops", "2", "scan", "-loops", "010", "scan", "-loops", "0",
         "scan"});
    EXPECT_EQ(count("/cgi/scan"), 1U + 2U + 8U);
    run({"-ip", scanner.host(), "-loops", "3", "open_close"});
    // The 11 scans had a session each. Three loops of "open_close" add nine and not three.
    EXPECT_EQ(count("/cgi/skvopen"), 11U + 9U);
    run({"-ip", scanner.host(), "close"});
    // No session was opened in this run, so the place of the ID holds a blank.
    EXPECT_EQ(scanner.targets().back(), "/cgi/skvclose? ");
    run({"-ip", scanner.host(), "-back", "setparstr-single", "a+\nb"});
    // The 1 is the session's ID. No earlier run in this test sets anything, so the three requests
    // come from this run alone.
    EXPECT_EQ(count("/cgi/set?1+"), 3U);
    // Nothing from here on may reach the scanner. The last line of the test compares with this
    // number.
    const std::size_t before = scanner.targets().size();

    const std::string usage = "Usage:\nskv -ip address[:port] [-proxy adresse[:port]] [-file] [commands]\n\n";
    // Words are wrong by their case, a missing or bad number, a missing or empty value, or a
    // missing file name. Several are followed by a good "scan", which must not be carried out
    // either.
    for (const targets &words : std::vector<targets>{{"-help", "scan"},
                                                     {"Scan", "scan"},
                                                     {"-loops"},
                                                     {"-loops", "x", "scan"},
                                                     {"setpar", "a"},
                                                     {"setpar", "a", "", "scan"},
                                                     {"setparstr"},
                                                     {"-movedoc", "scan"},
                                                     {"upload"},
                                                     {"-skv-script"},
                                                     {"-skv-parse", "a"},
                                                     {"-edip-script"}}) {
        targets all = {"-ip", scanner.host()};
        all.insert(all.end(), words.begin(), words.end());
        run(all);
        EXPECT_EQ(out.find(usage), 0U) << words[0] << out;
    }
    // For these two the usage text is not asked for, just that the scan stays away. In the second
    // the later, empty address counts and not the one before it.
    run({"-ip", scanner.host(), "setparstr", "", "scan"});
    run({"-ip", scanner.host(), "-ip", "", "scan"});
    EXPECT_EQ(scanner.targets().size(), before);
}

// With the exit status always 0, only the output can tell.
TEST_F(SkvCommand, TellsEveryFailure) {
    // The number and the text both come back in the message that is checked at the end of this
    // test.
    const scripted_reply refused = text_reply("Status: ERROR 11: Not today\r\n");
    // Opening, closing and scanning keep their good replies, so that a command gets as far as the
    // request that is refused.
    for (const char *path :
         {"/cgi/set", "/cgi/get", "/cgi/check", "/cgi/image", "/cgi/preview", "/cgi/upload",
          "/cgi/cfg-upload", "/cgi/events", "/cgi/skvinfo", "/cgi/shutdown", "/cgi/movedoc"})
        scanner.on(path, refused);
    // Must come after the loop, which has given this path a refusal. Here the connection breaks
    // and there is no status to report.
    scanner.on("/cgi/skvinfo", scripted_reply{.end = scripted_reply::reset});
    // The commands that read a file find one, so their failure is the scanner's and not that of a
    // missing file.
    write_file(dir / "file", "x");
    for (const targets &words : std::vector<targets>{{"shutdown"},
                                                     {"info"},
                                                     {"scan-to-mem"},
                                                     {"image"},
                                                     {"preview"},
                                                     {"setpar", "a", "b"},
                                                     {"userpar"},
                                                     {"getpar"},
                                                     {"getparstr"},
                                                     {"setparstr", "a:b"},
                                                     {"scan-parstr"},
                                                     {"setparstr-single", "a:b"},
                                                     {"scan-parstr-single"},
                                                     {"upload", "file"},
                                                     {"cfg-upload", "file"},
                                                     {"test"},
                                                     {"check-scan"},
                                                     {"check-image"},
                                                     {"check-preview"},
                                                     {"-movedoc", "eject"},
                                                     {"par-check"},
                                                     {"events"},
                                                     {"collect-settings", "file"},
                                                     {"-edip-script", "file"}}) {
        targets all = {"-ip", scanner.host()};
        all.insert(all.end(), words.begin(), words.end());
        run(all);
        // Some commands report on standard output and others on standard error, so either will do.
        // The first word tells which case failed.
        EXPECT_TRUE(says("ERROR ") || complains("ERROR ")) << words[0] << out << err;
    }
    // Has to be checked before opening is refused below, since a refused request to open leaves
    // nothing to close.
    EXPECT_EQ(count("/cgi/skvopen"), count("/cgi/skvclose")); // nobody else is kept out
    scanner.on("/cgi/skvopen", refused);
    for (const char *word : {"open", "open_close", "scan", "events"}) {
        run({"-ip", scanner.host(), word});
        EXPECT_TRUE(complains("ERROR 11: open failed: SKV_ERR_WRONG_SET\n Not today\n")) << word << err;
    }
}

TEST_F(SkvCommand, RepeatsAScanThatTimedOut) {
    const scripted_reply timeout = text_reply("Status: ERROR 08: User timeout\r\n");
    // The replies are given in turn, so the third attempt is the one that succeeds.
    scanner.on("/cgi/scan", {timeout, timeout, OK});
    run({"-ip", scanner.host(), "scan"});
    // The whole output is compared: one line for each attempt, and the final status once.
    EXPECT_EQ(out, "SKV_ERR_TIMEOUT\nSKV_ERR_TIMEOUT\nSKV_ERR_NONE\nScan Status ok\n");
    // One reply has a number but an empty text, the other is a broken connection. Neither may pass
    // for a finished scan.
    for (const scripted_reply &reply :
         {text_reply("Status: ERROR 20: \r\n"), scripted_reply{.end = scripted_reply::reset}}) {
        scanner.on("/cgi/scan", reply);
        run({"-ip", scanner.host(), "scan"});
        EXPECT_FALSE(says("ok")) << out;
        run({"-ip", scanner.host(), "test"});
        EXPECT_TRUE(says("\nERROR 1: SKV_ERR_IN_USE\n")) << out;
    }
}

TEST_F(SkvCommand, PausesBetweenPolls) {
    // Three polls succeed and the fourth reply ends the loop.
    scanner.on("/cgi/events", {OK, OK, OK, text_reply("Status: ERROR 07: stopped\r\n")});
    const auto start = std::chrono::steady_clock::now();
    run({"-ip", scanner.host(), "events"});
    // Three pauses of 100 ms make 300. There is no upper limit, so a slow machine does not fail
    // the test.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(300));
    const std::string line = "LINUX_TODO: main-skv:736 Abbruch der while schleife implementieren\n";
    // One line for each poll that succeeded. The stop adds none.
    EXPECT_EQ(out, line + line + line);

    // Nobody reads them any more.
    scanner.on("/cgi/events", OK);
    // The scanner would answer OK for ever, so this run returns just because the program gives up
    // when its output fails.
    run({"-ip", scanner.host(), "events"}, "", "/dev/full");
    EXPECT_EQ(err, "ERROR standard output cannot be written\n");
}

// Only a signal ends these. The scanner would go on refusing everybody else.
TEST_F(SkvCommand, ClosesItsSessionWhenItIsEnded) {
    // Three ways to wait without end: events that keep coming, a document that is not there, and a
    // scan without an answer.
    scanner.on("/cgi/events", OK);
    scanner.on("/cgi/check", text_reply("document: No\r\nStatus: OK\r\n"));
    scanner.on("/cgi/scan", scripted_reply{.end = scripted_reply::hold});
    write_file(dir / "wait", "open check document");
    for (const targets &words : std::vector<targets>{{"events"}, {"scan"}, {"-skv-script", "wait"}}) {
        // The number is taken before the thread starts and thus before run() sends anything. Two
        // more requests are the opening and the first one of the command. By then the shell has
        // written the new `pid`. Signalling earlier could hit the process number of the run
        // before.
        std::thread user([&, requests = scanner.targets().size() + 2] {
            scanner.wait_for_requests(requests);
            end();
        });
        targets all = {"-ip", scanner.host()};
        all.insert(all.end(), words.begin(), words.end());
        run(all);
        // A std::thread that is destroyed without being joined ends the whole test program.
        user.join();
        // The last request must be the closing, with the ID that the opening gave.
        EXPECT_EQ(scanner.targets().back(), "/cgi/skvclose?1") << words[0] << err;
    }
}

TEST_F(SkvCommand, KeepsAnAddressTypedIntoItsShell) {
    scripted_scanner other;
    // It would answer, so an "open" that went to the wrong scanner would show up in its targets.
    other.on("/cgi/skvopen", OK);
    // The typed address takes the place of the one from the command line. "quit" works in spite of
    // the word behind it, so the scan on the next line is not carried out.
    run({"-ip", other.host(), "-shell"}, "host \"" + scanner.host() + "\"\nopen\nclose\nquit now\nscan\n");
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/skvopen", "/cgi/skvclose?1"}));
    EXPECT_EQ(other.targets(), targets{});
}

TEST_F(SkvCommand, UploadsPanelScripts) {
    // The program makes a file of this name in its working folder and uploads it.
    const std::string name = dir / "tmp-edip-user-scr";
    write_file(dir / "precious", "precious");
    write_file(dir / "script", "button 1;\n");
    // Writing through this link would overwrite `precious`. The file must be made anew under the
    // name, and the name must be gone afterwards.
    std::filesystem::create_symlink("precious", name);
    run({"-ip", scanner.host(), "-edip-script", "script"});
    // The upload is the very first request, so no session is opened for it. A marking line is put
    // before the user's script.
    EXPECT_NE(scanner.requests().at(0).find("filename=\"tmp-edip-user-scr\"\r\nContent-Type: "
                                            "application/octet-stream\r\n\r\n/*edip-user*/\nbutton 1;\n"),
              std::string::npos);
    EXPECT_EQ(read_file(dir / "precious"), "precious");
    EXPECT_FALSE(file_exists(name));

    // The panel would lose its script.
    for (const char *word : {"-edip-script", "-edip-remote"}) {
        run({"-ip", scanner.host(), word, "missing"});
        EXPECT_TRUE(complains("ERROR 1003: upload file >missing<")) << err;
    }
    // Still the one upload from above: with an unreadable script nothing is sent.
    EXPECT_EQ(scanner.targets().size(), 1U);

    // Serves the panel until it is ended, at the address that the scanner sees.
    std::thread user([this] {
        // The second request in this test is the upload of the run below. After it the program
        // keeps serving, and run() would not return without the signal.
        scanner.wait_for_requests(2);
        end();
    });
    run({"-ip", scanner.host(), "-edip-remote", "script"});
    user.join();
    EXPECT_NE(
        scanner.requests().at(1).find("\r\n\r\n/*edip-user*/\nremote_ip = \"127.0.0.1\";\nremote_port = "
                                      "8117;\nbutton 1;\n"),
        std::string::npos);
}

} // namespace
