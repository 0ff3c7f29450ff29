/*
 * Keeps the areas that the tools put on a page and turns pointer input into changes of them. A
 * press picks or creates an area, drag() moves its lines, and release() settles the result. Edits
 * from signals run through edit(), and both ways end in keep(), which records an undo step when
 * the areas differ. Every change is reported by changed() to the status text, the script signals
 * and the owner. An area is known by its index in the model, so code that reorders or replaces
 * areas has to reset or renew `selected_`.
 */
#include "gui/view/tools.h"

#include "base/core/format.h"
#include "gui/toolkit/icon.h"
#include "gui/view/user_format.h"

#include <bit>
#include <cmath>

namespace {

// When the list is full, keep() drops the oldest step for each new one.
constexpr std::size_t most_undo_steps = 100;

// Both ends count: with a reach of 3 a line at 10 is hit from 7 to 13.
bool is_near(int place, int line, int reach) {
    return std::abs(place - line) <= reach;
}

// On the middle of a screen pixel, where a thin line is sharp.
double snap(int place, double zoom) {
    // Place 3 at zoom 1.25 is 3.75, which becomes 3.5.
    return std::floor(place * zoom) + 0.5;
}

// GdkColor has 16 bits to a channel, cairo wants 0 to 1.
void set_color(cairo_t *cairo, const GdkColor &color, double alpha) {
    cairo_set_source_rgba(cairo, color.red / 65535.0, color.green / 65535.0, color.blue / 65535.0, alpha);
}

// A light edge keeps the line visible on any page.
void stroke(cairo_t *cairo, const GtkStyle &style, double width) {
    // The first stroke keeps the path for the second, which uses it up. Two more pixels of width
    // leave one light pixel on either side.
    set_color(cairo, style.base[GTK_STATE_NORMAL], 0.8);
    cairo_set_line_width(cairo, width + 2);
    cairo_stroke_preserve(cairo);
    set_color(cairo, style.bg[GTK_STATE_SELECTED], 1);
    cairo_set_line_width(cairo, width);
    cairo_stroke(cairo);
}

} // namespace

// Points into the model's vector, so it must not be held across a change of the areas.
const tool_area_t *tool_root_t::selected() const {
    return selected_ ? &model_.areas[*selected_] : nullptr;
}

void tool_root_t::set_page(int width, int height, double dpi) {
    dpi_ = dpi;
    // The resolution is taken over even when the size is the same.
    if (width == page_width_ && height == page_height_)
        return;
    // A drag holds places of the old size, so it has to end before the areas are scaled.
    release();
    page_width_ = width;
    page_height_ = height;
    // Scales from `drawn_`, not from the present model. Without a page the areas keep their last
    // size and wait for the next one.
    if (width > 0)
        model_ = tool_model_scale(drawn_, width, height);
    changed();
}

// Replaces the areas without finishing a drag, whose start belongs to the old ones. The index is
// reset too, as it may lie beyond the new list.
void tool_root_t::load(cstr save_str, bool can_undo) {
    drag_.reset();
    selected_.reset();
    tool_model_t before = model_, loaded = tool_model_parse(save_str);
    model_ = page_width_ > 0 ? tool_model_scale(loaded, page_width_, page_height_) : loaded;
    // Passing the model itself makes keep() find no difference, so it records no step and just
    // reports.
    keep(can_undo ? before : model_);
    // Has to follow keep(), which may set `drawn_` to the scaled model; the loaded size is the one
    // to scale from.
    drawn_ = std::move(loaded);
}

void tool_root_t::set_active(unsigned kind, bool on) {
    // Such a kind is an area that is there or not. Other kinds only choose what the pointer does.
    if (kind & TOOL_WHOLE) {
        edit([&] {
            // Erasing shifts the indices, so the selection cannot stay.
            selected_.reset();
            std::erase_if(model_.areas, [&](const tool_area_t &area) { return area.kind == kind; });
            if (!on)
                return;
            if (model_.width == 0) // before the first page; it grows with that
                model_.width = model_.height = 1;
            model_.areas.push_back(tool_model_clamp(model_, {kind}));
        });
    } else if (on || active == kind) {
        active = on ? kind : TOOL_NORMAL;
        changed();
    }
}

