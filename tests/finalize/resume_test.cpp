// What a run makes of the work of an earlier one that was killed.
#include "cfg/ktl_cfg.h"
#include "test-finalize/command_run.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace {

using namespace ktl::test;
using testing::ElementsAre;
using testing::IsEmpty;
namespace fs = std::filesystem;
using clock = fs::file_time_type::clock;

// Fixture whose helpers doctor what a killed run left on disk, so that the next run finds the
// traces of a reboot, a wrong clock or lost data. They touch files only, so they belong between
// two runs.
struct Resume : command_run {
    // As if the machine had been started anew since, or the job's run were another workstation's.
    void change_machine(const std::string &machine) const {
        const auto ticket = ktl_cfg_open(finalize_marker_path(job.id, finalize_marker::job), 0);
        ktl_cfg_id_set_str(&ticket->item, FINALIZE_KEY_MACHINE, machine);
        // A failed ASSERT here leaves only this helper; the calling test records the failure and
        // goes on.
        ASSERT_EQ(ktl_cfg_write(ticket.get()), 0);
    }
    // Stamps the job files and all outputs with the present time plus this offset. Plus one hour
    // puts them in the future, as if the clock had since been set back; minus 9999 hours makes
    // them over 400 days old.
    void change_times(std::chrono::hours by) const {
        std::vector<fs::path> files{job.in_capture("finalize.job"), job.in_capture("finalize.job.pos")};
        for (const std::string &name : names_in(job.destination))
            files.push_back(job.destination + '/' + name);
        // The position file may be missing, and last_write_time would throw on it.
        for (const fs::path &file : files)
            if (fs::exists(file))
                fs::last_write_time(file, clock::now() + by);
    }
    // But for the pages that were only moved.
    void cut_outputs() const {
        // Each output keeps the first half of its bytes, so "words" becomes "wo". A page moved out
        // of the capture has no second copy to be made from again, whereas "2" is a copy and is
        // cut like the rest.
        for (const std::string &name : names_in(job.destination))
            if (const fs::path file = job.destination + '/' + name; !name.starts_with("page"))
                fs::resize_file(file, fs::file_size(file) / 2);
    }
};

TEST_F(Resume, KilledAfterAnyStatementItEndsWithTheSameFiles) {
    // Later statements build on earlier outputs: "both" needs "made" and "text", and "copy" needs
    // "both". The appends show a wrong resume at once, since a repeated one would give "xyyyyzz".
    // Both commands add a line to ROOT/calls, which counts how often they ran.
    const char *body = R"(delete_file "OUT/before" start "file-list" delete_dst_dir "OUT" create_dir "OUT"
        srcid "a" move_image "images" "page-1" 1 copy_image "images" "2" 2 text_file "OUT/text" "words"
        echo "x" "OUT/list" echo append "yy" "OUT/list" echo append "zz" "OUT/list"
        call 0 0 "OUT/step" "sh -c 'echo . >>ROOT/calls; echo made >OUT/step'" move "OUT/step" "OUT/made"
        call 0 0 "OUT/both" "sh -c 'echo . >>ROOT/calls; cat OUT/made OUT/text >OUT/both'"
        text_file "OUT/gone" "x" delete_file "OUT/gone" copy "OUT/both" "OUT/copy" finish "file-list")";
    // The comparison is exact, so "before", "gone" and "step", which the script deletes or moves
    // away, must not turn up, nor may any temporary file.
    const file_tree expected = {{"page-1", read_file(job.image_of(1))},
                                {"2", read_file(job.image_of(2))},
                                {"text", "words"},
                                {"list", "xyyzz"},
                                {"made", "made\n"},
                                {"both", "made\nwords"},
                                {"copy", "made\nwords"}};
    const struct {
        const char *what;
        std::function<void()> happens;
        // Whether commands may run again after the kill. Where only the program ended, the
        // finished outputs are intact and a repeat counts as an error.
        bool is_repeated = true;
    } cases[] = {
        {"only the program ended, clock behind", [&] { change_times(std::chrono::hours(1)); }, false},
        {"only the program ended, clock ahead", [&] { change_times(std::chrono::hours(-9999)); }, false},
        {"power cut, clock behind",
         [&, round = 0]() mutable {
             change_machine("this-host earlier-boot-id");
             cut_outputs();
             change_times(std::chrono::hours(1));
             // The counter lives in the lambda and goes up with every kill of this case, so the
             // position file survives the first, is removed after the second, and so on in turn.
             if (round++ % 2)
                 fs::remove(job.in_capture("finalize.job.pos"));
         }},
        {"another workstation, which does not see all yet",
         [&] {
             change_machine("other-host boot-id");
             for (const std::string &name : names_in(job.destination))
                 if (!name.starts_with("page"))
                     fs::remove(job.destination + '/' + name);
         }},
        {"queued by an older version",
         [&] {
             change_machine("");
             // Opened only after change_machine has written the ticket; a copy read before that
             // would bring the old machine back when written.
             const auto ticket = ktl_cfg_open(finalize_marker_path(job.id, finalize_marker::job), 0);
             ktl_cfg_id_set_int(&ticket->item, FINALIZE_KEY_SAFE_POSITION, 0);
             ASSERT_EQ(ktl_cfg_write(ticket.get()), 0);
             cut_outputs();
         }},
    };
    const std::string capture = job.place.capture_path;
    // Taken once, before any run, because move_image takes a page out of the capture and every
    // round needs it back.
    fs::copy(capture, root / "capture-before", fs::copy_options::recursive);
    for (const auto &[what, happens, is_repeated] : cases) {
        bool is_killed = true;
        // Tries each kill point in turn. The loop ends with the first round in which the script
        // finishes before the kill comes, and that undisturbed run is checked as well.
        for (int statements = 0; is_killed; statements++) {
            SCOPED_TRACE(what + (" after " + std::to_string(statements)));
            fs::remove_all(capture);
            fs::copy(root / "capture-before", capture, fs::copy_options::recursive);
            fs::remove_all(job.destination);
            fs::create_directories(job.destination);
            write_file(job.destination + "/before", "of an earlier delivery");
            // Emptied for each round, so that the lines counted below are those of this round
            // alone.
            write_file(root / "calls", "");
            job.enqueue();
            write(body);
            is_killed = killed_after(statements);
            if (is_killed) {
                // The damage is done once, before the second run; what that run leaves when killed
                // in its turn is not altered. After a first kill at 9, the second comes at 4. Its
                // result is ignored, as the run may also finish, and the third run must then still
                // succeed.
                happens();
                // It is killed once more, after a few statements of its own.
                killed_after(statements / 2);
                ASSERT_EQ(run(), 0) << log();
            }
            ASSERT_EQ(read_tree(job.destination), expected);
            // The script holds two commands, so two lines mean that each ran exactly once over all
            // the runs of the round.
            ASSERT_TRUE(is_repeated || read_file(root / "calls") == ".\n.\n");
        }
    }
}

