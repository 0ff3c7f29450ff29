// Every word of ktl-test, as the real program.
#include "running_program.h"

#include "common/ktl_home.h"
#include "img-name/img_msg.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"
#include "test-job/sample_job.h"
#include "test-pages/capture_folder.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;
using testing::Not;

namespace {

using words = std::vector<std::string>;

// Runs the built ktl-test and ktl-view as real processes and judges them by exit status, output,
// files and windows. Tests on Harness run a program to its end without a display; tests on
// HarnessWindow start it beside the test, find its windows by title and ask them to close. Both
// work in a folder `dir`, which a test fills with input files before the start. Two tables feed
// the parameterized tests, and the other tests spell out runs that need several steps or files of
// their own.
class Harness : public testing::Test {
protected:
    // Without a display, for a user who never started a program.
    tool_result run(words args) {
        // `env` prepares the ground and then becomes the program: DISPLAY is removed, the working
        // folder is `dir`, so a relative name such as "a.tif" is found there, and G_DEBUG makes
        // GLib abort at a warning, which spoils the exit status. `args` is a copy, so the caller's
        // list stays as it is.
        args.insert(args.begin(), {"/usr/bin/env", "-u", "DISPLAY", "-C", dir.path(),
                                   "G_DEBUG=fatal-warnings", KTL_BIN_DIR "/ktl-test"});
        tool_result result = run_tool(args);
        // Some cases expect a failing status, behind which a sanitizer's report could hide, so the
        // output is searched as well.
        EXPECT_FALSE(result.says("Sanitizer") || result.says("runtime error")) << result.output;
        return result;
    }

    temp_home home;
    temp_dir dir;
};

struct word_case {
    words args;
    int status;
    const char *says;
};

class HarnessWord : public Harness, public testing::WithParamInterface<word_case> {};

struct window_case {
    words args;
    const char *title;
    bool gtk_leaks = false; // in stock icons and the file chooser
};

// These name the tests.
std::ostream &operator<<(std::ostream &out, const word_case &each) {
    out << "ktl-test";
    for (const std::string &word : each.args)
        out << " " << word;
    return out;
}
std::ostream &operator<<(std::ostream &out, const window_case &each) {
    return out << each.args.back();
}

// Serves TEST_P and TEST_F alike. GetParam() fails in a TEST_F, so open_and_close takes what it
// needs as arguments.
class HarnessWindow : public gui_test, public testing::WithParamInterface<window_case> {
protected:
    // Polls until the program has ended. Once the titled window was seen, each poll asks the
    // visible windows to close, so a dialog that comes up on the way out is closed by a later
    // poll. A program that ends without showing the window stops the wait too, and then
    // `was_shown` fails the test.
    void open_and_close(const words &args, const char *title, const words &variables = {}) {
        running_program program(dir.path(), args, variables);
        bool was_shown = false;
        EXPECT_TRUE(wait_until([&] {
            was_shown = was_shown || !windows_titled(title).empty();
            if (was_shown)
                std::ranges::for_each(windows_titled("."), ask_to_close);
            return program.has_ended();
        }));
        // Sets the stop flag before it takes the result, so a program that outlasted the wait is
        // told to end. It works once for each program, as the future is empty afterwards.
        const tool_result result = program.result();
        EXPECT_TRUE(was_shown);
        EXPECT_EQ(result.status, 0) << result.output;
    }

    temp_dir dir;
};

} // namespace

TEST_P(HarnessWord, NeedsNoDisplay) {
    write_file(dir / "program", "signal \"signal-workspace-change-02\";\n");
    write_file(dir / "faulty", "until 3;\n");
    write_file(dir / "signals", "");
    write_file(dir / "window", "no_check item label hello { }");
    img_msg_create(dir.path(), "0000/0001", "scan", 1, "scanner", "too dark");
    std::filesystem::rename(dir / "info/0000/0001.ktl-msg", dir / "copy.ktl-msg");
    const tool_result result = run(GetParam().args);
    EXPECT_EQ(result.status, GetParam().status) << result.output;
    EXPECT_THAT(result.output, HasSubstr(GetParam().says));
}

