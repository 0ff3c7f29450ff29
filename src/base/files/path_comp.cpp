/*
 * Replaces $(NAME) by recursion: expand() copies the text and gives names to value_of(), which
 * looks them up and expands their values. The count of references is shared by all levels of one
 * call, while the depth is passed down.
 */
#include "base/files/path_comp.h"

#include "base/core/log.h"

#include <string_view>

namespace {

// Ends circles: if A is "$(A)", it is looked up at depths 0 to 31 and then stays as written.
constexpr int max_depth = 32;
// Values that name other symbols twice grow with every level.
constexpr int max_references = 1000;

// The NAME of a "$(NAME)" at the start of the text; empty when there is none.
std::string_view name_at(std::string_view text) {
    if (!text.starts_with("$("))
        return {};
    // In "$(A$(B))" the second "$" ends the search, so just the inner name is replaced.
    std::size_t end = text.find_first_of("$()/\\", 2);
    return end != text.npos && text[end] == ')' ? text.substr(2, end - 2) : std::string_view();
}

struct expander {
    const tvk_path_lookup &lookup;
    int references = 0;

    std::string expand(const std::string &pattern, int depth) {
        LogPrint(1, "tvk_path_comp entry ->%s<-\n", pattern.c_str());
        std::string text = pattern, path;
        // Done before names are sought, so a line break within a name does not hide it.
        std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
        for (std::string_view rest = text; !rest.empty();) {
            if (std::string_view name = name_at(rest); !name.empty()) {
                path += value_of(std::string(name), depth);
                rest.remove_prefix(name.size() + 3);
            } else {
                path += rest[0] == '\\' ? '/' : rest[0];
                rest.remove_prefix(1);
            }
        }
        LogPrint(1, "tvk_path_comp: exit free list >%s<\n", pattern.c_str());
        return path;
    }

    std::string value_of(const std::string &name, int depth) {
        std::optional<std::string> value;
        if (lookup && depth < max_depth && references < max_references)
            value = lookup(name);
        if (!value)
            return "$(" + name + ")";
        references++;
        return expand(*value, depth + 1);
    }
};

} // namespace

std::optional<std::string> tvk_path_comp(const tvk_path_lookup &lookup, cstr pattern) {
    // Line breaks alone count as empty. A symbol with an empty value still gives an empty text,
    // not none.
    if (pattern.view().find_first_not_of("\r\n") == std::string_view::npos)
        return std::nullopt;
    return expander{lookup}.expand(pattern.str(), 0);
}
