/*
 * Scans source files for the texts they ask to have translated and brings the translation source
 * up to date with them. A walk collects the files, a scanner runs over the tokens of each one, and
 * a use it recognises is recorded in an index over the loaded source, which marks the item as used
 * or inserts a new one. Items start out unused, so what stays unmarked was not found in the code.
 * The source is written back only after every path has been scanned; an earlier failure leaves the
 * file as it was.
 */
#include "lingo/check.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/report.h"
#include "base/core/tvk_time.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/tvk_lex.h"
#include "base/text/tvk_text.h"
#include "lingo/code_tokens.h"
#include "lingo/source_writer.h"

#include <map>
#include <set>
#include <sys/stat.h>
#include <unordered_map>
#include <utility>

namespace {

using ktl::code_token;

// keyword_of gives either one of these or a plain token id, so the two ranges must not overlap.
enum : int {
    key_get_string = 20000, // (group, text)
    key_tooltip,            // the same
    key_text,               // the same, but also the name of a type
    key_get_str,            // (anything, group, text)
    key_get,                // (description, group, text)
    key_sym,                // (symbol, description, group, text)
    key_stop,
    key_start,
    key_app,
    key_define
};
enum : int { typ_unchanged, typ_text, typ_tooltip };

// Only names are looked up, so a string that reads "define" stays a string.
int keyword_of(const code_token &token) {
    static const tvk_keytab_t keywords = {{"lingo_get_string", key_get_string},
                                          {"lingo_tooltip", key_tooltip},
                                          {"lingo_text", key_text},
                                          {"lingo_get_str", key_get_str},
                                          {"lingo_sym_get_str", key_get_str},
                                          {"lingo_get", key_get},
                                          {"lingo_get_fmt", key_get},
                                          {"lingo_get_string_fmt", key_get},
                                          {"lingo_dummy", key_get},
                                          {"lingo_sym", key_sym},
                                          {"TVK_LANGUAGE_CHECK_STOP", key_stop},
                                          {"TVK_LANGUAGE_CHECK_START", key_start},
                                          {"TVK_LANGUAGE_APP", key_app},
                                          {"define", key_define}};
    return token.id == LEX_NAME ? keywords.find(token.text, true) : token.id;
}

// The items of a source by group and name, all unused until a use is recorded.
class usage {
public:
    // Groups of one name share the entry of the first, and of items with one id the first is the
    // one found later. The used marks are cleared on all of them, duplicates too.
    explicit usage(lingo_source_t &its_source) : source(its_source) {
        for (edit_t &group : source.groups) {
            auto &known = groups_.try_emplace(group.name, &group).first->second;
            for (item_t &item : group.items) {
                known.items.emplace(item.id, &item);
                item.used = 0;
                item.used_texts.clear();
            }
        }
    }

    item_t &record(const std::string &group, const std::string &text, const std::string &place) {
        auto &known = groups_[group];
        if (!known.group)
            known.group = &source.groups.emplace_back(edit_t{.name = group});
        // `item` refers to the slot in the map, so filling it below also makes the new item known,
        // and a second use of the same text finds it. A new item starts with its own text as the
        // entry for the default language.
        item_t *&item = known.items[text];
        std::printf("%s%s: ->%s<->%s<-\n", item ? "    found " : "not found, insert item ", place.c_str(),
                    group.c_str(), text.c_str());
        if (!item)
            item = &known.group->items.emplace_back(item_t{.id = text,
                                                           .ctime = lingo_global.start_time,
                                                           .languages = {{source.default_language, {text}}}});
        item->used = 1;
        item->used_texts.push_back(place);
        // Counts uses, not items: a text used three times adds 3. lingo_check compares it to see
        // whether a folder held anything.
        count++;
        return *item;
    }

