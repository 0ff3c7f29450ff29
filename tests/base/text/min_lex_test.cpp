// Messages of key=value fields, and the readers of single words.
#include "base/text/min_lex.h"

#include <gtest/gtest.h>

namespace {

std::string fields(cstr text, char sep = '&', char eq = '=') {
    std::string all;
    for (const min_lex_field_t &field : min_lex_split_msg(text, sep, eq))
        all += "(" + field.id + (field.val ? "=" + *field.val : "") + ")";
    return all;
}

} // namespace

TEST(MinLex, SplitsMessages) {
    struct {
        const char *text;
        const char *expected;
    } const cases[] = {
        {"a=1&b=2", "(a=1)(b=2)"},
        {"a&b=", "(a)"},
        {"a=&b", "(a=)(b)"},
        {"&&a", "()()(a)"},
        {"", ""},
        {"a=b=c", "(a=b=c)"},
        {"a=x%26y&b=%2f", "(a=x&y)(b=/)"},
        {"a%26b=1", "(a%26b=1)"},
        // What is no escape stays: file names have percent signs too.
        {"a=100% sure&b=%&c=%4&d=%zz", "(a=100% sure)(b=%)(c=%4)(d=%zz)"},
        {"a=%4", "(a=@)"},
        {"a=%", "(a=%)"},
    };
    for (const auto &one : cases)
        EXPECT_EQ(fields(one.text), one.expected) << one.text;
    EXPECT_EQ(fields("dpi:300+mode:a%2Bb", '+', ':'), "(dpi=300)(mode=a+b)");
}

TEST(MinLex, ReadsTypedFields) {
    min_lex_msg_t msg = min_lex_split_msg("n=12abc&neg=-3&big=99999999999&empty=&none&n=5&file=x.tif");
    EXPECT_EQ(min_lex_split_msg_get_int(msg, "n", 7), 12);
    EXPECT_EQ(min_lex_split_msg_get_int(msg, "neg", 7), -3);
    EXPECT_EQ(min_lex_split_msg_get_int(msg, "big", 7), 2147483647);
    for (const char *id : {"empty", "none", "missing"})
        EXPECT_EQ(min_lex_split_msg_get_int(msg, id, 7), 7) << id;
    EXPECT_EQ(min_lex_split_msg_get_str(msg, "file"), "x.tif");
    EXPECT_EQ(min_lex_split_msg_get_str(msg, "empty", "default"), "");
    EXPECT_EQ(min_lex_split_msg_get_str(msg, "none", "default"), "default");
    EXPECT_TRUE(min_lex_split_msg_get_id(msg, "none"));
    EXPECT_FALSE(min_lex_split_msg_get_id(msg, "missing"));

    EXPECT_EQ(min_lex_split_msg_take(msg, "n")->val, "12abc");
    EXPECT_EQ(min_lex_split_msg_get_int(msg, "n", 7), 5);
    EXPECT_FALSE(min_lex_split_msg_take(msg, "missing"));
}

TEST(MinLex, BuildsMessagesThatComeBackWhole) {
    std::string file = "/data/100% & more=less/%41+x.tif";
    EXPECT_EQ(ktl::build_message({{"viewer", "0"}, {"tab", "viewer"}}), "viewer=0&tab=viewer");
    min_lex_msg_t msg =
        min_lex_split_msg(ktl::build_message({{"file", file}, {"flag", nullptr}, {"n", "1"}}));
    EXPECT_EQ(min_lex_split_msg_get_str(msg, "file"), file);
    EXPECT_EQ(msg.size(), 3u);
    EXPECT_FALSE(msg[1].val);
    msg = min_lex_split_msg(ktl::build_message({{"file", file}}, '+', ':'), '+', ':');
    EXPECT_EQ(min_lex_split_msg_get_str(msg, "file"), file);
}

TEST(MinLex, SplitsAndDecodesPlainTexts) {
    EXPECT_EQ(min_lex_split_str_by_sep(",a,,b,", ','), (std::vector<std::string>{"", "a", "", "b", ""}));
    EXPECT_TRUE(min_lex_split_str_by_sep(nullptr, ',').empty());
    EXPECT_EQ(min_lex_convert_percent_to_chars("a%20b%41"), "a bA");
    EXPECT_EQ(min_lex_convert_percent_to_chars("ab%4"), "ab");
}

TEST(MinLex, ReadsWords) {
    std::string_view cursor = "  one \"two \\\" three\" \"\" \"open";
    std::string word;
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_READ);
    EXPECT_EQ(word, "one");
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_READ);
    EXPECT_EQ(word, "two \" three");
    EXPECT_EQ(cursor, " \"\" \"open");
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_EMPTY);
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_READ);
    EXPECT_EQ(word, "open");
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_END);
    cursor = " \n";
    EXPECT_EQ(tvk_min_lex_get_str(cursor, word), MIN_LEX_EMPTY);

    std::string long_word(20000, 'w');
    cursor = long_word;
    tvk_min_lex_get_str(cursor, word);
    EXPECT_EQ(word, long_word);
}

TEST(MinLex, ReadsUpToDelimiters) {
    std::string word;
    std::string_view cursor = " ;a b ; c";
    EXPECT_EQ(tvk_min_lex_get_str_until(cursor, word, ';'), MIN_LEX_READ);
    EXPECT_EQ(word, ";a b");
    EXPECT_EQ(cursor, "; c");
    EXPECT_EQ(tvk_min_lex_get_str_until(cursor, word, ';'), MIN_LEX_EMPTY);
    EXPECT_EQ(cursor, "; c");
    EXPECT_EQ(tvk_min_lex_get_str_until2(cursor, word, ','), MIN_LEX_READ);
    EXPECT_EQ(word, ";");
    cursor = "key:value rest";
    EXPECT_EQ(tvk_min_lex_get_str_until2(cursor, word, ':'), MIN_LEX_READ);
    EXPECT_EQ(word, "key");
    EXPECT_EQ(cursor, "value rest");
}

TEST(MinLex, ReadsIdsAndNumbers) {
    static constexpr trans_str_id_t table[] = {{"def", 1}, {"init", 2}};
    std::string_view cursor = "init def: other 42x";
    EXPECT_EQ(tvk_min_lex_get_id(cursor, table), 2);
    EXPECT_EQ(tvk_min_lex_get_id_delimiter(cursor, table, ':'), 1);
    EXPECT_EQ(tvk_min_lex_get_id(cursor, table), MIN_LEX_NOT_FOUND);
    EXPECT_EQ(tvk_min_lex_get_int(cursor), 42);
    EXPECT_EQ(tvk_min_lex_get_int(cursor), std::nullopt);
    EXPECT_EQ(cursor, "x");
    cursor = "";
    EXPECT_EQ(tvk_min_lex_get_id(cursor, table), 0);
}

TEST(MinLex, FindsCharactersAndTexts) {
    std::string_view cursor = "a{b}c";
    EXPECT_EQ(tvk_min_lex_find_char(cursor, '{'), MIN_LEX_FOUND);
    EXPECT_EQ(cursor, "b}c");
    EXPECT_EQ(tvk_min_lex_match_char(cursor, '{'), MIN_LEX_NOT_FOUND);
    EXPECT_EQ(cursor, "b}c");
    EXPECT_EQ(tvk_min_lex_match_str(cursor, "b}"), MIN_LEX_FOUND);
    EXPECT_EQ(cursor, "c");
    EXPECT_EQ(tvk_min_lex_find_char(cursor, '{'), MIN_LEX_END);
    EXPECT_EQ(cursor, "");
}
