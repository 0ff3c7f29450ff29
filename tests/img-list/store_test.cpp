/*
 * Exercises the page store of a job through its whole life: adding, replacing, rescanning,
 * deleting, undoing, aborting and opening again. The `Store` fixture opens one store on an empty
 * job in memory, and the tests compare the words in its images, its entries and the files on disk,
 * often once more after closing and opening it. Many tests disturb the work in between, with a
 * full disk, a folder that is exchanged, a damaged list or a killed process, and then expect
 * either the old or the new state. At the end a model of the job replays random steps beside a
 * process that is killed again and again.
 */
#include "image/tvk_img_check.h"
#include "img-list/img_list_main.h"
#include "img-list/page_index.h"
#include "img-list/page_info.h"
#include "img-list/tool_mask.h"
#include "img-name/img_msg.h"
#include "img-name/page_path.h"
#include "test-pages/capture_folder.h"
#include "test-support/killed_writer.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <random>
#include <ranges>
#include <set>
#include <sys/mman.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// The folder is a member before the store, so it outlives it. Since the fixture keeps the job
// open, a test that opens the same folder elsewhere has to reset `store` first.
class Store : public testing::Test {
protected:
    void append(std::initializer_list<const char *> words) {
        for (const char *word : words)
            ASSERT_GT(store_page(*store, job.page(word)), 0);
    }
    // Puts one page into a transaction that is already open. The caller has to begin it and to end
    // it with commit or abort.
    void put(const img_page_data_t &page) {
        ASSERT_TRUE(store->new_image(IMG_TYPE_JFIF));
        for (const img_data_t &data : page)
            ASSERT_TRUE(store->put_data(data));
    }
    // The store is released before the new one is opened, as the job can be open only once. The
    // order of these two lines must stay.
    std::string reopened() {
        store.reset();
        store = img_store::open(job.capture);
        return store ? words_of(*store) : "not opened";
    }
    // As when a write of that change fails, and so does its undoing.
    void leave_log(const std::function<bool(file_list_t &)> &change) const {
        // The change is committed on a copy of the list. What this commit adds behind the `known`
        // bytes of the copy's trace then becomes the log of the real list, whose open store knows
        // nothing about it.
        const std::string list = store->list()->list, copy = job.folder / "copy";
        ASSERT_EQ(file_list_copy(list, copy), 0);
        const std::size_t known = fs::file_size(copy + "-trace");
        const auto other = file_list_open(copy);
        file_list_begin(*other);
        ASSERT_TRUE(change(*other));
        ASSERT_EQ(file_list_commit(*other), 0);
        write_file(list + "-log", read_file(copy + "-trace").substr(known));
    }
    // The page files in the capture folder.
    std::set<std::string> files() const {
        // The list, its trace, the trash and temporary files are left out, so that two calls can
        // be compared to find page files that were left behind or lost.
        std::set<std::string> all;
        for (const char *kind : {"/images", "/previews", "/info", "/special", "/cmd"})
            if (fs::exists(job.capture + kind))
                for (const auto &file : fs::recursive_directory_iterator(job.capture + kind))
                    if (file.is_regular_file())
                        all.insert(file.path().string().substr(job.capture.size() + 1));
        return all;
    }

    capture_folder job{plain_script, "/dev/shm"};
    std::unique_ptr<img_store> store = img_store::open(job.capture);
    const img_page_data_t placeholder{{.typ = IMG_DATA_PLACEHOLDER}};
};

TEST_F(Store, PutsPagesWhereTheModeSays) {
    append({"a", "b"});
    // Each case goes on from the words of the one before. Replacing place 3 takes away only "a",
    // which was stored alone, and brings two pages, so the job grows from 6 to 7 pages. The rescan
    // of "b" likewise ends with 8. The expected result of `add` is the place of the last new page.
    const struct {
        int mode, place, last_place;
        const char *words;
    } cases[] = {{IMG_MODE_APPEND, 1, 4, "a b x y"},
                 {IMG_MODE_INSERT, 1, 2, "x y a b x y"},
                 {IMG_MODE_REPLACE, 3, 4, "x y x y b x y"},
                 {IMG_MODE_VIRTUAL_RESCAN, 5, 6, "x y x y x y x y"}};
    for (const auto &c : cases) {
        const img_page_data_t pages[] = {job.page("x"), job.page("y")};
        EXPECT_EQ(store->add(c.mode, c.place, pages, img_store::origin::scan), c.last_place);
        EXPECT_EQ(words_of(*store), c.words);
        EXPECT_EQ(reopened(), c.words);
    }
    EXPECT_FALSE(store->was_rebuilt());
    EXPECT_EQ(store->head().job.str(), "Meadows");
    EXPECT_EQ(files().size(), 3 * (8 + 2u)); // nothing of the replaced pages, and one version for two pages
}

TEST_F(Store, AfterItsDiskWasOffAJobIsChangedOnlyIfNobodyElseDid) {
    const std::string off = job.capture + ".off";
    // True as soon as one of the two changes goes through, so EXPECT_FALSE demands that the mark
    // and the new page are both refused.
    const auto change = [&] { return store->set_marked(1, true) || store_page(*store, job.page("x")) > 0; };
    const auto switch_on = [&] { // the same files on what is another file system by now
        fs::copy(off, job.capture, fs::copy_options::recursive);
        fs::remove_all(off);
    };
    append({"a", "b"});
    // In the first round nobody else opens the job, and the store may go on with the copied files.
    // In the second another store takes the job first, and the old one has to keep away from it.
    for (const bool by_another : {false, true}) {
        const img_page_data_t page = job.page("x");
        fs::rename(job.capture, off);
        EXPECT_EQ(store->add(IMG_MODE_APPEND, 0, {&page, 1}, img_store::origin::scan), 0);
        EXPECT_FALSE(store->set_text(1, "user_text", "x") || store->remove(1) || store->set_marked(1, true));
        EXPECT_FALSE(page_index_edit(job.capture, "t", store->entry(1).image.str(), [](ktl_cfg_t &) {}));
        // The failed calls must not create the folder again, or the returning job would find its
        // place taken.
        EXPECT_FALSE(fs::exists(job.capture));
        switch_on();
        std::unique_ptr<img_store> other = by_another ? img_store::open(job.capture) : nullptr;
        ASSERT_EQ(by_another, other != nullptr);
        if (!other) {
            append({"c"});
            img_store::open_error why{};
            EXPECT_FALSE(img_store::open(job.capture, &why));
            EXPECT_EQ(why, img_store::open_error::in_use);
            continue;
        }
        EXPECT_FALSE(change());
        // The other store goes from "a b c" to "a c", puts "b" back and removes "c". That its
        // deleted page can still be put back shows that closing the old store did not empty the
        // trash.
        EXPECT_TRUE(other->remove(2));
        EXPECT_FALSE(change());
        store.reset(); // takes neither the other's lock nor his deleted page
        EXPECT_FALSE(img_store::open(job.capture));
        EXPECT_TRUE(other->insert_deleted(2));
        EXPECT_TRUE(other->remove(3));
        other.reset();
    }
    EXPECT_EQ(reopened(), "a b");
}

