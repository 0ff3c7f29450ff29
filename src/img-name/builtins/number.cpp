// Built-ins for dates and page orders.
#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "img-name/builtins/builtin.h"
#include "img-name/page_number.h"

namespace {

std::string date_text(const name_t &name, std::string_view format, int time) {
    std::string text;
    // The limit is tested before each step, so the last value added may reach beyond it.
    for (std::size_t i = 0; i < format.size() && text.size() < name_longest_text; i++) {
        if (format[i] != '%') {
            text += format[i];
            continue;
        }
        // Other letters vanish together with their percent sign, as does a percent sign at the
        // end: "%Y-%q" leaves the year and a dash, and "%%" leaves nothing.
        if (++i == format.size() || std::string_view("ABHIMSYdmu").find(format[i]) == std::string_view::npos)
            continue;
        // One conversion at a time, so that a name can be looked up by itself.
        const std::string value = sprintf_date(std::string{'%', format[i]}, time);
        // A script translates the name of a day or a month by declaring a string of that name.
        const bool is_name = format[i] == 'A' || format[i] == 'B';
        // The lookup uses lower case: for "Monday" the script declares a string "monday". Without
        // one the name stays as it is.
        text += is_name ? name_sym_get_str(name, ktl::to_lower(value)).value_or(value) : value;
    }
    LogPrint(1, "_name_date: exit\n");
    return text;
}

builtin_result do_time(const builtin_call &) {
    return int(std::time(nullptr));
}

builtin_result do_build_date_string(const builtin_call &call) {
    // A script without scan_time gets the date of time 0.
    const int scan_time = name_sym_get_int(call.name, "scan_time").value_or(0);
    name_sym_put_val(call.name, "date_string", date_text(call.name, call.text(1), scan_time));
    return 1;
}

builtin_result do_sprintf_date(const builtin_call &call) {
    // Writes into the variable that the script passed first. The new text is complete before it is
    // assigned, so that variable may also be the format.
    call.text(1) = date_text(call.name, call.text(2), call.number(3));
    return 1;
}

builtin_result do_msprintf_date(const builtin_call &call) {
    // Unlike sprintf_date, this hands the text back as the result and changes no argument.
    return date_text(call.name, call.text(1), call.number(2));
}

builtin_result do_magazine_simplex(const builtin_call &call) {
    LogPrint(1, "do_magazine_simplex: pos=%d images=%d offset=%d\n", call.number(1), call.number(2),
             call.number(3));
    return img_name_magazine_simplex(call.number(1), call.number(2), call.number(3));
}

builtin_result do_magazine_duplex(const builtin_call &call) {
    return img_name_magazine_duplex(call.number(1), call.number(2), call.number(3));
}

// The result tells what was wrong: -4 for the count, otherwise minus the number of the argument.
// Types are checked from the last to the first, so with arguments 1 and 3 both wrong the script
// gets -3.
builtin_t page_order(const char *name, builtin_result (*run)(const builtin_call &)) {
    builtin_t row{name, run, builtin_rule::traced(builtin_rule::takes(3, 3, name, -4))};
    for (int arg : {3, 2, 1})
        row.types.push_back(
            {arg, NAME_SYM_TYP_INT, ktl::format("ERROR: %s %d expected int\n", name, arg), -arg});
    return row;
}

} // namespace

std::vector<builtin_t> name_number_builtins() {
    using namespace builtin_rule;
    // The count is not named in these reports, and a mismatch gives the default result, -1. The
    // rule is not traced, so it is reported as an error.
    auto exactly = [](int count, const std::string &who) {
        return builtin_t::count_rule{count, count, "ERROR: " + who + " wrong parameter count\n"};
    };
    // A wrong type in msprintf_date yields a text such as "no-date", as its callers expect a
    // string; a wrong count still yields -1.
    return {
        {"time",
         do_time,
         traced(takes(1, 1, "time")),
         {{1, NAME_SYM_TYP_INT, "ERROR: time par 1 integer expected\n", -1}}},
        {"build_date_string",
         do_build_date_string,
         exactly(1, "build_date_string"),
         {string_arg(1, "build_date_string", -1)}},
        {"sprintf_date",
         do_sprintf_date,
         exactly(3, "sprintf_date"),
         {string_arg(1, "sprintf_date", -1),
          {2, NAME_SYM_TYP_STR, "ERROR: sprintf_date par 2 format string expected\n", -1},
          {3, NAME_SYM_TYP_INT, "ERROR: sprintf_date par 3 integer expected\n", -1}}},
        {"msprintf_date",
         do_msprintf_date,
         exactly(2, "msprintf_date"),
         {string_arg(1, "msprintf_date", "no-date-format"),
          {2, NAME_SYM_TYP_INT, "ERROR: msprintf_date par 2 integer expected\n", "no-date"}}},
        page_order("magazine_simplex", do_magazine_simplex),
        page_order("magazine_duplex", do_magazine_duplex),
    };
}
