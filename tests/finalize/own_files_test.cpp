// Whose file stands under a name that a run is to write, and what becomes of it.
#include "cfg/ktl_cfg.h"
#include "finalize/answers.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-support/killed_writer.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

// finalize_exec_job_file() leaves here how a run has ended. The tests share it and none resets it,
// and finalize() does not touch it when it returns before that call, so it says something only
// after a run that got that far.
int outcome = 0;

// As the worker does.
int finalize(const scanned_job &book, const finalize_stop_test_t &stop_test = {}) {
    // An outcome in the marker means that the run is done: the result is 0, and nothing is built
    // or written again. outlasts() relies on it where a kill came after the end.
    if (finalize_finished_outcome(book.id))
        return 0;
    // The build is called here also for a job that a test has already built, so it has to bear a
    // second call. A nonzero result ends the attempt before a statement is carried out.
    const int built = finalize_create_job_file(book.id);
    return built ? built : finalize_exec_job_file(book.id, outcome, stop_test);
}

// As a request does that asks about the folders.
finalize_ticket_t answered(const scanned_job &book, finalize_ticket_t answer) {
    const std::string &images = book.definition.image_path, &texts = book.definition.text_files.path;
    // The initializers run in their order, so the files are listed before the moments are read.
    // With texts off their path is left blank, but the moment is still taken.
    answer.shown = {.images = images,
                    .texts = book.definition.text_files.on ? texts : "",
                    .files = finalize_contents(images).files,
                    .images_moment = finalize_moment(images),
                    .texts_moment = finalize_moment(texts),
                    .trace_moment = finalize_moment(book.definition.trace_log.path)};
    // What comes next is later, also on a disk with a slow clock.
    while (answer.shown.images_moment > 1 && finalize_moment(images) == answer.shown.images_moment)
        ;
    // The wait is over once the folder gives another moment than the noted one, so a file written
    // after this return can be told from one that was shown. A moment of 0 or 1 is not waited for.
    return answer;
}

// Ends it with this request before a statement of the page at that place.
finalize_stop_test_t before_page(int place, int request = FINALIZE_PAUSED, int statement = 1) {
    // The lambda has its own copy of the count, and the && lowers it just for calls that name the
    // page. With place 1 and statement 3 the calls for page 1 give 0, 0, the request, and then 0
    // again.
    return [=](int, int page) mutable { return page == place && --statement == 0 ? request : 0; };
}

// After a kill. Of what was not yet on disk a part is.
void cut_power(const scanned_job &book) {
    const auto ticket = ktl_cfg_open(finalize_marker_path(book.id, finalize_marker::job), 0);
    // Without a machine in the marker, or with an outcome in it, the folder stays as it is: its
    // files are then not those of a run that was cut off in its work.
    if (ktl_cfg_id_get_str(&ticket->item, FINALIZE_KEY_MACHINE, "").empty()
        || ktl_cfg_id_get_int(&ticket->item, FINALIZE_KEY_OUTCOME, 0))
        return;
    // Another boot id than the present one stands for a restart, after which the next run cannot
    // count on what the marker says was written.
    ktl_cfg_id_set_str(&ticket->item, FINALIZE_KEY_MACHINE, "earlier-boot-id");
    ASSERT_EQ(ktl_cfg_write(ticket.get()), 0);
    // Whoever wrote a file, it is halved, and the division rounds down: the 3 bytes of "old"
    // become 1.
    for (const auto &file : fs::directory_iterator(book.definition.image_path))
        fs::resize_file(file, fs::file_size(file) / 2);
}

// The books share one folder and differ in their names, so the name alone decides whether two
// files meet: book "a" writes a-1.jpg and a-2.jpg, and a colleague's b-2.jpg is in nobody's way
// there.
struct OwnFiles : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};

    // Its pages go to "common" as NAME-1.jpg and so on, by its page script if there is one.
    scanned_job book(const std::string &name, const std::string &script = "", bool goes_on = false) {
        // Two pages are the least with which a run can be stopped between one page and the next.
        scanned_job made(root / name, 2, name);
        made.definition.image_path = root / "common";
        made.definition.formats[0].name = name + "-%d(page_number)";
        // The script lies in the book's own folder, so it goes when that is removed and does not
        // turn up in a listing of "common".
        if (!script.empty())
            write_file(root / name + "/script", script);
        made.definition.finalize_batch = script.empty() ? "" : root / name + "/script";
        // With goes_on the page is written as usual and the script adds to it. Without it a script
        // has to make the file itself, as cp "$1" "$2" does.
        made.use_formats({script.empty() || goes_on ? "image" : "preview"});
        return made;
    }
};

