// Jobs that come from elsewhere or go there: saved definitions, import and export, the conversion of older
// ones.
#include "base/files/dir.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "img-list/img_list.h"
#include "img-name/name.h"
#include "img-name/page_path.h"
#include "job/convert.h"
#include "job/job_list.h"
#include "job/job_transfer.h"
#include "job/job_work.h"
#include "test-env/environment.h"
#include "test-images/images.h"
#include "test-job/sample_job.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

// Fixture with a home folder, the collected messages and an old job to convert. Tests of import
// and export pass one of the two runners below, which decide whether a copy runs through or is
// stopped on the way.
class JobMoves : public testing::Test {
protected:
    JobMoves() {
        ktl::ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
        // Works on a copy of the templates, so a test that converts or adds some leaves the source
        // tree alone. Files that are already there are overwritten, as fs::copy would otherwise
        // report an error for them.
        fs::copy(KTL_ROOT_DIR "/job-templates", KTL_ENV->path_job_templates,
                 fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    }

    // Creates the missing folders above the file and replaces earlier content. The temporary
    // stream is closed at the end of its statement, so the next call can already read the text.
    static void put(const std::string &file, const std::string &text) {
        fs::create_directories(fs::path(file).parent_path());
        std::ofstream(file) << text;
    }

    // Runs the step in the calling thread and leaves the stop flag alone.
    static bool at_once(const std::function<bool()> &copy, ktl::stop_flag &) { return copy(); }

    // In the copy, after a look at the pages.
    static ktl::copy_runner cancelled() {
        // The first call passes unhindered; from the second on the flag is set before the step
        // runs. The count lives in the lambda, so each call of cancelled() starts again from zero.
        return [runs = 0](const std::function<bool()> &copy, ktl::stop_flag &stop) mutable {
            if (runs++)
                stop.set();
            return copy();
        };
    }

    // Its job file.
    std::string old_job(const std::string &symbols) {
        // Lays out a job in the old form: page lists named after the job, variables in job.info
        // and a numbering script outside the capture. The id atlas comes from the name of the job
        // file. Callers pass JOB_NAME in symbols, without which the conversion fails.
        put(old_capture + "/atlas.file-list", "list");
        put(old_capture + "/atlas.file-list-trace", "trace");
        put(old_capture + "/cmd.init", "version=0\n");
        put(old_capture + "/job.info",
            "version=0\ngroup NameVariables {\n string shelf \"B 12\"\n int year 1570\n}\n");
        put(home + "/old.num",
            "def { int n; }\nexec {\n  if (1) { sprintf(image_name, \"p%d\", image_number); }\n}\n");
        std::string file = KTL_ENV->path_job_files + "/atlas.skv-ktl-job";
        put(file, "version 1\nstring JOB_PATH = \"" + old_capture + "\"\n" + symbols);
        return file;
    }

    // Declared first so that it is built before home is read from KTL_ENV; old_capture in turn
    // needs home.
    ktl::test::environment env;
    std::string home = KTL_ENV->home, old_capture = home + "/old/atlas";
    std::vector<std::string> messages;
};

TEST_F(JobMoves, AKillDuringASaveLeavesOneWholeDefinition) {
    // Twenty files hold just the letter of their version, so a definition mixed from both shows at
    // once when they are strung together.
    for (std::string version : {"a", "b"})
        for (int file = 0; file < 20; file++)
            put(home + '/' + version + '/' + std::to_string(file), version);
    std::string capture = home + "/disk/1700000000";
    // The capture folder does not exist yet. Saving must fail and must not create it, or the
    // definition would land in the place where the disk is mounted.
    EXPECT_EQ(ktl::store_definition(home + "/a", capture, "book"), 1); // its disk is off
    EXPECT_FALSE(fs::exists(capture));
    fs::create_directories(capture + "/job");
    ASSERT_EQ(ktl::store_definition(home + "/a", capture, "book"), 0);
    for (int round = 0; round < 12; round++) {
        pid_t saver = fork();
        // The child saves b and a in turn without end. It leaves the loop by a failed save, with
        // exit code 1, or by the kill.
        while (saver == 0)
            if (ktl::store_definition(home + "/b", capture, "book")
                || ktl::store_definition(home + "/a", capture, "book"))
                _exit(1);
        // The delay grows from 0 to 121 ms over the twelve rounds, so the kill falls into
        // different stages of a save. Each round also starts from whatever the last kill left
        // behind.
        std::this_thread::sleep_for(std::chrono::milliseconds(11 * round)); // any moment will do
        kill(saver, SIGKILL);
        int status = 0;
        waitpid(saver, &status, 0);
        // A child that gave up on an error would have exited normally, and the round would prove
        // nothing.
        ASSERT_TRUE(WIFSIGNALED(status));
        // Asked anew in each round, because a save may have changed which folder holds the current
        // definition. A file that cannot be read adds "?", which matches neither version.
        std::string dir = ktl_cfg_gen_job_files_path(capture).value(), all;
        for (int file = 0; file < 20; file++)
            all += tvk_read_file_to_mem(dir + '/' + std::to_string(file)).value_or("?");
        EXPECT_THAT(all, testing::AnyOf(std::string(20, 'a'), std::string(20, 'b')));
    }
}

TEST_F(JobMoves, TheFinalizePathOfANewJobIsForTheGroupOfTheFolderAbove) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root has two groups at hand";
    constexpr gid_t group = 100;
    const std::string top = ktl_env_get_global_finalize_path(), path = top + "/shelf/book";
    // The owner -1 leaves the owner as it is and changes the group alone.
    ASSERT_EQ(::chown(top.c_str(), uid_t(-1), group), 0);
    put(home + "/a/job-index", "version=0\nstring finalize_path \"" + path + "\"\n");
    fs::create_directories(home + "/disk/1700000000/job");
    ASSERT_EQ(ktl::store_definition(home + "/a", home + "/disk/1700000000", "book"), 0);
    // Both levels are new, so the group has to be handed down from top to shelf and from there to
    // book.
    for (const std::string &folder : {top + "/shelf", path}) {
        struct stat status {};
        ASSERT_EQ(::stat(folder.c_str(), &status), 0) << folder;
        EXPECT_EQ(status.st_gid, group) << folder;
    }
}

