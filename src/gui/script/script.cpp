/*
 * Turns a script text into an item tree and provides the services around it: errors, traces,
 * printing and named texts. Both loaders make an empty script, give it its print function and hand
 * the input to load(), whose result decides whether the caller gets the script or null. Errors
 * gather in the script's own list and are repeated together when loading fails, because the script
 * and its list are then dropped. Scripts share the two counters and the mode in global_prop.
 */
#include "gui/script/script.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "common/global_prop.h"
#include "gui/script/parser.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>

namespace {

// Made minus freed is the number of scripts alive; with 5 and 3, ktl_script_debug_info prints
// "5:3" and then 2.
std::atomic<int> scripts_made, scripts_freed;

// Depth first: the closing brace follows the children. Level 0 is indented by two spaces, level 2
// by six.
void trace_tree(const ktl_script_item_t &item, int level) {
    std::string spaces(std::size_t(2 * level + 2), ' ');
    const char *indent = spaces.c_str();
    scr_print("%selement   >%s<  id >%s<  {\n", indent, item.element.c_str(), item.id.c_str());
    for (const item_attr_t &attr : item.attr)
        scr_print("%s  name >%s< value >%s<\n", indent, attr.id.c_str(), cstr(attr.val).c_str());
    for (const auto &child : item.children)
        trace_tree(*child, level + 1);
    scr_print("%s}\n", indent);
}

bool load(ktl_script_t &script, std::shared_ptr<tvk_lex_buf_t> input) {
    if (ktl_script_parse(script, std::move(input))) {
        // The owner hears of the first error only, and this has to come before the summary line
        // below is added: with an otherwise empty list, the front would be that summary and not a
        // cause.
        if (script.printf && !script.error_list.empty())
            script.printf(script.error_list.front()); // the others say what follows from it
        ktl_script_printf_error(&script, "ktl_script_load: ERROR load script\n");
        ktl_script_print_error_list(script.error_list, script.script_src);
        return false;
    }
    if (script.verbose) {
        scr_print("\nitem_list_print: Start prototypes---------------\n");
        trace_tree(*script.prototype, 0);
        scr_print("item_list_print: Start script ------------------\n");
        trace_tree(*script.tree, 0);
        scr_print("item_list_print: Ende --------------------------\n");
    }
    return true;
}

} // namespace

// Members are initialised in the order of their declaration, so `tree` has to stay declared before
// `item`, which takes its pointer. The items receive `this` while the script is still being
// constructed.
ktl_script_t::ktl_script_t()
    : tree(ktl_script_item_new(this, "__script__")),
      item(tree.get()),
      prototype(ktl_script_item_new(this, "__prototypes__")) {
    scripts_made++;
}

// Left to themselves, members end in reverse order of declaration, which would take `env` and
// `vars` away before `tree`. Hence the explicit reset.
ktl_script_t::~ktl_script_t() {
    LogPrint(1, "ktl_script_free: entry\n");
    tree.reset(); // the builders' records may still ask for variables
    scripts_freed++;
    LogPrint(1, "ktl_script_free: exit\n");
}

std::unique_ptr<ktl_script_t> ktl_script_new(int verbose, int check_items) {
    LogPrint(1, "ktl_script_new: entry %d\n", verbose);
    auto script = std::make_unique<ktl_script_t>();
    script->verbose = verbose;
    script->check_items = check_items;
    LogPrint(1, "ktl_script_new: exit %p\n", static_cast<void *>(script.get()));
    return script;
}

std::unique_ptr<ktl_script_t> ktl_script_load_from_file(cstr file, int verbose, int check_items,
                                                        ktl_script_print_func print) {
    LogPrint(1, "ktl_script_load_from_file: Entry\n");
    auto script = ktl_script_new(verbose, check_items);
    script->script_src = file.not_empty();
    script->printf = std::move(print);
    auto input = file.empty() ? nullptr : tvk_lex_buf_file_new(file);
    // Recorded before load() runs, so that it stands at the front of the list and is what the
    // print function receives if loading fails.
    if (!input)
        ktl_script_printf_error(script.get(),
                                "ktl_script_init_file_parser: lex(3): ERROR not enough memory >%s<\n",
                                file.c_str());
    if (!load(*script, input)) {
        ktl::report("ktl_script_load_from_file: ERROR: Load script >%s<\n", file.c_str());
        return nullptr;
    }
    LogPrint(1, "ktl_script_load_from_file: Load script >%s<\n", file.c_str());
    return script;
}

