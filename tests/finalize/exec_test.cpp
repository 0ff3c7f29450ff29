// The interpreter, on command files written by hand.
#include "common/ktl_env.h"
#include "finalize/create.h"
#include "img-name/img_msg.h"
#include "test-finalize/command_run.h"
#include "test-share/share.h"
#include "test-support/run_tool.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <sstream>

namespace {

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

using Exec = command_run;

// Runs one long job body and compares the whole output tree afterwards, so a statement that leaves
// a stray file fails the test as surely as one that does nothing.
TEST_F(Exec, RunsEveryFileStatement) {
    // The pages have to be read before the run, because move_image takes the first one out of the
    // captures.
    std::string first = read_file(job.image_of(1)), second = read_file(job.image_of(2));
    EXPECT_EQ(run(R"(/* a comment */ start "file-list" multi stray ? job_name
        move_image "images" "a/1.jpg" 1   copy_image "images" "2.jpg" 0x2
        text_file "CAP/note" "one\n" "two\n"   move_file "note" "b/note"   move_file_dst "b/note" "c/note"
        copy "OUT/c/note" "OUT/gone"   move "OUT/2.jpg" "OUT/2.jpg"   delete_file "OUT/gone"   delete_file ""
        echo "x" "OUT/log"  echo append utf8 "y" "OUT/log"  echo "old" "OUT/last"  echo overwrite "new" "OUT/last"
        copy_dir "OUT/c" "OUT/d"   create_dir "OUT/e/f"   delete_empty_dir "OUT"   delete_dir "CAP/never"
        info "all done" finish "file-list")"),
              0);
    EXPECT_EQ(outcome, FINALIZE_READY);
    EXPECT_EQ(read_tree(job.destination), (file_tree{{"2.jpg", second},
                                                     {"a/1.jpg", first},
                                                     {"c/note", "one\ntwo\n"},
                                                     {"d/note", "one\ntwo\n"},
                                                     {"last", "new"},
                                                     {"log", "xy"}}));
    // The copied page stays in the captures, the moved one does not. delete_empty_dir on OUT takes
    // e/f and then e, which is empty by then, but spares the folders that hold files.
    EXPECT_FALSE(fs::exists(job.image_of(1)) || fs::exists(job.destination + "/e"));
    EXPECT_THAT(log(), HasSubstr("ERROR(51.1): line 3 unexpected token 63 ?"));
    EXPECT_THAT(log(), HasSubstr("ERROR(51.2): line 3 unexpected token 20002"));
    // A finished run puts its job file into the log folder and clears the position file, so
    // nothing is left that a later run could resume.
    EXPECT_TRUE(fs::exists(job.in_capture("log/finalize.job")));
    EXPECT_FALSE(fs::exists(job.in_capture("finalize.job"))
                 || fs::exists(job.in_capture("finalize.job.pos")));
}

TEST_F(Exec, RefusesAWrongHead) {
    // A wrong version has a result of its own, 19. The other faults of a head share 22, so the
    // logged line is what tells them apart. The third case shows that a head with nothing but a
    // capture_path is refused.
    const std::tuple<const char *, int, const char *> cases[] = {
        {"finalize_job_file_version 2 head {}", 19, "ERROR(10): Version doesn't match"},
        {"junk eof", 22, "ERROR(7): line 1 expected head"},
        {"finalize_job_file_version 1 head { capture_path \"/c\" }", 22, "ERROR(64): line 1 error in head"},
        {"finalize_job_file_version 1 head { junk }", 22, "ERROR(65): line 1 unexpected token 256"},
        {"finalize_job_file_version 1 head { image_path 3 }", 22, "ERROR(57): line 1 expected string(33)"}};
    for (auto [file, result, line] : cases) {
        write_file(job.in_capture("finalize.job"), file);
        EXPECT_EQ(run(), result) << file;
        EXPECT_THAT(log(), HasSubstr(line));
    }
    // A job without a command file and a job that does not exist are different failures: 18 for
    // the first, 77 for the second.
    fs::remove(job.in_capture("finalize.job"));
    EXPECT_EQ(run(), 18);
    EXPECT_EQ(finalize_exec_job_file("no such job", outcome), 77);
}

TEST_F(Exec, AFailedStatementEndsTheRunAndLeavesNoOutput) {
    // Each case holds a body, the result of the run and a part of the log. /dev/full can be opened
    // but refuses the data, so that case reaches the write error. Where a callext names a tmpfile,
    // the output is copied from there: with ROOT/none missing the statement fails with 43,
    // although its program made OUT/x itself.
    const std::tuple<const char *, int, const char *> cases[] = {
        {R"(move_image "images" 1)", 22, "ERROR(14): line 3 expected string(02)"},
        {R"(start "nothing")", 20, "ERROR(120)"},
        {R"(start "file-list" move_image "images" "x" 9)", 30, "ERROR(84): read src list"},
        {R"(abort_lock)", 7, "ERROR(128)"},
        {R"(copy "CAP/nothing" "OUT/x")", 43, "ERROR(67) copy file"},
        {R"(move "CAP/file-list" "CAP/file-list/x")", 28, "ERROR(66)"},
        {R"(echo "x" "OUT/nowhere/x")", 87, "ERROR(122)"},
        {R"(echo "x" "/dev/full")", 98, "ERROR(98) ERROR: Write file"},
        {R"(call 0 0 "OUT/x" "true")", 43, "ERROR(126)"},
        {R"(call 0 0 "OUT/x" "no-such-program")", 46, "no-such-program: No such file"},
        {R"(call 0 0 "OUT/x" "sh -c 'echo half >OUT/x; echo it broke >&2; exit 3'")", 1, "start\nit broke\n"},
        {R"(callext log=0 dstfile="OUT/x" prg="sh -c 'echo half >OUT/x; kill -9 $$'";)", 1, "ret=1"},
        {R"(callext dstfile="OUT/x" tmpfile="ROOT/none" prg="touch OUT/x";)", 43, "ERROR copy file"},
        {R"(callext prg="true";)", 90, "ERROR(157)"},
        {R"(callpf 0 0 "OUT/x" "true" "OUT/nowhere/par" "")", 88, "ERROR(145)"},
        {R"(start "file-list" finalize_batch "images" "x" 1)", 49, "ERROR(108): missing"}};
    for (auto [body, result, line] : cases) {
        SCOPED_TRACE(body);
        // The text_file behind the failing statement must not be carried out. It would leave
        // OUT/later, which the check for an empty destination would find.
        EXPECT_EQ(run(body + std::string(R"( text_file "OUT/later" "x")")), result);
        EXPECT_EQ(outcome, FINALIZE_ERROR);
        EXPECT_THAT(log(), HasSubstr(line));
        // Covers two rules at once: the half file that a failed program wrote is removed, and no
        // later statement has run.
        EXPECT_THAT(names_in(job.destination), ElementsAre());
        // After a failure the job file stays where it is, unlike after a finished run, so the job
        // can be run again.
        EXPECT_TRUE(fs::exists(job.in_capture("finalize.job")));
    }
}

// Its disk has been unplugged.
TEST_F(Exec, AProgramThatFailsWithoutThePagesIsNotBlamed) {
    // An exit status of 1 otherwise counts as the program's own failure. Here the program first
    // moves the capture folder away, and that loss has to be reported instead.
    EXPECT_EQ(run(R"(call 0 0 "OUT/x" "sh -c 'mv CAP ROOT/away; exit 1'")"), FINALIZE_ERR_NO_CAPTURES);
}

// Covers what a call prepares and clears away around its program: input copies, parameter files,
// repeated attempts and the text the program prints.
TEST_F(Exec, CallsGetTheirFilesAndAttempts) {
    write_file(root / "source", "page");
    // With withext the source is copied to the second name before the program starts. callpf
    // writes its last string into the parameter file. The name with $(x);* has to reach touch as
    // it stands, not expanded by a shell. The program that prints 5000000 bytes would hang on a
    // full pipe if nobody read them.
    EXPECT_EQ(run(R"(
        call unicode 0 0 withext "ROOT/source" "ROOT/in.tif" "OUT/a b" "cp ROOT/in.tif 'OUT/a b'"
        call 0 0 withext "ROOT/source" "ROOT/source" "OUT/same" "cp ROOT/source OUT/same"
        callpf utf8 0 1 "OUT/pf" "cp ROOT/par OUT/pf" "ROOT/par" "-dpi 300"
        call 0 0 "OUT/$(x);*" "touch OUT/$(x);*"
        call 0 0 "OUT/half" "sh -c 'echo ok; echo WARNING: not converted; touch OUT/half'"
        call 0 0 "OUT/loud" "sh -c 'head -c 5000000 /dev/zero | tee OUT/loud >&2'"
        callext statuscheck encoding=utf8 retry=2 dstfile="OUT/third" tmpfile="ROOT/tries" prg="sh" parameter="-c"
            parameter="'echo . >>ROOT/tries; test $(wc -l <ROOT/tries) = 3'")"),
              0);
    EXPECT_EQ(output("a b"), "page");
    EXPECT_EQ(output("pf"), "-dpi 300");
    // Each attempt adds a line to ROOT/tries and the program succeeds at three lines. So retry=2
    // means two attempts after the first, and the tmpfile is not cleared between them.
    EXPECT_EQ(output("third"), ".\n.\n.\n");
    // A warning is kept in exec.log even though its program ended with 0 and the run went on.
    EXPECT_THAT(read_file(job.in_capture("log/exec.log")), HasSubstr(" WARNING: not converted\n"));
    // The copy made for withext is removed after the call. The source must survive, also in the
    // second call, where source and copy have the same name and clearing the copy would delete it.
    EXPECT_TRUE(fs::exists(root / "source") && !fs::exists(root / "in.tif"));
}

// An exit status of 0 is not enough for an output named as an image or PDF: its content is checked
// too. The .TIF case shows that capital letters make no difference, and the empty .txt passes
// because such names are not checked.
TEST_F(Exec, AUselessImageOrPdfIsAFailure) {
    fs::copy_file(job.image_of(1), root / "page");
    const std::pair<const char *, int> cases[] = {
        {R"(call 0 0 "OUT/x.pdf" "sh -c 'echo %PDF-1.4 >OUT/x.pdf'")", FINALIZE_ERR_OUTSIDE_PROGRAM},
        {R"(call 0 0 "OUT/x.TIF" "touch OUT/x.TIF")", FINALIZE_ERR_OUTSIDE_PROGRAM},
        {R"(call 0 0 "OUT/x.jpg" "sh -c 'head -c 500 ROOT/page >OUT/x.jpg'")", FINALIZE_ERR_OUTSIDE_PROGRAM},
        {R"(callext dstfile="OUT/x.jpg" tmpfile="ROOT/t" prg="touch ROOT/t";)", FINALIZE_ERR_OUTSIDE_PROGRAM},
        {R"(callext dstfile="OUT/x.jpg" tmpfile="ROOT/page" prg="true";)", 0},
        {R"(callext retry=1 dstfile="OUT/x.jpg" prg="sh -c 'cp ROOT/second OUT/x.jpg; cp ROOT/page ROOT/second'";)",
         0},
        {R"(call 0 0 "OUT/x.txt" "touch OUT/x.txt")", 0}};
    // The first attempt of the retry case copies this empty file to the output and then puts the
    // whole page in its place. Both attempts exit with 0, so it is the useless image that has to
    // cause the second one, which then finds a whole page.
    write_file(root / "second", "");
    for (auto [body, result] : cases) {
        EXPECT_EQ(run(body), result) << body;
        // A refused output must be gone, not just reported: no name is left after a failure,
        // exactly one after a success.
        EXPECT_EQ(names_in(job.destination).size(), result ? 0u : 1u) << body;
        fs::remove_all(job.destination);
        job.enqueue();
    }
}

TEST_F(Exec, TheOcrToolsGetTheEnvironmentThatTheyNeed) {
    ::setenv("LC_ALL", "C", 1);
    ::unsetenv("OMP_THREAD_LIMIT");
    for (const char *name : {"tesseract", "pdftk"}) {
        write_file(root / name, "#!/bin/sh\necho $LC_ALL $OMP_THREAD_LIMIT >$1\n");
        fs::permissions(root / name, fs::perms::owner_all);
    }
    EXPECT_EQ(run(R"(call 0 0 "OUT/a" "ROOT/tesseract OUT/a" call 0 0 "OUT/b" "ROOT/pdftk OUT/b")"), 0);
    // tesseract gets a thread limit of 1 and keeps LC_ALL=C. pdftk gets C.UTF-8 in place of the C
    // set above, and no thread limit, so its line ends after the first word.
    EXPECT_EQ(output("a") + output("b"), "C 1\nC.UTF-8\n");
}

TEST_F(Exec, TheBatchScriptGetsElevenArguments) {
    // Writes its arguments one to a line into the output, then fails for any page but 0000/0000.
    // So the first statement succeeds and the second, for page 0000/0001, fails after it has
    // already written its output. The text it puts into $4 has to turn up in the log.
    write_file(root / "my batch",
               R"(printf '%s\n' "$@" >"$2"; test $7 = 0000/0000 || { echo torn >"$4"; exit 2; })");
    EXPECT_EQ(
        run(R"(start "file-list" finalize_batch "images" "sub/p 1.txt" 1 finalize_batch_cmd "images" "2" 2)",
            "batch_file \"" + root / "my batch" + "\""),
        1);
    // The folder of the page's copy is not known beforehand, so its path is taken from the first
    // line the script wrote and checked by its beginning and end.
    std::string copy, expected;
    std::getline(std::istringstream(output("sub/p 1.txt")), copy);
    EXPECT_TRUE(copy.starts_with(job.in_capture("tmp/")) && copy.ends_with("/0000/0000")
                && copy != job.image_of(1))
        << copy;
    // The copy lives no longer than the run, even though the run failed.
    EXPECT_FALSE(fs::exists(copy));
    for (const std::string &word :
         std::vector<std::string>{copy, job.destination + "/sub/p 1.txt", job.in_capture("tmp"),
                                  job.in_capture("tmp/finalize-batch.log"), job.place.capture_path,
                                  job.destination, "0000/0000", "UnknownJobName", job.destination + "/sub",
                                  "p 1", KTL_ENV->path_tmp + '/' + job.id + "/finalize-batch-tmp-file"})
        expected += word + '\n';
    // Output 2 is missing although the script had written it, because a failed script's output is
    // removed. The first page's output stays.
    EXPECT_EQ(read_tree(job.destination), (file_tree{{"sub/p 1.txt", expected}}));
    EXPECT_THAT(log(), HasSubstr("torn"));
}

TEST_F(Exec, ScriptsAndOwnFormatsThatWorkInPlaceSpareThePages) {
    const std::string page = read_file(job.image_of(1));
    // Goes on only if its first argument has the same content as the page in the captures, then
    // overwrites that first argument and moves it to the output. It must therefore have been given
    // a copy.
    write_file(root / "batch", R"(cmp "$1" "$5/images/$7" && echo shrunk >"$1" && mv "$1" "$2")");
    // These programs overwrite or move pages they name by their path in the captures, one of them
    // through a parameter file. Each has to meet an unharmed page: b is the full page although the
    // call for a has just shrunk what it found under the same path.
    EXPECT_EQ(run(R"(start "file-list" srcid "0000/0000"
        call 0 0 "OUT/a" "sh -c 'echo shrunk >CAP/images/0000/0000; cat CAP/images/0000/0000 >OUT/a'"
        callpf 0 0 "OUT/b" "sh ROOT/par" "ROOT/par" "mv CAP/images/0000/0000 'OUT/b'"
        call 0 0 "OUT/p" "mv CAP/previews/0000/0000 OUT/p"
        call 0 0 "OUT/c" "ktl-copy CAP/images/0000/0000 OUT/c"
        finalize_batch "images" "d" 1 srcid "null")",
                  "batch_file \"" + root / "batch" + "\""),
              0)
        << log();
    EXPECT_EQ(read_tree(job.destination),
              (file_tree{{"a", "shrunk\n"}, {"b", page}, {"c", page}, {"d", "shrunk\n"}, {"p", page}}));
    // No statement here moves a page by itself, so image and preview must be unchanged after all
    // that the programs did to those paths.
    EXPECT_EQ(read_file(job.image_of(1)), page);
    EXPECT_EQ(read_file(job.in_capture("previews/0000/0000")), page);
}

