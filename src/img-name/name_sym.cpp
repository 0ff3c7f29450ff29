#include "img-name/name_sym.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "img-name/name.h"

#include <atomic>

namespace {

std::atomic<int> symbols_made, symbols_released;

// In the order in which their groups are read.
constexpr std::pair<std::uint32_t, const char *> storage_classes[] = {{NAME_SYM_TRANSIENT, "transient"},
                                                                      {NAME_SYM_PERSISTENT, "persistent"},
                                                                      {NAME_SYM_LOCAL, "local"},
                                                                      {NAME_SYM_EVOLVING, "evolving"},
                                                                      {NAME_SYM_PREVIOUS, "previous"}};

const char *class_word(std::uint32_t flags) {
    return flags & NAME_SYM_PREVIOUS     ? "previous"
           : flags & NAME_SYM_EVOLVING   ? "evolving"
           : flags & NAME_SYM_PERSISTENT ? "persistent"
           : flags & NAME_SYM_TRANSIENT  ? "transient"
           : flags & NAME_SYM_LOCAL      ? "local"
                                         : " ";
}

std::string class_group(cstr group, const char *word) {
    return group.empty() ? word : group.str() + "." + word;
}

bool is_selected(const name_sym_t &sym, std::uint32_t mask) {
    return sym.flags & mask
           && (sym.typ == NAME_SYM_TYP_INT || sym.typ == NAME_SYM_TYP_STR || sym.typ == NAME_SYM_TYP_PTR);
}

int type_of(const name_value_t &value) {
    constexpr int types[] = {NAME_SYM_TYP_INT, NAME_SYM_TYP_STR, NAME_SYM_TYP_PTR};
    return types[value.index()];
}

void trace(const name_t &name, const char *what, const name_sym_t &sym) {
    if (name.debug_flag & NAME_DEBUG_SYMBOLS) {
        std::printf("%s ", what);
        name_sym_print_sym(sym);
    }
}

std::string wrong_type_line(int place, const name_sym_t &sym, int typ) {
    return ktl::format("ERROR symbol(%d): %s \"%s\" %d:%d\n", place,
                       lingo_get_string("name", "wrong symbol typ"), sym.key.c_str(), sym.typ, typ);
}

// The symbol that can take a value of this type, or null after a report.
name_sym_t *find_typed(name_t &name, cstr key, int typ, int &code) {
    name_sym_t *sym = name_sym_get(name, key);
    code = !sym ? NAME_ERR_UNKNOWN_SYMBOL : sym->typ != typ ? NAME_ERR_WRONG_SYMBOL_TYPE : NAME_ERR_NONE;
    if (!sym)
        name_error_printf(name, "ERROR symbol: %s \"%s\"\n", lingo_get_string("name", "unknown symbol"),
                          key.c_str());
    else if (code)
        name.pr_error(wrong_type_line(1, *sym, typ));
    return code ? nullptr : sym;
}

void copy_values(const name_t &src, name_t &dst, std::uint32_t mask, bool start_values) {
    for (const name_sym_t &from : src.symbols) {
        int code = 0;
        if (name_sym_t *to = is_selected(from, mask) ? find_typed(dst, from.key, from.typ, code) : nullptr) {
            to->val = start_values ? from.default_val : from.val;
            to->text = start_values ? "" : from.text;
        }
    }
}

} // namespace

name_symtab_t::~name_symtab_t() {
    symbols_released += int(list_.size());
}

name_sym_t *name_symtab_t::find(std::string_view key) const {
    auto found = by_key_.find(key);
    return found == by_key_.end() ? nullptr : found->second;
}

name_sym_t &name_symtab_t::append(name_sym_t sym) {
    name_sym_t &kept = list_.emplace_back(std::move(sym));
    by_key_.emplace(kept.key, &kept);
    symbols_made++;
    return kept;
}

name_sym_t *name_sym_get(const name_t &name, cstr key) {
    return name.symbols.find(key.view());
}

std::optional<int> name_sym_get_int(const name_t &name, cstr key) {
    const name_sym_t *sym = name_sym_get(name, key);
    return sym && sym->typ == NAME_SYM_TYP_INT ? std::optional(int(sym->val)) : std::nullopt;
}

std::optional<std::string> name_sym_get_str(const name_t &name, cstr key) {
    const name_sym_t *sym = name_sym_get(name, key);
    return sym && sym->typ == NAME_SYM_TYP_STR ? std::optional(sym->text) : std::nullopt;
}

std::optional<name_value_t> name_sym_value(const name_sym_t &sym) {
    switch (sym.typ) {
    case NAME_SYM_TYP_INT:
        return int(sym.val);
    case NAME_SYM_TYP_STR:
        return sym.text;
    case NAME_SYM_TYP_PTR:
        return sym.stream;
    default:
        return std::nullopt;
    }
}

