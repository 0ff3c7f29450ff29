#include "lingo/source_writer.h"

#include "base/core/format.h"
#include "base/core/tvk_time.h"
#include "base/files/atomic_file.h"
#include "base/text/lex_text.h"

#include <algorithm>
#include <filesystem>

namespace {

namespace fs = std::filesystem;

std::string in_quotes(cstr text) {
    return ktl::format("\"%s\"", lex_esc_str(text).c_str());
}

// For inside a comment, which the text must not end.
std::string commented(std::string text) {
    for (std::size_t at; (at = text.find("*/")) != text.npos;)
        text.insert(at + 1, 1, '\\');
    return text;
}

class writer {
public:
    writer(std::FILE *out, const lingo_write_options &options) : out_(out), options_(options) {}

    void write(lingo_source_t &source, cstr path) {
        put("/* !!!! DO NOT EDIT !!!!! */\n\nversion 1\n");
        if (source.create_date)
            put("create_date %s\n", in_quotes(source.create_date).c_str());
        put("whatsnew %u\nctime %u\nmtime %u\n", source.whatsnew, source.ctime, source.mtime);
        write_definitions(source);
        put("\n\ncolwidth group %d\ncolwidth item  %d\ncolwidth ctrl  %d\n\n\n", source.width_group,
            source.width_item, source.width_ctrl);
        for (edit_t &group : source.groups) {
            const std::string name = in_quotes(group.name), remark = commented(name);
            put("\n\nGROUP %s {\n  VISIBLE      %d\n  SCREEN_SHOT  %s\n", name.c_str(), group.visible,
                in_quotes(group.screen_shot).c_str());
            for (item_t &item : group.items)
                if (is_written(item))
                    write_item(item, remark);
            put("}  /* end GROUP %s */\n", remark.c_str());
        }
        put("\n\n/* EOF %s */\n", commented(path.str()).c_str());
    }

    void write_compact(const lingo_source_t &source) {
        put("version 1\n");
        write_definitions(source);
        for (const edit_t &group : source.groups) {
            if (std::ranges::none_of(group.items, [&](const item_t &item) { return is_written(item); }))
                continue;
            put("\nGROUP %s {\n", in_quotes(group.name).c_str());
            for (const item_t &item : group.items) {
                if (!is_written(item))
                    continue;
                put("  ITEM %s { USED %s%s", in_quotes(item.id).c_str(), item.used ? "YES" : "NO",
                    item.ready ? " READY 1" : "");
                write_compact_entries("LINGO", item.languages);
                write_compact_entries("COMMENT", item.comments);
                put(" }\n");
            }
            put("}\n");
        }
    }

private:
    [[gnu::format(printf, 2, 3)]] void put(const char *format, ...) {
        va_list args;
        va_start(args, format);
        std::vfprintf(out_, format, args);
        va_end(args);
    }

    bool is_written(const item_t &item) const { return item.used || !options_.only_used; }
    bool is_written(const std::string &language) const {
        return !options_.selected || std::ranges::count(*options_.selected, language);
    }

    void write_definitions(const lingo_source_t &source) {
        put("define format %s\napp %s\ndefault lingo %s\n\n\n", source.format == 2 ? "utf8" : "ascii",
            in_quotes(source.app.empty() ? "unknown" : source.app).c_str(),
            in_quotes(source.default_language.empty() ? "english" : source.default_language).c_str());
        for (const lingo_t &language : source.languages)
            if (is_written(language.language))
                put("define file %s lingo %s %d %d %d\n", in_quotes(language.file).c_str(),
                    in_quotes(language.language).c_str(), language.width, language.height,
                    options_.selected ? 1 : language.flag);
    }

    void write_item(item_t &item, const std::string &group_remark) {
        put("\n  ITEM   %s  { /* group  =  %s */\n    DESCRIPTION  %s\n", in_quotes(item.id).c_str(),
            group_remark.c_str(), in_quotes(cstr(item.description).not_empty().value_or("none")).c_str());
        put("    TYP       %d\n    ROWHEIGHT %d\n    CTIME     %u\n    VISIBLE   %d\n    READY     %d\n",
            item.typ, item.row_height, unsigned(item.ctime), item.visible, item.ready);
        if (item.changed)
            put("    CHANGED\n");
        put("    USED %s", item.used ? "YES" : "NO\n");
        if (item.used)
            write_lines(item.used_texts);
        write_entries("LINGO", item.languages);
        write_entries("COMMENT", item.comments);
        put("  }\n");
    }

    void write_entries(const char *keyword, std::vector<lingo_entry_t> &entries) {
        for (lingo_entry_t &entry : entries) {
            if (!is_written(entry.language))
                continue;
            misc_remove_empty_lines(entry);
            put("    %s   %s", keyword, in_quotes(entry.language).c_str());
            write_lines(entry.lines);
        }
    }

    void write_lines(const std::vector<std::string> &lines) {
        put(" {\n");
        for (const std::string &line : lines) {
            misc_write_lingo_string(out_, 6, line);
            put("\n");
        }
        put("    }\n");
    }

    void write_compact_entries(const char *keyword, const std::vector<lingo_entry_t> &entries) {
        for (const lingo_entry_t &entry : entries)
            if (is_written(entry.language) && !misc_search_empty_in_lingo_entry(&entry))
                put("\n    %s %s { %s }", keyword, in_quotes(entry.language).c_str(),
                    in_quotes(ktl::lingo_entry_text(entry)).c_str());
    }

    std::FILE *out_;
    const lingo_write_options &options_;
};

// A backup of the same second is the older text, and stays.
bool back_up(cstr path, std::time_t now) {
    std::error_code error;
    if (!fs::exists(path.c_str(), error))
        return true;
    const std::string backup =
        ktl::format("%s-%s.bak", path.c_str(), sprintf_date("%Y-%m-%d-%H-%M-%S", now).c_str());
    fs::copy_file(path.c_str(), backup, fs::copy_options::skip_existing, error);
    if (!error)
        return true;
    std::printf("lingo_write_file(1): error(%d) rename %s to %s\n", error.value(), path.c_str(),
                backup.c_str());
    fs::remove(backup, error);
    return false;
}

} // namespace

int lingo_write_file(cstr path, lingo_source_t &source, const lingo_write_options &options) {
    atomic_file file(path);
    if (!file.stream()) {
        std::printf("ERROR open output file lingo.tmp %s\n", path.c_str());
        return -1;
    }
    const std::time_t now = std::time(nullptr);
    source.mtime = std::uint32_t(now);
    if (writer out(file.stream(), options); options.compact)
        out.write_compact(source);
    else
        out.write(source, path);
    const bool written = std::fflush(file.stream()) == 0 && !std::ferror(file.stream());
    if (written && !back_up(path, now))
        return 1;
    const std::error_code error = file.commit();
    if (error)
        std::printf("lingo_write_file(3): error(%d) rename lingo.tmp to %s\n", error.value(), path.c_str());
    return error ? 1 : 0;
}
