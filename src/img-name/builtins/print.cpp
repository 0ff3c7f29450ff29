// The formatter behind every built-in that takes a format. Formats can be an operator's texts, so nothing of
// them reaches the C library unchecked.
#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "img-name/builtins/builtin.h"
#include "img-name/name_escape.h"
#include "img-name/page_number.h"

#include <algorithm>

namespace {

// Limit for both width and precision. A larger number makes the whole conversion unknown instead
// of being cut down.
constexpr int widest = 65535;

// One conversion as it was written, before its spec is judged. From "%-8.3:mode:s" come the spec
// "-8.3", the letter 's' and the escape that name_escape_mode knows as "mode".
struct conversion_t {
    std::string spec; // between "%" and the letter, without escape names
    char letter = 0;
    name_escape escape = name_escape::none;
};

// What a spec may hold.
struct layout_t {
    std::string flags;
    // Width 0 and precision -1 mean "not given". A lone "." gives precision 0, because take_number
    // returns 0 when there are no digits.
    int width = 0, precision = -1;
    std::string size; // "l", "h" and their doubles
};

// Takes one conversion off the format, after its "%". None when the format ends inside.
std::optional<conversion_t> read_conversion(std::string_view &format) {
    conversion_t conversion;
    while (!format.empty()) {
        const char c = format.front();
        format.remove_prefix(1);
        // The first of these letters ends the conversion. "h" and "l" are not among them, so they
        // land in the spec as sizes.
        if (std::string_view("diuxXcsRaA%").find(c) != std::string_view::npos) {
            conversion.letter = c;
            return conversion;
        }
        if (c != ':') {
            // Anything else is collected unjudged, and read_layout refuses it later. "%q d" thus
            // becomes the spec "q " with the letter 'd' and is reported as a whole.
            conversion.spec += c;
            continue;
        }
        // The escape name is taken out in one piece up to the next colon, or a 'd' or 's' inside
        // it would end the conversion. Without a closing colon the conversion counts as cut off.
        const std::size_t end = format.find(':');
        if (end == format.npos)
            break;
        // A name that is not known is logged and skipped; the conversion goes on with the escape
        // it had so far. If several names are given, the last known one counts.
        if (std::optional<name_escape> mode = name_escape_mode(format.substr(0, end)))
            conversion.escape = *mode;
        else
            LogPrint(1, "_name_print; WARNING Unknown escape >%.*s<\n", int(end), format.data());
        format.remove_prefix(end + 1);
    }
    return std::nullopt;
}

// None for anything but flags, width, precision and size, in this order.
std::optional<layout_t> read_layout(std::string_view spec) {
    auto take = [&](const char *characters) {
        std::string_view run = spec.substr(0, spec.find_first_not_of(characters));
        spec.remove_prefix(run.size());
        return run;
    };
    auto take_number = [&] {
        int number = 0;
        // The cap keeps a long row of digits from overflowing the int. For "700000" the number
        // stops at 65536 and stays there, since each further step is cut back to it, and the check
        // against widest then refuses it.
        for (char digit : take("0123456789"))
            number = std::min(number * 10 + (digit - '0'), widest + 1);
        return number;
    };
    layout_t layout;
    layout.flags = take("-+ #0'");
    layout.width = take_number();
    if (spec.starts_with('.')) {
        spec.remove_prefix(1);
        layout.precision = take_number();
    }
    layout.size = take(spec.starts_with('h') ? "h" : "l");
    // Whatever is left over was out of order or not allowed. "*" is refused this way, so a format
    // cannot take its width from an argument; so are "hl", which leaves an "l", and "lll", which
    // is too long.
    if (!spec.empty() || layout.size.size() > 2 || layout.width > widest || layout.precision > widest)
        return std::nullopt;
    return layout;
}

std::string lay_out_text(const layout_t &layout, std::string_view text) {
    // The precision cuts first and the width pads afterwards, counted in bytes. "abcdef" with
    // "%6.3s" gives three spaces and "abc"; with "%-6.3s" the spaces follow.
    std::string laid_out(
        layout.precision < 0 ? text : text.substr(0, ktl::letter_end(text, std::size_t(layout.precision))));
    if (laid_out.size() < std::size_t(layout.width))
        laid_out.insert(layout.flags.find('-') != std::string::npos ? laid_out.size() : 0,
                        std::size_t(layout.width) - laid_out.size(), ' ');
    return laid_out;
}

std::string lay_out_number(const layout_t &layout, char letter, name_val_t value) {
    // Cut to the width that the size names, as C would read it.
    const int unused_bits = layout.size.empty() ? 32 : layout.size == "h" ? 48 : layout.size == "hh" ? 56 : 0;
    // Shifting up drops the bits that the size leaves out, and shifting back as signed or unsigned
    // fills in the right ones. With "%hhu" 300 becomes 44; with "%d" the low 32 bits 0xFFFFFFFF
    // become -1, with "%u" 4294967295.
    value <<= unused_bits;
    const long long number = letter == 'd' || letter == 'i' ? static_cast<long long>(value) >> unused_bits
                                                            : static_cast<long long>(value >> unused_bits);
    // The C format is built anew from checked flags, and "ll" always matches the long long passed.
    // Width and precision travel as arguments; a precision of -1 counts as not given. "%05d"
    // becomes "%0*.*lld" with 5 and -1.
    return ktl::format(("%" + layout.flags + "*.*ll" + letter).c_str(), layout.width, layout.precision,
                       number);
}

std::string convert(const conversion_t &conversion, layout_t layout, name_stack_t &arg) {
    switch (conversion.letter) {
    case 's':
        // The layout comes before the escape, so a precision counts letters of the plain text and
        // cannot cut an escape sequence in half. The escaped result may be longer than the width.
        return name_escaped(conversion.escape, lay_out_text(layout, arg.text()));
    case 'R':
        return lay_out_text(layout, int2roman(int(arg.val)));
    case 'a':
    case 'A':
        return lay_out_text(layout, int2letter(int(arg.val), conversion.letter == 'A'));
    case 'c':
        // A precision of 0 would otherwise swallow the character.
        layout.precision = -1;
        // A zero would end the text for everything that reads it.
        return lay_out_text(layout, std::string(char(arg.val) != 0, char(arg.val)));
    default:
        return lay_out_number(layout, conversion.letter, arg.val);
    }
}

std::string line_at_call(const builtin_call &call, const std::string &text) {
    return ktl::format("ERROR: line %d col %d %s\n", call.line, call.col, text.c_str());
}

// Whether the argument is there and fits the conversion; else it is reported.
bool check_argument(const builtin_call &call, int arg, char letter) {
    // Every letter but 's' takes an integer argument, including 'c', 'R', 'a' and 'A'.
    const bool wants_text = letter == 's';
    if (call.is(arg, wants_text ? NAME_SYM_TYP_STR : NAME_SYM_TYP_INT))
        return true;
    std::string report;
    // This has to be tested first: args has no entry for a missing argument, and the other branch
    // reads one.
    if (arg > call.count()) {
        report = line_at_call(call, lingo_get_string("name", "argument list, wrong paramter count."));
    } else {
        // Only literals have a place of their own.
        const name_sym_t *sym = call.args[arg - 1].sym;
        const bool has_place = sym && sym->line;
        report = ktl::format("ERROR: line %d col %d %s %s %s\n", has_place ? sym->line : call.line,
                             has_place ? sym->col : call.col,
                             lingo_get_string("name", "argument list, wrong data typ."),
                             sym ? sym->key.c_str() : "none",
                             wants_text ? lingo_get_string("name", "Must be a string")
                                        : lingo_get_string("name", "Must be an integer or char"));
    }
    call.name.pr_error(report);
    if (wants_text)
        LogPrint(1, "_name_check_str: >%s<\n", report.c_str());
    return false;
}

} // namespace

