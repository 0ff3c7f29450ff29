/*
 * Generates the text of a job's script from an index list and writes it to disk, along with a file
 * of the variables that it uses. Index strings become functions through tvk_index_parse, while
 * typed code is wrapped in line markers so that compiler messages can point into it. The init
 * section stands first in the text but is generated last, from what the functions turned out to
 * need. A separate table supplies the script code that turns an image's position into a page
 * number.
 */
#include "img-name/index/index_script.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/atomic_file.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ui_port.h"
#include "img-name/index/index_string.h"

#include <ranges>

namespace {

using ktl::closed_code;

// Leaves the function open; tvk_index_gen_functions adds the statements and the closing bracket.
std::string function_head(const index_list_entry_t &entry) {
    return "function " + entry.id + "\n{\n";
}

// A section with code that somebody typed. Its faults are told with the lines that he sees.
std::string typed_section(const std::string &head, const std::string &code, const std::string &source) {
    const std::string section = "{\n" + closed_code(code) + "}\n";
    if (source.empty())
        return head + section;
    return head + "# 0 \"" + lex_esc_str(source) + "\" 1\n" + section + "# 1 \"num-script\" 2\n";
}

std::string code_function(const index_list_entry_t &entry) {
    if (entry.body.empty() || entry.id.empty())
        return "";
    // A body that starts with the no-metadata mark still gives a function, only with nothing in
    // it, so calls to it find a definition. An empty body gives no function at all.
    return typed_section("function " + entry.id + '\n',
                         entry.body.starts_with(INDEX_NO_META_DATA) ? "" : entry.body, entry.source);
}

std::string declaration(const index_list_entry_t &entry) {
    constexpr const char *storage[] = {"", "persistent ", "local ", "evolving "};
    // A storage class outside the table, negative ones included through the cast, gets no prefix.
    std::string line =
        std::size_t(entry.storage_class) < std::size(storage) ? storage[entry.storage_class] : "";
    switch (entry.data_typ) {
    case INDEX_DATA_INT: // as typed, "0008" would be a faulty octal number
        // Read as decimal and written anew, "0008" becomes 8; a text that cannot be read becomes
        // 0.
        return line + "int " + entry.var + " = " + std::to_string(ktl::read_c_int(entry.def, 10).value_or(0));
    case INDEX_DATA_STRING:
        return line + "string " + entry.var + " = \"" + lex_esc_str(entry.def) + '"';
    case INDEX_DATA_INT_FUNC:
        // A prototype lets script code call the function ahead of the place where it is defined.
        return line + "prototype int " + entry.var + "()";
    case INDEX_DATA_STRING_FUNC:
        return line + "prototype string " + entry.var + "()";
    default:
        return line + entry.var;
    }
}

bool write_used_variables(const std::vector<index_list_entry_t> &parts, cstr file) {
    ktl_cfg_t cfg;
    // Parts without a typ, which is the default, are left out. A variable that is used twice sets
    // the same key twice and so appears once.
    for (const index_list_entry_t &part : parts)
        if (part.typ != INDEX_TYP_NONE)
            ktl_cfg_id_set_int(&cfg.item, "UsedVariables." + part.id + ".used", 1);
    return ktl::replace_cfg_file(cfg, file) == 0;
}

bool write_script(const std::string &text, cstr path) {
    atomic_file file(path);
    if (!file.stream())
        return false;
    std::fwrite(text.data(), 1, text.size(), file.stream());
    return !file.commit();
}

// One way of numbering images. `page_number` holds whole script lines that set the variable of
// that name, `reverse` only an expression that counts from the other end: with 4 images and offset
// 1, page 1 gives (4-(1-1))+1-1 = 4.
struct numbering_order {
    const char *name;
    const char *settings_fixed; // what the order needs of the scanner
    const char *page_number;
    const char *reverse = "(images-(page_number-numbering_offset)) + numbering_offset - 1";
};

// With offset 1 and 5 images at positions 0 to 4, normal gives 1 2 3 4 5, backward 5 4 3 2 1,
// two_step 1 3 5 7 9, newspaper 1 3 5 2 4, newspaper_duplex 2 1 4 3 5 and bookcradle_odd 1 3 5 4
// 2. Where the images are halved, (images + 1) / 2 puts the odd one into the first half. The
// two_step order has its own reverse because its numbers run to about twice the images: page 1
// turns into 10+1-2 = 9.
constexpr numbering_order numbering_orders[] = {
    {"__numbering_order_normal__", nullptr, "  page_number = image_pos + numbering_offset;\n"},
    {"__numbering_order_backward__", nullptr, "  page_number = (images-image_pos) + numbering_offset - 1;\n"},
    {"__numbering_order_two_step__", nullptr, "  page_number = (image_pos*2) + numbering_offset;\n",
     "((images*2)-(page_number-numbering_offset)) + numbering_offset - 2"},
    {"__numbering_order_magazine__", "splitting:auto+duplex:off",
     "  page_number = magazine_simplex(image_pos, images, numbering_offset);\n"},
    {"__numbering_order_magazine_duplex__", "splitting:auto+duplex:on",
     "  page_number = magazine_duplex(image_pos, images, numbering_offset);\n"},
    {"__numbering_order_newspaper__", "splitting:off+duplex:off",
     "  __iTmp__ = (images + 1) / 2;\n"
     "  if(image_pos < __iTmp__) page_number = (image_pos*2) + numbering_offset;\n"
     "  else page_number = (image_pos - __iTmp__) * 2 + numbering_offset + 1;\n"},
    {"__numbering_order_newspaper_duplex__", "splitting:off+duplex:on",
     "  if(image_pos % 2) page_number = image_pos + numbering_offset - 1;\n"
     "  else if(image_pos + 1 < images) page_number = image_pos + numbering_offset + 1;\n"
     "  else page_number = image_pos + numbering_offset;\n"},
    {"__numbering_order_bookcradle_odd__", "splitting:off",
     "  __iTmp__ = (images + 1) / 2;\n"
     "  if(image_pos < __iTmp__) page_number = (image_pos*2) + numbering_offset;\n"
     "  else page_number = (images - image_pos) * 2 + numbering_offset - 1;\n"}};

// Null for an unknown name, which both callers answer with a bare line break.
const numbering_order *find_order(cstr name) {
    for (const numbering_order &order : numbering_orders)
        if (name == order.name)
            return &order;
    return nullptr;
}

} // namespace