void tool_root_t::change_selected(const tool_area_t &area) {
    if (selected_)
        edit([&] { model_.areas[*selected_] = tool_model_clamp(model_, area); });
}

void tool_root_t::duplicate(bool horizontally) {
    if (!selected() || selected()->kind != TOOL_RECT)
        return;
    // On a page 1000 wide, a rectangle at 300 with width 400 is copied to min(700, 600) = 600. One
    // that already ends at the edge gives an equal copy, which is not added.
    tool_area_t copy = *selected();
    if (horizontally)
        copy.x = std::min(copy.x + copy.w, model_.width - copy.w);
    else
        copy.y = std::min(copy.y + copy.h, model_.height - copy.h);
    if (copy != *selected())
        edit([&] {
            selected_ = model_.areas.size();
            model_.areas.push_back(copy);
        });
}

void tool_root_t::remove_selected() {
    // The exchange clears the selection while handing over its index, so keep() reports no
    // selection after the erase.
    if (selected_)
        edit([&] { model_.areas.erase(model_.areas.begin() + *std::exchange(selected_, std::nullopt)); });
}

void tool_root_t::undo() {
    if (undo_list.empty())
        return;
    std::string last = std::move(undo_list.back());
    undo_list.pop_back();
    // Undoing is itself no step, otherwise the next undo would bring the change back.
    load(last, false);
}

// Goes from the last area to the first, as paint() draws the later ones on top.
std::optional<tool_root_t::hit_t> tool_root_t::hit(tool_point_t at, int reach) const {
    std::optional<hit_t> inside; // any line goes before the inside of a box
    for (std::size_t i = model_.areas.size(); i-- > 0;) {
        const tool_area_t &area = model_.areas[i];
        auto line = [&](int place, int start, int size, unsigned first, unsigned second) -> unsigned {
            // Of two lines within reach the nearer wins: with start 100 and size 10, place 107 is
            // 3 from the second and 7 from the first. A tie goes to the first.
            bool second_is_nearer = std::abs(place - start - size) < std::abs(place - start);
            return is_near(place, second_is_nearer ? start + size : start, reach)
                       ? (second_is_nearer ? second : first)
                       : 0;
        };
        unsigned vertical = line(at.x, area.x, area.w, left, right),
                 horizontal = line(at.y, area.y, area.h, top, bottom);
        // The height of the pointer is not looked at here. A split moves with both lines at once,
        // so it keeps its width.
        if (area.kind & TOOL_VERTICAL_LINES && vertical)
            return hit_t{i, area.kind == TOOL_VSPLIT ? left | right : vertical};
        if (area.kind & TOOL_HORIZONTAL_LINES && horizontal)
            return hit_t{i, area.kind == TOOL_HSPLIT ? top | bottom : horizontal};
        // Widened by the reach, so that an edge can be caught from outside too. Near two edges
        // both bits are set, which makes a corner.
        bool covers = at.x >= area.x - reach && at.x <= area.x + area.w + reach && at.y >= area.y - reach
                      && at.y <= area.y + area.h + reach;
        if (area.kind & TOOL_BOXES && covers) {
            if (vertical || horizontal)
                return hit_t{i, vertical | horizontal};
            if (!inside)
                inside = hit_t{i, whole};
        }
    }
    return inside;
}

unsigned tool_root_t::drawing_kind() const {
    // Of several enabled kinds the one with the highest bit is drawn: 0b0110 gives 0b0100. Zero
    // means that there is nothing to draw.
    return std::bit_floor((active == TOOL_NORMAL ? enabled : active) & TOOL_DRAWN);
}

