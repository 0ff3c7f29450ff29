// Rebuilding a job's list from its trace and its files.
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/ktl_home.h"
#include "image/tvk_img_check.h"
#include "img-list/page_files.h"
#include "img-list/page_info.h"

#include <fcntl.h>
#include <set>

using namespace ktl::pages;

namespace {

struct whole_list {
    img_list_head_t head;
    std::vector<img_list_page_t> pages;
};

// As far as the trace reaches.
std::optional<whole_list> read_trace(const std::string &trace, const std::string &scratch) {
    if (!tvk_exists(trace))
        return std::nullopt;
    file_list_unlink(scratch);
    if (tvk_file_list_re_construct(trace, scratch) != 0)
        LogPrint(1, "img_list_recover: WARNING the trace is not complete\n");
    std::unique_ptr<file_list_t> list = img_list_open(scratch);
    auto head = list ? img_list_get_head(*list) : std::nullopt;
    auto pages = head ? img_list_get_pages(*list) : std::nullopt;
    file_list_unlink(scratch);
    return pages ? std::optional(whole_list{*head, std::move(*pages)}) : std::nullopt;
}

std::string job_name(cstr capture) {
    const auto folder =
        tvk_exists(gen_path({capture, "job"})) ? ktl_cfg_gen_job_files_path(capture) : std::nullopt;
    std::shared_ptr<ktl_cfg_t> job = folder ? ktl_cfg_open_read(gen_path({folder, "job"})) : nullptr;
    return job ? ktl_cfg_id_get_str(&job->item, cfg_key::job_name, "") : "";
}

// The files tell what the page has: they may be newer than a trace that ends early.
void take_files(cstr capture, img_list_entry_t &entry) {
    const std::string id = entry.image.str();
    entry.flag = (entry.flag & (IMG_FLAG_PLACEHOLDER | IMG_FLAG_MESSAGE | IMG_FLAG_VIRTUAL_RESCAN))
                 | flags_on_disk(capture, id);
    const int counted = std::exchange(entry.image_version, 0);
    while (tvk_exists(path_of(capture, IMG_DATA_IMAGE, version_id(id, entry.image_version))))
        entry.image_version++;
    if (entry.image_version > 0)
        entry.flag |= IMG_FLAG_VIRTUAL_RESCAN;
    if (entry.flag & IMG_FLAG_IMAGE && (!entry.format || entry.image_version != counted))
        entry.format = std::max(tvk_read_img_format(path_of(capture, IMG_DATA_IMAGE, id)), 0);
}

img_list_entry_t entry_from_info(cstr capture, cstr id) {
    img_list_entry_t entry;
    entry.image = id;
    if (std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(path_of(capture, IMG_DATA_INFO, id))) {
        entry.side = ktl_cfg_id_get_int(&info->item, "side", 0);
        entry.split_page = ktl_cfg_id_get_int(&info->item, "split_page", 0);
        entry.scan_time = std::uint32_t(ktl_cfg_id_get_int(&info->item, "scan_time", 0));
        entry.dst = ktl_cfg_id_get_str(&info->item, "user_name", "");
        if (ktl_cfg_id_get_str(&info->item, "format", "") == tvk_get_img_ext(IMG_TYPE_PLACEHOLDER)) {
            entry.flag = IMG_FLAG_PLACEHOLDER;
            entry.format = IMG_TYPE_PLACEHOLDER;
        }
    }
    if (tvk_exists(path_of(capture, messages, id)))
        entry.flag |= IMG_FLAG_MESSAGE;
    return entry;
}

// Appends the pages on disk that are newer than the list.
void add_newer_pages(cstr capture, whole_list &list) {
    std::set<std::string> ids;
    for (int typ : {IMG_DATA_IMAGE, IMG_DATA_INFO})
        for (std::string &id : ids_on_disk(capture, typ))
            ids.insert(std::move(id));
    const int first_new = list.head.next_id;
    for (const std::string &id : ids) {
        const std::optional<int> number = page_id_number(id);
        if (!number || *number < first_new)
            continue;
        img_list_entry_t entry = entry_from_info(capture, id);
        entry.split_group = list.head.next_group++;
        list.pages.push_back({0, entry});
        list.head.next_id = std::max(list.head.next_id, *number + 1);
    }
}

// False when the entry stands for nothing.
bool keep_page(cstr capture, img_list_entry_t &entry) {
    const std::string id = entry.image.str();
    if (page_id_number(id))
        take_files(capture, entry);
    if (!page_id_number(id) || !(entry.flag & (IMG_FLAG_IMAGE | IMG_FLAG_PLACEHOLDER))) {
        LogPrint(1, "img_list_recover: WARNING no image >%s<, entry dropped\n", id.c_str());
        return false;
    }
    const std::string file = path_of(capture, IMG_DATA_INFO, id);
    if (!(entry.flag & IMG_FLAG_INFO) && make_folder_for(file)) {
        std::shared_ptr<ktl_cfg_t> info = page_info_open(file);
        page_info_complete(*info, entry);
        if (ktl_cfg_write(info.get()) == 0)
            entry.flag |= IMG_FLAG_INFO;
    }
    return true;
}

bool write_new(cstr path, const img_list_head_t &head, const std::vector<img_list_page_t> &pages) {
    std::unique_ptr<file_list_t> list = img_list_create(path, head);
    if (!list)
        return false;
    file_list_begin(*list);
    return std::ranges::all_of(pages, [&](auto &page) { return img_list_add(*list, page.entry) > 0; })
           && file_list_commit(*list) == 0;
}

bool back_up(const file_list_t &files) {
    if (!tvk_exists(files.list) && !tvk_exists(files.trace))
        return true;
    for (const std::string &file : {files.list, files.trace}) // a backup takes both
        ktl::unique_fd(tvk_open(file, O_RDONLY | O_CREAT, ktl::own_file_mode()));
    return file_list_backup(files.list, true) == 0;
}

} // namespace

bool ktl::pages::replace_list(cstr path, const img_list_head_t &head,
                              const std::vector<img_list_page_t> &pages) {
    const std::string scratch = path.str() + "-new";
    file_list_unlink(scratch);
    if (!write_new(scratch, head, pages) || file_list_rename(scratch, path) != 0) {
        file_list_unlink(scratch);
        return false;
    }
    ktl::sync_folder(path);
    return true;
}

int img_list_recover(cstr capture) {
    if (capture.empty() || !tvk_exists(capture)) {
        LogPrint(1, "img_list_recover: ERROR no capture folder >%s<\n", capture.c_str());
        return 1;
    }
    const file_list_t files(ktl_gen_file_list_path(capture));
    std::optional<whole_list> list = read_trace(files.trace, files.list + "-new");
    if (!list) {
        list.emplace();
        list->head.next_id = 0;
        list->head.job = job_name(capture);
    }
    add_newer_pages(capture, *list);
    list->head.next_id = std::max(list->head.next_id, 1);
    std::vector<img_list_page_t> kept;
    for (img_list_page_t &page : list->pages)
        if (keep_page(capture, page.entry))
            kept.push_back(page);
    list->pages = std::move(kept);

    if (!back_up(files) || !replace_list(files.list, list->head, list->pages)) {
        LogPrint(1, "img_list_recover: ERROR write >%s<\n", files.list.c_str());
        return 1;
    }
    return 0;
}
