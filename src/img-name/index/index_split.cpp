/*
 * Cuts an index string into literal parts and references, one character at a time, and words the
 * errors found on the way. tvk_index_string_split turns away missing texts and bad paths, then
 * runs a splitter, a state machine that always fills the last part and whose final state decides
 * the syntax error. Each completed reference is checked against the list and marks the entry it
 * names, so splitting changes the caller's list. A wrong name stays an error of its part and
 * reading goes on, whereas a syntax error ends it.
 */
#include "img-name/index/index_string.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/lingo.h"

#include <cstdio>

namespace {

// A text may end only in START or CHARS; final_error turns each of the other states into an error.
enum index_state_t {
    INDEX_STATE_START,    // before a part
    INDEX_STATE_FMT,      // after "%"
    INDEX_STATE_VAR,      // in a name
    INDEX_STATE_FUNC,     // after "name("
    INDEX_STATE_FUNC_VAR, // after "name()"
    INDEX_STATE_CHARS,    // in literal text
    INDEX_STATE_LEN,      // in the width
    INDEX_STATE_ESCAPE,   // in the name of an escape mode
    INDEX_STATE_OPEN      // after the conversion letter
};

// Counted in bytes of fmt, which holds the escape mode with its colons, the width without a
// leading zero, and the letter: "%:xml:04d" gives ":xml:4d", which is 7.
constexpr std::size_t longest_conversion = 32;

// Goes by the type of the entry that was named, not by the letter in the text, so the message
// tells what the name requires.
int wrong_type_error(int data_typ) {
    switch (data_typ) {
    case INDEX_DATA_INT_FUNC:
        return INDEX_ERR_WRONG_FORMAT_STRING_TYP_FUNC_INT;
    case INDEX_DATA_STRING_FUNC:
        return INDEX_ERR_WRONG_FORMAT_STRING_TYP_FUNC_STR;
    case INDEX_DATA_STRING:
        return INDEX_ERR_WRONG_FORMAT_STRING_TYP_STR;
    default:
        return INDEX_ERR_WRONG_FORMAT_STRING_TYP_INT;
    }
}

class splitter {
public:
    splitter(index_list_t *list, index_wise_t mask) : list_(list), mask_(mask) {}

    // Uses the splitter up: the result is moved out and the state is not reset, so each text needs
    // a new one.
    index_split_t split(std::string_view text) && {
        for (char c : text) {
            // The line feed itself takes offset 0 of the line that it begins.
            if (c == '\n') {
                result_.line++;
                result_.offs = 0;
            }
            bool goes_on = take(c);
            // A refused character is counted too: "a%q" stops with offs 3, the one-based column of
            // the q.
            result_.offs++;
            if (!goes_on)
                break;
        }
        result_.error = final_error();
        return std::move(result_);
    }

private:
    index_list_entry_t &part() { return result_.parts.back(); }

    index_list_entry_t *named_entry() {
        return list_ ? index_list_search_entry_by_id(*list_, part().var, mask_) : nullptr;
    }

    // False for a character that cannot stand here.
    bool take(char c) {
        switch (state_) {
        case INDEX_STATE_START:
        case INDEX_STATE_CHARS:
            take_literal(c);
            return true;
        case INDEX_STATE_FMT:
        case INDEX_STATE_LEN:
        case INDEX_STATE_ESCAPE:
            // The length is tested after the character was added. A conversion that grows too long
            // still ends in a state that final_error reports.
            return take_conversion(c) && part().fmt.size() <= longest_conversion;
        case INDEX_STATE_OPEN:
            if (c == '(')
                state_ = INDEX_STATE_VAR;
            return c == '(';
        case INDEX_STATE_FUNC:
            if (c != ')')
                return false;
            // The letter had set the plain type; "()" replaces it by the function type, a string
            // for s and an integer for the others.
            part().data_typ = part().fmt.ends_with('s') ? INDEX_DATA_STRING_FUNC : INDEX_DATA_INT_FUNC;
            state_ = INDEX_STATE_FUNC_VAR;
            return true;
        default:
            if (c == '(')
                state_ = INDEX_STATE_FUNC;
            else if (c == ')')
                end_reference();
            else
                part().var += c;
            return true;
        }
    }

