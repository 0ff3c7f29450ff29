/*
 * Runs the job file functions against real folders under the home of a test environment: taking
 * ids from paths, reserving a capture folder together with its job file, and copying, filling in
 * and renaming definitions. The fixture's tests read the results back from the disk and, where a
 * failure is expected, also compare the texts that arrive through the message port. Failures come
 * from real conditions such as a removed folder or a damaged file, so return codes and what is
 * left on the disk are checked together.
 */
#include "job/job_files.h"

#include "base/files/dir.h"
#include "cfg/ktl_cfg_tools.h"
#include "test-env/environment.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using namespace ktl::test;
using texts = std::vector<std::string>;

struct JobFiles : testing::Test {
    JobFiles() {
        // Members are initialised before this body runs, so env and messages exist by the time the
        // handler is set.
        ktl::ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
    }
    // The default "absent" tells a missing key from an empty value.
    std::string text_of(cstr file, cstr key) const {
        return ktl_cfg_get_str_from_file(dir, file, key, "absent").value();
    }

    // Stays ahead of dir and root: members are initialised in the order of declaration, and both
    // are built from env.home.
    environment env;
    std::string dir = env.home / "definition", root = env.home / "captures";
    texts messages;
};

TEST(JobId, FromPaths) {
    // The last extension alone is cut, so a.b.c gives a.b, and the leading dot of .hidden belongs
    // to the name. The text "none" stands for an empty result.
    const std::pair<const char *, const char *> cases[] = {{"/jobs/1700000000.ktl-job", "1700000000"},
                                                           {"c:\\jobs\\a.b.c", "a.b"},
                                                           {"c:name", "name"},
                                                           {"/name", "/name"},
                                                           {"x/.hidden", ".hidden"},
                                                           {"jobs/ab", "none"}};
    for (auto [path, id] : cases)
        EXPECT_EQ(tvk_ktl_extract_job_id(path).value_or("none"), id) << path;
    EXPECT_EQ(ktl_job_split_job_id("/jobs/1700000000.ktl-job"), "1700000000");
    // A path that ends in a slash has no file name, which gives no id instead of an empty one.
    EXPECT_EQ(ktl_job_split_job_id("/jobs/"), std::nullopt);
}

TEST_F(JobFiles, ProgramsThatCreateJobsAtOnceNeverShareOne) {
    constexpr std::size_t programs = 4, each = 10;
    for (std::size_t program = 0; program < programs; program++)
        if (fork() == 0) {
            // The result is not looked at here: a failed or shared reservation shows up later as
            // fewer than 4 * 10 = 40 entries.
            for (std::size_t job = 0; job < each; job++)
                ktl::reserve_job(root);
            // Ends the child without the exit handlers inherited from the parent and without
            // returning into the test, which would tear down the fixture a second time.
            _exit(0);
        }
    // wait() gives -1 once no child is left, so the folders are counted after the last program has
    // ended.
    while (wait(nullptr) > 0) {
    }
    EXPECT_EQ(dir_list(root)->size(), programs * each);
    EXPECT_EQ(dir_list(KTL_ENV->path_job_files)->size(), programs * each);
}

TEST_F(JobFiles, ReservationPassesOverAJobElsewhereAndLeavesNothingWhenItFails) {
    // Blocks the hundred ids that follow the one just handed out, odd ones by a job file and even
    // ones by a trace in the finalize folder. The first free id is therefore next + 100.
    long next = std::stol(tvk_ktl_create_job_id()) + 1;
    for (long id = next; id < next + 100; id++)
        if (id % 2)
            write_file(ktl::job_file_path(std::to_string(id)), "taken");
        else // by a job that is gone: the clock was set back since
            write_file(KTL_ENV->path_finalize_jobs + '/' + std::to_string(id) + ".finalize-deleted2", "");
    ktl::job_place place = ktl::reserve_job(root).value();
    EXPECT_GE(std::stol(place.job_id), next + 100);
    // The ids that were passed over must not leave folders behind.
    EXPECT_EQ(dir_list(root), texts{place.job_id});

    ktl::abandon_job(place);
    EXPECT_FALSE(file_exists(place.job_file));
    // Without this folder no job file can be written, so the reservation fails and must take back
    // whatever it made under root.
    std::filesystem::remove_all(KTL_ENV->path_job_files);
    EXPECT_FALSE(ktl::reserve_job(root));
    EXPECT_EQ(dir_list(root), texts());
}

TEST_F(JobFiles, ADeletionTakesOnlyWhatIsTheJobsOwn) {
    using enum ktl::job_extent;
    // 17/job comes first because it creates root, which the path through ".." needs to resolve.
    for (const char *made :
         {"17/job", "18/images/0000", "19/log", "19/images/0000", "Documents/job", "../job"})
        std::filesystem::create_directories(root + '/' + made);
    write_file(root + "/18/images/0000/0001", "page");
    // The folder's name must equal the id, and something of the job must lie in it: a job folder
    // as in 17 or a page as in 18. The empty folders of 19 do not count. The last two rows match
    // by text alone and are still refused.
    const std::tuple<const char *, std::string, ktl::job_extent> cases[] = {
        {"17", root + "/17", folder}, {"17", root + "/17//", folder},
        {"18", root + "/18", folder}, // its definition is lost, its pages are not
        {"19", root + "/19", away},   // what a run left where the disk is mounted when it is on
        {"20", root + "/20", away},   {"17", root + "/Documents", file},
        {"17", root, file},           {"17", "", file},
        {"", root + "/", file},       {"..", root + "/..", file}};
    for (const auto &[id, path, extent] : cases)
        EXPECT_EQ(ktl::job_extent_of(id, path), extent) << id << ' ' << path;
}

