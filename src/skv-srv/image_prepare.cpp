/*
 * Turns a captured image into the files that clients fetch, by running ImageMagick once for the
 * corrected image and once more for a preview made from that result. refresh_prepared_files does
 * this only when something changed since the last time, working on a copy of the state so that the
 * state lock is not held while the program runs. image_send holds the lock on the files from that
 * check until the reply has opened its file. Where both locks are needed, the one on the files
 * comes first.
 */
#include "image_prepare.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/process/child.h"
#include "base/text/tvk_text.h"
#include "image/tvk_img_check.h"
#include "trace.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <fcntl.h>
#include <span>

namespace srv {

namespace {

// Guards the files on disk and not the state. refresh_prepared_files does not take it, so its
// caller must hold it.
std::mutex prepared_files_mutex;

// The image program takes "C:" for a format, "-" for an option and "@" for a list at the start of a name.
std::string file_argument(const std::string &path) {
    // A search without a result gives npos, the largest value, so a name with no colon never
    // counts, and one with a colon but no slash does. "C:a.bmp" becomes "./C:a.bmp", while
    // "/tmp/a:b" stays.
    bool special = path.find(':') < path.find('/') || path.starts_with('-') || path.starts_with('@');
    return special ? "./" + path : path;
}

// In the name of an output file "%d" would become a number.
std::string output_argument(const std::string &path) {
    std::string argument;
    for (char c : file_argument(path))
        argument += c == '%' ? "%%" : std::string(1, c);
    return argument;
}

// Gives the shortest digits that read back as the same value, with a point in any locale: 2.5 is
// "2.5" and 0.00001 is "1e-05". The limits for plain notation also keep the text within the array.
std::string degrees(double value) {
    bool plain = std::fabs(value) >= 0.0001 && std::fabs(value) < 1'000'000;
    std::array<char, 64> text;
    auto end = std::to_chars(text.data(), text.data() + text.size(), value,
                             plain ? std::chars_format::fixed : std::chars_format::scientific)
                   .ptr;
    return {text.data(), end};
}

// Clients may send any number; a sum that does not fit wraps around.
std::int64_t add(std::int64_t a, std::int64_t b) {
    // The detour through unsigned numbers makes the overflow defined.
    return std::int64_t(std::uint64_t(a) + std::uint64_t(b));
}

using arguments = std::vector<std::string>;

void add_fills(arguments &args, const settings_t &settings) {
    const fill_t &first = settings.fill[0];
    // The first rectangle decides for all: when none of its four numbers is positive, nothing is
    // drawn.
    if (std::max({first.x, first.y, first.w, first.h}) <= 0)
        return;
    for (std::size_t i = 0; i < settings.set_fill_cnt; i++) {
        const fill_t &fill = settings.fill[i];
        // The program wants two corners instead of a size: x 10, y 20, w 100, h 50 becomes
        // "rectangle 10,20 110,70".
        args.insert(args.end(), {"-fill", fill.color, "-draw",
                                 ktl::format("rectangle %ld,%ld %ld,%ld", fill.x, fill.y, add(fill.x, fill.w),
                                             add(fill.y, fill.h))});
    }
}

// One positive number is enough, so an offset without a size is a crop too.
bool crops(const settings_t &settings) {
    return std::max({settings.set_image_x, settings.set_image_y, settings.set_image_w, settings.set_image_h})
           > 0;
}

// The program applies its operators in the order given. Fills therefore use the coordinates of the
// uncropped image, the rotation turns what the crop left, and the points of the distortion refer
// to the rotated result.
void add_corrections(arguments &args, const settings_t &settings) {
    add_fills(args, settings);
    if (crops(settings))
        args.insert(args.end(),
                    {"-crop", ktl::format("%ldx%ld+%ld+%ld", settings.set_image_w, settings.set_image_h,
                                          settings.set_image_x, settings.set_image_y)});
    // The angle is a fraction: 25 with a multiplier of 10 turns by 2.5 degrees.
    if (settings.set_rotation > 0)
        args.insert(args.end(),
                    {"-rotate", degrees(double(settings.set_rotation) / double(settings.set_rotation_mult))});
    // The count only switches the distortion on; the points come from every entry of rectify.
    if (settings.set_rectify_cnt > 0) {
        std::string points;
        for (const rectify_t &pair : settings.rectify)
            points += ktl::format("%s%ld,%ld,%ld,%ld", points.empty() ? "" : " ", pair.x1, pair.y1, pair.x2,
                                  pair.y2);
        args.insert(args.end(), {"-distort", "Perspective", points});
    }
    if (settings.set_image_magick_density > 0)
        args.insert(args.end(), {"-density", std::to_string(settings.set_image_magick_density), "-units",
                                 "PixelsPerInch"});
}

// A colour may not name a file or an option: the image program would open or follow it.
bool fill_colors_valid(const settings_t &settings) {
    // Lets "#ff0000" and "rgb(255,0,0)" pass, but no colon, slash, "@" or "-".
    auto allowed = [](char c) { return ktl::is_letter(c) || ktl::is_digit(c) || std::strchr("#(),.% ", c); };
    return std::all_of(settings.fill.begin(), settings.fill.begin() + std::ptrdiff_t(settings.set_fill_cnt),
                       [&](const fill_t &fill) { return std::ranges::all_of(fill.color, allowed); });
}

// Of a rectangle beside the page the image program makes a single pixel, and calls that a success.
bool crop_misses(const settings_t &settings, const std::string &image) {
    int width, height;
    // When the size cannot be read, the crop is left to the image program to judge.
    if (!crops(settings) || !tvk_img_check_get_wh(image, width, height))
        return false;
    auto misses = [](std::int64_t start, std::int64_t length, int limit) {
        // On a page 1000 wide a start of 1000 misses, and so does -50 with a length of 50, while
        // -50 with 60 still shows 10 pixels. The sum cannot overflow, as its parts have opposite
        // signs.
        return start >= limit || (start < 0 && length > 0 && start + length <= 0);
    };
    return misses(settings.set_image_x, settings.set_image_w, width)
           || misses(settings.set_image_y, settings.set_image_h, height);
}

// The log holds one run only, so that of the preview replaces that of the image. Failing to write
// it does not fail the request.
void write_log(const std::string &folder, const std::string &messages) {
    std::string path = folder + "/image-magick-log.txt";
    if (tvk_write_mem_to_file(path, messages, O_WRONLY | O_CREAT | O_TRUNC, 0644) < 0)
        trace("image_prepare: cannot write >%s<: %s", path.c_str(), std::strerror(errno));
}

ktl::child_result run_image_program(arguments &args, std::string &messages) {
    std::string output, error;
    auto collect = [&](std::string_view bytes, ktl::child_stream from) {
        (from == ktl::child_stream::output ? output : error) += bytes;
    };
    ktl::child_result result = ktl::run_child(args, collect);
    // Only a program that could not be run is tried under the other name; one that ran and
    // reported failure is not. The change stays in args, so the caller's trace shows the name used
    // last.
    if (result.error && args[0] == "magick") { // its name up to version 6
        args[0] = "convert";
        result = ktl::run_child(args, collect);
    }
    messages = error + output;
    return result;
}

// Returns false in every case, so that image_prepare can pass it on directly.
bool program_failed(http_reply &reply, const std::string &output, const std::string &messages,
                    const std::string &error) {
    trace("image_prepare ERROR(2) exit >%s<\n%s%s", output.c_str(), messages.c_str(), error.c_str());
    reply.text("Status: ERROR 19999: image_prepare magick (4) failed: \"%0DImage Magick message:%0D"
               + messages + "\"\r\n");
    return false;
}

// Makes the file `output` from `input`: the prepared image of a captured one, or the preview of a prepared
// one. On failure the reply holds the error.
bool image_prepare(http_reply &reply, const service_state &wish, const std::string &input,
                   const std::string &output, bool preview) {
    // The state was copied again since image_send looked, so the image may be gone by now.
    if (input.empty()) {
        reply.text("Status: ERROR 33: No image available\r\n");
        return false;
    }
    trace("image_prepare >%s<", input.c_str());

    arguments args{wish.image_magick_exe, file_argument(input)};
    // The preview gets no corrections, since its input already has them. "^" makes the size a
    // minimum for both sides and ">" only ever shrinks: 4000x3000 becomes 1920x1440.
    if (preview)
        args.insert(args.end(), {"-resize", "1920x1080^>"});
    else if (!fill_colors_valid(wish.settings))
        return program_failed(reply, output, "invalid fill_color\n", "not started");
    else if (crop_misses(wish.settings, input))
        return program_failed(reply, output, "crop area outside the image\n", "not started");
    else
        add_corrections(args, wish.settings);
    if (wish.image_extension == ".bmp")
        args.insert(args.end(), {"-define", "bmp:format=bmp3", "-compress", "None"});
    else if (wish.image_extension == ".tif")
        args.insert(args.end(), {"-compress", "None", "+repage"});
    // The format prefix goes on after the name was made harmless, or its own colon would be taken
    // for part of the name. Removing the old file first makes the program create a new one, so a
    // reply still sending the old file through its descriptor is not disturbed.
    args.push_back((wish.image_extension == ".tif" ? "tiff64:" : "") + output_argument(output));
    ::unlink(output.c_str());

    trace("args start ----------------");
    trace("image_prepare >%s<", args[0].c_str());
    for (const std::string &arg : std::span(args).subspan(1))
        trace("%s", arg.c_str());
    trace("args end  ----------------");

    std::string messages;
    ktl::child_result result = run_image_program(args, messages);
    if (result.error) {
        int step = result.error == EMFILE || result.error == ENFILE ? 1 : 3; // no pipes, or no program
        trace("  image_prepare ERROR(%d) exit >%s<", step, output.c_str());
        trace_error("image_prepare: %s: %s", args[0].c_str(), std::strerror(result.error));
        reply.text(ktl::format("Status: ERROR 19999: image_prepare magick (%d) failed\r\n", step));
        return false;
    }
    write_log(wish.path_job_tmp, messages);
    // A program that started but failed still leaves its messages in the log written above.
    if (!result.ok()) {
        ::unlink(output.c_str()); // half an image would only keep a full disk full
        return program_failed(reply, output, messages, ktl::format("exit status %d", result.status));
    }
    return true;
}

} // namespace

std::unique_lock<std::mutex> lock_prepared_files() {
    return std::unique_lock(prepared_files_mutex);
}

// After a failure the shared state is not marked as prepared, so the next request tries again.
bool refresh_prepared_files(http_reply &reply, image_side side) {
    // A copy: what a client changes while the program runs belongs to the next preparation.
    service_state wish = current_state();
    captured_image &image = wish.*side;
    if (!image.set_changed())
        return true;

    // Each side has names of its own, such as "image-tmp-file-back.tif", which every preparation
    // uses again.
    std::string end = (side == &service_state::image_back ? "-back" : "") + wish.image_extension;
    image.prepared_image = wish.path_job_tmp + "/image-tmp-file" + end;
    image.prepared_preview = wish.path_job_tmp + "/preview-tmp-file" + end;
    // The preview is made from the finished image, so a failure of the first step skips the
    // second.
    if (!image_prepare(reply, wish, image.file, image.prepared_image, false)
        || !image_prepare(reply, wish, image.prepared_image, image.prepared_preview, true))
        return false;

    state_lock state;
    captured_image &current = (*state).*side;
    // Takes the count from the copy and not from the current state, or a change made while the
    // program ran would pass as already prepared.
    current.prepared = image.changes;
    current.prepared_image = image.prepared_image;
    current.prepared_preview = image.prepared_preview;
    return true;
}

void image_send(http_reply &reply, image_side side, bool preview) {
    // Answers at once when there is no image, without waiting for another request's preparation.
    if ((current_state().*side).file.empty()) {
        reply.text("Status: ERROR 33: No image available\r\n");
        return;
    }
    auto files = lock_prepared_files();
    if (!refresh_prepared_files(reply, side))
        return;
    // Copied anew because refresh_prepared_files has just written the paths into the shared state.
    captured_image image = current_state().*side;
    const std::string &path = preview ? image.prepared_preview : image.prepared_image;
    // The file is opened here, under the lock. The sending later needs only the descriptor, so the
    // lock may go when this function returns.
    reply.file(path, "image/jpeg"); // whatever its format is
    trace("  image_send exit >%s<", path.c_str());
}

} // namespace srv
