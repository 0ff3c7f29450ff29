// A scan engine under test with everything that it reports, and a scanner that delivers whatever is asked
// for.
#pragma once

#include "skv-client/scan/skv_scan.h"
#include "test-support/scripted_scanner.h"
#include "test-support/temp_dir.h"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <mutex>

namespace ktl::test {

// Runs a real scan engine against a scripted scanner and turns each callback into a short text, so
// that a test can compare a whole scan as a list of events. The constructor scripts good answers,
// creates the engine and hooks every callback to report, which runs the action chosen for the
// event and then records it. wait_for sleeps until the event it wants is recorded and hands out
// everything up to it. Actions have to be set before a scan starts, since only the events are
// guarded by the mutex.
inline const scripted_reply OK = text_reply("Status: OK\r\n");
// A binary grey image of 16 by 8 pixels with one byte each, so exactly 128 bytes must follow the
// header.
inline const std::string PAGE = "P5 16 8 255\n" + std::string(16 * 8, 'x');

using events_t = std::vector<std::string>;

class ScanEngine : public testing::Test {
protected:
    ScanEngine() {
        // The answers must be in place before the engine exists, so that its first request already
        // finds one.
        work();
        engine = skv_scan_new(scanner.host(), nullptr, nullptr);
        skv_scan_set_tmp_dir(engine.get(), dir.path());
        for (int id = 0; id < SKV_CALLBACKS; id++)
            skv_scan_set_callback(engine.get(), id,
                                  [this, id](tvk_skv_scan_t &scan) { return report(id, scan); });
    }
    // Freeing happens here and not by the member's own destructor, because callbacks use the
    // actions, the mutex and the events, which are declared after the engine and so are destroyed
    // before it. A test that has freed the engine itself leaves the pointer empty.
    ~ScanEngine() override {
        if (engine) {
            EXPECT_EQ(skv_scan_free(engine), 0);
        }
    }

    // The scanner answers every request, and well.
    void work() {
        scanner.on("/cgi/skvinfo", text_reply("hostname: MODEL-001122334455\r\nFirmwareVersion: 6.30\r\n"
                                              "Status: OK\r\n"));
        scanner.on("/cgi/skvopen", text_reply("ID: 1\r\nStatus: OK\r\n"));
        for (const char *path : {"/cgi/set", "/cgi/scan", "/cgi/sendcmd", "/cgi/skvclose", "/cgi/reset.cgi"})
            scanner.on(path, OK);
        scanner.on("/cgi/get", text_reply("colormode: grayscale\r\nfileformat: pnm\r\nStatus: OK\r\n"));
        scanner.on("/cgi/check", text_reply("image_w: 30\r\nimage_h: 20\r\nppi: 300\r\nStatus: OK\r\n"));
        for (const char *path : {"/cgi/image", "/cgi/image-back", "/cgi/preview", "/cgi/preview-back"})
            scanner.on(path, body_reply("image/pnm", PAGE));
    }

    // What the callback of this event does, such as "STATUS 15" or "AFTER_IMAGE", and its result.
    void when(const std::string &event, std::function<int()> action) { actions[event] = std::move(action); }

    // Everything from the start to the stop callback.
    events_t run(unsigned mode, int image_nr = 0) {
        EXPECT_EQ(skv_scan_start(engine.get(), image_nr, mode), 0);
        return wait_for("STOP");
    }

    // The events up to this one, which were not given before.
    events_t wait_for(const std::string &event) {
        std::unique_lock lock(mutex);
        auto last = events.end();
        // The search starts anew at each wakeup, because a new event may move the vector and make
        // old iterators useless. The last one found stays valid, as the lock is held again when
        // the wait returns. The time limit only matters if the event never comes.
        const bool came = changed.wait_for(lock, std::chrono::minutes(2), [&] {
            last = std::find(events.begin(), events.end(), event);
            return last != events.end();
        });
        if (!came) {
            ADD_FAILURE() << "no event " << event;
            // The events so far are still handed out, so the test's comparison shows how far the
            // scan got.
            return std::exchange(events, {});
        }
        events_t result(events.begin(), last + 1);
        // Later events stay for the next call: with START, STOP, INFO recorded, waiting for STOP
        // returns the first two and leaves INFO.
        events.erase(events.begin(), last + 1);
        return result;
    }

