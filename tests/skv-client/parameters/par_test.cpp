// The set of settings: what scanners describe, values, parameter strings, updates and copies.
#include "par_set.h"
#include "skv-client/parameters/skv_par_check.h"
#include "test-support/temp_dir.h"

#include "base/core/format.h"
#include "base/text/lex_text.h"
#include "base/text/meta_data.h"

#include <gtest/gtest.h>

using ktl::test::temp_dir;
using ktl::test::write_file;

// Drives a set of settings through its whole life: description lines become entries, values arrive
// singly or in strings of the form name:value+name:value, and update functions and built-in rules
// react to them. The tests build a set with make_set, change it, then turn its state back into
// text with skv_par_gen_str, shown or skv_par_print_file, so one comparison covers values, order
// and visibility. Changes leave a dirty mark on an entry and an update clears it, which ties the
// value tests to the update tests. Within a test the steps build on each other, so moving one
// changes what the later ones expect.
TEST(Par, ReadsDescriptions) {
    // Numbers follow C notation: 0x10 is 16 and 010 is 8. A word that is no number reads as 0, and
    // one that is too large stops at 2147483647. "not found" gives a range the middle of its
    // limits, (0 + 2000000000) / 2 = 1000000000, and a list its first value. A number outside the
    // limits is kept as read, so big stays 2147483647 with 0..5. Equal limits or an empty list
    // leave modes at 0.
    struct {
        const char *line, *expected; // name=value type/types modes, limits or allowed values
    } const cases[] = {
        {"dpi: 300 [range] 50 600", "dpi=300 1/1 1 50..600 300"},
        {"dpi 0x10 [range] 010 100\r\n", "dpi=16 1/1 1 8..100 16"},
        {"user_x: -18000 [range] -18000 -5", "user_x=-18000 1/1 1 -18000..-5 -18000"},
        {"gain: not found [range] 0 2000000000", "gain=1000000000 1/1 1 0..2000000000 1000000000"},
        {"lamp: on [range] 5 5", "lamp=0 1/1 0 5..5 0"},
        {"big: 99999999999 [range] 0 5", "big=2147483647 1/1 1 0..5 2147483647"},
        {"colormode: lineart [enum]  photo lineart OK", "colormode=lineart 2/2 1 photo lineart OK"},
        {"mode: c [enum] a b", "mode=a 2/2 1 a b"},
        {"mode: not found [enum] a b", "mode=a 2/2 1 a b"},
        {"mode: a [choice] a b", "mode=a 2/2 1 a b"},
        {"mode: a [enum]", "mode=mode:ERROR:list 2/2 0"},
        {"fill_color: #0a0b0c [enum] #000000 #0a0b0c", "fill_color=0a0b0c 2/2 1 000000 0a0b0c"},
        {"jobname: scan more words [string]", "jobname=scan 4/4 1"},
        {"jobname: [string]", "jobname= 4/4 1"},
        {"jobname: not found [string]", "jobname= 4/4 1"},
        {"jobname: not [string]", "jobname=not 4/4 1"},
        {"gamma: 1.5 [range] 0 3", "gamma=1 0/0 1"},
        {"half: 5 [range 0 3", "half=5 0/0 1"},
        {"name", "name= 0/0 1"},
        {"", "= 0/0 1"},
        {"Status: OK", "= 0/0 1"},
    };
    for (const auto &test : cases) {
        // make_set ignores the result of adding, and even the empty line and "Status: OK" are
        // expected to leave an entry. If none were there, at() would throw instead of reading past
        // the end.
        auto set = make_set({test.line});
        const skv_par_entry_t &entry = *set->list.at(0);
        // The types print as bits: 1 for a range, 2 for a list, 4 for a string and 0 where no type
        // was recognised, as for "[range 0 3" without its closing bracket.
        std::string read = ktl::format("%s=%s %d/%d %u", entry.set.c_str(), entry.par.c_str(),
                                       entry.typ_active, entry.typ, entry.modes);
        // The number is printed beside the text because the entry holds the value twice, in par
        // and in r.val, and both must agree.
        if (entry.typ == SKV_PAR_RANGE)
            read += ktl::format(" %d..%d %d", entry.r.min, entry.r.max, entry.r.val);
        for (const skv_par_enum_t &value : entry.e.list)
            read += ' ' + value.par;
        EXPECT_EQ(read, test.expected) << test.line;
    }
    skv_par_entry_t entry;
    // The result tells the two kinds of line apart: 0 for a status line, 1 for a description.
    EXPECT_EQ(skv_par_entry_parse(entry, "Status: ERROR 02: Invalid Session ID", 1), 0);
    EXPECT_EQ(skv_par_entry_parse(entry, "dpi: 1 [range] 0 2", 1), 1);
}

