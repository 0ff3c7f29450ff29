/*
 * Checks the script language without any window: reading, prototype checks, the item tree,
 * variables, the writer and the small helpers for messages and modules. Texts go in through
 * errors_of() when only the faults matter, or through ktl_script_load_from_mem when a test needs
 * the tree. The writer tests close the circle by catching its output with written() and loading it
 * again. Both helpers capture stdout, and GoogleTest allows one such capture at a time, so they
 * must not be called while a test is capturing stdout itself.
 */
#include "common/global_prop.h"
#include "gui/script/messages.h"
#include "gui/script/module.h"
#include "gui/script/parser.h"
#include "gui/script/writer.h"
#include "skv-client/parameters/skv_par.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>
#include <random>

namespace {

using item_t = ktl_script_item_t;

// The item belongs to the script, so the reference is good only as long as the script lives. An
// empty tree makes at() throw, which fails the test instead of reading past the end.
item_t &first_item(ktl_script_t &script) {
    return *script.tree->children.at(0);
}

// Empty when the text parses.
std::string errors_of(const std::string &text, int check_items = 0) {
    auto script = ktl_script_new(0, check_items);
    // What the parser prints is caught and dropped to keep the test output readable; the faults
    // are taken from the error list.
    testing::internal::CaptureStdout();
    int failed = ktl_script_parse(*script, tvk_lex_buf_mem_new(text));
    testing::internal::GetCapturedStdout();
    std::string errors;
    for (const std::string &error : script->error_list)
        errors += error;
    // The result must be exactly 1 with errors and 0 without, so neither a silent failure nor an
    // error on a successful parse gets through.
    EXPECT_EQ(failed, !errors.empty()) << text;
    return errors;
}

std::string written(const ktl_script_t &script) {
    // The writer prints to a FILE, so its text is collected by capturing stdout.
    testing::internal::CaptureStdout();
    ktl_script_print_script(script, stdout);
    return testing::internal::GetCapturedStdout();
}

TEST(ScriptLanguage, ReadsValues) {
    // The kinds seen here are 1 for whole numbers, 2 for fractions, 3 for strings and 10 for
    // translated texts, while NULL and get_env give 0. Numbers are stored as decimal text after C
    // rules and 32-bit wrapping: 010 is octal and becomes "8", 4294967295 becomes "-1". Modifier
    // names are sums of bits, as CTRL_ALT is 4 + 8 = 12. A minus before a string is dropped.
    const struct {
        const char *source, *value;
        int kind;
    } cases[] = {{R"("ab" "cd")", "abcd", 3},
                 {R"(ab "cd")", "abcd", 3},
                 {R"(- "a\tb")", "a\tb", 3},
                 {"-5", "-5", 1},
                 {"010", "8", 1},
                 {"-0x10", "-16", 1},
                 {"4294967295", "-1", 1},
                 {"-2147483648", "-2147483648", 1},
                 {"-1.5", "-1.5", 2},
                 {"SCALE_MODE_UNIT", "4", 1},
                 {"MOD_TYP_CTRL", "4", 1},
                 {"MOD_TYP_ALT", "8", 1},
                 {"MOD_TYP_CTRL_ALT", "12", 1},
                 {"MOD_TYP_CTRL_SHIFT", "5", 1},
                 {"NULL", "", 0},
                 {R"(get_env("HOME"))", "HOME", 0},
                 {R"(lingo_get("note", "setup", "General"))", "General", 10}};
    for (auto [source, value, kind] : cases) {
        // The second a = 99 makes sure that a repeated attribute does not hide the first one.
        auto script = ktl_script_load_from_mem(std::string("item x { a = ") + source + "; a = 99; }");
        ASSERT_TRUE(script) << source;
        EXPECT_EQ(ktl_script_get_str(first_item(*script), "a"), value) << source;
        EXPECT_EQ(ktl_script_get_attr(first_item(*script), "a")->type, kind) << source;
    }
}

TEST(ScriptLanguage, NamesFaultsWithTheirPlace) {
    // Lines count from 1 and columns from 0, and the place is that of the token that does not fit:
    // in "item a { b 1; }" the 1 stands at 11. A line such as # 40 "side" renames the source and
    // sets the number of the line after it. A missing last brace is accepted, and a surplus one
    // ends the reading. 4294967296 is refused because it is one more than 32 bits can hold.
    const std::pair<const char *, const char *> cases[] = {
        {"item a { b = 1; // no end", ""},
        {"item a {} } what follows = is not read", ""},
        {"proto old {} parse_exit ) (", ""},
        {"a = 1; } no_check TVK_LANGUAGE_CHECK_STOP item TVK_LANGUAGE_CHECK_START b {}", ""},
        {"\n;", "ktl_script_parse: ERROR: 2:0 unexpected  token 59\n"},
        {"# 40 \"side\"\nitem item {}", "ERROR: side:40:5 expected item name\n"},
        {"a = 1;\nprototype x {}", "parse_item_attr: ERROR: line 2:0 unexpected token 20004\n"},
        {"item a { b 1; }", "parse_get_values: ERROR: 1:11 expected '=' for id b\n"},
        {"item a { b = ; }", "parse_get_values: ERROR: 1:13 expected value (b)\n"},
        {"item a { b = 4294967296; }", "parse_get_values: ERROR: 1:13 expected value (b)\n"},
        {"item a { b = \"x\" y; }", "parse_get_values: ERROR 1:17 expected ';' id=256\n"},
        {"item a { b = lingo_get_string(\"g\"); }", "ERROR: 1:33 expected ','\n"},
        {"variable \"t\" x;", "ERROR: line 1:13 expected identifier\n"},
        {"proto p { x }", "ERROR: line 1:10 unexpected  token(256)\n"},
        {"item a b ;", "ERROR 1:9 expected '{'\n"},
        {"item a b-c {}", "ERROR 1:9 expected '{'\n"},
        {"item a { b; }", "ERROR 1:11 expected '='\n"},
        {"item a { parse_exit }", "ERROR 1:9 parse_exit inside an item\n"},
        {"item a { b = lingo_get_string(\"g\", \"\"); }", "ERROR 1:37 expected a text to translate\n"}};
    for (auto [text, errors] : cases)
        EXPECT_EQ(errors_of(text), errors) << text;
    // For an unclosed comment only part of the message is compared.
    EXPECT_NE(errors_of("item a { /* cut short").find("unexpected EOF"), std::string::npos);
}

TEST(ScriptLanguage, ChecksItemsAgainstPrototypes) {
    const std::string prototypes = "prototype label {\n"
                                   "attribute text { level = 1; data_typ = 3; }\n"
                                   "attribute width { level = 0; data_typ = 1; } }\n"
                                   "prototype free { check = 0; }\n";
    // A width declared with type 1 accepts the fraction 1.5, but a text declared with type 3 does
    // not accept a number; the "3:1" in that message is the declared type and the one found.
    const std::pair<const char *, const char *> cases[] = {
        {"item label { text = x; width = 1.5; item free { any = 1; } }", ""},
        {"no_check item other {}", ""},
        {"item other {}", "ERROR: line 5:5: no prototype found for >other<\n"},
        {"item label { size = 1; }", "ERROR: line 5:13: no prototype found for attribute >label:size<\n"
                                     "       see line 1:10 for attribute definition\n"},
        {"item label { text = 1; }", "ERROR: line 5:13 attribute wrong type >text< 3:1\n"
                                     "       see line 2:10 for attribute definition\n"},
        {"item label l1 {}", "ERROR: near line 5:5 attribute >text< for element >l1< required\n"
                             "       see  line 2:10 for attribute definition\n"}};
    for (auto [text, errors] : cases)
        EXPECT_EQ(errors_of(prototypes + text, 1), errors) << text;
}

TEST(ScriptLanguage, SurvivesHostileTexts) {
    std::string deep, wide;
    for (int i = 0; i < 20000; i++) {
        deep += "item a {";
        wide += "item a {}";
    }
    // Each "item a {" has 8 characters, so this cut leaves exactly 1000 open levels, the deepest
    // nesting that is allowed.
    EXPECT_EQ(errors_of(deep.substr(0, 8 * 1000)), "");
    // The name of item 1001 starts at 1000 * 8 + 5 = 8005. The limit keeps a text from driving the
    // nesting to any depth it likes.
    EXPECT_EQ(errors_of(deep), "ERROR: 1:8005 items nested deeper than 1000\n");
    // The limit is on depth only; 20000 items side by side are fine.
    EXPECT_EQ(errors_of(wide), "");

    // Whatever is left of a damaged script either fails or can be saved and loaded again.
    const std::string sound = R"(variable "t" "v"; item a "b" { c = -1.5; "d" = lingo_get("i", "g", "t");
                                 item e { f = "x\"" "y"; g = NULL; h = get_env("a b"); k = 0x1F; } })";
    // The fixed seed gives the same damaged texts on each run, so a failure can be repeated.
    std::mt19937 random(1);
    testing::internal::CaptureStderr();
    for (int round = 0; round < 2000; round++) {
        std::string text = sound;
        // Gives a byte from 1 to 255 and never 0, since a zero byte could end the text early and
        // hide the rest from the parser.
        text[random() % text.size()] = char(1 + random() % 255);
        if (errors_of(text).empty()) {
            // The failing text is printed with the result, because the round number alone would
            // not show what was damaged.
            EXPECT_EQ(errors_of(written(*ktl_script_load_from_mem(text))), "") << text;
        }
    }
    testing::internal::GetCapturedStderr();
}

