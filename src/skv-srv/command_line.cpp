/*
 * Reads the argument list from left to right into the fields of the service state. A table ties
 * each name to a pointer into that state, and the type of the pointer decides how the text is
 * read, how the start value is printed and whether the flag needs a value at all. Values are
 * stored as soon as they are read, so a repeated flag keeps its last value, and a mistake leaves
 * the earlier ones in place.
 */
#include "command_line.h"

#include "base/core/numbers.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

namespace srv {

namespace {

// The pointers lead into the caller's state, so a flag may not outlive it.
struct flag {
    const char *name;
    std::variant<std::string *, std::int64_t *, bool *> value;
    const char *help;
};

// Decimal, or behind one of the prefixes 0x, 0o and 0b.
std::optional<std::int64_t> parse_number(std::string_view text) {
    // The sign comes off first so that the prefix is found behind it: "-0x1F" becomes "0x1F", then
    // "1F" in base 16, and is parsed as "-1F", which is -31.
    bool negative = text.starts_with('-');
    std::string_view digits = text.substr(negative);
    std::string_view prefix = digits.substr(0, 2);
    // A leading zero alone does not mean octal: "010" is read in base 10.
    int base = prefix == "0x" || prefix == "0X" ? 16 : prefix == "0o" ? 8 : prefix == "0b" ? 2 : 10;
    if (base != 10)
        digits.remove_prefix(2);
    // Otherwise "0x-5" would lose its prefix and pass as "-5".
    if (digits.starts_with('-'))
        return std::nullopt;
    // The sign goes back before parsing instead of negating the result, because the magnitude of
    // the smallest 64-bit number does not fit without it.
    return ktl::parse_int<std::int64_t>((negative ? "-" : "") + std::string(digits), base);
}

// A refused value leaves the field as it was.
bool store(const flag &flag, const std::string &value) {
    if (auto *text = std::get_if<std::string *>(&flag.value)) {
        **text = value;
    } else if (auto *number = std::get_if<std::int64_t *>(&flag.value)) {
        auto parsed = parse_number(value);
        if (!parsed)
            return false;
        **number = *parsed;
    } else {
        // Only these two spellings count; "1" or "TRUE" is refused.
        if (value != "true" && value != "false")
            return false;
        *std::get<bool *>(flag.value) = value == "true";
    }
    return true;
}

std::string start_value(const flag &flag) {
    if (auto *text = std::get_if<std::string *>(&flag.value))
        return "\"" + **text + "\"";
    if (auto *number = std::get_if<std::int64_t *>(&flag.value))
        return std::to_string(**number);
    return *std::get<bool *>(flag.value) ? "true" : "false";
}

} // namespace

bool parse_command_line(std::span<char *const> args, service_state &state) {
    const std::vector<flag> flags = {
        {"port", &state.port, "Listen on port."},
        {"par_file", &state.session_par_file, "Paramter file."},
        {"timeout", &state.session_timeout, "Session timeout."},
        {"idle_timeout", &state.idle_timeout, "Close connections without a request after these seconds."},
        {"major", &state.session_major, "Firmware major number."},
        {"minor", &state.session_minor, "Firmware minor."},
        {"api_major", &state.session_api_major, "Api major number."},
        {"api_minor", &state.session_api_minor, "Api minor."},
        {"device_type", &state.session_device_type, "Device type."},
        {"device_sub", &state.session_sub_device_type, "Sub Device type."},
        {"device_class", &state.session_device_class, "Device class."},
        {"check", &state.session_check, "Check session timeout."},
        {"dpi_mode", &state.session_dpi_mode, "Dpi mode."},
        {"only_preview", &state.session_only_preview, "Send previews instead images."},
        {"old_crop_deskew", &state.session_old_crop, "Use old crop&deskew."},
        {"image_file_front", &state.image_front.file, "Image front file."},
        {"image_file_back", &state.image_back.file, "Image back file."},
        {"path_job_tmp", &state.path_job_tmp, "Path job tmp."},
        {"image_magick_exe", &state.image_magick_exe, "Path to image magick."},
        {"image_enhancement", &state.image_enhancement, "Image enhancement true/false."},
        {"no_image_enhancement", &state.no_image_enhancement,
         "No Image enhancement true/false.Override -image_enhancement"},
    };
    // Built before the first value is stored, since start_value reads the live fields.
    std::string list = "Usage of skv-srv:\n";
    for (const flag &flag : flags)
        list += "  -" + std::string(flag.name) + "\n\t" + flag.help + " (start value " + start_value(flag)
                + ")\n";
    auto refuse = [&](const std::string &message) {
        std::fprintf(stderr, "%s%s", message.c_str(), list.c_str());
        return false;
    };

    for (std::size_t i = 0; i < args.size(); i++) {
        std::string_view word = args[i];
        if (word.size() < 2 || word[0] != '-' || word == "--")
            break;
        word.remove_prefix(word[1] == '-' ? 2 : 1);
        // The first "=" splits, so "-par_file=a=b" stores "a=b".
        std::size_t equals = word.find('=');
        std::string name(word.substr(0, equals));
        if (name == "h" || name == "help")
            return refuse("");
        auto found =
            std::ranges::find(flags, name, [](const flag &flag) { return std::string_view(flag.name); });
        if (found == flags.end())
            return refuse("unknown flag: -" + name + "\n");

        // A switch never looks at the next argument: a "false" standing there would end the
        // reading.
        std::string value = "true";
        if (equals != std::string_view::npos)
            value = word.substr(equals + 1);
        else if (!std::holds_alternative<bool *>(found->value)) {
            // The next argument is taken even when it begins with a dash, which lets "-timeout -1"
            // through.
            if (++i == args.size())
                return refuse("flag needs a value: -" + name + "\n");
            value = args[i];
        }
        if (!store(*found, value))
            return refuse("invalid value \"" + value + "\" for flag -" + name + "\n");
    }
    return true;
}

} // namespace srv