TEST(Par, ASettingDescribedTwiceKeepsBothTypes) {
    auto set = make_set({"dpi: 300 [enum] 300 600"});
    // Names are found whatever their case, so "DPI" finds the entry described as "dpi".
    skv_par_entry_t *dpi = skv_par_get_entry(set.get(), "DPI");
    ASSERT_TRUE(dpi);
    // Parsing into an entry that already has a type adds the new type and keeps the old one. Each
    // type remembers its own value, here 350 for the range and 300 for the list.
    skv_par_entry_parse(*dpi, "dpi: 350 [range] 50 600", 1);
    skv_par_entry_parse(*dpi, "dpi: 300 [enum] 300 600", 1);
    EXPECT_EQ(dpi->typ, SKV_PAR_RANGE | SKV_PAR_ENUM);
    // The third line names 300 and 600 again; known values are not added twice, so the count stays
    // at 2.
    EXPECT_EQ(dpi->e.elements, 2);
    // 1 means that the active type changed and par now holds the value of that type. 0 means that
    // nothing changed, because the type was active already or, as with the string, the entry does
    // not have it.
    EXPECT_EQ(skv_par_entry_set_typ_active(dpi, SKV_PAR_RANGE), 1);
    EXPECT_EQ(dpi->par, "350");
    EXPECT_EQ(skv_par_entry_set_typ_active(dpi, SKV_PAR_RANGE), 0);
    EXPECT_EQ(skv_par_entry_set_typ_active(dpi, SKV_PAR_STRING), 0);
    EXPECT_EQ(skv_par_entry_set_typ_active(dpi, SKV_PAR_ENUM), 1);
    EXPECT_EQ(dpi->par, "300");
    // One line is printed for each type, but both carry the current value: the range line says 300
    // although the range itself remembered 350.
    EXPECT_EQ(printed([&](std::FILE *fp) { skv_par_print_file(set.get(), fp, 1); }),
              "dpi: 300 [enum] 300 600 \ndpi: 300 [range] 50 600\n");
    // Two types: neither list nor limits are final.
    EXPECT_EQ(skv_par_entry_remove_enum(dpi, "300"), 1);
    // A result of 1 is a refusal. 400 lies well within 50..600, so it is the second type that
    // stops the change and not the number.
    EXPECT_EQ(skv_par_range_set_min(set.get(), "dpi", 400), 1);
}

TEST(Par, FilesOfDescriptions) {
    temp_dir dir;
    std::string values;
    for (int i = 0; i < 5000; i++)
        values += " v" + std::to_string(i); // a long line is a line like others
    // Both kinds of line ending are mixed on purpose. The empty line ends the descriptions, so
    // "lost" is not read and the set has two entries.
    write_file(dir / "par",
               "dpi: 300 [range] 50 600\r\nlong: v4999 [enum]" + values + "\n\nlost: 1 [range] 0 5\n");
    std::shared_ptr<skv_par_t> set;
    ASSERT_EQ(skv_par_parse_file(set, dir / "par", 1, 3), 0);
    EXPECT_EQ(set->list.size(), 2U);
    EXPECT_EQ(skv_par_get_entry(set.get(), "long")->par, "v4999");
    skv_par_set_set_list(set.get(), "dpi", "long");
    // Lowering the maximum below the current value pulls the value along: 300 becomes 100, as the
    // printed line shows.
    skv_par_range_set_max(set.get(), "dpi", 100);
    const auto print = [&](std::FILE *fp) { skv_par_print_file(set.get(), fp, ~0U); };
    const std::string all = printed(print);
    // With all modes asked for, each description starts with its modes as eight hexadecimal
    // digits; 3 is what was passed when the file was read.
    EXPECT_TRUE(all.starts_with("00000003:dpi: 100 [range] 50 100\n/* set-list: >long< */\n"));
    // What was printed is read back, whatever the modes.
    write_file(dir / "all", all);
    ASSERT_EQ(skv_par_parse_file(set, dir / "all", 0, SKV_PAR_ALL_MODES), 0);
    write_file(dir / "all", printed(print));
    ASSERT_EQ(skv_par_parse_file(set, dir / "all", 0, 1), 0);
    // Still two entries after two rounds, so neither the prefix of digits nor the set-list line
    // turns into a setting of its own.
    EXPECT_EQ(set->list.size(), 2U);
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), "100");
    EXPECT_EQ(skv_par_parse_file(set, dir / "missing", 0, 1), SKV_API_ERR_FILE_OPEN);
    // A failed read clears the pointer, so the caller does not go on with the set from the file
    // before.
    EXPECT_EQ(set, nullptr);
    EXPECT_EQ(skv_par_parse_file(set, dir.path(), 0, 1), SKV_API_ERR_FILE_OPEN);
}

