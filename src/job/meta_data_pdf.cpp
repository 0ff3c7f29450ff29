/*
 * Stores named sets of PDF properties in a definition file and turns one of them into an XMP
 * packet. Saving and reading share a group named after the function and one table of keys. To
 * build the packet, a set is read, each property that compiles becomes a function of its own, and
 * the placeholders in the packet text are replaced by calls of these functions. The finished text
 * is written to a file first and only then appended to the list as a function.
 */
#include "job/meta_data_pdf.h"

#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "img-name/index/index_string.h"
#include "job/job_files.h"

#include <fcntl.h>

namespace {

constexpr char function_key[] = "__meta_data_pdf_function__", label_key[] = "__meta_data_pdf_label__";

// Each key serves as configuration key, as part of a generated function's name and, in braces, as
// placeholder in the packet. A key changed here has to change in the packet too, or its
// placeholder stays in the output.
constexpr std::pair<const char *, std::string meta_data_pdf_t::*> properties[] = {
    {"xmp_author", &meta_data_pdf_t::author},          {"xmp_title", &meta_data_pdf_t::title},
    {"xmp_subject", &meta_data_pdf_t::subject},        {"xmp_rights", &meta_data_pdf_t::rights},
    {"xmp_keywords", &meta_data_pdf_t::keywords},      {"xmp_webstatement", &meta_data_pdf_t::webstatement},
    {"xmp_description", &meta_data_pdf_t::description}};

// An index string, once each "{key}" is replaced by a reference to that property.
constexpr char packet_start[] = "<?xpacket begin=\"\xef\xbb\xbf\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>"
                                R"(
<x:xmpmeta xmlns:x="adobe:ns:meta/" x:xmptk="SKV Metadata System">
<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
<rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/">
<dc:format>application/pdf</dc:format>
<dc:title>
<rdf:Alt>
<rdf:li xml:lang="x-default">{xmp_title}</rdf:li>
</rdf:Alt>
</dc:title>
<dc:creator>
<rdf:Seq>
<rdf:li xml:lang="x-default">{xmp_author}</rdf:li>
</rdf:Seq>
</dc:creator>
<dc:description>
<rdf:Alt>
<rdf:li xml:lang="x-default">{xmp_description}</rdf:li>
</rdf:Alt>
</dc:description>
<dc:subject>
<rdf:Bag>
<rdf:li>{xmp_subject}</rdf:li>
</rdf:Bag>
</dc:subject>
<dc:rights>
<rdf:Alt>
<rdf:li xml:lang="x-default">{xmp_rights}</rdf:li>
</rdf:Alt>
</dc:rights>
<dc:copyright>
<rdf:Alt>
<rdf:li xml:lang="x-default">{xmp_rights}</rdf:li>
</rdf:Alt>
</dc:copyright>
</rdf:Description>
<rdf:Description rdf:about="" xmlns:pdf="http://ns.adobe.com/pdf/1.3/">
<pdf:Keywords>{xmp_keywords}</pdf:Keywords>
<pdf:Producer>Ketterly %:xml:s(ktl_version) book scanning</pdf:Producer>
</rdf:Description>
<rdf:Description rdf:about="" xmlns:xmp="http://ns.adobe.com/xap/1.0/">
<xmp:CreatorTool>%:xml:s(scanner_device_name)</xmp:CreatorTool>
<xmp:CreateDate>%s(xmp_create_date)</xmp:CreateDate>
<xmp:ModifyDate>%s(xmp_create_date)</xmp:ModifyDate>
</rdf:Description>
<rdf:Description rdf:about="" xmlns:xmpRights="http://ns.adobe.com/xap/1.0/rights/">
<xmpRights:Marked>False</xmpRights:Marked>
<xmpRights:WebStatement>http://{xmp_webstatement}</xmpRights:WebStatement>
</rdf:Description>
<rdf:Description rdf:about="" xmlns:xmpMM="http://ns.adobe.com/xap/1.0/mm/">
<xmpMM:DocumentID>uuid:%:xml:s(xmp_uuid)</xmpMM:DocumentID>
</rdf:Description>
<rdf:Description rdf:about="" xmlns:pdfaid="http://www.aiim.org/pdfa/ns/id/">
<pdfaid:part>2</pdfaid:part>
<pdfaid:conformance>B</pdfaid:conformance>
</rdf:Description>
</rdf:RDF>
</x:xmpmeta>
)";

