// A scanner that works as real ones do. It has sessions that lapse, settings that stay in force, a pedal and
// a feeder, scans both sides of a sheet or splits it in two, and colleagues use it too.
//
// Every image shows the number of its sheet, and read_sheet finds that again in whatever file it ended.
#pragma once

#include "test-support/scripted_scanner.h"

namespace ktl::test {

// What the picture in a file shows, such as "12", "12L", "12F", or "12 (200 dpi lineart)" when it was not
// scanned at 300 dpi in true colour. "half of 12" when its end is missing; "?" for any other file.
std::string read_sheet(const std::string &file);

class lifelike_scanner {
public:
    lifelike_scanner();

    std::string host() const { return wire_.host(); }
    void switch_on(bool on) { wire_.switch_on(on); }

    // What befalls a request: gives a reply in place of the one that `answer` has.
    using fault = std::function<scripted_reply(const std::string &target)>;
    // Counts requests from now on, and lets this happen to request `number`; 0 ends it. It may wait, and call
    // everything here.
    void set_fault(int number, fault happens, bool lasting = false);
    // What a scanner without faults replies.
    scripted_reply answer(const std::string &target);
    // Of the requests counted: "scan", "check image", "set", "image-back".
    std::vector<std::string> requests();

    // --- What may happen at any time

    // The session is over, as after a long wait.
    void lapse();
    // As after a reboot: no session, no image, and the settings that it came with.
    void reset();
    void press_pedal();
    void set(const std::string &name, const std::string &value);

    // In every gap between two sessions, and whenever one lapses, a colleague...
    enum class colleague { none, sets, scans };
    void set_colleague(colleague habit);
    // How often he is still met at work: so many openings are refused.
    void set_in_use(int openings);

    // --- What it is

    std::atomic<int> sheets_in_feeder{-1}; // -1: it has none, and the next sheet always lies there
    // Replies that tell the number of images: none, the first of a sheet, or each.
    enum class images_line { never, first, always };
    std::atomic<images_line> tells_images{images_line::first};
    // The other half of a split sheet outlasts the session, until the scanner is told not to split.
    std::atomic<bool> keeps_half{false};
    std::atomic<bool> is_another{false}; // one with another hardware address answers in its place

    // --- For the test

    struct attempt {
        int sheet; // that lay there
        bool taken = false;
    };
    // The scans that our clients asked for since the last call. A sheet that was not taken lies there still.
    std::vector<attempt> take_attempts();
    int next_sheet();

private:
    struct image {
        int sheet;
        char part; // 0 for a whole one
        int dpi;
        std::string colour;
    };

    scripted_reply serve(const std::string &target);
    std::string open();
    std::string set_all(const std::vector<std::string> &items);
    std::string describe(const std::string &name);
    std::string scan();
    std::string check(const std::string &what);
    scripted_reply deliver(bool back, bool preview);
    void take_sheet(int sheet);
    void let_colleague_in();
    bool is_on(const std::string &name, const std::string &value) { return settings_.at(name) == value; }

    std::mutex mutex_;
    std::vector<std::string> requests_;
    int faulty_ = 0;
    bool lasting_ = false;
    fault fault_;

    std::map<std::string, std::string> settings_;
    std::string session_; // empty when there is none
    int sessions_ = 0, refusals_ = 0;
    colleague colleague_ = colleague::none;
    bool pedal_ = false;
    int next_sheet_ = 1, next_of_colleague_ = 9001;
    std::vector<image> held_;   // the front and, if there is one, the back
    std::optional<image> rest_; // the other half of a split sheet, for the next scan request
    std::vector<attempt> attempts_;

    scripted_scanner wire_; // the last, so that nobody asks while the rest goes
};

} // namespace ktl::test
