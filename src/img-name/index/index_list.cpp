/*
 * Keeps the entries that scripts are generated from and moves them between memory and
 * configuration files. An entry is stored as a group named after its id, and the same key tables
 * drive both writing and reading. What is read goes through the append function, which sees to it
 * that an entry has an id, since lookups go by id. Order in the list matters, because a lookup
 * stops at the first entry of an id.
 */
#include "img-name/index/index_list.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"

#include <utility>

namespace {

using entry_t = index_list_entry_t;

// The keys of a file, in their order: the texts, "wise", the numbers.
constexpr std::pair<const char *, std::string entry_t::*> text_keys[] = {
    {"func", &entry_t::id},           {"var", &entry_t::var},   {"def", &entry_t::def},
    {"prompt", &entry_t::prompt},     {"help", &entry_t::help}, {"init", &entry_t::init},
    {"body_pre", &entry_t::body_pre}, {"body", &entry_t::body}, {"body_post", &entry_t::body_post}};
// A pair added here is both written and read, with no further code. These are pointers to int
// members, which is why the unsigned `wise` is handled by itself.
constexpr std::pair<const char *, int entry_t::*> number_keys[] = {{"hide", &entry_t::hide},
                                                                   {"locked", &entry_t::locked},
                                                                   {"typ", &entry_t::typ},
                                                                   {"data_typ", &entry_t::data_typ},
                                                                   {"storage_class", &entry_t::storage_class},
                                                                   {"declare", &entry_t::declare},
                                                                   {"call_typ", &entry_t::call_typ},
                                                                   {"len", &entry_t::len},
                                                                   {"min", &entry_t::min},
                                                                   {"max", &entry_t::max}};

// Entries of one id meet in one group. Empty texts are mostly skipped but numbers are always
// written, so a later entry without help keeps the earlier one's help, while its len of 0 replaces
// an earlier len of 4.
void store_entry(ktl_cfg_handle_t parent, const entry_t &entry) {
    const std::string &id = entry.id.empty() ? entry.var : entry.id;
    ktl_cfg_handle_t group = ktl_cfg_search_child(parent, id);
    if (!group)
        group = ktl_cfg_add_child(parent, id, KTL_CFG_TYP_GROUP);
    // Written outside the loop because that skips an empty id, and here the name may have come
    // from `var`.
    ktl_cfg_id_set_str(group, "func", id);
    // The body of a function that somebody emptied must not turn into its default when it is read.
    auto is_emptied = [&](std::string entry_t::*field) {
        // Both function types lie at the end of their enum, so one comparison covers them.
        return field == &entry_t::body && entry.data_typ >= INDEX_DATA_INT_FUNC;
    };
    for (auto [key, field] : text_keys)
        if (!(entry.*field).empty() || is_emptied(field))
            ktl_cfg_id_set_str(group, key, entry.*field);
    // Needs the unsigned form: INDEX_WISE_ANY has all 32 bits set and does not fit an int.
    ktl_cfg_id_set_uint(group, "wise", entry.wise);
    for (auto [key, field] : number_keys)
        ktl_cfg_id_set_int(group, key, entry.*field);
}

// A missing key reads as an empty text or 0, which matches the texts that store_entry leaves out.
entry_t load_entry(ktl_cfg_handle_t group) {
    entry_t entry;
    for (auto [key, field] : text_keys)
        entry.*field = ktl_cfg_id_get_str(group, key, "");
    entry.source = ktl_cfg_id_get_str(group, "source", "");
    entry.wise = ktl_cfg_id_get_uint(group, "wise", 0);
    for (auto [key, field] : number_keys)
        entry.*field = ktl_cfg_id_get_int(group, key, 0);
    entry.locked = 0; // a lock does not travel with an export
    return entry;
}

// Without an environment there is no script directory and nothing is added. The result of the
// reading is dropped, so a file that cannot be read just leaves the list as it was.
void read_installed(index_list_t &list, cstr name, cstr group) {
    if (KTL_ENV)
        tvk_index_list_read_file(list, gen_path({KTL_ENV->path_scripte, name}), group);
}

} // namespace

