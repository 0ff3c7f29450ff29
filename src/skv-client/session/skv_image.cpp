// Images and previews: into a file, or to a receiver of the caller.
#include "skv-client/session/skv_request.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/misc_io.h"
#include "image/tvk_bmp.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "skv-client/session/http_req.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>

namespace {

struct bmp_header_t {
    static constexpr std::size_t SIZE = 54;

    explicit bmp_header_t(const std::string &head) {
        std::memcpy(&file, head.data(), sizeof file);
        std::memcpy(&info, head.data() + sizeof file, sizeof info);
    }
    void store(std::string &head) const {
        std::memcpy(head.data(), &file, sizeof file);
        std::memcpy(head.data() + sizeof file, &info, sizeof info);
    }

    tvk_bmp_file_header_t file;
    tvk_bmp_info_header_t info;
};
constexpr std::size_t BMP_COLOURS = 256;
constexpr std::size_t BMP_MAX_HEAD = 14 + 124 + 4 * BMP_COLOURS; // with the largest kind of info header

bool is_jpeg(int type) {
    return type >= IMG_TYPE_JFIF && type <= IMG_TYPE_JPEG;
}

// Whether tvk_img_check_get_wh finds a size in every sound file of this format.
bool tells_size(int type) {
    return (type >= IMG_TYPE_PBM && type <= IMG_TYPE_BMP) || type == IMG_TYPE_PNG;
}

// The file that receives an image block by block. A BMP that comes from the top down is turned on the way,
// since some readers only know the other order.
class image_file {
public:
    explicit image_file(cstr path) : fd_(tvk_open(path, O_WRONLY | O_CREAT | O_TRUNC, 0666)) {}
    bool is_open() const { return bool(fd_); }

    [[nodiscard]] bool write(std::string_view block) {
        while (!started_) {
            const std::size_t part = std::min(block.size(), head_size_ - head_.size());
            head_ += block.substr(0, part);
            block.remove_prefix(part);
            if (head_.size() < head_size_)
                return true;
            if (!look_at_head())
                return false;
        }
        return line_size_ > 0 ? write_lines(block) : ktl::write_all(fd_.get(), block);
    }

    // After the last block. False when something did not reach the file.
    [[nodiscard]] bool close() {
        bool written = true;
        if (!started_ && !head_.empty()) { // shorter than any header
            type_ = tvk_get_img_format(head_);
            written = ktl::write_all(fd_.get(), head_);
        }
        return ::close(fd_.release()) == 0 && written;
    }

    int type() const { return type_; } // format number
    // False when a BMP that is to be turned lacks colours or lines: they leave a hole that no later check
    // would find.
    bool is_complete() const { return lines_left_ == 0 && (started_ || head_size_ == bmp_header_t::SIZE); }

private:
    // With the beginning of the file at hand: may ask for more of it, else writes it.
    bool look_at_head() {
        type_ = tvk_get_img_format(head_);
        LogPrint(1, "skv_image_receive_proc: type %d %s\n", type_, tvk_get_img_ext(type_));
        if (bmp_header_t bmp(head_); type_ == IMG_TYPE_BMP && is_top_down(bmp)) {
            const std::size_t colours = bmp_header_t::SIZE + std::size_t{4} * bmp.info.biClrUsed;
            head_size_ = std::max({head_size_, colours, std::size_t{bmp.file.bfOffBits}});
            if (head_.size() < head_size_)
                return true;
            turn(bmp);
        }
        started_ = true;
        return ktl::write_all(fd_.get(), head_);
    }

    // Only what makes sense is turned; anything else is stored as it arrives.
    static bool is_top_down(const bmp_header_t &bmp) {
        const std::int64_t line_size = tvk_bmp_calc_line_size(bmp.info.biWidth, bmp.info.biBitCount);
        return bmp.info.biHeight < 0 && bmp.info.biCompression == 0 && line_size > 0
               && -std::int64_t{bmp.info.biHeight} <= UINT32_MAX / line_size
               && bmp.info.biClrUsed <= BMP_COLOURS && bmp.file.bfOffBits <= BMP_MAX_HEAD;
    }

