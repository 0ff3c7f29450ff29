// An operator with his books, his colleagues and their computers, played at random on the real request, queue
// and worker. A simple model beside them knows the pages that were scanned, the files that are somebody's,
// and what each of them did. It judges two things: no page and no file is lost, and no job is refused where
// nothing was in its way.
//
// KTL_ROUNDS=500 plays so many rounds, KTL_SEED=17 begins with that one.
#include "queue_test.h"

#include "base/core/format.h"
#include "common/global_prop.h"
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

// A network share, or a disk of its own.
struct mounted_disk {
    explicit mounted_disk(const std::string &folder) : mount(folder) {}

    share mount;
    bool is_known = false; // a job has delivered there
    std::string trouble;   // empty while it works
    bool is_plain = false; // the operator says that the folder in its place is one now

    bool holds(const std::string &path) const { return (path + '/').starts_with(mount.path() + '/'); }
};

// What was asked for a book the last time, and what became of it.
struct last_request {
    std::vector<output> outputs;
    bool deletes = false, is_queued = false;
    std::string reason; // for which it may fail; empty for a sound job
    consent about_images = consent::none, about_texts = consent::none;
    int seen_images = 0, seen_texts = 0; // the last change that the operator was shown
    bool is_unattended = false;          // he was not asked, and then anything may be replaced
    bool is_here = false; // he wants it in the folder that a server has left, until that returns
    bool has_run = false, was_killed = false, was_cut = false;
    std::set<std::string> replaced; // files of others that give way once its own are whole
    std::set<std::string> taken;    // outputs that others have removed since
    std::string gone;               // one of them, during the run
};

struct book : last_request {
    book(const std::string &root, int pages, const std::string &name) : job(root, pages, name), name(name) {}

    scanned_job job;
    const std::string name;
    std::vector<std::string> scans; // as they are now
    std::vector<int> widths;        // of their pictures, each its own
    std::set<int> marked;
    std::set<std::string> formats;
    std::string finalize_path, images, masters, texts, trace; // folders
    bool has_texts = false, has_trace = false, has_moved = false;
    const page_script *script = nullptr;
    std::string there; // where it brings the pages

    // Until their deletion has begun.
    bool has_captures() const {
        return fs::exists(job.in_capture("info")) && fs::exists(job.in_capture("images"));
    }
    // Whether it delivers to that disk.
    bool needs(const mounted_disk &disk) const {
        return disk.holds(images) || (formats.contains("tif") && disk.holds(masters))
               || (has_texts && disk.holds(texts)) || (has_trace && disk.holds(trace));
    }
    bool is_built() const { return is_queued && fs::exists(job.in_capture("finalize.job")); }
    bool makes(const std::string &path) const { return std::ranges::count(outputs, path, &output::path) > 0; }
    consent about(const std::string &path) const {
        return texts != images && path.starts_with(texts + '/') ? about_texts : about_images;
    }
    // Whether nothing may stand under that name.
    bool is_new(const std::string &path) const { return makes(path) && about(path) <= consent::merge; }
    int seen(const std::string &path) const {
        return texts != images && path.starts_with(texts + '/') ? seen_texts : seen_images;
    }
    // Its script moves or replaces all that has such a name.
    bool leaves_to_script(const std::string &path) const {
        return script
               && (path.starts_with(there + '/' + name)
                   || (script->moves && path.starts_with(images + '/' + name)));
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
    std::deque<mounted_disk> disks;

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
        made.finalize_path = made.job.out;
        if (!disks.empty() && !once_in(4))
            made.finalize_path = disks[0].mount.path() + (once_in(2) ? "" : "/books");
        made.images = made.masters = made.finalize_path + (once_in(3) ? "/common" : '/' + name);
        made.formats = {"image"};
        if (once_in(3))
            made.formats.insert("folpdf");
        if (once_in(6))
            made.formats.insert("tif");
        if (disks.size() > 1 && !once_in(3)) {
            made.masters = disks[1].mount.path();
            made.images = made.finalize_path = fs::path(made.masters).parent_path();
            made.formats.insert("tif");
        }
        made.has_texts = once_in(3);
        made.texts = side_folder(made, "texts");
        made.has_trace = once_in(4);
        made.trace = side_folder(made, "index");
        if (once_in(3))
            add_script(made);
        define(made);
        note("%s has %d pages, goes to %s%s%s%s%s", name.c_str(), pages, made.images.c_str(),
             made.has_texts ? (", texts to " + made.texts).c_str() : "",
             made.has_trace ? ", with a trace log" : "", made.script ? ", a script " : "",
             made.script ? made.script->what : "");
    }