TEST(Par, LooksUpTheFirstOfAName) {
    auto set = make_set({"dpi: 300 [range] 50 600"});
    // Adding a line appends an entry even if the name exists, unlike parsing into an entry. The
    // set now has two of the same name, with modes 1 and 2.
    skv_par_add_entry_from_str(set.get(), "DPI: 300 [range] 50 600", 2);
    // The first entry of the name decides. Its modes are 1, which share no bit with 2, and the
    // search does not go on to the second entry although that one would fit.
    EXPECT_EQ(skv_par_get_entry_ext(set.get(), "dpi", 2), nullptr);
    EXPECT_EQ(skv_par_get_entry_ext(set.get(), "Dpi", 3), set->list[0].get());
    // The active mode filters plain lookups in the same way, so the value counts as absent and not
    // as empty.
    skv_par_set_active_mode(set.get(), 2);
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), std::nullopt);
    // The result is the entry with modes 2; one more call finds nothing to give back and returns
    // null.
    EXPECT_EQ(skv_par_list_remove_setting(set.get(), "DPI")->modes, 2U);
    EXPECT_EQ(skv_par_list_remove_setting(set.get(), "Dpi"), nullptr);
}

TEST(Par, SetsValues) {
    auto set = make_set({"dpi: 300 [range] 50 600", "mode: a [enum] a b", "job: x [string]"});
    std::string calls;
    // The callback gets the name and the new value. The string it collects shows which calls
    // really changed something.
    set->callback = [&](const std::string &name, const std::string &par) { calls += name + ":" + par + " "; };
    struct {
        const char *name, *value;
        int result;
        const char *now;
    } const cases[] = {{"dpi", "0x40", 0, "64"},
                       {"dpi", "601", 1, "64"},
                       {"dpi", "many", 1, "64"},
                       {"mode", "b", 0, "b"},
                       {"mode", "B", 1, "b"},
                       {"job", "any text", 0, "any text"},
                       {"job", "any text", 0, "any text"}};
    for (const auto &test : cases) {
        // 0 means accepted. A refused value leaves the old one in place: 601 is above the limit of
        // 600, "many" is no number, and allowed values, unlike names, must match in case, so "B"
        // is not "b".
        EXPECT_EQ(skv_par_set_par(set.get(), test.name, test.value), test.result) << test.name << test.value;
        EXPECT_EQ(skv_par_get_par(set.get(), test.name), test.now);
    }
    EXPECT_EQ(skv_par_set_par(set.get(), "other", "1"), 1);
    // A null set gives the same result as an unknown name.
    EXPECT_EQ(skv_par_set_par(nullptr, "dpi", "1"), 1);
    EXPECT_EQ(calls, "dpi:64 mode:b job:any text ");
    // Four calls on mode, job and dpi were accepted, but the second "any text" changed nothing, so
    // it neither counts nor reaches the callback.
    EXPECT_EQ(set->changed, 3);
    EXPECT_EQ(set->list[0]->r.val, 64);

    // A locked setting keeps its value, whatever part of it is looked at.
    set->list[0]->fixed = 2;
    // Cleared so that the mark checked below can only come from the next call.
    set->list[0]->dirty = 0;
    // 100 is within the limits and the call returns 0, yet the text and the number both stay at
    // 64. The entry is marked as changed all the same.
    EXPECT_EQ(skv_par_set_par_range(set.get(), "dpi", 100), 0);
    EXPECT_EQ(set->list[0]->par, "64");
    EXPECT_EQ(set->list[0]->r.val, 64);
    EXPECT_EQ(set->list[0]->dirty, SKV_DIRTY_VALUE);
    // fixed is a set of bits: with lock 2 the check gives 0 for mask 1 and 1 for mask 2.
    EXPECT_EQ(skv_par_entry_check_sensitive(set->list[0].get(), 1), 0);
    EXPECT_EQ(skv_par_entry_check_sensitive(set->list[0].get(), 2), 1);
}