TEST_F(Exec, AJoinedPdfHasAllPagesThatWentIn) {
    const std::string tmp = KTL_ENV->path_tmp + '/' + job.id, joined = tmp + "/tesseract-mpage.tmp";
    fs::create_directories(tmp);
    // Makes a PDF of one page from each capture. The first two are then joined to ROOT/two, so a
    // join of two and 3 must have three pages.
    for (int page = 1; page <= 3; page++)
        ASSERT_EQ(run_tool({"folpdf", "-outfile", root / std::to_string(page), job.image_of(page)}).status,
                  0);
    ASSERT_EQ(run_tool({"/usr/bin/pdftk", root / "1", root / "2", "output", root / "two"}).status, 0);
    // Drops its first argument before it calls pdftk. With two and 3 as input, the output then has
    // one page instead of three, and the exit status is still 0.
    write_file(root / "lose", "#!/bin/sh\nshift\nfor last; do :; done\npdftk \"$@\"");
    const std::pair<std::string, int> cases[] = {
        {R"(call 0 0 "OUT/x.pdf" "pdftk ROOT/two ROOT/3 output OUT/x.pdf")", 0},
        {R"(call 0 0 "OUT/x.pdf" "sh ROOT/lose ROOT/two ROOT/3 output OUT/x.pdf")", 0}, // not a join
        {R"(call 0 0 "OUT/x.pdf" "ROOT/lose ROOT/two ROOT/3 output OUT/x.pdf")",
         FINALIZE_ERR_OUTSIDE_PROGRAM},
        {"call 0 0 \"OUT/x.pdf\" \"bash '" + tmp + "/title'\"", FINALIZE_ERR_OUTSIDE_PROGRAM},
    };
    // The third case starts the script as a program of its own and needs the right to execute it.
    // The second hands it to sh and does without.
    fs::permissions(root / "lose", fs::perms::owner_all);
    // Delivers a single page where the joined file had two and deletes the joined file as well, so
    // its pages cannot be counted after the program. It uses up ROOT/1.
    write_file(tmp + "/title", "mv " + root / "1" + " " + job.destination + "/x.pdf; rm '" + joined + "'");
    for (const auto &[body, result] : cases) {
        // The last case deletes this file, and a job may clear its folder, so each round lays it
        // down anew with two pages.
        fs::copy_file(root / "two", joined, fs::copy_options::overwrite_existing);
        EXPECT_EQ(run(body), result) << body << log();
        fs::remove_all(job.destination);
        job.enqueue();
    }
}

