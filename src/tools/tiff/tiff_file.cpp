#include "tools/tiff/tiff_file.h"

#include "base/core/file_io.h"
#include "base/core/numbers.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <vector>

namespace {

// "g3:1d:fill" as "g3", "1d" and "fill".
std::vector<std::string_view> split(std::string_view word) {
    std::vector<std::string_view> parts;
    for (std::size_t colon; (colon = word.find(':')) != word.npos; word.remove_prefix(colon + 1))
        parts.push_back(word.substr(0, colon));
    parts.push_back(word);
    return parts;
}

bool parse_jpeg_option(std::string_view option, tiff_compression_t &compression) {
    if (option == "r") {
        compression.jpegcolormode = JPEGCOLORMODE_RAW;
        return true;
    }
    auto quality = ktl::parse_int<unsigned short>(option);
    compression.quality = quality.value_or(compression.quality);
    return quality.has_value();
}

bool parse_g3_option(std::string_view option, tiff_compression_t &compression) {
    std::uint32_t options = compression.g3opts.value_or(0);
    if (option == "1d")
        options &= ~GROUP3OPT_2DENCODING;
    else if (option == "2d")
        options |= GROUP3OPT_2DENCODING;
    else if (option == "fill")
        options |= GROUP3OPT_FILLBITS;
    else
        return false;
    compression.g3opts = options;
    return true;
}

} // namespace

bool parse_compression(cstr word, tiff_compression_t &compression) {
    auto parts = split(word.view());
    auto options_hold = [&](auto parse) {
        return std::all_of(parts.begin() + 1, parts.end(),
                           [&](std::string_view option) { return parse(option, compression); });
    };
    auto predictor_holds = [&] {
        if (parts.size() > 1)
            compression.predictor = ktl::parse_int<std::uint16_t>(parts[1]);
        return parts.size() == 1 || compression.predictor;
    };
    auto choose = [&](std::uint16_t scheme) {
        compression.scheme = scheme;
        return true;
    };
    if (word == "none")
        return choose(COMPRESSION_NONE);
    if (word == "packbits")
        return choose(COMPRESSION_PACKBITS);
    if (word == "g4")
        return choose(COMPRESSION_CCITTFAX4);
    if (parts[0] == "jpeg")
        return choose(COMPRESSION_JPEG) && options_hold(parse_jpeg_option);
    if (parts[0] == "g3")
        return choose(COMPRESSION_CCITTFAX3) && options_hold(parse_g3_option);
    if (parts[0] == "lzw")
        return choose(COMPRESSION_LZW) && predictor_holds();
    if (parts[0] == "zip")
        return choose(COMPRESSION_ADOBE_DEFLATE) && predictor_holds();
    if (parts[0] == "jbig")
        return choose(COMPRESSION_JBIG);
    return false;
}

bool tiff_set_xmp(TIFF *tiff, cstr xmp_file) {
    auto packet = tvk_read_file_to_mem(xmp_file);
    if (!packet)
        return false;
    packet->resize(cstr(*packet).size()); // up to the first zero byte
    return packet->empty()
           || TIFFSetField(tiff, TIFFTAG_XMLPACKET, static_cast<std::uint32_t>(packet->size()),
                           packet->data());
}

tiff_output::tiff_output(cstr target, const std::string &mode) : file_(target) {
    // Replacing a file needs no right to write into it, but taking that right away protects it.
    if (!file_.stream() || (tvk_exists(target) && tvk_access(target, W_OK) != 0))
        return;
    if (mode[0] == 'a') {
        ktl::unique_fd old(tvk_open(target, O_RDONLY));
        if (old ? !ktl::copy_fd(old.get(), file_.fd()) : errno != ENOENT)
            return;
        flushed_size_ = ::lseek(file_.fd(), 0, SEEK_END);
    }
    tiff_.reset(TIFFClientOpen(target.c_str(), mode.c_str(), this, read, write, seek, close, length, nullptr,
                               nullptr));
}

tiff_output::~tiff_output() {
    given_up_ = true;
    tiff_.reset();
}

off_t tiff_output::size() const {
    return std::max(flushed_size_, pending_at_ + static_cast<off_t>(pending_.size()));
}

bool tiff_output::commit() {
    tiff_.reset();
    return flush() && !failed_ && !file_.commit(false);
}

bool tiff_output::flush() {
    if (given_up_)
        return true;
    if (!ktl::write_all_at(file_.fd(), pending_.data(), pending_.size(), pending_at_))
        failed_ = true;
    flushed_size_ = size();
    pending_at_ += pending_.size();
    pending_.clear();
    return !failed_;
}

tmsize_t tiff_output::read(thandle_t self, void *data, tmsize_t size) {
    auto &out = *static_cast<tiff_output *>(self);
    if (!out.flush())
        return -1;
    ssize_t count = ktl::read_all_at(out.file_.fd(), data, size, out.position_);
    out.position_ += std::max<ssize_t>(count, 0);
    return count;
}

tmsize_t tiff_output::write(thandle_t self, void *data, tmsize_t size) {
    constexpr tmsize_t enough = 1 << 20;
    auto &out = *static_cast<tiff_output *>(self);
    if (out.given_up_)
        return size;
    bool continues = out.position_ == out.pending_at_ + static_cast<off_t>(out.pending_.size());
    if (!continues || out.pending_.size() + size > enough) {
        if (!out.flush())
            return -1;
        out.pending_at_ = out.position_;
    }
    if (size < enough)
        out.pending_.append(static_cast<const char *>(data), size);
    else if (ktl::write_all_at(out.file_.fd(), data, size, out.position_))
        out.flushed_size_ = std::max(out.flushed_size_, out.pending_at_ += size);
    else
        out.failed_ = true;
    out.position_ += size;
    return out.failed_ ? -1 : size;
}

toff_t tiff_output::seek(thandle_t self, toff_t offset, int whence) {
    auto &out = *static_cast<tiff_output *>(self);
    out.position_ = offset + (whence == SEEK_CUR ? out.position_ : whence == SEEK_END ? out.size() : 0);
    return out.position_;
}

int tiff_output::close(thandle_t) {
    return 0;
}

toff_t tiff_output::length(thandle_t self) {
    return static_cast<tiff_output *>(self)->size();
}
