/*
 * Runs slow page work for the image manager without blocking its main loop. Functions such as
 * import_files() and rescan_page() put tasks into one queue, m.work, and return at once. When a
 * task's turn comes, start() looks at the job on the main thread and hands a preparation to the
 * worker thread; its result is posted back, and finish() puts it into the store. Pages may move or
 * vanish in between, so tasks remember image ids and look the place up again. A stop flag shared
 * with the thread and the posted result makes a dropped task end without effect.
 */
#include "gui/img-mng/img_work.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/copy.h"
#include "base/files/path.h"
#include "base/process/argv.h"
#include "common/image_viewer.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/toolkit/main_thread.h"
#include "gui/view/view.h"
#include "image/tvk_img_check.h"
#include "img-name/page_path.h"

// Starts the task only when the queue was empty. Otherwise the one in front is still at work, and
// finish() or take_back() starts the next one when it leaves.
void img_work::add(task next) {
    tasks_.push_back(std::move(next));
    if (tasks_.size() == 1)
        start_next();
}

// The page must not be empty, since tasks that change no picture carry an empty string and would
// match.
bool img_work::changes(cstr page) const {
    return std::ranges::find(tasks_, page.str(), &task::changes) != tasks_.end();
}

bool img_work::take_back(cstr page) {
    // The search runs backwards, so that of two tasks for one page the later one goes first.
    const auto last = std::ranges::find(tasks_.rbegin(), tasks_.rend(), page.str(), &task::changes);
    if (last == tasks_.rend())
        return false;
    // Worked out before the erase, which makes the iterators invalid. With three tasks and the
    // match at index 0, std::next(last) is rend(), so it is the one that runs.
    const bool runs = std::next(last) == tasks_.rend();
    // A reverse iterator's base() lies one element further on. For a match at index 1, last.base()
    // is index 2 and std::next(last).base() is index 1, the element meant.
    tasks_.erase(std::next(last).base());
    if (runs)
        interrupt();
    // Must come after interrupt(): the next task takes a copy of stop_, and with the old flag it
    // would be stopped before it began.
    if (runs && !tasks_.empty())
        start_next();
    return true;
}

void img_work::interrupt() {
    // The old flag is set for the thread and the result that still hold it, while a fresh one
    // takes its place for the tasks to come.
    std::exchange(stop_, std::make_shared<ktl::stop_flag>())->set();
    // Ends the wait for another try at finish(), which would otherwise work on a task that has
    // left the queue.
    retry_.stop();
}

void img_work::stop() {
    if (!tasks_.empty())
        LogPrint(1, "img_work: %zu tasks stopped\n", tasks_.size());
    interrupt();
    tasks_.clear();
}

// Assigning an empty jthread joins the old one. The destructor relies on this, because the
// thread's function uses this object up to its last step.
void img_work::cancel() {
    stop();
    thread_ = {};
}

void img_work::start_next() {
    // Counted before the thread exists, so is_running() stays true for a stopped task that has
    // already left the queue but is still preparing.
    preparing_++;
    // A stopped task may still be copying; its successor waits for that, not the main loop.
    thread_ = std::jthread(
        [this, stop = stop_, prepare = tasks_.front().start(), before = std::move(thread_)]() mutable {
            // Joins the previous thread here. Since thread_ was moved into the lambda, assigning
            // the new thread to it has nothing to join and does not block the main loop.
            before = {};
            auto result = std::make_shared<prepared_pages>(prepare(*stop));
            preparing_--;
            ktl::post_to_main_thread([this, stop, result] {
                if (!stop->is_set()) // else this object may be gone
                    finish(result);
            });
        });
}

void img_work::finish(const std::shared_ptr<prepared_pages> &result) {
    // While the task's own finish() runs, changes() and take_back() must not find it, or it could
    // be erased under its own call. The task stays in the queue, so an add() from there only
    // queues.
    const std::string page = std::exchange(tasks_.front().changes, ""); // too late to take it back
    if (!tasks_.front().finish(*result)) {
        tasks_.front().changes = page;
        // The result is kept for the next try, so the preparation is not done twice. Until then
        // the page's id is back, and the task can still be taken back.
        return retry_.start(50, [this, result] { return finish(result), false; });
    }
    tasks_.pop_front();
    if (!tasks_.empty())
        start_next();
}