    // For what stands beside the images, or far from them.
    std::string side_folder(const book &of, const char *kind) {
        const std::string top = disks.empty() || once_in(2) ? place : disks[0].mount.path();
        const int where = upto(6);
        if (where <= 2)
            return of.images;
        if (where <= 4) // a new one for each book
            return top + "/store/" + of.name + '/' + kind;
        if (where == 5 && of.images.ends_with("/common"))
            return fs::path(of.images).parent_path() / "Common";
        return of.finalize_path + '/' + kind;
    }

    static void define(book &of) {
        job_definition_t &definition = of.job.definition;
        of.job.set_value("finalize_path", of.finalize_path);
        definition.image_path = of.images;
        definition.text_files = {
            .on = of.has_texts, .path = of.texts, .entry = "%s(job_name) %04d(page_number)"};
        definition.trace_log = {.on = of.has_trace, .path = of.trace, .entry = "%04d(page_number);"};
        for (image_files_info_t &format : definition.formats)
            if (format.prefix == "tif")
                format.name = (of.masters == of.images ? "" : fs::path(of.masters).filename().string() + '/')
                              + "%s(job_name)-%04d(page_number)";
        of.job.use_formats({of.formats.begin(), of.formats.end()});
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
                outputs.push_back({of.masters + stem + ".tif", {page}});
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
        for (const mounted_disk &disk : disks)
            if (disk.holds(path))
                return disk.mount.folder() + path.substr(disk.mount.path().size());
        return path;
    }
    bool exists(const std::string &path) const { return fs::exists(at(path)); }
    // The same for a book that may have gone into the folder which a server has left.
    std::string at(const std::string &path, const book &of) const {
        const bool is_here = of.is_here && std::ranges::any_of(disks, [&](const mounted_disk &disk) {
                                 return disk.trouble == "unmounted" && disk.holds(path) && fs::exists(path);
                             });
        return is_here ? path : at(path);
    }

    bool shows(const book &of, const output &made, const std::string &path) const {
        const std::string file = at(path, of), bytes = bytes_of(file);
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
        // Longer than the texts of a job, which knows its own files by size and time.
        const std::string bytes = ktl::format("change %d, made by one of the colleagues\n", ++changes);
        write_file(at(path), bytes);
        files[path] = {.bytes = bytes, .since = changes, .came_in_a_run = in_a_run};
    }
    void take(const std::string &path) {
        note("a colleague removes %s", path.c_str());
        fs::remove(at(path));
        files.erase(path);
    }

    // Whether the run has left that file as it was.
    bool is_yet_to_come(const book &of, const std::string &path) const {
        const known_file &file = files.at(path);
        return file.job != &of && bytes_of(at(path)) == file.bytes;
    }

