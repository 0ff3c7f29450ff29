// The scan transaction: how new pages come into a job.
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "image/tvk_img_check.h"
#include "img-list/img_store.h"
#include "img-list/page_files.h"
#include "img-list/page_info.h"
#include "img-name/img_msg.h"

#include <atomic>
#include <fcntl.h>
#include <ranges>

using namespace ktl::pages;

namespace {

// Returns false so that a failing step can log and give up in one expression, as in `return
// refuse(...)` or `|| refuse(...)`.
bool refuse(const char *step, const char *reason) {
    LogPrint(1, "img_store %s: ERROR %s\n", step, reason);
    return false;
}

// For IMG_DATA_USER_NAME `file` holds the name itself and not a path, so it must not reach the
// file functions.
bool is_file(const img_data_t &data) {
    return data.file && data.typ != IMG_DATA_USER_NAME && data.typ != IMG_DATA_PLACEHOLDER;
}

bool is_moved(const img_data_t &data) {
    return data.action == IMG_ACTION_MOVE || data.action == IMG_ACTION_MOVE_SYNCED;
}

// A rename works only within one device, so a move needs its bytes copied when the source lies on
// another one than the job; other actions need that in any case. Fills `file` for the caller. If
// either stat fails the answer is false, and the step that opens or moves the file reports the
// error.
bool needs_copy(cstr capture, const img_data_t &data, struct stat &file) {
    struct stat folder {};
    return is_file(data) && tvk_stat(data.file, file) == 0 && tvk_stat(capture, folder) == 0
           && (!is_moved(data) || file.st_dev != folder.st_dev);
}

bool store_file(cstr capture, const img_data_t &data, const std::string &target) {
    if (!make_folder_for(capture, target))
        return false;
    // The contents are synced before the rename, so that the final name cannot point to data that
    // a power cut would lose. IMG_ACTION_MOVE_SYNCED says that this was done earlier, as in
    // img_store_stage.
    if (is_moved(data))
        return (data.action == IMG_ACTION_MOVE_SYNCED || img_store_sync_file(data.file))
               && tvk_move_file(data.file, target) == 0;
    // A file that is said to be in place and is not is copied there.
    return tvk_copy_file(data.file, target, COPY_SHARED) == 0
           && (data.action == IMG_ACTION_COPY || img_store_sync_file(target));
}

// Whether two neighbours come from one sheet. In older jobs its images were stored one by one.
bool share_sheet(const img_list_entry_t &a, const img_list_entry_t &b) {
    // Group 0 means none, so two pages that both have 0 do not count as stored together.
    const bool stored_together = a.split_group && a.split_group == b.split_group;
    return !((a.flag | b.flag) & IMG_FLAG_PLACEHOLDER) && (stored_together || follows_in_sheet(a, b));
}

// Also the parts that the operator has cut.
bool are_of_one_sheet(const img_list_entry_t &a, const img_list_entry_t &b) {
    // Parts cut from one page carry the same number in `group`, which inherit makes from that page
    // and its version. The page they were cut from keeps its own `group`, so it is recognised by
    // its id through version_owner.
    return share_sheet(a, b) || (b.group && (b.group == a.group || version_owner(b.group) == a.image.str()));
}

bool is_back_of(const img_list_entry_t &front, const img_list_entry_t &back) {
    return follows_in_sheet(front, back) && front.split_count == back.split_count;
}

// Brings the contents to disk, and leaves that of the name to the caller.
bool replace_contents(ktl_cfg_t &info, const std::string &file) {
    atomic_file output(file);
    // The order matters: fsync sees only what has left the stdio buffer, and the commit is reached
    // only when all contents are on disk. A failure on the way leaves the old file under its name.
    return output.stream() && ktl_cfg_write_func(output.stream(), info) == KTL_CFG_OK
           && std::fflush(output.stream()) == 0 && ktl::sync_file(output.fd()) && !output.commit(false);
}

} // namespace