// A page that is damaged after its statement has succeeded is noticed only by a check at the end
// of the run, whether or not the job was to be deleted.
TEST_F(Exec, ADamagedOutputIsFoundAtTheEndAndMadeAnew) {
    for (int delete_job : {FINALIZE_KEEP_JOB, FINALIZE_THEN_DELETE}) {
        scanned_job book(root / std::to_string(delete_job), 3);
        const std::string page = read_file(book.image_of(2)), file = book.destination + "/book-0002.jpg";
        write_file(root / "batch", "true");
        book.definition.finalize_batch = root / "batch";
        book.use_formats({"image"});
        book.enqueue({.delete_job = delete_job});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        // Called between statements with the progress so far. At position 2 the second page is
        // already delivered, and it is cut to 500 bytes. Returning 0 lets the run go on.
        auto cut = [&](int, int position) {
            if (position == 2)
                fs::resize_file(file, 500);
            return 0;
        };
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome, cut), FINALIZE_ERR_DAMAGED_OUTPUT);
        // The capture must outlast the failure even with FINALIZE_THEN_DELETE, because the next
        // run makes the damaged page anew from it.
        EXPECT_TRUE(fs::exists(book.image_of(2)));
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0);
        EXPECT_TRUE(read_file(file) == page);
    }
}

