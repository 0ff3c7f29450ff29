// An index variable as its editor sees it, the field that stands for it in a form, and the files of the two
// forms. Free of GTK.
#pragma once

#include "base/text/lingo.h"
#include "gui/script/item.h"
#include "img-name/index/index_list.h"

#include <span>

// How a variable is entered.
enum : int {
    INDEX_ELEMENT_TEXT = 1,
    INDEX_ELEMENT_SPIN = 2,
    INDEX_ELEMENT_COMBO = 3,
    INDEX_ELEMENT_RADIO = 4,
    INDEX_ELEMENT_COUNTER = 5,
    INDEX_ELEMENT_DISPLAY = 7,
    INDEX_ELEMENT_PATH = 8,
    INDEX_ELEMENT_CHECK = 9,
    INDEX_ELEMENT_COUNTER_CONT = 10,
    INDEX_ELEMENT_COUNTER_START = 11,
    INDEX_ELEMENT_COUNTER_START_CONT = 12,
    INDEX_ELEMENT_CHAPTER = 13,
    INDEX_ELEMENT_CHAPTER_CONT = 14,
    INDEX_ELEMENT_JOB_COUNTER = 15,
    INDEX_ELEMENT_PATH_COMBO = 16
};

// The settings that an element has of its own.
enum class index_settings { none, lengths, values, counter, choices };

struct index_element_t {
    int id;
    lingo_text name;
    const char *field; // its element in a form
    int data_typ;      // INDEX_DATA_NONE: the operator chooses it
    index_settings settings;
    bool for_job, for_page; // it is offered in that index
};
// In the order in which they are offered.
std::span<const index_element_t> index_elements();
// An unknown one is a display.
const index_element_t &index_element(int id);

struct index_combo_entry_t {
    std::string label, value;
    bool operator==(const index_combo_entry_t &) const = default;
};

struct index_variable_t {
    int element = INDEX_ELEMENT_TEXT;
    int data_typ = INDEX_DATA_STRING;
    int storage_class = INDEX_STORAGE_NONE;
    bool editable = true, used = false;
    bool has_values = false; // on pages, under its name
    std::string group;       // of the translations of label and help
    std::string label, var, default_value, help;
    int min = 0, max = 0;     // of the length or the value
    int start = 1, steps = 1; // of a counter
    std::vector<index_combo_entry_t> choices;
};

// `index_typ` is INDEX_TYP_JOB or INDEX_TYP_PAGE in all of these.
const char *index_default_group(int index_typ);
index_variable_t index_variable_of_field(const ktl_script_item_t &field, int index_typ);
// A field of the page index carries the code for its previous value and its counter.
std::unique_ptr<ktl_script_item_t> index_field_of_variable(const index_variable_t &variable, int index_typ);
// The field that asks for a variable that the system knows; null for a function.
std::unique_ptr<ktl_script_item_t> index_field_of_predefined(const index_list_entry_t &entry, int declare,
                                                             int index_typ);
// Older versions put predefined variables on a page index without a place for what is typed: such a field
// with one, any other as it is.
std::shared_ptr<const ktl_script_item_t>
index_field_with_place(std::shared_ptr<const ktl_script_item_t> field, int index_typ);
// What the job's script needs of a field.
index_list_entry_t index_entry_of_field(const ktl_script_item_t &field, int index_typ);

using index_fields_t = std::vector<std::shared_ptr<const ktl_script_item_t>>;
// None, with a log line, when the file is no such form.
std::optional<index_fields_t> index_form_read(cstr file, int index_typ);
// A form that has these very fields is left alone; else one without fields is removed. False, and the old
// file stays, when that fails.
[[nodiscard]] bool index_form_write(const index_fields_t &fields, cstr file, int index_typ);
