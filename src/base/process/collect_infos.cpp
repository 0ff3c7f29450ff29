/*
 * Copies the blocks in braces that follow a tag out of source files into one output, with line
 * markers that name the file and line they came from. The command line is carried out word by
 * word: an input is collected as soon as it is read, with the tag, extensions and output known by
 * then, so options have to stand before the inputs they are meant for. Each input goes through
 * collect_path, which picks the files, to collect_file, which copies the blocks.
 */
#include "base/process/collect_infos.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/argv.h"
#include "base/text/min_lex.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace {

int usage() {
    std::puts(
        "collect-infos options infiles,...\n\n"
        "options:\n"
        "-v                -  verbose\n"
        "-tag      strting -  Beginning tag (Required)\n"
        "-out      file    -  Outfile (Required)\n"
        "-include  file    -  Print include statement to oufile.                     Must be defined before "
        "-out file\n"
        "collect-infos [-v] -tag tag -out out-file [-include file],... in-file,...");
    return 1;
}

// Where the blocks go: standard output, or one file after the other.
class output {
public:
    // Covers the early returns of main_collect_infos, where the result no longer matters.
    ~output() { close(); }
    std::FILE *stream() const { return file_ ? file_ : stdout; }
    bool open(const std::string &path) {
        bool complete = close();
        file_ = tvk_fopen(path, "wb+");
        if (!file_)
            std::printf("ERROR: open file >%s<\n", path.c_str());
        // Also false when the file before this one was not written completely, even if the new one
        // is open.
        return complete && file_;
    }
    // False when something did not reach the file.
    bool close() {
        // Standard output is flushed and tested but stays open, so close can be called again after
        // a file has been closed.
        if (!file_)
            return std::fflush(stdout) == 0 && !std::ferror(stdout);
        bool failed = std::ferror(file_);
        // The error mark has to be read before fclose, which ends the stream. fclose itself may
        // fail while writing the last buffer, and it has to run even if an error is already known.
        failed |= std::fclose(file_) != 0;
        file_ = nullptr;
        if (failed)
            std::printf("ERROR: write output file\n");
        return !failed;
    }

private:
    std::FILE *file_ = nullptr;
};

// Copies what stands between the braces after each tag.
int collect_file(const std::string &file, std::FILE *out, const std::string &tag) {
    if (tag.empty())
        return usage();
    std::optional<std::string> text = tvk_read_file_to_mem(file);
    if (!text) {
        std::printf("ERROR: open file >%s<\n", file.c_str());
        return 1;
    }
    // After the tag, everything up to the next "{" is skipped; then copying lasts until the depth
    // is back at 0. For "TAG x { a {b} }" the depth goes 1, 2, 1, 0 and " a {b} " is written,
    // without the outer braces. Then the search goes on, so a file may give several blocks.
    enum { searching, waiting, copying } state = searching;
    std::size_t matched = 0;
    int line = 1, block_line = 0, depth = 0;
    bool found = false;
    for (char c : *text) {
        if (state == searching) {
            matched = c == tag[matched] ? matched + 1 : 0;
            if (matched == tag.size()) {
                std::fprintf(out, "\n# %d \"%s\" 1\n", line, file.c_str());
                found = true;
                matched = 0;
                state = waiting;
            }
        } else if (state == waiting) {
            if (c == '{') {
                depth = 1;
                block_line = line;
                state = copying;
            }
        } else {
            // Braces in strings and comments count too, so a block has to balance with them
            // included.
            depth += c == '{' ? 1 : c == '}' ? -1 : 0;
            if (depth)
                std::fputc(c, out);
            else
                state = searching;
        }
        // Counted after the character is handled, so a line end still belongs to the line that it
        // closes.
        if (c == '\n')
            line++;
    }
    if (found)
        std::fprintf(out, "\n# %d \"%s\" 2\n", line, file.c_str());
    // What was copied up to here is already in the output. A tag that no brace follows is not an
    // error.
    if (state == copying) {
        std::printf("ERROR missing '}'. In %s Start at line %d\n", file.c_str(), block_line);
        return 1;
    }
    return 0;
}

