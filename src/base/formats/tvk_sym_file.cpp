#include "base/formats/tvk_sym_file.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_info.h"
#include "base/files/atomic_file.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"

#include <algorithm>

namespace {

constexpr std::size_t piece_length = 2048;

enum : int {
    KW_PATH = 20000,
    KW_STRING,
    KW_IP,
    KW_BOOL,
    KW_INT,
    KW_TRUE,
    KW_FALSE,
    KW_VERSION,
    KW_CALL,
    KW_ARRAY
};

const tvk_keytab_t &keywords() {
    static const tvk_keytab_t table{{"path", KW_PATH},   {"string", KW_STRING},   {"ip", KW_IP},
                                    {"bool", KW_BOOL},   {"int", KW_INT},         {"true", KW_TRUE},
                                    {"false", KW_FALSE}, {"version", KW_VERSION}, {"call", KW_CALL},
                                    {"array", KW_ARRAY}};
    return table;
}

const char *type_word(int typ) {
    static const char *const words[] = {"void   ", "path   ", "ip     ", "string ", "bool   ", "int    "};
    return words[typ >= SYM_VOID && typ <= SYM_INT ? typ : SYM_VOID];
}

int type_of(int keyword) {
    switch (keyword) {
    case KW_PATH:
        return SYM_PATH;
    case KW_IP:
        return SYM_IP;
    case KW_STRING:
        return SYM_STRING;
    case KW_BOOL:
        return SYM_BOOL;
    case KW_INT:
        return SYM_INT;
    default:
        return SYM_VOID;
    }
}

// Of numbers and plain words, which stand in a file without quotes.
bool is_value_char(int c) {
    return ktl::is_letter(c) || ktl::is_digit(c) || c == '_' || c == '-' || c == '+' || c == '.' || c >= 128;
}

void skip_blanks(tvk_lex_buf_t &in) {
    while (in.look_ahead() == ' ' || in.look_ahead() == '\t')
        in.next_char();
}

// The value after "=" of a bool or int. It is taken as it stands: the tokenizer would make two tokens of
// "-5", and of a missing value the first word of the next line.
std::optional<std::string> read_plain_value(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    skip_blanks(in);
    if (in.look_ahead() == '"')
        return lex_get_concat_str(lex);
    std::string value;
    while (is_value_char(in.look_ahead()))
        value += char(in.next_char());
    return value.empty() ? std::nullopt : std::optional(value);
}

// The name after a type word. Older files hold every name without quotes, blanks and keywords
// included, so it goes up to the "=".
std::string read_name(tvk_lex_t &lex) {
    tvk_lex_buf_t &in = *lex.lex_buf;
    skip_blanks(in);
    if (in.look_ahead() == '"')
        return lex_get_str(lex).value_or("");
    std::string name;
    for (int c; (c = in.look_ahead()) != '=' && c != '"' && c != '\n' && c != LEX_EOF; in.next_char())
        name += char(c);
    return tvk_str_trim(name);
}

// The entry after its type word. Whatever does not belong to it stays unread.
void read_entry(tvk_sym_file_t &sym, tvk_lex_t &lex, int typ) {
    std::string name = read_name(lex);
    if (name.empty() || tvk_token_look_ahead(lex).id != '=')
        return;
    int line = tvk_next_token(lex).line;
    std::optional<std::string> value;
    if (typ == SYM_BOOL || typ == SYM_INT) {
        value = read_plain_value(lex);
        if (typ == SYM_BOOL && value && *value != "true")
            value = "false";
    } else if (const tvk_token_t &ahead = tvk_token_look_ahead(lex);
               typ != SYM_STRING && ahead.id == LEX_NAME && ahead.line == line) {
        value = tvk_next_token(lex).lexeme;
    } else {
        value = lex_get_concat_str(lex);
    }
    tvk_sym_file_update(sym, typ, name, value);
}

void append_quoted(std::string &line, const std::string &value) {
    std::size_t indent = line.size();
    for (std::size_t at = 0; at < value.size(); at += piece_length) {
        if (at > 0)
            line += '\n' + std::string(indent, ' ');
        line += '"' + lex_esc_str(value.substr(at, piece_length)) + '"';
    }
}

std::string file_line(const tvk_sym_entry_t &entry) {
    std::string line = type_word(entry.typ) + (' ' + lex_name(entry.name, keywords())) + " =";
    std::string value = entry.value.value_or("");
    bool plain = entry.typ == SYM_BOOL || entry.typ == SYM_INT;
    if (!plain || !value.empty())
        line += ' ';
    if (plain && std::ranges::all_of(value, [](unsigned char c) { return is_value_char(c); }))
        line += value;
    else
        append_quoted(line, value);
    return line + '\n';
}

template <typename Print>
void print_entries(const tvk_sym_file_t &sym, Print print) {
    for (const tvk_sym_entry_t &entry : sym.entries()) {
        if (entry.name.empty())
            continue;
        std::string line = type_word(entry.typ) + (' ' + entry.name) + " =";
        if (!cstr(entry.value).empty())
            line += " \"" + *entry.value + '"';
        print(line + '\n');
    }
}

int insert(tvk_sym_file_t &sym, bool persistent, int typ, cstr name, cstr value) {
    if (sym.find(name))
        return SYM_ERR_EXISTS;
    sym.append({persistent, typ, name.str(), value.optional()});
    return SYM_ERR_NONE;
}

} // namespace

