// A simple model of a book and its operator, played with random steps beside the real one: the names that the
// pages have on the screen and those of the delivered files have to be what the model says.
//
// KTL_BOOKS=5000 plays so many books, KTL_SEED=17 begins with that one.
#include "base/core/format.h"
#include "common/ktl_env.h"
#include "finalize/create.h"
#include "finalize/removal_list.h"
#include "img-list/page_names.h"
#include "img-list/page_work.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-images/images.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace ktl::test;
using namespace std::chrono_literals;
using texts = std::vector<std::string>;

// What the operator knows of a page.
struct model_page {
    std::map<std::string, std::string>
        begins;              // chapter and part where they were typed, the start of the leaves
    std::string plate, name; // of this page only
    bool marked = false, placeholder = false, is_part = false;
    // Set by insert() and counted from 1, so 0 can stand for no page in heir. Places shift with
    // insertions and deletions, while the id stays with its page.
    int id = 0;
};

class model_book {
public:
    std::vector<model_page> pages;

    int count() const { return int(pages.size()); }
    model_page &at(int place) { return pages.at(std::size_t(place - 1)); }

    // The value that holds on a page; place 0 stands for what holds before the first.
    std::string value(int place, const std::string &field) {
        // An empty text that was typed ends the search too, as the test is for the key and not for
        // the text. With chapter 10 on page 2 and an empty chapter on page 4, page 3 has 10 and
        // page 5 has nothing.
        while (place > 0 && !at(place).begins.contains(field))
            place--;
        return place > 0 ? at(place).begins[field] : "";
    }
    std::string name(int place, int number) {
        int leaf = 0, start = place;
        while (start > 0 && !at(start).begins.contains("leaf"))
            start--;
        // Leaves count on from the page where a start was typed: with 20 on page 3, page 5 gets 5
        // - 3 + 20 = 22. Without a start, start is 0 and the leaf equals the place.
        leaf = place - start + (start ? std::stoi(at(start).begins["leaf"]) : 0);
        return ktl::format("%s-%s-%s-%d-%s-%04d", value(place, "chapter").c_str(),
                           value(place, "part").c_str(), at(place).plate.c_str(), leaf,
                           at(place).name.c_str(), number);
    }
    void type(int place, const std::string &field, const std::string &text) {
        if (field == "plate")
            at(place).plate = text;
        else
            at(place).begins[field] = text;
    }

    // A scan put exactly where a page was deleted takes over that page's role: the heir gives back
    // what it took, the new page gets what was typed there and becomes the heir itself. This
    // happens once per deletion, and a copy is excluded.
    void insert(int place, model_page page, bool is_copy = false) {
        page.id = ++last_id_;
        if (deleted_ && !is_copy && !deleted_->is_replaced && deleted_->place == place) {
            give_back();
            page.begins = deleted_->taken = deleted_->page.begins;
            deleted_->heir = page.id;
            deleted_->is_replaced = true;
        }
        // The deleted page's place moves with insertions in front of it. A new scan at that very
        // place leaves it alone, so a page put back there comes before the scan, but a copy pushes
        // it on, as it belongs to the page in front.
        if (deleted_ && (place < deleted_->place || (is_copy && place == deleted_->place)))
            deleted_->place++;
        pages.insert(pages.begin() + place - 1, page);
    }
    void remove(int place) {
        // One deleted page is remembered; the next deletion replaces it, and what it left to its
        // heir then stays there.
        deleted_ = {at(place), place};
        pages.erase(pages.begin() + place - 1);
        if (place > count())
            return;
        // The page that moves up inherits the values for which it has none of its own, so the
        // pages behind keep theirs. Deleting a page with chapter 10 and part 20 in front of one
        // with part 30 hands on the chapter, and taken records just that for give_back().
        deleted_->heir = at(place).id;
        for (const auto &[field, text] : deleted_->page.begins)
            if (at(place).begins.emplace(field, text).second)
                deleted_->taken[field] = text;
    }
    bool has_deleted() const { return deleted_.has_value(); }
    int deleted_place() const { return deleted_->place; }
    void put_back(int place) {
        const bool has_next = place <= count();
        // Back in front of the same heir, or at the end where there was none, the deletion is
        // undone. Elsewhere the following page first gets the values that hold on it now, so that
        // those typed on the returning page do not spill over; the right side of that assignment
        // is evaluated before begins[field] creates an empty entry. The leaf is left out, so its
        // count runs on from the returned page.
        if (place == deleted_->place && (has_next ? at(place).id : 0) == deleted_->heir)
            give_back();
        else if (has_next)
            for (const auto &[field, text] : deleted_->page.begins)
                if (field != "leaf" && !at(place).begins.contains(field))
                    at(place).begins[field] = value(place, field);
        pages.insert(pages.begin() + place - 1, deleted_->page);
        deleted_.reset();
    }
    void forget_deleted() { deleted_.reset(); }
    // The part behind a page goes back into it.
    void join(int place, bool by_part) {
        const model_page part = at(place + 1);
        pages.erase(pages.begin() + place);
        if (by_part)
            at(place).plate = part.plate;
        // The front page's own values win. With chapter 10 on the front and 20 on the part, the
        // front keeps 10 and the 20 passes to the page behind, unless that one has its own or
        // there is none. count() is already the one after the erase.
        for (const auto &[field, text] : part.begins)
            if (!at(place).begins.emplace(field, text).second && place < count())
                at(place + 1).begins.emplace(field, text);
        if (deleted_ && deleted_->place > place)
            deleted_->place--;
    }

private:
    // place is where the page would go back, heir the id of the page that followed it (0 for none)
    // and taken what that heir received. Once is_replaced is set, heir and taken belong to the
    // scan that filled the gap.
    struct deleted_page {
        model_page page;
        int place, heir = 0;
        std::map<std::string, std::string> taken = {};
        bool is_replaced = false;
    };

