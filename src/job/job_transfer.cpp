/*
 * Carries whole capture folders to another place and back. Both directions check the listed pages
 * in may_take, where the operator can choose to go on in spite of damage, and copy through
 * copy_job, which replaces the target as a whole. An import first picks a free id and place, skips
 * the copy if the job lies there already, and then makes the job its own in adopt. The long steps
 * go through the caller's copy_runner and may run on another thread, so they hand back their
 * findings through captured variables. A failure is shown where it is found; further up, only
 * false or none is passed on.
 */
#include "job/job_transfer.h"

#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "common/ui_port.h"
#include "image/whole_file.h"
#include "img-list/img_list.h"
#include "img-name/page_path.h"
#include "job/job_work.h"

#include <cerrno>
#include <cstring>
#include <ctime>
#include <unistd.h>

namespace {

// `cause` is an errno, or 0.
bool fail(cstr text, int cause = 0) {
    // The result is false in every case, so a caller can tell the operator and return in one
    // expression.
    ktl::ui_port.message(cause ? text.str() + '\n' + std::strerror(cause) : text.str(), TVK_STATUS_ERROR);
    return false;
}

// None when the list cannot be read. It is read from a copy: it may lie on a medium that cannot be written
// to.
std::optional<std::vector<img_list_page_t>> listed_pages(cstr capture_path) {
    const std::string file = gen_path({capture_path, "file-list"});
    // Both have to be absent. If only the list is gone, the code goes on to the copy below, so a
    // lost list is not taken for a job without pages.
    if (!tvk_exists(file) && !tvk_exists(gen_path({capture_path, "images"})))
        return std::vector<img_list_page_t>(); // nothing was scanned yet
    const ktl::work_folder work;
    const std::string copy = gen_path({work.path(), "file-list"});
    std::unique_ptr<file_list_t> list =
        work.clear() && file_list_copy(file, copy) == 0 ? img_list_open(copy) : nullptr;
    return list ? img_list_get_pages(*list) : std::nullopt;
}

// For the operator; empty when all is well.
std::string damage_of(cstr capture_path) {
    const auto pages = listed_pages(capture_path);
    if (!pages)
        return lingo_get_string("job", "The list of the pages is missing or damaged.");
    std::string bad;
    // `place` counts every page from 1 in the order of the list, sound or not. With the third and
    // the fifth damaged the text is "3, 5".
    for (int place = 1; const auto &[slot, page] : *pages) {
        // A file is looked at only if the page's flag says that there is one. A page with both
        // files damaged is still named once.
        auto is_whole = [&, &page = page](std::uint32_t flag, page_file kind) {
            return !(page.flag & flag) || is_whole_scan(page_path(capture_path, kind, page.image.str()));
        };
        if (!is_whole(IMG_FLAG_IMAGE, page_file::image) || !is_whole(IMG_FLAG_SPECIAL, page_file::special))
            bad += (bad.empty() ? "" : ", ") + std::to_string(place);
        place++;
    }
    return bad.empty()
               ? bad
               : lingo_sym_get_str({{"PAGES", bad}}, "job", "These pages are missing or damaged: %PAGES%");
}

// Whether all of a job is there, or the operator wants what is.
bool may_take(cstr capture_path, const ktl::copy_runner &run) {
    std::string damage;
    ktl::stop_flag stop;
    // The work gives true whatever it finds, and the result of `run` is not used: the answer comes
    // back in `damage`, so `run` must not return before the work has ended.
    run([&] { return damage = damage_of(capture_path), true; }, stop);
    // A raised flag means cancelled, whatever was found until then, and no question follows.
    if (damage.empty() || stop.is_set())
        return !stop.is_set();
    constexpr int go_on = 1, cancel = 2;
    return ktl::ui_port.question(damage,
                                 {{lingo_get_string("job", "Copy what is there"), go_on},
                                  {lingo_get_string("common", "Cancel"), cancel}},
                                 cancel)
           == go_on;
}

bool copy_job(cstr from, cstr to, const ktl::copy_runner &run, cstr failure) {
    ktl::stop_flag stop;
    int cause = 0; // the work may run on another thread, which has its own errno
    auto copy = [&] {
        const bool done = ktl::replace_folder(from, to, {}, &stop);
        // To be read right after the call: replace_folder restores the errno of its failure after
        // cleaning up, and a later call could change it.
        cause = errno;
        return done;
    };
    // A cancelled copy fails without a message. One that was completed counts as done even if the
    // flag was raised too late.
    return run(copy, stop) || (!stop.is_set() && fail(failure, cause));
}

std::string info_file(cstr capture_path) {
    return gen_path({capture_path, "job/job-info"});
}

// An import notes itself there. One that leaves the copy where it lies makes it a job with pages of its own.
bool is_copy_of(cstr folder, cstr capture_path) {
    // A folder whose job-info cannot be read is no copy, even if the other cannot be read either.
    std::optional<std::string> info = tvk_read_file_to_mem(info_file(folder));
    return info && info == tvk_read_file_to_mem(info_file(capture_path));
}

ktl::job_place choose_place(cstr source, cstr destination) {
    auto place_of = [&](const std::string &id) {
        return ktl::job_place{id, ktl::job_file_path(id), gen_path({destination, id})};
    };
    std::optional<std::string> own_id = tvk_ktl_extract_job_id(tvk_split_path(tvk_real_folder(source)));
    ktl::job_place place = place_of(own_id ? *own_id : tvk_ktl_create_job_id());
    // An id is taken if its job file exists, if another folder lies at its place or, with no
    // folder there, if the queue knows it. The source itself is not in the way: /in/A imported to
    // /in keeps A, if no job file has that name. So after the loop a capture path that exists is
    // the source, on which import_job relies.
    while (tvk_exists(place.job_file)
           || (tvk_exists(place.capture_path) ? !tvk_same_file(place.capture_path, source)
                                              : ktl::is_known_to_queue(place.job_id)))
        place = place_of(tvk_ktl_create_job_id());
    return place;
}

bool adopt(const ktl::job_place &place) {
    auto rename = [&](ktl_cfg_handle_t info) {
        ktl_cfg_id_set_str(info, "workstation_id", ktl_env_get(nullptr, "WORKSTATION_ID"));
        ktl_cfg_id_set_str(info, "job_id", place.job_id);
        ktl_cfg_id_set_int(info, "job_import_time", int(std::time(nullptr)));
    };
    std::optional<std::string> definition = ktl_cfg_gen_job_files_path(place.capture_path);
    // Each step runs only if the one before succeeded, and the job file comes last, when the ids
    // inside the folder are already the new ones. A job without a definition path has no id to
    // change there and is not refused for it.
    return ktl::update_definition_file(place.capture_path, "job/job-info",
                                       lingo_get_string("job", "ERROR: open job-index file"), rename)
               == 0
           && (!definition || tvk_job_update_job_file(definition, place.job_id, nullptr, nullptr) == 0)
           && tvk_job_write_ktl_job(place.capture_path, place.job_file) == 0;
}

} // namespace

