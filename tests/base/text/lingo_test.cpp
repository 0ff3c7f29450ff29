#include "base/core/log.h"
#include "base/formats/lingo_source.h"
#include "base/text/lingo.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::temp_home;
using ktl::test::write_file;

class Lingo : public testing::Test {
protected:
    ~Lingo() override { lingo_de_init(); }
    int load(const std::string &text) {
        write_file(dir / "german.lingo", text);
        return lingo_load_file(dir / "german.lingo");
    }
    temp_dir dir;
};

TEST_F(Lingo, TranslatesByGroupAndText) {
    const char *text = "No error";
    EXPECT_EQ(lingo_get_string("ktl", text), text);
    EXPECT_EQ(load("/* by the tool */ FORMAT UTF8\nLANGUAGE \"german\"\nCTIME 17\n"
                   "GROUP \"ktl\" \"No error\" { \"Kein \" \"Fehler\" }\n"
                   "\"Empty\" { } \"Same\" { \"Same\" default }"),
              0);
    EXPECT_EQ(lingo_get_ctime(), 17u);
    const char *translated = lingo_get_string("ktl", text);
    EXPECT_STREQ(translated, "Kein Fehler");
    EXPECT_STREQ(lingo_get_string("ktl", "Empty"), "Empty");
    EXPECT_TRUE(lingo_check_string("ktl", "Same"));

    LogOpen(dir / "log", LOG_OPEN_NEW, "test");
    EXPECT_EQ(lingo_get_string("other", text), text);
    LogClose();
    EXPECT_NE(read_file(dir / "log").find(" missing ->other<>No error<-\n"), std::string::npos);

    // Widgets keep the texts that they were given.
    EXPECT_EQ(load("nothing"), -1);
    EXPECT_STREQ(translated, "Kein Fehler");
    EXPECT_EQ(lingo_get_string("ktl", text), text);
}

TEST_F(Lingo, ReadsAllCataloguesOfAFolder) {
    write_file(dir / "b.lingo", "group g \"one\" { \"b\" } \"two\" { \"zwei\" }");
    write_file(dir / "a.lingo", "group g \"one\" { \"a\" } \"cut\" { \"c\" ");
    write_file(dir / "c.lingo", "\"no group\" { } group g 7 \"three\" { \"drei\" }");
    write_file(dir / "d.txt", "group g \"four\" { \"vier\" }");
    EXPECT_EQ(lingo_load_file(dir.path()), 0);
    EXPECT_STREQ(lingo_get_string("g", "one"), "a");
    EXPECT_STREQ(lingo_get_string("g", "two"), "zwei");
    EXPECT_STREQ(lingo_get_string("g", "three"), "drei");
    EXPECT_STREQ(lingo_get_string("g", "four"), "four");
}

TEST_F(Lingo, DisarmsConversionsThatDoNotFit) {
    struct {
        const char *spec, *translation, *result;
    } cases[] = {
        {"line;formater=%d,%d;", "%d von %05d", "%d von %05d"},
        {"line;formater=%d", "Seite %s", "Seite  s"},
        {"line;formater=%d", "%d %d", "%d  d"},
        {"line;formater=%d", "%n d", " n d"},
        {"line;formater=%d", "%*d", " *d"},
        {"message;single_line;formater=%s;", "100%% von %s", "100%% von %s"},
        {"line;formater=%s", "%s zu 100 %", "%s zu 100 %%"},
        {"line;formater=%d,%s", "%5 d %s", " 5 d  s"},
        {"line;formater=%d,%s", "%- 123d %.10s", "%- 123d %.10s"},
        {"line;formater=%d", "%1234d", " 1234d"},
        {"line;formater=%s", "%1.2.3s", " 1.2.3s"},
        {"line;formater=%d", "%5", " 5"},
        {"line;formater=%d,%s", "%2$s: %1$03d, %%, %2$s", "%2$s: %1$03d, %%, %2$s"},
        {"line;formater=%d,%s", "%2$d %1$s", " 2$d  1$s"},
        {"line;formater=%d,%s", "%2$s", " 2$s"},
        {"line;formater=%d,%s", "%1$d %s", " 1$d  s"},
        {"line;formater=%d,%s", "%1$d %3$s", " 1$d  3$s"},
        {"line;formater=%d,%s", "%d %2$s", "%d  2$s"},
        {"line;", "%d", "%d"},
    };
    for (auto &c : cases) {
        load("group g \"text\" { \"" + std::string(c.translation) + "\" }");
        EXPECT_EQ(lingo_get_string_fmt(c.spec, "g", "text"), c.result) << c.translation;
        EXPECT_EQ(lingo_get_string_fmt(c.spec, "g", "%x"), "%x");
    }
}