TEST_F(JobMoves, AnImportNeverMixesTwoJobs) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    std::string there = home + "/there";
    // Without its job file the job is unknown here, like one brought in from another computer.
    fs::remove(job.job_file);

    // A folder with the same id already stands at the destination and belongs to someone else, so
    // the import has to choose another id.
    put(there + '/' + job.job_id + "/page", "of another job");
    ktl::job_place copy = ktl::import_job(job.capture_path, there, at_once).value();
    EXPECT_NE(copy.job_id, job.job_id);
    EXPECT_EQ(ktl::job_capture_path(copy.job_file), there + '/' + copy.job_id);
    // The new id must also be written inside the copy, or its own definition would still name the
    // old job.
    EXPECT_EQ(ktl_cfg_get_str_from_file(copy.capture_path, "job/job-info", "job_id", ""), copy.job_id);
    EXPECT_EQ(dir_list(there + '/' + job.job_id), std::vector<std::string>{"page"});

    // Importing into the folder where the job already lies keeps its path and its id and writes
    // the job file again. The slash at the end must not make the source look like a different
    // folder.
    EXPECT_EQ(
        ktl::import_job(job.capture_path + '/', fs::path(job.capture_path).parent_path().string(), at_once)
            .value()
            .job_id,
        job.job_id);
    EXPECT_EQ(ktl::job_capture_path(job.job_file), job.capture_path);
    EXPECT_THAT(messages, IsEmpty());

    // A target within the source would make the copy run into itself, so both directions refuse
    // it.
    EXPECT_FALSE(ktl::import_job(job.capture_path, job.capture_path + "/job", at_once));
    EXPECT_FALSE(ktl::export_job(job.capture_path, job.job_id, job.capture_path, at_once));
    EXPECT_THAT(messages,
                ElementsAre("ERROR: Import job\nInvalid argument", "ERROR: Export job\nInvalid argument"));
}