namespace ktl::img_mng {

const char *page_is_gone() {
    return lingo_get_string("img_mng", "The image was changed meanwhile");
}

namespace {

// An empty error stands for success, which open_in_external_viewer() makes use of.
prepared_pages failed(cstr error) {
    prepared_pages result;
    result.error = error.str();
    return result;
}

// Adds a task that makes pages from the current one; they go to its place plus `offset`.
int add_page_task(
    TvkImgMng &self, const char *activity, int mode, int offset,
    std::function<prepared_pages(cstr capture, const img_list_entry_t &, const stop_flag &)> prepare) {
    auto &m = self.m;
    // Needs a current page, which the callers check. start() and finish() share this copy: the
    // first refreshes it when the turn comes, and the second compares the job with it.
    auto page = std::make_shared<img_list_entry_t>(m.store->entry(m.current));
    auto start = [&self, &m, page, activity, prepare]() -> img_work::preparation {
        // Looked up by id, because tasks ahead in the queue may have inserted or removed pages
        // since. Place 0 means that the page is gone.
        const int place = m.store->place_of(page->image.str());
        if (!place)
            return [](const stop_flag &) { return failed(page_is_gone()); };
        say(self, activity, TVK_STATUS_WORK);
        *page = m.store->entry(place);
        // The thread gets its own copies of capture and entry, so that it does not read the store
        // while the main loop changes it.
        return [prepare, capture = m.store->capture(), entry = *page](const stop_flag &stop) {
            return prepare(capture, entry, stop);
        };
    };
    auto finish = [&self, &m, page, mode, offset](const prepared_pages &result) {
        if (is_busy(self))
            return false;
        flush_edits(self);
        const int place = m.store->place_of(page->image.str());
        // The result belongs to the version that start() saw. If that was version 3 and the page
        // now has version 4, storing it would overwrite the newer picture, so it is dropped with a
        // message.
        if (!place || m.store->entry(place).image_version != page->image_version)
            alert(self, page_is_gone()); // also when its files could not be read any more
        else if (!result.error.empty())
            alert(self, result.error);
        else if (written(self, m.store->add(mode, place + offset, result.pages, img_store::origin::copy))) {
            say_ready(self);
            // An operator who has gone on meanwhile, or is typing, stays where he is.
            if (!offset || m.current_id != page->image.str() || field_in_use(self))
                stay(self);
            else
                show_page(self, place + offset);
            return true;
        }
        // Reached after a failure. It still returns true, because false would mean another try,
        // and the queue would hang on this task.
        refresh(self);
        return true;
    };
    // Only a rescan names its page, so a duplicate can be stopped but not taken back by page.
    m.work.add({start, finish, mode == IMG_MODE_VIRTUAL_RESCAN ? page->image.str() : ""});
    refresh(self); // it can be taken back from now on
    return 0;
}

bool has_image(TvkImgMng &self) {
    if (self.m.current && self.m.store->entry(self.m.current).flag & IMG_FLAG_IMAGE)
        return true;
    say(self, lingo_get_string("img_mng", "No image available"));
    return false;
}

// Files that are imported together stay together, wherever the operator goes meanwhile.
struct import_run {
    int mode;              // IMG_MODE_APPEND, _INSERT or _REPLACE
    std::string replaced;  // the id of the page that the first one replaces
    img_store::mark place; // where the others go; null: at the end
    // Files whose turn is not over yet, failed ones included; report() is due when it reaches 0.
    std::size_t left;
    std::vector<std::string> errors;

