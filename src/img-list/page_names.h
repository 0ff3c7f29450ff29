// What the job's numbering script has to say about the pages of an open job: their names on the screen, their
// page index values, and how many there may be.
#pragma once

#include "base/core/host.h"
#include "img-list/img_store.h"

#include <chrono>
#include <map>

class page_names {
public:
    // Compiles the job's script. Without one that runs, pages are named by their ids.
    explicit page_names(img_store &store);

    // Call this when pages from `place` on are no longer what they were.
    void changed(int place);

    // Computes the page index up to `place`, but goes on for no longer than `time`. True when it is there.
    // Until then names are made from the values that the pages had before.
    bool catch_up(int place, std::chrono::milliseconds time);
    bool has_page_index() const { return indexed_; }
    bool has_caught_up(int place) const { return !indexed_ || computed_ >= place; }

    // Computed once for each page until something changes.
    std::string display_name(int place);
    int max_images() const;
    const std::string &active_template() const { return template_; }

private:
    std::string run_script(int place);

    img_store &store_;
    const std::string account_ = ktl::user_name(); // which the system may have to ask a server for
    std::string template_;
    std::shared_ptr<name_t> script_;
    bool indexed_ = false; // the script has a page index
    int computed_ = 0;     // pages whose index values are up to date
    std::map<int, std::string> names_;
};
