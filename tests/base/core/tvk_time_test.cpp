/*
 * Checks that dates are formatted into fixed texts, whatever the locale, and that the laps of a
 * stopwatch fit into its total time.
 */
#include "base/core/tvk_time.h"

#include <gtest/gtest.h>

TEST(Date, FormatsWithoutTheLocale) {
    // Size 0 sets no limit; size 5 leaves room for four characters, so "2026-10" becomes "2026".
    struct {
        std::tm date;
        int size;
        const char *format, *text;
    } cases[] = {
        {{9, 3, 7, 5, 9, 126}, 0, "%Y-%m-%d %H:%M:%S", "2026-10-05 07:03:09"},
        {{9, 3, 7, 5, 9, 126}, 0, "%A %d %B, %s s", "Monday 05 Oktober, 9 s"},
        {{0, 30, 0, 4, 9, 126}, 0, "%I %u", "00 7"},
        {{0, 30, 12, 5, 9, 126}, 0, "%I %u", "12 1"},
        {{0, 30, 13, 5, 9, 126}, 0, "%I", "01"},
        {{0, 0, 0, 5, 9, 126}, 0, "100%%%Q%", "100"},
        {{0, 0, 0, 5, 9, 126}, 5, "%Y-%m", "2026"},
    };
    for (auto &c : cases) {
        // Lets mktime find out whether daylight saving applies, so the local hour survives the
        // round trip.
        c.date.tm_isdst = -1;
        EXPECT_EQ(snprintf_date(c.size, c.format, std::mktime(&c.date)), c.text) << c.format;
    }
}

TEST(Stopwatch, LapsAddUpToTheWhole) {
    tvk_time_t watch;
    double laps = watch.runtime_lap_sec() + watch.runtime_lap_sec();
    // Read after both laps, so it can't be shorter than their sum.
    double whole = watch.runtime_sec();
    EXPECT_GE(laps, 0);
    EXPECT_LE(laps, whole);
    EXPECT_GE(watch.runtime_msec(), whole * 1000);
}
