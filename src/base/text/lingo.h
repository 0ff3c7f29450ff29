// The translation catalogue: every text that a user sees is looked up by its group and its English text.
#pragma once

#include "base/core/cstr.h"
#include "base/core/tvk_info.h"

#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <vector>

struct lingo_catalogue_entry_t {
    bool untranslated = false; // the file marks the text as the English default
    std::string key;           // group ":" English text
    std::optional<std::string> text;
};

struct lingo_catalogue_t {
    std::optional<std::string> language;
    std::vector<lingo_catalogue_entry_t> lingo; // sorted by key
    bool loaded = false;
    int format = 0; // 1 ascii, 2 utf8, as declared
    bool import = false;
    bool posnr = false;
    std::uint32_t ctime = 0;
};

// Loads the process-wide catalogue from a file or from all ".lingo" files of a folder. 0; 1 without a path;
// -1 when no entry was read: every text then is the English one. Texts that the catalogue before it gave out
// stay valid. Not from two threads at once.
int lingo_load_file(cstr path);
void lingo_de_init();
std::uint32_t lingo_get_ctime();

// Loads into a catalogue object: 0, or -1 when no entry was read.
int lingo_load(lingo_catalogue_t &catalogue, cstr path);
// A catalogue of its own, null without a path. `import` is for the translation tool: only real translations
// are found.
std::unique_ptr<lingo_catalogue_t> lingo_new(cstr path, bool import = false);

// The translation, else the English text. The result points to one or the other: translations stay, so it
// lasts as long as `text` does.
const char *lingo_get_string(const char *group, const char *text,
                             std::source_location at = std::source_location::current());
// A text in a table: lingo_text("group", "text") marks it for the translation tool, str() translates it.
struct lingo_text {
    const char *group = nullptr, *text = nullptr;

    constexpr lingo_text() = default;
    constexpr lingo_text(const char *its_group, const char *english) : group(its_group), text(english) {}
    // Null for no text.
    const char *str(std::source_location at = std::source_location::current()) const {
        return text ? lingo_get_string(group, text, at) : nullptr;
    }
};
// A text of a given catalogue; null for an entry without text, and in an import catalogue for a missing
// one.
const char *lingo_get_str(const lingo_catalogue_t *catalogue, const char *group, const char *text,
                          std::source_location at = std::source_location::current());
bool lingo_check_string(const char *group, const char *text);

// A translated printf format. `spec` names the conversions that the caller passes, as "line;formater=%d,%s";
// conversions of the translation that do not fit are made harmless.
std::string lingo_get_string_fmt(cstr spec, const char *group, const char *text,
                                 std::source_location at = std::source_location::current());

// Names between percent signs stand for values; PERCENT is always "%".
using lingo_sym_t = std::map<std::string, std::string>;
void lingo_sym_system_set(cstr name, cstr value);
std::optional<std::string> lingo_sym_get(const lingo_sym_t &symbols, cstr name);
std::string lingo_rep_sym(const lingo_sym_t &symbols, cstr text);
std::string lingo_sym_get_str(const lingo_sym_t &symbols, const char *group, const char *text,
                              std::source_location at = std::source_location::current());

// Appends a message with both texts translated.
void lingo_get_info(const lingo_catalogue_t *catalogue, tvk_info_t &info, int typ, int code,
                    const char *group, const char *activity, const char *message,
                    std::source_location at = std::source_location::current());

// The catalogue as XML; the process-wide one for null.
void lingo_debug_print(std::FILE *stream, const lingo_catalogue_t *catalogue);
