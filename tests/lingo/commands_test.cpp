#include "lingo/texts.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;
using strings = std::vector<std::string>;

const std::string sample = R"(define format utf8
define file "en.lingo" lingo "english" 200 200 1
define file "de" lingo "German" 200 200 1
GROUP "g" {
  ITEM "Open" { USED YES { "00007:a.c" } LINGO "english" { "Open" } LINGO "german" { "Auf\n" "zu" } }
  ITEM "Only English" { USED YES LINGO "english" { "English only" } }
  ITEM "Blank" { USED YES LINGO "english" { "Not blank" } LINGO "german" { "" } }
  ITEM "Old \"one\"\n" { USED NO LINGO "english" { "Old" } }
})";

class Lingo : public testing::Test {
protected:
    Lingo() { unsetenv("DISPLAY"); }

    static tool_result lingo(strings words) {
        words.insert(words.begin(), "lingo");
        return run_tool(words);
    }
    std::string put(const std::string &name, const std::string &text) {
        write_file(dir / name, text);
        return dir / name;
    }
    strings used_keys() {
        strings keys;
        const std::unique_ptr<lingo_source_t> read = lingo_read_file(source);
        for (const edit_t &group : read->groups)
            for (const item_t &item : group.items)
                if (item.used)
                    keys.push_back(group.name + ':' + item.id);
        return keys;
    }
    strings backups() {
        strings texts;
        for (const auto &entry : fs::directory_iterator(dir.path()))
            if (entry.path().extension() == ".bak")
                texts.push_back(read_file(entry.path()));
        return texts;
    }

    temp_home dir;
    const std::string source = dir / "s.lingo-src";
};

TEST_F(Lingo, CheckFindsEveryFormOfUse) {
    const std::pair<const char *, strings> cases[] = {
        {"LINGO_get_string(\n\"g\",\n \"one \"\n \"text\");", {"g:one text"}},
        {R"x(lingo_text("g", "a"); constexpr lingo_text b("g", "b"); lingo_text c; f("g", "d");)x",
         {"g:a", "g:b"}},
        {R"x(lingo_sym_get_str({{"A", lingo_tooltip("g", "in")}, {"B", f(1, 2)}}, "g", "out");)x",
         {"g:out", "g:in"}},
        {R"x(lingo_get("note", "g", "a"); lingo_sym(S, "", "g", "b"); lingo_get_string_fmt("", "g", "%d");)x",
         {"g:a", "g:b", "g:%d"}},
        {R"x(s = "label = lingo_get_string(\"g\", " "\"quoted\");"; r = R"(x = lingo_get_string("g", "raw");)";)x",
         {"g:quoted", "g:raw"}},
        {R"x(f('"', 1'000, '\''); lingo_get_string("g", "\u00e4\x21\101\t");)x", {"g:ä!A\t"}},
        {"#define T \"defined\"\nlingo_get_string(\"g\", T); lingo_get_string(\"g\", unknown);",
         {"g:defined"}},
        {"// lingo_text(\"g\", \"a\")\n/* lingo_text(\"g\", \"b\") */ lingo_get_string(group, \"c\"); lingo_get(\"",
         {}},
        {R"x(TVK_LANGUAGE_CHECK_STOP lingo_text("g", "a") TVK_LANGUAGE_CHECK_START lingo_text("g", "b"))x",
         {"g:b"}},
    };
    for (const auto &[code, keys] : cases) {
        fs::remove(source);
        EXPECT_EQ(lingo({"check", source, put("code.cpp", code)}).status, 0) << code;
        EXPECT_EQ(used_keys(), keys) << code;
    }
}

