#include "cfg/ktl_cfg_text.h"

#include "base/core/log.h"
#include "base/text/lingo.h"

#include <string_view>

namespace {

// Longer names in an id are cut.
constexpr std::size_t max_name_length = 128;

enum class lookup {
    any,       // a deleted item too, when no other has its name
    live,      // as if deleted items were gone
    make,      // as any, and makes what is missing: in a deleted group it is deleted with it
    make_live, // as live, and makes what is missing
};

ktl_cfg_handle_t find(const ktl_cfg_item_t &group, std::string_view name, lookup how) {
    ktl_cfg_handle_t deleted = nullptr;
    for (const std::unique_ptr<ktl_cfg_item_t> &item : group.items) {
        if (item->id != name)
            continue;
        if (!item->deleted)
            return item.get();
        if (!deleted)
            deleted = item.get();
    }
    return how == lookup::any || how == lookup::make ? deleted : nullptr;
}

bool is_group(const ktl_cfg_item_t *item) {
    return item && item->typ == KTL_CFG_TYP_GROUP;
}

ktl_cfg_handle_t resolve(ktl_cfg_handle_t group, cstr id, lookup how) {
    if (!is_group(group) || id.empty())
        return nullptr;
    bool make = how == lookup::make || how == lookup::make_live;
    for (std::string_view rest = id.view();;) {
        std::size_t dot = rest.find('.');
        std::string_view name = rest.substr(0, dot).substr(0, max_name_length);
        ktl_cfg_handle_t item = find(*group, name, how);
        if (!item && make)
            item = ktl_cfg_append(*group, KTL_CFG_TYP_VOID, std::string(name));
        if (!item || dot == rest.npos)
            return item;
        if (item->typ == KTL_CFG_TYP_VOID && make)
            item->typ = KTL_CFG_TYP_GROUP;
        if (!is_group(item))
            return nullptr;
        group = item;
        rest.remove_prefix(dot + 1);
    }
}

bool is_text(int typ) {
    return typ == KTL_CFG_TYP_STRING || typ == KTL_CFG_TYP_CRYPT;
}

bool is_integer(int typ) {
    return typ >= KTL_CFG_TYP_INT && typ <= KTL_CFG_TYP_UINT64;
}

std::int64_t cut_to_width(int typ, std::int64_t number) {
    switch (typ) {
    case KTL_CFG_TYP_CHAR:
        return char(number);
    case KTL_CFG_TYP_INT:
        return std::int32_t(number);
    case KTL_CFG_TYP_UINT:
        return std::uint32_t(number);
    default:
        return number;
    }
}

// Whether an item of the one type may become one of the other by a new value.
bool can_become(int typ, int wanted) {
    auto is_32_bit = [](int t) { return t == KTL_CFG_TYP_INT || t == KTL_CFG_TYP_UINT; };
    return typ == wanted || typ == KTL_CFG_TYP_VOID || (is_32_bit(typ) && is_32_bit(wanted))
           || (typ == KTL_CFG_TYP_STRING && wanted == KTL_CFG_TYP_CRYPT);
}

bool can_be_read_as(int typ, int wanted) {
    return typ == wanted || (is_integer(typ) && is_integer(wanted))
           || (typ == KTL_CFG_TYP_STRING && wanted == KTL_CFG_TYP_CRYPT)
           || (typ == KTL_CFG_TYP_LINGO && wanted == KTL_CFG_TYP_STRING);
}

bool value_fits(int typ, const ktl_cfg_value_t &value) {
    if (is_integer(typ) || typ == KTL_CFG_TYP_CHAR)
        return std::holds_alternative<std::int64_t>(value);
    if (typ == KTL_CFG_TYP_DOUBLE)
        return std::holds_alternative<double>(value);
    return !is_text(typ) || std::holds_alternative<std::string>(value);
}

ktl_cfg_value_t text_value(cstr text) {
    return text.none() ? ktl_cfg_value_t() : text.str();
}

std::int64_t get_integer(ktl_cfg_handle_t handle, cstr id, int typ, std::int64_t otherwise) {
    ktl_cfg_value_t value;
    ktl_cfg_id_get(handle, id, typ, value, otherwise);
    return std::get<std::int64_t>(value);
}

std::string get_text(ktl_cfg_handle_t handle, cstr id, int typ, cstr otherwise) {
    ktl_cfg_value_t value;
    ktl_cfg_id_get(handle, id, typ, value, text_value(otherwise));
    const std::string *text = std::get_if<std::string>(&value);
    return text ? *text : "";
}

// The items of a group that are not deleted. By index: the function may add items.
int walk(const char *caller, ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func) {
    ktl_cfg_handle_t group = id.none() ? handle : ktl_cfg_search_item(handle, id);
    if (!group) {
        LogPrint(1, "%s: no group >%s<\n", caller, id.c_str());
        return KTL_CFG_ERR_GROUP_MISSING;
    }
    if (!is_group(group))
        return KTL_CFG_ERR_NO_GROUP;
    for (std::size_t i = 0; i < group->items.size(); i++) {
        if (!group->items[i]->deleted)
            func(group->items[i].get());
    }
    return KTL_CFG_OK;
}

} // namespace