// Each case runs twice, with the colleague's file coming once before the build and once after it.
// Both must end alike, so a check made at the build alone would not do.
TEST_F(OwnFiles, AnAnswerHoldsForTheNamesThatTheRunWillWrite) {
    const std::string common = root / "common", file = common + "/a-2.jpg";
    // For the first and the second answer just the run's own names matter. The third clears the
    // folder, so there a new b-2.jpg is enough for a refusal, as it would be deleted.
    const finalize_ticket_t overwrite{}, merge{.merge = FINALIZE_MERGE_ALL}, empty{.del_dst_dir = 1};
    const struct {
        const char *what;
        finalize_ticket_t answer;
        const char *at_question,
            *later; // what stands under a name, and which name another file has that comes
        bool has_script;
        int result;
    } cases[] = {
        {"as it was at the question", overwrite, "old", "", false, 0},
        {"another name", overwrite, "", "b-2.jpg", false, 0},
        {"has come since", overwrite, "", "a-2.jpg", false, FINALIZE_ERR_DELIVERED_SINCE},
        {"has changed since", overwrite, "old", "a-2.jpg", false, FINALIZE_ERR_DELIVERED_SINCE},
        {"the script's, as it was", overwrite, "old", "", true, 0},
        {"the script's has come since", overwrite, "", "a-2.jpg", true, FINALIZE_ERR_DELIVERED_SINCE},
        {"any name in a folder to be emptied", empty, "old", "b-2.jpg", false, FINALIZE_ERR_DELIVERED_SINCE},
        {"the folder as it was", empty, "old", "", false, 0},
        {"merged", merge, "", "b-2.jpg", false, 0},
        {"merged with a name that is taken", merge, "", "a-2.jpg", false, FINALIZE_ERR_DOUBLE_NAME},
        {"the same by its script", merge, "", "a-2.jpg", true, FINALIZE_ERR_DOUBLE_NAME},
    };
    for (const auto &[what, answer, at_question, later, has_script, result] : cases)
        for (bool is_built : {false, true}) {
            SCOPED_TRACE(what + std::string(is_built ? ", after the build" : ", before the build"));
            fs::remove_all(root / "a");
            fs::remove_all(common);
            // The folder and the old page have to be there before answered() is called, since that
            // records what it finds.
            fs::create_directories(common);
            if (*at_question)
                write_file(file, at_question);
            const scanned_job ours = book("a", has_script ? "cp \"$1\" \"$2\"" : "");
            ours.enqueue(answered(ours, answer));
            if (is_built) {
                ASSERT_EQ(finalize_create_job_file(ours.id), 0);
            }
            // This comes after the wait in answered(), so the file is later than the moment shown
            // even if its name was shown too.
            if (*later)
                write_file(common + '/' + later, "of a colleague");
            // Read when the colleague's file is already there, so an equal tree afterwards proves
            // that a refused run has neither removed nor added a file.
            const file_tree before = read_tree(common);
            EXPECT_EQ(finalize(ours), result);
            EXPECT_TRUE(result != FINALIZE_ERR_DELIVERED_SINCE || read_tree(common) == before);
            EXPECT_TRUE(result || read_file(file) == read_file(ours.image_of(2)));
            // This holds for refusals and successes alike: b-2.jpg outlives a run that ends with
            // 0, and a-2.jpg one that is turned down.
            EXPECT_TRUE(!*later || read_file(common + '/' + later) == "of a colleague");
            // finalize() does not take the marker away, and the next round queues a book of the
            // same name.
            finalize_marker_remove(ours.id, {finalize_marker::job});
        }
}

// Four books are queued before the first has its turn.
TEST_F(OwnFiles, OneFolderTakesTheTextsOfAllBooks) {
    std::vector<scanned_job> books;
    fs::create_directories(root / "texts");
    write_file(root / "texts/earlier.txt", "");
    for (const char *name : {"a", "b", "c", "d"}) {
        // The next emplace_back() may move the elements, so the reference is not used beyond its
        // round.
        scanned_job &next = books.emplace_back(root / name, 2, name);
        next.definition.text_files = {.on = true, .path = root / "texts"};
        // A run is started with the id alone, so a changed definition has to be saved before.
        next.save();
        // When "d" is answered the folder holds just earlier.txt. At its turn six texts of a, b
        // and c have come since, under names that it does not write, and it must not be refused
        // for them.
        next.enqueue(answered(next, {}));
    }
    for (const scanned_job &next : books) {
        EXPECT_EQ(finalize(next), 0);
        finalize_marker_move(next.id, finalize_marker::job, finalize_marker::ready);
    }
    // earlier.txt and two texts for each of four books: 1 + 4 * 2 = 9.
    EXPECT_EQ(names_in(root / "texts").size(), 9u);
}