TEST(ScriptLoad, ReadsFilesAndPrefixesAndRefusesWhatIsNoScript) {
    ktl::test::temp_dir dir;
    ktl::test::write_file(dir / "a.ktl-scr", "item vbox main {}");
    auto script = ktl_script_load_from_file(dir / "a.ktl-scr");
    ASSERT_TRUE(script);
    EXPECT_EQ(first_item(*script).id, "main");
    // The last argument limits the length: the first 9 bytes are "item a {}", and the semicolons
    // after them, which would be an error, are not read.
    EXPECT_EQ(ktl_script_load_from_mem("item a {} ;;;", 0, 0, 9)->tree->children.size(), 1u);

    // One capture spans three refusals: a missing file, a folder and a null text. The checks below
    // look only for pieces of what they printed together.
    testing::internal::CaptureStdout();
    EXPECT_FALSE(ktl_script_load_from_file(dir / "missing"));
    EXPECT_FALSE(ktl_script_load_from_file(dir.path()));
    EXPECT_FALSE(ktl_script_load_from_mem(nullptr));
    std::string output = testing::internal::GetCapturedStdout();
    EXPECT_NE(output.find("KTL_SCRIPT_ERROR: Error list start " + dir / "missing"), std::string::npos);
    EXPECT_NE(output.find("unexpected  token 0"), std::string::npos);
}

