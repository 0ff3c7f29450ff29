// The trace log of a job: one text file with a beginning, entries for the pages in groups, and an end.
//
// While the command file is built every piece goes to a file of its own, as the pages need not come in the
// order of their numbers. One call in the command file joins them.
#pragma once

#include "finalize/job_log.h"
#include "finalize/job_script.h"

#include <map>
#include <vector>

namespace ktl::finalize {

// Every call may throw a failure.
class trace_log {
public:
    // `images` is the number of pages selected. When they do not fill one group there are no entries.
    trace_log(job_script &script, const job_log &log, int images);

    // Asks the script for the file's name; its folder is by default the destination.
    void name_file(const std::string &image_path);
    const std::string &folder() const { return folder_; }
    const std::string &file() const { return file_; }

    void start();
    // After the script has named the page at `pos`.
    void add_page(int pos, bool is_last_page);
    void end();

private:
    enum piece : int { prefix = 1, entry_prefix, entry, entry_postfix, postfix };

    struct text_piece {
        std::string file_id, text;
    };
    struct page_pieces {
        int number; // from 0, in the order of the job's names
        std::map<piece, std::optional<text_piece>> pieces;
    };

    // None when the script has no such function, or it fails.
    std::optional<text_piece> compute(piece which, int pos);
    void write(piece which, int position, const std::optional<text_piece> &text);

    job_script &script_;
    const job_log &log_;
    const bool only_schema_;
    std::string folder_, file_, parts_folder_, made_folder_;
    bool has_prefix_ = false;
    std::vector<page_pieces> pages_;
};

} // namespace ktl::finalize
