// Built-ins for strings, paths, scanner settings, translations and digests.
#include "base/core/format.h"
#include "base/core/numbers.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "folpdf/folpdf.h"
#include "img-name/builtins/builtin.h"
#include "skv-client/parameters/skv_par.h"

#include <algorithm>
#include <atomic>

namespace {

// These three limits are in bytes. They are applied in do_create_path, do_setting_value and the
// digests.
constexpr std::size_t longest_path = 2046;
constexpr std::size_t longest_setting = 63;
constexpr std::size_t longest_digest_input = 1024;

builtin_result do_strlen(const builtin_call &call) {
    return int(call.text(1).size());
}

builtin_result do_strcpy(const builtin_call &call) {
    call.text(1) = call.text(2);
    return 0;
}

builtin_result do_strcat(const builtin_call &call) {
    // Tested before the target grows, so a refused call leaves it unchanged. A result of exactly
    // name_longest_text bytes is allowed.
    if (call.text(1).size() + call.text(2).size() > name_longest_text)
        return call.fail("strcat: ERROR not enoght memory\n", -1);
    call.text(1) += call.text(2);
    return do_strlen(call);
}

// It compares the second with the first: the other way round than in C.
builtin_result do_strcmp(const builtin_call &call) {
    // compare may return any negative or positive number, while scripts get just -1, 0 or 1.
    // strcmp("a", "b") gives 1.
    return std::clamp(call.text(2).compare(call.text(1)), -1, 1);
}

builtin_result do_substr(const builtin_call &call) {
    // When there is no such part the target becomes empty and the result is 0. The part is
    // complete before the assignment, so source and target may be the same variable.
    call.text(1) = tvk_substr(call.text(2), call.number(3), call.number(4)).value_or("");
    return do_strlen(call);
}

builtin_result do_atoi(const builtin_call &call) {
    // A text that is no number gives 0, which the script cannot tell from "0".
    return ktl::read_c_int(call.text(1), 10).value_or(0);
}

builtin_result do_remove_extension(const builtin_call &call) {
    // The result is a text here, so the error value is one too. Unlike do_repl_img_ext, this
    // leaves the variable that was passed alone.
    if (call.text(1).empty())
        return call.fail("remove_extension par: ERROR not enought memory\n", "(bull)");
    return tvk_del_file_ext(call.text(1));
}

builtin_result do_repl_img_ext(const builtin_call &call) {
    // Switched off, it does not look at the other arguments.
    if (call.count() == 3 && call.number(3) == 0)
        return {};
    // The types are tested here and not in the table, where the test would also hit calls that are
    // switched off. The reports are borrowed from string_arg so that they read like those of the
    // table.
    for (int arg : {2, 1}) {
        if (!call.is(arg, NAME_SYM_TYP_STR))
            return call.fail(builtin_rule::string_arg(arg, "repl_img_ext").report, {});
    }
    // The >= keeps one byte for the dot: with a limit of 100, lengths of 60 and 39 pass and make
    // exactly 100.
    if (call.text(1).size() + call.text(2).size() >= name_longest_text)
        return call.fail("repl_img_ext: ERROR not enought memory\n", -1);
    call.text(1) = tvk_del_cmp_file_ext(call.text(1), call.text(2)) + "." + call.text(2);
    return do_strlen(call);
}

builtin_result do_create_path(const builtin_call &call) {
    // The number of parts varies, so the types are tested here instead of in a fixed row. All
    // tests come before the first change to parameter 1.
    for (int arg = 3; arg <= call.count(); arg++) {
        if (!call.is(arg, NAME_SYM_TYP_STR))
            return call.fail("ERROR: create_path(1) expected string\n", -1);
    }
    if (!call.is(2, NAME_SYM_TYP_INT))
        return call.fail("ERROR: create_path(2) expected int for append\n", -1);
    if (!call.is(1, NAME_SYM_TYP_STR))
        return call.fail("ERROR: create_path(3) expected string\n", -1);

    // A number other than 0 continues the path already in the variable; 0 starts afresh and
    // ignores its old value.
    std::string path = call.number(2) ? call.text(1) : "";
    bool fits = true;
    // The first empty part ends the path, and the parts after it are not used: "a", "", "b" gives
    // just "a".
    for (int arg = 3; fits && arg <= call.count() && !call.text(arg).empty(); arg++) {
        std::string longer = path.empty() ? gen_path({call.text(arg)}) : gen_path({path, call.text(arg)});
        // The longer path is tried on the side, so a part that does not fit leaves path as it was
        // and stops the loop.
        fits = longer.size() <= longest_path;
        if (fits)
            path = std::move(longer);
    }
    call.text(1) = tvk_path_to_unix(path);
    // Generated scripts do not look at the result, and would write a page over the folder above.
    return fits ? 0 : call.fail("ERROR: create_path path too long\n", -1);
}

builtin_result do_setting_value(const builtin_call &call) {
    // A missing setting comes back as a text and not as an error: for the key "dpi" the script
    // gets "NotFound(dpi)". Found values are cut to longest_setting bytes.
    std::optional<std::string> value = skv_par_str_get_par(call.text(1), call.text(2));
    return value ? value->substr(0, longest_setting) : "NotFound(" + call.text(2) + ")";
}

// Group and text are the last two arguments.
builtin_result do_lingo_get(const builtin_call &call) {
    // Counting from the end lets one function serve both names: lingo_get has three parameters and
    // its first goes unused, lingo_get_string has two.
    return lingo_get_string(call.text(call.count() - 1).c_str(), call.text(call.count()).c_str());
}

builtin_result do_execute(const builtin_call &) {
    ktl::report("TODO: %s: not yet implemented\n", "call_sh_unix");
    return 0;
}

builtin_result do_test_func(const builtin_call &) {
    return "test-test-func-test";
}

builtin_t digest(const char *name, std::string (*calculate)(cstr text, int count)) {
    // Without a text the time is digested, and this number tells two calls of one second apart.
    static std::atomic<int> calls = 1;
    auto run = [calculate](const builtin_call &call) -> builtin_result {
        // The counter is shared by the three digests and goes up at each call, with or without a
        // text. Being atomic, it gives no number to two threads at once.
        const int number = calls++;
        // Any count but one takes the way without a text, so two or more arguments are ignored
        // rather than refused.
        if (call.count() != 1)
            return calculate(nullptr, number);
        if (!call.is(1, NAME_SYM_TYP_STR))
            return call.fail("ERROR: md5sttring par 1 string expected\n", "error(2) emd5sttring string");
        // Only the first longest_digest_input bytes count, so changing that limit would change the
        // digests of longer texts.
        return calculate(call.text(1).substr(0, longest_digest_input), number);
    };
    return {name, run, {0, builtin_rule::any_number}};
}

// These give a text, so their error results are texts too.
builtin_t on_strings(const char *name, const std::string &who, int count,
                     builtin_result (*run)(const builtin_call &)) {
    using namespace builtin_rule;
    builtin_t row{name, run,
                  traced(takes(count, count, who, ktl::format("error(0) parameter != %d", count)))};
    // Fills the demands from the last parameter to the first, the order of the rows written by
    // hand. With a count of 2 the error texts begin with "error(2)" and then "error(1)".
    for (int arg = count; arg >= 1; arg--)
        row.types.push_back(string_arg(arg, who, ktl::format("error(%d) exepected string", arg)));
    return row;
}

} // namespace