TEST_F(JobMoves, BadPagesAreNamedBeforeACopyIsMade) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    const std::string &capture = job.capture_path, there = home + "/there", stick = home + "/stick";
    {
        // The block closes the list before the job is exported.
        img_list_head_t head;
        std::unique_ptr<file_list_t> list = img_list_create(capture + "/file-list", head);
        file_list_begin(*list);
        for (int page = 1; page <= 4; page++) {
            img_list_entry_t entry{.flag = IMG_FLAG_IMAGE};
            entry.image = page_id(page);
            ASSERT_GT(img_list_add(*list, entry), 0);
            // Page 2 is listed but has no file. Page 3 is cut short below, so 1 and 4 remain whole
            // and the question has to name "2, 3".
            if (page != 2) { // a page that the copy to the stick did not reach
                fs::create_directories(capture + "/images/0000");
                ktl::test::write_jpeg(page_path(capture, page_file::image, page_id(page)));
            }
        }
        ASSERT_EQ(file_list_commit(*list), 0);
    }
    // The file still exists, so looking for its presence would not find this damage.
    fs::resize_file(page_path(capture, page_file::image, page_id(3)), 700);
    std::vector<std::string> questions;
    int answer = 0;
    // Answers by position: the first choice goes on with the copy, the second gives up. The
    // variable is captured by reference, so changing it later changes the reply.
    ktl::ui_port.question = [&](cstr text, const std::vector<ktl::ui_answer> &answers, int) {
        questions.push_back(text.str());
        return answers.at(answer).id;
    };
    EXPECT_TRUE(ktl::export_job(capture, job.job_id, stick, at_once));
    answer = 1;
    EXPECT_FALSE(ktl::import_job(capture, there, at_once));
    // Shows that the question comes before the destination folder is made.
    EXPECT_FALSE(fs::exists(there));
    // Without the list no page can be named, hence a question with a text of its own.
    fs::remove(capture + "/file-list");
    EXPECT_FALSE(ktl::import_job(capture, there, at_once));
    const std::string bad = "These pages are missing or damaged: 2, 3";
    EXPECT_THAT(questions, ElementsAre(bad, bad, "The list of the pages is missing or damaged."));

    // Holds the lock until the test ends, as a scanning program would. The import then stops with
    // a message.
    const auto scanning = img_list_lock(capture);
    EXPECT_FALSE(ktl::import_job(capture, there, at_once));
    EXPECT_THAT(messages, ElementsAre("ERROR: This job is open in another program"));
}

TEST_F(JobMoves, TheCauseOfAFailedCopyIsTold) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    // A link to itself fails with ELOOP for root too, whom file permissions would not stop. The
    // text of that error must reach the message for both directions.
    fs::create_symlink("unreadable", job.capture_path + "/unreadable"); // for root as well
    EXPECT_FALSE(ktl::export_job(job.capture_path, job.job_id, home + "/stick", at_once));
    EXPECT_FALSE(ktl::import_job(job.capture_path, home + "/there", at_once));
    EXPECT_THAT(messages, ElementsAre("ERROR: Export job\nToo many levels of symbolic links",
                                      "ERROR: Import job\nToo many levels of symbolic links"));
}

TEST_F(JobMoves, ANewExportReplacesTheEarlierOneAsAWhole) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    // The export puts the job below a folder named after the workstation, here stick/desk/ and the
    // id.
    std::string stick = home + "/stick", copy = stick + "/desk/" + job.job_id;
    ktl_env_set(nullptr, SYM_STRING, "WORKSTATION_ID", "desk");
    // A missing folder counts as empty, so a lost export fails the comparison instead of throwing.
    auto pages = [&] { return dir_list(copy + "/previews").value_or(std::vector<std::string>()); };
    auto export_to_stick = [&](const ktl::copy_runner &run) {
        return ktl::export_job(job.capture_path, job.job_id, stick, run);
    };
    put(job.capture_path + "/previews/page", "unturned");
    put(job.capture_path + "/previews/page-v0", "version");
    ASSERT_TRUE(export_to_stick(at_once));
    fs::remove(job.capture_path + "/previews/page-v0"); // as purging the versions does
    // The source now has one preview and the earlier export two. A cancelled run must leave those
    // two, neither mixed with the new state nor partly removed.
    EXPECT_FALSE(export_to_stick(cancelled()));
    EXPECT_EQ(pages().size(), 2u);
    EXPECT_TRUE(export_to_stick(at_once));
    // Copying over the old export would have kept page-v0, so this proves that the folder is
    // replaced and not merged.
    EXPECT_THAT(pages(), ElementsAre("page"));
    EXPECT_THAT(messages, IsEmpty());

    // Another workstation, which may have the same name, works on that copy now.
    fs::remove(job.job_file);
    // The import in place turns the export into a job that is worked on. A further export must
    // then refuse to replace it, although the path and the id still agree.
    ASSERT_EQ(ktl::import_job(copy, stick + "/desk", at_once).value().capture_path, copy);
    put(copy + "/previews/later", "its own page");
    EXPECT_FALSE(export_to_stick(at_once));
    // These are "page" and "later": the refused export has touched neither.
    EXPECT_EQ(pages().size(), 2u);
    EXPECT_THAT(messages, ElementsAre("ERROR: " + copy + " is not an earlier export of this job"));
}

