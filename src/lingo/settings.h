// The editor's own settings, and their file: "[group]" lines, each followed by "key=value" lines.
#pragma once

#include "base/core/cstr.h"

#include <variant>
#include <vector>

// A settings file whose entries are bound to variables. Keys that nobody asked for are kept and written back.
class lingo_cfg_t {
public:
    using text = std::optional<std::string>;

    explicit lingo_cfg_t(cstr path);
    ~lingo_cfg_t();
    lingo_cfg_t(const lingo_cfg_t &) = delete;

    // Before open(). The variable must last as long as this.
    void add_entry(cstr group, cstr key, std::variant<long *, text *> variable);
    // Reads the file into the variables, if there is one, and leaves "PATH.lock" there until this goes. A
    // line that makes no sense is reported and skipped. 0; 6 when the file cannot be read: it is then never
    // written.
    int open();
    // 0; 2 after a failed open(); 4 or 10 when it cannot be written, and the file is as it was.
    [[nodiscard]] int write() const;
    // On standard output and in the log.
    void print_all() const;

private:
    struct entry_t {
        std::string key;
        std::variant<std::string, long *, text *> value; // the text itself for an unknown key
    };
    struct group_t {
        std::string name; // empty for the lines before the first group
        std::vector<entry_t> entries;
    };
    group_t &group(const std::string &name);
    entry_t &entry(const std::string &group_name, const std::string &key);

    std::string path_;
    long version_ = 0;
    int status_ = 0;
    bool opened_ = false;
    std::vector<group_t> groups_;
};

struct lingo_ini_t {
    lingo_cfg_t::text language_file = "english.lingo";
    lingo_cfg_t::text dst_dir; // of exports; every run begins without one
    long main_x = -1, main_y = -1, main_w = 800, main_h = 600;
    long define_x = -1, define_y = -1;
    lingo_cfg_t file;

    // Reads the file.
    explicit lingo_ini_t(cstr path);
};
