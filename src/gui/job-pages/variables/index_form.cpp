/*
 * Converts index variables between the editor's structure and the script items, called fields,
 * that stand for them in a form, and loads and stores the two form files. The table of elements
 * steers both directions: it gives the item name, the data type and the kind of settings. Fields
 * for the page index also get generated script code, built from patterns in which the variable
 * name is filled in. Reading copies the fields out of the parsed form. Writing compares them with
 * the stored ones first, then puts copies into a built-in form skeleton and replaces the file
 * through an atomic file.
 */
#include "gui/job-pages/variables/index_form.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "gui/script/writer.h"
#include "job/index_variables.h"

#include <algorithm>

namespace {

using item_t = ktl_script_item_t;
using enum index_settings;

// Several elements share one item name, for instance seven use "cfg_counter", so the item name
// alone cannot tell them apart. That is why the field also stores the number of the element.
constexpr index_element_t elements[] = {
    {INDEX_ELEMENT_TEXT, lingo_text("index-edit", "Text entry"), "cfg_entry", INDEX_DATA_STRING, lengths,
     true, true},
    {INDEX_ELEMENT_SPIN, lingo_text("index-edit", "Spin button"), "cfg_spin", INDEX_DATA_INT, values, true,
     true},
    {INDEX_ELEMENT_JOB_COUNTER, lingo_text("index-edit", "Job counter"), "cfg_job_counter", INDEX_DATA_INT,
     none, true, false},
    {INDEX_ELEMENT_PATH, lingo_text("index-edit", "Path browser"), "cfg_entry_browser", INDEX_DATA_STRING,
     none, true, false},
    {INDEX_ELEMENT_CHAPTER, lingo_text("index-edit", "Counter (Chapter)"), "cfg_counter", INDEX_DATA_INT,
     counter, false, true},
    {INDEX_ELEMENT_COUNTER, lingo_text("index-edit", "Counter"), "cfg_counter", INDEX_DATA_INT, counter,
     false, true},
    {INDEX_ELEMENT_COUNTER_CONT, lingo_text("index-edit", "Counter (Cont.)"), "cfg_counter", INDEX_DATA_INT,
     counter, false, true},
    {INDEX_ELEMENT_CHECK, lingo_text("index-edit", "Check mark"), "cfg_check", INDEX_DATA_INT, none, true,
     true},
    {INDEX_ELEMENT_DISPLAY, lingo_text("index-edit", "Display"), "cfg_entry", INDEX_DATA_NONE, lengths, false,
     true},
    {INDEX_ELEMENT_COMBO, lingo_text("index-edit", "Combo Box"), "cfg_combo", INDEX_DATA_NONE, choices, true,
     true},
    {INDEX_ELEMENT_PATH_COMBO, lingo_text("index-edit", "Path Combo Box"), "cfg_combo", INDEX_DATA_STRING,
     choices, true, false},
    {INDEX_ELEMENT_RADIO, lingo_text("index-edit", "Radio Box"), "cfg_radio", INDEX_DATA_NONE, choices, true,
     true},
    {INDEX_ELEMENT_COUNTER_START, lingo_text("index-edit", "Counter with start value"), "cfg_counter",
     INDEX_DATA_INT, counter, false, false},
    {INDEX_ELEMENT_COUNTER_START_CONT, lingo_text("index-edit", "Counter with start value (Cont.)"),
     "cfg_counter", INDEX_DATA_INT, counter, false, false},
    {INDEX_ELEMENT_CHAPTER_CONT, lingo_text("index-edit", "Counter (Chapter) (Cont.)"), "cfg_counter",
     INDEX_DATA_INT, counter, false, false}};

// In the patterns of code "$" stands for the variable.
std::string counter_state(int element) {
    // The comparisons rely on the numeric order of the elements. 5 and 10 get a persistent switch
    // only, 11 and 12 a persistent switch and a start variable, 13 and 14 a local switch and a
    // start variable. 15 and 16 would pass the same tests but are no counters, and add_page_code()
    // calls this for counters alone.
    std::string state = element == INDEX_ELEMENT_COUNTER_CONT ? "\n" : "";
    state += element >= INDEX_ELEMENT_CHAPTER ? "local      int __$_on__          = 0;\n"
                                              : "persistent int __$_on__          = 0;\n";
    if (element >= INDEX_ELEMENT_COUNTER_START)
        state += "local      int __$_start__       = 0;\n";
    return state;
}

// Returns the code that moves the counter on by one page. The shared beginnings leave braces open
// on purpose, and each case closes them with its own ending, so a change to one must be matched in
// the other.
std::string counter_step(int element) {
    // With start value 1 and step 1, image 0 gives 1 and a later image with the switch on adds 1.
    // With the switch off, INDEX_ELEMENT_COUNTER goes back to 1, while the continued form assigns
    // nothing.
    const std::string running = "  if(image_pos == 0) {\n    $ = __$_start_value__;\n  }\n  else {\n"
                                "    if(__$_on__ == 1) {\n      $ = $ + __$_step_rate__;\n    }\n";
    // The start variable adds its distance from 1 to the step: from 5 with step 1, a start of 1
    // gives 6 and a start of 3 gives 8.
    const std::string jumping =
        "  if(__$_on__ == 1) {\n    $ = $ + __$_step_rate__ + (__$_start__ - 1);\n  }\n";
    // Here the switch has the opposite role: on sets the counter, off counts. From 4 with start
    // value 1 and step 1, off gives 5, on with start 0 gives 1, and on with start 7 gives 7 for
    // INDEX_ELEMENT_CHAPTER but leaves 4 in the continued form.
    const std::string chapter =
        "  if(__$_on__ == 1) {\n    if(__$_start__ == 0) {      $ = __$_start_value__;\n    }\n";
    switch (element) {
    case INDEX_ELEMENT_COUNTER:
        return running + "    else {\n      $ = __$_start_value__;\n    }\n  }\n";
    case INDEX_ELEMENT_COUNTER_CONT:
        return running + "  }\n";
    case INDEX_ELEMENT_COUNTER_START:
        return jumping + " else {\n    $ = __$_start_value__;\n  }\n";
    case INDEX_ELEMENT_COUNTER_START_CONT:
        return jumping;
    case INDEX_ELEMENT_CHAPTER:
        return chapter
               + "    else {\n      $ = __$_start__;\n    }\n  }\n else {\n    $ = $ + __$_step_rate__;\n  }\n";
    // Among the counters only INDEX_ELEMENT_CHAPTER_CONT gets here.
    default:
        return chapter + "  }\n  else {\n    $ = $ + __$_step_rate__;\n  }\n";
    }
}

void set_number(item_t &item, cstr id, int value) {
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_INT, id, std::to_string(value));
}