std::vector<builtin_t> name_text_builtins() {
    using namespace builtin_rule;
    auto on_two_strings = [](const char *name, auto run) {
        return builtin_t{name, run, takes(2, 2, name), {string_arg(2, name), string_arg(1, name)}};
    };
    const char *substr_int = "ERROR: substr expected int\n",
               *substr_string = "ERROR: substr expected string\n";
    const char *setting_string = "setting_value: ERROR expected string\n";
    // create_path, repl_img_ext and the digests have no type demands in their rows because they
    // test their arguments themselves. The other functions that read arguments rely on the row, so
    // a new parameter needs its demand here.
    return {
        {"strlen", do_strlen, traced(takes(1, 1, "strlen")), {string_arg(1, "strlen", -1)}},
        on_two_strings("strcpy", do_strcpy),
        on_two_strings("strcat", do_strcat),
        on_two_strings("strcmp", do_strcmp),
        {"substr",
         do_substr,
         takes(4, 4, "substr"),
         {{4, NAME_SYM_TYP_INT, substr_int, -1},
          {3, NAME_SYM_TYP_INT, substr_int, -1},
          {2, NAME_SYM_TYP_STR, substr_string, -1},
          {1, NAME_SYM_TYP_STR, substr_string, -1}}},
        {"create_path", do_create_path, takes(3, 16, "create_path")},
        {"repl_img_ext", do_repl_img_ext, takes(2, 3, "repl_img_ext")},
        on_strings("full_path_without_extension", "remove_extension", 1, do_remove_extension),
        on_strings("remove_extension", "remove_extension", 1, do_remove_extension),
        {"test_func", do_test_func, takes(0, 0, "test_func", "")},
        {"setting_value",
         do_setting_value,
         takes(2, 2, "setting_value", ""),
         {{2, NAME_SYM_TYP_STR, setting_string, ""}, {1, NAME_SYM_TYP_STR, setting_string, ""}}},
        {"atoi",
         do_atoi,
         traced(takes(1, 1, "atoi", -4)),
         {{1, NAME_SYM_TYP_STR, "atoi: ERROR expected string\n", 0}}},
        on_strings("lingo_get", "lingo_get", 3, do_lingo_get),
        on_strings("lingo_get_string", "lingo_get_string", 2, do_lingo_get),
        digest("md5sum", folpdf_calc_md5sum),
        digest("sha256sum", folpdf_calc_sha256sum),
        digest("sha512sum", folpdf_calc_sha512sum),
        {"execute",
         do_execute,
         traced(takes(4, 4, "execute", 1)),
         {string_arg(4, "excute", -3),
          string_arg(3, "excute", -2),
          string_arg(2, "excute", -1),
          {1, NAME_SYM_TYP_INT, "ERROR: excute par 1 int expected\n", -4}}},
    };
}
