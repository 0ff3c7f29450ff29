// Where a tokenizer reads its characters: a text, a file, or whatever a function delivers.
//
// Carriage returns are dropped. The buffer counts lines, columns and characters as it reads.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"

#include <array>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

struct tvk_lex_buf_t {
    // Delivers the next bytes, valid until the next call; an empty piece is the end.
    using refill_func = std::function<std::string_view()>;
    enum class kind { memory, file, function };

    kind typ = kind::memory;
    std::string file;     // the name of a file buffer
    std::int64_t pos = 0; // characters read
    int line = 1;         // from 1
    int col = 0;          // characters read of this line
    int lm_pos = 0;       // file and line by line markers
    int lm_line = 1;

    // -1 is the end. Looking ahead counts the character as read.
    int next_char();
    int look_ahead();

    // For the long runs of names and strings: appends what follows and belongs to the set, which has no line
    // ends and carriage returns. It may stop short, so go on with the single characters.
    using char_set = std::array<bool, 256>;
    void take_run(const char_set &set, std::string &text);

    // Whether the stream broke off: what looked like its end was none.
    bool read_failed() const { return fp_ && std::ferror(fp_); }

private:
    bool refill();

    std::unique_ptr<char[]> block_; // the copied text, or what the stream delivered last
    std::string_view text_;         // what is being read,
    std::size_t next_ = 0;          // from here on
    ktl::unique_file own_fp_;
    std::FILE *fp_ = nullptr;
    refill_func refill_;
    int saved_char_ = 0; // looked ahead; 0 none

    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_mem_new(std::string_view text);
    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_file_new(cstr name);
    friend std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_func_new(refill_func refill);
    friend void tvk_lex_buf_mem_set_buf(tvk_lex_buf_t &buf, std::string_view text);
    friend void tvk_lex_buf_file_set_fp(tvk_lex_buf_t &buf, std::FILE *fp);
    friend std::int64_t tvk_lex_buf_seek(tvk_lex_buf_t &buf, std::int64_t offset);
};

// Over a copy of the text.
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_mem_new(std::string_view text);
// Null, with a log line, when the file cannot be opened. Without a name it waits for a stream.
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_file_new(cstr name);
std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_func_new(tvk_lex_buf_t::refill_func refill);

// Starts over with another text, which is not copied and must stay while it is read, or with a stream that
// the caller closes.
void tvk_lex_buf_mem_set_buf(tvk_lex_buf_t &buf, std::string_view text);
void tvk_lex_buf_file_set_fp(tvk_lex_buf_t &buf, std::FILE *fp);
// Lines and columns go on counting from where they were. What a function delivers cannot be sought.
std::int64_t tvk_lex_buf_seek(tvk_lex_buf_t &buf, std::int64_t offset);

inline int tvk_lex_buf_t::next_char() {
    if (saved_char_)
        return std::exchange(saved_char_, 0);
    for (;;) {
        if (next_ == text_.size() && !refill())
            return -1;
        int c = static_cast<unsigned char>(text_[next_++]);
        pos++;
        col++;
        if (c == '\r')
            continue;
        if (c == '\n') {
            line++;
            lm_line++;
            col = 0;
        }
        return c;
    }
}

inline int tvk_lex_buf_t::look_ahead() {
    if (!saved_char_)
        saved_char_ = next_char();
    return saved_char_;
}

inline void tvk_lex_buf_t::take_run(const char_set &set, std::string &text) {
    if (saved_char_)
        return; // it comes first
    std::size_t end = next_;
    while (end < text_.size() && set[static_cast<unsigned char>(text_[end])])
        end++;
    std::size_t length = end - next_;
    text.append(text_, next_, length);
    next_ = end;
    pos += std::int64_t(length);
    col += int(length);
}
