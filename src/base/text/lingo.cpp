/*
 * Loads translations into a catalogue sorted by "group:text" and finds them there by binary
 * search. One catalogue serves the whole process through an atomic pointer; others belong to their
 * callers and are passed in. Loading has to finish with the sort before `loaded` is set, since
 * lookups rely on both. Found texts can then pass through two further steps: a check of their
 * printf conversions against the expected ones, and the replacement of %NAME% symbols.
 */
#include "base/text/lingo.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/meta_data.h"
#include "base/text/min_lex.h"
#include "base/text/tvk_lex.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <filesystem>
#include <mutex>
#include <set>

namespace {

// The process-wide catalogue. Texts handed out stay valid, in every thread, because one that was replaced is
// kept.
std::atomic<const lingo_catalogue_t *> process_catalogue = nullptr;
// A deque does not move its elements when one is added at the end, so process_catalogue and the
// text pointers taken from older catalogues keep their targets.
std::deque<lingo_catalogue_t> process_catalogues;

// These ids arrive in the same token.id as the LEX_ kinds and plain characters such as '{', so
// they must differ from both.
enum : int {
    key_group = 20001,
    key_format,
    key_ascii,
    key_utf8,
    key_language,
    key_posnr,
    key_ctime,
    key_default,
    key_src_mtime
};

// One catalogue file.
class reader {
public:
    reader(lingo_catalogue_t &catalogue, std::shared_ptr<tvk_lex_buf_t> file) : catalogue_(catalogue) {
        // Static, because the tokenizer is given a pointer to the table.
        static const tvk_keytab_t keywords = {
            {"group", key_group}, {"format", key_format},     {"ascii", key_ascii},
            {"utf8", key_utf8},   {"language", key_language}, {"posnr", key_posnr},
            {"ctime", key_ctime}, {"default", key_default},   {"src_mtime", key_src_mtime},
        };
        lex_ = tvk_lex_new(&keywords, LEX_ONE_NUMBER | LEX_IGNORE_CASE | LEX_ESCAPES | LEX_SKIP_LF);
        tvk_lex_set_buf(*lex_, std::move(file));
    }

    // Up to the end of the file, or to an item that makes no sense.
    void read() {
        while (true) {
            const tvk_token_t &token = tvk_next_token(*lex_);
            switch (token.id) {
            case LEX_EOF:
                return;
            case key_group:
                // The group holds for the items that follow, until the next group statement.
                read_name(group_);
                break;
            case key_language:
                read_name(catalogue_.language);
                break;
            case key_format:
                // The word behind "format" is taken only when it is one of the two known ones.
                // Another token stays for the main loop, which handles it as a statement of its
                // own.
                if (int id = tvk_token_look_ahead(*lex_).id; id == key_ascii || id == key_utf8) {
                    catalogue_.format = id == key_ascii ? 1 : 2;
                    tvk_next_token(*lex_);
                }
                break;
            case key_posnr:
                // Position strings are recognized only in a catalogue made for import, and only in
                // items after this keyword. The flag is kept in the catalogue, so it also holds
                // for later files of the same directory.
                catalogue_.posnr = catalogue_.import;
                break;
            case key_ctime:
            case key_src_mtime:
                read_time(token.id);
                break;
            case LEX_NAME:
            case LEX_STRING:
                if (!group_) {
                    LogPrint(1, "_lingo_load: ERROR in language file missing group\n");
                    LogPrint(1, "_lingo_load: token->lexeme >%s<\n", token.lexeme.c_str());
                } else if (!read_item(*group_ + ":" + token.lexeme)) {
                    // A broken item ends this file, since the place where the next item begins is
                    // unknown. Entries read before it stay in the catalogue.
                    return;
                }
                break;
            default:
                LogPrint(1, "_lingo_load: ERROR line %d illegal token %d\n", token.line, token.id);
            }
        }
    }

private:
    // An unsuitable token is consumed too, and the name then keeps its former value.
    void read_name(std::optional<std::string> &name) {
        const tvk_token_t &token = tvk_next_token(*lex_);
        if (token.id == LEX_NAME || token.id == LEX_STRING)
            name = token.lexeme;
        else
            LogPrint(1, "_lingo_load: ERROR: line %d expected STRING\n", token.line);
    }

