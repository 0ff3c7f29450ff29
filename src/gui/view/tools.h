// The tools of one view: its areas, what the pointer does to them, and how they are drawn. Places are pixels
// of the full image.
#pragma once

#include "gui/signals/ktl_script_signal.h"
#include "img-list/tool_model.h"
#include "skv-client/parameters/skv_par.h"

#include <cairo.h>
#include <functional>
#include <optional>

struct tool_point_t {
    int x = 0, y = 0;
};

class tool_root_t {
public:
    unsigned enabled = 0;          // the kinds that TOOL_NORMAL may draw
    unsigned active = TOOL_NORMAL; // what a press does
    int direction = 0;
    std::vector<std::string> undo_list; // save strings from before each change, the newest last
    bool drives_signals = false;        // of the scan tool: they follow the selection and the undo list
    std::shared_ptr<skv_par_t> skv_par; // gets the user format
    std::function<void(cstr text)> status_func;
    std::function<void()> on_change; // of areas, selection or active tool

    const tool_model_t &model() const { return model_; }
    const tool_area_t *selected() const;

    // The areas are scaled to it.
    void set_page(int width, int height, double dpi);
    // Takes the place of all areas.
    void load(cstr save_str, bool can_undo);
    void set_active(unsigned kind, bool on);
    void change_selected(const tool_area_t &area);
    // A copy of the selected rectangle beside or below it, where there is room.
    void duplicate(bool horizontally);
    void remove_selected();
    void undo();

    // The pointer. A shape is hit within `reach` of its lines. False when the press is none of the tools'
    // business, and moves the image.
    bool press(tool_point_t at, int reach);
    void drag(tool_point_t to);
    void release();
    bool is_dragging() const { return drag_.has_value(); }
    void select_at(tool_point_t at, int reach);
    int cursor_at(tool_point_t at, int reach) const;

    // With the image's corner at the origin, `zoom` screen pixels to one of its own.
    void paint(cairo_t *cairo, double zoom, const GtkStyle &style) const;

private:
    // The lines of an area that follow the pointer; all four move it as a whole.
    enum : unsigned { left = 1, right = 2, top = 4, bottom = 8, whole = 15 };
    struct hit_t {
        std::size_t area;
        unsigned lines;
    };
    struct drag_t {
        unsigned lines;
        tool_point_t from;
        tool_area_t start;
        int least_size; // a smaller box was a slip of the hand
        tool_model_t before;
    };

    std::optional<hit_t> hit(tool_point_t at, int reach) const;
    unsigned drawing_kind() const;
    void edit(const std::function<void()> &change);
    void keep(const tool_model_t &before);
    void changed();

    tool_model_t model_;
    tool_model_t drawn_; // at the size at which it was last changed, so that scaling never adds up errors
    int page_width_ = 0, page_height_ = 0;
    double dpi_ = 0;
    std::optional<std::size_t> selected_;
    std::optional<drag_t> drag_;
};

// Lets the scan tool's signals follow the selection.
void tool_selected(const tool_root_t &root);
// Takes the place of all areas. With flag 1 it can be undone.
void tool_set_save_str(tool_root_t &root, cstr save_str, unsigned flags);

// Handlers for the signals of the scan tool. The root has to outlive them.
script_signal_func_t ktl_script_signal_dup_horizontal(tool_root_t &root);
script_signal_func_t ktl_script_signal_dup_vertical(tool_root_t &root);
script_signal_func_t ktl_script_signal_remove_selected(tool_root_t &root);
script_signal_func_t ktl_script_signal_remove_all(tool_root_t &root);
