// Whether a page list can be that of the images on disk.
#include "image/tvk_img_check.h"
#include "img-list/page_files.h"

#include <ranges>

namespace ktl::pages {

namespace {

// Of the page that a file belongs to, itself or as a saved version; empty for any other file.
std::string owner_of(const std::string &id) {
    const std::string owner = id.substr(0, PAGE_ID_LENGTH);
    const bool is_page = id.size() == PAGE_ID_LENGTH || id[PAGE_ID_LENGTH] == '-';
    return is_page && page_id_number(owner) ? owner : "";
}

// A picture that is taken for a placeholder would not be delivered, and the other way round.
bool is_kind_possible(const img_list_entry_t &page, bool has_image) {
    const bool is_placeholder = page.flag & IMG_FLAG_PLACEHOLDER,
               has_its_format = page.format == IMG_TYPE_PLACEHOLDER;
    return has_image ? page.flag & IMG_FLAG_IMAGE && (has_its_format || !is_placeholder)
                     : is_placeholder || !has_its_format;
}

// After a kill the trace says the same as the list. Otherwise the number of versions is damaged, or the list
// comes from a backup, and what the page shows would be thrown away.
bool trace_agrees(cstr capture, const img_list_entry_t &page) {
    const std::optional<page_list> trace = read_trace(capture);
    return !trace || std::ranges::any_of(trace->pages, [&](const img_list_page_t &traced) {
        return traced.entry.image.str() == page.image.str()
               && traced.entry.image_version == page.image_version;
    });
}

} // namespace

std::optional<page_list> read_pages(file_list_t *list) {
    auto head = list ? img_list_get_head(*list) : std::nullopt;
    auto pages = head ? img_list_get_pages(*list) : std::nullopt;
    return pages ? std::optional(page_list{*head, std::move(*pages)}) : std::nullopt;
}

bool has_sound_links(file_list_t &list, const std::vector<img_list_page_t> &pages) {
    file_list_pos_t last = 0;
    for (const img_list_page_t &page : pages) {
        const std::optional<file_list_entry_t> links = file_list_read_entry(list, page.slot);
        if (!links || links->prev != last || page.slot > list.head.count)
            return false;
        last = page.slot;
    }
    return last == list.head.last;
}

std::set<std::string> page_ids_on_disk(cstr capture, int typ) {
    std::set<std::string> ids;
    for (const std::string &id : ids_on_disk(capture, typ))
        ids.insert(owner_of(id));
    ids.erase("");
    return ids;
}

list_check check_list(cstr capture, const page_list &list) {
    const std::vector<std::string> images = ids_on_disk(capture, IMG_DATA_IMAGE);
    auto on_disk = [&](const std::string &id) { return std::ranges::binary_search(images, id); };
    list_check found{.sound = list.head.next_id >= 1 && list.head.next_id <= last_id + 1};
    std::set<std::string> ids, shown;
    const img_list_entry_t *unsettled = nullptr;
    bool lacks_image = false;
    for (const img_list_entry_t &page : list.pages | std::views::transform(&img_list_page_t::entry)) {
        const std::string id = page.image.str();
        const bool is_unsettled = on_disk(version_id(id, page.image_version)),
                   has_image = is_unsettled || on_disk(id);
        found.sound = found.sound && page_id_number(id) && ids.insert(id).second && page.image_version >= 0
                      && page.image_version <= max_versions && is_kind_possible(page, has_image);
        if (is_unsettled)
            found.unsettled++, unsettled = &page;
        if (has_image || page.flag & IMG_FLAG_PLACEHOLDER)
            shown.insert(id);
        else
            lacks_image = true;
    }
    for (const std::string &id : images)
        if (const std::string owner = owner_of(id); !owner.empty() && !shown.contains(owner)) {
            found.sound = found.sound && !lacks_image;
            if (*page_id_number(owner) >= list.head.next_id)
                found.newer.insert(owner);
        }
    found.sound = found.sound && found.unsettled <= 1 && (!unsettled || trace_agrees(capture, *unsettled));
    return found;
}

} // namespace ktl::pages
