/*
 * Checks the text form of a configuration tree in both directions. Most tests write a string to a
 * file in a temporary folder, open it as a tree, and look at the error field, at single items, or
 * at the text a write puts back. The others fill a new tree through the setters and compare what
 * comes back from disk. Reading and writing use the same path, so a successful write replaces the
 * input text.
 */
#include "cfg/ktl_cfg.h"
#include "test-support/comma_locale.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

using ktl::test::write_file;

class KtlCfgText : public testing::Test {
protected:
    // Does not look at the error field, so a test can load faulty text and check the code itself.
    std::shared_ptr<ktl_cfg_t> load(const std::string &text) {
        write_file(path, text);
        return ktl_cfg_open(path, 0);
    }
    std::string written(ktl_cfg_t &cfg) {
        EXPECT_EQ(ktl_cfg_write(&cfg), 0);
        std::string text = ktl::test::read_file(path);
        // Drops the header by cutting after the line that holds "version", which leaves just the
        // items. Had neither the word nor a line end been found, npos + 1 would wrap to 0 and the
        // whole text would be returned.
        return text.substr(text.find('\n', text.find("version")) + 1);
    }

    ktl::test::temp_dir dir;
    std::string path = dir / "text.ktl-cfg";
};

TEST_F(KtlCfgText, ReadsWhatPeopleWriteAndWritesOneForm) {
    // Each input is loaded and written again, and the right side is the one form a write gives. A
    // leading 0 means octal, so -010 becomes -8, and 0xffffffff sets all 32 bits of an int and
    // comes back as -1. Words of the format itself, such as version, are quoted when used as
    // names. Groups still open at the end of the text count as closed, and # hides the rest of its
    // line, even an open quote.
    const struct {
        const char *text, *written;
    } cases[] = {
        {"", ""},
        {"/* nothing */ // at all", ""},
        {"int a -010 int b 0x10 int c -0x10 int d 0xffffffff", "int a -8\nint b 16\nint c 16\nint d -1\n"},
        {"uint a -5 uint64 b 0x10 int64 c -9223372036854775808",
         "uint a 5\nuint64 b 16\nint64 c -9223372036854775808\n"},
        {"double a -1.5 double b 0.0", "double a -1.500000\ndouble b 0.000000\n"},
        {"char a 'x' char b '\\n'", "char a 'x'\nchar b '\n'\n"},
        {"string a \"ab\" \"cd\" str b \"\" string c 5 int d 1",
         "string a   \"abcd\"\nstring b  \"\"\nstring c  \"\"\nint d 1\n"},
        {"lingo a lingo_get_string(\"g\",\"T\") lingo b lingo_get_string(\"note\", \"g\", \"T\")",
         "lingo a  lingo_get_string( \"g\",  \"T\")\nlingo b  lingo_get( \"note\",  \"g\",  \"T\")\n"},
        {"enable a disable b void c - int d 1", "enable \"a\"\ndisable \"b\"\nvoid c\nint d 1\n"},
        {"int version 1 int enable 2", "int \"version\" 1\nint \"enable\" 2\n"},
        {"A { group \"b c\" { int d 1", "group  \"A\" {\n  group  \"b c\" {\n    int d 1\n  }\n}\n"},
        {"# old value\nint a 1 string b \"x\"\n#\n# 5 \"open\nint c 2 # 7",
         "int a 1\nstring b   \"x\"\nint c 2\n"},
    };
    for (const auto &c : cases) {
        auto cfg = load(c.text);
        EXPECT_EQ(cfg->error, 0) << c.text;
        EXPECT_EQ(written(*cfg), c.written);
    }
}