// Without a name function the tests are numbered from 0 by their place in the list, so a case
// inserted in the middle renumbers those after it.
INSTANTIATE_TEST_SUITE_P(
    Words, HarnessWord,
    testing::ValuesIn(std::vector<word_case>{
        {{},
         1,
         "send-signal signal \"signal msg&msg2\" - Send ktl script signal\nvar-hbox                             - TvkVarBox Test\n\nhotkey-edit "},
        {{"-help"}, 1, "GTK  Version 2.24:32\nGLIB Version 2.64:6\nKtl test programm\n"},
        {{"curl"}, 1, "Usage:"},
        {{"-tvk-mode"}, 0, ""},
        {{"job", "-parse-index", "a%s(b)"}, 0, "main_parse_index: >"},
        {{"job", "-convert-all-jobs"}, 0, ""},
        {{"job", "-convert-job", "missing.skv-ktl-job"}, 1, ""},
        {{"job", "-nonsense"}, 1, "job widget test programm"},
        {{"web-kit"}, 0, "web-kit test only under linux"},
        {{"events"}, 0, ""},
        {{"send-to-ktl-signal"}, 0, ""},
        {{"dialog-combo"}, 0, ""},
        {{"completion"}, 0, ""},
        {{"string-escape"}, 0, "string escape"},
        {{"encode-url"}, 0, "TEST encode querry >var1=val1;var2=val2%20val2;ende<"},
        {{"signal-test"},
         0,
         "start------------------------------\n        signal-test-01\n        signal-test-02\n        signal-test-03\nSend signal end"},
        {{"tiff2jpeg", "one"}, 1, "ktl-test tiff2jpeg src-image dst-image"},
        {{"file-list-check"}, 0, ""},
        {{"file-list-check", "none"}, 1, "ERROR open >none<"},
        {{"pdftk-mpage"}, 0, "0030.pdf"},
        {{"scan-stop"}, 0, ""},
        {{"hotkey-parse"}, 1, "ERROR no file name given"},
        {{"hotkey-parse", "program"}, 0, "signal-workspace-change-02"},
        {{"hotkey-parse", "faulty"}, 1, "ERROR: An \"until\" has no \"repeat\""},
        {{"signal-hotkey", "program"}, 0, "signal-workspace-change-02"},
        {{"hotkey-translate"}, 0, "signal-ktl-single-scan"},
        {{"script", "-create-dist", "window"}, 0, "item label   \"hello\"  {"},
        {{"script", "-script", "program"}, 1, "ERROR: Load script >program<"},
        {{"signal-cfg-write"}, 1, "Usage:"},
        {{"signal-cfg-write", "signals"}, 0, ""},
        {{"collect-infos", "-help"}, 1, ""},
        {{"img-msg", "copy.ktl-msg"}, 0, "IMG_MSG Print Start:\nscanner: too dark\nIMG_MSG Print Ende:"},
        {{"trace-log-calc", "1", "9", "0"}, 1, "schema=0"},
        {{"trace-log-calc", "1", "7", "3", "0"}, 0, "entry_schema=0\nSchema 0003\nSchema 0006\n"}}));

// Without arguments the tool takes 1, 17, 3 and 4 for its four numbers. With 17 images and schema
// 3 there is an entry at each multiple of 3 up to 15; images 16 and 17 fill no further step. The
// entry_schema of 4 closes a group after 0012, so 0015 stands in a group of its own, marked as the
// last.
TEST_F(Harness, TheTraceLogCalculatorGroupsItsEntries) {
    EXPECT_EQ(run({"trace-log-calc"}).output,
              "trace_log_calc: numbering_offset=1 images=17 schema=3 entry_schema=4\n"
              "    prefix  first >>>>>>> 0003\n"
              "            entry(1) 0003\n"
              "            entry(5) 0006\n"
              "            entry(5) 0009\n"
              "            entry(3) 0012\n"
              "    postfix >>>>>>   0012\n"
              "    prefix  >>>>>>   0015\n"
              "            entry(4) 0015\n"
              "    postfix last <<<<<<< 0015\n");
    // Offset 0 counts from 0, so the second of two images is 0001. It fills the group of two, and
    // nothing follows it.
    EXPECT_TRUE(run({"trace-log-calc", "0", "2", "1", "2"}).says("entry(2) 0001\n    postfix last"));
    EXPECT_TRUE(run({"trace-log-calc", "0", "1", "1", "1"}).says("entry(1) 0000\n    postfix >>>>>>"));
}

