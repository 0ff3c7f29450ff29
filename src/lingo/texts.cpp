/*
 * Works on the texts of items: prints, trims and searches single entries, converts them between
 * lines and one string, carries edits from one copy of a source into another, and decides which
 * items a filter shows. Entries are found by language name, and a missing one is passed on as
 * null, which the search functions accept. Carrying edits over compares entries as joined strings,
 * so a different division into lines does not count as a change.
 */
#include "lingo/texts.h"

#include "base/core/ascii.h"
#include "base/text/lex_text.h"

#include <algorithm>
#include <sstream>

namespace {

constexpr const char *white_space = " \t\n\v\f\r";

// Also true for a line without any characters.
bool is_blank(const std::string &line) {
    return line.find_first_not_of(white_space) == line.npos;
}

// Only the text is lowered here; the word must already be in lower case, as the filter's
// constructor makes it.
bool holds(std::string_view text, std::string_view lower_word) {
    return ktl::to_lower(text).find(lower_word) != std::string::npos;
}

} // namespace

// The indent comes on top of two fixed blanks: 2 puts four before the quote. No line break
// follows; callers add their own where they want one.
void misc_write_lingo_string(std::FILE *stream, int indent, cstr text) {
    std::fprintf(stream, "%*s  \"%s\"", indent, "", lex_esc_str(text).c_str());
}

// Goes up from the end and stops at the first line with text. Blank lines on the way become empty
// strings but stay in the list, and lines above are untouched: "a \n", "b \n", " \n" becomes "a
// \n", "b", "".
void misc_remove_empty_lines(lingo_entry_t &entry) {
    for (auto line = entry.lines.rbegin(); line != entry.lines.rend(); ++line) {
        line->erase(line->find_last_not_of(white_space) + 1);
        if (!line->empty())
            return;
    }
}

// Takes the first two flagged languages in the order of the source. Names left empty find no entry
// in misc_select_lingo_entry().
lingo_pair misc_select_edit_lingo(const lingo_source_t &source) {
    lingo_pair names;
    std::size_t count = 0;
    for (const lingo_t &language : source.languages)
        if (language.flag && count < names.size())
            names[count++] = language.language;
    return names;
}

// The pointer leads into the item's own list and is valid only until that list changes.
const lingo_entry_t *misc_select_lingo_entry(const item_t &item, const std::string &language) {
    auto entry = std::ranges::find(item.languages, language, &lingo_entry_t::language);
    return language.empty() || entry == item.languages.end() ? nullptr : &*entry;
}

// A word has to lie within one line; one that is split across two is not found.
bool misc_search_in_lingo_entry(const lingo_entry_t *entry, std::string_view word) {
    return entry && std::ranges::any_of(entry->lines, [&](const auto &line) { return holds(line, word); });
}

bool misc_search_empty_in_lingo_entry(const lingo_entry_t *entry) {
    return !entry || std::ranges::all_of(entry->lines, is_blank);
}