TEST_F(KtlCfgText, StopsAtTheFirstFault) {
    // Each fault stands between two good items. Finding "ok" but not "after" shows that reading
    // ends at the fault, rather than skipping it and going on. The entry version=1 is a fault here
    // because an item comes before it; at the start of a file the same form is accepted.
    for (const char *text : {"char c x", "double d 0", "int n \"5\"", "int 5 5", "int group 5", "group { }",
                             "group G int a 1", "G", "lingo t \"T\"", "lingo t lingo_get_string(\"g\")",
                             "lingo t lingo_get(\"n\",\"g\",\"T\",\"U\")", "version=1", "5"}) {
        auto cfg = load("int ok 1\n" + std::string(text) + "\nint after 2");
        EXPECT_EQ(cfg->error, CFG_ERR_READ) << text;
        EXPECT_EQ(ktl_cfg_id_get_int(&cfg->item, "ok", 0), 1) << text;
        EXPECT_EQ(ktl_cfg_search_item(&cfg->item, "after"), nullptr) << text;
    }
    // The header needs its equals sign, and 99999999999 does not fit into a 32-bit int.
    EXPECT_EQ(load("version 1")->error, CFG_ERR_READ);
    EXPECT_EQ(load("version=99999999999")->error, CFG_ERR_READ);
}

TEST_F(KtlCfgText, MarksOnlyTheNextItemEditable) {
    // The mark is used up by the item that follows it. The group G takes the second one, so it
    // must not leak to c behind the closing brace.
    auto cfg = load("version=7 editable int a 1 int b 2 editable G { } int c 3");
    EXPECT_EQ(cfg->version, 7);
    EXPECT_EQ(ktl_cfg_get_mask(ktl_cfg_search_item(&cfg->item, "a")), 2u);
    EXPECT_EQ(ktl_cfg_get_mask(ktl_cfg_search_item(&cfg->item, "b")), 0u);
    EXPECT_EQ(ktl_cfg_get_mask(ktl_cfg_search_item(&cfg->item, "c")), 0u);
}

TEST_F(KtlCfgText, AnyNameAndValueComesBack) {
    auto cfg = ktl_cfg_new(path, 0);
    ktl_cfg_handle_t root = &cfg->item;
    int types[] = {KTL_CFG_TYP_INT, KTL_CFG_TYP_ENABLE, KTL_CFG_TYP_DISABLE, KTL_CFG_TYP_GROUP};
    for (int typ : types) {
        // One group for each type lets the same list of names be used four times without clashes.
        ktl_cfg_handle_t group = ktl_cfg_add_group(root, "T" + std::to_string(typ));
        for (const char *name : {"a-b", "a b", "#1", "3d", "", "int", "group", "version", "enable", "j.doe",
                                 "\"q\\\"", "two\nlines", "\xc3\xa4", "// no comment"})
            ktl_cfg_add_child(group, name, typ);
    }
    ktl_cfg_handle_t chars = ktl_cfg_add_group(root, "Chars");
    // Covers all byte values, including zero, quote and backslash. The counter is an int because a
    // char could not reach 256 and the loop would not end.
    for (int c = 0; c < 256; c++)
        ktl_cfg_id_set(chars, "c" + std::to_string(c), KTL_CFG_TYP_CHAR, char(c));
    std::string text = "\t\"quoted\" \\ and\r\n\ntwo lines";
    // The values aim at the splitting of strings: 3000 characters need pieces of 1024, 1024 and
    // 952, and the last value has a line end right behind 1024 characters. The sizes 27, 3000 and
    // 1027 differ, which keeps the ids apart; another value of equal size would replace an earlier
    // one.
    for (const std::string &value : {text, std::string(3000, 'x'), "\n" + std::string(1024, 'y') + "\n\n"}) {
        std::string number = std::to_string(value.size());
        ktl_cfg_id_set_str(root, "S.s" + number, value);
        ktl_cfg_id_set_crypt(root, "S.c" + number, value);
        ktl_cfg_id_set_lingo(root, "S.l" + number, value, "group", value);
    }
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);

    auto copy = ktl_cfg_open_read(path);
    ASSERT_EQ(copy->error, 0);
    // The handles belong to the two trees, so cfg and copy must stay alive while they are
    // compared.
    std::vector<ktl_cfg_handle_t> before, after;
    ktl_cfg_foreach(root, nullptr, [&](ktl_cfg_handle_t item) { before.push_back(item); });
    ktl_cfg_foreach(&copy->item, nullptr, [&](ktl_cfg_handle_t item) { after.push_back(item); });
    // Must stop the test on a difference, since the loop below uses one index for both lists.
    ASSERT_EQ(before.size(), after.size());
    for (std::size_t i = 0; i < before.size(); i++) {
        EXPECT_EQ(before[i]->id, after[i]->id);
        EXPECT_EQ(before[i]->typ, after[i]->typ);
        // Where the value holds its first alternative, only name and type are compared.
        if (before[i]->data.index() != 0) {
            EXPECT_EQ(before[i]->data, after[i]->data) << before[i]->id;
        }
    }
}