TEST_F(Store, AnotherProgramsChangesWhileTheDiskWasOffStay) {
    append({"a"});
    // Copying and renaming gives the same path and contents but new files, while the old store
    // still has the former ones open.
    fs::copy(job.capture, job.capture + ".on", fs::copy_options::recursive);
    fs::remove_all(job.capture);
    fs::rename(job.capture + ".on", job.capture);
    // The temporary store is gone at the end of this statement, so nobody holds the job any more.
    // The old store must refuse all the same, because the list has changed since it last saw it.
    ASSERT_GT(store_page(*img_store::open(job.capture), job.page("b")), 0);
    EXPECT_EQ(store_page(*store, job.page("c")), 0);
    EXPECT_EQ(reopened(), "a b");
    append({"c"});
    EXPECT_EQ(words_of(*store), "a b c");
}

TEST_F(Store, ANewSheetTearsNoOtherApartAndTakesThePlaceOfAsManyPagesAsItBrings) {
    // "1F 1B" are both sides of a sheet, "2L 2R" its halves, "3a 3b 3c" areas that were drawn on it.
    const auto image = [this](const std::string &word, std::uint32_t time) {
        // The last letter decides about the fields of the image: "B" sets the side, and "L" says
        // that two pages were split from one scan. Other words keep side 0 and a split count of 1.
        img_page_data_t page = job.page(word);
        page[1].scan_time = time;
        page[1].side = word.ends_with('B');
        page[1].split_count = word.ends_with('L') ? 2 : 1;
        return page;
    };
    // Two new pages at place 2 of "1F 1B" take the place of the whole sheet, from its first page
    // on, while a single new page replaces only the page at that place. Of "1a 1b 1c" two new
    // pages at place 3 take just two, so "1a" stays. Inserting several pages moves them in front
    // of the sheet that they would split, but a single page goes exactly where it was asked to.
    const struct {
        const char *sheets; // with commas between those that were stored together
        int place;
        std::vector<const char *> images;
        const char *words;
        int mode = IMG_MODE_REPLACE;
    } cases[] = {{"1F 1B,2F 2B", 1, {"3F", "3B"}, "3F 3B 2F 2B"},
                 {"1F 1B,2F 2B", 2, {"3F", "3B"}, "3F 3B 2F 2B"},
                 {"1F 1B,2F 2B", 3, {"3F", "3B"}, "1F 1B 3F 3B"},
                 {"1F 1B,2F 2B", 3, {"3"}, "1F 1B 3 2B"},
                 {"1F 1B,2F 2B", 4, {"3"}, "1F 1B 2F 3"},
                 {"1L 1R,2F 2B", 2, {"3a", "3b", "3c"}, "3a 3b 3c 2F 2B"},
                 {"1a 1b 1c,2", 3, {"3F", "3B"}, "1a 3F 3B 2"},
                 {"1,2,3", 2, {"4F", "4B"}, "1 4F 4B 3"},
                 {"1F,1B,2F,2B", 2, {"3F", "3B"}, "3F 3B 2F 2B"}, // a job of an older program
                 {"1L,1R,2L,2R", 3, {"3L", "3R"}, "1L 1R 3L 3R"},
                 {"1F _ 1B", 1, {"3F", "3B"}, "3F 3B _ 1B"},
                 {"1F 1B", 1, {"_", "3"}, "_ 3 1B"},
                 {"1F 1B", 1, {"_"}, "_ 1B"},
                 {"1F 1B,2F 2B", 4, {"3F", "3B"}, "1F 1B 3F 3B 2F 2B", IMG_MODE_INSERT},
                 {"1F 1B,2F 2B", 3, {"3"}, "1F 1B 3 2F 2B", IMG_MODE_INSERT},
                 {"1L 1R,2L 2R", 4, {"3L", "3R"}, "1L 1R 3L 3R 2L 2R", IMG_MODE_INSERT},
                 {"1a 1b 1c", 3, {"3a", "3b"}, "3a 3b 1a 1b 1c", IMG_MODE_INSERT},
                 {"1L 1R", 2, {"3"}, "1L 3 1R", IMG_MODE_INSERT}}; // a leaf bound into the book
    for (const auto &c : cases) {
        // The cases share one store, which is emptied here, so ids and the trash go on from one
        // case to the next.
        while (store->count())
            ASSERT_TRUE(store->remove(1));
        std::vector<img_page_data_t> pages;
        const auto add = [&](cstr word) {
            pages.push_back(word == "_" ? placeholder : image(word.str(), 7)); // all in the same second
        };
        // Commas part the sheets and blanks the pages of one. Each sheet is added by a call of its
        // own, since the store is to learn from that which pages belong together; `exchange`
        // leaves `pages` empty for the next one.
        for (const auto sheet : std::views::split(std::string_view(c.sheets), ',')) {
            for (const auto word : std::views::split(sheet, ' '))
                add(std::string(word.begin(), word.end()));
            ASSERT_GT(store->add(IMG_MODE_APPEND, 0, std::exchange(pages, {}), img_store::origin::scan), 0);
        }
        std::ranges::for_each(c.images, add);
        ASSERT_GT(store->add(c.mode, c.place, pages, img_store::origin::scan), 0);
        EXPECT_EQ(words_of(*store), c.words) << c.sheets << " at " << c.place;
        EXPECT_EQ(reopened(), c.words);
    }
}

TEST_F(Store, ASideThatWasScannedAgainStaysWithTheOther) {
    const img_page_data_t sheets[] = {job.page("1F"), job.page("1B"), job.page("2"), job.page("3F"),
                                      job.page("3B")};
    const auto add = [&](int mode, std::size_t first, std::size_t count) {
        return store->add(mode, 1, std::span(sheets).subspan(first, count), img_store::origin::scan);
    };
    // The single "2" replaces only the front. The sheet must still count as one afterwards, or the
    // next two pages would leave "1B" behind them.
    ASSERT_TRUE(add(IMG_MODE_APPEND, 0, 2) && add(IMG_MODE_REPLACE, 2, 1));
    EXPECT_EQ(words_of(*store), "2 1B");
    ASSERT_TRUE(add(IMG_MODE_REPLACE, 3, 2));
    EXPECT_EQ(reopened(), "3F 3B");
}

