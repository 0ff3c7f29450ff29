#include "gui/jobs/job_table.h"

#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/status.h"
#include "finalize/ticket.h"

#include <unordered_set>

namespace ktl {

namespace {

enum : int {
    COL_JOBID,
    COL_JOB_NAME,
    COL_SHORT_COMMENT,
    COL_CREAT_TIME,
    COL_MOD_TIME,
    COL_JOB_TEMPLATE,
    COL_IMAGES,
    COL_FINALIZE_STATUS_STR,
    COL_CAPTURE_PATH,
    COL_USER,
    COL_KTL_USER,
    COL_VERSIONS_STR,
    COL_INDEX, // among the jobs
    COLUMNS
};

constexpr int maker_sees_versions = 0x3;

int status_in(const std::unordered_map<std::string, int> &statuses, const std::string &job_id) {
    auto found = statuses.find(job_id);
    return found == statuses.end() ? 0 : found->second;
}

} // namespace

job_table::changes job_table::queue_watch::look() {
    changes found;
    if (markers.changed(KTL_ENV->path_finalize_jobs)) {
        std::unordered_map<std::string, int> statuses = finalize_all_statuses();
        for (watched &each : jobs)
            if (int status = status_in(statuses, each.id); std::exchange(each.status, status) != status)
                found.emplace_back(&each - jobs.data(), status);
    }
    const std::string &folder = KTL_ENV->path_job_files;
    if (auto names = job_files.changed(folder) ? dir_list(folder) : std::nullopt) {
        std::unordered_set<std::string> files;
        for (const std::string &name : *names)
            files.insert(gen_path({folder, name}));
        for (watched &each : jobs)
            if (!each.gone && !files.contains(each.file) && check_file_exist_read(each.file) == 1) {
                each.gone = true;
                found.emplace_back(&each - jobs.data(), FINALIZE_DELETED);
            }
    }
    return found;
}

GtkWidget *job_table::create(gpointer owner) {
    GtkWidget *widget = list.create(owner, COLUMNS);
    list.add_text_column(lingo_get_string("job-browser", "Job id"), COL_JOBID);
    list.add_text_column(lingo_get_string("job-browser", "Job name"), COL_JOB_NAME);
    list.add_text_column(lingo_get_string("job-browser", "Info"), COL_SHORT_COMMENT);
    list.add_text_column(lingo_get_string("job-browser", "Create date"), COL_CREAT_TIME);
    list.add_text_column(lingo_get_string("job-browser", "Mod. time"), COL_MOD_TIME);
    list.add_text_column(lingo_get_string("job-browser", "Job template"), COL_JOB_TEMPLATE);
    list.add_number_column(lingo_get_string("job-browser", "Images"), COL_IMAGES);
    list.add_text_column(lingo_get_string("job-browser", "Finalize"), COL_FINALIZE_STATUS_STR);
    list.add_text_column(lingo_get_string("job-browser", "Capture path"), COL_CAPTURE_PATH, false);
    list.add_text_column(lingo_get_string("job-browser", "User name"), COL_USER, false);
    list.add_text_column(lingo_get_string("job-browser", "KTL User name"), COL_KTL_USER, false);
    if (global_prop.tvk_mode & maker_sees_versions)
        list.add_text_column(lingo_get_string("job-browser", "Version"), COL_VERSIONS_STR, false);
    list.sort_by(COL_JOBID);
    return widget;
}

void job_table::read(bool finalized_only) {
    list.refill([] {});
    jobs_.clear();
    look_ = {};
    watch_ = {};
    std::unordered_map<std::string, int> statuses = finalize_all_statuses();
    std::vector<job_summary_t> summaries = job_list_read();
    jobs_.reserve(summaries.size());
    for (job_summary_t &summary : summaries) {
        int status = status_in(statuses, summary.job_id);
        watch_.jobs.push_back({summary.job_id, summary.job_file, status});
        if (finalized_only && status != FINALIZE_READY && !summary.capture_path.empty())
            summary.listed = false;
        jobs_.push_back({std::move(summary), status, status == FINALIZE_FINALIZED_DELETED});
    }
    show_all(all_);
}

void job_table::show_all(bool all) {
    all_ = all;
    list.refill([this] {
        for (job &each : jobs_) {
            each.row.reset();
            if (!each.removed && (all_ || each.listed))
                show(each);
        }
    });
}

void job_table::show(job &listed) {
    if (!listed.row)
        listed.row = list.append({{COL_INDEX, std::to_string(&listed - jobs_.data())}});
    std::string images = std::to_string(listed.images);
    const std::pair<int, cstr> cells[] = {
        {COL_JOBID, listed.shown_id},
        {COL_JOB_NAME, listed.name},
        {COL_SHORT_COMMENT, listed.info},
        {COL_CREAT_TIME, listed.created},
        {COL_MOD_TIME, listed.modified},
        {COL_JOB_TEMPLATE, listed.templ_id},
        {COL_IMAGES, images},
        {COL_FINALIZE_STATUS_STR, finalize_get_status_str(listed.finalize_status)},
        {COL_CAPTURE_PATH, listed.capture_path},
        {COL_USER, listed.user},
        {COL_KTL_USER, listed.ktl_user},
        {COL_VERSIONS_STR, listed.version}};
    for (auto [column, text] : cells)
        list.set(*listed.row, column, text);
}

std::vector<job_table::job *> job_table::selected() {
    std::vector<job *> chosen;
    for (list_view::row row : list.selected())
        chosen.push_back(&jobs_[std::stoul(list.text(row, COL_INDEX))]);
    return chosen;
}

void job_table::replace(job &old, job_summary_t summary) {
    static_cast<job_summary_t &>(old) = std::move(summary);
    show(old);
}

void job_table::remove(job &gone) {
    gone.removed = true;
    if (std::optional<list_view::row> row = std::exchange(gone.row, std::nullopt))
        list.remove(*row);
}

bool job_table::take_over(const changes &found) {
    for (auto [index, status] : found) {
        job &changed = jobs_[index];
        changed.finalize_status = status;
        if (status & (FINALIZE_DELETED | FINALIZE_FINALIZED_DELETED))
            remove(changed);
        else if (changed.row)
            show(changed);
    }
    return !found.empty();
}

bool job_table::update() {
    const bool any = look_.valid() && take_over(look_.get());
    return take_over(watch_.look()) || any;
}

bool job_table::poll() {
    if (look_.valid() && look_.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        return false;
    const bool any = look_.valid() && take_over(look_.get());
    look_ = std::async(std::launch::async, &queue_watch::look, &watch_);
    return any;
}

} // namespace ktl