TEST_F(JobFiles, ADiskThatIsOffIsNoticedWhateverWasLeftInItsPlace) {
    ktl::job_place job = ktl::reserve_job(root).value();
    ASSERT_EQ(tvk_job_write_ktl_job(job.capture_path, job.job_file), 0);
    EXPECT_FALSE(ktl::is_capture_root_off(root));
    // The capture folder itself stays, now with a log and no job, so a check for mere existence
    // would take the disk to be on.
    std::filesystem::remove(job.capture_path + "/job");
    std::filesystem::create_directory(job.capture_path + "/log");
    EXPECT_TRUE(ktl::is_capture_root_off(root));
    std::filesystem::create_directory(dir);
    EXPECT_FALSE(ktl::is_capture_root_off(dir)); // where nothing was captured yet
}

TEST_F(JobFiles, JobFilePointsToItsFolderAndKeepsOtherSymbols) {
    // The dollar sign, quotes, spaces and umlaut must come back unchanged, neither expanded nor
    // cut.
    std::string file = env.home / "1.ktl-job", capture = "/scans/$5 \"rare\" Bücher/1";
    std::unique_ptr<ktl_sym_t> old = ktl_sym_open(file, 0);
    ktl_sym_set(old.get(), 3, "JOB_CONVERTED", "1");
    ASSERT_EQ(ktl_sym_write(old.get()), 0);

    ASSERT_EQ(tvk_job_write_ktl_job(capture, file), 0);
    EXPECT_EQ(ktl::job_capture_path(file), capture);
    EXPECT_EQ(ktl_sym_get_raw(ktl_sym_open(file, 0).get(), "JOB_CONVERTED"), "1");

    EXPECT_EQ(tvk_job_write_ktl_job(capture, env.home / "missing/1.ktl-job"), 1);
    EXPECT_EQ(messages, texts{"ERROR: Write job file. Possible disk full or permission denied"});
    EXPECT_EQ(ktl::job_capture_path(env.home / "missing/1.ktl-job"), std::nullopt);
}

TEST_F(JobFiles, UpdateSetsOnlyWhatIsGivenAndNeverOverwritesADamagedFile) {
    std::filesystem::create_directory(dir);
    EXPECT_EQ(tvk_job_update_job_file(dir, "1", "name", "info"), 0);
    EXPECT_EQ(dir_list(dir), texts());

    ASSERT_EQ(ktl_job_copy_template("book", dir), 0);
    // A null name keeps the template's "book", while the id is set to 17.
    ASSERT_EQ(tvk_job_update_job_file(dir, "17", nullptr, ""), 0);
    EXPECT_EQ(text_of("job", "Job.JobId"), "17");
    EXPECT_EQ(text_of("job", "Job.JobName"), "book");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir, "job", "Job.ShortInfo", ""), "");

    // The update has to stop at a file it cannot parse, since writing it anew would destroy what
    // could still be rescued by hand.
    write_file(dir + "/job", "= damaged");
    EXPECT_EQ(tvk_job_update_job_file_indexe(dir, true, false), 1);
    EXPECT_EQ(read_file(dir + "/job"), "= damaged");
    EXPECT_EQ(messages, texts{"ERROR: open job file"});
}

TEST_F(JobFiles, TemplateIdsCannotLeaveTheTemplatesFolder) {
    // "../job-templates/book" leads back to an existing template and is refused all the same, so
    // the form of the id counts and not just whether the path exists.
    for (const char *id : {"", ".", "..", "../job-templates/book", "book/", "a\\b", "missing"})
        EXPECT_EQ(ktl_job_copy_template(id, dir), 2) << id;
    EXPECT_EQ(dir_list(dir), texts());
    // /dev/null is not a folder, so this fails for root too; the code is 1, against 2 for a bad
    // id.
    EXPECT_EQ(ktl_job_copy_template("book", "/dev/null/job"), 1);
    EXPECT_EQ(messages.back(), "ERROR: create /dev/null/job");
}

TEST_F(JobFiles, AdaptedCopyCarriesItsPageValuesUnderTheNewName) {
    ASSERT_EQ(ktl_job_copy_template("book", dir), 0);
    write_file(dir + "/page-index", R"(book { persistent { string part "II" } })");
    auto store = [](ktl_cfg_t &index) { ktl_cfg_id_set_str(&index.item, "author", "Ann"); };
    std::string previous = "one that it lacks";
    // Each round renames the group that the round before has named: atlas to "Vol. 1", then to
    // "Vol. 2.1", and so on. The first round passes a previous name that the file lacks, and the
    // group must still be found. Dots and quotes matter because a dot also separates the parts of
    // a key.
    for (std::string id : {"atlas", "Vol. 1", "Vol. 2.1", "etc.", "\"a\" b", "book"}) {
        ASSERT_EQ(tvk_job_adapt_templ_files(dir, std::exchange(previous, id), id, store), 0);
        EXPECT_EQ(text_of("page-index", id + ".persistent.part"), "II") << id;
    }
    EXPECT_EQ(text_of("job-index", "author"), "Ann");
}

} // namespace