TEST_F(JobMoves, AJobThatCannotBeReadIsNotCalledMissing) {
    fs::create_directories(home + "/locked/job");
    // The entry exists but cannot be opened, unlike in home, where there is none. The two cases
    // need different messages, so that nobody takes a damaged job for a missing one.
    fs::create_symlink("job-info", home + "/locked/job/job-info"); // unreadable for root as well
    EXPECT_FALSE(ktl::holds_job(home + "/locked"));
    EXPECT_FALSE(ktl::holds_job(home));
    EXPECT_THAT(messages,
                ElementsAre("ERROR: The job in this folder cannot be read", "ERROR: No job present"));
}

TEST_F(JobMoves, ACancelledImportLeavesNothing) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    EXPECT_FALSE(ktl::import_job(job.capture_path, home + "/there", cancelled()));
    // The destination itself may stay, but it must be empty, and the job list must still hold just
    // the source.
    EXPECT_THAT(dir_list(home + "/there").value(), IsEmpty());
    EXPECT_EQ(job_list_read().size(), 1u);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(JobMoves, ConvertsAnOldJob) {
    std::string file = old_job("string JOB_NAME = \"atlas\"\nint IMAGE_COUNT = 70\nstring NUM_SCRIPT = \""
                               + home + "/old.num\"\n");
    // Points the search for older jobs at the folder where old_job() put its file.
    KTL_ENV->path_500_job_files = KTL_ENV->path_job_files;
    put(ktl_env_get(nullptr, "DEFAULT_KTL_HOTKEY_FILE"), "keys");
    ASSERT_EQ(job_list_read().at(0).status, JOB_STATUS_NEEDS_CONVERT);
    ASSERT_EQ(convert_job(file), 0);

    std::vector<job_summary_t> jobs = job_list_read();
    ASSERT_EQ(jobs.size(), 1u);
    // The id comes from the file name and the 70 images from IMAGE_COUNT.
    EXPECT_EQ(std::tie(jobs[0].job_id, jobs[0].info, jobs[0].version, jobs[0].images),
              std::tuple("atlas", "Converted from KTL 4.xx", "510", 70));
    std::string dir = old_capture + "/job/converted";
    job_definition_t definition = job_definition_read(dir).value();
    // The def section becomes the init part of the function. The exec section becomes its body,
    // with a return of image_name added, since the old script just assigned that variable.
    EXPECT_EQ(definition.functions.at(0).init, "{ int n; }");
    EXPECT_EQ(definition.functions.at(0).body,
              "{\n  if (1) { sprintf(image_name, \"p%d\", image_number); }\n\n  return(image_name);\n}");
    // In the old file shelf lay within the group NameVariables; in the new index it stands at the
    // top level.
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir, "job-index", "shelf", ""), "B 12");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir, "job-index", "finalize_path", ""),
              ktl_env_get_global_finalize_path()); // else its book would go to a folder that nobody chose
    EXPECT_EQ(tvk_read_file_to_mem(dir + "/ktl-hotkeys"), "keys");

    // Stands for scanning after the conversion. Converting again must succeed without building the
    // list anew from the old one, which would lose the later pages.
    put(old_capture + "/file-list", "with later pages");
    EXPECT_EQ(convert_job(file), 0);
    KTL_ENV->path_510_job_files = KTL_ENV->path_job_files;
    fs::remove(dir + "/functions");
    // With 1, a job that is already converted is converted again: the removed functions come back,
    // while the page list stays as it is.
    EXPECT_EQ(convert_all_jobs(1), 0);
    EXPECT_TRUE(fs::exists(dir + "/functions"));
    EXPECT_EQ(tvk_read_file_to_mem(old_capture + "/file-list"), "with later pages");
}

