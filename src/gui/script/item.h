// The tree that a GUI script describes: items with named attributes. Free of GTK.
//
// An item owns its children. Whoever takes an item out of a tree owns it from then on.
#pragma once

#include "base/core/cstr.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using GtkWidget = struct _GtkWidget;
struct ktl_script_t;

// Data types of attribute prototypes, and kinds of values. The parser makes NONE, INT, DOUBLE, STRING and
// LINGO.
enum : int {
    KTL_SCRIPT_ATTR_TYP_NONE = 0,
    KTL_SCRIPT_ATTR_TYP_INT = 1,
    KTL_SCRIPT_ATTR_TYP_DOUBLE = 2,
    KTL_SCRIPT_ATTR_TYP_STRING = 3,
    KTL_SCRIPT_ATTR_TYP_ENUM = 4,
    KTL_SCRIPT_ATTR_TYP_BOOLEAN = 5,
    KTL_SCRIPT_ATTR_TYP_ICON = 6,
    KTL_SCRIPT_ATTR_TYP_IMAGE = 8,
    KTL_SCRIPT_ATTR_TYP_SIGNAL = 9,
    KTL_SCRIPT_ATTR_TYP_LINGO = 10,
    KTL_SCRIPT_ATTR_TYP_KEY = 11,
    KTL_SCRIPT_ATTR_TYP_MODIFIER = 12
};

enum : int { KTL_SCRIPT_PROTO_LEVEL_OPTIONAL = 0, KTL_SCRIPT_PROTO_LEVEL_REQUIRED = 1 };

struct item_attr_t {
    int type = KTL_SCRIPT_ATTR_TYP_NONE;
    std::string id;
    std::string info = "no linemarker info";  // its place in the source
    std::optional<std::string> val;           // none when it was set from an empty text
    std::string la_info, la_group, la_string; // what a translated value was made of
};

struct ktl_script_item_t {
    ktl_script_t *script = nullptr;
    std::string id;
    std::string element;         // names its builder
    GtkWidget *widget = nullptr; // built last; borrowed from its container
    ktl_script_item_t *parent = nullptr;
    std::vector<std::unique_ptr<ktl_script_item_t>> children;
    std::vector<item_attr_t> attr; // in the order of the source; lookups find the first of a name
    std::string info;              // its place in the source
    std::shared_ptr<void> data;    // a builder's record, which ends with the item

    ktl_script_item_t();
    ~ktl_script_item_t();
    ktl_script_item_t(const ktl_script_item_t &) = delete;
};

// Building and taking apart. Without an id an item is named after its element.
std::unique_ptr<ktl_script_item_t> ktl_script_item_new(ktl_script_t *script, cstr element = nullptr,
                                                       cstr id = nullptr);
// Appends the child, which joins the parent's script with all below it, and returns it.
ktl_script_item_t &ktl_script_item_add_child(ktl_script_item_t &parent,
                                             std::unique_ptr<ktl_script_item_t> child);
// Takes an item with its subtree from its parent; dropping the result frees it. Null for an item without one.
std::unique_ptr<ktl_script_item_t> ktl_script_item_unlink(ktl_script_item_t &item);
// Dissolves everything below the item into lone items, given in the order of the source.
std::vector<std::unique_ptr<ktl_script_item_t>> ktl_script_item_unlink_all(ktl_script_item_t &item);
// The item, then everything below it, depth first.
void ktl_script_item_foreach(ktl_script_item_t &item, const std::function<void(ktl_script_item_t &)> &func);
// Logs how many items were made and freed.
void ktl_script_item_debug_info();

// Searching: null when there is none, also for a null start or no id.
// The item itself or the first below it, depth first.
ktl_script_item_t *ktl_script_search_item(ktl_script_item_t *item, cstr id, int verbose = 0);
// Among the direct children.
ktl_script_item_t *ktl_script_search_prototype(const ktl_script_item_t *root, cstr id);
// The item itself or its nearest ancestor.
ktl_script_item_t *ktl_script_item_search_parent_by_id(ktl_script_item_t *item, cstr id);
ktl_script_item_t *ktl_script_item_search_parent_by_type(ktl_script_item_t *item, cstr element);
GtkWidget *ktl_script_item_search_widget_by_id(ktl_script_item_t *item, cstr id);

// Setting attributes. One that exists keeps its place.
void ktl_script_item_add_attr(ktl_script_item_t &item, int typ, cstr id, cstr val);
// The value is the text, untranslated.
void ktl_script_item_add_lingo(ktl_script_item_t &item, cstr id, cstr info, cstr group, cstr text);
// Leaves the kind as it is.
void ktl_script_set_int(ktl_script_item_t &item, cstr id, int val);

// Reading attributes: none, or the default, when the item has none of that name. A value that does not begin
// with a number reads 0. The pointer lasts until an attribute is added.
const item_attr_t *ktl_script_get_attr(const ktl_script_item_t &item, cstr id);
std::optional<int> ktl_script_get_int(const ktl_script_item_t &item, cstr id);
int ktl_script_get_int(const ktl_script_item_t &item, cstr id, int otherwise);
std::optional<std::uint32_t> ktl_script_get_uint(const ktl_script_item_t &item, cstr id);
std::optional<double> ktl_script_get_double(const ktl_script_item_t &item, cstr id);
std::optional<std::string> ktl_script_get_str(const ktl_script_item_t &item, cstr id);
std::string ktl_script_get_str(const ktl_script_item_t &item, cstr id, cstr otherwise);

// Of a translated value its group and its English text; of any other no group, and the value.
struct ktl_script_lingo_t {
    std::optional<std::string> group;
    std::string text;
};
std::optional<ktl_script_lingo_t> ktl_script_get_lingo(const ktl_script_item_t &item, cstr id);

// "width" and "height"; none when the item has neither.
struct ktl_script_size_t {
    int width = -1, height = -1;
};
std::optional<ktl_script_size_t> ktl_script_get_wh(const ktl_script_item_t &item);

// "expand", "fill" and "padding".
struct ktl_script_box_prop_t {
    int expand = 0, fill = 0, padding = 0;
};
ktl_script_box_prop_t ktl_script_get_box_prop(const ktl_script_item_t &item,
                                              ktl_script_box_prop_t otherwise = {});