void set_text(item_t &item, cstr id, cstr value) {
    ktl_script_item_add_attr(item, KTL_SCRIPT_ATTR_TYP_STRING, id, value);
}

// Replaces each "$", so for the variable "nr" the pattern "__$_on__" becomes "__nr_on__". A
// pattern therefore cannot contain a literal dollar sign.
void set_code(item_t &field, cstr id, std::string_view pattern, const std::string &var) {
    std::string code;
    for (char c : pattern)
        code += c == '$' ? var : std::string(1, c);
    set_text(field, id, code);
}

// Each variable gets a declaration for its previous value in "init"; a counter adds its switch,
// start value and step there and its counting code in "body". The numbers are formatted in first,
// the name is filled in last over the whole text.
void add_page_code(item_t &field, const index_variable_t &variable, bool is_int) {
    std::string init = is_int ? "previous   int $_previous = 0;\n" : "previous   string $_previous;\n";
    const bool counts = index_element(variable.element).settings == counter;
    if (counts)
        init +=
            counter_state(variable.element)
            + ktl::format("           int __$_start_value__ = %d;\n           int __$_step_rate__   = %d;\n",
                          variable.start, variable.steps);
    set_code(field, "init", init, variable.var);
    if (counts)
        set_code(field, "body", counter_step(variable.element), variable.var);
}

