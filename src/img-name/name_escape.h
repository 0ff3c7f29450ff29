// The escape modes of a script's formats, as in "%:xml:s".
#pragma once

#include <optional>
#include <string>
#include <string_view>

// `lex` is for the quoted texts of configuration files, `line` for files that hold one text a line.
enum class name_escape { none, str, xml, excelxml, htmlstr, unixpath, dospath, lex, line };

// By the name in a format; none for an unknown one.
std::optional<name_escape> name_escape_mode(std::string_view name);
std::string name_escaped(name_escape mode, std::string_view text);