TEST(ScriptLoad, PrintsThroughItsHookInMakerModeOnly) {
    std::string printed;
    // An empty text is a valid script, which makes it the shortest way to get one with a hook.
    auto script = ktl_script_load_from_mem("", 0, 0, 0, [&](const std::string &text) { printed += text; });
    ktl_script_printf(script.get(), "quiet");
    global_prop.tvk_mode = 1;
    ktl_script_printf(script.get(), "%d", 42);
    // The mode is global, so it is set back for the tests that follow.
    global_prop.tvk_mode = 0;
    EXPECT_EQ(printed, "42");
}

TEST(ScriptWriter, WritesTheCanonicalForm) {
    // Shows what the writer adds and changes: a version line and no_check at the top, quotes
    // around the string box and around the name 1st, which starts with a digit. The empty
    // attribute and the bare item second do not appear in the output.
    auto script = ktl_script_load_from_mem(R"(variable "ktl-cfg-t" "cfg-main"; exec_verbose = 0;
        item vbox main { add = box; padding = 5; empty = "";
            item frame f1 { label = lingo_get_string("setup", "General"); "1st" = NULL; } }
        item second {})");
    EXPECT_EQ(written(*script), R"(version 1
no_check


variable  "ktl-cfg-t"  "cfg-main";


  exec_verbose = 0;
  item vbox   "main"  {
    add =  "box";
    padding = 5;
    item frame   "f1"  {
      label =  lingo_get_string("setup", "General");
      "1st" = NULL;
    }
  }
)");
}

TEST(ScriptWriter, WhatAnOperatorTypedLoadsAgain) {
    // Holds what could break a written script if it were not escaped: a quote, a backslash, a
    // semicolon, a line break and a closing brace. It also starts with digits, so it cannot pass
    // as a bare word.
    const std::string odd = "12\" \\ map;\n}";
    auto script = ktl_script_new();
    ktl_script_var_add(*script, odd, odd);
    item_t &item = ktl_script_item_add_child(*script->tree, ktl_script_item_new(nullptr, "item", odd));
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_STRING, "version", odd);
    // Typed as a number but not one. Written without quotes it would add a second attribute x = 2;
    // it has to come back as one text, while x stays -7.
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_INT, "two words", "1; x = 2");
    // A known name in a number attribute is still understood when it is loaded again, here as 8.
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_INT, "modifier", "MOD_TYP_ALT");
    // An empty number must not leave a line without a value behind, which the parser would refuse;
    // it reads as 0 afterwards.
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_INT, "unset", "");
    ktl_script_item_add_lingo(item, "label", odd, odd, odd);
    ktl_script_set_int(item, "x", -7);

    auto again = ktl_script_load_from_mem(written(*script));
    // The checks below dereference the script, so the test has to stop here if the written text
    // does not load.
    ASSERT_TRUE(again);
    const item_t &read = first_item(*again);
    EXPECT_EQ(read.id, odd);
    EXPECT_EQ(ktl_script_var_check(*again, odd, odd), 0);
    EXPECT_EQ(ktl_script_get_str(read, "version"), odd);
    EXPECT_EQ(ktl_script_get_str(read, "two words"), "1; x = 2");
    EXPECT_EQ(ktl_script_get_int(read, "modifier"), 8);
    EXPECT_EQ(ktl_script_get_int(read, "unset"), 0);
    EXPECT_EQ(ktl_script_get_int(read, "x"), -7);
    EXPECT_EQ(ktl_script_get_lingo(read, "label")->group, odd);
    EXPECT_EQ(ktl_script_get_attr(read, "label")->la_info, odd);
}

