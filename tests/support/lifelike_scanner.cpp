/*
 * Plays a scanner that is driven by web requests and has numbered sheets instead of paper. Each
 * request is logged by serve and answered by an injected fault or by answer, which checks the
 * session and hands over to the method for that command. A scan fixes sheet, side and settings as
 * held images; deliver draws them as a pattern of blocks, and read_sheet turns such a file back
 * into text. So a test can tell which sheet ended up in which file, and with what settings. Test
 * calls and requests share the state under mutex_.
 */
#include "test-support/lifelike_scanner.h"

#include "base/core/format.h"

#include <algorithm>
#include <gdk-pixbuf/gdk-pixbuf.h>

namespace ktl::test {

namespace {

// --- Pictures ---------------------------------------------------------------------------------------------
//
// Blocks of 8 by 8 pixels, which no compression blurs: 40 bits in five rows, and the same inverted below.

constexpr int block = 8, columns = 8, rows = 10, width = columns * block, height = rows * block;
constexpr int half_bits = columns * rows / 2;
// The place in this list is the number stored in the picture, so deliver and read_sheet both
// depend on the order.
constexpr const char *colours[] = {"truecolor", "indexed8", "grayscale", "photo", "lineart"};

struct pixbuf_deleter {
    void operator()(GdkPixbuf *picture) const { g_object_unref(picture); }
};
using pixbuf = std::unique_ptr<GdkPixbuf, pixbuf_deleter>;

std::string picture_of(std::uint64_t code, const std::string &format) {
    const pixbuf picture(gdk_pixbuf_new(GDK_COLORSPACE_RGB, FALSE, 8, width, height));
    guchar *pixels = gdk_pixbuf_get_pixels(picture.get());
    const int stride = gdk_pixbuf_get_rowstride(picture.get());
    // The size is written out here and has to match width and height: 8 * 8 = 64 and 10 * 8 = 80.
    std::string pnm = "P6 64 80 255\n";
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            // Blocks count from left to right and downwards: pixel (20, 9) is in block 1 * 8 + 2 =
            // 10. Blocks from 40 on show bits 0 to 39 again, with black and white exchanged.
            const int bit = y / block * columns + x / block;
            const bool is_set = code >> (bit % half_bits) & 1;
            const guchar value = is_set == (bit < half_bits) ? 255 : 0;
            std::fill_n(pixels + y * stride + x * 3, 3, value);
            pnm.append(3, static_cast<char>(value));
        }
    // Made by hand, as gdk-pixbuf has no writer for this format.
    if (format == "pnm")
        return pnm;
    g_autofree char *bytes = nullptr;
    gsize size = 0;
    if (!gdk_pixbuf_save_to_buffer(picture.get(), &bytes, &size, format.c_str(), nullptr, nullptr))
        throw std::runtime_error("no picture as " + format);
    return {bytes, size};
}

// Reads 40 blocks from the given one on, so 0 gives the code and 40 its inverted copy. A picture
// too small to hold them gives nothing.
std::optional<std::uint64_t> code_in(GdkPixbuf *picture, int first_bit) {
    std::uint64_t code = 0;
    for (int bit = 0; bit < half_bits; bit++) {
        // The middle of the block is read, away from blurred edges: block 10 is read at x = 20, y
        // = 12. One channel is enough for black and white, and the threshold forgives small
        // changes by compression.
        const int place = first_bit + bit, x = place % columns * block + block / 2,
                  y = place / columns * block + block / 2;
        if (x >= gdk_pixbuf_get_width(picture) || y >= gdk_pixbuf_get_height(picture))
            return std::nullopt;
        const guchar value = gdk_pixbuf_get_pixels(
            picture)[y * gdk_pixbuf_get_rowstride(picture) + x * gdk_pixbuf_get_n_channels(picture)];
        code |= std::uint64_t(value > 127) << bit;
    }
    return code;
}

// --- The protocol -----------------------------------------------------------------------------------------

const std::map<std::string, std::string> values_of_settings = {
    {"bright", "[range] 0 255"},
    {"colormode", "[enum] truecolor indexed8 grayscale lineart photo"},
    {"docsize", "[enum] maxl a4p a3l"},
    {"dpi", "[range] 100 600"},
    {"duplex", "[enum] off on"},
    {"fileformat", "[enum] jpeg pnm tiff bmp png"},
    {"image_h", "[range] 0 1048576"},
    {"image_w", "[range] 0 43200"},
    {"image_x", "[range] 0 43200"},
    {"image_y", "[range] 0 1048576"},
    {"scanmode", "[enum] direct wait continuous"},
    {"splitting", "[enum] off left right auto"},
    {"splitting_startpage", "[enum] left right"},
};

// Each name here needs an entry in the table of values above, since set_all and describe look it
// up with at(), which throws otherwise.
const std::map<std::string, std::string> first_settings = {
    {"bright", "127"},
    {"colormode", "truecolor"},
    {"docsize", "maxl"},
    {"dpi", "300"},
    {"duplex", "off"},
    {"fileformat", "jpeg"},
    {"image_h", "0"},
    {"image_w", "0"},
    {"image_x", "0"},
    {"image_y", "0"},
    {"scanmode", "direct"},
    {"splitting", "off"},
    {"splitting_startpage", "left"},
};

const std::string ok = "Status: OK\r\n", no_image = "Status: ERROR 33: No image available\r\n",
                  no_session = "Status: ERROR 02: Invalid Session ID\r\n";

// "/cgi/set?7+dpi:300+duplex:on" in pieces.
struct call {
    explicit call(const std::string &target) {
        // Without a question mark this is npos: the search for the slash then covers the whole
        // target, and the loop finds no words. Otherwise slashes in the arguments are ignored.
        const std::size_t query = target.find('?');
        name = target.substr(target.rfind('/', query) + 1);
        name.resize(std::min(name.size(), name.find('?')));
        for (std::size_t at = query; at < target.size();) {
            const std::size_t end = std::min(target.find('+', at + 1), target.size());
            words.push_back(target.substr(at + 1, end - at - 1));
            at = end;
        }
        // The first word is the session. The example gives the name "set", the id "7" and the
        // words "dpi:300" and "duplex:on".
        if (!words.empty()) {
            id = words.front();
            words.erase(words.begin());
        }
    }
    std::string name, id;
    std::vector<std::string> words;
};

std::string name_for_test(const std::string &target) {
    const call request(target);
    // A check is logged with what it asks for, so that tests can tell checks of the front from
    // those of the back.
    return request.name == "check" && !request.words.empty() ? "check " + request.words[0] : request.name;
}

} // namespace

