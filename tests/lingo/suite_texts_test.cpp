// The translation source of the suite itself. docs/translation.md tells how to mend what these tests find.
#include "base/core/ascii.h"
#include "base/text/tvk_lex.h"
#include "gui/signals/signal_properties.h"
#include "lingo/code_tokens.h"
#include "lingo/texts.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <gdk/gdk.h>
#include <gtest/gtest.h>
#include <regex>
#include <set>

namespace {

using namespace ktl::test;

const std::string source_file = KTL_SOURCE_DIR "/share/ktl.lingo-src";

// Reads the catalogues as installed below KTL_ROOT_DIR, while source_file is the one in the source
// tree. The language is the name of a folder.
std::unique_ptr<lingo_catalogue_t> catalogue(const std::string &language) {
    return lingo_new(KTL_ROOT_DIR "/share/languages/" + language);
}

// Gives "group:id" for the items in use. The file must be readable, as the result of
// lingo_read_file() is used unchecked.
std::set<std::string> keys_of(const std::string &file) {
    std::set<std::string> keys;
    const std::unique_ptr<lingo_source_t> source = lingo_read_file(file);
    for (const edit_t &group : source->groups)
        for (const item_t &item : group.items)
            if (item.used)
                keys.insert(group.name + ':' + item.id);
    return keys;
}

// Conversions and symbols, in their order. A conversion with a number, such as "%2$s", has that place.
std::vector<std::string> placeholders(const std::string &text) {
    // Finds symbols in capitals between two percent signs, and conversions with an optional place
    // and width. "%%" is found as well. A place has one digit, so the plain sorting below puts
    // places in the right order.
    static const std::regex pattern("%[A-Z_]+%|%([0-9][$])?[0-9]*[a-z%]");
    std::vector<std::string> found{std::sregex_token_iterator(text.begin(), text.end(), pattern), {}};
    if (text.find('$') != text.npos)
        std::ranges::sort(found);
    // The place has done its work by now and is cut out. "%2$s of %1$d" gives "%2$s", "%1$d", is
    // sorted to "%1$d", "%2$s", and ends as "%d", "%s". This equals the list of an id with "%d"
    // before "%s". The size is tested first, so that index 2 exists.
    for (std::string &placeholder : found)
        if (placeholder.size() > 3 && placeholder[2] == '$')
            placeholder.erase(1, 2);
    return found;
}

TEST(SuiteTexts, SourceHoldsEveryTextOfTheTree) {
    const temp_dir dir;
    // Collects the texts of the tree anew into a temporary file, so the stored source stays as it
    // is.
    const tool_result update = run_tool({KTL_SOURCE_DIR "/src/lingo/update_source.sh", KTL_BIN_DIR "/lingo",
                                         KTL_ROOT_DIR "/scripte/ktl.ktl-signals", dir / "now"});
    ASSERT_EQ(update.status, 0) << update.output;
    const std::set<std::string> stored = keys_of(source_file);
    // Compared in one direction: a text of the tree that is not stored fails, a stored one that
    // the tree no longer has does not.
    for (const std::string &key : keys_of(dir / "now"))
        EXPECT_TRUE(stored.contains(key)) << "build the target 'translations' for " << key;
}

// The id is the measure for both languages, English too, since the code passes its arguments in
// the order of the id. Items that are not in use are checked as well.
TEST(SuiteTexts, EveryTextIsTranslatedWithItsPlaceholders) {
    const std::unique_ptr<lingo_source_t> source = lingo_read_file(source_file);
    for (const edit_t &group : source->groups)
        for (const item_t &item : group.items)
            for (const char *language : {"english", "german"}) {
                const lingo_entry_t *entry = misc_select_lingo_entry(item, language);
                // Has to come before the comparison, which dereferences the entry.
                if (misc_search_empty_in_lingo_entry(entry))
                    ADD_FAILURE() << "no " << language << " text for " << group.name << ':' << item.id;
                else
                    EXPECT_EQ(placeholders(ktl::lingo_entry_text(*entry)), placeholders(item.id)) << item.id;
            }
}

TEST(SuiteTexts, CataloguesAreInstalled) {
    const auto english = catalogue("english"), german = catalogue("german");
    // The id is a key and is looked up letter by letter, its misspelling included. The English
    // catalogue is what puts it right for the reader.
    EXPECT_STREQ(lingo_get_str(english.get(), "common", "Disbled"), "Disabled");
    EXPECT_STREQ(lingo_get_str(german.get(), "language-codes-639-2", "deu"), "Deutsch");
    EXPECT_STREQ(lingo_get_str(german.get(), "name", "duplicate symbol "), "doppeltes Symbol ");
    // From the built signal file, and from a definition file.
    EXPECT_STREQ(lingo_get_str(german.get(), "ktl-signals", "Single scan"), "Einzelscan");
    EXPECT_STREQ(lingo_get_str(german.get(), "predefined", "Shelf mark"), "Signatur");
}

// A label lies in the braces of its item, and those in the braces of its menu.
TEST(SuiteTexts, MnemonicsAreUniqueInEveryMenu) {
    int seen = 0;
    for (const char *language : {"english", "german"}) {
        const auto texts = catalogue(language);
        for (const auto &script : std::filesystem::directory_iterator(KTL_SOURCE_DIR "/share/scripte")) {
            if (!script.path().string().ends_with("-menu.ktl-scr"))
                continue;
            const std::vector<ktl::code_token> tokens = ktl::code_tokens(read_file(script.path()));
            // A stack with one set of letters for each open brace, and one for the outside.
            // Closing a brace drops its set, so two menus side by side may use the same letter.
            std::vector<std::set<char>> taken(1);
            std::set<char> in_bar, alt_keys; // a title of the bar would take the key from a command
            for (std::size_t i = 0; i < tokens.size(); i++) {
                if (tokens[i].id == '{')
                    taken.emplace_back();
                if (tokens[i].id == '}')
                    taken.pop_back();
                // Notes the commands of the script that are reached by Alt and an ASCII key. Other
                // key values would not fit into a char.
                if (const auto &signal = script_signal_get_properties(tokens[i].text);
                    signal.modifier == GDK_MOD1_MASK && signal.key < 128)
                    alt_keys.insert(char(signal.key));
                if (tokens[i].id != LEX_NAME || tokens[i].text != "lingo_get_string")
                    continue;
                // The call has the tokens name, bracket, group, comma, id. Counted from the name,
                // the group is at 2 and the id at 4.
                const std::string label =
                    lingo_get_str(texts.get(), tokens[i + 2].text.c_str(), tokens[i + 4].text.c_str());
                // The letter after the underscore is the mnemonic, so "Sa_ve" takes 'v'. Labels
                // without an underscore take none.
                if (const std::size_t mark = label.find('_'); mark != label.npos) {
                    // The last set belongs to the item itself, the one before it to the menu that
                    // the item shares with others. insert() gives false when the letter is already
                    // taken there.
                    EXPECT_TRUE(taken.end()[-2].insert(ktl::to_lower(label[mark + 1])).second)
                        << script.path().filename() << ": " << label;
                    // Three sets are the outside, the bar and a title. The letters of the bar are
                    // copied now, because its set is gone when the script has been read.
                    if (taken.size() == 3)
                        in_bar = taken[1];
                    seen++;
                }
            }
            for (const char key : in_bar)
                EXPECT_FALSE(alt_keys.contains(key))
                    << language << script.path().filename() << ": Alt+" << key;
        }
    }
    // Without this the test would also pass if no menu or no label were found.
    EXPECT_GT(seen, 100);
}

} // namespace
