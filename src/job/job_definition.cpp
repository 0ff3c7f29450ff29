/*
 * Reads a job's definition from the files in its folder into one structure, stores it again and
 * builds "num-script" from it. For a build, the variables and functions that the script begins
 * with are listed first; the index strings are made with the help of that list and written to
 * "index-strings"; then the script is built from the list and that file as read back. The steps
 * are chained by their results, with 0 for success, so the first failure stops the rest. The
 * checks put together a like list in memory, without going through the file.
 */
#include "job/job_definition.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/ui_port.h"
#include "img-name/index/index_builtin.h"
#include "img-name/index/index_check.h"
#include "img-name/index/index_script.h"
#include "job/job_files.h"

#include <algorithm>

namespace {

// The id is what "ktl-finalize" stores as the job's order, and also the key by which the code of
// the order is fetched.
struct builtin_order {
    const char *id;
    lingo_text name, help;
};

// A job stored with an id that is no longer here, and that no function of its own has, falls back
// to the normal order. The table's order is that of the list offered to the operator.
constexpr builtin_order builtin_orders[] = {
    {NUMBERING_ORDER_NORMAL, lingo_text("job", "Normal"), lingo_text("job", "help-numbering-order:Normal")},
    {"__numbering_order_backward__", lingo_text("job", "Backward"),
     lingo_text("job", "help-numbering-order:Backward")},
    {"__numbering_order_two_step__", lingo_text("job", "Two step"),
     lingo_text("job", "help-numbering-order:Two step")},
    {"__numbering_order_magazine__", lingo_text("job", "Magazine simplex"),
     lingo_text("job", "help-numbering-order:Magazine simplex")},
    {"__numbering_order_magazine_duplex__", lingo_text("job", "Magazine duplex"),
     lingo_text("job", "help-numbering-order:Magazine duplex")},
    {"__numbering_order_newspaper__", lingo_text("job", "Newspaper simplex"),
     lingo_text("job", "help-numbering-order:Newspaper simplex")},
    {"__numbering_order_newspaper_duplex__", lingo_text("job", "Newspaper duplex"),
     lingo_text("job", "help-numbering-order:Newspaper duplex")},
    {"__numbering_order_bookcradle_odd__", lingo_text("job", "Bookcradle odd"),
     lingo_text("job", "help-numbering-order:Bookcradle odd")}};

constexpr char order_key[] = "Finalize.NumberingOrder", batch_key[] = "Finalize.FinalizeBatch";

const char *finalize_failure() {
    return lingo_get_string("job", "ERROR: open ktl-finalize file");
}

// What the script defines before the functions of "index-strings", which may therefore use it.
index_list_t variables_and_functions(const job_definition_t &job) {
    // The built-in entries must be there before the job's variables, which are looked up among
    // them so as not to replace them. Page variables come after job variables and therefore win
    // when both have one name.
    index_list_t list;
    tvk_index_get_builtin_list(list);
    tvk_index_get_predefined_list(list);
    tvk_index_get_var_list(job.job_index, list);
    tvk_index_get_var_list(job.page_index, list);
    job_functions_append(job.functions, list);
    return list;
}

index_list_entry_t numbering_function(std::string order, const index_list_t &known) {
    // A function of the job comes first, then a built-in order, and last the normal one. Whatever
    // is chosen gets the same id in the end, so the script calls one fixed name.
    index_list_entry_t function{.typ = INDEX_TYP_BUILTIN, .data_typ = INDEX_DATA_INT_FUNC};
    std::vector<const index_list_entry_t *> offered =
        job_offered_functions(known, INDEX_COMBO_NUMBERING_ORDER);
    if (auto chosen = std::ranges::find(offered, order, &index_list_entry_t::id); chosen != offered.end()) {
        // A copy, because `offered` points into `known`, which must keep its entry unchanged under
        // its own id.
        function = **chosen;
        function.wise = function.hide = function.locked = function.declare = 0;
        if (function.body.empty()) // it is called all the same
            function.body = "\n";
    } else {
        if (!std::ranges::count(builtin_orders, order, &builtin_order::id)) // its function was removed
            order = NUMBERING_ORDER_NORMAL;
        function.init = image_name_numbering_order_get_fixed(order);
        function.body = image_name_numbering_order_get_function(order);
    }
    // Set last, since the copy above brings the id of the chosen function along.
    function.id = "__func_numbering_order__";
    return function;
}

// The list may hold several entries of one id. The later one counts, so what is appended further
// down can replace what stands above.
index_list_t index_strings(const job_definition_t &job, const index_list_t &known) {
    index_list_t list;
    // The formats' choices replace these two, which keep their early place in the file.
    tvk_index_entry_gen_entry(list, INDEX_NO_META_DATA, PRINTF_META_DATA_FILE, "__func_meta_data_set__",
                              "__var_meta_data_set__");
    tvk_index_entry_gen_entry(list, INDEX_NO_META_DATA, PRINTF_TAG_DATA_FILE, "__func_tag_data_set__",
                              "__var_tag_data_set__");
    tvk_index_list_append(list, numbering_function(job.numbering_order, known));
    tvk_image_files_get_function_list(job.formats, known, list);
    tvk_index_get_function_list(job.page_index, list);
    tvk_trace_log_get_function_list(job.trace_log, list);
    job_paths_get_function_list(job.text_files, job.image_path, list);
    return list;
}

// `known` is only consulted here, for the numbering and metadata functions; its entries do not go
// into the file.
int write_index_strings(const job_definition_t &job, const index_list_t &known, cstr dir) {
    std::string file = gen_path({dir, "index-strings"});
    if (tvk_index_list_write_file(index_strings(job, known), file, INDEX_STRINGS_GROUP) == 0)
        return 0;
    return ktl::tell_failure(lingo_get_string("job", "ERROR: write index strings"));
}

// Each index list draws a new one, which would make every save a change.
void keep_document_id(index_list_t &list, cstr dir) {
    constexpr std::string_view declaration = "\nstring xmp_uuid = \"";
    std::string file = gen_path({dir, "num-script"});
    std::string script = check_file_exist_read(file) == 0 ? tvk_read_file_to_mem(file).value_or("") : "";
    auto entry = std::ranges::find(list.list, "xmp_uuid", &index_list_entry_t::var);
    // The line break in front ties the match to the start of a line. When there is no old script,
    // or none with this declaration, the newly drawn id stays.
    std::size_t at = script.find(declaration);
    if (entry == list.list.end() || at == std::string::npos)
        return;
    at += declaration.size();
    // Takes hexadecimal digits and hyphens up to the first other character: after the opening
    // quote, 12ab-34" gives 12ab-34.
    std::string id = script.substr(at, script.find_first_not_of("0123456789ABCDEFabcdef-", at) - at);
    // An id that is cut short or has foreign characters differs in length from the new one and is
    // not taken over.
    if (id.size() == entry->def.size())
        entry->def = id;
}

// From the file as it was just written, where entries of one id have become one.
int write_script(const job_definition_t &job, index_list_t list, cstr dir) {
    // The strings are read on top of the variables and functions already in `list`, so these stand
    // before them in the script.
    if (tvk_index_list_read_file(list, gen_path({dir, "index-strings"}), INDEX_STRINGS_GROUP)
        != INDEX_FILE_OK)
        return ktl::tell_failure(lingo_get_string("job", "ERROR: open name-strings file"));
    tvk_image_files_get_index_list(job.formats, list);
    // Must happen before the build, which writes the very "num-script" that the old id is read
    // from.
    keep_document_id(list, dir);
    return index_build_name_script(std::move(list), dir, "num-script");
}

// Its files would be missing from the delivery without a word.
bool lacks_format(const job_definition_t &job, index_list_t &known) {
    // Formats that are switched off do not count, and only the first missing one is told.
    const auto missing = std::ranges::find_if(job.formats, &image_files_info_t::is_missing);
    if (missing == job.formats.end())
        return false;
    ktl::ui_port.message(tvk_image_files_check_name(*missing, known), TVK_STATUS_ERROR);
    return true;
}

int store(const job_definition_t &job, const index_list_t &known, cstr dir) {
    auto store_choices = [&](ktl_cfg_handle_t finalize) {
        ktl_cfg_id_set_str(finalize, batch_key, job.finalize_batch);
        ktl_cfg_id_set_str(finalize, order_key, job.numbering_order);
        for (const image_files_info_t &format : job.formats)
            meta_data_store_choice(format.meta_data, known, finalize);
    };
    // Three files are written in turn. After a failure the later ones are left alone, but those
    // already written keep their new contents. The result is 0 or 1, as || makes 1 of any failure.
    return tvk_image_files_save(job.formats, dir)
           || ktl::update_definition_file(dir, "ktl-finalize", finalize_failure(), store_choices)
           || write_index_strings(job, known, dir);
}

} // namespace

