// Scripts are imported and edited by hand: whatever they hold, the program goes on and says what was wrong.
#include "base/core/flags.h"
#include "base/core/format.h"
#include "script_file.h"

#include <filesystem>
#include <random>
#include <sys/stat.h>
#include <thread>

using namespace ktl::test;
using testing::ContainsRegex;
using testing::HasSubstr;

namespace {

// Line and column, which a message must contain so that the author of a script can find the spot.
const char *const a_place = "[0-9]+:[0-9]+";

// Compiles and runs; what was reported when it does not compile.
std::optional<std::string> compile_error(const std::string &text) {
    // Declared before the script, because the callback keeps a reference to it and may still be
    // called during the run.
    std::string reports;
    auto name = name_new_from_mem(text, [&](const std::string &line) { reports += line; });
    if (!name)
        return reports;
    // The result is dropped on purpose: errors while running are allowed here, and only a failure
    // to compile is handed back.
    name_exec(*name, nullptr);
    return std::nullopt;
}

std::string repeat(const std::string &text, int times) {
    std::string all;
    while (times--)
        all += text;
    return all;
}

// 2^40 calls, none of them deep enough to fill the stack.
const char *const endless = R"(init { int depth; string s; }
    function f { if depth < 40 { depth = depth + 1; f(); f(); depth = depth - 1; } }
    function hoard { if depth < 40 { depth = depth + 1; strcat(s, s); __append_file_check_list__(s);
                                     hoard(); hoard(); depth = depth - 1; } })";

} // namespace

TEST(Hostile, RandomBytes) {
    // A fixed seed makes a failing round come up again in the next run.
    std::mt19937 random(1);
    for (int round = 0; round < 300; round++) {
        // Starting inside a section sends the bytes to the parser of statements or of declarations
        // in turn, instead of failing at the first word.
        std::string text = round % 2 ? "exec { " : "init { ";
        for (int i = 0; i < 200; i++)
            text += char(1 + random() % 255);
        // The word compiled contains no position, so a text that was accepted by chance fails the
        // check too.
        EXPECT_THAT(compile_error(text).value_or("compiled"), ContainsRegex(a_place)) << round;
    }
    // The length is given because the literal would otherwise end at its first zero byte. The loop
    // above makes only the bytes 1 to 255.
    EXPECT_THAT(script_file(std::string_view("exec {\0\0\0}", 10)).errors(), ContainsRegex(a_place));
}

// The calls are well formed but have wrong types and counts. Such mistakes belong to the run, so
// compiling must succeed and the run must come back.
TEST(Hostile, RandomCallsAndOperandsCompileAndRun) {
    const std::vector<std::string> functions = {"sprintf",
                                                "msprintf",
                                                "fprintf",
                                                "fclose",
                                                "strlen",
                                                "strcpy",
                                                "strcat",
                                                "strcmp",
                                                "substr",
                                                "atoi",
                                                "create_path",
                                                "repl_img_ext",
                                                "remove_extension",
                                                "setting_value",
                                                "lingo_get",
                                                "md5sum",
                                                "sprintf_date",
                                                "msprintf_date",
                                                "magazine_simplex",
                                                "magazine_duplex",
                                                "__append_display_list__",
                                                "__append_multi_page_list__",
                                                "__pdftk_mpage_entry__",
                                                "__func_printf_info_data_file__",
                                                "__func_image_msg__",
                                                "f"};
    // Limits of int, pointers moved by an offset, names of functions used as values, and formats
    // that are unfinished or unknown.
    const std::vector<std::string> values = {
        "i",          "s",        "p",          "f",           "strlen",         "0",
        "-1",         "3",        "2147483647", "-2147483648", "(s + 8)",        "(p + 1)",
        "\"\"",       "\"%s%d\"", "\"%n%c%R\"", "\"%:xml\"",   "\"a:b/c.d%A%\"", "f()",
        "test_func()"};
    std::mt19937 random(2);
    // Draws by reference from the one generator, so functions, values and counts all come from the
    // same sequence.
    auto any = [&](const std::vector<std::string> &of) { return of[random() % of.size()]; };
    for (int round = 0; round < 300; round++) {
        // The pointer p starts as 3, an address that was never a stream, so any builtin that used
        // it unchecked would crash.
        std::string text = "init { int i; string s; ptr p = 3; } function f { } exec { ";
        for (int calls = 0; calls < 20; calls++) {
            text += any(functions) + "(" + any(values);
            // One argument is always there and up to three follow.
            for (unsigned more = random() % 4; more; more--)
                text += ", " + any(values);
            text += ");";
        }
        EXPECT_EQ(compile_error(text + "s = " + any(values) + "; }"), std::nullopt);
    }
}

