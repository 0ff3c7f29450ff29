// The tokenizer, its inputs, and the texts that are written for it.
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

const tvk_keytab_t keywords{{"group", 20000}, {"Zone", 20002}, {"zone", 20003}, {"alpha", 20001}};

std::unique_ptr<tvk_lex_t> lex_over(std::string_view text, unsigned flag) {
    auto lex = tvk_lex_new(&keywords, flag);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(text));
    return lex;
}

// Every token as its id, with the lexeme in brackets if there is one.
std::string tokens(tvk_lex_t &lex) {
    std::string all;
    for (int id = 0; id != LEX_EOF;) {
        const tvk_token_t &token = tvk_next_token(lex);
        id = token.id;
        all += (all.empty() ? "" : " ") + std::to_string(id);
        if (!token.lexeme.empty())
            all += "[" + token.lexeme + "]";
    }
    return all;
}
std::string tokens(std::string_view text, unsigned flag) {
    return tokens(*lex_over(text, flag));
}

std::string written(const std::function<void(std::FILE *)> &write) {
    temp_dir dir;
    std::FILE *file = std::fopen((dir / "out").c_str(), "w");
    write(file);
    std::fclose(file);
    return read_file(dir / "out");
}

} // namespace

TEST(Lex, ReadsEveryKindOfToken) {
    struct {
        unsigned flag;
        const char *text;
        const char *expected;
    } const cases[] = {
        {0x10, "a<=b < = ! != == && || ++ -- >= &",
         "256[a] 267 256[b] 60 61 33 265 264 268 269 270 271 266 38 -1"},
        {0x10, "#$%()*,.:;?[\\]{|}~'", "35 36 37 40 41 42 44 46 58 59 63 91 92 93 123 124 125 126 39 -1"},
        {0x10, "0 017 08 0X1fg 0.5 3. 1.2.3 -5 1e5",
         "258[0] 259[017] 258[0] 258[8] 260[0x1f] 256[g] 261[0.5] 261[3.] 261[1.2.3] 45 258[5] 258[1] 256[e5] -1"},
        {0x11, "12 0x1F 017", "262[12] 262[0x1F] 262[017] -1"},
        {0, "a\nb", "256[a] 10 256[b] -1"},
        {0x10, "a // x\nb /* \n **/ c / d /", "256[a] 256[b] 256[c] 47 256[d] 47 -1"},
        {0x90, "a//b", "256[a] 47 47 256[b] -1"},
        {0x10, "a /* b", "256[a] -1"},
        {0, "a // x\nb", "256[a] 256[b] -1"},
        {0x10, "_x1 \xc3\xa4\xe2\x82\xac @a^", "256[_x1] 256[\xc3\xa4\xe2\x82\xac] 256[@a] 256[^] -1"},
        // Strings.
        {0x14, R"("a\"b\\\t\x41\0cut" "\
\on")",
         "257[a\"b\\\tA] 257[on] -1"},
        {0x10, R"("a\"b")", "257[a\\] 256[b] -1"},
        {0x14, "\"ab\ncd", "-4[ab] 256[cd] -1"},
        {0x14, "\"ab", "-1"},
        {0x14, "\"ab\\", "-1"},
        {0x14, R"("ab\qc")", "1[ab] 256[c] -1"},
        {0x14, "\"a\\\nbcd\"", "257[abcd] -1"},
        {0x54, R"("ab\qc" "\xyz")", "257[ab\\qc] 257[\\xyz] -1"},
        // Characters.
        {0x14, R"('A' '\n' '\\' '\'' 'A x)", "263[65] 263[10] 263[92] 263[39] 262[65] 256[x] -1"},
        {0x14, "'", "-1"},
        // Keywords.
        {0x10, "Group group zone Zone alpha alph \"group\"",
         "256[Group] 20000[group] 20003[zone] 20002[Zone] 20001[alpha] 256[alph] 257[group] -1"},
        {0x12, "Group ALPHA", "20000[Group] 20001[ALPHA] -1"},
    };
    for (const auto &one : cases)
        EXPECT_EQ(tokens(one.text, one.flag), one.expected) << one.text;
}

TEST(Lex, HasNoLimitForNamesNumbersAndStrings) {
    std::string name(100000, 'n'), number(50000, '7'), string(300000, 's');
    EXPECT_EQ(tokens(name + " " + number + " \"" + string + "\"", 0x14),
              "256[" + name + "] 258[" + number + "] 257[" + string + "] -1");
}

TEST(Lex, LooksAheadWithoutConsuming) {
    auto lex = lex_over("a b", 0x10);
    EXPECT_EQ(tvk_token_look_ahead(*lex).lexeme, "a");
    EXPECT_EQ(tvk_token_look_ahead(*lex).lexeme, "a");
    EXPECT_EQ(tvk_next_token(*lex).lexeme, "a");
    EXPECT_EQ(tvk_token_look_ahead(*lex).lexeme, "b");
    EXPECT_EQ(tvk_current_token(*lex).lexeme, "a");
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new("c"));
    EXPECT_EQ(tvk_next_token(*lex).lexeme, "c");
    tvk_lex_set_buf(*lex, nullptr);
    EXPECT_EQ(tvk_next_token(*lex).id, LEX_NONE);
}