TEST_F(Store, APagePutBackBesideTheSheetThatTookItsPlaceIsReplacedAlone) {
    const img_page_data_t sheets[] = {job.page("1F"), job.page("1B"), job.page("2F"),
                                      job.page("2B"), job.page("3F"), job.page("3B")};
    const auto add = [&](int mode, std::size_t first) {
        return store->add(mode, 1, std::span(sheets).subspan(first, 2), img_store::origin::scan);
    };
    // "1F" is deleted, "2F 2B" replace the "1B" that was left, and "1F" comes back in front of
    // them. It now stands where its own back side used to follow, so the store must not take "2F"
    // for that side and replace it as well.
    ASSERT_TRUE(add(IMG_MODE_APPEND, 0) && store->remove(1) && add(IMG_MODE_REPLACE, 2));
    ASSERT_TRUE(store->insert_deleted(store->deleted_place()));
    EXPECT_EQ(words_of(*store), "1F 2F 2B");
    ASSERT_TRUE(add(IMG_MODE_REPLACE, 4));
    EXPECT_EQ(reopened(), "3F 3B 2F 2B");
}

TEST_F(Store, ASheetPassesOnPageByPageWhatItsPagesHad) {
    const img_page_data_t old[] = {job.page("1F"), job.page("1B"), job.page("2")};
    ASSERT_TRUE(store->add(IMG_MODE_APPEND, 0, std::span(old).first(2), img_store::origin::scan)
                && store->add(IMG_MODE_APPEND, 0, std::span(old).last(1), img_store::origin::scan));
    ASSERT_TRUE(store->set_text(1, "user_name", "Map") && store->set_text(2, "user_text", "torn")
                && store->set_marked(2, true));
    img_msg_create(job.capture, store->entry(2).image.str(), "Limits", 1, "script", "too dark");

    // A scan's info files all name the page that was current.
    img_page_data_t sheet[] = {job.page("3F"), job.page("3B"), job.page("3C")};
    for (img_page_data_t &page : sheet)
        write_file(*page[2].file, "version=2\nstring user_name \"Map\"\n");
    // The name is changed after the new files were written, so "Legend" can only come from the old
    // page 2.
    ASSERT_TRUE(store->set_text(2, "user_name", "Legend"));
    // The replacement asks for place 2 but begins at 1, the first page of the sheet, and its three
    // pages end at place 3.
    ASSERT_EQ(store->add(IMG_MODE_REPLACE, 2, sheet, img_store::origin::scan), 3);
    EXPECT_EQ(reopened(), "3F 3B 3C 2");
    std::vector<std::string> names, texts;
    for (int place : {1, 2, 3}) {
        names.push_back(store->entry(place).dst.str());
        texts.push_back(page_info_get(store->file(place, IMG_DATA_INFO), "user_text").value());
    }
    // The third page has no predecessor in the old sheet and so keeps the name from its own info
    // file. The text, the mark and the message go to the second page only.
    EXPECT_THAT(names, ElementsAre("Map", "Legend", "Map"));
    EXPECT_THAT(texts, ElementsAre("", "torn", ""));
    EXPECT_FALSE(store->entry(1).uflags || store->entry(3).uflags);
    EXPECT_TRUE(store->entry(2).uflags & IMG_UFLAG_MARKED && store->entry(2).flag & IMG_FLAG_MESSAGE);
    EXPECT_THAT(store->head().counters, ElementsAre(4, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0));
}

TEST_F(Store, AnAbortLeavesEverythingAsItWas) {
    append({"a", "b"});
    const auto before = files();
    for (int mode : {IMG_MODE_APPEND, IMG_MODE_INSERT, IMG_MODE_REPLACE, IMG_MODE_VIRTUAL_RESCAN}) {
        ASSERT_TRUE(store->begin(mode, 2));
        // Only one transaction can be open at a time, and below even removing a page is refused
        // until it ends.
        EXPECT_FALSE(store->begin(mode, 2));
        put(job.page("x"));
        put(job.page("y"));
        EXPECT_FALSE(store->remove(1));
        store->abort();
        EXPECT_EQ(words_of(*store), "a b") << mode;
        // The info file is looked at separately, since `words_of` reads only the images.
        EXPECT_EQ(page_info_get(store->file(2, IMG_DATA_INFO), "settings"), "b");
        EXPECT_EQ(files(), before) << mode;
    }
}

TEST_F(Store, NeverCommitsAPageWithoutItsImage) {
    append({"a"});
    const auto before = files();
    ASSERT_TRUE(store->begin(IMG_MODE_REPLACE, 1));
    // Only the preview goes in. A missing file and an image without a file are refused, while a
    // thumbnail without one is accepted; the commit still fails, because the page never got its
    // image.
    put({job.page("x")[0]});
    EXPECT_FALSE(store->put_data({.file = job.capture + "/missing"}));
    EXPECT_FALSE(store->put_data({.typ = IMG_DATA_IMAGE}));
    EXPECT_TRUE(store->put_data({.typ = IMG_DATA_THUMBNAIL}));
    EXPECT_EQ(store->commit(), 0);
    // A commit that fails also ends the transaction, so the caller need not abort it.
    EXPECT_FALSE(store->in_transaction());
    EXPECT_EQ(files(), before);
    EXPECT_EQ(reopened(), "a");
}

TEST_F(Store, AFullDiskGivesAnErrorAndNoEntry) {
    append({"a", "b"});
    const auto before = files();
    // The image, the info file, the list's log, its trace.
    for (rlim_t room : {50, 200, 900, 2500})
        for (int mode : {IMG_MODE_APPEND, IMG_MODE_REPLACE, IMG_MODE_VIRTUAL_RESCAN}) {
            // The files are written before the limit applies, or making the page would fail
            // instead of storing it. The long word gives an image of 100 bytes, which does not fit
            // into the smallest room of 50.
            img_page_data_t page = job.page(std::string(100, 'x'));
            // A copy has to write the image anew. A mere rename would not be stopped by the limit
            // on the size of files.
            page[1].action = IMG_ACTION_COPY;
            int place = 0;
            {
                full_disk disk(room);
                place = store_page(*store, page, mode, 2);
            }
            EXPECT_EQ(place, 0) << room << " " << mode;
            EXPECT_EQ(words_of(*store), "a b");
            EXPECT_EQ(files(), before) << room << " " << mode;
        }
    append({"c"});
    EXPECT_EQ(reopened(), "a b c");
}

// The log left behind holds a removal of the first page that was never reported as done. The store
// has to undo it before any other change, and as long as there is no room for that it must refuse
// to work.
TEST_F(Store, ACommitThatBrokeOffIsTakenBack) {
    append({"a", "b", "c"});
    auto fail_to_remove = [&] {
        leave_log([](file_list_t &list) { return file_list_del(list, file_list_first(list)) == 0; });
        const full_disk disk(50);
        EXPECT_FALSE(store->remove(1));
        EXPECT_FALSE(store->begin(IMG_MODE_APPEND, 0));
    };
    fail_to_remove();
    append({"d"}); // it would get the slot of "a", and be lost when that is replaced
    EXPECT_EQ(store_page(*store, job.page("x"), IMG_MODE_REPLACE, 1), 1);
    EXPECT_EQ(words_of(*store), "x b c d");
    EXPECT_EQ(reopened(), "x b c d");

    // This time no further change follows, so it is closing and opening that has to cope with the
    // log, without a rebuild.
    fail_to_remove();
    EXPECT_EQ(reopened(), "x b c d");
    EXPECT_FALSE(store->was_rebuilt());
}

