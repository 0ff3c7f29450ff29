/*
 * Maps pages and their saved versions to files in the job folder, and saves, shares, restores,
 * moves and removes those files. A page's current contents lie under its id, older versions under
 * the id with a number added, and both go through path_of. A rescan calls save_version before it
 * writes new contents, and settle_versions puts the saved ones back if it does not get through.
 * The image serves as the marker for this: it is handled last when files are restored or removed,
 * so an interrupted run can be recognised and repeated. Changed folders are synced so that new
 * names survive a crash.
 */
#include "img-list/page_files.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "img-list/page_info.h"

#include <fcntl.h>
#include <future>
#include <ranges>
#include <set>
#include <thread>
#include <unistd.h>

namespace ktl::pages {

namespace {

// Calls `func` with the kind and the id of every file that the page may have.
template <typename Func>
void for_each_file(const img_list_entry_t &entry, Func func) {
    // For an image_version of 2 this gives the id itself and versions 0 and 1. A version numbered
    // image_version is left out, as it exists only while a rescan is unsettled. Messages and page
    // index have no versions.
    const std::string id = entry.image.str();
    for (const content_kind &kind : contents) {
        func(kind.typ, id);
        for (int version = 0; version < entry.image_version; version++)
            func(kind.typ, version_id(id, version));
    }
    func(messages, id);
    func(IMG_DATA_PAGE_INDEX, id);
}

// Freeing the blocks of a large file takes a tenth of a second. That happens when it is closed: while this
// lives the file may be removed or replaced at once, and another thread does the waiting.
class freed_later {
public:
    // The open descriptor keeps the blocks alive after the name is gone, so this has to be
    // constructed before the file is removed or replaced.
    explicit freed_later(cstr file) : fd_(tvk_open(file, O_RDONLY)) {}
    ~freed_later() {
        struct stat st {};
        // Only the last close of a file without names frees its blocks. If another link is left,
        // as with a shared version, or the file has at most 16 MiB, it is closed right here.
        if (fd_ && ::fstat(fd_.get(), &st) == 0 && st.st_nlink == 0 && st.st_size > 16 * 1024 * 1024)
            std::thread([fd = std::move(fd_)] {}).detach();
    }

private:
    unique_fd fd_;
};

void remove_file(cstr file) {
    // Destroyed at the end of the function, and thus after the unlink, when the link count tells
    // whether the blocks are to be freed.
    const freed_later blocks(file);
    tvk_unlink(file);
}

// Gives the version `to` the files that `wanted` asks for. Page files are replaced, never changed in place,
// so a second name is as good as a copy.
template <typename Wanted>
bool share_contents(cstr capture, cstr from, cstr to, Wanted wanted) {
    std::vector<std::string> files;
    for (const content_kind &kind : contents) {
        const std::string source = path_of(capture, kind.typ, from), target = path_of(capture, kind.typ, to);
        if (!wanted(kind) || !tvk_exists(source))
            continue;
        // link fails if the target exists, and copying onto it could write into a file that
        // another version shares. Where linking is not possible the contents are copied instead.
        tvk_unlink(target);
        if (!make_folder_for(capture, target)
            || (::link(source.c_str(), target.c_str()) != 0
                && tvk_copy_file(source, target, COPY_SHARED) != 0))
            return false;
        files.push_back(target);
    }
    sync_folders(files);
    return true;
}

} // namespace

// Lies inside the job, so that a file staged here can as a rule be renamed to its final place.
std::string work_folder(cstr capture) {
    return gen_path({capture, "tmp", "work"});
}

std::int32_t &counter(img_list_head_t &head, const img_list_entry_t &page, img_counter_t front) {
    const int first = page.flag & IMG_FLAG_PLACEHOLDER ? CNT_PLACEHOLDER
                      : page.side                      ? CNT_SCAN_BACK
                                                       : CNT_SCAN_FRONT;
    // `front` selects a series of counters and `first` the position in it. The sum is right only
    // as long as CNT_SCAN_FRONT is 0 and each series has front, back and placeholder at the same
    // distances.
    return head.counters[std::size_t(first + front)];
}

std::string path_of(cstr capture, int typ, cstr id) {
    static constexpr std::pair<int, page_file> kinds[] = {{IMG_DATA_IMAGE, page_file::image},
                                                          {IMG_DATA_PREVIEW, page_file::preview},
                                                          {IMG_DATA_THUMBNAIL, page_file::thumbnail},
                                                          {IMG_DATA_INFO, page_file::info},
                                                          {IMG_DATA_SPECIAL, page_file::special},
                                                          {IMG_DATA_PAGE_INDEX, page_file::cmd},
                                                          {messages, page_file::message}};
    for (auto [its_typ, kind] : kinds)
        if (its_typ == typ)
            return page_path(capture, kind, id);
    // An empty path marks an unknown typ; put_data relies on it.
    return {};
}

std::string version_id(cstr id, int version) {
    return format("%s-%02d", id.c_str(), version);
}

// Packs page and version into one number: page 12, version 3 gives 12 * max_versions + 3, and the
// division in version_owner gives 12 again. This needs a valid page id and a version below
// max_versions.
std::int32_t version_number(const img_list_entry_t &page, int version) {
    return *page_id_number(page.image.str()) * max_versions + version;
}

std::string version_owner(std::int32_t number) {
    return page_id(number / max_versions);
}

bool make_folder_for(cstr capture, cstr path) {
    const std::string folder = tvk_split_path(path).value_or("");
    if (folder.empty() || tvk_exists(folder))
        return true;
    // Creates the missing parents first, but not the job folder itself: if that is gone, nothing
    // is made. Each new folder is synced at once, so that its own name lasts too.
    if (!tvk_exists(capture) || !make_folder_for(capture, folder) || cre_dir(nullptr, folder) != 0)
        return false;
    sync_folder(folder);
    return true;
}

void sync_folders(const std::vector<std::string> &files) {
    std::set<std::string> folders;
    // Each folder is synced once, however many files it got. The slash at the end makes the path
    // one inside the folder, like the file paths that sync_folder gets elsewhere.
    for (const std::string &file : files)
        folders.insert(*tvk_split_path(file) + "/");
    std::vector<std::future<void>> syncs;
    for (const std::string &folder : folders)
        syncs.push_back(std::async(syncs.empty() ? std::launch::deferred // by this thread, when all run
                                                 : std::launch::async | std::launch::deferred,
                                   [&folder] { sync_folder(folder); }));
    // The first wait runs the deferred sync here while the others may already be running. The
    // tasks refer to strings in `folders`, so all must be done before it goes.
    for (const std::future<void> &sync : syncs)
        sync.wait();
}

std::uint32_t flags_on_disk(cstr capture, cstr id) {
    std::uint32_t flags = 0;
    for (const content_kind &kind : contents)
        if (tvk_exists(path_of(capture, kind.typ, id)))
            flags |= kind.flag;
    return flags;
}

std::vector<std::string> ids_on_disk(cstr capture, int typ) {
    // An id consists of a folder and a name, so the folder two levels above any page's file holds
    // them all.
    const std::string root = *tvk_split_path(tvk_split_path(path_of(capture, typ, page_id(0))));
    const std::vector<std::string> none;
    std::vector<std::string> ids;
    if (tvk_exists(root))
        for (const std::string &folder : dir_list(root).value_or(none))
            for (const std::string &name : dir_list(gen_path({root, folder})).value_or(none))
                ids.push_back(folder + "/" + name);
    // check_list uses a binary search on the result.
    std::ranges::sort(ids);
    return ids;
}

void remove_contents(cstr capture, cstr id) {
    // The image goes last. If this is interrupted, settle_versions, which looks for images, still
    // finds the version and removes the rest.
    for (const content_kind &kind : contents | std::views::reverse)
        remove_file(path_of(capture, kind.typ, id));
}

void remove_all(cstr capture, const img_list_entry_t &entry) {
    for_each_file(entry, [&](int typ, cstr id) { remove_file(path_of(capture, typ, id)); });
}

bool move_all(cstr from, cstr to, const img_list_entry_t &entry) {
    bool moved = true;
    std::vector<std::string> targets;
    for_each_file(entry, [&](int typ, cstr id) {
        const std::string source = path_of(from, typ, id), target = path_of(to, typ, id);
        if (!tvk_exists(source))
            return;
        // `moved` stands at the end so that after one failure the remaining files are still moved,
        // while the result stays false.
        moved = make_folder_for(from, target) && tvk_move_file(source, target) == 0 && moved;
        targets.push_back(target);
    });
    sync_folders(targets);
    return moved;
}

bool carry_texts(cstr capture, cstr from_id, cstr to_id, std::initializer_list<const char *> keys) {
    const std::string from = path_of(capture, IMG_DATA_INFO, from_id),
                      to = path_of(capture, IMG_DATA_INFO, to_id);
    return std::ranges::all_of(keys, [&](const char *key) {
        // A key that the source lacks leaves the target as it is, and equal texts cause no write.
        const std::optional<std::string> text = page_info_get(from, key);
        return !text || text == page_info_get(to, key) || page_info_set(to, key, text);
    });
}

// The image is saved first and brought back last: as long as anything is left to do, its file tells.
bool save_version(cstr capture, const img_list_entry_t &entry) {
    const std::string id = entry.image.str();
    // Saves the kinds that the list says the page has, under its current version number: a page at
    // version 0 goes to version 0, and the rescan becomes version 1.
    return share_contents(capture, id, version_id(id, entry.image_version),
                          [&](const content_kind &kind) { return entry.flag & kind.flag; });
}

bool share_original(cstr capture, cstr from_id, cstr to_id) {
    return share_contents(capture, version_id(from_id, 0), version_id(to_id, 0),
                          [](const content_kind &) { return true; });
}

bool settle_versions(cstr capture, const img_list_entry_t &entry) {
    const std::string id = entry.image.str(), wanted = version_id(id, entry.image_version);
    int last = entry.image_version;
    // Higher versions are leftovers. With image_version 1 and images for 2 and 3, `last` climbs to
    // 3, then 3 and 2 are removed. Going downwards leaves no gap at which a repeated search would
    // stop too early.
    while (tvk_exists(path_of(capture, IMG_DATA_IMAGE, version_id(id, last + 1))))
        last++;
    for (; last > entry.image_version; last--)
        remove_contents(capture, version_id(id, last));
    for (const content_kind &kind : contents | std::views::reverse) {
        // Only an unfinished rescan leaves files under the current number. If there are none,
        // nothing is changed and the result is true, so calling this again does no harm.
        const std::string saved = path_of(capture, kind.typ, wanted), file = path_of(capture, kind.typ, id);
        if (!tvk_exists(saved))
            continue;
        const freed_later blocks(file);
        if (tvk_rename(saved, file) != 0) {
            LogPrint(1, "settle_versions: ERROR rename >%s<\n", saved.c_str());
            return false;
        }
        tvk_unlink(saved); // renaming does nothing to two names of one file
        sync_folder(file);
    }
    return true;
}

} // namespace ktl::pages