    void read_time(int keyword) {
        const tvk_token_t &token = tvk_token_look_ahead(*lex_);
        if (token.id != LEX_NUMBER) {
            LogPrint(1, "_lingo_load: ERROR: id(%d) line %d expected NUMERIC\n", keyword, token.line);
            return;
        }
        // Both time keywords write the same field, so the last one read counts, also across the
        // files of a directory. A number that cannot be parsed gives 0.
        catalogue_.ctime = ktl::parse_int<std::uint32_t>(token.lexeme).value_or(0);
        tvk_next_token(*lex_);
    }

    // Reads "{", then strings and the default keyword in whatever order, then "}". Several strings
    // are joined without anything between them. False means that the syntax was wrong and nothing
    // was added.
    bool read_item(std::string key) {
        if (const tvk_token_t &token = tvk_next_token(*lex_); token.id != '{') {
            LogPrint(1, "_lingo_load: ERROR: line %d '%c' expected (%d)\n", token.line, '{', token.id);
            return false;
        }
        lingo_catalogue_entry_t entry{.key = std::move(key)};
        std::string text;
        for (bool first = true;;) {
            const tvk_token_t &token = tvk_next_token(*lex_);
            if (token.id == '}')
                break;
            if (token.id == key_default) {
                entry.untranslated = true;
            } else if (token.id == LEX_STRING) {
                // With positions on, the strings "12:" and "Name" give the text "Name". Only the
                // first string can be a position, and a lone ":" is text.
                bool position =
                    first && catalogue_.posnr && token.lexeme.size() > 1 && token.lexeme.ends_with(':');
                if (!position)
                    text += token.lexeme;
                first = false;
            } else {
                if (token.id == LEX_EOF)
                    LogPrint(1, "_lingo_load: ERROR: line %d unexpected end of file\n", token.line);
                else
                    LogPrint(1, "_lingo_load: ERROR: line %d string expected (%d)\n", token.line, token.id);
                return false;
            }
        }
        // Sources keep no white space at the end of a text, but callers append to it.
        if (!text.empty() && !ktl::is_space(text.back()) && !catalogue_.import)
            text += entry.key.substr(entry.key.find_last_not_of(" \n") + 1);
        // With the key "g:Name: " the text "Naam:" has by now become "Naam: ". An item without
        // text leaves entry.text unset, so lookups can tell it from an item that is missing.
        if (!text.empty())
            entry.text = std::move(text);
        // Entries are appended in reading order; lingo_load sorts them before a lookup may use
        // them.
        catalogue_.lingo.push_back(std::move(entry));
        return true;
    }

