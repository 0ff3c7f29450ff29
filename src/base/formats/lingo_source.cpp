#include "base/formats/lingo_source.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_lex.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <source_location>

lingo_global_t lingo_global;

namespace {

enum : int {
    key_item = 20000,
    key_lingo,
    key_define,
    key_file,
    key_default,
    key_size,
    key_colwidth,
    key_rowheight,
    key_comment,
    key_version,
    key_group,
    key_format,
    key_ascii,
    key_utf8,
    key_used,
    key_changed,
    key_ctrl,
    key_visible,
    key_yes,
    key_ready,
    key_no,
    key_screen_shot,
    key_create_date,
    key_category,
    key_description,
    key_typ,
    key_app,
    key_whatsnew,
    key_ctime,
    key_mtime
};

const tvk_keytab_t &keywords() {
    static const tvk_keytab_t table = {{"item", key_item},
                                       {"lingo", key_lingo},
                                       {"define", key_define},
                                       {"file", key_file},
                                       {"default", key_default},
                                       {"size", key_size},
                                       {"colwidth", key_colwidth},
                                       {"rowheight", key_rowheight},
                                       {"comment", key_comment},
                                       {"version", key_version},
                                       {"group", key_group},
                                       {"format", key_format},
                                       {"ascii", key_ascii},
                                       {"utf8", key_utf8},
                                       {"used", key_used},
                                       {"changed", key_changed},
                                       {"ctrl", key_ctrl},
                                       {"visible", key_visible},
                                       {"yes", key_yes},
                                       {"ready", key_ready},
                                       {"no", key_no},
                                       {"screen_shot", key_screen_shot},
                                       {"create_date", key_create_date},
                                       {"category", key_category},
                                       {"description", key_description},
                                       {"typ", key_typ},
                                       {"app", key_app},
                                       {"whatsnew", key_whatsnew},
                                       {"ctime", key_ctime},
                                       {"mtime", key_mtime}};
    return table;
}

// Thrown after its message was printed.
struct syntax_error {};

class reader {
public:
    reader(lingo_source_t &document, std::shared_ptr<tvk_lex_buf_t> file)
        : document_(document), lex_(tvk_lex_new(&keywords(), LEX_IGNORE_CASE | LEX_ESCAPES | LEX_SKIP_LF)) {
        tvk_lex_set_buf(*lex_, std::move(file));
    }

    void read() {
        while (!accept(LEX_EOF)) {
            if (accept(key_version))
                document_.version = int(lex_get_int(*lex_).value_or(0));
            else if (accept(key_create_date))
                document_.create_date = text("crate_date date ");
            else if (accept(key_app))
                document_.app = text("app");
            else if (accept(key_default))
                read_default_language();
            else if (accept(key_whatsnew))
                document_.whatsnew = number();
            else if (accept(key_ctime))
                document_.ctime = number();
            else if (accept(key_mtime))
                document_.mtime = number();
            else if (accept(key_colwidth))
                read_column_width();
            else if (accept(key_define))
                read_definitions();
            else if (accept(key_group))
                read_group();
            else
                unexpected();
        }
        if (lex_->cut_short || lex_->lex_buf->read_failed())
            fail("unexpected EOF\n");
    }

private:
    bool accept(int id) {
        bool there = tvk_token_look_ahead(*lex_).id == id;
        if (there)
            tvk_next_token(*lex_);
        return there;
    }

    // About the token that comes next. The first number tells which check failed.
    void complain(const std::string &what, std::source_location at = std::source_location::current()) {
        const tvk_token_t &token = tvk_token_look_ahead(*lex_);
        std::printf("\nERROR(%d): line %d:%d %s", int(at.line()), token.line, token.col, what.c_str());
    }
    [[noreturn]] void fail(const std::string &what,
                           std::source_location at = std::source_location::current()) {
        complain(what, at);
        throw syntax_error();
    }
    [[noreturn]] void unexpected(const char *expected = "",
                                 std::source_location at = std::source_location::current()) {
        fail(ktl::format("unexpected token %d%s\n", tvk_token_look_ahead(*lex_).id, expected), at);
    }
    std::string text(const char *what, std::source_location at = std::source_location::current()) {
        std::optional<std::string> text = lex_get_str(*lex_);
        if (!text)
            fail(ktl::format("%s %d", what, tvk_token_look_ahead(*lex_).id), at);
        return *text;
    }
    unsigned number(std::source_location at = std::source_location::current()) {
        std::optional<unsigned> number = lex_get_int(*lex_);
        if (!number)
            fail("expected numeric", at);
        return *number;
    }
    bool yes_or_no(std::source_location at = std::source_location::current()) {
        if (accept(key_yes))
            return true;
        if (!accept(key_no))
            fail("expected YES or NO\n", at);
        return false;
    }