    void take_literal(char c) {
        // Text after a reference starts a part, and further characters join it: "a%d(n)b" gives
        // three parts, "a", the reference to n, and "b".
        if (c == '%' || state_ == INDEX_STATE_START)
            result_.parts.push_back({.line = result_.line, .offs = result_.offs});
        state_ = c == '%' ? INDEX_STATE_FMT : INDEX_STATE_CHARS;
        if (c == '%')
            width_.clear();
        else
            part().var += c;
    }

    // For "%04d" the 0 sets null, the 4 goes to fmt and width_, and the d sets the type and makes
    // len 4.
    bool take_conversion(char c) {
        bool at_start = state_ == INDEX_STATE_FMT;
        if (state_ == INDEX_STATE_ESCAPE) {
            part().fmt += c;
            if (c == ':')
                state_ = INDEX_STATE_FMT;
            else
                part().esc += c;
        } else if (at_start && c == '0') {
            // Only a zero in front is the fill flag, and it is left out of fmt. The one in "%10d"
            // is a digit of the width.
            part().null = 1;
            state_ = INDEX_STATE_LEN;
        } else if (ktl::is_digit(c)) {
            part().fmt += c;
            width_ += c;
            state_ = INDEX_STATE_LEN;
        } else if (c == 'd' || c == 'x' || c == 'X' || c == 's' || (at_start && c == 'R')) {
            part().fmt += c;
            part().data_typ = c == 's' ? INDEX_DATA_STRING : INDEX_DATA_INT;
            // A width that cannot be read as an int becomes 0.
            part().len = ktl::read_c_int(width_, 10).value_or(0);
            state_ = INDEX_STATE_OPEN;
        } else if (!at_start) {
            // A "(" here means that the letter is missing. The state remains LEN, which yields
            // INDEX_ERR_FMT_LEN.
            return c != '('; // anything else within a width is skipped
        } else if (c == ':') {
            part().fmt += c;
            part().esc.clear(); // of several, the last one counts
            state_ = INDEX_STATE_ESCAPE;
        } else if (c == '%') {
            // The part becomes literal text that starts with the sign, and what follows joins it:
            // "%%off" is the single part "%off".
            part().var = '%';
            state_ = INDEX_STATE_CHARS;
        } else {
            return false;
        }
        return true;
    }

    void end_reference() {
        // Back to START before the name is checked, so that a bad name does not keep later parts
        // from being read.
        state_ = INDEX_STATE_START;
        if (!list_)
            return;
        index_list_entry_t *entry = named_entry();
        if (!entry || entry->data_typ != part().data_typ) {
            part().error = entry ? wrong_type_error(entry->data_typ) : INDEX_ERR_UNKNOWN_VAR;
            return;
        }
        part().id = entry->id;
        part().prompt = entry->prompt;
        part().typ = entry->typ;
        // The whole mask replaces what an earlier reference stored; the bits are not added up.
        entry->used = int(mask_);
        if (!entry->intern)
            entry->declare = int(mask_);
    }

    int unfinished(const char *what, int error) const {
        std::printf("index_string_split ERROR %s=%d:%d\n", what, result_.line, result_.offs);
        return error;
    }

    // Decides by the name as far as it was read: a known function without its "()" lacks "(", any
    // other known name lacks ")". Without a list the name counts as unknown.
    int open_name_error() {
        const index_list_entry_t *entry = named_entry();
        if (!entry)
            return INDEX_ERR_UNKNOWN_VAR;
        bool is_function =
            entry->data_typ == INDEX_DATA_INT_FUNC || entry->data_typ == INDEX_DATA_STRING_FUNC;
        return is_function && state_ == INDEX_STATE_VAR ? INDEX_ERR_OPEN_MISSING : INDEX_ERR_VAR;
    }