bool ktl::export_job(cstr capture_path, cstr job_id, cstr folder, const copy_runner &run) {
    std::string parent = gen_path({folder, ktl_env_get(nullptr, "WORKSTATION_ID")});
    std::string target = gen_path({parent, job_id});
    const char *failure = lingo_get_string("job", "ERROR: Export job");
    // Neither folder may lie in the other: the copy would run into itself, or replacing the target
    // would take the source with it. The id is tested because it becomes a folder name.
    if (!is_template_id(job_id) || tvk_lies_in(target, capture_path) || tvk_lies_in(capture_path, target))
        return fail(failure, EINVAL);
    if (tvk_exists(target) && !is_copy_of(target, capture_path))
        return fail(lingo_sym_get_str({{"FOLDER", target}}, "job",
                                      "ERROR: %FOLDER% is not an earlier export of this job"));
    if (cre_dir(nullptr, parent) != 0)
        return fail(lingo_get_string("job", "ERROR: Create export directory"), errno);
    return may_take(capture_path, run) && copy_job(capture_path, target, run, failure);
}

bool ktl::holds_job(cstr folder) {
    if (tvk_access(info_file(folder), R_OK) == 0)
        return true;
    // errno is still that of tvk_access, so no other call may come in between.
    return fail(errno == ENOENT || errno == ENOTDIR
                    ? lingo_get_string("job", "ERROR: No job present")
                    : lingo_get_string("job", "ERROR: The job in this folder cannot be read"));
}

std::optional<ktl::job_place> ktl::import_job(cstr source, cstr destination, const copy_runner &run) {
    const char *failure = lingo_get_string("job", "ERROR: Import job");
    // Held until the return, through check, copy and adoption. Only LOCK_ERR_LOCKED refuses the
    // import below; with another error it goes on.
    const std::unique_ptr<tvk_lock_t> lock = img_list_lock(source);
    job_place place = choose_place(source, destination);
    // To be asked before fetch makes the folder, since afterwards it would be true for a new copy
    // as well.
    bool in_place = tvk_exists(place.capture_path);
    auto fetch = [&] {
        if (tvk_lies_in(place.capture_path, source))
            return fail(failure, EINVAL);
        if (cre_dir(nullptr, destination) != 0)
            return fail(lingo_get_string("job", "ERROR: Create import directory"), errno);
        return copy_job(source, place.capture_path, run, failure);
    };
    if (lock->error == LOCK_ERR_LOCKED)
        fail(lingo_get_string("img_mng", "ERROR: This job is open in another program"));
    // fetch stands last, so nothing is created before the lock and the operator's consent are
    // settled.
    if (lock->error == LOCK_ERR_LOCKED || !may_take(source, run) || (!in_place && !fetch()))
        return std::nullopt;
    if (adopt(place))
        return place;
    // In place, the folder is the source itself and has to stay; only a copy made by this call is
    // given up.
    if (!in_place)
        abandon_job(place);
    return std::nullopt;
}
