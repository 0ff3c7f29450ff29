// Rule files: what they do while they are read, what they compile to, and what their programs do.
#include "par_set.h"
#include "skv-client/parameters/skv_par_check.h"
#include "test-support/scripted_scanner.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

// Tests the compiler and the runner for rule files on a small set of four settings, which tests
// also reach by index: colormode 0, fileformat 1, invert 2, dpi 3. `compile` writes the rules to a
// file and parses it; what stands before parameter_check acts on the set at once, and what follows
// becomes a program in `set->par_check`. `skv_par_check` then runs that program over the current
// values, and the tests look at what the set shows. Within a test the set is kept from one
// `compile` to the next, so changes made by one rule text last.
class ParRules : public testing::Test {
protected:
    ParRules() {
        set->skv = session;
        set->host = "127.0.0.1";
        // A bare name as a condition asks whether that setting has changed, so the tests start
        // with nothing marked.
        for (auto &entry : set->list)
            entry->dirty = 0;
    }

    int compile(const std::string &rules) {
        write_file(dir / "x.par-check", rules);
        set->par_check_file = dir / "x.par-check";
        return skv_par_check_parse_main(set.get());
    }
    std::string listing() {
        std::string all;
        for (int pc = 0; pc < int(set->par_check->prg.size()); pc++)
            all += skv_par_check_print_entry(*set->par_check, pc, set.get()) + "\n";
        return all;
    }

    temp_dir dir;
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    std::shared_ptr<skv_par_t> set =
        make_set({"colormode: lineart [enum] truecolor lineart", "fileformat: tiff [enum] tiff jpeg pdf",
                  "invert: off [enum] on off", "dpi: 300 [range] 50 600"});
};

} // namespace

TEST_F(ParRules, CompileToAProgram) {
    EXPECT_EQ(compile("version 1 save_list colormode \"fileformat+tiff_compr\" parameter_check\n"
                      "# 7 \"model\"\n"
                      "if colormode == lineart { disable fileformat jpeg /* one\ntwo */ hide invert }\n"
                      "else { enable fileformat jpeg } // done"),
              0);
    // The save_list has left no instruction behind, since it acted while it was read. A false
    // condition jumps from 6 to the else branch at 10; the if branch ends with a jump over that to
    // 11.
    EXPECT_EQ(listing(), "   0 - halt\n"
                         "   1 - parameter_check\n"
                         "   2 - nop\n"
                         "   3 - push        >lineart<\n"
                         "   4 - push        >lineart<\n"
                         "   5 - et\n"
                         "   6 - jmp_false    10\n"
                         "   7 - disable     >fileformat:jpeg<\n"
                         "   8 - hide        >invert<\n"
                         "   9 - jmp          11\n"
                         "  10 - enable      >fileformat:jpeg<\n"
                         "  11 - halt\n"
                         "  12 - halt\n");
    EXPECT_EQ(set->list[0]->set_list, "fileformat+tiff_compr");
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    EXPECT_EQ(shown(*set), "colormode(truecolor lineart) fileformat(tiff pdf) dpi");
    // With truecolor the else branch enables jpeg again. invert stays away, as no rule shows it
    // after the hide of the first run.
    skv_par_set_par(set.get(), "colormode", "truecolor");
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    EXPECT_EQ(shown(*set), "colormode(truecolor lineart) fileformat(tiff jpeg pdf) dpi");
}

TEST_F(ParRules, DeclarationsActAtOnce) {
    // avail_remove drops its second setting if the first one is in the set: `nothing` is not, so
    // dpi stays, while colormode takes invert away.
    EXPECT_EQ(compile("remove_enum fileformat pdf remove_enums_except colormode \"lineart+x\"\n"
                      "avail_remove nothing dpi avail_remove colormode invert\n"
                      "save_par fileformat:jpeg \"dpi:100\" save_list fileformat \"dpi\""),
              0);
    EXPECT_EQ(shown(*set), "colormode(lineart) fileformat(tiff jpeg) dpi");
    // The save_list ties dpi to fileformat, and the save_par holds 100 for jpeg, so choosing jpeg
    // brings that value along.
    skv_par_set_par(set.get(), "fileformat", "jpeg");
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), "100");
    EXPECT_EQ(compile("remove_setting dpi set fileformat tiff"), 1); // the rest is wrong, but dpi is gone
    EXPECT_EQ(shown(*set), "colormode(lineart) fileformat(tiff jpeg)");
    EXPECT_EQ(set->par_check, nullptr);
}

