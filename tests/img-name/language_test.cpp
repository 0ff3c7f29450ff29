/*
 * Feeds small scripts to the interpreter and checks the resulting values, the error texts and the
 * generated instructions. With the statements fixture the results can be read right after
 * construction, while script_file loads a whole script and is started with run(), which allows
 * several runs with changed variables. Messages from loading and running collect in error_list.
 * The last test covers the names and characters that operators may use.
 */
#include "img-name/name_words.h"
#include "script_file.h"

#include <climits>

using namespace ktl::test;
using testing::HasSubstr;

TEST(Language, Expressions) {
    // The values fit unsigned 64-bit arithmetic of which an int keeps the low 32 bits. So -1 is a
    // huge number and not below 0, and -7 / 2 is (2^64 - 7) / 2 = 2^63 - 4, whose low 32 bits read
    // as -4. Precedence follows C: "2 & 2 == 2" is 2 & 1, which gives 0.
    const std::pair<const char *, int> cases[] = {{"1 + 2 * 3", 7},
                                                  {"(1 + 2) * 3", 9},
                                                  {"10 - 3 - 2", 5},
                                                  {"100 / 10 / 5", 2},
                                                  {"17 % 5", 2},
                                                  {"2 - -3", 5},
                                                  {"0x1F", 31},
                                                  {"0xFFFFFFFF", -1},
                                                  {"4294967298", 2},
                                                  {"2147483647 + 1", INT_MIN},
                                                  {"(2147483647 + 1) / 2", 1 << 30},
                                                  {"-1 < 0", 0},
                                                  {"-1 > 0", 1},
                                                  {"-7 / 2", -4},
                                                  {"2 >= 2", 1},
                                                  {"2 > 2", 0},
                                                  {"2 <= 2", 1},
                                                  {"1 != 2", 1},
                                                  {"1 < 2 == 1", 1},
                                                  {"6 & 3 | 8", 10},
                                                  {"2 & 2 == 2", 0},
                                                  {"1 || 0 && 0", 1},
                                                  {"2 && 4", 1},
                                                  {"0 || 0", 0},
                                                  {"numbering_offset[5 + 5]", 1},
                                                  {"s == s", 1},
                                                  {"s == t", 0}};
    for (auto [expression, value] : cases) {
        statements script(std::string("i = ") + expression + ";");
        EXPECT_EQ(script.result, 0) << expression << script.errors();
        EXPECT_EQ(script.number("i"), value) << expression;
    }
}

TEST(Language, DivisionByZeroGivesZeroAndOneReport) {
    // j is 0 here, so both operations yield 0 and i becomes 0 + 0 + 1. The script goes on, and the
    // two divisions leave a single message.
    statements script("i = 7 / j + 7 % j + 1;");
    EXPECT_EQ(script.result, 0);
    EXPECT_EQ(script.number("i"), 1);
    EXPECT_THAT(script.name->error_list, testing::ElementsAre(HasSubstr("line 3:")));
}

TEST(Language, SwitchFallsThroughAndBreaks) {
    // For n = 2, a becomes 1 and falls through to 11, where break ends the switch. For n = 5 the
    // default sets 3 and falls into case -4, which makes 103; "if 0 break" is not taken, so the
    // return of case 9 follows. In bare, the inner break leaves only the inner switch, so a still
    // goes from 8 to 9.
    script_file script(R"(init { int n; int a; }
        exec { a = 0; switch n { case 2: a = a + 1; case 1: a = a + 10; break; default: a = 3;
                                 case -4: a = a + 100; if 0 break; case 9: return 5; } }
        function bare { a = 0; switch n { case 1: switch a { case 0: a = 8; break; } a = a + 1; } })");
    for (auto [n, a] : {std::pair{2, 11}, {1, 10}, {5, 103}, {-4, 100}, {9, 0}}) {
        // The same script runs for all values of n. That works because both functions set a to 0
        // first, so nothing is left over from the round before.
        name_sym_put_val(*script.name, "n", n);
        ASSERT_EQ(script.run(), 0) << script.errors();
        EXPECT_EQ(script.number("a"), a) << n;
        ASSERT_EQ(script.run("bare"), 0);
        EXPECT_EQ(script.number("a"), n == 1 ? 9 : 0);
    }
}