// Duplicates are let in, but the lookup by id finds only the first of them.
void tvk_index_list_append(index_list_t &list, index_list_entry_t entry) {
    if (entry.id.empty())
        entry.id = entry.var;
    if (entry.id.empty())
        LogPrint(1, "tvk_index_list_append: WARNING null ptr %p:%p\n", nullptr, nullptr);
    else
        list.list.push_back(std::move(entry));
}

void tvk_index_entry_gen_entry(index_list_t &list, cstr index_string, int call_typ, cstr function,
                               cstr variable, cstr def, cstr str_prepend, cstr str_append) {
    // `wise` stays 0, so the lookup by id gives null for this entry whatever the mask. `declare`
    // stays 0 as well, so the init section holds no prototype for it unless that is set later.
    tvk_index_list_append(list, {.typ = INDEX_TYP_BUILTIN,
                                 .data_typ = INDEX_DATA_INT_FUNC,
                                 .call_typ = call_typ,
                                 .id = function.str(),
                                 .var = variable.str(),
                                 .def = def.str(),
                                 .body_pre = str_prepend.str(),
                                 .body = index_string.str(),
                                 .body_post = str_append.str()});
}

const index_list_entry_t *index_list_search_entry_by_id(const index_list_t &list, cstr id,
                                                        index_wise_t mask) {
    std::string_view wanted = id.view();
    // The first match ends the search even when its mask does not fit: with an "a" for image names
    // ahead of an "a" for text paths, asking for text paths gives null.
    for (const entry_t &entry : list.list)
        if (ktl::equal_ignoring_case(entry.id, wanted))
            return entry.wise & mask ? &entry : nullptr;
    return nullptr;
}

index_list_entry_t *index_list_search_entry_by_id(index_list_t &list, cstr id, index_wise_t mask) {
    // Taking away const is sound here because the list came in as non-const.
    return const_cast<entry_t *>(index_list_search_entry_by_id(std::as_const(list), id, mask));
}

int tvk_index_list_write_file(const index_list_t &list, cstr file, cstr group) {
    // Built up in memory, so the file is touched only once all entries are in.
    ktl_cfg_t cfg;
    ktl_cfg_handle_t parent = ktl_cfg_get_add_group(&cfg.item, group);
    if (!parent) {
        LogPrint(1, "tvk_index_list_write_file: ERROR set group:\n");
        return 1;
    }
    for (const entry_t &entry : list.list)
        store_entry(parent, entry);
    if (ktl::replace_cfg_file(cfg, file)) {
        LogPrint(1, "tvk_index_list_write_file: ERROR open >%s<\n", file.c_str());
        return 1;
    }
    return 0;
}

int tvk_index_list_read_file(index_list_t &list, cstr file, cstr group) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(file);
    // Both checks come before the first append, which keeps a damaged file from adding a part of
    // its entries.
    if (!cfg || cfg->error) {
        LogPrint(1, "tvk_index_list_read_file: ERROR open >%s<\n", file.c_str());
        // The failed open does not give the reason, so the file is looked at again to tell a
        // missing one from a damaged one.
        return check_file_exist_read(file) == 1 ? INDEX_FILE_MISSING : INDEX_FILE_DAMAGED;
    }
    ktl_cfg_group_foreach(&cfg->item, group,
                          [&](ktl_cfg_handle_t item) { tvk_index_list_append(list, load_entry(item)); });
    return INDEX_FILE_OK;
}

void tvk_index_get_predefined_index_list(index_list_t &list) {
    read_installed(list, "predefined-index-list", "IndexList");
}

void tvk_index_get_predefined_list(index_list_t &list) {
    // These go in first, so a lookup prefers a predefined variable to a function of the same id.
    tvk_index_get_predefined_index_list(list);
    read_installed(list, "predefined-functions", "FunctionList");
}

std::string tvk_index_trim_var(cstr text, std::size_t size) {
    std::string name = tvk_str_trim(text);
    // In an empty name, name[0] is the terminating zero, which is neither digit nor space, so the
    // name stays empty. "2nd" becomes "_2nd".
    if (ktl::is_digit(name[0]))
        name.insert(name.begin(), '_');
    else if (ktl::is_space(name[0]))
        name[0] = '_';
    // `size` counts a terminating zero, as for a char buffer, and must be at least 1. The added
    // "_" counts too: "12345" with size 5 gives "_1234".
    return name.substr(0, size - 1);
}