TEST_F(Harness, WordsForFilesWorkInTheFolderAndLeaveTheHomeAlone) {
    write_tiff(dir / "a.tif");
    EXPECT_EQ(run({"-log", "tiff2jpeg", "a.tif", "a.jpg"}).status, 0);
    EXPECT_TRUE(file_exists(dir / "a.jpg"));
    EXPECT_THAT(read_file(dir / "ktl-test.log"), HasSubstr("Ktl Test Prg"));

    write_file(dir / "src.cfg", "string user_name \"Ada\"\nstring other \"private\"\n");
    EXPECT_EQ(run({"test"}).status, 0);
    EXPECT_THAT(read_file(dir / "dst.cfg"), testing::AllOf(HasSubstr("Ada"), Not(HasSubstr("private"))));

    // `both` stands in the two lists, with 2 and 77. The merged list must carry the user's 77 and
    // also keep the entry that only the first list has.
    write_file(dir / "test-modes-list", "int shipped 1\nint both 2\n");
    write_file(dir / "test-user-modes-list", "int both 77\n");
    EXPECT_EQ(run({"cfg-merge"}).status, 0);
    EXPECT_THAT(read_file(dir / "tmp-modes-list"), testing::AllOf(HasSubstr("shipped"), HasSubstr("77")));

    std::filesystem::create_directory(dir / "sub");
    // The link leads from sub back to the folder above, which makes a circle. A listing that
    // followed it would come to sub/up/sub and so on, so the link itself has to be named, but
    // nothing below it.
    std::filesystem::create_directory_symlink("..", dir / "sub/up");
    EXPECT_THAT(run({"dir-list"}).output,
                testing::AllOf(testing::ContainsRegex("dir_list dir  0x[0-9a-f]+ >./sub<"),
                               HasSubstr(">./sub/up<"), Not(HasSubstr("up/"))));
    // Has to stay last, since it speaks for all the runs above.
    EXPECT_TRUE(std::filesystem::is_empty(home.path()));
}

TEST_F(Harness, FindsAMissingPageAndRebuildsALostList) {
    const capture_folder job;
    store_page(*img_store::open(job.capture), job.page("one"));
    const std::string list = ktl_gen_file_list_path(job.capture).value();
    // `remove` returns false for a file that is not there, so this also proves that the path is
    // that of a real list. Otherwise the recovery would be tested with nothing lost.
    ASSERT_TRUE(std::filesystem::remove(list));
    EXPECT_EQ(run({"recover-file-list", job.capture}).status, 0);
    EXPECT_EQ(words_of(*img_store::open(job.capture)), "one");
    EXPECT_EQ(run({"img-list", job.capture, "--list"}).status, 0);
    EXPECT_EQ(run({"file-list-check", list}).output, "check start >" + list + "<\ncheck end\n");
    std::filesystem::remove_all(job.capture + "/images");
    EXPECT_TRUE(run({"file-list-check", list}).says("check >Check Image: Missing"));
}

TEST_P(HarnessWindow, OpensAndEndsWhenItIsClosed) {
    words args = GetParam().args;
    args.insert(args.begin(), "ktl-test");
    // For the cases marked gtk_leaks LeakSanitizer is told not to look. In the others a leak
    // changes the exit status, which open_and_close expects to be 0.
    open_and_close(args, GetParam().title,
                   {GetParam().gtk_leaks ? "LSAN_OPTIONS=detect_leaks=0" : "LSAN_OPTIONS="});
}

TEST_F(HarnessWindow, ShowsThePagesOfAJob) {
    const sample_job job(dir.path(), "book");
    open_and_close({"ktl-test", "img-mng", job.place.job_file}, "ktl-job");
    EXPECT_TRUE(
        run_tool({"ktl-test", "display"}).says("diplay width  (pixel) 1366\ndiplay height (pixel) 768\n"));
}

TEST_F(HarnessWindow, TriesAScriptThatScans) {
    write_file(dir / "window", R"(no_check item top script_main { title = Trial;
                                      item vbox { item img_mng { } item scan_thread { } } })");
    open_and_close({"ktl-test", "script", "-script", "window"}, "Trial");
}

