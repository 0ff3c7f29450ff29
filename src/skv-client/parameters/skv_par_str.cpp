// Parameter strings that need no set.
#include "base/core/ascii.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>

// Nothing is escaped, so a '+' inside a value would end that value when skv_par_str_get_next reads
// the string back.
void skv_par_str_append(std::string &str, std::string_view name, std::string_view value) {
    if (!str.empty())
        str += '+';
    str.append(name).append(1, ':').append(value);
}

// Line breaks part items just as '+' does, and each one counts: "a:1\r\nb:2" gives "a:1", an empty
// item and "b:2".
std::vector<std::string> skv_par_str_split(std::string_view str) {
    std::vector<std::string> items;
    while (!str.empty()) {
        items.emplace_back(str.substr(0, str.find_first_of("+\r\n")));
        // The last item has no separator behind it, so the step is held to what is left of the
        // view.
        str.remove_prefix(std::min(items.back().size() + 1, str.size()));
    }
    return items;
}

bool skv_par_str_get_next(std::string_view &cursor, std::string &name, std::string &value) {
    name.clear();
    value.clear();
    if (cursor.starts_with('+'))
        cursor.remove_prefix(1);
    std::size_t colon = cursor.find(':');
    // An item without a colon, or a colon as the very last character, ends the reading and empties
    // the cursor. An empty value further in, as in "a:+b:1", is still returned.
    if (colon == cursor.npos || colon + 1 == cursor.size()) {
        cursor = {};
        return false;
    }
    // The search starts at the colon, so a value may hold further colons: "t:12:30" gives "12:30".
    // The cursor stops on the '+', which the next call skips.
    std::size_t end = std::min(cursor.find('+', colon), cursor.size());
    name = cursor.substr(0, colon);
    value = cursor.substr(colon + 1, end - colon - 1);
    cursor.remove_prefix(end);
    return true;
}

// The first match wins, whatever its case.
std::optional<std::string> skv_par_str_get_par(cstr str, cstr name) {
    std::string item, value;
    for (std::string_view cursor = str.view(); skv_par_str_get_next(cursor, item, value);) {
        if (ktl::equal_ignoring_case(item, name.view()))
            return value;
    }
    return std::nullopt;
}

// Only names already in `str` change, and here case counts: "dpi:300+x:1" with "dpi:600+y:2"
// becomes "dpi:600+x:1". Order is kept.
std::string skv_par_str_change_settings(cstr str, cstr changes) {
    if (changes.none())
        return str.str();
    std::vector<std::pair<std::string, std::string>> items;
    std::string name, value;
    for (std::string_view cursor = str.view(); skv_par_str_get_next(cursor, name, value);)
        items.emplace_back(name, value);
    for (std::string_view cursor = changes.view(); skv_par_str_get_next(cursor, name, value);) {
        auto item = std::find_if(items.begin(), items.end(), [&](auto &item) { return item.first == name; });
        if (item != items.end())
            item->second = value;
    }
    std::string changed;
    for (const auto &[item, text] : items)
        skv_par_str_append(changed, item, text);
    return changed;
}
