// Saving the pages as files, with the questions and messages around it.
#include "gui/pad/pad_parts.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/slow_work.h"
#include "image/whole_file.h"

#include <algorithm>
#include <filesystem>
#include <set>

using namespace ktl::pad;

namespace {

// The checks go from hopeless to harmless: a name used twice or a file that can't be replaced ends
// the save with a message, and only then do existing files lead to a question. Two pages called
// "a" would otherwise end in one file, the second over the first. When not asked to ask, existing
// files are no obstacle; No is the default answer.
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
                                        + found.existing,
                                    TVK_ANSWER_NO, TVK_ANSWER_NO)
                      == TVK_ANSWER_YES;
    return false;
}

// In place of those in the session, under which the pages before may be saved.
std::vector<std::string> free_names(const pad_session_t &session, const pad_list_t &pages) {
    std::vector<std::string> names;
    // Paths given out in this call. No file exists under them yet, so the disk alone would not
    // show that they are taken.
    std::set<std::string> offered;
    for (std::size_t n = 0; n < pages.size(); n++) {
        const std::filesystem::path name = session.names[n];
        const std::filesystem::path target =
            free_target(target_of(pages[n], session.image_path, name), [&](const std::string &path) {
                // insert(...).second is false for a path that an earlier page got. If two pages
                // are both called Image01 and no such file exists, the first keeps the name and
                // the second has to get another.
                return !tvk_exists(path) && offered.insert(path).second;
            });
        // The stem drops the folder and the extension of the full target; a subfolder that belongs
        // to the name is put back. So "sub/Image01", if free, comes out as "sub/Image01" again.
        names.push_back(name.parent_path() / target.stem());
    }
    return names;
}

// The pages are files inside these folders, so the folders have to be held until the pages are
// dealt with.
struct left_scans {
    std::vector<std::unique_ptr<ktl::work_folder>> folders;
    pad_list_t pages;
};

left_scans find_left_scans(const std::set<std::string> &parents) {
    left_scans left;
    for (const std::string &parent : parents)
        for (auto &folder : ktl::work_folder::left_below(parent)) {
            auto images = dir_list(folder->path(), ".image").value_or(std::vector<std::string>());
            // A directory listing has no promised order; sorting by name makes the order of the
            // pages a fixed one.
            std::ranges::sort(images);
            // Files that are not whole scans are not offered. Their folder is still collected
            // below, even if it yields no page, so that it can be cleared away.
            for (const std::string &image : images)
                if (const std::string file = *folder / image; is_whole_scan(file))
                    left.pages.push_back({.image = file});
            left.folders.push_back(std::move(folder));
        }
    return left;
}

