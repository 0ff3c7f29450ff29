// The fields that a form script describes, read as data: what a job's script needs of them can be told
// without building a window.
#pragma once

#include "base/core/cstr.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace ktl {

struct form_item {
    std::string element, id;
    std::map<std::string, std::string> attributes; // numbers in decimal, texts translated
    std::vector<form_item> children;

    std::string text(cstr name) const; // empty when it is absent
    int number(cstr name, int otherwise = 0) const;
    // The first item that fits, at any depth below.
    const form_item *find(const std::function<bool(const form_item &)> &fits) const;
};

// The items of a script, or of a piece of one, as children of the result. None for a syntax error.
std::optional<form_item> read_form_items(std::string_view script);

} // namespace ktl