    // Erases from the heir what it got by the deletion, but leaves a field on which something else
    // has been typed since. When the heir is gone no id matches and nothing changes.
    void give_back() {
        for (model_page &page : pages)
            for (const auto &[field, text] : deleted_->taken)
                if (page.id == deleted_->heir && page.begins.contains(field) && page.begins[field] == text)
                    page.begins.erase(field);
    }

    std::optional<deleted_page> deleted_;
    int last_id_ = 0;
};

// The form of a job with these fields.
index_variables_t page_fields() {
    const index_list_entry_t text{.wise = 0x219c12,
                                  .typ = INDEX_TYP_PAGE,
                                  .data_typ = INDEX_DATA_STRING,
                                  .storage_class = INDEX_STORAGE_PERSISTENT,
                                  .declare = 1};
    index_variables_t fields(4, text);
    for (std::size_t i = 0; const char *name : {"chapter", "part", "plate", "leaf"}) {
        fields[i].id = fields[i].var = name;
        fields[i++].init = ktl::format("previous string %s_previous;\n", name);
    }
    // The storage class carries the model's rule into the real form: plate is for its page alone,
    // while chapter and part hold until something else is typed.
    fields[2].storage_class = INDEX_STORAGE_LOCAL;
    fields[3].data_typ = INDEX_DATA_INT;
    fields[3].storage_class = INDEX_STORAGE_EVOLVING;
    fields[3].init =
        "previous int leaf_previous = 0;\nlocal int __leaf_on__ = 0;\nlocal int __leaf_start__ = 0;\n";
    // A typed start switches __leaf_on__ on and sets the number, other pages add 1: 20 typed on
    // page 3 gives 21 on page 4.
    fields[3].body = "  if(__leaf_on__ == 1) { leaf = __leaf_start__; } else { leaf = leaf + 1; }\n";
    return fields;
}

// The programs' side.
class real_book {
public:
    explicit real_book(const std::string &root) : job_(root, 0) {
        job_.definition.page_index = page_fields();
        // The same six parts in the same order as in model_book::name(); change both together.
        job_.definition.formats[0].name =
            "%s(chapter)-%s(part)-%s(plate)-%d(leaf)-%s(user_name)-%04d(page_number)";
        job_.use_formats({"image"});
        write_file(job_.dir + "/page-index",
                   "group book { group persistent { string chapter \"\" string part "
                   "\"\" } group local { string plate \"\" } }\n");
        write_jpeg(scan_, {.width = 48, .height = 32});
        open();
    }

