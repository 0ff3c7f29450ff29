/*
 * Converts a box drawn on a scan into millimetres on the scanner's bed and writes it to the
 * settings, followed by one update.
 */
#include "gui/view/user_format.h"

#include "base/core/numbers.h"

#include <cmath>

namespace {

int number(const skv_par_t &par, cstr name) {
    // What is no number counts as 0.
    return ktl::read_c_int(skv_par_get_par(&par, name), 10).value_or(0);
}

} // namespace

void tool_write_user_format(skv_par_t &par, const tool_model_t &page, const tool_area_t &box, double dpi) {
    if (dpi < 10)
        dpi = number(par, "dpi");
    if (dpi < 10)
        return;
    // The scanner turned the image clockwise; its format lies on the bed.
    tool_area_t bed = box;
    int bed_width = page.width, bed_height = page.height;
    // Each round takes back a quarter turn: on a 100 × 200 page, 30 × 40 at 10,20 becomes 40 × 30
    // at 20,60.
    for (int turns = number(par, "rotation") / 90 % 4; turns > 0; turns--) {
        bed = {bed.kind, bed.y, bed_width - bed.x - bed.w, bed.h, bed.w};
        std::swap(bed_width, bed_height);
    }
    // Some scanners count from the middle of the bed.
    if (const skv_par_entry_t *x = skv_par_get_entry(&par, "user_x"); x && x->r.min < 0)
        bed.x -= bed_width / 2;

    skv_par_set_par(&par, "user_unit", "mm");
    skv_par_set_par(&par, "docsize", "user");
    // At 300 dpi, 300 pixels give 25 mm.
    for (auto [name, pixels] :
         {std::pair{"user_x", bed.x}, {"user_y", bed.y}, {"user_w", bed.w}, {"user_h", bed.h}})
        skv_par_set_par_range(&par, name, int(std::lround(pixels * 25.4 / dpi)));
    skv_par_do_update(&par, 1);
}
