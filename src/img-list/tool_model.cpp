/*
 * Turns the areas drawn on an image into page rectangles, and into text and back. Parsing reads
 * the image's size first, because each area is then clamped against it. The page list is worked
 * out anew from the areas at each call, and a page from it goes into a parameter line. Nothing is
 * kept between calls.
 */
#include "img-list/tool_model.h"

#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/text/lex_text.h"
#include "base/text/min_lex.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// Bounds each number read from a save string, so that sums such as x + w, here at most 2,000,000,
// stay well inside an int.
constexpr int largest_side = 1'000'000;
constexpr std::size_t most_areas = 100; // splits multiply

// The number behind the next "key=", when it could be a place on a page.
std::optional<int> read_field(std::string_view &cursor, std::string_view key) {
    std::string word;
    if (tvk_min_lex_get_str(cursor, word) != MIN_LEX_READ || !word.starts_with(key))
        return std::nullopt;
    auto number = ktl::parse_int<int>(word.substr(key.size()));
    return number && *number >= -largest_side && *number <= largest_side ? number : std::nullopt;
}

std::optional<tool_area_t> read_area(std::string_view line) {
    tool_area_t area;
    auto kind = read_field(line, "kind=");
    // Exactly one bit, and one that stands for an area: 128 passes, while 132 has two bits and 256
    // only moves the image, so those lines are dropped.
    if (!kind || !std::has_single_bit(unsigned(*kind)) || !(*kind & (TOOL_DRAWN | TOOL_WHOLE)))
        return std::nullopt;
    area.kind = unsigned(*kind);
    for (auto [key, value] : {std::pair{"x=", &area.x}, {"y=", &area.y}, {"w=", &area.w}, {"h=", &area.h}}) {
        auto number = read_field(line, key);
        if (!number)
            return std::nullopt;
        *value = *number;
    }
    // The name is optional; an area without one keeps an empty name.
    if (tvk_min_lex_find_char(line, '=') == MIN_LEX_FOUND)
        tvk_min_lex_get_str(line, area.name);
    return area;
}

// In quotes for a reader that takes the character behind a backslash as it is. A line stays one line.
std::string quoted(cstr text) {
    std::string out = "\"";
    for (char c : text.view()) {
        if (c == '"' || c == '\\')
            out += '\\';
        out += c == '\n' || c == '\r' ? ' ' : c;
    }
    return out + '"';
}

struct stretch {
    int start, size;
};

// What the splits of one direction leave of the image's side.
std::vector<stretch> between_splits(const tool_model_t &model, bool vertical) {
    // On a width of 1000, splits at 300 with w = 0 and at 600 with w = -50 give 0 to 300, 300 to
    // 600 and 550 to 1000: the last two overlap by 50.
    std::vector<stretch> cuts, parts;
    for (const tool_area_t &area : model.areas)
        if (area.kind & (vertical ? TOOL_VERTICAL_LINES : TOOL_HORIZONTAL_LINES))
            cuts.push_back(vertical ? stretch{area.x, area.w} : stretch{area.y, area.h});
    std::ranges::sort(cuts, {}, &stretch::start);
    // The far edge serves as the last cut, so the loop also closes the final part. Without splits
    // the whole side is the one part.
    cuts.push_back({vertical ? model.width : model.height, 0});
    int start = 0;
    for (const stretch &cut : cuts) {
        // Nothing lies between two splits at the same place, or before one at 0; no empty part is
        // made of it.
        if (cut.start > start)
            parts.push_back({start, cut.start - start});
        start = cut.start + cut.size;
    }
    return parts;
}

// Pages belong to one row when they begin above the middle of its first one.
void sort_for_reading(std::vector<tool_area_t> &pages) {
    std::ranges::stable_sort(pages, {}, &tool_area_t::y);
    for (auto row = pages.begin(); row != pages.end();) {
        // The row's first page alone sets the limit: with y = 100 and h = 200, a page at 180 joins
        // the row and one at 220 begins the next.
        int middle = row->y + row->h / 2;
        auto end =
            std::find_if(row + 1, pages.end(), [&](const tool_area_t &page) { return page.y > middle; });
        std::ranges::stable_sort(row, end, {}, &tool_area_t::x);
        row = end;
    }
}

} // namespace