    // Serves for a text that ran out and for a refused character alike, since a refusal never
    // leaves START or CHARS behind.
    int final_error() {
        switch (state_) {
        case INDEX_STATE_FMT:
            return INDEX_ERR_FMT;
        case INDEX_STATE_LEN:
            return unfinished("len pos", INDEX_ERR_FMT_LEN);
        case INDEX_STATE_ESCAPE:
            return unfinished("escape ", INDEX_ERR_ESCAPE);
        case INDEX_STATE_OPEN:
            return unfinished("open missing pos", INDEX_ERR_OPEN_MISSING);
        case INDEX_STATE_FUNC:
            return unfinished("function pos", INDEX_ERR_FUNC);
        case INDEX_STATE_VAR:
        case INDEX_STATE_FUNC_VAR:
            return unfinished("variable pos", open_name_error());
        default:
            return INDEX_OK;
        }
    }

    index_list_t *list_;
    index_wise_t mask_;
    index_state_t state_ = INDEX_STATE_START;
    std::string width_;
    index_split_t result_;
};

index_split_t check_path(std::string_view path) {
    // Reports the first bad character. The line can stay 0, because a line feed is itself refused.
    for (std::size_t at = 0; at < path.size(); at++) {
        if (std::string_view("\n\r\"*<>?").find(path[at]) != path.npos)
            return {.error = INDEX_ERR_CR, .offs = int(at)};
        if (path[at] == ':' && at >= 2) // a drive letter may have one
            return {.error = INDEX_ERR_ILLEGAL_PATH, .offs = int(at)};
    }
    return {};
}

// By error code; the first serves for unknown ones.
constexpr lingo_text error_texts[] = {
    lingo_text("index", "ERROR: at pos %d:%d"),
    lingo_text("index", "ERROR: at pos %d:%d Formater"),
    lingo_text("index", "ERROR: at pos %d:%d missing ')'"),
    lingo_text("index", "ERROR: at pos %d:%d Formater length"),
    lingo_text("index", "ERROR: at pos %d:%d missing '('"),
    lingo_text("index", "ERROR: at pos %d:%d unknown variable"),
    lingo_text("index", "ERROR: at pos %d:%d wrong format string. Must be %%d"),
    lingo_text("index", "ERROR: at pos %d:%d wrong format string. Must be %%s"),
    lingo_text("index", "ERROR: at pos %d:%d Syntax error. Integer function"),
    lingo_text("index", "ERROR: at pos %d:%d Syntax error.  String function"),
    lingo_text("index", "ERROR: at pos %d:%d no index string"),
    lingo_text("index", "ERROR: at pos %d:%d missing ')'"),
    lingo_text("index", "ERROR: at pos %d:%d cr in path"),
    lingo_text("index", "ERROR: at pos %d:%d illegal path"),
    lingo_text("index", "ERROR: at pos %d:%d wrong escape string")};

} // namespace

index_split_t tvk_index_string_split(index_list_t *list, cstr text, index_wise_t mask, unsigned flags) {
    if (text.none() && flags & INDEX_SPLIT_REQUIRED) {
        LogPrint(1, "index_string_split: ERROR NULL ptr\n");
        return {.error = INDEX_ERR_LENGTH};
    }
    // Done before the splitter runs, so that a refused path marks no entry as used.
    if (flags & INDEX_SPLIT_PATH)
        if (index_split_t refused = check_path(text.view()); refused.error)
            return refused;
    return splitter(list, mask).split(text.view());
}

std::string tvk_index_error_string(int line, int offs, int error) {
    if (error == INDEX_OK)
        return "";
    // The cast turns a negative error into a huge number, so that it takes the first text as well.
    const lingo_text &text = error_texts[std::size_t(error) < std::size(error_texts) ? error : 0];
    return ktl::format(lingo_get_string_fmt("line;formater=%d,%d;", text.group, text.text).c_str(), line + 1,
                       offs);
}

std::string index_select_first_error(const index_split_t &split) {
    // A syntax error goes before a faulty part, even one that stands earlier in the text.
    if (split.error)
        return tvk_index_error_string(split.line, split.offs, split.error);
    for (const index_list_entry_t &part : split.parts)
        if (part.error)
            return tvk_index_error_string(part.line, part.offs, part.error);
    return "";
}