std::string read_sheet(const std::string &file) {
    const pixbuf picture(gdk_pixbuf_new_from_file(file.c_str(), nullptr));
    const auto code = picture ? code_in(picture.get(), 0) : std::nullopt;
    // An unreadable picture gives 255 here, which is no colour mode, so the function returns
    // before it uses the missing code.
    const std::size_t colour = code.value_or(~0ULL) & 0xff;
    if (colour >= std::size(colours))
        return "?";
    // The code holds the colour mode in its lowest byte, then the resolution in tens, then the
    // letter of the part, and the sheet from bit 24 on. Sheet 3, left, at 200 dpi in lineart reads
    // "3L (200 dpi lineart)"; 300 dpi in truecolor goes unmentioned.
    const int dpi = int(*code >> 8 & 0xff) * 10;
    std::string text = std::to_string(*code >> 24);
    if (const char part = char(*code >> 16 & 0xff))
        text += part;
    if (dpi != 300 || colour != 0)
        text += format(" (%d dpi %s)", dpi, colours[colour]);
    const auto below = code_in(picture.get(), half_bits);
    // The mask cuts the inverted code to its 40 bits. A picture that was cut off, or whose lower
    // part comes from another sheet, fails this comparison.
    return below == (~*code & ((1ULL << half_bits) - 1)) ? text : "half of " + text;
}

lifelike_scanner::lifelike_scanner()
    : settings_(first_settings), wire_([this](const std::string &target) { return serve(target); }) {}

// --- What may happen --------------------------------------------------------------------------------------

void lifelike_scanner::set_fault(int number, fault happens, bool lasting) {
    const std::lock_guard lock(mutex_);
    // The log starts anew, so the number counts from the next request, which is 1.
    requests_.clear();
    faulty_ = number;
    fault_ = std::move(happens);
    lasting_ = lasting;
}

std::vector<std::string> lifelike_scanner::requests() {
    const std::lock_guard lock(mutex_);
    return requests_;
}

void lifelike_scanner::lapse() {
    const std::lock_guard lock(mutex_);
    session_.clear();
    let_colleague_in();
}

void lifelike_scanner::reset() {
    // Session, images and settings go, but the count of sheets runs on, so a picture from before
    // the reset cannot be taken for a later one.
    const std::lock_guard lock(mutex_);
    session_.clear();
    held_.clear();
    rest_.reset();
    settings_ = first_settings;
}