TEST(Hostile, AScriptCutAnywhereInsideASection) {
    const std::string head = "init { int n; string s = \"x\"; } function f {";
    // Packs a comment, a switch with a negative case, joined strings, an index, a hex number and
    // both branches of an if into one function, so the cuts fall into each of them.
    const std::string body =
        R"( /* note */ switch n { case -1: s = msprintf("%d\n" "", n[0] * (2 + 0x1)); break;
        default: if n >= 1 { return 1; } else { strcat(s, "y"); } } })";
    // The whole text has to compile; otherwise the errors below would prove nothing about the
    // cuts.
    ASSERT_EQ(compile_error(head + body), std::nullopt);
    // Each length short of the whole lacks at least the last brace of the function.
    for (std::size_t length = 0; length < body.size(); length++)
        EXPECT_THAT(compile_error(head + body.substr(0, length)).value_or("compiled"), ContainsRegex(a_place))
            << length;
    // Stops just before the brace that ends init, because from there on the section is complete
    // and a cut need not be an error.
    for (std::size_t length = 1; length <= head.find('}'); length++)
        EXPECT_THAT(compile_error(head.substr(0, length)).value_or("compiled"), ContainsRegex(a_place))
            << length;
}

// The parser calls itself for each level, so without a limit a long row of brackets would overflow
// the stack and end the program.
TEST(Hostile, NestingHasALimit) {
    // On a thread, as finalize compiles.
    std::jthread([] {
        // One row for each way to go deeper: blocks, brackets, if without braces, operators of
        // rising rank with a call, and switch.
        const std::pair<const char *, const char *> cases[] = {
            {"init ", "{"},
            {"exec ", "{"},
            {"exec { return ", "("},
            {"exec { ", "if 1 "},
            {"exec { return ", "1||1&&1|1&1==1<1+1*strlen("},
            {"exec { ", "switch 1 { case 1: "}};
        // Nothing is closed, but the limit must be met long before the end of the text.
        for (auto [start, level] : cases)
            EXPECT_THAT(compile_error(start + repeat(level, 100000)).value_or(""),
                        HasSubstr("unexpected token"))
                << level;
        // Bounds the limit from the other side: 900 brackets are still accepted.
        EXPECT_EQ(compile_error("exec { return " + repeat("(", 900) + "1" + repeat(")", 900) + "; }"),
                  std::nullopt);
    });
}

// Such as a table of names, one for each page.
TEST(Hostile, AChainOfElseIfIsNoNesting) {
    // Together with the loop this gives 5000 branches, far more than the nesting allowed, so an
    // else if must not count as a level deeper.
    std::string chain = "if n == 0 s = \"0\";";
    for (int page = 1; page < 5000; page++)
        chain += ktl::format(" else if n == %d { s = \"%d\"; }", page, page);
    // No branch fits 5000, so s stays empty unless an else follows. A new if after the chain is a
    // statement of its own and runs as well, so with 7 it replaces the text that the chain has
    // set.
    const struct {
        int n;
        const char *rest, *result;
    } cases[] = {{0, "", "0"},
                 {4999, "", "4999"},
                 {5000, "", ""},
                 {5000, "else s = \"none\";", "none"},
                 {7, "else s = \"none\";", "7"},
                 {7, "if n == 7 s = \"seven\";", "seven"}};
    for (const auto &[n, rest, result] : cases) {
        script_file script(ktl::format("init { int n = %d; string s; } exec { ", n) + chain + rest + "}");
        EXPECT_EQ(script.errors(), "");
        EXPECT_EQ(script.run("exec"), 0);
        EXPECT_EQ(script.text("s"), result);
    }
}

