// Whatever befalls a scan, the operator has the sheets that he believes to have.
//
// A scanner that misbehaves as real ones do stands before the main window. Every fault meets every request of
// a scan, for each way to scan. Then the job has each sheet once, whole, in order and with its own settings;
// or the operator was told that it must be scanned again, and no other has taken its place. And the next F5
// works.
//
// KTL_SHEETS=text runs only the cases whose name has that text, and tells of each.
#include "test-ktl/workstation.h"

#include "base/core/format.h"
#include "common/global_prop.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/signals/register.h"
#include "gui/toolkit/main_thread.h"
#include "test-gui/gui_test.h"
#include "test-gui/screen.h"
#include "test-support/lifelike_scanner.h"

#include <algorithm>

using namespace ktl::test;
using namespace std::chrono_literals;

namespace {

using pages = std::vector<std::string>;

// Writes a job for failure messages, such as [1F  1B  _].
std::string text_of(const pages &job) {
    std::string text;
    for (const std::string &page : job)
        text += (text.empty() ? "" : "  ") + page;
    return "[" + text + "]";
}

// --- Sheets and ways to scan them

struct sheet_kind {
    const char *name, *settings;
    // One entry for each page the sheet gives, in job order. Sheet 2 is expected as 2 when whole,
    // as 2F and 2B in duplex and as 2L and 2R when split.
    std::vector<const char *> parts; // behind the sheet's number
};
const sheet_kind whole{"Whole", "duplex:off+splitting:off", {""}},
    duplex{"Duplex", "duplex:on+splitting:off", {"F", "B"}},
    split{"Split", "duplex:off+splitting:auto", {"L", "R"}};

struct way_to_scan {
    const char *name, *key;
    bool batch = false;
    // Where the new pages go, seen from the first page: behind the last, before the first, instead
    // of as many pages as the sheet has parts, into the first placeholder, or behind the last with
    // a placeholder after each page.
    enum { append, insert, replace, fill, with_placeholder } place = append;
};
const way_to_scan single{"F5", "F5"}, batch{"F6", "F6", true},
    insertion{"F7", "F7", false, way_to_scan::insert}, replacement{"F8", "F8", false, way_to_scan::replace},
    with_placeholder{"WithPlaceholder", "ctrl+p", false, way_to_scan::with_placeholder},
    batch_with_placeholders{"BatchWithPlaceholders", "ctrl+b", true, way_to_scan::with_placeholder},
    into_placeholder{"IntoPlaceholder", "ctrl+alt+p", false, way_to_scan::fill};

// The job with one sheet more. The current page is the first.
void place(pages &job, const way_to_scan &way, const sheet_kind &kind, int sheet) {
    // This is the model that judge() holds the real job against. With job [1F 1B] and duplex sheet
    // 2, appending gives [1F 1B 2F 2B], inserting gives [2F 2B 1F 1B], replacing gives [2F 2B],
    // and placeholders give [1F 1B 2F _ 2B _].
    pages added;
    for (const char *part : kind.parts) {
        added.push_back(std::to_string(sheet) + part);
        if (way.place == way_to_scan::with_placeholder)
            added.push_back("_");
    }
    auto at = job.end();
    if (way.place == way_to_scan::insert)
        at = job.begin();
    if (way.place == way_to_scan::replace)
        at = job.erase(job.begin(), job.begin() + long(kind.parts.size()));
    // There must be a placeholder, as erasing the end is not allowed; scan() appends one
    // beforehand. The iterator that erase returns is the place for the new pages.
    if (way.place == way_to_scan::fill)
        at = job.erase(std::ranges::find(job, "_"));
    job.insert(at, added.begin(), added.end());
}

// --- Faults

scripted_reply with_status(scripted_reply reply, const std::string &status) {
    // Ten is the length of the text searched for. A reply without that status passes unchanged, so
    // the fault can be laid on any request.
    if (const std::size_t at = reply.bytes.find("Status: OK"); at != reply.bytes.npos)
        reply.bytes.replace(at, 10, "Status: " + status);
    return reply;
}

scripted_reply with_length(scripted_reply reply, const std::string &length) {
    // A reply without the header gets an empty one right behind its first line. Sixteen characters
    // on is the value, which is replaced up to the end of its line, whether empty or not.
    std::size_t at = reply.bytes.find("Content-Length: ");
    if (at == reply.bytes.npos)
        reply.bytes.insert(at = reply.bytes.find("\r\n") + 2, "Content-Length: \r\n");
    at += 16;
    reply.bytes.replace(at, reply.bytes.find("\r\n", at) - at, length);
    return reply;
}

struct fault_kind {
    const char *name;
    std::function<scripted_reply(lifelike_scanner &scanner, const std::string &target)> act;
    // What it may cost: with `nothing` the sheet is in the job and nothing is said, with `remark` it is there
    // too. `by_operator`: he need not be told that nothing was scanned.
    enum { sheet, remark, nothing, by_operator } costs = sheet;
    // A lasting fault also meets the requests after the chosen one, not just that one.
    bool lasting = false;
};

using colleague = lifelike_scanner::colleague;
using answer_t = decltype(fault_kind::act);

answer_t status(const std::string &line) {
    // The scanner is not asked at all here, so it does not carry out what was requested.
    return [line](lifelike_scanner &, const std::string &) { return text_reply("Status: " + line + "\r\n"); };
}

answer_t page(const std::string &bytes) {
    // The bytes are the whole reply with its HTTP head, again without asking the scanner.
    return [bytes](lifelike_scanner &, const std::string &) { return scripted_reply{.bytes = bytes}; };
}

answer_t lapse(colleague habit) {
    // The habit is set before the session lapses, so that it applies to this very gap. Then the
    // request is answered as the scanner would answer a stranger.
    return [habit](lifelike_scanner &scanner, const std::string &target) {
        scanner.set_colleague(habit);
        scanner.lapse();
        return scanner.answer(target);
    };
}

// Its requests are answered, but not wholly: by this share of the bytes behind the head.
answer_t broken_off(double share, decltype(scripted_reply::end) end) {
    // The scanner has carried out the request before its reply is damaged, so it may hold a sheet
    // that the program never received. With a head of 100 bytes, a body of 1000 and a share of
    // 0.5, the cut is at 600; a share of 0 drops the head too.
    return [=](lifelike_scanner &scanner, const std::string &target) {
        scripted_reply reply = scanner.answer(target);
        const std::size_t head = reply.bytes.find("\r\n\r\n") + 4;
        reply.cut = share > 0 ? head + std::size_t(double(reply.bytes.size() - head) * share) : 0;
        reply.end = end;
        return reply;
    };
}

answer_t length(const char *text) {
    return [text](lifelike_scanner &scanner, const std::string &target) {
        return with_length(scanner.answer(target), text);
    };
}

// Pressed while the scanner is about to reply.
answer_t key(const char *name) {
    // The scanner has done its work, but the reply leaves only after the key was pressed and
    // handled. The program thus meets the key while it is still waiting. Input belongs to the main
    // thread, and this runs in the scanner's.
    return [name](lifelike_scanner &scanner, const std::string &target) {
        scripted_reply reply = scanner.answer(target);
        ktl::on_main_thread([name] { xdotool({"key", name}); });
        ktl::on_main_thread(settle);
        return reply;
    };
}

// A named constant because the test below compares it as a pointer: the table and the comparison
// must use the same object, not two equal texts.
constexpr const char *no_image = "33 no image";

// Each entry is laid on one request at a time. Where no cost is given, the sheet may be lost,
// provided the operator is told to scan it again.
const fault_kind faults[] = {
    {"the session lapsed, a colleague scanned", lapse(colleague::scans)},
    {"the session lapsed, a colleague changed settings", lapse(colleague::sets)},
    {"08 user time-out", status("ERROR 08: User timeout")},
    {"09 warm up", status("ERROR 09: Warm up")},
    {"18 paper jam", status("ERROR 18: Paper jam")},
    {no_image, status("ERROR 33: No image available")},
    {"an unknown error", status("ERROR 77: Lens cap: on")},
    {"144 light low, lasting",
     [](lifelike_scanner &scanner, const std::string &target) {
         // The scanner does all it should and merely adds a warning, so the sheet has to be in the
         // job and words about it are allowed.
         return with_status(scanner.answer(target), "WARNING 144: Light low");
     },
     fault_kind::remark, true},
    {"a login page", page("HTTP/1.0 200 OK\r\nContent-Type: text/html\r\n\r\n<html>Login</html>")},
    {"a bare 200 OK", page("HTTP/1.0 200 OK\r\n\r\n")},
    {"HTTP 503", page("HTTP/1.0 503 Service Unavailable\r\n\r\n")},
    {"cut short", broken_off(0.5, scripted_reply::close)},
    {"reset in the middle", broken_off(0.5, scripted_reply::reset)},
    {"reset before the reply", broken_off(0, scripted_reply::reset)},
    {"declared length 0", length("0"), fault_kind::nothing, true},
    {"declared length 4294967295", length("4294967295"), fault_kind::nothing, true},
    {"the cable is pulled",
     [](lifelike_scanner &scanner, const std::string &) {
         // It stays off until the operator confirms a box, or until survives() has judged the
         // scan.
         scanner.switch_on(false);
         return scripted_reply{.end = scripted_reply::reset};
     }},
    {"a reboot",
     [](lifelike_scanner &scanner, const std::string &) {
         scanner.reset();
         return scripted_reply{.end = scripted_reply::reset};
     }},
    {"another scanner at the address",
     [](lifelike_scanner &scanner, const std::string &target) {
         // The device must count as another one, with another sheet and no session, before it
         // answers. Otherwise this reply would still come from the old one.
         scanner.is_another = true;
         scanner.set_colleague(colleague::scans);
         scanner.lapse();
         return scanner.answer(target);
     }},
    {"Escape", key("Escape"), fault_kind::by_operator},
    {"Alt+Q", key("alt+q"), fault_kind::nothing},
    {"Stop after this scan",
     [](lifelike_scanner &scanner, const std::string &target) {
         // The signal asks for an end after this scan, so the sheet whose reply is on its way
         // still has to arrive, without a word.
         scripted_reply reply = scanner.answer(target);
         ktl::on_main_thread([] { ktl_script_signal_send("signal-ktl-scan-stop"); });
         return reply;
     },
     fault_kind::nothing},
    {"silence, until Escape",
     [](lifelike_scanner &scanner, const std::string &target) {
         // Escape is pressed first and then the connection is held open without a byte, so nothing
         // but the key can end the wait.
         scripted_reply reply = key("Escape")(scanner, target);
         reply.cut = 0;
         reply.end = scripted_reply::hold;
         return reply;
     },
     fault_kind::by_operator},
};

// --- The operator

struct combination {
    // References to the constants above, which come first in the file and are therefore ready when
    // the table is built.
    const way_to_scan &way;
    const sheet_kind &kind;
};
// The position in this table is the test parameter. It also decides which faults a combination
// meets, so adding or moving a line deals them out anew.
const combination combinations[] = {
    {single, whole},
    {single, duplex},
    {single, split},
    {batch, whole},
    {batch, duplex},
    {batch, split},
    {insertion, whole},
    {insertion, duplex},
    {insertion, split},
    {replacement, whole},
    {replacement, duplex},
    {replacement, split},
    {with_placeholder, whole},
    {with_placeholder, duplex},
    {batch_with_placeholders, whole},
    {into_placeholder, whole},
};

class AtTheScanner : public gui_test {
protected:
    AtTheScanner() {
        // The workstation starts with a scanner of its own and has to be sent to the misbehaving
        // one.
        ktl_script_signal_send("signal-ktl-scanner-select", "ScannerAddress=" + scanner.host());
        // Stands in for the operator's eyes: boxes are read and confirmed while the test waits
        // elsewhere. Widgets belong to the main thread, so the timer just posts the look there;
        // returning true keeps it running.
        reads_boxes.start(10, [this] {
            ktl::post_to_main_thread([this] { confirm_box(); });
            return true;
        });
        settle();
        // The pointer rests on the main window, where the keys of the tests are to go.
        xdotool(pointer_to(m().status, 5, 5));
    }
    void TearDown() override {
        // The timer must stop first, since what it posts reads widgets of the station.
        reads_boxes.stop();
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    decltype(TvkKtl::m) &m() { return station->ktl->m; }

    void confirm_box() {
        // A modal box holds the grab. One that is not on screen yet is left for the next round,
        // when it can be read and clicked.
        GtkWidget *box = gtk_grab_get_current();
        if (!box || !GTK_IS_WINDOW(box) || !gtk_widget_get_mapped(box))
            return;
        // The words are kept before the click, which takes the box away.
        told += visible_texts(box);
        scanner.switch_on(true); // the cable is put back
        find(box, "Ok") ? click(box, "Ok") : close_window(box);
    }

    // Also what the status line says now.
    std::string all_told() {
        // Ready is what the line says when there is nothing to tell, so a quiet scan gives an
        // empty text.
        const std::string line = visible_texts(m().status);
        return told + (line == "Ready\n" ? "" : line);
    }

    pages job() {
        // The sheet's number and part are read from the stored image itself, so a page that went
        // to the wrong place or holds the wrong sheet is noticed.
        const img_store &store = *ktl::img_mng::manager(m().img_mng).m.store;
        pages found;
        for (int place = 1; place <= store.count(); place++) {
            if (store.entry(place).flag & IMG_FLAG_PLACEHOLDER) {
                found.push_back("_");
                continue;
            }
            found.push_back(read_sheet(store.file(place, IMG_DATA_IMAGE)));
            const std::string preview = store.file(place, IMG_DATA_PREVIEW);
            // A preview of another sheet makes the entry equal to no expected page, and judge()
            // then reports it.
            if (file_exists(preview) && read_sheet(preview) != found.back())
                found.back() += " with the preview of " + read_sheet(preview);
        }
        return found;
    }

    bool wait_for_end() {
        // The key just sent has to be handled first, or the flags would still be 0 from before the
        // scan. A box that is still open also counts as not ended.
        settle();
        return wait_until([] { return global_flags.flags == 0 && !gtk_grab_get_current(); });
    }

    // The operator begins with a good sheet, and a placeholder where one is to be filled.
    void begin_job() {
        // Fault and session of the case before are cleared first, because this scan must succeed:
        // inserting and replacing need a page to work on.
        scanner.set_fault(0, nullptr);
        scanner.lapse();
        station->new_job();
        ktl_script_signal_send("signal-script-settings-set", kind.settings);
        scan(single);
    }

    // A batch goes on until it has brought some sheets more.
    void scan(const way_to_scan &how) {
        // Appended before the job is noted below, so that the expected job has the placeholder
        // too.
        if (how.place == way_to_scan::fill)
            ktl_script_signal_send("signal-img-mng-append-placeholder");
        // The first page must be current, as place() assumes so when it inserts or replaces.
        tvk_img_mng_move_pos1(m().img_mng);
        told.clear();
        // What judge() compares with: the job before the key, no words yet, and no attempts left
        // from earlier scans.
        before = job();
        (void)scanner.take_attempts();
        // If the next sheet is number 2, the batch goes on until number 5 is next, which means
        // that 2, 3 and 4 were taken. requests_of_sheet() needs at least two.
        const int enough = scanner.next_sheet() + 3;
        xdotool({"key", how.key});
        settle();
        if (how.batch) {
            // A fault may end the batch early, so that counts as an end too.
            ASSERT_TRUE(
                wait_until([&] { return global_flags.flags == 0 || scanner.next_sheet() >= enough; }));
            // A box that has just opened takes the key: then he presses it again.
            ASSERT_TRUE(wait_until([&] {
                // Either the batch is over or it has noted the wish to stop. As long as neither
                // holds and no box is open, the key is pressed again.
                const bool is_ending = global_flags.flags == 0 || m().scanner->engine()->batch_stop;
                if (!is_ending && !gtk_grab_get_current()) {
                    xdotool({"key", "alt+q"});
                    settle();
                }
                return is_ending;
            }));
        }
        if (!wait_for_end()) {
            ADD_FAILURE() << "the scan does not end";
            // Reported as a failure, then stopped by force, so that one hanging scan does not
            // spoil the cases behind it.
            ktl_script_signal_send("signal-stop"); // the next case begins anew
            ASSERT_TRUE(wait_for_end());
        }
    }

    // What is wrong after a scan; empty when all is well.
    std::string judge(const way_to_scan &how, int costs) {
        // The scanner's own record says which sheets it was asked for and whether it took them.
        // The expectation is built from that, not from what the program believes.
        const auto attempts = scanner.take_attempts();
        const pages found = job();
        pages all = before, but_last = before;
        bool has_last = true;
        for (const auto &[sheet, taken] : attempts) {
            has_last = taken;
            if (!taken)
                continue;
            // With [1] before and sheets 2 and 3 taken, all is [1 2 3] and but_last is [1 2]. Just
            // the last sheet may be missing; a gap further in front is always wrong.
            but_last = all;
            place(all, how, kind, sheet);
        }
        const std::string said = all_told();
        // The second phrase leaves open whether a sheet is missing. With it, being told to repeat
        // a sheet that is there is no error.
        const bool must_repeat = said.find("must be scanned again") != said.npos,
                   is_doubtful = said.find("Sheets that are missing") != said.npos;
        std::string wrong;
        // A job other than the full one passes only if it lacks just the last sheet, he was told
        // to repeat it, and the fault is one that may cost something.
        if (found != all && (found != but_last || !must_repeat || costs == fault_kind::nothing))
            wrong = found == but_last ? "a sheet is missing, and he was not told" : "wrong pages";
        else if (found == all && has_last && !attempts.empty() && must_repeat && !is_doubtful)
            wrong = "told to repeat a sheet that is there";
        else if (found == all && (attempts.empty() || !has_last) && said.empty()
                 && costs != fault_kind::by_operator)
            wrong = "nothing was scanned, and he was not told";
        else if (costs == fault_kind::nothing && !said.empty())
            wrong = "needless words";
        return wrong.empty() ? ""
                             : wrong + "\n  before   " + text_of(before) + "\n  expected " + text_of(all)
                                   + "\n  found    " + text_of(found) + "\n  told     " + said;
    }

    // A copy, so that a test can change the kind between jobs.
    sheet_kind kind = whole; // that begin_job asks for
    lifelike_scanner scanner;
    std::optional<workstation> station{env.home.path()};
    ktl::timer reads_boxes;
    std::string told; // by boxes, since the scan began
    pages before;
};

class Sheets : public AtTheScanner, public testing::WithParamInterface<std::size_t> {
protected:
    // Set before the test body runs, because begin_job() takes the settings from it.
    Sheets() { kind = combinations[GetParam()].kind; }

