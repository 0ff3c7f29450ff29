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

std::string job_name(cstr capture) {
    const auto folder =
        tvk_exists(gen_path({capture, "job"})) ? ktl_cfg_gen_job_files_path(capture) : std::nullopt;
    std::shared_ptr<ktl_cfg_t> job = folder ? ktl_cfg_open_read(gen_path({folder, "job"})) : nullptr;
    return job ? ktl_cfg_id_get_str(&job->item, cfg_key::job_name, "") : "";
}

// The files tell what the page has: they may be newer than the list.
void take_files(cstr capture, img_list_entry_t &entry) {
    const std::string id = entry.image.str();
    const int counted = std::exchange(entry.image_version, 0);
    while (tvk_exists(path_of(capture, IMG_DATA_IMAGE, version_id(id, entry.image_version))))
        entry.image_version++;
    if (entry.image_version > 0 && !tvk_exists(path_of(capture, IMG_DATA_IMAGE, id))) {
        entry.image_version--;
        (void)settle_versions(capture, entry); // else the page stays without an image, and in its place
    }
    entry.flag = (entry.flag & (IMG_FLAG_PLACEHOLDER | IMG_FLAG_MESSAGE | IMG_FLAG_VIRTUAL_RESCAN))
                 | flags_on_disk(capture, id);
    if (entry.image_version > 0)
        entry.flag |= IMG_FLAG_VIRTUAL_RESCAN;
    if (!(entry.flag & IMG_FLAG_IMAGE)) {
        if (entry.format == IMG_TYPE_PLACEHOLDER)
            entry.flag |= IMG_FLAG_PLACEHOLDER;
        return;
    }
    if (entry.format != IMG_TYPE_PLACEHOLDER)
        entry.flag &= ~IMG_FLAG_PLACEHOLDER;
    if (!entry.format || entry.image_version != counted)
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

void complete_info(cstr capture, img_list_entry_t &entry) {
    const std::string file = path_of(capture, IMG_DATA_INFO, entry.image.str());
    if (entry.flag & IMG_FLAG_INFO || !make_folder_for(capture, file))
        return;
    std::shared_ptr<ktl_cfg_t> info = page_info_open(file);
    page_info_complete(*info, entry);
    if (ktl_cfg_write(info.get()) == 0)
        entry.flag |= IMG_FLAG_INFO;
}

// The list itself where it fits the images, unless its trace knows more of them.
page_list known_pages(cstr capture) {
    const std::optional<page_list> trace = read_trace(capture),
                                   list = read_pages(img_list_open(ktl_gen_file_list_path(capture)).get());
    const list_check of_trace = trace ? check_list(capture, *trace) : list_check{},
                     of_list = list ? check_list(capture, *list) : list_check{};
    if (of_list.sound && (!of_trace.sound || of_list.newer.size() <= of_trace.newer.size()))
        return *list;
    if (trace || list)
        return trace ? *trace : *list;
    page_list none;
    none.head.job = job_name(capture);
    return none;
}

// Afterwards every image has an entry, and every entry that can be trusted its place.
void match_files(cstr capture, page_list &list) {
    std::set<std::string> listed;
    std::erase_if(list.pages, [&](const img_list_page_t &page) {
        const std::string id = page.entry.image.str();
        return page_id_number(id).value_or(last_id + 1) > last_id || !listed.insert(id).second;
    });
    const list_check check = check_list(capture, list);
    const bool is_older = check.unsettled > 1 || !check.newer.empty();
    std::erase_if(list.pages, [&](img_list_page_t &page) {
        if (!is_older) // else a version that it does not count is no leftover of a kill
            (void)settle_versions(capture, page.entry);
        take_files(capture, page.entry);
        // Of a page that was deleted since then nothing is left. Any other keeps its place.
        return is_older && !flags_on_disk(capture, page.entry.image.str());
    });

    std::set<std::string> ids = page_ids_on_disk(capture, IMG_DATA_IMAGE);
    ids.merge(page_ids_on_disk(capture, IMG_DATA_INFO));
    for (const std::string &id : ids) {
        if (listed.contains(id))
            continue;
        img_list_entry_t entry = entry_from_info(capture, id);
        take_files(capture, entry);
        if (!(entry.flag & (IMG_FLAG_PLACEHOLDER | IMG_FLAG_IMAGE)))
            continue; // a rest of a deleted page
        entry.split_group = list.head.next_group++;
        list.pages.push_back({0, entry});
    }
    if (list.head.next_id < 1 || list.head.next_id > last_id)
        list.head.next_id = 1;
    for (img_list_page_t &page : list.pages) {
        complete_info(capture, page.entry);
        list.head.next_id = std::max(list.head.next_id, *page_id_number(page.entry.image.str()) + 1);
    }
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

std::optional<page_list> ktl::pages::read_trace(cstr capture) {
    const file_list_t files(ktl_gen_file_list_path(capture));
    const std::string scratch = files.list + "-new";
    if (!tvk_exists(files.trace))
        return std::nullopt;
    file_list_unlink(scratch);
    if (tvk_file_list_re_construct(files.trace, scratch) != 0)
        LogPrint(1, "img_list_recover: WARNING the trace is not complete\n");
    std::optional<page_list> list = read_pages(img_list_open(scratch).get());
    file_list_unlink(scratch);
    return list;
}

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
    page_list list = known_pages(capture);
    match_files(capture, list);
    if (!back_up(files) || !replace_list(files.list, list.head, list.pages)) {
        LogPrint(1, "img_list_recover: ERROR write >%s<\n", files.list.c_str());
        return 1;
    }
    return 0;
}
