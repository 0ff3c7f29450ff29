// The pages of the open job: storing new ones, deleting, putting back, and the versions of a page.
//
// Whatever stops the program, every page in the list is whole and none that was committed is missing: files
// reach the disk first, then the list names them, and only then do old files go. Places count from 1. What
// fails leaves the job as it was, and a line in the log. For one thread.
#pragma once

#include "img-list/img_list.h"
#include "img-list/page_index.h"

#include <ctime>
#include <functional>
#include <span>

// Where new pages go.
enum : int {
    IMG_MODE_APPEND = 1,
    IMG_MODE_INSERT = 2,         // before the current page
    IMG_MODE_REPLACE = 3,        // in the stead of `replaced`, those beyond that behind it
    IMG_MODE_INSERT_DELETED = 4, // as insert
    IMG_MODE_VIRTUAL_RESCAN = 5, // as replace, but the page keeps its id, and what it was as a version
    IMG_MODE_BEHIND = 6          // as insert, but it belongs to the page before that place
};

// What is handed over for a page.
enum : int {
    IMG_DATA_PREVIEW = 2,
    IMG_DATA_IMAGE = 3,
    IMG_DATA_INFO = 4,
    IMG_DATA_USER_NAME = 5, // a text in the place of the file
    IMG_DATA_THUMBNAIL = 6,
    IMG_DATA_SPECIAL = 7,
    IMG_DATA_PAGE_INDEX = 9,
    IMG_DATA_PLACEHOLDER = 10 // no file: the page stands for one that is scanned later
};
enum : int {
    IMG_ACTION_MOVE = 1,
    IMG_ACTION_COPY = 2,
    IMG_ACTION_IN_PLACE = 3,
    IMG_ACTION_MOVE_SYNCED = 4 // the caller has brought the file to disk
};

struct img_data_t {
    std::optional<std::string> file;
    int typ = IMG_DATA_IMAGE;
    int action = IMG_ACTION_MOVE;
    int format = 0; // these count with the image only; 0 keeps the format that the page was announced with
    int split_count = 0, split_page = 0, side = 0;
    std::uint32_t scan_time = 0;
};
// All files of one page.
using img_page_data_t = std::vector<img_data_t>;

// Waits until a file is on disk. A scan thread calls this before it hands a file to the main thread, which
// would otherwise do the waiting.
[[nodiscard]] bool img_store_sync_file(cstr file);
// A name in the job's temporary folder that nobody else uses. For any thread.
std::string img_store_tmp_file(cstr capture);
// Whether storing means copying more than a megabyte.
bool img_store_is_slow(cstr capture, const img_data_t &data);
// Does the slow part of storing, on any thread: afterwards `data` names a file on disk that is only renamed.
[[nodiscard]] bool img_store_stage(cstr capture, img_data_t &data);

class img_store {
public:
    enum class open_error { in_use, failed };
    // Makes the list of a new job and rebuilds one that is lost or damaged, or any when asked to. Null when
    // that fails, and when the job is open elsewhere.
    static std::unique_ptr<img_store> open(cstr capture, open_error *why = nullptr, bool rebuild = false);
    ~img_store(); // drops an open transaction and the deleted page

    const std::string &capture() const { return capture_; }
    const img_list_head_t &head() const { return head_; }
    const std::shared_ptr<file_list_t> &list() const { return list_; }
    bool was_rebuilt() const { return rebuilt_; }
    // So many images were made after the list, which may come from a backup. Rebuilding it adds them.
    int newer_images() const { return newer_images_; }
    // Whether this program still has the job to itself. A disk or share that was off has forgotten that, and
    // another program may have changed the job since: then, and without the disk, nothing can be written.
    bool is_held();
    int count() const { return int(pages_.size()); }
    bool has(int place) const { return place >= 1 && place <= count(); }
    const img_list_entry_t &entry(int place) const { return pages_.at(std::size_t(place - 1)).entry; }
    int place_of(cstr id) const; // 0 when no page has it
    // The path of a page's file of one IMG_DATA_ kind, whether it exists or not.
    std::string file(int place, int typ) const;

    // Told when pages came or went or their content or names changed, with the first place concerned.
    std::function<void(int place)> on_change;

    // A place that moves with the pages around it: what comes in just there goes behind it, unless it belongs
    // to the page before.
    using mark = std::shared_ptr<const int>;
    mark keep_place(int place);