bool img_store_sync_file(cstr file) {
    ktl::unique_fd fd(tvk_open(file, O_RDONLY));
    if (fd && ktl::sync_file(fd.get()))
        return true;
    LogPrint(1, "img_store_sync_file: ERROR >%s<: %s\n", file.c_str(), std::strerror(errno));
    return false;
}

// The counter is shared by all jobs of the process and atomic, so threads that stage files at the
// same time get different names. It starts at 1 again with each run of the program.
std::string img_store_tmp_file(cstr capture) {
    static std::atomic<unsigned> files;
    const std::string file = gen_path({work_folder(capture), std::to_string(++files)});
    if (!make_folder_for(capture, file))
        refuse("tmp_file", "no folder"); // its user finds out when it writes
    return file;
}

// Asks the same question as img_store_stage, so a move within one device is not slow however large
// the file is. A file of exactly 1 MiB does not count as slow either.
bool img_store_is_slow(cstr capture, const img_data_t &data) {
    struct stat file {};
    return needs_copy(capture, data, file) && file.st_size > 1024 * 1024;
}

// Does the costly part of put_data beforehand and needs no open transaction. Afterwards `data`
// describes a synced move within the job's device, so store_file has just a rename left. Entries
// that are not files pass unchanged.
bool img_store_stage(cstr capture, img_data_t &data) {
    if (!is_file(data))
        return true;
    if (struct stat file{}; needs_copy(capture, data, file)) {
        const std::string staged = img_store_tmp_file(capture);
        if ((is_moved(data) ? tvk_move_file(data.file, staged)
                            : tvk_copy_file(data.file, staged, COPY_SHARED))
            != 0)
            return false;
        // From here on the staged file is the source, and put_data will move it away. With a copy
        // action the caller's own file stays where it was.
        data.file = staged;
    } else if (data.action != IMG_ACTION_MOVE_SYNCED && !img_store_sync_file(data.file)) {
        return false;
    }
    data.action = IMG_ACTION_MOVE_SYNCED;
    return true;
}

// Opens the one transaction a store can have. After it come new_image for each page, put_data for
// the contents of that page, and then commit or abort. Nothing is open when this returns false.
bool img_store::begin(int mode, int place, origin from) {
    if (transaction_)
        return refuse("begin", "Image manager busy");
    if (!may_write())
        return false;
    const bool replaces = mode == IMG_MODE_REPLACE || mode == IMG_MODE_VIRTUAL_RESCAN;
    if (replaces && !has(place))
        return refuse("begin", "Nothing to replace");
    if (mode == IMG_MODE_VIRTUAL_RESCAN) {
        const img_list_entry_t &page = entry(place);
        // The version that is saved now gets the number image_version, which has to stay below
        // max_versions, or version_number would run into the range of the next page.
        if (!(page.flag & IMG_FLAG_IMAGE) || page.image_version >= max_versions)
            return refuse("begin", "the page cannot be rescanned");
        // Settling first clears what a broken-off rescan left, so that the picture the list knows
        // is saved and not a half-finished one. put_data will write over the page's own files, and
        // abort relies on this saved version to bring them back. If saving fails half-way,
        // settling again takes the partial version away.
        if (!settle_versions(capture_, page) || !save_version(capture_, page)) {
            (void)settle_versions(capture_, page);
            return refuse("begin", "save version");
        }
    }
    // Places count from 1. With 5 pages, an append goes to 6, and so does an insertion at 9, a
    // place that does not exist.
    transaction_ = transaction{mode, mode == IMG_MODE_APPEND || !has(place) ? count() + 1 : place, from};
    return true;
}