TEST_F(Resume, AfterAPauseAPowerCutCostsNothing) {
    write(R"(start "file-list" call 0 0 "OUT/1" "sh -c 'echo . >>ROOT/calls; echo 1 >OUT/1'"
             call 0 0 "OUT/2" "sh -c 'echo . >>ROOT/calls; echo 2 >OUT/2'" finish "file-list")");
    // These runs end on request and report it, unlike a killed one. Even with the ticket naming an
    // earlier boot after each stop, neither command may run a second time.
    for (int request : {FINALIZE_PAUSED, FINALIZE_DESTROYED}) {
        ASSERT_EQ(run(after(request == FINALIZE_PAUSED ? 2 : 3, request)), request);
        change_machine("this-host earlier-boot-id");
    }
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(read_file(root / "calls"), ".\n.\n");
}

// The script changes the file in its place, so twice would be as wrong as never.
TEST_F(Resume, APageAndItsBatchScriptAreOneStep) {
    // Appends to the page it is given as second argument: skipped, it leaves "page-1", and run
    // twice, "page-1 scripted scripted".
    write_file(root / "batch", R"(printf ' scripted' >>"$2")");
    for (const char *machine : {"", "this-host earlier-boot-id"}) {
        bool is_killed = true;
        for (int statements = 0; is_killed; statements++) {
            SCOPED_TRACE(machine + (" after " + std::to_string(statements)));
            fs::remove_all(job.destination);
            fs::create_directories(job.destination);
            job.enqueue();
            std::string body = R"(start "file-list" )";
            // Every capital N in the template is replaced by the page number, so page 2 gets srcid
            // "0000/0002", the output "OUT/2" and the text file "OUT/2.txt".
            for (const char *page : {"1", "2"})
                body += std::regex_replace(
                    R"(srcid "0000/000N" position 0 call 0 0 "OUT/N" "sh -c 'printf page-N >OUT/N'"
                    finalize_batch "images" "N" N position 0 text_file "OUT/N.txt" "N" )",
                    std::regex("N"), page);
            write(body + R"(srcid "null" text_file "OUT/all" "1 2" finish "file-list")",
                  "batch_file \"" + root / "batch" + "\"");
            is_killed = killed_after(statements);
            // The first pass of the outer loop leaves the ticket as it is, so both a plain kill
            // and a reboot are tried at each kill point.
            if (is_killed && *machine)
                change_machine(machine);
            // Without a kill the job is already done, and no second run is started.
            ASSERT_TRUE(!is_killed || run() == 0) << log();
            ASSERT_EQ(read_tree(job.destination), (file_tree{{"1", "page-1 scripted"},
                                                             {"1.txt", "1"},
                                                             {"2", "page-2 scripted"},
                                                             {"2.txt", "2"},
                                                             {"all", "1 2"}}));
        }
    }
}