    // The scan transaction: begin, then for every page new_image and its data, then commit or abort. A scan
    // brings all pages of a sheet in one. Where the pages come from decides what is counted.
    enum class origin { scan, import, copy };
    // False while one is open, and when the mode needs a page that is not at `place`.
    [[nodiscard]] bool begin(int mode, int place, origin from = origin::scan);
    [[nodiscard]] bool new_image(int format);
    [[nodiscard]] bool put_data(const img_data_t &data);
    // The place of the last new page. 0, and everything is rolled back, when a page lacks its image or the
    // list cannot be written.
    [[nodiscard]] int commit();
    void abort();
    bool in_transaction() const { return transaction_.has_value(); }
    // The pages whose place the new ones take, which each inherit from one of them. A new sheet takes that of
    // as many pages of the old one as it brings: a single image must not cost a good back.
    struct range {
        int first, count;
    };
    range replaced() const; // by the open transaction
    range replaced(int place, int images) const;
    // A whole transaction, with the result of its commit.
    [[nodiscard]] int add(int mode, int place, std::span<const img_page_data_t> pages, origin from);

    // All of the following are refused during a transaction.

    // The page becomes the one deleted page; an earlier one is gone for good.
    [[nodiscard]] bool remove(int place);
    bool has_deleted() const { return deleted_.has_value(); }
    int deleted_place() const { return deleted_ ? *deleted_->place : 0; } // where it belongs
    [[nodiscard]] bool insert_deleted(int place);

    // Back to the version before the last virtual rescan, or before the first. Parts that were cut from the
    // page go with it, and a part goes back into its page; but what has been changed since stays.
    struct undone {
        int place; // of the page that is whole again
        bool parts_stay;
    };
    [[nodiscard]] std::optional<undone> undo_rescan(int place, bool all); // nothing without a version
    // Removes the saved versions of a page, which stays as it is now.
    [[nodiscard]] bool purge_versions(int place);

    // Place 0 stands for all pages in these two.
    [[nodiscard]] bool set_marked(int place, bool on);
    [[nodiscard]] bool set_has_message(int place, bool on);
    [[nodiscard]] bool delete_all_messages();
    // A text of the page's info file: "user_name", "masking_name" or "user_text".
    [[nodiscard]] bool set_text(int place, cstr key, cstr text);
    // What was typed into the fields of the page index (page_index_edit).
    [[nodiscard]] bool set_values(int place, cstr templ, const std::function<void(ktl_cfg_t &typed)> &store);

private:
    struct new_page {
        img_list_entry_t entry;
        std::optional<std::string> user_name; // as typed
        std::string typed_before;             // the info file of the page that it replaces
    };
    struct transaction {
        int mode, place;
        origin from;
        std::vector<new_page> pages;
        std::vector<std::string> files;      // stored so far
        std::vector<page_index_value> taken; // from the deleted page by the one at its place
        std::uint32_t time = std::uint32_t(std::time(nullptr)); // for pages that bring none

        bool rescans() const { return mode == IMG_MODE_VIRTUAL_RESCAN; }
        bool replaces() const { return mode == IMG_MODE_REPLACE || rescans(); }
    };
    struct deleted_page {
        img_list_entry_t entry;
        mark place;
        std::string heir; // the page behind it, and what that took over
        std::vector<page_index_value> taken;
        bool is_replaced = false; // by the heir, which was scanned at its place
    };

    img_store() = default;
    bool load();
    bool settle_pages() const;
    void find_messages();
    bool take_back_commit();
    bool may_write() { return is_held() && take_back_commit(); }
    bool is_editable(int place) { return !transaction_ && has(place) && may_write(); }
    file_list_pos_t slot_at(int place) const; // 0 behind the last page
    bool write_list(const img_list_head_t &head, const std::function<bool()> &change);
    // Applies `change` to the entries from `first` to `last`; it tells whether it changed one.
    bool change_entries(int first, int last, const std::function<bool(img_list_entry_t &)> &change);
    bool set_bit(int place, std::uint32_t img_list_entry_t::*field, std::uint32_t bit, bool on);
    bool set_edited(int place, bool on);
    void changed(int place) const;
    // Pages came (or went, when negative) behind the one at `place`.
    void move_marks(int place, int by);

    // Whether the rescan that made this version is the last thing that was done to the page.
    bool is_as_cut(const img_list_entry_t &page, int version) const;
    std::optional<undone> restore_version(int place, int version);

    bool replaces_deleted() const;
    bool inherit(new_page &page, const img_list_entry_t &old);
    int place_of_half(int place, int half) const;
    bool inherit_pages();
    bool write_info(new_page &page);
    bool finish_pages();
    img_list_head_t head_after_commit() const;

    std::string trash() const;
    void empty_trash();
    void drop_deleted();

    std::string capture_;
    std::unique_ptr<tvk_lock_t> lock_; // null when it was lost
    std::shared_ptr<file_list_t> list_;
    img_list_head_t head_;
    std::vector<img_list_page_t> pages_; // the whole list, so that no lookup walks the file
    bool rebuilt_ = false;
    int newer_images_ = 0;
    bool half_committed_ = false; // the file is, or will be, ahead of head_ and pages_
    std::optional<transaction> transaction_;
    std::optional<deleted_page> deleted_;
    std::vector<std::weak_ptr<int>> marks_;
};
