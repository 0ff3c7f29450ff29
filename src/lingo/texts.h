// Looking at the texts of a translation source, and the quoting that its file formats share.
#pragma once

#include "base/formats/lingo_source.h"

#include <array>
#include <cstdio>

// `indent` blanks, two more, and the text in quotes as the tokenizer reads it back.
void misc_write_lingo_string(std::FILE *stream, int indent, cstr text);
// Trims the white space at the end of the text. Lines that become empty stay.
void misc_remove_empty_lines(lingo_entry_t &entry);

// The names of the first two languages that are marked for editing; empty for one that is missing.
using lingo_pair = std::array<std::string, 2>;
lingo_pair misc_select_edit_lingo(const lingo_source_t &source);
// Null when the item has no text entry in that language.
const lingo_entry_t *misc_select_lingo_entry(const item_t &item, const std::string &language);
// Whether a line of the entry holds the lower-case word, in any case.
bool misc_search_in_lingo_entry(const lingo_entry_t *entry, std::string_view word);
// Whether the entry is missing or only white space.
bool misc_search_empty_in_lingo_entry(const lingo_entry_t *entry);

namespace ktl {

std::string lingo_entry_text(const lingo_entry_t &entry);
// An edited text as the lines of an entry: each with its line break but the last, without blank ones at the
// end.
std::vector<std::string> lingo_entry_lines(std::string_view text);

// Makes the changes that led from `before` to `after`, and no others, in a source that somebody else has
// changed meanwhile. `after` was edited: it has the same items. The texts that both have changed, as they
// were in `source`; they are in `before` now, so that who has read them can insist.
[[nodiscard]] std::vector<std::string>
lingo_repeat_changes(lingo_source_t &before, const lingo_source_t &after, lingo_source_t &source);

// Which items a translator wants to see.
class lingo_filter {
public:
    // All of `words`, which are separated by blanks, must stand in an item's name or in one of its two texts.
    lingo_filter(lingo_pair languages, std::string_view words, bool only_untranslated);
    bool shows(const item_t &item) const;

private:
    lingo_pair languages_;
    std::vector<std::string> words_;
    bool only_untranslated_;
};

} // namespace ktl
