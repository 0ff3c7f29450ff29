/*
 * Turns a script held in memory back into script text. ktl_script_print_script() writes a fixed
 * head, the variables, the attributes of the root and then the first item, whose printing recurses
 * through its children. Attribute values pass through written_value(), which picks the notation by
 * type or decides that the attribute is left out.
 */
#include "gui/script/writer.h"

#include "base/text/lex_text.h"
#include "gui/script/parser.h"

namespace {

std::string in_quotes(cstr text) {
    return '"' + lex_esc_str(text) + '"';
}

// None for an attribute that is left out.
std::optional<std::string> written_value(const item_attr_t &attr) {
    switch (attr.type) {
    // Needs both group and string. Group "g" and string "s" give lingo_get_string("g", "s"); with
    // info "i" it becomes lingo_get("i", "g", "s").
    case KTL_SCRIPT_ATTR_TYP_LINGO: {
        if (attr.la_group.empty() || attr.la_string.empty())
            return std::nullopt;
        std::string call =
            attr.la_info.empty() ? " lingo_get_string(" : " lingo_get(" + in_quotes(attr.la_info) + ", ";
        return call + in_quotes(attr.la_group) + ", " + in_quotes(attr.la_string) + ')';
    }
    case KTL_SCRIPT_ATTR_TYP_STRING:
    case KTL_SCRIPT_ATTR_TYP_ICON:
    case KTL_SCRIPT_ATTR_TYP_IMAGE:
    case KTL_SCRIPT_ATTR_TYP_SIGNAL:
        return cstr(attr.val).empty() ? std::nullopt : std::optional(' ' + in_quotes(attr.val));
    default:
        // A null value and an empty one stay distinguishable here: the first is written as 0, the
        // second as NULL. Quotes are added where the parser would not take the text bare.
        if (!attr.val)
            return "0";
        if (attr.val->empty())
            return "NULL";
        return ktl::is_bare_script_value(*attr.val) ? *attr.val : in_quotes(attr.val);
    }
}

} // namespace

void ktl_script_print_script(const ktl_script_t &script, std::FILE *stream) {
    std::fputs("version 1\nno_check\n\n\n", stream);
    ktl_script_var_print(script, stream);
    std::fputs("\n\n", stream);
    // By now the head and the variables are in the stream, so a script without items still leaves
    // a partial text there; the error goes to stderr.
    if (script.tree->children.empty()) {
        std::fputs("ERROR: no script->item->child\n", stderr);
        return;
    }
    ktl_script_print_item_attr_list(stream, *script.tree, 0);
    ktl_script_print_item(stream, *script.tree->children.front(), 0);
}

void ktl_script_print_item(std::FILE *stream, const ktl_script_item_t &item, int indent) {
    // Called with 0, the item stands at 2 spaces, its attributes and its children at 4, and the
    // attributes of those children at 6.
    indent += 2;
    std::fprintf(stream, "%*sitem %s ", indent, "", lex_name(item.element, ktl::script_keywords()).c_str());
    if (!item.id.empty())
        std::fprintf(stream, "  %s", in_quotes(item.id).c_str());
    std::fputs("  {\n", stream);
    ktl_script_print_item_attr_list(stream, item, indent);
    for (const auto &child : item.children)
        ktl_script_print_item(stream, *child, indent);
    std::fprintf(stream, "%*s}\n", indent, "");
}

void ktl_script_print_item_attr_list(std::FILE *stream, const ktl_script_item_t &item, int indent) {
    for (const item_attr_t &attr : item.attr)
        if (auto value = written_value(attr))
            std::fprintf(stream, "%*s  %s = %s;\n", indent, "",
                         lex_name(attr.id, ktl::script_keywords()).c_str(), value->c_str());
}

void ktl_script_var_print(const ktl_script_t &script, std::FILE *stream) {
    for (const ktl_script_var_entry_t &var : script.vars)
        std::fprintf(stream, "variable  %s  %s;\n", in_quotes(var.type).c_str(), in_quotes(var.id).c_str());
}

int ktl_script_convert_prototypes(const ktl_script_t *script) {
    if (!script) {
        std::puts("ERROR: convert_prototypes: NO script ptr");
        return 1;
    }
    // Writes the name alone, each with an empty body.
    for (const ktl_script_proto_t &proto : script->proto)
        std::printf("\nprototype %s {\n}\n", lex_name(proto.id, ktl::script_keywords()).c_str());
    return 0;
}
