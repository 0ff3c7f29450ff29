// Small text tools, whole files, tables and message lists.
#include "base/core/hex_dump.h"
#include "base/core/log.h"
#include "base/core/tvk_info.h"
#include "base/text/trans.h"
#include "base/text/tvk_text.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <limits>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

TEST(Text, SubstringsCountFromOne) {
    EXPECT_EQ(tvk_substr("abcdef", 2, 3), "bcd");
    EXPECT_EQ(tvk_substr("abcdef", 5, 9), "ef");
    EXPECT_EQ(tvk_substr("abcdef", 2, 0), "bcdef");
    EXPECT_EQ(tvk_substr("Bär", 1, 2), "Bä");
    EXPECT_EQ(tvk_substr("Bär", 3, 9), "r");
    EXPECT_EQ(tvk_substr("abc", 4, 1), std::nullopt);
    EXPECT_EQ(tvk_substr("abc", 0, 1), std::nullopt);
}

TEST(Text, TrimsOnlyWhatItShould) {
    EXPECT_EQ(tvk_str_trim(" \ta b\n\t "), "a b\n");
    EXPECT_EQ(tvk_str_trim(" \t "), "");
    EXPECT_EQ(tvk_str_trim_hk("\"a\"\""), "a\"");
    EXPECT_EQ(tvk_str_trim_hk("\""), "");
    EXPECT_EQ(tvk_str_trim_hk("a\""), "a");
}

TEST(Text, SplitsFieldsAndKeepsEmptyOnes) {
    std::string_view cursor = "a;;b";
    EXPECT_EQ(tvk_get_sub_str(cursor, ';'), "a");
    EXPECT_EQ(tvk_get_sub_str(cursor, ';'), "");
    EXPECT_EQ(tvk_get_sub_str(cursor, ';'), "b");
    EXPECT_EQ(tvk_get_sub_str(cursor, ';'), std::nullopt);
}

TEST(Text, ReadsSizes) {
    EXPECT_EQ(tvk_str_get_width_height("800x600"), std::pair(800, 600));
    for (const char *bad : {"800X600", "x600", "800x", "ax600", "", "99999999999x1"})
        EXPECT_EQ(tvk_str_get_width_height(bad), std::nullopt) << bad;
}

TEST(Text, ShowsWhereTextsDiffer) {
    std::string out;
    EXPECT_EQ(tvk_str_diff(out, "abcd", "axc"), 1);
    EXPECT_EQ(out, "xd");
    EXPECT_EQ(tvk_str_diff(out, "ab", "abyz"), -1);
    EXPECT_EQ(out, "yz");
    EXPECT_EQ(tvk_str_diff(out, "ab", "ab"), 0);
}

TEST(Text, ReadsNumbersTheSameInEveryLocale) {
    struct {
        const char *text;
        double value;
    } cases[] = {
        {"12.5e2", 1250},
        {"-3", 0},
        {"7x", 7},
        {"", 0},
        {".5", 0.5},
        {"1.25e-1x", 0.125},
        {"1e2000000000", HUGE_VAL},
        {"1e-2000000000", 0},
        {"0e99999999999999999999", 0},
    };
    for (const auto &c : cases)
        EXPECT_DOUBLE_EQ(tvk_atof(c.text), c.value) << c.text;
    EXPECT_EQ(tvk_atof("0.3"), 3 * 0.1) << "the multiplication decides about the last bit";
    EXPECT_EQ(tvk_str_float_cmp("1.6", 1.5F), 1);
    EXPECT_EQ(tvk_str_float_cmp(" 1.5", 1.5F), 0);
    EXPECT_EQ(tvk_str_float_cmp("-1.5", 1.5F), -1);
}

TEST(Text, FloatsOutsideTheIntRangeAreErrors) {
    struct {
        float value;
        int result;
        int error;
    } cases[] = {
        {-2.9F, -2, 0},
        {0.9F, 0, 0},
        {2147483520.0F, 2147483520, 0},
        {3e9F, std::numeric_limits<int>::max(), ERANGE},
        {-3e9F, std::numeric_limits<int>::min(), ERANGE},
        {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<int>::max(), ERANGE},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(float2int(c.value), c.result);
        EXPECT_EQ(errno, c.error) << c.value;
    }
}

TEST(Text, KnowsTheCharactersOfFileNames) {
    int count = 0;
    for (int c = 0; c < 256; c++)
        count += tvk_ctype_file_name(static_cast<unsigned char>(c));
    EXPECT_EQ(count, 3 + 10 + 52 + 7);
    EXPECT_TRUE(tvk_ctype_file_name(228));
    EXPECT_FALSE(tvk_ctype_file_name('/'));
    EXPECT_FALSE(tvk_ctype_file_name(0));
}