bool img_store::new_image(int format) {
    if (!transaction_ || !is_held())
        return refuse("new_image", "no transaction");
    // All pages of a transaction get the same group. next_group moves on only in
    // head_after_commit, so an aborted transaction leaves its number to the next.
    img_list_entry_t page{.format = format, .split_group = head_.next_group};
    // The first page of a rescan keeps the id of the old one, so its files are replaced under the
    // same names. Further pages are parts and get new ids.
    if (transaction_->rescans() && transaction_->pages.empty()) {
        page.image = entry(transaction_->place).image;
    } else {
        // Files that no entry names may be a page all the same, which a rebuilt list would find.
        while (flags_on_disk(capture_, page_id(head_.next_id))
               || flags_on_disk(capture_, version_id(page_id(head_.next_id), 0)))
            head_.next_id++;
        if (head_.next_id > last_id)
            return refuse("new_image", "no id left");
        // The id is used up at once, and abort does not give it back.
        page.image = page_id(head_.next_id++);
        // The search above looks only at the kinds in `contents`. Stray messages or a page index
        // under this id would otherwise stay, and inherit, which keeps existing files, would take
        // them for the new page's own.
        remove_all(capture_, page);
    }
    transaction_->pages.push_back({page});
    return true;
}

// Everything goes to the page that new_image added last. Files are written to their final paths
// right away; until commit only the transaction knows of them, or, for the first page of a rescan,
// the version that begin has saved covers what they replace.
bool img_store::put_data(const img_data_t &data) {
    if (!transaction_ || transaction_->pages.empty() || !is_held())
        return refuse("put_data", "no new image");
    img_list_entry_t &page = transaction_->pages.back().entry;
    if (data.typ == IMG_DATA_USER_NAME) {
        if (data.file)
            transaction_->pages.back().user_name = data.file;
        return true;
    }
    // An image that comes after this clears the flag again, whereas a placeholder after an image
    // is refused.
    if (data.typ == IMG_DATA_PLACEHOLDER) {
        if (page.flag & IMG_FLAG_IMAGE || (transaction_->rescans() && transaction_->pages.size() == 1))
            return refuse("put_data", "the page cannot become a placeholder");
        page.flag |= IMG_FLAG_PLACEHOLDER;
        page.format = IMG_TYPE_PLACEHOLDER;
        return true;
    }
    // path_of gives an empty path for a typ it does not know, so both cases end in the same
    // refusal.
    const std::string target = data.typ > 0 ? path_of(capture_, data.typ, page.image.str()) : "";
    if (target.empty())
        return refuse("put_data", "unknown typ");
    // Preview, thumbnail and page index are optional: without a file they are passed over. For
    // other kinds a missing file is an error.
    if (!data.file)
        return data.typ == IMG_DATA_PREVIEW || data.typ == IMG_DATA_THUMBNAIL
               || data.typ == IMG_DATA_PAGE_INDEX || refuse("put_data", "no file");
    if (!store_file(capture_, data, target))
        return refuse("put_data", ("store " + *data.file).c_str());

    // Remembered so that finish_pages can sync the folders of all files in one go.
    transaction_->files.push_back(target);
    for (const content_kind &kind : contents)
        if (kind.typ == data.typ)
            page.flag |= kind.flag;
    if (data.typ == IMG_DATA_IMAGE) {
        page.flag &= ~IMG_FLAG_PLACEHOLDER;
        // The format given with the data wins over that of new_image. If neither tells, the stored
        // file is read; add passes 0 and so relies on this. A negative result becomes 0.
        page.format = data.format ? data.format : page.format;
        if (!page.format || page.format == IMG_TYPE_PLACEHOLDER)
            page.format = std::max(tvk_read_img_format(target), 0);
        page.side = data.side;
        page.split_page = data.split_page;
        page.split_count = data.split_count;
        page.scan_time = data.scan_time;
    }
    return true;
}

