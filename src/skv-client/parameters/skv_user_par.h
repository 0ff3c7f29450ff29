// How large an area a scanner can scan, for tools that let the operator draw one.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/session/skv.h"

#include <string>

enum : int { SKV_UNIT_MIL = 2, SKV_UNIT_PIXEL = 3 }; // any other unit is mm

struct skv_user_par_t {
    int rot_corr = 0;  // how the scanner turns its images: 0, 90, 180 or 270
    int user_unit = 0; // of the figures below
    int user_x = 0, user_x_min = 0, user_x_max = 0;
    int user_y = 0, user_y_min = 0, user_y_max = 0;
    int user_w = 0, user_w_min = 0, user_w_max = 0;
    int user_h = 0, user_h_min = 0, user_h_max = 0;
    double dpi_w = 0, dpi_h = 0;
};

// Measures with a session of its own and changes the scanner's document size. Fills in all but the area
// itself. 0, or 1 no host, 2 no session, 3 the measurement failed, 4 no information about the scanner.
int skv_get_user_par(cstr host, cstr proxy, int unit, skv_user_par_t &out);

// A scan: 0, or 1 with the reason in the log.
int skv_do_check_par_scan(tvk_skv_t *s);

// The file of settings for this model and firmware, below `dir` if there is one.
std::string skv_check_par_gen_filename(const tvk_skv_t *s, cstr dir);