    void turn(bmp_header_t &bmp) {
        const int bits = bmp.info.biBitCount;
        if (head_.size() == bmp_header_t::SIZE && bits <= 8) {
            // Grey levels.
            bmp.info.biClrUsed = bits == 1 ? 2 : bits == 4 ? 16 : BMP_COLOURS;
            const int step = bits == 1 ? 255 : bits == 4 ? 16 : 1;
            for (unsigned i = 0; i < bmp.info.biClrUsed; i++)
                head_.append(3, static_cast<char>(i * step)) += '\0';
        }
        lines_left_ = -std::int64_t{bmp.info.biHeight};
        line_size_ = tvk_bmp_calc_line_size(bmp.info.biWidth, bits);
        pixels_ = static_cast<std::int64_t>(head_.size());
        bmp.info.biHeight = static_cast<std::int32_t>(lines_left_);
        bmp.file.bfOffBits = static_cast<std::uint32_t>(pixels_);
        bmp.store(head_);
        LogPrint(1, "skv_image_receive_proc: BMP convert\n");
        LogPrint(1, "skv_image_receive_proc: expected       %u bytes\n",
                 static_cast<unsigned>(pixels_ + lines_left_ * line_size_));
    }

    bool write_lines(std::string_view data) {
        const auto size = static_cast<std::size_t>(line_size_);
        while (!data.empty() && lines_left_ > 0) {
            std::string_view line = data.substr(0, size - line_.size());
            data.remove_prefix(line.size());
            if (line.size() < size) {
                line_ += line;
                if (line_.size() < size)
                    return true;
                line = line_;
            }
            lines_left_--;
            if (!ktl::write_all_at(fd_.get(), line.data(), size, pixels_ + lines_left_ * line_size_))
                return false;
            line_.clear();
        }
        if (!data.empty())
            LogPrint(1, "%s:%d lines=%d ERROR\n", __FILE__, __LINE__, static_cast<int>(lines_left_));
        return true;
    }

    ktl::unique_fd fd_;
    int type_ = IMG_TYPE_NONE;
    std::string head_; // headers and colour table
    std::size_t head_size_ = bmp_header_t::SIZE;
    bool started_ = false;