void add_settings(item_t &field, const index_variable_t &variable, bool is_int) {
    switch (index_element(variable.element).settings) {
    case lengths:
    case values:
        set_number(field, "min", variable.min);
        set_number(field, "max", variable.max);
        break;
    case counter:
        set_number(field, "start", variable.start);
        set_number(field, "steps", variable.steps);
        // Must use the same boundary as counter_state(), which declares the switch as local or
        // persistent.
        set_text(field, "group_on", variable.element >= INDEX_ELEMENT_CHAPTER ? "local" : "persistent");
        break;
    case choices:
        // The child's name is derived from the field's, such as "cfg_combo_entry", and
        // index_variable_of_field() finds the choices by that same name. For an integer variable a
        // value that is no number is stored as 0.
        for (const auto &[label, value] : variable.choices) {
            item_t &choice =
                ktl_script_item_add_child(field, ktl_script_item_new(nullptr, field.element + "_entry"));
            set_text(choice, "label", label);
            if (is_int)
                set_number(choice, "value", ktl::read_c_int(value, 10).value_or(0));
            else
                set_text(choice, "value", value);
        }
        break;
    case none:
        // The job counter and the check mark also have no settings, and they get no attribute
        // here.
        if (variable.element == INDEX_ELEMENT_PATH)
            set_text(field, "browse", "directory");
    }
}

// A page's value counts only in the group of its storage class.
void set_storage_class(item_t &field, int storage_class) {
    // The storage class is used directly as an index, so it must be 0 to 3.
    // index_field_of_variable() clamps it, and the other caller passes a constant.
    constexpr const char *groups[] = {"none", "persistent", "local", "evolving"};
    set_text(field, "group", groups[storage_class]);
}

// For a predefined variable.
void set_place_on_page(item_t &field, const std::string &var, bool is_int) {
    set_number(field, "storage_class", INDEX_STORAGE_PERSISTENT);
    set_storage_class(field, INDEX_STORAGE_PERSISTENT);
    // The other members keep their defaults, and the default element is a text entry. So only the
    // declaration of the previous value is made, without counter code.
    add_page_code(field, {.var = var}, is_int);
}

// Skeleton of a job form with one empty box. index_form_write() puts the fields into that box, and
// box_of() finds it by its id, so the id must be the same in both places.
constexpr char job_form[] = R"(# 1 "job-var-script"
variable "ktl-cfg-t" "ktl-cfg-job";
index_typ = 0;
item vbox "job_usr_var_vbox" { top = 1;
  item vbox "job_usr_var_vbox" { item frame "job_usr_var_frame" { item cfg_box "job_usr_var_box" {
    padding = 2;
    orientation = "horizontal";
    signal_set_cfg = "signal-usr-var-set-cfg";
    signal_get_cfg = "signal-usr-var-get-cfg";
    signal_setup = "signal-usr-var-setup";
    signal_length_ok = "signal-usr-var-length-ok";
    signal_focus = "signal-usr-var-focus";
    signal_changed = "signal-usr-var-changed";
    signal_confirm = "signal-usr-var-confirm";
    signal_set_value = "signal-usr-var-set-value";
    ktl_cfg = "ktl-cfg-job";
    label_x = 246;
    entry_x = 200;
    button_x = 120;
} } } })";

