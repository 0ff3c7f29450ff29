// The files of one page, taken together. What the sources of this folder share; for nobody else.
#pragma once

#include "img-list/img_store.h"
#include "img-name/page_path.h"

#include <set>

namespace ktl::pages {

// The kinds of file that make up what a page shows, and that a saved version keeps.
struct content_kind {
    int typ;
    std::uint32_t flag;
};
inline constexpr content_kind contents[] = {{IMG_DATA_IMAGE, IMG_FLAG_IMAGE},
                                            {IMG_DATA_PREVIEW, IMG_FLAG_PREVIEW},
                                            {IMG_DATA_THUMBNAIL, IMG_FLAG_THUMBNAIL},
                                            {IMG_DATA_INFO, IMG_FLAG_INFO},
                                            {IMG_DATA_SPECIAL, IMG_FLAG_SPECIAL}};
inline constexpr int messages = -1; // a kind beside the IMG_DATA_ ones
inline constexpr int max_versions = 100;
inline constexpr int last_id = 9999 * 1000 - 1;

// Where files are made ready; emptied when the job is opened.
std::string work_folder(cstr capture);
// The counter for this page's kind and side, of the same event as `front`.
std::int32_t &counter(img_list_head_t &head, const img_list_entry_t &page, img_counter_t front);

// Empty for a kind that has no file.
std::string path_of(cstr capture, int typ, cstr id);
std::string version_id(cstr id, int version);
// The number by which a part knows the version that it was cut from, and the id of the page that has it.
std::int32_t version_number(const img_list_entry_t &page, int version);
std::string version_owner(std::int32_t number);
// For a file of the job. False, too, when the capture folder itself is missing: its disk is off, and what was
// made in its place would hide the job.
[[nodiscard]] bool make_folder_for(cstr capture, cstr path);
// Waits until the names of these files are on disk, for all folders at the same time.
void sync_folders(const std::vector<std::string> &files);
// The IMG_FLAG_ bits of the files that are there.
std::uint32_t flags_on_disk(cstr capture, cstr id);
// The ids of all files of one kind, saved versions included, sorted.
std::vector<std::string> ids_on_disk(cstr capture, int typ);
// The pages that these files belong to.
std::set<std::string> page_ids_on_disk(cstr capture, int typ);

void remove_contents(cstr capture, cstr id);
// With versions, messages and page index values.
void remove_all(cstr capture, const img_list_entry_t &entry);
// The same, to the same names below another folder, on disk. After a failure some have moved.
[[nodiscard]] bool move_all(cstr from, cstr to, const img_list_entry_t &entry);

// Copies the texts with these keys from one page's or version's info file into another's.
[[nodiscard]] bool carry_texts(cstr capture, cstr from_id, cstr to_id,
                               std::initializer_list<const char *> keys);

// Saves the page's contents under the number `image_version`, on disk.
[[nodiscard]] bool save_version(cstr capture, const img_list_entry_t &entry);
// Gives a page that was cut from another that one's original as its first version.
[[nodiscard]] bool share_original(cstr capture, cstr from_id, cstr to_id);
// A saved version that the entry does not count is what the page has to show: this brings it back, and
// removes later ones. So rescanning and undoing are decided by the list's commit alone.
[[nodiscard]] bool settle_versions(cstr capture, const img_list_entry_t &entry);

// A job's list as it was read.
struct page_list {
    img_list_head_t head;
    std::vector<img_list_page_t> pages;
};
std::optional<page_list> read_pages(file_list_t *list); // nothing without a list
// Whether changes will find its places, both ways. Without that it still tells the order of the pages.
bool has_sound_links(file_list_t &list, const std::vector<img_list_page_t> &pages);
// What the trace makes of the list, as far as it reaches.
std::optional<page_list> read_trace(cstr capture);

// A list beside the images on disk.
struct list_check {
    bool sound = false; // else it would hide images, or lose them with the next change
    int unsettled = 0;  // pages with a saved version that their entry does not count; a kill leaves one
    std::set<std::string> newer; // pages that are on disk and were made after the list
};
list_check check_list(cstr capture, const page_list &list);

// Puts a new list of these entries in the place of the one at `path`, in one step. Their slots do not count.
[[nodiscard]] bool replace_list(cstr path, const img_list_head_t &head,
                                const std::vector<img_list_page_t> &pages);

} // namespace ktl::pages