TEST_F(Lingo, PutsValuesForSymbols) {
    lingo_sym_system_set("HOST", "scan1");
    lingo_sym_t symbols = {{"NAME", "%HOST%"}};
    struct {
        const char *text, *result;
    } cases[] = {
        {"a %NAME% b", "a %HOST% b"}, {"%NAME b%", "%NAME b%"}, {"%HOST%%PERCENT%", "scan1%"},
        {"%x%HOST%", "%xscan1"},      {"50%% %", "50%% %"},     {"", ""},
    };
    for (auto &c : cases)
        EXPECT_EQ(lingo_rep_sym(symbols, c.text), c.result) << c.text;

    load("group g \"Open %NAME%\" { \"%NAME% oeffnen\" }");
    EXPECT_EQ(lingo_sym_get_str({{"NAME", "x.tif"}}, "g", "Open %NAME%"), "x.tif oeffnen");
    tvk_info_t info;
    lingo_get_info(nullptr, info, 5, 3, "g", "Open %NAME%", "Failed");
    EXPECT_EQ(info.entry->activity, "%NAME% oeffnen");
    EXPECT_EQ(info.entry->o_activity, "Open %NAME%");
    EXPECT_EQ(info.entry->msg, "Failed");
}

class LingoSource : public testing::Test {
protected:
    std::unique_ptr<lingo_source_t> read(const std::string &text) {
        write_file(dir / "all.lingo-src", text);
        testing::internal::CaptureStdout();
        std::unique_ptr<lingo_source_t> source = lingo_read_file(dir / "all.lingo-src");
        message = testing::internal::GetCapturedStdout();
        return source;
    }
    temp_dir dir;
    std::string message;
};

TEST_F(LingoSource, ReadsWhatTheEditorWrites) {
    lingo_global.start_time = 99;
    auto source = read(R"(/* !!!! DO NOT EDIT !!!!! */
version 1
create_date "2024-01-02 03:04:05"
whatsnew 1
ctime 2
mtime 4000000000
define format utf8
app "ktl"
default lingo "english"
define file "german.lingo" lingo "german" 210 220 1
define file "dutch.lingo" lingo "dutch" 200 200 0
colwidth group 201
colwidth item  202
colwidth ctrl  303

GROUP "common" {
  VISIBLE      0
  SCREEN_SHOT  "main"
  ITEM   "Say \"hi\""  { /* group  =  "common" */
    DESCRIPTION  "none"
    TYP       2
    ROWHEIGHT 30
    CTIME     0
    VISIBLE   1
    READY     1
    CHANGED
    USED YES {
        "00012:src/a.c"
    }
    LINGO  "german" {
        "Sag\n"
        ""
        "hallo"
    }
    COMMENT  "german" {
        "greeting"
    }
  }
  ITEM "Old" { USED NO }
}  /* end GROUP "common" */
)");
    ASSERT_TRUE(source) << message;
    EXPECT_EQ(message, "");
    EXPECT_EQ(source->mtime, 4000000000u);
    EXPECT_EQ(source->format, 2);
    EXPECT_EQ(source->width_ctrl, 303);
    EXPECT_EQ(source->language_count, 2);
    EXPECT_EQ(source->language_flag_count, 1);
    EXPECT_EQ(source->languages[0].height, 220);
    EXPECT_EQ(source->item_count, 2);
    const edit_t &group = source->groups.front();
    EXPECT_EQ(group.used, 1);
    EXPECT_EQ(group.visible, 0);
    const item_t &item = group.items.front();
    EXPECT_EQ(item.id, "Say \"hi\"");
    EXPECT_EQ(item.ctime, 99);
    EXPECT_EQ(item.row_height, 30);
    EXPECT_EQ(item.used_texts, std::vector<std::string>{"00012:src/a.c"});
    EXPECT_EQ(item.languages.at(0).lines, (std::vector<std::string>{"Sag\n", "", "hallo"}));
    EXPECT_EQ(item.comments.at(0).lines, std::vector<std::string>{"greeting"});
}