    bool survives(const fault_kind &fault, int request, const std::string &name) {
        // The function refers to the fault and the target's scanner, and is removed again below
        // before this call returns.
        scanner.set_fault(
            request, [&](const std::string &target) { return fault.act(scanner, target); }, fault.lasting);
        scan(way);
        // Judged before the scanner is mended, and before the next scan clears what was told and
        // taken.
        std::string wrong = judge(way, fault.costs);
        scanner.set_fault(0, nullptr);
        scanner.set_colleague(colleague::none);
        scanner.switch_on(true);
        scanner.is_another = false;
        if (wrong.empty()) {
            // The fault must leave nothing behind: an ordinary F5 has to bring its sheet without a
            // word.
            scan(single);
            if (told.find("after its time-out") != told.npos) { // nobody can close that session, so he waits
                // The lapse frees the scanner from the session left open, and the second F5 is the
                // one that is judged.
                scanner.lapse();
                scan(single);
            }
            if (wrong = judge(single, fault_kind::nothing); !wrong.empty())
                wrong = "the next F5: " + wrong;
        }
        if (!wrong.empty())
            ADD_FAILURE() << name << ": " << wrong;
        return wrong.empty();
    }

    // The first and the last request that concern the sheet which is to fail: in a batch the second one.
    std::pair<std::size_t, std::size_t> requests_of_sheet() {
        scanner.set_fault(0, nullptr);
        // A trial without a fault, which records the requests that the faults are then laid on,
        // one by one. Request numbers count from 1.
        scan(way);
        requests = scanner.requests();
        EXPECT_EQ(judge(way, fault_kind::nothing), "");
        if (!way.batch)
            return {1, requests.size()};
        // Holds the numbers of the image requests, with 0 in front for the start. In duplex, with
        // images at 5, 8, 12 and 15, the second sheet runs from 8 + 1 = 9 to 15. The first sheet
        // stays whole, so a loss must not touch it.
        std::vector<std::size_t> images{0};
        for (std::size_t i = 0; i < requests.size(); i++)
            if (requests[i].starts_with("image"))
                images.push_back(i + 1);
        const std::size_t parts = kind.parts.size();
        return {images.at(parts) + 1, images.at(2 * parts)};
    }

