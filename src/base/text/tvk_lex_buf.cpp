#include "base/text/tvk_lex_buf.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <algorithm>

namespace {

constexpr std::size_t block_size = 8192;

} // namespace

bool tvk_lex_buf_t::refill() {
    if (typ == kind::memory)
        return false;
    if (refill_) {
        text_ = refill_();
    } else if (fp_) {
        if (!block_)
            block_ = std::make_unique_for_overwrite<char[]>(block_size);
        text_ = {block_.get(), std::fread(block_.get(), 1, block_size, fp_)};
    }
    next_ = 0;
    return !text_.empty();
}

std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_mem_new(std::string_view text) {
    auto buf = std::make_shared<tvk_lex_buf_t>();
    buf->block_ = std::make_unique_for_overwrite<char[]>(text.size());
    std::copy(text.begin(), text.end(), buf->block_.get());
    buf->text_ = {buf->block_.get(), text.size()};
    return buf;
}

std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_file_new(cstr name) {
    auto buf = std::make_shared<tvk_lex_buf_t>();
    buf->typ = tvk_lex_buf_t::kind::file;
    if (name.none())
        return buf;
    buf->file = name.str();
    buf->own_fp_.reset(tvk_fopen(name, "rb"));
    buf->fp_ = buf->own_fp_.get();
    if (!buf->fp_) {
        LogPrint(1, "tvk_lex_buf_file_new: ERROR open file >%s<\n", name.c_str());
        return nullptr;
    }
    std::setvbuf(buf->fp_, nullptr, _IONBF, 0); // it is read in blocks already
    return buf;
}

std::shared_ptr<tvk_lex_buf_t> tvk_lex_buf_func_new(tvk_lex_buf_t::refill_func refill) {
    auto buf = std::make_shared<tvk_lex_buf_t>();
    buf->typ = tvk_lex_buf_t::kind::function;
    buf->refill_ = std::move(refill);
    return buf;
}

void tvk_lex_buf_mem_set_buf(tvk_lex_buf_t &buf, std::string_view text) {
    buf = {};
    buf.text_ = text;
}

void tvk_lex_buf_file_set_fp(tvk_lex_buf_t &buf, std::FILE *fp) {
    std::string name = std::move(buf.file);
    buf = {};
    buf.typ = tvk_lex_buf_t::kind::file;
    buf.file = std::move(name);
    buf.fp_ = fp;
}

std::int64_t tvk_lex_buf_seek(tvk_lex_buf_t &buf, std::int64_t offset) {
    if (buf.typ == tvk_lex_buf_t::kind::memory) {
        buf.next_ = std::min(std::size_t(std::max<std::int64_t>(offset, 0)), buf.text_.size());
    } else if (buf.fp_) {
        ::fseeko(buf.fp_, offset, SEEK_SET);
        buf.next_ = buf.text_.size();
    } else {
        return buf.pos;
    }
    buf.pos = offset;
    buf.saved_char_ = 0;
    return offset;
}
