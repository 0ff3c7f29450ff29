/*
 * Checks the hotkey language from both ends: the compiler that turns text into numbered
 * instructions, and the converter that turns the older command words into signal statements the
 * compiler accepts. compiled() reduces a listing to one line, which makes programs easy to
 * compare. The last tests take one list of keys through the generators for a hotkey file, a
 * sidebar and a page of links; the first two outputs are read back and compiled, and must give
 * list_program.
 */
#include "fixture.h"

#include "base/text/lex_text.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/hotkey_generate.h"

#include <sstream>

namespace {

// The instructions, divided by "|"; "refused" for none.
std::string compiled(const std::string &text) {
    signal_hotkey_t program;
    if (signal_hotkey_parse_str(program, text) != 0)
        return "refused";
    // Keeps the instruction lines and drops the counts around them. The address ends before column
    // 17, and the spaces after it are indentation, so "HOTKEY_CMD:    2:      PAUSE" becomes
    // "PAUSE".
    std::istringstream listing(printed([&](std::FILE *stream) { signal_hotkey_print_cmd(program, stream); }));
    std::string result;
    for (std::string line; std::getline(listing, line);)
        if (line.starts_with("HOTKEY_CMD:"))
            result += (result.empty() ? "" : "|") + line.substr(line.find_first_not_of(' ', 17));
    return result;
}

std::string times(int count, const std::string &text) {
    return count ? text + times(count - 1, text) : "";
}

// One key with a name and eight steps, and one with neither a name nor steps. The last step, c8,
// has a type but no command and adds nothing to the program.
const char hotkey_list[] =
    R"(group "user-view-src" { group view { string language_group "g" string language_text "Books"
    group key { string language_group "g" string language_text "A & \"B\"" uint key_state 12 int key_value 97
        group list {
            group c1 { int typ 5 string cmd "try" }
            group c2 { int typ 3 string cmd "repeat" }
            group c3 { int typ 1 string cmd "signal-a" }
            group c4 { int typ 2 string cmd "pause" string msg "Turn" }
            group c5 { int typ 4 string cmd "until" string msg "3" }
            group c6 { int typ 6 string cmd "catch" }
            group c7 { int typ 1 string cmd "signal-b" string msg "C:\\x" }
            group c8 { int typ 1 } } }
    group unnamed { string language_group "g" string key_button_id "id-2" } } })";
// Addresses count from 0. The outer TRY points to the CATCH at 8, the one from the list to the
// CATCH at 6, and UNTIL jumps back to the REPEAT at 2. The doubled backslash of the list has
// become a single one.
const char list_program[] =
    "TRY addr=8|TRY addr=6|REPEAT|SIGNAL >signal-a<|PAUSE >Turn<|UNTIL count=3 jump addr=2|CATCH|"
    "SIGNAL >signal-b<>C:\\x<|CATCH|EXIT";

class HotkeyList : public testing::Test {
protected:
    HotkeyList() { write_file(list, hotkey_list); }

    // Comes before the paths because they are built from it; the constructor body then writes the
    // list into the finished folder.
    temp_dir dir;
    std::string list = dir / "list", out = dir / "out";
};

} // namespace

TEST(HotkeyCompiler, Compiles) {
    // A program is wrapped in a TRY, a CATCH and an EXIT of its own, even when the text is empty.
    // Words the compiler does not know yield nothing, while an until without a repeat is refused.
    // In the nested loops, the inner UNTIL has no number and gets 0, and it jumps to the REPEAT at
    // 3; the outer one jumps to 1.
    const std::pair<std::string, const char *> cases[] = {
        {"", "TRY addr=1|CATCH|EXIT"},
        {R"(signal "a" "x\n" signal "b" word /* c */ signal "c";)",
         "TRY addr=4|SIGNAL >a<>x\\n<|SIGNAL >b<>word<|SIGNAL >c<|CATCH|EXIT"},
        {R"(signal a; Signal "b"; wait scan_ready; 12 "open)", "TRY addr=1|CATCH|EXIT"},
        {R"(repeat pause "p" repeat pause until until 3)",
         "TRY addr=7|REPEAT|PAUSE >p<|REPEAT|PAUSE|UNTIL count=0 jump addr=3|UNTIL count=3 jump addr=1|CATCH|EXIT"},
        {"try catch_break catch", "TRY addr=4|TRY addr=3|CATCH_BREAK|CATCH|CATCH|EXIT"},
        {"catch", "TRY addr=1|CATCH|CATCH|EXIT"},
        {"try", "TRY addr=0|TRY addr=2|CATCH|EXIT"},
        {"until 2", "refused"},
        {times(9, "repeat "), "refused"},
        {times(8, "try "), "refused"}};
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(compiled(text), expected) << text;
    // Eight levels are allowed, counted separately for repeat and try. The outer TRY takes one of
    // them, which leaves seven for the text; that is why eight were refused above.
    EXPECT_NE(compiled(times(8, "repeat ") + times(7, "try ")), "refused");
}