TEST(Lex, CountsLinesColumnsAndPositions) {
    auto lex = lex_over("ab cd\r\n  (\r\nx", 0x10);
    auto place = [&] {
        const tvk_token_t &token = tvk_next_token(*lex);
        return std::to_string(token.line) + ":" + std::to_string(token.col) + "@" + std::to_string(token.pos);
    };
    EXPECT_EQ(place(), "1:0@0");
    EXPECT_EQ(place(), "1:3@3");
    EXPECT_EQ(place(), "2:2@9");
    EXPECT_EQ(place(), "3:0@12");
}

TEST(Lex, LineMarkersNameTheSourceOfAToken) {
    auto lex = lex_over("# 7 \"A\" 1\na\n# 3 \"B\" 1\nb\n\nb2\n# 9 \"A\" 2\nc\n# 1 \"own\" 2\nd\n", 0x34);
    std::string places;
    while (tvk_next_token(*lex).id != LEX_EOF)
        places += tvk_lex_linemarker_info(*lex, tvk_current_token(*lex)) + " ";
    EXPECT_EQ(places, "A:7:0 B:3:0 B:5:0 A:9:0 10:0 ");
}

TEST(Lex, ForgedLineMarkersDoNoHarm) {
    std::string text;
    for (int i = 0; i < 300; i++)
        text += "# 1 \"in" + std::to_string(i) + "\" 1\n";
    text += "a\n";
    for (int i = 0; i < 400; i++)
        text += "# 99999999999999999999999999999999999999 \"out\" 2\n";
    text += "b\n# 5 \"again\"\nc # 1 \"open";
    auto lex = lex_over(text, 0x34);
    EXPECT_EQ(tvk_lex_linemarker_info(*lex, tvk_next_token(*lex)), "in299:1:0");
    EXPECT_EQ(tvk_lex_linemarker_info(*lex, tvk_next_token(*lex)), "702:0");
    EXPECT_EQ(tvk_lex_linemarker_info(*lex, tvk_next_token(*lex)), "again:5:0");
    EXPECT_EQ(tvk_next_token(*lex).id, LEX_EOF);
}

TEST(Lex, UsesTheReaderOfAFormat) {
    auto lex = lex_over("ab", 0);
    tvk_lex_set_get_token(*lex, [](tvk_lex_t &lex) {
        tvk_lex_start(lex);
        lex.pre.id = lex.lex_buf->next_char();
        lex.pre.lexeme = std::to_string(++lex.state);
        return lex.pre.id;
    });
    EXPECT_EQ(tokens(*lex), "97[1] 98[2] -1[3]");
}

// The same text from every kind of source, longer than what is read at once.
TEST(LexBuf, ReadsAllSourcesAlike) {
    std::string text = "first";
    for (int i = 0; i < 5000; i++)
        text += " \"word " + std::to_string(i) + "\"\r\n";
    std::string expected = tokens(text, 0x14);

    temp_dir dir;
    write_file(dir / "text", text);
    auto lex = tvk_lex_new(&keywords, 0x14);
    tvk_lex_set_buf(*lex, tvk_lex_buf_file_new(dir / "text"));
    EXPECT_EQ(tokens(*lex), expected);
    EXPECT_EQ(tvk_lex_get_file(lex.get()), dir / "text");
    tvk_lex_seek(*lex, 0);
    tvk_lex_set_buf(*lex, lex->lex_buf);
    EXPECT_EQ(tokens(*lex), expected);

    std::FILE *stream = std::fopen((dir / "text").c_str(), "r");
    EXPECT_EQ(std::fgetc(stream), 'f');
    auto buf = tvk_lex_buf_file_new(nullptr);
    EXPECT_EQ(buf->next_char(), -1);
    tvk_lex_buf_file_set_fp(*buf, stream);
    tvk_lex_set_buf(*lex, buf);
    EXPECT_EQ(tvk_next_token(*lex).lexeme, "irst");
    tvk_lex_set_buf(*lex, nullptr);
    buf.reset();
    EXPECT_EQ(std::fclose(stream), 0);

    std::size_t at = 0;
    tvk_lex_set_buf(*lex, tvk_lex_buf_func_new([&] {
        std::string_view piece = std::string_view(text).substr(at, 7);
        at += piece.size();
        return piece;
    }));
    EXPECT_EQ(tokens(*lex), expected);
}

TEST(LexBuf, ReportsMissingFilesAndFailedReads) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_APPEND, "test");
    EXPECT_EQ(tvk_lex_buf_file_new(dir / "missing"), nullptr);
    LogClose();
    EXPECT_NE(
        read_file(dir / "log").find("tvk_lex_buf_file_new: ERROR open file >" + dir / "missing" + "<\n"),
        std::string::npos);

    auto folder = tvk_lex_buf_file_new(dir.path());
    ASSERT_NE(folder, nullptr);
    EXPECT_EQ(folder->next_char(), -1);
    EXPECT_TRUE(folder->read_failed());
}

