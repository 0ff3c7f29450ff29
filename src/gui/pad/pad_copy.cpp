// Saving the pages as files, with the questions and messages around it.
#include "gui/pad/pad_parts.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/slow_work.h"

#include <algorithm>

using namespace ktl::pad;

namespace {

bool may_write(TvkCapturePad *pad, const std::vector<std::string> &targets, bool asks) {
    const obstacles found = check_targets(targets);
    if (!found.repeated.empty())
        show_message(pad, "dlg_error",
                     lingo_get_string("pad-dialog", "Two images have the same name:\n") + found.repeated);
    else if (!found.unwritable.empty())
        show_message(pad, "dlg_error",
                     lingo_get_string("pad-dialog", "WARNING: Can't overwrite File/s:\n") + found.unwritable);
    else
        return !asks || found.existing.empty()
               || tvk_status_yes_no(GTK_WIDGET(pad), icon_get("dlg_ask"),
                                    lingo_get_string("pad-dialog", "WARNING: File/s exist, overwrite Y/N:\n")
                                        + found.existing)
                      == TVK_ANSWER_YES;
    return false;
}

// Saves the first pages, each on its own. What went wrong, for the operator.
std::string write_pages(TvkCapturePad *pad, const std::vector<std::string> &targets) {
    auto &m = pad->m;
    pad_list_t pages(m.pad_list.begin(), m.pad_list.begin() + std::ssize(targets));
    std::vector<save_result> results;
    ktl::run_beside_main_loop([&, move = m.session.capture_to_image_path] {
        for (std::size_t n = 0; n < pages.size(); n++) {
            results.push_back(save_page(pages[n], targets[n], move));
            if (struct stat st{};
                results.back() != save_result::saved && tvk_stat(targets[n], st) == 0 && st.st_size == 0)
                tvk_unlink(targets[n]); // the name was only taken
        }
    });
    std::ranges::copy(pages, m.pad_list.begin());
    std::string failures;
    for (std::size_t n = 0; n < results.size(); n++) {
        const std::string line =
            results[n] == save_result::no_folder ? no_folder_text(tvk_split_path(targets[n]))
            : results[n] == save_result::failed  ? ktl::format(
                   "%s: %s\n", lingo_get_string("capture_pad", "Error copy file"), targets[n].c_str())
                                                : "";
        if (!failures.ends_with(line))
            failures += line;
    }
    return failures;
}

} // namespace

std::string ktl::pad::no_folder_text(cstr folder) {
    return format("%s %s\n", lingo_get_string("pad-dialog", "WARNING: Can't create directory:\n"),
                  folder.c_str());
}

int tvk_capture_pad_copy(TvkCapturePad *pad, bool show_msg, bool del) {
    auto &m = pad->m;
    const ktl::ref alive(pad);
    const ktl::raised busy(m.busy);
    LogPrint(1, "tvk_capture_pad_copy: entry\n");
    const std::size_t count = std::min(m.pad_list.size(), m.views.size());
    if (count == 0)
        return 0;
    if (!m.session.capture_to_image_path) {
        if (!choose_names(GTK_WIDGET(pad), m.session_name, int(count)) || m.destroyed)
            return 0;
        if (!tvk_capture_pad_read_session(pad))
            return 1;
    }
    std::vector<std::string> targets;
    for (std::size_t n = 0; n < count; n++)
        targets.push_back(target_of(m.pad_list[n], m.session.image_path, m.session.names[n]));
    if (!show_msg)
        std::ranges::transform(targets, targets.begin(), take_free_target);
    if (!may_write(pad, targets, show_msg) || m.destroyed)
        return 1;

    const std::string failures = write_pages(pad, targets);
    const auto left = std::ranges::count(m.pad_list, false, &pad_list_entry_t::saved);
    keep_scans(pad, left > 0);
    if (m.destroyed)
        return !failures.empty();
    if (del || left > 0)
        tvk_capture_pad_del_saved_images(pad);
    else
        show_first_pages(pad);
    const std::string rest =
        left > 0 ? ktl::format(
            "%s %td", lingo_get_string("pad-dialog", "Images in the pad that are not saved yet:"), left)
                 : "";
    if (failures.empty() && left == 0)
        tvk_status_put(
            m.status,
            ktl::format("%s %s", lingo_get_string("pad-dialog", "Saved in"), m.session.image_path.c_str()),
            TVK_STATUS_DISPLAY | TVK_STATUS_IDLE);
    else
        tvk_status_put(m.status, rest, TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
    if (!failures.empty())
        show_message(pad, "dlg_error", failures + rest);
    return !failures.empty();
}