TEST_F(Lingo, CheckWalksFoldersOnceAndKeepsTranslations) {
    write_file(source, sample);
    fs::create_directory(dir / "code");
    fs::create_directory_symlink(dir / "code", dir / "code/loop");
    const std::string file =
        put("code/a.c", "#define TVK_LANGUAGE_APP \"ktl\" \"6\"\nlingo_text(\"g\", \"Open\")");
    put("code/modes-list", "group \"Right\" { string label \"Scan\" }");
    put("code/notes.txt", "lingo_text(\"g\", \"Note\")");
    put("code/b.cpp", "lingo_text(\"g\", \"Close\")");
    put("code/c.ktl-scr", "label = lingo_get_string(\"g\", \"Save\");");
    ASSERT_EQ(lingo({"check", source, dir / "code"}).status, 0);

    EXPECT_EQ(used_keys(), (strings{"g:Open", "g:Close", "g:Save", "modes-list:Scan"}));
    const auto checked = lingo_read_file(source);
    const item_t &open = checked->groups.front().items.front();
    EXPECT_EQ(open.used_texts, strings{"00002:" + file});
    EXPECT_EQ(misc_select_lingo_entry(open, "German")->lines, (strings{"Auf\n", "zu"}));
    EXPECT_EQ(misc_select_lingo_entry(checked->groups.back().items.front(), "english")->lines,
              strings{"Scan"});
    EXPECT_EQ(checked->item_count, 7);
    EXPECT_EQ(checked->app, "ktl:6");
    EXPECT_EQ(backups(), strings{sample});
}

TEST_F(Lingo, CheckOfAWrongFolderChangesNothing) {
    write_file(source, sample);
    put("code.cpp", "lingo_text(\"g\", \"Open\")");
    fs::create_directory(dir / "empty");
    for (const char *folder : {"missing", "empty"}) {
        const tool_result check = lingo({"check", source, dir / "code.cpp", dir / folder});
        EXPECT_TRUE(check.status == 1 && check.says(std::string("no text found in ") + (dir / folder)))
            << check.output;
        EXPECT_EQ(read_file(source), sample);
    }
}

TEST_F(Lingo, CheckLeavesADamagedSourceAlone) {
    const std::string damaged = sample.substr(0, 200);
    write_file(source, damaged);
    EXPECT_EQ(lingo({"check", source, put("a.c", "")}).status, 1);
    EXPECT_EQ(read_file(source), damaged);
}

TEST_F(Lingo, CompileWritesWhatProgramsLoad) {
    ASSERT_EQ(lingo({"compile", "-dst-dir", dir / "out", put("s", sample)}).status, 0);
    const std::string german = read_file(dir / "out/German-edit/de.lingo");
    EXPECT_TRUE(german.starts_with("/* automatically generated file, do not edit de */\n\nFORMAT UTF8\n"
                                   "LANGUAGE \"German\"\nCTIME "));
    EXPECT_EQ(german.substr(german.find("GROUP")),
              "GROUP \"g\"\n"
              "  \"Open\" {\n    \"Auf\\n\"    \"zu\"    }\n"
              "  \"Only English\" {\n   default    \"English only\"    }\n");
    EXPECT_STREQ(lingo_get_str(lingo_new(dir / "out/english-edit").get(), "g", "Old \"one\"\n"),
                 "Old \"one\"\n");
}

TEST_F(Lingo, LanguagesThatDifferInCaseKeepTheirTexts) {
    put("s.lingo-src", R"(define file "a" lingo "German" 1 1 1 define file "b" lingo "german" 1 1 1
        define file "" lingo "" 200 200 0
        GROUP "g" { ITEM "Open" { USED YES LINGO "German" { "Auf" } LINGO "german" { "auf" } } })");
    ASSERT_EQ(lingo({"compile", "-dst-dir", dir / "out", source}).status, 0);
    EXPECT_STREQ(lingo_get_str(lingo_new(dir / "out/German-edit").get(), "g", "Open"), "Auf");
    EXPECT_STREQ(lingo_get_str(lingo_new(dir / "out/german-edit").get(), "g", "Open"), "auf");
}