ktl_cfg_handle_t ktl_cfg_append(ktl_cfg_item_t &group, int typ, std::string name) {
    auto item = std::make_unique<ktl_cfg_item_t>();
    item->typ = typ;
    item->id = std::move(name);
    return group.items.emplace_back(std::move(item)).get();
}

ktl_cfg_handle_t ktl_cfg_search_item(ktl_cfg_handle_t handle, cstr id) {
    return resolve(handle, id, lookup::any);
}

ktl_cfg_handle_t ktl_cfg_get_handle(ktl_cfg_handle_t handle, cstr id) {
    return resolve(handle, id, lookup::make);
}

ktl_cfg_handle_t ktl_cfg_add_group(ktl_cfg_handle_t handle, cstr id) {
    return ktl_cfg_add_handle(handle, id, KTL_CFG_TYP_GROUP);
}

ktl_cfg_handle_t ktl_cfg_get_add_group(ktl_cfg_handle_t handle, cstr id) {
    ktl_cfg_handle_t item = resolve(handle, id, lookup::live);
    return item ? item : ktl_cfg_add_group(handle, id);
}

ktl_cfg_handle_t ktl_cfg_add_handle(ktl_cfg_handle_t handle, cstr id, int typ) {
    if (resolve(handle, id, lookup::live))
        return nullptr;
    ktl_cfg_handle_t item = resolve(handle, id, lookup::make_live);
    if (item)
        item->typ = typ;
    return item;
}

int ktl_cfg_delete_item_by_id(ktl_cfg_handle_t handle, cstr id) {
    ktl_cfg_handle_t item = ktl_cfg_search_item(handle, id);
    if (!item)
        return KTL_CFG_ERR_NO_HANDLE;
    item->deleted = 1;
    return KTL_CFG_OK;
}

ktl_cfg_handle_t ktl_cfg_search_child(ktl_cfg_handle_t group, cstr name) {
    return is_group(group) ? find(*group, name.view(), lookup::live) : nullptr;
}

ktl_cfg_handle_t ktl_cfg_add_child(ktl_cfg_handle_t group, cstr name, int typ) {
    if (!is_group(group) || ktl_cfg_search_child(group, name))
        return nullptr;
    return ktl_cfg_append(*group, typ, name.str());
}

mask_t ktl_cfg_get_mask(ktl_cfg_handle_t item) {
    return item ? item->mask : 0;
}

int ktl_cfg_set_mask(ktl_cfg_handle_t item, mask_t bits) {
    if (!item)
        return 1;
    item->mask |= bits;
    return 0;
}

int ktl_cfg_clr_mask(ktl_cfg_handle_t item, mask_t bits) {
    if (!item)
        return 1;
    item->mask &= ~bits;
    return 0;
}

int ktl_cfg_id_get_int(ktl_cfg_handle_t handle, cstr id, int otherwise) {
    return int(get_integer(handle, id, KTL_CFG_TYP_INT, otherwise));
}

std::uint32_t ktl_cfg_id_get_uint(ktl_cfg_handle_t handle, cstr id, std::uint32_t otherwise) {
    return std::uint32_t(get_integer(handle, id, KTL_CFG_TYP_UINT, otherwise));
}

std::int64_t ktl_cfg_id_get_int64(ktl_cfg_handle_t handle, cstr id, std::int64_t otherwise) {
    return get_integer(handle, id, KTL_CFG_TYP_INT64, otherwise);
}

