// Symbol files, and the paths that name their symbols.
#include "base/core/log.h"
#include "base/core/tvk_info.h"
#include "base/files/path_comp.h"
#include "base/formats/tvk_sym_file.h"
#include "test-support/killed_writer.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

// Every entry as "type name=value", or "type name" without value.
std::string entries(const tvk_sym_file_t &sym) {
    // Keeps the order of the table, so comparing two of these texts also compares the order of the
    // entries.
    std::string all;
    for (const tvk_sym_entry_t &entry : sym.entries())
        all += std::to_string(entry.typ) + " " + entry.name + (entry.value ? "=" + *entry.value : "") + "\n";
    return all;
}

// The directory goes when this returns, so the table has to hold all its content by then.
// EXPECT_EQ is used because ASSERT_EQ needs a function that returns void.
tvk_sym_file_t parsed(const std::string &text) {
    temp_dir dir;
    write_file(dir / "symbols", text);
    tvk_sym_file_t sym;
    EXPECT_EQ(tvk_sym_file_read(sym, dir / "symbols"), 0);
    return sym;
}

} // namespace

TEST(SymFile, WritesItsFormat) {
    tvk_sym_file_t sym;
    EXPECT_EQ(tvk_sym_file_insert(sym, SYM_PATH, "HOME", "/data/a \"b\""), 0);
    // Strings are cut into pieces of 2048 characters: 5000 gives 2048 + 2048 + 904, each piece in
    // its own quotes on its own line. The next entry has exactly 2048 and must not get an empty
    // second piece.
    EXPECT_EQ(tvk_sym_file_insert(sym, SYM_STRING, "TITLE", std::string(5000, 'x')), 0);
    EXPECT_EQ(tvk_sym_file_insert(sym, SYM_STRING, "EVEN", std::string(2048, 'y')), 0);
    tvk_sym_file_insert(sym, SYM_IP, "HOST", "");
    tvk_sym_file_insert(sym, SYM_BOOL, "USED", "true");
    tvk_sym_file_insert(sym, SYM_INT, "PORT", "8117");
    tvk_sym_file_insert(sym, SYM_INT, "NONE", nullptr);
    tvk_sym_file_insert(sym, SYM_VOID, "V", "v");
    // Volatile entries live in memory only, so this one is absent from the expected text.
    tvk_sym_file_volatile_insert(sym, SYM_STRING, "SECRET", "s");
    temp_dir dir;
    ASSERT_EQ(tvk_sym_file_write(sym, dir / "symbols"), 0);
    std::string indent(17, ' ');
    EXPECT_EQ(read_file(dir / "symbols"), "version 1\n"
                                          "path    HOME = \"/data/a \\\"b\\\"\"\n"
                                          "string  TITLE = \""
                                              + std::string(2048, 'x') + "\"\n" + std::string(16, ' ') + "\""
                                              + std::string(2048, 'x') + "\"\n" + std::string(16, ' ') + "\""
                                              + std::string(904, 'x')
                                              + "\"\n"
                                                "string  EVEN = \""
                                              + std::string(2048, 'y')
                                              + "\"\n"
                                                "ip      HOST = \n"
                                                "bool    USED = true\n"
                                                "int     PORT = 8117\n"
                                                "int     NONE =\n"
                                                "void    V = \"v\"\n");
}

// Whatever a program stores comes back, and costs no other entry.
TEST(SymFile, ReadsBackWhatItWrote) {
    tvk_sym_file_t sym;
    // These names contain words, signs, blanks and quotes that the format uses itself, and the
    // value has characters that need escaping.
    for (const char *name :
         {"path", "version", "true", "with blank", "with-dash", "7up", "a=b", "quo\"te", "\xc3\xa4"})
        EXPECT_EQ(tvk_sym_file_insert(sym, SYM_STRING, name, "a\"b\\c\td\ne\rf"), 0) << name;
    // Values of numbers are kept as text: "007" keeps its zeros, and twenty nines would not fit
    // into 64 bits. The last value would turn into an entry X of its own if its line break were
    // written as it is.
    for (const char *value : {"-5", "", "007", "0", "99999999999999999999", "1.5", "12 mm\nint X = 1"}) {
        // The size of the table makes the names unique. Nine entries come before this loop, so it
        // starts with INT9, BOOL9 and PATH9.
        std::string number = std::to_string(sym.entries().size());
        tvk_sym_file_insert(sym, SYM_INT, "INT" + number, cstr(value).empty() ? cstr(nullptr) : value);
        tvk_sym_file_insert(sym, SYM_BOOL, "BOOL" + number, nullptr);
        tvk_sym_file_insert(sym, SYM_PATH, "PATH" + number, nullptr);
    }
    tvk_sym_file_insert(sym, SYM_PATH, "LONG", std::string(5000, 'p'));
    tvk_sym_file_insert(sym, SYM_STRING, "LONG2", std::string(5000, 's'));
    // Stands behind the long values to show that the reader finds the next entry after them.
    tvk_sym_file_insert(sym, SYM_BOOL, "LAST", "false");

    temp_dir dir;
    ASSERT_EQ(tvk_sym_file_write(sym, dir / "symbols"), 0);
    tvk_sym_file_t again;
    ASSERT_EQ(tvk_sym_file_read(again, dir / "symbols"), 0);
    EXPECT_EQ(entries(again), entries(sym));
}