    img_store &store() { return *store_; }
    std::string shown(int place) {
        names_->catch_up(place, 1h);
        return std::filesystem::path(names_->display_name(place)).stem();
    }
    bool add(int mode, int place, bool placeholder = false) {
        img_page_data_t page{{.file = scan_, .typ = IMG_DATA_IMAGE, .action = IMG_ACTION_COPY}};
        if (placeholder)
            page = {{.typ = IMG_DATA_PLACEHOLDER}};
        return store_->add(mode, place, {&page, 1}, img_store::origin::scan) > 0;
    }
    bool add(int mode, int place, const prepared_pages &made) {
        EXPECT_EQ(made.error, "");
        return store_->add(mode, place, made.pages, img_store::origin::copy) > 0;
    }
    bool change(int place, std::vector<tool_area_t> areas, double degrees) {
        return add(IMG_MODE_VIRTUAL_RESCAN, place,
                   prepare_rescan(store_->capture(), store_->entry(place), std::move(areas), degrees, {}));
    }
    bool type(int place, const std::string &field, const std::string &text) {
        names_->catch_up(place, 1h); // before that it cannot be edited
        return store_->set_values(place, "book", [&](ktl_cfg_t &typed) {
            const std::string group =
                field == "plate" || field == "leaf" ? "book.local." : "book.persistent.";
            if (field != "leaf")
                return void(ktl_cfg_id_set_str(&typed.item, group + field, text));
            // A leaf is typed as a switch and a number, both in the local group, so that they hold
            // on this page while the count goes on by itself.
            ktl_cfg_id_set_int(&typed.item, group + "__leaf_on__", 1);
            ktl_cfg_id_set_int(&typed.item, group + "__leaf_start__", std::stoi(text));
        });
    }
    img_store::undone undo(int place) {
        const auto undone = store_->undo_rescan(place, false);
        EXPECT_TRUE(undone) << place;
        return undone.value_or(img_store::undone{});
    }
    // What a finalize delivers.
    texts deliver(int selection) {
        // The names refer to the store and go first. The store has to be closed before the builder
        // runs, because a job that is open is refused.
        names_.reset();
        store_.reset();
        // A complete command file would be reused, and with it the names of the run before.
        std::filesystem::remove(job_.in_capture("finalize.job"));
        job_.enqueue({.selection = selection});
        EXPECT_EQ(finalize_create_job_file(job_.id), 0) << read_file(job_.in_capture("log/create.log"));
        texts names;
        for (const auto &file : ktl::finalize::read_removal_list(job_.place.capture_path).files)
            names.push_back(std::filesystem::path(file.path).stem());
        open();
        return names;
    }

private:
    void open() {
        store_ = img_store::open(job_.place.capture_path);
        names_ = std::make_unique<page_names>(*store_);
        store_->on_change = [this](int place) { names_->changed(place); };
    }

    scanned_job job_;
    const std::string scan_ = job_.in_capture("scan");
    std::unique_ptr<img_store> store_;
    std::unique_ptr<page_names> names_;
};

class random_operator {
public:
    random_operator(unsigned seed, const std::string &root) : random_(seed), real_(root) {}

    void work(int steps) {
        for (; steps > 0 && !testing::Test::HasFailure(); steps--)
            step();
        finalize();
    }
    std::string log() const { return log_; }

private:
    int upto(int count) { return std::uniform_int_distribution(1, count)(random_); }
    int any_page() { return upto(model_.count()); }

    void note(const char *what, int place = 0, const std::string &text = "") {
        log_ += ktl::format("%s %d %s\n", what, place, text.c_str());
    }
    void look(int place) { EXPECT_EQ(real_.shown(place), model_.name(place, place)) << "page " << place; }

