#include "lingo/export.h"

#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "lingo/texts.h"

#include <deque>

namespace {

// None for a definition without names, and for names that would lead out of the destination folder.
std::optional<std::string> prepare_catalogue_path(const lingo_t &language, cstr dest_folder) {
    if (language.language.empty() || language.file.empty())
        return std::nullopt;
    const std::string file = language.file.ends_with(".lingo") ? language.file : language.file + ".lingo";
    if (dest_folder.empty())
        return file;
    for (const std::string &name : {language.language, language.file})
        if (name.find_first_of(ktl::path_separators) != name.npos || name.find("..") != name.npos)
            return std::nullopt;
    const std::string folder = gen_path({dest_folder, language.language + "-edit"});
    return cre_dir(nullptr, folder) == 0 ? std::optional(gen_path({folder, file})) : std::nullopt;
}

// False when the item has no entry for the language.
bool write_lingo_entry_by_name(std::FILE *out, const std::string &language, const item_t &item, int position,
                               bool is_default) {
    const lingo_entry_t *entry = misc_select_lingo_entry(item, language);
    if (!entry)
        return false;
    if (ktl::lingo_entry_text(*entry).empty())
        return true;
    misc_write_lingo_string(out, 0, item.id);
    std::fputs(is_default ? " {\n   default" : " {\n", out);
    if (lingo_global.show_posnr)
        misc_write_lingo_string(out, 2, std::to_string(position) + ':');
    for (const std::string &line : entry->lines)
        misc_write_lingo_string(out, 2, line);
    std::fputs("    }\n", out);
    return true;
}

void write_catalogue(std::FILE *out, const lingo_source_t &source, const lingo_t &definition) {
    const std::string &language = definition.language;
    constexpr const char *formats[] = {"", "ASCII\n", "UTF8\n"};
    std::fprintf(out, "/* automatically generated file, do not edit %s */\n", definition.file.c_str());
    std::fprintf(out, "\nFORMAT %sLANGUAGE \"%s\"\n%sCTIME %u\nSRC_MTIME %u\n", formats[source.format],
                 lex_esc_str(language).c_str(), lingo_global.show_posnr ? "POSNR\n" : "",
                 unsigned(std::time(nullptr)), source.mtime);
    int position = 0;
    for (const edit_t &group : source.groups) {
        std::fprintf(out, "\n\nGROUP \"%s\"\n", lex_esc_str(group.name).c_str());
        for (const item_t &item : group.items) {
            if (!item.used || write_lingo_entry_by_name(out, language, item, ++position, false))
                continue;
            if (source.default_language.empty())
                std::printf("WARNING: no entry for lingo \"%s\" item \"%s\"\n", language.c_str(),
                            item.id.c_str());
            else
                write_lingo_entry_by_name(out, source.default_language, item, position, true);
        }
    }
}

// No catalogue is replaced before all of them could be created.
bool write_catalogues(const lingo_source_t &source, cstr dest_folder) {
    std::deque<atomic_file> files;
    for (const lingo_t &language : source.languages) {
        const std::optional<std::string> path = prepare_catalogue_path(language, dest_folder);
        const bool open = path && files.emplace_back(path).stream();
        const char *outcome = open ? "READY" : "ERROR";
        std::printf("%s open lingo file ->%s<-\n", outcome, language.file.c_str());
        LogPrint(1, "%s open lingo file ->%s<-\n", outcome, cstr(path).c_str());
        if (!open)
            return false;
        write_catalogue(files.back().stream(), source, language);
    }
    for (std::size_t i = 0; i < files.size(); i++)
        if (const std::error_code error = files[i].commit()) {
            std::printf("ERROR write lingo file ->%s<- %s\n", source.languages[i].file.c_str(),
                        error.message().c_str());
            return false;
        }
    if (files.empty())
        std::puts("ERROR: no language defined");
    return !files.empty();
}

std::string spreadsheet_cell(std::string_view text) {
    constexpr std::size_t longest = 1023;
    std::string cell = "\"";
    for (char c : text.substr(0, longest)) {
        if (c == '\n' || c == '\r')
            cell += "\033 :";
        else if (c == '"')
            cell += "\"\"";
        else
            cell += c == '\t' ? ' ' : c;
    }
    return cell + '"';
}

} // namespace

int split_file(const lingo_source_t &source, cstr dest_folder) {
    if (!write_catalogues(source, dest_folder)) {
        LogPrint(1, "split_file: ERROR write languages files\n");
        return 1;
    }
    if (!dest_folder.empty()) {
        LogPrint(1, "split_file: language directory >%s<\n", dest_folder.c_str());
        for (const std::string &name : dir_list(dest_folder).value_or(std::vector<std::string>()))
            LogPrint(1, "split_file: >%s<\n", name.c_str());
    }
    return 0;
}

int to_excel_unicode_text(const lingo_source_t &source, cstr out_path) {
    std::puts("to_excel_unicode_text: entry");
    atomic_file file(out_path);
    if (file.stream())
        for (const edit_t &group : source.groups)
            for (const item_t &item : group.items) {
                const std::string cell = spreadsheet_cell(group.name + '.' + item.id);
                std::fprintf(file.stream(), "%s\t%s\t\r", cell.c_str(), cell.c_str());
            }
    if (!file.stream() || file.commit()) {
        std::printf("ERROR open excel unicode text file file ->%s<-\n", out_path.c_str());
        return 1;
    }
    std::puts("to_excel_unicode_text: exit");
    return 0;
}
