// Jobs that come from elsewhere or go there: saved definitions, import and export, the conversion of older
// ones.
#include "base/files/dir.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "job/convert.h"
#include "job/job_list.h"
#include "job/job_transfer.h"
#include "job/job_work.h"
#include "test-env/environment.h"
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

class JobMoves : public testing::Test {
protected:
    JobMoves() {
        ktl::ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
        fs::copy(KTL_ROOT_DIR "/job-templates", KTL_ENV->path_job_templates,
                 fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    }

    static void put(const std::string &file, const std::string &text) {
        fs::create_directories(fs::path(file).parent_path());
        std::ofstream(file) << text;
    }

    static bool at_once(const std::function<bool()> &copy, ktl::stop_flag &) { return copy(); }

    // Its job file.
    std::string old_job(const std::string &symbols) {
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

    ktl::test::environment env;
    std::string home = KTL_ENV->home, old_capture = home + "/old/atlas";
    std::vector<std::string> messages;
};

TEST_F(JobMoves, AKillDuringASaveLeavesOneWholeDefinition) {
    for (std::string version : {"a", "b"})
        for (int file = 0; file < 20; file++)
            put(home + '/' + version + '/' + std::to_string(file), version);
    std::string capture = home + "/capture";
    ASSERT_EQ(ktl::store_definition(home + "/a", capture, "book"), 0);
    for (int round = 0; round < 12; round++) {
        pid_t saver = fork();
        while (saver == 0)
            if (ktl::store_definition(home + "/b", capture, "book")
                || ktl::store_definition(home + "/a", capture, "book"))
                _exit(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(11 * round)); // any moment will do
        kill(saver, SIGKILL);
        int status = 0;
        waitpid(saver, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        std::string dir = ktl_cfg_gen_job_files_path(capture).value(), all;
        for (int file = 0; file < 20; file++)
            all += tvk_read_file_to_mem(dir + '/' + std::to_string(file)).value_or("?");
        EXPECT_THAT(all, testing::AnyOf(std::string(20, 'a'), std::string(20, 'b')));
    }
}

TEST_F(JobMoves, AnImportNeverMixesTwoJobs) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    std::string there = home + "/there";
    fs::remove(job.job_file);

    put(there + '/' + job.job_id + "/page", "of another job");
    ktl::job_place copy = ktl::import_job(job.capture_path, there, at_once).value();
    EXPECT_NE(copy.job_id, job.job_id);
    EXPECT_EQ(ktl::job_capture_path(copy.job_file), there + '/' + copy.job_id);
    EXPECT_EQ(ktl_cfg_get_str_from_file(copy.capture_path, "job/job-info", "job_id", ""), copy.job_id);
    EXPECT_EQ(dir_list(there + '/' + job.job_id), std::vector<std::string>{"page"});

    auto never = [](const auto &, auto &) { return ADD_FAILURE(), false; };
    EXPECT_EQ(
        ktl::import_job(job.capture_path + '/', fs::path(job.capture_path).parent_path().string(), never)
            .value()
            .job_id,
        job.job_id);
    EXPECT_EQ(ktl::job_capture_path(job.job_file), job.capture_path);
    EXPECT_THAT(messages, IsEmpty());

    EXPECT_FALSE(ktl::import_job(job.capture_path, job.capture_path + "/job", never));
    EXPECT_FALSE(ktl::export_job(job.capture_path, job.job_id, job.capture_path, never));
    EXPECT_THAT(messages, ElementsAre("ERROR: Import job", "ERROR: Export job"));
}

TEST_F(JobMoves, ANewExportReplacesTheEarlierOneAsAWhole) {
    auto cancel = [](const std::function<bool()> &copy, ktl::stop_flag &stop) { return stop.set(), copy(); };
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    std::string stick = home + "/stick", copy = stick + "/desk/" + job.job_id;
    ktl_env_set(nullptr, SYM_STRING, "WORKSTATION_ID", "desk");
    auto pages = [&] { return dir_list(copy + "/images").value_or(std::vector<std::string>()); };
    auto export_to_stick = [&](const ktl::copy_runner &run) {
        return ktl::export_job(job.capture_path, job.job_id, stick, run);
    };
    put(job.capture_path + "/images/page", "unturned");
    put(job.capture_path + "/images/page-v0", "version");
    ASSERT_TRUE(export_to_stick(at_once));
    fs::remove(job.capture_path + "/images/page-v0"); // as purging the versions does
    EXPECT_FALSE(export_to_stick(cancel));
    EXPECT_EQ(pages().size(), 2u);
    EXPECT_TRUE(export_to_stick(at_once));
    EXPECT_THAT(pages(), ElementsAre("page"));
    EXPECT_THAT(messages, IsEmpty());

    // Another workstation, which may have the same name, works on that copy now.
    fs::remove(job.job_file);
    ASSERT_EQ(ktl::import_job(copy, stick + "/desk", at_once).value().capture_path, copy);
    put(copy + "/images/later", "its own page");
    EXPECT_FALSE(export_to_stick(at_once));
    EXPECT_EQ(pages().size(), 2u);
    EXPECT_THAT(messages, ElementsAre("ERROR: " + copy + " is not an earlier export of this job"));
}

TEST_F(JobMoves, AJobThatCannotBeReadIsNotCalledMissing) {
    fs::create_directories(home + "/locked/job");
    fs::create_symlink("job-info", home + "/locked/job/job-info"); // unreadable for root as well
    EXPECT_FALSE(ktl::holds_job(home + "/locked"));
    EXPECT_FALSE(ktl::holds_job(home));
    EXPECT_THAT(messages,
                ElementsAre("ERROR: The job in this folder cannot be read", "ERROR: No job present"));
}

TEST_F(JobMoves, ACancelledImportLeavesNothing) {
    ktl::job_place job = ktl::test::sample_job(home + "/scans", "book").place;
    auto cancel = [](const std::function<bool()> &copy, ktl::stop_flag &stop) { return stop.set(), copy(); };
    EXPECT_FALSE(ktl::import_job(job.capture_path, home + "/there", cancel));
    EXPECT_THAT(dir_list(home + "/there").value(), IsEmpty());
    EXPECT_EQ(job_list_read().size(), 1u);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(JobMoves, ConvertsAnOldJob) {
    std::string file = old_job("string JOB_NAME = \"atlas\"\nint IMAGE_COUNT = 70\nstring NUM_SCRIPT = \""
                               + home + "/old.num\"\n");
    KTL_ENV->path_500_job_files = KTL_ENV->path_job_files;
    put(ktl_env_get(nullptr, "DEFAULT_KTL_HOTKEY_FILE"), "keys");
    ASSERT_EQ(job_list_read().at(0).status, JOB_STATUS_NEEDS_CONVERT);
    ASSERT_EQ(convert_job(file), 0);

    std::vector<job_summary_t> jobs = job_list_read();
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_EQ(std::tie(jobs[0].job_id, jobs[0].info, jobs[0].version, jobs[0].images),
              std::tuple("atlas", "Converted from KTL 4.xx", "510", 70));
    std::string dir = old_capture + "/job/converted";
    job_definition_t definition = job_definition_read(dir).value();
    EXPECT_EQ(definition.functions.at(0).init, "{ int n; }");
    EXPECT_EQ(definition.functions.at(0).body,
              "{\n  if (1) { sprintf(image_name, \"p%d\", image_number); }\n\n  return(image_name);\n}");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir, "job-index", "shelf", ""), "B 12");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir, "job-index", "finalize_path", ""),
              ktl_env_get_global_finalize_path()); // else its book would go to a folder that nobody chose
    EXPECT_EQ(tvk_read_file_to_mem(dir + "/ktl-hotkeys"), "keys");

    put(old_capture + "/file-list", "with later pages");
    EXPECT_EQ(convert_job(file), 0);
    KTL_ENV->path_510_job_files = KTL_ENV->path_job_files;
    fs::remove(dir + "/functions");
    EXPECT_EQ(convert_all_jobs(1), 0);
    EXPECT_TRUE(fs::exists(dir + "/functions"));
    EXPECT_EQ(tvk_read_file_to_mem(old_capture + "/file-list"), "with later pages");
}

