/*
 * Runs small numbering scripts and compares what the builtin functions leave in variables, return
 * and report. Most tests paste a snippet into the statements helper, which runs it at once, and
 * then read the variables i and s and the error list. Tests that need values from outside or
 * several runs use script_file, put values in with name_sym_put_val and start the run themselves.
 * The expected texts and numbers are what existing scripts may depend on, odd wording included.
 */
#include "base/files/misc_io.h"
#include "img-name/page_number.h"
#include "script_file.h"

#include <ctime>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Gives a moment in 2024 (tm_year counts from 1900) in the local zone, so the hour printed later
// is the same in every zone. The -1 lets mktime find out about summer time.
int local_time(int month, int day, int hour, int minute, int second) {
    std::tm date{.tm_sec = second,
                 .tm_min = minute,
                 .tm_hour = hour,
                 .tm_mday = day,
                 .tm_mon = month - 1,
                 .tm_year = 124,
                 .tm_isdst = -1};
    return int(std::mktime(&date));
}

} // namespace

// Even the conversions that print the word error raise no report; the list of errors must stay
// empty throughout.
TEST(Builtins, Formats) {
    // Integers are wider than 32 bits, but %d prints the low 32: 65536 * 65536 gives 0, and %ld
    // gives 4294967296. A precision counts bytes and completes a letter it ends in: three bytes of
    // äöü end within ö, which gives äö. Letters count on like spreadsheet columns, so 703 = 26 *
    // 26 + 26 + 1 is AAA. Padding is measured before escaping: < in a width of 3 gets two blanks
    // although it prints as &lt;.
    const std::pair<const char *, const char *> cases[] = {
        {R"("%05d|%-4s|%x|%X", 42, "ab", 255, 255)", "00042|ab  |ff|FF"},
        {R"("%+i %u %x %#x %.3d %c", 1, -1, -1, 16, 7, 65)", "+1 4294967295 ffffffff 0x10 007 A"},
        {R"("%ld %d %hhd", 65536 * 65536, 65536 * 65536, 255)", "4294967296 0 -1"},
        {R"("%5.2s|%ls", "abc", "wide")", "   ab|wide"},
        {R"("%.1s|%.3s|%.0s|", "äb", "äöü", "ä")", "ä|äö||"}, // no letter is cut in half
        {R"("%R-%R|%6R|%R %R", 4, 1999, 9, 3899, 3900)", "IV-MCMXCIX|    IX|MMMDCCCXCIX error"},
        {R"("%a %a %a %A %A %a", 1, 26, 27, 28, 703, 0)", "a z aa AB AAA error"},
        {R"("%:xml:s", "<a&'\"\n>")", "&lt;a&amp;&apos;&quot;\n&gt;"},
        {R"("%:excelxml:s", "<\n")", "&lt;&#10;"},
        {"\"%:xml:s %:excelxml:s\", \"a\vb\", \"a\vb\"", "ab ab"}, // pasted from a catalogue
        {R"("%:htmlstr:s", "<&'\">")", "<&amp;&apos;&quot;>"},
        {R"("%:str:s", "a\"\\")", "a\\\"\\"},
        {R"("%:path:s %:unixpath:s %:dospath:s", "a\\b", "a\\b", "a/b")", "a/b a/b a\\b"},
        {R"("%-3:xml:s|%s|%:other:s", "<", "<", "<")", "&lt;  |<|<"},
        {R"("100%% %f% 50%")", "100% % 50"},
        {R"("a%:xml")", "a"},
    };
    for (auto [arguments, text] : cases) {
        statements script(std::string("s = msprintf(") + arguments + ");");
        EXPECT_EQ(script.text("s"), text) << arguments;
        EXPECT_EQ(script.errors(), "") << arguments;
    }
}

TEST(Builtins, ABadConversionIsReportedAndEndsTheText) {
    // Conversions that C knows but that would write to memory or take a width or position from the
    // arguments (%n, * and 9$) count as unknown here.
    const std::pair<const char *, const char *> cases[] = {
        {R"("a-%d")", " argument list, wrong paramter count.\n"},
        {R"("a-%d", "x")", " argument list, wrong data typ. data Must be an integer or char\n"},
        {R"("a-%ls", j)", " argument list, wrong data typ. j Must be a string\n"},
        {R"("a-%nd", 1)", " unknown conversion %nd\n"},
        {R"("a-%*d", 1)", " unknown conversion %*d\n"},
        {R"("a-%9$s", "x")", " unknown conversion %9$s\n"},
        {R"("a-%99999999999d", 1)", " unknown conversion"},
    };
    for (auto [arguments, report] : cases) {
        statements script(std::string("i = sprintf(s, ") + arguments + ");");
        // What was formatted before the bad conversion is kept.
        EXPECT_EQ(script.text("s"), "a-") << arguments;
        // The 1 is no length, as the text has two characters; sprintf returns it after a failure
        // too.
        EXPECT_EQ(script.number("i"), 1);
        // Exactly one report is allowed, and it must carry a position in the script.
        EXPECT_THAT(script.name->error_list,
                    ElementsAre(testing::AllOf(HasSubstr("ERROR: line 3 col "), HasSubstr(report))));
    }
}

// Pins down return values that a reader would not expect from C, so that a change to a builtin
// cannot silently renumber the images of an existing script.
TEST(Builtins, ResultsAndReports) {
    // Each row holds the code and the values of i and s after it. Where a call sets no result, i
    // takes that of the call before: after strlen("abc") both printf("") and a strcpy with wrong
    // types give 3.
    const struct {
        const char *code;
        // The row with strcmp gives 9 as 1 * 10 - 1 + 0, so the sign is the reverse of C's. In
        // substr positions count from 1 and length 0 means up to the end: 5, 0 of abcdef is ef.
        int i;
        const char *s;
        // Null means that no report may appear at all.
        const char *report = nullptr;
    } cases[] = {
        {R"(s = "b"; i = sprintf_escape(s, "a%s%s", s, s);)", 1, "abb"},
        {R"(i = build_image_name("%s_%04d", "job", 3); s = image_name;)", 1, "job_0003"},
        {R"(i = build_trace_entry("%d", 3); s = __var_trace_log_entry__;)", 1, "3"},
        {R"(strlen("abc"); i = printf("");)", 3, ""},
        {R"(s = "ab"; i = strcat(s, s);)", 4, "abab"},
        {R"(i = strcmp("a", "b") * 10 + strcmp("b", "a") + strcmp("c", "c");)", 9, ""},
        {R"(i = substr(s, "abcdef", 2, 3);)", 3, "bcd"},
        {R"(i = substr(s, "abcdef", 5, 0);)", 2, "ef"},
        {R"(s = "x"; i = substr(s, "abcdef", 7, 1);)", 0, ""},
        {R"(i = atoi("  -012ab") + atoi("x1");)", -12, ""},
        {R"(s = remove_extension("a.b/c.tar.gz"); strcat(s, full_path_without_extension("/a.b/c"));)", 0,
         "a.b/c.tar/a.b/c"},
        {R"(s = "a.tif"; i = repl_img_ext(s, "tif", 1);)", 5, "a.tif"},
        {R"(s = "a.jpg"; i = repl_img_ext(s, "tif");)", 9, "a.jpg.tif"},
        {R"(s = "a"; repl_img_ext(s, 5, 0);)", 0, "a"},
        {R"(s = "old"; i = create_path(s, 0, "/a/", "/b\\c/", "d", "", "e");)", 0, "/a/b/c/d"},
        {R"(s = "/old"; i = create_path(s, 1, "a");)", 0, "/old/a"},
        {R"(i = create_path(s, 0, "/a", msprintf("%3000s", "x"));)", -1, "/a",
         "ERROR: create_path path too long\n"},
        {R"(s = setting_value("+gamma:2+dpi:300", "DPI"); strcat(s, setting_value("a:1", "b"));)", 0,
         "300NotFound(b)"},
        {R"(s = lingo_get("kind", "group", "a"); strcat(s, lingo_get_string("group", "b"));)", 0, "ab"},
        {R"(s = md5sum("abc"); i = strcmp(md5sum(), md5sum()) != 0;)", 1, "900150983cd24fb0d6963f7d28e17f72"},
        {R"(i = strlen(sha256sum()); substr(s, sha256sum("abc"), 1, 8);)", 64, "ba7816bf"},
        {R"(i = strlen(sha512sum()); substr(s, sha512sum("abc"), 1, 8);)", 128, "ddaf35a1"},
        {R"(i = magazine_simplex(2, 8, 5) * 100 + magazine_duplex(0, 8, 1);)", 606, ""},
        {R"(i = fprintf(p, "x") + fclose(p) + unlink("/missing/file"); s = read_file("/missing/file");)", 0,
         ""},
        {R"(i = strcpy(s, "a", "b");)", -1, "", "strcpy: ERROR wrong par count 3\n"},
        {R"(strlen("abc"); i = strcpy(1, 2);)", 3, "", "ERROR: strcpy par 2 string expected\n"},
        {R"(i = sprintf();)", -1, "", "ERROR: do_sprintf : zu wenig parameter, anzahl=0\n"},
        {R"(i = atoi();)", -4, ""},
        {R"(i = magazine_duplex(s, s, 1);)", -2, "", "ERROR: magazine_duplex 2 expected int\n"},
        {R"(i = execute(1, s, 3, s);)", -2, "", "ERROR: excute par 3 string expected\n"},
        {R"(s = remove_extension(1);)", 0, "error(1) exepected string",
         "ERROR: remove_extension par 1 string expected\n"},
        {R"(s = lingo_get(s);)", 0, "error(0) parameter != 3"},
        {R"(s = sha256sum(1);)", 0, "error(2) emd5sttring string",
         "ERROR: md5sttring par 1 string expected\n"},
    };
    for (const auto &row : cases) {
        SCOPED_TRACE(row.code);
        statements script(row.code);
        // A builtin called wrongly reports it and returns a value, but the script itself still
        // ends without failure.
        EXPECT_EQ(script.result, 0);
        EXPECT_EQ(script.number("i"), row.i);
        EXPECT_EQ(script.text("s"), row.s);
        // The text from errors() has one more newline than the report.
        EXPECT_EQ(script.errors(), row.report ? row.report + std::string("\n") : "");
    }
}

TEST(Builtins, Files) {
    // A write to /dev/full fails only when the buffer is flushed, so it is fclose that returns -1
    // and not fprintf. The last file is left open on purpose.
    statements script(R"(create_path(t, 0, dir, "a"); p = fopen(t, "w"); fprintf(p, "a%db", 7); fclose(p);
        s = read_file(t); unlink(t);
        p = fopen("/dev/full", "w"); fprintf(p, "x"); i = fclose(p);
        create_path(t, 0, dir, "left-open"); p = fopen(t, "w"); fprintf(p, "kept");)");
    EXPECT_EQ(script.text("s"), "a7b");
    EXPECT_FALSE(file_exists(script.dir / "a"));
    EXPECT_EQ(script.number("i"), -1);
    // Destroying the script closes the stream it forgot; before that the text may still sit in the
    // buffer.
    script.name.reset();
    EXPECT_EQ(read_file(script.dir / "left-open"), "kept");
}

// The stream belongs to the caller. A script may write to it, but its fclose must not really close
// it.
TEST(Builtins, TheCommandFileStaysItsOwners) {
    script_file script(
        R"(exec { fprintf(__var_finalize_cmd_fp__, "copy\n"); fclose(__var_finalize_cmd_fp__); })");
    std::FILE *commands = tvk_fopen(script.dir / "commands", "w");
    // Handed in before the run, as finalize does not let the script open this stream itself.
    name_sym_put_val(*script.name, "__var_finalize_cmd_fp__", commands);
    EXPECT_EQ(script.run(), 0);
    script.name.reset();
    // Still usable after both the fclose in the script and the end of the script; otherwise the
    // caller would write to a closed stream and close it twice.
    std::fputs("eof", commands);
    EXPECT_EQ(std::fclose(commands), 0);
    EXPECT_EQ(read_file(script.dir / "commands"), "copy\neof");
}

TEST(Builtins, Dates) {
    // Three ways lead to the same text: build_date_string sets date_string, sprintf_date fills s
    // and msprintf_date returns the value. The variable sunday replaces the name of that day,
    // while Tuesday keeps its built-in one.
    script_file script(R"(init { string format; string s; string t; string sunday = "Sonntag"; }
        exec { build_date_string(format); sprintf_date(s, format, scan_time); t = msprintf_date(format, scan_time); })");
    const std::tuple<const char *, int, const char *> cases[] = {
        {"%Y-%m-%d %H:%M:%S %A %B %u", local_time(3, 5, 7, 8, 9), "2024-03-05 07:08:09 Tuesday March 2"},
        {"%I %A %B %u", local_time(10, 6, 0, 30, 0), "00 Sonntag Oktober 7"},
        {"%I", local_time(1, 1, 13, 0, 0), "01"},
        {"100%%%Q%s 50%", 1, "100 50"}};
    for (auto [format, time, text] : cases) {
        // The format is set from outside, so one compiled script serves all rows.
        name_sym_put_val(*script.name, "format", format);
        ASSERT_EQ(name_exec_script(script.name.get(), NAME_EXEC_PAGE, "exec", {.scan_time = time}), 0);
        for (const char *variable : {"date_string", "s", "t"})
            EXPECT_EQ(script.text(variable), text);
    }
}

TEST(Builtins, MagazineOrders) {
    // For 2, 4, 5, 6 and 12 images, the number found at each position, first for simplex and then
    // for duplex.
    const std::pair<std::vector<int>, std::vector<int>> cases[] = {
        {{2, 1}, {2, 1}},
        {{2, 3, 4, 1}, {4, 2, 1, 3}},
        {{3, 1, 4, 2, 6}, {3, 2, 5, 2, 0}},
        {{4, 2, 5, 3, 6, 1}, {4, 3, 6, 2, 1, 5}},
        {{6, 7, 4, 9, 2, 11, 8, 5, 10, 3, 12, 1}, {8, 6, 5, 7, 10, 4, 3, 9, 12, 2, 1, 11}}};
    for (const auto &[simplex, duplex] : cases) {
        const int images = int(simplex.size());
        for (int pos = 0; pos < images; pos++) {
            EXPECT_EQ(img_name_magazine_simplex(pos, images, 1), simplex[pos]) << pos << " of " << images;
            // The third argument is the number of the first image, so starting at 5 shifts each
            // result by 4: position 2 of 6 gives 6 + 4 = 10.
            EXPECT_EQ(img_name_magazine_duplex(pos, images, 5), duplex[pos] + 4) << pos << " of " << images;
        }
    }
}
