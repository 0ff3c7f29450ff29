// Opening a job, and what is done to pages that are in it.
#include "img-list/img_store.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/copy_dir.h"
#include "common/ktl_home.h"
#include "image/tvk_img_check.h"
#include "img-list/page_files.h"
#include "img-list/page_info.h"
#include "img-name/img_msg.h"

#include <ranges>
#include <set>

using namespace ktl::pages;

namespace {

// What shows that an operator has worked on a page.
constexpr std::initializer_list<const char *> typed_texts = {"user_name", "user_text"};

// Whether it is a part of that version of the page, or of a later one.
bool is_cut_from(const img_list_entry_t &part, const img_list_entry_t &page, int version) {
    // The range is half open, so parts cut from an earlier version stay out. With version 1, a
    // part cut from version 0 does not match, while those cut from version 1 or 2 do.
    return part.group >= version_number(page, version) && part.group < version_number(page, max_versions);
}

// The slot counts as well: the same pages in other slots are not the same list, because later
// writes address an entry by its slot.
bool is_same_page(const img_list_page_t &a, const img_list_page_t &b) {
    return a.slot == b.slot && std::memcmp(&a.entry, &b.entry, sizeof a.entry) == 0;
}

// True when that changed the word.
bool set_bits(std::uint32_t &word, std::uint32_t bits, bool on) {
    // With word 5 and bits 2 switched on, wanted is 7 and the result is true; a second call finds
    // 7 already there and returns false. change_entries relies on this to write only the entries
    // that differ.
    const std::uint32_t wanted = on ? word | bits : word & ~bits;
    return std::exchange(word, wanted) != wanted;
}

} // namespace

// The lock comes before anything is deleted or rebuilt, since the trash and the work folder could
// be in use by another program that has the job open. On each failure after that the half-built
// store is destroyed, which also gives the lock back.
std::unique_ptr<img_store> img_store::open(cstr capture, open_error *why, bool rebuild) {
    auto fail = [&](open_error error) {
        LogPrint(1, "img_store: ERROR %s >%s<\n", error == open_error::in_use ? "job in use" : "open job",
                 capture.c_str());
        if (why)
            *why = error;
        return nullptr;
    };
    if (capture.empty() || !tvk_exists(capture))
        return fail(open_error::failed);
    // Any other failure, such as a full disk, must not keep the operator from the job.
    std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture);
    if (lock->error == LOCK_ERR_LOCKED)
        return fail(open_error::in_use);

    std::unique_ptr<img_store> store(new img_store);
    store->capture_ = capture.str();
    store->lock_ = std::move(lock);
    // Which page was deleted is kept in memory only, so files left in the trash by an earlier run
    // can no longer be put back.
    store->empty_trash();
    if (const std::string work = work_folder(capture); tvk_exists(work))
        del_dir(work);
    // When a rebuild is asked for, the first load is skipped and the list is read only after the
    // recovery. A job without pages does not count as rebuilt, even though its list was just made.
    if (rebuild || !store->load()) {
        if (img_list_recover(capture) != 0 || !store->load())
            return fail(open_error::failed);
        store->rebuilt_ = store->count() > 0;
    }
    if (!store->settle_pages())
        return fail(open_error::failed);
    // The result is not looked at: if the message flags cannot be written, the job opens all the
    // same with the old ones.
    store->find_messages();
    return store;
}

// abort comes first, while the lock is still held. The trash is emptied only if the job is still
// ours, because otherwise another program may have its own deleted page there. may_write also
// takes back a commit that broke off.
img_store::~img_store() {
    abort();
    if (may_write())
        empty_trash();
}

// head_ and pages_ are replaced only after every check has passed. list_ is set before that, so
// after a failure it refers to the list that was refused, until open loads again.
bool img_store::load() {
    list_ = img_list_open(ktl_gen_file_list_path(capture_));
    std::optional<page_list> list = read_pages(list_.get());
    if (!list)
        return false;
    const list_check check = check_list(capture_, *list);
    if (!check.sound || !has_sound_links(*list_, list->pages)) {
        LogPrint(1, "img_store: ERROR damaged list >%s<\n", list_->list.c_str());
        return false;
    }
    head_ = list->head;
    pages_ = std::move(list->pages);
    newer_images_ = int(check.newer.size());
    return true;
}