TEST_F(ParRules, Conditions) {
    struct {
        const char *condition;
        bool holds;
    } const cases[] = {
        {"colormode == lineart", true},
        {"colormode == Lineart", false},
        {"colormode != lineart", false},
        {"dpi == 300 && fileformat == \"tiff\"", true},
        {"dpi == 1 || fileformat == tiff", true},
        // The first operator takes all the rest: false && (... || true), true || (... && false).
        {"dpi == 1 && dpi == 1 || dpi == 300", false},
        {"dpi == 300 || dpi == 300 && dpi == 1", true},
        {"(dpi == 1 && dpi == 1) || dpi == 300", true},
        {"invert", true},     // changed since the last update
        {"colormode", false}, // not changed
        {"invert && dpi", false},
    };
    for (const auto &test : cases) {
        // Marked anew for each case, and dpi is reset at the end of the loop, so that `invert &&
        // dpi` meets a changed invert and an unchanged dpi.
        set->list[2]->dirty = SKV_DIRTY_VALUE;
        ASSERT_EQ(compile("parameter_check if " + std::string(test.condition)
                          + " { set dpi 100 } else { set dpi 200 }"),
                  0)
            << test.condition;
        skv_par_check(set.get(), 0);
        EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), test.holds ? "100" : "200") << test.condition;
        skv_par_set_par(set.get(), "dpi", "300");
        set->list[3]->dirty = 0;
    }
}

TEST_F(ParRules, ActionsChangeWhatLaterConditionsSee) {
    skv_par_entry_parse(*set->list[3], "dpi: 600 [enum] 300 600", 1);
    // Each step feeds the next. Only `on` stays enabled for invert, so validate moves it from off
    // to on; that fulfils the second condition, which sets fileformat to pdf and shows it again;
    // this change in turn makes the bare `fileformat` true, and tiff is removed.
    ASSERT_EQ(compile("parameter_check if colormode == lineart { if fileformat == tiff { hide fileformat }\n"
                      "disable_all invert enable invert on validate invert on active dpi range }\n"
                      "if invert == on { set fileformat pdf show fileformat }\n"
                      "if fileformat { remove_enum fileformat tiff remove_enums_except colormode lineart }"),
              0);
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    EXPECT_EQ(shown(*set), "colormode(lineart) fileformat(jpeg pdf) invert(on) dpi");
    EXPECT_EQ(skv_par_gen_str(set.get()), "colormode:lineart+fileformat:pdf+invert:on+dpi:300");
}

TEST_F(ParRules, WhatIsMissingIsLeftOut) {
    // The first `if` runs neither branch: an unknown name in its condition drops the whole
    // statement, even though the other side of the || is true. The second runs, skips what names
    // `unknown`, and sets invert to on. The third hides invert, whose value can still be read.
    ASSERT_EQ(compile("parameter_check\n"
                      "if unknown == x || colormode == lineart { hide colormode } else { hide fileformat }\n"
                      "if colormode == lineart { if unknown { hide dpi } hide unknown set invert on }\n"
                      "if dpi == 300 { hide invert }"),
              0);
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    EXPECT_EQ(shown(*set), "colormode(truecolor lineart) fileformat(tiff jpeg pdf) dpi");
    EXPECT_EQ(skv_par_get_par(set.get(), "invert"), "on");

    // A setting that is removed later is missing like any other; so it is for a copy that lacks it.
    skv_par_set_par(set.get(), "invert", "off");
    skv_par_set_visible(set.get(), "invert", 1);
    auto removed = skv_par_list_remove_setting(set.get(), "dpi");
    // The removed entry is let go while the compiled program still names it, so the run must not
    // rely on a kept pointer to it. The dpi condition now counts as missing, and invert stays
    // visible.
    removed.reset();
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    EXPECT_EQ(shown(*set), "colormode(truecolor lineart) fileformat(tiff jpeg pdf) invert(on off)");
}

TEST_F(ParRules, MistakesEndTheCompilerOrTheRun) {
    const char *const wrong[] = {"version 2",
                                 "remove_enum dpi 600",
                                 "set dpi 100",
                                 "}",
                                 "if dpi == 300 { active dpi enum; }",
                                 "if dpi == 300 { hide dpi",
                                 "if dpi == 300 hide dpi",
                                 "if dpi ==",
                                 "if",
                                 "if (dpi == 300 { hide dpi }",
                                 "if dpi == (300) { hide dpi }",
                                 "if dpi == 300 { hide dpi } } parameter_check",
                                 "save_par dpi 300 \"a:b\"",
                                 "save_par dpi:300 ab",
                                 "save_list dpi",
                                 "avail_remove dpi 5"};
    for (const char *rules : wrong) {
        EXPECT_EQ(compile(rules), 1) << rules;
        EXPECT_EQ(set->par_check, nullptr);
    }
    // Both texts nest 100,000 deep. A compiler that called itself for each level without a limit
    // could run out of stack, so it has to give up with 1 before that.
    std::string deep;
    for (int i = 0; i < 100000; i++)
        deep += "if dpi { ";
    EXPECT_EQ(compile(deep), 1);
    EXPECT_EQ(compile("if " + std::string(100000, '(')), 1);

    // The compiler takes these; the run ends there.
    for (const char *rules : {"if { hide dpi }", "if colormode == enum { hide dpi }"}) {
        EXPECT_EQ(compile(rules), 1) << rules;
        // Here the result is 1 and yet a program exists, so a caller must go by the result and not
        // by the pointer.
        EXPECT_NE(set->par_check, nullptr);
    }
    EXPECT_EQ(skv_par_check_parse_main(nullptr), SKV_PAR_ERR_NULL);
}