    // Until the scanner has got a request for this path after the first `seen` ones.
    void wait_for_request(const std::string &path, std::size_t seen) {
        // Only the beginning is compared, so a query after the path does not matter, but
        // "/cgi/image" also matches "/cgi/image-back".
        const auto matches = [&](const std::string &target) { return target.starts_with(path); };
        // Each round takes a new copy of the targets and waits for one request more than it holds,
        // so a request that arrives in between is not missed. seen must not be larger than the
        // number of requests already made.
        for (events_t targets = scanner.targets();
             !std::any_of(targets.begin() + long(seen), targets.end(), matches); targets = scanner.targets())
            ASSERT_TRUE(scanner.wait_for_requests(targets.size() + 1)) << path;
    }

    // Declared before the engine, so the directory and the scanner outlive it.
    temp_dir dir;
    scripted_scanner scanner;
    std::shared_ptr<tvk_skv_scan_t> engine;

private:
    int report(int id, tvk_skv_scan_t &scan) {
        // Indexed by callback id, so the order must follow the ids. A list that is too short would
        // leave null pointers, from which no string can be built.
        static constexpr const char *NAMES[SKV_CALLBACKS] = {"BEFORE_IMAGE",
                                                             "AFTER_IMAGE",
                                                             "BEFORE_PREVIEW",
                                                             "AFTER_PREVIEW",
                                                             "BEFORE_THUMBNAIL",
                                                             "AFTER_THUMBNAIL",
                                                             "BEFORE_SPECIAL",
                                                             "AFTER_SPECIAL",
                                                             "ERROR",
                                                             "STATUS",
                                                             "START",
                                                             "STOP",
                                                             "SCAN_SEQ_START",
                                                             "SCAN_SEQ_END",
                                                             "INFO",
                                                             "SEQ_START",
                                                             "SEQ_END",
                                                             "WARNING",
                                                             "BATCH_DELAY",
                                                             "BATCH_START_DELAY",
                                                             "CHECKED_IMAGE",
                                                             "CHECKED_PREVIEW",
                                                             "CHECKED_THUMBNAIL",
                                                             "PROGRESS",
                                                             "",
                                                             "AFTER_INFO",
                                                             "GET_PAR",
                                                             "BEFORE_SCAN",
                                                             "AFTER_SCAN"};
        std::string event = NAMES[id];
        // The code becomes part of the name, so an action can be tied to one status, such as
        // "STATUS 15", and not to all of them.
        if (id == SKV_STATUS_FUNC || id == SKV_BATCH_DELAY_FUNC || id == SKV_BATCH_START_DELAY_FUNC)
            event += " " + std::to_string(scan.status);
        if (id == SKV_ERROR_FUNC || id == SKV_WARNING_FUNC)
            event += " " + std::to_string(scan.error);
        const auto action = actions.find(event);
        // The action runs before the lock is taken, so it may take its time or wait for other
        // events without blocking them. The event is recorded only afterwards, so whoever waits
        // for it knows that its action is done.
        const int result = action == actions.end() ? 0 : action->second();
        std::lock_guard lock(mutex);
        events.push_back(event);
        changed.notify_all();
        return result;
    }

    std::map<std::string, std::function<int()>> actions; // changed only while no scan runs
    std::mutex mutex;
    std::condition_variable changed;
    events_t events;
};

// Compares the whole text including any code: "ERROR" does not match "ERROR 5".
inline bool has(const events_t &events, const std::string &event) {
    return std::find(events.begin(), events.end(), event) != events.end();
}

} // namespace ktl::test
