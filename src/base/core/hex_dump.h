// Bytes as lines for the log.
#pragma once

#include <string>
#include <string_view>

// Up to 16 bytes as hexadecimal digits, taken off the front of `bytes`.
std::string hex_dump_byte_line(std::string_view &bytes);
// The same, followed by the bytes as characters.
std::string hex_dump_byte_line_ext(std::string_view &bytes);