// Another book's page, or that of the last delivery, which may be the last copy.
TEST_F(Resume, AnOutsideProgramThatFailsCostsNoFileThatStoodThere) {
    // The harshest batch script: it deletes the page it was given and then reports failure.
    write_file(root / "batch", R"(rm "$2"; exit 1)");
    write_file(root / "page", "");
    const std::string batch_file = "batch_file \"" + root / "batch" + "\"";
    // The commands fail in different ways: with half a file written, with nothing written, or by
    // not starting at all. A command that reports success but makes no file, such as "true", must
    // count as failed too.
    const struct {
        const char *statement;
        std::string head;
        int killed_first = 0; // the program, in mid-call
    } cases[] = {
        {R"(call 0 0 "OUT/x" "sh -c 'echo half >OUT/x; exit 1'")"},
        {R"(call 0 0 "OUT/x" "false")"},
        {R"(call 0 0 "OUT/x" "true")"},
        {R"(call 0 0 "OUT/x" "no-such-program")"},
        {R"(call 0 0 "OUT/x" "")"},
        {R"(callpf 0 0 "OUT/x" "true" "OUT/nowhere/par" "")"},
        {R"(callext dstfile="OUT/x" retry=2 prg="sh -c 'echo half >OUT/x; exit 1'";)"},
        {R"(callext dstfile="OUT/x" tmpfile="ROOT/none" prg="true";)"},
        {R"(call 0 0 "OUT/x" "sh -c 'echo half >OUT/x; rm ROOT/die && kill -9 $PPID; exit 1'")", "", 1},
        {R"(start "file-list" finalize_batch "images" "x" 1)", batch_file},
        {R"(start "file-list" srcid "a" call 0 0 "OUT/x" "touch OUT/x" finalize_batch "images" "x" 1)",
         batch_file},
    };
    for (bool collects : {false, true})
        for (const auto &[statement, head, killed_first] : cases) {
            SCOPED_TRACE(statement + std::string(collects ? " collecting errors" : ""));
            finalize_prop.error_collection_mode = collects;
            fs::create_directories(job.destination);
            write_file(job.destination + "/x", "the last copy");
            // The command that kills its parent does so only if it can remove this file. The first
            // run is therefore killed, while in the second rm fails and the command merely exits
            // with 1.
            write_file(root / "die", "");
            job.enqueue();
            write(statement + std::string(R"( text_file "OUT/later" "x")"), head);
            // The count of 99 is beyond the end of the script, so the kill can only come from the
            // command itself.
            ASSERT_TRUE(!killed_first || killed_after(99));
            EXPECT_NE(run(), 0);
            // A run that collects errors may go on to this statement after the failure. Removing a
            // file that isn't there is no error, so one check serves both modes.
            fs::remove(job.destination + "/later");
            EXPECT_EQ(read_tree(job.destination), (file_tree{{"x", "the last copy"}}));
        }
}

// Nobody makes the file again then.
TEST_F(Resume, AJobThatIsGivenUpAfterAKillPutsTheDeliveredFileBack) {
    for (bool resumes : {true, false}) {
        fs::create_directories(job.destination);
        write_file(job.destination + "/x", "the last copy");
        fs::create_directories(job.in_capture("log"));
        write_file(job.in_capture("log/finalize-rem.job-pre"), "delete_file \"" + job.destination + "/x\"\n");
        job.enqueue();
        // Nothing limits this kill to the first time: a run that reached the call again would be
        // killed again. The resumed run below is therefore stopped at the earliest request.
        write(R"(info "a" call 0 0 "OUT/x" "sh -c 'echo half >OUT/x; kill -9 $PPID'")");
        ASSERT_TRUE(killed_after(99));
        // The delivered file was set aside as ".x.old" before the command wrote its half one. Both
        // ways of giving up, a stopped run and a direct restore, must put it back and leave no
        // trace of the other.
        ASSERT_EQ(names_in(job.destination), (std::vector<std::string>{".x.old", "x"}));
        if (resumes)
            EXPECT_EQ(run(after(0, FINALIZE_STOPPED)), FINALIZE_STOPPED);
        else
            finalize_restore_old_files(job.place.capture_path);
        EXPECT_EQ(read_tree(job.destination), (file_tree{{"x", "the last copy"}}));
    }
}

