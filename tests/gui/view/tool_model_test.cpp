/*
 * Checks the area model without a window: text goes in as areas or a save string, and pages,
 * parameter lines or another model come out. Areas are first clamped to a 2000 by 1000 page, then
 * cut into pages whose order is compared as text. The last two tests follow sizes and names
 * through saving, scaling and two levels of quoting.
 */
#include "base/core/format.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg.h"
#include "img-list/tool_model.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

namespace {

std::string pages_of(std::vector<tool_area_t> areas, int direction = 0) {
    tool_model_t model{2000, 1000};
    for (const tool_area_t &area : areas)
        model.areas.push_back(tool_model_clamp(model, area));
    std::string text;
    for (const tool_area_t &page : tool_model_pages(model, direction))
        text += ktl::format("[%d %d %d %d]", page.x, page.y, page.w, page.h);
    return text;
}

} // namespace

TEST(ToolModel, AreasBecomePagesInReadingOrder) {
    EXPECT_EQ(pages_of({}), "");
    EXPECT_EQ(pages_of({{TOOL_VSPLIT, 900}}), "[0 0 900 1000][900 0 1100 1000]");
    EXPECT_EQ(pages_of({{TOOL_VSPLIT, 900}}, 1), "[900 0 1100 1000][0 0 900 1000]");
    EXPECT_EQ(pages_of({{TOOL_VSPLIT, 0}}), "[0 0 2000 1000]");
    // The left page ends at 1100 and the right one starts at 1100 - 200 = 900, so both contain the
    // strip between.
    EXPECT_EQ(pages_of({{TOOL_EXT_VSPLIT, 1100, 0, -200}}), "[0 0 1100 1000][900 0 1100 1000]");
    EXPECT_EQ(pages_of({{TOOL_HSPLIT, 0, 400}, {TOOL_VSPLIT, 1000}}),
              "[0 0 1000 400][1000 0 1000 400][0 400 1000 600][1000 400 1000 600]");
    // The right one lies a little higher, but in the same row.
    EXPECT_EQ(pages_of({{TOOL_RECT, 0, 600, 50, 50},
                        {TOOL_RECT, 900, 10, 5000, 300},
                        {TOOL_RECT, 500, 330, -400, -300}}),
              "[100 30 400 300][900 10 1100 300][0 600 50 50]");
    EXPECT_EQ(pages_of({{TOOL_ENTIRE_IMAGE}, {TOOL_FORMAT, 1, 1, 5, 5}}), "[0 0 2000 1000]");
}

TEST(ToolModel, TheSaveStringSurvivesEditors) {
    tool_model_t model{2000, 1000, {{TOOL_RECT, 1, 2, 3, 4, "a \"b\" \\ = c"}, {TOOL_VSPLIT, 7, 0, 0, 1000}}};
    std::string text = tool_model_save_str(model);
    EXPECT_EQ(tool_model_parse(text).areas, model.areas);
    // An unknown kind, an x beyond the page, a missing number and plain rubbish each cost only
    // their own line.
    EXPECT_EQ(
        tool_model_parse(text + "kind=3 x=0 y=0 w=1 h=1\nkind=128 x=2147483647 y=0 w=9 h=9\nkind=128 x=\n???")
            .areas,
        model.areas);
    EXPECT_TRUE(tool_model_parse("width=0 height=5\nkind=128 x=1 y=1 w=1 h=1").areas.empty());
    // Each direction has its own factor: x 7 * 4000 / 2000 = 14, height 1000 * 500 / 1000 = 500.
    EXPECT_EQ(tool_model_scale(model, 4000, 500).areas[1], (tool_area_t{TOOL_VSPLIT, 14, 0, 0, 500}));
}

TEST(ToolModel, ANameReachesTheInfoFileAsItWasTyped) {
    tool_model_t model{2000, 1000};
    // On the back, x counts from the other edge: 2000 - 100 - 500 = 1400.
    EXPECT_EQ(
        tool_model_par_line(model, {TOOL_RECT, 100, 0, 500, 9, "A"}, true, 1, ""),
        R"(parameter; back; settings "image_x:1400+image_y:0+image_w:500+image_h:9";info_file "string masking_name \"A\""; )");

    const std::string typed = R"(5 1/4" disk; C:\new)";
    std::string item = tool_model_info_item("user_name", typed), line;
    // Starts behind the first word, so that the lexer takes off the outer quoting and the config
    // reader the inner one.
    std::string_view cursor = std::string_view(item).substr(item.find(' '));
    tvk_min_lex_get_str(cursor, line);
    ktl::test::temp_dir dir;
    ktl::test::write_file(dir / "info", "version=2\n" + line + "\n");
    EXPECT_EQ(ktl_cfg_id_get_str(&ktl_cfg_open_read(dir / "info")->item, "user_name", ""), typed);
}