std::string name_print(const builtin_call &call, int format_arg) {
    std::string text;
    // A missing or wrong format yields an empty text and only a debug message. Callers that must
    // tell this from an empty result test the type first, as print_data_file does.
    if (!call.is(format_arg, NAME_SYM_TYP_STR)) {
        dbg_printf("_name_print: format string fehlt(1) typ=%d\n",
                   format_arg <= call.count() ? call.args[format_arg - 1].typ : NAME_SYM_TYP_NONE);
        return text;
    }
    std::string_view format = call.text(format_arg);
    // arg starts at the format itself and is raised just before each check, so the first
    // conversion reads the parameter after the format. "%%" uses up none.
    for (int arg = format_arg;;) {
        const std::size_t percent = format.find('%');
        text += format.substr(0, percent);
        if (percent == format.npos)
            break;
        format.remove_prefix(percent + 1);
        const std::optional<conversion_t> conversion = read_conversion(format);
        if (!conversion)
            break;
        if (conversion->letter == '%') {
            text += '%';
            continue;
        }
        const std::optional<layout_t> layout = read_layout(conversion->spec);
        if (!layout) {
            call.name.pr_error(line_at_call(call, std::string(lingo_get_string("name", "unknown conversion"))
                                                      + " %" + conversion->spec + conversion->letter));
            break;
        }
        // An error ends the formatting but keeps what is there: "a %d b %s" with the single
        // argument 5 returns "a 5 b ". The caller gets no other sign than the report.
        if (!check_argument(call, ++arg, conversion->letter))
            break;
        const std::string converted = convert(*conversion, *layout, call.args[arg - 1]);
        // A conversion that does not fit is left out whole, not cut.
        if (text.size() + converted.size() > name_longest_text) {
            call.name.pr_error(line_at_call(call, lingo_get_string("name", "text too long")));
            break;
        }
        text += converted;
    }
    return text;
}
