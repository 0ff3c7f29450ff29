/*
 * Checks the names that the numbering script of a job gives to its pages, and the page index,
 * whose values pass from one page to the next. `named_job` ties a script, a store and a
 * `page_names` together: a change in the store or a typed value is reported with its place, and
 * `catch_up` then brings the names up to date. Most tests type values, change the list and compare
 * all names as one string. Some go below that, to the step and the walk of the list, and look at
 * the files on disk.
 */
#include "base/core/flags.h"
#include "img-list/page_index.h"
#include "img-list/page_names.h"
#include "img-name/index/index_list.h"
#include "img-name/name.h"
#include "test-pages/capture_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace ktl::test;
using namespace std::chrono_literals;

namespace {

// The order of the members matters: the store needs the folder, and `names` refers to the store
// and so has to be destroyed before it. The callback holds `this`, so a `named_job` must stay
// where it was made.
struct named_job {
    named_job(const std::string &script, int pages) : job(script, "/dev/shm") {
        store->on_change = [this](int place) { names.changed(place); };
        for (int i = 0; i < pages; i++)
            EXPECT_TRUE(store_page(*store, job.page("p")));
    }

    // The hour only stands for "no time limit"; all names are computed before the first one is
    // read.
    std::string all() {
        EXPECT_TRUE(names.catch_up(store->count(), 1h));
        std::string text;
        for (int place = 1; place <= store->count(); place++)
            text += (place > 1 ? ", " : "") + names.display_name(place);
        return text;
    }

    // Writes the value into the page's own index file, past the store. No callback tells `names`
    // about it, hence the call of `changed` at the end.
    void type(int place, const char *key, const ktl_cfg_value_t &value) {
        const int typ = std::holds_alternative<std::string>(value) ? KTL_CFG_TYP_STRING : KTL_CFG_TYP_INT;
        EXPECT_TRUE(
            page_index_edit(job.capture, "t", store->entry(place).image.str(),
                            [&](ktl_cfg_t &values) { ktl_cfg_id_set(&values.item, key, typ, value); }));
        names.changed(place);
    }

    capture_folder job;
    std::unique_ptr<img_store> store = img_store::open(job.capture);
    page_names names{*store};
};

TEST(PageNames, FollowTheJob) {
    named_job book(plain_script, 2);
    EXPECT_EQ(book.all(), "page 1 of 2, page 2 of 2");
    ASSERT_TRUE(book.store->set_text(1, "user_name", " Title"));
    ASSERT_TRUE(store_page(*book.store, book.job.page("x")));
    EXPECT_EQ(book.all(), "page 1 of 3 Title, page 2 of 3, page 3 of 3");
    EXPECT_FALSE(file_exists(book.job.capture + "/cmd")); // no page index, no files for it
}

// Neither script gives a name: the first cannot be parsed, the second lacks the function that
// makes names. The id of the page has to show instead.
TEST(PageNames, AreIdsWhenTheScriptDoesNotServe) {
    for (const char *script : {"function {{", "init { int other; }"})
        EXPECT_EQ(named_job(script, 1).all(), "0000/0001");
}

// With two pages the condition holds for image_pos 1 only, so just the second page gets the flag.
// The message appears as a side effect of computing the names.
TEST(PageNames, AMessageOfTheScriptIsNotedInTheList) {
    named_job book(R"(function __func_generate_display_names__ {
        if(image_pos == cnt_scan_front - 1) { __func_image_msg__("Limits", 1, "script", "last"); }
    })",
                   2);
    book.all();
    EXPECT_FALSE(book.store->entry(1).flag & IMG_FLAG_MESSAGE);
    EXPECT_TRUE(book.store->entry(2).flag & IMG_FLAG_MESSAGE);
}

