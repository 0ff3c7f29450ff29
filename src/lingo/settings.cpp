/*
 * Binds settings to variables, fills them from a file and writes them back. Callers register
 * variables by group and key first; reading then looks up the same entry for each line and stores
 * the value according to the kind the entry holds. Writing and printing walk the same list, so the
 * order of first mention is the order in the file. A failed read leaves a status behind that
 * blocks later writing. The settings of the editor at the end bind their fields, read the file and
 * print it, all while being constructed.
 */
#include "lingo/settings.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <fcntl.h>
#include <sstream>

namespace {

// What stands behind the "=": the text in quotes, else all of it. A backslash takes the next character as it
// is.
std::string read_value(const std::string &rest) {
    // The flag doubles as the start index, so a leading quote is skipped. The loop ends at the
    // next quote without a backslash before it: "a\"b" x gives a"b and drops the rest.
    const std::string written = tvk_str_trim(rest);
    const bool in_quotes = written.starts_with('"');
    std::string value;
    for (std::size_t at = in_quotes; at < written.size() && written[at] != '"'; at++) {
        // Steps over a backslash only if a character follows, so one at the very end is kept as
        // text. The character after it is taken literally: \n gives the letter n.
        at += written[at] == '\\' && at + 1 < written.size();
        value += written[at];
    }
    return value;
}

} // namespace

// Binding this key first makes the unnamed group the first in the list. write() gives that group
// no header, so its keys must come before any other group to be read back as unnamed.
lingo_cfg_t::lingo_cfg_t(cstr path) : path_(path.str()) {
    add_entry("", "version", &version_);
}

lingo_cfg_t::~lingo_cfg_t() {
    if (opened_)
        unlink((path_ + ".lock").c_str());
}

// Finds or appends. The reference holds only until another group is added, since the vector may
// then move its elements; the same goes for entry().
lingo_cfg_t::group_t &lingo_cfg_t::group(const std::string &name) {
    auto found = std::ranges::find(groups_, name, &group_t::name);
    return found != groups_.end() ? *found : groups_.emplace_back(name);
}

lingo_cfg_t::entry_t &lingo_cfg_t::entry(const std::string &group_name, const std::string &key) {
    std::vector<entry_t> &entries = group(group_name).entries;
    auto found = std::ranges::find(entries, key, &entry_t::key);
    return found != entries.end() ? *found : entries.emplace_back(key);
}

// Overwrites whatever the entry held. After open() this would discard the text read for the key
// and leave the variable at its default.
void lingo_cfg_t::add_entry(cstr group_name, cstr key, std::variant<long *, text *> variable) {
    std::visit([&](auto *bound) { entry(group_name.str(), key.str()).value = bound; }, variable);
}

int lingo_cfg_t::open() {
    // Only the success is remembered, so that the destructor removes the lock file just when it
    // could be opened. A failure does not stop the reading.
    opened_ = bool(ktl::unique_fd(tvk_open(path_ + ".lock", O_WRONLY | O_CREAT, 0666)));
    // Without a file the status stays 0 and the variables keep their defaults, so write() may
    // create it.
    if (access(path_.c_str(), F_OK) != 0)
        return 0;
    text contents = tvk_read_file_to_mem(path_);
    if (!contents) {
        LogPrint(1, "cfg_open: ERROR open fp_cfg  errno %d\n", errno);
        // The stored status makes write() refuse, so that a file which exists but could not be
        // read is not replaced by defaults.
        return status_ = 6;
    }
    std::erase(*contents, '\r');
    std::istringstream lines(*contents);
    std::string group_name, line;
    for (int number = 1; std::getline(lines, line); number++) {
        line = tvk_str_trim(line);
        if (line.empty())
            continue;
        const std::size_t equals = line.find('=');
        if (line[0] == '[') {
            // For "[mainWin]" the bracket is at 8, so 7 characters are taken; without a closing
            // bracket the rest of the line is the name. The group is created here even if no keys
            // follow.
            group_name = group(tvk_str_trim(line.substr(1, line.find(']') - 1))).name;
        } else if (equals == line.npos) {
            ktl::report("_cfg_file_read: ERROR: line %d '=' expected\n", number);
        } else {
            // An unknown key gets a new entry holding a string, the first alternative, and so
            // keeps its text here. Bound entries write through their pointer. A repeated key meets
            // the same entry, so the last line wins. An empty value leaves a number as it was:
            // "x=" keeps the default -1.
            auto &value = entry(group_name, tvk_str_trim(line.substr(0, equals))).value;
            const std::string word = read_value(line.substr(equals + 1));
            if (std::holds_alternative<std::string>(value))
                value = word;
            else if (text **bound = std::get_if<text *>(&value))
                **bound = cstr(word).not_empty();
            else if (!word.empty())
                *std::get<long *>(value) = std::atol(word.c_str());
        }
    }
    return 0;
}