    lingo_catalogue_t &catalogue_;
    std::unique_ptr<tvk_lex_t> lex_;
    std::optional<std::string> group_;
};

// Null when the catalogue is not loaded or does not hold the text.
const lingo_catalogue_entry_t *find(const lingo_catalogue_t *catalogue, const char *group, const char *text) {
    if (!catalogue || !catalogue->loaded || !group || !text)
        return nullptr;
    std::string key = std::string(group) + ":" + text;
    // Needs the entries sorted by key. Of equal keys it finds the first, and for a missing key the
    // next greater one, hence the comparison afterwards. The pointer holds until the catalogue is
    // loaded again or destroyed.
    auto entry = std::ranges::lower_bound(catalogue->lingo, key, {}, &lingo_catalogue_entry_t::key);
    return entry != catalogue->lingo.end() && entry->key == key ? &*entry : nullptr;
}

void log_missing(const char *group, const char *text, const std::source_location &at) {
    LogPrint(1, "lingo_get_string: INFO not translated file %s line %d missing ->%s<>%s<-\n", at.file_name(),
             int(at.line()), group, text);
}

// What follows the flags, the width and the precision behind a "%". Anything in another order is no
// conversion to printf, which would hand its argument to the next one.
std::size_t find_conversion_letter(const std::string &format, std::size_t percent) {
    // Takes at most three digits, so in "%1234d" the search stops at the 4, which is no conversion
    // letter, and the caller rejects the conversion.
    auto skip_digits = [&](std::size_t at) {
        return std::min({format.find_first_not_of("0123456789", at), at + 3, format.size()});
    };
    // In "%-5.2d" the flag, the width and the precision are skipped and the result is 5, the index
    // of the "d". At the end of the text the result is format.size(), where a string reads as a
    // zero character and so matches no letter.
    std::size_t at = skip_digits(std::min(format.find_first_not_of("-+ #0", percent + 1), format.size()));
    return format[at] == '.' ? skip_digits(at + 1) : at;
}

// Of "%2$s", by which a translation takes the values in another order; 0 without a number.
std::size_t value_number(const std::string &format, std::size_t percent) {
    // In "%2$s" the digits end at the "$" and the result is 2. In "%2d" they end at the "d", so
    // the 2 is a width and the result is 0.
    const std::size_t end = format.find_first_not_of("0123456789", percent + 1);
    const bool numbered = end != std::string::npos && format[end] == '$';
    return numbered ? ktl::parse_int<std::size_t>(format.substr(percent + 1, end - percent - 1)).value_or(0)
                    : 0;
}

// Keeps those conversions of a translated format that are the expected ones, in their order or by their
// numbers. From the first other one on, "%" is text.
std::string keep_conversions(std::string format, const std::vector<std::string> &expected) {
    // `at` marks the end of the accepted part. It moves on only after a conversion that fits, so
    // the last loop can start from it.
    std::size_t at = 0;
    std::set<std::size_t> used;
    bool by_number = false, fits = true;
    for (std::size_t count = 1; fits; count++) {
        std::size_t percent = format.find('%', at);
        // "%%" prints a percent sign and takes no argument, so it is passed over without counting.
        while (percent != std::string::npos && format.compare(percent, 2, "%%") == 0)
            percent = format.find('%', percent + 2);
        if (percent == std::string::npos)
            break;
        const std::size_t number = value_number(format, percent);
        // The first conversion decides for the whole text whether values go by number or by order.
        // A later one of the other sort does not fit.
        by_number |= count == 1 && number;
        const std::size_t value = by_number ? number : count,
                          letter =
                              find_conversion_letter(format, number ? format.find('$', percent) : percent);
        // The range of `value` has to be tested before expected[value - 1] is read. Flags and
        // widths are not compared: "%5d" fits an expected "%d".
        fits = bool(number) == by_number && value >= 1 && value <= expected.size()
               && (format[letter] == 'd' || format[letter] == 's')
               && expected[value - 1].starts_with(std::string{'%', format[letter]});
        if (fits) {
            at = letter + 1;
            used.insert(value);
        }
    }
    // By number all of them have to be right, and none left out before the last.
    if (by_number && (!fits || used.size() != *used.rbegin()))
        at = 0;
    // With one "%d" expected, "%d of %s, 50%" becomes "%d of  s, 50%%": the first conversion is
    // kept, the second loses its percent sign, and the last sign is doubled. A step of 2 passes
    // over both halves of a "%%".
    for (at = format.find('%', at); at != std::string::npos; at = format.find('%', at + 2)) {
        if (at + 1 == format.size())
            format += '%'; // alone it would spoil the whole text
        else if (format[at + 1] != '%')
            format[at] = ' ';
    }
    return format;
}

// Guards the map below, which any thread may read or change through the functions for symbols.
std::mutex system_symbols_mutex;
lingo_sym_t &system_symbols() {
    // Gives texts a way to produce a percent sign through %PERCENT%.
    static lingo_sym_t symbols = {{"PERCENT", "%"}};
    return symbols;
}

} // namespace

