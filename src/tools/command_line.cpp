#include "tools/command_line.h"

#include <cstdio>
#include <getopt.h>
#include <utility>

namespace ktl {

std::vector<short_option> scan_short_options(int argc, char **argv, const char *letters,
                                             std::vector<std::string> &operands) {
    std::vector<char *> words(argv, argv + argc); // getopt changes their order
    words.push_back(nullptr);
    int callers_place = std::exchange(optind, 0);
    std::vector<short_option> options;
    for (int letter; (letter = ::getopt(argc, words.data(), letters)) != -1;)
        options.push_back({static_cast<char>(letter), optarg && letter != '?' ? optarg : ""});
    operands.assign(words.begin() + optind, words.end() - 1);
    optind = callers_place;
    return options;
}

bool argument_file::read(cstr path, argv_t &args) {
    constexpr int most_files = 16;
    std::string name = path.str(); // it may be one of the words that go now
    words_.clear();
    if (++files_ > most_files || gen_argv_from_file(name, words_) != 0)
        return false;
    argv_.clear();
    for (std::string &word : words_)
        argv_.push_back(word.data());
    args = argv_;
    return true;
}

void tell_dropped_pages(const char *tool, const std::vector<std::string> &inputs) {
    std::string names;
    for (const std::string &input : inputs)
        names += " >" + input + "<";
    if (!names.empty())
        std::fprintf(stderr, "%s: WARNING: only one page was taken of%s\n", tool, names.c_str());
}

int call_main(int (*main)(int argc, char **argv), std::vector<std::string> words) {
    std::vector<char *> argv;
    for (std::string &word : words)
        argv.push_back(word.data());
    argv.push_back(nullptr);
    return main(static_cast<int>(words.size()), argv.data());
}

} // namespace ktl