TEST(ScriptItems, AreFoundMovedAndFreed) {
    // Two items are called twin, one inside b and one directly under a, so each search shows by
    // its result how deep it looks.
    auto script =
        ktl_script_load_from_mem("item box a { item x b { item y twin {} } item y twin {} item z c {} }");
    item_t &a = first_item(*script);
    // This search goes down into b before it moves on to the next child of a, so it finds the
    // inner twin.
    item_t *twin = ktl_script_search_item(&a, "twin");
    EXPECT_EQ(twin->parent->id, "b");
    // This one finds the twin directly under a and passes over the one inside b.
    EXPECT_EQ(ktl_script_search_prototype(&a, "twin")->parent, &a);
    EXPECT_EQ(ktl_script_item_search_parent_by_type(twin, "box"), &a);
    // c stands beside b and is no ancestor of twin, so a search upwards does not find it.
    EXPECT_EQ(ktl_script_item_search_parent_by_id(twin, "c"), nullptr);
    EXPECT_EQ(ktl_script_search_item(&a, nullptr), nullptr);

    auto other = ktl_script_new();
    // Unlinking takes b out together with its child. The pointer to twin stays valid, and its
    // script has to be changed along with that of b.
    ktl_script_item_add_child(*other->tree, ktl_script_item_unlink(*twin->parent));
    EXPECT_EQ(twin->script, other.get());
    ASSERT_EQ(a.children.size(), 2u);
    EXPECT_EQ(a.children[1]->id, "c");

    auto record = std::make_shared<int>();
    a.children[1]->data = record;
    // Gives the remaining a, twin and c as a flat list in which no item has children or a parent.
    // The list now owns them, so they outlive the script that is reset next.
    auto lone = ktl_script_item_unlink_all(*script->tree);
    script.reset();
    ASSERT_EQ(lone.size(), 3u);
    EXPECT_TRUE(lone[0]->children.empty());
    EXPECT_EQ(lone[2]->parent, nullptr);
    lone.clear();
    // The count is back to 1, so freeing the items has also released the data attached to them.
    EXPECT_EQ(record.use_count(), 1);
}

TEST(ScriptItems, GettersReadLeadingNumbers) {
    auto script = ktl_script_load_from_mem(
        R"(item a { f = 1.5; word = abc; zero = "010"; mask = 0xffffffff; height = 3; })");
    const item_t &item = first_item(*script);
    EXPECT_EQ(ktl_script_get_int(item, "f"), 1);
    EXPECT_EQ(ktl_script_get_double(item, "f"), 1.5);
    // The fallback of 7 is for a missing attribute only; one that is present but holds no number
    // gives 0.
    EXPECT_EQ(ktl_script_get_int(item, "word", 7), 0);
    // A quoted "010" stays text and is read as decimal 10, whereas the bare 010 in a script is
    // octal.
    EXPECT_EQ(ktl_script_get_int(item, "zero"), 10);
    // All 32 bits set are stored as -1, and the unsigned getter has to give the full mask back.
    EXPECT_EQ(ktl_script_get_uint(item, "mask"), 0xffffffffu);
    EXPECT_EQ(ktl_script_get_int(item, "none"), std::nullopt);
    EXPECT_EQ(ktl_script_get_lingo(item, "word")->group, std::nullopt);
    // With only a height given, the pair still exists and its width is -1.
    EXPECT_EQ(ktl_script_get_wh(item)->width, -1);
}