TEST(LexBuf, TakesAnotherTextAndSeeks) {
    auto buf = tvk_lex_buf_mem_new("");
    EXPECT_EQ(buf->next_char(), -1);
    tvk_lex_buf_mem_set_buf(*buf, "a\nb");
    EXPECT_EQ(buf->next_char(), 'a');
    EXPECT_EQ(buf->col, 1);
    EXPECT_EQ(buf->look_ahead(), '\n');
    EXPECT_EQ(tvk_lex_buf_seek(*buf, 2), 2);
    EXPECT_EQ(buf->next_char(), 'b');
    EXPECT_EQ(buf->line, 2);
    EXPECT_EQ(tvk_lex_buf_seek(*buf, 1000), 1000);
    EXPECT_EQ(buf->next_char(), -1);
}

TEST(LexText, ReadsStringsAndNumbers) {
    auto lex = lex_over(R"("" "a" "b" c 12 0x1F 017 1.5)", 0x14);
    EXPECT_EQ(lex_get_str(*lex), "");
    EXPECT_EQ(lex_get_concat_str(*lex), "ab");
    EXPECT_EQ(lex_get_str(*lex), std::nullopt);
    EXPECT_EQ(lex_get_concat_str(*lex), std::nullopt);
    EXPECT_EQ(lex_get_int(*lex), std::nullopt);
    EXPECT_EQ(tvk_next_token(*lex).lexeme, "c");
    EXPECT_EQ(lex_get_int(*lex), 12u);
    EXPECT_EQ(lex_get_int(*lex), 0x1Fu);
    EXPECT_EQ(lex_get_int(*lex), 017u);
    EXPECT_EQ(lex_get_int(*lex), std::nullopt);
}

TEST(LexText, SkipsToATokenOrTheEndOfTheLine) {
    auto lex = lex_over("a b ; c d\ne ;", 0);
    EXPECT_EQ(tvk_lex_read_until_token(*lex, ';').id, ';');
    EXPECT_EQ(tvk_lex_read_until_token(*lex, ';').id, LEX_LF);
    EXPECT_EQ(tvk_lex_read_until_token(*lex, '!').id, LEX_EOF);
}

TEST(LexText, TranslatesTheTextsOfAFormat) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_APPEND, "test");
    auto lex =
        lex_over(R"(("group", "Open") ("file", "group", "Close") ("a" "b") ("a", "b", "c", "d"))", 0x14);
    EXPECT_EQ(tvk_lex_lingo_get_string(*lex), "Open");
    EXPECT_EQ(tvk_lex_lingo_get_string(*lex), "Close");
    EXPECT_EQ(tvk_lex_lingo_get_string(*lex), std::nullopt);
    EXPECT_EQ(tvk_next_token(*lex).id, ')');
    EXPECT_EQ(tvk_lex_lingo_get_string(*lex), std::nullopt);
    LogClose();
    std::string log = read_file(dir / "log");
    EXPECT_NE(log.find("lex_lingo_get: ERROR: 1:50 expected ','\n"), std::string::npos) << log;
    EXPECT_NE(log.find("lex_lingo_get: ERROR: 1:69 expected ')'\n"), std::string::npos) << log;
}

TEST(LexText, WritesWhatTheTokenizerReadsBack) {
    std::string text = "a \"quoted\"\tword\r\n\\ and \xc3\xa4";
    EXPECT_EQ(lex_esc_str(text), "a \\\"quoted\\\"\\tword\\r\\n\\\\ and \xc3\xa4");
    EXPECT_EQ(written([&](std::FILE *out) {
                  EXPECT_EQ(lex_write_str(out, "a\"b"), 6);
                  EXPECT_EQ(lex_write_str(out, "abc", 2), 4);
                  EXPECT_EQ(lex_write_str(out, nullptr), 0);
                  EXPECT_EQ(lex_write_char(out, '\n'), 2);
                  EXPECT_EQ(lex_write_char(out, '\0'), 0);
              }),
              R"( "a\"b" "ab" ""\n)");
    std::string file = written([&](std::FILE *out) { lex_write_str(out, text); });
    EXPECT_EQ(lex_get_str(*lex_over(file, 0x14)), text);
}

TEST(LexText, SplitsLongTextsIntoPieces) {
    auto split = [](const std::string &text, int indent, char sep, bool placed) {
        std::string file =
            written([&](std::FILE *out) { lex_write_split_str_by_sep(out, indent, text, sep, placed); });
        EXPECT_EQ(lex_get_concat_str(*lex_over(file, 0x14)), text);
        return file;
    };
    EXPECT_EQ(split("a\nb\n", 4, '\n', true), " \"a\\n\"\n     \"b\\n\"\n");
    EXPECT_EQ(split("a;b", 2, ';', false), "   \"a;\"\n   \"b\"\n");
    EXPECT_EQ(split("", 2, ';', false), "\"\"\n");
    EXPECT_EQ(split(std::string(1024, 'x'), 0, 0, true).size(), 1024u + 4);
    EXPECT_EQ(split(std::string(1025, 'x'), 0, 0, true).size(), 1025u + 8);
}
