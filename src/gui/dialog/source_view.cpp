/*
 * Colours C source in a text buffer and keeps the colours right while it is edited.
 * highlight_as_c() creates the tags and hooks into insertions and deletions; each edit goes to
 * color_lines(), which recolours line by line through color_line() and next_token(). The only
 * state between edits is in the buffer itself: a line break tagged as comment tells that the next
 * line starts inside one.
 */
#include "gui/dialog/source_view.h"

#include "gui/toolkit/widget.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr const char *COMMENT = "comment", *STRING = "string", *NUMBER = "number", *KEYWORD = "keyword";

// Searched by bisection, so a new word must go in its sorted place.
constexpr std::string_view keywords[] = {
    "auto",   "break",  "case",     "char",   "const",    "continue", "default",  "do",
    "double", "else",   "enum",     "extern", "float",    "for",      "goto",     "if",
    "int",    "long",   "register", "return", "short",    "signed",   "sizeof",   "static",
    "struct", "switch", "typedef",  "union",  "unsigned", "void",     "volatile", "while"};

bool is_word_char(char c) {
    // Bytes from 0x80 up count as letters, so a word is not cut inside a UTF-8 character.
    return g_ascii_isalnum(c) || c == '_' || (c & 0x80);
}

struct token_t {
    // In bytes, not characters, and at least 1, or color_line() would never finish.
    std::size_t size;
    const char *tag = nullptr;
};

// The token at the start of the rest of a line, which is without its line end.
token_t next_token(std::string_view rest, bool &in_comment) {
    if (in_comment || rest.starts_with("/*")) {
        std::size_t end = rest.find("*/", in_comment ? 0 : 2);
        in_comment = end == rest.npos;
        return {in_comment ? rest.size() : end + 2, COMMENT};
    }
    if (rest.starts_with("//"))
        return {rest.size(), COMMENT};
    std::size_t size = 1;
    if (rest[0] == '"' || rest[0] == '\'') {
        while (size < rest.size() && rest[size] != rest[0])
            size += rest[size] == '\\' ? 2 : 1;
        return {std::min(size + 1, rest.size()), STRING};
    }
    if (!is_word_char(rest[0]))
        return {1};
    bool is_number = g_ascii_isdigit(rest[0]);
    // Letters and dots continue a number, so 0x1F and 1.5e3 are one token each, while 1e-5 splits
    // into 1e, - and 5.
    while (size < rest.size() && (is_word_char(rest[size]) || (is_number && rest[size] == '.')))
        size++;
    if (is_number)
        return {size, NUMBER};
    return {size, std::ranges::binary_search(keywords, rest.substr(0, size)) ? KEYWORD : nullptr};
}

// A line's end is coloured as a comment exactly when a comment runs on into the next line.
bool starts_in_comment(GtkTextBuffer *buffer, int line) {
    GtkTextIter before;
    gtk_text_buffer_get_iter_at_line(buffer, &before, line);
    GtkTextTag *comment = gtk_text_tag_table_lookup(gtk_text_buffer_get_tag_table(buffer), COMMENT);
    return gtk_text_iter_backward_char(&before) && gtk_text_iter_has_tag(&before, comment);
}

void color_line(GtkTextBuffer *buffer, int line, bool &in_comment) {
    GtkTextIter from, end, next_line;
    gtk_text_buffer_get_iter_at_line(buffer, &from, line);
    end = next_line = from;
    // On an empty line the call would run on to the end of the next one.
    if (!gtk_text_iter_ends_line(&end))
        gtk_text_iter_forward_to_line_end(&end);
    gtk_text_iter_forward_line(&next_line);
    gtk_text_buffer_remove_all_tags(buffer, &from, &next_line);

    // A slice has a placeholder for each embedded picture, so the characters counted here match
    // the buffer's.
    g_autofree char *text = gtk_text_iter_get_slice(&from, &end);
    for (std::string_view rest = text; !rest.empty();) {
        token_t token = next_token(rest, in_comment);
        GtkTextIter to = from;
        gtk_text_iter_forward_chars(&to, g_utf8_strlen(rest.data(), token.size));
        if (token.tag)
            gtk_text_buffer_apply_tag_by_name(buffer, token.tag, &from, &to);
        from = to;
        rest.remove_prefix(token.size);
    }
    if (in_comment)
        gtk_text_buffer_apply_tag_by_name(buffer, COMMENT, &end, &next_line);
}

// These lines, and after them as many as now start inside a comment and did not before, or the reverse.
void color_lines(GtkTextBuffer *buffer, int first, int last) {
    bool in_comment = starts_in_comment(buffer, first);
    for (int line = first; line < gtk_text_buffer_get_line_count(buffer); line++) {
        bool ended_in_comment = starts_in_comment(buffer, line + 1);
        color_line(buffer, line, in_comment);
        if (line >= last && in_comment == ended_in_comment)
            break;
    }
}

} // namespace

void ktl::set_monospace(GtkWidget *field) {
    PangoFontDescription *font = pango_font_description_from_string("Monospace 10");
    gtk_widget_modify_font(field, font);
    pango_font_description_free(font);
}

GtkWidget *ktl::monospace_view() {
    GtkWidget *view = gtk_text_view_new();
    set_monospace(view);
    gtk_text_view_set_left_margin(GTK_TEXT_VIEW(view), 4);
    return view;
}

std::string ktl::text_of(GtkTextBuffer *buffer) {
    GtkTextIter start, end;
    gtk_text_buffer_get_bounds(buffer, &start, &end);
    g_autofree char *text = gtk_text_buffer_get_text(buffer, &start, &end, TRUE);
    return text;
}

// To be called once per buffer, since tag names are unique in its table.
void ktl::highlight_as_c(GtkTextBuffer *buffer) {
    gtk_text_buffer_create_tag(buffer, COMMENT, "foreground", "#5f6979", "style", PANGO_STYLE_ITALIC,
                               nullptr);
    gtk_text_buffer_create_tag(buffer, STRING, "foreground", "#1b7a41", nullptr);
    gtk_text_buffer_create_tag(buffer, NUMBER, "foreground", "#b42d26", nullptr);
    gtk_text_buffer_create_tag(buffer, KEYWORD, "foreground", "#1f6fd6", "weight", PANGO_WEIGHT_BOLD,
                               nullptr);
    // Must run after the insertion, when `end` is behind the new text; `size` is in bytes.
    auto inserted = [buffer](GtkTextIter *end, const char *text, int size) {
        GtkTextIter start = *end;
        gtk_text_iter_backward_chars(&start, g_utf8_strlen(text, size));
        color_lines(buffer, gtk_text_iter_get_line(&start), gtk_text_iter_get_line(end));
    };
    auto deleted = [buffer](GtkTextIter *place) {
        color_lines(buffer, gtk_text_iter_get_line(place), gtk_text_iter_get_line(place));
    };
    connect(buffer, "insert-text", nullptr, inserted, true);
    connect(buffer, "delete-range", nullptr, deleted, true);
}