TEST(Par, AValueBringsItsSettingsBack) {
    auto set = make_set({"mode: x [enum] x y z", "B: b [enum] b b2", "C: 1 [range] 0 9"});
    // Each value of mode now remembers the values that B and C had under it, and selecting that
    // value again restores them.
    skv_par_set_set_list(set.get(), "mode", "B+C");
    // Only C is stored for z, so choosing z later turns C from 5 to 7 and leaves B at b2.
    skv_par_entry_put_saved_par(set->list[0].get(), "z", "C:7");
    skv_par_set_par(set.get(), "mode", "y");
    skv_par_set_par(set.get(), "B", "b2");
    skv_par_set_par(set.get(), "C", "5");
    // Under x the values were B:b and C:1, and those come back; b2 and 5 stay stored for y until
    // it is chosen again.
    skv_par_set_par(set.get(), "mode", "x");
    EXPECT_EQ(skv_par_gen_str(set.get()), "mode:x+B:b+C:1");
    skv_par_set_par(set.get(), "mode", "y");
    EXPECT_EQ(skv_par_gen_str(set.get()), "mode:y+B:b2+C:5");
    skv_par_set_par(set.get(), "mode", "z");
    EXPECT_EQ(skv_par_gen_str(set.get()), "mode:z+B:b2+C:7");
    // From a template the values stand for themselves.
    skv_par_merge_par_str_ignore_saved_par(set.get(), "mode:x");
    // Chosen in the ordinary way, x would have brought back B:b and C:1. Here B and C keep what
    // they had under z.
    EXPECT_EQ(skv_par_gen_str(set.get()), "mode:x+B:b2+C:7");
}

TEST(Par, SettingsThatBringEachOtherBackEnd) {
    auto set = make_set({"a: 0 [enum] 0 1", "b: 0 [enum] 0 1"});
    for (int i : {0, 1}) {
        skv_par_entry_t *entry = set->list[std::size_t(i)].get();
        entry->set_list = i ? "a" : "b";
        // The stored values chase each other without end: a:1 brings b:1, that brings a:0, then
        // b:0, then a:1 again. The call has to stop by itself.
        skv_par_entry_put_saved_par(entry, "0", i ? "a:1" : "b:0");
        skv_par_entry_put_saved_par(entry, "1", i ? "a:0" : "b:1");
    }
    EXPECT_EQ(skv_par_set_par(set.get(), "a", "1"), 0);
    // The depth must be back at 0, or a later merge would start with part of its allowance used
    // up.
    EXPECT_EQ(set->merge_depth, 0);
}

