/*
 * Checks conversions between all pairs of units against one table of equal lengths.
 */
#include "base/core/calc_unit.h"

#include <gtest/gtest.h>

TEST(Units, Convert) {
    // Indexed by unit, with 0 unused. The 300 pixels fit because a resolution of 0 counts as 300.
    const double one_inch[] = {0, 300, 1000, 1, 25.4, 2.54};
    for (int from = UNIT_PIXEL; from <= UNIT_CM; from++)
        for (int to = UNIT_PIXEL; to <= UNIT_CM; to++)
            EXPECT_DOUBLE_EQ(calc_unit_to_unit(from, to, 0, one_inch[from]), one_inch[to]) << from << to;
    for (int from = UNIT_PIXEL; from <= UNIT_CM; from++)
        EXPECT_DOUBLE_EQ(calc_unit_to_pixel(from, 300, one_inch[from]), 300);
    // An unknown source unit counts as pixels, 400 / 200 = 2; an unknown target gives inches.
    EXPECT_EQ(calc_unit_to_unit(9, UNIT_INCH, 200, 400), 2);
    EXPECT_EQ(calc_unit_to_unit(UNIT_INCH, 9, 300, 2), 2);
}