// Whoever opens the job next finishes that commit.
TEST_F(Store, APageWhoseCommitBrokeOffKeepsItsFiles) {
    append({"a", "b"});
    // The entry in this log has the id that the next page will get. When storing "c" fails, its
    // files must stay all the same, because the log still names them.
    leave_log([&](file_list_t &list) {
        return img_list_add(list, {.flag = IMG_FLAG_IMAGE | IMG_FLAG_INFO | IMG_FLAG_PREVIEW,
                                   .image = page_id(store->head().next_id)})
               > 0;
    });
    {
        const full_disk disk(1000); // has room for the page, but not for the list
        EXPECT_EQ(store_page(*store, job.page("c")), 0);
    }
    // The store holds the job open, so the log is carried out in a copy of the folder.
    fs::copy(job.capture, job.folder / "after a kill", fs::copy_options::recursive);
    EXPECT_EQ(words_of(*img_store::open(job.folder / "after a kill")), "a b c");
}

TEST_F(Store, ANewPageSparesTheFilesOfOneThatIsNotListed) {
    append({"a"});
    // This is just the id that the next page would take. The store has to notice the file and pass
    // over the id, though the list does not know it.
    const std::string lost = job.capture + "/images/" + page_id(store->head().next_id);
    write_file(lost, "lost");
    append({"b"});
    EXPECT_EQ(words_of(*store), "a b");
    EXPECT_EQ(read_file(lost), "lost");
}

TEST_F(Store, AMessageThatCannotBeDeletedStaysNoted) {
    append({"a", "b"});
    ASSERT_TRUE(store->set_has_message(0, true));
    // A folder where the message file of page 2 belongs makes the deletion fail there. Page 1 must
    // be cleared nevertheless, and page 2 must keep its flag.
    fs::create_directory(store->file(2, IMG_DATA_INFO) + ".ktl-msg");
    EXPECT_FALSE(store->delete_all_messages());
    EXPECT_FALSE(store->entry(1).flag & IMG_FLAG_MESSAGE);
    EXPECT_TRUE(store->entry(2).flag & IMG_FLAG_MESSAGE);
}

TEST_F(Store, EveryPageGetsAWholeInfoFile) {
    // The text before the dots has 15 bytes, so with the 188 dots there are 203, and 4 more follow
    // for the last two letters.
    const std::string name = "K\xc3\xa4se \"quoted\" " + std::string(188, '.') + "\xc3\xa4\xc3\xa4";
    img_page_data_t named = job.page("a");
    // The name is put in front of the files of the page, so it is known before the info file
    // arrives.
    named.insert(named.begin(), {.file = name, .typ = IMG_DATA_USER_NAME});
    img_page_data_t garbled = job.page("b");
    write_file(*garbled[2].file, "string \x01 {{{");
    for (const img_page_data_t &page : {named, placeholder, garbled})
        ASSERT_GT(store_page(*store, page), 0);
    for (int place : {1, 2, 3})
        for (const char *key :
             {"user_name", "masking_name", "format", "side_str", "capture_user", "user_text"})
            EXPECT_TRUE(page_info_get(store->file(place, IMG_DATA_INFO), key)) << place << key;
    EXPECT_EQ(page_info_get(store->file(1, IMG_DATA_INFO), "user_name"), name);
    // The list has room for 203 bytes and must not cut a letter in half. Here the cut falls
    // exactly behind the last dot; had it fallen behind the first byte of a two-byte letter, that
    // byte would have to go, too. The info file keeps the full name.
    EXPECT_EQ(store->entry(1).dst.str(),
              name.substr(0, 203).ends_with("\xc3") ? name.substr(0, 202) : name.substr(0, 203));
    EXPECT_EQ(page_info_get(store->file(2, IMG_DATA_INFO), "format"), "placeholder");
    EXPECT_EQ(store->entry(2).format, IMG_TYPE_PLACEHOLDER);
}

TEST_F(Store, AReplacedPageKeepsMarkTextsAndMessagesButNotThoseOfFinalize) {
    append({"a", "b"});
    for (int place : {1, 2})
        img_msg_create(job.capture, store->entry(place).image.str(), "FinalizeExec", 6, "convert", "failed");
    img_msg_create(job.capture, store->entry(1).image.str(), "Limits", 1, "script", "too dark");
    // The messages were written past the store, so only opening the job again sets the flags for
    // them.
    reopened();
    EXPECT_TRUE(store->entry(2).flag & IMG_FLAG_MESSAGE);
    ASSERT_TRUE(store->set_marked(1, true) && store->set_text(1, "user_text", "torn")
                && store->set_text(2, "user_name", "Plate"));

    ASSERT_EQ(store_page(*store, job.page("x"), IMG_MODE_REPLACE, 1), 1);
    ASSERT_EQ(store_page(*store, placeholder, IMG_MODE_REPLACE, 2), 2);
    // The message of the script outlives the replacement, that of FinalizeExec does not. Page 2
    // had only the latter and therefore loses its flag.
    EXPECT_EQ(tvk_usr_msg_read_history(job.capture, store->entry(1).image.str()), "script: too dark\n");
    EXPECT_EQ(page_info_get(store->file(1, IMG_DATA_INFO), "user_text"), "torn");
    EXPECT_TRUE(store->entry(1).flag & IMG_FLAG_MESSAGE);
    EXPECT_TRUE(store->entry(1).uflags & IMG_UFLAG_MARKED);
    EXPECT_FALSE(store->entry(2).flag & IMG_FLAG_MESSAGE);
    EXPECT_EQ(store->entry(2).dst.str(), "Plate");

    ASSERT_TRUE(store->delete_all_messages());
    reopened();
    EXPECT_FALSE(store->entry(1).flag & IMG_FLAG_MESSAGE);
}