// Finishes what a rescan or its undoing had begun when the program was stopped.
bool img_store::settle_pages() const {
    // The saved versions of a page at version 2 are 0 and 1, and its present state has the plain
    // id. An image named as version 2 therefore shows that the list and the files are out of step,
    // as when restore_version had written the list but not yet moved the files. Pages without such
    // an image cost one lookup.
    const std::vector<std::string> images = ids_on_disk(capture_, IMG_DATA_IMAGE);
    return std::ranges::all_of(pages_, [&](const img_list_page_t &page) {
        const std::string unsettled = version_id(page.entry.image.str(), page.entry.image_version);
        return !std::ranges::binary_search(images, unsettled) || settle_versions(capture_, page.entry);
    });
}

// Finalize leaves messages that the list does not know of.
void img_store::find_messages() {
    // One listing of the folder spares a disk access for each page; the message itself is looked
    // at only where its file is in the listing. The flag is also cleared where the message has
    // gone.
    const std::vector<std::string> files = ids_on_disk(capture_, IMG_DATA_INFO);
    change_entries(1, count(), [&](img_list_entry_t &page) {
        const std::string id = page.image.str();
        const bool has_one =
            std::ranges::binary_search(files, id + ".ktl-msg") && img_msg_present(capture_, id);
        return set_bits(page.flag, IMG_FLAG_MESSAGE, has_one);
    });
}

// A lock without a descriptor passes as held, because open goes on when locking failed for another
// reason than a second user. If the lock was lost, it is taken anew, but kept only when the list
// on disk still equals pages_. Otherwise lock_ stays null, and the next call tries again.
bool img_store::is_held() {
    if (!tvk_exists(capture_))
        return false;
    if (lock_ && (!lock_->lock_fd || ktl::is_still_at(lock_->lock_fd.get(), lock_->lock_file)))
        return true;
    lock_.reset(); // first: on a share whose file numbers change it may still hold, and would refuse this
    std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture_);
    if (lock->error == LOCK_ERR_LOCKED)
        return false;
    const std::optional<page_list> list = read_pages(img_list_open(ktl_gen_file_list_path(capture_)).get());
    if (!list || !std::ranges::equal(list->pages, pages_, is_same_page)) {
        LogPrint(1, "img_store: ERROR another program has changed >%s<\n", capture_.c_str());
        return false;
    }
    lock_ = std::move(lock);
    return true;
}

// Places count from 1, so a page found at index 0 gives 1, and 0 is free to mean that no page has
// the id.
int img_store::place_of(cstr id) const {
    auto found = std::ranges::find(pages_, id.view(), [](auto &page) { return page.entry.image.str(); });
    return found == pages_.end() ? 0 : int(found - pages_.begin()) + 1;
}

std::string img_store::file(int place, int typ) const {
    return path_of(capture_, typ, entry(place).image.str());
}

// A commit that broke off and left its log is finished by whoever uses the list next. It was reported as
// failed, and the operator goes by the pages that he sees: so nothing is changed until the list tells of
// these again.
bool img_store::take_back_commit() {
    if (!half_committed_)
        return true;
    // head_ and pages_ still hold the state before the failed commit, since they are updated only
    // after a write has succeeded. The list is written anew from them and read back for its slots,
    // and then the files are brought in line. If a step fails, half_committed_ stays set and the
    // next may_write tries again.
    file_list_clr_nth(*list_);
    auto pages = replace_list(list_->list, head_, pages_) ? img_list_get_pages(*list_) : std::nullopt;
    if (pages)
        pages_ = std::move(*pages); // the same, in other slots
    half_committed_ = !pages || !settle_pages();
    LogPrint(1, "img_store: %s take back the last commit\n", half_committed_ ? "ERROR" : "WARNING");
    return !half_committed_;
}

