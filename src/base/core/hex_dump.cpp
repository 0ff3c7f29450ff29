#include "base/core/hex_dump.h"

#include <algorithm>

std::string hex_dump_byte_line(std::string_view &bytes) {
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string line;
    std::size_t count = std::min<std::size_t>(bytes.size(), 16);
    for (std::size_t i = 0; i < count; i++) {
        unsigned char byte = static_cast<unsigned char>(bytes[i]);
        line += digits[byte >> 4];
        line += digits[byte & 15];
        line += i == 7 ? " - " : i == 15 ? "" : " ";
    }
    bytes.remove_prefix(count);
    return line;
}

std::string hex_dump_byte_line_ext(std::string_view &bytes) {
    std::string_view all = bytes;
    std::string line = hex_dump_byte_line(bytes) + "  ";
    for (char c : all.substr(0, all.size() - bytes.size()))
        line += c >= 32 && c <= 126 ? c : '.';
    return line;
}
