// Cuts program text into names, strings and single characters. The tokenizer of our own formats would lose
// its place in C++: at raw strings, at digit separators, at escapes that it does not know.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace ktl {

struct code_token {
    int id;           // LEX_NAME, LEX_STRING, LEX_NUMBER, LEX_EOF, or a character
    std::string text; // a string's with its escapes resolved and the strings that follow it joined
    int line;
    std::size_t first_length = 0; // of the first of the joined strings
};

// Without comments. The last token is LEX_EOF.
std::vector<code_token> code_tokens(std::string_view code);

} // namespace ktl