    const way_to_scan &way = combinations[GetParam()].way;
    std::vector<std::string> requests;
};

TEST_P(Sheets, AreInTheJobOrToldToBeMissing) {
    const char *const wanted = std::getenv("KTL_SHEETS");
    begin_job();
    const auto [first, last] = requests_of_sheet();
    // All ways together meet every fault at every request.
    for (std::size_t request = first, number = GetParam(); request <= last; request++)
        for (const fault_kind &fault : faults) {
            const std::string target = requests[request - 1],
                              name = ktl::format("%s of a %s sheet, %s at request %zu (%s)", way.name,
                                                 kind.name, fault.name, request, target.c_str());
            const bool is_chosen =
                wanted ? name.find(wanted) != name.npos : number++ % std::size(combinations) == 0;
            // The scanner says by this that a half does not exist, as of a book's cover.
            if (!is_chosen || (kind.name == split.name && target == "check image" && fault.name == no_image))
                continue;
            if (wanted)
                std::fprintf(stderr, "CASE %s\n", name.c_str());
            // After a failure the job can no longer be relied on for the next case. The limit of
            // 24 pages keeps it short, since each judgement reads all its images.
            if (!survives(fault, int(request), name) || station->page_count() > 24)
                begin_job();
        }
}

// --- Courses of events

TEST_F(AtTheScanner, AColleagueWhoScansInEveryGapGetsNothingIntoTheJob) {
    begin_job();
    // The habit stays on for the whole test, so the program has to tell its own sheets from the
    // colleague's in each way to scan, and without bothering the operator.
    scanner.set_colleague(colleague::scans);
    for (const way_to_scan *how : {&single, &batch, &insertion, &replacement, &with_placeholder, &single}) {
        scan(*how);
        EXPECT_EQ(judge(*how, fault_kind::nothing), "") << how->name;
    }
}

TEST_F(AtTheScanner, ASheetHasItsImagesHoweverOftenTheScannerNamesThem) {
    using images_line = lifelike_scanner::images_line;
    for (const sheet_kind &each : {whole, duplex, split})
        for (const images_line line : {images_line::never, images_line::always}) {
            kind = each;
            // Whether the scanner never or always announces its images, the program has to come to
            // the same number of pages.
            scanner.tells_images = line;
            begin_job();
            for (const way_to_scan *how : {&single, &batch}) {
                scan(*how);
                EXPECT_EQ(judge(*how, fault_kind::nothing), "") << kind.name << how->name;
            }
        }
}

TEST_F(AtTheScanner, AltQEndsABatchThatWaitsForItsPedal) {
    begin_job();
    // Set after begin_job(), whose own F5 would otherwise wait for a pedal.
    ktl_script_signal_send("signal-script-settings-set", "scanmode:wait");
    xdotool({"key", "F6"});
    for (int sheet : {2, 3}) {
        scanner.press_pedal();
        // Sheet 2 is done when the next number is above 2, so no pedal is pressed before its sheet
        // was taken.
        ASSERT_TRUE(wait_until([&] { return scanner.next_sheet() > sheet; }));
    }
    (void)scanner.take_attempts();
    // The earlier attempts were thrown away above, so a new one means that the batch is now
    // waiting for the pedal.
    ASSERT_TRUE(wait_until([&] { return !scanner.take_attempts().empty(); })); // it asks for the fourth
    xdotool({"key", "alt+q"});
    ASSERT_TRUE(wait_for_end());
    // Pressed too late. Nothing may come of it, and the loop below gives a stray sheet 100 ms to
    // show up before the job is read.
    scanner.press_pedal();
    ktl::iterate_until([] { return false; }, 100ms);
    EXPECT_EQ(job(), (pages{"1", "2", "3"}));
    EXPECT_EQ(all_told(), "");
}

TEST_F(AtTheScanner, AFeederBringsAllItsSheets) {
    for (const sheet_kind &each : {whole, duplex, split}) {
        kind = each;
        begin_job();
        ktl_script_signal_send("signal-script-settings-set", "scanmode:continuous");
        // Several sheets, none, and a single one, all with one F5.
        for (int sheets : {4, 0, 1}) {
            scanner.sheets_in_feeder = sheets;
            scan(single);
            pages all = before;
            // The numbers are counted back from the next one. If 6 is next after four sheets, they
            // were 2, 3, 4 and 5.
            for (int left = sheets; left > 0; left--)
                place(all, single, kind, scanner.next_sheet() - left);
            EXPECT_EQ(job(), all);
            EXPECT_EQ(all_told(), "") << kind.name; // an empty feeder is no lost sheet
        }
        // Both are set back before the next round, because begin_job() needs a sheet for its own
        // F5 and does not set the scan mode itself.
        scanner.sheets_in_feeder = -1;
        ktl_script_signal_send("signal-script-settings-set", "scanmode:direct");
    }
}

TEST_F(AtTheScanner, ARescanBringsWhatTheScannerHoldsOnce) {
    kind = split;
    begin_job();
    ktl_script_signal_send("signal-ktl-toggle-rescan", "on");
    scan(single);
    // The scanner holds just the half it delivered last, so the rescan adds 1R and no second 1L.
    EXPECT_EQ(job(), (pages{"1L", "1R", "1R"}));
    ktl_script_signal_send("signal-script-settings-set", "dpi:200");
    // Had the held half replaced the current page, the job would now begin with 1R. It has to stay
    // as it was.
    scan(replacement); // with the first half as the current page
    EXPECT_EQ(job(), (pages{"1L", "1R", "1R"}));
}

TEST_F(AtTheScanner, F8ReplacesAsManyPagesAsTheNewSheetBrings) {
    kind = duplex;
    begin_job();
    scan(single);
    // The new sheet decides, not the old one. Sheet 5 is a single page and takes the place of 4F
    // alone, so 4B stays; sheet 6 brings two halves and replaces both 5 and 4B.
    for (const auto &[settings, expected] : {std::pair{"duplex:on", pages{"3F", "3B", "2F", "2B"}},
                                             {"duplex:on", {"4F", "4B", "2F", "2B"}},
                                             {"duplex:off", {"5", "4B", "2F", "2B"}},
                                             {"splitting:auto", {"6L", "6R", "2F", "2B"}}}) {
        ktl_script_signal_send("signal-script-settings-set", settings);
        scan(replacement);
        EXPECT_EQ(job(), expected);
    }
}

TEST_F(AtTheScanner, AHalfOfABrokenOffSheetGoesIntoNoOther) {
    kind = split;
    scanner.keeps_half = true;
    begin_job();
    for (const way_to_scan *how : {&single, &batch, &replacement}) {
        // The fault lasts so that it sees all requests, but Escape is pressed at the first image
        // alone. Then one half has been delivered and the other has not.
        scanner.set_fault(
            1,
            [&, halves = 0](const std::string &target) mutable {
                return target.starts_with("/cgi/image") && ++halves == 1 ? key("Escape")(scanner, target)
                                                                         : scanner.answer(target);
            },
            true);
        scan(*how);
        EXPECT_EQ(judge(*how, fault_kind::by_operator), "") << how->name;
        scanner.set_fault(0, nullptr);
        // The same way once more, without a fault: both halves must now be of the new sheet,
        // although the scanner may still have the old one.
        scan(*how);
        EXPECT_EQ(judge(*how, fault_kind::nothing), "") << how->name;
    }
}

TEST_F(AtTheScanner, AnImageWithFewerLinesThanAnnouncedIsStoredAndTold) {
    for (const char *format : {"jpeg", "tiff", "bmp", "pnm", "png"}) {
        begin_job();
        ktl_script_signal_send("signal-script-settings-set", ktl::format("fileformat:%s", format));
        scanner.set_fault(
            1,
            [&](const std::string &target) {
                scripted_reply reply = scanner.answer(target);
                // The announced height goes from 80 to 99 lines while the image stays as it is.
                // Both texts are 11 characters long, so nothing behind them moves.
                if (const std::size_t at = reply.bytes.find("image_h: 80"); at != reply.bytes.npos)
                    reply.bytes.replace(at, 11, "image_h: 99");
                return reply;
            },
            true);
        scan(single);
        // The sheet counts as delivered and must be in the job. The check below also wants a box
        // about it, as told holds no status line.
        EXPECT_EQ(judge(single, fault_kind::remark), "") << format;
        EXPECT_NE(told, "") << format;
    }
}

INSTANTIATE_TEST_SUITE_P(EachWay, Sheets, testing::Range(std::size_t(0), std::size(combinations)),
                         [](const auto &test) {
                             // Gives names such as F5Whole or IntoPlaceholderWhole. They have to
                             // be unique and may hold letters and digits only, which is why the
                             // ways are named so.
                             const combination &scan = combinations[test.param];
                             return std::string(scan.way.name) + scan.kind.name;
                         });

} // namespace