// Runs `change` and the new head as one commit, and leaves pages_ to the caller, who may touch it
// only after true. `change` has to look up slots while it runs, not before: may_write can take
// back an earlier commit and so put the pages into other slots.
bool img_store::write_list(const img_list_head_t &head, const std::function<bool()> &change) {
    if (!may_write())
        return false;
    file_list_begin(*list_);
    if (!change() || !img_list_set_head(*list_, head) || file_list_commit(*list_) != 0) {
        file_list_abort(*list_);
        // A log that is still there after the abort means that the list may yet be completed from
        // it, so the next write must first restore the old state.
        half_committed_ = tvk_exists(list_->log);
        LogPrint(1, "img_store: ERROR write >%s<\n", list_->list.c_str());
        return false;
    }
    head_ = head;
    return true;
}

file_list_pos_t img_store::slot_at(int place) const {
    return has(place) ? pages_[std::size_t(place - 1)].slot : 0;
}

void img_store::changed(int place) const {
    if (on_change)
        on_change(place);
}

// The caller owns the mark and the store keeps only a weak pointer, so a mark ends when its last
// holder lets go. Expired ones are cleared out here, which keeps the vector from growing.
img_store::mark img_store::keep_place(int place) {
    std::erase_if(marks_, [](const auto &mark) { return mark.expired(); });
    const auto mark = std::make_shared<int>(place);
    marks_.push_back(mark);
    return mark;
}

// Only marks beyond `place` move. When page 3 is deleted, a mark at 4 goes to 3 and one at 3
// stays, now on the page that moved up. An insertion at 3 passes 2, so that a mark at 3 moves to
// 4.
void img_store::move_marks(int place, int by) {
    for (const auto &mark : marks_)
        if (const auto kept = mark.lock(); kept && *kept > place)
            *kept += by;
}

std::string img_store::trash() const {
    return gen_path({capture_, "tmp", "deleted"});
}

void img_store::empty_trash() {
    // Forgotten before the files go, so that insert_deleted cannot offer a page whose files are no
    // longer there.
    deleted_.reset();
    if (tvk_exists(trash()))
        del_dir_files(trash());
}

bool img_store::remove(int place) {
    if (!is_editable(place))
        return false;
    // A copy, because entry returns a reference into pages_, and the page is erased from there
    // before its files are moved.
    const img_list_entry_t page = entry(place);
    const std::string next = has(place + 1) ? entry(place + 1).image.str() : "";
    // The next page takes over index values before the list is written. `taken` records them, to
    // undo this if the write fails and to give them back if the page returns.
    const std::vector<page_index_value> taken =
        page_index_hand_on(capture_, page.image.str(), capture_, next);
    img_list_head_t head = head_;
    counter(head, page, CNT_DELETED_FRONT)++;
    if (!write_list(head, [&] { return file_list_del(*list_, slot_at(place)) == 0; })) {
        page_index_take_back(capture_, next, taken);
        return false;
    }
    pages_.erase(pages_.begin() + place - 1);
    // The trash holds one page, so the earlier one has to go before the files of this one are
    // moved in.
    drop_deleted();
    // What stays behind is found where it belongs when the page comes back.
    if (!move_all(capture_, trash(), page))
        LogPrint(1, "img_store: WARNING files of the deleted page %s stay\n", page.image.str().c_str());
    move_marks(place, -1);
    deleted_ = deleted_page{page, keep_place(place), next, taken};
    changed(place);
    return true;
}

void img_store::drop_deleted() {
    if (deleted_) {
        remove_all(trash(), deleted_->entry);
        // remove only warns when files could not be moved to the trash, so some may still lie in
        // the job's folder.
        remove_all(capture_, deleted_->entry);
    }
    deleted_.reset();
}

bool img_store::insert_deleted(int place) {
    if (transaction_ || !deleted_ || !may_write())
        return false;
    // With 5 pages, place 9 becomes 6, directly behind the last. slot_at(6) is then 0, which the
    // list takes as the end.
    place = std::clamp(place, 1, count() + 1);
    img_list_page_t page{0, deleted_->entry};
    img_list_head_t head = head_;
    counter(head, page.entry, CNT_INSERT_DELETED_FRONT)++;
    // The image and info files that the entry claims must be back in the job before the list names
    // the page.
    const std::uint32_t needed = page.entry.flag & (IMG_FLAG_IMAGE | IMG_FLAG_INFO);
    if (!move_all(trash(), capture_, page.entry)
        || (flags_on_disk(capture_, page.entry.image.str()) & needed) != needed || !write_list(head, [&] {
               return (page.slot = img_list_add(*list_, page.entry, slot_at(place))) > 0;
           }))
        return false;
    pages_.insert(pages_.begin() + place - 1, page);
    const std::string id = page.entry.image.str(), next = has(place + 1) ? entry(place + 1).image.str() : "";
    // This must come before move_marks, which would shift the deleted page's own mark. Back at its
    // old place and before the same heir, the page gets exactly what the heir took; anywhere else
    // its index values are settled against the pages around it.
    if (place == deleted_place() && next == deleted_->heir) {
        page_index_take_back(capture_, next, deleted_->taken);
    } else {
        std::vector<std::string> before;
        for (int other = 1; other < place; other++)
            before.push_back(entry(other).image.str());
        page_index_hold(capture_, id, next, before);
    }
    move_marks(place - 1, 1);
    deleted_.reset();
    changed(place);
    return true;
}