TEST(HotkeyCompiler, IndentsBlocksInItsListing) {
    signal_hotkey_t program;
    signal_hotkey_parse_str(program, "repeat pause until 2");
    // The one check of the spaces that compiled() strips. What follows TRY or REPEAT moves in by
    // two, and UNTIL and CATCH stand level with the word they close.
    EXPECT_EQ(printed([&](std::FILE *stream) { signal_hotkey_print_cmd(program, stream); }), R"(
Print hotkey instructions start
hotkey->free  = 0
hotkey->count = 6
HOTKEY_CMD:    0:  TRY addr=4
HOTKEY_CMD:    1:    REPEAT
HOTKEY_CMD:    2:      PAUSE
HOTKEY_CMD:    3:    UNTIL count=2 jump addr=1
HOTKEY_CMD:    4:  CATCH
HOTKEY_CMD:    5:  EXIT
Print hotkey instructions end

)");
}

TEST(HotkeyConverter, Converts) {
    // The number of a repeat moves to the until that ends its loop: repeat 10 gets until 10 before
    // the catch. Without a number or an until of its own, a loop gets 1000000. Commas between
    // settings become plus signs, but those inside quotes stay.
    const struct {
        const char *text, *expected;
        // The same words can give other signals for another application: "ctrl ktl help" becomes
        // signal-pad-help for the pad.
        int app = HOTKEY_APP_KTL;
    } cases[] = {
        {"repeat 10; ctrl scan single; pause \"Turn\"; catch",
         R"(repeat;signal "signal-ktl-single-scan";pause "Turn";until 10;catch;)"},
        {"repeat", "repeat;until 1000000;"},
        {"repeat; pause; until 3; catch_break;", "repeat;pause;until 3;catch_break;"},
        {"repeat; try; pause; catch; until 3;", "repeat;try;pause;catch;until 3;"},
        {"REPEAT; Move Back; UNTIL 3;", R"(repeat;signal "signal-img-mng-image-back";until 3;)"},
        {"set batch_pause 2; set batch_delay; set what 1;",
         R"(signal "signal-set-variable"  "batch_delay=2";)"},
        {"setting colormode:truecolor+resolution:300; setting;",
         R"(signal "signal-script-settings-set"  "colormode:truecolor+resolution:300";)"},
        {"setting_file book", R"(signal "signal-script-settings-file"  "book";)"},
        {"wait scan_ready; ctrl what move end; move back forward",
         R"(signal "signal-img-mng-image-back";signal "signal-img-mng-image-forward";)"},
        {"ctrl img append;",
         R"(signal "signal-img-mng-set-replace-mode" "off";signal "signal-img-mng-set-insert-mode"  "off";)"},
        {"signal \"a\" b; signal; signal c", R"(signal "a" "b";signal "c";)"},
        {"ctrl scan rescan on; save image; signal \"signal-ktl-exit\"",
         R"(signal "signal-pad-toggle-rescan" "on";signal "signal-pad-save-image";signal "signal-ktl-exit";)",
         HOTKEY_APP_PAD},
        {"ctrl ktl info; ctrl ktl help;", R"(signal "signal-pad-about";signal "signal-pad-help";)",
         HOTKEY_APP_PAD},
        {"ctrl tool save_to_ktl;", R"(signal "signal-tool-save-images-to-ktl";)", HOTKEY_APP_TOOL},
        {"ctrl tool rescan; ctrl tool rescan off; ctrl tool rescan what;",
         R"(signal "signal-ktl-toggle-rescan" "on";signal "signal-ktl-toggle-rescan" "off";)",
         HOTKEY_APP_TOOL},
        {"setting sharpen:-3,dpi:200; setting_list dpi:300+contr:-2; setting_list \"note:a,b\" move end;",
         R"(signal "signal-script-settings-set"  "sharpen:-3+dpi:200";)"
         R"(signal "signal-script-settings-set"  "dpi:300+contr:-2";)"
         R"(signal "signal-script-settings-set"  "note:a,b";signal "signal-img-mng-move-end";)"},
        {"set batch_delay 1 image_pause 2 move end; signal \"a\" \"x\" \"b\";",
         R"(signal "signal-set-variable"  "batch_delay=1";signal "signal-set-variable"  "image_delay=2";)"
         R"(signal "signal-img-mng-move-end";signal "a" "x";signal "b";)"},
        {"view zoom_in;", R"(signal "signal-tool-zomm-plus";)", HOTKEY_APP_TOOL}};
    for (const auto &each : cases)
        EXPECT_EQ(convert_hotkey_gen_str(convert_hotkey_to_signal(each.text, each.app)), each.expected);
}