    void meddle() {
        const auto stopped =
            std::ranges::find_if(books, [](const book &each) { return each.is_queued && each.has_run; });
        book &near = stopped != books.end() && once_in(2) ? *stopped : any_of(books);
        std::string path = ktl::format("%s/notes-%d.txt", near.images.c_str(), upto(3));
        const int what = upto(10);
        if (what <= 4) {
            const std::vector<output> outputs = near.is_queued ? near.outputs : outputs_of(near, 0);
            path = near.has_run && once_in(2) ? outputs.back().path : any_of(outputs).path;
        } else if (what <= 7 && !files.empty()) {
            path = any_of(files).first;
        }
        const bool is_known = files.contains(path), goes = is_known && once_in(2);
        if (exists(path) != is_known) // it is just being made, or has gone with an answer
            return;
        bool in_a_run = false;
        for (const book &other : books) {
            const bool is_near = other.makes(path) || other.may_replace(path) || other.leaves_to_script(path);
            if (is_near && !other.is_queued && !other.has_captures()) // the last copy
                return;
            if (other.is_queued && is_near && (other.is_unattended || other.leaves_to_script(path)))
                return;
            if (!is_near || !other.is_queued || !other.has_run)
                continue;
            // Between two looks nobody is safe, and after a kill all that stands there counts as the job's.
            if (is_working || other.was_killed || (is_known && !is_yet_to_come(other, path)))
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
                running.taken.insert(running.gone = pages[0]);
                return take(pages[0]);
            }
            if (!exists(pages[pages.size() - 3]) && running.is_new(pages.back()) && !running.was_killed) {
                running.reason = pages.back() + " came during the run";
                return bring(pages.back(), true);
            }
        }
    }

    // The servers

    bool is_off(const book &of) const {
        return std::ranges::any_of(
            disks, [&](const mounted_disk &disk) { return !disk.trouble.empty() && of.needs(disk); });
    }
    void server_fails(std::initializer_list<const char *> troubles) {
        if (disks.empty())
            return;
        mounted_disk &disk = any_of(disks);
        if (!disk.trouble.empty() || !disk.is_known)
            return;
        disk.trouble = any_of(troubles);
        note("%s: %s", disk.mount.path().c_str(), disk.trouble.c_str());
        if (disk.trouble == "unmounted")
            disk.mount.unmount();
        else
            disk.mount.behave(disk.trouble);
    }
    void servers_return() {
        for (mounted_disk &disk : disks)
            if (!disk.trouble.empty())
                server_returns(disk);
    }
    void server_returns(mounted_disk &disk) {
        note("%s is back", disk.mount.path().c_str());
        if (disk.trouble == "unmounted") {
            hide(disk);
            disk.mount.mount();
        }
        disk.mount.behave("");
        disk.trouble.clear();
        disk.is_plain = false;
    }
    // What the operator has sent into its place is hidden from now on.
    void hide(const mounted_disk &disk) {
        for (book &each : books)
            if (each.is_here && each.needs(disk)) {
                if (std::ranges::all_of(each.outputs,
                                        [&](const output &made) { return is_whole(each, made); }))
                    each.outputs.clear();
                each.reason = "its server came back";
                each.is_here = false;
            }
        for (const auto &left : fs::directory_iterator(disk.mount.path()))
            fs::remove_all(left);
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
                    const bool is_about_place = asked.ends_with("Is its disk or network share connected?");
                    std::string choice =
                        is_about_place ? choose_place(of, box) : choose(box, asked, is_determined);
                    note("  %s %s", asked.substr(0, asked.find('\n')).c_str(), choice.c_str());
                    const consent given = choice == "Delete"      ? consent::remove
                                          : choice == "Overwrite" ? consent::overwrite
                                                                  : consent::merge;
                    if (choice == "Cancel" || choice == "Edit")
                        told = choice;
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
    // A book that cannot wait for its server goes elsewhere. The others wait.
    std::string choose_place(book &of, GtkWidget *box) {
        const auto off = std::ranges::find_if(disks, [&](const mounted_disk &disk) {
            return !disk.trouble.empty() && !disk.is_plain && of.needs(disk);
        });
        if (off == disks.end() && !of.is_here)
            fault("asked about the place of " + of.name + ", where nothing is missing");
        if (off == disks.end()) // but a folder in its place
            return "Create it";
        if (find(box, "Create it") && once_in(2)) {
            of.is_here = true;
            return "Create it";
        }
        if (find(box, "It has gone for good") && off->trouble == "unmounted" && once_in(3)) {
            off->is_plain = of.is_here = true;
            for (book &each : books)
                if (&each != &of && each.is_queued && each.needs(*off)) {
                    each.is_here = true;
                    each.reason = "its server became a plain folder";
                }
            return "It has gone for good";
        }
        if (find(box, "Finalize") && once_in(2)) // only some files may go there
            return "Finalize";
        return once_in(2) ? "Edit" : "Cancel";
    }
    std::string choose(GtkWidget *box, const std::string &asked, bool is_determined) {
        std::vector<std::string> offered;
        for (const char *label : {"Merge", "Overwrite", "Delete"})
            if (find(box, label))
                offered.push_back(label);
        if (asked.starts_with("Directory") && !find(box, "Overwrite")) // with which he corrects a book
            fault("only " + offered[0] + " is offered: " + asked);
        if (offered.empty() || (!is_determined && once_in(15)))
            return "Cancel";
        return is_determined ? offered[offered.size() > 1] : any_of(offered);
    }

    void request(book &of, bool is_determined = false) {
        if (of.is_queued || !of.has_captures() || std::ranges::count(disks, "full", &mounted_disk::trouble))
            return;
        const int selections[] = {FINALIZE_ALL_IMAGES, FINALIZE_ALL_IMAGES, FINALIZE_ALL_IMAGES,
                                  FINALIZE_MARKED_IMAGES, FINALIZE_MARKED_IMAGES_NORMAL};
        const int selection = of.marked.empty() ? FINALIZE_ALL_IMAGES : any_of(selections);
        static_cast<last_request &>(of) = {.outputs = outputs_of(of, selection),
                                           .deletes = selection == FINALIZE_ALL_IMAGES && once_in(3),
                                           .is_queued = true,      // for those who meddle
                                           .has_run = is_working}; // the queue may begin at once
        if (of.script && of.script->fails && !fs::exists(of.there + '/' + of.name + "-failed"))
            of.reason = "its script fails";
        of.is_here = std::ranges::any_of(
            disks, [&](const mounted_disk &disk) { return disk.is_plain && of.needs(disk); });
        told = "";
        note("%s: %s finalized%s", of.name.c_str(), selection ? "its marked pages are" : "it is",
             of.deletes ? " and deleted" : "");
        of.is_unattended = once_in(6) && std::ranges::none_of(of.outputs, [&](const output &made) {
                               return fs::exists(at(made.path, of));
                           });
        if (of.is_unattended)
            of.about_images = of.about_texts = consent::overwrite;
        global_prop.no_ask = of.is_unattended;
        tick();
        answer_questions(of, is_determined);
        const auto ask = selection == FINALIZE_ALL_IMAGES      ? tvk_finalize_job
                         : selection == FINALIZE_MARKED_IMAGES ? tvk_finalize_marked_images
                                                               : tvk_finalize_marked_images_normal;
        const int result = of.deletes ? tvk_finalize_delete_job(top(), of.job.place.job_file, 0)
                                      : ask(top(), of.job.place.job_file, 0, false);
        ktl::on_message = {};
        global_prop.no_ask = 0;
        if (result != 0) {
            of.is_queued = false;
            if (told == "Edit") { // only this book gets another finalize path
                of.has_moved = true;
                of.finalize_path = of.job.out;
                of.images = of.masters = of.texts = of.trace = of.job.out + '/' + of.name;
                define(of);
                return request(of, is_determined);
            }
            if (told != "Cancel" && !is_off(of) && of.reason.empty())
                fault("the request for " + of.name + " was refused: " + told);
            return;
        }
        for (auto &[path, file] : files)
            file.may_go |= (file.since <= of.seen(path) && of.may_replace(path)) || of.leaves_to_script(path);
        for (book &other : books) {
            if (&other == &of || !other.is_queued)
                continue;
            for (const output &made : other.outputs)
                if (of.may_replace(made.path)) { // it has just ended: else nobody may delete there
                    other.taken.insert(made.path);
                    files[made.path] = {.bytes = bytes_of(at(made.path)), .may_go = true};
                }
            for (const output &made : of.outputs)
                if (other.may_replace(made.path))
                    other.reason = of.name + " may write there first";
        }
        for (const output &made : of.outputs) {
            if (fs::exists(at(made.path, of)) && of.is_new(made.path))
                of.reason = "the name of " + made.path + " is taken";
            if (exists(made.path) && files.contains(made.path) && files[made.path].job != &of
                && of.about(made.path) == consent::overwrite && !of.leaves_to_script(made.path))
                of.replaced.insert(made.path);
        }
        if (!disks.empty()) // those of the masters by the run only
            disks[0].is_known |= !of.is_unattended && of.needs(disks[0]);
        // Else the queue has it by now, or what others have brought to its old place since a kill would go.
        if (!is_working && !of.has_moved && once_in(6))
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
                if (once_in(2)) // until a run is about to write its first file
                    while (std::ranges::none_of(books, &book::is_built) && queue->stands_before(1)) {
                    }
                if (once_in(2) && !queue->stands_before(upto(30)))
                    break;
                server_fails({"off", "unmounted", "full"});
                for (book &each : books)
                    if (each.is_queued && is_off(each))
                        each.reason = "the server was off";
                if (once_in(2) && is_program_running()) // longer than a look at the folder
                    servers_return();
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

    bool is_program_running() {
        for (int changes = 30; changes > 0 && queue->stands_before(1); changes--)
            if (queue->runs_program())
                return true;
        return false;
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
            for (const std::string &path : ended.replaced) // a thread beside the queue may yet give it back
                if (files.contains(path) && !ended.taken.contains(path)
                    && !wait_until([&] { return exists(path); }))
                    fault("lost: " + path + " has gone with a run that has failed");
            if (ended.reason.empty())
                fault(ended.name + " is sound and was refused: " + why(ended));
            return;
        }
        if (state == FINALIZE_READY && !ended.gone.empty() && !exists(ended.gone)
            && !(ended.script && ended.script->lingers) && remark(ended).find("gone") == std::string::npos)
            fault(ended.gone + " has gone, and the row says: " + remark(ended));
        for (mounted_disk &disk : disks)
            disk.is_known |= ended.needs(disk);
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

    static std::string remark(const book &of) {
        for (const finalize_row_t &row : finalize_watch_job_list())
            if (row.jobid == of.job.id)
                return finalize_remark(row);
        return "";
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
        if (once_in(2)) {
            for (int count = upto(2); count > 0; count--)
                disks.emplace_back(root / ktl::format("server-%d", count));
            for (const char *folder : {"/books", "/store"})
                fs::create_directories(disks[0].mount.folder() + folder);
        }
        fs::create_directories(place + "/store");
        for (int count = upto(4); count > 0; count--)
            add_book();
        if (once_in(2))
            meddle();
        request(books[0]);
        for (int steps = 2 + upto(12); steps > 0 && !HasFailure(); steps--)
            step();
        settle();
        for (const mounted_disk &disk : disks)
            fs::remove_all(disk.mount.folder());
        disks.clear();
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
        } else if (what <= 7) {
            if (std::ranges::all_of(disks, &std::string::empty, &mounted_disk::trouble)) {
                server_fails({"off", "unmounted", "unmounted"});
            } else if (once_in(2)) {
                servers_return();
                queue.reset(); // the next one looks at once
            }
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
            if (once_in(2)) // such as for a job that is paused
                meddle();
        }
    }

    // Then everybody leaves the queue in peace, and every book has to be finished.
    void settle() {
        note("in peace");
        servers_return();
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
        if (disks.empty()) // a server may have gone just when its file was to be given back: the next run
                           // does it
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
            std::vector<std::string> folders = {place + "/out", place + "/store"};
            for (const mounted_disk &disk : disks)
                folders.insert(folders.end(),
                               {disk.mount.folder(), fs::path(disk.mount.path()).parent_path()});
            for (const std::string &folder : folders)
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
    const unsigned first = setting("KTL_SEED", 1), rounds = setting("KTL_ROUNDS", 5);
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
