// The type of every text parameter.
//
// It borrows a C text, a std::string or an optional one for the length of the call, and keeps the difference
// between no text at all and an empty one. Never a variable, member or result.
#pragma once

#include <cstddef>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

class cstr {
public:
    cstr(std::nullptr_t) {}
    cstr(const char *text) : text_(text) {}
    cstr(const std::string &text) : text_(text.c_str()) {}
    cstr(const std::optional<std::string> &text) : text_(text ? text->c_str() : nullptr) {}

    // True for no text and for an empty one.
    bool empty() const { return !text_ || !*text_; }
    // True only for no text.
    bool none() const { return !text_; }

    // Never null: no text reads as an empty one.
    const char *c_str() const { return text_ ? text_ : ""; }
    std::size_t size() const { return text_ ? std::strlen(text_) : 0; }
    std::string str() const { return c_str(); }
    std::string_view view() const { return c_str(); }
    // Keeps "none" apart from "empty", for storing.
    std::optional<std::string> optional() const {
        return text_ ? std::optional<std::string>(text_) : std::nullopt;
    }
    // The same, but an empty text is none, too.
    std::optional<std::string> not_empty() const { return empty() ? std::nullopt : optional(); }

    // None equals only none.
    friend bool operator==(cstr a, cstr b) {
        return a.text_ && b.text_ ? std::strcmp(a.text_, b.text_) == 0 : a.text_ == b.text_;
    }

private:
    const char *text_ = nullptr;
};