TEST(Par, AllowedValues) {
    auto set = make_set({"f: jpeg [enum] tiff jpeg pdf png"});
    skv_par_entry_t *f = set->list[0].get();
    f->dirty = 0;
    // pdf is enabled already, so nothing changes and no mark is left; disabling tiff below does
    // leave one.
    skv_par_entry_enable_enum(f, "pdf");
    EXPECT_EQ(f->dirty, 0);
    skv_par_entry_disable_enum(f, "TIFF");
    EXPECT_EQ(f->dirty, SKV_DIRTY_ENUMS);
    EXPECT_EQ(skv_par_entry_enum_exist(f, "tiff"), 1);
    // A disabled value still exists but is not visible, and fetching it gives null.
    EXPECT_EQ(skv_par_entry_enum_exist_and_visible(f, "tiff"), 0);
    EXPECT_EQ(skv_par_entry_get_enum(f, "tiff"), nullptr);
    EXPECT_EQ(skv_par_entry_remove_enum(f, "JPEG"), 0);
    EXPECT_EQ(f->par, "pdf"); // the first that is left and enabled
    // Keeping nothing is refused with 1. In the next call the unknown "none" does no harm as long
    // as another name matches.
    EXPECT_EQ(skv_par_entry_remove_enums_except(f, ""), 1);
    EXPECT_EQ(skv_par_entry_remove_enums_except(f, "png+tiff+none"), 0);
    EXPECT_EQ(shown(*set), "f(png)");
    // The value is still pdf, which is no longer allowed: cutting down the list does not move the
    // value. skv_par_entry_validate then puts png in its place.
    EXPECT_EQ(skv_par_entry_is_valid_par_set(f), 0);
    skv_par_entry_validate(f, "png");
    EXPECT_EQ(skv_par_enum_is_set(set.get(), "f", "png"), 1);
    skv_par_entry_disable_all_enum(f);
    EXPECT_EQ(skv_par_entry_get_first_visible_enum(f), nullptr);
    // All four described values still count, since removing and disabling only hide them.
    EXPECT_EQ(skv_par_entry_get_enum_elements(f), 4);
}

TEST(Par, Flags) {
    auto set = make_set({"a: 0 [range] 0 9", "b: 0 [range] 0 9"});
    auto flags = [&] { return ktl::format("%d %d", set->list[0]->flags, set->list[1]->flags); };
    // Only the names in the string matter here, not the values, and an unknown name is passed
    // over. Entries start with flag 1, so a gets 1 + 8 = 9 and b stays at 1.
    EXPECT_EQ(skv_par_set_entry_flags_by_str(set.get(), "a:x+none:y", 8), 0);
    auto saved = skv_par_get_flag_list(set.get());
    EXPECT_EQ(flags(), "9 1");
    skv_par_entry_clr_flags_all(set.get(), 1);
    // Sets 4 only where 8 is not set: after clearing 1 the flags are 8 and 0, so a stays at 8 and
    // b becomes 4.
    skv_par_entry_set_flags_all_ext(set.get(), 4, 8);
    EXPECT_EQ(flags(), "8 4");
    // Saved flags are added to the present ones and do not replace them: 8 with 9 gives 9, and 4
    // with 1 gives 5.
    skv_par_set_flag_list(set.get(), saved);
    EXPECT_EQ(flags(), "9 5");
    EXPECT_EQ(skv_par_clr_entry_flags_by_name(set.get(), "none", 1), 1);
}

TEST(ParStr, Walks) {
    struct {
        const char *str, *items;
    } const cases[] = {{"a:1+b:2", "a=1 b=2 "}, {"a:1+b", "a=1 "},       {"+a:1", "a=1 "},
                       {"a:+b:1", "a= b=1 "},   {"a+b:1:2", "a+b=1:2 "}, {"", ""},
                       {"a:1+b:2+", "a=1 b=2 "}};
    for (const auto &test : cases) {
        std::string items, name, value;
        // The cursor is a view that each call moves past the item it read. A name runs to the
        // first colon and a value to the next plus, so "a+b:1:2" is a single item; an item without
        // a colon ends the walk.
        for (std::string_view cursor = test.str; skv_par_str_get_next(cursor, name, value);)
            items += name + "=" + value + " ";
        EXPECT_EQ(items, test.items) << test.str;
        // The call that finds nothing more empties both strings, so the last item cannot be taken
        // for a new one.
        EXPECT_TRUE(name.empty() && value.empty());
    }
    std::string longer(5000, 'x');
    EXPECT_EQ(skv_par_str_get_par("a:1+job:" + longer, "JOB"), longer);
    EXPECT_EQ(skv_par_str_get_par("a:1", "b"), std::nullopt);
    // Only names that the first string already has are replaced; x is not appended.
    EXPECT_EQ(skv_par_str_change_settings("dpi:300+colormode:gray", "colormode:lineart+x:1"),
              "dpi:300+colormode:lineart");
    EXPECT_EQ(skv_par_str_change_settings("dpi:300+job:" + longer, "dpi:1"), "dpi:1+job:" + longer);
    EXPECT_EQ(skv_par_str_change_settings("dpi:300+", nullptr), "dpi:300+");
}