// Gives the first place and the number of old pages that the new ones take over; a count of 0
// means an insertion before that place. It reads pages_ and the open transaction, so commit has to
// ask before it changes either.
img_store::range img_store::replaced() const {
    const transaction &open = *transaction_;
    const auto is_image = [](const new_page &page) { return page.entry.flag & IMG_FLAG_IMAGE; };
    const auto images = std::ranges::count_if(open.pages, is_image);
    if (!open.replaces()) {
        // A new scan must not tear apart what belongs together. With a front at 3 and its back at
        // 4, an insertion at 4 goes to 3.
        int place = open.place;
        // Nothing lies between the two sides of a leaf, and only a single one between two halves of a sheet.
        const auto belongs_before = images > 1 ? are_of_one_sheet : is_back_of;
        while (open.mode == IMG_MODE_INSERT && open.from == origin::scan && place > 1 && has(place)
               && belongs_before(entry(place - 1), entry(place)))
            place--;
        return {place, 0};
    }
    // An import, a copy or a rescan replaces exactly the chosen page, however many pages come in.
    if (open.from != origin::scan || open.rescans())
        return replaced(open.place, 1);
    const auto first = std::ranges::find_if(open.pages, is_image);
    // `first` is looked at only when there is exactly one image, so it cannot be the end of the
    // list here.
    return replaced(images == 1 ? place_of_half(open.place, first->entry.split_page) : open.place,
                    int(images));
}

// The scanner holds only the second half of a sheet that it has split. Scanned again with other settings,
// that must not cost the first, which may be the current page.
int img_store::place_of_half(int place, int half) const {
    // Page 3 is half 1 and page 4 half 2 of one sheet: a new half 2 scanned at place 3 goes to 4
    // instead. An unsplit page, with split_page 0, is no other half and is replaced where it
    // stands.
    const auto is_other = [half](const img_list_entry_t &page) {
        return page.split_page && page.split_page != half;
    };
    if (!half || !is_other(entry(place)))
        return place;
    // share_sheet depends on the order of its arguments, so the page that comes first in the list
    // is passed first.
    for (const int next : {place - 1, place + 1})
        if (has(next) && entry(next).split_page == half
            && share_sheet(entry(std::min(place, next)), entry(std::max(place, next))))
            return next;
    return place;
}

img_store::range img_store::replaced(int place, int images) const {
    int first = place, last = place;
    if (images > 1) {
        while (first > 1 && share_sheet(entry(first - 1), entry(first)))
            first--;
        while (last < count() && share_sheet(entry(last), entry(last + 1)))
            last++;
    }
    // Takes no more pages than the sheet has, and shifts the range back if it would run past its
    // end. For a sheet at 3 to 6, two images at place 6 take 5 and 6. Four images on a sheet of
    // two replace both pages, and commit inserts the other two.
    const int taken = std::min(std::max(images, 1), last - first + 1);
    return {std::min(place, last - taken + 1), taken};
}

// Whether the new pages take the place of the one that was deleted last.
bool img_store::replaces_deleted() const {
    // Only an insertion exactly where the page was counts. commit sets is_replaced, so later scans
    // at that place do not count again.
    const auto [first, count] = replaced();
    return deleted_ && !deleted_->is_replaced && transaction_->from != origin::copy && !count
           && first == deleted_place();
}

// Placeholders that come with a scan have no part in it.
bool img_store::inherit_pages() {
    // Runs before write_info, which needs the `typed_before` and `user_name` set here. In a rescan
    // every new page inherits from the one old page; otherwise old and new pages are paired in
    // order.
    const auto is_image = [](const new_page &page) { return page.entry.flag & IMG_FLAG_IMAGE; };
    const bool has_images = std::ranges::any_of(transaction_->pages, is_image);
    if (transaction_->rescans()) {
        const img_list_entry_t whole = entry(transaction_->place);
        return std::ranges::all_of(transaction_->pages, [&](new_page &page) { return inherit(page, whole); });
    }
    // What was handed over is kept in `taken`; commit passes it on to `deleted_`, so that it can
    // be taken back from the heir.
    if (replaces_deleted())
        transaction_->taken = page_index_hand_on(trash(), deleted_->entry.image.str(), capture_,
                                                 transaction_->pages.front().entry.image.str());
    auto [place, left] = replaced();
    // What is left of the old sheet stays with the new one, so that both sides can be scanned again.
    const img_list_entry_t *old = left ? &entry(place) : nullptr;
    if (old && old->split_group && !(old->flag & IMG_FLAG_PLACEHOLDER))
        for (new_page &page : transaction_->pages)
            page.entry.split_group = old->split_group;
    for (new_page &page : transaction_->pages) {
        // With {3, 2} replaced by three images, the first two inherit from 3 and 4 and the third
        // from none. A placeholder among images is skipped without using up an old page; if there
        // are only placeholders, they inherit themselves.
        if (left == 0 || (has_images && !is_image(page)))
            continue;
        if (!inherit(page, entry(place++)))
            return false;
        left--;
    }
    return true;
}