const tvk_sym_entry_t *tvk_sym_file_t::find(cstr name) const {
    auto found = index_.find(ktl::to_lower(name.view()));
    return found == index_.end() ? nullptr : &entries_[found->second];
}

tvk_sym_entry_t *tvk_sym_file_t::find(cstr name) {
    return const_cast<tvk_sym_entry_t *>(std::as_const(*this).find(name));
}

tvk_sym_entry_t &tvk_sym_file_t::append(tvk_sym_entry_t entry) {
    index_.emplace(ktl::to_lower(entry.name), entries_.size());
    return entries_.emplace_back(std::move(entry));
}

int tvk_sym_file_read(tvk_sym_file_t &sym, cstr file) {
    if (file.none())
        return SYM_ERR_NONE;
    auto buf = tvk_lex_buf_file_new(file);
    if (!buf)
        return SYM_ERR_OPEN;
    auto lex = tvk_lex_new(&keywords(), LEX_ESCAPES | LEX_SKIP_LF);
    tvk_lex_set_buf(*lex, buf);
    for (;;) {
        const tvk_token_t &token = tvk_next_token(*lex);
        if (token.id == LEX_EOF)
            break;
        if (token.id == KW_VERSION)
            tvk_next_token(*lex);
        else if (int typ = type_of(token.id))
            read_entry(sym, *lex, typ);
        else
            LogPrint(1, "sym_parse: line %d col %d unknown token %d\n", token.line, token.col, token.id);
    }
    return buf->read_failed() ? SYM_ERR_OPEN : SYM_ERR_NONE;
}

int tvk_sym_file_write(const tvk_sym_file_t &sym, cstr file) {
    std::string text = "version 1\n";
    for (const tvk_sym_entry_t &entry : sym.entries()) {
        if (entry.persistent && !entry.name.empty())
            text += file_line(entry);
    }
    if (file.none()) {
        std::fwrite(text.data(), 1, text.size(), stdout);
        return std::fflush(stdout) == 0 ? SYM_ERR_NONE : SYM_ERR_WRITE;
    }
    atomic_file out(file);
    if (!out.stream()) {
        LogPrint(1, "tvk_sym_file_write: error opening ->%s<-\n", file.c_str());
        return SYM_ERR_OPEN;
    }
    std::fwrite(text.data(), 1, text.size(), out.stream());
    return out.commit() ? SYM_ERR_WRITE : SYM_ERR_NONE;
}

int tvk_sym_file_insert(tvk_sym_file_t &sym, int typ, cstr name, cstr value) {
    return insert(sym, true, typ, name, value);
}

int tvk_sym_file_volatile_insert(tvk_sym_file_t &sym, int typ, cstr name, cstr value) {
    return insert(sym, false, typ, name, value);
}

int tvk_sym_file_update(tvk_sym_file_t &sym, int typ, cstr name, cstr value) {
    tvk_sym_entry_t *entry = sym.find(name);
    if (!entry)
        return tvk_sym_file_insert(sym, typ, name, value);
    if (entry->typ != typ) {
        tvk_info_msg(3, ktl::format("Internal Error\ntvk_sym_file_update\n%s Wrong type %d:%d\n",
                                    name.c_str(), entry->typ, typ));
        return SYM_ERR_WRONG_TYPE;
    }
    entry->value = value.not_empty();
    return SYM_ERR_NONE;
}

const std::string *tvk_sym_file_select(const tvk_sym_file_t &sym, cstr name) {
    const tvk_sym_entry_t *entry = sym.find(name);
    if (!entry)
        LogPrint(1, "tvk_sym_file_select: WARNING ->%s<- not found\n", name.c_str());
    return entry && entry->value ? &*entry->value : nullptr;
}

tvk_sym_file_t tvk_sym_file_merge_dup(const tvk_sym_file_t &a, const tvk_sym_file_t &b) {
    tvk_sym_file_t merged;
    for (const tvk_sym_entry_t &entry : a.entries())
        tvk_sym_file_insert(merged, entry.typ, entry.name, entry.value);
    tvk_sym_file_update_symtab(merged, b);
    return merged;
}

void tvk_sym_file_update_symtab(tvk_sym_file_t &dst, const tvk_sym_file_t &src) {
    for (const tvk_sym_entry_t &entry : src.entries())
        tvk_sym_file_update(dst, entry.typ, entry.name, entry.value);
}

void tvk_sym_file_set_volatile(tvk_sym_file_t &sym) {
    for (tvk_sym_entry_t &entry : sym.entries_)
        entry.persistent = false;
}

void tvk_sym_file_log(const tvk_sym_file_t &sym) {
    print_entries(sym, [](const std::string &line) { LogPrint(1, "%s", line.c_str()); });
}

void tvk_sym_file_print(const tvk_sym_file_t &sym, std::FILE *stream) {
    print_entries(sym, [&](const std::string &line) { std::fputs(line.c_str(), stream); });
}