    void read_default_language() {
        if (!accept(key_lingo))
            unexpected();
        document_.default_language = text("define default lingo ");
    }

    void read_column_width() {
        if (accept(key_group))
            document_.width_group = int(number());
        else if (accept(key_item))
            document_.width_item = int(number());
        else if (accept(key_ctrl))
            document_.width_ctrl = int(number());
        else
            fail("expected item,group,comment,lingo");
    }

    void read_definitions() {
        while (true) {
            if (accept(key_format)) {
                int format = accept(key_ascii) ? 1 : accept(key_utf8) ? 2 : 0;
                if (!format)
                    unexpected();
                if (document_.format)
                    std::printf("\nWARNING(%d): line %d format alread defined, ignored", __LINE__,
                                tvk_current_token(*lex_).line);
                else
                    document_.format = format;
            } else if (!accept(key_file) || !read_language()) {
                return;
            }
        }
    }

    // False when it lacks a number, which ends the definitions.
    bool read_language() {
        lingo_t &language = document_.languages.emplace_back();
        document_.language_count++;
        language.file = text("define file");
        if (!accept(key_lingo))
            unexpected();
        language.language = text("define lingo");
        for (int *size : {&language.width, &language.height}) {
            std::optional<unsigned> value = lex_get_int(*lex_);
            if (!value)
                return false;
            *size = int(*value);
        }
        std::optional<unsigned> flag = lex_get_int(*lex_);
        if (!flag)
            tvk_next_token(*lex_); // whatever stands for the flag
        language.flag = int(flag.value_or(1));
        document_.language_flag_count += language.flag != 0;
        return true;
    }

    void read_group() {
        edit_t &group = document_.groups.emplace_back();
        if (std::optional<std::string> name = lex_get_str(*lex_))
            group.name = *name;
        else
            complain("expected string");
        if (!accept('{'))
            complain("expected '{'");
        while (!accept('}')) {
            if (accept(key_used))
                group.used = yes_or_no();
            else if (accept(key_visible))
                group.visible = int(number());
            else if (accept(key_screen_shot))
                group.screen_shot = text("screen_shot");
            else if (accept(key_item))
                read_item(group);
            else if (accept(LEX_EOF))
                fail("unexpected EOF\n");
            else
                unexpected();
        }
    }

    void read_item(edit_t &group) {
        item_t item;
        item.id = text("item");
        if (!accept('{'))
            unexpected(" expeced '{'");
        try {
            while (read_item_part(item)) {
            }
        } catch (const syntax_error &) {
            // The item keeps what was read when it ends here.
        }
        if (!accept('}'))
            unexpected(" expeced '}'");
        group.used += item.used;
        document_.item_count++;
        group.items.push_back(std::move(item));
    }

    bool read_item_part(item_t &item) {
        if (accept(key_size)) {
            number();
            lex_get_int(*lex_);
        } else if (accept(key_rowheight)) {
            item.row_height = int(number());
        } else if (accept(key_used)) {
            item.used = yes_or_no();
            if (accept('{'))
                item.used_texts = read_lines();
        } else if (accept(key_changed)) {
            item.changed = 1;
        } else if (accept(key_visible)) {
            item.visible = int(number());
        } else if (accept(key_ready)) {
            item.ready = int(number());
        } else if (accept(key_category) || accept(key_description)) {
            item.description = text("description");
        } else if (accept(key_typ)) {
            item.typ = int(number());
        } else if (accept(key_ctime)) {
            item.ctime = number();
            if (!item.ctime)
                item.ctime = lingo_global.start_time;
        } else if (accept(key_lingo)) {
            read_entry(item.languages);
        } else if (accept(key_comment)) {
            read_entry(item.comments);
        } else {
            return false;
        }
        return true;
    }

    void read_entry(std::vector<lingo_entry_t> &entries) {
        std::optional<std::string> language = lex_get_str(*lex_);
        if (!language)
            unexpected();
        if (!accept('{'))
            unexpected(" expeced '{'");
        entries.push_back({*language, {}});
        entries.back().lines = read_lines();
    }