    lingo_source_t &source;
    int count = 0;

private:
    struct known_group {
        edit_t *group = nullptr;
        std::unordered_map<std::string, item_t *> items;
    };
    // Points into the groups and items of `source`, to which record() appends, so their containers
    // must keep elements in place when they grow.
    std::unordered_map<std::string, known_group> groups_;
};

// What a file shares with the scripts in its strings.
struct scanned_file {
    std::string path;
    // Strings by the name they are defined under. A scanner for code inside a string shares them
    // with the one around it, so a define in either serves both.
    std::map<std::string, std::string> symbols;
};

class scanner {
public:
    scanner(usage &uses, scanned_file &file, std::string_view code)
        : uses_(uses), file_(file), tokens_(ktl::code_tokens(code)) {}

    void run() {
        // The table of rights holds plain strings, which its window looks up in a group of the file's name.
        const bool rights = tvk_split_file_part(file_.path) == "modes-list";
        // next() stays on the end token instead of passing it, so the token list has to end with
        // LEX_EOF.
        while (peek().id != LEX_EOF) {
            const code_token &token = next();
            switch (const int id = keyword_of(token)) {
            case '#':
                if (accept(key_define))
                    read_define();
                break;
            case LEX_STRING:
                // A call with literal arguments needs quotes, so only a string that holds one is
                // scanned as code. Its scanner sees nothing but that string, so the line numbers
                // it reports count within it.
                if (token.text.find('"') != std::string::npos)
                    scanner(uses_, file_, token.text).run();
                break;
            case key_get_string:
            case key_tooltip:
                next();
                read_use(id == key_tooltip ? typ_tooltip : typ_text);
                break;
            case key_text:
                // Both lingo_text("a", "b") and lingo_text name{"a", "b"} are uses. A parameter
                // such as `lingo_text words` has no bracket with a string behind it and is none.
                accept(LEX_NAME); // of a constant
                if ((accept('(') || accept('{')) && peek().id == LEX_STRING)
                    read_use(typ_text);
                break;
            case key_get_str:
                read_use_behind_argument();
                break;
            case key_get:
            case key_sym:
                next();
                read_described_use(id == key_sym);
                break;
            case key_stop:
                skip_to_start(token);
                break;
            case LEX_NAME:
                if (rights && (token.text == "label" || token.text == "help") && peek().id == LEX_STRING)
                    record({LEX_STRING, "modes-list", token.line}, next().text, typ_text);
            }
        }
    }

private:
    const code_token &peek() const { return tokens_[at_]; }
    const code_token &next() { return peek().id == LEX_EOF ? peek() : tokens_[at_++]; }
    bool accept(int id) {
        const bool there = keyword_of(peek()) == id;
        at_ += there;
        return there;
    }

    void complain(int number, const std::string &what) const {
        std::printf("ERROR(%d): syntax %s line %d %s\n", number, file_.path.c_str(), peek().line,
                    what.c_str());
    }
    bool expect_comma(int number) {
        const bool there = accept(',');
        if (!there)
            complain(number, "expected ','");
        return there;
    }
    const code_token *expect_string(int number, const std::string &complaint) {
        if (peek().id == LEX_STRING)
            return &next();
        complain(number, complaint);
        return nullptr;
    }

    // Strings and the names of defined ones, joined as the compiler does. None when a part is unknown.
    std::optional<std::string> read_text(int number) {
        if (peek().id != LEX_STRING && peek().id != LEX_NAME) {
            complain(number, "string or id expecetd");
            return std::nullopt;
        }
        std::string text;
        // With TITLE defined as "Scan", the tokens "New " TITLE give "New Scan". An unknown name
        // ends the reading, and the scan goes on behind it.
        while (peek().id == LEX_STRING || peek().id == LEX_NAME) {
            const code_token &part = next();
            if (part.id == LEX_STRING) {
                text += part.text;
            } else if (auto symbol = file_.symbols.find(part.text); symbol != file_.symbols.end()) {
                text += symbol->second;
            } else {
                warn_unknown(part);
                return std::nullopt;
            }
        }
        return text;
    }

    // Only a string directly behind the name counts. It is looked at, not taken, so run() meets it
    // next and can still scan it for code. Of two definitions of one name the first stays.
    void read_define() {
        if (accept(key_app))
            return read_app();
        if (!accept(LEX_NAME) || peek().id != LEX_STRING)
            return;
        const std::string &name = tokens_[at_ - 1].text;
        if (!file_.symbols.emplace(name, peek().text).second)
            std::printf("symtab_add: duplicate key >%s<\n", name.c_str());
    }

