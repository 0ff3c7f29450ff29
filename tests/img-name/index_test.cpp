/*
 * Checks the way from a typed index string to a running script. A string is split into parts,
 * checked against a list of variables and turned into a statement; the list then yields script
 * text that the interpreter loads, and in places runs. Further tests store lists on disk, search
 * them and print the table of builtin variables. Expected messages, positions and counts are
 * mostly compared exactly, so a change of wording or of the builtin list must be followed up here.
 */
#include "img-name/index/index_builtin.h"
#include "img-name/index/index_script.h"
#include "img-name/index/index_string.h"

#include "base/core/file_io.h"
#include "base/files/misc_io.h"
#include "img-name/name.h"
#include "test-env/environment.h"

#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>

namespace {

using namespace ktl::test;

index_list_t builtins() {
    index_list_t list;
    tvk_index_get_builtin_list(list);
    return list;
}

// Generates the functions first, although they stand behind the init section in the text, and does
// so in a statement of its own to fix the order of the two calls. The list comes in by value, so
// whatever generation changes in it never reaches the caller.
std::string script_of(index_list_t list) {
    std::vector<index_list_entry_t> used;
    std::string functions = tvk_index_gen_functions(list, used);
    return tvk_index_gen_init_section(list) + functions;
}

TEST(IndexString, ErrorsNameTheirPlace) {
    const struct {
        const char *text, *error;
        unsigned flags = 0;
    } cases[] = {{"%04d(page_number)_%:xml:s(JOB_name)%%%s(md5sum())", nullptr},
                 {"%5Zd(side)", nullptr},
                 {"", nullptr, INDEX_SPLIT_REQUIRED},
                 {nullptr, "1:0 no index string", INDEX_SPLIT_REQUIRED},
                 {"abc%", "1:4 Formater"},
                 {"a\nb%q(x)", "2:4 Formater"},
                 {"%5", "1:2 Formater length"},
                 {"%5R(side)", "1:4 Formater length"},
                 {"%d", "1:2 missing '('"},
                 {"%:xml", "1:5 wrong escape string"},
                 {"%:0123456789012345678901234567890123:s(job_name)", "1:34 wrong escape string"},
                 {"%s(job_nam", "1:10 unknown variable"},
                 {"%s(job_name", "1:11 missing ')'"},
                 {"%s(md5sum", "1:9 missing '('"},
                 {"%s(md5sum(", "1:10 missing ')'"},
                 {"%s(md5sum()", "1:11 missing ')'"},
                 {"x%s(nothing)%d(image_name)", "1:1 unknown variable"},
                 {"%d(image_name)", "1:0 wrong format string. Must be %s"},
                 {"%s(side)", "1:0 wrong format string. Must be %d"},
                 {"%s(md5sum)", "1:0 Syntax error.  String function"},
                 {"C:/scan/%s(job_name)", nullptr, INDEX_SPLIT_PATH},
                 {"/scan/a:b", "1:7 illegal path", INDEX_SPLIT_PATH},
                 {"what?", "1:4 cr in path", INDEX_SPLIT_PATH}};
    index_list_t list = builtins();
    // A null error in the table means that the string is accepted; index_select_first_error then
    // returns an empty string without the "ERROR: at pos " prefix.
    for (auto [text, error, flags] : cases)
        EXPECT_EQ(index_select_first_error(tvk_index_string_split(&list, text, INDEX_WISE_DEFAULT, flags)),
                  error ? std::string("ERROR: at pos ") + error : "")
            << cstr(text).str();
    // Looks at the error code of the part itself instead of the message: for INDEX_FOR_IMAGE_PATH,
    // image_path does not count as a known variable.
    EXPECT_EQ(tvk_index_string_split(&list, "%s(image_path)", INDEX_FOR_IMAGE_PATH, 0).parts.at(0).error,
              INDEX_ERR_UNKNOWN_VAR);
}

TEST(IndexString, PartsJoinToTheSameString) {
    // 70000 is more than 16 bits can count (65535), so a length kept in a short would break the
    // round trip.
    const std::string long_text(70000, 'x');
    // The elements of a braced list in a range-for must all have one type, hence c_str() for the
    // long text.
    for (std::string text : {"%04d(a)_%:xml:s(b).tif", "%R(a)%x(a)%08X(f())", "100%% %%s(b)%%",
                             "%:str:12s(f())", long_text.c_str()}) {
        std::string joined;
        // Without a list no variable is looked up, so the names in these strings need not exist.
        // The parts have to keep enough of the original, such as "%%", flags and escape names, to
        // be written back character by character.
        for (const index_list_entry_t &part : tvk_index_string_split(nullptr, text, 0, 0).parts)
            joined += tvk_index_gen_string(part);
        EXPECT_EQ(joined, text);
    }
}

TEST(IndexString, Statements) {
    // A variable in parentheses leaves the format and becomes an argument in the same order:
    // "%04d(n)_%:xml:s(t).tif" gives the format "%04d_%:xml:s.tif" with the arguments n, t.
    // Quotes, backslashes and newlines are escaped for the string literal of the script, and
    // "%05s" loses its zero.
    const struct {
        const char *text;
        int call_typ;
        const char *statement;
    } cases[] = {
        {"%04d(n)_%:xml:s(t).tif", INDEX_CALL_SPRINTF, "  sprintf(v, \"%04d_%:xml:s.tif\" , n, t);\n"},
        {"Page 100%%", INDEX_CALL_KOMPLETTE, "  return(msprintf(\"Page 100%%\"));\n"},
        {"\"\\\n%05s(f())", INDEX_CALL_FPRINTF,
         R"(  fprintf(v, "\"\\\n%5s" , f());)"
         "\n"},
        {"%:\":s(t)%s()", INDEX_CALL_APPEND_MULTI_PAGE_LIST,
         R"(  __append_multi_page_list__("v", "%:\":s" , t);)"
         "\n"},
        {"a", INDEX_CALL_SPRINTF_PATH, "  sprintf(v, \"a\");\n  sprintf(v, \"%:unixpath:s\", v);\n"},
        {"a", INDEX_CALL_NONE, ""},
        {"100%", INDEX_CALL_SPRINTF, nullptr},
        {"", INDEX_CALL_SPRINTF, nullptr}};
    // A null statement stands for no result, as for the broken "100%" and the empty text. That is
    // kept apart from the empty statement which INDEX_CALL_NONE gives for a valid text.
    for (auto [text, call_typ, statement] : cases)
        EXPECT_EQ(tvk_index_parse(nullptr, nullptr, "v", text, 0, 0, call_typ), cstr(statement).optional());
}