TEST_F(Exec, WhatAScriptHasLeftRunningEndsBeforeTheCapturesGo) {
    scanned_job book(root / "late", 2);
    // The script itself returns at once. What it leaves in the background overwrites the finished
    // page a second later, and timeout ends it after 9 seconds at the latest.
    write_file(root / "batch", R"(timeout 9 sh -c 'sleep 1; echo now; echo cut >"$0"' "$2" &)");
    book.definition.finalize_batch = root / "batch";
    book.use_formats({"image"});
    book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
    ASSERT_EQ(finalize_create_job_file(book.id), 0);
    int result = FINALIZE_PAUSED; // also while it waits for the script
    // Each round resumes the paused job with twice as many turns: 5, 10, 20 and so on. This puts
    // pauses into the statements and into the wait for the script, and the loop still comes to an
    // end.
    for (int statements = 5; result == FINALIZE_PAUSED; statements *= 2)
        result = finalize_exec_job_file(book.id, outcome, after(statements));
    EXPECT_EQ(result, FINALIZE_ERR_DAMAGED_OUTPUT);
    EXPECT_TRUE(fs::exists(book.image_of(1)) && fs::exists(book.image_of(2)));
}

TEST_F(Exec, WhatAnEarlierFinalizeHasLeftRunningEndsBeforeTheCapturesGo) {
    scanned_job book(root / "again", 2);
    const std::string go = root / "go";
    // Waits in the background for the go file and then spoils the output. It also stops once the
    // test's folder has gone, so it cannot outlive the test for long.
    write_file(root / "batch", "(until test -e " + go + " || ! test -e " + root.path()
                                   + "; do sleep 0.05; done; echo cut >\"$2\") &");
    book.definition.finalize_batch = root / "batch";
    book.use_formats({"image"});
    // The first round keeps the job and ends well while its scripts still wait. The second asks
    // for deletion and has to find the damage that the scripts of the first do to its new files.
    for (const auto &[delete_job, result] :
         {std::pair(FINALIZE_KEEP_JOB, 0), {FINALIZE_THEN_DELETE, FINALIZE_ERR_DAMAGED_OUTPUT}}) {
        book.enqueue({.delete_job = delete_job});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        // Only in the second round does the 100th turn create the go file. If the run did not wait
        // for the earlier scripts, it would end before that and delete the captures.
        const auto release = [&, turns = 0](int, int) mutable {
            if (result != 0 && ++turns == 100) // more than it has statements: it waits
                write_file(go, "");
            return 0;
        };
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome, release), result);
        // After the first round the ticket says that uploads are pending, since scripts are still
        // at work on the output. After the failed second round it no longer does.
        EXPECT_EQ(finalize_read_ticket(book.id, finalize_marker::job)->uploads, result == 0)
            << "nobody may delete the job yet";
        // From here on the job's own script leaves nothing behind, so the damage in the second
        // round can come only from scripts of the first.
        write_file(root / "batch", "true"); // it was corrected
    }
    EXPECT_TRUE(fs::exists(book.image_of(1)) && fs::exists(book.image_of(2)));
    EXPECT_FALSE(fs::exists(book.in_capture("log/left-running")))
        << "its number may be another program's soon";
}

