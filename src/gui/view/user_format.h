// What the box of the format tool means for the scanner's settings.
#pragma once

#include "img-list/tool_model.h"
#include "skv-client/parameters/skv_par.h"

// Makes the box, drawn on a scan of the whole bed, the set's document size. A resolution that the image does
// not know is taken from the set.
void tool_write_user_format(skv_par_t &par, const tool_model_t &page, const tool_area_t &box, double dpi);
