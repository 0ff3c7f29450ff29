// Which of a job's functions supplies the metadata of an output format.
#pragma once

#include "cfg/ktl_cfg.h"
#include "img-name/index/index_list.h"

struct meta_data_choice_t {
    index_wise_t wise = 0; // the INDEX_COMBO_ bit of the functions that fit; 0: the format has no choice
    bool mpage = false;
    std::string cfg_id, cfg_alt; // its key in "ktl-finalize", and the one that serves until that is set
    std::string chosen;          // the function's id
};

// The functions that a choice offers: those with a bit of `wise`, an id and a variable.
std::vector<const index_list_entry_t *> job_offered_functions(const index_list_t &list, index_wise_t wise);

// The function chosen, else the first one offered, else null.
const index_list_entry_t *meta_data_chosen(const meta_data_choice_t &choice, const index_list_t &known);
void meta_data_read_choice(meta_data_choice_t &choice, ktl_cfg_t &finalize);
void meta_data_store_choice(const meta_data_choice_t &choice, const index_list_t &known,
                            ktl_cfg_handle_t finalize);

// Appends the chosen function of `known` under the name that the format's code calls. When there is none, of
// which the operator is warned, or its text is empty or faulty, the format gets no metadata.
void meta_data_get_function_list(const meta_data_choice_t &choice, const index_list_t &known,
                                 index_list_t &list);
