/*
 * Turns a parameter string, and the scanner's details if given, into one rdf:Description element
 * and writes it to a file. add_element() escapes values but not names and ends each element with a
 * line break, which is where the final call splits the text.
 */
#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/meta_data.h"
#include "skv-client/parameters/skv_par.h"

namespace {

constexpr int info_file_indent = 28; // where the texts of an info file stand

void add_element(std::string &xmp, const std::string &name, cstr value) {
    xmp += "<skv:" + name + '>' + meta_data_xml_escape(value) + "</skv:" + name + ">\n";
}

} // namespace

int skv_par_str_write_xmp_name_space(std::FILE *fp, cstr par_str, const skv_info_t *info) {
    LogPrint(1, "skv_par_write_xmp_name_space: entry\n");
    std::string xmp =
        std::string("<rdf:Description rdf:about=\"\" xmlns:skv=\"") + SKV_XMP_NAMESPACE + "\">\n";
    if (info) {
        for (const auto &[name, value] : {std::pair("FirmwareVersion", &info->firmware_version),
                                          {"serial", &info->r_hostname},
                                          {"model", &info->r_modell}}) {
            // Details the scanner did not report get no element at all.
            if (*value)
                add_element(xmp, name, *value);
        }
    }
    std::string name, value;
    for (std::string_view cursor = par_str.view(); skv_par_str_get_next(cursor, name, value);) {
        // An XML name must not begin with a digit, so "3x" is written as "_3x". The test for an
        // empty name keeps front() valid.
        if (ktl::is_digit(name.empty() ? 0 : name.front())) {
            name.insert(0, 1, '_');
            LogPrint(1, "skv_par_write_xmp_name_space: esc >%s<\n", name.c_str());
        }
        add_element(xmp, name, value);
    }
    xmp += "</rdf:Description>\n";
    lex_write_split_str_by_sep(fp, info_file_indent, xmp, '\n', true);
    LogPrint(1, "skv_par_write_xmp_name_space: exit\n");
    return 0;
}
