/*
 * Turns job files into summaries for the operator, and can point one job file to a new folder.
 * job_list_read takes the unconverted old files first, then each distinct jobs folder, whose files
 * four threads read into slots of one vector. For a job file that opens, job_summary_read finds
 * the definition in the capture folder and lets the last-use file override parts of it; where no
 * definition is found, ktl_check_job_files tells why. A fault ends up as text and status in the
 * summary, not as an error for the caller. job_relocate writes the new path and then reads the job
 * the same way.
 */
#include "job/job_list.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/core/report.h"
#include "base/core/tvk_time.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "job/job_files.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>
#include <unistd.h>

namespace {

constexpr int maker_opens_any_version = 0x2;
// Versions that version_of recognises and that are shown as major.minor. A number that is not in
// here is shown as it is.
constexpr int known_versions[] = {500, 510, 560, 600, 660};

// name_fault uses the row it finds without testing for the end, so each code that
// ktl_check_job_files can return needs one here. JOB_CHECK_OK has a row as well: it is met when
// all three folders can be used and there is still no path to a definition.
constexpr struct {
    int code, status;
    lingo_text text;
} faults[] = {
    {JOB_CHECK_OK, JOB_STATUS_UNKNOWN, lingo_text("job-browser", "Unknown")},
    {JOB_CHECK_NO_CAPTURE_DIR, JOB_STATUS_NOT_FOUND, lingo_text("job-browser", "capture path not found")},
    {JOB_CHECK_CAPTURE_DIR_DENIED, JOB_STATUS_CAPTURE_DENIED,
     lingo_text("job-browser", "Capture path permission denied")},
    {JOB_CHECK_NO_JOB_DIR, JOB_STATUS_NO_JOB_DIR, lingo_text("job-browser", "Missing job dir")},
    {JOB_CHECK_JOB_DIR_DENIED, JOB_STATUS_DENIED, lingo_text("job-browser", "Permission denied")},
    {JOB_CHECK_NO_PATH, JOB_STATUS_NOT_FOUND, lingo_text("job-browser", "Corrupt job file")},
    {JOB_CHECK_NO_DIR_INFO, JOB_STATUS_NO_JOB_DIR, lingo_text("job-browser", "Missing job dir")},
    {JOB_CHECK_DIR_INFO_DENIED, JOB_STATUS_DENIED, lingo_text("job-browser", "Permission denied")}};

// Null for a file that is missing or damaged.
std::shared_ptr<ktl_cfg_t> read_cfg(cstr file) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(file);
    return cfg && !cfg->error ? cfg : nullptr;
}

// A time of 0, which is also what a missing item gives, becomes an empty text and not a date in
// 1970.
std::string date_of(ktl_cfg_handle_t job, cstr id) {
    int time = ktl_cfg_id_get_int(job, id, 0);
    return time ? sprintf_date("%Y-%m-%d %H:%M", time) : "";
}

// The id comes from the file name alone and is empty when none can be split off. shown_id starts
// out the same, so an error text can later replace it while job_id stays usable.
job_summary_t summary_of(cstr job_file, cstr capture_path) {
    std::string id = ktl_job_split_job_id(job_file).value_or("");
    return {.job_id = id, .job_file = job_file.str(), .capture_path = capture_path.str(), .shown_id = id};
}

// Runs the access tests only once the definition could not be located, so a sound job does not pay
// for them. The job stays listed, with the fault in its info.
void name_fault(job_summary_t &summary) {
    int code = ktl_check_job_files(summary.capture_path);
    if (code)
        LogPrint(1, "tvk_job_browser_set_job: ERROR(0x%08x) open >%s<\n", code, summary.capture_path.c_str());
    auto fault = std::ranges::find_if(faults, [code](const auto &known) { return known.code == code; });
    summary.status = fault->status;
    summary.info = fault->text.str();
}

// What the program that closed the job last left beside its definition.
void take_last_use(job_summary_t &summary, ktl_cfg_handle_t last_use, int version) {
    summary.modified = date_of(last_use, cfg_key::job_modified);
    summary.images = ktl_cfg_id_get_int(last_use, cfg_key::job_images, 0);
    // The version handed in is only the fallback, so the last use wins over the definition, and
    // that over the caller's number.
    version = ktl_cfg_id_get_int(last_use, cfg_key::job_version, version);
    // 560 gives 560 / 100 = 5 and 560 / 10 % 10 = 6, shown as "5.6". An unknown 605 would lose its
    // last digit that way, so it is shown in full.
    summary.version = std::ranges::count(known_versions, version)
                          ? ktl::format("%d.%d", version / 100, version / 10 % 10)
                          : ktl::format("%03d", version);
    if (version == JOB_VERSION_CURRENT)
        return;
    bool older = version < JOB_VERSION_CURRENT;
    // This takes the place of the job's own comment.
    summary.info = older ? lingo_get_string("job-browser", "Created with an older KTL version.")
                         : lingo_get_string("job-browser", "Created with a newer KTL version.");
    // With the mode bit set the notice stays, but the status is left alone and the job remains
    // usable.
    if (!(global_prop.tvk_mode & maker_opens_any_version))
        summary.status = older ? JOB_STATUS_OLDER : JOB_STATUS_NEWER;
}