TEST_F(Resume, AScriptThatMakesOtherFilesCostsNoneEither) {
    // Succeeds without touching "x", its second argument. Unlike a call that makes nothing, this
    // is no error, and the old "x" must stay beside the new file.
    write_file(root / "batch", R"(cp "$1" "$9/other")");
    fs::create_directories(job.destination);
    write_file(job.destination + "/x", "the last copy");
    EXPECT_EQ(run(R"(start "file-list" srcid "a" finalize_batch "images" "x" 1 srcid "null")",
                  "batch_file \"" + root / "batch" + "\""),
              0);
    EXPECT_EQ(output("x"), "the last copy");
    EXPECT_THAT(names_in(job.destination), ElementsAre("other", "x"));
}

// It may be writing already.
TEST_F(Resume, ARunWhoseQueueWasTakenOverChangesNothingMore) {
    const std::string ticket = finalize_marker_path(job.id, finalize_marker::job);
    std::string noted;
    // Each ending would do something final or fail: delete the images, finish the job, or move a
    // file that does not exist. All must give FINALIZE_DESTROYED instead.
    for (const char *end :
         {"abort_lock delete_dir \"CAP/images\"", "finish \"file-list\"", "move \"CAP/none\" \"OUT/2\""}) {
        job.enqueue();
        write(R"(start "file-list" text_file "OUT/1" "1" position 9 )" + std::string(end));
        EXPECT_EQ(run([&](int, int position) {
                      if (position == 9) {
                          write_file(KTL_ENV->path_finalize_jobs + "/job-list-host", "other\n");
                          // Read at the moment of the takeover, since only changes made after it
                          // are forbidden.
                          noted = read_file(ticket);
                      }
                      // Zero lets the run go on, so it has to notice the new owner by itself.
                      return 0;
                  }),
                  FINALIZE_DESTROYED)
            << end;
        EXPECT_EQ(read_file(ticket), noted);
        EXPECT_TRUE(fs::exists(job.image_of(1)) && fs::exists(job.in_capture("finalize.job")));
        EXPECT_EQ(output("1"), "1");
        // Otherwise the next round would start with the queue already in the other's hands.
        fs::remove(KTL_ENV->path_finalize_jobs + "/job-list-host");
    }
}

// Meanwhile another one has made the book, and may have deleted its captures.
TEST_F(Resume, AWorkstationThatWasAsleepSparesWhatAnotherHasMade) {
    const std::string host = KTL_ENV->path_finalize_jobs + "/job-list-host";
    // Plays the other workstation in the middle of a command: it takes the queue, delivers a whole
    // "1" and then fails. The usual clean-up after a failure, deleting the output or putting the
    // old one back, would destroy that file.
    write_file(root / "asleep",
               "echo other >'" + host + "'; echo whole >'" + job.destination + "/1'; exit 1");
    // In the third script the takeover happens in a call that succeeds, because touch comes last,
    // and it is the next call that fails on "1".
    for (const char *body :
         {R"(call 0 0 "OUT/1" "sh ROOT/asleep")", R"(callext retry=1 dstfile="OUT/1" prg="sh ROOT/asleep";)",
          R"(call 0 0 "OUT/2" "sh -c 'sh ROOT/asleep; touch OUT/2'" call 0 0 "OUT/1" "false")",
          R"(start "file-list" srcid "a" finalize_batch "images" "1" 1)"}) {
        SCOPED_TRACE(body);
        job.enqueue();
        EXPECT_EQ(run(body, "batch_file \"" + root / "asleep" + "\""), FINALIZE_DESTROYED) << log();
        EXPECT_EQ(output("1"), "whole\n");
        fs::remove(host);
    }
}

TEST_F(Resume, WhatABrokenCopyLeftGoesWhenItsOutputIsWrittenAgain) {
    fs::create_directories(job.destination + "/sub");
    // The first two belong to outputs written below and must go. The third belongs to "other",
    // which this job does not write, and the last lacks the eight characters in the middle, so
    // both stay.
    for (const char *name : {".1.abcdefgh.tmp", "sub/.2.01234567.tmp", ".other.abcdefgh.tmp", ".1.tmp"})
        write_file(job.destination + '/' + name, "");
    fs::create_directories(job.in_capture("log"));
    write_file(job.in_capture("log/finalize-rem.job-pre"),
               "delete_file \"" + job.destination + "/1\"\ndelete_file \"" + job.destination + "/sub/2\"\n");
    EXPECT_EQ(run(R"(text_file "OUT/1" "1" text_file "OUT/sub/2" "2")"), 0);
    EXPECT_THAT(names_in(job.destination), ElementsAre(".1.tmp", ".other.abcdefgh.tmp", "1", "sub/2"));
}

} // namespace