TEST_F(Exec, TheCapturesStayWhileAScriptStillRuns) {
    scanned_job book(root / "busy", 2);
    // Runs as long as the test's folder exists, so no wait within the test can see it end.
    write_file(root / "batch", "while test -e " + root.path() + "; do sleep 0.1; done &");
    book.definition.finalize_batch = root / "batch";
    book.use_formats({"image"});
    book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
    ASSERT_EQ(finalize_create_job_file(book.id), 0);
    // Shortens the wait, which has to run out here. The run then ends with 0 and FINALIZE_READY,
    // but gives up the deletion that was asked for.
    finalize_prop.script_patience = std::chrono::seconds(1);
    EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0);
    EXPECT_EQ(outcome, FINALIZE_READY);
    EXPECT_TRUE(fs::exists(book.image_of(1)) && fs::exists(book.image_of(2)));
}

TEST_F(Exec, AnUploadThatAPowerCutMayHaveCutKeepsTheCaptures) {
    const struct {
        const char *what;
        bool in_this_run;
        int selection;
        bool is_in_doubt;
    } cases[] = {
        {"in this run", true, FINALIZE_ALL_IMAGES, true},
        {"in an earlier one, and this uploads all again", false, FINALIZE_ALL_IMAGES, false},
        {"a part of the book is no reason to delete it", true, FINALIZE_MARKED_IMAGES, false},
    };
    // The note of a script from before a restart is laid down either before the run or in its
    // pause. Only in the pause may it concern pages this run has already delivered; a run that
    // starts later uploads them all again.
    for (int number = 0; const auto &[what, in_this_run, selection, is_in_doubt] : cases) {
        SCOPED_TRACE(what);
        scanned_job book(root / std::to_string(number++), 3);
        for (int page : {1, 2, 3})
            book.change_entry(page, [](img_list_entry_t &entry) { entry.uflags = IMG_UFLAG_MARKED; });
        write_file(root / "batch", "true");
        book.definition.finalize_batch = root / "batch";
        book.use_formats({"image"});
        const bool deletes = selection == FINALIZE_ALL_IMAGES;
        book.enqueue(
            {.selection = selection, .delete_job = deletes ? FINALIZE_THEN_DELETE : FINALIZE_KEEP_JOB});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        // Imitates what a run notes about a script that is still going, under a boot id that is
        // not the present one. Such a script cannot be waited for any more, and whether it
        // finished is unknown.
        auto cut = [&] { write_file(book.in_capture("log/left-running"), "earlier-boot-id 4711"); };
        if (!in_this_run)
            cut();
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome, after(12)), FINALIZE_PAUSED);
        if (in_this_run)
            cut();
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0);
        // The captures go only in the second case. In the first the doubt keeps them, in the third
        // the job was never to be deleted.
        EXPECT_EQ(fs::exists(book.place.capture_path), is_in_doubt || !deletes);
        EXPECT_EQ(finalize_read_ticket(book.id, finalize_marker::job)->uploads, is_in_doubt);
    }
}

TEST_F(Exec, WhereFilesAreUploadedLaterTheCapturesStay) {
    const share server("", {"-type=rclone"});
    scanned_job book(root / "uploaded", 2);
    book.definition.image_path = server.path() + "/book";
    book.use_formats({"image"});
    // Writing to such a share is no proof that the files have arrived. So even the round that asks
    // for deletion ends with 0, keeps captures and job file, and marks the ticket as uploading.
    for (int delete_job : {FINALIZE_KEEP_JOB, FINALIZE_THEN_DELETE}) {
        book.enqueue({.delete_job = delete_job});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0);
        EXPECT_EQ(outcome, FINALIZE_READY);
        EXPECT_EQ(names_in(server / "book").size(), 2u);
        EXPECT_TRUE(fs::exists(book.image_of(1)) && fs::exists(book.place.job_file));
        EXPECT_TRUE(finalize_read_ticket(book.id, finalize_marker::job)->uploads);
    }
}

TEST_F(Exec, APausedRunDoesNothingTwice) {
    // Repeating a statement would show: delete_file or delete_dst_dir would take the page moved to
    // OUT/1, and echo and the call each add a letter to OUT/count.
    write(R"(delete_file "OUT/1" start "file-list" delete_dst_dir "OUT" move_image "images" "1" 1
             echo append "e" "OUT/count" call 0 0 "OUT/c" "sh -c 'printf c | tee OUT/c >>OUT/count'"
             position 3 move_image "images" "2" 2 finish "file-list")");
    // Resumes the same job again and again, with no turn at first and one more each time, so that
    // pauses fall on different places of the job.
    for (int statements = 0; statements <= 9; statements++)
        ASSERT_EQ(run(after(statements)), FINALIZE_PAUSED);
    std::pair<int, int> progress;
    // The comma stores the progress and then returns 0, which lets the run go to its end. The last
    // position reported is the 3 set by the position statement.
    EXPECT_EQ(run([&](int total, int position) { return progress = {total, position}, 0; }), 0);
    EXPECT_EQ(progress, std::pair(4, 3));
    EXPECT_THAT(names_in(job.destination), ElementsAre("1", "2", "c", "count"));
    // One letter from echo and one from the program. A repeated append would give eec, a repeated
    // call ecc.
    EXPECT_EQ(output("count"), "ec");
}

TEST_F(Exec, AStoppedRunStartsAfresh) {
    write(R"(info "one" info "two")");
    // A stop differs from a pause in what it leaves: job file and position are both removed, so
    // there is nothing to resume.
    EXPECT_EQ(run(after(1, FINALIZE_STOPPED)), FINALIZE_STOPPED);
    EXPECT_FALSE(fs::exists(job.in_capture("finalize.job"))
                 || fs::exists(job.in_capture("finalize.job.pos")));
}

