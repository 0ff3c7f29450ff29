// A job from the template "book" with pages in its list, ready to be finalized.
#pragma once

#include "finalize/ticket.h"
#include "img-list/img_list.h"
#include "test-job/sample_job.h"

#include <map>

namespace ktl::test {

// Every file below a folder by its relative name, with its contents. Empty for a missing folder.
using file_tree = std::map<std::string, std::string>;
file_tree read_tree(const std::string &folder);
std::vector<std::string> names_in(const std::string &folder);

class scanned_job : public sample_job {
public:
    // Page n is a JPEG file of 100 + 25 * (n % 8) pixels in width, 300 to the inch.
    scanned_job(const std::string &root, int pages, const std::string &name = "book");

    std::string in_capture(const std::string &name) const { return place.capture_path + '/' + name; }
    std::string image_of(int page) const;            // from 1
    void import_page(const std::string &file) const; // at the end, as an operator does
    void change_entry(int page, const std::function<void(img_list_entry_t &)> &change) const;

    // As a request does; the second also as the queue does when it picks the ticket up.
    void submit(finalize_ticket_t ticket = {}) const;
    void enqueue(const finalize_ticket_t &ticket = {}) const;
    // Takes the place of the builder, for the enqueued job.
    void write_command_file(const std::string &body, const std::string &head = "") const;

    const std::string id = place.job_id;
    const std::string destination;
};

} // namespace ktl::test