TEST(Text, DumpsBytes) {
    std::string data;
    for (char c = 0; c < 16; c++)
        data += c;
    data += "\x7F"
            "A\xFF";
    std::string_view bytes = data;
    EXPECT_EQ(hex_dump_byte_line(bytes), "00 01 02 03 04 05 06 07 - 08 09 0A 0B 0C 0D 0E 0F");
    EXPECT_EQ(hex_dump_byte_line_ext(bytes), "7F 41 FF   .A.");
    EXPECT_TRUE(bytes.empty());
}

TEST(WholeFiles, AreReadAndWritten) {
    temp_dir dir;
    std::string file = dir / "data";
    const std::string data("a\0b", 3);
    EXPECT_EQ(tvk_write_mem_to_file(file, data, O_WRONLY | O_CREAT, 0600), 3);
    EXPECT_EQ(tvk_read_file_to_mem(file), data);
    EXPECT_EQ(tvk_read_file_to_mem(dir / "missing"), std::nullopt);
    EXPECT_EQ(tvk_read_file_to_mem(dir.path()), std::nullopt);
    // Like a pipe, it does not tell its size.
    EXPECT_NE(tvk_read_file_to_mem("/proc/self/status").value_or("").find("Pid:"), std::string::npos);
    EXPECT_EQ(tvk_write_mem_to_file(dir / "no" + "/file", data, O_WRONLY | O_CREAT, 0600), -1);
    EXPECT_EQ(tvk_write_mem_to_file("/dev/full", data, O_WRONLY, 0), -1);
}

TEST(WholeFiles, LinesLoseEveryCarriageReturn) {
    temp_dir dir;
    write_file(dir / "text", "a\rb\r\n\ncd");
    std::FILE *file = std::fopen((dir / "text").c_str(), "r");
    EXPECT_EQ(tvk_get_line(file), "ab");
    EXPECT_EQ(tvk_get_line(file), "");
    EXPECT_EQ(tvk_get_line(file), "cd");
    EXPECT_EQ(tvk_get_line(file), std::nullopt);
    std::fclose(file);
}

TEST(Tables, TranslateBothWays) {
    const trans_str_id_t ids[] = {{"a", 1}, {"b", 4}, {"a", 8}};
    const trans_str_str_t texts[] = {{"old", "new"}};
    EXPECT_EQ(trans_str_id(ids, "a", -1), 1);
    EXPECT_EQ(trans_str_id(ids, nullptr, -1), -1);
    EXPECT_STREQ(trans_id_str(ids, 4, "none"), "b");
    EXPECT_STREQ(trans_id_str(ids, 5, "none"), "none");
    EXPECT_STREQ(trans_str_str(texts, "old", "none"), "new");
    EXPECT_STREQ(trans_str_str(texts, "new", "none"), "none");
    EXPECT_EQ(trans_str_mask(ids, "a,b,c"), 5u);
    EXPECT_EQ(trans_str_mask(ids, "a, b"), 1u);
    EXPECT_EQ(trans_str_mask(ids, ""), 0u);
}

TEST(Info, TheFirstOfTheMostSevereMessagesStandsForAll) {
    tvk_info_t info;
    tvk_info_add(info, 2, 20, "m", "a", "low", "", nullptr);
    tvk_info_add(info, 5, 50, "m", nullptr, "first", "", "");
    tvk_info_add(info, 5, 51, "m", "a", "second", "", "");
    ASSERT_EQ(info.list.size(), 3u);
    EXPECT_EQ(info.typ, 5);
    EXPECT_EQ(info.code, 50);
    ASSERT_EQ(info.entry, &info.list[1]);
    EXPECT_EQ(info.entry->activity, "unknown");
    EXPECT_EQ(info.list[2].msg, "second");
    tvk_info_cleanup(info);
    EXPECT_EQ(info.entry, nullptr);
    EXPECT_TRUE(info.list.empty());
}

TEST(Info, MessagesThatNobodyShowedEndInTheLog) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    {
        tvk_info_t info;
        tvk_info_add(info, 1, 1, "jobs", "open", "nobody looked", "", "");
    }
    LogClose();
    EXPECT_NE(read_file(dir / "log").find(" msg       : nobody looked\n"), std::string::npos);
}

TEST(Info, InternalMessagesGoToTheLogUntilSomebodyListens) {
    temp_dir dir;
    LogOpen(dir / "log", LOG_OPEN_NEW, "1");
    tvk_info_msg(3, "100%s");
    tvk_info_msg(3, "with its own end\n");
    std::string heard;
    tvk_info_set_internal_msg_cb([&](int typ, cstr text) {
        heard = text.str();
        return typ;
    });
    EXPECT_EQ(tvk_info_msg(4, "to the window"), 4);
    tvk_info_set_internal_msg_cb(nullptr);
    LogClose();
    EXPECT_EQ(heard, "to the window");
    std::string log = read_file(dir / "log");
    EXPECT_NE(log.find(" 100%s\n"), std::string::npos);
    EXPECT_EQ(std::ranges::count(log, '\n'), 4) << log;
}