// Saves the first pages, each on its own. What went wrong, for the operator.
std::string write_pages(TvkCapturePad *pad, const std::vector<std::string> &targets) {
    auto &m = pad->m;
    // The work is done on a copy, as the main loop goes on meanwhile. The list must hold at least
    // as many pages as there are targets.
    pad_list_t pages(m.pad_list.begin(), m.pad_list.begin() + std::ssize(targets));
    std::vector<save_result> results;
    ktl::run_beside_main_loop([&, move = m.session.capture_to_image_path] {
        for (std::size_t n = 0; n < pages.size(); n++)
            results.push_back(save_page(pages[n], targets[n], move));
    });
    // Brings the `saved` marks back into the pad's list; the count of unsaved pages and the
    // removal of saved ones depend on them.
    std::ranges::copy(pages, m.pad_list.begin());
    std::string failures;
    for (std::size_t n = 0; n < results.size(); n++) {
        const std::string line =
            results[n] == save_result::no_folder ? no_folder_text(tvk_split_path(targets[n]))
            : results[n] == save_result::failed  ? ktl::format(
                   "%s: %s\n", lingo_get_string("capture_pad", "Error copy file"), targets[n].c_str())
                                                : "";
        // Every string ends with the empty one, so a page that went well adds nothing. Three pages
        // in a row that fail for the same missing folder give one line instead of three.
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

// True only when the folder is there or has just been made. The pad may be destroyed during the
// wait or a question, so callers look at `destroyed` afterwards.
bool ktl::pad::has_destination(TvkCapturePad *pad) {
    const std::string folder = pad->m.session.image_path;
    if (!folder.starts_with('/')) {
        show_message(pad, "dlg_error",
                     lingo_get_string("pad-dialog", "The destination directory must be a full path:\n")
                         + folder);
        return false;
    }
    // Three outcomes: there, missing, or no answer at all. Without an answer neither comparison
    // with true or false holds, so nothing is asked or created and the operator gets the error
    // message.
    const std::optional<bool> exists = ask_beside_main_loop([folder] { return tvk_exists(folder); });
    if (exists == true || pad->m.destroyed)
        return exists == true;
    // Made anew, it would be hidden with its pages as soon as the disk is back. The account's own disk is
    // there.
    const bool is_usual =
        folder == pictures_folder() && folder.starts_with(g_get_home_dir() + std::string("/"));
    if (exists == false && !is_usual
        && tvk_status_yes_no(
               GTK_WIDGET(pad), icon_get("dlg_ask"),
               lingo_get_string(
                   "pad-dialog",
                   "The destination directory is missing. Is its disk connected? Create it Y/N:\n")
                   + folder,
               TVK_ANSWER_NO, TVK_ANSWER_NO)
               != TVK_ANSWER_YES)
        return false;
    const bool made = exists == false && cre_dir(nullptr, folder) == 0;
    if (!made)
        show_message(pad, "dlg_error", no_folder_text(folder));
    return made;
}

void ktl::pad::offer_left_scans(TvkCapturePad *pad) {
    const auto &m = pad->m;
    // A set, so that a destination equal to the capture path is searched once.
    std::set parents{m.capture_path};
    if (m.session.capture_to_image_path)
        parents.insert(m.session.image_path);
    auto left = ask_beside_main_loop([parents] { return find_left_scans(parents); });
    if (!left || m.destroyed)
        return;
    enum { to_pictures, drop };
    const std::string pictures = pictures_folder();
    // Stays like this when no whole scan was found: the leftover folders then go without a
    // question.
    int answer = drop;
    if (!left->pages.empty())
        answer = tvk_status_ask(
            GTK_WIDGET(pad), icon_get("dlg_ask"),
            lingo_sym_get_str({{"COUNT", std::to_string(left->pages.size())}, {"PATH", pictures}},
                              "pad-dialog",
                              "Scans that were never saved: %COUNT%. Move them to %PATH%, or delete them?"),
            {{lingo_get_string("pad-dialog", "_Move"), to_pictures},
             {lingo_get_string("ktl-menu", "_Delete"), drop}});
    if (answer == to_pictures)
        run_beside_main_loop([&] {
            for (pad_list_entry_t &page : left->pages)
                save_page(page, take_free_target(target_of(page, pictures, "not-saved")), true);
        });
    // Also true for an empty list. Folders are kept only if the answer was not to delete and some
    // page is unsaved: one failure among five pages keeps them all, and so does an answer that is
    // neither button, since nothing was saved then.
    const bool all_saved = std::ranges::all_of(left->pages, &pad_list_entry_t::saved);
    for (const auto &folder : left->folders)
        folder->keep(answer != drop && !all_saved);
    if (answer == to_pictures)
        show_message(pad, all_saved ? "dlg_info" : "dlg_error",
                     format("%s %s",
                            all_saved ? lingo_get_string("pad-dialog", "Saved in")
                                      : lingo_get_string("capture_pad", "Error copy file"),
                            pictures.c_str()));
}

// The order matters: names first, since the dialog can also change the destination; then the
// folder, the targets, the permission to write, and at last the files. Each step may run the main
// loop, so `destroyed` is looked at after each before the widgets are used again.
int tvk_capture_pad_copy(TvkCapturePad *pad, bool show_msg, bool del) {
    auto &m = pad->m;
    const ktl::ref alive(pad);
    const ktl::raised busy(m.busy);
    LogPrint(1, "tvk_capture_pad_copy: entry\n");
    const bool asks_names = !m.session.capture_to_image_path;
    // With six pages and four views, four are saved when names are asked for, and all six
    // otherwise.
    const std::size_t views = m.views.size(),
                      count = asks_names ? std::min(m.pad_list.size(), views) : m.pad_list.size();
    if (count == 0)
        return 0;
    if (asks_names) {
        // The search for free names gets copies of the session and the pages, so it does not
        // depend on the pad. If it brings no answer, the session's own names are offered.
        const auto names = ktl::ask_beside_main_loop(
            [session = m.session, pages = pad_list_t(m.pad_list.begin(), m.pad_list.begin() + long(count))] {
                return free_names(session, pages);
            });
        const std::vector<std::string> usual(m.session.names.begin(), m.session.names.begin() + long(count));
        const auto chosen =
            m.destroyed ? std::nullopt : choose_names(GTK_WIDGET(pad), m.session_name, names.value_or(usual));
        if (!chosen || m.destroyed)
            return 0;
        m.session = *chosen;
    }
    if (!has_destination(pad) || m.destroyed)
        return 1;
    std::vector<std::string> targets;
    for (std::size_t n = 0; n < count; n++) {
        // Pages behind the views start from the target of the page one round earlier. With two
        // views the third page begins with the first one's target, and take_free_target finds it
        // another name.
        const std::string target = n < views
                                       ? target_of(m.pad_list[n], m.session.image_path, m.session.names[n])
                                       : targets[n - views];
        // When the operator is to be asked, the plain target is kept, or may_write would find
        // nothing to ask about.
        targets.push_back(show_msg && asks_names ? target : take_free_target(target));
    }
    if (!may_write(pad, targets, show_msg && asks_names) || m.destroyed)
        return 1;

    const std::string failures = write_pages(pad, targets);
    // Counts the whole list, including pages behind the views that were not part of this save.
    // keep_scans is told before the check of `destroyed`, because unsaved scans matter even if the
    // pad is gone.
    const auto left = std::ranges::count(m.pad_list, false, &pad_list_entry_t::saved);
    keep_scans(pad, left > 0);
    if (m.destroyed)
        return !failures.empty();
    // With pages left, the saved ones go even without `del`, so that the unsaved move up into the
    // views and can be saved next.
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
    // Pages that are merely left over are no failure: four saved out of six gives 0 with a warning
    // in the status line.
    return !failures.empty();
}
