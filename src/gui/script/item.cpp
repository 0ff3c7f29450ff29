/*
 * Builds, searches and takes apart the tree of script items, and reads and writes their
 * attributes. A parent owns its children through unique pointers while `parent` only points back,
 * so every move has to keep both in step. Writers go through find_or_add, which reuses an entry of
 * the same name; readers go through ktl_script_get_attr and convert the stored text anew at each
 * call. Two counters, shared by all trees, follow how many items are alive.
 */
#include "gui/script/item.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/tvk_text.h"
#include "gui/script/script.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace {

std::atomic<int> items_made, items_freed;

// The reference holds only until another attribute is added to the item, since the vector may then
// move its entries.
item_attr_t &find_or_add(ktl_script_item_t &item, cstr id) {
    auto found = std::ranges::find(item.attr, id.view(), &item_attr_t::id);
    return found != item.attr.end() ? *found : item.attr.emplace_back(item_attr_t{.id = id.str()});
}

// The member pointer lets one loop serve both id and element. It starts at the item itself and
// ends with null above the root.
ktl_script_item_t *search_upwards(ktl_script_item_t *item, std::string ktl_script_item_t::*field, cstr text) {
    while (item && cstr(item->*field) != text)
        item = item->parent;
    return item;
}

// Each child is moved to the list before its own children, so A with B and C below it, followed by
// D, gives A, B, C, D. The recursion holds a reference to the item, not to its slot in `lone`, and
// so survives the growth of that vector.
void dissolve(ktl_script_item_t &item, std::vector<std::unique_ptr<ktl_script_item_t>> &lone) {
    for (auto &child : item.children) {
        child->parent = nullptr;
        dissolve(*lone.emplace_back(std::move(child)), lone);
    }
    // The moves left null pointers behind, which every walk over the children would follow.
    item.children.clear();
}

} // namespace

ktl_script_item_t::ktl_script_item_t() {
    items_made++;
}

ktl_script_item_t::~ktl_script_item_t() {
    items_freed++;
}

std::unique_ptr<ktl_script_item_t> ktl_script_item_new(ktl_script_t *script, cstr element, cstr id) {
    auto item = std::make_unique<ktl_script_item_t>();
    item->script = script;
    item->element = element.str();
    item->id = id.none() ? element.str() : id.str();
    return item;
}

ktl_script_item_t &ktl_script_item_add_child(ktl_script_item_t &parent,
                                             std::unique_ptr<ktl_script_item_t> child) {
    child->parent = &parent;
    // Done for the whole subtree, because items made for another script, or for none, would
    // otherwise keep that pointer.
    ktl_script_item_foreach(*child, [&](ktl_script_item_t &item) { item.script = parent.script; });
    // The reference outlasts later additions: the vector may move its pointers, but the items stay
    // where they are.
    return *parent.children.emplace_back(std::move(child));
}

std::unique_ptr<ktl_script_item_t> ktl_script_item_unlink(ktl_script_item_t &item) {
    // The root is owned outside the tree, so there is nothing here to hand over.
    if (!item.parent)
        return nullptr;
    auto &siblings = item.parent->children;
    // Compares addresses, as siblings may share an id. The result is used unchecked and relies on
    // the rule that an item with a parent is among that parent's children.
    auto place = std::ranges::find(siblings, &item, &std::unique_ptr<ktl_script_item_t>::get);
    // Moved out before the erase, which would otherwise destroy the item. Its `script` pointer is
    // left as it was.
    auto taken = std::move(*place);
    siblings.erase(place);
    taken->parent = nullptr;
    return taken;
}

std::vector<std::unique_ptr<ktl_script_item_t>> ktl_script_item_unlink_all(ktl_script_item_t &item) {
    std::vector<std::unique_ptr<ktl_script_item_t>> lone;
    dissolve(item, lone);
    return lone;
}

void ktl_script_item_foreach(ktl_script_item_t &item, const std::function<void(ktl_script_item_t &)> &func) {
    // Runs before the children are looked at, so children that `func` adds to the item are visited
    // too. It must not free the item it is given, whose children are read next; if it unlinks that
    // item, the following sibling moves into its index and is skipped.
    func(item);
    for (std::size_t i = 0; i < item.children.size(); i++)
        ktl_script_item_foreach(*item.children[i], func);
}

void ktl_script_item_debug_info() {
    // Read once so that both lines agree: 120 made and 100 freed give "120:100" and 20.
    int made = items_made, freed = items_freed;
    for (const std::string &line : {ktl::format("item alloc:free %i:%i", made, freed),
                                    ktl::format("item alloc-free %i", made - freed)}) {
        LogPrint(1, "ktl_script_item_debug_info: %s\n", line.c_str());
        dbg_printf("ktl_script_item_debug_info: %s\n", line.c_str());
    }
}

ktl_script_item_t *ktl_script_search_item(ktl_script_item_t *item, cstr id, int verbose) {
    if (!item)
        return nullptr;
    if (verbose)
        scr_print("ktl_script_search_item: %p >%s<\n", static_cast<void *>(item), id.c_str());
    // Checked before the children, so of several items with the same id the one that comes first
    // in the source wins.
    if (cstr(item->id) == id)
        return item;
    for (auto &child : item->children)
        if (auto *found = ktl_script_search_item(child.get(), id, verbose))
            return found;
    return nullptr;
}