void lifelike_scanner::press_pedal() {
    const std::lock_guard lock(mutex_);
    pedal_ = true;
}

void lifelike_scanner::set(const std::string &name, const std::string &value) {
    const std::lock_guard lock(mutex_);
    // An unknown name throws here instead of adding a setting.
    settings_.at(name) = value;
}

void lifelike_scanner::set_colleague(colleague habit) {
    const std::lock_guard lock(mutex_);
    colleague_ = habit;
}

void lifelike_scanner::set_in_use(int openings) {
    const std::lock_guard lock(mutex_);
    refusals_ = openings;
}

// Called with mutex_ held, by lapse and open, so it does not lock. It stands for someone else
// using the device between two sessions: the waiting half may go, the settings change, and a scan
// replaces the held images with a sheet from a count of its own.
void lifelike_scanner::let_colleague_in() {
    if (!keeps_half)
        rest_.reset();
    if (colleague_ == colleague::none)
        return;
    settings_ = first_settings;
    settings_["dpi"] = "200";
    settings_["colormode"] = "lineart";
    if (colleague_ == colleague::scans)
        take_sheet(next_of_colleague_++);
}

std::vector<lifelike_scanner::attempt> lifelike_scanner::take_attempts() {
    const std::lock_guard lock(mutex_);
    return std::exchange(attempts_, {});
}

int lifelike_scanner::next_sheet() {
    const std::lock_guard lock(mutex_);
    return next_sheet_;
}

// --- Replies ----------------------------------------------------------------------------------------------

scripted_reply lifelike_scanner::serve(const std::string &target) {
    // The fault is copied under the lock but runs without it, so it may call the scanner's own
    // methods. answer takes the lock itself.
    fault happens;
    {
        const std::lock_guard lock(mutex_);
        requests_.push_back(name_for_test(target));
        const int number = int(requests_.size());
        if (lasting_ ? number >= faulty_ : number == faulty_)
            happens = fault_;
    }
    return happens ? happens(target) : answer(target);
}

scripted_reply lifelike_scanner::answer(const std::string &target) {
    const std::lock_guard lock(mutex_);
    const call request(target);
    if (request.name == "skvinfo")
        return text_reply(format("hostname: BOOK-%s\r\nFirmwareVersion: 6.90\r\nAPIVersion: 2.2\r\n",
                                 is_another ? "0a1b2c3d4e5f" : "001122334455")
                          + ok);
    if (request.name == "skvopen")
        return text_reply(open());
    if (request.name == "reset.cgi" || request.name == "chopt.cgi")
        return text_reply(ok);
    // An empty session is tested on its own, because a request without an id would otherwise match
    // it.
    if (session_.empty() || request.id != session_)
        return text_reply(no_session);

    const std::string what = request.words.empty() ? "" : request.words.front();
    if (request.name == "skvclose") {
        session_.clear();
        return text_reply(ok);
    }
    if (request.name == "set")
        return text_reply(set_all(request.words));
    if (request.name == "get")
        return text_reply(describe(what));
    if (request.name == "scan")
        return text_reply(scan());
    if (request.name == "check")
        return text_reply(check(what));
    const bool back = request.name.ends_with("-back");
    if (request.name.starts_with("image") || request.name.starts_with("preview"))
        return deliver(back, request.name.starts_with("preview"));
    return text_reply(ok); // events, commands
}

std::string lifelike_scanner::open() {
    // Each refusal uses up one of those that set_in_use ordered, down to 0.
    if (!session_.empty() || refusals_ > 0) {
        refusals_ = std::max(refusals_ - 1, 0);
        return "Status: ERROR 01: Scanner in use\r\n";
    }
    // This comes before the new session, which therefore finds the settings that the colleague
    // left.
    let_colleague_in();
    session_ = std::to_string(++sessions_);
    return "ID: " + session_ + "\r\n" + ok;
}