TEST_F(Store, KeepsTheOneDeletedPageAndCounts) {
    append({"a", "b", "c"});
    img_page_data_t back = job.page("d");
    back[1].side = 1;
    ASSERT_TRUE(store_page(*store, back) && store_page(*store, placeholder));
    ASSERT_TRUE(store_page(*store, job.page("B"), IMG_MODE_VIRTUAL_RESCAN, 2));

    // The first call removes "a", the second "B", which has moved up to place 1. The trash holds
    // one page, so the files of "a" are deleted for good at that point.
    ASSERT_TRUE(store->remove(1) && store->remove(1));
    EXPECT_EQ(store->deleted_place(), 1);
    EXPECT_FALSE(fs::exists(job.capture + "/tmp/deleted/images/0000/0001"));
    // This empties the trash, so a second attempt has nothing to put back.
    ASSERT_TRUE(store->insert_deleted(3));
    EXPECT_FALSE(store->insert_deleted(1));
    EXPECT_EQ(words_of(*store), "c d B _");
    // The page brought its saved version along through the trash, and "B" can still become "b".
    ASSERT_TRUE(store->undo_rescan(3, false));

    ASSERT_TRUE(store->remove(4) && store_page(*store, job.page("D"), IMG_MODE_REPLACE, 2));
    // The deleted page was the last one, so its place lies one behind the end of the three that
    // are left. Closing the job then empties the trash.
    EXPECT_EQ(store->deleted_place(), 4);
    EXPECT_EQ(reopened(), "c D b");
    EXPECT_FALSE(store->has_deleted());
    EXPECT_THAT(store->head().counters, ElementsAre(3, 2, 1, 1, 1, 0, 0, 0, 1, 1, 0, 0, 0));
}

TEST_F(Store, APageWhoseImageIsGoneIsNotPutBack) {
    append({"a", "b"});
    ASSERT_TRUE(store->remove(1));
    // The image is taken out of the trash behind the back of the store. The store has to refuse
    // before it touches the list, so that no entry without an image appears.
    fs::remove(job.capture + "/tmp/deleted/images/0000/0001");
    EXPECT_FALSE(store->insert_deleted(1));
    EXPECT_EQ(words_of(*store), "b");
    EXPECT_EQ(reopened(), "b");
}

TEST_F(Store, VersionsAreUndoneAndPurged) {
    img_page_data_t original = job.page("v0");
    original.push_back({.file = job.file("raw"), .typ = IMG_DATA_SPECIAL});
    ASSERT_TRUE(store_page(*store, original));
    const auto before = files();
    auto rescan = [&](const char *word) {
        img_page_data_t page = job.page(word);
        page[1].format = IMG_TYPE_TIFF;
        return store_page(*store, page, IMG_MODE_VIRTUAL_RESCAN, 1);
    };
    // Three rescans save three older versions. The name is typed on the newest and has to survive
    // going back, as it belongs to the page and not to a version.
    ASSERT_TRUE(rescan("v1") && rescan("v2") && rescan("v3") && store->set_text(1, "user_name", "Title"));
    EXPECT_FALSE(store->entry(1).flag & IMG_FLAG_SPECIAL); // it would be finalized instead of the new image

    // With false the undo goes back one version, from "v3" to "v2"; with true it goes to the first
    // one, whatever lies between.
    ASSERT_TRUE(store->undo_rescan(1, false));
    EXPECT_EQ(reopened(), "v2");
    ASSERT_TRUE(store->undo_rescan(1, true));
    EXPECT_EQ(reopened(), "v0");
    EXPECT_EQ(store->entry(1).flag, IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW | IMG_FLAG_INFO | IMG_FLAG_SPECIAL);
    EXPECT_EQ(page_info_get(store->file(1, IMG_DATA_INFO), "user_name"), "Title");
    // No saved version may stay on disk, and the special file must be there again.
    EXPECT_EQ(files(), before);
    EXPECT_FALSE(store->undo_rescan(1, false));

    ASSERT_TRUE(rescan("w1") && rescan("w2") && store->purge_versions(1));
    EXPECT_EQ(reopened(), "w2");
    // Only the image, the preview and the info file are left; the older versions and the special
    // file of the first one are gone.
    EXPECT_EQ(files().size(), 3u);
    EXPECT_EQ(page_info_get(store->file(1, IMG_DATA_INFO), "format"), "jpg"); // what finalize is to write
}

TEST_F(Store, AKeptPlaceMovesWithThePages) {
    append({"a", "b", "c", "d"});
    const img_store::mark place = store->keep_place(3);
    // Each row goes on from the one before. A page inserted at the kept place 4 leaves the mark
    // there, on the new page, while changes in front of the mark shift it. Removing the kept page
    // leaves the mark at 5, on the page that moved up.
    const struct {
        int mode, place, kept;
    } steps[] = {{IMG_MODE_APPEND, 0, 3},
                 {IMG_MODE_INSERT, 1, 4},
                 {IMG_MODE_INSERT, 4, 4},
                 {IMG_MODE_BEHIND, 4, 5},
                 {IMG_MODE_BEHIND, 6, 5},
                 {IMG_MODE_REPLACE, 4, 5},
                 {IMG_MODE_REPLACE, 5, 5},
                 {0, 5, 5},
                 {0, 4, 4}};
    for (const auto &step : steps) {
        ASSERT_TRUE(step.mode ? store_page(*store, job.page("x"), step.mode, step.place) > 0
                              : store->remove(step.place));
        EXPECT_EQ(*place, step.kept) << step.mode << " " << step.place;
    }
    const img_page_data_t halves[] = {job.page("l"), job.page("r")};
    // The split makes two pages out of the third, so whatever lies behind it moves on by one.
    ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, 3, halves, img_store::origin::copy), 4);
    EXPECT_EQ(*place, 5);
}

TEST_F(Store, WhatWasTypedOnAHalfOutlastsTheSplit) {
    append({"a", "b"});
    auto split = [&] {
        const img_page_data_t halves[] = {job.page("l"), job.page("r")};
        return store->add(IMG_MODE_VIRTUAL_RESCAN, 1, halves, img_store::origin::copy) == 2;
    };
    ASSERT_TRUE(split() && store->set_text(2, "user_name", "Map"));
    // The undo begins on the left half. The right one has a name of its own by now, so it stays as
    // a page, and the result says so.
    EXPECT_TRUE(store->undo_rescan(1, false)->parts_stay);
    EXPECT_EQ(reopened(), "a r b");
    ASSERT_TRUE(store->remove(2) && split() && store->set_text(2, "user_name", "Map"));
    // The undo begins on the right half at place 2, but the whole page returns to place 1, where
    // the split began. There it takes over the name that was typed on this half.
    EXPECT_EQ(store->undo_rescan(2, false)->place, 1);
    EXPECT_EQ(reopened(), "a b");
    EXPECT_EQ(store->entry(1).dst.str(), "Map");
}