std::string ktl::closed_code(cstr code) {
    std::string text = code.str();
    // Without a line break rfind gives npos, and adding 1 wraps to 0, so the search below covers
    // the whole text.
    const std::size_t last_line = text.rfind('\n') + 1;
    // A bracket or statement appended behind such a comment would be swallowed by it. A "#" or
    // "//" inside a string counts too, which costs no more than an extra line break.
    bool comment_in_last_line =
        text.find("//", last_line) != text.npos || text.find('#', last_line) != text.npos;
    return comment_in_last_line ? text + '\n' : text;
}

std::string tvk_index_gen_functions(index_list_t &list, std::vector<index_list_entry_t> &used) {
    std::string sections, functions;
    for (const index_list_entry_t &entry : list.list) {
        if (entry.hide)
            continue;
        if (entry.call_typ == INDEX_CALL_VERBATIM) {
            // Put in front, so the sections of later entries stand before those of earlier ones,
            // the same reversed order as in the init section.
            sections.insert(0, closed_code(entry.init));
            functions += closed_code(entry.body);
        } else if (entry.call_typ == INDEX_CALL_NONE || entry.call_typ == INDEX_CALL_PRINTF_DATA_FILE) {
            // The suffix keeps faults in the init code apart from those in the body, since both
            // count their lines from 1.
            if (!entry.init.empty())
                sections.insert(0, typed_section("init\n", entry.init,
                                                 entry.source.empty() ? "" : entry.source + " init"));
            functions += code_function(entry);
        } else if (auto statement = tvk_index_parse(&list, &used, entry.var, entry.body, INDEX_WISE_DEFAULT,
                                                    0, entry.call_typ)) {
            // An index string that does not parse never gets here: its entry has no function, and
            // the rest is still generated. The code before and after the statement is closed
            // separately, so a trailing comment in `body_pre` cannot hide the statement.
            functions += function_head(entry) + closed_code(entry.body_pre) + *statement
                         + closed_code(entry.body_post) + "}\n\n";
        }
    }
    return sections + functions;
}

std::string tvk_index_gen_init_section(const index_list_t &list) {
    std::string section = "init {\n";
    // Runs from the last entry to the first, so an entry's declaration stands after those of the
    // entries behind it in the list.
    for (const index_list_entry_t &entry : list.list | std::views::reverse)
        if (entry.declare && !entry.intern)
            section += declaration(entry) + ";\n";
    return section + "}\n";
}

// Works on a copy, so the marks that generating leaves do not reach the caller's list. Both files
// are attempted even when the first fails; each failure is reported, and one is enough for a
// result of 1.
int index_build_name_script(index_list_t list, cstr path, cstr script) {
    std::vector<index_list_entry_t> used;
    std::string functions = tvk_index_gen_functions(list, used); // first: it marks what must be declared
    int result = 0;
    if (!write_used_variables(used, gen_path({path, "used-var"}))) {
        ktl::ui_port.message(lingo_get_string("job", "ERROR: open used var list file"), TVK_STATUS_ERROR);
        result = 1;
    }
    std::string file = gen_path({path, script});
    if (!write_script(tvk_index_gen_init_section(list) + functions, file)) {
        LogPrint(1, "tvk_job_build_name_script: ERROR open >%s<\n", file.c_str());
        ktl::ui_port.message(lingo_get_string("job", "ERROR: open name script"), TVK_STATUS_ERROR);
        result = 1;
    }
    LogPrint(1, "tvk_job_build_name_script: exit\n");
    return result;
}

// Declares `__iTmp__`, which the page number code of some orders uses, so this text must come
// before that of image_name_numbering_order_get_function for the same name. Orders with no demands
// on the scanner get no settings_fixed.
std::string image_name_numbering_order_get_fixed(cstr name) {
    const numbering_order *order = find_order(name);
    if (!order)
        return "\n";
    std::string settings;
    if (order->settings_fixed)
        settings = std::string("  string settings_fixed = \"") + order->settings_fixed + "\";";
    return settings + "\n  int __iTmp__ = 0;\n";
}

std::string image_name_numbering_order_get_function(cstr name) {
    const numbering_order *order = find_order(name);
    // The reverse number is computed from page_number, so its line has to follow the ones that set
    // it.
    return order ? std::string(order->page_number) + "  page_number_reverse = " + order->reverse + ";\n"
                 : "\n";
}