TEST_F(JobMoves, AConversionThatFailedCanBeRepeated) {
    std::string converted = ktl::job_file_path("atlas");
    EXPECT_EQ(convert_job(old_job("")), -1);
    std::string file = old_job("string JOB_NAME = \"atlas\"\n");
    fs::create_directories(old_capture + "/job/job-info");
    EXPECT_EQ(convert_job(file), -1);
    EXPECT_FALSE(fs::exists(converted));
    fs::remove(old_capture + "/job/job-info");
    EXPECT_EQ(convert_job(file), 0);
    EXPECT_EQ(ktl::job_capture_path(converted), old_capture);
}

TEST_F(JobMoves, ConvertsOldTemplates) {
    std::string templates = home + "/old-templates";
    ktl_env_set(nullptr, SYM_PATH, "KTL_PATH_JOB_TEMPL", templates);
    put(templates + "/ktl-hotkey/keys", "keys");
    put(templates + "/set", "version 1\nstring SETTINGS = \"dpi:400\"\n");
    put(templates + "/maps.skv-job-templ",
        "version 1\npath DEFAULT_TEMPL_PATH = \"" + templates
            + "\"\npath KTL_HOTKEY_FILE = \"$(KTL_PATH_KTL_HOTKEY_FILES)/keys\"\n"
              "path SET_TEMPL = \"$(DEFAULT_TEMPL_PATH)/set\"\n");
    ASSERT_EQ(convert_all_jobs(0), 0);
    std::string maps = ktl::job_template_path("maps").value();
    EXPECT_EQ(tvk_read_file_to_mem(maps + "/ktl-hotkeys"), "keys");
    EXPECT_EQ(ktl_cfg_get_str_from_file(maps, "settings", "Ktl.SettingsDefault", ""), "dpi:400");
    EXPECT_EQ(ktl_cfg_get_str_from_file(maps, "job", "Job.JobTemplateId", ""), "maps");
}

} // namespace