TEST_F(JobMoves, AConvertedJobCanBeFinalizedAtOnceUnderItsName) {
    const std::string numbering =
        "string NUM_SCRIPT = \"" + home + "/old.num\"\nint SCANTOOL_ALWAYS_OPEN = 1\n";
    const std::string dir = old_capture + "/job/converted";
    // The name in job.info wins over JOB_NAME. In the second round job.info and cmd.init are both
    // missing, and the name falls back to "atlas".
    for (std::string name : {"Atlas of 1570", ""}) {
        // Removes the result of the round before, which would otherwise hide a file that this
        // conversion fails to write.
        fs::remove_all(old_capture);
        std::string file = old_job("string JOB_NAME = \"atlas\"\n" + numbering);
        // Has to follow old_job(), which writes its own script to the same file.
        put(home + "/old.num",
            "def { int n; }\nexec { sprintf(image_name, \"%s-p%d\", job_name, image_pos); }\n");
        if (name.empty())
            for (const char *missing : {"/job.info", "/cmd.init"})
                fs::remove(old_capture + missing);
        else
            put(old_capture + "/job.info",
                "version=0\ngroup NameVariables {\n string job_name \"" + name + "\"\n}\n");
        ASSERT_EQ(convert_job(file), 0);
        EXPECT_EQ(messages, std::vector<std::string>());
        EXPECT_TRUE(fs::exists(dir + "/page-index"));
        EXPECT_EQ(ktl_cfg_id_get_int(&ktl_cfg_open_read(dir + "/job-properties")->item,
                                     "JobProperties.ScantoolOpenMode", 0),
                  1);
        std::shared_ptr<name_t> script;
        ASSERT_EQ(name_init_script(dir + "/num-script", "", old_capture, nullptr, script), 0);
        // Runs the converted script as finalizing does. With position 3 the pattern "%s-p%d" gives
        // "Atlas of 1570-p3" in the first round and "atlas-p3" in the second.
        name_exec_script(script.get(), NAME_EXEC_PAGE, "__func_generate_finalize_cmds__", {.pos = 3});
        EXPECT_EQ(name_sym_get_str(*script, "image_name"),
                  (name.empty() ? "atlas" : name) + "-p3.image-extension");
    }
}

// Or its deletion would leave the pages.
TEST_F(JobMoves, AConvertedJobLiesInAFolderOfItsId) {
    std::string file = old_job("string JOB_NAME = \"atlas\"\n"), other = home + "/old/Map of 1570";
    put(old_capture + "/script/old.num", "");
    // Gives the folder a name other than the id; the job file is then rewritten to point there.
    // The conversion has to rename it back to atlas, as the extent "folder" requires a folder
    // named after the id.
    fs::rename(old_capture, other);
    put(file, "version 1\nstring JOB_PATH = \"" + other + "\"\nstring JOB_NAME = \"atlas\"\n");
    // The second pass begins with the new job file removed and the folder already renamed, and
    // must arrive at the same path.
    for (int ignore_converted : {0, 1}) {
        KTL_ENV->path_510_job_files = KTL_ENV->path_job_files;
        EXPECT_EQ(convert_all_jobs(ignore_converted), 0);
        EXPECT_EQ(ktl::job_capture_path(ktl::job_file_path("atlas")), old_capture);
        EXPECT_EQ(ktl::job_extent_of("atlas", old_capture), ktl::job_extent::folder);
        fs::remove(ktl::job_file_path("atlas"));
    }
    EXPECT_FALSE(fs::exists(other));
}

