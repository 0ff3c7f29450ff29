/*
 * Parses a form script by recursive descent into a tree of form_item. read_form_items() sets up
 * the lexer and an unnamed root; read_body() takes one statement after the other and read_child()
 * opens a nested item, whose content goes through read_body() again. The lexer is the state they
 * share, and take() moves it on only when the wanted token is next. A syntax error at any depth is
 * handed up to the top, so the caller gets a whole tree or none.
 */
#include "job/form_items.h"

#include "base/core/numbers.h"
#include "base/text/lex_text.h"

namespace ktl {

namespace {

// The high start keeps these ids apart from character codes such as '{', which take() compares in
// the same way.
enum : int { WORD_ITEM = 20000, WORD_VARIABLE, WORD_VERSION, WORD_LINGO, WORD_SKIPPED };

const tvk_keytab_t keywords = {{"item", WORD_ITEM},
                               {"attribute", WORD_ITEM},
                               {"variable", WORD_VARIABLE},
                               {"version", WORD_VERSION},
                               {"lingo_get", WORD_LINGO},
                               {"lingo_get_string", WORD_LINGO},
                               {"no_check", WORD_SKIPPED},
                               {"TVK_LANGUAGE_CHECK_STOP", WORD_SKIPPED},
                               {"TVK_LANGUAGE_CHECK_START", WORD_SKIPPED}};

constexpr int deepest_nesting = 100;

// A token that does not fit stays in place, so callers can try one alternative after the other.
bool take(tvk_lex_t &lex, int id) {
    return tvk_token_look_ahead(lex).id == id && tvk_next_token(lex).id == id;
}

std::optional<std::string> read_name(tvk_lex_t &lex) {
    if (take(lex, LEX_NAME) || take(lex, LEX_STRING))
        return tvk_current_token(lex).lexeme;
    return std::nullopt;
}

// Gives the value as text whatever its kind: '-' followed by 5 becomes "-5", and a float keeps its
// spelling.
std::optional<std::string> read_value(tvk_lex_t &lex) {
    std::string sign = take(lex, '-') ? "-" : "";
    if (take(lex, WORD_LINGO))
        return tvk_lex_lingo_get_string(lex);
    if (take(lex, LEX_FLOAT))
        return sign + tvk_current_token(lex).lexeme;
    if (std::optional<unsigned> number = lex_get_int(lex))
        return sign + std::to_string(*number);
    std::optional<std::string> text = read_name(lex);
    // Only the bare word NULL means empty; a quoted "NULL" stays text. The token is looked at
    // before lex_get_concat_str() can move the lexer on.
    if (text == "NULL" && tvk_current_token(lex).id == LEX_NAME)
        return "";
    return text ? std::optional(*text + lex_get_concat_str(lex).value_or("")) : std::nullopt;
}

bool read_attribute(tvk_lex_t &lex, form_item &item) {
    std::optional<std::string> name = read_name(lex);
    std::optional<std::string> value = name && take(lex, '=') ? read_value(lex) : std::nullopt;
    if (value)
        item.attributes.emplace(*name, *value); // of two the first one counts
    return value && take(lex, ';');
}

bool read_body(tvk_lex_t &lex, form_item &item, int depth);

bool read_child(tvk_lex_t &lex, form_item &parent, int depth) {
    while (take(lex, WORD_SKIPPED)) {
    }
    std::optional<std::string> element = read_name(lex);
    // Bounds the recursion, and with it the stack, for endlessly nested input. Items at the top
    // have depth 0, so 101 levels pass and the next one is an error.
    if (!element || depth > deepest_nesting)
        return false;
    // An item without an id of its own takes its element name. The reference to back() stays valid
    // while the body is read, since that adds only to the child's own children.
    parent.children.push_back({*element, read_name(lex).value_or(*element)});
    return take(lex, '{') && read_body(lex, parent.children.back(), depth + 1);
}

bool read_body(tvk_lex_t &lex, form_item &item, int depth) {
    // The end of the input closes a body as well as '}' does, because the root has no braces
    // around it.
    while (!take(lex, '}') && tvk_token_look_ahead(lex).id != LEX_EOF) {
        bool good = true;
        // Variables and versions are read past and leave nothing in the tree. What starts with
        // none of the keywords has to be an attribute.
        if (take(lex, WORD_ITEM))
            good = read_child(lex, item, depth);
        else if (take(lex, WORD_VARIABLE))
            good = take(lex, LEX_STRING) && take(lex, LEX_STRING) && take(lex, ';');
        else if (take(lex, WORD_VERSION))
            tvk_next_token(lex);
        else if (!take(lex, WORD_SKIPPED))
            good = read_attribute(lex, item);
        if (!good)
            return false;
    }
    return true;
}

} // namespace

std::string form_item::text(cstr name) const {
    auto found = attributes.find(name.str());
    return found == attributes.end() ? "" : found->second;
}

int form_item::number(cstr name, int otherwise) const {
    return read_c_int(text(name), 10).value_or(otherwise);
}

// Tests an item before its children, and its whole subtree before the next sibling. The item it is
// called on is not tested. The result points into the tree, so it must not outlive it.
const form_item *form_item::find(const std::function<bool(const form_item &)> &fits) const {
    for (const form_item &child : children)
        if (const form_item *found = fits(child) ? &child : child.find(fits))
            return found;
    return nullptr;
}

std::optional<form_item> read_form_items(std::string_view script) {
    std::unique_ptr<tvk_lex_t> lex = tvk_lex_new(&keywords, LEX_ESCAPES | LEX_SKIP_LF | LEX_LINE_MARKERS);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(script));
    // Attributes that stand outside of any item end up in the root itself.
    form_item root;
    return read_body(*lex, root, 0) ? std::optional(std::move(root)) : std::nullopt;
}

} // namespace ktl
