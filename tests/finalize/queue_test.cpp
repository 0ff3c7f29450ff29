// The queue with its worker and its files, without a window.
#include "base/core/host.h"
#include "common/ktl_env.h"
#include "finalize/answers.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "finalize/queue.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-share/share.h"

#include <csignal>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <random>
#include <regex>
#include <semaphore>
#include <sys/file.h>
#include <sys/wait.h>

namespace {

using namespace ktl::test;
using namespace std::chrono_literals;
using testing::ElementsAre;
using enum finalize_marker;
namespace fs = std::filesystem;

// Stands in for the window: it is the queue's observer, and gathers what the queue reports. The
// queue is declared last and so goes first, while the jobs, the folders and the lists that it
// reports to still exist.
struct Queue : testing::Test, finalize_observer {
    environment env;
    temp_dir root{"/dev/shm"};
    // A deque, because tests keep references to jobs and their ids while more are added at the
    // end.
    std::deque<scanned_job> jobs;
    std::map<std::string, std::string> troubles; // of each job, as it is now
    std::vector<std::string> events;
    ktl::stop_flag woken;
    std::optional<finalize_queue> queue{*this};

    // Does no more than wake the loop in work_until(), which then applies the reports on the
    // thread of the test.
    void reports_waiting() override { woken.set(); }
    void row_changed(const finalize_row_t &row) override {
        // An event is noted when the trouble of a job begins or changes its text. The same trouble
        // reported again adds nothing; a trouble that ends is forgotten, so it counts anew if it
        // returns.
        const bool has_trouble = row.status == FINALIZE_ERROR || !row.waits_for.empty();
        if (const std::string trouble = has_trouble ? row.jobid + ": " + finalize_reason(row) : "";
            std::exchange(troubles[row.jobid], trouble) != trouble && has_trouble)
            events.push_back(trouble);
    }
    void ran_dry() override { events.push_back("dry"); }
    void notice(const char *text, bool) override { events.push_back(text); }