std::uint64_t ktl_cfg_id_get_uint64(ktl_cfg_handle_t handle, cstr id, std::uint64_t otherwise) {
    return std::uint64_t(get_integer(handle, id, KTL_CFG_TYP_UINT64, std::int64_t(otherwise)));
}

std::string ktl_cfg_id_get_str(ktl_cfg_handle_t handle, cstr id, cstr otherwise) {
    return get_text(handle, id, KTL_CFG_TYP_STRING, otherwise);
}

std::string ktl_cfg_id_get_crypt(ktl_cfg_handle_t handle, cstr id, cstr otherwise) {
    return get_text(handle, id, KTL_CFG_TYP_CRYPT, otherwise);
}

int ktl_cfg_id_get_enabled(ktl_cfg_handle_t handle, cstr id, int otherwise) {
    ktl_cfg_handle_t item = ktl_cfg_get_handle(handle, id);
    if (item && item->typ == KTL_CFG_TYP_ENABLE)
        return 1;
    if (item && item->typ == KTL_CFG_TYP_DISABLE)
        return 0;
    return otherwise;
}

std::optional<ktl_cfg_lingo_t> ktl_cfg_id_get_lingo(ktl_cfg_handle_t handle, cstr id) {
    ktl_cfg_handle_t item = ktl_cfg_search_item(handle, id);
    const auto *lingo = item ? std::get_if<ktl_cfg_lingo_t>(&item->data) : nullptr;
    return lingo ? std::optional(*lingo) : std::nullopt;
}

int ktl_cfg_id_get(ktl_cfg_handle_t handle, cstr id, int typ, ktl_cfg_value_t &value,
                   const ktl_cfg_value_t &otherwise) {
    if (ktl_cfg_handle_t item = ktl_cfg_get_handle(handle, id))
        return ktl_cfg_get(item, typ, value, otherwise);
    LogPrint(1, "ktl_cfg_id_get: WARNING no handle >%s<\n", id.c_str());
    value = otherwise;
    return KTL_CFG_ERR_NO_HANDLE;
}

int ktl_cfg_get(ktl_cfg_handle_t item, int typ, ktl_cfg_value_t &value, const ktl_cfg_value_t &otherwise) {
    value = otherwise;
    if (!item) {
        LogPrint(1, "ktl_cfg_get: ERROR no handle\n");
        return KTL_CFG_ERR_NULL;
    }
    if (item->typ == KTL_CFG_TYP_VOID)
        ktl_cfg_set(item, typ, otherwise);
    if (!can_be_read_as(item->typ, typ)) {
        if (item->id.empty())
            LogPrint(1, "ktl_cfg_get: wrong typ %d:%d\n", item->typ, typ);
        else
            LogPrint(1, "ktl_cfg_get: >%s< wrong typ %d:%d\n", item->id.c_str(), item->typ, typ);
        return KTL_CFG_ERR_TYP;
    }
    if (std::holds_alternative<std::monostate>(item->data))
        return std::holds_alternative<std::monostate>(otherwise) ? KTL_CFG_ERR_NO_VALUE : KTL_CFG_OK;

    if (const auto *lingo = std::get_if<ktl_cfg_lingo_t>(&item->data))
        value = lingo_get_string(lingo->group.c_str(), lingo->string.c_str());
    else if (const auto *number = std::get_if<std::int64_t>(&item->data))
        value = cut_to_width(typ, *number);
    else
        value = item->data;
    // A password that somebody typed into the file as a string is scrambled from the next write on.
    if (typ == KTL_CFG_TYP_CRYPT)
        item->typ = typ;
    return KTL_CFG_OK;
}

int ktl_cfg_id_set_int(ktl_cfg_handle_t handle, cstr id, int value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_INT, value);
}

int ktl_cfg_id_set_uint(ktl_cfg_handle_t handle, cstr id, std::uint32_t value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_UINT, value);
}

int ktl_cfg_id_set_int64(ktl_cfg_handle_t handle, cstr id, std::int64_t value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_INT64, value);
}

int ktl_cfg_id_set_uint64(ktl_cfg_handle_t handle, cstr id, std::uint64_t value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_UINT64, std::int64_t(value));
}

int ktl_cfg_id_set_str(ktl_cfg_handle_t handle, cstr id, cstr value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_STRING, text_value(value));
}

int ktl_cfg_id_set_crypt(ktl_cfg_handle_t handle, cstr id, cstr value) {
    return ktl_cfg_id_set(handle, id, KTL_CFG_TYP_CRYPT, text_value(value));
}

