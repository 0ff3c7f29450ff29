/*
 * Takes hold of a job by its lock, copies the pages a run is to work on into a second list beside
 * the job's own, and tells afterwards whether that copy covers the job's images. select_pages()
 * reads and checks the job's list before it creates the copy, and adds the pages between
 * file_list_begin() and file_list_commit(). Trouble there ends in a failure thrown through the
 * log, while covers_job() answers false for a list that it cannot read.
 */
#include "finalize/selection.h"

#include "base/files/path.h"
#include "common/ktl_home.h"
#include "finalize/status.h"
#include "finalize/ticket.h"

#include <algorithm>
#include <set>
#include <thread>

namespace ktl::finalize {

namespace {

bool has_image(const img_list_page_t &page) {
    return page.entry.flag & IMG_FLAG_IMAGE;
}

// Id and version of each.
std::optional<std::set<std::pair<std::string, int>>> images_of(file_list_t &list) {
    std::optional<std::vector<img_list_page_t>> pages = img_list_get_pages(list);
    if (!pages)
        return std::nullopt;
    // Sorted by id and then version, as std::ranges::includes() in covers_job() needs both of its
    // ranges to be.
    std::set<std::pair<std::string, int>> images;
    for (const img_list_page_t &page : *pages)
        if (has_image(page))
            images.emplace(page.entry.image.str(), page.entry.image_version);
    return images;
}

} // namespace

// Makes up to 21 tries with 50 ms after each, so a busy job is given up after about a second. The
// lock returned may carry an error other than LOCK_ERR_LOCKED.
std::unique_ptr<tvk_lock_t> lock_job(cstr capture_path, const job_log &log) {
    for (int tries = 0; tries <= 20; tries++) {
        std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture_path);
        // Any other failure passes: on a full disk a job has to be deleted all the more.
        if (lock->error != LOCK_ERR_LOCKED)
            return lock;
        // Who hands a job over lets go of it a moment later.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    log.fail(FINALIZE_ERR_JOB_OPEN, "ERROR: The job is open in another program");
}

selection_t select_pages(cstr capture_path, int selection, const job_log &log) {
    std::string source_path = gen_path({capture_path, "file-list"});
    std::string path = gen_path({capture_path, selection_list_name});
    file_list_unlink(path);
    std::unique_ptr<file_list_t> source = img_list_open(source_path);
    if (!source)
        log.fail(FINALIZE_ERR_OPEN_LIST, "ERROR(15): Unable to open ->%s<-", source_path.c_str());
    std::optional<img_list_head_t> head = img_list_get_head(*source);
    if (!head)
        log.fail(FINALIZE_ERR_READ_LIST_HEAD, "ERROR(17): Unable to read file list header");
    std::optional<std::vector<img_list_page_t>> pages = img_list_get_pages(*source);
    if (!pages)
        log.fail(FINALIZE_ERR_READ_LIST, "ERROR(40): Unable to read file list data");
    std::set<std::string> ids;
    for (const auto &[slot, entry] : *pages)
        if (!ids.insert(entry.image.str()).second)
            log.fail(FINALIZE_ERR_DAMAGED_LIST, "ERROR: Two pages of the list have the number %s",
                     entry.image.str().c_str());

    // Set before the copy is created, so that both the new list and selection_t::head carry the
    // flag; this head is a copy itself, and the job's own list is not written.
    head->flags |= IMG_HEAD_FINALIZING;
    selection_t selected{.list = img_list_create(path, *head), .head = *head};
    if (!selected.list)
        log.fail(FINALIZE_ERR_OPEN_LIST, "ERROR(15): Unable to open ->%s<-", path.c_str());
    bool by_mark = selection == FINALIZE_MARKED_IMAGES || selection == FINALIZE_MARKED_IMAGES_NORMAL;
    file_list_begin(*selected.list);
    // Each pair is a copy, so the changes to its flags reach the new list and selected.pages only.
    // Of ten pages with three marked, FINALIZE_MARKED_IMAGES copies three and
    // FINALIZE_MARKED_IMAGES_NORMAL all ten, seven as placeholders; images is 3 and book holds ten
    // ids both times.
    for (auto [slot, entry] : *pages) {
        selected.book.push_back(entry.image.str());
        bool wanted = by_mark
                          ? entry.uflags & IMG_UFLAG_MARKED
                          : selection != FINALIZE_WITHOUT_PLACEHOLDER || !(entry.flag & IMG_FLAG_PLACEHOLDER);
        if (!wanted && selection != FINALIZE_MARKED_IMAGES_NORMAL)
            continue;
        if (!wanted)
            entry.flag = IMG_FLAG_PLACEHOLDER;
        if (by_mark)
            entry.uflags &= ~IMG_UFLAG_MARKED;
        selected.images += wanted;
        selected.pages.push_back({img_list_add(*selected.list, entry), entry});
        if (selected.pages.back().slot <= 0)
            log.fail(FINALIZE_ERR_APPEND_LIST, "ERROR: Unable to append to ->%s<-", path.c_str());
    }
    if (file_list_commit(*selected.list) != 0)
        log.fail(FINALIZE_ERR_APPEND_LIST, "ERROR: Unable to write ->%s<-", path.c_str());
    selected.scans = int(std::ranges::count_if(selected.pages, has_image));
    if (selected.scans == 0)
        log.fail(FINALIZE_ERR_NO_OUTPUT, "ERROR: The selected pages hold no image");
    return selected;
}

// Also true when the selection holds more than the job, such as a page deleted since. If the job
// has b in version 2 and the selection has it in version 1, the job is not covered.
bool covers_job(file_list_t &selected, cstr capture_path) {
    std::unique_ptr<file_list_t> whole = img_list_open(ktl_gen_file_list_path(capture_path));
    auto wanted = whole ? images_of(*whole) : std::nullopt, done = images_of(selected);
    return wanted && done && std::ranges::includes(*done, *wanted);
}

} // namespace ktl::finalize