    // A job whose one outside program notes its process id and lasts until the job is released.
    const std::string &add_job() {
        scanned_job &job = jobs.emplace_back(root / std::to_string(jobs.size()), 1);
        job.submit();
        // The last command turns the test around: an empty "released" ends the program with 0, one
        // with text in it with 1. "half" is in the output before "started" appears, so an abort
        // from then on has something to clean up.
        write_file(job.in_capture("work"), "cd $(dirname $0); echo $$ >pid; echo half >$1; touch started\n"
                                           "until test -e released; do sleep 0.01; done; ! test -s released");
        std::string made = job.destination + "/made";
        job.write_command_file("position 1 call 0 0 \"" + made + "\" \"sh " + job.in_capture("work") + ' '
                               + made + "\" info \"\"");
        queue->check_new_jobs();
        return job.id;
    }
    void release(int job, bool to_fail = false) {
        // The verdict is written elsewhere and then renamed. Written in place, it could be seen
        // while still empty, and a failure would pass for a success.
        write_file(root / "verdict", to_fail ? "fail" : "");
        fs::rename(root / "verdict", jobs[job].in_capture("released"));
    }
    bool work_until(const std::function<bool()> &done) {
        for (auto end = std::chrono::steady_clock::now() + 120s; std::chrono::steady_clock::now() < end;) {
            // Cleared before the reports are applied: one that comes in between sets the flag
            // again and is not slept through. The short wait also serves conditions that no report
            // announces, such as a file made by a script.
            woken.clear();
            queue->apply_reports();
            if (done())
                return true;
            woken.wait_for(5ms);
        }
        return false;
    }
    bool until_started(int job) {
        // Removing the file uses up the sign, so a second call for the same job waits for another
        // start of its program.
        return work_until([&] { return fs::remove(jobs[job].in_capture("started")); });
    }
    bool until_idle() {
        return work_until([&] { return !queue->is_running(); });
    }
    void restart() {
        // The old queue has to be gone before the new one is made, or the new one would find the
        // home taken. The new one also begins with its default for start_auto, whatever the test
        // had set.
        queue.reset();
        queue.emplace(*this);
        queue->check_new_jobs();
    }
    // Of the jobs in the order of their making.
    std::string states() const {
        // Gives rank and state, such as "1:Running 2:Wait ", with a blank after each. A job
        // without a row in the list is left out, and jobs that have ended show rank 0.
        std::string text;
        for (const scanned_job &job : jobs)
            if (const finalize_row_t *row = queue->find(job.id))
                text += std::to_string(row->rank) + ':' + finalize_get_status_str(row->status) + ' ';
        return text;
    }
    bool program_runs(int job) const {
        // Signal 0 only asks whether the process exists. The pid file must have been written, so
        // wait for until_started() first.
        return ::kill(std::stoi(read_file(jobs[job].in_capture("pid"))), 0) == 0;
    }
};

TEST_F(Queue, MarkersTellAJobsState) {
    const std::string &id = jobs.emplace_back(root.path(), 0).id;
    // Markers pile up, as none is removed between the steps: each new one has to outrank those
    // before it. With deleted2, deleted and error present, for example, the status is 8. Of these
    // markers only paused makes the job active.
    const std::tuple<finalize_marker, int, int> steps[] = {{deleted2, 0, 0}, {deleted, 256, 0},
                                                           {error, 8, 0},    {modified, 16, 0},
                                                           {ready, 4, 0},    {paused, 32, 1}};
    for (auto [marker, status, active] : steps) {
        write_file(finalize_marker_path(id, marker), "");
        EXPECT_EQ(finalize_get_status(id), status);
        // The path of the error marker stands for the job here, and gives the job's status even in
        // the first two steps, when that file does not exist yet.
        EXPECT_EQ(finalize_file_get_status(finalize_marker_path(id, error)), status);
        EXPECT_EQ(finalize_active(id), active);
    }
    // Left over from an earlier run; the new request has to clear it away together with the ready
    // marker.
    write_file(jobs[0].in_capture("finalize.job"), "eof");
    jobs[0].submit({.flags = 7, .merge = 1});
    EXPECT_EQ(finalize_active(id), 2);
    EXPECT_FALSE(finalize_marker_exists(id, ready) || fs::exists(jobs[0].in_capture("finalize.job")));
    // The second request is refused and must not touch the first, whose flags are still 7
    // afterwards.
    EXPECT_EQ(finalize_submit({.jobid = id}), finalize_submitted::already_queued);
    EXPECT_EQ(finalize_read_ticket(id, ticket)->flags, 7);
}

TEST_F(Queue, RunsOneJobAfterTheOtherAlsoAfterAFailure) {
    std::string first = add_job(), second = add_job(), third = add_job();
    queue->start_jobs();
    ASSERT_TRUE(work_until([&] { return queue->find(first)->image_total == "2/4"; }));
    // The second of four steps is under way and one is done: 1/4 is 25 percent.
    EXPECT_EQ(queue->find(first)->progress, 25);
    EXPECT_EQ(states(), "1:Running 2:Wait 3:Wait ");
    EXPECT_FALSE(queue->remove_job(first));
    release(0, true);
    ASSERT_TRUE(until_started(1));
    // A job that has ended gives up its rank, so the second moves from 2 to 1 and the third from 3
    // to 2.
    EXPECT_EQ(states(), "0:Error 1:Running 2:Wait ");
    release(1);
    release(2);
    ASSERT_TRUE(until_idle());
    // The failure is told once, and "dry" comes after the last job, not between two of them.
    EXPECT_THAT(events, ElementsAre(testing::HasSubstr(first + ": ERROR: Execute external programm"), "dry"));
    EXPECT_EQ(finalize_get_status(first), FINALIZE_ERROR);
    EXPECT_EQ(finalize_log_path(*queue->find(first)), jobs[0].in_capture("log/exec.log"));

    // Changed behind the queue's back: after the restart the marker decides, not the list that was
    // written before.
    finalize_marker_move(second, ready, modified);
    restart();
    EXPECT_EQ(states(), "0:Error 0:Modified 0:Ready ");
    // Waiting again, this job survives clear_list(), which takes the two that have ended. Their
    // status is then 0, so their markers are gone as well.
    jobs[2].submit();
    queue->check_new_jobs();
    queue->clear_list();
    EXPECT_EQ(states(), "1:Wait ");
    EXPECT_EQ(finalize_get_status(first) + finalize_get_status(second), 0);
}

TEST_F(Queue, OnlyAWholeDeliveryMakesAJobReady) {
    // A run over marked pages delivers a part of the book, so its job must end as Modified and not
    // look finished. One page of the two is marked below.
    const std::pair<int, const char *> cases[] = {{FINALIZE_ALL_IMAGES, "Ready"},
                                                  {FINALIZE_WITHOUT_PLACEHOLDER, "Ready"},
                                                  {FINALIZE_MARKED_IMAGES, "Modified"},
                                                  {FINALIZE_MARKED_IMAGES_NORMAL, "Modified"}};
    std::string wanted;
    for (auto [selection, state] : cases) {
        scanned_job &job = jobs.emplace_back(root / std::to_string(jobs.size()), 2);
        job.change_entry(1, [](img_list_entry_t &page) { page.uflags |= IMG_UFLAG_MARKED; });
        job.submit({.selection = selection});
        wanted += std::string("0:") + state + ' ';
    }
    queue->check_new_jobs();
    queue->start_jobs();
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(states(), wanted);
    EXPECT_EQ(finalize_get_status(jobs[2].id), FINALIZE_MODIFIED);
    EXPECT_EQ(queue->find(jobs[2].id)->image_path, jobs[2].destination);

    // Killed before it could write its list.
    queue.reset();
    // Every status in the saved list is overwritten, as in a list from before the jobs had ended.
    // The states must come back from the markers.
    const std::string list = KTL_ENV->path_finalize_jobs + "/job-list";
    write_file(list, std::regex_replace(read_file(list), std::regex("int Status [0-9]+"), "int Status 1"));
    restart();
    EXPECT_EQ(states(), wanted);
}

TEST_F(Queue, AJobThatLeavesWhileWaitingHoldsNobodyUp) {
    std::string aborted = add_job(), removed = add_job();
    add_job();
    EXPECT_TRUE(queue->remove_job(removed));
    queue->abort_job(aborted);
    // The test never calls start_jobs(), yet the third job runs by the time that abort_job()
    // returns.
    EXPECT_EQ(states(), "0:Aborted 1:Running ");
    EXPECT_EQ(finalize_active(aborted) + finalize_active(removed), 0);
}

TEST_F(Queue, ANewJobIsSeenAlsoWhereTheFolderKeepsItsTime) {
    scanned_job &book = jobs.emplace_back(root.path(), 1);
    queue->start_auto = false;
    const std::string home = KTL_ENV->path_finalize_jobs;
    // The time is taken once and set again before each look, so the folder seems unchanged
    // although a ticket has come. Going by the folder's time alone would miss the job.
    auto is_seen = [&, time = fs::last_write_time(home) - 1h] {
        fs::last_write_time(home, time);
        queue->check_new_jobs();
        return queue->find(book.id) != nullptr;
    };
    EXPECT_FALSE(is_seen() || is_seen()); // the first look takes the queue, which changes the folder
    book.submit();
    EXPECT_TRUE(work_until(is_seen));
}

TEST_F(Queue, AbortEndsTheProgramAndSparesANewRequest) {
    std::string id = add_job();
    queue->start_jobs();
    ASSERT_TRUE(until_started(0));
    // Otherwise the new request below would start at once, and the state at the end would be
    // Running and not Wait.
    queue->start_auto = false;
    queue->abort_job(id);
    EXPECT_EQ(states(), "0:Aborted ");
    // A copy of the job's marker under the name of a ticket is a new request, made while the
    // aborted program may still be ending. The abort must not swallow it.
    fs::copy_file(finalize_marker_path(id, job), finalize_marker_path(id, ticket));
    ASSERT_TRUE(until_idle());
    // The output was half written when the program was ended, and must not stay behind.
    EXPECT_FALSE(program_runs(0) || fs::exists(jobs[0].destination + "/made"));
    EXPECT_EQ(states(), "1:Wait ");
    EXPECT_TRUE(finalize_marker_exists(id, job));
}

TEST_F(Queue, APausedJobHoldsNobodyUpAndGoesOnInItsTurn) {
    std::string id = add_job();
    add_job();
    add_job();
    queue->start_jobs();
    ASSERT_TRUE(until_started(0));
    queue->pause_job(id);
    // The pause does not break off the program that runs. It is released and ends, and then the
    // next job gets its turn.
    release(0);
    ASSERT_TRUE(until_started(1));
    EXPECT_EQ(states(), "1:Pause 2:Running 3:Wait ");
    EXPECT_EQ(finalize_get_status(id), FINALIZE_PAUSE);

    queue->start_job(id);
    // Started again, the job goes to the end: from rank 1 to 3, while the other two move up.
    EXPECT_EQ(states(), "3:Wait 1:Running 2:Wait ");
    release(1);
    release(2);
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(states(), "0:Ready 0:Ready 0:Ready ");
    // until_started(0) has removed this file, so it could be here only if the program had run
    // again after the pause.
    EXPECT_FALSE(fs::exists(jobs[0].in_capture("started"))) << "its program ran twice";
}

TEST_F(Queue, AMissingFolderHoldsOnlyItsOwnJobAndOnlyUntilItIsBack) {
    share disk;
    scanned_job &away = jobs.emplace_back(disk / "away", 1), &here = jobs.emplace_back(root / "here", 1);
    const std::string captures = away.place.capture_path, off = "pages is missing";
    // Each case takes something away, gives it back, and names a part of the text by which the
    // waiting job must explain itself.
    const struct {
        std::function<void()> go, come_back;
        std::string reason;
    } absences[] = {
        {[&] { disk.behave("off"); }, [&] { disk.behave(""); }, off},
        {[&] { disk.behave("hang"); }, [&] { disk.behave(""); }, "does not answer"},
        {[&] { fs::rename(captures, disk / "gone"); }, [&] { fs::rename(disk / "gone", captures); }, off},
        {[&] { fs::rename(disk / "books", disk / "gone"); },
         [&] { fs::rename(disk / "gone", disk / "books"); }, "finalize path"}};
    fs::create_directory(disk / "books");
    // The destination gets a folder apart from the captures, so that the last case can take away
    // the one and leave the other.
    away.definition.image_path = disk / "books/book";
    away.save();
    for (const auto &[go, come_back, reason] : absences) {
        away.submit();
        here.submit({.del_dst_dir = 1});
        go();
        queue->check_new_jobs();
        queue->start_jobs();
        ASSERT_TRUE(work_until([&] { return queue->find(here.id)->status == FINALIZE_READY; }));
        EXPECT_EQ(states(), "1:Wait 0:Ready ");
        EXPECT_THAT(events, testing::Contains(testing::HasSubstr(reason))) << "it says why";
        come_back();
        // last_wait moves on as long as the row still names something missing. The limit of 12
        // seconds thus holds for noticing the return, and not for the run that follows.
        const auto back = std::chrono::steady_clock::now();
        auto last_wait = back; // the run itself may take its time on a busy machine
        ASSERT_TRUE(work_until([&] {
            queue->check_new_jobs();
            if (!queue->find(away.id)->waits_for.empty())
                last_wait = std::chrono::steady_clock::now();
            queue->start_jobs();
            return queue->find(away.id)->status != FINALIZE_WAIT && !queue->is_running();
        }));
        EXPECT_EQ(states(), "0:Ready 0:Ready ");
        EXPECT_LT(last_wait - back, 12s);
        // Emptied so that the next case cannot find its reason among the events of this one; two
        // cases share the same text.
        events.clear();
    }
}

TEST_F(Queue, AJobWaitsAlsoForAServerThatOnlySomeOfItsFilesHave) {
    share server;
    scanned_job &book = jobs.emplace_back(root.path(), 1);
    // The destination is the folder above the mount, and the name of the format leads into the
    // mount. A check of the destination alone would therefore find everything in place.
    book.definition.image_path = fs::path(server.path()).parent_path();
    book.definition.formats[0].name = fs::path(server.path()).filename().string() + "/%d(page_number)";
    book.use_formats({"image"});
    // Looks for tickets and tries to start jobs at every turn, so a waiting job gets another
    // chance. The book must be in the list, as its row is used unchecked.
    const auto until = [&](auto done) {
        return work_until([&] {
            queue->check_new_jobs();
            queue->start_jobs();
            return done(*queue->find(book.id));
        });
    };
    book.submit();
    ASSERT_TRUE(until([](const finalize_row_t &row) { return row.status == FINALIZE_READY; }));
    server.unmount();
    book.submit({.delete_job = FINALIZE_THEN_DELETE});
    ASSERT_TRUE(until([&](const finalize_row_t &row) { return row.waits_for == server.path(); }));
    // Unmounted, the folder is still there and could be written to. Pages put there would be
    // hidden once the server is back, and the captures are to be deleted after this run.
    EXPECT_TRUE(fs::is_empty(server.path()));
    server.mount();
    EXPECT_TRUE(until([](const finalize_row_t &row) { return row.status == FINALIZE_FINALIZED_DELETED; }));
    EXPECT_EQ(names_in(server.folder()), std::vector<std::string>{"1.jpg"});
}

TEST_F(Queue, AWaitingJobNamesWhatIsMissingNow) {
    const std::string id = add_job(), out = jobs.back().out, captures = jobs.back().place.capture_path;
    fs::rename(captures, root / "gone");
    queue->start_jobs();
    ASSERT_TRUE(work_until([&] { return queue->find(id)->waits_for == captures; }));
    // The destination goes before the captures return, so there is no moment with everything there
    // in which the job could start. The row must then change from the one path to the other.
    fs::remove_all(out);
    fs::rename(root / "gone", captures);
    EXPECT_TRUE(work_until([&] {
        queue->check_new_jobs();
        return queue->find(id)->waits_for == out;
    }));
}

TEST_F(Queue, AHomeThatIsOffForAMomentCostsNoJob) {
    queue->start_auto = false;
    scanned_job &book = jobs.emplace_back(root.path(), 1);
    book.submit();
    queue->check_new_jobs();
    const std::string home = KTL_ENV->path_finalize_jobs;
    // With the home away, both the start and the next look find no markers. Neither may take this
    // for a job that was removed.
    fs::rename(home, home + "-off");
    queue->start_job(book.id);
    ASSERT_TRUE(until_idle());
    queue->check_new_jobs();
    fs::rename(home + "-off", home);
    queue->start_auto = true;
    EXPECT_TRUE(work_until([&] {
        queue->check_new_jobs();
        queue->start_jobs();
        // The row is tested for null because the job may be missing from the list for a few turns.
        const finalize_row_t *row = queue->find(book.id);
        return row && row->status & FINALIZE_ENDED;
    }));
    EXPECT_EQ(states(), "0:Ready ");
}

TEST_F(Queue, AJobWhoseDeletionHasBegunIsNeitherAbortedNorRemoved) {
    queue->start_auto = false;
    std::string id = add_job();
    for (finalize_marker state : {job, paused}) {
        if (state != job)
            finalize_marker_move(id, job, state);
        auto marker = ktl_cfg_open(finalize_marker_path(id, state), 0);
        // Says that the delivery is whole and the captures may already be going. To give up the
        // job now would leave neither a job nor complete captures, so both calls must refuse,
        // whether it is queued or paused.
        ktl_cfg_id_set_int(&marker->item, FINALIZE_KEY_OUTPUT_COMPLETE, 1);
        ASSERT_EQ(ktl_cfg_write(marker.get()), 0);
        restart();
        EXPECT_FALSE(queue->abort_job(id));
        EXPECT_FALSE(queue->remove_job(id));
        EXPECT_TRUE(finalize_marker_exists(id, state));
    }
}

TEST_F(Queue, TheEndOfTheProgramEndsTheOutsideProgramAndTheNextStartResumes) {
    add_job();
    add_job();
    queue->start_jobs();
    ASSERT_TRUE(until_started(0));
    {
        // A second queue on the same home plays the other program. It may read the list and show
        // the states, but it neither starts a job nor aborts or removes one.
        finalize_queue of_another_program(*this);
        of_another_program.check_new_jobs();
        of_another_program.start_jobs();
        EXPECT_FALSE(of_another_program.is_loaded() || of_another_program.is_running());
        EXPECT_EQ(of_another_program.find(jobs[0].id)->status, FINALIZE_RUNNING);
        EXPECT_EQ(of_another_program.find(jobs[1].id)->status, FINALIZE_WAIT);
        of_another_program.abort_job(jobs[1].id);
        of_another_program.remove_job(jobs[1].id);
        EXPECT_TRUE(finalize_marker_exists(jobs[1].id, job));
    }
    restart();
    EXPECT_FALSE(program_runs(0));
    EXPECT_EQ(states(), "1:Wait 2:Wait ");
    queue->start_jobs();
    // The first start has used up its sign, so this one comes from a second run of the program.
    EXPECT_TRUE(until_started(0));
}

TEST_F(Queue, OfAllMachinesOneRunsIt) {
    const std::string host = KTL_ENV->path_finalize_jobs + "/job-list-host";
    const std::string id = add_job();
    queue.reset();
    EXPECT_FALSE(fs::exists(host)) << "after an orderly end";

    // Another machine is named as the owner, so this queue shows the job and leaves it alone.
    write_file(host, "elsewhere\n");
    restart();
    queue->start_jobs();
    EXPECT_FALSE(queue->is_loaded() || queue->is_running() || finalize_queue_is_own());
    EXPECT_EQ(queue->other_host(), "elsewhere");
    EXPECT_EQ(states(), "1:Wait ");

    // The other one lives: it holds the lock until it reads who has the queue now.
    ktl::unique_fd lock(::open((KTL_ENV->path_finalize_jobs + "/job-list-owner").c_str(), O_RDWR));
    ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);
    queue->take_over();
    EXPECT_THAT(read_file(host), testing::StartsWith(ktl::host_name()));
    lock.reset();
    queue->check_new_jobs();
    EXPECT_TRUE(queue->is_loaded() && finalize_queue_is_own());
    queue->start_jobs();
    ASSERT_TRUE(until_started(0));
    // Now the queue is taken away from this side. On its next look it has to end its program and
    // let go, while the marker stays for the new owner to go on with.
    write_file(host, "elsewhere\n");
    queue->check_new_jobs();
    EXPECT_FALSE(queue->is_loaded() || queue->is_running() || program_runs(0));
    EXPECT_TRUE(finalize_marker_exists(id, job)) << "it goes on there";
    queue.reset();
    // The end of a queue that has lost its home must not remove the name of the new owner.
    EXPECT_EQ(read_file(host), "elsewhere\n");
    EXPECT_THAT(events, ElementsAre());
}

