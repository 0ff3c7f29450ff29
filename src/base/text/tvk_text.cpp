#include "base/text/tvk_text.h"

#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <limits>

std::size_t ktl::letter_end(std::string_view text, std::size_t cut) {
    while (cut < text.size() && (text[cut] & 0xc0) == 0x80)
        cut++;
    return std::min(cut, text.size());
}

std::optional<std::string> tvk_substr(cstr text, int start, int length) {
    std::string_view view = text.view();
    if (start < 1 || std::size_t(start) > view.size())
        return std::nullopt;
    const std::size_t first = std::size_t(start) - 1, from = ktl::letter_end(view, first),
                      to = length > 0 ? ktl::letter_end(view, first + std::size_t(length)) : view.size();
    return std::string(view.substr(from, to - from));
}

std::string tvk_str_trim(cstr text) {
    std::string_view view = text.view();
    std::size_t first = view.find_first_not_of(" \t");
    if (first == std::string_view::npos)
        return {};
    return std::string(view.substr(first, view.find_last_not_of(" \t") - first + 1));
}

std::string tvk_str_trim_hk(cstr text) {
    std::string_view view = text.view();
    if (view.starts_with('"'))
        view.remove_prefix(1);
    if (view.ends_with('"'))
        view.remove_suffix(1);
    return std::string(view);
}

std::optional<std::string> tvk_get_sub_str(std::string_view &cursor, char sep) {
    if (cursor.empty())
        return std::nullopt;
    if (cursor.front() == sep)
        cursor.remove_prefix(1);
    std::string_view field = cursor.substr(0, cursor.find(sep));
    cursor.remove_prefix(field.size());
    return std::string(field);
}

namespace {

// The number that the text begins with, as scanf reads it, but with "." as the point in every locale.
template <typename Number>
std::optional<Number> leading_number(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    Number value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() ? std::optional<Number>(value) : std::nullopt;
}

} // namespace

int tvk_str_float_cmp(cstr text, float value) {
    float number = leading_number<float>(text.view()).value_or(0);
    return number < value ? -1 : number > value;
}

int tvk_str_diff(std::string &out, cstr a, cstr b) {
    std::string_view first = a.view(), second = b.view();
    std::size_t common = std::min(first.size(), second.size());
    out.clear();
    for (std::size_t i = 0; i < common; i++)
        if (first[i] != second[i])
            out += second[i];
    out += first.substr(common);
    out += second.substr(common);
    return first.size() > common ? 1 : second.size() > common ? -1 : 0;
}

std::optional<std::pair<int, int>> tvk_str_get_width_height(cstr text) {
    std::string_view view = text.view();
    std::size_t x = view.find('x');
    if (x == std::string_view::npos)
        return std::nullopt;
    auto width = leading_number<int>(view.substr(0, x));
    auto height = leading_number<int>(view.substr(x + 1));
    if (!width || !height)
        return std::nullopt;
    return std::pair(*width, *height);
}

double tvk_atof(cstr text) {
    // The results follow these very multiplications, so that a stored value always reads as the same number.
    const char *at = text.c_str();
    double value = 0;
    long power = 0;
    for (; ktl::is_digit(*at); at++)
        value = value * 10.0 + (*at - '0');
    if (*at == '.')
        for (at++; ktl::is_digit(*at); at++, power--)
            value = value * 10.0 + (*at - '0');
    if (*at == 'e' || *at == 'E') {
        at++;
        bool negative = *at == '-';
        if (*at == '-' || *at == '+')
            at++;
        long exponent = 0;
        for (; ktl::is_digit(*at); at++)
            exponent = std::min(exponent * 10 + (*at - '0'), 1'000'000'000L);
        power += negative ? -exponent : exponent;
    }
    // Beyond this many steps every number is 0 or infinite.
    constexpr long most_steps = 1100;
    for (long step = std::min(std::labs(power), most_steps); step > 0; step--)
        value *= power > 0 ? 10.0 : 0.1;
    return value;
}

int float2int(float value) {
    errno = 0;
    if (std::fabs(value) < 2147483648.0F)
        return int(value);
    errno = ERANGE; // also for what is not a number
    return std::signbit(value) ? std::numeric_limits<int>::min() : std::numeric_limits<int>::max();
}

bool tvk_ctype_file_name(unsigned char c) {
    return ktl::is_digit(c) || ktl::is_letter(c) || (c && std::strchr(" #-\xC4\xD6\xDC\xDF\xE4\xF6\xFC", c));
}

std::optional<std::string> tvk_read_file_to_mem(cstr path) try {
    struct stat status {};
    if (tvk_stat(path, status) != 0) {
        LogPrint(1, "tvk_read_file_to_mem: ERROR stat file >%s<\n", path.c_str());
        return std::nullopt;
    }
    ktl::unique_fd fd(tvk_open(path, O_RDONLY));
    if (!fd) {
        LogPrint(1, "tvk_read_file_to_mem: ERROR open file >%s<\n", path.c_str());
        return std::nullopt;
    }
    std::string text;
    // Pipes do not tell their size and take several blocks.
    const std::size_t block = std::size_t(status.st_size) + 4096;
    ssize_t length = 0;
    do {
        std::size_t done = text.size();
        text.resize(done + block);
        length = ktl::read_all(fd.get(), &text[done], block);
        if (length < 0) {
            LogPrint(1, "tvk_read_file_to_mem: ERROR read file >%s<\n", path.c_str());
            return std::nullopt;
        }
        text.resize(done + std::size_t(length));
    } while (std::size_t(length) == block);
    return text;
} catch (const std::exception &) { // the size is more than there is, or than a text can have
    LogPrint(1, "tvk_read_file_to_mem: ERROR not enough memory >%s<\n", path.c_str());
    return std::nullopt;
}

ssize_t tvk_write_mem_to_file(cstr path, std::string_view data, int open_flags, unsigned mode) {
    if (path.none()) {
        LogPrint(1, "tvk_write_mem_to_file: ERROR null ptr %p:%p\n", nullptr,
                 static_cast<const void *>(data.data()));
        return -1;
    }
    ktl::unique_fd fd(tvk_open(path, open_flags, mode));
    if (!fd) {
        LogPrint(1, "tvk_write_mem_to_file: ERROR open file >%s<\n", path.c_str());
        return -1;
    }
    bool written = ktl::write_all(fd.get(), data);
    if (::close(fd.release()) != 0 || !written) {
        LogPrint(1, "tvk_write_mem_to_file: ERROR write file >%s<\n", path.c_str());
        return -1;
    }
    return ssize_t(data.size());
}

std::optional<std::string> tvk_get_line(std::FILE *stream) {
    std::string line;
    int c = 0;
    while ((c = ::getc_unlocked(stream)) != EOF && c != '\n')
        if (c != '\r')
            line += char(c);
    if (c == EOF && line.empty())
        return std::nullopt;
    return line;
}
