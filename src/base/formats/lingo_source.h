// Translation sources: every text with its translations, as the translation tool edits them.
#pragma once

#include "base/core/cstr.h"
#include "base/text/lingo.h"

#include <cstdint>
#include <ctime>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct lingo_t { // a language
    int flag = 0;
    int width = 200;
    int height = 200;
    std::string language;
    std::string file; // of its catalogue

    bool operator==(const lingo_t &) const = default;
};

struct lingo_entry_t {
    std::string language;
    std::vector<std::string> lines;
};

struct item_t { // a translatable text
    std::string id;
    std::optional<std::string> description;
    int row_height = 20;
    int used = 0;
    int changed = 0;
    int ready = 0;
    int typ = 0;
    int visible = 1;
    std::time_t ctime = 0;
    std::vector<lingo_entry_t> languages;
    std::vector<lingo_entry_t> comments;
    std::vector<std::string> used_texts;
};

struct edit_t { // a group
    std::string name;
    std::optional<std::string> screen_shot;
    int used = 0;
    int visible = 1;
    std::list<item_t> items;
};

struct lingo_source_t {
    int version = 0;
    int language_count = 0;
    int language_flag_count = 0;
    int item_count = 0;
    int format = 0; // 1 ascii, 2 utf8
    int width_group = 200;
    int width_item = 200;
    int width_ctrl = 300;
    std::uint32_t whatsnew = 0;
    std::uint32_t ctime = 0;
    std::uint32_t mtime = 0;
    std::string app = "unknown";
    std::string default_language = "english";
    std::vector<lingo_t> languages;
    std::list<edit_t> groups;
    std::optional<std::string> create_date;
};

// What the translation editor knows of its run.
struct lingo_global_t {
    std::time_t start_time = 0;
    std::string source_dir; // of the source being edited
    std::string log_file;
    std::string doc_dir;
    std::string screenshot_dir; // the folder of the source read last
    std::string default_dir;
    std::string language1;
    std::string language2;
    int admin_level = 0;
    bool show_posnr = false;
    bool selected_only = false;
};
extern lingo_global_t lingo_global;

// Starts the record and the log of the editor anew.
void lingo_global_init();
const std::string &lingo_get_home();

// Null when anything in the file is wrong; the message is on standard output.
std::unique_ptr<lingo_source_t> lingo_read_file(cstr path);
// After changes to the languages: leaves out those without a name, and gives the texts the spelling of their
// language, whose name may differ in case.
void lingo_settle_languages(lingo_source_t &document);
// Takes the translations of an import catalogue over into the source. 0; 3 the catalogue is empty; 4 it names
// no language.
int lingo_import(lingo_source_t &document, const lingo_catalogue_t &catalogue);