TEST_F(Queue, WhoeverWatchesReadsWhereItRunsAndWhyAJobHasFailedOrWaits) {
    share disk;
    fs::create_directory(disk / "books");
    scanned_job &away = jobs.emplace_back(disk / "away", 1);
    away.definition.image_path = disk / "books/book";
    away.save();
    add_job();
    finalize_queue watching(*this);
    // Each call looks at the files anew and joins state and reason, such as "Wait, ..."; a job
    // without a row gives an empty text.
    auto seen = [&](int job) {
        watching.check_new_jobs();
        const finalize_row_t *row = watching.find(jobs[job].id);
        return row ? std::string(finalize_get_status_str(row->status)) + ", " + finalize_reason(*row) : "";
    };
    away.submit();
    EXPECT_THAT(seen(0), testing::StartsWith("Wait")) << "nobody has picked it up yet";
    EXPECT_FALSE(watching.is_loaded());
    EXPECT_EQ(watching.other_place(), ktl::host_name() + " (" + ktl::user_name() + ')');
    EXPECT_EQ(watching.other_host(), "");

    disk.behave("off");
    queue->check_new_jobs();
    queue->start_jobs();
    // The verdict is there before the program begins, so it fails as soon as it looks.
    release(1, true);
    ASSERT_TRUE(until_idle());
    disk.behave("");
    // The reason read from outside must be the one that the owner has reported. "Wait, R" is cut
    // at the comma to ", R", which becomes ": R" and, with the id before it, has the form that
    // row_changed() stores.
    for (int job : {0, 1})
        EXPECT_EQ(jobs[job].id + seen(job).substr(seen(job).find(',')).replace(0, 1, ":"),
                  troubles[jobs[job].id]);
    EXPECT_THAT(seen(0), "Wait, " + std::string(finalize_err_str(FINALIZE_ERR_NO_CAPTURES)));
    EXPECT_THAT(seen(1), testing::StartsWith("Error, ERROR: Execute external programm. Its log tells why."));
    queue->abort_job(away.id);
    EXPECT_EQ(seen(0), "Aborted, Aborted");

    queue.reset();
    // Asked from another host, the reason begins with the place where the job has failed, since
    // its log and programs are there.
    write_file(KTL_ENV->path_finalize_jobs + "/job-list-host", "desk-b\n");
    EXPECT_THAT(finalize_reason(*watching.find(jobs[1].id), "desk-b"),
                testing::StartsWith(ktl::host_name() + " (" + ktl::user_name() + "): ERROR"));
}