TEST(Hostile, EndlessRecursion) {
    script_file script("function fine { }\nfunction again {\n again(); }");
    EXPECT_EQ(script.run("again"), NAME_ERR_EXEC_SCRIPT);
    // The return value only says that the script failed; the cause is in error.
    EXPECT_EQ(script.name->error, NAME_ERR_STACK_OVERFLOW);
    EXPECT_THAT(script.name->error_list,
                testing::ElementsAre("ERROR: Numbering script: Stack overflow in function again\n",
                                     HasSubstr("line 3:")));
    // The name of the image is replaced, so no name from a broken run can be taken for a good one.
    EXPECT_EQ(script.text("image_name"), "ERROR in script");
    // The next run clears the error, so one bad function does not block the others.
    name_exec(*script.name, "fine");
    EXPECT_EQ(script.name->error, 0);
}

TEST(Hostile, ThereAreNoLoops) {
    // These words are ordinary unknown symbols, which leaves recursion as the way to run on
    // without end. Columns count from 0: "exec { " has seven characters, so the word stands at 7.
    for (std::string loop : {"while", "for", "do", "goto"})
        EXPECT_THAT(compile_error("exec { " + loop + " 1 {} }").value_or(""),
                    HasSubstr("1:7 undefined symbol " + loop));
}

TEST(Hostile, AnEndlessRunEndsAtTheStopFlag) {
    // The report of the division raises the flag, so the run is well under way by then.
    script_file script(endless + std::string("exec { depth = 1 / 0; f(); }"));
    ktl::stop_flag stop;
    script.name->stop = &stop;
    // Takes the limit on steps out of play, so that only the flag can end this run.
    script.name->max_steps = UINT64_MAX;
    script.name->pr_error = [&](const std::string &) { stop.set(); };
    EXPECT_EQ(script.run(), NAME_ERR_EXEC_SCRIPT);
    EXPECT_EQ(script.name->error, NAME_ERR_STOPPED);
    // Still above 0 because the run broke off inside f, before the calls had taken depth back.
    EXPECT_GT(script.number("depth"), 0);
}

// The limit on steps ends a run that nobody stops, whether it only takes time or hoards memory
// too.
TEST(Hostile, AnEndlessRunEndsByItself) {
    for (const char *function : {"f", "hoard"}) {
        script_file script(endless);
        script.name->max_steps = 100000;
        // Doubling an empty text would leave it empty, and hoard would collect nothing.
        name_sym_put_val(*script.name, "s", "x");
        EXPECT_EQ(script.run(function), NAME_ERR_EXEC_SCRIPT);
        EXPECT_EQ(script.name->error, NAME_ERR_STOPPED);
        EXPECT_THAT(script.errors(), ContainsRegex(a_place));
    }
}

// Each of them may write a file or a log line, and the screen waits meanwhile.
TEST(Hostile, AnEndlessRunMakesFewCallsOfBuiltins) {
    script_file script(R"(init { int depth; }
        function f { __append_file_check_list__("x");
                     if depth < 40 { depth = depth + 1; f(); f(); depth = depth - 1; } })");
    // The limit is left as it comes. Each call of f adds one entry, so the length of the list is
    // the number of calls made; the lower bound makes sure that an honest script has room.
    EXPECT_EQ(script.run("f"), NAME_ERR_EXEC_SCRIPT);
    EXPECT_THAT(script.name->file_check_list.size(), testing::AllOf(testing::Gt(5000u), testing::Le(10000u)));
}

TEST(Hostile, FilesWithoutAnEndAreNotRead) {
    temp_dir dir;
    // Opening a pipe that nobody writes to would block, so a missing check shows as a test that
    // hangs.
    ASSERT_EQ(::mkfifo((dir / "pipe").c_str(), 0600), 0);
    write_file(dir / "huge", "text");
    // 65 << 20 is 65 MiB. The file only claims this size and takes up hardly any disk.
    std::filesystem::resize_file(dir / "huge", 65 << 20);
    for (const std::string &path : {dir / "huge", dir / "pipe", std::string("/dev/zero")}) {
        statements script("s = read_file(\"" + path + "\");");
        ASSERT_EQ(script.text("s"), "");
        // The report names the file, since the script sees nothing but an empty text.
        EXPECT_THAT(script.errors(), HasSubstr(path));
    }
}

