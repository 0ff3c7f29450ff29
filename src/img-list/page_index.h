// The page index: variables that the operator types or the numbering script counts from page to page.
//
// Every page keeps its values in a file of its own, in the group of the job's template. A persistent value
// holds from the page where it was typed up to the next one that has its own, a local one for its page only;
// where nothing was typed those of the job's "page-index" count. Who clears a field has typed that it is
// empty. The script must be prepared for its job (name_init_script).
#pragma once

#include "base/core/cstr.h"
#include "base/list-file/file_list.h"
#include "cfg/ktl_cfg.h"

#include <functional>

struct name_t;

// Whether the script has a page index. Without one the steps below do nothing.
bool page_index_is_used(name_t &name);

// Computes the values of the page `image` at `place` (from 1) from those of `previous`, which is empty for
// the first page. Afterwards its file has an item for every variable that is typed on pages. It is written
// only when that changes it; false, with a log line, when this fails, and when the script broke off: its
// `error` then says why.
bool page_index_step(name_t &name, cstr previous, cstr image, int place);
// The same for the step function of a list (file_list_set_nth_func).
bool img_mng_file_list_nth_func(file_list_t &list, file_list_pos_t previous, file_list_pos_t slot,
                                name_t &name);

// Loads a page's values into the script. A page without any changes nothing.
void page_indexe_read_result(name_t &name, cstr templ, cstr image);

// Has `store` put what the operator typed into an empty configuration, below the group of the template, and
// writes it as the page's own. False when nothing was written.
[[nodiscard]] bool page_index_edit(cstr capture, cstr templ, cstr image,
                                   const std::function<void(ktl_cfg_t &typed)> &store);
// Gives a page the local values of another, but for the starts of counters; both by their files.
[[nodiscard]] bool page_index_copy_local(cstr from, cstr to);

// What begins on a page, such as a chapter, belongs to its place too: persistent values that were typed
// there, and the starts of counters.
struct page_index_value {
    std::string templ, group, variable;
    int typ;
    ktl_cfg_value_t value;
};
// When the page `gone` goes, the page `next` behind it takes over what began there, but for what begins on
// itself. The result is what it took. `from` is the folder that has the files of `gone`.
std::vector<page_index_value> page_index_hand_on(cstr from, cstr gone, cstr capture, cstr next);
// When that page returns, `next` gives back what it has taken, unless something else was typed meanwhile.
void page_index_take_back(cstr capture, cstr next, const std::vector<page_index_value> &taken);
// When the page `added` comes from elsewhere, `next` behind it keeps the persistent values that it has.
// `before` are all pages before `added`.
void page_index_hold(cstr capture, cstr added, cstr next, const std::vector<std::string> &before);

// The texts that the pages have for a variable and that it cannot hold once it is of the type `data_typ`
// (INDEX_DATA_), each behind the page's place.
std::vector<std::string> page_index_lost(cstr capture, cstr templ, cstr variable, int data_typ);