// `change` works on copies, and all changed entries go into one commit, so pages_ and the list
// change together or not at all. When nothing changed, the result is true without a write, and
// also for an empty range such as 1 to 0 in a job without pages.
bool img_store::change_entries(int first, int last, const std::function<bool(img_list_entry_t &)> &change) {
    std::vector<std::pair<int, img_list_entry_t>> changes;
    for (int place = first; place <= last; place++)
        if (img_list_entry_t page = entry(place); change(page))
            changes.emplace_back(place, page);
    auto write = [&](const auto &one) { return img_list_set_entry(*list_, slot_at(one.first), one.second); };
    if (!changes.empty() && !write_list(head_, [&] { return std::ranges::all_of(changes, write); }))
        return false;
    for (const auto &[place, page] : changes)
        pages_[std::size_t(place - 1)].entry = page;
    return true;
}

// Needs a version of at least 1, as the typed texts are compared with those saved for version - 1.
// A text that is missing equals an empty one.
bool img_store::is_as_cut(const img_list_entry_t &page, int version) const {
    const std::string id = page.image.str();
    auto text = [&](cstr of, const char *key) {
        return page_info_get(path_of(capture_, IMG_DATA_INFO, of), key).value_or("");
    };
    // Older programs told it by these texts alone.
    return page.image_version == version && !(page.uflags & IMG_UFLAG_EDITED)
           && std::ranges::all_of(typed_texts, [&](const char *key) {
                  return text(id, key) == text(version_id(id, version - 1), key);
              });
}

// A page that is no part just goes back to a saved version. For a part, its own later rescans are
// undone first, and then the page that it was cut from goes back to the version before the cut,
// which removes the part. With `all` this goes on upward, since that page may be a part itself.
std::optional<img_store::undone> img_store::undo_rescan(int place, bool all) {
    if (!is_editable(place) || entry(place).image_version < 1)
        return std::nullopt;
    const img_list_entry_t page = entry(place);
    if (!page.group)
        return restore_version(place, all ? 0 : page.image_version - 1);
    // A part at version 3 goes to 2, or with `all` to 1, the state just after the cut, and then
    // runs through this method again.
    if (page.image_version > 1) { // first what was done to the part
        const auto part = restore_version(place, all ? 1 : page.image_version - 1);
        return part && all ? undo_rescan(part->place, all) : part;
    }
    // A part is younger than its page. In a damaged list it might not be, and lead round in a circle.
    const std::string id = page.image.str(), owner = version_owner(page.group);
    const int whole = owner < id ? place_of(owner) : 0;
    // The group modulo max_versions is the version that was cut, and the cut made the next one.
    // With remainder 0, the whole page must still be at version 1 and unedited. If it is not, only
    // this part goes back, to its own version 0, and the other page keeps what was done to it.
    if (!whole || !is_as_cut(entry(whole), page.group % max_versions + 1)) {
        auto result = restore_version(place, 0);
        if (result && whole)
            result->parts_stay = true;
        return result;
    }
    // What was typed on the part goes back with it.
    for (const char *key : typed_texts)
        if (const auto text = page_info_get(file(place, IMG_DATA_INFO), key);
            text != page_info_get(file(whole, IMG_DATA_INFO), key) && !set_text(whole, key, text))
            return std::nullopt;
    // Afterwards the part has the same texts as its version 0 and no edited flag, so is_as_cut
    // holds for it. Without that, restore_version would take it for an edited page and leave it in
    // the job.
    if (!carry_texts(capture_, id, version_id(id, 0), typed_texts)
        || !page_index_copy_local(file(place, IMG_DATA_PAGE_INDEX), file(whole, IMG_DATA_PAGE_INDEX))
        || !set_edited(place, false))
        return std::nullopt;
    page_index_take_back(capture_, id, page_index_hand_on(capture_, id, capture_, owner));
    return all ? undo_rescan(whole, all) : restore_version(whole, page.group % max_versions);
}