TEST(Language, ElseBelongsToTheNearestIf) {
    // If the first else belonged to the outer "if 1", i would not be set at all. In the chain for
    // j the middle branch runs as a block, giving 2 + 1, and the last else is skipped.
    statements script(
        "if 1 if 0 i = 1; else i = 2; if 0 j = 1; else if (1) { j = 2; j = j + 1; } else j = 9;");
    EXPECT_EQ(script.number("i"), 2);
    EXPECT_EQ(script.number("j"), 3);
}

TEST(Language, FunctionsAndDeclarations) {
    // Variables are shared by all calls, so sum depends on evaluation from left to right: depth +
    // 1 is taken before the recursive call lowers depth further. From 10 this adds 10 + 9 + ... +
    // 1 = 55, and with the 7 of seven(1, 2) list becomes 62. The prototype of later lets exec call
    // it ahead of its definition.
    script_file script(R"(
        def { int a = -5; { string s; ptr p = -3; } local int list[4] = 2; string image_name = "x";
              prototype string later(int unused); prototype string md5sum(); int depth; }
        function seven(a, b) { return 7; }
        function sum { if depth == 0 return 0; depth = depth - 1; return depth + 1 + sum(); }
        init { int seven(); }
        exec { depth = 10; list = seven(1, 2) + sum(); s = later(); }
        function string later { return "ab" "cd"; }
        function empty { })");
    std::string image_name;
    // The last argument receives the value of the script's own variable image_name.
    ASSERT_EQ(name_exec_script(script.name.get(), 0, nullptr, {}, &image_name), 0);
    EXPECT_EQ(script.errors(), "");
    EXPECT_EQ(image_name, "x");
    EXPECT_EQ(script.number("a"), -5);
    EXPECT_EQ(script.number("list"), 62);
    EXPECT_EQ(script.text("s"), "abcd");
    EXPECT_EQ(name_sym_get(*script.name, "p")->val, 3u);
    // name_exec calls one function by its name and hands back its return value.
    EXPECT_EQ(name_exec(*script.name, "seven"), 7u);
    EXPECT_TRUE(name_function_has_body(*script.name, "seven"));
    // The function exists, but with nothing between its braces it counts as having no body.
    EXPECT_FALSE(name_function_has_body(*script.name, "empty"));
}

TEST(Language, AssignmentCopiesTheText) {
    // strcpy writes into the text of t in place. If the assignment only shared that text, s would
    // read "new" too.
    statements script(R"(t = "old"; s = t; strcpy(t, "new");)");
    EXPECT_EQ(script.text("s"), "old");
    EXPECT_EQ(script.text("t"), "new");
}

TEST(Language, SyntaxErrorsNameTheirPlace) {
    const std::pair<const char *, const char *> cases[] = {
        {"init { char c; }", "ERROR: 1:7 unexpected token expected type specificaton\n"},
        {"init { int 5; }", "ERROR syntax: 1:11 expected  identifier\n"},
        {"init { int a = \"x\"; }", " expected  int\n"},
        {"init { int a }", " expected  ;\n"},
        {"init { int f(a", " unexpected EOF\n"},
        {"function ptr f 5", "expected type specificaton typ=7\n"},
        {"\nhello", "ERROR: unkown token 2:0\n"},
        {"exec { x = 1; }", " undefined symbol x\n"},
        {"exec { x = 1; }", "ERROR symbol: line 1:7 not defined >x<\n"},
        {"exec { side = x; }", " >x< not defined\n"},
        {"exec { side = 017; }", " unexpected token 259:017\n"},
        {"exec { side = -side; }", " expected  integer expected\n"},
        {"exec { side = (1; }", " expected  )\n"},
        {"exec { side(1); }", " no function '('\n"},
        {"exec { strlen(\"a\\q\"); }", " unknown escape sequence 1\n"},
        {"exec { strlen(1 2); }", " unexpected token 258:2\n"},
        {"exec { else ; }", " unexpected else 20009\n"},
        {"exec { $ }", " illegal token '$'\n"},
        {"exec { break; }", " unexpected token 20014:break\n"},
        {"exec { if 1 break; }", " unexpected token 20014:break\n"},
        {"exec { switch 1 { case 1: ; case 1: ; } }", " case value already in use\n"},
        {"exec { switch 1 { case side: ; } }", " expected  int\n"},
        {"exec { switch 1 { default ; } }", "ERROR syntax: line 1:"},
        {"exec { side = 1", " unexpected EOF\n"},
        {"exec { } /* cut", " unexpected EOF\n"},
        {"# 1 \"my function\" 1\n\nexec { x; }", "ERROR symbol: my function:2:"},
    };
    for (auto [text, report] : cases) {
        script_file script(text);
        EXPECT_EQ(script.name->error, NAME_ERR_PARSE) << text;
        EXPECT_THAT(script.errors(), HasSubstr(report)) << text;
        // A script that failed to parse can still be asked to run, but it refuses, and the parse
        // error in name->error is replaced.
        EXPECT_EQ(script.run(), NAME_ERR_EXEC_SCRIPT);
        EXPECT_EQ(script.name->error, NAME_ERR_NULL_PTR);
    }
}