// What the operator and the scripts gave a page outlasts its picture.
bool img_store::inherit(new_page &page, const img_list_entry_t &old) {
    // Tells three cases apart: a further part of a rescanned page, the rescanned page itself, and
    // a page that replaces another.
    const std::string id = page.entry.image.str(), old_id = old.image.str();
    const bool is_part = transaction_->rescans() && id != old_id;
    page.entry.uflags = old.uflags;
    if (is_part || (transaction_->pages.size() > 1 && !old.group))
        page.entry.uflags &= ~IMG_UFLAG_EDITED;
    if (is_part) {
        // A part starts at version 1 because share_original below gives it the old page's version
        // 0 as its own original. `group` records the page and the version it was cut from, which
        // are_of_one_sheet reads.
        page.entry.flag |= IMG_FLAG_VIRTUAL_RESCAN;
        page.entry.image_version = 1;
        page.entry.group = version_number(old, old.image_version);
        // Finalize writes a rescanned page in the format of its original, and so it shall the parts of it.
        if (!share_original(capture_, old_id, id))
            return false;
        const std::string from = path_of(capture_, IMG_DATA_PAGE_INDEX, old_id),
                          to = path_of(capture_, IMG_DATA_PAGE_INDEX, id);
        if (tvk_exists(from) && (!make_folder_for(capture_, to) || !page_index_copy_local(from, to)))
            return false;
    } else if (transaction_->rescans()) {
        // begin has saved the old picture under old.image_version, so the new one counts one
        // higher. The page stays in its old groups, not in the fresh one from new_image.
        page.entry.flag |= IMG_FLAG_VIRTUAL_RESCAN;
        page.entry.image_version = old.image_version + 1;
        page.entry.split_group = old.split_group;
        page.entry.group = old.group;
    } else {
        // COPY_KEEP_EXISTING lets a page index that came through put_data win over that of the old
        // page.
        for (int typ : {messages, int(IMG_DATA_PAGE_INDEX)}) {
            const std::string from = path_of(capture_, typ, old_id), to = path_of(capture_, typ, id);
            if (tvk_exists(from)
                && (!make_folder_for(capture_, to)
                    || tvk_copy_file(from, to, COPY_SHARED | COPY_KEEP_EXISTING) != 0))
                return false;
        }
    }
    // In a rescan the info file under the page's own id may already be a new one, so the texts are
    // read from the version that begin saved. Otherwise the old page still has its file, as commit
    // removes it only at the end.
    page.typed_before = path_of(capture_, IMG_DATA_INFO,
                                transaction_->rescans() ? version_id(old_id, old.image_version) : old_id);
    // Its own name, not that of another page, which a scan may bring for all its images.
    if (!page.user_name)
        page.user_name = cstr(page_info_get(page.typed_before, "user_name")).not_empty();
    // The flag depends on what is left: a page whose sole message was FinalizeExec is not marked.
    if (tvk_exists(path_of(capture_, messages, id))) {
        img_msg_delete(capture_, id, "FinalizeExec");
        if (img_msg_present(capture_, id))
            page.entry.flag |= IMG_FLAG_MESSAGE;
    }
    return true;
}

