// The scanner's descriptions of its settings, such as "dpi: 300 [range] 50 600".
#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_lex.h"
#include "base/text/tvk_text.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>

namespace {

// The numbers start far above any character code, because ahead() uses the character itself as the
// id of "-", ":", "[" and "]".
enum : int { KW_ERROR = 20001, KW_OK, KW_STATUS, KW_ENUM, KW_RANGE, KW_STRING, KW_NOT, KW_FOUND };

const tvk_keytab_t keywords = {{"ERROR", KW_ERROR}, {"OK", KW_OK},       {"Status", KW_STATUS},
                               {"enum", KW_ENUM},   {"range", KW_RANGE}, {"string", KW_STRING},
                               {"not", KW_NOT},     {"found", KW_FOUND}};

constexpr int UNKNOWN = 0;

struct token_t {
    int id;
    std::string_view text;

    // "OK" is a keyword in a status line but may also be the value of a setting, so it counts
    // here; the other keywords do not.
    bool is_value() const { return id == LEX_NAME || id == LEX_NUMBER || id == KW_OK; }
};

class tokens {
public:
    // Reads up to the first line break, or all of the text if there is none. The tokens are views
    // into that text, which must outlive them.
    explicit tokens(std::string_view line) : rest_(line.substr(0, line.find('\n'))) {}

    // At the end the token's text is empty, so nothing is removed and further calls give LEX_EOF
    // again. An unknown character is removed as a token of length one, so a loop over next()
    // always gets on.
    token_t next() {
        token_t token = ahead();
        if (token.id == UNKNOWN)
            LogPrint(1, "skv_par_lex: WARNING unknown token >%02x<>%c<\n",
                     static_cast<unsigned char>(rest_.front()), rest_.front());
        rest_.remove_prefix(token.text.size());
        return token;
    }

    // Removes blanks but leaves the token in place. next() relies on this when it logs the first
    // character of rest_.
    token_t ahead() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of("\t\r "), rest_.size()));
        if (rest_.empty())
            return {LEX_EOF, {}};
        auto end = std::find_if_not(rest_.begin(), rest_.end(),
                                    [](char c) { return ktl::is_letter(c) || ktl::is_digit(c) || c == '_'; });
        std::string_view word(rest_.begin(), end);
        if (word.empty()) {
            char c = rest_.front();
            return {std::string_view("-:[]").find(c) == std::string_view::npos ? UNKNOWN : c,
                    rest_.substr(0, 1)};
        }
        // A word made of digits alone is a number: "300" is one, "300dpi" is a single word that is
        // not. A sign is a token of its own, so "-5" comes as "-" and then "5".
        if (std::all_of(word.begin(), word.end(), ktl::is_digit))
            return {LEX_NUMBER, word};
        return {keywords.find(word, false), word};
    }

private:
    std::string_view rest_;
};

// Text that cannot be read as a number counts as 0. The caller has seen the "-" as an earlier
// token and passes it on as negative.
int number(const token_t &token, bool negative) {
    int value = ktl::read_c_int(std::string(token.text)).value_or(0);
    return negative ? -value : value;
}

// The type stands behind the value; what stands between them is skipped.
bool find_type(tokens &line) {
    for (;; line.next()) {
        token_t token = line.ahead();
        if (token.id == '[')
            return true;
        if (token.id == LEX_EOF || token.id == UNKNOWN) {
            LogPrint(1, "skv_par_find_eopen: WARNING %s found\n", token.id == UNKNOWN ? "unknown" : "EOF");
            return false;
        }
        LogPrint(1, "skv_par_find_eopen: WARNING skip >%i<->%s<\n", token.id,
                 std::string(token.text).c_str());
    }
}

// Expects the line to stand behind the "]" and the value's text in entry.par. "dpi: 300 [range] 50
// 600" gives val 300, min 50 and max 600.
void parse_range(tokens &line, skv_par_entry_t &entry, bool negative, bool missing) {
    entry.typ |= SKV_PAR_RANGE;
    entry.typ_active = SKV_PAR_RANGE;
    entry.r.val = number({LEX_NAME, entry.par}, negative);
    int count = 0;
    negative = false;
    for (token_t token; (token = line.next()).id != LEX_EOF;) {
        // The sign holds for the next number only, so "-10 10" gives -10 and 10. The first number
        // is the lower limit, and each later one overwrites the upper.
        if (token.id == '-') {
            negative = true;
        } else if (token.is_value()) {
            (count++ ? entry.r.max : entry.r.min) = number(token, negative);
            negative = false;
        }
    }
    // Without a current value the middle of the range stands in: 50 and 600 give 325. The sum is
    // formed in 64 bits because two large limits would overflow an int.
    if (missing) {
        LogPrint(1, "skv_par_parse_setting: WARNING no numeric found\n");
        entry.r.val = int((std::int64_t(entry.r.min) + entry.r.max) / 2);
    }
    // Writes the text anew from the number, as parse_setting stored it without its sign: for "-5"
    // par was "5" until here.
    entry.par = entry.par_range = std::to_string(entry.r.val);
    // Such a range leaves nothing to choose. With modes 0 the entry also drops out of
    // skv_par_gen_str_ext and skv_par_print_file.
    if (entry.r.min == entry.r.max) {
        LogPrint(1, "skv_par_parse_setting: INFO Range min == max -> disabled\n");
        entry.visible = 0;
        entry.modes = 0;
        entry.used = 0;
    }
}

