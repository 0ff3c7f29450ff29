// The areas that an operator draws on a page, and the pages that result from them.
#pragma once

#include "base/core/cstr.h"

#include <string>
#include <vector>

// Kinds of areas, and of what the pointer does.
enum : unsigned {
    TOOL_FORMAT = 2, // the scanner's user format; it makes no page
    TOOL_VSPLIT = 4,
    TOOL_HSPLIT = 8,
    TOOL_ASPLIT = 16,     // the whole image, for the scanner to split
    TOOL_EXT_VSPLIT = 32, // two lines, so that the pages overlap or leave a gap
    TOOL_EXT_HSPLIT = 64,
    TOOL_RECT = 128,
    TOOL_MOVE_IMAGE = 256,
    TOOL_REMOVE = 512,
    TOOL_CHANGE = 1024,
    TOOL_NORMAL = 4096, // changes a shape, elsewhere draws the enabled kind, else moves the image
    TOOL_ENTIRE_IMAGE = 8192,

    TOOL_BOXES = TOOL_FORMAT | TOOL_RECT,
    TOOL_VERTICAL_LINES = TOOL_VSPLIT | TOOL_EXT_VSPLIT,
    TOOL_HORIZONTAL_LINES = TOOL_HSPLIT | TOOL_EXT_HSPLIT,
    TOOL_DRAWN = TOOL_BOXES | TOOL_VERTICAL_LINES | TOOL_HORIZONTAL_LINES,
    TOOL_WHOLE = TOOL_ASPLIT | TOOL_ENTIRE_IMAGE
};

// In pixels of the full image. At a vertical split one page ends at x and the next begins at x + w, where w
// may be negative; likewise y and h at a horizontal one.
struct tool_area_t {
    unsigned kind = TOOL_RECT;
    int x = 0, y = 0, w = 0, h = 0;
    std::string name; // becomes the masking name of its pages

    bool operator==(const tool_area_t &) const = default;
};

struct tool_model_t {
    int width = 0, height = 0; // of the image that the areas refer to
    std::vector<tool_area_t> areas;
};

// The area as far as the image has room for it.
tool_area_t tool_model_clamp(const tool_model_t &model, tool_area_t area);
// The same areas on an image of another size.
tool_model_t tool_model_scale(tool_model_t model, int width, int height);

// The save string: the image's size, then a line for each area. Empty without areas.
std::string tool_model_save_str(const tool_model_t &model);
// Users can edit it: lines that make no sense are left out, areas are kept inside the image.
tool_model_t tool_model_parse(cstr save_str);

// A rectangle for each resulting page, in reading order; with direction 1 the other way round.
std::vector<tool_area_t> tool_model_pages(const tool_model_t &model, int direction = 0);

// The line that asks the scan engine for one of these pages. `mirror` is for the back of the sheet on which
// it was drawn; `extra` holds further items.
std::string tool_model_par_line(const tool_model_t &model, const tool_area_t &page, bool mirror, int side,
                                cstr extra);
// The item of such a line that puts a text, whatever it holds, into the page's info file.
std::string tool_model_info_item(cstr key, cstr text);