bool img_store::write_info(new_page &page) {
    const std::string file = path_of(capture_, IMG_DATA_INFO, page.entry.image.str());
    if (!make_folder_for(capture_, file))
        return false;
    if (!page.entry.scan_time)
        page.entry.scan_time = transaction_->time;
    // put_data may have brought an info file already. Its texts stay, and those from
    // `typed_before` fill only the keys that are empty.
    std::shared_ptr<ktl_cfg_t> info = page_info_open(file);
    for (const char *key : {"masking_name", "user_text"})
        if (const auto text = cstr(page_info_get(page.typed_before, key)).not_empty();
            text && ktl_cfg_id_get_str(&info->item, key, "").empty())
            ktl_cfg_id_set_str(&info->item, key, text);
    page_info_complete(*info, page.entry);
    if (page.user_name)
        ktl_cfg_id_set_str(&info->item, "user_name", page.user_name);
    // Read back from the info, so that the list shows the same name even when it came with the
    // file and not as IMG_DATA_USER_NAME.
    page.entry.dst = ktl_cfg_id_get_str(&info->item, "user_name", "");
    page.entry.flag |= IMG_FLAG_INFO;
    transaction_->files.push_back(file);
    return replace_contents(*info, file);
}

// Everything that has to be on disk before the list may name the pages.
bool img_store::finish_pages() {
    // Each step builds on the one before: inherit_pages finds the old texts, write_info stores
    // them, and the parts then get them as their version 0 too. On failure commit calls abort,
    // which clears up whatever was written.
    transaction &open = *transaction_;
    auto is_whole = [](const new_page &page) {
        return page.entry.flag & (IMG_FLAG_IMAGE | IMG_FLAG_PLACEHOLDER);
    };
    if (open.pages.empty() || !std::ranges::all_of(open.pages, is_whole))
        return refuse("commit", "a page has no image");
    if (!inherit_pages())
        return refuse("commit", "copy messages and page index");
    if (!std::ranges::all_of(open.pages, [&](new_page &page) { return write_info(page); }))
        return refuse("commit", "write info file");
    // What is typed on a part from now on is told by the difference.
    for (const new_page &part : std::span(open.pages).subspan(open.rescans() ? 1 : open.pages.size()))
        if (const std::string id = part.entry.image.str();
            !carry_texts(capture_, id, version_id(id, 0), {"user_name", "user_text"}))
            return refuse("commit", "write info file");
    // Comes last, when all names exist. After this commit may write a list that refers to them.
    sync_folders(open.files);
    return true;
}

// Works on a copy, so a failed write_list leaves the counters in head_ as they were. It has to run
// after finish_pages, because an empty `typed_before` is what tells an added page from a
// replacement. Copies and rescans are not counted.
img_list_head_t img_store::head_after_commit() const {
    const transaction &open = *transaction_;
    img_list_head_t head = head_;
    head.next_group++;
    for (const new_page &page : open.pages) {
        if (open.from == origin::import)
            head.counters[CNT_IMAGE_IMPORTED]++;
        else if (open.from == origin::scan && !open.rescans())
            counter(head, page.entry, page.typed_before.empty() ? CNT_SCAN_FRONT : CNT_REPLACE_SCAN_FRONT)++;
    }
    return head;
}

