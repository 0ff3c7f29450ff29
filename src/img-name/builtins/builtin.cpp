/*
 * Keeps one table of the functions that a script can call, and runs them. Setting up a script
 * stores each row's index as the value of its symbol, and a call finds the row again by that
 * value, so both must see the same order; the table is built once, on first use, and stays
 * constant. A call checks the count, then the types, and only then runs the row's code.
 */
#include "img-name/builtins/builtin.h"

#include "base/core/format.h"
#include "base/core/log.h"

namespace {

const std::vector<builtin_t> &all_builtins() {
    static const std::vector<builtin_t> all = [] {
        std::vector<builtin_t> rows;
        for (auto family :
             {name_output_builtins, name_text_builtins, name_number_builtins, name_page_builtins}) {
            for (builtin_t &row : family())
                rows.push_back(std::move(row));
        }
        return rows;
    }();
    return all;
}

builtin_result refuse_count(const builtin_t::count_rule &rule, const builtin_call &call) {
    std::string report = rule.report;
    // A report without "%d" stays as it is.
    if (std::size_t at = report.find("%d"); at != report.npos)
        report.replace(at, 2, std::to_string(call.count()));
    // A traced rule bypasses fail: the script gets the result, but no error is reported through
    // pr_error.
    if (!rule.only_traced)
        return call.fail(report, rule.result);
    if (call.name.debug_flag & NAME_DEBUG_BUILTINS)
        std::fputs(report.c_str(), stdout);
    else
        dbg_printf("%s", report.c_str());
    return rule.result;
}

builtin_result check_and_run(const builtin_t &builtin, const builtin_call &call) {
    if (call.count() < builtin.count.least || call.count() > builtin.count.most)
        return refuse_count(builtin.count, call);
    for (const builtin_t::type_rule &rule : builtin.types) {
        // Arguments that the call lacks are skipped, since is() would call them wrong. The first
        // rule that is broken decides both report and result.
        if (rule.arg <= call.count() && !call.is(rule.arg, rule.typ))
            return call.fail(rule.report, rule.result);
    }
    return builtin.run(call);
}

} // namespace

builtin_result builtin_call::fail(const std::string &report, builtin_result result) const {
    name.pr_error(report);
    return result;
}

namespace builtin_rule {

builtin_t::count_rule takes(int least, int most, const std::string &who, builtin_result result) {
    return {least, most, who + ": ERROR wrong par count %d\n", std::move(result)};
}

builtin_t::count_rule traced(builtin_t::count_rule rule) {
    rule.only_traced = true;
    return rule;
}

builtin_t::count_rule at_least(int least, const std::string &who, builtin_result result) {
    return traced({least, any_number, who + ": zu wenig parameter, anzahl=%d\n", std::move(result)});
}

builtin_t::type_rule string_arg(int arg, const std::string &who, builtin_result result) {
    return {arg, NAME_SYM_TYP_STR, ktl::format("ERROR: %s par %d string expected\n", who.c_str(), arg),
            std::move(result)};
}

} // namespace builtin_rule

void name_init_builtin_functions(name_t &name) {
    name_val_t number = 0;
    for (const builtin_t &builtin : all_builtins())
        name_sym_add(
            name,
            {.flags = NAME_SYM_TRANSIENT, .typ = NAME_SYM_TYP_C_FUNC, .key = builtin.name, .val = number++});
}

void name_call_builtin(const name_sym_t &function, const builtin_call &call) {
    builtin_result result = check_and_run(all_builtins()[function.val], call);
    // Also the way out for a broken type rule that names no result: the script then still sees the
    // previous one in ret.
    if (!result)
        return;
    name_sym_t &ret = call.name.ret;
    name_sym_assign(ret, std::move(*result));
    // Reads from ret, because the result has been moved there.
    if (call.name.debug_flag & NAME_DEBUG_BUILTINS)
        std::printf("do_%s: result = >%s<\n", function.key.c_str(),
                    ret.typ == NAME_SYM_TYP_STR ? ret.text.c_str() : std::to_string(int(ret.val)).c_str());
}