    void step() {
        // Fewer than three pages lead to an append; otherwise 25 numbers share out the operations.
        // A branch whose condition fails hands its number on to the next that fits: 7 on a
        // placeholder deletes, 13 without a deleted page types, 24 on a placeholder finalizes.
        const int what = model_.count() < 3 ? 1 : upto(25), place = model_.count() ? any_page() : 1;
        if (what <= 3) {
            const bool placeholder = upto(6) == 1;
            note("append", placeholder);
            EXPECT_TRUE(real_.add(IMG_MODE_APPEND, 0, placeholder));
            model_.insert(model_.count() + 1, {.placeholder = placeholder});
        } else if (what <= 5) {
            note("insert", place);
            EXPECT_TRUE(real_.add(IMG_MODE_INSERT, place));
            model_.insert(place, {});
        } else if (what == 6) {
            note("replace", place);
            EXPECT_TRUE(real_.add(IMG_MODE_REPLACE, place));
            model_.at(place).placeholder = false;
        } else if (what <= 8 && !model_.at(place).placeholder) {
            if (what == 8)
                return split(place);
            note("turn", place);
            EXPECT_TRUE(real_.change(place, {}, 90));
        } else if (what == 9) {
            note("duplicate", place);
            EXPECT_TRUE(real_.add(IMG_MODE_BEHIND, place + 1,
                                  prepare_duplicate(real_.store().capture(), real_.store().entry(place))));
            copy(place, false);
        } else if (what <= 12) {
            note("delete", place);
            EXPECT_TRUE(real_.store().remove(place));
            model_.remove(place);
        } else if (what <= 14 && model_.has_deleted()) {
            const int to = what == 13 ? model_.deleted_place() : upto(model_.count() + 1);
            note("put back", to);
            EXPECT_TRUE(real_.store().insert_deleted(to));
            model_.put_back(to);
        } else if (what == 15) {
            note("mark", place);
            model_.at(place).marked = !model_.at(place).marked;
            EXPECT_TRUE(real_.store().set_marked(place, model_.at(place).marked));
        } else if (what == 16) {
            model_.at(place).name = std::to_string(upto(99));
            note("name", place, model_.at(place).name);
            EXPECT_TRUE(real_.store().set_text(place, "user_name", model_.at(place).name));
        } else if (what <= 21) {
            type(place);
        } else if (what <= 23) {
            note("look at", place);
            look(place);
        } else if (what == 24 && !model_.at(place).placeholder) {
            split(place);
            take_back_split(place);
        } else {
            finalize();
        }
    }
    void type(int place) {
        const char *const fields[] = {"chapter", "part", "plate", "leaf"};
        const std::string field = fields[upto(4) - 1];
        const int value = upto(5);
        // 1 stands for clearing the field, except for the leaf, whose text has to be a number.
        const std::string text = field == "leaf" || value > 1 ? std::to_string(value * 10) : "";
        note("type", place, field + " '" + text + "'");
        EXPECT_TRUE(real_.type(place, field, text));
        model_.type(place, field, text);
    }
    void split(int place) {
        note("split", place);
        const std::vector<tool_area_t> halves(2, {.w = 99, .h = 99}); // each with all that there is
        EXPECT_TRUE(real_.change(place, halves, 0));
        copy(place, model_.at(place).marked);
        model_.at(place + 1).is_part = true;
    }
    // From one of its halves. What was typed on the other since then stays, and so does that half.
    void take_back_split(int place) {
        const int typed_on = upto(3), from = upto(2); // the first half, the second, or none
        if (typed_on < 3)
            type(place + typed_on - 1);
        note("take back the split", place + from - 1);
        // The halves join again if nothing was typed, or if it was typed on the half from which
        // the split is taken back: typing on the first and undoing from the second keeps both.
        const bool joins = typed_on == 3 || typed_on == from;
        const bool stays = real_.undo(place + from - 1).parts_stay;
        // What was done to a part of another page before it was split itself counts too.
        EXPECT_TRUE(stays != joins || (stays && from == 2 && model_.at(place).is_part));
        if (!stays)
            model_.join(place, from == 2);
    }
    // Behind the page that it is made of, without what begins there.
    void copy(int place, bool marked) {
        // Keeps plate, name and placeholder. With begins cleared, the copy shows the values of the
        // page in front and its leaf is one higher.
        model_page page = model_.at(place);
        page.begins.clear();
        page.marked = marked;
        page.is_part = false;
        model_.insert(place + 1, page, true);
    }

    void finalize() {
        const int selections[] = {0, FINALIZE_MARKED_IMAGES, FINALIZE_MARKED_IMAGES_NORMAL,
                                  FINALIZE_WITHOUT_PLACEHOLDER};
        const int selection = selections[upto(4) - 1];
        const bool by_mark =
            selection == FINALIZE_MARKED_IMAGES || selection == FINALIZE_MARKED_IMAGES_NORMAL;
        texts expected;
        for (int place = 1, number = 0; place <= model_.count(); place++) {
            const model_page &page = model_.at(place);
            const bool wanted = by_mark ? page.marked : selection == 0 || !page.placeholder;
            // A marked page keeps its place as number under FINALIZE_MARKED_IMAGES_NORMAL,
            // otherwise the chosen pages are counted: page 5 as the second marked one is 5 or 2.
            // Under selection 0 a placeholder counts, but delivers nothing.
            number += wanted || selection == FINALIZE_MARKED_IMAGES_NORMAL;
            if (wanted && !page.placeholder)
                expected.push_back(model_.name(place, number));
        }
        if (expected.empty())
            return;
        note("finalize", selection);
        if (upto(2) == 1)
            for (int place = 1; place <= model_.count(); place++)
                look(place);
        EXPECT_EQ(real_.deliver(selection), expected);
        // The delivery closed and reopened the store; the model takes it that the deleted page can
        // no longer be put back.
        model_.forget_deleted();
        for (int place = model_.count(); place > 0; place--)
            look(place);
    }

    std::mt19937 random_;
    model_book model_;
    real_book real_;
    std::string log_;
};

unsigned setting(const char *name, unsigned otherwise) {
    const char *value = std::getenv(name);
    return value ? unsigned(std::stoul(value)) : otherwise;
}

TEST(BookModel, PagesKeepWhatWasTypedAndAreDeliveredAsTheyAreShown) {
    ::setenv("TMPDIR", "/dev/shm", 1);
    environment env;
    const unsigned first = setting("KTL_SEED", 1), books = setting("KTL_BOOKS", 20);
    // KTL_SEED=17 with the default of 20 books plays the seeds 17 to 36.
    for (unsigned seed = first; seed != first + books && !HasFailure(); seed++) {
        const temp_dir root;
        random_operator somebody(seed, root.path());
        somebody.work(40);
        EXPECT_FALSE(HasFailure()) << "KTL_SEED=" << seed << '\n' << somebody.log();
    }
}

} // namespace