    void store(TvkImgMng &self, const std::string &file, const prepared_pages &result) {
        constexpr auto import = img_store::origin::import;
        auto &m = self.m;
        img_store &job = *m.store;
        std::string error = result.error;
        // If the page to be replaced has been deleted meanwhile, this is 0 and the file goes to
        // the kept place instead.
        const int old = job.place_of(replaced);
        // A replacement needs no extra room, so a full job refuses only files that would add
        // pages.
        if (error.empty() && tvk_img_mng_max_images(widget_of(self)) && !old)
            error = lingo_get_string("img_mng", "The job is full");
        const int stored = !error.empty() ? 0
                           : old          ? job.add(IMG_MODE_REPLACE, old, result.pages, import)
                           : place        ? job.add(IMG_MODE_BEHIND, *place, result.pages, import)
                                          : job.add(IMG_MODE_APPEND, 0, result.pages, import);
        if (!stored) {
            errors.push_back(tvk_split_file_part(file).value_or("") + ": "
                             + (error.empty() ? lingo_get_string(
                                    "img_mng", "The image cannot be written. Is the disk full?")
                                              : error));
            LogPrint(1, "img_mng: ERROR import %s\n", errors.back().c_str());
            return;
        }
        // Only now, so that after a failed first file the next one still replaces the page, while
        // after a stored one the others line up behind it.
        replaced.clear();
        // If the file went to place 4, the next goes to 5. This holds for an append too: its later
        // files follow the first one, even when other pages have been added at the end since.
        place = job.keep_place(stored + 1);
        if ((m.shown_import != this || field_in_use(self)) && stay(self))
            return;
        show_page(self, stored);
        // Set again after show_page(), so that the next file of this run is still recognised as
        // the import on view.
        m.shown_import = this;
        if (mode == IMG_MODE_APPEND)
            m.behind_inserted.reset();
        else if (mode == IMG_MODE_INSERT)
            m.behind_inserted = place;
    }