TEST_F(Queue, ANameThatIsOutdatedOrWasNeverFinishedStopsNobody) {
    const std::string host = KTL_ENV->path_finalize_jobs + "/job-list-host";
    // The name differs but the boot is the same, so this is the same computer under an earlier
    // name, and its queue may be taken over.
    write_file(host, "name-before " + ktl::boot_id() + " anna\n"); // killed there
    restart();
    EXPECT_TRUE(queue->is_loaded()) << "a computer with another name";
    EXPECT_TRUE(read_file(host).starts_with(ktl::host_name() + ' ' + ktl::boot_id())) << read_file(host);

    // An empty file is a name whose writing was begun and not finished. It blocks the queue at
    // first and counts as abandoned after 10 seconds.
    write_file(host, "");
    const std::int64_t cut = finalize_change_time(host); // by the clock that the queue goes by too
    EXPECT_FALSE(finalize_queue_is_own());
    queue.reset();
    restart();
    EXPECT_FALSE(queue->is_loaded()) << "somebody may be writing it";
    ASSERT_TRUE(work_until([&] { return queue->check_new_jobs(), queue->is_loaded(); }));
    // Both moments are times of the file system, whose clock may differ from that of the test, and
    // the difference must be at least the 10 seconds.
    EXPECT_GE(finalize_moment(KTL_ENV->path_finalize_jobs) - cut, std::chrono::nanoseconds(10s).count());
    EXPECT_TRUE(finalize_queue_is_own());
}