tool_area_t tool_model_clamp(const tool_model_t &model, tool_area_t area) {
    auto fit = [&](int &start, int &size, int side, unsigned lines) {
        // Taken before start is clamped, so that a box loses just what hangs over: x = -50 and w =
        // 200 become 0 and 150.
        int end = std::clamp(start + size, 0, side);
        start = std::clamp(start, 0, side);
        if (area.kind & TOOL_BOXES) {
            // A box may have been drawn backwards: x = 300 and w = -100 become 200 and 100.
            if (end < start)
                std::swap(start, end);
        } else if (!(area.kind & lines)) {
            // Along an axis that its kind does not cut, the area takes the full side.
            start = 0;
            end = side;
        } else if (area.kind & (TOOL_VSPLIT | TOOL_HSPLIT)) {
            // A plain split is a single line without width; the two-line kinds keep their size,
            // even a negative one.
            end = start;
        }
        size = end - start;
    };
    fit(area.x, area.w, model.width, TOOL_VERTICAL_LINES);
    fit(area.y, area.h, model.height, TOOL_HORIZONTAL_LINES);
    return area;
}

tool_model_t tool_model_scale(tool_model_t model, int width, int height) {
    // Rounds both edges instead of the size, so that neighbours still meet: at half size, 0 to 3
    // and 3 to 6 become 0 to 2 and 2 to 3.
    auto scale = [](int &start, int &size, int from, int to) {
        double factor = double(to) / std::max(from, 1);
        int end = int(std::lround((start + size) * factor));
        start = int(std::lround(start * factor));
        size = end - start;
    };
    for (tool_area_t &area : model.areas) {
        scale(area.x, area.w, model.width, width);
        scale(area.y, area.h, model.height, height);
    }
    model.width = width;
    model.height = height;
    return model;
}

std::string tool_model_save_str(const tool_model_t &model) {
    if (model.areas.empty())
        return "";
    std::string text = ktl::format("width=%d height=%d\n", model.width, model.height);
    for (const tool_area_t &area : model.areas)
        text += ktl::format("kind=%u x=%d y=%d w=%d h=%d name=%s\n", area.kind, area.x, area.y, area.w,
                            area.h, quoted(area.name).c_str());
    return text;
}

tool_model_t tool_model_parse(cstr save_str) {
    std::string_view head = save_str.view().substr(0, save_str.view().find('\n'));
    tool_model_t model;
    model.width = read_field(head, "width=").value_or(0);
    model.height = read_field(head, "height=").value_or(0);
    if (model.width <= 0 || model.height <= 0)
        return {};
    // The line with the size passes through here too and drops out, as it does not begin with
    // "kind=".
    for (const std::string &line : min_lex_split_str_by_sep(save_str, '\n'))
        if (auto area = read_area(line); area && model.areas.size() < most_areas)
            model.areas.push_back(tool_model_clamp(model, *area));
    return model;
}

std::vector<tool_area_t> tool_model_pages(const tool_model_t &model, int direction) {
    std::vector<tool_area_t> pages;
    auto split = std::ranges::find_if(model.areas, [](const tool_area_t &area) {
        return area.kind & (TOOL_VERTICAL_LINES | TOOL_HORIZONTAL_LINES);
    });
    // Needed because between_splits returns the full side when there are no cuts: a lone rectangle
    // would otherwise bring a page of the whole image with it. One split each way makes four
    // pages, all named after the first split in the list.
    if (split != model.areas.end())
        for (stretch row : between_splits(model, false))
            for (stretch column : between_splits(model, true))
                pages.push_back({TOOL_RECT, column.start, row.start, column.size, row.size, split->name});
    for (const tool_area_t &area : model.areas)
        if (area.kind & (TOOL_RECT | TOOL_WHOLE) && area.w > 0 && area.h > 0)
            pages.push_back(area);
    sort_for_reading(pages);
    if (direction == 1)
        std::ranges::reverse(pages);
    return pages;
}

std::string tool_model_par_line(const tool_model_t &model, const tool_area_t &page, bool mirror, int side,
                                cstr extra) {
    // Mirroring moves only x: on a width of 1000, a page at 100 that is 300 wide lands at 1000 -
    // 400 = 600.
    return ktl::format("parameter; %s; settings \"image_x:%d+image_y:%d+image_w:%d+image_h:%d%s\";%s;%s ",
                       side == 1 ? "back" : "front", mirror ? model.width - (page.x + page.w) : page.x,
                       page.y, page.w, page.h, page.kind == TOOL_ASPLIT ? "+splitting:multi" : "",
                       tool_model_info_item("masking_name", page.name).c_str(), extra.c_str());
}

std::string tool_model_info_item(cstr key, cstr text) {
    // Escaped twice: the text for the inner quotes, then the whole string for the outer ones,
    // which also puts a backslash before the inner quotes.
    return "info_file " + quoted("string " + key.str() + " \"" + lex_esc_str(text) + "\"");
}