TEST_F(KtlCfgText, SplitsLongStrings) {
    auto cfg = ktl_cfg_new(path, 0);
    ktl_cfg_id_set_str(&cfg->item, "G.s", "one\ntwo\n" + std::string(1100, 'x'));
    // A piece ends behind each line end or after 1024 characters, so the 1100 x give 1024 and 76.
    // Further pieces are indented to stand below the first quote, and reading joins them again.
    EXPECT_EQ(written(*cfg), "group  \"G\" {\n"
                             "  string s   \"one\\n\"\n"
                             "             \"two\\n\"\n"
                             "             \""
                                 + std::string(1024, 'x')
                                 + "\"\n"
                                   "             \""
                                 + std::string(76, 'x') + "\"\n}\n");
}

TEST_F(KtlCfgText, NumbersDoNotFollowTheLocale) {
    // Lives until the end of the test, so that both the write and the read happen under it.
    ktl::test::comma_locale locale;
    auto cfg = ktl_cfg_new(path, 0);
    using limits = std::numeric_limits<double>;
    // The first number is stored, the second is expected back. NaN and infinity come back as 0,
    // while the largest double must survive without loss.
    const double numbers[][2] = {{1.5, 1.5},
                                 {-1234567.25, -1234567.25},
                                 {std::nan(""), 0},
                                 {limits::infinity(), 0},
                                 {limits::max(), limits::max()}};
    // The parameter has to be a reference: its address minus the start of the array gives the
    // index, so the names run from n0 to n4. A copy would have an unrelated address.
    const auto id = [&](auto &number) { return "n" + std::to_string(&number - numbers); };
    for (const auto &number : numbers)
        ktl_cfg_id_set(&cfg->item, id(number), KTL_CFG_TYP_DOUBLE, number[0]);
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);

    cfg = ktl_cfg_open(path, 0);
    ASSERT_EQ(cfg->error, 0);
    for (const auto &number : numbers) {
        ktl_cfg_handle_t item = ktl_cfg_search_item(&cfg->item, id(number));
        ASSERT_TRUE(item);
        // Compares the whole value, so the item must also have come back as a double.
        EXPECT_EQ(item->data, ktl_cfg_value_t(number[1]));
    }
}

TEST_F(KtlCfgText, LimitsTheDepthOfGroups) {
    // Leaves all groups open, which is no fault in itself, so only the depth decides: 256 levels
    // are read and 257 are refused. The million levels would exhaust the stack of a reader that
    // recursed without a limit.
    auto nested = [](int depth) {
        std::string text;
        while (depth--)
            text += "G {";
        return text;
    };
    EXPECT_EQ(load(nested(256))->error, 0);
    EXPECT_EQ(load(nested(257))->error, CFG_ERR_READ);
    EXPECT_EQ(load(nested(1000000))->error, CFG_ERR_READ);
}

TEST_F(KtlCfgText, AFileThatIsReadInPartIsNotWrittenOver) {
    // A stray brace, an open comment and two open strings. The write must fail and leave the file
    // byte for byte as it was, because the tree holds only the part before the fault and writing
    // it would lose the rest.
    for (const char *text :
         {"int a 1 } int b 2", "int a 1 /* int b 2", "A { string a \"cut", "string a \"b\" \"c\\"}) {
        auto cfg = load(text);
        EXPECT_EQ(cfg->error, CFG_ERR_READ) << text;
        EXPECT_NE(ktl_cfg_write(cfg.get()), 0) << text;
        EXPECT_EQ(ktl::test::read_file(path), text);
    }
}