TEST_F(HarnessWindow, TheViewerOpensAnImageOrAnythingElse) {
    write_jpeg(dir / "page.jpg");
    write_file(dir / "text", "no image");
    for (const char *file : {"page.jpg", "text"})
        open_and_close({"ktl-view", file}, "KtlView 0.5");
    EXPECT_THAT(run_tool({"ktl-view", "-version"}).output, testing::StartsWith("ktl-view version 0.5 date "));
    EXPECT_EQ(run_tool({"ktl-view", "/?"}).output, "");
}

TEST_F(HarnessWindow, TheViewerReloadsTheFileOfItsCommandLine) {
    write_jpeg(dir / "page.jpg");
    running_program program(dir.path(), {"ktl-view", "page.jpg"}, {});
    std::vector<GdkNativeWindow> windows;
    ASSERT_TRUE(wait_until([&] { return !(windows = windows_titled("KtlView")).empty(); }));
    const std::string log = env.home / ".Skarvel 6.00/log/view.log";
    // `find` and `rfind` differ only when the log names the file at least twice: with one mention
    // they agree, and with none both are npos. The click is repeated with each poll, so one that
    // comes before the window is ready does no harm.
    EXPECT_TRUE(wait_until([&] {
        xdotool({"mousemove", "--window", std::to_string(windows[0]), "85", "25", "click", "1"}); // Reload
        const std::string said = read_file(log);
        return said.find("->page.jpg<-") != said.rfind("->page.jpg<-");
    }));
    ask_to_close(windows[0]);
    // result() would stop a program that still runs, and its status would then say nothing about
    // the closing. So the end is awaited first.
    ASSERT_TRUE(wait_until([&] { return program.has_ended(); }));
    EXPECT_EQ(program.result().status, 0);
}

TEST_F(HarnessWindow, TheViewerWorksInTheFoldersThatItIsGiven) {
    write_jpeg(dir / "page.jpg");
    const temp_dir other;
    // The recursive copy creates its target folder, but not the parent of it.
    std::filesystem::create_directory(other / ".Skarvel 6.00");
    std::filesystem::copy(env.home / ".Skarvel 6.00/cfg", other / ".Skarvel 6.00/cfg",
                          std::filesystem::copy_options::recursive); // or it would greet a new user
    open_and_close({"ktl-view", "page.jpg", "-home", other.path(), "-cfg", other.path()}, "KtlView 0.5");
    EXPECT_THAT(read_file(other / ".Skarvel 6.00/log/view.log"), HasSubstr("->page.jpg<-"));
}

INSTANTIATE_TEST_SUITE_P(Words, HarnessWindow,
                         testing::ValuesIn(std::vector<window_case>{
                             {{"job", "-job-browser"}, "Job Browser"},
                             {{"device-finder"}, "Device Finder"},
                             {{"-log", "-tvk-mode", "settings"}, "Settings Tool"},
                             {{"script-view"}, "ScriptEdit"},
                             {{"script-edit"}, "ScriptEdit"},
                             {{"signal-edit"}, "signal-edit", true},
                             {{"image-status"}, "TvkImgStatus"},
                             {{"modes"}, "Dialog Template"},
                             {{"user"}, "User management"},
                             {{"date-edit"}, "Date String Edit"},
                             {{"font-select"}, "Select Text Font", true},
                             {{"font-sel"}, "Select Text Font", true},
                             {{"icon-view"}, "Icon View"},
                             {{"ktl-properties"}, "KTL Properties"},
                             {{"global-symbols"}, "Global Symbols"},
                             {{"hotkey-edit"}, ".", true},
                             {{"file-sel-multiple-unix"}, "file-sel-multiple-unix", true},
                             {{"meta-data-pdf"}, "meta-data-pdf"},
                             {{"note-book"}, "note-book"},
                             {{"wise-edit"}, "wise-edit"},
                             {{"dialog-trace-log"}, "dialog-trace-log"},
                             {{"dialog-image-files"}, "dialog-image-files"},
                             {{"var-hbox"}, "var-hbox"},
                             {{"var-vbox"}, "var-vbox"}}),
                         [](const auto &info) {
                             // GoogleTest allows only letters, digits and underscores here, and
                             // each name only once: {"-log", "-tvk-mode", "settings"} becomes
                             // "settings" and "var-hbox" becomes "varhbox". Two cases with the
                             // same last word would clash.
                             std::string name = info.param.args.back();
                             std::erase(name, '-');
                             return name;
                         });
