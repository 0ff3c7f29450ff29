// An operator with his books, his colleagues and their computers, played at random on the real request, queue
// and worker. A simple model beside them knows the pages that were scanned, the files that are somebody's,
// and what each of them did. It judges two things: no page and no file is lost, and no job is refused where
// nothing was in its way.
//
// KTL_ROUNDS=500 plays so many rounds, KTL_SEED=17 begins with that one.
#include "queue_test.h"

#include "base/core/format.h"
#include "common/ktl_env.h"
#include "finalize/answers.h"
#include "finalize/job_list.h"
#include "gui/queue/request.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"
#include "test-finalize/queue_process.h"
#include "test-images/images.h"
#include "test-share/share.h"

#include <deque>
#include <filesystem>
#include <fstream>
#include <random>
#include <regex>
#include <sys/prctl.h>
#include <sys/wait.h>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

std::string bytes_of(const std::string &path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A file that is somebody's.
struct known_file {
    std::string bytes;
    int since = 0;             // which change this is
    bool may_go = false;       // the operator has agreed
    const void *job = nullptr; // that has delivered it so
    bool came_in_a_run = false;
};

// What a job is to make.
struct output {
    std::string path;
    std::vector<int> pages; // places in the book, from 1
    std::string text;       // of a file without pictures
};

enum class consent { none, merge, overwrite, remove };

// What a page script does. THERE is where it brings the pages, NAME the book, LAST its last page.
struct page_script {
    const char *what, *text;
    bool brings = false, moves = false, fails = false;
    bool lingers = false; // it goes on behind the run
} const page_scripts[] = {
    {"copies the pages", R"(cp "$2" THERE/)", true},
    {"moves the pages", R"(mv "$2" THERE/)", true, true},
    {"moves all pages with the last", R"(case "$2" in *LAST*) mv "$9"/NAME-0*.jpg THERE/;; esac; true)",
     false, true},
    {"uploads the pages", R"((sleep 0.05; echo uploading; cp "$2" THERE/) &)", true, false, false, true},
    {"uploads the pages for so long at most",
     R"(timeout 20 sh -c 'sleep 0.05; echo uploading; cp "$0" THERE/' "$2" &)", true, false, false, true},
    {"fails once", R"(test -e THERE/NAME-failed || { touch THERE/NAME-failed; exit 1; })", false, false,
     true},
};

struct book {
    book(const std::string &root, int pages, const std::string &name) : job(root, pages, name), name(name) {}

    scanned_job job;
    const std::string name;
    std::vector<std::string> scans; // as they are now
    std::vector<int> widths;        // of their pictures, each its own
    std::set<int> marked;
    std::set<std::string> formats;
    std::string images, texts, trace; // folders
    bool has_texts = false, has_trace = false, needs_server = false;
    const page_script *script = nullptr;
    std::string there; // where it brings the pages

    // The last request
    std::vector<output> outputs;
    consent about_images = consent::none, about_texts = consent::none;
    int seen_images = 0, seen_texts = 0; // the last change that the operator was shown
    bool deletes = false, is_queued = false, has_run = false, was_killed = false, was_cut = false;
    std::string reason;          // for which it may fail; empty for a sound job
    std::set<std::string> taken; // outputs that others have removed since

    // Until their deletion has begun.
    bool has_captures() const {
        return fs::exists(job.in_capture("info")) && fs::exists(job.in_capture("images"));
    }
    bool makes(const std::string &path) const { return std::ranges::count(outputs, path, &output::path) > 0; }
    consent about(const std::string &path) const {
        return texts != images && path.starts_with(texts + '/') ? about_texts : about_images;
    }
    // Whether nothing may stand under that name.
    bool is_new(const std::string &path) const { return makes(path) && about(path) <= consent::merge; }
    int seen(const std::string &path) const {
        return texts != images && path.starts_with(texts + '/') ? seen_texts : seen_images;
    }
    // Its script does that with all that has such a name.
    bool moves(const std::string &path) const {
        return script && script->moves && path.starts_with(images + '/' + name);
    }
    bool may_replace(const std::string &path) const {
        return (about(path) == consent::overwrite && makes(path))
               || (about_images == consent::remove && path.starts_with(images + '/'));
    }
};

// Nothing here needs a real disk.
const int in_memory = ::setenv("TMPDIR", "/dev/shm", 1);

struct Rounds : queue_test {
    std::mt19937 random;
    std::string log;
    std::string place; // of everything on this computer
    std::deque<book> books;
    std::map<std::string, known_file> files;
    int changes = 0, boots = 0, pictures = 0;
    std::string told; // by the last message
    std::optional<queue_process> queue;
    bool may_lose_power = false, is_working = false, is_full = false;
    std::optional<share> server;
    bool is_server_known = false; // by a request
    std::string trouble;          // of it; empty while it works

    // As the first process of a container, which collects nothing that has ended.
    Rounds() { ::prctl(PR_SET_CHILD_SUBREAPER, 1); }

    int upto(int count) { return std::uniform_int_distribution(1, count)(random); }
    bool once_in(int count) { return upto(count) == 1; }
    auto &any_of(auto &list) { return *std::next(std::begin(list), upto(int(std::size(list))) - 1); }

    template <typename... Args>
    void note(const char *format, const Args &...args) {
        log += ktl::format(format, args...) + '\n';
    }
    static void fault(const std::string &text) { ADD_FAILURE() << text; }

    // The books

    void scan(book &of, int page) {
        const int width = 60 + ++pictures;
        write_jpeg(of.job.image_of(page), {.width = width, .height = 40});
        of.scans.at(page - 1) = bytes_of(of.job.image_of(page));
        of.widths.at(page - 1) = width;
    }

    void add_book() {
        const int pages = upto(4);
        const std::string name = ktl::format("book-%zu", books.size() + 1);
        book &made = books.emplace_back(place, pages, name);
        made.scans.resize(pages);
        made.widths.resize(pages);
        for (int page = 1; page <= pages; page++) {
            scan(made, page);
            if (once_in(2)) {
                made.marked.insert(page);
                made.job.change_entry(page, [](img_list_entry_t &entry) { entry.uflags = IMG_UFLAG_MARKED; });
            }
        }
        std::string out = made.job.out;
        if (server && !once_in(4)) {
            out = server->path() + (once_in(2) ? "" : "/books");
            made.job.set_value("finalize_path", out);
        }
        made.images = out + (once_in(3) ? "/common" : '/' + name);
        made.formats = {"image"};
        if (once_in(3))
            made.formats.insert("folpdf");
        if (once_in(6))
            made.formats.insert("tif");
        made.has_texts = once_in(3);
        made.texts = once_in(3)             ? made.images
                     : server && once_in(2) ? server->path() + "/texts"
                                            : place + "/out/texts";
        made.has_trace = once_in(4);
        made.trace = once_in(2) ? made.images : place + "/out/index";
        made.needs_server = server
                            && (made.images.starts_with(server->path())
                                || (made.has_texts && made.texts.starts_with(server->path())));
        job_definition_t &definition = made.job.definition;
        definition.image_path = made.images;
        definition.text_files = {
            .on = made.has_texts, .path = made.texts, .entry = "%s(job_name) %04d(page_number)"};
        definition.trace_log = {.on = made.has_trace, .path = made.trace, .entry = "%04d(page_number);"};
        if (once_in(3))
            add_script(made);
        made.job.use_formats({made.formats.begin(), made.formats.end()});
        note("%s has %d pages, goes to %s%s%s%s%s", name.c_str(), pages, made.images.c_str(),
             made.has_texts ? (", texts to " + made.texts).c_str() : "",
             made.has_trace ? ", with a trace log" : "", made.script ? ", a script " : "",
             made.script ? made.script->what : "");
    }

    void add_script(book &of) {
        of.script = &any_of(page_scripts);
        of.there = place + "/there";
        fs::create_directories(of.there);
        std::string text = of.script->text;
        for (auto [word, value] : {std::pair<const char *, std::string>("THERE", of.there),
                                   {"NAME", of.name},
                                   {"LAST", ktl::format("%s-%04zu", of.name.c_str(), of.scans.size())}})
            text = std::regex_replace(text, std::regex(word), value);
        of.job.definition.finalize_batch = of.job.in_capture("page-script");
        write_file(of.job.definition.finalize_batch, text);
    }

    static std::vector<output> outputs_of(const book &of, int selection) {
        std::vector<output> outputs;
        std::vector<int> all;
        std::string trace;
        const bool only_marked = selection == FINALIZE_MARKED_IMAGES,
                   by_mark = only_marked || selection == FINALIZE_MARKED_IMAGES_NORMAL;
        for (int page = 1, number = 0; page <= int(of.scans.size()); page++) {
            const bool is_marked = of.marked.contains(page);
            number += is_marked || !only_marked;
            if (by_mark && !is_marked)
                continue;
            const std::string stem = ktl::format("/%s-%04d", of.name.c_str(), number);
            if (of.formats.contains("image"))
                outputs.push_back({of.images + stem + ".jpg", {page}});
            if (of.formats.contains("tif"))
                outputs.push_back({of.images + stem + ".tif", {page}});
            if (of.has_texts)
                outputs.push_back(
                    {of.texts + stem + ".txt", {}, ktl::format("%s %04d", of.name.c_str(), number)});
            trace += ktl::format("%04d;\n", number);
            all.push_back(page);
        }
        if (of.formats.contains("folpdf"))
            outputs.push_back({of.images + '/' + of.name + "-multi-page.pdf", all});
        if (of.has_trace)
            outputs.push_back({of.trace + '/' + of.name + ".idx", {}, trace});
        return outputs;
    }

    // The files

    // Where a file really lies. The server knows that also while this computer does not reach it.
    std::string at(const std::string &path) const {
        return server && path.starts_with(server->path() + '/')
                   ? server->folder() + path.substr(server->path().size())
                   : path;
    }
    bool exists(const std::string &path) const { return fs::exists(at(path)); }

    bool shows(const book &of, const output &made, const std::string &path) const {
        const std::string file = at(path), bytes = bytes_of(file);
        if (bytes.empty())
            return false;
        if (made.pages.empty())
            return bytes == made.text;
        if (file.ends_with(".jpg"))
            return bytes == of.scans.at(made.pages[0] - 1);
        if (file.ends_with(".tif")) {
            const auto picture = ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new_from_file(file.c_str(), nullptr));
            return picture && gdk_pixbuf_get_width(picture.get()) == of.widths.at(made.pages[0] - 1);
        }
        return bytes.find("%%EOF") != bytes.npos && std::ranges::all_of(made.pages, [&](int page) {
                   return bytes.find(ktl::format("/Width %d", of.widths.at(page - 1))) != bytes.npos;
               });
    }
    // Where the page script brings it, if it does.
    static std::string place_there(const book &of, const output &made) {
        return of.script && (of.script->brings || of.script->moves) && made.path.ends_with(".jpg")
                   ? of.there + '/' + fs::path(made.path).filename().string()
                   : "";
    }
    bool is_whole(const book &of, const output &made) const {
        return shows(of, made, made.path)
               || (of.script && of.script->moves && shows(of, made, place_there(of, made)));
    }

    // Other people

    // Until a disk tells another time, which takes longer on a busy machine.
    void tick() const {
        const std::int64_t now = finalize_moment(KTL_ENV->path_tmp);
        while (finalize_moment(KTL_ENV->path_tmp) == now)
            ::usleep(1000);
    }
    void bring(const std::string &path, bool in_a_run = false) {
        note("a colleague %s %s", files.contains(path) ? "changes" : "brings", path.c_str());
        fs::create_directories(fs::path(at(path)).parent_path());
        const std::string bytes = ktl::format("theirs %d\n", ++changes);
        write_file(at(path), bytes);
        files[path] = {.bytes = bytes, .since = changes, .came_in_a_run = in_a_run};
    }
    void take(const std::string &path) {
        note("a colleague removes %s", path.c_str());
        fs::remove(at(path));
        files.erase(path);
    }

    void meddle() {
        book &near = any_of(books);
        std::string path = ktl::format("%s/notes-%d.txt", near.images.c_str(), upto(3));
        const int what = upto(10);
        if (what <= 4) {
            const std::vector<output> outputs = near.is_queued ? near.outputs : outputs_of(near, 0);
            path = any_of(outputs).path;
        } else if (what <= 7 && !files.empty()) {
            path = any_of(files).first;
        }
        const bool is_known = files.contains(path), goes = is_known && once_in(2);
        if (exists(path) != is_known) // it is just being made, or has gone with an answer
            return;
        bool in_a_run = false;
        for (const book &other : books) {
            const bool is_near = other.makes(path) || other.may_replace(path)
                                 || (other.script && path.starts_with(other.there + '/' + other.name));
            if (is_near && !other.is_queued && !other.has_captures()) // the last copy
                return;
            if (other.is_queued && other.moves(path))
                return;
            if (!is_near || !other.is_queued || !other.has_run)
                continue;
            // Between two looks nobody is safe, and after a kill all that stands there counts as the job's.
            if (is_known || is_working || other.was_killed || !other.is_new(path))
                return;
            in_a_run = true;
        }
        if (!goes)
            for (book &other : books)
                if (other.is_queued && (other.makes(path) || other.may_replace(path)))
                    other.reason = path + " came since the question";
        tick();
        goes ? take(path) : bring(path, in_a_run);
        tick();
    }

    // While a job runs, but so far from the page at hand that it has to notice.
    void meddle_with_a_run() {
        for (book &running : books) {
            std::vector<std::string> pages;
            for (const output &made : running.outputs)
                if (made.path.ends_with(".jpg"))
                    pages.push_back(made.path);
            if ((running.script && running.script->moves) // nobody sees how far it is
                || !running.is_queued || !running.has_run || pages.size() < 3 || exists(pages.back()))
                continue;
            if (exists(pages[0]) && exists(pages[1]) && !files.contains(pages[0])
                && !files.contains(pages[1])) {
                running.reason = pages[0] + " was removed";
                running.taken.insert(pages[0]);
                return take(pages[0]);
            }
            if (!exists(pages[pages.size() - 3]) && running.is_new(pages.back()) && !running.was_killed) {
                running.reason = pages.back() + " came during the run";
                return bring(pages.back(), true);
            }
        }
    }

    // The server

    void server_fails(const char *how) {
        if (!server || !trouble.empty() || !is_server_known)
            return;
        trouble = how;
        note("the server: %s", how);
        if (trouble == "unmounted")
            server->unmount();
        else
            server->behave(how);
    }
    void server_returns() {
        if (trouble.empty())
            return;
        note("the server is back");
        if (trouble == "unmounted") {
            for (const std::string &name : names_in(server->path()))
                fault("hidden below the mount: " + name);
            server->mount();
        }
        server->behave("");
        trouble.clear();
        queue.reset(); // the next one looks at once
    }

    // The operator

    void answer_questions(book &of, bool is_determined) {
        ktl::on_message = [this, &of, is_determined](cstr text, bool is_question) {
            const std::string asked = text.str();
            if (!is_question) {
                told = asked;
                when_shown("TvkMsg", [](GtkWidget *box) { click(box, "Ok"); });
            } else if (asked.find("Y/N") != asked.npos) {
                when_shown("TvkYesNo", [](GtkWidget *box) { click(box, "Yes"); });
            } else {
                when_shown("TvkAsk", [=, this, &of, seen = changes](GtkWidget *box) {
                    std::string choice = choose(box, is_determined);
                    note("  %s %s", asked.substr(0, asked.find('\n')).c_str(), choice.c_str());
                    const consent given = choice == "Delete"      ? consent::remove
                                          : choice == "Overwrite" ? consent::overwrite
                                                                  : consent::merge;
                    if (choice == "Cancel")
                        told = "cancelled";
                    else if (asked.starts_with("Directory " + of.images + " exist"))
                        of.about_images = given, of.seen_images = seen;
                    else if (asked.starts_with("Directory " + of.texts + " exist"))
                        of.about_texts = given, of.seen_texts = seen;
                    else if (asked.starts_with("Trace log file"))
                        files.erase(of.trace + '/' + of.name + ".idx");
                    if (!is_determined && once_in(4))
                        meddle();
                    click(box, choice.c_str());
                });
            }
        };
    }
    std::string choose(GtkWidget *box, bool is_determined) {
        std::vector<std::string> offered;
        for (const char *label : {"Merge", "Overwrite", "Delete"})
            if (find(box, label))
                offered.push_back(label);
        if (offered.empty() || (!is_determined && once_in(15)))
            return "Cancel";
        return is_determined ? offered[offered.size() > 1] : any_of(offered);
    }

    void request(book &of, bool is_determined = false) {
        if (of.is_queued || !of.has_captures() || trouble == "full")
            return;
        const int selections[] = {FINALIZE_ALL_IMAGES, FINALIZE_ALL_IMAGES, FINALIZE_ALL_IMAGES,
                                  FINALIZE_MARKED_IMAGES, FINALIZE_MARKED_IMAGES_NORMAL};
        const int selection = of.marked.empty() ? FINALIZE_ALL_IMAGES : any_of(selections);
        of.deletes = selection == FINALIZE_ALL_IMAGES && once_in(3);
        of.outputs = outputs_of(of, selection);
        of.about_images = of.about_texts = consent::none;
        told = "";
        of.reason = of.script && of.script->fails && !fs::exists(of.there + '/' + of.name + "-failed")
                        ? "its script fails"
                        : "";
        of.has_run = of.was_killed = of.was_cut = false;
        of.taken.clear();
        of.is_queued = true; // for those who meddle
        note("%s: %s finalized%s", of.name.c_str(), selection ? "its marked pages are" : "it is",
             of.deletes ? " and deleted" : "");
        tick();
        answer_questions(of, is_determined);
        const auto ask = selection == FINALIZE_ALL_IMAGES      ? tvk_finalize_job
                         : selection == FINALIZE_MARKED_IMAGES ? tvk_finalize_marked_images
                                                               : tvk_finalize_marked_images_normal;
        const int result = of.deletes ? tvk_finalize_delete_job(top(), of.job.place.job_file, 0)
                                      : ask(top(), of.job.place.job_file, 0, false);
        ktl::on_message = {};
        if (result != 0) {
            of.is_queued = false;
            if (told != "cancelled" && trouble.empty() && of.reason.empty())
                fault("the request for " + of.name + " was refused: " + told);
            return;
        }
        for (auto &[path, file] : files)
            file.may_go |= (file.since <= of.seen(path) && of.may_replace(path))
                           || (of.script && path.starts_with(of.there + '/' + of.name)) || of.moves(path);
        for (book &other : books) // that has just ended: else nobody may delete there
            for (const output &made : other.outputs)
                if (other.is_queued && &other != &of && of.may_replace(made.path)) {
                    other.taken.insert(made.path);
                    files[made.path] = {.bytes = bytes_of(at(made.path)), .may_go = true};
                }
        for (const output &made : of.outputs)
            if (exists(made.path) && of.is_new(made.path))
                of.reason = "the name of " + made.path + " is taken";
        is_server_known |= of.needs_server;
        if (!is_working && once_in(6)) // else the queue has it by now
            delete_previous(of);
    }

    // As a ticket may ask for.
    void delete_previous(const book &of) {
        note("  what its last run has made is deleted");
        const auto ticket = ktl_cfg_open(finalize_marker_path(of.job.id, finalize_marker::ticket), 0);
        ktl_cfg_id_set_int(&ticket->item, "FinalizeJob.DeletePrevious", 1);
        EXPECT_EQ(ktl_cfg_write(ticket.get()), 0);
        for (auto &[path, file] : files)
            file.may_go |= file.job == &of;
    }

    // The queue

    void start_queue() {
        if (queue)
            return;
        may_lose_power = once_in(3);
        queue.emplace(ktl::format("%036d", boots), may_lose_power ? root / "remains" : "");
    }

    void work() {
        start_queue();
        for (book &each : books)
            each.has_run |= each.is_queued;
        is_working = true;
        steer();
        is_working = false;
        if (is_full) { // until the operator has made room
            queue.reset();
            for (book &each : books)
                if (each.is_queued)
                    each.reason = "the disk was full";
        }
        is_full = false;
    }
    void steer() {
        for (int moments = upto(3); moments > 0; moments--) {
            const int change = upto(once_in(3) ? 20 : 300);
            if (!queue->stands_before(change))
                break;
            note("before change %d", change);
            // Where the power may fail, nobody else writes to the disk: that would be cut too.
            const int what = upto(may_lose_power ? 10 : 16);
            if (what <= 4) {
                if (once_in(3))
                    ::usleep(upto(20) * 1000); // an outside program may be at it
                return what <= 2 || !may_lose_power ? kill() : cut_power();
            } else if (what == 5) {
                note("the queue is closed");
                return queue.reset();
            } else if (what <= 7) {
                note("the job is paused");
                for (book &each : books)
                    if (each.is_queued)
                        queue->tell("pause", each.job.id);
                if (!may_lose_power && once_in(2)) // for another book
                    request(any_of(books));
            } else if (what == 8) {
                give_up(any_of(books));
            } else if (what <= 10) {
                const char *const troubles[] = {"off", "unmounted", "full"};
                server_fails(any_of(troubles));
                if (!trouble.empty())
                    for (book &each : books)
                        if (each.is_queued && each.needs_server)
                            each.reason = "the server was off";
            } else if (what == 11) {
                request(any_of(books));
            } else if (what == 12) {
                note("the disk is full");
                queue->fill_disk();
                is_full = true;
            } else if (what <= 14) {
                meddle_with_a_run();
            } else {
                meddle();
            }
        }
        (void)queue->stands_before(0);
    }

    void kill() {
        note("the queue is killed");
        queue->kill();
        queue.reset();
        forget_run();
    }
    void cut_power() {
        note("the computer stops");
        for (const std::string &file : queue->cut_power())
            for (book &each : books)
                if (each.is_queued && each.may_replace(file))
                    each.reason = "the test cannot give " + file + " its time back";
        for (book &each : books)
            each.was_cut |= each.is_queued;
        queue.reset();
        boots++;
        forget_run();
    }
    // What stands under the names of a run that was killed counts as its own.
    void forget_run() {
        for (auto &[path, file] : files)
            file.may_go |= file.came_in_a_run;
        for (book &each : books)
            each.was_killed |= each.is_queued;
    }

    void give_up(book &of) {
        if (!of.is_queued)
            return;
        const char *const ways[] = {"abort", "remove"};
        const char *const way = any_of(ways);
        note("%s: %s", of.name.c_str(), way);
        of.reason = "given up";
        queue->tell(way, of.job.id);
    }

    void resume() {
        start_queue();
        const auto states = finalize_all_statuses();
        for (const book &each : books)
            if (const auto state = states.find(each.job.id);
                state != states.end() && state->second == FINALIZE_PAUSE) {
                note("%s goes on", each.name.c_str());
                queue->tell("start", each.job.id);
            }
    }

    // The judge

    void judge() {
        for (const auto &[path, file] : files)
            if (!file.may_go && bytes_of(at(path)) != file.bytes)
                fault("lost: " + path + (exists(path) ? " was replaced" : " has gone"));
        const auto states = finalize_all_statuses();
        for (book &each : books) {
            const auto found = states.find(each.job.id);
            const int state = found == states.end() ? 0 : found->second;
            if (each.is_queued && (state & FINALIZE_ENDED || !state))
                judge_end(each, state);
            judge_pages(each);
        }
    }

    void judge_end(book &ended, int state) {
        ended.is_queued = false;
        note("%s has ended: %s", ended.name.c_str(), state ? finalize_get_status_str(state) : "given up");
        if (state == FINALIZE_ERROR || !state) {
            if (ended.reason.empty())
                fault(ended.name + " is sound and was refused: " + why(ended));
            return;
        }
        // The power may have cut an upload. Then the captures stay.
        const bool may_lack_upload =
            ended.was_cut && ended.script && ended.script->lingers && ended.has_captures();
        for (const output &made : ended.outputs) {
            if (ended.taken.contains(made.path))
                continue;
            if (!is_whole(ended, made))
                fault(made.path + " is not whole after a success");
            const std::string there = place_there(ended, made);
            if (!there.empty() && ended.script->brings && ended.reason.empty() && !may_lack_upload
                && !wait_until([&] { return shows(ended, made, there); })) // it may be on its way
                fault(made.path + " has not come to " + ended.there);
            const std::string where = exists(made.path) ? made.path : there;
            files[where] = {.bytes = bytes_of(at(where)), .since = ++changes, .job = &ended};
        }
        // Whether the script has moved a page is not known after a kill.
        const bool is_unsure = ended.was_killed && ended.script && ended.script->moves;
        if (ended.deletes && ended.has_captures() && ended.reason.empty() && !is_unsure && !may_lack_upload)
            fault(ended.name + " was not deleted: " + why(ended));
    }

    void judge_pages(const book &of) {
        for (int page = 1; page <= int(of.scans.size()); page++) {
            if (bytes_of(of.job.image_of(page)) == of.scans[page - 1])
                continue;
            for (const output &made : of.outputs)
                if (std::ranges::count(made.pages, page) && !is_whole(of, made)
                    && !shows(of, made, place_there(of, made))
                    && !(files.contains(made.path) && files[made.path].may_go))
                    fault(ktl::format("lost: page %d of %s", page, of.name.c_str()));
        }
    }

    static std::string why(const book &of) {
        std::string text;
        for (const finalize_row_t &row : finalize_watch_job_list())
            if (row.jobid == of.job.id)
                text += finalize_get_status_str(row.status) + (": " + finalize_reason(row)) + '\n';
        for (const char *log : {"log/create.log", "log/exec.log"})
            if (const std::string bytes = bytes_of(of.job.in_capture(log)); !bytes.empty())
                text += bytes.substr(bytes.size() - std::min<std::size_t>(bytes.size(), 1500)) + "--\n";
        return text;
    }

    // The rounds

    void play(unsigned seed) {
        random.seed(seed);
        log.clear();
        books.clear();
        files.clear();
        place = env.home / "work";
        if (once_in(3)) {
            server.emplace();
            is_server_known = false;
            fs::create_directories(server->folder() + "/books");
        }
        for (int count = upto(4); count > 0; count--)
            add_book();
        if (once_in(2))
            meddle();
        request(books[0]);
        for (int steps = 2 + upto(12); steps > 0 && !HasFailure(); steps--)
            step();
        settle();
        server.reset();
        fs::remove_all(place);
        while (::waitpid(-1, nullptr, WNOHANG) > 0) {
        }
    }

    void step() {
        const int what = upto(14);
        if (what <= 3) {
            request(any_of(books));
        } else if (what <= 5) {
            meddle();
        } else if (what == 6) {
            const char *const troubles[] = {"off", "unmounted"};
            server_fails(any_of(troubles));
        } else if (what == 7) {
            server_returns();
        } else if (what == 8 && queue) {
            give_up(any_of(books));
        } else if (what == 9) {
            if (book &changed = any_of(books); !changed.is_queued && changed.has_captures()) {
                const int page = upto(int(changed.scans.size()));
                note("page %d of %s is scanned anew", page, changed.name.c_str());
                scan(changed, page);
            }
        } else {
            if (once_in(2))
                resume();
            work();
            judge();
        }
    }

    // Then everybody leaves the queue in peace, and every book has to be finished.
    void settle() {
        note("in peace");
        server_returns();
        queue.reset();
        const auto finish = [&] {
            resume();
            (void)queue->stands_before(0);
            judge();
            for (const book &each : books)
                if (each.is_queued)
                    fault(each.name + " is not finished: " + why(each));
        };
        finish();
        nothing_is_hidden();
        for (book &each : books)
            if (!each.reason.empty() && each.has_captures()) {
                for (const output &made : each.outputs) // he looks at what stands there
                    if (files.contains(made.path))
                        files[made.path].may_go = true;
                request(each, true);
                finish();
                if (!each.reason.empty() && each.reason != "its script fails")
                    fault(each.name + " cannot be finished: " + each.reason);
            }
        queue.reset();
        nothing_is_hidden();
    }

    // Such as a whole page beside the half one that has taken its name.
    void nothing_is_hidden() const {
        std::string hidden;
        const auto look = [&] {
            hidden.clear();
            for (const std::string &folder : {place + "/out", server ? server->folder() : place + "/none"})
                for (const std::string &name : names_in(folder))
                    if (fs::path(name).filename().string().starts_with('.'))
                        hidden = name;
            return hidden.empty();
        };
        if (!wait_until(look)) // a thread beside the queue gives back what was set aside
            fault("left behind: " + hidden);
    }
};

unsigned setting(const char *name, unsigned otherwise) {
    const char *value = std::getenv(name);
    return value ? unsigned(std::stoul(value)) : otherwise;
}

TEST_F(Rounds, LoseNoPageAndRefuseNoSoundJob) {
    const unsigned first = setting("KTL_SEED", std::random_device()()), rounds = setting("KTL_ROUNDS", 5);
    for (unsigned seed = first; seed != first + rounds && !HasFailure(); seed++) {
        try {
            play(seed);
        } catch (const fs::filesystem_error &error) {
            fault(error.what());
        }
        EXPECT_FALSE(HasFailure()) << "KTL_SEED=" << seed << '\n' << log;
    }
}

} // namespace