TEST_F(ParRules, FindTheirFile) {
    set->par_check_file = dir / "missing";
    EXPECT_EQ(skv_par_check_parse_main(set.get()), SKV_PAR_ERR_NO_RULES);
    // par_check_file still names the missing file; with a home set, the default.par-check in it
    // steps in.
    set->home = dir.path();
    write_file(dir / "default.par-check", "remove_setting dpi");
    EXPECT_EQ(skv_par_check_parse_main(set.get()), 0);
    EXPECT_EQ(set->list.size(), 3U);
    // A path that exists but is a folder ends with 1; the default rules do not step in for it.
    set->par_check_file = dir.path(); // no file
    EXPECT_EQ(skv_par_check_parse_main(set.get()), 1);
}

TEST_F(ParRules, RunsInsideRuns) {
    // Each colour mode brings a format along, which is merged, which runs the rules again.
    ASSERT_EQ(
        compile(
            "save_list colormode \"fileformat+dpi\" save_par colormode:lineart \"fileformat:tiff+dpi:100\"\n"
            "save_list fileformat \"colormode\" save_par fileformat:tiff \"colormode:truecolor\"\n"
            "save_par colormode:truecolor \"fileformat:jpeg\" save_par fileformat:jpeg \"colormode:lineart\"\n"
            "parameter_check if fileformat == pdf { set fileformat tiff set dpi 400 }\n"
            "if dpi == 400 && fileformat != none && colormode != none { hide invert }"),
        0);
    // The saved values form a circle: tiff brings truecolor, that brings jpeg, that brings
    // lineart, and that brings tiff again. The nested runs have to come to an end all the same,
    // and the 400 must survive although lineart carries dpi:100.
    skv_par_set_par(set.get(), "fileformat", "pdf");
    EXPECT_EQ(skv_par_check(set.get(), 1), 0);
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), "400");
    EXPECT_EQ(set->list[2]->visible, 0);
    EXPECT_EQ(set->merge_depth, 0);
}

TEST_F(ParRules, TalkToTheScanner) {
    scripted_scanner scanner;
    skv_set_host(session.get(), scanner.host());
    scanner.on("/cgi/skvopen", text_reply("ID: 7\nStatus: OK\n"));
    scanner.on("/cgi/skvclose", text_reply("Status: OK\n"));
    scanner.on("/cgi/get?7+dpi", text_reply("dpi: 200 [range] 100 200\nStatus: OK\n"));
    // The scanner forgets the session once.
    scanner.on("/cgi/set",
               {text_reply("Status: ERROR 02: Invalid Session ID\n"), text_reply("Status: OK\n")});
    ASSERT_EQ(
        compile(
            "parameter_check if colormode == lineart { emit invert send fileformat 17 refresh dpi, unknown }"),
        0);
    EXPECT_TRUE(scanner.targets().empty());
    EXPECT_EQ(skv_par_check(set.get(), 0), 0);
    // The first set meets the forgotten session, so skvopen and the same set follow once more. The
    // value 17 is sent as it stands, though fileformat has no such value, and `unknown` makes no
    // request. As the run opened the session itself, it also closes it.
    EXPECT_EQ(scanner.targets(),
              (std::vector<std::string>{"/cgi/skvopen", "/cgi/set?7+invert:off", "/cgi/skvopen",
                                        "/cgi/set?7+invert:off", "/cgi/set?7+fileformat:17", "/cgi/get?7+dpi",
                                        "/cgi/skvclose?7"}));
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), "200");
    EXPECT_FALSE(session->open);

    scanner.on("/cgi/skvopen", text_reply("Status: ERROR 01: in use\n"));
    EXPECT_EQ(skv_par_check(set.get(), 0), SKV_ERR_IN_USE);

    // A copy has no session, so nothing runs.
    auto copy = skv_par_dup(set.get());
    std::size_t before = scanner.targets().size();
    // The scanner still refuses to open a session, so the 0 also shows that the copy did not try.
    EXPECT_EQ(skv_par_check(copy.get(), 0), 0);
    EXPECT_EQ(scanner.targets().size(), before);
}