TEST(PageIndex, TypedValuesHoldUpToTheNextTypedOne) {
    named_job book(chapter_script, 6);
    EXPECT_EQ(book.all(), "A/1, A/2, A/3, A/4, A/5, A/6");
    book.type(5, "t.persistent.chapter", "C");
    book.type(2, "t.persistent.chapter", "B");
    // The skip is local and counts once: page 3 becomes 1 + 1 + 10 = 12, and page 4 simply goes on
    // with 13. The chapter is persistent and holds until page 5, where "C" was typed.
    book.type(3, "t.local.skip", 10);
    EXPECT_EQ(book.all(), "A/1, B/1, B/12, B/13, C/1, C/2");

    ASSERT_TRUE(store_page(*book.store, book.job.page("x"), IMG_MODE_REPLACE, 5));
    // The page that replaced the fifth still begins chapter "C". The inserted page takes on "B" as
    // number 2, so the page with the skip moves on to 2 + 1 + 10 = 13.
    ASSERT_TRUE(store_page(*book.store, book.job.page("x"), IMG_MODE_INSERT, 3));
    EXPECT_EQ(book.all(), "A/1, B/1, B/2, B/13, B/14, C/1, C/2");
    ASSERT_TRUE(book.store->remove(2));
    // Without any time the work cannot be finished, which `catch_up` has to admit; the next call
    // goes on with it.
    EXPECT_FALSE(book.names.catch_up(6, 0ms));
    EXPECT_EQ(book.all(), "A/1, B/1, B/12, B/13, C/1, C/2"); // the chapter goes on
}

// "B" was typed on page 2 only. When that page goes, page 3 must hold the chapter, or it would
// fall back to "A".
TEST(PageIndex, AChapterKeepsItsNameWhenItsFirstPageGoes) {
    named_job book(chapter_script, 5);
    book.all();
    book.type(2, "t.persistent.chapter", "B");
    book.type(4, "t.persistent.chapter", "C");
    EXPECT_EQ(book.all(), "A/1, B/1, B/2, C/1, C/2");
    // In the last step the page comes back at place 1, in front of "A". Both the old first page
    // and the rest of chapter "B" then have to keep their own chapter.
    const struct {
        int removed, put_back;
        const char *without, *with;
    } steps[] = {{2, 2, "A/1, B/1, C/1, C/2", "A/1, B/1, B/2, C/1, C/2"},
                 {3, 3, "A/1, B/1, C/1, C/2", "A/1, B/1, B/2, C/1, C/2"},
                 {2, 1, "A/1, B/1, C/1, C/2", "B/1, A/1, B/1, C/1, C/2"}}; // to another place
    for (const auto &step : steps) {
        ASSERT_TRUE(book.store->remove(step.removed));
        EXPECT_EQ(book.all(), step.without) << step.removed;
        ASSERT_TRUE(book.store->insert_deleted(step.put_back));
        EXPECT_EQ(book.all(), step.with) << step.removed;
    }
    // "D" ends after one page, because the page behind it holds its "A" itself by now.
    book.type(1, "t.persistent.chapter", "D");
    EXPECT_EQ(book.all(), "D/1, A/1, B/1, C/1, C/2");
}

// The names are not computed between removing and putting back. Page 3 must not keep the "B" that
// it may have got in the meantime, or the later "C" would stop at page 2.
TEST(PageIndex, APagePutBackRulesItsChapterAgain) {
    named_job book(chapter_script, 4);
    book.all();
    book.type(2, "t.persistent.chapter", "B");
    ASSERT_TRUE(book.store->remove(2) && book.store->insert_deleted(2));
    book.all();
    book.type(2, "t.persistent.chapter", "C");
    EXPECT_EQ(book.all(), "A/1, C/1, C/2, C/3");
}

// Shows "chapter/part/plate".
constexpr const char *fields_script = R"(
init {
  string shown;
  persistent string chapter;
  persistent string part;
  local string plate;
  previous string chapter_previous;
}
function __func_generate_display_names__ {
  sprintf(shown, "%s/%s/%s", chapter, part, plate);
  __append_display_list__(shown);
}
)";