ktl_script_item_t *ktl_script_search_prototype(const ktl_script_item_t *root, cstr id) {
    if (!root)
        return nullptr;
    auto found = std::ranges::find_if(root->children, [&](auto &child) { return cstr(child->id) == id; });
    return found != root->children.end() ? found->get() : nullptr;
}

ktl_script_item_t *ktl_script_item_search_parent_by_id(ktl_script_item_t *item, cstr id) {
    return search_upwards(item, &ktl_script_item_t::id, id);
}

ktl_script_item_t *ktl_script_item_search_parent_by_type(ktl_script_item_t *item, cstr element) {
    return search_upwards(item, &ktl_script_item_t::element, element);
}

GtkWidget *ktl_script_item_search_widget_by_id(ktl_script_item_t *item, cstr id) {
    auto *found = ktl_script_search_item(item, id);
    // Also null for an item that is found but whose widget has not been built.
    return found ? found->widget : nullptr;
}

void ktl_script_item_add_attr(ktl_script_item_t &item, int typ, cstr id, cstr val) {
    auto copy = val.not_empty(); // it may be the value of one of this item's attributes
    item_attr_t &attr = find_or_add(item, id);
    // The entry's place in the source stays. Texts of an earlier translation stay as well, but
    // ktl_script_get_lingo passes over them unless the new type is LINGO.
    attr.type = typ;
    attr.val = std::move(copy);
}

void ktl_script_item_add_lingo(ktl_script_item_t &item, cstr id, cstr info, cstr group, cstr text) {
    // Complete before the entry is looked up, since the arguments may point into this item's
    // attributes, which find_or_add can move and the assignment overwrites.
    item_attr_t lingo{.type = KTL_SCRIPT_ATTR_TYP_LINGO,
                      .id = id.str(),
                      .val = text.not_empty(),
                      .la_info = info.str(),
                      .la_group = group.str(),
                      .la_string = text.str()};
    item_attr_t &attr = find_or_add(item, id);
    // Saves the place in the source, which replacing the whole entry would lose.
    lingo.info = attr.info;
    attr = std::move(lingo);
}

void ktl_script_set_int(ktl_script_item_t &item, cstr id, int val) {
    find_or_add(item, id).val = std::to_string(val);
}

const item_attr_t *ktl_script_get_attr(const ktl_script_item_t &item, cstr id) {
    auto found =
        std::ranges::find_if(item.attr, [&](const item_attr_t &attr) { return cstr(attr.id) == id; });
    return found != item.attr.end() ? &*found : nullptr;
}

std::optional<std::string> ktl_script_get_str(const ktl_script_item_t &item, cstr id) {
    const item_attr_t *attr = ktl_script_get_attr(item, id);
    // Keeps a missing attribute apart from an empty one: missing gives none, empty gives "".
    // Defaults therefore apply to missing attributes only.
    return attr ? std::optional(attr->val.value_or("")) : std::nullopt;
}

std::string ktl_script_get_str(const ktl_script_item_t &item, cstr id, cstr otherwise) {
    return ktl_script_get_str(item, id).value_or(otherwise.str());
}

std::optional<int> ktl_script_get_int(const ktl_script_item_t &item, cstr id) {
    auto text = ktl_script_get_str(item, id);
    // Text without a number is 0 and not none, so "expand" set to "" reads 0 even where the
    // default is 1.
    return text ? std::optional(ktl::read_c_int(text, 10).value_or(0)) : std::nullopt;
}

int ktl_script_get_int(const ktl_script_item_t &item, cstr id, int otherwise) {
    return ktl_script_get_int(item, id).value_or(otherwise);
}

std::optional<std::uint32_t> ktl_script_get_uint(const ktl_script_item_t &item, cstr id) {
    auto text = ktl_script_get_str(item, id);
    // Read in 64 bits and then cut to 32, so 4294967295 arrives whole, -1 becomes the same value,
    // and 4294967296 becomes 0.
    return text ? std::optional(std::uint32_t(std::strtoll(text->c_str(), nullptr, 10))) : std::nullopt;
}

std::optional<double> ktl_script_get_double(const ktl_script_item_t &item, cstr id) {
    auto text = ktl_script_get_str(item, id);
    return text ? std::optional(tvk_atof(text)) : std::nullopt;
}

std::optional<ktl_script_lingo_t> ktl_script_get_lingo(const ktl_script_item_t &item, cstr id) {
    const item_attr_t *attr = ktl_script_get_attr(item, id);
    if (!attr)
        return std::nullopt;
    if (attr->type == KTL_SCRIPT_ATTR_TYP_LINGO)
        return ktl_script_lingo_t{attr->la_group, attr->la_string};
    return ktl_script_lingo_t{std::nullopt, attr->val.value_or("")};
}

std::optional<ktl_script_size_t> ktl_script_get_wh(const ktl_script_item_t &item) {
    auto width = ktl_script_get_int(item, "width"), height = ktl_script_get_int(item, "height");
    // One of the two is enough: "width" 200 alone gives 200 by -1.
    if (!width && !height)
        return std::nullopt;
    return ktl_script_size_t{width.value_or(-1), height.value_or(-1)};
}

ktl_script_box_prop_t ktl_script_get_box_prop(const ktl_script_item_t &item,
                                              ktl_script_box_prop_t otherwise) {
    // Each value falls back by itself: "expand" 1 alone, with a default of 0, 1, 2, gives 1, 1, 2.
    return {ktl_script_get_int(item, "expand", otherwise.expand),
            ktl_script_get_int(item, "fill", otherwise.fill),
            ktl_script_get_int(item, "padding", otherwise.padding)};
}