int lingo_load(lingo_catalogue_t &catalogue, cstr path) {
    // Lookups refuse the catalogue from here until the new entries are sorted. The language,
    // format, position flag and time of an earlier load are not reset.
    catalogue.loaded = false;
    catalogue.lingo.clear();
    std::vector<std::string> files = {path.str()};
    // With an error code a path that does not exist throws nothing. It counts as a file and is
    // reported when it cannot be opened.
    if (std::error_code ignored; std::filesystem::is_directory(path.c_str(), ignored)) {
        files.clear();
        std::optional<std::vector<std::string>> names = dir_list(path, ".lingo");
        if (!names)
            LogPrint(1, "_lingo_load: ERROR language list null ptr\n");
        else
            std::ranges::sort(*names); // of equal keys the first wins, on every machine the same
        for (const std::string &name : names.value_or(std::vector<std::string>()))
            files.push_back(gen_path({path, name}));
    }
    for (const std::string &file : files) {
        LogPrint(1, "_lingo_load: open file ->%s<-\n", file.c_str());
        std::shared_ptr<tvk_lex_buf_t> buf = tvk_lex_buf_file_new(file);
        if (!buf) {
            LogPrint(1, "_lingo_load: ERROR open file ->%s<-\n", file.c_str());
            // One unreadable file does not stop the others. The load fails only when no entry came
            // from any of them.
            continue;
        }
        reader(catalogue, std::move(buf)).read();
        LogPrint(1, "_lingo_load: close file ->%s<-\n", file.c_str());
    }
    if (catalogue.lingo.empty())
        return -1;
    // Stable, so equal keys keep the order in which they were read, and find returns the earliest.
    std::ranges::stable_sort(catalogue.lingo, {}, &lingo_catalogue_entry_t::key);
    catalogue.loaded = true;
    LogPrint(1, "_lingo_load: exit OK\n");
    return 0;
}

int lingo_load_file(cstr path) {
    if (path.none())
        return 1;
    lingo_catalogue_t &catalogue = process_catalogues.emplace_back();
    int result = lingo_load(catalogue, path);
    // Published after loading, so other threads do not see a half-filled catalogue. This happens
    // after a failed load too: its `loaded` is false, and lookups then give back the original
    // texts.
    process_catalogue = &catalogue;
    return result;
}

void lingo_de_init() {
    // Only the pointer is cleared. The catalogue stays in the deque, so texts already handed out
    // remain readable.
    process_catalogue = nullptr;
}

std::uint32_t lingo_get_ctime() {
    const lingo_catalogue_t *catalogue = process_catalogue;
    return catalogue ? catalogue->ctime : 0;
}

std::unique_ptr<lingo_catalogue_t> lingo_new(cstr path, bool import) {
    if (path.none()) {
        LogPrint(1, "_lingo_new: ERROR: no file name given\n");
        dbg_printf("_lingo_new: ERROR: no file name given\n");
        return nullptr;
    }
    auto catalogue = std::make_unique<lingo_catalogue_t>();
    catalogue->import = import;
    // A failed load still returns a catalogue, one with `loaded` false, for which lingo_get_str
    // returns the original text. Null is returned only for a missing path.
    if (lingo_load(*catalogue, path) != 0)
        LogPrint(1, "_lingo_new: ERROR: not enough memory\n");
    return catalogue;
}

const char *lingo_get_string(const char *group, const char *text, std::source_location at) {
    const lingo_catalogue_t *catalogue = process_catalogue;
    const lingo_catalogue_entry_t *entry = find(catalogue, group, text);
    if (!entry && catalogue && catalogue->loaded)
        log_missing(group, text, at);
    // The result points either into the catalogue or to the caller's own text, so it may live no
    // longer than that text. An entry without a translation gives the original and is not logged
    // as missing.
    return entry && entry->text ? entry->text->c_str() : text;
}

const char *lingo_get_str(const lingo_catalogue_t *catalogue, const char *group, const char *text,
                          std::source_location at) {
    if (!catalogue)
        return lingo_get_string(group, text, at);
    if (!catalogue->loaded)
        return text;
    const lingo_catalogue_entry_t *entry = find(catalogue, group, text);
    if (!entry) {
        log_missing(group, text, at);
        // An import has to tell a missing translation from one that equals the original, so it
        // gets null instead of the text.
        return catalogue->import ? nullptr : text;
    }
    // Null here means that the entry exists but has no usable translation. For an import this
    // includes an entry marked as default, even if it holds a text. Callers have to be ready for
    // null in both modes.
    return entry->text && !(catalogue->import && entry->untranslated) ? entry->text->c_str() : nullptr;
}

bool lingo_check_string(const char *group, const char *text) {
    const lingo_catalogue_entry_t *entry = find(process_catalogue, group, text);
    return entry && entry->text;
}