TEST_F(Store, AHalfHasTheMarkAndTheFieldsOfTheWholeAndStaysWhenItsOwnWereChanged) {
    append({"a", "b"});
    auto value = [&](int place, const char *field) {
        const auto values = ktl_cfg_open_read(store->file(place, IMG_DATA_PAGE_INDEX));
        return values ? ktl_cfg_id_get_str(&values->item, std::string("t.") + field, "") : "none";
    };
    auto type = [&](int place, const char *field, const char *text) {
        return store->set_values(place, "t", [&](ktl_cfg_t &typed) {
            ktl_cfg_id_set_str(&typed.item, std::string("t.") + field, text);
        });
    };
    auto split = [&] {
        const img_page_data_t halves[] = {job.page("l"), job.page("r")};
        return store->add(IMG_MODE_VIRTUAL_RESCAN, 1, halves, img_store::origin::copy) == 2;
    };
    ASSERT_TRUE(type(1, "local.plate", "12") && store->set_marked(1, true)
                && store->set_text(1, "masking_name", "Left") && split());
    // The right half received copies of the plate, the text and the mark. Copies alone must not
    // count as changes, or no split could be undone cleanly.
    EXPECT_EQ(value(2, "local.plate"), "12");
    EXPECT_EQ(page_info_get(store->file(2, IMG_DATA_INFO), "masking_name"), "Left");
    EXPECT_TRUE(store->entry(2).uflags & IMG_UFLAG_MARKED);
    // Removing the mark from a half is no reason to keep the other one, and the whole page ends up
    // marked again.
    ASSERT_TRUE(store->set_marked(1, false));
    EXPECT_FALSE(store->undo_rescan(1, false)->parts_stay);
    EXPECT_EQ(words_of(*store), "a b");
    EXPECT_TRUE(store->entry(1).uflags & IMG_UFLAG_MARKED);

    const std::function<bool()> changes[] = {[&] { return type(2, "local.plate", "13"); },
                                             [&] { return type(2, "persistent.chapter", "B"); },
                                             [&] { return store->set_text(2, "masking_name", "Right"); }};
    for (const auto &change : changes) {
        ASSERT_TRUE(split() && change());
        EXPECT_TRUE(store->undo_rescan(1, false)->parts_stay);
        EXPECT_EQ(words_of(*store), "a r b");
        // In the second round the removed half began chapter "B", which passes to the page behind
        // it. The last check below depends on that.
        ASSERT_TRUE(store->remove(2));
    }
    // The undo begins on the half that was typed on, so the whole page takes its plate and
    // chapter, "14" and "C", and nothing has to stay behind.
    ASSERT_TRUE(split() && type(2, "local.plate", "14") && type(2, "persistent.chapter", "C")
                && store->undo_rescan(2, false));
    EXPECT_EQ(words_of(*store), "a b");
    EXPECT_EQ(value(1, "local.plate") + value(1, "persistent.chapter"), "14C");
    EXPECT_EQ(value(2, "persistent.chapter"), "B"); // which began on the half that was deleted
}

TEST_F(Store, AVersionThatIsMissingIsNotBroughtBack) {
    append({"a"});
    ASSERT_TRUE(store_page(*store, job.page("b"), IMG_MODE_VIRTUAL_RESCAN, 1));
    // The saved version of the image is missing. Undoing would leave the page without any image,
    // so the current "b" has to stay.
    fs::remove(store->file(1, IMG_DATA_IMAGE) + "-00");
    EXPECT_FALSE(store->undo_rescan(1, false));
    EXPECT_EQ(words_of(*store), "b");
}

TEST_F(Store, AnAbortSparesThePagesOfWhoeverHasTheJobByNow) {
    append({"a"});
    ASSERT_TRUE(store->begin(IMG_MODE_APPEND, 0));
    put(job.page("b"));
    fs::copy(job.capture, job.capture + ".on", fs::copy_options::recursive); // the disk was off and on
    fs::remove_all(job.capture);
    fs::rename(job.capture + ".on", job.capture);
    // `new_image` has already counted up, so next_id - 1 is the id of "b". With its files gone,
    // the other store gives this very id to "c", and an abort that deletes by id alone would hit
    // the wrong page.
    for (const char *kind : {"/images/", "/previews/", "/info/"}) // else its number would be spared
        fs::remove(job.capture + kind + page_id(store->head().next_id - 1));
    std::unique_ptr<img_store> other = img_store::open(job.capture);
    ASSERT_TRUE(other && store_page(*other, job.page("c")));
    store->abort();
    EXPECT_EQ(words_of(*other), "a c");
}

TEST_F(Store, APageThatOnceWasAHalfIsNotTakenForOneAgain) {
    append({"a", "b"});
    const img_page_data_t halves[] = {job.page("l"), job.page("r")};
    auto turn = [&](int place) { return store_page(*store, job.page("t"), IMG_MODE_VIRTUAL_RESCAN, place); };
    // After the split both halves lose their saved versions and are then rescanned one by one.
    // Undoing page 1 must therefore bring back "l" alone and not treat page 2 as its other half.
    ASSERT_TRUE(store->add(IMG_MODE_VIRTUAL_RESCAN, 1, halves, img_store::origin::copy)
                && store->purge_versions(1) && store->purge_versions(2) && turn(1) && turn(2));
    ASSERT_TRUE(store->undo_rescan(1, false));
    EXPECT_EQ(words_of(*store), "l t b");

    ASSERT_TRUE(store->purge_versions(2) && store->remove(3));
    const img_page_data_t more[] = {job.page("m"), job.page("n")};
    // The half "n" lies in the trash while its split is undone. Page 1 then gets a new version,
    // and "n" comes back beside it. The last undo belongs to that newer version, so "n" must stay.
    ASSERT_TRUE(store->add(IMG_MODE_VIRTUAL_RESCAN, 1, more, img_store::origin::copy) && store->remove(2)
                && store->undo_rescan(1, false) && turn(1) && store->insert_deleted(2));
    ASSERT_TRUE(store->undo_rescan(1, false));
    EXPECT_EQ(words_of(*store), "l n t");
}

TEST_F(Store, IsOpenInOneProgramAtATime) {
    img_store::open_error why{};
    EXPECT_FALSE(img_store::open(job.capture, &why));
    EXPECT_EQ(why, img_store::open_error::in_use);
    EXPECT_EQ(reopened(), "");
}