TEST_F(OwnFiles, ACorrectionIsPausedForAnUrgentBookInTheSameFolder) {
    fs::create_directories(root / "common");
    for (int page : {0, 1}) { // 0: before it has begun
        const scanned_job correction = book("a"), urgent = book("b");
        write_file(root / "common/a-2.jpg", "with a thumb on it");
        correction.enqueue(answered(correction, {}));
        ASSERT_EQ(finalize(correction, before_page(page)), FINALIZE_PAUSED);
        // While the urgent book runs, the correction's marker is kept as paused. It is moved back
        // to job afterwards, so that the same run goes on with its first answer.
        finalize_marker_move(correction.id, finalize_marker::job, finalize_marker::paused);
        // Asked after the pause, so this answer covers what the correction has left. The pages of
        // "b" then make the folder newer than the correction's own answer, which must still hold.
        urgent.enqueue(answered(urgent, {.merge = FINALIZE_MERGE_ALL}));
        ASSERT_EQ(finalize(urgent), 0);
        finalize_marker_move(urgent.id, finalize_marker::job, finalize_marker::ready);
        finalize_marker_move(correction.id, finalize_marker::paused, finalize_marker::job);
        EXPECT_EQ(finalize(correction), 0) << page;
        finalize_marker_remove(correction.id, {finalize_marker::job});
        EXPECT_TRUE(read_file(root / "common/a-2.jpg") == read_file(correction.image_of(2)));
        for (const char *name : {"a", "b", "common"})
            fs::remove_all(root / name);
        fs::create_directories(root / "common");
    }
}

// A colleague's page is not; what the stops themselves have left there goes as agreed.
TEST_F(OwnFiles, ARunThatGoesOnReplacesWhatTheOperatorWasShown) {
    // The script appends, so a second run of it on the same file would show: two lines "seen"
    // where one is expected.
    const std::string file = root / "common/a-2.jpg", script = "echo seen >>\"$2\"";
    using stop = std::function<void(const scanned_job &)>;
    // before_page() is called inside the act, so each use counts statements from the start, also
    // where the same stop stands twice in a list.
    const auto before = [](int page, int request = FINALIZE_PAUSED, int statement = 1) -> stop {
        return [=](const scanned_job &book) {
            EXPECT_EQ(finalize(book, before_page(page, request, statement)), request);
        };
    };
    const stop power_cut = [](const scanned_job &book) {
        const finalize_stop_test_t at_end = before_page(1, 1, 3);
        // The limit of 9999 is not meant to be reached: the kill comes from the stop test, at the
        // third statement for page 1. It hits the process in which the run is carried out, not the
        // test.
        EXPECT_TRUE(killed_before_change(9999, [&] {
            finalize(book, [&](int, int page) { return at_end(0, page) && ::raise(SIGKILL); });
        }));
        cut_power(book);
    };
    const struct {
        const char *what, *at_question, *script;
        std::vector<stop> stops;
    } cases[] = {
        {"paused", "old", "", {before(1)}},
        {"paused, where no file was", "", "", {before(1)}},
        {"closed", "old", "", {before(1, FINALIZE_DESTROYED)}},
        {"paused twice between a page and its script",
         "old",
         script.c_str(),
         {before(1, FINALIZE_PAUSED, 3), before(1, FINALIZE_PAUSED, 3)}},
        {"paused after a power cut", "old", "", {power_cut, before(1)}},
    };
    for (const auto &[what, at_question, script, stops] : cases)
        for (const std::string meanwhile : {"nothing", "a backup", "a colleague"}) {
            SCOPED_TRACE(what + (", and then comes " + meanwhile));
            // A backup changes the permissions and with them the status time of the file, but
            // neither its content nor its modification time. That must not count as a change.
            const bool is_changed = meanwhile == "a colleague";
            fs::create_directories(root / "common");
            if (*at_question)
                write_file(file, at_question);
            const scanned_job ours = book("a", script, true);
            ours.enqueue(answered(ours, {}));
            for (const stop &next : stops)
                next(ours);
            if (is_changed)
                write_file(file, "of a colleague");
            // Where no old file was, the page may still be absent after the stop, and
            // fs::permissions() throws for a missing path.
            if (meanwhile == "a backup" && fs::exists(file))
                fs::permissions(file, fs::perms::owner_all);
            EXPECT_EQ(finalize(ours), is_changed ? FINALIZE_ERR_DELIVERED_SINCE : 0);
            // After a refusal the colleague's text is whole. Otherwise the new page is there, with
            // the script's line exactly once however often the run was stopped.
            EXPECT_EQ(read_file(file), is_changed ? "of a colleague"
                                                  : read_file(ours.image_of(2)) + (*script ? "seen\n" : ""));
            finalize_marker_remove(ours.id, {finalize_marker::job});
            fs::remove_all(root / "a");
            fs::remove_all(root / "common");
        }
}

