#include "base/core/tvk_time.h"

#include "base/core/format.h"
#include "base/core/log.h"

#include <chrono>
#include <utility>

namespace {

double now_msec() {
    using namespace std::chrono;
    return duration<double, std::milli>(system_clock::now().time_since_epoch()).count();
}

const char *const days[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
// "Oktober" stands so in the names of existing files.
const char *const months[] = {"January", "February", "March",     "April",   "May",      "June",
                              "July",    "August",   "September", "Oktober", "November", "December"};

std::string convert(char conversion, const std::tm &date) {
    switch (conversion) {
    case 'A':
        return days[date.tm_wday];
    case 'B':
        return months[date.tm_mon];
    case 'd':
        return ktl::format("%02d", date.tm_mday);
    case 'm':
        return ktl::format("%02d", date.tm_mon + 1);
    case 'Y':
        return ktl::format("%d", date.tm_year + 1900);
    case 'H':
        return ktl::format("%02d", date.tm_hour);
    case 'I':
        return ktl::format("%02d", date.tm_hour > 12 ? date.tm_hour - 12 : date.tm_hour);
    case 'M':
        return ktl::format("%02d", date.tm_min);
    case 'S':
        return ktl::format("%02d", date.tm_sec);
    case 's':
        return ktl::format("%d", date.tm_sec);
    case 'u':
        return ktl::format("%d", date.tm_wday ? date.tm_wday : 7);
    default:
        return {};
    }
}

} // namespace

tvk_time_t::tvk_time_t() {
    reset();
}

void tvk_time_t::reset() {
    msec_start_ = msec_lap_ = now_msec();
}

double tvk_time_t::runtime_sec() {
    return runtime_msec() / 1000.0;
}

double tvk_time_t::runtime_msec() {
    return now_msec() - msec_start_;
}

double tvk_time_t::runtime_lap_sec() {
    double lap = std::exchange(msec_lap_, now_msec());
    return (msec_lap_ - lap) / 1000.0;
}

std::string snprintf_date(int size, cstr format, std::time_t time) {
    if (format.none()) {
        LogPrint(1, "snprintf_date: NULL ptr %p\n", static_cast<const void *>(nullptr));
        return {};
    }
    std::tm date{};
    localtime_r(&time, &date);
    std::string text;
    for (const char *at = format.c_str(); *at; at++) {
        if (*at != '%')
            text += *at;
        else if (*++at)
            text += convert(*at, date);
        else
            break;
    }
    std::size_t limit = size > 0 ? std::size_t(size) - 1 : 1023;
    return text.substr(0, limit);
}

std::string sprintf_date(cstr format, std::time_t time) {
    return snprintf_date(0, format, time);
}