    void report(TvkImgMng &self) const {
        // With 15 errors the message gives the count 15, then 12 lines and "...".
        constexpr std::size_t listed = 12;
        if (errors.empty())
            return say_ready(self);
        std::string text = lingo_sym_get_str({{"COUNT", std::to_string(errors.size())}}, "img_mng",
                                             "Files not imported: %COUNT%");
        for (std::size_t i = 0; i < std::min(errors.size(), listed); i++)
            text += "\n" + errors[i];
        alert(self, errors.size() > listed ? text + "\n..." : text);
    }
};

} // namespace

int import_files(TvkImgMng &self, const std::vector<std::string> &files) {
    auto &m = self.m;
    if (!m.store || refuses(self))
        return 1;
    // Modes numbered above IMG_MODE_INSERT count as an insert.
    const int mode = replaces(self) ? IMG_MODE_REPLACE : std::min(m.mode, int(IMG_MODE_INSERT));
    auto run = std::make_shared<import_run>(import_run{.mode = mode, .left = files.size()});
    if (m.current && mode == IMG_MODE_REPLACE)
        run->replaced = m.store->entry(m.current).image.str();
    // When page 3 is replaced, the further files go in from place 4. Without a current page both
    // replaced and place stay empty, and the files are appended.
    if (m.current && mode != IMG_MODE_APPEND)
        run->place = m.store->keep_place(run->replaced.empty() ? place_to_insert(self) : m.current + 1);
    // Kept only to compare addresses; the tasks own the run.
    m.shown_import = run.get();
    for (const std::string &file : files) {
        auto start = [&self, file]() -> img_work::preparation {
            say(self,
                lingo_sym_get_str({{"FILE", tvk_split_file_part(file).value_or("")}}, "img_mng",
                                  "Import %FILE%"),
                TVK_STATUS_WORK);
            return [capture = self.m.store->capture(), file](const stop_flag &stop) {
                return prepare_import(capture, file, stop);
            };
        };
        auto finish = [&self, run, file](const prepared_pages &result) {
            if (is_busy(self))
                return false;
            flush_edits(self);
            run->store(self, file, result);
            // Counts down for failed files too, so there is one report at the end instead of a
            // message for each file.
            if (--run->left == 0)
                run->report(self);
            return true;
        };
        m.work.add({start, finish});
    }
    return 0;
}

int duplicate_page(TvkImgMng &self) {
    if (refuses(self) || !self.m.current)
        return 1;
    return add_page_task(self, lingo_get_string("img_mng", "Duplicate image"), IMG_MODE_BEHIND, 1,
                         [](cstr capture, const img_list_entry_t &page, const stop_flag &) {
                             // The copy does not look at the stop flag, so a stopped duplicate
                             // runs to its end and its result is then dropped.
                             return prepare_duplicate(capture, page);
                         });
}

int rescan_page(TvkImgMng &self, bool crop, double degrees) {
    if (refuses(self) || !has_image(self))
        return 1;
    GtkWidget *view = current_view(self);
    // A copy, taken before the tools are destroyed below.
    const tool_model_t drawn = crop ? tvk_view_get_tool_root(view).model() : tool_model_t();
    const int drawn_on = self.m.store->entry(self.m.current).image_version;
    if (tool_model_pages(drawn).empty() && degrees == 0)
        return 0;
    tvk_view_destroy_tools(view); // they would not fit the result, and a second click must not cut it again
    auto prepare = [drawn, drawn_on, degrees, direction = self.m.direction](
                       cstr capture, const img_list_entry_t &page, const stop_flag &stop) {
        // Areas fit only the picture they were drawn on. A mere turn has none and is applied to
        // whatever version it meets, so several quick turns add up.
        if (!drawn.areas.empty() && page.image_version != drawn_on) // an earlier task has turned or cut it
            return failed(page_is_gone());
        // A hotkey program does not wait for the view, which may still have had the size of the page before.
        int width = 0, height = 0;
        const bool has_size =
            tvk_img_check_get_wh(page_path(capture, page_file::image, page.image.str()), width, height);
        const tool_model_t areas = has_size ? tool_model_scale(drawn, width, height) : drawn;
        return prepare_rescan(capture, page, tool_model_pages(areas, direction), degrees, stop);
    };
    return add_page_task(self, lingo_get_string("img_mng", "Process image"), IMG_MODE_VIRTUAL_RESCAN, 0,
                         prepare);
}

// One page at a time, so that the main loop comes round between them.
int purge_versions(TvkImgMng &self) {
    auto &m = self.m;
    if (!m.store || refuses(self))
        return 1;
    auto failed_before = std::make_shared<bool>(false);
    // Nothing to prepare: the work is done in finish(), on the main thread, because it changes the
    // store.
    auto start = []() -> img_work::preparation { return [](const stop_flag &) { return prepared_pages(); }; };
    for (int place = 1; place <= m.store->count(); place++) {
        auto finish = [&self, &m, failed_before,
                       id = m.store->entry(place).image.str()](const prepared_pages &) {
            if (is_busy(self))
                return false;
            // After the first failure the remaining tasks still run through, but purge nothing, so
            // a full disk is not reported once for each page.
            if (const int now = m.store->place_of(id); now && !*failed_before)
                *failed_before = !written(self, m.store->purge_versions(now));
            refresh(self);
            return true;
        };
        // Pages at version 0 get no task. Three pages with versions 0, 2 and 1 make two tasks.
        if (m.store->entry(place).image_version > 0)
            m.work.add({start, finish});
    }
    return 0;
}

int open_in_external_viewer(TvkImgMng &self) {
    if (!has_image(self))
        return 1;
    const std::string viewer = ktl_env_get(nullptr, "USER_IMAGE_VIEWER");
    if (gen_argv(viewer).empty()) {
        say(self, lingo_get_string("img_mng", "No external image viewer"));
        return 1;
    }
    const std::string source = tvk_img_mng_get_current_special_file_name(widget_of(self))
                                   .value_or(self.m.store->file(self.m.current, IMG_DATA_IMAGE));
    // A copy, since the viewer may be an editor.
    if (!self.m.viewer_folder)
        self.m.viewer_folder = std::make_unique<work_folder>();
    // The extension follows the format read from the file, not its name, so that the viewer can go
    // by it.
    const std::string copy =
        *self.m.viewer_folder
        / format("page-%d.%s", self.m.current, tvk_get_img_ext(tvk_read_img_format(source)));
    const img_work::preparation show = [source, copy, viewer](const stop_flag &) {
        if (tvk_copy_file(source, copy, COPY_LAZY) != 0)
            return failed(lingo_get_string("img_mng", "ERROR: copy image"));
        return failed(open_in_image_viewer(viewer, copy)
                          ? ""
                          : lingo_get_string("img_mng", "No external image viewer"));
    };
    auto finish = [&self](const prepared_pages &result) {
        if (!result.error.empty())
            alert(self, result.error);
        return true;
    };
    // Source and copy were settled at the call, so the page shown is the one that was current
    // then, even if the task has to wait.
    self.m.work.add({[show] { return show; }, finish});
    return 0;
}

} // namespace ktl::img_mng