std::string lifelike_scanner::set_all(const std::vector<std::string> &items) {
    std::string status = ok;
    // A bad item does not stop the others from being applied. With several bad ones the reply
    // names the last.
    for (const std::string &item : items) {
        const std::string name = item.substr(0, item.find(':')),
                          value = item.substr(std::min(name.size() + 1, item.size()));
        const auto setting = settings_.find(name);
        if (setting == settings_.end()) {
            status = "Status: ERROR 11: Wrong Set: " + name + "\r\n";
            continue;
        }
        const std::string &values = values_of_settings.at(name);
        // The spaces around the value make it match whole words only: "a4" is not found in "a4p".
        if (values.starts_with("[enum]") && (values + ' ').find(' ' + value + ' ') == values.npos)
            status = "Status: ERROR 10: Invalid Set: " + name + "\r\n";
        else
            setting->second = value;
    }
    // The second half of a sheet is only kept while automatic splitting stays on.
    if (!is_on("splitting", "auto"))
        rest_.reset();
    return status;
}

std::string lifelike_scanner::describe(const std::string &name) {
    std::string lines;
    for (const auto &[setting, value] : settings_)
        if (name == "settings" || name == setting)
            lines += setting + ": " + value + ' ' + values_of_settings.at(setting) + "\r\n";
    return lines + ok;
}

// Images keep the resolution and colour mode of the moment of the scan, so later settings do not
// change them. Duplex holds front and back at once and goes before splitting, which holds one half
// and leaves the other in rest_ for the next scan.
void lifelike_scanner::take_sheet(int sheet) {
    const auto show = [&](char part) {
        return image{sheet, part, std::stoi(settings_["dpi"]), settings_["colormode"]};
    };
    held_.clear();
    rest_.reset();
    if (is_on("duplex", "on")) {
        held_ = {show('F'), show('B')};
    } else if (is_on("splitting", "auto")) {
        const bool left_first = is_on("splitting_startpage", "left");
        held_ = {show(left_first ? 'L' : 'R')};
        rest_ = show(left_first ? 'R' : 'L');
    } else {
        held_ = {show(0)};
    }
}

std::string lifelike_scanner::scan() {
    const std::string images = is_on("splitting", "auto") ? "Images: 2\r\n" : "Images: 1\r\n";
    // The second half needs no pedal and no new sheet, and does not count as an attempt. Emptying
    // rest_ makes the scan after it take the next sheet.
    if (rest_) {
        held_ = {*std::exchange(rest_, std::nullopt)};
        return (tells_images == images_line::always ? images : "") + ok;
    }
    // Entered before the outcome is known, so that a timeout or an empty feeder shows up as an
    // attempt as well.
    attempts_.push_back({next_sheet_});
    // A press of the pedal is used up by one scan, and only in this mode; in others it is kept.
    if (is_on("scanmode", "wait") && !std::exchange(pedal_, false))
        return "Status: ERROR 08: User timeout\r\n";
    // An empty feeder still answers OK. The client notices it when the check or the image reports
    // that there is none.
    if (sheets_in_feeder == 0) {
        held_.clear();
        return ok;
    }
    // A number below 0 is never counted down, so such a feeder does not run empty.
    if (sheets_in_feeder > 0)
        sheets_in_feeder--;
    attempts_.back().taken = true;
    take_sheet(next_sheet_++);
    return (tells_images == images_line::never ? "" : images) + ok;
}

std::string lifelike_scanner::check(const std::string &what) {
    if (what == "document")
        return "document: Yes\r\n" + ok;
    // The front needs at least one held image and the back needs two.
    if (held_.size() <= std::size_t(what.ends_with("-back")))
        return no_image;
    const std::string kind = what.starts_with("preview") ? "preview" : "image";
    return format("%s_w: %d\r\n%s_h: %d\r\ndpi: 300\r\nppi: 300\r\n", kind.c_str(), width, kind.c_str(),
                  height)
           + ok;
}

scripted_reply lifelike_scanner::deliver(bool back, bool preview) {
    if (held_.size() <= std::size_t(back))
        return text_reply(no_image);
    const image &shown = held_[back];
    const auto colour = std::uint64_t(std::ranges::find(colours, shown.colour) - colours);
    // The same layout as in read_sheet. Dividing the resolution by 10 fits it into a byte: 600
    // becomes 60.
    const std::uint64_t code = std::uint64_t(shown.sheet) << 24 | std::uint64_t(shown.part) << 16
                               | std::uint64_t(shown.dpi / 10) << 8 | colour;
    // A preview is a JPEG whatever the setting. The file format is read now, not at the scan, so
    // one held image can be fetched in several formats.
    const std::string format = preview ? "jpeg" : settings_["fileformat"], bytes = picture_of(code, format);
    return body_reply("image/" + format + "\r\nContent-Length: " + std::to_string(bytes.size()), bytes);
}

} // namespace ktl::test