TEST(Language, AClashOfTypesIsOnlyReported) {
    script_file script("init { string image_pos; int time; } exec { image_pos = time(0); }");
    // The declared types contradict those the interpreter has for these names. Both clashes are
    // listed, yet the program is kept and runs without an error.
    EXPECT_THAT(script.name->error_list,
                testing::ElementsAre("ERROR symbol(1): wrong symbol typ \"image_pos\" 1:3\n",
                                     "ERROR symbol(1): wrong symbol typ \"time\" 5:1\n"));
    EXPECT_EQ(script.run(), 0);
}

TEST(Language, ACallOfAFunctionThatIsNeverDefinedLeavesNoProgram) {
    const char *text = "init { int f(); int never_called(); } exec { f(); }";
    script_file script(text);
    EXPECT_EQ(script.name->error, 0);
    // Only f is named, because it is called. The declaration of never_called alone needs no
    // definition.
    EXPECT_THAT(script.name->error_list,
                testing::ElementsAre("Unresolved referenz >f<\n", "Unresolved referenz/en\n"));
    EXPECT_EQ(script.run(), NAME_ERR_EXEC_SCRIPT);
    // For the same text name_new_from_mem gives no object at all, so its callers must check for
    // null.
    EXPECT_EQ(name_new_from_mem(text), nullptr);
}

TEST(Language, GeneratedCode) {
    auto name = name_new_from_mem("init { int a; } exec { a = 1 + 2 * 3; }");
    std::vector<int> opcodes;
    for (const name_instr_t &instr : name->program.instr)
        opcodes.push_back(instr.opcode);
    // Pins the exact opcodes and their order, so renumbering them or changing the code generator
    // makes this test fail even if scripts still compute the same values.
    EXPECT_THAT(opcodes, testing::ElementsAre(29, 255, 3, 3, 3, 11, 9, 5, 30, 30, 255));
    EXPECT_EQ(name->program.stack.size(), 103u);
    EXPECT_EQ(name_exec_script(name.get(), 0, "exec"), NAME_ERR_UNDEFINED_SYMBOL); // it has no image_name
}

TEST(Language, TracesShowTheListingAndTheRun) {
    testing::internal::CaptureStdout();
    // ~0 sets every trace bit. The capture has to start before this line, because the listing is
    // already printed while the script is loaded; the trace of strlen follows during name_exec.
    auto name = name_new_from_mem("init { int a; } exec { a = strlen(\"abc\"); }", {}, ~std::uint64_t(0));
    name_exec(*name, nullptr);
    const std::string trace = testing::internal::GetCapturedStdout();
    EXPECT_THAT(trace, HasSubstr("0004:00004: call_c            strlen\n"));
    EXPECT_THAT(trace, HasSubstr("do_strlen: result = >3<\n"));
}

TEST(Language, NamesThatOperatorsMayNotUse) {
    EXPECT_EQ(name_check_reserved_word("previous"), 1);
    EXPECT_EQ(name_check_reserved_word("If"), 0);
    EXPECT_EQ(name_is_reserved_word("oktober"), 1);
    EXPECT_EQ(name_is_reserved_word("title"), 0);
    // Returns the first character that is not allowed, or 0 if the name is fine. The dot in
    // "a.b-c" passes and the hyphen is returned; letters outside ASCII such as ä are accepted.
    EXPECT_EQ(name_check_illegal_char("a.b-c"), '-');
    EXPECT_EQ(name_check_illegal_char("a@"), '@');
    EXPECT_EQ(name_check_illegal_char("Titel_ä1"), 0);
    EXPECT_TRUE(name_is_predefined_variable("job_name"));
    EXPECT_FALSE(name_is_predefined_variable("jpeg_name"));
}