// The page counterpart of the job skeleton; box_of() looks for "img_event_cfg_box" here.
constexpr char page_form[] = R"(# 1 "img-cmd-script"
variable "ktl-cfg-t" "ktl-cfg-img-event";
index_typ = 1;
item vbox "img_event_vbox" { top = 1;
  item vbox "img_event_box" { item frame "img_event_frame" { item cfg_box "img_event_cfg_box" {
    padding = 2;
    orientation = 2;
    signal_set_cfg = "signal-img-event-set-cfg";
    signal_get_cfg = "signal-img-event-get-cfg";
    signal_setup = "signal-img-event-setup";
    signal_length_ok = "signal-img-event-length-ok";
    signal_focus = "signal-img-event-focus";
    signal_default = "signal-img-event-default";
    signal_changed = "signal-img-event-changed";
    signal_set_group0 = "signal-img-event-set-group0";
    signal_refresh = "signal-img-event-refresh";
    ktl_cfg = "ktl-cfg-img-event";
    label_x = 140;
    entry_x = 100;
} } } })";

// Serves parsed files as well as the skeletons. The result points into the form and is valid only
// as long as the form is; it is null when a file has no such box.
item_t *box_of(ktl_script_t &form, int index_typ) {
    return ktl_script_search_item(form.tree.get(),
                                  index_typ == INDEX_TYP_PAGE ? "img_event_cfg_box" : "job_usr_var_box");
}

// Copies the whole subtree, so the result does not depend on the form it came from.
std::unique_ptr<item_t> copy_of(const item_t &item) {
    std::unique_ptr<item_t> copy = ktl_script_item_new(nullptr, item.element, item.id);
    copy->attr = item.attr;
    for (const auto &child : item.children)
        ktl_script_item_add_child(*copy, copy_of(*child));
    return copy;
}

// Attributes and children are compared in order, so two fields with the same settings in a
// different order count as different, and the file is written again.
bool same_item(const item_t &a, const item_t &b) {
    auto value = [](const item_attr_t &attr) {
        return std::tie(attr.id, attr.val, attr.la_group, attr.la_string);
    };
    return a.element == b.element && a.id == b.id && std::ranges::equal(a.attr, b.attr, {}, value, value)
           && std::ranges::equal(a.children, b.children, [](auto &x, auto &y) { return same_item(*x, *y); });
}

} // namespace

std::span<const index_element_t> index_elements() {
    return elements;
}

const index_element_t &index_element(int id) {
    auto found = std::ranges::find(elements, id, &index_element_t::id);
    // The recursion ends because the display element is in the table; without that row an unknown
    // number would recurse without end.
    return found != std::end(elements) ? *found : index_element(INDEX_ELEMENT_DISPLAY);
}

const char *index_default_group(int index_typ) {
    return index_typ == INDEX_TYP_PAGE ? "default-index-page" : "default-index-job";
}

// Attributes that are absent get defaults, so incomplete fields can be edited too. Without a
// translation group the label is assigned to the default group of the index.
index_variable_t index_variable_of_field(const item_t &field, int index_typ) {
    auto english = [](const item_t &item, cstr id) {
        return ktl_script_get_lingo(item, id).value_or(ktl_script_lingo_t());
    };
    index_variable_t variable{
        .element = ktl_script_get_int(field, "element", 0),
        .data_typ = ktl_script_get_int(field, "data_typ", INDEX_DATA_INT),
        .storage_class = ktl_script_get_int(field, "storage_class", INDEX_STORAGE_NONE),
        .editable = ktl_script_get_int(field, "editable", 1) != 0,
        .group = cstr(english(field, "label").group).not_empty().value_or(index_default_group(index_typ)),
        .label = english(field, "label").text,
        .var = ktl_script_get_str(field, "var", ""),
        .default_value = ktl_script_get_str(field, "default_value", ""),
        .help = english(field, "help").text,
        .min = ktl_script_get_int(field, "min", 0),
        .max = ktl_script_get_int(field, "max", 0),
        .start = ktl_script_get_int(field, "start", 1),
        .steps = ktl_script_get_int(field, "steps", 1)};
    // Fields from index_field_of_predefined() carry no element number. They are shown as a spin
    // button for integers and as a text entry otherwise.
    if (!variable.element)
        variable.element = variable.data_typ == INDEX_DATA_INT ? INDEX_ELEMENT_SPIN : INDEX_ELEMENT_TEXT;
    for (const auto &child : field.children)
        if (child->element == index_element(variable.element).field + std::string("_entry"))
            variable.choices.push_back(
                {english(*child, "label").text, ktl_script_get_str(*child, "value", "")});
    return variable;
}

