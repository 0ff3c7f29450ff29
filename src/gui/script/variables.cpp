/*
 * Keeps the typed, named variables of a script in script.vars. An entry is declared first; after
 * that a pointer can be stored in it and fetched again by name and type, and storing one calls the
 * update functions registered on the entry. Lookups go by id, and the type is then compared as
 * text, with a mismatch reported. The stored pointers are untyped, and nothing here frees them.
 */
#include "gui/script/script.h"

#include <algorithm>

namespace {

// An empty id matches nothing, so an entry declared with an empty id is never found again.
bool is_named(const ktl_script_var_entry_t &var, cstr id) {
    return !id.empty() && var.id == id.view();
}

// Of several entries with one name the first declared wins. The pointer leads into the vector, so
// it holds only until the next ktl_script_var_add().
ktl_script_var_entry_t *first_named(ktl_script_t &script, cstr id) {
    auto found = std::ranges::find_if(script.vars, [&](auto &var) { return is_named(var, id); });
    return found != script.vars.end() ? &*found : nullptr;
}

// Warns when it has not.
bool has_type(const ktl_script_var_entry_t &var, cstr type) {
    if (var.type == type.view())
        return true;
    scr_print("WARNING: wrong type var >%s< typ >%s:%s<\n", var.id.c_str(), var.type.c_str(), type.c_str());
    return false;
}

const void *address(cstr text) {
    return text.none() ? nullptr : text.c_str();
}

} // namespace

// Does not look for an earlier entry of that name: a second declaration adds a second entry.
void ktl_script_var_add(ktl_script_t &script, cstr type, cstr id) {
    script.vars.push_back({.type = type.empty() ? "unknown-type" : type.str(), .id = id.str()});
}

int ktl_script_var_set(ktl_script_t *script, cstr type, cstr id, void *value) {
    if (!script || type.none() || id.none()) {
        ktl_script_printf_error(script, "ERROR: NULL ptr script=%p id=%p typ=%p\n",
                                static_cast<void *>(script), address(id), address(type));
        return 1;
    }
    for (ktl_script_var_entry_t &var : script->vars) {
        // An entry with the right name but another type is passed over with a warning. With x
        // declared as "int" and then as "char", setting x as "char" reaches the second entry.
        if (!is_named(var, id) || !has_type(var, type))
            continue;
        // Stored before the calls, so that a function which reads the variable gets the new
        // pointer. The calls pass value and not var.ptr, since a declaration made by one of them
        // can move the vector and leave var dangling.
        var.ptr = value;
        // A copy: the functions may declare variables and come and go.
        for (const ktl_script_var_update_t &update : std::vector(var.update))
            update.func(update.item, value, update.data);
        return 0;
    }
    ktl_script_printf_error(script, "ERROR: set var >%s< typ >%s< not found\n", id.c_str(), type.c_str());
    return 1;
}

void *ktl_script_var_get(ktl_script_t *script, cstr type, cstr id) {
    if (!script || id.none()) {
        scr_print("WARNING: script_var_get: script=%p id=%p\n", static_cast<void *>(script), address(id));
        return nullptr;
    }
    // Looks at the first entry of that name only; if its type differs, the result is null even if
    // a later entry would fit.
    if (const auto *var = first_named(*script, id))
        return has_type(*var, type) ? var->ptr : nullptr;
    ktl_script_printf_error(script, "ERROR: get var >%s< typ >%s< not found\n", id.c_str(), type.c_str());
    return nullptr;
}

int ktl_script_var_check(ktl_script_t &script, cstr type, cstr id) {
    const auto *var = first_named(script, id);
    if (id.none())
        ktl_script_printf_error(&script, "ERROR: var check: no id\n");
    else if (!var)
        scr_print("WARNING: var >%s< typ >%s< not found\n", id.c_str(), type.c_str());
    else if (var->type != type.view())
        ktl_script_printf_error(&script, "ERROR: var >%s< typ >%s:%s< wrong type\n", id.c_str(),
                                var->type.c_str(), type.c_str());
    else
        return 0;
    return 1;
}

int ktl_script_var_add_update_func(ktl_script_t &script, cstr type, cstr id, ktl_script_var_func func,
                                   ktl_script_item_t *item, void *data) {
    if (id.none()) {
        scr_print("WARNING: script_var_add_update_func: no id\n");
        return 0;
    }
    auto *var = first_named(script, id);
    if (!var) {
        scr_print("WARNING: script_var_add_update_func: not found ->%s<\n", id.c_str());
        return 1;
    }
    // A wrong type only warns; the function is registered all the same.
    has_type(*var, type);
    var->update.push_back({func, item, data});
    return 0;
}

int ktl_script_var_rem_update_func(ktl_script_t &script, cstr type, cstr id, ktl_script_var_func func,
                                   ktl_script_item_t *item, void *data) {
    if (id.none()) {
        scr_print("WARNING: script_var_rem_update_func: no id\n");
        return 0;
    }
    auto *var = first_named(script, id);
    if (!var)
        return 1;
    has_type(*var, type);
    // Erases one match, so what was added twice has to be removed twice. A function that was not
    // registered also gives 0.
    if (auto found = std::ranges::find(var->update, ktl_script_var_update_t{func, item, data});
        found != var->update.end())
        var->update.erase(found);
    return 0;
}