int lingo_cfg_t::write() const {
    if (status_ != 0) {
        std::puts("lingo_write_cfg: error 2");
        return 2;
    }
    // The output goes to the atomic file; the settings file itself is replaced only by the commit
    // below.
    atomic_file file(path_);
    std::FILE *out = file.stream();
    if (!out) {
        ktl::report("cfg_write: ERROR open fp_tmp errno %d\n", file.error().value());
        return 4;
    }
    for (const auto &[name, entries] : groups_) {
        if (!name.empty())
            std::fprintf(out, "\n[%s]\n", name.c_str());
        for (const auto &[key, value] : entries) {
            // The key is written even when its text is unset; the line then ends right after the
            // "=".
            std::fprintf(out, "%s=", key.c_str());
            if (const auto *kept = std::get_if<std::string>(&value))
                std::fprintf(out, "%s\n", kept->c_str());
            else if (long *const *number = std::get_if<long *>(&value))
                std::fprintf(out, "%li\n", **number);
            else if (const text &bound = *std::get<text *>(value))
                lex_write_split_str_by_sep(out, 0, bound, '\n', true);
            else
                std::fputc('\n', out);
        }
    }
    std::printf("lingo_write_cfg: >%s.tmp<>%s<\n", path_.c_str(), path_.c_str());
    if (const std::error_code error = file.commit()) {
        ktl::report("cfg_write: ERROR rename fp_tmp errno %d\n", error.value());
        return 10;
    }
    return 0;
}

void lingo_cfg_t::print_all() const {
    ktl::report("cfg_print_all:---------------------------------------------\n");
    const std::string file = tvk_split_file_part(path_).value_or("");
    const std::pair<const char *, std::string> names[] = {{"tmp ", path_ + ".tmp"},
                                                          {"lock", path_ + ".lock"},
                                                          {"cfg ", path_},
                                                          {"name", tvk_del_file_ext(file)},
                                                          {"path", tvk_split_path(path_).value_or("")}};
    for (const auto &[what, name] : names)
        ktl::report("cfg_print_all: %s ->%s<-\n", what, name.c_str());
    LogPrint(1, "cfg_print_all: file ->%s<-\n", file.c_str());
    LogPrint(1, "cfg_print_all: list\n");
    for (const auto &[name, entries] : groups_) {
        // Both formats take one string, so the same argument fits; for the unnamed group it prints
        // as nothing.
        ktl::report(name.empty() ? "cfg_print_all: ------->File ebene%s\n" : "cfg_print_all: ------->[%s]\n",
                    name.c_str());
        for (const auto &[key, value] : entries) {
            if (const auto *kept = std::get_if<std::string>(&value))
                ktl::report("cfg_print_all: %s = (void)->%s<-\n", key.c_str(), kept->c_str());
            else if (long *const *number = std::get_if<long *>(&value))
                ktl::report("cfg_print_all: %s = %ld\n", key.c_str(), **number);
            else
                ktl::report("cfg_print_all: %s = (str)->%s<-\n", key.c_str(),
                            cstr(*std::get<text *>(value)).c_str());
        }
    }
    ktl::report("cfg_print_all: exit\n");
}

// The file member is declared last, so the fields already have their defaults when they are bound,
// and keys absent from the file leave them so. All bindings must precede open().
lingo_ini_t::lingo_ini_t(cstr path) : file(path) {
    file.add_entry("language", "languageFile", &language_file);
    file.add_entry("language", "dstDir", &dst_dir);
    file.add_entry("mainWin", "x", &main_x);
    file.add_entry("mainWin", "y", &main_y);
    file.add_entry("mainWin", "w", &main_w);
    file.add_entry("mainWin", "h", &main_h);
    file.add_entry("defineWin", "x", &define_x);
    file.add_entry("defineWin", "y", &define_y);
    file.open();
    file.print_all();
    // Comes after reading and printing, so the stored folder still shows in the output but is not
    // used. The key stays bound, and a later write() saves what this run has set.
    dst_dir.reset();
}