int collect_path(const std::string &path, const std::vector<std::string> &extensions, std::FILE *out,
                 const std::string &tag) {
    using std::filesystem::file_type;
    std::error_code ignored;
    file_type type = std::filesystem::status(path, ignored).type();
    if (type != file_type::directory) {
        bool wanted = type == file_type::regular && tvk_if_ext(extensions, path);
        // A path that does not exist goes on to collect_file, which reports it. Other things that
        // are not wanted, such as a file with another extension, are skipped without an error.
        return wanted || type == file_type::not_found ? collect_file(path, out, tag) : 0;
    }
    std::optional<std::vector<std::string>> names = dir_list(path);
    if (!names) {
        LogPrint(1, "collect_infos: ERROR(1) open >%s<\n", path.c_str());
        std::printf("collect_infos: ERROR(1) open >%s<\n", path.c_str());
        return 1;
    }
    std::ranges::sort(*names); // the same result on every machine
    for (const std::string &name : *names) {
        std::string file = gen_path({path, name});
        // Folders inside this one are not entered. The first file that fails ends the whole
        // collection.
        if (tvk_if_ext(extensions, name) && std::filesystem::is_regular_file(file, ignored)
            && collect_file(file, out, tag) != 0)
            return 1;
    }
    return 0;
}

// word_input is 0 and also stands for a word that is not in the table, so an unknown option is
// taken as the name of an input.
enum : int { word_input, word_help, word_verbose, word_tag, word_in, word_out, word_include, word_ext };

const trans_str_id_t words[] = {{"-?", word_help},     {"-h", word_help},          {"-help", word_help},
                                {"-v", word_verbose},  {"-verbose", word_verbose}, {"-tag", word_tag},
                                {"-in-file", word_in}, {"-in", word_in},           {"-out-file", word_out},
                                {"-out", word_out},    {"-include", word_include}, {"-ext", word_ext}};

} // namespace

int main_collect_infos(int argc, char **argv) {
    argv_t args(argv, std::size_t(argc));
    if (args.size() < 2)
        return usage();
    args = args.subspan(1);

    output out;
    std::string tag, in_file, out_file, value;
    std::vector<std::string> extensions;
    bool verbose = false;
    while (!args.empty()) {
        int word = check_argv_str_to_num(args, words, word_input);
        if (word == word_help)
            return usage();
        if (word == word_verbose) {
            verbose = true;
            std::puts("collect_infos: verbose on");
            continue;
        }
        // The lookup has consumed a known option, so this takes the value after it. An input is
        // still at the front, and this takes the name itself.
        if (argv_get_str(args, value) != 0)
            return usage();
        if (word == word_tag) {
            tag = value;
        } else if (word == word_out) {
            out_file = value;
            // Opened at once: what comes later on the command line goes here, and what came before
            // has gone to the earlier output.
            if (!out.open(value))
                return 1;
        } else if (word == word_include) {
            std::fprintf(out.stream(), "#include <%s>\n", value.c_str());
        } else if (word == word_ext) {
            extensions = min_lex_split_str_by_sep(value, ';');
        } else {
            in_file = value;
            if (verbose)
                std::printf("collect_infos: collect >%s<\n", value.c_str());
            if (collect_path(value, extensions, out.stream(), tag) != 0)
                return 1;
        }
    }
    // Reached without a tag only when there was no input, since collect_file refuses an empty one.
    if (tag.empty())
        return usage();
    if (verbose)
        std::printf("tag      >%s<\nin_file  >%s<\nout_file >%s<\n", tag.c_str(), in_file.c_str(),
                    out_file.c_str());
    // Closed here and not left to the destructor, so that a failed write shows in the exit status.
    return out.close() ? 0 : 1;
}
