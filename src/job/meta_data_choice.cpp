/*
 * Finds which function supplies the metadata of an output format and appends it under the name
 * that the format's code calls. The choice is kept as text and matched against a function list
 * when it is used, so a name that no longer fits falls back to the first function offered. What
 * gets appended is a changed copy; the list of known functions stays as it is.
 */
#include "job/meta_data_choice.h"

#include "base/text/lingo.h"
#include "common/ui_port.h"
#include "img-name/index/index_string.h"

#include <algorithm>

namespace {

struct data_set {
    std::string stem; // of the function __func_<stem>_data_set__
    int call_typ;
};

// With `mpage` and the TIF bit this gives the stem "mpage_tag", so the function appended is
// __func_mpage_tag_data_set__. A `wise` of 0 ends in the default.
data_set data_set_of(const meta_data_choice_t &choice) {
    std::string pages = choice.mpage ? "mpage_" : "";
    switch (choice.wise) {
    case INDEX_COMBO_TIF_META_DATA_SET:
        return {pages + "tag", PRINTF_TAG_DATA_FILE};
    case INDEX_COMBO_TESS_META_DATA_SET:
    case INDEX_COMBO_TESS_MPAGE_META_DATA_SET:
        return {pages + "tesseract", INDEX_CALL_PRINTF_DATA_FILE};
    default:
        return {pages + "meta", PRINTF_META_DATA_FILE};
    }
}

} // namespace

// The pointers lead into `list`, so they last only until its entries move or go.
std::vector<const index_list_entry_t *> job_offered_functions(const index_list_t &list, index_wise_t wise) {
    std::vector<const index_list_entry_t *> offered;
    for (const index_list_entry_t &entry : list.list)
        if (entry.wise & wise && !entry.id.empty() && !entry.var.empty())
            offered.push_back(&entry);
    return offered;
}

// A match by id wins over a match by variable further up, because the whole list is searched by id
// first.
const index_list_entry_t *meta_data_chosen(const meta_data_choice_t &choice, const index_list_t &known) {
    std::vector<const index_list_entry_t *> offered = job_offered_functions(known, choice.wise);
    // Older jobs name the function by its variable.
    for (auto name : {&index_list_entry_t::id, &index_list_entry_t::var})
        if (auto found = std::ranges::find(offered, choice.chosen, name); found != offered.end())
            return *found;
    return offered.empty() ? nullptr : offered.front();
}

void meta_data_read_choice(meta_data_choice_t &choice, ktl_cfg_t &finalize) {
    choice.chosen = "";
    for (const std::string &key : {choice.cfg_id, choice.cfg_alt})
        if (choice.chosen.empty() && !key.empty())
            choice.chosen = ktl_cfg_id_get_str(&finalize.item, key, "");
}

// A choice kept as a variable, or no longer offered, is stored as the id it resolves to. When
// nothing is offered, the key is left alone.
void meta_data_store_choice(const meta_data_choice_t &choice, const index_list_t &known,
                            ktl_cfg_handle_t finalize) {
    if (const index_list_entry_t *function = meta_data_chosen(choice, known))
        ktl_cfg_id_set_str(finalize, choice.cfg_id, function->id);
}

void meta_data_get_function_list(const meta_data_choice_t &choice, const index_list_t &known,
                                 index_list_t &list) {
    auto [stem, call_typ] = data_set_of(choice);
    index_list_entry_t function{
        .typ = INDEX_TYP_BUILTIN, .data_typ = INDEX_DATA_INT_FUNC, .var = "__var_" + stem + "_data_set__"};
    if (const index_list_entry_t *chosen = meta_data_chosen(choice, known))
        function = *chosen;
    else
        ktl::ui_port.message(lingo_get_string("job", "WARNING: no meta data set"), TVK_STATUS_WARNING);

    bool is_code = call_typ == INDEX_CALL_PRINTF_DATA_FILE;
    // The metadata is what such a function returns, never its source text.
    if (!is_code && function.call_typ == INDEX_CALL_NONE && !function.body.empty()
        && !function.body.starts_with(INDEX_NO_META_DATA))
        function.body = "%s(" + function.id + "())";
    // Renamed only now, because the call built above needs the old id. With the id `title` the
    // body is "%s(title())"; after the renaming it would call itself.
    function.id = "__func_" + stem + "_data_set__";
    function.call_typ = call_typ;
    function.hide = 0;
    function.wise = 0;
    if (is_code ? function.body.empty() : !ktl::index_string_compiles(function.body))
        function.body = INDEX_NO_META_DATA;
    tvk_index_list_append(list, std::move(function));
}