namespace ktl {

std::string lingo_entry_text(const lingo_entry_t &entry) {
    std::string text;
    for (const std::string &line : entry.lines)
        text += line;
    return text;
}

// Each line keeps its break, so that lingo_entry_text() can join them without separators.
std::vector<std::string> lingo_entry_lines(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        // Without a break the search gives the largest value, and the minimum selects the whole
        // rest. For "ab\ncd" the lengths are 3 and 2.
        std::size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
        lines.emplace_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    // Blank lines at the end go first, then the break of the last remaining line, whose trailing
    // spaces stay: "a \n\n" gives "a ".
    while (!lines.empty() && is_blank(lines.back()))
        lines.pop_back();
    if (!lines.empty())
        lines.back().erase(lines.back().find_last_not_of("\r\n") + 1);
    return lines;
}

namespace {

// The one with that name, else a new one at the end.
template <class List, class Name>
auto &named(List &list, Name name, const std::string &wanted) {
    // The member pointer serves both to compare and to set the name. The reference lasts until the
    // list grows.
    const auto found = std::ranges::find(list, wanted, name);
    if (found != list.end())
        return *found;
    auto &added = list.emplace_back();
    added.*name = wanted;
    return added;
}

void repeat_changes(const std::vector<lingo_t> &before, const std::vector<lingo_t> &after,
                    std::vector<lingo_t> &languages) {
    for (const lingo_t &old : before)
        if (!std::ranges::count(after, old.language, &lingo_t::language))
            std::erase_if(languages, [&](const lingo_t &each) { return each.language == old.language; });
    // A definition that is new or differs in what its comparison covers replaces the whole one in
    // the target; an unchanged one is left alone, so changes made there survive.
    for (const lingo_t &language : after)
        if (!std::ranges::count(before, language))
            named(languages, &lingo_t::language, language.language) = language;
}

} // namespace

// `before` is the state that the edits started from, `after` holds the edits and `source` receives
// them. The result lists the texts in `source` that were overwritten although they matched neither
// state.
std::vector<std::string> lingo_repeat_changes(lingo_source_t &before, const lingo_source_t &after,
                                              lingo_source_t &source) {
    std::vector<std::string> theirs;
    repeat_changes(before.languages, after.languages, source.languages);
    if (after.default_language != before.default_language)
        source.default_language = after.default_language;
    if (after.whatsnew != before.whatsnew)
        source.whatsnew = after.whatsnew;
    // Groups and items of `before` are walked in step with those of `after`, so both must have the
    // same ones in the same order. `source` is searched by name and may differ.
    auto old_group = before.groups.begin();
    for (const edit_t &group : after.groups) {
        auto old = old_group++->items.begin();
        for (const item_t &item : group.items) {
            // Looked up only on a change, so that unchanged items are not added to `source`.
            auto target = [&]() -> item_t & {
                return named(named(source.groups, &edit_t::name, group.name).items, &item_t::id, item.id);
            };
            for (auto texts : {&item_t::languages, &item_t::comments})
                for (const lingo_entry_t &entry : item.*texts) {
                    // May add an empty entry to `before`; that extends only the item's list of
                    // texts, so the iterators over items and groups stay valid.
                    lingo_entry_t &shown = named((*old).*texts, &lingo_entry_t::language, entry.language);
                    const std::string was = lingo_entry_text(shown), typed = lingo_entry_text(entry);
                    if (typed == was)
                        continue;
                    lingo_entry_t &now = named(target().*texts, &lingo_entry_t::language, entry.language);
                    const std::string text = lingo_entry_text(now);
                    // With "Open" before, "Close" typed and "Shut" in the source, "Shut" is
                    // returned and "Close" stored. `before` takes "Shut", so a repeat against a
                    // source still holding it does not report it again. This must precede the
                    // assignment below, which overwrites it.
                    if (!text.empty() && text != was && text != typed) {
                        theirs.push_back(text);
                        shown.lines = now.lines;
                    }
                    now.lines = entry.lines;
                }
            for (auto mark : {&item_t::ready, &item_t::changed})
                if (item.*mark != (*old).*mark)
                    target().*mark = item.*mark;
            old++;
        }
    }
    return theirs;
}

lingo_filter::lingo_filter(lingo_pair languages, std::string_view words, bool only_untranslated)
    : languages_(std::move(languages)), only_untranslated_(only_untranslated) {
    // Splits at white space. Without words every item passes the word test.
    std::istringstream in(to_lower(words));
    for (std::string word; in >> word;)
        words_.push_back(word);
}

bool lingo_filter::shows(const item_t &item) const {
    const lingo_entry_t *entries[] = {misc_select_lingo_entry(item, languages_[0]),
                                      misc_select_lingo_entry(item, languages_[1])};
    // One empty or missing entry of the two is enough for an item to count as untranslated.
    if (only_untranslated_ && std::ranges::none_of(entries, misc_search_empty_in_lingo_entry))
        return false;
    // All words must occur in the same entry, though in any of its lines; the id below is tested
    // likewise on its own. Words spread over both languages do not match.
    auto has_all_words = [&](const lingo_entry_t *entry) {
        return std::ranges::all_of(words_,
                                   [&](auto &word) { return misc_search_in_lingo_entry(entry, word); });
    };
    return std::ranges::all_of(words_, [&](auto &word) { return holds(item.id, word); })
           || std::ranges::any_of(entries, has_all_words);
}

} // namespace ktl