TEST_F(Exec, AMoveThatWasDoneButNotNotedKeepsThePage) {
    write(R"(start "file-list" position 0 move_image "images" "1" 1 move_image "images" "2" 2)");
    const file_tree pages = {{"1", read_file(job.image_of(1))}, {"2", read_file(job.image_of(2))}};
    // Three statements are done by then: start, position and the first move. Renaming the second
    // page by hand gives the state after a kill between a move and the note of it.
    ASSERT_TRUE(killed_after(3));
    fs::rename(job.image_of(2), job.destination + "/2");
    EXPECT_EQ(run(), 0);
    // The resumed run finds the source gone and the output there, and takes the move for done
    // instead of failing.
    EXPECT_THAT(log(), HasSubstr("move ready >" + job.image_of(2)));
    EXPECT_EQ(read_tree(job.destination), pages);
    job.enqueue(); // a new request: the page is simply missing, and what stands there is another's
    EXPECT_EQ(run(R"(start "file-list" move_image "images" "1" 1)"), FINALIZE_ERR_MOVE);
}

TEST_F(Exec, AnAppendThatWasDoneButNotNotedIsNotDoubled) {
    // What the file holds after the kill, and in the end.
    const std::pair<const char *, const char *> cases[] = {{"one;", "one;one;"},
                                                           {"one;on", "one;one;"},
                                                           {"one;one;", "one;one;"},
                                                           {"one;one;other;", "one;one;other;"},
                                                           {"one;other;", "one;other;one;"}};
    // The second append must add just what is missing: nothing after one;one; and only the rest
    // after one;on. Text from another writer does not mislead it: in one;other; the second one; is
    // still missing, in one;one;other; it is there.
    for (auto [left, whole] : cases) {
        fs::remove_all(job.destination);
        job.enqueue();
        write(R"(echo append "one;" "OUT/list" echo append "one;" "OUT/list")");
        ASSERT_TRUE(killed_after(1));
        // Kept so that it can be put back after the second append. The job then believes that only
        // the first one was done, whatever the file holds.
        std::string first_done = read_file(job.in_capture("finalize.job.pos"));
        ASSERT_TRUE(killed_after(2));
        ASSERT_EQ(output("list"), "one;one;");
        write_file(job.in_capture("finalize.job.pos"), first_done);
        write_file(job.destination + "/list", left);
        EXPECT_EQ(run(), 0);
        EXPECT_EQ(output("list"), whole) << left;
    }
}

TEST_F(Exec, HalfAFileOfARepeatedCallIsNotTakenForDone) {
    // Kills its parent, the interpreter, between half and whole, but only if ROOT/die can be
    // removed. In the first run that file is missing, so the program goes through.
    write(
        R"(call 0 0 "OUT/x" "sh -c 'printf half >OUT/x; rm ROOT/die && kill -9 $PPID; printf whole >OUT/x'" info "")");
    ASSERT_EQ(run(after(2)), FINALIZE_PAUSED);
    // With its output gone, the call has to be done again by the resumed run, and this time
    // ROOT/die makes it fatal.
    fs::remove(job.destination + "/x");
    write_file(root / "die", "");
    // The statement runs in a child process, so the kill does not end the test. What the child did
    // to files remains: ROOT/die is gone, and the last run can finish.
    EXPECT_EXIT(run(), testing::KilledBySignal(SIGKILL), "");
    write_file(job.destination + "/x", "half");
    EXPECT_EQ(run(), 0);
    EXPECT_EQ(output("x"), "whole");
}

// What happens to the folder of the outputs while a job is finalized and deleted, after two of its pages.
TEST_F(Exec, ThePagesAreDeletedOnlyWhenTheBookIsThere) {
    auto in_book = [](const scanned_job &book, const char *name) { return book.destination + '/' + name; };
    auto unmount = [](const std::string &folder) { // the place where a disk was mounted is an empty folder
        fs::rename(folder, folder + "-away");
        fs::create_directory(folder);
    };
    const int gone = FINALIZE_ERR_NO_DESTINATION;
    // Each blow has two results, since a resumed run can repair some losses. A page carried off in
    // mid-run is missing at the end, but after a pause it is made again from its capture. A lost
    // destination is an error both times.
    const struct {
        const char *what;
        std::function<void(const scanned_job &)> strike;
        int in_mid_run, in_a_pause;
    } cases[] = {
        {"folder deleted", [](auto &book) { fs::remove_all(book.destination); }, gone, gone},
        {"folder replaced", [&](auto &book) { unmount(book.destination); }, gone, gone},
        {"finalize path gone", [](auto &book) { fs::rename(book.out, book.out + "-away"); }, gone, gone},
        {"share unmounted", [&](auto &book) { unmount(book.out); }, gone, gone},
        {"folder of a format deleted", [&](auto &book) { fs::remove_all(in_book(book, "preview")); }, gone,
         gone},
        {"page carried off", [&](auto &book) { fs::remove(in_book(book, "book-0001.jpg")); },
         FINALIZE_ERR_MISSING_FILES, 0},
        {"page cut short", [&](auto &book) { fs::resize_file(in_book(book, "book-0001.jpg"), 500); },
         FINALIZE_ERR_DAMAGED_OUTPUT, FINALIZE_ERR_DAMAGED_OUTPUT},
        {"text emptied", [&](auto &book) { fs::resize_file(in_book(book, "1.txt"), 0); },
         FINALIZE_ERR_DAMAGED_OUTPUT, 0},
        {"two names for one page",
         [&](auto &book) {
             // Both names now lead to one file, so the second page's own content is lost although
             // two whole images seem to be there.
             fs::remove(in_book(book, "book-0002.jpg"));
             fs::create_hard_link(in_book(book, "book-0001.jpg"), in_book(book, "book-0002.jpg"));
         },
         FINALIZE_ERR_DOUBLE_NAME, FINALIZE_ERR_DOUBLE_NAME},
        {"share back with other inode numbers",
         [](auto &book) {
             // Same names and contents, but new files and folders. In mid-run that counts as
             // another destination, after a pause it is accepted.
             fs::rename(book.out, book.out + "-away");
             fs::copy(book.out + "-away", book.out, fs::copy_options::recursive);
         },
         gone, 0},
    };
    for (int number = 0; const auto &[what, strike, in_mid_run, in_a_pause] : cases) {
        for (bool pauses : {false, true}) {
            SCOPED_TRACE(what + std::string(pauses ? " in a pause" : " in mid-run"));
            scanned_job book(root / std::to_string(number++), 3);
            book.definition.text_files = {.on = true, .file = "%d(page_number).txt", .entry = "text"};
            book.use_formats({"image", "preview"});
            book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
            ASSERT_EQ(finalize_create_job_file(book.id), 0);
            bool struck = false;
            int result = finalize_exec_job_file(book.id, outcome, [&](int, int position) {
                // The order of the two tests matters: struck is not touched before position 2, and
                // from then on exchange lets just one turn through. Without it a later turn would
                // strike or pause again.
                if (position < 2 || std::exchange(struck, true))
                    return 0;
                if (!pauses)
                    strike(book);
                return pauses ? FINALIZE_PAUSED : 0;
            });
            if (pauses) {
                ASSERT_EQ(result, FINALIZE_PAUSED);
                strike(book);
                // Taken after the blow. Where the destination counts as gone, the resumed run must
                // not write anything into what it finds there.
                const file_tree left = read_tree(book.out);
                result = finalize_exec_job_file(book.id, outcome);
                EXPECT_TRUE(in_a_pause != gone || read_tree(book.out) == left);
            }
            EXPECT_EQ(result, pauses ? in_a_pause : in_mid_run);
            // A failed run keeps all three captures, a successful one has deleted them. The 9
            // files of a success are three pages, each with an image, a preview and a text.
            EXPECT_EQ(names_in(book.in_capture("images")).size(), result ? 3u : 0u);
            EXPECT_TRUE(result || names_in(book.destination).size() == 9);
        }
    }
}