std::vector<std::string> files_in(const std::string &folder, cstr suffix) {
    // A folder for which dir_list gives nothing counts as an empty one.
    std::vector<std::string> files = dir_list(folder, suffix).value_or(std::vector<std::string>());
    for (std::string &file : files)
        file = gen_path({folder, file});
    return files;
}

void read_old_job_files(std::vector<job_summary_t> &jobs) {
    for (const std::string &file : files_in(KTL_ENV->path_500_job_files, ".skv-ktl-job")) {
        std::unique_ptr<ktl_sym_t> old = ktl_sym_open(file, 0);
        if (old->error) {
            LogPrint(1, "tvk_job_browser_show: ERROR(1) open job file >%s<\n", file.c_str());
            continue;
        }
        // The entry counts by being there, whatever its value.
        if (old->sym_file.find("JOB_CONVERTED"))
            continue;
        std::optional<std::string> capture_path = ktl_sym_get_raw(old.get(), "JOB_PATH");
        // An old file without a path goes through job_summary_read with an empty one, which ends
        // in name_fault as "Corrupt job file"; the version 0 plays no part there. With a path, a
        // sibling of the new format means that the conversion is done: a.skv-ktl-job is passed
        // over when a.ktl-job exists.
        if (!capture_path) {
            jobs.push_back(job_summary_read(file, nullptr, 0));
        } else if (!tvk_exists(tvk_del_file_ext(file) + ".ktl-job")) {
            job_summary_t &job = jobs.emplace_back(summary_of(file, capture_path));
            job.name = job.job_id;
            job.info = lingo_get_string("job-browser", "Needs convert to KTL 5");
            job.status = JOB_STATUS_NEEDS_CONVERT;
            job.listed = false;
        }
    }
}

bool is_locked(const std::string &file) {
    // The lock is tried only where a "-lock" file lies already. That file alone does not make the
    // job locked; the failed attempt does.
    return tvk_exists(file + "-lock") && tvk_lock_file(file, 0)->error;
}

// A locked job file is treated like one that cannot be opened: no path is taken from it, and it is
// shown only among all jobs.
job_summary_t read_job_file(const std::string &file, int version) {
    std::unique_ptr<ktl_sym_t> job = ktl_sym_open(file, 0);
    if (!job->error && !is_locked(file))
        return job_summary_read(file, ktl_sym_get_raw(job.get(), "JOB_PATH"), version);
    job_summary_t unread = summary_of(file, nullptr);
    unread.name = lingo_get_string("job-browser", "ERROR: Open");
    unread.listed = false;
    return unread;
}

// Several at a time: most of the time goes into waiting for small files, above all on a network drive.
void read_job_files(std::vector<job_summary_t> &jobs, const std::string &folder, int version) {
    LogPrint(1, " tvk_job_browser_read_job_files: path >%s<\n", folder.c_str());
    const std::vector<std::string> files = files_in(folder, ".ktl-job");
    const std::size_t first = jobs.size();
    // The vector gets its full size before a thread starts. After that no element moves, and each
    // thread writes to slots of its own without a lock. With 10 jobs there already, files[2] goes
    // to jobs[12].
    jobs.resize(first + files.size());
    std::atomic<std::size_t> next = 0;
    // Declared last and so destroyed first: a jthread joins in its destructor, which keeps `next`,
    // `files` and `jobs` alive until the last reader is done.
    std::array<std::jthread, 4> readers;
    for (std::jthread &reader : readers)
        reader = std::jthread([&] {
            // Each index is handed out once, and a thread draws the next when it is done, so a
            // slow file holds up only one of them. An index past the end stops the thread, at once
            // for an empty folder.
            for (std::size_t at; (at = next++) < files.size();)
                jobs[first + at] = read_job_file(files[at], version);
        });
}

// The first two generations counted 1 and 2.
int version_of(const std::string &text) {
    if (text.starts_with('1') || text.starts_with('2'))
        return text[0] == '1' ? 500 : 510;
    // Of a longer number the first three digits count if they are known: "6001" gives 600, while
    // "7001" stays 7001. Text that is no number gives 0.
    int leading = ktl::read_c_int(text.substr(0, 3), 10).value_or(0);
    return std::ranges::count(known_versions, leading) ? leading : ktl::read_c_int(text, 10).value_or(0);
}

} // namespace

int ktl_check_job_files(cstr capture_path) {
    if (capture_path.empty()) {
        ktl::report("ktl_check_job_files: ERROR job_capture_path null ptr\n");
        return JOB_CHECK_NO_PATH;
    }
    // Outermost first, since a missing capture folder makes the tests below it fail too, and the
    // code returned has to name the cause. The empty name stands for the capture folder itself.
    const struct {
        const char *below;
        int missing, denied;
    } parts[] = {{"", JOB_CHECK_NO_CAPTURE_DIR, JOB_CHECK_CAPTURE_DIR_DENIED},
                 {"job", JOB_CHECK_NO_JOB_DIR, JOB_CHECK_JOB_DIR_DENIED},
                 {"job/job-dir-info", JOB_CHECK_NO_DIR_INFO, JOB_CHECK_DIR_INFO_DENIED}};
    for (auto [below, missing, denied] : parts) {
        std::string path = gen_path({capture_path, below});
        if (tvk_access(path, R_OK | W_OK) == 0)
            continue;
        // A folder above that may not be entered hides the job; it is not gone.
        bool gone = errno == ENOENT || errno == ENOTDIR;
        ktl::report("ktl_check_job_files: ERROR %s \"%s\" >%s<\n", gone ? "missing" : "permission denied",
                    below, capture_path.c_str());
        return gone ? missing : denied;
    }
    return JOB_CHECK_OK;
}

