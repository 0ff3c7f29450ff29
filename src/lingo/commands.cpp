/*
 * Turns the words of the command line into calls. dispatch() takes words off the front: options
 * are applied to lingo_global or skipped and the loop goes on, while a command gets the words that
 * are left and its status ends the run. The spans are passed by value, so a function that takes
 * words shortens only its own view, and the strings stay with the caller. lingo_edit() puts the
 * set-up and the closing of the log around this.
 */
#include "lingo/commands.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "lingo/check.h"
#include "lingo/export.h"
#include "lingo/source_writer.h"

#include <algorithm>

namespace {

using words_t = std::span<const std::string>;

const std::string rule(63, '-');

bool is_one_of(const std::string &word, std::initializer_list<std::string_view> choices) {
    return std::ranges::count(choices, word);
}

// There must be a word left. The reference is to the caller's string, so it stays good after the
// span has moved on.
const std::string &take(words_t &words) {
    const std::string &word = words.front();
    words = words.subspan(1);
    return word;
}

// These three return the status that they are given.
int usage(int status) {
    // Passed four times, once for each %s; the last one prints only the first 43 of the 63 dashes.
    const char *line = rule.c_str();
    std::printf("\nusage :\n%s\nlingo [options] [commands]\n\n"
                "options:\n%s\n--help   - Display this help\n\n"
                "commands:\n%s\n"
                "compile         - Compile lingo src file to language file/s (default)\n"
                "check           - Check language file\n"
                "edit lingosrc    - Gui\n"
                "convert [options] src.lingo-src dst.lingo-src\n"
                "options:\n%.43s\n-only-used  - Write only used items\n",
                line, line, line, line);
    return status;
}

int check_usage(int status) {
    std::printf("\nusage :\n%s\nlingo check [options] lingo_file c_file\n\n"
                "options:\n%s\nhelp\t\t-\tDisplay this help\nverbose \t-\tVerbose\n\n\n",
                rule.c_str(), rule.c_str());
    return status;
}

int compile_usage(int status) {
    std::printf("\nusage :\n%s\nlingo compile [options] lingo_src_file\n\n"
                "options:\n%s\n-?\t\t-\tDisplay this help\n-h\t\t-\tDisplay this help\n"
                "-help\t\t-\tDisplay this help\n-dst-dir\t-\tDestination directory\n",
                rule.c_str(), rule.c_str());
    return status;
}

int check(words_t words) {
    LogPrint(1, "lingo_edit: check\n");
    if (!words.empty() && words[0] == "--help")
        return check_usage(0);
    // One option at most is skipped. After it the first word is the source and the others are the
    // paths to search, so fewer than two words are answered with the usage and status 1.
    if (!words.empty() && is_one_of(words[0], {"--verbose", "--recursive", "---v", "---r"}))
        take(words);
    return words.size() < 2 ? check_usage(1) : lingo_check(words[0], words.subspan(1));
}

int compile_lingo_file(words_t words) {
    if (words.empty())
        return usage(1);
    std::optional<std::string> folder;
    // The last word is always left as the source file. With more than one word present, the option
    // is sure to have a word after it, so the second take() cannot run dry. "-dst-dir out
    // a.lingo-src" leaves one word; "-dst-dir out" leaves none and ends in the usage below.
    while (words.size() > 1) {
        const std::string &option = take(words);
        if (option != "-dst-dir")
            return compile_usage(is_one_of(option, {"-h", "-?", "-help"}) ? 0 : 1);
        folder = take(words);
    }
    if (words.empty())
        return compile_usage(1);
    const std::unique_ptr<lingo_source_t> source = lingo_read_file(words[0]);
    // Without -dst-dir the folder is empty, and the choice of the destination is left to
    // split_file().
    return source ? split_file(*source, folder) : 1;
}

int convert(words_t words) {
    lingo_write_options options;
    // All these words are accepted before the two files, but only -only-used and -compact set
    // anything. The first word outside the list is the source.
    while (!words.empty()
           && is_one_of(words[0], {"-only-used", "-compact", "oformat", "check", "split", "compile", "edit",
                                   "excel", "unicode", "-tvk", "tvk", "-tvk2", "tvk2", "-output-lingo-1",
                                   "-output-lingo-2", "-log", "log", "convert"})) {
        const std::string &option = take(words);
        // With |= a later option does not switch off what an earlier one has set.
        options.only_used |= option == "-only-used";
        options.compact |= option == "-compact";
    }
    // One word left means that the source is there and the destination is missing.
    if (words.size() < 2) {
        std::printf("ERROR: missing %s file\n", words.empty() ? "src" : "dst");
        return usage(1);
    }
    const std::unique_ptr<lingo_source_t> source = lingo_read_file(words[0]);
    if (!source)
        std::printf("ERROR: read %s\n", words[0].c_str());
    else if (lingo_write_file(words[1], *source, options) != 0)
        std::printf("ERROR: write %s\n", words[1].c_str());
    else
        return 0;
    return 1;
}

// The two languages that may follow the files change nothing: the list holds keys only.
int excel(words_t words) {
    // The test for an empty list comes first because take() needs a word. It also removes
    // "unicode", so that the source is words[0] from here on and the output file words[1].
    if (words.empty() || take(words) != "unicode")
        return usage(1);
    const std::unique_ptr<lingo_source_t> source =
        lingo_read_file(words.empty() ? "unknown.lingo-src" : words[0]);
    return source ? to_excel_unicode_text(*source, words.size() < 2 ? "unknown.slk" : words[1]) : usage(1);
}

int dispatch(words_t words, const lingo_editor &edit) {
    if (words.empty())
        return edit(std::nullopt);
    if (is_one_of(words[0], {"-?", "/?", "/help", "-help", "help", "--help"}))
        return usage(0);
    // Each command returns, so options have effect only when they stand before it:
    // "-output-lingo-1 x check ..." sets language1 and then checks.
    while (!words.empty()) {
        const std::string &word = take(words);
        if (word == "check")
            return check(words);
        if (word == "split" || word == "compile")
            return compile_lingo_file(words);
        if (word == "convert")
            return convert(words);
        if (word == "excel")
            return excel(words);
        // Without a file the usage is printed and the editor is opened all the same; the status is
        // the editor's.
        if (word == "edit" && words.empty()) {
            usage(0);
            return edit(std::nullopt);
        }
        if (word == "edit") {
            lingo_global.source_dir = tvk_split_path(words[0]).value_or("");
            return edit(words[0]);
        }
        if (is_one_of(word, {"-tvk", "tvk", "-tvk2", "tvk2"})) {
            // "-tvk2" and "tvk2" give level 2, the other two level 1. The editor starts at once,
            // so words after this one are not read.
            lingo_global.admin_level = word.ends_with('2') ? 2 : 1;
            return edit(std::nullopt);
        }
        // As the last word it opens the editor; with words after it, it is skipped.
        if (word == "-log" || word == "log") {
            if (words.empty())
                return edit(std::nullopt);
        } else if (word == "oformat") {
            // take() removes the format's name too, so that the loop does not meet it as a
            // command.
            if (words.empty() || !is_one_of(take(words), {"gtk", "lingo"}))
                return usage(1);
        } else if (is_one_of(word, {"-output-lingo-1", "-output-lingo-2"}) && !words.empty()) {
            (word.ends_with('1') ? lingo_global.language1 : lingo_global.language2) = take(words);
        } else if (!is_one_of(word, {"unicode", "-only-used"})) {
            // An -output-lingo option that is the last word also ends here, as it has no language
            // to take.
            return usage(1);
        }
    }
    // Reached when the words were options only: nothing is run and no editor is opened.
    return 0;
}

} // namespace

int lingo_edit(words_t words, const lingo_editor &edit) {
    // Comes before dispatch(), which writes values from the command line into lingo_global.
    lingo_global_init();
    LogPrint(1, "lingo_edit: entry\n");
    const int status = dispatch(words, edit);
    LogPrint(1, "lingo_edit: exit\n");
    LogClose();
    return status;
}