    // Of a BMP that is turned.
    std::int64_t line_size_ = 0;
    std::int64_t lines_left_ = 0;
    std::int64_t pixels_ = 0; // where they begin
    std::string line_;        // what has arrived of the current one
};

// Some scanners leave the file's size and its number of colours open.
int patch_bmp(cstr path) {
    const ktl::unique_fd fd(tvk_open(path, O_RDWR));
    std::string head(bmp_header_t::SIZE, '\0');
    if (!fd || ktl::read_all(fd.get(), head.data(), head.size()) != ssize_t{bmp_header_t::SIZE})
        return SKV_API_ERR_FILE_OPEN;
    bmp_header_t bmp(head);
    const std::uint32_t colours = bmp.info.biBitCount == 1 ? 2 : bmp.info.biBitCount == 4 ? 16 : BMP_COLOURS;
    if (bmp.file.bfOffBits >= sizeof bmp.file + std::uint64_t{bmp.info.biSize} + 4 * colours)
        bmp.info.biClrUsed = colours;
    bmp.file.bfSize = static_cast<std::uint32_t>(::lseek(fd.get(), 0, SEEK_END));
    bmp.store(head);
    return ktl::write_all_at(fd.get(), head.data(), head.size(), 0) ? 0 : SKV_API_ERR_WRITE_FILE;
}

// --- The calls --------------------------------------------------------------------------------------------

struct kind_t {
    const char *resource, *title;
    const char *file_name, *cb_name; // of the calls
    int file_function, cb_function;
    int transfer_err;
    std::int64_t tvk_skv_t::*size;
    int tvk_skv_t::*width, tvk_skv_t::*height;
};
constexpr kind_t IMAGE{"image",
                       "Image",
                       "skv_image_to_file",
                       "skv_image_with_cb",
                       SKV_FUNCTION_IMAGE_TO_FILE,
                       SKV_FUNCTION_IMAGE_WITH_CB,
                       SKV_API_ERR_TRANSFER_IMAGE,
                       &tvk_skv_t::image_size,
                       &tvk_skv_t::image_w,
                       &tvk_skv_t::image_h};
constexpr kind_t PREVIEW{"preview",
                         "Preview",
                         "skv_preview_to_file",
                         "skv_preview_with_cb",
                         SKV_FUNCTION_PREVIEW_TO_FILE,
                         SKV_FUNCTION_PREVIEW_WITH_CB,
                         SKV_API_ERR_TRANSFER_PREVIEW,
                         &tvk_skv_t::preview_size,
                         &tvk_skv_t::preview_w,
                         &tvk_skv_t::preview_h};

int fetch(tvk_skv_t &s, const kind_t &kind, skv_call_t call) {
    call.checks = {SKV_NEEDS_ID, SKV_NEEDS_HOST, SKV_NEEDS_SHEET, SKV_NEEDS_NO_STOP};
    call.path = std::string("/cgi/") + kind.resource + skv_back(s) + "?";
    call.after_id = s.policy & 1 ? "+-nowm" : "";
    call.script = kind.resource;
    call.url_to_long = "skv_image: url to long";
    const int result = skv_perform(s, call);
    s.*kind.size = s.tmp_size;
    return result;
}

int warn(tvk_skv_t &s, int code) {
    s.status_typ = s.err_typ = SKV_TYP_WARNING;
    return code;
}

// A scanner that stops at the most lines of a JPEG may leave it without an end. With one, the piece is an
// image like any other.
bool end_jpeg(tvk_skv_t &s, const kind_t &kind, cstr path) {
    constexpr std::string_view end = "\xff\xd9";
    s.*kind.size += end.size();
    const ktl::unique_fd fd(tvk_open(path, O_WRONLY | O_APPEND));
    return fd && ktl::write_all(fd.get(), end) && is_whole_scan(path);
}

// Compares the file with what the scan announced, and takes its size from it. Unless just the declared length
// arrived, a broken connection looks like the end, and only the image tells them apart.
int check_file(tvk_skv_t &s, const kind_t &kind, cstr path, bool has_declared_length) {
    const bool is_whole = is_whole_scan(path);
    if (!is_whole && !has_declared_length)
        return kind.transfer_err;
    if (s.imgType == IMG_TYPE_BMP && s.patch_bmp_file_size)
        if (const int err = patch_bmp(path))
            return err;
    const int announced = s.*kind.height;
    constexpr int JPEG_MAX_HEIGHT = 65499;
    // Its header may name a height that the JPEG library refuses.
    const bool is_cut_jpeg = is_jpeg(s.imgType) && announced >= JPEG_MAX_HEIGHT;
    int width = 0, height = 0;
    if (tvk_img_check_get_wh(path, width, height) != IMG_TYPE_NONE) {
        s.*kind.width = width;
        s.*kind.height = height;
    } else if (s.imgType == IMG_TYPE_NONE || (tells_size(s.imgType) && !is_cut_jpeg)) {
        LogPrint(1, "skv_image_receive_proc: ERROR no whole image, type %d\n", s.imgType);
        return kind.transfer_err;
    }
    // The scanner itself may have stored a piece. A preview can be missed.
    if (!is_whole && &kind == &IMAGE && !(is_cut_jpeg && end_jpeg(s, kind, path)))
        return kind.transfer_err;
    if (s.imgType == IMG_TYPE_TIFF && s.check_tiff_truncated && announced > height) {
        LogPrint(1, "skv_image_receive_proc: %d:%d TIFF %s truncated\n", announced, height, kind.title);
        return warn(s, SKV_API_ERR_TIFF_TRUNCATED);
    }
    if (is_cut_jpeg) {
        LogPrint(1, "skv_image_receive_proc: %d JPG Image truncated\n", announced);
        return warn(s, SKV_API_ERR_JPEG_TRUNCATED);
    }
    return 0;
}

int to_file(tvk_skv_t *s, const kind_t &kind, cstr path) {
    if (path.none()) {
        LogSpeed(SPEED_ERROR, ktl::format("%s: no image name", kind.file_name));
        return SKV_API_ERR_NULL_POINTER;
    }
    // A new session holds somebody else's image.
    return skv_locked(s, [&] {
        std::optional<image_file> file;
        const http_resp_t *reply = nullptr; // while the request runs
        std::optional<std::int64_t> declared;
        const auto open = [&](http_req_t &req) {
            reply = &req.resp;
            file.emplace(path);
            if (file->is_open())
                return 0;
            LogPrint(1, "%s: error %d open file %s errno\n", kind.file_name, errno, path.c_str());
            LogSpeed(SPEED_ERROR, ktl::format("%s: error open file", kind.file_name));
            return int{SKV_API_ERR_FILE_OPEN};
        };
        std::optional<tvk_time_t> time; // from the first block on
        std::int64_t lap = 0;
        const auto receive = [&](std::string_view block) {
            declared = reply->contentLength;
            if (!time)
                time.emplace();
            if (s->progress_func)
                s->progress_func(*s);
            lap += static_cast<std::int64_t>(block.size());
            if (lap >= 10'000'000) {
                const double seconds = time->runtime_lap_sec();
                LogPrint(1, "skv_image_receive_proc: runtime lap    %f sec %10d bytes %.0f bytes/s\n",
                         seconds, static_cast<int>(lap), static_cast<double>(lap) / seconds);
                lap = 0;
            }
            if (file->write(block))
                return 0;
            LogPrint(1, "skv_image_receive_proc: ERROR write file(2)\n");
            return int{HTTP_ERR_WRITE_FILE};
        };
        const int result = fetch(*s, kind,
                                 {.name = kind.file_name,
                                  .function = kind.file_function,
                                  .prepare = open,
                                  .on_block = receive,
                                  .judges_length = true});
        if (!file || !file->is_open())
            return result;
        const bool written = file->close();
        const double seconds = time ? time->runtime_sec() : 0;
        s->receive_time = static_cast<int>(seconds);
        if (result != 0)
            return result;
        s->imgType = file->type();
        LogPrint(1, "skv_image_receive_proc: runtime        %f sec %lld bytes\n", seconds,
                 static_cast<long long>(s->tmp_size));
        s->err = !written              ? int{SKV_API_ERR_WRITE_FILE}
                 : file->is_complete() ? check_file(*s, kind, path, declared == s->tmp_size)
                                       : kind.transfer_err;
        return s->err;
    });
}

int with_cb(tvk_skv_t *s, const kind_t &kind, const skv_receive_func &receive) {
    if (!receive)
        return SKV_API_ERR_NULL_POINTER;
    return skv_locked(s, [&] {
        return fetch(*s, kind, {.name = kind.cb_name, .function = kind.cb_function, .on_block = receive});
    });
}

} // namespace

int skv_image_to_file(tvk_skv_t *s, cstr file) {
    return to_file(s, IMAGE, file);
}

int skv_preview_to_file(tvk_skv_t *s, cstr file) {
    return to_file(s, PREVIEW, file);
}

int skv_image_with_cb(tvk_skv_t *s, const skv_receive_func &receive) {
    return with_cb(s, IMAGE, receive);
}

int skv_preview_with_cb(tvk_skv_t *s, const skv_receive_func &receive) {
    return with_cb(s, PREVIEW, receive);
}