TEST(IndexString, WhateverPassesTheCheckCompiles) {
    const char *pieces[] = {"%", "%%",  "%s(T)", "%d(n)", "(t)", "(N)", "s",  "d",  "R", "0", "7",
                            ":", "xml", "\"",    "\\",    "\n",  "\r",  "//", "/*", "é", "#"};
    // The fixed seed makes each run try the same strings. The remainder is used below because the
    // standard fixes the numbers of mt19937, but not those of its distributions.
    std::mt19937 random(1);
    int passed = 0;
    // Keeps output from up to 3000 scripts out of the test log. The capture has to be ended after
    // the loop, as gtest allows just one at a time.
    testing::internal::CaptureStdout();
    for (int round = 0; round < 3000; round++) {
        std::string text;
        for (unsigned count = 1 + random() % 7; count--;)
            text += pieces[random() % std::size(pieces)];
        index_list_t list;
        // Both variables get the random text as their default too, so it has to survive as an
        // initial value and not only as a format.
        tvk_index_list_append(list, {.wise = 1, .data_typ = INDEX_DATA_STRING, .var = "t", .def = text});
        tvk_index_list_append(list, {.wise = 1, .data_typ = INDEX_DATA_INT, .var = "n", .def = text});
        if (!index_select_first_error(tvk_index_string_split(&list, text, 1, 0)).empty())
            continue;
        passed++;
        tvk_index_entry_gen_entry(list, text, INDEX_CALL_KOMPLETTE, "f", nullptr);
        std::shared_ptr<name_t> script = name_new_from_mem(script_of(list));
        // A variable that the function doesn't use may be missing from the script, and value_or
        // lets that pass. If t is declared, it must hold the text unchanged after escaping and
        // parsing.
        EXPECT_TRUE(script && name_has_function(*script, "f")
                    && name_sym_get_str(*script, "t").value_or(text) == text)
            << script_of(list);
    }
    testing::internal::GetCapturedStdout();
    // Without this the test would also succeed if the check rejected nearly every string and
    // hardly any script were loaded.
    EXPECT_GT(passed, 1000);
}

