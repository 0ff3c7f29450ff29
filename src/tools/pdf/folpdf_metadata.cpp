#include "base/core/ascii.h"
#include "cfg/ktl_cfg.h"
#include "tools/pdf/folpdf_run.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <iconv.h>

namespace {

constexpr struct {
    const char *name;
    std::string folpdf_par_t::*text;
    const char *otherwise;
    bool is_in_file; // under its name in the parameter file
} properties[] = {
    {"author", &folpdf_par_t::author, "Skarvel Technology", true},
    {"title", &folpdf_par_t::title, "Scanned Image", true},
    {"serial", &folpdf_par_t::serial, "01234567890", false},
    {"devicename", &folpdf_par_t::devicename, "devicename", false},
    {"version", &folpdf_par_t::version, "1.01", false},
    {"subject", &folpdf_par_t::subject, "SKV Scanner Output", true},
    {"rights", &folpdf_par_t::rights, "None", true},
    {"keywords", &folpdf_par_t::keywords, "SKV, Scan, Image, KTL", true},
    {"webstatement", &folpdf_par_t::webstatement, "www.example.com", true},
    {"marker", &folpdf_par_t::marker, "Unknown", true},
};

// Text beyond ASCII in the one form that PDF strings have for all of it. Empty for what is no UTF-8.
std::string utf16(std::string text) {
    iconv_t converter = ::iconv_open("UTF-16BE", "UTF-8");
    std::string result(2 * text.size(), '\0');
    char *in = text.data(), *out = result.data();
    std::size_t in_left = text.size(), out_left = result.size();
    bool converted = ::iconv(converter, &in, &in_left, &out, &out_left) != static_cast<std::size_t>(-1);
    ::iconv_close(converter);
    result.resize(converted ? result.size() - out_left : 0);
    return result.empty() ? "" : "\xfe\xff" + result;
}

// What stands between the parentheses of a PDF string.
std::string pdf_string(const std::string &text) {
    bool ascii = std::all_of(text.begin(), text.end(), [](unsigned char c) { return c < 0x80; });
    std::string wide = ascii ? "" : utf16(text);
    std::string result;
    for (unsigned char c : wide)
        result += {'\\', static_cast<char>('0' + (c >> 6)), static_cast<char>('0' + (c >> 3 & 7)),
                   static_cast<char>('0' + (c & 7))};
    if (!wide.empty())
        return result;
    for (char c : text) {
        if (c == '(' || c == ')' || c == '\\')
            result += '\\';
        result += c;
    }
    return result;
}

// What the first element of that name holds; empty without one.
std::string_view element(std::string_view xml, const std::string &name) {
    std::size_t start = xml.find('>', xml.find('<' + name)), end = xml.find("</" + name, start);
    return end == xml.npos ? "" : xml.substr(start + 1, end - start - 1);
}

// The text of a list with one entry. Empty for all that might be misread: in an archive's file both places
// must agree.
std::string only_entry(std::string_view list) {
    constexpr std::pair<std::string_view, char> entities[] = {
        {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
    if (list.find("<rdf:li") != list.rfind("<rdf:li"))
        return "";
    std::string text;
    for (std::string_view rest = element(list, "rdf:li"); !rest.empty();) {
        auto entity =
            std::ranges::find_if(entities, [&](auto known) { return rest.starts_with(known.first); });
        bool is_entity = entity != std::end(entities);
        if (!is_entity && (rest[0] == '&' || rest[0] == '<'))
            return "";
        text += is_entity ? entity->second : rest[0];
        rest.remove_prefix(is_entity ? entity->first.size() : 1);
    }
    return text;
}

} // namespace

void folpdf_fill_defaults(folpdf_par_t &par) {
    for (const auto &property : properties)
        if ((par.*property.text).empty())
            par.*property.text = property.otherwise;
}

void folpdf_read_parameters(folpdf_run_t &run) {
    folpdf_par_t &par = run.par;
    auto cfg = run.parameterfile.empty() ? nullptr : ktl_cfg_open_read(run.parameterfile);
    if (cfg && !cfg->error) {
        for (const auto &property : properties)
            if (property.is_in_file)
                par.*property.text =
                    ktl_cfg_id_get_str(&cfg->item, std::string("FolpdfPar.") + property.name, nullptr);
        par.xmp_flags = ktl_cfg_id_get_int(&cfg->item, "FolpdfPar.hasxmp", META_IN_XMP);
    }
    folpdf_fill_defaults(par);
    for (const auto &property : properties)
        std::printf("%-15s>%s<\n", property.name, (par.*property.text).c_str());
}

void skvpdfcopy_meta_information(folpdf_t *pdf, const folpdf_par_t &par) {
    std::time_t now = std::time(nullptr);
    std::string pdf_date = folpdf_date(now), xmp_date = meta_date_xmp(now);
    std::string producer = "libpel Image Output V" + par.version + " (KTL)";
    auto add_info = [&](const char *name, const std::string &value) {
        folpdf_add_meta_item(pdf, name, pdf_string(value), META_NS_NONE, par.info_flags);
    };
    auto add_xmp = [&](const char *name, const std::string &value, int type) {
        folpdf_add_meta_item(pdf, name, value, type, par.xmp_flags);
    };
    add_xmp("format", "application/pdf", META_NS_DC);
    add_info("Title", par.title);
    add_xmp("title", par.title, META_NS_DC | META_ALT);
    add_info("Author", par.author);
    add_xmp("creator", par.author, META_NS_DC | META_SEQ);
    add_info("Subject", par.subject);
    add_xmp("description", par.subject, META_NS_DC | META_ALT);
    add_info("Keywords", par.keywords);
    add_xmp("subject", par.keywords, META_NS_DC | META_BAG);
    add_xmp("Keywords", par.keywords, META_NS_PDF);
    add_info("Creator", par.devicename);
    add_xmp("CreatorTool", par.devicename, META_NS_XMP);
    add_info("Producer", producer);
    add_xmp("Producer", producer, META_NS_PDF);
    add_info("CreationDate", pdf_date);
    add_xmp("CreateDate", xmp_date, META_NS_XMP);
    add_info("ModDate", pdf_date);
    add_xmp("ModifyDate", xmp_date, META_NS_XMP);
    for (const char *answer : {"True", "False"}) // an unknown one is said by saying nothing
        if (ktl::equal_ignoring_case(par.marker, answer))
            add_xmp("Marked", answer, META_NS_XMP_RIGHTS);
    add_xmp("WebStatement", "http://" + par.webstatement, META_NS_XMP_RIGHTS);
    add_xmp("rights", par.rights, META_NS_DC | META_ALT);
    add_xmp("FirmwareVersion", par.version, META_NS_SKV);
    add_xmp("serial", par.serial, META_NS_SKV);
    add_xmp("model", par.devicename, META_NS_SKV);
}

void folpdf_repeat_packet(folpdf_t *pdf, std::string_view packet) {
    for (auto [item, property] : {std::pair("Title", "dc:title"), {"Author", "dc:creator"}})
        if (std::string text = only_entry(element(packet, property)); !text.empty())
            folpdf_add_meta_item(pdf, item, pdf_string(text), META_NS_NONE, META_IN_PDF);
}