std::optional<job_definition_t> job_definition_read(cstr dir) {
    auto job_index = tvk_index_read_variables(dir, INDEX_TYP_JOB);
    auto page_index = tvk_index_read_variables(dir, INDEX_TYP_PAGE);
    auto functions = job_functions_read(dir);
    auto formats = tvk_image_files_load(dir);
    auto finalize = ktl::read_definition_file(dir, "ktl-finalize", finalize_failure());
    auto strings = ktl::read_definition_file(dir, "index-strings",
                                             lingo_get_string("job", "ERROR: open name-strings file"));
    // Tested only after all six were read, so one damaged file does not keep the messages about
    // the others from the operator.
    if (!job_index || !page_index || !functions || !formats || !finalize || !strings)
        return std::nullopt;

    // The metadata choices are kept in "ktl-finalize" and not with the formats' names, so they can
    // be filled in only when both have been read.
    for (image_files_info_t &format : *formats)
        meta_data_read_choice(format.meta_data, *finalize);
    return job_definition_t{.job_index = std::move(*job_index),
                            .page_index = std::move(*page_index),
                            .functions = std::move(*functions),
                            .formats = std::move(*formats),
                            .image_path = job_read_image_path(*strings),
                            .numbering_order =
                                ktl_cfg_id_get_str(&finalize->item, order_key, NUMBERING_ORDER_NORMAL),
                            .trace_log = tvk_trace_log_read_index_strings(*strings),
                            .text_files = job_read_text_files(*strings),
                            .finalize_batch = ktl_cfg_id_get_str(&finalize->item, batch_key, "")};
}