std::optional<img_store::undone> img_store::restore_version(int place, int version) {
    img_list_entry_t page = entry(place);
    const std::string id = page.image.str(), saved = version_id(id, version);
    const std::uint32_t files = flags_on_disk(capture_, saved);
    if (!(files & IMG_FLAG_IMAGE)) {
        LogPrint(1, "img_store: ERROR version %s is missing\n", saved.c_str());
        return std::nullopt;
    }
    page.image_version = version;
    // The file flags are read from the saved version, as it may have had other files than the
    // present page. The message flag is carried over, and the rescan flag remains only if there is
    // still an earlier version to go back to.
    page.flag = files | (page.flag & IMG_FLAG_MESSAGE) | (version ? IMG_FLAG_VIRTUAL_RESCAN : 0u);
    page.format = std::max(tvk_read_img_format(path_of(capture_, IMG_DATA_IMAGE, saved)), 0);
    // What was typed since then belongs to the page, not to its version.
    if (!carry_texts(capture_, id, saved, {"user_name", "masking_name", "user_text"}))
        return std::nullopt;

    // A part that is taken back to its first version is the whole page, too, and the other parts go.
    const std::int32_t siblings = version ? 0 : std::exchange(page.group, 0);
    undone result{place, false};
    std::vector<std::pair<int, img_list_entry_t>> changes;
    std::vector<int> gone;
    // Parts cut from the restored version or a later one lose their ground, and at version 0 so do
    // the parts of the same group. Those untouched since the cut go and leave their flags, such as
    // a mark, to the page; the others stay as pages of their own with group 0.
    for (int other = 1; other <= count(); other++) {
        const img_list_entry_t &part = entry(other);
        if (other == place || !(is_cut_from(part, page, version) || (siblings && part.group == siblings)))
            continue;
        if (is_as_cut(part, 1)) {
            gone.push_back(other);
            page.uflags |= part.uflags;
        } else {
            changes.emplace_back(other, part).second.group = 0;
            result.parts_stay = true;
        }
    }
    changes.emplace_back(place, page);
    // Goes upward while pages_ is still complete: with parts 4 and 5 gone, 4 hands on to 5 before
    // 5 hands on to 6.
    for (int part : gone)
        if (has(part + 1))
            page_index_hand_on(capture_, entry(part).image.str(), capture_, entry(part + 1).image.str());
    auto set = [&](const auto &one) { return img_list_set_entry(*list_, slot_at(one.first), one.second); };
    auto remove = [&](int part) { return file_list_del(*list_, slot_at(part)) == 0; };
    if (!write_list(head_,
                    [&] { return std::ranges::all_of(changes, set) && std::ranges::all_of(gone, remove); }))
        return std::nullopt;
    for (const auto &[changed_one, its_entry] : changes)
        pages_[std::size_t(changed_one - 1)].entry = its_entry;
    // Only now that the list names the restored version are the files moved. If the program stops
    // in between, settle_pages finishes this at the next open.
    const bool restored = settle_versions(capture_, page);
    // From the back, so that the places still to come stay valid. If the page is at 6 and parts 4
    // and 5 go, its place falls to 5 and then to 4.
    for (int part : gone | std::views::reverse) {
        remove_all(capture_, entry(part));
        pages_.erase(pages_.begin() + part - 1);
        move_marks(part, -1);
        result.place -= part < place;
    }
    // A deleted part must not come back with a group that points to a version which no longer
    // exists.
    if (deleted_ && is_cut_from(deleted_->entry, page, version))
        deleted_->entry.group = 0;
    changed(gone.empty() ? result.place : std::min(result.place, gone.front()));
    return restored ? std::optional(result) : std::nullopt;
}