// A colleague tidies up, or the server loses a file.
TEST_F(Exec, OnlyAPageScriptMayCarryFilesOffWhoseCapturesThenGo) {
    // Carries off the whole output folder when the script is called for the third page. A file
    // lost earlier is then hidden among those that were moved, and must still keep the captures.
    const std::string all_at_last = "if test $7 = 0000/0002; then mv \"$6\"/* ROOT/away; fi";
    const struct {
        const char *what;
        std::string script;
        bool loses_page, pauses; // the first page; before the third
        int result;
        bool captures_go;
    } cases[] = {
        {"nothing is lost", "true", false, false, 0, true},
        {"a file is lost", "true", true, false, 0, false},
        {"and then a pause", "true", true, true, 0, false},
        {"a file is lost, without a script", "", true, false, FINALIZE_ERR_MISSING_FILES, false},
        {"each page is carried off", "mv \"$2\" ROOT/away", false, false, 0, true},
        {"also with a pause", "mv \"$2\" ROOT/away", false, true, 0, true},
        {"all with the last page", all_at_last, false, false, 0, true},
        {"all with the last page, after a pause", all_at_last, false, true, 0, true},
        {"a file is lost before that", all_at_last, true, false, 0, false},
        {"a file is lost before that, and then a pause", all_at_last, true, true, 0, false},
        {"in the background", "(sleep 0.2; mv \"$2\" ROOT/away) &", false, false, 0, true},
    };
    // A page counts as carried off only if its script took it. The same absence caused from
    // outside keeps the captures, and without any page script it is an error.
    for (int number = 0; const auto &[what, script, loses_page, pauses, result, captures_go] : cases) {
        SCOPED_TRACE(what);
        scanned_job book(root / std::to_string(number++), 3);
        fs::create_directories(root / "away");
        // ROOT in the table stands for this test's folder and is filled in here, because the
        // script file is written directly.
        write_file(root / "batch", std::regex_replace(script, std::regex("ROOT"), root.path()));
        book.definition.finalize_batch = script.empty() ? "" : root / "batch";
        book.use_formats({"image"});
        book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        // fs::remove just returns false for a file already gone, so further turns at position 1 do
        // nothing. A pause at position 2 comes before the third page.
        int ended = finalize_exec_job_file(book.id, outcome, [&](int, int position) {
            if (loses_page && position == 1)
                fs::remove(book.destination + "/book-0001.jpg");
            return pauses && position == 2 ? FINALIZE_PAUSED : 0;
        });
        if (pauses) {
            ASSERT_EQ(ended, FINALIZE_PAUSED);
            ended = finalize_exec_job_file(book.id, outcome);
        }
        EXPECT_EQ(ended, result);
        EXPECT_EQ(fs::exists(book.place.capture_path), !captures_go);
        // If the run ends well but the captures stay, the ticket marks the deletion as still
        // waiting. After a failure it does not.
        EXPECT_EQ(finalize_read_ticket(book.id, finalize_marker::job)->uploads, !captures_go && !result);
    }
}

// Who was told to delete the job once its files are on the server would lose the page.
TEST_F(Exec, AFileThatHasGoneIsNotTakenForOneThatIsUploadedLater) {
    const struct {
        const char *what, *script;
        int selection;
        bool loses_page;
        int delete_job = FINALIZE_KEEP_JOB;
    } cases[] = {
        {"nothing is lost", "", FINALIZE_ALL_IMAGES, false},
        {"a file is lost", "", FINALIZE_ALL_IMAGES, true},
        {"beside a page script", "true", FINALIZE_ALL_IMAGES, true},
        {"of a part of the book", "", FINALIZE_MARKED_IMAGES_NORMAL, true},
        {"of a job that was to go", "true", FINALIZE_ALL_IMAGES, true, FINALIZE_THEN_DELETE},
    };
    // For a job that is kept, a lost page is no failure: the run ends with 0 and the ticket
    // carries the news.
    for (int number = 0; const auto &[what, script, selection, loses_page, delete_job] : cases) {
        SCOPED_TRACE(what);
        scanned_job book(root / std::to_string(number++), 3);
        for (int page : {1, 2, 3})
            book.change_entry(page, [](img_list_entry_t &entry) { entry.uflags = IMG_UFLAG_MARKED; });
        write_file(root / "batch", script);
        book.definition.finalize_batch = *script ? root / "batch" : "";
        book.use_formats({"image"});
        book.enqueue({.selection = selection, .delete_job = delete_job});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        auto lose = [&](int, int position) {
            if (loses_page && position == 1)
                fs::remove(book.destination + "/book-0001.jpg");
            return 0;
        };
        EXPECT_EQ(finalize_exec_job_file(book.id, outcome, lose), 0);
        EXPECT_EQ(outcome, FINALIZE_READY);
        const auto ticket = finalize_read_ticket(book.id, finalize_marker::job);
        // The two flags must not be mixed up. A lost file sets gone, while uploads is set only
        // where a deletion was asked for and held back. Otherwise somebody would wait for an
        // upload that never comes and then delete the job.
        EXPECT_EQ(ticket->gone, loses_page);
        EXPECT_EQ(ticket->uploads, delete_job != FINALIZE_KEEP_JOB);
    }
}