// Holds what a name may use: variables, functions and the variables of the formats, but not the
// index strings themselves.
index_list_t tvk_job_get_index_list(const job_definition_t &job) {
    index_list_t list = variables_and_functions(job);
    tvk_image_files_get_index_list(job.formats, list);
    return list;
}

std::vector<numbering_order_t> tvk_job_numbering_orders(const index_list_t &list) {
    std::vector<numbering_order_t> orders;
    for (const builtin_order &order : builtin_orders)
        orders.push_back({order.id, order.name.str(), order.help.str()});
    // The job's own functions follow the built-in orders. One without a prompt is shown by its id.
    for (const index_list_entry_t *function : job_offered_functions(list, INDEX_COMBO_NUMBERING_ORDER))
        orders.push_back(
            {function->id, function->prompt.empty() ? function->id : function->prompt, function->help});
    return orders;
}

// Stores the definition without building, so "num-script" stays as it was. A missing format is no
// obstacle here, unlike in tvk_job_build_name_script.
int tvk_job_write_indexe(const job_definition_t &job, cstr dir) {
    return store(job, variables_and_functions(job), dir);
}

int tvk_job_build_name_script(const job_definition_t &job, cstr dir) {
    LogPrint(1, "tvk_job_build_name_script: entry\n");
    index_list_t known = variables_and_functions(job);
    // The missing format is looked for first, so that nothing is written in that case. `known` may
    // be moved only in the last step, as the steps run from left to right and the earlier ones
    // still read it.
    return lacks_format(job, known) || store(job, known, dir) || write_script(job, std::move(known), dir);
}

int job_definition_generate(cstr dir) {
    std::optional<job_definition_t> job = job_definition_read(dir);
    if (!job)
        return 1;
    index_list_t known = variables_and_functions(*job);
    // The definition comes straight from the folder, so the formats and "ktl-finalize" need no
    // writing; only the two files made from them are renewed.
    return lacks_format(*job, known) || write_index_strings(*job, known, dir)
           || write_script(*job, std::move(known), dir);
}

bool job_script_has_all_formats(cstr dir) {
    const std::string script = tvk_read_file_to_mem(gen_path({dir, "num-script"})).value_or("");
    const auto formats = tvk_image_files_load(dir);
    return formats && std::ranges::all_of(*formats, [&](const image_files_info_t &format) {
               // A usable format passes unseen. For a missing one the script must hold the call
               // that enters its file: a prefix "abc" is searched as
               // __append_file_check_list__(abc_full_path). A script that cannot be read counts as
               // empty and so lacks it.
               return !format.is_missing()
                      || script.find("__append_file_check_list__(" + format.prefix + "_full_path)")
                             != script.npos;
           });
}

std::string job_definition_check(const job_definition_t &job) {
    index_list_t list = variables_and_functions(job);
    std::vector<index_list_entry_t> strings = index_strings(job, list).list;
    // Keeps the last entry of each id: of a, b, a the first a is dropped, which leaves b, a.
    for (auto entry = strings.begin(); entry != strings.end(); entry++)
        if (!std::ranges::count(entry + 1, strings.end(), entry->id,
                                &index_list_entry_t::id)) // as in the file
            list.list.push_back(*entry);
    tvk_image_files_get_index_list(job.formats, list);
    return index_check_script(std::move(list));
}

// Checks the job with `after` in place of one of its parts, and objects only if the job was
// without objection with `before`. A job that already had errors thus does not block the change.
std::string job_definition_check_change(cstr dir, job_entries_member part,
                                        std::vector<index_list_entry_t> before,
                                        std::vector<index_list_entry_t> after) {
    // Without a folder the part is checked within an empty job. A definition that cannot be read
    // gives no objection, as its readers tell the operator themselves.
    std::optional<job_definition_t> job = dir.empty() ? job_definition_t() : job_definition_read(dir);
    if (!job)
        return "";
    *job.*part = std::move(after);
    std::string objections = job_definition_check(*job);
    *job.*part = std::move(before);
    // The second check runs only when the first one objected, so a good change costs one check.
    return objections.empty() || job_definition_check(*job).empty() ? objections : "";
}