TEST_F(Lingo, CompileStaysInItsFolder) {
    for (const char *names : {R"("../x" lingo "a")", R"("x" lingo "../a")", R"("" lingo "a")"}) {
        write_file(source, sample + "define file " + names + " 1 1 1");
        EXPECT_EQ(lingo({"compile", "-dst-dir", dir / "out", source}).status, 1) << names;
        EXPECT_FALSE(file_exists(dir / "out/english-edit/en.lingo"));
    }
}

TEST_F(Lingo, ConvertWritesTheFullForm) {
    write_file(source, R"(GROUP "a*/\"b" { ITEM "t\t" { CTIME 4000000000 CHANGED USED YES { "00001:a.c" }
        LINGO "english" { "x \n" " " } COMMENT "english" { "\\" } } ITEM "gone" { USED NO } })");
    ASSERT_EQ(lingo({"convert", "-only-used", source, dir / "to"}).status, 0);
    const std::string text = read_file(dir / "to");
    EXPECT_EQ(text.substr(text.find("GROUP")), R"(GROUP "a*/\"b" {
  VISIBLE      1
  SCREEN_SHOT  ""

  ITEM   "t\t"  { /* group  =  "a*\/\"b" */
    DESCRIPTION  "none"
    TYP       0
    ROWHEIGHT 20
    CTIME     4000000000
    VISIBLE   1
    READY     0
    CHANGED
    USED YES {
        "00001:a.c"
    }
    LINGO   "english" {
        "x"
        ""
    }
    COMMENT   "english" {
        "\\"
    }
  }
}  /* end GROUP "a*\/\"b" */


/* EOF )" + dir / "to" + " */\n");
    EXPECT_EQ(lingo_read_file(dir / "to")->groups.front().name, "a*/\"b");
    EXPECT_EQ(backups(), strings{});
}

TEST_F(Lingo, AFullDiskCostsNoFile) {
    const std::string big = put("big", sample + "GROUP \"h\" { ITEM \"" + std::string(90000, 'x')
                                           + "\" { USED YES LINGO \"english\" { \"y\" } } }");
    fs::create_directory(dir / "english-edit");
    const std::pair<std::string, strings> cases[] = {
        {source, {"lingo", "convert", big, source}},
        {dir / "english-edit/en.lingo", {"lingo", "compile", "-dst-dir", dir.path(), big}}};
    for (const auto &[file, command] : cases) {
        write_file(file, "old");
        EXPECT_EQ(run_tool_on_full_disk(32, command).status, 1);
        EXPECT_EQ(read_file(file), "old");
    }
}

TEST_F(Lingo, ExcelListsAllKeys) {
    ASSERT_EQ(lingo({"excel", "unicode", put("s", sample), dir / "list"}).status, 0);
    const std::string list = read_file(dir / "list"), last = "\"g.Old \"\"one\"\"\033 :\"\t";
    EXPECT_TRUE(list.starts_with("\"g.Open\"\t\"g.Open\"\t\r"));
    EXPECT_TRUE(list.ends_with(last + last + "\r"));
}

TEST_F(Lingo, StatusTellsFailure) {
    const std::tuple<strings, int, const char *> cases[] = {
        {{"-help"}, 0, "lingo [options] [commands]"},
        {{"-output-lingo-1", "german", "oformat", "gtk"}, 0, ""},
        {{"nonsense"}, 1, "usage :"},
        {{"compile", source, "-dst-dir", "x"}, 1, "lingo compile [options]"},
        {{"compile", source}, 1, "ERROR"},
        {{"convert", source}, 1, "ERROR: missing dst file"},
        {{"check", source}, 1, "lingo check [options]"},
        {{"check", source, dir / "missing"}, 1, "_check_rec: ERROR(1) open"},
    };
    for (const auto &[words, status, text] : cases) {
        const tool_result result = lingo(words);
        EXPECT_EQ(result.status, status) << result.output;
        EXPECT_TRUE(result.says(text)) << result.output;
    }
}

} // namespace