TEST(HotkeyConverter, NamesWhatItLeavesOut) {
    // A command is named up to the word where it stops making sense, so "ctrl scan sinlge x y" is
    // reported without x and y. The wait and ctrl img insert commands also give no signal here,
    // but are not reported.
    const std::pair<const char *, const char *> cases[] = {
        {"move back; wait scan_ready; ctrl img insert", ""},
        {"ctrl scan sinlge x y; delete; move up", "ctrl scan sinlge, delete, move up"},
        {"ctrl; ctrl scan rescan; set batch_delay; set what 1",
         "ctrl, ctrl scan rescan, set batch_delay, set what"},
        {"setting; setting_file; signal;", "setting, setting_file, signal"}};
    for (const auto &[text, expected] : cases) {
        std::string unknown;
        convert_hotkey_to_signal(text, HOTKEY_APP_KTL, &unknown);
        EXPECT_EQ(unknown, expected) << text;
    }
}

TEST(HotkeyConverter, SplitsOutsideQuotes) {
    // The semicolon inside the quotes does not split, even after an escaped quote. Space before a
    // command is dropped, and so is the rest that has no semicolon.
    EXPECT_EQ(hotkey_split_cmds(" a;\nb \"c;\\\";\" ; rest"), (texts{"a;", "b \"c;\\\";\" ;"}));
}

TEST_F(HotkeyList, BecomesAHotkeyFileThatRunsTheSameProgram) {
    ASSERT_EQ(tvk_hotkey_generate(list, out), 0);
    // The key is written in hexadecimal: the value 97 as 0x0061 and the state 12 as 0x0000000c.
    EXPECT_TRUE(
        read_file(out).starts_with("version 2\nhotkey lingo_get(\"label;\", \"g\", \"A & \\\"B\\\"\")\n"
                                   "        0x0061 0x0000000c\n"));
    auto hotkey = hotkey_new();
    hotkey_read_file(*hotkey, out, true);
    // One key is read back from two in the list; the one without a name is gone.
    ASSERT_EQ(hotkey->list_key.size(), 1u);
    EXPECT_EQ(hotkey->list_key[0]->name, "A & \"B\"");
    // The file holds the older command words, so they are converted to signals before they are
    // compiled.
    EXPECT_EQ(compiled(convert_hotkey_gen_str(convert_hotkey_to_signal(hotkey->list_key[0]->str))),
              list_program);
}

TEST_F(HotkeyList, BecomesASidebarThatRunsTheSameProgram) {
    ASSERT_EQ(tvk_hotkey_sidebar_generate(list, out), 0);
    std::string script = read_file(out);
    EXPECT_NE(script.find("button_id   = \"Unknown Id\";"), script.npos);
    // An empty text at the end of a call would be a button without a label, made from the key that
    // has no name.
    EXPECT_EQ(script.find(", \"\")"), script.npos);
    auto lex = tvk_lex_new(nullptr, LEX_ESCAPES | LEX_SKIP_LF);
    // Starts at the first quote after signal_prg. The lexer then resolves the escapes and joins
    // the neighbouring strings into one program.
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(script.substr(script.find('"', script.find("signal_prg")))));
    EXPECT_EQ(compiled(lex_get_concat_str(*lex).value()), list_program);
}

TEST_F(HotkeyList, BecomesAPageOfLinksWhichABrokenListLeavesAlone) {
    ASSERT_EQ(tvk_hotkey_html_generate(list, out), 0);
    // A list that cannot be read has to be noticed before the output is opened for writing, so the
    // page from the first call must still be there.
    write_file(list, "group {{");
    EXPECT_EQ(tvk_hotkey_html_generate(list, out), 1);
    // The ampersand and the quotes of the name are written as HTML entities. The key has no button
    // id, so its link gets Unknown Id.
    EXPECT_NE(read_file(out).find(":8080/ktl-remote?Unknown Id\">A &amp; &quot;B&quot;<br></a><br>\n\n"),
              std::string::npos);
}