TEST_F(Queue, ATicketWhoseRenameWasDoneIsTakenWhateverTheAnswer) {
    const share home;
    // The old queue must let go of its own home before the path points to another one.
    queue.reset();
    KTL_ENV->path_finalize_jobs = home.path();
    jobs.emplace_back(root.path(), 1);
    restart();
    for (const char *answer : {"repeat", "lost"}) {
        home.behave(answer);
        jobs[0].submit();
        queue->check_new_jobs();
        home.behave("");
        EXPECT_EQ(states(), "1:Wait ") << answer;
        queue->start_jobs();
        ASSERT_TRUE(until_idle());
        EXPECT_EQ(states(), "0:Ready ");
    }
    // The share belongs to this test and goes when it returns, earlier than the fixture's queue,
    // which would otherwise still be using it.
    queue.reset();
}

TEST_F(Queue, OfTwoAccountsOneRunsIt) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root has two accounts at hand";
    fs::permissions(root.path(), fs::perms::all);
    KTL_ENV->path_finalize_jobs = root.path();
    auto taken_by_another_account = [] {
        // The child becomes the other account and ends with 1 if it could take the queue. A failed
        // change of account gives 0. It leaves by _exit, so the fixture it has copied is not torn
        // down there.
        const pid_t program = ::fork();
        if (program == 0)
            ::_exit(::setresuid(65534, 65534, 65534) == 0 && finalize_queue_owner().take());
        int status = 0;
        ::waitpid(program, &status, 0);
        return WEXITSTATUS(status) == 1;
    };
    // With this mask, files that root makes can be read but not written by the other account,
    // however the test was started.
    const mode_t mask = ::umask(022);
    finalize_queue_owner owner;
    ASSERT_TRUE(owner.take());
    EXPECT_FALSE(taken_by_another_account());
    owner.release();
    EXPECT_TRUE(taken_by_another_account());

    // The same again where locks are refused, so something else has to keep the other account out
    // while the owner lives.
    const share without_locks("", {"-no-locks"});
    KTL_ENV->path_finalize_jobs = without_locks.path();
    for (const fs::path &folder :
         {fs::path(without_locks.path()).parent_path(), fs::path(without_locks.folder())})
        fs::permissions(folder, fs::perms::all);
    ASSERT_TRUE(owner.take());
    EXPECT_FALSE(taken_by_another_account());
    owner.release();
    EXPECT_TRUE(taken_by_another_account());
    ::umask(mask);
}

