// The page index: variables that the operator types or the numbering script counts from page to page.
//
// Every page keeps its values in a file of its own, in the group of the job's template. A page starts from
// the one before it, the first from the job's "page-index". The script must be prepared for its job
// (name_init_script).
#pragma once

#include "base/core/cstr.h"
#include "base/list-file/file_list.h"
#include "cfg/ktl_cfg.h"

#include <functional>

struct name_t;

// Whether the script has a page index. Without one the steps below do nothing.
bool page_index_is_used(name_t &name);

// Computes the values of the page `image` at `place` (from 1) from those of `previous`, which is empty for
// the first page. Its file is written only when that changes it; false, with a log line, when this fails,
// and when the script broke off: its `error` then says why.
bool page_index_step(name_t &name, cstr previous, cstr image, int place);
// The same for the step function of a list (file_list_set_nth_func).
bool img_mng_file_list_nth_func(file_list_t &list, file_list_pos_t previous, file_list_pos_t slot,
                                name_t &name);

// Loads a page's values into the script. A page without any changes nothing.
void page_indexe_read_result(name_t &name, cstr templ, cstr image);

// Has `store` put what the operator typed into a page's values, and writes them. A persistent value that
// changes holds from this page on, up to the next one where it was typed. False when nothing was written.
[[nodiscard]] bool page_index_edit(cstr capture, cstr templ, cstr image,
                                   const std::function<void(ktl_cfg_t &values)> &store);

// What a page that comes or goes has to do for the one behind it, lest a chapter changes its name: that one
// takes over what was typed on a page that goes, unless it has its own (true when there was something); gives
// it back when the page returns; and keeps what it has when the page comes from elsewhere.
bool page_index_hand_on(cstr capture, cstr from, cstr next);
void page_index_take_back(cstr capture, cstr to, cstr next);
void page_index_hold(cstr capture, cstr added, cstr next);