// Two variables share the name v and differ only in type, so the test can tell which of them a
// call reaches.
TEST(ScriptVariables, AreTypedAndTellTheirWatchers) {
    auto script = ktl_script_load_from_mem(R"(variable "a-t" "v"; variable "b-t" "v"; variable "" "";)");
    int a = 0, b = 0, calls = 0;
    // The last argument is the pointer handed over at registration, here the counter. The lambda
    // captures nothing, so the same value can be passed again for removal.
    ktl_script_var_func count = [](item_t *, void *, void *data) { return ++*static_cast<int *>(data); };
    EXPECT_EQ(ktl_script_var_add_update_func(*script, "a-t", "v", count, nullptr, &calls), 0);
    EXPECT_EQ(ktl_script_var_set(script.get(), "a-t", "v", &a), 0);
    EXPECT_EQ(ktl_script_var_set(script.get(), "b-t", "v", &b), 0);
    // Setting goes by type as well as name, so &b lands in the second variable and the watcher of
    // the first is not called.
    EXPECT_EQ(script->vars[1].ptr, &b);
    EXPECT_EQ(ktl_script_var_get(script.get(), "a-t", "v"), &a);
    // Asking for v as b-t gives null although its pointer is set, and this adds nothing to the
    // error list, as the check further down shows.
    EXPECT_EQ(ktl_script_var_get(script.get(), "b-t", "v"), nullptr);
    // The watcher is removed with the same arguments it was added with. The set after it must not
    // be counted, so calls stays at 1.
    ktl_script_var_rem_update_func(*script, "a-t", "v", count, nullptr, &calls);
    ktl_script_var_set(script.get(), "a-t", "v", nullptr);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(script->error_list.empty());

    EXPECT_EQ(ktl_script_var_get(script.get(), "a-t", "w"), nullptr);
    // A failed set returns 1, and so does the failed check after it. Both leave an entry in the
    // error list, in the order of the calls.
    EXPECT_EQ(ktl_script_var_set(script.get(), "unknown-type", "", &a), 1);
    EXPECT_EQ(ktl_script_var_check(*script, "b-t", "v"), 1);
    EXPECT_EQ(script->error_list,
              (std::vector<std::string>{"ERROR: get var >w< typ >a-t< not found\n",
                                        "ERROR: set var >< typ >unknown-type< not found\n",
                                        "ERROR: var >v< typ >a-t:b-t< wrong type\n"}));

    ktl_script_setenv(script.get(), "x", "1");
    EXPECT_EQ(ktl_script_getenv(script.get(), "x"), "1");
    // Setting an empty value removes the entry, so reading it gives nothing and not an empty
    // string.
    ktl_script_setenv(script.get(), "x", "");
    EXPECT_EQ(ktl_script_getenv(script.get(), "x"), std::nullopt);
}

TEST(ScriptMessages, GivePairsAndSwitches) {
    std::string pairs, key, val;
    // Each call takes one pair off the front of rest, split at the first equals sign, so c keeps
    // x=y as its value. The last pair, empty and with no & behind it, ends the loop uncounted, but
    // its key is already filled in.
    for (std::string_view rest = "a=1&b=&c=x=y&last="; script_msg_get_next(rest, key, val);)
        pairs += key + ':' + val + ' ';
    EXPECT_EQ(pairs, "a:1 b: c:x=y ");
    EXPECT_EQ(key, "last");

    EXPECT_TRUE(script_signal_check_on_off("State=ON"));
    EXPECT_FALSE(script_signal_check_on_off("2"));
    EXPECT_STREQ(ktl_script_app_id_to_str(0), "Intern");
    EXPECT_STREQ(ktl_script_app_id_to_str(512), "Command");
    // 24 is no single bit, and 1024 is the bit after 512, the highest one named here.
    EXPECT_STREQ(ktl_script_app_id_to_str(24), "Unknown");
    EXPECT_STREQ(ktl_script_app_id_to_str(1024), "Unknown");
}

TEST(ScriptModule, HasThreeSlotsAndOnePath) {
    auto par = std::make_shared<skv_par_t>();
    for (int slot : {-1, 1, 3})
        script_module_set_skv_par(par, slot);
    // One reference is par itself and the other is slot 1, so the slots -1 and 3 were ignored.
    EXPECT_EQ(par.use_count(), 2);
    EXPECT_EQ(script_module_get_skv_par(1), par);
    EXPECT_EQ(script_module_get_skv_par(0), nullptr);
    // The slots outlive the test, so storing null is what gives the reference back.
    script_module_set_skv_par(nullptr, 1);
    EXPECT_EQ(par.use_count(), 1);

    script_module_set_job_capture_path("/jobs/a", 1);
    // Slot 3 is out of range, so this path is dropped. The one set through slot 1 is shared and
    // can be read through slot 0.
    script_module_set_job_capture_path("/jobs/b", 3);
    EXPECT_EQ(script_module_get_job_capture_path(0), "/jobs/a");
    EXPECT_EQ(script_module_get_job_capture_path(3), std::nullopt);
}

} // namespace
