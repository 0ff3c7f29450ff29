#include "img-name/multi_page.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "img-name/name.h"

#include <algorithm>

namespace {

// Of one call of the joining program.
constexpr std::size_t longest_file_list = 30999;
constexpr std::int64_t most_bytes = 1'799'999'999;

using file_group = std::vector<std::string>;

// Null after a report.
std::deque<name_multi_page_t> *pages_of(name_t &name, const char *caller, cstr id, cstr cmd) {
    if (id.none() || cmd.none()) {
        name_error_printf(name, "%s: null ptr (%s)\n", caller, id.none() ? "id" : "cmd");
        return nullptr;
    }
    name_multi_page_list_t &list = name.multi_page_list;
    auto [place, is_new] = list.by_id.try_emplace(id.str(), list.outputs.size());
    if (is_new)
        list.outputs.push_back({id.str()});
    return &list.outputs[place->second].pages;
}

std::vector<file_group> group_pages(std::vector<pdftk_mpage_entry_t> pages) {
    std::ranges::stable_sort(pages, {}, &pdftk_mpage_entry_t::page_number);
    std::vector<file_group> groups;
    std::size_t length = 0;
    std::int64_t bytes = 0;
    for (pdftk_mpage_entry_t &page : pages) {
        struct stat status {};
        const std::int64_t page_bytes = tvk_stat(page.org, status) == 0 ? status.st_size : 0;
        const std::size_t page_length = page.src.size() + 2;
        if (groups.empty() || length + page_length > longest_file_list || bytes + page_bytes > most_bytes) {
            groups.emplace_back();
            length = 0;
            bytes = 0;
        }
        length += page_length;
        bytes += page_bytes;
        groups.back().push_back(std::move(page.src));
    }
    return groups;
}

void print_join(std::FILE *stream, const std::string &program, const file_group &files,
                const std::string &output, bool plain) {
    auto quoted = [quote = plain ? "\"" : "\\\""](const std::string &word) { return quote + word + quote; };
    std::string command = quoted(program) + " ";
    for (const std::string &file : files)
        command += quoted(file) + " ";
    command += "output " + quoted(output);
    if (plain)
        std::fprintf(stream, "%s\n", command.c_str());
    else
        std::fprintf(stream, "call 0 0 \"%s\" \"%s\"\n", output.c_str(), command.c_str());
}

bool all_paths_fit(const pdftk_mpage_t &collector) {
    auto fits = [](const std::string &path) {
        const bool ok = tvk_path_fits_command(path);
        if (!ok)
            LogPrint(1, "pdftk_mpage_print: ERROR quote or line break in >%s<\n", path.c_str());
        return ok;
    };
    return fits(collector.prg_prefix) && fits(collector.tmp) && fits(collector.dst)
           && fits(collector.data_file)
           && std::ranges::all_of(collector.list, fits, &pdftk_mpage_entry_t::src);
}

} // namespace

int name_multi_page_list_append(name_t &name, cstr id, cstr cmd, int page_number) {
    auto *pages = pages_of(name, "name_multi_page_list_append", id, cmd);
    if (pages)
        pages->push_back({page_number, cmd.str()});
    return !pages;
}

int name_multi_page_list_prepend(name_t &name, cstr id, cstr cmd, int page_number) {
    auto *pages = pages_of(name, "name_multi_page_list_prepend", id, cmd);
    if (pages)
        pages->push_front({page_number, cmd.str()});
    return !pages;
}

void name_multi_page_list_sort(name_multi_page_list_t &list) {
    for (name_multi_page_output_t &output : list.outputs)
        std::ranges::stable_sort(output.pages, {}, &name_multi_page_t::page_number);
}

void name_multi_page_list_print(std::FILE *fp, const name_multi_page_list_t &list, bool debug) {
    for (const name_multi_page_output_t &output : list.outputs) {
        for (const name_multi_page_t &page : output.pages) {
            if (page.cmd.empty())
                continue;
            if (debug)
                std::fprintf(fp, "%010d - %s\n", page.page_number, page.cmd.c_str());
            else
                std::fprintf(fp, "%s ", page.cmd.c_str());
        }
        std::fputc('\n', fp);
    }
}

int pdftk_mpage_print(const pdftk_mpage_t &collector, std::FILE *stream, bool plain) {
    if (collector.list.empty())
        return 0;
    if (!all_paths_fit(collector))
        return 1;
    const std::string joined = collector.tmp + "/" + joined_pages_name;
    const std::vector<file_group> groups = group_pages(collector.list);
    file_group parts;
    if (groups.size() > 1) {
        for (const file_group &group : groups) {
            parts.push_back(joined + ktl::format("-%03zu", parts.size()));
            print_join(stream, collector.prg_prefix, group, parts.back(), plain);
        }
    }
    print_join(stream, collector.prg_prefix, parts.empty() ? groups.front() : parts, joined, plain);
    std::fprintf(stream, "call unicode 0 0 \"%s\" \"bash \\\"%s\\\"\"\n", collector.dst.c_str(),
                 collector.data_file.c_str());
    return 0;
}

int main_pdftk_mpage(int, char **) {
    pdftk_mpage_t collector{"pdftk.exe", "test-mpage.pdf", "test-mpage-pdf.tmp", "test-mpage.data"};
    for (int page = 1; page <= 30; page++)
        collector.list.push_back(
            {page % 10 == 6 ? page - 1 : page, ktl::format("%04d.pdf", page), ktl::format("%04d.org", page)});
    return pdftk_mpage_print(collector, stdout, true);
}