std::string lingo_get_string_fmt(cstr spec, const char *group, const char *text, std::source_location at) {
    const char *found = lingo_get_string(group, text, at);
    // Compares pointers, not characters: the same pointer means that no translation was found, and
    // the original format needs no check.
    if (found == text)
        return text;
    // Not through the reader of messages, which would take "%d" for an encoded character.
    for (const std::string &field : min_lex_split_str_by_sep(spec, ';'))
        if (field.starts_with("formater="))
            return keep_conversions(found, min_lex_split_str_by_sep(field.substr(9), ','));
    return found;
}

void lingo_sym_system_set(cstr name, cstr value) {
    std::lock_guard lock(system_symbols_mutex);
    system_symbols()[name.str()] = value.str();
}

std::optional<std::string> lingo_sym_get(const lingo_sym_t &symbols, cstr name) {
    // The caller's symbols come first and can hide a system symbol of the same name. They are read
    // without the lock, which covers the shared map alone.
    if (auto own = symbols.find(name.str()); own != symbols.end())
        return own->second;
    std::lock_guard lock(system_symbols_mutex);
    auto shared = system_symbols().find(name.str());
    // The value is copied while the lock is held, so a later change by another thread does not
    // touch it.
    return shared != system_symbols().end() ? std::optional(shared->second) : std::nullopt;
}

// Works from left to right and appends values straight to the result, so a "%" inside a value is
// not expanded again. With B set to 1 and A unknown, "%A%B%" gives "%A1": "%A" is copied, and its
// closing sign opens the next name.
std::string lingo_rep_sym(const lingo_sym_t &symbols, cstr text) {
    constexpr std::size_t longest_name = 33;
    std::string result;
    std::string_view rest = text.view();
    while (true) {
        std::size_t open = rest.find('%');
        result += rest.substr(0, open);
        if (open == std::string_view::npos)
            return result;
        rest.remove_prefix(open);
        // `end` starts behind the opening sign. In "50% of" the blank stops it at once, so the
        // lone "%" is copied and the search goes on after it.
        std::size_t end = 1;
        while (end < rest.size()
               && (ktl::is_letter(rest[end]) || ktl::is_digit(rest[end]) || rest[end] == '_'))
            end++;
        std::optional<std::string> value;
        if (end < rest.size() && rest[end] == '%' && end - 1 <= longest_name)
            value = lingo_sym_get(symbols, std::string(rest.substr(1, end - 1)));
        // Without a value the second "%" may begin the next name.
        result += value ? *value : rest.substr(0, end);
        rest.remove_prefix(value ? end + 1 : end);
    }
}

std::string lingo_sym_get_str(const lingo_sym_t &symbols, const char *group, const char *text,
                              std::source_location at) {
    // Symbols are replaced after the lookup, so the catalogue key has to contain the %NAME% as
    // written, and a translation may place it elsewhere.
    return lingo_rep_sym(symbols, lingo_get_string(group, text, at));
}

void lingo_get_info(const lingo_catalogue_t *catalogue, tvk_info_t &info, int typ, int code,
                    const char *group, const char *activity, const char *message, std::source_location at) {
    // Passes the translated and the original wording of both texts. The translated ones can be
    // null, by the rules of lingo_get_str.
    tvk_info_add(info, typ, code, group, lingo_get_str(catalogue, group, activity, at),
                 lingo_get_str(catalogue, group, message, at), activity, message);
}

void lingo_debug_print(std::FILE *stream, const lingo_catalogue_t *catalogue) {
    if (!catalogue)
        catalogue = process_catalogue;
    std::fputs("<translation>\n", stream);
    if (catalogue && catalogue->language)
        std::fprintf(stream, "  <language>%s</language>\n",
                     meta_data_xml_escape(catalogue->language).c_str());
    std::fprintf(stream, "  <ctime>%u</ctime>\n  <translation_list>\n", catalogue ? catalogue->ctime : 0);
    // Entries without a translation are left out. After a successful load the rest come in the
    // order of their keys.
    if (catalogue)
        for (const lingo_catalogue_entry_t &entry : catalogue->lingo)
            if (entry.text)
                std::fprintf(stream,
                             "    <translation_entry>\n      <key>%s</key>\n      <value>%s</value>\n"
                             "    </translation_entry>\n",
                             meta_data_xml_escape(entry.key).c_str(),
                             meta_data_xml_escape(entry.text).c_str());
    std::fputs("  </translation_list>\n</translation>\n", stream);
}