bool tool_root_t::press(tool_point_t at, int reach) {
    release(); // another button may be held
    if (active == TOOL_MOVE_IMAGE || page_width_ == 0)
        return false;
    std::optional<hit_t> found = hit(at, reach);
    // Set before removing, since remove_selected() works on the selection. A press on empty ground
    // clears it.
    selected_ = found ? std::optional(found->area) : std::nullopt;
    const unsigned kind = drawing_kind();
    if (found && active == TOOL_REMOVE) {
        remove_selected();
        return true;
    }
    if (found) {
        drag_ = {found->lines, at, *selected(), 1, model_};
    } else if (kind) {
        tool_area_t area = tool_model_clamp(model_, {kind, at.x, at.y});
        // A new box grows from its right and bottom lines, an extended split from one line, and a
        // plain split moves as a whole.
        unsigned lines = kind & TOOL_BOXES         ? right | bottom
                         : kind == TOOL_EXT_VSPLIT ? unsigned(right)
                         : kind == TOOL_EXT_HSPLIT ? unsigned(bottom)
                         : kind == TOOL_VSPLIT     ? left | right
                                                   : top | bottom;
        // The model is copied before the old format box goes, so that undo brings it back. A box
        // measures from its clamped corner: if that moved from -5 to 0, a drag to 50 adds 50 to
        // the width, not 55.
        drag_ = {lines,
                 {kind & TOOL_BOXES ? area.x : at.x, kind & TOOL_BOXES ? area.y : at.y},
                 area,
                 reach,
                 model_};
        if (kind == TOOL_FORMAT) // there is only one
            std::erase_if(model_.areas, [](const tool_area_t &other) { return other.kind == TOOL_FORMAT; });
        selected_ = model_.areas.size();
        model_.areas.push_back(area);
    }
    changed();
    return is_dragging();
}

void tool_root_t::drag(tool_point_t to) {
    if (!drag_)
        return;
    auto follow = [&](int &start, int &size, int way, int side, unsigned first, unsigned second) {
        if (drag_->lines & first && drag_->lines & second) {
            // A whole area stops at the page's edge with its size unchanged: on a side of 1000,
            // size 300 at 600 moved by 200 stops at 700.
            start = std::clamp(start + way, 0, side - size);
        } else if (drag_->lines & first) {
            start += way;
            size -= way;
        } else if (drag_->lines & second) {
            size += way;
        }
    };
    // Counts from the area as it was at the press, so rounding or clamping on the way does not add
    // up.
    tool_area_t area = drag_->start;
    follow(area.x, area.w, to.x - drag_->from.x, model_.width, left, right);
    follow(area.y, area.h, to.y - drag_->from.y, model_.height, top, bottom);
    model_.areas[*selected_] = tool_model_clamp(model_, area);
    changed();
}

void tool_root_t::release() {
    if (!drag_)
        return;
    // Cleared first, because tool_selected() ignores reports during a drag. The area is copied, as
    // the model may be replaced below.
    drag_t ended = *std::exchange(drag_, std::nullopt);
    const tool_area_t area = *selected();
    // Going back to the old model leaves keep() nothing to record. The limit is `reach` for a new
    // box and 1 for an existing one.
    if (area.kind & TOOL_BOXES && std::min(area.w, area.h) < ended.least_size) {
        model_ = ended.before;
        selected_.reset();
    }
    keep(ended.before);
    // The copied pointer keeps the set alive for the whole call, even if `skv_par` is replaced
    // meanwhile.
    if (selected_ && area.kind == TOOL_FORMAT && skv_par)
        tool_write_user_format(*std::shared_ptr(skv_par), model_, area, dpi_);
}

void tool_root_t::select_at(tool_point_t at, int reach) {
    release();
    std::optional<hit_t> found = hit(at, reach);
    selected_ = found ? std::optional(found->area) : std::nullopt;
    changed();
}

int tool_root_t::cursor_at(tool_point_t at, int reach) const {
    if (active == TOOL_MOVE_IMAGE)
        return CURSOR_HAND;
    if (active == TOOL_REMOVE)
        return CURSOR_DELETE_TOOL;
    if (std::optional<hit_t> found = hit(at, reach)) {
        const unsigned lines = found->lines;
        // The whole is asked for first, as it would otherwise fall through to the last diagonal.
        // Left with top, or right with bottom, lies on the other one.
        return lines == whole                                       ? CURSOR_TOOL_MOVE
               : !(lines & (top | bottom))                          ? CURSOR_TRCKWE
               : !(lines & (left | right))                          ? CURSOR_TRCKNS
               : lines == (left | top) || lines == (right | bottom) ? CURSOR_TRCKNWSE
                                                                    : CURSOR_TRCKNESW;
    }
    constexpr std::pair<unsigned, int> cursors[] = {
        {TOOL_FORMAT, CURSOR_USER_FORMAT},    {TOOL_VSPLIT, CURSOR_VSPLIT},
        {TOOL_HSPLIT, CURSOR_HSPLIT},         {TOOL_EXT_VSPLIT, CURSOR_EXT_VSPLIT},
        {TOOL_EXT_HSPLIT, CURSOR_EXT_HSPLIT}, {TOOL_RECT, CURSOR_RECTANGLE}};
    for (auto [kind, cursor] : cursors)
        if (kind == drawing_kind())
            return cursor;
    return CURSOR_NONE;
}