TEST(ParStr, FromAndIntoASet) {
    auto set = make_set({"dpi: 300 [range] 50 600", "gamma: 1 [range] 0 9", "lamp: 1 [range] 5 5",
                         "c: a [enum] a b", "s: x [string]"});
    set->list[1]->flags = 4;
    // gamma is left out because its flags were overwritten with 4, and lamp because equal limits
    // leave it without modes.
    EXPECT_EQ(skv_par_gen_str(set.get()), "dpi:300+c:a+s:x");
    EXPECT_EQ(skv_par_gen_str_ext(set.get(), 4), "gamma:1");

    for (auto &entry : set->list)
        entry->dirty = 0;
    // None of the items can be applied, since 9999 is too high, B has the wrong case, "none" is
    // unknown and x is no number, yet the result is 0.
    EXPECT_EQ(skv_par_merge_par_str(set.get(), "dpi:9999+c:B+none:1+dpi:x"), 0);
    EXPECT_EQ(skv_par_gen_str(set.get()), "dpi:300+c:a+s:x");

    // Locks: the value is the only one left, and a second lock moves it.
    skv_par_merge_par_str_fixed(set.get(), "c:b+dpi:100+s:y", 2);
    // The order is that of the set and not that of the merged string, which named c first.
    EXPECT_EQ(skv_par_gen_str_fixed(set.get(), 2), "dpi:100+c:b+s:y");
    EXPECT_EQ(shown(*set), "gamma c(b)");
    skv_par_merge_par_str(set.get(), "c:a");
    EXPECT_EQ(skv_par_get_par(set.get(), "c"), "b");
    skv_par_merge_par_str_fixed(set.get(), "c:a", 1);
    EXPECT_EQ(skv_par_get_par(set.get(), "c"), "a");
    // Locks add up: 2 from the first call and 1 from the second make 3.
    EXPECT_EQ(set->list[3]->fixed, 3U);
}

TEST(ParStr, AResolutionComesBackWithItsMode) {
    for (const unsigned mode : {0, 2, 8}) {
        auto set = make_set({"dpi: 300 [range] 200 900", "dpi_mode: fixed [enum] fixed flexible"});
        skv_par_entry_parse(*set->list[0], "dpi: 300 [enum] 200 300 400 600", 1);
        // 450 is within the range but not in the list, so it needs the range type, and it stands
        // before the dpi_mode that goes with it. The strings run on the same set, so each must
        // also get past the locks left by the one before.
        for (const char *stored :
             {"dpi:450+dpi_mode:flexible", "dpi:600+dpi_mode:fixed", "dpi:400+dpi_mode:flexible"}) {
            skv_par_merge_par_str_fixed(set.get(), stored, mode);
            skv_par_do_update(set.get(), 1);
            EXPECT_EQ(skv_par_gen_str(set.get()), stored) << mode;
        }
    }
}

TEST(ParStr, WritesXmp) {
    skv_info_t info;
    info.r_modell = "A&B";
    std::string long_value(300, 'v');
    std::string text = printed([&](std::FILE *fp) {
        skv_par_str_write_xmp_name_space(fp, "2sided:on+job:<a>+long:" + long_value, &info);
    });
    // Adjacent strings, one a line, as an info file has them.
    EXPECT_NE(text.find("\n                             \"<skv:model>A&amp;B</skv:model>\\n\"\n"), text.npos);
    // Reading the output as string literals undoes the escapes and joins the pieces, so the
    // comparison does not depend on where lines were broken.
    auto lex = tvk_lex_new(nullptr, LEX_ESCAPES | LEX_SKIP_LF);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(text));
    // An XML name cannot start with a digit, hence _2sided.
    EXPECT_EQ(lex_get_concat_str(*lex), std::string("<rdf:Description rdf:about=\"\" xmlns:skv=\"")
                                            + SKV_XMP_NAMESPACE
                                            + "\">\n<skv:model>A&amp;B</skv:model>\n"
                                              "<skv:_2sided>on</skv:_2sided>\n<skv:job>&lt;a&gt;</skv:job>\n"
                                              "<skv:long>"
                                            + long_value + "</skv:long>\n</rdf:Description>\n");
}