// One for each page would use up the descriptors of the whole program in the middle of a book.
TEST(Hostile, ForgottenStreamsAreClosed) {
    // Five runs of page overwrite p without closing it, while kept is opened once and held
    // throughout.
    script_file script(R"(init { ptr kept; ptr p; string path; }
        function open { kept = fopen(path, "a"); }
        function page { p = fopen(path, "a"); fprintf(p, "x"); }
        function close { fclose(p); fprintf(kept, "y"); fclose(kept); })");
    name_sym_put_val(*script.name, "path", script.dir / "out");
    script.run("open");
    for (int page = 0; page < 5; page++)
        script.run("page");
    // Left are kept and the last p. The oldest stream is still open, so it is not age that decides
    // but whether a variable holds it.
    EXPECT_EQ(script.name->streams.size(), 2u);
    script.run("close");
    // All streams append to one file: the five x, closed early or late, and then the y, which
    // proves that kept was still usable.
    EXPECT_EQ(read_file(script.dir / "out"), "xxxxxy");
    EXPECT_EQ(script.errors(), "");
}

TEST(Hostile, TextsDoNotGrowWithoutEnd) {
    // 28 doublings would make 2^28 characters, or 256 MiB. The call that goes too far returns -1
    // and reports it.
    statements script("s = \"x\";" + repeat("i = strcat(s, s);", 28));
    EXPECT_EQ(script.number("i"), -1);
    EXPECT_THAT(script.errors(), HasSubstr("strcat: ERROR not enoght memory\n"));
}

TEST(Hostile, NoValueChangesItsType) {
    // A number taken for a text would be used as an address. The check comes at run time and ends
    // the script, unlike a wrong argument to a builtin, which is only reported.
    for (const char *code : {"i = \"text\";", "s = 4096;", "s = t + 8;", "s = p;", "p = 3;", "s = strlen;"}) {
        statements script(code);
        EXPECT_EQ(script.result, NAME_ERR_EXEC_SCRIPT) << code;
        EXPECT_EQ(script.name->error, NAME_ERR_WRONG_SYMBOL_TYPE) << code;
    }
}

TEST(Hostile, OnlyDefinedFunctionsRun) {
    // f is declared without a body, and g is called before it is declared a second time as a
    // pointer with a value; neither may be jumped to.
    script_file script("init { int f(); int g(); } exec { g(); } init { ptr g = 99999; }");
    // Variables, a builtin, the two declarations, an unknown name and the exec section, which is
    // no function for name_exec.
    for (const char *function : {"max_images", "image_name", "strlen", "f", "g", "missing", "exec"}) {
        EXPECT_EQ(name_exec(*script.name, function), ~name_val_t(0)) << function;
        EXPECT_EQ(script.name->error, NAME_ERR_UNKNOWN_FUNCTION) << function;
    }
}

TEST(Hostile, OnlyOpenStreamsAreWritten) {
    // Three kinds of bad stream: a made-up address, one already closed, and a made-up one put in
    // the place of the command file.
    script_file script(R"(init { ptr made_up = 3; ptr p; int a; int b; int c; string path; }
        exec { a = fprintf(made_up, "x") + fclose(made_up);
               p = fopen(path, "w"); fclose(p); b = fprintf(p, "x") + fclose(p);
               __var_finalize_cmd_fp__ = made_up; c = fprintf(__var_finalize_cmd_fp__, "x"); })");
    name_sym_put_val(*script.name, "path", script.dir / "out");
    EXPECT_EQ(script.run(), 0);
    // Both calls fail with -1 each, and the sum shows that the script went on after the first.
    EXPECT_EQ(script.number("a"), -2);
    EXPECT_EQ(script.number("b"), -2);
    EXPECT_EQ(script.number("c"), -1);
    // Two reports each for a and b and one for c.
    EXPECT_EQ(script.name->error_list.size(), 5u);
}
