// The image list of a job: its two records, reading and writing them, and rebuilding a list that is lost.
//
// The list says which pages a job has and in which order; their files lie in the capture folder under the
// id of their entry (img-name/page_path.h).
#pragma once

#include "base/core/cstr.h"
#include "base/files/tvk_lock.h"
#include "base/list-file/file_list.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct name_t;

namespace ktl {

// A text inside a record. What does not fit is cut, never within a UTF-8 character.
template <std::size_t Size>
class record_text {
public:
    record_text() = default;
    record_text(const char *text) { *this = cstr(text); }
    record_text(const std::string &text) { *this = cstr(text); }
    record_text &operator=(const char *text) { return *this = cstr(text); }
    record_text &operator=(const std::string &text) { return *this = cstr(text); }
    record_text &operator=(cstr text) {
        std::size_t size = std::min(text.size(), Size - 1);
        while (size > 0 && (text.c_str()[size] & 0xc0) == 0x80)
            size--;
        bytes_ = {};
        std::memcpy(bytes_.data(), text.c_str(), size);
        return *this;
    }
    std::string str() const { return {bytes_.data(), ::strnlen(bytes_.data(), Size)}; }

private:
    std::array<char, Size> bytes_{};
};

} // namespace ktl

// What happened to the job's pages, in the order of the numbering script's variables `cnt_...`.
enum img_counter_t : int {
    CNT_SCAN_FRONT,
    CNT_DELETED_FRONT,
    CNT_INSERT_DELETED_FRONT,
    CNT_REPLACE_SCAN_FRONT,
    CNT_SCAN_BACK,
    CNT_DELETED_BACK,
    CNT_INSERT_DELETED_BACK,
    CNT_REPLACE_SCAN_BACK,
    CNT_PLACEHOLDER,
    CNT_DELETED_PLACEHOLDER,
    CNT_INSERT_DELETED_PLACEHOLDER,
    CNT_REPLACE_PLACEHOLDER,
    CNT_IMAGE_IMPORTED,
    IMG_COUNTERS
};

enum : std::uint32_t { IMG_HEAD_FINALIZING = 2, IMG_HEAD_ABORT_LOCK = 4 };

// Both records lie in the file as they are here, little-endian.
struct img_list_head_t {
    std::int32_t version = 2;
    std::uint32_t flags = 0; // IMG_HEAD_
    std::array<std::int32_t, IMG_COUNTERS> counters{};
    std::int32_t next_id = 1;
    std::int32_t next_group = 1;
    ktl::record_text<256> job; // its name
    ktl::record_text<64> script = "num-script";
    ktl::record_text<32> image_dir = "images";
    ktl::record_text<32> special_dir = "special";
};
static_assert(sizeof(img_list_head_t) == 452);

enum : std::uint32_t {
    IMG_FLAG_IMAGE = 0x1, // the page has a file of this kind
    IMG_FLAG_PREVIEW = 0x2,
    IMG_FLAG_THUMBNAIL = 0x4,
    IMG_FLAG_INFO = 0x8,
    IMG_FLAG_SPECIAL = 0x20,
    IMG_FLAG_PLACEHOLDER = 0x80,
    IMG_FLAG_MESSAGE = 0x100,
    IMG_FLAG_VIRTUAL_RESCAN = 0x1000
};
enum : std::uint32_t {
    IMG_UFLAG_MARKED = 0x1,
    IMG_UFLAG_EDITED = 0x2 // something was typed on it since it was turned or cut
};

struct img_list_entry_t {
    std::uint32_t flag = 0;   // IMG_FLAG_
    std::uint32_t uflags = 0; // IMG_UFLAG_
    std::int32_t format = 0;  // IMG_TYPE_
    std::int32_t side = 0;
    std::int32_t split_page = 0;
    std::int32_t split_count = 0;
    std::int32_t split_group = 0; // the pages that were stored together, as those of a sheet, share one
    std::int32_t group = 0; // of a part: the number of the saved version that it was cut from (page_files.h)
    std::uint32_t scan_time = 0;
    std::int32_t image_version = 0; // how many earlier versions are saved
    ktl::record_text<12> image;     // the id of its files
    ktl::record_text<204> dst;      // the name that the operator gave it
};
static_assert(sizeof(img_list_entry_t) == 256);

// Whether a scanner delivers `b` behind `a` out of one sheet: halves are counted down, each with its front
// first. Two sheets may have the same second.
template <class Image>
bool follows_in_sheet(const Image &a, const Image &b) {
    return a.scan_time == b.scan_time
           && std::pair(-a.split_count, a.side) < std::pair(-b.split_count, b.side);
}

struct img_list_page_t {
    file_list_pos_t slot = 0;
    img_list_entry_t entry;
};

// Null, with a log line, on failure; opening also refuses a list with records of other sizes.
std::unique_ptr<file_list_t> img_list_create(cstr path, const img_list_head_t &head);
std::unique_ptr<file_list_t> img_list_open(cstr path);
// Whoever changes, copies or deletes a job holds this, and keeps other programs out. Only LOCK_ERR_LOCKED in
// `error` refuses: a full disk, or one without locks, must not keep the operator from his pages. Nothing is
// made in a folder without a subfolder "job", such as that of a disk that is off.
std::unique_ptr<tvk_lock_t> img_list_lock(cstr capture);

// Nothing, with a log line, when the record cannot be read.
std::optional<img_list_head_t> img_list_get_head(file_list_t &list);
std::optional<img_list_entry_t> img_list_get_entry(file_list_t &list, file_list_pos_t slot);
// All pages in list order; nothing unless every one can be read.
std::optional<std::vector<img_list_page_t>> img_list_get_pages(file_list_t &list);

// Use these between file_list_begin and file_list_commit.
[[nodiscard]] bool img_list_set_head(file_list_t &list, const img_list_head_t &head);
[[nodiscard]] bool img_list_set_entry(file_list_t &list, file_list_pos_t slot, const img_list_entry_t &entry);
// Before the entry in slot `before`, at the end for 0. The new slot, or -1.
[[nodiscard]] file_list_pos_t img_list_add(file_list_t &list, const img_list_entry_t &entry,
                                           file_list_pos_t before = 0);

// An entry in one line, for the log and for tools.
std::string img_list_describe(int place, const img_list_entry_t &entry);

// A text for every file that an entry names among `flags` (image, preview, special) and that is missing. A
// list older than version 2 is brought up to date on the way.
std::vector<std::string> file_list_check_files_presence(file_list_t &list, cstr capture, std::uint32_t flags);

// The head's counters into the script's variables.
void img_mng_set_scan_counter_vars(const img_list_head_t &head, name_t &name);

// Rebuilds the list of a capture folder, from its trace if that serves, else from the files in the order of
// their ids. The old list is kept as a backup. 0, or 1 with a log line.
[[nodiscard]] int img_list_recover(cstr capture);