TEST(IndexScript, DeclaresWhatIsUsedThenSectionsThenFunctions) {
    index_list_t list;
    // This one is declared because the function "name" below uses it, and storage_class 1 makes it
    // persistent. The entry "unused" is left out of the init section, as is "side", which is used
    // but marked intern.
    tvk_index_list_append(
        list, {.wise = 2, .data_typ = INDEX_DATA_STRING, .storage_class = 1, .var = "title", .def = "5\""});
    tvk_index_list_append(list, {.wise = 2, .data_typ = INDEX_DATA_STRING, .var = "unused"});
    tvk_index_list_append(list, {.wise = 2, .data_typ = INDEX_DATA_INT, .intern = 1, .var = "side"});
    // Declared without any use because declare is set. The default "0008" has to become 8, since
    // the language rejects numbers with a leading zero.
    tvk_index_list_append(list, {.data_typ = INDEX_DATA_INT, .declare = 1, .var = "count", .def = "0008"});
    tvk_index_list_append(list,
                          {.id = "a", .init = "int a1; // one", .body = "a1 = 1;", .source = "function:a"});
    tvk_index_list_append(list, {.call_typ = INDEX_CALL_PRINTF_DATA_FILE,
                                 .id = "b",
                                 .init = "int b1;\n",
                                 .body = INDEX_NO_META_DATA});
    // Neither this hidden entry nor "empty", whose text gives no statement, leads to a function in
    // the script.
    tvk_index_list_append(list, {.hide = 1, .id = "hidden", .body = ";"});
    tvk_index_entry_gen_entry(list, "", INDEX_CALL_SPRINTF, "empty", "v");
    tvk_index_entry_gen_entry(list, "%s(title)%d(side)", INDEX_CALL_SPRINTF, "name", "v", nullptr,
                              "// before", "b();\n");
    EXPECT_EQ(script_of(list), R"(init {
int count = 8;
persistent string title = "5\"";
}
init
{
int b1;
}
init
# 0 "function:a init" 1
{
int a1; // one
}
# 1 "num-script" 2
function a
# 0 "function:a" 1
{
a1 = 1;}
# 1 "num-script" 2
function b
{
}
function name
{
// before
  sprintf(v, "%s%d" , title, side);
b();
}

)");
}

TEST(IndexScript, AFaultyFunctionIsNamedWithItsOwnLine) {
    constexpr struct {
        const char *init, *body, *error;
    } cases[] = {{"", "a = 1;\na = ;", "ERROR: line function:f:2:4 unexpected token ';'\n"},
                 {"", "a = 1;\n\nnowhere();", "ERROR symbol: line function:f:3:0 not defined >nowhere<\n"},
                 {"", "if 1 {\na = 1;\n", "ERROR syntax: function:f:3:0 expected  }\n"},
                 {"", "a = 1; }\n", "ERROR: unkown token function:f:2:0\n"},
                 {"int b;\nint 5;\n", ";", "ERROR syntax: function:f init:2:4 expected  identifier\n"}};
    // The faulty function stands between two good ones with several lines each, so its line
    // numbers come out right only if counting restarts for every function.
    for (auto [init, body, error] : cases) {
        index_list_t list;
        tvk_index_list_append(list, {.data_typ = INDEX_DATA_INT, .declare = 1, .var = "a"});
        for (const char *id : {"before", "f", "after"}) {
            // cstr compares the characters; comparing id with a literal directly would compare
            // addresses.
            const bool is_faulty = cstr(id) == "f";
            tvk_index_list_append(list, {.id = id,
                                         .init = is_faulty ? init : "",
                                         .body = is_faulty ? body : "a = 2;\n\n\n\n",
                                         .source = std::string("function:") + id});
        }
        std::string errors;
        EXPECT_FALSE(name_new_from_mem(script_of(list), [&](const std::string &line) { errors += line; }));
        EXPECT_TRUE(errors.ends_with(error)) << errors;
        EXPECT_EQ(errors.find(".cpp"), errors.npos) << errors;
    }
    // What stands behind all functions is not theirs.
    index_list_t list;
    // The stray character follows the last function, so the report must give a bare position and
    // not blame function:f.
    tvk_index_list_append(list, {.id = "f", .body = ";", .source = "function:f"});
    std::string errors;
    name_new_from_mem(script_of(list) + "\n?", [&](const std::string &line) { errors += line; });
    EXPECT_EQ(errors, "ERROR: unkown token 9:0\n");
}

