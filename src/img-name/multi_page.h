// What a script collects page by page for the outputs that hold many pages, and the command lines made of it.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <deque>
#include <string>
#include <unordered_map>
#include <vector>

struct name_multi_page_t {
    int page_number = 0;
    std::string cmd;
};

struct name_multi_page_output_t {
    std::string id;
    std::deque<name_multi_page_t> pages;
};

// Each output is one command line, pieced together from its pages. Emptied by assigning {}.
struct name_multi_page_list_t {
    std::vector<name_multi_page_output_t> outputs; // in the order in which their ids first came
    std::unordered_map<std::string, std::size_t> by_id;
};

struct name_t;
// Adds a piece to an output of the script, which is made when its id is new. 0; 1 for no id or no text.
int name_multi_page_list_append(name_t &name, cstr id, cstr cmd, int page_number);
int name_multi_page_list_prepend(name_t &name, cstr id, cstr cmd, int page_number);
// By page number; pieces of one number keep their order.
void name_multi_page_list_sort(name_multi_page_list_t &list);
// A line for each output; with `debug` one for each piece.
void name_multi_page_list_print(std::FILE *fp, const name_multi_page_list_t &list, bool debug = false);

struct pdftk_mpage_entry_t {
    int page_number = 0;
    std::string src; // the page's PDF
    std::string org; // its scan, whose size stands for that of the PDF, which is not made yet
};

// Single-page PDFs that an outside program joins into one.
struct pdftk_mpage_t {
    std::string prg_prefix; // the program
    std::string dst;
    std::string tmp;       // the folder of what is joined
    std::string data_file; // the shell script that runs last and makes `dst` of it
    std::vector<pdftk_mpage_entry_t> list;
};

// In the folder `tmp`, before the script gives them their title and place.
inline constexpr const char *joined_pages_name = "tesseract-mpage.tmp";

// The calls that join the pages, in groups that the program and the system can take; `plain` gives the bare
// command lines. 0; 1 when a path does not fit a command, and nothing is written.
[[nodiscard]] int pdftk_mpage_print(const pdftk_mpage_t &collector, std::FILE *stream, bool plain = false);

// For the test harness: the plain lines of 30 pages.
int main_pdftk_mpage(int argc, char **argv);