void tool_root_t::paint(cairo_t *cairo, double zoom, const GtkStyle &style) const {
    for (const tool_area_t &area : model_.areas) {
        const bool is_selected = &area == selected();
        // Each edge is snapped by itself, so areas that share an edge share its screen line.
        double x0 = snap(area.x, zoom), x1 = snap(area.x + area.w, zoom);
        double y0 = snap(area.y, zoom), y1 = snap(area.y + area.h, zoom);
        cairo_rectangle(cairo, x0, y0, x1 - x0, y1 - y0);
        set_color(cairo, style.bg[GTK_STATE_SELECTED], is_selected ? 0.16 : 0.08);
        cairo_fill_preserve(cairo);
        stroke(cairo, style, is_selected ? 3 : 1);
        if (is_selected && area.kind & TOOL_BOXES) {
            for (double x : {x0, x1})
                for (double y : {y0, y1})
                    cairo_rectangle(cairo, x - 2, y - 2, 4, 4);
            // A line of 5 around a square of 4 fills it, giving a handle 9 pixels wide with a
            // light rim.
            stroke(cairo, style, 5);
        }
    }
}

void tool_root_t::edit(const std::function<void()> &change) {
    // An unfinished drag becomes its own step before the copy is taken.
    release();
    tool_model_t before = model_;
    change();
    keep(before);
}

void tool_root_t::keep(const tool_model_t &before) {
    // Only areas are compared; a new page size alone is no step.
    if (before.areas != model_.areas) {
        if (undo_list.size() == most_undo_steps)
            undo_list.erase(undo_list.begin());
        undo_list.push_back(tool_model_save_str(before));
        drawn_ = model_;
    }
    changed();
}

void tool_root_t::changed() {
    tool_selected(*this);
    if (const tool_area_t *area = selected(); status_func)
        status_func(area ? ktl::format("x %d   y %d   %d × %d px", area->x, area->y, area->w, area->h) : "");
    if (on_change)
        on_change();
}

void tool_selected(const tool_root_t &root) {
    // During a drag the signals wait for the report that release() causes.
    if (!root.drives_signals || root.is_dragging())
        return;
    const tool_area_t *area = root.selected();
    ktl_script_signal_set_sensitive("signal-tool-dup-rect-horizontal", area && area->kind == TOOL_RECT);
    ktl_script_signal_set_sensitive("signal-tool-dup-rect-vertical", area && area->kind == TOOL_RECT);
    ktl_script_signal_set_sensitive("signal-tool-remove-selected", area);
    ktl_script_signal_set_sensitive("signal-tool-undo", !root.undo_list.empty());
}

void tool_set_save_str(tool_root_t &root, cstr save_str, unsigned flags) {
    // Bits other than the lowest are ignored.
    root.load(save_str, flags & 1);
}

script_signal_func_t ktl_script_signal_dup_horizontal(tool_root_t &root) {
    return [&root] { root.duplicate(true); };
}

script_signal_func_t ktl_script_signal_dup_vertical(tool_root_t &root) {
    return [&root] { root.duplicate(false); };
}

script_signal_func_t ktl_script_signal_remove_selected(tool_root_t &root) {
    return [&root] { root.remove_selected(); };
}

script_signal_func_t ktl_script_signal_remove_all(tool_root_t &root) {
    // Goes through load() with undo on, so a single undo brings the areas back.
    return [&root] { root.load(nullptr, true); };
}