TEST_F(Exec, AMissingFinalizePathIsNotMade) {
    fs::remove_all(job.out);
    const std::string share = root / "share";
    // The first path lies in a folder that was just removed, the second in one that never existed.
    // The check is on the top folder, so a run that creates parents on the way is caught too.
    for (auto [path, top] : {std::pair(job.definition.image_path, job.out), {share + "/book", share}}) {
        job.definition.image_path = path;
        job.save();
        job.enqueue();
        ASSERT_EQ(finalize_create_job_file(job.id), 0);
        EXPECT_EQ(run(), FINALIZE_ERR_NO_DESTINATION);
        EXPECT_FALSE(fs::exists(top));
    }
}

TEST_F(Exec, NothingStaysInTheEmptyFolderWhereADiskWasMounted) {
    // The program moves the real output folder away and writes into an empty one in its place, as
    // if a disk had gone. That file has to be removed again, and move_log_files must not lead to
    // the deletion of the captures.
    EXPECT_EQ(run(R"(move_log_files start "file-list"
                     call 0 0 "OUT/1" "sh -c 'mv OUT ROOT/disk; mkdir OUT; touch OUT/1'")"),
              FINALIZE_ERR_NO_DESTINATION);
    EXPECT_TRUE(fs::is_empty(job.destination));
    EXPECT_TRUE(fs::exists(job.image_of(1)));
}

TEST_F(Exec, AServerThatReturnsDuringAProgramKeepsThePageThatStandsThere) {
    const std::string out = job.destination, server = root / "server";
    for (const char *statement :
         {R"(call 0 0 "OUT/1" "sh ROOT/program")", R"(finalize_batch "images" "1" 1)"})
        for (const char *status : {"0", "1"}) {
            // All three folders have changed places in the round before, so each combination of
            // statement and exit status starts from nothing.
            for (const std::string &folder : {out, server, root / "below"})
                fs::remove_all(folder);
            job.enqueue();
            fs::create_directory(server);
            write_file(server + "/1", "of an earlier delivery");
            ::usleep(20'000); // until its disk tells another time
            // While the program runs, OUT is moved away and the server's folder takes its place.
            // OUT/1 is then a file of an earlier delivery that this job did not make.
            write_file(root / "program",
                       "mv " + out + ' ' + root / "below; mv " + server + ' ' + out + "; exit " + status);
            // The run must fail with either exit status, but the usual removal of a failed
            // statement's output must not touch the file that has appeared.
            EXPECT_NE(run(R"(start "file-list" )" + std::string(statement) + R"( finish "file-list")",
                          "batch_file \"" + root / "program" + "\""),
                      0);
            EXPECT_EQ(output("1"), "of an earlier delivery") << statement << status;
        }
}

TEST_F(Exec, CollectedErrorsBecomeMessagesAndSaveTheCaptures) {
    finalize_prop.error_collection_mode = 1;
    // In this mode a failed call does not end the run, so OUT/3 is still made. abort_lock, which
    // gives 7 elsewhere, then ends with the collected errors, and the delete_dir behind it must
    // not take the pages.
    EXPECT_EQ(run(R"(start "file-list" srcid "0000/0001" call 0 0 "OUT/1" "sh -c 'echo too dark; false'"
                     srcid "null" call 0 0 "OUT/2" "sh -c 'echo of no page; false'" call 0 0 "OUT/3" "touch OUT/3"
                     abort_lock delete_dir "CAP/images")"),
              FINALIZE_ERR_COLLECTED);
    EXPECT_THAT(names_in(job.destination), ElementsAre("3"));
    // The srcid before a call decides which page its message is stored under. What the second
    // program prints comes after srcid null and belongs to no page.
    EXPECT_THAT(tvk_usr_msg_read_history(job.place.capture_path, "0000/0001").value_or(""),
                HasSubstr("too dark"));
    EXPECT_TRUE(fs::exists(job.image_of(1)));
    EXPECT_EQ(run(), FINALIZE_ERR_COLLECTED) << "a resumed run has to try the failed calls again";
}

TEST_F(Exec, TheCaptureFolderGoesOnlyAfterAWholeCopy) {
    // A folder stands where the copy of the second page would go, so the log cannot be copied
    // whole. The run still ends with 0, but the captures have to stay.
    fs::create_directories(job.destination + "/log/images/0000/0001"); // in the way of a page
    EXPECT_EQ(run("move_log_files"), 0);
    EXPECT_TRUE(fs::exists(job.image_of(2)));

    fs::remove_all(job.destination);
    std::string page = read_file(job.image_of(2));
    // The second statement fails on purpose, to show what becomes of the captures when the run
    // ends with an error after move_log_files.
    write(R"(move_log_files start "nothing")");
    EXPECT_EQ(run(after(1)), FINALIZE_PAUSED);
    ASSERT_TRUE(fs::exists(job.image_of(2))) << "a paused job has to be able to go on";
    // The result 20 is that of the failed start. The copy was whole, so the capture folder goes at
    // the end of the run all the same, not at the statement itself, as the pause before has shown.
    EXPECT_EQ(run(), 20);
    EXPECT_EQ(output("log/images/0000/0001"), page);
    EXPECT_FALSE(fs::exists(job.place.capture_path));
}

} // namespace