int ktl_cfg_id_set_lingo(ktl_cfg_handle_t handle, cstr id, cstr info, cstr group, cstr text) {
    ktl_cfg_handle_t item = resolve(handle, id, lookup::make_live);
    if (!item)
        return KTL_CFG_ERR_NO_HANDLE;
    item->typ = KTL_CFG_TYP_LINGO;
    item->data = ktl_cfg_lingo_t{info.str(), group.str(), text.str()};
    item->items.clear();
    return KTL_CFG_OK;
}

int ktl_cfg_id_set(ktl_cfg_handle_t handle, cstr id, int typ, const ktl_cfg_value_t &value) {
    if (handle && !is_group(handle))
        return KTL_CFG_ERR_NO_GROUP;
    if (ktl_cfg_handle_t item = resolve(handle, id, lookup::make_live))
        return ktl_cfg_set(item, typ, value);
    LogPrint(1, "ktl_cfg_id_set: WARNING no handle >%s<\n", id.c_str());
    return KTL_CFG_ERR_NO_HANDLE;
}

int ktl_cfg_set(ktl_cfg_handle_t item, int typ, const ktl_cfg_value_t &value) {
    if (!item) {
        LogPrint(1, "ktl_cfg_set: WARNING no handle\n");
        return KTL_CFG_ERR_NULL;
    }
    bool given = !std::holds_alternative<std::monostate>(value);
    if (!can_become(item->typ, typ) || (given && !value_fits(typ, value))) {
        LogPrint(1, "ktl_cfg_set: WARNING wrong typ %d:%d\n", item->typ, typ);
        return KTL_CFG_ERR_TYP;
    }
    item->typ = typ;
    // Without a value a text loses its own, and a number keeps it or begins with 0.
    const ktl_cfg_value_t &source = given ? value : item->data;
    if (is_integer(typ) || typ == KTL_CFG_TYP_CHAR) {
        const auto *number = std::get_if<std::int64_t>(&source);
        item->data = cut_to_width(typ, number ? *number : 0);
    } else if (typ == KTL_CFG_TYP_DOUBLE) {
        const auto *number = std::get_if<double>(&source);
        item->data = number ? *number : 0.0;
    } else if (is_text(typ)) {
        item->data = value;
    }
    return KTL_CFG_OK;
}

int ktl_cfg_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func) {
    ktl_cfg_handle_t start = handle;
    if (!id.none())
        start = is_group(handle) ? find(*handle, id.view(), lookup::any) : nullptr;
    if (!is_group(start))
        return KTL_CFG_OK;
    return walk("ktl_cfg_foreach", start, nullptr, [&](ktl_cfg_handle_t item) {
        func(item);
        ktl_cfg_foreach(item, nullptr, func);
    });
}

int ktl_cfg_var_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func) {
    return walk("ktl_cfg_var_foreach", handle, id, [&](ktl_cfg_handle_t item) {
        if (!is_group(item))
            func(item);
    });
}

int ktl_cfg_group_foreach(ktl_cfg_handle_t handle, cstr id, const ktl_cfg_func &func) {
    return walk("ktl_cfg_group_foreach", handle, id, [&](ktl_cfg_handle_t item) {
        if (is_group(item))
            func(item);
    });
}

int ktl_cfg_group_count(ktl_cfg_handle_t handle, cstr id) {
    int count = 0;
    int code = walk("ktl_cfg_group_count", handle, id, [&](ktl_cfg_handle_t) { count++; });
    return code == KTL_CFG_ERR_NO_GROUP ? code : count;
}

void ktl_cfg_print_typ(ktl_cfg_handle_t item, std::FILE *fp) {
    static const char *const names[] = {"VOID",   "CHAR",   "INT",   "UINT",  "INT64", "UINT64",
                                        "STRING", "DOUBLE", "GROUP", "CRYPT", "LINGO"};
    int typ = item ? item->typ : -1;
    if (typ >= KTL_CFG_TYP_VOID && typ <= KTL_CFG_TYP_LINGO)
        std::fprintf(fp, "ktl cfg typ: KTL_CFG_TYP_%s\n", names[typ]);
    else
        std::fprintf(fp, "ktl cfg typ: KTL_CFG_TYP_UNKNOW %d\n", typ);
}