TEST_F(LingoSource, HasDefaults) {
    auto source = read("");
    ASSERT_TRUE(source);
    EXPECT_EQ(source->app, "unknown");
    EXPECT_EQ(source->default_language, "english");
    EXPECT_EQ(source->width_ctrl, 300);
}

// None of these may end the process: an editor would lose its work.
TEST_F(LingoSource, ReportsErrorsWithTheirPlace) {
    struct {
        const char *text, *message;
    } cases[] = {
        {"\n  nonsense", "line 2:2 unexpected token"},
        {"ctime x", "expected numeric"},
        {"define file \"a\" lingo \"b\" 1 2 group \"g\" { }", "unexpected token"},
        {"group \"g\" { used 1 }", "expected YES or NO"},
        {"group \"g\" {", "unexpected EOF"},
        {"group \"g\" { } /* group \"h\" { }", "unexpected EOF"},
        {"group \"g\" { item \"i\" { lingo \"b\" { \"text\" 7 } } }", "expeced '}'"},
        {"group \"g\" { item \"i\" { \"broken\n\" } }", "unexpected token"},
    };
    for (auto &c : cases) {
        EXPECT_FALSE(read(c.text)) << c.text;
        EXPECT_NE(message.find(c.message), std::string::npos) << message;
    }
    EXPECT_FALSE(lingo_read_file(dir / "missing"));
    EXPECT_FALSE(lingo_read_file(dir.path())); // opens, but cannot be read

    // An item that ends right after its error stays with what was read.
    auto source = read("group \"g\" { item \"i\" { rowheight 5 typ } }");
    ASSERT_TRUE(source);
    EXPECT_EQ(source->groups.front().items.front().row_height, 5);
}

TEST_F(LingoSource, ImportsACatalogue) {
    auto source = read("group \"g\" { item \"one\" { } item \"two\" { } item \"three\" { } }");
    ASSERT_TRUE(source);
    EXPECT_EQ(lingo_import(*source, *lingo_new(dir / "missing", true)), 3);
    write_file(dir / "x.lingo", "group g \"one\" { \"eins\" }");
    EXPECT_EQ(lingo_import(*source, *lingo_new(dir / "x.lingo", true)), 4);
    for (const char *one : {"eins", "Eins"}) {
        write_file(dir / "x.lingo", "language german posnr group g \"one\" { \"12:\" \"" + std::string(one)
                                        + "\" } \"two\" { \"two\" default }");
        EXPECT_EQ(lingo_import(*source, *lingo_new(dir / "x.lingo", true)), 0);
        ASSERT_EQ(source->languages.size(), 1u);
        EXPECT_EQ(source->languages[0].file, "german.lingo");
        auto item = source->groups.front().items.begin();
        ASSERT_EQ(item->languages.size(), 1u);
        EXPECT_EQ(item->languages[0].lines, std::vector<std::string>{one});
        EXPECT_TRUE((++item)->languages.empty());
    }
}

TEST(LingoEditor, KeepsItsLogInItsHome) {
    temp_home home;
    lingo_global_init();
    LogClose();
    EXPECT_EQ(lingo_global.log_file, home / "Skarvel 6.00/log/lingo.log");
    EXPECT_EQ(read_file(lingo_global.log_file).find("Start logging Version TVK Language editor  "), 0u);
}