    void read_app() {
        const code_token *first = expect_string(7, "missing first string ");
        if (!first)
            return;
        // `first_length` tells where the first literal of a joined token ends: "ab" "cd" gives the
        // text abcd with length 2, so the app becomes ab:cd. When nothing follows the first, a
        // defined name has to supply the second part.
        std::string second = first->text.substr(first->first_length);
        if (second.empty() && peek().id != LEX_NAME)
            return complain(8, "string or id expecetd");
        if (second.empty()) {
            const code_token &name = next();
            if (!file_.symbols.contains(name.text))
                return warn_unknown(name);
            second = file_.symbols[name.text];
        }
        uses_.source.app = first->text.substr(0, first->first_length) + ':' + second;
    }

    void warn_unknown(const code_token &name) const {
        std::printf("WARNING: syntax %s line %d symbol not found\n", file_.path.c_str(), name.line);
    }

    // The scan goes on at the first argument, which may hold calls of its own.
    void read_use_behind_argument() {
        if (!accept('('))
            return;
        // In lingo_get_str(f(a, b), "g", "t") the comma inside f lies at depth 1 and is passed
        // over; the next one, at depth 0, leads to the group. A closing parenthesis at depth 0
        // ends the call without a use. Going back afterwards lets run() find uses inside the first
        // argument.
        const std::size_t argument = at_;
        for (int depth = 0; depth >= 0 && peek().id != LEX_EOF;) {
            const int id = next().id;
            depth += (id == '(' || id == '{') - (id == ')' || id == '}');
            if (id == ',' && depth == 0) {
                read_use(typ_text);
                break;
            }
        }
        at_ = argument;
    }

    void read_use(int typ) {
        // The group has to be a literal, whereas the text may also be put together from defined
        // names. After a complaint nothing is recorded and the scan goes on where it stands.
        const code_token *group = expect_string(9, ktl::format("missing group string  ID %d", peek().id));
        if (group && expect_comma(10))
            if (const std::optional<std::string> text = read_text(11))
                record(*group, *text, typ);
    }

    void read_described_use(bool with_symbol) {
        // accept(LEX_NAME) refuses keywords, so a symbol that is itself called lingo_sym needs the
        // second test.
        if (with_symbol && !accept(LEX_NAME) && !accept(key_sym))
            return complain(12, ktl::format("missing symbol id ID(%d)", peek().id));
        if (with_symbol && !expect_comma(13))
            return;
        const code_token *description = expect_string(14, "missing description");
        if (!description || !expect_comma(16))
            return;
        const code_token *group = expect_string(17, "missing group string ");
        if (group && expect_comma(18))
            if (const std::optional<std::string> text = read_text(19))
                record(*group, *text, typ_unchanged, description);
    }

    void record(const code_token &group, const std::string &text, int typ,
                const code_token *description = nullptr) {
        if (group.text == "%s")
            return; // the format of code that writes such calls
        item_t &item = uses_.record(group.text, text,
                                    ktl::format("%05d:%s", group.line, tvk_path_to_unix(file_.path).c_str()));
        // Of several uses, the last one that states a type decides it, and the same goes for the
        // description. Uses without one leave what is there.
        if (typ != typ_unchanged)
            item.typ = typ;
        if (description)
            item.description = cstr(description->text).not_empty();
    }

    void skip_to_start(const code_token &stop) {
        std::printf("language_check stop file >%s< line >%d<\n", file_.path.c_str(), stop.line);
        // Without a start marker the rest of the file is skipped, or the rest of the string when
        // the code lies in one.
        while (peek().id != LEX_EOF && keyword_of(peek()) != key_start)
            next();
        if (peek().id != LEX_EOF)
            std::printf("language check start file >%s< line >%d<\n", file_.path.c_str(), next().line);
    }

