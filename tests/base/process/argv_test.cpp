/*
 * Checks how a tool reads its command line word by word. The reading functions take a word they
 * accept off args and leave one they refuse, so each call sees what the calls before it left, and
 * their order must follow the words. The option table is shared by these tests. The last two tests
 * cover the step before, splitting a text or a file into words.
 */
#include "base/process/argv.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using ktl::test::temp_dir;
using ktl::test::write_file;

namespace {

using words_t = std::vector<std::string>;

// A command line, as main gets it.
class command_line {
public:
    explicit command_line(words_t words) : words_(std::move(words)) {
        // The pointers are taken from words_ after the move, since a short string keeps its
        // characters inside itself and moving it changes their address.
        for (std::string &word : words_)
            pointers_.push_back(word.data());
        args = pointers_;
    }
    argv_t args;

private:
    words_t words_;
    std::vector<char *> pointers_;
};

const trans_str_id_t options[] = {{"-v", 7}, {"-dpi", 8}, {"none", 0}};

} // namespace

TEST(Argv, TakesKnownWordsAndLeavesOthers) {
    command_line line({"-v", "page.tif"});
    EXPECT_EQ(check_argv_str_to_num(line.args, options, 1), 7);
    EXPECT_EQ(check_argv_str_to_num(line.args, options, 1), 1);
    std::string file;
    EXPECT_EQ(argv_get_str(line.args, file), 0);
    EXPECT_EQ(file, "page.tif");
    EXPECT_EQ(check_argv_str_to_num(line.args, options, 1), 0);

    command_line dashes({"---dpi", "-v", "-dpi"});
    // "---dpi" counts as the table's "-dpi", but a plain "-v" is left in place and gives the
    // default 1.
    EXPECT_EQ(check_argv(dashes.args, options, 1), 8);
    EXPECT_EQ(check_argv(dashes.args, options, 1), 1);
    EXPECT_EQ(dashes.args.size(), 2u);
}

TEST(Argv, ReadsIntegers) {
    // Hexadecimal may fill all 32 bits, so 0xffffffff becomes -1, while decimal 2147483648, one
    // above the largest int, is refused. "08" fails because the leading 0 means octal. A refused
    // word leaves value at 99.
    struct {
        const char *word;
        int code, value;
    } cases[] = {{"0x1F", 0, 31},
                 {"017", 0, 15},
                 {"0", 0, 0},
                 {"12px", 0, 12},
                 {"0xffffffff", 0, -1},
                 {"-5", ARGV_NO_INT, 99},
                 {"08", ARGV_NO_INT, 99},
                 {"0x-5", ARGV_NO_INT, 99},
                 {"2147483648", ARGV_NO_INT, 99},
                 {"", ARGV_NO_INT, 99}};
    for (auto &c : cases) {
        command_line line({c.word});
        int value = 99;
        EXPECT_EQ(argv_get_int(line.args, value), c.code) << c.word;
        EXPECT_EQ(value, c.value) << c.word;
        EXPECT_EQ(line.args.size(), c.code ? 1u : 0u) << c.word;
    }
}

TEST(Argv, ReadsSizesFloatsAndFlags) {
    command_line line({"640X480", "1.5", "-v", "-dpi", "x480"});
    int width = 0, height = 0, flags = 0;
    double number = 0;
    EXPECT_EQ(argv_get_width_height(line.args, width, height), 0);
    EXPECT_EQ(width, 640);
    EXPECT_EQ(height, 480);
    EXPECT_EQ(argv_get_double(line.args, number), 0);
    EXPECT_EQ(number, 1.5);
    // One call takes both options and joins their values, 7 | 8 = 15, then stops at "x480".
    EXPECT_EQ(argv_get_flags_by_str(line.args, options, flags), 0);
    EXPECT_EQ(flags, 7 | 8);
    EXPECT_EQ(argv_get_flags_by_str(line.args, options, flags), 1);
    EXPECT_EQ(argv_get_width_height(line.args, width, height), ARGV_NO_SIZE);
    EXPECT_EQ(line.args.size(), 1u);
}

TEST(Argv, PrintsFailuresWithTheOptionWhenAsked) {
    temp_dir dir;
    std::FILE *stream = std::fopen((dir / "errors").c_str(), "w");
    argv_set_err_print(1, stream);
    command_line line({"-dpi", "high"});
    int dpi = 0;
    // Called to take "-dpi" off the line, which makes it the option that the error message names.
    check_argv_str_to_num(line.args, options, 1);
    EXPECT_EQ(argv_get_int(line.args, dpi), ARGV_NO_INT);
    // Printing is turned off before the stream is closed, so that no later failure writes to a
    // closed stream.
    argv_set_err_print(0, nullptr);
    std::fclose(stream);
    EXPECT_EQ(ktl::test::read_file(dir / "errors"), ">ERROR missing integer< for argument >-dpi<\n");
}

TEST(Argv, SplitsTexts) {
    // Quotes are dropped, but a backslash before an inner quote stays in the word. A closing quote
    // ends its word even without a blank, and a quote inside a word, as in c"d, is a plain
    // character.
    struct {
        const char *text;
        words_t words;
    } cases[] = {
        {"run a \"b c\" d", {"run", "a", "b c", "d"}},
        {"\"a\\\"b\" x", {"a\\\"b", "x"}},
        {" \t \n", {}},
        {"set \"\" on", {"set", "", "on"}},
        {"\"a\"b c\"d", {"a", "b", "c\"d"}},
        {"view \"no end", {"view", "no end"}},
    };
    for (auto &c : cases)
        EXPECT_EQ(gen_argv(c.text), c.words) << c.text;
}

TEST(Argv, ReadsArgumentFiles) {
    temp_dir dir;
    // A # starts a comment only at the beginning of a line, so b#.pdf is kept. The last line needs
    // no line feed.
    write_file(dir / "args", "# pages\r\na.pdf b#.pdf\n#x.pdf\nc.pdf");
    words_t words = {"first"};
    EXPECT_EQ(gen_argv_from_file(dir / "args", words), 0);
    EXPECT_EQ(words, words_t({"first", "a.pdf", "b#.pdf", "c.pdf"}));
    EXPECT_EQ(gen_argv_from_file(dir / "missing", words), 1);
    EXPECT_EQ(gen_argv_from_file(dir.path(), words), 2);
}