std::unique_ptr<item_t> index_field_of_variable(const index_variable_t &variable, int index_typ) {
    const index_element_t &element = index_element(variable.element);
    const bool of_pages = index_typ == INDEX_TYP_PAGE;
    // A type fixed by the element wins over the one in the variable: a spin button is an integer
    // whatever the variable says, while a combo box takes the variable's type.
    const bool is_int = (element.data_typ ? element.data_typ : variable.data_typ) == INDEX_DATA_INT;
    // Storage classes exist for pages only. The clamp also protects the lookup in
    // set_storage_class().
    const int storage_class = of_pages ? std::clamp(variable.storage_class, 0, 3) : INDEX_STORAGE_NONE;
    const std::string group = variable.group.empty() ? "lingo-group-not-found" : variable.group;

    std::unique_ptr<item_t> made = ktl_script_item_new(nullptr, element.field, variable.label);
    item_t &field = *made;
    set_number(field, "data_typ", is_int ? INDEX_DATA_INT : INDEX_DATA_STRING);
    // Stores the number as given, not that of the element found. An unknown 6 is built like a
    // display and is not editable, yet keeps its 6 in the field.
    set_number(field, "element", variable.element);
    set_number(field, "storage_class", storage_class);
    set_number(field, "editable", variable.editable && element.id != INDEX_ELEMENT_DISPLAY);
    ktl_script_item_add_lingo(field, "label", "label;", group, variable.label);
    set_text(field, "var", variable.var);
    // A continued counter has its start value as default, written as a number; the variable's
    // default text is not used.
    if (element.id == INDEX_ELEMENT_COUNTER_CONT)
        set_number(field, "default_value", variable.start);
    else
        set_text(field, "default_value", variable.default_value);
    ktl_script_item_add_lingo(field, "help", "help;", group,
                              variable.help.empty() ? "No help text" : variable.help);
    if (of_pages)
        add_page_code(field, variable, is_int);
    // Counters and the job counter are integers too, so they must be tested before the plain "int"
    // case.
    set_text(field, "typ",
             element.settings == counter               ? "counter"
             : element.id == INDEX_ELEMENT_JOB_COUNTER ? "job_counter"
             : is_int                                  ? "int"
                                                       : "str");
    add_settings(field, variable, is_int);
    if (of_pages)
        set_storage_class(field, storage_class);
    set_number(field, "used", variable.used);
    set_number(field, "declare", 1);
    return made;
}

std::unique_ptr<item_t> index_field_of_predefined(const index_list_entry_t &entry, int declare,
                                                  int index_typ) {
    if (entry.data_typ != INDEX_DATA_INT && entry.data_typ != INDEX_DATA_STRING)
        return nullptr;
    const bool is_int = entry.data_typ == INDEX_DATA_INT;
    // Without a prompt the name of the variable serves as label. Both branches are strings inside
    // `entry`, so the reference stays valid.
    const std::string &label = entry.prompt.empty() ? entry.var : entry.prompt;
    std::unique_ptr<item_t> field = ktl_script_item_new(nullptr, "cfg_entry", label);
    set_text(*field, "label", label);
    set_text(*field, "var", entry.var);
    set_text(*field, "help", entry.help);
    set_text(*field, "typ", is_int ? "int" : "str");
    set_number(*field, "data_typ", entry.data_typ);
    set_number(*field, "storage_class", entry.storage_class);
    set_number(*field, "declare", declare);
    if (index_typ == INDEX_TYP_PAGE)
        set_place_on_page(*field, entry.var, is_int);
    set_number(*field, "label_x", 246);
    set_number(*field, "entry_x", 200);
    return field;
}