TEST_F(Store, RebuildsADestroyedList) {
    // The job has the ids a=1, b=2, placeholder=3, c=4 and x=5, in the order "x a _ C" after "b"
    // was deleted. Where the trace can still give the order it is kept; otherwise the pages come
    // back by id as "a _ C x".
    const struct {
        const char *damage;
        std::function<void(const std::string &list)> apply;
        const char *words;
    } cases[] = {
        {"lost", [](auto &list) { fs::remove(list); }, "x a _ C"},
        {"cut", [](auto &list) { fs::resize_file(list, 900); }, "x a _ C"},
        {"zeroed", [](auto &list) { write_file(list, read_file(list).replace(530, 200, 200, '\0')); },
         "x a _ C"},
        {"with one flipped bit, so that two pages have one id",
         [](auto &list) {
             std::string bytes = read_file(list);
             // The last digit of the id turns from 4 into 5, which is the id of "x".
             bytes[bytes.find("0000/0004") + 8] ^= 1;
             write_file(list, bytes);
         },
         "x a _ C"},
        {"lost with half its trace",
         [](auto &list) { fs::remove(list), fs::resize_file(list + "-trace", 2200); }, "a _ C x"},
        {"lost with its trace", [](auto &list) { write_file(list, "rubbish"), fs::remove(list + "-trace"); },
         "a _ C x"},
        {"of an older program", [](auto &list) { file_list_create(list, 100, 100); }, "a _ C x"},
        {"lost with an image",
         [](auto &list) { fs::remove(list), fs::remove(fs::path(list).parent_path() / "images/0000/0001"); },
         "x ? _ C"}};
    for (const auto &c : cases) {
        const capture_folder damaged(plain_script, "/dev/shm");
        store = img_store::open(damaged.capture);
        ASSERT_TRUE(store_page(*store, damaged.page("a")) && store_page(*store, damaged.page("b"))
                    && store_page(*store, placeholder) && store_page(*store, damaged.page("c"))
                    && store_page(*store, damaged.page("x"), IMG_MODE_INSERT, 1) && store->remove(3)
                    && store_page(*store, damaged.page("C"), IMG_MODE_VIRTUAL_RESCAN, 4));
        store.reset();
        c.apply(damaged.capture + "/file-list");

        store = img_store::open(damaged.capture);
        ASSERT_TRUE(store) << c.damage;
        EXPECT_TRUE(store->was_rebuilt()) << c.damage;
        EXPECT_EQ(words_of(*store), c.words) << c.damage;
        // The saved version of "c" has to be found again as well, though the list that counted it
        // was damaged.
        EXPECT_TRUE(store->undo_rescan(store->place_of("0000/0004"), true)) << c.damage;
        // The next id must lie above all those found, here 5, or a new page would take the files
        // of an old one.
        EXPECT_EQ(store->head().next_id, 6) << c.damage;
        EXPECT_TRUE(std::ranges::any_of(fs::directory_iterator(damaged.capture),
                                        [](auto &file) { return file.path().string().ends_with("-bak"); }));
        // The folder `damaged` ends with this round, and the store must be closed before that.
        store.reset();
    }
}

TEST_F(Store, AListFromABackupKeepsWhatWasDoneSince) {
    append({"a", "b", "c"});
    const std::string list = job.capture + "/file-list", backup = job.folder / "backup";
    ASSERT_EQ(file_list_copy(list, backup), 0);
    // After the backup page 1 was rescanned, "b" was deleted and "d" added. The old list names
    // "b", whose files are gone, and does not know "d", whose files are there.
    ASSERT_TRUE(store_page(*store, job.page("A"), IMG_MODE_VIRTUAL_RESCAN, 1) && store->remove(2));
    append({"d"});
    store.reset();
    ASSERT_EQ(file_list_copy(backup, list), 0);
    store = img_store::open(job.capture, nullptr, true);
    EXPECT_EQ(words_of(*store), "A c d");

    // In a list of today a page whose files are gone keeps its place, for the operator to see.
    for (int typ : {IMG_DATA_IMAGE, IMG_DATA_PREVIEW, IMG_DATA_INFO})
        fs::remove(store->file(2, typ));
    store.reset();
    store = img_store::open(job.capture, nullptr, true);
    EXPECT_EQ(words_of(*store), "A ? d");
}

TEST_F(Store, TellsWhichFilesAreMissing) {
    append({"a", "b"});
    fs::remove(store->file(1, IMG_DATA_PREVIEW));
    fs::remove(store->file(2, IMG_DATA_IMAGE));
    // The preview of page 1 is missing as well but is not among the flags asked for, so only the
    // image of page 2 is reported.
    EXPECT_THAT(
        file_list_check_files_presence(*store->list(), job.capture, IMG_FLAG_IMAGE | IMG_FLAG_SPECIAL),
        ElementsAre("Check Image: Missing >" + store->file(2, IMG_DATA_IMAGE) + "<"));
}

TEST_F(Store, AnOldListHandsItsNamesToTheInfoFiles) {
    append({"a", "b"});
    ASSERT_TRUE(store->set_text(1, "user_name", "listed") && store->set_text(2, "user_name", "listed"));
    // Page 1 has an empty name in its info file and gets the one from the list. Page 2 has a name
    // of its own, which must not be overwritten.
    ASSERT_TRUE(page_info_set(store->file(1, IMG_DATA_INFO), "user_name", "")
                && page_info_set(store->file(2, IMG_DATA_INFO), "user_name", "own"));
    file_list_t &list = *store->list();
    img_list_head_t head = store->head();
    head.version = 1;
    file_list_begin(list);
    // A head with version 1 makes the check hand the names over. Afterwards the version is 2,
    // which keeps later calls from doing it again.
    ASSERT_TRUE(img_list_set_head(list, head) && file_list_commit(list) == 0);

    EXPECT_THAT(file_list_check_files_presence(list, job.capture, IMG_FLAG_IMAGE), ElementsAre());
    EXPECT_EQ(page_info_get(store->file(1, IMG_DATA_INFO), "user_name"), "listed");
    EXPECT_EQ(page_info_get(store->file(2, IMG_DATA_INFO), "user_name"), "own");
    EXPECT_EQ(img_list_get_head(list).value().version, 2);
}

TEST_F(Store, KeepsMasksByNameAndProgram) {
    // The names "a" and "a.1" must not get in each other's way, and a mask with quotes and line
    // breaks has to come back unchanged.
    EXPECT_EQ(tool_misc_save_mask(job.capture, "a.1", "one\n\"two\"", TOOL_MASK_KTL), 0);
    EXPECT_EQ(tool_misc_save_mask(job.capture, "a", "other", TOOL_MASK_KTL), 0);
    EXPECT_EQ(tool_misc_load_mask(job.capture, "a.1", TOOL_MASK_KTL), "one\n\"two\"");
    EXPECT_EQ(tool_misc_load_mask(job.capture, "a", TOOL_MASK_SCAN_TOOL), std::nullopt);
    EXPECT_EQ(tool_misc_save_mask(nullptr, "a", "text", TOOL_MASK_KTL), 1);
}

TEST_F(Store, HarnessEntriesWorkWithoutADisplay) {
    store.reset();
    std::string output;
    auto run = [&](int (*entry)(int, char **), std::vector<std::string> words) {
        // The pointers lead into the strings of `words`, a copy that lives until the entry
        // function has returned.
        std::vector<char *> argv;
        for (std::string &word : words)
            argv.push_back(word.data());
        testing::internal::CaptureStdout();
        const int result = entry(int(argv.size()), argv.data());
        output = testing::internal::GetCapturedStdout();
        return result;
    };
    // The options work one after the other: "a" is added twice, then "b" goes in front as id 3, "b
    // a a" becomes "a b a" by the move, and the third page is deleted. That leaves "a b" with id 3
    // at place 2.
    EXPECT_EQ(run(main_img_list, {"", job.capture, "--time", "2", job.file("a"), "--insert", "1",
                                  job.file("b"), "--move", "1", "2", "--delete", "3", "--head", "--list"}),
              0);
    EXPECT_THAT(output, HasSubstr("    2 0000/0003 flag 0x0009"));
    EXPECT_EQ(run(main_img_list, {"", job.capture, "--replace", "9", job.file("c")}), 1);
    img_msg_create(job.capture, "0000/0001", "Limits", 1, "script", "too dark");
    EXPECT_EQ(run(main_img_msg, {"", job.capture + "/info/0000/0001.ktl-msg"}), 0);
    EXPECT_EQ(output, "IMG_MSG Print Start:\nscript: too dark\nIMG_MSG Print Ende:\n");
    EXPECT_EQ(run(main_list_recovery, {"", job.capture}), 0);
    EXPECT_EQ(run(main_list_recovery, {"", job.folder / "none"}), 1);
    EXPECT_EQ(output, "main_list_recovery: ERROR >" + job.folder / "none" + "<\n");
    EXPECT_EQ(reopened(), "a b");
}