TEST_F(Queue, APauseAfterTheLastStatementComesTooLate) {
    scanned_job job(root.path(), 1);
    job.enqueue();
    job.write_command_file("");
    std::vector<int> codes;
    // Holds the first report back until start() has returned in the test, so the callback does not
    // use the worker while it is still being started.
    std::binary_semaphore has_started(0);
    std::shared_ptr<finalize_thread_t> worker = std::make_shared<finalize_thread_t>(job.id, [&] {
        if (codes.empty())
            has_started.acquire();
        codes.push_back(worker->take_reports().at(0).code);
        // The command file is empty, so no statement is left when the pause arrives. The run has
        // to end as ready, and the codes must hold no sign of a pause.
        if (codes.back() == FINALIZE_REPORT_EXEC_PROGRESS)
            worker->stop(FINALIZE_THREAD_PAUSE);
    });
    ASSERT_TRUE(worker->start());
    has_started.release();
    ASSERT_TRUE(work_until([&] { return !worker->busy(); }));
    EXPECT_THAT(codes, ElementsAre(0, 1, 2, 4, FINALIZE_REPORT_READY, FINALIZE_REPORT_CLEANUP));
    // The callback captures the pointer by reference and so does not keep the worker alive. After
    // the reset nothing else may own it either.
    const std::weak_ptr<finalize_thread_t> left = worker;
    worker.reset();
    EXPECT_TRUE(work_until([&] { return left.expired(); })) << "each job would cost memory";
}

TEST_F(Queue, TheMarkersMendAStaleOrDamagedList) {
    std::string done = add_job();
    add_job();
    queue.reset();
    // Done while no queue runs: the saved list still has the job waiting, and the marker says that
    // it is ready.
    finalize_marker_move(done, job, ready);
    restart();
    EXPECT_EQ(states(), "0:Ready 1:Wait ");

    queue.reset();
    write_file(KTL_ENV->path_finalize_jobs + "/job-list", "group {{");
    write_file(finalize_marker_path("torn", ticket), "group {{");
    restart();
    // The same request comes a second time, for a job that is queued already. It is reported and
    // dropped, and the job keeps its one place in the list.
    fs::copy_file(finalize_marker_path(jobs[1].id, job), finalize_marker_path(jobs[1].id, ticket));
    queue->check_new_jobs();
    // The second look must be silent: the events below hold each message once, so the torn ticket
    // and the repeated one were dealt with the first time.
    queue->check_new_jobs();
    EXPECT_EQ(states(), "0:Ready 1:Wait ");
    EXPECT_THAT(events, ElementsAre("ERROR: open finalize job list.", "ERROR: open finalize job.",
                                    "INFO: finalize job exist."));
    EXPECT_EQ(finalize_active("torn"), 0);
}

