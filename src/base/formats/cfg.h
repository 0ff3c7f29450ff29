// The file side of a configuration: locking, reading through a tokenizer, safe replacement.
#pragma once

#include "base/core/cstr.h"
#include "base/files/tvk_lock.h"
#include "base/text/tvk_lex.h"

#include <cstdio>
#include <functional>
#include <memory>
#include <string>

enum : int {
    CFG_ERR_NONE = 0,
    CFG_ERR_LOCKED = 1,
    CFG_ERR_ERROR = 2,
    CFG_ERR_CFG_NULL = 3,
    CFG_ERR_OPEN_TMP_FILE = 4,
    CFG_ERR_OPEN_LOCK_FILE = 5,
    CFG_ERR_CREATE_LOCK_FILE = 6,
    CFG_ERR_OPEN_CFG_FILE = 7,
    CFG_ERR_CREATE_CFG_FILE = 8,
    CFG_ERR_NO_EXIST = 9,
    CFG_ERR_NO_MEMORY = 10,
    CFG_ERR_WRITE = 11,
    CFG_ERR_READ = 12,
    CFG_ERR_WRONG_TYP = 13,
    CFG_ERR_EMPTY_LIST = 14,
    CFG_ERR_NOT_OPEN = 15,
    CFG_ERR_ALREADY_READ = 16,
    CFG_ERR_PERMISSION_DENIED = 17,
    CFG_ERR_FILE_NO_EXIST = 18,
    CFG_ERR_LOCK_FILE = 19,
    CFG_ERR_NOT_ENOUGH_MEMORY = 20,
    CFG_ERR_UNLINK = 21,
    CFG_ERR_RENAME = 22
};

struct cfg_t {
    // Both return 0 for success. The tokenizer reads the stream already. A writer of secrets narrows the
    // permissions of its stream; they are those of the finished file.
    using read_func = std::function<int(std::FILE *stream, tvk_lex_t &lex)>;
    using write_func = std::function<int(std::FILE *stream)>;

    int version = 1;
    int error = 0; // the last one; while it stands, create, read and write are refused with 2
    bool open = false;
    int mode = 0;                     // of the lock; 0 takes none
    std::string cfg;                  // the path
    std::string path;                 // its folder
    std::string file;                 // its file name
    std::string name;                 // the file name without extension
    std::unique_ptr<tvk_lock_t> lock; // held from open or create to close
    std::unique_ptr<tvk_lex_t> lex;   // without it nothing is read
    read_func read;
    write_func write;
};

// Null without a path.
std::unique_ptr<cfg_t> cfg_new(cstr path, int mode);

// Bits: 1 the file exists, 2 is writable, 4 is readable.
int cfg_access(const cfg_t &cfg);

// All of these give an error code.
int cfg_open(cfg_t &cfg);   // locks and reads
int cfg_create(cfg_t &cfg); // an empty file; one that somebody else has locked is left alone
int cfg_read(cfg_t &cfg);   // reads an open one again
// Replaces the file as a whole; after CFG_ERR_WRITE or CFG_ERR_RENAME it is what it was, and can be written
// again.
[[nodiscard]] int cfg_write(cfg_t &cfg);
[[nodiscard]] int cfg_write_as(cfg_t &cfg, cstr target);
int cfg_close(cfg_t &cfg);
int cfg_unlink(cfg_t &cfg);
