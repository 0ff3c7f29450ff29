#include "base/files/path_comp.h"

#include "base/core/log.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr int max_depth = 32;
// Values that name other symbols twice grow with every level.
constexpr int max_references = 1000;

constexpr std::string_view special = "$()/\\";

// "$", a bracket, a slash, or the text up to the next of them; empty at the end. Line ends do not count.
std::string_view next_piece(std::string_view &rest) {
    rest.remove_prefix(std::min(rest.find_first_not_of("\r\n"), rest.size()));
    std::size_t length = std::min(rest.find_first_of("$()/\\\r\n"), rest.size());
    std::string_view piece = rest.substr(0, std::max<std::size_t>(length, 1));
    rest.remove_prefix(piece.size());
    return piece;
}

struct expander {
    const tvk_path_lookup &lookup;
    int references = 0;

    // The result, or none with the code in `err`; none and no code for a pattern without text.
    std::optional<std::string> expand(cstr pattern, int depth, int &err) {
        LogPrint(1, "tvk_path_comp entry ->%s<-\n", pattern.c_str());
        std::string path;
        bool any = false;
        err = PATH_COMP_OK;
        std::string_view rest = pattern.view();
        for (std::string_view piece; !err && !(piece = next_piece(rest)).empty(); any = true) {
            if (piece == "\\")
                path += '/';
            else if (piece != "$")
                path += piece;
            else
                err = append_symbol(path, rest, depth);
        }
        LogPrint(1, "tvk_path_comp: exit free list >%s<\n", pattern.c_str());
        return any && !err ? std::optional(path) : std::nullopt;
    }

    int append_symbol(std::string &path, std::string_view &rest, int depth) {
        if (next_piece(rest) != "(")
            return wrong("'('", PATH_COMP_NO_OPEN);
        std::string name(next_piece(rest));
        if (name.empty() || special.find(name[0]) != special.npos)
            return wrong("STRING", PATH_COMP_NO_NAME);
        std::optional<std::string> value;
        if (lookup && depth < max_depth && references < max_references)
            value = lookup(name);
        if (value) {
            references++;
            int inner = PATH_COMP_OK; // a wrong value counts as an empty one
            path += expand(value, depth + 1, inner).value_or("");
        } else {
            path += "$(" + name + ")";
        }
        return next_piece(rest) == ")" ? PATH_COMP_OK : wrong("')'", PATH_COMP_NO_CLOSE);
    }

    static int wrong(const char *expected, int code) {
        LogPrint(1, "tvk_path_comp: syntax error %s expected\n", expected);
        return code;
    }
};

} // namespace

std::optional<std::string> tvk_path_comp(const tvk_path_lookup &lookup, cstr pattern, int *err) {
    int code = PATH_COMP_OK;
    std::optional<std::string> path;
    if (!pattern.none())
        path = expander{lookup}.expand(pattern, 0, code);
    if (err)
        *err = code;
    return path;
}