TEST(SymFile, ABrokenEntryCostsOnlyItself) {
    // An entry without a name, without the equals sign or of an unknown type vanishes, and so does
    // the void one. With name and sign but no usable value, the name stays: OPEN has no closing
    // quote and comes back empty. Two entries may share a line, "yes" counts as false, 0x1F stays
    // as written, and strings in a row are joined, here "a" and "b" to "ab".
    EXPECT_EQ(entries(parsed("version 1\n"
                             "string = \"no name\"\n"
                             "path NO_VALUE_SIGN \"/x\"\n"
                             "string OPEN = \"no end\n"
                             "array 5 { }\n"
                             "int\n"
                             "int HEX = 0x1F  bool YES = yes\n"
                             "bool EMPTY =\n"
                             "path BARE = folder\n"
                             "path NOTHING = \n"
                             "void OLD = \"void\"\n"
                             "string JOINED = \"a\"\n  \"b\" // comment\n"
                             "string LAST = \"x\"")),
              "3 OPEN\n5 HEX=0x1F\n4 YES=false\n4 EMPTY\n1 BARE=folder\n1 NOTHING\n3 JOINED=ab\n3 LAST=x\n");
}

// Older files hold every name without quotes.
TEST(SymFile, ReadsUnquotedNamesOfEveryKind) {
    // An unquoted name reaches up to the equals sign, so it may contain blanks, begin with a digit
    // or be the word for a type.
    EXPECT_EQ(entries(parsed("string  path = \"a\"\nint     my-name 2 = 5\nbool    7up = true\n")),
              "3 path=a\n5 my-name 2=5\n4 7up=true\n");
}

TEST(SymFile, MergesFilesAndReportsTypeConflicts) {
    tvk_sym_file_t sym = parsed("string A = \"1\"\nint B = 2\n");
    std::string reported;
    // The callback refers to a local string, so it has to be taken out again before the test ends.
    tvk_info_set_internal_msg_cb([&](int typ, cstr text) {
        reported += std::to_string(typ) + text.str();
        return 0;
    });
    temp_dir dir;
    write_file(dir / "more", "string a = \"new\"\nstring B = \"x\"\npath C = \"/c\"\n");
    EXPECT_EQ(tvk_sym_file_read(sym, dir / "more"), 0);
    tvk_info_set_internal_msg_cb({});
    // The entry "a" changes the value of A, whose spelling stays. B is an int and the file offers
    // a string: the old value stays and the conflict is reported as "5:3", the present type before
    // the new one. The read still returns 0 and goes on to C.
    EXPECT_EQ(entries(sym), "3 A=new\n5 B=2\n1 C=/c\n");
    EXPECT_EQ(reported, "3Internal Error\ntvk_sym_file_update\nB Wrong type 5:3\n");

    EXPECT_EQ(tvk_sym_file_read(sym, dir / "missing"), SYM_ERR_OPEN);
    EXPECT_EQ(tvk_sym_file_read(sym, dir.path()), SYM_ERR_OPEN);
    EXPECT_EQ(sym.entries().size(), 3u);
}

TEST(SymFile, LooksUpWithoutRegardToCase) {
    tvk_sym_file_t sym;
    EXPECT_EQ(tvk_sym_file_insert(sym, SYM_STRING, "Name", "1"), 0);
    EXPECT_EQ(tvk_sym_file_volatile_insert(sym, SYM_STRING, "NAME", "2"), SYM_ERR_EXISTS);
    EXPECT_EQ(*tvk_sym_file_select(sym, "name"), "1");
    EXPECT_EQ(tvk_sym_file_select(sym, "other"), nullptr);
    EXPECT_EQ(tvk_sym_file_update(sym, SYM_INT, "name", "2"), SYM_ERR_WRONG_TYPE);
    EXPECT_EQ(tvk_sym_file_update(sym, SYM_STRING, "name", ""), 0);
    // An entry with an empty value looks the same to this call as one that does not exist.
    EXPECT_EQ(tvk_sym_file_select(sym, "name"), nullptr);
}

TEST(SymFile, MergesTables) {
    tvk_sym_file_t a = parsed("string A = \"a\"\nstring B = \"b\"\n"),
                   b = parsed("string B = \"new\"\nint C = 3\n");
    tvk_sym_file_set_volatile(a);
    tvk_sym_file_t merged = tvk_sym_file_merge_dup(a, b);
    // The second table wins where both have a name, and its new names follow at the end. The
    // result is persistent although its source was set volatile, and the source itself does not
    // change.
    EXPECT_EQ(entries(merged), "3 A=a\n3 B=new\n5 C=3\n");
    EXPECT_TRUE(merged.entries()[0].persistent);
    EXPECT_FALSE(a.entries()[0].persistent);
}