bool img_store::purge_versions(int place) {
    if (!is_editable(place))
        return false;
    const std::string id = entry(place).image.str(), info = file(place, IMG_DATA_INFO);
    // Finalize looks at the original for the format to write, and without one at the page itself.
    const auto format = page_info_get(path_of(capture_, IMG_DATA_INFO, version_id(id, 0)), "format");
    if (format && !page_info_set(info, "format", format))
        return false;
    // The files go first: a version that the list does not count would be brought back.
    for (int version = entry(place).image_version - 1; version >= 0; version--) {
        remove_contents(capture_, version_id(id, version));
        // Stops at the first file that will not go. The list still counts the versions then, so
        // the purge can be repeated.
        if (flags_on_disk(capture_, version_id(id, version)))
            return false;
    }
    ktl::sync_folder(file(place, IMG_DATA_IMAGE));
    const img_list_entry_t purged = entry(place);
    if (deleted_ && is_cut_from(deleted_->entry, purged, 0))
        deleted_->entry.group = 0;
    // change_entries takes one unbroken range, so it is widened to reach every part: for page 5
    // with parts at 3 and 8 it runs from 3 to 8, and the change passes over the pages in between
    // that are not concerned.
    int first = place, last = place;
    for (int other = 1; other <= count(); other++)
        if (is_cut_from(entry(other), purged, 0))
            first = std::min(first, other), last = std::max(last, other);
    return change_entries(first, last, [&](img_list_entry_t &page) {
        const bool is_purged = page.image.str() == purged.image.str();
        if (is_purged)
            page.image_version = 0;
        // The parts become pages of their own, since there is no version left into which they
        // could go back. The comma sets the group and yields true, so each of these entries is
        // written.
        return (is_purged || is_cut_from(page, purged, 0)) && (page.group = 0, true);
    });
}

// `field` chooses between flag and uflags. The right to write is checked in write_list, so setting
// what is already set succeeds without touching the disk.
bool img_store::set_bit(int place, std::uint32_t img_list_entry_t::*field, std::uint32_t bit, bool on) {
    if (transaction_ || (place && !has(place)))
        return false;
    return change_entries(place ? place : 1, place ? place : count(),
                          [&](img_list_entry_t &page) { return set_bits(page.*field, bit, on); });
}

// Only a page that was turned or cut can be taken back.
bool img_store::set_edited(int place, bool on) {
    return entry(place).image_version == 0 || set_bit(place, &img_list_entry_t::uflags, IMG_UFLAG_EDITED, on);
}

bool img_store::set_marked(int place, bool on) {
    return set_bit(place, &img_list_entry_t::uflags, IMG_UFLAG_MARKED, on);
}

bool img_store::set_has_message(int place, bool on) {
    return set_bit(place, &img_list_entry_t::flag, IMG_FLAG_MESSAGE, on);
}

bool img_store::delete_all_messages() {
    if (transaction_)
        return false;
    bool all_gone = true;
    // A file that cannot be deleted keeps its flag and makes the whole result false, but the
    // remaining pages are still dealt with.
    auto remove_file = [&](img_list_entry_t &page) {
        const std::string file = path_of(capture_, messages, page.image.str());
        tvk_unlink(file);
        if (tvk_exists(file))
            return all_gone = false;
        return set_bits(page.flag, IMG_FLAG_MESSAGE, false);
    };
    return change_entries(1, count(), remove_file) && all_gone;
}

bool img_store::set_text(int place, cstr key, cstr text) {
    if (!is_editable(place) || !page_info_set(file(place, IMG_DATA_INFO), key, text)
        || !set_edited(place, true))
        return false;
    // The user name is kept in the list entry too, as dst, besides the info file. If only this
    // last write fails, the text is already in the info file, so the change is announced even
    // though the result is false.
    const bool listed = key != "user_name" || change_entries(place, place, [&](img_list_entry_t &page) {
                            return page.dst = text, true;
                        });
    changed(place);
    return listed;
}

bool img_store::set_values(int place, cstr templ, const std::function<void(ktl_cfg_t &)> &store) {
    if (!is_editable(place) || !page_index_edit(capture_, templ, entry(place).image.str(), store)
        || !set_edited(place, true))
        return false;
    changed(place);
    return true;
}