TEST_F(JobMoves, AConversionRenamesNoFolderOfOthersAndMakesNoneForADiskThatIsOff) {
    const std::string shared = home + "/old/shared", job_file = ktl::job_file_path("atlas");
    // Each entry is something that the old job did not make, some of it deep inside images. One is
    // enough to keep the folder's name, while the conversion itself still succeeds.
    for (const char *of_another :
         {"/maps.file-list", "/1790000000/job/job-info", "/letter.odt", "/images/holiday.jpg",
          "/finalized books.ods", "/images/0000/letter.odt"}) {
        std::string file = old_job("string JOB_NAME = \"atlas\"\n");
        fs::rename(old_capture, shared);
        put(shared + of_another, "");
        put(file, "version 1\nstring JOB_PATH = \"" + shared + "\"\nstring JOB_NAME = \"atlas\"\n");
        EXPECT_EQ(convert_job(file), 0) << of_another;
        EXPECT_EQ(ktl::job_capture_path(job_file), shared) << of_another;
        // As an earlier version has renamed it.
        fs::rename(shared, old_capture);
        // Even when its name equals the id, the foreign content limits a deletion to the job file.
        EXPECT_EQ(ktl::job_extent_of("atlas", old_capture), ktl::job_extent::file) << of_another;
        // Moved back so that the next line removes it. Otherwise the next round would mix its job
        // with these leftovers.
        fs::rename(old_capture, shared);
        fs::remove_all(shared);
        fs::remove(job_file);
    }
    std::string file = old_job("string JOB_NAME = \"atlas\"\n");
    fs::remove_all(old_capture);
    // With the folder gone the conversion fails and must not make an empty one in its place.
    EXPECT_EQ(convert_job(file), -1);
    EXPECT_FALSE(fs::exists(old_capture));
}

TEST_F(JobMoves, AConversionThatFailedCanBeRepeated) {
    std::string converted = ktl::job_file_path("atlas");
    // Fails because the job file gives no JOB_NAME.
    EXPECT_EQ(convert_job(old_job("")), -1);
    std::string file = old_job("string JOB_NAME = \"atlas\"\n");
    // A folder where the file job-info belongs makes the conversion fail on the way.
    fs::create_directories(old_capture + "/job/job-info");
    EXPECT_EQ(convert_job(file), -1);
    // No new job file may be left by the failed attempt, so that the job does not pass for
    // converted.
    EXPECT_FALSE(fs::exists(converted));
    fs::remove(old_capture + "/job/job-info");
    // The same call succeeds once the obstacle is gone, so the failed attempt has spoilt nothing
    // that it needs.
    EXPECT_EQ(convert_job(file), 0);
    EXPECT_EQ(ktl::job_capture_path(converted), old_capture);
}

TEST_F(JobMoves, ConvertsOldTemplates) {
    std::string templates = home + "/old-templates";
    // Tells the conversion where the old templates lie.
    ktl_env_set(nullptr, SYM_PATH, "KTL_PATH_JOB_TEMPL", templates);
    put(templates + "/ktl-hotkey/keys", "keys");
    put(templates + "/set", "version 1\nstring SETTINGS = \"dpi:400\"\n");
    // The paths contain variables, one of them defined in this same file, so they must be expanded
    // before the files are copied: SET_TEMPL leads to the file "set" written above.
    put(templates + "/maps.skv-job-templ",
        "version 1\npath DEFAULT_TEMPL_PATH = \"" + templates
            + "\"\npath KTL_HOTKEY_FILE = \"$(KTL_PATH_KTL_HOTKEY_FILES)/keys\"\n"
              "path SET_TEMPL = \"$(DEFAULT_TEMPL_PATH)/set\"\npath NUM_SCRIPT = \""
            + home + "/old.num\"\n");
    // This script has no def section, which the conversion has to accept.
    put(home + "/old.num", "exec { sprintf(image_name, \"m%d\", image_pos); }\n");
    ASSERT_EQ(convert_all_jobs(0), 0);
    // The id of the new template comes from the file name maps.skv-job-templ.
    std::string maps = ktl::job_template_path("maps").value();
    EXPECT_EQ(tvk_read_file_to_mem(maps + "/ktl-hotkeys"), "keys");
    EXPECT_EQ(ktl_cfg_get_str_from_file(maps, "settings", "Ktl.SettingsDefault", ""), "dpi:400");
    EXPECT_EQ(ktl_cfg_get_str_from_file(maps, "job", "Job.JobTemplateId", ""), "maps");
    std::shared_ptr<name_t> script = name_new(maps + "/num-script");
    // Runs the converted script to show that it still works: position 3 in the pattern "m%d" gives
    // "m3", followed by the extension.
    name_exec_script(script.get(), NAME_EXEC_PAGE, "__func_generate_image_names__", {.pos = 3});
    EXPECT_EQ(name_sym_get_str(*script, "image_name"), "m3.image-extension");
}

} // namespace