    // Up to and with the closing brace.
    std::vector<std::string> read_lines() {
        std::vector<std::string> lines;
        while (tvk_token_look_ahead(*lex_).id == LEX_STRING)
            lines.push_back(tvk_next_token(*lex_).lexeme);
        if (!accept('}'))
            unexpected(" expeced '}'");
        return lines;
    }

    lingo_source_t &document_;
    std::unique_ptr<tvk_lex_t> lex_;
};

} // namespace

const std::string &lingo_get_home() {
    static const std::string home = [] {
        const char *home = std::getenv("HOME");
        return std::string(home ? home : "") + "/Skarvel 6.00";
    }();
    return home;
}

void lingo_global_init() {
    lingo_global = {};
    lingo_global.start_time = std::time(nullptr);
    std::string log_dir = gen_path({lingo_get_home(), "log"});
    std::error_code ignored; // without its folder there is no log, and the editor works all the same
    std::filesystem::create_directories(log_dir, ignored);
    lingo_global.log_file = gen_path({log_dir, "lingo.log"});
    LogOpen(lingo_global.log_file, LOG_OPEN_NEW, "TVK Language editor");
}

std::unique_ptr<lingo_source_t> lingo_read_file(cstr path) {
    LogPrint(1, "lingo_read_file: entry\n");
    lingo_global.screenshot_dir = tvk_split_path(path).value_or("");
    std::shared_ptr<tvk_lex_buf_t> file = tvk_lex_buf_file_new(path.c_str());
    if (!file) {
        std::printf("ERROR(%d) open ->%s<-\n", __LINE__, path.c_str());
        LogPrint(1, "lingo_read_file: ERROR(exit) >%s< %s:%d\n", path.c_str(), __FILE__, __LINE__);
        return nullptr;
    }
    auto document = std::make_unique<lingo_source_t>();
    try {
        reader(*document, file).read();
    } catch (const syntax_error &) {
        LogPrint(1, "lingo_read_file: ERROR(exit) %s:%d\n", __FILE__, __LINE__);
        return nullptr;
    }
    lingo_settle_languages(*document);
    LogPrint(1, "lingo_read_file: exit\n");
    return document;
}

void lingo_settle_languages(lingo_source_t &document) {
    std::erase_if(document.languages,
                  [](const lingo_t &language) { return language.language.empty() && language.file.empty(); });
    std::vector<std::string> names;
    auto spelling = [&names](const std::string &name) {
        auto same = std::ranges::find(names, name);
        if (same == names.end())
            same = std::ranges::find_if(
                names, [&](const std::string &known) { return ktl::equal_ignoring_case(known, name); });
        return same == names.end() ? name : *same;
    };
    for (const lingo_t &language : document.languages)
        names.push_back(language.language);
    names.push_back(document.default_language = spelling(document.default_language));
    for (edit_t &group : document.groups)
        for (item_t &item : group.items)
            for (std::vector<lingo_entry_t> *entries : {&item.languages, &item.comments})
                for (lingo_entry_t &entry : *entries)
                    if (const std::string name = spelling(entry.language);
                        std::ranges::find(*entries, name, &lingo_entry_t::language) == entries->end())
                        entry.language = name;
}

int lingo_import(lingo_source_t &document, const lingo_catalogue_t &catalogue) {
    if (!catalogue.loaded) {
        LogPrint(1, "lingo_import: ERROR Lingo->lingo null ptr\n");
        return 3;
    }
    if (!catalogue.language) {
        LogPrint(1, "lingo_import: ERROR Lingo->language null ptr\n");
        return 4;
    }
    const std::string &name = *catalogue.language;
    auto known = std::ranges::find(document.languages, name, &lingo_t::language);
    if (known == document.languages.end())
        known = std::ranges::find_if(document.languages, [&](const lingo_t &other) {
            return ktl::equal_ignoring_case(other.language, name);
        });
    if (known == document.languages.end())
        known = document.languages.insert(known, {.language = name, .file = name + ".lingo"});
    const std::string &language = known->language;
    for (edit_t &group : document.groups) {
        for (item_t &item : group.items) {
            const char *text = lingo_get_str(&catalogue, group.name.c_str(), item.id.c_str());
            if (!text)
                continue;
            auto entry = std::ranges::find(item.languages, language, &lingo_entry_t::language);
            if (entry == item.languages.end())
                entry = item.languages.insert(entry, {language, {}});
            entry->lines = {text};
        }
    }
    return 0;
}