// Returns the place of the last new page, or 0 if nothing was committed. The order keeps the job
// whole: contents first, then the list, and only then are the old files removed.
int img_store::commit() {
    if (!transaction_)
        return 0;
    // All of these depend on the transaction or on pages_ and are needed after both have changed.
    const bool rescans = transaction_->rescans(), is_behind = transaction_->mode == IMG_MODE_BEHIND,
               replaces_deleted = this->replaces_deleted();
    const auto [first, count] = replaced();
    std::vector<img_list_page_t> added;
    auto link_pages = [&, first = first, count = count] {
        for (const new_page &page : transaction_->pages) {
            // The first pages overwrite the slots of the old ones, the rest are added in front of
            // the page behind them. With one old page at 3 and two new ones, the first takes the
            // slot of 3 and the second goes before that of 4. `added` grows with each turn and so
            // serves as the index.
            const file_list_pos_t old = std::ssize(added) < count ? slot_at(first + int(added.size())) : 0;
            const file_list_pos_t slot = !old ? img_list_add(*list_, page.entry, slot_at(first + count))
                                         : img_list_set_entry(*list_, old, page.entry) ? old
                                                                                       : -1;
            added.push_back({slot, page.entry});
            if (slot < 1)
                return false;
        }
        return true;
    };
    if (!finish_pages()) {
        abort();
        return 0;
    }
    if (!write_list(head_after_commit(), link_pages)) {
        // A commit that broke off half-way needs its files: the program may end before it is taken back.
        if (half_committed_)
            transaction_.reset();
        // After the reset above no transaction is open, so this does nothing and the files stay.
        abort();
        return 0;
    }
    if (replaces_deleted) {
        // An earlier heir gives back what it got before the new one is noted, as only one heir and
        // its `taken` are remembered.
        page_index_take_back(capture_, deleted_->heir, deleted_->taken);
        deleted_->heir = added.front().entry.image.str();
        deleted_->taken = std::move(transaction_->taken);
        deleted_->is_replaced = true;
    }
    transaction_.reset();

    const auto old = pages_.begin() + first - 1;
    for (const img_list_page_t &page : std::span(old, std::size_t(count))) {
        // The page that has inherited from the deleted one may itself be replaced now; the new
        // page at the same position becomes the heir.
        if (deleted_ && deleted_->heir == page.entry.image.str())
            deleted_->heir = added[std::size_t(&page - &*old)].entry.image.str();
        // In a rescan the new page has the id of the old one, so removing by id would delete the
        // new files and the saved versions.
        if (!rescans)
            remove_all(capture_, page.entry);
        // Put back, the deleted page stands beside the new sheet, and is no part of it.
        if (!rescans && deleted_ && deleted_->entry.split_group == page.entry.split_group)
            deleted_->entry.split_group = 0;
        for (const content_kind &kind : contents)
            if (rescans && !(added.front().entry.flag & kind.flag))
                tvk_unlink(path_of(capture_, kind.typ, page.entry.image.str())); // it shows the old version
    }
    // This invalidates `old`, so the loop over the old pages has to come first.
    pages_.insert(pages_.erase(old, old + count), added.begin(), added.end());
    // Three pages for two at place 3 give 4 and +1. An insertion of two at 3 gives 3 and +2, or 2
    // and +2 with IMG_MODE_BEHIND.
    move_marks(count ? first + count - 1 : first - is_behind, int(added.size()) - count);
    changed(first);
    return first + int(added.size()) - 1;
}

// Drops the transaction and the files of its pages. Does nothing if none is open, so it may follow
// any failure.
void img_store::abort() {
    if (!transaction_)
        return;
    const transaction open = *std::exchange(transaction_, std::nullopt);
    if (!is_held()) // by now these files may be another program's
        return;
    // The first page of a rescan carries the id of a page that is still in the list, so its files
    // are not removed but replaced by the saved version below.
    for (std::size_t i = open.rescans() ? 1 : 0; i < open.pages.size(); i++)
        remove_all(capture_, open.pages[i].entry);
    if (open.rescans() && !settle_versions(capture_, entry(open.place)))
        refuse("abort", "the page is restored when the job is opened next");
}

// Runs a whole transaction in one call. A begin that fails is not followed by abort, which would
// end the transaction that someone else has open. An empty `pages` gets as far as commit and is
// refused there.
int img_store::add(int mode, int place, std::span<const img_page_data_t> pages, origin from) {
    if (!begin(mode, place, from))
        return 0;
    for (const img_page_data_t &page : pages)
        if (!new_image(0)
            || !std::ranges::all_of(page, [&](const img_data_t &data) { return put_data(data); })) {
            abort();
            return 0;
        }
    return commit();
}