// Each early return leaves the fields that come later at their defaults, so a summary may be only
// partly filled.
job_summary_t job_summary_read(cstr job_file, cstr capture_path, int version) {
    job_summary_t summary = summary_of(job_file, capture_path);
    std::optional<std::string> dir =
        capture_path.empty() ? std::nullopt : ktl_cfg_gen_job_files_path(capture_path);
    if (!dir) {
        name_fault(summary);
        return summary;
    }
    std::shared_ptr<ktl_cfg_t> definition = read_cfg(gen_path({dir, "job"}));
    if (!definition) {
        LogPrint(1, "tvk_job_browser_set_job: ERROR(3) open >%s<\n", gen_path({dir, "job"}).c_str());
        // The definition was located but cannot be read. The error takes the place of the id, and
        // the id moves to the name, so the operator can still tell which job it is.
        summary.shown_id = lingo_get_string("job-browser", "ERROR: Open");
        summary.name = summary.job_id;
        summary.listed = false;
        return summary;
    }
    ktl_cfg_handle_t job = &definition->item;
    version = ktl_cfg_id_get_int(job, cfg_key::job_version, version);
    // Plain digits for now. If there is a last-use file, take_last_use writes it anew, 600 as
    // "6.0".
    summary.version = ktl::format("%03d", version);
    summary.name = ktl_cfg_id_get_str(job, cfg_key::job_name, "");
    summary.info = ktl_cfg_id_get_str(job, cfg_key::job_info, "");
    summary.templ_id = ktl_cfg_id_get_str(job, cfg_key::job_template_id, "");
    summary.created = date_of(job, cfg_key::job_created);
    summary.modified = date_of(job, cfg_key::job_modified);
    summary.images = ktl_cfg_id_get_int(job, cfg_key::job_images, 0);
    // This file and the last-use file are optional: without them the summary keeps what it has.
    if (std::shared_ptr<ktl_cfg_t> info = read_cfg(gen_path({capture_path, "job/job-info"}))) {
        summary.user = ktl_cfg_id_get_str(&info->item, "job_create_user", "");
        summary.ktl_user = ktl_cfg_id_get_str(&info->item, "ktl_job_create_user", "");
    }
    if (std::shared_ptr<ktl_cfg_t> last_use = read_cfg(gen_path({capture_path, "job/job"})))
        take_last_use(summary, &last_use->item, version);
    return summary;
}

std::vector<job_summary_t> job_list_read() {
    std::vector<job_summary_t> jobs;
    read_old_job_files(jobs);
    const std::pair<std::string, int> folders[] = {{KTL_ENV->path_500_job_files, 500},
                                                   {KTL_ENV->path_510_job_files, 510},
                                                   {KTL_ENV->path_560_job_files, 560},
                                                   {KTL_ENV->path_job_files, JOB_VERSION_CURRENT}};
    for (auto folder = std::begin(folders); folder != std::end(folders); folder++) {
        // Two settings may name the same folder. It is then read once, at its last place in the
        // table, so no job appears twice and the later version counts: if the 560 folder is also
        // the current one, its jobs are read with 600.
        auto is_same = [folder](const auto &later) { return tvk_same_file(folder->first, later.first); };
        if (std::none_of(folder + 1, std::end(folders), is_same))
            read_job_files(jobs, folder->first, folder->second);
    }
    return jobs;
}

std::optional<job_summary_t> job_relocate(cstr job_file, cstr capture_path) {
    std::unique_ptr<ktl_sym_t> job = ktl_sym_open(job_file, 255);
    if (!job || job->error)
        return std::nullopt;
    const tvk_sym_entry_t *old_path = job->sym_file.find("JOB_PATH");
    // An existing entry keeps its type; a new one becomes a string.
    ktl_sym_set(job.get(), old_path ? old_path->typ : SYM_STRING, "JOB_PATH", capture_path);
    std::optional<std::string> version = ktl_sym_get_raw(job.get(), "JOB_VERSION");
    if (!version) {
        // The assignment inside the call also fills `version`, which is dereferenced below, so
        // such a file is read back as 600.
        ktl_sym_set(job.get(), SYM_STRING, "JOB_VERSION", version = "600");
        ktl_sym_set(job.get(), SYM_STRING, "JOB_FINALIZE_STATUS", "0");
    }
    if (ktl_sym_write(job.get()) != 0)
        return std::nullopt;
    return job_summary_read(job_file, capture_path, version_of(*version));
}