namespace {

// Shared by the functions below, so a test clears it before it counts calls.
std::string called;

int note(skv_par_t *, void *data) {
    called += static_cast<const char *>(data);
    return 0;
}
// Empties the list of functions while the update is still going through it.
int remove_all(skv_par_t *set, void *) {
    called += "x";
    set->update_list.clear();
    return 0;
}
// Releases the test's own pointer to the set in the middle of an update of that same set.
int drop_set(skv_par_t *, void *data) {
    static_cast<std::shared_ptr<skv_par_t> *>(data)->reset();
    return 0;
}

} // namespace

TEST(ParUpdate, CallsWhoStillWantsIt) {
    auto set = make_set({"dpi: 300 [range] 50 600"});
    char a[] = "a", b[] = "b", c[] = "c";
    skv_par_set_after_update_func(set.get(), note, c);
    skv_par_set_update_func(set.get(), note, a);
    skv_par_set_update_func(set.get(), note, b);
    // A function and its data together make one registration; repeating the pair does not add a
    // second call, so "a" appears once.
    skv_par_set_update_func(set.get(), note, a);
    called.clear();
    set->list[0]->dirty = 2;
    skv_par_set_update_lock(set.get(), 1);
    skv_par_do_update(set.get(), 1);
    EXPECT_EQ(called, "");
    // The lock postpones the update and does not swallow it: the mark stays, and the next update
    // after unlocking handles it.
    EXPECT_EQ(set->list[0]->dirty, 2);
    skv_par_set_update_lock(set.get(), 0);
    skv_par_do_update(set.get(), 1);
    EXPECT_EQ(called, "abc");
    EXPECT_EQ(set->list[0]->dirty, 0);

    // A window that closes takes its controls with it, and the last one the set.
    called.clear();
    skv_par_clr_update_func(set.get(), note, a);
    skv_par_clr_update_func(set.get(), note, b);
    skv_par_set_update_func(set.get(), remove_all, nullptr);
    skv_par_set_update_func(set.get(), note, a);
    skv_par_do_update(set.get(), 1);
    // The "a" registered behind remove_all is gone before its turn, while the function for after
    // the update is kept apart and still runs.
    EXPECT_EQ(called, "xc");
    skv_par_set_update_func(set.get(), drop_set, &set);
    skv_par_do_update(set.get(), 1);
    EXPECT_EQ(set, nullptr);
}