TEST_F(OwnFiles, WhatAColleagueChangesWhileAnotherPageIsWrittenStaysAfterAPause) {
    const std::string file = root / "common/a-2.jpg";
    fs::create_directories(root / "common");
    write_file(file, "old");
    const scanned_job ours = book("a");
    ours.enqueue(answered(ours, {}));
    // Kept outside the lambda below, so that one count spans all its calls.
    const finalize_stop_test_t pause = before_page(1);
    // The colleague writes when the pause is already decided but not yet carried out. Were the
    // pause to note the files as it finds them, this one would later pass for the one that was
    // shown.
    EXPECT_EQ(finalize(ours,
                       [&](int, int page) {
                           const int request = pause(0, page);
                           if (request)
                               write_file(file, "of a colleague");
                           return request;
                       }),
              FINALIZE_PAUSED);
    EXPECT_EQ(finalize(ours), FINALIZE_ERR_DELIVERED_SINCE);
    EXPECT_EQ(read_file(file), "of a colleague");
}

// Else the job would stay for a page that nobody misses.
TEST_F(OwnFiles, WhatAScriptMakesUnderAnotherNameHasNotGoneAfterAPause) {
    for (const bool has_old : {false, true}) {
        fs::create_directories(root / "common");
        if (has_old)
            write_file(root / "common/a-1.jpg", "old");
        // Nothing comes to stand under "$2" itself, just under the longer name.
        const scanned_job ours = book("a", "cp \"$1\" \"$2.master\"");
        ours.enqueue(answered(ours, {.delete_job = FINALIZE_THEN_DELETE, .del_dst_dir = 1}));
        EXPECT_EQ(finalize(ours, before_page(1)), FINALIZE_PAUSED);
        EXPECT_EQ(finalize(ours), 0);
        // The second run has to judge a page that the first one handled, and must not take it for
        // lost because its own name is absent.
        EXPECT_EQ(outcome, FINALIZE_FINALIZED_DELETED) << has_old;
        finalize_marker_remove(ours.id, {finalize_marker::job});
        fs::remove_all(root / "a");
        fs::remove_all(root / "common");
    }
}

TEST_F(OwnFiles, NoJobWritesNamesOfOneThatIsBuilt) {
    const std::string common = root / "common";
    // Texts and trace logs have the same file names in both books, so in a shared folder they meet
    // as 1.txt or trace.idx. The images are named after their book, which is why sharing just
    // their folder gives 0.
    auto share_nothing = [&](scanned_job &job, const char *own) {
        job.definition.image_path = root / own;
        job.definition.text_files = {.on = true, .path = root / own, .file = "%d(page_number).txt"};
        job.definition.trace_log = {.on = true, .path = root / own, .file = "trace.idx"};
    };
    const struct {
        const char *what;
        std::function<void(scanned_job &)> share;
        bool is_built;
        int result;
    } cases[] = {
        {"nothing", [](scanned_job &) {}, true, 0},
        {"the folder", [&](scanned_job &job) { job.definition.image_path = common; }, true, 0},
        {"texts", [&](scanned_job &job) { job.definition.text_files.path = common; }, true, 37},
        {"trace logs", [&](scanned_job &job) { job.definition.trace_log.path = common; }, true, 37},
        {"the same, but not built", [&](scanned_job &job) { job.definition.trace_log.path = common; }, false,
         0},
    };
    // None of the three answers gives leave to write over another job's names, so the results do
    // not depend on them.
    for (const finalize_ticket_t &answer :
         {finalize_ticket_t{}, {.del_dst_dir = 1}, {.merge = FINALIZE_MERGE_ALL}})
        for (const auto &[what, share, is_built, result] : cases) {
            SCOPED_TRACE(what);
            scanned_job first = book("a"), second = book("b");
            share_nothing(first, "own a"), share_nothing(second, "own b");
            for (scanned_job *job : {&first, &second}) {
                share(*job);
                job->save();
                job->enqueue(answered(*job, answer));
            }
            if (is_built) {
                ASSERT_EQ(finalize_create_job_file(first.id), 0);
            }
            if (result) { // it was paused after its first files
                fs::create_directories(common);
                write_file(common + "/1.txt", "");
                write_file(common + "/trace.idx", "");
            }
            finalize_marker_move(first.id, finalize_marker::job, finalize_marker::paused);
            // The clash has to be found at the build; the second job is not carried out here.
            EXPECT_EQ(finalize_create_job_file(second.id), result);
            finalize_marker_remove(first.id, {finalize_marker::paused});
            finalize_marker_remove(second.id, {finalize_marker::job});
            for (const char *name : {"a", "b", "own a", "own b", "common"})
                fs::remove_all(root / name);
        }
}

