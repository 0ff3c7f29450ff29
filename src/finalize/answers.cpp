#include "finalize/answers.h"

#include "base/files/path.h"
#include "finalize/destination.h"
#include "finalize/status.h"

namespace ktl::finalize {

answers::answers(const finalize_ticket_t &ticket, cstr images, cstr texts, cstr trace_log)
    : ticket_(ticket),
      images_(gen_path({images}) + '/'),
      texts_(gen_path({texts}) + '/'),
      trace_log_(trace_log.str()) {}

// One of the two folders may lie in the other.
bool answers::is_text(const std::string &file) const {
    return file.starts_with(texts_) && !(file.starts_with(images_) && images_.size() >= texts_.size());
}

void answers::check(const removal_list &outputs, const job_log &log) const {
    const finalize_shown_t &shown = ticket_.shown;
    for (const removal_list::file &file : outputs.files) {
        const std::int64_t moment = file.path == trace_log_                      ? shown.trace_moment
                                    : is_text(file.path) && !shown.texts.empty() ? shown.texts_moment
                                                                                 : shown.images_moment;
        if (moment && !must_be_new(file.path) && finalize_change_time(file.path) > moment
            && !is_as_delivered(file))
            fail(file.path, log);
    }
}

void answers::check_folder(const job_log &log) const {
    const finalize_shown_t &shown = ticket_.shown;
    if (!shown.images_moment)
        return;
    const finalize_contents_t found = finalize_contents(images_);
    if (found.files > shown.files || found.newest > shown.images_moment)
        fail(found.newest_file, log);
}

void answers::fail(const std::string &file, const job_log &log) {
    log.fail(FINALIZE_ERR_DELIVERED_SINCE, "ERROR: Came or changed since the question >%s<", file.c_str());
}

} // namespace ktl::finalize
