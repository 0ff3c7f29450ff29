/*
 * Builds a finalize job on disk for the tests and plays the parts around it: the operator who adds
 * or edits pages, the request that submits a ticket, the queue that picks it up and the builder
 * that writes its commands. The constructor leaves a committed page list, and later calls open
 * that list or the image store anew from the capture folder, so the state they share lies in
 * files. A step that fails throws, which stops a test before it judges a half-built job. The tree
 * readers turn a result folder into values that can be compared.
 */
#include "test-finalize/scanned_job.h"

#include "base/core/format.h"
#include "common/ktl_env.h"
#include "finalize/command_file.h"
#include "image/tvk_img_check.h"
#include "img-list/page_work.h"
#include "img-name/page_path.h"
#include "test-images/images.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <stdexcept>

namespace ktl::test {

namespace fs = std::filesystem;

// The map sorts by relative name, so two trees compare equal whatever order the file system lists
// them in. A file "a/b.tif" below the folder gets the key "a/b.tif". Folders without files leave
// no trace.
file_tree read_tree(const std::string &folder) {
    file_tree files;
    // With an error code the iterator of a missing folder starts at its end instead of throwing.
    // The code covers only this start; an error while walking on still throws.
    std::error_code missing;
    for (const auto &entry : fs::recursive_directory_iterator(folder, missing))
        if (entry.is_regular_file())
            files[entry.path().lexically_relative(folder)] = read_file(entry.path());
    return files;
}

std::vector<std::string> names_in(const std::string &folder) {
    std::vector<std::string> names;
    for (const auto &[name, contents] : read_tree(folder))
        names.push_back(name);
    return names;
}

scanned_job::scanned_job(const std::string &root, int pages, const std::string &name)
    : sample_job(root, "book"), destination(out + '/' + name) {
    set_value("job_name", name);
    fs::create_directories(out);
    std::unique_ptr<file_list_t> list = img_list_create(in_capture("file-list"), {.job = name});
    file_list_begin(*list);
    bool listed = true;
    // Pages count from 1 but page ids from 0. Eight scans serve a job of any length: page 8 uses
    // scan-0.jpg, 100 pixels wide, and page 9 shares scan-1.jpg, 125 wide, with page 1.
    for (int page = 1; page <= pages; page++) {
        std::string scan = format("%s/scan-%d.jpg", root.c_str(), page % 8);
        if (!file_exists(scan))
            write_jpeg(scan, {.width = 100 + 25 * (page % 8), .height = 150});
        add_pages(1, scan);
        // The &= still adds the later pages after a refusal and keeps the failure for the check
        // below, which then skips the commit.
        listed &= img_list_add(*list, {.flag = IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW | IMG_FLAG_INFO,
                                       .format = IMG_TYPE_JFIF,
                                       .scan_time = 1700000000,
                                       .image = page_id(page - 1)})
                  > 0;
    }
    if (!listed || file_list_commit(*list) != 0)
        throw std::runtime_error("list the pages");
}

std::string scanned_job::image_of(int page) const {
    return page_path(place.capture_path, page_file::image, page_id(page - 1));
}

void scanned_job::import_page(const std::string &file) const {
    std::unique_ptr<img_store> store = img_store::open(place.capture_path);
    prepared_pages page = prepare_import(place.capture_path, file, {});
    if (!store || !store->add(IMG_MODE_APPEND, 0, page.pages, img_store::origin::import))
        throw std::runtime_error("import a page: " + page.error);
}

// The page number goes to the list as it is, without the shift by one in image_of(). An entry that
// is not there throws from value(), and the change runs on a copy before the list is begun, so a
// throw from it leaves no open edit.
void scanned_job::change_entry(int page, const std::function<void(img_list_entry_t &)> &change) const {
    std::unique_ptr<file_list_t> list = img_list_open(in_capture("file-list"));
    img_list_entry_t entry = img_list_get_entry(*list, page).value();
    change(entry);
    file_list_begin(*list);
    if (!img_list_set_entry(*list, page, entry) || file_list_commit(*list) != 0)
        throw std::runtime_error("change the page");
}

// The ticket is a copy: the caller's other fields are kept, while id and paths are overwritten
// with those of this job.
void scanned_job::submit(finalize_ticket_t ticket) const {
    ticket.jobid = id;
    ticket.capture_path = place.capture_path;
    ticket.ktl_job_file = place.job_file;
    if (finalize_submit(ticket) != finalize_submitted::queued)
        throw std::runtime_error("submit the job");
}

// The old job marker goes first, so that a job can be enqueued again. The move must follow the
// submit, as it turns the ticket marker into the job marker.
void scanned_job::enqueue(const finalize_ticket_t &ticket) const {
    finalize_marker_remove(id, {finalize_marker::job});
    submit(ticket);
    finalize_marker_move(id, finalize_marker::ticket, finalize_marker::job);
}

void scanned_job::write_command_file(const std::string &body, const std::string &head) const {
    finalize::remove_position_files(place.capture_path);
    // The head text lands inside the braces and the body after them: a head "y 1" and a body "X"
    // end the file with "images 4 y 1 }", "X" and "eof" on lines of their own.
    write_file(
        in_capture("finalize.job"),
        format("finalize_job_file_version 1 head { capture_path \"%s\" image_path \"%s\" tmp_dir \"%s\"\n"
               "ktl_tmp_dir \"%s\" images 4 %s }\n%s\neof",
               place.capture_path.c_str(), destination.c_str(), in_capture("tmp").c_str(),
               KTL_ENV->path_tmp.c_str(), head.c_str(), body.c_str()));
}

} // namespace ktl::test