TEST(IndexScript, ACommentInTheLastLineSwallowsNothing) {
    for (std::string comment : {"// note", "# note"}) {
        index_list_t list;
        // Neither text ends with a newline, so the generated closing brace must go on a line of
        // its own, or the comment would hide it.
        tvk_index_list_append(list, {.id = "f", .init = "int a; " + comment, .body = "a = 1;\n" + comment});
        EXPECT_TRUE(name_new_from_mem(script_of(list))) << script_of(list);
    }
}

TEST(IndexScript, EveryBuiltinCanBePrinted) {
    environment env;
    index_list_t list = builtins();
    // The same count ends the help text checked in VariableTablesAreSortedAndComplete, so both
    // places change together.
    ASSERT_EQ(list.list.size(), 110u);
    std::string all;
    // Joins all builtins into one string, so a single function has to declare, compute and format
    // every one of them.
    for (const index_list_entry_t &entry : list.list)
        all += tvk_index_gen_string(entry);
    tvk_index_entry_gen_entry(list, all, INDEX_CALL_KOMPLETTE, "all", nullptr);
    ASSERT_EQ(index_build_name_script(list, env.home.path(), "script"), 0);
    std::shared_ptr<name_t> script = name_new(env.home / "script");
    // Drops messages from loading, so that the last check sees only those of the run.
    script->error_list.clear();
    EXPECT_EQ(name_exec_script(script.get(), 0, "all"), 0);
    EXPECT_EQ(name_get_error_str(script.get(), nullptr), "");
}

TEST(IndexScript, FullDiskKeepsTheOldFiles) {
    environment env;
    int told = 0;
    ktl::ui_port.message = [&](cstr, unsigned) { told++; };
    write_file(env.home / "script", "old");
    write_file(env.home / "list", "old");

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Lowers only the soft limit; the hard limit stays, so the old value can be restored without
    // privileges. Files of this process can then not grow beyond 200 bytes, which acts like a full
    // disk.
    rlimit small = {200, before.rlim_max};
    // Writing beyond the limit raises SIGXFSZ, which would end the test program. When it is
    // ignored, the write fails with an error that the code under test can handle.
    auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    int failures = index_build_name_script(builtins(), env.home.path(), "script")
                   + tvk_index_list_write_file(builtins(), env.home / "list", "L");
    // The limit holds for the whole process, so it is lifted before gtest or later tests write
    // anything.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);

    EXPECT_EQ(failures, 2);
    // Both calls fail, but only one of them tells the user through ui_port.message.
    EXPECT_EQ(told, 1);
    EXPECT_EQ(read_file(env.home / "script") + read_file(env.home / "list"), "oldold");
}