// Builds the list from nothing, so parsing an entry again drops values that are no longer
// described. The dirty bit makes a later merge of this setting call skv_par_check.
void parse_enum(tokens &line, skv_par_entry_t &entry, unsigned modes) {
    entry.typ |= SKV_PAR_ENUM;
    entry.typ_active = SKV_PAR_ENUM;
    entry.dirty |= SKV_DIRTY_ENUMS;
    entry.e.list.clear();
    for (token_t token; (token = line.next()).id != LEX_EOF;) {
        if (token.is_value())
            entry.e.list.push_back({.modes = modes, .par = std::string(token.text)});
    }
    entry.e.elements = int(entry.e.list.size());
    // The error text takes the place of a value, and modes 0 keeps it out of the strings that
    // skv_par_gen_str_ext makes.
    if (entry.e.list.empty()) {
        LogPrint(1, "skv_par_parse_enum: ERROR:missing list\n");
        entry.par = entry.set + ":ERROR:list";
        entry.modes = 0;
    } else if (!std::ranges::count(entry.e.list, entry.par, &skv_par_enum_t::par)) {
        // The current value has to be one of the list: "200" with the list "300 600" becomes
        // "300". An empty value, as after "not found", ends here too.
        LogPrint(1, "skv_par_parse_enum: Enum par not found ->%s<-\n", entry.par.c_str());
        entry.par = entry.e.list.front().par;
    }
    entry.par_enum = entry.par;
}

// Goes on behind the name: value, type in brackets, then what the type needs. A line that breaks
// off earlier leaves typ and typ_active as they were, which matters when an existing entry is
// parsed again.
void parse_setting(tokens &line, skv_par_entry_t &entry, unsigned modes) {
    if (line.ahead().id == ':')
        line.next();
    bool negative = false, missing = false;
    token_t value = line.ahead();
    for (; !value.is_value() && value.id != KW_NOT && value.id != '['; value = line.ahead()) {
        // Ends before par is cleared, so a line without a value or type keeps the entry's old
        // value.
        if (value.id == LEX_EOF)
            return;
        if (value.id == '-')
            negative = true;
        else
            LogPrint(1, "Unknown token %i ->%s<- skip\n", value.id, std::string(value.text).c_str());
        line.next();
    }
    entry.par.clear(); // and so it stays for a text that is empty
    // With "[" next there is no value, and the bracket must stay unread for find_type.
    if (value.id != '[')
        entry.par = line.next().text;
    // "not" on its own is taken as the value; only together with "found" does it mean that there
    // is none.
    if (value.id == KW_NOT && line.ahead().id == KW_FOUND) {
        LogPrint(1, "skv_par_parse_setting: WARNING \"not found\" found\n");
        line.next();
        missing = true;
        entry.par.clear();
    }
    if (!find_type(line)) {
        LogPrint(1, "skv_par_parse_setting: eopen not found\n");
        return;
    }
    line.next();
    token_t type = line.next();
    // An unknown type is read as a list. Its word has already been taken from the line, so the "]"
    // is expected next in either case.
    if (type.id != KW_RANGE && type.id != KW_STRING && type.id != KW_ENUM) {
        LogPrint(1, "Unknown type ->%s<-\n", std::string(type.text).c_str());
        type = {KW_ENUM, "enum"};
    }
    if (line.next().id != ']') {
        LogPrint(1, "skv_par_parse_setting: ERROR \"%s ]\" exepected\n", std::string(type.text).c_str());
        return;
    }
    if (type.id == KW_RANGE) {
        parse_range(line, entry, negative, missing);
    } else if (type.id == KW_ENUM) {
        parse_enum(line, entry, modes);
    } else {
        // The types add up in typ while typ_active holds the latest. A resolution described once
        // as a list and once as a range keeps both.
        entry.typ |= SKV_PAR_STRING;
        entry.typ_active = SKV_PAR_STRING;
    }
}

// As in "ffffffff:dpi: 300 [range] 50 600". A name has a blank behind its ":".
bool begins_with_modes(std::string_view line) {
    return line.size() > 9 && line[8] == ':' && !ktl::is_space(line[9])
           && std::all_of(line.begin(), line.begin() + 8, [](char c) { return ktl::hex_value(c) >= 0; });
}