// Returns the same pointer when there is nothing to add. An existing "group" or "init" is enough
// to leave the field alone, so a second call on the result changes nothing.
std::shared_ptr<const item_t> index_field_with_place(std::shared_ptr<const item_t> field, int index_typ) {
    if (index_typ != INDEX_TYP_PAGE || field->element != "cfg_entry" || ktl_script_get_str(*field, "group")
        || ktl_script_get_str(*field, "init"))
        return field;
    // The field is shared and const, so the additions go into a copy and other holders do not see
    // them. For an integer variable "x" the copy gets the group "persistent" and the declaration
    // of x_previous.
    std::unique_ptr<item_t> placed = copy_of(*field);
    set_place_on_page(*placed, ktl_script_get_str(*field, "var", ""),
                      ktl_script_get_int(*field, "data_typ", INDEX_DATA_INT) == INDEX_DATA_INT);
    return placed;
}

// Only the field's own attributes are passed on, with an empty string for one without a value; its
// children, such as the choices, are not.
index_list_entry_t index_entry_of_field(const item_t &field, int index_typ) {
    ktl::form_item data;
    for (const item_attr_t &attr : field.attr)
        data.attributes.emplace(attr.id, attr.val.value_or(""));
    return tvk_index_variable_of(data, index_typ);
}

std::optional<index_fields_t> index_form_read(cstr file, int index_typ) {
    std::unique_ptr<ktl_script_t> form = ktl_script_load_from_file(file);
    // A form without the expected box is treated like an unreadable one. A box without fields is
    // valid and gives an empty list.
    const item_t *box = form ? box_of(*form, index_typ) : nullptr;
    if (!box) {
        LogPrint(1, "tvk_index_read_templ_file: ERROR %s NULL ptr\n", form ? "item" : "script");
        return std::nullopt;
    }
    index_fields_t fields;
    // Copies are needed because the parsed form is freed on return.
    for (const auto &field : box->children)
        fields.push_back(copy_of(*field));
    return fields;
}

bool index_form_write(const index_fields_t &fields, cstr file, int index_typ) {
    // Only the result 1 counts as missing.
    const bool exists = check_file_exist_read(file) != 1;
    // A file that cannot be parsed yields nothing to compare and is replaced. An empty list equals
    // a stored form with an empty box, so that file stays.
    if (auto stored = exists ? index_form_read(file, index_typ) : std::nullopt;
        stored && std::ranges::equal(*stored, fields, [](auto &a, auto &b) { return same_item(*a, *b); }))
        return true;
    // When no file exists, an empty list is already a success.
    if (fields.empty()) {
        LogPrint(1, "tvk_index_write_templ_file: INFO: no content\n");
        return !exists || tvk_unlink(file) == 0;
    }

    std::unique_ptr<ktl_script_t> form =
        ktl_script_load_from_mem(index_typ == INDEX_TYP_PAGE ? page_form : job_form);
    // The form takes ownership of its children while the caller keeps its fields, hence the
    // copies. One job counter among them is enough to set the flag on the root of the form.
    for (const auto &field : fields) {
        ktl_script_item_add_child(*box_of(*form, index_typ), copy_of(*field));
        if (ktl_script_get_int(*field, "element") == INDEX_ELEMENT_JOB_COUNTER)
            set_number(*form->tree, "disable_create_button", 1);
    }
    LogPrint(1, "tvk_index_write_templ_file: open >%s<\n", file.c_str());
    // Opened only after the form is complete. The new content takes effect with commit(), which
    // returns 0 on success.
    atomic_file target(file);
    if (!target.stream())
        return false;
    ktl_script_print_script(*form, target.stream());
    return !target.commit();
}