TEST(IndexList, FileKeepsEntriesAndMergesThoseOfOneId) {
    temp_dir dir;
    index_list_entry_t full{.len = 4,
                            .min = -1,
                            .max = 9,
                            .wise = 0x8000002,
                            .typ = 4,
                            .data_typ = 2,
                            .storage_class = 3,
                            .declare = 1,
                            .hide = 1,
                            .call_typ = 10,
                            .prompt = "P",
                            .id = "string",
                            .var = "v",
                            .def = "\"\\",
                            .init = "a\nb\n",
                            .body_pre = "<",
                            .body = std::string(9000, 'b'),
                            .body_post = ">",
                            .help = "H"};
    index_list_t list, read;
    // These two entries named x become one: the later default "second" wins, the help text
    // survives from the first, the place in the list is kept and the id is filled from var. The
    // entry that has only a help text is dropped.
    tvk_index_list_append(list, {.var = "x", .def = "first", .help = "stays"});
    tvk_index_list_append(list, {.help = "has no name"});
    tvk_index_list_append(list, full);
    tvk_index_list_append(list, {.locked = 1, .var = "x", .def = "second"});
    write_file(dir / "list", "= what was there is replaced, even if damaged");
    ASSERT_EQ(tvk_index_list_write_file(list, dir / "list", "A.B"), 0);
    // Reading has to work on a file without write permission.
    chmod((dir / "list").c_str(), 0444);

    ASSERT_EQ(tvk_index_list_read_file(read, dir / "list", "A.B"), INDEX_FILE_OK);
    EXPECT_TRUE(read.list
                == (std::vector<index_list_entry_t>{{.id = "x", .var = "x", .def = "second", .help = "stays"},
                                                    full}));

    // The body alone has 9000 characters, so the first 4000 bytes can't hold the complete list.
    write_file(dir / "cut", read_file(dir / "list").substr(0, 4000));
    EXPECT_EQ(tvk_index_list_read_file(read, dir / "cut", "A.B"), INDEX_FILE_DAMAGED);
    EXPECT_EQ(tvk_index_list_read_file(read, dir / "missing", "A.B"), INDEX_FILE_MISSING);
    // Neither failed read may touch the list, which still has its two entries from the good one.
    EXPECT_EQ(read.list.size(), 2u);
}

TEST(IndexList, SearchStopsAtTheFirstOfAName) {
    // The search ignores case and stops at the first matching name, and only then compares the
    // wise bits. With 3 the first entry fits; with 2 it doesn't (1 & 2 is 0), and the second entry
    // is not tried although its bits would match.
    index_list_t list{{{.wise = 1, .id = "Name"}, {.wise = 2, .id = "name"}}};
    EXPECT_EQ(index_list_search_entry_by_id(list, "NAME", 3), &list.list[0]);
    EXPECT_EQ(index_list_search_entry_by_id(list, "name", 2), nullptr);
}

TEST(IndexList, VariableNamesFromTypedText) {
    EXPECT_EQ(tvk_index_trim_var("  12ab "), "_12ab");
    // The limit of 4 leaves three characters, and the underscore put before a leading digit is one
    // of them. Blanks in front are removed, but a newline turns into an underscore.
    EXPECT_EQ(tvk_index_trim_var("12ab", 4), "_12");
    EXPECT_EQ(tvk_index_trim_var("\nab"), "_ab");
    EXPECT_EQ(tvk_index_trim_var("   "), "");
}

TEST(IndexList, VariableTablesAreSortedAndComplete) {
    temp_dir dir;
    auto printed = [&](unsigned form) {
        // The temporary unique_file closes the file at the end of this statement, so everything is
        // flushed before it is read back. Mode "w" empties the table of the call before.
        index_print_index_list(ktl::unique_file(tvk_fopen(dir / "table", "w")).get(), form);
        return read_file(dir / "table");
    };
    std::string table = printed(INDEX_PRINT_TABLE), sheet = printed(INDEX_PRINT_SPREADSHEET);
    EXPECT_TRUE(table.starts_with(" application "));
    EXPECT_EQ(table.find('\n'), 52u + 26 * 25);
    EXPECT_TRUE(
        printed(INDEX_PRINT_HELP)
            .ends_with(" Variable: xmp_webstatement\n" + std::string(37, '=') + "\nVariable count: 110\n"));
    int rows = 0;
    // Each search starts one character after the last hit, or it would find the same row forever.
    for (std::size_t at = 0; (at = sheet.find("</Row>", at + 1)) != sheet.npos;)
        rows++;
    // The sheet states its number of rows in an attribute, which has to agree with the rows really
    // written.
    EXPECT_NE(sheet.find("ExpandedRowCount=\"" + std::to_string(rows) + '"'), sheet.npos);
}

} // namespace