TEST_F(Store, AKillLeavesASplitWholeOrUndone) {
    append({"a", "b"});
    store.reset();
    // Each round starts from "a b", so a split that the kill left in place has to be undone before
    // the next one.
    for (int round = 0; round < 40; round++) {
        ASSERT_TRUE(kill_while_writing([&](const auto &ready) {
            const std::unique_ptr<img_store> own = img_store::open(job.capture);
            for (int step = 0; own; step++) {
                const img_page_data_t halves[] = {job.page("l"), job.page("r")};
                // The undo begins on the left half in even steps and on the right one in odd
                // steps, so that a kill can hit both ways.
                if (!own->add(IMG_MODE_VIRTUAL_RESCAN, 1, halves, img_store::origin::copy)
                    || !own->undo_rescan(1 + step % 2, false))
                    return;
                if (step == 0)
                    ready();
            }
        })) << round;
        store = img_store::open(job.capture);
        ASSERT_TRUE(store && !store->was_rebuilt()) << round;
        // Three pages mean that the kill came while the split was in place. It must then be whole,
        // and undoing it has to work from either half.
        if (store->count() == 3) {
            EXPECT_EQ(words_of(*store), "l r b");
            ASSERT_TRUE(store->undo_rescan(1 + round % 2, false));
        }
        ASSERT_EQ(words_of(*store), "a b") << round;
        EXPECT_EQ(store->entry(1).image_version, 0);
        store.reset();
    }
}

// The pages of a job, each with its versions, and the random step that a number stands for.
struct job_model {
    // The versions of a page are in order of age, so back() is the image that shows and front()
    // the one that was scanned first.
    std::vector<std::vector<std::string>> pages;

    // With a store the step is also done there.
    bool step(unsigned number, img_store *store = nullptr, const capture_folder *job = nullptr) {
        // The step depends only on the number and the pages so far. Whoever replays the same
        // numbers on the same pages gets the same steps, which lets one process follow what
        // another has done.
        std::minstd_rand random(number * 7919 + 1);
        random.discard(3);
        const std::string word = "w" + std::to_string(number);
        // Fewer than two pages force an append and more than eight a removal, so the job stays
        // small but is never emptied. Of the seven random kinds, 4 to 6 deal with versions.
        const int kind = pages.size() < 2 ? 0 : pages.size() > 8 ? 3 : int(random() % 7);
        const int place = pages.empty() ? 0 : int(random() % pages.size()) + 1;
        const auto at = pages.begin() + std::max(place - 1, 0);
        auto put = [&](int mode) { return !store || store_page(*store, job->page(word), mode, place) > 0; };
        switch (kind) {
        case 0:
            return pages.push_back({word}), put(IMG_MODE_APPEND);
        case 1:
            return pages.insert(at, {word}), put(IMG_MODE_INSERT);
        case 2:
            return *at = {word}, put(IMG_MODE_REPLACE);
        case 3:
            return pages.erase(at), !store || store->remove(place);
        case 4:
            // An odd number goes back to the first version, an even one by a single version. A
            // page with only one version has nothing to undo and is rescanned instead.
            if (at->size() > 1)
                return at->resize(number % 2 ? 1 : at->size() - 1),
                       !store || store->undo_rescan(place, number % 2);
            [[fallthrough]];
        default:
            return at->push_back(word), put(IMG_MODE_VIRTUAL_RESCAN);
        }
    }

    bool is_in(const img_store &store) const {
        // All three files must hold the same word, so a mixture of two versions is found, too.
        auto holds = [&](int place, const std::string &version, const std::string &word) {
            return file_exists(store.file(place, IMG_DATA_IMAGE) + version)
                   && read_file(store.file(place, IMG_DATA_IMAGE) + version) == word
                   && read_file(store.file(place, IMG_DATA_PREVIEW) + version) == word
                   && page_info_get(store.file(place, IMG_DATA_INFO) + version, "settings") == word;
        };
        bool same = store.count() == std::ssize(pages);
        for (int place = 1; same && place <= store.count(); place++) {
            const auto &versions = pages[std::size_t(place - 1)];
            // Besides the current files only the oldest version is compared, which is saved as
            // "-00". Those in between are covered by the version count alone.
            same = store.entry(place).image_version == std::ssize(versions) - 1
                   && holds(place, "", versions.back())
                   && (versions.size() == 1 || holds(place, "-00", versions.front()));
        }
        return same;
    }
};

TEST_F(Store, SurvivesBeingKilledAtAnyMoment) {
    store.reset();
    // The counter lies in memory shared with the killed process and starts at 0. What that process
    // counted is still there after its death, while its own `model` is lost.
    auto *done = static_cast<volatile unsigned *>(
        ::mmap(nullptr, sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const char *asked = std::getenv("KTL_KILL_ROUNDS");
    job_model model;
    for (int round = 0, rounds = asked ? std::atoi(asked) : 120; round < rounds; round++) {
        const unsigned first = *done;
        ASSERT_TRUE(kill_while_writing([&](const auto &ready) {
            std::unique_ptr<img_store> own = img_store::open(job.capture);
            // The kill is not to meet the first moments of a step only.
            for (bool started = false; own && model.step(*done, own.get(), &job); started = true) {
                *done = *done + 1;
                // The signal comes only after a complete step, so each round moves on by at least
                // one.
                if (!started)
                    ready();
            }
        })) << round;
        // Replays in this process what the other one counted. If it started at 17 and the counter
        // is at 23, these are the steps 17 to 22.
        for (unsigned number = first; number < *done; number++)
            model.step(number);

        store = img_store::open(job.capture);
        ASSERT_TRUE(store && !store->was_rebuilt()) << round;
        // A kill between the end of a step and the counting leaves the store one step ahead. Step
        // 23 in the example is then replayed and counted here, or the next process would do it a
        // second time. Any other difference is an error.
        if (!model.is_in(*store)) { // then the step that was under way is done
            model.step(*done);
            *done = *done + 1;
            ASSERT_TRUE(model.is_in(*store)) << "round " << round << ": " << words_of(*store);
        }
        store.reset();
    }
}

} // namespace