TEST(PageIndex, AFieldHoldsWhateverIsTypedIntoTheOthersAndIsEmptyOnceItIsCleared) {
    named_job book(fields_script, 5);
    EXPECT_EQ(book.all(), "A//, A//, A//, A//, A//");
    // The values are typed from back to front. "I" on page 1 still has to reach pages 3 to 5,
    // since nobody typed a part there, while the plate is local and stays on page 3.
    book.type(3, "t.persistent.chapter", "B");
    book.type(3, "t.local.plate", "12a");
    book.type(1, "t.persistent.part", "I");
    EXPECT_EQ(book.all(), "A/I/, A/I/, B/I/12a, B/I/, B/I/");
    // A typed empty text is a value like any other. It ends chapter "B" and passes on to page 5.
    book.type(4, "t.persistent.chapter", "");
    book.type(3, "t.local.plate", "");
    EXPECT_EQ(book.all(), "A/I/, A/I/, B/I/, /I/, /I/");
    for (int place : {5, 1, 4}) // whichever page was looked at before
        EXPECT_EQ(book.names.display_name(place), place == 1 ? "A/I/" : "/I/");
}

// Page 3 shows that a cleared field does not fall back to its default. The empty part then passes
// on to page 4, while the local plate starts there with "x" again.
TEST(PageIndex, TheDefaultOfATextCountsWhereNothingWasTyped) {
    std::string script = fields_script;
    script.replace(script.find("string part"), 11, "string part = \"I\"");
    script.replace(script.find("string plate"), 12, "string plate = \"x\"");
    named_job book(script, 4);
    book.type(2, "t.persistent.part", "II");
    book.type(3, "t.persistent.part", "");
    book.type(3, "t.local.plate", "");
    EXPECT_EQ(book.all(), "A/I/x, A/II/x, A//, A//x");
}

TEST(PageIndex, ReadsTheFilesOfOlderProgramsAsTheyDid) {
    named_job book(fields_script, 4);
    book.all();
    // With the chapter they noted the untouched part as typed, and no page had a field that came later.
    write_file(
        book.store->file(3, IMG_DATA_PAGE_INDEX),
        "group t { group persistent { string chapter \"B\" string part \"\" } group local { int skip 0 } "
        "group typed { int chapter 1 int part 1 } }\n");
    book.type(2, "t.local.plate", "7");
    book.names.changed(1);
    EXPECT_EQ(book.names.display_name(2), "A//7"); // also before they are computed
    EXPECT_EQ(book.names.display_name(3), "B//");
    EXPECT_EQ(book.all(), "A//, A//7, B//, B//");
    // "I" stops before page 3, whose file says that its empty part was typed, so pages 3 and 4
    // stay without one.
    book.type(1, "t.persistent.part", "I");
    EXPECT_EQ(book.all(), "A/I/, A/I/7, B//, B//");
}

TEST(PageIndex, AFieldOfAnotherTypeKeepsWhatItCanHold) {
    named_job book(fields_script, 4);
    for (auto [place, plate] : {std::pair(1, "7"), {2, "12a"}, {4, "9"}})
        book.type(place, "t.local.plate", plate);
    EXPECT_EQ(book.all(), "A//7, A//12a, A//, A//9");
    const std::string capture = book.job.capture;
    // Only "12a" cannot become a number. The empty plate of page 3 is not reported, and as text
    // nothing is lost.
    EXPECT_EQ(page_index_lost(capture, "t", "plate", INDEX_DATA_INT), std::vector<std::string>{"2: 12a"});
    EXPECT_TRUE(page_index_lost(capture, "t", "plate", INDEX_DATA_STRING).empty());

    // Puts the script into the template and computes the names with a fresh `page_names`, so that
    // it works on the files as the script before has left them.
    auto use = [&](const std::string &script) {
        write_file(capture + "/job/t/num-script", script);
        page_names names(*book.store);
        names.catch_up(4, 1h);
        std::string all;
        for (int place = 1; place <= 4; place++)
            all += names.display_name(place) + ' ';
        return all;
    };
    auto with = [](std::string_view old, std::string_view now) {
        std::string script = fields_script;
        return script.replace(script.find(old), old.size(), now);
    };
    std::string numbers = with("local string plate;", "local int plate = 0;");
    numbers.replace(numbers.find("%s/%s/%s"), 8, "%s/%s/%d");
    EXPECT_EQ(use(with("local string plate", "persistent string plate")), "A//7 A//12a A// A//9 ");
    EXPECT_EQ(use(fields_script), "A//7 A//12a A// A//9 ");
    // As a number "12a" and the empty plate become 0. From here on the files hold these numbers.
    EXPECT_EQ(use(numbers), "A//7 A//0 A//0 A//9 ");

    // Also what a script asks of the page before.
    std::string previous = numbers.replace(numbers.find("chapter_previous"), 16, "plate_previous");
    previous.replace(previous.find("previous string"), 15, "previous int");
    previous.replace(previous.find("part, plate)"), 12, "part, plate_previous)");
    // Each page shows the plate of the one before it: page 2 the 7, page 3 the 0 that was "12a".
    // The first page has none before it.
    EXPECT_EQ(use(previous), "A//0 A//7 A//0 A//0 ");
    previous = with("chapter_previous", "plate_previous");
    previous.replace(previous.find("part, plate)"), 12, "part, plate_previous)");
    // Read as text again the zeros stay "0", as the old "12a" is gone. Page 1 is empty, since it
    // has no page before it.
    EXPECT_EQ(use(previous), "A// A//7 A//0 A//0 ");
}

