#include "common/tesseract.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lingo.h"

#include <algorithm>

namespace {

constexpr const char *codes = "language-codes-639-2";

std::optional<std::vector<std::string>> list_languages(const char *function, cstr path) {
    LogPrint(1, "%s: List %s\n", function, path.c_str());
    std::optional<std::vector<std::string>> names = dir_list(path, ".traineddata");
    if (!names) {
        LogPrint(1, "%s: ERROR list %s\n", function, path.c_str());
        return std::nullopt;
    }
    for (std::string &name : *names)
        name = tvk_del_file_ext(name);
    return names;
}

// Data for layout and old type faces, which is no language to choose.
bool is_helper(const std::string &code) {
    constexpr const char *helpers[] = {"frk", "equ", "osd"};
    return std::ranges::any_of(helpers,
                               [&](const char *name) { return ktl::equal_ignoring_case(code, name); });
}

} // namespace

std::optional<std::vector<key_val_t>> get_tesseract_key_val_list(cstr path) {
    std::optional<std::vector<std::string>> names = list_languages("get_tesseract_key_val_list", path);
    if (!names)
        return std::nullopt;
    std::vector<key_val_t> languages;
    for (const std::string &code : *names)
        if (!is_helper(code))
            languages.push_back({code, lingo_get_string(codes, code.c_str())});
    std::ranges::sort(languages, {}, &key_val_t::val);
    return languages;
}

int generate_tesseract_lingo_list_file(std::FILE *fp, cstr path) {
    auto print = [fp](const char *kind, const char *group, const char *text) {
        std::fprintf(fp, "  lingo_get(\"%s\", \"%s\", \"%s\");\n", kind, group, text);
    };
    std::optional<std::vector<std::string>> names =
        list_languages("generate_tesseract_lingo_list_file", path);
    if (!names)
        return 1;
    print("label;", "tesseract", "First language");
    print("label;", "tesseract", "Second language");
    for (const std::string &code : *names)
        print("combo_entry;", codes, code.c_str());
    return std::fflush(fp) == 0 ? 0 : 1;
}