TEST_F(Queue, AJobThatEndedJustBeforeAKillIsNotRunAgain) {
    scanned_job &merged = jobs.emplace_back(root.path(), 2);
    // Run by hand, the job has ended while its marker still says that it is queued, as after a
    // kill at that moment. Because it merges, a second run would meet its own files and fail, so
    // Ready proves that there was none.
    merged.enqueue({.merge = 1});
    int outcome = 0;
    ASSERT_EQ(finalize_create_job_file(merged.id), 0);
    ASSERT_EQ(finalize_exec_job_file(merged.id, outcome), 0);
    restart();
    queue->start_jobs();
    ASSERT_TRUE(until_idle());
    EXPECT_EQ(states(), "0:Ready ");
    EXPECT_EQ(finalize_log_path(*queue->find(merged.id)), merged.in_capture("log/exec.log"));

    merged.submit({.merge = 1});
    queue->check_new_jobs();
    queue->start_jobs();
    ASSERT_TRUE(until_idle());
    EXPECT_THAT(events, ElementsAre("dry", merged.id + ": ERROR: double file name", "dry"))
        << "a new request is a new run";
}

TEST_F(Queue, AnAbortedJobStaysSoAfterAKillButANewRequestRuns) {
    queue->start_auto = false;
    for (bool is_asked_again : {false, true}) {
        const std::string &id = add_job(), marker = finalize_marker_path(id, job), left = root / "left";
        queue->start_job(id);
        ASSERT_TRUE(until_started(int(jobs.size()) - 1));
        queue->abort_job(id);
        // The marker is saved before the worker's end can be noted in it, and put back once the
        // queue is gone. The next start therefore finds a job that looks queued and was aborted.
        fs::copy_file(marker, left, fs::copy_options::overwrite_existing);
        queue.reset();
        fs::copy_file(left, marker); // as if it was killed before its worker had ended
        if (is_asked_again) {
            const auto request = ktl_cfg_open(marker, 0);
            // Another time of creation makes it another request, so the abort that was noted for
            // the old one no longer applies.
            ktl_cfg_id_set_int(&request->item, "FinalizeJob.CreateTime", 1);
            ASSERT_EQ(ktl_cfg_write(request.get()), 0);
        }
        // Not restart(), which would look for jobs before start_auto could be turned off; the job
        // might then be running when its state is checked.
        queue.emplace(*this).start_auto = false;
        queue->check_new_jobs();
        EXPECT_EQ(queue->find(id)->status, is_asked_again ? FINALIZE_WAIT : FINALIZE_ABORTED);
        EXPECT_EQ(finalize_active(id) != 0, is_asked_again);
    }
}

// A run was killed while it made the page anew.
TEST_F(Queue, AJobThatIsGivenUpGivesTheDeliveredPageBack) {
    queue->start_auto = false;
    using step = std::function<void(const std::string &)>;
    const step abort = [&](const std::string &id) { EXPECT_TRUE(queue->abort_job(id)); },
               remove = [&](const std::string &id) { EXPECT_TRUE(queue->remove_job(id)); };
    const struct {
        const char *what;
        step give_up, when_server_is_back; // the second empty for one that was never off
    } cases[] = {{"aborted", abort, {}},
                 {"removed", remove, {}},
                 {"aborted while the server is off", abort, [&](auto &) { restart(); }},
                 {"the same, and removed in the same session", abort, remove}};
    for (const auto &[what, give_up, when_server_is_back] : cases) {
        const std::string id = add_job(), out = jobs.back().destination, page = out + "/page";
        fs::create_directories(out);
        fs::create_directories(jobs.back().in_capture("log"));
        // This list names the page that the killed run was making. "half" is the unfinished new
        // file, ".page.old" the delivered one that was set aside, and giving up the job has to put
        // the latter back.
        write_file(jobs.back().in_capture("log/finalize-rem.job-pre"), "delete_file \"" + page + "\"\n");
        write_file(page, "half");
        write_file(out + "/.page.old", "whole");
        if (when_server_is_back)
            fs::rename(out, out + "-away");
        give_up(id);
        if (when_server_is_back) {
            // The first try has to fail while the folder is away; the page can then come back only
            // through the step that follows, a restart or a removal.
            std::this_thread::sleep_for(100ms); // it has tried
            fs::rename(out + "-away", out);
            when_server_is_back(id);
        }
        // The old file is renamed or copied at some later moment, so its disappearance is awaited
        // before the content is compared.
        EXPECT_TRUE(work_until([&] { return !fs::exists(out + "/.page.old"); })) << what;
        EXPECT_EQ(read_file(page), "whole") << what;
    }
}