// The padding is 21 lines of 100 blanks and a line end, 2121 bytes. It stands before the closing
// marker, whose "w" declares the packet writable.
std::string packet_template() {
    std::string packet = packet_start;
    for (int line = 0; line < 21; line++) // room for other programs to edit it in place
        packet += std::string(100, ' ') + '\n';
    return packet + "<?xpacket end=\"w\"?>\n";
}

std::string cannot_open(lingo_text words, cstr file) {
    return std::string(words.str()) + " " + file.str();
}

// `func` goes into the key as it is, so it has to be the name in the form that saving gave it.
std::optional<meta_data_pdf_t> read_set(cstr file, cstr func, lingo_text failure) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl::read_definition_file(file, nullptr, cannot_open(failure, file));
    if (!cfg)
        return std::nullopt;
    std::string group = "MetaDataPdf." + func.str() + ".";
    meta_data_pdf_t set{ktl_cfg_id_get_str(&cfg->item, group + function_key, ""),
                        ktl_cfg_id_get_str(&cfg->item, group + label_key, "")};
    // The value already in `set` is passed as the default, so a missing key keeps the index string
    // from the struct, such as "%s(xmp_title)" for the title.
    for (auto [key, property] : properties)
        set.*property = ktl_cfg_id_get_str(&cfg->item, group + key, set.*property);
    return set;
}

} // namespace

int tvk_meta_data_pdf_save(const meta_data_pdf_t &set, cstr file) {
    std::string name = tvk_index_trim_var(set.function);
    // Only the group uses the trimmed name; the function is stored below as it was given. Sets
    // whose name trims to nothing share the group "unknown", where a later one replaces an earlier
    // one.
    std::string group = "MetaDataPdf." + (name.empty() ? "unknown" : name) + ".";
    return ktl::update_definition_file(
        file, nullptr, cannot_open(lingo_text("function-edit", "ERROR open"), file),
        [&](ktl_cfg_handle_t root) {
            ktl_cfg_id_set_str(root, group + function_key, set.function);
            ktl_cfg_id_set_str(root, group + label_key, tvk_str_trim(set.label));
            for (auto [key, property] : properties)
                ktl_cfg_id_set_str(root, group + key, tvk_str_trim(set.*property));
        });
}

std::optional<meta_data_pdf_t> tvk_meta_data_pdf_read(cstr file, cstr func) {
    return read_set(file, func, lingo_text("function-edit", "ERROR open"));
}

// `list` is not touched before the set has been read and the packet written, so a failure up to
// there leaves it as it was.
int tvk_meta_data_pdf_get_function(index_list_t &list, cstr path, cstr file_entrys, cstr id) {
    constexpr auto failure = lingo_text("meta-data-pdf", "ERROR open");
    std::string file = gen_path({path, file_entrys});
    std::optional<meta_data_pdf_t> set = read_set(file, id, failure);
    if (!set)
        return 1;

    index_list_t functions;
    std::string packet = packet_template();
    for (auto [key, property] : properties) {
        // For the id `a` and the key xmp_title this is a_func_xmp_title, and the reference becomes
        // "%:xml:s(a_func_xmp_title())".
        std::string function = id.str() + "_func_" + key, reference;
        // A property that does not compile gets no function. Its reference stays empty, which
        // takes the placeholder out of the packet instead of leaving a call to a function that was
        // not made.
        if (ktl::index_string_compiles(*set.*property)) {
            tvk_index_entry_gen_entry(functions, *set.*property, INDEX_CALL_KOMPLETTE, function,
                                      id.str() + "_var_" + key);
            reference = "%:xml:s(" + function + "())";
        }
        std::string placeholder = std::string("{") + key + "}";
        // The loop is needed because a key can occur twice, as xmp_rights does. Stepping on by the
        // length of the reference keeps the inserted text from being searched.
        for (std::size_t at = 0; (at = packet.find(placeholder, at)) != packet.npos; at += reference.size())
            packet.replace(at, placeholder.size(), reference);
    }

    file += ".tmp-file";
    if (tvk_write_mem_to_file(file, packet, O_WRONLY | O_CREAT | O_TRUNC, 0666) < 0)
        return ktl::tell_failure(cannot_open(failure, file));
    list.list.insert(list.list.end(), functions.list.begin(), functions.list.end());
    tvk_index_list_append(list, {.wise = INDEX_COMBO_PDF_META_DATA_SET,
                                 .typ = INDEX_TYP_USER,
                                 .data_typ = INDEX_DATA_STRING_FUNC,
                                 .call_typ = INDEX_CALL_SPRINTF,
                                 .prompt = "Test Meta Data Prompt",
                                 .id = "test_meta_data_function",
                                 .var = "test_meta_data_variable",
                                 .body = packet});
    return 0;
}