    usage &uses_;
    scanned_file &file_;
    std::vector<code_token> tokens_;
    std::size_t at_ = 0;
};

bool holds_texts(const std::string &name) {
    constexpr const char *endings[] = {".c", ".cpp", ".h", ".scr", ".ktl-scr", ".ktl-signals"};
    constexpr const char *names[] = {"ktl-hotkeys",      "pad-hotkeys", "tool-hotkeys", "page-index-script",
                                     "job-index-script", "modes-list",  "job",          "functions"};
    return std::ranges::any_of(endings, [&](const char *ending) { return name.ends_with(ending); })
           || std::ranges::count(names, name) || name.starts_with("predefined-");
}

// Finds the files to scan.
struct folder_walk {
    std::vector<std::string> files;
    std::set<std::pair<dev_t, ino_t>> seen; // links can lead in a circle
    bool complete = true;

    void add(const std::string &folder) {
        struct stat about = {};
        // Device and inode identify a folder whatever path leads to it. `seen` is kept over all
        // paths of a run, so a folder is walked once.
        if (stat(folder.c_str(), &about) == 0 && !seen.emplace(about.st_dev, about.st_ino).second)
            return;
        std::optional<std::vector<std::string>> names = dir_list(folder);
        if (!names) {
            ktl::report("_check_rec: ERROR(1) open >%s<\n", folder.c_str());
            // Only noted here, so that the walk goes on and reports other folders that cannot be
            // read; lingo_check fails on it afterwards.
            complete = false;
            return;
        }
        std::ranges::sort(*names); // new items in the same order on every machine
        for (const std::string &name : *names) {
            const std::string path = folder + '/' + name;
            if (stat(path.c_str(), &about) == 0 && S_ISDIR(about.st_mode))
                add(path);
            else if (holds_texts(name))
                files.push_back(path);
        }
    }
};

bool check_c_file(usage &uses, const std::string &path) {
    std::printf("check c file >%s<\n", path.c_str());
    const std::optional<std::string> code = tvk_read_file_to_mem(path);
    if (!code) {
        std::printf("ERROR(4): unable to open file %s\n", path.c_str());
        return false;
    }
    scanned_file file{path};
    scanner(uses, file, *code).run();
    return true;
}

std::unique_ptr<lingo_source_t> read_or_begin(cstr source_file) {
    std::printf("check: read file >%s<\n", source_file.c_str());
    // Only a file that does not exist begins an empty source. After another error, such as a
    // missing permission, reading is tried instead, because taking the file for absent could end
    // in writing a new one over it.
    if (struct stat about; stat(source_file.c_str(), &about) == 0 || errno != ENOENT)
        return lingo_read_file(source_file);
    std::puts("check: WARNING no group");
    return std::make_unique<lingo_source_t>();
}

} // namespace

int lingo_check(cstr source_file, std::span<const std::string> paths) {
    const std::unique_ptr<lingo_source_t> source = read_or_begin(source_file);
    if (!source) {
        std::printf("ERROR: read %s\n", source_file.c_str());
        return 1;
    }
    source->ctime = std::uint32_t(std::time(nullptr));
    source->create_date = sprintf_date("%Y-%m-%d %H:%M:%S", source->ctime);

    // Has to come before the scan, since it clears the used marks that were loaded.
    usage uses(*source);
    folder_walk walk;
    for (const std::string &path : paths) {
        std::printf("check: check directory >%s<\n", path.c_str());
        struct stat about;
        const bool is_file = stat(path.c_str(), &about) == 0 && S_ISREG(about.st_mode);
        // A folder has to add at least one use: a count of 40 before and 40 after ends the run. A
        // file named directly may hold none.
        const int count_before = uses.count;
        if (is_file)
            walk.files.push_back(path);
        else
            walk.add(path);
        // Emptying the list here keeps the files of one path from being scanned again with the
        // next.
        for (const std::string &file : std::exchange(walk.files, {}))
            if (!check_c_file(uses, file))
                return 1;
        // What lies in another folder than the one meant would be marked as unused, and its translations
        // dropped.
        if (!walk.complete || (!is_file && uses.count == count_before)) {
            std::printf("ERROR: no text found in %s, nothing is changed\n", path.c_str());
            return 1;
        }
    }
    return lingo_write_file(source_file, *source) == 0 ? 0 : 1;
}