TEST_F(Queue, AJobThatIsGivenUpLeavesAloneWhatTheRunningOneHasSetAside) {
    const std::string failed = add_job(), running = add_job(), out = jobs.back().destination;
    // The list of the failed job names both files, that of the running one just the first line,
    // "page". Both have a file set aside, but only "other" belongs to the failed job alone.
    const std::string list = "delete_file \"" + out + "/page\"\ndelete_file \"" + out + "/other\"\n";
    fs::create_directories(out);
    for (const scanned_job &job : jobs) {
        fs::create_directories(job.in_capture("log"));
        write_file(job.in_capture("log/finalize-rem.job-pre"),
                   &job == &jobs.back() ? list.substr(0, list.find('\n')) : list);
    }
    for (const char *name : {"/.page.old", "/.other.old"})
        write_file(out + name, "whole");
    ASSERT_TRUE(finalize_note_in_ticket(running, {{FINALIZE_KEY_IMAGE_FOLDER, "1"}}));
    finalize_restore_old_files(jobs.front().place.capture_path);
    // "other" is back under its name. "page" still waits as ".page.old", because the running job
    // may need it for itself.
    EXPECT_THAT(names_in(out), ElementsAre(".page.old", "other"));
    EXPECT_TRUE(queue->remove_job(failed));
}

TEST_F(Queue, TheFilesOfARemovedJobGoLaterAndSpareItsNextRun) {
    std::string id = add_job(), folder = KTL_ENV->path_tmp + '/' + id;
    fs::create_directories(folder);
    write_file(folder + "/old", "");
    queue->remove_job(id);
    // The folder's name is free at once, so a new run can use it, although the old files may still
    // be lying elsewhere under the temporary folder.
    EXPECT_FALSE(fs::exists(folder));

    fs::create_directories(folder);
    write_file(folder + "/new", "");
    // The end of the queue finishes what was put off. Afterwards "old" must be gone from wherever
    // it was moved, and "new", under the same id, must be untouched.
    queue.reset();
    EXPECT_EQ(std::ranges::count_if(read_tree(KTL_ENV->path_tmp),
                                    [](const auto &file) { return file.first.ends_with("/old"); }),
              0);
    EXPECT_THAT(names_in(folder), ElementsAre("new"));
}

// KTL_KILL_ROUNDS asks for a longer run.
TEST_F(Queue, KilledAtAnyMomentItEndsWithTheSameFiles) {
    // Ended before the first fork, so that the children can take the queue and the test's own
    // process does not work on the jobs.
    queue.reset();
    auto new_job = [&]() -> scanned_job & {
        scanned_job &job = jobs.emplace_back(root / std::to_string(jobs.size()), 4);
        job.definition.trace_log.on = job.definition.text_files.on = true;
        job.save();
        // Four jobs in a row cover the combinations: 1 deletes, 2 merges, 3 deletes and merges, 4
        // does neither. The count already includes the new job.
        bool merges = jobs.size() % 4 >= 2;
        job.submit({.delete_job = jobs.size() % 2 ? FINALIZE_THEN_DELETE : FINALIZE_KEEP_JOB,
                    .del_dst_dir = !merges,
                    .merge = merges});
        return job;
    };
    auto start_program = [&] {
        pid_t program = ::fork();
        if (program == 0) {
            restart();
            // A tool that the killed program was just starting holds the queue's lock for a moment longer.
            work_until([&] { return queue->check_new_jobs(), queue->is_loaded(); });
            queue->start_jobs();
            ::_exit(until_idle() ? 0 : 1);
        }
        return program;
    };
    // A PDF holds the time of its making.
    auto outputs = [](const scanned_job &job) {
        file_tree files = read_tree(job.destination);
        // The size stands in for the content, which differs from run to run. The other files are
        // compared byte by byte.
        files["book-multi-page.pdf"] = std::to_string(files["book-multi-page.pdf"].size());
        return files;
    };

    // One run without a kill gives the files to compare with, and the duration from which the
    // moments of the kills are taken.
    scanned_job &undisturbed = new_job();
    auto begin = std::chrono::steady_clock::now();
    ::waitpid(start_program(), nullptr, 0);
    auto duration = std::chrono::steady_clock::now() - begin;
    ASSERT_EQ(outputs(undisturbed).size(), 10u);

    // A fixed seed gives the same fractions on every run of the test, though the machine's speed
    // still shifts what they hit.
    std::mt19937 random(1);
    const char *wanted = std::getenv("KTL_KILL_ROUNDS");
    for (int round = 0; round < (wanted ? std::atoi(wanted) : 6); round++) {
        scanned_job &job = new_job();
        // Follows the rule in new_job(): odd counts delete. The two must be changed together.
        bool deletes = jobs.size() % 2;
        for (int kill = 0; kill < 3; kill++) {
            pid_t program = start_program();
            // Falls between 0 and 69.9 percent of an undisturbed run: a draw of 350 in a run of 2
            // seconds kills after 0.7 seconds. Each of the three kills strikes a run that resumes
            // the one before.
            std::this_thread::sleep_for(duration * (random() % 700) / 1000); // the moment, not a wait
            ::kill(program, SIGKILL);
            ::waitpid(program, nullptr, 0);
        }
        ::waitpid(start_program(), nullptr, 0);
        // After the kills one run is left in peace, and it must reach the proper end: deleted2 if
        // the captures were to go, ready if not.
        ASSERT_TRUE(finalize_marker_exists(job.id, deletes ? deleted2 : ready))
            << round << testing::PrintToString(read_tree(job.in_capture("log")));
        ASSERT_EQ(names_in(job.destination), names_in(undisturbed.destination)) << round;
        ASSERT_EQ(outputs(job), outputs(undisturbed)) << round;
        ASSERT_EQ(fs::exists(job.place.capture_path), !deletes) << round;
    }
}

} // namespace
