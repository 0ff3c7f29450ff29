// Where a tokenizer reads its characters: a text, a file, or whatever a function delivers.
//
// Carriage returns are dropped. The buffer counts lines, columns and characters as it reads.
#pragma once

#include "base/cstr.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

struct tvk_lex_buf_t {
    // Delivers the next bytes, valid until the next call; an empty piece is the end.
    using refill_func = std::function<std::string_view()>;

    std::string file;     // the name of a file buffer
    std::int64_t pos = 0; // characters read
    int line = 1;         // from 1
    int col = 0;          // characters read of this line
    int lm_pos = 0;       // file and line by line markers
    int lm_line = 1;

    tvk_lex_buf_t() = default;
    tvk_lex_buf_t(const tvk_lex_buf_t &) = delete;
    ~tvk_lex_buf_t(); // closes a file that it opened

    // -1 is the end. Looking ahead counts the character as read.
    int next_char();
    int look_ahead();

    enum class kind { memory, file, function };
    kind typ = kind::memory;

private:
    int read_char();
    bool refill();

    std::string mem_;       // the copied text, or the block read last
    std::string_view rest_; // what is not read yet
    std::FILE *fp_ = nullptr;
    bool owns_fp_ = false;
    refill_func refill_;
    int saved_char_ = 0; // looked ahead; 0 none

    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_mem_new(std::string_view text);
    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_file_new(cstr name);
    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_func_new(refill_func refill);
    friend void tvk_lex_buf_mem_set_buf(tvk_lex_buf_t &buf, std::string_view text);
    friend void tvk_lex_buf_file_set_fp(tvk_lex_buf_t &buf, std::FILE *fp);
    friend std::int64_t tvk_lex_buf_seek(tvk_lex_buf_t &buf, std::int64_t offset);
    friend void tvk_lex_buf_drop(tvk_lex_buf_t &buf);
};

// Over a copy of the text.
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_mem_new(std::string_view text);
// Null, with a log line, when the file cannot be opened. Without a name it waits for a stream.
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_file_new(cstr name);
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_func_new(tvk_lex_buf_t::refill_func refill);

// Starts over with another text, or with a stream that the caller closes.
void tvk_lex_buf_mem_set_buf(tvk_lex_buf_t &buf, std::string_view text);
void tvk_lex_buf_file_set_fp(tvk_lex_buf_t &buf, std::FILE *fp);
// Lines and columns go on counting from where they were.
std::int64_t tvk_lex_buf_seek(tvk_lex_buf_t &buf, std::int64_t offset);
// Forgets what was read ahead.
void tvk_lex_buf_drop(tvk_lex_buf_t &buf);
