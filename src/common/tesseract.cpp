/*
 * Finds the OCR program's language data on this computer and offers it as choices. find_tessdata
 * settles on a folder; the two list functions read a folder given by the caller through
 * list_languages, which turns file names into codes. One pairs the codes with translated names for
 * the operator, the other prints them as source lines for the translation tool. The default
 * language comes from the interface's catalogue and is checked against the folder in the
 * environment settings.
 */
#include "common/tesseract.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"

#include <algorithm>
#include <cstring>

namespace {

// The catalogue group of the language names. The table below repeats it as a literal, so both must
// change together, or names would be looked up in a group that has no entries for them.
constexpr const char *codes = "language-codes-639-2";

// The codes that the catalogues have names for; any other is shown as it is.
[[maybe_unused]] constexpr lingo_text named_codes[] = {
    lingo_text("language-codes-639-2", "afr"),     lingo_text("language-codes-639-2", "ara"),
    lingo_text("language-codes-639-2", "bel"),     lingo_text("language-codes-639-2", "bul"),
    lingo_text("language-codes-639-2", "cat"),     lingo_text("language-codes-639-2", "ces"),
    lingo_text("language-codes-639-2", "chi_sim"), lingo_text("language-codes-639-2", "chi_tra"),
    lingo_text("language-codes-639-2", "cym"),     lingo_text("language-codes-639-2", "dan"),
    lingo_text("language-codes-639-2", "deu"),     lingo_text("language-codes-639-2", "ell"),
    lingo_text("language-codes-639-2", "eng"),     lingo_text("language-codes-639-2", "enm"),
    lingo_text("language-codes-639-2", "epo"),     lingo_text("language-codes-639-2", "est"),
    lingo_text("language-codes-639-2", "eus"),     lingo_text("language-codes-639-2", "fas"),
    lingo_text("language-codes-639-2", "fin"),     lingo_text("language-codes-639-2", "fra"),
    lingo_text("language-codes-639-2", "frm"),     lingo_text("language-codes-639-2", "gle"),
    lingo_text("language-codes-639-2", "glg"),     lingo_text("language-codes-639-2", "grc"),
    lingo_text("language-codes-639-2", "heb"),     lingo_text("language-codes-639-2", "hin"),
    lingo_text("language-codes-639-2", "hrv"),     lingo_text("language-codes-639-2", "hun"),
    lingo_text("language-codes-639-2", "hye"),     lingo_text("language-codes-639-2", "ind"),
    lingo_text("language-codes-639-2", "isl"),     lingo_text("language-codes-639-2", "ita"),
    lingo_text("language-codes-639-2", "ita_old"), lingo_text("language-codes-639-2", "jpn"),
    lingo_text("language-codes-639-2", "kat"),     lingo_text("language-codes-639-2", "kor"),
    lingo_text("language-codes-639-2", "lat"),     lingo_text("language-codes-639-2", "lav"),
    lingo_text("language-codes-639-2", "lit"),     lingo_text("language-codes-639-2", "ltz"),
    lingo_text("language-codes-639-2", "mkd"),     lingo_text("language-codes-639-2", "mlt"),
    lingo_text("language-codes-639-2", "nld"),     lingo_text("language-codes-639-2", "nor"),
    lingo_text("language-codes-639-2", "pol"),     lingo_text("language-codes-639-2", "por"),
    lingo_text("language-codes-639-2", "ron"),     lingo_text("language-codes-639-2", "rus"),
    lingo_text("language-codes-639-2", "slk"),     lingo_text("language-codes-639-2", "slv"),
    lingo_text("language-codes-639-2", "spa"),     lingo_text("language-codes-639-2", "spa_old"),
    lingo_text("language-codes-639-2", "sqi"),     lingo_text("language-codes-639-2", "srp"),
    lingo_text("language-codes-639-2", "swe"),     lingo_text("language-codes-639-2", "tha"),
    lingo_text("language-codes-639-2", "tur"),     lingo_text("language-codes-639-2", "ukr"),
    lingo_text("language-codes-639-2", "vie"),     lingo_text("language-codes-639-2", "yid"),
};

// `function` is the caller's name for the debug lines. No value means that the folder could not be
// listed, while an empty list means that it holds no language data; callers treat the two
// differently.
std::optional<std::vector<std::string>> list_languages(const char *function, cstr path) {
    LogPrint(1, "%s: List %s\n", function, path.c_str());
    std::optional<std::vector<std::string>> names = dir_list(path, ".traineddata");
    if (!names) {
        LogPrint(1, "%s: ERROR list %s\n", function, path.c_str());
        return std::nullopt;
    }
    // The code is what remains of the file name: "deu.traineddata" gives "deu".
    for (std::string &name : *names)
        name = tvk_del_file_ext(name);
    return names;
}

// Data for layout and old type faces, which is no language to choose.
bool is_helper(const std::string &code) {
    // Compared without regard to case, so a file named "OSD.traineddata" is left out as well.
    constexpr const char *helpers[] = {"frk", "equ", "osd"};
    return std::ranges::any_of(helpers,
                               [&](const char *name) { return ktl::equal_ignoring_case(code, name); });
}

} // namespace

// An existing configured folder wins even when a newer version is installed; the search starts
// only when it is missing.
std::string find_tessdata(const std::string &configured) {
    if (tvk_exists(configured))
        return configured;
    constexpr const char *root = "/usr/share/tesseract-ocr";
    std::string newest;
    for (const std::string &version : dir_list(root).value_or(std::vector<std::string>())) {
        std::string folder = gen_path({root, version, "tessdata"});
        // strverscmp compares runs of digits as numbers, so version 10 beats 9, which a plain text
        // comparison would reverse. The paths differ only in the version, and the first folder
        // found beats the empty start value.
        if (tvk_exists(folder) && ::strverscmp(folder.c_str(), newest.c_str()) > 0)
            newest = folder;
    }
    // With nothing found the missing folder is returned, so the result may not exist and listing
    // it can fail.
    return newest.empty() ? configured : newest;
}

std::string default_ocr_language() {
    // The text "eng" is itself the entry to translate: a catalogue answers with the code of its
    // own language.
    const std::string code = lingo_get_string("tesseract", "eng");
    const std::string folder = ktl_env_get_member(nullptr, &ktl_env_t::path_tesseract_tessdata);
    // Only the translated code is checked for its data file; the fallback is returned without a
    // look.
    return tvk_exists(gen_path({folder, code + ".traineddata"})) ? code : "eng";
}

std::optional<std::vector<key_val_t>> get_tesseract_key_val_list(cstr path) {
    std::optional<std::vector<std::string>> names = list_languages("get_tesseract_key_val_list", path);
    if (!names)
        return std::nullopt;
    std::vector<key_val_t> languages;
    for (const std::string &code : *names)
        if (!is_helper(code))
            languages.push_back({code, lingo_get_string(codes, code.c_str())});
    // Sorted by what the operator reads and not by code: with English names, "deu" as German comes
    // after "fra" as French.
    std::ranges::sort(languages, {}, &key_val_t::val);
    return languages;
}

// Helper data is not filtered out here, unlike in the list for the operator, so a code such as
// "osd" is printed too.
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
    // The lines may still be in the buffer; flushing makes a failed write, such as on a full disk,
    // show in the result. The file stays open for the caller.
    return std::fflush(fp) == 0 ? 0 : 1;
}
