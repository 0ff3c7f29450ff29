/*
 * Checks the parts of the translation editor that need no window. Text from an edit field is cut
 * into lines as the source file keeps them, the filter decides which items are shown, and the
 * settings file is read and written again. The settings test works on a real file, because its
 * lock and its exact bytes matter.
 */
#include "lingo/settings.h"
#include "lingo/texts.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

namespace {

using namespace ktl::test;

TEST(LingoTexts, EditedTextBecomesLines) {
    // Each line but the last keeps its line end. Blank lines at the end are dropped, one between
    // others stays, and so do the spaces around "b".
    const std::pair<const char *, std::vector<std::string>> cases[] = {
        {"", {}}, {" \n\t", {}}, {"a", {"a"}}, {"a\n\n  b \r\n \n", {"a\n", "\n", "  b "}}};
    for (const auto &[text, lines] : cases)
        EXPECT_EQ(ktl::lingo_entry_lines(text), lines) << text;
}

TEST(LingoTexts, FilterWantsAllWordsInOneText) {
    const item_t item = {.id = "Open job",
                         .languages = {{"en", {"Load\n", "it"}}, {"de", {"Laden"}}, {"fr", {" "}}}};
    // "it load" matches across the two English lines. "job laden" does not, as one word is in the
    // id and the other in the German text. A blank or absent second text counts as untranslated.
    const std::tuple<const char *, const char *, bool, bool> cases[] = {
        {"de", "JOB  open", false, true}, {"de", "it load", false, true}, {"de", "job laden", false, false},
        {"fr", "laden", false, false},    {"de", "job", true, false},     {"fr", "job", true, true},
        {"it", "", true, true},           {"fr", "other", true, false}};
    for (const auto &[second, words, only_untranslated, shown] : cases)
        EXPECT_EQ(ktl::lingo_filter({"en", second}, words, only_untranslated).shows(item), shown) << words;
}

TEST(LingoSettings, KeepsWhatItDoesNotKnow) {
    const temp_dir dir;
    write_file(dir / "ini", "[mainWin]\r\nx = -12\nnonsense\nown=-7\n[language]\nlanguageFile= \"a \\\"b\"\n"
                            "dstDir= \"/old\"\n[other]\nkey= \"word\"\n");
    {
        lingo_ini_t ini(dir / "ini");
        EXPECT_EQ(ini.main_x, -12);
        EXPECT_EQ(ini.language_file, "a \"b");
        EXPECT_TRUE(file_exists(dir / "ini.lock"));
        ini.define_y = 5;
        EXPECT_EQ(ini.file.write(), 0);
    }
    // The lock lasts as long as the object, hence the inner block.
    EXPECT_FALSE(file_exists(dir / "ini.lock"));
    EXPECT_EQ(read_file(dir / "ini"),
              "version=0\n\n[language]\nlanguageFile= \"a \\\"b\"\ndstDir=\n\n"
              "[mainWin]\nx=-12\ny=-1\nw=800\nh=600\nown=-7\n\n[defineWin]\nx=-1\ny=5\n\n"
              "[other]\nkey=word\n");
}

} // namespace