TEST(ParUpdate, BuiltInRules) {
    struct {
        const char *settings, *shown, *values;
    } const cases[] = {
        {"colormode:truecolor+fileformat:tiff+tiff_compr:g4",
         "colormode fileformat(jpeg pnm tiff pdf) tiff_compr(none jpeg) jpeg_quality preview_jpeg_quality aexp",
         "colormode:truecolor+fileformat:tiff+tiff_compr:jpeg"},
        {"colormode:lineart+fileformat:tiff+tiff_compr:jpeg",
         "colormode fileformat(jpeg pnm tiff pdf) tiff_compr(none g4) invert despeckle",
         "colormode:lineart+fileformat:tiff+tiff_compr:g4"},
        {"colormode:indexed8+fileformat:jpeg", "colormode fileformat(tiff pdf) tiff_compr(none) aexp",
         "colormode:indexed8+fileformat:tiff+tiff_compr:none"},
        {"colormode:photo+fileformat:pdf+pdf_compr:jpeg",
         "colormode fileformat(jpeg pnm tiff pdf) pdf_compr(none g4) xmp invert",
         "colormode:photo+fileformat:pdf+pdf_compr:none"},
        {"colormode:grayscale+fileformat:pdf+pdf_compr:g4",
         "colormode fileformat(jpeg pnm tiff pdf) pdf_compr(none jpeg) jpeg_quality preview_jpeg_quality aexp xmp",
         "colormode:grayscale+fileformat:pdf+pdf_compr:jpeg"},
        {"colormode:grayscale+fileformat:jpeg",
         "colormode fileformat(jpeg pnm tiff pdf) jpeg_quality preview_jpeg_quality aexp",
         "colormode:grayscale+fileformat:jpeg"},
    };
    // Colours decide the compression: truecolor and grayscale offer jpeg, lineart and photo offer
    // g4, and indexed8 offers neither. A value that drops out is replaced, so truecolor with g4
    // ends at jpeg. The compression of a file format that is not selected is hidden.
    for (const auto &test : cases) {
        auto set = make_set({"colormode: truecolor [string]", "fileformat: tiff [enum] jpeg pnm tiff pdf",
                             "tiff_compr: none [enum] none g4 jpeg", "pdf_compr: none [enum] none g4 jpeg",
                             "jpeg_quality: 75 [range] 0 100", "preview_jpeg_quality: 75 [range] 0 100",
                             "aexp: 1 [range] 0 9", "xmp: 1 [range] 0 9", "invert: 1 [range] 0 9",
                             "despeckle: 1 [range] 0 9"});
        std::string name, value;
        // Values go straight into the entries, so an impossible combination is in place before the
        // rules run once over all of it.
        for (std::string_view cursor = test.settings; skv_par_str_get_next(cursor, name, value);)
            skv_par_entry_set_par(skv_par_get_entry(set.get(), name), value);
        EXPECT_EQ(skv_par_check(set.get(), 0), 0);
        EXPECT_EQ(shown(*set), test.shown) << test.settings;
        std::string values = skv_par_gen_str(set.get());
        for (std::string_view cursor = test.values; skv_par_str_get_next(cursor, name, value);)
            EXPECT_EQ(skv_par_str_get_par(values, name), value) << test.settings;
    }

    auto set = make_set({"docmode: 5 [enum] 0 1 5", "docsize: user [enum] user auto maxl a4",
                         "user_x: 1 [range] 0 9", "tr_fillmode: 1 [range] 0 9", "docheight: 1 [range] 0 9"});
    set->check_par = 1;
    skv_par_do_update(set.get(), 0);
    EXPECT_EQ(shown(*set), "docmode(0 1 5) docsize(auto maxl) user_x");
    skv_par_do_update(set.get(), 1); // nothing changed since, so nothing follows
    EXPECT_EQ(shown(*set), "docmode(0 1 5) docsize(auto maxl) user_x");
    // Makes the rules run again although no value has changed since the last update.
    skv_par_do_update_with_dirty_flags(set.get(), 1, 2);
    EXPECT_EQ(shown(*set), "docmode(0 1 5) docsize(auto maxl) tr_fillmode");
    skv_par_set_par(set.get(), "docmode", "1");
    skv_par_do_update(set.get(), 1);
    EXPECT_EQ(shown(*set), "docmode(0 1 5) tr_fillmode");
}

TEST(ParCopy, IsASetOfItsOwn) {
    auto set = make_set({"dpi: 300 [range] 50 600", "c: a [enum] a b"});
    set->par_check = std::make_shared<skv_par_check_t>();
    set->home = "/home";
    skv_par_set_set_list(set.get(), "c", "dpi");
    skv_par_set_par(set.get(), "c", "b");
    skv_par_merge_par_str_fixed(set.get(), "dpi:100", 1);
    auto copy = skv_par_dup(set.get());
    // Written into the original after copying, to show that the copy has entries of its own.
    set->list[0]->par = "1";
    EXPECT_EQ(copy->list.size(), 2U);
    EXPECT_EQ(copy->home, "/home");
    // The check object is the exception: both sets point to the same one.
    EXPECT_EQ(copy->par_check, set->par_check);
    EXPECT_EQ(copy->list[0]->skv_par, copy.get());
    EXPECT_EQ(copy->list[0]->fixed, 0U);
    // The lock was not copied, so dpi can move, but the stored values were: going back to a
    // restores the dpi:300 that belonged to it.
    skv_par_set_par(copy.get(), "c", "a");
    EXPECT_EQ(skv_par_gen_str(copy.get()), "dpi:300+c:a");

    auto other = make_set({"c: x [enum] b x", "new: 1 [range] 0 5"}, 2);
    skv_par_merge(set.get(), other.get());
    EXPECT_EQ(set->list.size(), 3U);
    // Entries of the same name are joined: modes 1 and 2 make 3, the unknown value x is appended
    // to the list, and b, known to both sets, has modes 3 as well.
    EXPECT_EQ(set->list[1]->modes, 3U);
    EXPECT_EQ(shown(*set), "c(a b x) new");
    EXPECT_EQ(set->list[1]->e.list[1].modes, 3U);
}