void name_sym_assign(name_sym_t &sym, name_value_t value) {
    sym.typ = type_of(value);
    sym.val = 0;
    sym.text.clear();
    if (const int *number = std::get_if<int>(&value)) {
        sym.val = name_val_t(*number);
    } else if (std::string *text = std::get_if<std::string>(&value)) {
        sym.text = std::move(*text);
    } else {
        sym.stream = std::get<std::FILE *>(value);
        sym.val = reinterpret_cast<std::uintptr_t>(sym.stream);
    }
}

int name_sym_set(name_t &name, name_sym_t *sym, name_value_t value) {
    if (!sym) {
        LogPrint(1, "name_sym_set: INFO symbol: %s\n", lingo_get_string("name", "sym null ptr"));
        return NAME_ERR_UNKNOWN_SYMBOL;
    }
    if (sym->typ == NAME_SYM_TYP_C_FUNC)
        return NAME_ERR_NONE;
    if (int typ = type_of(value); typ != sym->typ) {
        std::string line = wrong_type_line(2, *sym, typ);
        name.pr_error(line);
        LogPrint(1, "name_sym_set: %d:%d  %s", sym->typ, typ, line.c_str());
        return NAME_ERR_WRONG_SYMBOL_TYPE;
    }
    name_sym_assign(*sym, std::move(value));
    trace(name, "name_sym_set", *sym);
    return NAME_ERR_NONE;
}

int name_sym_put_val(name_t &name, cstr key, name_value_t value) {
    int code = 0;
    name_sym_t *sym = find_typed(name, key, type_of(value), code);
    return sym ? name_sym_set(name, sym, std::move(value)) : code;
}

int name_sym_add_put_val(name_t &name, cstr key, name_value_t value, std::uint32_t flags) {
    if (name_sym_t *known = name_sym_get(name, key))
        return name_sym_set(name, known, std::move(value));
    name_sym_t sym{.flags = flags, .key = key.str()};
    name_sym_assign(sym, std::move(value));
    return name_sym_add(name, std::move(sym));
}

int name_sym_set_str(name_sym_t *sym, cstr text) {
    if (!sym) {
        LogPrint(1, "name_sym_set_str: ERROR null ptr\n");
        return 1;
    }
    if (sym->typ == NAME_SYM_TYP_STR)
        sym->text = text.str();
    else
        LogPrint(1, "name_sym_set_str: ERROR wrong data typ\n");
    return 0;
}

int name_sym_add(name_t &name, name_sym_t sym) {
    sym.default_val = sym.val;
    sym.default_text = sym.text;
    name_sym_t *known = name_sym_get(name, sym.key);
    if (!known) {
        trace(name, "name_sym_new", name.symbols.append(std::move(sym)));
        return NAME_ERR_NONE;
    }
    // Declaring a function that is there says nothing new, and must not take its code away.
    if (sym.flags & NAME_SYM_PROTOTYPE && sym.typ == NAME_SYM_TYP_FUNC
        && (known->typ == NAME_SYM_TYP_FUNC || known->typ == NAME_SYM_TYP_C_FUNC))
        return NAME_ERR_NONE;

    const bool fills_declaration = known->flags & NAME_SYM_PROTOTYPE && sym.typ > NAME_SYM_TYP_INT;
    if (fills_declaration) {
        known->flags = sym.flags;
        known->typ = sym.typ;
        known->default_val = sym.val;
        known->default_text = sym.text;
    } else if (known->typ != sym.typ) {
        name.pr_error(wrong_type_line(1, *known, sym.typ));
        return NAME_ERR_WRONG_SYMBOL_TYPE;
    } else if (global_prop.tvk_mode & 1) {
        name_error_printf(name, "INFO symbol: %s \"%s\"\n", lingo_get_string("name", "duplicate symbol "),
                          sym.key.c_str());
    }
    known->val = sym.val;
    known->text = std::move(sym.text);
    trace(name, "name_sym_set", *known);
    return fills_declaration ? NAME_ERR_NONE : NAME_ERR_DUP_SYMBOL;
}

int name_sym_check_unresolved(name_t &name) {
    int count = 0;
    for (const name_sym_t &sym : name.symbols) {
        if (sym.flags & NAME_SYM_PROTOTYPE && sym.used) {
            LogPrint(1, "name_sym_check_resolved: ERROR >%s< unresolved symbol\n", sym.key.c_str());
            name_error_printf(name, "Unresolved referenz >%s<\n", sym.key.c_str());
            count++;
        }
    }
    return count;
}

void name_sym_copy_values(const name_t &src, name_t &dst, std::uint32_t mask) {
    const void *from = &src, *to = &dst;
    LogPrint(1, "name_sym_copy_values entry src %p dst %p\n", from, to);
    copy_values(src, dst, mask, false);
    LogPrint(1, "name_sym_copy_values exit  src %p dst %p\n", from, to);
}

void name_sym_copy_default_values(const name_t &src, name_t &dst, std::uint32_t mask) {
    copy_values(src, dst, mask, true);
}