std::unique_ptr<ktl_script_t> ktl_script_load_from_mem(cstr text, int verbose, int check_items, int length,
                                                       ktl_script_print_func print) {
    if (text.none()) {
        ktl::report("ERROR: ktl_script_load_from_mem: NULL PTR\n");
        return nullptr;
    }
    auto script = ktl_script_new(verbose, check_items);
    script->printf = std::move(print);
    // A positive length is an upper bound, and a null byte ends the text earlier: "abc" with
    // length 10 gives 3 characters, with length 2 it gives 2.
    std::size_t size = length < 1 ? text.size() : strnlen(text.c_str(), std::size_t(length));
    return load(*script, tvk_lex_buf_mem_new({text.c_str(), size})) ? std::move(script) : nullptr;
}

void ktl_script_debug_info() {
    int made = scripts_made, freed = scripts_freed;
    for (const std::string &line :
         {ktl::format("alloc:free %i:%i", made, freed), ktl::format("alloc-free %i", made - freed)}) {
        LogPrint(1, "ktl_script_debug_info: %s\n", line.c_str());
        dbg_printf("ktl_script_debug_info: %s\n", line.c_str());
    }
}

GtkWidget *ktl_script_search_widget_by_id(const ktl_script_t &script, cstr id) {
    return ktl_script_item_search_widget_by_id(script.item, id);
}

// The first match wins when an id occurs twice. The pointer leads into the vector `proto`, so it
// must not be kept while prototypes are still being added.
const ktl_script_proto_t *ktl_script_get_proto(const ktl_script_t &script, cstr id) {
    auto found = std::ranges::find(script.proto, id.view(), &ktl_script_proto_t::id);
    return found != script.proto.end() ? &*found : nullptr;
}

// Without a script the error is still reported, but no list keeps it. The text is moved into the
// list last, after its final use here.
void ktl_script_printf_error(ktl_script_t *script, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args);
    va_end(args);
    ktl::report("KTL_SCRIPT_ERROR: >%s<\n", text.c_str());
    std::fflush(stdout);
    if (script)
        script->error_list.push_back(std::move(text));
}

void ktl_script_print_error_list(const std::vector<std::string> &errors, cstr source) {
    const char *name = source.none() ? "unknown" : source.c_str();
    ktl::report("KTL_SCRIPT_ERROR: Error list start %s\n", name);
    for (const std::string &error : errors)
        ktl::report("KTL_SCRIPT_ERROR: %s%s", error.c_str(), error.ends_with('\n') ? "" : "\n");
    ktl::report("KTL_SCRIPT_ERROR: Error list end %s\n", name);
}

// The finished text goes out through "%s", so a percent sign in a script's attribute is not taken
// for a format again. A line that is cut loses its line feed too.
void scr_print(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args).substr(0, 8191);
    va_end(args);
    dbg_printf("%s", text.c_str());
    LogPrint(1, "SCRIPT: %s", text.c_str());
}

// Outside the maker's mode nothing is formatted and the result is 0. A null script, or one without
// a print function, prints to standard output. The count is in bytes, so a UTF-8 umlaut counts as
// two.
int ktl_script_printf(ktl_script_t *script, const char *format, ...) {
    if (!global_prop.tvk_mode)
        return 0;
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args);
    va_end(args);
    if (script && script->printf)
        script->printf(text);
    else
        std::fputs(text.c_str(), stdout);
    return int(text.size());
}

void ktl_script_setenv(ktl_script_t *script, cstr id, cstr value) {
    if (script && !id.none())
        script->env[id.str()] = value.str();
}

// A variable set to "" stays in the map but reads like one that was never set, so callers need to
// test for one case only.
std::optional<std::string> ktl_script_getenv(const ktl_script_t *script, cstr id) {
    if (!script)
        return std::nullopt;
    auto found = script->env.find(id.str());
    return found != script->env.end() ? cstr(found->second).not_empty() : std::nullopt;
}