TEST(SymFile, AFailedWriteKeepsTheOldFile) {
    temp_dir dir;
    tvk_sym_file_t sym = parsed("string A = \"a\"\n");
    EXPECT_EQ(tvk_sym_file_write(sym, dir / "no/folder"), SYM_ERR_OPEN);

    // Stands for a full disk: writes beyond the limit fail.
    ASSERT_EQ(tvk_sym_file_write(sym, dir / "symbols"), 0);
    std::string old = read_file(dir / "symbols");
    tvk_sym_file_insert(sym, SYM_STRING, "LARGE", std::string(10000, 'x'));
    ::signal(SIGXFSZ, SIG_IGN);
    rlimit old_limit{};
    getrlimit(RLIMIT_FSIZE, &old_limit);
    rlimit small{4096, old_limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // The result is checked only after the limit is lifted, since the limit holds for the whole
    // process and so also for a test report that goes to a file.
    int result = tvk_sym_file_write(sym, dir / "symbols");
    setrlimit(RLIMIT_FSIZE, &old_limit);
    EXPECT_EQ(result, SYM_ERR_WRITE);
    EXPECT_EQ(read_file(dir / "symbols"), old);
}

// A writer that is killed at any moment leaves the old or the new content.
TEST(SymFile, SurvivesAKilledWriter) {
    temp_dir dir;
    std::string path = dir / "job", text[2];
    tvk_sym_file_t tables[2];
    // Both tables have the same names and values of equal length, so their files differ only in
    // the letters. The size alone could not reveal a mixture; the whole text has to be compared.
    for (int i = 0; i < 2; i++) {
        for (int n = 0; n < 200; n++)
            tvk_sym_file_insert(tables[i], SYM_STRING, "NAME_" + std::to_string(n),
                                std::string(40, char('a' + i)));
        ASSERT_EQ(tvk_sym_file_write(tables[i], path), 0);
        text[i] = read_file(path);
    }
    int seen[2] = {};
    for (int round = 0; round < 200; round++) {
        ASSERT_TRUE(ktl::test::kill_while_writing([&](const auto &ready) {
            // Starts with the other table in each round and reports ready after a complete write.
            // The loop goes on until the process is killed or a write fails.
            for (int i = round; tvk_sym_file_write(tables[i % 2], path) == 0; i++)
                ready();
        }));
        std::string left = read_file(path);
        ASSERT_TRUE(left == text[0] || left == text[1])
            << "round " << round << ": " << left.size() << " bytes";
        seen[left == text[1]]++;
    }
    // Both contents must have turned up, or the kills would not have hit the writer at different
    // points.
    EXPECT_GT(seen[0], 0);
    EXPECT_GT(seen[1], 0);
}

TEST(PathComp, ExpandsSymbols) {
    // HOME leads to USER, so values are expanded in turn. SELF and TWICE contain themselves and
    // would never come to an end without a limit.
    auto lookup = [](const std::string &name) -> std::optional<std::string> {
        if (name == "HOME")
            return "/data/$(USER)";
        if (name == "USER")
            return "op";
        if (name == "SELF")
            return "a$(SELF)";
        if (name == "TWICE")
            return "$(TWICE)$(TWICE)";
        return std::nullopt;
    };
    // Backslashes become slashes and the line break at the end goes. Unknown symbols, and dollar
    // signs without a complete symbol, stay as they are. An empty or null pattern has no result.
    // SELF is replaced 32 times, each time adding one "a", and then remains in the text.
    struct {
        const char *pattern;
        std::optional<std::string> expected;
    } const cases[] = {
        {"$(HOME)/scans", "/data/op/scans"},
        {"C:\\my scans\\(1)\n", "C:/my scans/(1)"},
        {"/a/$(X)/b", "/a/$(X)/b"},
        {"/mnt/scans$/$$(USER)$", "/mnt/scans$/$op$"},
        {"$HOME", "$HOME"},
        {"$(", "$("},
        {"$()", "$()"},
        {"$(HOME/x)", "$(HOME/x)"},
        {"", std::nullopt},
        {nullptr, std::nullopt},
        {"$(SELF)", std::string(32, 'a') + "$(SELF)"},
    };
    for (const auto &one : cases)
        EXPECT_EQ(tvk_path_comp(lookup, one.pattern), one.expected) << cstr(one.pattern).c_str();
    // A limit on depth alone would not do: each step doubles the symbols, and 32 steps would make
    // 2^32 of them. The length must be bounded too.
    EXPECT_LT(tvk_path_comp(lookup, "$(TWICE)")->size(), 100000u);
}