// Half a file that the run itself has left is no double name, and nothing of it stays.
struct NewBook : OwnFiles {
    using act = std::function<void(const scanned_job &)>;

    // The result is not checked: if the kill came after the end of the run, finalize() returns 0
    // and not the request.
    static act close() {
        return [](const scanned_job &book) { finalize(book, before_page(1, FINALIZE_DESTROYED)); };
    }
    // In turn before the run begins its outputs anew, and just behind that.
    static act kill() {
        // The count lives in the lambda and is raised in the test's own process, so it outlasts
        // the kill and the limits alternate from one tested moment to the next: 32, 20, 32.
        return [turn = 0](const scanned_job &book) mutable {
            (void)killed_before_change(turn++ % 2 ? 20 : 32, [&] { finalize(book); });
        };
    }

    struct stops {
        const char *script = "";
        act before; // the kill
        bool is_power_cut = false;
        // An act that is not given is an empty std::function, which tests as false, and its step
        // is left out.
        act after;
        int step = 1; // of the moments
    };
    // One undisturbed run gives the tree to be reached. Then the same built job is run again and
    // again, killed before change 0, then one step later each time, and after each kill a last run
    // must bring about that same tree.
    void outlasts(const stops &stops) {
        const scanned_job ours = book("a", stops.script, true);
        const fs::path capture = ours.place.capture_path,
                       marker = finalize_marker_path(ours.id, finalize_marker::job);
        ours.enqueue(answered(ours, {.merge = FINALIZE_MERGE_ALL}));
        ASSERT_EQ(finalize_create_job_file(ours.id), 0);
        // Taken after the build, so that each round starts from the same built job.
        fs::copy(capture, root / "capture", fs::copy_options::recursive);
        fs::copy_file(marker, root / "marker");
        const auto start = [&] {
            fs::remove_all(root / "common");
            fs::create_directories(root / "common");
            fs::remove_all(capture);
            fs::copy(root / "capture", capture, fs::copy_options::recursive);
            // This also puts back a marker without an outcome. With the one of a finished round
            // finalize() would return 0 at once and "common" would stay empty.
            fs::copy_file(root / "marker", marker, fs::copy_options::overwrite_existing);
        };
        start();
        ASSERT_EQ(finalize(ours), 0);
        const file_tree whole = read_tree(root / "common");
        bool is_killed = true;
        // The condition is tested after a round, so the first run that reaches its end unkilled is
        // still compared, and then the loop stops. That covers the whole length of a run without
        // knowing its number of changes.
        for (int change = 0; is_killed; change += stops.step) {
            SCOPED_TRACE("before change " + std::to_string(change));
            start();
            if (stops.before)
                stops.before(ours);
            is_killed = killed_before_change(change, [&] { finalize(ours); });
            if (is_killed && stops.is_power_cut)
                cut_power(ours);
            if (is_killed && stops.after)
                stops.after(ours);
            ASSERT_TRUE(!is_killed || finalize(ours) == 0) << read_file(ours.in_capture("log/exec.log"));
            // Content counts as well as names, so half a file left over or a line added twice ends
            // the test at that moment.
            ASSERT_TRUE(read_tree(root / "common") == whole);
        }
    }
};

TEST_F(NewBook, OutlastsAPowerCutAtAnyMomentAndACloseAfterIt) {
    outlasts({.is_power_cut = true, .after = close(), .step = 3});
}

TEST_F(NewBook, OutlastsTwoPowerCutsAtAnyMoment) {
    outlasts({.is_power_cut = true, .after = kill(), .step = 3});
}

// Here each single change is tried, since a kill between the script's work and the note of it
// could make the script append a second time.
TEST_F(NewBook, OutlastsAKillAtAnyMomentAfterAPauseBetweenAPageAndItsScript) {
    outlasts({.script = "echo seen >>\"$2\"",
              .before = [](const scanned_job &book) { finalize(book, before_page(1, FINALIZE_PAUSED, 3)); }});
}

} // namespace