TEST(PageIndex, AFieldThatBecamePersistentHoldsOnNewPages) {
    std::string script = fields_script;
    script.replace(script.find("local string plate"), 18, "local int leaf = 0;\npersistent string plate");
    named_job book(script, 1);
    // The job still has the start value that the field had for each page.
    write_file(book.job.capture + "/job/t/page-index",
               "group t { group persistent { string plate \"\" } group local { string plate \"\" } }\n");
    book.type(1, "t.persistent.plate", "13");
    // The pages are added and computed one at a time, so each takes the plate from a neighbour
    // that is finished.
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(store_page(*book.store, book.job.page("p")));
        book.all();
    }
    EXPECT_EQ(book.all(), "//13, //13, //13");
}

TEST(PageIndex, AWalkOfTheListGivesTheSameAndWritesOnlyChanges) {
    named_job book(chapter_script, 3);
    // Page 3 is left out on purpose, so the walk has one page to compute and two that must come
    // out unchanged.
    book.names.catch_up(2, 1h);
    struct stat before {
    }, after{};
    ASSERT_EQ(::stat(book.store->file(2, IMG_DATA_PAGE_INDEX).c_str(), &before), 0);

    std::shared_ptr<name_t> script;
    ASSERT_EQ(name_init_script(book.job.capture + "/job/t/num-script", "", book.job.capture, "t", script), 0);
    std::unique_ptr<file_list_t> list = img_list_open(book.job.capture + "/file-list");
    file_list_set_nth_func(*list, [&](file_list_t &walked, file_list_pos_t previous, file_list_pos_t slot) {
        EXPECT_TRUE(img_mng_file_list_nth_func(walked, previous, slot, *script));
    });
    file_list_calc_nth(*list);
    // The whole job is one chapter, so the number equals the place. Reading page 3 before page 1
    // shows that each result comes from the page's own file.
    for (int place : {3, 1}) {
        page_indexe_read_result(*script, "t", book.store->entry(place).image.str());
        EXPECT_EQ(name_sym_get_int(*script, "number"), place);
    }
    ASSERT_EQ(::stat(book.store->file(2, IMG_DATA_PAGE_INDEX).c_str(), &after), 0);
    // A file that was written anew by way of a temporary one would have another inode.
    EXPECT_EQ(after.st_ino, before.st_ino);
}

TEST(PageIndex, AStoppedStepLeavesThePagesValues) {
    named_job book(chapter_script, 2);
    ASSERT_TRUE(book.names.catch_up(2, 1h));
    const std::string file = book.store->file(2, IMG_DATA_PAGE_INDEX), values = read_file(file);

    std::shared_ptr<name_t> script;
    ASSERT_EQ(name_init_script(book.job.capture + "/job/t/num-script", "", book.job.capture, "t", script), 0);
    // The flag is set before the step begins. The step must report failure and leave the finished
    // values of page 2 alone.
    ktl::stop_flag stop;
    stop.set();
    script->stop = &stop;
    EXPECT_FALSE(
        page_index_step(*script, book.store->entry(1).image.str(), book.store->entry(2).image.str(), 2));
    EXPECT_EQ(read_file(file), values);
}

} // namespace