void name_sym_default_values(name_t &name, std::uint32_t mask) {
    copy_values(name, name, mask, true);
}

int ktl_cfg_values_to_symtab(ktl_cfg_t *ktl_cfg, cstr group, name_t &name, std::uint32_t storage_class) {
    if (!ktl_cfg) {
        LogPrint(1, "ktl_cfg_values_to_symtab: NNULL ptr %p:%p\n", nullptr, static_cast<void *>(&name));
        return 0;
    }
    auto take = [&](ktl_cfg_handle_t item) {
        const auto *number = std::get_if<std::int64_t>(&item->data);
        const auto *text = std::get_if<std::string>(&item->data);
        if (item->typ == KTL_CFG_TYP_INT || item->typ == KTL_CFG_TYP_UINT)
            name_sym_put_val(name, item->id, number ? int(*number) : 0);
        else if (item->typ == KTL_CFG_TYP_STRING)
            name_sym_put_val(name, item->id, text ? *text : "");
    };
    if (storage_class == 0)
        return ktl_cfg_var_foreach(&ktl_cfg->item, group, take);
    int result = 0;
    for (auto [bit, word] : storage_classes) {
        if (storage_class & bit)
            result += ktl_cfg_var_foreach(&ktl_cfg->item, class_group(group, word), take);
    }
    return result;
}

void ktl_cfg_values_from_symtab(ktl_cfg_t &ktl_cfg, cstr group, const name_t &name,
                                std::uint32_t storage_class) {
    for (const name_sym_t &sym : name.symbols) {
        if (!is_selected(sym, storage_class))
            continue;
        std::string id = class_group(group, class_word(sym.flags)) + "." + sym.key;
        if (sym.typ == NAME_SYM_TYP_INT)
            ktl_cfg_id_set_int(&ktl_cfg.item, id, int(sym.val));
        else if (sym.typ == NAME_SYM_TYP_STR)
            ktl_cfg_id_set_str(&ktl_cfg.item, id, sym.text);
    }
}

void name_sym_print(const name_t &name) {
    for (const name_sym_t &sym : name.symbols)
        name_sym_print_sym(sym);
}

void name_sym_print_sym(const name_sym_t &sym) {
    const std::string array = sym.flags & NAME_SYM_ARRAY ? "[]" : "";
    std::string type = "unknown", value = ktl::format(">%d<", int(sym.val));
    switch (sym.typ) {
    case NAME_SYM_TYP_INT:
        type = "int" + array;
        break;
    case NAME_SYM_TYP_STR:
        type = "string" + array;
        value = ">" + sym.text + "<";
        break;
    case NAME_SYM_TYP_PTR:
        type = "ptr" + array;
        value = ktl::format(">0x%016x<", unsigned(sym.val));
        break;
    case NAME_SYM_TYP_C_FUNC:
        type = "builtin";
        break;
    case NAME_SYM_TYP_FUNC:
        type = "func";
        break;
    default:
        value = "unknown ";
    }
    std::printf("symbol %p %-8s->%-32s<-%s\n", static_cast<const void *>(&sym), type.c_str(), sym.key.c_str(),
                value.c_str());
}

void name_sym_print_symtab(const name_t &name, std::FILE *stream, std::uint32_t mask) {
    std::fputs("init {\n", stream);
    for (const name_sym_t &sym : name.symbols) {
        if (!is_selected(sym, mask))
            continue;
        std::uint32_t kept = sym.flags & ~(NAME_SYM_TRANSIENT | NAME_SYM_ARRAY);
        std::string word = kept ? ktl::format(" %-10s", class_word(kept)) : " ";
        if (sym.typ == NAME_SYM_TYP_STR)
            std::fprintf(stream, "  %s string %s = \"%s\";\n", word.c_str(), sym.key.c_str(),
                         lex_esc_str(sym.text).c_str());
        else
            std::fprintf(stream, "  %s int %s = %d;\n", word.c_str(), sym.key.c_str(), int(sym.val));
    }
    std::fputs("}\n", stream);
}

void name_sym_print_info(const name_t &name, std::FILE *stream, std::uint32_t mask) {
    std::fputs("/* do not edit */\nversion=0\n", stream);
    for (const name_sym_t &sym : name.symbols) {
        if (!is_selected(sym, mask))
            continue;
        if (sym.typ == NAME_SYM_TYP_STR)
            std::fprintf(stream, "string %s \"%s\"\n", sym.key.c_str(), sym.text.c_str());
        else if (sym.typ == NAME_SYM_TYP_INT)
            std::fprintf(stream, "int %s %d\n", sym.key.c_str(), int(sym.val));
        else
            std::fprintf(stream, "int %s 0x%016x\n", sym.key.c_str(), unsigned(sym.val));
    }
}

void sym_debug_info() {
    // Symbols, then their values: each has exactly one.
    for (const char *label : {"sym_debug_info(1)", "sym_debug_info(2)"})
        ktl::log_allocations(label, symbols_made, symbols_released);
}
