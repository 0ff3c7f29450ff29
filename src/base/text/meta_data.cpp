#include "base/text/meta_data.h"

#include "base/core/format.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>

std::string meta_data_xml_escape(cstr text) {
    std::string escaped;
    const std::string_view all = text.view();
    for (std::size_t i = 0; i < all.size(); i++) {
        const std::string_view letter = all.substr(i, 3);
        if (letter == "\uFFFE" || letter == "\uFFFF") {
            i += 2;
            continue;
        }
        switch (const char c = all[i]) {
        case '&':
            escaped += "&amp;";
            break;
        case '\'':
            escaped += "&apos;";
            break;
        case '<':
            escaped += "&lt;";
            break;
        case '>':
            escaped += "&gt;";
            break;
        case '"':
            escaped += "&quot;";
            break;
        case '\t':
        case '\n':
        case '\r':
            escaped += c;
            break;
        default:
            if (static_cast<unsigned char>(c) >= ' ')
                escaped += c;
        }
    }
    return escaped;
}

std::string meta_data_gen_uuid(cstr node) {
    using namespace std::chrono;
    // Units of 100 ns since 15 October 1582, the first day of the Gregorian calendar.
    constexpr std::uint64_t epoch = 122192928000000000;
    static std::atomic<std::uint64_t> last = 0;
    std::uint64_t now =
        epoch + std::uint64_t(floor<microseconds>(system_clock::now()).time_since_epoch().count()) * 10;
    std::uint64_t before = last.load();
    std::uint64_t stamp;
    do
        stamp = std::max(now, before + 1);
    while (!last.compare_exchange_weak(before, stamp));
    return ktl::format("%08X-%04X-%04X-%02X%02X-%s", unsigned(stamp & 0xffffffff),
                       unsigned(stamp >> 32 & 0xffff), unsigned(stamp >> 48 & 0xfff) | 0x1000, 0x80, 0x00,
                       node.none() ? "001122334455" : node.c_str());
}