// One line for each of its types.
std::vector<std::string> describe(const skv_par_entry_t &entry) {
    // The blank behind the colon is what lets begins_with_modes tell a name from a modes prefix
    // when the line is read back.
    std::string start = entry.set + ": " + entry.par + ' ';
    std::vector<std::string> lines;
    if (entry.typ & SKV_PAR_ENUM) {
        lines.push_back(start + "[enum] ");
        for (const skv_par_enum_t &allowed : entry.e.list)
            lines.back() += allowed.par + ' ';
    }
    if (entry.typ & SKV_PAR_RANGE)
        lines.push_back(start + ktl::format("[range] %i %i", entry.r.min, entry.r.max));
    if (entry.typ & SKV_PAR_STRING)
        lines.push_back(start + "[string]");
    if (lines.empty())
        lines.push_back(start + "[unknown]");
    return lines;
}

} // namespace

// Gives an empty view for a comment line, else a view into line without the prefix of eight digits
// and a colon. The modes in the prefix are dropped; callers pass their own.
std::string_view skv_par_description(std::string_view line) {
    return line.starts_with("/*") ? "" : line.substr(begins_with_modes(line) ? 9 : 0);
}

// Returns 0 only for a status of ERROR that comes before any name, and 1 otherwise, even if no
// setting was found. The first name starts the setting and ends the search.
int skv_par_entry_parse(skv_par_entry_t &entry, cstr line, unsigned modes) {
    tokens in(line.view());
    for (token_t token; (token = in.next()).id != LEX_EOF;) {
        if (token.id == LEX_NAME) {
            entry.set = token.text;
            parse_setting(in, entry, modes);
            return 1;
        }
        if (token.id == KW_STATUS) {
            // Passes over the colon in "Status: ERROR". After another status the loop goes on to
            // look for a name.
            in.next();
            if (in.next().id == KW_ERROR) {
                LogPrint(1, " ERROR get scan par\n");
                return 0;
            }
        } else {
            LogPrint(1, "skv_par_parse: Warning: unkown token %i ->%s<-\n", token.id,
                     std::string(token.text).c_str());
        }
    }
    return 1;
}

// The parser's result is not passed on: with both arguments present the entry joins the list and
// the call returns 0.
int skv_par_add_entry_from_str(skv_par_t *set, cstr line, unsigned modes) {
    if (!set || line.none()) {
        LogPrint(1, "skv_add_entry_from_str: ERROR null ptr %s %i\n", __FILE__, __LINE__);
        return SKV_PAR_ERR_NULL;
    }
    auto entry = std::make_unique<skv_par_entry_t>();
    entry->skv_par = set;
    entry->modes = modes;
    skv_par_entry_parse(*entry, line, modes);
    set->list.push_back(std::move(entry));
    return 0;
}

// out stays null until the whole file has been read without an error. The first empty line ends
// the reading, and entries behind it are not seen.
int skv_par_parse_file(std::shared_ptr<skv_par_t> &out, cstr file, int check_par, unsigned modes) {
    out = nullptr;
    ktl::unique_file fp(tvk_fopen(file, "r"));
    if (!fp)
        return SKV_API_ERR_FILE_OPEN;
    auto set = std::make_shared<skv_par_t>();
    set->modes = modes;
    set->check_par = check_par;
    while (std::optional<std::string> line = tvk_get_line(fp.get())) {
        if (line->empty())
            break;
        LogPrint(1, "skv_par_get_all: ->%s<-\n", line->c_str());
        if (const std::string description(skv_par_description(*line)); !description.empty())
            skv_par_add_entry_from_str(set.get(), description, modes);
    }
    // The loop also ends when reading fails, and only the stream's error flag tells that from the
    // end of the file.
    if (std::ferror(fp.get()))
        return SKV_API_ERR_FILE_OPEN;
    out = std::move(set);
    if (check_par)
        skv_par_check(out.get(), 0);
    return 0;
}

// An entry with modes 0 matches no mask and is never written. With all modes wanted, the prefix
// stands before the entry's first line only, and the set-list is written as a comment, which
// skv_par_description skips on reading.
void skv_par_print_file(const skv_par_t *set, std::FILE *fp, unsigned mask) {
    if (!set) {
        std::fputs("/* skv_par_print_file: no parameter */\n", fp);
        return;
    }
    bool all = mask == SKV_PAR_ALL_MODES;
    for (const auto &entry : set->list) {
        if (!(entry->modes & mask))
            continue;
        if (all)
            std::fprintf(fp, "%08x:", entry->modes);
        for (const std::string &line : describe(*entry))
            std::fprintf(fp, "%s\n", line.c_str());
        if (all && entry->set_list)
            std::fprintf(fp, "/* set-list: >%s< */\n", entry->set_list->c_str());
    }
    std::fflush(fp);
}

// Unlike skv_par_print_file this takes no mask, so entries with modes 0 are logged too.
void skv_par_print(const skv_par_t *set) {
    LogPrint(1, "skv_par_print: entry\n");
    if (set) {
        for (const auto &entry : set->list) {
            for (const std::string &line : describe(*entry))
                LogPrint(1, "skv_par_print: %s\n", line.c_str());
            if (entry->set_list)
                LogPrint(1, "set-list: >%s<\n", entry->set_list->c_str());
        }
    }
    LogPrint(1, "skv_par_print: exit\n");
}
