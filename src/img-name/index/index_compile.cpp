/*
 * Translates between index strings and the script language. In one direction a string is split
 * into parts, the parts become a printf format with its arguments, and the call type decides which
 * script statement carries them. In the other, a single entry is written back as index string
 * text. In both, the data type decides about zero padding and the brackets of a function call.
 */
#include "img-name/index/index_string.h"

#include "base/core/log.h"
#include "base/text/lex_text.h"

namespace {

bool is_integer(const index_list_entry_t &part) {
    return part.data_typ == INDEX_DATA_INT || part.data_typ == INDEX_DATA_INT_FUNC;
}

const char *call_suffix(const index_list_entry_t &part) {
    return part.data_typ == INDEX_DATA_INT_FUNC || part.data_typ == INDEX_DATA_STRING_FUNC ? "()" : "";
}

// Literal text ends up inside a format, where a single "%" would begin a conversion: "50%" becomes
// "50%%".
std::string with_percent_doubled(std::string_view literal) {
    std::string text;
    for (char c : literal)
        text.append(c == '%' ? 2 : 1, c);
    return text;
}

// The format in its quotes, and the arguments that it asks for.
std::string format_and_arguments(const std::vector<index_list_entry_t> &parts) {
    // A literal "a%" and a zero-padded integer `page` with fmt "4d" give the format a%%%04d and
    // the arguments ", page". The leading comma separates them from the format, so a string of
    // literals alone gets none.
    std::string format, arguments;
    for (const index_list_entry_t &part : parts) {
        if (part.data_typ == INDEX_DATA_NONE) {
            format += with_percent_doubled(part.var);
        } else if (!part.var.empty()) {
            // The zero flag is kept apart from fmt and applies to integers only; on a string part
            // it is ignored.
            format += (part.null && is_integer(part) ? "%0" : "%") + part.fmt;
            // Index strings ignore the case of names; the script does not.
            arguments += ", " + (part.id.empty() ? part.var : part.id) + call_suffix(part);
        }
    }
    return '"' + lex_esc_str(format) + '"' + (arguments.empty() ? "" : " " + arguments);
}

// `var` goes in as a bare name where the script writes to a variable or stream, but in quotes for
// the multi-page lists, which are addressed by name. The types that need no statement give an
// empty text.
std::string statement(int call_typ, const std::string &var, const std::string &print) {
    switch (call_typ) {
    case INDEX_CALL_NONE:
    case INDEX_CALL_VERBATIM:
    case INDEX_CALL_PRINTF_DATA_FILE:
        return "";
    case INDEX_CALL_SPRINTF:
        return "  sprintf(" + var + ", " + print + ");\n";
    case INDEX_CALL_SPRINTF_PATH:
        // The variable is filled first and then rewritten from its own value, so the path
        // conversion covers the literal text as well as the inserted values.
        return statement(INDEX_CALL_SPRINTF, var, print)
               + statement(INDEX_CALL_SPRINTF, var, "\"%:unixpath:s\", " + var);
    case INDEX_CALL_KOMPLETTE:
        return "  return(msprintf(" + print + "));\n";
    case INDEX_CALL_FPRINTF:
        return "  fprintf(" + var + ", " + print + ");\n";
    case PRINTF_META_DATA_FILE:
        return "  __func_printf_meta_data_file__(" + print + ");\n";
    case PRINTF_TAG_DATA_FILE:
        return "  __func_printf_tag_data_file__(" + print + ");\n";
    case INDEX_CALL_PREPEND_MULTI_PAGE_LIST:
        return "  __prepend_multi_page_list__(\"" + var + "\", " + print + ");\n";
    // An unknown call type lands here too and is treated as an append.
    default:
        return "  __append_multi_page_list__(\"" + var + "\", " + print + ");\n";
    }
}

} // namespace

// An integer `page` with len 4 and null set gives "%04d(page)"; a string `title` with esc "xml"
// and len 10 gives "%:xml:10s(title)".
std::string tvk_index_gen_string(const index_list_entry_t &entry) {
    if (entry.data_typ == INDEX_DATA_NONE)
        return with_percent_doubled(entry.var);
    std::string conversion = entry.len ? std::to_string(entry.len) : "";
    if (is_integer(entry)) {
        // Of the format's letters R, x and X are kept; another one, or none, becomes d. Padding
        // needs a len above 1, so null with len 1 gives "%1d".
        char letter = entry.fmt.empty() ? 'd' : entry.fmt.back();
        if (letter == 'R') // takes no width
            conversion = "R";
        else
            conversion = (entry.null && entry.len > 1 ? "0" : "") + conversion
                         + (letter == 'x' || letter == 'X' ? letter : 'd');
    } else if (entry.data_typ == INDEX_DATA_STRING || entry.data_typ == INDEX_DATA_STRING_FUNC) {
        conversion = (entry.esc.empty() ? "" : ":" + entry.esc + ":") + conversion + "s";
    } else {
        dbg_printf("tvk_index_gen_string: WARNING default case\n");
        return "";
    }
    return "%" + conversion + "(" + entry.var + call_suffix(entry) + ")";
}

// nullopt means that the string has a fault or no parts. An empty text inside the optional is a
// success: the string is good, but its call type has no statement.
std::optional<std::string> tvk_index_parse(index_list_t *list, std::vector<index_list_entry_t> *used,
                                           cstr var, cstr text, index_wise_t mask, unsigned flags,
                                           int call_typ) {
    if (text.empty())
        LogPrint(1, "index_parse entry s null ptr\n");
    else
        LogPrint(1, "index_parse entry >%s<\n", text.c_str());
    LogPrint(1, "index_parse entry(%d) call typ >%s<\n", INDEX_OK, tvk_index_call_typ_str(call_typ));

    index_split_t split = tvk_index_string_split(list, text, mask, flags);
    if (split.error) {
        LogPrint(1, "index_parse (%d): ERROR >%s<\n", split.error, text.c_str());
        return std::nullopt;
    }
    if (split.parts.empty()) {
        LogPrint(1, "tvk_index_string_gen_call: WARNING list NULL ptr\n");
        return std::nullopt;
    }
    // Reached only for a good string, so the parts of a faulty one do not get among the used
    // variables.
    if (used)
        used->insert(used->end(), split.parts.begin(), split.parts.end());
    LogPrint(1, "index_parse exit\n");
    return statement(call_typ, var.str(), format_and_arguments(split.parts));
}

const char *tvk_index_call_typ_str(int call_typ) {
    constexpr const char *names[] = {"INDEX_CALL_NONE",
                                     "INDEX_CALL_SPRINTF",
                                     "INDEX_CALL_KOMPLETTE",
                                     "INDEX_CALL_KOMPLETTE",
                                     "INDEX_CALL_FPRINTF",
                                     "INDEX_CALL_APPEND_MULTI_PAGE_LIST",
                                     "PRINTF_META_DATA_FILE",
                                     "PRINTF_TAG_DATA_FILE",
                                     "INDEX_CALL_PREPEND_MULTI_PAGE_LIST",
                                     "INDEX_CALL_PRINTF_DATA_FILE",
                                     "INDEX_CALL_SPRINTF_PATH"};
    // The cast turns a negative number into a huge one, so one comparison catches both ends.
    return std::size_t(call_typ) < std::size(names) ? names[call_typ] : "INDEX_CALL_TYP_UNKNOW";
}

bool ktl::index_string_compiles(cstr text) {
    return !text.empty() && tvk_index_string_split(nullptr, text, INDEX_WISE_DEFAULT, 0).error == INDEX_OK;
}
