#include "img-list/img_list.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "img-list/page_files.h"
#include "img-list/page_info.h"
#include "img-name/name.h"

#include <bit>
#include <fcntl.h>

using namespace ktl::pages;

static_assert(std::endian::native == std::endian::little);

namespace {

template <typename Record>
std::string_view bytes_of(const Record &record) {
    return {reinterpret_cast<const char *>(&record), sizeof record};
}

template <typename Record>
std::optional<Record> record_of(const std::optional<std::string> &bytes) {
    if (!bytes || bytes->size() != sizeof(Record)) {
        LogPrint(1, "img_list: ERROR read record\n");
        return std::nullopt;
    }
    Record record;
    std::memcpy(&record, bytes->data(), sizeof record);
    return record;
}

// Before version 2 the user name stood in the list alone.
void upgrade(file_list_t &list, img_list_head_t head, cstr capture,
             const std::vector<img_list_page_t> &pages) {
    for (const auto &[slot, entry] : pages) {
        const std::string info = path_of(capture, IMG_DATA_INFO, entry.image.str()), name = entry.dst.str();
        if (!name.empty() && tvk_exists(info) && page_info_get(info, "user_name").value_or("").empty()
            && !page_info_set(info, "user_name", name))
            return;
    }
    head.version = 2;
    file_list_begin(list);
    if (!img_list_set_head(list, head) || file_list_commit(list) != 0) {
        file_list_abort(list);
        LogPrint(1, "file_list_check_files_presence: ERROR write head\n");
    }
}

} // namespace

std::unique_ptr<file_list_t> img_list_create(cstr path, const img_list_head_t &head) {
    std::unique_ptr<file_list_t> list = file_list_create(path, sizeof head, sizeof(img_list_entry_t));
    if (!list)
        return nullptr;
    file_list_begin(*list);
    if (img_list_set_head(*list, head) && file_list_commit(*list) == 0)
        return list;
    file_list_unlink(path);
    return nullptr;
}

std::unique_ptr<file_list_t> img_list_open(cstr path) {
    std::unique_ptr<file_list_t> list = file_list_open(path);
    if (list
        && (list->head.head_data_size != sizeof(img_list_head_t)
            || list->head.data_size != sizeof(img_list_entry_t))) {
        LogPrint(1, "img_list_open: ERROR >%s< has records of other sizes\n", path.c_str());
        return nullptr;
    }
    return list;
}

std::unique_ptr<tvk_lock_t> img_list_lock(cstr capture) {
    // Not the list itself: it may be missing, and is replaced when it is rebuilt.
    const std::string file = gen_path({capture, "tmp", "job-open"});
    if (capture.empty() || !tvk_exists(gen_path({capture, "job"})))
        return tvk_lock_file(file, 0);
    if (make_folder_for(capture, file))
        ktl::unique_fd(tvk_open(file, O_RDONLY | O_CREAT, 0666));
    return tvk_lock_file(file, 255);
}

std::optional<img_list_head_t> img_list_get_head(file_list_t &list) {
    return record_of<img_list_head_t>(file_list_get_head_data(list));
}

std::optional<img_list_entry_t> img_list_get_entry(file_list_t &list, file_list_pos_t slot) {
    return record_of<img_list_entry_t>(file_list_get_data(list, slot));
}

std::optional<std::vector<img_list_page_t>> img_list_get_pages(file_list_t &list) {
    std::vector<img_list_page_t> pages;
    int result = file_list_foreach(list, 0, [&](file_list_t &, file_list_pos_t slot) {
        std::optional<img_list_entry_t> entry = img_list_get_entry(list, slot);
        if (entry)
            pages.push_back({slot, *entry});
        return entry ? 0 : 1;
    });
    if (result == 0 && int(pages.size()) == file_list_used(list))
        return pages;
    LogPrint(1, "img_list_get_pages: ERROR %zu of %d entries read\n", pages.size(), file_list_used(list));
    return std::nullopt;
}

bool img_list_set_head(file_list_t &list, const img_list_head_t &head) {
    return file_list_set_head_data(list, bytes_of(head)) == sizeof head;
}

bool img_list_set_entry(file_list_t &list, file_list_pos_t slot, const img_list_entry_t &entry) {
    return file_list_set_data(list, slot, bytes_of(entry)) == sizeof entry;
}

file_list_pos_t img_list_add(file_list_t &list, const img_list_entry_t &entry, file_list_pos_t before) {
    return before ? file_list_insert(list, before, true, bytes_of(entry))
                  : file_list_append(list, bytes_of(entry));
}

std::string img_list_describe(int place, const img_list_entry_t &entry) {
    return ktl::format(
        "%5d %s flag 0x%04x uflags 0x%x format %d side %d split %d/%d group %d version %d >%s<", place,
        entry.image.str().c_str(), entry.flag, entry.uflags, entry.format, entry.side, entry.split_page,
        entry.split_count, entry.split_group, entry.image_version, entry.dst.str().c_str());
}

std::vector<std::string> file_list_check_files_presence(file_list_t &list, cstr capture,
                                                        std::uint32_t flags) {
    static constexpr struct {
        std::uint32_t flag;
        int typ;
        const char *word;
    } checks[] = {{IMG_FLAG_IMAGE, IMG_DATA_IMAGE, "Image"},
                  {IMG_FLAG_PREVIEW, IMG_DATA_PREVIEW, "Preview"},
                  {IMG_FLAG_SPECIAL, IMG_DATA_SPECIAL, "Special"}};
    const auto head = img_list_get_head(list);
    const auto pages = img_list_get_pages(list);
    if (!head || !pages)
        return {ktl::format("Check List: Unable to read >%s<", list.list.c_str())};
    if (head->version < 2)
        upgrade(list, *head, capture, *pages);
    std::vector<std::string> missing;
    for (const auto &[slot, entry] : *pages)
        for (const auto &check : checks)
            if (entry.flag & flags & check.flag)
                if (const std::string file = path_of(capture, check.typ, entry.image.str());
                    !tvk_exists(file))
                    missing.push_back(ktl::format("Check %s: Missing >%s<", check.word, file.c_str()));
    return missing;
}

void img_mng_set_scan_counter_vars(const img_list_head_t &head, name_t &name) {
    static constexpr const char *variables[IMG_COUNTERS] = {"cnt_scan_front",
                                                            "cnt_deleted_front",
                                                            "cnt_insert_deleted_front",
                                                            "cnt_replace_scan_front",
                                                            "cnt_scan_back",
                                                            "cnt_deleted_back",
                                                            "cnt_insert_deleted_back",
                                                            "cnt_replace_scan_back",
                                                            "cnt_placeholder",
                                                            "cnt_deleted_placeholder",
                                                            "cnt_insert_deleted_placeholder",
                                                            "cnt_replace_placeholder",
                                                            "cnt_image_imported"};
    for (std::size_t i = 0; i < IMG_COUNTERS; i++)
        name_sym_put_val(name, variables[i], head.counters[i]);
}
