// A stopwatch, and dates in a format that does not follow the locale.
#pragma once

#include "base/core/cstr.h"

#include <ctime>
#include <string>

// Running from its construction. All readings are of the system clock.
class tvk_time_t {
public:
    tvk_time_t();
    void reset();
    double runtime_sec();
    double runtime_msec();
    double runtime_lap_sec(); // since the last call of this, or the start

private:
    double msec_start_;
    double msec_lap_;
};

// The local time in a format of %A %B %d %m %Y %H %I %M %S %s %u; the names are English. At most `size` - 1
// characters.
std::string snprintf_date(int size, cstr format, std::time_t time);
std::string sprintf_date(cstr format, std::time_t time);
